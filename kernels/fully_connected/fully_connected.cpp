#include "kernels/fully_connected/fully_connected.h"

#include "foundation/config.h"
#include "foundation/message.h"
#include "kernels/activation/activation.h"
#include "kernels/fully_connected/fully_connected_kernels.h"
#include "kernels/fully_connected/operand.h"
#include "platform/parallel.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <new>
#include <vector>

namespace velt {
namespace {

// The general road is eight matrix products, one for each part of the sums: the values of k that belong to a part
// lie side by side in panels.
constexpr size_t panel_k = 8 * block_depth;
constexpr size_t strip_neurons = 256;                // of packed weights that the second cache keeps for all rows
constexpr size_t most_neurons = 512, most_rows = 128;          // of a piece
constexpr size_t few_rows = 3;                       // don't pay for a copy of the weights
constexpr size_t most_line_neurons = 4096;           // of a piece whose weights are read in long lines
constexpr size_t most_thin_sums = 3 * most_line_neurons, most_thin_rows = 32;           // of one without panels
constexpr size_t most_values = most_rows * panel_k;  // of operands whose elements are restored or widened first
constexpr size_t near_weights = 1 << 15;             // that the second cache keeps beside other data
constexpr size_t kept_weights = 1 << 18;             // of a layer that it may still have from the last time
constexpr size_t exact_blocks = 8;                   // int8: so many panels sum to whole numbers that fp32 holds

struct panels {
  // A cache line more than needed: at powers of two, the eight parts would compete for the same places of the cache.
  static constexpr size_t column = most_neurons + 16;

  alignas(64) float w[8][most_neurons / micropanel_rows * micropanel_stride];
  alignas(64) float x[8][most_rows * block_depth + 16];
  alignas(64) float parts[8][most_rows * column + 16];
  alignas(64) int32_t exact[most_rows * column];
  alignas(64) float thin_sums[most_thin_sums + 8];
  alignas(64) float bias[most_line_neurons + 8];
  alignas(64) float values[most_values];
};

// How weights are read. All ways form the same sums.
enum class way {
  dots,                                              // where they lie, with neighbouring k, for few rows of input
  strips,                                            // some neurons after the other, again for each row
  lines,                                             // where they lie, all neurons of a k, for some dozens of rows
  panels                                             // arranged anew: serves any layer
};

struct layer {
  size_t neurons, k, rows;
  operand w, x;                                      // neurons by k, k by rows
  matrix y, bias;                                    // neurons by rows, neurons
  const VELTActivation& activation;
  VELTDataType exact_type = 0;                       // integers on both sides, scaled at the end: int8, int16
  float scale = 1;
  bool equal_sums = false;                           // of all neurons
  const weight_scales* factors = nullptr;            // of weights that are codes
  velt::way way = way::panels;

