#include "kernels/convolution/weights.h"

#include "foundation/thread_scratch.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/term_kernels.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {
namespace {

// Whether a channel's weights lie in one run.
bool has_dense_channels(const view& w) {
  ptrdiff_t packed = 1;
  for (size_t k = 4; k-- > 1; packed *= static_cast<ptrdiff_t>(w.size[k]))
    if (w.size[k] != 1 && w.stride[k] != packed) return false;
  return true;
}

// From channels whose weights lie in one run, in pieces that stay in the first cache. The next one is fetched in the
// meantime: channels lie too far apart for the processor to foresee it.
void pack_panel(const element_conversion& widen, const std::byte* from, size_t channel, size_t channels, size_t inputs,
                float* panel, size_t width) {
  constexpr size_t piece = 128;
  const size_t bytes = piece * widen.source_size();
  for (size_t i = 0; i < inputs; i += piece, from += bytes, panel += piece * width) {
    for (size_t c = 0; i + piece < inputs && c < channels; ++c)
      for (size_t next = bytes; next < 2 * bytes; next += 64)
        __builtin_prefetch(from + c * channel * widen.source_size() + next);
    widen.tile(std::min(piece, inputs - i), channels, from, channel, panel, width);
  }
}

}  // namespace

void pack_panels(const view& weights, size_t width, float* panels) {
  const size_t outputs = weights.size[0], inputs = weights.size[1] * weights.size[2] * weights.size[3];
  const element_conversion widen(weights.data_type, VELTDataTypeFloat32,
                                 {.source = {weights.data_scale, weights.data_bias}});
  const auto* const data = static_cast<const std::byte*>(weights.data);
  const auto at = [&](size_t o) { return data + static_cast<ptrdiff_t>(o * widen.source_size()) * weights.stride[0]; };
  for (size_t first = 0; first < outputs; first += width, panels += width * inputs) {
    const size_t channels = std::min(width, outputs - first);
    if (channels < width) std::fill_n(panels, width * inputs, 0.0f);
    if (has_dense_channels(weights)) {
      pack_panel(widen, at(first), static_cast<size_t>(weights.stride[0]), channels, inputs, panels, width);
      continue;
    }
    for (size_t lane = 0; lane < channels; ++lane) {
      float* to = panels + lane;
      for (size_t c = 0; c < weights.size[1]; ++c)
        for (size_t y = 0; y < weights.size[2]; ++y)
          for (size_t x = 0; x < weights.size[3]; ++x, to += width) {
            const ptrdiff_t offset = static_cast<ptrdiff_t>(c) * weights.stride[1] +
                                     static_cast<ptrdiff_t>(y) * weights.stride[2] +
                                     static_cast<ptrdiff_t>(x) * weights.stride[3];
            widen.run(1, at(first + lane) + offset * static_cast<ptrdiff_t>(widen.source_size()), to);
          }
    }
  }
}

const float* panel_of(const convolution& of, size_t group, size_t panel, float* memory) {
  const size_t taps = of.taps(), each = of.terms(), first = panel * panel_width,
               channels = std::min(panel_width, of.outputs - first);
  const float* const weights = weights_of(of, group);
  if (of.are_panels) return weights + panel * each * panel_width;
  if (of.are_turned) {
    for_this_processor(convolution_table)
        .turn_kernels({weights + first * taps, of.outputs * taps, of.inputs, channels, taps, memory});
    return memory;
  }
  if (channels < panel_width) std::fill_n(memory, panel_width * each, 0.0f);
  const auto* const from = reinterpret_cast<const std::byte*>(weights + first * each);
  pack_panel({VELTDataTypeFloat32, VELTDataTypeFloat32}, from, each, channels, each, memory, panel_width);
  return memory;
}

void make_panels(const convolution& of, float* panels) {
  const size_t each = panel_floats(of), count = ceil_div(of.outputs, panel_width);
  parallel_apply(of.groups * count, of.threads,
                 [&](size_t i, size_t) { panel_of(of, i / count, i % count, panels + i * each); });
}

convolution with_panels(const convolution& of, platform::float_buffer& panels) {
  panels = platform::allocate_floats(of.groups * ceil_div(of.outputs, panel_width) * panel_floats(of));
  make_panels(of, panels.get());
  convolution ready = of;
  ready.weights = panels.get(), ready.are_panels = true, ready.are_turned = false;
  return ready;
}

}  // namespace velt
