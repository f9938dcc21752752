#include "foundation/element.h"
#include "foundation/work_split.h"
#include "ops/one_thread.h"
#include "ops/recurrent/records.h"
#include "ops/recurrent/recurrent_exec.h"

namespace velt {

int execute_gru_fused_op(const OpCall& call) {
  constexpr size_t max_operands = 12;
  const gru_pass pass = gru_pass_of(call.op.kernel_id);
  const VELTDataType type = op_params<gru_fused_params>(call).type;
  const size_t output_count = gru_output_count(pass), operand_count = output_count + gru_input_count(pass);
  view operands[max_operands];
  for (size_t i = 0; i < operand_count; ++i) {
    operands[i] = make_tensor_view(call.context, get_op_tensor(call.context, call.op, i));
    if (!operands[i].data) return -1;
  }
  const size_t rows = operands[0].size[0], units = operands[0].size[1];
  if (rows * units == 0) return 0;
  const auto compute_rows = [&](range row_range) {
    for (size_t row = row_range.begin; row < row_range.end; ++row) {
      void* data[max_operands];
      for (size_t i = 0; i < operand_count; ++i)
        data[i] = element_ptr(operands[i], static_cast<ptrdiff_t>(row) * operands[i].stride[0]);
      compute_gru_gates(pass, type, data, data + output_count, units);
    }
  };
  // Only the training pass has enough work for several threads.
  const bool is_parallel = pass == gru_pass::training && !is_single_threaded<gru_fused_params>(call);
  const size_t chunk_count = is_parallel ? std::max<size_t>(rows / (2047 / units + 1), 1) : 1;
  parallel_apply(chunk_count, [&](size_t i) { compute_rows(even_chunk(rows, i, chunk_count)); });
  return 0;
}

}  // namespace velt
