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

// Allocates a new block of memory for the arena, which places objects one after another, and returns its first address
// with the requested alignment. Each block is twice as large as the previous one, up to the size of a large page. An
// object that needs more gets a block of its own size.
std::byte* Arena::start_new_block(size_t size, size_t alignment) {
  constexpr size_t first_block_size = 1024;
  size_t block_size = blocks_.empty() ? first_block_size : std::min(2 * blocks_.back().size, large_page_size);
  block_size = std::max(block_size, size + alignment);
  const bool uses_large_pages = block_size >= large_page_size;
  if (uses_large_pages) block_size = velt::align_up(block_size, large_page_size);

  // Add the block before its memory is allocated, so that no memory leaks if the vector can't grow.
  Block& block = blocks_.emplace_back(Block{.start = nullptr, .size = block_size});
  void* memory = block_size <= max_heap_block ? ::operator new(block_size) : map_memory(block_size, uses_large_pages);
  if (!memory) throw std::bad_alloc();
  block.start = static_cast<std::byte*>(memory);
  end_ = block.start + block_size;
  return align_address(block.start, alignment);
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

// Maps a data file into memory, or returns it from `files_` if it was mapped before. `name` must be a file in `folder`,
// the directory of the program, without a path. On failure, sets `error` and returns null.
Storage::File* Storage::map_file(const std::string& folder, std::string_view name, std::string& error) {
  if (const auto mapped = files_.find(name); mapped != files_.end()) return &mapped->second;

  const std::string file_name(name);
  const std::string path = folder + file_name;
  const auto set_error = [&](const char* reason) -> File* {
    error = file_name + ": " + reason;
    return nullptr;
  };
  constexpr std::string_view excluded_characters("/\0", 2);
  const bool is_file_name = !name.empty() && name != "." && name != ".." &&
                            name.find_first_of(excluded_characters) == name.npos;
  if (!is_file_name) return set_error("only the name of a file without its path is allowed");

  // Programs are untrusted, so their data files must not be symbolic links, and opening a pipe must not block.
  const int descriptor = open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
  if (descriptor < 0) {
    const bool is_link = errno == ELOOP;
    return set_error(is_link ? "links are not followed" : std::strerror(errno));
  }
  std::span<const std::byte> bytes;
  const int error_code = velt::platform::map_read_only(descriptor, bytes);
  close(descriptor);
  if (error_code == ENODEV) return set_error("this is no regular file");
  if (error_code != 0) return set_error(std::strerror(error_code));
  const auto [added, is_new] = files_.emplace(file_name, File{.path = path, .bytes = bytes, .checked_ranges = {}});
  return &added->second;
}

// Whether all bytes are 0 or 1. Has no branch in its loop, so that the compiler can vectorize it.
static bool are_booleans(std::span<const std::byte> bytes) {
  constexpr std::byte value_bit{1};
  std::byte used_bits{};
  for (std::byte b : bytes) used_bits |= b;
  return (used_bits & ~value_bit) == std::byte{};
}

// Whether all bytes of the file in [begin, end) are 0 or 1, as in a tensor of booleans. `checked_ranges` maps the begin
// of each range that is known to contain only 0 and 1 to its end. So bytes that another constant has used before aren't
// read again.
bool Storage::File::contains_only_booleans(size_t begin, size_t end) {
  // Begin with the last range that starts at `begin` or before, if it reaches `begin`, otherwise with the next one.
  auto checked_range = checked_ranges.upper_bound(begin);
  if (checked_range != checked_ranges.begin() && std::prev(checked_range)->second >= begin) --checked_range;

  // Check the gaps between the ranges, and replace all ranges on the way by a single one.
  size_t merged_begin = begin;
  size_t position = begin;
  while (position < end) {
    const bool has_next_range = checked_range != checked_ranges.end();
    if (has_next_range && checked_range->first <= position) {
      merged_begin = std::min(merged_begin, checked_range->first);
      position = std::max(position, checked_range->second);
      checked_range = checked_ranges.erase(checked_range);
      continue;
    }
    const size_t gap_end = has_next_range ? std::min(end, checked_range->first) : end;
    if (!are_booleans(bytes.subspan(position, gap_end - position))) return false;
    position = gap_end;
  }
  if (merged_begin < position) checked_ranges[merged_begin] = position;
  return true;
}

}  // namespace QEF
