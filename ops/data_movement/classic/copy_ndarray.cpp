#include "foundation/layout.h"
#include "foundation/message.h"
#include "ops/data_movement/classic/copy_filter.h"
#include "ops/data_movement/copy_plan.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace velt {
namespace {

size_t get_rank(const VELTNDArrayDescriptor& tensor) {
  return tensor.layout == 0 ? max_rank : layout_rank(tensor.layout);
}

bool have_equal_sizes(const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b, size_t rank) {
  return std::equal(a.size, a.size + std::min(rank, max_rank), b.size);
}

// Whether `copy_small_tensor` can copy this tensor. The tensor must have at most 256 KB, and both descriptors must have
// the same type and simple layouts.
bool can_copy_without_filter(const VELTNDArrayDescriptor& dest, const VELTNDArrayDescriptor& src, size_t rank) {
  constexpr VELTDataLayout layouts[] = {VELTDataLayoutVector, VELTDataLayout1DLastMajor, VELTDataLayoutRowMajorMatrix,
                                        VELTDataLayout2DLastMajor, VELTDataLayoutImageCHW, VELTDataLayout3DLastMajor};
  const auto is_simple = [&](VELTDataLayout layout) { return std::ranges::find(layouts, layout) != std::end(layouts); };
  const size_t element_size = get_data_size(dest.data_type);
  if (dest.flags != 0 || dest.data_type != src.data_type ||
      (element_size != 1 && element_size != 2 && element_size != 4) || !dest.data || !src.data ||
      !is_simple(dest.layout) || !is_simple(src.layout) || !have_equal_sizes(dest, src, rank))
    return false;
  size_t max_remaining_elements = 0x40000 / element_size;  // maximum for the product of the sizes that follow
  for (size_t k = 0; k < rank; ++k) {
    if (dest.size[k] == 0 || dest.size[k] > max_remaining_elements) return false;
    max_remaining_elements /= dest.size[k];
  }
  return true;
}

// Copies a small tensor. In all layouts that `can_copy_without_filter` accepts, the first dimension has the smallest
// stride.
void copy_small_tensor(const VELTNDArrayDescriptor& dest, const VELTNDArrayDescriptor& src, size_t rank) {
  copy_axis axes[3];
  size_t out_stride = 1, in_stride = 1;            // strides of contiguous elements, if a stride is 0
  for (size_t k = 0; k < rank; ++k) {
    out_stride = dest.stride[k] ? dest.stride[k] : out_stride;
    in_stride = src.stride[k] ? src.stride[k] : in_stride;
    axes[k] = {dest.size[k], static_cast<ptrdiff_t>(out_stride), static_cast<ptrdiff_t>(in_stride)};
    out_stride *= dest.size[k];
    in_stride *= dest.size[k];
  }
  constexpr VELTDataType word_types[] = {VELTDataTypeUInt8, VELTDataTypeUInt16, VELTDataTypeUInt32};
  const VELTDataType word_type = word_types[std::countr_zero(element_bytes(dest.data_type))];
  run_copy(plan_copy({axes, rank}), true, dest.data, word_type, src.data, word_type);
}

int copy_with_filter(const char* name, const char* output_indices, const VELTNDArrayDescriptor& dest,
                     const char* input_indices, const VELTNDArrayDescriptor& src, const filter_parameters* parameters) {
  alignas(copysum_filter) std::byte filter_storage[sizeof(copysum_filter)];
  const copysum_filter* const filter = create_copysum_filter(name, "x", input_indices, "y", output_indices, &src, 1, 0,
                                                             &dest, parameters, filter_storage);
  if (!filter) return -2;
  return apply_copysum_filter(*filter, 1, src.data, 0, dest.data, 0) == 0 ? 0 : -3;
}

}  // namespace

int copy_ndarray(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src,
                 const filter_parameters* parameters) {
  if (!dest || !src) return -1;
  const size_t rank = get_rank(*dest);
  if (rank != get_rank(*src))
    return report_failure_with_errno("VELTCopy: src and dest have a different number of dimensions.\n");
  if (rank <= 3 && can_copy_without_filter(*dest, *src, rank)) return copy_small_tensor(*dest, *src, rank), 0;

  // A row-major matrix and a last-major matrix of equal sizes can be copied to each other as if both had the same
  // layout.
  VELTNDArrayDescriptor out = *dest, in = *src;
  const auto differ_only_in_matrix_layout = [](const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b) {
    return a.layout == VELTDataLayoutRowMajorMatrix && b.layout == VELTDataLayout2DLastMajor &&
           have_equal_sizes(a, b, 2);
  };
  if (differ_only_in_matrix_layout(out, in) || differ_only_in_matrix_layout(in, out))
    out.layout = in.layout = VELTDataLayout2DLastMajor;
  return copy_with_filter("internal_copy", "*", out, "*", in, parameters);
}

int transpose_ndarray(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, size_t axis0, size_t axis1,
                      const filter_parameters* parameters) {
  if (!dest || !src) return -1;
  const size_t rank = get_rank(*dest);
  if (rank != get_rank(*src))
    return report_failure_with_errno("VELTTranspose: src and dest have a different number of dimensions.\n");
  const auto [low, high] = std::minmax(axis0, axis1);
  if (high >= rank)
    return report_failure_with_errno(
        "VELTTranspose: specified axes must be within range for supplied tensor (axes: %zu, %zu) "
        "dimension of tensor is %zu\n",
        low, high, rank);
  if (rank > max_rank) return report_failure_with_errno<-2>("Unsupported layout: %d\n", static_cast<int>(dest->layout));
  char input[] = "ijklmnpq", output[] = "ijklmnpq";
  input[rank] = output[rank] = 0;
  std::swap(output[low], output[high]);
  return copy_with_filter("internal_transpose", output, *dest, input, *src, parameters);
}

}  // namespace velt
