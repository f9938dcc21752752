// Graphs that are compiled for one thread say so in the parameters of each operation. If a struct of parameters has no
// field for it, an additional byte follows it. The value of that byte isn't read, so that nothing else can follow the
// struct.
#pragma once

#include "graph/compiler/operation.h"
#include "graph/runtime/op_call.h"

namespace velt {

template <class Params>
void set_kernel_params(IR::gen::Operation& call, const graph_compiler::Operation& op, const Params& params) {
  call.set_parameters(params);
  if (has_single_thread_option(op)) call.parameters.push_back(std::byte{1});
}
template <class Params> bool is_single_threaded(const OpCall& call) { return call.op.param_size > sizeof(Params); }

}  // namespace velt
