// The sizes of the scratch tensors of recurrent layers.
#include "foundation/checked.h"
#include "ops/recurrent/cells.h"
#include "ops/recurrent/records.h"
#include "ops/recurrent/recurrent_exec.h"

namespace velt {
namespace {

std::optional<size_t> multiply_sizes(std::initializer_list<size_t> sizes) {
  std::optional<size_t> product = 1;
  for (const size_t size : sizes) product = checked_mul(product, size);
  return product;
}

// Returns the size in bytes of a scratch tensor, or nullopt after an overflow. The executors here don't use this
// memory, but the sizes are stored in graphs, so they must not change. A gate has a value for each unit. For each
// sequence of the batch, the scratch tensor can hold:
// - RNN: one gate for each step;
// - GRU and LSTM: 3 and 4 gates for each step, and for one more;
// - RNN and LSTM with merged weights: 1 and 4 gates for a single step, and the vector that the merged weights multiply:
//   the inputs (for LSTMs, once for each direction), and the hidden state, which has a value for each unit, too.
std::optional<size_t> scratch_bytes(uint32_t kernel, size_t element_size, const recurrent_sizes& sizes) {
  const auto steps = static_cast<size_t>(sizes.steps), batch = static_cast<size_t>(sizes.batch);
  const auto units = static_cast<size_t>(sizes.units), inputs = static_cast<size_t>(sizes.inputs);
  switch (kernel) {
    case KERNEL_RNN: return multiply_sizes({element_size, steps, batch, units});
    case KERNEL_GRU: {
      // One for each gate, and one for the recurrent bias of the candidate gate, which is stored separately.
      const size_t bias_rows = sizes.has_separate_biases ? gru_cell::gates + 1 : 0;
      return checked_add(multiply_sizes({element_size, steps + 1, batch, units, gru_cell::gates}),
                         multiply_sizes({element_size, units, bias_rows}));
    }
    case KERNEL_RNN_MERGED_WEIGHTS:
      return checked_add(multiply_sizes({element_size, batch, units, rnn_cell::gates + 1}),
                         multiply_sizes({element_size, batch, inputs}));
    case KERNEL_LSTM_MERGED_WEIGHTS:
      return checked_add(multiply_sizes({element_size, batch, units, lstm_cell::gates + 1}),
                         multiply_sizes({element_size, batch, inputs, sizes.directions}));
    default:                                     // KERNEL_LSTM
      return multiply_sizes({element_size, steps + 1, batch, units, lstm_cell::gates});
  }
}

}  // namespace

int64_t recurrent_scratch_size(uint32_t kernel, VELTDataType type, const recurrent_sizes& sizes) {
  constexpr int64_t max_size = std::numeric_limits<int64_t>::max();
  const std::optional<size_t> bytes = scratch_bytes(kernel, element_bytes(type), sizes);
  return bytes && *bytes <= size_t{max_size} ? static_cast<int64_t>(*bytes) : max_size;
}

}  // namespace velt
