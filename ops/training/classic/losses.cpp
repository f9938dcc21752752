// Computes the losses of all items of a batch, and reduces them to a single value.
#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/precise_sums.h"
#include "kernels/training/losses.h"
#include "ops/training/classic/loss_filter.h"

#include <algorithm>
#include <array>

namespace velt {
namespace {

enum class gradient_divisor : uint8_t { elements, positions, batch_items };

// The properties in which loss functions differ.
struct loss_traits {
  const char* name;                    // used in messages about failed allocations
  // Whether VELTLossReductionMean and VELTLossReductionWeightedMean also divide the loss of a batch item by its number
  // of elements.
  bool divides_by_elements;
  // VELTLossReductionMean and VELTLossReductionWeightedMean divide the gradient of a batch item by its number of
  // elements, by its number of positions, or, for `batch_items`, by 1.
  gradient_divisor divisor;
  bool sums_classes;                   // whether all classes of a position share one loss
};
constexpr loss_traits element_traits = {
    .name = "loss", .divides_by_elements = true, .divisor = gradient_divisor::elements, .sums_classes = false};
constexpr loss_traits cosine_traits = {
    .name = "loss", .divides_by_elements = false, .divisor = gradient_divisor::batch_items, .sums_classes = false};
constexpr loss_traits softmax_traits = {
    .name = "softmax cross entropy loss",
    .divides_by_elements = false,
    .divisor = gradient_divisor::positions,
    .sums_classes = true};
constexpr loss_traits categorical_traits = {
    .name = "categorical cross entropy loss",
    .divides_by_elements = true,
    .divisor = gradient_divisor::elements,
    .sums_classes = true};

const loss_traits& get_loss_traits(VELTLossFunction function) {
  switch (function) {
    case VELTLossFunctionSoftmaxCrossEntropy: return softmax_traits;
    case VELTLossFunctionCosineDistance: return cosine_traits;
    case VELTLossFunctionCategoricalCrossEntropy: return categorical_traits;
    default: return element_traits;
  }
}

// Returns the number of classes, which is the size of the third dimension. If the input is a vector, softmax treats it
// as one position with many classes, and other losses treat it as many positions with one class.
size_t count_classes(const loss_filter& filter) {
  const VELTNDArrayDescriptor& d = filter.layer.i_desc;
  const size_t rank = descriptor_size_count(d.layout);
  // A descriptor without a layout describes a vector if all sizes except the first one are 1.
  const bool is_vector = rank == 1 || (d.layout == 0 && filter.input_width == d.size[0]);
  if (is_vector) return filter.layer.function == VELTLossFunctionSoftmaxCrossEntropy ? filter.input_width : 1;
  const bool is_matrix = rank == 2;
  return is_matrix ? 1 : d.size[2];
}

bool is_mean(VELTLossReduction reduction) {
  return reduction == VELTLossReductionWeightedMean || reduction == VELTLossReductionMean;
}

// A buffer of floats. It is on the stack for up to `max_inline` floats, and otherwise allocated by the layer's
// functions. If the allocation fails, the constructor logs an error, and `data` returns null.
class inline_float_buffer {
 public:
  static constexpr size_t default_max_inline = 1024, inline_capacity = 4096;

  // `function_name` and `name` only appear in the error message.
  inline_float_buffer(const filter_parameters& parameters, size_t count, const char* function_name, const char* name,
                      size_t max_inline = default_max_inline)
      : memory_(parameters, count <= max_inline ? 0 : count, sizeof(float)),
        data_(count <= max_inline ? inline_data_.data() : static_cast<float*>(memory_.data)) {
    if (!data_) log_error("VELT %s: malloc for %s failed", function_name, name);
  }
  float* data() const { return data_; }

