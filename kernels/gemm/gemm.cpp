#include "kernels/gemm/gemm.h"

#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/message.h"
#include "kernels/gemm/matrix.h"
#include "platform/parallel.h"

#include <algorithm>
#include <new>
#include <numeric>

namespace velt {

namespace {

constexpr size_t most_rows = 1024, most_columns = 2048;         // the largest piece of C that is computed at once
constexpr size_t most_thin_rows = 4096;              // the same where A is read in place
constexpr size_t few_columns = 128;                  // beside which reading A takes a good part of the time
constexpr size_t near_columns = 512;                 // of B whose blocks of k stay in the second cache
constexpr size_t passing_rows = 64;                  // of A that are packed while they meet the first of few columns
constexpr size_t first_cache_sums = 1 << 13;         // that the first cache keeps beside what is read

// Packed operands and unfinished sums. Pages that no product touches are never made.
struct panels {
  // No powers of two, for the reason that slivers have.
  static constexpr size_t c_column = most_rows + 16, thin_column = most_thin_rows + 16, b_column = gemm_depth + 16;

  alignas(64) float a[most_rows / gemm_sliver * gemm_sliver_size];
  alignas(64) float a_rows[8 * gemm_depth];
  alignas(64) float b[most_columns * b_column];
  alignas(64) float bias[most_thin_rows];
  alignas(64) float c[c_column * most_columns];      // C, while its own place does not serve
  alignas(64) float sums[4 * most_thin_rows * 8];
};

struct product {
  matrix a, b, c, bias;
  size_t m, n, k;
  float alpha, beta;
};

// Computes a piece of C. Its rows and columns begin at multiples of 8.
class piece {
 public:
  piece(const product& of, const area& place) : of_(of), place_(place) {}

  void compute() {
    open_target();
    if (of_.bias.data) read_column(of_.bias, place_.rows.begin, 0, place_.height(), panels_.bias);
    const size_t in_place = has_lines(of_) || has_dots(of_) ? place_.height() / 8 * 8 : 0;
    if (has_lines(of_)) multiply_lines(in_place);
    else if (has_dots(of_)) multiply_thin(in_place);
    if (in_place < place_.height()) multiply(in_place);
    close_target();
  }

  // Few columns, and A can be read where it lies: the values of p are neighbours, or rows are.
  static bool has_dots(const product& of) { return of.n < 8 && of.m >= 8 && of.k > 1 && of.a.stride[1] == 1; }
  static bool has_lines(const product& of) { return of.n < 8 && of.m >= 8 && of.k > 3 && of.a.stride[0] == 1; }

 private:
  // --- C as fp32 ------------------------------------------------------------------------------------

  // Sums go to C itself, unless it is no fp32. But where its columns compete for the same places of the cache or lie
  // across its lines, many sums wait elsewhere until the last ones join them.
  void open_target() {
    const matrix& c = of_.c;
    const bool is_unhandy = c.stride[1] % 256 == 0 || c.stride[1] % 8 != 0;
    is_converted_ = c.type != 0;
    const size_t column = has_lines(of_) || has_dots(of_) ? panels::thin_column : panels::c_column;
    sums_ = {.c = panels_.c, .column = column};
    end_ = sums_;
    if (!is_converted_) {
      end_ = {.c = reinterpret_cast<float*>(c.at(place_.rows.begin, place_.columns.begin)),
              .column = static_cast<size_t>(c.stride[1])};
      if (!is_unhandy || of_.k <= 2 * gemm_depth || of_.n < 8) sums_ = end_;
    } else if (of_.beta != 0) {
      pack(c.part(place_.rows.begin, place_.columns.begin),
           {.u = place_.width(), .v = place_.height(), .out = end_.c, .out_step = end_.column});
    }
  }

  void close_target() const {
    for (size_t j = 0; is_converted_ && j < place_.width(); ++j)
      write_column(of_.c, place_.rows.begin, place_.columns.begin + j, place_.height(), panels_.c + j * end_.column);
  }

