// Traces of the classic interface: marks around every call while somebody listens, and one line about it where the
// dump switch is on.
#pragma once

#include "filters/families.h"
#include "foundation/default_fp_environment.h"
#include "foundation/filter_text.h"

namespace velt {

// Writes the line of a layer's family.
void dump_call(const filter_record& filter, const filter_call& call, const filter_gradients& gradients = {},
               call_marks marks = {});
void dump_filter(const filter_record& filter, const filter_call& call, const char* about);

using summary_text = text<200>;
summary_text filter_summary(const filter_record& filter);

// Direct functions are told apart by name only where summaries are wanted.
struct direct_function {
  const char* name;
  const char* layer;
  summary_text (*summarize)(const void* argument);
  const char* direction = "DA ";
};

// Lives as long as the call: the interval that it opens is closed on every path, and its arithmetic is the usual.
class traced_call {
 public:
  traced_call(const char* interval, const filter_record* filter, const char* direction, size_t batch_size);
  traced_call(const direct_function& function, const void* argument);
  traced_call(const char* layer, const char* direction, const void* id);     // a direct function without a summary
  ~traced_call();
  traced_call(const traced_call&) = delete;

 private:
  const default_fp_environment arithmetic_;
  const char* end_name_ = nullptr;           // null: nobody listens
  uint64_t id_ = 0;
};

}  // namespace velt
