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

// For a context that somebody else holds.
void report_busy(const GraphInternal& context) {
  const auto [mask, callback, user_data] = [&] {
    const platform::process_lock lock;
    const ContextSettings& settings = context.settings;
    return std::tuple(settings.message_mask, settings.message_callback, settings.message_user_data);
  }();
  // A callback that asks its own context is turned away as well: that is not told to it again.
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

// What has been taken is given back also when there is no memory for more.
ContextLease::ContextLease(GraphInternal& context, Reach reach) : ContextLease() {
  if (!take(context)) {
    report_busy(context);
    return;
  }
  if (reach == Reach::context) return;
  for (size_t i = 0; i < held_.size(); ++i)
    for (GraphInternal* linked : held_[i]->function_contexts)
      if (std::ranges::find(held_, linked) == held_.end() && !take(*linked)) {
        log_graph_message(context, error, busy_message);
        release();
        return;
      }
}

ContextLease::~ContextLease() {
  if (std::uncaught_exceptions() > exceptions_)
    for (GraphInternal* context : held_)
      for (const IR::SerializedFunction& function : context->functions) forget_workspace_plan(*context, function);
  release();
}

bool ContextLease::take(GraphInternal& context) {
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
