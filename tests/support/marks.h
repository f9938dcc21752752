// Replaces the library's trace marks. Include this header in one source file of a test program.
#pragma once

#include "platform/log.h"

#include <functional>
#include <string_view>

namespace velt::test {

struct Mark {
  std::string_view category;
  platform::trace_mark_kind kind;
  std::string_view name, text;
};
// null disables marks
inline std::function<void(const Mark&)> mark_listener;
inline void set_mark_listener(std::function<void(const Mark&)> listener) {
  mark_listener = std::move(listener);
  platform::velt_event_semaphore = mark_listener != nullptr;
}

}  // namespace velt::test

extern "C" {
volatile unsigned short velt_event_semaphore = 0;
}

namespace velt::platform {

const char marks_are_disabled[] = "signposts are disabled";

void emit_trace_mark(trace_mark_kind kind, uint64_t, const char* name, const char* text) {
  if (test::mark_listener) test::mark_listener({get_layer_log().category, kind, name, text});
}

}  // namespace velt::platform
