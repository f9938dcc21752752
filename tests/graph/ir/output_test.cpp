// Graph files appear as a whole or not at all.
#include "tests/support/files.h"
#include "tests/support/hand_made_graph.h"

#include "graph/ir/options.h"
#include "graph/ir/output_image.h"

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

// Stands in for a full disk.
class SmallFilesOnly {
 public:
  SmallFilesOnly() {
    std::signal(SIGXFSZ, SIG_IGN);
    getrlimit(RLIMIT_FSIZE, &before_);
    const rlimit small{100'000, before_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
  }
  ~SmallFilesOnly() { setrlimit(RLIMIT_FSIZE, &before_); }

 private:
  rlimit before_;
};

class OutputFiles : public testing::Test {
 protected:
  OutputFiles() {
    options.output_path = folder / "graph";
    options.fsync_barrier = false;
    options.message_user_data = &messages;
    options.message_callback = [](uint32_t, const char* text, const char*, void* all) {
      *static_cast<std::string*>(all) += text;
    };
  }

  // Writes a graph whose only constant holds `value` many times, up to its last step.
  IR::Outputs begin(int32_t value, size_t count = 100'000) {
    HandMadeGraph graph;
    auto* data = graph.constant<int32_t>({int64_t(count)}, std::vector(count, value));
    graph.call(0x7fff, {graph.output("z", VELTDataTypeInt32, {int64_t(count)})}, {data});
    graph.builder.separate_weights = options.separates_weights();
    return IR::write_outputs(graph.arranged(), options);
  }
  bool write(int32_t value, size_t count = 100'000) {
    const IR::Outputs outputs = begin(value, count);
    return outputs.graph && IR::commit_outputs(*outputs.graph, outputs.weights.get());
  }

