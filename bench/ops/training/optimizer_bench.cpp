// A step of the Adam optimizer, compared with a plain copy: memory bandwidth should limit both.
#include "bench/support/arrays.h"

#include <velt/training.h>

namespace velt::bench {
namespace {

// The copy and the optimizer step use arrays of the same length, far larger than `in_cache`, and
// report bytes read plus bytes written. Adam receives a parameter, its gradient and two moments
// through descriptors that refer to the arrays without owning them, so the arrays must outlive the
// loop.
BENCHMARK(copy)->Arg(in_memory);

VELTNDArrayDescriptor vector_descriptor(const array<float>& x) {
  VELTNDArrayDescriptor d{};
  d.layout = VELTDataLayoutVector;
  d.data_type = VELTDataTypeFloat32;
  d.size[0] = x.n;
  d.data = x.data.get();
  return d;
}

void adam_step(benchmark::State& state) {
  const array<float> x(in_memory, -1, 1), gradient(in_memory, -1, 1), first_moment(in_memory, 0, 0),
      second_moment(in_memory, 0, 0);
  VELTNDArrayDescriptor x_descriptor = vector_descriptor(x), first_descriptor = vector_descriptor(first_moment),
                        second_descriptor = vector_descriptor(second_moment);
  const VELTNDArrayDescriptor gradient_descriptor = vector_descriptor(gradient);
  // With a single parameter, the moments are one first moment followed by one second moment.
  VELTNDArrayDescriptor *parameters[] = {&x_descriptor}, *moments[] = {&first_descriptor, &second_descriptor};
  const VELTNDArrayDescriptor* gradients[] = {&gradient_descriptor};
  optimizer_adam_fields fields{};
  fields.learning_rate = 0.001f, fields.beta1 = 0.9f, fields.beta2 = 0.999f, fields.epsilon = 1e-8f;
  fields.time_step = fields.gradient_scale = 1;
  for (auto _ : state) VELTOptimizerStep(VELTOptimizerFunctionAdam, &fields, 1, parameters, gradients, moments);
  // That is 28 bytes per element, or about 470 MB per step for 2^24 elements.
  report_throughput(state, x.n, 7 * sizeof(float));          // four arrays are read, and three are written
}
BENCHMARK(adam_step)->UseRealTime();

}  // namespace
}  // namespace velt::bench
