/*
 * Lists for each tap of a window which pairs of output and input pixels its gradient sums, and
 * which tiles the partial sums start from and end in. list() plans the tiles, list_tap() cuts each
 * chain to the rows of the strip, and pattern_of() writes the terms relative to the chain's first
 * pixel, so that chains that differ only in where they begin can share them. The lists are kept
 * until a strip lies differently.
 */
#include "kernels/convolution/gradient/chain_terms.h"

#include <algorithm>

namespace velt {
namespace {

// Chains that add up to the gradient of a weight. `is_more`: the first tile has the sum of the images before, to which
// the result is added.
std::vector<pixel_chain> joined_chains(gradient_order order, bool is_more) {
  std::vector<pixel_chain> chains(chains_of(order));
  // The first free tile: tiles are used like a stack.
  size_t top = is_more;
  for (size_t i = 0; i < chains.size(); ++i) {
    // The corner carries on the sum in the topmost used tile, so it takes no new one.
    const bool goes_on = order == gradient_order::large && i == corner;
    const auto place = static_cast<uint16_t>(top - goes_on),
               joined = static_cast<uint16_t>(joined_with(order, i) + (is_more && i + 1 == chains.size()));
    chains[i] = {0, 0, 0, 0, goes_on ? static_cast<int16_t>(place) : no_tile, place, joined};
    // A chain in tile 3 that joins 2 leaves tiles 0 and 1 in use, so the next chain gets tile 2.
    top = place + 1u - joined;
  }
  return chains;
}

template <class F> void for_each_place(const pixel_line& line, F&& f) {
  for (size_t i = 0; i < line.count; ++i) f(line.first + i * line.step);
}

}  // namespace

term chain_terms::factors_at(size_t output, size_t input) const {
  // `wide` belongs to whichever side is in the lanes, so the pixels change places if that is the
  // inputs.
  if (!widths_.are_outputs_wide) std::swap(output, input);
  return {static_cast<int32_t>(output * widths_.wide), static_cast<int32_t>(input * widths_.one)};
}

// place_ holds neither the part nor the taps, so an object has to get the same ones in each call,
// or it would keep chains that belong to others.
void chain_terms::list(const gradient_part& part, range taps, const pixel_strip& strip) {
  const pixel_area &outputs = strip.outputs, &inputs = strip.inputs;
  // Strips that lie like the one before have the same chains: most of a large image, whose rows go to eight of them in
  // turn, and all small images but the first.
  const window_axis& axis = shape_.rows;
  // Input rows that the outputs need if none is cut off at an edge: 8 rows with step 1 and a span
  // of 3 need 7 + 3 = 10.
  const auto covered = (length(outputs.rows) - 1) * static_cast<size_t>(axis.step) +
                       static_cast<size_t>(window_span(axis));
  const bool are_all_inside = length(inputs.rows) == covered;
  const size_t turns = goes_by_image(part.order) ? 8 : 1;
  const std::array place = {length(outputs.images), are_all_inside ? outputs.rows.begin % turns : outputs.rows.begin,
                            length(outputs.rows), length(inputs.rows), outputs.columns.begin, outputs.columns.end,
                            strip.pass, size_t{strip.is_first}, size_t{strip.begins_chains}, size_t{strip.ends_chains}};
  if (!ends_.empty() && place == place_) return;
  place_ = place;
  terms_.clear(), patterns_.clear(), chains_.clear(), ends_.clear();
  std::vector<pixel_chain> all = joined_chains(part.order, !strip.is_first);
  // Sums that wait for the next strip stand behind that of the images before. Joined ones take places already read.
  if (!strip.ends_chains) all.resize(kept_chains(part.order));
  // In a strip that neither begins nor ends the chains, chain 0 starts from tile 1 and returns
  // there, joining nothing. Tile 0 is left to the images before.
  for (size_t i = 0; i < kept_chains(part.order); ++i) {
    if (!strip.begins_chains) all[i].start = static_cast<int16_t>(1 + i);
    if (!strip.ends_chains) all[i].place = static_cast<uint16_t>(1 + i), all[i].joined = 0;
  }
  for (size_t tap = taps.begin; tap < taps.end; ++tap) {
    list_tap(all, part, tap, strip);
    // Pushed even if the tap added no chains, since of_tap() finds taps by their number.
    ends_.push_back(chains_.size());
  }
}

void chain_terms::list_tap(const std::vector<pixel_chain>& all, const gradient_part& part, size_t tap,
                           const pixel_strip& strip) {
  const auto window = static_cast<size_t>(shape_.columns.window);
  const pixel_area &outputs = strip.outputs, &inputs = strip.inputs;
  // Taps are numbered row by row: in a window 3 wide, tap 5 is row 1, column 2.
  const range met = outputs_meeting(shape_.rows, tap / window),
              columns = outputs_meeting(shape_.columns, tap % window);
  // `end` is never before `first`, so a strip without outputs for this tap gives an empty range
  // and not a wrapped length.
  const size_t first = std::max(met.begin, outputs.rows.begin),
               end = std::max(first, std::min(met.end, outputs.rows.end));
  for (size_t i = 0; i < all.size(); ++i) {
    pixel_chain chain = all[i];
    const pixel_grids grids =
        grids_of(part, i, length(met), {first - met.begin, end - met.begin}, length(columns), strip.pass);
    if (!grids.empty()) {
      const size_t image = outputs.images.begin, y = met.begin + grids[0].rows.first,
                   x = columns.begin + grids[0].columns.first;
      const term start = factors_at(
          outputs.pixel(image, y, x),
          inputs.pixel(image, input_at(shape_.rows, y, tap / window), input_at(shape_.columns, x, tap % window)));
      // The reference lasts only until patterns_ grows, so its numbers are copied at once.
      const pattern& shared = pattern_of(part.order, grids, strip);
      chain.wide = start.wide, chain.one = start.one, chain.first = shared.first, chain.count = shared.count;
    }
    // An empty chain still has to set up its tile in the first strip and join others in the last.
    // In between it would only load and store the same tile, so it is left out.
    if (!grids.empty() || strip.begins_chains || strip.ends_chains) chains_.push_back(chain);
  }
}

const chain_terms::pattern& chain_terms::pattern_of(gradient_order order, pixel_grids grids, const pixel_strip& strip) {
  const size_t row = grids[0].rows.first, column = grids[0].columns.first;
  // A grid that begins before the first one gets a wrapped number, which the cast in `times` turns
  // into a negative distance: 3 - 8 becomes -5.
  for (pixel_grid& grid : grids) grid.rows.first -= row, grid.columns.first -= column;
  const auto known = std::ranges::find_if(patterns_, [&](const pattern& p) { return p.grids == grids; });
  if (known != patterns_.end()) return *known;

  const size_t first = terms_.size(), images = length(strip.outputs.images);
  size_t count = 0;
  for (const pixel_grid& grid : grids) count += images * grid.rows.count * grid.columns.count;
  patterns_.push_back({grids, static_cast<uint32_t>(first), static_cast<uint32_t>(count)});
  // Comes before `next` is taken, as growing may move the terms. Patterns hold indices for the
  // same reason.
  terms_.resize(first + count + pixels_read_ahead);
  term* next = terms_.data() + first;
  const pixel_area &outputs = strip.outputs, &inputs = strip.inputs;
  const term image = factors_at(outputs.image_step(), inputs.image_step()),
             row_step = factors_at(outputs.row_step(), static_cast<size_t>(shape_.rows.step) * inputs.row_step()),
             column_step = factors_at(1, static_cast<size_t>(shape_.columns.step));
  const auto times = [](size_t n, term step) {
    return term{static_cast<int32_t>(n) * step.wide, static_cast<int32_t>(n) * step.one};
  };
  const auto plus = [](term a, term b) { return term{a.wide + b.wide, a.one + b.one}; };
  // Either a place is listed for all images in a row, or image follows image. Both fill exactly
  // `count` terms.
  const size_t together = walks_rows(order) ? images : 1;
  for (size_t i = 0; i < images; i += together)
    for (const pixel_grid& grid : grids)
      for_each_place(grid.rows, [&](size_t y) {
        const term row_start = plus(times(i, image), times(y, row_step));
        for_each_place(grid.columns, [&](size_t x) {
          term at = plus(row_start, times(x, column_step));
          for (size_t n = 0; n < together; ++n, at = plus(at, image)) *next++ = at;
        });
      });
  // Behind the last term the next chain is read ahead: in large images it mostly begins a row further.
  const term step = order == gradient_order::large ? row_step : term{};
  // A chain shorter than the distance repeats its last term: with 2 terms, i runs over 0, 1, 1, 1.
  // `count` must not be 0, or count - 1 would wrap.
  for (size_t i = 0; i < pixels_read_ahead; ++i) *next++ = plus(terms_[first + std::min(i, count - 1)], step);
  return patterns_.back();
}

}  // namespace velt
