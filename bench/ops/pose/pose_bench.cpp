// A step of the pose network, compared with a copy of its weights, all of which each step reads.
#include "bench/support/arrays.h"

#include <velt/pose.h>

#include <cstdlib>

namespace velt::bench {
namespace {

BENCHMARK(copy)->Arg(614400)->Arg(155456);

void pose_step(benchmark::State& state) {
  const array<float> x(size_t{1} << 18, -0.05f, 0.05f);
  const float* const w = x.data.get();
  void* const blob = std::aligned_alloc(256, VELTPose_C_allocation_size_bytes);
  const bool is_large = state.range(0) == 128;
  (is_large ? VELTPoseInitFromPointers : VELTPose384InitFromPointers)(blob, w, w, w, w, w, w, w, w, w, w, w, w, w, w, w,
                                                                       w);
  float h[384] = {}, c[384] = {}, y[48];
  for (auto _ : state) VELTPoseExecute(h, c, y, h, c, w, blob);
  std::free(blob);
  report_throughput(state, is_large ? 609860 : 155456, sizeof(float));
}
BENCHMARK(pose_step)->Arg(128)->Arg(64);

}  // namespace
}  // namespace velt::bench
