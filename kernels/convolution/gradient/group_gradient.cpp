#include "kernels/convolution/gradient/group_gradient.h"

#include "foundation/config.h"
#include "foundation/thread_memory.h"
#include "kernels/convolution/gradient/chain_terms.h"
#include "kernels/convolution/gradient/gradient_pieces.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {
namespace {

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
      : of_(of), piece_(piece), columns_(length(piece.part.outputs)), tile_(columns_ * panel_width),
        strips_(strips_of(of.shape, {0, of.shape.images}, piece.part.order, of.is_point,
                          std::max<size_t>(near_pixels / (columns_ + length(piece.part.inputs)), 1))),
        are_joined_(are_joined(strips_)), kept_(kept_sums(piece.part.order, are_joined_) * tile_) {
    const size_t most = std::max(most_pixels(strips_, &pixel_strip::outputs, panel_width),
                                 most_pixels(strips_, &pixel_strip::inputs, panel_width));
    const auto arrange = [&](const channel_planes& planes, size_t channel, size_t channels) {
      return arranged_pixels(across_groups(planes, channel, channels), piece.groups, panel_width, true, most);
    };
    for (size_t i = piece.part.inputs.begin; i < piece.part.inputs.end; ++i)
      images_.push_back(arrange(of.images, i, of.shape.inputs));
    for (size_t o = piece.part.outputs.begin; o < piece.part.outputs.end; ++o)
      deltas_.push_back(arrange(of.deltas, o, of.shape.outputs));
    const size_t sums = images_.size() * length(piece.taps) * kept_, waiting = are_joined_ ? most_waiting * tile_ : 0,
                 each = deltas_.front().size();
    sums_ = memory_.take(sums + waiting + (images_.size() + columns_) * each);
    of_strip_ = sums_ + sums;
    float* next = of_strip_ + waiting;
    for (std::vector<arranged_pixels>* all : {&images_, &deltas_})
      for (arranged_pixels& pixels : *all) pixels.use(std::exchange(next, next + each));
    if (!are_joined_) std::fill_n(sums_, sums, 0.0f);
  }

  void add_up() {
    chain_terms chains(of_.shape, of_.is_point, {panel_width, panel_width, false});
    for (const pixel_strip& strip : strips_) {
      for (arranged_pixels& pixels : images_) pixels.take(strip.inputs);
      for (arranged_pixels& pixels : deltas_) pixels.take(strip.outputs);
      chains.list(piece_.part.order, piece_.part.in_fours, piece_.taps, strip);
      for_each_weight([&](size_t input, size_t tap, float* sums) {
        add_strip(chains.of_tap(tap), input, sums, strip.is_first);
      });
    }
    if (are_joined_ || goes_by_image(piece_.part.order)) return;
    const std::vector<pixel_chain> joined = joined_chains(piece_.part.order, true);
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
  static constexpr size_t near_pixels = 4096;          // of 32 groups, in the second cache

  // Calls f(input, tap, sums of all outputs), both counted from the piece's first one.
  template <class F> void for_each_weight(F&& f) const {
    float* next = sums_;
    for (size_t i = 0; i < images_.size(); ++i)
      for (size_t tap = 0; tap < length(piece_.taps); ++tap, next += kept_) f(i, tap, next);
  }

  void add_strip(pixel_sums chains, size_t input, float* sums, bool is_first) const {
    chains.wide = images_[input].set(0), chains.one = deltas_.front().set(0);
    chains.columns = columns_, chains.apart = deltas_.front().size();
    chains.sums = are_joined_ ? of_strip_ : sums, chains.lanes = length(piece_.groups);
    if (are_joined_ && !is_first) std::copy_n(sums, tile_, of_strip_);
    kernels_.add_by_lanes(chains);
    if (are_joined_) std::copy_n(of_strip_, tile_, sums);
  }

  const pixel_kernels& kernels_ = for_this_processor(pixel_table);
  const layer_planes& of_;
  const group_piece& piece_;
  const size_t columns_, tile_;                        // outputs; floats of their sums
  const std::vector<pixel_strip> strips_;
  const bool are_joined_;
  const size_t kept_;                                  // floats of sums that wait for more
  std::vector<arranged_pixels> images_, deltas_;       // of each channel of a group
  piece_memory memory_;
  float *sums_ = nullptr, *of_strip_ = nullptr;
};

// So many channels and taps to a piece that all threads end early. Each piece arranges its channels for itself, which
// takes as long as a few taps.
struct group_cut { size_t inputs, outputs, taps; };
group_cut cut_groups(const convolution_shape& shape, size_t sets, size_t threads) {
  constexpr size_t arranging = 3;
  const auto halved = [](size_t n) { return n > 1 ? (n + 1) / 2 : 0; };
  group_cut best{};
  size_t least = SIZE_MAX;
  for (size_t inputs = shape.inputs; inputs > 0; inputs = halved(inputs))
    for (size_t outputs = shape.outputs; outputs > 0; outputs = halved(outputs))
      for (size_t taps = shape.taps(); taps > 0; taps = halved(taps)) {
        const size_t pieces = sets * pieces_of(shape.inputs, inputs) * pieces_of(shape.outputs, outputs) *
                              pieces_of(shape.taps(), taps),
                     time = pieces_of(pieces, threads) * (arranging * (inputs + outputs) + inputs * outputs * taps);
        if (time < least) least = time, best = {inputs, outputs, taps};
      }
  return best;
}

}  // namespace

bool fills_lanes_with_groups(const convolution_shape& shape) {
  const size_t inputs = shape.inputs, outputs = shape.outputs,
               alone = std::min(pieces_of(inputs, panel_width) * outputs, pieces_of(outputs, panel_width) * inputs);
  // Factors that are read for each product take their time.
  return 4 * pieces_of(shape.groups, panel_width) * inputs * outputs < shape.groups * alone;
}

void gather_group_gradient(const layer_planes& of, float* result) {
  constexpr size_t most_taps = 128;      // whose chains all have sums
  if (of.shape.inputs == 1 && of.shape.outputs == 1 && of.shape.rows.window > 1 && of.shape.taps() <= most_taps)
    return gather_depthwise_gradient(of, result);
  const size_t sets = pieces_of(of.shape.groups, panel_width), threads = thread_count_for(of.shape.threads);
  const group_cut cut = cut_groups(of.shape, sets, threads);
  std::vector<group_piece> pieces;
  for (const gradient_part& part : plan_gradient(of.shape))
    for (size_t set = 0; set < sets; ++set)
      for_each_part(part.outputs, cut.outputs, [&](range outputs) {
        for_each_part(part.inputs, cut.inputs, [&](range inputs) {
          for_each_part({0, of.shape.taps()}, cut.taps, [&](range taps) {
            pieces.push_back(
                {{outputs, inputs, part.order, part.in_fours}, even_share(of.shape.groups, set, sets), taps});
          });
        });
      });
  parallel_apply(pieces.size(), threads, [&](size_t i, size_t) {
    group_sums sums(of, pieces[i]);
    sums.add_up();
    sums.write(result);
  });
}

}  // namespace velt
