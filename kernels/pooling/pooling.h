// Pooling: maxima, sums, averages and L2 norms of the windows that slide over an image or volume.
//
//   const window_axis axis{.in_size = 6, .out_size = 3, .window_size = 3, .step = 2, .padding_before = 1};
//   const pooling_plan plan({.y_axis = axis, .x_axis = axis}, VELTDataTypeFloat32, VELTDataTypeFloat32,
//                           {.row = 6, .image = 36}, {.row = 3, .image = 9});
//   plan.run(images, maxima, 64);
//
// Windows ignore the padding. If several elements are equal to the maximum, the first one is the result. The maximum of
// a window without elements is -infinity. Sums are computed in fp32 and rounded once.
//
// A pool is computed by the first of these algorithms that supports it:
//
//   global         Averages of whole planes, and maxima of whole planes of more than 16 elements. A plane is processed
//                  like one long row.
//   small windows  Windows of 2 to 4 elements in each direction at steps of 1 and 2, as in most networks. Each row of
//                  the input is reduced once, and windows one below the other share the result. If the output has
//                  fewer than 8 columns, sums are only supported at steps of 2 and with the same divisor for all
//                  windows. They are added element by element.
//   separable      Maxima of volumes, unless windows begin in every row and plane. Computes maxima along the depth,
//                  then along the columns of the planes, and then along their rows.
//   packed         All other windows. Packs the elements of some windows into a buffer that stays in the cache. Sums
//                  are added element by element there. Maxima are computed of 2 adjacent elements, then of 4, and so
//                  on.
//   unpacked       A few long sums, and windows that are too large for the buffer. Reads the elements from the input.
//                  Computes several windows at a time, one in each lane.
//
// The algorithms for whole planes and small windows add elements in another order than the other algorithms, which
// changes the last bits of sums. A NaN is never the maximum, with one exception: the algorithm for small windows
// returns a NaN if it is the last element of a window, unless `ignores_nans` is set.
#pragma once

#include "foundation/call_memory.h"
#include "foundation/loop_nest.h"
#include "kernels/pooling/pooling_kernels.h"

#include <velt/types.h>

namespace velt {

// What sums are divided by:
// - window_size: the number of elements of the whole window;
// - taps_in_input: the number of the window's elements inside the input, which may be 0;
// - taps_in_input_or_one: like `taps_in_input`, but at least 1, so that the average of no elements is 0;
// - none: sums aren't divided.
enum class pool_divisor : uint8_t { window_size, taps_in_input, taps_in_input_or_one, none };

struct pooling {
  pool_reduction reduction = {};
  pool_divisor divisor = pool_divisor::window_size;
  pool_order order = pool_order::row_by_row;
  window_axis z_axis = {}, y_axis = {}, x_axis = {};
  bool ignores_nans = false;                             // for maxima: a NaN is never the result
};

// Finds the maximum of each window in some rows of outputs, and its position. `type` is one of `pool_types`.
void find_argmax(VELTDataType type, const pool_argmax& request);
// Writes the gradient of each output to the first maximum of its window, and 0 to the other elements of the window.
void assign_to_maxima(VELTDataType type, const pool_max_gradient& request);

// Whether pooling supports these types: fp32, fp16 and bf16 input with fp32 output, and fp16 input with fp16 output.
bool can_pool(VELTDataType in_type, VELTDataType out_type);

class pooling_plan {
 public:
  static constexpr size_t algorithm_count = 5;

  // The caller has to check the types with can_pool. Tests set `first_algorithm` to skip the algorithms before it in
  // the table.
  pooling_plan(const pooling& pool, VELTDataType in_type, VELTDataType out_type, pool_strides in_strides,
               pool_strides out_strides, size_t first_algorithm = 0);
  // Pools several images, or only some rows of their outputs. The channels of an image can be passed as images. Several
  // threads may call this at the same time.
  void run(const void* in, void* out, size_t image_count = 1) const {
    run(in, out, image_count, {0, output_row_count()});
  }
  void run(const void* in, void* out, size_t image_count, range rows) const;
  size_t output_row_count() const { return static_cast<size_t>(pool_.y_axis.out_size); }
  size_t chosen_algorithm() const { return algorithm_index_; }
  // Whether the chosen algorithm loads every element of a window for each output, which is slow.
  bool is_slow() const { return algorithms[algorithm_index_].is_slow; }

 private:
  struct row_chunk {                                     // the input, and some rows of the outputs of several images
    const std::byte* in;
    std::byte* out;
    size_t image_count;
    int64_t first_row;
    window_axis y_axis;
  };
  struct algorithm {
    bool (pooling_plan::*try_plan)();                    // returns false if the algorithm doesn't support the pool
    void (pooling_plan::*run)(const row_chunk& chunk) const;
    bool is_slow;
  };
  static const algorithm algorithms[algorithm_count];

  struct input_rows { int64_t begin, end; };             // rows of the input

  // The algorithms. The functions try_plan_...() return false if the algorithm doesn't support the pool.
  bool try_plan_global();
  bool try_plan_small_windows();
  bool try_plan_separable();
  bool try_plan_packed();
  bool try_plan_unpacked();
  void run_global(const row_chunk& chunk) const;
  template <auto kernel> void run_kernel(const row_chunk& chunk) const;
  void run_separable(const row_chunk& chunk) const;
  void run_packed(const row_chunk& chunk) const;

  // for several algorithms
  bool stores_fp16() const { return out_type_ == VELTDataTypeFloat16; }
  void compute_scales();
  template <class F> void for_each_image(row_chunk chunk, F&& process_image) const;
  pool_output make_pool_output(std::byte* image, const pool_axes& axes, const pool_position& first_output) const;
  // for global pooling and small windows
  float reduce_plane(const std::byte* in, size_t height, size_t width) const;
  bool has_small_windows() const;
  // for separable maxima
  void reduce_axis_by_axis(const std::byte* in, const pool_output& output) const;
  static input_rows find_covered_rows(const window_axis& y_axis);
  void reduce_depth(const std::byte* in, const window_axis& z_axis, int64_t output_plane, const input_rows& rows,
                    float* out) const;
  // for packed windows
  void set_packed_axes(packed_windows& packed, const pool_axes& axes) const;
  void set_packed_strides(packed_windows& packed) const;
  bool adds_pairs() const;
  void plan_packed_sums();
  void plan_shared_taps(int64_t block_step);
  void append_tap_offsets(int64_t row_count, int64_t column_count);
  void run_packed_tiles(const row_chunk& image, const window_axis& z_axis) const;

  pooling pool_;
  VELTDataType in_type_, out_type_;
  pool_strides in_strides_, out_strides_;
  const pool_kernels& kernels_;
  const pool_type_kernels& in_type_kernels_;
  const bool is_2d_;                                     // images without depth
  const bool is_contiguous_2d_;                          // 2D, with contiguous rows, and windows without dilation
  size_t algorithm_index_;
  // Sums are multiplied by `sum_factor_`, and then divided by the scales of their depth, row and column. The algorithm
  // for small windows has reciprocals as scales, and multiplies by them.
  float sum_factor_ = 1;
  call_vector<float> depth_scales_, row_scales_, column_scales_;
  pool_axes tile_axes_;                                  // outputs whose windows are packed at a time
  packed_windows packed_;
  pool_sum_plan sum_plan_;
};

}  // namespace velt
