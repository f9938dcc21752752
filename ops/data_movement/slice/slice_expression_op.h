// Slices whose bounds come from several tensors: each bound is a constant, an element of a tensor, or a size of a
// tensor.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/records.h"

namespace velt::graph_compiler::op {

class slice;

// Base class of operations that access a slice. Each bound of the slice is a constant, an element of a tensor, or a
// size of a tensor. These tensors are the inputs "bound0", "bound1", ...
class slice_expression_base : public Operation {
 public:
  struct bound {
    slice_bound_kind kind = slice_bound_kind::constant;
    uint8_t input_index = 0;                     // number i of the input "bound<i>" that supplies the bound
    int64_t value = 0;
    bool is_constant() const { return kind == slice_bound_kind::constant; }
    bool depends_on_input() const {
      return kind == slice_bound_kind::input_element || kind == slice_bound_kind::input_size;
    }
    uint16_t encode_kind() const { return static_cast<uint16_t>(static_cast<unsigned>(kind) << 8 | input_index); }
  };
  // Bounds and stride of a slice along one dimension. If `end` has the kind `squeeze`, only the element at `begin` is
  // selected.
  struct axis_bounds { bound begin, end; int64_t stride = 1; };
  std::vector<axis_bounds> axes;                 // axes[k] are the bounds for dimension k of "input"

  // Returns the number i of the input "bound<i>" that is `tensor`. Adds this input if there is none yet.
  uint8_t add_bounds_input(Tensor* tensor);
  static std::string bounds_input_name(size_t index) { return "bound" + std::to_string(index); }

 protected:
  struct formatted_bounds { std::string begins, ends, strides; };
  formatted_bounds format_bounds() const;
  int emit_call_with_bounds(IR::gen::Builder& builder, const TensorMap& ir_tensors, uint32_t kernel,
                            std::initializer_list<std::string_view> inputs) const;
};

// Copies the slice of "input" that the bounds select to "output".
class slice_expression : public slice_expression_base {
 public:
  std::string to_string() const override;
  int validate() override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  bool find_fusion() override { return !fuse_axes_with_consumer().empty(); }
  bool apply_fusion() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  // The bounds of a dimension after this slice was merged with the one that consumes its result. If `is_from_consumer`,
  // the bounds refer to the inputs "bound<i>" of that consumer.
  struct fused_axis { axis_bounds bounds; bool is_from_consumer; };
  std::vector<fused_axis> fuse_axes_with_consumer() const;
};

// A `slice` whose list of begins or ends is a concatenation of several tensors can become a `slice_expression`. This
// operation reads the bounds from these tensors directly, so that the concatenation becomes dead.
// `slice_to_expression_applies` returns whether `op` is such a slice, and `slice_to_expression` replaces it.
bool slice_to_expression_applies(const slice& op);
bool slice_to_expression(slice& op);

}  // namespace velt::graph_compiler::op
