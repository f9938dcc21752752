// Einsum and dot products: executors, shapes, and what their records must say.
#include "graph/runtime/shape_routines.h"
#include "kernels/conversion/conversion.h"
#include "ops/matmul/product.h"
#include "qef/shape_rules_layers.h"

#include <algorithm>
#include <cstring>

namespace velt {
namespace {

// --- Einsum ---

size_t value_count(size_t inputs) { return std::min<size_t>(inputs, 2); }

std::string equation_of(const velt_graph_einsum_params& record, size_t values) {
  return std::string(record.input0) + (values == 2 ? "," : "") + record.input1 + "->" + record.output;
}

// How the output, then the values, move along a letter.
struct letter {
  bool is_in[3] = {}, is_taken = false;
  size_t size[3] = {};
  ptrdiff_t stride[3] = {};
};

// The size of a letter's loop: one for all operands, except that values of size 1 are broadcast in a result that both
// have a part in. Nothing when the sizes do not fit.
std::optional<size_t> loop_size(letter& l) {
  const size_t n = l.is_in[0] ? l.size[0] : l.is_in[1] ? l.size[1] : l.size[2];
  const bool can_broadcast = l.is_in[0] && l.is_in[1] && l.is_in[2] && (l.size[1] == n || l.size[2] == n);
  for (size_t v = 1; v < 3; ++v) {
    if (!l.is_in[v] || l.size[v] == n) continue;
    if (!can_broadcast || l.size[v] != 1) return std::nullopt;
    l.stride[v] = 0;
  }
  return n;
}

// Nothing when the sizes of the operands do not fit the equation.
std::optional<contraction_terms> plan_einsum(const velt_graph_einsum_params& record, const view (&operands)[3]) {
  const std::string_view subscripts[] = {record.output, record.input0, record.input1};
  std::array<letter, 26> letters;
  const auto at = [&](char c) -> letter& { return letters[static_cast<size_t>(c - 'a')]; };
  for (size_t v = 0; v < 3; ++v)
    for (size_t i = 0; i < subscripts[v].size(); ++i) {
      letter& l = at(subscripts[v][i]);
      if (l.is_in[v] && l.size[v] != operands[v].size[i]) return std::nullopt;
      l.is_in[v] = true;
      l.size[v] = operands[v].size[i];
      l.stride[v] += operands[v].stride[i];            // a letter that comes twice walks a diagonal
    }

  contraction_terms terms;
  terms.out_type = operands[0].data_type, terms.a_type = operands[1].data_type, terms.b_type = operands[2].data_type;
  for (size_t i = subscripts[0].size(); i-- > 0;) {
    letter& l = at(subscripts[0][i]);
    const std::optional<size_t> n = loop_size(l);
    if (!n) return std::nullopt;
    terms.kept.add(*n, {l.stride[0], l.stride[1], l.stride[2]});
    l.is_taken = true;
  }
  const auto sum_over = [&](std::string_view subscript, bool only_common) {
    for (const char c : subscript) {
      letter& l = at(c);
      if (l.is_taken || (only_common && !l.is_in[2])) continue;
      const std::optional<size_t> n = loop_size(l);
      if (!n) return false;
      terms.summed.add(*n, {l.stride[1], l.stride[2]});
      l.is_taken = true;
    }
    return true;
  };
  const bool fits = sum_over(subscripts[1], true) && sum_over(subscripts[2], false) && sum_over(subscripts[1], false);
  return fits ? std::optional(terms) : std::nullopt;
}

// Whether every pair of the values' elements has a part in a sum once at most. Where strides of 0 let a few bytes stand
// for any number of elements, it could take years.
bool has_end(const contraction_terms& terms, const view& a, const view& b) {
  std::optional<size_t> products = 1;
  for (size_t k = 0; k < terms.summed.rank; ++k) {
    if (terms.summed.size[k] == 0) return true;
    if (products) products = checked_mul(*products, terms.summed.size[k]);
  }
  const auto pairs = checked_mul(spanned_elements(a).value_or(SIZE_MAX), spanned_elements(b).value_or(SIZE_MAX));
  return products && (!pairs || *products <= *pairs);
}

int execute_einsum_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_einsum_params>(call);
  static constexpr float one = 1;                      // a single value is multiplied by it
  view operands[3];
  operands[2].data = const_cast<float*>(&one);
  operands[2].data_type = VELTDataTypeFloat32;
  if (value_count(call.input_count()) == 1 ? !load(call, {&operands[0], &operands[1]})
                                           : !load(call, {&operands[0], &operands[1], &operands[2]}))
    return -1;
  for (const view& v : operands)
    if (v.data_type != VELTDataTypeFloat16 && v.data_type != VELTDataTypeFloat32)
      return call.fail(unsupported, "Einsum does not support the specified data type");
  const std::optional<contraction_terms> terms = plan_einsum(record, operands);
  if (!terms) return call.fail(error, "einsum op detected incompatible tensor shapes");
  if (terms->kept.run_count() == 0) return 0;
  if (!has_end(*terms, operands[1], operands[2])) return -1;
  return multiply_and_sum(*terms, operands[0].data, operands[1].data, operands[2].data, record.single_thread ? 1 : 0);
}

int deduce_einsum_shape(const ShapeCall& call) {
  const size_t values = value_count(call.op.input_count);
  QEF::shape shapes[2], result;
  for (size_t i = 0; i < values; ++i) shapes[i] = input_sizes(call, i);
  const std::string problem = QEF::shape_rules::einsum(
      {shapes, values}, equation_of(op_params<velt_graph_einsum_params>(call), values), result);
  return write_sizes(call, problem, result);
}

// --- Dot product ---

int execute_dot_product_op(const OpCall& call) {
  view out, x, y;
  if (!load(call, {&out, &x, &y})) return -1;
  if (x.size[0] != y.size[0] || element_count(out) != 1)
    return call.fail(error, "dot_product needs two vectors of one length");
  if (x.stride[0] == 1 && y.stride[0] == 1) {
    const float sum = dot_product(x.size[0], x.data_type, x.data, y.data_type, y.data);
    return convert_elements(1, VELTDataTypeFloat32, &sum, out.data_type, out.data);
  }
  contraction_terms terms;
  terms.summed.add(x.size[0], {x.stride[0], y.stride[0]});
  terms.out_type = out.data_type, terms.a_type = x.data_type, terms.b_type = y.data_type;
  return contract(terms, out.data, x.data, y.data, 1);
}

}  // namespace

