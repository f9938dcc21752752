// Moves slices before elementwise operations, so that the elementwise operations only compute the elements that the
// slice selects.
#include "frontend/passes/passes.h"
#include "graph/compiler/rewrite.h"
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

std::optional<DimensionMap> map_elementwise_dimensions(const Operation& op, const Tensor& operand,
                                                       const Tensor& result) {
  DimensionMap dimension_map;
  for (size_t axis_from_end = operand.rank(); axis_from_end > 0; --axis_from_end) {
    const int64_t size = operand.shape[operand.rank() - axis_from_end];
    const size_t result_axis = result.rank() - axis_from_end;
    if (size == 1 && result.shape[result_axis] != 1) dimension_map.push_back(broadcast_dimension);
    else if (size == result.shape[result_axis] &&
             (size >= 0 || determines_result_size_alone(op, operand, axis_from_end)))
      dimension_map.push_back(result_axis);
    else return std::nullopt;
  }
  return dimension_map;
}

// Maps the dimensions of a copy's input to those of its output. The copy may add or remove dimensions of size 1.
// Returns nullopt if the slice changes these dimensions. At run time, added dimensions are identified by their size, so
// the output must have a static size of 1 there.
std::optional<DimensionMap> map_copied_dimensions(const op::copy& copy, const slice_expression& slice) {
  const Tensor &input = *copy.input("input"), &copy_output = *copy.output("output");
  DimensionMap dimension_map(input.rank(), broadcast_dimension);
  size_t output_axis = 0;
  const auto try_skip_unit_dimensions = [&] {
    for (; output_axis < copy_output.rank() && copy_output.shape[output_axis] == 1; ++output_axis)
      if (!covers_dimension(slice.axes[output_axis], 1) || slice.output("output")->shape[output_axis] != 1)
        return false;
    return true;
  };
  for (size_t input_axis = 0; input_axis < input.rank(); ++input_axis) {
    if (input.shape[input_axis] == 1 || (copy.dropped_axes >> input_axis & 1)) continue;
    if (!try_skip_unit_dimensions() || output_axis == copy_output.rank() ||
        copy_output.shape[output_axis] != input.shape[input_axis])
      return std::nullopt;
    dimension_map[input_axis] = output_axis++;
  }
  return try_skip_unit_dimensions() && output_axis == copy_output.rank() ? std::optional(dimension_map) : std::nullopt;
}

class slice_mover {
 public:
  explicit slice_mover(Function& function) : function_(function) {}

  bool move_slices() {
    function_.visit_operations([&](Operation* op) {
      auto* slice = dynamic_cast<slice_expression*>(op);
      const Operation* producer = slice ? find_movable_producer(*slice) : nullptr;
      if (producer && producer->is_elementwise()) worklist_.push_back(slice);
      return 0;
    });
    bool changed = false;
    while (!worklist_.empty()) {
      slice_expression& slice = *worklist_.back();
      worklist_.pop_back();
      Operation* producer = find_movable_producer(slice);
      changed |= producer && try_move_slice_before(*producer, slice);
    }
    return changed;
  }

 private:
  struct SlicedOperand { std::string name; Tensor* tensor; DimensionMap dimension_map; };

  // Returns the producer of the slice's input. Returns null if the input has other consumers, or if the slice removes
  // dimensions.
  Operation* find_movable_producer(const slice_expression& slice) const {
    const Tensor* input = slice.input("input");
    const bool squeezes_axis = std::ranges::any_of(
        slice.axes, [](const auto& axis) { return axis.end.kind == slice_bound_kind::squeeze; });
    return !squeezes_axis && find_sole_user(input) == &slice ? function_.find_sole_producer(input) : nullptr;
  }

  bool try_move_slice_before(Operation& op, slice_expression& slice) {
    const auto* copy = dynamic_cast<const op::copy*>(&op);
    if (!copy && !op.is_elementwise()) return false;
    // A binary operation with fused casts requires static sizes.
    const auto* binary = dynamic_cast<const op::binary_arithmetic*>(&op);
    if (binary && binary->mixed_precision && slice.output("output")->has_dynamic_shape()) return false;
    std::vector<SlicedOperand> operands;
    for (const auto& [name, binding] : op.inputs()) {
      Tensor* tensor = binding;
      if (!name.starts_with("input") || tensor->rank() == 0) continue;
      auto dimension_map =
          copy ? map_copied_dimensions(*copy, slice) : map_elementwise_dimensions(op, *tensor, *slice.input("input"));
      if (!dimension_map) return false;
      const bool is_sliced = std::ranges::any_of(*dimension_map, [&](size_t k) {
        return k != broadcast_dimension && !covers_dimension(slice.axes[k], slice.input("input")->shape[k]);
      });
      if (is_sliced && !supports_data_movement(tensor->data_type)) return false;
      if (is_sliced) operands.push_back({name, tensor, std::move(*dimension_map)});
    }
    const std::string name_suffix = copy ? ", op=" + std::to_string(op.id) + "}" : "}";
    for (const SlicedOperand& operand : operands) op.set_input(operand.name, add_slice(slice, operand, name_suffix));
    Tensor* slice_output = slice.output("output");
    function_.discard_operation(&slice);
    op.set_output("output", slice_output);
    return true;
  }

  // Adds a slice that selects the elements of an operand from which the result of the original slice is computed.
  Tensor* add_slice(const slice_expression& slice, const SlicedOperand& operand, const std::string& name_suffix) {
    auto new_slice = std::make_unique<slice_expression>();
    new_slice->kind = slice.kind;
    new_slice->type = slice.type;
    new_slice->location = slice.location;
    new_slice->set_input("input", operand.tensor);
    size_list sizes;
    for (const size_t k : operand.dimension_map) {
      sizes.push_back(k == broadcast_dimension ? 1 : slice.output("output")->shape[k]);
      auto& axis = new_slice->axes.emplace_back();
      if (k == broadcast_dimension) {
        axis.begin.kind = axis.end.kind = slice_bound_kind::omitted;
        continue;
      }
      axis = slice.axes[k];
      for (slice_expression::bound* bound : {&axis.begin, &axis.end})
        if (bound->depends_on_input())
          bound->input_index =
              new_slice->add_bounds_input(slice.input(slice_expression::bounds_input_name(bound->input_index)));
    }
    Tensor* sliced_tensor =
        add_tensor_like(function_, *operand.tensor, "sliced{" + std::string(operand.tensor->name()) + name_suffix);
    sliced_tensor->set_shape(std::move(sizes));
    new_slice->set_output("output", sliced_tensor);
    worklist_.push_back(function_.add(std::move(new_slice)));
    return sliced_tensor;
  }

  Function& function_;
  std::vector<slice_expression*> worklist_;        // slices that could be moved further
};

}  // namespace

int slice_slide_pass(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions) {
    const uint32_t preset = function->options()->get_predefined_optimizations();
    if (preset == PredefinedOptimization::KORV || preset == PredefinedOptimization::KORV_noint4)
      changed |= slice_mover(*function).move_slices();
  }
  return changed;
}

}  // namespace velt::graph_compiler