  bool is_row_major() const { return w.stride[1] == 1; }             // the weights: each neuron has neighbouring k
  // Too few k for the registers of `dots` and for the eight parts of long lines, and too few rows to pay for panels. The
  // more rows read them, the sooner it pays to turn the weights.
  bool has_short_sums() const {
    return k < (is_row_major() && rows > 1 ? 24 + 4 * rows : 16) && rows <= max_outer_product_columns;
  }
  bool is_exact() const { return exact_type != 0; }
  bool is_int8() const { return exact_type == VELTDataTypeInt8; }
  // The K % 8 products that fill no group: before the others, or with int16 after them.
  size_t first_products() const { return exact_type == VELTDataTypeInt16 ? 0 : k % 8; }
  // Whether kernels read an operand where it lies. The values of others are restored first, a part at a time.
  bool is_readable(const operand& from) const { return !from.codes && (is_exact() || from.is_float()); }
  // The same for inputs of `dots` and `strips`, which want neighbours.
  bool has_plain_inputs() const {
    return x.stride[0] == 1 && (is_int8() || x.type_index == gemm_type_index(VELTDataTypeFloat32));
  }
  bool has_room_for_inputs() const {
    return has_plain_inputs() || std::min(rows, most_thin_rows) * round_up(k, 8) <= most_values;
  }
};

bool suits_lines(const layer& of) {
  constexpr size_t side_by_side = 64;                // neurons that are worth it
  return of.w.stride[0] == 1 && of.rows <= max_outer_product_columns && (of.neurons >= side_by_side || of.is_exact());
}

bool suits_dots(const layer& of) {
  constexpr size_t few_weights = 1 << 8;             // of integers: nothing else is faster for any number of rows
  const fully_connected_kernels& kernels = for_this_processor(fully_connected_table);
  const size_t rows_for_dots = of.is_int8() && of.neurons >= 16 ? kernels.most_int8_rows : 4 * kernels.most_dots;
  if (!of.is_row_major() || !of.has_room_for_inputs() || (of.k < 8 && !of.is_exact())) return false;
  if (of.is_int8() && (of.w.codes || !of.has_plain_inputs())) return false;
  return (of.rows <= rows_for_dots && (of.is_readable(of.w) || 16 * of.k <= most_values)) ||
         (of.is_exact() && of.k * of.neurons <= few_weights);
}

// Mostly small layers, or with short sums some neurons at a time. Others have long lines instead, which few rows of
// input read where they lie.
bool suits_strips(const layer& of) {
  const size_t weights = of.k * of.neurons;
  if (of.is_exact()) return false;
  if (!of.is_row_major() && suits_lines(of) && !of.has_short_sums()) return of.rows * weights <= 1 << 14;
  if (weights <= for_this_processor(fully_connected_table).most_strip_weights || of.has_short_sums())
    return !of.is_row_major() ||                     // turning weights takes time: a long single row doesn't pay for it
           (of.rows * of.neurons >= 2 * of.k && (of.rows > 1 || of.has_short_sums())) || !suits_dots(of);
  return !of.is_row_major() && of.rows <= few_rows && of.w.stride[0] == 1 && of.w.is_float() &&
         of.has_room_for_inputs();
}

way choose_way(const layer& of) {
  return suits_strips(of) ? way::strips : suits_dots(of) ? way::dots : suits_lines(of) ? way::lines : way::panels;
}

// Computes some neurons, from a multiple of 16 on, for some rows of input.
class piece {
 public:
  piece(const layer& of, const matrix_tile& place) : of_(of), place_(place) {}

  void compute() {
    if (of_.factors) multiply_codes();
    else if (of_.way == way::dots) multiply_dots();
    else if (of_.way == way::strips) multiply_strips();
    else multiply();
    if (!of_.is_exact() && of_.w.is_float() && of_.is_row_major() && !of_.equal_sums) sum_last_neurons();
    finish();
  }

 private:
  // --- Few rows, or few weights -----------------------------------------------------------------------

  void multiply_dots() {
    const thin_layer all = thin_inputs();
    const size_t rows_at_once = of_.is_int8() ? 1 : kernels_.most_dots, turns = ceil_div(all.rows, rows_at_once);
    // Weights that are read again have to stay in the second cache, those that are restored for one turn in the first.
    const bool reads_once = of_.is_readable(of_.w) && turns == 1;
    const size_t near = turns == 1 ? near_weights / 4 : near_weights,
                 strip = reads_once ? place_.height() : std::max<size_t>(near / (of_.k + 1) / 8 * 8, 8);
    for (range n; n.end < place_.height();) {
      n = {n.end, std::min(n.end + strip, place_.height())};
      const matrix w = as_readable(of_.w, {{place_.rows.begin + n.begin, place_.rows.begin + n.end}, {0, of_.k}});
      for (size_t turn = 0; turn < turns; ++turn) {
        const range rows = {all.rows * turn / turns, all.rows * (turn + 1) / turns};
        thin_layer some = all;
        some.w = w.data, some.w_step = w.stride[0];
        some.neurons = n.end - n.begin, some.rows = rows.end - rows.begin;
        some.x = static_cast<const char*>(all.x) +
                 rows.begin * static_cast<size_t>(all.x_step) * (of_.is_int8() ? 1 : sizeof(float));
        some.out = sums_ + rows.begin * column_ + n.begin;
        some.is_cached = turn > 0 || !of_.is_readable(of_.w) || of_.neurons * of_.k <= kept_weights;
        kernels_.of[w.type_index].dots(some);
      }
    }
  }

