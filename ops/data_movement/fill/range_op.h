// Operations that write ranges of equally spaced numbers.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/fill/numeric_constant.h"
#include "ops/data_movement/fill/picked_size.h"

#include <optional>

namespace velt::graph_compiler::op {

// Writes start, start + step, start + 2 * step, ... up to, but not including `end`. If `start`, `end` or `step` is
// nullopt, an input of the same name supplies the value.
class range_1d : public Operation {
 public:
  std::optional<numeric_constant> start, end, step;

  std::string to_string() const override;
  int validate() override;
  // The bounds stay fp32 if the model is converted to fp16, which represents integers only up to 2048 exactly. Rounded
  // bounds would change the number of elements.
  bool requires_fp32(std::string_view, VELTDataType) const override { return true; }
  // If `end` is a size of a tensor, or its number of elements, replaces the operation by `range_1d_like`, which reads
  // `end` from the tensor's shape.
  bool find_fusion() override { return find_end_in_shape().has_value(); }
  bool apply_fusion() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  // Returns the tensor and the dimension whose size is the end of the range. `index` is null if the end is the tensor's
  // number of elements.
  std::optional<shape_element> find_end_in_shape() const;
  struct bound { const char* name; const std::optional<numeric_constant>& value; };
  std::array<bound, 3> bounds() const { return {{{"start", start}, {"end", end}, {"step", step}}}; }
};

// Writes a range of integers whose end is a size of the tensor "end": its size in dimension "index", or its number of
// elements if there is no input "index".
class range_1d_like : public Operation {
 public:
  int32_t start = 0, step = 1;

  std::string to_string() const override;
  int validate() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
