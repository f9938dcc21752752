/*
 * Checks how many cores the program counts under an affinity mask or a container's quota, and how
 * a pinned thread gets its processors back. The sched_getaffinity defined here stands in for the C
 * library's, and a flag of each thread chooses between the kernel's answer and a made-up one. The
 * quota test lays out control group folders of both layouts in a temporary folder and passes their
 * root in.
 */
#include "platform/cores.h"

#include "tests/support/files.h"

#include <gtest/gtest.h>

#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>

// Replaces the system call, to simulate a machine with more processors than a cpu_set_t can hold.
static constinit thread_local bool is_large_machine = false;
extern "C" int sched_getaffinity(pid_t thread, size_t size, cpu_set_t* processors) noexcept {
  std::memset(processors, 0, size);
  // The raw system call returns the number of bytes that it wrote, but callers of the library
  // function expect 0.
  if (!is_large_machine) return syscall(SYS_sched_getaffinity, thread, size, processors) < 0 ? -1 : 0;
  // Processor 1024 is the first that a cpu_set_t can't hold, so the caller must retry with a
  // larger set. Number 8191 needs 1024 bytes; CPU_SET_S drops it from a smaller set.
  if (size <= sizeof *processors) return errno = EINVAL, -1;
  for (const int number : {1, 1024, 8191}) CPU_SET_S(number, size, processors);
  return 0;
}

namespace velt::platform {
namespace {

TEST(Cores, LargeMachinesHaveTheirs) {
  is_large_machine = true;
  EXPECT_EQ(physical_core_count(), std::min(3u, cpu_quota_cores("/proc/self/cgroup", "/sys/fs/cgroup")));
  is_large_machine = false;
}

TEST(Cores, AContainersTimeLimitsTheirNumber) {
  const test::TemporaryFolder folder;
  const std::string root = folder.path, membership = root + "/membership";
  const auto write = [](const std::string& path, const char* text) {
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    std::ofstream(path) << text << "\n";
  };
  write(root + "/free/cpu.max", "max 100000");
  write(root + "/three/cpu.max", "350000 100000");
  write(root + "/three/half/cpu.max", "50000 100000");
  write(root + "/three/free/cpu.max", "max 100000");
  write(root + "/cpu/two/cpu.cfs_quota_us", "400000");
  write(root + "/cpu/two/cpu.cfs_period_us", "200000");
  write(root + "/cpu/free/cpu.cfs_quota_us", "-1");
  write(root + "/cpu/free/cpu.cfs_period_us", "100000");
  // Without a membership file there is no limit, and this result is what unlimited groups must
  // give, too.
  const unsigned unlimited = cpu_quota_cores((root + "/absent").c_str(), root.c_str());
  EXPECT_GT(unlimited, 100000u);
  // A quota is divided by its period and rounded down, but not below 1: 350000 / 100000 gives 3,
  // 50000 / 100000 gives 1. Folders that are absent or unlimited leave the limit to their parents.
  // A quota under `cpu` counts only for the cpu controller, not for memory or cpuset.
  const struct { const char* groups; unsigned cores; } cases[] = {{"0::/", unlimited},
               {"0::/free", unlimited},
               {"0::/three", 3},
               {"0::/three/half", 1},
               {"0::/three/free/absent", 3},
               {"4:memory:/two\n3:cpu,cpuacct:/free\n0::/", unlimited},
               {"3:cpuset:/two\n2:cpuacct,cpu:/two/deep\n0::/", 2},
               {"2:cpu:/two/absent", 2}};
  for (const auto& [groups, cores] : cases) {
    write(membership, groups);
    errno = 0;
    EXPECT_EQ(cpu_quota_cores(membership.c_str(), root.c_str()), cores) << groups;
    EXPECT_EQ(errno, 0) << "later error messages would begin with this error";
  }
}

TEST(Cores, AThreadIsKeptOnItsProcessorUntilSomebodyMovesIt) {
  const auto get_affinity = [] {
    cpu_set_t processors;
    sched_getaffinity(0, sizeof processors, &processors);
    return processors;
  };
  const cpu_set_t all_processors = get_affinity();
  if (CPU_COUNT(&all_processors) == 1) GTEST_SKIP() << "there is one processor";
  for (const bool is_moved : {false, true}) {
    cpu_set_t other_processors = all_processors;
    {
      const pinned_thread pin;
      const cpu_set_t pinned_processor = get_affinity();
      EXPECT_EQ(CPU_COUNT(&pinned_processor), 1);
      // The pinned processor is one of all, so the exclusive or leaves the others.
      CPU_XOR(&other_processors, &all_processors, &pinned_processor);
      // The end of the pin must not undo a change that was made during its life.
      if (is_moved) sched_setaffinity(0, sizeof other_processors, &other_processors);
    }
    const cpu_set_t final_affinity = get_affinity();
    EXPECT_TRUE(CPU_EQUAL(&final_affinity, is_moved ? &other_processors : &all_processors));
  }
  // The last round leaves this thread without one processor, which later tests would inherit.
  sched_setaffinity(0, sizeof all_processors, &all_processors);
}

}  // namespace
}  // namespace velt::platform
