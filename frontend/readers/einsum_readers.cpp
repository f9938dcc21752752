// An equation that reorders one value, or multiplies two matrices, becomes the operation that does it fastest.
#include "frontend/readers/readers.h"
#include "ops/data_movement/permute_op.h"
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

int64_t place(char letter, string_view subscript) { return static_cast<int64_t>(subscript.find(letter)); }   // or -1
bool has(string_view subscript, char letter) { return subscript.find(letter) != string_view::npos; }

bool repeats_letters(string_view subscript) {
  return std::ranges::any_of(subscript, [&](char c) { return subscript.find(c) != subscript.rfind(c); });
}

// The order of dimensions that turns `from` into `to`; nothing when that takes more than reordering.
std::optional<std::vector<int64_t>> permutation(string_view from, string_view to) {
  if (from.size() != to.size() || repeats_letters(from) || repeats_letters(to)) return std::nullopt;
  std::vector<int64_t> order;
  for (const char letter : to) order.push_back(place(letter, from));
  return std::ranges::count(order, -1) ? std::nullopt : std::optional(order);
}

struct matrix_product {
  product_dims dims;
  bool is_exchanged;                     // the second value is the left matrix
};

// A product of matrices: all letters but three are in both values and in the result, and each of these ends in one of
// the three.
std::optional<matrix_product> find_product(const equation& e) {
  const size_t rank = e.out.size();
  if (rank < 2 || e.a.size() != rank || e.b.size() != rank || repeats_letters(e.a) || repeats_letters(e.b))
    return std::nullopt;
  const auto is_batch = [&](char c) { return has(e.a, c) && has(e.b, c) && has(e.out, c); };
  matrix_product product{};
  string_view left = e.a, right = e.b;
  std::string free;                      // rows, then columns
  for (const char letter : e.out)
    if (!is_batch(letter)) free += letter;
  if (free.size() != 2 || is_batch(e.out.back()) || is_batch(left.back()) || is_batch(right.back()))
    return std::nullopt;
  product.is_exchanged = !has(left, free[0]);
  if (product.is_exchanged) std::swap(left, right);
  const auto summed = std::ranges::find_if(left, [&](char c) { return !has(e.out, c); });
  if (summed == left.end() || !has(left, free[0]) || !has(right, free[1]) || !has(right, *summed))
    return std::nullopt;

  product_dims& d = product.dims;
  d = {.left_row = place(free[0], left), .left_inner = place(*summed, left), .left_batch = {},
       .right_column = place(free[1], right), .right_inner = place(*summed, right), .right_batch = {},
       .out_row = place(free[0], e.out), .out_column = place(free[1], e.out), .out_batch = {}};
  size_t i = 0;
  for (const char letter : e.out) {
    if (!is_batch(letter)) continue;
    d.left_batch[i] = place(letter, left);
    d.right_batch[i] = place(letter, right);
    d.out_batch[i++] = place(letter, e.out);
  }
  return product;
}

// Rows in any number of dimensions times one matrix: whether this has a row for each column of the result.
std::optional<bool> find_layer(const equation& e) {
  const size_t rank = e.out.size();
  if (rank < 3 || e.a.size() != rank || e.a.substr(0, rank - 1) != e.out.substr(0, rank - 1) ||
      e.a.back() == e.out.back() || repeats_letters(e.a) || repeats_letters(e.out))
    return std::nullopt;
  const char inner = e.a.back(), column = e.out.back();
  if (e.b == std::string{column, inner}) return true;
  return e.b == std::string{inner, column} ? std::optional(false) : std::nullopt;
}

bool is_plain(const product_dims& dims, size_t rank) {
  for (size_t i = 0; i + 2 < rank; ++i)
    for (const auto& batch : {dims.left_batch, dims.right_batch, dims.out_batch})
      if (batch[i] != static_cast<int64_t>(i)) return false;
  return true;
}

template <class Op> void bind_product(Reading<Op>& reading, const matrix_product& product) {
  reading.input("input0", "values", product.is_exchanged);
  reading.input("input1", "values", !product.is_exchanged);
  reading.output("output");
}

int parse_einsum(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return attempt(context, source, [&] {
    Reading<op::einsum> reading(context, source, names);
    const size_t count = source.GetArgumentCount("values");
    if (count == 0) reading.fail("Failed to parse values argument");
    if (count > 2) reading.fail("Einsum does not support more than two inputs");
    std::string text = reading.constant<std::string>("equation", {});
    std::erase(text, ' ');
    const equation parts(text);

    if (count == 1) {
      if (auto order = permutation(parts.a, parts.out)) {
        Reading<op::permute> permute(context, source, names);
        permute.input("input", "values");
        permute.output("output");
        permute->perm = std::move(*order);
        return permute.finish();
      }
    } else if (const auto has_columns_as_rows = find_layer(parts)) {
      Reading<op::matmul> matmul(context, source, names);
      matmul.input("input0", "values", 0);
      matmul.input("input1", "values", 1);
      matmul.output("output");
      matmul->transpose_y = *has_columns_as_rows;
      return matmul.finish();
    } else if (const auto product = find_product(parts)) {
      if (is_plain(product->dims, parts.out.size())) {
        Reading<op::matmul> matmul(context, source, names);
        bind_product(matmul, *product);
        matmul->transpose_x = product->dims.left_inner < product->dims.left_row;
        matmul->transpose_y = product->dims.right_column < product->dims.right_inner;
        return matmul.finish();
      }
      Reading<op::strided_matmul> strided(context, source, names);
      bind_product(strided, *product);
      strided->dims = product->dims;
      return strided.finish();
    }
    reading->input_count = static_cast<int64_t>(count);
    reading->equation = std::move(text);
    for (size_t i = 0; i < count; ++i) reading.input("input" + std::to_string(i), "values", i);
    reading.output("output");
    return reading.finish();
  });
}

}  // namespace

ReaderRows einsum_readers() { return {{"einsum", parse_einsum}}; }

}  // namespace velt::graph_compiler
