// Checks and locking for all functions of the C interface that take a context. Only one caller can use a context at a
// time: its `busy` byte is the lock.
#pragma once

#include "foundation/default_fp_environment.h"
#include "foundation/report_exception.h"
#include "foundation/small_vector.h"
#include "graph/runtime/context.h"

#include <exception>
#include <type_traits>

namespace velt {

inline constexpr int context_busy = -1006;

// Returns the context of a handle. If the handle is invalid, logs an error with the name of the entry point, and
// returns null.
GraphInternal* get_valid_context(velt_graph_context_t handle, const char* entry_point);

// Which contexts to lock. Functions of a context can be replaced by functions of other contexts, the linked contexts.
// These are also needed to deduce shapes, to bind memory and to execute functions.
enum class LockScope { context, linked_contexts };

// Locks contexts until the end of the scope. Converts to false if one of them is in use, after an error was logged. If
// an exception leaves the scope, workspace plans may be incomplete, so they are discarded.
class ContextLock {
 public:
  ContextLock(GraphInternal& context, LockScope scope);
  ~ContextLock();
  ContextLock(const ContextLock&) = delete;
  explicit operator bool() const { return !locked_contexts_.empty(); }
  void keep_locked() { locked_contexts_.clear(); }   // keeps the contexts locked after the end of the scope

 private:
  ContextLock() = default;
  bool try_lock(GraphInternal& context);
  void unlock_all();

  small_vector<GraphInternal*, 8> locked_contexts_;
  int initial_exceptions_ = std::uncaught_exceptions();
};

// Reports an exception to the message callback of a context, and returns -1.
[[gnu::cold]] int report_exception(const GraphInternal& context, const std::exception& exception);

// Locks a context and returns use_context(context). Returns -1 if the handle is invalid or an exception was thrown. If
// the context is in use, returns `context_busy`, or -1 if the result isn't an `int`.
template <class Result = int, class Work>
Result with_locked_context(velt_graph_context_t handle, const char* entry_point, Work&& use_context,
                           LockScope scope = LockScope::context) {
  GraphInternal* context = get_valid_context(handle, entry_point);
  if (!context) return Result(-1);
  try {
    const default_fp_environment fp_environment;
    const ContextLock lock(*context, scope);
    if (!lock) return Result(std::is_same_v<Result, int> ? context_busy : -1);
    return Result(use_context(*context));
  } catch (const std::exception& exception) { return Result(report_exception(*context, exception)); }
}

// Set the callback and the mask for messages. These functions take a lock, since another thread may read the settings
// to report that the context is in use.
void set_message_callback(GraphInternal& context, VELTGraphMessageCallback callback, void* user_data);
void set_message_mask(GraphInternal& context, uint32_t mask);

}  // namespace velt
