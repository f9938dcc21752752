/*
 * Converts whole tensors between codes and numbers, going through the codes row by row with
 * offsets counted in elements. Scaled decoding and encoding share for_each_scaled_run, which
 * checks types and sizes, finds the scale and zero of each run and passes the run to a lambda. The
 * lambda converts the run to fp32 in a buffer on the stack, computes there, and converts the
 * result to the target type. Lookup and scattering copy elements as bytes instead, so source and
 * target must have the same type. Operands that don't fit give false, in decode_scattered possibly
 * after part of the output is written.
 */
#include "ops/quantization/decode.h"

#include "foundation/element.h"
#include "kernels/conversion/conversion.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <utility>

namespace velt {
namespace {

// Numbers one by one: element i of b bits begins at bit i * b, lowest bits first.
class number_reader {
 public:
  explicit number_reader(const view& of)
      : data_(static_cast<const uint8_t*>(of.data)), type_(of.data_type), bits_(element_bits(of.data_type)),
        is_signed_((of.data_type & 0x60000) == 0x20000) {}
  // Small integers may have at most 8 bits because code() joins no more than two bytes. Floats and
  // int32 don't go through code() but are loaded whole.
  bool can_read() const { return is_floating(type_) || type_ == VELTDataTypeInt32 || (bits_ >= 1 && bits_ <= 8); }

  uint32_t code(size_t i) const {
    const size_t bit = i * bits_, first = bit % 8;
    uint32_t word = data_[bit / 8];
    // With 3 bits, element 5 begins at bit 15, so `first` is 7 and the element continues in byte
    // 2. Without the test, reading the last element could touch a byte past the end of the data.
    if (first + bits_ > 8) word |= uint32_t{data_[bit / 8 + 1]} << 8;
    return word >> first & ((1u << bits_) - 1);
  }
  float operator[](size_t i) const {
    switch (type_) {
      case VELTDataTypeFloat32: return load<float>(i);
      case VELTDataTypeFloat16: return to_float(load<half>(i));
      case VELTDataTypeBFloat16: return to_float(load<bf16>(i));
      case VELTDataTypeInt32: return static_cast<float>(load<int32_t>(i));
      default: break;
    }
    // Flipping and then subtracting the sign bit extends the sign: the signed 4-bit code 15 gives
    // (15 ^ 8) - 8 = -1, while 7 gives (7 ^ 8) - 8 = 7.
    const auto value = static_cast<int32_t>(code(i)), sign = 1 << (bits_ - 1);
    return static_cast<float>(is_signed_ ? (value ^ sign) - sign : value);
  }

 private:
  // Copying bytes works at any address, even one that isn't aligned for T.
  template <class T> T load(size_t i) const {
    T value;
    std::memcpy(&value, data_ + i * sizeof(T), sizeof(T));
    return value;
  }
  const uint8_t* const data_;
  const VELTDataType type_;
  const size_t bits_;
  const bool is_signed_;
};

using place = std::array<size_t, max_rank>;

// Calls f(place) for the beginning of every row along the last dimension.
template <class F> void for_each_row(const view& of, F&& f) {
  // The loop below looks for the end only after calling f, so an empty tensor must be caught here.
  if (element_count(of) == 0) return;
  place at{};
  for (;;) {
    f(std::as_const(at));
    // Counts up like an odometer, leaving out the last dimension, whose index stays 0 for f. Once
    // the first dimension has overflowed, or if there are fewer than two dimensions, k wraps
    // around from 0 to a huge number, and this ends the loop.
    size_t k = of.rank < 2 ? 0 : of.rank - 1;
    while (k-- > 0 && ++at[k] == of.size[k]) at[k] = 0;
    if (k > max_rank) return;
  }
}

// The result is in elements, not bytes, so it also works for codes that are smaller than a byte.
size_t offset_of(const view& v, const place& at) {
  ptrdiff_t offset = 0;
  for (size_t k = 0; k < v.rank; ++k) offset += static_cast<ptrdiff_t>(at[k]) * v.stride[k];
  return static_cast<size_t>(offset);
}

// A tensor that stands still over blocks of another.
class blocks {
 public:
  static std::optional<blocks> of(const view& factor, const view& codes, std::optional<uint64_t> axis) {
    blocks result;
    // Dividing a place by the largest possible block gives 0. So the factor doesn't move along a
    // dimension unless its block is set below, and a single element needs nothing further.
    std::fill(result.block_.begin(), result.block_.end(), ~size_t{0});
    const size_t count = element_count(factor);
    if (count == 1) return result;
    if (factor.rank == 1 && axis && *axis < codes.rank) {
      if (factor.size[0] != codes.size[*axis]) return {};
      result.block_[*axis] = 1, result.stride_[*axis] = factor.stride[0];
      return result;
    }
    if (factor.rank < codes.rank) return {};
    for (size_t k = 0; k < codes.rank; ++k) {
      if (factor.size[k] == 0 || codes.size[k] % factor.size[k]) return {};
      // Six columns with two scales make blocks of 3, so column 4 uses scale 4 / 3 = 1. The
      // minimum of 1 keeps at() from dividing by 0 when a dimension of the codes is empty.
      result.block_[k] = std::max<size_t>(codes.size[k] / factor.size[k], 1), result.stride_[k] = factor.stride[k];
    }
    return result;
  }
  size_t at(const place& where) const {
    ptrdiff_t offset = 0;
    for (size_t k = 0; k < max_rank; ++k) offset += static_cast<ptrdiff_t>(where[k] / block_[k]) * stride_[k];
    return static_cast<size_t>(offset);
  }
  size_t block(size_t k) const { return block_[k]; }

