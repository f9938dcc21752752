// Executes the operations that copy all elements of their inputs, such as casts, permutations and concatenations, and
// checks their parameters in serialized graphs. Also has the entries of the graph runtime's kernel table for these
// operations.
#include "foundation/element.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/data_movement/segment_copy.h"
#include "ops/absent_hardware/absent.h"
#include "ops/data_movement/copy_exec.h"
#include "ops/data_movement/copy_shapes.h"
#include "ops/data_movement/records.h"
#include "ops/fused.h"
#include "qef/shape_rules.h"

#include <algorithm>
#include <cstring>

namespace velt {

// The parameters of these operations are always valid: when a graph runs, types, sizes and strides are read from the
// tensors.
static bool is_valid_operation(const copy_dynamic_params&, const Operands&) { return true; }
static bool is_valid_operation(const cast_dynamic_params&, const Operands&) { return true; }
static bool is_valid_operation(const flatten2d_params&, const Operands&) { return true; }
static bool is_valid_operation(const reverse_params&, const Operands&) { return true; }
static bool is_valid_operation(const shape_concat_params&, const Operands&) { return true; }

static bool is_valid_operation(const velt_graph_permute_params& params, const Operands& operands) {
  const size_t rank = operands.input().rank;
  if (operands.output().rank != rank) return false;
  uint64_t used_axis_mask = 0;
  for (size_t k = 0; k < rank; ++k) {
    if (params.output_axis[k] >= rank) return false;
    used_axis_mask |= uint64_t{1} << params.output_axis[k];
  }
  const uint64_t all_axes_mask = (uint64_t{1} << rank) - 1;
  return used_axis_mask == all_axes_mask;
}

static bool is_valid_operation(const velt_graph_reverse_sequence_params& params, const Operands& operands) {
  const auto rank = static_cast<int32_t>(operands.input().rank);
  const auto is_axis = [&](int32_t axis) { return axis >= 0 && axis < rank; };
  return is_axis(params.seq_axis) && is_axis(params.batch_axis) && params.seq_axis != params.batch_axis &&
         operands.output().rank == operands.input().rank && operands.input(1).rank == 1 &&
         operands.type_of(operands.output()) == operands.type_of(operands.input());
}

// Checks an operation that concatenates two inputs, and also writes a slice of the result to a second output. All four
// tensors must have the same rank and type. The counts and starts of the slice are in bytes. They are compared with the
// sizes of the tensors when the operation runs, so here they only must not overflow.
static bool is_valid_operation(const velt_graph_concat_and_slice_params& params, const Operands& operands) {
  const uint32_t rank = operands.output().rank;
  const VELTDataType type = operands.type_of(operands.output());
  const auto has_same_rank_and_type = [&](const IR::SerializedTensor& tensor) {
    return tensor.rank == rank && operands.type_of(tensor) == type;
  };
  const bool have_same_rank_and_type = has_same_rank_and_type(operands.output(1)) &&
                                       has_same_rank_and_type(operands.input()) &&
                                       has_same_rank_and_type(operands.input(1));
  if (!have_same_rank_and_type || rank == 0 || rank > max_rank || element_bytes(type) == 0) return false;
  const uint64_t overflow_limit = uint64_t{1} << 62;  // sums of two values below this limit don't overflow
  return params.slice_count0 < overflow_limit && params.slice_start0 < overflow_limit &&
         params.slice_count1 < overflow_limit && params.slice_start1 < overflow_limit;
}

static bool is_valid_operation(const velt_graph_stack_params& params, const Operands& operands) {
  return params.axis < operands.output().rank;
}

static bool is_valid_operation(const velt_graph_sliding_windows_params& params, const Operands& operands) {
  return params.axis < operands.input().rank && params.size > 0 && params.stride > 0;
}

// Checks the parameters of a copy between interleaved layouts, in which groups of elements are contiguous. The group
// sizes must match the layouts of the tensors. If both tensors are interleaved along a dimension, their groups must
// have the same size.
static bool is_valid_operation(const velt_graph_interleave_params& params, const Operands& operands) {
  const uint32_t rank = operands.output().rank;
  if (operands.input().rank != rank || rank > max_rank) return false;
  const bool has_strides_input = operands.input_count() > 1;
  if (has_strides_input && operands.type_of(operands.input(1)) != VELTDataTypeInt64) return false;
  const auto get_group_size = [&](const IR::SerializedTensor& tensor, size_t k) -> uint64_t {
    const uint16_t* group_sizes = get_tensor_interleave_factors(operands.graph, tensor);
    return group_sizes ? group_sizes[k] : 1;
  };
  size_t nest_rank = rank;
  for (size_t k = 0; k < rank; ++k) {
    const uint64_t out_group_size = std::max(params.output_factors[k], uint64_t{1});
    const uint64_t in_group_size = std::max(params.input_factors[k], uint64_t{1});
    if (out_group_size != get_group_size(operands.output(), k)) return false;
    if (in_group_size != get_group_size(operands.input(), k)) return false;
    if (out_group_size == 1 && in_group_size == 1) continue;
    if (out_group_size != 1 && in_group_size != 1 && out_group_size != in_group_size) return false;
    ++nest_rank;                                 // an interleaved dimension needs two loops
  }
  return nest_rank <= loop_nest<2>::capacity;
}

static bool is_valid_operation(const concat_dynamic_params& params, const Operands& operands) {
  if (!params.in_place) return true;
  if (operands.op.param_size < sizeof params + operands.input_count()) return false;
  for (size_t i = 0; i < operands.input_count(); ++i)
    if (params.in_place_flags()[i] && !is_view_of(operands, operands.input(i), operands.output())) return false;
  return true;
}

// --- Executors ------------------------------------------------------------------------------------------------------

int execute_copy_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_copy_params>(call);
  const bool is_cast = params.dest_type != no_data_type;
  const input_copy plan = {.nest = make_copy_nest(params),
                           .out_type = is_cast ? params.dest_type : params.type,
                           .in_type = params.type};
  return run_input_copy(call, 0, plan, params.single_thread);
}

