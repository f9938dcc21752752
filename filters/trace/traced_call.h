// Traces of calls of the C functions for classic layers: trace marks if a tracer is attached, and a line in the log if
// parameter dumps are on.
#pragma once

#include "filters/families.h"
#include "foundation/default_fp_environment.h"
#include "foundation/filter_text.h"

namespace velt {

// Log a call, in the format of the filter's family. `dump_call` only does so if parameter dumps are on.
void dump_call(const filter_record& filter, const filter_call& call, const filter_gradients& gradients = {},
               call_marks marks = {});
void dump_filter(const filter_record& filter, const filter_call& call, const char* call_text);

using summary_text = text<200>;
summary_text filter_summary(const filter_record& filter);

// A C function that needs no filter. Its name only appears in traces if summaries are enabled.
struct direct_function {
  const char* name;
  const char* layer;
  summary_text (*summarize)(const void* argument);
  const char* direction = "DA ";
};

// Emits trace marks at the beginning and the end of a call. Also sets the default floating-point environment during the
// call.
class traced_call {
 public:
  traced_call(const char* interval, const filter_record* filter, const char* direction, size_t batch_size);
  traced_call(const direct_function& function, const void* argument);
  traced_call(const char* layer, const char* direction, const void* id);     // for functions without a summary
  ~traced_call();
  traced_call(const traced_call&) = delete;

 private:
  const default_fp_environment arithmetic_;
  const char* end_name_ = nullptr;           // null if no tracer is attached
  uint64_t id_ = 0;
};

}  // namespace velt
