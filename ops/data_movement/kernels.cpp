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
#include <concepts>
#include <cstring>
#include <utility>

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
  uint64_t used_axis_mask = 0;
  for (size_t k = 0; k < rank; ++k)
    used_axis_mask |= params.output_axis[k] < rank ? uint64_t{1} << params.output_axis[k] : 0;
  return used_axis_mask == (uint64_t{1} << rank) - 1 && operands.output().rank == rank;
}

static bool is_valid_operation(const velt_graph_reverse_sequence_params& params, const Operands& operands) {
  const auto rank = static_cast<int32_t>(operands.input().rank);
  const auto is_axis = [&](int32_t axis) { return axis >= 0 && axis < rank; };
  return is_axis(params.seq_axis) && is_axis(params.batch_axis) && params.seq_axis != params.batch_axis &&
         operands.output().rank == operands.input().rank && operands.input(1).rank == 1 &&
         operands.type_of(operands.output()) == operands.type_of(operands.input());
}

static bool is_valid_operation(const velt_graph_concat_and_slice_params& params, const Operands& operands) {
  const uint32_t rank = operands.output().rank;
  const VELTDataType type = operands.type_of(operands.output());
  const auto has_same_rank_and_type = [&](const IR::SerializedTensor& tensor) {
    return tensor.rank == rank && operands.type_of(tensor) == type;
  };
  const uint64_t overflow_limit = uint64_t{1} << 62;  // sums of two values below this limit don't overflow
  return rank != 0 && rank <= max_rank && element_bytes(type) != 0 && has_same_rank_and_type(operands.output(1)) &&
         has_same_rank_and_type(operands.input()) && has_same_rank_and_type(operands.input(1)) &&
         params.slice_count0 < overflow_limit && params.slice_start0 < overflow_limit &&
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
  const auto interleave_factor = [&](const IR::SerializedTensor& tensor, size_t k) -> uint64_t {
    const uint16_t* factors = get_tensor_interleave_factors(operands.graph, tensor);
    return factors ? factors[k] : 1;
  };
  const uint32_t rank = operands.output().rank;
  size_t nest_rank = rank;
  if (operands.input().rank != rank || rank > max_rank) return false;
  for (size_t k = 0; k < rank; ++k) {
    const uint64_t out_factor = std::max(params.output_factors[k], uint64_t{1}),
                   in_factor = std::max(params.input_factors[k], uint64_t{1});
    if (out_factor != interleave_factor(operands.output(), k) || in_factor != interleave_factor(operands.input(), k))
      return false;
    if (out_factor != 1 && in_factor != 1 && out_factor != in_factor) return false;
    nest_rank += out_factor != 1 || in_factor != 1;
  }
  return nest_rank <= loop_nest<2>::capacity &&
         (operands.input_count() < 2 || operands.type_of(operands.input(1)) == VELTDataTypeInt64);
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
  return run_input_copy(call, 0,
                        {make_copy_nest(params), params.dest_type ? params.dest_type : params.type, params.type},
                        params.single_thread);
}

