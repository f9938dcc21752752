#include "kernels/contraction/contraction.h"
#include "kernels/fully_connected/fully_connected.h"
#include "kernels/fully_connected/operand.h"

#include <utility>
#include <vector>

namespace velt {

// Computes dw(i, n), the sum of x(i, r) * dy(n, r) over all rows r. This is a contraction: its output dimensions are
// the inputs i and the neurons n, and the rows are the summed dimension. If x isn't fp32, fp16 or bf16, it is converted
// to fp32 first.
int fully_connected_weight_gradient(const view& x, const view& dy, const view& dw, bool accumulate, size_t threads) {
  const operand x_operand(x, x.stride[0], x.stride[1]);
  if (!x_operand.is_readable()) return -1;
  const size_t input_count = dw.size[0], neurons = dw.size[1], rows = x.size[1];
  contraction_params params;
  params.out_type = dw.data_type;
  params.a_type = x.data_type;
  params.b_type = dy.data_type;
  params.accumulate = accumulate;
  std::vector<float> converted_inputs;
  matrix inputs = x_operand;
  if (!x_operand.is_float()) {
    converted_inputs.resize(input_count * rows);
    const matrix_tile all_inputs = {.rows = {0, input_count}, .columns = {0, rows}};
    inputs = convert_tile_to_fp32(x_operand, all_inputs, converted_inputs.data());
    params.a_type = VELTDataTypeFloat32;
  }
  // The strides are those of dw, x and dy. The sums have those of x and dy.
  params.output_nest.add_dimension(input_count, {dw.stride[0], inputs.stride[0], 0});
  params.output_nest.add_dimension(neurons, {dw.stride[1], 0, dy.stride[0]});
  params.sum_nest.add_dimension(rows, {inputs.stride[1], dy.stride[1]});
  return contract(params, dw.data, inputs.data, dy.data, threads);
}

}  // namespace velt
