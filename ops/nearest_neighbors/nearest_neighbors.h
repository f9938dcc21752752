// Samples, and for each of them the list of its nearest ones.
#pragma once

#include "foundation/memory.h"

#include <velt/nearest_neighbors.h>

namespace velt {

// Lists grow with the samples: an update computes only distances from samples that have come since the last one.
// Everything is fp32 inside; halves are rounded where they would be. One block of memory holds it all.
class neighbor_lists {
 public:
  // Null, after a message, for a store that cannot be made.
  static neighbor_lists* create(uint32_t capacity, uint32_t features, uint32_t k, VELTDataType type,
                                const filter_parameters* parameters);
  static void destroy(neighbor_lists* lists);

  int load(uint32_t count, const void* data);
  int get(int32_t sample, int32_t* indices, void* distances);

 private:
  neighbor_lists() = default;
  void update();
  void compare(size_t first, size_t count, size_t pending);
  void offer(size_t sample, float distance, size_t neighbor);

  size_t capacity_, features_, k_, stride_;
  size_t count_ = 0, listed_ = 0;
  VELTDataType type_;
  kept_filter_parameters parameters_;

  float* samples_;        // [features][stride]
  float* last_;           // [capacity]: the greatest distance of each list
  float* distances_;      // [capacity][k], ascending
  int32_t* indices_;      // [capacity][k], -1 where a list ends
  float* compared_;       // [features][compared_samples]
};

}  // namespace velt