namespace {

constexpr auto plan_full_copy = [](const view& out, const view& in) { return plan_input_copy(out, in); };

// Copies each input to a slice of the output. `select_slice(slice, i, in)` receives a view of the whole output as
// `slice`, and restricts it to the slice for input i. It returns the offset of this slice in elements, or nullopt if
// the input doesn't fit.
template <class SelectSlice>
int copy_inputs_into_output(const OpCall& call, bool single_thread, SelectSlice&& select_slice) {
  const auto plan_input = [&](size_t i, input_copy& plan) {
    std::array<view, 1> slice;
    if (!load_operand_shapes(call, slice) || has_unknown_size(call.context, call.input(i))) return false;
    plan.nest.run_length = 0;
    if (element_count(slice[0]) == 0) return true;
    const view in = make_tensor_shape_view(call.context, call.input(i));
    const std::optional<ptrdiff_t> offset = select_slice(slice[0], i, in);
    const auto new_plan = offset ? plan_input_copy(slice[0], in, 0, *offset) : std::nullopt;
    return new_plan && (plan = *new_plan, true);
  };
  constexpr size_t max_cached_copies = 8;
  using copy_plans = std::array<input_copy, max_cached_copies>;
  const size_t input_count = call.input_count();
  if (input_count > max_cached_copies) {
    for (size_t i = 0; i < input_count; ++i)
      if (input_copy plan; !plan_input(i, plan) || run_input_copy(call, i, plan, single_thread) != 0) return -1;
    return 0;
  }
  const CachedPlan<copy_plans> cached_plans(call, [&](copy_plans& plans) {
    for (size_t i = 0; i < input_count; ++i)
      if (!plan_input(i, plans[i])) return false;
    return true;
  });
  for (size_t i = 0; cached_plans && i < input_count; ++i)
    if (run_input_copy(call, i, (*cached_plans)[i], single_thread) != 0) return -1;
  return cached_plans ? 0 : -1;
}

QEF::shape shape_of(const view& tensor) { return QEF::shape::of(std::span(tensor.size, tensor.rank)); }

// Copies elements in row-major order between tensors of different shapes. If neither tensor is packed, copies to a
// packed scratch tensor first, which is the second output.
int copy_reshaped(const OpCall& call, const view& out, const view& in, bool single_thread) {
  const auto copy_in_row_major_order = [&](const view& destination, const view& source) {
    const auto nest = plan_reshape(destination, source);
    if (!nest) {
      QEF::shape target_shape = shape_of(destination);
      const std::string error_text = QEF::shape_rules::reshape_like(shape_of(source), target_shape);
      return error_text.empty() ? -1 : call.fail(error, error_text.c_str());
    }
    return destination.data && source.data
               ? run_copy(*nest, single_thread, destination.data, destination.data_type, source.data, source.data_type)
               : -1;
  };
  if (is_packed(out) || is_packed(in)) return copy_in_row_major_order(out, in);
  if (call.output_count() < 2)
    return call.fail(error, "Dynamic Reshape: Found no scratch space, which is necessary for non-contiguous outputs.");
  const view scratch = make_tensor_view(call.context, call.output(1));
  if (copy_in_row_major_order(scratch, in) != 0 || copy_in_row_major_order(out, scratch) != 0)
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
  split_off_run(nest, false);
  return nest;
}
int execute_transpose2d_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_transpose_params>(call);
  return run_input_copy(call, 0, {make_transpose_nest(params), params.data_type, params.data_type},
                        params.single_thread);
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
  return copy_reshaped(call, out, in, true);
}

int execute_reverse_op(const OpCall& call) {
  const auto& params = op_params<reverse_params>(call);
  return execute_input_copy(call, params.single_thread, [&](const view& out, view& in) {
    const ptrdiff_t offset = reverse_view_axes(in, params.axes);
    return plan_input_copy(out, in, offset);
  });
}

int execute_concat_dynamic_op(const OpCall& call) {
  const auto& params = op_params<concat_dynamic_params>(call);
  const size_t axis = params.axis;
  size_t axis_offset = 0;
  const auto select_slice = [&](view& slice, size_t i, const view& in) -> std::optional<ptrdiff_t> {
    if (axis >= slice.rank || in.rank != slice.rank) return std::nullopt;
    const size_t remaining_size = slice.size[axis] - axis_offset, input_size = in.size[axis];
    if (input_size > remaining_size || (i + 1 == call.input_count() && input_size != remaining_size))
      return std::nullopt;
    return slice_axis(slice, axis, std::exchange(axis_offset, axis_offset + input_size), input_size);
  };
  return copy_inputs_into_output(call, params.single_thread, select_slice) == 0
             ? 0
             : call.fail(error, "error while executing dynamic concat.");
}

int execute_stack_dynamic_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_stack_params>(call);
  return copy_inputs_into_output(call, params.single_thread, [&](view& slice, size_t i, const view&) {
    return slice.size[params.axis] == call.input_count() ? std::optional(select_index(slice, params.axis, i))
                                                         : std::nullopt;
  });
}

