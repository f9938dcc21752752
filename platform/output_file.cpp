#include "platform/output_file.h"

#include "platform/mapping.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <random>
#include <utility>

namespace velt::platform {
namespace {

namespace fs = std::filesystem;

// Resolves symbolic links in the last component of a path. The target need not exist.
fs::path follow_links(fs::path path) {
  std::error_code error;
  for (int link_count = 0; link_count < 40 && fs::is_symlink(path, error); ++link_count) {
    const fs::path link_target = fs::read_symlink(path, error);
    if (error) break;
    path = path.parent_path() / link_target;         // an absolute `link_target` replaces the whole path
  }
  return path;
}

fs::path parent_directory(const fs::path& path) { return path.has_parent_path() ? path.parent_path() : fs::path("."); }

// Returns a path with a random file name, in the directory of `target`.
std::string make_temporary_path(const std::string& target) {
  std::random_device random;
  char name[32];
  std::snprintf(name, sizeof name, ".velt-%08x%08x", random(), random());
  return (parent_directory(target) / name).string();
}

// Opens a file with a descriptor above that of standard error. Otherwise, if the program has closed standard error, the
// file could get its descriptor, and error messages would be written to the file.
int open_above_stderr(const char* path, int flags, int mode) {
  const int descriptor = ::open(path, flags | O_CLOEXEC, mode);
  if (descriptor < 0 || descriptor > STDERR_FILENO) return descriptor;
  const int duplicate = fcntl(descriptor, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  close(descriptor);
  return duplicate;
}

// Creates a file without a name, which disappears if the program is killed. Returns -1 if /proc isn't available,
// because `link_to_name` needs it.
int open_unnamed_file(const std::string& target, int mode) {
  if (access("/proc/self/fd", X_OK) != 0) return -1;
  return open_above_stderr(parent_directory(target).c_str(), O_TMPFILE | O_RDWR, mode);
}

int link_to_name(int descriptor, const std::string& name) {
  const std::string descriptor_path = "/proc/self/fd/" + std::to_string(descriptor);
  return linkat(AT_FDCWD, descriptor_path.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW);
}

template <class F> int retry_if_interrupted(F&& call) {
  int result;
  do result = call();
  while (result == -1 && errno == EINTR);
  return result;
}

bool is_unsupported_error(int error) { return error == EOPNOTSUPP || error == ENOTTY || error == EINVAL; }

}  // namespace

output_file::~output_file() {
  unmap_file();
  if (original_size_) retry_if_interrupted([&] { return ftruncate(descriptor_, *original_size_); });
  if (owns_descriptor_) close(descriptor_);
  if (!temporary_path_.empty()) unlink(temporary_path_.c_str());
}

output_file::optional_failure output_file::open(const std::string& path, int mode) {
  const std::string target_path = follow_links(path).string();
  struct stat status;
  const bool exists = stat(path.c_str(), &status) == 0;
  // Don't replace a file without write permission, although the permissions of its directory would allow it. Exception:
  // the owner may replace a read-only file by another read-only file.
  const bool is_read_only_replacement_by_owner = !(mode & S_IWUSR) && exists && status.st_uid == geteuid();
  if (!is_read_only_replacement_by_owner && faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS) != 0 && errno == EACCES)
    return failure{step::open, errno};
  // Paths such as /dev/fd/3 can exist although their target has no name any more. Such files are written in place.
  if (!exists || (S_ISREG(status.st_mode) && access(target_path.c_str(), F_OK) == 0)) {
    descriptor_ = open_unnamed_file(target_path, mode);
    if (descriptor_ < 0) {
      temporary_path_ = make_temporary_path(target_path);
      descriptor_ = open_above_stderr(temporary_path_.c_str(), O_RDWR | O_CREAT | O_EXCL, mode);
      if (descriptor_ < 0) temporary_path_.clear();
    }
    if (descriptor_ >= 0) target_path_ = target_path;
    else if (errno != EACCES && errno != EPERM && errno != EROFS) return failure{step::open, errno};
  }
  if (descriptor_ < 0) descriptor_ = open_above_stderr(path.c_str(), O_RDWR | O_CREAT, mode);
  if (descriptor_ < 0) return failure{step::open, errno};
  owns_descriptor_ = true;
  return std::nullopt;
}

void output_file::adopt_descriptor(int descriptor) { descriptor_ = descriptor; }

output_file::optional_failure output_file::reserve_disk_space() {
  if (size_ == 0) return std::nullopt;
  int error;
  do error = posix_fallocate(descriptor_, 0, static_cast<off_t>(size_));
  while (error == EINTR);
  return error == 0 || is_unsupported_error(error) ? std::nullopt : optional_failure(failure{step::reserve, error});
}

output_file::optional_failure output_file::map_and_reserve(uint64_t size) {
  if (is_in_place() && is_file_mapped(descriptor_)) return failure{step::empty, ETXTBSY};
  if (size > 0) {
    void* mapping = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor_, 0);
    if (mapping == MAP_FAILED) return failure{step::map, errno};
    data_ = static_cast<std::byte*>(mapping);
    size_ = size;
  }
  if (is_in_place()) {
    struct stat status;
    // Check whether the file can be truncated at all: devices can't. This also detects devices if `size` is 0 and
    // nothing was mapped.
    if (fstat(descriptor_, &status) != 0 ||
        retry_if_interrupted([&] { return ftruncate(descriptor_, status.st_size); }) != 0)
      return failure{step::resize, errno};
    original_size_ = status.st_size;
  }
  return reserve_disk_space();
}

