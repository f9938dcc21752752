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

// Positions along an axis are computed in fp32, or in double precision if the input or output has more than 2^14
// elements. For such sizes, as in audio signals, fp32 doesn't have enough bits for the fraction between two elements.
constexpr int64_t max_fp32_size = 1 << 14;

template <class MakeTaps>
axis_taps make_taps_in_sufficient_precision(int64_t in_size, int64_t out_size, MakeTaps&& make_taps) {
  return std::max(in_size, out_size) > max_fp32_size ? make_taps(double{}) : make_taps(float{});
}

template <class Real> Real divide_in_double(int64_t dividend, int64_t divisor) {
  return static_cast<Real>(static_cast<double>(dividend) / static_cast<double>(divisor));
}

template <class Real, class Position>
axis_taps make_axis_taps(int64_t in_size, int64_t out_size, bool has_weights, Position&& compute_position) {
  axis_taps taps;
  taps.in_size = in_size, taps.out_size = static_cast<size_t>(out_size);
  const size_t padded_size = padded_row_size(taps.out_size);
  taps.input_positions.reserve(padded_size), taps.weights.reserve(padded_size);
  for (int64_t i = 0; i < out_size; ++i) {
    const Real position = compute_position(static_cast<Real>(i));
    const auto index = static_cast<int32_t>(std::clamp<Real>(position, 0, static_cast<Real>(in_size - 1)));
    taps.input_positions.push_back(std::min(index, static_cast<int32_t>(in_size - 1)));
    const Real weight = std::clamp<Real>(position - static_cast<Real>(taps.input_positions.back()), 0, 1);
    taps.weights.push_back(has_weights ? static_cast<float>(weight) : 0);
  }
  taps.input_positions.resize(padded_size, taps.input_positions.back());
  taps.weights.resize(padded_size, 0);
  return taps;
}

template <class Real>
axis_taps make_taps_from_ratio(int64_t in_size, int64_t out_size, Real ratio, bool aligns_centres, bool is_nearest) {
  constexpr Real half = 0.5f;
  const Real offset = aligns_centres ? half * ratio - half : 0;
  return make_axis_taps<Real>(in_size, out_size, !is_nearest,
                              [=](Real i) { return std::max<Real>(i * ratio + offset, 0); });
}

enum class tap_kind { nearest, linear, linear_with_offset };
template <class Real>
axis_taps make_aligned_taps(resize_alignment alignment, int64_t in_size, int64_t out_size, tap_kind kind) {
  constexpr Real half = 0.5f;
  const Real ratio = divide_in_double<Real>(in_size, out_size), last_position = static_cast<Real>(in_size - 1);
  const Real aligned_ratio = out_size > 1 ? divide_in_double<Real>(in_size - 1, out_size - 1) : 1,
             offset_ratio = divide_in_double<Real>(std::max<int64_t>(in_size - 1, 1), out_size);
  const auto clamp_to_input = [=](Real x) { return std::min(std::max<Real>(x, 0), last_position); };
  const bool is_nearest = kind == tap_kind::nearest;
  const auto make_taps = [&](auto&& compute_position) {
    return make_axis_taps<Real>(in_size, out_size, !is_nearest, compute_position);
  };
  switch (is_nearest && alignment != resize_alignment::unaligned ? resize_alignment::standard : alignment) {
    case resize_alignment::unaligned:
      if (is_nearest) return make_taps([=](Real i) { return std::round(clamp_to_input((i + half) * ratio - half)); });
      if (kind == tap_kind::linear_with_offset)
        return make_taps_from_ratio<Real>(in_size, out_size, ratio, true, false);
      return make_taps([=](Real i) { return clamp_to_input((i + half) * ratio - half); });
    case resize_alignment::strictly_aligned:
      if (out_size == 1) return make_taps([=](Real) { return static_cast<Real>((in_size - 1) / 2); });
      [[fallthrough]];
    case resize_alignment::aligned: return make_taps([=](Real i) { return i * aligned_ratio; });
    case resize_alignment::offset:
      return make_taps([=](Real i) { return clamp_to_input(i * offset_ratio + half * offset_ratio); });
    default: return make_taps([=](Real i) { return clamp_to_input(i * ratio); });
  }
}

constexpr size_t cache_line = 64, max_ring_size = 16;

}  // namespace

axis_taps make_ratio_taps(int64_t in_size, int64_t out_size, double ratio, bool aligns_centres, bool is_nearest) {
  return make_taps_in_sufficient_precision(in_size, out_size, [&]<class Real>(Real) {
    return make_taps_from_ratio(in_size, out_size, static_cast<Real>(ratio), aligns_centres, is_nearest);
  });
}

