#include "platform/log.h"

#include <cstdio>

namespace velt::platform {
namespace {

// Sinks are installed by programs that test or trace the library, before they use it.
log_sink current_log_sink = nullptr;
void* log_context = nullptr;
log_level least_level = log_level::info;
mark_sink current_mark_sink = nullptr;
void* mark_context = nullptr;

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
  const char* end = text;
  while (*end) ++end;
  std::fprintf(stderr, end > text && end[-1] == '\n' ? "velt: %s" : "velt: %s\n", text);
}

void set_mark_sink(mark_sink sink, void* context) { current_mark_sink = sink; mark_context = context; }

bool marks_enabled(const log_handle&) { return current_mark_sink != nullptr; }

uint64_t mark_id(const log_handle&, const void* pointer) { return reinterpret_cast<uintptr_t>(pointer); }

void mark(const log_handle& handle, mark_kind kind, uint64_t id, const char* name, const char* text) {
  if (!current_mark_sink || id == 0 || id == ~uint64_t{0}) return;
  current_mark_sink(mark_context, handle, kind, id, name, text);
}

}  // namespace velt::platform
