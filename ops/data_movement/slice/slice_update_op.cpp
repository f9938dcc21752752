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

namespace {

bool is_plain_copy(const Operation* op) { return dynamic_cast<const copy*>(op) && input_output_tensors_match(*op); }

// Returns the state whose value `state_copy` is, or null if there is none. Apart from the copy of the state's old value
// to `state_copy`, one other operation must use the state.
MutableTensor* find_read_state(const Subgraph& block, const Tensor* state_copy) {
  const auto reader_count =
      std::ranges::count_if(block.users_of(state_copy), [&](Operation* op) { return op->reads(state_copy); });
  const Operation* state_reader = block.find_sole_producer(state_copy);
  if (reader_count != 1 || !state_reader || !is_plain_copy(state_reader)) return nullptr;
  MutableTensor* state = state_reader->input("input")->as_state();
  return state && block.users_of(state).has_exactly(2) ? state : nullptr;
}

// Returns the state that `result` is written to after the old value of `state` was read, or null if there is none.
MutableTensor* find_written_state(const Subgraph& block, const Tensor* result, const Tensor* state) {
  const auto get_tensor = [](const OperandBinding& binding) { return static_cast<Tensor*>(binding); };
  MutableTensor* written_state = nullptr;
  for (const Operation* user : block.users_of(result)) {
    if (!is_plain_copy(user)) continue;
    const bool waits_for_read = std::ranges::count(user->control_dependencies(), state, get_tensor) != 0;
    if (waits_for_read) written_state = user->output("output")->as_state();
  }
  return written_state;
}

// Returns the only dimension in which the sizes of the state and of the update differ. A dynamic size of the state
// counts as different. Returns nullopt if there isn't exactly one such dimension.
std::optional<size_t> find_updated_axis(const Tensor& state, const Tensor& update) {
  if (update.rank() != state.rank()) return std::nullopt;
  std::optional<size_t> updated_axis;
  for (size_t k = 0; k < state.rank(); ++k) {
    if (state.shape[k] >= 0 && state.shape[k] == update.shape[k]) continue;
    if (updated_axis) return std::nullopt;
    updated_axis = k;
  }
  return updated_axis;
}

}  // namespace

// Detects states that are streamed, and sets by how many bytes their start advances after each execution. A state is a
// tensor that keeps its value between executions. It is streamed if each execution of the graph reads all of the state,
// replaces a slice of it, and writes the result back. The start advances by the size of the slice. This is only called
// if the options request streaming, so a state with an unsupported slice is an error.
//
// Each write to a state creates a new version of its tensor. A storage root is the tensor whose memory a view refers
// to.
int slice_update::detect_streaming() {
  const Tensor* result = storage_root(output("output"));
  const MutableTensor* state = find_read_state(*owner, storage_root(input("input")));
  if (!state || !owner->find_sole_producer(result)) return 0;
  const MutableTensor* written_state = find_written_state(*owner, result, state);
  if (!written_state || written_state->first_version() != state->first_version()) return 0;

  const auto fail = [&](const char* text) {
    reject(*this, unsupported, text);
    return -1;
  };
  // A next version means that another operation writes to the state after this one.
  if (written_state->next_version()) return fail("StateMode=Streaming cannot determine streaming size");
  if (input("input")->has_dynamic_shape())
    return fail("StateMode=Streaming does not support dynamically sized states");
  const Tensor* update = input("update");
  const std::optional<size_t> axis = find_updated_axis(*state, *update);
  if (!axis) return fail("StateMode=Streaming cannot determine streaming size and/or axis");
  MutableTensor* first_version = state->first_version();
  const int64_t stride = first_version->strides[*axis];
  if (stride < 0) return fail("StateMode=Streaming cannot determine streaming size");
  const bool is_static = !has_dynamic_bounds() && !update->has_dynamic_shape();
  const auto element_size = int64_t(element_bytes(first_version->data_type));
  first_version->streaming_advance_by = is_static ? stride * update->shape[*axis] * element_size : IR::dynamic_size;
  return 0;
}

