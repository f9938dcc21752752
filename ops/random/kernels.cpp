// Executes the operations of a graph that generate random values, and infers the shapes of their results.
#include "foundation/config.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/random/gumbel.h"
#include "ops/data_movement/arrange.h"
#include "ops/random/generator.h"
#include "ops/random/records.h"
#include "qef/shape_rules.h"

#include <bit>
#include <limits>

namespace velt {
namespace {

constexpr size_t count_distribution_parameters(random_distribution kind) {
  switch (kind) {
    case random_distribution::categorical: return 0;
    case random_distribution::bernoulli: return 1;
    default: return 2;
  }
}

// Fills the output with the indices of random classes. The last dimension of the input has the probabilities of the
// classes, and the last one of the output has the samples. All other dimensions must be the same.
int fill_with_classes(const OpCall& call, const view& out, random_stream& stream) {
  const view probabilities = make_tensor_view(call.context, call.input());
  if (!probabilities.data || probabilities.rank != out.rank) return -1;
  const size_t last_dim = out.rank - 1;
  for (size_t k = 0; k < last_dim; ++k)
    if (probabilities.size[k] != out.size[k]) return -1;
  const auto has_contiguous_rows = [&](const view& v) { return v.size[last_dim] < 2 || v.stride[last_dim] == 1; };
  if (!has_contiguous_rows(out) || !has_contiguous_rows(probabilities)) return -1;
  // `fill_categorical` expects samples and classes in dimension 0.
  const bool are_logits = op_params<random_op_params>(call).are_logits();
  const filter_parameters default_parameters{};
  return fill_categorical(stream, with_reversed_dimensions(out), with_reversed_dimensions(probabilities), are_logits,
                          default_parameters);
}

// Reads the parameters of a distribution from the last inputs before the seed. Returns false if this fails.
bool read_parameters_from_inputs(const OpCall& call, float_distribution& distribution) {
  const size_t parameter_count = count_distribution_parameters(distribution.kind);
  const size_t seed_input = call.input_count() - 1;
  const auto read_parameter = [&](size_t index, float& parameter) {
    const IR::SerializedTensor& input = call.input(seed_input - parameter_count + index);
    const std::optional<float> value = get_tensor_scalar_as_float(call.context, input);
    if (value) parameter = *value;
    return value.has_value();
  };
  if (!read_parameter(0, distribution.first_parameter)) return false;
  return parameter_count == 1 || read_parameter(1, distribution.second_parameter);
}

// Fills the output with random values. The seed and the parameters of the distribution are stored in the graph, or
// inputs of the operation. The seed is the last input.
int execute_random_op(const OpCall& call) {
  const auto& params = op_params<random_op_params>(call);
  const view out = make_tensor_view(call.context, call.output());
  if (element_count(out) == 0) return 0;
  if (!out.data) return -1;
  int64_t seed = params.seed;
  if (params.has_seed_input && !read_ints(call.context, call.input(call.input_count() - 1), {&seed, 1})) return -1;
  random_stream stream(VELTRandomGeneratorMethodKeystream, static_cast<uint32_t>(seed));

  const auto kind = static_cast<random_distribution>(params.distribution);
  if (kind == random_distribution::categorical) return fill_with_classes(call, out, stream);
  float_distribution distribution = {.kind = kind,
                                     .first_parameter = std::bit_cast<float>(params.first),
                                     .second_parameter = std::bit_cast<float>(params.second),
                                     .allows_constant = true};
  // Operations with a seed input also have inputs for the parameters of the distribution.
  if (params.has_seed_input && !read_parameters_from_inputs(call, distribution)) return -1;
  const size_t thread_count = params.single_thread ? 1 : resolve_thread_count(0);
  return fill_floats(stream, out, thread_count, distribution);
}

// Infers the shape of a tensor that is filled with random values. It is the shape of the input "shaped_like", or
// consists of the sizes in the input "shape". For categorical distributions, it is the shape of the probabilities, with
// the number of samples as the last size.
int deduce_random_shape(const ShapeCall& call) {
  const auto& params = op_params<random_op_params>(call);
  const auto kind = static_cast<random_distribution>(params.distribution);
  if (kind == random_distribution::categorical) {
    QEF::shape result;
    const std::string error_text = QEF::shape_rules::random_categorical(input_sizes(call), params.size(), result);
    return write_output_shape(call, error_text, result);
  }
  // The parameters of the distribution are inputs if the seed is one. The output's shape comes from a further input.
  const size_t parameter_count = params.has_seed_input ? count_distribution_parameters(kind) + 1 : 0;
  if (call.op.input_count == parameter_count) return 0;
  if (params.is_shaped_like) return write_output_shape(call, no_error, input_sizes(call));
  if (!call.are_input_values_known(0)) return mark_sizes_unknown(call);
  int64_t sizes[max_rank];
  const auto output_rank = static_cast<size_t>(call.output().rank);
  if (!call.read_input_ints(0, std::span(sizes).first(output_rank))) return -1;
  QEF::shape result;
  for (size_t k = 0; k < output_rank; ++k)
    if (sizes[k] < 0 || !result.add(sizes[k])) return call.fail(error, "random op: sizes must not be negative");
  return write_output_shape(call, no_error, result);
}

}  // namespace

// Whether the number and the types of the operands are valid. The inputs are in this order: the probabilities of a
// categorical distribution, a tensor or a list with the sizes of the output, the parameters of the distribution, and
// the seed. The last two are either both inputs, or both stored in `params`.
static bool is_valid_operation(const random_op_params& params, const Operands& operands) {
  const auto kind = static_cast<random_distribution>(params.distribution);
  const bool is_categorical = kind == random_distribution::categorical;
  if (kind > random_distribution::bernoulli || params.is_shaped_like > 1 || params.has_seed_input > 1) return false;
  if (operands.output().rank > max_rank) return false;

  const size_t input_count = operands.input_count();
  size_t min_input_count = 0;
  if (is_categorical) ++min_input_count;         // the probabilities
  if (params.is_shaped_like) ++min_input_count;
  if (params.has_seed_input) min_input_count += count_distribution_parameters(kind) + 1;
  const size_t max_input_count = min_input_count + 1;   // one more input can have the sizes of the output
  if (input_count < min_input_count || input_count > max_input_count) return false;
  if (params.has_seed_input && operands.type_of(operands.input(input_count - 1)) != VELTDataTypeInt32) return false;
  if (!is_categorical) return true;
  return operands.output().rank > 0 && params.size() >= 0 && operands.input().rank == operands.output().rank &&
         operands.type_of(operands.input()) == operands.type_of(operands.output());
}

// --- Sampling with Gumbel noise ------------------------------------------------------------------------------------

namespace {

// Returns the cache for Gumbel noise of an operation. Returns an empty cache if the context has no persistent memory
// for it.
gumbel_noise_buffer get_noise_buffer(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  const uint64_t size = op_params<gumbelmax_params>(context, op).buffer_size;
  const uint64_t offset = op.persistent_offset;
  const uint64_t memory_size = context.persistent_memory_size;
  if (!context.persistent_memory || offset % sizeof(uint64_t) != 0) return {};
  const bool exceeds_memory = offset > memory_size || gumbel_memory_bytes(size) > memory_size - offset;
  if (exceeds_memory) return {};
  auto* const values = reinterpret_cast<float*>(get_op_persistent_memory(context, op));
  return {.values = values, .filled_count = reinterpret_cast<uint64_t*>(values + size), .size = size};
}

int reset_gumbelmax_state(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  const gumbel_noise_buffer noise = get_noise_buffer(context, op);
  if (!noise.filled_count) return -1;
  *noise.filled_count = 0;
  return 0;
}

int execute_gumbelmax_op(const OpCall& call) {
  const auto& params = op_params<gumbelmax_params>(call);
  auto* const out = static_cast<float*>(call.data(0));
  const auto* const in = static_cast<const float*>(call.data(1));
  if (!out || !in) return -1;
  gumbel_max_rows(out, params.samples, in, params.count, get_noise_buffer(call.context, call.op), params.alpha,
                  params.beta);
  return 0;
}

}  // namespace

// The input has the logits of `count` classes, and the output has `samples` elements. The noise for them is cached in a
// buffer.
static bool is_valid_operation(const gumbelmax_params& params, const Operands& operands) {
  const auto has_elements = [&](const IR::SerializedTensor& tensor, uint64_t count) {
    if (!operands.is_static(tensor) || tensor.rank > max_rank) return false;
    const view shape = make_tensor_shape_view(operands.graph, tensor);
    return shape.data_type == VELTDataTypeFloat32 && is_packed(shape) && checked_element_count(shape) == count;
  };
  // The kernel reads blocks of 16 noise values from the buffer.
  constexpr uint64_t min_buffer_size = 16, max_buffer_size = 1u << 30;
  const bool is_valid_buffer_size = std::has_single_bit(params.buffer_size) && params.buffer_size >= min_buffer_size &&
                                    params.buffer_size <= max_buffer_size;
  return is_valid_buffer_size && params.count <= std::numeric_limits<uint32_t>::max() &&
         has_elements(operands.output(), params.samples) && has_elements(operands.input(), params.count);
}

namespace {

constexpr KernelInfo with_state(KernelInfo row, int (*reset)(const GraphInternal&, const IR::SerializedOperationV3&)) {
  row.reset_state = reset;
  return row;
}

constexpr KernelInfo rows[] = {
    with_state(kernel<gumbelmax_params>(named<KERNEL_GUMBELMAX>, {.min_inputs = 1}, execute_gumbelmax_op),
               reset_gumbelmax_state),
    kernel<random_op_params>(named<KERNEL_RANDOM>, {.min_inputs = 0}, execute_random_op, deduce_random_shape)};

}  // namespace

extern const std::span<const KernelInfo> random_kernel_table = rows;

}  // namespace velt
