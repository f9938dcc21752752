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

// --- Positions along an axis -----------------------------------------------------------------------------------------

// Positions are computed in fp32, or in double precision if the input or output has more than 2^14 elements. For such
// sizes, as in audio signals, fp32 doesn't have enough bits for the fraction between two elements.
bool needs_double(int64_t in_size, int64_t out_size) {
  constexpr int64_t max_fp32_size = 1 << 14;
  return std::max(in_size, out_size) > max_fp32_size;
}

template <class Real> Real divide_in_double(int64_t dividend, int64_t divisor) {
  return static_cast<Real>(static_cast<double>(dividend) / static_cast<double>(divisor));
}

// Returns how to interpolate along an axis. compute_position(i) returns the position of output i in the input, such as
// 2.25. This output is then interpolated between the elements 2 and 3, where element 3 has a weight of 0.25. Positions
// must not decrease with i: kernels read a row from the first position of a block on, and `resized_row_ring` only moves
// forward. Without `has_weights`, all weights are 0, so that outputs are copies of the element before their position.
template <class Real, class Position>
axis_taps make_axis_taps(int64_t in_size, int64_t out_size, bool has_weights, Position&& compute_position) {
  const auto last_position = static_cast<Real>(in_size - 1);
  axis_taps taps;
  taps.in_size = in_size;
  taps.out_size = static_cast<size_t>(out_size);
  const size_t padded_size = padded_row_size(taps.out_size);
  taps.input_positions.reserve(padded_size);
  taps.weights.reserve(padded_size);
  for (int64_t i = 0; i < out_size; ++i) {
    const Real position = compute_position(static_cast<Real>(i));
    const auto index = static_cast<int32_t>(std::clamp<Real>(position, 0, last_position));
    const Real weight = std::clamp<Real>(position - static_cast<Real>(index), 0, 1);
    taps.input_positions.push_back(index);
    taps.weights.push_back(has_weights ? static_cast<float>(weight) : 0);
  }
  taps.input_positions.resize(padded_size, taps.input_positions.back());
  taps.weights.resize(padded_size, 0);
  return taps;
}

template <class Real>
axis_taps make_ratio_taps_as(int64_t in_size, int64_t out_size, Real ratio, ratio_mapping mapping) {
  constexpr Real half = 0.5f;
  const Real offset = mapping == ratio_mapping::linear_between_centres ? half * ratio - half : 0;
  const bool has_weights = mapping != ratio_mapping::nearest;
  return make_axis_taps<Real>(in_size, out_size, has_weights,
                              [=](Real i) { return std::max<Real>(i * ratio + offset, 0); });
}

// Returns between which input elements each output is interpolated when an axis is resized. The alignment tells which
// positions of input and output correspond:
// - `unaligned`: the centres of the elements, so that both images have the same edges. There are two formulas for this,
//   which round differently.
// - `aligned`, `strictly_aligned`: the first and the last elements. A single output is the first element or, if
//   strictly aligned, the middle one.
// - `offset`: like `standard`, but scaled by (in_size - 1) / out_size and moved by half a step.
// - `standard`: the first elements. Output i is at i * in_size / out_size.
template <class Real>
axis_taps make_linear_taps_as(resize_alignment alignment, int64_t in_size, int64_t out_size,
                              unaligned_formula formula) {
  constexpr Real half = 0.5f;
  const Real ratio = divide_in_double<Real>(in_size, out_size);
  const auto last_position = static_cast<Real>(in_size - 1);
  const auto clamp_to_input = [=](Real x) { return std::min(std::max<Real>(x, 0), last_position); };
  const auto make_taps = [&](auto&& compute_position) {
    constexpr bool has_weights = true;
    return make_axis_taps<Real>(in_size, out_size, has_weights, compute_position);
  };
  switch (alignment) {
    case resize_alignment::unaligned:
      // the position i * ratio + (0.5 * ratio - 0.5) instead of (i + 0.5) * ratio - 0.5
      if (formula == unaligned_formula::scaled_index)
        return make_ratio_taps_as<Real>(in_size, out_size, ratio, ratio_mapping::linear_between_centres);
      return make_taps([=](Real i) { return clamp_to_input((i + half) * ratio - half); });
    case resize_alignment::aligned:
    case resize_alignment::strictly_aligned: {
      const int64_t middle = (in_size - 1) / 2;
      const bool samples_middle = out_size == 1 && alignment == resize_alignment::strictly_aligned;
      if (samples_middle) return make_taps([=](Real) { return static_cast<Real>(middle); });
      const Real aligned_ratio = out_size > 1 ? divide_in_double<Real>(in_size - 1, out_size - 1) : 1;
      return make_taps([=](Real i) { return i * aligned_ratio; });
    }
    case resize_alignment::offset: {
      const Real offset_ratio = divide_in_double<Real>(std::max<int64_t>(in_size - 1, 1), out_size);
      return make_taps([=](Real i) { return clamp_to_input(i * offset_ratio + half * offset_ratio); });
    }
    case resize_alignment::standard:
    default: return make_taps([=](Real i) { return clamp_to_input(i * ratio); });
  }
}

