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

// Adds a tensor with the same elements, whose shape only differs in dimensions of size 1: see `add_reshaped_copy`.
Tensor* add_reshape(OperationParser<op::matmul>& parser, Tensor* tensor, size_list shape, const std::string& name,
                    bool reads_new_tensor) {
  return add_reshaped_copy(parser.context.subgraph(), *parser.op, tensor, std::move(shape), name, reads_new_tensor);
}

Tensor* add_vector_reshape(OperationParser<op::matmul>& parser, Tensor* tensor, const Tensor* out) {
  return op::add_vector_reshape(parser.context.subgraph(), *parser.op, tensor, out);
}

constexpr int64_t unknown_count = -1;
int64_t multiply_sizes(std::span<const int64_t> sizes) {
  int64_t count = 1;
  for (const int64_t size : sizes)
    if (size < 0 || __builtin_mul_overflow(count, size, &count)) return unknown_count;
  return count;
}

// The number of rows of x (the product of all sizes except the last one), and the number of matrices.
struct row_counts { int64_t rows, batches; };
row_counts count_rows(const Tensor& x) {
  const std::span<const int64_t> outer_sizes = std::span(x.shape).first(x.rank() - 1);
  return {multiply_sizes(outer_sizes),
          multiply_sizes(outer_sizes.first(outer_sizes.empty() ? 0 : outer_sizes.size() - 1))};
}

// Whether x is one matrix with so few rows that matrix-vector products are faster than a matrix product.
bool prefers_matvec(const row_counts& counts, const ParserSubgraphContext& context) {
  const target_hardware hardware = get_target_hardware(context.get_options().target);
  const int64_t row_limit = hardware.matrix_extension || hardware.vxa_generation ? 4 : 16;
  return counts.rows != unknown_count && counts.rows < row_limit && counts.batches == 1;
}

// These functions check what the `matvec` operation requires: no bf16 tensors, and a matrix with a static shape.
bool has_bf16_tensor(std::initializer_list<const Tensor*> tensors) {
  return std::ranges::any_of(tensors, [](const Tensor* t) { return t && t->data_type == VELTDataTypeBFloat16; });
}
bool is_static_matrix(const Tensor& tensor) { return tensor.rank() == 2 && !tensor.has_dynamic_shape(); }

// Whether the weights are pruned, so that sparse matrix-vector products are faster for any number of rows. The number
// of rows must be static, or the weights must have an attribute with the batch size.
bool prefers_sparse_matvec(const Tensor& weight, const Tensor& out) {
  const auto has_attribute = [&](const char* attribute) { return weight.attribute_strings->contains(attribute); };
  return (has_attribute("VELT_pruned") || has_attribute("qef_sparse_bitmap")) &&
         (out.rank() == 1 || out.shape[out.rank() - 2] >= 0 || has_attribute("large_batch_size") ||
          has_attribute("small_batch_size"));
}

struct matvec_operands { Tensor *vector, *matrix, *bias, *out; };
int add_matvec(OperationParser<op::matmul>& parser, const matvec_operands& operands, bool transpose,
               bool keep_layout = false) {
  OperationParser<op::matvec> matvec(parser.context, parser.qef_op, parser.opsets);
  matvec->set_input("vector", operands.vector);
  matvec->set_input("matrix", operands.matrix);
  if (operands.bias) matvec->set_input("bias", operands.bias);
  matvec->set_output("output", operands.out);
  matvec->transpose = transpose;
  matvec->keep_layout = keep_layout;
  op::matvec& matvec_op = *matvec.op;
  matvec.add_operation_to_block();
  matvec_op.adapt_to_target();
  return 0;
}

template <class Op>
Tensor* read_required_argument(OperationParser<Op>& parser, const char* parameter, const char* message) {
  Tensor* tensor = read_tensor_argument(parser.context, parser.qef_op, parameter);
  if (!tensor) parser.fail(message);
  return tensor;
}

int parse_linear(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  return catch_read_failure(context, qef_op, [&] {
    OperationParser<op::matmul> parser(context, qef_op, opsets);
    Tensor* x = read_required_argument(parser, "x", " Failed to parse x argument");
    Tensor* weights = read_required_argument(parser, "weight", "Failed to parse weight argument");
    Tensor* bias = read_optional_tensor_argument(context, qef_op, "bias");
    Tensor* out = parser.add_output("output", 0);
    if (is_static_matrix(*weights) && !has_bf16_tensor({x, weights, bias, out})) {
      const row_counts counts = count_rows(*x);
      if (counts.rows == 1 && !x->has_dynamic_shape() && !out->has_dynamic_shape()) {
        const target_hardware hardware = get_target_hardware(context.get_options().target);
        const uint64_t cache_size = hardware.first_cache_size ? hardware.first_cache_size : hardware.second_cache_size;
        const bool exceeds_cache = cache_size < 2 * static_cast<uint64_t>(weights->data_size_in_bytes());
        x = add_vector_reshape(parser, x, out);
        return add_matvec(parser, {x, weights, bias, add_vector_reshape(parser, out, out)}, false, exceeds_cache);
      }
      const bool is_one_batch = counts.batches == 1 || counts.batches == unknown_count;
      if (prefers_matvec(counts, context) || (is_one_batch && prefers_sparse_matvec(*weights, *out)))
        return add_matvec(parser, {x, weights, bias, out}, false);
    }
    // `matmul` needs matrices, so a vector becomes a matrix with one row.
    if (x->rank() == 1) {
      x = add_reshape(parser, x, {1, x->shape[0]}, x->name() + "{reshape for matmul: " + out->name() + "}", false);
      parser->set_output(
          "output", add_reshape(parser, out, {1, out->shape[0]}, out->name() + "{reshape for matmul output}", true));
    }
    parser->set_input("input0", x);
    parser->set_input("input1", weights);
    if (bias) parser->set_input("bias", bias);
    parser->transpose_y = true;
    return parser.add_operation_to_block();
  });
}

