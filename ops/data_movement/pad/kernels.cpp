// Kernels that pad, repeat and rearrange tensors, or keep a band of them: what their records must say, executors and
// shapes.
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

static bool verify(const velt_graph_pad_params& record, const Operands& operands) {
  const bool is_mode = record.mode <= pad_symmetric || record.mode == pad_replicate;
  return is_mode && record.has_pad_value <= 1 && operands.input_count() >= size_t{1} + record.has_pad_value;
}
static bool verify(const velt_graph_tile_params&, const Operands&) { return true; }
static bool verify(const velt_graph_shuffle_params& record, const Operands& operands) {
  return record.mode <= space_to_depth || (record.mode <= space_to_batch && operands.input_count() >= 2);
}
static bool verify(const velt_graph_band_part_params&, const Operands&) { return true; }

namespace {

namespace rules = QEF::shape_rules;

// Pairs (before, after) for the last dimensions: a vector of at most two numbers for each.
struct pad_list {
  std::array<int64_t, 2 * max_rank> numbers{};
  size_t count = 0;
  std::span<const int64_t> all() const { return std::span(numbers).first(count); }
};
std::optional<pad_list> read_amounts(const GraphInternal& context, const IR::SerializedTensor& tensor, size_t rank) {
  const TensorShape vector = get_tensor_shape(context, tensor);
  if (vector.rank != 1 || vector.sizes[0] < 0 || vector.sizes[0] % 2 != 0 ||
      vector.sizes[0] > static_cast<int64_t>(2 * rank))
    return std::nullopt;
  pad_list list;
  list.count = static_cast<size_t>(vector.sizes[0]);
  if (list.count != 0 && !read_ints(context, tensor, std::span(list.numbers).first(list.count))) return std::nullopt;
  return list;
}

template <class Call> bool has_amounts(const Call& call) {
  return call.op.input_count > size_t{1} + op_params<velt_graph_pad_params>(call).has_pad_value;
}

// False for amounts that are negative or don't suit the tensor.
bool find_amounts(const OpCall& call, size_t rank, std::array<pad_amount, max_rank>& amounts) {
  if (!has_amounts(call)) {
    amounts = op_params<velt_graph_pad_params>(call).amounts(rank);
    return true;
  }
  const auto given = read_amounts(call.context, call.input(1), rank);
  if (!given) return false;
  for (size_t i = 0, k = rank - given->count / 2; k < rank; ++k, i += 2) {
    if (given->numbers[i] < 0 || given->numbers[i + 1] < 0) return false;
    amounts[k] = {static_cast<uint64_t>(given->numbers[i]), static_cast<uint64_t>(given->numbers[i + 1])};
  }
  return true;
}

// The first element of a tensor as one of another type.
bool read_value(const GraphInternal& context, const IR::SerializedTensor& tensor, VELTDataType type, void* value) {
  const view from = make_tensor_view(context, tensor);
  constexpr axis one[] = {{1, 1, 1}};
  return from.data && get_tensor_byte_size(context, tensor) > 0 &&
         run_copy(plan_copy(one), true, value, type, from.data, from.data_type) == 0;
}

int execute_pad_op(const OpCall& call, const view& to, const view& from) {
  const auto& record = op_params<velt_graph_pad_params>(call);
  if (call.op.kernel_id == KERNEL_PAD_GENERIC && get_global_config().parameter_dumps) log_padding(record);
  std::array<pad_amount, max_rank> amounts;
  if (!find_amounts(call, to.rank, amounts)) return -1;
  uint64_t value = record.constant_value;
  if (record.has_pad_value && record.mode == pad_constant &&
      !read_value(call.context, call.input(call.input_count() - 1), to.data_type, &value))
    return -1;
  return pad_tensor(to, from, std::span(amounts).first(to.rank), record.mode, &value, record.single_thread);
}

int deduce_pad_shape(const ShapeCall& call) {
  const QEF::shape from = input_sizes(call);
  pad_list list;
  if (has_amounts(call)) {
    if (!call.has_values(1)) return leave_unknown(call);
    const auto given = read_amounts(call.context, call.input(1), from.rank);
    if (!given) return -1;
    list = *given;
  } else {
    const auto amounts = op_params<velt_graph_pad_params>(call).amounts(from.rank);
    for (size_t k = 0; k < from.rank; ++k)
      for (const uint64_t amount : {amounts[k].before, amounts[k].after})
        list.numbers[list.count++] = static_cast<int64_t>(amount);
  }
  return write_result(call, rules::pad, from, list.all());
}

// --- Repetitions -----------------------------------------------------------------------------------------------------

using repetitions = std::array<int64_t, max_rank>;

// As many counts as the input has dimensions.
template <class Call> bool read_reps(const Call& call, repetitions& reps) {
  const size_t rank = call.input().rank;
  if (call.op.input_count > 1) return rank == 0 || read_ints(call.context, call.input(1), std::span(reps).first(rank));
  std::copy_n(op_params<velt_graph_tile_params>(call).reps, rank, reps.begin());
  return true;
}

int execute_tile_op(const OpCall& call, const view& to, const view& from) {
  repetitions reps{};
  return read_reps(call, reps) ? tile_tensor(to, from, std::span(reps).first(from.rank),
                                             keeps_to_one_thread<velt_graph_tile_params>(call))
                               : -1;
}

int deduce_tile_shape(const ShapeCall& call) {
  if (call.op.input_count > 1 && !call.has_values(1)) return leave_unknown(call);
  repetitions reps{};
  if (!read_reps(call, reps)) return -1;
  const QEF::shape from = input_sizes(call);
  for (size_t k = 0; k < from.rank; ++k)
    if (reps[k] < 0)
      return call.fail(error, "Tile: Shape deduction failed as reps[%zu]=%lld < 0", k, static_cast<long long>(reps[k]));
  return write_result(call, rules::tile, from, QEF::ints(reps.data(), from.rank));
}

// --- Images and matrices ---------------------------------------------------------------------------------------------

int execute_shuffle_op(const OpCall& call, const view& to, const view& from) {
  const auto& record = op_params<velt_graph_shuffle_params>(call);
  const auto refuse = [&] { return call.fail(error, "VELT Shuffle: input and output sizes are not valid"); };
  if (record.mode <= space_to_depth)
    return shuffle_channels(record.mode, to, from, record.single_thread) == 0 ? 0 : refuse();

  // The tensor for padded images is part of the record's form; elements go straight to their places. It counts as an
  // input, and nobody else makes room for it.
  if (make_room(writable_context(call), call.input(1)) != 0) return -1;
  const view padded = make_tensor_view(call.context, call.input(1));
  if (!padded.data)
    return call.fail(error, "batch_to_space/space_to_batch kernels expect non-null padding tensors.");
  if (!is_packed(padded))
    return call.fail(error,
                     "batch_to_space/space_to_batch kernels expect contiguous padding tensor even if "
                     "inputs/outputs are not contiguous.");
  return shuffle_batch(record.mode, to, from, record.factors, record.pad_params.amounts(to.rank),
                       record.single_thread) == 0 ? 0 : refuse();
}

int deduce_shuffle_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_shuffle_params>(call);
  const QEF::shape from = input_sizes(call);
  std::array<int64_t, 2 * max_rank> amounts{};
  const auto border = record.pad_params.amounts(from.rank);
  for (size_t k = 0; k < from.rank; ++k) {
    amounts[2 * k] = static_cast<int64_t>(border[k].before);
    amounts[2 * k + 1] = static_cast<int64_t>(border[k].after);
  }
  const std::span<const int64_t> all(amounts.data(), 2 * size_t{from.rank});
  QEF::shape result;
  const std::string complaint = shuffled_shape(record.mode, from, record.factors, all, result);
  if (const int failure = write_sizes(call, complaint, result); failure || record.mode <= space_to_depth)
    return failure;
  QEF::shape padded;
  const std::string verdict = QEF::shape_rules::pad(record.mode == space_to_batch ? from : result, all, padded);
  const IR::SerializedTensor& tensor = call.input(1);
  OutputSizes sizes(call.context, tensor);
  for (size_t k = 0; verdict.empty() && k < std::min<size_t>(sizes.rank(), padded.rank); ++k) sizes.set(k, padded[k]);
  return verdict.empty() ? 0 : -1;
}

