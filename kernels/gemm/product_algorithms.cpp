#include "kernels/gemm/product_algorithms.h"

#include <algorithm>

namespace velt {

gemm_product gemm_product::part(const area& place) const {
  gemm_product result = *this;
  result.a = a.part(place.rows.begin, 0), result.b = b.part(0, place.columns.begin);
  result.c = c.part(place.rows.begin, place.columns.begin);
  if (bias.data) result.bias = bias.part(place.rows.begin, 0);
  result.m = place.height(), result.n = place.width();
  return result;
}

void gemm_product::move(const std::array<ptrdiff_t, 3>& by) {
  c = c.moved(by[0]), a = a.moved(by[1]), b = b.moved(by[2]);
}

namespace {

// Calls f(product) for one after the other.
template <class F> void each_product(const gemm_product& of, F&& f) {
  gemm_product one = of;
  one.count = 1;
  for (size_t left = of.count; left > 0; --left, one.move(of.next)) f(std::as_const(one));
}

// --- Operands as they lie ---------------------------------------------------------------------------

bool are_floats(const gemm_product& of) {
  return of.a.type == 0 && of.b.type == 0 && of.c.type == 0 &&
         (!of.bias.data || (of.bias.type == 0 && of.bias.stride[0] == 1));
}

const float* floats(const matrix& m) { return reinterpret_cast<const float*>(m.data); }

gemm_block where_it_lies(const gemm_product& of) {
  const auto b_column = static_cast<size_t>(of.b.stride[1]), column = static_cast<size_t>(of.c.stride[1]);
  gemm_target to = gemm_target::running(reinterpret_cast<float*>(of.c.data), column, of.beta != 0);
  to.beta = of.beta, to.bias = floats(of.bias);
  return {.m = of.m, .n = of.n, .depth = of.k, .b = floats(of.b), .b_column = b_column, .to = to};
}

// One block of k, with operands as the tiles want them.
bool is_in_place(const gemm_product& of) {
  const auto serves = [](const matrix& m) { return m.stride[0] == 1 && m.stride[1] > 0; };
  return of.k > 0 && of.k <= gemm_depth && of.alpha == 1 && are_floats(of) && serves(of.a) && serves(of.b);
}

// A few values of k, of any type. Beyond some rows, sums are worth their panels, unless many tiny products are widened
// together.
constexpr size_t most_widened_rows = 64;
bool is_shallow(const gemm_product& of) {
  const size_t most_rows = are_floats(of) || of.n > 16 ? gemm_most_shallow : most_widened_rows;
  return of.k > 0 && of.k <= gemm_most_shallow && of.m <= most_rows && of.alpha == 1;
}

// Whether the first cache keeps A for all columns. What could be shallow has to have full groups of 8 rows that make up
// for the others, which are multiplied one by one.
bool keeps_rows(const gemm_product& of) {
  constexpr size_t most = 1 << 12;                   // elements
  const bool has_full_groups = of.m >= 8 && (of.k >= std::max<size_t>(of.m % 8 * 4, 5) || (of.m == 16 && of.n >= 8));
  const bool competes = of.n > 8 && of.b.stride[1] % 1024 == 0;          // B, for the same places of the cache
  return static_cast<size_t>(of.a.stride[1]) * of.k <= most && !competes && (has_full_groups || !is_shallow(of));
}

void multiply_in_place(const gemm_product& of) {
  const auto step = static_cast<size_t>(of.a.stride[1]);
  for_this_processor(gemm_table).multiply({{where_it_lies(of), floats(of.a), gemm_sliver, step}, {of.count, of.next}});
}

// --- Longer sums ------------------------------------------------------------------------------------

constexpr size_t most_rows = 1024, most_columns = 2048;         // of C at once
constexpr size_t most_thin_rows = 4096;              // the same where A is read in place
constexpr size_t first_cache_sums = 1 << 13;         // that the first cache keeps beside what is read

// Packed operands and unfinished sums. Pages that no product touches are never made. Lines are no powers of two apart,
// for the reason that slivers have.
struct panels {
  static constexpr size_t b_column = gemm_depth + 16;

