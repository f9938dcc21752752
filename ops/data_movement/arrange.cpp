#include "ops/data_movement/arrange.h"

#include "foundation/element.h"

#include <algorithm>
#include <array>

namespace velt {
namespace {

// Strides of a tensor without elements may be anything: their products wrap, and nobody uses them.
ptrdiff_t times(int64_t count, ptrdiff_t stride) {
  return static_cast<ptrdiff_t>(static_cast<size_t>(count) * static_cast<size_t>(stride));
}

// The elements of a packed tensor under the sizes of another one.
view packed_like(const view& packed, const view& sizes) {
  view result = packed;
  result.rank = sizes.rank;
  ptrdiff_t stride = 1;
  for (size_t k = sizes.rank; k-- > 0; stride = times(static_cast<int64_t>(sizes.size[k]), stride)) {
    result.size[k] = sizes.size[k];
    result.stride[k] = stride;
  }
  return result;
}

}  // namespace

ptrdiff_t cut(view& tensor, std::span<const axis_slice> slices) {
  size_t offset = 0, kept = 0;
  for (size_t k = 0; k < slices.size(); ++k) {
    const axis_slice& slice = slices[k];
    offset += static_cast<size_t>(times(slice.first, tensor.stride[k]));
    if (slice.squeezed) continue;
    tensor.stride[kept] = times(slice.step, tensor.stride[k]);
    tensor.size[kept++] = static_cast<size_t>(slice.count);
  }
  tensor.rank = kept;
  return static_cast<ptrdiff_t>(offset);
}

ptrdiff_t reverse(view& tensor, uint32_t axes) {
  ptrdiff_t offset = 0;
  for (size_t k = 0; k < tensor.rank; ++k) {
    if (!(axes >> k & 1) || tensor.size[k] < 2) continue;
    offset += times(static_cast<int64_t>(tensor.size[k] - 1), tensor.stride[k]);
    tensor.stride[k] = -tensor.stride[k];
  }
  return offset;
}

ptrdiff_t narrow(view& tensor, size_t axis, size_t first, size_t count) {
  tensor.size[axis] = count;
  return times(static_cast<int64_t>(first), tensor.stride[axis]);
}

ptrdiff_t take_member(view& tensor, size_t axis, size_t index) {
  const ptrdiff_t offset = narrow(tensor, axis, index, 1);
  std::copy(tensor.size + axis + 1, tensor.size + tensor.rank, tensor.size + axis);
  std::copy(tensor.stride + axis + 1, tensor.stride + tensor.rank, tensor.stride + axis);
  --tensor.rank;
  return offset;
}

void permute(view& tensor, std::span<const uint64_t> order) {
  const view before = tensor;
  for (size_t k = 0; k < tensor.rank; ++k) {
    tensor.size[order[k]] = before.size[k];
    tensor.stride[order[k]] = before.stride[k];
  }
}

void slide(view& tensor, size_t axis, size_t size, size_t step) {
  std::copy_backward(tensor.size + axis, tensor.size + tensor.rank, tensor.size + tensor.rank + 1);
  std::copy_backward(tensor.stride + axis, tensor.stride + tensor.rank, tensor.stride + tensor.rank + 1);
  ++tensor.rank;
  tensor.size[axis] = (tensor.size[axis] - size) / step + 1;
  tensor.stride[axis] = times(static_cast<int64_t>(step), tensor.stride[axis]);
  tensor.size[axis + 1] = size;
}

void advance(view& tensor, ptrdiff_t elements) { tensor.data = element_ptr(tensor, elements); }

std::optional<loop_nest<2>> plan_copy(const view& to, const view& from) {
  const auto skip_units = [](const view& tensor, size_t& k) {
    while (k < tensor.rank && tensor.size[k] == 1) ++k;
    return k < tensor.rank;
  };
  std::array<axis, max_rank> axes;
  size_t count = 0;
  for (size_t i = 0, j = 0;; ++i, ++j) {
    const bool more = skip_units(to, i);
    if (more != skip_units(from, j)) return std::nullopt;
    if (!more) return plan_copy(std::span(axes).first(count));
    if (to.size[i] != from.size[j]) return std::nullopt;
    axes[count++] = {to.size[i], to.stride[i], from.stride[j]};
  }
}

std::optional<loop_nest<2>> plan_reshape(const view& to, const view& from) {
  if (element_count(to) != element_count(from)) return std::nullopt;
  if (is_packed(from)) return plan_copy(to, packed_like(from, to));
  if (is_packed(to)) return plan_copy(packed_like(to, from), from);
  return std::nullopt;
}

}  // namespace velt
