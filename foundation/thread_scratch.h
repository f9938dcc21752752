// Thread-local scratch buffers, and divisions that round up.
#pragma once

#include <cstddef>

namespace velt {

constexpr size_t round_up(size_t x, size_t multiple) { return (x + multiple - 1) / multiple * multiple; }
// Returns n / divisor, rounded up, for n > 0.
constexpr size_t ceil_div(size_t n, size_t divisor) { return n <= divisor ? 1 : (n + divisor - 1) / divisor; }

// Returns the calling thread's scratch buffer: at least `bytes` bytes, uninitialized, aligned to 4096 bytes. All calls
// on a thread return the same buffer. So a function that uses the buffer must not call another one that does, and must
// not start a parallel loop, whose tasks may use the buffer. Throws std::bad_alloc.
void* thread_scratch(size_t bytes);
// Returns the scratch buffer as a T, without constructing the T.
template <class T> T& thread_scratch() { return *static_cast<T*>(thread_scratch(sizeof(T))); }

}  // namespace velt
