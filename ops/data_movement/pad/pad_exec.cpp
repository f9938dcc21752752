/*
 * Runs pads and tiles on actual tensors, and deduces the shapes of their results. Border sizes and
 * repetitions come either from the parameters stored with the operation or from its second input,
 * and small helpers hide that choice from the executors and shape routines. The executors then
 * hand the views and numbers to `pad_tensor` or `tile_tensor`, while the shape routines pass the
 * numbers to the shape rules. If an input supplies the numbers but its values aren't available
 * yet, the shape is left unknown.
 */
#include "ops/data_movement/pad/pad_exec.h"

#include "foundation/config.h"
#include "foundation/message.h"
#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/copy_plan.h"
#include "ops/data_movement/pad/records.h"
#include "ops/one_thread.h"
#include "qef/shape_rules.h"

#include <array>
#include <optional>

namespace velt {
namespace {

namespace rules = QEF::shape_rules;

// Pairs (before, after) for the last dimensions: a vector of at most two numbers for each.
struct pad_list {
  std::array<int64_t, 2 * max_rank> numbers{};
  size_t count = 0;
  // The span points into this object, so it must not outlive the list.
  std::span<const int64_t> all() const { return std::span(numbers).first(count); }
};
// Returns nullopt unless the tensor is a vector of even length with at most two numbers per
// dimension. This check comes before reading, since it keeps the count within `numbers`. An empty
// vector is valid and isn't read.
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

// The constant is an input too, so it must not be mistaken for border sizes: two inputs with
// `has_pad_value` set are the tensor and the constant, and only a third one means that sizes are
// given.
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
  // The pairs belong to the last dimensions. With rank 4 and 4 numbers, k starts at 2: numbers 0
  // and 1 go to dimension 2, numbers 2 and 3 to dimension 3.
  for (size_t i = 0, k = rank - given->count / 2; k < rank; ++k, i += 2) {
    // Must precede the casts, which would turn -1 into a huge unsigned size.
    if (given->numbers[i] < 0 || given->numbers[i + 1] < 0) return false;
    amounts[k] = {static_cast<uint64_t>(given->numbers[i]), static_cast<uint64_t>(given->numbers[i + 1])};
  }
  return true;
}

// The first element of a tensor as one of another type.
bool read_value(const GraphInternal& context, const IR::SerializedTensor& tensor, VELTDataType type, void* value) {
  const view from = make_tensor_view(context, tensor);
  // A single element, so the strides of 1 are never stepped over. The copy converts between the
  // two types.
  constexpr axis one[] = {{1, 1, 1}};
  return from.data && get_tensor_byte_size(context, tensor) > 0 &&
         run_copy(plan_copy(one), true, value, type, from.data, from.data_type) == 0;
}

}  // namespace

int execute_pad_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_pad_params>(call);
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  // An empty output is a success with nothing to do, and a negative size is passed on as the error
  // status.
  if (bytes <= 0) return static_cast<int>(bytes);
  const view to = make_tensor_view(call.context, call.output()), from = make_tensor_view(call.context, call.input());
  // An input without elements may have no data, because the output then consists of border only.
  if (!to.data || (!from.data && element_count(from) != 0)) return -1;
  if (call.op.kernel_id == KERNEL_PAD_GENERIC && get_global_config().parameter_dumps) log_padding(record);
  std::array<pad_amount, max_rank> amounts;
  if (!find_amounts(call, to.rank, amounts)) return -1;
  // The stored constant already has the bits of an output element. An input constant overwrites it
  // in the same type, and is the last input whether or not border sizes precede it. Other modes
  // don't read it.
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
    // Flattens the stored sizes into the form that an input would have, with a pair for each
    // dimension, so that one rule serves both cases.
    const auto amounts = op_params<velt_graph_pad_params>(call).amounts(from.rank);
    for (size_t k = 0; k < from.rank; ++k)
      for (const uint64_t amount : {amounts[k].before, amounts[k].after})
        list.numbers[list.count++] = static_cast<int64_t>(amount);
  }
  QEF::shape result;
  const std::string complaint = rules::pad(from, list.all(), result);
  return write_sizes(call, complaint, result);
}

// --- Repetitions -----------------------------------------------------------------------------------------------------

namespace {

using repetitions = std::array<int64_t, max_rank>;

// As many counts as the input has dimensions.
template <class Call> bool read_reps(const Call& call, repetitions& reps) {
  const size_t rank = call.input().rank;
  // A scalar has no repetitions to read, so its second input isn't touched.
  if (call.op.input_count > 1) return rank == 0 || read_ints(call.context, call.input(1), std::span(reps).first(rank));
  std::copy_n(op_params<velt_graph_tile_params>(call).reps, rank, reps.begin());
  return true;
}

}  // namespace

int execute_tile_op(const OpCall& call) {
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes <= 0) return static_cast<int>(bytes);
  const view to = make_tensor_view(call.context, call.output()), from = make_tensor_view(call.context, call.input());
  repetitions reps{};
  // Unlike in a pad, missing input data is an error here, since repeating nothing can't fill an
  // output that has elements.
  if (!to.data || !from.data || !read_reps(call, reps)) return -1;
  return tile_tensor(to, from, std::span(reps).first(from.rank),
                     keeps_to_one_thread<velt_graph_tile_params>(call));
}

int deduce_tile_shape(const ShapeCall& call) {
  // Has to come before `read_reps`, which reads the values of that input.
  if (call.op.input_count > 1 && !call.has_values(1)) return leave_unknown(call);
  repetitions reps{};
  if (!read_reps(call, reps)) return -1;
  const QEF::shape from = input_sizes(call);
  // Only negative counts are rejected here; 0 goes on to the shape rule.
  for (size_t k = 0; k < from.rank; ++k)
    if (reps[k] < 0)
      return call.fail(8, "Tile: Shape deduction failed as reps[%zu]=%lld < 0", k, static_cast<long long>(reps[k]));
  QEF::shape result;
  const std::string complaint = rules::tile(from, {reps.data(), from.rank}, result);
  return write_sizes(call, complaint, result);
}

}  // namespace velt
