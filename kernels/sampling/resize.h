// Images stretched and shrunk along their last two dimensions.
//
//   const image_resize resize(linear_taps(corners::unaligned, 56, 112), linear_taps(corners::unaligned, 56, 112),
//                             VELTDataTypeFloat32);
//   resize.run(plane, {56, 1}, out, {112, 1}, memory);    // memory: resize.work_size() floats
#pragma once

#include "foundation/loop_nest.h"
#include "kernels/sampling/sampling_kernels.h"

#include <velt/types.h>

#include <cstddef>
#include <cstdint>
#include <vector>

namespace velt {

// How places in the output correspond to places in the input; the codes stand in records.
enum class corners : uint32_t { unaligned, aligned, strictly_aligned, standard, offset, count };

// Where each output along an axis comes from: the element at its place, and the next one with this weight.
struct axis_taps {
  int64_t in = 0;
  std::vector<int32_t> places;           // ascending, the last one repeated as far as kernels read
  std::vector<float> weights;
  size_t out = 0;
};

// `in` and `out` are 1 at least, and below 2^31. `stepwise` adds the offset of the first place to a multiple of the
// ratio, which shows in last bits.
axis_taps linear_taps(corners mode, int64_t in, int64_t out, bool stepwise = false);
axis_taps nearest_taps(corners mode, int64_t in, int64_t out);
// i * ratio from the first element on, or from centre to centre, at least 0; nearest takes the element below.
axis_taps taps_at(int64_t in, int64_t out, double ratio, bool between_centres, bool nearest);

struct plane_strides { ptrdiff_t row = 0, column = 1; };

class image_resize {
 public:
  // Of fp32, fp16 or bf16. Without any weight, elements keep their bits.
  image_resize(axis_taps rows, axis_taps columns, VELTDataType type);
  size_t work_size() const;              // in floats
  // `part`: rows of the output. What they hold doesn't depend on where planes are parted.
  void run(const void* in, plane_strides from, void* out, plane_strides to, float* work, range part) const;
  void run(const void* in, plane_strides from, void* out, plane_strides to, float* work) const {
    run(in, from, out, to, work, {0, rows_.out});
  }

 private:
  class stretched_rows;
  void copy_rows(const std::byte* in, plane_strides from, std::byte* out, plane_strides to, range part) const;
  size_t rows_together() const;
  bool has_lower(size_t i) const { return rows_.weights[i] != 0 && rows_.places[i] + 1 < rows_.in; }
  const float* read_row(const std::byte* plane, plane_strides from, int64_t row, float* widened) const;

  axis_taps rows_, columns_;
  std::vector<tap_block> blocks_;        // the columns' taps, as kernels read them
  VELTDataType type_;
  bool copies_;
};

}  // namespace velt
