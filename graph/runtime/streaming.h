// The states of a streaming function. A state holds the last part of a signal, such as the latest samples. It is a
// window into a buffer of twice its size, so that most executions only advance a pointer and copy nothing.
#pragma once

#include "graph/runtime/context.h"

namespace velt {

// Creates the states of `function` in the context, and initializes them with the tensors of the same names. Returns 0.
// On failure, logs an error and returns -1; the context must be destroyed then.
int make_streaming_states(GraphInternal& context, const IR::SerializedFunction& function,
                          std::span<const VELTTensor> initial_states);
void release_streaming_states(GraphInternal& context) noexcept;

// Moves all states of the streaming function forward. Call this after each execution.
void advance_streaming_states(GraphInternal& context);

// Whether the caller still has to set by how much each execution advances the states, with
// `VELTGraphContextSetStreamingAdvanceCount`.
bool needs_streaming_advance_count(const GraphInternal& context);

}  // namespace velt
