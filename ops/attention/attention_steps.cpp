#include "ops/attention/attention_steps.h"

#include "foundation/small_vector.h"
#include "graph/ir/kernel_info.h"
#include "ops/activation/records.h"
#include "ops/data_movement/records.h"
#include "ops/matmul/product.h"

#include <velt/functions.h>

#include <algorithm>

namespace velt {
namespace {

// in bytes; smaller score matrices stay in the caches even without fusion
constexpr uint64_t min_score_bytes = 1 << 18;

bool is_binary(uint32_t kernel) {
  return kernel == KERNEL_ARITHMETIC_BINARY || kernel == KERNEL_ARITHMETIC_BINARY_DYNAMIC;
}
bool is_select(uint32_t kernel) {
  return kernel == KERNEL_ARITHMETIC_TERNARY || kernel == KERNEL_ARITHMETIC_TERNARY_DYNAMIC;
}
bool is_softmax(uint32_t kernel) { return kernel == KERNEL_SOFTMAX || kernel == KERNEL_SOFTMAX_DYNAMIC; }
bool is_reshape(uint32_t kernel) { return kernel == KERNEL_COPY_RESHAPE_DYNAMIC; }
bool is_view(uint32_t kernel) {
  const KernelInfo* const row = find_kernel(kernel);
  return row && row->is_alias;
}

// Reverses `merge_batch_into_rows`: splits the rows of a product into batch items that share the right matrix.
void split_rows_into_batch(velt_graph_matmul_params& product, uint64_t rows) {
  if (product.rows == rows || product.rows % rows != 0 || product.transpose_x ||
      product.batch_rank == std::size(product.batch_size))
    return;
  const uint64_t i = product.batch_rank++;
  product.batch_size[i] = product.rows / rows;
  product.right_batch_stride[i] = 0;
  product.left_batch_stride[i] = rows * product.left_row_stride;
  product.out_batch_stride[i] = rows * product.out_row_stride;
  product.rows = rows;
}

// The inputs of a matrix product.
enum matmul_input : size_t { right_matrix_input, left_matrix_input, bias_input };

// Follows the operations of an attention step by step. The result of each step must be an operand of the next one.
class attention_matcher {
 public:
  attention_matcher(const GraphInternal& context, std::span<const IR::SerializedOperationV3> operations,
                    bool is_planning)
      : context_(context), operations_(operations), has_data_(!is_planning) {}

  // Whether the operations are the steps of an attention, and sets `attention`. Matches them one after another: scores
  // = queries * keys, an optional scale and masks, the softmax, and its product with the values. If a step up to the
  // softmax matches, its result becomes `current_result_`, which the next step must read. The tensor that owns the
  // result's memory is appended to `result_storages_`, which begins with the scores and ends with the attention
  // weights, the result of the softmax.
  //
  // `may_be_attention` must accept the kernels of all steps before the softmax.
  bool match(attention_operations& attention) {
    if (!match_score_matmul(attention)) return false;
    advance_to_next_step();
    if (match_scale(attention)) advance_to_next_step();
    if (match_boolean_mask(attention)) advance_to_next_step();
    if (match_additive_mask(attention)) advance_to_next_step();
    if (!match_softmax()) return false;
    advance_to_next_step();
    if (!match_output_matmul(attention)) return false;
    attention.operation_count = op_index_ + 1;
    attention.score_buffer = get_workspace_memory(context_, *result_storages_.front());
    attention.weight_buffer = get_workspace_memory(context_, *result_storages_.back());
    return load_operands_of_both_matmuls(operations_[op_index_], attention) &&
           are_results_unused_elsewhere(attention.operation_count);
  }

 private:
  using tensor = const IR::SerializedTensor*;

  // --- Steps. Each function returns whether the current operation is this step, and loads the step's operands. ---

