// Measures whether the default, a thread per core, is faster than a single thread on machines that aren't idle. Each
// line has the results of a model under a system load: the time with the default divided by the time on a single
// thread, for the mean of all runs and for the mean of the slowest twentieth.
//
// The argument selects lines whose names, "model/load", contain it. LD_PRELOAD selects another build of the library:
//   LD_PRELOAD=/other/build/libvelt.so build-bench/bench/bench_threads "detector/four copies"
#include "tests/support/networks.h"

#include <velt/velt.hpp>

#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <functional>
#include <numeric>

namespace velt {
namespace {

using clock = std::chrono::steady_clock;
constexpr auto warm_up = std::chrono::milliseconds(100), measured_time = std::chrono::milliseconds(80);
constexpr int rounds = 8;                          // in new processes each, since the scheduler distributes cores
                                                   // differently each time

struct system_load {
  const char* name;
  int process_count = 1;                           // number of processes that run the model at the same time
  int busy_process_count = 0;                      // number of other processes that keep a core busy
  int core_limit = 0;                              // limit of processor time for all measured processes, in cores; 0
                                                   // for no limit
};
constexpr system_load loads[] = {{"idle"},
                                 {"two copies", 2},
                                 {"four copies", 4},
                                 {"one busy core", 1, 1},
                                 {"four busy cores", 1, 4},
                                 {"eight busy cores", 1, 8},
                                 {"24 busy programs", 1, 24},
                                 {"time of two cores", 1, 0, 2}};

struct model {
  const char* name;
  std::function<networks::program(const networks::context&)> make;
};
const model models[] = {
    {"mesh", [](const auto& c) { return networks::mobile_images(c, 1, 128, 4, 468); }},
    {"detector", [](const auto& c) { return networks::text_detector(c, 320, 16); }},
    {"encoder", [](const auto& c) { return networks::encoder(c, 128, 384, 6, 6); }},
    {"product", [](const auto& c) {
       networks::network_builder w(c);
       w.begin({{"x", {1024, 1024}}});
       return w.finish({w.linear("x", 1024, 1024)});
     }}};

// Runs `program` in a new process, which is killed when this process ends.
template <class F> pid_t start_process(F&& program) {
  const pid_t parent = getpid(), child = fork();
  if (child != 0) return child;
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  if (getppid() == parent) program();
  _exit(0);
}

// Limits the processor time of this process and its children to that of `cores` cores, as in a container.
bool limit_cpu_time(int cores) {
  const std::string group = "/sys/fs/cgroup/cpu/velt-bench";
  mkdir(group.c_str(), 0755);
  std::ofstream quota(group + "/cpu.cfs_quota_us"), processes(group + "/cgroup.procs");
  quota << cores * 100000 << std::flush;
  processes << getpid() << std::flush;
  return quota && processes;
}

struct run_times {                                 // of all measured processes
  std::atomic<size_t> count;
  double seconds[1 << 20];
};

void run_graph(velt_graph_t graph, run_times& times) {
  const velt_graph_context_t context = VELTGraphContextMake(graph);
  constexpr size_t max_bytes = size_t{4} << 20;
  std::vector<velt_graph_argument_t> arguments(VELTGraphGetArgumentCount(graph, "main"));
  for (velt_graph_argument_t& argument : arguments) argument = {std::calloc(1, max_bytes), max_bytes};
  const auto begin = clock::now();
  for (auto run_start = begin; run_start < begin + warm_up + measured_time;) {
    if (VELTGraphContextExecute_v2(context, "main", arguments.size(), arguments.data(), 0, nullptr) != 0) return;
    const std::chrono::duration<double> duration = clock::now() - run_start;
    if (run_start > begin + warm_up) times.seconds[times.count++] = duration.count();
    run_start = clock::now();
  }
}

struct result {
  double mean = 0, slowest_mean = 0;               // in seconds, of all runs and of the slowest twentieth
};

void measure(velt_graph_t graph, const system_load& load, run_times& times) {
  std::vector<pid_t> busy_processes, measured_processes;
  for (int i = 0; i < load.busy_process_count; ++i)
    busy_processes.push_back(start_process([] { for (volatile bool is_running = true; is_running;) {} }));
  for (int i = 0; i < load.process_count; ++i)
    measured_processes.push_back(start_process([&] {
      if (!load.core_limit || limit_cpu_time(load.core_limit)) run_graph(graph, times);
    }));
  for (const pid_t process : measured_processes) waitpid(process, nullptr, 0);
  for (const pid_t process : busy_processes) kill(process, SIGKILL), waitpid(process, nullptr, 0);
}

result read_result(run_times& times) {
  const size_t count = times.count;
  const auto mean_of_first = [&](size_t n) {
    return std::accumulate(times.seconds, times.seconds + n, 0.0) / static_cast<double>(n);
  };
  std::sort(times.seconds, times.seconds + count, std::greater());
  return count ? result{mean_of_first(count), mean_of_first((count + 19) / 20)} : result{};
}

velt_graph_t compile_model(const model& source, bool single_thread) {
  const auto context = QEF::QEFContext::Make();
  RegisterOpsets(*context);
  const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
  VELTGraphCompileOptionsSetTargetSingleThread(options, single_thread);
  const velt_graph_t graph = GraphCompile(*source.make(context), "main", options);
  VELTGraphCompileOptionsDestroy(options);
  return graph;
}

int run_benchmarks(const std::string& filter) {
  run_times* const times = static_cast<run_times*>(      // index: single_thread
      mmap(nullptr, 2 * sizeof(run_times), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  std::printf("%-28s %10s %10s %8s %8s\n", "", "1 thread", "default", "mean", "slowest");
  for (const model& tested_model : models) {
    velt_graph_t graphs[2] = {};                   // index: single_thread
    for (const system_load& load : loads) {
      const std::string name = std::string(tested_model.name) + "/" + load.name;
      if (name.find(filter) == std::string::npos) continue;
      times[false].count = times[true].count = 0;
      for (int round = 0; round < rounds; ++round)
        for (const bool single_thread : {true, false}) {
          if (!graphs[single_thread].data) graphs[single_thread] = compile_model(tested_model, single_thread);
          measure(graphs[single_thread], load, times[single_thread]);
        }
      const result default_result = read_result(times[false]), single_thread_result = read_result(times[true]);
      std::printf("%-28s %7.2f ms %7.2f ms %8.2f %8.2f\n", name.c_str(), single_thread_result.mean * 1e3,
                  default_result.mean * 1e3, default_result.mean / single_thread_result.mean,
                  default_result.slowest_mean / single_thread_result.slowest_mean);
      std::fflush(stdout);
    }
  }
  return 0;
}

}  // namespace
}  // namespace velt

int main(int count, char** arguments) { return velt::run_benchmarks(count > 1 ? arguments[1] : ""); }
