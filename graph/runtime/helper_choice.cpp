#include "graph/runtime/helper_choice.h"

#include <algorithm>
#include <utility>

namespace velt {
namespace {

constexpr int executions_per_trial = 4, max_executions_between_trials = 128;
constexpr float max_slowdown = 1.5f, estimate_decay = 15.f / 16;

// Limits the effect of preemption on the measurements, in microseconds. A thread that was preempted usually continues
// within this time. Longer delays, for example of a stopped process, are cut off, since a single one would outweigh
// hundreds of measurements.
constexpr HelperThreadChoice::time preemption_time{4000};

}  // namespace

void HelperThreadChoice::record_execution(time duration, bool requested_helper_threads) {
  // The first execution isn't representative, because it also allocates memory.
  if (stage_ == stage::first_execution) {
    stage_ = requested_helper_threads ? stage::normal : stage::disabled;
    return;
  }
  duration = std::min(duration, preemption_time + 2 * estimated_alternative_time_);
  total_time_ += duration, ++execution_count_;
  min_time_ = std::min(min_time_, duration);
  const bool is_trial = stage_ == stage::trial,
             is_aborted = is_trial && total_time_ > executions_per_trial * max_slowdown * estimated_alternative_time_;
  if (!is_aborted && execution_count_ < (is_trial ? executions_per_trial : executions_between_trials_)) return;

  const time mean_time = std::exchange(total_time_, {}) / std::exchange(execution_count_, 0);
  const bool keeps_thread_choice =
      is_trial ? mean_time < estimated_alternative_time_
               : min_time_ > max_duration_for_trials || estimated_alternative_time_ > max_slowdown * mean_time;
  stage_ = is_trial || keeps_thread_choice ? stage::normal : stage::trial;
  if (is_trial)
    executions_between_trials_ = keeps_thread_choice
                                     ? HelperThreadChoice().executions_between_trials_
                                     : std::min(2 * executions_between_trials_, max_executions_between_trials);
  if (keeps_thread_choice) {
    estimated_alternative_time_ *= estimate_decay;
  } else {
    is_single_threaded_ = !is_single_threaded_;
    estimated_alternative_time_ = mean_time;
  }
}

}  // namespace velt
