#include "qef/storage.h"

#include "platform/large_pages.h"
#include "platform/mapping.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

namespace QEF {

using velt::platform::large_page_size, velt::platform::map_memory, velt::platform::unmap_memory;
// Blocks up to this size are allocated on the heap, which reuses freed memory. Small programs have no larger blocks.
constexpr size_t max_heap_block = size_t{1} << 17;

// Allocates a new block of memory for the arena, and returns its first aligned address. Each block is twice as large as
// the previous one, up to the size of a large page.
std::byte* Arena::start_new_block(size_t size, size_t alignment) {
  const size_t default_size = blocks_.empty() ? 1024 : std::min(2 * blocks_.back().size, large_page_size);
  const size_t required_size = std::max(default_size, size + alignment);
  blocks_.push_back({nullptr, required_size < large_page_size
                                  ? required_size
                                  : (required_size + large_page_size - 1) / large_page_size * large_page_size});
  Block& block = blocks_.back();
  block.start =
      static_cast<std::byte*>(block.size <= max_heap_block ? ::operator new(block.size)
                                                           : map_memory(block.size, block.size >= large_page_size));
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
  for (const auto& [name, file] : files_) velt::platform::unmap_read_only(file.bytes);
}

Storage::File* Storage::map_file(const std::string& folder, std::string_view name, std::string& error) {
  if (const auto mapped = files_.find(name); mapped != files_.end()) return &mapped->second;

  const std::string file_name(name), path = folder + file_name;
  const auto set_error = [&](const char* reason) -> File* {
    error = file_name + ": " + reason;
    return nullptr;
  };
  if (name.empty() || name == "." || name == ".." || name.find('/') != name.npos || name.find('\0') != name.npos)
    return set_error("only the name of a file beside the program is allowed");

  // Programs are untrusted, so their data files must not be symbolic links, and opening a pipe must not block.
  const int descriptor = open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
  if (descriptor < 0) return set_error(errno == ELOOP ? "links are not followed" : std::strerror(errno));
  std::span<const std::byte> bytes;
  const int error_code = velt::platform::map_read_only(descriptor, bytes);
  close(descriptor);
  if (error_code != 0) return set_error(error_code == ENODEV ? "this is no regular file" : std::strerror(error_code));
  return &files_.emplace(file_name, File{path, bytes, {}}).first->second;
}

bool Storage::File::contains_only_booleans(size_t begin, size_t end) {
  auto next_checked_range = checked_ranges.upper_bound(begin);
  size_t position = begin;
  if (next_checked_range != checked_ranges.begin() && std::prev(next_checked_range)->second >= begin)
    begin = (--next_checked_range)->first;
  while (position < end) {
    if (next_checked_range != checked_ranges.end() && next_checked_range->first <= position) {
      position = std::max(position, next_checked_range->second);
      next_checked_range = checked_ranges.erase(next_checked_range);
      continue;
    }
    const size_t unchecked_end =
        next_checked_range == checked_ranges.end() ? end : std::min(end, next_checked_range->first);
    std::byte invalid_bits{};
    for (; position < unchecked_end; ++position) invalid_bits |= bytes[position] & std::byte{0xfe};
    if (invalid_bits != std::byte{}) return false;
  }
  if (begin < position) checked_ranges[begin] = position;
  return true;
}

}  // namespace QEF
