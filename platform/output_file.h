// Writes a file through a memory mapping, and replaces the old file atomically. Other programs that open the path get
// either the old file or the complete new one. If writing is interrupted, the old file stays.
#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace velt::platform {

class output_file {
 public:
  // The steps of writing a file. A `failure` contains the step that failed, and the value of errno.
  enum class step : uint8_t { open, empty, reserve, resize, map, sync, publish };
  struct failure { step failed_step; int error; };
  using optional_failure = std::optional<failure>;

  output_file() = default;
  ~output_file();                                    // discards the new file if `publish` hasn't been called
  output_file(const output_file&) = delete;
  output_file& operator=(const output_file&) = delete;

  // Creates a new file that `publish` will put at this path. Symbolic links are followed. The file at the path is
  // written in place if it is no regular file or has no name, or if no file can be created in its directory.
  optional_failure open(const std::string& path, int mode);
  // Uses a file that the caller has opened. It is written in place, and stays open.
  void adopt_descriptor(int descriptor);

  // Maps the file, and reserves disk space for `size` bytes, so that writes to the mapping can't fail. A file that is
  // written in place isn't changed yet. It is rejected if this process has mapped it for reading (`is_file_mapped`).
  optional_failure map_and_reserve(uint64_t size);
  optional_failure clear_and_resize();               // discards the old content of the file, and fills it with zeros
  optional_failure shrink(uint64_t size);            // reduces the size of the file; the mapping keeps its address
  void unmap_after(uint64_t size);                   // reduces the size of the mapping, but not that of the file
  optional_failure sync();                           // writes all data to the disk, and waits for the end
  optional_failure publish(bool sync_directory);     // replaces the old file; `sync_directory` makes this durable
  optional_failure remove_old_file();                // removes the file that `publish` would replace

  std::span<std::byte> bytes() const { return {data_, size_}; }
  bool is_in_place() const { return target_path_.empty(); }
  std::span<std::byte> release_mapping();            // the caller has to release it with `munmap`

 private:
  // Creates the file that will replace the one at `target_path`. The file has no name if the file system supports this,
  // otherwise its name is `temporary_path_`. Returns the file's descriptor, or -1 after a failure.
  int create_new_file(const std::string& target_path, int mode);
  optional_failure reserve_disk_space();
  void unmap_file();

  int descriptor_ = -1;
  bool owns_descriptor_ = false;
  // `target_path_` is the path that `publish` replaces, or empty if the file is written in place. `temporary_path_` is
  // the path of the new file until then, or empty if the file has no name yet.
  std::string target_path_, temporary_path_;
  std::optional<off_t> original_size_;               // original size of a file that is written in place, until its old
                                                     // content is discarded
  std::byte* data_ = nullptr;
  uint64_t size_ = 0;
};

// Whether two outputs are the same file. An output is given by its descriptor or, if that is -1, by its path, which may
// not exist yet.
struct output_target { const std::string& path; int descriptor; };
bool is_same_file(output_target a, output_target b);
// Whether this process has mapped the output file for reading (`is_file_mapped`). Such a file must not be replaced by
// the output.
bool is_target_mapped(output_target target);

}  // namespace velt::platform
