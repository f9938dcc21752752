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

class attention_matcher {
 public:
  attention_matcher(const GraphInternal& context, std::span<const IR::SerializedOperationV3> operations,
                    bool is_planning)
      : context_(context), operations_(operations), has_data_(!is_planning) {}

  bool match(attention_operations& attention) {
    const auto scores = resolve_product(context_, operations_[0]);
    if (!scores || scores->rows < 8 || scores->inner == 0 || !set_current_result(get_operand(operations_[0], 0)))
      return false;
    attention.score_matmul = *scores;
    if (!load_shape(get_operand(operations_[0], 0), attention.score_shape) ||
        !is_floating(attention.score_shape.data_type) || !is_packed(attention.score_shape))
      return false;
    if (element_count(attention.score_shape) * element_bytes(attention.score_shape.data_type) < min_score_bytes)
      return false;
    score_shape_ = attention.score_shape;

    // Views and reshapes may occur between the steps of an attention. For example, heads that share keys are merged
    // into the rows of a matrix product.
    size_t op_index = 0;
    const auto advance_to_next_step = [&] {
      do ++op_index;
      while (op_index < operations_.size() && (is_view(operations_[op_index].kernel_id) || match_reshape(op_index)));
    };
    advance_to_next_step();
    attention.divides_by_scale = match_binary(op_index, VELTArithmeticDiv, attention.scale);
    if (attention.divides_by_scale || match_binary(op_index, VELTArithmeticMul, attention.scale))
      advance_to_next_step();
    if (match_select(op_index, attention)) advance_to_next_step();
    if (match_binary(op_index, VELTArithmeticAdd, attention.additive_mask)) advance_to_next_step();
    if (!match_softmax(op_index)) return false;
    advance_to_next_step();
    if (op_index >= operations_.size()) return false;
    const IR::SerializedOperationV3& output_op = operations_[op_index];
    const auto output = resolve_product(context_, output_op);
    if (!output || output->columns == 0 || output_op.input_count != 2 ||
        !match_current_result(get_operand(output_op, output_op.output_count + 1)))
      return false;
    attention.output_matmul = *output;
    attention.merged_rows = output->rows;
    split_rows_into_batch(attention.output_matmul, scores->rows);
    attention.operation_count = op_index + 1;
    attention.score_buffer = get_workspace_memory(context_, *result_storages_[0]);
    attention.weight_buffer = get_workspace_memory(context_, *result_storages_.back());
    const IR::SerializedOperationV3& score_op = operations_[0];
    return load_operand(get_operand(score_op, score_op.output_count), attention.keys) &&
           load_operand(get_operand(score_op, score_op.output_count + 1), attention.queries) &&
           (score_op.input_count < 3 ||
            load_operand(get_operand(score_op, score_op.output_count + 2), attention.bias)) &&
           load_operand(get_operand(output_op, output_op.output_count), attention.values) &&
           load_operand(get_operand(output_op, 0), attention.out) &&
           are_results_unused_elsewhere(attention.operation_count);
  }

 private:
  using tensor = const IR::SerializedTensor*;

  tensor get_operand(const IR::SerializedOperationV3& op, size_t i) const { return &get_op_tensor(context_, op, i); }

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

  // Whether a tensor is the result of the previous step, or a view of it with other batch dimensions. If so, the scores
  // get the shape of the tensor. For example, a mask is often added to [items, heads, queries, keys], but the products
  // have the shape [items * heads, queries, keys].
  bool match_current_result(tensor t) {
    view v;
    if (storage_of(t) != result_storages_.back() || !load_shape(t, v) ||
        !have_same_address(context_, t->id, current_result_->id) || v.data_type != score_shape_.data_type ||
        v.rank < 1 || element_count(v) != element_count(score_shape_) || !is_packed(v) ||
        v.size[v.rank - 1] != score_shape_.size[score_shape_.rank - 1])
      return false;
    score_shape_ = v;
    return true;
  }

  bool load_shape(tensor source, view& loaded_view) const {
    if (has_unknown_size(context_, *source)) return false;
    loaded_view = make_tensor_shape_view(context_, *source);
    return true;
  }
  bool load_operand(tensor source, view& loaded_view) const {
    return load_shape(source, loaded_view) && (!has_data_ || (loaded_view.data = get_tensor_data(context_, *source)));
  }

