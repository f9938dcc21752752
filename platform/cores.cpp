#include "platform/cores.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <fstream>

namespace velt::platform {
namespace {

// The first of the processors that share a core with this one.
int first_sibling(int processor) {
  char path[80], list[16] = {};
  std::snprintf(path, sizeof path, "/sys/devices/system/cpu/cpu%d/topology/thread_siblings_list", processor);
  const int file = open(path, O_RDONLY | O_CLOEXEC);
  if (file < 0) return processor;
  const bool is_known = read(file, list, sizeof list - 1) > 0;
  close(file);
  return is_known ? std::atoi(list) : processor;
}

// How many cores one control group has time for. Its files tell microseconds per period, in two generations of names.
unsigned cores_of_group(const std::string& folder, bool first_generation) {
  long time = 0, period = 0;
  if (first_generation) {
    std::ifstream(folder + "/cpu.cfs_quota_us") >> time;
    std::ifstream(folder + "/cpu.cfs_period_us") >> period;
  } else {
    std::ifstream(folder + "/cpu.max") >> time >> period;          // or "max 100000"
  }
  return time > 0 && period > 0 ? static_cast<unsigned>(std::clamp(time / period, 1l, long{INT_MAX})) : UINT_MAX;
}

}  // namespace

// A container may see its own group as the root, but read the path that it has outside: what isn't there has no limit.
unsigned cores_of_time(const std::string& membership, const std::string& root) {
  unsigned least = UINT_MAX;
  std::ifstream groups(membership);                                // lines such as 4:cpu,cpuacct:/container
  for (std::string id, controllers, path;
       std::getline(groups, id, ':') && std::getline(groups, controllers, ':') && std::getline(groups, path);) {
    const bool first_generation = !controllers.empty();
    if (first_generation && ("," + controllers + ",").find(",cpu,") == std::string::npos) continue;
    const std::string top = root + (first_generation ? "/cpu" : "");
    for (;; path.resize(path.rfind('/'))) {
      least = std::min(least, cores_of_group(top + path, first_generation));
      if (path.find('/') == std::string::npos) break;
    }
  }
  return least;
}

cpu_set_t process_affinity() {
  cpu_set_t processors;
  if (sched_getaffinity(getpid(), sizeof processors, &processors) != 0) CPU_ZERO(&processors);
  return processors;
}

unsigned physical_core_count() {
  const cpu_set_t processors = process_affinity();
  cpu_set_t cores;                                     // each as its first processor
  CPU_ZERO(&cores);
  for (int i = 0; i < CPU_SETSIZE; ++i)
    if (CPU_ISSET(i, &processors)) CPU_SET(first_sibling(i), &cores);
  const int count = CPU_COUNT(&cores);
  return std::min(count ? static_cast<unsigned>(count) : 2, cores_of_time("/proc/self/cgroup", "/sys/fs/cgroup"));
}

}  // namespace velt::platform
