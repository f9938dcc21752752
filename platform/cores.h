// Finds the processor cores that this process may use.
#pragma once

#include <sched.h>

#include <array>

namespace velt::platform {

// A set of logical processors. A cpu_set_t has only 1024, and Linux rejects sets that are smaller than the system's
// number of processors. This set has 8192.
using processor_set = std::array<cpu_set_t, 8>;

// Returns the logical processors that the process may use, even if the calling thread is pinned to some of them.
processor_set process_affinity();

// Pins the calling thread to its current processor until the end of the scope. Then the previous affinity is restored,
// unless it was changed in the meantime.
class pinned_thread {
 public:
  pinned_thread();
  ~pinned_thread();
  pinned_thread(const pinned_thread&) = delete;
  pinned_thread& operator=(const pinned_thread&) = delete;

 private:
  processor_set old_affinity_, pinned_affinity_;
};

// Returns the CPU quota of this process in cores, or UINT_MAX if there is none. Containers limit the CPU time of all
// threads together, and stop all threads when it is used up. `cgroup_list_path` is a file that lists the process's
// control groups, and `cgroup_root` the directory with the files of all groups.
unsigned cpu_quota_cores(const char* cgroup_list_path, const char* cgroup_root);

// Returns the number of physical cores that the process may use, but not more than the CPU quota. Logical processors on
// the same core count as one. Returns at most 2 if the affinity can't be read.
unsigned physical_core_count();

}  // namespace velt::platform
