// Finds the k nearest neighbors of each sample in a set.
#pragma once

#include "foundation/memory.h"

#include <velt/nearest_neighbors.h>

namespace velt {

// A set of samples, with a list of nearest neighbors for each sample. When samples are added, only the distances
// between new samples and all samples are computed. Elements and distances are stored in fp32. For fp16 samples, they
// are rounded as in fp16 arithmetic. The object and its arrays are a single allocation.
class neighbor_lists {
 public:
  // Returns null after logging an error if the arguments are invalid or the allocation fails.
  static neighbor_lists* create(uint32_t capacity, uint32_t features, uint32_t k, VELTDataType type,
                                const filter_parameters* parameters);
  static void destroy(neighbor_lists* lists);

  int add_samples(uint32_t count, const void* data);
  int get_neighbors(int32_t sample, int32_t* indices, void* distances);

 private:
  neighbor_lists() = default;
  void update_lists();
  void compare_chunk(size_t first, size_t count, size_t first_query);
  void insert_neighbor(size_t sample, float distance, size_t neighbor);

  size_t capacity_, features_, k_, feature_stride_;
  size_t sample_count_ = 0, compared_sample_count_ = 0;
  VELTDataType type_;
  stored_filter_parameters parameters_;

  float* samples_;        // [features][feature_stride]
  float* max_distances_;  // [capacity]: largest distance in each list
  float* distances_;      // [capacity][k], in ascending order
  int32_t* indices_;      // [capacity][k]; -1 for missing neighbors
  float* queries_;        // [features][queries_per_pass]
};

}  // namespace velt
