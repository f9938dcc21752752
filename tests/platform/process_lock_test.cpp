#include "platform/process_lock.h"

#include <gtest/gtest.h>

#include <pthread.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

namespace velt::platform {
namespace {

std::atomic<bool> is_initializing = false, has_forked = false;

int initialize_during_fork() {
  is_initializing = true;
  for (int i = 0; i < 10000 && !has_forked; ++i) usleep(1000);
  return has_forked ? 7 : 0;                           // fork() doesn't wait for threads that may wait for it
}
int get_value() { return lazy_static<initialize_during_fork>(); }

TEST(ProcessLock, AForkedChildHasWhatAnotherThreadWasMaking) {
  pthread_atfork(nullptr, nullptr, [] {                // the program's fork handler may run before those of the library
    alarm(60);                                         // a child that hangs is killed and counts as a failure
    const process_lock lock;
  });
  std::thread initializer(get_value);
  while (!is_initializing) std::this_thread::yield();
  const pid_t child = fork();
  has_forked = true;
  if (child == 0) _exit(get_value());
  int status = -1;
  waitpid(child, &status, 0);
  initializer.join();
  EXPECT_EQ(WEXITSTATUS(status), 7);
}

}  // namespace
}  // namespace velt::platform
