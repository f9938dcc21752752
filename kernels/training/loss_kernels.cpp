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
  const lanes taylor_series = e - lanes(0.5f) * e * e;
  return select(e < lanes(0x1p-10f), taylor_series, log_of_normal(e + lanes(1.0f)));
}

struct sigmoid_cross_entropy {
  lanes label_scale, smoothing;
  explicit sigmoid_cross_entropy(const loss_item& item)
      : label_scale(1 - item.parameter), smoothing(item.parameter * 0.5f) {}
  lanes smooth_label(lanes label) const { return label * label_scale + smoothing; }
  lanes loss(lanes x, lanes label) const {
    // A logit x of -infinity excludes a class. If the label is 0, the loss is 0, although x * target would be NaN. With
    // any other label, the loss is infinite.
    const lanes target = smooth_label(label);
    const lanes excluded_mask = (x == lanes(-infinity)) & (target == lanes(0.0f));
    return max(x, lanes(0.0f)) - and_not(excluded_mask, target * x) + log_one_plus(exp(-abs(x)));
  }
  lanes derivative(lanes x, lanes label) const {
    const lanes e = exp(-abs(x));
    const lanes sigmoid = select(x >= lanes(0.0f), lanes(1.0f), e) / (e + lanes(1.0f));
    const lanes target = smooth_label(label);
    // If the sigmoid and the target are nearly 1, their difference would be rounded to 0. It is nearly -e.
    const lanes is_sigmoid_nearly_one = x > lanes(9.0f);
    return select(is_sigmoid_nearly_one & (target == lanes(1.0f)), -e, sigmoid - target);
  }
};

struct square_error {
  explicit square_error(const loss_item&) {}
  lanes loss(lanes x, lanes target) const { return (x - target) * (x - target); }
  lanes derivative(lanes x, lanes target) const { return lanes(2.0f) * (x - target); }
};

