#include "kernels/sorting/top_k.h"

#include "foundation/work_split.h"
#include "kernels/conversion/conversion.h"
#include "kernels/sorting/sort_indices.h"
#include "kernels/sorting/top_k_kernels.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <new>
#include <type_traits>

namespace velt {

bool has_top_k(VELTDataType type) { return top_k_types::index(type) < top_k_types::size; }

namespace {

// Whether any of n floats, `stride` apart, is a NaN: its bits without the sign are above those of infinity.
template <class Word> bool any_nan(const void* first, ptrdiff_t stride, size_t n, Word infinity) {
  const auto check = [&](auto step) {
    const Word* p = static_cast<const Word*>(first);
    int found = 0;                               // which is summed up in vectors, unlike a truth value
    for (size_t i = 0; i < n; ++i, p += step) found |= static_cast<Word>(*p << 1) > static_cast<Word>(infinity << 1);
    return found != 0;
  };
  return stride == 1 ? check(std::integral_constant<ptrdiff_t, 1>()) : check(stride);
}
bool has_nan(VELTDataType type, const void* first, ptrdiff_t stride, size_t n) {
  return type == VELTDataTypeFloat32    ? any_nan<uint32_t>(first, stride, n, 0x7f800000)
         : type == VELTDataTypeFloat16  ? any_nan<uint16_t>(first, stride, n, 0x7c00)
         : type == VELTDataTypeBFloat16 ? any_nan<uint16_t>(first, stride, n, 0x7f80)
                                        : false;
}

}  // namespace

// The positions stand first, then the kernels' memory.
top_k_search::top_k_search(VELTDataType type, bool ascending, size_t n, size_t wanted)
    : kernels_(&for_this_processor(top_k_kernels_of).of[top_k_types::index(type)][ascending]), n_(n), wanted_(wanted),
      type_(type), ascending_(ascending), can_sort_(can_sort_indices(type) && n < size_t{1} << 31) {
  constexpr size_t per_result = 8 * sizeof(uint32_t) + 16 * sizeof(uint64_t);
  if (const auto bytes = checked_mul(wanted + 1, per_result))
    memory_.reset(new (std::nothrow) std::byte[*bytes]);
}

void top_k_search::column(const void* first, ptrdiff_t stride) {
  uint32_t* const best = reinterpret_cast<uint32_t*>(memory_.get());
  // The memory holds the positions of all elements: 160 bytes for each result, of which there are n / 32 at least. A
  // NaN would come last here, wherever it was.
  if (sorts() && !has_nan(type_, first, stride, n_) &&
      sort_indices(type_, n_, first, stride, reinterpret_cast<int32_t*>(best), 1, ascending_))
    return;
  kernels_->column({first, stride, n_, wanted_, best, best + 8 * (wanted_ + 1)});
}

void top_k_search::eight_columns(const void* first, ptrdiff_t stride) {
  uint32_t* const best = reinterpret_cast<uint32_t*>(memory_.get());
  kernels_->eight_columns({first, stride, n_, wanted_, best, best + 8 * (wanted_ + 1)});
}

const uint32_t* top_k_search::best() const { return reinterpret_cast<const uint32_t*>(memory_.get()); }

namespace {

// Columns of one tensor at equal distances.
struct columns {
  std::byte* first;
  ptrdiff_t next, step;      // from one to the other, and along the axis, in elements
  size_t bytes;              // of an element

