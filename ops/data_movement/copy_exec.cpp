#include "ops/data_movement/copy_exec.h"

#include "foundation/element.h"
#include "kernels/data_movement/lines.h"
#include "ops/data_movement/records.h"

#include <algorithm>
#include <concepts>
#include <cstring>
#include <utility>

namespace velt {
namespace {

constexpr auto as_they_are = [](const view& to, const view& from) { return plan_input(to, from); };

// Copies every input to its part of the output: `place(part, i, from)` narrows what is the whole output at first, and
// answers how many elements behind its first one the part begins; nothing when it doesn't fit.
template <class Place> int join_inputs(const OpCall& call, bool single_thread, Place&& place) {
  const auto plan = [&](size_t i, input_copy& made) {
    std::array<view, 1> whole;
    if (!load_shapes(call, whole) || has_unknown_size(call.context, call.input(i))) return false;
    made.nest.run = 0;
    if (element_count(whole[0]) == 0) return true;
    const view from = make_tensor_shape_view(call.context, call.input(i));
    const std::optional<ptrdiff_t> first = place(whole[0], i, from);
    const auto found = first ? plan_input(whole[0], from, 0, *first) : std::nullopt;
    return found && (made = *found, true);
  };
  constexpr size_t most_kept = 8;
  using copies = std::array<input_copy, most_kept>;
  const size_t count = call.input_count();
  if (count > most_kept) {
    for (size_t i = 0; i < count; ++i)
      if (input_copy made; !plan(i, made) || run_input(call, i, made, single_thread) != 0) return -1;
    return 0;
  }
  const SizedPlan<copies> kept(call, [&](copies& made) {
    for (size_t i = 0; i < count; ++i)
      if (!plan(i, made[i])) return false;
    return true;
  });
  for (size_t i = 0; kept && i < count; ++i)
    if (run_input(call, i, (*kept)[i], single_thread) != 0) return -1;
  return kept ? 0 : -1;
}

// Where neither side is packed, the elements go through the scratch tensor that is the second output.
int reshape(const OpCall& call, bool single_thread) {
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes <= 0) return static_cast<int>(bytes);
  const view to = make_tensor_view(call.context, call.output()), from = make_tensor_view(call.context, call.input());
  const auto copy = [&](const view& destination, const view& source) {
    const auto nest = plan_reshape(destination, source);
    return nest && destination.data && source.data
               ? run_copy(*nest, single_thread, destination.data, destination.data_type, source.data, source.data_type)
               : -1;
  };
  if (is_packed(to) || is_packed(from)) return copy(to, from);
  if (call.output_count() < 2)
    return call.fail(8, "Dynamic Reshape: Found no scratch space, which is necessary for non-contiguous outputs.");
  const view scratch = make_tensor_view(call.context, call.output(1));
  if (copy(scratch, from) != 0 || copy(to, scratch) != 0)
    return call.fail(
        8, "Dynamic Reshape: An error occurred while copying from non-contiguous input to contiguous scratch.");
  return 0;
}

}  // namespace

int run_input(const OpCall& call, size_t input, const input_copy& copy, bool single_thread) {
  if (copy.nest.rows() == 0) return 0;
  const auto begin_of = [&](const IR::SerializedTensor& tensor, ptrdiff_t first, VELTDataType type) -> std::byte* {
    void* const data = get_tensor_data(call.context, resolve_version(call.context, tensor));
    return data ? element_at(data, type, first) : nullptr;
  };
  std::byte* const to = begin_of(call.output(), copy.to, copy.to_type);
  const std::byte* const from = begin_of(call.input(input), copy.from, copy.from_type);
  return to && from ? run_copy(copy.nest, single_thread, to, copy.to_type, from, copy.from_type) : -1;
}

int execute_copy_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_copy_params>(call);
  return run_input(call, 0, {copy_nest(record), record.dest_type ? record.dest_type : record.type, record.type},
                   record.single_thread);
}

int execute_copy_dynamic_op(const OpCall& call) {
  return copy_input(call, op_params<copy_dynamic_params>(call).single_thread, as_they_are);
}
int execute_cast_dynamic_op(const OpCall& call) {
  return copy_input(call, op_params<cast_dynamic_params>(call).single_thread, as_they_are);
}

