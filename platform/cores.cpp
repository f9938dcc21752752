#include "platform/cores.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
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
    return small_file(size < static_cast<int>(sizeof path) ? path : "");
  };
  long quota = 0, period = 0;
  if (is_cgroup_v1)
    quota = std::atol(read_group_file("cpu.cfs_quota_us").text),
    period = std::atol(read_group_file("cpu.cfs_period_us").text);
  else
    // Without a quota, the file contains "max 100000", and `quota` stays 0.
    std::sscanf(read_group_file("cpu.max").text, "%ld %ld", &quota, &period);
  return quota > 0 && period > 0 ? static_cast<unsigned>(std::clamp(quota / period, 1l, long{INT_MAX})) : UINT_MAX;
}

std::string_view split_off_until(std::string_view& text, char end) {
  const std::string_view part = text.substr(0, text.find(end));
  text.remove_prefix(std::min(text.size(), part.size() + 1));
  return part;
}

}  // namespace

// Returns the smallest quota of the process's control group and all groups above it. In a container, the group's files
// may be in the root directory although its path is longer, so the path may lead to missing files. These count as no
// quota.
unsigned cpu_quota_cores(const char* cgroup_list_path, const char* cgroup_root) {
  unsigned min_cores = UINT_MAX;
  const small_file cgroup_list(cgroup_list_path);
  for (std::string_view remaining_lines = cgroup_list.text;
       !remaining_lines.empty();) {  // a line such as "4:cpu,cpuacct:/container"
    std::string_view group_path = split_off_until(remaining_lines, '\n');
    split_off_until(group_path, ':');
    std::string_view controllers = split_off_until(group_path, ':');
    const bool is_cgroup_v1 = !controllers.empty();
    bool limits_cpu_time = !is_cgroup_v1;
    while (!controllers.empty()) limits_cpu_time |= split_off_until(controllers, ',') == "cpu";
    while (limits_cpu_time) {
      min_cores = std::min(min_cores, read_group_quota_cores(cgroup_root, group_path, is_cgroup_v1));
      if (group_path.empty()) break;
      group_path = group_path.substr(0, std::min(group_path.rfind('/'), group_path.size() - 1));
    }
  }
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
  const processor_set processors = process_affinity();
  processor_set cores{};                               // the lowest-numbered logical processor of each core
  for (int i = 0; i < static_cast<int>(8 * sizeof processors); ++i)
    if (CPU_ISSET_S(i, sizeof processors, processors.data()))
      CPU_SET_S(first_processor_of_core(i), sizeof cores, cores.data());
  const int core_count = CPU_COUNT_S(sizeof cores, cores.data());
  return std::min(core_count ? static_cast<unsigned>(core_count) : 2,
                  cpu_quota_cores("/proc/self/cgroup", "/sys/fs/cgroup"));
}

}  // namespace velt::platform
