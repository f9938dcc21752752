// Maps files into memory for reading, and keeps a list of the mapped files.
#pragma once

#include <cstddef>
#include <span>

namespace velt::platform {

// Maps an open file into memory, for reading. Returns 0 on success, and errno after a failure. The mapping stays valid
// after the descriptor is closed. An empty file gives an empty span. Only regular files are accepted.
int map_read_only(int descriptor, std::span<const std::byte>& bytes);
void unmap_read_only(std::span<const std::byte> bytes);

// Whether this process has mapped the file with `map_read_only`. Such a file must not be truncated, because later reads
// of the mapping would crash.
bool is_file_mapped(int descriptor);

}  // namespace velt::platform
