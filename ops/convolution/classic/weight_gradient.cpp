// One side of the layer is in the lanes: 32 of its channels times a few of the other's, over the pixels of a chain.
#include "kernels/conversion/conversion.h"
#include "kernels/gemm/matrix.h"
#include "ops/convolution/classic/chain_terms.h"
#include "ops/convolution/classic/gradient_pieces.h"
#include "platform/parallel.h"

#include <limits>
#include <new>

namespace velt {
namespace {

// The same outputs over those elements of the input alone that a window of one element meets.
window_axis without_gaps(const window_axis& axis) {
  // With 5 inputs, 4 outputs, step 2 and 1 element of padding, the outputs lie at -1, 1, 3 and 5.
  // Outputs 1 and 2 meet the input, so the new axis has 2 inputs, step 1 and 1 element before.
  if (axis.window != 1) return axis;
  const range met = outputs_meeting(axis, 0);
  return {static_cast<int64_t>(length(met)), axis.out, 1, 1, 1, static_cast<int64_t>(met.begin)};
}
convolution_shape without_gaps(convolution_shape shape) {
  shape.rows = without_gaps(shape.rows), shape.columns = without_gaps(shape.columns);
  return shape;
}
// Needs the original shape, as it finds in the full planes what `without_gaps` kept: the first
// element, then the distances between rows and between columns. In the example above, the first is
// 1 * 2 - 1 = 1 and the step 2, which reads elements 1 and 3.
read_places places_read(const convolution_shape& shape) {
  const auto first = [](const window_axis& axis) {
    return axis.window == 1 ? static_cast<int64_t>(outputs_meeting(axis, 0).begin) * axis.step - axis.before : 0;
  };
  const auto step = [](const window_axis& axis) { return axis.window == 1 ? axis.step : 1; };
  const window_axis &rows = shape.rows, &columns = shape.columns;
  return {static_cast<size_t>(first(rows) * columns.in + first(columns)), static_cast<size_t>(step(rows) * columns.in),
          static_cast<size_t>(step(columns))};
}

// Cuts the gradient into pieces, each a range of channels and taps of one group. A piece adds up
// all its pixels in the memory of its thread and then stores the finished sums, so the result
// needs no zeros beforehand.
class weight_gradient {
 public:
  // Plane sizes and places come from the caller's shape, since they describe the data in memory;
  // the pieces are cut from the shape without gaps.
  weight_gradient(const convolution_shape& shape, const float* images, const float* slopes, float* result)
      : shape_(without_gaps(shape)), result_(result), is_point_(is_pointwise(shape)),
        images_{images, shape.groups * shape.inputs * shape.in_plane(), shape.in_plane(), places_read(shape)},
        slopes_{slopes, shape.groups * shape.outputs * shape.out_plane(), shape.out_plane(),
                {0, static_cast<size_t>(shape.columns.out), 1}},
        pieces_(cut_gradient(shape_, is_point_, plan_gradient(shape))) {}

  void run() const {
    parallel_apply(pieces_.all.size(), shape_.threads, [&](size_t i, size_t) { add_up(pieces_.all[i]); });
  }

