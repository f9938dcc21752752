// Convolutions with 3 x 3 kernels by Winograd's algorithm, in tiles of 6 x 6 results. Transforms the input and the
// weights, computes 64 matrix products, which add the input channels in order, and transforms the sums to results.
#include "foundation/checked.h"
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

  // Chooses into how many parts the tiles (6 x 6 results each) and the weight panels (32 output channels each) are
  // split. A task has one part of both. Compares the estimated times of the splits, which are those of the thread with
  // the most work.
  explicit winograd_plan(const convolution& conv)
      : tiles_per_row(ceil_div(conv.output_width(), winograd_output_tile)),
        tiles_per_column(ceil_div(conv.output_height(), winograd_output_tile)),
        tiles(conv.images * tiles_per_row * tiles_per_column), panels(ceil_div(conv.output_channels, panel_width)) {
    constexpr size_t max_threads = 32;                   // limits how many splits are compared
    const size_t threads = std::min(max_threads, available_threads(resolve_thread_count(conv.threads)));
    const size_t channels = round_up(conv.input_channels, 16);
    // With more tiles in a task, weights are transformed less often. But the transformed input should stay in the
    // caches.
    constexpr size_t max_cached_floats = size_t{3} << 17;
    const size_t cached_tiles = max_cached_floats / (winograd_elements * (channels + panel_width));
    const size_t max_tiles_per_task = std::max<size_t>(12, cached_tiles);
    const size_t min_tile_splits = ceil_div(tiles, max_tiles_per_task);
    const size_t max_tile_splits = std::min(tiles, min_tile_splits + threads);
    size_t min_cost = SIZE_MAX;
    for (size_t panel_parts = 1; panel_parts <= std::min(panels, threads); ++panel_parts)
      for (size_t tile_parts = min_tile_splits; tile_parts <= max_tile_splits; ++tile_parts) {
        const size_t task_cost =
            estimate_task_cost(ceil_div(tiles, tile_parts), ceil_div(panels, panel_parts), channels);
        const size_t task_count = tile_parts * panel_parts * conv.groups;
        const size_t cost = estimate_time_of_chunks(task_count, threads) * task_cost;
        if (cost < min_cost) {
          min_cost = cost;
          tile_splits = tile_parts;
          panel_splits = panel_parts;
        }
      }
  }

 private:
  // Returns the measured cost of a task. The unit is the time for the products of one tile, one panel and one input
  // channel.
  static size_t estimate_task_cost(size_t tiles, size_t panels, size_t channels) {
    const size_t product_cost = tiles * panels * channels, weight_transform_cost = 5 * panels * channels;
    const size_t input_transform_cost = tiles * channels / 2, output_transform_cost = 30 * tiles * panels;
    return product_cost + weight_transform_cost + input_transform_cost + output_transform_cost;
  }
};

class winograd_convolution : tiled_convolution {
 public:
  // The channels of a copied position are padded to a multiple of 16, since transform_input reads 16 at a time.
  explicit winograd_convolution(const convolution& conv)
      : tiled_convolution(conv, {.position_stride = padded_position_stride(round_up(conv.input_channels, 16))}),
        winograd_plan_(conv) {
    for (size_t c = 0; c < conv.input_channels; ++c)
      mac_list_.push_back({.vector_offset = static_cast<int32_t>(c * panel_width),
                           .scalar_offset = static_cast<int32_t>(c)});
    pad_for_prefetching(mac_list_);
  }

  void run() const {
    const size_t tile_splits = winograd_plan_.tile_splits, panel_splits = winograd_plan_.panel_splits;
    parallel_apply(conv_.groups * tile_splits * panel_splits, conv_.threads, [&](size_t task, size_t) {
      const auto [group, tile_split, panel_split] =
          unravel_index(task, {conv_.groups, tile_splits, panel_splits});
      compute_tiles(group, even_chunk(winograd_plan_.tiles, tile_split, tile_splits),
                    even_chunk(winograd_plan_.panels, panel_split, panel_splits));
    });
  }

