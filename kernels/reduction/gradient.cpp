#include "kernels/reduction/gradient.h"

#include "foundation/work_split.h"

namespace velt {
namespace {

class gradient_executor {
  using enum reduction_gradient::operand;
  using offsets = std::array<ptrdiff_t, operand_count>;       // of all operands, in elements
  using kernel_operands = std::array<reduction_gradient_args::operand, operand_count>;

 public:
  // Plans the loops over all input elements, since each of them gets a gradient. They are divided into rows of
  // `row_length_` elements, whose distance is `element_stride_`, and `row_nest_` has the loops over the rows. Operands
  // that have one element for each group, the output and its gradient, have stride 0 along the reduced axes.
  explicit gradient_executor(const reduction_gradient& args)
      : args_(args), function_(*find_reduction_function(args.function)),
        kernel_(
            select_kernels_for_cpu(reduction_gradient_table).by_derivative[static_cast<size_t>(function_.derivative)]) {
    const view& shape = args.tensors[input].shape;
    for (size_t axis = 0; axis < shape.rank; ++axis) {
      row_nest_.add_dimension(shape.size[axis], axis_strides(axis));
      if (is_reduced(axis)) group_size_ *= static_cast<float>(shape.size[axis]);
    }
    // The gradient of the weights is a sum over the batch. If it isn't computed, batch items are independent, and the
    // batch becomes one more dimension of the loop nest.
    if (!args.tensors[weights_delta].data) {
      row_nest_.add_dimension(args.batch_count, batch_strides());
      sequential_item_count_ = 1;
    }
    remove_unit_dimensions(row_nest_);
    // The function sorts by the strides of operand 0, which is the input here, so that memory is read in order.
    sort_by_output_stride(row_nest_);
    merge_dimensions(row_nest_);
    if (row_nest_.rank == 0) return;
    // The innermost dimension becomes the rows.
    row_length_ = row_nest_.size[0];
    for (size_t i = 0; i < operand_count; ++i) element_stride_[i] = row_nest_.stride[i][0];
    row_nest_.remove_dimension(0);
  }

  // Computes the gradients of all rows, in chunks that have a range of rows and columns. If the gradients of the
  // weights are needed, each thread processes the batch items in order, because these gradients are summed over the
  // batch. Otherwise, the batch is part of the rows, and `sequential_item_count_` is 1.
  void compute_gradients() const {
    const size_t row_count = row_nest_.run_count();
    if (row_count == 0) return;
    const work_split split = split_groups({.run_count = row_count,
                                           .run_length = row_length_,
                                           .group_size = sequential_item_count_,
                                           .single_thread = args_.threads == 1});
    for_each_chunk(split, row_length_, args_.threads, [&](range rows, size_t first_column, size_t column_count) {
      for (size_t batch_item = 0; batch_item < sequential_item_count_; ++batch_item)
        compute_rows(batch_item, rows, first_column, column_count);
    });
    // The kernel divides the product by a factor to get its gradient, which isn't possible for a factor of 0.
    const bool is_product = function_.derivative == reduction_derivative::times_result_over_element;
    if (is_product) add_gradients_of_single_zeros();
  }

 private:
  bool is_reduced(size_t axis) const { return args_.reduced_axes >> axis & 1; }
  // Whether the operand has one element for each group.
  static bool is_result_operand(size_t operand) { return operand == output || operand == output_delta; }

  offsets axis_strides(size_t axis) const {
    offsets strides{};
    for (size_t i = 0; i < operand_count; ++i) {
      // The strides of the input determine the order of the loops, so they are needed even if the input has no data.
      const bool is_used = args_.tensors[i].data || i == input;
      const bool is_broadcast = is_result_operand(i) && is_reduced(axis);
      if (is_used && !is_broadcast) strides[i] = args_.tensors[i].shape.stride[axis];
    }
    return strides;
  }
  offsets batch_strides() const {
    offsets strides{};
    for (size_t i = 0; i < operand_count; ++i)
      if (args_.tensors[i].data) strides[i] = static_cast<ptrdiff_t>(args_.tensors[i].batch_stride);
    // If the input has no data, the strides of its gradient determine the order of the loops.
    if (!args_.tensors[input].data) strides[input] = strides[input_delta];
    return strides;
  }

