// A lock for the little that the whole process shares.
#pragma once

namespace velt::platform {

// Held for a moment, by one thread at a time, and by none while the process forks: the child would wait for ever.
class process_lock {
 public:
  process_lock();
  ~process_lock();
  process_lock(const process_lock&) = delete;
};

}  // namespace velt::platform
