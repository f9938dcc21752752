// Executes einsum operations and dot products in graphs, deduces their shapes, and checks their serialized parameters.
#include "graph/runtime/shape_routines.h"
#include "kernels/conversion/conversion.h"
#include "ops/matmul/product.h"
#include "qef/shape_rules_layers.h"

#include <algorithm>
#include <cstring>

namespace velt {
namespace {

// --- Einsum ---

size_t einsum_input_count(size_t op_input_count) { return std::min<size_t>(op_input_count, 2); }

std::string make_equation(const velt_graph_einsum_params& params, size_t input_count) {
  return std::string(params.input0) + (input_count == 2 ? "," : "") + params.input1 + "->" + params.output;
}

// The sizes and strides of a subscript letter of an einsum, in the output (index 0) and in both inputs (1 and 2).
struct subscript_letter {
  bool is_in_operand[3] = {}, is_iterated = false;
  size_t size[3] = {};
  ptrdiff_t stride[3] = {};
};

// Returns the number of iterations over a subscript letter, or nullopt if the operands have different sizes. An input
// of size 1 is broadcast: its stride becomes 0. This requires that the letter occurs in the output and in both inputs.
std::optional<size_t> broadcast_to_loop_size(subscript_letter& letter) {
  const size_t loop_size = letter.is_in_operand[0]   ? letter.size[0]
                           : letter.is_in_operand[1] ? letter.size[1]
                                                     : letter.size[2];
  const bool can_broadcast = letter.is_in_operand[0] && letter.is_in_operand[1] && letter.is_in_operand[2] &&
                             (letter.size[1] == loop_size || letter.size[2] == loop_size);
  for (size_t operand = 1; operand < 3; ++operand) {
    if (!letter.is_in_operand[operand] || letter.size[operand] == loop_size) continue;
    if (!can_broadcast || letter.size[operand] != 1) return std::nullopt;
    letter.stride[operand] = 0;
  }
  return loop_size;
}

// Returns the loops of an einsum, or nullopt if the operand sizes don't match the equation. `operands` are the output
// and both inputs.
std::optional<contraction_params> plan_einsum(const velt_graph_einsum_params& params, const view (&operands)[3]) {
  const std::string_view subscripts[] = {params.output, params.input0, params.input1};
  std::array<subscript_letter, 26> letters;
  const auto letter_of = [&](char c) -> subscript_letter& { return letters[static_cast<size_t>(c - 'a')]; };
  for (size_t operand = 0; operand < 3; ++operand)
    for (size_t i = 0; i < subscripts[operand].size(); ++i) {
      subscript_letter& letter = letter_of(subscripts[operand][i]);
      if (letter.is_in_operand[operand] && letter.size[operand] != operands[operand].size[i]) return std::nullopt;
      letter.is_in_operand[operand] = true;
      letter.size[operand] = operands[operand].size[i];
      letter.stride[operand] += operands[operand].stride[i];  // a repeated letter iterates over a diagonal
    }

  contraction_params contraction;
  contraction.out_type = operands[0].data_type, contraction.a_type = operands[1].data_type,
  contraction.b_type = operands[2].data_type;
  for (size_t i = subscripts[0].size(); i-- > 0;) {
    subscript_letter& letter = letter_of(subscripts[0][i]);
    const std::optional<size_t> loop_size = broadcast_to_loop_size(letter);
    if (!loop_size) return std::nullopt;
    contraction.output_nest.add_dimension(*loop_size, {letter.stride[0], letter.stride[1], letter.stride[2]});
    letter.is_iterated = true;
  }
  const auto add_summed_letters = [&](std::string_view subscript, bool only_shared_with_input1) {
    for (const char c : subscript) {
      subscript_letter& letter = letter_of(c);
      if (letter.is_iterated || (only_shared_with_input1 && !letter.is_in_operand[2])) continue;
      const std::optional<size_t> loop_size = broadcast_to_loop_size(letter);
      if (!loop_size) return false;
      contraction.sum_nest.add_dimension(*loop_size, {letter.stride[1], letter.stride[2]});
      letter.is_iterated = true;
    }
    return true;
  };
  const bool are_sizes_valid = add_summed_letters(subscripts[1], true) && add_summed_letters(subscripts[2], false) &&
                               add_summed_letters(subscripts[1], false);
  return are_sizes_valid ? std::optional(contraction) : std::nullopt;
}

// Whether a sum has at most as many terms as there are pairs of input elements. With strides of 0, it could have far
// more, and a few bytes of data could cause sums that take years.
bool has_bounded_cost(const contraction_params& params, const view& a, const view& b) {
  std::optional<size_t> term_count = 1;
  for (size_t k = 0; k < params.sum_nest.rank; ++k) {
    if (params.sum_nest.size[k] == 0) return true;
    if (term_count) term_count = checked_mul(*term_count, params.sum_nest.size[k]);
  }
  const auto element_pair_count =
      checked_mul(spanned_elements(a).value_or(SIZE_MAX), spanned_elements(b).value_or(SIZE_MAX));
  return term_count && (!element_pair_count || *term_count <= *element_pair_count);
}

int execute_einsum_op(const OpCall& call) {
  const auto& einsum_record = op_params<velt_graph_einsum_params>(call);
  static constexpr float one = 1;                      // the second operand of an einsum with a single input
  view operands[3];
  operands[2].data = const_cast<float*>(&one);
  operands[2].data_type = VELTDataTypeFloat32;
  if (einsum_input_count(call.input_count()) == 1 ? !load_operands(call, {&operands[0], &operands[1]})
                                                  : !load_operands(call, {&operands[0], &operands[1], &operands[2]}))
    return -1;
  for (const view& v : operands)
    if (v.data_type != VELTDataTypeFloat16 && v.data_type != VELTDataTypeFloat32)
      return call.fail(unsupported, "Einsum does not support the specified data type");
  const std::optional<contraction_params> params = plan_einsum(einsum_record, operands);
  if (!params) return call.fail(error, "einsum op detected incompatible tensor shapes");
  if (params->output_nest.run_count() == 0) return 0;
  if (!has_bounded_cost(*params, operands[1], operands[2])) return -1;
  return contract_or_multiply(*params, operands[0].data, operands[1].data, operands[2].data,
                              einsum_record.single_thread ? 1 : 0);
}

int deduce_einsum_shape(const ShapeCall& call) {
  const size_t input_count = einsum_input_count(call.op.input_count);
  QEF::shape shapes[2], result;
  for (size_t i = 0; i < input_count; ++i) shapes[i] = input_sizes(call, i);
  const std::string error_text = QEF::shape_rules::einsum(
      {shapes, input_count}, make_equation(op_params<velt_graph_einsum_params>(call), input_count), result);
  return write_output_shape(call, error_text, result);
}

// --- Dot product ---

int execute_dot_product_op(const OpCall& call) {
  view out, x, y;
  if (!load_operands(call, {&out, &x, &y})) return -1;
  if (x.size[0] != y.size[0] || element_count(out) != 1)
    return call.fail(error, "dot_product needs two vectors of one length");
  if (x.stride[0] == 1 && y.stride[0] == 1) {
    const float sum = dot_product(x.size[0], x.data_type, x.data, y.data_type, y.data);
    return convert_elements(1, VELTDataTypeFloat32, &sum, out.data_type, out.data);
  }
  contraction_params params;
  params.sum_nest.add_dimension(x.size[0], {x.stride[0], y.stride[0]});
  params.out_type = out.data_type, params.a_type = x.data_type, params.b_type = y.data_type;
  return contract(params, out.data, x.data, y.data, 1);
}

}  // namespace

// --- Records ---

bool is_valid_operation(const velt_graph_einsum_params& params, const Operands& operands) {
  const auto is_valid_subscript = [&](const char (&subscript)[10], const IR::SerializedTensor* operand) {
    const size_t length = strnlen(subscript, sizeof(subscript));
    return length < sizeof(subscript) && length == (operand ? operand->rank : 0) &&
           std::all_of(subscript, subscript + length, [](char c) { return c >= 'a' && c <= 'z'; });
  };
  const size_t input_count = einsum_input_count(operands.input_count());
  if (!is_valid_subscript(params.output, &operands.output()) ||
      !is_valid_subscript(params.input0, &operands.input(0)) ||
      !is_valid_subscript(params.input1, input_count == 2 ? &operands.input(1) : nullptr))
    return false;
  QEF::shape shapes[2], result;
  for (size_t i = 0; i < input_count; ++i)
    shapes[i] = QEF::shape::of(std::span(get_tensor_sizes(operands.graph, operands.input(i)), operands.input(i).rank));
  return QEF::shape_rules::einsum({shapes, input_count}, make_equation(params, input_count), result).empty();
}

bool is_valid_operation(const velt_graph_dot_product_params&, const Operands& operands) {
  return has_float_operands(operands) && operands.input(0).rank == 1 && operands.input(1).rank == 1;
}

namespace {

constexpr KernelInfo einsum_kernel_table[] = {
    kernel<velt_graph_dot_product_params>(named<KERNEL_DOT_PRODUCT_GENERIC>, 1, 2, execute_dot_product_op),
    kernel<velt_graph_einsum_params>(named<KERNEL_EINSUM_ONE_INPUT>, 1, 1, execute_einsum_op, deduce_einsum_shape),
    kernel<velt_graph_einsum_params>(named<KERNEL_EINSUM_TWO_INPUT>, 1, 2, execute_einsum_op, deduce_einsum_shape),
};

}  // namespace

extern const std::span<const KernelInfo> einsum_kernels = einsum_kernel_table;

}  // namespace velt
