// The optimizer that trains single rows of a dictionary: which fields it has at each step, and its step on one row. A
// row that gets no gradient for some steps may take them all later, with the same result.
#pragma once

#include "foundation/memory.h"
#include "kernels/training/optimizers.h"

#include <array>
#include <optional>

namespace velt {

// Step `t` of an optimizer, counted from 1, for any number of rows. Fields out of range give a message, and a step that
// changes nothing.
class row_step {
 public:
  // `scales_epsilon`: Adam's epsilon is that of a formula without its correction of the second moment.
  row_step(uint32_t function, const void* fields, uint64_t t, bool scales_epsilon);
  bool is_valid() const { return is_valid_; }
  void operator()(size_t n, float* row, const float* gradient, float* accumulators) const;

 private:
  optimizer_rule rule_;
  const size_t accumulators_;
  bool is_valid_;
};

class row_optimizer {
 public:
  row_optimizer(uint32_t function, const void* fields, bool scales_epsilon, const growing_filter_parameters& memory);
  ~row_optimizer();
  row_optimizer(const row_optimizer&) = delete;

  size_t accumulators() const { return accumulators_; }
  // Whether rows have room for what an optimizer with these fields keeps.
  bool has_room_for(const void* fields) const { return count_accumulators(fields) <= accumulators_; }

  // Changes of the fields: from the step after so many on, each has its own.
  size_t changes() const { return changes_; }
  const uint64_t* change_steps() const { return steps_; }
  const std::byte* changed_fields() const { return fields_; }
  size_t fields_size() const;
  bool reserve(size_t changes);                  // false after a message, with nothing changed
  bool reserve_another() { return reserve(changes_ < capacity_ ? capacity_ : capacity_ == 0 ? 10 : 2 * capacity_); }
  void change(uint64_t steps_before, const void* fields);                    // needs room
  void restore(size_t changes, const uint64_t* steps, const void* fields);   // the same

  // The step after `steps_before` others, with the fields that it has, or with these.
  row_step step_after(uint64_t steps_before, const void* fields = nullptr) const;
  // Takes the steps that a row has missed. `zeros` has a row's length, `before` that of the row and its accumulators.
  void catch_up(uint64_t from, uint64_t to, size_t n, float* row, float* accumulators, const float* zeros,
                float* before);

 private:
  size_t count_accumulators(const void* fields) const;
  struct fields_in_effect { const void* fields; uint64_t until; };
  fields_in_effect fields_at(uint64_t steps_before) const;
  void note_rest(uint64_t steps_before, const void* fields);         // of the newest fields
  void note_decay(uint64_t steps_before, const void* fields, bool rests);
  bool only_decays(uint64_t from, uint64_t to, size_t n, const float* row, const float* moments) const;
  const row_step& missed_step(uint64_t steps_before);

  const uint32_t function_;
  const bool scales_epsilon_;
  const growing_filter_parameters& memory_;
  std::byte first_fields_[sizeof(optimizer_adam_fields)];
  const size_t accumulators_;
  size_t changes_ = 0, capacity_ = 0;
  uint64_t* steps_ = nullptr;
  std::byte* fields_ = nullptr;
  static constexpr uint64_t never = ~uint64_t{0};
  uint64_t rests_from_ = never;                  // rows whose accumulators are 0 stay as they are after so many steps
  // Steps of Adam, after so many, that add to a row without gradients what its moments say, and nothing else. The rate
  // is the greatest one.
  struct { uint64_t from = never; float beta1, beta2, epsilon, rate; } decay_;
  struct missed { uint64_t steps_before; row_step step; };
  std::array<std::optional<missed>, 1024> missed_;         // most rows have missed some of the last ones
};

}  // namespace velt
