/* Random numbers, dropout and Gumbel noise. A seed gives the same numbers on every processor and for any number of
   threads. */
#ifndef VELT_RANDOM_H
#define VELT_RANDOM_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct dropout_layer_parameters {
  VELTNDArrayDescriptor i_desc, o_desc; /* one batch item: same sizes and type (fp32, fp16 or bf16). Forward and
                                           backward calls may work in place */
  float rate;                           /* probability that an element is zeroed; the rest is scaled by 1 / (1 -
                                           rate) */
  uint32_t seed;
  uint8_t shared_axes_mask;             /* bit k: elements that differ only in their index along size[k] are dropped
                                           together. For a VELTDataLayoutRowMajorMatrix, bits 0 and 1 are swapped */
} dropout_layer_parameters;

/* A random number generator. Its state can be saved in a buffer of VELTRandomGeneratorStateSize bytes, and restored.
   Calls from several threads are serialized, in any order. For reproducible numbers, create a generator for each
   thread: the seeds 1, 2, 3 and so on give independent numbers. Exception: with hundreds of seeds for PCG32, one number
   in 4000 is correlated with those that other seeds give at the same position. Use the keystream for so many seeds. */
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

/* Fill a tensor with random numbers, and return 0 on success. VELTRandomFillUniformInt takes integers of 8 to 64 bits,
   and draws from `low` to `high` - 1, but never the largest value of the type. The other functions take fp32, fp16 and
   bf16; the parameters of the distribution must be exactly representable in this type. `low` must be less than `high`,
   and `standard_deviation` positive. An invalid call returns -1 and changes neither tensor nor generator.
   VELTRandomFillUniformFloat can also draw `high` itself. Between 0 and 1, this is one of 30 million numbers in fp32,
   one of 4096 in fp16, and one of 512 in bf16. So limit indices that you compute from these numbers. */
VELT_API int VELTRandomFillUniformFloat(VELTRandomGenerator generator, const VELTNDArrayDescriptor* out, float low,
                                        float high);
VELT_API int VELTRandomFillUniformInt(VELTRandomGenerator generator, const VELTNDArrayDescriptor* out, int64_t low,
                                      int64_t high);
VELT_API int VELTRandomFillNormalFloat(VELTRandomGenerator generator, const VELTNDArrayDescriptor* out, float mean,
                                       float standard_deviation);
/* Samples class indices from categorical distributions: each row of `out` from the probabilities or logits in the same
   row of `probabilities`, which need not be normalized. Both tensors have the same floating-point type, to which the
   indices are rounded: fp16 distinguishes 2049 classes, bf16 only 257. They also have the same layout:
   VELTDataLayoutVector, LastMajor or FirstMajor. Rows extend along the contiguous dimension. To exclude a class, set
   its probability to 0, or its logit to -infinity. If all classes of a row are excluded, or if a probability is
   negative, infinite or NaN, the call logs an error, but draws any class and returns 0. With more than 64 classes, a
   few negative probabilities may go unnoticed. */
VELT_API int VELTRandomFillCategoricalFloat(VELTRandomGenerator generator, const VELTNDArrayDescriptor* out,
                                            const VELTNDArrayDescriptor* probabilities, bool are_logits);

/* Creates a dropout layer. Backward calls repeat the random decisions of the forward calls in the same order, so each
   forward call needs a backward call. For validation, skip the layer or set its rate to 0 (see VELTGetPointer). */
VELT_API VELTFilter VELTFilterCreateLayerDropout(const dropout_layer_parameters* layer,
                                                 const filter_parameters* parameters);

/* Draws S samples from the categorical distribution with the K logits `input` (Gumbel-max trick): for each sample, adds
   Gumbel noise to the logits, and writes the index of the largest sum to `output`, or K if all sums are NaN or
   -infinity. The noise is -log(beta - log(alpha * u + beta)) for uniform u; standard Gumbel noise has alpha 1 and beta
   0. `noise` caches the first `noise_size` noise values, a power of two from 16 on. Once the cache is full, later noise
   is read from random positions in it. `counter` is the number of cached values, 0 at first. To cache nothing, pass
   null for `noise` or `counter`. */
VELT_API int VELTGumbelMax(float* output, size_t S, const float* input, size_t K, float* noise, uint64_t* counter,
                           float alpha, float beta, size_t noise_size);
/* Seeds the generator of Gumbel noise and of LSTM dropout. The process has only one such generator, first seeded by
   rand(). Its state can't be saved. To resume a training exactly, seed it before every step, for example with the
   number of the step times 0x100000001: after seeds below 2^32 the first noise values are nearly the same. */
VELT_API void VELTInitGumbel(uint64_t seed);

#ifdef __cplusplus
}
#endif
#endif
