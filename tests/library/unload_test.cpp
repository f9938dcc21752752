// Loads the shared library at run time, as other programs do.
#include "platform/cores.h"

#include <velt/velt.h>

#include <gtest/gtest.h>

#include <dlfcn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>
#include <vector>

namespace {

// Runs a parallel job through functions fetched with dlsym, then closes the library while the
// threads that did the work still exist. Closing must succeed, yet the code those threads would
// wake up in must stay mapped.
TEST(Library, MayBeClosedWhileItsThreadsSleep) {
  if (velt::platform::physical_core_count() == 1) GTEST_SKIP() << "one core, no threads";
  void* library = dlopen(VELT_LIBRARY, RTLD_NOW | RTLD_LOCAL);
  ASSERT_NE(library, nullptr) << dlerror();
  const auto compile =
      reinterpret_cast<decltype(&VELTGraphCompileFromFile_v2)>(dlsym(library, "VELTGraphCompileFromFile_v2"));
  const auto execute = reinterpret_cast<decltype(&VELTGraphExecute_v2)>(dlsym(library, "VELTGraphExecute_v2"));

  const std::string model = testing::TempDir() + "many_exponentials.qef";
  std::ofstream(model) << "qef 1\nfunction main(x: fp32[1000000]) opset tza18 { y = exp(x: x) return y }";
  const velt_graph_t graph = compile(model.c_str(), nullptr, {});
  std::vector<float> x(1000000), y(x.size());
  // Output first, then input, each with its size in bytes: 1,000,000 floats * 4 = 4,000,000.
  velt_graph_argument_t arguments[] = {{y.data(), y.size() * 4}, {x.data(), x.size() * 4}};
  ASSERT_EQ(execute(graph, "main", 2, arguments, 0, nullptr), 0);
  // The input is all zeros and exp(0) is 1, so the last element shows that the far end of the
  // array was computed.
  EXPECT_EQ(y.back(), 1);
  std::free(const_cast<void*>(graph.data));
  std::filesystem::remove(model);

  // Linux lists one entry here per live thread of the process, so a count above 1 means that a
  // thread besides this one is left.
  const auto thread_count = std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
  EXPECT_GT(thread_count, 1) << "nothing ran in parallel: this shows nothing";
  EXPECT_EQ(dlclose(library), 0);
  // RTLD_NOLOAD never loads anything: it yields a handle only if the library is still resident
  // after dlclose.
  EXPECT_NE(dlopen(VELT_LIBRARY, RTLD_NOW | RTLD_NOLOAD), nullptr) << "the code of sleeping threads is gone";
}

// Ends a process with std::exit while four detached threads are compiling, and expects an ordinary
// exit with code 0.
TEST(Library, MayBeAtWorkWhenTheProcessEnds) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "sanitizers look at a process that ends, and want its threads to stand still";
#endif
  const std::string model = testing::TempDir() + "compiled_at_the_end.qef";
  std::ofstream(model) << "qef 1\nfunction main(x: fp32[4, 4]) opset tza18 { y = softmax(x: x, axis: 1) return y }";
  // Where the threads are at the moment of exit is a matter of timing, hence twenty attempts, each
  // in its own child process.
  for (int i = 0; i < 20; ++i) {
    const pid_t child = fork();
    if (child == 0) {
      void* library = dlopen(VELT_LIBRARY, RTLD_NOW | RTLD_LOCAL);
      const auto compile =
          reinterpret_cast<decltype(&VELTGraphCompileFromFile_v2)>(dlsym(library, "VELTGraphCompileFromFile_v2"));
      std::atomic<int> compiled = 0;
      for (int k = 0; k < 4; ++k)
        std::thread([&] {
          // The lambda refers to locals of the child. They stay valid to the end, because
          // std::exit does not unwind this stack frame.
          for (;; ++compiled) std::free(const_cast<void*>(compile(model.c_str(), nullptr, {}).data));
        }).detach();
      while (compiled < 10) std::this_thread::yield();
      // Unlike _exit, this runs static destructors and exit handlers while the threads go on
      // compiling.
      std::exit(0);
    }
    // Stays nonzero if waitpid fails. A child killed by a signal also gives a nonzero status.
    int status = -1;
    waitpid(child, &status, 0);
    ASSERT_EQ(status, 0);
  }
  std::filesystem::remove(model);
}

}  // namespace
