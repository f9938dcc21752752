#include "kernels/vector/vector.h"

#include "kernels/conversion/conversion_table.h"

namespace velt {

template <class T> static void multiply_vector(const T* x, T* y, size_t n, T factor, bool accumulate) {
  constexpr size_t type = whole_byte_types::index_of(data_type_of<T>);
  select_kernels_for_cpu(conversion_kernel_table).scale[type](y, x, n, {to_float(factor)}, accumulate, false);
}

template <class T> void scale_vector(const T* x, T* y, size_t n, T factor) { multiply_vector(x, y, n, factor, false); }
template <class T> void add_scaled_vector(const T* x, T* y, size_t n, T factor) {
  multiply_vector(x, y, n, factor, true);
}

template void scale_vector(const float*, float*, size_t, float);
template void scale_vector(const half*, half*, size_t, half);
template void scale_vector(const bf16*, bf16*, size_t, bf16);
template void add_scaled_vector(const float*, float*, size_t, float);
template void add_scaled_vector(const half*, half*, size_t, half);
template void add_scaled_vector(const bf16*, bf16*, size_t, bf16);

}  // namespace velt
