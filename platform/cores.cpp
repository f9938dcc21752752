#include "platform/cores.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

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

}  // namespace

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
  return count ? static_cast<unsigned>(count) : 2;
}

}  // namespace velt::platform