namespace {

constexpr auto plan_full_copy = [](const view& out, const view& in) { return plan_input_copy(out, in); };

// Plans the copy of input i to a slice of the output. `select_slice` is described below. Returns nullopt if a size is
// unknown, or if the input doesn't fit.
template <class SelectSlice>
std::optional<input_copy> plan_copy_into_slice(const OpCall& call, size_t i, SelectSlice& select_slice) {
  view slice;
  if (!load_operand_shapes(call, std::span(&slice, 1)) || has_unknown_size(call.context, call.input(i)))
    return std::nullopt;
  if (element_count(slice) == 0) return copy_of_no_elements;
  const view in = make_tensor_shape_view(call.context, call.input(i));
  const std::optional<ptrdiff_t> slice_offset = select_slice(slice, i, in);
  if (!slice_offset) return std::nullopt;
  constexpr ptrdiff_t in_offset = 0;
  return plan_input_copy(slice, in, in_offset, *slice_offset);
}

// Copies each input to a slice of the output, for a concatenation or a stack. `select_slice(slice, i, in)` is called
// for each input, in order. It receives a view of the whole output as `slice`, and restricts it to the slice for input
// i. It returns the offset of this slice in elements, or nullopt if the input doesn't fit.
//
// The loop nests of up to 8 copies are cached until the shapes change (`CachedPlan`). For more inputs, they are
// computed in each call.
template <class SelectSlice>
int copy_inputs_into_output(const OpCall& call, bool single_thread, SelectSlice&& select_slice) {
  constexpr size_t max_cached_copies = 8;
  const size_t input_count = call.input_count();
  if (input_count > max_cached_copies) {
    for (size_t i = 0; i < input_count; ++i) {
      const std::optional<input_copy> plan = plan_copy_into_slice(call, i, select_slice);
      if (!plan || run_input_copy(call, i, *plan, single_thread) != 0) return -1;
    }
    return 0;
  }
  using copy_plans = std::array<input_copy, max_cached_copies>;
  const CachedPlan<copy_plans> plans(call, [&](copy_plans& new_plans) {
    for (size_t i = 0; i < input_count; ++i) {
      const std::optional<input_copy> plan = plan_copy_into_slice(call, i, select_slice);
      if (!plan) return false;
      new_plans[i] = *plan;
    }
    return true;
  });
  if (!plans) return -1;
  for (size_t i = 0; i < input_count; ++i)
    if (run_input_copy(call, i, (*plans)[i], single_thread) != 0) return -1;
  return 0;
}

// Copies elements in row-major order between tensors of different shapes, at least one of which is packed. Returns 0 on
// success. If the numbers of elements differ, logs an error and returns -1.
int copy_in_row_major_order(const OpCall& call, const view& out, const view& in, bool single_thread) {
  const std::optional<loop_nest<2>> nest = plan_reshape(out, in);
  if (!nest) {
    QEF::shape out_shape = shape_of(out);
    const std::string error_text = QEF::shape_rules::reshape_like(shape_of(in), out_shape);
    return error_text.empty() ? -1 : call.fail(error, error_text.c_str());
  }
  if (!out.data || !in.data) return -1;
  return run_copy(*nest, thread_limit(single_thread), out.data, out.data_type, in.data, in.data_type);
}

// Copies elements in row-major order between tensors of different shapes. If neither tensor is packed, copies to a
// packed scratch tensor first, which is the second output.
int copy_reshaped(const OpCall& call, const view& out, const view& in, bool single_thread) {
  if (is_packed(out) || is_packed(in)) return copy_in_row_major_order(call, out, in, single_thread);
  if (call.output_count() < 2)
    return call.fail(error, "Dynamic Reshape: Found no scratch space, which is necessary for non-contiguous outputs.");
  const view scratch = make_tensor_view(call.context, call.output(1));
  if (copy_in_row_major_order(call, scratch, in, single_thread) != 0 ||
      copy_in_row_major_order(call, out, scratch, single_thread) != 0)
    return call.fail(
        error, "Dynamic Reshape: An error occurred while copying from non-contiguous input to contiguous scratch.");
  return 0;
}

template <class Params> int execute_dynamic_copy(const OpCall& call) {
  return execute_input_copy(call, op_params<Params>(call).single_thread, plan_full_copy);
}
constexpr auto execute_copy_dynamic_op = execute_dynamic_copy<copy_dynamic_params>;
constexpr auto execute_cast_dynamic_op = execute_dynamic_copy<cast_dynamic_params>;

loop_nest<2> make_transpose_nest(const velt_graph_transpose_params& params) {
  loop_nest<2> nest = make_copy_nest(params);
  // Removes dimensions of size 1, so that a matrix with a single row or column is copied as a vector.
  remove_unit_dimensions(nest);
  sort_by_output_stride(nest);
  merge_dimensions(nest);                       // merges dimensions, for example planes of 7 x 7 elements to rows of 49
  split_off_contiguous_run(nest);
  return nest;
}
int execute_transpose2d_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_transpose_params>(call);
  const input_copy plan = {
      .nest = make_transpose_nest(params), .out_type = params.data_type, .in_type = params.data_type};
  return run_input_copy(call, 0, plan, params.single_thread);
}