// Whether one operand is a scalar, and the other operand has the shape and type of the result.
bool is_multiplication_by_scalar(const Tensor& x, const Tensor& y, const Tensor& out) {
  const Tensor& scaled = x.num_elements() == 1 ? y : x;
  return (x.num_elements() == 1 || y.num_elements() == 1) && scaled.shape == out.shape &&
         x.data_type == y.data_type && x.data_type == out.data_type;
}

template <class Op>
int add_elementwise_or_dot_product(OperationParser<op::matmul>& parser, Tensor* x, Tensor* y, Tensor* out) {
  OperationParser<Op> product_parser(parser.context, parser.qef_op, parser.opsets);
  if constexpr (std::is_same_v<Op, op::binary_arithmetic>) product_parser->function = 2;
  product_parser->set_input("input0", x);
  product_parser->set_input("input1", y);
  product_parser->set_output("output", out);
  return product_parser.add_operation_to_block();
}

// Whether one operand is a scalar, and the operands have different types. Only `matmul` supports this.
bool has_scalar_of_other_type(const Tensor& x, const Tensor& y) {
  return x.data_type != y.data_type && (x.num_elements() == 1 || y.num_elements() == 1);
}

// Whether the tensor has a static shape and is a vector, or a matrix with a single row or column.
bool is_vector_shaped(const Tensor& tensor) {
  const auto unit_size_count = std::ranges::count(tensor.shape, 1);
  return tensor.rank() <= 2 && !tensor.has_dynamic_shape() &&
         unit_size_count + 1 >= static_cast<ptrdiff_t>(tensor.rank());
}

int parse_matmul(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  return catch_read_failure(context, qef_op, [&] {
    OperationParser<op::matmul> parser(context, qef_op, opsets);
    Tensor* x = read_required_argument(parser, "x", "Failed to parse x argument");
    Tensor* y = read_required_argument(parser, "y", "Failed to parse y argument");
    bool transpose_x = parser.read_constant("transpose_x", false),
         transpose_y = parser.read_constant("transpose_y", false);
    Tensor* out = parser.add_output("output", 0);
    const auto is_matrix = [](const Tensor& tensor) { return tensor.rank() <= 2 && !tensor.has_dynamic_shape(); };
    if (!has_bf16_tensor({x, y, out}) && is_matrix(*x) && is_matrix(*y) && is_vector_shaped(*out) &&
        (is_vector_shaped(*x) || is_vector_shaped(*y)) && !has_scalar_of_other_type(*x, *y)) {
      const Tensor* original_out = out;
      for (Tensor** tensor : {&x, &y, &out})
        if (is_vector_shaped(**tensor)) *tensor = add_vector_reshape(parser, *tensor, original_out);
    }
    if (!has_bf16_tensor({x, y, out})) {
      if (x->rank() == 1 && y->rank() == 1 && out->num_elements() == 1)
        return add_elementwise_or_dot_product<op::dot_product>(parser, x, y, out);
      if (is_multiplication_by_scalar(*x, *y, *out))
        return add_elementwise_or_dot_product<op::binary_arithmetic>(parser, x, y, out);
      if (x->rank() == 1 && is_static_matrix(*y)) return add_matvec(parser, {x, y, nullptr, out}, !transpose_y);
      if (y->rank() == 1 && is_static_matrix(*x)) return add_matvec(parser, {y, x, nullptr, out}, transpose_x);
      if (x->rank() > 1 && !transpose_x && is_static_matrix(*y) && prefers_matvec(count_rows(*x), context))
        return add_matvec(parser, {x, y, nullptr, out}, !transpose_y);
    }
    // `matmul` needs matrices. A vector on the left becomes a matrix with one row, and a vector on the right a matrix
    // with one column. This dimension of size 1 is removed from the result.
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
    return parser.add_operation_to_block();
  });
}

}  // namespace

NamedReaders matmul_readers() { return {{"linear", parse_linear}, {"matmul", parse_matmul}}; }

}  // namespace velt::graph_compiler
