#include "platform/process_lock.h"

#include <pthread.h>

#include <mutex>

namespace velt::platform {
namespace {

constinit std::mutex shared;
constinit thread_local int holds = 0;

void take() {
  if (holds++ == 0) shared.lock();
}
void give_back() {
  if (--holds == 0) shared.unlock();
}

}  // namespace

// Two threads may both ask to take the lock before a fork: then it is taken twice.
process_lock::process_lock() {
  static constinit std::atomic<bool> waits_for_forks = false;
  if (!waits_for_forks.load(std::memory_order_acquire))
    waits_for_forks.store(pthread_atfork(take, give_back, give_back) == 0, std::memory_order_release);
  take();
}

process_lock::~process_lock() { give_back(); }

}  // namespace velt::platform
