#include "platform/mapping.h"

#include "platform/process_lock.h"

#include <sys/mman.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <vector>

namespace velt::platform {
namespace {

// The files behind all mappings that live, with a lock on them.
struct mapped_files {
  struct entry { const std::byte* start; dev_t device; ino_t file; };
  const process_lock lock;
  std::vector<entry>& list = made_once<[] { return std::vector<entry>(); }>();
};

}  // namespace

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
  mapped_files().list.push_back({bytes.data(), status.st_dev, status.st_ino});
  return 0;
}

void unmap(std::span<const std::byte> bytes) {
  if (bytes.empty()) return;
  std::erase_if(mapped_files().list, [&](const auto& mapped) { return mapped.start == bytes.data(); });
  munmap(const_cast<std::byte*>(bytes.data()), bytes.size());
}

bool is_mapped(int descriptor) {
  struct stat status;
  return fstat(descriptor, &status) == 0 && std::ranges::any_of(mapped_files().list, [&](const auto& mapped) {
    return mapped.device == status.st_dev && mapped.file == status.st_ino;
  });
}

}  // namespace velt::platform
