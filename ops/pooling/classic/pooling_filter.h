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
  // Returns the index of the first algorithm that `pooling_plan` may use. The first two algorithms add rows in another
  // order than columns, so they are skipped if a column is processed as a row.
  size_t first_algorithm() const { return is_transposed ? 2 : 0; }
  // Divides the sums of a row of windows by the number of elements in each window. If averages include the padding,
  // elements after the end of the padding aren't counted.
  void convert_sums_to_averages(float* sums, int64_t row) const;
};

inline pool_strides make_pool_strides(const VELTNDArrayDescriptor& image) {
  return {0, ptrdiff_t(image.stride[1]), ptrdiff_t(image.stride[0]), ptrdiff_t(image.stride[2])};
}

extern const filter_functions pooling_family;

// The index of each maximum: the offset of the element in its plane, as uint32 or uint64.
struct pool_indices {
  VELTDataType type = 0;
  void* data = nullptr;
  size_t stride = 0;

  bool has_known_type() const { return type == VELTDataTypeUInt32 || type == VELTDataTypeUInt64; }
  // Calls process_element(y, x, offset) for each element (y, x) in a plane of `indexed_image`. The element's index
  // refers to an element in a plane of `target_image`. `offset` is the offset of that element if rows are contiguous
  // and have a stride of `target_row_stride`. Skips elements whose index is outside of the plane.
  template <class F>
  void for_each_indexed_element(size_t batch_item, size_t channel, const VELTNDArrayDescriptor& indexed_image,
                                const VELTNDArrayDescriptor& target_image, size_t target_row_stride,
                                F&& process_element) const {
    const auto [width, height] = std::pair(target_image.size[0], target_image.size[1]);
    const bool is_packed = target_image.stride[0] == 1 && target_image.stride[1] == width && target_row_stride == width;
    const auto visit_indices = [&](const auto* indices) {
      const auto* index_row = indices + batch_item * stride + channel * indexed_image.stride[2];
      for (size_t y = 0; y < indexed_image.size[1]; ++y, index_row += indexed_image.stride[1])
        for (size_t x = 0; x < indexed_image.size[0]; ++x) {
          const uint64_t index = index_row[x * indexed_image.stride[0]];
          if (is_packed) {
            if (index < width * height) process_element(y, x, index);
            continue;
          }
          const uint64_t target_row = index / target_image.stride[1], remainder = index % target_image.stride[1];
          if (target_row < height && remainder % target_image.stride[0] == 0 &&
              remainder / target_image.stride[0] < width)
            process_element(y, x, target_row * target_row_stride + remainder / target_image.stride[0]);
        }
    };
    if (type == VELTDataTypeUInt32) visit_indices(static_cast<const uint32_t*>(data));
    else visit_indices(static_cast<const uint64_t*>(data));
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

// Returns true if the batch strides of a call are at least as large as an image. Otherwise logs an error and returns
// false.
bool check_batch_strides(const pooling_filter& filter, const filter_call& call);

}  // namespace velt
