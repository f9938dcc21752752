// The processor cores that this process may use.
#pragma once

#include <sched.h>

#include <array>

namespace velt::platform {

// Processors by number. Systems that know more than one cpu_set_t holds answer only with room for all: 8192 at most.
using processor_set = std::array<cpu_set_t, 8>;

// The processors that the process was given (not those that the calling thread was pinned to).
processor_set process_affinity();

// Keeps the calling thread on the processor where it is, for as long as this lives. Who moves the thread meanwhile has
// the last word.
class pinned_thread {
 public:
  pinned_thread();
  ~pinned_thread();
  pinned_thread(const pinned_thread&) = delete;
  pinned_thread& operator=(const pinned_thread&) = delete;

 private:
  processor_set before_, here_;
};

// How many cores the control groups have time for that `membership` lists, with their files below `root`: containers
// limit the time of all threads together, and stop them all when it is used up. Without a limit, more than there are.
unsigned cpu_quota_cores(const char* membership, const char* root);

// Physical cores among the processors, those that share one counted once, but no more than there is time for. 2 when
// the system does not tell.
unsigned physical_core_count();

}  // namespace velt::platform
