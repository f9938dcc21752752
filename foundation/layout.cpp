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

namespace velt {
namespace {

enum class layout_kind : uint8_t {
  unknown,
  vector,              // one dimension without gaps
  last_major,          // dimension 0 is the fastest
  first_major,         // the last dimension is the fastest, yet its stride is listed first
  turned_matrix,       // last major, but the view has the two dimensions the other way round
  rotated,             // for views only: dimensions 1, 2, 0 from the fastest on
  weights,             // last major
  unmeasured_weights,  // the same, of a size that only their kernels know
  packed_weights,      // blocks of output channels, with strides that stay as they were given
  opaque,              // a block that begins with its own description
};

constexpr layout_kind kind_of(VELTDataLayout layout) {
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
    case VELTDataLayoutRowMajorMatrix: return layout_kind::turned_matrix;
    case VELTDataLayoutHeadsInterleaved3D: return layout_kind::rotated;
    case VELTDataLayoutConvolutionWeightsOIHrWr:
    case VELTDataLayoutConvolutionWeightsIOHrWr: return layout_kind::weights;
    case VELTDataLayoutConvolutionWeightsIOHW: return layout_kind::unmeasured_weights;
    case panels_of_32: case panels_of_64: case panels_of_16: return layout_kind::packed_weights;
    case VELTDataLayoutFullyConnectedSparse:
    case VELTDataLayoutConvolutionWeightsSparse: return layout_kind::opaque;
    default: return layout_kind::unknown;
  }
}

constexpr bool is_weights(layout_kind kind) {
  return kind == layout_kind::weights || kind == layout_kind::unmeasured_weights || kind == layout_kind::packed_weights;
}

constexpr size_t too_large = ~size_t{0};
constexpr size_t product(size_t a, size_t b) { return checked_mul(a, b).value_or(too_large); }

// The dimensions in the order in which their strides are listed, the fastest first.
struct stride_walk {
  struct step {
    size_t size;
    size_t packed;        // the smallest stride that keeps neighbours apart, and the default
    size_t stride;
    size_t dimension;     // of the view
  };
  size_t rank;
  std::array<step, max_rank> steps;

  stride_walk(const VELTNDArrayDescriptor& descriptor, layout_kind kind, size_t dimensions) : rank(dimensions) {
    size_t packed = 1;
    for (size_t j = 0; j < rank; ++j) {
      const size_t from_end = rank - 1 - j, rotated = (j + 1) % rank;
      const size_t listed = kind == layout_kind::first_major ? from_end : kind == layout_kind::rotated ? rotated : j;
      const size_t size = descriptor.size[listed], given = descriptor.stride[j];
      steps[j] = {size, packed, given ? given : packed, kind == layout_kind::turned_matrix ? from_end : listed};
      packed = product(steps[j].stride, size);
    }
  }
  const step* begin() const { return steps.data(); }
  const step* end() const { return steps.data() + rank; }
};

constexpr uint32_t sparse_encodings[] = {0x1ACC1790, 0xEDA2A0FD, 0x348EA970, 0x20275BAA, 0x66DFF2E5,
                                         0x74E57760, 0x84B56FC1, 0xF28D7EEE, 0xDD778FBE, 0x9F7728B9,
                                         0x0B30D0C8, 0x788872FE, 0x83A3227E, 0xBEB79BBA, 0x25CDCF10};

// The size that sparse weights give themselves must be the one that their descriptor says.
uint64_t opaque_data_size(const VELTNDArrayDescriptor& descriptor) {
  uint32_t header[3] = {};
  const bool convolution = descriptor.layout == VELTDataLayoutConvolutionWeightsSparse;
  const size_t words = convolution ? 3 : 2;
  if (descriptor.data) std::memcpy(header, descriptor.data, words * sizeof(uint32_t));
  const bool known =
      convolution ? header[0] <= 8 : is_sparse_weights_encoding(header[0]);
  if (!descriptor.data || !known) return refuse<0>("VELT: Opaque data structure has incorrect information");
  const uint64_t size = header[words - 1];
  return size == descriptor.stride[0] ? size
                                      : refuse<0>("VELT: Opaque data structure doesn't match descriptor information");
}

size_t packed_weights_elements(const VELTNDArrayDescriptor& descriptor) {
  const size_t width = weights_pack_width(&descriptor), *size = descriptor.size;
  const size_t blocks = size[3] / width + (size[3] % width != 0);
  return product(product(size[0], width), product(product(size[1], size[2]), blocks));
}

// The elements between the first and the last one, both included.
size_t spanned_elements(const stride_walk& walk) {
  std::optional<size_t> span = 1;
  for (const auto& step : walk)
    span = step.packed == too_large ? std::nullopt : checked_add(span, checked_mul(step.size - 1, step.stride));
  return span.value_or(too_large);
}

// Elements that share bytes with others are cleared bit by bit.
void clear_bits(std::byte* base, size_t first, size_t count) {
  for (; count > 0 && (first % 8 != 0 || count < 8); ++first, --count) base[first / 8] &= ~(std::byte{1} << first % 8);
  if (count == 0) return;
  std::memset(base + first / 8, 0, count / 8);
  clear_bits(base, first + count / 8 * 8, count % 8);
}

}  // namespace

