#include "kernels/vector/vector.h"

#include "kernels/vector/vector_table.h"

namespace velt {
namespace {

template <class T> const vector_kernels<T>& kernels() {
  const vector_table& table = for_this_processor(vectors);
  if constexpr (std::is_same_v<T, half>) return table.f16;
  else if constexpr (std::is_same_v<T, bf16>) return table.b16;
  else return table.f32;
}

}  // namespace

template <class T> void vector_scale(const T* x, T* y, size_t n, T a) { kernels<T>().scale(x, y, n, a); }
template <class T> void vector_axpy(const T* x, T* y, size_t n, T a) { kernels<T>().axpy(x, y, n, a); }

template void vector_scale(const float*, float*, size_t, float);
template void vector_scale(const half*, half*, size_t, half);
template void vector_scale(const bf16*, bf16*, size_t, bf16);
template void vector_axpy(const float*, float*, size_t, float);
template void vector_axpy(const half*, half*, size_t, half);
template void vector_axpy(const bf16*, bf16*, size_t, bf16);

}  // namespace velt
