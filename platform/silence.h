// Messages without standard error.
#pragma once

namespace velt::platform {

// While one lives that is wanted, messages of this thread don't go to standard error.
class silence {
 public:
  explicit silence(bool is_wanted);
  ~silence();
  silence(const silence&) = delete;

 private:
  const bool before_;
};

}  // namespace velt::platform
