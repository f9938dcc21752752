#include "ops/nearest_neighbors/nearest_neighbors.h"

#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/message.h"
#include "foundation/work_split.h"
#include "kernels/nearest_neighbors/distances.h"

#include <algorithm>
#include <limits>
#include <new>
#include <span>

namespace velt {
namespace {

// Number of samples in a chunk. While all new samples are compared with a chunk, the chunk stays in the cache.
constexpr size_t chunk_size = 512;
// Kernels write the distances of whole blocks of samples, but buffers only have space for those of a chunk.
static_assert(chunk_size % samples_per_block == 0);
// Number of distances that are searched at a time for neighbors of a query. Its first neighbors reduce the largest
// distance in its list, so that far fewer samples are candidates in the next search.
constexpr size_t samples_per_search = 64;
// For samples with more features, squares are added in fp32, since a large fp16 sum would lose small squares.
constexpr size_t max_fp16_sum_features = 256;

bool is_supported_sample_type(VELTDataType type) { return type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16; }

// Computes the offsets of consecutive arrays in a block of memory, in elements of 4 bytes. `total_size` is nullopt if
// the size overflows.
struct array_layout {
  std::optional<size_t> total_size = 0;
  size_t add_array(size_t rows, size_t columns = 1) {
    const size_t array_offset = total_size.value_or(0);
    const auto size = checked_mul(rows, columns);
    total_size = total_size && size ? checked_add(array_offset, *size) : std::nullopt;
    return array_offset;
  }
};

}  // namespace

// The object and its arrays are a single allocation. `add_array` reserves space for an array, and returns its offset in
// `arrays`. The lists of neighbors are empty at first: all distances are infinite, and all indices are -1.
neighbor_lists* neighbor_lists::create(uint32_t capacity, uint32_t features, uint32_t k, VELTDataType type,
                                       const filter_parameters* parameters) {
  if (k == 0) return report_failure_with_errno<nullptr>("VELT KNN Create: k must not be 0");
  // Kernels read whole blocks of samples, so the rows are padded to whole blocks. Without the 16 additional elements,
  // all features of a sample could share the same cache sets.
  const size_t stride = align_up(size_t{capacity}, samples_per_block) + 16;
  array_layout layout;
  const size_t samples_offset = layout.add_array(features, stride);
  const size_t max_distances_offset = layout.add_array(capacity);
  const size_t distances_offset = layout.add_array(capacity, k);
  const size_t indices_offset = layout.add_array(capacity, k);
  const size_t queries_offset = layout.add_array(features, queries_per_pass);
  const auto bytes = checked_mul(layout.total_size, sizeof(float));
  constexpr size_t header_size = align_up(sizeof(neighbor_lists), size_t{64});
  const auto total_bytes = checked_add(bytes, header_size);
  void* const memory = total_bytes ? filter_alloc(parameters, *total_bytes) : nullptr;
  if (!memory) return report_failure_with_errno<nullptr>("VELT KNN Create: Failed to allocate memory");

  auto* const lists = new (memory) neighbor_lists;
  auto* const arrays = reinterpret_cast<float*>(static_cast<std::byte*>(memory) + header_size);
  lists->capacity_ = capacity;
  lists->feature_count_ = features;
  lists->k_ = k;
  lists->feature_stride_ = stride;
  lists->type_ = type;
  lists->parameters_ = copy_filter_parameters(parameters);
  lists->samples_ = arrays + samples_offset;
  lists->max_distances_ = arrays + max_distances_offset;
  lists->distances_ = arrays + distances_offset;
  lists->indices_ = reinterpret_cast<int32_t*>(arrays + indices_offset);
  lists->queries_ = arrays + queries_offset;
  std::fill_n(lists->max_distances_, capacity, std::numeric_limits<float>::infinity());
  std::fill_n(lists->distances_, size_t{capacity} * k, std::numeric_limits<float>::infinity());
  std::fill_n(lists->indices_, size_t{capacity} * k, -1);
  return lists;
}

void neighbor_lists::destroy(neighbor_lists* lists) {
  if (!lists) return;
  const stored_filter_parameters parameters = lists->parameters_;
  filter_free(&parameters, lists);
}

// `data` has all features of one sample after the other. They are stored the other way round, so that kernels can load
// the same feature of several samples.
int neighbor_lists::add_samples(uint32_t count, const void* data) {
  if (!is_supported_sample_type(type_)) return report_failure_with_errno("VELT KNN load: Data type not supported");
  if (count > capacity_ - sample_count_)
    return report_failure_with_errno("VELT KNN load: more samples than the capacity");
  if (count != 0 && !data) return report_failure_with_errno("VELT KNN load: data must not be NULL");
  const auto store_samples = [&]<class T>(const T* samples) {
    for (size_t i = 0; i < count; ++i)
      for (size_t f = 0; f < feature_count_; ++f)
        samples_[f * feature_stride_ + sample_count_ + i] = to_float(samples[i * feature_count_ + f]);
  };
  if (type_ == VELTDataTypeFloat32) store_samples(static_cast<const float*>(data));
  else store_samples(static_cast<const half*>(data));
  sample_count_ += count;
  return 0;
}

// Inserts a neighbor into the list of a sample, which is sorted by distance. Neighbors at equal distances stay in the
// order of insertion. Does nothing if the distance isn't less than the largest one in the list, as with infinity and
// NaN. Callers have compared both distances before, but each insertion can reduce the largest one.
void neighbor_lists::insert_neighbor(size_t sample, float distance, size_t neighbor) {
  if (!(max_distances_[sample] > distance)) return;
  float* const list_distances = distances_ + sample * k_;
  int32_t* const list_indices = indices_ + sample * k_;
  size_t i = k_ - 1;
  for (; i > 0 && list_distances[i - 1] > distance; --i) {
    list_distances[i] = list_distances[i - 1];
    list_indices[i] = list_indices[i - 1];
  }
  list_distances[i] = distance;
  list_indices[i] = static_cast<int32_t>(neighbor);
  max_distances_[sample] = list_distances[k_ - 1];
}

// Copies the queries to `queries_`. If there are fewer than `queries_per_pass`, the last one is repeated.
void neighbor_lists::load_queries(range queries) {
  for (size_t f = 0; f < feature_count_; ++f)
    for (size_t q = 0; q < queries_per_pass; ++q) {
      const size_t query = std::min(queries.begin + q, queries.end - 1);
      queries_[f * queries_per_pass + q] = samples_[f * feature_stride_ + query];
    }
}

// Whether a list of these samples may still get a neighbor at a distance of more than 128.
bool neighbor_lists::may_get_distant_neighbors(range samples) const {
  return std::any_of(max_distances_ + samples.begin, max_distances_ + samples.end,
                     [](float max_distance) { return max_distance > 128; });
}

// Returns the number of distances that are computed for each query. It includes some invalid ones at the end.
static size_t count_padded_distances(range samples) { return align_up(samples.size(), samples_per_block); }

// Computes the distances between some samples and the queries in `queries_`, in one row for each query.
void neighbor_lists::compute_distances(range samples, range queries, float* distances) const {
  const distance_kernels& kernels = select_kernels_for_cpu(distance_table);
  const size_t padded_count = count_padded_distances(samples);
  const auto compute = [&](distance_kernels::function* kernel, float* out) {
    kernel(samples_ + samples.begin, feature_stride_, feature_count_, queries_, padded_count, out);
  };
  if (type_ == VELTDataTypeFloat32) return compute(kernels.fp32, distances);
  if (feature_count_ > max_fp16_sum_features) return compute(kernels.fp16_fp32_sums, distances);
  compute(kernels.fp16, distances);

  // The fp16 sum of squares overflows at a distance of 256. Distances that are infinite because of this are computed
  // again with fp32 sums. This isn't necessary if all lists are full and only contain distances up to 128.
  if (!may_get_distant_neighbors(queries) && !may_get_distant_neighbors(samples)) return;
  constexpr float infinity = std::numeric_limits<float>::infinity();
  float* const end = distances + queries.size() * padded_count;
  if (std::find(distances, end, infinity) == end) return;
  float fp32_sum_distances[queries_per_pass * chunk_size];
  compute(kernels.fp16_fp32_sums, fp32_sum_distances);
  for (size_t i = 0; distances + i < end; ++i)
    if (distances[i] == infinity) distances[i] = fp32_sum_distances[i];
}

// Compares the queries, which are new samples, with the samples of a chunk up to the query itself. Inserts these
// samples into the list of the query, and the query into the lists of the samples before it. Each sample is a neighbor
// of itself.
//
// `distances` has a row for each query, with its distances to the samples of the chunk. Most of them are larger than
// those in the full lists. So fast kernels first search for distances that are less than the largest one in a list
// (`max_distances_`).
void neighbor_lists::compare_chunk(range chunk, range queries) {
  load_queries(queries);
  const range samples = {chunk.begin, std::min(chunk.end, queries.end)};
  float distances[queries_per_pass * chunk_size];
  compute_distances(samples, queries, distances);

  const distance_kernels& kernels = select_kernels_for_cpu(distance_table);
  const float* query_distances = distances;
  uint32_t found_indices[chunk_size];            // relative to the first distance that was searched
  for (size_t query = queries.begin; query < queries.end; ++query) {
    const size_t previous_count = std::min(samples.end, query) - samples.begin;
    const size_t changed_count =
        kernels.find_below_each(query_distances, max_distances_ + samples.begin, previous_count, found_indices);
    for (const uint32_t i : std::span(found_indices, changed_count))
      insert_neighbor(samples.begin + i, query_distances[i], query);
    const size_t compared_count = std::min(samples.end, query + 1) - samples.begin;
    for_each_subrange({0, compared_count}, samples_per_search, [&](range part) {
      const size_t candidate_count =
          kernels.find_below(query_distances + part.begin, max_distances_[query], part.size(), found_indices);
      for (const uint32_t i : std::span(found_indices, candidate_count))
        insert_neighbor(query, query_distances[part.begin + i], samples.begin + part.begin + i);
    });
    query_distances += count_padded_distances(samples);
  }
}

// Compares each new sample with all samples before it. A distance is the same in both directions, so each pair is only
// compared once. Each list gets its candidates in ascending order of their indices, so the result doesn't depend on the
// number of updates.
void neighbor_lists::update_lists() {
  if (compared_sample_count_ == sample_count_) return;
  for_each_subrange({0, sample_count_}, chunk_size, [&](range chunk) {
    const size_t first_query = std::max(chunk.begin, compared_sample_count_);
    for_each_subrange({first_query, sample_count_}, queries_per_pass,
                      [&](range queries) { compare_chunk(chunk, queries); });
  });
  compared_sample_count_ = sample_count_;
}

// Copies the list of a sample, or all lists if `sample` is negative. A list has the indices and distances of the `k_`
// nearest neighbors, the nearest one first. New samples are compared with all others before. Samples that haven't been
// added yet have lists, too, with indices of -1 and infinite distances.
int neighbor_lists::get_neighbors(int32_t sample, int32_t* indices, void* distances) {
  if (!indices && !distances) return 0;
  if (!is_supported_sample_type(type_))
    return report_failure_with_errno("VELT KNN get indices: Data type not supported");
  if (sample >= 0 && static_cast<size_t>(sample) >= capacity_)
    return report_failure_with_errno("VELT KNN get indices: the sample is beyond the capacity");
  update_lists();
  const bool gets_all_lists = sample < 0;
  const size_t first_entry = gets_all_lists ? 0 : static_cast<size_t>(sample) * k_;
  const size_t entry_count = gets_all_lists ? sample_count_ * k_ : k_;
  if (indices) std::copy_n(indices_ + first_entry, entry_count, indices);
  if (!distances) return 0;
  if (type_ == VELTDataTypeFloat32)
    std::copy_n(distances_ + first_entry, entry_count, static_cast<float*>(distances));
  else
    std::transform(distances_ + first_entry, distances_ + first_entry + entry_count, static_cast<half*>(distances),
                   to_half);
  return 0;
}

}  // namespace velt
