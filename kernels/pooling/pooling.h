// Maxima, averages and roots of summed squares over the windows that slide over an image.
//
//   const window_axis axis{.in = 6, .out = 3, .window = 3, .step = 2, .before = 1};
//   const pool_planes planes({.rows = axis, .columns = axis}, VELTDataTypeFloat32, VELTDataTypeFloat32,
//                            {.line = 6, .image = 36}, {.line = 3, .image = 9});
//   planes.run(images, maxima, 64);
//
// Only elements inside the input count. The first of the largest elements is the maximum, and a window without elements
// has -infinity. Sums are taken in fp32 and rounded once. There are these ways, of which the first that fits is taken:
//
//   whole plane   The average or, of more than 16 elements, the maximum of a whole plane, which is one long row.
//   by lines      Windows of 2, 3 or 4 in each direction at steps 1 and 2, as most networks have them. Each line of the
//                 image is reduced once, and windows below one another share what it gave. Fewer than 8 columns take
//                 element after element instead: averages with one divisor at step 2.
//   by planes     Maxima of volumes, unless windows begin in every line and plane. Planes are joined, then lines of
//                 what they gave, and at last neighbours in these.
//   laid out      All other windows. What some of them see is copied side by side into memory that stays in the cache.
//                 There sums take element after element, and maxima join neighbours in twos, fours...
//   one by one    A few long sums, and windows that this memory can't hold. Several of them take turns.
//
// Sums by lines and of whole planes have orders of their own, which shows in last bits. A NaN never is the maximum,
// but where it is the last element of a window that is reduced by lines, unless `leaves_out_nans` is set.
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
  pool_function function = {};
  pool_divisor divisor = pool_divisor::window;
  pool_order order = pool_order::lines;
  window_axis depth = {}, rows = {}, columns = {};
  bool leaves_out_nans = false;                          // of maxima
};

// What `pool_taps` asks for, in a plane of any of these types.
void find_largest_taps(VELTDataType type, const pool_taps& line);

// From fp32, fp16 or bf16 to the same type or to fp32, but not from bf16 to bf16.
bool can_pool(VELTDataType from, VELTDataType to);

class pool_planes {
 public:
  static constexpr size_t way_count = 5;

  // For types that it `can_pool`. Tests pass over the first ways.
  pool_planes(const pooling& pool, VELTDataType from, VELTDataType to, pool_strides in, pool_strides out,
              size_t first_way = 0);
  // Some channels, or some rows of their results. Any thread may call it.
  void run(const void* in, void* out, size_t images = 1) const { run(in, out, images, {0, rows()}); }
  void run(const void* in, void* out, size_t images, range rows) const;
  size_t rows() const { return static_cast<size_t>(pool_.rows.out); }
  size_t way_taken() const { return way_; }
  // Whether each result takes all elements of its window, which is slow.
  bool is_slow() const { return ways[way_].is_slow; }

 private:
  struct piece {                                         // some rows of the results, from `first` on
    const std::byte* in;
    std::byte* out;
    size_t images;
    int64_t first;
    window_axis rows;
  };
  struct way {
    bool (pool_planes::*plan)();                         // false for a pool that it doesn't take
    void (pool_planes::*run)(const piece& some) const;
    bool is_slow;
  };
  static const way ways[way_count];

  bool plan_whole_plane();
  bool plan_lines();
  bool plan_planes();
  bool lay_out();
  bool plan_windows();
  void pool_whole_plane(const piece& some) const;
  template <auto kernel> void pool_windows(const piece& some) const;
  void pool_by_planes(const piece& some) const;
  void pool_laid_out(const piece& some) const;

  bool narrows() const { return to_ == VELTDataTypeFloat16; }
  template <class F> void each_image(piece some, F&& f) const;
  pool_results results(std::byte* out, const pool_axes& axes, int64_t depth, int64_t row, int64_t column) const;
  void join_planes(const std::byte* in, const pool_results& to) const;
  void list_sums();
  void set_axes(pool_room& room, const pool_axes& axes) const;
  void set_distances(pool_room& room) const;
  void pool_tiles(const piece& image, const window_axis& depth) const;

  pooling pool_;
  VELTDataType from_, to_;
  pool_strides in_, out_;
  const pool_table& table_;
  const pool_functions& functions_;
  const bool is_flat_;                                   // images have no depth
  const bool has_plain_lines_;                           // nor gaps in lines or windows
  size_t way_;
  // What sums are multiplied by, and then divided by for each output along the axes; by lines, there are factors.
  float factor_ = 1;
  std::vector<float> depth_scales_, row_scales_, column_scales_;
  pool_axes tile_;                                       // of outputs that are laid out at once
  pool_room room_;
  pool_sums sums_;
};

}  // namespace velt
