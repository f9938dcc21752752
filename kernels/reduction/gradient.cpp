#include "kernels/reduction/gradient.h"

#include "foundation/work_split.h"

namespace velt {
namespace {

using args = reduction_gradient;

class gradient_executor {
 public:
  explicit gradient_executor(const args& params)
      : args_(params), function_(*find_reduction_function(params.function)),
        kernel_(
            select_kernels_for_cpu(reduction_gradient_table).by_derivative[static_cast<size_t>(function_.derivative)]) {
    const view& shape = params.tensors[args::input].shape;
    for (size_t k = 0; k < shape.rank; ++k) {
      row_nest_.add_dimension(shape.size[k], dimension_strides(k));
      if (params.reduced_axes >> k & 1) group_size_ *= static_cast<float>(shape.size[k]);
    }
    if (!params.tensors[args::weights_delta].data) {
      // If no gradient of the weights is computed, nothing is summed over the batch. The batch then becomes one more
      // dimension of the loop nest.
      std::array<ptrdiff_t, args::operand_count> strides;
      for (size_t i = 0; i < args::operand_count; ++i)
        strides[i] = params.tensors[i].data ? static_cast<ptrdiff_t>(params.tensors[i].batch_stride) : 0;
      // The strides of the input determine the order of the loops. If the input has no data, the strides of its
      // gradient are used instead.
      if (!params.tensors[args::input].data) strides[args::input] = strides[args::input_delta];
      row_nest_.add_dimension(std::exchange(sequential_item_count_, 1), strides);
    }
    remove_unit_dimensions(row_nest_);
    sort_by_output_stride(row_nest_);
    merge_dimensions(row_nest_);
    if (row_nest_.rank == 0) return;
    row_length_ = row_nest_.size[0];
    for (size_t i = 0; i < args::operand_count; ++i) element_stride_[i] = row_nest_.stride[i][0];
    row_nest_.remove_dimension(0);
  }

  void compute_gradients() const {
    if (row_nest_.run_count() == 0) return;
    const work_split split =
        split_groups(row_nest_.run_count(), row_length_, sequential_item_count_, args_.threads == 1);
    for_each_chunk(split, row_length_, args_.threads, [&](range runs, size_t column, size_t column_count) {
      // The gradients of the weights are summed over the batch, so each thread processes the batch items in order.
      for (size_t batch_item = 0; batch_item < sequential_item_count_; ++batch_item)
        for_each_inner_loop(row_nest_, runs, [&](offsets offset, size_t row_count) {
          for (size_t i = 0; i < args::operand_count; ++i)
            offset[i] += static_cast<ptrdiff_t>(column) * element_stride_[i];
          if (has_contiguous_rows()) return compute_contiguous_rows(batch_item, offset, column_count, row_count);
          for (; row_count != 0; --row_count) {
            compute_strided_row(batch_item, offset, column_count);
            for (size_t i = 0; i < args::operand_count; ++i) offset[i] += row_stride(i);
          }
        });
    });
    if (function_.derivative == reduction_derivative::times_result_over_element) add_gradients_of_single_zeros();
  }

 private:
  using offsets = std::array<ptrdiff_t, args::operand_count>;

  // Returns the strides of all operands along dimension k.
  offsets dimension_strides(size_t k) const {
    offsets result{};
    for (size_t i = 0; i < args::operand_count; ++i)
      if ((args_.tensors[i].data || i == args::input) && !(args_.reduced_axes >> k & 1 && is_result_operand(i)))
        result[i] = args_.tensors[i].shape.stride[k];
    return result;
  }
  static bool is_result_operand(size_t i) { return i == args::output || i == args::output_delta; }
  ptrdiff_t row_stride(size_t i) const { return row_nest_.rank ? row_nest_.stride[i][0] : 0; }
  float* element_ptr(size_t operand, size_t batch_item, ptrdiff_t offset) const {
    const gradient_operand& tensor = args_.tensors[operand];
    return tensor.data ? tensor.data + static_cast<ptrdiff_t>(batch_item * tensor.batch_stride) + offset : nullptr;
  }

  // Whether the kernels can process the rows without a copy: elements must be contiguous, and results contiguous or
  // broadcast.
  bool has_contiguous_rows() const {
    for (size_t i = 0; i < args::operand_count; ++i)
      if (args_.tensors[i].data && row_length_ > 1 && element_stride_[i] != 1 &&
          !(is_result_operand(i) && element_stride_[args::output_delta] == 0))
        return false;
    return true;
  }

