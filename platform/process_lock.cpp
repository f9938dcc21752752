#include "platform/process_lock.h"

#include <unistd.h>

namespace velt::platform {
namespace {

// The process whose thread holds the lock. To a child, that of its parent is as good as none.
constinit std::atomic<pid_t> holder = 0;
constinit thread_local int holds = 0;

}  // namespace

process_lock::process_lock() {
  if (holds++ != 0) return;
  for (const pid_t own = getpid(); holder.exchange(own, std::memory_order_acquire) == own;) usleep(20);
}

process_lock::~process_lock() {
  if (--holds == 0) holder.store(0, std::memory_order_release);
}

}  // namespace velt::platform
