// The classic pooling layer: maxima with their places, averages and L2 norms of images in planes, and their gradients.
#pragma once

#include "foundation/filter.h"
#include "foundation/memory.h"
#include "ops/pooling/functions.h"

#include <optional>

namespace velt {

// Calls change nothing here, so one filter may run on many threads.
struct pooling_filter : filter_record {
  kept_filter_parameters parameters;
  pooling_layer_parameters layer;        // with strides, steps and dilations filled in
  const pooling_function* function;      // by which results are computed
  window_axis rows, columns;
  uint64_t padded_width, padded_height;  // of the input with all its padding
  bool is_turned;                        // by `as_line`
  float* bias;                           // one for each channel, or null

  size_t channels() const { return layer.o_desc.size[2]; }
  bool has_padding() const { return padded_width != layer.i_desc.size[0] || padded_height != layer.i_desc.size[1]; }
  // Averages of windows longer than 16 don't count the padding.
  bool is_wide() const { return columns.window > 16 || rows.window > 16; }
  // Of the ways that `pool_planes` has, the first ones add up a line in another order than a column.
  size_t first_way() const { return is_turned ? 2 : 0; }
  // Turns the sums of a line of windows into averages. Where these count padding, the last windows may reach behind it:
  // they divide by what they cover.
  void average_row(float* sums, int64_t row) const;
};

inline pool_strides strides_of(const VELTNDArrayDescriptor& image) {
  return {0, ptrdiff_t(image.stride[1]), ptrdiff_t(image.stride[0]), ptrdiff_t(image.stride[2])};
}

extern const filter_family pooling_family;

// The place of each maximum: of 32 or 64 bits, unsigned.
struct pool_places {
  VELTDataType type = 0;
  void* data = nullptr;
  size_t stride = 0;

  bool has_known_type() const { return type == VELTDataTypeUInt32 || type == VELTDataTypeUInt64; }
  // Calls f(y, x, offset) for the elements of one plane whose places lie inside of another one: `offset` leads there if
  // the other plane's rows are `line` elements apart and have no gaps.
  template <class F>
  void each(size_t item, size_t channel, const VELTNDArrayDescriptor& of, const VELTNDArrayDescriptor& other,
            size_t line, F&& f) const {
    const auto [width, height] = std::pair(other.size[0], other.size[1]);
    const bool is_packed = other.stride[0] == 1 && other.stride[1] == width && line == width;
    const auto each = [&](const auto* all) {
      const auto* row = all + item * stride + channel * of.stride[2];
      for (size_t y = 0; y < of.size[1]; ++y, row += of.stride[1])
        for (size_t x = 0; x < of.size[0]; ++x) {
          const uint64_t place = row[x * of.stride[0]];
          if (is_packed) {
            if (place < width * height) f(y, x, place);
            continue;
          }
          const uint64_t line_of = place / other.stride[1], rest = place % other.stride[1];
          if (line_of < height && rest % other.stride[0] == 0 && rest / other.stride[0] < width)
            f(y, x, line_of * line + rest / other.stride[0]);
        }
    };
    if (type == VELTDataTypeUInt32) each(static_cast<const uint32_t*>(data));
    else each(static_cast<const uint64_t*>(data));
  }
};

// Null, with a message, for a layer that is not sound, and silently where an arena only measures.
pooling_filter* pooling_filter_create(const pooling_layer_parameters* layer, const filter_parameters* parameters);
pooling_filter* pooling_layer_from_legacy(const image_stack_descriptor& in, const image_stack_descriptor& out,
                                          const legacy_pooling_parameters& layer, const filter_parameters* parameters);

// 0; -1, with a message and nothing written.
int pooling_filter_apply_batch(const pooling_filter& filter, const filter_call& call, const pool_places& places);
int pooling_filter_apply_backward_batch(const pooling_filter& filter, const filter_call& call,
                                        const filter_gradients& gradients, const pool_places& places,
                                        VELTNDArrayDescriptor* bias_delta);

// The layer that calls compute instead, if it has images of one column whose elements lie side by side: these are lines.
std::optional<pooling_filter> as_line(const pooling_filter& filter);
void turn_column(VELTNDArrayDescriptor& image);

// Whether items of a batch lie so far from each other that their planes fit between them; false after a message.
bool check_batch_strides(const pooling_filter& filter, const filter_call& call);

}  // namespace velt
