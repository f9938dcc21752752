#include "ops/matmul/strided_matmul_op.h"

#include "graph/ir/options.h"
#include "ops/data_movement/static_copy.h"
#include "ops/matmul/back_end.h"

namespace velt::graph_compiler::op {

std::string strided_matmul::to_string() const {
  return output("output")->name() + " = strided_matmul(x=" + input("input0")->name() +
         ", y=" + input("input1")->name() + ")";
}

int strided_matmul::validate() {
  const Tensor &x = *input("input0"), &y = *input("input1"), &out = *output("output");
  if (out.rank() != x.rank() || out.rank() != y.rank())
    return invalid(*this, MessageLevel::error, "strided matmul op expect inputs and output have the same rank"), -1;
  if (x.strides.back() != 1 || y.strides.back() != 1)
    return invalid(*this, MessageLevel::unsupported, "strided matmul op requires final dimension to have stride 1"), -1;
  const struct { const Tensor& tensor; const char* operand; } operands[] = {
      {x, "input0 types"}, {y, "input1 types"}, {out, "output type"}};
  for (const auto& [tensor, operand] : operands)
    if (!is_floating(tensor.data_type))
      return invalid(*this, MessageLevel::unsupported,
                    "strided matmul op requires " + std::string(operand) + " to be FP16, BF16 or FP32"), -1;
  return 0;
}

velt_graph_matmul_params strided_matmul::make_params() const {
  const Tensor &x = *input("input0"), &y = *input("input1"), &out = *output("output");
  velt_graph_matmul_params record = matmul_make_params(dims, view_of(out), view_of(y), view_of(x));
  record.compute_type = compute_type ? compute_type : out.data_type;
  record.single_thread = is_single_threaded(*this);
  return record;
}

SupportedUnits strided_matmul::supported_target_units() const {
  const auto size = [](const Tensor& tensor, int64_t dim) { return tensor.shape[static_cast<size_t>(dim)]; };
  const Tensor& out = *output("output");
  const int64_t m = size(out, dims.out_row), n = size(out, dims.out_column);
  return units_for_product(*this, m, n, size(*input("input0"), dims.left_inner), m >= 16 && n >= 16);
}

int strided_matmul::finalize_kernel(TargetUnit unit) {
  bind_scratch(*this, any_operand_dynamic(*this)
                          ? scratch_at_run_time
                          : scratch_size_of(*this, choose_back_end(*this, unit), make_params()));
  return 0;
}

int strided_matmul::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) {
  const product_kernels& kernels = kernels_of_product[static_cast<size_t>(choose_back_end(*this, unit))];
  IR::gen::Operation call = make_call(*this, tensors, kernels.fixed, {"output"}, {"input1", "input0"});
  if (const Tensor* scratch = find_output("scratch")) call.outputs.push_back(tensors.at(scratch));
  if (any_operand_dynamic(*this)) {
    call.kernel_id = kernels.strided_dynamic;
    const VELTDataType type = compute_type ? compute_type : output("output")->data_type;
    call.set_parameters(velt_graph_strided_matmul_params{dims, type, is_single_threaded(*this), {}});
  } else {
    call.set_parameters(make_params());
  }
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
