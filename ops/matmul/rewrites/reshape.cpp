// Rewrites that change the number of dimensions of a matrix product.
#include "foundation/target.h"
#include "graph/compiler/pattern.h"
#include "graph/compiler/rewrite.h"
#include "ops/data_movement/concat_op.h"
#include "ops/data_movement/indexed/indexed_op.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/data_movement/pad/pad_op.h"
#include "ops/data_movement/permute_op.h"
#include "ops/data_movement/reshape_op.h"
#include "ops/data_movement/static_copy.h"
#include "ops/matmul/rewrites/rewrites.h"

#include <algorithm>
#include <functional>
#include <numeric>
#include <ranges>

namespace velt::graph_compiler::op {
namespace {

Tensor* add_reshaped_tensor(const matmul& op, const Tensor& original, size_list shape) {
  Tensor* result = add_tensor_like(
      *op.owner, original, "reshape(of:" + original.name() + ", for: matmul(" + op.output("output")->name() + "))");
  result->set_shape(std::move(shape));
  return result;
}

// Returns the target shape for a reshape with dynamic sizes. In this shape, 0 keeps the size that `in` has in this
// dimension, counted from the last one, and -1 stands for the remaining elements.
std::vector<int32_t> make_target_shape(const Tensor& in, const Tensor& out) {
  const auto reversed_out = std::views::reverse(out.shape), reversed_in = std::views::reverse(in.shape);
  const ptrdiff_t kept_sizes = std::ranges::mismatch(reversed_out, reversed_in).in1 - reversed_out.begin();
  const size_t first_kept_dimension = out.rank() - size_t(kept_sizes);
  std::vector<int32_t> target_shape;
  for (size_t i = 0; i < out.rank(); ++i) {
    const bool is_dynamic = out.shape[i] < 0;
    if (!is_dynamic) target_shape.push_back(static_cast<int32_t>(out.shape[i]));
    else target_shape.push_back(i >= first_kept_dimension ? 0 : -1);
  }
  return target_shape;
}

// Adds an operation that reshapes `in` to `out`. `operation_type` is only a name for messages and dumps. For dynamic
// sizes, the target shape is a constant input, which is named after `name_source`.
void insert_reshape(const matmul& op, const char* operation_type, Tensor* in, Tensor* out, const Tensor* name_source) {
  auto reshape_op = std::make_unique<reshape>();
  reshape_op->kind = "reshape";
  reshape_op->type = operation_type;
  reshape_op->location = op.location;
  reshape_op->attributes = op.attributes;
  reshape_op->set_input("input", in);
  reshape_op->set_output("output", out);
  if (in->has_dynamic_shape() || out->has_dynamic_shape()) {
    auto target_shape =
        TensorConstant::make_int32("shape of( " + name_source->name() + " )", make_target_shape(*in, *out));
    reshape_op->set_input("shape", op.owner->add_tensor(std::move(target_shape)));
  }
  op.owner->add(std::move(reshape_op));
}

// Reshapes the left operand and the output of a matrix product to the given shapes.
void reshape_left_and_output(matmul& op, const std::string& name_prefix, size_list left_shape, size_list out_shape) {
  Tensor *x = op.input("input0"), *out = op.output("output");
  Tensor* reshaped = add_reshaped_tensor(op, *x, std::move(left_shape));
  Tensor* reshaped_out = add_reshaped_tensor(op, *out, std::move(out_shape));
  insert_reshape(op, (name_prefix + "_input.reshape").c_str(), x, reshaped, reshaped);
  op.set_input("input0", reshaped);
  op.set_output("output", reshaped_out);
  insert_reshape(op, (name_prefix + "_output.reshape").c_str(), reshaped_out, out, reshaped_out);
}

}  // namespace

// --- Merging the batch into the rows -------------------------------------------------------------------------------

// Whether all batch items of the left operand can be merged into one matrix, because they are multiplied by the same
// weights. For example, [8, 16, K] x [K, N] becomes [128, K] x [K, N]. Negative sizes are only known at run time.
bool matmul_collapse_fusable(const matmul& op) {
  const Tensor &x = *op.input("input0"), &weights = *op.input("input1"), &out = *op.output("output");
  const bool has_batches = out.rank() >= 3 && x.rank() == out.rank();
  if (!has_batches || op.transpose_x || x.shape.back() < 0) return false;
  if (weights.rank() != 2 || weights.has_dynamic_shape()) return false;
  if (!out.has_dynamic_shape()) return true;
  // Only the outermost size may be dynamic. If an inner size were dynamic, the reshape would copy the operand at each
  // execution. The product can merge the rows without a copy once it knows their sizes.
  const auto has_static_inner_sizes = [](const Tensor& tensor) {
    return std::all_of(tensor.shape.begin() + 1, tensor.shape.end(), [](int64_t size) { return size > 0; });
  };
  return !storage_root(&out)->is_function_output && has_static_inner_sizes(out) && has_static_inner_sizes(x);
}

bool do_collapse_matmul_batch(matmul& op) {
  Tensor *x = op.input("input0"), *out = op.output("output");
  const int64_t inner = x->shape.back(), columns = out->shape.back();
  const size_list& shape = out->has_dynamic_shape() ? x->shape : out->shape;
  const auto merged_sizes = std::span(shape).first(shape.size() - 1);
  const int64_t rows = count_dynamic_sizes(merged_sizes) > 0
                           ? -1
                           : std::accumulate(merged_sizes.begin(), merged_sizes.end(), int64_t{1}, std::multiplies<>());
  reshape_left_and_output(op, "matmul_collapse", {rows, inner}, {rows, columns});
  return true;
}

// --- Matrices that several batch items share -----------------------------------------------------------------------

namespace {

// A tensor that repeats each element of `source` along `axis`. Element i of `source` has the indices i * count to (i +
// 1) * count - 1.
struct repetition {
  Tensor* source = nullptr;
  size_t axis = 0;
  int64_t count = 0;
};

// Returns the repetition by an operation that repeats the whole tensor `source` along `axis`. The dimension must have
// size 1, because other elements wouldn't be adjacent to their repetitions.
repetition make_repetition_of_one(Tensor* source, size_t axis, size_t count) {
  if (source->shape[axis] != 1) return {};
  return {.source = source, .axis = axis, .count = int64_t(count)};
}

repetition find_repetition_by_tile(const tile& tile_op) {
  const bool has_constant_counts = !tile_op.find_input("reps");
  const auto is_repeated = [](int32_t repeat_count) { return repeat_count != 1; };
  if (!has_constant_counts || std::ranges::count_if(tile_op.reps, is_repeated) != 1) return {};
  const auto repeated_axis = std::ranges::find_if(tile_op.reps, is_repeated);
  return make_repetition_of_one(tile_op.input("input"), size_t(repeated_axis - tile_op.reps.begin()),
                                size_t(*repeated_axis));
}

// Finds a concatenation of identical inputs.
repetition find_repetition_by_concat(const concat& concat_op) {
  const auto& parts = concat_op.inputs();
  Tensor* const first_part = parts.begin()->second;
  const auto is_first_part = [&](const auto& part) { return part.second == first_part; };
  if (!std::ranges::all_of(parts, is_first_part)) return {};
  return make_repetition_of_one(first_part, size_t(concat_op.axis), parts.size());
}

// Finds a gather operation whose constant indices repeat each element, such as 0, 0, 1, 1, 2, 2.
repetition find_repetition_by_gather(const gather& gather_op) {
  Tensor* source = gather_op.input("input");
  const auto indices = read_constant_ints(gather_op.input("indices"));
  if (!indices || gather_op.form != index_form::slices || gather_op.batch_dims != 0) return {};
  if (source->rank() != gather_op.output("output")->rank()) return {};
  const auto axis = size_t(gather_op.axis);
  const int64_t source_size = source->shape[axis], index_count = int64_t(indices->size());
  if (source_size < 1 || index_count % source_size != 0) return {};
  const int64_t repeat_count = index_count / source_size;
  for (int64_t i = 0; i < index_count; ++i)
    if ((*indices)[size_t(i)] != i / repeat_count) return {};
  return {.source = source, .axis = axis, .count = repeat_count};
}

// Finds the operation that repeats a tensor. Returns an object without a source if there is none.
repetition find_repetition(const Tensor* tensor) {
  if (const auto* tile_op = producer_of<tile>(tensor)) return find_repetition_by_tile(*tile_op);
  if (const auto* concat_op = producer_of<concat>(tensor)) return find_repetition_by_concat(*concat_op);
  if (const auto* gather_op = producer_of<gather>(tensor)) return find_repetition_by_gather(*gather_op);
  return {};
}

// Right matrices that are repeated along a batch dimension. If `has_repetition_dimension`, `source` has a separate
// dimension of size 1 for the repetition, which a reshape has merged with the dimension before it.
struct repeated_matrices : repetition {
  bool has_repetition_dimension = false;
  bool are_transposed = false;                           // the matrices were transposed after they had been repeated
  size_t batch_axis() const { return has_repetition_dimension ? axis - 1 : axis; }
};

// Whether a reshape that merges two dimensions keeps all other sizes, even if some of them are dynamic.
bool keeps_unmerged_sizes(const reshape& reshape_op, size_t merged_axis) {
  const size_list& sizes = reshape_op.output("output")->shape;
  const Tensor* target_shape = reshape_op.find_input("shape");
  const auto target_sizes = target_shape ? read_constant_ints(target_shape) : std::nullopt;
  size_t unproven_end = sizes.size();                    // all sizes from this dimension on are kept
  if (target_sizes) {
    const auto is_kept = [&](size_t dimension) { return sizes[dimension] >= 0 || (*target_sizes)[dimension] == 0; };
    while (unproven_end > merged_axis + 1 && is_kept(unproven_end - 1)) --unproven_end;
  }
  // If only one of the other sizes is dynamic, the number of elements determines it.
  return count_dynamic_sizes(std::span(sizes).first(unproven_end)) < 2;
}

// Returns the permutation that has transposed each of the matrices, or null if there is none.
const permute* find_transpose(const Tensor& matrices) {
  const auto* transpose = producer_of<permute>(&matrices);
  if (!transpose) return nullptr;
  std::vector<int64_t> transposed_order(matrices.rank());
  std::iota(transposed_order.begin(), transposed_order.end(), 0);
  std::swap(transposed_order[transposed_order.size() - 2], transposed_order.back());
  return transpose->perm == transposed_order ? transpose : nullptr;
}

// Returns the shape of the repeated matrices, or an empty list if a size doesn't allow to share them.
size_list infer_repeated_shape(const repeated_matrices& match) {
  size_list shape = match.source->shape;
  if (match.has_repetition_dimension) {
    if (shape[match.axis] != 1) return {};
    shape.erase(shape.begin() + ptrdiff_t(match.axis));
  }
  int64_t& batch_size = shape[match.batch_axis()];
  if (batch_size < 0) return {};
  batch_size *= match.count;
  return shape;
}

// Finds out whether the model has repeated the right matrices, so that several batch items read equal ones. For
// example, a tile operation repeats [B, 1, K, N] to [B, 4, K, N], and a reshape merges this to [4 * B, K, N]. Returns
// an object without a source if the matrices aren't repeated.
repeated_matrices find_repeated_matrices(const matmul& op) {
  const Tensor *matrices = op.input("input1"), &x = *op.input("input0");
  const size_t rank = matrices->rank();
  // With the maximum rank, the batch can't be split, which adds a dimension.
  if (matrices->is_constant() || rank < 3 || rank == max_rank || x.rank() != rank) return {};
  const permute* transpose = find_transpose(*matrices);
  if (transpose) matrices = transpose->input("input");
  const auto* reshape_op = producer_of<reshape>(matrices);
  const Tensor* repeated = reshape_op ? reshape_op->input("input") : matrices;
  // The matrices may be repeated outside of the loop or branch that contains the product.
  if (repeated->owner != op.owner) return {};

  repeated_matrices match{find_repetition(repeated)};
  match.has_repetition_dimension = reshape_op != nullptr;
  match.are_transposed = transpose != nullptr;
  if (!match.source || match.count < 2) return {};
  // The reshape must have merged the repeated dimension with the one before it.
  if (match.has_repetition_dimension && match.axis == 0) return {};
  const size_t batch_axis = match.batch_axis();
  const bool is_matrix_dimension = batch_axis + 2 >= rank;
  if (is_matrix_dimension) return {};
  if (infer_repeated_shape(match) != matrices->shape || matrices->shape[batch_axis] != x.shape[batch_axis]) return {};
  if (reshape_op && !keeps_unmerged_sizes(*reshape_op, batch_axis)) return {};
  return match;
}

}  // namespace

bool matmul_repeated_matrices_fusable(const matmul& op) {
  if (!get_target_hardware(target_of(op)).is_host || op.preset_kernel_id || op.large_n_repack) return false;
  const repeated_matrices match = find_repeated_matrices(op);
  if (!match.source) return false;
  const Tensor &x = *op.input("input0"), &out = *op.output("output");
  const size_t outer_rank = match.batch_axis() + 1;
  const auto outer_sizes = std::span(out.shape).first(outer_rank);
  if (!std::ranges::equal(outer_sizes, std::span(x.shape).first(outer_rank))) return false;
  // A reshape can't produce a size of 0, because 0 in a target shape means that the old size is kept.
  return count_dynamic_sizes(outer_sizes) < 2 && std::ranges::count(outer_sizes, 0) == 0;
}

// Lets all batch items that share a matrix read the same one. For this, splits the batch dimension of the left operand
// and the output in two: the matrix is broadcast along the inner one. For example, [8, M, K] x [8, K, N] with two
// different matrices becomes [2, 4, M, K] x [2, 1, K, N]. If there is only a single matrix, it can be broadcast without
// a split.
bool do_share_repeated_matrices(matmul& op) {
  const repeated_matrices match = find_repeated_matrices(op);
  const size_t axis = match.batch_axis();
  const int64_t matrix_count = match.source->shape[axis];
  const auto split_batch = [&](size_list shape, int64_t inner_size) {
    shape[axis] = matrix_count;
    shape.insert(shape.begin() + ptrdiff_t(axis) + 1, inner_size);
    return shape;
  };
  Tensor* shared_matrices = match.source;
  const bool needs_split = match.has_repetition_dimension || matrix_count > 1;
  if (needs_split) {
    if (!match.has_repetition_dimension) {
      const std::string name = "expand_dims(of:" + shared_matrices->name() + ")";
      shared_matrices = add_reshaped_copy(*op.owner, op, operand_role::input, shared_matrices,
                                          split_batch(shared_matrices->shape, 1), name);
    }
    reshape_left_and_output(op, "matmul_repeated", split_batch(op.input("input0")->shape, match.count),
                            split_batch(op.output("output")->shape, match.count));
  }
  op.set_input("input1", shared_matrices);
  if (match.are_transposed) op.transpose_y = !op.transpose_y;
  return true;
}

// --- Wide weights in groups of columns -----------------------------------------------------------------------------

namespace {

// Returns the number of columns in a group of packed weights. The rows of a group are contiguous.
int64_t columns_per_group(const matmul& op) {
  const int64_t group_bytes = get_vxa_generation(op) < 2 ? 128 : 4096;
  return group_bytes / element_bytes(op.input("input1")->data_type);
}

}  // namespace

bool matmul_large_n_repack_fusable(const matmul& op) {
  const Tensor& weights = *op.input("input1");
  if (!has_korv_optimizations(op) || !weights.is_constant()) return false;
  if (op.preset_kernel_id || op.large_n_repack || op.transpose_x || op.find_input("bias")) return false;
  if (op.output("output")->rank() != 2 || weights.rank() != 2) return false;
  const int64_t columns = weights.shape[op.transpose_y ? 0 : 1], group_columns = columns_per_group(op);
  return columns > group_columns && columns % group_columns == 0;
}

// Repacks the weights from [K, N] or [N, K] to [N / W, K, W], for groups of W columns.
bool do_large_n_repack(matmul& op) {
  const auto* weights = static_cast<const TensorConstant*>(op.input("input1"));
  const size_t n_axis = op.transpose_y ? 0 : 1, k_axis = op.transpose_y ? 1 : 0;
  const int64_t n_stride = weights->strides[n_axis], k_stride = weights->strides[k_axis];
  const int64_t group_columns = columns_per_group(op);
  const int64_t group_count = weights->shape[n_axis] / group_columns;
  const int64_t inner = weights->shape[k_axis];
  auto grouped = std::make_unique<TensorConstant>(*weights);
  grouped->set_name("group(" + weights->name() + ", for=" + op.output("output")->name() + ")");
  grouped->set_shape({group_count, inner, group_columns});
  const copy_axis column_axis{.size = size_t(group_columns), .out_stride = 1, .in_stride = n_stride};
  const copy_axis inner_axis{.size = size_t(inner), .out_stride = group_columns, .in_stride = k_stride};
  const copy_axis group_axis{
      .size = size_t(group_count), .out_stride = inner * group_columns, .in_stride = group_columns * n_stride};
  const copy_axis axes[] = {column_axis, inner_axis, group_axis};
  set_copy_generator(*grouped, {{.source = weights, .nest = plan_copy(axes)}});
  op.set_input("input1", op.owner->add_tensor(std::move(grouped)));
  op.transpose_y = false;
  op.large_n_repack = true;
  return true;
}

}  // namespace velt::graph_compiler::op
