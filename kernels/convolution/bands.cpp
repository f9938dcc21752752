/*
 * Divides the output of a convolution into bands that run as parallel tasks, and supplies the
 * steps on either side of the summing itself, which is left to the callback. For a band, input
 * first goes through stage_input, which lays it out as fp32 with zeros for padding. The sums then
 * go panel by panel to one of the two finish functions, chosen by whether positions or channels
 * come first in them. Both write to the output in place, so a panel's sums must be complete before
 * they are passed on. Working memory comes from the caller, while the plan and the convolution are
 * only read.
 */
#include "kernels/convolution/bands.h"

#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/term_kernels.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {

constexpr size_t staged_channels = 64;           // transposed at a time, so that their rows stay in L1

void band_convolution::parallel_bands(size_t macs, const std::function<void(const band&)>& compute) const {
  const size_t images = ceil_div(conv_.images, plan_.images), splits = plan_.channel_splits;
  const auto height = static_cast<size_t>(conv_.rows.out), width = static_cast<size_t>(conv_.columns.out);
  const size_t rows = ceil_div(height, plan_.rows), columns = ceil_div(width, plan_.columns);
  // Bands at the edges count as full ones here, so the work is an upper estimate. Below 2 * 2^19 =
  // 1048576 multiply-accumulates, everything runs on one thread.
  const size_t band_count = images * rows * columns * conv_.groups,
               band_macs = plan_.positions() * macs * conv_.outputs,
               threads =
                   band_count * band_macs < 2 * min_task_macs ? 1 : available_threads(thread_count_for(conv_.threads));
  parallel_apply(band_count * splits, threads, [&](size_t i, size_t) {
    // Takes the task index apart like a number with mixed digits, lowest digit first, so the calls
    // below must keep their order. With 2 splits and 3 columns, task 7 gives split 1 and leaves 3,
    // which gives column chunk 0 and leaves 1 for the rows.
    const auto next_index = [&](size_t size) { return std::exchange(i, i / size) % size; };
    const auto chunk_range = [](size_t index, size_t size, size_t total) {
      return range{index * size, std::min(total, (index + 1) * size)};
    };
    band b;
    const size_t split = next_index(splits);
    // Tasks get whole panels unless the plan lets them split one. With 80 outputs there are 3
    // units of 32, and the last covers channels 64 to 80, cut off by the minimum below.
    const size_t unit = plan_.splits_panels ? 1 : panel_width;
    const range units = even_chunk(ceil_div(conv_.outputs, unit), split, splits);
    b.channels = {units.begin * unit, std::min(conv_.outputs, units.end * unit)};
    // Rounds outwards to whole panels. If panels are split, channels 40 to 80 give panels 1 and 2,
    // and panel 1 also belongs to the task before. The finish functions ignore b.channels and
    // store whole panels.
    b.panels = {b.channels.begin / panel_width, ceil_div(b.channels.end, panel_width)};
    b.columns = chunk_range(next_index(columns), plan_.columns, width);
    b.rows = chunk_range(next_index(rows), plan_.rows, height);
    b.group = next_index(conv_.groups);
    b.images = chunk_range(i, plan_.images, conv_.images);
    compute(b);
  });
}

void band_convolution::stage_input(const band& b, size_t image, size_t strip_rows, size_t strip_columns,
                                   float* strip) const {
  // y is the input row for strip row rows.begin, and strip rows outside the range are padding. If
  // the range begins at 1, strip row 0 is zeroed and strip row 1 reads input row y.
  const auto [y, rows] =
      input_range(staged_axis(conv_.rows, b.rows.begin), b.rows.begin, strip_rows, conv_.input_row_dilation);
  const auto [x, columns] = input_range(staged_axis(conv_.columns, b.columns.begin), b.columns.begin, strip_columns,
                                        conv_.input_column_dilation);
  const size_t row_floats = strip_columns * plan_.position_stride;
  for (size_t r = 0; r < strip_rows; ++r, strip += row_floats) {
    if (r < rows.begin || r >= rows.end || columns.begin == columns.end) {
      std::fill_n(strip, row_floats, 0.0f);
      continue;
    }
    // Only the padding left and right of the input is zeroed, as stage_row fills the columns
    // between.
    std::fill_n(strip, columns.begin * plan_.position_stride, 0.0f);
    std::fill(strip + columns.end * plan_.position_stride, strip + row_floats, 0.0f);
    stage_row(image, b.group * conv_.inputs, y + r - rows.begin, x, columns.end - columns.begin,
              strip + columns.begin * plan_.position_stride);
  }
}

