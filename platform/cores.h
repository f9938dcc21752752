// The processor cores that this process may use.
#pragma once

#include <sched.h>

namespace velt::platform {

// The processors that the process was given (not those that the calling thread was pinned to).
cpu_set_t process_affinity();

// How many cores the control groups have time for that `membership` lists, with their files below `root`: containers
// limit the time of all threads together, and stop them all when it is used up. Without a limit, more than there are.
unsigned cores_of_time(const char* membership, const char* root);

// Physical cores among the processors, those that share one counted once, but no more than there is time for. 2 when
// the system does not tell.
unsigned physical_core_count();

}  // namespace velt::platform
