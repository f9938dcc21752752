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

Tensor* add_vector_reshape(OperationParser<op::matmul>& parser, Tensor* tensor, const Tensor* out) {
  return op::add_vector_reshape(parser.context.subgraph(), *parser.op, tensor, out);
}

// The number of rows of x (the product of all sizes except the last one), and the number of matrices.
struct row_counts { int64_t rows, batches; };
row_counts count_rows(const Tensor& x) {
  const std::span<const int64_t> outer_sizes = std::span(x.shape).first(x.rank() - 1);
  const size_t batch_rank = outer_sizes.empty() ? 0 : outer_sizes.size() - 1;
  return {.rows = multiply_sizes(outer_sizes), .batches = multiply_sizes(outer_sizes.first(batch_rank))};
}

// Whether x is one matrix with so few rows that matrix-vector products are faster than a matrix product.
bool prefers_matvec(const row_counts& counts, const ParserSubgraphContext& context) {
  const target_hardware hardware = get_target_hardware(context.get_options().target);
  const bool has_matrix_accelerator = hardware.matrix_extension || hardware.vxa_generation;
  const int64_t row_limit = has_matrix_accelerator ? 4 : 16;
  return counts.rows != unknown_size && counts.rows < row_limit && counts.batches == 1;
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
  const bool is_pruned = has_attribute("VELT_pruned") || has_attribute("qef_sparse_bitmap");
  const bool has_static_row_count = out.rank() == 1 || out.shape[out.rank() - 2] >= 0;
  return is_pruned &&
         (has_static_row_count || has_attribute("large_batch_size") || has_attribute("small_batch_size"));
}

// Parameters of the operation `matvec`, which computes out = vector x matrix + bias. `vector` and `out` may also have
// several rows.
struct matvec_parameters {
  Tensor *vector, *matrix;
  Tensor* bias = nullptr;                // null if there is no bias
  Tensor* out;
  bool transpose = false;                // the matrix is [K, N], otherwise [N, K]
  bool keep_layout = false;              // the matrix is too large to store it in another layout
};

void add_matvec(const OperationParser<op::matmul>& parser, const matvec_parameters& parameters) {
  OperationParser<op::matvec> matvec(parser.context, parser.qef_op, parser.opsets);
  matvec->set_input("vector", parameters.vector);
  matvec->set_input("matrix", parameters.matrix);
  if (parameters.bias) matvec->set_input("bias", parameters.bias);
  matvec->set_output("output", parameters.out);
  matvec->transpose = parameters.transpose;
  matvec->keep_layout = parameters.keep_layout;
  op::matvec& added_operation = *matvec.op;
  matvec.add_operation_to_block();
  added_operation.adapt_to_target();
}

// The operands and the result of a matrix product as the model states them: each may also be a vector.
struct product_operands {
  Tensor *x, *y;
  Tensor* bias = nullptr;                // null if there is no bias
  Tensor* out;
  bool transpose_x = false, transpose_y = false;
};

// Adds a copy of an operand to a new tensor. `shape` may only differ from the operand's shape in dimensions of size 1.
// The name of the new tensor contains that of the product's result.
Tensor* reshape_operand(const OperationParser<op::matmul>& parser, Tensor* operand, size_list shape,
                        const small_string& result_name) {
  const std::string name = operand->name() + "{reshape for matmul: " + result_name + "}";
  return add_reshaped_copy(parser.context.subgraph(), *parser.op, operand_role::input, operand, std::move(shape), name);
}

// Returns a new tensor with another shape, and adds a copy from the new tensor to `out`.
Tensor* reshape_result(const OperationParser<op::matmul>& parser, Tensor* out, size_list shape) {
  const std::string name = out->name() + "{reshape for matmul output}";
  return add_reshaped_copy(parser.context.subgraph(), *parser.op, operand_role::output, out, std::move(shape), name);
}

// Adds the operation `matmul`, which needs matrices. A vector on the left becomes a matrix with one row, and a vector
// on the right a matrix with one column. This dimension of size 1 is removed from the result. `parser` creates the
// operation, and must already have the output `product.out`.
void add_matmul(OperationParser<op::matmul>& parser, product_operands product) {
  const bool is_row = product.x->rank() == 1;
  const bool is_column = product.y->rank() == 1;
  if (is_row) {
    product.x = reshape_operand(parser, product.x, {1, product.x->shape[0]}, product.out->name());
    product.transpose_x = false;
  }
  if (is_column) {
    product.y = reshape_operand(parser, product.y, {product.y->shape[0], 1}, product.out->name());
    product.transpose_y = false;
  }
  if (is_row || is_column) {
    size_list shape = product.out->shape;
    if (is_row && is_column) shape = {1, 1};
    else if (is_row) shape.insert(shape.end() - 1, 1);
    else shape.push_back(1);
    parser->set_output("output", reshape_result(parser, product.out, std::move(shape)));
  }
  parser->set_input("input0", product.x);
  parser->set_input("input1", product.y);
  if (product.bias) parser->set_input("bias", product.bias);
  parser->transpose_x = product.transpose_x;
  parser->transpose_y = product.transpose_y;
  parser.add_operation_to_block();
}

