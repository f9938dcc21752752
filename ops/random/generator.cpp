#include "ops/random/generator.h"

#include "foundation/message.h"

#include <new>

namespace velt {

random_generator* create_random_generator(VELTRandomGeneratorMethod method, uint64_t seed,
                                          const filter_parameters* parameters) {
  if (method != VELTRandomGeneratorMethodKeystream && method != VELTRandomGeneratorMethodPCG32)
    return report_failure_with_errno<nullptr>("VELT Random Generator Create: Unsupported method %u.", method);
  void* const memory = filter_alloc(parameters, sizeof(random_generator));
  if (!memory) return report_failure_with_errno<nullptr>("VELT Random Generator Create: Failed to allocate memory");
  return new (memory) random_generator{
      .stream = random_stream(method, seed), .parameters = copy_filter_parameters(parameters)};
}

void destroy_random_generator(random_generator* generator) {
  if (!generator) return;
  const stored_filter_parameters parameters = generator->parameters;
  generator->~random_generator();
  filter_free(&parameters, generator);
}

int get_random_state(random_generator& generator, size_t size, void* state) {
  const std::lock_guard guard(generator.lock);
  if (size < generator.stream.state_size()) return -1;
  generator.stream.get_state(state);
  return 0;
}

int set_random_state(random_generator& generator, size_t size, const void* state) {
  const std::lock_guard guard(generator.lock);
  if (size < generator.stream.state_size()) return -1;
  return generator.stream.set_state(state) ? 0 : -1;
}

}  // namespace velt
