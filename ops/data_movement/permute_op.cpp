#include "ops/data_movement/permute_op.h"

#include "foundation/target.h"
#include "graph/compiler/shape_check.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/data_movement/static_copy.h"
#include "qef/shape_rules.h"

#include <algorithm>
#include <numeric>

namespace velt::graph_compiler::op {

// Returns the loop nest over the matrices that a permutation transposes. They consist of the last dimension of `in` and
// of `column_axis`, so the nest has all other dimensions. Dimension k of `in` is dimension out_axes[k] of `out`.
static loop_nest<2> plan_matrices(const Tensor& out, const Tensor& in, const std::vector<uint64_t>& out_axes,
                                  size_t column_axis) {
  std::vector<copy_axis> axes;
  for (size_t k = 0; k + 1 < in.rank(); ++k) {
    if (k == column_axis) continue;
    axes.push_back({.size = size_t(in.shape[k]), .out_stride = out.strides[out_axes[k]], .in_stride = in.strides[k]});
  }
  return plan_copy(axes);
}

// --- permute -------------------------------------------------------------------------------------------------------

std::string permute::to_string() const {
  return output("output")->name() + " = permute(" + input("input")->name() + ", " + format_list(perm) + ")";
}

int permute::validate() {
  const Tensor *in = input("input"), *out = output("output");
  if (!supports_data_movement(out->data_type))
    return reject(*this, unsupported, "operand type not supported by permute");
  if (in->data_type != out->data_type)
    return reject(*this, unsupported, "permute requires input and output types to match");
  return infer_and_check_shape(*this, *out, QEF::shape_rules::transpose, shape_of(*in), perm);
}

std::vector<uint64_t> permute::input_to_output_axes() const {
  std::vector<uint64_t> result(perm.size());
  for (size_t k = 0; k < perm.size(); ++k) result[size_t(perm[k])] = k;
  return result;
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> permute::constexpr_replace_op() const {
  view in = view_of(*input("input"));
  velt::permute_view_axes(in, input_to_output_axes());
  return fold_copy_to_constant(*this, plan_static_copy(view_of(*output("output")), in));
}

// Whether the VXA, a matrix accelerator, supports this permutation, and is fast enough for it. It supports any
// permutation that keeps the last dimension. All others transpose matrices, which must have at least 512 bits, and
// elements of at least 8 bits.
bool permute::is_supported_by_vxa(int vxa_generation) const {
  constexpr int64_t min_matrix_bits = 512, row_alignment_bytes = 64;
  if (keeps_last_axis()) return true;
  const Tensor *in = input("input"), *out = output("output");
  const size_t last_axis = perm.size() - 1;
  const auto new_last_axis = static_cast<size_t>(perm.back());
  const unsigned type_bits = element_bits(out->data_type);

  if (!in->has_dynamic_shape()) {
    // The number of elements from the start of a transposed matrix to its end.
    const int64_t matrix_extent = (in->shape[new_last_axis] - 1) * in->strides[new_last_axis] + in->shape[last_axis];
    if (matrix_extent * type_bits < min_matrix_bits) return false;
  }
  if (type_bits >= 16) return true;
  // Elements of 8 bits need a newer VXA and aligned rows.
  if (type_bits != 8 || vxa_generation == 1) return false;
  if (out->has_dynamic_shape()) return true;
  const int64_t out_row_stride = out->strides[input_to_output_axes()[last_axis]];      // negative if it is unknown
  return out_row_stride >= 0 && out_row_stride % row_alignment_bytes == 0;
}

SupportedUnits permute::supported_target_units() const {
  constexpr int64_t min_accelerator_elements = 8192;
  const Tensor* in = input("input");
  const target_hardware hardware = get_target_hardware(target_of(*this));
  if (!available_accelerators(*this)) return {};
  uint32_t units = 0;
  if (hardware.matrix_extension && !keeps_last_axis()) units |= SupportedUnits::SME;
  if (hardware.vxa_generation > 0 && is_supported_by_vxa(hardware.vxa_generation)) units |= SupportedUnits::VXA;
  const bool is_small = !in->has_dynamic_shape() && in->num_elements() < min_accelerator_elements;
  if (hardware.matrix_extension || units == 0 || is_small) units |= SupportedUnits::Default;
  return {.unit_mask = units, .prefers_accelerator = true};
}

// Adds the permutation to the serialized graph as a transposition of many matrices. Their dimensions are the last
// dimension of the input and the one that becomes the last dimension of the output. The other dimensions are loops over
// the matrices (`batch_nest`). For example, a permutation from [N, H, C] to [N, C, H] transposes N matrices.
//
// Returns false, and adds nothing, if the other dimensions have contiguous runs, because a plain copy is faster then.
bool permute::try_to_add_transpose(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) const {
  const Tensor *in = input("input"), *out = output("output");
  const std::vector<uint64_t> out_axes = input_to_output_axes();
  const size_t last_axis = perm.size() - 1, column_axis = size_t(perm.back());
  const loop_nest<2> batch_nest = plan_matrices(*out, *in, out_axes, column_axis);
  if (batch_nest.run_length != 1) return false;
  velt_graph_transpose_params params{};
  params.data_type = out->data_type;
  // Rows and columns are those of the output matrix. The columns are contiguous in the input.
  params.rows = size_t(in->shape[last_axis]);
  params.cols = size_t(in->shape[column_axis]);
  params.dst_row_stride = size_t(out->strides[out_axes[last_axis]]);
  params.src_col_stride = size_t(in->strides[column_axis]);
  params.batch_rank = batch_nest.rank;
  for (size_t k = 0; k < batch_nest.rank; ++k) {
    params.batch_sizes[k] = batch_nest.size[k];
    params.dst_batch_strides[k] = size_t(batch_nest.stride[0][k]);
    params.src_batch_strides[k] = size_t(batch_nest.stride[1][k]);
  }
  const uint32_t kernel = select_kernel(*this, unit, transpose_kernels, builder);
  const bool is_accelerated = kernel != transpose_kernels.generic;
  // Only the kernel for processors splits the work for threads.
  const bool single_thread = is_accelerated || has_single_thread_option(*this);
  split_transpose_work(params, single_thread);
  emit_kernel_call(builder, *this, ir_tensors, kernel, params, {"output"}, {"input"});
  return true;
}

int permute::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  if (has_dynamic_operand(*this)) return generate_dynamic_ir(builder, ir_tensors, unit);
  if (!keeps_last_axis() && try_to_add_transpose(builder, ir_tensors, unit)) return 0;
  const Tensor *in = input("input"), *out = output("output");
  view permuted = view_of(*in);
  velt::permute_view_axes(permuted, input_to_output_axes());
  const loop_nest<2> nest = plan_static_copy(view_of(*out), permuted);
  const bool on_accelerator = nest.run_length >= min_accelerator_run;
  emit_copy(builder, *this, unit, nest, out->data_type, ir_tensors.at(out), ir_tensors.at(in), on_accelerator);
  return 0;
}

int permute::generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) const {
  const Tensor* out = output("output");
  const uint32_t kernel =
      keeps_last_axis() ? KERNEL_COPY_PERMUTE_DYNAMIC : select_kernel(*this, unit, dynamic_transpose_kernels, builder);
  const bool is_accelerated = kernel != KERNEL_COPY_PERMUTE_DYNAMIC && kernel != dynamic_transpose_kernels.generic;
  if (is_accelerated && unit == TargetUnit::VXA && element_bits(out->data_type) == 8)
    ir_tensors.at(out)->in_vxa_area = true;
  velt_graph_permute_params params{};
  params.single_thread = is_accelerated || has_single_thread_option(*this);
  std::ranges::copy(input_to_output_axes(), params.output_axis);
  return emit_kernel_call(builder, *this, ir_tensors, kernel, params, {"output"}, {"input"});
}

