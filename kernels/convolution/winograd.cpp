// Convolutions with 3 x 3 kernels by Winograd's algorithm, in tiles of 6 x 6 results. Transforms the input and the
// weights, computes 64 matrix products, which add the input channels in order, and transforms the sums to results.
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "foundation/work_split.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/base_tiled_convolution.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/weights.h"
#include "kernels/convolution/winograd_kernels.h"
#include "platform/parallel.h"

#include <algorithm>
#include <vector>

namespace velt {
namespace {

// Floats between the arrays of two transformed elements. Without them, the arrays could start in the same cache set.
constexpr size_t cache_set_padding = 16;

// How the work of a group is split into tasks. Splits its tiles, in the order of images, rows and columns, and its
// panels of 32 output channels. Each task transforms the input and the weights that it needs, since loading them from
// another core's cache would take longer.
struct winograd_plan {
  // tiles_per_row and tiles_per_column count the tiles of an image. `tiles` and `panels` are those of a group.
  size_t tiles_per_row, tiles_per_column, tiles, panels;
  size_t tile_splits = 1, panel_splits = 1;

  explicit winograd_plan(const convolution& conv)
      : tiles_per_row(ceil_div(conv.columns.out, winograd_output_tile)),
        tiles_per_column(ceil_div(conv.rows.out, winograd_output_tile)),
        tiles(conv.images * tiles_per_row * tiles_per_column), panels(ceil_div(conv.outputs, panel_width)) {
    const size_t threads = std::min<size_t>(32, available_threads(resolve_thread_count(conv.threads))),
                 channels = round_up(conv.inputs, 16);
    // With more tiles in a task, weights are transformed less often. But the transformed input should stay in the
    // caches.
    const size_t max_tiles = std::max<size_t>(12, (size_t{3} << 17) / (winograd_elements * (channels + panel_width)));
    const size_t min_splits = ceil_div(tiles, max_tiles);
    size_t min_cost = SIZE_MAX;
    for (size_t q = 1; q <= std::min(panels, threads); ++q)
      for (size_t p = min_splits; p <= std::min(tiles, min_splits + threads); ++p) {
        const size_t cost = time_of_chunks(p * q * conv.groups, threads) *
                            estimate_cost(ceil_div(tiles, p), ceil_div(panels, q), channels);
        if (cost < min_cost) min_cost = cost, tile_splits = p, panel_splits = q;
      }
  }

 private:
  // Returns the measured cost. The unit is the time for the products of one tile, one panel and one input channel.
  static size_t estimate_cost(size_t tiles, size_t panels, size_t channels) {
    const size_t product_cost = tiles * panels * channels, weight_cost = 5 * panels * channels,
                 input_cost = tiles * channels / 2, result_cost = 30 * tiles * panels;
    return product_cost + weight_cost + input_cost + result_cost;
  }
};

class winograd_convolution : tiled_convolution {
 public:
  explicit winograd_convolution(const convolution& conv)
      : tiled_convolution(conv, {.position_stride = round_up(conv.inputs, 16) + (conv.inputs % 256 ? 0 : 16)}),
        winograd_plan_(conv) {
    for (size_t c = 0; c < conv.inputs; ++c)
      terms_.push_back({static_cast<int32_t>(c * panel_width), static_cast<int32_t>(c)});
    terms_.insert(terms_.end(), term_prefetch_distance, terms_.back());
  }

  void run() const {
    const size_t tile_splits = winograd_plan_.tile_splits, panel_splits = winograd_plan_.panel_splits;
    parallel_apply(conv_.groups * tile_splits * panel_splits, conv_.threads, [&](size_t i, size_t) {
      compute_tiles(i / panel_splits / tile_splits,
                    even_chunk(winograd_plan_.tiles, i / panel_splits % tile_splits, tile_splits),
                    even_chunk(winograd_plan_.panels, i % panel_splits, panel_splits));
    });
  }

