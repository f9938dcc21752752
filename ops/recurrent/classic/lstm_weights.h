// The weights of a classic LSTM, ready for a walk over its steps.
#pragma once

#include "ops/recurrent/classic/lstm_layer.h"
#include "ops/recurrent/gate_products.h"

namespace velt {

// Memory for the weights of a kind, in any layer. Turned ones have the sources as rows.
void reserve_weights(const lstm_run& run, lstm_source source, gate_products& to, float_places& places,
                     bool are_turned = false);
// Those of one place. `converted` is what as_floats wants.
void pack_weights(const lstm_run& run, lstm_source source, lstm_place place, float* converted, gate_products& to,
                  bool are_turned = false);

walk_cutting cut_walks(const lstm_run& run);

}  // namespace velt
