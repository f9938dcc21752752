#include "kernels/sampling/resize.h"

#include "foundation/checked.h"
#include "foundation/element.h"
#include "kernels/conversion/conversion.h"
#include "kernels/sampling/sampling_kernels.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <utility>

namespace velt {
namespace {

// Places along an axis are computed in fp32, but in doubles on longer lines, such as sounds: there fp32 has too few
// digits left for what lies between two elements.
constexpr int64_t longest_in_floats = 1 << 14;

template <class Find> axis_taps find_taps(int64_t in, int64_t out, Find&& find) {
  return std::max(in, out) > longest_in_floats ? find(double{}) : find(float{});
}

template <class Real> Real quotient(int64_t a, int64_t b) {
  return static_cast<Real>(static_cast<double>(a) / static_cast<double>(b));
}

template <class Real, class Position>
axis_taps make_taps(int64_t in, int64_t out, bool weighted, Position&& position) {
  axis_taps taps;
  taps.in = in, taps.out = static_cast<size_t>(out);
  const size_t room = resize_room(taps.out);
  taps.places.reserve(room), taps.weights.reserve(room);
  for (int64_t i = 0; i < out; ++i) {
    const Real at = position(static_cast<Real>(i));
    const auto place = static_cast<int32_t>(std::clamp<Real>(at, 0, static_cast<Real>(in - 1)));
    taps.places.push_back(std::min(place, static_cast<int32_t>(in - 1)));
    const Real weight = std::clamp<Real>(at - static_cast<Real>(taps.places.back()), 0, 1);
    taps.weights.push_back(weighted ? static_cast<float>(weight) : 0);
  }
  taps.places.resize(room, taps.places.back());
  taps.weights.resize(room, 0);
  return taps;
}

template <class Real> axis_taps taps_from(int64_t in, int64_t out, Real ratio, bool between_centres, bool nearest) {
  constexpr Real half = 0.5f;
  const Real offset = between_centres ? half * ratio - half : 0;
  return make_taps<Real>(in, out, !nearest, [=](Real i) { return std::max<Real>(i * ratio + offset, 0); });
}

enum class tap_form { nearest, linear, stepwise };
template <class Real> axis_taps taps_as(corners mode, int64_t in, int64_t out, tap_form form) {
  constexpr Real half = 0.5f;
  const Real ratio = quotient<Real>(in, out), last = static_cast<Real>(in - 1);
  const Real between = out > 1 ? quotient<Real>(in - 1, out - 1) : 1,
             shifted = quotient<Real>(std::max<int64_t>(in - 1, 1), out);
  const auto inside = [=](Real x) { return std::min(std::max<Real>(x, 0), last); };
  const bool nearest = form == tap_form::nearest;
  const auto make = [&](auto&& position) { return make_taps<Real>(in, out, !nearest, position); };
  switch (nearest && mode != corners::unaligned ? corners::standard : mode) {
    case corners::unaligned:
      if (nearest) return make([=](Real i) { return std::round(inside((i + half) * ratio - half)); });
      if (form == tap_form::stepwise) return taps_from<Real>(in, out, ratio, true, false);
      return make([=](Real i) { return inside((i + half) * ratio - half); });
    case corners::strictly_aligned:
      if (out == 1) return make([=](Real) { return static_cast<Real>((in - 1) / 2); });
      [[fallthrough]];
    case corners::aligned: return make([=](Real i) { return i * between; });
    case corners::offset: return make([=](Real i) { return inside(i * shifted + half * shifted); });
    default: return make([=](Real i) { return inside(i * ratio); });
  }
}

constexpr size_t cache_line = 64, most_together = 16;

}  // namespace

axis_taps taps_at(int64_t in, int64_t out, double ratio, bool between_centres, bool nearest) {
  return find_taps(in, out, [&]<class Real>(Real) {
    return taps_from(in, out, static_cast<Real>(ratio), between_centres, nearest);
  });
}

axis_taps linear_taps(corners mode, int64_t in, int64_t out, bool stepwise) {
  return find_taps(in, out, [&]<class Real>(Real) {
    return taps_as<Real>(mode, in, out, stepwise ? tap_form::stepwise : tap_form::linear);
  });
}

axis_taps nearest_taps(corners mode, int64_t in, int64_t out) {
  return find_taps(in, out, [&]<class Real>(Real) { return taps_as<Real>(mode, in, out, tap_form::nearest); });
}

image_resize::image_resize(axis_taps rows, axis_taps columns, VELTDataType type)
    : rows_(std::move(rows)), columns_(std::move(columns)), type_(type) {
  const auto is_zero = [](float x) { return x == 0; };
  copies_ = std::ranges::all_of(rows_.weights, is_zero) && std::ranges::all_of(columns_.weights, is_zero);
  if (!copies_) blocks_.resize((columns_.out - 1) / 16 + 1);
  for (size_t i = 0; i < 16 * blocks_.size(); ++i)
    blocks_[i / 16].places[i % 16] = columns_.places[i], blocks_[i / 16].weights[i % 16] = columns_.weights[i];
}

// Rows that are stretched together: a few, which fit into the nearest cache; a power of two.
size_t image_resize::rows_together() const {
  const size_t memory = resize_room(columns_.out) + static_cast<size_t>(columns_.in);
  return std::bit_floor(std::clamp<size_t>(8192 / memory, 4, most_together));
}

size_t image_resize::work_size() const {
  if (copies_) return 0;
  return rows_together() * (static_cast<size_t>(columns_.in) + resize_room(columns_.out)) + resize_room(columns_.out) +
         cache_line / sizeof(float);
}

void image_resize::copy_rows(const std::byte* in, plane_strides from, std::byte* out, plane_strides to,
                             range part) const {
  const auto bytes = static_cast<ptrdiff_t>(element_bytes(type_));
  for (size_t i = part.begin; i < part.end; ++i, out += to.row * bytes) {
    if (i > part.begin && rows_.places[i] == rows_.places[i - 1] && to.column == 1) {
      std::memmove(out, out - to.row * bytes, columns_.out * static_cast<size_t>(bytes));   // the caller's may overlap
      continue;
    }
    const std::byte* const row = in + rows_.places[i] * from.row * bytes;
    if (from.column == 1 && to.column == 1) {
      for_this_processor(sampling_kernels_of)
          .pick[bytes == 4](row, static_cast<size_t>(columns_.in), columns_.places.data(), columns_.out, out);
      continue;
    }
    const auto pick = [&]<class T>(T* one) {
      for (size_t k = 0; k < columns_.out; ++k, one += to.column)
        *one = reinterpret_cast<const T*>(row)[columns_.places[k] * from.column];
    };
    if (bytes == 4) pick(reinterpret_cast<uint32_t*>(out));
    else pick(reinterpret_cast<uint16_t*>(out));
  }
}

// A row as floats: itself, or in `widened`.
const float* image_resize::read_row(const std::byte* plane, plane_strides from, int64_t row, float* widened) const {
  const auto n = static_cast<size_t>(columns_.in), bytes = element_bytes(type_);
  const std::byte* const in = plane + row * from.row * static_cast<ptrdiff_t>(bytes);
  if (from.column == 1 && type_ == VELTDataTypeFloat32) return reinterpret_cast<const float*>(in);
  const element_conversion widen(type_, VELTDataTypeFloat32);
  if (from.column == 1) widen.run(n, in, widened);
  else widen.tile(1, n, in, static_cast<size_t>(from.column), widened, n);
  return widened;
}

// Rows of the input, stretched for the next outputs: several together, which take the places of a ring in turn. The
// last two stay, since the outputs that follow may need them again.
class image_resize::stretched_rows {
 public:
  stretched_rows(const image_resize& of, const std::byte* plane, plane_strides from, float* memory, float* widened)
      : of_(of), plane_(plane), from_(from), memory_(memory), widened_(widened), size_(of.rows_together()),
        room_(resize_room(of.columns_.out)) {
    std::fill_n(numbers_, size_, -1);
  }