 private:
  void add_up(const gradient_piece& piece) const {
    const bool is_large = piece.order == gradient_order::large, are_outputs_wide = pieces_.are_outputs_wide;
    const std::vector<pixel_strip> strips = strips_of(shape_, piece.order, is_point_, pieces_.pixels);
    // The buffers are arranged anew for each strip, so they need room for the largest one.
    size_t most_outputs = 0, most_inputs = 0;
    for (const pixel_strip& strip : strips) {
      most_outputs = std::max(most_outputs, strip.outputs.count());
      most_inputs = std::max(most_inputs, strip.inputs.count());
    }
    channel_planes images = images_, slopes = slopes_;
    images.data += piece.group * shape_.inputs * images.plane;
    slopes.data += piece.group * shape_.outputs * slopes.plane;
    arranged_pixels wide(are_outputs_wide ? slopes : images, piece.wide, panel_width, true,
                         are_outputs_wide ? most_outputs : most_inputs),
        narrow(are_outputs_wide ? images : slopes, piece.narrow, pieces_.together, false,
               are_outputs_wide ? most_inputs : most_outputs);
    constexpr auto most = static_cast<size_t>(std::numeric_limits<int32_t>::max());
    // A single set with more than 2^31 - 1 floats is reported like a lack of memory.
    if (wide.size() / wide.sets() > most || narrow.size() / narrow.sets() > most) throw std::bad_alloc();

    // Sums of each tile and tap; behind them those of an image, which wait to be joined.
    const size_t tile = pieces_.together * panel_width, kept = kept_sums(piece.order) * tile,
                 taps = length(piece.taps), all = wide.sets() * narrow.sets() * taps * kept,
                 waiting = is_large ? most_waiting * tile : 0;
    // One block holds, in this order, the sums, the waiting sums of an image, and the arranged
    // pixels of the wide and the narrow side. Only the first part has to start at zero.
    auto* const sums =
        static_cast<float*>(thread_memory((all + waiting + wide.size() + narrow.size()) * sizeof(float)));
    float* const of_image = sums + all;
    wide.use(of_image + waiting), narrow.use(of_image + waiting + wide.size());
    std::fill_n(sums, all, 0.0f);
    // Taps are innermost, so the sums of neighbouring taps of the same channels are `kept` floats
    // apart, which `write` relies on. Both passes below must visit the tiles in this same order to
    // find their sums again.
    const auto for_each_tile = [&](auto&& f) {
      float* next = sums;
      for (size_t w = 0; w < wide.sets(); ++w)
        for (size_t n = 0; n < narrow.sets(); ++n)
          for (size_t tap = 0; tap < taps; ++tap, next += kept) f(w, n, tap, next);
    };

    const size_t one = pieces_.together;
    chain_terms chains(shape_, is_point_, {are_outputs_wide ? panel_width : one, are_outputs_wide ? one : panel_width,
                                           are_outputs_wide});
    for (const pixel_strip& strip : strips) {
      // Both sides must hold the pixels of this strip, and the chains must be listed for it,
      // before the kernel runs on any tile.
      wide.take(are_outputs_wide ? strip.outputs : strip.inputs);
      narrow.take(are_outputs_wide ? strip.inputs : strip.outputs);
      chains.list(piece.order, piece.in_fours, piece.taps, strip);
      for_each_tile([&](size_t w, size_t n, size_t tap, float* to) {
        pixel_sums next = chains.of_tap(tap);
        next.wide = wide.set(w), next.one = narrow.set(n), next.columns = length(narrow.channels(n));
        next.sums = is_large ? of_image : to;
        // In the large order the kernel works in the waiting area, which has room for
        // `most_waiting` tiles. The running sums are copied in front of it and back afterwards, so
        // they carry over to the next strip. Other orders add directly to the kept sums.
        if (is_large) std::copy_n(to, next.columns * panel_width, of_image);
        kernels_.add(next);
        if (is_large) std::copy_n(of_image, next.columns * panel_width, to);
      });
    }
    // Other orders may keep several partial sums per tile. They are joined once, after the last
    // strip; the large order has nothing left to join here.
    const std::vector<pixel_chain> joined =
        is_large ? std::vector<pixel_chain>() : joined_chains(piece.order, false);
    for_each_tile([&](size_t w, size_t n, size_t tap, float* from) {
      const range columns = narrow.channels(n);
      // Without pixels, the kernel only follows the joining chains over the sums at `from`.
      kernels_.add({nullptr, nullptr, length(columns), nullptr, joined.data(), joined.size(), from});
      // At the last tap, all taps of these channels are joined. Going back `tap` blocks leads to
      // the first: with 9 taps, from block 8 to block 0.
      if (tap + 1 == taps) write(piece, wide.channels(w), columns, from - tap * kept, kept);
    });
  }

  // All taps of the weights between some channels, whose sums are `distance` floats apart.
  void write(const gradient_piece& piece, range wide, range narrow, const float* sums, size_t distance) const {
    // Distances in the weights, ordered [output][input][row][column]. With 4 inputs and 9 taps,
    // neighbouring inputs are 9 floats apart and neighbouring outputs 36, so output 33, input 2,
    // tap 4 is at 33 * 36 + 2 * 9 + 4 = 1210 within the group.
    const size_t input = shape_.taps(), output = shape_.inputs * input,
                 wide_step = pieces_.are_outputs_wide ? output : input,
                 narrow_step = pieces_.are_outputs_wide ? input : output;
    float* const first = result_ + piece.group * shape_.outputs * output + piece.taps.begin;
    // Sums have the wide channels side by side, but weights have the taps side by side, hence the
    // transposition. It covers length(wide) lanes, so unused lanes of a partial panel are not
    // written.
    for (size_t n = narrow.begin; n < narrow.end; ++n, sums += panel_width)
      transpose_2d(sizeof(float), length(wide), length(piece.taps), sums, distance,
                   first + wide.begin * wide_step + n * narrow_step, wide_step);
  }

  const pixel_kernels& kernels_ = for_this_processor(pixel_table);
  const convolution_shape shape_;                      // without what no tap meets
  float* const result_;
  const bool is_point_;
  const channel_planes images_, slopes_;
  // Must be declared after `shape_` and `is_point_`, from which it is initialized.
  const gradient_pieces pieces_;
};

}  // namespace

int gather_weight_gradient(const convolution_shape& shape, const float* images, const float* slopes, float* result) {
  // A sum over no images is 0, so the gradient is cleared without planning any pieces.
  if (shape.images == 0)
    return std::fill_n(result, shape.groups * shape.outputs * shape.inputs * shape.taps(), 0.0f), 0;
  try {
    weight_gradient(shape, images, slopes, result).run();
    return 0;
  } catch (const std::bad_alloc&) {
    return -1;
  }
}

}  // namespace velt
