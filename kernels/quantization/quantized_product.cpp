#include "kernels/quantization/quantized_product.h"

#include "foundation/config.h"
#include "platform/parallel.h"

#include <algorithm>
#include <memory>
#include <new>

namespace velt {

void compute_quantized_product(const quantized_product& product, size_t threads) {
  constexpr size_t min_macs_per_task = size_t{1} << 18;   // minimum number of multiply-accumulates per task; they take
                                                          // about 20 microseconds
  const auto kernel = select_kernels_for_cpu(multiply_quantized);
  const size_t macs_per_neuron = std::max<size_t>(product.rows * product.inner_size, 1),
               worker_count = resolve_thread_count(threads);
  const size_t max_tasks =
      std::max<size_t>(product.neurons / std::max<size_t>(min_macs_per_task / macs_per_neuron, 1), 1);
  const size_t neurons_per_task = ((product.neurons - 1) / std::min(max_tasks, 4 * worker_count) / 4 + 1) * 4;
  const size_t task_count = (product.neurons - 1) / neurons_per_task + 1,
               threads_used = std::min(worker_count, task_count);
  // With one or four rows, the kernel reads the weights only once, so dequantizing them to a buffer wouldn't help.
  const size_t scratch_size = product.rows == 1 || product.rows == 4 ? 0 : neurons_per_tile * product.inner_size;
  // If the allocation fails, the kernel dequantizes the weights each time it reads them, which is slower.
  const std::unique_ptr<float[]> scratch(scratch_size ? new (std::nothrow) float[threads_used * scratch_size]
                                                      : nullptr);
  const auto compute_task = [&](size_t i, size_t worker) {
    kernel(product, i * neurons_per_task, std::min((i + 1) * neurons_per_task, product.neurons),
           scratch ? scratch.get() + worker * scratch_size : nullptr);
  };
  if (threads_used > 1) return parallel_apply(task_count, threads_used, compute_task);
  for (size_t i = 0; i < task_count; ++i) compute_task(i, 0);
}

}  // namespace velt
