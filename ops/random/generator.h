// A caller's generator, and what it fills.
#pragma once

#include "foundation/memory.h"
#include "foundation/view.h"
#include "kernels/random/stream.h"

#include <velt/random.h>

#include <mutex>

namespace velt {

struct random_generator {
  random_stream stream;
  kept_filter_parameters parameters;
  std::mutex lock;                             // held by every call that reads or moves the stream
};

// Null after a message.
random_generator* create_random_generator(VELTRandomGeneratorMethod method, uint64_t seed,
                                          const filter_parameters* parameters);
void destroy_random_generator(random_generator* generator);          // null is ignored
int get_random_state(random_generator& generator, size_t size, void* state);
int set_random_state(random_generator& generator, size_t size, const void* state);

// The codes stand in records.
enum class random_distribution : uint8_t { uniform, normal, categorical, bernoulli, undefined };

// All fills: 0, or -1 after a message, with nothing written and nothing drawn.
struct float_distribution {
  random_distribution kind;
  float first = 0, second = 0;                 // low and high; mean and deviation; probability
  bool may_be_constant = false;                // a range of one number, no deviation
};
int random_fill_float(random_generator& generator, const VELTNDArrayDescriptor& out, const float_distribution& how);
int random_fill_uniform_int(random_generator& generator, const VELTNDArrayDescriptor& out, int64_t low, int64_t high);
int random_fill_categorical(random_generator& generator, const VELTNDArrayDescriptor& out,
                            const VELTNDArrayDescriptor& probabilities, bool are_logits);

// The same for views and a stream that nobody shares. Rows of choices lie along dimension 0.
int fill_floats(random_stream& stream, const view& out, size_t threads, const float_distribution& how);
int fill_choices(random_stream& stream, const view& out, const view& probabilities, bool are_logits,
                 const filter_parameters& memory);

}  // namespace velt
