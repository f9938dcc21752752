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

// Sets all sizes that are 0 to the expected ones. Returns false if another size differs, or if the elements can't be
// read.
bool fill_and_check_sizes(VELTNDArrayDescriptor& tensor, std::initializer_list<size_t> expected) {
  if (tensor.data && !can_read_elements(tensor))
    return report_failure<false>("VELT LSTM init: the data type of a tensor isn't supported");
  // Treat FirstMajor layouts as LastMajor ones: size[0] is always that of the contiguous dimension.
  if ((tensor.layout & 0x8001) == 0x8001) tensor.layout -= 1;
  size_t k = 0;
  for (const size_t size : expected)
    if (size_t& tensor_size = tensor.size[k++]; tensor_size == 0) tensor_size = size;
    else if (tensor_size != size) return false;
  return true;
}

const char* describe_sizes(const VELTNDArrayDescriptor& tensor, const char* sequence_major_text,
                           const char* batch_major_text, const char* default_text) {
  return tensor.layout == VELTDataLayoutSequenceMajor ? sequence_major_text
         : tensor.layout == VELTDataLayoutBatchMajor  ? batch_major_text
                                                      : default_text;
}

int reject_sizes(const char* name, const char* sizes) {
  return report_failure("VELT LSTM init: %s isn't set correctly (size don't match %s)", name, sizes);
}

struct expected_sizes { size_t inputs, units, batch, steps, directions, layers; };

int complete_input_descriptor(VELTNDArrayDescriptor& data, const expected_sizes& expected) {
  const bool is_batch_major = data.layout == VELTDataLayoutBatchMajor;
  if (!fill_and_check_sizes(data, {expected.inputs, is_batch_major ? expected.steps : expected.batch,
                                   is_batch_major ? expected.batch : expected.steps}))
    return reject_sizes("input descriptor.data", describe_sizes(data, "seq_len/batch_size/input_size",
                                                                "batch_size/seq_len/input_size",
                                                                "input_size/batch_size/seq_len"));
  ndarray_fill_default_strides(data);
  if (is_batch_major) std::swap(data.size[1], data.size[2]), std::swap(data.stride[1], data.stride[2]);
  return 0;
}

