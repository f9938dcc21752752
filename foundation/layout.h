// Functions for tensor descriptors: they validate descriptors, compute sizes and default strides, and convert
// descriptors to views, on which kernels work. Errors are logged.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/view.h"

#include <velt/fully_connected.h>
#include <velt/graph.h>

namespace velt {

// Returns 0 for a valid descriptor, -1 for an unsupported layout or a size of 0, and 1 for a stride that makes elements
// overlap. A size may be 0 if `fallback_sizes` isn't null and has a nonzero size for the same dimension.
int validate_ndarray_descriptor(const VELTNDArrayDescriptor& descriptor, const size_t* fallback_sizes = nullptr);

// Converts a vector descriptor, which older functions of the C interface use, to a tensor descriptor without data.
VELTNDArrayDescriptor vector_to_ndarray(const vector_descriptor& vector);

// Replaces strides of 0 by the strides of a packed tensor, and data_scale = 0 by 1.
void ndarray_fill_default_strides(VELTNDArrayDescriptor& descriptor);

VELTNDArrayDescriptor ndarray_with_strides(VELTNDArrayDescriptor descriptor);

// Returns the number of elements if the tensor is packed with dimension 0 as the innermost one, otherwise 0. A stride
// of 0 isn't replaced by its default. In first-major tensors, the last dimension is the innermost one. With default
// strides, their result is 0, unless their sizes are the same in reverse order.
size_t element_count_if_packed(const VELTNDArrayDescriptor& descriptor);
// Whether two tensors have the same layout, sizes and strides. `ndarray_sizes_match` doesn't compare the strides.
// Tensors with different layouts are compatible if both are packed and have the same number of elements.
bool ndarray_shapes_compatible(const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b);
bool ndarray_sizes_match(const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b);

// Returns the number of bytes from the first element of a tensor to the end of the last one. Returns 0 if size[0] is 0
// or after an error, and the maximum of uint64_t after an overflow.
uint64_t ndarray_data_size(const VELTNDArrayDescriptor& descriptor);
// Returns the same for the first `length` elements of a strided vector. `ndarray_data_size` ignores this stride.
uint64_t strided_vector_size(const VELTNDArrayDescriptor& vector, size_t length);
// Whether a size in bytes fits in the address space of x86-64. A negative stride, which descriptors store as a huge
// positive one, leads to a larger size. Up to 128 such sizes can be added, or aligned, without an overflow.
constexpr bool is_addressable_size(uint64_t bytes) { return bytes <= uint64_t{1} << 56; }
// Returns the number of bytes from the first element of a graph's tensor to the end of the last one. Returns -1 if a
// size is unknown, a stride is negative, or the result overflows.
int64_t tensor_allocation_size(const VELTTensor& tensor);

// Converts a descriptor to a view. Returns 0 on success, and 1 if the layout can't be converted or the tensor has more
// elements than memory can hold.
int ndarray_to_canonical(const VELTNDArrayDescriptor& descriptor, view& result);

// Converts a descriptor to a view whose first dimension is the innermost one. (For VELTDataLayoutHeadsInterleaved3D,
// the view is that of `ndarray_to_canonical`.) Returns 0 on success. Returns 1 if `ndarray_to_canonical` does, and for
// convolution weights in other layouts than VELTDataLayoutConvolutionWeightsOIHW.
int ndarray_to_last_major(const VELTNDArrayDescriptor& descriptor, view& result);

// Returns a loop nest over the runs of contiguous elements in a view. The remaining dimensions keep their order.
loop_nest<1> canonical_split_contiguous(const view& tensor);

// Sets all elements of the view to 0. Uses `base` instead of the view's data pointer.
void canonical_zero_fill(const view& tensor, void* base);

// Returns the size of an element in bytes. Logs a message for palette indices of 2 and 4 bits, whose size isn't a
// number of bytes.
size_t get_data_size(VELTDataType type);

// --- Weights in layouts of their own -----------------------------------------------------------------------

// Whether `id`, the first word of sparse weights, denotes a known encoding.
bool is_sparse_weights_encoding(uint32_t id);

// Layouts of convolution weights that are packed in panels. The name tells the number of output channels per panel.
enum : VELTDataLayout { panels_of_32 = 0x40010, panels_of_64, panels_of_16 };
// Returns the number of output channels per panel of packed convolution weights. Returns 0 if the descriptor is null or
// its layout has no panels.
size_t weights_pack_width(const VELTNDArrayDescriptor* descriptor);

// --- Axes --------------------------------------------------------------------------------------------------

// Writes the indices that sort the values in ascending order to `sorted_indices`. The sort is stable. It takes
// quadratic time, so `count` should be at most the rank of a tensor.
void argsort_ascending_small(size_t count, size_t* sorted_indices, const uint64_t* values);

// Converts a bit mask of a descriptor's dimensions to a bit mask of its view's dimensions. They only differ for a
// row-major matrix, whose two dimensions are exchanged in the view.
uint32_t swap_matrix_axis_bits(VELTDataLayout layout, uint32_t mask);

}  // namespace velt
