#include "ops/quantization/quantize_op.h"

#include "foundation/element.h"
#include "graph/compiler/subgraph.h"
#include "ops/quantization/records.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

bool is_byte(VELTDataType type) { return type == VELTDataTypeInt8 || type == VELTDataTypeUInt8; }

}  // namespace

std::string quantize::to_string() const {
  std::string text = std::string(output("output")->name()) + (is_dequantize ? " = dequantize(x=" : " = quantize(x=") +
                     input("input")->name() + ", scale=" + input("scale")->name();
  if (const Tensor* zero = find_input("zero_point")) text += std::string(", zero_point=") + zero->name();
  return text + ")";
}

uint32_t quantize::select_kernel() const {
  const VELTDataType in = input("input")->data_type, out = output("output")->data_type;
  const Tensor* zero = find_input("zero_point");
  if (!is_dequantize) {
    if (!is_floating(in) || !is_byte(out) || (zero && zero->data_type != out)) return 0;
    return zero ? KERNEL_KBIT_QUANTIZE_ASYMMETRIC_UINT8_INT8 : KERNEL_KBIT_QUANTIZE_SYMMETRIC_UINT8_INT8;
  }
  if (!is_floating(out) || (!is_byte(in) && !is_floating(in))) return 0;
  if (zero && zero->data_type != in) return is_floating(zero->data_type) ? KERNEL_DEQUANTIZE_GENERIC : uint32_t{0};
  if (is_floating(in)) return KERNEL_DEQUANTIZE_GENERIC;
  return zero ? KERNEL_KBIT_DEQUANTIZE_ASYMMETRIC_UINT8_INT8 : KERNEL_KBIT_DEQUANTIZE_SYMMETRIC_UINT8_INT8;
}

int quantize::validate() {
  return select_kernel() ? 0 : refuse(*this, unsupported, "unsupported (de)quantization operation");
}

int quantize::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  const Tensor& in = *input("input");
  IR::gen::Operation call = make_call(*this, tensors, select_kernel(), {"output"}, {"input", "scale"});
  if (const Tensor* zero = find_input("zero_point")) call.inputs.push_back(tensors.at(zero));
  if (call.kernel_id == KERNEL_DEQUANTIZE_GENERIC) {
    dequantize_nd_params record{};
    for (size_t k = 0; axis && k < std::min<size_t>(in.rank(), 8); ++k)
      record.block_sizes[k] = k == *axis ? 1 : static_cast<uint32_t>(in.shape[k]);
    call.set_parameters(record);
  } else {
    call.set_parameters(
        kbit_quantize_params{axis ? 1 : one_block, axis ? *axis : static_cast<uint32_t>(in.rank()) - 1});
  }
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
