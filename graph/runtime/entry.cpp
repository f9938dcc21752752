#include "graph/runtime/entry.h"

#include "foundation/message.h"
#include "graph/runtime/workspace.h"
#include "platform/process_lock.h"

#include <algorithm>
#include <atomic>
#include <tuple>
#include <utility>

namespace velt {
namespace {

constexpr char busy_message[] = "invalid concurrent access to velt_graph_context_t";

// Reports that another caller uses the context.
void report_busy(const GraphInternal& context) {
  const auto [mask, callback, user_data] = [&] {
    const platform::process_lock lock;
    const ContextSettings& settings = context.settings;
    return std::tuple(settings.message_mask, settings.message_callback, settings.message_user_data);
  }();
  // The callback may call functions of the same context, which fail for the same reason. That isn't reported again.
  thread_local bool telling = false;
  if (!(mask & error) || !callback || std::exchange(telling, true)) return;
  callback(error, busy_message, nullptr, user_data);
  telling = false;
}

}  // namespace

GraphInternal* check_context(velt_graph_context_t handle, const char* entry_point) {
  if (!handle.data) return refuse<nullptr>("VELT Graph: %s : received NULL graph context.", entry_point);
  if (handle.size < sizeof(GraphInternal))
    return refuse<nullptr>("VELT Graph: %s : graph context size too small.", entry_point);
  return static_cast<GraphInternal*>(handle.data);
}

// If an allocation fails, the destructor unlocks the contexts that were locked before: the object is already
// constructed by the delegated constructor.
ContextLease::ContextLease(GraphInternal& context, LeaseScope scope) : ContextLease() {
  if (!try_acquire(context)) {
    report_busy(context);
    return;
  }
  if (scope == LeaseScope::context) return;
  for (size_t i = 0; i < held_.size(); ++i)
    for (GraphInternal* linked : held_[i]->function_contexts)
      if (std::ranges::find(held_, linked) == held_.end() && !try_acquire(*linked)) {
        log_graph_message(context, error, busy_message);
        release();
        return;
      }
}

ContextLease::~ContextLease() {
  if (std::uncaught_exceptions() > initial_exceptions_)
    for (GraphInternal* context : held_)
      for (const IR::SerializedFunction& function : context->functions) discard_workspace_plan(*context, function);
  release();
}

bool ContextLease::try_acquire(GraphInternal& context) {
  held_.push_back(&context);
  if (!std::atomic_ref(context.busy).exchange(1, std::memory_order_acquire)) return true;
  held_.pop_back();
  return false;
}

void ContextLease::release() {
  for (GraphInternal* context : held_) std::atomic_ref(context->busy).store(0, std::memory_order_release);
  held_.clear();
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
