/*
 * Rejects null or undersized graph handles before anything reads their header, and extracts the
 * format version.
 */
#include "graph/ir/handle.h"

#include "foundation/message.h"
#include "graph/ir/format.h"

#include <cstring>

namespace velt {

bool check_graph_handle(velt_graph_t graph, const char* entry_point) {
  if (!graph.data) return report_failure<false>("%s: received NULL graph.", entry_point);
  if (graph.size < sizeof(IR::SerializedHeader)) return report_failure<false>("%s: graph size too small.", entry_point);
  return true;
}

uint32_t get_format_version(velt_graph_t graph, const char* entry_point) {
  if (!check_graph_handle(graph, entry_point)) return 0;
  uint32_t magic_and_version[2];
  // The handle check doesn't cover alignment, so copy the words instead of casting the pointer.
  std::memcpy(magic_and_version, graph.data, sizeof magic_and_version);
  // An incomplete graph, whose magic number is inverted, also gives 0, but without a message.
  return magic_and_version[0] == IR::magic ? magic_and_version[1] : 0;
}

}  // namespace velt
