#include "graph/ir/output_buffer.h"

#include "graph/ir/format.h"
#include "graph/ir/options.h"
#include "graph/ir/writer.h"
#include "platform/large_pages.h"
#include "platform/output_file.h"

#include <sys/mman.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string>
#include <utility>

namespace velt::IR {
namespace {

using platform::output_file;

// Files are extended in multiples of this size in bytes, until `trim` sets the final size.
constexpr uint64_t file_size_multiple = data_alignment;

class HeapBuffer : public OutputBuffer {
 public:
  explicit HeapBuffer(uint64_t size)
      : data_(static_cast<std::byte*>(std::aligned_alloc(file_size_multiple, align_up(size, file_size_multiple)))),
        size_(size) {
    if (!data_) return;
    // Huge pages cause fewer page faults.
    if (size > platform::large_page_size) madvise(data_, size, MADV_HUGEPAGE);
    std::memset(data_, 0, size);
  }
  ~HeapBuffer() override { std::free(data_); }
  std::span<std::byte> bytes() const override { return {data_, size_}; }
  bool trim(uint64_t size) override {
    size_ = size;
    return true;
  }
  bool is_file() const override { return false; }
  std::span<std::byte> release() override { return {std::exchange(data_, nullptr), size_}; }

 private:
  std::byte* data_;
  uint64_t size_;
};

// Weights in memory. They are mapped with mmap, like weights in a file, so that callers release both in the same way.
// Without constants, one page is mapped, because a null pointer means failure.
class MappedBuffer : public OutputBuffer {
 public:
  explicit MappedBuffer(uint64_t size) : size_(size), mapped_size_(std::max<uint64_t>(size, 1)) {
    void* mapping = mmap(nullptr, mapped_size_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    data_ = mapping == MAP_FAILED ? nullptr : static_cast<std::byte*>(mapping);
  }
  ~MappedBuffer() override { if (data_) munmap(data_, mapped_size_); }
  std::span<std::byte> bytes() const override { return {data_, size_}; }
  bool trim(uint64_t size) override {
    constexpr uint64_t page_size = 4096;
    const uint64_t kept_size = align_up(std::max<uint64_t>(size, 1), page_size);
    if (kept_size < mapped_size_) {
      munmap(data_ + kept_size, mapped_size_ - kept_size);
      mapped_size_ = kept_size;
    }
    size_ = size;
    return true;
  }
  bool is_file() const override { return false; }
  std::span<std::byte> release() override { return {std::exchange(data_, nullptr), size_}; }

 private:
  std::byte* data_;
  uint64_t size_, mapped_size_;
};

class FileBuffer : public OutputBuffer {
 public:
  FileBuffer(const GraphOptionsInternal& options, std::string description)
      : options_(options), description_(std::move(description)) {}

  // Opens the file at `path`, or uses the caller's descriptor if `descriptor` isn't -1.
  bool open(const std::string& path, int descriptor, int mode, uint64_t size) {
    const bool has_descriptor = descriptor != -1;
    if (has_descriptor) file_.adopt_descriptor(descriptor);
    else if (!check_file_result(file_.open(path, mode))) return false;
    return check_file_result(file_.map_and_reserve(size));
  }

  std::span<std::byte> bytes() const override { return file_.bytes(); }
  bool trim(uint64_t size) override {
    // Only resize the file if this saves at least one multiple of `file_size_multiple`.
    const bool saves_space = align_up(size, file_size_multiple) != align_up(this->size(), file_size_multiple);
    if (saves_space) return check_file_result(file_.shrink(size));
    file_.unmap_after(size);
    return true;
  }
  bool is_file() const override { return true; }
  bool make_writable() override { return check_file_result(file_.clear_and_resize()); }
  bool sync() override { return !options_.fsync_barrier || check_file_result(file_.sync()); }
  bool publish() override { return check_file_result(file_.publish(options_.fsync_barrier)); }
  bool remove_previous_file() override { return check_file_result(file_.remove_old_file()); }
  bool is_written_in_place() const override { return file_.is_in_place(); }
  std::span<std::byte> release() override { return file_.release_mapping(); }

 private:
  // Returns whether a file operation has succeeded. Reports an error if it has not.
  bool check_file_result(const output_file::optional_failure& failure) const {
    if (!failure) return true;
    const auto [message, separator] = describe_failed_step(failure->failed_step);
    const std::string text = "VELT Graph Compile: " + std::string(message) +
                             " with error: " + std::strerror(failure->error) + separator + description_;
    options_.report(error, text.c_str());
    return false;
  }

  // The beginning of an error message, and the text between the error and the description of the file.
  struct FailureText { const char *message, *separator; };
  static FailureText describe_failed_step(output_file::step step) {
    switch (step) {
      case output_file::step::open: return {"failed to open file for writing", ""};
      case output_file::step::empty: return {"can't empty a file from which constants are read", " "};
      case output_file::step::reserve: return {"failed to preallocate file", " "};
      case output_file::step::resize: return {"ftruncate of velt ir file failed", " "};
      case output_file::step::map: return {"mmap of velt ir file for writing failed", " "};
      default: return {"failed to write out file", " "};
    }
  }

