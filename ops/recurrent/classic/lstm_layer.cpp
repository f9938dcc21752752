#include "ops/recurrent/classic/lstm_layer.h"

#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/layout.h"
#include "kernels/activation/activation.h"
#include "kernels/gemm/matrix.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <span>

namespace velt {
namespace {

// --- Sizes ---------------------------------------------------------------------------------------------------

// Treats FirstMajor layouts as LastMajor ones: size[0] is always that of the contiguous dimension.
void convert_to_last_major(VELTNDArrayDescriptor& tensor) {
  if (is_first_major_layout(tensor.layout)) tensor.layout -= VELTDataLayout1DFirstMajor - VELTDataLayout1DLastMajor;
}

// Sets all sizes that are 0 to the expected ones. Returns false if another size differs, or if the elements can't be
// read.
bool fill_and_check_sizes(VELTNDArrayDescriptor& tensor, std::initializer_list<size_t> expected) {
  if (tensor.data && !can_read_elements(tensor))
    return report_failure<false>("VELT LSTM init: the data type of a tensor isn't supported");
  convert_to_last_major(tensor);
  for (size_t i = 0; i < expected.size(); ++i) {
    const size_t expected_size = expected.begin()[i];
    if (tensor.size[i] == 0) tensor.size[i] = expected_size;
    if (tensor.size[i] != expected_size) return false;
  }
  return true;
}

const char* describe_sizes(const VELTNDArrayDescriptor& tensor, const char* sequence_major_text,
                           const char* batch_major_text, const char* default_text) {
  if (tensor.layout == VELTDataLayoutSequenceMajor) return sequence_major_text;
  if (tensor.layout == VELTDataLayoutBatchMajor) return batch_major_text;
  return default_text;
}

int reject_sizes(const char* name, const char* sizes) {
  return report_failure("VELT LSTM init: %s isn't set correctly (size don't match %s)", name, sizes);
}

struct expected_sizes { size_t inputs, units, batch, steps, directions, layers; };

// Sets missing sizes and strides of the input sequences. Afterwards, their dimensions are [inputs, batch, steps],
// whatever their layout is. Returns 0, or -1 after logging an error, like the functions below for outputs and states.
int complete_input_descriptor(VELTNDArrayDescriptor& data, const expected_sizes& expected) {
  const bool is_batch_major = data.layout == VELTDataLayoutBatchMajor;
  const bool are_sizes_valid =
      is_batch_major ? fill_and_check_sizes(data, {expected.inputs, expected.steps, expected.batch})
                     : fill_and_check_sizes(data, {expected.inputs, expected.batch, expected.steps});
  if (!are_sizes_valid)
    return reject_sizes("input descriptor.data",
                        describe_sizes(data, "seq_len/batch_size/input_size", "batch_size/seq_len/input_size",
                                       "input_size/batch_size/seq_len"));
  ndarray_fill_default_strides(data);
  if (is_batch_major) {
    std::swap(data.size[1], data.size[2]);
    std::swap(data.stride[1], data.stride[2]);
  }
  return 0;
}

// Sets missing sizes of the output. In layouts for sequences, the units of both directions are one dimension.
bool fill_and_check_output_sizes(VELTNDArrayDescriptor& data, const expected_sizes& expected) {
  const size_t total_units = expected.units * expected.directions;
  if (data.layout == VELTDataLayoutBatchMajor)
    return fill_and_check_sizes(data, {total_units, expected.steps, expected.batch});
  if (data.layout == VELTDataLayoutSequenceMajor)
    return fill_and_check_sizes(data, {total_units, expected.batch, expected.steps});
  return fill_and_check_sizes(data, {expected.units, expected.directions, expected.batch, expected.steps});
}

// Sets missing sizes and strides of the output sequences. In layouts for sequences, the units of both directions are
// one dimension, which is split here. Afterwards, all layouts have the dimensions [units, directions, batch, steps].
int complete_output_descriptor(VELTNDArrayDescriptor& data, const expected_sizes& expected) {
  const bool is_batch_major = data.layout == VELTDataLayoutBatchMajor;
  const bool merges_directions = is_batch_major || data.layout == VELTDataLayoutSequenceMajor;
  if (!fill_and_check_output_sizes(data, expected))
    return reject_sizes("output descriptor.data", describe_sizes(data, "seq_len/batch_size/hidden_size*num_directions",
                                                                 "batch_size/seq_len/hidden_size*num_directions",
                                                                 "hidden_size/num_directions/batch_size/seq_len"));
  ndarray_fill_default_strides(data);
  if (!merges_directions) return 0;
  const size_t unit_stride = data.stride[0], direction_stride = expected.units * unit_stride;
  const size_t batch_stride = data.stride[is_batch_major ? 2 : 1], step_stride = data.stride[is_batch_major ? 1 : 2];
  const size_t sizes[] = {expected.units, expected.directions, expected.batch, expected.steps};
  const size_t strides[] = {unit_stride, direction_stride, batch_stride, step_stride};
  std::ranges::copy(sizes, data.size);
  std::ranges::copy(strides, data.stride);
  return 0;
}

int complete_state_descriptor(VELTNDArrayDescriptor& state, const char* name, const expected_sizes& expected) {
  if (!fill_and_check_sizes(state, {expected.units, expected.batch, expected.directions, expected.layers}))
    return reject_sizes(name, "hidden_size/batch_size/num_directions/num_layers");
  ndarray_fill_default_strides(state);
  return 0;
}

// --- Gates ---------------------------------------------------------------------------------------------------

bool is_pointer_array(const VELTNDArrayDescriptor& weights) {
  return weights.layout == VELTDataLayoutMatrixPointerArray;
}

// Sets missing strides. For arrays of pointers, the strides from [2] on count pointers.
void fill_weight_strides(VELTNDArrayDescriptor& weights, const expected_sizes& expected) {
  if (!is_pointer_array(weights)) return ndarray_fill_default_strides(weights);
  if (weights.data_scale == 0) weights.data_scale = 1;
  if (weights.stride[1] == 0) weights.stride[1] = weights.size[0];
  if (weights.stride[2] == 0) weights.stride[2] = 1;
  if (weights.stride[3] == 0) weights.stride[3] = weights.stride[2] * expected.directions;
}

// Sets missing sizes and strides of a gate's weights and biases. The sizes are in the order of the descriptors'
// dimensions: [inputs, units, directions, layers]. The first layer has its own input weights. The inputs of all other
// layers are the units of the layer below, so their weights have another size. Returns false if a size is wrong.
bool complete_gate_descriptors(lstm_gate_parameters& gate, const expected_sizes& expected) {
  const auto [inputs, units, batch, steps, directions, layers] = expected;
  auto& [first_layer_weights, upper_layer_weights] = gate.input_weights;
  const bool are_sizes_valid = fill_and_check_sizes(first_layer_weights, {inputs, units, directions, 1}) &&
                               fill_and_check_sizes(upper_layer_weights, {units, units, directions, layers - 1}) &&
                               fill_and_check_sizes(gate.recurrent_weights, {units, units, directions, layers}) &&
                               fill_and_check_sizes(gate.peephole_weights, {units, units, directions, layers}) &&
                               fill_and_check_sizes(gate.bias, {units, directions, layers});
  if (!are_sizes_valid) return false;
  // Without data of their own, the upper layers have their weights after those of the first one.
  if (!upper_layer_weights.data) upper_layer_weights.layout = first_layer_weights.layout;
  for (VELTNDArrayDescriptor* weights :
       {&first_layer_weights, &upper_layer_weights, &gate.recurrent_weights, &gate.peephole_weights, &gate.bias})
    fill_weight_strides(*weights, expected);
  return true;
}

void set_default_activations(lstm_layer_parameters& layer) {
  for (const auto gate : lstm_gates) (layer.*gate).activation.function = VELTActivationFunctionSigmoid;
  layer.candidate_gate.activation.function = layer.hidden_activation.function = VELTActivationFunctionTanh;
}

// Whether the input sequences and the weights of the first layer are addressable. The sizes of all other tensors don't
// depend on the input size, and are checked elsewhere.
bool has_addressable_inputs(const lstm_layer_parameters& layer) {
  const uint64_t rows = std::max(layer.batch_size * layer.seq_len, 2 * layer.hidden_size);
  return layer.input_size <= PTRDIFF_MAX / sizeof(double) / rows;
}

// Whether `batch_sizes_desc` has a type that can be read as uint32. The type may be missing, or be the floating-point
// type of the other tensors. Values of 64 bits would be misread from the second step on.
bool has_supported_batch_size_type(const lstm_layer_parameters& layer) {
  const VELTDataType type = layer.batch_sizes_desc.data_type;
  if (!layer.batch_sizes_desc.data || !find_element_info(type) || is_floating(type)) return true;
  return element_bits(type) == 32 || (element_bits(type) == 64 && layer.seq_len == 1);
}

// Whether no step has more sequences than the step before it.
bool has_non_increasing_batches(const lstm_layer_parameters& layer) {
  const auto* const sizes = static_cast<const uint32_t*>(layer.batch_sizes_desc.data);
  return !sizes || std::is_sorted(sizes, sizes + layer.seq_len, std::greater<>());
}

// --- Descriptions of layers ----------------------------------------------------------------------------------

// Sets the defaults of a layer's options, and checks everything except for the descriptors of its tensors. This is a
// part of `lstm_init`, like the functions after it. They return 0, or -1 after logging an error.
int complete_options(lstm_layer_parameters& layer) {
  if (layer.hidden_size == 0) return report_failure("VELT LSTM init: hidden_size must be greater than zero");
  if (layer.lstm_flags & VELTLSTMFlagDefaultActivations) set_default_activations(layer);
  layer.num_layers = std::max<uint64_t>(layer.num_layers, 1);
  layer.seq_len = std::max<uint64_t>(layer.seq_len, 1);
  if (!has_supported_batch_size_type(layer)) return report_failure("VELT LSTM init: batch sizes must be uint32");
  if (layer.batch_sizes_desc.data) layer.batch_size = *static_cast<const uint32_t*>(layer.batch_sizes_desc.data);
  else layer.batch_size = std::max<uint64_t>(layer.batch_size, 1);
  const bool is_valid_dropout = layer.dropout >= 0 && layer.dropout <= 1;
  if (!is_valid_dropout) return report_failure("VELT LSTM init: dropout must be in the range [0.0, 1.0]");
  const bool is_addressable = lstm_training_cache_capacity(layer) != std::numeric_limits<uint64_t>::max() &&
                              has_addressable_inputs(layer);
  if (!is_addressable) return report_failure("VELT LSTM init: the sizes are too large");
  if (!has_non_increasing_batches(layer))
    return report_failure("VELT LSTM init: batch sizes must not grow from step to step");
  return 0;
}

int complete_sequence_and_state_descriptors(lstm_layer_parameters& layer, const expected_sizes& sizes) {
  lstm_descriptor &in = layer.input_descriptor, &out = layer.output_descriptor;
  if (complete_input_descriptor(in.data_desc, sizes) != 0) return -1;
  if (complete_state_descriptor(in.hidden_desc, "input descriptor.hidden", sizes) != 0) return -1;
  if (complete_state_descriptor(in.cell_state_desc, "input descriptor.cell_state", sizes) != 0) return -1;
  if (complete_output_descriptor(out.data_desc, sizes) != 0) return -1;
  if (complete_state_descriptor(out.hidden_desc, "output descriptor.hidden", sizes) != 0) return -1;
  return complete_state_descriptor(out.cell_state_desc, "output descriptor.cell_state", sizes);
}

int complete_gates(lstm_layer_parameters& layer, const expected_sizes& sizes) {
  constexpr const char* names[] = {"forget_gate", "input_gate", "candidate_gate", "output_gate"};
  for (size_t g = 0; g < lstm_gate_count; ++g) {
    lstm_gate_parameters& gate = layer.*lstm_gates[g];
    if (!complete_gate_descriptors(gate, sizes))
      return reject_sizes(names[g], "hidden_size/batch_size/num_directions/num_layers");
    if (!is_layer_activation(gate.activation.function))
      return report_failure("VELT LSTM init: %s has no activation", names[g]);
  }
  return 0;
}

}  // namespace

// Checks the description of a layer, and sets missing defaults, sizes and strides. `sizes` are the expected sizes of
// all tensors. Returns 0, or -1 after logging an error.
int lstm_init(lstm_layer_parameters& layer) {
  if (complete_options(layer) != 0) return -1;
  const expected_sizes sizes = {.inputs = layer.input_size,
                                .units = layer.hidden_size,
                                .batch = layer.batch_size,
                                .steps = layer.seq_len,
                                .directions = lstm_direction_count(layer),
                                .layers = layer.num_layers};
  if (complete_sequence_and_state_descriptors(layer, sizes) != 0) return -1;
  if (complete_gates(layer, sizes) != 0) return -1;
  if (!is_layer_activation(layer.hidden_activation.function))
    return report_failure("VELT LSTM init: hidden_activation is no activation");
  return 0;
}

// Returns the size in bytes of a training cache. The cache has a row of units for each sequence, step, layer, direction
// and "slot" (kind of intermediate value). Rows are padded to whole cache lines. They are followed by the random state
// of the dropout, for which 256 bytes are reserved. The result is the maximum of uint64_t if it overflows.
uint64_t lstm_training_cache_capacity(const lstm_layer_parameters& layer) {
  constexpr uint64_t floats_per_cache_line = 16, cache_line_bytes = floats_per_cache_line * sizeof(float);
  const bool has_dropout = layer.dropout > 0;
  constexpr uint64_t max_random_state_bytes = 256;
  static_assert(sizeof(dropout_filter::state) <= max_random_state_bytes);
  const uint64_t random_state_bytes = has_dropout ? max_random_state_bytes : 0;
  const uint64_t units = std::max<uint64_t>(layer.hidden_size, 1);
  const uint64_t cache_lines_per_row = (units - 1) / floats_per_cache_line + 1;
  std::optional<uint64_t> size = checked_mul(cache_lines_per_row, cache_line_bytes);
  for (const uint64_t count : {layer.batch_size, layer.num_layers, layer.seq_len})
    size = checked_mul(size, std::max<uint64_t>(count, 1));
  size = checked_mul(size, lstm_direction_count(layer));
  size = checked_mul(size, lstm_slot_count(has_dropout));
  size = checked_add(size, cache_line_bytes - 1 + random_state_bytes);
  return size.value_or(std::numeric_limits<uint64_t>::max());
}

// --- Tensors -------------------------------------------------------------------------------------------------

namespace {

// If a tensor is an array of pointers, one for each direction of each layer, replaces it by the tensor that element
// `offset` points to.
void dereference_pointer_array(VELTNDArrayDescriptor& tensor, size_t& offset) {
  if (!is_pointer_array(tensor)) return;
  tensor.data = static_cast<void* const*>(tensor.data)[offset];
  tensor.layout = 0;
  offset = 0;
}

}  // namespace

lstm_bias find_bias(const VELTNDArrayDescriptor& bias, lstm_sublayer sublayer) {
  if (!bias.data) return {.tensor = bias};
  const size_t direction_dimension = is_pointer_array(bias) ? 2 : 1, layer_dimension = direction_dimension + 1;
  lstm_bias result = {.tensor = bias,
                      .offset = sublayer.direction * bias.stride[direction_dimension] +
                                sublayer.layer * bias.stride[layer_dimension]};
  dereference_pointer_array(result.tensor, result.offset);
  return result;
}

// Returns the descriptors of a gate's weights. Input weights have two descriptors: one for the first layer, and one for
// all layers above it.
static std::span<const VELTNDArrayDescriptor> weight_descriptors(const lstm_gate_parameters& gate,
                                                                 lstm_weight_kind kind) {
  if (kind == lstm_weight_kind::input) return gate.input_weights;
  return {kind == lstm_weight_kind::recurrent ? &gate.recurrent_weights : &gate.peephole_weights, 1};
}

// Returns the weights of a gate for one direction of one layer (`sublayer`). `kind` tells whether they multiply inputs,
// hidden states or cell states. A tensor has the weights of both directions, stride[2] apart, and of several layers,
// stride[3] apart.
//
// The weights for the inputs of upper layers have their own descriptor, `descriptors[1]`, since they have other sizes
// than those of the first layer. If this descriptor has no data, they are stored in the tensor of the first layer,
// after its weights. For example, layer 3 begins at descriptors[0].stride[3] + 2 * descriptors[1].stride[3]. The data
// of a tensor may also be an array of pointers, with one for the weights of each direction and layer.
lstm_matrix find_weight_matrix(const lstm_gate_parameters& gate, lstm_weight_kind kind, lstm_sublayer sublayer) {
  const std::span<const VELTNDArrayDescriptor> descriptors = weight_descriptors(gate, kind);
  const bool is_upper_input = kind == lstm_weight_kind::input && sublayer.layer > 0;
  const VELTNDArrayDescriptor& weights = is_upper_input ? descriptors[1] : descriptors[0];
  const size_t layer_index = is_upper_input ? sublayer.layer - 1 : sublayer.layer;
  lstm_matrix result = {.tensor = weights,
                        .offset = sublayer.direction * weights.stride[2] + layer_index * weights.stride[3],
                        .input_count = weights.size[0],
                        .units = weights.size[1]};
  if (is_upper_input && !weights.data) {
    // The weights are stored after those of the first layer, with the same type and scale.
    result.tensor = descriptors[0];
    result.tensor.stride[1] = weights.stride[1];
    result.offset += descriptors[0].stride[3];
  }
  if (result) dereference_pointer_array(result.tensor, result.offset);
  return result;
}

// Returns the weights as a matrix [units, inputs]. The weights of a unit are contiguous, and stride[1] is the distance
// between units. Other types than fp32, fp16 and bf16 are converted to fp32 in `buffer`.
view view_for_gemm(const lstm_matrix& weights, float* buffer) {
  const VELTNDArrayDescriptor& tensor = weights.tensor;
  if (is_gemm_float(gemm_type_index(tensor.data_type))) {
    const auto unit_stride = static_cast<ptrdiff_t>(tensor.stride[1]);
    constexpr ptrdiff_t input_stride = 1;
    return matrix_view(element_ptr(tensor, weights.offset), tensor.data_type, weights.units, weights.input_count,
                       unit_stride, input_stride);
  }
  for (size_t unit = 0; unit < weights.units; ++unit)
    read_row(tensor, weights.offset + unit * tensor.stride[1], weights.input_count,
             buffer + unit * weights.input_count);
  return transposed(fp32_columns(buffer, weights.input_count, weights.units, weights.input_count));
}

void read_row(const VELTNDArrayDescriptor& tensor, size_t offset, size_t count, float* values) {
  if (!tensor.data) {
    std::fill_n(values, count, 0.0f);
    return;
  }
  if (tensor.data_type == VELTDataTypeFloat32) {
    std::copy_n(static_cast<const float*>(tensor.data) + offset, count, values);
    return;
  }
  for (size_t i = 0; i < count; ++i) values[i] = ndarray_get_float(tensor, offset + i);
}

// --- Calls ---------------------------------------------------------------------------------------------------

static filter_parameters parameters_or_defaults(const filter_parameters* parameters) {
  return parameters ? *parameters : filter_parameters{};
}

lstm_call::lstm_call(const lstm_layer_parameters& completed_layer, const filter_parameters* parameters)
    : layer_sizes{.threads = layer_thread_count(parameters_or_defaults(parameters)),
                  .steps = completed_layer.seq_len,
                  .batch = completed_layer.batch_size,
                  .inputs = std::max(completed_layer.input_size, completed_layer.hidden_size),
                  .units = completed_layer.hidden_size,
                  .directions = lstm_direction_count(completed_layer)},
      layer(completed_layer), call_parameters(parameters_or_defaults(parameters)), layers(completed_layer.num_layers) {}

bool lstm_call::compute_first_rows() {
  const auto bytes = checked_mul(steps + 1, sizeof(size_t));
  first_rows_ = static_cast<size_t*>(filter_alloc(&call_parameters, bytes.value_or(0)));
  if (!first_rows_) return false;
  const auto* const batch_sizes = static_cast<const uint32_t*>(layer.batch_sizes_desc.data);
  first_rows_[0] = 0;
  for (size_t step = 0; step < steps; ++step) {
    const size_t step_rows = batch_sizes ? std::min<size_t>(batch_sizes[step], batch) : batch;
    first_rows_[step + 1] = first_rows_[step] + step_rows;
  }
  return true;
}

bool lstm_call::has_weights(lstm_weight_kind kind, size_t g) const {
  return std::ranges::any_of(weight_descriptors(gate(g), kind),
                             [](const auto& weights) { return weights.data != nullptr; });
}

bool lstm_call::has_any_weights(lstm_weight_kind kind) const {
  for (size_t g = 0; g < lstm_gate_count; ++g)
    if (has_weights(kind, g)) return true;
  return false;
}

// Whether `view_for_gemm` has to convert some weights of a gate.
static bool has_weights_to_convert(const lstm_gate_parameters& gate, lstm_weight_kind kind) {
  return std::ranges::any_of(weight_descriptors(gate, kind), [](const auto& weights) {
    return weights.data && !is_gemm_float(gemm_type_index(weights.data_type));
  });
}

std::optional<size_t> lstm_call::converted_weight_floats() const {
  const size_t max_input_count = std::max<size_t>(layer.input_size, units);
  for (size_t g = 0; g < lstm_gate_count; ++g) {
    const bool needs_conversion = has_weights_to_convert(gate(g), lstm_weight_kind::input) ||
                                  has_weights_to_convert(gate(g), lstm_weight_kind::recurrent) ||
                                  has_weights_to_convert(gate(g), lstm_weight_kind::peephole);
    if (needs_conversion) return checked_mul(units, max_input_count);
  }
  return 0;
}

// Dropout processes one layer after another. In each layer, it processes the first step of both directions, then the
// second step of both directions, and so on. The first step of the reverse direction is the last one in time.
uint64_t lstm_call::dropout_offset(lstm_sublayer sublayer, size_t step) const {
  const size_t iteration = sublayer.direction == 0 ? step : steps - 1 - step;
  const size_t lower_layer_rows = sublayer.layer * directions * total_row_count();
  const size_t earlier_forward_rows = first_row(iteration);
  const size_t earlier_reverse_rows = directions == 2 ? total_row_count() - first_row(steps - iteration) : 0;
  // The forward direction comes first in each iteration.
  const size_t current_forward_rows = sublayer.direction == 1 ? row_count(iteration) : 0;
  return (lower_layer_rows + earlier_forward_rows + earlier_reverse_rows + current_forward_rows) * units;
}

dropout_filter* create_lstm_dropout(const lstm_call& call, uint32_t seed) {
  VELTNDArrayDescriptor state{};
  state.layout = VELTDataLayoutVector;
  state.size[0] = call.units;
  state.stride[0] = 1;
  state.data_type = VELTDataTypeFloat32;
  filter_parameters parameters = call.call_parameters;
  parameters.thread_count = 1;
  const dropout_layer_parameters layer = {
      .i_desc = state, .o_desc = state, .rate = call.layer.dropout, .seed = seed, .shared_axes_mask = 0};
  return create_dropout_filter(&layer, &parameters);
}

// Applies dropout to the rows of some sequences at a step. A stream of random words, which begins with `initial_state`,
// decides which elements become 0. Each element of each step has a fixed position in this stream. So the forward and
// the backward pass drop the same elements, and the result doesn't depend on the number of threads.
void apply_dropout_to_rows(const lstm_call& call, const dropout_filter& dropout, const void* initial_state,
                           lstm_sublayer sublayer, size_t step, range rows, const float* in, float* out,
                           size_t stride) {
  if (rows.begin >= rows.end) return;
  dropout_filter own_dropout = dropout;          // threads have different positions in the stream of random words
  std::memcpy(&own_dropout.state, initial_state, sizeof own_dropout.state);
  dropout_advance_state(own_dropout, call.dropout_offset(sublayer, step) + rows.begin * call.units);
  dropout_filter_apply(own_dropout, {.batch_size = rows.size(),
                                     .in = in,
                                     .in_stride = stride,
                                     .out = out,
                                     .out_stride = stride});
}

}  // namespace velt
