// Executes einsum operations and dot products in graphs, deduces their shapes, and checks their serialized parameters.
#include "graph/runtime/shape_routines.h"
#include "kernels/conversion/conversion.h"
#include "ops/matmul/product.h"
#include "qef/shape_rules_layers.h"

#include <algorithm>
#include <cstring>
#include <ranges>
#include <string>

namespace velt {
namespace {

// --- Einsum ---

size_t einsum_input_count(size_t op_input_count) { return std::min<size_t>(op_input_count, 2); }

std::string make_equation(const velt_graph_einsum_params& params, size_t input_count) {
  std::string equation = params.input0;
  if (input_count == 2) equation += ',';
  return equation + params.input1 + "->" + params.output;
}

// The operands of an einsum. An einsum with a single input has the number 1 as its second input.
enum einsum_tensor : size_t { einsum_out, einsum_a, einsum_b, einsum_tensor_count };

// The sizes and strides of a subscript letter of an einsum, in each operand.
struct subscript_letter {
  bool is_in_operand[einsum_tensor_count] = {};
  bool is_iterated = false;                            // whether there is a loop over the letter already
  size_t size[einsum_tensor_count] = {};
  ptrdiff_t stride[einsum_tensor_count] = {};
};

// Returns the number of iterations over a subscript letter, or nullopt if the operands have different sizes. An input
// of size 1 is broadcast: its stride becomes 0. This requires that the letter occurs in the output and in both inputs.
std::optional<size_t> broadcast_to_loop_size(subscript_letter& letter) {
  const auto& [is_in_out, is_in_a, is_in_b] = letter.is_in_operand;
  size_t loop_size = letter.size[einsum_b];            // the size in the first operand that has the letter
  if (is_in_a) loop_size = letter.size[einsum_a];
  if (is_in_out) loop_size = letter.size[einsum_out];
  const bool is_in_all_operands = is_in_out && is_in_a && is_in_b;
  const bool has_full_size_input = letter.size[einsum_a] == loop_size || letter.size[einsum_b] == loop_size;
  const bool can_broadcast = is_in_all_operands && has_full_size_input;
  for (const einsum_tensor input : {einsum_a, einsum_b}) {
    if (!letter.is_in_operand[input] || letter.size[input] == loop_size) continue;
    if (!can_broadcast || letter.size[input] != 1) return std::nullopt;
    letter.stride[input] = 0;
  }
  return loop_size;
}

// Adds the loops of an einsum to a contraction. Functions return false if the operand sizes don't match the equation.
class einsum_planner {
 public:
  explicit einsum_planner(contraction_params& contraction) : contraction_(contraction) {}

  // Reads the sizes and strides of an operand. Must be called for all operands first.
  bool add_operand(einsum_tensor operand, std::string_view subscript, const view& v) {
    for (size_t i = 0; i < subscript.size(); ++i) {
      subscript_letter& letter = letter_of(subscript[i]);
      if (letter.is_in_operand[operand] && letter.size[operand] != v.size[i]) return false;
      letter.is_in_operand[operand] = true;
      letter.size[operand] = v.size[i];
      letter.stride[operand] += v.stride[i];           // a repeated letter iterates over a diagonal
    }
    return true;
  }

  bool add_output_loops(std::string_view out_subscript) {
    for (const char c : std::views::reverse(out_subscript)) {
      subscript_letter& letter = letter_of(c);
      const std::optional<size_t> loop_size = broadcast_to_loop_size(letter);
      if (!loop_size) return false;
      contraction_.output_nest.add_dimension(
          *loop_size, {letter.stride[einsum_out], letter.stride[einsum_a], letter.stride[einsum_b]});
      letter.is_iterated = true;
    }
    return true;
  }

  // Adds loops over the letters that the output lacks. The order of these loops determines the order of additions:
  // letters that both inputs have come first, then the other ones of b, then those of a.
  bool add_sum_loops(std::string_view a_subscript, std::string_view b_subscript) {
    for (const char c : a_subscript)
      if (letter_of(c).is_in_operand[einsum_b] && !add_sum_loop(letter_of(c))) return false;
    for (const char c : b_subscript)
      if (!add_sum_loop(letter_of(c))) return false;
    for (const char c : a_subscript)
      if (!add_sum_loop(letter_of(c))) return false;
    return true;
  }

