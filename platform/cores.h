// The processor cores that this process may use.
#pragma once

#include <sched.h>

#include <array>

namespace velt::platform {

// A set of logical processors by number. Systems with more than a cpu_set_t can hold only fill in sets with room for
// all of them: this one has room for 8192.
using processor_set = std::array<cpu_set_t, 8>;

// Returns the processors that the process may use, even if the calling thread is pinned to some of them.
processor_set process_affinity();

// Pins the calling thread to its current processor as long as the object exists. If somebody moves the thread
// meanwhile, it stays where it was moved.
class pinned_thread {
 public:
  pinned_thread();
  ~pinned_thread();
  pinned_thread(const pinned_thread&) = delete;
  pinned_thread& operator=(const pinned_thread&) = delete;

 private:
  processor_set old_affinity_, pinned_affinity_;
};

// Returns how many cores the CPU quota of the process amounts to. Containers limit the CPU time of all threads
// together, and stop them when it is used up. `membership` is the file that lists the control groups, whose own files
// are below `root`. Without a quota, the result is larger than any number of cores.
unsigned cpu_quota_cores(const char* membership, const char* root);

// Returns the number of physical cores that the process may use, limited by the CPU quota. Logical processors that
// share a core count once. Returns 2 if the system doesn't tell.
unsigned physical_core_count();

}  // namespace velt::platform
