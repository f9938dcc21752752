#pragma once

#include "graph/ir/builder.h"

namespace velt {

// Adds the parameters of an operation. Not inlined, because the compiler would warn that a record that exceeds the
// inline storage of `parameters` overruns it.
template <class Record> [[gnu::noinline]] void set_large_record(IR::gen::Operation& call, const Record& params) {
  call.set_parameters(params);
}

}  // namespace velt