  bool match_score_matmul(attention_operations& attention) {
    constexpr uint64_t min_queries = 8;
    const auto product = resolve_product(context_, current_op());
    if (!product || product->rows < min_queries || product->inner == 0) return false;
    attention.score_matmul = *product;
    const tensor scores = get_output(current_op());
    if (!set_current_result(scores) || !load_shape(scores, attention.score_shape)) return false;
    score_shape_ = attention.score_shape;
    return is_floating(score_shape_.data_type) && is_packed(score_shape_) &&
           element_count(score_shape_) * element_bytes(score_shape_.data_type) >= min_score_bytes;
  }

  // Matches a multiplication or division of the scores by a scalar.
  bool match_scale(attention_operations& attention) {
    const bool multiplies = is_current_binary(VELTArithmeticMul), divides = is_current_binary(VELTArithmeticDiv);
    if (!multiplies && !divides) return false;
    const tensor scale = find_other_operand();
    const bool divides_scale_by_scores = divides && scale == get_input(current_op(), 0);
    if (!scale || divides_scale_by_scores || !load_scalar(scale, attention.scale)) return false;
    attention.divides_by_scale = divides;
    return set_scores(get_output(current_op()));
  }

  // Matches a select that replaces scores by a scalar, depending on a boolean mask.
  bool match_boolean_mask(attention_operations& attention) {
    if (!is_current_select()) return false;
    const IR::SerializedOperationV3& op = current_op();
    const tensor mask = get_input(op, 0), value_if_true = get_input(op, 1), value_if_false = get_input(op, 2);
    const bool keeps_scores_if_true = match_current_result(value_if_true);
    const bool keeps_scores_if_false = match_current_result(value_if_false);
    if (keeps_scores_if_true == keeps_scores_if_false) return false;
    attention.filled_mask_value = keeps_scores_if_false;
    return load_scalar(keeps_scores_if_true ? value_if_false : value_if_true, attention.fill_value) &&
           load_broadcast_operand(mask, VELTDataTypeBoolean, attention.boolean_mask) && set_scores(get_output(op));
  }

  bool match_additive_mask(attention_operations& attention) {
    if (!is_current_binary(VELTArithmeticAdd)) return false;
    const tensor mask = find_other_operand();
    return mask && load_broadcast_operand(mask, score_shape_.data_type, attention.additive_mask) &&
           set_scores(get_output(current_op()));
  }

  bool match_softmax() {
    if (is_at_end() || !is_softmax(current_op().kernel_id)) return false;
    const IR::SerializedOperationV3& op = current_op();
    return match_current_result(get_input(op, 0)) && normalizes_each_query(op) && set_scores(get_output(op));
  }

  bool match_output_matmul(attention_operations& attention) {
    if (is_at_end()) return false;
    const IR::SerializedOperationV3& op = current_op();
    const auto product = resolve_product(context_, op);
    const bool has_bias = op.input_count != 2;
    if (!product || product->columns == 0 || has_bias) return false;
    if (!match_current_result(get_input(op, left_matrix_input))) return false;
    attention.output_matmul = *product;
    attention.merged_rows = product->rows;
    split_rows_into_batch(attention.output_matmul, attention.score_matmul.rows);
    return true;
  }

  // The first operation is the product of queries and keys, and `output_op` that of the softmax and the values.
  bool load_operands_of_both_matmuls(const IR::SerializedOperationV3& output_op,
                                     attention_operations& attention) const {
    const IR::SerializedOperationV3& score_op = operations_[0];
    const bool has_bias = score_op.input_count > bias_input;
    return load_operand(get_input(score_op, right_matrix_input), attention.keys) &&
           load_operand(get_input(score_op, left_matrix_input), attention.queries) &&
           (!has_bias || load_operand(get_input(score_op, bias_input), attention.bias)) &&
           load_operand(get_input(output_op, right_matrix_input), attention.values) &&
           load_operand(get_output(output_op), attention.out);
  }

  // --- The current operation ---

  bool is_at_end() const { return op_index_ >= operations_.size(); }
  const IR::SerializedOperationV3& current_op() const { return operations_[op_index_]; }

