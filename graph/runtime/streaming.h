// The states of a streaming function: what it remembers of the data that went by. A state is a window into memory of
// twice its size, so that moving on is mostly one addition and no copy.
#pragma once

#include "graph/runtime/context.h"

namespace velt {

// Gives the context the states of `function`, filled from tensors that name them. 0, or -1 after a message; the
// context then goes.
int make_streaming_states(GraphInternal& context, const IR::SerializedFunction& function,
                          std::span<const VELTTensor> initial_states);
void release_streaming_states(GraphInternal& context) noexcept;

// Moves every state on after an execution.
void advance_streaming_states(GraphInternal& context);

// Whether some state waits for `VELTGraphContextSetStreamingAdvanceCount`.
bool needs_streaming_advance_count(const GraphInternal& context);

}  // namespace velt