int validate_ndarray_descriptor(const VELTNDArrayDescriptor& descriptor, const size_t* other_sizes) {
  const layout_kind kind = kind_of(descriptor.layout);
  if (kind == layout_kind::opaque) return 0;
  if (kind == layout_kind::unknown || kind == layout_kind::rotated) return refuse("VELT: layout not supported");
  const size_t rank = descriptor_rank(descriptor.layout);
  for (size_t i = 0; i < rank; ++i)
    if (descriptor.size[i] == 0 && !(other_sizes && other_sizes[i]))
      return refuse_with_errno("VELT: active dimension must be greater than 0");
  const stride_walk walk(descriptor, kind, rank);
  for (size_t i = 1; i < rank; ++i) {
    if (walk.steps[i].stride >= walk.steps[i].packed) continue;
    return refuse_with_errno<1>(
        "VELT: dimension %zu stride %zu is lower then previous dimension actual size %zu * %zu (size*stride)", i,
        walk.steps[i].stride, walk.steps[i - 1].size, walk.steps[i - 1].stride);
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
  const bool first_major = kind_of(descriptor.layout) == layout_kind::first_major;
  const stride_walk walk(descriptor, first_major ? layout_kind::first_major : layout_kind::last_major,
                         first_major ? descriptor_rank(descriptor.layout) : max_rank);
  for (size_t j = 0; j < max_rank; ++j) descriptor.stride[j] = j < walk.rank ? walk.steps[j].stride : 0;
}

VELTNDArrayDescriptor ndarray_with_strides(VELTNDArrayDescriptor d) {
  ndarray_fill_default_strides(d);
  return d;
}

size_t ndarray_packed_count(const VELTNDArrayDescriptor& d) {
  const size_t rank = listed_rank(d.layout);
  size_t n = 1;
  for (size_t k = 0; k < rank; n *= d.size[k++])
    if (d.stride[k] != n) return 0;
  const bool first_major = kind_of(d.layout) == layout_kind::first_major;
  return first_major && spanned_elements({d, layout_kind::first_major, rank}) != n ? 0 : n;
}

static bool hold_as_many(const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b) {
  const size_t n = ndarray_packed_count(a);
  return n != 0 && n == ndarray_packed_count(b);
}

bool ndarray_sizes_match(const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b) {
  return a.layout == b.layout ? std::equal(a.size, a.size + listed_rank(a.layout), b.size) : hold_as_many(a, b);
}

bool ndarray_shapes_compatible(const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b) {
  if (a.layout != b.layout) return hold_as_many(a, b);
  return ndarray_sizes_match(a, b) && std::equal(a.stride, a.stride + listed_rank(a.layout), b.stride);
}

uint64_t ndarray_data_size(const VELTNDArrayDescriptor& descriptor) {
  const layout_kind kind = kind_of(descriptor.layout);
  if (kind == layout_kind::opaque) return opaque_data_size(descriptor);
  if (descriptor.size[0] == 0) return 0;
  const size_t rank = listed_rank(descriptor.layout);
  if (std::count(descriptor.size, descriptor.size + rank, size_t{0}) > 0)
    return refuse<0>(
        "VELTGraphGetDataSize: Attempted to access axis of size 0. Either a dynamic size (?) has not "
        "been set or received an invalid tensor descriptor.");
  size_t elements;
  switch (kind) {
    case layout_kind::vector: elements = descriptor.size[0]; break;
    case layout_kind::last_major:
    case layout_kind::first_major:
    case layout_kind::turned_matrix:
    case layout_kind::weights: elements = spanned_elements(stride_walk(descriptor, kind, rank)); break;
    case layout_kind::packed_weights: elements = packed_weights_elements(descriptor); break;
    default:
      return refuse_with_errno<0>(
          "VELTGraphGetDataSize: Data size computation for the provided layout is not available.");
  }
  return elements == too_large ? too_large : packed_bytes(descriptor.data_type, elements).value_or(too_large);
}

int64_t tensor_allocation_size(const VELTTensor& tensor) {
  if (tensor.rank > max_rank) return -1;
  bool empty = false;
  std::optional<int64_t> elements = 1;
  for (size_t i = tensor.rank; i-- > 0;) {
    if (tensor.size[i] < 0)
      return refuse(
          "VELTGraphGetDataSize: Attempted to access axis of size < 0. Either a dynamic size (?) has not "
          "been set or received an invalid tensor descriptor.");
    if (tensor.size[i] == 0) empty = true;
    if (empty || !elements) continue;
    const auto extent = checked_mul(tensor.size[i] - 1, tensor.stride[i]);
    elements = extent && *extent >= 0 ? checked_add(*elements, *extent) : std::nullopt;
  }
  if (empty) return 0;
  const auto bytes = elements ? packed_bytes(tensor.data_type, static_cast<size_t>(*elements)) : std::nullopt;
  return bytes && *bytes <= size_t{INT64_MAX} ? static_cast<int64_t>(*bytes) : -1;
}

int ndarray_to_canonical(const VELTNDArrayDescriptor& descriptor, view& result) {
  const layout_kind kind = kind_of(descriptor.layout);
  if (kind == layout_kind::unknown || kind == layout_kind::opaque)
    return refuse_with_errno<1>("Unsupported layout: %d\n", static_cast<int>(descriptor.layout));
  result = {};
  result.flags = descriptor.flags;
  result.rank = descriptor_rank(descriptor.layout);
  result.data = descriptor.data;
  result.data_type = descriptor.data_type;
  result.table_data = descriptor.table_data;
  result.table_data_type = descriptor.table_data_type;
  result.data_scale = descriptor.data_scale == 0 ? 1 : descriptor.data_scale;
  result.data_bias = descriptor.data_bias;
  const stride_walk walk(descriptor, kind, result.rank);
  for (const auto& step : walk) {
    result.size[step.dimension] = step.size;
    result.stride[step.dimension] = static_cast<ptrdiff_t>(step.stride);
  }
  if (kind == layout_kind::packed_weights) std::copy_n(descriptor.stride, max_rank, result.stride);
  // Nobody has memory for more. A negative count, which a caller has passed on, is one of those.
  constexpr size_t most_elements = PTRDIFF_MAX / sizeof(uint64_t);
  return checked_element_count(result).value_or(too_large) <= most_elements
             ? 0
             : refuse_with_errno<1>("VELT: a descriptor's sizes are too large");
}

int ndarray_to_last_major(const VELTNDArrayDescriptor& descriptor, view& result) {
  const layout_kind kind = kind_of(descriptor.layout);
  if (is_weights(kind)) return refuse_with_errno<1>("Unsupported layout: %d\n", static_cast<int>(descriptor.layout));
  if (const int status = ndarray_to_canonical(descriptor, result); status != 0) return status;
  if (kind == layout_kind::first_major || kind == layout_kind::turned_matrix) {
    std::reverse(result.size, result.size + result.rank);
    std::reverse(result.stride, result.stride + result.rank);
  }
  return 0;
}

loop_nest<1> canonical_split_contiguous(const view& tensor) {
  loop_nest<1> nest;
  for (size_t k = 0; k < tensor.rank; ++k) nest.add(tensor.size[k], {tensor.stride[k]});
  merge_into_run(nest);
  return nest;
}

void canonical_zero_fill(const view& tensor, void* base) {
  const loop_nest<1> nest = canonical_split_contiguous(tensor);
  const size_t bits = element_bits(tensor.data_type);
  for_each_run(nest, all_runs(nest), [&](const auto& offset, size_t run) {
    if (bits % 8 == 0)
      std::memset(static_cast<std::byte*>(base) + offset[0] * static_cast<ptrdiff_t>(bits / 8), 0, run * (bits / 8));
    else clear_bits(static_cast<std::byte*>(base), static_cast<size_t>(offset[0]) * bits, run * bits);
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

void argsort_ascending_small(size_t count, size_t* order, const uint64_t* values) {
  for (size_t i = 0; i < count; ++i) {
    size_t place = i;
    for (; place > 0 && values[i] < values[order[place - 1]]; --place) order[place] = order[place - 1];
    order[place] = i;
  }
}

uint32_t swap_matrix_axis_bits(VELTDataLayout layout, uint32_t mask) {
  if (layout != VELTDataLayoutRowMajorMatrix) return mask;
  return (mask & ~3u) | (mask & 1) << 1 | (mask >> 1 & 1);
}

}  // namespace velt