int execute_permute_dynamic_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_permute_params>(call);
  return execute_input_copy(call, params.single_thread, [&](const view& out, view& in) {
    permute_view_axes(in, params.output_axis);
    return plan_input_copy(out, in);
  });
}

int execute_reshape_dynamic_op(const OpCall& call, const view& out, const view& in) {
  return copy_reshaped(call, out, in, op_params<copy_dynamic_params>(call).single_thread);
}
int execute_flatten2d_dynamic_op(const OpCall& call, const view& out, const view& in) {
  constexpr bool single_thread = true;
  return copy_reshaped(call, out, in, single_thread);
}

int execute_reverse_op(const OpCall& call) {
  const auto& params = op_params<reverse_params>(call);
  return execute_input_copy(call, params.single_thread, [&](const view& out, view& in) {
    const ptrdiff_t offset = reverse_view_axes(in, params.axes);
    return plan_input_copy(out, in, offset);
  });
}

// Selects the slice of the output for each input of a concatenation, as `copy_inputs_into_output` requires.
struct concat_slice_selector {
  size_t axis, input_count;
  size_t next_position = 0;                      // where the next slice begins along `axis`

  std::optional<ptrdiff_t> operator()(view& slice, size_t i, const view& in) {
    if (axis >= slice.rank || in.rank != slice.rank) return std::nullopt;
    const size_t position = next_position, input_size = in.size[axis];
    const size_t remaining_size = slice.size[axis] - position;
    const bool is_last_input = i + 1 == input_count;
    if (input_size > remaining_size) return std::nullopt;
    if (is_last_input && input_size != remaining_size) return std::nullopt;
    next_position += input_size;
    return slice_axis(slice, axis, position, input_size);
  }
};

