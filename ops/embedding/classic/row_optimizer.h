// The optimizer of a sparse embedding layer. It updates single rows, and stores the hyperparameters of all steps, such
// as the learning rate. So a row without gradients can miss some steps, which are applied later with the same result.
#pragma once

#include "foundation/memory.h"
#include "kernels/training/optimizers.h"

#include <array>
#include <optional>

namespace velt {

inline constexpr size_t max_accumulators = 3;    // the maximum number of accumulators for each weight

// One step of the optimizer, which can be applied to any number of rows. Steps are numbered from 1. If a hyperparameter
// is out of range, the constructor logs an error, and the step doesn't change anything.
class row_step {
 public:
  // If `scales_epsilon` is set, Adam's epsilon is multiplied by sqrt(1 - beta2^step_number).
  row_step(uint32_t function_id, const void* hyperparameters, uint64_t step_number, bool scales_epsilon);
  bool is_valid() const { return is_valid_; }
  void operator()(size_t n, float* row, const float* gradient, float* accumulators) const;

 private:
  optimizer_rule rule_;
  const size_t accumulator_count_;
  bool is_valid_;
};

class row_optimizer {
 public:
  row_optimizer(uint32_t function_id, const void* hyperparameters, bool scales_epsilon,
                const growing_filter_parameters& allocation_functions);
  ~row_optimizer();
  row_optimizer(const row_optimizer&) = delete;

  size_t accumulator_count() const { return accumulator_count_; }
  // Returns whether the rows have enough accumulators for an optimizer with these hyperparameters.
  bool has_enough_accumulators(const void* hyperparameters) const {
    return count_accumulators(hyperparameters) <= accumulator_count_;
  }

  // Hyperparameters may change between steps. Change i takes effect after change_steps()[i] steps.
  size_t change_count() const { return change_count_; }
  const uint64_t* change_steps() const { return change_steps_; }
  const std::byte* changed_hyperparameters() const { return changed_hyperparameters_; }
  size_t hyperparameters_size() const;
  // Reserves memory for `change_count` changes of the hyperparameters. If memory is exhausted, logs an error, changes
  // nothing and returns false.
  bool reserve_changes(size_t change_count);
  bool reserve_one_more_change();
  void add_hyperparameter_change(uint64_t completed_steps, const void* hyperparameters);  // needs reserved capacity
  // Replaces all stored changes of the hyperparameters. The capacity must have been reserved.
  void restore_hyperparameter_changes(size_t change_count, const uint64_t* steps, const void* hyperparameters);

  // Returns the optimizer step that follows the first `completed_steps` steps. If `hyperparameters` is null, the step
  // uses the stored hyperparameters that apply to it.
  row_step make_step(uint64_t completed_steps, const void* hyperparameters = nullptr) const;
  // Applies the optimizer steps from `first_step` to `end_step` - 1 to a row that had no gradients in these steps.
  // `zeros` is an array of zeros with the length of a row. `old_values` is a scratch buffer for a row and its
  // accumulators.
  void apply_missed_steps(uint64_t first_step, uint64_t end_step, size_t row_length, float* row, float* accumulators,
                          const float* zeros, float* old_values);

 private:
  size_t count_accumulators(const void* hyperparameters) const;
  struct active_hyperparameters { const void* hyperparameters; uint64_t end_step; };
  active_hyperparameters find_active_hyperparameters(uint64_t completed_steps) const;
  // These functions must be called whenever the hyperparameters change.
  void update_first_stable_step(uint64_t completed_steps, const void* hyperparameters);
  void update_moment_decay(uint64_t completed_steps, const void* hyperparameters, bool keeps_untrained_rows);
  bool is_unchanged_by_decay(uint64_t first_step, uint64_t end_step, size_t row_length, const float* row,
                             const float* moments) const;
  uint64_t skip_moment_decay(uint64_t first_step, uint64_t end_step, size_t row_length, const float* row,
                             float* moments) const;
  const row_step& get_cached_step(uint64_t completed_steps);
  // Applies the optimizer steps from `first_step` to `end_step` - 1, without gradients.
  void apply_steps(uint64_t first_step, uint64_t end_step, size_t row_length, float* row, float* accumulators,
                   const float* zeros);

  const uint32_t function_id_;
  const bool scales_epsilon_;
  const growing_filter_parameters& allocation_functions_;
  std::byte initial_hyperparameters_[sizeof(optimizer_adam_fields)];
  const size_t accumulator_count_;
  size_t change_count_ = 0, capacity_ = 0;
  uint64_t* change_steps_ = nullptr;
  std::byte* changed_hyperparameters_ = nullptr;
  static constexpr uint64_t no_step = ~uint64_t{0};
  // After this number of steps, further steps without gradients don't change rows whose accumulators are 0.
  uint64_t first_stable_step_ = no_step;
  // In all steps after the first `first_step` ones, Adam's `beta1`, `beta2` and `epsilon` are constant, and a row
  // without gradients only changes because of its moments. `max_rate` is the largest learning rate in these steps.
  struct { uint64_t first_step = no_step; float beta1, beta2, epsilon, max_rate; } moment_decay_;
  struct cached_step { uint64_t completed_steps; row_step step; };
  static constexpr size_t cached_step_count = 1024;
  // Caches recent optimizer steps, since most rows have missed some of them. The step that follows the first n steps is
  // at index n % cached_step_count.
  std::array<std::optional<cached_step>, cached_step_count> cached_steps_;
};

}  // namespace velt
