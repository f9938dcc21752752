#include "platform/process_lock.h"

#include <unistd.h>

namespace velt::platform {
namespace {

// The process that holds the lock, or 0. In a forked child, the value can be the parent's id, which means that the lock
// is free.
constinit std::atomic<pid_t> owner_process = 0;
constinit thread_local int lock_depth = 0;

}  // namespace

process_lock::process_lock() {
  ++lock_depth;
  if (lock_depth > 1) return;
  const pid_t this_process = getpid();
  while (owner_process.exchange(this_process, std::memory_order_acquire) == this_process) usleep(20);
}

process_lock::~process_lock() {
  --lock_depth;
  if (lock_depth == 0) owner_process.store(0, std::memory_order_release);
}

}  // namespace velt::platform
