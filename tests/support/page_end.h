// Memory that ends at a page boundary, followed by an inaccessible page. An access beyond the end terminates the
// process, even if its result would be masked out.
#pragma once

#include "foundation/view.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <new>
#include <span>

namespace velt::test {

template <class T> class PageEnd : public std::span<T> {
 public:
  explicit PageEnd(size_t count) : PageEnd(count, static_cast<size_t>(sysconf(_SC_PAGESIZE))) {}
  PageEnd(const PageEnd&) = delete;
  PageEnd& operator=(const PageEnd&) = delete;
  ~PageEnd() { munmap(memory_, size_); }

 private:
  PageEnd(size_t count, size_t page) : size_((count * sizeof(T) + page - 1) / page * page + page) {
    memory_ = mmap(nullptr, size_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    std::byte* const end = static_cast<std::byte*>(memory_) + size_ - page;
    if (memory_ == MAP_FAILED || mprotect(end, page, PROT_NONE)) throw std::bad_alloc();
    static_cast<std::span<T>&>(*this) = {reinterpret_cast<T*>(end) - count, count};
  }

  size_t size_;
  void* memory_;
};

// Moves an operand to such memory for the lifetime of this object.
class OperandAtPageEnd {
 public:
  explicit OperandAtPageEnd(view& v)
      : memory_(element_count(v) ? spanned_elements(v).value() * element_bytes(v.data_type) : 0) {
    std::copy_n(static_cast<const char*>(v.data), memory_.size(), memory_.data());
    v.data = memory_.data();
  }

 private:
  PageEnd<char> memory_;
};

}  // namespace velt::test
