// Graph files are replaced atomically: they are either complete or unchanged.
#include "tests/support/files.h"
#include "tests/support/hand_made_graph.h"

#include "graph/ir/options.h"
#include "graph/ir/output_buffer.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>

using namespace velt;
using namespace velt::test;
namespace fs = std::filesystem;

namespace {

// Limits the size of files, to simulate a full disk.
class FileSizeLimit {
 public:
  FileSizeLimit() {
    // By default this signal ends the process. When it is ignored, a write beyond the limit fails
    // with EFBIG, and the code under test gets to see the error.
    std::signal(SIGXFSZ, SIG_IGN);
    getrlimit(RLIMIT_FSIZE, &previous_limit_);
    // Just the soft limit is lowered. The hard limit stays, because an unprivileged process
    // couldn't raise it again in the destructor. 100,000 bytes are less than the 400,000 that a
    // default constant takes.
    const rlimit small{100'000, previous_limit_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
  }
  ~FileSizeLimit() { setrlimit(RLIMIT_FSIZE, &previous_limit_); }

 private:
  rlimit previous_limit_;
};

// Gives each test its own folder, options that write the graph into it, and a string that collects
// the messages. Tests change the options between writes and then check what is in the folder.
class OutputFiles : public testing::Test {
 protected:
  OutputFiles() {
    options.output_path = folder / "graph";
    options.fsync_barrier = false;
    options.message_user_data = &messages;
    // The callback is a plain function pointer and can't capture, so it gets the string through
    // the user data pointer. Messages are appended, and tests that look at a later one clear the
    // string first.
    options.message_callback = [](uint32_t, const char* text, const char*, void* all) {
      *static_cast<std::string*>(all) += text;
    };
  }

  // Writes a graph whose only constant is `count` times `value`, but doesn't commit the file.
  IR::Outputs write_uncommitted(int32_t value, size_t count = 100'000) {
    HandMadeGraph graph;
    auto* data = graph.constant<int32_t>({int64_t(count)}, std::vector(count, value));
    graph.call(0x7fff, {graph.output("z", VELTDataTypeInt32, {int64_t(count)})}, {data});
    // This has to be set before the builder is finalized. Both the builder and the writer then
    // agree on whether there is a file for weights.
    graph.builder.separate_weights = options.separates_weights();
    return IR::write_outputs(graph.finalize_builder(), options);
  }
  bool write_and_commit(int32_t value, size_t count = 100'000) {
    const IR::Outputs outputs = write_uncommitted(value, count);
    // If writing gave no graph, there is nothing to commit, and the result is false.
    return outputs.graph && IR::commit_outputs(*outputs.graph, outputs.weights.get());
  }

