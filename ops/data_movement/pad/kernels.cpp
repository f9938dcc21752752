// Executes the operations `pad`, `tile`, `shuffle` and `band_part`, infers the shapes of their results, and checks
// their parameters in serialized graphs. Also has the entries of the graph runtime's kernel table for these operations.
#include "foundation/config.h"
#include "graph/runtime/arguments.h"
#include "graph/runtime/execute.h"
#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/copy_plan.h"
#include "ops/data_movement/pad/band_part.h"
#include "ops/data_movement/pad/records.h"
#include "ops/data_movement/pad/shuffle.h"
#include "ops/one_thread.h"
#include "qef/shape_rules.h"

#include <algorithm>
#include <optional>

namespace velt {

static bool is_valid_operation(const velt_graph_pad_params& params, const Operands& operands) {
  const bool is_valid_mode = params.mode <= pad_symmetric || params.mode == pad_replicate;
  return is_valid_mode && params.has_pad_value <= 1 && operands.input_count() >= size_t{1} + params.has_pad_value;
}
static bool is_valid_operation(const velt_graph_tile_params&, const Operands&) { return true; }
static bool is_valid_operation(const velt_graph_shuffle_params& params, const Operands& operands) {
  return params.mode <= space_to_depth || (params.mode <= space_to_batch && operands.input_count() >= 2);
}
static bool is_valid_operation(const velt_graph_band_part_params&, const Operands&) { return true; }

namespace {

namespace shape_rules = QEF::shape_rules;

// The values of the input "pad" of a padding. There are two values for each padded dimension: the number of border
// elements before it and after it. If there are fewer pairs than dimensions, they are for the last dimensions.
struct pad_amount_list {
  std::array<int64_t, 2 * max_rank> values{};
  size_t count = 0;
  std::span<const int64_t> as_span() const { return std::span(values).first(count); }
};

// Reads the input "pad" of a padding. Returns nullopt if it has values for more than `rank` dimensions, or no data.
std::optional<pad_amount_list> read_pad_amount_list(const GraphInternal& context, const IR::SerializedTensor& tensor,
                                                    size_t rank) {
  const TensorShape vector_shape = get_tensor_shape(context, tensor);
  if (vector_shape.rank != 1) return std::nullopt;
  const int64_t count = vector_shape.sizes[0];
  if (count < 0 || count % 2 != 0 || count > static_cast<int64_t>(2 * rank)) return std::nullopt;
  pad_amount_list amount_list;
  amount_list.count = static_cast<size_t>(count);
  const auto values = std::span(amount_list.values).first(amount_list.count);
  if (!values.empty() && !read_ints(context, tensor, values)) return std::nullopt;
  return amount_list;
}

// Returns the border sizes of all dimensions as a list, with the size before and after each dimension.
pad_amount_list make_pad_amount_list(const std::array<pad_amount, max_rank>& amounts, size_t rank) {
  pad_amount_list amount_list;
  amount_list.count = 2 * rank;
  for (size_t k = 0; k < rank; ++k) {
    amount_list.values[2 * k] = static_cast<int64_t>(amounts[k].before);
    amount_list.values[2 * k + 1] = static_cast<int64_t>(amounts[k].after);
  }
  return amount_list;
}

constexpr size_t pad_amount_input = 1;             // index of the input "pad", if the operation has it

template <class Call> bool has_pad_amount_input(const Call& call) {
  const size_t other_input_count = op_params<velt_graph_pad_params>(call).has_pad_value ? 2 : 1;
  return call.op.input_count > other_input_count;
}

// Reads the border sizes of all dimensions, from the serialized operation or from the input "pad". Returns false if a
// size is negative, or if there are sizes for more dimensions than the tensor has.
bool load_pad_amounts(const OpCall& call, size_t rank, std::array<pad_amount, max_rank>& amounts) {
  if (!has_pad_amount_input(call)) {
    amounts = op_params<velt_graph_pad_params>(call).get_pad_amounts(rank);
    return true;
  }
  const auto amount_list = read_pad_amount_list(call.context, call.input(pad_amount_input), rank);
  if (!amount_list) return false;
  const size_t padded_dimension_count = amount_list->count / 2;
  const size_t first_padded_dimension = rank - padded_dimension_count;
  for (size_t i = 0; i < padded_dimension_count; ++i) {
    const int64_t before = amount_list->values[2 * i], after = amount_list->values[2 * i + 1];
    if (before < 0 || after < 0) return false;
    amounts[first_padded_dimension + i] = {.before = static_cast<uint64_t>(before),
                                           .after = static_cast<uint64_t>(after)};
  }
  return true;
}

// Reads the constant for the border: converts the first element of a tensor to `type`, and stores it in `value`.
// Returns false if the tensor has no elements or can't be converted.
bool read_pad_value(const GraphInternal& context, const IR::SerializedTensor& tensor, VELTDataType type, void* value) {
  const view in = make_tensor_view(context, tensor);
  if (!in.data || get_tensor_byte_size(context, tensor) <= 0) return false;
  constexpr size_t single_thread = 1;
  const loop_nest<2> single_element = plan_copy({});
  return run_copy(single_element, single_thread, value, type, in.data, in.data_type) == 0;
}

int execute_pad_op(const OpCall& call, const view& out, const view& in) {
  const auto& params = op_params<velt_graph_pad_params>(call);
  if (call.op.kernel_id == KERNEL_PAD_GENERIC && get_global_config().verbose) log_pad_params(params);
  std::array<pad_amount, max_rank> amounts;
  if (!load_pad_amounts(call, out.rank, amounts)) return -1;
  uint64_t value = params.constant_value;
  if (params.has_pad_value && params.mode == pad_constant &&
      !read_pad_value(call.context, call.input(call.input_count() - 1), out.data_type, &value))
    return -1;
  return pad_tensor(out, in, std::span(amounts).first(out.rank), params.mode, &value, params.single_thread);
}

int deduce_pad_shape(const ShapeCall& call) {
  const QEF::shape in_shape = input_sizes(call);
  if (!has_pad_amount_input(call)) {
    const auto amounts = op_params<velt_graph_pad_params>(call).get_pad_amounts(in_shape.rank);
    const pad_amount_list amount_list = make_pad_amount_list(amounts, in_shape.rank);
    return infer_output_shape(call, shape_rules::pad, in_shape, amount_list.as_span());
  }
  if (!call.are_input_values_known(pad_amount_input)) return mark_sizes_unknown(call);
  const auto amount_list = read_pad_amount_list(call.context, call.input(pad_amount_input), in_shape.rank);
  if (!amount_list) return -1;
  return infer_output_shape(call, shape_rules::pad, in_shape, amount_list->as_span());
}

// --- Tiling ---------------------------------------------------------------------------------------------------------

using repeat_counts = std::array<int64_t, max_rank>;

// Reads the numbers of repetitions of a tensor along each dimension, from the serialized operation or from its second
// input. Returns false if this fails.
template <class Call> bool read_reps(const Call& call, repeat_counts& reps) {
  const size_t rank = call.input().rank;
  const bool has_reps_input = call.op.input_count > 1;
  if (!has_reps_input) {
    std::copy_n(op_params<velt_graph_tile_params>(call).reps, rank, reps.begin());
    return true;
  }
  return rank == 0 || read_ints(call.context, call.input(1), std::span(reps).first(rank));
}

int execute_tile_op(const OpCall& call, const view& out, const view& in) {
  repeat_counts reps{};
  if (!read_reps(call, reps)) return -1;
  return tile_tensor(out, in, std::span(reps).first(in.rank), is_single_threaded<velt_graph_tile_params>(call));
}

int deduce_tile_shape(const ShapeCall& call) {
  if (call.op.input_count > 1 && !call.are_input_values_known(1)) return mark_sizes_unknown(call);
  repeat_counts reps{};
  if (!read_reps(call, reps)) return -1;
  const QEF::shape in_shape = input_sizes(call);
  for (size_t k = 0; k < in_shape.rank; ++k)
    if (reps[k] < 0)
      return call.fail(error, "Tile: Shape deduction failed as reps[%zu]=%lld < 0", k, static_cast<long long>(reps[k]));
  return infer_output_shape(call, shape_rules::tile, in_shape, QEF::int_span(reps.data(), in_shape.rank));
}

// --- Shuffles and bands ---------------------------------------------------------------------------------------------

constexpr size_t padded_images_input = 1;          // see `check_padded_images`

// Operations that move pixels to or from the batch have a further input with memory for padded images. It isn't used
// here, because elements are copied directly to their positions. But graphs list it as an input, not as an output, so
// its memory must be allocated here. Returns 0, or logs an error and returns -1 if it has no data or isn't packed.
int check_padded_images(const OpCall& call) {
  if (ensure_capacity(writable_context(call), call.input(padded_images_input)) != 0) return -1;
  const view padded = make_tensor_view(call.context, call.input(padded_images_input));
  if (!padded.data)
    return call.fail(error, "batch_to_space/space_to_batch kernels expect non-null padding tensors.");
  if (!is_packed(padded))
    return call.fail(error,
                     "batch_to_space/space_to_batch kernels expect contiguous padding tensor even if "
                     "inputs/outputs are not contiguous.");
  return 0;
}

// Moves elements of images between channels and pixels, or between the batch and pixels. `mode` is a value of
// `shuffle_kind`. In the second case, the operation also has an input with memory for the images and their border
// (`check_padded_images`).
int execute_shuffle_op(const OpCall& call, const view& out, const view& in) {
  const auto& params = op_params<velt_graph_shuffle_params>(call);
  int status = 0;
  if (moves_channels(params.mode)) {
    status = shuffle_channels(params.mode, out, in, params.single_thread);
  } else {
    // The padded images aren't used, but an invalid tensor is an error.
    if (check_padded_images(call) != 0) return -1;
    const auto amounts = params.pad_params.get_pad_amounts(out.rank);
    status = shuffle_batch(params.mode, out, in, params.factors, amounts, params.single_thread);
  }
  if (status != 0) return call.fail(error, "VELT Shuffle: input and output sizes are not valid");
  return 0;
}

// Infers the output shape of a `shuffle`. Operations that move pixels to or from the batch also have a second input
// with room for the large images and their border. Its shape is inferred here, too.
int deduce_shuffle_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_shuffle_params>(call);
  const QEF::shape in_shape = input_sizes(call);
  const pad_amount_list amount_list =
      make_pad_amount_list(params.pad_params.get_pad_amounts(in_shape.rank), in_shape.rank);
  QEF::shape out_shape;
  const std::string error_text =
      infer_shuffled_shape(params.mode, in_shape, params.factors, amount_list.as_span(), out_shape);
  if (const int status = write_output_shape(call, error_text, out_shape)) return status;
  if (moves_channels(params.mode)) return 0;

