#include "platform/mapping.h"

#include "platform/process_lock.h"

#include <sys/mman.h>
#include <sys/stat.h>

#include <atomic>
#include <cerrno>

namespace velt::platform {
namespace {

// The files behind all mappings that live, under the process's lock.
struct listed_file {
  const std::byte* start;
  dev_t device;
  ino_t file;
  std::atomic<listed_file*> next;
};
constinit std::atomic<listed_file*> first_file = nullptr;

// What leads to the first one that suits, or the end of the list.
template <class Suits> std::atomic<listed_file*>& link_to(Suits suits) {
  std::atomic<listed_file*>* link = &first_file;
  while (*link && !suits(**link)) link = &link->load()->next;
  return *link;
}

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
  const process_lock lock;
  first_file = new listed_file{bytes.data(), status.st_dev, status.st_ino, first_file.load()};
  return 0;
}

void unmap(std::span<const std::byte> bytes) {
  if (bytes.empty()) return;
  {
    const process_lock lock;
    auto& link = link_to([&](const listed_file& mapped) { return mapped.start == bytes.data(); });
    if (link) delete link.exchange(link.load()->next);
  }
  munmap(const_cast<std::byte*>(bytes.data()), bytes.size());
}

bool is_mapped(int descriptor) {
  struct stat status;
  if (fstat(descriptor, &status) != 0) return false;
  const process_lock lock;
  return link_to([&](const listed_file& mapped) {
    return mapped.device == status.st_dev && mapped.file == status.st_ino;
  });
}

}  // namespace velt::platform
