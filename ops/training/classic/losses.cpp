// Items of a batch, one after the other, and what their losses are reduced to.
#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/precise_sums.h"
#include "kernels/training/losses.h"
#include "ops/training/classic/loss_filter.h"

#include <algorithm>
#include <array>

namespace velt {
namespace {

enum class count_of : uint8_t { elements, positions, items };

// Where functions differ.
struct loss_row {
  const char* name;                    // in messages about memory
  bool averages_items;                 // means divide the loss of an item by its elements
  count_of gradient;                   // what means divide the gradient by, in the whole batch
  bool classes_by_position;            // the losses of the classes at a position are one
};
constexpr loss_row element_row = {"loss", true, count_of::elements, false};
constexpr loss_row cosine_row = {"loss", false, count_of::items, false};
constexpr loss_row softmax_row = {"softmax cross entropy loss", false, count_of::positions, true};
constexpr loss_row categorical_row = {"categorical cross entropy loss", true, count_of::elements, true};

const loss_row& row_of(VELTLossFunction function) {
  switch (function) {
    case VELTLossFunctionSoftmaxCrossEntropy: return softmax_row;
    case VELTLossFunctionCosineDistance: return cosine_row;
    case VELTLossFunctionCategoricalCrossEntropy: return categorical_row;
    default: return element_row;
  }
}

// Classes stand on the third dimension. A vector, with a layout or without, is one position of softmax, and else many
// of one class.
size_t count_classes(const loss_filter& filter) {
  const VELTNDArrayDescriptor& d = filter.layer.i_desc;
  const size_t rank = listed_rank(d.layout);
  if (rank == 1 || (d.layout == 0 && filter.input_width == d.size[0]))
    return filter.layer.function == VELTLossFunctionSoftmaxCrossEntropy ? filter.input_width : 1;
  return rank == 2 ? 1 : d.size[2];
}

bool is_mean(VELTLossReduction reduction) {
  return reduction == VELTLossReductionWeightedMean || reduction == VELTLossReductionMean;
}

// Up to `most` floats on the stack, more from the caller's functions. Null after a message.
class scratch_floats {
 public:
  scratch_floats(const filter_parameters& parameters, size_t count, const char* owner, const char* name,
                 size_t most = 1024)
      : memory_(parameters, count <= most ? 0 : count, sizeof(float)),
        data_(count <= most ? here_.data() : static_cast<float*>(memory_.data)) {
    if (!data_) log_error("VELT %s: malloc for %s failed", owner, name);
  }
  float* data() const { return data_; }
  static constexpr size_t room = 4096;

 private:
  alignas(64) std::array<float, room> here_;
  const call_memory memory_;
  float* const data_;
};

// Eight sums side by side, then the rest.
float add_losses(const float* losses, size_t count) {
  float s[8], rest = 0;
  const size_t whole = count / 8 * 8;
  accumulate_sums(s, 8, count / 8, [&](range part) {
    for (size_t i = 8 * part.begin; i < 8 * part.end; ++i) s[i % 8] += losses[i];
  });
  for (size_t i = whole; i < count; ++i) rest += losses[i];
  return (((s[0] + s[4]) + (s[2] + s[6])) + ((s[1] + s[5]) + (s[3] + s[7]))) + rest;
}

class reducer {
 public:
  reducer(const loss_call& call, VELTDataType type) : call_(call), is_narrow_(type == VELTDataTypeBFloat16) {}

  float reduce(const float* losses, VELTLossReduction reduction) const {
    const float total = add_losses(losses, call_.batch_size);
    switch (reduction) {
      case VELTLossReductionWeightedMean: {
        const float divisor = add_weights();
        if (divisor != 0) return total / divisor;
        log_when_dumping("VELT Loss Warning: reduction VELTLossReductionWeightedMean sum of weights is zero");
        return 0;
      }
      case VELTLossReductionMean: return divide(total, call_.batch_size);
      case VELTLossReductionNonZeroWeightMean: {
        const size_t count = count_weights();
        if (count != 0) return divide(total, count);
        log_with_errno("VELT Loss: Error reduction VELTLossReductionNonZeroWeightMean all weights are zero");
        return 0;
      }
      default: return total;
    }
  }

  // How much the gradient of an item counts in that of the reduced loss. Means also divide it by its terms.
  float share_of_item(VELTLossReduction reduction, size_t terms) const {
    float divisor = 1;
    if (reduction == VELTLossReductionWeightedMean) divisor = add_weights();
    if (reduction == VELTLossReductionMean) divisor = static_cast<float>(call_.batch_size);
    if (reduction == VELTLossReductionNonZeroWeightMean) divisor = static_cast<float>(count_weights());
    if (is_mean(reduction)) divisor *= static_cast<float>(terms);
    return divisor == 0 ? 0 : 1 / divisor;
  }

 private:
  float weight(size_t i) const {
    return is_narrow_ ? to_float(static_cast<const bf16*>(call_.weights.data)[i])
                      : static_cast<const float*>(call_.weights.data)[i];
  }
  float add_weights() const {
    const size_t count = call_.weights.count;
    if (count == 0) return static_cast<float>(call_.batch_size);
    float sum;
    accumulate_sums(&sum, 1, count, [&](range part) {
      for (size_t i = part.begin; i < part.end; ++i) sum += weight(i);
    });
    return count == 1 ? sum * static_cast<float>(call_.batch_size) : sum;
  }
  size_t count_weights() const {
    const size_t count = call_.weights.count;
    if (count == 0) return call_.batch_size;
    size_t known = 0;
    for (size_t i = 0; i < count; ++i) known += weight(i) != 0;
    return count == 1 ? known * call_.batch_size : known;
  }
  // Both sides in the type of the data.
  float divide(float total, size_t count) const {
    const auto divisor = static_cast<float>(count);
    return is_narrow_ ? to_float(to_bf16(total)) / to_float(to_bf16(divisor)) : total / divisor;
  }

