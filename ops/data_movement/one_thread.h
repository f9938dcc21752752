// How graphs that are compiled for one thread say so where a record has no room for it: a byte follows the record.
#pragma once

#include "graph/compiler/operation.h"
#include "graph/runtime/op_call.h"

namespace velt {

template <class Record>
void set_marked_record(IR::gen::Operation& call, const graph_compiler::Operation& op, const Record& record) {
  call.set_parameters(record);
  if (graph_compiler::is_single_threaded(op)) call.parameters.push_back(std::byte{1});
}
template <class Record> bool is_marked_for_one_thread(const OpCall& call) {
  return call.op.param_size > sizeof(Record);
}

}  // namespace velt
