#include "platform/process_lock.h"

#include <pthread.h>

#include <atomic>
#include <mutex>

namespace velt::platform {
namespace {

std::mutex shared;
std::atomic<bool> waits_for_forks = false;

}  // namespace

process_lock::process_lock() {
  if (!waits_for_forks.load(std::memory_order_relaxed) && !waits_for_forks.exchange(true))
    pthread_atfork([] { shared.lock(); }, [] { shared.unlock(); }, [] { shared.unlock(); });
  shared.lock();
}

process_lock::~process_lock() { shared.unlock(); }

}  // namespace velt::platform
