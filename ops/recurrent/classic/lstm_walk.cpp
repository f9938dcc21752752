/*
 * Checks whether an activation needs whole rows, and packs the weights of each gate into memory
 * that is taken once and refilled for each place.
 */
#include "ops/recurrent/classic/lstm_walk.h"

#include "kernels/activation/activation.h"

namespace velt {

bool lstm_cutting::has_softmax(const lstm_run& run) {
  const auto is_set = [](const VELTActivation& activation) { return is_softmax(activation.function); };
  for (size_t g = 0; g < lstm_gate_count; ++g)
    if (is_set(run.gate(g).activation)) return true;
  return is_set(run.of.hidden_activation);
}

lstm_product::lstm_product(const lstm_run& run, lstm_source source, bool is_turned, float_places& places)
    : run_(run), source_(source), is_turned_(is_turned) {
  // The larger size fits every layer: with 40 inputs and 64 units, there is room for 64 sources.
  const size_t sources = source == lstm_source::input ? std::max<size_t>(run.of.input_size, run.units) : run.units;
  for (size_t g = 0; g < lstm_gate_count; ++g)
    memory_[g] = !run.has(source, g) ? nullptr
                 : is_turned         ? places.take(packed_matrix::floats(sources, run.units))
                                     : places.take(packed_matrix::floats(run.units, sources));
}

void lstm_product::pack(lstm_place place, float* converted) {
  for (size_t g = 0; g < lstm_gate_count; ++g) {
    // Without the reset, `add` would still multiply the matrix of the previous place if this gate
    // has no weights here.
    of_[g].reset();
    const lstm_matrix weights = find_matrix(run_.gate(g), source_, place);
    if (!weights || weights.sources == 0) continue;
    const view floats = as_floats(weights, converted), matrix = is_turned_ ? turned(floats) : floats;
    of_[g] = packed_matrix(memory_[g], matrix.size[0], matrix.size[1]);
    // All gates get the same `converted` buffer, so each must be packed before the next is
    // converted.
    of_[g]->pack(0, matrix, run_.threads);
  }
}

}  // namespace velt
