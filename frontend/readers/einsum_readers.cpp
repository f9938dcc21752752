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

// An equation such as "ab,bc->ac", which has a letter for each dimension of the operands and of the result. `b` is
// empty if the second operand is a scalar, or if there is none.
struct einsum_equation { string_view a, b, out; };

einsum_equation split_equation(string_view text) {
  const size_t arrow = std::min(text.find("->"), text.size());
  const string_view operands = text.substr(0, arrow);
  const string_view out = text.substr(std::min(arrow + 2, text.size()));
  const size_t comma = operands.find(',');
  if (comma == string_view::npos) return {.a = operands, .b = {}, .out = out};
  return {.a = operands.substr(0, comma), .b = operands.substr(comma + 1), .out = out};
}

// Returns the dimension that the letter stands for, or -1 if the letter isn't in the subscript.
int64_t letter_position(char letter, string_view subscript) { return static_cast<int64_t>(subscript.find(letter)); }

bool contains_letter(string_view subscript, char letter) { return subscript.find(letter) != string_view::npos; }

bool has_repeated_letters(string_view subscript) {
  return std::ranges::any_of(subscript, [&](char c) { return subscript.find(c) != subscript.rfind(c); });
}

// Returns the axis permutation that converts `source_order` to `target_order`. Returns nullopt unless both contain the
// same letters, each once.
std::optional<std::vector<int64_t>> find_permutation(string_view source_order, string_view target_order) {
  if (source_order.size() != target_order.size()) return std::nullopt;
  if (has_repeated_letters(source_order) || has_repeated_letters(target_order)) return std::nullopt;
  std::vector<int64_t> permutation;
  for (const char letter : target_order) {
    if (!contains_letter(source_order, letter)) return std::nullopt;
    permutation.push_back(letter_position(letter, source_order));
  }
  return permutation;
}

// The letters of an equation in groups.
struct letter_groups {
  std::string batch;                     // in both operands and the result
  std::string rows, columns;             // in the result, and only in the first or only in the second operand
  std::string inner;                     // summed, so not in the result; in reverse order

  bool is_matrix_product() const { return !rows.empty() && !columns.empty(); }
  bool is_dot_product() const { return rows.empty() && columns.empty(); }
};

letter_groups group_letters(const einsum_equation& equation) {
  letter_groups groups;
  for (const char letter : equation.out) {
    if (!contains_letter(equation.b, letter)) groups.rows += letter;
    else if (!contains_letter(equation.a, letter)) groups.columns += letter;
    else groups.batch += letter;
  }
  for (const char letter : equation.a)
    if (!contains_letter(equation.out, letter)) groups.inner.insert(groups.inner.begin(), letter);
  return groups;
}

// --- Matrix products ---

// The letters of a batched matrix product such as "bij,bjk->bik".
struct product_letters {
  char row, column, inner;               // of the result's rows and columns, and of the summed dimension
  std::string batch;                     // all others, which are in both operands and the result
  bool swaps_operands;                   // the second operand of the equation is the left matrix
};

// Returns the letters of a batched matrix product, or nullopt if the einsum equation isn't one. Each letter is a
// dimension. In "bij,bjk->bik", the result has a dimension that only the first operand has (i), and one that only the
// second operand has (k). Both operands have a dimension that is summed (j). All others are batch dimensions (b), which
// must not come last.
std::optional<product_letters> match_matrix_product(const einsum_equation& equation) {
  const auto& [a, b, out] = equation;
  if (a.size() != out.size() || b.size() != out.size()) return std::nullopt;
  if (has_repeated_letters(a) || has_repeated_letters(b)) return std::nullopt;
  const letter_groups letters = group_letters(equation);
  if (letters.rows.size() != 1 || letters.columns.size() != 1 || letters.inner.size() != 1) return std::nullopt;
  const char letter_of_a = letters.rows[0];
  const char letter_of_b = letters.columns[0];
  const char inner = letters.inner[0];
  if (!contains_letter(b, inner)) return std::nullopt;
  for (const string_view subscript : {a, b, out})
    if (contains_letter(letters.batch, subscript.back())) return std::nullopt;

  // In "bij,bjk->bki", the rows of the result are those of the second operand, which is then the left matrix.
  const bool swaps_operands = letter_position(letter_of_b, out) < letter_position(letter_of_a, out);
  return product_letters{.row = swaps_operands ? letter_of_b : letter_of_a,
                         .column = swaps_operands ? letter_of_a : letter_of_b,
                         .inner = inner,
                         .batch = letters.batch,
                         .swaps_operands = swaps_operands};
}

