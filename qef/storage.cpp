#include "qef/storage.h"

#include "platform/large_pages.h"
#include "platform/mapping.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

namespace QEF {

using velt::platform::large_page, velt::platform::map_memory, velt::platform::unmap_memory;
// Small blocks come from the heap: it keeps them when they are freed, and a small program needs no others.
constexpr size_t largest_in_heap = size_t{1} << 17;

// Blocks grow until they take a large page.
std::byte* Arena::begin_block(size_t size, size_t alignment) {
  const size_t usual = blocks_.empty() ? 1024 : std::min(2 * blocks_.back().size, large_page);
  const size_t needed = std::max(usual, size + alignment);
  blocks_.push_back({nullptr, needed < large_page ? needed : (needed + large_page - 1) / large_page * large_page});
  Block& block = blocks_.back();
  block.start = static_cast<std::byte*>(
      block.size <= largest_in_heap ? ::operator new(block.size) : map_memory(block.size, block.size >= large_page));
  if (!block.start) throw std::bad_alloc();
  end_ = block.start + block.size;
  return block.start + (-reinterpret_cast<uintptr_t>(block.start) & (alignment - 1));
}

Arena::~Arena() {
  for (const Block& block : blocks_) {
    if (!block.start) continue;
    if (block.size <= largest_in_heap) ::operator delete(block.start);
    else unmap_memory(block.start, block.size);
  }
}

Storage::~Storage() {
  for (const auto& [name, file] : files_) velt::platform::unmap(file.bytes);
}

Storage::File* Storage::map(const std::string& folder, std::string_view name, std::string& error) {
  if (const auto known = files_.find(name); known != files_.end()) return &known->second;

  const std::string plain(name), path = folder + plain;
  const auto refuse = [&](const char* reason) -> File* {
    error = plain + ": " + reason;
    return nullptr;
  };
  if (name.empty() || name == "." || name == ".." || name.find('/') != name.npos || name.find('\0') != name.npos)
    return refuse("only the name of a file beside the program is allowed");

  // Programs come from strangers: no link may lead elsewhere, and no pipe may keep the open waiting.
  const int descriptor = open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
  if (descriptor < 0) return refuse(errno == ELOOP ? "links are not followed" : std::strerror(errno));
  std::span<const std::byte> bytes;
  const int number = velt::platform::map_read_only(descriptor, bytes);
  close(descriptor);
  if (number != 0) return refuse(number == ENODEV ? "this is no regular file" : std::strerror(number));
  return &files_.emplace(plain, File{path, bytes, {}}).first->second;
}

bool Storage::File::holds_truth_values(size_t begin, size_t end) {
  auto known = truth_values.upper_bound(begin);
  size_t at = begin;
  if (known != truth_values.begin() && std::prev(known)->second >= begin) begin = (--known)->first;
  while (at < end) {
    if (known != truth_values.end() && known->first <= at) {
      at = std::max(at, known->second);
      known = truth_values.erase(known);
      continue;
    }
    const size_t gap_end = known == truth_values.end() ? end : std::min(end, known->first);
    std::byte other_bits{};
    for (; at < gap_end; ++at) other_bits |= bytes[at] & std::byte{0xfe};
    if (other_bits != std::byte{}) return false;
  }
  if (begin < at) truth_values[begin] = at;
  return true;
}

}  // namespace QEF
