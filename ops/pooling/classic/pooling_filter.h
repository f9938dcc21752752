// The classic pooling layer: maxima with their indices, averages and L2 norms of the planes of images, and their
// gradients.
#pragma once

#include "foundation/filter.h"
#include "foundation/memory.h"
#include "ops/pooling/functions.h"

#include <optional>

namespace velt {

// Calls don't change the layer, so several threads may use it at the same time.
struct pooling_filter : filter_record {
  kept_filter_parameters parameters;
  pooling_layer_parameters layer;        // with defaults replaced: strides, steps and dilations
  const pooling_function* function;      // the table row of the function that is computed
  window_axis rows, columns;
  uint64_t padded_width, padded_height;  // of the input with all its padding
  bool is_transposed;                    // set by `transpose_single_column`
  float* bias;                           // one value per channel, or null

  size_t channels() const { return layer.o_desc.size[2]; }
  bool has_padding() const { return padded_width != layer.i_desc.size[0] || padded_height != layer.i_desc.size[1]; }
  // Averages of windows longer than 16 elements don't include the padding.
  bool has_long_windows() const { return columns.window > 16 || rows.window > 16; }
  // The first two algorithms of `pooling_plan` add the elements of a row in another order than those of a column, so
  // they are skipped for a transposed column.
  size_t first_algorithm() const { return is_transposed ? 2 : 0; }
  // Divides the sums of a row of windows. If averages include the padding, windows that end after it are divided by the
  // number of elements up to its end.
  void convert_sums_to_averages(float* sums, int64_t row) const;
};

inline pool_strides make_pool_strides(const VELTNDArrayDescriptor& image) {
  return {0, ptrdiff_t(image.stride[1]), ptrdiff_t(image.stride[0]), ptrdiff_t(image.stride[2])};
}

extern const filter_family pooling_family;

// The index of each maximum in its plane: the offset of the element, as uint32 or uint64.
struct pool_indices {
  VELTDataType type = 0;
  void* data = nullptr;
  size_t stride = 0;

  bool has_known_type() const { return type == VELTDataTypeUInt32 || type == VELTDataTypeUInt64; }
  // Calls f(y, x, offset) for each element (y, x) of a plane of `indexed`, except those whose index is outside of a
  // plane of `target`. `offset` is the position that the index refers to, in a plane whose rows are contiguous and
  // `target_row_stride` elements apart.
  template <class F>
  void for_each_target(size_t batch_item, size_t channel, const VELTNDArrayDescriptor& indexed,
                       const VELTNDArrayDescriptor& target, size_t target_row_stride, F&& f) const {
    const auto [width, height] = std::pair(target.size[0], target.size[1]);
    const bool is_packed = target.stride[0] == 1 && target.stride[1] == width && target_row_stride == width;
    const auto visit_indices = [&](const auto* indices) {
      const auto* index_row = indices + batch_item * stride + channel * indexed.stride[2];
      for (size_t y = 0; y < indexed.size[1]; ++y, index_row += indexed.stride[1])
        for (size_t x = 0; x < indexed.size[0]; ++x) {
          const uint64_t index = index_row[x * indexed.stride[0]];
          if (is_packed) {
            if (index < width * height) f(y, x, index);
            continue;
          }
          const uint64_t target_row = index / target.stride[1], remainder = index % target.stride[1];
          if (target_row < height && remainder % target.stride[0] == 0 && remainder / target.stride[0] < width)
            f(y, x, target_row * target_row_stride + remainder / target.stride[0]);
        }
    };
    if (type == VELTDataTypeUInt32) visit_indices(static_cast<const uint32_t*>(data));
    else visit_indices(static_cast<const uint64_t*>(data));
  }
};

// Returns null after a message if the parameters are invalid or memory is exhausted. Also returns null, without a
// message, if an arena only measures the size.
pooling_filter* pooling_filter_create(const pooling_layer_parameters* layer, const filter_parameters* parameters);
pooling_filter* pooling_layer_from_legacy(const image_stack_descriptor& in, const image_stack_descriptor& out,
                                          const legacy_pooling_parameters& layer, const filter_parameters* parameters);

// Return 0, or -1 after a message. Errors are found before anything is written.
int pooling_filter_apply_batch(const pooling_filter& filter, const filter_call& call, const pool_indices& indices);
int pooling_filter_apply_backward_batch(const pooling_filter& filter, const filter_call& call,
                                        const filter_gradients& gradients, const pool_indices& indices,
                                        VELTNDArrayDescriptor* bias_delta);

// If input and output are contiguous images of a single column, returns the layer for these images as single rows,
// which is faster. Otherwise returns nullopt.
std::optional<pooling_filter> transpose_single_column(const pooling_filter& filter);
void transpose_column_image(VELTNDArrayDescriptor& image);

// Whether the batch strides are at least the size of an image. Logs an error if not.
bool check_batch_strides(const pooling_filter& filter, const filter_call& call);

}  // namespace velt
