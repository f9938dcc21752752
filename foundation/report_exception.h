// The exception handler of C functions. An exception that leaves a C function ends programs that are written in C. So
// each C function that can throw, or a shared function such as `with_locked_context` through which it works, has this
// handler, which costs no time unless an exception is thrown:
//
//     int VELTCopy(...) try {
//       ...
//     } catch (const std::exception& exception) { return report_exception(exception); }
//
// Don't catch `...`: the cancellation of a thread must go on. tests/library/exceptions.sh finds functions without a
// handler.
#pragma once

#include <exception>
#include <type_traits>

namespace velt {

// The result of a C function that has failed. Converts to -1 for numbers, and to a value-initialized result for other
// types and bool.
struct failure_result {
  template <class Result> operator Result() const {
    constexpr bool is_number = std::is_arithmetic_v<Result> && !std::is_same_v<Result, bool>;
    if constexpr (is_number) return static_cast<Result>(-1);
    else return Result();
  }
};

// Returns the text of an exception, which is valid as long as the exception. std::bad_alloc has no clear text, so
// returns `out_of_memory` for it.
const char* describe_exception(const std::exception& exception, const char* out_of_memory = "out of memory");

// Logs the text of an exception. C functions return the result, which tells their callers that they have failed.
[[gnu::cold]] failure_result report_exception(const std::exception& exception);

}  // namespace velt
