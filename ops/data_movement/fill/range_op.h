// Ranges: numbers at equal distances.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/fill/model_number.h"
#include "ops/data_movement/fill/picked_size.h"

#include <optional>

namespace velt::graph_compiler::op {

// start, start + step, ... before end. A bound without a number is the input of its name.
class range_1d : public Operation {
 public:
  std::optional<model_number> start, end, step;

  std::string to_string() const override;
  int validate() override;
  // How many numbers there are follows from the bounds: fp16 counts to 2048.
  bool stays_fp32(std::string_view, VELTDataType) const override { return true; }
  // An end that is a size of a tensor, or the number of its elements, is read there.
  bool find_fusion() override { return measured_end().has_value(); }
  bool apply_fusion() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  std::optional<picked_size> measured_end() const;       // without an index: all elements
  struct bound { const char* name; const std::optional<model_number>& value; };
  std::array<bound, 3> bounds() const { return {{{"start", start}, {"end", end}, {"step", step}}}; }
};

// The same for whole numbers, up to dimension "index" of the tensor "end", or to the number of its elements.
class range_1d_like : public Operation {
 public:
  int32_t start = 0, step = 1;

  std::string to_string() const override;
  int validate() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