int execute_concat_dynamic_op(const OpCall& call) {
  const auto& params = op_params<concat_dynamic_params>(call);
  concat_slice_selector select_slice = {.axis = params.axis, .input_count = call.input_count()};
  if (copy_inputs_into_output(call, params.single_thread, select_slice) != 0)
    return call.fail(error, "error while executing dynamic concat.");
  return 0;
}

int execute_stack_dynamic_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_stack_params>(call);
  const auto select_slice = [&](view& slice, size_t i, const view&) -> std::optional<ptrdiff_t> {
    if (slice.size[params.axis] != call.input_count()) return std::nullopt;
    return select_index(slice, params.axis, i);
  };
  return copy_inputs_into_output(call, params.single_thread, select_slice);
}

// Copies columns of `in` to columns of `out`, from `out_column` on. A column is a position of the last dimension.
// Returns false if a tensor doesn't have these columns, or if the copy fails.
bool copy_columns(view out, size_t out_column, view in, range in_columns) {
  const size_t last_axis = out.rank - 1, column_count = in_columns.size();
  if (out_column + column_count > out.size[last_axis] || in_columns.end > in.size[last_axis]) return false;
  advance_data(out, slice_axis(out, last_axis, out_column, column_count));
  advance_data(in, slice_axis(in, last_axis, in_columns.begin, column_count));
  const std::optional<loop_nest<2>> nest = plan_copy(out, in);
  if (!nest) return false;
  if (nest->run_count() == 0) return true;
  if (!out.data || !in.data) return false;
  constexpr size_t single_thread = 1;
  return run_copy(*nest, single_thread, out.data, out.data_type, in.data, in.data_type) == 0;
}

// Writes the concatenation of both inputs along the last dimension to the first output, and a slice of it to the second
// output. The slice consists of some columns of each input, where a column is a position of the last dimension. The
// parameters have their starts and counts in bytes.
int execute_concat_and_slice_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_concat_and_slice_params>(call);
  const view concatenated = make_tensor_view(call.context, call.output());
  const view slice = make_tensor_view(call.context, call.output(1));
  const view in0 = make_tensor_view(call.context, call.input());
  const view in1 = make_tensor_view(call.context, call.input(1));
  const size_t last_axis = concatenated.rank - 1, element_size = element_bytes(concatenated.data_type);
  const auto get_columns = [&](size_t first_byte, size_t byte_count) -> range {
    const size_t first_column = first_byte / element_size;
    return {first_column, first_column + byte_count / element_size};
  };
  const range in0_columns = {0, in0.size[last_axis]}, in1_columns = {0, in1.size[last_axis]};
  const range in0_slice = get_columns(params.slice_start0, params.slice_count0);
  const range in1_slice = get_columns(params.slice_start1, params.slice_count1);
  const bool succeeded = copy_columns(concatenated, 0, in0, in0_columns) &&
                         copy_columns(concatenated, in0_columns.end, in1, in1_columns) &&
                         copy_columns(slice, 0, in0, in0_slice) &&
                         copy_columns(slice, in0_slice.size(), in1, in1_slice);
  return succeeded ? 0 : -1;
}

int execute_sliding_windows_dynamic_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_sliding_windows_params>(call);
  const auto size = static_cast<size_t>(params.size);
  return execute_input_copy(call, params.single_thread, [&](const view& out, view& in) -> std::optional<input_copy> {
    if (in.size[params.axis] < size) return std::nullopt;
    unfold_windows(in, params.axis, size, static_cast<size_t>(params.stride));
    return plan_input_copy(out, in);
  });
}

// --- Reversed sequences ---------------------------------------------------------------------------------------------

// The memory layout of a sequence of `step_count` steps, in which a step has `step_bytes` contiguous bytes. Strides are
// in bytes.
struct sequence_layout { size_t step_bytes, step_count; ptrdiff_t out_stride, in_stride; };

// Copies n successive words in reverse order.
template <class Word, size_t n> void reverse_words(std::byte* out, const std::byte* in) {
  Word words[n], reversed[n];
  std::memcpy(words, in, sizeof words);
  for (size_t i = 0; i < n; ++i) reversed[i] = words[n - 1 - i];
  std::memcpy(out, reversed, sizeof reversed);
}

