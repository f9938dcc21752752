/* Random numbers, dropout and Gumbel noise. The layers are not built yet: every function refuses, and the records
   get their fields with them. */
#ifndef VELT_RANDOM_H
#define VELT_RANDOM_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct dropout_layer_parameters dropout_layer_parameters;

/* A generator. Calls with the same one wait for each other. */
typedef void* VELTRandomGenerator;
typedef uint32_t VELTRandomGeneratorMethod;
VELT_API VELTRandomGenerator VELTCreateRandomGenerator(VELTRandomGeneratorMethod method,
                                                       const filter_parameters* parameters);
VELT_API VELTRandomGenerator VELTCreateRandomGeneratorWithSeed(VELTRandomGeneratorMethod method, uint64_t seed,
                                                               const filter_parameters* parameters);
VELT_API void VELTDestroyRandomGenerator(VELTRandomGenerator generator);
VELT_API size_t VELTRandomGeneratorStateSize(VELTRandomGenerator generator);
VELT_API int VELTRandomGeneratorGetState(VELTRandomGenerator generator, size_t size, void* state);
VELT_API int VELTRandomGeneratorSetState(VELTRandomGenerator generator, size_t size, const void* state);

VELT_API int VELTRandomFillUniformFloat(VELTRandomGenerator generator, const VELTNDArrayDescriptor* out, float low,
                                        float high);
VELT_API int VELTRandomFillUniformInt(VELTRandomGenerator generator, const VELTNDArrayDescriptor* out, int64_t low,
                                      int64_t high);
VELT_API int VELTRandomFillNormalFloat(VELTRandomGenerator generator, const VELTNDArrayDescriptor* out, float mean,
                                       float standard_deviation);
VELT_API int VELTRandomFillCategoricalFloat(VELTRandomGenerator generator, const VELTNDArrayDescriptor* out,
                                            const VELTNDArrayDescriptor* probabilities, bool log_probabilities);

VELT_API VELTFilter VELTFilterCreateLayerDropout(const dropout_layer_parameters* layer,
                                                 const filter_parameters* parameters);

/* Adds Gumbel noise to K values and writes S choices. The noise buffer and its counter may be null. */
VELT_API int VELTGumbelMax(float* output, size_t S, const float* input, size_t K, float* noise, uint64_t* counter,
                           float alpha, float beta, size_t noise_size);
VELT_API void VELTInitGumbel(uint64_t seed);

#ifdef __cplusplus
}
#endif
#endif
