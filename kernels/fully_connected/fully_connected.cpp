#include "kernels/fully_connected/fully_connected.h"

#include "foundation/call_memory.h"
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/fully_connected/fully_connected_kernels.h"
#include "kernels/fully_connected/operand.h"
#include "platform/parallel.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <vector>

namespace velt {
namespace {

// Eight partial sums are computed for each output, and added up at the end. The products of inputs and weights are
// added to them in turn: product k to partial sum k % 8. `packed_panels` therefore computes eight matrix products, one
// for each partial sum. In its panels, the values that belong to the same partial sum (those of every eighth input) are
// contiguous.
constexpr size_t inputs_per_panel = 8 * k_block_size;
// Number of neurons whose packed weights stay in the L2 cache while all rows are computed.
constexpr size_t l2_panel_neurons = 256;
constexpr size_t max_tile_neurons = 512, max_tile_rows = 128;  // maximum size of a tile whose weights are packed
// With up to this number of rows of input, packing the weights takes longer than it saves.
constexpr size_t max_unpacked_rows = 3;
// From this number of rows of input on, copying weights that share cache sets takes less time than it saves.
constexpr size_t min_rows_for_gathering = 8;
constexpr size_t max_unpacked_neurons = 4096;        // maximum neurons of a tile whose weights aren't packed
// Maximum size of a tile whose weights aren't packed: the number of sums in the tile, and the number of rows of input.
constexpr size_t max_unpacked_sums = 3 * max_unpacked_neurons, max_unpacked_tile_rows = 32;
// Maximum number of an operand's values that are converted to fp32 at once.
constexpr size_t max_converted_values = max_tile_rows * inputs_per_panel;
// Maximum number of neurons whose weights for a block of inputs are converted to fp32 at once.
constexpr size_t max_converted_neurons = max_converted_values / inputs_per_panel;
constexpr size_t max_l2_weights = 1 << 15;           // number of weights that stay in L2 together with other data
// A layer with up to this number of weights may still be in L2 from the last call.
constexpr size_t max_warm_weights = 1 << 18;
// A layer with up to this number of weights may still be in L3. For up to `max_unprefetched_inputs`, prefetching then
// takes longer than it saves (measured).
constexpr size_t max_warm_l3_weights = 1 << 21, max_unprefetched_inputs = 128;
// Maximum number of blocks of int8 products that can be added in fp32 without rounding.
constexpr size_t max_exact_blocks = 8;

struct layer_scratch {
  // `sums_stride` is a cache line longer than a row of sums. If it were a power of two, the eight partial sums would
  // share the same cache sets.
  static constexpr size_t sums_stride = max_tile_neurons + 16;

  alignas(64) float packed_weights[8][max_tile_neurons / micropanel_rows * micropanel_stride];
  alignas(64) float packed_inputs[8][max_tile_rows * k_block_size + 16];
  alignas(64) float partial_sums[8][max_tile_rows * sums_stride + 16];
  alignas(64) int32_t integer_sums[max_tile_rows * sums_stride];
  alignas(64) float unpacked_sums[max_unpacked_sums + 8];    // `compute_neuron_lanes` stores full groups of 8 sums
  alignas(64) float bias[max_unpacked_neurons + 8];
  alignas(64) float converted_values[max_converted_values];
};

// The algorithms for fully connected layers. They differ in how they read the weights, but all of them add products in
// the same order.
enum class algorithm {
  // Computes dot products, and reads the weights in place. Used for few rows of input, if the weights of each neuron
  // are contiguous.
  dot_products,
  // Computes several neurons in a register, and reads the weights again for each row of input.
  neuron_lanes,
  // Computes outer products, and reads the weights in place. Used for up to 32 rows of input, if the weights of each
  // input are contiguous.
  outer_products,
  packed_panels                                      // packs weights and inputs; supports all layers
};

// Whether the weights of a neuron map to one or two sets of the L1 cache, which hold only some of them. Each column of
// `weights` has the weights of an input.
bool has_cache_conflicts(const matrix& weights, size_t input_count) {
  constexpr ptrdiff_t conflicting_stride_bytes = 2048;
  constexpr size_t max_inputs_in_cache = 16;
  const ptrdiff_t stride_bytes = weights.stride[1] * static_cast<ptrdiff_t>(weights.element_size);
  return stride_bytes % conflicting_stride_bytes == 0 && input_count > max_inputs_in_cache;
}

struct layer_args {
  size_t neurons, input_count, input_rows;
  // `w` has the dimensions neurons and inputs, and `x` has inputs and rows.
  operand w, x;
  // `y` has the dimensions neurons and rows, and `bias` has one value for each neuron.
  matrix y, bias;
  const VELTActivation& activation;
  // The type of the inputs (int8 or int16) if unscaled integers are multiplied and the sums are scaled at the end;
  // otherwise 0. The weights have the same type. With int8 inputs, they may also have fewer bits or an int8 palette.
  VELTDataType integer_type = 0;
  float sum_scale = 1;
  bool has_uniform_sum_order = false;                // whether all neurons add their products in the same order
  const weight_scales* dequantization_scales = nullptr;  // scales of weights that are dequantized in registers, or null
  velt::algorithm algorithm = algorithm::packed_panels;