// Reverses the first `length` steps of a sequence, and copies the remaining steps. Each step is a single word, and
// steps are contiguous. The loop reverses 16 bytes at a time, and the last 16 bytes may overlap the previous ones. For
// short sequences, this is faster than a loop over single words.
template <class Word>
void reverse_packed_sequence(const sequence_layout& layout, std::byte* out, const std::byte* in, size_t length) {
  constexpr size_t block_bytes = 16, word_size = sizeof(Word), block_words = block_bytes / word_size;
  std::memcpy(out, in, layout.step_count * word_size);
  if (length < block_words) {
    for (size_t i = 0; i < length; ++i) reverse_words<Word, 1>(out + i * word_size, in + (length - 1 - i) * word_size);
    return;
  }
  for (size_t i = 0; i < length - block_words; i += block_words)
    reverse_words<Word, block_words>(out + i * word_size, in + (length - block_words - i) * word_size);
  reverse_words<Word, block_words>(out + (length - block_words) * word_size, in);
}

// Reverses the first `length` steps of a sequence, and copies the remaining steps. For example, a b c d e becomes c b a
// d e if the length is 3. Steps may have any size and stride. A negative stride reads the first steps backwards.
void reverse_strided_sequence(const sequence_layout& layout, std::byte* out, const std::byte* in, size_t length) {
  const auto signed_length = static_cast<ptrdiff_t>(length);
  if (length != 0) {
    const std::byte* const last_reversed_step = in + (signed_length - 1) * layout.in_stride;
    copy_segments({.bytes = layout.step_bytes, .count = length}, {last_reversed_step, -layout.in_stride},
                  {out, layout.out_stride});
  }
  const size_t remaining_steps = layout.step_count - length;
  if (remaining_steps != 0)
    copy_segments({.bytes = layout.step_bytes, .count = remaining_steps},
                  {in + signed_length * layout.in_stride, layout.in_stride},
                  {out + signed_length * layout.out_stride, layout.out_stride});
}

auto choose_reverse_kernel(const sequence_layout& layout) {
  const auto packed_stride = static_cast<ptrdiff_t>(layout.step_bytes);
  if (layout.out_stride != packed_stride || layout.in_stride != packed_stride) return reverse_strided_sequence;
  switch (layout.step_bytes) {
    case 1: return reverse_packed_sequence<uint8_t>;
    case 2: return reverse_packed_sequence<uint16_t>;
    case 4: return reverse_packed_sequence<uint32_t>;
    case 8: return reverse_packed_sequence<uint64_t>;
    default: return reverse_strided_sequence;
  }
}

// Returns a loop nest over all sequences of a tensor. A sequence is a line along `seq_axis`, and its length only
// depends on its index in `batch_axis`. The operands of the nest are the output, the input, and the lengths of the
// sequences. Contiguous sequences with a common length are merged to a run, and reversed as one sequence with larger
// steps. For example, if pixels with 3 channels are reversed along a row, a step is a whole pixel.
loop_nest<3> plan_sequences(const view& out, const view& in, const view& lengths, size_t seq_axis, size_t batch_axis) {
  loop_nest<3> nest;
  for (size_t k = out.rank; k-- > 0;) {
    if (k == seq_axis) continue;
    const ptrdiff_t length_stride = k == batch_axis ? lengths.stride[0] : 0;
    nest.add_dimension(out.size[k], {out.stride[k], in.stride[k], length_stride});
  }
  remove_unit_dimensions(nest);
  sort_by_output_stride(nest);
  merge_dimensions(nest);
  const bool has_mergeable_sequences =
      nest.rank != 0 && nest.stride[0][0] == 1 && nest.stride[1][0] == 1 && nest.stride[2][0] == 0;
  if (has_mergeable_sequences) {
    nest.run_length = nest.size[0];
    nest.remove_dimension(0);
  }
  return nest;
}