  const loss_call& call_;
  const bool is_narrow_;
};

template <class T> T* at(T* data, size_t i, size_t element) {
  using byte = std::conditional_t<std::is_const_v<T>, const std::byte, std::byte>;
  return data ? reinterpret_cast<byte*>(data) + i * element : nullptr;
}

class batch {
 public:
  batch(const loss_filter& filter, const loss_call& call)
      : filter_(filter), call_(call), row_(row_of(filter.layer.function)), bytes_(element_bytes(type())) {
    const loss_kernels& kernels = for_this_processor(loss_table);
    kernel_ = (type() == VELTDataTypeBFloat16 ? kernels.bf16 : kernels.fp32)[filter.layer.function];
    const size_t width = filter.input_width, classes = count_classes(filter);
    const size_t weights = call.weights.count;
    weight_for_all_ = weights < 2;
    weight_for_element_ = !weight_for_all_ && weights != call.batch_size;
    item_ = {.classes = classes, .positions = width / classes, .x = nullptr, .labels = nullptr, .weights = nullptr,
             .one_weight = !weight_for_element_};
    item_.parameter = filter.layer.label_smoothing;
    item_.scale = reducer(call, type()).share_of_item(reduction(), terms());
    item_.accumulate = accumulates(call.in_delta);
    item_.one_out_delta = reduction() != VELTLossReductionNone;
    item_.needs_sum = call.out != nullptr;
    item_.sums_in_lanes = layout_rank(filter.layer.i_desc.layout) == 1 &&
                          filter.layer.function >= VELTLossFunctionSigmoidCrossEntropy &&
                          filter.layer.function <= VELTLossFunctionHuber;
    losses_ = row_.classes_by_position ? item_.positions : width;
    together_ = item_.sums_in_lanes ? 8 : 1;
  }

  int compute() {
    // Images take two numbers for each element, in whole registers.
    const scratch_floats scratch(filter_.parameters,
                                 loss_scratch(filter_.layer.function, item_.classes, item_.positions), row_.name,
                                 call_.out ? "norm_x" : "temporary_softmax_forward_output",
                                 item_.positions == 1 ? 1024 : scratch_floats::room);
    const scratch_floats losses(filter_.parameters, call_.out ? call_.batch_size : 0, row_.name, "loss");
    if (!scratch.data() || !losses.data()) return -1;
    item_.scratch = scratch.data();
    for (size_t b = 0; b < call_.batch_size; ++b) {
      const float loss = compute(b);
      if (call_.out) losses.data()[b] = loss;
    }
    if (call_.out && reduction() != VELTLossReductionNone)
      write(reducer(call_, type()).reduce(losses.data(), reduction()));
    return 0;
  }

 private:
  VELTDataType type() const { return filter_.layer.i_desc.data_type; }
  VELTLossReduction reduction() const { return filter_.layer.reduction; }
  size_t terms() const {
    return row_.gradient == count_of::elements    ? filter_.input_width
           : row_.gradient == count_of::positions ? item_.positions
                                                  : 1;
  }

  float compute(size_t b) {
    const size_t width = filter_.input_width;
    const bool is_reduced = reduction() != VELTLossReductionNone;
    item_.x = at(call_.in, b * call_.in_stride, bytes_);
    item_.labels = at(call_.labels, b * call_.labels_stride, bytes_);
    if (call_.weights.count != 0)
      item_.weights = at(call_.weights.data, weight_for_all_ ? 0 : weight_for_element_ ? b * width : b, bytes_);
    if (call_.in_delta) item_.gradient = at(call_.in_delta->data, b * call_.in_delta_stride, bytes_);
    if (call_.out_delta)
      item_.out_delta = at<const void>(call_.out_delta->data, is_reduced ? 0 : b * call_.out_delta_stride, bytes_);
    if (call_.out && !is_reduced)
      item_.losses = at(call_.out, b * (row_.classes_by_position ? item_.positions : call_.in_stride), bytes_);
    const float loss = losses_ <= max_fp32_terms ? kernel_(item_, {0, losses_}) : add_long_item();
    return row_.averages_items && is_mean(reduction()) ? loss / static_cast<float>(width) : loss;
  }

  // Apart from the others: its frame is large.
  [[gnu::noinline]] float add_long_item() const {
    const size_t terms = item_.sums_in_lanes ? (losses_ + 7) / 8 : losses_;       // of each running sum
    float sum;
    accumulate_sums(&sum, 1, terms, [&](range some) {
      sum += kernel_(item_, {some.begin * together_, std::min(some.end * together_, losses_)});
    });
    return sum;
  }

  void write(float loss) const {
    if (type() == VELTDataTypeBFloat16) *static_cast<bf16*>(call_.out) = to_bf16(loss);
    else *static_cast<float*>(call_.out) = loss;
  }

  const loss_filter& filter_;
  const loss_call& call_;
  const loss_row& row_;
  const size_t bytes_;                 // of an element
  loss_kernel kernel_;
  loss_item item_;
  bool weight_for_all_, weight_for_element_;
  size_t losses_, together_;           // of an item, in so many sums side by side
};

}  // namespace

size_t count_losses(const loss_filter& filter) {
  return filter.input_width / (row_of(filter.layer.function).classes_by_position ? count_classes(filter) : 1);
}

int compute_losses(const loss_filter& filter, const loss_call& call) { return batch(filter, call).compute(); }

}  // namespace velt
