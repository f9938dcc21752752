// The reader of einsum. Equations that only permute dimensions, or multiply two matrices, become faster operations.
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

struct equation {
  string_view a, b, out;

  explicit equation(string_view text) {
    const size_t arrow = std::min(text.find("->"), text.size()), comma = std::min(text.find(','), arrow);
    a = text.substr(0, comma);
    b = comma < arrow ? text.substr(comma + 1, arrow - comma - 1) : string_view();
    out = text.substr(std::min(arrow + 2, text.size()));
  }
};

int64_t position(char letter, string_view subscript) { return static_cast<int64_t>(subscript.find(letter)); }  // or -1
bool contains(string_view subscript, char letter) { return subscript.find(letter) != string_view::npos; }

bool repeats_letters(string_view subscript) {
  return std::ranges::any_of(subscript, [&](char c) { return subscript.find(c) != subscript.rfind(c); });
}

// Returns the permutation of dimensions that converts `source` to `target`, or nullopt if they don't have the same
// letters once each.
std::optional<std::vector<int64_t>> find_permutation(string_view source, string_view target) {
  if (source.size() != target.size() || repeats_letters(source) || repeats_letters(target)) return std::nullopt;
  std::vector<int64_t> order;
  for (const char letter : target) order.push_back(position(letter, source));
  return std::ranges::count(order, -1) ? std::nullopt : std::optional(order);
}

struct matrix_product {
  product_dims dims;
  bool is_exchanged;                     // the second operand is the left matrix
};

// Returns the dimensions of a matrix product, or nullopt if the equation isn't one. All letters except three must be
// batch dimensions, which both operands and the result have. The last letter of each operand and of the result must be
// one of these three.
std::optional<matrix_product> find_product(const equation& e) {
  const size_t rank = e.out.size();
  if (rank < 2 || e.a.size() != rank || e.b.size() != rank || repeats_letters(e.a) || repeats_letters(e.b))
    return std::nullopt;
  const auto is_batch = [&](char c) { return contains(e.a, c) && contains(e.b, c) && contains(e.out, c); };
  matrix_product product{};
  string_view left = e.a, right = e.b;
  std::string free_letters;              // the row, then the column
  for (const char letter : e.out)
    if (!is_batch(letter)) free_letters += letter;
  if (free_letters.size() != 2 || is_batch(e.out.back()) || is_batch(left.back()) || is_batch(right.back()))
    return std::nullopt;
  product.is_exchanged = !contains(left, free_letters[0]);
  if (product.is_exchanged) std::swap(left, right);
  const auto summed_letter = std::ranges::find_if(left, [&](char c) { return !contains(e.out, c); });
  if (summed_letter == left.end() || !contains(left, free_letters[0]) || !contains(right, free_letters[1]) ||
      !contains(right, *summed_letter))
    return std::nullopt;

  product_dims& d = product.dims;
  d = {.left_row = position(free_letters[0], left),
       .left_inner = position(*summed_letter, left),
       .left_batch = {},
       .right_column = position(free_letters[1], right),
       .right_inner = position(*summed_letter, right),
       .right_batch = {},
       .out_row = position(free_letters[0], e.out),
       .out_column = position(free_letters[1], e.out),
       .out_batch = {}};
  size_t i = 0;
  for (const char letter : e.out) {
    if (!is_batch(letter)) continue;
    d.left_batch[i] = position(letter, left);
    d.right_batch[i] = position(letter, right);
    d.out_batch[i++] = position(letter, e.out);
  }
  return product;
}

// The product of all rows with a single matrix, as in a linear layer. Each size may be the product of several
// dimensions.
struct layer_dims {
  size_t rows, inner, columns;           // numbers of dimensions
  bool has_columns_first;                // the matrix is stored as [columns, inner]
};

