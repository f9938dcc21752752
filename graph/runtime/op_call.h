// What an executor and a shape routine receive. Both answer 0 for success; anything else stops the execution,
// with a message through `log_graph_message` where the reason is worth one.
#pragma once

#include "graph/ir/access.h"
#include "graph/runtime/task_runner.h"

#include <cstddef>
#include <optional>
#include <span>

namespace velt {

struct OpCall {
  const GraphInternal& context;
  const IR::SerializedOperationV3& op;
  task_runner& runner;
  std::span<std::byte> scratch;

  const IR::SerializedTensor& output(size_t i = 0) const { return get_op_tensor(context, op, i); }
  const IR::SerializedTensor& input(size_t i = 0) const { return get_op_tensor(context, op, op.output_count + i); }
  size_t output_count() const { return op.output_count; }
  size_t input_count() const { return op.input_count; }
  int fail(uint32_t level, const char* text) const { return log_graph_message(context, level, text, &op), -1; }
};

// The parameter record of an operation. `verify_image` has compared its size with the kernel's row.
template <class Record> const Record& op_params(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  assert(op.param_size >= sizeof(Record));
  return *reinterpret_cast<const Record*>(get_op_params(context, op));
}
template <class Record> const Record& op_params(const OpCall& call) { return op_params<Record>(call.context, call.op); }

// Writes the current sizes of one output. Strides follow when it goes out of scope.
class OutputSizes {
 public:
  OutputSizes(GraphInternal& context, const IR::SerializedTensor& tensor);
  ~OutputSizes();
  OutputSizes(const OutputSizes&) = delete;
  size_t rank() const { return tensor_.rank; }
  int64_t operator[](size_t k) const;
  bool set(size_t k, int64_t size);      // writes where the declared size is dynamic; false: k is outside the rank
  bool force(size_t k, int64_t size);    // writes always

 private:
  GraphInternal& context_;
  const IR::SerializedTensor& tensor_;
};

struct ShapeCall {
  GraphInternal& context;
  const IR::SerializedOperationV3& op;
  int target;
  bool executing;      // data of inputs is final: what cannot be deduced now is a failure
  bool bounding;       // deduce upper bounds

  const IR::SerializedTensor& output(size_t i = 0) const { return get_op_tensor(context, op, i); }
  const IR::SerializedTensor& input(size_t i = 0) const { return get_op_tensor(context, op, op.output_count + i); }
  OutputSizes sizes(size_t i = 0) const { return {context, output(i)}; }
  // The first n integers of an input that shape deduction can read (any integer type); nothing when it holds
  // fewer or has no data yet.
  bool ints(size_t input, std::span<int64_t> values) const;
  int fail(uint32_t level, const char* text) const { return log_graph_message(context, level, text, &op), -1; }
};
template <class Record> const Record& op_params(const ShapeCall& call) { return op_params<Record>(call.context, call.op); }

}  // namespace velt
