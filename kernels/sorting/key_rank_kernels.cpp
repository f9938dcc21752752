#include "kernels/simd/lanes.h"
#include "kernels/sorting/key_ranks.h"

#include <algorithm>

namespace velt::VELT_ISA {
namespace {

constexpr size_t group_size = 8;                 // keys that are compared at a time

// Returns a mask that is set in the lanes of those keys of a group that come after key i of the group.
int_lanes mask_later_keys(size_t i) {
  static constexpr int32_t masks[2 * group_size] = {0, 0, 0, 0, 0, 0, 0, 0, -1, -1, -1, -1, -1, -1, -1, -1};
  return int_lanes::load(masks + group_size - 1 - i);
}

// The rank of a key is the number of smaller keys, and of equal ones before it. The lanes of a mask are -1 where it is
// true, so subtracting a mask counts, and adding it takes off.
void compute_ranks(size_t n, const uint32_t* keys, int32_t* ranks) {
  // The processor compares signed integers, so the highest bit of each key is flipped.
  int32_t signed_keys[max_ranked_keys + group_size];
  for (size_t i = 0; i < n; ++i) signed_keys[i] = static_cast<int32_t>(keys[i] ^ 1u << 31);

  for (size_t first = 0; first < n; first += group_size) {
    const size_t end = std::min(first + group_size, n);
    const int_lanes group = int_lanes::load(signed_keys + first);        // lanes without a key aren't used
    // All keys before the group count, except for the larger ones, which the first loop takes off again.
    int_lanes group_ranks(static_cast<int32_t>(first));
#pragma GCC unroll 4
    for (size_t i = 0; i < first; ++i) group_ranks = group_ranks + (int_lanes(signed_keys[i]) > group);
    for (size_t i = first; i < end; ++i) {
      const int_lanes key(signed_keys[i]);
      group_ranks = group_ranks - ((group > key) | ((group == key) & mask_later_keys(i - first)));
    }
#pragma GCC unroll 4
    for (size_t i = end; i < n; ++i) group_ranks = group_ranks - (group > int_lanes(signed_keys[i]));
    group_ranks.store(ranks + first);
  }
}

}  // namespace

constinit const key_rank_kernels key_rank_table = {.compute_ranks = compute_ranks};

}  // namespace velt::VELT_ISA
