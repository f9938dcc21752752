#include "ops/data_movement/slice/concat_and_slice_op.h"

#include "graph/compiler/shape_check.h"
#include "graph/compiler/subgraph.h"
#include "ops/data_movement/concat_op.h"
#include "ops/data_movement/slice/slice_op.h"
#include "ops/data_movement/static_copy.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

bool is_supported_type(VELTDataType type) {
  return type == VELTDataTypeFloat16 || type == VELTDataTypeFloat32 || type == VELTDataTypeInt32;
}

// Whether `concat_op` concatenates two tensors along the last dimension, whose size is static.
bool concatenates_rows(const concat& concat_op) {
  const Tensor& result = *concat_op.output("output");
  if (concat_op.inputs().size() != 2 || concat_op.interleave || result.rank() < 2) return false;
  const bool is_last_axis = concat_op.axis + 1 == int64_t(result.rank());
  return is_last_axis && result.shape.back() >= 0;
}

}  // namespace

// Returns an operation that concatenates two tensors along the last dimension, and also returns a slice of the result.
// It replaces `concat_op` and `slice_op`. Returns null if these don't have this form. For example, if the slice selects
// the columns 3 to 7, and "input0" has 5 columns, it consists of the columns 3 and 4 of "input0", and 0 to 2 of
// "input1".
std::unique_ptr<concat_and_slice> concat_and_slice::make(const concat& concat_op, const slice& slice_op) {
  Tensor* concatenated = concat_op.output("output");
  if (!concatenates_rows(concat_op) || !is_supported_type(concatenated->data_type)) return nullptr;
  if (slice_op.input("input") != concatenated) return nullptr;
  const auto selected_range = slice_op.find_last_axis_range();
  if (!selected_range) return nullptr;
  auto fused = std::make_unique<concat_and_slice>();
  fused->axis = concat_op.axis;
  fused->set_input("input0", concat_op.inputs().begin()->second);
  fused->set_input("input1", (concat_op.inputs().begin() + 1)->second);
  fused->set_output("concat_output", concatenated);
  fused->set_output("slice_output", slice_op.output("output"));
  // The part of the range before `input0_size` lies in "input0", and the rest in "input1".
  const int64_t input0_size = fused->input("input0")->shape.back();
  const int64_t range_end = selected_range->first + selected_range->count;
  fused->slice_start0 = std::min(selected_range->first, input0_size);
  fused->slice_count0 = std::min(range_end, input0_size) - fused->slice_start0;
  fused->slice_start1 = std::max(selected_range->first - input0_size, int64_t{0});
  fused->slice_count1 = selected_range->count - fused->slice_count0;
  return fused;
}

std::string concat_and_slice::to_string() const {
  return output("concat_output")->name() + "," + output("slice_output")->name() + " = concat_and_slice(values=[" +
         input("input0")->name() + "," + input("input1")->name() + "], axis=" + std::to_string(axis) +
         ", interleave=F)";
}

int concat_and_slice::validate() {
  const VELTDataType type = output("concat_output")->data_type;
  if (!is_supported_type(type))
    return reject(*this, unsupported, "concat_and_slice op only supports FP16, FP32 and INT32 operands");
  for (const auto& [name, input] : inputs()) {
    if (input->has_dynamic_shape())
      return reject(*this, unsupported, "concat_and_slice op does not support dynamic shaped inputs");
    if (input->data_type != type)
      return reject(*this, unsupported, "concat_and_slice op requires output type to match input type");
  }
  return 0;
}

// Adds the operation to the serialized graph. It concatenates each row of two tensors, and copies a part of the new row
// to another output. The members of the operation count elements, and those of its parameters count bytes.
int concat_and_slice::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const Tensor &concatenated = *output("concat_output"), &sliced = *output("slice_output");
  const Tensor &input0 = *input("input0"), &input1 = *input("input1");
  const uint64_t element_size = element_bytes(concatenated.data_type);
  const auto row_stride_bytes = [&](const Tensor& tensor) {
    return uint64_t(tensor.strides[tensor.rank() - 2]) * element_size;
  };
  velt_graph_concat_and_slice_params params{};
  params.rank = concatenated.rank();
  params.slice_row_step = row_stride_bytes(sliced);
  params.concat_row_step = row_stride_bytes(concatenated);
  params.input0_row_step = row_stride_bytes(input0);
  params.input0_row = uint64_t(input0.shape.back()) * element_size;
  params.input1_row_step = row_stride_bytes(input1);
  params.input1_row = uint64_t(input1.shape.back()) * element_size;
  params.slice_count0 = uint64_t(slice_count0) * element_size;
  params.slice_start0 = uint64_t(slice_start0) * element_size;
  params.slice_count1 = uint64_t(slice_count1) * element_size;
  params.slice_start1 = uint64_t(slice_start1) * element_size;
  // The number of rows at each index of the outermost dimension. The last dimension is the row itself.
  params.rows_per_index = 1;
  for (size_t k = 1; k + 1 < concatenated.rank(); ++k) params.rows_per_index *= uint64_t(concatenated.shape[k]);
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_CONCAT_AND_SLICE, params,
                          {"concat_output", "slice_output"}, {"input0", "input1"});
}

}  // namespace velt::graph_compiler::op
