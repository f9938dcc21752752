#include "filters/trace/traced_call.h"

#include "foundation/config.h"

#include <cstdlib>

namespace velt {
namespace {

bool are_summaries_enabled() { return std::getenv("SOLVANE_965A44538097E") != nullptr; }

text<400> summarize_call(const char* layer, const char* direction, size_t batch_size, const summary_text& summary) {
  return text<400>("%s %s BS:%zu %s", layer, direction, batch_size, summary.c_str());
}

}  // namespace

void log_filter_call(const filter_record& filter, const filter_call& call, const char* call_text) {
  if (const auto log_call = get_filter_functions(filter).log_call) return log_call(filter, call, call_text);
  report_failure("VELT Log Filter: invalid one input filter id %u", static_cast<uint32_t>(filter.type));
}

void log_call_if_verbose(const filter_record& filter, const filter_call& call, const filter_gradients& gradients,
                         call_properties properties) {
  if (get_global_config().verbose)
    log_filter_call(filter, call, describe_call(call, gradients, properties).c_str());
}

summary_text filter_summary(const filter_record& filter) {
  summary_text summary;
  if (const auto summarize = get_filter_functions(filter).append_summary) summarize(filter, summary);
  else summary.append("<No summary info id %u>", static_cast<uint32_t>(filter.type));
  return summary;
}

traced_call::traced_call(const char* interval_name, const filter_record* filter, const char* direction,
                         size_t batch_size) {
  if (!platform::is_tracing_enabled()) return;
  interval_name_ = interval_name;
  id_ = platform::trace_id(filter);
  const char* const layer = filter_type_name(filter);
  const text<400> description = are_summaries_enabled()
                                    ? summarize_call(layer, direction, batch_size, filter_summary(*filter))
                                    : text<400>("%s %s", layer, direction);
  platform::emit_trace_mark(platform::trace_mark_kind::begin, id_, interval_name, description.c_str());
}

// Traces a call of a function that computes without a layer object. The constructor emits a trace mark for the
// beginning of the call, and the destructor one for its end. If summaries are enabled, the mark names the function and
// its parameters, otherwise only the kind of layer. `argument` points to the parameters, and also identifies the call.
traced_call::traced_call(const direct_call_info& call_info, const void* argument) {
  if (!platform::is_tracing_enabled()) return;
  interval_name_ = "VELTDirectApply";
  id_ = platform::trace_id(argument);
  const char* mark_name = interval_name_;
  text<400> description;
  if (are_summaries_enabled()) {
    constexpr size_t batch_size = 1;
    mark_name = call_info.name;
    description = summarize_call(call_info.layer, call_info.direction, batch_size, call_info.summarize(argument));
  } else {
    description.append("%s %s", call_info.layer, call_info.direction);
  }
  platform::emit_trace_mark(platform::trace_mark_kind::begin, id_, mark_name, description.c_str());
}

traced_call::traced_call(const char* layer, const char* direction, const void* id) {
  if (!platform::is_tracing_enabled()) return;
  interval_name_ = "VELTDirectApply";
  id_ = platform::trace_id(id);
  platform::emit_trace_mark(platform::trace_mark_kind::begin, id_, layer, direction);
}

traced_call::~traced_call() {
  if (interval_name_) platform::emit_trace_mark(platform::trace_mark_kind::end, id_, interval_name_);
}

}  // namespace velt
