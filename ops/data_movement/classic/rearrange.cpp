#include "ops/data_movement/classic/rearrange.h"

#include "foundation/layout.h"
#include "foundation/message.h"
#include "ops/data_movement/pad/band_part.h"
#include "ops/data_movement/pad/shuffle.h"

#include <algorithm>

namespace velt {
namespace {

// Returns the rank: the number of sizes before the first 0.
size_t find_rank_from_sizes(const VELTNDArrayDescriptor& tensor) {
  return static_cast<size_t>(std::ranges::find(tensor.size, 0u) - tensor.size);
}

bool has_shuffle_layout(const VELTNDArrayDescriptor& tensor) {
  constexpr VELTDataLayout layouts[] = {VELTDataLayout3DFirstMajor, VELTDataLayout4DLastMajor,
                                        VELTDataLayout4DFirstMajor, VELTDataLayout5DLastMajor,
                                        VELTDataLayout5DFirstMajor};
  return std::ranges::find(layouts, tensor.layout) != std::end(layouts);
}

// Whether the view that `ndarray_to_canonical` makes of a tensor lists the rows of a matrix before its columns. This is
// the case for row-major matrices and for first-major layouts, which have odd codes.
bool lists_rows_first(const VELTNDArrayDescriptor& tensor) {
  const bool is_first_major = tensor.layout % 2 != 0;
  return is_first_major || tensor.layout == VELTDataLayoutRowMajorMatrix;
}

}  // namespace

// Checks the arguments of VELTShuffle, and then moves elements of images between channels and pixels.
int shuffle_direct_apply(VELTShuffleType type, const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& out) {
  if (type == batch_to_space || type == space_to_batch)
    return report_failure_with_errno(
        "VELT Shuffle: This entry point is not supported for batch_to_space or space_to_batch.");
  if (in.data_type != out.data_type)
    return report_failure_with_errno("VELT Shuffle: input and output data type do not match");
  if (!in.data || !out.data) return report_failure_with_errno("VELT Shuffle: input or output data is NULL");
  const size_t rank = find_rank_from_sizes(in);
  if (rank != find_rank_from_sizes(out))
    return report_failure_with_errno("VELT Shuffle: input and output rank mismatch.");
  if (rank < 3 || rank > 5)
    return report_failure_with_errno("VELT Shuffle: Only input ranks between 3 and 5 are supported.");
  if (in.layout != out.layout) return report_failure_with_errno("VELT Shuffle: input/output layout mismatch.");
  // The text lists these tensors as supported, but they have always been rejected, and callers may rely on it.
  if (in.layout == VELTDataLayout3DLastMajor)
    return report_failure_with_errno("VELT Shuffle: input/output layouts should correspond to either VELTDataLayout3D- "
                                     "LastMajor or FirstMajor.");
  view in_view, out_view;
  const bool is_supported = has_shuffle_layout(in) && ndarray_to_last_major(in, in_view) == 0 &&
                            ndarray_to_last_major(out, out_view) == 0 && in_view.rank == rank;
  if (!is_supported) return report_failure_with_errno("VELT Shuffle: unsupported data layout for shuffling op.");
  if (type > space_to_batch) return -1;

  constexpr bool single_thread = false;
  // `shuffle_channels` expects the outermost dimension first, and these views begin with the innermost one.
  const int status =
      shuffle_channels(type, with_reversed_dimensions(out_view), with_reversed_dimensions(in_view), single_thread);
  if (status == 0) return 0;
  const bool moves_channels_to_space = type == pixel_shuffle || type == depth_to_space;
  return report_failure_with_errno(moves_channels_to_space ? "VELT Shuffle: input and output sizes are not valid"
                                                           : "VELT Shuffle: input and output sizes do not match");
}

// Checks the arguments of VELTBandPart, and then copies a diagonal band of each matrix.
int band_part_direct_apply(int lower, int upper, const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& out) {
  view in_view, out_view;
  if (validate_ndarray_descriptor(in) != 0 || !in.data || ndarray_to_canonical(in, in_view) != 0)
    return report_failure_with_errno("VELT Band Part: illegal input descriptor.");
  if (validate_ndarray_descriptor(out) != 0 || !out.data || ndarray_to_canonical(out, out_view) != 0)
    return report_failure_with_errno("VELT Band Part: illegal output descriptor.");
  if (in.data_type != out.data_type || in.layout != out.layout || in_view.rank < 2 || get_data_size(in.data_type) == 0)
    return report_failure_with_errno(
        "VELT Band Part: input and output data type or dimension do not match or the dimension is "
        "less than two.");
  if (!std::equal(in_view.size, in_view.size + in_view.rank, out_view.size))
    return report_failure_with_errno("VELT Band Part: input and output sizes do not match.");
  // `copy_band` expects matrices with rows as the first of two dimensions.
  const bool rows_first = lists_rows_first(in);
  copy_band(lower, upper, rows_first ? out_view : with_reversed_dimensions(out_view),
            rows_first ? in_view : with_reversed_dimensions(in_view));
  return 0;
}

}  // namespace velt