  // Views and reshapes may occur between the steps of an attention. For example, heads that share keys are merged into
  // the rows of a matrix product.
  void advance_to_next_step() {
    for (++op_index_; !is_at_end(); ++op_index_) {
      const bool is_between_steps = is_view(current_op().kernel_id) || match_reshape();
      if (!is_between_steps) return;
    }
  }

  // Returns whether the current operation reshapes the scores, which only happens with dynamic shapes. If so, the next
  // step must read the reshaped tensor.
  bool match_reshape() {
    if (!is_reshape(current_op().kernel_id)) return false;
    const tensor reshaped_scores = get_output(current_op());
    return match_current_result(get_input(current_op(), 0)) && set_current_result(reshaped_scores) &&
           match_current_result(reshaped_scores);
  }

  // The records of arithmetic operations have different types for static and dynamic shapes.
  bool is_current_binary(VELTArithmeticFunctionCode function) const {
    if (is_at_end() || !is_binary(current_op().kernel_id)) return false;
    if (current_op().kernel_id == KERNEL_ARITHMETIC_BINARY)
      return op_params<velt_graph_arithmetic_binary_params>(context_, current_op()).function == function;
    return op_params<velt_graph_arithmetic_binary_dynamic_params>(context_, current_op()).function == function;
  }
  bool is_current_select() const {
    if (is_at_end() || !is_select(current_op().kernel_id)) return false;
    if (current_op().kernel_id == KERNEL_ARITHMETIC_TERNARY)
      return op_params<velt_graph_arithmetic_ternary_params>(context_, current_op()).function == VELTArithmeticSelect;
    return op_params<velt_graph_arithmetic_ternary_dynamic_params>(context_, current_op()).function ==
           VELTArithmeticSelect;
  }

  // Returns the operand of a binary operation that isn't the scores, or null if none or both are the scores.
  tensor find_other_operand() {
    const tensor a = get_input(current_op(), 0), b = get_input(current_op(), 1);
    if (a == b) return nullptr;
    if (match_current_result(a)) return b;
    if (match_current_result(b)) return a;
    return nullptr;
  }

  // Whether a softmax operation normalizes the scores along the last axis, without a logarithm.
  bool normalizes_each_query(const IR::SerializedOperationV3& op) const {
    const size_t last_axis = score_shape_.rank - 1;
    if (op.kernel_id == KERNEL_SOFTMAX_DYNAMIC) {
      const auto& params = op_params<velt_graph_softmax_dynamic_params>(context_, op);
      return !params.log_softmax && params.axis == last_axis;
    }
    const auto& params = op_params<velt_graph_softmax_params>(context_, op);
    return !params.log_softmax && params.axis_size == 0 && params.inner_size == score_shape_.size[last_axis];
  }

  // --- Results of the steps ---

  tensor get_output(const IR::SerializedOperationV3& op) const { return &get_op_tensor(context_, op, 0); }
  tensor get_input(const IR::SerializedOperationV3& op, size_t i) const {
    return &get_op_tensor(context_, op, op.output_count + i);
  }

  tensor storage_of(tensor t) const {
    while (t->id.storage() == IR::Storage::view || t->layout == IR::Layout::mutable_version)
      t = &get_tensor(context_, t->target());
    return t;
  }

  // Remembers the result of an operation as the one that the next step of the attention must read. Returns false if
  // this result isn't in the workspace.
  bool set_current_result(tensor result) {
    current_result_ = result;
    result_storages_.push_back(storage_of(result));
    return result_storages_.back()->id.storage() == IR::Storage::workspace;
  }

  // Does the same for a step whose result has the same shape as the scores. Returns false if the shape differs.
  bool set_scores(tensor result) {
    view shape;
    return load_shape(result, shape) && shape.data_type == score_shape_.data_type &&
           have_same_sizes(shape, score_shape_) && is_packed(shape) && set_current_result(result);
  }

