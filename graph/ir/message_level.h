// Levels of messages; a mask of them decides what reaches a callback.
#pragma once

#include <cstdint>

namespace velt {

enum MessageLevel : uint32_t { information = 1, unsupported = 2, warning = 4, error = 8 };

}  // namespace velt
