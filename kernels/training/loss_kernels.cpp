#include "foundation/precise_sums.h"
#include "kernels/activation/softmax_steps.h"
#include "kernels/simd/math.h"
#include "kernels/training/losses.h"

namespace velt::VELT_ISA {
namespace {

// --- Losses of single elements, and their derivatives by the input x ------------------------------------------------

// Returns log(1 + e) for e from 0 to 1. A small e would be lost in the sum 1 + e, so the first terms of the Taylor
// series are used instead.
lanes log_one_plus(lanes e) {
  return select(e < lanes(0x1p-10f), e - lanes(0.5f) * e * e, log_of_normal(e + lanes(1.0f)));
}

struct sigmoid_cross_entropy {
  lanes label_scale, smoothing;
  explicit sigmoid_cross_entropy(const loss_item& item)
      : label_scale(1 - item.parameter), smoothing(item.parameter * 0.5f) {}
  lanes loss(lanes x, lanes label) const {
    // A logit x of -infinity excludes a class. If the label is 0, the loss is 0, although x * target would be NaN. With
    // any other label, the loss is infinite.
    const lanes target = label * label_scale + smoothing,
                excluded_mask = (x == lanes(-infinity)) & (target == lanes(0.0f));
    return max(x, lanes(0.0f)) - and_not(excluded_mask, target * x) + log_one_plus(exp(-abs(x)));
  }
  lanes derivative(lanes x, lanes label) const {
    const lanes e = exp(-abs(x)), sigmoid = select(x >= lanes(0.0f), lanes(1.0f), e) / (e + lanes(1.0f)),
                target = label * label_scale + smoothing;
    // If the sigmoid and the target are nearly 1, their difference would be rounded to 0. It is nearly -e.
    return select((x > lanes(9.0f)) & (target == lanes(1.0f)), -e, sigmoid - target);
  }
};

struct square_error {
  explicit square_error(const loss_item&) {}
  lanes loss(lanes x, lanes target) const { return (x - target) * (x - target); }
  lanes derivative(lanes x, lanes target) const { return lanes(2.0f) * (x - target); }
};

struct huber {
  lanes threshold;
  bool is_forward;
  explicit huber(const loss_item& item) : threshold(item.parameter), is_forward(!item.out_delta) {}
  lanes loss(lanes x, lanes target) const {
    const lanes error = x - target, magnitude = abs(error);
    return select(magnitude <= threshold, lanes(0.5f) * error * error,
                  magnitude * threshold - lanes(0.5f) * threshold * threshold);
  }
  // If `error` is NaN, forward calls treat it like a large positive number, and backward calls like a large number with
  // the NaN's sign.
  lanes derivative(lanes x, lanes target) const {
    const lanes error = x - target, sign = sign_bit(error);
    return min(abs(error), threshold) | (is_forward ? and_not(is_nan(error), sign) : sign);
  }
};

struct log_loss {                               // x is a probability, not a logit
  static constexpr float epsilon = 1e-7f;
  explicit log_loss(const loss_item&) {}
  lanes loss(lanes x, lanes target) const {
    const lanes one(1.0f), eps(epsilon);
    return -target * log(x + eps) - (one - target) * log(one - x + eps);
  }
  lanes derivative(lanes x, lanes target) const {
    const lanes one(1.0f), eps(epsilon);
    return (x - target + eps * (one - lanes(2.0f) * target)) / ((one - x + eps) * (x + eps));
  }
};

struct cosine_distance {                        // distance = 1 - the sum of all x * target
  explicit cosine_distance(const loss_item&) {}
  lanes loss(lanes x, lanes target) const { return x * target; }
  lanes derivative(lanes, lanes target) const { return -target; }
};

struct hinge {
  explicit hinge(const loss_item&) {}
  static lanes to_sign(lanes label) { return lanes(2.0f) * label - lanes(1.0f); }
  lanes loss(lanes x, lanes label) const { return max(lanes(1.0f) - x * to_sign(label), lanes(0.0f)); }
  lanes derivative(lanes x, lanes label) const {
    const lanes one(1.0f);
    return select(to_sign(label) == one, (x <= one) & -one, (x >= -one) & one);
  }
};

struct absolute_error {
  explicit absolute_error(const loss_item&) {}
  lanes loss(lanes x, lanes target) const { return abs(x - target); }
  lanes derivative(lanes x, lanes target) const { return select(x - target >= lanes(0.0f), lanes(1.0f), lanes(-1.0f)); }
};

// --- Loading and storing elements ----------------------------------------------------------------------------------

// Loads the eight elements that begin at index i, or n elements if n is less than 8.
template <class E> lanes load_elements(const void* data, size_t i, size_t n) {
  const contiguous_reader<E> elements{static_cast<const typename E::type*>(data)};
  return n >= 8 ? elements.load(i) : elements.load(i, n);
}
// Loads a vector of type V, which may have more than eight lanes, from index i on.
template <class E, class V> V load_elements(const void* data, size_t i, size_t n) {
  if constexpr (std::is_same_v<V, lanes>) return load_elements<E>(data, i, n);
  else return load_blocks<V>(contiguous_reader<E>{static_cast<const typename E::type*>(data)}, i);
}
template <class E> void store_elements(void* data, size_t i, size_t n, lanes x) {
  auto* const out = static_cast<typename E::type*>(data) + i;
  if (n >= 8) return E::store(out, x);
  partial_block<typename E::type> partial_vector;
  E::store(partial_vector.raw, x);
  partial_vector.copy_to(out, n);
}
template <class E, class V> void store_elements(void* data, size_t i, size_t, V x) {
  store_blocks<E>(static_cast<typename E::type*>(data) + i, x);
}

// Repeats eight lanes to fill a wider vector.
template <class V> V repeat_lanes(lanes x) {
  if constexpr (std::is_same_v<V, lanes>) return x;
  else return {repeat_lanes<typename V::part>(x), repeat_lanes<typename V::part>(x)};
}

// Reads weights or gradients. There is either a single value for all elements, or one value for each element.
template <class E> class scalar_or_array {
 public:
  scalar_or_array(const void* data, bool is_scalar) : data_(data), is_scalar_(is_scalar || !data) {
    scalar_ = data && is_scalar ? broadcast_reader<E>(static_cast<const typename E::type*>(data)).value : lanes(1.0f);
  }
  lanes load(size_t i, size_t n) const { return is_scalar_ ? scalar_ : load_elements<E>(data_, i, n); }
  template <class V> V load(size_t i, size_t n) const {
    return is_scalar_ ? repeat_lanes<V>(scalar_) : load_elements<E, V>(data_, i, n);
  }

 private:
  const void* const data_;
  const bool is_scalar_;
  lanes scalar_;
};

template <class E, class V> void store_gradient(const loss_item& item, size_t i, size_t n, V gradient) {
  if (item.accumulates) gradient = gradient + load_elements<E, V>(item.gradient, i, n);
  store_elements<E>(item.gradient, i, n, gradient);
}

// Returns the sum of eight lanes.
float sum_lanes(lanes sums) {
  float lane_sums[8];
  sums.store(lane_sums);
  return ((lane_sums[0] + lane_sums[4]) + (lane_sums[2] + lane_sums[6])) +
         ((lane_sums[1] + lane_sums[5]) + (lane_sums[3] + lane_sums[7]));
}

float add_lanes_in_order(float sum, lanes x, size_t n) {
  float elements[8];
  x.store(elements);
  for (size_t k = 0; k < std::min<size_t>(n, 8); ++k) sum += elements[k];
  return sum;
}

// Calls `add_terms` with ranges that together cover all classes. `add_terms` adds their values to `sums`, which stay in
// registers if the caller has the attribute `flatten`. If there are too many classes for a precise sum in fp32, the
// sums of the ranges are added in double precision.
template <bool has_many_classes, class V, size_t N, class F>
void sum_over_classes(V* const (&sums)[N], size_t class_count, F&& add_terms) {
  if constexpr (!has_many_classes) return add_terms(range{0, class_count});
  constexpr size_t width = lane_count<V>;
  float sum_buffer[width * N];
  const auto load_sums_from_buffer = [&] { for (size_t k = 0; k < N; ++k) *sums[k] = V::load(sum_buffer + width * k); };
  accumulate_sums(sum_buffer, width * N, class_count, [&](range class_range) {
    load_sums_from_buffer();
    add_terms(class_range);
    for (size_t k = 0; k < N; ++k) sums[k]->store(sum_buffer + width * k);
  });
  load_sums_from_buffer();
}

// --- Batch items ---------------------------------------------------------------------------------------------------

template <class E, class Loss> float elementwise_loss(const loss_item& item, range elements) {
  constexpr bool is_cosine_distance = std::is_same_v<Loss, cosine_distance>;
  const size_t element_count = item.class_count * item.position_count;
  const Loss loss_function(item);
  const scalar_or_array<E> weights(item.weights, item.has_single_weight),
      out_deltas(item.out_delta, item.has_single_out_delta);
  lanes sums(0.0f);
  float sum = is_cosine_distance && elements.begin == 0 ? 1 : 0;
  for (size_t i = elements.begin; i < elements.end; i += 8) {
    const size_t remaining = element_count - i;
    const lanes x = load_elements<E>(item.x, i, remaining), target = load_elements<E>(item.labels, i, remaining),
                weight = weights.load(i, remaining);
    if (item.needs_sum) {
      const lanes loss = loss_function.loss(x, target) * weight;
      if (item.losses) store_elements<E>(item.losses, i, remaining, loss);
      if (item.uses_vector_sums && remaining >= 8) sums = sums + loss;
      else sum = add_lanes_in_order(sum, is_cosine_distance ? -loss : loss, remaining);
    }
    if (item.gradient)
      store_gradient<E>(
          item, i, remaining,
          loss_function.derivative(x, target) * lanes(item.scale) * weight * out_deltas.load(i, remaining));
  }
  return item.uses_vector_sums ? sum_lanes(sums) + sum : sum;
}

template <class V> V smooth_label(V label, const loss_item& item) {
  return label * V(1 - item.parameter) + V(item.parameter / static_cast<float>(item.class_count));
}

// Returns the derivative of a position's loss with respect to the logit of one class. `label_sum` is the sum of all
// labels, each multiplied by its weight. If all classes have the same weight, `label_sum` is this weight.
template <class V> V softmax_derivative(V probability, V label, V weight, V label_sum) {
  return (probability - label) * weight - probability * (weight - label_sum);
}

// Returns the label of a class, multiplied by the logarithm of its probability. The loss of a position is the negative
// sum of these products. The result is 0 if a logit of -infinity excludes the class and its label is 0.
template <class V> V weighted_log_probability(V log_probability, V label) {
  return and_not((log_probability == V(-infinity)) & (label == V(0.0f)), log_probability * label);
}

// Calls f(V(0), i) for each block of elements, where i is the index of the block's first element. V is the widest
// vector type that has at most `max_width` lanes and isn't wider than the remaining elements.
template <size_t max_width, class F> void for_each_wide_block(range elements, const F& f) {
  size_t i = elements.begin;
  if constexpr (constexpr size_t width = lane_count<unrolled_lanes>; width <= max_width)
    for (; i + width <= elements.end; i += width) f(unrolled_lanes(0.0f), i);
  if constexpr (max_width >= 16)
    for (; i + 16 <= elements.end; i += 16) f(twice<lanes>(0.0f), i);
  for (; i < elements.end; i += 8) f(lanes(0.0f), i);
}

// Computes the loss of a single position, whose classes are contiguous. Uses the logarithm of the sum of exponentials,
// so that the loss stays finite.
template <class E, bool has_few_classes, bool has_many_classes>
[[gnu::flatten]] float softmax_row(const loss_item& item) {
  constexpr size_t max_width = has_few_classes ? 8 : 64;
  const size_t class_count = item.class_count;
  const scalar_or_array<E> weights(item.weights, item.has_single_weight), out_delta(item.out_delta, true);
  constexpr float lowest = std::numeric_limits<float>::lowest();
  // Calls f for each group of eight lanes of x. Sets lanes after the last class to `fill_value`.
  const auto for_each_masked_eight = [&]<class V>(V x, size_t i, float fill_value, const auto& f) {
    alignas(32) static constexpr float lane_numbers[8] = {0, 1, 2, 3, 4, 5, 6, 7};
    if constexpr (std::is_same_v<V, lanes>)
      x = select(lanes::load(lane_numbers) < lanes(static_cast<float>(std::min<size_t>(class_count - i, 8))), x,
                 lanes(fill_value));
    for_each_eight_lanes(x, f);
  };
  lanes lane_maxima(lowest);
  for_each_wide_block<max_width>({0, class_count}, [&]<class V>(V, size_t i) {
    for_each_masked_eight(load_elements<E, V>(item.x, i, class_count - i), i, lowest,
                          [&](lanes x) { lane_maxima = max(x, lane_maxima); });
  });
  float stored_maxima[8];
  lane_maxima.store(stored_maxima);
  const float maximum = *std::max_element(stored_maxima, stored_maxima + 8);

  const size_t block_count = (class_count + 7) / 8;
  lanes exp_sums(0.0f), weighted_labels(0.0f), losses(0.0f);
  sum_over_classes<has_many_classes>({&exp_sums, &weighted_labels}, block_count, [&](range block_range) {
    for_each_wide_block<max_width>(
        {8 * block_range.begin, std::min(8 * block_range.end, class_count)}, [&]<class V>(V, size_t i) {
          const V exponentials = exp(load_elements<E, V>(item.x, i, class_count - i) - V(maximum));
          exponentials.store(item.scratch + i);
          for_each_masked_eight(exponentials, i, 0, [&](lanes x) { exp_sums = exp_sums + x; });
          if (!item.has_single_weight)
            for_each_masked_eight(smooth_label(load_elements<E, V>(item.labels, i, class_count - i), item) *
                                      weights.template load<V>(i, class_count - i),
                                  i, 0, [&](lanes x) { weighted_labels = weighted_labels + x; });
        });
  });
  const lanes exp_sum(sum_lanes(exp_sums)),
      inv_exp_sum = lanes(1.0f) / exp_sum, log_exp_sum = log(exp_sum), scale = lanes(item.scale) * out_delta.load(0, 1),
      label_sum = scale * (item.has_single_weight ? weights.load(0, 1) : lanes(sum_lanes(weighted_labels)));
  sum_over_classes<has_many_classes>({&losses}, block_count, [&](range block_range) {
    for_each_wide_block<max_width>(
        {8 * block_range.begin, std::min(8 * block_range.end, class_count)}, [&]<class V>(V, size_t i) {
          const size_t remaining = class_count - i;
          const V weight = weights.template load<V>(i, remaining),
                  label = smooth_label(load_elements<E, V>(item.labels, i, remaining), item),
                  probability = V::load(item.scratch + i) * repeat_lanes<V>(inv_exp_sum);
          if (item.needs_sum)
            for_each_masked_eight(weighted_log_probability(load_elements<E, V>(item.x, i, remaining) - V(maximum) -
                                                               repeat_lanes<V>(log_exp_sum),
                                                           label * weight),
                                  i, 0, [&](lanes x) { losses = losses - x; });
          if (item.gradient)
            store_gradient<E>(
                item, i, remaining,
                softmax_derivative(probability, label, repeat_lanes<V>(scale) * weight, repeat_lanes<V>(label_sum)));
        });
  });
  const float loss = sum_lanes(losses);
  if (item.losses) store_elements<E>(item.losses, 0, 1, lanes(loss));
  return loss;
}

// Computes the softmax cross entropy of adjacent positions, one in each lane. The logits are copied to the scratch
// buffer first. Otherwise, if the stride of the classes is a power of two, the logits would share a few cache sets, and
// would be evicted before they are read again.
template <class E, bool has_many_classes>
[[gnu::flatten]] float softmax_columns(const loss_item& item, range position_range) {
  const size_t position_count = item.position_count;
  const scalar_or_array<E> weights(item.weights, item.has_single_weight),
      out_deltas(item.out_delta, item.has_single_out_delta);
  float sum = 0;
  for_each_wide_block<max_positions_at_once(has_many_classes)>(position_range, [&]<class V>(V zero, size_t i) {
    const size_t remaining = position_count - i;
    const auto shifted_logits = [&](size_t c) { return item.scratch + 2 * c * lane_count<V>; };
    const auto exponentials = [&](size_t c) { return shifted_logits(c) + lane_count<V>; };
    V maximum(std::numeric_limits<float>::lowest()), sum_of_exponentials = zero, weighted_labels = zero, loss = zero;
    for (size_t c = 0; c < item.class_count; ++c) {
      const V x = load_elements<E, V>(item.x, c * position_count + i, remaining);
      x.store(shifted_logits(c));
      maximum = max(x, maximum);
    }
    sum_over_classes<has_many_classes>(
        {&sum_of_exponentials, &weighted_labels}, item.class_count, [&](range class_range) {
          for (size_t c = class_range.begin; c < class_range.end; ++c) {
            const V x = V::load(shifted_logits(c)) - maximum, e = exp(x);
            x.store(shifted_logits(c));
            e.store(exponentials(c));
            sum_of_exponentials = sum_of_exponentials + e;
            if (!item.has_single_weight)
              weighted_labels =
                  weighted_labels +
                  smooth_label(load_elements<E, V>(item.labels, c * position_count + i, remaining), item) *
                      weights.template load<V>(c * position_count + i, remaining);
          }
        });
    const V inv_exp_sum = V(1.0f) / sum_of_exponentials, log_exp_sum = log(sum_of_exponentials),
            scale = V(item.scale) * out_deltas.template load<V>(i, remaining),
            label_sum = scale * (item.has_single_weight ? weights.template load<V>(0, 1) : weighted_labels);
    sum_over_classes<has_many_classes>({&loss}, item.class_count, [&](range class_range) {
      for (size_t c = class_range.begin; c < class_range.end; ++c) {
        const size_t index = c * position_count + i;
        const V probability = V::load(exponentials(c)) * inv_exp_sum,
                weight = weights.template load<V>(index, remaining),
                label = smooth_label(load_elements<E, V>(item.labels, index, remaining), item);
        if (item.needs_sum)
          loss = loss - weighted_log_probability(V::load(shifted_logits(c)) - log_exp_sum, label * weight);
        if (item.gradient)
          store_gradient<E>(item, index, remaining, softmax_derivative(probability, label, scale * weight, label_sum));
      }
    });
    if (item.losses) store_elements<E>(item.losses, i, remaining, loss);
    for_each_eight_lanes(loss, [&, left_lanes = remaining](lanes eight_losses) mutable {
      sum = add_lanes_in_order(sum, eight_losses, left_lanes);
      left_lanes -= 8;
    });
  });
  return sum;
}

template <class E> float softmax_cross_entropy(const loss_item& item, range position_range) {
  const bool has_many_classes = item.class_count > max_fp32_terms;
  if (item.position_count == 1)
    return (item.class_count < 32 ? softmax_row<E, true, false>
            : has_many_classes      ? softmax_row<E, false, true>
                                    : softmax_row<E, false, false>)(item);
  return (has_many_classes ? softmax_columns<E, true> : softmax_columns<E, false>)(item, position_range);
}

// Computes the cross entropy of probabilities. Classes whose label or weight is 0 contribute nothing, even if their
// probability is 0.
template <class E> float categorical_cross_entropy(const loss_item& item, range position_range) {
  const size_t position_count = item.position_count;
  const scalar_or_array<E> weights(item.weights, item.has_single_weight),
      out_deltas(item.out_delta, item.has_single_out_delta);
  float sum = 0;
  for (size_t i = position_range.begin; i < position_range.end; i += 8) {
    const size_t remaining = position_count - i;
    const lanes scale = lanes(item.scale) * out_deltas.load(i, remaining);
    lanes loss(0.0f);
    for (size_t c = 0; c < item.class_count; ++c) {
      const size_t index = c * position_count + i;
      const lanes probability = load_elements<E>(item.x, index, remaining),
                  label = load_elements<E>(item.labels, index, remaining), weight = weights.load(index, remaining),
                  nonzero_mask = label * weight != lanes(0.0f);
      if (item.needs_sum) loss = loss - (label * log(probability) * weight & nonzero_mask);
      if (item.gradient)
        store_gradient<E>(item, index, remaining, -(label * scale * weight) / probability & nonzero_mask);
    }
    if (item.losses) store_elements<E>(item.losses, i, remaining, loss);
    sum = add_lanes_in_order(sum, loss, remaining);
  }
  return sum;
}

}  // namespace

template <class E> constexpr std::array<loss_kernel, 11> kernels_for_type = {
    nullptr,
    softmax_cross_entropy<E>,
    elementwise_loss<E, sigmoid_cross_entropy>,
    elementwise_loss<E, square_error>,
    elementwise_loss<E, huber>,
    nullptr,
    elementwise_loss<E, log_loss>,
    elementwise_loss<E, cosine_distance>,
    elementwise_loss<E, hinge>,
    elementwise_loss<E, absolute_error>,
    categorical_cross_entropy<E>};
constinit const loss_kernels loss_table = {kernels_for_type<f32>, kernels_for_type<b16>};

}  // namespace velt::VELT_ISA
