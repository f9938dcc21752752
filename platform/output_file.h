// A file that is written through a mapping and replaces the old file atomically: whoever opens or maps the path gets
// the old file or the complete new one, and if the program is interrupted, the old file stays.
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
  // The step that failed, and the system's error number.
  enum class step : uint8_t { open, empty, reserve, resize, map, sync, publish };
  struct failure { step what; int error; };
  using outcome = std::optional<failure>;

  output_file() = default;
  ~output_file();                                    // discards the new file unless it was published
  output_file(const output_file&) = delete;
  output_file& operator=(const output_file&) = delete;

  // Creates a new file for `path`; links are followed. If the path is no regular file, has no name, or is in a
  // directory where no file can be created, it is written in place.
  outcome open(const std::string& path, int mode);
  // Writes to the caller's open file in place, and leaves it open.
  void adopt(int descriptor);

  // Maps the file and reserves its disk space, so that writing through the mapping can't fail. A file that is written
  // in place keeps its content; it is rejected if this process reads from it (`is_mapped`).
  outcome reserve(uint64_t size);
  outcome create();                                  // the file is as long as was reserved, and zero
  outcome shrink(uint64_t size);                     // the mapping keeps its address
  void unmap_after(uint64_t size);                   // the mapping ends there, the file stays as long as it is
  outcome sync();                                    // returns when the bytes are on the disk
  outcome publish(bool durable);                     // the path leads to the new file from here on
  outcome remove_old();                              // removes the file that `publish` will replace

  std::span<std::byte> bytes() const { return {data_, size_}; }
  bool is_in_place() const { return target_.empty(); }
  std::span<std::byte> release();                    // the mapping is the caller's: `munmap` ends it

 private:
  outcome allocate();
  void drop_mapping();

  int descriptor_ = -1;
  bool owns_descriptor_ = false;
  std::string target_, temporary_;                   // no temporary name: the new file has no name yet
  std::optional<off_t> old_size_;                    // of a file in place that still has its old content
  std::byte* data_ = nullptr;
  uint64_t size_ = 0;
};

// Whether two outputs, each a path or an open file, are one file. A path that does not exist yet counts too.
struct output_target { const std::string& path; int descriptor; };
bool is_same_file(output_target a, output_target b);
// Whether the output would replace a file from which this process reads (`is_mapped`).
bool is_read(output_target target);

}  // namespace velt::platform
