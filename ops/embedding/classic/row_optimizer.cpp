#include "ops/embedding/classic/row_optimizer.h"

#include "foundation/checked.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>
#include <span>

namespace velt {
namespace {

// Returns the optimizer with this id, which was checked when the layer was created.
const optimizer_function& get_optimizer_function(uint32_t function_id) { return *find_optimizer_function(function_id); }

// Whether all values are +0. Returns false for -0, since the next step may change its sign.
bool are_positive_zeros(const float* x, size_t n) {
  return std::all_of(x, x + n, [](float value) { return std::bit_cast<uint32_t>(value) == 0; });
}
bool are_finite(const float* x, size_t n) {
  return std::all_of(x, x + n, [](float value) { return std::isfinite(value); });
}

constexpr size_t moment_chunk_length = 16;
using moment_chunk = std::array<float, moment_chunk_length>;

// Multiplies each moment by `beta` once for each of `step_count` steps.
void decay_moment_chunk(moment_chunk& moments, float beta, uint64_t step_count) {
  constexpr uint64_t steps_between_checks = 32;
  while (step_count > 0) {
    const moment_chunk old_moments = moments;
    const uint64_t steps_until_check = std::min(step_count, steps_between_checks);
    for (uint64_t i = 0; i < steps_until_check; ++i)
      for (float& moment : moments) moment *= beta;
    // The moments don't change any more: they are 0, or so small that the product is rounded to the same value.
    if (moments == old_moments) return;
    step_count -= steps_until_check;
  }
}

// Multiplies Adam's moments by `beta` once for each of `step_count` steps without gradients.
void decay_moments(float* moments, size_t moment_count, float beta, uint64_t step_count) {
  for (size_t position = 0; position < moment_count; position += moment_chunk_length) {
    moment_chunk chunk = {};
    const size_t chunk_length = std::min(moment_count - position, moment_chunk_length);
    std::copy_n(moments + position, chunk_length, chunk.begin());
    decay_moment_chunk(chunk, beta, step_count);
    std::copy_n(chunk.begin(), chunk_length, moments + position);
  }
}

// Whether a step without gradients leaves rows unchanged if their accumulators are 0. To find this out, applies the
// step to four test weights. Such a step adds 0 or a value proportional to the weight, so if it doesn't change the test
// weights, it doesn't change any weight.
bool leaves_untrained_rows_unchanged(const row_step& step) {
  using limits = std::numeric_limits<float>;
  constexpr std::array test_weights = {limits::denorm_min(), -limits::denorm_min(), 1.0f, limits::max()};
  constexpr std::array<float, test_weights.size()> no_gradients = {};
  std::array row = test_weights;
  std::array<float, max_accumulators * test_weights.size()> accumulators = {};
  step(row.size(), row.data(), no_gradients.data(), accumulators.data());
  return row == test_weights && are_positive_zeros(accumulators.data(), accumulators.size());
}

}  // namespace

row_step::row_step(uint32_t function_id, const void* hyperparameters, uint64_t step_number, bool scales_epsilon)
    : rule_(get_optimizer_function(function_id), hyperparameters), accumulator_count_(rule_.accumulator_count()) {
  if (get_optimizer_function(function_id).family == optimizer_family::adam) {
    auto& adam_fields = rule_.fields<optimizer_adam_fields>();
    adam_fields.time_step = static_cast<float>(step_number);
    if (scales_epsilon)
      adam_fields.epsilon *= std::sqrt(1 - std::pow(adam_fields.beta2, adam_fields.time_step));
  }
  is_valid_ = rule_.validate_and_prepare() == 0;
}

void row_step::operator()(size_t n, float* row, const float* gradient, float* accumulators) const {
  if (!is_valid_) return;
  float* state[1 + max_accumulators] = {row};
  for (size_t i = 0; i < accumulator_count_; ++i) state[1 + i] = accumulators + i * n;
  rule_(n, gradient, state);
}

// --- row_optimizer ---------------------------------------------------------------------------------------------

row_optimizer::row_optimizer(uint32_t function_id, const void* hyperparameters, bool scales_epsilon,
                             const growing_filter_parameters& allocation_functions)
    : function_id_(function_id), scales_epsilon_(scales_epsilon), allocation_functions_(allocation_functions),
      accumulator_count_(count_accumulators(hyperparameters)) {
  std::memcpy(initial_hyperparameters_, hyperparameters, hyperparameters_size());
  constexpr uint64_t completed_steps = 0;
  update_first_stable_step(completed_steps, hyperparameters);
}

row_optimizer::~row_optimizer() {
  filter_free(&allocation_functions_, change_steps_);
  filter_free(&allocation_functions_, changed_hyperparameters_);
}

size_t row_optimizer::count_accumulators(const void* hyperparameters) const {
  return optimizer_rule(get_optimizer_function(function_id_), hyperparameters).accumulator_count();
}

size_t row_optimizer::hyperparameters_size() const {
  return get_optimizer_function(function_id_).family == optimizer_family::sgd ? sizeof(optimizer_sgd_fields)
                                                                             : sizeof(optimizer_adam_fields);
}

// Enlarges the two arrays that describe how the hyperparameters have changed. For each change, `change_steps_` has the
// number of steps before it, and `changed_hyperparameters_` the new values.
bool row_optimizer::reserve_changes(size_t change_count) {
  if (change_count <= capacity_) return true;
  const auto hyperparameters_bytes = checked_mul(change_count, hyperparameters_size());
  if (!hyperparameters_bytes) return false;
  // Hyperparameters have more than 8 bytes, so this size can't overflow, either.
  const size_t steps_bytes = change_count * sizeof(uint64_t);
  void* const new_steps = filter_realloc(&allocation_functions_, change_steps_, steps_bytes);
  if (!new_steps) return false;
  change_steps_ = static_cast<uint64_t*>(new_steps);
  void* const new_hyperparameters =
      filter_realloc(&allocation_functions_, changed_hyperparameters_, *hyperparameters_bytes);
  if (!new_hyperparameters) return false;
  changed_hyperparameters_ = static_cast<std::byte*>(new_hyperparameters);
  capacity_ = change_count;
  return true;
}

bool row_optimizer::reserve_one_more_change() {
  if (change_count_ < capacity_) return true;
  constexpr size_t initial_capacity = 10;
  return reserve_changes(capacity_ == 0 ? initial_capacity : 2 * capacity_);
}

void row_optimizer::add_hyperparameter_change(uint64_t completed_steps, const void* hyperparameters) {
  // This change also replaces earlier changes that would only take effect after it.
  for (size_t i = change_count_; i > 0 && change_steps_[i - 1] > completed_steps; --i)
    change_steps_[i - 1] = completed_steps;
  change_steps_[change_count_] = completed_steps;
  const size_t size = hyperparameters_size();
  std::memmove(changed_hyperparameters_ + change_count_ * size, hyperparameters, size);
  ++change_count_;
  update_first_stable_step(completed_steps, hyperparameters);
}

// `steps` and `hyperparameters` may point to the arrays of this object.
void row_optimizer::restore_hyperparameter_changes(size_t change_count, const uint64_t* steps,
                                                   const void* hyperparameters) {
  for (auto& cached : cached_steps_) cached.reset();
  change_count_ = 0;
  first_stable_step_ = moment_decay_.first_step = no_step;
  constexpr uint64_t completed_steps = 0;
  update_first_stable_step(completed_steps, initial_hyperparameters_);
  const auto* const all_hyperparameters = static_cast<const std::byte*>(hyperparameters);
  for (size_t i = 0; i < change_count; ++i)
    add_hyperparameter_change(steps[i], all_hyperparameters + i * hyperparameters_size());
}

// Updates `first_stable_step_`. From this step on, steps without gradients don't change rows whose accumulators are 0.
void row_optimizer::update_first_stable_step(uint64_t completed_steps, const void* hyperparameters) {
  const row_step step(function_id_, hyperparameters, completed_steps + 1, scales_epsilon_);
  first_stable_step_ =
      leaves_untrained_rows_unchanged(step) ? std::min(first_stable_step_, completed_steps) : no_step;
  const bool is_stable = step.is_valid() && first_stable_step_ != no_step;
  if (get_optimizer_function(function_id_).family == optimizer_family::adam)
    update_moment_decay(completed_steps, hyperparameters, is_stable);
}

// Updates `moment_decay_`, the range of steps for which `is_unchanged_by_decay` can be used. In these steps, rows
// without gradients only change because of their moments, and all hyperparameters but the learning rate are constant.
// Only called for Adam and its variants, whose hyperparameters are `optimizer_adam_fields`. `keeps_untrained_rows`
// tells whether rows don't change if they have no gradients and their moments are 0.
void row_optimizer::update_moment_decay(uint64_t completed_steps, const void* hyperparameters,
                                        bool keeps_untrained_rows) {
  optimizer_adam_fields adam_fields;
  std::memcpy(&adam_fields, hyperparameters, sizeof adam_fields);
  const bool has_weight_decay =
      get_optimizer_function(function_id_).decoupled_decay && adam_fields.regularization_scale != 0;
  // If the second moment becomes denormal, it may be rounded to 0. The square root of denormal numbers is less than
  // 1.1e-19, so a larger epsilon hides the error.
  constexpr float min_epsilon = 1e-18f;
  const bool only_moments_change_rows = keeps_untrained_rows && !has_weight_decay && adam_fields.epsilon > min_epsilon;
  if (!only_moments_change_rows) {
    moment_decay_.first_step = no_step;
    return;
  }
  const float rate = std::abs(adam_fields.learning_rate);
  const bool has_same_constants =
      moment_decay_.first_step != no_step && adam_fields.beta1 == moment_decay_.beta1 &&
      adam_fields.beta2 == moment_decay_.beta2 && adam_fields.epsilon == moment_decay_.epsilon;
  if (has_same_constants) {                      // the range goes on, with the rate that changes rows the most
    moment_decay_.max_rate = std::max(moment_decay_.max_rate, rate);
    return;
  }
  moment_decay_ = {.first_step = completed_steps,
                   .beta1 = adam_fields.beta1,
                   .beta2 = adam_fields.beta2,
                   .epsilon = adam_fields.epsilon,
                   .max_rate = rate};
}

// Returns whether Adam's steps without gradients from `first_step` to `end_step` leave a row unchanged. A step adds
// rate / bias_correction * m / (sqrt(v) + epsilon), or less, where m and v are the moments. In each step, m shrinks,
// and sqrt(v) shrinks by no more than the factor beta2, even with rounding errors. If the change is less than 2^-27 of
// a weight, the weight stays the same. So a weight w doesn't change in n steps if
//
//   2^27 * max_rate / bias_correction * |m| <= |w| * (sqrt(v) * beta2^n + epsilon)
bool row_optimizer::is_unchanged_by_decay(uint64_t first_step, uint64_t end_step, size_t row_length, const float* row,
                                          const float* moments) const {
  if (first_step < moment_decay_.first_step || !are_finite(row, row_length)) return false;
  const float* const first_moments = moments;
  const float* const second_moments = moments + row_length;
  const double beta1 = moment_decay_.beta1, beta2 = moment_decay_.beta2;
  const double bias_correction = 1 - std::pow(beta1, static_cast<double>(first_step + 1));
  constexpr double inverse_min_change = 0x1p27;  // relative to the weight
  const double scaled_max_rate = inverse_min_change * moment_decay_.max_rate / bias_correction;
  const double min_divisor_decay = std::pow(beta2, static_cast<double>(end_step - first_step));
  for (size_t i = 0; i < row_length; ++i) {
    const double min_divisor = std::sqrt(second_moments[i]) * min_divisor_decay + moment_decay_.epsilon;
    const bool is_change_too_small =             // false for NaN
        std::abs(first_moments[i]) * scaled_max_rate <= std::abs(row[i]) * min_divisor;
    if (!is_change_too_small) return false;
  }
  return true;
}

// If Adam's steps without gradients from `first_step` to `end_step` leave a row unchanged, skips all of them except the
// last one, and only updates the moments. The last step may change the sign of zeros. Returns the next step that must
// be applied.
uint64_t row_optimizer::skip_moment_decay(uint64_t first_step, uint64_t end_step, size_t row_length, const float* row,
                                          float* moments) const {
  if (!is_unchanged_by_decay(first_step, end_step, row_length, row, moments)) return first_step;
  const uint64_t last_step = end_step - 1;
  decay_moments(moments, row_length, moment_decay_.beta1, last_step - first_step);
  decay_moments(moments + row_length, row_length, moment_decay_.beta2, last_step - first_step);
  return last_step;
}

row_optimizer::active_hyperparameters row_optimizer::find_active_hyperparameters(uint64_t completed_steps) const {
  const std::span<const uint64_t> steps(change_steps_, change_count_);
  const auto next_change = std::ranges::upper_bound(steps, completed_steps);
  const auto past_changes = static_cast<size_t>(next_change - steps.begin());
  const std::byte* const hyperparameters =
      past_changes == 0 ? initial_hyperparameters_
                        : changed_hyperparameters_ + (past_changes - 1) * hyperparameters_size();
  return {.hyperparameters = hyperparameters, .end_step = next_change != steps.end() ? *next_change : no_step};
}

row_step row_optimizer::make_step(uint64_t completed_steps, const void* hyperparameters) const {
  if (!hyperparameters) hyperparameters = find_active_hyperparameters(completed_steps).hyperparameters;
  return row_step(function_id_, hyperparameters, completed_steps + 1, scales_epsilon_);
}

const row_step& row_optimizer::get_cached_step(uint64_t completed_steps) {
  std::optional<cached_step>& cached = cached_steps_[completed_steps % cached_steps_.size()];
  if (!cached || cached->completed_steps != completed_steps)
    cached.emplace(cached_step{.completed_steps = completed_steps, .step = make_step(completed_steps)});
  return cached->step;
}

void row_optimizer::apply_steps(uint64_t first_step, uint64_t end_step, size_t row_length, float* row,
                                float* accumulators, const float* zeros) {
  for (uint64_t step = first_step; step < end_step; ++step)
    get_cached_step(step)(row_length, row, zeros, accumulators);
}

// Applies the steps from `first_step` to `end_step` - 1 to a row that had no gradients in these steps, so `zeros` is
// the gradient. Such steps can still change a row, for example because of its moments. They are applied one by one.
// From time to time, the loop checks whether the next steps would leave the row unchanged. If so, it skips them.
// `old_values` is a buffer, which helps to find this out.
void row_optimizer::apply_missed_steps(uint64_t first_step, uint64_t end_step, size_t row_length, float* row,
                                       float* accumulators, const float* zeros, float* old_values) {
  // Number of steps after which the loop checks again whether further steps would change the row.
  constexpr uint64_t steps_between_checks = 32;
  const bool is_adam = get_optimizer_function(function_id_).family == optimizer_family::adam;
  const size_t accumulator_floats = accumulator_count_ * row_length;
  float* const old_row = old_values;
  float* const old_accumulators = old_values + row_length;
  uint64_t step = first_step;
  while (step < end_step) {
    const uint64_t hyperparameters_end_step = find_active_hyperparameters(step).end_step;
    std::copy_n(row, row_length, old_row);
    std::copy_n(accumulators, accumulator_floats, old_accumulators);
    apply_steps(step, step + 1, row_length, row, accumulators, zeros);
    ++step;

    // Most rows have never been trained. From `first_stable_step_` on, steps without gradients don't change them.
    if (step >= first_stable_step_ && are_positive_zeros(accumulators, accumulator_floats) &&
        are_finite(row, row_length))
      return;

    // If a step doesn't change a trained row, later steps with the same hyperparameters don't change it, either. This
    // isn't true for Adam, whose steps depend on their number. So `skip_moment_decay` checks all remaining steps at
    // once, unless they are few. If they leave the row unchanged, it returns the last one, and otherwise `step`.
    if (is_adam) {
      if (end_step - step > steps_between_checks)
        step = skip_moment_decay(step, end_step, row_length, row, accumulators);
    } else if (std::equal(row, row + row_length, old_row) &&
               std::equal(accumulators, accumulators + accumulator_floats, old_accumulators)) {
      step = std::min(end_step, hyperparameters_end_step);
    }

    const uint64_t next_check = std::min(end_step, step + steps_between_checks);
    apply_steps(step, next_check, row_length, row, accumulators, zeros);
    step = next_check;
  }
}

}  // namespace velt
