/*
 * Crops boxes out of images, resizes the crops by sampling between pixels, and adds gradients of
 * such crops back to the images. Rows of numbers first become boxes in pixels. `for_each_crop`
 * then has one `crop_grid` place the pixels of each box, and passes it on with an image and the
 * part of the output for it. Forward, the grid samples the image there, and threads share the
 * boxes. Backward, the same places say which four pixels a gradient is added to, in fp32 and only
 * in the rows and columns that boxes reach. `place` must come before `sample` or
 * `for_each_inside`.
 */
#include "ops/resize/crop.h"

#include "foundation/element.h"
#include "foundation/message.h"
#include "foundation/work_split.h"
#include "kernels/conversion/conversion.h"
#include "ops/data_movement/packed_floats.h"

#include <atomic>
#include <cmath>
#include <utility>

namespace velt {
namespace {

// The lowest bit of the mode says whether x comes before y, and modes from 2 on give a centre and
// a size instead of two corners. For example, mode 3 with {5, 4, 2, 6} is centred at x 5 and y 4,
// 2 wide and 6 high, so that x goes from 4 to 6 and y from 1 to 7 before scaling.
crop_box make_crop_box(const crop_resize_parameters& crop, const float (&a)[4], int64_t height, int64_t width) {
  const bool by_centre = crop.box_coordinate_mode >= 2, x_first = crop.box_coordinate_mode % 2;
  const auto side = [&](size_t i, int64_t n, float& start, float& end) {
    start = by_centre ? a[i] - a[i + 2] * 0.5f : a[i];
    end = by_centre ? a[i] + a[i + 2] * 0.5f : a[i + 2];
    // Normalized coordinates go from the first pixel to the last, hence n - 1: with 9 rows and a
    // spatial scale of 1, 0.5 is row 4.
    const float scale =
        crop.normalized_coordinates & 1 ? crop.spatial_scale * static_cast<float>(n - 1) : crop.spatial_scale;
    start *= scale, end *= scale;
  };
  crop_box box{};
  // `x_first` serves as an index here: y starts at element 1 if x comes first, and at element 0
  // otherwise.
  side(x_first, height, box.y_start, box.y_end);
  side(!x_first, width, box.x_start, box.x_end);
  return box;
}

// Where each row or column of the result lies in an image of `in` elements; false for an unknown sampling mode.
using crop_positions = std::vector<float>;
bool crop_sample_positions(uint32_t mode, float start, float end, int64_t in, crop_positions& positions) {
  const double s = start, e = end, n = static_cast<double>(in), m = static_cast<double>(positions.size());
  const auto fill = [&](auto&& place) {
    for (size_t i = 0; i < positions.size(); ++i) positions[i] = static_cast<float>(place(static_cast<double>(i)));
    return true;
  };
  const auto steps = [&](double first, double step) {
    return fill([=](double i) { return std::fma(i, step, first); });
  };
  switch (mode) {
    // Both ends of the box count as whole pixels, so a box from 2 to 5 is 4 wide: two places are 2
    // and 4, and four places are 2, 3, 4 and 5.
    case 0: return steps(s, m > 1 ? (e - s + 1) / m : 0);        // as many pixels as the box has
    case 1:
    case 3:
      // The first place is the start of the box and the last one its end. A single place would
      // divide by 0 below, so it is the middle of the box in mode 1 and its start in mode 3.
      if (m == 1) return steps(mode == 1 ? (s + e) * 0.5 : s, 0);
      // One division, so that places on a pixel are exact: one just in front of the first pixel would be outside.
      return fill([=](double i) { return (s * (m - 1 - i) + e * i) / (m - 1); });
    // This ignores the box and spreads the places over the whole image: 8 pixels and 4 places give
    // 0.5, 2.5, 4.5 and 6.5. With more places than pixels the first one is negative, such as -0.25
    // for 4 pixels and 8 places, and so counts as outside.
    case 2: return fill([=](double i) { return ((2 * i + 1) * n - m) / (2 * m); });
    case 4: {
      // Places are the middles of m equal parts: a box from 2 to 6 with 4 places gives 2.5, 3.5,
      // 4.5 and 5.5. A box that is narrower than 1, or ends before it starts, is treated as 1
      // wide.
      const double step = std::max(e - s, 1.0) / m;
      return steps(std::fma(step, 0.5, s), step);
    }
    default: return false;
  }
}

// Places up to the last element are inside; a NaN is not.
bool is_inside(float at, int64_t n) { return at >= 0 && at + 1 <= static_cast<float>(n); }

// Where the pixels of a crop lie; those outside the image have no neighbours at all. Rows without gaps are one line.
class crop_grid {
 public:
  // The sizes and strides of `part` must hold for all parts that the grid is used with. If there
  // are gaps between rows, each row of places is rounded up to whole blocks of 8, so that it
  // starts at a block of its own: with 10 columns `line_` is 16, and row 2 starts at block 4.
  explicit crop_grid(const pixel_planes& part)
      : ys_(static_cast<size_t>(part.height)), xs_(static_cast<size_t>(part.width)),
        is_one_line_(part.row == part.width * part.column),
        line_(is_one_line_ ? xs_.size() : align_up(xs_.size(), size_t{8})) {}

