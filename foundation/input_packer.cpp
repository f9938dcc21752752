#include "foundation/input_packer.h"

#include <algorithm>
#include <cstring>

namespace velt {
namespace {

// Writes `count` runs one behind the other. Each begins `step` elements after the one before; a `fixed` one repeats a
// single element.
template <class T, size_t run>
void write_runs(const T* __restrict from, ptrdiff_t step, bool fixed, T* __restrict to, size_t count) {
  if (fixed && step == 1)
    for (size_t i = 0; i < count; ++i)
      for (size_t k = 0; k < run; ++k) to[i * run + k] = from[i];
  else if (fixed)
    for (size_t i = 0; i < count; ++i, from += step)
      for (size_t k = 0; k < run; ++k) to[i * run + k] = *from;
  else
    for (size_t i = 0; i < count; ++i, from += step) std::memcpy(to + i * run, from, run * sizeof(T));
}

// Writes whole vectors, and so up to 15 bytes behind the run, which the next run overwrites.
template <class T> void fill_over(T value, T* to, size_t run) {
  constexpr size_t width = 16 / sizeof(T);
  for (size_t i = 0; i < run; i += width) std::fill_n(to + i, width, value);
}

template <class T> void write_runs(const T* from, ptrdiff_t step, bool fixed, T* to, size_t run, size_t count) {
  switch (run) {
    case 2: return write_runs<T, 2>(from, step, fixed, to, count);
    case 3: return write_runs<T, 3>(from, step, fixed, to, count);
    case 4: return write_runs<T, 4>(from, step, fixed, to, count);
    case 8: return write_runs<T, 8>(from, step, fixed, to, count);
    case 16: return write_runs<T, 16>(from, step, fixed, to, count);
    case 32:
      if (fixed) return write_runs<T, 32>(from, step, fixed, to, count);
      [[fallthrough]];
    default:
      for (; count > 0; --count, from += step, to += run)
        if (fixed) fill_over(*from, to, run);
        else std::copy_n(from, run, to);
  }
}

// Elements after which an input repeats, in the order of operand 0; 0: it lies in that order.
size_t period_of(const loop_nest<1>& walk, bool fixed) {
  size_t elements = walk.run_length, period = elements;
  bool is_packed = !fixed;
  for (size_t k = 0; k < walk.rank; ++k) {
    is_packed = is_packed && walk.stride[0][k] == static_cast<ptrdiff_t>(elements);
    elements *= walk.size[k];
    if (walk.stride[0][k] != 0) period = elements;
  }
  return is_packed ? 0 : period;
}

}  // namespace

bool is_written_again(const loop_nest<1>& walk, bool fixed) {
  return period_of(walk, fixed) > input_packer::max_elements;
}

void input_packer::prepare() {
  period_ = period_of(nest_, fixed_);
  packed_ = period_ == 0;
  if (packed_) return;
  if (period_ > max_elements) {
    period_ = 0;
    return;
  }
  write({0, period_ / nest_.run_length});
  const size_t wanted = std::min(nest_.run_count() * nest_.run_length, period_ + max_elements);
  for (size_t have = period_, n; have < wanted; have += n) {
    n = std::min(have, wanted - have);
    std::memcpy(written_ + have * size_, written_, n * size_);
  }
}

void input_packer::write(range rows) {
  std::byte* to = written_;
  for_each_inner_loop(nest_, rows, [&](const auto& offset, size_t count) {
    const auto write_elements = [&]<class T>(std::type_identity<T>) {
      write_runs(reinterpret_cast<const T*>(data_) + offset[0], nest_.stride[0][0], fixed_, reinterpret_cast<T*>(to),
                 nest_.run_length, count);
    };
    if (size_ == 4) write_elements(std::type_identity<uint32_t>{});
    else if (size_ == 2) write_elements(std::type_identity<uint16_t>{});
    else write_elements(std::type_identity<uint8_t>{});
    to += count * nest_.run_length * size_;
  });
}

const void* input_packer::at(size_t first, size_t count) {
  if (packed_) return data_ + first * size_;
  if (period_ != 0) return written_ + first % period_ * size_;
  write({first / nest_.run_length, (first + count - 1) / nest_.run_length + 1});
  return written_ + first % nest_.run_length * size_;
}

}  // namespace velt