int execute_concat_and_slice_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_concat_and_slice_params>(call);
  const view concatenated = make_tensor_view(call.context, call.output()),
             slice = make_tensor_view(call.context, call.output(1)),
             inputs[] = {make_tensor_view(call.context, call.input()), make_tensor_view(call.context, call.input(1))};
  const size_t last_axis = concatenated.rank - 1, element_size = element_bytes(concatenated.data_type);
  // Copies `count` positions of the last dimension of `in`, beginning with `in_column`, to those of `out` that begin
  // with `out_column`. Returns false if a tensor doesn't have these positions, or if the copy fails.
  const auto copy_columns = [&](view out, size_t out_column, view in, size_t in_column, size_t count) {
    if (out_column + count > out.size[last_axis] || in_column + count > in.size[last_axis]) return false;
    advance_data(out, slice_axis(out, last_axis, out_column, count));
    advance_data(in, slice_axis(in, last_axis, in_column, count));
    const auto nest = plan_copy(out, in);
    return nest &&
           (nest->run_count() == 0 ||
            (out.data && in.data && run_copy(*nest, true, out.data, out.data_type, in.data, in.data_type) == 0));
  };
  const size_t in0_columns = inputs[0].size[last_axis], in0_slice_columns = params.slice_count0 / element_size;
  const bool succeeded = copy_columns(concatenated, 0, inputs[0], 0, in0_columns) &&
                         copy_columns(concatenated, in0_columns, inputs[1], 0, inputs[1].size[last_axis]) &&
                         copy_columns(slice, 0, inputs[0], params.slice_start0 / element_size, in0_slice_columns) &&
                         copy_columns(slice, in0_slice_columns, inputs[1], params.slice_start1 / element_size,
                                      params.slice_count1 / element_size);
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
  constexpr size_t word_size = sizeof(Word), block_words = 16 / word_size;
  std::memcpy(out, in, layout.step_count * word_size);
  if (length < block_words) {
    for (size_t i = 0; i < length; ++i) reverse_words<Word, 1>(out + i * word_size, in + (length - 1 - i) * word_size);
    return;
  }
  for (size_t i = 0; i < length - block_words; i += block_words)
    reverse_words<Word, block_words>(out + i * word_size, in + (length - block_words - i) * word_size);
  reverse_words<Word, block_words>(out + (length - block_words) * word_size, in);
}

