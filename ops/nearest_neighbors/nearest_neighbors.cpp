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

// So many samples stay in the processor's cache while all new ones are compared with them.
constexpr size_t piece = 512;
// Sums of more squares stop growing in halves.
constexpr size_t most_half_features = 256;

bool is_supported(VELTDataType type) { return type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16; }

// The sum of elements of 4 bytes in arrays that follow one another.
struct array_sizes {
  std::optional<size_t> elements = 0;
  size_t add(size_t a, size_t b) {
    const size_t start = elements.value_or(0);
    const auto size = checked_mul(a, b);
    elements = elements && size ? checked_add(start, *size) : std::nullopt;
    return start;
  }
};

}  // namespace

neighbor_lists* neighbor_lists::create(uint32_t capacity, uint32_t features, uint32_t k, VELTDataType type,
                                       const filter_parameters* parameters) {
  if (k == 0) return refuse_with_errno<nullptr>("VELT KNN Create: k must not be 0");
  // A little more than a whole number of reads, so that features don't all fall into the same places of a cache.
  const size_t stride = align_up(size_t{capacity}, samples_read) + 16;
  array_sizes sizes;
  const size_t samples = sizes.add(features, stride), last = sizes.add(capacity, 1), distances = sizes.add(capacity, k),
               indices = sizes.add(capacity, k), compared = sizes.add(features, compared_samples);
  const auto bytes = checked_mul(sizes.elements, sizeof(float));
  constexpr size_t head = align_up(sizeof(neighbor_lists), size_t{64});
  const auto whole = checked_add(bytes, head);
  void* const memory = whole ? filter_alloc(parameters, *whole) : nullptr;
  if (!memory) return refuse_with_errno<nullptr>("VELT KNN Create: Failed to allocate memory");

  auto* const lists = new (memory) neighbor_lists;
  auto* const arrays = reinterpret_cast<float*>(static_cast<std::byte*>(memory) + head);
  lists->capacity_ = capacity, lists->features_ = features, lists->k_ = k, lists->stride_ = stride;
  lists->type_ = type, lists->parameters_ = copy_filter_parameters(parameters);
  lists->samples_ = arrays + samples, lists->last_ = arrays + last, lists->distances_ = arrays + distances;
  lists->indices_ = reinterpret_cast<int32_t*>(arrays + indices), lists->compared_ = arrays + compared;
  std::fill(lists->last_, arrays + indices, std::numeric_limits<float>::infinity());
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
  const auto store = [&]<class T>(const T* from) {
    for (size_t i = 0; i < count; ++i)
      for (size_t f = 0; f < features_; ++f) samples_[f * stride_ + count_ + i] = to_float(from[i * features_ + f]);
  };
  type_ == VELTDataTypeFloat32 ? store(static_cast<const float*>(data)) : store(static_cast<const half*>(data));
  count_ += count;
  return 0;
}

// Equal distances keep the order in which they came. Neither infinity nor NaN is below a last distance.
void neighbor_lists::offer(size_t sample, float distance, size_t neighbor) {
  if (!(last_[sample] > distance)) return;
  float* const d = distances_ + sample * k_;
  int32_t* const index = indices_ + sample * k_;
  size_t at = k_ - 1;
  for (; at > 0 && d[at - 1] > distance; --at) d[at] = d[at - 1], index[at] = index[at - 1];
  d[at] = distance, index[at] = static_cast<int32_t>(neighbor);
  last_[sample] = d[k_ - 1];
}

// Compares a piece of the store with some new samples from `pending` on, and offers each to the other. New samples in
// the piece get their lists only in their own turn.
void neighbor_lists::compare(size_t first, size_t count, size_t pending) {
  const distance_kernels& kernels = for_this_processor(distance_table);
  const size_t together = std::min(compared_samples, count_ - pending),
               old = listed_ > first ? std::min(count, listed_ - first) : 0, read = align_up(count, samples_read);
  for (size_t f = 0; f < features_; ++f)
    for (size_t q = 0; q < compared_samples; ++q)
      compared_[f * compared_samples + q] = samples_[f * stride_ + pending + std::min(q, together - 1)];
  float distances[compared_samples * piece];
  uint32_t places[piece];
  const bool sums_halves = type_ == VELTDataTypeFloat16 && features_ <= most_half_features;
  const auto measure = type_ == VELTDataTypeFloat32 ? kernels.floats
                       : sums_halves                ? kernels.halves
                                                    : kernels.long_halves;
  measure(samples_ + first, stride_, features_, compared_, read, distances);
  // A sum of squares in halves overflows from a distance of 256 on. Those are measured again, in floats, unless all
  // lists are full of much nearer ones.
  constexpr float overflown = std::numeric_limits<float>::infinity();
  const auto takes_far_ones = [&](size_t from, size_t n) {
    return std::any_of(last_ + from, last_ + from + n, [](float last) { return last > 128; });
  };
  if (sums_halves && (takes_far_ones(pending, together) || takes_far_ones(first, old)) &&
      std::count(distances, distances + together * read, overflown) != 0) {
    float wide[compared_samples * piece];
    kernels.long_halves(samples_ + first, stride_, features_, compared_, read, wide);
    for (size_t i = 0; i < together * read; ++i)
      if (distances[i] == overflown) distances[i] = wide[i];
  }
  for (size_t q = 0; q < together; ++q) {
    const float* const from = distances + q * read;
    const size_t nearer = kernels.below_each(from, last_ + first, old, places);
    for (size_t i = 0; i < nearer; ++i) offer(first + places[i], from[places[i]], pending + q);
    const size_t near = kernels.below(from, last_[pending + q], count, places);
    for (size_t i = 0; i < near; ++i) offer(pending + q, from[places[i]], first + places[i]);
  }
}

// Every list meets its candidates in ascending order, so lists don't depend on when updates come.
void neighbor_lists::update() {
  if (listed_ == count_) return;
  for (size_t first = 0; first < count_; first += piece)
    for (size_t pending = listed_; pending < count_; pending += compared_samples)
      compare(first, std::min(piece, count_ - first), pending);
  listed_ = count_;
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