 private:
  place block_;
  std::array<ptrdiff_t, max_rank> stride_{};
};

bool has_sizes_of(const view& a, const view& b) {
  return a.rank == b.rank && std::equal(a.size, a.size + a.rank, b.size);
}

}  // namespace

namespace {

// Runs along the last dimension in which both factors stand still: f(first place of both tensors, count, scale, zero).
template <class F>
bool for_each_scaled_run(const view& codes, const view& floats, const view& scale, const view& zero,
                         std::optional<uint64_t> axis, F&& f) {
  const number_reader factors(scale), offsets(zero);
  // Without a zero, the blocks of the scale stand in for its blocks, so that they don't shorten
  // the runs. They aren't used to read an offset, which is then 0.
  const auto scales = blocks::of(scale, codes, axis), zeros = zero.data ? blocks::of(zero, codes, axis) : scales;
  if (!scales || !zeros || !factors.can_read() || (zero.data && !offsets.can_read()) || !has_sizes_of(floats, codes) ||
      !is_floating(floats.data_type))
    return false;
  constexpr size_t most = 256;
  const size_t last = codes.rank == 0 ? 0 : codes.rank - 1, length = codes.rank == 0 ? 1 : codes.size[last];
  const size_t block = std::min(scales->block(last), zeros->block(last));
  for_each_row(codes, [&](place at) {
    for (size_t done = 0, n; done < length; done += n) {
      // A run ends with the block, with the row or after 256 elements, whichever comes first. A
      // row of 600 elements with a single scale is split into 256, 256 and 88. The arrays in the
      // lambdas of the callers have room for `most` elements, so these sizes must change together.
      n = std::min({most, block - done % block, length - done});
      at[last] = done;
      f(at, n, factors[scales->at(at)], zero.data ? offsets[zeros->at(at)] : 0);
    }
  });
  return true;
}

// The place of a run, whose elements lie side by side.
std::byte* run_at(const view& of, const place& at) {
  return static_cast<std::byte*>(of.data) + offset_of(of, at) * element_bytes(of.data_type);
}
// A conversion gets just an address and a count, so the elements of a run must be adjacent. The
// stride doesn't matter if there are fewer than two.
bool has_runs(const view& v) { return v.rank == 0 || v.size[v.rank - 1] < 2 || v.stride[v.rank - 1] == 1; }

}  // namespace

bool decode_scaled(const view& out, const view& codes, const view& scale, const view& zero,
                   std::optional<uint64_t> axis) {
  const number_reader numbers(codes);
  const element_conversion widen(codes.data_type, VELTDataTypeFloat32), narrow(VELTDataTypeFloat32, out.data_type);
  if (!numbers.can_read() || !narrow || !has_runs(out) || !has_runs(codes)) return false;
  return for_each_scaled_run(codes, out, scale, zero, axis, [&](const place& at, size_t n, float factor, float offset) {
    float values[256];
    // Without a conversion from the type of the codes, they are read one by one. This path uses an
    // offset in elements rather than an address, so a run may begin in the middle of a byte.
    if (widen) widen.run(n, run_at(codes, at), values);
    else for (size_t i = 0, first = offset_of(codes, at); i < n; ++i) values[i] = numbers[first + i];
    for (size_t i = 0; i < n; ++i) values[i] = (values[i] - offset) * factor;
    narrow.run(n, values, run_at(out, at));
  });
}

bool encode_scaled(const view& codes, const view& in, const view& scale, const view& zero,
                   std::optional<uint64_t> axis) {
  const bool is_signed = codes.data_type == VELTDataTypeInt8;
  if ((!is_signed && codes.data_type != VELTDataTypeUInt8) || !has_runs(in) || !has_runs(codes)) return false;
  const float least = is_signed ? -128 : 0, most = is_signed ? 127 : 255;
  const element_conversion widen(in.data_type, VELTDataTypeFloat32), narrow(VELTDataTypeFloat32, codes.data_type);
  return for_each_scaled_run(codes, in, scale, zero, axis, [&](const place& at, size_t n, float factor, float offset) {
    float values[256];
    widen.run(n, run_at(in, at), values);
    const float inverse = 1 / factor;
    for (size_t i = 0; i < n; ++i) {
      // The zero is added before rounding, so its fraction counts too. In the default rounding
      // mode, 2.5 becomes 2 and 3.5 becomes 4.
      const float code = std::nearbyint(values[i] * inverse + offset);
      // A NaN fails both comparisons and so gets to the last case. It can also arise here: 0 with
      // a scale of 0 is 0 times infinity.
      values[i] = code > least ? std::min(code, most) : code <= least ? least : 0;       // a NaN is 0
    }
    narrow.run(n, values, run_at(codes, at));
  });
}

bool decode_looked_up(const view& out, const view& codes, const view& table, std::optional<uint64_t> axis) {
  const number_reader numbers(codes);
  const size_t bytes = element_bytes(out.data_type), bits = element_bits(codes.data_type), rank = codes.rank;
  const bool is_one_table = table.rank == 1;
  if (bytes == 0 || bits == 0 || bits > 8 || table.data_type != out.data_type || out.rank != rank ||
      (!is_one_table && table.rank != rank + 2))
    return false;
  const size_t entries = table.size[is_one_table ? 0 : rank], vector = is_one_table ? 1 : table.size[rank + 1];
  // Any code must find an entry, so 4 bits need at least 16 entries; more are accepted.
  if (entries < size_t{1} << bits || (vector > 1 && (!axis || *axis >= rank))) return false;
  for (size_t k = 0; k < rank; ++k)
    if (out.size[k] != codes.size[k] * (vector > 1 && k == *axis ? vector : 1) ||
        (!is_one_table && (table.size[k] == 0 || codes.size[k] % table.size[k])))
      return false;
  const size_t last = rank == 0 ? 0 : rank - 1;
  for_each_row(codes, [&](place at) {
    for (size_t i = 0; i < (rank == 0 ? 1 : codes.size[last]); ++i) {
      at[last] = i;
      // Counted in elements of the table: with vectors of 2, code 3 begins at 6. Codes count as
      // unsigned whatever their type. The loop below adds the start of the block's table using the
      // strides, but the entries of one table and their elements must be contiguous.
      size_t entry = numbers.code(offset_of(codes, at)) * vector;
      place to = at;
      for (size_t k = 0; k < rank && !is_one_table; ++k)
        entry += at[k] / (codes.size[k] / table.size[k]) * static_cast<size_t>(table.stride[k]);
      // With vectors of 2, the code at place 5 of the axis fills places 10 and 11 of the output.
      if (vector > 1) to[*axis] *= vector;
      const size_t first = offset_of(out, to), step = vector > 1 ? static_cast<size_t>(out.stride[*axis]) : 0;
      for (size_t v = 0; v < vector; ++v)
        std::memcpy(static_cast<std::byte*>(out.data) + (first + v * step) * bytes,
                    static_cast<const std::byte*>(table.data) + (entry + v) * bytes, bytes);
    }
  });
  return true;
}

bool decode_scattered(const view& out, const view& values, const view& mask, size_t mask_bytes) {
  const size_t bytes = element_bytes(out.data_type), count = element_count(out), known = element_count(values);
  // The mask has one bit for each output element, so 10 elements need 2 bytes. Strides aren't used
  // here: values and output must be contiguous.
  if (bytes == 0 || values.data_type != out.data_type || mask_bytes < (count + 7) / 8) return false;
  const auto* const bits = static_cast<const uint8_t*>(mask.data);
  const auto* const from = static_cast<const std::byte*>(values.data);
  auto* const to = static_cast<std::byte*>(out.data);
  size_t next = 0;
  for (size_t i = 0; i < count; ++i) {
    if (!(bits[i / 8] >> (i % 8) & 1)) {
      std::memset(to + i * bytes, 0, bytes);
      continue;
    }
    // More bits are set than there are values. The elements before this one have already been
    // written, so the caller must discard the output. Values left over at the end are no error.
    if (next == known) return false;
    std::memcpy(to + i * bytes, from + next++ * bytes, bytes);
  }
  return true;
}

}  // namespace velt
