// Moves slices before elementwise operations, so that the elementwise operations only compute the elements that the
// slice selects.
#include "frontend/passes/passes.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/traversal.h"
#include "ops/arithmetic/binary_op.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/slice/slice_expression_op.h"
#include "ops/data_movement/static_copy.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

using op::slice_expression;

// Whether the slice is known to select all elements along a dimension of this size.
bool covers_dimension(const slice_expression::axis_bounds& axis, int64_t size) {
  const auto is_at_position = [](const slice_expression::bound& bound, int64_t position) {
    return bound.kind == slice_bound_kind::omitted || (bound.is_constant() && position >= 0 && bound.value == position);
  };
  return is_at_position(axis.begin, 0) && is_at_position(axis.end, size) && axis.stride == 1;
}

// For each dimension of an operand, the corresponding dimension of the result. The value is `broadcast_dimension` if
// the operand is broadcast along the dimension, or if the result doesn't have the dimension.
constexpr size_t broadcast_dimension = ~size_t{0};
using DimensionMap = std::vector<size_t>;

// Whether a size of the result only depends on this operand. If another operand has a size other than 1, it could
// determine the size, since a dynamic size of this operand may be 1 at run time.
bool determines_result_size_alone(const Operation& op, const Tensor& operand, size_t axis_from_end) {
  return std::ranges::all_of(op.inputs(), [&](const auto& input) {
    const Tensor* other = input.second;
    return other == &operand || other->rank() < axis_from_end || other->shape[other->rank() - axis_from_end] == 1;
  });
}

// Returns the result's dimension for each dimension of an elementwise operation's operand, or `broadcast_dimension` if
// the operand is broadcast there. Shapes are aligned at their last dimensions: in a result [2, 5, 3], an operand [1, 3]
// is broadcast along dimension 1, and its last dimension is dimension 2 of the result. Returns nullopt if it depends on
// dynamic sizes whether the operand is broadcast.
std::optional<DimensionMap> map_elementwise_dimensions(const Operation& op, const Tensor& operand,
                                                       const Tensor& result) {
  DimensionMap dimension_map;
  for (size_t axis_from_end = operand.rank(); axis_from_end > 0; --axis_from_end) {
    const size_t result_axis = result.rank() - axis_from_end;
    const int64_t size = operand.shape[operand.rank() - axis_from_end];
    const int64_t result_size = result.shape[result_axis];
    const bool is_broadcast = size == 1 && result_size != 1;
    if (is_broadcast) {
      dimension_map.push_back(broadcast_dimension);
      continue;
    }
    const bool is_dynamic = size < 0;
    if (size != result_size) return std::nullopt;
    if (is_dynamic && !determines_result_size_alone(op, operand, axis_from_end)) return std::nullopt;
    dimension_map.push_back(result_axis);
  }
  return dimension_map;
}

// Returns the dimension of a copy's output for each dimension of its input, or `broadcast_dimension` if there is none.
// The copy may add or remove dimensions of size 1, so the other dimensions correspond to each other in their order. An
// input [5, 1, 3] that is copied to an output [1, 5, 3] has the dimensions 1, none and 2 of the output.
//
// The caller moves `slice` from after the copy to before it. Returns nullopt if this slice changes the dimensions that
// the copy adds. At run time, added dimensions are identified by their size, so the sliced output must also have a
// static size of 1 there.
std::optional<DimensionMap> map_copied_dimensions(const op::copy& copy, const slice_expression& slice) {
  const Tensor& input = *copy.input("input");
  const Tensor& output = *copy.output("output");
  const Tensor& slice_output = *slice.output("output");
  std::vector<size_t> output_axes;
  for (size_t axis = 0; axis < output.rank(); ++axis) {
    const bool may_be_added = output.shape[axis] == 1;
    if (!may_be_added) {
      output_axes.push_back(axis);
      continue;
    }
    // The slice may declare a dynamic size though it selects the whole dimension.
    const bool stays_unchanged = covers_dimension(slice.axes[axis], 1) && slice_output.shape[axis] == 1;
    if (!stays_unchanged) return std::nullopt;
  }

  DimensionMap dimension_map(input.rank(), broadcast_dimension);
  size_t mapped_count = 0;
  for (size_t axis = 0; axis < input.rank(); ++axis) {
    // The copy may also remove dimensions of dynamic size, which are 1 at run time.
    const bool is_dropped = ((copy.dropped_axes >> axis) & 1) != 0;
    if (input.shape[axis] == 1 || is_dropped) continue;
    if (mapped_count == output_axes.size()) return std::nullopt;
    const size_t output_axis = output_axes[mapped_count];
    if (output.shape[output_axis] != input.shape[axis]) return std::nullopt;
    dimension_map[axis] = output_axis;
    ++mapped_count;
  }
  if (mapped_count != output_axes.size()) return std::nullopt;
  return dimension_map;
}

