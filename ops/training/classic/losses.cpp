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
constexpr loss_traits element_traits = {"loss", true, gradient_divisor::elements, false};
constexpr loss_traits cosine_traits = {"loss", false, gradient_divisor::batch_items, false};
constexpr loss_traits softmax_traits = {"softmax cross entropy loss", false, gradient_divisor::positions, true};
constexpr loss_traits categorical_traits = {"categorical cross entropy loss", true, gradient_divisor::elements, true};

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
  if (rank == 1 || (d.layout == 0 && filter.input_width == d.size[0]))
    return filter.layer.function == VELTLossFunctionSoftmaxCrossEntropy ? filter.input_width : 1;
  return rank == 2 ? 1 : d.size[2];
}

bool is_mean(VELTLossReduction reduction) {
  return reduction == VELTLossReductionWeightedMean || reduction == VELTLossReductionMean;
}

// A buffer of floats. It is on the stack for up to `max_inline` floats, and otherwise allocated by the layer's
// functions. If the allocation fails, the constructor logs an error, and `data` returns null.
class inline_float_buffer {
 public:
  inline_float_buffer(const filter_parameters& parameters, size_t count, const char* function_name, const char* name,
                      size_t max_inline = 1024)
      : memory_(parameters, count <= max_inline ? 0 : count, sizeof(float)),
        data_(count <= max_inline ? inline_data_.data() : static_cast<float*>(memory_.data)) {
    if (!data_) log_error("VELT %s: malloc for %s failed", function_name, name);
  }
  float* data() const { return data_; }
  static constexpr size_t inline_capacity = 4096;

 private:
  alignas(64) std::array<float, inline_capacity> inline_data_;
  const call_scratch memory_;
  float* const data_;
};

// Returns the sum of the losses. Eight partial sums are interleaved, and the remaining losses are added at the end.
float sum_losses(const float* losses, size_t count) {
  float lane_sums[8], remainder = 0;
  const size_t blocks_end = count / 8 * 8;
  accumulate_sums(lane_sums, 8, count / 8, [&](range block_range) {
    for (size_t i = 8 * block_range.begin; i < 8 * block_range.end; ++i) lane_sums[i % 8] += losses[i];
  });
  for (size_t i = blocks_end; i < count; ++i) remainder += losses[i];
  return (((lane_sums[0] + lane_sums[4]) + (lane_sums[2] + lane_sums[6])) +
          ((lane_sums[1] + lane_sums[5]) + (lane_sums[3] + lane_sums[7]))) +
         remainder;
}

class loss_reducer {
 public:
  loss_reducer(const loss_call& call, VELTDataType type) : call_(call), is_bf16_(type == VELTDataTypeBFloat16) {}

