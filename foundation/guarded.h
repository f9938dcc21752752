// Exceptions must not leave the library: many of its callers are written in C.
#pragma once

#include <new>

namespace velt {

// What `work` answers, or what `fail` does when there is no memory for it.
template <class Work, class Fail> auto guarded(Work&& work, Fail&& fail) -> decltype(work()) {
  try {
    return work();
  } catch (const std::bad_alloc&) {
    return fail();
  }
}

}  // namespace velt
