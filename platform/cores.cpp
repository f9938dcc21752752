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

// What a small file says; nothing without one. No memory is taken: whoever asks for cores may have none.
struct small_file {
  char text[4096] = {};
  explicit small_file(const char* path) {
    const int file = open(path, O_RDONLY | O_CLOEXEC);
    if (file < 0) return;
    if (read(file, text, sizeof text - 1) < 0) text[0] = 0;
    close(file);
  }
};

// The first of the processors that share a core with this one.
int first_sibling(int processor) {
  char path[80];
  std::snprintf(path, sizeof path, "/sys/devices/system/cpu/cpu%d/topology/thread_siblings_list", processor);
  const small_file siblings(path);
  return siblings.text[0] ? std::atoi(siblings.text) : processor;
}

// No processors when the system does not tell.
processor_set affinity_of(pid_t thread) {
  processor_set processors{};
  if (sched_getaffinity(thread, sizeof processors, processors.data()) != 0) processors = {};
  return processors;
}

// How many cores one control group has time for. Its files tell microseconds per period, in two generations of names.
unsigned cores_of_group(const char* root, std::string_view group, bool first_generation) {
  const auto file = [&](const char* name) {
    char path[4096];
    const int size = std::snprintf(path, sizeof path, "%s%s%.*s/%s", root, first_generation ? "/cpu" : "",
                                   static_cast<int>(group.size()), group.data(), name);
    return small_file(size < static_cast<int>(sizeof path) ? path : "");
  };
  long time = 0, period = 0;
  if (first_generation)
    time = std::atol(file("cpu.cfs_quota_us").text), period = std::atol(file("cpu.cfs_period_us").text);
  else
    std::sscanf(file("cpu.max").text, "%ld %ld", &time, &period);          // or "max 100000"
  return time > 0 && period > 0 ? static_cast<unsigned>(std::clamp(time / period, 1l, long{INT_MAX})) : UINT_MAX;
}

std::string_view take_until(std::string_view& text, char end) {
  const std::string_view part = text.substr(0, text.find(end));
  text.remove_prefix(std::min(text.size(), part.size() + 1));
  return part;
}

}  // namespace

// A container may see its own group as the root, but read the path that it has outside: what isn't there has no limit.
unsigned cpu_quota_cores(const char* membership, const char* root) {
  unsigned least = UINT_MAX;
  const small_file groups(membership);
  for (std::string_view lines = groups.text; !lines.empty();) {            // such as 4:cpu,cpuacct:/container
    std::string_view group = take_until(lines, '\n');
    take_until(group, ':');
    std::string_view controllers = take_until(group, ':');
    const bool first_generation = !controllers.empty();
    bool is_for_time = !first_generation;
    while (!controllers.empty()) is_for_time |= take_until(controllers, ',') == "cpu";
    while (is_for_time) {
      least = std::min(least, cores_of_group(root, group, first_generation));
      if (group.empty()) break;
      group = group.substr(0, std::min(group.rfind('/'), group.size() - 1));
    }
  }
  return least;
}

processor_set process_affinity() { return affinity_of(getpid()); }

pinned_thread::pinned_thread() : before_(affinity_of(0)), here_{} {
  CPU_SET_S(sched_getcpu(), sizeof here_, here_.data());
  sched_setaffinity(0, sizeof here_, here_.data());
}

pinned_thread::~pinned_thread() {
  const processor_set now = affinity_of(0);
  if (CPU_EQUAL_S(sizeof now, now.data(), here_.data())) sched_setaffinity(0, sizeof before_, before_.data());
}

unsigned physical_core_count() {
  const processor_set processors = process_affinity();
  processor_set cores{};                               // each as its first processor
  for (int i = 0; i < static_cast<int>(8 * sizeof processors); ++i)
    if (CPU_ISSET_S(i, sizeof processors, processors.data())) CPU_SET_S(first_sibling(i), sizeof cores, cores.data());
  const int count = CPU_COUNT_S(sizeof cores, cores.data());
  return std::min(count ? static_cast<unsigned>(count) : 2, cpu_quota_cores("/proc/self/cgroup", "/sys/fs/cgroup"));
}

}  // namespace velt::platform
