#include "qef/storage.h"

#include "platform/large_pages.h"
#include "platform/mapping.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

namespace QEF {

using velt::platform::large_page, velt::platform::map_memory, velt::platform::unmap_memory;
// Smaller blocks are allocated on the heap, which reuses freed memory. Small programs need no other blocks.
constexpr size_t max_heap_block = size_t{1} << 17;

// The size of blocks is doubled up to the size of a huge page.
std::byte* Arena::begin_block(size_t size, size_t alignment) {
  const size_t default_size = blocks_.empty() ? 1024 : std::min(2 * blocks_.back().size, large_page);
  const size_t required_size = std::max(default_size, size + alignment);
  blocks_.push_back({nullptr, required_size < large_page ? required_size
                                                         : (required_size + large_page - 1) / large_page * large_page});
  Block& block = blocks_.back();
  block.start = static_cast<std::byte*>(
      block.size <= max_heap_block ? ::operator new(block.size) : map_memory(block.size, block.size >= large_page));
  if (!block.start) throw std::bad_alloc();
  end_ = block.start + block.size;
  return block.start + (-reinterpret_cast<uintptr_t>(block.start) & (alignment - 1));
}

Arena::~Arena() {
  for (const Block& block : blocks_) {
    if (!block.start) continue;
    if (block.size <= max_heap_block) ::operator delete(block.start);
    else unmap_memory(block.start, block.size);
  }
}

Storage::~Storage() {
  for (const auto& [name, file] : files_) velt::platform::unmap(file.bytes);
}

Storage::File* Storage::map_file(const std::string& folder, std::string_view name, std::string& error) {
  if (const auto mapped = files_.find(name); mapped != files_.end()) return &mapped->second;

  const std::string file_name(name), path = folder + file_name;
  const auto refuse = [&](const char* reason) -> File* {
    error = file_name + ": " + reason;
    return nullptr;
  };
  if (name.empty() || name == "." || name == ".." || name.find('/') != name.npos || name.find('\0') != name.npos)
    return refuse("only the name of a file beside the program is allowed");

  // Programs are untrusted: don't follow links, and don't wait for a pipe.
  const int descriptor = open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
  if (descriptor < 0) return refuse(errno == ELOOP ? "links are not followed" : std::strerror(errno));
  std::span<const std::byte> bytes;
  const int error_code = velt::platform::map_read_only(descriptor, bytes);
  close(descriptor);
  if (error_code != 0) return refuse(error_code == ENODEV ? "this is no regular file" : std::strerror(error_code));
  return &files_.emplace(file_name, File{path, bytes, {}}).first->second;
}

bool Storage::File::contains_only_booleans(size_t begin, size_t end) {
  auto checked = checked_ranges.upper_bound(begin);
  size_t position = begin;
  if (checked != checked_ranges.begin() && std::prev(checked)->second >= begin) begin = (--checked)->first;
  while (position < end) {
    if (checked != checked_ranges.end() && checked->first <= position) {
      position = std::max(position, checked->second);
      checked = checked_ranges.erase(checked);
      continue;
    }
    const size_t unchecked_end = checked == checked_ranges.end() ? end : std::min(end, checked->first);
    std::byte other_bits{};
    for (; position < unchecked_end; ++position) other_bits |= bytes[position] & std::byte{0xfe};
    if (other_bits != std::byte{}) return false;
  }
  if (begin < position) checked_ranges[begin] = position;
  return true;
}

}  // namespace QEF