// Makes this operation only write the slice to the memory of a state, a tensor that keeps its value between executions.
// The caller has made the next version of the state the output. If "input" is the previous version, both have the same
// memory, so no other elements are copied. If possible, the operation that computes "update" writes its result to the
// slice directly, and this operation is removed.
//
// Returns the operation that writes to the state from now on: this one or the producer of "update". It must run after
// all operations that read the previous values, and `can_delay` tells if an operation can. Returns an empty list if
// nothing changed.
std::vector<Operation*> slice_update::make_in_place(Tensor* previous, const CanDelay& can_delay) {
  if (input("input") != previous) return {};
  Tensor *update = input("update"), *state = output("output");
  const bool is_update_private = find_sole_user(update) == this && !update->is_view();
  if (!is_update_private || is_dynamic()) return {this};
  Operation* producer = owner->find_sole_producer(update);
  if (!producer || !producer->nested_subgraphs().empty()) return {this};
  // The operation that computes "update" can't write its result to the state directly if it also reads the state.
  if (producer->reads(previous) || !can_delay(*producer)) return {this};
  const auto [nest, layout, offset] = plan_slice();
  auto state_slice = TensorView::make_view_of(*update, state);
  state_slice->strides.assign(layout.stride, layout.stride + layout.rank);
  state_slice->byte_offset += uint64_t(offset) * element_bytes(state->data_type);
  if (nest.run_count() == 0 || !producer->can_use_view(*update, *state_slice)) return {this};

  Tensor* slice_tensor = owner->add_tensor(std::move(state_slice));
  producer->rebind_outputs(update, slice_tensor);
  constexpr bool view_is_output = false;         // the producer writes through the view
  insert_alias_op(*this, state, slice_tensor, view_is_output);
  owner->discard_operation(this);
  return {producer};
}

// --- Code generation ------------------------------------------------------------------------------------------------

// Adds the operation to the serialized graph. It copies "input" to "output", and then "update" to a slice of "output".
// If a bound of the slice or a shape is only known at run time, the parameters have the bounds. Otherwise, they have a
// loop nest for each of the two copies.
int slice_update::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  const Tensor *in = input("input"), *out = output("output");
  IR::gen::Operation call =
      make_kernel_call(*this, ir_tensors, KERNEL_COPY_SLICE_UPDATE_DYNAMIC, {"output"}, {"input", "update"});
  // The output may share the memory of "input". If it does, only the slice has to be written.
  call.layout_flags = {{ir_tensors.at(out), IR::in_use_after_operation},
                       {ir_tensors.at(in), IR::in_use_during_operation}};
  const bool single_thread = has_single_thread_option(*this);
  if (is_dynamic()) {
    for (const std::string_view name : dynamic_bound_names()) call.inputs.push_back(ir_tensors.at(input(name)));
    call.set_parameters(velt_graph_slice_update_dynamic_params{
        .bounds = make_by_index_params(), .single_thread = single_thread, .padding = {}, .type = out->data_type});
    builder.add_operation(std::move(call));
    return 0;
  }
  // Static bounds have another kernel, and loop nests instead of bounds as parameters.
  const auto [nest, layout, offset] = plan_slice();
  if (uint64_t(offset) > UINT32_MAX) return reject(*this, error, "generated dst_offset is too large");
  call.kernel_id = nest.run_length >= min_accelerator_run
                       ? select_kernel(*this, unit, slice_update_kernels, builder)
                       : slice_update_kernels.generic;
  const loop_nest<2> input_nest = plan_static_copy(view_of(*out), view_of(*in));
  velt_graph_slice_update_params params = {
      .update_copy = copy_make_params(nest, single_thread, out->data_type),
      .input_copy = copy_make_params(input_nest, single_thread, out->data_type)};
  params.update_copy.dest_type = uint32_t(offset);         // this field holds the offset here, not a type
  call.set_parameters(params);
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
