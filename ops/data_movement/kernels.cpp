// Kernels that copy all elements of their inputs, as they are, converted, or arranged another way: what their records
// must say, and executors.
#include "foundation/element.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/data_movement/lines.h"
#include "ops/absent_hardware/absent.h"
#include "ops/data_movement/copy_exec.h"
#include "ops/data_movement/copy_shapes.h"
#include "ops/data_movement/records.h"
#include "ops/fused.h"
#include "qef/shape_rules.h"

#include <algorithm>
#include <concepts>
#include <cstring>
#include <utility>

namespace velt {

// Types, sizes and strides are read from the operands.
static bool verify(const copy_dynamic_params&, const Operands&) { return true; }
static bool verify(const cast_dynamic_params&, const Operands&) { return true; }
static bool verify(const flatten2d_params&, const Operands&) { return true; }
static bool verify(const reverse_params&, const Operands&) { return true; }
static bool verify(const shape_concat_params&, const Operands&) { return true; }

static bool verify(const velt_graph_permute_params& record, const Operands& operands) {
  const size_t rank = operands.input().rank;
  uint64_t used = 0;
  for (size_t k = 0; k < rank; ++k) used |= record.output_axis[k] < rank ? uint64_t{1} << record.output_axis[k] : 0;
  return used == (uint64_t{1} << rank) - 1 && operands.output().rank == rank;
}

static bool verify(const velt_graph_reverse_sequence_params& record, const Operands& operands) {
  const auto rank = static_cast<int32_t>(operands.input().rank);
  const auto is_axis = [&](int32_t axis) { return axis >= 0 && axis < rank; };
  return is_axis(record.seq_axis) && is_axis(record.batch_axis) && record.seq_axis != record.batch_axis &&
         operands.output().rank == operands.input().rank && operands.input(1).rank == 1 &&
         operands.type_of(operands.output()) == operands.type_of(operands.input());
}

static bool verify(const velt_graph_concat_and_slice_params& record, const Operands& operands) {
  const uint32_t rank = operands.output().rank;
  const VELTDataType type = operands.type_of(operands.output());
  const auto fits = [&](const IR::SerializedTensor& tensor) {
    return tensor.rank == rank && operands.type_of(tensor) == type;
  };
  const uint64_t longest = uint64_t{1} << 62;      // sums stay numbers
  return rank != 0 && rank <= max_rank && element_bytes(type) != 0 && fits(operands.output(1)) &&
         fits(operands.input()) && fits(operands.input(1)) && record.slice_count0 < longest &&
         record.slice_start0 < longest && record.slice_count1 < longest && record.slice_start1 < longest;
}

static bool verify(const velt_graph_stack_params& record, const Operands& operands) {
  return record.axis < operands.output().rank;
}

static bool verify(const velt_graph_sliding_windows_params& record, const Operands& operands) {
  return record.axis < operands.input().rank && record.size > 0 && record.stride > 0;
}

// Groups are those of the operands' memory, and no dimension has two kinds of them.
static bool verify(const velt_graph_interleave_params& record, const Operands& operands) {
  const auto factor_of = [&](const IR::SerializedTensor& tensor, size_t k) -> uint64_t {
    const uint16_t* factors = get_tensor_interleave_factors(operands.graph, tensor);
    return factors ? factors[k] : 1;
  };
  const uint32_t rank = operands.output().rank;
  size_t axes = rank;
  if (operands.input().rank != rank || rank > max_rank) return false;
  for (size_t k = 0; k < rank; ++k) {
    const uint64_t to = std::max(record.output_factors[k], uint64_t{1}),
                   from = std::max(record.input_factors[k], uint64_t{1});
    if (to != factor_of(operands.output(), k) || from != factor_of(operands.input(), k)) return false;
    if (to != 1 && from != 1 && to != from) return false;
    axes += to != 1 || from != 1;
  }
  return axes <= loop_nest<2>::capacity &&
         (operands.input_count() < 2 || operands.type_of(operands.input(1)) == VELTDataTypeInt64);
}

static bool verify(const concat_dynamic_params& record, const Operands& operands) {
  if (!record.in_place) return true;
  if (operands.op.param_size < sizeof record + operands.input_count()) return false;
  for (size_t i = 0; i < operands.input_count(); ++i)
    if (record.marks()[i] && !is_placed_in(operands, operands.input(i), operands.output())) return false;
  return true;
}

// --- Executors -----------------------------------------------------------------------------------------------------

int execute_copy_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_copy_params>(call);
  return run_input(call, 0, {copy_nest(record), record.dest_type ? record.dest_type : record.type, record.type},
                   record.single_thread);
}

