// What the default, a thread per core, gains or costs on machines that aren't idle. Each line compares a model with the
// same one for a single thread, in one situation: the mean of its runs and that of the slowest twentieth, as ratios.
// A part of "model/situation" as the argument chooses lines. LD_PRELOAD takes another build of the library:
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
constexpr auto warm_up = std::chrono::milliseconds(100), time_of_runs = std::chrono::milliseconds(80);
constexpr int rounds = 8;                          // in new programs each: cores are never shared the same way

struct situation {
  const char* name;
  int copies = 1;                                  // of the measured program, at once
  int busy = 0;                                    // other programs that compute without end
  int cores = 0;                                   // a limit of processor time for all copies, or 0
};
constexpr situation situations[] = {{"idle"},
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
       networks::writer w(c);
       w.begin({{"x", {1024, 1024}}});
       return w.finish({w.linear("x", 1024, 1024)});
     }}};

// A process that ends with this one, however that ends.
template <class F> pid_t start(F&& program) {
  const pid_t parent = getpid(), child = fork();
  if (child != 0) return child;
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  if (getppid() == parent) program();
  _exit(0);
}

// Lets this process and those that it will start have as much time as `cores` cores, as in a container.
bool limit_time(int cores) {
  const std::string group = "/sys/fs/cgroup/cpu/velt-bench";
  mkdir(group.c_str(), 0755);
  std::ofstream quota(group + "/cpu.cfs_quota_us"), members(group + "/cgroup.procs");
  quota << cores * 100000 << std::flush;
  members << getpid() << std::flush;
  return quota && members;
}

struct run_times {                                 // of all copies
  std::atomic<size_t> count;
  double seconds[1 << 20];
};

void run_graph(velt_graph_t graph, run_times& times) {
  const velt_graph_context_t context = VELTGraphContextMake(graph);
  constexpr size_t most_bytes = size_t{4} << 20;
  std::vector<velt_graph_argument_t> arguments(VELTGraphGetArgumentCount(graph, "main"));
  for (velt_graph_argument_t& argument : arguments) argument = {std::calloc(1, most_bytes), most_bytes};
  const auto begin = clock::now();
  for (auto last = begin; last < begin + warm_up + time_of_runs;) {
    if (VELTGraphContextExecute_v2(context, "main", arguments.size(), arguments.data(), 0, nullptr) != 0) return;
    const std::chrono::duration<double> taken = clock::now() - last;
    if (last > begin + warm_up) times.seconds[times.count++] = taken.count();
    last = clock::now();
  }
}

struct result {
  double mean = 0, slowest = 0;                    // of all runs, and of the slowest twentieth
};

void measure(velt_graph_t graph, const situation& where, run_times& times) {
  std::vector<pid_t> busy, copies;
  for (int i = 0; i < where.busy; ++i)
    busy.push_back(start([] { for (volatile bool on = true; on;) {} }));
  for (int i = 0; i < where.copies; ++i)
    copies.push_back(start([&] { if (!where.cores || limit_time(where.cores)) run_graph(graph, times); }));
  for (const pid_t copy : copies) waitpid(copy, nullptr, 0);
  for (const pid_t program : busy) kill(program, SIGKILL), waitpid(program, nullptr, 0);
}

result read_result(run_times& times) {
  const size_t count = times.count;
  const auto mean_of = [&](size_t n) {
    return std::accumulate(times.seconds, times.seconds + n, 0.0) / static_cast<double>(n);
  };
  std::sort(times.seconds, times.seconds + count, std::greater());
  return count ? result{mean_of(count), mean_of((count + 19) / 20)} : result{};
}

velt_graph_t compile(const model& of, bool single_thread) {
  const auto context = QEF::QEFContext::Make();
  RegisterOpsets(*context);
  const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
  VELTGraphCompileOptionsSetTargetSingleThread(options, single_thread);
  const velt_graph_t graph = GraphCompile(*of.make(context), "main", options);
  VELTGraphCompileOptionsDestroy(options);
  return graph;
}

int run(const std::string& wanted) {
  run_times* const times = static_cast<run_times*>(      // by single_thread
      mmap(nullptr, 2 * sizeof(run_times), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  std::printf("%-28s %10s %10s %8s %8s\n", "", "1 thread", "default", "mean", "slowest");
  for (const model& of : models) {
    velt_graph_t graphs[2] = {};                   // by single_thread
    for (const situation& where : situations) {
      const std::string name = std::string(of.name) + "/" + where.name;
      if (name.find(wanted) == std::string::npos) continue;
      times[false].count = times[true].count = 0;
      for (int round = 0; round < rounds; ++round)
        for (const bool single_thread : {true, false}) {
          if (!graphs[single_thread].data) graphs[single_thread] = compile(of, single_thread);
          measure(graphs[single_thread], where, times[single_thread]);
        }
      const result several = read_result(times[false]), one = read_result(times[true]);
      std::printf("%-28s %7.2f ms %7.2f ms %8.2f %8.2f\n", name.c_str(), one.mean * 1e3, several.mean * 1e3,
                  several.mean / one.mean, several.slowest / one.slowest);
      std::fflush(stdout);
    }
  }
  return 0;
}

}  // namespace
}  // namespace velt

int main(int count, char** arguments) { return velt::run(count > 1 ? arguments[1] : ""); }