int execute_transpose2d_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_transpose_params>(call);
  loop_nest<2> nest = copy_nest(record);
  drop_units(nest);                    // a matrix with one row or column is a plain copy
  sort_by_output(nest);
  merge(nest);                         // planes of 7 x 7 are rows of 49
  take_run(nest, false);
  return run_input(call, 0, {nest, record.data_type, record.data_type}, record.single_thread);
}

int execute_permute_dynamic_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_permute_params>(call);
  return copy_input(call, record.single_thread, [&](const view& to, view& from) {
    permute(from, record.output_axis);
    return plan_input(to, from);
  });
}

int execute_reshape_dynamic_op(const OpCall& call) {
  return reshape(call, op_params<copy_dynamic_params>(call).single_thread);
}
int execute_flatten2d_dynamic_op(const OpCall& call) { return reshape(call, true); }

int execute_reverse_op(const OpCall& call) {
  const auto& record = op_params<reverse_params>(call);
  return copy_input(call, record.single_thread, [&](const view& to, view& from) {
    const ptrdiff_t first = reverse(from, record.axes);
    return plan_input(to, from, first);
  });
}

int execute_concat_dynamic_op(const OpCall& call) {
  const auto& record = op_params<concat_dynamic_params>(call);
  const size_t axis = record.axis;
  size_t position = 0;
  const auto place = [&](view& part, size_t i, const view& from) -> std::optional<ptrdiff_t> {
    if (axis >= part.rank || from.rank != part.rank) return std::nullopt;
    const size_t left = part.size[axis] - position, count = from.size[axis];
    if (count > left || (i + 1 == call.input_count() && count != left)) return std::nullopt;
    return narrow(part, axis, std::exchange(position, position + count), count);
  };
  return join_inputs(call, record.single_thread, place) == 0
             ? 0
             : call.fail(8, "error while executing dynamic concat.");
}

int execute_stack_dynamic_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_stack_params>(call);
  return join_inputs(call, record.single_thread, [&](view& part, size_t i, const view&) {
    return part.size[record.axis] == call.input_count() ? std::optional(take_member(part, record.axis, i))
                                                        : std::nullopt;
  });
}

int execute_concat_and_slice_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_concat_and_slice_params>(call);
  const view whole = make_tensor_view(call.context, call.output()),
             part = make_tensor_view(call.context, call.output(1)),
             inputs[] = {make_tensor_view(call.context, call.input()), make_tensor_view(call.context, call.input(1))};
  const size_t last = whole.rank - 1, bytes = element_bytes(whole.data_type);
  // Elements of every row.
  const auto copy = [&](view to, size_t to_first, view from, size_t from_first, size_t count) {
    if (to_first + count > to.size[last] || from_first + count > from.size[last]) return false;
    advance(to, narrow(to, last, to_first, count));
    advance(from, narrow(from, last, from_first, count));
    const auto nest = plan_copy(to, from);
    return nest &&
           (nest->rows() == 0 ||
            (to.data && from.data && run_copy(*nest, true, to.data, to.data_type, from.data, from.data_type) == 0));
  };
  const size_t border = inputs[0].size[last], count = record.slice_count0 / bytes;
  const bool copied = copy(whole, 0, inputs[0], 0, border) && copy(whole, border, inputs[1], 0, inputs[1].size[last]) &&
                      copy(part, 0, inputs[0], record.slice_start0 / bytes, count) &&
                      copy(part, count, inputs[1], record.slice_start1 / bytes, record.slice_count1 / bytes);
  return copied ? 0 : -1;
}

int execute_sliding_windows_dynamic_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_sliding_windows_params>(call);
  const auto size = static_cast<size_t>(record.size);
  return copy_input(call, record.single_thread, [&](const view& to, view& from) -> std::optional<input_copy> {
    if (from.size[record.axis] < size) return std::nullopt;
    slide(from, record.axis, size, static_cast<size_t>(record.stride));
    return plan_input(to, from);
  });
}

