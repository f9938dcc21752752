/*
 * Turns reductions and prefix sums of a graph into kernel calls with parameters that the runtime
 * can store. The later steps rely on `validate`: it rejects types, axes and output shapes that the
 * kernels can't handle. A reduction of a constant can be folded, with the same planning code that
 * runs at execution. Otherwise `supported_target_units` weighs shape and hardware to say where a
 * reduction may run, and `generate_ir` picks the kernel for the unit it is given. Reduced axes are
 * passed on as a bit mask, so folding, size heuristics and kernels share one encoding. Prefix sums
 * have a single kernel and need no such choice.
 */
#include "ops/reduction/reduce_op.h"

#include "foundation/index_types.h"
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "kernels/reduction/reduction.h"
#include "ops/reduction/devices/kernelpool.h"
#include "ops/reduction/graph_reduction.h"
#include "ops/reduction/records.h"
#include "qef/shape_rules_layers.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

// Searches the table linearly. Entries without an operator name are skipped, as they can't be
// created from a graph operator. An unknown name isn't an error yet: the operation is still
// constructed, with `no_code` as its function.
VELTReductionFunction find_operator_function(std::string_view name) {
  for (const reduction_function& entry : reduction_functions)
    if (entry.operator_name && entry.operator_name == name) return entry.function;
  return no_code;
}

// Keeps a copy of the reduction for the generator, which runs after `constexpr_replace_op` has
// returned.
struct folded_reduction_params final : ComparableParams<folded_reduction_params> {
  graph_reduction reduction;

  explicit folded_reduction_params(const graph_reduction& reduction) : reduction(reduction) {}
  bool operator==(const folded_reduction_params&) const = default;
  // Equal parameters have equal functions, so they get equal hashes. Two sums over different axes
  // collide here, and only `operator==` tells them apart.
  uint64_t hash() const override { return reduction.function; }
};

// The cast below is unchecked, so this generator must be registered together with
// `folded_reduction_params`, as `constexpr_replace_op` does.
bool generate_reduced_constant(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                               const GeneratorParams* params) {
  const graph_reduction& reduction = static_cast<const folded_reduction_params*>(params)->reduction;
  // The plan is empty if the output's sizes don't match the input, and `value` would then throw.
  // The shape check in `validate` rules this out beforehand.
  plan_reduction_for_graph(reduction, view_of(output), view_of(inputs[0])).value().execute();
  return true;
}

// Describes a tensor for the special kernels of the matrix accelerator. Sizes are listed from the outermost axis on,
// but strides from the innermost one on. For example, a contiguous tensor has the sizes {2, 3, 4} and the strides {1,
// 4, 12}.
reduce_kernelpool_operand to_kernelpool_operand(const Tensor& tensor) {
  // Value initialization sets all fields to 0. Flags, address and the entries beyond the rank keep
  // this value. The arrays have room for eight axes, which limits the rank.
  reduce_kernelpool_operand operand{};
  const size_t rank = tensor.rank();
  operand.layout = first_major_layout(static_cast<uint32_t>(rank));
  operand.data_type = tensor.data_type;
  // A scalar is stored as a vector with one element.
  operand.size[0] = 1;
  operand.stride[0] = 1;
  for (size_t k = 0; k < rank; ++k) {
    operand.size[k] = static_cast<size_t>(tensor.shape[k]);
    operand.stride[rank - 1 - k] = static_cast<size_t>(tensor.strides[k]);
  }
  return operand;
}

// Returns the number of elements in the axes from `first` to `last` - 1, or `size_overflow`.
int64_t count_elements_in_axes(const Tensor& tensor, size_t first, size_t last) {
  // An empty range of axes counts as one element, the empty product. A scalar therefore has one
  // element too.
  int64_t count = 1;
  for (size_t k = first; k < last; ++k)
    if (__builtin_mul_overflow(count, tensor.shape[k], &count)) return size_overflow;
  return count;
}

