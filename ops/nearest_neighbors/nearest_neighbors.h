// Finds the k nearest neighbors of each sample in a set.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/memory.h"

#include <velt/nearest_neighbors.h>

namespace velt {

// A set of samples, with a list of nearest neighbors for each sample. `get_neighbors` updates the lists first: it only
// computes the distances between all samples and those that were added since the last update. Elements and distances
// are stored in fp32. For fp16 samples, they are rounded as in fp16 arithmetic. The object and its arrays are a single
// allocation.
class neighbor_lists {
 public:
  // Creates an empty set for up to `capacity` samples. If the arguments are invalid or memory is exhausted, logs an
  // error and returns null.
  static neighbor_lists* create(uint32_t capacity, uint32_t features, uint32_t k, VELTDataType type,
                                const filter_parameters* parameters);
  static void destroy(neighbor_lists* lists);

  int add_samples(uint32_t count, const void* data);
  int get_neighbors(int32_t sample, int32_t* indices, void* distances);

 private:
  neighbor_lists() = default;
  void update_lists();
  // Arguments of these functions are ranges of sample indices. Queries are new samples, up to `queries_per_pass`.
  void compare_chunk(range chunk, range queries);
  void load_queries(range queries);
  void compute_distances(range samples, range queries, float* distances) const;
  bool may_get_distant_neighbors(range samples) const;
  void insert_neighbor(size_t sample, float distance, size_t neighbor);

  size_t capacity_, feature_count_, k_, feature_stride_;
  size_t sample_count_ = 0, compared_sample_count_ = 0;
  VELTDataType type_;
  stored_filter_parameters parameters_;

  float* samples_;        // array [features][stride] with the elements of all samples
  float* max_distances_;  // array [capacity] with the largest distance in each list
  float* distances_;      // array [capacity][k] with the distances in each list, in ascending order
  int32_t* indices_;      // array [capacity][k] with the neighbors in each list, and -1 after the last one
  float* queries_;        // array [features][queries_per_pass] with the new samples of a pass
};

}  // namespace velt
