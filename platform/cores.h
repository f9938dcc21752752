// The processor cores that this process may use.
#pragma once

#include <sched.h>

namespace velt::platform {

// The processors that the process was given (not those that the calling thread was pinned to).
cpu_set_t process_affinity();

// Physical cores among them: processors that share one count once. 2 when the system does not tell.
unsigned physical_core_count();

}  // namespace velt::platform