  // Stretches what the outputs from i on need, and answers the first one that has to wait.
  size_t prepare(size_t i, size_t end) {
    const float* rows[most_together];
    float* stretched[most_together];
    size_t count = 0;
    const auto need = [&](int64_t number) {
      if (number <= newest_) return;
      rows[count] = of_.read_row(plane_, from_, number, widened_ + count * static_cast<size_t>(of_.columns_.in));
      stretched[count++] = memory_ + next_ * room_;
      numbers_[next_] = newest_ = number;
      next_ = behind(next_);
    };
    for (; i < end && count + 4 <= size_; ++i) {
      need(of_.rows_.places[i]);
      if (of_.has_lower(i)) need(of_.rows_.places[i] + 1);
    }
    for_this_processor(sampling_kernels_of)
        .stretch(rows, count, static_cast<size_t>(of_.columns_.in), of_.blocks_.data(), of_.columns_.out, stretched);
    return i;
  }

  // The row at which an output lies, and the one behind it.
  std::pair<const float*, const float*> around(size_t i) {
    while (numbers_[upper_] != of_.rows_.places[i]) upper_ = behind(upper_);
    return {memory_ + upper_ * room_, memory_ + behind(upper_) * room_};
  }

 private:
  size_t behind(size_t place) const { return (place + 1) & (size_ - 1); }

  const image_resize& of_;
  const std::byte* const plane_;
  const plane_strides from_;
  float *const memory_, *const widened_;
  const size_t size_, room_;
  int64_t numbers_[most_together], newest_ = -1;
  size_t next_ = 0, upper_ = 0;
};

void image_resize::run(const void* in, plane_strides from, void* out, plane_strides to, float* work,
                       range part) const {
  const auto bytes = static_cast<ptrdiff_t>(element_bytes(type_));
  const auto* const source = static_cast<const std::byte*>(in);
  auto* row = static_cast<std::byte*>(out) + static_cast<ptrdiff_t>(part.begin) * to.row * bytes;
  if (copies_) return copy_rows(source, from, row, to, part);
  // Rows that begin with a cache line are read again as fast as they were written.
  work = reinterpret_cast<float*>(align_up(reinterpret_cast<uintptr_t>(work), uintptr_t{cache_line}));
  float *const apart = work + rows_together() * resize_room(columns_.out),
               *const widened = apart + resize_room(columns_.out);
  stretched_rows rows(*this, source, from, work, widened);
  const auto join = sampling_kernels_for(type_).join;
  for (size_t i = part.begin, ready = i; i < part.end; ++i, row += to.row * bytes) {
    if (i == ready) ready = rows.prepare(i, part.end);
    const auto [upper, lower] = rows.around(i);
    const float weight = has_lower(i) ? rows_.weights[i] : 0;
    if (to.column == 1) {
      join(upper, lower, weight, columns_.out, row);
      continue;
    }
    join(upper, lower, weight, columns_.out, apart);
    const auto spread = [&]<class T>(T* one) {
      for (size_t k = 0; k < columns_.out; ++k, one += to.column) *one = reinterpret_cast<const T*>(apart)[k];
    };
    if (bytes == 4) spread(reinterpret_cast<uint32_t*>(row));
    else spread(reinterpret_cast<uint16_t*>(row));
  }
}

}  // namespace velt
