// Descriptors: what their layouts mean, whether they are sound, how many bytes they span, and the view of them that
// kernels' callers walk. Failures are logged; a descriptor is changed only where the name says so.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/view.h"

#include <velt/fully_connected.h>
#include <velt/graph.h>

namespace velt {

// 0 for a sound descriptor; -1 for an unknown layout or a size of 0, unless `other_sizes` (one per dimension, may be
// null) has the size instead; 1 for a stride that lets neighbours overlap.
int validate_ndarray_descriptor(const VELTNDArrayDescriptor& descriptor, const size_t* other_sizes = nullptr);

// The older description of a vector as a descriptor without data.
VELTNDArrayDescriptor vector_to_ndarray(const vector_descriptor& vector);

// Strides of 0 become those of packed data, and a scale of 0 becomes 1.
void ndarray_fill_default_strides(VELTNDArrayDescriptor& descriptor);

VELTNDArrayDescriptor ndarray_with_strides(VELTNDArrayDescriptor descriptor);

// The number of elements; 0 where the strides leave gaps or exchange dimensions. Strides of 0 count as they stand.
// The default strides of first-major tensors exchange them, unless the sizes are the same from either end.
size_t ndarray_packed_count(const VELTNDArrayDescriptor& descriptor);
// Equal layouts with equal sizes (and strides, for the first); or both packed, with as many elements.
bool ndarray_shapes_compatible(const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b);
bool ndarray_sizes_match(const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b);

// Bytes from the first element to the last; 0 when the descriptor has no size, all ones when it does not fit.
uint64_t ndarray_data_size(const VELTNDArrayDescriptor& descriptor);
// The same for a graph's tensor; -1 when a size is unknown, a stride negative, or the result does not fit.
int64_t tensor_allocation_size(const VELTTensor& tensor);

// The descriptor as a view: 0, or 1 for a layout that has none, and for sizes that no memory has.
int ndarray_to_canonical(const VELTNDArrayDescriptor& descriptor, view& result);

// The same with the fastest dimension first. 1 also for weights in packed or rotated order.
int ndarray_to_last_major(const VELTNDArrayDescriptor& descriptor, view& result);

// The view's contiguous runs. Dimensions outside of a run keep their order.
loop_nest<1> canonical_split_contiguous(const view& tensor);

// Clears every element of the view, counted from `base`.
void canonical_zero_fill(const view& tensor, void* base);

// `element_bytes` for callers that must not meet types below 8 bits.
size_t get_data_size(VELTDataType type);

// --- Weights in layouts of their own -----------------------------------------------------------------------

// Whether a block of sparse weights may begin with this word.
bool is_sparse_weights_encoding(uint32_t id);

// Packed convolution weights, by the output channels that lie side by side.
enum : VELTDataLayout { panels_of_32 = 0x40010, panels_of_64, panels_of_16 };
// How many these are; 0 for other layouts and for null.
size_t weights_pack_width(const VELTNDArrayDescriptor* descriptor);

// --- Axes --------------------------------------------------------------------------------------------------

// Writes the order of ascending values; equal ones keep theirs. For as many values as a tensor has dimensions.
void argsort_ascending_small(size_t count, size_t* order, const uint64_t* values);

// Axis masks name the dimensions of the view; a row-major matrix has them the other way round.
uint32_t swap_matrix_axis_bits(VELTDataLayout layout, uint32_t mask);

}  // namespace velt
