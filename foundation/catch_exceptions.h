// Converts exceptions to return values. No exception may leave the library, since many callers are written in C.
#pragma once

#include "foundation/message.h"

#include <exception>
#include <new>
#include <type_traits>

namespace velt {

// Returns work(), or on_failure() if work() throws std::bad_alloc. If `on_failure` has an exception as its parameter,
// all exceptions are caught and passed to it.
template <class Work, class Fail> auto catch_exceptions(Work&& work, Fail&& on_failure) -> decltype(work()) {
  constexpr bool handles_all_exceptions = std::is_invocable_v<Fail, const std::exception&>;
  try {
    return work();
  } catch (const std::conditional_t<handles_all_exceptions, std::exception, std::bad_alloc>& exception) {
    if constexpr (handles_all_exceptions) return on_failure(exception);
    else return on_failure();
  }
}

// Returns work(). If there is not enough memory, logs an error and returns -1 for numbers, or a value-initialized
// result for other types and bool.
template <class Work> auto catch_exceptions(Work&& work) {
  using result_type = decltype(work());
  constexpr bool is_number = std::is_arithmetic_v<result_type> && !std::is_same_v<result_type, bool>;
  return catch_exceptions(work, [] {
    report_failure("VELT: out of memory");
    if constexpr (is_number) return result_type(-1);
    else return result_type();
  });
}

}  // namespace velt
