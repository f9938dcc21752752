#include "foundation/input_packer.h"

#include <algorithm>
#include <cstring>
#include <emmintrin.h>

namespace velt {
namespace {

// Writes each of `run_count` elements `run_length` times.
template <class T, size_t run_length>
void repeat_elements(const T* __restrict in, ptrdiff_t in_stride, T* __restrict out, size_t run_count) {
  if (in_stride == 1) {
    // The compiler can vectorize this loop. It is unrolled, because its speed would depend on its address otherwise.
#pragma GCC unroll 4
    for (size_t i = 0; i < run_count; ++i)
      for (size_t k = 0; k < run_length; ++k) out[i * run_length + k] = in[i];
    return;
  }
  for (size_t i = 0; i < run_count; ++i) {
    for (size_t k = 0; k < run_length; ++k) out[i * run_length + k] = *in;
    in += in_stride;
  }
}

// Copies `run_count` runs of `run_length` elements to contiguous memory. Run i consists of the contiguous elements from
// in[i * in_stride] on or, if `is_broadcast`, repeats this single element.
template <class T, size_t run_length>
void copy_runs(const T* __restrict in, ptrdiff_t in_stride, bool is_broadcast, T* __restrict out, size_t run_count) {
  if (is_broadcast) return repeat_elements<T, run_length>(in, in_stride, out, run_count);
  for (size_t i = 0; i < run_count; ++i) {
    std::memcpy(out + i * run_length, in, run_length * sizeof(T));
    in += in_stride;
  }
}

// Returns a vector of copies of `value`.
template <class T> __m128i fill_vector(T value) {
  if constexpr (sizeof(T) == 4) return _mm_set1_epi32(static_cast<int>(value));
  else if constexpr (sizeof(T) == 2) return _mm_set1_epi16(static_cast<short>(value));
  else return _mm_set1_epi8(static_cast<char>(value));
}

// Writes each of `run_count` elements `run_length` times. Writes whole vectors, and so up to 15 bytes after the last
// element of a run. The next run overwrites these bytes.
template <class T>
void repeat_with_overrun(const T* in, ptrdiff_t in_stride, T* out, size_t run_length, size_t run_count) {
  constexpr size_t vector_size = 16 / sizeof(T);
  const auto write_runs = [=](auto vector_count) {
    for (size_t i = 0; i < run_count; ++i) {
      const __m128i vector = fill_vector(in[static_cast<ptrdiff_t>(i) * in_stride]);
      T* const run = out + i * run_length;
      for (size_t k = 0; k < vector_count; ++k)
        _mm_storeu_si128(reinterpret_cast<__m128i*>(run + k * vector_size), vector);
    }
  };
  // For short runs, the number of vectors is a constant, so that the compiler unrolls the inner loop.
  const size_t vector_count = (run_length + vector_size - 1) / vector_size;
  switch (vector_count) {
    case 1: return write_runs(std::integral_constant<size_t, 1>());
    case 2: return write_runs(std::integral_constant<size_t, 2>());
    case 3: return write_runs(std::integral_constant<size_t, 3>());
    case 4: return write_runs(std::integral_constant<size_t, 4>());
    default: return write_runs(vector_count);
  }
}

// Copies `run_count` runs of `run_length` elements to contiguous memory. Run i begins at in[i * in_stride]. If
// `is_broadcast` is set, this single element is repeated for the whole run. `out` must have 15 bytes more than the runs
// need, because whole vectors may be written. Frequent lengths have functions of their own, in which the length is a
// constant, so that the compiler can unroll the loops.
template <class T>
void copy_runs(const T* in, ptrdiff_t in_stride, bool is_broadcast, T* out, size_t run_length, size_t run_count) {
  switch (run_length) {
    case 2: return copy_runs<T, 2>(in, in_stride, is_broadcast, out, run_count);
    case 3: return copy_runs<T, 3>(in, in_stride, is_broadcast, out, run_count);
    case 4: return copy_runs<T, 4>(in, in_stride, is_broadcast, out, run_count);
    case 8: return copy_runs<T, 8>(in, in_stride, is_broadcast, out, run_count);
    case 16: return copy_runs<T, 16>(in, in_stride, is_broadcast, out, run_count);
  }
  if (is_broadcast) return repeat_with_overrun(in, in_stride, out, run_length, run_count);
  for (size_t i = 0; i < run_count; ++i) {
    std::copy_n(in, run_length, out);
    in += in_stride;
    out += run_length;
  }
}

template <class T>
void pack_runs_of_type(const loop_nest<1>& nest, range runs, bool is_broadcast, const std::byte* data,
                       std::byte* buffer) {
  const T* const in = reinterpret_cast<const T*>(data);
  T* out = reinterpret_cast<T*>(buffer);
  for_each_inner_loop(nest, runs, [&](const auto& offset, size_t run_count) {
    copy_runs(in + offset[0], nest.stride[0][0], is_broadcast, out, nest.run_length, run_count);
    out += run_count * nest.run_length;
  });
}

// Returns the number of elements after which the packed input repeats. Without a broadcast along the outermost
// dimensions, this is the size of the whole input. Returns 0 if the input is already packed in the order of the output.
size_t find_repeat_length(const loop_nest<1>& nest, bool is_broadcast) {
  const auto& strides = nest.stride[0];
  bool is_packed = !is_broadcast;
  size_t packed_size = nest.run_length;
  size_t repeat_length = packed_size;
  for (size_t k = 0; k < nest.rank; ++k) {
    if (strides[k] != static_cast<ptrdiff_t>(packed_size)) is_packed = false;
    packed_size *= nest.size[k];
    if (strides[k] != 0) repeat_length = packed_size;
  }
  return is_packed ? 0 : repeat_length;
}

}  // namespace

bool is_packed_in_each_call(const loop_nest<1>& nest, bool is_broadcast) {
  return find_repeat_length(nest, is_broadcast) > input_packer::max_elements;
}

// Decides how this object provides its input, which is read in the order of the output's elements:
// - If the input is contiguous in this order, it isn't copied.
// - If it has at most `max_elements` elements, or repeats after at most so many, because it is broadcast along the
//   outer dimensions, this function copies it or the repeating pattern to `buffer_` once.
// - Otherwise, elements are copied when they are requested, and `repeat_length_` is 0.
//
// `nest_` describes the input as runs of `run_length` contiguous elements.
void input_packer::pack_if_repeating() {
  repeat_length_ = find_repeat_length(nest_, is_broadcast_);     // 0 if the input is contiguous
  is_input_contiguous_ = repeat_length_ == 0;
  if (is_input_contiguous_) return;
  if (repeat_length_ > max_elements) {
    repeat_length_ = 0;
    return;
  }
  pack_runs({0, repeat_length_ / nest_.run_length});
  // Repeat the pattern, so that `max_elements` successive elements can be read from each position in it.
  const size_t total_elements = nest_.run_count() * nest_.run_length;
  const size_t filled_size = std::min(total_elements, repeat_length_ + max_elements);
  size_t filled_elements = repeat_length_;
  while (filled_elements < filled_size) {
    const size_t copy_length = std::min(filled_elements, filled_size - filled_elements);
    std::memcpy(buffer_ + filled_elements * element_size_, buffer_, copy_length * element_size_);
    filled_elements += copy_length;
  }
}

void input_packer::pack_runs(range runs) {
  switch (element_size_) {
    case 4: return pack_runs_of_type<uint32_t>(nest_, runs, is_broadcast_, data_, buffer_);
    case 2: return pack_runs_of_type<uint16_t>(nest_, runs, is_broadcast_, data_, buffer_);
    default: return pack_runs_of_type<uint8_t>(nest_, runs, is_broadcast_, data_, buffer_);
  }
}

const void* input_packer::get_packed_elements(size_t first_element, size_t element_count) {
  if (is_input_contiguous_) return data_ + first_element * element_size_;
  if (repeat_length_ != 0) return buffer_ + first_element % repeat_length_ * element_size_;
  const size_t last_element = first_element + element_count - 1;
  pack_runs({first_element / nest_.run_length, last_element / nest_.run_length + 1});
  return buffer_ + first_element % nest_.run_length * element_size_;
}

}  // namespace velt