  float reduce_losses(const float* losses, VELTLossReduction reduction) const {
    const float total = sum_losses(losses, call_.batch_size);
    switch (reduction) {
      case VELTLossReductionWeightedMean: {
        const float divisor = sum_weights();
        if (divisor != 0) return total / divisor;
        log_verbose_message("VELT Loss Warning: reduction VELTLossReductionWeightedMean sum of weights is zero");
        return 0;
      }
      case VELTLossReductionMean: return divide_in_data_type(total, call_.batch_size);
      case VELTLossReductionNonZeroWeightMean: {
        const size_t count = count_nonzero_weights();
        if (count != 0) return divide_in_data_type(total, count);
        log_with_errno("VELT Loss: Error reduction VELTLossReductionNonZeroWeightMean all weights are zero");
        return 0;
      }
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
  float load_weight(size_t i) const {
    return is_bf16_ ? to_float(static_cast<const bf16*>(call_.weights.data)[i])
                    : static_cast<const float*>(call_.weights.data)[i];
  }
  float sum_weights() const {
    const size_t count = call_.weights.count;
    if (count == 0) return static_cast<float>(call_.batch_size);
    float sum;
    accumulate_sums(&sum, 1, count, [&](range weight_range) {
      for (size_t i = weight_range.begin; i < weight_range.end; ++i) sum += load_weight(i);
    });
    return count == 1 ? sum * static_cast<float>(call_.batch_size) : sum;
  }
  size_t count_nonzero_weights() const {
    const size_t count = call_.weights.count;
    if (count == 0) return call_.batch_size;
    size_t nonzero_count = 0;
    for (size_t i = 0; i < count; ++i) nonzero_count += load_weight(i) != 0;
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

template <class T> T* offset_ptr(T* data, size_t i, size_t element_size) {
  using byte = std::conditional_t<std::is_const_v<T>, const std::byte, std::byte>;
  return data ? reinterpret_cast<byte*>(data) + i * element_size : nullptr;
}

class loss_batch {
 public:
  loss_batch(const loss_filter& filter, const loss_call& call)
      : filter_(filter), call_(call), traits_(get_loss_traits(filter.layer.function)),
        element_size_(element_bytes(type())) {
    const loss_kernels& kernels = select_kernels_for_cpu(loss_table);
    loss_kernel_ = (type() == VELTDataTypeBFloat16 ? kernels.bf16 : kernels.fp32)[filter.layer.function];
    const size_t item_elements = filter.input_width, class_count = count_classes(filter);
    const size_t weight_count = call.weights.count;
    has_single_weight_ = weight_count < 2;
    has_element_weights_ = !has_single_weight_ && weight_count != call.batch_size;
    item_ = {.class_count = class_count,
             .position_count = item_elements / class_count,
             .x = nullptr,
             .labels = nullptr,
             .weights = nullptr,
             .has_single_weight = !has_element_weights_};
    item_.parameter = filter.layer.label_smoothing;
    item_.scale = loss_reducer(call, type()).item_gradient_factor(reduction(), gradient_term_count());
    item_.accumulates = is_accumulated_gradient(call.in_delta);
    item_.has_single_out_delta = reduction() != VELTLossReductionNone;
    item_.needs_sum = call.out != nullptr;
    item_.uses_vector_sums = layout_rank(filter.layer.i_desc.layout) == 1 &&
                             filter.layer.function >= VELTLossFunctionSigmoidCrossEntropy &&
                             filter.layer.function <= VELTLossFunctionHuber;
    loss_count_ = traits_.sums_classes ? item_.position_count : item_elements;
    losses_per_term_ = item_.uses_vector_sums ? 8 : 1;
  }

  int compute_batch() {
    // For images, softmax stores two values per element, and rounds their number up to whole vectors.
    const inline_float_buffer scratch(
        filter_.parameters, loss_scratch_size(filter_.layer.function, item_.class_count, item_.position_count),
        traits_.name, call_.out ? "norm_x" : "temporary_softmax_forward_output",
        item_.position_count == 1 ? 1024 : inline_float_buffer::inline_capacity);
    const inline_float_buffer losses(filter_.parameters, call_.out ? call_.batch_size : 0, traits_.name, "loss");
    if (!scratch.data() || !losses.data()) return -1;
    item_.scratch = scratch.data();
    for (size_t batch_item = 0; batch_item < call_.batch_size; ++batch_item) {
      const float item_loss = compute_item_loss(batch_item);
      if (call_.out) losses.data()[batch_item] = item_loss;
    }
    if (call_.out && reduction() != VELTLossReductionNone)
      store_loss(loss_reducer(call_, type()).reduce_losses(losses.data(), reduction()));
    return 0;
  }

 private:
  VELTDataType type() const { return filter_.layer.i_desc.data_type; }
  VELTLossReduction reduction() const { return filter_.layer.reduction; }
  size_t gradient_term_count() const {
    return traits_.divisor == gradient_divisor::elements    ? filter_.input_width
           : traits_.divisor == gradient_divisor::positions ? item_.position_count
                                                            : 1;
  }

  float compute_item_loss(size_t batch_item) {
    const size_t item_elements = filter_.input_width;
    const bool is_reduced = reduction() != VELTLossReductionNone;
    item_.x = offset_ptr(call_.in, batch_item * call_.in_stride, element_size_);
    item_.labels = offset_ptr(call_.labels, batch_item * call_.labels_stride, element_size_);
    if (call_.weights.count != 0)
      item_.weights = offset_ptr(call_.weights.data,
                                 has_single_weight_       ? 0
                                 : has_element_weights_ ? batch_item * item_elements
                                                        : batch_item,
                                 element_size_);
    if (call_.in_delta)
      item_.gradient = offset_ptr(call_.in_delta->data, batch_item * call_.in_delta_stride, element_size_);
    if (call_.out_delta)
      item_.out_delta = offset_ptr<const void>(call_.out_delta->data,
                                               is_reduced ? 0 : batch_item * call_.out_delta_stride, element_size_);
    if (call_.out && !is_reduced)
      item_.losses = offset_ptr(call_.out, batch_item * (traits_.sums_classes ? item_.position_count : call_.in_stride),
                                element_size_);
    const float loss = loss_count_ <= max_fp32_terms ? loss_kernel_(item_, {0, loss_count_}) : sum_losses_precisely();
    return traits_.divides_by_elements && is_mean(reduction()) ? loss / static_cast<float>(item_elements) : loss;
  }

  // Not inlined, because this function needs a large stack frame.
  [[gnu::noinline]] float sum_losses_precisely() const {
    // number of values that are added to each partial sum
    const size_t term_count = item_.uses_vector_sums ? (loss_count_ + 7) / 8 : loss_count_;
    float sum;
    accumulate_sums(&sum, 1, term_count, [&](range term_range) {
      sum += loss_kernel_(
          item_, {term_range.begin * losses_per_term_, std::min(term_range.end * losses_per_term_, loss_count_)});
    });
    return sum;
  }

  void store_loss(float loss) const {
    if (type() == VELTDataTypeBFloat16) *static_cast<bf16*>(call_.out) = to_bf16(loss);
    else *static_cast<float*>(call_.out) = loss;
  }

  const loss_filter& filter_;
  const loss_call& call_;
  const loss_traits& traits_;
  const size_t element_size_;          // size of an element in bytes
  loss_kernel loss_kernel_;
  loss_item item_;
  bool has_single_weight_, has_element_weights_;
  // Number of losses of a batch item, and number of losses that are added at the same time, each to its own partial
  // sum.
  size_t loss_count_, losses_per_term_;
};

}  // namespace

size_t count_losses(const loss_filter& filter) {
  return filter.input_width / (get_loss_traits(filter.layer.function).sums_classes ? count_classes(filter) : 1);
}

int compute_losses(const loss_filter& filter, const loss_call& call) {
  return loss_batch(filter, call).compute_batch();
}

}  // namespace velt
