// Random generators that callers create, and functions that fill tensors with random values.
#pragma once

#include "foundation/memory.h"
#include "foundation/view.h"
#include "kernels/random/stream.h"

#include <velt/random.h>

#include <mutex>

namespace velt {

struct random_generator {
  random_stream stream;
  stored_filter_parameters parameters;
  std::mutex lock = {};                        // locked while a call uses the stream
};

// Creates a random generator. Logs an error and returns null if the method is invalid or memory is exhausted.
random_generator* create_random_generator(VELTRandomGeneratorMethod method, uint64_t seed,
                                          const filter_parameters* parameters);
void destroy_random_generator(random_generator* generator);          // ignores null
int get_random_state(random_generator& generator, size_t size, void* state);
int set_random_state(random_generator& generator, size_t size, const void* state);

// Random distributions. Compiled graphs contain these values, so they must not change.
enum class random_distribution : uint8_t { uniform, normal, categorical, bernoulli, undefined };

// The parameters of a distribution. The functions below fill a tensor, and return 0 on success. If an argument is
// invalid, they log an error and return -1, without writing values or advancing the stream.
struct float_distribution {
  random_distribution kind;
  float first_parameter = 0, second_parameter = 0;  // low and high, or mean and standard deviation, or the probability
  // Whether the parameters may make all values equal, with low == high or a standard deviation of 0.
  bool allows_constant = false;
};
int random_fill_float(random_generator& generator, const VELTNDArrayDescriptor& out,
                      const float_distribution& distribution);
int random_fill_uniform_int(random_generator& generator, const VELTNDArrayDescriptor& out, int64_t low, int64_t high);
int random_fill_categorical(random_generator& generator, const VELTNDArrayDescriptor& out,
                            const VELTNDArrayDescriptor& probabilities, bool are_logits);

// `fill_floats` and `fill_categorical` fill the view `out` with random values. No other thread may use `stream` at the
// same time. For `fill_categorical`, dimension 0 of `out` has the samples, and dimension 0 of `probabilities` has the
// classes.
int fill_floats(random_stream& stream, const view& out, size_t threads, const float_distribution& distribution);
int fill_categorical(random_stream& stream, const view& out, const view& probabilities, bool are_logits,
                     const filter_parameters& parameters);

}  // namespace velt