  bool has_score_shape(tensor t) const {
    if (has_unknown_size(context_, *t)) return false;
    const view v = make_tensor_shape_view(context_, *t);
    return v.data_type == score_shape_.data_type && have_same_sizes(v, score_shape_) && is_packed(v);
  }

  // Returns whether operation i reshapes the scores, which only happens with dynamic shapes. If so, the next step must
  // read the reshaped tensor.
  bool match_reshape(size_t i) {
    if (i >= operations_.size() || !is_reshape(operations_[i].kernel_id)) return false;
    const IR::SerializedOperationV3& op = operations_[i];
    return match_current_result(get_operand(op, op.output_count)) && set_current_result(get_operand(op, 0)) &&
           match_current_result(get_operand(op, 0));
  }

  // Returns the function of an arithmetic operation. The records for static and dynamic shapes have different types.
  template <class StaticParams, class DynamicParams>
  uint32_t arithmetic_function(const IR::SerializedOperationV3& op, uint32_t static_kernel) const {
    return op.kernel_id == static_kernel ? op_params<StaticParams>(context_, op).function
                                         : op_params<DynamicParams>(context_, op).function;
  }

  // Whether operation i applies `function` to the scores and another operand. This operand must be a mask for
  // additions, and a scalar for all other functions.
  bool match_binary(size_t i, VELTArithmeticFunctionCode function, view& loaded_operand) {
    if (i >= operations_.size()) return false;
    const IR::SerializedOperationV3& op = operations_[i];
    if (!is_binary(op.kernel_id) ||
        function !=
            arithmetic_function<velt_graph_arithmetic_binary_params, velt_graph_arithmetic_binary_dynamic_params>(
                op, KERNEL_ARITHMETIC_BINARY))
      return false;
    const tensor a = get_operand(op, op.output_count), b = get_operand(op, op.output_count + 1),
                 out = get_operand(op, 0);
    const bool is_first_operand = match_current_result(a);
    if ((!is_first_operand && (function == VELTArithmeticDiv || !match_current_result(b))) || a == b ||
        !has_score_shape(out))
      return false;
    const tensor other_tensor = is_first_operand ? b : a;
    const bool is_loaded = function == VELTArithmeticAdd
                               ? load_broadcast_operand(other_tensor, score_shape_.data_type, loaded_operand)
                               : load_scalar(other_tensor, loaded_operand);
    return is_loaded && set_current_result(out);
  }

  // Whether operation i is a select that replaces scores by a scalar, depending on a boolean mask.
  bool match_select(size_t i, attention_operations& attention) {
    if (i >= operations_.size()) return false;
    const IR::SerializedOperationV3& op = operations_[i];
    if (!is_select(op.kernel_id) ||
        VELTArithmeticSelect !=
            arithmetic_function<velt_graph_arithmetic_ternary_params, velt_graph_arithmetic_ternary_dynamic_params>(
                op, KERNEL_ARITHMETIC_TERNARY))
      return false;
    const tensor condition = get_operand(op, op.output_count), a = get_operand(op, op.output_count + 1),
                 b = get_operand(op, op.output_count + 2), out = get_operand(op, 0);
    attention.filled_mask_value = match_current_result(b);
    return match_current_result(a) != attention.filled_mask_value && has_score_shape(out) &&
           load_scalar(attention.filled_mask_value ? a : b, attention.fill_value) &&
           load_broadcast_operand(condition, VELTDataTypeBoolean, attention.boolean_mask) && set_current_result(out);
  }

  bool load_scalar(tensor source, view& scalar) const {
    return load_operand(source, scalar) && scalar.data_type == score_shape_.data_type && element_count(scalar) == 1 &&
           scalar.rank <= score_shape_.rank;
  }
  // Loads an operand, and broadcasts it to the shape of the scores.
  bool load_broadcast_operand(tensor source, VELTDataType type, view& loaded_view) const {
    view operand_view;
    if (!load_operand(source, operand_view) || operand_view.data_type != type || operand_view.rank > score_shape_.rank)
      return false;
    view broadcast_operand = score_shape_;
    for (size_t d = 0; d < score_shape_.rank; ++d) {
      const size_t missing_dimensions = score_shape_.rank - operand_view.rank,
                   operand_size = d < missing_dimensions ? 1 : operand_view.size[d - missing_dimensions];
      if (operand_size != 1 && operand_size != score_shape_.size[d]) return false;
      broadcast_operand.stride[d] = operand_size == 1 ? 0 : operand_view.stride[d - missing_dimensions];
    }
    broadcast_operand.data = operand_view.data;
    broadcast_operand.data_type = type;
    const ptrdiff_t last_stride = broadcast_operand.stride[score_shape_.rank - 1];
    if (last_stride != 0 && last_stride != 1) return false;
    loaded_view = broadcast_operand;
    return true;
  }

