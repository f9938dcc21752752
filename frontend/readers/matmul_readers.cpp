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

// Adds or removes dimensions of size 1 by a copy: see `add_reshaped_copy`.
Tensor* add_reshape(OperationParser<op::matmul>& parser, Tensor* tensor, size_list shape, const std::string& name,
                    bool from_new) {
  return add_reshaped_copy(parser.context.subgraph(), *parser.op, tensor, std::move(shape), name, from_new);
}

Tensor* as_vector(OperationParser<op::matmul>& parser, Tensor* tensor, const Tensor* out) {
  return op::reshape_to_vector(parser.context.subgraph(), *parser.op, tensor, out);
}

constexpr int64_t unknown = -1;
int64_t product(std::span<const int64_t> sizes) {
  int64_t count = 1;
  for (const int64_t size : sizes)
    if (size < 0 || __builtin_mul_overflow(count, size, &count)) return unknown;
  return count;
}

// The products of all sizes except the last one, and except the last two.
struct row_counts { int64_t rows, batches; };
row_counts count_rows(const Tensor& x) {
  const std::span<const int64_t> outer = std::span(x.shape).first(x.rank() - 1);
  return {product(outer), product(outer.first(outer.empty() ? 0 : outer.size() - 1))};
}

// Whether there is a single batch item with so few rows that matrix-vector products are faster than a matrix product.
bool has_few_rows(const row_counts& count, const ParserSubgraphContext& context) {
  const target_hardware hardware = get_target_hardware(context.get_options().target);
  const int64_t limit = hardware.matrix_extension || hardware.vxa_generation ? 4 : 16;
  return count.rows != unknown && count.rows < limit && count.batches == 1;
}

// Matrix-vector products don't support bf16, and their matrix must have a static shape.
bool has_bf16(std::initializer_list<const Tensor*> tensors) {
  return std::ranges::any_of(tensors, [](const Tensor* t) { return t && t->data_type == VELTDataTypeBFloat16; });
}
bool is_weight(const Tensor& tensor) { return tensor.rank() == 2 && !tensor.has_dynamic_shape(); }

// Whether the weights are pruned, so that a matrix-vector product is faster for any number of rows. This number must be
// static, or an attribute of the weights must tell the batch size.
bool uses_sparse_matvec(const Tensor& weight, const Tensor& out) {
  const auto has_attribute = [&](const char* attribute) { return weight.attribute_strings->contains(attribute); };
  return (has_attribute("VELT_pruned") || has_attribute("qef_sparse_bitmap")) &&
         (out.rank() == 1 || out.shape[out.rank() - 2] >= 0 || has_attribute("large_batch_size") ||
          has_attribute("small_batch_size"));
}

struct matvec_operands { Tensor *vector, *matrix, *bias, *out; };
int add_matvec(OperationParser<op::matmul>& parser, const matvec_operands& operands, bool transpose,
               bool keep_layout = false) {
  OperationParser<op::matvec> matvec(parser.context, parser.source, parser.names);
  matvec->set_input("vector", operands.vector);
  matvec->set_input("matrix", operands.matrix);
  if (operands.bias) matvec->set_input("bias", operands.bias);
  matvec->set_output("output", operands.out);
  matvec->transpose = transpose;
  matvec->keep_layout = keep_layout;
  op::matvec& matvec_op = *matvec.op;
  matvec.finish();
  matvec_op.prepare_constants();
  return 0;
}

template <class Op> Tensor* read_argument(OperationParser<Op>& parser, const char* parameter, const char* message) {
  Tensor* tensor = read_tensor_argument(parser.context, parser.source, parameter);
  if (!tensor) parser.fail(message);
  return tensor;
}

int parse_linear(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return catch_read_failure(context, source, [&] {
    OperationParser<op::matmul> parser(context, source, names);
    Tensor* x = read_argument(parser, "x", " Failed to parse x argument");
    Tensor* w = read_argument(parser, "weight", "Failed to parse weight argument");
    Tensor* bias = read_optional_tensor_argument(context, source, "bias");
    Tensor* out = parser.add_output("output", 0);
    if (is_weight(*w) && !has_bf16({x, w, bias, out})) {
      const row_counts count = count_rows(*x);
      if (count.rows == 1 && !x->has_dynamic_shape() && !out->has_dynamic_shape()) {
        const target_hardware hardware = get_target_hardware(context.get_options().target);
        const uint64_t cache = hardware.first_cache_size ? hardware.first_cache_size : hardware.second_cache_size;
        const bool exceeds_cache = cache < 2 * static_cast<uint64_t>(w->data_size_in_bytes());
        x = as_vector(parser, x, out);
        return add_matvec(parser, {x, w, bias, as_vector(parser, out, out)}, false, exceeds_cache);
      }
      const bool is_one_batch = count.batches == 1 || count.batches == unknown;
      if (has_few_rows(count, context) || (is_one_batch && uses_sparse_matvec(*w, *out)))
        return add_matvec(parser, {x, w, bias, out}, false);
    }
    // A single vector becomes a matrix with one row.
    if (x->rank() == 1) {
      x = add_reshape(parser, x, {1, x->shape[0]}, x->name() + "{reshape for matmul: " + out->name() + "}", false);
      parser->set_output(
          "output", add_reshape(parser, out, {1, out->shape[0]}, out->name() + "{reshape for matmul output}", true));
    }
    parser->set_input("input0", x);
    parser->set_input("input1", w);
    if (bias) parser->set_input("bias", bias);
    parser->transpose_y = true;
    return parser.finish();
  });
}

