#include "ops/matmul/matmul_op.h"

#include "graph/compiler/shape_check.h"
#include "graph/ir/options.h"
#include "ops/data_movement/static_copy.h"
#include "ops/matmul/records.h"

namespace velt::graph_compiler::op {
namespace {

bool is_floating(VELTDataType type) {
  return type == VELTDataTypeFloat16 || type == VELTDataTypeFloat32 || type == VELTDataTypeBFloat16;
}

// A bias has one value per column of the result.
bool fits_columns(const Tensor& bias, const Tensor& output) {
  return bias.rank() == 1 && (output.shape.back() < 0 || bias.shape[0] == output.shape.back());
}

}  // namespace

std::string matmul::to_string() const {
  std::string text =
      output("output")->name() + " = matmul(x=" + input("input0")->name() + ", y=" + input("input1")->name();
  if (const Tensor* bias = find_input("bias")) text += ", bias=" + bias->name();
  if (transpose_x) text += ", transX";
  if (transpose_y) text += ", transY";
  return text + ")";
}

int matmul::validate() {
  const Tensor &x = *input("input0"), &y = *input("input1"), &out = *output("output");
  const auto left = shape_of(x), right = shape_of(y);
  if (!left || !right || left->rank < 2 || right->rank < 2)
    return refuse(*this, MessageLevel::error, "matmul op detected incompatible tensor shapes"), -1;
  QEF::shape result;
  if (!QEF::shape_rules::matmul(*left, *right, transpose_x, transpose_y, result).empty())
    return refuse(*this, MessageLevel::error, "matmul op detected incompatible tensor shapes"), -1;
  bool agrees = result.rank == out.rank();
  for (size_t i = 0; agrees && i < result.rank; ++i)
    agrees = result[i] < 0 || out.shape[i] < 0 || result[i] == out.shape[i];
  if (!agrees) return refuse(*this, MessageLevel::error, "matmul op detected unexpected output shape"), -1;
  if (x.strides.back() != 1 || y.strides.back() != 1)
    return refuse(*this, MessageLevel::unsupported, "matmul op requires final dimension to have stride 1"), -1;
  if (const Tensor* bias = find_input("bias"); bias && !(fits_columns(*bias, out) && is_floating(bias->data_type)))
    return refuse(*this, MessageLevel::error, "matmul op detected incompatible tensor shape for bias"), -1;
  if (!is_floating(x.data_type) || !is_floating(y.data_type))
    return refuse(*this, MessageLevel::unsupported, "matmul op requires input types to be FP16, BF16 or FP32"), -1;
  if (!is_floating(out.data_type))
    return refuse(*this, MessageLevel::unsupported, "matmul op requires output type to be FP16, BF16 or FP32"), -1;
  return 0;
}

int matmul::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  const Tensor &x = *input("input0"), &y = *input("input1"), &out = *output("output");
  IR::gen::Operation call = make_call(*this, tensors, 0xb02, {"output"}, {"input1", "input0"});
  if (const Tensor* bias = find_input("bias")) call.inputs.push_back(tensors.at(bias));
  const VELTDataType type = compute_type ? compute_type : out.data_type;
  if (any_operand_dynamic(*this)) {
    call.kernel_id = 0xb07;
    call.set_parameters(matmul_dynamic_params{transpose_y, transpose_x, {}, type, is_single_threaded(*this)});
    builder.add_operation(std::move(call));
    return 0;
  }
  velt_graph_matmul_params record =
      matmul_make_params(plain_product(out.rank(), y.rank(), x.rank(), transpose_y, transpose_x), view_of(out),
                         view_of(y), view_of(x));
  record.compute_type = type;
  record.single_thread = is_single_threaded(*this);
  call.set_parameters(record);
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
