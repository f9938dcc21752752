#include "graph/runtime/helper_choice.h"

#include <algorithm>

namespace velt {
namespace {

constexpr int executions_per_trial = 4;
constexpr int max_executions_between_trials = 128;
// The alternative isn't tried, or a trial is aborted, if it takes longer than the current choice by this factor.
constexpr float max_slowdown = 1.5f;
// Factor for the estimated time of the alternative, applied from time to time. So even an alternative that was much
// slower is tried again.
constexpr float estimate_decay = 15.f / 16;

// Limits the effect of preemption on the measurements, in microseconds. A thread that was preempted usually continues
// within this time. Longer delays, for example of a stopped process, are cut off, since a single one would outweigh
// hundreds of measurements.
constexpr HelperThreadChoice::time preemption_time{4000};

}  // namespace

// Records the time of an execution, and chooses whether the next ones use one thread or several. In the normal stage,
// executions use the better choice so far. From time to time, a trial follows: a few executions use the alternative,
// and its mean time decides which choice is kept. `estimated_alternative_time_` is the time per execution with the
// choice that isn't in use: during a trial, the one before the trial. Nothing is measured any more if the first
// execution had no work for other threads.
void HelperThreadChoice::record_execution(time duration, bool requested_helper_threads) {
  // The first execution isn't representative, because it also allocates memory.
  if (stage_ == stage::first_execution) {
    stage_ = requested_helper_threads ? stage::normal : stage::disabled;
    return;
  }
  // Cut off the delay if the thread was interrupted. The limit is high enough for all comparisons of times.
  duration = std::min(duration, preemption_time + 2 * estimated_alternative_time_);
  total_time_ += duration;
  ++execution_count_;
  min_time_ = std::min(min_time_, duration);

  // In a trial, a few executions use one thread instead of several, or vice versa. Abort it if it is much slower.
  const bool is_trial = stage_ == stage::trial;
  const bool is_too_slow =
      is_trial && total_time_ > executions_per_trial * max_slowdown * estimated_alternative_time_;
  const int max_execution_count = is_trial ? executions_per_trial : executions_between_trials_;
  const bool is_stage_finished = is_too_slow || execution_count_ >= max_execution_count;
  if (!is_stage_finished) return;

  const time mean_time = total_time_ / execution_count_;
  total_time_ = {};
  execution_count_ = 0;
  if (is_trial) finish_trial(mean_time);
  else finish_normal_stage(mean_time);
}

void HelperThreadChoice::finish_trial(time mean_time) {
  stage_ = stage::normal;
  const bool is_faster = mean_time < estimated_alternative_time_;
  if (is_faster) {
    executions_between_trials_ = initial_executions_between_trials;
    estimated_alternative_time_ *= estimate_decay;
  } else {
    executions_between_trials_ = std::min(2 * executions_between_trials_, max_executions_between_trials);
    switch_to_alternative(mean_time);
  }
}

void HelperThreadChoice::finish_normal_stage(time mean_time) {
  const bool is_alternative_too_slow = estimated_alternative_time_ > max_slowdown * mean_time;
  if (min_time_ > max_duration_for_trials || is_alternative_too_slow) {
    estimated_alternative_time_ *= estimate_decay;
    return;
  }
  stage_ = stage::trial;
  switch_to_alternative(mean_time);
}

void HelperThreadChoice::switch_to_alternative(time mean_time) {
  is_single_threaded_ = !is_single_threaded_;
  estimated_alternative_time_ = mean_time;
}

}  // namespace velt