namespace {

constexpr auto plan_whole = [](const view& to, const view& from) { return plan_input(to, from); };

// Copies every input to its part of the output: `place(part, i, from)` narrows what is the whole output at first, and
// answers how many elements behind its first one the part begins; nothing when it doesn't fit.
template <class Place> int join_inputs(const OpCall& call, bool single_thread, Place&& place) {
  const auto plan = [&](size_t i, input_copy& made) {
    std::array<view, 1> whole;
    if (!load_shapes(call, whole) || has_unknown_size(call.context, call.input(i))) return false;
    made.nest.run_length = 0;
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

QEF::shape sizes_of(const view& tensor) { return QEF::shape::of(std::span(tensor.size, tensor.rank)); }

// Where neither side is packed, the elements go through the scratch tensor that is the second output.
int reshape(const OpCall& call, const view& to, const view& from, bool single_thread) {
  const auto copy = [&](const view& destination, const view& source) {
    const auto nest = plan_reshape(destination, source);
    if (!nest) {
      QEF::shape wanted = sizes_of(destination);
      const std::string complaint = QEF::shape_rules::reshape_like(sizes_of(source), wanted);
      return complaint.empty() ? -1 : call.fail(error, complaint.c_str());
    }
    return destination.data && source.data
               ? run_copy(*nest, single_thread, destination.data, destination.data_type, source.data, source.data_type)
               : -1;
  };
  if (is_packed(to) || is_packed(from)) return copy(to, from);
  if (call.output_count() < 2)
    return call.fail(error, "Dynamic Reshape: Found no scratch space, which is necessary for non-contiguous outputs.");
  const view scratch = make_tensor_view(call.context, call.output(1));
  if (copy(scratch, from) != 0 || copy(to, scratch) != 0)
    return call.fail(
        error, "Dynamic Reshape: An error occurred while copying from non-contiguous input to contiguous scratch.");
  return 0;
}

template <class Record> int copy_whole(const OpCall& call) {
  return copy_input(call, op_params<Record>(call).single_thread, plan_whole);
}
constexpr auto execute_copy_dynamic_op = copy_whole<copy_dynamic_params>;
constexpr auto execute_cast_dynamic_op = copy_whole<cast_dynamic_params>;

loop_nest<2> turned_nest(const velt_graph_transpose_params& record) {
  loop_nest<2> nest = copy_nest(record);
  drop_units(nest);                    // a matrix with one row or column is a plain copy
  sort_by_output(nest);
  merge(nest);                         // planes of 7 x 7 are rows of 49
  split_off_run(nest, false);
  return nest;
}
int execute_transpose2d_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_transpose_params>(call);
  return run_input(call, 0, {turned_nest(record), record.data_type, record.data_type}, record.single_thread);
}

int execute_permute_dynamic_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_permute_params>(call);
  return copy_input(call, record.single_thread, [&](const view& to, view& from) {
    permute(from, record.output_axis);
    return plan_input(to, from);
  });
}

int execute_reshape_dynamic_op(const OpCall& call, const view& to, const view& from) {
  return reshape(call, to, from, op_params<copy_dynamic_params>(call).single_thread);
}
int execute_flatten2d_dynamic_op(const OpCall& call, const view& to, const view& from) {
  return reshape(call, to, from, true);
}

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
             : call.fail(error, "error while executing dynamic concat.");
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
           (nest->run_count() == 0 ||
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

// --- Sequences -----------------------------------------------------------------------------------------------------

// How the steps of a sequence lie on both sides, in bytes.
struct sequence_steps { size_t bytes, count; ptrdiff_t to, from; };

// n words from the last to the first.
template <class Word, size_t n> void turn_words(std::byte* to, const std::byte* from) {
  Word words[n], turned[n];
  std::memcpy(words, from, sizeof words);
  for (size_t i = 0; i < n; ++i) turned[i] = words[n - 1 - i];
  std::memcpy(to, turned, sizeof turned);
}

// The first `length` steps of a sequence from the last to the first, then the others as they are. Here steps are words
// that lie side by side. Most sequences are short: in blocks, of which the last may overlap the one before.
template <class Word>
void copy_turned_words(const sequence_steps& steps, std::byte* to, const std::byte* from, size_t length) {
  constexpr size_t size = sizeof(Word), n = 16 / size;
  std::memcpy(to, from, steps.count * size);
  if (length < n) {
    for (size_t i = 0; i < length; ++i) turn_words<Word, 1>(to + i * size, from + (length - 1 - i) * size);
    return;
  }
  for (size_t i = 0; i < length - n; i += n) turn_words<Word, n>(to + i * size, from + (length - n - i) * size);
  turn_words<Word, n>(to + (length - n) * size, from);
}

// The same for any steps.
void copy_turned_steps(const sequence_steps& steps, std::byte* to, const std::byte* from, size_t length) {
  const auto turned = static_cast<ptrdiff_t>(length);
  if (length != 0) move_line(steps.bytes, length, from + (turned - 1) * steps.from, -steps.from, to, steps.to);
  if (length != steps.count)
    move_line(steps.bytes, steps.count - length, from + turned * steps.from, steps.from, to + turned * steps.to,
              steps.to);
}

auto find_turning_copy(const sequence_steps& steps) {
  const auto packed = static_cast<ptrdiff_t>(steps.bytes);
  if (steps.to != packed || steps.from != packed) return copy_turned_steps;
  switch (steps.bytes) {
    case 1: return copy_turned_words<uint8_t>;
    case 2: return copy_turned_words<uint16_t>;
    case 4: return copy_turned_words<uint32_t>;
    case 8: return copy_turned_words<uint64_t>;
    default: return copy_turned_steps;
  }
}

int execute_reverse_sequence_op(const OpCall& call, const view& to, const view& from) {
  const auto& record = op_params<velt_graph_reverse_sequence_params>(call);
  const view lengths = make_tensor_view(call.context, call.input(1));
  const auto batch_axis = static_cast<size_t>(record.batch_axis), seq_axis = static_cast<size_t>(record.seq_axis);
  if (!lengths.data || lengths.size[0] != from.size[batch_axis] || !same_sizes(to, from)) return -1;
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
    sequences.run_length = sequences.size[0];
    sequences.remove(0);
  }
  const auto element = static_cast<ptrdiff_t>(element_bytes(to.data_type));
  const sequence_steps steps{sequences.run_length * static_cast<size_t>(element), to.size[seq_axis],
                             to.stride[seq_axis] * element, from.stride[seq_axis] * element};
  const auto copy = find_turning_copy(steps);
  int result = 1;                                // no type of lengths yet
  const auto turn = [&]<class T>(std::type_identity<T>) {
    if constexpr (std::signed_integral<T> && sizeof(T) <= sizeof(int32_t)) {
      result = 0;
      for_each_inner_loop(sequences, all_runs(sequences), [&](const auto& offset, size_t count) {
        std::byte* target = element_ptr(to, offset[0]);
        const std::byte* source = element_ptr(from, offset[1]);
        const T* length = static_cast<const T*>(lengths.data) + offset[2];
        for (; count != 0; --count, target += sequences.stride[0][0] * element,
                           source += sequences.stride[1][0] * element, length += sequences.stride[2][0])
          copy(steps, target, source, std::min(static_cast<size_t>(std::max<T>(*length, 0)), steps.count));
      });
    }
  };
  with_type(lengths.data_type, turn);
  return result > 0 ? call.fail(unsupported, "execute_reverse_sequence_op: encountered unsupported indexing type.")
                    : result;
}

// --- Rows ----------------------------------------------------------------------------------------------------------

constexpr KernelRow copy_record(KernelName name) {
  KernelRow row = kernel<velt_graph_copy_params>(name, 1, 1, execute_copy_op);
  row.dump = dump_copy_params;
  return row;
}

constexpr KernelRow transpose_of_absent_hardware(KernelName name) {
  return kernel_without_params(name, 1, 1, execute_for_absent_hardware);
}
constexpr KernelRow dynamic_transpose_of_absent_hardware(KernelName name) {
  return kernel<velt_graph_permute_params>(name, 1, 1, execute_for_absent_hardware, deduce_permute_shape);
}

constexpr KernelRow rows[] = {
    copies_inputs(1, fused(run_fused_copies, copy_record(named<KERNEL_COPY_GENERIC>))),
    copy_record(named<KERNEL_COPY_SME2_0>),
    {named<KERNEL_COPY_VXA1>},
    {named<KERNEL_COPY_VXA2>},
    {named<KERNEL_COPY_VXA3>},
    fused(run_fused_arithmetic, copy_record(named<KERNEL_CAST_GENERIC>)),
    copy_record(named<KERNEL_CAST_SME2_0>),
    {named<KERNEL_CAST_VXA1>},
    {named<KERNEL_CAST_VXA2>},
    {named<KERNEL_CAST_VXA3>},
    kernel<copy_dynamic_params>(named<KERNEL_COPY_DYNAMIC>, 1, 1, execute_copy_dynamic_op, deduce_copy_shape),
    alias<copy_dynamic_params>(named<KERNEL_COPY_ALIAS_DYNAMIC>, 1, deduce_copy_alias_shape),
    fused(run_fused_arithmetic,
           kernel<cast_dynamic_params>(named<KERNEL_CAST_DYNAMIC>, 1, 1, execute_cast_dynamic_op, deduce_cast_shape)),

    kernel<copy_dynamic_params>(named<KERNEL_COPY_RESHAPE_DYNAMIC>, 1, 2, with_views<execute_reshape_dynamic_op>,
                                deduce_reshape_shape),
    alias<copy_dynamic_params>(named<KERNEL_COPY_RESHAPE_ALIAS_DYNAMIC>, 2, deduce_reshape_alias_shape),
    kernel<copy_dynamic_params>(named<KERNEL_COPY_RESHAPE_LIKE_DYNAMIC>, 1, 4, with_views<execute_reshape_dynamic_op>,
                                deduce_reshape_like_shape),
    kernel<flatten2d_params>(named<KERNEL_COPY_FLATTEN2D_DYNAMIC>, 1, 1, with_views<execute_flatten2d_dynamic_op>,
                             deduce_flatten2d_shape),

    kernel<velt_graph_permute_params>(named<KERNEL_COPY_PERMUTE_DYNAMIC>, 1, 1, execute_permute_dynamic_op,
                                      deduce_permute_shape),
    fused(run_fused_permutation,
           kernel<velt_graph_transpose_params>(named<KERNEL_TRANSPOSE2D_GENERIC>, 1, 1, execute_transpose2d_op)),
    fused(run_fused_permutation,
           kernel<velt_graph_permute_params>(named<KERNEL_TRANSPOSE2D_GENERIC_DYNAMIC>, 1, 1,
                                             execute_permute_dynamic_op, deduce_permute_shape)),
    transpose_of_absent_hardware(named<KERNEL_TRANSPOSE2D_SME2>),
    transpose_of_absent_hardware(named<KERNEL_TRANSPOSE2D_VXA1>),
    transpose_of_absent_hardware(named<KERNEL_TRANSPOSE2D_VXA2>),
    transpose_of_absent_hardware(named<KERNEL_TRANSPOSE2D_VXA3>),
    dynamic_transpose_of_absent_hardware(named<KERNEL_TRANSPOSE2D_SME2_DYNAMIC>),
    dynamic_transpose_of_absent_hardware(named<KERNEL_TRANSPOSE2D_VXA1_DYNAMIC>),
    dynamic_transpose_of_absent_hardware(named<KERNEL_TRANSPOSE2D_VXA2_DYNAMIC>),
    dynamic_transpose_of_absent_hardware(named<KERNEL_TRANSPOSE2D_VXA3_DYNAMIC>),
    kernel<reverse_params>(named<KERNEL_REVERSE>, 1, 1, execute_reverse_op, deduce_same_shape),

    kernel<velt_graph_reverse_sequence_params>(named<KERNEL_REVERSE_SEQUENCE>, 1, 2,
                                               with_views<execute_reverse_sequence_op>, deduce_same_shape),
    kernel<velt_graph_concat_and_slice_params>(named<KERNEL_CONCAT_AND_SLICE>, 2, 2, execute_concat_and_slice_op,
                                               deduce_leading_dimension),
    kernel<velt_graph_stack_params>(named<KERNEL_COPY_STACK_DYNAMIC>, 1, 1, execute_stack_dynamic_op,
                                    deduce_stack_shape),
    kernel<velt_graph_sliding_windows_params>(named<KERNEL_COPY_SLIDING_WINDOWS_DYNAMIC>, 1, 1,
                                              execute_sliding_windows_dynamic_op, deduce_sliding_windows_shape),
    reads_interleaved(kernel<velt_graph_interleave_params>(named<KERNEL_COPY_INTERLEAVE_DYNAMIC>, 1, 1,
                                                           with_views<execute_copy_interleave_dynamic_op>,
                                                           deduce_same_shape)),

    kernel<concat_dynamic_params>(named<KERNEL_COPY_CONCAT_DYNAMIC_VXA_OR_NEON>, 1, 1, execute_concat_dynamic_op,
                                  deduce_concat_shape),
    kernel<concat_dynamic_params>(named<KERNEL_COPY_CONCAT_DYNAMIC_SME2_0_OR_NEON>, 1, 1, execute_concat_dynamic_op,
                                  deduce_concat_shape),

    kernel_without_params(named<KERNEL_SHAPE_DEDUCE_RESHAPE>, 1, 2, execute_shape_deduce_reshape_op),
    copies_inputs(0xff,
                  kernel<shape_concat_params>(named<KERNEL_SHAPE_DEDUCE_CONCAT>, 1, 1, execute_shape_deduce_concat_op)),
};

}  // namespace