class slice_mover {
 public:
  explicit slice_mover(Function& function) : function_(function) {}

  // Moves slices of elementwise results to before the elementwise operations, so that these only compute the selected
  // elements. Moves each slice as far as possible, also before copies. Returns whether the function changed.
  // `try_move_slice_before` appends the new slices to `worklist_`.
  bool move_slices() {
    for_each_operation_in_block(function_, [&](Operation& op) {
      auto* slice = dynamic_cast<slice_expression*>(&op);
      const Operation* producer = slice ? find_movable_producer(*slice) : nullptr;
      if (producer && producer->is_elementwise()) worklist_.push_back(slice);
    });
    bool changed = false;
    while (!worklist_.empty()) {
      slice_expression& slice = *worklist_.back();
      worklist_.pop_back();
      Operation* producer = find_movable_producer(slice);
      if (producer && try_move_slice_before(*producer, slice)) changed = true;
    }
    return changed;
  }

 private:
  struct SlicedOperand { std::string name; Tensor* tensor; DimensionMap dimension_map; };

  // Returns the producer of the slice's input. Returns null if the input has other consumers, or if the slice removes
  // dimensions.
  Operation* find_movable_producer(const slice_expression& slice) const {
    const auto removes_dimension = [](const slice_expression::axis_bounds& axis) {
      return axis.end.kind == slice_bound_kind::squeeze;
    };
    if (std::ranges::any_of(slice.axes, removes_dimension)) return nullptr;
    const Tensor* input = slice.input("input");
    const bool has_other_consumers = find_sole_user(input) != &slice;
    return has_other_consumers ? nullptr : function_.find_sole_producer(input);
  }

  // Moves a slice from after an elementwise operation or a copy to before it, so that the operation only computes the
  // elements that the slice selects. Each operand gets a slice of its own. Returns false and changes nothing if the
  // operation doesn't support this.
  bool try_move_slice_before(Operation& op, slice_expression& slice) {
    Tensor* const slice_output = slice.output("output");
    const bool is_copy = dynamic_cast<const op::copy*>(&op) != nullptr;
    if (!is_copy && !op.is_elementwise()) return false;
    // A binary operation with fused casts requires static sizes.
    const auto* binary = dynamic_cast<const op::binary_arithmetic*>(&op);
    if (binary && binary->mixed_precision && slice_output->has_dynamic_shape()) return false;
    const std::optional<std::vector<SlicedOperand>> operands = find_operands_to_slice(op, slice);
    if (!operands) return false;

    const std::string name_suffix = is_copy ? ", op=" + std::to_string(op.id) + "}" : "}";
    for (const SlicedOperand& operand : *operands) op.set_input(operand.name, add_slice(slice, operand, name_suffix));
    function_.discard_operation(&slice);
    op.set_output("output", slice_output);
    return true;
  }

