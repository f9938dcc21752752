#include "foundation/target.h"
#include "frontend/readers/readers.h"
#include "ops/arithmetic/binary_op.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/matmul/einsum_op.h"
#include "ops/matmul/matmul_op.h"
#include "ops/matvec/matvec_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// The tensor with more or fewer dimensions of size 1: see `add_reshaped_copy`.
Tensor* reshaped(Reading<op::matmul>& reading, Tensor* tensor, size_list shape, const std::string& name,
                 bool from_new) {
  return add_reshaped_copy(reading.context.subgraph(), *reading.op, tensor, std::move(shape), name, from_new);
}

Tensor* as_vector(Reading<op::matmul>& reading, Tensor* tensor, const Tensor* out) {
  return op::as_vector(reading.context.subgraph(), *reading.op, tensor, out);
}

constexpr int64_t unknown = -1;
int64_t product(std::span<const int64_t> sizes) {
  int64_t count = 1;
  for (const int64_t size : sizes)
    if (size < 0 || __builtin_mul_overflow(count, size, &count)) return unknown;
  return count;
}

// All sizes but the last, and all but the last two.
struct row_counts { int64_t rows, batches; };
row_counts count_rows(const Tensor& x) {
  const std::span<const int64_t> outer = std::span(x.shape).first(x.rank() - 1);
  return {product(outer), product(outer.first(outer.empty() ? 0 : outer.size() - 1))};
}

// Whether all rows are in one batch item, and too few for a matrix product to pay.
bool are_few(const row_counts& count, const ParserSubgraphContext& context) {
  const target_hardware hardware = get_target_hardware(context.get_options().target);
  const int64_t limit = hardware.matrix_extension || hardware.vxa_generation ? 4 : 16;
  return count.rows != unknown && count.rows < limit && count.batches == 1;
}

// Matrix-vector products know no bf16, and their matrix has a known size.
bool has_bf16(std::initializer_list<const Tensor*> tensors) {
  return std::ranges::any_of(tensors, [](const Tensor* t) { return t && t->data_type == VELTDataTypeBFloat16; });
}
bool is_weight(const Tensor& tensor) { return tensor.rank() == 2 && !tensor.has_dynamic_shape(); }

// Pruned weights are worth a matrix-vector product for any number of rows that can be foreseen.
bool is_sparse_path(const Tensor& weight, const Tensor& out) {
  const auto has = [&](const char* attribute) { return weight.attribute_strings->contains(attribute); };
  return (has("VELT_pruned") || has("qef_sparse_bitmap")) &&
         (out.rank() == 1 || out.shape[out.rank() - 2] >= 0 || has("large_batch_size") || has("small_batch_size"));
}

struct matvec_operands { Tensor *vector, *matrix, *bias, *out; };
int add_matvec(Reading<op::matmul>& reading, const matvec_operands& operands, bool transpose,
               bool keep_layout = false) {
  Reading<op::matvec> made(reading.context, reading.source, reading.names);
  made->set_input("vector", operands.vector);
  made->set_input("matrix", operands.matrix);
  if (operands.bias) made->set_input("bias", operands.bias);
  made->set_output("output", operands.out);
  made->transpose = transpose;
  made->keep_layout = keep_layout;
  op::matvec& added = *made.op;
  made.finish();
  added.prepare_constants();
  return 0;
}

template <class Op> Tensor* argument(Reading<Op>& reading, const char* parameter, const char* message) {
  Tensor* tensor = read_tensor_argument(reading.context, reading.source, parameter);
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
    if (is_weight(*w) && !has_bf16({x, w, bias, out})) {
      const row_counts count = count_rows(*x);
      if (count.rows == 1 && !x->has_dynamic_shape() && !out->has_dynamic_shape()) {
        const target_hardware hardware = get_target_hardware(context.get_options().target);
        const uint64_t cache = hardware.first_cache_size ? hardware.first_cache_size : hardware.second_cache_size;
        const bool exceeds_cache = cache < 2 * static_cast<uint64_t>(w->data_size_in_bytes());
        x = as_vector(reading, x, out);
        return add_matvec(reading, {x, w, bias, as_vector(reading, out, out)}, false, exceeds_cache);
      }
      const bool is_one_batch = count.batches == 1 || count.batches == unknown;
      if (are_few(count, context) || (is_one_batch && is_sparse_path(*w, *out)))
        return add_matvec(reading, {x, w, bias, out}, false);
    }
    // A single vector is a matrix of one row.
    if (x->rank() == 1) {
      x = reshaped(reading, x, {1, x->shape[0]}, x->name() + "{reshape for matmul: " + out->name() + "}", false);
      reading->set_output(
          "output", reshaped(reading, out, {1, out->shape[0]}, out->name() + "{reshape for matmul output}", true));
    }
    reading->set_input("input0", x);
    reading->set_input("input1", w);
    if (bias) reading->set_input("bias", bias);
    reading->transpose_y = true;
    return reading.finish();
  });
}

