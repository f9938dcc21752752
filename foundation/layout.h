// Functions on tensor descriptors: they validate them, compute their sizes and strides, and convert them to the views
// on which kernels work. Failures are logged. A descriptor is changed only where the name of the function says so.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/view.h"

#include <velt/fully_connected.h>
#include <velt/graph.h>

namespace velt {

// Returns 0 for a valid descriptor, -1 for an unknown layout or a size of 0, and 1 for a stride with which elements
// overlap. `other_sizes` may be null, or has a size for each dimension: where that isn't 0, the descriptor's own size
// may be 0.
int validate_ndarray_descriptor(const VELTNDArrayDescriptor& descriptor, const size_t* other_sizes = nullptr);

// Converts the older description of a vector to a descriptor without data.
VELTNDArrayDescriptor vector_to_ndarray(const vector_descriptor& vector);

// Replaces strides of 0 by those of packed data, and a scale of 0 by 1.
void ndarray_fill_default_strides(VELTNDArrayDescriptor& descriptor);

VELTNDArrayDescriptor ndarray_with_strides(VELTNDArrayDescriptor descriptor);

// Returns the number of elements, or 0 if the tensor isn't packed or its strides exchange dimensions. Strides of 0 are
// taken literally. The default strides of first-major tensors exchange dimensions, unless the sizes are the same in
// reverse order.
size_t ndarray_packed_count(const VELTNDArrayDescriptor& descriptor);
// Whether the layouts are equal, and so are the sizes and strides; or the layouts differ, but both tensors are packed
// and have the same number of elements.
bool ndarray_shapes_compatible(const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b);
bool ndarray_sizes_match(const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b);

// Returns the number of bytes from the first element to the last, 0 if the descriptor has no size, or all ones after an
// overflow.
uint64_t ndarray_data_size(const VELTNDArrayDescriptor& descriptor);
// Returns the same size for a tensor of a graph, or -1 if a size is unknown, a stride is negative, or after an
// overflow.
int64_t tensor_allocation_size(const VELTTensor& tensor);

// Converts a descriptor to a view. Returns 0, or 1 if a view can't express the layout, or no memory has these sizes.
int ndarray_to_canonical(const VELTNDArrayDescriptor& descriptor, view& result);

// Converts a descriptor to a view whose first dimension is the contiguous one. Returns 1 also for weights in packed or
// rotated order.
int ndarray_to_last_major(const VELTNDArrayDescriptor& descriptor, view& result);

// Returns a loop nest over the contiguous runs of a view. Dimensions outside of the runs keep their order.
loop_nest<1> canonical_split_contiguous(const view& tensor);

// Sets every element of the view to 0. Offsets are counted from `base`, not from the view's own data.
void canonical_zero_fill(const view& tensor, void* base);

// Returns `element_bytes`, and logs an error for indexed types of 2 and 4 bits: callers can't handle types of less than
// 8 bits.
size_t get_data_size(VELTDataType type);

// --- Weights in layouts of their own -----------------------------------------------------------------------

// Whether the data of sparse weights may begin with this word.
bool is_sparse_weights_encoding(uint32_t id);

// Layouts of convolution weights that are packed in panels. The number is that of the output channels in a panel.
enum : VELTDataLayout { panels_of_32 = 0x40010, panels_of_64, panels_of_16 };
// Returns the number of output channels in a panel, or 0 for other layouts and for null.
size_t weights_pack_width(const VELTNDArrayDescriptor* descriptor);

// --- Axes --------------------------------------------------------------------------------------------------

// Writes the indices that sort the values in ascending order. Equal values keep their order. `count` is at most the
// rank of a tensor.
void argsort_ascending_small(size_t count, size_t* order, const uint64_t* values);

// Converts a mask of axes to the dimensions of the view: a row-major matrix has its two dimensions in reverse order
// there.
uint32_t swap_matrix_axis_bits(VELTDataLayout layout, uint32_t mask);

}  // namespace velt
