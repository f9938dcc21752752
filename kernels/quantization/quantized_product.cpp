#include "kernels/quantization/quantized_product.h"

#include "foundation/config.h"
#include "platform/parallel.h"

#include <algorithm>
#include <memory>
#include <new>

namespace velt {

void multiply(const quantized_product& product, size_t threads) {
  constexpr size_t enough = size_t{1} << 18;           // products of a piece: some 20 microseconds
  const auto kernel = for_this_processor(multiply_quantized);
  const size_t each = std::max<size_t>(product.rows * product.inner, 1), workers = thread_count_for(threads);
  const size_t most = std::max<size_t>(product.neurons / std::max<size_t>(enough / each, 1), 1);
  const size_t length = ((product.neurons - 1) / std::min(most, 4 * workers) / 4 + 1) * 4;
  const size_t pieces = (product.neurons - 1) / length + 1, used = std::min(workers, pieces);
  // One row, and four rows together, read the weights only once.
  const size_t decoded = product.rows == 1 || product.rows == 4 ? 0 : neurons_at_once * product.inner;
  // Where there is no memory, it takes longer.
  const std::unique_ptr<float[]> memory(decoded ? new (std::nothrow) float[used * decoded] : nullptr);
  const auto run = [&](size_t i, size_t worker) {
    kernel(product, i * length, std::min((i + 1) * length, product.neurons),
           memory ? memory.get() + worker * decoded : nullptr);
  };
  if (used > 1) return parallel_apply(pieces, used, run);
  for (size_t i = 0; i < pieces; ++i) run(i, 0);
}

}  // namespace velt
