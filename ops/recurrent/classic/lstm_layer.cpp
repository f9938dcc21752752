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

// Fills in sizes of 0; false when another one differs, or for data that can't be read.
bool complete_sizes(VELTNDArrayDescriptor& tensor, std::initializer_list<size_t> expected) {
  if (tensor.data && !has_element_access(tensor))
    return refuse<false>("VELT LSTM init: the data type of a tensor isn't supported");
  if ((tensor.layout & 0x8001) == 0x8001) tensor.layout -= 1;   // sizes begin with the fastest in any layout
  size_t k = 0;
  for (const size_t size : expected)
    if (size_t& given = tensor.size[k++]; given == 0) given = size;
    else if (given != size) return false;
  return true;
}

const char* arrangement_of(const VELTNDArrayDescriptor& tensor, const char* sequence, const char* batch,
                           const char* other) {
  return tensor.layout == VELTDataLayoutSequenceMajor ? sequence
         : tensor.layout == VELTDataLayoutBatchMajor  ? batch
                                                      : other;
}

int refuse_tensor(const char* name, const char* sizes) {
  return refuse("VELT LSTM init: %s isn't set correctly (size don't match %s)", name, sizes);
}

struct expected_sizes { size_t inputs, units, batch, steps, directions, layers; };

int complete_input(VELTNDArrayDescriptor& data, const expected_sizes& e) {
  const bool by_batch = data.layout == VELTDataLayoutBatchMajor;
  if (!complete_sizes(data, {e.inputs, by_batch ? e.steps : e.batch, by_batch ? e.batch : e.steps}))
    return refuse_tensor("input descriptor.data", arrangement_of(data, "seq_len/batch_size/input_size",
                                                                 "batch_size/seq_len/input_size",
                                                                 "input_size/batch_size/seq_len"));
  ndarray_fill_default_strides(data);
  if (by_batch) std::swap(data.size[1], data.size[2]), std::swap(data.stride[1], data.stride[2]);
  return 0;
}

int complete_output(VELTNDArrayDescriptor& data, const expected_sizes& e) {
  const bool by_batch = data.layout == VELTDataLayoutBatchMajor,
             has_whole_rows = by_batch || data.layout == VELTDataLayoutSequenceMajor;
  const size_t width = e.units * e.directions;
  if (!(by_batch         ? complete_sizes(data, {width, e.steps, e.batch})
        : has_whole_rows ? complete_sizes(data, {width, e.batch, e.steps})
                         : complete_sizes(data, {e.units, e.directions, e.batch, e.steps})))
    return refuse_tensor("output descriptor.data", arrangement_of(data, "seq_len/batch_size/hidden_size*num_directions",
                                                                  "batch_size/seq_len/hidden_size*num_directions",
                                                                  "hidden_size/num_directions/batch_size/seq_len"));
  ndarray_fill_default_strides(data);
  if (!has_whole_rows) return 0;
  const size_t strides[] = {data.stride[0], e.units * data.stride[0], data.stride[by_batch ? 2 : 1],
                            data.stride[by_batch ? 1 : 2]},
               sizes[] = {e.units, e.directions, e.batch, e.steps};
  std::ranges::copy(strides, data.stride);
  std::ranges::copy(sizes, data.size);
  return 0;
}

int complete_state(VELTNDArrayDescriptor& state, const char* name, const expected_sizes& e) {
  if (!complete_sizes(state, {e.units, e.batch, e.directions, e.layers}))
    return refuse_tensor(name, "hidden_size/batch_size/num_directions/num_layers");
  ndarray_fill_default_strides(state);
  return 0;
}

// --- Gates ---------------------------------------------------------------------------------------------------

bool has_pointers(const VELTNDArrayDescriptor& weights) { return weights.layout == VELTDataLayoutMatrixPointerArray; }

// Of an array of pointers, the later strides count pointers.
void complete_weight_strides(VELTNDArrayDescriptor& weights, const expected_sizes& e) {
  if (!has_pointers(weights)) return ndarray_fill_default_strides(weights);
  if (weights.data_scale == 0) weights.data_scale = 1;
  if (weights.stride[1] == 0) weights.stride[1] = weights.size[0];
  if (weights.stride[2] == 0) weights.stride[2] = 1;
  if (weights.stride[3] == 0) weights.stride[3] = weights.stride[2] * e.directions;
}