// Returns which input element each output copies when an axis is resized without interpolation. With `unaligned`, this
// is the element whose centre is the nearest to that of the output. Otherwise, output i copies the element at
// i * in_size / out_size, rounded down. Positions are computed in the type `Real`.
template <class Real>
axis_taps make_nearest_taps_as(resize_alignment alignment, int64_t in_size, int64_t out_size) {
  constexpr Real half = 0.5f;
  const Real ratio = divide_in_double<Real>(in_size, out_size);
  const auto last_position = static_cast<Real>(in_size - 1);
  const auto clamp_to_input = [=](Real x) { return std::min(std::max<Real>(x, 0), last_position); };
  const auto make_taps = [&](auto&& compute_position) {
    constexpr bool has_weights = false;
    return make_axis_taps<Real>(in_size, out_size, has_weights, compute_position);
  };
  if (alignment == resize_alignment::unaligned)
    return make_taps([=](Real i) { return std::round(clamp_to_input((i + half) * ratio - half)); });
  return make_taps([=](Real i) { return clamp_to_input(i * ratio); });
}

// --- Rows ------------------------------------------------------------------------------------------------------------

constexpr size_t cache_line_bytes = 64;

// The maximum number of resized rows in the ring buffer.
constexpr size_t max_ring_size = 16;

call_vector<tap_block> make_tap_blocks(const axis_taps& taps) {
  call_vector<tap_block> blocks((taps.out_size - 1) / taps_per_block + 1);
  for (size_t i = 0; i < taps_per_block * blocks.size(); ++i) {
    tap_block& block = blocks[i / taps_per_block];
    block.positions[i % taps_per_block] = taps.input_positions[i];
    block.weights[i % taps_per_block] = taps.weights[i];
  }
  return blocks;
}

// Stores n contiguous elements of type T, `stride` elements apart.
template <class T> void store_strided(const void* elements, size_t n, std::byte* out, ptrdiff_t stride) {
  T* destination = reinterpret_cast<T*>(out);
  for (size_t i = 0; i < n; ++i) {
    *destination = static_cast<const T*>(elements)[i];
    destination += stride;
  }
}

// Copies the elements at the given positions of a strided row.
template <class T>
void copy_strided(const std::byte* in, ptrdiff_t in_stride, const axis_taps& taps, std::byte* out,
                  ptrdiff_t out_stride) {
  const T* const row = reinterpret_cast<const T*>(in);
  T* destination = reinterpret_cast<T*>(out);
  for (size_t i = 0; i < taps.out_size; ++i) {
    *destination = row[taps.input_positions[i] * in_stride];
    destination += out_stride;
  }
}

}  // namespace

