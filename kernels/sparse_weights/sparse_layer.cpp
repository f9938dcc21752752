// How a layer is computed from a block. Its parts, some neighbouring outputs each, are found one after the other, since
// most encodings pack what tells where they begin; whatever else is to be done for a part goes on at the same time.
#include "foundation/config.h"
#include "foundation/message.h"
#include "kernels/activation/activation.h"
#include "kernels/fully_connected/fully_connected.h"
#include "kernels/fully_connected/operand.h"
#include "kernels/sparse_weights/encodings/encodings.h"
#include "kernels/sparse_weights/sparse_weights.h"
#include "platform/parallel.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <limits>
#include <new>

namespace velt {
namespace {

constexpr size_t most_neighbours = 64;               // rows of input that share a walk over taps

void round_to_half(float* values, size_t n) {
  half some[512];
  for (size_t i = 0; i < n; i += std::size(some)) {
    const size_t count = std::min(n - i, std::size(some));
    convert_elements(count, VELTDataTypeFloat32, values + i, VELTDataTypeFloat16, some);
    convert_elements(count, VELTDataTypeFloat16, some, VELTDataTypeFloat32, values + i);
  }
}

struct layer {
  const view &x, &y;
  const VELTActivation& activation;
  const sparse_encoding& encoding;
  const weights_reader& reader;
  bool narrow = false;                               // inputs and sums are halves
  bool bias_is_half = false;
  std::vector<float> bias;                           // of each output, or none

  bool begins_with_bias() const { return !bias.empty() && encoding.order >= sum_order::from_bias; }
  sparse_kernels::sum* sum() const {
    const sparse_kernels& kernels = for_this_processor(sparse_table);
    if (encoding.order == sum_order::pairs_from_bias) return kernels.sum_pairs;
    if (encoding.order == sum_order::fours_from_bias) return kernels.sum_fours;
    return narrow ? kernels.sum_taps_narrow : kernels.sum_taps;
  }
};

void write_values(const view& y, size_t output, size_t row, size_t n, const float* values) {
  const matrix to(y, y.stride[0], y.stride[1]);
  if (to.type_index < gemm_type_count && is_gemm_float(to.type_index)) return write_column(to, output, row, n, values);
  const size_t run = y.stride[0] == 1 ? n : 1;
  for (size_t i = 0; i < n; i += run)
    convert_values(run, VELTDataTypeFloat32, values + i, {}, y.data_type, to.element_ptr(output + i, row),
                   {y.data_scale, y.data_bias});
}

// Registers are read fastest when they fill whole lines of the cache.
class aligned_floats {
 public:
  float* room(size_t n) {
    constexpr size_t line = 64 / sizeof(float);
    if (memory_.size() < n + line) memory_.resize(n + line);
    return memory_.data() + (-reinterpret_cast<uintptr_t>(memory_.data()) / sizeof(float) & (line - 1));
  }

 private:
  std::vector<float> memory_;
};

// Some rows of input, as both kinds of kernels want them.
struct inputs {
  range rows;
  std::vector<float> lines;                          // for weights in lanes: a row behind the other
  size_t line = 0;
  aligned_floats panels;                             // for neighbours: [panel][input][row]
  const float* first_panel = nullptr;
  size_t neighbours = 0;                             // 8, 16, 32 or 64 rows in a panel

  size_t count() const { return rows.end - rows.begin; }
  const float* panel(size_t row) const { return first_panel + row * line; }

  inputs(const layer& of, range from, bool in_lines, bool in_panels, size_t threads) : rows(from) {
    const size_t k = of.x.size[0];
    line = k + most_window;                          // with zeros behind, for windows that reach further
    if (in_lines) lines.resize(count() * line);
    for (size_t r = 0; in_lines && r < count(); ++r) read(of, rows.begin + r, 1, &lines[r * line]);
    neighbours = std::min(most_neighbours, std::bit_ceil(std::max<size_t>(count(), 8)));
    if (!in_panels) return;
    float* const to = panels.room(round_up(count(), neighbours) * line);
    first_panel = to;
    const auto turn = [&](size_t eighth, size_t) {
      const size_t row = eighth * 8, n = std::min<size_t>(8, count() - row), place = row % neighbours;
      float* const some = static_cast<float*>(thread_scratch(k * n * sizeof(float)));
      read(of, rows.begin + row, n, some);
      transpose_2d(sizeof(float), k, n, some, k, to + (row - place) * line + place, neighbours);
    };
    if (k > 0) parallel_apply(ceil_div(count(), 8), threads, turn);
  }