  ptrdiff_t row_stride(size_t i) const { return row_nest_.rank ? row_nest_.stride[i][0] : 0; }
  // Returns null if the operand isn't used.
  float* element_ptr(size_t operand, size_t batch_item, const offsets& offset) const {
    const gradient_operand& tensor = args_.tensors[operand];
    if (!tensor.data) return nullptr;
    return tensor.data + static_cast<ptrdiff_t>(batch_item * tensor.batch_stride) + offset[operand];
  }

  // Computes the gradients for a range of columns of some rows.
  void compute_rows(size_t batch_item, range rows, size_t first_column, size_t column_count) const {
    for_each_inner_loop(row_nest_, rows, [&](offsets offset, size_t row_count) {
      for (size_t i = 0; i < operand_count; ++i) offset[i] += static_cast<ptrdiff_t>(first_column) * element_stride_[i];
      if (has_contiguous_rows()) return compute_contiguous_rows(batch_item, offset, column_count, row_count);
      for (size_t row = 0; row < row_count; ++row) {
        compute_strided_row(batch_item, offset, column_count);
        for (size_t i = 0; i < operand_count; ++i) offset[i] += row_stride(i);
      }
    });
  }

  // Whether the kernels can process the rows without a copy: elements must be contiguous, and results contiguous or
  // broadcast.
  bool has_contiguous_rows() const {
    if (row_length_ <= 1) return true;
    const bool are_results_broadcast = element_stride_[output_delta] == 0;
    for (size_t i = 0; i < operand_count; ++i) {
      if (!args_.tensors[i].data || element_stride_[i] == 1) continue;
      const bool is_broadcast_result = is_result_operand(i) && are_results_broadcast;
      if (!is_broadcast_result) return false;
    }
    return true;
  }

  void compute_contiguous_rows(size_t batch_item, const offsets& offset, size_t column_count, size_t row_count) const {
    kernel_operands operands;
    for (size_t i = 0; i < operand_count; ++i)
      operands[i] = {.data = element_ptr(i, batch_item, offset), .row_stride = row_stride(i)};
    reduction_gradient_args kernel_args = make_kernel_args(operands);
    kernel_args.has_result_per_element = element_stride_[output_delta] != 0;
    kernel_args.row_length = column_count;
    kernel_args.rows = row_count;
    kernel_(kernel_args);
  }

  // Computes the gradients of a row with strided elements, in chunks.
  void compute_strided_row(size_t batch_item, const offsets& offset, size_t column_count) const {
    for (size_t first_column = 0; first_column < column_count; first_column += max_packed_elements) {
      std::array<float*, operand_count> elements;
      for (size_t i = 0; i < operand_count; ++i) {
        elements[i] = element_ptr(i, batch_item, offset);
        if (elements[i]) elements[i] += static_cast<ptrdiff_t>(first_column) * element_stride_[i];
      }
      compute_strided_elements(elements, std::min(max_packed_elements, column_count - first_column));
    }
  }

  // Copies up to `max_packed_elements` strided elements to contiguous buffers, computes the gradients there, and copies
  // them back. `elements` has a null pointer for each operand that isn't used.
  void compute_strided_elements(const std::array<float*, operand_count>& elements, size_t element_count) const {
    float packed[operand_count][max_packed_elements];
    kernel_operands operands;
    for (size_t i = 0; i < operand_count; ++i) {
      const float* const source = elements[i];
      if (!source) continue;
      // Also copies the old gradients, because the kernel may add to them.
      for (size_t k = 0; k < element_count; ++k) packed[i][k] = source[static_cast<ptrdiff_t>(k) * element_stride_[i]];
      operands[i].data = packed[i];
    }
    reduction_gradient_args kernel_args = make_kernel_args(operands);
    kernel_args.has_result_per_element = true;   // `packed` has a copy of the result for each element
    kernel_args.row_length = element_count;
    kernel_args.rows = 1;
    kernel_(kernel_args);
    for (const size_t i : {input_delta, weights_delta}) {
      float* const destination = elements[i];
      if (!destination) continue;
      for (size_t k = 0; k < element_count; ++k)
        destination[static_cast<ptrdiff_t>(k) * element_stride_[i]] = packed[i][k];
    }
  }

