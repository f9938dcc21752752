/*
 * Spreads input elements over the output: the products of the elements and the weights are added
 * to the results that the places of the kernel reach. For each slice of a group, a matrix
 * multiplication gives products that are already summed over the input channels, and then each
 * output channel adds them at its own positions. The next slice overwrites these products, so
 * multiplying and adding must alternate. Sums start from zero for each image, and outputs that are
 * not fp32 are converted once the image is complete.
 */
#include "kernels/convolution/spread_convolution.h"

#include "foundation/element.h"
#include "kernels/conversion/conversion.h"
#include "kernels/gemm/gemm.h"
#include "platform/parallel.h"

#include <algorithm>
#include <memory>
#include <new>

namespace velt {
namespace {

// A size that overflows ends like failed memory: spread_by_places catches the exception and
// returns -1.
size_t product_of(std::initializer_list<size_t> factors) {
  size_t product = 1;
  for (const size_t factor : factors)
    if (__builtin_mul_overflow(product, factor, &product)) throw std::bad_alloc();
  return product;
}
size_t taps_of(const convolution& of) {
  return product_of({static_cast<size_t>(of.slices.window), static_cast<size_t>(of.rows.window),
                     static_cast<size_t>(of.columns.window)});
}

// The elements of an axis that give to an output inside, through one place of the kernel.
struct spread_run { int64_t first, end, output; };         // output: where the first one gives to
// Element x gives to output x * step + shift, so the run starts at the first x for which this is
// at least 0 and ends before the first that reaches `out`. With step 2, before 1, in 4, out 7 and
// place 0, shift is -1: first is 1, end is 4, and elements 1 to 3 give to outputs 1, 3 and 5.
spread_run run_through(const window_axis& axis, int64_t place) {
  const int64_t shift = place * axis.dilation - axis.before;
  const auto elements_below = [&](int64_t output) {        // that lie in front of it
    return std::clamp<int64_t>((output - shift + axis.step - 1) / axis.step, 0, axis.in);
  };
  const int64_t first = elements_below(0);
  return {first, std::max(first, elements_below(axis.out)), first * axis.step + shift};
}

// One image: its sums are kept in fp32, in the output itself where that is possible.
class spreading {
 public:
  explicit spreading(const convolution& of)
      : of_(of), sums_(of.output), taps_(taps_of(of)), plane_(static_cast<size_t>(of.rows.in * of.columns.in)),
        products_(new float[product_of({of.outputs, taps_, plane_})]) {
    if (of.output.type == VELTDataTypeFloat32) return;
    const ptrdiff_t row = of.columns.out, slice = of.rows.out * row, channel = of.slices.out * slice;
    memory_.reset(new float[of.groups * of.outputs * static_cast<size_t>(channel)]);
    // The step between images is 0, since the memory holds one image and the next one reuses it.
    sums_ = {memory_.get(), VELTDataTypeFloat32, 0, channel, row, 1, slice};
  }

  void run(size_t image) {
    const size_t channels = of_.groups * of_.outputs;
    parallel_apply(channels, threads(), [&](size_t c, size_t) { clear(image, c); });
    for (size_t group = 0; group < of_.groups; ++group)
      // An output takes its places in order: the first slice of the kernel meets the last element.
      for (int64_t slice = of_.slices.in; slice-- > 0;) {
        multiply(image, group, static_cast<size_t>(slice));
        // Tasks share the products but write to different output channels, so their sums need no
        // locks.
        parallel_apply(of_.outputs, threads(), [&](size_t k, size_t) { add(image, group, k, slice); });
      }
    if (memory_) parallel_apply(channels, threads(), [&](size_t c, size_t) { write(image, c); });
  }

 private:
  // Counts the products of one slice: 16 outputs, 9 taps and 14 x 14 elements make 28224, below
  // 32768, so one thread does it. The constructor has already checked these factors for overflow.
  size_t threads() const { return of_.outputs * taps_ * plane_ < size_t{1} << 15 ? 1 : of_.threads; }

  template <class F> void for_each_row(F&& f) const {
    for (int64_t z = 0; z < of_.slices.out; ++z)
      for (int64_t y = 0; y < of_.rows.out; ++y) f(static_cast<size_t>(z), static_cast<size_t>(y));
  }
  float* sums_at(size_t image, size_t channel, size_t z, size_t y, size_t x = 0) const {
    return static_cast<float*>(sums_.at(image, channel, y, x, z));
  }

