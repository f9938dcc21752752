#include "graph/compiler/fusion.h"
#include "graph/compiler/rewrite.h"
#include "ops/matvec/matvec_op.h"
#include "ops/reduction/reduce_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

bool is_single_row(const Tensor& tensor, PatternMatchResult&) {
  return tensor.rank() > 0 && std::all_of(tensor.shape.begin(), tensor.shape.end() - 1, [](auto n) { return n == 1; });
}

// Whether `row_sum` adds up each row of the elementwise product of "matrix" and "vector", and both have rows of the
// same length. A vector with a single element would be broadcast instead.
bool is_row_sum(const Tensor& row_sum, PatternMatchResult& match) {
  const auto& op = *producer_of<op::reduce>(&row_sum);
  const Tensor &vector = *match["vector"], &matrix = *match["matrix"];
  const auto last_axis = static_cast<int64_t>(op.input("input")->rank()) - 1;
  if (op.keep_dims || op.axes != std::vector{last_axis}) return false;
  if (vector.shape.back() != matrix.shape.back() || !matrix.is_contiguous()) return false;
  const VELTDataType type = matrix.data_type;
  return (type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16) && vector.data_type == type &&
         row_sum.data_type == type;
}

// Matches the row sums of the elementwise product of a vector and a constant matrix. They are a matrix-vector product.
PatternPointer make_row_sum_pattern() {
  const auto vector = make_any_pattern("vector", is_single_row);
  const auto matrix = make_constant_rank_k_pattern(2, "matrix");
  const auto product = commutative_op("mul", vector, matrix);
  return produced_by("reduce_sum", {{"input", product}}, {.predicate = is_row_sum});
}

// Replaces reduce_sum(vector * matrix) by the product of the matrix and the vector, which is computed with tensors of
// rank 1. If the vector or the result has more dimensions, `add_vector_reshape` adds a reshape before or after it. Its
// last argument is the final result: it tells on which side the reshape is, and is part of its name.
bool replace_row_sum_with_matvec(const PatternMatchResult& match) {
  Subgraph& block = *match.root->owner;
  Operation& sum = *block.find_sole_producer(match.root);
  auto product = std::make_unique<op::matvec>();
  product->set_input("vector", op::add_vector_reshape(block, sum, match["vector"], match.root));
  product->set_input("matrix", match["matrix"]);
  const bool needs_output_reshape = match.root->rank() != 1;
  if (!needs_output_reshape) {
    product->set_output("output", match.root);
    replace_root_producer(match, std::move(product), "matvec");
    return true;
  }
  // `replace_root_producer` can't be used, because the reshape produces the root now.
  product->kind = "matvec";
  product->type = "internal.matvec";
  product->location = sum.location;
  block.discard_operation(&sum);
  product->set_output("output", op::add_vector_reshape(block, sum, match.root, match.root));
  block.add_operation(std::move(product));
  return true;
}

}  // namespace

Fusions matvec_fusions() { return {{make_row_sum_pattern(), replace_row_sum_with_matvec}}; }

}  // namespace velt::graph_compiler
