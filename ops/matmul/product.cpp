#include "ops/matmul/product.h"

#include <algorithm>

namespace velt {

bool load(const OpCall& call, std::initializer_list<view*> operands) {
  const size_t count = std::min(operands.size(), 1 + call.input_count());
  const std::span<view* const> views(operands.begin(), count);
  const auto place = [&](size_t i) { return i == 0 ? 0 : call.output_count() + i - 1; };     // other outputs are scratch
  for (size_t i = 0; i < count; ++i) {
    const IR::SerializedTensor& tensor = get_op_tensor(call.context, call.op, place(i));
    if (has_unknown_size(call.context, tensor)) return false;
    *views[i] = make_tensor_shape_view(call.context, tensor);
  }
  if (element_count(*views[0]) == 0) return true;
  for (size_t i = 0; i < count; ++i) {
    views[i]->data = call.data(place(i));
    if (!views[i]->data && element_count(*views[i]) > 0) return false;
  }
  return count < 3 || holds_its_elements(*views[1]) || holds_its_elements(*views[2]);
}

view matrix(const view& from, size_t rows, size_t columns, ptrdiff_t row_stride, ptrdiff_t column_stride) {
  view m = from;
  m.rank = 2;
  m.size[0] = rows, m.size[1] = columns;
  m.stride[0] = row_stride, m.stride[1] = column_stride;
  return m;
}

bool all_floating(const Operands& operands, size_t most_bias_rank) {
  const auto fits = [&](const IR::SerializedTensor& tensor) {
    return is_floating(get_tensor_data_type(operands.graph, tensor));
  };
  if (!fits(operands.output())) return false;
  for (size_t i = 0; i < std::min<size_t>(3, operands.inputs()); ++i)
    if (!fits(operands.input(i))) return false;
  return operands.inputs() < 3 || (operands.input(2).rank >= 1 && operands.input(2).rank <= most_bias_rank);
}

}  // namespace velt
