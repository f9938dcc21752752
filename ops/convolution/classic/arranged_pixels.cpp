/*
 * Copies chosen places of channel planes into pixel order, so that the channels of a set lie side
 * by side. An item of a round names a group, a set and a part; `arrange` cuts the part into short
 * runs, and `turn` transposes each one. Rounds reuse the same memory, so a round's pixels must be
 * read before the next is arranged.
 */
#include "ops/convolution/classic/arranged_pixels.h"

#include "kernels/conversion/conversion.h"
#include "./kernels/convolution/term_kernels.h"
#include "kernels/gemm/matrix.h"

namespace velt {
namespace {

constexpr size_t places_together = 32;                 // of all images, arranged while their pages are at hand
// Also the capacity per channel of the buffer in `turn`, so `arrange` must not pass longer runs.
constexpr size_t pixels_together = 128;                // turned at once, in the first cache

}  // namespace

// An image, or some places of all images.
size_t arranged_pixels::parts() const { return images_inside ? pieces_of(places.count(), places_together) : images; }

void arranged_pixels::arrange(size_t round, size_t item) const {
  // Parts vary fastest, then groups, then sets: with 3 parts and 2 groups, item 7 is part 1 of
  // group 0 in the round's second set.
  const size_t part = item % parts(), index = item / parts(), group = index % groups,
               number = sets_in(round).begin + index / groups, step = (images_inside ? images : 1) * width;
  // The last part may be short: of 70 places, part 2 covers 64 to 69.
  const range all = sets[number], of_images = images_inside ? range{0, images} : range{part, part + 1},
              of_places = images_inside ? range{part * places_together,
                                                std::min(places.count(), (part + 1) * places_together)}
                                        : range{0, places.count()};
  for (size_t image = of_images.begin; image < of_images.end; ++image)
    for (size_t first = of_places.begin; first < of_places.end; first += pixels_together)
      turn(given + ((image * groups + group) * channels + all.begin) * plane, first,
           std::min(pixels_together, of_places.end - first), length(all),
           set(group, number) + pixel(image, first) * width, step);
}

void arranged_pixels::turn(const float* from, size_t first, size_t count, size_t of_channels, float* to,
                           size_t step) const {
  // Here `places.at(i)` equals `places.first + i`, so the planes can be read directly.
  if (places.are_neighbours()) {
    transpose_2d(sizeof(float), count, of_channels, from + places.first + first, plane, to, step);
  } else {
    // Gathered first: pixels are turned fast only where they are neighbours.
    alignas(64) float gathered[panel_width * pixels_together];
    for (size_t i = 0, place = first; i < count;) {
      // Stops at the end of a row, since the next one starts `row_step` further: with 5 columns, a
      // run from place 3 takes 2 places first.
      const size_t in_row = std::min(count - i, places.columns - place % places.columns);
      const float* row = from + places.at(place);
      for (size_t channel = 0; channel < of_channels; ++channel, row += plane)
        for (size_t x = 0; x < in_row; ++x) gathered[channel * pixels_together + i + x] = row[x * places.column_step];
      i += in_row, place += in_row;
    }
    transpose_2d(sizeof(float), count, of_channels, gathered, pixels_together, to, step);
  }
  // Clears lanes that could still hold values of an earlier round.
  for (size_t i = 0; of_channels < width && i < count; ++i)
    std::fill(to + i * step + of_channels, to + i * step + width, 0.0f);
}

}  // namespace velt