  bool is_row_major() const { return w.stride[1] == 1; }             // whether the weights of a neuron are contiguous
  // Whether sums are so short that `neuron_lanes` is fastest. There are then too few inputs for the registers of
  // `dot_products`, and for the eight partial sums of `outer_products` and `packed_panels`.
  bool has_short_sums() const {
    if (input_rows > max_outer_product_columns)
      return input_count <= select_kernels_for_cpu(fully_connected_table).max_neuron_lane_inputs;
    // The more rows share the transposed weights, the longer the sums for which transposing is worthwhile.
    const bool shares_transposed_weights = is_row_major() && input_rows > 1;
    if (shares_transposed_weights) return input_count < 24 + 4 * input_rows;
    if (input_count < 8) return true;                // short for all processors
    const fully_connected_kernels& kernels = select_kernels_for_cpu(fully_connected_table);
    if (is_row_major()) return input_count < kernels.min_dot_product_inputs;
    if (has_cache_conflicts(w, input_count) && input_rows < min_rows_for_gathering) return false;
    return input_count < kernels.min_outer_product_inputs;
  }
  bool is_integer() const { return integer_type != no_data_type; }
  bool is_int8() const { return integer_type == VELTDataTypeInt8; }
  // Sums add their products in groups of 8. Returns how many products are added before the first full group. For int16,
  // the last K % 8 products are added after the last full group instead.
  size_t leading_product_count() const { return integer_type == VELTDataTypeInt16 ? 0 : input_count % 8; }
  // Returns whether kernels can read an operand in place. Other operands are converted to fp32 first, one tile at a
  // time.
  bool can_read_in_place(const operand& source) const { return !source.table && (is_integer() || source.is_float()); }
  // Whether `compute_dot_products` and `compute_neuron_lanes` can read the inputs in place. This requires that each row
  // of input is contiguous.
  bool can_read_inputs_in_place() const {
    return x.stride[0] == 1 && (is_int8() || x.type_index == gemm_type_index(VELTDataTypeFloat32));
  }
  // A layer with a single neuron and several rows of input can also be computed as a layer with several neurons and a
  // single row: each row then counts as the weights of a neuron. The order of additions stays the same. This is faster,
  // since kernels always compute several neurons at a time.
  bool can_exchange_operands() const {
    if (neurons != 1 || input_rows == 1 || is_softmax(activation.function)) return false;
    // The weights are then read like inputs, which must fit into a buffer if they have to be converted.
    const bool can_read_weights =
        w.type_index == gemm_type_index(VELTDataTypeFloat32) || input_count <= max_converted_values;
    return can_read_weights && w.is_float() && w.stride[1] == 1 && x.is_float() && x.stride[0] == 1;
  }
  void exchange_operands() {
    std::swap(neurons, input_rows);
    std::swap(w, x);
    std::swap(w.stride[0], w.stride[1]);
    std::swap(x.stride[0], x.stride[1]);
    y = y.transposed();
    bias.stride[0] = 0;                              // all results have the same bias
  }
  bool can_buffer_inputs() const {
    return can_read_inputs_in_place() ||
           std::min(input_rows, max_unpacked_tile_rows) * round_up(input_count, 8) <= max_converted_values;
  }
};

// Whether `outer_products` supports the layer, and is faster than `packed_panels`.
bool suits_outer_products(const layer_args& layer) {
  constexpr size_t min_contiguous_neurons = 64;      // reading the weights of fewer neurons at a time would be slow
  return layer.w.stride[0] == 1 && layer.input_rows <= max_outer_product_columns &&
         (layer.neurons >= min_contiguous_neurons || layer.is_integer());
}

// Whether the algorithm `dot_products` supports the layer, and is faster than `outer_products` and `packed_panels`. It
// reads the weights of each neuron in place, and is for few rows of input. All algorithms are described in `enum class
// algorithm`.
bool suits_dot_products(const layer_args& layer) {
  if (!layer.is_row_major() || !layer.can_buffer_inputs()) return false;
  const bool fills_register = layer.input_count >= 8 || layer.is_integer();      // float kernels always load 8 inputs
  if (!fills_register) return false;
  // The int8 kernel only reads plain int8 operands, and can't use copies that were converted to fp32.
  const bool needs_converted_operand = layer.w.table || !layer.can_read_inputs_in_place();
  if (layer.is_int8() && needs_converted_operand) return false;
  // The conditions above are requirements of the kernels, and so is `can_buffer_weights` at the end. The conditions in
  // between only decide whether `dot_products` is fastest.
  //
  // For integer layers with up to this number of weights, `dot_products` is fastest for any number of rows. Their
  // weights are always read in place, so they need no buffer.
  constexpr size_t max_small_layer_weights = 1 << 8;
  if (layer.is_integer() && layer.input_count * layer.neurons <= max_small_layer_weights) return true;
  const fully_connected_kernels& kernels = select_kernels_for_cpu(fully_connected_table);
  if (layer.is_int8()) {
    constexpr size_t max_neurons_for_any_rows = 16;  // `packed_panels` always computes this number of neurons
    return layer.neurons <= max_neurons_for_any_rows || layer.input_rows <= kernels.max_int8_rows ||
           layer.input_count >= kernels.min_int8_inputs_for_any_rows;
  }
  constexpr size_t max_passes = 4;                   // over the weights; with more, other algorithms are faster
  const bool has_few_passes = layer.input_rows <= max_passes * kernels.max_dot_product_rows;
  const bool has_few_neurons = layer.neurons <= kernels.max_dot_product_neurons;
  // Weights that can't be read in place are converted to fp32. The buffer must have space for 16 neurons.
  const bool can_buffer_weights = 16 * layer.input_count <= max_converted_values;
  return (has_few_passes || has_few_neurons) && (layer.can_read_in_place(layer.w) || can_buffer_weights);
}

// Returns whether `neuron_lanes` is the best algorithm. It computes several neurons in a register, and reads the
// weights again for each row of input. It is the best one for small layers, and for layers with few inputs, whose sums
// are short. These are split into tiles of some neurons. Among other layers, it is best if there are few rows and the
// weights of each input are contiguous.
bool suits_neuron_lanes(const layer_args& layer) {
  if (layer.is_integer()) return false;
  const size_t weight_count = layer.input_count * layer.neurons;
  const bool has_short_sums = layer.has_short_sums();
  const bool is_small =
      has_short_sums || weight_count <= select_kernels_for_cpu(fully_connected_table).max_neuron_lane_weights;
  if (layer.is_row_major()) {
    if (!is_small) return false;
    // A few neurons would leave most lanes idle, and `dot_products` computes four at a time.
    const bool fills_few_lanes = layer.neurons <= 4 && layer.input_count >= 32;
    if (fills_few_lanes && suits_dot_products(layer)) return false;
    // The weights must be transposed, which takes too long for a single row with long sums. It is only worthwhile with
    // at least two results for each input (measured).
    const bool has_many_results = layer.input_rows * layer.neurons >= 2 * layer.input_count;
    const bool is_worth_transposing = has_many_results && (layer.input_rows > 1 || has_short_sums);
    return is_worth_transposing || !suits_dot_products(layer);
  }
  if (suits_outer_products(layer) && !has_short_sums) {
    const bool fills_registers = layer.neurons % 8 == 0;                 // other layers would have to be padded
    constexpr size_t max_macs = 1 << 14;             // with more multiply-accumulates, `outer_products` is faster
    return (is_small && fills_registers) || layer.input_rows * weight_count <= max_macs;
  }
  if (is_small) return true;
  // Large layers must have few rows, since the weights are read again for each row.
  const bool can_read_in_place = layer.w.stride[0] == 1 && layer.w.is_float() && layer.can_buffer_inputs();
  return layer.input_rows <= max_unpacked_rows && can_read_in_place;
}

// Inlined, because a call would slow down small layers.
[[gnu::always_inline]] inline algorithm choose_algorithm(const layer_args& layer) {
  if (layer.dequantization_scales) return algorithm::dot_products;
  if (suits_neuron_lanes(layer)) return algorithm::neuron_lanes;
  if (suits_dot_products(layer)) return algorithm::dot_products;
  if (suits_outer_products(layer)) return algorithm::outer_products;
  return algorithm::packed_panels;
}

// Computes a tile of the output: a range of neurons for a range of rows of input. The index of the first neuron is a
// multiple of 16.
class tile_computation {
 public:
  tile_computation(const layer_args& layer, const matrix_tile& tile) : layer_(layer), y_tile_(tile) {}

  void compute_tile() {
    const bool has_contiguous_float_weights = !layer_.is_integer() && layer_.w.is_float() && layer_.is_row_major();
    const bool has_other_sum_orders = has_contiguous_float_weights && !layer_.has_uniform_sum_order;
    if (has_other_sum_orders && are_all_sums_recomputed()) {
      sums_ = scratch_.unpacked_sums;
      sums_stride_ = y_tile_.height();
    } else {
      compute_sums();
    }
    if (has_other_sum_orders) recompute_last_neurons();
    finish_and_store_sums();
  }

 private:
  void compute_sums() {
    if (layer_.dequantization_scales) compute_dequantizing_dot_products();
    else if (layer_.algorithm == algorithm::dot_products) compute_dot_products();
    else if (layer_.algorithm == algorithm::neuron_lanes) compute_neuron_lanes();
    else compute_partial_sums();
  }

  // --- Few rows, or few weights -----------------------------------------------------------------------

