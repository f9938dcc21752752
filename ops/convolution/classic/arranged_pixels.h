// Images as sums over pixels read them: some channels of a pixel side by side, pixel after pixel.
#pragma once

#include "foundation/loop_nest.h"

#include <vector>

namespace velt {

inline size_t length(range r) { return r.end - r.begin; }

// The places of a plane that are read, as if there were no others.
struct read_places {
  size_t first, rows, columns;           // the first one, and how many
  size_t row_step, column_step;          // places from one to the next

  size_t count() const { return rows * columns; }
  size_t at(size_t place) const { return first + place / columns * row_step + place % columns * column_step; }
  bool are_neighbours() const { return column_step == 1 && (row_step == columns || rows == 1); }
};

// Channels are arranged in rounds, each in the memory of the one before.
struct arranged_pixels {
  const float* given;                    // [image][group][channel][plane]
  size_t images, groups, channels, plane;
  read_places places;
  bool images_inside;                    // place by place, with those of all images side by side; or image by image
  size_t width = 0;                      // floats of a pixel
  std::vector<range> sets = {};          // of a group's channels that lie side by side; lanes without a channel are 0
  size_t sets_each = 0;                  // round
  float* memory = nullptr;               // [group][set of the round][pixel][width]

  size_t pixel(size_t image, size_t place) const {
    return images_inside ? place * images + image : image * places.count() + place;
  }
  size_t set_size() const { return images * places.count() * width; }
  size_t size() const { return groups * sets_each * set_size(); }
  float* set(size_t group, size_t index) const {
    return memory + (group * sets_each + index % sets_each) * set_size();
  }

  // What can be done in a round side by side, and one item of it.
  size_t work(size_t round) const { return groups * length(sets_in(round)) * parts(); }
  void arrange(size_t round, size_t item) const;

 private:
  range sets_in(size_t round) const {
    return {std::min(sets.size(), round * sets_each), std::min(sets.size(), (round + 1) * sets_each)};
  }
  size_t parts() const;
  void turn(const float* from, size_t first, size_t count, size_t channels, float* to, size_t step) const;
};

}  // namespace velt