// Reverses the first elements of each sequence, up to its length, and copies the others. `nest` visits the sequences,
// and its operands are the output, the input, and the lengths of the sequences, whose type is `Length`. `layout` has
// the steps of a sequence: their size, number and strides. Lengths are clamped to the number of steps.
template <class Length>
void reverse_sequences(const loop_nest<3>& nest, const sequence_layout& layout, const view& out, const view& in,
                       const view& lengths) {
  const auto reverse_sequence = choose_reverse_kernel(layout);
  const auto element_size = static_cast<ptrdiff_t>(element_bytes(out.data_type));
  const auto& [out_strides, in_strides, length_strides] = nest.stride;
  for_each_inner_loop(nest, all_runs(nest), [&](const auto& loop_offsets, size_t sequence_count) {
    std::byte* sequence_out = element_ptr(out, loop_offsets[0]);
    const std::byte* sequence_in = element_ptr(in, loop_offsets[1]);
    const Length* length = static_cast<const Length*>(lengths.data) + loop_offsets[2];
    for (size_t i = 0; i < sequence_count; ++i) {
      const auto positive_length = static_cast<size_t>(std::max<Length>(*length, 0));
      reverse_sequence(layout, sequence_out, sequence_in, std::min(positive_length, layout.step_count));
      sequence_out += out_strides[0] * element_size;
      sequence_in += in_strides[0] * element_size;
      length += length_strides[0];
    }
  });
}

// Reverses the first elements along `seq_axis`. The second input has their number for each index of `batch_axis`. For
// example, with the lengths {2, 3}, the rows "abcd" and "efgh" become "bacd" and "gfeh".
int execute_reverse_sequence_op(const OpCall& call, const view& out, const view& in) {
  const auto& params = op_params<velt_graph_reverse_sequence_params>(call);
  const view lengths = make_tensor_view(call.context, call.input(1));
  const auto batch_axis = static_cast<size_t>(params.batch_axis), seq_axis = static_cast<size_t>(params.seq_axis);
  if (!lengths.data || lengths.size[0] != in.size[batch_axis] || !have_same_sizes(out, in)) return -1;
  const loop_nest<3> nest = plan_sequences(out, in, lengths, seq_axis, batch_axis);
  const size_t element_size = element_bytes(out.data_type);
  const sequence_layout layout = {.step_bytes = nest.run_length * element_size,
                                  .step_count = out.size[seq_axis],
                                  .out_stride = out.stride[seq_axis] * static_cast<ptrdiff_t>(element_size),
                                  .in_stride = in.stride[seq_axis] * static_cast<ptrdiff_t>(element_size)};
  switch (lengths.data_type) {
    case VELTDataTypeInt8: reverse_sequences<int8_t>(nest, layout, out, in, lengths); return 0;
    case VELTDataTypeInt16: reverse_sequences<int16_t>(nest, layout, out, in, lengths); return 0;
    case VELTDataTypeInt32: reverse_sequences<int32_t>(nest, layout, out, in, lengths); return 0;
    default: return call.fail(unsupported, "execute_reverse_sequence_op: encountered unsupported indexing type.");
  }
}

// --- Kernel table entries --------------------------------------------------------------------------------------------

constexpr KernelInfo make_copy_kernel_info(KernelName name) {
  KernelInfo kernel_info = kernel<velt_graph_copy_params>(name, {.min_inputs = 1}, execute_copy_op);
  kernel_info.dump = dump_copy_params;
  return kernel_info;
}

constexpr KernelInfo absent_transpose_kernel(KernelName name) {
  return kernel_without_params(name, {.min_inputs = 1}, execute_for_absent_hardware);
}
constexpr KernelInfo absent_dynamic_transpose_kernel(KernelName name) {
  return kernel<velt_graph_permute_params>(name, {.min_inputs = 1}, execute_for_absent_hardware, deduce_permute_shape);
}

