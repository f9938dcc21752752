// What a thread works in, and the pieces in which it does.
#pragma once

#include <cstddef>

namespace velt {

constexpr size_t round_up(size_t x, size_t unit) { return (x + unit - 1) / unit * unit; }
constexpr size_t pieces_of(size_t n, size_t piece) { return n <= piece ? 1 : (n + piece - 1) / piece; }   // n > 0

// The calling thread's memory for a T, made at first use and kept; what it held may be lost when the thread asks
// for another type. Nothing that uses it may start a parallel loop, whose other work could need it. Throws
// std::bad_alloc.
void* thread_memory(size_t bytes);
template <class T> T& thread_memory() { return *static_cast<T*>(thread_memory(sizeof(T))); }

}  // namespace velt
