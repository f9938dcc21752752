// Converts tensors of the intermediate representation to their descriptions in the serialized graph.
#include "graph/compiler/subgraph.h"

namespace velt::graph_compiler {
namespace {

// Fills in what all the conversions below share; each caller then adds strides, storage or layout.
// `minimize_size` only affects the alignment, and a `TensorBuffer` ignores it because its
// alignment is the layout's `row_alignment`.
IR::gen::Tensor make_ir_tensor(const Tensor& tensor, const IR::gen::Builder& builder, bool minimize_size) {
  IR::gen::Tensor ir_tensor;
  // Constants keep their name even if the builder needs none. For a state, `name()` is the
  // versioned name.
  if (builder.needs_tensor_names || tensor.is_constant()) ir_tensor.name = tensor.name();
  ir_tensor.data_type = tensor.data_type;
  ir_tensor.sizes = tensor.shape;
  ir_tensor.alignment = tensor.required_alignment(minimize_size);
  return ir_tensor;
}

// Converts a tensor whose layout the model may specify.
IR::gen::Tensor make_ir_buffer(const Tensor& tensor, const BufferLayout& layout, const IR::gen::Builder& builder) {
  IR::gen::Tensor ir_tensor = make_ir_tensor(tensor, builder, builder.minimize_size);
  ir_tensor.strides = tensor.strides;
  ir_tensor.has_dynamic_layout = layout.has_dynamic_layout;
  if (layout.is_interleaved())
    ir_tensor.interleave_factors.get_or_create().assign(layout.interleave_factors.begin(),
                                                        layout.interleave_factors.end());
  return ir_tensor;
}

}  // namespace

IR::gen::Tensor Tensor::generate_ir(const IR::gen::Builder& builder) const {
  // The input and output flags are only set in the tensor that owns the memory, so a view of an
  // argument has to look them up at the end of its chain.
  const Tensor* root = storage_root(this);
  const bool is_argument = root->is_function_input || root->is_function_output;
  IR::gen::Tensor ir_tensor = make_ir_tensor(*this, builder, is_argument && builder.minimize_size);
  ir_tensor.sd_available = sd_available;
  // Arguments, and views of them, get no strides here, whereas `make_ir_buffer` writes them for
  // every buffer.
  if (!is_argument) ir_tensor.set_strides(strides);
  return ir_tensor;
}

IR::gen::Tensor TensorBuffer::generate_ir(const IR::gen::Builder& builder) const {
  return make_ir_buffer(*this, layout, builder);
}

IR::gen::Tensor MutableTensor::generate_ir(const IR::gen::Builder& builder) const {
  IR::gen::Tensor ir_tensor = make_ir_buffer(*this, layout, builder);
  ir_tensor.version = static_cast<uint32_t>(version_);
  // Reads the mode through `owner`, so a state must belong to a subgraph before it is converted.
  if (owner->options()->state_mode == StateMode::streaming) ir_tensor.extra_words = {uint64_t(streaming_advance_by)};
  return ir_tensor;
}

IR::gen::Tensor TensorConstant::generate_ir(const IR::gen::Builder& builder) const {
  IR::gen::Tensor ir_tensor = make_ir_tensor(*this, builder, builder.minimize_size);
  ir_tensor.storage = IR::Storage::constant;
  ir_tensor.set_strides(strides);
  ir_tensor.data = source;
  ir_tensor.in_vxa_area = alignment_hint == 1;
  // Ignores the member `sd_available`, which `Tensor::generate_ir` would copy.
  ir_tensor.sd_available = true;
  return ir_tensor;
}

IR::gen::Tensor TensorConstantStriped::generate_ir(const IR::gen::Builder& builder) const {
  IR::gen::Tensor ir_tensor = TensorConstant::generate_ir(builder);
  // Must follow the base call, which sets the strides. They omit the two innermost dimensions: a
  // shape [8, 64, 32] has three sizes but one stride.
  ir_tensor.strides = size_list();
  ir_tensor.sd_available = false;
  ir_tensor.stripes = IR::gen::Tensor::Stripes{.width = uint32_t(storage_.row_bytes), .alignment = storage_.alignment,
                                               .interleave = storage_.interleave,
                                               .data_size = uint64_t(data_size_in_bytes())};
  return ir_tensor;
}

}  // namespace velt::graph_compiler
