/*
 * Checks that parallel loops run each item once, carry exceptions to the caller and its
 * floating-point mode to the helpers, and still finish when they are nested, confined to one
 * processor or started in a forked child. Items record what they see in atomics, which are
 * compared after the loop has returned. Where a test needs two threads, its two items wait for
 * each other, so one thread alone can't finish the loop. Signal handlers, affinities and modes
 * outlast a loop, so the tests put them back.
 */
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
#include <cerrno>
#include <filesystem>
#include <stdexcept>
#include <thread>
#include <vector>

namespace velt {
namespace {

TEST(Parallel, EveryItemRunsOnceOnAWorkerBelowTheLimit) {
  // The cases include no items at all, a single worker, and more workers than items.
  struct { size_t count, limit; } cases[] = {{0, 4}, {1, 4}, {8, 1}, {8, 2}, {3, 100}, {200, 4}, {100000, 4}};
  for (const auto& [count, limit] : cases) {
    std::vector<std::atomic<int>> run_counts(count);
    std::vector<size_t> worker_item_counts(limit);     // not atomic: a worker never runs two items at once
    errno = 0;
    parallel_apply(count, limit, [&](size_t i, size_t worker) {
      ++run_counts[i];
      // at() throws if a worker's number isn't below the limit.
      ++worker_item_counts.at(worker);
    });
    EXPECT_EQ(errno, 0) << "later error messages would begin with this error";
    size_t total = 0;
    for (size_t n : worker_item_counts) total += n;
    EXPECT_EQ(total, count);
    for (const auto& n : run_counts) ASSERT_EQ(n, 1);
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
  // The innermost loop adds 0 + 1 + 2 = 3, so the sum is 90000.
  EXPECT_EQ(sum, 6u * 50 * 10 * 10 * 3);
}

TEST(Parallel, AnExceptionEndsTheLoopAndReachesTheCaller) {
  std::atomic<size_t> started = 0;
  // The first item, one in the middle and the last one throw. The full loop afterwards shows that
  // no exception or stop request is left over.
  for (size_t thrower : {0, 77, 199})
    EXPECT_THROW(parallel_apply(200, [&](size_t i) {
                   ++started;
                   if (i == thrower) throw std::runtime_error("stop");
                 }), std::runtime_error);
  started = 0;
  parallel_apply(200, [&](size_t) { ++started; });
  EXPECT_EQ(started, 200u);
}

// Threads must flush subnormal numbers exactly if the caller does, or parts of a tensor would differ.
TEST(Parallel, AllThreadsTakeTinyNumbersAsTheCallerDoes) {
  const unsigned old_mode = _mm_getcsr(), flush_bits = 0x8040;     // FTZ and DAZ
  // The last round finds helpers that were flushing a moment ago and must have stopped.
  for (const unsigned expected_bits : {0u, flush_bits, 0u}) {
    std::atomic<size_t> mismatches = 0;
    _mm_setcsr((old_mode & ~flush_bits) | expected_bits);
    parallel_apply(100000, [&](size_t) { mismatches += (_mm_getcsr() & flush_bits) != expected_bits; });
    // The mode is restored before the expectation, so a failure can't leave it changed.
    _mm_setcsr(old_mode);
    EXPECT_EQ(mismatches, 0u) << expected_bits;
  }
}

// Programs report crashes with signal handlers, and some commit memory pages when they are first accessed.
TEST(Parallel, FaultsOfAllThreadsReachTheProgram) {
  if (platform::physical_core_count() < 2) GTEST_SKIP() << "there is one core";
  for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS}) {
    // A signal handler can't capture anything, so its counter must be static.
    static std::atomic<int> handled;
    handled = 0;
    struct sigaction count = {}, before;
    count.sa_handler = [](int) { ++handled; };
    sigaction(fault, &count, &before);
    std::atomic<int> arrived = 0;
    parallel_apply(2, [&](size_t) {
      // Neither item goes on before both have started, so they are on two threads. raise() signals
      // the calling thread, hence one signal on each.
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
  const size_t usual_thread_count = available_threads(8);
  {
    // Within the hour no helper joins: the loop runs on the caller, but the request for helpers is
    // noted.
    const platform::helper_delay long_delay(1h);
    EXPECT_FALSE(long_delay.has_requested_helpers());
    parallel_apply(1000, [&](size_t) { EXPECT_EQ(std::this_thread::get_id(), caller); });
    EXPECT_TRUE(long_delay.has_requested_helpers());
    EXPECT_EQ(available_threads(8), 1u);
  }
  const platform::helper_delay no_delay(1us);
  // The sleep outlasts the delay of a microsecond, after which the usual number of threads must be
  // back.
  std::this_thread::sleep_for(1ms);
  EXPECT_EQ(available_threads(8), usual_thread_count);
}

// Helper threads stop helping while their core is busy with other threads, and help again when they have cores.
TEST(Parallel, HelpersLeaveABusyCoreAndComeBack) {
  const auto wait_for_two_threads = [] {               // returns when two threads have arrived
    std::atomic<int> arrived = 0;
    parallel_apply(2, [&](size_t) {
      for (++arrived; arrived < 2;) std::this_thread::yield();
    });
  };
  const auto move_all_threads = [](const cpu_set_t& processors) {
    // The names in this folder are the ids of all threads of the process, including the helpers.
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task"))
      sched_setaffinity(std::stoi(thread.path().filename()), sizeof processors, &processors);
  };
  const cpu_set_t all_processors = platform::process_affinity()[0];
  if (platform::physical_core_count() < 2) GTEST_SKIP() << "there is one core";
  cpu_set_t one_processor;
  CPU_ZERO(&one_processor);
  // Takes the lowest processor that the process may use, as 0 may not be among them.
  for (int i = 0; CPU_COUNT(&one_processor) == 0; ++i)
    if (CPU_ISSET(i, &all_processors)) CPU_SET(i, &one_processor);
  wait_for_two_threads();
  move_all_threads(one_processor);
  std::atomic<size_t> sum = 0;
  for (int repeat = 0; repeat < 1000; ++repeat) parallel_apply(100, [&](size_t i) { sum += i; });
  EXPECT_EQ(sum, 1000u * 4950);
  // Two threads must still meet on a single processor, which works because the waiting one yields.
  wait_for_two_threads();
  move_all_threads(all_processors);
  wait_for_two_threads();
}

TEST(Parallel, AForkedChildHasThreadsOfItsOwn) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "the thread sanitizer takes the child's threads for those of the parent";
#endif
  std::atomic<size_t> sum = 0;
  const auto add_up = [&] { parallel_apply(100, [&](size_t i) { sum += i; }); };
  std::atomic<bool> stop = false;
  // Keeps the helpers at work, so that the fork can come at any point of a loop.
  std::thread busy([&] { while (!stop) parallel_apply(100, [](size_t) {}); });
  add_up();
  const pid_t child = fork();
  if (child == 0) {
    alarm(60);                                         // a child that hangs is killed and counts as a failure
    add_up();
    // The child starts with the 4950 that the parent added up before the fork, and adds 4950 of
    // its own.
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
