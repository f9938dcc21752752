// Traces calls of the C functions for classic layers. There are two kinds of traces: trace marks for performance tools,
// and log lines with the parameters of each call.
#pragma once

#include "filters/families.h"
#include "foundation/default_fp_environment.h"
#include "foundation/filter_text.h"

namespace velt {

// `log_filter_call` logs a call of a layer and its parameters. `log_call_if_verbose` does the same, but only if
// `global_config::verbose` is set.
void log_call_if_verbose(const filter_record& filter, const filter_call& call, const filter_gradients& gradients = {},
                         call_properties properties = {});
void log_filter_call(const filter_record& filter, const filter_call& call, const char* call_text);

using summary_text = text<200>;
summary_text filter_summary(const filter_record& filter);

// Describes a C function that computes without a layer object, for trace marks. `name` and `summarize` are only used if
// trace marks contain a summary of the parameters. `summarize` must cast `argument` to the type that the C function
// passes to `traced_call`.
struct direct_call_info {
  const char* name;
  const char* layer;
  summary_text (*summarize)(const void* argument);
  const char* direction = "DA ";
};

// Emits trace marks at the beginning and the end of a call, and sets the default floating-point environment during the
// call. C functions that compute without a `traced_call` need a `default_fp_environment`.
class traced_call {
 public:
  traced_call(const char* interval_name, const filter_record* filter, const char* direction, size_t batch_size);
  traced_call(const direct_call_info& call_info, const void* argument);
  // Traces a call of a function that has no summary of its parameters. `id` identifies the call in traces.
  traced_call(const char* layer, const char* direction, const void* id);
  ~traced_call();
  traced_call(const traced_call&) = delete;

 private:
  const default_fp_environment arithmetic_;
  const char* interval_name_ = nullptr;      // name in trace marks; null if no performance tool records them
  uint64_t id_ = 0;
};

}  // namespace velt