bool complete_gate(lstm_gate_parameters& gate, const expected_sizes& e) {
  auto& [first, upper] = gate.input_weights;
  if (!complete_sizes(first, {e.inputs, e.units, e.directions, 1}) ||
      !complete_sizes(upper, {e.units, e.units, e.directions, e.layers - 1}) ||
      !complete_sizes(gate.recurrent_weights, {e.units, e.units, e.directions, e.layers}) ||
      !complete_sizes(gate.peephole_weights, {e.units, e.units, e.directions, e.layers}) ||
      !complete_sizes(gate.bias, {e.units, e.directions, e.layers}))
    return false;
  complete_weight_strides(first, e);
  if (!upper.data) upper.layout = first.layout;
  complete_weight_strides(upper, e);
  complete_weight_strides(gate.recurrent_weights, e);
  complete_weight_strides(gate.peephole_weights, e);
  complete_weight_strides(gate.bias, e);
  return true;
}

void set_default_activations(lstm_layer_parameters& layer) {
  for (const auto gate : lstm_gates) (layer.*gate).activation.function = VELTActivationFunctionSigmoid;
  layer.candidate_gate.activation.function = layer.hidden_activation.function = VELTActivationFunctionTanh;
}

// Whether memory may hold the sequences and the first layer's weights; no other tensor depends on the input's size.
bool has_countable_inputs(const lstm_layer_parameters& layer) {
  const uint64_t rows = std::max(layer.batch_size * layer.seq_len, 2 * layer.hidden_size);
  return layer.input_size <= PTRDIFF_MAX / sizeof(double) / rows;
}

// Nobody needs to name their type, and that of the other tensors will do. But int64 would give other numbers from the
// second step on.
bool has_readable_lengths(const lstm_layer_parameters& layer) {
  const VELTDataType type = layer.batch_sizes_desc.data_type;
  if (!layer.batch_sizes_desc.data || !find_element(type) || is_floating(type)) return true;
  return element_bits(type) == 32 || (element_bits(type) == 64 && layer.seq_len == 1);
}

bool are_steps_shrinking(const lstm_layer_parameters& layer) {
  const auto* const sizes = static_cast<const uint32_t*>(layer.batch_sizes_desc.data);
  return !sizes || std::is_sorted(sizes, sizes + layer.seq_len, std::greater<>());
}

}  // namespace

int lstm_init(lstm_layer_parameters& layer) {
  if (layer.hidden_size == 0) return refuse("VELT LSTM init: hidden_size must be greater than zero");
  if (layer.lstm_flags & VELTLSTMFlagDefaultActivations) set_default_activations(layer);
  layer.num_layers = std::max<uint64_t>(layer.num_layers, 1);
  layer.seq_len = std::max<uint64_t>(layer.seq_len, 1);
  if (!has_readable_lengths(layer)) return refuse("VELT LSTM init: batch sizes must be uint32");
  if (layer.batch_sizes_desc.data) layer.batch_size = *static_cast<const uint32_t*>(layer.batch_sizes_desc.data);
  else layer.batch_size = std::max<uint64_t>(layer.batch_size, 1);
  if (!(layer.dropout >= 0 && layer.dropout <= 1))
    return refuse("VELT LSTM init: dropout must be in the range [0.0, 1.0]");
  if (lstm_training_cache_capacity(layer) == std::numeric_limits<uint64_t>::max() || !has_countable_inputs(layer))
    return refuse("VELT LSTM init: the sizes are too large");
  if (!are_steps_shrinking(layer)) return refuse("VELT LSTM init: batch sizes must not grow from step to step");

  const size_t directions = layer.lstm_flags & VELTLSTMFlagBidirectional ? 2 : 1;
  const expected_sizes sizes = {layer.input_size, layer.hidden_size, layer.batch_size,
                                layer.seq_len,    directions,        layer.num_layers};
  auto &in = layer.input_descriptor, &out = layer.output_descriptor;
  if (complete_input(in.data_desc, sizes) || complete_state(in.hidden_desc, "input descriptor.hidden", sizes) ||
      complete_state(in.cell_state_desc, "input descriptor.cell_state", sizes) ||
      complete_output(out.data_desc, sizes) || complete_state(out.hidden_desc, "output descriptor.hidden", sizes) ||
      complete_state(out.cell_state_desc, "output descriptor.cell_state", sizes))
    return -1;
  constexpr const char* names[] = {"forget_gate", "input_gate", "candidate_gate", "output_gate"};
  for (size_t g = 0; g < lstm_gate_count; ++g) {
    lstm_gate_parameters& gate = layer.*lstm_gates[g];
    if (!complete_gate(gate, sizes))
      return refuse_tensor(names[g], "hidden_size/batch_size/num_directions/num_layers");
    if (!is_layer_activation(gate.activation.function)) return refuse("VELT LSTM init: %s has no activation", names[g]);
  }
  return is_layer_activation(layer.hidden_activation.function)
             ? 0
             : refuse("VELT LSTM init: hidden_activation is no activation");
}