  // Whether a tensor is the result of the previous step, or a view of it with other batch dimensions. If so, the scores
  // get the shape of the tensor. For example, a mask is often added to [items, heads, queries, keys], but the products
  // have the shape [items * heads, queries, keys].
  bool match_current_result(tensor t) {
    if (storage_of(t) != result_storages_.back()) return false;
    view shape;
    if (!load_shape(t, shape) || !have_same_address(context_, t->id, current_result_->id)) return false;
    const bool has_same_elements = shape.data_type == score_shape_.data_type && shape.rank >= 1 &&
                                   element_count(shape) == element_count(score_shape_) && is_packed(shape);
    if (!has_same_elements || shape.size[shape.rank - 1] != score_shape_.size[score_shape_.rank - 1]) return false;
    score_shape_ = shape;
    return true;
  }

  // Whether each intermediate result is read only by the next step, so that it needn't be written.
  bool are_results_unused_elsewhere(size_t count) const {
    return std::ranges::all_of(result_storages_,
                               [&](tensor t) { return can_elide_result(context_, *t, operations_[0], count); });
  }

  // --- Operands. Each function returns false if the attention doesn't support the operand. ---

  bool load_shape(tensor source, view& loaded_view) const {
    if (has_unknown_size(context_, *source)) return false;
    loaded_view = make_tensor_shape_view(context_, *source);
    return true;
  }

  bool load_operand(tensor source, view& loaded_view) const {
    if (!load_shape(source, loaded_view)) return false;
    if (!has_data_) return true;
    loaded_view.data = get_tensor_data(context_, *source);
    return loaded_view.data != nullptr;
  }

  bool load_scalar(tensor source, view& scalar) const {
    return load_operand(source, scalar) && scalar.data_type == score_shape_.data_type && element_count(scalar) == 1 &&
           scalar.rank <= score_shape_.rank;
  }

  // Loads an operand such as a mask, and broadcasts it to the shape of the scores, [..., queries, keys]: dimensions
  // that it lacks or has with size 1 get the stride 0. The values for a query must be contiguous, or a single value.
  // Returns false if the operand has another type or doesn't fit.
  bool load_broadcast_operand(tensor source, VELTDataType type, view& loaded_view) const {
    view operand;
    if (!load_operand(source, operand) || operand.data_type != type || operand.rank > score_shape_.rank) return false;
    const size_t missing_dimensions = score_shape_.rank - operand.rank;
    loaded_view = score_shape_;
    loaded_view.data = operand.data;
    loaded_view.data_type = type;
    std::fill_n(loaded_view.stride, missing_dimensions, 0);
    for (size_t d = 0; d < operand.rank; ++d) {
      const size_t score_dimension = missing_dimensions + d;
      const bool is_broadcast = operand.size[d] == 1;
      if (!is_broadcast && operand.size[d] != score_shape_.size[score_dimension]) return false;
      loaded_view.stride[score_dimension] = is_broadcast ? 0 : operand.stride[d];
    }
    const ptrdiff_t key_stride = loaded_view.stride[score_shape_.rank - 1];
    return key_stride == 0 || key_stride == 1;
  }