  void call_kernel(const std::array<reduction_gradient_args::operand, args::operand_count>& operands,
                   bool has_result_per_element, size_t column_count, size_t rows) const {
    kernel_({operands[args::input], operands[args::weights], operands[args::output],
             operands[args::output_delta], operands[args::input_delta],
             operands[args::weights_delta], has_result_per_element, args_.accumulates_input_delta,
             function_.epilogue == reduction_epilogue::mean ? group_size_ : args_.epsilon, column_count, rows});
  }
  void compute_contiguous_rows(size_t batch_item, const offsets& offset, size_t column_count, size_t rows) const {
    std::array<reduction_gradient_args::operand, args::operand_count> operands;
    for (size_t i = 0; i < args::operand_count; ++i)
      operands[i] = {element_ptr(i, batch_item, offset[i]), row_stride(i)};
    call_kernel(operands, element_stride_[args::output_delta] != 0, column_count, rows);
  }
  // Computes the gradients of a row with strided elements, in chunks that are copied to contiguous buffers and back.
  void compute_strided_row(size_t batch_item, const offsets& offset, size_t column_count) const {
    constexpr size_t chunk_size = 256;
    float packed[args::operand_count][chunk_size];
    for (size_t first_column = 0, count; first_column < column_count; first_column += count) {
      count = std::min(chunk_size, column_count - first_column);
      std::array<reduction_gradient_args::operand, args::operand_count> operands;
      std::array<float*, args::operand_count> data;
      for (size_t i = 0; i < args::operand_count; ++i) {
        data[i] = element_ptr(i, batch_item, offset[i] + static_cast<ptrdiff_t>(first_column) * element_stride_[i]);
        if (!data[i]) continue;
        operands[i].data = packed[i];
        for (size_t k = 0; k < count; ++k) packed[i][k] = data[i][static_cast<ptrdiff_t>(k) * element_stride_[i]];
      }
      call_kernel(operands, true, count, 1);
      for (const size_t i : {args::input_delta, args::weights_delta})
        for (size_t k = 0; data[i] && k < count; ++k)
          data[i][static_cast<ptrdiff_t>(k) * element_stride_[i]] = packed[i][k];
    }
  }

  // Corrects the gradients of a product. The kernel returns 0 for every factor if the product is 0. If exactly one
  // factor of the group is 0, the gradient of this factor is the product of all other factors.
  void add_gradients_of_single_zeros() const {
    loop_nest<args::operand_count> group_nest, element_nest;
    const view& shape = args_.tensors[args::input].shape;
    for (size_t k = 0; k < shape.rank; ++k)
      (args_.reduced_axes >> k & 1 ? element_nest : group_nest).add_dimension(shape.size[k], dimension_strides(k));
    for (size_t batch_item = 0; batch_item < args_.batch_count; ++batch_item)
      for_each_run(group_nest, all_runs(group_nest), [&](const auto& group_offsets, size_t) {
        if (*element_ptr(args::output, batch_item, group_offsets[args::output]) != 0) return;
        float wx_gradient = *element_ptr(args::output_delta, batch_item, group_offsets[args::output_delta]);
        size_t zero_count = 0;
        std::array<ptrdiff_t, args::operand_count> zero_element_offsets{};
        for_each_run(element_nest, all_runs(element_nest), [&](const auto& element_offsets, size_t) {
          if (zero_count > 1) return;
          const float* weight = element_ptr(args::weights, batch_item,
                                            group_offsets[args::weights] + element_offsets[args::weights]);
          const float factor =
              *element_ptr(args::input, batch_item, group_offsets[args::input] + element_offsets[args::input]) *
              (weight ? *weight : 1);
          if (factor != 0) wx_gradient *= factor;
          else if (++zero_count == 1)
            for (size_t i = 0; i < args::operand_count; ++i)
              zero_element_offsets[i] = group_offsets[i] + element_offsets[i];
        });
        if (zero_count != 1) return;
        const float* weight = element_ptr(args::weights, batch_item, zero_element_offsets[args::weights]);
        if (float* dx = element_ptr(args::input_delta, batch_item, zero_element_offsets[args::input_delta]))
          *dx += (weight ? *weight : 1) * wx_gradient;
        if (float* dw = element_ptr(args::weights_delta, batch_item, zero_element_offsets[args::weights_delta]))
          *dw += *element_ptr(args::input, batch_item, zero_element_offsets[args::input]) * wx_gradient;
      });
  }

  const args& args_;
  const reduction_function& function_;
  void (*const kernel_)(const reduction_gradient_args&);
  size_t sequential_item_count_ = args_.batch_count;  // number of batch items that each thread processes one after
                                                      // another
  loop_nest<args::operand_count> row_nest_;
  size_t row_length_ = 1;          // number of elements in a row; their strides are `element_stride_`
  offsets element_stride_{};
  float group_size_ = 1;
};

}  // namespace

void compute_reduction_gradient(const reduction_gradient& args) { gradient_executor(args).compute_gradients(); }

}  // namespace velt
