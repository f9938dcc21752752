#include "kernels/convolution/bands.h"

#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/ways.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {

constexpr size_t channels_at_once = 64;          // whose rows are staged: they stay in the first cache

void bands::for_each(size_t terms, const std::function<void(const band&)>& compute) const {
  const size_t images = ceil_div(of_.images, plan_.images), parts = plan_.parts;
  const auto height = static_cast<size_t>(of_.rows.out), width = static_cast<size_t>(of_.columns.out);
  const size_t rows = ceil_div(height, plan_.rows), columns = ceil_div(width, plan_.columns);
  const size_t bands = images * rows * columns * of_.groups, products = plan_.positions() * terms * of_.outputs,
               limit = bands * products < 2 * least_products ? 1 : available_threads(thread_count_for(of_.threads));
  parallel_apply(bands * parts, limit, [&](size_t i, size_t) {
    const auto take = [&](size_t count) { return std::exchange(i, i / count) % count; };
    const auto piece = [](size_t at, size_t size, size_t all) {
      return range{at * size, std::min(all, (at + 1) * size)};
    };
    band b;
    const size_t part = take(parts);
    const size_t unit = plan_.cuts_panels ? 1 : panel_width;
    const range units = even_chunk(ceil_div(of_.outputs, unit), part, parts);
    b.channels = {units.begin * unit, std::min(of_.outputs, units.end * unit)};
    b.panels = {b.channels.begin / panel_width, ceil_div(b.channels.end, panel_width)};
    b.columns = piece(take(columns), plan_.columns, width);
    b.rows = piece(take(rows), plan_.rows, height);
    b.group = take(of_.groups);
    b.images = piece(i, plan_.images, of_.images);
    compute(b);
  });
}

// The input of an image's part of the band, channels last.
void bands::stage(const band& b, size_t image, size_t strip_rows, size_t strip_columns, float* strip) const {
  const auto [y, rows] = see_input(staged(of_.rows, b.rows.begin), b.rows.begin, strip_rows, of_.row_gap);
  const auto [x, columns] =
      see_input(staged(of_.columns, b.columns.begin), b.columns.begin, strip_columns, of_.column_gap);
  const size_t line = strip_columns * plan_.pitch;
  for (size_t r = 0; r < strip_rows; ++r, strip += line) {
    if (r < rows.begin || r >= rows.end || columns.begin == columns.end) {
      std::fill_n(strip, line, 0.0f);
      continue;
    }
    std::fill_n(strip, columns.begin * plan_.pitch, 0.0f);
    std::fill(strip + columns.end * plan_.pitch, strip + line, 0.0f);
    stage_row(image, b.group * of_.inputs, y + r - rows.begin, x, columns.end - columns.begin,
              strip + columns.begin * plan_.pitch);
  }
}

// Of volumes, the first slice that windows see, of all channels, then the next one.
void bands::stage_row(size_t image, size_t channel, size_t y, size_t x, size_t n, float* to) const {
  const auto slices = static_cast<size_t>(of_.slices.window), channels = of_.inputs / slices;
  for (size_t slice = 0; slice < slices; ++slice, to += channels) {
    const auto at = [&](size_t c, size_t i) { return input_at(of_, image, channel + c * slices + slice, y, x + i); };
    if (!at(0, 0))
      for (size_t i = 0; i < n; ++i) std::fill_n(to + i * plan_.pitch, channels, 0.0f);
    else if (of_.input.column == 1)
      for (size_t c = 0; c < channels; c += channels_at_once)
        widen_.tile(n, std::min(channels_at_once, channels - c), at(c, 0), static_cast<size_t>(of_.input.channel),
                    to + c, plan_.pitch);
    else
      for (size_t i = 0; i < n; ++i)
        for (size_t c = 0; c < channels; ++c) widen_.run(1, at(c, i), to + i * plan_.pitch + c);
  }
}

void bands::finish(const band& b, size_t panel, float* sums, float* lines) const {
  if (of_.output.column == 1 && of_.output.channel >= 0) return write_sums(b, panel, sums);
  const size_t channels = std::min(panel_width, of_.outputs - panel * panel_width), positions = b.positions();
  transpose_2d(sizeof(float), channels, positions, sums, panel_width, lines, positions);
  write_lines(b, panel, lines, positions);
}

