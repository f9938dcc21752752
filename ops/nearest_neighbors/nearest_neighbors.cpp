#include "ops/nearest_neighbors/nearest_neighbors.h"

#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/message.h"
#include "kernels/nearest_neighbors/distances.h"

#include <algorithm>
#include <limits>
#include <new>

namespace velt {
namespace {

// Number of samples that stay in the cache while they are compared with all new samples.
constexpr size_t chunk_size = 512;
// With more features, small squares would be lost when they are added to a large fp16 sum.
constexpr size_t max_fp16_sum_features = 256;

bool is_supported(VELTDataType type) { return type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16; }

// Offsets of consecutive arrays, in elements of 4 bytes. `total_size` is empty after an overflow.
struct array_layout {
  std::optional<size_t> total_size = 0;
  size_t add(size_t a, size_t b) {
    const size_t start = total_size.value_or(0);
    const auto size = checked_mul(a, b);
    total_size = total_size && size ? checked_add(start, *size) : std::nullopt;
    return start;
  }
};

}  // namespace

neighbor_lists* neighbor_lists::create(uint32_t capacity, uint32_t features, uint32_t k, VELTDataType type,
                                       const filter_parameters* parameters) {
  if (k == 0) return refuse_with_errno<nullptr>("VELT KNN Create: k must not be 0");
  // The 16 elements of padding prevent that the features of a sample map to the same cache sets.
  const size_t stride = align_up(size_t{capacity}, samples_per_block) + 16;
  array_layout sizes;
  const size_t samples = sizes.add(features, stride), max_distances = sizes.add(capacity, 1),
               distances = sizes.add(capacity, k), indices = sizes.add(capacity, k),
               queries = sizes.add(features, queries_per_pass);
  const auto bytes = checked_mul(sizes.total_size, sizeof(float));
  constexpr size_t header_size = align_up(sizeof(neighbor_lists), size_t{64});
  const auto total_bytes = checked_add(bytes, header_size);
  void* const memory = total_bytes ? filter_alloc(parameters, *total_bytes) : nullptr;
  if (!memory) return refuse_with_errno<nullptr>("VELT KNN Create: Failed to allocate memory");

  auto* const lists = new (memory) neighbor_lists;
  auto* const arrays = reinterpret_cast<float*>(static_cast<std::byte*>(memory) + header_size);
  lists->capacity_ = capacity, lists->features_ = features, lists->k_ = k, lists->stride_ = stride;
  lists->type_ = type, lists->parameters_ = copy_filter_parameters(parameters);
  lists->samples_ = arrays + samples, lists->max_distances_ = arrays + max_distances,
  lists->distances_ = arrays + distances;
  lists->indices_ = reinterpret_cast<int32_t*>(arrays + indices), lists->queries_ = arrays + queries;
  std::fill(lists->max_distances_, arrays + indices, std::numeric_limits<float>::infinity());
  std::fill_n(lists->indices_, size_t{capacity} * k, -1);
  return lists;
}

void neighbor_lists::destroy(neighbor_lists* lists) {
  if (!lists) return;
  const kept_filter_parameters parameters = lists->parameters_;
  filter_free(&parameters, lists);
}

int neighbor_lists::load(uint32_t count, const void* data) {
  if (!is_supported(type_)) return refuse_with_errno("VELT KNN load: Data type not supported");
  if (count > capacity_ - count_) return refuse_with_errno("VELT KNN load: more samples than the capacity");
  if (count != 0 && !data) return refuse_with_errno("VELT KNN load: data must not be NULL");
  const auto store = [&]<class T>(const T* in) {
    for (size_t i = 0; i < count; ++i)
      for (size_t f = 0; f < features_; ++f) samples_[f * stride_ + count_ + i] = to_float(in[i * features_ + f]);
  };
  type_ == VELTDataTypeFloat32 ? store(static_cast<const float*>(data)) : store(static_cast<const half*>(data));
  count_ += count;
  return 0;
}

// Neighbors with equal distances stay in the order of their insertion. Infinity and NaN are never inserted, since they
// aren't below the largest distance of a list.
void neighbor_lists::insert_neighbor(size_t sample, float distance, size_t neighbor) {
  if (!(max_distances_[sample] > distance)) return;
  float* const d = distances_ + sample * k_;
  int32_t* const index = indices_ + sample * k_;
  size_t i = k_ - 1;
  for (; i > 0 && d[i - 1] > distance; --i) d[i] = d[i - 1], index[i] = index[i - 1];
  d[i] = distance, index[i] = static_cast<int32_t>(neighbor);
  max_distances_[sample] = d[k_ - 1];
}

// Computes the distances between a chunk of the samples and up to `queries_per_pass` new samples from `first_query` on.
// Each sample is inserted into the list of the other one. Lists of new samples in the chunk aren't changed until these
// samples are queries themselves.
void neighbor_lists::compare_chunk(size_t first, size_t count, size_t first_query) {
  const distance_kernels& kernels = for_this_processor(distance_table);
  const size_t query_count = std::min(queries_per_pass, count_ - first_query),
               updated_in_chunk = updated_count_ > first ? std::min(count, updated_count_ - first) : 0,
               padded_count = align_up(count, samples_per_block);
  for (size_t f = 0; f < features_; ++f)
    for (size_t q = 0; q < queries_per_pass; ++q)
      queries_[f * queries_per_pass + q] = samples_[f * stride_ + first_query + std::min(q, query_count - 1)];
  float distances[queries_per_pass * chunk_size];
  uint32_t found[chunk_size];
  const bool has_fp16_sums = type_ == VELTDataTypeFloat16 && features_ <= max_fp16_sum_features;
  const auto compute_distances = type_ == VELTDataTypeFloat32 ? kernels.fp32
                                 : has_fp16_sums                ? kernels.fp16
                                                              : kernels.fp16_fp32_sums;
  compute_distances(samples_ + first, stride_, features_, queries_, padded_count, distances);
  // A sum of squares in fp16 overflows from a distance of 256 on. These distances are computed again with fp32 sums,
  // unless all lists are full and have only distances up to 128.
  constexpr float infinity = std::numeric_limits<float>::infinity();
  const auto accepts_distant_samples = [&](size_t first_sample, size_t n) {
    return std::any_of(max_distances_ + first_sample, max_distances_ + first_sample + n,
                       [](float max_distance) { return max_distance > 128; });
  };
  if (has_fp16_sums &&
      (accepts_distant_samples(first_query, query_count) || accepts_distant_samples(first, updated_in_chunk)) &&
      std::count(distances, distances + query_count * padded_count, infinity) != 0) {
    float fp32_sum_distances[queries_per_pass * chunk_size];
    kernels.fp16_fp32_sums(samples_ + first, stride_, features_, queries_, padded_count, fp32_sum_distances);
    for (size_t i = 0; i < query_count * padded_count; ++i)
      if (distances[i] == infinity) distances[i] = fp32_sum_distances[i];
  }
  for (size_t q = 0; q < query_count; ++q) {
    const float* const query_distances = distances + q * padded_count;
    const size_t changed_count =
        kernels.find_below_each(query_distances, max_distances_ + first, updated_in_chunk, found);
    for (size_t i = 0; i < changed_count; ++i)
      insert_neighbor(first + found[i], query_distances[found[i]], first_query + q);
    const size_t candidate_count = kernels.find_below(query_distances, max_distances_[first_query + q], count, found);
    for (size_t i = 0; i < candidate_count; ++i)
      insert_neighbor(first_query + q, query_distances[found[i]], first + found[i]);
  }
}

// Each list gets its candidates in ascending order of their indices, so that the lists don't depend on when updates
// happen.
void neighbor_lists::update() {
  if (updated_count_ == count_) return;
  for (size_t first = 0; first < count_; first += chunk_size)
    for (size_t first_query = updated_count_; first_query < count_; first_query += queries_per_pass)
      compare_chunk(first, std::min(chunk_size, count_ - first), first_query);
  updated_count_ = count_;
}

int neighbor_lists::get(int32_t sample, int32_t* indices, void* distances) {
  if (!indices && !distances) return 0;
  if (!is_supported(type_)) return refuse_with_errno("VELT KNN get indices: Data type not supported");
  if (sample >= 0 && static_cast<size_t>(sample) >= capacity_)
    return refuse_with_errno("VELT KNN get indices: the sample is beyond the capacity");
  update();
  const size_t first = sample < 0 ? 0 : static_cast<size_t>(sample) * k_, n = sample < 0 ? count_ * k_ : k_;
  if (indices) std::copy_n(indices_ + first, n, indices);
  if (!distances) return 0;
  if (type_ == VELTDataTypeFloat32)
    std::copy_n(distances_ + first, n, static_cast<float*>(distances));
  else
    std::transform(distances_ + first, distances_ + first + n, static_cast<half*>(distances), to_half);
  return 0;
}

}  // namespace velt
