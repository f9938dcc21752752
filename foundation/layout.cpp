#include "foundation/layout.h"

#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/message.h"

#include <velt/attention.h>
#include <velt/convolution.h>
#include <velt/recurrent.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <span>

namespace velt {
namespace {

enum class layout_kind : uint8_t {
  unknown,
  vector,              // one dimension, whose stride is 1
  last_major,          // dimension 0 is the innermost one
  first_major,         // the last dimension is the innermost one; strides are listed from the innermost dimension on
  row_major_matrix,    // like last_major, but views have its two dimensions in reverse order
  rotated,             // only supported for views; dimensions from the innermost to the outermost one: 1, 2, 0
  weights,             // convolution weights, stored like last_major
  unsized_weights,     // convolution weights, stored like last_major; only the kernels that use them know the size of
                       // their data
  packed_weights,      // convolution weights in panels of output channels; views get the descriptor's strides unchanged
  opaque,              // sparse weights, whose data begins with a header that contains its size
};

// Returns how a layout stores a tensor: in which order the descriptor lists the dimensions, and which one is
// contiguous. Layouts of the same kind only differ in the meaning of their dimensions.
constexpr layout_kind get_layout_kind(VELTDataLayout layout) {
  switch (layout) {
    case VELTDataLayoutVector: return layout_kind::vector;
    case VELTDataLayoutColumnMajorMatrix:
    case VELTDataLayoutImageCHW:
    case VELTDataLayoutSequenceMajor:
    case VELTDataLayoutBatchMajor:
    case VELTDataLayoutConvolutionWeightsOIHW:
    case VELTDataLayout1DLastMajor: case VELTDataLayout2DLastMajor: case VELTDataLayout3DLastMajor:
    case VELTDataLayout4DLastMajor: case VELTDataLayout5DLastMajor: case VELTDataLayout6DLastMajor:
    case VELTDataLayout7DLastMajor: case VELTDataLayout8DLastMajor: return layout_kind::last_major;
    case VELTDataLayout1DFirstMajor: case VELTDataLayout2DFirstMajor: case VELTDataLayout3DFirstMajor:
    case VELTDataLayout4DFirstMajor: case VELTDataLayout5DFirstMajor: case VELTDataLayout6DFirstMajor:
    case VELTDataLayout7DFirstMajor: case VELTDataLayout8DFirstMajor: return layout_kind::first_major;
    case VELTDataLayoutRowMajorMatrix: return layout_kind::row_major_matrix;
    case VELTDataLayoutHeadsInterleaved3D: return layout_kind::rotated;
    case VELTDataLayoutConvolutionWeightsOIHrWr:
    case VELTDataLayoutConvolutionWeightsIOHrWr: return layout_kind::weights;
    case VELTDataLayoutConvolutionWeightsIOHW: return layout_kind::unsized_weights;
    case panels_of_32: case panels_of_64: case panels_of_16: return layout_kind::packed_weights;
    case VELTDataLayoutFullyConnectedSparse:
    case VELTDataLayoutConvolutionWeightsSparse: return layout_kind::opaque;
    default: return layout_kind::unknown;
  }
}

constexpr bool is_convolution_weights(layout_kind kind) {
  return kind == layout_kind::weights || kind == layout_kind::unsized_weights || kind == layout_kind::packed_weights;
}

constexpr size_t size_overflow = ~size_t{0};
constexpr size_t saturating_mul(size_t a, size_t b) { return checked_mul(a, b).value_or(size_overflow); }

// `get_size_index` returns which size in a descriptor belongs to a dimension, and `get_view_index` returns the index of
// the dimension in the view. `storage_index` is 0 for the innermost dimension.
constexpr size_t get_size_index(layout_kind kind, size_t rank, size_t storage_index) {
  switch (kind) {
    case layout_kind::first_major: return rank - 1 - storage_index;
    case layout_kind::rotated: return (storage_index + 1) % rank;
    default: return storage_index;
  }
}
constexpr size_t get_view_index(layout_kind kind, size_t rank, size_t storage_index) {
  if (kind == layout_kind::row_major_matrix) return rank - 1 - storage_index;
  return get_size_index(kind, rank, storage_index);
}

// The dimensions of a tensor, beginning with the innermost one, which is the order of the strides in a descriptor.
struct dimension_order {
  struct dimension {
    size_t size;
    size_t packed_stride; // the stride if the tensor is packed: the default, and the minimum without overlaps
    size_t stride;
    size_t view_index;    // index of the dimension in the view
  };
  size_t rank;
  std::array<dimension, max_rank> dimensions;

