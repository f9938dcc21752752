// Ranges of equally spaced numbers.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/fill/model_number.h"
#include "ops/data_movement/fill/picked_size.h"

#include <optional>

namespace velt::graph_compiler::op {

// Writes start, start + step, ... up to, but not including `end`. A bound without a value is the input of its name.
class range_1d : public Operation {
 public:
  std::optional<model_number> start, end, step;

  std::string to_string() const override;
  int validate() override;
  // The bounds determine the number of elements, and fp16 can only count to 2048.
  bool requires_fp32(std::string_view, VELTDataType) const override { return true; }
  // If `end` is a size or the number of elements of a tensor, reads it from the tensor directly.
  bool find_fusion() override { return find_tensor_size_end().has_value(); }
  bool apply_fusion() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  std::optional<picked_size> find_tensor_size_end() const;  // all elements if `index` is null
  struct bound { const char* name; const std::optional<model_number>& value; };
  std::array<bound, 3> bounds() const { return {{{"start", start}, {"end", end}, {"step", step}}}; }
};

// Writes a range of integers. It ends at size number "index" of the tensor "end", or, without this input, at its number
// of elements.
class range_1d_like : public Operation {
 public:
  int32_t start = 0, step = 1;

  std::string to_string() const override;
  int validate() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
