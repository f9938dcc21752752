/*
 * Passes messages that reach the minimum level to the installed sink or, without one, to standard
 * error, unless a `silence` object has muted the calling thread.
 */
#include "platform/log.h"

#include "platform/silence.h"

#include <cstdio>
#include <string_view>

namespace velt::platform {
namespace {

// These variables aren't synchronized, so `set_log_sink` must be called before other functions of the library.
log_sink installed_log_sink = nullptr;
void* log_context = nullptr;
log_level current_min_level = log_level::info;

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

void set_log_sink(log_sink sink, void* context, log_level min_level) {
  installed_log_sink = sink;
  log_context = context;
  // Without a sink, `min_level` is ignored.
  current_min_level = sink ? min_level : log_level::info;
}

void log(const log_handle& handle, log_level level, const char* text) {
  if (level < current_min_level) return;
  if (installed_log_sink) return installed_log_sink(log_context, handle, level, text);
  // Tested after the sink, so an installed sink still receives messages from silent threads.
  if (is_silent) return;
  const bool has_line_end = std::string_view(text).ends_with('\n');
  std::fprintf(stderr, has_line_end ? "velt: %s" : "velt: %s\n", text);
}

// Scopes nest: a disabled one inside a silent one stays silent. Each destructor restores the state
// it found, so destroy them in reverse order on the same thread.
silence::silence(bool is_enabled) : was_silent_(is_silent) { is_silent |= is_enabled; }
silence::~silence() { is_silent = was_silent_; }

}  // namespace velt::platform