int complete_output_descriptor(VELTNDArrayDescriptor& data, const expected_sizes& expected) {
  const bool is_batch_major = data.layout == VELTDataLayoutBatchMajor,
             merges_directions = is_batch_major || data.layout == VELTDataLayoutSequenceMajor;
  const size_t width = expected.units * expected.directions;
  if (!(is_batch_major ? fill_and_check_sizes(data, {width, expected.steps, expected.batch})
        : merges_directions
            ? fill_and_check_sizes(data, {width, expected.batch, expected.steps})
            : fill_and_check_sizes(data, {expected.units, expected.directions, expected.batch, expected.steps})))
    return reject_sizes("output descriptor.data", describe_sizes(data, "seq_len/batch_size/hidden_size*num_directions",
                                                                 "batch_size/seq_len/hidden_size*num_directions",
                                                                 "hidden_size/num_directions/batch_size/seq_len"));
  ndarray_fill_default_strides(data);
  if (!merges_directions) return 0;
  const size_t strides[] = {data.stride[0], expected.units * data.stride[0], data.stride[is_batch_major ? 2 : 1],
                            data.stride[is_batch_major ? 1 : 2]},
               sizes[] = {expected.units, expected.directions, expected.batch, expected.steps};
  std::ranges::copy(strides, data.stride);
  std::ranges::copy(sizes, data.size);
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

bool complete_gate_descriptors(lstm_gate_parameters& gate, const expected_sizes& expected) {
  auto& [first_layer_weights, upper_layer_weights] = gate.input_weights;
  if (!fill_and_check_sizes(first_layer_weights, {expected.inputs, expected.units, expected.directions, 1}) ||
      !fill_and_check_sizes(upper_layer_weights,
                            {expected.units, expected.units, expected.directions, expected.layers - 1}) ||
      !fill_and_check_sizes(gate.recurrent_weights,
                            {expected.units, expected.units, expected.directions, expected.layers}) ||
      !fill_and_check_sizes(gate.peephole_weights,
                            {expected.units, expected.units, expected.directions, expected.layers}) ||
      !fill_and_check_sizes(gate.bias, {expected.units, expected.directions, expected.layers}))
    return false;
  fill_weight_strides(first_layer_weights, expected);
  if (!upper_layer_weights.data) upper_layer_weights.layout = first_layer_weights.layout;
  fill_weight_strides(upper_layer_weights, expected);
  fill_weight_strides(gate.recurrent_weights, expected);
  fill_weight_strides(gate.peephole_weights, expected);
  fill_weight_strides(gate.bias, expected);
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

bool has_non_increasing_batches(const lstm_layer_parameters& layer) {
  const auto* const sizes = static_cast<const uint32_t*>(layer.batch_sizes_desc.data);
  return !sizes || std::is_sorted(sizes, sizes + layer.seq_len, std::greater<>());
}

}  // namespace

int lstm_init(lstm_layer_parameters& layer) {
  if (layer.hidden_size == 0) return report_failure("VELT LSTM init: hidden_size must be greater than zero");
  if (layer.lstm_flags & VELTLSTMFlagDefaultActivations) set_default_activations(layer);
  layer.num_layers = std::max<uint64_t>(layer.num_layers, 1);
  layer.seq_len = std::max<uint64_t>(layer.seq_len, 1);
  if (!has_supported_batch_size_type(layer)) return report_failure("VELT LSTM init: batch sizes must be uint32");
  if (layer.batch_sizes_desc.data) layer.batch_size = *static_cast<const uint32_t*>(layer.batch_sizes_desc.data);
  else layer.batch_size = std::max<uint64_t>(layer.batch_size, 1);
  if (!(layer.dropout >= 0 && layer.dropout <= 1))
    return report_failure("VELT LSTM init: dropout must be in the range [0.0, 1.0]");
  if (lstm_training_cache_capacity(layer) == std::numeric_limits<uint64_t>::max() || !has_addressable_inputs(layer))
    return report_failure("VELT LSTM init: the sizes are too large");
  if (!has_non_increasing_batches(layer))
    return report_failure("VELT LSTM init: batch sizes must not grow from step to step");

  const size_t directions = layer.lstm_flags & VELTLSTMFlagBidirectional ? 2 : 1;
  const expected_sizes sizes = {layer.input_size, layer.hidden_size, layer.batch_size,
                                layer.seq_len,    directions,        layer.num_layers};
  auto &in = layer.input_descriptor, &out = layer.output_descriptor;
  if (complete_input_descriptor(in.data_desc, sizes) ||
      complete_state_descriptor(in.hidden_desc, "input descriptor.hidden", sizes) ||
      complete_state_descriptor(in.cell_state_desc, "input descriptor.cell_state", sizes) ||
      complete_output_descriptor(out.data_desc, sizes) ||
      complete_state_descriptor(out.hidden_desc, "output descriptor.hidden", sizes) ||
      complete_state_descriptor(out.cell_state_desc, "output descriptor.cell_state", sizes))
    return -1;
  constexpr const char* names[] = {"forget_gate", "input_gate", "candidate_gate", "output_gate"};
  for (size_t g = 0; g < lstm_gate_count; ++g) {
    lstm_gate_parameters& gate = layer.*lstm_gates[g];
    if (!complete_gate_descriptors(gate, sizes))
      return reject_sizes(names[g], "hidden_size/batch_size/num_directions/num_layers");
    if (!is_layer_activation(gate.activation.function))
      return report_failure("VELT LSTM init: %s has no activation", names[g]);
  }
  return is_layer_activation(layer.hidden_activation.function)
             ? 0
             : report_failure("VELT LSTM init: hidden_activation is no activation");
}

uint64_t lstm_training_cache_capacity(const lstm_layer_parameters& layer) {
  const bool has_dropout = layer.dropout > 0;
  const uint64_t random_state_bytes = has_dropout ? 256 : 0, units = std::max<uint64_t>(layer.hidden_size, 1);
  std::optional<uint64_t> size = (units - 1) / 16 + 1;         // number of cache lines, with 16 floats each, in a row
  const uint64_t factors[] = {std::max<uint64_t>(layer.batch_size, 1),
                              std::max<uint64_t>(layer.num_layers, 1),
                              std::max<uint64_t>(layer.seq_len, 1),
                              layer.lstm_flags & VELTLSTMFlagBidirectional ? 2u : 1u,
                              has_dropout ? 12u : 11u,
                              16 * sizeof(float)};
  for (const uint64_t factor : factors) size = checked_mul(size, factor);
  size = checked_add(size, 63 + random_state_bytes);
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
  if (!bias.data) return {bias};
  const size_t* const sublayer_strides = bias.stride + (is_pointer_array(bias) ? 2 : 1);
  lstm_bias result{bias, sublayer.direction * sublayer_strides[0] + sublayer.layer * sublayer_strides[1]};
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

lstm_matrix find_weight_matrix(const lstm_gate_parameters& gate, lstm_weight_kind kind, lstm_sublayer sublayer) {
  const bool uses_upper_weights = kind == lstm_weight_kind::input && sublayer.layer > 0;
  const std::span<const VELTNDArrayDescriptor> weights = weight_descriptors(gate, kind);
  // If the upper layers have no descriptor with data, their weights are stored after those of the first layer, with the
  // same type and scale.
  const VELTNDArrayDescriptor &first_weights = weights[0], &upper_weights = weights[uses_upper_weights];
  lstm_matrix result{upper_weights.data ? upper_weights : first_weights};
  if (!result) return result;
  result.tensor.stride[1] = upper_weights.stride[1];
  result.offset =
      sublayer.direction * upper_weights.stride[2] + (sublayer.layer - uses_upper_weights) * upper_weights.stride[3];
  if (!upper_weights.data) result.offset += first_weights.stride[3];
  result.input_count = upper_weights.size[0], result.units = upper_weights.size[1];
  dereference_pointer_array(result.tensor, result.offset);
  return result;
}

view view_for_gemm(const lstm_matrix& weights, float* buffer) {
  const VELTNDArrayDescriptor& tensor = weights.tensor;
  if (is_gemm_float(gemm_type_index(tensor.data_type)))
    return matrix_view(element_ptr(tensor, weights.offset), tensor.data_type, weights.units, weights.input_count,
                     static_cast<ptrdiff_t>(tensor.stride[1]), 1);
  for (size_t j = 0; j < weights.units; ++j)
    read_row(tensor, weights.offset + j * tensor.stride[1], weights.input_count, buffer + j * weights.input_count);
  return transposed(fp32_columns(buffer, weights.input_count, weights.units, weights.input_count));
}

void read_row(const VELTNDArrayDescriptor& tensor, size_t offset, size_t count, float* values) {
  if (!tensor.data) std::fill_n(values, count, 0.0f);
  else if (tensor.data_type == VELTDataTypeFloat32)
    std::copy_n(static_cast<const float*>(tensor.data) + offset, count, values);
  else
    for (size_t i = 0; i < count; ++i) values[i] = ndarray_get_float(tensor, offset + i);
}

// --- Calls ---------------------------------------------------------------------------------------------------

lstm_call::lstm_call(const lstm_layer_parameters& completed_layer, const filter_parameters* parameters)
    : layer_sizes{.threads = layer_thread_count(parameters ? *parameters : filter_parameters{}),
                  .steps = completed_layer.seq_len,
                  .batch = completed_layer.batch_size,
                  .inputs = std::max(completed_layer.input_size, completed_layer.hidden_size),
                  .units = completed_layer.hidden_size,
                  .directions = completed_layer.lstm_flags & VELTLSTMFlagBidirectional ? 2u : 1u},
      layer(completed_layer), call_parameters(parameters ? *parameters : filter_parameters{}),
      layers(completed_layer.num_layers) {}

bool lstm_call::compute_first_rows() {
  const auto bytes = checked_mul(steps + 1, sizeof(size_t));
  first_rows_ = static_cast<size_t*>(filter_alloc(&call_parameters, bytes.value_or(0)));
  if (!first_rows_) return false;
  const auto* const batch_sizes = static_cast<const uint32_t*>(layer.batch_sizes_desc.data);
  first_rows_[0] = 0;
  for (size_t step = 0; step < steps; ++step)
    first_rows_[step + 1] = first_rows_[step] + (batch_sizes ? std::min<size_t>(batch_sizes[step], batch) : batch);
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

std::optional<size_t> lstm_call::converted_weight_floats() const {
  for (size_t g = 0; g < lstm_gate_count; ++g)
    for (const lstm_weight_kind kind :
         {lstm_weight_kind::input, lstm_weight_kind::recurrent, lstm_weight_kind::peephole})
      for (const VELTNDArrayDescriptor& weights : weight_descriptors(gate(g), kind))
        if (weights.data && !is_gemm_float(gemm_type_index(weights.data_type)))
          return checked_mul(units, std::max<size_t>(layer.input_size, units));
  return 0;
}

// Dropout processes one layer after another. In each layer, it processes the first step of both directions, then the
// second step of both directions, and so on.
uint64_t lstm_call::dropout_offset(lstm_sublayer sublayer, size_t step) const {
  const size_t position = sublayer.direction == 0 ? step : steps - 1 - step;
  size_t previous_rows = sublayer.layer * directions * total_row_count() + first_row(position);
  if (directions == 2) previous_rows += total_row_count() - first_row(steps - position);
  if (sublayer.direction == 1) previous_rows += row_count(position);
  return previous_rows * units;
}

dropout_filter* create_lstm_dropout(const lstm_call& call, uint32_t seed) {
  VELTNDArrayDescriptor state{};
  state.layout = VELTDataLayoutVector;
  state.size[0] = call.units;
  state.stride[0] = 1;
  state.data_type = VELTDataTypeFloat32;
  filter_parameters parameters = call.call_parameters;
  parameters.thread_count = 1;
  const dropout_layer_parameters layer = {state, state, call.layer.dropout, seed, 0};
  return create_dropout_filter(&layer, &parameters);
}

void apply_dropout_to_rows(const lstm_call& call, const dropout_filter& dropout, const void* initial_state,
                           lstm_sublayer sublayer, size_t step, range rows, const float* in, float* out,
                           size_t stride) {
  if (rows.begin >= rows.end) return;
  dropout_filter own_dropout = dropout;
  std::memcpy(&own_dropout.state, initial_state, sizeof own_dropout.state);
  dropout_advance_state(own_dropout, call.dropout_offset(sublayer, step) + rows.begin * call.units);
  dropout_filter_apply(own_dropout, {rows.end - rows.begin, in, stride, out, stride});
}

}  // namespace velt