// --- Records ---

bool verify(const velt_graph_einsum_params& record, const Operands& operands) {
  const auto names = [&](const char (&subscript)[10], const IR::SerializedTensor* tensor) {
    const size_t length = strnlen(subscript, sizeof(subscript));
    return length < sizeof(subscript) && length == (tensor ? tensor->rank : 0) &&
           std::all_of(subscript, subscript + length, [](char c) { return c >= 'a' && c <= 'z'; });
  };
  const size_t values = value_count(operands.input_count());
  if (!names(record.output, &operands.output()) || !names(record.input0, &operands.input(0)) ||
      !names(record.input1, values == 2 ? &operands.input(1) : nullptr))
    return false;
  QEF::shape shapes[2], result;
  for (size_t v = 0; v < values; ++v)
    shapes[v] = QEF::shape::of(std::span(get_tensor_sizes(operands.graph, operands.input(v)), operands.input(v).rank));
  return QEF::shape_rules::einsum({shapes, values}, equation_of(record, values), result).empty();
}

bool verify(const velt_graph_dot_product_params&, const Operands& operands) {
  return all_floating(operands) && operands.input(0).rank == 1 && operands.input(1).rank == 1;
}

namespace {

constexpr KernelRow einsum_rows[] = {
    kernel<velt_graph_dot_product_params>(named<KERNEL_DOT_PRODUCT_GENERIC>, 1, 2, execute_dot_product_op),
    kernel<velt_graph_einsum_params>(named<KERNEL_EINSUM_ONE_INPUT>, 1, 1, execute_einsum_op, deduce_einsum_shape),
    kernel<velt_graph_einsum_params>(named<KERNEL_EINSUM_TWO_INPUT>, 1, 2, execute_einsum_op, deduce_einsum_shape),
};

}  // namespace

extern const std::span<const KernelRow> einsum_kernels = einsum_rows;

}  // namespace velt
