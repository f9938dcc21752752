#include "ops/data_movement/permute_op.h"

#include "foundation/target.h"
#include "graph/compiler/shape_check.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/data_movement/static_copy.h"
#include "qef/shape_rules.h"

#include <algorithm>
#include <numeric>

namespace velt::graph_compiler::op {

// --- permute -------------------------------------------------------------------------------------------------------

std::string permute::to_string() const {
  return output("output")->name() + " = permute(" + input("input")->name() + ", " + listed(perm) + ")";
}

int permute::validate() {
  const Tensor *from = input("input"), *to = output("output");
  if (!is_arranged_type(to->data_type)) return invalid(*this, unsupported, "operand type not supported by permute");
  if (from->data_type != to->data_type)
    return invalid(*this, unsupported, "permute requires input and output types to match");
  return check_result(*this, *to, QEF::shape_rules::transpose, shape_of(*from), perm);
}

std::vector<uint64_t> permute::output_axes() const {
  std::vector<uint64_t> order(perm.size());
  for (size_t k = 0; k < perm.size(); ++k) order[size_t(perm[k])] = k;
  return order;
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> permute::constexpr_replace_op() const {
  view from = view_of(*input("input"));
  velt::permute(from, output_axes());
  return replaced_by_copy(*this, copy_between(view_of(*output("output")), from));
}

SupportedUnits permute::supported_target_units() const {
  const Tensor *from = input("input"), *to = output("output");
  const target_hardware hardware = get_target_hardware(target_of(*this));
  if (!accelerators_of(*this)) return {};
  uint32_t mask = hardware.matrix_extension && !keeps_last_axis() ? SupportedUnits::SME : 0u;
  if (hardware.vxa_generation > 0) {
    const size_t last = perm.size() - 1;
    const auto is_large = [&] {
      const int64_t k = perm.back();
      return from->has_dynamic_shape() ||
             ((from->shape[size_t(k)] - 1) * from->strides[size_t(k)] + from->shape[last]) *
                     element_bits(to->data_type) >=
                 512;
    };
    const auto has_aligned_rows = [&] {
      const int64_t stride = to->strides[output_axes()[last]];
      return to->has_dynamic_shape() || (stride >= 0 && stride % 64 == 0);
    };
    const unsigned bits = element_bits(to->data_type);
    if (keeps_last_axis() ||
        (is_large() && (bits >= 16 || (bits == 8 && hardware.vxa_generation != 1 && has_aligned_rows()))))
      mask |= SupportedUnits::VXA;
  }
  const bool is_small = !from->has_dynamic_shape() && from->num_elements() < 8192;
  if (hardware.matrix_extension || mask == 0 || is_small) mask |= SupportedUnits::Default;
  return {mask, true};
}

// The matrix lies between the input's last dimension and the one that becomes the output's last; all others are
// batches.
int permute::generate_transpose(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) const {
  const Tensor *from = input("input"), *to = output("output");
  const std::vector<uint64_t> order = output_axes();
  const size_t last = perm.size() - 1, column = size_t(perm.back());
  std::vector<axis> batches;
  for (size_t k = 0; k < last; ++k)
    if (k != column) batches.push_back({size_t(from->shape[k]), to->strides[order[k]], from->strides[k]});
  const loop_nest<2> nest = plan_copy(batches);
  if (nest.run_length != 1) return 1;
  velt_graph_transpose_params record{};
  record.data_type = to->data_type;
  record.rows = size_t(from->shape[last]);
  record.cols = size_t(from->shape[column]);
  record.dst_row_stride = size_t(to->strides[order[last]]);
  record.src_col_stride = size_t(from->strides[column]);
  record.batch_rank = nest.rank;
  for (size_t k = 0; k < nest.rank; ++k) {
    record.batch_sizes[k] = nest.size[k];
    record.dst_batch_strides[k] = size_t(nest.stride[0][k]);
    record.src_batch_strides[k] = size_t(nest.stride[1][k]);
  }
  const uint32_t kernel = kernel_for(*this, unit, transpose_kernels, builder);
  split_transpose_work(record, kernel != transpose_kernels.generic || is_single_threaded(*this));
  IR::gen::Operation call = make_call(*this, tensors, kernel, {"output"}, {"input"});
  call.set_parameters(record);
  builder.add_operation(std::move(call));
  return 0;
}

int permute::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) {
  const Tensor *from = input("input"), *to = output("output");
  if (!any_operand_dynamic(*this)) {
    if (!keeps_last_axis() && generate_transpose(builder, tensors, unit) == 0) return 0;
    view seen = view_of(*from);
    velt::permute(seen, output_axes());
    const loop_nest<2> nest = copy_between(view_of(*to), seen);
    emit_copy(builder, *this, unit, nest, to->data_type, tensors.at(to), tensors.at(from),
              nest.run_length >= accelerator_run);
    return 0;
  }
  const uint32_t kernel =
      keeps_last_axis() ? KERNEL_COPY_PERMUTE_DYNAMIC : kernel_for(*this, unit, dynamic_transpose_kernels, builder);
  const bool is_accelerated = kernel != KERNEL_COPY_PERMUTE_DYNAMIC && kernel != dynamic_transpose_kernels.generic;
  if (is_accelerated && unit == TargetUnit::VXA && element_bits(to->data_type) == 8) tensors.at(to)->in_vxa_area = true;
  velt_graph_permute_params record{};
  record.single_thread = is_accelerated || is_single_threaded(*this);
  std::ranges::copy(output_axes(), record.output_axis);
  return emit(builder, *this, tensors, kernel, record, {"output"}, {"input"});
}

// --- reverse -------------------------------------------------------------------------------------------------------

std::string reverse::to_string() const {
  return output("output")->name() + " = reverse(x = " + input("input")->name() + ", axes = " + listed(axes) + ")";
}

int reverse::validate() {
  const Tensor *from = input("input"), *to = output("output");
  if (from->data_type != to->data_type || !is_arranged_type(to->data_type) ||
      (to->data_type == VELTDataTypeBFloat16 && !is_of_slice))
    return invalid(*this, unsupported, "reverse op only supports int8, uint8, int16, uint16, fp32, fp16, int32, bool");
  const QEF::shape sizes = shape_of(*from);
  if (!std::ranges::all_of(axes, [&](int32_t axis) { return axis >= 0 && axis < int32_t(sizes.rank); }))
    return invalid(*this, error, "reverse: an axis lies outside the " + std::to_string(sizes.rank) + " dimensions");
  return check_shape(*this, {}, sizes, *to);
}

bool reverse::apply_fusion() {
  Tensor *from = input("input"), *to = output("output");
  owner->drop_operation(this);
  insert_copy(*owner, {"identity", "internal.identity_replacing_reverse", location}, from, to)->attributes = attributes;
  return true;
}

uint32_t reverse::mask() const {
  uint32_t mask = 0;
  for (const int32_t axis : axes) mask |= 1u << axis;
  return mask;
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> reverse::constexpr_replace_op() const {
  view from = view_of(*input("input"));
  const ptrdiff_t offset = velt::reverse(from, mask());
  return replaced_by_copy(*this, copy_between(view_of(*output("output")), from), offset);
}

int reverse::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  const reverse_params record{static_cast<uint8_t>(mask()), is_single_threaded(*this), {}};
  return emit(builder, *this, tensors, KERNEL_REVERSE, record, {"output"}, {"input"});
}

// --- reverse_sequence ----------------------------------------------------------------------------------------------

std::string reverse_sequence::to_string() const {
  return output("output")->name() + " = reverse_sequence(x = " + input("input")->name() + ", lengths = " +
         input("lengths")->name() + ", seq_axis = " + std::to_string(seq_axis) +
         ", batch_axis = " + std::to_string(batch_axis) + ")";
}

int reverse_sequence::validate() {
  const Tensor *from = input("input"), *to = output("output"), *lengths = input("lengths");
  if (from->data_type != to->data_type || !is_arranged_type(to->data_type) || to->data_type == VELTDataTypeBFloat16)
    return invalid(*this, unsupported,
                  "reverse_sequence op only supports bool, int32, fp16, fp32, int16, int8, uint16, uint8");
  if (lengths->data_type != VELTDataTypeInt32 && lengths->data_type != VELTDataTypeInt16 &&
      lengths->data_type != VELTDataTypeInt8)
    return invalid(*this, unsupported, "reverse_sequence op only supports lengths of types: int32, int16, int8");
  return check_result(*this, *to, QEF::shape_rules::reverse_sequence, shape_of(*from), shape_of(*lengths), seq_axis,
                      batch_axis);
}

int reverse_sequence::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  return emit(builder, *this, tensors, KERNEL_REVERSE_SEQUENCE,
              velt_graph_reverse_sequence_params{seq_axis, batch_axis}, {"output"}, {"input", "lengths"});
}

Tensor* add_transposed(Subgraph& subgraph, const Operation& op, Tensor* matrices, std::string name) {
  auto turning = make_internal<permute>("permute", op.location);
  turning->perm.resize(matrices->rank());
  std::iota(turning->perm.begin(), turning->perm.end(), 0);
  std::swap(turning->perm.back(), turning->perm.rbegin()[1]);
  size_list shape = matrices->shape;
  std::swap(shape[shape.size() - 1], shape[shape.size() - 2]);
  Tensor* transposed = add_clone(subgraph, *matrices, std::move(name));
  transposed->set_shape(std::move(shape));
  turning->set_input("input", matrices);
  turning->set_output("output", transposed);
  subgraph.add_operation(std::move(turning));
  return transposed;
}

Operation* insert_reverse(Subgraph& subgraph, std::vector<int32_t> axes, Tensor* from, Tensor* to) {
  auto added = make_internal<reverse>("reverse");
  added->axes = std::move(axes);
  added->is_of_slice = true;
  added->set_input("input", from);
  added->set_output("output", to);
  return subgraph.add_operation(std::move(added));
}

}  // namespace velt::graph_compiler::op
