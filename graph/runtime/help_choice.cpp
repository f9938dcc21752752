#include "graph/runtime/help_choice.h"

#include <algorithm>
#include <utility>

namespace velt {
namespace {

constexpr int trial_runs = 4, most_between = 128;
constexpr float much_longer = 1.5f, shrinking = 15.f / 16;

// A thread that has lost its core gets it back after so long. What takes much longer, as when the process was stopped
// for a while, has nothing to do with help: one such run would outweigh hundreds of others.
constexpr HelpChoice::time lost_turn{4000};

}  // namespace

void HelpChoice::count(time run, bool wanted_help) {
  if (stage_ == stage::first_run) {            // which also prepares memory
    stage_ = wanted_help ? stage::usual : stage::closed;
    return;
  }
  run = std::min(run, lost_turn + 2 * other_way_);
  spent_ += run, ++runs_;
  shortest_ = std::min(shortest_, run);
  const bool is_trial = stage_ == stage::trial, is_lost = is_trial && spent_ > trial_runs * much_longer * other_way_;
  if (!is_lost && runs_ < (is_trial ? trial_runs : between_trials_)) return;

  const time usual = std::exchange(spent_, {}) / std::exchange(runs_, 0);
  const bool stays = is_trial ? usual < other_way_ : shortest_ > short_run || other_way_ > much_longer * usual;
  stage_ = is_trial || stays ? stage::usual : stage::trial;
  if (is_trial) between_trials_ = stays ? HelpChoice().between_trials_ : std::min(2 * between_trials_, most_between);
  if (stays) {
    other_way_ *= shrinking;
  } else {
    alone_ = !alone_;
    other_way_ = usual;
  }
}

}  // namespace velt
