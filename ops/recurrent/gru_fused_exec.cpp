#include "foundation/element.h"
#include "foundation/work_split.h"
#include "ops/one_thread.h"
#include "ops/recurrent/records.h"
#include "ops/recurrent/recurrent_exec.h"

namespace velt {
namespace {

// The operands of a fused GRU operation: outputs first, then inputs. All of them are matrices [rows, units].
struct gru_fused_operands {
  static constexpr size_t max_count = gru_output_count(gru_pass::training) + gru_input_count(gru_pass::training);
  gru_pass pass;
  VELTDataType type;
  size_t output_count, count;
  view views[max_count] = {};
};

void compute_gru_rows(const gru_fused_operands& operands, range rows) {
  const size_t units = operands.views[0].size[1];
  for (size_t row = rows.begin; row < rows.end; ++row) {
    void* row_data[gru_fused_operands::max_count];
    for (size_t i = 0; i < operands.count; ++i) {
      const view& matrix = operands.views[i];
      row_data[i] = element_ptr(matrix, static_cast<ptrdiff_t>(row) * matrix.stride[0]);
    }
    void* const* const inputs = row_data + operands.output_count;
    compute_gru_gates(operands.pass, operands.type, row_data, inputs, units);
  }
}

}  // namespace

// Computes a pass of a GRU cell for all rows. A row has the units of a sequence. The pass is the forward pass, with or
// without intermediate values for the training, or a part of the backward pass. `views` has the outputs first, and then
// the inputs.
int execute_gru_fused_op(const OpCall& call) {
  const gru_pass pass = gru_pass_of(call.op.kernel_id);
  gru_fused_operands operands = {.pass = pass,
                                 .type = op_params<gru_fused_params>(call).type,
                                 .output_count = gru_output_count(pass),
                                 .count = gru_output_count(pass) + gru_input_count(pass)};
  for (size_t i = 0; i < operands.count; ++i) {
    operands.views[i] = make_tensor_view(call.context, get_op_tensor(call.context, call.op, i));
    if (!operands.views[i].data) return -1;
  }
  const size_t rows = operands.views[0].size[0], units = operands.views[0].size[1];
  if (rows == 0 || units == 0) return 0;

  // Only the training pass has enough work for several threads.
  const bool is_parallel = pass == gru_pass::training && !is_single_threaded<gru_fused_params>(call);
  constexpr size_t min_elements_per_chunk = 2048;
  const size_t min_rows_per_chunk = (min_elements_per_chunk - 1) / units + 1;
  const size_t chunk_count = is_parallel ? std::max<size_t>(rows / min_rows_per_chunk, 1) : 1;
  parallel_apply(chunk_count, [&](size_t i) { compute_gru_rows(operands, even_chunk(rows, i, chunk_count)); });
  return 0;
}

}  // namespace velt
