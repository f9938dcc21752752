#include "platform/mapping.h"

#include <sys/mman.h>
#include <sys/stat.h>

#include <cerrno>

namespace velt::platform {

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
  return 0;
}

void unmap(std::span<const std::byte> bytes) {
  if (!bytes.empty()) munmap(const_cast<std::byte*>(bytes.data()), bytes.size());
}

}  // namespace velt::platform