  // What rows from i on (counted within the piece) do with their sums of values p of k.
  gemm_target target(size_t i, range p) const {
    gemm_target to = p.end == of_.k ? end_ : sums_;
    const gemm_target& before = p.begin == 0 ? end_ : sums_;
    to.c += i;
    if (p.begin > 0 || of_.beta != 0) to.old = before.c + i, to.old_column = before.column;
    if (p.begin == 0 && of_.k != 0) to.beta = of_.beta;
    if (of_.bias.data && p.end == of_.k) to.bias = panels_.bias + i;
    return to;
  }

  // --- The product ----------------------------------------------------------------------------------

  // Rows from `first` on. Lines of neighbouring rows are long and meet one block of k after the other. Where the values
  // of p are neighbours, it is some rows at a time that meet many blocks, for which B is packed once.
  void multiply(size_t first) {
    const range rows = {place_.rows.begin + first, place_.rows.end};
    const bool goes_along = of_.a.stride[0] != 1;
    const size_t together = goes_along ? passing_rows : rows.end - rows.begin,
                 blocks = goes_along ? std::max<size_t>(1, near_columns / place_.width()) : 1;
    range k;
    do {                                             // once for k = 0 as well: C is cleared, the bias added
      k = {k.end, std::min(k.end + blocks * gemm_depth, of_.k)};
      const auto [b, column] = take_b(k);
      for (size_t i = rows.begin; i < rows.end; i += together)
        for (size_t p = k.begin; p == k.begin || p < k.end; p += gemm_depth)
          multiply({i, std::min(i + together, rows.end)}, {p, std::min(p + gemm_depth, k.end)}, b + (p - k.begin),
                   column);
    } while (k.end < of_.k);
  }

  void multiply(range rows, range p, const float* b, size_t b_column) {
    const size_t strip = packs_in_passing() ? passing_rows : gemm_strip;
    gemm_block block{.n = place_.width(),
                     .depth = p.end - p.begin,
                     .a_rows = panels_.a_rows,
                     .b = b,
                     .b_column = b_column,
                     .to = {}};
    pack_a(rows, p, block);
    for (size_t i = rows.begin; i < rows.end; i += strip) {
      block.m = std::min(strip, rows.end - i);
      block.to = target(i - place_.rows.begin, p);
      if (block.packed) {
        const size_t next = i + strip;
        block.lying = of_.a.at(i, p.begin);
        block.ahead = next < rows.end ? of_.a.at(next, p.begin) : of_.a.at(rows.begin, p.end);
      }
      kernels_.multiply(block);
      if (!block.packed) block.a += strip / gemm_sliver * block.a_group;
    }
  }

  bool has_rows() const { return of_.a.stride[0] == 1 && of_.a.stride[1] > 0; }
  bool packs_in_passing() const {
    return has_rows() && place_.width() >= 8 && of_.n <= few_columns && of_.k > 0;
  }

  // Unless it is packed in passing, A is packed at once, since memory is read fastest in long lines.
  void pack_a(range rows, range p, gemm_block& block) const {
    const matrix& a = of_.a;
    const size_t m = rows.end - rows.begin, whole = m / 8 * 8;
    block.a = panels_.a;
    if (packs_in_passing()) {
      block.packed = panels_.a;
      block.lying_type = a.type;
      block.lying_step = static_cast<size_t>(a.stride[1]);
    } else {
      pack(a.part(rows.begin, p.begin), {.u = block.depth, .v = whole, .out = panels_.a, .out_step = gemm_sliver,
                                         .out_group = gemm_sliver_size});
    }
    if (whole < m)
      pack(a.part(rows.begin + whole, p.begin).turned(),
           {.u = m - whole, .v = block.depth, .out = panels_.a_rows, .out_step = gemm_depth});
  }

  // Columns serve where they lie, unless they compete for the same places of the caches and are needed again for more
  // rows.
  struct columns_of_b { const float* data; size_t column; };
  columns_of_b take_b(range k) const {
    const matrix& b = of_.b;
    const bool competes = b.stride[1] % 1024 == 0 && place_.height() > 64;
    if (b.type == 0 && b.stride[0] == 1 && b.stride[1] > 0 && of_.alpha == 1 && !competes)
      return {reinterpret_cast<const float*>(b.at(k.begin, place_.columns.begin)), static_cast<size_t>(b.stride[1])};
    const size_t column = round_up(k.end - k.begin, gemm_depth) + panels::b_column - gemm_depth;
    pack_b(k, panels_.b, column);
    return {panels_.b, column};
  }
  void pack_b(range p, float* out, size_t column) const {
    pack(of_.b.part(p.begin, place_.columns.begin),
         {.u = place_.width(), .v = p.end - p.begin, .out = out, .out_step = column, .scale = of_.alpha});
  }