// Whether the target has a matrix extension for which code can be compiled.
bool has_usable_matrix_extension(const target_hardware& hardware) {
  constexpr uint32_t first_usable_kind = 0x20000000;
  return hardware.matrix_extension >= first_usable_kind;
}

}  // namespace

// --- Reductions ------------------------------------------------------------------------------------------------------

reduce::reduce(std::string_view name) : function(find_operator_function(name)) {}

// The axes {0, 2} give 1 | 4 = 5. An axis that is listed twice sets the same bit again, so the
// order and repetition of axes don't matter. Masking with 31 keeps the shift within the width of
// the mask, since a longer shift is undefined.
uint32_t reduce::axis_mask() const {
  uint32_t mask = 0;
  for (const int64_t axis : axes) mask |= 1u << (axis & 31);
  return mask;
}

std::string reduce::to_string() const {
  // The lookup can fail because the constructor accepts unknown names. The text then shows
  // "undefined" instead of reading a null pointer.
  const reduction_function* const function_info = find_reduction_function(function);
  const bool has_operator = function_info && function_info->operator_name;
  const std::string operator_name = has_operator ? function_info->operator_name : "undefined";
  return output("output")->name() + " = " + operator_name + "(x=" + input("input")->name() + ")";
}

int reduce::validate() {
  const Tensor *in = input("input"), *out = output("output");
  // Index functions return positions rather than elements, so their output type is independent of
  // the input type. All other functions need equal types.
  if (returns_indices(function)) {
    if (out->data_type != VELTDataTypeInt32 && out->data_type != VELTDataTypeUInt16)
      return reject(*this, MessageLevel::unsupported,
                   "VELT only supports output type of int32 and uint16 for argmin/argmax");
  } else if (out->data_type != in->data_type) {
    return reject(*this, MessageLevel::unsupported, "reduce op requires input and output types to match");
  }
  if (!is_floating(in->data_type) && in->data_type != VELTDataTypeInt32)
    return reject(*this, MessageLevel::unsupported,
                  "reduce op only supports inputs of type fp16, bf16, fp32 or int32");
  if (const int status = infer_and_check_shape(*this, *out, QEF::shape_rules::reduce, shape_of(*in), axes, keep_dims))
    return status;
  // This check uses `axes` to index the input's shape, so it has to follow the shape rule, which
  // gets the same axes. An axis with n elements yields indices up to n - 1: uint16 can't represent
  // the last index of an axis with 100000 elements. `plan_reduce_op` repeats the check with the
  // sizes at run time.
  if (!returns_indices(function)) return 0;
  for (const int64_t axis : axes)
    if (!can_hold_indices(out->data_type, in->shape[axis]))
      return reject(*this, MessageLevel::unsupported, index_type_too_small);
  return 0;
}

// Replaces the reduction of a constant by another constant. `generate_reduced_constant` computes its elements when the
// graph is written.
std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> reduce::constexpr_replace_op() const {
  const graph_reduction reduction = {
      .function = function,
      .axes = axis_mask(),
      .keep_dims = keep_dims,
      .epsilon = 0,
      .threads = 1,
      .compute_type = compute_type};
  // The new constant starts with the name, type and shape of the output that it replaces.
  auto constant = std::make_unique<TensorConstant>(*output("output"));
  constant->set_name("cast_literal(of:" + constant->name() + ")");
  // The cast requires a constant input. The generator gets its source and a shared copy of the
  // parameters, so it doesn't depend on this operation later.
  constant->set_generator(generate_reduced_constant, {static_cast<const TensorConstant*>(input("input"))->source},
                          std::make_shared<folded_reduction_params>(reduction));
  return fold_to_constant(*this, std::move(constant));
}

