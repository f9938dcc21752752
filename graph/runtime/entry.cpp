#include "graph/runtime/entry.h"

#include "foundation/message.h"
#include "graph/runtime/workspace.h"
#include "platform/process_lock.h"

#include <algorithm>
#include <atomic>
#include <tuple>

namespace velt {
namespace {

constexpr char context_in_use_message[] = "invalid concurrent access to velt_graph_context_t";

// Reports to the message callback that another caller is using the context.
void report_context_in_use(const GraphInternal& context) {
  const auto read_message_settings = [&] {
    const platform::process_lock lock;
    const ContextSettings& settings = context.settings;
    return std::tuple(settings.message_mask, settings.message_callback, settings.message_user_data);
  };
  const auto [mask, callback, user_data] = read_message_settings();
  if (!(mask & error) || !callback) return;
  // The message callback may call functions of the same context. These calls fail, too, because the context is in use.
  // Don't report these failures, or the callback would be called recursively without end.
  thread_local bool is_reporting = false;
  if (is_reporting) return;
  is_reporting = true;
  callback(error, context_in_use_message, nullptr, user_data);
  is_reporting = false;
}

}  // namespace

GraphInternal* get_valid_context(velt_graph_context_t handle, const char* entry_point) {
  if (!handle.data) return report_failure<nullptr>("VELT Graph: %s : received NULL graph context.", entry_point);
  if (handle.size < sizeof(GraphInternal))
    return report_failure<nullptr>("VELT Graph: %s : graph context size too small.", entry_point);
  return static_cast<GraphInternal*>(handle.data);
}

// Locks a context, so that no other caller can use it, and the contexts that are linked to it: functions of a context
// can be replaced by functions of others. If one of them is in use, logs an error and unlocks all of them.
//
// Delegates to the default constructor, so that the object counts as constructed. Then the destructor runs even if an
// allocation fails in this constructor, and unlocks the contexts that were locked so far.
[[gnu::hot]] ContextLock::ContextLock(GraphInternal& context, LockScope scope) : ContextLock() {
  if (!try_lock(context)) {
    report_context_in_use(context);
    return;
  }
  if (scope == LockScope::context) return;
  // `try_lock` appends the linked contexts to this list, so the loop also finds the contexts that are linked to them.
  for (size_t i = 0; i < locked_contexts_.size(); ++i) {
    if (!locked_contexts_[i]->state->has_replaced_functions) continue;
    for (GraphInternal* linked_context : locked_contexts_[i]->function_contexts) {
      const bool is_locked = std::ranges::find(locked_contexts_, linked_context) != locked_contexts_.end();
      if (is_locked || try_lock(*linked_context)) continue;
      log_graph_message(context, error, context_in_use_message);
      unlock_all();
      return;
    }
  }
}

[[gnu::hot]] ContextLock::~ContextLock() {
  if (std::uncaught_exceptions() > initial_exceptions_)
    for (GraphInternal* context : locked_contexts_)
      for (const IR::SerializedFunction& function : context->functions) discard_workspace_plan(*context, function);
  unlock_all();
}

[[gnu::hot]] bool ContextLock::try_lock(GraphInternal& context) {
  // Append the context first, because this can throw an exception.
  locked_contexts_.push_back(&context);
  const bool was_locked = std::atomic_ref(context.busy).exchange(1, std::memory_order_acquire);
  if (was_locked) locked_contexts_.pop_back();
  return !was_locked;
}

void ContextLock::unlock_all() {
  for (GraphInternal* context : locked_contexts_) std::atomic_ref(context->busy).store(0, std::memory_order_release);
  locked_contexts_.clear();
}

int report_exception(const GraphInternal& context, const std::exception& exception) {
  return report_error(context, "VELT: %s", describe_exception(exception));
}

void set_message_callback(GraphInternal& context, VELTGraphMessageCallback callback, void* user_data) {
  const platform::process_lock lock;
  ContextSettings& settings = context.settings;
  settings.message_callback = callback;
  if (user_data) settings.message_user_data = user_data;
}

void set_message_mask(GraphInternal& context, uint32_t mask) {
  const platform::process_lock lock;
  context.settings.message_mask = mask;
}

}  // namespace velt