// The product with a single number, when it has the shape of the other operand.
bool is_scaling(const Tensor& x, const Tensor& y, const Tensor& out) {
  const Tensor& scaled = x.num_elements() == 1 ? y : x;
  return (x.num_elements() == 1 || y.num_elements() == 1) && scaled.shape == out.shape &&
         x.data_type == y.data_type && x.data_type == out.data_type;
}

template <class Op> int add_product(Reading<op::matmul>& reading, Tensor* x, Tensor* y, Tensor* out) {
  Reading<Op> made(reading.context, reading.source, reading.names);
  if constexpr (std::is_same_v<Op, op::binary_arithmetic>) made->function = 2;
  made->set_input("input0", x);
  made->set_input("input1", y);
  made->set_output("output", out);
  return made.finish();
}

// Whether a single number of another type is an operand, which only matrix products take.
bool scales_another_type(const Tensor& x, const Tensor& y) {
  return x.data_type != y.data_type && (x.num_elements() == 1 || y.num_elements() == 1);
}

// A vector, or a matrix of one row or column; all sizes are known.
bool is_line(const Tensor& tensor) {
  const auto units = std::ranges::count(tensor.shape, 1);
  return tensor.rank() <= 2 && !tensor.has_dynamic_shape() && units + 1 >= static_cast<ptrdiff_t>(tensor.rank());
}

int parse_matmul(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return attempt(context, source, [&] {
    Reading<op::matmul> reading(context, source, names);
    Tensor* x = argument(reading, "x", "Failed to parse x argument");
    Tensor* y = argument(reading, "y", "Failed to parse y argument");
    bool transpose_x = reading.constant("transpose_x", false), transpose_y = reading.constant("transpose_y", false);
    Tensor* out = reading.output_now("output", 0);
    const auto is_matrix = [](const Tensor& tensor) { return tensor.rank() <= 2 && !tensor.has_dynamic_shape(); };
    if (!has_bf16({x, y, out}) && is_matrix(*x) && is_matrix(*y) && is_line(*out) && (is_line(*x) || is_line(*y)) &&
        !scales_another_type(*x, *y)) {
      const Tensor* whole = out;
      for (Tensor** tensor : {&x, &y, &out})
        if (is_line(**tensor)) *tensor = as_vector(reading, *tensor, whole);
    }
    if (!has_bf16({x, y, out})) {
      if (x->rank() == 1 && y->rank() == 1 && out->num_elements() == 1)
        return add_product<op::dot_product>(reading, x, y, out);
      if (is_scaling(*x, *y, *out)) return add_product<op::binary_arithmetic>(reading, x, y, out);
      if (x->rank() == 1 && is_weight(*y)) return add_matvec(reading, {x, y, nullptr, out}, !transpose_y);
      if (y->rank() == 1 && is_weight(*x)) return add_matvec(reading, {y, x, nullptr, out}, transpose_x);
      if (x->rank() > 1 && !transpose_x && is_weight(*y) && are_few(count_rows(*x), context))
        return add_matvec(reading, {x, y, nullptr, out}, !transpose_y);
    }
    // A vector is a matrix of one row on the left, of one column on the right; its dimension is missing in the result.
    size_list shape = out->shape;
    const bool row = x->rank() == 1, column = y->rank() == 1;
    if (row) {
      x = reshaped(reading, x, {1, x->shape[0]}, x->name() + "{reshape for matmul: " + out->name() + "}", false);
      shape.insert(column ? shape.end() : shape.end() - 1, 1);
      transpose_x = false;
    }
    if (column) {
      y = reshaped(reading, y, {y->shape[0], 1}, y->name() + "{reshape for matmul: " + out->name() + "}", false);
      shape.push_back(1);
      transpose_y = false;
    }
    if (row && column) shape = {1, 1};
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

ReaderRows matmul_readers() { return {{"linear", parse_linear}, {"matmul", parse_matmul}}; }

}  // namespace velt::graph_compiler