// Whether a reduction is too small for the matrix extension to be faster. The innermost axes that are all reduced or
// all kept need at least 256 elements. If they are reduced, all other axes have to be kept, and need at least 16
// elements.
bool reduce::is_too_small_for_matrix_extension() const {
  constexpr int64_t min_inner_elements = 256, min_outer_elements = 16;
  const Tensor& in = *input("input");
  const size_t rank = in.rank();
  const auto is_reduced = [axes = axis_mask()](size_t axis) { return (axes >> axis & 1) != 0; };
  const bool are_inner_axes_reduced = rank != 0 && is_reduced(rank - 1);
  // Walks outwards while axes are in the same state as the innermost one. For the shape {32, 64,
  // 8} with axes 1 and 2 reduced, the inner block begins at axis 1 and has 512 elements. The 32
  // outer elements suffice as well, so the result is false. With 8 outer elements it would be
  // true.
  size_t inner_axes_begin = rank;
  while (inner_axes_begin > 0 && is_reduced(inner_axes_begin - 1) == are_inner_axes_reduced) --inner_axes_begin;
  if (count_elements_in_axes(in, inner_axes_begin, rank) < min_inner_elements) return true;
  // With kept inner axes, the outer ones don't matter: reducing axis 0 of {4, 512} passes with 512
  // inner elements.
  if (!are_inner_axes_reduced) return false;

  const bool has_outer_axes = inner_axes_begin != 0;
  // A reduction of all axes ends here and counts as too small, whatever its size.
  if (!has_outer_axes) return true;
  for (size_t axis = 0; axis < inner_axes_begin; ++axis)
    if (is_reduced(axis)) return true;
  return count_elements_in_axes(in, 0, inner_axes_begin) < min_outer_elements;
}

// Returns the kernel id for the matrix extension, or 0 if the function or type isn't supported there.
uint32_t reduce::find_matrix_extension_kernel() const {
  // Sums of int32 elements and index functions have the general id KERNEL_REDUCE, which has no
  // counterpart for the extension. Neither have maxima and minima of bf16 elements. The result 0
  // is unambiguous because the ids of reduction kernels begin at 0x800.
  const VELTDataType type = input("input")->data_type;
  const ReductionKernel kernel = find_reduction_kernel(function, type);
  if (kernel == KERNEL_REDUCE_FP_SUM) return KERNEL_REDUCE_FP_SUM_SME;
  if (kernel == KERNEL_REDUCE_MIN_MAX && type != VELTDataTypeBFloat16) return KERNEL_REDUCE_MIN_MAX_SME;
  return 0;
}

SupportedUnits reduce::supported_target_units() const {
  const SupportedUnits only_default_unit = {};
  if (get_target_hardware(target_of(*this)).matrix_extension == 0) return only_default_unit;
  uint32_t units = SupportedUnits::Default;
  if (find_matrix_extension_kernel() != 0) units |= SupportedUnits::SME;
  // Must precede the size heuristic, which needs known sizes. With a dynamic shape the extension
  // is still offered where a kernel exists, but not preferred.
  if (input("input")->has_dynamic_shape()) return {.unit_mask = units, .prefers_accelerator = false};
  if (is_too_small_for_matrix_extension()) return only_default_unit;
  return {.unit_mask = units, .prefers_accelerator = true};
}

// The extension's kernel needs three things: a supported function and type, the matching unit, and
// a target with usable instructions. If one is missing, the ordinary kernel for the function and
// type takes over, so there is always a valid id.
uint32_t reduce::choose_kernel_id(TargetUnit unit) const {
  const uint32_t extension_kernel = find_matrix_extension_kernel();
  const bool uses_matrix_extension = extension_kernel != 0 && unit == TargetUnit::SME &&
                                     has_usable_matrix_extension(get_target_hardware(target_of(*this)));
  return uses_matrix_extension ? extension_kernel : find_reduction_kernel(function, input("input")->data_type);
}