// Rows that follow each other are one.
static size_t rows_together(const convolution& of, const band& b) {
  return of.output.row == static_cast<ptrdiff_t>(b.width()) && of.output.column == 1 ? b.height() : 1;
}

// Straight to their places.
void bands::write_sums(const band& b, size_t panel, float* sums) const {
  const size_t first = b.group * of_.outputs + panel * panel_width,
               channels = std::min(panel_width, of_.outputs - panel * panel_width),
               plane = static_cast<size_t>(of_.output.channel), rows = rows_together(of_, b), length = rows * b.width();
  const result_bounds bounds = bounds_of(of_.activation);
  alignas(64) float bias[panel_width] = {};
  for (size_t c = 0; c < channels; ++c) {
    bias[c] = last_value(of_, first + c);
    if (!bounds.is_rectified && bias[c] == 0) bias[c] = -0.0f;
  }
  constexpr size_t together = 128;                       // positions, so few that they stay in the first cache
  for (size_t i = 0; i < b.positions(); i += together) {
    float* const some = sums + i * panel_width;
    const size_t n = std::min(together, b.positions() - i);
    for_this_processor(convolution_table).finish_sums({some, n, bias, bounds.is_rectified, bounds.most});
    if (!bounds.are_known)
      apply_bias_and_activation(VELTDataTypeFloat32, some, some, of_.activation, n * panel_width, -0.0f);
  }
  const size_t size = narrow_.destination_size();
  if (!narrow_.moves_bytes())
    convert_elements(b.positions() * panel_width, VELTDataTypeFloat32, sums, of_.output.type, sums);
  const auto* from = reinterpret_cast<const std::byte*>(sums);
  for (size_t i = b.images.begin; i < b.images.end; ++i)
    for (size_t y = b.rows.begin; y < b.rows.end; y += rows, from += length * panel_width * size) {
      auto* const to = static_cast<std::byte*>(output_at(of_, i, first, y, b.columns.begin));
      for (size_t x = 0; x < length; x += together)
        transpose_2d(size, channels, std::min(together, length - x), from + x * panel_width * size, panel_width,
                     to + x * size, plane);
      finish_results(of_, first, to, length, channels);
    }
}

void bands::write_lines(const band& b, size_t panel, float* lines, size_t pitch, bool are_finished) const {
  const size_t first = panel * panel_width, channels = std::min(panel_width, of_.outputs - first);
  const size_t rows = rows_together(of_, b), length = rows * b.width();
  for (size_t c = 0; c < channels; ++c) {
    const size_t channel = b.group * of_.outputs + first + c;
    const float bias = last_value(of_, channel);
    float* line = lines + c * pitch;
    // Long runs of floats go straight to their place, if the function writes any.
    const VELTActivationFunction function = of_.activation.function;
    const bool is_direct =
        !are_finished && of_.output.type == VELTDataTypeFloat32 && of_.output.column == 1 && length >= 32 &&
        (is_graph_activation(function) || (function == VELTActivationFunctionIdentity && bias != 0));
    if (!is_direct && !are_finished)
      apply_bias_and_activation(VELTDataTypeFloat32, line, line, of_.activation, b.positions(), bias);
    for (size_t i = b.images.begin; i < b.images.end; ++i)
      for (size_t y = b.rows.begin; y < b.rows.end; y += rows, line += length) {
        void* const to = output_at(of_, i, channel, y, b.columns.begin);
        if (is_direct) apply_bias_and_activation(VELTDataTypeFloat32, to, line, of_.activation, length, bias);
        else of_.output.write_row(narrow_, line, length, to);
      }
  }
  const size_t channel = b.group * of_.outputs + first;
  for (size_t i = b.images.begin; i < b.images.end; ++i)
    for (size_t y = b.rows.begin; y < b.rows.end; y += rows)
      finish_results(of_, channel, output_at(of_, i, channel, y, b.columns.begin), length, channels);
}

}  // namespace velt
