// Lists the offsets of all factors in a strip, for the kernels in pixel_kernels.h.
#pragma once

#include "kernels/convolution/pixel_kernels.h"
#include "kernels/convolution/gradient/gradient_strips.h"

#include <array>
#include <vector>

namespace velt {

// Floats from one pixel to the next: of the operand in the lanes, and of the other one.
struct pixel_strides {
  size_t vector_stride, scalar_stride;
  bool are_outputs_in_lanes;
};

class factor_offsets {
 public:
  factor_offsets(const convolution_shape& shape, const pixel_strides& strides) : shape_(shape), strides_(strides) {}

  // Lists the partial sums of some taps.
  void list_terms(const gradient_part& part, range taps, const pixel_strip& strip);

  // Returns the partial sums of the tap with this index. The caller adds operands and sums.
  pixel_product_args args_for_tap(size_t index) const {
    const size_t first = index ? tap_ends_[index - 1] : 0;
    return {nullptr, nullptr, 0, terms_.data(), partial_sums_.data() + first, tap_ends_[index] - first, nullptr};
  }

 private:
  struct pattern { pixel_grids grids; uint32_t first_term, term_count; };

  void list_tap_terms(const std::vector<partial_sum>& partial_sums, const gradient_part& part, size_t tap,
                      const pixel_strip& strip);
  const pattern& find_or_add_pattern(gradient_order order, pixel_grids grids, const pixel_strip& strip);
  term factors_of_pixels(size_t output, size_t input) const;

  const convolution_shape& shape_;
  const pixel_strides strides_;
  std::array<size_t, 10> strip_key_ = {};  // identifies the listed strip
  std::vector<term> terms_;              // shared by partial sums with the same pattern of pixels
  std::vector<pattern> patterns_;
  std::vector<partial_sum> partial_sums_;
  std::vector<size_t> tap_ends_;         // index after the last partial sum of each tap
};

}  // namespace velt
