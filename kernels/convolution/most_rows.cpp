// Convolutions whose terms have an order that depends on the place, as several with a single order each.
#include "kernels/convolution/engines.h"
#include "kernels/convolution/places.h"

#include <new>

namespace velt {
namespace {

// Where the order of a sum depends on its place, most have the last one: all results get it, and then some are summed
// again in their own.
convolution in_order(const convolution& of, term_order order) {
  convolution part = of;
  part.order = order, part.behind = nullptr;
  return part;
}

bool takes_most_rows(const convolution& of) {
  return of.order == term_order::by_place && !of.places && of.groups == 1 && of.columns.window > 1 && !has_gaps(of) &&
         !of.are_turned && !has_volumes(of);
}

float time_of_most_rows(const convolution& of, const layer_size& size) {
  size_t again = 0;
  place_order(of).for_each_box([&](size_t outputs, size_t rows, size_t columns) { again += outputs * rows * columns; });
  return time_of(in_order(of, term_order::row_channel_column)) *
         (1 + static_cast<float>(again) / (size.outputs * size.positions));
}

void compute_most_rows(const convolution& of) {
  const convolution all = in_order(of, term_order::row_channel_column);
  convolve_by(fastest_way(all), all);
  convolution part = in_order(of, term_order::channel_row_column);
  place_order(of).for_each_box([&](size_t outputs, size_t rows, size_t columns) {
    part.outputs = outputs;
    part.rows.out = static_cast<int64_t>(rows), part.columns.out = static_cast<int64_t>(columns);
    if (convolve(part)) throw std::bad_alloc();
  });
}

}  // namespace

constexpr convolution_way most_rows_at_once{"most rows at once", compute_most_rows, reads_panels, takes_most_rows,
                                            time_of_most_rows};

}  // namespace velt
