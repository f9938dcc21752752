#include "ops/sampling/crop.h"

#include "foundation/element.h"
#include "foundation/message.h"
#include "foundation/work_split.h"
#include "kernels/conversion/conversion.h"
#include "kernels/sampling/pixels.h"
#include "ops/data_movement/fill/fill_exec.h"
#include "ops/data_movement/packed_floats.h"

#include <atomic>
#include <bit>
#include <cmath>
#include <utility>

namespace velt {
namespace {

crop_box make_crop_box(const crop_resize_parameters& crop, const float (&a)[4], int64_t height, int64_t width) {
  const bool by_centre = crop.box_coordinate_mode >= 2, x_first = crop.box_coordinate_mode % 2;
  const auto side = [&](size_t i, int64_t n, float& start, float& end) {
    start = by_centre ? a[i] - a[i + 2] * 0.5f : a[i];
    end = by_centre ? a[i] + a[i + 2] * 0.5f : a[i + 2];
    const float scale =
        crop.normalized_coordinates & 1 ? crop.spatial_scale * static_cast<float>(n - 1) : crop.spatial_scale;
    start *= scale, end *= scale;
  };
  crop_box box{};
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
  // One division for each place, so that those on a pixel are exact: one just in front of the first would be outside.
  switch (mode) {
    case 0:                                                  // as many pixels as the box has
      return fill([=](double i) { return m == 1 ? s : (s * m + i * (e - s + 1)) / m; });
    case 1:
    case 3:
      if (m == 1) return fill([=](double) { return mode == 1 ? (s + e) * 0.5 : s; });
      return fill([=](double i) { return (s * (m - 1 - i) + e * i) / (m - 1); });
    case 2: return fill([=](double i) { return ((2 * i + 1) * n - m) / (2 * m); });
    case 4: return fill([=](double i) { return (2 * s * m + (2 * i + 1) * std::max(e - s, 1.0)) / (2 * m); });
    default: return false;
  }
}

// Places up to the last element are inside; a NaN is not.
bool is_inside(float at, int64_t n) { return at >= 0 && at + 1 <= static_cast<float>(n); }

float rounded_as(VELTDataType type, float x) {
  if (type == VELTDataTypeFloat32) return x;
  return type == VELTDataTypeFloat16 ? to_float(to_half(x)) : to_float(to_bf16(x));
}

// The rows or the columns of a crop. Places rise or fall all the way, so that those inside the image follow each other.
class crop_axis {
 public:
  explicit crop_axis(size_t outputs) : places_(outputs) {}

  size_t first = 0;                      // of those inside
  std::vector<pixel_pair> pairs;         // between which elements of the image they lie
  bool are_all_inside() const { return pairs.size() == places_.size(); }

  // The image has `size` elements, `distance` from each other. False for an unknown sampling mode.
  bool find(uint32_t mode, float start, float end, size_t size, ptrdiff_t distance, VELTDataType type) {
    const auto n = static_cast<int64_t>(size);
    if (!crop_sample_positions(mode, start, end, n, places_)) return false;
    pairs.clear();
    for (size_t i = 0; i < places_.size(); ++i) {
      if (!is_inside(places_[i], n)) continue;
      if (pairs.empty()) first = i;
      const float whole = std::floor(places_[i]), part = rounded_as(type, places_[i] - whole);
      // From 2^24 on, a place may have been rounded up to the image's end.
      const int64_t at = std::min(static_cast<int64_t>(whole), n - 1), next = std::min(at + 1, n - 1);
      pairs.push_back({at * distance, next * distance, rounded_as(type, 1 - part), part});
    }
    return true;
  }