  // Returns the kernel arguments that don't depend on the sizes and strides of the rows.
  reduction_gradient_args make_kernel_args(const kernel_operands& operands) const {
    const bool needs_group_size = function_.epilogue == reduction_epilogue::mean;
    return {.x = operands[input],
            .w = operands[weights],
            .y = operands[output],
            .dy = operands[output_delta],
            .dx = operands[input_delta],
            .dw = operands[weights_delta],
            .accumulates_dx = args_.accumulates_input_delta,
            .parameter = needs_group_size ? group_size_ : args_.epsilon};
  }

  // --- Gradients of products ---

  // Corrects the gradients of a product. The kernel returns 0 for every factor if the product is 0. If exactly one
  // factor of the group is 0, the gradient of this factor is the product of all other factors.
  void add_gradients_of_single_zeros() const {
    loop_nest<operand_count> group_nest, element_nest;
    const view& shape = args_.tensors[input].shape;
    for (size_t axis = 0; axis < shape.rank; ++axis) {
      loop_nest<operand_count>& nest = is_reduced(axis) ? element_nest : group_nest;
      nest.add_dimension(shape.size[axis], axis_strides(axis));
    }
    for (size_t batch_item = 0; batch_item < args_.batch_count; ++batch_item)
      for_each_run(group_nest, all_runs(group_nest), [&](const offsets& group_offset, size_t) {
        const float product = *element_ptr(output, batch_item, group_offset);
        if (product == 0) add_gradient_of_single_zero(batch_item, group_offset, element_nest);
      });
  }

  // Adds the missing gradient in a group whose product is 0. A factor is an element times its weight. If only one
  // factor is 0, its gradient is dy times all other factors. By the chain rule, the element's gradient is this gradient
  // times the weight, and the gradient of the weight is this gradient times the element. If several factors are 0, all
  // gradients are 0.
  void add_gradient_of_single_zero(size_t batch_item, const offsets& group_offset,
                                   const loop_nest<operand_count>& element_nest) const {
    float gradient = *element_ptr(output_delta, batch_item, group_offset);   // becomes that of the factor 0
    size_t zero_count = 0;
    offsets zero_offset{};
    for_each_run(element_nest, all_runs(element_nest), [&](offsets offset, size_t) {
      if (zero_count > 1) return;
      for (size_t i = 0; i < operand_count; ++i) offset[i] += group_offset[i];
      const float factor = *element_ptr(input, batch_item, offset) * get_weight(batch_item, offset);
      if (factor != 0) {
        gradient *= factor;
        return;
      }
      zero_offset = offset;
      ++zero_count;
    });
    if (zero_count != 1) return;
    if (float* const dx = element_ptr(input_delta, batch_item, zero_offset))
      *dx += get_weight(batch_item, zero_offset) * gradient;
    if (float* const dw = element_ptr(weights_delta, batch_item, zero_offset))
      *dw += *element_ptr(input, batch_item, zero_offset) * gradient;
  }

  float get_weight(size_t batch_item, const offsets& offset) const {
    const float* const weight = element_ptr(weights, batch_item, offset);
    return weight ? *weight : 1;
  }

  static constexpr size_t max_packed_elements = 256;

  const reduction_gradient& args_;
  const reduction_function& function_;
  void (*const kernel_)(const reduction_gradient_args&);
  size_t sequential_item_count_ = args_.batch_count;  // number of batch items that each thread processes one after
                                                      // another
  loop_nest<operand_count> row_nest_;
  size_t row_length_ = 1;          // number of elements in a row; their strides are `element_stride_`
  offsets element_stride_{};
  float group_size_ = 1;
};

}  // namespace

void compute_reduction_gradient(const reduction_gradient& args) { gradient_executor(args).compute_gradients(); }

}  // namespace velt
