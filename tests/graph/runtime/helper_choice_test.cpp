/*
 * Simulates executions against a HelperThreadChoice and checks how often it picks a single thread.
 * The loop is closed: is_single_threaded() selects which fixed time record_execution() receives,
 * and later answers may depend on it. No real threads or clocks take part, so the bounds don't
 * depend on the speed of the host.
 */
#include "graph/runtime/helper_choice.h"

#include <gtest/gtest.h>

#include <utility>

namespace velt {
namespace {

struct run_times {
  HelperThreadChoice::time with_help, alone;
};

// Returns how many of `runs` executions use a single thread.
int count_alone(HelperThreadChoice& choice, int runs, const run_times& times) {
  int alone = 0;
  for (int i = 0; i < runs; ++i) {
    alone += choice.is_single_threaded();
    choice.record_execution(choice.is_single_threaded() ? times.alone : times.with_help, true);
  }
  return alone;
}

TEST(HelpChoice, RunsGoTheFasterWayAndTryTheOtherRarely) {
  using us = HelperThreadChoice::time;
  // Bounds are out of 10000 executions. With 700 against 500, at most 9990 may be single-threaded,
  // so at least 10 must still try helpers.
  const struct {
    run_times times;
    int min_alone, max_alone;
  } cases[] = {
      {{us(400), us(500)}, 1, 500},
      {{us(500), us(2000)}, 1, 30},            // trials are expensive, so they are rare
      {{us(700), us(500)}, 9500, 9990},
      {{us(6000), us(5000)}, 0, 0}};           // long executions always use several threads
  for (const auto& [on, least, most] : cases) {
    HelperThreadChoice choice;
    const int alone = count_alone(choice, 10000, on);
    EXPECT_GE(alone, least) << on.with_help.count() << " or " << on.alone.count();
    EXPECT_LE(alone, most) << on.with_help.count() << " or " << on.alone.count();
  }
}

TEST(HelpChoice, FollowsTheMachine) {
  HelperThreadChoice choice;
  using us = HelperThreadChoice::time;
  // Both states go through the same choice, so it has to unlearn the earlier times in every round.
  const run_times idle{us(500), us(1500)}, busy{us(5000), us(1600)};
  for (int round = 0; round < 3; ++round) {
    count_alone(choice, 2000, idle);
    EXPECT_LT(count_alone(choice, 1000, idle), 20);
    count_alone(choice, 2000, busy);
    EXPECT_GT(count_alone(choice, 1000, busy), 900);
  }
}

TEST(HelpChoice, StaysWhereSomethingElseStopsARunNowAndThen) {
  using us = HelperThreadChoice::time;
  for (const auto& [pause, between] : {std::pair{us(10'000), 97}, {us(1'000'000), 997}}) {
    HelperThreadChoice choice;
    int alone = 0;
    for (int i = 0; i < 10000; ++i) {
      alone += choice.is_single_threaded();
      // The pause is added whichever way was picked. With 97 it hits executions 50, 147 and so on,
      // 103 in all; with 997 it hits 10.
      choice.record_execution((choice.is_single_threaded() ? us(400) : us(100)) + (i % between == 50 ? pause : us(0)),
                              true);
    }
    EXPECT_LT(alone, 500) << pause.count();
  }
}

TEST(HelpChoice, EndsWithAFirstRunThatWantsNoHelp) {
  HelperThreadChoice choice;
  EXPECT_TRUE(choice.is_measuring());
  choice.record_execution(HelperThreadChoice::time(10), false);
  EXPECT_FALSE(choice.is_measuring());
}

}  // namespace
}  // namespace velt