  // Reads the weights of some neurons at a time, and multiplies them by all rows of input. This takes several passes if
  // there are more rows than the kernel supports. The rows of `y_tile_`, the tile of the output that is computed, are
  // neurons, and its columns are rows of input.
  void compute_dot_products() {
    const unpacked_layer args = make_unpacked_layer();
    // The int8 kernel splits the rows itself.
    const size_t rows_per_pass = layer_.is_int8() ? args.input_rows : kernels_.max_dot_product_rows;
    const size_t pass_count = ceil_div(args.input_rows, rows_per_pass);
    const size_t neurons_at_once = neurons_per_weight_block(pass_count);
    for (size_t first_neuron = 0; first_neuron < y_tile_.height(); first_neuron += neurons_at_once) {
      const range neurons = {first_neuron, std::min(first_neuron + neurons_at_once, y_tile_.height())};
      const range layer_neurons = {y_tile_.rows.begin + neurons.begin, y_tile_.rows.begin + neurons.end};
      const matrix w = make_readable(layer_.w, {.rows = layer_neurons, .columns = {0, layer_.input_count}});
      for (size_t pass = 0; pass < pass_count; ++pass)
        compute_dot_products_of_rows(args, w, neurons, even_chunk(args.input_rows, pass, pass_count));
    }
  }

  // Returns how many neurons `compute_dot_products` computes at a time. Weights that are read in several passes must
  // stay in the L2 cache. Those that are converted for a single pass must stay in L1.
  size_t neurons_per_weight_block(size_t pass_count) const {
    const bool reads_weights_once = layer_.can_read_in_place(layer_.w) && pass_count == 1;
    if (reads_weights_once) return y_tile_.height();
    const size_t max_weights = pass_count == 1 ? max_l2_weights / 4 : max_l2_weights;
    return std::max<size_t>(max_weights / (layer_.input_count + 1) / 8 * 8, 8);
  }

  // Multiplies the weights of some neurons by some rows of input. `tile_args` has the arguments for the whole tile.
  void compute_dot_products_of_rows(const unpacked_layer& tile_args, const matrix& w, range neurons, range rows) const {
    const size_t input_size = layer_.is_int8() ? 1 : sizeof(float);
    unpacked_layer args = tile_args;
    args.w = w.data;
    args.w_stride = w.stride[0];
    args.neurons = neurons.size();
    args.input_rows = rows.size();
    args.x = static_cast<const char*>(tile_args.x) + rows.begin * static_cast<size_t>(tile_args.x_stride) * input_size;
    args.out = sums_ + rows.begin * sums_stride_ + neurons.begin;
    // The kernel prefetches the weights, unless they are probably in a cache: because the previous rows of input used
    // them, because they were just converted to fp32, or because the whole layer is small and was used recently.
    const bool are_weights_converted = !layer_.can_read_in_place(layer_.w);
    const bool has_few_inputs = layer_.input_count <= max_unprefetched_inputs;
    const size_t max_weights = has_few_inputs ? max_warm_l3_weights : max_warm_weights;
    const bool may_be_warm = layer_.neurons * layer_.input_count <= max_weights;
    args.is_cached = rows.begin > 0 || are_weights_converted || may_be_warm;
    kernels_.for_type[w.type_index].compute_dot_products(args);
  }

  // This function isn't inlined, because its large stack frame would slow down small fp32 layers.
  [[gnu::noinline]] void compute_dequantizing_dot_products() {
    unpacked_layer args = make_unpacked_layer();
    args.w = layer_.w.element_ptr(y_tile_.rows.begin, 0);
    args.w_stride = layer_.w.stride[0];
    args.neurons = y_tile_.height();
    const weight_scales& scales = *layer_.dequantization_scales;
    auto compute = kernels_.dequantizing_int8_dot_products;
    if (scales.code_values) compute = kernels_.dequantizing_nibble_dot_products;
    else if (layer_.w.data_type == VELTDataTypeUInt8) compute = kernels_.dequantizing_uint8_dot_products;
    compute(args, scales.starting_at_row(y_tile_.rows.begin, layer_.input_count));
  }

  // Computes the sums of all neurons and rows of the tile. The kernels need contiguous weights for each input, so other
  // weights are transposed first. Kernels always store full groups of 8 neurons. Each row overwrites the excess sums of
  // the previous one, and there is space for those of the last row. The rows of `y_tile_`, the tile that is computed,
  // are neurons.
  void compute_neuron_lanes() {
    unpacked_layer args = make_unpacked_layer();
    matrix w = make_readable(layer_.w, {.rows = y_tile_.rows, .columns = {0, layer_.input_count}});
    args.neurons = y_tile_.height();
    // Full registers are faster, so the neurons are padded if there are many rows of input.
    const size_t padded_neurons = round_up(y_tile_.height(), 8);
    const bool should_pad = args.neurons != padded_neurons && args.input_rows > max_unpacked_rows &&
                            layer_.input_count * padded_neurons <= std::size(scratch_.packed_weights[0]);
    // The weights of a tile are far apart, and may share so few cache sets that they don't stay in L1.
    const bool has_many_rows = args.input_rows > max_outer_product_columns;
    const bool has_conflicts = has_cache_conflicts(w, layer_.input_count) && args.input_rows >= min_rows_for_gathering;
    const bool should_gather = (has_many_rows || has_conflicts) && y_tile_.height() < layer_.neurons;
    if (w.stride[0] != 1 || should_pad || should_gather) {
      pack_matrix(w, {.columns = layer_.input_count,
                      .rows = args.neurons,
                      .out = scratch_.packed_weights[0],
                      .out_stride = padded_neurons});
      w = matrix(scratch_.packed_weights[0], VELTDataTypeFloat32, 1, static_cast<ptrdiff_t>(padded_neurons));
      args.neurons = padded_neurons;
    }
    args.w = w.data;
    args.w_stride = w.stride[1];
    // With fewer than 8 inputs, each sum has only one partial sum, so this is a plain matrix product.
    const bool has_single_partial_sums = layer_.input_count > 0 && layer_.input_count < 8;
    const bool has_fp32_weights = w.type_index == gemm_type_index(VELTDataTypeFloat32);
    if (has_single_partial_sums && has_fp32_weights && y_tile_.height() % 8 == 0) compute_matrix_product(args);
    else kernels_.for_type[w.type_index].compute_neuron_lanes(args);
  }

  // Calls the kernel for matrix products, which computes several rows at a time in full registers.
  void compute_matrix_product(const unpacked_layer& args) const {
    const gemm_block block = {
        .m = args.neurons,
        .n = args.input_rows,
        .k = args.input_count,
        .b = static_cast<const float*>(args.x),
        .ldb = static_cast<size_t>(args.x_stride),
        .output = gemm_output::overwriting(sums_, sums_stride_)};
    const auto w_stride = static_cast<size_t>(args.w_stride);
    gemm_.accumulate_panel_product({block, static_cast<const float*>(args.w), micropanel_rows, w_stride});
  }

  // Returns the arguments of a kernel, except for the weights. Copies the inputs if the kernel can't read them in
  // place. Sets `sums_` to the memory where the kernel stores contiguous rows of sums. The rows of `y_tile_`, the tile
  // of the output that is computed, are neurons, and its columns are rows of input.
  unpacked_layer make_unpacked_layer() {
    sums_ = scratch_.unpacked_sums;
    sums_stride_ = y_tile_.height();
    const bool has_contiguous_float_rows = layer_.y.type_index == gemm_type_index(VELTDataTypeFloat32) &&
                                           layer_.y.stride[0] == 1 && layer_.y.stride[1] > 0;
    const bool fills_registers = y_tile_.height() % 8 == 0;            // otherwise, kernels would write past the tile
    if (has_contiguous_float_rows && fills_registers) {                // the sums are stored directly in y
      sums_ = reinterpret_cast<float*>(layer_.y.element_ptr(y_tile_.rows.begin, y_tile_.columns.begin));
      sums_stride_ = static_cast<size_t>(layer_.y.stride[1]);
    }
    unpacked_layer args{.input_count = layer_.input_count,
                        .input_rows = y_tile_.width(),
                        .x = layer_.x.element_ptr(0, y_tile_.columns.begin),
                        .x_stride = layer_.x.stride[1],
                        .out = sums_,
                        .out_stride = sums_stride_};
    if (layer_.can_read_inputs_in_place()) return args;
    args.x_stride = static_cast<ptrdiff_t>(round_up(layer_.input_count, 8));
    pack_matrix(make_readable(layer_.x, {{0, layer_.input_count}, y_tile_.columns}),
                {.columns = args.input_rows,
                 .rows = layer_.input_count,
                 .out = scratch_.packed_inputs[0],
                 .out_stride = static_cast<size_t>(args.x_stride)});
    args.x = scratch_.packed_inputs[0];
    return args;
  }

