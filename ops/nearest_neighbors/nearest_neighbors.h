// A set of samples, with a list of the nearest neighbors of each sample.
#pragma once

#include "foundation/memory.h"

#include <velt/nearest_neighbors.h>

namespace velt {

// Samples can be added later: an update only computes the distances between new samples and all samples. Elements and
// distances are kept in fp32. For fp16 samples, results are rounded like those of fp16 arithmetic. The object and its
// arrays are in one block of memory.
class neighbor_lists {
 public:
  // Returns null after a message if the arguments are invalid or there isn't enough memory.
  static neighbor_lists* create(uint32_t capacity, uint32_t features, uint32_t k, VELTDataType type,
                                const filter_parameters* parameters);
  static void destroy(neighbor_lists* lists);

  int load(uint32_t count, const void* data);
  int get(int32_t sample, int32_t* indices, void* distances);

 private:
  neighbor_lists() = default;
  void update();
  void compare_chunk(size_t first, size_t count, size_t first_query);
  void insert_neighbor(size_t sample, float distance, size_t neighbor);

  size_t capacity_, features_, k_, stride_;
  size_t count_ = 0, updated_count_ = 0;
  VELTDataType type_;
  kept_filter_parameters parameters_;

  float* samples_;        // [features][stride]
  float* max_distances_;  // [capacity]: the largest distance in each list
  float* distances_;      // [capacity][k], ascending
  int32_t* indices_;      // [capacity][k], -1 after the end of a list
  float* queries_;        // [features][queries_per_pass]
};

}  // namespace velt
