#include "ops/data_movement/slice/slice_update_op.h"

#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "ops/data_movement/alias_ops.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/static_copy.h"

#include <algorithm>

namespace velt::graph_compiler::op {

std::string slice_update::to_string() const {
  return output("output")->name() + " = slice_update(update=" + input("update")->name() + ", x=" +
         input("input")->name() + format_bounds() + ")";
}

int slice_update::validate() {
  if (const int status = slice_base::validate()) return status;
  if (input("update")->data_type != output("output")->data_type)
    return reject(*this, unsupported, "slice requires input and output types to match");
  return check_update_shape("update");
}

// --- States ---------------------------------------------------------------------------------------------------------

// Detects states that are streamed, and sets by how many bytes their start advances after each execution. A state is
// streamed if each execution of the graph reads all of the state, replaces a slice of it, and writes the result back.
// The start advances by the size of the slice.
int slice_update::detect_streaming() {
  const auto is_plain_copy = [](const Operation* op) {
    return dynamic_cast<const copy*>(op) && input_output_tensors_match(*op);
  };
  const Tensor *state_copy = storage_root(input("input")), *result = storage_root(output("output"));
  const auto reader_count =
      std::ranges::count_if(owner->users_of(state_copy), [&](Operation* op) { return op->reads(state_copy); });
  const Operation* state_reader = owner->find_sole_producer(state_copy);
  if (reader_count != 1 || !state_reader || !is_plain_copy(state_reader)) return 0;
  Tensor* state_tensor = state_reader->input("input");
  MutableTensor* state = state_tensor->as_mutable();
  if (!state || !owner->users_of(state).has_exactly(2) || !owner->find_sole_producer(result)) return 0;

  MutableTensor* written_state = nullptr;
  for (const Operation* user : owner->users_of(result))
    if (is_plain_copy(user) &&
        std::ranges::count(user->control_dependencies(), state_tensor,
                           [](const OperandBinding& binding) { return static_cast<Tensor*>(binding); }))
      written_state = user->output("output")->as_mutable();
  if (!written_state || written_state->first_version() != state->first_version()) return 0;

  const auto fail = [&](const char* text) { return reject(*this, unsupported, text), -1; };
  if (written_state->next_version()) return fail("StateMode=Streaming cannot determine streaming size");
  if (input("input")->has_dynamic_shape())
    return fail("StateMode=Streaming does not support dynamically sized states");
  const Tensor* update = input("update");
  size_t axis = 0, differing_axes = 0;
  for (size_t k = 0; update->rank() == state->rank() && k < state->rank(); ++k)
    if (state->shape[k] < 0 || state->shape[k] != update->shape[k]) axis = k, ++differing_axes;
  if (differing_axes != 1) return fail("StateMode=Streaming cannot determine streaming size and/or axis");
  MutableTensor* first_version = state->first_version();
  if (first_version->strides[axis] < 0) return fail("StateMode=Streaming cannot determine streaming size");
  const bool is_static = !has_dynamic_bounds() && !update->has_dynamic_shape();
  first_version->streaming_advance_by =
      is_static ? first_version->strides[axis] * update->shape[axis] * int64_t(element_bytes(first_version->data_type))
                : IR::dynamic_size;
  return 0;
}

// Makes this operation write the slice directly to the memory of the state, which already holds the previous values.
// All other elements then needn't be copied. If possible, the operation that computes "update" writes its result to the
// slice directly, and this operation is removed.
std::vector<Operation*> slice_update::make_in_place(Tensor* previous, const CanDelay& can_delay) {
  if (input("input") != previous) return {};
  Tensor *update = input("update"), *state = output("output");
  Operation* producer =
      find_sole_user(update) == this && !update->is_view() ? owner->find_sole_producer(update) : nullptr;
  // The operation that computes "update" can't write its result to the state directly if it also reads the state.
  if (is_dynamic() || !producer || producer->reads(previous) || !producer->carried_tensors().empty() ||
      !can_delay(*producer))
    return {this};
  const auto [nest, layout, offset] = plan_slice();
  auto state_slice = TensorView::make_view_of(*update, state);
  state_slice->strides.assign(layout.stride, layout.stride + layout.rank);
  state_slice->byte_offset += uint64_t(offset) * element_bytes(state->data_type);
  if (nest.run_count() == 0 || !producer->can_use_view(*update, *state_slice)) return {this};

  Tensor* slice_tensor = owner->add_tensor(std::move(state_slice));
  producer->rebind_outputs(update, slice_tensor);
  insert_alias_op(*this, state, slice_tensor, false);
  owner->discard_operation(this);
  return {producer};
}

// --- Code generation ------------------------------------------------------------------------------------------------

int slice_update::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  const Tensor *in = input("input"), *out = output("output");
  IR::gen::Operation call =
      make_kernel_call(*this, ir_tensors, KERNEL_COPY_SLICE_UPDATE_DYNAMIC, {"output"}, {"input", "update"});
  // The output may share the memory of "input". If it does, only the slice has to be written.
  call.layout_flags = {{ir_tensors.at(out), IR::in_use_after_operation},
                       {ir_tensors.at(in), IR::in_use_during_operation}};
  if (is_dynamic()) {
    for (const std::string_view name : dynamic_bound_names()) call.inputs.push_back(ir_tensors.at(input(name)));
    call.set_parameters(velt_graph_slice_update_dynamic_params{
        make_by_index_params(), has_single_thread_option(*this), {}, out->data_type});
  } else {
    const auto [nest, layout, offset] = plan_slice();
    if (uint64_t(offset) > UINT32_MAX) return reject(*this, error, "generated dst_offset is too large");
    if (nest.run_length >= min_accelerator_run)
      call.kernel_id = select_kernel(*this, unit, slice_update_kernels, builder);
    else call.kernel_id = slice_update_kernels.generic;
    const bool single_thread = has_single_thread_option(*this);
    velt_graph_slice_update_params params{
        copy_make_params(nest, single_thread, out->data_type),
        copy_make_params(plan_static_copy(view_of(*out), view_of(*in)), single_thread, out->data_type)};
    params.update_copy.dest_type = uint32_t(offset);
    call.set_parameters(params);
  }
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
