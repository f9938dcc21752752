// An equation that reorders one value, or multiplies two matrices, becomes the operation that does it fastest.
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

// Rows times one matrix, as in a layer. Each of its three sizes may be that of several dimensions.
struct layer_dims {
  size_t rows, inner, columns;           // how many
  bool has_columns_first;                // in the matrix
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

// The sizes with `count` dimensions from `begin` on as one. Nothing where a run couldn't tell them from what is given.
std::optional<size_list> joined(size_list sizes, size_t begin, size_t count) {
  if (count == 1) return sizes;
  const ptrdiff_t open = count_open(sizes);
  if (open > 1 || (open == 1 && std::ranges::count(sizes, 0) > 0)) return std::nullopt;
  int64_t size = 1;
  const auto first = sizes.begin() + ptrdiff_t(begin), end = first + ptrdiff_t(count);
  for (auto each = first; each != end; ++each)
    if (*each < 0 || __builtin_mul_overflow(size, *each, &size)) return std::nullopt;
  *first = size;
  sizes.erase(first + 1, end);
  return sizes;
}

bool is_plain(const product_dims& dims, size_t rank) {
  for (size_t i = 0; i + 2 < rank; ++i)
    for (const auto& batch : {dims.left_batch, dims.right_batch, dims.out_batch})
      if (batch[i] != static_cast<int64_t>(i)) return false;
  return true;
}

// The tensor in other sizes: it is read so, or written.
Tensor* reshaped(const Reading<op::matmul>& reading, Tensor* tensor, const size_list& sizes, bool is_written) {
  if (sizes.size() == tensor->rank()) return tensor;
  Tensor *other = add_like(reading.context, *tensor, "reshape(of:" + tensor->name() + ")", sizes), *shape = nullptr;
  Tensor *from = is_written ? other : tensor, *to = is_written ? tensor : other;
  if (to->has_dynamic_shape()) {
    std::vector<int32_t> target;
    for (const int64_t size : to->shape) target.push_back(int32_t(std::max<int64_t>(size, -1)));
    shape = reading.context.add_tensor(TensorConstant::make_int32("shape of( " + to->name() + " )", target));
  }
  add_between<op::reshape>(reading.context, *reading.op, "reshape", from, to, shape);
  return other;
}

// The values of an equation and its result.
struct operands { Tensor *a, *b, *out; };

// False, and nothing is read, where too many sizes are open.
bool read_layer(Reading<op::matmul> matmul, const layer_dims& dims, const operands& of) {
  const auto a = joined(of.a->shape, dims.rows, dims.inner), out = joined(of.out->shape, dims.rows, dims.columns);
  const size_t first = dims.has_columns_first ? dims.columns : dims.inner;
  auto b = joined(of.b->shape, first, of.b->rank() - first);
  if (b) b = joined(*b, 0, first);
  if (!a || !b || !out) return false;
  matmul->set_input("input0", reshaped(matmul, of.a, *a, false));
  matmul->set_input("input1", reshaped(matmul, of.b, *b, false));
  matmul->set_output("output", reshaped(matmul, of.out, *out, true));
  matmul->transpose_y = dims.has_columns_first;
  return matmul.finish() == 0;
}

template <class Op> void bind_product(Reading<Op>& reading, const matrix_product& product, const operands& of) {
  reading->set_input("input0", product.is_exchanged ? of.b : of.a);
  reading->set_input("input1", product.is_exchanged ? of.a : of.b);
  reading->set_output("output", of.out);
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
    for (size_t i = 0; i < count; ++i) reading.input("input" + std::to_string(i), "values", i);
    const operands of{reading->input("input0"), reading->find_input("input1"), reading.output_now("output", 0)};

    if (count == 1) {
      if (auto order = permutation(parts.a, parts.out)) {
        Reading<op::permute> permute(context, source, names);
        permute->set_input("input", of.a);
        permute->set_output("output", of.out);
        permute->perm = std::move(*order);
        return permute.finish();
      }
    } else if (const auto layer = find_layer(parts)) {
      if (read_layer({context, source, names}, *layer, of)) return 0;
    } else if (const auto product = find_product(parts)) {
      if (is_plain(product->dims, parts.out.size())) {
        Reading<op::matmul> matmul(context, source, names);
        bind_product(matmul, *product, of);
        matmul->transpose_x = product->dims.left_inner < product->dims.left_row;
        matmul->transpose_y = product->dims.right_column < product->dims.right_inner;
        return matmul.finish();
      }
      Reading<op::strided_matmul> strided(context, source, names);
      bind_product(strided, *product, of);
      strided->dims = product->dims;
      return strided.finish();
    }
    reading->input_count = static_cast<int64_t>(count);
    reading->equation = std::move(text);
    return reading.finish();
  });
}

}  // namespace

ReaderRows einsum_readers() { return {{"einsum", parse_einsum}}; }

}  // namespace velt::graph_compiler
