#include "platform/cores.h"
#include "platform/parallel.h"

#include <gtest/gtest.h>

#include <immintrin.h>
#include <sched.h>
#include <signal.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <stdexcept>
#include <thread>
#include <vector>

namespace velt {
namespace {

TEST(Parallel, EveryItemRunsOnceOnAWorkerBelowTheLimit) {
  struct { size_t count, limit; } cases[] = {{0, 4}, {1, 4}, {8, 1}, {8, 2}, {3, 100}, {200, 4}, {100000, 4}};
  for (const auto& [count, limit] : cases) {
    std::vector<std::atomic<int>> runs(count);
    std::vector<size_t> items_of(limit);               // plain: one worker never runs two items at once
    parallel_apply(count, limit, [&](size_t i, size_t worker) {
      ++runs[i];
      ++items_of.at(worker);
    });
    size_t total = 0;
    for (size_t n : items_of) total += n;
    EXPECT_EQ(total, count);
    for (const auto& n : runs) ASSERT_EQ(n, 1);
  }
}

TEST(Parallel, NestedAndConcurrentLoopsFinish) {
  std::atomic<size_t> sum = 0;
  std::vector<std::thread> callers;
  for (int t = 0; t < 6; ++t)
    callers.emplace_back([&] {
      for (int repeat = 0; repeat < 50; ++repeat)
        parallel_apply(10, [&](size_t) {
          parallel_apply(10, [&](size_t) { parallel_apply(3, [&](size_t i) { sum += i; }); });
        });
    });
  for (std::thread& caller : callers) caller.join();
  EXPECT_EQ(sum, 6u * 50 * 10 * 10 * 3);
}

TEST(Parallel, AnExceptionEndsTheLoopAndReachesTheCaller) {
  std::atomic<size_t> started = 0;
  for (size_t thrower : {0, 77, 199})
    EXPECT_THROW(parallel_apply(200, [&](size_t i) {
                   ++started;
                   if (i == thrower) throw std::runtime_error("stop");
                 }), std::runtime_error);
  started = 0;
  parallel_apply(200, [&](size_t) { ++started; });
  EXPECT_EQ(started, 200u);
}

// Else a tensor would be computed by two rules.
TEST(Parallel, AllThreadsTakeTinyNumbersAsTheCallerDoes) {
  const unsigned before = _mm_getcsr(), flushes = 0x8040;          // results and operands
  for (const unsigned wanted : {0u, flushes, 0u}) {
    std::atomic<size_t> others = 0;
    _mm_setcsr((before & ~flushes) | wanted);
    parallel_apply(100000, [&](size_t) { others += (_mm_getcsr() & flushes) != wanted; });
    _mm_setcsr(before);
    EXPECT_EQ(others, 0u) << wanted;
  }
}

// Programs report crashes so, and some give memory to pages when they are touched.
TEST(Parallel, FaultsOfAllThreadsReachTheProgram) {
  if (platform::physical_core_count() < 2) GTEST_SKIP() << "there is one core";
  for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS}) {
    static std::atomic<int> handled;
    handled = 0;
    struct sigaction count = {}, before;
    count.sa_handler = [](int) { ++handled; };
    sigaction(fault, &count, &before);
    std::atomic<int> arrived = 0;
    parallel_apply(2, [&](size_t) {
      for (++arrived; arrived < 2;) std::this_thread::yield();
      raise(fault);
    });
    sigaction(fault, &before, nullptr);
    EXPECT_EQ(handled, 2) << strsignal(fault);
  }
}

TEST(Parallel, LoopsWithoutHelpStayOnTheirThread) {
  using namespace std::chrono_literals;
  const std::thread::id caller = std::this_thread::get_id();
  const size_t others = available_threads(8);
  {
    const platform::helper_delay alone(1h);
    EXPECT_FALSE(alone.was_wanted());
    parallel_apply(1000, [&](size_t) { EXPECT_EQ(std::this_thread::get_id(), caller); });
    EXPECT_TRUE(alone.was_wanted());
    EXPECT_EQ(available_threads(8), 1u);
  }
  const platform::helper_delay soon(1us);
  std::this_thread::sleep_for(1ms);
  EXPECT_EQ(available_threads(8), others);
}

// Helpers give way to others on a busy core, and take part again when they have cores.
TEST(Parallel, HelpersLeaveABusyCoreAndComeBack) {
  const auto meet = [] {                               // needs two threads at the same time
    std::atomic<int> arrived = 0;
    parallel_apply(2, [&](size_t) {
      for (++arrived; arrived < 2;) std::this_thread::yield();
    });
  };
  const auto move_all = [](const cpu_set_t& processors) {
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task"))
      sched_setaffinity(std::stoi(thread.path().filename()), sizeof processors, &processors);
  };
  const cpu_set_t all = platform::process_affinity()[0];
  if (platform::physical_core_count() < 2) GTEST_SKIP() << "there is one core";
  cpu_set_t one;
  CPU_ZERO(&one);
  for (int i = 0; CPU_COUNT(&one) == 0; ++i)
    if (CPU_ISSET(i, &all)) CPU_SET(i, &one);
  meet();
  move_all(one);
  std::atomic<size_t> sum = 0;
  for (int repeat = 0; repeat < 1000; ++repeat) parallel_apply(100, [&](size_t i) { sum += i; });
  EXPECT_EQ(sum, 1000u * 4950);
  meet();
  move_all(all);
  meet();
}

TEST(Parallel, AForkedChildHasThreadsOfItsOwn) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "the thread sanitizer takes the child's threads for those of the parent";
#endif
  std::atomic<size_t> sum = 0;
  const auto add_up = [&] { parallel_apply(100, [&](size_t i) { sum += i; }); };
  std::atomic<bool> stop = false;
  std::thread busy([&] { while (!stop) parallel_apply(100, [](size_t) {}); });
  add_up();
  const pid_t child = fork();
  if (child == 0) {
    alarm(60);                                         // a child that hangs ends as a failure
    add_up();
    _exit(sum == 2 * 4950 ? 0 : 1);
  }
  int status = -1;
  waitpid(child, &status, 0);
  stop = true;
  busy.join();
  EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace velt