// Whether one operand is a scalar, and the result has the shape and type of the other operand.
bool is_scaling(const Tensor& x, const Tensor& y, const Tensor& out) {
  const Tensor& scaled = x.num_elements() == 1 ? y : x;
  return (x.num_elements() == 1 || y.num_elements() == 1) && scaled.shape == out.shape &&
         x.data_type == y.data_type && x.data_type == out.data_type;
}

template <class Op> int add_product(OperationParser<op::matmul>& parser, Tensor* x, Tensor* y, Tensor* out) {
  OperationParser<Op> product(parser.context, parser.source, parser.names);
  if constexpr (std::is_same_v<Op, op::binary_arithmetic>) product->function = 2;
  product->set_input("input0", x);
  product->set_input("input1", y);
  product->set_output("output", out);
  return product.finish();
}

// Whether one operand is a scalar of another type. Only matrix products support this.
bool scales_another_type(const Tensor& x, const Tensor& y) {
  return x.data_type != y.data_type && (x.num_elements() == 1 || y.num_elements() == 1);
}

// Whether the tensor is a vector, or a matrix with one row or column, and has a static shape.
bool is_vector_shaped(const Tensor& tensor) {
  const auto units = std::ranges::count(tensor.shape, 1);
  return tensor.rank() <= 2 && !tensor.has_dynamic_shape() && units + 1 >= static_cast<ptrdiff_t>(tensor.rank());
}

int parse_matmul(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return catch_read_failure(context, source, [&] {
    OperationParser<op::matmul> parser(context, source, names);
    Tensor* x = read_argument(parser, "x", "Failed to parse x argument");
    Tensor* y = read_argument(parser, "y", "Failed to parse y argument");
    bool transpose_x = parser.constant("transpose_x", false), transpose_y = parser.constant("transpose_y", false);
    Tensor* out = parser.add_output("output", 0);
    const auto is_matrix = [](const Tensor& tensor) { return tensor.rank() <= 2 && !tensor.has_dynamic_shape(); };
    if (!has_bf16({x, y, out}) && is_matrix(*x) && is_matrix(*y) && is_vector_shaped(*out) &&
        (is_vector_shaped(*x) || is_vector_shaped(*y)) && !scales_another_type(*x, *y)) {
      const Tensor* original_out = out;
      for (Tensor** tensor : {&x, &y, &out})
        if (is_vector_shaped(**tensor)) *tensor = as_vector(parser, *tensor, original_out);
    }
    if (!has_bf16({x, y, out})) {
      if (x->rank() == 1 && y->rank() == 1 && out->num_elements() == 1)
        return add_product<op::dot_product>(parser, x, y, out);
      if (is_scaling(*x, *y, *out)) return add_product<op::binary_arithmetic>(parser, x, y, out);
      if (x->rank() == 1 && is_weight(*y)) return add_matvec(parser, {x, y, nullptr, out}, !transpose_y);
      if (y->rank() == 1 && is_weight(*x)) return add_matvec(parser, {y, x, nullptr, out}, transpose_x);
      if (x->rank() > 1 && !transpose_x && is_weight(*y) && has_few_rows(count_rows(*x), context))
        return add_matvec(parser, {x, y, nullptr, out}, !transpose_y);
    }
    // A vector becomes a matrix with one row if it is the left operand, or with one column if it is the right one. The
    // result doesn't have this dimension.
    size_list shape = out->shape;
    const bool is_row = x->rank() == 1, is_column = y->rank() == 1;
    if (is_row) {
      x = add_reshape(parser, x, {1, x->shape[0]}, x->name() + "{reshape for matmul: " + out->name() + "}", false);
      shape.insert(is_column ? shape.end() : shape.end() - 1, 1);
      transpose_x = false;
    }
    if (is_column) {
      y = add_reshape(parser, y, {y->shape[0], 1}, y->name() + "{reshape for matmul: " + out->name() + "}", false);
      shape.push_back(1);
      transpose_y = false;
    }
    if (is_row && is_column) shape = {1, 1};
    if (is_row || is_column)
      parser->set_output("output",
                         add_reshape(parser, out, std::move(shape), out->name() + "{reshape for matmul output}", true));
    parser->set_input("input0", x);
    parser->set_input("input1", y);
    parser->transpose_x = transpose_x;
    parser->transpose_y = transpose_y;
    return parser.finish();
  });
}

}  // namespace

ReaderRows matmul_readers() { return {{"linear", parse_linear}, {"matmul", parse_matmul}}; }

}  // namespace velt::graph_compiler
