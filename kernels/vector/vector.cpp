#include "kernels/vector/vector.h"

#include "kernels/conversion/conversion_table.h"

namespace velt {

template <class T> static void multiply_vector(const T* x, T* y, size_t n, T factor, bool accumulate) {
  constexpr size_t type = whole_byte_types::index_of(data_type_of<T>);
  for_this_processor(conversion_kernel_table).scale[type](y, x, n, {to_float(factor)}, accumulate, false);
}

template <class T> void vector_scale(const T* x, T* y, size_t n, T a) { multiply_vector(x, y, n, a, false); }
template <class T> void vector_axpy(const T* x, T* y, size_t n, T a) { multiply_vector(x, y, n, a, true); }

template void vector_scale(const float*, float*, size_t, float);
template void vector_scale(const half*, half*, size_t, half);
template void vector_scale(const bf16*, bf16*, size_t, bf16);
template void vector_axpy(const float*, float*, size_t, float);
template void vector_axpy(const half*, half*, size_t, half);
template void vector_axpy(const bf16*, bf16*, size_t, bf16);

}  // namespace velt
