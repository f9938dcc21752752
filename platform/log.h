// Logs messages, and emits trace marks for performance tools. Messages go to standard error, unless a program has
// installed a sink.
#pragma once

#include <cstdint>

namespace velt::platform {

enum class log_level : uint8_t { debug, info, error };

// A category of messages. Its address identifies the category, and stays valid until the process ends.
struct log_handle { const char* category; };
const log_handle& default_log();
const log_handle& get_layer_log();       // category of all trace marks

using log_sink = void (*)(void* context, const log_handle&, log_level, const char* text);
// Sets the function that receives messages with the level `min_level` or higher. If `sink` is null, messages from the
// level `info` on go to standard error.
void set_log_sink(log_sink sink, void* context, log_level min_level = log_level::info);
void log(const log_handle&, log_level, const char* text);
inline void log(const char* text) { log(default_log(), log_level::info, text); }

// Trace marks show intervals and events, with a name and a description, in performance tools such as perf. They are
// emitted by three static probes: "velt:begin", "velt:end" and "velt:event". The arguments of a probe are the category,
// the id, the name and the text. While no tool is attached, a mark only costs a load of the semaphore, which tools
// increment. Marks with the id 0 or ~0 are ignored.
enum class trace_mark_kind : uint8_t { begin, end, event };
extern "C" volatile unsigned short velt_event_semaphore;
inline bool is_tracing_enabled() { return velt_event_semaphore != 0; }
inline uint64_t trace_id(const void* pointer) { return reinterpret_cast<uintptr_t>(pointer); }
void emit_trace_mark(trace_mark_kind, uint64_t id, const char* name, const char* text = "");
extern const char marks_are_disabled[];  // message for callers that request trace marks while no tool is attached

// A trace interval that lasts until the end of the scope.
class marked_interval {
 public:
  marked_interval(uint64_t id, const char* name, const char* text = "") : id_(id), name_(name), text_(text) {
    emit_trace_mark(trace_mark_kind::begin, id_, name_, text_);
  }
  ~marked_interval() { emit_trace_mark(trace_mark_kind::end, id_, name_, text_); }
  marked_interval(const marked_interval&) = delete;

 private:
  const uint64_t id_;
  const char *const name_, *const text_;
};

}  // namespace velt::platform
