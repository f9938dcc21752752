#include "platform/mapping.h"

#include "platform/process_lock.h"

#include <sys/mman.h>
#include <sys/stat.h>

#include <atomic>
#include <cerrno>

namespace velt::platform {
namespace {

// An entry in the list of all files that this process has mapped. `process_lock` protects the list.
struct file_mapping {
  const std::byte* start;
  dev_t device;
  ino_t inode;
  std::atomic<file_mapping*> next;
};
constinit std::atomic<file_mapping*> first_mapping = nullptr;

// Returns the pointer in the list that leads to the first matching entry. If no entry matches, returns the null pointer
// at the end of the list.
template <class Predicate> std::atomic<file_mapping*>& find_mapping_link(Predicate matches) {
  std::atomic<file_mapping*>* link = &first_mapping;
  while (true) {
    file_mapping* const mapping = link->load();
    if (!mapping || matches(*mapping)) return *link;
    link = &mapping->next;
  }
}

}  // namespace

// Maps an open file into memory, for reading, and sets `bytes` to its content. Returns 0 on success, otherwise errno.
// Only regular files are accepted. Adds the mapping to the list `first_mapping` of all mapped files: before the library
// overwrites a file, it checks that the file isn't in this list.
int map_read_only(int descriptor, std::span<const std::byte>& bytes) {
  struct stat status;
  if (fstat(descriptor, &status) != 0) return errno;
  if (!S_ISREG(status.st_mode)) return ENODEV;
  bytes = {};
  const auto size = static_cast<size_t>(status.st_size);
  if (size == 0) return 0;
  void* address = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, descriptor, 0);
  if (address == MAP_FAILED) return errno;
  bytes = {static_cast<const std::byte*>(address), size};
  const process_lock lock;
  first_mapping = new file_mapping{bytes.data(), status.st_dev, status.st_ino, first_mapping.load()};
  return 0;
}

void unmap_read_only(std::span<const std::byte> bytes) {
  if (bytes.empty()) return;
  {
    const process_lock lock;
    auto& link = find_mapping_link([&](const file_mapping& mapping) { return mapping.start == bytes.data(); });
    if (link) delete link.exchange(link.load()->next);
  }
  munmap(const_cast<std::byte*>(bytes.data()), bytes.size());
}

bool is_file_mapped(int descriptor) {
  struct stat status;
  if (fstat(descriptor, &status) != 0) return false;
  const process_lock lock;
  return find_mapping_link([&](const file_mapping& mapping) {
    return mapping.device == status.st_dev && mapping.inode == status.st_ino;
  });
}

}  // namespace velt::platform