// Returns which dimension of the operands and of the result each letter of an einsum equation stands for. For
// "bij,bjk->bik", the row i is dimension 1 of the left operand. If the second operand of the equation has the rows of
// the result, it is the left one.
product_dims find_product_dims(const einsum_equation& equation, const product_letters& letters) {
  const string_view left = letters.swaps_operands ? equation.b : equation.a;
  const string_view right = letters.swaps_operands ? equation.a : equation.b;
  product_dims dims = {.left_row = letter_position(letters.row, left),
                       .left_inner = letter_position(letters.inner, left),
                       .left_batch = {},
                       .right_column = letter_position(letters.column, right),
                       .right_inner = letter_position(letters.inner, right),
                       .right_batch = {},
                       .out_row = letter_position(letters.row, equation.out),
                       .out_column = letter_position(letters.column, equation.out),
                       .out_batch = {}};
  for (size_t i = 0; i < letters.batch.size(); ++i) {
    dims.left_batch[i] = letter_position(letters.batch[i], left);
    dims.right_batch[i] = letter_position(letters.batch[i], right);
    dims.out_batch[i] = letter_position(letters.batch[i], equation.out);
  }
  return dims;
}

// Whether the batch dimensions of both operands and of the result come first, in the same order.
bool has_leading_batches(const product_dims& dims, size_t batch_count) {
  for (size_t i = 0; i < batch_count; ++i) {
    const auto expected_axis = static_cast<int64_t>(i);
    if (dims.left_batch[i] != expected_axis || dims.right_batch[i] != expected_axis ||
        dims.out_batch[i] != expected_axis)
      return false;
  }
  return true;
}

// The operand tensors and the result tensor of an equation. `b` is null if there is only one operand.
struct einsum_operands { Tensor *a, *b, *out; };

template <class Op>
void bind_product_operands(OperationParser<Op>& parser, const einsum_operands& operands, bool swaps_operands) {
  parser->set_input("input0", swaps_operands ? operands.b : operands.a);
  parser->set_input("input1", swaps_operands ? operands.a : operands.b);
  parser->set_output("output", operands.out);
}

// Adds an operation that computes an einsum equation that is a matrix product, such as "bij,bjk->bik". The operation
// `matmul` is used if the batch dimensions come first in all tensors. Otherwise, `strided_matmul` computes the product.
// `letters` tells which letters of the equation are rows, columns, batch dimensions and summed (`inner`).
void add_matrix_product(const OperationParser<op::einsum>& parser, const einsum_equation& equation,
                        const product_letters& letters, const einsum_operands& operands) {
  const product_dims dims = find_product_dims(equation, letters);
  if (has_leading_batches(dims, letters.batch.size())) {
    OperationParser<op::matmul> matmul(parser.context, parser.qef_op, parser.opsets);
    bind_product_operands(matmul, operands, letters.swaps_operands);
    // Without these flags, the matrices are [row, inner] and [inner, column].
    matmul->transpose_x = dims.left_inner < dims.left_row;
    matmul->transpose_y = dims.right_column < dims.right_inner;
    return matmul.add_operation_to_block();
  }
  OperationParser<op::strided_matmul> matmul(parser.context, parser.qef_op, parser.opsets);
  bind_product_operands(matmul, operands, letters.swaps_operands);
  matmul->dims = dims;
  matmul.add_operation_to_block();
}

// --- Reshapes and permutations ---