namespace {

// The first `length` steps of a sequence from the last to the first, then the others as they are. Here steps are words,
// which lie `to_step` and `from_step` bytes apart.
template <class Word>
void copy_turned_words(std::byte* to, ptrdiff_t to_step, const std::byte* from, ptrdiff_t from_step, size_t length,
                       size_t steps) {
  if (to_step != sizeof(Word) || from_step != sizeof(Word)) {
    for (size_t i = 0; i < steps; ++i, to += to_step)
      std::memcpy(to, from + static_cast<ptrdiff_t>(i < length ? length - 1 - i : i) * from_step, sizeof(Word));
    return;
  }
  using word [[gnu::may_alias]] = Word;
  word* const __restrict turned = reinterpret_cast<word*>(to);
  const word* const words = reinterpret_cast<const word*>(from);
  std::memcpy(to, from, steps * sizeof(Word));
  for (size_t i = 0; i < length; ++i) turned[i] = words[length - 1 - i];
}

// The same for steps of so many bytes.
void copy_turned_steps(size_t bytes, std::byte* to, ptrdiff_t to_step, const std::byte* from, ptrdiff_t from_step,
                       size_t length, size_t steps) {
  switch (bytes) {
    case 1: return copy_turned_words<uint8_t>(to, to_step, from, from_step, length, steps);
    case 2: return copy_turned_words<uint16_t>(to, to_step, from, from_step, length, steps);
    case 4: return copy_turned_words<uint32_t>(to, to_step, from, from_step, length, steps);
    case 8: return copy_turned_words<uint64_t>(to, to_step, from, from_step, length, steps);
  }
  const auto turned = static_cast<ptrdiff_t>(length);
  if (length != 0) move_line(bytes, length, from + (turned - 1) * from_step, -from_step, to, to_step);
  if (length != steps)
    move_line(bytes, steps - length, from + turned * from_step, from_step, to + turned * to_step, to_step);
}

}  // namespace

int execute_reverse_sequence_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_reverse_sequence_params>(call);
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes <= 0) return static_cast<int>(bytes);
  const view to = make_tensor_view(call.context, call.output()), from = make_tensor_view(call.context, call.input()),
             lengths = make_tensor_view(call.context, call.input(1));
  const auto batch_axis = static_cast<size_t>(record.batch_axis), seq_axis = static_cast<size_t>(record.seq_axis);
  if (!to.data || !from.data || !lengths.data || lengths.size[0] != from.size[batch_axis] ||
      !std::equal(to.size, to.size + to.rank, from.size))
    return -1;
  // All sequences, each beside its length. Neighbours that share one are turned together.
  loop_nest<3> sequences;
  for (size_t k = to.rank; k-- > 0;)
    if (k != seq_axis)
      sequences.add(to.size[k], {to.stride[k], from.stride[k], k == batch_axis ? lengths.stride[0] : 0});
  drop_units(sequences);
  sort_by_output(sequences);
  merge(sequences);
  if (sequences.rank != 0 && sequences.stride[0][0] == 1 && sequences.stride[1][0] == 1 &&
      sequences.stride[2][0] == 0) {
    sequences.run = sequences.size[0];
    sequences.remove(0);
  }
  const auto element = static_cast<ptrdiff_t>(element_bytes(to.data_type));
  const size_t steps = to.size[seq_axis], step_bytes = sequences.run * static_cast<size_t>(element);
  int result = 1;                                // no type of lengths yet
  const auto turn = [&]<class T>(std::type_identity<T>) {
    if constexpr (std::signed_integral<T> && sizeof(T) <= sizeof(int32_t)) {
      result = 0;
      for_each_run(sequences, all_rows(sequences), [&](const auto& offset, size_t) {
        const T length = static_cast<const T*>(lengths.data)[offset[2]];
        copy_turned_steps(step_bytes, static_cast<std::byte*>(to.data) + offset[0] * element,
                          to.stride[seq_axis] * element, static_cast<const std::byte*>(from.data) + offset[1] * element,
                          from.stride[seq_axis] * element, std::min(static_cast<size_t>(std::max<T>(length, 0)), steps),
                          steps);
      });
    }
  };
  with_type(lengths.data_type, turn);
  return result > 0 ? call.fail(2, "execute_reverse_sequence_op: encountered unsupported indexing type.") : result;
}

int execute_alias_op(const OpCall&) { return 0; }

}  // namespace velt
