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

// Returns whether the size could be set.
bool set_file_size(int descriptor, off_t size) {
  return retry_if_interrupted([&] { return ftruncate(descriptor, size); }) == 0;
}

// Writes a file or directory to the disk. Returns 0 on success or if the file system doesn't support this, and errno
// after a failure.
int sync_descriptor(int descriptor) {
  const bool is_synced = retry_if_interrupted([&] { return fsync(descriptor); }) == 0;
  return is_synced || is_unsupported_error(errno) ? 0 : errno;
}

// Identifies an existing file by its inode, and a missing one by the inode of its directory and its name.
struct file_identity {
  dev_t device;
  ino_t inode;
  std::string missing_name;                          // empty if the file exists
  friend bool operator==(const file_identity&, const file_identity&) = default;
};

// Returns what identifies an output file, so that two outputs can be compared: the inode of an existing file, or the
// inode of the directory and the name of a missing one. The output is given by its descriptor or, if that is -1, by its
// path. Returns nullopt if it names no file, or if the file system can't be read.
std::optional<file_identity> identify_file(const output_target& target) {
  struct stat status;
  const auto make_identity = [&](const std::string& missing_name) {
    return file_identity{.device = status.st_dev, .inode = status.st_ino, .missing_name = missing_name};
  };
  if (target.descriptor != -1) {
    if (fstat(target.descriptor, &status) != 0) return std::nullopt;
    return make_identity("");
  }
  if (target.path.empty()) return std::nullopt;
  const fs::path path = follow_links(target.path);
  if (stat(path.c_str(), &status) == 0) return make_identity("");
  if (stat(parent_directory(path).c_str(), &status) != 0) return std::nullopt;
  return make_identity(path.filename().string());
}

}  // namespace

output_file::~output_file() {
  unmap_file();
  if (original_size_) set_file_size(descriptor_, *original_size_);
  if (owns_descriptor_) close(descriptor_);
  if (!temporary_path_.empty()) unlink(temporary_path_.c_str());
}

int output_file::create_new_file(const std::string& target_path, int mode) {
  const int unnamed_file = open_unnamed_file(target_path, mode);
  if (unnamed_file >= 0) return unnamed_file;
  const std::string temporary_path = make_temporary_path(target_path);
  const int named_file = open_above_stderr(temporary_path.c_str(), O_RDWR | O_CREAT | O_EXCL, mode);
  if (named_file >= 0) temporary_path_ = temporary_path;
  return named_file;
}

// Opens the output file. Usually, this is a new file, which `publish` will put at the path `path`, so that the old file
// stays until the new one is complete. The file at the path is written in place if it is no regular file or has no
// name, or if no file can be created in its directory. `mode` are the permissions of the new file. Returns the step
// that failed, or nullopt on success.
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
  const bool is_replaceable = !exists || (S_ISREG(status.st_mode) && access(target_path.c_str(), F_OK) == 0);
  if (is_replaceable) {
    descriptor_ = create_new_file(target_path, mode);
    if (descriptor_ >= 0) {
      target_path_ = target_path;
    } else {
      // If the directory can't be changed, the file is written in place.
      const bool is_directory_read_only = errno == EACCES || errno == EPERM || errno == EROFS;
      if (!is_directory_read_only) return failure{step::open, errno};
    }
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
  if (error == 0 || is_unsupported_error(error)) return std::nullopt;
  return failure{step::reserve, error};
}

// Maps the output file into memory, and reserves disk space for `size` bytes, so that writes to the mapping can't fail.
// A file that is written in place isn't changed yet. It is rejected if this process has mapped it for reading, since
// its data would change. Returns the step that failed, or nullopt on success.
output_file::optional_failure output_file::map_and_reserve(uint64_t size) {
  if (is_in_place() && is_file_mapped(descriptor_)) return failure{step::empty, ETXTBSY};
  if (size > 0) {
    void* mapping = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor_, 0);
    if (mapping == MAP_FAILED) return failure{step::map, errno};
    data_ = static_cast<std::byte*>(mapping);
    size_ = size;
  }
  if (is_in_place()) {
    // Check whether the file can be truncated at all: devices can't. This also detects devices if `size` is 0 and
    // nothing was mapped.
    struct stat status;
    if (fstat(descriptor_, &status) != 0) return failure{step::resize, errno};
    if (!set_file_size(descriptor_, status.st_size)) return failure{step::resize, errno};
    original_size_ = status.st_size;
  }
  return reserve_disk_space();
}

output_file::optional_failure output_file::clear_and_resize() {
  if (original_size_) {                                // Discard the old content of the file.
    if (!set_file_size(descriptor_, 0)) return failure{step::resize, errno};
    original_size_.reset();
    if (const optional_failure reserve_failure = reserve_disk_space()) return reserve_failure;
  }
  if (!set_file_size(descriptor_, static_cast<off_t>(size_))) return failure{step::resize, errno};
  return std::nullopt;
}

output_file::optional_failure output_file::shrink(uint64_t size) {
  // Unmap the memory after the new end of the file first, because it becomes inaccessible.
  unmap_after(size);
  if (!set_file_size(descriptor_, static_cast<off_t>(size))) return failure{step::resize, errno};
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
  if (const int error = sync_descriptor(descriptor_)) return failure{step::sync, error};
  return std::nullopt;
}

output_file::optional_failure output_file::remove_old_file() {
  if (target_path_.empty() || unlink(target_path_.c_str()) == 0 || errno == ENOENT) return std::nullopt;
  return failure{step::publish, errno};
}

// Puts the new file at its final path, where it replaces the old one atomically. Until now, the new file had no name,
// or a temporary one. Does nothing if the file is written in place. With `sync_directory`, the replacement survives a
// power failure. Returns the step that failed, or nullopt on success.
output_file::optional_failure output_file::publish(bool sync_directory) {
  if (target_path_.empty()) return std::nullopt;
  // A file without a name can't replace another one directly, so give it a temporary name first.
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
  const int error = sync_descriptor(directory);
  close(directory);
  if (error != 0) return failure{step::sync, error};
  return std::nullopt;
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
  const std::optional<file_identity> identity_a = identify_file(a);
  if (!identity_a) return false;                       // `a` names no file, which is the usual case.
  return identity_a == identify_file(b);
}

bool is_target_mapped(output_target target) {
  if (target.descriptor != -1) return is_file_mapped(target.descriptor);
  const int descriptor = open_above_stderr(target.path.c_str(), O_PATH, 0);
  if (descriptor == -1) return false;
  const bool is_mapped = is_file_mapped(descriptor);
  close(descriptor);
  return is_mapped;
}

}  // namespace velt::platform