  void clear(size_t image, size_t channel) const {
    for_each_row([&](size_t z, size_t y) {
      float* const to = sums_at(image, channel, z, y);
      // Goes by the column step, because the output's own columns may lie apart.
      for (int64_t x = 0; x < of_.columns.out; ++x) to[x * sums_.column] = 0;
    });
  }

  // [output channel][place][row][column] of what the elements of a slice give.
  void multiply(size_t image, size_t group, size_t slice) const {
    const auto width = static_cast<size_t>(of_.columns.in), height = static_cast<size_t>(of_.rows.in);
    const bool is_dense = of_.input.row == of_.columns.in * of_.input.column;
    // Without gaps between input rows, the whole plane is one matrix with an element per row.
    // Otherwise each input row is multiplied separately, and its products land at y * width within
    // the same planes.
    const size_t places = of_.outputs * taps_, each = is_dense ? plane_ : width;
    const view weights = matrix_view(of_.weights + group * of_.inputs * places, VELTDataTypeFloat32, of_.inputs, places,
                                   static_cast<ptrdiff_t>(places), 1);
    for (size_t y = 0; y < (is_dense ? 1 : height); ++y)
      if (gemm_batch(matrix_view(of_.input.at(image, group * of_.inputs, y, 0, slice), of_.input.type, each, of_.inputs,
                               of_.input.column, of_.input.channel),
                     weights,
                     matrix_view(products_.get() + y * width, VELTDataTypeFloat32, each, places, 1,
                               static_cast<ptrdiff_t>(plane_)),
                     {}, 1, 0, {}, of_.threads))
        throw std::bad_alloc();
  }

  void add(size_t image, size_t group, size_t output, int64_t slice) const {
    const float* products = products_.get() + output * taps_ * plane_;
    for (int64_t kz = 0; kz < of_.slices.window; ++kz) {
      const int64_t z = slice * of_.slices.step - of_.slices.before + kz * of_.slices.dilation;
      const bool is_inside = z >= 0 && z < of_.slices.out;
      // The loops follow the order of the planes in the products. The pointer also moves on for
      // slices outside the output, or later places would read the wrong plane.
      for (int64_t ky = 0; ky < of_.rows.window; ++ky)
        for (int64_t kx = 0; kx < of_.columns.window; ++kx, products += plane_)
          if (is_inside) add_plane(products, image, group * of_.outputs + output, static_cast<size_t>(z), ky, kx);
    }
  }

  void add_plane(const float* products, size_t image, size_t channel, size_t z, int64_t ky, int64_t kx) const {
    const spread_run rows = run_through(of_.rows, ky), columns = run_through(of_.columns, kx);
    // Without this, the address of a first output outside the row would be computed. Empty row
    // runs just skip the loop below.
    if (columns.first == columns.end) return;
    const ptrdiff_t step = of_.columns.step * sums_.column;
    for (int64_t y = rows.first, to_row = rows.output; y < rows.end; ++y, to_row += of_.rows.step) {
      float* const to =
          sums_at(image, channel, z, static_cast<size_t>(to_row), static_cast<size_t>(columns.output));
      const float* const from = products + y * of_.columns.in + columns.first;
      const int64_t n = columns.end - columns.first;
      if (step == 1) for (int64_t x = 0; x < n; ++x) to[x] += from[x];
      else for (int64_t x = 0; x < n; ++x) to[x * step] += from[x];
    }
  }

  void write(size_t image, size_t channel) const {
    const element_conversion narrow(VELTDataTypeFloat32, of_.output.type);
    const auto width = static_cast<size_t>(of_.columns.out);
    for_each_row([&](size_t z, size_t y) {
      of_.output.write_row(narrow, sums_at(image, channel, z, y), width, of_.output.at(image, channel, y, 0, z));
    });
  }

  const convolution& of_;
  image_planes sums_;
  // Must stay declared before products_, whose initializer reads both.
  const size_t taps_, plane_;
  const std::unique_ptr<float[]> products_;
  std::unique_ptr<float[]> memory_;                   // of the sums, for outputs of 16 bits
};

}  // namespace

// Images run one after another because they share the buffers. After -1, the output may be partly
// written.
int spread_by_places(const convolution& of) {
  try {
    spreading image(of);
    for (size_t i = 0; i < of.images; ++i) image.run(i);
    return 0;
  } catch (const std::bad_alloc&) {
    return -1;
  }
}

}  // namespace velt
