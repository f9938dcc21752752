// An equation that reorders one value, or multiplies two matrices, becomes the operation that does it fastest.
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
template <class Op>
Tensor* reshaped(const Reading<Op>& reading, Tensor* tensor, const size_list& sizes, bool is_written) {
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

// The dimensions of an equation in the order in which its sums take the least time. They stay the same sums.
struct arrangement {
  std::string a, b, out;
  size_t inner = 1;                      // how many that both values end with become one
  int64_t shortest = 0;                  // sum that pays for moving a value
};

// Without sums, neighbours in the result shall be neighbours in the values. Sums shall be those of matrices, behind
// what all three operands have: read across, each of their elements would take a cache line. Of several summed letters
// the first one runs fastest, so it comes last. Nothing for other equations. `sizes` are those of the first value.
std::optional<arrangement> arrange(const equation& e, const size_list& sizes) {
  std::string batch, rows, columns, inner;
  for (const char c : e.out) (!has(e.b, c) ? rows : !has(e.a, c) ? columns : batch) += c;
  for (const char c : e.a)
    if (!has(e.out, c)) inner.insert(0, 1, c);
  const bool is_single = e.b.empty();
  const std::string a = batch + rows + inner, b = is_single ? std::string() : batch + columns + inner;
  if (e.a.empty() || e.out.empty() || !permutation(e.a, a) || !permutation(e.b, b)) return std::nullopt;
  arrangement best{std::string(e.a), std::string(e.b), std::string(e.out)};
  if (inner.empty()) {
    if (is_single) return best;
    const auto is_across = [&](string_view value) { return value.back() != e.out.back() && has(value, e.out.back()); };
    if (is_across(e.a) && e.a.size() == e.out.size() && e.b.back() == e.a.back()) best.out = e.a;
    else
      for (std::string* value : {&best.a, &best.b})
        if (is_across(*value)) std::ranges::sort(*value, {}, [&](char c) { return place(c, e.out); });
    return best;
  }
  const bool are_products = !rows.empty() && !columns.empty(), is_dot = rows.empty() && columns.empty();
  const auto is_across = [&](string_view value, string_view other) {
    const char last = value.back();
    if (!are_products && value.size() < other.size()) return false;      // it is read again and again
    if (has(inner, last)) return last != inner.back();
    return has(batch, last) && (are_products || (last != other.back() && !(is_dot && has(inner, other.back()))));
  };
  const bool moves_a = is_across(e.a, e.b), moves_b = !is_single && is_across(e.b, e.a);
  constexpr int64_t many = 64;           // rows side by side, such as those of images: they are read as they lie
  int64_t near = 1;
  for (size_t i = e.a.size(); near < many && i-- > 0 && has(rows, e.a[i]);) near *= std::max<int64_t>(sizes[i], 1);
  const bool joins = inner.size() > 1 && (moves_a || (moves_b && near < many));
  if (joins && are_products && !batch.empty()) return std::nullopt;   // threads share these as they lie
  if (joins) best.inner = inner.size();
  if (joins || moves_a) best.a = a;
  if (joins || moves_b) best.b = b;
  if (are_products && has(batch, e.out.back())) best.out = batch + rows + columns;
  if (!are_products && !is_dot) best.shortest = 8;
  return best;
}

size_list rearranged(const size_list& sizes, string_view from, string_view to) {
  size_list result;
  for (const char letter : to) result.push_back(sizes[from.find(letter)]);
  return result;
}

// The tensor with dimensions in another order: it is read so, or written.
Tensor* permuted(const Reading<op::einsum>& reading, Tensor* tensor, string_view from, string_view to,
                 bool is_written) {
  if (from == to) return tensor;
  Tensor* other = add_like(reading.context, *tensor, "permute(of:" + tensor->name() + ")",
                           rearranged(tensor->shape, from, to));
  if (is_written) std::swap(from, to), std::swap(tensor, other);
  add_between<op::permute>(reading.context, *reading.op, "permute", tensor, other).perm = *permutation(from, to);
  return is_written ? tensor : other;
}

// Changes nothing where too many sizes are open, nor where further operations take longer than they save: with a few
// elements, with short sums, or where fewer than eight sums would be joined.
void rearrange(Reading<op::einsum>& reading, const equation& e, arrangement order, const operands& of) {
  struct value {
    const char* name;
    Tensor* tensor;
    string_view from;
    std::string& to;
    size_list sizes;
  };
  value values[] = {{"input0", of.a, e.a, order.a, {}}, {"input1", of.b, e.b, order.b, {}}};
  const auto given = std::span(values).first(e.b.empty() ? 1 : 2);
  const auto is_below = [](const Tensor* tensor, int64_t elements) {
    return !tensor->has_dynamic_shape() && tensor->num_elements() < elements;
  };
  if (order.inner > 1 && is_below(of.out, 8)) return;
  constexpr int64_t few = 256;
  bool are_few = is_below(of.out, few);
  for (auto& [name, tensor, from, to, sizes] : given) {
    const auto all = joined(rearranged(tensor->shape, from, to), to.size() - order.inner, order.inner);
    if (!all || all->back() == 1) return;
    if (from != to && all->back() >= 0 && all->back() < order.shortest) return;
    sizes = *all;
    are_few = are_few && is_below(tensor, few);
  }
  if (are_few) return;
  for (auto& [name, tensor, from, to, sizes] : given) {
    reading->set_input(name, reshaped(reading, permuted(reading, tensor, from, to, false), sizes, false));
    to.resize(sizes.size());
  }
  reading->set_output("output", permuted(reading, of.out, e.out, order.out, true));
  reading->equation = order.a + (of.b ? "," : "") + order.b + "->" + order.out;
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
    reading->equation = text;
    const bool runs_here = get_target_hardware(context.get_options().target).host;    // others have their own kernels
    if (const auto order = runs_here ? arrange(parts, of.a->shape) : std::nullopt)
      rearrange(reading, parts, *order, of);
    return reading.finish();
  });
}

}  // namespace

ReaderRows einsum_readers() { return {{"einsum", parse_einsum}}; }

}  // namespace velt::graph_compiler
