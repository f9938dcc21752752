// Read-only mappings of files.
#pragma once

#include <cstddef>
#include <span>

namespace velt::platform {

// Maps a whole open file. Returns 0, or the system's error number. The mapping stays valid after the descriptor is
// closed. An empty file gives an empty mapping. Only regular files are accepted.
int map_read_only(int descriptor, std::span<const std::byte>& bytes);
void unmap(std::span<const std::byte> bytes);

// Whether this process has such a mapping of the file. Truncating the file would remove the mapped bytes.
bool is_mapped(int descriptor);

}  // namespace velt::platform
