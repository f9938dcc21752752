// Lists the multiply-accumulates (MACs) of weight gradients for the kernels in pixel_kernels.h: for each pixel, the
// offsets of the input element and of the gradient of the result.
#pragma once

#include "foundation/call_memory.h"
#include "kernels/convolution/gradient/gradient_strips.h"
#include "kernels/convolution/pixel_kernels.h"

#include <optional>
#include <span>

namespace velt {

// Floats from one packed pixel to the next, for the operand in the SIMD lanes (vector_stride) and for the other operand
// (scalar_stride).
struct pixel_strides {
  size_t vector_stride, scalar_stride;
  bool are_outputs_in_lanes;
};

class mac_lists {
 public:
  // The lists are for the weights of `subset` at some taps.
  mac_lists(const convolution_shape& shape, const weight_subset& subset, range taps, const pixel_strides& strides)
      : shape_(shape), subset_(subset), taps_(taps), strides_(strides) {}

  // Lists the partial sums for the weight gradients of the taps, and their multiply-accumulates, for the pixels in a
  // strip of the images.
  void build(const pixel_strip& strip);

  // The lists for the arguments of a kernel call. `tap_index` counts from the first listed tap.
  const mac_offsets* macs() const { return macs_.data(); }
  std::span<const partial_sum> partial_sums_of_tap(size_t tap_index) const {
    const size_t begin = tap_index > 0 ? tap_ends_[tap_index - 1] : 0;
    return std::span(partial_sums_).subspan(begin, tap_ends_[tap_index] - begin);
  }

 private:
  // What the lists depend on, apart from the weights. Strips with equal keys have the same lists.
  struct strip_key {
    size_t image_count, first_row, row_count, input_row_count, first_column, end_column, pass;
    bool adds_to_total, starts_sums, finishes_sums;
    friend bool operator==(const strip_key&, const strip_key&) = default;
  };
  // Pixels relative to the first one, and their multiply-accumulates in macs_.
  struct mac_pattern { pixel_grids grids; uint32_t first_mac, mac_count; };

  strip_key make_strip_key(const pixel_strip& strip) const;
  void add_tap(const call_vector<partial_sum>& partial_sums, size_t tap, const pixel_strip& strip);
  const mac_pattern& find_or_add_pattern(pixel_grids grids, const pixel_strip& strip);
  void write_macs(const pixel_grids& grids, const pixel_strip& strip, std::span<mac_offsets> macs) const;
  mac_offsets make_mac_offsets(size_t output_pixel, size_t input_pixel) const;

  const convolution_shape& shape_;
  const weight_subset& subset_;
  const range taps_;
  const pixel_strides strides_;
  std::optional<strip_key> strip_key_;   // of the current lists
  call_vector<mac_offsets> macs_;        // shared by partial sums with the same pattern of pixels
  call_vector<mac_pattern> patterns_;
  call_vector<partial_sum> partial_sums_;
  call_vector<size_t> tap_ends_;         // for each tap, the index after its last partial sum
};

}  // namespace velt
