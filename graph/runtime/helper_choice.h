// Chooses whether short executions of a function use one thread or several, by measuring both. Which is faster depends
// on the operations, the cost of waking threads, and the load of the machine. So from time to time, a few executions
// try the alternative, unless it is known to be much slower.
#pragma once

#include <chrono>
#include <cstdint>

namespace velt {

class HelperThreadChoice {
 public:
  using time = std::chrono::duration<float, std::micro>;
  // If executions take longer than this, no other number of threads is tried. Long executions contain operations for
  // which several threads always pay, and a slow trial would be noticeable.
  static constexpr std::chrono::microseconds max_duration_for_trials{2000};

  // Whether executions are measured. This is false if the first execution had no work for other threads. Then
  // `record_execution` needn't be called.
  bool is_measuring() const { return stage_ != stage::disabled; }
  // Whether the next execution starts with a single thread. It may use other threads after `max_duration_for_trials`.
  bool is_single_threaded() const { return is_single_threaded_; }
  void record_execution(time duration, bool requested_helper_threads);

 private:
  // In a trial, a few executions use the alternative: one thread instead of several, or vice versa.
  enum class stage : uint8_t { first_execution, disabled, normal, trial };
  static constexpr int initial_executions_between_trials = 8;

  // Choose the next stage. `mean_time` is the time per execution in the current stage.
  void finish_trial(time mean_time);
  void finish_normal_stage(time mean_time);
  void switch_to_alternative(time mean_time);

  stage stage_ = stage::first_execution;
  bool is_single_threaded_ = false;
  int execution_count_ = 0;                    // number of executions in the current stage
  int executions_between_trials_ = initial_executions_between_trials;  // doubled after each unsuccessful trial
  time total_time_{};                          // total time of the executions in the current stage
  time min_time_ = time::max();                // shortest execution so far
  // Estimated time per execution with the alternative. During a trial, the alternative is the choice before the trial.
  // The estimate decays until the next trial.
  time estimated_alternative_time_{};
};

}  // namespace velt
