#include "kernels/vector/vector.h"

#include "kernels/conversion/conversion_table.h"

namespace velt {

template <class T> static void update(const T* x, T* y, size_t n, T factor, bool accumulates) {
  constexpr size_t type = whole_byte_types::index(data_type_of<T>);
  for_this_processor(conversions).update[type](y, x, n, {to_float(factor)}, accumulates, false);
}

template <class T> void vector_scale(const T* x, T* y, size_t n, T a) { update(x, y, n, a, false); }
template <class T> void vector_axpy(const T* x, T* y, size_t n, T a) { update(x, y, n, a, true); }

template void vector_scale(const float*, float*, size_t, float);
template void vector_scale(const half*, half*, size_t, half);
template void vector_scale(const bf16*, bf16*, size_t, bf16);
template void vector_axpy(const float*, float*, size_t, float);
template void vector_axpy(const half*, half*, size_t, half);
template void vector_axpy(const bf16*, bf16*, size_t, bf16);

}  // namespace velt