Tensor* read_required_argument(const OperationParser<op::matmul>& parser, const char* parameter, const char* message) {
  Tensor* tensor = read_tensor_argument(parser.context, parser.qef_op, parameter);
  if (!tensor) fail_reading(message);
  return tensor;
}

// --- linear ---

// Adds a linear layer whose input has a single row. Both the input and the result are reshaped to vectors.
void add_single_row_layer(OperationParser<op::matmul>& parser, const product_operands& layer) {
  const target_hardware hardware = get_target_hardware(parser.context.get_options().target);
  const uint64_t cache_size = hardware.first_cache_size ? hardware.first_cache_size : hardware.second_cache_size;
  const auto weight_bytes = static_cast<uint64_t>(layer.y->data_size_in_bytes());
  Tensor* const vector = add_vector_reshape(parser, layer.x, layer.out);
  Tensor* const out = add_vector_reshape(parser, layer.out, layer.out);
  add_matvec(parser, {.vector = vector,
                      .matrix = layer.y,
                      .bias = layer.bias,
                      .out = out,
                      .keep_layout = 2 * weight_bytes > cache_size});
}

// Reads the operator `linear`, which multiplies x by the transposed weights and adds a bias. Uses matrix-vector
// products (`matvec`) if x is one matrix with few rows (see `prefers_matvec`), or if the weights are sparse. `matvec`
// needs a matrix with static sizes, and no bf16 tensors.
void parse_linear(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  OperationParser<op::matmul> parser(context, qef_op, opsets);
  Tensor* const x = read_required_argument(parser, "x", " Failed to parse x argument");
  Tensor* const weights = read_required_argument(parser, "weight", "Failed to parse weight argument");
  Tensor* const bias = read_optional_tensor_argument(context, qef_op, "bias");
  Tensor* const out = parser.add_output("output");
  const product_operands layer = {.x = x, .y = weights, .bias = bias, .out = out, .transpose_y = true};
  const bool supports_matvec = is_static_matrix(*weights) && !has_bf16_tensor({x, weights, bias, out});
  if (!supports_matvec) return add_matmul(parser, layer);

  const row_counts counts = count_rows(*x);
  // `add_single_row_layer` also adds a `matvec`, but reshapes x and the result to vectors.
  if (counts.rows == 1 && !x->has_dynamic_shape() && !out->has_dynamic_shape())
    return add_single_row_layer(parser, layer);
  // The number of batches may also only be known at run time.
  const bool may_be_one_batch = counts.batches == 1 || counts.batches == unknown_size;
  if (prefers_matvec(counts, context) || (may_be_one_batch && prefers_sparse_matvec(*weights, *out)))
    return add_matvec(parser, {.vector = x, .matrix = weights, .bias = bias, .out = out});
  add_matmul(parser, layer);
}

// --- matmul ---

// Whether one operand is a scalar, and the other operand has the shape and type of the result.
bool is_multiplication_by_scalar(const Tensor& x, const Tensor& y, const Tensor& out) {
  const bool has_scalar = x.num_elements() == 1 || y.num_elements() == 1;
  const Tensor& scaled = x.num_elements() == 1 ? y : x;
  return has_scalar && scaled.shape == out.shape && x.data_type == y.data_type && x.data_type == out.data_type;
}

// Whether one operand is a scalar, and the operands have different types. Only `matmul` supports this.
bool has_scalar_of_other_type(const Tensor& x, const Tensor& y) {
  return x.data_type != y.data_type && (x.num_elements() == 1 || y.num_elements() == 1);
}

bool is_static_matrix_or_vector(const Tensor& tensor) { return tensor.rank() <= 2 && !tensor.has_dynamic_shape(); }

// Whether the tensor has a static shape and is a vector, or a matrix with a single row or column.
bool is_vector_shaped(const Tensor& tensor) {
  const auto unit_size_count = std::ranges::count(tensor.shape, 1);
  return is_static_matrix_or_vector(tensor) && unit_size_count + 1 >= static_cast<ptrdiff_t>(tensor.rank());
}