std::optional<layer_dims> find_layer(const equation& e) {
  const auto rows = size_t(std::ranges::mismatch(e.a, e.out).in1 - e.a.begin());
  const std::string inner(e.a.substr(rows)), columns(e.out.substr(rows));
  const bool has_columns_first = e.b == columns + inner;
  if (rows == 0 || inner.empty() || columns.empty() || (!has_columns_first && e.b != inner + columns) ||
      repeats_letters(e.a) || repeats_letters(e.b) || repeats_letters(e.out))
    return std::nullopt;
  return layer_dims{rows, inner.size(), columns.size(), has_columns_first};
}

// Returns the sizes after merging `count` dimensions, beginning with `begin`. Returns nullopt if the runtime couldn't
// determine a dynamic size from the original sizes.
std::optional<size_list> merge_dimensions(size_list sizes, size_t begin, size_t count) {
  if (count == 1) return sizes;
  const ptrdiff_t dynamic_count = count_dynamic_sizes(sizes);
  if (dynamic_count > 1 || (dynamic_count == 1 && std::ranges::count(sizes, 0) > 0)) return std::nullopt;
  int64_t size = 1;
  const auto first = sizes.begin() + ptrdiff_t(begin), end = first + ptrdiff_t(count);
  for (auto it = first; it != end; ++it)
    if (*it < 0 || __builtin_mul_overflow(size, *it, &size)) return std::nullopt;
  *first = size;
  sizes.erase(first + 1, end);
  return sizes;
}

bool has_leading_batches(const product_dims& dims, size_t rank) {
  for (size_t i = 0; i + 2 < rank; ++i)
    for (const auto& batch : {dims.left_batch, dims.right_batch, dims.out_batch})
      if (batch[i] != static_cast<int64_t>(i)) return false;
  return true;
}

