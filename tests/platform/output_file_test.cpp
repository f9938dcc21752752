/*
 * Opens an output file while descriptor 2 is free, which open() would hand out first, and checks
 * that messages to standard error can't end up in the file.
 */
#include "platform/output_file.h"

#include "tests/support/files.h"

#include <gtest/gtest.h>

#include <unistd.h>

namespace velt::platform {
namespace {

TEST(OutputFile, GetsNoMessagesWhereStandardErrorIsClosed) {
  const test::TemporaryFolder folder;
  const int saved_stderr = dup(STDERR_FILENO);
  close(STDERR_FILENO);
  output_file file;
  const bool has_failed = file.open(folder.path / "new", 0600).has_value();
  const bool is_written = write(STDERR_FILENO, "message", 7) != -1;
  // Failed expectations can be printed only after this.
  dup2(saved_stderr, STDERR_FILENO);
  close(saved_stderr);
  EXPECT_FALSE(has_failed);
  EXPECT_FALSE(is_written);
}

}  // namespace
}  // namespace velt::platform
