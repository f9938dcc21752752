#include "ops/data_movement/classic/tile.h"

#include "foundation/element.h"
#include "foundation/filter.h"
#include "foundation/inner_loops.h"
#include "foundation/layout.h"
#include "foundation/precise_sums.h"
#include "ops/data_movement/pad/grow.h"

#include <algorithm>
#include <array>

namespace velt {
namespace {

struct tiled_tensors {
  view in, out;
  std::array<int64_t, max_rank> reps{};
};

bool check(const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& out, tiled_tensors& tensors) {
  if (validate_ndarray_descriptor(in) != 0 || validate_ndarray_descriptor(out) != 0 ||
      ndarray_to_canonical(in, tensors.in) != 0 || ndarray_to_canonical(out, tensors.out) != 0 || !in.data ||
      !out.data)
    return log_error("VELT Tile: descriptor is illegal");
  if (in.data_type != out.data_type) return log_error("VELT Tile: data type check failed\n");
  const view &from = tensors.in, &to = tensors.out;
  bool fits = from.rank == to.rank;
  for (size_t k = 0; fits && k < from.rank; ++k) {
    fits = to.size[k] % from.size[k] == 0;
    tensors.reps[k] = static_cast<int64_t>(to.size[k] / from.size[k]);
  }
  return fits || log_error("VELT Tile: output tensor size is not a multiple of input\n");
}

// Sums over all repetitions, the first dimension's fastest, for some elements of a line at once.
template <class T, bool are_many> void sum_lines(const tiled_tensors& tensors, bool accumulate) {
  const auto& [in, out, reps] = tensors;
  T* const target = static_cast<T*>(in.data);
  const T* const source = static_cast<const T*>(out.data);
  loop_nest<2> lines;
  loop_nest<1> copies;
  for (size_t k = 0; k < in.rank; ++k) {
    lines.add(in.size[k], {in.stride[k], out.stride[k]});
    copies.add(static_cast<size_t>(reps[k]), {static_cast<ptrdiff_t>(in.size[k]) * out.stride[k]});
  }
  merge(lines);
  const size_t line = find_inner_dimension(lines), length = lines.size[line];
  const ptrdiff_t to_step = lines.stride[0][line], from_step = lines.stride[1][line];
  lines.remove(line);
  std::array<float, 256> sums;
  for_each_run(lines, all_runs(lines), [&](const auto& offset, size_t) {
    for (size_t first = 0; first < length; first += sums.size()) {
      const size_t count = std::min(sums.size(), length - first);
      const auto at = static_cast<ptrdiff_t>(first);
      T* const to = target + offset[0] + at * to_step;
      const T* const from = source + offset[1] + at * from_step;
      const auto add = [&](range some) {
        for (size_t i = 0; i < count && some.begin == 0; ++i)
          sums[i] = accumulate ? to_float(to[static_cast<ptrdiff_t>(i) * to_step]) : 0;
        for_each_run(copies, some, [&](const auto& copy, size_t) {
          for (size_t i = 0; i < count; ++i)
            sums[i] += to_float(from[copy[0] + static_cast<ptrdiff_t>(i) * from_step]);
        });
      };
      if constexpr (are_many) accumulate_sums(sums.data(), count, copies.run_count(), add);
      else add(all_runs(copies));
      for (size_t i = 0; i < count; ++i) to[static_cast<ptrdiff_t>(i) * to_step] = from_float<T>(sums[i]);
    }
  });
}

template <class T> int sum_copies(const tiled_tensors& tensors, bool accumulate) {
  const bool are_many = element_count(tensors.out) / max_fp32_terms > element_count(tensors.in);
  (are_many ? sum_lines<T, true> : sum_lines<T, false>)(tensors, accumulate);
  return 0;
}

}  // namespace

int tile_direct_apply(const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& out) {
  tiled_tensors tensors;
  if (!check(in, out, tensors)) return -1;
  // Elements move as bytes, whatever they stand for: as unsigned integers that are as wide.
  const auto word = static_cast<VELTDataType>(0x40000 | 8 * get_data_size(in.data_type));
  if (!find_element(word)) return refuse_with_errno("VELT Tile: data type check failed\n");
  tensors.in.data_type = tensors.out.data_type = word;
  return tile_tensor(tensors.out, tensors.in, std::span(tensors.reps).first(tensors.in.rank));
}

int tile_backward_direct_apply(const VELTNDArrayDescriptor& in_delta, const VELTNDArrayDescriptor& out_delta) {
  tiled_tensors tensors;
  if (!check(in_delta, out_delta, tensors)) return -1;
  const bool accumulate = accumulates(&in_delta);
  switch (in_delta.data_type) {
    case VELTDataTypeFloat32: return sum_copies<float>(tensors, accumulate);
    case VELTDataTypeFloat16: return sum_copies<half>(tensors, accumulate);
    case VELTDataTypeBFloat16: return sum_copies<bf16>(tensors, accumulate);
    default:
      return refuse_with_errno("VELT Tile: type %u not supported\n", in_delta.data_type);
  }
}

}  // namespace velt
