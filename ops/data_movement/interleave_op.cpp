#include "ops/data_movement/interleave_op.h"

#include "graph/compiler/subgraph.h"
#include "ops/data_movement/static_copy.h"

#include <algorithm>

namespace velt::graph_compiler::op {

static const BufferLayout* layout_of(const Tensor& tensor) {
  if (const auto* buffer = dynamic_cast<const TensorBuffer*>(&tensor)) return &buffer->layout;
  const MutableTensor* state = tensor.as_mutable();
  return state ? &state->layout : nullptr;
}

std::vector<uint64_t> copy_interleave::factors_of(const Tensor& tensor) {
  std::vector<uint64_t> factors;
  if (const BufferLayout* layout = layout_of(tensor)) factors = layout->interleave_factors;
  factors.resize(tensor.rank(), 1);
  return factors;
}

bool copy_interleave::has_groups(const Tensor& tensor) {
  const BufferLayout* layout = layout_of(tensor);
  return layout && layout->is_interleaved();
}

std::string copy_interleave::to_string() const {
  const Tensor *from = input("input"), *to = output("output");
  return to->name() + " = copy_interleave(from=" + from->name() + ", input_interleave=" + listed(factors_of(*from)) +
         ", output_interleave=" + listed(factors_of(*to)) + ")";
}

int copy_interleave::validate() {
  const Tensor *from = input("input"), *to = output("output");
  const auto fail = [&](uint32_t level, const std::string& text) { return invalid(*this, level, text), -1; };
  const bool is_taken = is_floating(to->data_type) ||
                        is_one_of(to->data_type, {VELTDataTypeInt8, VELTDataTypeInt16, VELTDataTypeInt32,
                                                  VELTDataTypeUInt8, VELTDataTypeUInt16, VELTDataTypeUInt32});
  if (from->data_type != to->data_type || !is_taken)
    return fail(error, std::string("interleaved copy from ") + data_type_name(from->data_type) + " to " +
                           data_type_name(to->data_type) + " is not permitted");
  for (const Tensor* tensor : {from, to})
    if (std::ranges::count_if(factors_of(*tensor), [](uint64_t factor) { return factor > 1; }) > 1)
      return fail(unsupported, "too many interleaved dimensions for copy_interleave");
  if (from->rank() != to->rank()) return fail(unsupported, "input rank must match output rank for copy_interleave");
  for (size_t k = 0; k < to->rank(); ++k)
    if (from->shape[k] >= 0 && to->shape[k] >= 0 && from->shape[k] != to->shape[k])
      return fail(unsupported, "input shape must match output shape for copy_interleave");
  return 0;
}

int copy_interleave::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  const Tensor *from = input("input"), *to = output("output");
  velt_graph_interleave_params record{};
  record.single_thread = is_single_threaded(*this);
  record.to_layout = has_groups(*to);
  record.recompute_strides = to->has_dynamic_shape() && row_alignment != 0;
  record.type = to->data_type;
  std::ranges::copy(factors_of(*from), record.input_factors);
  std::ranges::copy(factors_of(*to), record.output_factors);
  return emit(builder, *this, tensors, KERNEL_COPY_INTERLEAVE_DYNAMIC, record, {"output"}, {"input", "strides?"});
}

}  // namespace velt::graph_compiler::op