// Returns the sizes after merging `count` dimensions, starting with dimension `begin`. Returns nullopt if the runtime
// couldn't deduce the dynamic sizes of a reshape to these sizes.
std::optional<size_list> merge_adjacent_sizes(size_list sizes, size_t begin, size_t count) {
  if (count == 1) return sizes;
  const ptrdiff_t dynamic_count = count_dynamic_sizes(sizes);
  const bool is_empty = std::ranges::count(sizes, 0) > 0;
  if (dynamic_count > 1 || (dynamic_count == 1 && is_empty)) return std::nullopt;
  const int64_t merged_size = multiply_sizes(std::span(sizes).subspan(begin, count));
  if (merged_size == unknown_size) return std::nullopt;
  const auto merged_begin = sizes.begin() + ptrdiff_t(begin);
  *merged_begin = merged_size;
  sizes.erase(merged_begin + 1, merged_begin + ptrdiff_t(count));
  return sizes;
}

// Adds a reshape from `input` to `output`. If sizes of the output are dynamic, a constant states them, with -1 for the
// size that the runtime deduces.
void add_reshape(ParserSubgraphContext& context, const Operation& origin, Tensor* input, Tensor* output) {
  Tensor* target_shape = nullptr;
  if (output->has_dynamic_shape()) {
    std::vector<int32_t> sizes;
    for (const int64_t size : output->shape) sizes.push_back(int32_t(std::max<int64_t>(size, -1)));
    target_shape = context.add_tensor(TensorConstant::make_int32("shape of( " + output->name() + " )", sizes));
  }
  add_internal_op<op::reshape>(context, origin, "reshape", input, output, target_shape);
}

Tensor* add_reshaped_tensor(ParserSubgraphContext& context, const Tensor& tensor, const size_list& sizes) {
  return add_intermediate_tensor(context, tensor, "reshape(of:" + tensor.name() + ")", sizes);
}

// Reshapes an operand, and returns the new tensor. Returns the operand itself if its rank doesn't change.
template <class Op>
Tensor* reshape_operand_if_needed(const OperationParser<Op>& parser, Tensor* operand, const size_list& sizes) {
  if (sizes.size() == operand->rank()) return operand;
  Tensor* reshaped = add_reshaped_tensor(parser.context, *operand, sizes);
  add_reshape(parser.context, *parser.op, operand, reshaped);
  return reshaped;
}

// Returns a new tensor with the given sizes, which is reshaped to `result`. Returns `result` itself if its rank doesn't
// change.
template <class Op>
Tensor* reshape_result_if_needed(const OperationParser<Op>& parser, Tensor* result, const size_list& sizes) {
  if (sizes.size() == result->rank()) return result;
  Tensor* unshaped_result = add_reshaped_tensor(parser.context, *result, sizes);
  add_reshape(parser.context, *parser.op, unshaped_result, result);
  return unshaped_result;
}

// --- Linear layers ---

// A linear layer: all rows of the first operand are multiplied by one matrix. Rows, columns and the summed length may
// each consist of several dimensions, which are merged.
struct linear_layer_dims {
  size_t row_dim_count, inner_dim_count, column_dim_count;  // number of dimensions that are merged into the rows, the
                                                            // summed dimension and the columns
  bool has_columns_first;                // the matrix is stored as [columns, inner]
};

// Returns the dimensions of a linear layer, or nullopt if the einsum equation isn't one. An example is "rsi,ic->rsc",
// with rows r and s, a summed dimension i and columns c. The first operand and the result begin with the letters of the
// rows.
std::optional<linear_layer_dims> match_linear_layer(const einsum_equation& equation) {
  const auto& [a, b, out] = equation;
  const auto row_dim_count = size_t(std::ranges::mismatch(a, out).in1 - a.begin());
  const std::string inner_letters(a.substr(row_dim_count));
  const std::string column_letters(out.substr(row_dim_count));
  if (row_dim_count == 0 || inner_letters.empty() || column_letters.empty()) return std::nullopt;
  const bool has_columns_first = b == column_letters + inner_letters;
  const bool has_inner_first = b == inner_letters + column_letters;
  if (!has_columns_first && !has_inner_first) return std::nullopt;
  if (has_repeated_letters(a) || has_repeated_letters(b) || has_repeated_letters(out)) return std::nullopt;
  return linear_layer_dims{.row_dim_count = row_dim_count,
                           .inner_dim_count = inner_letters.size(),
                           .column_dim_count = column_letters.size(),
                           .has_columns_first = has_columns_first};
}

