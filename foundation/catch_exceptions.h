// Exceptions must not leave the library: many of its callers are written in C.
#pragma once

#include "foundation/message.h"

#include <exception>
#include <new>
#include <type_traits>

namespace velt {

// Returns work(), or fail() if there is not enough memory (std::bad_alloc). If `fail` takes an exception, it is called
// for every exception.
template <class Work, class Fail> auto catch_exceptions(Work&& work, Fail&& fail) -> decltype(work()) {
  constexpr bool takes_all = std::is_invocable_v<Fail, const std::exception&>;
  try {
    return work();
  } catch (const std::conditional_t<takes_all, std::exception, std::bad_alloc>& exception) {
    if constexpr (takes_all) return fail(exception);
    else return fail();
  }
}

// Returns work(). If there is not enough memory, logs an error and returns -1, or an empty value if the result is no
// number.
template <class Work> auto catch_exceptions(Work&& work) {
  using answer = decltype(work());
  return catch_exceptions(work, [] {
    if constexpr (std::is_arithmetic_v<answer> && !std::is_same_v<answer, bool>)
      return refuse("VELT: out of memory"), answer(-1);
    else return refuse("VELT: out of memory"), answer();
  });
}

}  // namespace velt
