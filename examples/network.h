/* What the training examples share: descriptors, and parameters that learn with Adam. Also compiles as C++20. */
#include <velt/velt.h>

#include <stdlib.h>

/* Members that aren't named here become 0, including any sizes after the second, so layouts with
   more dimensions need them set afterwards. */
static inline VELTNDArrayDescriptor array(VELTDataLayout layout, size_t size0, size_t size1, void* data) {
  return (VELTNDArrayDescriptor){
    .layout = layout, .size = {size0, size1}, .data = data, .data_type = VELTDataTypeFloat32};
}
static inline VELTNDArrayDescriptor vector(size_t size, void* data) {
  return array(VELTDataLayoutVector, size, 0, data);
}

/* Filters made with `in_place` read the values here, so they see every step. */
typedef struct { size_t size; float *values, *gradient, *moments[2]; } parameter;
/* With this flag a filter keeps using the caller's arrays, so they must outlive it. */
static const filter_parameters in_place = {.flags = VELTFlagsUseClientPtr};

/* A single zeroed block holds the values, the gradient and Adam's two moments, in this order.
   Freeing `values` therefore frees everything. Returns nonzero on failure. */
static inline int make_parameter(parameter* p, VELTRandomGenerator random, size_t size, float deviation) {
  float* const memory = (float*)calloc(4 * size, sizeof *memory);
  *p = (parameter){size, memory, memory + size, {memory + 2 * size, memory + 3 * size}};
  const VELTNDArrayDescriptor values = vector(size, p->values);
  return !memory || (deviation > 0 && VELTRandomFillNormalFloat(random, &values, 0, deviation));
}

/* Updates the values and moments in place. Steps count from 1, because Adam divides by 1 -
   beta^step, which would be 0 at step 0. */
static inline int learn(parameter* p, size_t count, int step, float rate) {
  const optimizer_adam_fields adam = {.learning_rate = rate,
                                      .beta1 = 0.9f,
                                      .beta2 = 0.999f,
                                      .time_step = (float)step,
                                      .epsilon = 1e-8f,
                                      .gradient_scale = 1};
  int failure = 0;
  /* After a failure, the parameters before the failing one have already been updated. */
  for (size_t i = 0; i < count && !failure; ++i) {
    VELTNDArrayDescriptor values = vector(p[i].size, p[i].values), first = vector(p[i].size, p[i].moments[0]),
                          second = vector(p[i].size, p[i].moments[1]);
    const VELTNDArrayDescriptor gradient = vector(p[i].size, p[i].gradient), *gradients[] = {&gradient};
    VELTNDArrayDescriptor *parameters[] = {&values}, *accumulators[] = {&first, &second};
    failure = VELTOptimizerStep(VELTOptimizerFunctionAdam, &adam, 1, parameters, gradients, accumulators);
  }
  return failure;
}