uint64_t lstm_training_cache_capacity(const lstm_layer_parameters& layer) {
  const bool drops = layer.dropout > 0;
  const uint64_t state = drops ? 256 : 0, units = std::max<uint64_t>(layer.hidden_size, 1);
  std::optional<uint64_t> size = (units - 1) / 16 + 1;         // lines of 16 floats in a row
  const uint64_t factors[] = {std::max<uint64_t>(layer.batch_size, 1),
                              std::max<uint64_t>(layer.num_layers, 1),
                              std::max<uint64_t>(layer.seq_len, 1),
                              layer.lstm_flags & VELTLSTMFlagBidirectional ? 2u : 1u,
                              drops ? 12u : 11u,
                              16 * sizeof(float)};
  for (const uint64_t factor : factors) size = checked_mul(size, factor);
  size = checked_add(size, 63 + state);
  return size.value_or(std::numeric_limits<uint64_t>::max());
}

// --- Tensors -------------------------------------------------------------------------------------------------

namespace {

// An array of pointers has one for each place.
void follow_pointer(VELTNDArrayDescriptor& tensor, size_t& first) {
  if (!has_pointers(tensor)) return;
  tensor.data = static_cast<void* const*>(tensor.data)[first];
  tensor.layout = 0;
  first = 0;
}

}  // namespace

lstm_bias find_bias(const VELTNDArrayDescriptor& bias, lstm_place place) {
  if (!bias.data) return {bias};
  const size_t* const stride = bias.stride + (has_pointers(bias) ? 2 : 1);
  lstm_bias found{bias, place.direction * stride[0] + place.layer * stride[1]};
  follow_pointer(found.tensor, found.first);
  return found;
}

// Inputs have weights for the first layer, and for all others.
static std::span<const VELTNDArrayDescriptor> weights_of(const lstm_gate_parameters& gate, lstm_source source) {
  if (source == lstm_source::input) return gate.input_weights;
  return {source == lstm_source::hidden ? &gate.recurrent_weights : &gate.peephole_weights, 1};
}

lstm_matrix find_matrix(const lstm_gate_parameters& gate, lstm_source source, lstm_place place) {
  const bool is_upper = source == lstm_source::input && place.layer > 0;
  const std::span<const VELTNDArrayDescriptor> weights = weights_of(gate, source);
  // Upper layers without weights of their own find them behind the first ones, with the same type and scale.
  const VELTNDArrayDescriptor &first = weights[0], &own = weights[is_upper];
  lstm_matrix found{own.data ? own : first};
  if (!found) return found;
  found.tensor.stride[1] = own.stride[1];
  found.first = place.direction * own.stride[2] + (place.layer - is_upper) * own.stride[3];
  if (!own.data) found.first += first.stride[3];
  found.sources = own.size[0], found.units = own.size[1];
  follow_pointer(found.tensor, found.first);
  return found;
}

view as_floats(const lstm_matrix& matrix, float* memory) {
  const VELTNDArrayDescriptor& tensor = matrix.tensor;
  if (is_gemm_float(gemm_type_index(tensor.data_type)))
    return matrix_view(element_ptr(tensor, matrix.first), tensor.data_type, matrix.units, matrix.sources,
                     static_cast<ptrdiff_t>(tensor.stride[1]), 1);
  for (size_t j = 0; j < matrix.units; ++j)
    read_row(tensor, matrix.first + j * tensor.stride[1], matrix.sources, memory + j * matrix.sources);
  return transposed(float_columns(memory, matrix.sources, matrix.units, matrix.sources));
}