  // Apart: small layers of floats would feel what it needs.
  [[gnu::noinline]] void multiply_codes() {
    thin_layer row = thin_inputs();
    row.w = of_.w.element_ptr(place_.rows.begin, 0), row.w_step = of_.w.stride[0], row.neurons = place_.height();
    kernels_.dots_of_codes[of_.w.data_type == VELTDataTypeUInt8](row, of_.factors->from_row(place_.rows.begin, of_.k));
  }

  void multiply_strips() {
    thin_layer all = thin_inputs();
    matrix w = as_readable(of_.w, {place_.rows, {0, of_.k}});
    const size_t line = round_up(place_.height(), 8);
    all.neurons = place_.height();
    const bool is_uneven = all.neurons != line && all.rows > few_rows && of_.k * line <= std::size(panels_.w[0]);
    if (w.stride[0] != 1 || is_uneven) {             // whole registers are read faster
      pack(w, {.columns = of_.k, .rows = all.neurons, .out = panels_.w[0], .out_stride = line});
      w = matrix(panels_.w[0], VELTDataTypeFloat32, 1, static_cast<ptrdiff_t>(line));
      all.neurons = line;
    }
    all.w = w.data, all.w_step = w.stride[1];
    // Fewer than 8 k are one part: a plain product. It writes several rows at a time, in whole registers.
    if (of_.k > 0 && of_.k < 8 && w.type_index == 0 && place_.height() % 8 == 0)
      gemm_.accumulate({{.m = all.neurons,
                         .n = all.rows,
                         .depth = all.k,
                         .b = static_cast<const float*>(all.x),
                         .ldb = static_cast<size_t>(all.x_step),
                         .output = gemm_output::partial_sums(sums_, column_, false)},
                        static_cast<const float*>(all.w),
                        micropanel_rows,
                        static_cast<size_t>(all.w_step)});
    else
      kernels_.of[w.type_index].strips(all);
  }

  // Rows of input as those kernels want them, and where their sums go: side by side.
  thin_layer thin_inputs() {
    sums_ = panels_.thin_sums;
    column_ = place_.height();
    // y itself takes the sums.
    if (of_.y.type_index == 0 && of_.y.stride[0] == 1 && of_.y.stride[1] > 0 && column_ % 8 == 0) {
      sums_ = reinterpret_cast<float*>(of_.y.element_ptr(place_.rows.begin, place_.columns.begin));
      column_ = static_cast<size_t>(of_.y.stride[1]);
    }
    thin_layer thin{.k = of_.k,
                    .rows = place_.width(),
                    .x = of_.x.element_ptr(0, place_.columns.begin),
                    .x_step = of_.x.stride[1],
                    .out = sums_,
                    .out_step = column_};
    if (of_.has_plain_inputs()) return thin;
    thin.x_step = static_cast<ptrdiff_t>(round_up(of_.k, 8));
    pack(as_readable(of_.x, {{0, of_.k}, place_.columns}),
         {.columns = thin.rows, .rows = of_.k, .out = panels_.x[0], .out_stride = static_cast<size_t>(thin.x_step)});
    thin.x = panels_.x[0];
    return thin;
  }

  // --- Any number of rows -----------------------------------------------------------------------------

