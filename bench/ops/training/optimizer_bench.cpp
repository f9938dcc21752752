// An optimizer's step beside a plain copy: both should do nothing but move memory.
#include "bench/support/arrays.h"

#include <velt/training.h>

namespace velt::bench {
namespace {

BENCHMARK(copy)->Arg(in_memory);

VELTNDArrayDescriptor vector_of(const array<float>& x) {
  VELTNDArrayDescriptor d{};
  d.layout = VELTDataLayoutVector;
  d.data_type = VELTDataTypeFloat32;
  d.size[0] = x.n;
  d.data = x.data.get();
  return d;
}

void adam_step(benchmark::State& state) {
  const array<float> x(in_memory, -1, 1), g(in_memory, -1, 1), first(in_memory, 0, 0), second(in_memory, 0, 0);
  VELTNDArrayDescriptor of_x = vector_of(x), of_first = vector_of(first), of_second = vector_of(second);
  const VELTNDArrayDescriptor of_g = vector_of(g);
  VELTNDArrayDescriptor *parameters[] = {&of_x}, *moments[] = {&of_first, &of_second};
  const VELTNDArrayDescriptor* gradients[] = {&of_g};
  optimizer_adam_fields fields{};
  fields.learning_rate = 0.001f, fields.beta1 = 0.9f, fields.beta2 = 0.999f, fields.epsilon = 1e-8f;
  fields.time_step = fields.gradient_scale = 1;
  for (auto _ : state) VELTOptimizerStep(VELTOptimizerFunctionAdam, &fields, 1, parameters, gradients, moments);
  count(state, x.n, 7 * sizeof(float));          // four arrays are read, three written
}
BENCHMARK(adam_step)->UseRealTime();

}  // namespace
}  // namespace velt::bench