int execute_band_part_op(const OpCall& call, const view& to, const view& from) {
  const auto& record = op_params<velt_graph_band_part_params>(call);
  if (to.data_type != from.data_type || to.rank != from.rank || to.rank < 2)
    return call.fail(error,
                     "VELT Band Part: input and output data type or dimension do not match or the dimension is less "
                     "than two.");
  if (!std::equal(to.size, to.size + to.rank, from.size))
    return call.fail(error, "VELT Band Part: input and output sizes do not match.");
  keep_band(record.lower, record.upper, to, from, keeps_to_one_thread<velt_graph_band_part_params>(call));
  return 0;
}

// --- Rows ------------------------------------------------------------------------------------------------------------

constexpr KernelRow pad_record(KernelName name) {
  return kernel<velt_graph_pad_params>(name, 1, 1, with_views<execute_pad_op>, deduce_pad_shape);
}

constexpr KernelRow rows[] = {
    pad_record(named<KERNEL_PAD_GENERIC>),
    pad_record(named<KERNEL_PAD_DYNAMIC_GENERIC>),
    pad_record({KERNEL_PAD_REPLICATE}),
    kernel<velt_graph_tile_params>(named<KERNEL_TILE_GENERIC>, 1, 1, with_views<execute_tile_op>, deduce_tile_shape),
    kernel<velt_graph_shuffle_params>(named<KERNEL_SHUFFLE_GENERIC>, 1, 1, with_views<execute_shuffle_op>,
                                      deduce_shuffle_shape),
    kernel<velt_graph_band_part_params>(named<KERNEL_MISC_BAND_PART>, 1, 1, with_views<execute_band_part_op>,
                                        deduce_same_shape),
};

}  // namespace

extern const std::span<const KernelRow> pad_kernels = rows;

}  // namespace velt
