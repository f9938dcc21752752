// Sorts few keys by comparing all pairs.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

inline constexpr size_t max_ranked_keys = 96;

struct key_rank_kernels {
  // Stores the rank of each key, which is its position in sorted order. Equal keys keep their order. There may be up to
  // `max_ranked_keys` keys, and up to seven elements after the last rank are overwritten.
  void (*compute_ranks)(size_t n, const uint32_t* keys, int32_t* ranks);
};

VELT_BUILDS(key_rank_kernels, key_rank_table);

}  // namespace velt
