// 3 x 3 kernels in tiles of 6 x 6 results: input, weights and results are transformed, and what lies between are 64
// products of matrices, each summed over the channels in order.
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "foundation/work_split.h"
#include "kernels/convolution/bands.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/ways.h"
#include "kernels/convolution/weights.h"
#include "kernels/convolution/winograd_kernels.h"
#include "platform/parallel.h"

#include <algorithm>
#include <vector>

namespace velt {
namespace {

constexpr size_t apart = 16;  // floats that keep places a power of two apart from sharing lines of the cache

// How the tiles of a group, in the order of images, rows and columns, and its panels of 32 output channels are cut into
// pieces of work. Each piece transforms the input and the weights that it needs: fetching them from another core takes
// longer.
struct tile_plan {
  size_t across, down, tiles, panels;      // of an image, an image, a group, a group
  size_t parts = 1, panel_parts = 1;

  explicit tile_plan(const convolution& of)
      : across(ceil_div(of.columns.out, winograd_tile)), down(ceil_div(of.rows.out, winograd_tile)),
        tiles(of.images * across * down), panels(ceil_div(of.outputs, panel_width)) {
    const size_t threads = std::min<size_t>(32, available_threads(thread_count_for(of.threads))),
                 channels = round_up(of.inputs, 16);
    // The more tiles, the less often weights are transformed; but what is transformed should stay near.
    const size_t most = std::max<size_t>(12, (size_t{3} << 17) / (winograd_places * (channels + panel_width)));
    const size_t fewest = ceil_div(tiles, most);
    size_t least = SIZE_MAX;
    for (size_t q = 1; q <= std::min(panels, threads); ++q)
      for (size_t p = fewest; p <= std::min(tiles, fewest + threads); ++p) {
        const size_t cost = time_of_chunks(p * q * of.groups, threads) *
                            time_of(ceil_div(tiles, p), ceil_div(panels, q), channels);
        if (cost < least) least = cost, parts = p, panel_parts = q;
      }
  }

 private:
  // Measured, in units of what the products of a tile, a panel and an input channel take.
  static size_t time_of(size_t tiles, size_t panels, size_t channels) {
    const size_t products = tiles * panels * channels, weights = 5 * panels * channels, input = tiles * channels / 2,
                 results = 30 * tiles * panels;
    return products + weights + input + results;
  }
};

class winograd_convolution : bands {
 public:
  explicit winograd_convolution(const convolution& of)
      : bands(of, {.pitch = round_up(of.inputs, 16) + (of.inputs % 256 ? 0 : 16)}), tiles_(of) {
    for (size_t c = 0; c < of.inputs; ++c)
      terms_.push_back({static_cast<int32_t>(c * panel_width), static_cast<int32_t>(c)});
    terms_.insert(terms_.end(), terms_read_ahead, terms_.back());
  }

  void run() const {
    const size_t parts = tiles_.parts, panel_parts = tiles_.panel_parts;
    parallel_apply(of_.groups * parts * panel_parts, of_.threads, [&](size_t i, size_t) {
      compute(i / panel_parts / parts, even_chunk(tiles_.tiles, i / panel_parts % parts, parts),
              even_chunk(tiles_.panels, i % panel_parts, panel_parts));
    });
  }

 private:
  // Calls f(band, first, count) for tiles that stand side by side.
  template <class F> void for_each_row(size_t group, range tiles, F&& f) const {
    for (size_t t = tiles.begin, count; t < tiles.end; t += count) {
      const size_t x = t % tiles_.across, y = t / tiles_.across % tiles_.down, image = t / tiles_.across / tiles_.down;
      count = std::min(tiles.end - t, tiles_.across - x);
      band b;
      b.group = group;
      b.images = {image, image + 1};
      b.rows = {y * winograd_tile, std::min<size_t>(of_.rows.out, (y + 1) * winograd_tile)};
      b.columns = {x * winograd_tile, std::min<size_t>(of_.columns.out, (x + count) * winograd_tile)};
      f(b, t - tiles.begin, count);
    }
  }

  void compute(size_t group, range all, range panels) const {
    const size_t tiles = all.end - all.begin, widest = std::min(tiles, tiles_.across) * winograd_tile,
                 strip_size = (winograd_tile + 2) * (widest + 2) * plan_.pitch,
                 place = round_up(tiles * plan_.pitch, 16) + apart, weights_step = of_.inputs * panel_width + apart,
                 sums_step = tiles * panel_width + apart, results = winograd_tile * widest * panel_width;
    float* const strip = static_cast<float*>(thread_scratch(
        (strip_size + winograd_places * (place + sums_step) + winograd_pair * weights_step + 2 * results +
         panel_floats(of_)) * sizeof(float) +
        tiles * sizeof(float*)));
    float *const places = strip + strip_size, *const sums = places + winograd_places * place,
                 *const weights = sums + winograd_places * sums_step,
                 *const result = weights + winograd_pair * weights_step, *const lines = result + results,
                 *const panel_memory = lines + results;
    const float** const starts = reinterpret_cast<const float**>(panel_memory + panel_floats(of_));

    for_each_row(group, all, [&](const band& b, size_t first, size_t count) {
      const size_t columns = count * winograd_tile + 2;
      stage(b, b.images.begin, winograd_tile + 2, columns, strip);
      for (size_t t = 0; t < count; ++t)
        winograd_.transform_input(strip + t * winograd_tile * plan_.pitch, columns * plan_.pitch, plan_.pitch,
                                  round_up(of_.inputs, 16), places + (first + t) * plan_.pitch, place);
    });
    for (size_t panel = panels.begin; panel < panels.end; ++panel) {
      const float* const taps = panel_of(of_, group, panel, panel_memory);
      for (size_t p = 0; p < winograd_places; ++p) {
        if (p % winograd_pair == 0)
          winograd_.transform_weights(taps, of_.inputs, p / winograd_pair, weights, weights_step);
        for (size_t t = 0; t < tiles; ++t) starts[t] = places + p * place + t * plan_.pitch;
        kernels_.add_terms({.wide = weights + p % winograd_pair * weights_step,
                            .one = starts,
                            .columns = tiles,
                            .terms = terms_.data(),
                            .count = of_.inputs,
                            .sums = sums + p * sums_step});
      }
      for_each_row(group, all, [&](const band& b, size_t first, size_t count) {
        for (size_t t = 0; t < count; ++t)
          winograd_.transform_output(sums + (first + t) * panel_width, sums_step,
                                     result + t * winograd_tile * panel_width, b.width(), b.height(),
                                     std::min(winograd_tile, b.width() - t * winograd_tile));
        finish(b, panel, result, lines);
      });
    }
  }

  const convolution_kernels& kernels_ = for_this_processor(convolution_table);
  const winograd_kernels& winograd_ = for_this_processor(winograd_table);
  const tile_plan tiles_;
  std::vector<term> terms_;
};

}  // namespace

constexpr convolution_way by_winograd{"Winograd", convolve_as<winograd_convolution>, reads_panels | normalizes, nullptr,
                                      [](const convolution& of) { return of.winograd; }};

}  // namespace velt