  const GraphInternal& context_;
  const std::span<const IR::SerializedOperationV3> operations_;
  const bool has_data_;
  size_t op_index_ = 0;                                  // index of the current operation
  view score_shape_;                                     // shape of `current_result_`
  tensor current_result_ = nullptr;
  small_vector<tensor, 8> result_storages_;              // tensors that own the memory of the results
};

// The offsets of two matrices that belong to a head: the operands of a product besides the scores.
struct head_matrices { size_t first, second; };

// Returns the offsets of the matrices that belong to each head, in the order of the scores. `product` is one of the two
// matrix products of an attention. The strides are the batch strides of the scores and of the two other operands.
// Scores are packed, so a matrix of scores at offset i * `scores_per_head` belongs to head i. Returns an empty list if
// the batch doesn't contain every head exactly once.
call_vector<head_matrices> find_head_matrices(const velt_graph_matmul_params& product,
                                              const uint64_t (&score_strides)[8], const uint64_t (&first_strides)[8],
                                              const uint64_t (&second_strides)[8], size_t head_count,
                                              size_t scores_per_head) {
  // These loops only go through the batch dimensions. So each iteration, called a run, is the product of two whole
  // matrices, and `offsets` has the offset of one matrix in each of the three operands.
  loop_nest<3> batch;
  for (size_t i = product.batch_rank; i-- > 0;)
    batch.add_dimension(product.batch_size[i],
                        {static_cast<ptrdiff_t>(score_strides[i]), static_cast<ptrdiff_t>(first_strides[i]),
                         static_cast<ptrdiff_t>(second_strides[i])});
  if (batch.run_count() != head_count) return {};

  constexpr size_t unset_offset = ~size_t{0};
  call_vector<head_matrices> heads(head_count, {unset_offset, unset_offset});
  bool covers_each_head_once = true;
  for_each_run(batch, all_runs(batch), [&](const auto& offsets, size_t) {
    const auto score_offset = static_cast<size_t>(offsets[0]);
    const size_t head = score_offset / scores_per_head;
    const bool is_new_head =
        score_offset % scores_per_head == 0 && head < head_count && heads[head].first == unset_offset;
    if (is_new_head) heads[head] = {static_cast<size_t>(offsets[1]), static_cast<size_t>(offsets[2])};
    else covers_each_head_once = false;
  });
  return covers_each_head_once ? heads : call_vector<head_matrices>();
}

}  // namespace

bool may_be_attention(std::span<const IR::SerializedOperationV3> operations) {
  const auto may_precede_softmax = [](uint32_t kernel) {
    return is_binary(kernel) || is_select(kernel) || is_reshape(kernel) || is_view(kernel);
  };
  size_t softmax_index = 1;
  while (softmax_index < operations.size() && may_precede_softmax(operations[softmax_index].kernel_id)) ++softmax_index;
  return softmax_index + 1 < operations.size() && is_softmax(operations[softmax_index].kernel_id);
}

bool match_attention(const GraphInternal& context, std::span<const IR::SerializedOperationV3> operations,
                     attention_operations& attention, bool is_planning) {
  return attention_matcher(context, operations, is_planning).match(attention);
}

// Lists the matrices of each head. The scores link both products: the first one, queries * keys, writes them, and the
// second one, scores * values, reads them. The two products can describe the same heads with different batch
// dimensions, so their matrices are listed separately, and then combined by the index of the head. Returns an empty
// list if the scores have padded rows or different sizes in both products.
call_vector<attention_head_offsets> compute_head_offsets(const attention_operations& attention) {
  const velt_graph_matmul_params& score_matmul = attention.score_matmul;
  const velt_graph_matmul_params& output_matmul = attention.output_matmul;
  const bool has_packed_scores = score_matmul.out_row_stride == score_matmul.columns &&
                                 output_matmul.left_row_stride == score_matmul.columns && !output_matmul.transpose_x;
  const bool have_same_scores =
      output_matmul.rows == score_matmul.rows && output_matmul.inner == score_matmul.columns;
  if (!has_packed_scores || !have_same_scores) return {};

  const size_t scores_per_head = score_matmul.rows * score_matmul.columns;
  const size_t head_count = element_count(attention.score_shape) / scores_per_head;
  const call_vector<head_matrices> queries_and_keys =
      find_head_matrices(score_matmul, score_matmul.out_batch_stride, score_matmul.left_batch_stride,
                         score_matmul.right_batch_stride, head_count, scores_per_head);
  const call_vector<head_matrices> out_and_values =
      find_head_matrices(output_matmul, output_matmul.left_batch_stride, output_matmul.out_batch_stride,
                         output_matmul.right_batch_stride, head_count, scores_per_head);
  if (queries_and_keys.empty() || out_and_values.empty()) return {};
  call_vector<attention_head_offsets> heads(head_count);
  for (size_t i = 0; i < head_count; ++i)
    heads[i] = {.queries = queries_and_keys[i].first,
                .keys = queries_and_keys[i].second,
                .values = out_and_values[i].second,
                .out = out_and_values[i].first};
  return heads;
}

}  // namespace velt