  // --- Any number of rows -----------------------------------------------------------------------------

  // Some inputs whose products are added together.
  struct input_block {
    // Full groups of eight inputs, or fewer than eight inputs at the end of the layer.
    range inputs;
    // Number of inputs directly before `inputs` that don't fill a group of eight. Only the first block has such inputs.
    // Their products are added to partial sum 0.
    size_t leading_count = 0;

    size_t size() const { return inputs.size(); }
    // Returns the number of partial sums to which the products are added in turn: 8, or 1 for an incomplete group.
    size_t partial_sum_count() const { return size() % 8 == 0 ? 8 : 1; }
  };

  // Computes the eight partial sums of each output, and adds them up. Processes the inputs in blocks, whose weights fit
  // into the packed panels. The products of input_count % 8 inputs don't fill a group of eight. These are the first
  // inputs, or the last ones for int16.
  void compute_partial_sums() {
    sums_ = scratch_.partial_sums[0];
    sums_stride_ = layer_scratch::sums_stride;
    const size_t leading_count = layer_.leading_product_count();
    const size_t grouped_count = (layer_.input_count - leading_count) / 8 * 8;
    const size_t groups_end = leading_count + grouped_count;
    // Each of the eight panels has `panel_offset_` floats that are reserved for leading inputs. Blocks of inputs have
    // equal sizes. These are multiples of 64, so that each panel gets a multiple of 8 inputs, which fill registers.
    const size_t max_block_size = 8 * (k_block_size - panel_offset_);
    const size_t block_count = ceil_div(std::max<size_t>(grouped_count, 1), max_block_size);
    const size_t block_size = round_up(ceil_div(grouped_count, block_count), 64);
    for (size_t i = 0; i < block_count; ++i) {
      const size_t begin = std::min(leading_count + i * block_size, groups_end);
      const input_block block = {
          .inputs = {begin, std::min(begin + block_size, groups_end)}, .leading_count = i == 0 ? leading_count : 0};
      // int8 sums are moved to integers after some of the blocks, which depends on the index.
      if (layer_.is_int8()) add_int8_block(block, i, block_count);
      else accumulate_block(block, i > 0);
    }
    // Adds up the eight partial sums of each output. Those of int8 layers were added up when they became integers.
    // A run has n contiguous sums, from `offset` on.
    for_each_run_of_sums([&](size_t offset, size_t n) {
      if (layer_.is_int8()) kernels_.convert_to_floats(sums_ + offset, scratch_.integer_sums + offset, n);
      else kernels_.add_partial_sums(sums_ + offset, partial_sum_stride, n);
    });
    if (groups_end < layer_.input_count) {           // adds the last products of int16 one by one to the finished sums
      constexpr bool accumulate = true;
      accumulate_block({.inputs = {groups_end, layer_.input_count}}, accumulate);
    }
    // Outer products have their sums in groups of 16 neurons. They are stored as rows, like those of other algorithms.
    if (layer_.algorithm == algorithm::outer_products) store_rows_of_outer_products();
  }

  // Adds a block of int8 products. After every `max_exact_blocks` blocks, and after the last one, moves the sums to
  // `integer_sums`, since longer sums would be rounded in fp32.
  void add_int8_block(const input_block& block, size_t block_index, size_t block_count) {
    const size_t block_of_sum = block_index % max_exact_blocks;
    accumulate_block(block, block_of_sum > 0);
    const bool is_sum_complete = block_of_sum + 1 == max_exact_blocks || block_index + 1 == block_count;
    if (!is_sum_complete) return;
    const bool is_first_sum = block_index < max_exact_blocks;
    for_each_run_of_sums([&](size_t offset, size_t n) {
      kernels_.accumulate_integers(scratch_.integer_sums + offset, sums_ + offset, partial_sum_stride, n, is_first_sum);
    });
  }

  // Stores the sums of outer products, which are in groups of 16 neurons, as rows.
  void store_rows_of_outer_products() {
    sums_ = scratch_.partial_sums[1];
    sums_stride_ = round_up(y_tile_.height(), micropanel_rows);
    const gemm_output rows = gemm_output::overwriting(sums_, sums_stride_);
    gemm_.store_outer_products(rows, scratch_.partial_sums[0], y_tile_.height(), y_tile_.width());
  }

  static constexpr size_t partial_sum_stride = sizeof(layer_scratch::partial_sums) / sizeof(float) / 8;

  // Calls process_run(offset, n) for each contiguous run of sums in the tile. With `outer_products`, all rows are
  // contiguous and need a single call. Otherwise, there is a call for each row.
  template <class F> void for_each_run_of_sums(F&& process_run) const {
    if (layer_.algorithm == algorithm::outer_products)
      return process_run(0, round_up(y_tile_.height(), micropanel_rows) * y_tile_.width());
    for (size_t row = 0; row < y_tile_.width(); ++row) process_run(row * sums_stride_, y_tile_.height());
  }

  // Adds the products of a block of inputs and their weights to the partial sums.
  void accumulate_block(const input_block& block, bool accumulate) {
    pack_inputs(block);
    if (layer_.algorithm == algorithm::outer_products) {
      accumulate_outer_products(block, accumulate);
    } else {
      pack_weights(block);
      accumulate_panel_products(block, accumulate);
    }
  }

  // Adds the products of a block of inputs to the partial sums. Reads the weights in place. Panel i of the packed
  // inputs has the inputs of partial sum i, from `panel_offset_` on: every eighth input of the block, or all inputs if
  // there is only one partial sum. The leading inputs are directly before them in panel 0.
  void accumulate_outer_products(const input_block& block, bool accumulate) const {
    const range all_inputs = {block.inputs.begin - block.leading_count, block.inputs.end};
    const matrix w = make_readable(layer_.w, {.rows = y_tile_.rows, .columns = all_inputs});
    const bool has_leading_inputs = block.leading_count > 0;
    if (has_leading_inputs) {
      const float* const inputs = scratch_.packed_inputs[0] + panel_offset_ - block.leading_count;
      add_outer_products(w, inputs, block.leading_count, scratch_.partial_sums[0], accumulate);
    }
    const size_t sum_count = block.partial_sum_count();
    for (size_t i = 0; i < sum_count; ++i) {
      matrix weights_of_sum = w.submatrix(0, block.leading_count + i);           // of every eighth input
      weights_of_sum.stride[1] *= static_cast<ptrdiff_t>(sum_count);
      const bool has_old_sum = accumulate || (i == 0 && has_leading_inputs);
      add_outer_products(weights_of_sum, scratch_.packed_inputs[i] + panel_offset_, block.size() / sum_count,
                         scratch_.partial_sums[i], has_old_sum);
    }
  }