// Adds a linear layer, which is an einsum equation such as "rsi,ic->rsc", as a matrix product. For this, the dimensions
// of the columns are merged into a single one, and so are the summed ones. Returns false and adds nothing if they can't
// be merged because of dynamic sizes.
bool try_add_linear_layer(OperationParser<op::matmul> matmul, const linear_layer_dims& dims,
                          const einsum_operands& operands) {
  const auto a = merge_adjacent_sizes(operands.a->shape, dims.row_dim_count, dims.inner_dim_count);
  const auto out = merge_adjacent_sizes(operands.out->shape, dims.row_dim_count, dims.column_dim_count);
  // The matrix has two groups of dimensions: those of the columns and the summed ones. The second group is merged
  // first, so that its position doesn't change. `matmul` supports several dimensions of rows, so these aren't merged.
  const size_t first_group_rank = dims.has_columns_first ? dims.column_dim_count : dims.inner_dim_count;
  const size_t second_group_rank = operands.b->rank() - first_group_rank;
  auto b = merge_adjacent_sizes(operands.b->shape, first_group_rank, second_group_rank);
  if (b) b = merge_adjacent_sizes(*b, 0, first_group_rank);
  if (!a || !b || !out) return false;
  matmul->set_input("input0", reshape_operand_if_needed(matmul, operands.a, *a));
  matmul->set_input("input1", reshape_operand_if_needed(matmul, operands.b, *b));
  matmul->set_output("output", reshape_result_if_needed(matmul, operands.out, *out));
  matmul->transpose_y = dims.has_columns_first;
  matmul.add_operation_to_block();
  return true;
}

// --- Order of dimensions of other contractions ---

// The order of dimensions in which an equation is computed fastest. The result is the same in any order. Operands are
// permuted to the orders `a` and `b` before the computation. Its result has the order `out`, and is then permuted to
// the order in the model.
struct dimension_order {
  std::string a, b, out;
  std::string merged_inner = "";         // adjacent summed dimensions in `a` and `b` that are merged into one
  bool may_split_sums = false;           // whether merging would change the results, see `may_split_sums`
  int64_t min_sum_length = 0;            // for shorter sums, permuting an operand takes longer than it saves
};

dimension_order original_order(const einsum_equation& equation) {
  return {.a = std::string(equation.a), .b = std::string(equation.b), .out = std::string(equation.out)};
}

// Chooses the order of dimensions in which an einsum equation is computed, if no dimension is summed. Each letter is a
// dimension. Elements that are contiguous in the result should be contiguous in the operands, too. There are two ways:
// - The result is permuted after the computation: "ab,b->ba" is computed as "ab,b->ab".
// - Operands are permuted before the computation: "ab,a->ba" is computed as "ba,a->ba".
dimension_order choose_order_without_sum(const einsum_equation& equation) {
  dimension_order order = original_order(equation);
  const auto& [a, b, out] = equation;
  if (b.empty()) return order;
  const char contiguous_letter = out.back();
  const auto is_strided_in = [&](string_view subscript) {
    return contains_letter(subscript, contiguous_letter) && subscript.back() != contiguous_letter;
  };
  // If the same dimension is contiguous in both operands, permuting only the result is sufficient. The result is then
  // computed in the order of the first operand. So this operand must have all dimensions of the result.
  const bool has_result_same_letters = a.size() == out.size();
  if (is_strided_in(a) && has_result_same_letters && a.back() == b.back()) {
    order.out = a;
    return order;
  }
  for (std::string* operand : {&order.a, &order.b}) {  // strided operands get the order of the result
    if (!is_strided_in(*operand)) continue;
    std::ranges::sort(*operand, {}, [&](char letter) { return letter_position(letter, out); });
  }
  return order;
}

// Whether the last dimensions of the operand are rows, with so many elements that the operand is fast to read without a
// permutation. Images are an example.
bool has_many_contiguous_rows(string_view subscript, string_view row_letters, const size_list& sizes) {
  constexpr int64_t enough_contiguous_rows = 64;
  int64_t contiguous_rows = 1;
  for (size_t i = subscript.size(); i-- > 0;) {
    if (!contains_letter(row_letters, subscript[i])) return false;
    contiguous_rows *= std::max<int64_t>(sizes[i], 1);
    if (contiguous_rows >= enough_contiguous_rows) return true;
  }
  return false;
}

