#include "foundation/loop_nest.h"
#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/fill/fill_exec.h"
#include "qef/shape_rules.h"

#include <algorithm>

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

// Calls f(row, place) for each element that is not 0, in the order of their indices; `place` counts within its row
// along the last dimension.
template <class Word> void find_non_zero(const view& tensor, const elements<Word>& all, auto&& f) {
  const size_t last = tensor.rank - 1, length = tensor.size[last];
  const ptrdiff_t step = tensor.stride[last];
  loop_nest<1> rows;
  for (size_t k = last; k-- > 0;) rows.add(tensor.size[k], {tensor.stride[k]});
  if (length == 0) return;
  size_t row = 0;
  for_each_run(rows, all_rows(rows), [&](const auto& offset, size_t) {
    const Word* const line = all.data + offset[0];
    constexpr size_t block = 64 / sizeof(Word);
    for (size_t first = 0; first < length; first += block) {
      const size_t end = std::min(length, first + block);
      if (step == 1 && end - first == block) {
        Word any = 0;
        for (size_t i = 0; i < block; ++i) any |= line[first + i];
        if (!(any & all.mask)) continue;
      }
      for (size_t i = first; i < end; ++i)
        if (line[static_cast<ptrdiff_t>(i) * step] & all.mask) f(row, i);
    }
    ++row;
  });
}

}  // namespace

// A row of coordinates for each element.
int execute_non_zero_op(const OpCall& call) {
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes <= 0) return static_cast<int>(bytes);
  const view to = make_tensor_view(call.context, call.output()), from = make_tensor_view(call.context, call.input());
  if (!to.data || !from.data || to.size[1] != from.rank) return -1;
  auto* const places = static_cast<int32_t*>(to.data);
  size_t found = 0;
  const bool searched = with_elements(from, [&](const auto& all) {
    find_non_zero(from, all, [&](size_t row, size_t place) {
      if (found++ >= to.size[0]) return;
      int32_t* const next = places + static_cast<ptrdiff_t>(found - 1) * to.stride[0];
      size_t k = from.rank - 1;
      next[static_cast<ptrdiff_t>(k) * to.stride[1]] = static_cast<int32_t>(place);
      for (; k-- > 0; row /= from.size[k])
        next[static_cast<ptrdiff_t>(k) * to.stride[1]] = static_cast<int32_t>(row % from.size[k]);
    });
  });
  return searched && found == to.size[0] ? 0 : -1;
}

int deduce_non_zero_shape(const ShapeCall& call) {
  const QEF::shape sizes = input_sizes(call);
  if (!call.has_values(0)) {                     // every element may count
    if (!sizes.known()) return leave_open(call);
    const int result = write_sizes(call, {}, {QEF::shape_rules::count(sizes.sizes()), sizes.rank});
    return result ? result : 2;
  }
  const view from = make_tensor_view(call.context, call.input());
  int64_t found = 0;
  if (from.rank != 0 && element_count(from) != 0) {
    if (!from.data) return -1;
    with_elements(from, [&](const auto& all) { find_non_zero(from, all, [&](size_t, size_t) { ++found; }); });
  }
  return write_sizes(call, {}, {found, sizes.rank});
}

}  // namespace velt