  // False for an unknown sampling mode.
  bool place(const crop_resize_parameters& crop, const crop_box& box, const view& in) {
    // The places of the previous box are overwritten below, so the next `find` has to search
    // again.
    is_found_ = false;
    return crop_sample_positions(crop.sampling_mode, box.y_start, box.y_end, static_cast<int64_t>(in.size[2]), ys_) &&
           crop_sample_positions(crop.sampling_mode, box.x_start, box.x_end, static_cast<int64_t>(in.size[3]), xs_);
  }

  void sample(const pixel_planes& part, const pixel_planes& image, float padding) {
    // The short way reads the image as fp32 too, although only the type of the part is tested, so
    // both must have the same type. It takes no padding value, hence every place must be inside.
    // Columns that run backwards, as in mode 1 with the end before the start, take the general
    // way. `front` and `back` need at least one row and one column.
    if (part.type == VELTDataTypeFloat32 && part.column == 1 && image.column == 1 && xs_.front() <= xs_.back() &&
        lie_inside(xs_, image.width) && lie_inside(ys_, image.height))
      return sample_rows(part, image);
    find(image);
    const pixel_method method{pixel_blend::products, false, padding};
    // Rows have no filler here, so the size of `all_xs_` is the number of pixels, and one call
    // writes them all.
    if (is_one_line_) return sample_pixels(part, 0, all_xs_.size(), image, pixels_.data(), method);
    for (size_t row = 0; row < ys_.size(); ++row)
      sample_pixels(part, static_cast<ptrdiff_t>(row) * part.row, xs_.size(), image, pixels_.data() + row * line_ / 8,
                    method);
  }

  // Calls f(row, column, block, place in the block) for the pixels inside the image.
  template <class F> void for_each_inside(const pixel_planes& image, F&& f) {
    find(image);
    for (size_t row = 0; row < ys_.size(); ++row)
      for (size_t k = 0; k < xs_.size(); ++k) {
        const size_t i = row * line_ + k;
        const pixel_block& block = pixels_.data()[i / 8];
        // Pixels that `find` has left out are recognized by a negative place. Filler at the end of
        // a row is never reached, because k stops at the real width.
        if (block.upper_left[i % 8] >= 0) f(static_cast<ptrdiff_t>(row), static_cast<ptrdiff_t>(k), block, i % 8);
      }
  }

 private:
  // Steps are equal, so that the others lie between the first and the last place.
  static bool lie_inside(const crop_positions& places, int64_t n) {
    return is_inside(places.front(), n) && is_inside(places.back(), n);
  }

