// Small tensors with random layouts: their dimensions are permuted in memory, and may be padded.
#pragma once

#include "foundation/element.h"
#include "foundation/view.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <random>
#include <vector>

namespace velt::test {

using tensor_index = std::array<size_t, max_rank>;

// The data contains 1, 2, 3, ... in the order of memory.
template <class T> struct any_tensor {
  view shape;
  std::vector<T> data;

  any_tensor(std::mt19937& random, const std::vector<size_t>& sizes) {
    shape.rank = sizes.size();
    shape.data_type = data_type_of<T>;
    std::vector<size_t> order(sizes.size());
    std::iota(order.rbegin(), order.rend(), 0);
    if (random() % 3 == 0) std::ranges::shuffle(order, random);
    size_t extent = 1;
    for (const size_t k : order) {
      shape.size[k] = sizes[k];
      shape.stride[k] = static_cast<ptrdiff_t>(extent);
      extent = extent * sizes[k] + (random() % 5 ? 0 : 2);
    }
    data.resize(extent);
    std::iota(data.begin(), data.end(), T(1));
    shape.data = data.data();
  }
  T& at(const tensor_index& i) {
    ptrdiff_t offset = 0;
    for (size_t k = 0; k < shape.rank; ++k) offset += static_cast<ptrdiff_t>(i[k]) * shape.stride[k];
    return data[static_cast<size_t>(offset)];
  }
};

// Calls f(index) for all elements, in row-major order.
void for_each_index(const view& shape, auto&& f) {
  for (size_t n = 0; n < element_count(shape); ++n) {
    tensor_index i{};
    size_t remaining_index = n;
    for (size_t k = shape.rank; k-- > 0; remaining_index /= shape.size[k]) i[k] = remaining_index % shape.size[k];
    f(i);
  }
}

}  // namespace velt::test