// --- reverse -------------------------------------------------------------------------------------------------------

std::string reverse::to_string() const {
  return output("output")->name() + " = reverse(x = " + input("input")->name() + ", axes = " + format_list(axes) + ")";
}

int reverse::validate() {
  const Tensor *in = input("input"), *out = output("output");
  const bool is_supported_type = supports_data_movement(out->data_type) &&
                                 (out->data_type != VELTDataTypeBFloat16 || replaces_slice);
  if (in->data_type != out->data_type || !is_supported_type)
    return reject(*this, unsupported, "reverse op only supports int8, uint8, int16, uint16, fp32, fp16, int32, bool");
  const QEF::shape sizes = shape_of(*in);
  if (!std::ranges::all_of(axes, [&](int32_t axis) { return axis >= 0 && axis < int32_t(sizes.rank); }))
    return reject(*this, error, "reverse: an axis lies outside the " + std::to_string(sizes.rank) + " dimensions");
  return check_inferred_shape(*this, {}, sizes, *out);
}

bool reverse::apply_fusion() {
  Tensor *in = input("input"), *out = output("output");
  owner->discard_operation(this);
  const copy_description description = {
      .kind = "identity", .type = "internal.identity_replacing_reverse", .location = location};
  insert_copy(*owner, description, in, out)->attributes = attributes;
  return true;
}