void read_row(const VELTNDArrayDescriptor& tensor, size_t offset, size_t n, float* row) {
  if (!tensor.data) std::fill_n(row, n, 0.0f);
  else if (tensor.data_type == VELTDataTypeFloat32)
    std::copy_n(static_cast<const float*>(tensor.data) + offset, n, row);
  else
    for (size_t i = 0; i < n; ++i) row[i] = ndarray_get_float(tensor, offset + i);
}

// --- Runs ----------------------------------------------------------------------------------------------------

lstm_run::lstm_run(const lstm_layer_parameters& completed, const filter_parameters* parameters)
    : layer_sizes{.threads = thread_count_of(parameters ? *parameters : filter_parameters{}),
                  .steps = completed.seq_len,
                  .batch = completed.batch_size,
                  .inputs = std::max(completed.input_size, completed.hidden_size),
                  .units = completed.hidden_size,
                  .directions = completed.lstm_flags & VELTLSTMFlagBidirectional ? 2u : 1u},
      of(completed), resources(parameters ? *parameters : filter_parameters{}), layers(completed.num_layers) {}

bool lstm_run::count_rows() {
  const auto bytes = checked_mul(steps + 1, sizeof(size_t));
  starts_ = static_cast<size_t*>(filter_alloc(&resources, bytes.value_or(0)));
  if (!starts_) return false;
  const auto* const sizes = static_cast<const uint32_t*>(of.batch_sizes_desc.data);
  starts_[0] = 0;
  for (size_t t = 0; t < steps; ++t) starts_[t + 1] = starts_[t] + (sizes ? std::min<size_t>(sizes[t], batch) : batch);
  return true;
}

bool lstm_run::has(lstm_source source, size_t g) const {
  return std::ranges::any_of(weights_of(gate(g), source), [](const auto& weights) { return weights.data != nullptr; });
}

bool lstm_run::has_any(lstm_source source) const {
  for (size_t g = 0; g < lstm_gate_count; ++g)
    if (has(source, g)) return true;
  return false;
}

std::optional<size_t> lstm_run::converted_weights() const {
  for (size_t g = 0; g < lstm_gate_count; ++g)
    for (const lstm_source source : {lstm_source::input, lstm_source::hidden, lstm_source::cell})
      for (const VELTNDArrayDescriptor& weights : weights_of(gate(g), source))
        if (weights.data && !is_gemm_float(gemm_type_index(weights.data_type)))
          return checked_mul(units, std::max<size_t>(of.input_size, units));
  return 0;
}

// Layer after layer, and in each the first step of both directions, then the next one.
uint64_t lstm_run::decisions_before(lstm_place place, size_t step) const {
  const size_t position = place.direction == 0 ? step : steps - 1 - step;
  size_t rows_before = place.layer * directions * all_rows() + first_row(position);
  if (directions == 2) rows_before += all_rows() - first_row(steps - position);
  if (place.direction == 1) rows_before += rows(position);
  return rows_before * units;
}

dropout_filter* create_lstm_dropout(const lstm_run& run, uint32_t seed) {
  VELTNDArrayDescriptor state{};
  state.layout = VELTDataLayoutVector;
  state.size[0] = run.units;
  state.stride[0] = 1;
  state.data_type = VELTDataTypeFloat32;
  filter_parameters parameters = run.resources;
  parameters.thread_count = 1;
  const dropout_layer_parameters layer = {state, state, run.of.dropout, seed, 0};
  return create_dropout_filter(&layer, &parameters);
}

void drop_rows(const lstm_run& run, const dropout_filter& dropout, const void* first_state, lstm_place place,
               size_t step, range rows, const float* in, float* out, size_t stride) {
  if (rows.begin >= rows.end) return;
  dropout_filter own = dropout;
  std::memcpy(&own.state, first_state, sizeof own.state);
  dropout_advance_state(own, run.decisions_before(place, step) + rows.begin * run.units);
  dropout_filter_apply(own, {rows.end - rows.begin, in, stride, out, stride});
}

}  // namespace velt
