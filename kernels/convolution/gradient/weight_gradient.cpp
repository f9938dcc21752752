// Channels of one side of the layer are in the lanes, and each is multiplied by a few of the other's.
#include "foundation/precise_sums.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/gradient/chain_terms.h"
#include "kernels/convolution/gradient/gradient_pieces.h"
#include "kernels/convolution/gradient/gradient_ways.h"
#include "kernels/reduction/reduction.h"
#include "kernels/vector/vector.h"
#include "platform/large_pages.h"
#include "platform/parallel.h"

#include <bit>
#include <new>

namespace velt {
namespace {

// What all pieces of a gradient know.
struct layer_gradient {
  const convolution_shape& shape;
  const float *images, *deltas;
  const gradient_pieces pieces = cut_gradient(shape);
};

// Some of the weights, in the memory of the thread that sums them.
class weight_sums {
 public:
  weight_sums(const layer_gradient& of, const gradient_piece& piece)
      : of_(of), piece_(piece), planes_(of.shape, piece.part.order, of.images, of.deltas),
        strips_(strips_of(planes_.shape, piece.images, piece.part.order, of.pieces.pixels)),
        are_joined_(strips_[0].ends_chains),
        width_(std::clamp<size_t>(std::bit_ceil(length(piece.wide)), 8, panel_width)),
        wide_(arranged(of.pieces.are_outputs_wide, piece.wide, width_)),
        narrow_(arranged(!of.pieces.are_outputs_wide, piece.narrow, of.pieces.together)),
        kept_((are_joined_ ? 1 : 1 + kept_chains(piece.part.order)) * of.pieces.together * panel_width) {
    const size_t sums = wide_.sets() * narrow_.sets() * length(piece.taps) * kept_,
                 waiting = are_joined_ ? most_waiting * of.pieces.together * panel_width : 0;
    memory_ = platform::allocate_floats(sums + waiting + wide_.size() + narrow_.size());
    sums_ = memory_.get();
    of_strip_ = sums_ + sums;
    wide_.use(of_strip_ + waiting), narrow_.use(of_strip_ + waiting + wide_.size());
  }

  void add_up() {
    const bool are_outputs_wide = of_.pieces.are_outputs_wide;
    chain_terms chains(planes_.shape, {width_, of_.pieces.together, are_outputs_wide});
    for (const pixel_strip& strip : strips_) {
      wide_.take(are_outputs_wide ? strip.outputs : strip.inputs);
      narrow_.take(are_outputs_wide ? strip.inputs : strip.outputs);
      chains.list(piece_.part, piece_.taps, strip);
      add_strip(chains, strip.is_first);
    }
  }

  // Into the weights of the group.
  void write(float* result) const {
    const size_t input = of_.shape.taps(), output = of_.shape.inputs * input,
                 wide_step = of_.pieces.are_outputs_wide ? output : input,
                 narrow_step = of_.pieces.are_outputs_wide ? input : output;
    for_each_tile([&](size_t w, size_t n, size_t tap, const float* sums) {
      if (tap > 0) return;                             // which are written together
      const range wide = wide_.channels(w), narrow = narrow_.channels(n);
      float* to = result + wide.begin * wide_step + narrow.begin * narrow_step + piece_.taps.begin;
      if (narrow_step == 1)
        return transpose_2d(sizeof(float), length(wide), length(narrow), sums, panel_width, to, wide_step);
      for (size_t channel = narrow.begin; channel < narrow.end; ++channel, sums += panel_width, to += narrow_step) {
        if (wide_step == 1) std::copy_n(sums, length(wide), to);
        else transpose_2d(sizeof(float), length(wide), length(piece_.taps), sums, kept_, to, wide_step);
      }
    });
  }

 private:
  arranged_pixels arranged(bool are_outputs, range channels, size_t width) const {
    channel_planes planes = are_outputs ? planes_.deltas : planes_.images;
    planes.data += piece_.group * (are_outputs ? of_.shape.outputs : of_.shape.inputs) * planes.plane;
    return {planes, channels, width,
            most_pixels(strips_, are_outputs ? &pixel_strip::outputs : &pixel_strip::inputs, width)};
  }

  // Calls f(wide set, narrow set, tap, sums).
  template <class F> void for_each_tile(F&& f) const {
    float* next = sums_;
    for (size_t w = 0; w < wide_.sets(); ++w)
      for (size_t n = 0; n < narrow_.sets(); ++n)
        for (size_t tap = 0; tap < length(piece_.taps); ++tap, next += kept_) f(w, n, tap, next);
  }

