#include "graph/runtime/streaming.h"

#include "foundation/element.h"
#include "foundation/message.h"
#include "graph/ir/access.h"
#include "graph/ir/lookup.h"
#include "graph/runtime/context.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace velt {
namespace {

int64_t get_advance_bytes(const GraphInternal& context, const StreamingState& state) {
  if (state.advance_bytes != IR::dynamic_size) return state.advance_bytes;
  return static_cast<int64_t>(context.settings.streaming_advance_count * element_bytes(state.tensor.data_type));
}

// Initializes a state of a streaming function, which processes a signal piece by piece. Such a state is a window of the
// latest values, and each execution moves it by `advance_bytes`. Reads the size, the shape and this distance from the
// declaration of the state. Returns false if the size is unknown, or if the state doesn't belong to a streaming
// function.
bool init_streaming_state(const GraphView& graph, const IR::SerializedTensor& tensor, StreamingState& state) {
  const int64_t size = get_tensor_byte_size(graph, tensor);
  const std::optional<int64_t> advance = get_streaming_advance_bytes(graph, tensor);
  if (size < 0 || !advance) return false;
  const view shape = make_tensor_shape_view(graph, tensor);
  state.byte_size = static_cast<uint64_t>(size);
  state.tensor.data_type = shape.data_type;
  state.tensor.rank = static_cast<uint8_t>(shape.rank);
  std::copy_n(shape.size, max_rank, state.tensor.size);
  std::copy_n(shape.stride, max_rank, state.tensor.stride);
  state.advance_bytes = *advance;
  return true;
}

std::span<const IR::SerializedTensor> get_inputs(const GraphView& graph, const IR::SerializedFunction& function) {
  return graph.tensors.subspan(function.first_tensor + function.output_count, function.input_count);
}

constexpr auto is_streaming_state = [](const IR::SerializedTensor& tensor) {
  return tensor.id.storage() == IR::Storage::user_in_out;
};

StreamingState* find_streaming_state(const GraphInternal& context, const IR::SerializedFunction& function,
                                     const char* name) {
  StreamingState* state = context.streaming_states.data();
  for (const IR::SerializedTensor& tensor : get_inputs(context, function)) {
    if (!is_streaming_state(tensor)) continue;
    if (std::strcmp(get_argument_name(context, function, tensor.id), name) == 0) return state;
    ++state;
  }
  return nullptr;
}

int set_initial_state(const GraphInternal& context, const IR::SerializedFunction& function, const VELTTensor& value) {
  if (!value.name) return report_error(context, "initial streaming state values must specify tensor.name");
  const StreamingState* state = find_streaming_state(context, function, value.name);
  if (!state) return report_error(context, "failed to find state with name '%s'", value.name);
  if (state->byte_size == 0) return 0;
  const size_t value_bytes = value.data ? value.data_size_in_bytes : 0;
  if (value_bytes < state->byte_size)
    return report_error(context, "initial_state '%s' has size %zu, but expected at least %zu", value.name, value_bytes,
                        size_t{state->byte_size});
  std::memcpy(state->window, value.data, state->byte_size);
  return 0;
}

}  // namespace

// Creates the states of a streaming function, which processes a signal piece by piece. A state is a window of the
// latest values. Its buffer has twice the size of the window, so that the window can move through it without copying at
// each execution. All states are 0 at first, except those in `initial_states`. Returns 0. On failure, returns -1, and
// the context must be destroyed.
int make_streaming_states(GraphInternal& context, const IR::SerializedFunction& function,
                          std::span<const VELTTensor> initial_states) {
  context.streaming_function = &function;
  const auto inputs = get_inputs(context, function);
  const auto count = static_cast<size_t>(std::ranges::count_if(inputs, is_streaming_state));
  // `calloc` may return null for a size of 0.
  auto* const states = static_cast<StreamingState*>(std::calloc(std::max(count, size_t{1}), sizeof(StreamingState)));
  if (!states) return -1;
  context.streaming_states = {states, count};

  size_t state_index = 0;
  for (const IR::SerializedTensor& tensor : inputs) {
    if (!is_streaming_state(tensor)) continue;
    if (!init_streaming_state(context, tensor, states[state_index]))
      return report_error(context,
                          "VELTGraphContextMakeStreaming: state '%s' was not compiled with support for streaming",
                          get_argument_name(context, function, tensor.id));
    ++state_index;
  }
  for (StreamingState& state : context.streaming_states) {
    constexpr size_t windows_per_buffer = 2;
    state.buffer = static_cast<std::byte*>(std::calloc(windows_per_buffer, std::max(state.byte_size, uint64_t{1})));
    if (!state.buffer) return -1;
    state.window = state.buffer;
  }
  for (const VELTTensor& value : initial_states)
    if (set_initial_state(context, function, value) != 0) return -1;
  return 0;
}

void release_streaming_states(GraphInternal& context) noexcept {
  for (const StreamingState& state : context.streaming_states) std::free(state.buffer);
  std::free(std::exchange(context.streaming_states, {}).data());
}

void advance_streaming_states(GraphInternal& context) {
  for (StreamingState& state : context.streaming_states) {
    const auto size = static_cast<int64_t>(state.byte_size);
    const int64_t advance_bytes = std::clamp(get_advance_bytes(context, state), int64_t{0}, size);
    state.window += advance_bytes;
    if (state.window <= state.buffer + size) continue;
    // The window would extend beyond the end of the buffer, so copy the elements that the window keeps to the start.
    std::memmove(state.buffer, state.window, static_cast<size_t>(size - advance_bytes));
    state.window = state.buffer;
  }
}

bool needs_streaming_advance_count(const GraphInternal& context) {
  return context.settings.streaming_advance_count == 0 &&
         std::ranges::any_of(context.streaming_states,
                             [](const StreamingState& state) { return state.advance_bytes == IR::dynamic_size; });
}

}  // namespace velt
