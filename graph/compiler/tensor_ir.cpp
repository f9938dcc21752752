// Converts tensors of the intermediate representation to their descriptions in the serialized graph.
#include "graph/compiler/subgraph.h"

namespace velt::graph_compiler {
namespace {

IR::gen::Tensor make_ir_tensor(const Tensor& tensor, const IR::gen::Builder& builder, bool compact) {
  IR::gen::Tensor ir;
  if (builder.needs_tensor_names || tensor.is_constant()) ir.name = tensor.name();
  ir.data_type = tensor.data_type;
  ir.sizes = tensor.shape;
  ir.alignment = tensor.required_alignment(compact);
  return ir;
}

IR::gen::Tensor make_ir_tensor(const Tensor& tensor, const BufferLayout& layout, const IR::gen::Builder& builder) {
  IR::gen::Tensor ir = make_ir_tensor(tensor, builder, builder.compact);
  ir.strides = tensor.strides;
  ir.has_dynamic_layout = layout.has_dynamic_layout;
  if (layout.is_interleaved())
    ir.interleave_factors.get_or_create().assign(layout.interleave_factors.begin(), layout.interleave_factors.end());
  return ir;
}

}  // namespace

IR::gen::Tensor Tensor::generate_ir(const IR::gen::Builder& builder) const {
  const Tensor* root = storage_root(this);
  const bool is_argument = root->is_function_input || root->is_function_output;
  IR::gen::Tensor ir = make_ir_tensor(*this, builder, is_argument && builder.compact);
  ir.sd_available = sd_available;
  if (!is_argument) ir.set_strides(strides);
  return ir;
}

IR::gen::Tensor TensorBuffer::generate_ir(const IR::gen::Builder& builder) const {
  return make_ir_tensor(*this, layout, builder);
}

IR::gen::Tensor MutableTensor::generate_ir(const IR::gen::Builder& builder) const {
  IR::gen::Tensor ir = make_ir_tensor(*this, layout, builder);
  ir.version = static_cast<uint32_t>(version_);
  if (owner->options()->state_mode == StateMode::streaming) ir.extra_words = {uint64_t(streaming_advance_by)};
  return ir;
}

IR::gen::Tensor TensorConstant::generate_ir(const IR::gen::Builder& builder) const {
  IR::gen::Tensor ir = make_ir_tensor(*this, builder, builder.compact);
  ir.storage = IR::Storage::constant;
  ir.set_strides(strides);
  ir.data = source;
  ir.in_vxa_area = alignment_hint == 1;
  ir.sd_available = true;
  return ir;
}

IR::gen::Tensor TensorConstantStriped::generate_ir(const IR::gen::Builder& builder) const {
  IR::gen::Tensor ir = TensorConstant::generate_ir(builder);
  ir.strides = size_list();
  ir.sd_available = false;
  ir.stripes = {uint32_t(storage_.row_bytes), storage_.alignment, storage_.interleave, uint64_t(data_size_in_bytes())};
  return ir;
}

}  // namespace velt::graph_compiler
