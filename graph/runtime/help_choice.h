// Whether a function's short runs take less time with the pool's help or without. That follows from its operations,
// from what waking others costs here, and from what else the machine does, so runs tell: now and then a few of them go
// the other way, as long as that isn't known to take much longer.
#pragma once

#include <chrono>
#include <cstdint>

namespace velt {

class HelpChoice {
 public:
  using time = std::chrono::duration<float, std::micro>;
  // Longer runs have operations that are worth any help, and a trial would be felt.
  static constexpr std::chrono::microseconds short_run{2000};

  // False once a run has not wanted any help: the others needn't be counted.
  bool is_open() const { return stage_ != stage::closed; }
  // For the next run, until it turns out to be a long one.
  bool is_alone() const { return alone_; }
  void count(time run, bool wanted_help);

 private:
  enum class stage : uint8_t { first_run, closed, usual, trial };

  stage stage_ = stage::first_run;
  bool alone_ = false;
  int runs_ = 0;                               // of this stage
  int between_trials_ = 8;                     // runs; more of them after each trial that is lost
  time spent_{};                               // in these
  time shortest_ = time::max();                // of all runs
  time other_way_{};                           // what a run has taken; a guess that shrinks until it is tried again
};

}  // namespace velt
