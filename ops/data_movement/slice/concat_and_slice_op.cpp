#include "ops/data_movement/slice/concat_and_slice_op.h"

#include "graph/compiler/shape_check.h"
#include "graph/compiler/subgraph.h"
#include "ops/data_movement/concat_op.h"
#include "ops/data_movement/slice/slice_op.h"
#include "ops/data_movement/static_copy.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

constexpr VELTDataType joined_types[] = {VELTDataTypeFloat16, VELTDataTypeFloat32, VELTDataTypeInt32};

}  // namespace

std::unique_ptr<concat_and_slice> concat_and_slice::make(const concat& joined, const slice& part) {
  Tensor* whole = joined.output("output");
  if (joined.inputs().size() != 2 || joined.interleave || part.input("input") != whole ||
      joined.axis + 1 != int64_t(whole->rank()) || whole->rank() < 2 || whole->shape.back() < 0 ||
      std::ranges::count(joined_types, whole->data_type) == 0)
    return nullptr;
  const auto taken = part.part_of_rows();
  if (!taken) return nullptr;
  auto made = std::make_unique<concat_and_slice>();
  made->axis = joined.axis;
  made->set_input("input0", joined.inputs().begin()->second);
  made->set_input("input1", (joined.inputs().begin() + 1)->second);
  made->set_output("concat_output", whole);
  made->set_output("slice_output", part.output("output"));
  const int64_t border = made->input("input0")->shape.back(), end = taken->first + taken->count;
  made->slice_start0 = std::min(taken->first, border);
  made->slice_count0 = std::min(end, border) - made->slice_start0;
  made->slice_start1 = std::max(taken->first - border, int64_t{0});
  made->slice_count1 = taken->count - made->slice_count0;
  return made;
}

std::string concat_and_slice::to_string() const {
  return output("concat_output")->name() + "," + output("slice_output")->name() + " = concat_and_slice(values=[" +
         input("input0")->name() + "," + input("input1")->name() + "], axis=" + std::to_string(axis) +
         ", interleave=F)";
}

int concat_and_slice::validate() {
  const VELTDataType type = output("concat_output")->data_type;
  if (std::ranges::count(joined_types, type) == 0)
    return invalid(*this, unsupported, "concat_and_slice op only supports FP16, FP32 and INT32 operands");
  for (const auto& [name, input] : inputs()) {
    if (input->has_dynamic_shape())
      return invalid(*this, unsupported, "concat_and_slice op does not support dynamic shaped inputs");
    if (input->data_type != type)
      return invalid(*this, unsupported, "concat_and_slice op requires output type to match input type");
  }
  return 0;
}

int concat_and_slice::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  const Tensor &whole = *output("concat_output"), &part = *output("slice_output"), &first = *input("input0"),
               &second = *input("input1");
  const uint64_t bytes = element_bytes(whole.data_type);
  const auto row_step = [&](const Tensor& tensor) { return uint64_t(tensor.strides[tensor.rank() - 2]) * bytes; };
  velt_graph_concat_and_slice_params record{};
  record.rank = whole.rank();
  record.slice_row_step = row_step(part);
  record.concat_row_step = row_step(whole);
  record.input0_row_step = row_step(first);
  record.input0_row = uint64_t(first.shape.back()) * bytes;
  record.input1_row_step = row_step(second);
  record.input1_row = uint64_t(second.shape.back()) * bytes;
  record.slice_count0 = uint64_t(slice_count0) * bytes;
  record.slice_start0 = uint64_t(slice_start0) * bytes;
  record.slice_count1 = uint64_t(slice_count1) * bytes;
  record.slice_start1 = uint64_t(slice_start1) * bytes;
  record.rows_per_index = 1;
  for (size_t k = 1; k + 1 < whole.rank(); ++k) record.rows_per_index *= uint64_t(whole.shape[k]);
  return emit(builder, *this, tensors, KERNEL_CONCAT_AND_SLICE, record, {"concat_output", "slice_output"},
              {"input0", "input1"});
}

}  // namespace velt::graph_compiler::op
