#include "ops/embedding/classic/row_store.h"

#include "foundation/checked.h"
#include "ops/embedding/classic/embedding_items.h"

#include <algorithm>
#include <utility>

namespace velt {

row_store::row_store(const filter_parameters& memory, const row_store_plan& plan, size_t capacity, bool dense,
                     uint64_t common)
    : plan_(plan), capacity_(dense ? plan.rows : std::min(capacity, plan.rows)), common_(common),
      entries_(filter_allocator<entry>(memory)), buckets_(filter_allocator<uint64_t>(memory)),
      stamps_(buckets_.get_allocator()), values_(filter_allocator<float>(memory)) {
  const auto floats = checked_mul(capacity_, plan.floats);
  if (!floats) throw std::bad_alloc();
  values_.resize(*floats);
  if (dense) {
    stamps_.resize(plan.rows, common);
    return;
  }
  entries_.reserve(capacity_);
  const double buckets = static_cast<double>(capacity_) * static_cast<double>(plan.buckets_per_row);
  buckets_.resize(buckets > 1 ? static_cast<size_t>(std::min(buckets, 0x1p60)) : 1);
}

size_t row_store::place_of(size_t row) {
  if (is_dense()) return row;
  for (uint64_t next = buckets_[row % buckets_.size()]; next != 0; next = entries_[next - 1].next)
    if (entries_[next - 1].row == row) return next - 1;
  if (entries_.size() == capacity_) {
    make_room_for_all();
    if (is_dense()) return row;
  }
  uint64_t& bucket = buckets_[row % buckets_.size()];
  entries_.push_back({row, common_, bucket});
  bucket = entries_.size();
  return entries_.size() - 1;
}

void row_store::fetch(size_t row) const {
  if (!is_dense()) return velt::fetch(&buckets_[row % buckets_.size()], 1);
  velt::fetch(&stamps_[row], 1);
  velt::fetch(values_.data() + row * plan_.floats, plan_.floats * sizeof(float));
}

void row_store::make_room_for_all() {
  if (capacity_ == plan_.rows) return;
  row_store grown(*values_.get_allocator().parameters, plan_, plan_.rows, plan_.rows > plan_.most_sparse, common_);
  for (size_t place = 0; place < entries_.size(); ++place) {
    const size_t to = grown.place_of(entries_[place].row);
    grown.stamp(to) = entries_[place].stamp;
    std::copy_n(values(place), plan_.floats, grown.values(to));
  }
  swap(grown);
}

void row_store::swap(row_store& other) noexcept {
  std::swap(plan_, other.plan_);
  std::swap(capacity_, other.capacity_);
  std::swap(common_, other.common_);
  entries_.swap(other.entries_);
  buckets_.swap(other.buckets_);
  stamps_.swap(other.stamps_);
  values_.swap(other.values_);
}

}  // namespace velt