// Whether an operand of an einsum equation is slow to read as it is, because of its last dimension. `subscript` has a
// letter for each dimension of the operand. Some dimensions are summed (`letters.inner`). Usually, the operand is fast
// to read if its last dimension is one of these:
// - the summed dimension of the innermost loop
// - a row or a column, because adjacent results then read adjacent elements
// - a batch dimension that is also the last one of the other operand, except in matrix products
bool needs_permutation(string_view subscript, string_view other_subscript, const letter_groups& letters) {
  // If an operand has fewer dimensions than the other one, its elements are reused, and then come from the caches.
  const bool is_reused = subscript.size() < other_subscript.size();
  if (is_reused && !letters.is_matrix_product()) return false;
  const char last_letter = subscript.back();
  const char innermost_letter = letters.inner.back();  // the summed letter that comes first in the equation
  const bool has_summed_last = contains_letter(letters.inner, last_letter);
  if (has_summed_last) return last_letter != innermost_letter;
  const bool has_row_or_column_last = !contains_letter(letters.batch, last_letter);
  if (has_row_or_column_last) return false;

  // The last dimension is a batch dimension, which must come first in matrix products.
  if (letters.is_matrix_product()) return true;
  // In a dot product, it is sufficient that one operand has a summed dimension last.
  const char other_last_letter = other_subscript.back();
  if (letters.is_dot_product() && contains_letter(letters.inner, other_last_letter)) return false;
  const bool has_same_batch_last = last_letter == other_last_letter;
  return !has_same_batch_last;
}

// Returns the sizes of the dimensions `letters`, in this order. `subscript` has the letters of all `sizes`.
size_list select_sizes(const size_list& sizes, string_view subscript, string_view letters) {
  size_list selected_sizes;
  for (const char letter : letters) selected_sizes.push_back(sizes[subscript.find(letter)]);
  return selected_sizes;
}

// Returns how many terms each sum has, or `unknown_size`. `a_sizes` are the sizes of the first operand.
int64_t count_terms(const einsum_equation& equation, const letter_groups& letters, const size_list& a_sizes) {
  return multiply_sizes(select_sizes(a_sizes, equation.a, letters.inner));
}

// Whether sums may have 2^16 terms or more. Such sums are split, and where depends on the order of dimensions. So this
// order must stay the same.
bool may_split_sums(int64_t term_count) { return term_count == unknown_size || term_count >= 1 << 16; }

// Whether the summed dimensions should be merged into one, which needs the same order of them in both operands. So this
// is only worth it if an operand is permuted anyway, unless the first operand would then only be permuted for this
// purpose, but is fast to read as it is. `a_sizes` are the sizes of the first operand.
bool should_merge_sums(const einsum_equation& equation, const letter_groups& letters, bool permutes_a, bool permutes_b,
                       const size_list& a_sizes) {
  if (letters.inner.size() == 1) return false;
  return permutes_a || (permutes_b && !has_many_contiguous_rows(equation.a, letters.rows, a_sizes));
}