  bool match_softmax(size_t i) {
    if (i >= operations_.size() || !is_softmax(operations_[i].kernel_id)) return false;
    const IR::SerializedOperationV3& op = operations_[i];
    if (!match_current_result(get_operand(op, op.output_count))) return false;
    if (op.kernel_id == KERNEL_SOFTMAX) {
      const auto& params = op_params<velt_graph_softmax_params>(context_, op);
      if (params.log_softmax || params.axis_size != 0 || params.inner_size != score_shape_.size[score_shape_.rank - 1])
        return false;
    } else {
      const auto& params = op_params<velt_graph_softmax_dynamic_params>(context_, op);
      if (params.log_softmax || params.axis + 1 != score_shape_.rank) return false;
    }
    return has_score_shape(get_operand(op, 0)) && set_current_result(get_operand(op, 0));
  }

  // Whether each intermediate result is read only by the next step, so that it needn't be written.
  bool are_results_unused_elsewhere(size_t count) const {
    return std::ranges::all_of(result_storages_,
                               [&](tensor t) { return can_elide_result(context_, *t, operations_[0], count); });
  }

  const GraphInternal& context_;
  const std::span<const IR::SerializedOperationV3> operations_;
  const bool has_data_;
  view score_shape_;                                     // shape of `current_result_`
  tensor current_result_ = nullptr;
  small_vector<tensor, 8> result_storages_;                // tensors that own the memory of the results
};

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

std::vector<attention_head_offsets> compute_head_offsets(const attention_operations& attention) {
  const size_t scores_per_head = attention.score_matmul.rows * attention.score_matmul.columns,
               head_count = element_count(attention.score_shape) / scores_per_head;
  constexpr size_t unset_offset = ~size_t{0};
  std::vector<attention_head_offsets> heads(head_count, {unset_offset, unset_offset, unset_offset, unset_offset});
  const auto store_offsets = [&](const velt_graph_matmul_params& product, const uint64_t(&score_strides)[8],
                                 const uint64_t(&first_strides)[8], size_t attention_head_offsets::* first_matrix,
                                 const uint64_t(&second_strides)[8], size_t attention_head_offsets::* second_matrix) {
    loop_nest<3> batch;
    const auto to_signed = [](uint64_t x) { return static_cast<ptrdiff_t>(x); };
    for (size_t i = product.batch_rank; i-- > 0;)
      batch.add_dimension(product.batch_size[i],
                          {to_signed(score_strides[i]), to_signed(first_strides[i]), to_signed(second_strides[i])});
    bool covers_each_head_once = batch.run_count() == head_count;
    if (covers_each_head_once)
      for_each_run(batch, all_runs(batch), [&](const auto& offset, size_t) {
        const auto score_offset = static_cast<size_t>(offset[0]);
        covers_each_head_once = covers_each_head_once && score_offset % scores_per_head == 0 &&
                                score_offset / scores_per_head < head_count &&
                                heads[score_offset / scores_per_head].*first_matrix == unset_offset;
        if (!covers_each_head_once) return;
        heads[score_offset / scores_per_head].*first_matrix = static_cast<size_t>(offset[1]);
        heads[score_offset / scores_per_head].*second_matrix = static_cast<size_t>(offset[2]);
      });
    return covers_each_head_once;
  };
  const velt_graph_matmul_params &score_matmul = attention.score_matmul, &output_matmul = attention.output_matmul;
  const bool have_same_heads =
      score_matmul.out_row_stride == score_matmul.columns && output_matmul.left_row_stride == score_matmul.columns &&
      !output_matmul.transpose_x && output_matmul.rows == score_matmul.rows &&
      output_matmul.inner == score_matmul.columns &&
      store_offsets(score_matmul, score_matmul.out_batch_stride, score_matmul.left_batch_stride,
                    &attention_head_offsets::queries, score_matmul.right_batch_stride, &attention_head_offsets::keys) &&
      store_offsets(output_matmul, output_matmul.left_batch_stride, output_matmul.out_batch_stride,
                    &attention_head_offsets::out, output_matmul.right_batch_stride, &attention_head_offsets::values);
  return have_same_heads ? heads : std::vector<attention_head_offsets>();
}

}  // namespace velt
