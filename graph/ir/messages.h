// Messages about the compilation or execution of a graph, and the callback that receives them.
#pragma once

#include <velt/graph.h>

#include <cstdint>

namespace velt {

// The severity of a message. Levels are bits, so that a mask can select several.
enum MessageLevel : uint32_t { information = 1, unsupported = 2, warning = 4, error = 8 };

struct MessageReceiver {
  uint32_t message_mask = unsupported | warning | error;
  VELTGraphMessageCallback message_callback;
  void* message_user_data = nullptr;

  // Passes a message to the callback if the mask contains its level.
  void report(uint32_t level, const char* message, const char* location = nullptr) const {
    if ((level & message_mask) && message_callback) message_callback(level, message, location, message_user_data);
  }
};

}  // namespace velt
