// Numbers at equal distances.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/fill/model_number.h"

#include <optional>

namespace velt::graph_compiler::op {

// start, start + step, ... before end. A bound without a number is the input of its name.
class range_1d : public Operation {
 public:
  std::optional<model_number> start, end, step;

  std::string to_string() const override;
  int validate() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  struct bound { const char* name; const std::optional<model_number>& value; };
  std::array<bound, 3> bounds() const { return {{{"start", start}, {"end", end}, {"step", step}}}; }
};

}  // namespace velt::graph_compiler::op
