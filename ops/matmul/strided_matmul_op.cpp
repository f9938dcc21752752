#include "ops/matmul/strided_matmul_op.h"

#include "graph/ir/options.h"
#include "ops/data_movement/static_copy.h"

namespace velt::graph_compiler::op {

std::string strided_matmul::to_string() const {
  return output("output")->name() + " = strided_matmul(x=" + input("input0")->name() +
         ", y=" + input("input1")->name() + ")";
}

int strided_matmul::validate() {
  const Tensor &x = *input("input0"), &y = *input("input1"), &out = *output("output");
  if (out.rank() != x.rank() || out.rank() != y.rank())
    return refuse(*this, MessageLevel::error, "strided matmul op expect inputs and output have the same rank"), -1;
  if (x.strides.back() != 1 || y.strides.back() != 1)
    return refuse(*this, MessageLevel::unsupported, "strided matmul op requires final dimension to have stride 1"), -1;
  const struct { const Tensor& tensor; const char* operand; } operands[] = {
      {x, "input0 types"}, {y, "input1 types"}, {out, "output type"}};
  for (const auto& [tensor, operand] : operands)
    if (const VELTDataType type = tensor.data_type;
        type != VELTDataTypeFloat16 && type != VELTDataTypeFloat32 && type != VELTDataTypeBFloat16)
      return refuse(*this, MessageLevel::unsupported,
                    "strided matmul op requires " + std::string(operand) + " to be FP16, BF16 or FP32"), -1;
  return 0;
}

int strided_matmul::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  const Tensor &x = *input("input0"), &y = *input("input1"), &out = *output("output");
  const VELTDataType type = compute_type ? compute_type : out.data_type;
  if (any_operand_dynamic(*this))
    return emit(builder, *this, tensors, 0xb12,
                velt_graph_strided_matmul_params{dims, type, is_single_threaded(*this), {}}, {"output"},
                {"input1", "input0"});
  velt_graph_matmul_params record = matmul_make_params(dims, view_of(out), view_of(y), view_of(x));
  record.compute_type = type;
  record.single_thread = is_single_threaded(*this);
  return emit(builder, *this, tensors, 0xb02, record, {"output"}, {"input1", "input0"});
}

}  // namespace velt::graph_compiler::op