// A permutation whose result is only cast: both are one copy, unless the cast goes on with arithmetic.
size_t run_fused_permutation(const OpCall& call, following_operations behind) {
  constexpr int64_t least_bytes = 1 << 14;       // fewer are not worth the search
  const IR::SerializedTensor& between = call.output();
  if (behind.empty() || (behind[0].kernel_id != KERNEL_CAST_GENERIC && behind[0].kernel_id != KERNEL_CAST_DYNAMIC))
    return 0;
  const OpCall cast{call.context, behind[0], call.scratch};
  if (cast.input().id != between.id || get_tensor_byte_size(call.context, between) < least_bytes ||
      may_fuse_arithmetic(cast, behind.subspan(1)) || !is_read_once(call.context, between, call.op, 2))
    return 0;
  const view to = make_tensor_view(call.context, cast.output()), turned = make_tensor_view(call.context, between);
  view from = make_tensor_view(call.context, call.input());
  if (!to.data || !from.data || !same_sizes(to, turned) || !is_packed(to) || !is_packed(turned) || overlap(to, from))
    return 0;
  const auto run = [&](const loop_nest<2>& nest, bool single_thread) -> size_t {
    size_t end = nest.run_length;                       // a record was checked against its own result alone
    for (size_t k = 0; k < nest.rank; ++k) end += (nest.size[k] - 1) * static_cast<size_t>(nest.stride[0][k]);
    const bool is_done = end <= element_count(to) &&
                         run_copy(nest, single_thread, to.data, to.data_type, from.data, from.data_type) == 0;
    return is_done ? 2 : 0;
  };
  if (call.op.kernel_id == KERNEL_TRANSPOSE2D_GENERIC) {
    const auto& record = op_params<velt_graph_transpose_params>(call);
    return run(turned_nest(record), record.single_thread);
  }
  const auto& record = op_params<velt_graph_permute_params>(call);
  permute(from, record.output_axis);
  const auto nest = plan_copy(to, from);
  return nest ? run(*nest, record.single_thread) : 0;
}

extern const std::span<const KernelRow> data_movement_kernels = rows;

}  // namespace velt