  // Adds the products of `input_count` inputs and their weights to `sums`, or stores them there if `accumulate` is
  // false. Each column of `w` has the weights of an input.
  void add_outer_products(const matrix& w, const float* inputs, size_t input_count, float* sums,
                          bool accumulate) const {
    const gemm_block block = {
        .m = y_tile_.height(),
        .n = y_tile_.width(),
        .k = input_count,
        .b = inputs,
        .output = gemm_output::partial_sums(sums, {.accumulate = accumulate})};
    gemm_.element_kernels[w.type_index].add_outer_products({{block, w.data, w.stride[1]}});
  }

  // Multiplies the packed weights by the packed inputs, for as many neurons at a time as stay in L2. Rounds their
  // number up to a multiple of 8, for which the weights are padded and the rows of sums have space. The rows of
  // `y_tile_`, the tile of the output that is computed, are neurons, and its columns are rows of input.
  //
  // Panel i has the weights or inputs of partial sum i, from column `panel_offset_` on. Panel 0 begins earlier, because
  // the products of the leading inputs are also added to partial sum 0.
  void accumulate_panel_products(const input_block& block, bool accumulate) const {
    const size_t sum_count = block.partial_sum_count();
    const size_t panel_end = panel_offset_ + block.size() / sum_count;
    for (size_t i = 0; i < sum_count; ++i) {
      const size_t panel_begin = i == 0 ? panel_offset_ - block.leading_count : panel_offset_;
      for (size_t first_neuron = 0; first_neuron < y_tile_.height(); first_neuron += l2_panel_neurons) {
        float* const sums = scratch_.partial_sums[i] + first_neuron;
        const float* const weights = scratch_.packed_weights[i] + first_neuron / micropanel_rows * micropanel_stride;
        const gemm_block products = {
            .m = round_up(std::min(l2_panel_neurons, y_tile_.height() - first_neuron), 8),
            .n = y_tile_.width(),
            .k = panel_end - panel_begin,
            .b = scratch_.packed_inputs[i] + panel_begin,
            .output = gemm_output::partial_sums(sums, {.ldc = sums_stride_, .accumulate = accumulate})};
        gemm_.accumulate_panel_product({products, weights + panel_begin * micropanel_rows});
      }
    }
  }

  // Packs the weights of the tile. There is a panel for each partial sum.
  void pack_weights(const input_block& block) {
    float* const out = scratch_.packed_weights[0] + panel_offset_ * micropanel_rows;
    if (block.leading_count > 0) {
      const range leading_inputs = {block.inputs.begin - block.leading_count, block.inputs.begin};
      pack_weight_columns(leading_inputs, out - block.leading_count * micropanel_rows, micropanel_rows);
    }
    constexpr size_t panel_stride = sizeof scratch_.packed_weights[0] / sizeof(float);
    pack_weight_columns(block.inputs, out, block.partial_sum_count() == 8 ? panel_stride : micropanel_rows);
  }

  // Packs the weights of some inputs, for all neurons of the tile (the rows of `y_tile_`). A column has the weights of
  // one input for 16 neurons. With eight partial sums, `out_stride` is the size of a panel, and the columns are
  // distributed to the panels in turn:
  //
  //   panel 0, at `out`:                inputs 0, 8, 16 ...
  //   panel 1, at `out + out_stride`:   inputs 1, 9, 17 ...
  //
  // With a single partial sum, there are fewer than eight inputs, and their columns are adjacent. The columns of the
  // next 16 neurons begin `micropanel_stride` floats further.
  //
  // Packs all neurons of the tile in one call, because memory is read fastest in long runs. If weights are converted to
  // fp32 first, packs as many neurons at a time as fit into the buffer.
  void pack_weight_columns(range inputs, float* out, size_t out_stride) const {
    const size_t neurons_at_once = layer_.can_read_in_place(layer_.w) ? max_tile_neurons : max_converted_neurons;
    for (size_t first_neuron = 0; first_neuron < y_tile_.height(); first_neuron += neurons_at_once) {
      const size_t neuron_count = std::min(neurons_at_once, y_tile_.height() - first_neuron);
      const size_t layer_neuron = y_tile_.rows.begin + first_neuron;
      const matrix w =
          make_readable(layer_.w, {.rows = {layer_neuron, layer_neuron + neuron_count}, .columns = inputs});
      pack_matrix(w, {.columns = inputs.size(),
                      .rows = neuron_count,
                      .out = out + first_neuron / micropanel_rows * micropanel_stride,
                      .out_stride = out_stride,
                      .out_micropanel_stride = micropanel_stride,
                      .out_eight_columns_stride = micropanel_rows});       // from input k to input k + 8
    }
  }

  // Packs the inputs, row by row (the columns of `y_tile_` are rows of input). There is a panel for each partial sum,
  // in which the inputs that belong to it are contiguous. In a layer with 18 inputs, for example, 2 of them are leading
  // inputs, and a row is packed as:
  //
  //   panel 0:   0 1 | 2 10     the leading inputs end at `panel_offset_`
  //   panel 1:       | 3 11
  //   ...
  //   panel 7:       | 9 17
  //
  // Leading inputs are in panel 0, because their products are added to partial sum 0. An incomplete group of eight at
  // the end of an int16 layer is also added to a single partial sum.
  void pack_inputs(const input_block& block) {
    const range all_inputs = {block.inputs.begin - block.leading_count, block.inputs.end};
    const matrix x = make_readable(layer_.x, {.rows = all_inputs, .columns = y_tile_.columns});
    constexpr size_t panel_stride = sizeof scratch_.packed_inputs[0] / sizeof(float);
    for (size_t row = 0; row < y_tile_.width(); ++row) {
      float* out = scratch_.packed_inputs[0] + row * k_block_size + panel_offset_;
      if (block.leading_count > 0)
        read_column(x, {.column = row, .length = block.leading_count}, out - block.leading_count);
      if (block.partial_sum_count() == 1) {
        read_column(x, {.column = row, .length = block.size()}, out);
        continue;
      }
      // A view of the row as a matrix with eight columns, one for each partial sum.
      matrix groups_of_eight = x.submatrix(block.leading_count, row);
      groups_of_eight.stride[0] = 8 * x.stride[0];
      groups_of_eight.stride[1] = x.stride[0];
      pack_matrix(groups_of_eight, {.columns = 8, .rows = block.size() / 8, .out = out, .out_stride = panel_stride});
    }
  }

  // Returns a tile of an operand that kernels can read. This is the operand itself, or a copy that is converted to
  // fp32.
  matrix make_readable(const operand& source, const matrix_tile& tile) const {
    return layer_.can_read_in_place(source) ? source.submatrix(tile.rows.begin, tile.columns.begin)
                                            : convert_tile_to_fp32(source, tile, scratch_.converted_values);
  }

  // --- The last neurons of the last rows --------------------------------------------------------------

