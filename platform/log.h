// Messages, which go to standard error unless a sink is installed, and trace marks, which performance tools show.
#pragma once

#include <cstdint>

namespace velt::platform {

enum class log_level : uint8_t { debug, info, error };

// One handle per category; it lives for the whole process.
struct log_handle { const char* category; };
const log_handle& default_log();
const log_handle& get_layer_log();       // trace marks of what runs

using log_sink = void (*)(void* context, const log_handle&, log_level, const char* text);
// Sets the function that receives messages; null restores standard error. Messages below the level `min_level` are
// dropped. Without a sink, that level is `info`.
void set_log_sink(log_sink sink, void* context, log_level min_level = log_level::info);
void log(const log_handle&, log_level, const char* text);
inline void log(const char* text) { log(default_log(), log_level::info, text); }

// Trace marks: intervals and events with a name and a text. Each kind is a static probe of the library, "velt:begin",
// "velt:end" or "velt:event", with the category, the id, the name and the text as arguments. A tool that looks at one
// raises the semaphore; while nobody does, a mark costs one load. An id of 0 or all ones is invalid, and a mark with
// such an id is skipped.
enum class mark_kind : uint8_t { begin, end, event };
extern "C" volatile unsigned short velt_event_semaphore;
inline bool marks_enabled() { return velt_event_semaphore != 0; }
inline uint64_t mark_id(const void* pointer) { return reinterpret_cast<uintptr_t>(pointer); }
void mark(mark_kind, uint64_t id, const char* name, const char* text = "");
extern const char marks_are_disabled[];  // a message for callers that want marks while no tool records them

// A trace interval that lasts until the end of the scope.
class marked_interval {
 public:
  marked_interval(uint64_t id, const char* name, const char* text = "") : id_(id), name_(name), text_(text) {
    mark(mark_kind::begin, id_, name_, text_);
  }
  ~marked_interval() { mark(mark_kind::end, id_, name_, text_); }
  marked_interval(const marked_interval&) = delete;

 private:
  const uint64_t id_;
  const char *const name_, *const text_;
};

}  // namespace velt::platform