// Adds a reshape between the tensor and a new one with these sizes. With `is_output`, the new tensor is written and
// reshaped to the original one. Returns the new tensor.
template <class Op>
Tensor* add_reshape(const OperationParser<Op>& parser, Tensor* tensor, const size_list& sizes, bool is_output) {
  if (sizes.size() == tensor->rank()) return tensor;
  Tensor *reshaped = add_intermediate(parser.context, *tensor, "reshape(of:" + tensor->name() + ")", sizes),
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

// The operands and the result of an equation.
struct einsum_operands { Tensor *a, *b, *out; };

// Adds a matrix product. Returns false and changes nothing if too many sizes are dynamic.
bool read_layer(OperationParser<op::matmul> matmul, const layer_dims& dims, const einsum_operands& operands) {
  const auto a = merge_dimensions(operands.a->shape, dims.rows, dims.inner),
             out = merge_dimensions(operands.out->shape, dims.rows, dims.columns);
  const size_t outer_count = dims.has_columns_first ? dims.columns : dims.inner;
  auto b = merge_dimensions(operands.b->shape, outer_count, operands.b->rank() - outer_count);
  if (b) b = merge_dimensions(*b, 0, outer_count);
  if (!a || !b || !out) return false;
  matmul->set_input("input0", add_reshape(matmul, operands.a, *a, false));
  matmul->set_input("input1", add_reshape(matmul, operands.b, *b, false));
  matmul->set_output("output", add_reshape(matmul, operands.out, *out, true));
  matmul->transpose_y = dims.has_columns_first;
  return matmul.finish() == 0;
}

// The order of dimensions in which the sums of an equation are computed fastest. It doesn't change the sums.
struct dimension_order {
  std::string a, b, out;
  size_t merged_inner_count = 1;         // how many trailing summed dimensions are merged into one
  int64_t min_sum_length = 0;            // shortest sum for which permuting an operand pays off
};

// Chooses the order of dimensions. Returns nullopt if the equation isn't supported. `sizes` are those of the first
// operand.
// - Without summed dimensions: elements that are contiguous in the result should be contiguous in the operands.
// - With summed dimensions: these should be the last ones, after the batch dimensions and the rows or columns.
//   Otherwise each term would be read from another cache line.
// - Of several summed dimensions, the first one in the operand is the innermost loop, so it comes last.
std::optional<dimension_order> choose_order(const equation& e, const size_list& sizes) {
  std::string batch, rows, columns, inner;
  for (const char c : e.out) (!contains(e.b, c) ? rows : !contains(e.a, c) ? columns : batch) += c;
  for (const char c : e.a)
    if (!contains(e.out, c)) inner.insert(0, 1, c);
  const bool is_single = e.b.empty();
  const std::string a = batch + rows + inner, b = is_single ? std::string() : batch + columns + inner;
  if (e.a.empty() || e.out.empty() || !find_permutation(e.a, a) || !find_permutation(e.b, b)) return std::nullopt;
  dimension_order best{std::string(e.a), std::string(e.b), std::string(e.out)};
  if (inner.empty()) {
    if (is_single) return best;
    const auto is_strided = [&](string_view value) {
      return value.back() != e.out.back() && contains(value, e.out.back());
    };
    if (is_strided(e.a) && e.a.size() == e.out.size() && e.b.back() == e.a.back()) best.out = e.a;
    else
      for (std::string* value : {&best.a, &best.b})
        if (is_strided(*value)) std::ranges::sort(*value, {}, [&](char c) { return position(c, e.out); });
    return best;
  }
  const bool are_products = !rows.empty() && !columns.empty(), is_dot = rows.empty() && columns.empty();
  const auto is_strided = [&](string_view value, string_view other) {
    const char last = value.back();
    if (!are_products && value.size() < other.size()) return false;      // the operand is read many times
    if (contains(inner, last)) return last != inner.back();
    return contains(batch, last) &&
           (are_products || (last != other.back() && !(is_dot && contains(inner, other.back()))));
  };
  const bool moves_a = is_strided(e.a, e.b), moves_b = !is_single && is_strided(e.b, e.a);
  // With this many contiguous rows, as images have, the operands are fast to read without a permutation.
  constexpr int64_t enough_adjacent_rows = 64;
  int64_t adjacent_rows = 1;
  for (size_t i = e.a.size(); adjacent_rows < enough_adjacent_rows && i-- > 0 && contains(rows, e.a[i]);)
    adjacent_rows *= std::max<int64_t>(sizes[i], 1);
  const bool merges_inner = inner.size() > 1 && (moves_a || (moves_b && adjacent_rows < enough_adjacent_rows));
  // Threads can share the work if batch items keep their layout.
  if (merges_inner && are_products && !batch.empty()) return std::nullopt;
  if (merges_inner) best.merged_inner_count = inner.size();
  if (merges_inner || moves_a) best.a = a;
  if (merges_inner || moves_b) best.b = b;
  if (are_products && contains(batch, e.out.back())) best.out = batch + rows + columns;
  if (!are_products && !is_dot) best.min_sum_length = 8;
  return best;
}

size_list permute_sizes(const size_list& sizes, string_view source, string_view target) {
  size_list result;
  for (const char letter : target) result.push_back(sizes[source.find(letter)]);
  return result;
}

// Adds a permutation between the tensor and a new one, whose dimensions have the order `target`. With `is_output`, the
// new tensor is written and permuted to the original one. Returns the new tensor.
Tensor* add_permute(const OperationParser<op::einsum>& parser, Tensor* tensor, string_view source, string_view target,
                    bool is_output) {
  if (source == target) return tensor;
  Tensor* permuted = add_intermediate(parser.context, *tensor, "permute(of:" + tensor->name() + ")",
                                      permute_sizes(tensor->shape, source, target));
  if (is_output) std::swap(source, target), std::swap(tensor, permuted);
  add_internal_op<op::permute>(parser.context, *parser.op, "permute", tensor, permuted).perm =
      *find_permutation(source, target);
  return is_output ? tensor : permuted;
}

// Permutes the operands and the result to the chosen order. Changes nothing if too many sizes are dynamic, or if the
// additional operations would take longer than they save: for small tensors, short sums, and fewer than eight results
// with merged sums.
void apply_order(OperationParser<op::einsum>& parser, const equation& e, dimension_order order,
                 const einsum_operands& operands) {
  struct value {
    const char* name;
    Tensor* tensor;
    string_view source;
    std::string& target;
    size_list sizes;
  };
  value values[] = {{"input0", operands.a, e.a, order.a, {}}, {"input1", operands.b, e.b, order.b, {}}};
  const auto used_values = std::span(values).first(e.b.empty() ? 1 : 2);
  const auto has_fewer_elements = [](const Tensor* tensor, int64_t elements) {
    return !tensor->has_dynamic_shape() && tensor->num_elements() < elements;
  };
  if (order.merged_inner_count > 1 && has_fewer_elements(operands.out, 8)) return;
  constexpr int64_t min_elements = 256;
  bool is_small = has_fewer_elements(operands.out, min_elements);
  for (auto& [name, tensor, source, target, sizes] : used_values) {
    const auto merged = merge_dimensions(permute_sizes(tensor->shape, source, target),
                                         target.size() - order.merged_inner_count, order.merged_inner_count);
    if (!merged || merged->back() == 1) return;
    if (source != target && merged->back() >= 0 && merged->back() < order.min_sum_length) return;
    sizes = *merged;
    is_small = is_small && has_fewer_elements(tensor, min_elements);
  }
  if (is_small) return;
  for (auto& [name, tensor, source, target, sizes] : used_values) {
    parser->set_input(name, add_reshape(parser, add_permute(parser, tensor, source, target, false), sizes, false));
    target.resize(sizes.size());
  }
  parser->set_output("output", add_permute(parser, operands.out, e.out, order.out, true));
  parser->equation = order.a + (operands.b ? "," : "") + order.b + "->" + order.out;
}

template <class Op>
void bind_product(OperationParser<Op>& parser, const matrix_product& product, const einsum_operands& operands) {
  parser->set_input("input0", product.is_exchanged ? operands.b : operands.a);
  parser->set_input("input1", product.is_exchanged ? operands.a : operands.b);
  parser->set_output("output", operands.out);
}

int parse_einsum(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return catch_read_failure(context, source, [&] {
    OperationParser<op::einsum> parser(context, source, names);
    const size_t count = source.GetArgumentCount("values");
    if (count == 0) parser.fail("Failed to parse values argument");
    if (count > 2) parser.fail("Einsum does not support more than two inputs");
    std::string text = parser.constant<std::string>("equation", {});
    std::erase(text, ' ');
    const equation parsed(text);
    for (size_t i = 0; i < count; ++i) parser.input("input" + std::to_string(i), "values", i);
    const einsum_operands operands{parser->input("input0"), parser->find_input("input1"),
                                   parser.add_output("output", 0)};

    if (count == 1) {
      if (auto order = find_permutation(parsed.a, parsed.out)) {
        OperationParser<op::permute> permute(context, source, names);
        permute->set_input("input", operands.a);
        permute->set_output("output", operands.out);
        permute->perm = std::move(*order);
        return permute.finish();
      }
    } else if (const auto layer = find_layer(parsed)) {
      if (read_layer({context, source, names}, *layer, operands)) return 0;
    } else if (const auto product = find_product(parsed)) {
      if (has_leading_batches(product->dims, parsed.out.size())) {
        OperationParser<op::matmul> matmul(context, source, names);
        bind_product(matmul, *product, operands);
        matmul->transpose_x = product->dims.left_inner < product->dims.left_row;
        matmul->transpose_y = product->dims.right_column < product->dims.right_inner;
        return matmul.finish();
      }
      OperationParser<op::strided_matmul> strided(context, source, names);
      bind_product(strided, *product, operands);
      strided->dims = product->dims;
      return strided.finish();
    }
    parser->input_count = static_cast<int64_t>(count);
    parser->equation = text;
    // Other targets have kernels for the original order.
    const bool targets_host = get_target_hardware(context.get_options().target).host;
    if (const auto order = targets_host ? choose_order(parsed, operands.a->shape) : std::nullopt)
      apply_order(parser, parsed, *order, operands);
    return parser.finish();
  });
}

}  // namespace

ReaderRows einsum_readers() { return {{"einsum", parse_einsum}}; }

}  // namespace velt::graph_compiler