  // Computes the last neurons of the last rows % 4 rows of input again. fully_connected.h defines another order of
  // additions for them, which the algorithms above don't support. Their sums consist of several interleaved sets of
  // eight partial sums:
  //
  // - in a pair of rows: two sets for the last neuron, if the number of neurons is odd
  // - in a single last row: two sets for each neuron of the last pair, if the number of pairs is odd, and four sets for
  //   the last neuron, if the number of neurons is odd
  //
  // Only the tile with the last neuron does this. It has all of these neurons, since tiles begin at multiples of 16.
  // The `rows` of `y_tile_` are neurons, and its `columns` are rows of input.
  void recompute_last_neurons() {
    if (y_tile_.rows.end != layer_.neurons) return;
    const size_t neuron_count = layer_.neurons;
    const bool has_odd_neuron = neuron_count % 2 != 0;
    const size_t first_tail_row = layer_.input_rows / 4 * 4;
    const size_t first_single_row = layer_.input_rows / 2 * 2;
    for (size_t row = std::max(first_tail_row, y_tile_.columns.begin); row < y_tile_.columns.end; ++row) {
      const bool is_in_pair = row < first_single_row;
      if (is_in_pair) {
        if (has_odd_neuron) recompute_neuron(row, neuron_count - 1, 2);
        continue;
      }
      const size_t pairs_end = neuron_count / 2 * 2;
      for (size_t neuron = neuron_count / 4 * 4; neuron < pairs_end; ++neuron) recompute_neuron(row, neuron, 2);
      if (has_odd_neuron) recompute_neuron(row, neuron_count - 1, 4);
    }
  }

  // Whether `recompute_last_neurons` computes all sums of the layer, so that they needn't be computed before.
  bool are_all_sums_recomputed() const {
    constexpr size_t min_inputs = 4 * 8;             // with fewer, `recompute_neuron` may keep the old sum
    if (layer_.input_count < min_inputs) return false;
    return layer_.input_rows == 1 && layer_.neurons < 4;
  }

  // Computes the sum of a neuron for a row of input again, with another order of additions. Groups of eight products
  // are added in turn to 2 or 4 sets of eight partial sums, where `partial_sum_sets` is the number of sets. The first
  // input_count % 8 products don't fill a group, and are added before all others. `recompute_last_neurons` describes
  // which neurons have how many sets.
  void recompute_neuron(size_t row, size_t neuron, size_t partial_sum_sets) {
    // With fewer groups of eight products than sets, all products are in the first set, as in the sum to be replaced.
    const size_t group_count = layer_.input_count / 8;
    if (group_count < partial_sum_sets) return;
    // Products are added in parts, since inputs that aren't contiguous fp32 values are first copied to a buffer.
    constexpr size_t max_terms = 4096;               // must be a multiple of 8 * partial_sum_sets
    interleaved_sum interleaved = {};
    const size_t leading_input_count = layer_.input_count % 8;
    if (leading_input_count > 0) add_products(interleaved, partial_sum_sets, row, neuron, {0, leading_input_count});
    for (size_t k = leading_input_count; k < layer_.input_count; k += max_terms) {
      const range inputs = {k, std::min(k + max_terms, layer_.input_count)};
      add_products(interleaved, partial_sum_sets, row, neuron, inputs);
    }
    float totals[8];
    for (size_t i = 0; i < 8; ++i)
      totals[i] = (interleaved.partial_sums[0][i] + interleaved.partial_sums[1][i]) +
                  (interleaved.partial_sums[2][i] + interleaved.partial_sums[3][i]);
    sums_[(row - y_tile_.columns.begin) * sums_stride_ + (neuron - y_tile_.rows.begin)] =
        ((totals[0] + totals[1]) + (totals[2] + totals[3])) + ((totals[4] + totals[5]) + (totals[6] + totals[7]));
  }

  // Adds the products of some inputs of a row and their weights to the sum of a neuron.
  void add_products(interleaved_sum& sum, size_t partial_sum_sets, size_t row, size_t neuron, range inputs) const {
    const size_t count = inputs.size();
    const auto* x = reinterpret_cast<const float*>(layer_.x.element_ptr(inputs.begin, row));
    if (!layer_.can_read_inputs_in_place()) {
      const matrix readable = make_readable(layer_.x, {.rows = inputs, .columns = {row, row + 1}});
      read_column(readable, {.length = count}, scratch_.packed_inputs[0]);
      x = scratch_.packed_inputs[0];
    }
    const void* const w = layer_.w.element_ptr(neuron, inputs.begin);
    kernels_.for_type[layer_.w.type_index].multiply_accumulate(sum, partial_sum_sets, w, x, count);
  }

  // --- Scale, bias, activation, rounding --------------------------------------------------------------

  // Multiplies the sums by the scale, adds the bias, applies the activation, and stores the results in y. Contiguous
  // rows are processed together. The rows of `y_tile_`, the tile that is computed, are neurons, and its columns are
  // rows of input.
  void finish_and_store_sums() {
    const size_t neuron_count = y_tile_.height();
    const bool is_contiguous = sums_stride_ == neuron_count && layer_.y.stride[0] == 1 &&
                               layer_.y.stride[1] == static_cast<ptrdiff_t>(neuron_count);
    const size_t rows_per_call =
        is_contiguous ? std::clamp<size_t>(max_unpacked_neurons / neuron_count, 1, y_tile_.width()) : 1;
    const float* const bias = layer_.bias.data ? read_bias(rows_per_call) : nullptr;
    for (size_t row = 0; row < y_tile_.width(); row += rows_per_call) {
      const size_t value_count = std::min(rows_per_call, y_tile_.width() - row) * neuron_count;
      float* row_sums = sums_ + row * sums_stride_;
      kernels_.scale_and_add_bias(row_sums, layer_.sum_scale, bias, value_count);
      // The bias is added already. Softmax needs complete rows, so `compute_layer` applies it after all tiles.
      if (!is_softmax(layer_.activation.function)) apply_bias_and_activation(row_sums, layer_.activation, value_count);
      const matrix y = layer_.y.submatrix(y_tile_.rows.begin, y_tile_.columns.begin + row);
      if (y.data != reinterpret_cast<char*>(row_sums)) write_column(y, {.length = value_count}, row_sums);
    }
  }

  // Returns the bias of the tile's neurons, repeated `repetitions` times. Copies it only if this is necessary.
  const float* read_bias(size_t repetitions) const {
    const matrix& bias = layer_.bias;
    const bool is_contiguous_fp32 = bias.type_index == gemm_type_index(VELTDataTypeFloat32) && bias.stride[0] == 1;
    if (repetitions == 1 && is_contiguous_fp32)
      return reinterpret_cast<const float*>(bias.element_ptr(y_tile_.rows.begin, 0));
    const size_t neuron_count = y_tile_.height();
    if (bias.stride[0] == 0) {                       // a single value, because the operands are exchanged
      float value[8];                                // `read_column` overwrites all eight
      read_column(bias, {.length = 1}, value);
      std::fill_n(scratch_.bias, neuron_count * repetitions, value[0]);
      return scratch_.bias;
    }
    read_column(bias, {.first_row = y_tile_.rows.begin, .length = neuron_count}, scratch_.bias);
    for (size_t i = 1; i < repetitions; ++i)
      std::copy_n(scratch_.bias, neuron_count, scratch_.bias + i * neuron_count);
    return scratch_.bias;
  }