axis_taps make_linear_taps(resize_alignment alignment, int64_t in_size, int64_t out_size, bool adds_offset) {
  return make_taps_in_sufficient_precision(in_size, out_size, [&]<class Real>(Real) {
    return make_aligned_taps<Real>(alignment, in_size, out_size,
                                   adds_offset ? tap_kind::linear_with_offset : tap_kind::linear);
  });
}

axis_taps make_nearest_taps(resize_alignment alignment, int64_t in_size, int64_t out_size) {
  return make_taps_in_sufficient_precision(in_size, out_size, [&]<class Real>(Real) {
    return make_aligned_taps<Real>(alignment, in_size, out_size, tap_kind::nearest);
  });
}

image_resize::image_resize(axis_taps rows, axis_taps columns, VELTDataType type)
    : row_taps_(std::move(rows)), column_taps_(std::move(columns)), type_(type) {
  const auto is_zero = [](float x) { return x == 0; };
  copies_elements_ =
      std::ranges::all_of(row_taps_.weights, is_zero) && std::ranges::all_of(column_taps_.weights, is_zero);
  if (!copies_elements_) column_blocks_.resize((column_taps_.out_size - 1) / 16 + 1);
  for (size_t i = 0; i < 16 * column_blocks_.size(); ++i)
    column_blocks_[i / 16].positions[i % 16] = column_taps_.input_positions[i],
    column_blocks_[i / 16].weights[i % 16] = column_taps_.weights[i];
}

// Returns how many resized rows the ring buffer holds. The number is a power of two, and limited so that the rows fit
// into L1 if possible.
size_t image_resize::ring_slot_count() const {
  const size_t floats_per_row = padded_row_size(column_taps_.out_size) + static_cast<size_t>(column_taps_.in_size);
  return std::bit_floor(std::clamp<size_t>(8192 / floats_per_row, 4, max_ring_size));
}

size_t image_resize::scratch_size() const {
  if (copies_elements_) return 0;
  return ring_slot_count() * (static_cast<size_t>(column_taps_.in_size) + padded_row_size(column_taps_.out_size)) +
         padded_row_size(column_taps_.out_size) + cache_line / sizeof(float);
}

void image_resize::copy_rows(const std::byte* in, plane_strides in_strides, std::byte* out, plane_strides out_strides,
                             range rows) const {
  const auto element_size = static_cast<ptrdiff_t>(element_bytes(type_));
  for (size_t i = rows.begin; i < rows.end; ++i, out += out_strides.row * element_size) {
    if (i > rows.begin && row_taps_.input_positions[i] == row_taps_.input_positions[i - 1] && out_strides.column == 1) {
      // memmove, because rows overlap if the caller's row stride is small
      std::memmove(out, out - out_strides.row * element_size,
                   column_taps_.out_size * static_cast<size_t>(element_size));
      continue;
    }
    const std::byte* const row = in + row_taps_.input_positions[i] * in_strides.row * element_size;
    if (in_strides.column == 1 && out_strides.column == 1) {
      select_kernels_for_cpu(sampling_table)
          .gather_16_or_32_bit[element_size == 4](row, static_cast<size_t>(column_taps_.in_size),
                                                  column_taps_.input_positions.data(), column_taps_.out_size, out);
      continue;
    }
    const auto copy_elements = [&]<class T>(T* element) {
      for (size_t k = 0; k < column_taps_.out_size; ++k, element += out_strides.column)
        *element = reinterpret_cast<const T*>(row)[column_taps_.input_positions[k] * in_strides.column];
    };
    if (element_size == 4) copy_elements(reinterpret_cast<uint32_t*>(out));
    else copy_elements(reinterpret_cast<uint16_t*>(out));
  }
}

// Returns an input row as contiguous fp32 values: the row itself if it is contiguous fp32, and else a copy in
// `fp32_row`.
const float* image_resize::read_row_as_fp32(const std::byte* plane, plane_strides in_strides, int64_t row,
                                            float* fp32_row) const {
  const auto row_length = static_cast<size_t>(column_taps_.in_size), element_size = element_bytes(type_);
  const std::byte* const in = plane + row * in_strides.row * static_cast<ptrdiff_t>(element_size);
  if (in_strides.column == 1 && type_ == VELTDataTypeFloat32) return reinterpret_cast<const float*>(in);
  const element_conversion to_fp32(type_, VELTDataTypeFloat32);
  if (in_strides.column == 1) to_fp32.convert(row_length, in, fp32_row);
  else to_fp32.convert_transposed(1, row_length, in, static_cast<size_t>(in_strides.column), fp32_row, row_length);
  return fp32_row;
}

