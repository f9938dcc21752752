// The pooling layer of the C interface. It computes maxima (with their indices), averages and L2 norms of the windows
// of images, and gradients.
#pragma once

#include "foundation/filter.h"
#include "foundation/memory.h"
#include "ops/pooling/functions.h"

#include <optional>

namespace velt {

// A pooling layer. Calls don't modify this struct, so several threads can use it at the same time.
struct pooling_filter : filter_record {
  stored_filter_parameters parameters;
  pooling_layer_parameters layer;        // default strides, steps and dilations are filled in
  const pooling_function* function;      // entry of the table in functions.h
  window_axis y_axis, x_axis;
  uint64_t padded_width, padded_height;  // size of the input, including the padding on both sides
  bool is_transposed;                    // the image is a single column, which is processed as a row; set by
                                         // `transpose_single_column`
  float* bias;                           // one value for each channel, or null

  size_t channels() const { return layer.o_desc.size[2]; }
  bool has_padding() const { return padded_width != layer.i_desc.size[0] || padded_height != layer.i_desc.size[1]; }
  // Whether windows have more than 16 rows or columns. Their averages never include the padding.
  bool has_long_windows() const { return x_axis.window_size > 16 || y_axis.window_size > 16; }
  // Returns the index of the first algorithm in `pooling_plan::algorithms` that may be used. The first two, for whole
  // planes and small windows, add rows in another order than columns, so they are skipped if a column is processed as a
  // row.
  size_t first_algorithm() const { return is_transposed ? 2 : 0; }
  // Divides the sums of a row of windows by the number of elements in each window. If averages include the padding,
  // elements after the end of the padding aren't counted.
  void convert_sums_to_averages(float* sums, int64_t row) const;
};

inline pool_strides make_pool_strides(const VELTNDArrayDescriptor& image) {
  return {.row = ptrdiff_t(image.stride[1]), .column = ptrdiff_t(image.stride[0]),
          .image = ptrdiff_t(image.stride[2])};
}

extern const filter_functions pooling_family;

// Finds the elements of an image plane that indices refer to. An index is the offset of an element in a plane with the
// strides of `image`. The elements may be in a copy of the plane, whose rows are contiguous and have a stride of
// `row_stride`.
class indexed_plane {
 public:
  indexed_plane(const VELTNDArrayDescriptor& image, size_t row_stride)
      : width_(image.size[0]), height_(image.size[1]), index_column_stride_(image.stride[0]),
        index_row_stride_(image.stride[1]), row_stride_(row_stride),
        is_index_offset_(index_column_stride_ == 1 && index_row_stride_ == width_ && row_stride == width_) {}

  // Calls process_element(offset) with the offset of the element in the copy. Does nothing if the index is outside of
  // the plane.
  template <class F> void visit_element(uint64_t index, F&& process_element) const {
    if (is_index_offset_) {
      if (index < width_ * height_) process_element(index);
      return;
    }
    const uint64_t row = index / index_row_stride_, offset_in_row = index % index_row_stride_;
    const uint64_t column = offset_in_row / index_column_stride_;
    const bool is_between_columns = offset_in_row % index_column_stride_ != 0;
    if (row < height_ && column < width_ && !is_between_columns) process_element(row * row_stride_ + column);
  }

 private:
  const size_t width_, height_, index_column_stride_, index_row_stride_, row_stride_;
  const bool is_index_offset_;           // whether an index is also the offset in the copy
};

// The index of each maximum: the offset of the element in its plane, as uint32 or uint64.
struct pool_indices {
  VELTDataType type = 0;
  void* data = nullptr;
  size_t stride = 0;                     // distance between batch items

  bool has_known_type() const { return type == VELTDataTypeUInt32 || type == VELTDataTypeUInt64; }

  // Calls process_element(y, x, offset) for each element (y, x) in a plane of `image`. `offset` is the offset of the
  // element in `target` that the index of (y, x) refers to. Skips elements whose index is outside of the target.
  template <class F>
  void for_each_indexed_element(size_t batch_item, size_t channel, const VELTNDArrayDescriptor& image,
                                const indexed_plane& target, F&& process_element) const {
    const size_t plane_offset = batch_item * stride + channel * image.stride[2];
    if (type == VELTDataTypeUInt32)
      visit_plane(static_cast<const uint32_t*>(data) + plane_offset, image, target, process_element);
    else visit_plane(static_cast<const uint64_t*>(data) + plane_offset, image, target, process_element);
  }

 private:
  // `target` is a copy, which the compiler keeps in registers.
  template <class Index, class F>
  static void visit_plane(const Index* index_row, const VELTNDArrayDescriptor& image, const indexed_plane target,
                          F&& process_element) {
    for (size_t y = 0; y < image.size[1]; ++y, index_row += image.stride[1])
      for (size_t x = 0; x < image.size[0]; ++x)
        target.visit_element(index_row[x * image.stride[0]], [&](size_t offset) { process_element(y, x, offset); });
  }
};

// Creates a layer. Returns null and logs an error if the parameters are invalid or memory is exhausted. Also returns
// null if the caller only asks how much preallocated memory the layer needs.
pooling_filter* pooling_filter_create(const pooling_layer_parameters* layer, const filter_parameters* parameters);
pooling_filter* pooling_layer_from_legacy(const image_stack_descriptor& in, const image_stack_descriptor& out,
                                          const legacy_pooling_parameters& layer, const filter_parameters* parameters);

// pooling_filter_apply_batch computes the layer's output, and pooling_filter_apply_backward_batch its gradients. Both
// return 0 on success. Otherwise they log an error, write nothing, and return -1.
int pooling_filter_apply_batch(const pooling_filter& filter, const filter_call& call, const pool_indices& indices);
int pooling_filter_apply_backward_batch(const pooling_filter& filter, const filter_call& call,
                                        const filter_gradients& gradients, const pool_indices& indices,
                                        VELTNDArrayDescriptor* bias_delta);

// If the images are contiguous single columns, returns a copy of the layer that describes them as single rows, because
// rows are processed faster than columns. Otherwise returns nullopt.
std::optional<pooling_filter> transpose_single_column(const pooling_filter& filter);
void transpose_column_image(VELTNDArrayDescriptor& image);

// Returns for how many rows of outputs `find_argmax` should be called at once. Each call takes some time, but with too
// many rows, the offsets of the maxima wouldn't stay in the cache.
size_t count_rows_per_argmax_call(const pooling_filter& filter);

// Returns true if the batch strides of a call are at least as large as an image. Otherwise logs an error and returns
// false.
bool check_batch_strides(const pooling_filter& filter, const filter_call& call);

}  // namespace velt