// Reverses the first `length` steps of a sequence, and copies the remaining steps. Steps may have any size and stride.
void reverse_strided_sequence(const sequence_layout& layout, std::byte* out, const std::byte* in, size_t length) {
  const auto signed_length = static_cast<ptrdiff_t>(length);
  if (length != 0)
    copy_segments(layout.step_bytes, length, in + (signed_length - 1) * layout.in_stride, -layout.in_stride, out,
                  layout.out_stride);
  if (length != layout.step_count)
    copy_segments(layout.step_bytes, layout.step_count - length, in + signed_length * layout.in_stride,
                  layout.in_stride, out + signed_length * layout.out_stride, layout.out_stride);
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

int execute_reverse_sequence_op(const OpCall& call, const view& out, const view& in) {
  const auto& params = op_params<velt_graph_reverse_sequence_params>(call);
  const view lengths = make_tensor_view(call.context, call.input(1));
  const auto batch_axis = static_cast<size_t>(params.batch_axis), seq_axis = static_cast<size_t>(params.seq_axis);
  if (!lengths.data || lengths.size[0] != in.size[batch_axis] || !have_same_sizes(out, in)) return -1;
  // This loop nest iterates over all sequences and their lengths. Contiguous sequences with a common length are merged,
  // and reversed as one sequence with larger steps.
  loop_nest<3> sequence_nest;
  for (size_t k = out.rank; k-- > 0;)
    if (k != seq_axis)
      sequence_nest.add_dimension(out.size[k], {out.stride[k], in.stride[k], k == batch_axis ? lengths.stride[0] : 0});
  remove_unit_dimensions(sequence_nest);
  sort_by_output_stride(sequence_nest);
  merge_dimensions(sequence_nest);
  if (sequence_nest.rank != 0 && sequence_nest.stride[0][0] == 1 && sequence_nest.stride[1][0] == 1 &&
      sequence_nest.stride[2][0] == 0) {
    sequence_nest.run_length = sequence_nest.size[0];
    sequence_nest.remove_dimension(0);
  }
  const auto element_size = static_cast<ptrdiff_t>(element_bytes(out.data_type));
  const sequence_layout layout{sequence_nest.run_length * static_cast<size_t>(element_size), out.size[seq_axis],
                               out.stride[seq_axis] * element_size, in.stride[seq_axis] * element_size};
  const auto reverse_kernel = choose_reverse_kernel(layout);
  int status = 1;                                // stays 1 if the type of `lengths` isn't supported
  const auto reverse_with_lengths = [&]<class T>(std::type_identity<T>) {
    if constexpr (std::signed_integral<T> && sizeof(T) <= sizeof(int32_t)) {
      status = 0;
      for_each_inner_loop(sequence_nest, all_runs(sequence_nest), [&](const auto& loop_offsets, size_t count) {
        std::byte* sequence_out = element_ptr(out, loop_offsets[0]);
        const std::byte* sequence_in = element_ptr(in, loop_offsets[1]);
        const T* length = static_cast<const T*>(lengths.data) + loop_offsets[2];
        for (; count != 0; --count, sequence_out += sequence_nest.stride[0][0] * element_size,
                           sequence_in += sequence_nest.stride[1][0] * element_size,
                           length += sequence_nest.stride[2][0])
          reverse_kernel(layout, sequence_out, sequence_in,
                         std::min(static_cast<size_t>(std::max<T>(*length, 0)), layout.step_count));
      });
    }
  };
  dispatch_by_type(lengths.data_type, reverse_with_lengths);
  return status > 0 ? call.fail(unsupported, "execute_reverse_sequence_op: encountered unsupported indexing type.")
                    : status;
}

// --- Kernel table entries --------------------------------------------------------------------------------------------

constexpr KernelInfo make_copy_kernel_info(KernelName name) {
  KernelInfo kernel_info = kernel<velt_graph_copy_params>(name, 1, 1, execute_copy_op);
  kernel_info.dump = dump_copy_params;
  return kernel_info;
}

constexpr KernelInfo absent_transpose_kernel(KernelName name) {
  return kernel_without_params(name, 1, 1, execute_for_absent_hardware);
}
constexpr KernelInfo absent_dynamic_transpose_kernel(KernelName name) {
  return kernel<velt_graph_permute_params>(name, 1, 1, execute_for_absent_hardware, deduce_permute_shape);
}

constexpr KernelInfo kernel_table[] = {
    copies_inputs(1, fused(run_fused_copies, make_copy_kernel_info(named<KERNEL_COPY_GENERIC>))),
    make_copy_kernel_info(named<KERNEL_COPY_SME2_0>),
    {named<KERNEL_COPY_VXA1>},
    {named<KERNEL_COPY_VXA2>},
    {named<KERNEL_COPY_VXA3>},
    fused(run_fused_arithmetic, make_copy_kernel_info(named<KERNEL_CAST_GENERIC>)),
    make_copy_kernel_info(named<KERNEL_CAST_SME2_0>),
    {named<KERNEL_CAST_VXA1>},
    {named<KERNEL_CAST_VXA2>},
    {named<KERNEL_CAST_VXA3>},
    kernel<copy_dynamic_params>(named<KERNEL_COPY_DYNAMIC>, 1, 1, execute_copy_dynamic_op, deduce_copy_shape),
    alias_kernel<copy_dynamic_params>(named<KERNEL_COPY_ALIAS_DYNAMIC>, 1, deduce_copy_alias_shape),
    fused(run_fused_arithmetic,
          kernel<cast_dynamic_params>(named<KERNEL_CAST_DYNAMIC>, 1, 1, execute_cast_dynamic_op, deduce_cast_shape)),

    kernel<copy_dynamic_params>(named<KERNEL_COPY_RESHAPE_DYNAMIC>, 1, 2,
                                execute_with_views<execute_reshape_dynamic_op>, deduce_reshape_shape),
    alias_kernel<copy_dynamic_params>(named<KERNEL_COPY_RESHAPE_ALIAS_DYNAMIC>, 2, deduce_reshape_alias_shape),
    kernel<copy_dynamic_params>(named<KERNEL_COPY_RESHAPE_LIKE_DYNAMIC>, 1, 4,
                                execute_with_views<execute_reshape_dynamic_op>, deduce_reshape_like_shape),
    kernel<flatten2d_params>(named<KERNEL_COPY_FLATTEN2D_DYNAMIC>, 1, 1,
                             execute_with_views<execute_flatten2d_dynamic_op>, deduce_flatten2d_shape),

    kernel<velt_graph_permute_params>(named<KERNEL_COPY_PERMUTE_DYNAMIC>, 1, 1, execute_permute_dynamic_op,
                                      deduce_permute_shape),
    fused(run_fused_permutation,
          kernel<velt_graph_transpose_params>(named<KERNEL_TRANSPOSE2D_GENERIC>, 1, 1, execute_transpose2d_op)),
    fused(run_fused_permutation, kernel<velt_graph_permute_params>(named<KERNEL_TRANSPOSE2D_GENERIC_DYNAMIC>, 1, 1,
                                                                   execute_permute_dynamic_op, deduce_permute_shape)),
    absent_transpose_kernel(named<KERNEL_TRANSPOSE2D_SME2>),
    absent_transpose_kernel(named<KERNEL_TRANSPOSE2D_VXA1>),
    absent_transpose_kernel(named<KERNEL_TRANSPOSE2D_VXA2>),
    absent_transpose_kernel(named<KERNEL_TRANSPOSE2D_VXA3>),
    absent_dynamic_transpose_kernel(named<KERNEL_TRANSPOSE2D_SME2_DYNAMIC>),
    absent_dynamic_transpose_kernel(named<KERNEL_TRANSPOSE2D_VXA1_DYNAMIC>),
    absent_dynamic_transpose_kernel(named<KERNEL_TRANSPOSE2D_VXA2_DYNAMIC>),
    absent_dynamic_transpose_kernel(named<KERNEL_TRANSPOSE2D_VXA3_DYNAMIC>),
    kernel<reverse_params>(named<KERNEL_REVERSE>, 1, 1, execute_reverse_op, deduce_same_shape),

    kernel<velt_graph_reverse_sequence_params>(named<KERNEL_REVERSE_SEQUENCE>, 1, 2,
                                               execute_with_views<execute_reverse_sequence_op>, deduce_same_shape),
    kernel<velt_graph_concat_and_slice_params>(named<KERNEL_CONCAT_AND_SLICE>, 2, 2, execute_concat_and_slice_op,
                                               deduce_leading_dimension),
    kernel<velt_graph_stack_params>(named<KERNEL_COPY_STACK_DYNAMIC>, 1, 1, execute_stack_dynamic_op,
                                    deduce_stack_shape),
    kernel<velt_graph_sliding_windows_params>(named<KERNEL_COPY_SLIDING_WINDOWS_DYNAMIC>, 1, 1,
                                              execute_sliding_windows_dynamic_op, deduce_sliding_windows_shape),
    reads_interleaved(kernel<velt_graph_interleave_params>(named<KERNEL_COPY_INTERLEAVE_DYNAMIC>, 1, 1,
                                                           execute_with_views<execute_copy_interleave_dynamic_op>,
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

// Executes a permutation and the cast of its result as a single copy, if nothing else uses the permuted tensor. Returns
// the number of executed operations: 2, or 0 if they can't be fused. Also returns 0 if the cast can be fused with the
// arithmetic operations after it instead.
size_t run_fused_permutation(const OpCall& call, following_operations next_operations) {
  // Minimum size in bytes of the permuted tensor. For smaller ones, fusion saves less time than the checks below take.
  constexpr int64_t min_bytes = 1 << 14;
  const IR::SerializedTensor& intermediate = call.output();
  if (next_operations.empty() ||
      (next_operations[0].kernel_id != KERNEL_CAST_GENERIC && next_operations[0].kernel_id != KERNEL_CAST_DYNAMIC))
    return 0;
  const OpCall cast{call.context, next_operations[0], call.scratch};
  if (cast.input().id != intermediate.id || get_tensor_byte_size(call.context, intermediate) < min_bytes ||
      may_fuse_arithmetic(cast, next_operations.subspan(1)) ||
      !can_elide_result(call.context, intermediate, call.op, 2))
    return 0;
  const view out = make_tensor_view(call.context, cast.output()),
             permuted = make_tensor_view(call.context, intermediate);
  view in = make_tensor_view(call.context, call.input());
  if (!out.data || !in.data || !have_same_sizes(out, permuted) || !is_packed(out) || !is_packed(permuted) ||
      may_overlap(out, in))
    return 0;
  const auto permute_and_cast = [&](const loop_nest<2>& nest, bool single_thread) -> size_t {
    // The graph's verification has only checked the copy for the output of the permutation. The fused copy writes to
    // the output of the cast instead, so check that it stays within that tensor.
    size_t output_end = nest.run_length;
    for (size_t k = 0; k < nest.rank; ++k) output_end += (nest.size[k] - 1) * static_cast<size_t>(nest.stride[0][k]);
    const bool succeeded = output_end <= element_count(out) &&
                           run_copy(nest, single_thread, out.data, out.data_type, in.data, in.data_type) == 0;
    return succeeded ? 2 : 0;
  };
  if (call.op.kernel_id == KERNEL_TRANSPOSE2D_GENERIC) {
    const auto& params = op_params<velt_graph_transpose_params>(call);
    return permute_and_cast(make_transpose_nest(params), params.single_thread);
  }
  const auto& params = op_params<velt_graph_permute_params>(call);
  permute_view_axes(in, params.output_axis);
  const auto nest = plan_copy(out, in);
  return nest ? permute_and_cast(*nest, params.single_thread) : 0;
}

extern const std::span<const KernelInfo> data_movement_kernels = kernel_table;

}  // namespace velt
