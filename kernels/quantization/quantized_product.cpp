#include "kernels/quantization/quantized_product.h"

#include "foundation/call_memory.h"
#include "foundation/config.h"
#include "platform/parallel.h"

#include <algorithm>
#include <new>

namespace velt {

// Returns how many neurons a task computes: whole tiles, and so many that starting the task takes little of its time.
static size_t choose_neurons_per_task(const quantized_product& product, size_t worker_count) {
  constexpr size_t min_macs_per_task = size_t{1} << 18;        // multiply-accumulates; they take about 20 microseconds
  const size_t macs_per_neuron = std::max<size_t>(product.rows * product.inner_size, 1);
  const size_t min_neurons_per_task = std::max<size_t>(min_macs_per_task / macs_per_neuron, 1);
  const size_t max_tasks = std::max<size_t>(product.neurons / min_neurons_per_task, 1);
  // Several tasks per thread let all threads finish at about the same time.
  const size_t task_count = std::min(max_tasks, 4 * worker_count);
  const size_t tiles_per_task = (product.neurons - 1) / task_count / neurons_per_tile + 1;
  return tiles_per_task * neurons_per_tile;
}

// Splits the neurons (rows of weights) into tasks for the threads. Each thread has a buffer for the dequantized weights
// of `neurons_per_tile` neurons, which the kernel multiplies by all rows of input.
void compute_quantized_product(const quantized_product& product, size_t threads) {
  const size_t worker_count = resolve_thread_count(threads);
  const size_t neurons_per_task = choose_neurons_per_task(product, worker_count);
  const size_t task_count = (product.neurons - 1) / neurons_per_task + 1;
  const size_t threads_used = std::min(worker_count, task_count);
  // The kernel reads the weights once for each tile of `rows_per_tile` rows, and once for each row after the last tile.
  // If it reads them only once, dequantizing them to a buffer wouldn't help.
  const bool reads_weights_once = product.rows == 1 || product.rows == rows_per_tile;
  const size_t scratch_size = reads_weights_once ? 0 : neurons_per_tile * product.inner_size;
  // If the allocation fails, the kernel dequantizes the weights each time it reads them, which is slower.
  float_buffer scratch;
  if (scratch_size != 0) scratch = allocate_call_buffer<float>(threads_used * scratch_size, std::nothrow);

  const auto kernel = select_kernels_for_cpu(multiply_quantized);
  const auto compute_task = [&](size_t i, size_t worker) {
    const size_t first_neuron = i * neurons_per_task;
    const size_t end_neuron = std::min(first_neuron + neurons_per_task, product.neurons);
    kernel(product, first_neuron, end_neuron, scratch ? scratch.get() + worker * scratch_size : nullptr);
  };
  if (threads_used > 1) return parallel_apply(task_count, threads_used, compute_task);
  for (size_t i = 0; i < task_count; ++i) compute_task(i, 0);
}

}  // namespace velt
