#include "kernels/sorting/top_k.h"

#include "foundation/loop_nest.h"
#include "kernels/sorting/top_k_kernels.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace velt {

bool has_top_k(VELTDataType type) { return top_k_types::index(type) < top_k_types::size; }

// The positions stand first, then the kernels' memory.
top_k_search::top_k_search(VELTDataType type, bool ascending, size_t n, size_t wanted)
    : kernels_(&for_this_processor(top_k_kernels_of).of[top_k_types::index(type)][ascending]), n_(n), wanted_(wanted) {
  constexpr size_t per_result = 8 * sizeof(uint32_t) + 16 * sizeof(uint64_t);
  if (const auto bytes = checked_mul(wanted + 1, per_result))
    memory_.reset(new (std::nothrow) std::byte[*bytes]);
}

void top_k_search::column(const void* first, ptrdiff_t stride) {
  uint32_t* const best = reinterpret_cast<uint32_t*>(memory_.get());
  kernels_->column({first, stride, n_, wanted_, best, best + 8 * (wanted_ + 1)});
}

void top_k_search::eight_columns(const void* first, ptrdiff_t stride) {
  uint32_t* const best = reinterpret_cast<uint32_t*>(memory_.get());
  kernels_->eight_columns({first, stride, n_, wanted_, best, best + 8 * (wanted_ + 1)});
}

const uint32_t* top_k_search::best() const { return reinterpret_cast<const uint32_t*>(memory_.get()); }

namespace {

// The columns of one tensor that lie side by side from `first` on.
struct columns {
  std::byte* first;
  ptrdiff_t step;      // along the axis, in elements
  size_t bytes;        // of an element

  columns(const view& v, ptrdiff_t offset, size_t axis)
      : first(static_cast<std::byte*>(v.data)), step(v.stride[axis]), bytes(element_bytes(v.data_type)) {
    if (first) first += offset * static_cast<ptrdiff_t>(bytes);
  }
  std::byte* at(size_t column, size_t place) const {
    const ptrdiff_t element = static_cast<ptrdiff_t>(column) + static_cast<ptrdiff_t>(place) * step;
    return first + element * static_cast<ptrdiff_t>(bytes);
  }
};

// In whatever order the elements lie.
bool has_no_gaps(const view& v) { return spanned_elements(v) == element_count(v); }

}  // namespace

bool top_k(const view& input, const view& values, const view& indices, size_t axis, bool ascending) {
  const size_t results = values.size[axis], found = std::min(input.size[axis], results);
  if (element_count(values) == 0) return true;
  top_k_search search(input.data_type, ascending, input.size[axis], found);
  if (!search) return false;

  const view& places = indices.data ? indices : values;
  loop_nest<3> others;
  for (size_t k = 0; k < input.rank; ++k)
    if (k != axis) others.add(input.size[k], {values.stride[k], places.stride[k], input.stride[k]});
  drop_units(others);
  sort_by_output(others);
  merge(others);
  if (found && has_no_gaps(input) && has_no_gaps(values) && has_no_gaps(places)) take_run(others, false);

  for_each_run(others, all_rows(others), [&](const auto& offset, size_t neighbours) {
    const columns from(input, offset[2], axis), best(values, offset[0], axis), at(indices, offset[1], axis);
    for (size_t column = 0, together; column < neighbours; column += together) {
      together = neighbours - column >= 8 ? 8 : 1;
      if (together == 8) search.eight_columns(from.at(column, 0), from.step);
      else if (found) search.column(from.at(column, 0), from.step);
      for (size_t i = 0; i < results; ++i)
        for (size_t c = 0; c < together; ++c) {
          const uint32_t place = i < found ? search.best()[together * i + c] : 0;
          if (i < found) std::memcpy(best.at(column + c, i), from.at(column + c, place), from.bytes);
          else std::memset(best.at(column + c, i), 0, best.bytes);
          if (at.first) std::memcpy(at.at(column + c, i), &place, at.bytes);
        }
    }
  });
  return true;
}

}  // namespace velt
