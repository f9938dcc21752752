// What a graph tells while it is compiled or runs, and who hears it.
#pragma once

#include <velt/graph.h>

#include <cstdint>

namespace velt {

// A mask of them decides what reaches a callback.
enum MessageLevel : uint32_t { information = 1, unsupported = 2, warning = 4, error = 8 };

struct MessageReceiver {
  uint32_t message_mask = unsupported | warning | error;
  VELTGraphMessageCallback message_callback;
  void* message_user_data = nullptr;

  // Sends a message to the callback when the mask has its level.
  void report(uint32_t level, const char* message, const char* location = nullptr) const {
    if ((level & message_mask) && message_callback) message_callback(level, message, location, message_user_data);
  }
};

}  // namespace velt
