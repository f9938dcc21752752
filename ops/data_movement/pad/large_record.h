#pragma once

#include "graph/ir/builder.h"

namespace velt {

// Out of line: the compiler believes that a record which is larger than the short form of the parameters overruns it.
template <class Record> [[gnu::noinline]] void set_large_record(IR::gen::Operation& call, const Record& record) {
  call.set_parameters(record);
}

}  // namespace velt