struct huber {
  lanes threshold;
  bool is_forward;                               // only backward calls have an incoming gradient
  explicit huber(const loss_item& item) : threshold(item.parameter), is_forward(!item.out_delta) {}
  lanes loss(lanes x, lanes target) const {
    const lanes error = x - target;
    const lanes magnitude = abs(error);
    const lanes quadratic_loss = lanes(0.5f) * error * error;
    const lanes linear_loss = magnitude * threshold - lanes(0.5f) * threshold * threshold;
    return select(magnitude <= threshold, quadratic_loss, linear_loss);
  }
  // If `error` is NaN, forward calls treat it like a large positive number, and backward calls like a large number with
  // the NaN's sign.
  lanes derivative(lanes x, lanes target) const {
    const lanes error = x - target;
    lanes sign = sign_bit(error);
    if (is_forward) sign = and_not(is_nan(error), sign);
    return min(abs(error), threshold) | sign;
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

// The parameter `remaining` of these functions is the number of elements from index i to the end of the data. Vectors
// of eight lanes may be longer than that: then they only load and store the remaining elements.

template <class E> lanes load_elements(const void* data, size_t i, size_t remaining) {
  const contiguous_reader<E> elements{static_cast<const typename E::type*>(data)};
  return remaining >= 8 ? elements.load(i) : elements.load(i, remaining);
}
template <class E, class V> V load_elements(const void* data, size_t i, size_t remaining) {
  if constexpr (std::is_same_v<V, lanes>) return load_elements<E>(data, i, remaining);
  else return load_blocks<V>(contiguous_reader<E>{static_cast<const typename E::type*>(data)}, i);
}

template <class E> void store_elements(void* data, size_t i, size_t remaining, lanes x) {
  auto* const out = static_cast<typename E::type*>(data) + i;
  if (remaining >= 8) return E::store(out, x);
  partial_block<typename E::type> partial_vector;
  E::store(partial_vector.raw, x);
  partial_vector.copy_to(out, remaining);
}
template <class E, class V> void store_elements(void* data, size_t i, size_t, V x) {
  store_blocks<E>(static_cast<typename E::type*>(data) + i, x);
}

// Repeats eight lanes to fill a wider vector.
template <class V> V repeat_lanes(lanes x) {
  if constexpr (std::is_same_v<V, lanes>) return x;
  else return {repeat_lanes<typename V::part>(x), repeat_lanes<typename V::part>(x)};
}

// Reads weights or gradients. There is either a single value for all elements, or one value for each element. If `data`
// is null, all values are 1.
template <class E> class scalar_or_array {
 public:
  scalar_or_array(const void* data, bool is_scalar) : data_(data), is_scalar_(is_scalar || !data), scalar_(1.0f) {
    if (data && is_scalar) scalar_ = broadcast_reader<E>(static_cast<const typename E::type*>(data)).value;
  }
  lanes scalar() const { return scalar_; }       // the single value
  template <class V = lanes> V load(size_t i, size_t remaining) const {
    return is_scalar_ ? repeat_lanes<V>(scalar_) : load_elements<E, V>(data_, i, remaining);
  }

 private:
  const void* const data_;
  const bool is_scalar_;
  lanes scalar_;
};

// Always inlined, since a function call would pass the gradient through memory.
template <class E, class V>
[[gnu::always_inline]] inline void store_gradient(const loss_item& item, size_t i, size_t remaining, V gradient) {
  if (item.accumulates) gradient = gradient + load_elements<E, V>(item.gradient, i, remaining);
  store_elements<E>(item.gradient, i, remaining, gradient);
}

// --- Sums ----------------------------------------------------------------------------------------------------------

// Returns the sum of eight lanes.
float sum_lanes(lanes sums) {
  float lane_sums[8];
  sums.store(lane_sums);
  return ((lane_sums[0] + lane_sums[4]) + (lane_sums[2] + lane_sums[6])) +
         ((lane_sums[1] + lane_sums[5]) + (lane_sums[3] + lane_sums[7]));
}

// Adds the lanes of x to `sum`, one after the other. If x has more than n lanes, only adds the first n.
template <class V> float add_lanes_in_order(float sum, const V& x, size_t n) {
  float elements[lane_count<V>];
  x.store(elements);
  for (size_t k = 0; k < std::min(n, lane_count<V>); ++k) sum += elements[k];
  return sum;
}

// Combines `accumulator` with each group of eight lanes of x, in order.
template <class V, class F> lanes fold_lanes(lanes accumulator, const V& x, const F& combine) {
  if constexpr (std::is_same_v<V, lanes>) return combine(accumulator, x);
  else return fold_lanes(fold_lanes(accumulator, x.lower(), combine), x.upper(), combine);
}
constexpr auto add = [](lanes sums, lanes x) { return sums + x; };
constexpr auto subtract = [](lanes sums, lanes x) { return sums - x; };
constexpr auto keep_maximum = [](lanes maxima, lanes x) { return max(x, maxima); };

// Returns N sums over all classes. sum_range(range) returns an array with the N sums over a range of classes. If there
// are too many classes for a precise sum in fp32, the sums of several ranges are added in double precision. The sums
// stay in registers if the caller has the attribute `flatten`.
template <class V, size_t N, bool has_many_classes, class F>
std::array<V, N> sum_over_classes(size_t class_count, const F& sum_range) {
  if constexpr (!has_many_classes) return sum_range(range{0, class_count});
  constexpr size_t width = lane_count<V>;
  float sum_buffer[width * N];
  accumulate_sums(sum_buffer, width * N, class_count, [&](range classes) {
    const std::array<V, N> sums = sum_range(classes);
    for (size_t k = 0; k < N; ++k) sums[k].store(sum_buffer + width * k);
  });
  std::array<V, N> totals;
  for (size_t k = 0; k < N; ++k) totals[k] = V::load(sum_buffer + width * k);
  return totals;
}

// --- Losses with a value for each element --------------------------------------------------------------------------

// Computes the losses of some elements, each multiplied by its weight, and their gradients, with the formulas of
// `Loss`. The gradients are also multiplied by `item.scale` and the incoming gradient `out_delta`. Returns the sum of
// the losses. It is computed element by element or, for some functions, with a partial sum for each lane
// (`uses_vector_sums`). The cosine distance is never one of these functions.
template <class E, class Loss> float elementwise_loss(const loss_item& item, range elements) {
  // The cosine distance is 1 minus the sum of all losses. The range with the first element adds the 1.
  constexpr bool is_cosine_distance = std::is_same_v<Loss, cosine_distance>;
  const float initial_sum = is_cosine_distance && elements.begin == 0 ? 1 : 0;
  const size_t element_count = item.class_count * item.position_count;
  const Loss loss_function(item);
  const scalar_or_array<E> weights(item.weights, item.has_single_weight);
  const scalar_or_array<E> out_deltas(item.out_delta, item.has_single_out_delta);
  lanes vector_sums(0.0f);
  float sum = initial_sum;
  for (size_t i = elements.begin; i < elements.end; i += 8) {
    const size_t remaining = element_count - i;
    const lanes x = load_elements<E>(item.x, i, remaining);
    const lanes target = load_elements<E>(item.labels, i, remaining);
    const lanes weight = weights.load(i, remaining);
    if (item.needs_sum) {
      const lanes loss = loss_function.loss(x, target) * weight;
      if (item.losses) store_elements<E>(item.losses, i, remaining, loss);
      if (item.uses_vector_sums && remaining >= 8) vector_sums = vector_sums + loss;
      else sum = add_lanes_in_order(sum, is_cosine_distance ? -loss : loss, remaining);
    }
    if (item.gradient) {
      const lanes derivative = loss_function.derivative(x, target);
      const lanes gradient = derivative * lanes(item.scale) * weight * out_deltas.load(i, remaining);
      store_gradient<E>(item, i, remaining, gradient);
    }
  }
  return item.uses_vector_sums ? sum_lanes(vector_sums) + sum : sum;
}

// --- Softmax cross entropy -----------------------------------------------------------------------------------------

// The number of classes can be too small for vectors of more than eight classes, or too large for a single fp32 sum.
enum class class_amount { few, normal, many };

// Distributes a part of the labels evenly over all classes.
struct label_smoothing {
  float label_scale, uniform_label;
  explicit label_smoothing(const loss_item& item)
      : label_scale(1 - item.parameter), uniform_label(item.parameter / static_cast<float>(item.class_count)) {}
  template <class V> V smooth(V label) const { return label * V(label_scale) + V(uniform_label); }
};

// Returns the label of a class, multiplied by the logarithm of its probability. The loss of a position is the negative
// sum of these products. The result is 0 if a logit of -infinity excludes the class and its label is 0.
template <class V> V weighted_log_probability(V log_probability, V label) {
  return and_not((log_probability == V(-infinity)) & (label == V(0.0f)), log_probability * label);
}

// The values that all classes of a position share. Each lane has another position, or all lanes have the same one.
template <class V> struct softmax_position {
  V inv_exp_sum;                                 // 1 / the sum of exponentials
  V log_exp_sum;
  V scale;                                       // factor of the gradient
  V scaled_label_sum;                            // `scale` * the sum of all labels, each multiplied by its weight

  // Returns the derivative of the position's loss with respect to the logit of one class.
  V derivative(V exponential, V label, V weight) const {
    const V probability = exponential * inv_exp_sum;
    const V scaled_weight = scale * weight;
    return (probability - label) * scaled_weight - probability * (scaled_weight - scaled_label_sum);
  }
};

// If all classes have the same weight, `label_sum` is this weight, because the labels add up to 1.
template <class V> softmax_position<V> make_softmax_position(V exp_sum, V scale, V label_sum) {
  return {.inv_exp_sum = V(1.0f) / exp_sum,
          .log_exp_sum = log(exp_sum),
          .scale = scale,
          .scaled_label_sum = scale * label_sum};
}

template <class V> softmax_position<V> repeat_position(const softmax_position<lanes>& position) {
  return {.inv_exp_sum = repeat_lanes<V>(position.inv_exp_sum),
          .log_exp_sum = repeat_lanes<V>(position.log_exp_sum),
          .scale = repeat_lanes<V>(position.scale),
          .scaled_label_sum = repeat_lanes<V>(position.scaled_label_sum)};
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

// Computes the softmax cross entropy of a single position, whose classes are contiguous: each lane has another class.
// Uses the logarithm of the sum of exponentials, so that the loss stays finite.
template <class E, class_amount amount> class softmax_row {
 public:
  explicit softmax_row(const loss_item& item)
      : item_(item), class_count_(item.class_count), smoothing_(item),
        weights_(item.weights, item.has_single_weight) {}

  // Returns the loss, the negative sum of label * weight * log(probability) over all classes, and stores the gradients.
  // The probabilities are the softmax of the logits x: e^(x - maximum) / the sum of these exponentials.
  [[gnu::flatten]] float compute_loss() const {
    const float maximum = find_maximum();
    // Each lane of a sum has the total of every eighth class.
    const auto [exp_sums, label_sums] =
        sum_over_blocks<2>([&](range classes) { return store_exponentials(classes, maximum); });
    const lanes exp_sum(sum_lanes(exp_sums));
    // The sum of all labels, each multiplied by its weight. The labels alone add up to 1.
    const lanes label_sum = item_.has_single_weight ? weights_.scalar() : lanes(sum_lanes(label_sums));
    constexpr bool has_single_out_delta = true;  // because there is a single loss
    const scalar_or_array<E> out_delta(item_.out_delta, has_single_out_delta);
    // The values that the losses and gradients of all classes share.
    const auto position = make_softmax_position(exp_sum, lanes(item_.scale) * out_delta.scalar(), label_sum);
    const auto [losses] =
        sum_over_blocks<1>([&](range classes) { return compute_class_losses(classes, maximum, position); });
    const float loss = sum_lanes(losses);
    constexpr size_t loss_index = 0, loss_count = 1;
    if (item_.losses) store_elements<E>(item_.losses, loss_index, loss_count, lanes(loss));
    return loss;
  }

 private:
  static constexpr size_t max_width = amount == class_amount::few ? 8 : 64;

  // Returns N sums over all classes. `sum_range` gets ranges that begin at a multiple of 8.
  template <size_t N, class F> std::array<lanes, N> sum_over_blocks(const F& sum_range) const {
    const size_t block_count = (class_count_ + 7) / 8;
    return sum_over_classes<lanes, N, amount == class_amount::many>(block_count, [&](range blocks) {
      return sum_range(range{8 * blocks.begin, std::min(8 * blocks.end, class_count_)});
    });
  }

  // Load the values of the classes from class i on.
  template <class V> V load_logits(size_t i) const { return load_elements<E, V>(item_.x, i, class_count_ - i); }
  template <class V> V load_labels(size_t i) const {
    return smoothing_.smooth(load_elements<E, V>(item_.labels, i, class_count_ - i));
  }
  template <class V> V load_weights(size_t i) const { return weights_.template load<V>(i, class_count_ - i); }

  // Sets the lanes after the last class to `fill_value`. x has the values of the classes from class i on. Only vectors
  // of eight lanes can be longer than that.
  template <class V> V fill_tail(V x, size_t i, float fill_value = 0) const {
    if constexpr (std::is_same_v<V, lanes>) {
      alignas(32) static constexpr float lane_numbers[8] = {0, 1, 2, 3, 4, 5, 6, 7};
      const lanes used_lanes(static_cast<float>(std::min<size_t>(class_count_ - i, 8)));
      return select(lanes::load(lane_numbers) < used_lanes, x, lanes(fill_value));
    } else {
      return x;
    }
  }

  float find_maximum() const {
    constexpr float lowest = std::numeric_limits<float>::lowest();
    lanes maxima(lowest);
    for_each_wide_block<max_width>({0, class_count_}, [&]<class V>(V, size_t i) {
      maxima = fold_lanes(maxima, fill_tail(load_logits<V>(i), i, lowest), keep_maximum);
    });
    float lane_maxima[8];
    maxima.store(lane_maxima);
    return *std::max_element(lane_maxima, lane_maxima + 8);
  }

  // Stores the exponentials e^(x - maximum) of these classes in the scratch buffer. Returns their sum, and the sum of
  // the labels, each multiplied by its weight. The labels are only needed if the classes have different weights.
  std::array<lanes, 2> store_exponentials(range classes, float maximum) const {
    lanes exp_sums(0.0f), label_sums(0.0f);
    for_each_wide_block<max_width>(classes, [&]<class V>(V, size_t i) {
      const V exponentials = exp(load_logits<V>(i) - V(maximum));
      exponentials.store(item_.scratch + i);
      exp_sums = fold_lanes(exp_sums, fill_tail(exponentials, i), add);
      if (item_.has_single_weight) return;
      const V weighted_labels = load_labels<V>(i) * load_weights<V>(i);
      label_sums = fold_lanes(label_sums, fill_tail(weighted_labels, i), add);
    });
    return {exp_sums, label_sums};
  }

  // Returns the sum of the losses of these classes, and stores their gradients. The loss of a class is
  // -label * weight * log(probability), so the products are subtracted. `single_position` has the values that all
  // classes share, such as the sum of exponentials. `fill_tail` sets the products after the last class to 0. The sum is
  // an array of one element, because `sum_over_blocks` supports several sums.
  std::array<lanes, 1> compute_class_losses(range classes, float maximum,
                                            const softmax_position<lanes>& single_position) const {
    lanes losses(0.0f);
    for_each_wide_block<max_width>(classes, [&]<class V>(V, size_t i) {
      const auto position = repeat_position<V>(single_position);
      const V weight = load_weights<V>(i), label = load_labels<V>(i);
      if (item_.needs_sum) {
        const V log_probability = load_logits<V>(i) - V(maximum) - position.log_exp_sum;
        const V products = weighted_log_probability(log_probability, label * weight);
        losses = fold_lanes(losses, fill_tail(products, i), subtract);
      }
      if (item_.gradient) {
        const V exponential = V::load(item_.scratch + i);
        store_gradient<E>(item_, i, class_count_ - i, position.derivative(exponential, label, weight));
      }
    });
    return {losses};
  }

  const loss_item& item_;
  const size_t class_count_;
  const label_smoothing smoothing_;
  const scalar_or_array<E> weights_;
};

// Computes the softmax cross entropy of adjacent positions, one in each lane. The logits are copied to the scratch
// buffer first. Otherwise, if the stride of the classes is a power of two, the logits would share a few cache sets, and
// would be evicted before they are read again.
template <class E, class_amount amount> class softmax_columns {
 public:
  explicit softmax_columns(const loss_item& item)
      : item_(item), class_count_(item.class_count), position_count_(item.position_count), smoothing_(item),
        weights_(item.weights, item.has_single_weight), out_deltas_(item.out_delta, item.has_single_out_delta) {}

  // Returns the sum of the losses of these positions.
  [[gnu::flatten]] float compute_losses(range positions) const {
    float sum = 0;
    for_each_wide_block<max_positions_at_once(has_many_classes)>(positions, [&]<class V>(V, size_t i) {
      const V losses = compute_adjacent_losses<V>(i);
      const size_t remaining = position_count_ - i;
      if (item_.losses) store_elements<E>(item_.losses, i, remaining, losses);
      sum = add_lanes_in_order(sum, losses, remaining);
    });
    return sum;
  }

 private:
  static constexpr bool has_many_classes = amount == class_amount::many;

  // Returns the losses of the positions from position i on, and stores their gradients.
  template <class V> V compute_adjacent_losses(size_t i) const {
    const V maximum = copy_logits<V>(i);
    const auto [exp_sum, weighted_label_sum] = sum_over_classes<V, 2, has_many_classes>(
        class_count_, [&](range classes) { return store_exponentials<V>(classes, i, maximum); });
    const V label_sum = item_.has_single_weight ? repeat_lanes<V>(weights_.scalar()) : weighted_label_sum;
    const V scale = V(item_.scale) * out_deltas_.template load<V>(i, position_count_ - i);
    const auto position = make_softmax_position(exp_sum, scale, label_sum);
    const auto [losses] = sum_over_classes<V, 1, has_many_classes>(
        class_count_, [&](range classes) { return compute_class_losses<V>(classes, i, position); });
    return losses;
  }

  // Load the values of class c, for the positions from position i on.
  template <class V> V load_logits(size_t c, size_t i) const {
    return load_elements<E, V>(item_.x, element_index(c, i), position_count_ - i);
  }
  template <class V> V load_labels(size_t c, size_t i) const {
    return smoothing_.smooth(load_elements<E, V>(item_.labels, element_index(c, i), position_count_ - i));
  }
  template <class V> V load_weights(size_t c, size_t i) const {
    return weights_.template load<V>(element_index(c, i), position_count_ - i);
  }
  size_t element_index(size_t c, size_t i) const { return c * position_count_ + i; }

  // The scratch buffer has two vectors for each class: its logits, and then their exponentials.
  template <class V> float* scratch_logits(size_t c) const { return item_.scratch + 2 * c * lane_count<V>; }
  template <class V> float* scratch_exponentials(size_t c) const { return scratch_logits<V>(c) + lane_count<V>; }

  // Copies the logits to the scratch buffer, and returns the maximum of each position.
  template <class V> V copy_logits(size_t i) const {
    V maximum(std::numeric_limits<float>::lowest());
    for (size_t c = 0; c < class_count_; ++c) {
      const V x = load_logits<V>(c, i);
      x.store(scratch_logits<V>(c));
      maximum = max(x, maximum);
    }
    return maximum;
  }

  // Subtracts the maximum from the logits of these classes, and stores their exponentials. Returns the sum of the
  // exponentials, and the sum of the labels, each multiplied by its weight. The labels are only needed if the classes
  // have different weights.
  template <class V> std::array<V, 2> store_exponentials(range classes, size_t i, V maximum) const {
    V exp_sum(0.0f), label_sum(0.0f);
    for (size_t c = classes.begin; c < classes.end; ++c) {
      const V x = V::load(scratch_logits<V>(c)) - maximum;
      const V exponential = exp(x);
      x.store(scratch_logits<V>(c));
      exponential.store(scratch_exponentials<V>(c));
      exp_sum = exp_sum + exponential;
      if (!item_.has_single_weight) label_sum = label_sum + load_labels<V>(c, i) * load_weights<V>(c, i);
    }
    return {exp_sum, label_sum};
  }

  // Returns the sum of the losses of these classes, and stores their gradients. Computes several adjacent positions at
  // once, one in each lane, from position i on. The loss of a class is -label * weight * log(probability). The scratch
  // buffer has the logits minus their maximum, and their exponentials. The sum is an array of one element, because
  // `sum_over_classes` supports several sums.
  template <class V>
  std::array<V, 1> compute_class_losses(range classes, size_t i, const softmax_position<V>& position) const {
    V loss(0.0f);
    for (size_t c = classes.begin; c < classes.end; ++c) {
      const V weight = load_weights<V>(c, i), label = load_labels<V>(c, i);
      if (item_.needs_sum) {
        const V log_probability = V::load(scratch_logits<V>(c)) - position.log_exp_sum;
        loss = loss - weighted_log_probability(log_probability, label * weight);
      }
      if (item_.gradient) {
        const V exponential = V::load(scratch_exponentials<V>(c));
        store_gradient<E>(item_, element_index(c, i), position_count_ - i,
                          position.derivative(exponential, label, weight));
      }
    }
    return {loss};
  }

  const loss_item& item_;
  const size_t class_count_, position_count_;
  const label_smoothing smoothing_;
  const scalar_or_array<E> weights_, out_deltas_;
};

template <class E> float softmax_cross_entropy(const loss_item& item, range positions) {
  const bool has_many_classes = item.class_count > max_fp32_terms;
  if (item.position_count != 1) {
    if (has_many_classes) return softmax_columns<E, class_amount::many>(item).compute_losses(positions);
    return softmax_columns<E, class_amount::normal>(item).compute_losses(positions);
  }
  constexpr size_t min_classes_for_wide_vectors = 32;
  if (item.class_count < min_classes_for_wide_vectors) return softmax_row<E, class_amount::few>(item).compute_loss();
  if (has_many_classes) return softmax_row<E, class_amount::many>(item).compute_loss();
  return softmax_row<E, class_amount::normal>(item).compute_loss();
}

// --- Cross entropy of probabilities --------------------------------------------------------------------------------

// Returns the sum of the losses of some positions, and stores their gradients. The loss of a position is the negative
// sum of label * weight * log(probability) over its classes. Element c * position_count + i belongs to class c at
// position i. Eight adjacent positions are computed at once, one in each lane. Classes whose label or weight is 0
// contribute nothing, even if their probability is 0.
template <class E> float categorical_cross_entropy(const loss_item& item, range positions) {
  const scalar_or_array<E> weights(item.weights, item.has_single_weight);
  const scalar_or_array<E> out_deltas(item.out_delta, item.has_single_out_delta);
  float sum = 0;
  for (size_t i = positions.begin; i < positions.end; i += 8) {
    const size_t remaining = item.position_count - i;
    const lanes scale = lanes(item.scale) * out_deltas.load(i, remaining);
    lanes loss(0.0f);
    for (size_t c = 0; c < item.class_count; ++c) {
      const size_t index = c * item.position_count + i;
      const lanes probability = load_elements<E>(item.x, index, remaining);
      const lanes label = load_elements<E>(item.labels, index, remaining);
      const lanes weight = weights.load(index, remaining);
      const lanes contributes = label * weight != lanes(0.0f);
      if (item.needs_sum) loss = loss - (label * log(probability) * weight & contributes);
      if (item.gradient) {
        const lanes gradient = -(label * scale * weight) / probability;
        store_gradient<E>(item, index, remaining, gradient & contributes);
      }
    }
    if (item.losses) store_elements<E>(item.losses, i, remaining, loss);
    sum = add_lanes_in_order(sum, loss, remaining);
  }
  return sum;
}

// Returns the kernels of all loss functions, for elements of type E.
template <class E> constexpr loss_kernel_table make_kernel_table() {
  loss_kernel_table kernels{};
  kernels[VELTLossFunctionSoftmaxCrossEntropy] = softmax_cross_entropy<E>;
  kernels[VELTLossFunctionSigmoidCrossEntropy] = elementwise_loss<E, sigmoid_cross_entropy>;
  kernels[VELTLossFunctionMeanSquareError] = elementwise_loss<E, square_error>;
  kernels[VELTLossFunctionHuber] = elementwise_loss<E, huber>;
  kernels[VELTLossFunctionLog] = elementwise_loss<E, log_loss>;
  kernels[VELTLossFunctionCosineDistance] = elementwise_loss<E, cosine_distance>;
  kernels[VELTLossFunctionHinge] = elementwise_loss<E, hinge>;
  kernels[VELTLossFunctionMeanAbsoluteError] = elementwise_loss<E, absolute_error>;
  kernels[VELTLossFunctionCategoricalCrossEntropy] = categorical_cross_entropy<E>;
  return kernels;
}

}  // namespace

constinit const loss_kernels loss_table = {.fp32 = make_kernel_table<f32>(), .bf16 = make_kernel_table<b16>()};

}  // namespace velt::VELT_ISA
