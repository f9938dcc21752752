#include "platform/parallel.h"

namespace velt::platform {

void parallel_run(size_t count, size_t, parallel_body body, void* context) {
  for (size_t i = 0; i < count; ++i) body(context, i, 0);
}

}  // namespace velt::platform