 private:
  static void read(const layer& of, size_t row, size_t n, float* to) {
    read_columns(of.x, {row, row + n}, to);
    if (of.narrow && of.x.data_type != VELTDataTypeFloat16) round_to_half(to, n * of.x.size[0]);
  }
};

// Computes parts, each for all rows of input that are at hand.
class part_worker {
 public:
  part_worker(const layer& of, const inputs& from) : of_(of), from_(from) {}

  bool compute(const part_place& place) {
    part_.outputs = place.outputs;
    if (!of_.reader.read(place, part_, from_.neighbours)) return false;
    if (!from_.lines.empty() && part_.suits_few_rows()) sum_steps();
    else sum_neighbours();
    return true;
  }

 private:
  size_t outputs() const { return part_.outputs.end - part_.outputs.begin; }

  void sum_steps() {
    const sparse_kernels& kernels = for_this_processor(sparse_table);
    const auto& of_formats = of_.narrow ? kernels.sum_steps_narrow : kernels.sum_steps;
    const auto sum = part_.content == weights_part::in_blocks
                         ? (of_.narrow ? kernels.sum_blocks_narrow : kernels.sum_blocks)
                         : of_formats[part_.steps.codes_as];
    const size_t lanes = std::max<size_t>(part_.steps.lanes, 8);
    float* const sums = sums_.room(from_.count() * lanes);
    sum(part_.steps, from_.lines.data(), from_.line, from_.count(), sums, lanes);
    for (size_t r = 0; r < from_.count(); ++r) {
      if (part_.lists > 1 && part_.has_lanes()) add_halves(sums + r * lanes, lanes / 2);
      finish(r, sums + r * lanes);
    }
  }

  // Products with all neighbours in a panel of input.
  void sum_neighbours() {
    const size_t width = from_.neighbours, n = outputs();
    if (part_.content == weights_part::in_blocks) spell_out(part_, width);
    const size_t each = part_.has_lanes() ? 1 : part_.lists, lists = part_.has_lanes() ? part_.steps.lanes : n * each;
    float* const sums = sums_.room(lists * width);
    lines_.resize(n * width);
    for (size_t row = 0; row < from_.count(); row += width) {
      const size_t rows = std::min(width, from_.count() - row);
      if (!of_.begins_with_bias()) std::fill_n(sums, lists * width, 0.0f);
      else                                           // such encodings have one list for each output
        for (size_t o = 0; o < n; ++o) std::fill_n(sums + o * width, width, of_.bias[part_.outputs.begin + o]);
      multiply_accumulate(from_.panel(row), lists, sums);
      if (each > 1) add_lists(sums);
      else if (part_.lists > 1) add_halves(sums, lists * width / 2);
      transpose_2d(sizeof(float), rows, n, sums, each * width, lines_.data(), n);
      for (size_t r = 0; r < rows; ++r) finish(row + r, &lines_[r * n]);
    }
  }

  void multiply_accumulate(const float* x, size_t lists, float* sums) const {
    const size_t width = from_.neighbours;
    const sparse_kernels& kernels = for_this_processor(sparse_table);
    if (part_.has_lanes())
      return (of_.narrow ? kernels.spread_steps_narrow : kernels.spread_steps)[part_.steps.codes_as](part_.steps, x,
                                                                                                     width, sums);
    sparse_kernels::sum* const sum = of_.sum();
    for (size_t list = 0; list < lists; ++list) {
      const std::span<const tap> taps = part_.taps[list];
      sum(taps.data(), taps.size(), x, width, sums + list * width);
    }
  }

  void add_halves(float* sums, size_t half) const {
    for (size_t i = 0; i < half; ++i) sums[i] += sums[half + i];
    if (of_.narrow) round_to_half(sums, half);
  }
  // Two lists of an output, or four: (0 + 2) + (1 + 3).
  void add_lists(float* sums) const {
    const size_t width = from_.neighbours;
    for (size_t o = 0; o < outputs(); ++o, sums += part_.lists * width)
      for (size_t rest = part_.lists * width / 2; rest >= width; rest /= 2) add_halves(sums, rest);
  }

  void finish(size_t row, float* sums) const {
    if (!of_.begins_with_bias()) {
      // Without a bias 0 is added: what was rounded to -0 may have become 0 already, which hangs on the kernel.
      const float* const bias = of_.bias.empty() ? nullptr : &of_.bias[part_.outputs.begin];
      for (size_t o = 0; o < outputs(); ++o) sums[o] += bias ? bias[o] : 0.0f;
      if (of_.narrow && of_.bias_is_half) round_to_half(sums, outputs());
    }
    if (!is_softmax(of_.activation.function))
      apply_bias_and_activation(VELTDataTypeFloat32, sums, sums, of_.activation, outputs(), 0);
    write_values(of_.y, part_.outputs.begin, from_.rows.begin + row, outputs(), sums);
  }