// For a volume, stores all channels of the first slice under the windows, then those of the next slice.
void band_convolution::stage_row(size_t image, size_t channel, size_t y, size_t x, size_t n, float* out) const {
  // The inputs of a volume interleave slices within each channel. With 12 inputs and a window of 3
  // slices there are 4 channels: channel 2 of slice 1 is read from input 2 * 3 + 1 = 7 and stored
  // at 1 * 4 + 2 = 6.
  const auto slices = static_cast<size_t>(conv_.slices.window), channels = conv_.inputs / slices;
  for (size_t slice = 0; slice < slices; ++slice, out += channels) {
    const auto element = [&](size_t c, size_t i) {
      return input_ptr(conv_, image, channel + c * slices + slice, y, x + i);
    };
    // A null pointer means that the slice has no input to read, so its channels become zeros at
    // every position.
    if (!element(0, 0))
      for (size_t i = 0; i < n; ++i) std::fill_n(out + i * plan_.position_stride, channels, 0.0f);
    else if (conv_.input.column_stride == 1)
      for (size_t c = 0; c < channels; c += staged_channels)
        to_fp32_.convert_transposed(n, std::min(staged_channels, channels - c), element(c, 0),
                                    static_cast<size_t>(conv_.input.channel_stride), out + c, plan_.position_stride);
    else
      for (size_t i = 0; i < n; ++i)
        for (size_t c = 0; c < channels; ++c) to_fp32_.convert(1, element(c, i), out + i * plan_.position_stride + c);
  }
}

void band_convolution::finish_position_major(const band& b, size_t panel, float* sums, float* buffer) const {
  // The direct path needs adjacent columns, and a channel stride that is not negative because it
  // is cast to size_t. Other layouts are transposed into the buffer first, where channels are
  // `positions` floats apart.
  if (conv_.output.column_stride == 1 && conv_.output.channel_stride >= 0) return store_transposed(b, panel, sums);
  const size_t channels = std::min(panel_width, conv_.outputs - panel * panel_width), positions = b.positions();
  transpose_2d(sizeof(float), channels, positions, sums, panel_width, buffer, positions);
  finish_channel_major(b, panel, buffer, positions);
}

// Returns how many rows of the band are contiguous in the output, and can be stored as one.
static size_t contiguous_rows(const convolution& conv, const band& b) {
  // If the next row starts right where the band's row ends, 4 rows of 20 columns are handled as
  // one of 80.
  return conv.output.row_stride == static_cast<ptrdiff_t>(b.width()) && conv.output.column_stride == 1 ? b.height() : 1;
}

