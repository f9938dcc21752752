#pragma once

#include "graph/ir/builder.h"

namespace velt {

// Sets the parameters of a serialized operation. Not inlined, because the compiler would warn that large parameters
// overrun the inline storage of `parameters`.
template <class Params>
[[gnu::noinline]] void set_params_without_inlining(IR::gen::Operation& call, const Params& params) {
  call.set_parameters(params);
}

}  // namespace velt
