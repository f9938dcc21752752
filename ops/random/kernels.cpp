// Executes the operations of a graph that generate random values, and infers the shapes of their results.
#include "foundation/config.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/random/gumbel.h"
#include "ops/data_movement/arrange.h"
#include "ops/random/generator.h"
#include "ops/random/records.h"
#include "qef/shape_rules.h"

#include <algorithm>
#include <bit>

namespace velt {
namespace {

constexpr size_t count_distribution_parameters(random_distribution kind) {
  return kind == random_distribution::categorical ? 0 : kind == random_distribution::bernoulli ? 1 : 2;
}

int execute_random_op(const OpCall& call) {
  const auto& params = op_params<random_op_params>(call);
  const view out = make_tensor_view(call.context, call.output());
  if (element_count(out) == 0) return 0;
  if (!out.data) return -1;
  const size_t input_count = call.input_count();
  const auto kind = static_cast<random_distribution>(params.distribution);
  int64_t seed = params.seed;
  if (params.has_seed_input && !read_ints(call.context, call.input(input_count - 1), {&seed, 1})) return -1;
  random_stream stream(VELTRandomGeneratorMethodKeystream, static_cast<uint32_t>(seed));
  if (kind == random_distribution::categorical) {
    const view probabilities = make_tensor_view(call.context, call.input());
    const size_t last_dim = out.rank - 1;
    const auto is_dense = [&](const view& v) { return v.size[last_dim] < 2 || v.stride[last_dim] == 1; };
    if (!probabilities.data || probabilities.rank != out.rank ||
        !std::equal(out.size, out.size + last_dim, probabilities.size) || !is_dense(out) || !is_dense(probabilities))
      return -1;
    // `fill_categorical` expects samples and classes in dimension 0
    return fill_categorical(stream, with_reversed_dimensions(out), with_reversed_dimensions(probabilities),
                            params.are_logits(), {});
  }
  float_distribution distribution = {kind, std::bit_cast<float>(params.first), std::bit_cast<float>(params.second),
                                     true};
  if (params.has_seed_input) {
    const size_t parameter_count = count_distribution_parameters(kind);
    for (size_t i = 0; i < parameter_count; ++i) {
      const std::optional<float> value =
          get_tensor_scalar_as_float(call.context, call.input(input_count - 1 - parameter_count + i));
      if (!value) return -1;
      (i == 0 ? distribution.first_parameter : distribution.second_parameter) = *value;
    }
  }
  return fill_floats(stream, out, params.single_thread ? 1 : resolve_thread_count(0), distribution);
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
  const size_t parameter_count = params.has_seed_input ? count_distribution_parameters(kind) + 1 : 0;
  if (call.op.input_count == parameter_count) return 0;
  if (params.is_shaped_like) return write_output_shape(call, {}, input_sizes(call));
  if (!call.are_input_values_known(0)) return mark_sizes_unknown(call);
  int64_t sizes[max_rank];
  const auto output_rank = static_cast<size_t>(call.output().rank);
  if (!call.read_input_ints(0, std::span(sizes).first(output_rank))) return -1;
  QEF::shape result;
  for (size_t k = 0; k < output_rank; ++k)
    if (sizes[k] < 0 || !result.add(sizes[k])) return call.fail(error, "random op: sizes must not be negative");
  return write_output_shape(call, {}, result);
}

}  // namespace

static bool is_valid_operation(const random_op_params& params, const Operands& operands) {
  const auto kind = static_cast<random_distribution>(params.distribution);
  const auto has_type = [&](const IR::SerializedTensor& tensor, VELTDataType type) {
    return operands.type_of(tensor) == type;
  };
  if (kind > random_distribution::bernoulli || params.is_shaped_like > 1 || params.has_seed_input > 1) return false;
  const bool is_categorical = kind == random_distribution::categorical;
  const size_t parameter_count = params.has_seed_input ? count_distribution_parameters(kind) + 1 : 0,
               input_count = operands.input_count(),
               min_input_count = parameter_count + params.is_shaped_like + is_categorical;
  if (input_count < min_input_count || input_count > min_input_count + 1 || operands.output().rank > max_rank)
    return false;
  if (params.has_seed_input && !has_type(operands.input(input_count - 1), VELTDataTypeInt32)) return false;
  return !is_categorical || (operands.output().rank > 0 && params.size() >= 0 &&
                             operands.input().rank == operands.output().rank &&
                             has_type(operands.input(), operands.type_of(operands.output())));
}

// --- Sampling with Gumbel noise ------------------------------------------------------------------------------------

namespace {

// Returns the cache for Gumbel noise of an operation. Returns an empty cache if the context has no persistent memory
// for it.
gumbel_noise_buffer get_noise_buffer(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  const uint64_t size = op_params<gumbelmax_params>(context, op).buffer_size, offset = op.persistent_offset,
                 memory_size = context.persistent_memory_size;
  if (!context.persistent_memory || offset % sizeof(uint64_t) != 0 || offset > memory_size ||
      gumbel_memory_bytes(size) > memory_size - offset)
    return {};
  auto* const values = reinterpret_cast<float*>(get_op_persistent_memory(context, op));
  return {values, reinterpret_cast<uint64_t*>(values + size), size};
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

static bool is_valid_operation(const gumbelmax_params& params, const Operands& operands) {
  const auto has_elements = [&](const IR::SerializedTensor& tensor, uint64_t count) {
    if (!operands.is_static(tensor) || tensor.rank > max_rank) return false;
    const view shape = make_tensor_shape_view(operands.graph, tensor);
    return shape.data_type == VELTDataTypeFloat32 && is_packed(shape) && checked_element_count(shape) == count;
  };
  return std::has_single_bit(params.buffer_size) && params.buffer_size >= 16 && params.buffer_size <= 1u << 30 &&
         params.count <= ~0u && has_elements(operands.output(), params.samples) &&
         has_elements(operands.input(), params.count);
}

namespace {

constexpr KernelInfo with_state(KernelInfo row, int (*reset)(const GraphInternal&, const IR::SerializedOperationV3&)) {
  row.reset_state = reset;
  return row;
}

constexpr KernelInfo rows[] = {
    with_state(kernel<gumbelmax_params>(named<KERNEL_GUMBELMAX>, 1, 1, execute_gumbelmax_op), reset_gumbelmax_state),
    kernel<random_op_params>(named<KERNEL_RANDOM>, 1, 0, execute_random_op, deduce_random_shape)};

}  // namespace

extern const std::span<const KernelInfo> random_kernel_table = rows;

}  // namespace velt