  alignas(64) float a[gemm_strip / gemm_sliver * gemm_sliver_size];
  alignas(64) float a_rows[8 * gemm_depth];
  alignas(64) float b[most_columns * b_column];
  alignas(64) float bias[most_thin_rows];
  alignas(64) float c[(most_rows + 16) * most_columns];         // C, while its own place does not serve
  alignas(64) float sums[4 * first_cache_sums];
};

// Where columns go as fp32: `distance` apart, or short ones without gaps as a single one, which takes fewer steps.
gemm_packing widened_columns(const matrix& of, size_t rows, size_t count, float* out, size_t distance) {
  const bool is_line = rows <= 64 && of.stride[0] == 1 && of.stride[1] == static_cast<ptrdiff_t>(rows);
  if (is_line) return {.u = 1, .v = rows * count, .out = out, .out_step = rows};
  return {.u = count, .v = rows, .out = out, .out_step = distance};
}

class long_product {
 public:
  explicit long_product(const gemm_product& of) : of_(of) {}

  // The first rows, a multiple of 8, are read where they lie; others are packed.
  void compute(size_t unpacked_rows) {
    open_target();
    if (of_.bias.data) read_column(of_.bias, 0, 0, of_.m, panels_.bias);
    if (unpacked_rows > 0) multiply({0, unpacked_rows}, true);
    if (unpacked_rows < of_.m) multiply({unpacked_rows, of_.m}, false);
    close_target();
  }

 private:
  // --- C as fp32 ------------------------------------------------------------------------------------

  // Sums go to C itself, unless it is no fp32. But where its columns compete for the same places of the cache or lie
  // across its lines, many sums wait elsewhere until the last ones join them.
  void open_target() {
    const matrix& c = of_.c;
    const bool is_unhandy = c.stride[1] % 256 == 0 || c.stride[1] % 8 != 0;
    sums_ = {.c = panels_.c, .column = round_up(of_.m, 32) + 16};
    end_ = sums_;
    if (c.type == 0) {
      end_ = {.c = reinterpret_cast<float*>(c.data), .column = static_cast<size_t>(c.stride[1])};
      if (!is_unhandy || of_.k <= 2 * gemm_depth || of_.n < 8) sums_ = end_;
    } else {
      widened_ = widened_columns(c, of_.m, of_.n, panels_.c, sums_.column);
      sums_.column = end_.column = widened_.out_step;
      if (of_.beta != 0) pack(c, widened_);
    }
  }

  void close_target() const {
    for (size_t j = 0; j < widened_.u; ++j) write_column(of_.c, 0, j, widened_.v, widened_.out + j * widened_.out_step);
  }

  // What rows from i on do with their sums of values p of k.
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

  // Rows that are read where they lie are a multiple of 8, and meet fewer than 8 columns.
  void multiply(range rows, bool unpacked) {
    const bool are_dots = unpacked && of_.a.stride[0] != 1;
    // Sums of lines and packed rows stay in the first cache, a few columns of B in the second one.
    const size_t packed = of_.n < 8 ? gemm_strip : 64, lines = first_cache_sums / of_.n / gemm_sliver * gemm_sliver,
                 together = are_dots ? of_.m : unpacked ? lines : packed, longest = are_dots ? 1 << 14 : gemm_depth;
    range p;
    do {                                             // once for k = 0 as well: C is cleared, the bias added
      p = {p.end, std::min(p.end + longest, of_.k)};
      gemm_block block = take_b(p);
      for (size_t i = rows.begin; i < rows.end; i += together) {
        block.m = std::min(together, rows.end - i);
        block.to = target(i, p);
        // Next come other rows, or the first ones with the next block of k.
        const matrix next = i + together < rows.end ? of_.a.part(i + together, p.begin) : of_.a.part(rows.begin, p.end);
        if (unpacked) read_unpacked(of_.a.part(i, p.begin), block);
        else read_packed(of_.a.part(i, p.begin), block, next.data);
      }
    } while (p.end < of_.k);
  }