  void multiply() {
    sums_ = panels_.parts[0];
    column_ = panels::column;
    const size_t first = of_.first_products(), end = first + (of_.k - first) / 8 * 8;
    const size_t blocks = ceil_div(std::max<size_t>(end - first, 1), panel_k - 8 * room_);
    const size_t step = round_up(ceil_div(end - first, blocks), 64);          // equal parts, in whole registers
    for (size_t i = 0; i < blocks; ++i) {
      const size_t k = std::min(first + i * step, end), turn = of_.is_int8() ? i % exact_blocks : i;
      add_block({k, std::min(k + step, end)}, i == 0 ? first : 0, turn > 0);
      if (of_.is_int8() && (turn + 1 == exact_blocks || i + 1 == blocks)) add_exactly(i < exact_blocks);
    }
    for_each_run([&](size_t at, size_t n) {
      if (of_.is_int8()) kernels_.to_floats(sums_ + at, panels_.exact + at, n);
      else kernels_.add_parts(sums_ + at, part_step, n);
    });
    if (end < of_.k) add_block({end, of_.k}, 0, true);         // never with int8
    if (of_.way != way::lines) return;
    sums_ = panels_.parts[1];
    column_ = round_up(place_.height(), micropanel_rows);
    gemm_.store_outer_products({.c = sums_, .ldc = column_}, panels_.parts[0], place_.height(), place_.width());
  }

  static constexpr size_t part_step = sizeof(panels::parts) / sizeof(float) / 8;

  // f(place, n) for all sums of a part: row by row, or at once where lines have left them side by side.
  template <class F> void for_each_run(F&& f) const {
    if (of_.way == way::lines) return f(0, round_up(place_.height(), micropanel_rows) * place_.width());
    for (size_t row = 0; row < place_.width(); ++row) f(row * column_, place_.height());
  }

  void add_exactly(bool is_first) {
    for_each_run([&](size_t at, size_t n) {
      kernels_.add_exactly(panels_.exact + at, sums_ + at, part_step, n, is_first);
    });
  }

  // Adds the products of whole groups of k to the eight parts; those of the `before` values in front of them, and
  // of an incomplete group, to part 0.
  void add_block(range k, size_t before, bool keep) {
    const bool is_group = (k.end - k.begin) % 8 == 0;
    const size_t groups = is_group ? (k.end - k.begin) / 8 : k.end - k.begin;
    pack_inputs(k, before, is_group);
    if (of_.way == way::lines) {
      const matrix w = as_readable(of_.w, {place_.rows, {k.begin - before, k.end}});
      if (before > 0) add_lines(w, {0, before}, 1, panels_.x[0] + room_ - before, panels_.parts[0], keep);
      for (size_t part = 0; part < (is_group ? 8 : 1); ++part)
        add_lines(w, {before + part, before + k.end - k.begin}, is_group ? 8 : 1, panels_.x[part] + room_,
                  panels_.parts[part], keep || (part == 0 && before > 0));
      return;
    }
    pack_weights(k, before, is_group);
    for (size_t part = 0; part < (is_group ? 8 : 1); ++part) {
      const size_t begin = room_ - (part == 0 ? before : 0);
      for (size_t n = 0; n < place_.height(); n += strip_neurons)
        gemm_.accumulate({{.m = round_up(std::min(strip_neurons, place_.height() - n), 8),
                           .n = place_.width(),
                           .depth = room_ + groups - begin,
                           .b = panels_.x[part] + begin,
                           .output = gemm_output::partial_sums(panels_.parts[part] + n, column_, keep)},
                          panels_.w[part] + n / micropanel_rows * micropanel_stride + begin * micropanel_rows});
    }
  }

  // Every step-th k.
  void add_lines(const matrix& w, range k, size_t step, const float* inputs, float* sums, bool keep) const {
    gemm_.for_type[w.type_index].add_outer_products({{{.m = place_.height(),
                                                       .n = place_.width(),
                                                       .depth = k.begin < k.end ? ceil_div(k.end - k.begin, step) : 0,
                                                       .b = inputs,
                                                       .output = gemm_output::partial_sums(sums, 0, keep)},
                                                      w.element_ptr(0, k.begin),
                                                      static_cast<ptrdiff_t>(step) * w.stride[1]}});
  }

