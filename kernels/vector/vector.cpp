/*
 * Both public functions share one helper, which looks up the scale kernel for T in the conversion
 * table of the current CPU. They differ only in a flag that selects between overwriting y and
 * adding to it.
 */
#include "kernels/vector/vector.h"

#include "kernels/conversion/conversion_table.h"

namespace velt {

template <class T> static void multiply_vector(const T* x, T* y, size_t n, T factor, bool accumulate) {
  constexpr size_t type = whole_byte_types::index_of(data_type_of<T>);
  const scale_kernel scale = select_kernels_for_cpu(conversion_kernel_table).scale[type];
  constexpr bool round_product = false;
  // The kernel takes the destination first, unlike the functions here. The factor is passed as a
  // float, which represents each half and bf16 value exactly.
  scale(y, x, n, {.as_float = to_float(factor)}, accumulate, round_product);
}

template <class T> void scale_vector(const T* x, T* y, size_t n, T factor) {
  constexpr bool accumulate = false;
  multiply_vector(x, y, n, factor, accumulate);
}
template <class T> void add_scaled_vector(const T* x, T* y, size_t n, T factor) {
  constexpr bool accumulate = true;
  multiply_vector(x, y, n, factor, accumulate);
}

// The templates are defined only in this file, so callers can link only against these three
// element types.
template void scale_vector(const float*, float*, size_t, float);
template void scale_vector(const half*, half*, size_t, half);
template void scale_vector(const bf16*, bf16*, size_t, bf16);
template void add_scaled_vector(const float*, float*, size_t, float);
template void add_scaled_vector(const half*, half*, size_t, half);
template void add_scaled_vector(const bf16*, bf16*, size_t, bf16);

}  // namespace velt
