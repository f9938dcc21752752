#include "kernels/quantization/quantized_product.h"

#include "foundation/config.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {

void multiply(const quantized_product& product, size_t threads) {
  constexpr size_t enough = size_t{1} << 18;           // products of a piece: some 20 microseconds
  const auto kernel = for_this_processor(multiply_quantized);
  const size_t each = std::max<size_t>(product.rows * product.inner, 1), workers = thread_count_for(threads);
  const size_t most = std::max<size_t>(product.neurons / std::max<size_t>(enough / each, 1), 1);
  const size_t length = ((product.neurons - 1) / std::min(most, 4 * workers) / 4 + 1) * 4;
  const size_t pieces = (product.neurons - 1) / length + 1;
  if (workers == 1 || pieces == 1) return kernel(product, 0, product.neurons);
  parallel_apply(pieces, workers, [&](size_t i, size_t) {
    kernel(product, i * length, std::min((i + 1) * length, product.neurons));
  });
}

}  // namespace velt
