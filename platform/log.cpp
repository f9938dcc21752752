#include "platform/log.h"

#include "platform/silence.h"

#include <cstdio>

namespace velt::platform {
namespace {

// Sinks are installed by programs that test or trace the library, before they use it.
log_sink current_log_sink = nullptr;
void* log_context = nullptr;
log_level least_level = log_level::info;

constinit thread_local bool is_silent = false;

}  // namespace

const log_handle& default_log() {
  static constexpr log_handle handle{"default"};
  return handle;
}

const log_handle& get_layer_log() {
  static constexpr log_handle handle{"layer"};
  return handle;
}

void set_log_sink(log_sink sink, void* context, log_level least) {
  current_log_sink = sink;
  log_context = context;
  least_level = sink ? least : log_level::info;
}

void log(const log_handle& handle, log_level level, const char* text) {
  if (level < least_level) return;
  if (current_log_sink) return current_log_sink(log_context, handle, level, text);
  if (is_silent) return;
  const char* end = text;
  while (*end) ++end;
  std::fprintf(stderr, end > text && end[-1] == '\n' ? "velt: %s" : "velt: %s\n", text);
}

silence::silence(bool is_wanted) : before_(is_silent) { is_silent |= is_wanted; }
silence::~silence() { is_silent = before_; }

}  // namespace velt::platform
