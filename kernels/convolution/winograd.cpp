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

// Floats between the arrays of two transformed elements. Without this padding, the arrays could start in the same cache
// set.
constexpr size_t cache_set_padding = 16;

// How the work of a group is split into tasks: by tiles, in the order of images, rows and columns, and by panels of 32
// output channels. Each task transforms the input and the weights that it needs, since loading them from another core's
// cache would take longer.
struct winograd_plan {
  // tiles_per_row and tiles_per_column count the tiles of an image. `tiles` and `panels` are those of a group.
  size_t tiles_per_row, tiles_per_column, tiles, panels;
  size_t tile_splits = 1, panel_splits = 1;

  explicit winograd_plan(const convolution& conv)
      : tiles_per_row(ceil_div(conv.x_axis.out_size, winograd_output_tile)),
        tiles_per_column(ceil_div(conv.y_axis.out_size, winograd_output_tile)),
        tiles(conv.images * tiles_per_row * tiles_per_column), panels(ceil_div(conv.output_channels, panel_width)) {
    const size_t threads = std::min<size_t>(32, available_threads(resolve_thread_count(conv.threads))),
                 channels = round_up(conv.input_channels, 16);
    // With more tiles in a task, weights are transformed less often. But the transformed input should stay in the
    // caches.
    const size_t max_tiles = std::max<size_t>(12, (size_t{3} << 17) / (winograd_elements * (channels + panel_width)));
    const size_t min_splits = ceil_div(tiles, max_tiles);
    size_t min_cost = SIZE_MAX;
    for (size_t panel_split_count = 1; panel_split_count <= std::min(panels, threads); ++panel_split_count)
      for (size_t tile_split_count = min_splits; tile_split_count <= std::min(tiles, min_splits + threads);
           ++tile_split_count) {
        const size_t cost =
            estimate_time_of_chunks(tile_split_count * panel_split_count * conv.groups, threads) *
            estimate_task_cost(ceil_div(tiles, tile_split_count), ceil_div(panels, panel_split_count), channels);
        if (cost < min_cost) min_cost = cost, tile_splits = tile_split_count, panel_splits = panel_split_count;
      }
  }

 private:
  // Returns the measured cost of a task. The unit is the time for the products of one tile, one panel and one input
  // channel.
  static size_t estimate_task_cost(size_t tiles, size_t panels, size_t channels) {
    const size_t product_cost = tiles * panels * channels, weight_transform_cost = 5 * panels * channels,
                 input_transform_cost = tiles * channels / 2, output_transform_cost = 30 * tiles * panels;
    return product_cost + weight_transform_cost + input_transform_cost + output_transform_cost;
  }
};

