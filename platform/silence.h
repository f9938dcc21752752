// Keeps messages from standard error.
#pragma once

namespace velt::platform {

// As long as an object with `is_wanted` exists, messages of this thread aren't written to standard error.
class silence {
 public:
  explicit silence(bool is_wanted);
  ~silence();
  silence(const silence&) = delete;

 private:
  const bool was_silent_;
};

}  // namespace velt::platform
