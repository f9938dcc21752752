#pragma once

#include "graph/ir/builder.h"

namespace velt {

// Not inlined: the compiler would warn that a record larger than the inline storage of `parameters` overruns it.
template <class Record> [[gnu::noinline]] void set_large_record(IR::gen::Operation& call, const Record& record) {
  call.set_parameters(record);
}

}  // namespace velt