// Chooses the order of dimensions in which an einsum equation is computed, if dimensions are summed. Each letter of the
// equation is a dimension. `letters` has them in groups: batch dimensions, rows, columns, and summed ones (`inner`).
// `a_inner_last` and `b_inner_last` are the letters of the operands, with the summed ones last.
// - Summed dimensions should come last, after the batch dimensions and the rows or columns. Otherwise, each term would
//   be read from another cache line.
// - Among several summed dimensions, the order is reversed: the first one in the operand is the innermost loop.
//
// For example, "axy,bxy->ba" becomes "ayx,byx->ba", and y and x are merged into a single dimension.
dimension_order choose_order_with_sum(const einsum_equation& equation, const letter_groups& letters,
                                      const std::string& a_inner_last, const std::string& b_inner_last,
                                      const size_list& a_sizes) {
  const bool has_second_tensor = !equation.b.empty();
  const bool permutes_a = needs_permutation(equation.a, equation.b, letters);
  const bool permutes_b = has_second_tensor && needs_permutation(equation.b, equation.a, letters);
  const bool merges_inner = should_merge_sums(equation, letters, permutes_a, permutes_b, a_sizes);
  dimension_order order = original_order(equation);
  order.may_split_sums = merges_inner && may_split_sums(count_terms(equation, letters, a_sizes));
  if (order.may_split_sums && letters.is_matrix_product() && !letters.batch.empty()) return order;

  if (merges_inner) order.merged_inner = letters.inner;
  if (merges_inner || permutes_a) order.a = a_inner_last;
  if (merges_inner || permutes_b) order.b = b_inner_last;
  // Matrix products are as fast if the columns come last. If they already do, this moves longer runs of elements.
  const bool has_columns_last = has_second_tensor && contains_letter(letters.columns, equation.b.back());
  if (merges_inner && !order.may_split_sums && letters.is_matrix_product() && has_columns_last)
    order.b = letters.batch + letters.inner + letters.columns;
  // Matrix products are computed batch by batch, so the batch must not be the last dimension of the result.
  const bool has_result_batch_last = contains_letter(letters.batch, equation.out.back());
  if (letters.is_matrix_product() && has_result_batch_last)
    order.out = letters.batch + letters.rows + letters.columns;
  // For shorter sums, permuting an operand takes longer than it saves, except in matrix products. `plan_operand_sizes`
  // checks this, since it knows the sizes.
  constexpr int64_t min_sum_length = 32;                             // measured
  if (!letters.is_matrix_product()) order.min_sum_length = min_sum_length;
  return order;
}

// Whether other dimensions stand between the rows or columns of an operand (`letters`), as x between o and s in "oxs",
// and too few elements are adjacent. If x is a batch dimension, a cache line has elements of several matrices unless
// the adjacent ones fill it. Otherwise, a line belongs to one matrix, and 4 adjacent elements are enough (measured).
bool is_scattered(string_view letters, string_view batch, string_view subscript, const size_list& sizes) {
  constexpr int64_t floats_per_cache_line = 16;
  const size_t first_adjacent = subscript.find_last_not_of(letters) + 1;
  const int64_t enough_elements = contains_letter(batch, subscript[first_adjacent - 1]) ? floats_per_cache_line : 4;
  const int64_t adjacent_elements = multiply_sizes(std::span(sizes).subspan(first_adjacent));
  const bool are_all_adjacent = adjacent_elements == multiply_sizes(select_sizes(sizes, subscript, letters));
  return adjacent_elements > 1 && adjacent_elements < enough_elements && !are_all_adjacent;
}

// Whether `gather_matrices` returns the fastest order.
bool should_gather_matrices(const einsum_equation& equation, const letter_groups& letters,
                            const einsum_operands& operands) {
  constexpr int64_t min_terms = 16;          // measured: for shorter sums, this often takes longer than it saves
  const int64_t term_count = count_terms(equation, letters, operands.a->shape);
  if (!letters.is_matrix_product() || term_count < min_terms || may_split_sums(term_count)) return false;
  return is_scattered(letters.rows, letters.batch, equation.a, operands.a->shape) ||
         is_scattered(letters.columns, letters.batch, equation.b, operands.b->shape);
}

// Returns an order in which the elements of each matrix are adjacent. For example, "bix,ioxs->boxs" becomes
// "xbi,xios->xbos".
dimension_order gather_matrices(const einsum_equation& equation, const letter_groups& letters) {
  // If the columns already come last, they stay last: this moves longer runs of elements.
  const bool has_columns_last = contains_letter(letters.columns, equation.b.back());
  const std::string b_matrix = has_columns_last ? letters.inner + letters.columns : letters.columns + letters.inner;
  return {.a = letters.batch + letters.rows + letters.inner,
          .b = letters.batch + b_matrix,
          .out = letters.batch + letters.rows + letters.columns,
          .merged_inner = letters.inner};
}

// Chooses the fastest order of dimensions, or returns nullopt if the original order should be kept.
std::optional<dimension_order> choose_dimension_order(const einsum_equation& equation,
                                                      const einsum_operands& operands) {
  if (equation.a.empty() || equation.out.empty()) return std::nullopt;
  const letter_groups letters = group_letters(equation);
  const std::string a_inner_last = letters.batch + letters.rows + letters.inner;
  const std::string b_inner_last = equation.b.empty() ? "" : letters.batch + letters.columns + letters.inner;
  // An operand has other letters than these if, for example, only one operand has a summed dimension.
  if (!find_permutation(equation.a, a_inner_last) || !find_permutation(equation.b, b_inner_last)) return std::nullopt;
  if (letters.inner.empty()) return choose_order_without_sum(equation);
  if (should_gather_matrices(equation, letters, operands)) return gather_matrices(equation, letters);
  return choose_order_with_sum(equation, letters, a_inner_last, b_inner_last, operands.a->shape);
}