// A ring buffer of input rows that are already resized horizontally. Several rows are resized in one call. The last two
// of them are kept, because the next outputs may need them, too.
class image_resize::resized_row_ring {
 public:
  resized_row_ring(const image_resize& resize, const std::byte* plane, plane_strides in_strides, float* ring,
                   float* fp32_rows)
      : resize_(resize), plane_(plane), in_strides_(in_strides), ring_(ring), fp32_rows_(fp32_rows),
        slot_count_(resize.ring_slot_count()), slot_stride_(padded_row_size(resize.column_taps_.out_size)) {
    std::fill_n(input_row_of_slot_, slot_count_, -1);
  }

  // Resizes the input rows that the outputs from `output_row` on are interpolated from, until the ring buffer is full.
  // Returns the first output that needs more rows.
  size_t resize_next_rows(size_t output_row, size_t end_output_row) {
    const float* input_rows[max_ring_size];
    float* resized_rows[max_ring_size];
    size_t row_count = 0;
    const auto add_input_row = [&](int64_t row) {
      if (row <= last_input_row_) return;
      input_rows[row_count] = resize_.read_row_as_fp32(
          plane_, in_strides_, row, fp32_rows_ + row_count * static_cast<size_t>(resize_.column_taps_.in_size));
      resized_rows[row_count++] = ring_ + next_slot_ * slot_stride_;
      input_row_of_slot_[next_slot_] = last_input_row_ = row;
      next_slot_ = slot_after(next_slot_);
    };
    for (; output_row < end_output_row && row_count + 4 <= slot_count_; ++output_row) {
      add_input_row(resize_.row_taps_.input_positions[output_row]);
      if (resize_.needs_next_row(output_row)) add_input_row(resize_.row_taps_.input_positions[output_row] + 1);
    }
    select_kernels_for_cpu(sampling_table)
        .resize_rows(input_rows, row_count, static_cast<size_t>(resize_.column_taps_.in_size),
                     resize_.column_blocks_.data(), resize_.column_taps_.out_size, resized_rows);
    return output_row;
  }

  // Returns the two resized input rows between which an output row is interpolated.
  std::pair<const float*, const float*> find_upper_and_lower_row(size_t output_row) {
    while (input_row_of_slot_[upper_slot_] != resize_.row_taps_.input_positions[output_row])
      upper_slot_ = slot_after(upper_slot_);
    return {ring_ + upper_slot_ * slot_stride_, ring_ + slot_after(upper_slot_) * slot_stride_};
  }

 private:
  size_t slot_after(size_t slot) const { return (slot + 1) & (slot_count_ - 1); }

  const image_resize& resize_;
  const std::byte* const plane_;
  const plane_strides in_strides_;
  float *const ring_, *const fp32_rows_;
  const size_t slot_count_, slot_stride_;
  int64_t input_row_of_slot_[max_ring_size], last_input_row_ = -1;
  size_t next_slot_ = 0, upper_slot_ = 0;
};

void image_resize::run(const void* in, plane_strides in_strides, void* out, plane_strides out_strides, float* scratch,
                       range rows) const {
  const auto element_size = static_cast<ptrdiff_t>(element_bytes(type_));
  const auto* const source = static_cast<const std::byte*>(in);
  auto* out_row = static_cast<std::byte*>(out) + static_cast<ptrdiff_t>(rows.begin) * out_strides.row * element_size;
  if (copies_elements_) return copy_rows(source, in_strides, out_row, out_strides, rows);
  // Aligns the scratch memory to cache lines, because unaligned rows take longer to read.
  scratch = reinterpret_cast<float*>(align_up(reinterpret_cast<uintptr_t>(scratch), uintptr_t{cache_line}));
  float *const packed_row = scratch + ring_slot_count() * padded_row_size(column_taps_.out_size),
               *const fp32_rows = packed_row + padded_row_size(column_taps_.out_size);
  resized_row_ring ring(*this, source, in_strides, scratch, fp32_rows);
  const auto blend_rows = get_sampling_kernels(type_).blend_rows;
  for (size_t i = rows.begin, resized_end = i; i < rows.end; ++i, out_row += out_strides.row * element_size) {
    if (i == resized_end) resized_end = ring.resize_next_rows(i, rows.end);
    const auto [upper, lower] = ring.find_upper_and_lower_row(i);
    const float weight = needs_next_row(i) ? row_taps_.weights[i] : 0;
    if (out_strides.column == 1) {
      blend_rows(upper, lower, weight, column_taps_.out_size, out_row);
      continue;
    }
    blend_rows(upper, lower, weight, column_taps_.out_size, packed_row);
    const auto store_strided = [&]<class T>(T* element) {
      for (size_t k = 0; k < column_taps_.out_size; ++k, element += out_strides.column)
        *element = reinterpret_cast<const T*>(packed_row)[k];
    };
    if (element_size == 4) store_strided(reinterpret_cast<uint32_t*>(out_row));
    else store_strided(reinterpret_cast<uint16_t*>(out_row));
  }
}

}  // namespace velt
