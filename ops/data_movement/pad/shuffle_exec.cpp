#include "ops/data_movement/pad/shuffle_exec.h"

#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/pad/band_part.h"
#include "ops/data_movement/pad/records.h"
#include "ops/data_movement/pad/shuffle.h"
#include "ops/one_thread.h"

#include <algorithm>

namespace velt {

int execute_shuffle_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_shuffle_params>(call);
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes <= 0) return static_cast<int>(bytes);
  const view to = make_tensor_view(call.context, call.output()), from = make_tensor_view(call.context, call.input());
  if (!to.data || !(from.data || element_count(from) == 0)) return -1;
  const auto refuse = [&] { return call.fail(8, "VELT Shuffle: input and output sizes are not valid"); };
  if (record.mode <= space_to_depth)
    return shuffle_channels(record.mode, to, from, record.single_thread) == 0 ? 0 : refuse();

  // The tensor for padded images is part of the record's form; elements go straight to their places.
  const view padded = make_tensor_view(call.context, call.input(1));
  if (!padded.data)
    return call.fail(8, "batch_to_space/space_to_batch kernels expect non-null padding tensors.");
  if (!is_packed(padded))
    return call.fail(8, "batch_to_space/space_to_batch kernels expect contiguous padding tensor even if "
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

int execute_band_part_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_band_part_params>(call);
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes <= 0) return static_cast<int>(bytes);
  const view to = make_tensor_view(call.context, call.output()), from = make_tensor_view(call.context, call.input());
  if (!to.data || !from.data) return -1;
  if (to.data_type != from.data_type || to.rank != from.rank || to.rank < 2)
    return call.fail(8, "VELT Band Part: input and output data type or dimension do not match or the dimension is less "
                        "than two.");
  if (!std::equal(to.size, to.size + to.rank, from.size))
    return call.fail(8, "VELT Band Part: input and output sizes do not match.");
  keep_band(record.lower, record.upper, to, from, keeps_to_one_thread<velt_graph_band_part_params>(call));
  return 0;
}

}  // namespace velt