 private:
  alignas(64) std::array<float, inline_capacity> inline_data_;
  const call_scratch memory_;
  float* const data_;
};

// Returns the sum of `term_count` terms. sum_range(range) returns the sum of the terms with these indices.
template <class F> float sum_precisely(size_t term_count, const F& sum_range) {
  float sum;
  constexpr size_t sum_count = 1;
  accumulate_sums(&sum, sum_count, term_count, [&](range terms) { sum += sum_range(terms); });
  return sum;
}

// Returns the sum of the losses. Eight partial sums are interleaved, and the remaining losses are added at the end. For
// many losses, `accumulate_sums` adds ranges of them in fp32, and the sums of these ranges in double precision.
float sum_losses(const float* losses, size_t count) {
  constexpr size_t lanes = 8;
  const size_t block_count = count / lanes;
  float lane_sums[lanes];                // `accumulate_sums` sets them to 0
  accumulate_sums(lane_sums, lanes, block_count, [&](range blocks) {
    for (size_t i = lanes * blocks.begin; i < lanes * blocks.end; ++i) lane_sums[i % lanes] += losses[i];
  });
  // `sum_lanes` in loss_kernels.cpp adds its lanes in the same order.
  const float even_lanes = (lane_sums[0] + lane_sums[4]) + (lane_sums[2] + lane_sums[6]);
  const float odd_lanes = (lane_sums[1] + lane_sums[5]) + (lane_sums[3] + lane_sums[7]);
  float remainder = 0;
  for (size_t i = lanes * block_count; i < count; ++i) remainder += losses[i];
  return (even_lanes + odd_lanes) + remainder;
}

class loss_reducer {
 public:
  loss_reducer(const loss_call& call, VELTDataType type) : call_(call), is_bf16_(type == VELTDataTypeBFloat16) {}

  float reduce_losses(const float* losses, VELTLossReduction reduction) const {
    const float total = sum_losses(losses, call_.batch_size);
    switch (reduction) {
      case VELTLossReductionWeightedMean: return divide_by_weights(total);
      case VELTLossReductionMean: return divide_in_data_type(total, call_.batch_size);
      case VELTLossReductionNonZeroWeightMean: return divide_by_nonzero_weights(total);
      default: return total;
    }
  }

  // Returns the factor by which the gradient of a batch item is multiplied to get the gradient of the reduced loss. If
  // the reduction is a mean, the factor is also divided by `term_count`.
  float item_gradient_factor(VELTLossReduction reduction, size_t term_count) const {
    float divisor = 1;
    if (reduction == VELTLossReductionWeightedMean) divisor = sum_weights();
    if (reduction == VELTLossReductionMean) divisor = static_cast<float>(call_.batch_size);
    if (reduction == VELTLossReductionNonZeroWeightMean) divisor = static_cast<float>(count_nonzero_weights());
    if (is_mean(reduction)) divisor *= static_cast<float>(term_count);
    return divisor == 0 ? 0 : 1 / divisor;
  }

 private:
  // These functions log a message and return 0 if all weights are 0.
  float divide_by_weights(float total) const {
    const float weight_sum = sum_weights();
    if (weight_sum != 0) return total / weight_sum;
    log_verbose_message("VELT Loss Warning: reduction VELTLossReductionWeightedMean sum of weights is zero");
    return 0;
  }
  float divide_by_nonzero_weights(float total) const {
    const size_t count = count_nonzero_weights();
    if (count != 0) return divide_in_data_type(total, count);
    log_with_errno("VELT Loss: Error reduction VELTLossReductionNonZeroWeightMean all weights are zero");
    return 0;
  }

  float load_weight(size_t i) const {
    return is_bf16_ ? to_float(static_cast<const bf16*>(call_.weights.data)[i])
                    : static_cast<const float*>(call_.weights.data)[i];
  }
  float sum_weights() const {
    const size_t count = call_.weights.count;
    if (count == 0) return static_cast<float>(call_.batch_size);
    // A single weight counts for every batch item.
    if (count == 1) return load_weight(0) * static_cast<float>(call_.batch_size);
    return sum_precisely(count, [&](range weights) {
      float sum = 0;
      for (size_t i = weights.begin; i < weights.end; ++i) sum += load_weight(i);
      return sum;
    });
  }
  size_t count_nonzero_weights() const {
    const size_t count = call_.weights.count;
    if (count == 0) return call_.batch_size;
    size_t nonzero_count = 0;
    for (size_t i = 0; i < count; ++i)
      if (load_weight(i) != 0) ++nonzero_count;
    // A single weight counts for every batch item.
    return count == 1 ? nonzero_count * call_.batch_size : nonzero_count;
  }
  // Divides a total by a count. For bf16 data, rounds both to bf16 first.
  float divide_in_data_type(float total, size_t count) const {
    const auto divisor = static_cast<float>(count);
    return is_bf16_ ? to_float(to_bf16(total)) / to_float(to_bf16(divisor)) : total / divisor;
  }

