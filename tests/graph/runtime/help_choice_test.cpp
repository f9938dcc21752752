/*
 * Drives a HelpChoice with made-up run times instead of a clock and checks which way it sends the
 * runs. Each simulated run asks is_alone(), then hands count() the time that way would have taken,
 * so one run's report can steer the next. The tests assert on how many runs went alone, not on
 * single decisions.
 */
#include "graph/runtime/help_choice.h"

#include <gtest/gtest.h>

#include <utility>

namespace velt {
namespace {

struct machine {
  HelpChoice::time with_help, alone;
};

// How many of so many runs go alone.
int count_alone(HelpChoice& choice, int runs, const machine& on) {
  int alone = 0;
  for (int i = 0; i < runs; ++i) {
    // Both is_alone() calls of a run come before its count(), so the tally and the reported time
    // belong to the same decision.
    alone += choice.is_alone();
    choice.count(choice.is_alone() ? on.alone : on.with_help, true);
  }
  return alone;
}

TEST(HelpChoice, RunsGoTheFasterWayAndTryTheOtherRarely) {
  using us = HelpChoice::time;
  const struct {
    machine on;
    int least, most;
  } cases[] = {
      {{us(400), us(500)}, 1, 500},
      {{us(500), us(2000)}, 1, 30},            // a trial costs much, and is rare
      {{us(700), us(500)}, 9500, 9990},
      {{us(6000), us(5000)}, 0, 0}};           // not short
  for (const auto& [on, least, most] : cases) {
    HelpChoice choice;
    const int alone = count_alone(choice, 10000, on);
    EXPECT_GE(alone, least) << on.with_help.count() << " or " << on.alone.count();
    EXPECT_LE(alone, most) << on.with_help.count() << " or " << on.alone.count();
  }
}

TEST(HelpChoice, FollowsTheMachine) {
  HelpChoice choice;
  using us = HelpChoice::time;
  const machine idle{us(500), us(1500)}, busy{us(5000), us(1600)};
  for (int round = 0; round < 3; ++round) {
    // These 2000 runs go unchecked, as room to change over; the bounds apply to the next 1000.
    count_alone(choice, 2000, idle);
    EXPECT_LT(count_alone(choice, 1000, idle), 20);
    count_alone(choice, 2000, busy);
    EXPECT_GT(count_alone(choice, 1000, busy), 900);
  }
}

TEST(HelpChoice, StaysWhereSomethingElseStopsARunNowAndThen) {
  using us = HelpChoice::time;
  for (const auto& [pause, between] : {std::pair{us(10'000), 97}, {us(1'000'000), 997}}) {
    HelpChoice choice;
    int alone = 0;
    for (int i = 0; i < 10000; ++i) {
      alone += choice.is_alone();
      choice.count((choice.is_alone() ? us(400) : us(100)) + (i % between == 50 ? pause : us(0)), true);
    }
    EXPECT_LT(alone, 500) << pause.count();
  }
}

TEST(HelpChoice, EndsWithAFirstRunThatWantsNoHelp) {
  HelpChoice choice;
  EXPECT_TRUE(choice.is_open());
  // One report with false is enough to close the choice.
  choice.count(HelpChoice::time(10), false);
  EXPECT_FALSE(choice.is_open());
}

}  // namespace
}  // namespace velt