 private:
  subscript_letter& letter_of(char c) { return letters_[static_cast<size_t>(c - 'a')]; }

  // Does nothing if there is a loop over the letter already.
  bool add_sum_loop(subscript_letter& letter) {
    if (letter.is_iterated) return true;
    const std::optional<size_t> loop_size = broadcast_to_loop_size(letter);
    if (!loop_size) return false;
    contraction_.sum_nest.add_dimension(*loop_size, {letter.stride[einsum_a], letter.stride[einsum_b]});
    letter.is_iterated = true;
    return true;
  }

  std::array<subscript_letter, 26> letters_;           // from a to z
  contraction_params& contraction_;
};

// Returns the loops of an einsum, or nullopt if the operand sizes don't match the equation.
std::optional<contraction_params> plan_einsum(const velt_graph_einsum_params& params, const view& out, const view& a,
                                              const view& b) {
  contraction_params contraction;
  einsum_planner planner(contraction);
  if (!planner.add_operand(einsum_out, params.output, out)) return std::nullopt;
  if (!planner.add_operand(einsum_a, params.input0, a)) return std::nullopt;
  if (!planner.add_operand(einsum_b, params.input1, b)) return std::nullopt;
  if (!planner.add_output_loops(params.output)) return std::nullopt;
  if (!planner.add_sum_loops(params.input0, params.input1)) return std::nullopt;
  contraction.out_type = out.data_type;
  contraction.a_type = a.data_type;
  contraction.b_type = b.data_type;
  return contraction;
}

// Whether a sum has at most as many terms as there are pairs of input elements. With strides of 0, it could have far
// more, and a few bytes of data could cause sums that take years.
bool has_bounded_cost(const contraction_params& params, const view& a, const view& b) {
  std::optional<size_t> term_count = 1;
  for (size_t k = 0; k < params.sum_nest.rank; ++k) {
    if (params.sum_nest.size[k] == 0) return true;
    term_count = checked_mul(term_count, params.sum_nest.size[k]);
  }
  if (!term_count) return false;
  const size_t a_elements = spanned_elements(a).value_or(SIZE_MAX), b_elements = spanned_elements(b).value_or(SIZE_MAX);
  const std::optional<size_t> pair_count = checked_mul(a_elements, b_elements);
  return !pair_count || *term_count <= *pair_count;
}

// An einsum that is planned for the current sizes of its operands.
struct einsum_plan {
  view out, a, b;
  bool has_results = false;
  planned_contraction contraction;
};

// Plans an einsum for the current sizes of its operands. Returns false if it can't be computed.
bool plan_einsum_op(const OpCall& call, einsum_plan& plan) {
  const auto& record = op_params<velt_graph_einsum_params>(call);
  auto& [out, a, b, has_results, contraction] = plan;
  b.data_type = VELTDataTypeFloat32;                   // of the constant 1; remains if there is only one input
  if (!load_operands(call, {&out, &a, &b})) return false;
  for (const VELTDataType type : {out.data_type, a.data_type, b.data_type}) {
    if (type == VELTDataTypeFloat16 || type == VELTDataTypeFloat32) continue;
    call.fail(unsupported, "Einsum does not support the specified data type");
    return false;
  }
  const std::optional<contraction_params> params = plan_einsum(record, out, a, b);
  if (!params) {
    call.fail(error, "einsum op detected incompatible tensor shapes");
    return false;
  }
  has_results = params->output_nest.run_count() != 0;
  if (!has_results) return true;
  if (!has_bounded_cost(*params, a, b)) return false;
  contraction = planned_contraction(*params, record.single_thread);
  return true;
}

// Computes an einsum with one or two inputs. A single input is multiplied by the constant 1, so that both cases are
// contractions of two operands.
int execute_einsum_op(const OpCall& call) {
  const CachedPlan<einsum_plan> plan(call, [&](einsum_plan& new_plan) { return plan_einsum_op(call, new_plan); });
  if (!plan) return -1;
  if (!plan->has_results) return 0;
  view out = plan->out, a = plan->a, b = plan->b;
  float one = 1;
  b.data = &one;                                       // remains if there is only one input
  if (!load_operand_pointers(call, {&out, &a, &b})) return -1;
  const bool is_single_thread = op_params<velt_graph_einsum_params>(call).single_thread;
  return plan->contraction.compute(out.data, a.data, b.data, thread_limit(is_single_thread));
}

int deduce_einsum_shape(const ShapeCall& call) {
  const size_t input_count = einsum_input_count(call.op.input_count);
  QEF::shape input_shapes[2], out_shape;
  for (size_t i = 0; i < input_count; ++i) input_shapes[i] = input_sizes(call, i);
  const std::string equation = make_equation(op_params<velt_graph_einsum_params>(call), input_count);
  const std::string error_text = QEF::shape_rules::einsum({input_shapes, input_count}, equation, out_shape);
  return write_output_shape(call, error_text, out_shape);
}

// --- Dot product ---

// Computes the dot product of two vectors. Vectors with gaps between their elements are computed by the general
// function for contractions, with a single loop over the summed dimension.
int execute_dot_product_op(const OpCall& call) {
  view out, x, y;
  if (!load_operands(call, {&out, &x, &y})) return -1;
  if (x.size[0] != y.size[0] || element_count(out) != 1)
    return call.fail(error, "dot_product needs two vectors of one length");
  const size_t length = x.size[0];
  const bool are_contiguous = x.stride[0] == 1 && y.stride[0] == 1;
  if (are_contiguous) {
    const float sum = dot_product(length, x.data_type, x.data, y.data_type, y.data);
    return convert_elements(1, VELTDataTypeFloat32, &sum, out.data_type, out.data);
  }
  contraction_params params;
  params.sum_nest.add_dimension(length, {x.stride[0], y.stride[0]});
  params.out_type = out.data_type;
  params.a_type = x.data_type;
  params.b_type = y.data_type;
  constexpr size_t threads = 1;
  return contract(params, out.data, x.data, y.data, threads);
}

}  // namespace

// --- Records ---

namespace {

// Whether a subscript ends with 0, and has a lower-case letter for each dimension of its operand.
bool is_valid_subscript(const char (&subscript)[10], size_t operand_rank) {
  const size_t length = strnlen(subscript, sizeof(subscript));
  if (length == sizeof(subscript) || length != operand_rank) return false;
  return std::all_of(subscript, subscript + length, [](char c) { return c >= 'a' && c <= 'z'; });
}

}  // namespace

// Whether the subscripts in `params`, such as "ij", "jk" and "ik", fit the operands: they must have a letter for each
// dimension, and sizes with the same letter must match. An einsum can have a single input, and `input1` is empty then.
// The shape rule returns an error text, which is empty if the sizes match.
bool is_valid_operation(const velt_graph_einsum_params& params, const Operands& operands) {
  const size_t input_count = einsum_input_count(operands.input_count());
  const size_t second_input_rank = input_count == 2 ? operands.input(1).rank : 0;
  if (!is_valid_subscript(params.output, operands.output().rank) ||
      !is_valid_subscript(params.input0, operands.input(0).rank) ||
      !is_valid_subscript(params.input1, second_input_rank))
    return false;
  QEF::shape input_shapes[2], out_shape;
  for (size_t i = 0; i < input_count; ++i) {
    const IR::SerializedTensor& input = operands.input(i);
    input_shapes[i] = QEF::shape::of(std::span(get_tensor_sizes(operands.graph, input), input.rank));
  }
  return QEF::shape_rules::einsum({input_shapes, input_count}, make_equation(params, input_count), out_shape).empty();
}

bool is_valid_operation(const velt_graph_dot_product_params&, const Operands& operands) {
  return has_float_operands(operands) && operands.input(0).rank == 1 && operands.input(1).rank == 1;
}

namespace {

constexpr KernelInfo einsum_kernel_table[] = {
    kernel<velt_graph_dot_product_params>(named<KERNEL_DOT_PRODUCT_GENERIC>, {.min_inputs = 2}, execute_dot_product_op),
    kernel<velt_graph_einsum_params>(named<KERNEL_EINSUM_ONE_INPUT>, {.min_inputs = 1}, execute_einsum_op,
                                     deduce_einsum_shape),
    kernel<velt_graph_einsum_params>(named<KERNEL_EINSUM_TWO_INPUT>, {.min_inputs = 2}, execute_einsum_op,
                                     deduce_einsum_shape),
};

}  // namespace

extern const std::span<const KernelInfo> einsum_kernels = einsum_kernel_table;

}  // namespace velt