// Transposes the sums directly into the output.
void band_convolution::store_transposed(const band& b, size_t panel, float* sums) const {
  const size_t first_channel = b.group * conv_.outputs + panel * panel_width,
               channels = std::min(panel_width, conv_.outputs - panel * panel_width),
               channel_stride = static_cast<size_t>(conv_.output.channel_stride), rows = contiguous_rows(conv_, b),
               length = rows * b.width();
  const kernel_activation activation = kernel_activation_of(conv_.activation);
  alignas(64) float bias[panel_width] = {};
  for (size_t c = 0; c < channels; ++c) {
    bias[c] = final_bias(conv_, first_channel + c);
    // Adding +0 would turn a sum of -0 into +0, whereas adding -0 leaves every value as it is.
    if (!activation.is_clamped && bias[c] == 0) bias[c] = -0.0f;
  }
  // 128 positions of 32 floats take 16 KB.
  constexpr size_t chunk = 128;                          // positions: their sums stay in L1
  for (size_t i = 0; i < b.positions(); i += chunk) {
    float* const chunk_sums = sums + i * panel_width;
    const size_t n = std::min(chunk, b.positions() - i);
    for_this_processor(convolution_table)
        .apply_epilogue({chunk_sums, n, bias, activation.is_clamped, activation.max_value});
    // The epilogue has already added the bias, so -0 is passed to add nothing. Unused lanes of a
    // partial panel are computed too, but not stored.
    if (!activation.is_supported)
      apply_bias_and_activation(VELTDataTypeFloat32, chunk_sums, chunk_sums, conv_.activation, n * panel_width, -0.0f);
  }
  const size_t element_size = from_fp32_.destination_size();
  // Converts in place, so narrower results are packed at the front of the sums. That is why `in`
  // counts bytes: a row of 20 columns in a 2-byte type advances it by 20 * 32 * 2 = 1280.
  if (!from_fp32_.is_plain_copy())
    convert_elements(b.positions() * panel_width, VELTDataTypeFloat32, sums, conv_.output.type, sums);
  const auto* in = reinterpret_cast<const std::byte*>(sums);
  for (size_t i = b.images.begin; i < b.images.end; ++i)
    for (size_t y = b.rows.begin; y < b.rows.end; y += rows, in += length * panel_width * element_size) {
      auto* const out = static_cast<std::byte*>(output_ptr(conv_, i, first_channel, y, b.columns.begin));
      for (size_t x = 0; x < length; x += chunk)
        transpose_2d(element_size, channels, std::min(chunk, length - x), in + x * panel_width * element_size,
                     panel_width, out + x * element_size, channel_stride);
      apply_normalization(conv_, first_channel, out, length, channels);
    }
}

void band_convolution::finish_channel_major(const band& b, size_t panel, float* sums, size_t channel_stride,
                                            bool has_epilogue) const {
  const size_t first_channel = panel * panel_width, channels = std::min(panel_width, conv_.outputs - first_channel);
  const size_t rows = contiguous_rows(conv_, b), length = rows * b.width();
  for (size_t c = 0; c < channels; ++c) {
    const size_t channel = b.group * conv_.outputs + first_channel + c;
    const float bias = final_bias(conv_, channel);
    float* values = sums + c * channel_stride;
    // Long fp32 rows are written to the output by the activation function, if it always writes its result.
    const VELTActivationFunction function = conv_.activation.function;
    // Identity with a zero bias has nothing to compute, so write_row has to copy the values. The
    // length includes merged rows: 4 contiguous rows of 10 columns count as 40 and qualify.
    const bool is_direct =
        !has_epilogue && conv_.output.type == VELTDataTypeFloat32 && conv_.output.column_stride == 1 && length >= 32 &&
        (is_graph_activation(function) || (function == VELTActivationFunctionIdentity && bias != 0));
    // Covers all rows and images of the channel at once, since their sums are contiguous.
    if (!is_direct && !has_epilogue)
      apply_bias_and_activation(VELTDataTypeFloat32, values, values, conv_.activation, b.positions(), bias);
    for (size_t i = b.images.begin; i < b.images.end; ++i)
      for (size_t y = b.rows.begin; y < b.rows.end; y += rows, values += length) {
        void* const out = output_ptr(conv_, i, channel, y, b.columns.begin);
        if (is_direct) apply_bias_and_activation(VELTDataTypeFloat32, out, values, conv_.activation, length, bias);
        else conv_.output.write_row(from_fp32_, values, length, out);
      }
  }
  // Normalization takes the panel's channels together, so it waits until the loop above has stored
  // them all.
  const size_t channel = b.group * conv_.outputs + first_channel;
  for (size_t i = b.images.begin; i < b.images.end; ++i)
    for (size_t y = b.rows.begin; y < b.rows.end; y += rows)
      apply_normalization(conv_, channel, output_ptr(conv_, i, channel, y, b.columns.begin), length, channels);
}

}  // namespace velt