  void add_strip(const chain_terms& chains, bool is_first) const {
    for_each_tile([&](size_t w, size_t n, size_t tap, float* sums) {
      pixel_sums next = chains.of_tap(tap);
      next.wide = wide_.set(w), next.one = narrow_.set(n), next.columns = length(narrow_.channels(n));
      next.sums = are_joined_ ? of_strip_ : sums, next.lanes = length(wide_.channels(w));
      if (are_joined_ && !is_first) std::copy_n(sums, next.columns * panel_width, of_strip_);
      kernels_.add(next);
      if (are_joined_) std::copy_n(of_strip_, next.columns * panel_width, sums);
    });
  }

  const pixel_kernels& kernels_ = for_this_processor(pixel_table);
  const layer_gradient& of_;
  const gradient_piece& piece_;
  const layer_planes planes_;
  const std::vector<pixel_strip> strips_;
  const bool are_joined_;                              // each strip's chains end with it: only their joined sum is kept
  const size_t width_;                                 // of a wide pixel: half a panel is nearer
  arranged_pixels wide_, narrow_;
  const size_t kept_;                                  // floats of a tile and tap; the first ones take the result
  platform::float_buffer memory_;
  float *sums_ = nullptr, *of_strip_ = nullptr;        // those of a strip's chains wait to be joined
};

void gather_channel_gradient(const layer_gradient& gradient, float* result) {
  const convolution_shape& shape = gradient.shape;
  const std::vector<gradient_piece>& pieces = gradient.pieces.all;
  const size_t group = shape.outputs * shape.inputs * shape.taps(), all = shape.groups * group;
  const bool are_apart = length(pieces[0].images) < shape.images;
  const platform::float_buffer others = platform::allocate_floats(are_apart ? (shape.images - 1) * all : 0);
  parallel_apply(pieces.size(), shape.threads, [&](size_t i, size_t) {
    const size_t image = pieces[i].images.begin;
    weight_sums sums(gradient, pieces[i]);
    sums.add_up();
    sums.write((image ? others.get() + (image - 1) * all : result) + pieces[i].group * group);
  });
  if (!are_apart) return;
  for (size_t image = 1; image < shape.images; ++image)
    vector_axpy(others.get() + (image - 1) * all, result, all, 1.0f);
}

void gather_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result) {
  if (reads_planes(shape)) gather_plane_gradient(shape, images, deltas, result);
  else if (fills_lanes_with_groups(shape)) gather_group_gradient(shape, images, deltas, result);
  else gather_channel_gradient({shape, images, deltas}, result);
}

// Chains that go through all images would stop growing over very many pixels: so many have a sum of their own.
size_t images_together(const convolution_shape& shape) {
  constexpr size_t most_pixels = 1 << 18;
  const bool is_long = shape.images * shape.out_plane() > most_pixels && !goes_by_image(plan_gradient(shape)[0].order);
  return is_long ? std::max<size_t>(most_pixels / shape.out_plane(), 1) : shape.images;
}

}  // namespace

int gather_weight_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result) {
  const size_t all = shape.groups * shape.outputs * shape.inputs * shape.taps();
  if (all == 0 || shape.images == 0 || shape.out_plane() == 0) return std::fill_n(result, all, 0.0f), 0;
  try {
    const size_t together = images_together(shape);
    if (together == shape.images) return gather_gradient(shape, images, deltas, result), 0;
    std::vector<double> totals(all);
    precise_sums(result, all, totals.data()).add({0, shape.images}, together, [&](range some) {
      convolution_shape part = shape;
      part.images = length(some);
      gather_gradient(part, images + some.begin * shape.groups * shape.inputs * shape.in_plane(),
                      deltas + some.begin * shape.groups * shape.outputs * shape.out_plane(), result);
    });
    return 0;
  } catch (const std::bad_alloc&) {
    return -1;
  }
}

void gather_bias_gradient(size_t images, size_t channels, size_t positions, const float* deltas, float* result,
                          size_t threads) {
  reduction sum;
  sum.function = VELTReductionSum;
  sum.covered = 0b101;
  sum.threads = threads;
  const auto plane = static_cast<ptrdiff_t>(positions), image = static_cast<ptrdiff_t>(channels) * plane;
  constexpr VELTDataType type = VELTDataTypeFloat32;
  sum.input = {
      .rank = 3, .size = {images, channels, positions}, .stride = {image, plane, 1}, .data = const_cast<float*>(deltas),
      .data_type = type};
  sum.output = {.rank = 3, .size = {1, channels, 1}, .stride = {0, 1, 0}, .data = result, .data_type = type};
  reduce(sum);
}

}  // namespace velt