  // All neurons at once, because memory is read fastest in long lines; fewer where their values are formed first.
  void pack_weights(range k, size_t before, bool is_group) {
    const size_t step = of_.is_readable(of_.w) ? most_neurons : most_rows;
    const auto take = [&](range from, float* out, size_t out_step) {
      for (size_t n = place_.rows.begin; n < place_.rows.end;
           n += step, out += step / micropanel_rows * micropanel_stride) {
        const range strip = {n, std::min(n + step, place_.rows.end)};
        pack(as_readable(of_.w, {strip, from}),
             {.columns = from.end - from.begin, .rows = strip.end - strip.begin, .out = out, .out_stride = out_step,
              .out_group_stride = micropanel_stride, .out_block_stride = micropanel_rows});
      }
    };
    if (before > 0)
      take({k.begin - before, k.begin}, panels_.w[0] + (room_ - before) * micropanel_rows, micropanel_rows);
    take(k, panels_.w[0] + room_ * micropanel_rows, is_group ? sizeof panels_.w[0] / sizeof(float) : micropanel_rows);
  }

  // A row after the other: in a panel, the k of one part are neighbours.
  void pack_inputs(range k, size_t before, bool is_group) {
    const matrix x = as_readable(of_.x, {{k.begin - before, k.end}, place_.columns});
    for (size_t row = 0; row < place_.width(); ++row) {
      float* out = panels_.x[0] + row * block_depth + room_;
      if (before > 0) read_column(x, 0, row, before, out - before);
      if (!is_group) {
        read_column(x, 0, row, k.end - k.begin, out);
        continue;
      }
      matrix parts = x.submatrix(before, row);
      parts.stride[0] = 8 * x.stride[0], parts.stride[1] = x.stride[0];
      pack(parts, {.columns = 8, .rows = (k.end - k.begin) / 8, .out = out,
                   .out_stride = sizeof panels_.x[0] / sizeof(float)});
    }
  }

  // A part of an operand, with its (0, 0) first: where it lies, or its values as fp32.
  matrix as_readable(const operand& from, const matrix_tile& part) const {
    return of_.is_readable(from) ? from.submatrix(part.rows.begin, part.columns.begin)
                                 : read_values(from, part, panels_.values);
  }

  // --- The last neurons of the last rows --------------------------------------------------------------

  // Of the rows % 4 last rows, a pair sums its last odd neuron in two sets of parts; a single one its last odd pair
  // of neurons in two, and its last odd neuron in four.
  void sum_last_neurons() {
    if (place_.rows.end != of_.neurons) return;
    const size_t n = of_.neurons, pair = of_.rows / 4 * 4, single = of_.rows - of_.rows % 2;
    for (size_t row = std::max(pair, place_.columns.begin); row < place_.columns.end; ++row) {
      if (row < single) {
        if (n % 2) sum_neuron(row, n - 1, 2);
      } else {
        for (size_t neuron = n / 4 * 4; neuron < n / 2 * 2; ++neuron) sum_neuron(row, neuron, 2);
        if (n % 2) sum_neuron(row, n - 1, 4);
      }
    }
  }