  void multiply_thin(size_t m) const {
    constexpr size_t longest = 1 << 14;              // for which 8 columns of B stay in the second cache
    range p;
    do {
      p = {p.end, std::min(p.end + longest, of_.k)};
      pack_b(p, panels_.b, longest);
      kernels_.of[of_.a.type].thin({.m = m,
                                    .n = place_.width(),
                                    .k = p.end - p.begin,
                                    .a = of_.a.at(place_.rows.begin, p.begin),
                                    .a_step = of_.a.stride[0],
                                    .b = panels_.b,
                                    .b_column = longest,
                                    .to = target(0, p)});
    } while (p.end < of_.k);
  }

  void multiply_lines(size_t m) const {
    const size_t near = first_cache_sums / place_.width() / gemm_sliver * gemm_sliver;
    range p;
    do {
      p = {p.end, std::min(p.end + gemm_depth, of_.k)};
      pack_b(p, panels_.b, gemm_depth);
      for (size_t i = 0; i < m; i += near) multiply_lines({i, std::min(i + near, m)}, p);
    } while (p.end < of_.k);
  }

  void multiply_lines(range rows, range p) const {
    const size_t n = place_.width(), m = rows.end - rows.begin, depth = p.end - p.begin;
    // `count` values of p, from the block's `first` on.
    const auto lines = [&](size_t first, size_t count, size_t step, float* sums, bool keep) {
      return gemm_lines{.m = m,
                        .n = n,
                        .depth = count,
                        .a = of_.a.at(place_.rows.begin + rows.begin, p.begin + first),
                        .a_step = static_cast<ptrdiff_t>(step) * of_.a.stride[1],
                        .b = panels_.b + first,
                        .b_step = step,
                        .sums = sums,
                        .keep = keep};
    };
    const gemm_element_kernels& kernels = kernels_.of[of_.a.type];
    constexpr size_t short_line = 128;
    if (n == 1 && m <= short_line) {
      kernels.column(lines(0, depth, 1, panels_.sums, false));
    } else {
      const size_t length = round_up(m, gemm_sliver) * n;
      for (size_t part = 0; part < 4; ++part)
        kernels.lines(lines(part, depth / 4, 4, panels_.sums + part * length, false));
      kernels_.add_quarters(panels_.sums, length, length);
      kernels.lines(lines(depth / 4 * 4, depth % 4, 1, panels_.sums, true));
    }
    kernels_.take_lines(target(rows.begin, p), panels_.sums, m, n);
  }

