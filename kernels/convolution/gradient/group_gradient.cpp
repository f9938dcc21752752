#include "kernels/convolution/gradient/group_gradient.h"

#include "foundation/config.h"
#include "kernels/convolution/gradient/chain_terms.h"
#include "kernels/convolution/gradient/gradient_pieces.h"
#include "kernels/gemm/matrix.h"
#include "platform/large_pages.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {
namespace {

constexpr size_t near_pixels = 4096;                   // of 32 groups, in the second cache

// Some weights of some groups, which have one order.
struct group_piece {
  gradient_part part;
  range groups, taps;
};

// The same channel of neighbouring groups.
channel_planes across_groups(channel_planes planes, size_t channel, size_t channels) {
  planes.data += channel * planes.plane;
  planes.plane *= channels;
  return planes;
}

class group_sums {
 public:
  group_sums(const layer_planes& of, const group_piece& piece)
      : of_(of), piece_(piece), is_by_image_(goes_by_image(piece.part.order)),
        columns_(length(piece.part.outputs)), tile_(columns_ * panel_width), kept_(kept_sums(piece.part.order) * tile_),
        strips_(strips_of(of.shape, {0, of.shape.images}, piece.part.order, of.is_point,
                          std::max<size_t>(near_pixels / (columns_ + length(piece.part.inputs)), 1))) {
    size_t most = 0;
    for (const pixel_strip& strip : strips_) most = std::max({most, strip.outputs.count(), strip.inputs.count()});
    const auto arrange = [&](const channel_planes& planes, size_t channel, size_t channels) {
      return arranged_pixels(across_groups(planes, channel, channels), piece.groups, panel_width, true, most);
    };
    for (size_t i = piece.part.inputs.begin; i < piece.part.inputs.end; ++i)
      images_.push_back(arrange(of.images, i, of.shape.inputs));
    for (size_t o = piece.part.outputs.begin; o < piece.part.outputs.end; ++o)
      slopes_.push_back(arrange(of.slopes, o, of.shape.outputs));
    const size_t sums = images_.size() * length(piece.taps) * kept_, waiting = is_by_image_ ? most_waiting * tile_ : 0,
                 each = slopes_.front().size();
    memory_ = platform::allocate_floats(sums + waiting + (images_.size() + columns_) * each);
    of_image_ = memory_.get() + sums;
    float* next = of_image_ + waiting;
    for (std::vector<arranged_pixels>* all : {&images_, &slopes_})
      for (arranged_pixels& pixels : *all) pixels.use(std::exchange(next, next + each));
    std::fill_n(memory_.get(), sums, 0.0f);
  }

  void add_up() {
    chain_terms chains(of_.shape, of_.is_point, {panel_width, panel_width, false});
    for (const pixel_strip& strip : strips_) {
      for (arranged_pixels& pixels : images_) pixels.take(strip.inputs);
      for (arranged_pixels& pixels : slopes_) pixels.take(strip.outputs);
      chains.list(piece_.part.order, piece_.part.in_fours, piece_.taps, strip);
      for_each_weight([&](size_t input, size_t tap, float* sums) { add_strip(chains.of_tap(tap), input, sums); });
    }
    if (is_by_image_) return;
    const std::vector<pixel_chain> joined = joined_chains(piece_.part.order, false);
    for_each_weight([&](size_t, size_t, float* sums) {
      kernels_.add({nullptr, nullptr, columns_, nullptr, joined.data(), joined.size(), sums});
    });
  }

  void write(float* result) const {
    const size_t input = of_.shape.taps(), output = of_.shape.inputs * input, group = of_.shape.outputs * output;
    for_each_weight([&](size_t i, size_t tap, const float* sums) {
      float* const to = result + (piece_.part.inputs.begin + i) * input + piece_.taps.begin + tap;
      for (size_t o = 0; o < columns_; ++o, sums += panel_width)
        for (size_t g = piece_.groups.begin; g < piece_.groups.end; ++g)
          to[g * group + (piece_.part.outputs.begin + o) * output] = sums[g - piece_.groups.begin];
    });
  }

 private:
  // Calls f(input, tap, sums of all outputs), both counted from the piece's first one.
  template <class F> void for_each_weight(F&& f) const {
    float* next = memory_.get();
    for (size_t i = 0; i < images_.size(); ++i)
      for (size_t tap = 0; tap < length(piece_.taps); ++tap, next += kept_) f(i, tap, next);
  }

  void add_strip(pixel_sums chains, size_t input, float* sums) const {
    chains.wide = images_[input].set(0), chains.one = slopes_.front().set(0);
    chains.columns = columns_, chains.apart = slopes_.front().size();
    chains.sums = is_by_image_ ? of_image_ : sums;
    if (is_by_image_) std::copy_n(sums, tile_, of_image_);
    kernels_.add_by_lanes(chains);
    if (is_by_image_) std::copy_n(of_image_, tile_, sums);
  }

  const pixel_kernels& kernels_ = for_this_processor(pixel_table);
  const layer_planes& of_;
  const group_piece& piece_;
  const bool is_by_image_;
  const size_t columns_, tile_, kept_;                 // outputs; floats of their sums, and of those that wait for more
  const std::vector<pixel_strip> strips_;
  std::vector<arranged_pixels> images_, slopes_;       // of each channel of a group
  platform::call_floats memory_;
  float* of_image_ = nullptr;
};

}  // namespace

bool fills_lanes_with_groups(const convolution_shape& shape) {
  const size_t inputs = shape.inputs, outputs = shape.outputs,
               alone = std::min(pieces_of(inputs, panel_width) * outputs, pieces_of(outputs, panel_width) * inputs);
  return pieces_of(shape.groups, panel_width) * inputs * outputs < shape.groups * alone;
}

void gather_group_gradient(const layer_planes& of, float* result) {
  const size_t sets = pieces_of(of.shape.groups, panel_width), taps = of.shape.taps(),
               threads = thread_count_for(of.shape.threads);
  const std::vector<gradient_part> parts = plan_gradient(of.shape);
  // Threads that share groups arrange them for themselves.
  const size_t tap_parts = std::clamp<size_t>(pieces_of(2 * threads, sets * parts.size()), 1, threads == 1 ? 1 : taps);
  std::vector<group_piece> pieces;
  for (const gradient_part& part : parts)
    for (size_t set = 0; set < sets; ++set)
      for (size_t i = 0; i < tap_parts; ++i)
        pieces.push_back({part, even_share(of.shape.groups, set, sets), even_share(taps, i, tap_parts)});
  parallel_apply(pieces.size(), threads, [&](size_t i, size_t) {
    group_sums sums(of, pieces[i]);
    sums.add_up();
    sums.write(result);
  });
}

}  // namespace velt
