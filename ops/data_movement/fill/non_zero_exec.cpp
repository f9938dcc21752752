#include "foundation/index_types.h"
#include "foundation/loop_nest.h"
#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/fill/fill_exec.h"
#include "qef/shape_rule_parts.h"

#include <algorithm>
#include <array>
#include <span>

namespace velt {
namespace {

// Elements as bits: an element is 0 when none of the bits in `mask` is set, so that -0 is and a NaN isn't.
template <class Word> struct elements { const Word* data; Word mask; };

// Calls f(elements, stride) for a type that can be searched; false for others.
bool with_elements(const view& tensor, auto&& f) {
  const auto as = [&]<class Word>(Word mask) { return f(elements<Word>{static_cast<const Word*>(tensor.data), mask}); };
  switch (tensor.data_type) {
    case VELTDataTypeFloat16: return as(uint16_t{0x7fff}), true;
    case VELTDataTypeFloat32: return as(0x7fffffffu), true;
    case VELTDataTypeInt32: return as(~uint32_t{0}), true;
    case VELTDataTypeBoolean: return as(uint8_t{0xff}), true;
    default: return false;
  }
}

// Calls f(row, places) for some neighbouring elements that are not 0 at a time, in the order of their indices; places
// count within the row along the last dimension.
template <class Word> void list_non_zero(const view& tensor, const elements<Word>& all, auto&& f) {
  const size_t last = tensor.rank - 1, length = tensor.size[last];
  const ptrdiff_t step = tensor.stride[last];
  loop_nest<1> rows;
  for (size_t k = last; k-- > 0;) rows.add(tensor.size[k], {tensor.stride[k]});
  if (length == 0) return;
  size_t row = 0;
  for_each_run(rows, all_runs(rows), [&](const auto& offset, size_t) {
    const Word* const line = all.data + offset[0];
    constexpr size_t block = 64 / sizeof(Word);
    std::array<int32_t, block> places;
    for (size_t first = 0; first < length; first += block) {
      const size_t end = std::min(length, first + block);
      if (step == 1 && end - first == block) {
        Word any = 0;
        for (size_t i = 0; i < block; ++i) any |= line[first + i];
        if (!(any & all.mask)) continue;
      }
      // Nobody can foresee which elements count: each is written down, and the next one takes the place of a 0.
      size_t found = 0;
      for (size_t i = first; i < end; ++i) {
        places[found] = static_cast<int32_t>(i);
        found += (line[static_cast<ptrdiff_t>(i) * step] & all.mask) != 0;
      }
      f(row, std::span<const int32_t>(places).first(found));
    }
    ++row;
  });
}

template <class Word> size_t count_non_zero(const view& tensor, const elements<Word>& all) {
  loop_nest<1> nest;
  for (size_t k = tensor.rank; k-- > 0;) nest.add(tensor.size[k], {tensor.stride[k]});
  merge_into_run(nest);
  size_t found = 0;
  for_each_run(nest, all_runs(nest), [&](const auto& offset, size_t n) {
    for (size_t i = 0; i < n; ++i) found += (all.data[offset[0] + static_cast<ptrdiff_t>(i)] & all.mask) != 0;
  });
  return found;
}

}  // namespace

// A row of coordinates for each element.
int execute_non_zero_op(const OpCall&, const view& to, const view& from) {
  if (to.size[1] != from.rank) return -1;
  auto* const places = static_cast<int32_t*>(to.data);
  size_t found = 0;
  const bool searched = with_elements(from, [&](const auto& all) {
    list_non_zero(from, all, [&](size_t row, std::span<const int32_t> some) {
      int32_t* next = places + static_cast<ptrdiff_t>(found) * to.stride[0];
      found += some.size();
      if (found > to.size[0]) return;
      std::array<int32_t, max_rank> at;
      const size_t last = from.rank - 1;
      for (size_t k = last; k-- > 0; row /= from.size[k]) at[k] = static_cast<int32_t>(row % from.size[k]);
      for (size_t k = 0; k < last; ++k, next += to.stride[1])
        for (size_t i = 0; i < some.size(); ++i) next[static_cast<ptrdiff_t>(i) * to.stride[0]] = at[k];
      for (size_t i = 0; i < some.size(); ++i) next[static_cast<ptrdiff_t>(i) * to.stride[0]] = some[i];
    });
  });
  return searched && found == to.size[0] ? 0 : -1;
}

int deduce_non_zero_shape(const ShapeCall& call) {
  const QEF::shape sizes = input_sizes(call);
  if (!sizes.known()) return call.executing ? -1 : leave_unknown(call);
  if (!call.has_values(0)) {                     // every element may count, or none
    const int64_t count = call.may_be_empty() ? 0 : QEF::shape_rules::count(sizes.sizes());
    const int result = write_sizes(call, {}, {count, sizes.rank});
    return result ? result : 2;
  }
  for (const int64_t size : sizes.sizes())
    if (!can_hold_indices(VELTDataTypeInt32, size)) return call.fail(unsupported, index_type_too_small);
  const view from = make_tensor_view(call.context, call.input());
  int64_t found = 0;
  if (from.rank != 0 && element_count(from) != 0) {
    if (!from.data) return -1;
    with_elements(from, [&](const auto& all) { found = static_cast<int64_t>(count_non_zero(from, all)); });
  }
  return write_sizes(call, {}, {found, sizes.rank});
}

}  // namespace velt