uint32_t reverse::axis_mask() const {
  uint32_t mask = 0;
  for (const int32_t axis : axes) mask |= 1u << axis;
  return mask;
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> reverse::constexpr_replace_op() const {
  view in = view_of(*input("input"));
  const ptrdiff_t offset = velt::reverse_view_axes(in, axis_mask());
  return fold_copy_to_constant(*this, plan_static_copy(view_of(*output("output")), in), offset);
}

int reverse::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const reverse_params params = {
      .axes = static_cast<uint8_t>(axis_mask()), .single_thread = has_single_thread_option(*this), .reserved = {}};
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_REVERSE, params, {"output"}, {"input"});
}

// --- reverse_sequence ----------------------------------------------------------------------------------------------

std::string reverse_sequence::to_string() const {
  return output("output")->name() + " = reverse_sequence(x = " + input("input")->name() + ", lengths = " +
         input("lengths")->name() + ", seq_axis = " + std::to_string(seq_axis) +
         ", batch_axis = " + std::to_string(batch_axis) + ")";
}

int reverse_sequence::validate() {
  const Tensor *in = input("input"), *out = output("output"), *lengths = input("lengths");
  const bool is_supported_type =
      supports_data_movement(out->data_type) && out->data_type != VELTDataTypeBFloat16;
  if (in->data_type != out->data_type || !is_supported_type)
    return reject(*this, unsupported,
                 "reverse_sequence op only supports bool, int32, fp16, fp32, int16, int8, uint16, uint8");
  if (!is_one_of(lengths->data_type, {VELTDataTypeInt32, VELTDataTypeInt16, VELTDataTypeInt8}))
    return reject(*this, unsupported, "reverse_sequence op only supports lengths of types: int32, int16, int8");
  return infer_and_check_shape(*this, *out, QEF::shape_rules::reverse_sequence, shape_of(*in), shape_of(*lengths),
                               seq_axis, batch_axis);
}

int reverse_sequence::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const velt_graph_reverse_sequence_params params = {.seq_axis = seq_axis, .batch_axis = batch_axis};
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_REVERSE_SEQUENCE, params, {"output"},
                          {"input", "lengths"});
}

// Adds a permutation that exchanges the last two dimensions, and keeps all others. Returns its result, a new tensor.
Tensor* add_transpose(Subgraph& subgraph, const Operation& op, Tensor* matrices, std::string name) {
  const size_t row_axis = matrices->rank() - 2, column_axis = matrices->rank() - 1;
  auto transpose = make_internal_op<permute>("permute", op.location);
  transpose->perm.resize(matrices->rank());
  std::iota(transpose->perm.begin(), transpose->perm.end(), 0);
  std::swap(transpose->perm[row_axis], transpose->perm[column_axis]);
  size_list shape = matrices->shape;
  std::swap(shape[row_axis], shape[column_axis]);
  Tensor* transposed = add_tensor_like(subgraph, *matrices, std::move(name));
  transposed->set_shape(std::move(shape));
  transpose->set_input("input", matrices);
  transpose->set_output("output", transposed);
  subgraph.add_operation(std::move(transpose));
  return transposed;
}

Operation* insert_reverse(Subgraph& subgraph, std::vector<int32_t> axes, Tensor* in, Tensor* out) {
  auto reversal = make_internal_op<reverse>("reverse");
  reversal->axes = std::move(axes);
  reversal->replaces_slice = true;
  reversal->set_input("input", in);
  reversal->set_output("output", out);
  return subgraph.add_operation(std::move(reversal));
}

}  // namespace velt::graph_compiler::op