  void sum_neuron(size_t row, size_t neuron, size_t sets) {
    constexpr size_t most = 4096;                    // a multiple of all that is added in turns
    wide_sum sum = {};
    const auto add = [&](size_t k, size_t n) {
      const float* x = reinterpret_cast<const float*>(of_.x.element_ptr(k, row));
      if (!of_.has_plain_inputs()) {
        read_column(as_readable(of_.x, {{k, k + n}, {row, row + 1}}), 0, 0, n, panels_.x[0]);
        x = panels_.x[0];
      }
      kernels_.of[of_.w.type_index].multiply_accumulate(sum, sets, of_.w.element_ptr(neuron, k), x, n);
    };
    const size_t first = of_.k % 8;
    if (first > 0) add(0, first);
    for (size_t k = first; k < of_.k; k += most) add(k, std::min(most, of_.k - k));
    float p[8];
    for (size_t i = 0; i < 8; ++i) p[i] = (sum.parts[0][i] + sum.parts[1][i]) + (sum.parts[2][i] + sum.parts[3][i]);
    sums_[(row - place_.columns.begin) * column_ + (neuron - place_.rows.begin)] =
        ((p[0] + p[1]) + (p[2] + p[3])) + ((p[4] + p[5]) + (p[6] + p[7]));
  }

  // --- Scale, bias, activation, rounding --------------------------------------------------------------

  // Rows that follow each other are finished together.
  void finish() {
    const size_t n = place_.height();
    const bool is_line = column_ == n && of_.y.stride[0] == 1 && of_.y.stride[1] == static_cast<ptrdiff_t>(n);
    const size_t together = is_line ? std::clamp<size_t>(most_line_neurons / n, 1, place_.width()) : 1;
    const float* bias = of_.bias.data ? panels_.bias : nullptr;
    if (bias) read_column(of_.bias, place_.rows.begin, 0, n, panels_.bias);
    for (size_t i = 1; bias && i < together; ++i) std::copy_n(bias, n, panels_.bias + i * n);
    for (size_t row = 0; row < place_.width(); row += together) {
      const size_t count = std::min(together, place_.width() - row) * n;
      float* line = sums_ + row * column_;
      kernels_.scale_and_bias(line, of_.scale, bias, count);
      if (!is_softmax(of_.activation.function))
        apply_bias_and_activation(VELTDataTypeFloat32, line, line, of_.activation, count, 0);
      const matrix y = of_.y.submatrix(place_.rows.begin, place_.columns.begin + row);
      if (y.data != reinterpret_cast<char*>(line)) write_column(y, 0, 0, count, line);
    }
  }

