// Emits trace marks through static probes (SDT), which perf, bpftrace, SystemTap and gdb can record.
#include "platform/log.h"

#define _SDT_HAS_SEMAPHORES 1
#include <sys/sdt.h>

// The three probes share one semaphore, so a tool that records one of them enables all three.
extern "C" {
[[gnu::section(".probes")]] volatile unsigned short velt_event_semaphore = 0;
[[gnu::alias("velt_event_semaphore")]] extern volatile unsigned short velt_begin_semaphore, velt_end_semaphore;
}

namespace velt::platform {

const char marks_are_disabled[] =
    "Asked to run with signposts, but signposts are disabled for VELT. VELT signposts can be enabled by running the "
    "following commands: perf buildid-cache --add LIBRARY; perf probe 'sdt_velt:*'; perf record -e 'sdt_velt:*' "
    "PROGRAM";

void emit_trace_mark(trace_mark_kind kind, uint64_t id, const char* name, const char* text) {
  if (!is_tracing_enabled() || id == 0 || id == ~uint64_t{0}) return;
  const char* const category = get_layer_log().category;
  switch (kind) {
    case trace_mark_kind::begin: STAP_PROBE4(velt, begin, category, id, name, text); break;
    case trace_mark_kind::end: STAP_PROBE4(velt, end, category, id, name, text); break;
    case trace_mark_kind::event: STAP_PROBE4(velt, event, category, id, name, text); break;
  }
}

}  // namespace velt::platform
