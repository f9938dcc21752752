#include "ops/embedding/classic/row_optimizer.h"

#include "foundation/checked.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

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

// Multiplies Adam's moments by `beta` once for each of `step_count` steps without gradients.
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
      // the moments don't change any more: they are 0, or so small that the product is rounded to the same value
      if (std::equal(moments_chunk, moments_chunk + 16, old_moments)) break;
    }
    std::copy_n(moments_chunk, chunk_length, moments + position);
  }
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
  float* state[4] = {row};
  for (size_t i = 0; i < accumulator_count_; ++i) state[1 + i] = accumulators + i * n;
  rule_(n, gradient, state);
}

// --- row_optimizer ---------------------------------------------------------------------------------------------

row_optimizer::row_optimizer(uint32_t function_id, const void* hyperparameters, bool scales_epsilon,
                             const growing_filter_parameters& allocation_functions)
    : function_id_(function_id), scales_epsilon_(scales_epsilon), allocation_functions_(allocation_functions),
      accumulator_count_(count_accumulators(hyperparameters)) {
  std::memcpy(initial_hyperparameters_, hyperparameters, hyperparameters_size());
  update_first_stable_step(0, hyperparameters);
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

bool row_optimizer::reserve_changes(size_t change_count) {
  if (change_count <= capacity_) return true;
  const auto bytes = checked_mul(change_count, hyperparameters_size());
  void* const new_steps =
      bytes ? filter_realloc(&allocation_functions_, change_steps_, change_count * sizeof(uint64_t)) : nullptr;
  if (!new_steps) return false;
  change_steps_ = static_cast<uint64_t*>(new_steps);
  void* const new_hyperparameters = filter_realloc(&allocation_functions_, changed_hyperparameters_, *bytes);
  if (!new_hyperparameters) return false;
  changed_hyperparameters_ = static_cast<std::byte*>(new_hyperparameters);
  capacity_ = change_count;
  return true;
}

void row_optimizer::add_hyperparameter_change(uint64_t completed_steps, const void* hyperparameters) {
  // This change also replaces earlier changes that would only take effect after it.
  for (size_t i = change_count_; i > 0 && change_steps_[i - 1] > completed_steps; --i)
    change_steps_[i - 1] = completed_steps;
  change_steps_[change_count_] = completed_steps;
  std::memmove(changed_hyperparameters_ + change_count_ * hyperparameters_size(), hyperparameters,
               hyperparameters_size());
  ++change_count_;
  update_first_stable_step(completed_steps, hyperparameters);
}

// `steps` and `hyperparameters` may point to the arrays of this object.
void row_optimizer::restore_hyperparameter_changes(size_t change_count, const uint64_t* steps,
                                                   const void* hyperparameters) {
  for (auto& cached : cached_steps_) cached.reset();
  change_count_ = 0;
  first_stable_step_ = moment_decay_.first_step = no_step;
  update_first_stable_step(0, initial_hyperparameters_);
  while (change_count_ < change_count)
    add_hyperparameter_change(steps[change_count_],
                              static_cast<const std::byte*>(hyperparameters) + change_count_ * hyperparameters_size());
}

// Updates `first_stable_step_`. From this step on, steps without gradients don't change rows whose accumulators are 0.
// To find this out, applies a step to four test weights. Such a step adds 0 or a value proportional to the weight, so
// if it doesn't change the test weights, it doesn't change any weight.
void row_optimizer::update_first_stable_step(uint64_t completed_steps, const void* hyperparameters) {
  using limits = std::numeric_limits<float>;
  constexpr float test_weights[] = {limits::denorm_min(), -limits::denorm_min(), 1, limits::max()}, zeros[4] = {};
  float row[4], accumulators[12] = {};
  std::copy_n(test_weights, 4, row);
  const row_step step(function_id_, hyperparameters, completed_steps + 1, scales_epsilon_);
  step(4, row, zeros, accumulators);
  first_stable_step_ = std::equal(row, row + 4, test_weights) && are_positive_zeros(accumulators, 12)
                           ? std::min(first_stable_step_, completed_steps)
                           : no_step;
  if (get_optimizer_function(function_id_).family == optimizer_family::adam)
    update_moment_decay(completed_steps, hyperparameters, step.is_valid() && first_stable_step_ != no_step);
}

void row_optimizer::update_moment_decay(uint64_t completed_steps, const void* hyperparameters,
                                        bool keeps_untrained_rows) {
  optimizer_adam_fields adam_fields;
  std::memcpy(&adam_fields, hyperparameters, sizeof adam_fields);
  const bool has_weight_decay =
      get_optimizer_function(function_id_).decoupled_decay && adam_fields.regularization_scale != 0;
  if (!keeps_untrained_rows || has_weight_decay || !(adam_fields.epsilon > 1e-18f))
    moment_decay_.first_step = no_step;
  else if (moment_decay_.first_step == no_step || adam_fields.beta1 != moment_decay_.beta1 ||
           adam_fields.beta2 != moment_decay_.beta2 || adam_fields.epsilon != moment_decay_.epsilon)
    moment_decay_ = {completed_steps, adam_fields.beta1, adam_fields.beta2, adam_fields.epsilon,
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

row_optimizer::active_hyperparameters row_optimizer::find_active_hyperparameters(uint64_t completed_steps) const {
  const auto i = static_cast<size_t>(std::upper_bound(change_steps_, change_steps_ + change_count_, completed_steps) -
                                     change_steps_);
  return {i == 0 ? initial_hyperparameters_ : changed_hyperparameters_ + (i - 1) * hyperparameters_size(),
          i < change_count_ ? change_steps_[i] : no_step};
}

row_step row_optimizer::make_step(uint64_t completed_steps, const void* hyperparameters) const {
  return row_step(function_id_,
                  hyperparameters ? hyperparameters : find_active_hyperparameters(completed_steps).hyperparameters,
                  completed_steps + 1, scales_epsilon_);
}

const row_step& row_optimizer::get_cached_step(uint64_t completed_steps) {
  std::optional<cached_step>& cached = cached_steps_[completed_steps % cached_steps_.size()];
  if (!cached || cached->completed_steps != completed_steps)
    cached.emplace(cached_step{completed_steps, make_step(completed_steps)});
  return cached->step;
}

void row_optimizer::apply_missed_steps(uint64_t first_step, uint64_t end_step, size_t row_length, float* row,
                                       float* accumulators, const float* zeros, float* old_values) {
  // Number of steps after which the loop checks again whether further steps would change the row.
  constexpr uint64_t steps_between_checks = 32;
  const size_t accumulator_floats = accumulator_count_ * row_length;
  while (first_step < end_step) {
    const uint64_t hyperparameters_end_step = find_active_hyperparameters(first_step).end_step;
    std::copy_n(row, row_length, old_values);
    std::copy_n(accumulators, accumulator_floats, old_values + row_length);
    get_cached_step(first_step++)(row_length, row, zeros, accumulators);
    // Most rows have never been trained, and steps without gradients don't change them. Trained rows may stop changing:
    // if a step doesn't change a row, later steps with the same hyperparameters don't change it, either. This isn't
    // true for Adam, whose steps depend on their number.
    if (first_step >= first_stable_step_ && are_positive_zeros(accumulators, accumulator_floats) &&
        are_finite(row, row_length))
      return;
    if (end_step - first_step > steps_between_checks &&
        is_unchanged_by_decay(first_step, end_step, row_length, row, accumulators)) {
      decay_moments(accumulators, row_length, moment_decay_.beta1, end_step - first_step - 1);
      decay_moments(accumulators + row_length, row_length, moment_decay_.beta2, end_step - first_step - 1);
      first_step = end_step - 1;                 // the last step may change the sign of zeros
    }
    if (get_optimizer_function(function_id_).family != optimizer_family::adam &&
        std::equal(row, row + row_length, old_values) &&
        std::equal(accumulators, accumulators + accumulator_floats, old_values + row_length))
      first_step = std::min(end_step, hyperparameters_end_step);
    for (const uint64_t next_check = std::min(end_step, first_step + steps_between_checks); first_step < next_check;)
      get_cached_step(first_step++)(row_length, row, zeros, accumulators);
  }
}

}  // namespace velt
