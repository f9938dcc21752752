#include "kernels/sampling/resize.h"

#include "foundation/checked.h"
#include "foundation/element.h"
#include "kernels/conversion/conversion.h"
#include "kernels/sampling/sampling_kernels.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace velt {
namespace {

float quotient(int64_t a, int64_t b) { return static_cast<float>(static_cast<double>(a) / static_cast<double>(b)); }

template <class Position> axis_taps make_taps(int64_t in, int64_t out, bool weighted, Position&& position) {
  axis_taps taps;
  taps.in = in, taps.out = static_cast<size_t>(out);
  const size_t room = resize_room(taps.out);
  taps.places.reserve(room), taps.weights.reserve(room);
  for (int64_t i = 0; i < out; ++i) {
    const float at = position(static_cast<float>(i));
    const auto place = static_cast<int32_t>(std::clamp<float>(at, 0, static_cast<float>(in - 1)));
    taps.places.push_back(std::min(place, static_cast<int32_t>(in - 1)));
    taps.weights.push_back(weighted ? std::clamp<float>(at - static_cast<float>(taps.places.back()), 0, 1) : 0);
  }
  taps.places.resize(room, taps.places.back());
  taps.weights.resize(room, 0);
  return taps;
}

constexpr size_t cache_line = 64;

size_t kernel_index(VELTDataType type) {
  return type == VELTDataTypeFloat32 ? 0 : type == VELTDataTypeFloat16 ? 1 : 2;
}

}  // namespace

axis_taps taps_at(int64_t in, int64_t out, float ratio, float offset, bool nearest) {
  return make_taps(in, out, !nearest, [=](float i) { return std::max(i * ratio + offset, 0.0f); });
}

axis_taps linear_taps(corners mode, int64_t in, int64_t out, bool stepwise) {
  const float ratio = quotient(in, out), last = static_cast<float>(in - 1);
  const float between = out > 1 ? quotient(in - 1, out - 1) : 1, shifted = quotient(std::max<int64_t>(in - 1, 1), out);
  const auto inside = [=](float x) { return std::min(std::max(x, 0.0f), last); };
  switch (mode) {
    case corners::unaligned:
      if (stepwise) return taps_at(in, out, ratio, 0.5f * ratio - 0.5f, false);
      return make_taps(in, out, true, [=](float i) { return inside((i + 0.5f) * ratio - 0.5f); });
    case corners::strictly_aligned:
      if (out == 1) return make_taps(in, out, true, [=](float) { return static_cast<float>((in - 1) / 2); });
      [[fallthrough]];
    case corners::aligned: return make_taps(in, out, true, [=](float i) { return i * between; });
    case corners::offset:
      return make_taps(in, out, true, [=](float i) { return inside(i * shifted + 0.5f * shifted); });
    default: return make_taps(in, out, true, [=](float i) { return inside(i * ratio); });
  }
}

axis_taps nearest_taps(corners mode, int64_t in, int64_t out) {
  const float ratio = quotient(in, out), last = static_cast<float>(in - 1);
  const auto inside = [=](float x) { return std::min(std::max(x, 0.0f), last); };
  if (mode != corners::unaligned) return make_taps(in, out, false, [=](float i) { return inside(i * ratio); });
  return make_taps(in, out, false, [=](float i) { return std::round(inside((i + 0.5f) * ratio - 0.5f)); });
}

image_resize::image_resize(axis_taps rows, axis_taps columns, VELTDataType type)
    : rows_(std::move(rows)), columns_(std::move(columns)), type_(type) {
  const auto is_zero = [](float x) { return x == 0; };
  copies_ = std::ranges::all_of(rows_.weights, is_zero) && std::ranges::all_of(columns_.weights, is_zero);
  if (!copies_) blocks_.resize((columns_.out - 1) / 16 + 1);
  for (size_t i = 0; i < 16 * blocks_.size(); ++i)
    blocks_[i / 16].places[i % 16] = columns_.places[i], blocks_[i / 16].weights[i % 16] = columns_.weights[i];
  const auto columns_end = columns_.places.begin() + static_cast<ptrdiff_t>(columns_.out);
  inner_ = static_cast<size_t>(
      std::lower_bound(columns_.places.begin(), columns_end, columns_.in - 1) - columns_.places.begin());
}

size_t image_resize::work_size() const {
  if (copies_) return 0;
  return resize_room(static_cast<size_t>(columns_.in) + 1) + 3 * resize_room(columns_.out) +
         cache_line / sizeof(float);
}

