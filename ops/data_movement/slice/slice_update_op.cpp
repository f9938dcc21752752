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
         input("input")->name() + list_bounds() + ")";
}

int slice_update::validate() {
  if (const int refused = slice_base::validate()) return refused;
  if (input("update")->data_type != output("output")->data_type)
    return invalid(*this, unsupported, "slice requires input and output types to match");
  return check_replaced_part("update");
}

// --- States --------------------------------------------------------------------------------------------------------

// A state streams when every execution reads all of it, replaces a part of it, and writes that back: then it moves on
// by the part's size.
int slice_update::detect_streaming() {
  const auto is_plain_copy = [](const Operation* op) {
    return dynamic_cast<const copy*>(op) && input_output_tensors_match(*op);
  };
  const Tensor *snapshot = storage_root(input("input")), *result = storage_root(output("output"));
  const auto readers =
      std::ranges::count_if(owner->users_of(snapshot), [&](Operation* op) { return op->reads(snapshot); });
  const Operation* read = owner->sole_producer_of(snapshot);
  if (readers != 1 || !read || !is_plain_copy(read)) return 0;
  Tensor* source = read->input("input");
  MutableTensor* state = source->as_mutable();
  if (!state || !owner->users_of(state).has(2) || !owner->sole_producer_of(result)) return 0;

  MutableTensor* written = nullptr;
  for (const Operation* user : owner->users_of(result))
    if (is_plain_copy(user) &&
        std::ranges::count(user->order_after(), source, [](const Binding& b) { return static_cast<Tensor*>(b); }))
      written = user->output("output")->as_mutable();
  if (!written || written->first() != state->first()) return 0;

  const auto refuse_with = [&](const char* text) { return invalid(*this, unsupported, text), -1; };
  if (written->next()) return refuse_with("StateMode=Streaming cannot determine streaming size");
  if (input("input")->has_dynamic_shape())
    return refuse_with("StateMode=Streaming does not support dynamically sized states");
  const Tensor* update = input("update");
  size_t axis = 0, differing = 0;
  for (size_t k = 0; update->rank() == state->rank() && k < state->rank(); ++k)
    if (state->shape[k] < 0 || state->shape[k] != update->shape[k]) axis = k, ++differing;
  if (differing != 1) return refuse_with("StateMode=Streaming cannot determine streaming size and/or axis");
  MutableTensor* first = state->first();
  if (first->strides[axis] < 0) return refuse_with("StateMode=Streaming cannot determine streaming size");
  const bool known = !has_dynamic_bounds() && !update->has_dynamic_shape();
  first->streaming_advance_by =
      known ? first->strides[axis] * update->shape[axis] * int64_t(element_bytes(first->data_type)) : IR::dynamic_size;
  return 0;
}

// The state's memory holds the previous version, so only the part has to be written; by the operation that computes it,
// where it can.
std::vector<Operation*> slice_update::make_in_place(Tensor* previous, const can_wait& may) {
  if (input("input") != previous) return {};
  Tensor *update = input("update"), *state = output("output");
  Operation* producer = sole_user(update) == this && !update->is_view() ? owner->sole_producer_of(update) : nullptr;
  // Whoever reads the state itself would read what it has just written.
  if (is_dynamic() || !producer || producer->reads(previous) || !producer->carried_tensors().empty() || !may(*producer))
    return {this};
  const auto [nest, part, offset] = plan();
  auto place = TensorView::make_view_of(*update, state);
  place->strides.assign(part.stride, part.stride + part.rank);
  place->byte_offset += uint64_t(offset) * element_bytes(state->data_type);
  if (nest.run_count() == 0 || !producer->can_use_view(*update, *place)) return {this};

  Tensor* added = owner->add_tensor(std::move(place));
  producer->rebind_outputs(update, added);
  insert_alias_op(*this, state, added, false);
  owner->drop_operation(this);
  return {producer};
}

// --- Code ----------------------------------------------------------------------------------------------------------

int slice_update::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) {
  const Tensor *from = input("input"), *to = output("output");
  IR::gen::Operation call =
      make_call(*this, tensors, KERNEL_COPY_SLICE_UPDATE_DYNAMIC, {"output"}, {"input", "update"});
  // On the memory of the input only the part has to be written.
  call.layout_flags = {{tensors.at(to), IR::in_use_after}, {tensors.at(from), IR::in_use_during}};
  if (is_dynamic()) {
    for (const std::string_view name : dynamic_inputs()) call.inputs.push_back(tensors.at(input(name)));
    call.set_parameters(
        velt_graph_slice_update_dynamic_params{index_record(), is_single_threaded(*this), {}, to->data_type});
  } else {
    const auto [nest, part, offset] = plan();
    if (uint64_t(offset) > UINT32_MAX) return invalid(*this, error, "generated dst_offset is too large");
    if (nest.run_length >= accelerator_run) call.kernel_id = kernel_for(*this, unit, slice_update_kernels, builder);
    else call.kernel_id = slice_update_kernels.generic;
    const bool single_thread = is_single_threaded(*this);
    velt_graph_slice_update_params record{
        copy_make_params(nest, single_thread, to->data_type),
        copy_make_params(copy_between(view_of(*to), view_of(*from)), single_thread, to->data_type)};
    record.update_copy.dest_type = uint32_t(offset);
    call.set_parameters(record);
  }
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