  const gemm_kernels& gemm_ = select_kernels_for_cpu(gemm_table);
  const fully_connected_kernels& kernels_ = select_kernels_for_cpu(fully_connected_table);
  layer_scratch& scratch_ = thread_scratch<layer_scratch>();
  const layer_args& layer_;
  const matrix_tile y_tile_;                         // its `rows` are neurons, and its `columns` are rows of input
  // Each panel begins with this number of floats. They are reserved for up to 7 products that don't fill a group of 8.
  const size_t panel_offset_ = layer_.leading_product_count() > 0 ? 8 : 0;
  float* sums_ = nullptr;                            // the sum for neuron n and row r is sums_[r * sums_stride_ + n]
  size_t sums_stride_ = 0;
};

// Applies a softmax to each row of the output in place. Elements that aren't contiguous are copied first.
void apply_softmax(const layer_args& layer, VELTDataType type) {
  std::vector<char> packed_row;
  for (size_t row = 0; row < layer.input_rows; ++row) {
    char* y = layer.y.element_ptr(0, row);
    if (layer.y.stride[0] == 1) {
      apply_bias_and_activation(type, y, layer.activation, layer.neurons);
      continue;
    }
    packed_row.resize(layer.neurons * layer.y.element_size);
    for (size_t n = 0; n < layer.neurons; ++n)
      std::memcpy(&packed_row[n * layer.y.element_size], layer.y.element_ptr(n, row), layer.y.element_size);
    apply_bias_and_activation(type, packed_row.data(), layer.activation, layer.neurons);
    for (size_t n = 0; n < layer.neurons; ++n)
      std::memcpy(layer.y.element_ptr(n, row), &packed_row[n * layer.y.element_size], layer.y.element_size);
  }
}

// Returns the number of threads for a fully connected layer. Small layers use a single thread: those that have fewer
// weights than the square of `min_sqrt_weights`. This limit shrinks by `step_per_doubling` whenever the number of rows
// doubles, and by twice as much for the first few rows.
size_t choose_thread_count(size_t input_count, size_t neurons, size_t input_rows, threading_thresholds thresholds,
                           size_t step_per_doubling) {
  const size_t max_threads = get_global_config().default_thread_count;
  if (max_threads == 1) return 1;
  size_t min_sqrt_weights = thresholds.min_parallel_sqrt_weights;
  for (size_t doubled_rows = 2; doubled_rows <= input_rows; doubled_rows *= 2) {
    const bool has_double_step = doubled_rows <= thresholds.max_rows_with_double_step;
    const size_t step = has_double_step ? 2 * step_per_doubling : step_per_doubling;
    min_sqrt_weights -= std::min(min_sqrt_weights, step);
  }
  const bool is_small = input_count * neurons < min_sqrt_weights * min_sqrt_weights;
  return is_small ? 1 : std::min(max_threads, neurons);
}

size_t choose_thread_count(const layer_args& layer) {
  const size_t input_count = layer.input_count, neurons = layer.neurons, rows = layer.input_rows;
  const global_config& config = get_global_config();
  if (!layer.is_integer()) return fully_connected_thread_count(input_count, neurons, rows);
  if (layer.is_int8()) return choose_thread_count(input_count, neurons, rows, config.int8_fully_connected, 64);
  return choose_thread_count(input_count, neurons, rows, config.int16_fully_connected, 32);
}

struct tile_size { size_t neurons, input_rows; };

// Returns the maximum number of neurons of a tile that has all rows of input, and at most `max_sums` sums.
size_t max_neurons_for_sums(const layer_args& layer, size_t max_sums) {
  return std::min(max_unpacked_neurons, max_sums / layer.input_rows / 16 * 16);
}

// Returns the maximum size of a tile for the algorithm `neuron_lanes`, which reads the weights again for each row of
// input. The sums and converted inputs of a tile fit into the buffers. If sums are short, because there are few inputs,
// its weights also fit into L1, and a tile has all rows if there are few. A single thread needs no such tiles if it
// reads the weights only once.
tile_size max_neuron_lanes_tile(const layer_args& layer, size_t threads) {
  size_t max_neurons = max_unpacked_neurons;
  const bool reads_weights_once = layer.input_rows == 1 && !layer.is_row_major();
  if (layer.has_short_sums() && (threads > 1 || !reads_weights_once)) {
    constexpr size_t min_l1_weights = 1 << 12;       // fit into L1 on all processors
    const size_t max_l1_weights =
        std::max(select_kernels_for_cpu(fully_connected_table).max_neuron_lane_weights, min_l1_weights);
    const size_t l1_neurons = round_up(max_l1_weights / std::max<size_t>(layer.input_count, 1), 16);
    if (layer.input_rows <= max_outer_product_columns) max_neurons = max_neurons_for_sums(layer, max_unpacked_sums);
    max_neurons = std::min(max_neurons, l1_neurons);
  }
  const size_t neurons = std::min(layer.neurons, max_neurons);
  // Rows are padded to a multiple of 8 when they are converted. The length is a divisor, so it must not be 0.
  const size_t converted_row_length = std::max<size_t>(round_up(layer.input_count, 8), 8);
  const size_t max_rows =
      layer.can_read_inputs_in_place() ? layer.input_rows : max_converted_values / converted_row_length;
  return {.neurons = neurons, .input_rows = std::min(max_unpacked_sums / neurons, max_rows)};
}

// Returns the maximum size of a tile, for which the buffers of the chosen algorithm have space. Each tile begins at a
// multiple of 16 neurons, which `tile_computation` relies on. So the maximum number of neurons is a multiple of 16,
// unless a single tile has all of them.
tile_size max_tile_size(const layer_args& layer, size_t threads) {
  switch (layer.algorithm) {
    case algorithm::dot_products:
      return {.neurons = max_unpacked_sums / max_unpacked_tile_rows, .input_rows = max_unpacked_tile_rows};
    case algorithm::neuron_lanes: return max_neuron_lanes_tile(layer, threads);
    case algorithm::outer_products: {
      constexpr size_t max_sums = sizeof(layer_scratch::partial_sums[0]) / sizeof(float);
      // Other weights are converted to fp32, all neurons of the tile at once, and must fit into the buffer.
      const bool reads_in_place = layer.can_read_in_place(layer.w);
      return {.neurons = reads_in_place ? max_neurons_for_sums(layer, max_sums) : max_converted_neurons,
              .input_rows = layer.input_rows};
    }
    default: return {.neurons = max_tile_neurons, .input_rows = max_tile_rows};
  }
}

// Returns the number of neurons of a tile. It is small enough for several tiles per thread, so that all threads end at
// about the same time.
size_t neurons_per_tile(const layer_args& layer, size_t max_neurons, size_t row_tile_count, size_t threads) {
  if (threads == 1 || layer.algorithm == algorithm::neuron_lanes) return max_neurons;
  const size_t min_neurons = layer.algorithm == algorithm::outer_products
                                 ? std::min(min_rows_per_task(layer.neurons, threads), max_neurons)
                                 : 16;
  const size_t min_tile_count = 4 * threads;
  const size_t neuron_tile_count = ceil_div(min_tile_count, row_tile_count);
  return std::clamp(round_up(ceil_div(layer.neurons, neuron_tile_count), 16), min_neurons, max_neurons);
}

// Chooses an algorithm, and computes the layer tile by tile. Returns 0 on success, or -1. `threads` is 0 if the layer
// shall choose their number. This function is inlined, because a call would slow down small layers.
[[gnu::always_inline]] inline int compute_layer(layer_args& layer, VELTDataType out_type, size_t threads) {
  if (!is_gemm_float(layer.y.type_index) || (layer.bias.data && !is_gemm_float(layer.bias.type_index))) return -1;
  if (!check_float_activation(layer.activation)) return -1;
  if (layer.neurons == 0 || layer.input_rows == 0) return 0;

  if (layer.can_exchange_operands()) layer.exchange_operands();
  threads = threads == 0 ? choose_thread_count(layer) : std::min(threads, layer.neurons);
  layer.algorithm = choose_algorithm(layer);
  const tile_size max_tile = max_tile_size(layer, threads);
  const size_t tile_input_rows = max_tile.input_rows;
  const size_t row_tile_count = ceil_div(layer.input_rows, tile_input_rows);
  const size_t tile_neurons = neurons_per_tile(layer, max_tile.neurons, row_tile_count, threads);
  const size_t tile_count = row_tile_count * ceil_div(layer.neurons, tile_neurons);
  const auto compute_tile = [&](size_t index, size_t) {
    const size_t first_neuron = index / row_tile_count * tile_neurons;
    const size_t first_row = index % row_tile_count * tile_input_rows;
    const range neurons = {first_neuron, std::min(first_neuron + tile_neurons, layer.neurons)};
    const range rows = {first_row, std::min(first_row + tile_input_rows, layer.input_rows)};
    tile_computation(layer, {.rows = neurons, .columns = rows}).compute_tile();
  };
  if (threads == 1)
    for (size_t index = 0; index < tile_count; ++index) compute_tile(index, 0);
  else
    parallel_apply(tile_count, threads, compute_tile);
  if (is_softmax(layer.activation.function)) apply_softmax(layer, out_type);
  return 0;
}

layer_args make_layer_args(const view& x, const view& w, const view& bias, const view& y,
                           const VELTActivation& activation) {
  return {.neurons = y.size[0],
          .input_count = w.size[0],
          .input_rows = y.size[1],
          .w = operand(w, w.stride[1], w.stride[0]),
          .x = operand(x, x.stride[0], x.stride[1]),
          .y = matrix(y, y.stride[0], y.stride[1]),
          .bias = matrix(bias, bias.stride[0], 0),
          .activation = activation};
}

// Multiplies unscaled integers, and scales the sums at the end, if the types allow this.
void choose_integer_type(layer_args& layer, const view& x, const view& w) {
  if (w.data_bias != 0 || x.data_bias != 0) return;
  const VELTDataType w_type = is_indexed(w.data_type) ? w.table_data_type : w.data_type;
  const bool are_int8 = x.data_type == VELTDataTypeInt8 &&
                        (w_type == VELTDataTypeInt8 || value_table::is_subbyte_integer(w_type));
  const bool are_int16 = x.data_type == VELTDataTypeInt16 && w.data_type == VELTDataTypeInt16;
  if (!are_int8 && !are_int16) return;
  layer.integer_type = x.data_type;
  layer.sum_scale = x.data_scale * w.data_scale;
}

// Computes some items of a batch. `layer` has the operands of the first item of the batch.
int compute_batch_items(const layer_args& layer, const loop_nest<3>& batch, range batch_items, VELTDataType out_type,
                        size_t threads) {
  int status = 0;
  for_each_run(batch, batch_items, [&](const auto& offsets, size_t) {            // each run is a single item
    if (status != 0) return;
    const auto& [y_offset, w_offset, x_offset] = offsets;
    layer_args item_layer = layer;
    item_layer.y.data = layer.y.offset_by(y_offset).data;
    item_layer.w.data = layer.w.offset_by(w_offset).data;
    item_layer.x.data = layer.x.offset_by(x_offset).data;
    status = compute_layer(item_layer, out_type, threads);
  });
  return status;
}

}  // namespace

size_t fully_connected_thread_count(size_t input_count, size_t neurons, size_t rows) {
  return choose_thread_count(input_count, neurons, rows, get_global_config().fp32_fully_connected, 32);
}

bool check_float_activation(const VELTActivation& activation) {
  if (activation.function != VELTActivationFunctionIntegerLinearSaturate &&
      activation.function != VELTActivationFunctionIntegerLinearSaturatePerChannel)
    return true;
  float* const no_values = nullptr;
  apply_bias_and_activation(no_values, activation, 0);  // logs the error
  return false;
}

size_t max_quantized_layer_rows() {
  return select_kernels_for_cpu(fully_connected_table).max_quantized_layer_rows;
}

int fully_connected(const view& x, const view& quantized_weights, const weight_scales& scales, const view& bias,
                    const view& y, const VELTActivation& activation, size_t threads) {
  layer_args layer = make_layer_args(x, quantized_weights, bias, y, activation);
  layer.dequantization_scales = &scales;
  const bool has_8_bit_weights =
      quantized_weights.data_type == VELTDataTypeInt8 || quantized_weights.data_type == VELTDataTypeUInt8;
  if (!has_8_bit_weights || !layer.is_row_major()) return -1;
  const bool splits_bytes = scales.code_values && layer.input_count % 8 != 0;
  if (splits_bytes) return -1;
  const bool has_supported_input =
      layer.x.is_float() && layer.input_rows <= max_quantized_layer_rows() && layer.can_buffer_inputs();
  if (!has_supported_input || !can_multiply_codes(scales, layer.neurons, layer.input_count)) return -1;
  return compute_layer(layer, y.data_type, threads);
}

// Whether the layer has a single row of fp32 inputs, and 8-bit weights that the kernels can dequantize in registers.
static bool suits_dequantizing_dot_products(const view& x, const view& w, const view& y) {
  constexpr size_t min_inputs = 8;
  const bool has_8_bit_weights = w.data_type == VELTDataTypeInt8 || w.data_type == VELTDataTypeUInt8;
  return has_8_bit_weights && w.data_bias == 0 && w.stride[0] == 1 && w.size[0] >= min_inputs &&
         x.data_type == VELTDataTypeFloat32 && x.stride[0] == 1 && y.size[1] == 1;
}

int fully_connected(const view& x, const view& w, const view& bias, const view& y, const VELTActivation& activation,
                    size_t threads, bool uniform_sum_order) {
  if (suits_dequantizing_dot_products(x, w, y)) {
    const call_vector<float> scales(y.size[0], w.data_scale);
    return fully_connected(x, w, {.scales = scales.data(), .block_length = w.size[0], .type = VELTDataTypeFloat32},
                           bias, y, activation, threads);
  }
  static constexpr loop_nest<3> single_item;
  return fully_connected_batch(x, w, bias, y, activation, single_item, threads, uniform_sum_order);
}

// Computes the layer for each item of a batch. `layer` has the operands of the first item, and `batch` the offsets of
// all others. Weights that are palette indices or integers of less than 8 bits are looked up in `table`, which has the
// values of all possible weights.
int fully_connected_batch(const view& x, const view& w, const view& bias, const view& y,
                          const VELTActivation& activation, const loop_nest<3>& batch, size_t threads,
                          bool uniform_sum_order) {
  layer_args layer = make_layer_args(x, w, bias, y, activation);
  layer.has_uniform_sum_order = uniform_sum_order;
  choose_integer_type(layer, x, w);
  value_table table;
  if (value_table::is_used_for(w.data_type)) {
    table = value_table(w, layer.is_integer());
    layer.w.table = &table;
  }
  if (!layer.w.is_readable() || !layer.x.is_readable()) return -1;

  // If there are many batch items, they are distributed among the threads. If there are few, the work of each item is
  // split.
  constexpr size_t min_parallel_macs = 1 << 20;      // for fewer multiply-accumulates, waking threads takes too long
  const size_t item_count = batch.run_count();
  if (item_count == 1) return compute_layer(layer, y.data_type, threads);
  const size_t thread_count = resolve_thread_count(threads);
  const range all_items = {0, item_count};
  if (item_count < thread_count || thread_count == 1)
    return compute_batch_items(layer, batch, all_items, y.data_type, threads);
  const bool is_small = layer.input_count * layer.neurons * layer.input_rows * item_count < min_parallel_macs;
  constexpr size_t single_thread = 1;
  if (is_small) return compute_batch_items(layer, batch, all_items, y.data_type, single_thread);
  std::atomic<int> status = 0;
  parallel_apply(item_count, thread_count, [&](size_t item, size_t) {
    const int item_status = compute_batch_items(layer, batch, {item, item + 1}, y.data_type, single_thread);
    if (item_status != 0) status = item_status;
  });
  return status;
}

}  // namespace velt