  static std::string read(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // The value in the file's constant, or nothing when the file is no whole graph.
  std::optional<int32_t> value() const {
    const std::string file = read(options.output_path);
    std::vector<uint64_t> aligned(file.size() / 8 + 1);
    std::memcpy(aligned.data(), file.data(), file.size());
    GraphView view;
    init_graph_view(view, aligned.data(), file.size());
    if (view.status != ViewStatus::valid) return std::nullopt;
    const auto* data = reinterpret_cast<const int32_t*>(view.data_section.data());
    const size_t count = view.weights_size_needed / 4;
    return std::all_of(data, data + count, [&](int32_t each) { return each == data[0]; }) ? std::optional(data[0])
                                                                                          : std::nullopt;
  }
  size_t files() const { return std::distance(fs::directory_iterator(folder), {}); }

  const TemporaryFolder temporary;
  const fs::path& folder = temporary.path;
  std::string messages;
  GraphOptionsInternal options;
};

TEST_F(OutputFiles, ReplaceTheOldFileOnlyWhenComplete) {
  options.fsync_barrier = true;
  ASSERT_TRUE(write(1));
  fs::create_symlink("graph", folder / "link");
  const fs::path file = options.output_path;
  options.output_path = folder / "link";                       // the link stays, what it leads to changes
  HandMadeGraph graph;
  graph.output("z", VELTDataTypeInt32, {});
  {
    IR::Outputs unfinished = IR::write_outputs(graph.arranged(), options);
    ASSERT_TRUE(unfinished.graph);
    EXPECT_EQ(value(), 1);
  }
  EXPECT_EQ(value(), 1);
  ASSERT_TRUE(write(2));
  EXPECT_TRUE(fs::is_symlink(folder / "link"));
  EXPECT_EQ(value(), 2);
  EXPECT_EQ(files(), 2u);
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
  ASSERT_TRUE(write(3));
  EXPECT_EQ(fcntl(descriptor, F_GETFD), 0) << "the caller's file stays open";
  EXPECT_EQ(value(), 3);

  fs::remove(options.output_path);
  options.output_path = "/proc/self/fd/" + std::to_string(descriptor);
  options.output_descriptor = -1;
  ASSERT_TRUE(write(4));
  EXPECT_EQ(value(), 4);
  EXPECT_EQ(files(), 0u);
  close(descriptor);
}

TEST_F(OutputFiles, KeepWeightsApart) {
  options.weights_path = folder / "weights";
  ASSERT_TRUE(write(5, 1000));
  const std::string weights = read(options.weights_path);
  ASSERT_EQ(weights.size(), 4000u);
  EXPECT_EQ(weights[3996], 5);

  options.weights_path = folder / "." / "graph";
  EXPECT_FALSE(write(6));
  EXPECT_EQ(messages, "the graph and its weights cannot be written to the same file");
  EXPECT_EQ(read(folder / "weights"), weights);
}

// It would run, and answer something else.
TEST_F(OutputFiles, LeaveNoGraphBesideOtherWeights) {
  options.weights_path = folder / "weights";
  ASSERT_TRUE(write(1));
  options.weights_descriptor = ::open(options.weights_path.c_str(), O_RDWR);
  EXPECT_TRUE(begin(2).weights);
  EXPECT_FALSE(fs::exists(options.output_path));
  close(options.weights_descriptor);

  options.weights_descriptor = -1;
  options.output_descriptor = ::open(options.output_path.c_str(), O_RDWR | O_CREAT, 0600);
  const IR::Outputs outputs = begin(3);
  fs::remove(options.weights_path);
  fs::create_directory(options.weights_path);                  // the new weights can't take this place
  EXPECT_FALSE(IR::commit_outputs(*outputs.graph, outputs.weights.get()));
  EXPECT_EQ(reinterpret_cast<const IR::SerializedHeader*>(outputs.graph->data())->magic, ~IR::magic);
  close(options.output_descriptor);
}

TEST_F(OutputFiles, KeepTheOldPairUnlessBothCanBeWritten) {
  options.weights_path = folder / "weights";
  ASSERT_TRUE(write(1, 1000));
  const std::string places[] = {options.output_path, options.weights_path};
  const std::string old[] = {read(places[0]), read(places[1])};
  const int open_files[] = {::open(places[0].c_str(), O_RDWR), ::open(places[1].c_str(), O_RDWR)};
  const auto fails = [&](int graph, int weights, size_t count = 100'000) {
    options.output_descriptor = graph;
    options.weights_descriptor = weights;
    EXPECT_FALSE(write(2, count));
    EXPECT_TRUE(read(places[0]) == old[0] && read(places[1]) == old[1]) << messages;
  };
  {
    const SmallFilesOnly full_disk;
    fails(-1, open_files[1]);
    fails(open_files[0], open_files[1]);
  }
  options.weights_path = folder / "missing" / "weights";
  fails(open_files[0], -1);
  options.weights_path = "/dev/null";
  fails(-1, -1, 0);
  for (const int file : open_files) close(file);
}

TEST_F(OutputFiles, ReportWhatFailed) {
  ASSERT_TRUE(write(1));
  options.output_path = folder / "missing" / "graph";
  EXPECT_FALSE(write(2));
  EXPECT_EQ(messages,
            "VELT Graph Compile: failed to open file for writing with error: No such file or directoryfor path: " +
                options.output_path);

  options.output_path = folder / "graph";
  options.output_descriptor = ::open(options.output_path.c_str(), O_WRONLY);
  EXPECT_FALSE(write(2));
  EXPECT_EQ(value(), 1);
  close(options.output_descriptor);
  options.output_descriptor = -1;

  messages.clear();
  fs::permissions(folder, fs::perms{0777});
  fs::permissions(options.output_path, fs::perms{0400});
  const uid_t user = geteuid();
  ASSERT_EQ(seteuid(user ? user : 65534), 0);                  // root may write everywhere
  EXPECT_FALSE(write(2));
  const std::string protected_path = std::exchange(options.output_path, folder / "read-only");
  options.output_mode = 0400;
  for (const int32_t each : {3, 4}) EXPECT_TRUE(write(each) && value() == each) << messages;
  fs::remove(std::exchange(options.output_path, protected_path));
  options.output_mode = 0600;
  ASSERT_EQ(seteuid(user), 0);
  fs::permissions(options.output_path, fs::perms{0600});
  EXPECT_EQ(messages, "VELT Graph Compile: failed to open file for writing with error: Permission deniedfor path: " +
                          options.output_path);
  EXPECT_EQ(value(), 1);

  messages.clear();
  {
    const SmallFilesOnly full_disk;
    EXPECT_FALSE(write(2));
  }
  EXPECT_EQ(messages, "VELT Graph Compile: failed to preallocate file with error: File too large for path: " +
                          options.output_path);
  EXPECT_EQ(value(), 1);
  EXPECT_EQ(files(), 1u);
}

TEST_F(OutputFiles, SurviveKillsAtAnyMoment) {
  ASSERT_TRUE(write(0));
  for (int round = 0; round < 200; ++round) {
    const pid_t child = fork();
    if (child == 0)
      for (int32_t i = 1;; ++i) write(i);
    usleep(rand() % 3000);
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    ASSERT_TRUE(value()) << "round " << round;
  }
}

}  // namespace