  const loss_call& call_;
  const bool is_bf16_;
};

// Returns the address of element i, or null if `data` is null.
template <class T> T* offset_ptr(T* data, size_t i, size_t element_size) {
  using byte = std::conditional_t<std::is_const_v<T>, const std::byte, std::byte>;
  return data ? reinterpret_cast<byte*>(data) + i * element_size : nullptr;
}

class loss_batch {
 public:
  loss_batch(const loss_filter& filter, const loss_call& call)
      : filter_(filter), call_(call), traits_(get_loss_traits(filter.layer.function)), reducer_(call, type()),
        element_size_(element_bytes(type())), weight_layout_(find_weight_layout(call)),
        compute_losses_(find_loss_kernel()), item_(describe_items()), loss_count_(count_losses(filter)) {}

  // Computes the losses and the gradients of all batch items, and then reduces the losses to one value if the layer has
  // a reduction. Returns 0 on success, or -1 if an allocation fails. Names of buffers only appear in error messages.
  int compute_batch() {
    const size_t scratch_size =
        loss_scratch_size(filter_.layer.function, item_.class_count, item_.position_count);
    const char* const scratch_name = call_.out ? "norm_x" : "temporary_softmax_forward_output";
    // Small buffers are on the stack, and larger ones are allocated. Callers can provide the allocation functions, and
    // so see from which size on these are called. So these limits must stay as they are.
    const size_t max_inline_scratch =
        item_.position_count == 1 ? inline_float_buffer::default_max_inline : inline_float_buffer::inline_capacity;
    const inline_float_buffer scratch(filter_.parameters, scratch_size, traits_.name, scratch_name, max_inline_scratch);
    const size_t needed_losses = call_.out ? call_.batch_size : 0;
    const inline_float_buffer losses(filter_.parameters, needed_losses, traits_.name, "loss");
    if (!scratch.data() || !losses.data()) return -1;
    item_.scratch = scratch.data();
    for (size_t batch_item = 0; batch_item < call_.batch_size; ++batch_item) {
      select_batch_item(batch_item);
      const float loss = compute_item_loss();              // also stores the item's losses if they aren't reduced
      if (call_.out) losses.data()[batch_item] = loss;
    }
    if (call_.out && is_reduced()) store_loss(reducer_.reduce_losses(losses.data(), reduction()));
    return 0;
  }

 private:
  // There is a single weight, or none, for all elements, or one weight for each batch item or element.
  enum class weight_layout : uint8_t { single, per_batch_item, per_element };
  static weight_layout find_weight_layout(const loss_call& call) {
    if (call.weights.count < 2) return weight_layout::single;
    return call.weights.count == call.batch_size ? weight_layout::per_batch_item : weight_layout::per_element;
  }

  VELTDataType type() const { return filter_.layer.i_desc.data_type; }
  VELTLossReduction reduction() const { return filter_.layer.reduction; }
  bool is_reduced() const { return reduction() != VELTLossReductionNone; }

  loss_kernel find_loss_kernel() const {
    const loss_kernels& kernels = select_kernels_for_cpu(loss_table);
    const auto& kernels_for_type = type() == VELTDataTypeBFloat16 ? kernels.bf16 : kernels.fp32;
    return kernels_for_type[filter_.layer.function];
  }

  // Returns the arguments of the kernel that are the same for all batch items. `loss_item` explains them. An item has
  // `class_count` elements at each of `position_count` positions. `scale` is the factor of the gradient that follows
  // from the reduction, such as 1 / batch size for a mean.
  loss_item describe_items() const {
    const size_t class_count = count_classes(filter_);
    const size_t position_count = filter_.input_width / class_count;
    return {.class_count = class_count,
            .position_count = position_count,
            .x = nullptr,
            .labels = nullptr,
            .weights = nullptr,
            .has_single_weight = weight_layout_ != weight_layout::per_element,
            .has_single_out_delta = is_reduced(),
            .parameter = filter_.layer.label_smoothing,
            .scale = reducer_.item_gradient_factor(reduction(), gradient_term_count(position_count)),
            .accumulates = is_accumulated_gradient(call_.in_delta),
            .needs_sum = call_.out != nullptr,
            .uses_vector_sums = uses_vector_sums(filter_.layer)};
  }

  size_t gradient_term_count(size_t position_count) const {
    switch (traits_.divisor) {
      case gradient_divisor::elements: return filter_.input_width;
      case gradient_divisor::positions: return position_count;
      default: return 1;
    }
  }

