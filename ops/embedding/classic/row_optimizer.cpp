#include "ops/embedding/classic/row_optimizer.h"

#include "foundation/checked.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

namespace velt {
namespace {

// Returns the optimizer of a function, which was checked when the layer was created.
const optimizer_function& get_optimizer_function(uint32_t function) { return *find_optimizer_function(function); }

// Whether all values are +0. The next step may change the sign of a -0, so -0 doesn't count.
bool are_positive_zeros(const float* x, size_t n) {
  return std::all_of(x, x + n, [](float value) { return std::bit_cast<uint32_t>(value) == 0; });
}
bool are_finite(const float* x, size_t n) {
  return std::all_of(x, x + n, [](float value) { return std::isfinite(value); });
}

// Multiplies Adam's moments by `beta` as often as `step_count` steps without gradients would do it.
void decay_moments(float* moments, size_t moment_count, float beta, uint64_t step_count) {
  for (size_t position = 0, chunk_length; position < moment_count; position += chunk_length) {
    chunk_length = std::min<size_t>(moment_count - position, 16);
    float moments_chunk[16] = {}, old_moments[16];
    std::copy_n(moments + position, chunk_length, moments_chunk);
    for (uint64_t remaining = step_count, steps_until_check; remaining > 0; remaining -= steps_until_check) {
      steps_until_check = std::min<uint64_t>(remaining, 32);
      std::copy_n(moments_chunk, 16, old_moments);
      for (uint64_t i = 0; i < steps_until_check; ++i)
        for (float& moment : moments_chunk) moment *= beta;
      // all are 0, or so small that rounding keeps them
      if (std::equal(moments_chunk, moments_chunk + 16, old_moments)) break;
    }
    std::copy_n(moments_chunk, chunk_length, moments + position);
  }
}

}  // namespace

row_step::row_step(uint32_t function, const void* fields, uint64_t step_number, bool scales_epsilon)
    : rule_(get_optimizer_function(function), fields), accumulator_count_(rule_.accumulator_count()) {
  if (get_optimizer_function(function).family == optimizer_family::adam) {
    auto& fields_with_step = rule_.fields<optimizer_adam_fields>();
    fields_with_step.time_step = static_cast<float>(step_number);
    if (scales_epsilon)
      fields_with_step.epsilon *= std::sqrt(1 - std::pow(fields_with_step.beta2, fields_with_step.time_step));
  }
  is_valid_ = rule_.validate_and_prepare() == 0;
}

void row_step::operator()(size_t n, float* row, const float* gradient, float* accumulators) const {
  if (!is_valid_) return;
  float* state[4] = {row};
  for (size_t i = 0; i < accumulator_count_; ++i) state[1 + i] = accumulators + i * n;
  rule_(n, gradient, state);
}

// --- row_optimizer ---------------------------------------------------------------------------------------------

row_optimizer::row_optimizer(uint32_t function, const void* fields, bool scales_epsilon,
                             const growing_filter_parameters& memory)
    : function_(function), scales_epsilon_(scales_epsilon), memory_(memory),
      accumulator_count_(count_accumulators(fields)) {
  std::memcpy(first_fields_, fields, fields_size());
  update_first_stable_step(0, fields);
}

row_optimizer::~row_optimizer() {
  filter_free(&memory_, change_steps_);
  filter_free(&memory_, changed_fields_);
}

size_t row_optimizer::count_accumulators(const void* fields) const {
  return optimizer_rule(get_optimizer_function(function_), fields).accumulator_count();
}

size_t row_optimizer::fields_size() const {
  return get_optimizer_function(function_).family == optimizer_family::sgd ? sizeof(optimizer_sgd_fields)
                                                                          : sizeof(optimizer_adam_fields);
}

bool row_optimizer::reserve_changes(size_t change_count) {
  if (change_count <= capacity_) return true;
  const auto bytes = checked_mul(change_count, fields_size());
  void* const new_steps = bytes ? filter_realloc(&memory_, change_steps_, change_count * sizeof(uint64_t)) : nullptr;
  if (!new_steps) return false;
  change_steps_ = static_cast<uint64_t*>(new_steps);
  void* const new_fields = filter_realloc(&memory_, changed_fields_, *bytes);
  if (!new_fields) return false;
  changed_fields_ = static_cast<std::byte*>(new_fields);
  capacity_ = change_count;
  return true;
}

void row_optimizer::add_field_change(uint64_t steps_before, const void* fields) {
  // This change also replaces earlier changes that would only take effect after it.
  for (size_t i = change_count_; i > 0 && change_steps_[i - 1] > steps_before; --i) change_steps_[i - 1] = steps_before;
  change_steps_[change_count_] = steps_before;
  std::memmove(changed_fields_ + change_count_ * fields_size(), fields, fields_size());
  ++change_count_;
  update_first_stable_step(steps_before, fields);
}

// The arguments may point to the arrays of this object.
void row_optimizer::restore_field_changes(size_t change_count, const uint64_t* steps, const void* fields) {
  for (auto& cached : cached_steps_) cached.reset();
  change_count_ = 0;
  first_stable_step_ = moment_decay_.first_step = never;
  update_first_stable_step(0, first_fields_);
  while (change_count_ < change_count)
    add_field_change(steps[change_count_], static_cast<const std::byte*>(fields) + change_count_ * fields_size());
}

// Updates `first_stable_step_`. From this step on, steps without gradients don't change rows whose accumulators are 0.
// To find this out, applies a step to four test weights. Such a step adds 0 or a value proportional to the weight, so
// if it doesn't change the test weights, it doesn't change any weight.
void row_optimizer::update_first_stable_step(uint64_t steps_before, const void* fields) {
  using limits = std::numeric_limits<float>;
  constexpr float test_weights[] = {limits::denorm_min(), -limits::denorm_min(), 1, limits::max()}, zeros[4] = {};
  float row[4], accumulators[12] = {};
  std::copy_n(test_weights, 4, row);
  const row_step step(function_, fields, steps_before + 1, scales_epsilon_);
  step(4, row, zeros, accumulators);
  first_stable_step_ = std::equal(row, row + 4, test_weights) && are_positive_zeros(accumulators, 12)
                           ? std::min(first_stable_step_, steps_before)
                           : never;
  if (get_optimizer_function(function_).family == optimizer_family::adam)
    update_decay_phase(steps_before, fields, step.is_valid() && first_stable_step_ != never);
}

void row_optimizer::update_decay_phase(uint64_t steps_before, const void* fields, bool keeps_untrained_rows) {
  optimizer_adam_fields adam_fields;
  std::memcpy(&adam_fields, fields, sizeof adam_fields);
  const bool moves_weights = get_optimizer_function(function_).decoupled_decay && adam_fields.regularization_scale != 0;
  if (!keeps_untrained_rows || moves_weights || !(adam_fields.epsilon > 1e-18f))
    moment_decay_.first_step = never;
  else if (moment_decay_.first_step == never || adam_fields.beta1 != moment_decay_.beta1 ||
           adam_fields.beta2 != moment_decay_.beta2 || adam_fields.epsilon != moment_decay_.epsilon)
    moment_decay_ = {steps_before, adam_fields.beta1, adam_fields.beta2, adam_fields.epsilon,
                     std::abs(adam_fields.learning_rate)};
  else
    moment_decay_.max_rate = std::max(moment_decay_.max_rate, std::abs(adam_fields.learning_rate));
}

// Returns whether Adam's steps without gradients from `first_step` to `end_step` leave a row unchanged. A step adds
// rate * m / (sqrt(v) + epsilon), where m and v are the moments. In each step, m shrinks, and sqrt(v) shrinks by no
// more than the factor beta2, even with rounding errors. If the change is less than 2^-27 of a weight, the weight stays
// the same.
bool row_optimizer::is_unchanged_by_decay(uint64_t first_step, uint64_t end_step, size_t row_length, const float* row,
                                          const float* moments) const {
  if (first_step < moment_decay_.first_step || !are_finite(row, row_length)) return false;
  const double max_change_factor = 0x1p27 * moment_decay_.max_rate /
                                   (1 - std::pow(double{moment_decay_.beta1}, static_cast<double>(first_step + 1))),
               min_divisor_decay = std::pow(double{moment_decay_.beta2}, static_cast<double>(end_step - first_step));
  for (size_t i = 0; i < row_length; ++i) {
    const double min_divisor = std::sqrt(moments[row_length + i]) * min_divisor_decay + moment_decay_.epsilon;
    if (!(std::abs(moments[i]) * max_change_factor <= std::abs(row[i]) * min_divisor)) return false;
  }
  return true;
}

row_optimizer::active_fields row_optimizer::find_active_fields(uint64_t steps_before) const {
  const auto i =
      static_cast<size_t>(std::upper_bound(change_steps_, change_steps_ + change_count_, steps_before) - change_steps_);
  return {i == 0 ? first_fields_ : changed_fields_ + (i - 1) * fields_size(),
          i < change_count_ ? change_steps_[i] : never};
}

row_step row_optimizer::make_step(uint64_t steps_before, const void* fields) const {
  return row_step(function_, fields ? fields : find_active_fields(steps_before).fields, steps_before + 1,
                  scales_epsilon_);
}

const row_step& row_optimizer::get_cached_step(uint64_t steps_before) {
  std::optional<cached_step>& cached = cached_steps_[steps_before % cached_steps_.size()];
  if (!cached || cached->steps_before != steps_before)
    cached.emplace(cached_step{steps_before, make_step(steps_before)});
  return cached->step;
}

void row_optimizer::apply_missed_steps(uint64_t first_step, uint64_t end_step, size_t row_length, float* row,
                                       float* accumulators, const float* zeros, float* old_values) {
  // Number of steps after which the loop checks again whether further steps would change the row.
  constexpr uint64_t steps_between_checks = 32;  // steps after which to check again if the row still changes
  const size_t accumulator_floats = accumulator_count_ * row_length;
  while (first_step < end_step) {
    const uint64_t fields_end = find_active_fields(first_step).end_step;
    std::copy_n(row, row_length, old_values);
    std::copy_n(accumulators, accumulator_floats, old_values + row_length);
    get_cached_step(first_step++)(row_length, row, zeros, accumulators);
    // Most rows have never been trained, and no step without a gradient changes them. Trained rows may stop changing:
    // if a step doesn't change a row, later steps with the same fields don't change it, either. This isn't true for
    // Adam, whose steps depend on their number.
    if (first_step >= first_stable_step_ && are_positive_zeros(accumulators, accumulator_floats) &&
        are_finite(row, row_length))
      return;
    if (end_step - first_step > steps_between_checks &&
        is_unchanged_by_decay(first_step, end_step, row_length, row, accumulators)) {
      decay_moments(accumulators, row_length, moment_decay_.beta1, end_step - first_step - 1);
      decay_moments(accumulators + row_length, row_length, moment_decay_.beta2, end_step - first_step - 1);
      first_step = end_step - 1;                 // the last step may change the sign of zeros
    }
    if (get_optimizer_function(function_).family != optimizer_family::adam &&
        std::equal(row, row + row_length, old_values) &&
        std::equal(accumulators, accumulators + accumulator_floats, old_values + row_length))
      first_step = std::min(end_step, fields_end);
    for (const uint64_t next_check = std::min(end_step, first_step + steps_between_checks); first_step < next_check;)
      get_cached_step(first_step++)(row_length, row, zeros, accumulators);
  }
}

}  // namespace velt