  const gemm_kernels& kernels_ = for_this_processor(gemm_table);
  panels& panels_ = thread_memory<panels>();
  const product& of_;
  const area place_;
  gemm_target sums_, end_;                           // where sums wait for others, and where C is
  bool is_converted_ = false;
};

// Products of few values of p need no panels. Threads share the columns.
bool is_shallow(const product& of) {
  constexpr size_t most_rows = 16;                   // beyond, sums are worth their panels
  return of.k > 0 && of.k <= gemm_most_shallow && of.m <= most_rows && of.alpha == 1;
}

// What the first cache holds, with its operands as the tiles want them. It needs no panels, and is never cut.
bool is_small(const product& of) {
  constexpr size_t most = 1 << 12;                   // elements of an operand
  const auto serves = [](const matrix& m, size_t columns) {
    return m.stride[0] == 1 && m.stride[1] > 0 && static_cast<size_t>(m.stride[1]) * columns <= most;
  };
  return of.k > 0 && of.k <= gemm_depth && of.alpha == 1 && of.m * of.n <= most && serves(of.a, of.k) &&
         serves(of.b, of.n);
}

// The kernel that computes a product of fp32 where it lies, or null.
auto kernel_in_place(const product& of) -> decltype(gemm_kernels::multiply) {
  const gemm_kernels& kernels = for_this_processor(gemm_table);
  if (of.a.type != 0 || of.b.type != 0 || of.c.type != 0) return nullptr;
  if (of.bias.data && (of.bias.type != 0 || of.bias.stride[0] != 1)) return nullptr;
  const bool has_few_last_rows = of.m >= 8 && of.m % 8 * 4 <= of.k;      // which that kernel multiplies one by one
  if (is_small(of) && (has_few_last_rows || !is_shallow(of))) return kernels.multiply;
  return is_shallow(of) ? kernels.shallow : nullptr;
}

gemm_block where_it_lies(const product& of) {
  float* const c = reinterpret_cast<float*>(of.c.data);
  const auto column = static_cast<size_t>(of.c.stride[1]);
  return {.m = of.m,
          .n = of.n,
          .depth = of.k,
          .a = reinterpret_cast<const float*>(of.a.data),
          .a_group = gemm_sliver,
          .a_step = static_cast<size_t>(of.a.stride[1]),
          .b = reinterpret_cast<const float*>(of.b.data),
          .b_column = static_cast<size_t>(of.b.stride[1]),
          .to = {.c = c,
                 .column = column,
                 .old = of.beta != 0 ? c : nullptr,
                 .old_column = column,
                 .beta = of.beta,
                 .bias = reinterpret_cast<const float*>(of.bias.data)},
          .a_row = of.a.stride[0],
          .b_row = of.b.stride[0]};
}

// Shallow products of other types: some columns at a time are widened, and rounded at the end.
void multiply_widened(const product& of, range columns) {
  constexpr size_t most = 128, room = 16;            // columns, and their elements
  const gemm_kernels& kernels = for_this_processor(gemm_table);
  alignas(64) float a[gemm_most_shallow * room], b[(most + 1) * room], c[(most + 1) * room], bias[room];
  const auto widened = [](float* values, size_t column) {
    return matrix(values, VELTDataTypeFloat32, 1, static_cast<ptrdiff_t>(column));
  };
  // Columns without gaps are one line.
  const auto are_line = [](const matrix& columns, size_t rows) {
    return columns.stride[0] == 1 && columns.stride[1] == static_cast<ptrdiff_t>(rows);
  };
  const auto widen = [&](const matrix& from, size_t column, size_t rows, size_t n, float* to) {
    const bool is_line = are_line(from, rows);
    pack(from.part(0, column), {.u = is_line ? 1 : n, .v = is_line ? rows * n : rows, .out = to, .out_step = room});
    return widened(to, is_line ? rows : room);
  };
  product wide = of;
  wide.a = widen(of.a, 0, of.m, of.k, a);
  if (of.bias.data) read_column(of.bias, 0, 0, of.m, bias), wide.bias = widened(bias, 0);
  const bool is_line = are_line(of.c, of.m);
  const size_t at_once = is_line && are_line(of.b, of.k) ? most * room / std::max(of.m, of.k) / 8 * 8 : most;
  for (size_t j = columns.begin, n; j < columns.end; j += n) {
    n = std::min(at_once, columns.end - j);
    wide.n = n;
    wide.b = widen(of.b, j, of.k, n, b);
    wide.c = of.beta != 0 ? widen(of.c, j, of.m, n, c) : widened(c, is_line ? of.m : room);
    kernels.shallow(where_it_lies(wide));
    if (is_line) write_column(of.c, 0, j, of.m * n, c);
    for (size_t i = 0; i < n && !is_line; ++i)
      write_column(of.c, 0, j + i, of.m, reinterpret_cast<const float*>(wide.c.at(0, i)));
  }
}

// Small matrices that follow each other, some of 16 bits: a few products at a time are widened, and rounded at the end.
// Answers false, and does nothing, for others.
bool multiply_widened(const product& of, const loop_nest<3>& batch, range items) {
  constexpr size_t room = 1 << 11, small = room / 8;
  loop_nest<3> line = batch;
  drop_units(line), merge(line);
  if (line.rank != 1 || items.end - items.begin < 2) return false;
  const gemm_kernels& kernels = for_this_processor(gemm_table);
  alignas(64) float values[3][room + 8], bias[small + 8];
  const size_t sizes[] = {of.m * of.n, of.m * of.k, of.k * of.n}, largest = *std::max_element(sizes, sizes + 3);
  const matrix* const from[] = {&of.c, &of.a, &of.b};
  const size_t rows[] = {of.m, of.m, of.k}, columns[] = {of.n, of.k, of.n};
  std::array<ptrdiff_t, 3> steps;
  for (size_t i = 0; i < 3; ++i) {
    const view v = matrix_at(nullptr, 0, rows[i], columns[i], from[i]->stride[0], from[i]->stride[1]);
    steps[i] = line.stride[i][0];
    if (sizes[i] > small || (steps[i] != static_cast<ptrdiff_t>(sizes[i]) && (i == 0 || steps[i] != 0)) ||
        !(is_packed(v, fastest::first) || is_packed(v, fastest::last)))
      return false;
  }
  product wide = of;
  matrix* const to[] = {&wide.c, &wide.a, &wide.b};
  for (size_t i = 0; i < 3; ++i)
    *to[i] = matrix(values[i], VELTDataTypeFloat32, from[i]->stride[0], from[i]->stride[1]);
  if (of.bias.data) {
    read_column(of.bias, 0, 0, of.m, bias);
    wide.bias = matrix(bias, VELTDataTypeFloat32, 1, 0);
  }
  gemm_block block = where_it_lies(wide);
  block.next = steps;
  for (size_t item = items.begin, n; item < items.end; item += n) {
    n = std::min(room / largest, items.end - item);
    for (size_t i = of.beta != 0 ? 0 : 1; i < 3; ++i)
      kernels.of[from[i]->type].pack(
          {.in = from[i]->data + static_cast<ptrdiff_t>(item) * steps[i] * static_cast<ptrdiff_t>(from[i]->bytes),
           .v_step = 1, .u = 1, .v = steps[i] ? n * sizes[i] : sizes[i], .out = values[i]});
    block.count = n;
    kernels.shallow(block);
    write_column(of.c, item * sizes[0], 0, n * sizes[0], values[0]);
  }
  return true;
}

// What one thread takes at a time: several whole products, or a part of one. Parts are about equal.
class cutting {
 public:
  cutting(const product& of, size_t count, size_t threads, bool has_panels) : rows_(of.m), columns_(of.n) {
    const bool reads_lines = of.a.stride[0] == 1 && of.n <= few_columns && of.m >= (of.n < 8 ? 8 : 128);
    if (has_panels) {
      in_rows_ = pieces_of(of.m, piece::has_lines(of) || piece::has_dots(of) ? most_thin_rows : most_rows);
      in_columns_ = pieces_of(of.n, most_columns);
    }
    constexpr size_t least_work = 1 << 19;           // about 5 microseconds
    const size_t wanted = 6 * threads;               // enough for the last ones to end together
    constexpr size_t least_columns = 32;             // with fewer, reading A takes longer than their products
    const size_t columns = std::max(round_up(of.n, 8), least_columns);
    const size_t work = round_up(of.m, 16) / in_rows_ * columns / in_columns_ * std::max<size_t>(of.k, 1);
    if (threads == 1) {
      items_ = count;
    } else if (parts() == 1 && work < 2 * least_work) {
      items_ = std::clamp<size_t>(least_work / work, 1, pieces_of(count, wanted));
    } else {
      const size_t even = threads / std::gcd(threads, count);    // so that each thread gets as many
      const size_t goal = std::min(std::max<size_t>(1, wanted / (count * even)) * even, parts() * work / least_work);
      const size_t shares = std::clamp<size_t>(of.n / 8, 1, 4) * threads;        // longer ones may wait for a core
      if (goal > parts()) cut(goal, reads_lines ? least_line(of.m, shares) : row_unit, !reads_lines);
    }
  }