  const layer& of_;
  const inputs& from_;
  weights_part part_;
  aligned_floats sums_;
  std::vector<float> lines_;
};

// False where the block isn't sound.
bool compute(const layer& of, range rows, size_t threads) {
  const size_t outputs = of.y.size[0], count = rows.end - rows.begin;
  const sparse_kernels& kernels = for_this_processor(sparse_table);
  const bool are_few = count <= kernels.few_rows;
  const inputs from(of, rows, are_few, !are_few || !of.reader.suits_few_rows, threads);

  std::vector<part_place> places;
  for (part_place place; place.outputs.end < outputs; places.push_back(place))
    if (!of.reader.find_next(place)) return false;
  // Several parts for one worker, whose memory they share.
  const size_t pieces = std::min(places.size(), threads == 1 ? 1 : 4 * threads);
  std::atomic<bool> is_sound = true;
  const auto work = [&](size_t piece, size_t) {
    part_worker worker(of, from);
    const range share = even_chunk(places.size(), piece, pieces);
    for (size_t i = share.begin; i < share.end; ++i)
      if (!worker.compute(places[i])) is_sound = false;
  };
  parallel_apply(pieces, threads, work);
  return is_sound;
}

// Softmax needs whole rows.
bool compute_softmax(const layer& of, range rows, size_t threads) {
  const size_t outputs = of.y.size[0], count = rows.end - rows.begin;
  std::vector<float> results(outputs * count);
  const view y = matrix_view(results.data() - rows.begin * outputs, VELTDataTypeFloat32, outputs, of.y.size[1], 1,
                           static_cast<ptrdiff_t>(outputs));
  const layer sums{of.x, y, of.activation, of.encoding, of.reader, of.narrow, of.bias_is_half, of.bias};
  if (!compute(sums, rows, threads)) return false;
  for (size_t r = 0; r < count; ++r) {
    float* const row = &results[r * outputs];
    apply_bias_and_activation(VELTDataTypeFloat32, row, row, of.activation, outputs, 0);
    write_values(of.y, 0, rows.begin + r, outputs, row);
  }
  return true;
}

}  // namespace

int sparse_fully_connected(const view& x, std::span<const std::byte> w, const view& bias, const view& y,
                           const VELTActivation& activation, bool narrow_sums, size_t threads) {
  const size_t k = x.size[0], outputs = y.size[0];
  if (element_bytes(y.data_type) == 0 || !find_element(y.data_type) || !check_float_activation(activation)) return -1;
  // Places of taps have 32 bits.
  if (k > std::numeric_limits<uint32_t>::max() / most_neighbours - most_window) return -1;
  try {
    const block_reader block(w);
    const std::unique_ptr<weights_reader> reader = read_weights(block, k, outputs);
    if (!reader) return -1;
    const sparse_encoding& encoding = *find_sparse_encoding(block.id());
    const size_t rows = y.size[1] == 0 && encoding.vxa_generation == 0 ? 1 : y.size[1];
    if (outputs == 0 || rows == 0) return 0;
    if (rows >= 5 && encoding.vxa_generation == 0 && get_global_config().parameter_dumps)
      platform::log(text<200>("VELT Fully Connected Sparse: using batch single compute for batch_size %zu, will be "
                              "probably better to use batch_multi code path", rows).c_str());
    const bool has_halves = encoding.order == sum_order::halves || encoding.order == sum_order::halves_with_bias;
    layer of{x, y, activation, encoding, *reader, narrow_sums && has_halves, bias.data_type == VELTDataTypeFloat16, {}};
    if (threads == 0) threads = fully_connected_threads(k, outputs, rows);
    if (bias.data) {
      of.bias.resize(outputs);
      view column = bias;
      column.size[0] = outputs;
      read_columns(column, {0, 1}, of.bias.data());
      if (of.narrow && encoding.order == sum_order::halves_with_bias) {
        round_to_half(of.bias.data(), outputs);
        of.bias_is_half = true;
      }
    }
    constexpr size_t most_inputs = 1 << 22;          // that are copied at once
    const size_t turn = std::max(most_neighbours, most_inputs / (k + 1) / most_neighbours * most_neighbours);
    const auto compute_rows = is_softmax(activation.function) ? compute_softmax : compute;
    for (size_t row = 0; row < rows; row += turn)
      if (!compute_rows(of, {row, std::min(row + turn, rows)}, std::min(threads, outputs))) return -1;
  } catch (const std::bad_alloc&) {
    return refuse("VELT Fully Connected Apply: failed to allocated scratch memory");
  }
  return 0;
}

}  // namespace velt
