#include "ops/matvec/matvec_op.h"

#include "graph/ir/options.h"
#include "ops/matvec/records.h"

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

std::string matvec::to_string() const {
  std::string text = output("output")->name() + " = matvec(A=" + input("matrix")->name() +
                     ", x=" + input("vector")->name() + ", transpose=" + std::to_string(transpose);
  if (const Tensor* bias = find_input("bias")) text += ", bias=" + bias->name();
  return text + ")";
}

int matvec::validate() {
  const Tensor &w = *input("matrix"), &x = *input("vector"), &out = *output("output");
  if (w.has_dynamic_shape())
    return refuse(*this, MessageLevel::unsupported, "matvec op does not support dynamic shaped matrix"), -1;
  const char* shapes = "matvec op detected unexpected tensor shapes";
  if (w.rank() != 2) return refuse(*this, MessageLevel::error, shapes), -1;
  if (x.rank() == 0 || out.rank() == 0)
    return refuse(*this, MessageLevel::error, "matvec op requires vector and output with ranks >= 1"), -1;
  const auto differ = [](int64_t a, int64_t b) { return a >= 0 && b >= 0 && a != b; };
  bool fits = x.rank() == out.rank() && !differ(x.shape.back(), w.shape[transpose ? 0 : 1]) &&
              !differ(out.shape.back(), w.shape[transpose ? 1 : 0]);
  for (size_t i = 0; fits && i + 1 < x.rank(); ++i) fits = !differ(x.shape[i], out.shape[i]);
  if (!fits) return refuse(*this, MessageLevel::error, shapes), -1;
  if (w.strides[1] != 1 || x.strides.back() != 1)
    return refuse(*this, MessageLevel::unsupported, "matvec op requires final dimension to have stride 1"), -1;
  if (const Tensor* bias = find_input("bias"); bias && !(fits_columns(*bias, out) && is_floating(bias->data_type)))
    return refuse(*this, MessageLevel::error, "matvec op detected incompatible tensor shape for bias"), -1;
  // bf16 comes from graphs that compute in it; the reader leaves bf16 models to matmul.
  if (!is_floating(w.data_type) || !is_floating(x.data_type))
    return refuse(*this, MessageLevel::unsupported, "matvec op requires input types to be FP16 or FP32"), -1;
  if (!is_floating(out.data_type))
    return refuse(*this, MessageLevel::unsupported, "matvec op requires output type to be FP16 or FP32"), -1;
  return 0;
}

int matvec::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  IR::gen::Operation call = make_call(*this, tensors, 0xb00, {"output"}, {"vector", "matrix"});
  if (const Tensor* bias = find_input("bias")) call.inputs.push_back(tensors.at(bias));
  call.set_parameters(velt_graph_matvec_params{compute_type, 0, 0, 0, is_single_threaded(*this), 0, !transpose, 0});
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