// Reshapes matrices with a single row or column to vectors if the product of the matrices is a matrix-vector product.
void reshape_to_vectors(OperationParser<op::matmul>& parser, product_operands& product) {
  const Tensor &x = *product.x, &y = *product.y;
  if (!is_static_matrix_or_vector(x) || !is_static_matrix_or_vector(y)) return;
  const bool is_matrix_vector_product = (is_vector_shaped(x) || is_vector_shaped(y)) && is_vector_shaped(*product.out);
  if (!is_matrix_vector_product || has_scalar_of_other_type(x, y)) return;
  const Tensor* original_out = product.out;
  for (Tensor** tensor : {&product.x, &product.y, &product.out})
    if (is_vector_shaped(**tensor)) *tensor = add_vector_reshape(parser, *tensor, original_out);
}

// The operations that can compute a matrix product.
enum class product_algorithm { dot_product, multiplication, vector_by_matrix, matrix_by_vector, matmul };

product_algorithm choose_algorithm(const product_operands& product, const ParserSubgraphContext& context) {
  const Tensor &x = *product.x, &y = *product.y, &out = *product.out;
  if (has_bf16_tensor({&x, &y, &out})) return product_algorithm::matmul;
  if (x.rank() == 1 && y.rank() == 1 && out.num_elements() == 1) return product_algorithm::dot_product;
  if (is_multiplication_by_scalar(x, y, out)) return product_algorithm::multiplication;
  if (x.rank() == 1 && is_static_matrix(y)) return product_algorithm::vector_by_matrix;
  if (y.rank() == 1 && is_static_matrix(x)) return product_algorithm::matrix_by_vector;
  const bool has_contiguous_rows = x.rank() > 1 && !product.transpose_x;
  if (has_contiguous_rows && is_static_matrix(y) && prefers_matvec(count_rows(x), context))
    return product_algorithm::vector_by_matrix;
  return product_algorithm::matmul;
}

void add_dot_product(const OperationParser<op::matmul>& parser, const product_operands& product) {
  OperationParser<op::dot_product> dot_product(parser.context, parser.qef_op, parser.opsets);
  dot_product->set_input("input0", product.x);
  dot_product->set_input("input1", product.y);
  dot_product->set_output("output", product.out);
  dot_product.add_operation_to_block();
}

void add_multiplication(const OperationParser<op::matmul>& parser, const product_operands& product) {
  OperationParser<op::binary_arithmetic> multiplication(parser.context, parser.qef_op, parser.opsets);
  multiplication->function = VELTArithmeticMul;
  multiplication->set_input("input0", product.x);
  multiplication->set_input("input1", product.y);
  multiplication->set_output("output", product.out);
  multiplication.add_operation_to_block();
}

// Reads the operator `matmul`, whose operands may also be vectors or scalars. Adds the operation that is fastest for
// their sizes: a dot product, a multiplication by a scalar, a matrix-vector product, or a general matrix product.
void parse_matmul(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  OperationParser<op::matmul> parser(context, qef_op, opsets);
  Tensor* const x = read_required_argument(parser, "x", "Failed to parse x argument");
  Tensor* const y = read_required_argument(parser, "y", "Failed to parse y argument");
  const bool transpose_x = parser.read_constant<bool>("transpose_x");
  const bool transpose_y = parser.read_constant<bool>("transpose_y");
  Tensor* const out = parser.add_output("output");
  product_operands product = {.x = x, .y = y, .out = out, .transpose_x = transpose_x, .transpose_y = transpose_y};
  const bool may_use_matvec = !has_bf16_tensor({x, y, out});  // matrix-vector products don't support bf16
  if (may_use_matvec) reshape_to_vectors(parser, product);
  switch (choose_algorithm(product, context)) {
    case product_algorithm::dot_product: return add_dot_product(parser, product);
    case product_algorithm::multiplication: return add_multiplication(parser, product);
    case product_algorithm::vector_by_matrix:
      return add_matvec(
          parser, {.vector = product.x, .matrix = product.y, .out = product.out, .transpose = !product.transpose_y});
    case product_algorithm::matrix_by_vector:
      return add_matvec(
          parser, {.vector = product.y, .matrix = product.x, .out = product.out, .transpose = product.transpose_x});
    case product_algorithm::matmul: return add_matmul(parser, product);
  }
}

}  // namespace

NamedReaders matmul_readers() { return {{"linear", parse_linear}, {"matmul", parse_matmul}}; }

}  // namespace velt::graph_compiler