axis_taps make_ratio_taps(int64_t in_size, int64_t out_size, double ratio, ratio_mapping mapping) {
  if (needs_double(in_size, out_size)) return make_ratio_taps_as<double>(in_size, out_size, ratio, mapping);
  return make_ratio_taps_as<float>(in_size, out_size, static_cast<float>(ratio), mapping);
}

axis_taps make_linear_taps(resize_alignment alignment, int64_t in_size, int64_t out_size, unaligned_formula formula) {
  if (needs_double(in_size, out_size)) return make_linear_taps_as<double>(alignment, in_size, out_size, formula);
  return make_linear_taps_as<float>(alignment, in_size, out_size, formula);
}

axis_taps make_nearest_taps(resize_alignment alignment, int64_t in_size, int64_t out_size) {
  if (needs_double(in_size, out_size)) return make_nearest_taps_as<double>(alignment, in_size, out_size);
  return make_nearest_taps_as<float>(alignment, in_size, out_size);
}

image_resize::image_resize(axis_taps rows, axis_taps columns, VELTDataType type)
    : row_taps_(std::move(rows)), column_taps_(std::move(columns)), type_(type) {
  const auto is_zero = [](float x) { return x == 0; };
  copies_elements_ =
      std::ranges::all_of(row_taps_.weights, is_zero) && std::ranges::all_of(column_taps_.weights, is_zero);
  if (copies_elements_) return;
  column_blocks_ = make_tap_blocks(column_taps_);
  // `weights` has the weight of the next row, but outputs beyond the centre of the last input row have none. The
  // weights of columns can stay, because `resize_rows` repeats the last element of a row.
  for (size_t i = 0; i < row_taps_.out_size; ++i)
    if (row_taps_.input_positions[i] + 1 >= row_taps_.in_size) row_taps_.weights[i] = 0;
}

// Returns how many resized rows the ring buffer holds. The number is a power of two, and limited so that the rows fit
// into L1 if possible.
size_t image_resize::ring_slot_count() const {
  constexpr size_t floats_in_l1 = 8192, min_ring_size = 4;
  const size_t floats_per_row = row_length() + resized_row_size();
  return std::bit_floor(std::clamp(floats_in_l1 / floats_per_row, min_ring_size, max_ring_size));
}

// The scratch memory consists of the ring buffer, a contiguous copy of an output row, and an fp32 copy of an input row
// for each slot of the ring buffer. `run` aligns its beginning to a cache line.
size_t image_resize::scratch_size() const {
  if (copies_elements_) return 0;
  const size_t ring_size = ring_slot_count() * resized_row_size();
  const size_t fp32_rows_size = ring_slot_count() * row_length();
  return ring_size + resized_row_size() + fp32_rows_size + cache_line_bytes / sizeof(float);
}

void image_resize::run(const void* in, plane_strides in_strides, void* out, plane_strides out_strides, float* scratch,
                       range rows) const {
  const auto* const in_plane = static_cast<const std::byte*>(in);
  auto* const out_plane = static_cast<std::byte*>(out);
  if (copies_elements_) copy_rows(in_plane, in_strides, out_plane, out_strides, rows);
  else interpolate_rows(in_plane, in_strides, out_plane, out_strides, scratch, rows);
}

// Computes some output rows of a resize without interpolation, in which each output is a copy of an input element. If
// two output rows come from the same input row, the second one is a copy of the first.
void image_resize::copy_rows(const std::byte* in, const plane_strides& in_strides, std::byte* out,
                             const plane_strides& out_strides, const range& rows) const {
  const ptrdiff_t in_row_bytes = in_strides.row * element_size(), out_row_bytes = out_strides.row * element_size();
  const size_t copied_bytes = column_taps_.out_size * element_bytes(type_);
  std::byte* out_row = out + static_cast<ptrdiff_t>(rows.begin) * out_row_bytes;
  for (size_t i = rows.begin; i < rows.end; ++i) {
    const int32_t in_row = row_taps_.input_positions[i];
    const bool repeats_previous_row = i > rows.begin && in_row == row_taps_.input_positions[i - 1];
    // memmove, because rows overlap if the caller's row stride is small
    if (repeats_previous_row && out_strides.column == 1) std::memmove(out_row, out_row - out_row_bytes, copied_bytes);
    else copy_row(in + in_row * in_row_bytes, in_strides.column, out_row, out_strides.column);
    out_row += out_row_bytes;
  }
}

