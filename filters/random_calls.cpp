// The C functions for random generators and dropout layers.
#include "filters/trace/traced_call.h"
#include "foundation/report_exception.h"
#include "kernels/random/gumbel.h"
#include "ops/random/classic/dropout_filter.h"
#include "ops/random/generator.h"

#include <bit>
#include <random>

using namespace velt;

namespace {

// Turns calls of the C interface into calls of the generator, dropout and Gumbel code, and
// standard exceptions into reported failures. A generator is an opaque handle: a caller creates it
// with or without a seed, passes it to the fill functions, may save and restore its state, and
// finally destroys it. The casts check nothing, so a handle must come from one of the two create
// functions. `VELTGumbelMax` takes no generator, but can use a noise cache that its caller owns.
random_generator* as_generator(VELTRandomGenerator generator) { return static_cast<random_generator*>(generator); }

int report_null_generator() { return report_failure("Generators, states and descriptors must not be NULL"); }

}  // namespace

// The function try block also covers the constructor of `std::random_device`, which throws if no
// entropy source is available.
VELTRandomGenerator VELTCreateRandomGenerator(VELTRandomGeneratorMethod method,
                                              const filter_parameters* parameters) try {
  std::random_device entropy_source;
  // The upper draw is widened before the shift, because shifting a 32-bit value by 32 is
  // undefined. `<<` binds tighter than `|`, so an upper draw of 1 and a lower draw of 2 give the
  // seed 0x0000000100000002.
  return create_random_generator(method, uint64_t{entropy_source()} << 32 | entropy_source(), parameters);
} catch (const std::exception& exception) { return report_exception(exception); }
VELTRandomGenerator VELTCreateRandomGeneratorWithSeed(VELTRandomGeneratorMethod method, uint64_t seed,
                                                      const filter_parameters* parameters) try {
  return create_random_generator(method, seed, parameters);
} catch (const std::exception& exception) { return report_exception(exception); }
void VELTDestroyRandomGenerator(VELTRandomGenerator generator) { destroy_random_generator(as_generator(generator)); }

// A null handle isn't reported as a failure here; its size is just 0.
size_t VELTRandomGeneratorStateSize(VELTRandomGenerator generator) {
  return generator ? as_generator(generator)->stream.state_size() : 0;
}
// `size` describes the caller's buffer. `VELTRandomGeneratorStateSize` tells how large a state is.
int VELTRandomGeneratorGetState(VELTRandomGenerator generator, size_t size, void* state) try {
  return generator && state ? get_random_state(*as_generator(generator), size, state) : report_null_generator();
} catch (const std::exception& exception) { return report_exception(exception); }
int VELTRandomGeneratorSetState(VELTRandomGenerator generator, size_t size, const void* state) try {
  return generator && state ? set_random_state(*as_generator(generator), size, state) : report_null_generator();
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTRandomFillUniformFloat(VELTRandomGenerator generator, const VELTNDArrayDescriptor* out, float low,
                               float high) try {
  const traced_call trace("RandomFill", "DA ", out);
  // The trace is already open at this point, so a refused call gets its pair of marks, too. If the
  // fill throws, `trace` is destroyed before the handler runs, which also ends the traced
  // interval.
  if (!generator || !out) return report_null_generator();
  return random_fill_float(*as_generator(generator), *out, {random_distribution::uniform, low, high});
} catch (const std::exception& exception) { return report_exception(exception); }
int VELTRandomFillNormalFloat(VELTRandomGenerator generator, const VELTNDArrayDescriptor* out, float mean,
                              float standard_deviation) try {
  const traced_call trace("RandomFill", "DA ", out);
  if (!generator || !out) return report_null_generator();
  // The two numbers change their meaning with the distribution: bounds for `uniform`, mean and
  // standard deviation for `normal`.
  return random_fill_float(*as_generator(generator), *out, {random_distribution::normal, mean, standard_deviation});
} catch (const std::exception& exception) { return report_exception(exception); }
int VELTRandomFillUniformInt(VELTRandomGenerator generator, const VELTNDArrayDescriptor* out, int64_t low,
                             int64_t high) try {
  const traced_call trace("RandomFill", "DA ", out);
  if (!generator || !out) return report_null_generator();
  // The bounds stay 64-bit integers instead of sharing the float path, since a float can't hold
  // 16777217 exactly, for example.
  return random_fill_uniform_int(*as_generator(generator), *out, low, high);
} catch (const std::exception& exception) { return report_exception(exception); }
int VELTRandomFillCategoricalFloat(VELTRandomGenerator generator, const VELTNDArrayDescriptor* out,
                                   const VELTNDArrayDescriptor* probabilities, bool are_logits) try {
  const traced_call trace("RandomFill", "DA ", out);
  if (!generator || !out || !probabilities) return report_null_generator();
  return random_fill_categorical(*as_generator(generator), *out, *probabilities, are_logits);
} catch (const std::exception& exception) { return report_exception(exception); }

VELTFilter VELTFilterCreateLayerDropout(const dropout_layer_parameters* layer,
                                        const filter_parameters* parameters) try {
  return create_dropout_filter(layer, parameters);
} catch (const std::exception& exception) { return report_exception(exception); }

// Draws samples from a categorical distribution: adds Gumbel noise to the logits, and stores the index of the largest
// sum. The noise is -log(beta - log(alpha * u + beta)) for uniform u. `noise` caches the first `noise_size` noise
// values, and `counter` is the number of values that it contains. When the cache is full, later noise is read from
// random positions in it.
int VELTGumbelMax(float* output, size_t sample_count, const float* input, size_t class_count, float* noise,
                  uint64_t* counter, float alpha, float beta, size_t noise_size) try {
  // There is no `traced_call` in this function, so it must set the floating-point environment
  // itself.
  const default_fp_environment fp_environment;
  constexpr size_t min_noise_size = 16;
  gumbel_noise_buffer noise_buffer;                      // without a cache, all noise is computed
  // A cache needs both pointers. With only one of them, the call runs as if there were no cache,
  // and `noise_size` isn't checked.
  if (noise && counter) {
    // A size of 0 or 8 fails the first test and 24 fails the second, while 16 and 1024 pass.
    if (noise_size < min_noise_size || !std::has_single_bit(noise_size))
      return report_failure("VELT Activation Gumbel Max: noise buffer size (%zu) isn't power of 2 or smaller than 16",
                            noise_size);
    noise_buffer = {noise, counter, noise_size};
  }
  gumbel_max_rows(output, sample_count, input, class_count, noise_buffer, alpha, beta);
  return 0;
} catch (const std::exception& exception) { return report_exception(exception); }
void VELTInitGumbel(uint64_t seed) { seed_gumbel_state(seed); }
