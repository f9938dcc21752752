/*
 * Creates and destroys generators in memory from the caller's allocator, and copies the state of
 * their stream out and back in. Both state functions hold the generator's lock from the size check
 * to the end of the copy.
 */
#include "ops/random/generator.h"

#include "foundation/message.h"

#include <new>

namespace velt {

random_generator* create_random_generator(VELTRandomGeneratorMethod method, uint64_t seed,
                                          const filter_parameters* parameters) {
  if (method != VELTRandomGeneratorMethodKeystream && method != VELTRandomGeneratorMethodPCG32)
    return report_failure_with_errno<nullptr>("VELT Random Generator Create: Unsupported method %u.", method);
  // The method is checked before this allocation, so that failure has nothing to free.
  void* const memory = filter_alloc(parameters, sizeof(random_generator));
  if (!memory) return report_failure_with_errno<nullptr>("VELT Random Generator Create: Failed to allocate memory");
  return new (memory) random_generator{
      .stream = random_stream(method, seed), .parameters = copy_filter_parameters(parameters)};
}

void destroy_random_generator(random_generator* generator) {
  if (!generator) return;
  // The allocator's parameters are stored in the generator itself. They are copied out first
  // because `filter_free` needs them after the destructor has run.
  const stored_filter_parameters parameters = generator->parameters;
  generator->~random_generator();
  filter_free(&parameters, generator);
}

static int report_small_state(const random_generator& generator, size_t size) {
  return report_failure_with_errno("VELT Random Generator: the state has %zu bytes, not %zu",
                                   generator.stream.state_size(), size);
}

int get_random_state(random_generator& generator, size_t size, void* state) {
  const std::lock_guard guard(generator.lock);
  // `get_state` isn't told the size, so this check keeps it within the buffer. Larger buffers are
  // accepted.
  if (size < generator.stream.state_size()) return report_small_state(generator, size);
  generator.stream.get_state(state);
  return 0;
}

int set_random_state(random_generator& generator, size_t size, const void* state) {
  const std::lock_guard guard(generator.lock);
  if (size < generator.stream.state_size()) return report_small_state(generator, size);
  if (!generator.stream.set_state(state))
    return report_failure_with_errno("VELT Random Generator: the state is invalid");
  return 0;
}

}  // namespace velt
