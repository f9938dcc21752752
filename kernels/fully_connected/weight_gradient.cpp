#include "kernels/contraction/contraction.h"
#include "kernels/fully_connected/fully_connected.h"
#include "kernels/fully_connected/operand.h"

#include <utility>
#include <vector>

namespace velt {

int fully_connected_weight_gradient(const view& x, const view& dy, const view& dw, bool accumulate, size_t threads) {
  const operand given(x, x.stride[0], x.stride[1]);
  if (!given.is_readable()) return -1;
  const size_t inputs = dw.size[0], rows = x.size[1];
  std::vector<float> values;
  matrix in = given;
  if (!given.is_float()) {
    values.resize(inputs * rows);
    in = read_values(given, {{0, inputs}, {0, rows}}, values.data());
  }
  contraction_terms sums;
  sums.out_type = dw.data_type, sums.a_type = x.data_type, sums.b_type = dy.data_type;
  if (!given.is_float()) sums.a_type = VELTDataTypeFloat32;
  sums.accumulate = accumulate;
  sums.kept.add(inputs, {dw.stride[0], in.stride[0], 0});
  sums.kept.add(dw.size[1], {dw.stride[1], 0, dy.stride[0]});
  sums.summed.add(rows, {in.stride[1], dy.stride[1]});
  return contract(std::move(sums), dw.data, in.data, dy.data, threads);
}

}  // namespace velt