  // Returns the operands of `op` of which only a part is needed if only the elements that `slice` selects are computed.
  // For each of them, `dimension_map` has the result's dimension for each of the operand's dimensions. Returns nullopt
  // if the needed part isn't known, or if slices don't support the type of an operand.
  std::optional<std::vector<SlicedOperand>> find_operands_to_slice(const Operation& op,
                                                                   const slice_expression& slice) const {
    const Tensor& result = *slice.input("input");
    const auto is_sliced = [&](size_t result_axis) {
      return result_axis != broadcast_dimension &&
             !covers_dimension(slice.axes[result_axis], result.shape[result_axis]);
    };
    const auto* copy = dynamic_cast<const op::copy*>(&op);
    std::vector<SlicedOperand> operands;
    for (const auto& [name, binding] : op.inputs()) {
      Tensor* const tensor = binding;
      const bool is_parameter = !name.starts_with("input");        // a constant scalar such as "epsilon"
      if (is_parameter || tensor->rank() == 0) continue;
      const std::optional<DimensionMap> dimension_map =
          copy ? map_copied_dimensions(*copy, slice) : map_elementwise_dimensions(op, *tensor, result);
      if (!dimension_map) return std::nullopt;
      if (!std::ranges::any_of(*dimension_map, is_sliced)) continue;
      if (!supports_data_movement(tensor->data_type)) return std::nullopt;
      operands.push_back({.name = name, .tensor = tensor, .dimension_map = *dimension_map});
    }
    return operands;
  }

  // Adds a slice operation that selects elements of an operand: those from which the selected elements of the original
  // slice are computed. In the dimensions that the operand and the sliced result have in common, the new slice has the
  // bounds of the original one. In all others, such as broadcast ones, it selects everything. Returns the output of the
  // new slice.
  Tensor* add_slice(const slice_expression& slice, const SlicedOperand& operand, const std::string& name_suffix) {
    auto new_slice = std::make_unique<slice_expression>();
    new_slice->kind = slice.kind;
    new_slice->type = slice.type;
    new_slice->location = slice.location;
    new_slice->set_input("input", operand.tensor);
    size_list sizes;
    for (const size_t result_axis : operand.dimension_map) {  // the dimension of the result for each one of the operand
      const bool is_broadcast = result_axis == broadcast_dimension;
      sizes.push_back(is_broadcast ? 1 : slice.output("output")->shape[result_axis]);
      new_slice->axes.push_back(is_broadcast ? whole_dimension() : copy_bounds(slice, result_axis, *new_slice));
    }
    Tensor* sliced_tensor =
        add_tensor_like(function_, *operand.tensor, "sliced{" + std::string(operand.tensor->name()) + name_suffix);
    sliced_tensor->set_shape(std::move(sizes));
    new_slice->set_output("output", sliced_tensor);
    worklist_.push_back(function_.add(std::move(new_slice)));
    return sliced_tensor;
  }

  // Returns bounds that select all elements along a dimension.
  static slice_expression::axis_bounds whole_dimension() {
    return {.begin = {.kind = slice_bound_kind::omitted}, .end = {.kind = slice_bound_kind::omitted}};
  }
  // Returns the bounds of `slice` along a dimension, for use in `new_slice`. Adds inputs to `new_slice` if the bounds
  // depend on tensors.
  static slice_expression::axis_bounds copy_bounds(const slice_expression& slice, size_t axis,
                                                   slice_expression& new_slice) {
    slice_expression::axis_bounds bounds = slice.axes[axis];
    for (slice_expression::bound* bound : {&bounds.begin, &bounds.end}) {
      if (!bound->depends_on_input()) continue;
      Tensor* const bound_tensor = slice.input(slice_expression::bounds_input_name(bound->input_index));
      bound->input_index = new_slice.add_bounds_input(bound_tensor);
    }
    return bounds;
  }

  Function& function_;
  std::vector<slice_expression*> worklist_;        // slices that could be moved further
};

}  // namespace

int slice_slide_pass(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions) {
    const uint32_t preset = function->options()->get_predefined_optimizations();
    const bool is_enabled = preset == PredefinedOptimization::KORV || preset == PredefinedOptimization::KORV_noint4;
    if (is_enabled && slice_mover(*function).move_slices()) changed = 1;
  }
  return changed;
}

}  // namespace velt::graph_compiler
