/*
 * Gives an arena its memory and keeps read-only mappings of data files until the storage is
 * destroyed. Mapped files are cached by name, and each entry also remembers which of its byte
 * ranges have been checked to hold only 0 and 1.
 */
#include "platform/qef/storage.h"

#include "platform/mapping.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

namespace QEF {
namespace {

// Where the arena gets its blocks. A large program touches so much fresh memory that handing it out in small pages
// takes the system longer than the parser needs to fill it.
class Blocks : public std::pmr::memory_resource {
  static constexpr size_t large_page = size_t{2} << 20;

  void* do_allocate(size_t bytes, size_t alignment) override {
    if (bytes < large_page) return ::operator new(bytes, std::align_val_t(alignment));
    // The alignment lets huge pages cover the block from its first byte. The advice is only a
    // hint, so its result is ignored.
    void* block = ::operator new(bytes, std::align_val_t(large_page));
    madvise(block, bytes, MADV_HUGEPAGE);
    return block;
  }
  // Must choose the alignment by the same size test as the allocation, because aligned delete
  // needs the value given to new.
  void do_deallocate(void* block, size_t bytes, size_t alignment) override {
    ::operator delete(block, std::align_val_t(bytes < large_page ? alignment : large_page));
  }
  bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }
};

std::pmr::memory_resource* blocks() {
  static Blocks resource;
  return &resource;
}

}  // namespace

Storage::Storage() : arena_(blocks()) {}

Storage::~Storage() {
  for (const auto& [name, file] : files_) velt::platform::unmap(file.bytes);
}

// The folder is prepended as is, so it must end with a slash. Returned pointers stay valid as more
// files are added, since map nodes don't move.
Storage::File* Storage::map(const std::string& folder, std::string_view name, std::string& error) {
  if (const auto known = files_.find(name); known != files_.end()) return &known->second;

  const std::string plain(name), path = folder + plain;
  const auto refuse = [&](const char* reason) -> File* {
    error = plain + ": " + reason;
    return nullptr;
  };
  // A zero character would cut the path short in `c_str()`.
  if (name.empty() || name == "." || name == ".." || name.find('/') != name.npos || name.find('\0') != name.npos)
    return refuse("only the name of a file beside the program is allowed");

  // Programs come from strangers: no link may lead elsewhere, and no pipe may keep the open waiting.
  const int descriptor = open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
  if (descriptor < 0) return refuse(errno == ELOOP ? "links are not followed" : std::strerror(errno));
  std::span<const std::byte> bytes;
  const int number = velt::platform::map_read_only(descriptor, bytes);
  // The mapping outlives its descriptor.
  close(descriptor);
  if (number != 0) return refuse(number == ENODEV ? "this is no regular file" : std::strerror(number));
  return &files_.emplace(plain, File{path, bytes, {}}).first->second;
}

// The caller must keep `end` within `bytes`. With 0–4 and 8–12 known, asking for 2–10 reads only
// bytes 4 to 7 and leaves one range, 0–12.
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
    // Gathers every bit above the lowest, so any byte over 1 leaves a nonzero result.
    for (; at < gap_end; ++at) other_bits |= bytes[at] & std::byte{0xfe};
    if (other_bits != std::byte{}) return false;
  }
  if (begin < at) truth_values[begin] = at;
  return true;
}

}  // namespace QEF