  // Columns serve where they lie, unless they compete for the same places of the caches and are needed again for more
  // rows.
  gemm_block take_b(range p) const {
    const matrix& b = of_.b;
    const size_t depth = p.end - p.begin, column = round_up(depth, gemm_depth) + panels::b_column - gemm_depth;
    const bool competes = b.stride[1] % 1024 == 0 && of_.m > 64;
    if (b.type == 0 && b.stride[0] == 1 && b.stride[1] > 0 && of_.alpha == 1 && !competes)
      return {.n = of_.n, .depth = depth, .b = floats(b.part(p.begin, 0)),
              .b_column = static_cast<size_t>(b.stride[1]), .to = {}};
    gemm_packing columns = widened_columns(b, depth, of_.n, panels_.b, column);
    columns.scale = of_.alpha;
    pack(b.part(p.begin, 0), columns);
    return {.n = of_.n, .depth = depth, .b = panels_.b, .b_column = columns.out_step, .to = {}};
  }

  void read_packed(const matrix& a, const gemm_block& of, const void* ahead) const {
    const size_t whole = of.m / 8 * 8;
    gemm_products block{{of, panels_.a}, {}, panels_.a_rows};
    if (a.stride[0] == 1 && a.stride[1] > 0 && of_.n >= 8) {       // packed while they meet the first columns
      block.packed = panels_.a, block.ahead = ahead;
      block.unpacked = a.data, block.unpacked_step = a.stride[1], block.unpacked_type = a.type;
    } else {
      pack(a, {.u = block.depth, .v = whole, .out = panels_.a, .out_step = gemm_sliver, .out_group = gemm_sliver_size});
    }
    if (whole < block.m)
      pack(a.part(whole, 0).turned(),
           {.u = block.m - whole, .v = block.depth, .out = panels_.a_rows, .out_step = gemm_depth});
    kernels_.multiply(block);
  }

  void read_unpacked(const matrix& a, const gemm_block& block) const {
    constexpr size_t short_line = 128;
    const gemm_element_kernels& kernels = kernels_.of[a.type];
    if (a.stride[0] != 1) return kernels.dots({block, a.data, a.stride[0]});
    if (block.n == 1 && block.m <= short_line) return kernels.column({block, a.data, a.stride[1]});
    // Four sums, each by every fourth line; then the last lines one by one.
    const auto add = [&](size_t first, size_t count, ptrdiff_t step, float* sums, bool has_begun) {
      gemm_lines lines{{block, a.at(0, first), a.stride[1] * step}, step};
      lines.depth = count, lines.b += first, lines.to = gemm_target::running(sums, 0, has_begun);
      kernels.lines(lines);
    };
    const size_t quarter = block.depth / 4, length = round_up(block.m, gemm_sliver) * block.n;
    for (size_t part = 0; part < 4; ++part) add(part, quarter, 4, panels_.sums + part * length, false);
    kernels_.add_quarters(panels_.sums, length);
    add(4 * quarter, block.depth % 4, 1, panels_.sums, true);
    kernels_.take_lines(block.to, panels_.sums, block.m, block.n);
  }