class winograd_convolution : tiled_convolution {
 public:
  explicit winograd_convolution(const convolution& conv)
      : tiled_convolution(
            conv, {.position_stride = round_up(conv.input_channels, 16) + (conv.input_channels % 256 ? 0 : 16)}),
        winograd_plan_(conv) {
    for (size_t c = 0; c < conv.input_channels; ++c)
      mac_list_.push_back({static_cast<int32_t>(c * panel_width), static_cast<int32_t>(c)});
    mac_list_.insert(mac_list_.end(), mac_prefetch_distance, mac_list_.back());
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
  // Calls visit_tile_row(output_tile, index of the first Winograd tile, number of Winograd tiles) for each row of
  // adjacent Winograd tiles.
  template <class F> void for_each_tile_row(size_t group, range tiles, F&& visit_tile_row) const {
    for (size_t tile = tiles.begin, count; tile < tiles.end; tile += count) {
      const size_t tile_column = tile % winograd_plan_.tiles_per_row,
                   tile_row_index = tile / winograd_plan_.tiles_per_row % winograd_plan_.tiles_per_column,
                   image = tile / winograd_plan_.tiles_per_row / winograd_plan_.tiles_per_column;
      count = std::min(tiles.end - tile, winograd_plan_.tiles_per_row - tile_column);
      output_tile tile_row;
      tile_row.group = group;
      tile_row.images = {image, image + 1};
      tile_row.rows = {tile_row_index * winograd_output_tile,
                       std::min<size_t>(conv_.y_axis.out_size, (tile_row_index + 1) * winograd_output_tile)};
      tile_row.columns = {tile_column * winograd_output_tile,
                          std::min<size_t>(conv_.x_axis.out_size, (tile_column + count) * winograd_output_tile)};
      visit_tile_row(tile_row, tile - tiles.begin, count);
    }
  }

  void compute_tiles(size_t group, range tile_range, range panels) const {
    const size_t tiles = tile_range.end - tile_range.begin,
                 max_width = std::min(tiles, winograd_plan_.tiles_per_row) * winograd_output_tile,
                 staged_floats = (winograd_output_tile + 2) * (max_width + 2) * tiling_.position_stride,
                 input_element_stride = round_up(tiles * tiling_.position_stride, 16) + cache_set_padding,
                 weight_element_stride = conv_.input_channels * panel_width + cache_set_padding,
                 sum_element_stride = tiles * panel_width + cache_set_padding,
                 result_floats = winograd_output_tile * max_width * panel_width;
    float* const staged = static_cast<float*>(thread_scratch(
        (staged_floats + winograd_elements * (input_element_stride + sum_element_stride) +
         winograd_column_pair * weight_element_stride + 2 * result_floats + panel_scratch_floats(conv_)) *
            sizeof(float) +
        tiles * sizeof(float*)));
    float *const transformed_input = staged + staged_floats,
                 *const sums = transformed_input + winograd_elements * input_element_stride,
                 *const weights = sums + winograd_elements * sum_element_stride,
                 *const results = weights + winograd_column_pair * weight_element_stride,
                 *const buffer = results + result_floats, *const panel_scratch = buffer + result_floats;
    const float** const tile_ptrs = reinterpret_cast<const float**>(panel_scratch + panel_scratch_floats(conv_));

    for_each_tile_row(group, tile_range, [&](const output_tile& tile_row, size_t first, size_t count) {
      const size_t columns = count * winograd_output_tile + 2;
      stage_input(tile_row, tile_row.images.begin, winograd_output_tile + 2, columns, staged);
      for (size_t tile = 0; tile < count; ++tile)
        winograd_.transform_input(staged + tile * winograd_output_tile * tiling_.position_stride,
                                  columns * tiling_.position_stride, tiling_.position_stride,
                                  round_up(conv_.input_channels, 16),
                                  transformed_input + (first + tile) * tiling_.position_stride, input_element_stride);
    });
    for (size_t panel = panels.begin; panel < panels.end; ++panel) {
      const float* const taps = get_or_pack_panel(conv_, group, panel, panel_scratch);
      for (size_t element = 0; element < winograd_elements; ++element) {
        if (element % winograd_column_pair == 0)
          winograd_.transform_weights(taps, conv_.input_channels, element / winograd_column_pair, weights,
                                      weight_element_stride);
        for (size_t tile = 0; tile < tiles; ++tile)
          tile_ptrs[tile] = transformed_input + element * input_element_stride + tile * tiling_.position_stride;
        kernels_.add_outer_products({.vectors = weights + element % winograd_column_pair * weight_element_stride,
                                     .scalars = tile_ptrs,
                                     .column_count = tiles,
                                     .mac_list = mac_list_.data(),
                                     .mac_count = conv_.input_channels,
                                     .sums = sums + element * sum_element_stride});
      }
      for_each_tile_row(group, tile_range, [&](const output_tile& tile_row, size_t first, size_t count) {
        for (size_t tile = 0; tile < count; ++tile)
          winograd_.transform_output(sums + (first + tile) * panel_width, sum_element_stride,
                                     results + tile * winograd_output_tile * panel_width, tile_row.width(),
                                     tile_row.height(),
                                     std::min(winograd_output_tile, tile_row.width() - tile * winograd_output_tile));
        write_position_major_sums(tile_row, panel, results, buffer);
      });
    }
  }

  const convolution_kernels& kernels_ = select_kernels_for_cpu(convolution_table);
  const winograd_kernels& winograd_ = select_kernels_for_cpu(winograd_table);
  const winograd_plan winograd_plan_;
  std::vector<mac_offsets> mac_list_;
};

}  // namespace

constexpr convolution_algorithm winograd{"Winograd", construct_and_run<winograd_convolution>,
                                         uses_weight_panels | applies_normalization, nullptr,
                                         [](const convolution& conv) { return conv.uses_winograd; }};

}  // namespace velt
