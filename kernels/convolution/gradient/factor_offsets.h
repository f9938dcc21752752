// Lists the multiply-accumulates (MACs) of weight gradients for the kernels in pixel_kernels.h: for each pixel, the
// offsets of the input element and of the gradient of the result.
#pragma once

#include "kernels/convolution/pixel_kernels.h"
#include "kernels/convolution/gradient/gradient_strips.h"

#include <array>
#include <vector>

namespace velt {

// Floats from one packed pixel to the next, for the operand in the SIMD lanes (vector_stride) and for the other operand
// (scalar_stride).
struct pixel_strides {
  size_t vector_stride, scalar_stride;
  bool are_outputs_in_lanes;
};

class factor_offsets {
 public:
  factor_offsets(const convolution_shape& shape, const pixel_strides& strides) : shape_(shape), strides_(strides) {}

  // Lists the partial sums for the weight gradients of some taps, and their multiply-accumulates, for the pixels in a
  // strip of the images.
  void build_mac_lists(const weight_subset& subset, range taps, const pixel_strip& strip);

  // Returns the kernel arguments for the partial sums of a tap. `index` counts from the first listed tap. The caller
  // sets the operands, and the address of the sums.
  pixel_product_args args_for_tap(size_t index) const {
    const size_t first = index ? tap_ends_[index - 1] : 0;
    return {nullptr, nullptr, 0, mac_list_.data(), partial_sums_.data() + first, tap_ends_[index] - first, nullptr};
  }

 private:
  struct mac_pattern { pixel_grids grids; uint32_t first_mac, mac_count; };

  void build_tap_mac_list(const std::vector<partial_sum>& partial_sums, const weight_subset& subset, size_t tap,
                          const pixel_strip& strip);
  const mac_pattern& find_or_add_pattern(gradient_order order, pixel_grids grids, const pixel_strip& strip);
  mac_offsets make_mac_offsets(size_t output_pixel, size_t input_pixel) const;

  const convolution_shape& shape_;
  const pixel_strides strides_;
  std::array<size_t, 10> strip_key_ = {};  // values that determine the lists; equal for strips with the same lists
  std::vector<mac_offsets> mac_list_;    // shared by partial sums with the same pattern of pixels
  std::vector<mac_pattern> patterns_;
  std::vector<partial_sum> partial_sums_;
  std::vector<size_t> tap_ends_;         // for each tap, the index after its last partial sum
};

}  // namespace velt