void image_resize::copy_row(const std::byte* in_row, ptrdiff_t in_stride, std::byte* out_row,
                            ptrdiff_t out_stride) const {
  const bool has_32_bit_elements = element_size() == 4;
  if (in_stride == 1 && out_stride == 1) {
    const auto& [gather_16_bit, gather_32_bit] = select_kernels_for_cpu(sampling_table).gather_16_or_32_bit;
    const auto gather = has_32_bit_elements ? gather_32_bit : gather_16_bit;
    gather(in_row, row_length(), column_taps_.input_positions.data(), column_taps_.out_size, out_row);
    return;
  }
  if (has_32_bit_elements) copy_strided<uint32_t>(in_row, in_stride, column_taps_, out_row, out_stride);
  else copy_strided<uint16_t>(in_row, in_stride, column_taps_, out_row, out_stride);
}

// Returns an input row as contiguous fp32 values: the row itself if it is contiguous fp32, and else a copy in
// `fp32_row`.
const float* image_resize::read_row_as_fp32(const std::byte* plane, plane_strides in_strides, int64_t row,
                                            float* fp32_row) const {
  const std::byte* const in = plane + row * in_strides.row * element_size();
  const bool is_contiguous = in_strides.column == 1;
  if (is_contiguous && type_ == VELTDataTypeFloat32) return reinterpret_cast<const float*>(in);
  const element_conversion to_fp32(type_, VELTDataTypeFloat32);
  if (is_contiguous) {
    to_fp32.convert(row_length(), in, fp32_row);
  } else {
    constexpr size_t column_count = 1;   // the strided row is the only column of a transposed matrix
    to_fp32.convert_transposed({.width = column_count, .height = row_length()},
                               {in, static_cast<size_t>(in_strides.column)}, {fp32_row, row_length()});
  }
  return fp32_row;
}

// A ring buffer of input rows that are already resized horizontally. Several rows are resized in one call. The last two
// of them are kept, because the next outputs may need them, too.
class image_resize::resized_row_ring {
 public:
  // `ring` and `fp32_rows` are scratch memory for `ring_slot_count` resized rows, and for as many input rows.
  resized_row_ring(const image_resize& resize, const std::byte* plane, plane_strides in_strides, float* ring,
                   float* fp32_rows)
      : resize_(resize), plane_(plane), in_strides_(in_strides), ring_(ring), fp32_rows_(fp32_rows),
        slot_count_(resize.ring_slot_count()), slot_stride_(resize.resized_row_size()) {
    std::fill_n(input_row_of_slot_, slot_count_, -1);
  }

  // Resizes the next input rows horizontally, and stores them in the ring buffer, until it is full. These are the rows
  // between which the outputs from `output_row` on are interpolated. A slot of the ring buffer holds one resized row.
  // Returns the first output that needs more rows.
  size_t resize_next_rows(size_t output_row, size_t end_output_row) {
    // The last two rows stay in the ring buffer, because the next output may need them, too.
    constexpr size_t kept_rows = 2, max_rows_per_output = 2;
    const float* input_rows[max_ring_size];
    float* resized_rows[max_ring_size];
    size_t row_count = 0;
    while (output_row < end_output_row && row_count + max_rows_per_output + kept_rows <= slot_count_) {
      const int64_t upper_row = resize_.row_taps_.input_positions[output_row];
      const int64_t lower_row = resize_.needs_next_row(output_row) ? upper_row + 1 : upper_row;
      // The ring buffer already has the rows up to `last_input_row_`.
      for (int64_t row = std::max(upper_row, last_input_row_ + 1); row <= lower_row; ++row) {
        float* const fp32_row = fp32_rows_ + row_count * resize_.row_length();
        input_rows[row_count] = resize_.read_row_as_fp32(plane_, in_strides_, row, fp32_row);
        resized_rows[row_count] = ring_ + next_slot_ * slot_stride_;
        ++row_count;
        input_row_of_slot_[next_slot_] = row;
        next_slot_ = slot_after(next_slot_);
        last_input_row_ = row;
      }
      ++output_row;
    }
    select_kernels_for_cpu(sampling_table)
        .resize_rows(input_rows, row_count, resize_.row_length(), resize_.column_blocks_.data(),
                     resize_.column_taps_.out_size, resized_rows);
    return output_row;
  }