 private:
  // A Winograd tile has 6 x 6 results. Its input and its products are transformed to 64 elements.
  static constexpr size_t input_tile_size = winograd_output_tile + 2;

  // The scratch buffers of a thread for some tiles and a panel of output channels. The transformed elements of all
  // tiles are in 64 arrays, one for each element. Strides are in floats, from one of these arrays to the next.
  struct tile_buffers {
    float* staged;                       // the copied input for a row of tiles
    float *input, *weights, *sums;       // transformed elements
    size_t input_stride, weight_stride, sum_stride;
    float *results, *transposed_results;
    float* weight_panel;
    const float** tile_inputs;           // for each tile, one of its transformed elements
  };

  // Allocates the buffers for `tile_count` tiles in the scratch memory of the thread. Each transformed element has an
  // array, and cache_set_padding keeps the arrays from starting in the same cache set. Weights are transformed for a
  // pair of columns at a time, so their buffer has fewer elements.
  tile_buffers allocate_buffers(size_t tile_count) const {
    const size_t max_width = std::min(tile_count, winograd_plan_.tiles_per_row) * winograd_output_tile;
    // The input of a row of tiles has two more rows and columns than its results, since kernels are 3 x 3.
    const size_t staged_floats = input_tile_size * (max_width + 2) * tiling_.position_stride;
    const size_t result_floats = winograd_output_tile * max_width * panel_width;
    const size_t input_stride = round_up(tile_count * tiling_.position_stride, 16) + cache_set_padding;
    const size_t weight_stride = conv_.input_channels * panel_width + cache_set_padding;
    const size_t sum_stride = tile_count * panel_width + cache_set_padding;
    const auto [staged, input, sums, weights, results, transposed_results, weight_panel, tile_inputs] =
        scratch_arrays({staged_floats, winograd_elements * input_stride, winograd_elements * sum_stride,
                        elements_per_column_pair * weight_stride, result_floats, result_floats,
                        panel_scratch_floats(conv_), tile_count * sizeof(float*) / sizeof(float)});
    return {.staged = staged,
            .input = input,
            .weights = weights,
            .sums = sums,
            .input_stride = input_stride,
            .weight_stride = weight_stride,
            .sum_stride = sum_stride,
            .results = results,
            .transposed_results = transposed_results,
            .weight_panel = weight_panel,
            .tile_inputs = reinterpret_cast<const float**>(tile_inputs)};
  }

  // Computes some tiles (6 x 6 results each) of a group, for some weight panels (32 output channels each): transforms
  // the input of all tiles, and then, for each panel, multiplies it by the transformed weights and transforms the
  // products to results.
  void compute_tiles(size_t group, range tiles, range panels) const {
    const size_t tile_count = tiles.size();
    const tile_buffers buffers = allocate_buffers(tile_count);
    for_each_tile_row(group, tiles, [&](const output_tile& tile_row, size_t first_tile, size_t row_tiles) {
      transform_input(tile_row, first_tile, row_tiles, buffers);
    });
    for (size_t panel = panels.begin; panel < panels.end; ++panel) {
      multiply_elements(group, panel, tile_count, buffers);
      for_each_tile_row(group, tiles, [&](const output_tile& tile_row, size_t first_tile, size_t row_tiles) {
        transform_output(tile_row, first_tile, row_tiles, buffers);
        write_position_major_sums(tile_row, panel, buffers.results, buffers.transposed_results);
      });
    }
  }

  // Calls visit_tile_row(output_tile, index of the first Winograd tile, number of Winograd tiles) for each row of
  // adjacent Winograd tiles, which have 6 x 6 results each. `tiles` are numbered image by image and row by row. If an
  // image has 4 tiles per row, for example, the tiles 2 to 9 are visited in three calls: for 2 and 3, for 4 to 7, and
  // for 8 and 9. The index counts from the first one of `tiles`, and output_tile is the part of the output that these
  // tiles cover.
  template <class F> void for_each_tile_row(size_t group, range tiles, F&& visit_tile_row) const {
    size_t tile = tiles.begin;
    while (tile < tiles.end) {
      const auto [image, tile_row_index, tile_column] =
          unravel_index(tile, {conv_.images, winograd_plan_.tiles_per_column, winograd_plan_.tiles_per_row});
      const size_t count = std::min(tiles.end - tile, winograd_plan_.tiles_per_row - tile_column);
      const size_t end_column = (tile_column + count) * winograd_output_tile;
      output_tile tile_row;
      tile_row.group = group;
      tile_row.images = {image, image + 1};
      tile_row.rows = fixed_size_chunk(conv_.output_height(), tile_row_index, winograd_output_tile);
      tile_row.columns = {tile_column * winograd_output_tile, std::min(conv_.output_width(), end_column)};
      visit_tile_row(tile_row, tile - tiles.begin, count);
      tile += count;
    }
  }

