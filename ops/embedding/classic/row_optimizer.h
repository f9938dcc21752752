// The optimizer of a sparse embedding layer. It updates single rows, and stores which fields (such as the learning
// rate) applied at each step. So a row without gradients can miss some steps, and they can be applied later with the
// same result.
#pragma once

#include "foundation/memory.h"
#include "kernels/training/optimizers.h"

#include <array>
#include <optional>

namespace velt {

// One step of the optimizer, which can be applied to any number of rows. Steps are numbered from 1. If a parameter of
// the optimizer is out of range, the constructor logs an error, and the step doesn't change anything.
class row_step {
 public:
  // If `scales_epsilon` is set, Adam's epsilon is multiplied by sqrt(1 - beta2^step_number).
  row_step(uint32_t function, const void* fields, uint64_t step_number, bool scales_epsilon);
  bool is_valid() const { return is_valid_; }
  void operator()(size_t n, float* row, const float* gradient, float* accumulators) const;

 private:
  optimizer_rule rule_;
  const size_t accumulator_count_;
  bool is_valid_;
};

class row_optimizer {
 public:
  row_optimizer(uint32_t function, const void* fields, bool scales_epsilon, const growing_filter_parameters& memory);
  ~row_optimizer();
  row_optimizer(const row_optimizer&) = delete;

  size_t accumulator_count() const { return accumulator_count_; }
  // Returns whether the rows have enough accumulators for an optimizer with these fields.
  bool has_enough_accumulators(const void* fields) const { return count_accumulators(fields) <= accumulator_count_; }

  // The fields, which are the parameters of the optimizer, may change between steps. Change i takes effect after
  // change_steps()[i] steps.
  size_t change_count() const { return change_count_; }
  const uint64_t* change_steps() const { return change_steps_; }
  const std::byte* changed_fields() const { return changed_fields_; }
  size_t fields_size() const;
  // Reserves memory for this number of changes. If memory is exhausted, logs an error and returns false, and nothing
  // has changed.
  bool reserve_changes(size_t change_count);
  bool reserve_one_more_change() {
    return reserve_changes(change_count_ < capacity_ ? capacity_ : capacity_ == 0 ? 10 : 2 * capacity_);
  }
  void add_field_change(uint64_t steps_before, const void* fields);          // needs reserved capacity
  // Replaces all changes. The capacity must have been reserved.
  void restore_field_changes(size_t change_count, const uint64_t* steps, const void* fields);

  // Returns the step that follows after `steps_before` steps. If `fields` is null, the step uses the fields that apply
  // at that time.
  row_step make_step(uint64_t steps_before, const void* fields = nullptr) const;
  // Applies the steps from `first_step` to `end_step` - 1 to a row that had no gradients in them. `zeros` is an array
  // of zeros with the length of a row. `old_values` is a scratch buffer for a row and its accumulators.
  void apply_missed_steps(uint64_t first_step, uint64_t end_step, size_t row_length, float* row, float* accumulators,
                          const float* zeros, float* old_values);

 private:
  size_t count_accumulators(const void* fields) const;
  struct active_fields { const void* fields; uint64_t end_step; };
  active_fields find_active_fields(uint64_t steps_before) const;
  // These functions must be called whenever the fields change.
  void update_first_stable_step(uint64_t steps_before, const void* fields);
  void update_decay_phase(uint64_t steps_before, const void* fields, bool keeps_untrained_rows);
  bool is_unchanged_by_decay(uint64_t first_step, uint64_t end_step, size_t row_length, const float* row,
                             const float* moments) const;
  const row_step& get_cached_step(uint64_t steps_before);

  const uint32_t function_;
  const bool scales_epsilon_;
  const growing_filter_parameters& memory_;
  std::byte first_fields_[sizeof(optimizer_adam_fields)];
  const size_t accumulator_count_;
  size_t change_count_ = 0, capacity_ = 0;
  uint64_t* change_steps_ = nullptr;
  std::byte* changed_fields_ = nullptr;
  static constexpr uint64_t never = ~uint64_t{0};
  // After this number of steps, further steps without gradients don't change rows whose accumulators are 0.
  uint64_t first_stable_step_ = never;
  // After `first_step` steps, Adam's steps without gradients only change rows by their moments, and the fields `beta1`,
  // `beta2` and `epsilon` are constant. `max_rate` is the largest learning rate since then.
  struct { uint64_t first_step = never; float beta1, beta2, epsilon, max_rate; } moment_decay_;
  struct cached_step { uint64_t steps_before; row_step step; };
  // A cache of steps, since most rows have missed some of the latest ones. The step after n steps is at index n % 1024.
  std::array<std::optional<cached_step>, 1024> cached_steps_;
};

}  // namespace velt
