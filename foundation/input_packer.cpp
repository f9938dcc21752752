#include "foundation/input_packer.h"

#include <algorithm>
#include <cstring>

namespace velt {
namespace {

// Copies `run_count` runs of `run_length` elements to contiguous memory. Run i consists of the contiguous elements from
// in[i * in_stride] on or, if `is_broadcast`, repeats this single element.
template <class T, size_t run_length>
void copy_runs(const T* __restrict in, ptrdiff_t in_stride, bool is_broadcast, T* __restrict out, size_t run_count) {
  if (is_broadcast && in_stride == 1)
    for (size_t i = 0; i < run_count; ++i)
      for (size_t k = 0; k < run_length; ++k) out[i * run_length + k] = in[i];
  else if (is_broadcast)
    for (size_t i = 0; i < run_count; ++i, in += in_stride)
      for (size_t k = 0; k < run_length; ++k) out[i * run_length + k] = *in;
  else
    for (size_t i = 0; i < run_count; ++i, in += in_stride)
      std::memcpy(out + i * run_length, in, run_length * sizeof(T));
}

// Fills `run_length` elements with one value. Writes whole vectors, and so up to 15 bytes after the last element. The
// elements that are packed next overwrite these bytes.
template <class T> void fill_with_overrun(T value, T* out, size_t run_length) {
  constexpr size_t vector_size = 16 / sizeof(T);
  for (size_t i = 0; i < run_length; i += vector_size) std::fill_n(out + i, vector_size, value);
}

template <class T>
void copy_runs(const T* in, ptrdiff_t in_stride, bool is_broadcast, T* out, size_t run_length, size_t run_count) {
  switch (run_length) {
    case 2: return copy_runs<T, 2>(in, in_stride, is_broadcast, out, run_count);
    case 3: return copy_runs<T, 3>(in, in_stride, is_broadcast, out, run_count);
    case 4: return copy_runs<T, 4>(in, in_stride, is_broadcast, out, run_count);
    case 8: return copy_runs<T, 8>(in, in_stride, is_broadcast, out, run_count);
    case 16: return copy_runs<T, 16>(in, in_stride, is_broadcast, out, run_count);
    case 32:
      if (is_broadcast) return copy_runs<T, 32>(in, in_stride, is_broadcast, out, run_count);
      [[fallthrough]];
    default:
      for (; run_count > 0; --run_count, in += in_stride, out += run_length)
        if (is_broadcast) fill_with_overrun(*in, out, run_length);
        else std::copy_n(in, run_length, out);
  }
}

// Returns the number of elements after which the packed input repeats. Without a broadcast along the outermost
// dimensions, this is the size of the whole input. Returns 0 if the input is already packed in the order of the output.
size_t find_repeat_length(const loop_nest<1>& nest, bool is_broadcast) {
  size_t packed_size = nest.run_length, repeat_length = packed_size;
  bool is_packed = !is_broadcast;
  for (size_t k = 0; k < nest.rank; ++k) {
    is_packed = is_packed && nest.stride[0][k] == static_cast<ptrdiff_t>(packed_size);
    packed_size *= nest.size[k];
    if (nest.stride[0][k] != 0) repeat_length = packed_size;
  }
  return is_packed ? 0 : repeat_length;
}

}  // namespace

bool is_packed_in_each_call(const loop_nest<1>& nest, bool is_broadcast) {
  return find_repeat_length(nest, is_broadcast) > input_packer::max_elements;
}

void input_packer::pack_if_repeating() {
  repeat_length_ = find_repeat_length(nest_, is_broadcast_);
  is_input_contiguous_ = repeat_length_ == 0;
  if (is_input_contiguous_) return;
  if (repeat_length_ > max_elements) {
    repeat_length_ = 0;
    return;
  }
  pack_runs({0, repeat_length_ / nest_.run_length});
  const size_t filled_size = std::min(nest_.run_count() * nest_.run_length, repeat_length_ + max_elements);
  for (size_t filled_elements = repeat_length_, copy_length; filled_elements < filled_size;
       filled_elements += copy_length) {
    copy_length = std::min(filled_elements, filled_size - filled_elements);
    std::memcpy(buffer_ + filled_elements * element_size_, buffer_, copy_length * element_size_);
  }
}

void input_packer::pack_runs(range runs) {
  std::byte* out = buffer_;
  for_each_inner_loop(nest_, runs, [&](const auto& offset, size_t run_count) {
    const auto copy_elements = [&]<class T>(std::type_identity<T>) {
      copy_runs(reinterpret_cast<const T*>(data_) + offset[0], nest_.stride[0][0], is_broadcast_,
                reinterpret_cast<T*>(out), nest_.run_length, run_count);
    };
    if (element_size_ == 4) copy_elements(std::type_identity<uint32_t>{});
    else if (element_size_ == 2) copy_elements(std::type_identity<uint16_t>{});
    else copy_elements(std::type_identity<uint8_t>{});
    out += run_count * nest_.run_length * element_size_;
  });
}

const void* input_packer::get_packed_elements(size_t first_element, size_t element_count) {
  if (is_input_contiguous_) return data_ + first_element * element_size_;
  if (repeat_length_ != 0) return buffer_ + first_element % repeat_length_ * element_size_;
  pack_runs({first_element / nest_.run_length, (first_element + element_count - 1) / nest_.run_length + 1});
  return buffer_ + first_element % nest_.run_length * element_size_;
}

}  // namespace velt