 private:
  // Calls f(output_tile, index of the first Winograd tile, number of Winograd tiles) for each row of adjacent Winograd
  // tiles.
  template <class F> void for_each_tile_row(size_t group, range tiles, F&& f) const {
    for (size_t t = tiles.begin, count; t < tiles.end; t += count) {
      const size_t x = t % winograd_plan_.tiles_per_row,
                   y = t / winograd_plan_.tiles_per_row % winograd_plan_.tiles_per_column,
                   image = t / winograd_plan_.tiles_per_row / winograd_plan_.tiles_per_column;
      count = std::min(tiles.end - t, winograd_plan_.tiles_per_row - x);
      output_tile tile_row;
      tile_row.group = group;
      tile_row.images = {image, image + 1};
      tile_row.rows = {y * winograd_output_tile, std::min<size_t>(conv_.rows.out, (y + 1) * winograd_output_tile)};
      tile_row.columns = {x * winograd_output_tile,
                          std::min<size_t>(conv_.columns.out, (x + count) * winograd_output_tile)};
      f(tile_row, t - tiles.begin, count);
    }
  }

  void compute_tiles(size_t group, range tile_range, range panels) const {
    const size_t tiles = tile_range.end - tile_range.begin,
                 max_width = std::min(tiles, winograd_plan_.tiles_per_row) * winograd_output_tile,
                 staged_floats = (winograd_output_tile + 2) * (max_width + 2) * plan_.position_stride,
                 element_stride = round_up(tiles * plan_.position_stride, 16) + cache_set_padding,
                 weight_stride = conv_.inputs * panel_width + cache_set_padding,
                 sum_stride = tiles * panel_width + cache_set_padding,
                 result_floats = winograd_output_tile * max_width * panel_width;
    float* const staged = static_cast<float*>(
        thread_scratch((staged_floats + winograd_elements * (element_stride + sum_stride) +
                        winograd_column_pair * weight_stride + 2 * result_floats + panel_scratch_floats(conv_)) *
                           sizeof(float) +
                       tiles * sizeof(float*)));
    float *const transformed_input = staged + staged_floats,
                 *const sums = transformed_input + winograd_elements * element_stride,
                 *const weights = sums + winograd_elements * sum_stride,
                 *const results = weights + winograd_column_pair * weight_stride,
                 *const buffer = results + result_floats, *const panel_scratch = buffer + result_floats;
    const float** const tile_ptrs = reinterpret_cast<const float**>(panel_scratch + panel_scratch_floats(conv_));

    for_each_tile_row(group, tile_range, [&](const output_tile& tile_row, size_t first, size_t count) {
      const size_t columns = count * winograd_output_tile + 2;
      stage_input(tile_row, tile_row.images.begin, winograd_output_tile + 2, columns, staged);
      for (size_t t = 0; t < count; ++t)
        winograd_.transform_input(staged + t * winograd_output_tile * plan_.position_stride,
                                  columns * plan_.position_stride, plan_.position_stride, round_up(conv_.inputs, 16),
                                  transformed_input + (first + t) * plan_.position_stride, element_stride);
    });
    for (size_t panel = panels.begin; panel < panels.end; ++panel) {
      const float* const taps = get_or_pack_panel(conv_, group, panel, panel_scratch);
      for (size_t p = 0; p < winograd_elements; ++p) {
        if (p % winograd_column_pair == 0)
          winograd_.transform_weights(taps, conv_.inputs, p / winograd_column_pair, weights, weight_stride);
        for (size_t t = 0; t < tiles; ++t)
          tile_ptrs[t] = transformed_input + p * element_stride + t * plan_.position_stride;
        kernels_.add_outer_products({.vectors = weights + p % winograd_column_pair * weight_stride,
                                     .scalars = tile_ptrs,
                                     .columns = tiles,
                                     .terms = terms_.data(),
                                     .term_count = conv_.inputs,
                                     .sums = sums + p * sum_stride});
      }
      for_each_tile_row(group, tile_range, [&](const output_tile& tile_row, size_t first, size_t count) {
        for (size_t t = 0; t < count; ++t)
          winograd_.transform_output(sums + (first + t) * panel_width, sum_stride,
                                     results + t * winograd_output_tile * panel_width, tile_row.width(),
                                     tile_row.height(),
                                     std::min(winograd_output_tile, tile_row.width() - t * winograd_output_tile));
        write_position_major(tile_row, panel, results, buffer);
      });
    }
  }

  const convolution_kernels& kernels_ = for_this_processor(convolution_table);
  const winograd_kernels& winograd_ = for_this_processor(winograd_table);
  const winograd_plan winograd_plan_;
  std::vector<term> terms_;
};

}  // namespace

constexpr convolution_algorithm winograd{"Winograd", construct_and_run<winograd_convolution>,
                                         uses_weight_panels | applies_normalization, nullptr,
                                         [](const convolution& conv) { return conv.uses_winograd; }};

}  // namespace velt
