#include "graph/ir/control_flow.h"
#include "graph/runtime/shapes.h"
#include "graph/runtime/workspace.h"
#include "ops/control/control_exec.h"

#include <algorithm>
#include <array>
#include <memory_resource>
#include <vector>

namespace velt {
namespace {

// The larger sizes win, and a failure of both blocks is one. When one alone fails, it may never run: ahead of the
// execution the shapes are not final then.
int join(int a, int b, bool executing) {
  if (a < 0 && b < 0) return -1;
  return a < 0 || b < 0 ? std::max({a, b, executing ? 0 : 1}) : std::max(a, b);
}

}  // namespace

// Variables and results of the body begin with the shapes of the initial values.
int deduce_while_shapes(const ShapeCall& call) {
  const while_params& loop = op_params<while_params>(call);
  for (uint32_t i = 0; i < 2 * loop.variables; ++i)
    propagate_dynamic_sizes(call.context, call.input(i % loop.variables), call.output(i));
  const int condition = rededuce_subgraph_shapes(call.context, loop.cond_block, call.executing, call.bounding);
  const int body = rededuce_subgraph_shapes(call.context, loop.body_block, call.executing, call.bounding);
  return join(condition, body, call.executing);
}

int deduce_cond_shapes(const ShapeCall& call) {
  const cond_params& record = op_params<cond_params>(call);
  const int then_branch = rededuce_subgraph_shapes(call.context, record.then_branch, call.executing, call.bounding);
  const int else_branch = rededuce_subgraph_shapes(call.context, record.else_branch, call.executing, call.bounding);
  return join(then_branch, else_branch, call.executing);
}

// The called function deduces the shapes of its outputs in its own context.
int deduce_call_shapes(const ShapeCall& call) {
  const Callee callee = find_callee(call.context, call.op);
  if (!callee.function) return -1;
  const size_t outputs = callee.function->output_count, count = outputs + callee.function->input_count;
  for (size_t i = outputs; i < count; ++i)
    if (has_unknown_size(call.context, get_op_tensor(call.context, call.op, i))) return call.executing ? -1 : 2;

  std::array<std::byte, 1024> room;
  std::pmr::monotonic_buffer_resource memory(room.data(), room.size());
  std::pmr::vector<std::array<uint64_t, max_rank>> sizes(count, &memory);
  std::pmr::vector<velt_graph_shape_t> shapes(count, &memory);
  for (size_t i = 0; i < count; ++i) {
    const IR::SerializedTensor& operand = get_op_tensor(call.context, call.op, i);
    std::copy_n(get_tensor_sizes(call.context, operand), operand.rank, sizes[i].begin());
    shapes[i] = {operand.rank, sizes[i].data()};
  }
  if (set_dynamic_shapes(*callee.context, *callee.function, shapes) < 0) return -1;
  take_callee_shapes(call.context, call.op, callee);
  return 0;
}

void take_callee_shapes(GraphInternal& context, const IR::SerializedOperationV3& op, const Callee& callee) {
  for (size_t i = 0; i < callee.function->output_count; ++i) {
    const int64_t* sizes =
        get_tensor_sizes(*callee.context, callee.context->tensors[callee.function->first_tensor + i]);
    OutputSizes output(context, get_op_tensor(context, op, i));
    for (size_t k = 0; k < output.rank(); ++k) output.set(k, sizes[k]);
  }
}

}  // namespace velt
