// The memory or file that a serialized graph, or separate weights, are written into.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

namespace velt {
class GraphOptionsInternal;
}

namespace velt::IR {

// Until `seal`, a file output is a temporary file beside its target; destroying the object removes it.
class output_image {
 public:
  virtual ~output_image() = default;
  virtual std::byte* data() = 0;
  virtual uint64_t size() const = 0;
  virtual bool trim(uint64_t size) = 0;      // false after a message
  virtual bool seal() = 0;                   // sync and rename; false after a message, and the old file stays
  virtual bool is_file() const = 0;
  virtual std::byte* release() = 0;          // the bytes are the caller's from here on
};

std::unique_ptr<output_image> make_graph_output(const GraphOptionsInternal& options, uint64_t size);
std::unique_ptr<output_image> make_weights_output(const GraphOptionsInternal& options, uint64_t size);

}  // namespace velt::IR
