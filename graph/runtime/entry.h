// What every entry point that takes a context begins with: the check of the handle and the busy byte, which
// admits one caller at a time.
#pragma once

#include "foundation/catch_exceptions.h"
#include "foundation/default_fp_environment.h"
#include "foundation/small_vector.h"
#include "graph/runtime/context.h"

#include <exception>

namespace velt {

inline constexpr int context_busy = -1006;

// The context behind a caller's handle, or null after a message under the entry point's name.
GraphInternal* check_context(velt_graph_context_t handle, const char* entry_point);

// Whoever deduces shapes, binds memory or executes also uses the contexts that replaced functions lead to.
enum class Reach { context, linked_contexts };

// Holds the busy bytes. Converts to false, after a message, when somebody else has one. Work that ends for want of
// memory leaves plans half made: the next caller's are made anew.
class ContextLease {
 public:
  ContextLease(GraphInternal& context, Reach reach);
  ~ContextLease();
  ContextLease(const ContextLease&) = delete;
  explicit operator bool() const { return !held_.empty(); }
  void keep() { held_.clear(); }       // the contexts stay busy

 private:
  ContextLease() = default;
  bool take(GraphInternal& context);
  void release();

  small_vector<GraphInternal*, 8> held_;
  int exceptions_ = std::uncaught_exceptions();
};

// Calls work(context) while nobody else can use it. Answers -1 for a bad handle and without memory, and `busy` for a
// busy context.
template <class Result = int, class Work>
Result with_context(velt_graph_context_t handle, const char* entry_point, Work&& work, Reach reach = Reach::context,
                    Result busy = Result(context_busy)) {
  GraphInternal* context = check_context(handle, entry_point);
  if (!context) return Result(-1);
  const default_fp_environment arithmetic;
  const auto lend = [&] {
    const ContextLease lease(*context, reach);
    return lease ? Result(work(*context)) : busy;
  };
  return catch_exceptions(lend, [&] { return Result(refuse(*context, "VELT: out of memory")); });
}

// The callback and mask of a context may be read by a caller that is turned away while the other one sets them.
void set_message_callback(GraphInternal& context, VELTGraphMessageCallback callback, void* user_data);
void set_message_mask(GraphInternal& context, uint32_t mask);

}  // namespace velt
