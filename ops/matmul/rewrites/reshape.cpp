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

// Adds an operation that reshapes `in` to `out`. For dynamic sizes, the target shape is a constant input. In this
// shape, 0 keeps the size that `in` has in this dimension, counted from the last one, and -1 stands for the remaining
// elements.
void insert_reshape(const matmul& op, const char* operation_type, Tensor* in, Tensor* out, const Tensor* name_source) {
  auto reshape_op = std::make_unique<reshape>();
  reshape_op->kind = "reshape";
  reshape_op->type = operation_type;
  reshape_op->location = op.location;
  reshape_op->attributes = op.attributes;
  reshape_op->set_input("input", in);
  reshape_op->set_output("output", out);
  if (in->has_dynamic_shape() || out->has_dynamic_shape()) {
    const auto first_changed_size =
        std::ranges::mismatch(std::views::reverse(out->shape), std::views::reverse(in->shape)).in1;
    std::vector<int32_t> sizes;
    for (auto size = out->shape.begin(); size != out->shape.end(); ++size)
      sizes.push_back(*size >= 0 ? static_cast<int32_t>(*size) : size < first_changed_size.base() ? -1 : 0);
    reshape_op->set_input("shape", op.owner->add_tensor(
                                       TensorConstant::make_int32("shape of( " + name_source->name() + " )", sizes)));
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

bool matmul_collapse_fusable(const matmul& op) {
  const Tensor &x = *op.input("input0"), &weights = *op.input("input1"), &out = *op.output("output");
  if (out.rank() < 3 || out.rank() != x.rank() || weights.rank() != 2 || op.transpose_x ||
      weights.has_dynamic_shape() || x.shape.back() < 0)
    return false;
  if (!out.has_dynamic_shape()) return true;
  // Only the outermost size may be dynamic. If an inner size were dynamic, the reshape would copy the operand at each
  // execution. The product can merge the rows without a copy once it knows their sizes.
  const auto is_positive = [](int64_t size) { return size > 0; };
  return !storage_root(&out)->is_function_output && std::all_of(out.shape.begin() + 1, out.shape.end(), is_positive) &&
         std::all_of(x.shape.begin() + 1, x.shape.end(), is_positive);
}

bool do_collapse_matmul_batch(matmul& op) {
  Tensor *x = op.input("input0"), *out = op.output("output");
  const int64_t inner = x->shape.back(), columns = out->shape.back();
  const Tensor* row_shape_source = out->has_dynamic_shape() ? x : out;
  int64_t rows = 1;
  for (size_t i = 0; i + 1 < row_shape_source->rank(); ++i)
    rows = row_shape_source->shape[i] < 0 || rows < 0 ? -1 : rows * row_shape_source->shape[i];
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

// Finds the operation that repeats a tensor: a tile, a concat of identical inputs, or a gather with constant indices.
repetition find_repetition(const Tensor* tensor) {
  const auto make_repetition_of_one = [](Tensor* source, size_t axis, size_t count) {
    return source->shape[axis] == 1 ? repetition{source, axis, int64_t(count)} : repetition{};
  };
  if (const auto* tile_op = producer_of<tile>(tensor); tile_op && !tile_op->find_input("reps")) {
    const auto is_repeated = [](int32_t repeat_count) { return repeat_count != 1; };
    const auto repeated_axis = std::ranges::find_if(tile_op->reps, is_repeated);
    if (std::ranges::count_if(tile_op->reps, is_repeated) == 1)
      return make_repetition_of_one(tile_op->input("input"), size_t(repeated_axis - tile_op->reps.begin()),
                                    size_t(*repeated_axis));
  } else if (const auto* concat_op = producer_of<concat>(tensor)) {
    const auto& parts = concat_op->inputs();
    const auto is_same_tensor = [&](const auto& part) { return part.second == parts.begin()->second; };
    if (std::ranges::all_of(parts, is_same_tensor))
      return make_repetition_of_one(parts.begin()->second, size_t(concat_op->axis), parts.size());
  } else if (const auto* gather_op = producer_of<gather>(tensor)) {
    Tensor* source = gather_op->input("input");
    const auto axis = size_t(gather_op->axis);
    const auto indices = read_constant_ints(gather_op->input("indices"));
    if (!indices || gather_op->form != index_form::slices || gather_op->batch_dims != 0 ||
        source->rank() != tensor->rank() || source->shape[axis] < 1 ||
        int64_t(indices->size()) % source->shape[axis] != 0)
      return {};
    const int64_t count = int64_t(indices->size()) / source->shape[axis];
    for (size_t i = 0; i < indices->size(); ++i)
      if ((*indices)[i] != int64_t(i) / count) return {};
    return {source, axis, count};
  }
  return {};
}

// Right matrices that are repeated along a batch dimension. If `has_repetition_dimension`, `source` has a separate
// dimension of size 1 for the repetition, which a reshape has merged with the dimension before it.
struct repeated_matrices : repetition {
  // `are_transposed`: whether the matrices were transposed after they had been repeated
  bool has_repetition_dimension = false, are_transposed = false;
  size_t batch_axis() const { return axis - has_repetition_dimension; }
};

// Whether a reshape that merges two dimensions keeps all other sizes, even if some of them are dynamic.
bool keeps_unmerged_sizes(const reshape& reshape_op, size_t merged_axis) {
  const size_list& sizes = reshape_op.output("output")->shape;
  const Tensor* target_shape = reshape_op.find_input("shape");
  const auto target_sizes = target_shape ? read_constant_ints(target_shape) : std::nullopt;
  size_t undetermined_end = sizes.size();
  while (target_sizes && undetermined_end > merged_axis + 1 &&
         (sizes[undetermined_end - 1] >= 0 || (*target_sizes)[undetermined_end - 1] == 0))
    --undetermined_end;
  return count_dynamic_sizes(std::span(sizes).first(undetermined_end)) < 2;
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

repeated_matrices find_repeated_matrices(const matmul& op) {
  const Tensor *matrices = op.input("input1"), &x = *op.input("input0");
  if (matrices->is_constant() || matrices->rank() < 3 || matrices->rank() == max_rank || x.rank() != matrices->rank())
    return {};
  const permute* transpose = find_transpose(*matrices);
  if (transpose) matrices = transpose->input("input");
  const auto* reshape_op = producer_of<reshape>(matrices);
  const Tensor* repeated = reshape_op ? reshape_op->input("input") : matrices;
  if (repeated->owner != op.owner) return {};          // the matrices are repeated outside of the loop or branch that
                                                       // contains the product
  const repeated_matrices match{find_repetition(repeated), reshape_op != nullptr, transpose != nullptr};
  const size_t axis = match.batch_axis();
  if (!match.source || match.count < 2 || match.axis < match.has_repetition_dimension || axis + 2 >= matrices->rank())
    return {};
  size_list sizes = match.source->shape;
  if (reshape_op && sizes[match.axis] != 1) return {};  // the separate dimension must have size 1
  if (reshape_op) sizes.erase(sizes.begin() + ptrdiff_t(match.axis));
  if (sizes[axis] < 0) return {};
  sizes[axis] *= match.count;
  const bool is_supported = sizes == matrices->shape && sizes[axis] == x.shape[axis] &&
                            (!reshape_op || keeps_unmerged_sizes(*reshape_op, axis));
  return is_supported ? match : repeated_matrices{};
}

}  // namespace

bool matmul_repeated_matrices_fusable(const matmul& op) {
  if (!get_target_hardware(target_of(op)).is_host || op.preset_kernel_id || op.large_n_repack) return false;
  const repeated_matrices match = find_repeated_matrices(op);
  const Tensor &x = *op.input("input0"), &out = *op.output("output");
  const auto outer_batch_sizes = std::span(out.shape).first(match.batch_axis() + 1);
  // A reshape can't produce a size of 0, because 0 in a target shape means that the old size is kept.
  return match.source && count_dynamic_sizes(outer_batch_sizes) < 2 && std::ranges::count(outer_batch_sizes, 0) == 0 &&
         std::ranges::equal(outer_batch_sizes, std::span(x.shape).first(outer_batch_sizes.size()));
}

// Lets all batch items that share a matrix read the same one. For this, splits the batch dimension of the left operand
// and the output in two: the matrix is broadcast along the inner one. If there is only a single matrix, it can be
// broadcast without a split.
bool do_share_repeated_matrices(matmul& op) {
  const repeated_matrices match = find_repeated_matrices(op);
  const size_t axis = match.batch_axis();
  const int64_t matrix_count = match.source->shape[axis];
  const auto split_axis = [&](size_list sizes, int64_t outer_size, int64_t inner_size) {
    sizes[axis] = outer_size;
    sizes.insert(sizes.begin() + ptrdiff_t(axis) + 1, inner_size);
    return sizes;
  };
  Tensor* shared_matrices = match.source;
  if (match.has_repetition_dimension || matrix_count > 1) {
    if (!match.has_repetition_dimension)
      shared_matrices =
          add_reshaped_copy(*op.owner, op, shared_matrices, split_axis(shared_matrices->shape, matrix_count, 1),
                            "expand_dims(of:" + shared_matrices->name() + ")", false);
    reshape_left_and_output(op, "matmul_repeated", split_axis(op.input("input0")->shape, matrix_count, match.count),
                            split_axis(op.output("output")->shape, matrix_count, match.count));
  }
  op.set_input("input1", shared_matrices);
  op.transpose_y ^= match.are_transposed;
  return true;
}

// --- Wide weights in groups of columns -----------------------------------------------------------------------------

namespace {

// Returns the number of columns in a group of packed weights. The rows of a group are contiguous.
int64_t columns_per_group(const matmul& op) {
  const int64_t group_bytes = get_target_hardware(target_of(op)).vxa_generation < 2 ? 128 : 4096;
  return group_bytes / element_bytes(op.input("input1")->data_type);
}

}  // namespace

bool matmul_large_n_repack_fusable(const matmul& op) {
  const uint32_t optimizations = op.owner->options()->get_predefined_optimizations();
  const Tensor& weights = *op.input("input1");
  if (optimizations != PredefinedOptimization::KORV && optimizations != PredefinedOptimization::KORV_noint4)
    return false;
  if (op.preset_kernel_id || op.large_n_repack || op.transpose_x || op.find_input("bias") ||
      op.output("output")->rank() != 2 ||
      weights.rank() != 2 || !weights.is_constant())
    return false;
  const int64_t columns = weights.shape[op.transpose_y ? 0 : 1], group_columns = columns_per_group(op);
  return columns > group_columns && columns % group_columns == 0;
}

bool do_large_n_repack(matmul& op) {
  const auto* weights = static_cast<const TensorConstant*>(op.input("input1"));
  const size_t n_axis = op.transpose_y ? 0 : 1, k_axis = 1 - n_axis;
  const int64_t group_columns = columns_per_group(op), group_count = weights->shape[n_axis] / group_columns,
                inner = weights->shape[k_axis];
  auto grouped = std::make_unique<TensorConstant>(*weights);
  grouped->set_name("group(" + weights->name() + ", for=" + op.output("output")->name() + ")");
  grouped->set_shape({group_count, inner, group_columns});
  const copy_axis axes[] = {{size_t(group_columns), 1, weights->strides[n_axis]},
                            {size_t(inner), group_columns, weights->strides[k_axis]},
                            {size_t(group_count), inner * group_columns, group_columns * weights->strides[n_axis]}};
  set_copy_generator(*grouped, {{weights, plan_copy(axes)}});
  op.set_input("input1", op.owner->add_tensor(std::move(grouped)));
  op.transpose_y = false;
  op.large_n_repack = true;
  return true;
}

}  // namespace velt::graph_compiler::op