constexpr KernelInfo kernel_table[] = {
    copies_first_input(fused(run_fused_copies, make_copy_kernel_info(named<KERNEL_COPY_GENERIC>))),
    make_copy_kernel_info(named<KERNEL_COPY_SME2_0>),
    {named<KERNEL_COPY_VXA1>},
    {named<KERNEL_COPY_VXA2>},
    {named<KERNEL_COPY_VXA3>},
    fused(run_fused_arithmetic, make_copy_kernel_info(named<KERNEL_CAST_GENERIC>)),
    make_copy_kernel_info(named<KERNEL_CAST_SME2_0>),
    {named<KERNEL_CAST_VXA1>},
    {named<KERNEL_CAST_VXA2>},
    {named<KERNEL_CAST_VXA3>},
    kernel<copy_dynamic_params>(named<KERNEL_COPY_DYNAMIC>, {.min_inputs = 1}, execute_copy_dynamic_op,
                                deduce_copy_shape),
    alias_kernel<copy_dynamic_params>(named<KERNEL_COPY_ALIAS_DYNAMIC>, {.min_inputs = 1}, deduce_copy_alias_shape),
    fused(run_fused_arithmetic, kernel<cast_dynamic_params>(named<KERNEL_CAST_DYNAMIC>, {.min_inputs = 1},
                                                            execute_cast_dynamic_op, deduce_cast_shape)),

    kernel<copy_dynamic_params>(named<KERNEL_COPY_RESHAPE_DYNAMIC>, {.min_inputs = 2},
                                execute_with_views<execute_reshape_dynamic_op>, deduce_reshape_shape),
    alias_kernel<copy_dynamic_params>(named<KERNEL_COPY_RESHAPE_ALIAS_DYNAMIC>, {.min_inputs = 2},
                                      deduce_reshape_alias_shape),
    kernel<copy_dynamic_params>(named<KERNEL_COPY_RESHAPE_LIKE_DYNAMIC>, {.min_inputs = 4},
                                execute_with_views<execute_reshape_dynamic_op>, deduce_reshape_like_shape),
    kernel<flatten2d_params>(named<KERNEL_COPY_FLATTEN2D_DYNAMIC>, {.min_inputs = 1},
                             execute_with_views<execute_flatten2d_dynamic_op>, deduce_flatten2d_shape),

    kernel<velt_graph_permute_params>(named<KERNEL_COPY_PERMUTE_DYNAMIC>, {.min_inputs = 1}, execute_permute_dynamic_op,
                                      deduce_permute_shape),
    fused(run_fused_permutation, kernel<velt_graph_transpose_params>(named<KERNEL_TRANSPOSE2D_GENERIC>,
                                                                     {.min_inputs = 1}, execute_transpose2d_op)),
    fused(run_fused_permutation,
          kernel<velt_graph_permute_params>(named<KERNEL_TRANSPOSE2D_GENERIC_DYNAMIC>, {.min_inputs = 1},
                                            execute_permute_dynamic_op, deduce_permute_shape)),
    absent_transpose_kernel(named<KERNEL_TRANSPOSE2D_SME2>),
    absent_transpose_kernel(named<KERNEL_TRANSPOSE2D_VXA1>),
    absent_transpose_kernel(named<KERNEL_TRANSPOSE2D_VXA2>),
    absent_transpose_kernel(named<KERNEL_TRANSPOSE2D_VXA3>),
    absent_dynamic_transpose_kernel(named<KERNEL_TRANSPOSE2D_SME2_DYNAMIC>),
    absent_dynamic_transpose_kernel(named<KERNEL_TRANSPOSE2D_VXA1_DYNAMIC>),
    absent_dynamic_transpose_kernel(named<KERNEL_TRANSPOSE2D_VXA2_DYNAMIC>),
    absent_dynamic_transpose_kernel(named<KERNEL_TRANSPOSE2D_VXA3_DYNAMIC>),
    kernel<reverse_params>(named<KERNEL_REVERSE>, {.min_inputs = 1}, execute_reverse_op, deduce_same_shape),

    kernel<velt_graph_reverse_sequence_params>(named<KERNEL_REVERSE_SEQUENCE>, {.min_inputs = 2},
                                               execute_with_views<execute_reverse_sequence_op>, deduce_same_shape),
    kernel<velt_graph_concat_and_slice_params>(named<KERNEL_CONCAT_AND_SLICE>, {.min_outputs = 2, .min_inputs = 2},
                                               execute_concat_and_slice_op, deduce_leading_dimension),
    kernel<velt_graph_stack_params>(named<KERNEL_COPY_STACK_DYNAMIC>, {.min_inputs = 1}, execute_stack_dynamic_op,
                                    deduce_stack_shape),
    kernel<velt_graph_sliding_windows_params>(named<KERNEL_COPY_SLIDING_WINDOWS_DYNAMIC>, {.min_inputs = 1},
                                              execute_sliding_windows_dynamic_op, deduce_sliding_windows_shape),
    reads_interleaved(kernel<velt_graph_interleave_params>(named<KERNEL_COPY_INTERLEAVE_DYNAMIC>, {.min_inputs = 1},
                                                           execute_with_views<execute_copy_interleave_dynamic_op>,
                                                           deduce_same_shape)),

    kernel<concat_dynamic_params>(named<KERNEL_COPY_CONCAT_DYNAMIC_VXA_OR_NEON>, {.min_inputs = 1},
                                  execute_concat_dynamic_op, deduce_concat_shape),
    kernel<concat_dynamic_params>(named<KERNEL_COPY_CONCAT_DYNAMIC_SME2_0_OR_NEON>, {.min_inputs = 1},
                                  execute_concat_dynamic_op, deduce_concat_shape),

    kernel_without_params(named<KERNEL_SHAPE_DEDUCE_RESHAPE>, {.min_inputs = 2}, execute_shape_deduce_reshape_op),
    copies_all_inputs(kernel<shape_concat_params>(named<KERNEL_SHAPE_DEDUCE_CONCAT>, {.min_inputs = 1},
                                                  execute_shape_deduce_concat_op)),
};

}  // namespace

