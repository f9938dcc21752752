#include "kernels/convolution/gradient/chain_terms.h"

#include <algorithm>

namespace velt {
namespace {

// The element of the input under one place of an output's window.
size_t input_at(const window_axis& axis, size_t output, size_t place) {
  return static_cast<size_t>(static_cast<int64_t>(output) * axis.step - axis.before +
                             static_cast<int64_t>(place) * axis.dilation);
}

std::vector<pixel_chain> kept_chains(gradient_order order) {
  std::vector<pixel_chain> chains(chains_of(order));
  for (size_t i = 0; i < chains.size(); ++i)
    chains[i].start = static_cast<int16_t>(i), chains[i].place = static_cast<uint16_t>(i);
  return chains;
}

template <class F> void for_each_place(const pixel_line& line, F&& f) {
  for (size_t i = 0; i < line.count; ++i) f(line.first + i * line.step);
}

}  // namespace

term chain_terms::factors_at(size_t output, size_t input) const {
  const auto out = static_cast<int32_t>(output * widths_.outputs), in = static_cast<int32_t>(input * widths_.inputs);
  return widths_.are_outputs_wide ? term{out, in} : term{in, out};
}

void chain_terms::list(gradient_order order, bool in_fours, range taps, const pixel_strip& strip) {
  const pixel_area &outputs = strip.outputs, &inputs = strip.inputs;
  const std::array steps = {length(outputs.images), outputs.image_step(), outputs.row_step(), inputs.image_step(),
                            inputs.row_step()};
  if (steps != steps_) terms_.clear(), patterns_.clear(), steps_ = steps;
  chains_.clear(), ends_.clear();
  const std::vector<pixel_chain> all =
      strip.ends_chains ? joined_chains(order, false, !strip.is_first) : kept_chains(order);
  for (size_t tap = taps.begin; tap < taps.end; ++tap) {
    list_tap(all, order, in_fours, tap, strip);
    ends_.push_back(chains_.size());
  }
}

void chain_terms::list_tap(const std::vector<pixel_chain>& all, gradient_order order, bool in_fours, size_t tap,
                           const pixel_strip& strip) {
  const auto window = static_cast<size_t>(shape_.columns.window);
  const pixel_area &outputs = strip.outputs, &inputs = strip.inputs;
  const range met = outputs_meeting(shape_.rows, tap / window),
              columns = outputs_meeting(shape_.columns, tap % window);
  const size_t row = std::max(met.begin, outputs.rows.begin), end = std::min(met.end, outputs.rows.end),
               rows = row < end && columns.begin < columns.end ? end - row : 0;
  for (size_t i = 0; i < all.size(); ++i) {
    pixel_chain chain = all[i];
    const pixel_grids grids = is_point_ && !goes_by_image(order)
                                  ? grids_of_points(order, i, rows * length(columns), in_fours)
                                  : grids_of(order, i, rows, length(columns), strip.pass);
    if (!grids.empty()) {
      const size_t image = outputs.images.begin, y = row + grids[0].rows.first,
                   x = columns.begin + grids[0].columns.first;
      const term first = factors_at(
          outputs.pixel(image, y, x),
          inputs.pixel(image, input_at(shape_.rows, y, tap / window), input_at(shape_.columns, x, tap % window)));
      const pattern& shared = pattern_of(order, grids, strip);
      chain.wide = first.wide, chain.one = first.one, chain.first = shared.first, chain.count = shared.count;
    }
    if (!grids.empty() || strip.ends_chains) chains_.push_back(chain);
  }
}

const chain_terms::pattern& chain_terms::pattern_of(gradient_order order, pixel_grids grids, const pixel_strip& strip) {
  const size_t row = grids[0].rows.first, column = grids[0].columns.first;
  for (pixel_grid& grid : grids) grid.rows.first -= row, grid.columns.first -= column;
  const auto known = std::ranges::find_if(patterns_, [&](const pattern& p) { return p.grids == grids; });
  if (known != patterns_.end()) return *known;

  const bool by_rows = walks_rows(order) && !is_point_;
  const size_t first = terms_.size(), images = length(strip.outputs.images);
  const pixel_area &outputs = strip.outputs, &inputs = strip.inputs;
  const auto add = [&](size_t image, size_t y, size_t x) {
    terms_.push_back(factors_at(image * outputs.image_step() + y * outputs.row_step() + x,
                                image * inputs.image_step() +
                                    y * static_cast<size_t>(shape_.rows.step) * inputs.row_step() +
                                    x * static_cast<size_t>(shape_.columns.step)));
  };
  if (by_rows)
    for (const pixel_grid& grid : grids)
      for_each_place(grid.rows, [&](size_t y) {
        for_each_place(grid.columns, [&](size_t x) {
          for (size_t image = 0; image < images; ++image) add(image, y, x);
        });
      });
  else
    for (size_t image = 0; image < images; ++image)
      for (const pixel_grid& grid : grids)
        for_each_place(grid.rows, [&](size_t y) { for_each_place(grid.columns, [&](size_t x) { add(image, y, x); }); });
  patterns_.push_back({grids, static_cast<uint32_t>(first), static_cast<uint32_t>(terms_.size() - first)});
  // Behind the last term the next chain is read ahead: in large images it mostly begins a row further.
  const size_t rows = order == gradient_order::large;
  const term step = factors_at(rows * outputs.row_step(),
                               rows * static_cast<size_t>(shape_.rows.step) * inputs.row_step());
  for (size_t i = 0, last = terms_.size() - 1; i < pixels_read_ahead; ++i) {
    const term next = terms_[std::min(first + i, last)];
    terms_.push_back({next.wide + step.wide, next.one + step.one});
  }
  return patterns_.back();
}

std::vector<pixel_chain> joined_chains(gradient_order order, bool were_kept, bool is_more) {
  std::vector<pixel_chain> chains = kept_chains(order);
  uint16_t top = is_more;
  for (size_t i = 0; i < chains.size(); ++i) {
    pixel_chain& chain = chains[i];
    if (order == gradient_order::large && i == corner) {
      chain.place = static_cast<uint16_t>(top - 1);
      chain.start = static_cast<int16_t>(top - 1);
      continue;
    }
    if (!were_kept) chain.start = no_tile;
    chain.place = top;
    chain.joined = static_cast<uint16_t>(joined_with(order, i) + (is_more && i + 1 == chains.size()));
    top = static_cast<uint16_t>(top + 1 - chain.joined);
  }
  return chains;
}

}  // namespace velt