  // Without asking where each pixel lies: their columns are the same in every row.
  void sample_rows(const pixel_planes& part, const pixel_planes& image) {
    // Taps come in blocks of 16, and the last column is repeated to fill the last block. With 20
    // columns there are 2 blocks, and entries 20 to 31 repeat column 19.
    taps_.resize((xs_.size() + 15) / 16);
    for (size_t i = 0; i < 16 * taps_.size(); ++i) {
      const float x = xs_[std::min(i, xs_.size() - 1)];
      // No place is negative here, so the cast rounds down: 2.75 becomes place 2 and weight 0.75.
      const auto place = static_cast<int32_t>(x);
      taps_[i / 16].places[i % 16] = place, taps_[i / 16].weights[i % 16] = x - static_cast<float>(place);
    }
    rows_.clear();
    for (const float y : ys_) {
      // The last row has none below it, so `lower` stays on it instead of pointing past the image;
      // the weight is 0 then.
      const auto upper = static_cast<ptrdiff_t>(y), lower = std::min<ptrdiff_t>(upper + 1, image.height - 1);
      rows_.push_back({upper * image.row, lower * image.row, y - static_cast<float>(upper)});
    }
    for (size_t i = 0; i < part.channels; ++i) {
      const auto c = static_cast<ptrdiff_t>(i);
      for_this_processor(sampling_kernels_of)
          .cross({reinterpret_cast<const float*>(image.data) + c * image.channel, static_cast<size_t>(image.width),
                  rows_.data(), rows_.size(), taps_.data(), xs_.size(),
                  reinterpret_cast<float*>(part.data) + c * part.channel, part.row});
    }
  }

  void find(const pixel_planes& image) {
    // The images of a box come one after the other and have the same strides, so what was found
    // for the first one serves for the others until `place` is called again.
    if (std::exchange(is_found_, true)) return;
    all_ys_.resize(ys_.size() * line_), all_xs_.resize(all_ys_.size());
    for (size_t row = 0; row < ys_.size(); ++row) {
      // The filler gets the row's y as well, while its x keeps the 0 from `resize`.
      std::fill_n(all_ys_.begin() + static_cast<ptrdiff_t>(row * line_), line_, ys_[row]);
      std::ranges::copy(xs_, all_xs_.begin() + static_cast<ptrdiff_t>(row * line_));
    }
    pixels_.find(image.plane(pixel_padding::border), all_xs_, all_ys_);
    for (size_t i = 0; i < all_xs_.size(); ++i)
      if (!is_inside(all_ys_[i], image.height) || !is_inside(all_xs_[i], image.width)) pixels_.leave_out(i);
  }