  const gemm_kernels& kernels_ = for_this_processor(gemm_table);
  panels& panels_ = thread_memory<panels>();
  const gemm_product& of_;
  gemm_target sums_, end_;                           // where sums wait for others, and where C is
  gemm_packing widened_;                             // C, unless it is fp32
};

template <bool unpacked> void multiply_long(const gemm_product& of) {
  each_product(of, [](const gemm_product& one) { long_product(one).compute(unpacked ? one.m / 8 * 8 : 0); });
}

// --- Few values of k --------------------------------------------------------------------------------

void multiply_floats(const gemm_product& of) {
  for_this_processor(gemm_table)
      .shallow({where_it_lies(of), {of.count, of.next}, floats(of.a), of.a.stride[0], of.a.stride[1], of.b.stride[0]});
}

// Whether nothing lies between the elements of a matrix, nor between it and those of the next products.
bool is_line(const matrix& of, size_t rows, size_t columns, size_t count, ptrdiff_t next) {
  const auto height = static_cast<ptrdiff_t>(rows), width = static_cast<ptrdiff_t>(columns);
  return (count == 1 || next == 0 || next == height * width) &&
         ((of.stride[0] == 1 && of.stride[1] == height) || (of.stride[1] == 1 && of.stride[0] == width));
}

// Lines of other types are widened for as many products as there is room for, and rounded at the end. An operand of a
// single product may have a line for each of its rows.
constexpr size_t widened_room = 1 << 11;
void multiply_widened(const gemm_product& of) {
  alignas(64) float values[3][widened_room], bias[most_widened_rows];
  gemm_product wide = of;
  matrix* const operands[] = {&wide.c, &wide.a, &wide.b};
  const size_t rows[] = {of.m, of.m, of.k}, columns[] = {of.n, of.k, of.n};
  size_t lines[3];
  for (size_t i = 0; i < 3; ++i) {
    matrix& m = *operands[i];
    const bool is_one = is_line(m, rows[i], columns[i], of.count, of.next[i]);
    if (!is_one && (of.count > 1 || m.stride[1] != 1)) return multiply_long<false>(of);
    lines[i] = is_one ? 1 : rows[i];
    m = matrix(values[i], VELTDataTypeFloat32, is_one ? m.stride[0] : static_cast<ptrdiff_t>(columns[i]), m.stride[1]);
  }
  if (of.bias.data) {
    read_column(of.bias, 0, 0, of.m, bias);
    wide.bias = matrix(bias, VELTDataTypeFloat32, 1, 0);
  }
  const size_t at_once = widened_room / (std::max(of.m, of.k) * std::max(of.n, of.k));
  for (size_t first = 0; first < of.count; first += wide.count) {
    wide.count = std::min(at_once, of.count - first);
    const auto copy = [&](auto read_or_write, const matrix& from, size_t i) {
      const size_t length = rows[i] * columns[i] / lines[i] * (of.next[i] == 0 ? 1 : wide.count);
      for (size_t j = 0; j < lines[i]; ++j) {
        matrix line = from.part(j, 0).moved(static_cast<ptrdiff_t>(first) * of.next[i]);
        line.stride[0] = 1;
        read_or_write(line, 0, 0, length, values[i] + j * length);
      }
    };
    if (of.beta != 0) copy(read_column, of.c, 0);
    copy(read_column, of.a, 1), copy(read_column, of.b, 2);
    way_of(wide).compute(wide);
    copy(write_column, of.c, 0);
  }
}

void multiply_shallow(const gemm_product& of) {
  if (are_floats(of)) return multiply_floats(of);
  const size_t most_columns = widened_room / std::max(of.m, of.k) / 8 * 8;
  if (of.n <= most_columns) return multiply_widened(of);
  each_product(of, [&](const gemm_product& one) {
    for (size_t j = 0; j < of.n; j += most_columns)
      multiply_widened(one.part({{0, of.m}, {j, std::min(of.n, j + most_columns)}}));
  });
}

bool always(const gemm_product&) { return true; }

constexpr size_t any = SIZE_MAX;

}  // namespace

constinit const std::array<gemm_way, 4> gemm_ways = {{
    {"in place", is_in_place, keeps_rows, any, any, multiply_in_place},
    {"shallow", is_shallow, always, any, any, multiply_shallow},
    {"few columns", [](const gemm_product& of) { return of.n < 8 && (of.a.stride[0] == 1 || of.a.stride[1] == 1); },
     [](const gemm_product& of) { return of.m >= 8 && of.k > (of.a.stride[0] == 1 ? 3 : 1); }, most_thin_rows, any,
     multiply_long<true>},
    {"packed", always, always, most_rows, most_columns, multiply_long<false>},
}};

const gemm_way& way_of(const gemm_product& of) {
  return *std::find_if(gemm_ways.begin(), gemm_ways.end(), [&](const gemm_way& way) {
    return way.takes(of) && way.pays(of);
  });
}

}  // namespace velt