  const gemm_kernels& gemm_ = for_this_processor(gemm_table);
  const fully_connected_kernels& kernels_ = for_this_processor(fully_connected_table);
  panels& panels_ = thread_scratch<panels>();
  const layer& of_;
  const matrix_tile place_;                          // rows: neurons; columns: rows of input
  const size_t room_ = of_.first_products() > 0 ? 8 : 0;       // in panels, in front, for the up to 7 that come first
  float* sums_ = nullptr;                            // neuron n of row r at sums_[r * column_ + n]
  size_t column_ = 0;
};

void apply_softmax(const layer& of, VELTDataType type) {
  std::vector<char> line;
  for (size_t row = 0; row < of.rows; ++row) {
    char* y = of.y.element_ptr(0, row);
    if (of.y.stride[0] == 1) {
      apply_bias_and_activation(type, y, y, of.activation, of.neurons, 0);
      continue;
    }
    line.resize(of.neurons * of.y.element_size);
    for (size_t n = 0; n < of.neurons; ++n)
      std::memcpy(&line[n * of.y.element_size], of.y.element_ptr(n, row), of.y.element_size);
    apply_bias_and_activation(type, line.data(), line.data(), of.activation, of.neurons, 0);
    for (size_t n = 0; n < of.neurons; ++n)
      std::memcpy(of.y.element_ptr(n, row), &line[n * of.y.element_size], of.y.element_size);
  }
}

// One thread for layers whose weights are fewer than the square of a side that shrinks with the rows of input.
size_t threads_for(size_t k, size_t neurons, size_t rows, threading_sizes sizes, size_t small_step) {
  const size_t most = get_global_config().default_thread_count;
  if (most == 1) return 1;
  size_t limit = sizes.base;
  if (rows >= 2)
    for (size_t level = 2;; level *= 2) {
      const size_t step = level <= sizes.knee ? 2 * small_step : small_step;
      limit = limit < step ? 0 : limit - step;
      if (limit == 0 || 2 * level - 1 >= rows) break;
    }
  return k * neurons < limit * limit ? 1 : std::min(most, neurons);
}

size_t threads_for(const layer& of) {
  if (!of.is_exact()) return fully_connected_threads(of.k, of.neurons, of.rows);
  const global_config& config = get_global_config();
  return of.is_int8() ? threads_for(of.k, of.neurons, of.rows, config.int8_fully_connected, 64)
                      : threads_for(of.k, of.neurons, of.rows, config.int16_fully_connected, 32);
}

// The largest piece of a layer: neurons by rows of input.
struct piece_size { size_t neurons, rows; };
piece_size largest_piece(const layer& of) {
  const auto neurons_for = [&](size_t sums) { return std::min(most_line_neurons, sums / of.rows / 16 * 16); };
  switch (of.way) {
    case way::dots: return {most_thin_sums / most_thin_rows, most_thin_rows};
    case way::strips: {
      const size_t weights = for_this_processor(fully_connected_table).most_strip_weights,
                   near = round_up(weights / std::max<size_t>(of.k, 1), 16),           // that the first cache keeps
          most = of.has_short_sums() ? std::min(neurons_for(most_thin_sums), near) : most_line_neurons,
                   neurons = std::min(of.neurons, most);
      const size_t inputs = of.has_plain_inputs() ? of.rows : most_values / std::max<size_t>(round_up(of.k, 8), 8);
      return {neurons, std::min(most_thin_sums / neurons, inputs)};
    }
    case way::lines:
      return {of.is_readable(of.w) ? neurons_for(sizeof(panels::parts[0]) / sizeof(float)) : most_rows, of.rows};
    default: return {most_neurons, most_rows};
  }
}

// The neurons that one thread takes at a time: enough pieces for the last ones to end together.
size_t neurons_for(const layer& of, size_t most, size_t row_pieces, size_t threads) {
  if (threads == 1 || of.way == way::strips) return most;
  const size_t least = of.way == way::lines ? std::min(min_rows_per_task(of.neurons, threads), most) : 16;
  return std::clamp(round_up(ceil_div(of.neurons, ceil_div(4 * threads, row_pieces)), 16), least, most);
}

// Small layers would feel the call.
[[gnu::always_inline]] inline int compute_layer(layer& of, VELTDataType y_type, size_t threads) {
  if (!is_gemm_float(of.y.type_index) || (of.bias.data && !is_gemm_float(of.bias.type_index))) return -1;
  if (!check_float_activation(of.activation)) return -1;
  if (of.neurons == 0 || of.rows == 0) return 0;

  threads = threads == 0 ? threads_for(of) : std::min(threads, of.neurons);
  of.way = of.factors ? way::dots : choose_way(of);
  const piece_size most = largest_piece(of);
  const size_t rows = most.rows, row_pieces = ceil_div(of.rows, rows);
  const size_t neurons = neurons_for(of, most.neurons, row_pieces, threads),
               pieces = row_pieces * ceil_div(of.neurons, neurons);
  const auto compute = [&](size_t index, size_t) {
    const size_t n = index / row_pieces * neurons, row = index % row_pieces * rows;
    piece(of, {{n, std::min(n + neurons, of.neurons)}, {row, std::min(row + rows, of.rows)}}).compute();
  };
  try {
    if (threads == 1)
      for (size_t index = 0; index < pieces; ++index) compute(index, 0);
    else
      parallel_apply(pieces, threads, compute);
    if (is_softmax(of.activation.function)) apply_softmax(of, y_type);
  } catch (const std::bad_alloc&) {
    return refuse("VELT Fully Connected: no memory for panels");
  }
  return 0;
}

layer layer_of(const view& x, const view& w, const view& bias, const view& y, const VELTActivation& activation) {
  return {.neurons = y.size[0],
          .k = w.size[0],
          .rows = y.size[1],
          .w = operand(w, w.stride[1], w.stride[0]),
          .x = operand(x, x.stride[0], x.stride[1]),
          .y = matrix(y, y.stride[0], y.stride[1]),
          .bias = matrix(bias, bias.stride[0], 0),
          .activation = activation};
}

}  // namespace

size_t fully_connected_threads(size_t k, size_t neurons, size_t rows) {
  return threads_for(k, neurons, rows, get_global_config().fp32_fully_connected, 32);
}

bool check_float_activation(const VELTActivation& activation) {
  if (activation.function != VELTActivationFunctionIntegerLinearSaturate &&
      activation.function != VELTActivationFunctionIntegerLinearSaturatePerChannel)
    return true;
  apply_bias_and_activation(VELTDataTypeFloat32, nullptr, nullptr, activation, 0, 0);   // sends the message
  return false;
}

int fully_connected(const view& x, const view& w, const view& bias, const view& y, const VELTActivation& activation,
                    size_t threads, bool equal_sums) {
  static constexpr loop_nest<3> once;
  return fully_connected_batch(x, w, bias, y, activation, once, threads, equal_sums);
}

int fully_connected(const view& x, const view& codes, const weight_scales& factors, const view& bias, const view& y,
                    const VELTActivation& activation, size_t threads) {
  layer all = layer_of(x, codes, bias, y, activation);
  all.factors = &factors;
  const bool are_bytes = codes.data_type == VELTDataTypeInt8 || codes.data_type == VELTDataTypeUInt8;
  if (!are_bytes || !all.x.is_float() || !all.is_row_major() || all.rows != 1 || !all.has_room_for_inputs() ||
      !can_multiply_codes(factors, all.neurons, all.k))
    return -1;
  return compute_layer(all, y.data_type, threads);
}

int fully_connected_batch(const view& x, const view& w, const view& bias, const view& y,
                          const VELTActivation& activation, const loop_nest<3>& batch, size_t threads,
                          bool equal_sums) {
  layer all = layer_of(x, w, bias, y, activation);
  all.equal_sums = equal_sums;
  const VELTDataType w_type = is_indexed(w.data_type) ? w.table_data_type : w.data_type;
  const bool are_bytes = x.data_type == VELTDataTypeInt8 &&
                         (w_type == VELTDataTypeInt8 || element_codes::is_small_integer(w_type));
  if (w.data_bias == 0 && x.data_bias == 0 &&
      (are_bytes || (x.data_type == VELTDataTypeInt16 && w.data_type == VELTDataTypeInt16))) {
    all.exact_type = x.data_type;
    all.scale = x.data_scale * w.data_scale;
  }
  element_codes codes;
  if (element_codes::are_used_by(w.data_type)) {
    codes = element_codes(w, all.is_exact());
    all.w.codes = &codes;
  }
  if (!all.w.is_readable() || !all.x.is_readable()) return -1;

  const auto compute = [&](range items, size_t limit) {
    int status = 0;
    for_each_run(batch, items, [&](const auto& offset, size_t) {
      layer item = all;
      item.y.data = all.y.offset_by(offset[0]).data;
      item.w.data = all.w.offset_by(offset[1]).data;
      item.x.data = all.x.offset_by(offset[2]).data;
      if (status == 0) status = compute_layer(item, y.data_type, limit);
    });
    return status;
  };
  // Many small items go to threads as they are, a few are cut each.
  constexpr size_t least_work = 1 << 20;             // products that pay for waking other threads
  const size_t count = batch.run_count(), most = thread_count_for(threads);
  if (count < most || most == 1) return compute({0, count}, threads);
  if (all.k * all.neurons * all.rows * count < least_work) return compute({0, count}, 1);
  std::atomic<int> status = 0;
  parallel_apply(count, most, [&](size_t item, size_t) {
    if (const int result = compute({item, item + 1}, 1)) status = result;
  });
  return status;
}

}  // namespace velt
