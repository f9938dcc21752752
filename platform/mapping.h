// Files in memory, read-only.
#pragma once

#include <cstddef>
#include <span>

namespace velt::platform {

// The whole of an open file; 0, or the system's error number. The mapping outlives the descriptor. An empty file gives
// an empty mapping, and what is no regular file is refused.
int map_read_only(int descriptor, std::span<const std::byte>& bytes);
void unmap(std::span<const std::byte> bytes);

// Whether somebody in this process reads the file from such a mapping: emptying it would take the bytes away.
bool is_mapped(int descriptor);

}  // namespace velt::platform
