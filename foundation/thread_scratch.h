// What a thread works in, and the pieces in which it does.
#pragma once

#include <cstddef>

namespace velt {

constexpr size_t round_up(size_t x, size_t unit) { return (x + unit - 1) / unit * unit; }
constexpr size_t ceil_div(size_t n, size_t piece) { return n <= piece ? 1 : (n + piece - 1) / piece; }   // n > 0

// The calling thread's memory: `bytes` of it at least, aligned to 4096, holding anything. It is kept, and everybody on
// the thread gets the same. So whoever uses it calls nothing that asks for it too, and starts no parallel loop, whose
// work might. Throws std::bad_alloc.
void* thread_scratch(size_t bytes);
// The same as a T, which is never constructed.
template <class T> T& thread_scratch() { return *static_cast<T*>(thread_scratch(sizeof(T))); }

}  // namespace velt
