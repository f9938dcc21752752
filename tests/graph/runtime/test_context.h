// A context for graphs that are built by hand.
#pragma once

#include "tests/support/hand_made_graph.h"

#include <velt/context.h>

#include <mutex>
#include <string>

namespace velt::test {

// A context that stores its last message.
class Context {
 public:
  // Messages logged during creation arrive with a null user pointer and are dropped by
  // store_message, because last_message and the mutex aren't constructed yet at that point.
  explicit Context(HandMadeGraph& graph)
      : Context(VELTGraphContextMakeWithLogging(graph.image(), store_message, nullptr)) {}
  // Takes ownership of the handle. The callback keeps the address of this object, so it has to
  // stay in place; the mutex member already rules out copies and moves.
  explicit Context(velt_graph_context_t handle) : handle_(handle) {
    VELTGraphContextSetMessageLogCallback(handle_, store_message, this);
  }
  ~Context() { VELTGraphContextDestroy_v2(handle_); }
  operator velt_graph_context_t() const { return handle_; }

  int run(std::vector<velt_graph_argument_t> arguments, std::span<std::byte> workspace = {}) {
    return VELTGraphContextExecute_v2(handle_, nullptr, arguments.size(), arguments.data(), workspace.size(),
                                      workspace.data());
  }
  std::string last_message;

 private:
  static void store_message(uint32_t, const char* message, const char* location, void* self) {
    if (!self) return;
    auto& context = *static_cast<Context*>(self);
    // Calls that are rejected because the context is busy log messages from other threads.
    const std::lock_guard lock(context.message_mutex_);
    // Replaces the message before it: "a" at location "b" is stored as "a @b".
    context.last_message = std::string(message) + (location ? std::string(" @") + location : "");
  }
  std::mutex message_mutex_;
  velt_graph_context_t handle_;
};

// Three floats give a length of 12 bytes. The argument points into the vector, which must outlive
// it and keep its storage.
template <class T> velt_graph_argument_t bytes_of(std::vector<T>& values) {
  return {values.data(), values.size() * sizeof(T)};
}

// The data size follows from the number of values, not from the product of the sizes.
inline VELTTensor tensor(std::vector<float>& values, std::vector<int64_t> sizes) {
  VELTTensor result = {};
  result.data_type = VELTDataTypeFloat32;
  result.rank = static_cast<uint8_t>(sizes.size());
  std::ranges::copy(sizes, result.size);
  result.data = values.data();
  result.data_size_in_bytes = values.size() * sizeof(float);
  return result;
}

}  // namespace velt::test
