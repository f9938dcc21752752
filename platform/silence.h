// Suppresses messages on standard error.
#pragma once

namespace velt::platform {

// Suppresses messages of the calling thread on standard error until the end of the scope, if `is_enabled` is set.
class silence {
 public:
  explicit silence(bool is_enabled);
  ~silence();
  silence(const silence&) = delete;

 private:
  const bool was_silent_;
};

}  // namespace velt::platform
