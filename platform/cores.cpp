#include "platform/cores.h"

#include <unistd.h>

#include <fstream>
#include <set>
#include <string>

namespace velt::platform {

cpu_set_t process_affinity() {
  cpu_set_t processors;
  if (sched_getaffinity(getpid(), sizeof processors, &processors) != 0) CPU_ZERO(&processors);
  return processors;
}

unsigned physical_core_count() {
  const cpu_set_t processors = process_affinity();
  std::set<std::string> cores;                         // a core is known by the list of its processors
  for (int i = 0; i < CPU_SETSIZE; ++i) {
    if (!CPU_ISSET(i, &processors)) continue;
    const std::string name = "cpu" + std::to_string(i);
    std::string siblings;
    std::ifstream("/sys/devices/system/cpu/" + name + "/topology/thread_siblings_list") >> siblings;
    cores.insert(siblings.empty() ? name : siblings);
  }
  return cores.empty() ? 2 : static_cast<unsigned>(cores.size());
}

}  // namespace velt::platform