output_file::optional_failure output_file::clear_and_resize() {
  if (original_size_) {                                // Discard the old content of the file.
    if (retry_if_interrupted([&] { return ftruncate(descriptor_, 0); }) != 0) return failure{step::resize, errno};
    original_size_.reset();
    if (const optional_failure reserve_failure = reserve_disk_space()) return reserve_failure;
  }
  if (retry_if_interrupted([&] { return ftruncate(descriptor_, static_cast<off_t>(size_)); }) == 0) return std::nullopt;
  return failure{step::resize, errno};
}

output_file::optional_failure output_file::shrink(uint64_t size) {
  // Unmap the memory after the new end of the file first, because it becomes inaccessible.
  unmap_after(size);
  if (retry_if_interrupted([&] { return ftruncate(descriptor_, static_cast<off_t>(size)); }) != 0)
    return failure{step::resize, errno};
  return std::nullopt;
}

void output_file::unmap_after(uint64_t size) {
  if (size == 0) unmap_file();
  const uint64_t page_size = static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
  const uint64_t kept_size = (size + page_size - 1) / page_size * page_size;
  if (data_ && kept_size < size_) munmap(data_ + kept_size, size_ - kept_size);
  size_ = size;
}

output_file::optional_failure output_file::sync() {
  if (data_ && msync(data_, size_, MS_SYNC) != 0) return failure{step::sync, errno};
  if (retry_if_interrupted([&] { return fsync(descriptor_); }) != 0 && !is_unsupported_error(errno))
    return failure{step::sync, errno};
  return std::nullopt;
}

output_file::optional_failure output_file::remove_old_file() {
  if (target_path_.empty() || unlink(target_path_.c_str()) == 0 || errno == ENOENT) return std::nullopt;
  return failure{step::publish, errno};
}

output_file::optional_failure output_file::publish(bool sync_directory) {
  if (target_path_.empty()) return std::nullopt;
  if (temporary_path_.empty()) {
    std::string temporary_path = make_temporary_path(target_path_);
    if (link_to_name(descriptor_, temporary_path) != 0) return failure{step::publish, errno};
    temporary_path_ = std::move(temporary_path);
  }
  if (rename(temporary_path_.c_str(), target_path_.c_str()) != 0) return failure{step::publish, errno};
  temporary_path_.clear();
  if (!sync_directory) return std::nullopt;
  const int directory = ::open(parent_directory(target_path_).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (directory < 0) return std::nullopt;              // The directory isn't readable, so it can't be synchronized.
  const bool is_synced = retry_if_interrupted([&] { return fsync(directory); }) == 0 || is_unsupported_error(errno);
  const int error = errno;
  close(directory);
  return is_synced ? std::nullopt : optional_failure(failure{step::sync, error});
}

std::span<std::byte> output_file::release_mapping() {
  const std::span<std::byte> mapping = bytes();
  data_ = nullptr;
  size_ = 0;
  return mapping;
}

void output_file::unmap_file() {
  if (data_) munmap(data_, size_);
  data_ = nullptr;
  size_ = 0;
}

bool is_same_file(output_target a, output_target b) {
  // Identifies an existing file by its inode, and a missing one by the inode of its directory and its name.
  struct file_identity { dev_t device = 0; ino_t inode = 0; std::string name; bool is_known = false; };
  const auto identify = [](const output_target& target) {
    struct stat status;
    if (target.descriptor != -1)
      return fstat(target.descriptor, &status) == 0 ? file_identity{status.st_dev, status.st_ino, "", true}
                                                    : file_identity{};
    if (target.path.empty()) return file_identity{};
    const fs::path path = follow_links(target.path);
    if (stat(path.c_str(), &status) == 0) return file_identity{status.st_dev, status.st_ino, "", true};
    if (stat(parent_directory(path).c_str(), &status) != 0) return file_identity{};
    return file_identity{status.st_dev, status.st_ino, path.filename().string(), true};
  };
  const file_identity identity_a = identify(a);
  if (!identity_a.is_known) return false;              // `a` names no file, which is the usual case.
  const file_identity identity_b = identify(b);
  return identity_b.is_known && identity_a.device == identity_b.device && identity_a.inode == identity_b.inode &&
         identity_a.name == identity_b.name;
}

bool is_target_mapped(output_target target) {
  if (target.descriptor != -1) return is_file_mapped(target.descriptor);
  const int descriptor = open_above_stderr(target.path.c_str(), O_PATH, 0);
  const bool is_mapped = descriptor != -1 && is_file_mapped(descriptor);
  if (descriptor != -1) close(descriptor);
  return is_mapped;
}

}  // namespace velt::platform
