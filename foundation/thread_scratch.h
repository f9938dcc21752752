// Scratch buffers of threads, and the division into chunks.
#pragma once

#include <cstddef>

namespace velt {

constexpr size_t round_up(size_t x, size_t unit) { return (x + unit - 1) / unit * unit; }
constexpr size_t ceil_div(size_t n, size_t piece) { return n <= piece ? 1 : (n + piece - 1) / piece; }   // n > 0

// Returns the scratch buffer of the calling thread: at least `bytes` bytes, uninitialized, aligned to 4096 bytes. The
// buffer is kept, and every call on the thread returns the same one. So functions that use it must not call others that
// use it, nor start a parallel loop, whose tasks might use it. Throws std::bad_alloc.
void* thread_scratch(size_t bytes);
// Returns the scratch buffer as a T, which is never constructed.
template <class T> T& thread_scratch() { return *static_cast<T*>(thread_scratch(sizeof(T))); }

}  // namespace velt