  // Only vectors use vector sums, and only for some functions. The choice determines the order of additions, and so the
  // last bits of the loss.
  static bool uses_vector_sums(const loss_layer_parameters& layer) {
    const bool is_vector = layout_rank(layer.i_desc.layout) == 1;
    return is_vector && (layer.function == VELTLossFunctionSigmoidCrossEntropy ||
                         layer.function == VELTLossFunctionMeanSquareError || layer.function == VELTLossFunctionHuber);
  }

  // Returns the number of weights from one batch item to the next.
  size_t weight_stride() const {
    switch (weight_layout_) {
      case weight_layout::per_element: return filter_.input_width;
      case weight_layout::per_batch_item: return 1;
      default: return 0;
    }
  }

  // Sets the pointers of `item_`, the arguments of the kernel, to the data of a batch item. Pointers to data that isn't
  // given or needed stay null. If the losses are reduced to one value, there is also only one incoming gradient
  // (`out_delta`) for all batch items, and the kernel doesn't store the losses.
  void select_batch_item(size_t batch_item) {
    item_.x = offset_ptr(call_.in, batch_item * call_.in_stride, element_size_);
    item_.labels = offset_ptr(call_.labels, batch_item * call_.labels_stride, element_size_);
    if (call_.weights.count != 0)
      item_.weights = offset_ptr(call_.weights.data, batch_item * weight_stride(), element_size_);
    if (call_.in_delta)
      item_.gradient = offset_ptr(call_.in_delta->data, batch_item * call_.in_delta_stride, element_size_);
    if (call_.out_delta) {
      const void* const out_delta = call_.out_delta->data;
      const size_t out_delta_stride = is_reduced() ? 0 : call_.out_delta_stride;
      item_.out_delta = offset_ptr(out_delta, batch_item * out_delta_stride, element_size_);
    }
    if (call_.out && !is_reduced()) {
      // Losses of positions are contiguous. Losses of elements have the memory layout of the input.
      const size_t out_stride = traits_.sums_classes ? item_.position_count : call_.in_stride;
      item_.losses = offset_ptr(call_.out, batch_item * out_stride, element_size_);
    }
  }

  // Returns the loss of the selected batch item. Also stores the losses before the reduction and the gradient, if the
  // caller needs them.
  float compute_item_loss() const {
    const range all_losses{0, loss_count_};
    const bool fits_fp32_sum = loss_count_ <= max_fp32_terms;
    const float loss = fits_fp32_sum ? compute_losses_(item_, all_losses) : compute_losses_in_parts();
    const bool is_divided = traits_.divides_by_elements && is_mean(reduction());
    return is_divided ? loss / static_cast<float>(filter_.input_width) : loss;
  }

  // Returns the sum of more losses than a single fp32 accumulator can add precisely. Not inlined, because this function
  // needs a large stack frame.
  [[gnu::noinline]] float compute_losses_in_parts() const {
    // A vector sum adds eight losses at a time.
    const size_t losses_per_term = item_.uses_vector_sums ? 8 : 1;
    const size_t term_count = (loss_count_ + losses_per_term - 1) / losses_per_term;
    return sum_precisely(term_count, [&](range terms) {
      const range losses{terms.begin * losses_per_term, std::min(terms.end * losses_per_term, loss_count_)};
      return compute_losses_(item_, losses);
    });
  }

  void store_loss(float loss) const {
    if (type() == VELTDataTypeBFloat16) *static_cast<bf16*>(call_.out) = to_bf16(loss);
    else *static_cast<float*>(call_.out) = loss;
  }

  const loss_filter& filter_;
  const loss_call& call_;
  const loss_traits& traits_;
  const loss_reducer reducer_;
  const size_t element_size_;          // size of an element in bytes
  const weight_layout weight_layout_;
  const loss_kernel compute_losses_;
  loss_item item_;
  const size_t loss_count_;            // number of losses of a batch item before the reduction
};

}  // namespace

size_t count_losses(const loss_filter& filter) {
  const bool sums_classes = get_loss_traits(filter.layer.function).sums_classes;
  return sums_classes ? filter.input_width / count_classes(filter) : filter.input_width;
}

int compute_losses(const loss_filter& filter, const loss_call& call) {
  return loss_batch(filter, call).compute_batch();
}

}  // namespace velt