  crop_positions ys_, xs_;
  bool is_one_line_;
  size_t line_;                          // places from one row to the next
  crop_positions all_ys_, all_xs_;
  found_pixels pixels_;
  bool is_found_ = false;                // whether the last three are those of the box
  std::vector<tap_block> taps_;
  std::vector<crossed_row> rows_;
};

// Calls f(image, part, grid) for every pair of an image in `in` and a part of `out`, box by box.
template <class F>
int for_each_crop(const crop_resize_parameters& crop, const std::vector<crop_box>& boxes, range some, bool has_items,
                  const view& in, const view& out, F&& f) {
  // `channels` is the index of the channel dimension in `out`. It only makes sense for the ranks 4
  // and 5, so the test below must compare the rank before it uses the index.
  const size_t channels = out.rank - 3, images = has_items ? 1 : in.size[0];       // that every box has in `out`
  if (in.rank != 4 || !(out.rank == 4 ? has_items : out.rank == 5 && out.size[1] == images) ||
      out.size[0] != boxes.size() || out.size[channels] != in.size[1])
    return -1;
  // The grid keeps its buffers from box to box. It belongs to this call, so calls on several
  // threads don't share any.
  crop_grid grid(pixel_planes(out, channels, 0));
  for (size_t k = some.begin; k < some.end; ++k) {
    const crop_box& box = boxes[k];
    if (!grid.place(crop, box, in)) return refuse_with_errno("VELT Crop Resize: sampling mode not supported");
    for (size_t i = 0; i < images; ++i) {
      const uint64_t item = has_items ? box.item : i;
      // The part for an image that doesn't exist is left as it is: it isn't even filled with the
      // padding value.
      if (item >= in.size[0]) continue;
      const ptrdiff_t part = static_cast<ptrdiff_t>(k) * out.stride[0] +
                             (out.rank == 5 ? static_cast<ptrdiff_t>(i) * out.stride[1] : 0);
      f(pixel_planes(in, 1, static_cast<ptrdiff_t>(item) * in.stride[0]), pixel_planes(out, channels, part), grid);
    }
  }
  return 0;
}

}  // namespace

// Returns one box per row of `boxes`. The index of the image is cut to a whole number: 2.9 gives 2
// and -0.5 gives 0, while -1 or a NaN gives the greatest `uint64_t`, which `for_each_crop` skips.
std::vector<crop_box> read_crop_boxes(const crop_resize_parameters& crop, const view& boxes, int64_t height,
                                      int64_t width) {
  std::vector<crop_box> result(boxes.size[0]);
  const size_t given = boxes.size[1];
  for (size_t k = 0; k < result.size(); ++k) {
    float values[5] = {};
    for (size_t i = 0; i < given; ++i) {
      const ptrdiff_t place = static_cast<ptrdiff_t>(k) * boxes.stride[0] + static_cast<ptrdiff_t>(i) * boxes.stride[1];
      // Rows are aligned to the end of `values`, so a row of 4 fills elements 1 to 4 and leaves
      // the index at 0, and a row of 5 also sets the index. Longer rows would not fit.
      convert_elements(1, boxes.data_type, element_at(boxes, place), VELTDataTypeFloat32, values + 5 - given + i);
    }
    result[k] = make_crop_box(crop, {values[1], values[2], values[3], values[4]}, height, width);
    // What is no number above -1 names an image that doesn't exist.
    result[k].item =
        values[0] > -1 && values[0] < 0x1p62f ? static_cast<uint64_t>(std::max(values[0], 0.0f)) : ~uint64_t{0};
  }
  return result;
}

int crop_images(const crop_resize_parameters& crop, const std::vector<crop_box>& boxes, bool has_items, const view& in,
                const view& out, bool single_thread) {
  // Several threads may store a failure; whichever comes last is returned.
  std::atomic<int> result = 0;
  // Without boxes there is nothing to divide by. Returning for empty crops also ensures that a
  // grid has at least one row and one column.
  const size_t count = boxes.size(), elements = count ? element_count(out) / count : 0;
  if (elements == 0) return 0;
  for_each_piece(split_groups(count, 1, elements, single_thread), 1, 0, [&](range some, size_t, size_t) {
    const int failure = for_each_crop(crop, boxes, some, has_items, in, out,
                                      [&](const pixel_planes& image, const pixel_planes& part, crop_grid& grid) {
      grid.sample(part, image, crop.pad_value);
    });
    if (failure) result = failure;
  });
  return result;
}

namespace {

// Adds what a part of `out_delta` says of its pixels to an image of floats.
template <class T> void add_crop(const pixel_planes& image, const pixel_planes& part, crop_grid& grid) {
  // The weights are rounded to the type of the gradient, though the sums are fp32. For float this
  // changes nothing.
  const auto round = [](float x) { return to_float(from_float<T>(x)); };
  grid.for_each_inside(image, [&](ptrdiff_t row, ptrdiff_t column, const pixel_block& block, size_t i) {
    const float right = round(block.x[i]), left = round(1 - right), down = round(block.y[i]), up = round(1 - down);
    // The shares are the weights of sampling in reverse: with x 0.25 and y 0.5, a gradient of 8
    // adds 3 to both left pixels and 1 to both right ones.
    const struct {
      int64_t place;
      float y, x;
    } shares[] = {{block.upper_left[i], up, left},
                  {block.upper_right[i], up, right},
                  {block.lower_left[i], down, left},
                  {block.lower_right[i], down, right}};
    for (size_t c = 0; c < image.channels; ++c) {
      const auto channel = static_cast<ptrdiff_t>(c);
      const float g = to_float(
          reinterpret_cast<const T*>(part.data)[channel * part.channel + row * part.row + column * part.column]);
      float* const plane = reinterpret_cast<float*>(image.data) + channel * image.channel;
      for (const auto& share : shares) plane[share.place] += g * share.y * share.x;
    }
  });
}

// The rows or columns of the images that boxes reach.
range find_reached(const crop_resize_parameters& crop, const std::vector<crop_box>& boxes, size_t in, size_t out,
                   float crop_box::*start, float crop_box::*end) {
  // Starts as an inverted range, so that the first place inside sets both ends.
  range reached{in, 0};
  crop_positions positions(out);
  for (const crop_box& box : boxes) {
    // The result can be ignored: for an unknown mode the positions stay 0, and `for_each_crop`
    // reports the failure later.
    crop_sample_positions(crop.sampling_mode, box.*start, box.*end, static_cast<int64_t>(in), positions);
    for (const float at : positions)
      if (is_inside(at, static_cast<int64_t>(in))) {
        const auto first = static_cast<size_t>(at);
        // Two pixels count even if the place is exactly on one, because `add_crop` adds to all
        // four neighbours whatever their weights are. Of 8 pixels, 3.5 reaches 3 and 4, and 7
        // reaches only 7.
        reached = {std::min(reached.begin, first), std::max(reached.end, std::min(first + 2, in))};
      }
  }
  // If nothing was reached, the inverted range must not get out, because the caller subtracts its
  // begin from its end.
  return reached.end ? reached : range{};
}

}  // namespace

int crop_images_backward(const crop_resize_parameters& crop, const std::vector<crop_box>& boxes, bool has_items,
                         const view& in_delta, const view& out_delta) {
  const size_t rank = out_delta.rank, channels = in_delta.size[1];
  const range rows = find_reached(crop, boxes, in_delta.size[2], out_delta.size[rank - 2], &crop_box::y_start,
                                  &crop_box::y_end),
              columns = find_reached(crop, boxes, in_delta.size[3], out_delta.size[rank - 1], &crop_box::x_start,
                                     &crop_box::x_end);
  // Some channels at a time: sums that are rounded at the end stay in the second cache.
  constexpr size_t near_floats = 1 << 17;
  // For example, 2 images with 128 reached rows and columns have 32768 reached pixels, so 4
  // channels are summed at a time. At least one channel is taken, so that the loop advances.
  const size_t reached = in_delta.size[0] * (rows.end - rows.begin) * (columns.end - columns.begin),
               together = in_delta.data_type == VELTDataTypeFloat32
                              ? channels
                              : std::max<size_t>(near_floats / std::max<size_t>(reached, 1), 1);
  int status = 0;
  for (size_t first = 0; first < channels && status == 0; first += together) {
    // Narrowing changes the views, so each round starts from the whole ones.
    view in = in_delta, out = out_delta;
    const size_t count = std::min(together, channels - first);
    advance(in, narrow(in, 1, first, count)), advance(out, narrow(out, rank - 3, first, count));
    advance(in, narrow(in, 2, rows.begin, rows.end - rows.begin));
    advance(in, narrow(in, 3, columns.begin, columns.end - columns.begin));
    sum_in_floats(in, [&](view sums) {
      // Boxes have their places in whole images.
      advance(sums, -static_cast<ptrdiff_t>(rows.begin) * sums.stride[2] -
                        static_cast<ptrdiff_t>(columns.begin) * sums.stride[3]);
      // The view now claims whole images, but only the reached rows and columns have memory behind
      // them. `find_reached` must therefore cover every pixel that `add_crop` writes to.
      sums.size[2] = in_delta.size[2], sums.size[3] = in_delta.size[3];
      // All boxes run in one piece, because boxes can overlap, and threads would then add to the
      // same pixels.
      status = for_each_crop(crop, boxes, {0, boxes.size()}, has_items, sums, out,
                             [&](const pixel_planes& image, const pixel_planes& part, crop_grid& grid) {
        if (part.type == VELTDataTypeFloat32) add_crop<float>(image, part, grid);
        else if (part.type == VELTDataTypeFloat16) add_crop<half>(image, part, grid);
        else add_crop<bf16>(image, part, grid);
      });
    });
  }
  return status;
}

}  // namespace velt