  // Returns the two resized input rows between which an output row is interpolated.
  std::pair<const float*, const float*> find_upper_and_lower_row(size_t output_row) {
    while (input_row_of_slot_[upper_slot_] != resize_.row_taps_.input_positions[output_row])
      upper_slot_ = slot_after(upper_slot_);
    return {ring_ + upper_slot_ * slot_stride_, ring_ + slot_after(upper_slot_) * slot_stride_};
  }

 private:
  // The number of slots is a power of two.
  size_t slot_after(size_t slot) const { return (slot + 1) & (slot_count_ - 1); }

  const image_resize& resize_;
  const std::byte* const plane_;
  const plane_strides in_strides_;
  float* const ring_;
  float* const fp32_rows_;
  const size_t slot_count_, slot_stride_;
  int64_t input_row_of_slot_[max_ring_size], last_input_row_ = -1;
  size_t next_slot_ = 0, upper_slot_ = 0;
};

// Computes the output rows in `rows`. Input rows are first resized horizontally, several at a time, into a ring buffer.
// Each output row is then interpolated between two of these resized rows. The scratch memory has the ring buffer, a
// buffer for an output row that isn't contiguous, and buffers for input rows that are converted to fp32.
void image_resize::interpolate_rows(const std::byte* in, const plane_strides& in_strides, std::byte* out,
                                    const plane_strides& out_strides, float* scratch, const range& rows) const {
  // Aligns the scratch memory to cache lines, because unaligned rows take longer to read.
  float* const ring_memory =
      reinterpret_cast<float*>(align_up(reinterpret_cast<uintptr_t>(scratch), uintptr_t{cache_line_bytes}));
  float* const contiguous_row = ring_memory + ring_slot_count() * resized_row_size();
  float* const fp32_rows = contiguous_row + resized_row_size();
  resized_row_ring ring(*this, in, in_strides, ring_memory, fp32_rows);

  const auto blend_rows = get_sampling_kernels(type_).blend_rows;
  const bool is_out_contiguous = out_strides.column == 1;
  const ptrdiff_t out_row_bytes = out_strides.row * element_size();
  std::byte* out_row = out + static_cast<ptrdiff_t>(rows.begin) * out_row_bytes;
  size_t resized_end = rows.begin;       // the ring buffer has the rows for the outputs before this one
  for (size_t i = rows.begin; i < rows.end; ++i) {
    if (i == resized_end) resized_end = ring.resize_next_rows(i, rows.end);
    const auto [upper, lower] = ring.find_upper_and_lower_row(i);
    void* const result = is_out_contiguous ? static_cast<void*>(out_row) : contiguous_row;
    blend_rows(upper, lower, row_taps_.weights[i], column_taps_.out_size, result);
    if (!is_out_contiguous) {
      if (element_size() == 4) store_strided<uint32_t>(result, column_taps_.out_size, out_row, out_strides.column);
      else store_strided<uint16_t>(result, column_taps_.out_size, out_row, out_strides.column);
    }
    out_row += out_row_bytes;
  }
}

}  // namespace velt