  void transform_input(const output_tile& tile_row, size_t first_tile, size_t tile_count,
                       const tile_buffers& buffers) const {
    const size_t columns = tile_count * winograd_output_tile + 2, position_stride = tiling_.position_stride;
    stage_input(tile_row, tile_row.images.begin, input_tile_size, columns, buffers.staged);
    for (size_t tile = 0; tile < tile_count; ++tile) {
      const float* const window = buffers.staged + tile * winograd_output_tile * position_stride;
      float* const transformed = buffers.input + (first_tile + tile) * position_stride;
      winograd_.transform_input(window, columns * position_stride, position_stride, round_up(conv_.input_channels, 16),
                                transformed, buffers.input_stride);
    }
  }

  // Multiplies the transformed input of all tiles by the transformed weights of a panel (32 output channels), and sums
  // the input channels. Winograd's algorithm does this separately for each of the 64 elements that a window and a
  // kernel are transformed to, so there are 64 matrix products: [tile][input channel] times [input channel][output
  // channel]. The buffer for the weights only has 16 elements (two columns), so the next weights are transformed after
  // 16 products.
  void multiply_elements(size_t group, size_t panel, size_t tile_count, const tile_buffers& buffers) const {
    const float* const taps = get_or_pack_panel(conv_, group, panel, buffers.weight_panel);
    for (size_t element = 0; element < winograd_elements; ++element) {
      const size_t column_pair = element / elements_per_column_pair;
      const size_t element_in_pair = element % elements_per_column_pair;
      if (element_in_pair == 0)
        winograd_.transform_weights(taps, conv_.input_channels, column_pair, buffers.weights, buffers.weight_stride);
      const float* const element_inputs = buffers.input + element * buffers.input_stride;
      for (size_t tile = 0; tile < tile_count; ++tile)
        buffers.tile_inputs[tile] = element_inputs + tile * tiling_.position_stride;
      kernels_.add_outer_products({.vectors = buffers.weights + element_in_pair * buffers.weight_stride,
                                   .scalars = buffers.tile_inputs,
                                   .column_count = tile_count,
                                   .mac_list = mac_list_.data(),
                                   .mac_count = conv_.input_channels,
                                   .sums = buffers.sums + element * buffers.sum_stride});
    }
  }

  void transform_output(const output_tile& tile_row, size_t first_tile, size_t tile_count,
                        const tile_buffers& buffers) const {
    for (size_t tile = 0; tile < tile_count; ++tile) {
      const size_t first_column = tile * winograd_output_tile;
      winograd_.transform_output(buffers.sums + (first_tile + tile) * panel_width, buffers.sum_stride,
                                 buffers.results + first_column * panel_width, tile_row.width(), tile_row.height(),
                                 std::min(winograd_output_tile, tile_row.width() - first_column));
    }
  }

  const convolution_kernels& kernels_ = select_kernels_for_cpu(convolution_table);
  const winograd_kernels& winograd_ = select_kernels_for_cpu(winograd_table);
  const winograd_plan winograd_plan_;
  call_vector<mac_offsets> mac_list_;
};

}  // namespace

constexpr convolution_algorithm winograd = {
    .name = "Winograd",
    .compute = construct_and_run<winograd_convolution>,
    .traits = uses_weight_panels | applies_normalization,
    .supports_shape = [](const convolution& conv) { return conv.uses_winograd; }};

}  // namespace velt