void image_resize::copy_rows(const std::byte* in, plane_strides from, std::byte* out, plane_strides to,
                             range part) const {
  const auto bytes = static_cast<ptrdiff_t>(element_bytes(type_));
  for (size_t i = part.begin; i < part.end; ++i, out += to.row * bytes) {
    if (i > part.begin && rows_.places[i] == rows_.places[i - 1] && to.column == 1) {
      std::memcpy(out, out - to.row * bytes, columns_.out * static_cast<size_t>(bytes));
      continue;
    }
    const auto pick = [&]<class T>(T* row) {
      const auto* source = reinterpret_cast<const T*>(in + rows_.places[i] * from.row * bytes);
      for (size_t k = 0; k < columns_.out; ++k)
        row[static_cast<ptrdiff_t>(k) * to.column] = source[columns_.places[k] * from.column];
    };
    if (bytes == 4) pick(reinterpret_cast<uint32_t*>(out));
    else pick(reinterpret_cast<uint16_t*>(out));
  }
}

// Whether what kernels read behind a row lies in the same plane. Packed rows alone: gaps may belong to others.
bool image_resize::reads_in_place(plane_strides from, int64_t row) const {
  return type_ == VELTDataTypeFloat32 && from.column == 1 && from.row == columns_.in &&
         (rows_.in - 1 - row) * from.row >= static_cast<ptrdiff_t>(resize_slack) && columns_.out - inner_ <= 16;
}

void image_resize::stretch_row(const std::byte* plane, plane_strides from, int64_t row, float* source,
                               float* out) const {
  const auto n = static_cast<size_t>(columns_.in), bytes = element_bytes(type_);
  const std::byte* const in = plane + row * from.row * static_cast<ptrdiff_t>(bytes);
  const auto stretch = [&](const float* elements) {
    for_this_processor(sampling_kernels_of).stretch(elements, blocks_.data(), columns_.out, out);
  };
  if (reads_in_place(from, row)) {
    const auto* const elements = reinterpret_cast<const float*>(in);
    stretch(elements);
    // The last element is its own neighbour.
    const float last = elements[n - 1];
    for (size_t k = inner_; k < columns_.out; ++k)
      out[k] = (1 - columns_.weights[k]) * last + columns_.weights[k] * last;
    return;
  }
  if (from.column == 1) convert_elements(n, type_, in, VELTDataTypeFloat32, source);
  else
    for (size_t i = 0; i < n; ++i)
      convert_elements(1, type_, in + static_cast<ptrdiff_t>(i * bytes) * from.column, VELTDataTypeFloat32, source + i);
  source[n] = source[n - 1];
  stretch(source);
}

void image_resize::run(const void* in, plane_strides from, void* out, plane_strides to, float* work,
                       range part) const {
  const auto bytes = static_cast<ptrdiff_t>(element_bytes(type_));
  const auto* const source = static_cast<const std::byte*>(in);
  auto* row = static_cast<std::byte*>(out) + static_cast<ptrdiff_t>(part.begin) * to.row * bytes;
  if (copies_) return copy_rows(source, from, row, to, part);
  const size_t room = resize_room(columns_.out);
  // Rows that begin with a cache line are read again as fast as they were written.
  work = reinterpret_cast<float*>(align_up(reinterpret_cast<uintptr_t>(work), uintptr_t{cache_line}));
  float *const widened = work + 3 * room, *const apart = work + 2 * room;
  // The last two rows that were stretched; the next output needs them again, or the lower one and the row behind it.
  struct { float* data; int64_t place; } kept[2] = {{work, -1}, {work + room, -1}};
  const auto stretched = [&](int64_t place, int64_t other) -> const float* {
    for (const auto& k : kept)
      if (k.place == place) return k.data;
    auto& free = kept[kept[0].place == other];
    free.place = place;
    stretch_row(source, from, place, widened, free.data);
    return free.data;
  };
  const auto join = for_this_processor(sampling_kernels_of).types[kernel_index(type_)].join;
  for (size_t i = part.begin; i < part.end; ++i, row += to.row * bytes) {
    const int64_t place = rows_.places[i], next = std::min(place + 1, rows_.in - 1);
    const float weight = next == place ? 0 : rows_.weights[i];
    const float* const upper = stretched(place, next);
    const float* const lower = weight == 0 ? upper : stretched(next, place);
    if (to.column == 1) {
      join(upper, lower, weight, columns_.out, row);
      continue;
    }
    join(upper, lower, weight, columns_.out, apart);
    for (size_t k = 0; k < columns_.out; ++k)
      std::memcpy(row + static_cast<ptrdiff_t>(k) * to.column * bytes,
                  reinterpret_cast<std::byte*>(apart) + static_cast<ptrdiff_t>(k) * bytes, static_cast<size_t>(bytes));
  }
}

}  // namespace velt
