// Slices move up past operations that compute each element on its own, so that these compute no more than is needed.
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

// Whether a slice takes all of a dimension, as far as can be told.
bool is_whole(const slice_expression::axis_bounds& axis, int64_t size) {
  const auto is_at = [](const slice_expression::bound& bound, int64_t place) {
    return bound.kind == slice_bound_kind::whole || (bound.is_constant() && place >= 0 && bound.value == place);
  };
  return is_at(axis.begin, 0) && is_at(axis.end, size) && axis.stride == 1;
}

// For each dimension of an operand that of the result which goes along with it; `repeated` for those of size 1 that
// have none, or serve all of its elements.
constexpr size_t repeated = ~size_t{0};
using DimensionMap = std::vector<size_t>;

// Sizes that are not known may turn out to be 1: then others decide how large the result is.
bool decides_alone(const Operation& op, const Tensor& operand, size_t from_end) {
  return std::ranges::all_of(op.inputs(), [&](const auto& input) {
    const Tensor* other = input.second;
    return other == &operand || other->rank() < from_end || other->shape[other->rank() - from_end] == 1;
  });
}

std::optional<DimensionMap> map_elementwise(const Operation& op, const Tensor& operand, const Tensor& result) {
  DimensionMap map;
  for (size_t from_end = operand.rank(); from_end > 0; --from_end) {
    const int64_t size = operand.shape[operand.rank() - from_end];
    const size_t k = result.rank() - from_end;
    if (size == 1 && result.shape[k] != 1) map.push_back(repeated);
    else if (size == result.shape[k] && (size >= 0 || decides_alone(op, operand, from_end))) map.push_back(k);
    else return std::nullopt;
  }
  return map;
}

// Copies add and drop dimensions of size 1, which the slice has to leave as they are. The run finds those that are added
// by their size: the result has to tell it.
std::optional<DimensionMap> map_copy(const op::copy& copy, const slice_expression& slice) {
  const Tensor &from = *copy.input("input"), &to = *copy.output("output");
  DimensionMap map(from.rank(), repeated);
  size_t k = 0;
  const auto skip_units = [&] {
    for (; k < to.rank() && to.shape[k] == 1; ++k)
      if (!is_whole(slice.axes[k], 1) || slice.output("output")->shape[k] != 1) return false;
    return true;
  };
  for (size_t i = 0; i < from.rank(); ++i) {
    if (from.shape[i] == 1 || (copy.dropped >> i & 1)) continue;
    if (!skip_units() || k == to.rank() || to.shape[k] != from.shape[i]) return std::nullopt;
    map[i] = k++;
  }
  return skip_units() && k == to.rank() ? std::optional(map) : std::nullopt;
}

class sliding {
 public:
  explicit sliding(Function& function) : function_(function) {}

  bool run() {
    function_.visit_operations([&](Operation* op) {
      auto* slice = dynamic_cast<slice_expression*>(op);
      const Operation* producer = slice ? producer_before(*slice) : nullptr;
      if (producer && producer->is_elementwise()) open_.push_back(slice);
      return 0;
    });
    bool changed = false;
    while (!open_.empty()) {
      slice_expression& slice = *open_.back();
      open_.pop_back();
      Operation* producer = producer_before(slice);
      changed |= producer && slide_past(*producer, slice);
    }
    return changed;
  }

 private:
  struct SlicedOperand { std::string name; Tensor* tensor; DimensionMap map; };

  // What computes the slice's input for the slice alone.
  Operation* producer_before(const slice_expression& slice) const {
    const Tensor* input = slice.input("input");
    const bool squeezes = std::ranges::any_of(
        slice.axes, [](const auto& axis) { return axis.end.kind == slice_bound_kind::squeeze; });
    return !squeezes && sole_user(input) == &slice ? function_.sole_producer_of(input) : nullptr;
  }

  bool slide_past(Operation& op, slice_expression& slice) {
    const auto* copy = dynamic_cast<const op::copy*>(&op);
    if (!copy && !op.is_elementwise()) return false;
    // An add that took over casts needs known sizes.
    const auto* binary = dynamic_cast<const op::binary_arithmetic*>(&op);
    if (binary && binary->mixed_precision && slice.output("output")->has_dynamic_shape()) return false;
    std::vector<SlicedOperand> operands;
    for (const auto& [name, bound] : op.inputs()) {
      Tensor* tensor = bound;
      if (!name.starts_with("input") || tensor->rank() == 0) continue;
      auto map = copy ? map_copy(*copy, slice) : map_elementwise(op, *tensor, *slice.input("input"));
      if (!map) return false;
      const bool is_cut = std::ranges::any_of(
          *map, [&](size_t k) { return k != repeated && !is_whole(slice.axes[k], slice.input("input")->shape[k]); });
      if (is_cut && !is_arranged_type(tensor->data_type)) return false;
      if (is_cut) operands.push_back({name, tensor, std::move(*map)});
    }
    const std::string ending = copy ? ", op=" + std::to_string(op.id) + "}" : "}";
    for (const SlicedOperand& operand : operands) op.set_input(operand.name, add_slice(slice, operand, ending));
    Tensor* result = slice.output("output");
    function_.drop_operation(&slice);
    op.set_output("output", result);
    return true;
  }

  // The part of an operand that the slice needs.
  Tensor* add_slice(const slice_expression& slice, const SlicedOperand& operand, const std::string& ending) {
    auto made = std::make_unique<slice_expression>();
    made->kind = slice.kind;
    made->type = slice.type;
    made->location = slice.location;
    made->set_input("input", operand.tensor);
    size_list sizes;
    for (const size_t k : operand.map) {
      sizes.push_back(k == repeated ? 1 : slice.output("output")->shape[k]);
      auto& axis = made->axes.emplace_back();
      if (k == repeated) {
        axis.begin.kind = axis.end.kind = slice_bound_kind::whole;
        continue;
      }
      axis = slice.axes[k];
      for (slice_expression::bound* bound : {&axis.begin, &axis.end})
        if (bound->refers())
          bound->tensor = made->bound_input(slice.input(slice_expression::bound_name(bound->tensor)));
    }
    Tensor* part = add_clone(function_, *operand.tensor, "sliced{" + std::string(operand.tensor->name()) + ending);
    part->set_shape(std::move(sizes));
    made->set_output("output", part);
    open_.push_back(function_.add(std::move(made)));
    return part;
  }

  Function& function_;
  std::vector<slice_expression*> open_;            // they may move further up
};

}  // namespace

int slice_slide_pass(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions) {
    const uint32_t wanted = function->options()->get_predefined_optimizations();
    if (wanted == PredefinedOptimization::KORV || wanted == PredefinedOptimization::KORV_noint4)
      changed |= sliding(*function).run();
  }
  return changed;
}

}  // namespace velt::graph_compiler