 private:
  crop_positions places_;
};
struct crop_grid {
  crop_axis rows, columns;
};

// The last three dimensions of a tensor, channels, rows and columns, from an element on.
view planes_at(view v, ptrdiff_t offset) {
  v.data = element_ptr(v, offset);
  std::copy_n(v.size + v.rank - 3, 3, v.size), std::copy_n(v.stride + v.rank - 3, 3, v.stride);
  v.rank = 3;
  return v;
}

// Calls f(image, part, grid) for every pair of an image in `in` and a part of `out`, box by box.
template <class F>
int for_each_crop(const crop_resize_parameters& crop, const std::vector<crop_box>& boxes, range some, bool has_items,
                  const view& in, const view& out, F&& f) {
  const size_t images = has_items ? 1 : in.size[0];                              // that every box has in `out`
  if (in.rank != 4 || !(out.rank == 4 ? has_items : out.rank == 5 && out.size[1] == images) ||
      out.size[0] != boxes.size() || out.size[out.rank - 3] != in.size[1])
    return -1;
  crop_grid grid{crop_axis(out.size[out.rank - 2]), crop_axis(out.size[out.rank - 1])};
  for (size_t k = some.begin; k < some.end; ++k) {
    const crop_box& box = boxes[k];
    if (!grid.rows.find(crop.sampling_mode, box.y_start, box.y_end, in.size[2], in.stride[2], out.data_type) ||
        !grid.columns.find(crop.sampling_mode, box.x_start, box.x_end, in.size[3], in.stride[3], out.data_type))
      return refuse_with_errno("VELT Crop Resize: sampling mode not supported");
    for (size_t i = 0; i < images; ++i) {
      const uint64_t item = has_items ? box.item : i;
      if (item >= in.size[0]) continue;
      const ptrdiff_t part = static_cast<ptrdiff_t>(k) * out.stride[0] +
                             (out.rank == 5 ? static_cast<ptrdiff_t>(i) * out.stride[1] : 0);
      f(planes_at(in, static_cast<ptrdiff_t>(item) * in.stride[0]), planes_at(out, part), std::as_const(grid));
    }
  }
  return 0;
}

}  // namespace

std::vector<crop_box> read_crop_boxes(const crop_resize_parameters& crop, const view& boxes, int64_t height,
                                      int64_t width) {
  std::vector<crop_box> result(boxes.size[0]);
  const size_t given = boxes.size[1];
  for (size_t k = 0; k < result.size(); ++k) {
    float values[5] = {};
    for (size_t i = 0; i < given; ++i) {
      const ptrdiff_t place = static_cast<ptrdiff_t>(k) * boxes.stride[0] + static_cast<ptrdiff_t>(i) * boxes.stride[1];
      convert_elements(1, boxes.data_type, element_ptr(boxes, place), VELTDataTypeFloat32, values + 5 - given + i);
    }
    result[k] = make_crop_box(crop, {values[1], values[2], values[3], values[4]}, height, width);
    // What is no number above -1 names an image that doesn't exist.
    result[k].item =
        values[0] > -1 && values[0] < 0x1p62f ? static_cast<uint64_t>(std::max(values[0], 0.0f)) : ~uint64_t{0};
  }
  return result;
}

namespace {

void sample_crop(const view& part, const view& image, const crop_grid& grid, float padding) {
  if (!grid.rows.are_all_inside() || !grid.columns.are_all_inside()) {
    std::byte element[sizeof(float)];
    convert_elements(1, VELTDataTypeFloat32, &padding, part.data_type, element);
    fill_view(part, element);
  }
  const std::vector<pixel_pair>&rows = grid.rows.pairs, &columns = grid.columns.pairs;
  const std::vector<crossed_columns> blocks = in_blocks(columns);
  const ptrdiff_t first = static_cast<ptrdiff_t>(grid.rows.first) * part.stride[1] +
                          static_cast<ptrdiff_t>(grid.columns.first) * part.stride[2];
  constexpr size_t few = 1024;           // pixels, whose neighbours stay in the first cache until they are used
  const ptrdiff_t next = image.stride[0] > 16 && rows.size() * columns.size() < few ? image.stride[0] : 0;
  const auto cross = sampling_kernels_for(part.data_type).cross;
  for (size_t i = 0; i < part.size[0]; ++i) {
    const auto c = static_cast<ptrdiff_t>(i);
    cross({element_ptr(image, c * image.stride[0]), next, rows.data(), rows.size(), blocks.data(), columns.size(),
           element_ptr(part, c * part.stride[0] + first), part.stride[1], part.stride[2]});
  }
}

}  // namespace

int crop_images(const crop_resize_parameters& crop, const std::vector<crop_box>& boxes, bool has_items, const view& in,
                const view& out, bool single_thread) {
  std::atomic<int> result = 0;
  const size_t count = boxes.size(), elements = count ? element_count(out) / count : 0;
  if (elements == 0) return 0;
  const auto sample = [&](const view& image, const view& part, const crop_grid& grid) {
    sample_crop(part, image, grid, crop.pad_value);
  };
  for_each_chunk(split_groups(count, 1, elements, single_thread), 1, 0, [&](range some, size_t, size_t) {
    if (const int failure = for_each_crop(crop, boxes, some, has_items, in, out, sample)) result = failure;
  });
  return result;
}

namespace {

// Adds what a part of `out_delta` says of its pixels to some channels of an image of floats.
template <class T> void add_crop(const view& image, const view& part, const crop_grid& grid, range channels) {
  const T* in_row = static_cast<const T*>(part.data) + static_cast<ptrdiff_t>(grid.rows.first) * part.stride[1] +
                    static_cast<ptrdiff_t>(grid.columns.first) * part.stride[2];
  // Weights are copies, which no sum can overwrite.
  for (const pixel_pair row : grid.rows.pairs) {
    const T* at = in_row;
    for (const pixel_pair column : grid.columns.pairs) {
      for (size_t i = channels.begin; i < channels.end; ++i) {
        const auto c = static_cast<ptrdiff_t>(i);
        const float x = to_float(at[c * part.stride[0]]);
        float* const plane = static_cast<float*>(image.data) + c * image.stride[0];
        plane[row.first + column.first] += x * row.first_weight * column.first_weight;
        plane[row.first + column.second] += x * row.first_weight * column.second_weight;
        plane[row.second + column.first] += x * row.second_weight * column.first_weight;
        plane[row.second + column.second] += x * row.second_weight * column.second_weight;
      }
      at += part.stride[2];
    }
    in_row += part.stride[1];
  }
}

// The same for all channels: as many planes at a time as the first cache takes, in which pixels have the same places if
// planes lie a multiple of 4 KB apart.
template <class T> void add_crop(const view& image, const view& part, const crop_grid& grid) {
  const int same_places = std::min(std::countr_zero(static_cast<size_t>(image.stride[0])), 10);
  const size_t n = image.size[0], together = size_t{8} << (10 - same_places);
  for (size_t first = 0; first < n; first += together)
    add_crop<T>(image, part, grid, {first, std::min(n, first + together)});
}

// The rows or columns of the images that boxes reach.
range find_reached(const crop_resize_parameters& crop, const std::vector<crop_box>& boxes, size_t in, size_t out,
                   float crop_box::*start, float crop_box::*end) {
  range reached{in, 0};
  crop_axis axis(out);
  for (const crop_box& box : boxes) {
    axis.find(crop.sampling_mode, box.*start, box.*end, in, 1, VELTDataTypeFloat32);
    for (const pixel_pair& pair : axis.pairs)
      reached = {std::min(reached.begin, static_cast<size_t>(pair.first)),
                 std::max(reached.end, static_cast<size_t>(pair.second) + 1)};
  }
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
  // Some channels at a time: sums that are rounded at the end stay in the second cache. Where channels lie side by side,
  // each time fetches all of them, and the last cache has to do.
  const size_t near_floats = in_delta.stride[1] == 1 ? 1 << 22 : 1 << 17;
  const size_t reached = in_delta.size[0] * (rows.end - rows.begin) * (columns.end - columns.begin),
               together = in_delta.data_type == VELTDataTypeFloat32
                              ? channels
                              : std::max<size_t>(near_floats / std::max<size_t>(reached, 1), 1);
  const auto add = [](const view& image, const view& part, const crop_grid& grid) {
    if (part.data_type == VELTDataTypeFloat32) add_crop<float>(image, part, grid);
    else if (part.data_type == VELTDataTypeFloat16) add_crop<half>(image, part, grid);
    else add_crop<bf16>(image, part, grid);
  };
  int status = 0;
  for (size_t first = 0; first < channels && status == 0; first += together) {
    view in = in_delta, out = out_delta;
    const size_t count = std::min(together, channels - first);
    advance(in, narrow(in, 1, first, count)), advance(out, narrow(out, rank - 3, first, count));
    advance(in, narrow(in, 2, rows.begin, rows.end - rows.begin));
    advance(in, narrow(in, 3, columns.begin, columns.end - columns.begin));
    sum_in_floats(in, [&](view sums) {
      // Boxes have their places in whole images.
      advance(sums, -static_cast<ptrdiff_t>(rows.begin) * sums.stride[2] -
                        static_cast<ptrdiff_t>(columns.begin) * sums.stride[3]);
      sums.size[2] = in_delta.size[2], sums.size[3] = in_delta.size[3];
      status = for_each_crop(crop, boxes, {0, boxes.size()}, has_items, sums, out, add);
    });
  }
  return status;
}

}  // namespace velt
