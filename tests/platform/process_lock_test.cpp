#include "platform/process_lock.h"

#include <gtest/gtest.h>

#include <pthread.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

namespace velt::platform {
namespace {

std::atomic<bool> is_making = false, has_forked = false;

int make_while_the_process_forks() {
  is_making = true;
  for (int i = 0; i < 10000 && !has_forked; ++i) usleep(1000);
  return has_forked ? 7 : 0;                           // a fork waits for nobody, who might be waiting for it
}
int made() { return lazy_static<make_while_the_process_forks>(); }

TEST(ProcessLock, AForkedChildHasWhatAnotherThreadWasMaking) {
  pthread_atfork(nullptr, nullptr, [] {                // the program's own handler may be the first one there
    alarm(60);                                         // a child that hangs ends as a failure
    const process_lock lock;
  });
  std::thread maker(made);
  while (!is_making) std::this_thread::yield();
  const pid_t child = fork();
  has_forked = true;
  if (child == 0) _exit(made());
  int status = -1;
  waitpid(child, &status, 0);
  maker.join();
  EXPECT_EQ(WEXITSTATUS(status), 7);
}

}  // namespace
}  // namespace velt::platform
