/*
 * Creates the default compile options and provides their initial message callback, which writes to
 * the platform log.
 */
#include "graph/ir/options.h"

#include "foundation/message.h"

namespace velt {

GraphOptions::~GraphOptions() = default;

std::unique_ptr<GraphOptions> GraphOptions::DefaultOptions() { return std::make_unique<GraphOptionsInternal>(); }

void default_compile_message_callback(uint32_t level, const char* message, const char* location, void*) {
  const bool is_failure = level == unsupported || level == error;
  // Levels are compared as whole values, not as a mask, so combined bits such as 3 log nothing.
  if (!is_failure && level != information && level != warning) return;
  const text<4096> line("VELT Graph Compile: %s %s", message, location ? location : "at unspecified QEF location.");
  // Warnings get the info level, too.
  platform::log(platform::default_log(), is_failure ? platform::log_level::error : platform::log_level::info,
                line.c_str());
}

}  // namespace velt