// On targets with the matrix accelerator VXA, some shapes have special kernels, the "kernel pool". They are only used
// if the processor has no usable matrix extension.
int reduce::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  const target_hardware hardware = get_target_hardware(target_of(*this));
  if (hardware.vxa_generation > 0 && !has_usable_matrix_extension(hardware)) {
    const reduce_kernelpool_parameters params = {
        .input = to_kernelpool_operand(*input("input")),
        .output = to_kernelpool_operand(*output("output")),
        .weights = {},
        .function = function,
        .epsilon = 0,
        .axes = axis_mask(),
        .single_thread = has_single_thread_option(*this),
        .reserved = {}};
    // The pool decides by exact shape, types and target. A match comes with its own record, which
    // is stored in place of `velt_graph_reduce_params`. Without a match, control falls through to
    // the kernels for arbitrary shapes.
    if (const auto kernel = reduce_kernelpool_choose_kernel(params, target_of(*this)))
      return emit_kernel_call(builder, *this, ir_tensors, kernel->id, kernel->record, {"output"}, {"input"});
  }
  // `is_valid_operation` checks these parameters against the operands again when they come from a
  // serialized graph, so the meaning of `axes` and `keep_dims` must stay the same in both places.
  const velt_graph_reduce_params params = {
      .single_thread = has_single_thread_option(*this),
      .reserved = {},
      .compute_type = compute_type,
      .function = function,
      .epsilon = 0,
      .keep_dims = keep_dims,
      .padding = {},
      .axes = axis_mask()};
  return emit_kernel_call(builder, *this, ir_tensors, choose_kernel_id(unit), params, {"output"}, {"input"});
}

// --- Prefix sums -----------------------------------------------------------------------------------------------------

std::string prefix_sum::to_string() const {
  return output("output")->name() + " = prefix_sum(" + input("input")->name() + " , axis=" + std::to_string(axis) +
         ", exclusive = " + (exclusive ? "1" : "0") + ", reverse = " + (reverse ? "1" : "0") + ")";
}

int prefix_sum::validate() {
  const VELTDataType type = input("input")->data_type;
  if (type != VELTDataTypeFloat16 && type != VELTDataTypeFloat32 && type != VELTDataTypeInt32)
    return reject(*this, MessageLevel::error, "prefix_sum only supports INT32, FP16 and FP32 operands");
  // The compute type may be unset or equal the element type. The one exception is fp16 summed in
  // fp32; fp32 summed in fp16 or int32 in fp32 is rejected.
  const bool has_default_compute_type = compute_type == no_data_type || compute_type == type;
  const bool sums_fp16_in_fp32 = type == VELTDataTypeFloat16 && compute_type == VELTDataTypeFloat32;
  if (!has_default_compute_type && !sums_fp16_in_fp32)
    return reject(*this, MessageLevel::error,
                 "prefix_sum does not support specified type/minimum_compute_type combination");
  if (output("output")->data_type != type)
    return reject(*this, MessageLevel::error, "prefix_sum required input and output types to match");
  // `axis` is unsigned, so one comparison suffices. It also rejects scalars, which have no axis to
  // sum along, and ensures that the axis survives the narrowing to 32 bits in `generate_ir`.
  if (axis >= input("input")->rank())
    return reject(*this, MessageLevel::error, "prefix_sum: the axis lies outside the input");
  return check_output_has_input_shape(*this);
}

int prefix_sum::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  // An unset compute type is replaced by the output's type, which `validate` requires to equal the
  // input's. The stored parameters thus name a concrete type.
  const velt_graph_prefix_sum_params params = {
      .exclusive = exclusive,
      .reverse = reverse,
      .reserved = 0,
      .axis = static_cast<uint32_t>(axis),
      .single_thread = has_single_thread_option(*this),
      .padding = {},
      .compute_type = compute_type ? compute_type : output("output")->data_type};
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_MISC_PREFIX_SUM, params, {"output"}, {"input"});
}

}  // namespace velt::graph_compiler::op
