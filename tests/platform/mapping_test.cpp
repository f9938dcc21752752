/*
 * Forks while another thread keeps asking whether a file is mapped, and checks that each child
 * gets its own answer instead of waiting for a thread that it doesn't have.
 */
#include "platform/mapping.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <thread>

namespace velt::platform {
namespace {

TEST(Mapping, AForkedChildDoesNotWaitForItsParentsThreads) {
  const int file = open("README.md", O_RDONLY);
  EXPECT_FALSE(is_file_mapped(file));
  std::atomic<bool> stop = false;
  std::thread busy([&] { while (!stop) is_file_mapped(file); });
  int failures = 0;
  for (int i = 0; i < 50 && failures == 0; ++i) {
    const pid_t child = fork();
    if (child == 0) {
      alarm(60);                                       // a child that hangs is killed and counts as a failure
      // The answer becomes the exit status, so only `false` gives the 0 that counts as success.
      _exit(is_file_mapped(file));
    }
    int status = -1;
    waitpid(child, &status, 0);
    failures += status != 0;
  }
  stop = true;
  busy.join();
  close(file);
  EXPECT_EQ(failures, 0);
}

}  // namespace
}  // namespace velt::platform
