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

bool has_simple_layout(const VELTNDArrayDescriptor& tensor) {
  constexpr VELTDataLayout layouts[] = {VELTDataLayoutVector, VELTDataLayout1DLastMajor, VELTDataLayoutRowMajorMatrix,
                                        VELTDataLayout2DLastMajor, VELTDataLayoutImageCHW, VELTDataLayout3DLastMajor};
  return std::ranges::find(layouts, tensor.layout) != std::end(layouts);
}

// Whether a tensor has at least one and at most `max_count` elements.
bool has_few_elements(const VELTNDArrayDescriptor& tensor, size_t rank, size_t max_count) {
  size_t max_remaining_count = max_count;          // maximum for the product of the sizes that follow
  for (size_t k = 0; k < rank; ++k) {
    if (tensor.size[k] == 0 || tensor.size[k] > max_remaining_count) return false;
    max_remaining_count /= tensor.size[k];
  }
  return true;
}

constexpr size_t max_small_rank = 3;

// Whether `copy_small_tensor` can copy this tensor. The tensor must have at most 256 KB, and both descriptors must have
// the same type and simple layouts.
bool can_copy_without_filter(const VELTNDArrayDescriptor& dest, const VELTNDArrayDescriptor& src, size_t rank) {
  constexpr size_t max_small_bytes = size_t{1} << 18;
  if (rank > max_small_rank) return false;
  const size_t element_size = get_data_size(dest.data_type);
  const bool has_word_size = element_size == 1 || element_size == 2 || element_size == 4;
  if (!has_word_size) return false;
  return dest.flags == 0 && dest.data_type == src.data_type && dest.data && src.data && has_simple_layout(dest) &&
         has_simple_layout(src) && have_equal_sizes(dest, src, rank) &&
         has_few_elements(dest, rank, max_small_bytes / element_size);
}

// Copies a small tensor. In all layouts that `can_copy_without_filter` accepts, the first dimension has the smallest
// stride.
void copy_small_tensor(const VELTNDArrayDescriptor& dest, const VELTNDArrayDescriptor& src, size_t rank) {
  copy_axis axes[max_small_rank];
  size_t packed_out_stride = 1, packed_in_stride = 1;
  for (size_t k = 0; k < rank; ++k) {
    // A stride of 0 in a descriptor means that the elements are contiguous.
    const size_t out_stride = dest.stride[k] != 0 ? dest.stride[k] : packed_out_stride;
    const size_t in_stride = src.stride[k] != 0 ? src.stride[k] : packed_in_stride;
    axes[k] = {.size = dest.size[k],
               .out_stride = static_cast<ptrdiff_t>(out_stride),
               .in_stride = static_cast<ptrdiff_t>(in_stride)};
    packed_out_stride = out_stride * dest.size[k];
    packed_in_stride = in_stride * dest.size[k];
  }
  // Copies elements as unsigned integers of the same size. `can_copy_without_filter` only accepts 1, 2 and 4 bytes.
  constexpr VELTDataType word_types[] = {VELTDataTypeUInt8, VELTDataTypeUInt16, VELTDataTypeUInt32};
  const VELTDataType word_type = word_types[std::countr_zero(element_bytes(dest.data_type))];
  constexpr size_t single_thread = 1;
  run_copy(plan_copy({axes, rank}), single_thread, dest.data, word_type, src.data, word_type);
}

// Copies `src` to `dest`. The index strings tell which dimensions correspond (see `create_copysum_filter`). Returns 0
// on success, -2 if the tensors don't match, and -3 if a tensor has no data.
int copy_with_filter(const char* name, const char* output_indices, const VELTNDArrayDescriptor& dest,
                     const char* input_indices, const VELTNDArrayDescriptor& src, const filter_parameters* parameters) {
  alignas(copysum_filter) std::byte filter_storage[sizeof(copysum_filter)];
  const copysum_filter* const filter =
      create_copysum_filter(name, {.name = "x", .indices = input_indices, .descriptor = &src},
                            {.name = "y", .indices = output_indices, .descriptor = &dest},
                            {.parameters = parameters, .storage = filter_storage});
  if (!filter) return -2;
  constexpr size_t batch_size = 1, batch_stride = 0;
  const int status = apply_copysum_filter(*filter, batch_size, src.data, batch_stride, dest.data, batch_stride);
  return status == 0 ? 0 : -3;
}

}  // namespace

// Copies between two tensors of the C interface, whose types and layouts may differ. Small tensors are copied directly,
// and all others by a copy filter. The index strings "*" mean that all dimensions correspond, in order.
int copy_ndarray(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src,
                 const filter_parameters* parameters) {
  if (!dest || !src) return -1;
  const size_t rank = get_rank(*dest);
  if (rank != get_rank(*src))
    return report_failure_with_errno("VELTCopy: src and dest have a different number of dimensions.\n");
  if (can_copy_without_filter(*dest, *src, rank)) {
    copy_small_tensor(*dest, *src, rank);
    return 0;
  }

  // Row-major and last-major matrices have the same order in memory, but the view of a row-major matrix lists its
  // dimensions in reverse order. A copy between both layouts would transpose the matrix, so both get the same one.
  VELTNDArrayDescriptor out = *dest, in = *src;
  const auto differ_only_in_matrix_layout = [](const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b) {
    constexpr size_t matrix_rank = 2;
    return a.layout == VELTDataLayoutRowMajorMatrix && b.layout == VELTDataLayout2DLastMajor &&
           have_equal_sizes(a, b, matrix_rank);
  };
  if (differ_only_in_matrix_layout(out, in) || differ_only_in_matrix_layout(in, out))
    out.layout = in.layout = VELTDataLayout2DLastMajor;
  return copy_with_filter("internal_copy", "*", out, "*", in, parameters);
}

// Exchanges the dimensions `axis0` and `axis1`. The copy filter gets an index string for each tensor, which names the
// dimensions. For example, a copy from "ijk" to "kji" exchanges the first and the last dimension.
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
  // Index strings with one character for each dimension. Those of both axes are exchanged in the output.
  char input_indices[] = "ijklmnpq", output_indices[] = "ijklmnpq";
  input_indices[rank] = '\0';
  output_indices[rank] = '\0';
  std::swap(output_indices[low], output_indices[high]);
  return copy_with_filter("internal_transpose", output_indices, *dest, input_indices, *src, parameters);
}

}  // namespace velt
