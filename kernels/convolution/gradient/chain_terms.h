// The chains of a strip for the kernels in pixel_kernels.h, which have to know where each factor lies.
#pragma once

#include "kernels/convolution/pixel_kernels.h"
#include "kernels/convolution/gradient/gradient_strips.h"

#include <array>
#include <vector>

namespace velt {

// Floats from pixel to pixel: on the side that is in the lanes, and on the other one.
struct pixel_widths {
  size_t wide, one;
  bool are_outputs_wide;
};

class chain_terms {
 public:
  chain_terms(const convolution_shape& shape, const pixel_widths& widths) : shape_(shape), widths_(widths) {}

  // Lists the chains of some taps.
  void list(const gradient_part& part, range taps, const pixel_strip& strip);

  // The chains of the tap with this number, without factors and sums.
  pixel_sums of_tap(size_t i) const {
    const size_t first = i ? ends_[i - 1] : 0;
    return {nullptr, nullptr, 0, terms_.data(), chains_.data() + first, ends_[i] - first, nullptr};
  }

 private:
  struct pattern { pixel_grids grids; uint32_t first, count; };

  void list_tap(const std::vector<pixel_chain>& all, const gradient_part& part, size_t tap, const pixel_strip& strip);
  const pattern& pattern_of(gradient_order order, pixel_grids grids, const pixel_strip& strip);
  term factors_at(size_t output, size_t input) const;

  const convolution_shape& shape_;
  const pixel_widths widths_;
  std::array<size_t, 10> place_ = {};    // of the strip whose chains are listed
  std::vector<term> terms_;              // chains whose pixels lie alike share their terms
  std::vector<pattern> patterns_;
  std::vector<pixel_chain> chains_;
  std::vector<size_t> ends_;             // of the chains of each tap
};

}  // namespace velt
