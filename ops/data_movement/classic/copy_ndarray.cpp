#include "foundation/layout.h"
#include "foundation/message.h"
#include "ops/data_movement/classic/copy_filter.h"
#include "ops/data_movement/copy_plan.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace velt {
namespace {

size_t rank_of(const VELTNDArrayDescriptor& x) { return x.layout == 0 ? max_rank : layout_rank(x.layout); }

bool same_sizes(const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b, size_t rank) {
  return std::equal(a.size, a.size + std::min(rank, max_rank), b.size);
}

// Small tensors of one type in simple layouts need no filter.
bool is_small_copy(const VELTNDArrayDescriptor& dest, const VELTNDArrayDescriptor& src, size_t rank) {
  constexpr VELTDataLayout layouts[] = {VELTDataLayoutVector, VELTDataLayout1DLastMajor, VELTDataLayoutRowMajorMatrix,
                                        VELTDataLayout2DLastMajor, VELTDataLayoutImageCHW, VELTDataLayout3DLastMajor};
  const auto simple = [&](VELTDataLayout layout) { return std::ranges::find(layouts, layout) != std::end(layouts); };
  const size_t size = get_data_size(dest.data_type);
  if (dest.flags != 0 || dest.data_type != src.data_type || (size != 1 && size != 2 && size != 4) || !dest.data ||
      !src.data || !simple(dest.layout) || !simple(src.layout) || !same_sizes(dest, src, rank))
    return false;
  size_t room = 0x40000 / size;                    // elements that may still multiply
  for (size_t k = 0; k < rank; ++k) {
    if (dest.size[k] == 0 || dest.size[k] > room) return false;
    room /= dest.size[k];
  }
  return true;
}

// Dimension by dimension, the first one being the fastest whatever the layout.
void copy_small_tensor(const VELTNDArrayDescriptor& dest, const VELTNDArrayDescriptor& src, size_t rank) {
  axis axes[3];
  size_t to = 1, from = 1;                         // packed strides
  for (size_t k = 0; k < rank; ++k) {
    to = dest.stride[k] ? dest.stride[k] : to;
    from = src.stride[k] ? src.stride[k] : from;
    axes[k] = {dest.size[k], static_cast<ptrdiff_t>(to), static_cast<ptrdiff_t>(from)};
    to *= dest.size[k];
    from *= dest.size[k];
  }
  constexpr VELTDataType words[] = {VELTDataTypeUInt8, VELTDataTypeUInt16, VELTDataTypeUInt32};
  const VELTDataType word = words[std::countr_zero(element_bytes(dest.data_type))];
  run_copy(plan_copy({axes, rank}), true, dest.data, word, src.data, word);
}

int copy_with_filter(const char* name, const char* output_indices, const VELTNDArrayDescriptor& dest,
                     const char* input_indices, const VELTNDArrayDescriptor& src, const filter_parameters* parameters) {
  alignas(copysum_filter) std::byte memory[sizeof(copysum_filter)];
  const copysum_filter* const filter =
      create_copysum_filter(name, "x", input_indices, "y", output_indices, &src, 1, 0, &dest, parameters, memory);
  if (!filter) return -2;
  return apply_copysum_filter(*filter, 1, src.data, 0, dest.data, 0) == 0 ? 0 : -3;
}

}  // namespace

int copy_ndarray(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src,
                 const filter_parameters* parameters) {
  if (!dest || !src) return -1;
  const size_t rank = rank_of(*dest);
  if (rank != rank_of(*src))
    return refuse_with_errno("VELTCopy: src and dest have a different number of dimensions.\n");
  if (rank <= 3 && is_small_copy(*dest, *src, rank)) return copy_small_tensor(*dest, *src, rank), 0;

  // A row-major matrix and a last-major one of the same sizes match index by index, however large they are.
  VELTNDArrayDescriptor to = *dest, from = *src;
  const auto crossed = [](const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b) {
    return a.layout == VELTDataLayoutRowMajorMatrix && b.layout == VELTDataLayout2DLastMajor && same_sizes(a, b, 2);
  };
  if (crossed(to, from) || crossed(from, to)) to.layout = from.layout = VELTDataLayout2DLastMajor;
  return copy_with_filter("internal_copy", "*", to, "*", from, parameters);
}

int transpose_ndarray(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, size_t axis0, size_t axis1,
                      const filter_parameters* parameters) {
  if (!dest || !src) return -1;
  const size_t rank = rank_of(*dest);
  if (rank != rank_of(*src))
    return refuse_with_errno("VELTTranspose: src and dest have a different number of dimensions.\n");
  const auto [low, high] = std::minmax(axis0, axis1);
  if (high >= rank)
    return refuse_with_errno(
        "VELTTranspose: specified axes must be within range for supplied tensor (axes: %zu, %zu) "
        "dimension of tensor is %zu\n",
        low, high, rank);
  if (rank > max_rank) return refuse_with_errno<-2>("Unsupported layout: %d\n", static_cast<int>(dest->layout));
  char input[] = "ijklmnpq", output[] = "ijklmnpq";
  input[rank] = output[rank] = 0;
  std::swap(output[low], output[high]);
  return copy_with_filter("internal_transpose", output, *dest, input, *src, parameters);
}

}  // namespace velt