  const GraphOptionsInternal& options_;
  const std::string description_;
  output_file file_;
};

std::unique_ptr<OutputBuffer> open_file_output(const GraphOptionsInternal& options, const std::string& path,
                                               int descriptor, int mode, uint64_t size) {
  const bool has_descriptor = descriptor != -1;
  const std::string description =
      has_descriptor ? "for file descriptor: " + std::to_string(descriptor) : "for path: " + path;
  auto buffer = std::make_unique<FileBuffer>(options, description);
  if (!buffer->open(path, descriptor, mode, size)) return nullptr;
  return buffer;
}

// Returns the memory or file into which the graph is written, with room for `size` bytes. Returns null after an error,
// which is reported through the options.
std::unique_ptr<OutputBuffer> make_graph_output(const GraphOptionsInternal& options, uint64_t size) {
  if (!options.has_output_file()) {
    auto buffer = std::make_unique<HeapBuffer>(size);
    if (buffer->data()) return buffer;
    options.report(error, "failed to allocate memory");
    return nullptr;
  }
  const bool shares_file_with_weights =
      options.has_weights_file() &&
      platform::is_same_file({options.output_path, options.output_descriptor},
                             {options.weights_path, options.weights_descriptor});
  if (shares_file_with_weights) {
    options.report(error, "the graph and its weights cannot be written to the same file");
    return nullptr;
  }
  return open_file_output(options, options.output_path, options.output_descriptor, options.output_mode,
                          align_up(size, file_size_multiple));
}

std::unique_ptr<OutputBuffer> make_weights_output(const GraphOptionsInternal& options, uint64_t size) {
  if (options.has_weights_file())
    return open_file_output(options, options.weights_path, options.weights_descriptor, options.weights_mode, size);
  auto buffer = std::make_unique<MappedBuffer>(size);
  if (buffer->data()) return buffer;
  const std::string reason = std::strerror(errno);
  options.report(error, ("VELT Graph Compile: mmap of separate weights failed with error: " + reason).c_str());
  return nullptr;
}

// Makes the memory or files for the graph and the weights writable. Call this after space was reserved for both,
// because files that are written in place lose their old content here. The graph comes first, so that an old graph is
// never used with new weights.
bool make_outputs_writable(OutputBuffer& graph, OutputBuffer* weights) {
  const bool overwrites_weights_file = weights && weights->is_file() && weights->is_written_in_place();
  if (overwrites_weights_file && !graph.remove_previous_file()) return false;
  if (!graph.make_writable()) return false;
  return !weights || weights->make_writable();
}

}  // namespace

// Writes the graph to memory or to files, as set in the options, and the weights as well if they are separate.
// Allocates enough for the largest possible size first, and then reduces the outputs to the size that was used. `graph`
// is null in the result if an error was reported.
Outputs write_outputs(gen::Builder& builder, const GraphOptionsInternal& options) {
  const auto report_failure = [&](const std::string& reason) {
    options.report(error, ("VELT Graph Compile: failed to write out file with error: " + reason).c_str());
    return Outputs{};
  };
  gen::GraphWriter writer(builder, options.get_generate_debug_info());
  const std::optional<gen::OutputSizes> max_size = writer.compute_max_size();
  if (!max_size) return report_failure("the constants do not fit into the address space");
  Outputs outputs;
  outputs.graph = make_graph_output(options, max_size->graph);
  if (!outputs.graph) return {};
  if (builder.separate_weights) {
    outputs.weights = make_weights_output(options, max_size->weights);
    if (!outputs.weights) return {};
  }
  if (!make_outputs_writable(*outputs.graph, outputs.weights.get())) return {};

  std::byte* const weights_data = outputs.weights ? outputs.weights->data() : nullptr;
  const std::optional<gen::OutputSizes> used_size = writer.write(outputs.graph->data(), weights_data);
  if (!used_size) return report_failure("the data of a constant could not be produced");
  if (!outputs.graph->trim(used_size->graph)) return {};
  if (outputs.weights && !outputs.weights->trim(used_size->weights)) return {};
  return outputs;
}

// The last step of a compilation: writes the graph and, if they are separate, its weights to disk, marks the graph as
// complete, and replaces the old files. If this fails, the old graph usually stays. Returns false after a failure.
bool commit_outputs(OutputBuffer& graph, OutputBuffer* weights) {
  if (weights && !weights->sync()) return false;
  // A new file only replaces the old one in `publish`, so it can be marked as complete before it is written to disk.
  // But a file that is written in place can be read at any time, so it is marked as complete after all its data is on
  // disk.
  const bool is_in_place = graph.is_written_in_place();
  if (!is_in_place) gen::mark_graph_complete(graph.data());
  if (!graph.sync()) return false;
  const bool has_weights_file = weights && weights->is_file();
  if (has_weights_file) {
    // An old graph must never be used with the new weights.
    if (!graph.remove_previous_file() || !weights->publish()) return false;
  }
  if (!is_in_place) return graph.publish();
  gen::mark_graph_complete(graph.data());
  return graph.sync();
}

}  // namespace velt::IR
