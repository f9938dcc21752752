#include "ops/recurrent/classic/lstm_weights.h"

#include "kernels/activation/activation.h"

namespace velt {

void reserve_weights(const lstm_run& run, lstm_source source, gate_products& to, float_places& places,
                     bool are_turned) {
  const size_t sources = source == lstm_source::input ? run.inputs : run.units;
  for (size_t g = 0; g < lstm_gate_count; ++g)
    if (run.has(source, g)) to.reserve(g, are_turned ? sources : run.units, are_turned ? run.units : sources, places);
}

void pack_weights(const lstm_run& run, lstm_source source, lstm_place place, float* converted, gate_products& to,
                  bool are_turned) {
  for (size_t g = 0; g < lstm_gate_count; ++g) {
    const lstm_matrix weights = find_matrix(run.gate(g), source, place);
    const view rows = weights ? as_floats(weights, converted) : view{};
    to.pack(g, are_turned ? transposed(rows) : rows, run.threads);
  }
}

walk_cutting cut_walks(const lstm_run& run) {
  bool has_softmax = is_softmax(run.of.hidden_activation.function);
  for (size_t g = 0; g < lstm_gate_count; ++g) has_softmax |= is_softmax(run.gate(g).activation.function);
  return {run, lstm_gate_count, has_softmax};
}

}  // namespace velt
