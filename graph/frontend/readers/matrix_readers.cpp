/*
 * Turns linear and matmul operations into a matvec operation if the sizes are known and there are
 * few rows, and into a matmul operation otherwise. Both parsers fetch their tensors without
 * binding them and create the output early, because takes_matvec decides from the shapes and types
 * of all of them. On the matmul path, one-dimensional operands are replaced by matrices, with a
 * copy operation between each pair of tensors.
 */
#include "graph/frontend/readers/readers.h"
#include "ops/data_movement/copy_op.h"
#include "ops/matmul/matmul_op.h"
#include "ops/matvec/matvec_op.h"

namespace velt::graph_compiler {
namespace {

// Fewer rows than this are taken one by one.
constexpr int64_t few_rows = 16;

// A tensor with other dimensions of size 1, and the copy between the two; copies of this kind share memory.
template <class Op>
Tensor* reshaped(Reading<Op>& reading, Tensor* tensor, std::vector<int64_t> shape, const std::string& name,
                 bool from_new) {
  std::unique_ptr<Tensor> clone = tensor->plain_copy();
  // The copy is internal to the graph, even if the original is an input or output of the function.
  clone->is_function_input = clone->is_function_output = false;
  clone->set_name(name);
  clone->set_shape(std::move(shape));
  Tensor* added = reading.context.add_tensor(std::move(clone));
  auto copy = std::make_unique<op::copy>();
  copy->kind = from_new ? "expand_dims" : "squeeze";
  copy->type = "internal." + copy->kind;
  copy->location = reading->location;
  copy->attributes = reading->attributes;
  // With `from_new` false, the new tensor is filled from the old one and serves as an operand.
  // With true, the operation writes the new tensor and the copy carries the result to the old one.
  copy->set_input("input", from_new ? added : tensor);
  copy->set_output("output", from_new ? tensor : added);
  reading.context.subgraph().add_operation(std::move(copy));
  return added;
}

// Returns -1 if a size is unknown or the product overflows, and 1 if there are no sizes.
int64_t product(std::span<const int64_t> sizes) {
  int64_t count = 1;
  for (const int64_t size : sizes)
    if (size < 0 || __builtin_mul_overflow(count, size, &count)) return -1;
  return count;
}

// One row, or a few rows of one batch item.
bool takes_matvec(const Tensor& x, const Tensor& w, const Tensor* bias, const Tensor& out) {
  // Only the bias may be null.
  for (const Tensor* tensor : {&x, &w, &out, bias})
    if (tensor && tensor->data_type == VELTDataTypeBFloat16) return false;
  if (x.has_dynamic_shape() || w.has_dynamic_shape() || out.has_dynamic_shape() || w.rank() != 2) return false;
  const std::span<const int64_t> outer = std::span(x.shape).first(x.rank() - 1);
  // x of {8, 64} or {1, 8, 64} passes with 8 rows. {2, 4, 64} has as many but two batch items, and
  // {16, 64} has too many rows. A product of -1 would pass the first test, but if the sizes before
  // the last multiply to 1, the whole product can't overflow.
  return product(outer) < few_rows && (outer.empty() || product(outer.first(outer.size() - 1)) == 1);
}

void bind_matvec(Reading<op::matvec>& reading, Tensor* x, Tensor* w, bool transpose) {
  reading->set_input("vector", x);
  reading->set_input("matrix", w);
  reading->transpose = transpose;
}

template <class Op> Tensor* argument(Reading<Op>& reading, const char* parameter, const char* message) {
  Tensor* tensor = read_tensor_argument(reading.context, reading.source, parameter);
  // Callers dereference the result without a test, so they rely on fail() not returning.
  if (!tensor) reading.fail(message);
  return tensor;
}

int parse_linear(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return attempt(context, source, [&] {
    Reading<op::matmul> reading(context, source, names);
    Tensor* x = argument(reading, "x", " Failed to parse x argument");
    Tensor* w = argument(reading, "weight", "Failed to parse weight argument");
    Tensor* bias = read_optional_tensor_argument(context, source, "bias");
    Tensor* out = reading.output_now("output", 0);
    if (takes_matvec(*x, *w, bias, *out)) {
      // From here only `few` is finished, and the matmul in `reading` is given up.
      Reading<op::matvec> few(context, source, names);
      bind_matvec(few, x, w, false);
      few->set_output("output", out);
      if (bias) few->set_input("bias", bias);
      return few.finish();
    }
    // A single vector is a matrix of one row.
    if (x->rank() == 1) {
      // A vector gets here only if takes_matvec refused it, for example because of an open size.
      // The name includes that of the output, so that two operations that reshape the same x don't
      // claim one name.
      x = reshaped(reading, x, {1, x->shape[0]}, x->name() + "{reshape for matmul: " + out->name() + "}", false);
      reading->set_output(
          "output", reshaped(reading, out, {1, out->shape[0]}, out->name() + "{reshape for matmul output}", true));
    }
    reading->set_input("input0", x);
    reading->set_input("input1", w);
    if (bias) reading->set_input("bias", bias);
    // The weights have one row for each output feature, but a matrix product needs one column for
    // each. matvec multiplies the matrix by a vector and takes them as they are.
    reading->transpose_y = true;
    return reading.finish();
  });
}

int parse_matmul(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return attempt(context, source, [&] {
    Reading<op::matmul> reading(context, source, names);
    Tensor* x = argument(reading, "x", "Failed to parse x argument");
    Tensor* y = argument(reading, "y", "Failed to parse y argument");
    bool transpose_x = reading.constant("transpose_x", false), transpose_y = reading.constant("transpose_y", false);
    Tensor* out = reading.output_now("output", 0);
    // If x is transposed, its last dimension no longer holds the vectors.
    if (!transpose_x && takes_matvec(*x, *y, nullptr, *out)) {
      Reading<op::matvec> few(context, source, names);
      // The flag is reversed, since matvec has the matrix on the left: x * y equals transposed y
      // times x.
      bind_matvec(few, x, y, !transpose_y);
      few->set_output("output", out);
      return few.finish();
    }
    // A vector is a matrix of one row on the left, of one column on the right; its dimension is missing in the result.
    std::vector<int64_t> shape = out->shape;
    const bool row = x->rank() == 1, column = y->rank() == 1;
    if (row) {
      x = reshaped(reading, x, {1, x->shape[0]}, x->name() + "{reshape for matmul: " + out->name() + "}", false);
      // For x {64} and y {5, 64, 32}, the result {5, 32} becomes {5, 1, 32}. If both operands are
      // vectors, the result may have no dimensions, so there is no last one to insert before. The
      // 1 then goes to the end, and the column adds another.
      shape.insert(column ? shape.end() : shape.end() - 1, 1);
      // Transposing a vector means nothing, but with the flag kept, the new matrix of one row
      // would turn into a column.
      transpose_x = false;
    }
    if (column) {
      y = reshaped(reading, y, {y->shape[0], 1}, y->name() + "{reshape for matmul: " + out->name() + "}", false);
      shape.push_back(1);
      transpose_y = false;
    }
    if (row || column)
      reading->set_output("output",
                          reshaped(reading, out, std::move(shape), out->name() + "{reshape for matmul output}", true));
    reading->set_input("input0", x);
    reading->set_input("input1", y);
    reading->transpose_x = transpose_x;
    reading->transpose_y = transpose_y;
    return reading.finish();
  });
}

}  // namespace

ReaderRows matrix_readers() { return {{"linear", parse_linear}, {"matmul", parse_matmul}}; }

}  // namespace velt::graph_compiler