  dimension_order(const VELTNDArrayDescriptor& descriptor, layout_kind kind, size_t rank_of_layout)
      : rank(rank_of_layout) {
    size_t packed_stride = 1;
    for (size_t i = 0; i < rank; ++i) {
      const size_t explicit_stride = descriptor.stride[i];
      dimensions[i] = {.size = descriptor.size[get_size_index(kind, rank, i)],
                       .packed_stride = packed_stride,
                       .stride = explicit_stride ? explicit_stride : packed_stride,
                       .view_index = get_view_index(kind, rank, i)};
      packed_stride = saturating_mul(dimensions[i].stride, dimensions[i].size);
    }
  }
  const dimension* begin() const { return dimensions.data(); }
  const dimension* end() const { return dimensions.data() + rank; }
};

constexpr uint32_t sparse_encodings[] = {0x1ACC1790, 0xEDA2A0FD, 0x348EA970, 0x20275BAA, 0x66DFF2E5,
                                         0x74E57760, 0x84B56FC1, 0xF28D7EEE, 0xDD778FBE, 0x9F7728B9,
                                         0x0B30D0C8, 0x788872FE, 0x83A3227E, 0xBEB79BBA, 0x25CDCF10};

// Returns the size in bytes that is stored in the header of sparse weights, which only contain the elements other than
// 0. Logs an error and returns 0 if the size differs from that in the descriptor, or if the header is missing or
// invalid.
uint64_t read_sparse_data_size(const VELTNDArrayDescriptor& descriptor) {
  // The header is an array of words. The first one is the encoding, and the last one the size.
  constexpr uint32_t max_convolution_encoding = 8;
  const bool is_convolution = descriptor.layout == VELTDataLayoutConvolutionWeightsSparse;
  const size_t header_words = is_convolution ? 3 : 2;
  uint32_t header[3] = {};
  if (descriptor.data) std::memcpy(header, descriptor.data, header_words * sizeof(uint32_t));
  const uint32_t encoding = header[0], size = header[header_words - 1];
  const bool is_known_encoding =
      is_convolution ? encoding <= max_convolution_encoding : is_sparse_weights_encoding(encoding);
  if (!descriptor.data || !is_known_encoding)
    return report_failure<0>("VELT: Opaque data structure has incorrect information");
  // The descriptor of sparse weights has their size in place of a stride.
  if (size != descriptor.stride[0])
    return report_failure<0>("VELT: Opaque data structure doesn't match descriptor information");
  return size;
}

size_t count_packed_weights_elements(const VELTNDArrayDescriptor& descriptor) {
  const size_t panel_width = weights_pack_width(&descriptor);
  const size_t output_channels = descriptor.size[3];
  size_t panel_count = output_channels / panel_width;
  if (output_channels % panel_width != 0) ++panel_count;
  const size_t panel_row_size = saturating_mul(descriptor.size[0], panel_width);
  const size_t rows = saturating_mul(saturating_mul(descriptor.size[1], descriptor.size[2]), panel_count);
  return saturating_mul(panel_row_size, rows);
}

// Returns the number of elements from the first to the last one in memory, both included, or `size_overflow` after an
// overflow.
size_t spanned_elements(const dimension_order& storage_order) {
  std::optional<size_t> span = 1;
  for (const auto& dimension : storage_order) {
    if (dimension.packed_stride == size_overflow) return size_overflow;
    span = checked_add(span, checked_mul(dimension.size - 1, dimension.stride));
  }
  return span.value_or(size_overflow);
}

// Sets `bit_count` bits to 0, beginning with bit number `first_bit`. Other bits keep their values.
void clear_bits(std::byte* base, size_t first_bit, size_t bit_count) {
  const auto clear_bit = [&](size_t bit) { base[bit / 8] &= ~(std::byte{1} << bit % 8); };
  const size_t end_bit = first_bit + bit_count;
  size_t bit = first_bit;
  for (; bit < end_bit && bit % 8 != 0; ++bit) clear_bit(bit);
  const size_t whole_bytes = (end_bit - bit) / 8;
  std::memset(base + bit / 8, 0, whole_bytes);
  bit += whole_bytes * 8;
  for (; bit < end_bit; ++bit) clear_bit(bit);
}

}  // namespace

// Checks the sizes and strides of a tensor descriptor. Returns 0 if they are valid, -1 for an unsupported layout or a
// size of 0, and 1 for a stride that makes elements overlap. A size may be 0 if `fallback_sizes`, which may be null,
// has a nonzero size for the same dimension.
int validate_ndarray_descriptor(const VELTNDArrayDescriptor& descriptor, const size_t* fallback_sizes) {
  const layout_kind kind = get_layout_kind(descriptor.layout);
  if (kind == layout_kind::opaque) return 0;
  if (kind == layout_kind::unknown || kind == layout_kind::rotated) return report_failure("VELT: layout not supported");
  const size_t rank = clamped_layout_rank(descriptor.layout);
  for (size_t i = 0; i < rank; ++i) {
    const bool has_fallback_size = fallback_sizes && fallback_sizes[i] != 0;
    if (descriptor.size[i] == 0 && !has_fallback_size)
      return report_failure_with_errno("VELT: active dimension must be greater than 0");
  }
  // `storage_order` lists the dimensions from the innermost one on, whatever their order in the descriptor is. The
  // packed stride of a dimension is the smallest one without overlaps: stride times size of the next inner dimension.
  const dimension_order storage_order(descriptor, kind, rank);
  for (size_t i = 1; i < rank; ++i) {
    const auto& dimension = storage_order.dimensions[i];
    const auto& inner_dimension = storage_order.dimensions[i - 1];
    if (dimension.stride >= dimension.packed_stride) continue;
    return report_failure_with_errno<1>(
        "VELT: dimension %zu stride %zu is lower then previous dimension actual size %zu * %zu (size*stride)", i,
        dimension.stride, inner_dimension.size, inner_dimension.stride);
  }
  return 0;
}

VELTNDArrayDescriptor vector_to_ndarray(const vector_descriptor& vector) {
  VELTNDArrayDescriptor descriptor{};
  descriptor.layout = VELTDataLayoutVector;
  descriptor.size[0] = vector.size;
  descriptor.stride[0] = 1;
  descriptor.data_type = vector.data_type;
  descriptor.data_scale = vector.data_scale;
  descriptor.data_bias = vector.data_bias;
  return descriptor;
}

void ndarray_fill_default_strides(VELTNDArrayDescriptor& descriptor) {
  if (descriptor.data_scale == 0) descriptor.data_scale = 1;
  if (descriptor.layout == VELTDataLayoutConvolutionWeightsSparse) return;
  // First-major layouts only have strides for their own dimensions, all others for `max_rank` dimensions.
  const bool is_first_major = get_layout_kind(descriptor.layout) == layout_kind::first_major;
  const layout_kind kind = is_first_major ? layout_kind::first_major : layout_kind::last_major;
  const size_t rank = is_first_major ? clamped_layout_rank(descriptor.layout) : max_rank;
  const dimension_order storage_order(descriptor, kind, rank);
  for (size_t i = 0; i < max_rank; ++i) descriptor.stride[i] = i < rank ? storage_order.dimensions[i].stride : 0;
}

VELTNDArrayDescriptor ndarray_with_strides(VELTNDArrayDescriptor descriptor) {
  ndarray_fill_default_strides(descriptor);
  return descriptor;
}

size_t element_count_if_packed(const VELTNDArrayDescriptor& descriptor) {
  const size_t rank = descriptor_size_count(descriptor.layout);
  size_t packed_elements = 1;
  for (size_t k = 0; k < rank; ++k) {
    if (descriptor.stride[k] != packed_elements) return 0;
    packed_elements *= descriptor.size[k];
  }
  if (get_layout_kind(descriptor.layout) != layout_kind::first_major) return packed_elements;
  // The strides of first-major layouts belong to the sizes in reverse order.
  const bool is_packed = spanned_elements({descriptor, layout_kind::first_major, rank}) == packed_elements;
  return is_packed ? packed_elements : 0;
}

static bool have_equal_packed_counts(const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b) {
  const size_t element_count_a = element_count_if_packed(a);
  return element_count_a != 0 && element_count_a == element_count_if_packed(b);
}

bool ndarray_sizes_match(const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b) {
  if (a.layout != b.layout) return have_equal_packed_counts(a, b);
  return std::equal(a.size, a.size + descriptor_size_count(a.layout), b.size);
}

bool ndarray_shapes_compatible(const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b) {
  if (a.layout != b.layout) return have_equal_packed_counts(a, b);
  return ndarray_sizes_match(a, b) && std::equal(a.stride, a.stride + descriptor_size_count(a.layout), b.stride);
}

// Returns the number of bytes from the first element of a tensor to the end of the last one. Returns 0 if size[0] is 0
// or after an error, and `size_overflow`, the maximum of uint64_t, if the result doesn't fit. The kind of the layout
// determines the order of the dimensions in the descriptor.
uint64_t ndarray_data_size(const VELTNDArrayDescriptor& descriptor) {
  const layout_kind kind = get_layout_kind(descriptor.layout);
  if (kind == layout_kind::opaque) return read_sparse_data_size(descriptor);
  if (descriptor.size[0] == 0) return 0;
  const size_t rank = descriptor_size_count(descriptor.layout);
  const bool is_empty = std::count(descriptor.size, descriptor.size + rank, size_t{0}) > 0;
  if (is_empty)
    return report_failure<0>(
        "VELTGraphGetDataSize: Attempted to access axis of size 0. Either a dynamic size (?) has not "
        "been set or received an invalid tensor descriptor.");
  size_t element_count;
  switch (kind) {
    case layout_kind::vector: element_count = descriptor.size[0]; break;
    case layout_kind::last_major:
    case layout_kind::first_major:
    case layout_kind::row_major_matrix:
    case layout_kind::weights: element_count = spanned_elements(dimension_order(descriptor, kind, rank)); break;
    case layout_kind::packed_weights: element_count = count_packed_weights_elements(descriptor); break;
    default:
      return report_failure_with_errno<0>(
          "VELTGraphGetDataSize: Data size computation for the provided layout is not available.");
  }
  if (element_count == size_overflow) return size_overflow;
  return packed_bytes(descriptor.data_type, element_count).value_or(size_overflow);
}

uint64_t strided_vector_size(const VELTNDArrayDescriptor& vector, size_t length) {
  if (length == 0) return 0;
  const std::optional<size_t> last_offset = checked_mul(length - 1, vector.stride[0]);
  const std::optional<size_t> element_count = checked_add(last_offset, size_t{1});
  if (!element_count) return size_overflow;
  return packed_bytes(vector.data_type, *element_count).value_or(size_overflow);
}

// Returns the number of bytes from the first element of a tensor to the end of the last one. Returns -1 if a size is
// unknown, a stride is negative, or the result overflows. Strides are in elements.
int64_t tensor_allocation_size(const VELTTensor& tensor) {
  if (tensor.rank > max_rank) return -1;
  const std::span sizes(tensor.size, tensor.rank);
  if (std::ranges::any_of(sizes, [](int64_t size) { return size < 0; }))
    return report_failure(
        "VELTGraphGetDataSize: Attempted to access axis of size < 0. Either a dynamic size (?) has not "
        "been set or received an invalid tensor descriptor.");
  const bool is_empty = std::ranges::count(sizes, 0) > 0;
  if (is_empty) return 0;
  std::optional<int64_t> element_count = 1;            // from the first to the last element in memory
  for (size_t i = 0; i < tensor.rank; ++i) {
    const std::optional<int64_t> last_offset = checked_mul(tensor.size[i] - 1, tensor.stride[i]);
    if (!last_offset || *last_offset < 0) return -1;
    element_count = checked_add(element_count, last_offset);
  }
  if (!element_count) return -1;
  const std::optional<size_t> bytes = packed_bytes(tensor.data_type, static_cast<size_t>(*element_count));
  if (!bytes || *bytes > size_t{INT64_MAX}) return -1;
  return static_cast<int64_t>(*bytes);
}

// Converts a descriptor, the form in which callers describe tensors, to a view, the form that the library uses. A view
// has the sizes and strides in the same order for all layouts. Strides that the descriptor leaves out become those of a
// packed tensor. Returns 0 on success, and 1 if the layout can't be converted or the tensor has more elements than
// memory can hold.
int ndarray_to_canonical(const VELTNDArrayDescriptor& descriptor, view& result) {
  const layout_kind kind = get_layout_kind(descriptor.layout);
  if (kind == layout_kind::unknown || kind == layout_kind::opaque)
    return report_failure_with_errno<1>("Unsupported layout: %d\n", static_cast<int>(descriptor.layout));
  // Sets all fields one by one. `result = {}` would build a view on the stack and copy it, which takes 5 ns.
  std::ranges::fill(result.size, 0);
  std::ranges::fill(result.stride, 0);
  result.flags = descriptor.flags;
  result.rank = clamped_layout_rank(descriptor.layout);
  result.data = descriptor.data;
  result.data_type = descriptor.data_type;
  result.table_data = descriptor.table_data;
  result.table_data_type = descriptor.table_data_type;
  result.data_scale = descriptor.data_scale == 0 ? 1 : descriptor.data_scale;
  result.data_bias = descriptor.data_bias;
  const dimension_order storage_order(descriptor, kind, result.rank);
  for (const auto& dimension : storage_order) {
    result.size[dimension.view_index] = dimension.size;
    result.stride[dimension.view_index] = static_cast<ptrdiff_t>(dimension.stride);
  }
  // Weights in panels aren't strided, so keep the descriptor's strides as they are, even if they are 0.
  if (kind == layout_kind::packed_weights) std::copy_n(descriptor.stride, max_rank, result.stride);
  // No memory can hold more elements of 8 bytes. The limit also rejects negative sizes that a caller has converted to
  // size_t.
  constexpr size_t max_elements = PTRDIFF_MAX / sizeof(uint64_t);
  if (checked_element_count(result).value_or(size_overflow) > max_elements)
    return report_failure_with_errno<1>("VELT: a descriptor's sizes are too large");
  return 0;
}

int ndarray_to_last_major(const VELTNDArrayDescriptor& descriptor, view& result) {
  const layout_kind kind = get_layout_kind(descriptor.layout);
  if (is_convolution_weights(kind))
    return report_failure_with_errno<1>("Unsupported layout: %d\n", static_cast<int>(descriptor.layout));
  if (const int status = ndarray_to_canonical(descriptor, result); status != 0) return status;
  if (kind == layout_kind::first_major || kind == layout_kind::row_major_matrix) {
    std::reverse(result.size, result.size + result.rank);
    std::reverse(result.stride, result.stride + result.rank);
  }
  return 0;
}

loop_nest<1> canonical_split_contiguous(const view& tensor) {
  loop_nest<1> nest;
  for (size_t k = 0; k < tensor.rank; ++k) nest.add_dimension(tensor.size[k], {tensor.stride[k]});
  merge_into_run(nest);
  return nest;
}

// Sets all elements of a strided tensor to 0, but not the gaps between them. `base` replaces the data pointer of the
// view. Elements of less than 8 bits are packed, so only their bits are cleared.
void canonical_zero_fill(const view& tensor, void* base) {
  // The tensor consists of runs of contiguous elements, which are cleared one by one. offset[0] is the index of a run's
  // first element.
  const loop_nest<1> nest = canonical_split_contiguous(tensor);
  auto* const first_byte = static_cast<std::byte*>(base);
  const size_t bits_per_element = element_bits(tensor.data_type), bytes_per_element = bits_per_element / 8;
  const bool has_whole_bytes = bits_per_element % 8 == 0;
  for_each_run(nest, all_runs(nest), [&](const auto& offset, size_t run_length) {
    if (has_whole_bytes) {
      std::byte* const run = first_byte + offset[0] * static_cast<ptrdiff_t>(bytes_per_element);
      std::memset(run, 0, run_length * bytes_per_element);
    } else {
      clear_bits(first_byte, static_cast<size_t>(offset[0]) * bits_per_element, run_length * bits_per_element);
    }
  });
}

size_t get_data_size(VELTDataType type) {
  if (type == VELTDataTypeIndexed2 || type == VELTDataTypeIndexed4)
    platform::log("Shouldn't call get_data_size with Indexed2 or Indexed4, switch to get_data_bits\n");
  return element_bytes(type);
}

bool is_sparse_weights_encoding(uint32_t id) { return std::ranges::count(sparse_encodings, id) > 0; }

size_t weights_pack_width(const VELTNDArrayDescriptor* descriptor) {
  switch (descriptor ? descriptor->layout : 0) {
    case panels_of_32: return 32;
    case panels_of_64: return 64;
    case panels_of_16: return 16;
    default: return 0;
  }
}

void argsort_ascending_small(size_t count, size_t* sorted_indices, const uint64_t* values) {
  for (size_t i = 0; i < count; ++i) {
    // Insert index i after all indices whose values aren't larger.
    size_t position = i;
    while (position > 0 && values[i] < values[sorted_indices[position - 1]]) {
      sorted_indices[position] = sorted_indices[position - 1];
      --position;
    }
    sorted_indices[position] = i;
  }
}

uint32_t swap_matrix_axis_bits(VELTDataLayout layout, uint32_t mask) {
  if (layout != VELTDataLayoutRowMajorMatrix) return mask;
  const uint32_t bit_0 = mask & 1, bit_1 = mask >> 1 & 1;
  return (mask & ~3u) | bit_0 << 1 | bit_1;
}

}  // namespace velt