  columns(const view& v, ptrdiff_t offset, ptrdiff_t next, size_t axis)
      : first(static_cast<std::byte*>(v.data)), next(next), step(v.stride[axis]), bytes(element_bytes(v.data_type)) {
    if (first) first += offset * static_cast<ptrdiff_t>(bytes);
  }
  std::byte* at(size_t column, size_t place) const {
    const ptrdiff_t element = static_cast<ptrdiff_t>(column) * next + static_cast<ptrdiff_t>(place) * step;
    return first + element * static_cast<ptrdiff_t>(bytes);
  }
};

// An element of 1, 2 or 4 bytes, without a call.
void copy_element(std::byte* to, const void* from, size_t bytes) {
  if (bytes == 4) std::memcpy(to, from, 4);
  else if (bytes == 2) std::memcpy(to, from, 2);
  else std::memcpy(to, from, 1);
}

// Up to this length rows come side by side, so that eight are searched at once for a few results.
constexpr size_t most_turned = 256, few_results = 49;

// In whatever order the elements lie.
bool has_no_gaps(const view& v) { return spanned_elements(v) == element_count(v); }

}  // namespace

// Searches some of the columns, which the nest lists by their places in values, indices and input.
static bool search_columns(const view& input, const view& values, const view& indices, size_t axis, bool ascending,
                           const loop_nest<3>& others, range rows) {
  const size_t results = values.size[axis], found = std::min(input.size[axis], results);
  top_k_search search(input.data_type, ascending, input.size[axis], found);
  if (!search) return false;

  const view& places = indices.data ? indices : values;
  const bool packed = found && has_no_gaps(input) && has_no_gaps(values) && has_no_gaps(places);

  const ptrdiff_t next[] = {others.stride[0][0], others.stride[1][0], others.stride[2][0]};

  // Eight columns are searched at once where they lie side by side; short rows come together first. There the order of
  // equal elements and of what is no number has to be that of single ones.
  const size_t length = input.size[axis];
  alignas(64) std::byte turned[8 * most_turned * sizeof(float)];
  const auto search_eight = [&](const columns& from, size_t column) {
    if (search.sorts() && length > most_turned) return false;
    if (packed && next[0] == 1 && next[1] == 1 && next[2] == 1)
      return search.eight_columns(from.at(column, 0), from.step), true;
    if (ascending || !found || found > few_results || length > most_turned || from.step != 1 || from.next <= 0)
      return false;
    transpose_2d(from.bytes, length, 8, from.at(column, 0), static_cast<size_t>(from.next), turned, 8);
    if (has_nan(input.data_type, turned, 1, 8 * length)) return false;
    return search.eight_columns(turned, 8), true;
  };
  for_each_inner_loop(others, rows, [&](const auto& offset, size_t neighbours) {
    const columns from(input, offset[2], next[2], axis), best(values, offset[0], next[0], axis),
        at(indices, offset[1], next[1], axis);
    for (size_t column = 0, together; column < neighbours; column += together) {
      together = neighbours - column >= 8 && search_eight(from, column) ? 8 : 1;
      if (together == 1 && found) search.column(from.at(column, 0), from.step);
      for (size_t i = 0; i < results; ++i)
        for (size_t c = 0; c < together; ++c) {
          const uint32_t nothing = 0, place = i < found ? search.best()[together * i + c] : 0;
          const void* const element = i < found ? from.at(column + c, place) : static_cast<const void*>(&nothing);
          copy_element(best.at(column + c, i), element, best.bytes);
          if (at.first) copy_element(at.at(column + c, i), &place, at.bytes);
        }
    }
  });
  return true;
}

bool top_k(const view& input, const view& values, const view& indices, size_t axis, bool ascending,
           bool single_thread) {
  if (element_count(values) == 0) return true;
  const view& places = indices.data ? indices : values;
  loop_nest<3> others;
  for (size_t k = 0; k < input.rank; ++k)
    if (k != axis) others.add(input.size[k], {values.stride[k], places.stride[k], input.stride[k]});
  drop_units(others);
  sort_by_output(others);
  merge(others);

  constexpr size_t cost = 4;                     // of an element, in those of a sum
  work_split split = split_groups(others.run_count(), 1, cost * std::max<size_t>(input.size[axis], 1), single_thread);
  // Columns that may be searched at once stay together; long rows never are.
  const bool has_long_rows = input.stride[axis] == 1 && input.size[axis] > most_turned;
  const size_t unit = has_long_rows ? 1 : others.rank < 2 || others.size[0] % 8 == 0 ? 8 : others.size[0];
  split.rows_per_chunk = ((split.rows_per_chunk - 1) / unit + 1) * unit;
  std::atomic<bool> complete = true;
  for_each_chunk(split, 1, 0, [&](range rows, size_t, size_t) {
    if (!search_columns(input, values, indices, axis, ascending, others, rows)) complete = false;
  });
  return complete;
}

}  // namespace velt
