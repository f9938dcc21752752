// Maxima, averages and roots of summed squares over the windows that slide over an image.
//
//   const pooling pool = {.function = pool_function::maximum, .rows = {6, 3, 3, 2, 1, 1}, .columns = {6, 3, 3, 2, 1,
//   1}}; const pool_planes planes(pool, VELTDataTypeFloat32, VELTDataTypeFloat32, {.line = 6}, {.line = 3});
//   planes.run(image, maxima);                           // once for every channel
//
// Only elements inside the input count. The first of the largest elements is the maximum, and a window without elements
// has -infinity. A NaN never is the maximum, but where the last element of a window of 2, 3 or 4 in each direction is
// one, at steps up to 2. Sums are taken in fp32 and rounded once.
#pragma once

#include "foundation/loop_nest.h"
#include "kernels/pooling/pooling_kernels.h"

#include <velt/types.h>

#include <vector>

namespace velt {

// What averages are divided by: the elements of the whole window; those inside the input, and by none of them when
// there are none; the same, where a window without elements has 0; or by nothing, which leaves the sum.
enum class pool_divisor : uint8_t { window, inside, inside_or_one, none };

struct pooling {
  pool_function function = pool_function::maximum;
  pool_divisor divisor = pool_divisor::window;
  pool_order order = pool_order::lines;                // of sums, where no faster order is listed for the windows
  window_axis depth = {}, rows = {}, columns = {};
};

// What `pool_taps` asks for, in a plane of any of these types.
void find_largest_taps(VELTDataType type, const pool_taps& line);

class pool_planes {
 public:
  // From fp32, fp16 or bf16 to the same type or to fp32, but not from bf16 to bf16.
  pool_planes(const pooling& pool, VELTDataType from, VELTDataType to, pool_strides in, pool_strides out);
  // A channel of an image, or some rows of its results. Any thread may call it.
  void run(const void* in, void* out) const { run(in, out, {0, rows()}); }
  void run(const void* in, void* out, range rows) const;
  size_t rows() const { return static_cast<size_t>(pool_.rows.out); }
  // Whether each result takes all elements of its window, which is slow.
  bool is_scanned() const { return method_ == method::scan || method_ == method::joined_taps; }

 private:
  enum class method : uint8_t { scan, by_lines, narrow, joined_taps, joined_maxima, whole_plane };
  method choose() const;
  bool has_room_for_maxima() const;
  pool_divisor divisor_when_scanned() const;
  bool takes_pairs() const;
  float whole_window_factor() const;
  bool find_tile();
  pool_windows::room_distances distances() const;
  void list_taps();
  void join_taps(const std::byte* in, std::byte* out, range rows) const;
  void scan_line(int64_t depth, int64_t row, const std::byte* in, std::byte* out) const;
  void find_maxima(const std::byte* in, std::byte* out, range rows) const;
  void average_plane(const std::byte* in, std::byte* out) const;

  pooling pool_;
  VELTDataType from_, to_;
  pool_strides in_, out_;
  const pool_functions* functions_;
  method method_;
  std::vector<float> column_factors_, row_factors_, column_divisors_, row_divisors_, depth_divisors_;
  std::vector<window_axis::taps> row_taps_;
  // For `joined_taps`: the depth, rows and columns of outputs whose windows are laid out at once, and `pool_windows`.
  window_axis tile_[3];
  bool goes_down_ = false;
  std::vector<pool_windows::run> runs_;
  std::vector<int32_t> taps_;
};

}  // namespace velt