  size_t items() const { return items_; }
  size_t parts() const { return in_rows_ * in_columns_; }
  area part(size_t i) const {
    return {share(rows_, row_unit, i % in_rows_, in_rows_), share(columns_, column_unit, i / in_rows_, in_columns_)};
  }

 private:
  static constexpr size_t row_unit = 32, column_unit = 8;

  // Rows of A are arranged again for every part of the columns, and columns of B are read again for every part of the
  // rows: parts are about square, but not narrow.
  bool is_flat(size_t parts) const {
    constexpr size_t least_width = 128;
    const size_t width = columns_ / in_columns_;
    return width >= 2 * least_width && width > 2 * rows_ * in_columns_ / parts;
  }
  void cut(size_t parts, size_t least_rows, bool may_cut_columns) {
    const size_t most_in_rows = pieces_of(rows_, least_rows), most_in_columns = pieces_of(columns_, column_unit);
    while (may_cut_columns && 2 * in_columns_ <= most_in_columns && in_columns_ < parts &&
           (in_columns_ * most_in_rows < parts || is_flat(parts)))
      in_columns_ *= 2;
    in_rows_ = std::max(in_rows_, std::min(parts / in_columns_, most_in_rows));
  }

  static constexpr range share(size_t all, size_t unit, size_t i, size_t n) {
    const size_t units = pieces_of(all, unit);
    return {units * i / n * unit, std::min(all, units * (i + 1) / n * unit)};
  }