Tensor* add_permuted_tensor(ParserSubgraphContext& context, const Tensor& tensor, string_view source_order,
                            string_view target_order) {
  return add_intermediate_tensor(context, tensor, "permute(of:" + tensor.name() + ")",
                                 select_sizes(tensor.shape, source_order, target_order));
}

// Permutes the dimensions of an operand, and returns the new tensor. Returns the operand itself if the order doesn't
// change.
Tensor* permute_operand_if_needed(const OperationParser<op::einsum>& parser, Tensor* operand, string_view source_order,
                                  string_view target_order) {
  if (source_order == target_order) return operand;
  Tensor* permuted = add_permuted_tensor(parser.context, *operand, source_order, target_order);
  add_internal_op<op::permute>(parser.context, *parser.op, "permute", operand, permuted).perm =
      *find_permutation(source_order, target_order);
  return permuted;
}

// Returns a new tensor whose dimensions have the order `computed_order`, and which is permuted to `result`. Returns
// `result` itself if the order doesn't change.
Tensor* permute_result_if_needed(const OperationParser<op::einsum>& parser, Tensor* result, string_view result_order,
                                 string_view computed_order) {
  if (result_order == computed_order) return result;
  Tensor* computed = add_permuted_tensor(parser.context, *result, result_order, computed_order);
  add_internal_op<op::permute>(parser.context, *parser.op, "permute", computed, result).perm =
      *find_permutation(computed_order, result_order);
  return computed;
}

// Returns the sizes of an operand in the new order, with its summed dimensions merged. Returns nullopt if they can't be
// merged because of dynamic sizes, or if a permutation would cost more time than it saves.
std::optional<size_list> plan_operand_sizes(const Tensor& operand, string_view source_order, string_view target_order,
                                            const dimension_order& order) {
  auto sizes = std::make_optional(select_sizes(operand.shape, source_order, target_order));
  if (!order.merged_inner.empty())
    sizes = merge_adjacent_sizes(*sizes, target_order.find(order.merged_inner), order.merged_inner.size());
  if (!sizes) return std::nullopt;
  const int64_t last_size = sizes->back();
  const bool is_short_sum = last_size >= 0 && last_size < order.min_sum_length;
  const bool is_permuted = source_order != target_order;
  if (last_size == 1 || (is_permuted && is_short_sum)) return std::nullopt;
  return sizes;
}

// Binds an operand in the new order with the planned sizes. Of merged dimensions, only the first letter stays in
// `target_order`.
void bind_reordered_operand(OperationParser<op::einsum>& parser, const char* name, Tensor* operand,
                            string_view source_order, std::string& target_order, const std::string& merged_inner,
                            const size_list& planned_sizes) {
  Tensor* permuted = permute_operand_if_needed(parser, operand, source_order, target_order);
  parser->set_input(name, reshape_operand_if_needed(parser, permuted, planned_sizes));
  if (!merged_inner.empty()) target_order.erase(target_order.find(merged_inner) + 1, merged_inner.size() - 1);
}

// Whether an equation is so small that permutations cost more time than they save. `b` is null if there is only one
// tensor.
bool is_small_equation(const Tensor& a, const Tensor* b, const Tensor& out, bool may_split_sums) {
  constexpr int64_t min_elements = 256, min_results_of_split_sums = 8;
  const auto has_fewer_elements = [](const Tensor& tensor, int64_t count) {
    return !tensor.has_dynamic_shape() && tensor.num_elements() < count;
  };
  if (may_split_sums && has_fewer_elements(out, min_results_of_split_sums)) return true;
  return has_fewer_elements(a, min_elements) && has_fewer_elements(out, min_elements) &&
         (!b || has_fewer_elements(*b, min_elements));
}

