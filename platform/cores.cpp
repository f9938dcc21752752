#include "platform/cores.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <string_view>

namespace velt::platform {
namespace {

// The text of a small file, such as those in /proc, or an empty text if the file can't be read. The text isn't on the
// heap, so that the number of cores can be read even if memory is exhausted.
struct small_file {
  char text[4096] = {};
  explicit small_file(const char* path) {
    const int file = open(path, O_RDONLY | O_CLOEXEC);
    if (file < 0) return;
    if (read(file, text, sizeof text - 1) < 0) text[0] = 0;
    close(file);
  }
};

// Returns the lowest-numbered logical processor on the same core as this one.
int first_processor_of_core(int processor) {
  char path[80];
  std::snprintf(path, sizeof path, "/sys/devices/system/cpu/cpu%d/topology/thread_siblings_list", processor);
  const small_file siblings(path);
  return siblings.text[0] ? std::atoi(siblings.text) : processor;
}

// Returns the logical processors on which a thread may run, or an empty set if the system call fails.
processor_set get_affinity(pid_t thread) {
  processor_set processors{};
  if (sched_getaffinity(thread, sizeof processors, processors.data()) != 0) processors = {};
  return processors;
}

// Returns the CPU quota of a control group in cores: its CPU time per period, divided by the length of the period, and
// rounded down to 1 or more. Returns UINT_MAX if there is no quota. Version 1 of control groups has two files for these
// values, version 2 only one.
unsigned read_group_quota_cores(const char* root, std::string_view group_path, bool is_cgroup_v1) {
  const auto read_group_file = [&](const char* name) {
    char path[4096];
    const int size = std::snprintf(path, sizeof path, "%s%s%.*s/%s", root, is_cgroup_v1 ? "/cpu" : "",
                                   static_cast<int>(group_path.size()), group_path.data(), name);
    const bool is_truncated = size >= static_cast<int>(sizeof path);
    return small_file(is_truncated ? "" : path);
  };
  long cpu_time = 0, period = 0;
  if (is_cgroup_v1) {
    cpu_time = std::atol(read_group_file("cpu.cfs_quota_us").text);
    period = std::atol(read_group_file("cpu.cfs_period_us").text);
  } else {
    // Without a quota, the file contains "max 100000", and both values stay 0.
    std::sscanf(read_group_file("cpu.max").text, "%ld %ld", &cpu_time, &period);
  }
  if (cpu_time <= 0 || period <= 0) return UINT_MAX;
  return static_cast<unsigned>(std::clamp(cpu_time / period, 1l, long{INT_MAX}));
}

// Returns the smallest CPU quota of a control group and all groups above it.
unsigned read_smallest_quota_cores(const char* root, std::string_view group_path, bool is_cgroup_v1) {
  unsigned min_cores = read_group_quota_cores(root, group_path, is_cgroup_v1);
  while (!group_path.empty()) {
    // Remove the last component: "/a/b" becomes "/a", and then "". A path without a slash loses its last character.
    group_path = group_path.substr(0, std::min(group_path.rfind('/'), group_path.size() - 1));
    min_cores = std::min(min_cores, read_group_quota_cores(root, group_path, is_cgroup_v1));
  }
  return min_cores;
}

// Removes the text until the next character `end` from `text`, together with this character. Returns the removed text
// without the character. If there is none, removes and returns the whole text.
std::string_view split_off_until(std::string_view& text, char end) {
  const std::string_view part = text.substr(0, text.find(end));
  text.remove_prefix(std::min(text.size(), part.size() + 1));
  return part;
}

// Whether a list such as "cpu,cpuacct" contains "cpu".
bool contains_cpu_controller(std::string_view controllers) {
  while (!controllers.empty())
    if (split_off_until(controllers, ',') == "cpu") return true;
  return false;
}

}  // namespace

// Returns the smallest quota of the process's control group and all groups above it. In a container, the group's files
// may be in the root directory although its path is longer, so the path may lead to missing files. These count as no
// quota.
unsigned cpu_quota_cores(const char* cgroup_list_path, const char* cgroup_root) {
  // Missing files set errno. Error messages begin with errno, so a later one would report it.
  const int previous_errno = errno;
  unsigned min_cores = UINT_MAX;
  const small_file cgroup_list(cgroup_list_path);
  std::string_view remaining_lines = cgroup_list.text;
  while (!remaining_lines.empty()) {
    // A line consists of a number, controllers and a path, such as "4:cpu,cpuacct:/container". Control groups of
    // version 2 have no controllers, and limit the CPU time in any case.
    std::string_view line = split_off_until(remaining_lines, '\n');
    split_off_until(line, ':');
    const std::string_view controllers = split_off_until(line, ':');
    const std::string_view group_path = line;
    const bool is_cgroup_v1 = !controllers.empty();
    if (is_cgroup_v1 && !contains_cpu_controller(controllers)) continue;
    min_cores = std::min(min_cores, read_smallest_quota_cores(cgroup_root, group_path, is_cgroup_v1));
  }
  errno = previous_errno;
  return min_cores;
}

processor_set process_affinity() { return get_affinity(getpid()); }

pinned_thread::pinned_thread() : old_affinity_(get_affinity(0)), pinned_affinity_{} {
  CPU_SET_S(sched_getcpu(), sizeof pinned_affinity_, pinned_affinity_.data());
  sched_setaffinity(0, sizeof pinned_affinity_, pinned_affinity_.data());
}

pinned_thread::~pinned_thread() {
  const processor_set current_affinity = get_affinity(0);
  if (CPU_EQUAL_S(sizeof current_affinity, current_affinity.data(), pinned_affinity_.data()))
    sched_setaffinity(0, sizeof old_affinity_, old_affinity_.data());
}

unsigned physical_core_count() {
  constexpr int max_processors = 8 * sizeof(processor_set);
  constexpr unsigned default_core_count = 2;           // if the affinity can't be read
  const processor_set processors = process_affinity();
  processor_set cores{};                               // the lowest-numbered logical processor of each core
  for (int i = 0; i < max_processors; ++i)
    if (CPU_ISSET_S(i, sizeof processors, processors.data()))
      CPU_SET_S(first_processor_of_core(i), sizeof cores, cores.data());
  const auto core_count = static_cast<unsigned>(CPU_COUNT_S(sizeof cores, cores.data()));
  const unsigned quota = cpu_quota_cores("/proc/self/cgroup", "/sys/fs/cgroup");
  return std::min(core_count ? core_count : default_core_count, quota);
}

}  // namespace velt::platform