  size_t rows_, columns_, items_ = 1, in_rows_ = 1, in_columns_ = 1;
};

}  // namespace

int gemm(const view& a, const view& b, const view& c, const view& bias, float alpha, float beta) {
  return gemm_batch(a, b, c, bias, alpha, beta, {}, 1);
}

int gemm_batch(const view& a, const view& b, const view& c, const view& bias, float alpha, float beta,
               const loop_nest<3>& batch, size_t threads) {
  const size_t m = c.size[0], n = c.size[1], count = batch.rows();
  if (m == 0 || n == 0 || count == 0) return 0;
  const auto at = [&](const std::array<ptrdiff_t, 3>& offset) {
    const auto moved = [](const view& v, ptrdiff_t by) { return matrix(v, v.stride[0], v.stride[1], by); };
    return product{
        moved(a, offset[1]), moved(b, offset[2]), moved(c, offset[0]), moved(bias, 0), m, n, a.size[1], alpha, beta};
  };
  const product first = at({});
  const bool has_floats = is_gemm_float(first.a.type) && is_gemm_float(first.b.type) && is_gemm_float(first.c.type) &&
                          (!bias.data || is_gemm_float(first.bias.type));
  if (!has_floats || c.stride[0] != 1) return -1;

  const auto multiply_in_place = kernel_in_place(first);
  const bool has_panels = !multiply_in_place && !is_shallow(first);
  const auto compute = [&](range items, const area& place) {
    if (multiply_in_place) {
      gemm_block block = where_it_lies(first);
      block.n = place.width();
      block.next = {batch.stride[0][0], batch.stride[1][0], batch.stride[2][0]};
      return for_each_line(batch, items, [&](const auto& offset, size_t length) {
        const product of = at(offset);
        block.to.c = reinterpret_cast<float*>(of.c.at(0, place.columns.begin));
        block.a = reinterpret_cast<const float*>(of.a.data);
        block.b = reinterpret_cast<const float*>(of.b.at(0, place.columns.begin));
        if (block.to.old) block.to.old = block.to.c;
        block.count = length;
        multiply_in_place(block);
      });
    }
    if (!has_panels && multiply_widened(first, batch, items)) return;
    for_each_run(batch, items, [&](const auto& offset, size_t) {
      const product of = at(offset);
      if (has_panels) piece(of, place).compute();
      else multiply_widened(of, place.columns);
    });
  };
  threads = thread_count_for(threads);
  const cutting cut(first, count, threads, has_panels);
  try {
    parallel_apply(cut.parts() * pieces_of(count, cut.items()), threads, [&](size_t i, size_t) {
      const size_t begin = i / cut.parts() * cut.items();
      compute({begin, std::min(count, begin + cut.items())}, cut.part(i % cut.parts()));
    });
  } catch (const std::bad_alloc&) {
    return refuse("VELT gemm: no memory for panels");
  }
  return 0;
}

float strided_sdot(int32_t n, const float* x, int32_t x_increment, const float* y, int32_t y_increment) {
  if (n <= 0) return 0;
  ptrdiff_t x_step = x_increment, y_step = y_increment;
  if (y_step < 0) x_step = -x_step, y_step = -y_step;          // both the other way round: the same products
  if (x_step < 0) x -= (n - 1) * x_step;
  return for_this_processor(gemm_table).sdot(static_cast<size_t>(n), x, x_step, y, y_step);
}

}  // namespace velt