// Permutes the operands and the result of an einsum equation to an order of dimensions that is faster to compute.
// `order` has the letters of both operands and of the result in this order. Changes nothing if dimensions can't be
// merged because of dynamic sizes, or if the permutations would cost more time than they save: for small tensors, for
// short sums, and for fewer than eight results if sums may be split.
void apply_dimension_order(OperationParser<op::einsum>& parser, const einsum_equation& equation, dimension_order order,
                           const einsum_operands& operands) {
  Tensor* const b = equation.b.empty() ? nullptr : operands.b;  // null if the second operand is a scalar
  if (is_small_equation(*operands.a, b, *operands.out, order.may_split_sums)) return;
  const auto a_sizes = plan_operand_sizes(*operands.a, equation.a, order.a, order);
  const auto b_sizes = b ? plan_operand_sizes(*b, equation.b, order.b, order) : size_list();
  if (!a_sizes || !b_sizes) return;

  bind_reordered_operand(parser, "input0", operands.a, equation.a, order.a, order.merged_inner, *a_sizes);
  if (b) bind_reordered_operand(parser, "input1", b, equation.b, order.b, order.merged_inner, *b_sizes);
  parser->set_output("output", permute_result_if_needed(parser, operands.out, equation.out, order.out));
  parser->equation = order.a + (operands.b ? "," : "") + order.b + "->" + order.out;
}

// --- The operator ---

// These functions add a faster operation if the equation allows it. Otherwise they return false and add nothing.

bool try_add_permutation(const OperationParser<op::einsum>& parser, const einsum_equation& equation,
                         const einsum_operands& operands) {
  auto permutation = find_permutation(equation.a, equation.out);
  if (!permutation) return false;
  OperationParser<op::permute> permute(parser.context, parser.qef_op, parser.opsets);
  permute->set_input("input", operands.a);
  permute->set_output("output", operands.out);
  permute->perm = std::move(*permutation);
  permute.add_operation_to_block();
  return true;
}

bool try_add_matrix_product(const OperationParser<op::einsum>& parser, const einsum_equation& equation,
                            const einsum_operands& operands) {
  if (const auto layer = match_linear_layer(equation))
    return try_add_linear_layer({parser.context, parser.qef_op, parser.opsets}, *layer, operands);
  const auto product_letters = match_matrix_product(equation);
  if (!product_letters) return false;
  add_matrix_product(parser, equation, *product_letters, operands);
  return true;
}

// Reads the operator `einsum`, whose equation has a letter for each dimension of the operands and of the result, such
// as "ab,bc->ac". If the equation is a permutation or a matrix product, adds an operation of this kind, which is
// faster. Otherwise adds a general contraction. `parser` reads the operation of the model, and `parser->` accesses the
// new operation of the compiler.
void parse_einsum(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  OperationParser<op::einsum> parser(context, qef_op, opsets);
  const size_t operand_count = qef_op.GetArgumentCount("values");
  if (operand_count == 0) fail_reading("Failed to parse values argument");
  if (operand_count > 2) fail_reading("Einsum does not support more than two inputs");
  std::string equation_text = parser.read_constant<std::string>("equation");
  std::erase(equation_text, ' ');
  const einsum_equation equation = split_equation(equation_text);
  for (size_t i = 0; i < operand_count; ++i)
    parser.read_input("input" + std::to_string(i), "values", {.index = i});
  const einsum_operands operands = {
      .a = parser->input("input0"), .b = parser->find_input("input1"), .out = parser.add_output("output")};
  const bool is_simpler_operation = operand_count == 1 ? try_add_permutation(parser, equation, operands)
                                                       : try_add_matrix_product(parser, equation, operands);
  if (is_simpler_operation) return;

  parser->input_count = static_cast<int64_t>(operand_count);
  parser->equation = equation_text;
  // Only change the order of dimensions for this computer: other devices have kernels for the original order.
  if (get_target_hardware(context.get_options().target).is_host) {
    const auto order = choose_dimension_order(equation, operands);
    if (order) apply_dimension_order(parser, equation, *order, operands);
  }
  parser.add_operation_to_block();
}

}  // namespace

NamedReaders einsum_readers() { return {{"einsum", parse_einsum}}; }

}  // namespace velt::graph_compiler