// Copies `in` to `out`, which are the input of a permutation and the output of the cast after it. Returns false if the
// copy fails or exceeds `out`. The graph's verification has only checked the copy for the output of the permutation.
static bool permute_and_cast(const loop_nest<2>& nest, bool single_thread, const view& out, const view& in) {
  size_t output_end = nest.run_length;
  for (size_t k = 0; k < nest.rank; ++k) output_end += (nest.size[k] - 1) * static_cast<size_t>(nest.stride[0][k]);
  if (output_end > element_count(out)) return false;
  return run_copy(nest, thread_limit(single_thread), out.data, out.data_type, in.data, in.data_type) == 0;
}

static constexpr size_t fused_permutation_op_count = 2;  // the permutation and the cast

// Whether the operation `next`, which follows `permutation`, is the only consumer of its result, and converts the
// result to another type. Returns false if `next` can be fused with the arithmetic operations after it instead.
static bool can_fuse_with_cast(const OpCall& permutation, const OpCall& next, following_operations operations_after) {
  // Minimum size in bytes of the permuted tensor. For smaller ones, fusion saves less time than its checks take.
  constexpr int64_t min_bytes = 1 << 14;
  if (next.op.kernel_id != KERNEL_CAST_GENERIC && next.op.kernel_id != KERNEL_CAST_DYNAMIC) return false;
  const IR::SerializedTensor& permuted = permutation.output();
  if (next.input().id != permuted.id || get_tensor_byte_size(next.context, permuted) < min_bytes) return false;
  return !may_fuse_arithmetic(next, operations_after) &&
         can_elide_result(next.context, permuted, permutation.op, fused_permutation_op_count);
}

// Executes a permutation (`call`) and the cast after it as a single copy, without writing the permuted tensor.
// `next_operations` are the operations after the permutation. Returns the number of executed operations: 2, or 0 if
// they can't be fused or this isn't faster. The caller then executes the permutation alone. The two kernels that
// permute have different parameters.
size_t run_fused_permutation(const OpCall& call, following_operations next_operations) {
  if (next_operations.empty()) return 0;
  const OpCall cast = {.context = call.context, .op = next_operations[0], .scratch = call.scratch};
  if (!can_fuse_with_cast(call, cast, next_operations.subspan(1))) return 0;
  const view out = make_tensor_view(call.context, cast.output());
  const view permuted = make_tensor_view(call.context, call.output());
  view in = make_tensor_view(call.context, call.input());
  if (!out.data || !in.data || may_overlap(out, in)) return 0;
  if (!have_same_sizes(out, permuted) || !is_packed(out) || !is_packed(permuted)) return 0;

  if (call.op.kernel_id == KERNEL_TRANSPOSE2D_GENERIC) {
    const auto& params = op_params<velt_graph_transpose_params>(call);
    const bool succeeded = permute_and_cast(make_transpose_nest(params), params.single_thread, out, in);
    return succeeded ? fused_permutation_op_count : 0;
  }
  const auto& params = op_params<velt_graph_permute_params>(call);
  permute_view_axes(in, params.output_axis);
  const std::optional<loop_nest<2>> nest = plan_copy(out, in);
  const bool succeeded = nest && permute_and_cast(*nest, params.single_thread, out, in);
  return succeeded ? fused_permutation_op_count : 0;
}

extern const std::span<const KernelInfo> data_movement_kernels = kernel_table;

}  // namespace velt