  // The large images with their border are an intermediate result. Graphs list this tensor as an input, but nothing
  // else computes its size.
  QEF::shape padded_shape;
  const QEF::shape& unpadded_shape = params.mode == space_to_batch ? in_shape : out_shape;
  if (!shape_rules::pad(unpadded_shape, amount_list.as_span(), padded_shape).empty()) return -1;
  SizeWriter padded_sizes(call.context, call.input(padded_images_input));
  const size_t common_rank = std::min<size_t>(padded_sizes.rank(), padded_shape.rank);
  for (size_t k = 0; k < common_rank; ++k) padded_sizes.set_if_dynamic(k, padded_shape[k]);
  return 0;
}

int execute_band_part_op(const OpCall& call, const view& out, const view& in) {
  const auto& params = op_params<velt_graph_band_part_params>(call);
  if (out.data_type != in.data_type || out.rank != in.rank || out.rank < 2)
    return call.fail(error,
                     "VELT Band Part: input and output data type or dimension do not match or the dimension is less "
                     "than two.");
  if (!std::equal(out.size, out.size + out.rank, in.size))
    return call.fail(error, "VELT Band Part: input and output sizes do not match.");
  copy_band(params.lower, params.upper, out, in, is_single_threaded<velt_graph_band_part_params>(call));
  return 0;
}

// --- Kernel table entries --------------------------------------------------------------------------------------------

constexpr KernelInfo pad_kernel(KernelName name) {
  return kernel<velt_graph_pad_params>(name, {.min_inputs = 1}, execute_with_views<execute_pad_op>, deduce_pad_shape);
}

constexpr KernelInfo kernel_table[] = {
    pad_kernel(named<KERNEL_PAD_GENERIC>),
    pad_kernel(named<KERNEL_PAD_DYNAMIC_GENERIC>),
    pad_kernel({KERNEL_PAD_REPLICATE}),
    kernel<velt_graph_tile_params>(named<KERNEL_TILE_GENERIC>, {.min_inputs = 1}, execute_with_views<execute_tile_op>,
                                   deduce_tile_shape),
    kernel<velt_graph_shuffle_params>(named<KERNEL_SHUFFLE_GENERIC>, {.min_inputs = 1},
                                      execute_with_views<execute_shuffle_op>, deduce_shuffle_shape),
    kernel<velt_graph_band_part_params>(named<KERNEL_MISC_BAND_PART>, {.min_inputs = 1},
                                        execute_with_views<execute_band_part_op>, deduce_same_shape),
};

}  // namespace

extern const std::span<const KernelInfo> pad_kernels = kernel_table;

}  // namespace velt
