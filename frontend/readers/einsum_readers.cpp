// Converts the operator `einsum` to the compiler's operations. Equations that are permutations, linear layers or matrix
// products become operations of these kinds, which are faster than general tensor contractions.
#include "foundation/target.h"
#include "frontend/readers/readers.h"
#include "graph/compiler/rewrite.h"
#include "ops/data_movement/permute_op.h"
#include "ops/data_movement/reshape_op.h"
#include "ops/matmul/einsum_op.h"
#include "ops/matmul/matmul_op.h"
#include "ops/matmul/strided_matmul_op.h"

#include <algorithm>
#include <optional>

namespace velt::graph_compiler {
namespace {

using std::string_view;

struct einsum_equation {
  string_view a, b, out;

  explicit einsum_equation(string_view text) {
    const size_t arrow = std::min(text.find("->"), text.size()), comma = std::min(text.find(','), arrow);
    a = text.substr(0, comma);
    b = comma < arrow ? text.substr(comma + 1, arrow - comma - 1) : string_view();
    out = text.substr(std::min(arrow + 2, text.size()));
  }
};

int64_t letter_position(char letter, string_view subscript) {
  return static_cast<int64_t>(subscript.find(letter));
}  // -1 if the letter isn't in the subscript
bool contains_letter(string_view subscript, char letter) { return subscript.find(letter) != string_view::npos; }

bool has_repeated_letters(string_view subscript) {
  return std::ranges::any_of(subscript, [&](char c) { return subscript.find(c) != subscript.rfind(c); });
}

// Returns the axis permutation that converts `source_order` to `target_order`. Returns nullopt unless both contain the
// same letters, each once.
std::optional<std::vector<int64_t>> find_permutation(string_view source_order, string_view target_order) {
  if (source_order.size() != target_order.size() || has_repeated_letters(source_order) ||
      has_repeated_letters(target_order))
    return std::nullopt;
  std::vector<int64_t> permutation;
  for (const char letter : target_order) permutation.push_back(letter_position(letter, source_order));
  return std::ranges::count(permutation, -1) ? std::nullopt : std::optional(permutation);
}

struct matrix_product {
  product_dims dims;
  bool swaps_operands;                   // the second operand of the equation is the left matrix
};

// Returns the dimensions of a batched matrix product, or nullopt if the equation isn't one. Each letter must be in both
// operands and the result, except three: the letters of the rows, of the columns and of the summed dimension. The last
// letter of each operand and of the result must be one of these three.
std::optional<matrix_product> match_matrix_product(const einsum_equation& equation) {
  const size_t rank = equation.out.size();
  if (rank < 2 || equation.a.size() != rank || equation.b.size() != rank || has_repeated_letters(equation.a) ||
      has_repeated_letters(equation.b))
    return std::nullopt;
  const auto is_batch = [&](char c) {
    return contains_letter(equation.a, c) && contains_letter(equation.b, c) && contains_letter(equation.out, c);
  };
  matrix_product product{};
  string_view left = equation.a, right = equation.b;
  std::string row_and_column_letters;    // letter of the row, then of the column
  for (const char letter : equation.out)
    if (!is_batch(letter)) row_and_column_letters += letter;
  if (row_and_column_letters.size() != 2 || is_batch(equation.out.back()) || is_batch(left.back()) ||
      is_batch(right.back()))
    return std::nullopt;
  product.swaps_operands = !contains_letter(left, row_and_column_letters[0]);
  if (product.swaps_operands) std::swap(left, right);
  const auto summed_letter = std::ranges::find_if(left, [&](char c) { return !contains_letter(equation.out, c); });
  if (summed_letter == left.end() || !contains_letter(left, row_and_column_letters[0]) ||
      !contains_letter(right, row_and_column_letters[1]) || !contains_letter(right, *summed_letter))
    return std::nullopt;

  product_dims& dims = product.dims;
  dims = {.left_row = letter_position(row_and_column_letters[0], left),
          .left_inner = letter_position(*summed_letter, left),
          .left_batch = {},
          .right_column = letter_position(row_and_column_letters[1], right),
          .right_inner = letter_position(*summed_letter, right),
          .right_batch = {},
          .out_row = letter_position(row_and_column_letters[0], equation.out),
          .out_column = letter_position(row_and_column_letters[1], equation.out),
          .out_batch = {}};
  size_t i = 0;
  for (const char letter : equation.out) {
    if (!is_batch(letter)) continue;
    dims.left_batch[i] = letter_position(letter, left);
    dims.right_batch[i] = letter_position(letter, right);
    dims.out_batch[i++] = letter_position(letter, equation.out);
  }
  return product;
}

// A linear layer: all rows of the first operand are multiplied by one matrix. Rows, columns and the summed length may
// each consist of several dimensions, which are merged.
struct linear_layer_dims {
  size_t row_dim_count, inner_dim_count, column_dim_count;  // number of dimensions that are merged into the rows, the
                                                            // summed dimension and the columns
  bool has_columns_first;                // the matrix is stored as [columns, inner]
};

std::optional<linear_layer_dims> match_linear_layer(const einsum_equation& equation) {
  const auto row_dim_count = size_t(std::ranges::mismatch(equation.a, equation.out).in1 - equation.a.begin());
  const std::string inner_letters(equation.a.substr(row_dim_count)), column_letters(equation.out.substr(row_dim_count));
  const bool has_columns_first = equation.b == column_letters + inner_letters;
  if (row_dim_count == 0 || inner_letters.empty() || column_letters.empty() ||
      (!has_columns_first && equation.b != inner_letters + column_letters) || has_repeated_letters(equation.a) ||
      has_repeated_letters(equation.b) || has_repeated_letters(equation.out))
    return std::nullopt;
  return linear_layer_dims{row_dim_count, inner_letters.size(), column_letters.size(), has_columns_first};
}

// Returns the sizes after merging `count` dimensions, starting with dimension `begin`. Returns nullopt if the runtime
// couldn't deduce the dynamic sizes of a reshape to these sizes.
std::optional<size_list> merge_adjacent_sizes(size_list sizes, size_t begin, size_t count) {
  if (count == 1) return sizes;
  const ptrdiff_t dynamic_count = count_dynamic_sizes(sizes);
  if (dynamic_count > 1 || (dynamic_count == 1 && std::ranges::count(sizes, 0) > 0)) return std::nullopt;
  int64_t size = 1;
  const auto merged_begin = sizes.begin() + ptrdiff_t(begin), merged_end = merged_begin + ptrdiff_t(count);
  for (auto it = merged_begin; it != merged_end; ++it)
    if (*it < 0 || __builtin_mul_overflow(size, *it, &size)) return std::nullopt;
  *merged_begin = size;
  sizes.erase(merged_begin + 1, merged_end);
  return sizes;
}

bool has_leading_batches(const product_dims& dims, size_t rank) {
  for (size_t i = 0; i + 2 < rank; ++i)
    for (const auto& batch_axes : {dims.left_batch, dims.right_batch, dims.out_batch})
      if (batch_axes[i] != static_cast<int64_t>(i)) return false;
  return true;
}

// Adds a reshape between `tensor` and a new tensor with the given sizes, and returns the new tensor. If `is_output`,
// the reshape reads the new tensor and writes `tensor`, otherwise the other way round. Returns `tensor` if the rank
// doesn't change.
template <class Op>
Tensor* add_reshape_if_needed(const OperationParser<Op>& parser, Tensor* tensor, const size_list& sizes,
                              bool is_output) {
  if (sizes.size() == tensor->rank()) return tensor;
  Tensor *reshaped = add_intermediate_tensor(parser.context, *tensor, "reshape(of:" + tensor->name() + ")", sizes),
         *shape = nullptr;
  Tensor *input = is_output ? reshaped : tensor, *output = is_output ? tensor : reshaped;
  if (output->has_dynamic_shape()) {
    std::vector<int32_t> target;
    for (const int64_t size : output->shape) target.push_back(int32_t(std::max<int64_t>(size, -1)));
    shape = parser.context.add_tensor(TensorConstant::make_int32("shape of( " + output->name() + " )", target));
  }
  add_internal_op<op::reshape>(parser.context, *parser.op, "reshape", input, output, shape);
  return reshaped;
}

// The operand tensors and the result tensor of an equation.
struct einsum_operands { Tensor *a, *b, *out; };

// Adds a linear layer as a matrix product. Returns false and adds nothing if its dimensions can't be merged because of
// dynamic sizes.
bool add_linear_layer(OperationParser<op::matmul> matmul, const linear_layer_dims& dims,
                      const einsum_operands& operands) {
  const auto a = merge_adjacent_sizes(operands.a->shape, dims.row_dim_count, dims.inner_dim_count),
             out = merge_adjacent_sizes(operands.out->shape, dims.row_dim_count, dims.column_dim_count);
  const size_t outer_count = dims.has_columns_first ? dims.column_dim_count : dims.inner_dim_count;
  auto b = merge_adjacent_sizes(operands.b->shape, outer_count, operands.b->rank() - outer_count);
  if (b) b = merge_adjacent_sizes(*b, 0, outer_count);
  if (!a || !b || !out) return false;
  matmul->set_input("input0", add_reshape_if_needed(matmul, operands.a, *a, false));
  matmul->set_input("input1", add_reshape_if_needed(matmul, operands.b, *b, false));
  matmul->set_output("output", add_reshape_if_needed(matmul, operands.out, *out, true));
  matmul->transpose_y = dims.has_columns_first;
  return matmul.add_operation_to_block() == 0;
}

// The order of dimensions in which an equation is computed fastest. The result is the same in any order.
struct dimension_order {
  std::string a, b, out;
  size_t merged_inner_count = 1;         // number of trailing summed dimensions that are merged into one
  int64_t min_sum_length = 0;            // for shorter sums, permuting an operand takes longer than it saves
};

// Chooses the fastest order of dimensions, or returns nullopt if the original order should be kept. `sizes` are the
// sizes of the first operand.
// - If no dimension is summed, elements that are contiguous in the result should be contiguous in the operands.
// - Summed dimensions should come last, after the batch dimensions and the rows or columns. Otherwise, each term would
//   be read from another cache line.
// - Among several summed dimensions, the order is reversed: the first one in the operand is the innermost loop.
std::optional<dimension_order> choose_dimension_order(const einsum_equation& equation, const size_list& sizes) {
  std::string batch_letters, row_letters, column_letters, inner_letters;
  for (const char c : equation.out)
    (!contains_letter(equation.b, c)   ? row_letters
     : !contains_letter(equation.a, c) ? column_letters
                                       : batch_letters) += c;
  for (const char c : equation.a)
    if (!contains_letter(equation.out, c)) inner_letters.insert(0, 1, c);
  const bool has_single_operand = equation.b.empty();
  const std::string a_inner_last = batch_letters + row_letters + inner_letters,
                    b_inner_last = has_single_operand ? std::string() : batch_letters + column_letters + inner_letters;
  if (equation.a.empty() || equation.out.empty() || !find_permutation(equation.a, a_inner_last) ||
      !find_permutation(equation.b, b_inner_last))
    return std::nullopt;
  dimension_order order{std::string(equation.a), std::string(equation.b), std::string(equation.out)};
  if (inner_letters.empty()) {
    if (has_single_operand) return order;
    const auto is_strided_in_operand = [&](string_view subscript) {
      return subscript.back() != equation.out.back() && contains_letter(subscript, equation.out.back());
    };
    if (is_strided_in_operand(equation.a) && equation.a.size() == equation.out.size() &&
        equation.b.back() == equation.a.back())
      order.out = equation.a;
    else
      for (std::string* value : {&order.a, &order.b})
        if (is_strided_in_operand(*value))
          std::ranges::sort(*value, {}, [&](char c) { return letter_position(c, equation.out); });
    return order;
  }
  const bool is_matrix_product = !row_letters.empty() && !column_letters.empty(),
             is_dot_product = row_letters.empty() && column_letters.empty();
  const auto needs_permutation = [&](string_view subscript, string_view other_subscript) {
    const char last_letter = subscript.back();
    // elements of the operand with fewer dimensions are reused
    if (!is_matrix_product && subscript.size() < other_subscript.size()) return false;
    if (contains_letter(inner_letters, last_letter)) return last_letter != inner_letters.back();
    return contains_letter(batch_letters, last_letter) &&
           (is_matrix_product || (last_letter != other_subscript.back() &&
                                  !(is_dot_product && contains_letter(inner_letters, other_subscript.back()))));
  };
  const bool permutes_a = needs_permutation(equation.a, equation.b),
             permutes_b = !has_single_operand && needs_permutation(equation.b, equation.a);
  // Operands with this many contiguous rows, such as images, are fast to read without a permutation.
  constexpr int64_t enough_contiguous_rows = 64;
  int64_t contiguous_rows = 1;
  for (size_t i = equation.a.size();
       contiguous_rows < enough_contiguous_rows && i-- > 0 && contains_letter(row_letters, equation.a[i]);)
    contiguous_rows *= std::max<int64_t>(sizes[i], 1);
  const bool merges_inner =
      inner_letters.size() > 1 && (permutes_a || (permutes_b && contiguous_rows < enough_contiguous_rows));
  // Threads can only split the batch if batch dimensions aren't permuted.
  if (merges_inner && is_matrix_product && !batch_letters.empty()) return std::nullopt;
  if (merges_inner) order.merged_inner_count = inner_letters.size();
  if (merges_inner || permutes_a) order.a = a_inner_last;
  if (merges_inner || permutes_b) order.b = b_inner_last;
  if (is_matrix_product && contains_letter(batch_letters, equation.out.back()))
    order.out = batch_letters + row_letters + column_letters;
  if (!is_matrix_product && !is_dot_product) order.min_sum_length = 8;
  return order;
}

size_list permute_sizes(const size_list& sizes, string_view source_order, string_view target_order) {
  size_list permuted_sizes;
  for (const char letter : target_order) permuted_sizes.push_back(sizes[source_order.find(letter)]);
  return permuted_sizes;
}

// Adds a permutation between `tensor` and a new tensor whose dimensions have the order `target_order`, and returns the
// new tensor. If `is_output`, the permutation reads the new tensor and writes `tensor`, otherwise the other way round.
// Returns `tensor` if the order doesn't change.
Tensor* add_permute_if_needed(const OperationParser<op::einsum>& parser, Tensor* tensor, string_view source_order,
                              string_view target_order, bool is_output) {
  if (source_order == target_order) return tensor;
  Tensor* permuted = add_intermediate_tensor(parser.context, *tensor, "permute(of:" + tensor->name() + ")",
                                             permute_sizes(tensor->shape, source_order, target_order));
  if (is_output) std::swap(source_order, target_order), std::swap(tensor, permuted);
  add_internal_op<op::permute>(parser.context, *parser.op, "permute", tensor, permuted).perm =
      *find_permutation(source_order, target_order);
  return is_output ? tensor : permuted;
}

// Permutes the operands and the result of the equation to the chosen order. Changes nothing if dimensions can't be
// merged because of dynamic sizes, or if the permutations would cost more time than they save: for small tensors, for
// short sums, and for fewer than eight results if summed dimensions are merged.
void apply_dimension_order(OperationParser<op::einsum>& parser, const einsum_equation& equation, dimension_order order,
                           const einsum_operands& operands) {
  struct operand_order {
    const char* name;
    Tensor* tensor;
    string_view source_order;
    std::string& target_order;
    size_list sizes;
  };
  operand_order operand_orders[] = {{"input0", operands.a, equation.a, order.a, {}},
                                    {"input1", operands.b, equation.b, order.b, {}}};
  const auto used_operands = std::span(operand_orders).first(equation.b.empty() ? 1 : 2);
  const auto has_fewer_elements = [](const Tensor* tensor, int64_t elements) {
    return !tensor->has_dynamic_shape() && tensor->num_elements() < elements;
  };
  if (order.merged_inner_count > 1 && has_fewer_elements(operands.out, 8)) return;
  constexpr int64_t min_elements = 256;
  bool is_small = has_fewer_elements(operands.out, min_elements);
  for (auto& [name, tensor, source_order, target_order, sizes] : used_operands) {
    const auto merged = merge_adjacent_sizes(permute_sizes(tensor->shape, source_order, target_order),
                                             target_order.size() - order.merged_inner_count, order.merged_inner_count);
    if (!merged || merged->back() == 1) return;
    if (source_order != target_order && merged->back() >= 0 && merged->back() < order.min_sum_length) return;
    sizes = *merged;
    is_small = is_small && has_fewer_elements(tensor, min_elements);
  }
  if (is_small) return;
  for (auto& [name, tensor, source_order, target_order, sizes] : used_operands) {
    parser->set_input(
        name, add_reshape_if_needed(parser, add_permute_if_needed(parser, tensor, source_order, target_order, false),
                                    sizes, false));
    target_order.resize(sizes.size());
  }
  parser->set_output("output", add_permute_if_needed(parser, operands.out, equation.out, order.out, true));
  parser->equation = order.a + (operands.b ? "," : "") + order.b + "->" + order.out;
}

template <class Op>
void bind_product_operands(OperationParser<Op>& parser, const matrix_product& product,
                           const einsum_operands& operands) {
  parser->set_input("input0", product.swaps_operands ? operands.b : operands.a);
  parser->set_input("input1", product.swaps_operands ? operands.a : operands.b);
  parser->set_output("output", operands.out);
}

int parse_einsum(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  return catch_read_failure(context, qef_op, [&] {
    OperationParser<op::einsum> parser(context, qef_op, opsets);
    const size_t count = qef_op.GetArgumentCount("values");
    if (count == 0) parser.fail("Failed to parse values argument");
    if (count > 2) parser.fail("Einsum does not support more than two inputs");
    std::string equation_text = parser.read_constant<std::string>("equation", {});
    std::erase(equation_text, ' ');
    const einsum_equation equation(equation_text);
    for (size_t i = 0; i < count; ++i) parser.read_input("input" + std::to_string(i), "values", i);
    const einsum_operands operands{parser->input("input0"), parser->find_input("input1"),
                                   parser.add_output("output", 0)};

    if (count == 1) {
      if (auto permutation = find_permutation(equation.a, equation.out)) {
        OperationParser<op::permute> permute(context, qef_op, opsets);
        permute->set_input("input", operands.a);
        permute->set_output("output", operands.out);
        permute->perm = std::move(*permutation);
        return permute.add_operation_to_block();
      }
    } else if (const auto layer = match_linear_layer(equation)) {
      if (add_linear_layer({context, qef_op, opsets}, *layer, operands)) return 0;
    } else if (const auto product = match_matrix_product(equation)) {
      if (has_leading_batches(product->dims, equation.out.size())) {
        OperationParser<op::matmul> matmul(context, qef_op, opsets);
        bind_product_operands(matmul, *product, operands);
        matmul->transpose_x = product->dims.left_inner < product->dims.left_row;
        matmul->transpose_y = product->dims.right_column < product->dims.right_inner;
        return matmul.add_operation_to_block();
      }
      OperationParser<op::strided_matmul> strided_matmul(context, qef_op, opsets);
      bind_product_operands(strided_matmul, *product, operands);
      strided_matmul->dims = product->dims;
      return strided_matmul.add_operation_to_block();
    }
    parser->input_count = static_cast<int64_t>(count);
    parser->equation = equation_text;
    // Only change the order of dimensions for this computer: other devices have kernels for the original order.
    const bool targets_host = get_target_hardware(context.get_options().target).is_host;
    if (const auto order = targets_host ? choose_dimension_order(equation, operands.a->shape) : std::nullopt)
      apply_dimension_order(parser, equation, *order, operands);
    return parser.add_operation_to_block();
  });
}

}  // namespace

NamedReaders einsum_readers() { return {{"einsum", parse_einsum}}; }

}  // namespace velt::graph_compiler
