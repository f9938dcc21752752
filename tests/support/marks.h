// Trace marks for tests: a program with this header in one of its sources gets them instead of the library's probes.
#pragma once

#include "platform/log.h"

#include <functional>
#include <string_view>

namespace velt::test {

struct Mark {
  std::string_view category;
  platform::mark_kind kind;
  std::string_view name, text;
};
// Null: nobody looks.
inline std::function<void(const Mark&)> look_at_mark;
inline void look_at_marks(std::function<void(const Mark&)> look) {
  look_at_mark = std::move(look);
  platform::velt_event_semaphore = look_at_mark != nullptr;
}

}  // namespace velt::test

extern "C" {
volatile unsigned short velt_event_semaphore = 0;
}

namespace velt::platform {

const char marks_are_disabled[] = "signposts are disabled";

void mark(mark_kind kind, uint64_t, const char* name, const char* text) {
  if (test::look_at_mark) test::look_at_mark({get_layer_log().category, kind, name, text});
}

}  // namespace velt::platform
