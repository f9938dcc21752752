#include "graph/runtime/streaming.h"

#include "foundation/element.h"
#include "foundation/message.h"
#include "graph/ir/access.h"
#include "graph/ir/lookup.h"
#include "graph/runtime/context.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace velt {
namespace {

// The same `size` bytes twice in a row, or null.
std::byte* map_ring(uint64_t size) {
  const int file = memfd_create("velt-streaming-state", MFD_CLOEXEC);
  if (file < 0) return nullptr;
  void* room = MAP_FAILED;
  if (ftruncate(file, static_cast<off_t>(size)) == 0)
    room = mmap(nullptr, 2 * size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  std::byte* ring = room == MAP_FAILED ? nullptr : static_cast<std::byte*>(room);
  for (std::byte* half = ring; ring && half < ring + 2 * size; half += size)
    if (mmap(half, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_FIXED, file, 0) == MAP_FAILED) {
      munmap(ring, 2 * size);
      ring = nullptr;
    }
  close(file);
  return ring;
}

int64_t step_of(const GraphInternal& context, const StreamingState& state) {
  if (state.advance != IR::dynamic_size) return state.advance;
  return static_cast<int64_t>(own_settings(context).streaming_advance_count * element_bytes(state.tensor.data_type));
}

// States in one ring must move at one speed, or they would run into each other.
bool share_ring(const StreamingState& a, const StreamingState& b) {
  return a.advance == b.advance &&
         (a.advance != IR::dynamic_size || element_bytes(a.tensor.data_type) == element_bytes(b.tensor.data_type));
}

void place_window(StreamingState& state, uint64_t offset) {
  state.window = state.ring + offset;
  state.window_size = state.state_size;
}

// What the declaration of a state tells; false when its size is not known, or when its function is no streaming one.
bool describe(const GraphInternal& context, const IR::SerializedTensor& tensor, StreamingState& state) {
  const int64_t size = get_tensor_byte_size(context, tensor);
  const std::optional<int64_t> advance = get_streaming_advance(context, tensor);
  if (size < 0 || !advance) return false;
  const view shape = make_tensor_shape_view(context, tensor);
  state.state_size = static_cast<uint64_t>(size);
  state.tensor.data_type = shape.data_type;
  state.tensor.rank = static_cast<uint8_t>(shape.rank);
  std::copy_n(shape.size, max_rank, state.tensor.size);
  std::copy_n(shape.stride, max_rank, state.tensor.stride);
  state.advance = *advance;
  return true;
}

// The state and those behind it that move with it get one ring, each beginning where the last one ends.
bool make_ring(std::span<StreamingState> states) {
  uint64_t total = 0;
  for (const StreamingState& state : states)
    if (share_ring(state, states[0])) total += state.state_size;
  const uint64_t size = align_up(std::max(total, uint64_t{1}), uint64_t{page_size});
  std::byte* ring = total > PTRDIFF_MAX / 4 ? nullptr : map_ring(size);
  if (!ring) return false;
  uint64_t offset = 0;
  for (StreamingState& state : states) {
    if (!share_ring(state, states[0])) continue;
    state.ring = ring;
    state.ring_size = 2 * size;
    place_window(state, offset);
    offset += state.state_size;
  }
  return true;
}

std::span<const IR::SerializedTensor> inputs_of(const GraphInternal& context, const IR::SerializedFunction& function) {
  return context.tensors.subspan(function.first_tensor + function.output_count, function.input_count);
}

constexpr auto is_state = [](const IR::SerializedTensor& tensor) {
  return tensor.id.storage() == IR::Storage::user_in_out;
};

StreamingState* find_state(const GraphInternal& context, const IR::SerializedFunction& function, const char* name) {
  StreamingState* state = context.streaming_states.data();
  for (const IR::SerializedTensor& tensor : inputs_of(context, function)) {
    if (!is_state(tensor)) continue;
    if (std::strcmp(get_argument_name(context, function, tensor.id), name) == 0) return state;
    ++state;
  }
  return nullptr;
}

int set_initial_state(const GraphInternal& context, const IR::SerializedFunction& function, const VELTTensor& value) {
  if (!value.name) return refuse(context, "initial streaming state values must specify tensor.name");
  const StreamingState* state = find_state(context, function, value.name);
  if (!state) return refuse(context, "failed to find state with name '%s'", value.name);
  if (value.data_size_in_bytes < state->state_size || (!value.data && state->state_size))
    return refuse(context, "initial_state '%s' has size %zu, but expected at least %zu", value.name,
                  value.data ? value.data_size_in_bytes : 0, size_t{state->state_size});
  if (state->state_size) std::memcpy(state->window, value.data, state->state_size);
  return 0;
}

}  // namespace

int make_streaming_states(GraphInternal& context, const IR::SerializedFunction& function,
                          std::span<const VELTTensor> initial_states) {
  context.streaming_function = &function;
  const auto inputs = inputs_of(context, function);
  const size_t count = static_cast<size_t>(std::ranges::count_if(inputs, is_state));
  auto* states = static_cast<StreamingState*>(std::calloc(std::max(count, size_t{1}), sizeof(StreamingState)));
  if (!states) return -1;
  context.streaming_states = {states, count};

  for (const IR::SerializedTensor& tensor : inputs)
    if (is_state(tensor) && !describe(context, tensor, *states++)) return -1;
  for (size_t i = 0; i < count; ++i)
    if (!context.streaming_states[i].ring && !make_ring(context.streaming_states.subspan(i))) return -1;
  for (const VELTTensor& value : initial_states)
    if (set_initial_state(context, function, value) != 0) return -1;
  return 0;
}

void release_streaming_states(GraphInternal& context) noexcept {
  const std::span<StreamingState> states = std::exchange(context.streaming_states, {});
  for (size_t i = 0; i < states.size(); ++i) {
    const auto same_ring = [&](const StreamingState& state) { return state.ring == states[i].ring; };
    if (states[i].ring && std::ranges::none_of(states.first(i), same_ring)) munmap(states[i].ring, states[i].ring_size);
  }
  std::free(states.data());
}

void advance_streaming_states(GraphInternal& context) {
  for (StreamingState& state : context.streaming_states) {
    const int64_t ring = static_cast<int64_t>(state.ring_size / 2);
    const int64_t offset = (state.window - state.ring + step_of(context, state) % ring) % ring;
    place_window(state, static_cast<uint64_t>(offset < 0 ? offset + ring : offset));
  }
}

bool needs_streaming_advance_count(const GraphInternal& context) {
  return own_settings(context).streaming_advance_count == 0 &&
         std::ranges::any_of(context.streaming_states,
                             [](const StreamingState& state) { return state.advance == IR::dynamic_size; });
}

}  // namespace velt
