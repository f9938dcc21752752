#include "ops/recurrent/recurrent_exec.h"

#include "ops/recurrent/graph_layer.h"
#include "ops/recurrent/model_cells.h"
#include "ops/recurrent/time_loop.h"
#include "ops/recurrent/transposed_time_loop.h"
#include "ops/recurrent/weight_loader.h"

namespace velt {
namespace {

layer_buffers allocate_layer_buffers(size_t gates, const time_loop_partition& partition, const weight_loader& loader,
                                     float_allocator& allocator) {
  constexpr bool has_peepholes = false;
  layer_buffers buffers(gates, partition, has_peepholes, allocator);
  loader.allocate_matrices(buffers, allocator);
  return buffers;
}

// Computes a layer with many sequences and few units.
template <class Cell>
void run_transposed_time_loops(const layer_operands& operands, const Cell& cell, const layer_params& params,
                               time_loop_partition partition) {
  // Small chunks would leave lanes of the vectors unused.
  const size_t rows_per_thread = ceil_div(operands.sizes.batch, partition.parallel_loop_count);
  partition.rows_per_chunk = std::min(pad_row(rows_per_thread), time_loop_partition::max_rows);
  partition.for_each_time_loop([&](size_t direction_index, range rows, size_t) {
    const graph_layer<Cell> layer(cell, operands, params.common, direction_index);
    transposed_time_loop(layer, operands.weights[direction_index], params.reset_after).run_time_steps(rows);
  });
}

// Computes a recurrent layer, which has one or both directions. A time loop computes all steps of one direction for
// some sequences of the batch (`rows`), and several loops may run in parallel. The buffers are created twice: first to
// count their size, and then in the allocated memory. `compressed` are the weights that aren't decompressed yet.
template <class Cell>
int execute_layer(const OpCall& call, const Cell& cell, const layer_params& params,
                  std::span<const compressed_matrix> compressed) {
  layer_operands operands;
  if (!read_layer_operands(call, params, kind_of<Cell>, operands)) return -1;
  const layer_sizes& sizes = operands.sizes;
  const time_loop_partition partition(sizes, Cell::gates);
  const bool has_decompressed_weights = compressed.empty();         // `transposed_time_loop` reads no others
  if (has_decompressed_weights && transposed_time_loop<Cell>::is_fast(sizes)) {
    run_transposed_time_loops(operands, cell, params, partition);
    return 0;
  }

  const weight_loader loader(call, operands, Cell::gates, compressed);
  float_allocator size_counter;
  allocate_layer_buffers(Cell::gates, partition, loader, size_counter);
  const filter_parameters default_parameters{};
  const reusable_memory memory(default_parameters, size_counter.used_floats());
  if (!memory.data) {
    if (!compressed.empty()) return -1;          // the layer will be executed again, with decompressed weights
    return call.fail(error, "VELT: no memory for a recurrent layer");
  }
  float_allocator allocator(memory.data);
  layer_buffers buffers = allocate_layer_buffers(Cell::gates, partition, loader, allocator);

  loader.load_weights(operands, buffers);
  for (size_t d = 0; d < sizes.directions; ++d)
    load_biases(operands.weights[d], operands.tensors.input.data_type, params.reset_after, kind_of<Cell>, sizes,
                buffers.weights[d]->bias);
  partition.for_each_time_loop([&](size_t direction_index, range rows, size_t loop_index) {
    const graph_layer<Cell> layer(cell, operands, params.common, direction_index);
    time_loop(layer, partition, *buffers.weights[direction_index], buffers.loop_buffers[loop_index], layer.is_reversed,
              rows)
        .run_time_steps();
  });
  return 0;
}

}  // namespace

int execute_recurrent_op(const OpCall& call) {
  constexpr std::span<const compressed_matrix> no_compressed_weights;
  return execute_recurrent_layer(call, no_compressed_weights);
}

int execute_recurrent_layer(const OpCall& call, std::span<const compressed_matrix> compressed) {
  switch (call.op.kernel_id) {
    case KERNEL_GRU: {
      const auto& params = op_params<gru_params>(call);
      return execute_layer(call, make_gru_cell(params),
                           {.common = params.layer,
                            .has_input_bias = params.has_input_bias == 1,
                            .reset_after = params.reset_after == 1},
                           compressed);
    }
    case KERNEL_LSTM:
    case KERNEL_LSTM_MERGED_WEIGHTS: {
      const auto& params = op_params<lstm_params>(call);
      return execute_layer(call, make_lstm_cell(params), {.common = params.layer}, compressed);
    }
    default: {                                   // KERNEL_RNN and KERNEL_RNN_MERGED_WEIGHTS
      const auto& params = op_params<rnn_params>(call);
      return execute_layer(call, make_rnn_cell(params), {.common = params}, compressed);
    }
  }
}

}  // namespace velt
