/* Random numbers, dropout and Gumbel noise. The same seed gives the same numbers on every processor and for any number
   of threads. */
#ifndef VELT_RANDOM_H
#define VELT_RANDOM_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct dropout_layer_parameters {
  VELTNDArrayDescriptor i_desc, o_desc; /* of one item: fp32, fp16 or bf16, alike; both calls may work in place */
  float rate;                           /* elements become 0 with this probability; the others grow by 1 / (1 - rate) */
  uint32_t seed;
  uint8_t shared_axes_mask;             /* bit k: what differs only along size[k] shares its fate; a row-major matrix
                                           has the two bits the other way round */
} dropout_layer_parameters;

/* A generator. Calls with the same one wait for each other. */
typedef void* VELTRandomGenerator;
typedef uint32_t VELTRandomGeneratorMethod;
enum {
  VELTRandomGeneratorMethodKeystream = 0, /* AES-128 in counter mode */
  VELTRandomGeneratorMethodPCG32 = 1000
};
VELT_API VELTRandomGenerator VELTCreateRandomGenerator(VELTRandomGeneratorMethod method,
                                                       const filter_parameters* parameters);
VELT_API VELTRandomGenerator VELTCreateRandomGeneratorWithSeed(VELTRandomGeneratorMethod method, uint64_t seed,
                                                               const filter_parameters* parameters);
VELT_API void VELTDestroyRandomGenerator(VELTRandomGenerator generator);
VELT_API size_t VELTRandomGeneratorStateSize(VELTRandomGenerator generator);
VELT_API int VELTRandomGeneratorGetState(VELTRandomGenerator generator, size_t size, void* state);
VELT_API int VELTRandomGeneratorSetState(VELTRandomGenerator generator, size_t size, const void* state);

/* Fills answer -1, with nothing written and nothing drawn, for a range or a type that they don't take. Integers lie
   below `high`, and below the largest value of their type. For fp16 and bf16, both parameters must be numbers that the
   type holds exactly. */
VELT_API int VELTRandomFillUniformFloat(VELTRandomGenerator generator, const VELTNDArrayDescriptor* out, float low,
                                        float high);
VELT_API int VELTRandomFillUniformInt(VELTRandomGenerator generator, const VELTNDArrayDescriptor* out, int64_t low,
                                      int64_t high);
VELT_API int VELTRandomFillNormalFloat(VELTRandomGenerator generator, const VELTNDArrayDescriptor* out, float mean,
                                       float standard_deviation);
/* Rows of choices, from rows of probabilities or logits that need not add up to 1. Both have one floating-point type,
   to which choices are rounded: fp16 tells 2049 classes apart, bf16 only 257. Both are vectors, last-major or
   first-major, and rows lie along the fastest dimension. */
VELT_API int VELTRandomFillCategoricalFloat(VELTRandomGenerator generator, const VELTNDArrayDescriptor* out,
                                            const VELTNDArrayDescriptor* probabilities, bool are_logits);

/* Gradients meet the decisions of the forward calls, in their order, so that each of these needs a backward call. Where
   none follows, as in a validation, leave the layer out, or set its rate to 0 for that time (VELTGetPointer). */
VELT_API VELTFilter VELTFilterCreateLayerDropout(const dropout_layer_parameters* layer,
                                                 const filter_parameters* parameters);

/* Adds Gumbel noise to K values and writes S times which of them became the largest; K where none is a number. The
   first `noise_size` numbers, a power of two from 16 on, are kept in `noise` and used again. `counter` begins at 0 and
   says how many are there. Both may be null. Noise is -log(-log(alpha * u + beta)) of uniform numbers u: pass 1 and 0
   for Gumbel's own. */
VELT_API int VELTGumbelMax(float* output, size_t S, const float* input, size_t K, float* noise, uint64_t* counter,
                           float alpha, float beta, size_t noise_size);
/* The source of this noise, and of the dropout of LSTMs, is the process's own, and begins with a number from rand().
   Its state can't be saved: to go on with a stored training as if it had never stopped, give it a seed before every
   step, such as the step's number times 0x100000001: after seeds below 2^32 the first noise is nearly the same. */
VELT_API void VELTInitGumbel(uint64_t seed);

#ifdef __cplusplus
}
#endif
#endif
