#include "platform/process_lock.h"

#include <unistd.h>

namespace velt::platform {
namespace {

// The process whose thread holds the lock, or 0. A forked child treats the lock as free if its parent holds it.
constinit std::atomic<pid_t> owner_process = 0;
constinit thread_local int lock_depth = 0;

}  // namespace

process_lock::process_lock() {
  if (lock_depth++ != 0) return;
  for (const pid_t own = getpid(); owner_process.exchange(own, std::memory_order_acquire) == own;) usleep(20);
}

process_lock::~process_lock() {
  if (--lock_depth == 0) owner_process.store(0, std::memory_order_release);
}

}  // namespace velt::platform