  static std::string read_file(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // Returns the value in the file's constant, or nullopt if the file isn't a complete graph.
  std::optional<int32_t> read_constant_value() const {
    const std::string file = read_file(options.output_path);
    // The bytes are copied to words, because records of 8-byte numbers can't be read from the
    // arbitrary alignment of a string. The extra word holds the remainder: 13 bytes need 13/8 + 1
    // = 2 words. It must outlive the view.
    std::vector<uint64_t> aligned(file.size() / 8 + 1);
    std::memcpy(aligned.data(), file.data(), file.size());
    GraphView view;
    init_graph_view(view, aligned.data(), file.size());
    if (view.status != ViewStatus::valid) return std::nullopt;
    const auto* data = reinterpret_cast<const int32_t*>(view.data_section.data());
    const size_t count = view.weights_size_needed / 4;
    // Different values in one constant mean that the file mixes two writes, even if its records
    // are valid.
    return std::all_of(data, data + count, [&](int32_t each) { return each == data[0]; }) ? std::optional(data[0])
                                                                                          : std::nullopt;
  }
  // Links and folders count as well, so a temporary file that was left behind makes the number too
  // large.
  size_t count_files() const { return std::distance(fs::directory_iterator(folder), {}); }

  // This must stay before folder, which refers to it, and members are initialized in the order of
  // their declaration.
  const TemporaryFolder temporary;
  const fs::path& folder = temporary.path;
  std::string messages;
  GraphOptionsInternal options;
};

TEST_F(OutputFiles, ReplaceTheOldFileOnlyWhenComplete) {
  options.fsync_barrier = true;
  ASSERT_TRUE(write_and_commit(1));
  // The target is relative and is looked up in the folder that contains the link.
  fs::create_symlink("graph", folder / "link");
  const fs::path file = options.output_path;
  options.output_path = folder / "link";                       // the link is kept, and its target replaced
  HandMadeGraph graph;
  graph.output("z", VELTDataTypeInt32, {});
  {
    // The outputs are destroyed at the end of this block without a commit. The old value must be
    // readable both while they exist and after they are gone.
    IR::Outputs unfinished = IR::write_outputs(graph.finalize_builder(), options);
    ASSERT_TRUE(unfinished.graph);
    EXPECT_EQ(read_constant_value(), 1);
  }
  EXPECT_EQ(read_constant_value(), 1);
  ASSERT_TRUE(write_and_commit(2));
  EXPECT_TRUE(fs::is_symlink(folder / "link"));
  EXPECT_EQ(read_constant_value(), 2);
  // The graph and the link are left, and no temporary file.
  EXPECT_EQ(count_files(), 2u);
  struct stat status;
  ASSERT_EQ(stat(file.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  EXPECT_EQ(messages, "");
}

TEST_F(OutputFiles, AreWrittenIntoOpenFilesToo) {
  const int descriptor = ::open((folder / "open").c_str(), O_RDWR | O_CREAT, 0600);
  ASSERT_EQ(::write(descriptor, "old text", 8), 8);
  options.output_path = folder / "open";
  options.output_descriptor = descriptor;
  ASSERT_TRUE(write_and_commit(3));
  // The flags are 0, because the file was opened without O_CLOEXEC. For a closed descriptor the
  // result would be -1.
  EXPECT_EQ(fcntl(descriptor, F_GETFD), 0) << "the caller's file stays open";
  EXPECT_EQ(read_constant_value(), 3);

  // From here on the file has no name in the folder and is reachable just through the descriptor.
  // The path in /proc leads to it, and writing there must not create a new file in the folder.
  fs::remove(options.output_path);
  options.output_path = "/proc/self/fd/" + std::to_string(descriptor);
  options.output_descriptor = -1;
  ASSERT_TRUE(write_and_commit(4));
  EXPECT_EQ(read_constant_value(), 4);
  EXPECT_EQ(count_files(), 0u);
  close(descriptor);
}

TEST_F(OutputFiles, KeepWeightsApart) {
  options.weights_path = folder / "weights";
  ASSERT_TRUE(write_and_commit(5, 1000));
  const std::string weights = read_file(options.weights_path);
  ASSERT_EQ(weights.size(), 4000u);
  // The last of the 1000 numbers starts at byte 999*4 = 3996, and its lowest byte comes first on a
  // little-endian processor.
  EXPECT_EQ(weights[3996], 5);

  // This is another spelling of the graph's path, so comparing the two strings wouldn't notice
  // that they name the same file.
  options.weights_path = folder / "." / "graph";
  EXPECT_FALSE(write_and_commit(6));
  EXPECT_EQ(messages, "the graph and its weights cannot be written to the same file");
  EXPECT_EQ(read_file(folder / "weights"), weights);
}

// The graph would be valid, but compute other results.
TEST_F(OutputFiles, LeaveNoGraphBesideOtherWeights) {
  options.weights_path = folder / "weights";
  ASSERT_TRUE(write_and_commit(1));
  options.weights_descriptor = ::open(options.weights_path.c_str(), O_RDWR);
  // Weights that go to an open descriptor replace the old ones before any commit. The old graph no
  // longer matches them, so it must be gone even though the outputs are dropped here.
  EXPECT_TRUE(write_uncommitted(2).weights);
  EXPECT_FALSE(fs::exists(options.output_path));
  close(options.weights_descriptor);

  options.weights_descriptor = -1;
  // The graph was removed above, so the file has to be created again.
  options.output_descriptor = ::open(options.output_path.c_str(), O_RDWR | O_CREAT, 0600);
  const IR::Outputs outputs = write_uncommitted(3);
  fs::remove(options.weights_path);
  fs::create_directory(options.weights_path);                  // so that the new weights can't be moved to this path
  EXPECT_FALSE(IR::commit_outputs(*outputs.graph, outputs.weights.get()));
  // A file behind the caller's descriptor is not removed. Instead its magic number is inverted, so
  // that readers reject it.
  EXPECT_EQ(reinterpret_cast<const IR::SerializedHeader*>(outputs.graph->data())->magic, ~IR::magic);
  close(options.output_descriptor);
}

TEST_F(OutputFiles, KeepTheOldPairUnlessBothCanBeWritten) {
  options.weights_path = folder / "weights";
  ASSERT_TRUE(write_and_commit(1, 1000));
  const std::string paths[] = {options.output_path, options.weights_path};
  const std::string old_contents[] = {read_file(paths[0]), read_file(paths[1])};
  const int open_files[] = {::open(paths[0].c_str(), O_RDWR), ::open(paths[1].c_str(), O_RDWR)};
  // A descriptor of -1 means that the path is used. After each failure, both files must have their
  // old bytes, wherever the error arose.
  const auto expect_failure = [&](int graph, int weights, size_t count = 100'000) {
    options.output_descriptor = graph;
    options.weights_descriptor = weights;
    EXPECT_FALSE(write_and_commit(2, count));
    EXPECT_TRUE(read_file(paths[0]) == old_contents[0] && read_file(paths[1]) == old_contents[1]) << messages;
  };
  {
    const FileSizeLimit full_disk;
    // First the weights alone go to an open file, then the graph does too. Files that are written
    // in place have no old copy to go back to, so lack of space must be noticed before they are
    // changed.
    expect_failure(-1, open_files[1]);
    expect_failure(open_files[0], open_files[1]);
  }
  options.weights_path = folder / "missing" / "weights";
  expect_failure(open_files[0], -1);
  options.weights_path = "/dev/null";
  // With no elements there is nothing to store in the weights, and the pair is still refused.
  expect_failure(-1, -1, 0);
  for (const int file : open_files) close(file);
}

TEST_F(OutputFiles, ReportWhatFailed) {
  ASSERT_TRUE(write_and_commit(1));
  options.output_path = folder / "missing" / "graph";
  EXPECT_FALSE(write_and_commit(2));
  EXPECT_EQ(messages,
            "VELT Graph Compile: failed to open file for writing with error: No such file or directoryfor path: " +
                options.output_path);

  options.output_path = folder / "graph";
  // A descriptor that can't be read is refused, and the file behind it keeps its value.
  options.output_descriptor = ::open(options.output_path.c_str(), O_WRONLY);
  EXPECT_FALSE(write_and_commit(2));
  EXPECT_EQ(read_constant_value(), 1);
  close(options.output_descriptor);
  options.output_descriptor = -1;

  messages.clear();
  // The other user must be able to create files in this folder, so that the refusal below comes
  // from the graph file's own permissions.
  fs::permissions(folder, fs::perms{0777});
  fs::permissions(options.output_path, fs::perms{0400});
  const uid_t user = geteuid();
  // Root becomes user 65534 for a while, and other users stay who they are. The user must be
  // switched back before the permissions of the graph file are restored, as that takes its owner
  // or root.
  ASSERT_EQ(seteuid(user ? user : 65534), 0);                  // root could write to all files
  EXPECT_FALSE(write_and_commit(2));
  const std::string protected_path = std::exchange(options.output_path, folder / "read-only");
  options.output_mode = 0400;
  // The second round must replace the file without write permission that the first round left.
  for (const int32_t value : {3, 4}) EXPECT_TRUE(write_and_commit(value) && read_constant_value() == value) << messages;
  fs::remove(std::exchange(options.output_path, protected_path));
  options.output_mode = 0600;
  ASSERT_EQ(seteuid(user), 0);
  fs::permissions(options.output_path, fs::perms{0600});
  // The successful writes in between add no message, so the text is that of the one refused write.
  EXPECT_EQ(messages, "VELT Graph Compile: failed to open file for writing with error: Permission deniedfor path: " +
                          options.output_path);
  EXPECT_EQ(read_constant_value(), 1);

  messages.clear();
  {
    const FileSizeLimit full_disk;
    EXPECT_FALSE(write_and_commit(2));
  }
  // The space is reserved before the contents are written, so the failure comes early and the old
  // file is untouched.
  EXPECT_EQ(messages, "VELT Graph Compile: failed to preallocate file with error: File too large for path: " +
                          options.output_path);
  EXPECT_EQ(read_constant_value(), 1);
  EXPECT_EQ(count_files(), 1u);
}

// A killed process can't clean up, so the file must be complete at each instant. The file isn't
// reset between rounds, and each child goes on from what the one before it left.
TEST_F(OutputFiles, SurviveKillsAtAnyMoment) {
  ASSERT_TRUE(write_and_commit(0));
  for (int round = 0; round < 200; ++round) {
    const pid_t child = fork();
    if (child == 0)
      for (int32_t i = 1;; ++i) write_and_commit(i);
    usleep(rand() % 3000);
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    // Which value is found depends on how far the child got. It matters just that the file is a
    // complete graph with one value throughout.
    ASSERT_TRUE(read_constant_value()) << "round " << round;
  }
}

}  // namespace
