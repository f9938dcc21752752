#include "platform/process_lock.h"

#include <gtest/gtest.h>

#include <pthread.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

namespace velt::platform {
namespace {

std::atomic<bool> is_making = false, forks = false;

int make_while_the_process_forks() {
  is_making = true;
  while (!forks) std::this_thread::yield();
  for (int i = 0; i < 10000; ++i) std::this_thread::yield();   // a fork that doesn't wait is over by then
  return 7;
}
int made() { return made_once<make_while_the_process_forks>(); }

TEST(ProcessLock, AForkedChildHasWhatAnotherThreadWasMaking) {
  { const process_lock first; }                        // so that the test's handler is called before the lock's
  pthread_atfork([] { forks = true; }, nullptr, nullptr);
  std::thread maker(made);
  while (!is_making) std::this_thread::yield();
  const pid_t child = fork();
  if (child == 0) {
    alarm(60);                                         // one that hangs ends as a failure
    _exit(made());
  }
  int status = -1;
  waitpid(child, &status, 0);
  maker.join();
  EXPECT_EQ(WEXITSTATUS(status), 7);
}

}  // namespace
}  // namespace velt::platform
