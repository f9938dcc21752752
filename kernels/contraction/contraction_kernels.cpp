#include "kernels/contraction/contraction_kernels.h"

#include "kernels/simd/elementwise.h"
#include "kernels/simd/shuffle.h"

#include <algorithm>
#include <type_traits>

namespace velt::VELT_ISA {
namespace {

// Converts a single element. `to_float` contains no instruction for halves, since all builds share it.
template <class T> float element_to_float(T x) {
#ifdef __F16C__
  if constexpr (std::is_same_v<T, half>) return _cvtsh_ss(x.bits);
#endif
  return to_float(x);
}

// Returns the first term of a sum.
template <class Element> const typename Element::type* first_term(const summed_operand& x, size_t sum) {
  return static_cast<const typename Element::type*>(x.data) + static_cast<ptrdiff_t>(sum) * x.sum_stride;
}
template <class Element> summed_operand skip_sums(const summed_operand& x, size_t sum_count) {
  summed_operand remaining_sums = x;
  remaining_sums.data = first_term<Element>(x, sum_count);
  return remaining_sums;
}

// --- Adjacent elements ----------------------------------------------------------------------------------------------

// Readers that load the elements of eight adjacent sums, from sum i on. The elements are contiguous, or there is a
// single one that all sums share.
template <class Element> struct contiguous_elements {
  using type = typename Element::type;
  static lanes load(const type* data, size_t i) { return Element::load(data + i); }
};
template <class Element> struct shared_element {
  using type = typename Element::type;
  static lanes load(const type* data, size_t) { return lanes(element_to_float(*data)); }
};

// Adds all products to `sum_count` sums, which are kept in registers. Several registers are interleaved, since each
// addition waits for the previous one to the same register. The last two registers overlap if `sum_count` isn't a
// multiple of 8. `Registers` is `sum_count` / 8, rounded up. x and y are the first elements of a and b.
template <size_t Registers, class A, class B, class Accumulator>
[[gnu::always_inline]] inline void add_to_registers(float* sums, size_t sum_count, const typename A::type* x_loop,
                                                    const typename B::type* y_loop, const summed_operand& a,
                                                    const summed_operand& b, term_loops loops) {
  const auto first_sum = [=](size_t r) { return r + 1 == Registers ? sum_count - 8 : 8 * r; };
  lanes accumulators[Registers];
  for (size_t r = 0; r < Registers; ++r) accumulators[r] = lanes::load(sums + first_sum(r));
  for (size_t loop = 0; loop < loops.loop_count; ++loop, x_loop += a.loop_stride, y_loop += b.loop_stride) {
    const auto* x = x_loop;
    const auto* y = y_loop;
    for (size_t term = 0; term < loops.term_count; ++term, x += a.term_stride, y += b.term_stride)
      for (size_t r = 0; r < Registers; ++r)
        accumulators[r] = Accumulator::round(accumulators[r] + A::load(x, first_sum(r)) * B::load(y, first_sum(r)));
  }
  for (size_t r = 0; r < Registers; ++r) accumulators[r].store(sums + first_sum(r));
}

// Adds all products to the sums, up to 40 sums at a time. There are at least 8 sums.
template <class A, class B, class Accumulator>
void add_to_adjacent_sums(float* sums, size_t sum_count, const typename A::type* x, const typename B::type* y,
                          const summed_operand& a, const summed_operand& b, term_loops loops) {
  // Five registers hold the last 40 sums. If there are more, at least 9 remain, which is enough to fill a register.
  for (; sum_count > 40; sum_count -= 32) {
    add_to_registers<4, A, B, Accumulator>(sums, 32, x, y, a, b, loops);
    sums += 32;
    x += 32 * a.sum_stride;
    y += 32 * b.sum_stride;
  }
  if (sum_count > 32) add_to_registers<5, A, B, Accumulator>(sums, sum_count, x, y, a, b, loops);
  else if (sum_count > 24) add_to_registers<4, A, B, Accumulator>(sums, sum_count, x, y, a, b, loops);
  else if (sum_count > 16) add_to_registers<3, A, B, Accumulator>(sums, sum_count, x, y, a, b, loops);
  else if (sum_count > 8) add_to_registers<2, A, B, Accumulator>(sums, sum_count, x, y, a, b, loops);
  else add_to_registers<1, A, B, Accumulator>(sums, sum_count, x, y, a, b, loops);
}

// Adds the products of a few terms at a time to all sums. Each term may be in another memory page, and the TLB has few
// entries. These terms are a part of a long loop or several short loops, so the terms of each sum stay in order.
template <class A, class B, class Accumulator>
void add_adjacent_elements(float* sums, size_t sum_count, const summed_operand& a, const summed_operand& b,
                           term_loops loops) {
  const auto* const x = first_term<A>(a, 0);
  const auto* const y = first_term<B>(b, 0);
  // Up to 64 sums need at most two passes over the terms, so each page is loaded at most twice anyway.
  constexpr size_t max_sums_in_two_passes = 64;
  if (sum_count <= max_sums_in_two_passes)
    return add_to_adjacent_sums<A, B, Accumulator>(sums, sum_count, x, y, a, b, loops);
  constexpr size_t max_terms = 16;
  const size_t max_loops = std::max<size_t>(max_terms / loops.term_count, 1);
  for (size_t loop = 0; loop < loops.loop_count; loop += max_loops)
    for (size_t term = 0; term < loops.term_count; term += max_terms) {
      const auto offset = [=](const summed_operand& operand) {
        return static_cast<ptrdiff_t>(loop) * operand.loop_stride + static_cast<ptrdiff_t>(term) * operand.term_stride;
      };
      add_to_adjacent_sums<A, B, Accumulator>(
          sums, sum_count, x + offset(a), y + offset(b), a, b,
          {std::min(loops.term_count - term, max_terms), std::min(loops.loop_count - loop, max_loops)});
    }
}

// --- Transposed terms -----------------------------------------------------------------------------------------------

template <class Accumulator> lanes round_sums(lanes sums) { return Accumulator::round(sums); }
template <class Accumulator> twice<lanes> round_sums(twice<lanes> sums) {
  if constexpr (std::is_same_v<Accumulator, f32>) return sums;
  else return {Accumulator::round(sums.lower()), Accumulator::round(sums.upper())};
}

// Reads an operand of `lane_count<V>` sums.
template <class V, class Element> class term_reader {
 public:
  // Lanes without a sum repeat the last one.
  term_reader(const summed_operand& x, size_t sum_count) : strides_(x) {
    for (size_t i = 0; i < lane_count<V>; ++i) sums_[i] = first_term<Element>(x, std::min(i, sum_count - 1));
  }
  // Continues with the first loop of other sums.
  void start_group(size_t first_sum) { loop_offset_ = static_cast<ptrdiff_t>(first_sum) * strides_.sum_stride; }
  void next_loop() { loop_offset_ += strides_.loop_stride; }
  bool has_contiguous_terms() const { return strides_.term_stride == 1; }

  // Returns up to eight contiguous terms of sum i. The upper half of a longer vector has those of sum i + 8.
  V load_contiguous(size_t i, size_t first_term, size_t term_count) const {
    const ptrdiff_t offset = loop_offset_ + static_cast<ptrdiff_t>(first_term);
    const auto load = [=](const typename Element::type* terms) {
      return load_partial<lanes>(contiguous_reader<Element>{terms}, 0, term_count);
    };
    if constexpr (std::is_same_v<V, lanes>) return load(sums_[i] + offset);
    else return {load(sums_[i] + offset), load(sums_[i + 8] + offset)};
  }
  // Returns a term of all sums, whose elements are adjacent, or the same.
  V load_adjacent(size_t term) const {
    const auto* const element = sums_[0] + loop_offset_ + static_cast<ptrdiff_t>(term) * strides_.term_stride;
    if (strides_.sum_stride == 0) return V(element_to_float(*element));
    return load_blocks<V>(contiguous_reader<Element>{element}, 0);
  }

 private:
  const typename Element::type* sums_[lane_count<V>];
  const summed_operand strides_;
  ptrdiff_t loop_offset_ = 0;
};

// Adds all products to groups of `group_size` sums each, which are at most `lane_count<V>`. Each sum is a lane, and its
// products are added in order. A block of `block_length` terms of each sum is loaded at a time, and transposed. The
// terms of a are contiguous. Those of b are contiguous, too, or its elements are adjacent for all lanes, or the same
// for all sums.
//
// `block_length` is the constant 8, which the compiler can use, or the number of terms if loops are shorter. All
// functions are inlined, since calls would pass the registers through memory.
template <class V, class A, class B, class Accumulator, class Length>
[[gnu::noinline, gnu::flatten]] void add_transposed_terms(float* sums, size_t group_size, size_t group_count,
                                                          const summed_operand& a, const summed_operand& b,
                                                          term_loops loops, Length block_length) {
  term_reader<V, A> x(a, group_size);
  term_reader<V, B> y(b, group_size);
  for (size_t first_sum = 0; first_sum < group_count * group_size; first_sum += group_size) {
    x.start_group(first_sum);
    y.start_group(first_sum);
    V lane_sums = load_partial<V>(contiguous_reader<f32>{sums}, first_sum, group_size);
    for (size_t loop = 0; loop < loops.loop_count; ++loop) {
      for (size_t term = 0; term < loops.term_count; term += 8) {
        // The last block may overlap the previous one, whose terms were already added.
        const size_t first_term = std::min(term, loops.term_count - block_length);
        const size_t already_added = term - first_term;
        V products[8];
        for (size_t i = 0; i < 8; ++i) products[i] = x.load_contiguous(i, first_term, block_length);
        if (y.has_contiguous_terms()) {
          for (size_t i = 0; i < 8; ++i) products[i] = products[i] * y.load_contiguous(i, first_term, block_length);
          transpose(products);
        } else {
          transpose(products);
          for (size_t t = 0; t < 8; ++t)
            if (t < block_length) products[t] = products[t] * y.load_adjacent(first_term + t);
        }
        // The loop always begins with 0, so that the compiler unrolls it and `products` stays in registers. A loop from
        // `already_added` on takes up to 28 % longer.
        for (size_t t = 0; t < 8; ++t)
          if (t >= already_added && t < block_length) lane_sums = round_sums<Accumulator>(lane_sums + products[t]);
      }
      x.next_loop();
      y.next_loop();
    }
    store_partial<f32>(sums + first_sum, group_size, lane_sums);
  }
}

// Calls `add_transposed_terms` with the length of its blocks.
template <class V, class A, class B, class Accumulator>
void add_transposed_blocks(float* sums, size_t group_size, size_t group_count, const summed_operand& a,
                           const summed_operand& b, term_loops loops) {
  if (loops.term_count >= 8) {
    constexpr std::integral_constant<size_t, 8> block_length;
    add_transposed_terms<V, A, B, Accumulator>(sums, group_size, group_count, a, b, loops, block_length);
  } else {
    add_transposed_terms<V, A, B, Accumulator>(sums, group_size, group_count, a, b, loops, loops.term_count);
  }
}

// Processes groups of `lane_count<V>` sums, and the remaining sums if these are at least `min_sums`. Returns the number
// of sums that were processed.
template <class V, class A, class B, class Accumulator>
size_t add_transposed_groups(float* sums, size_t sum_count, size_t min_sums, const summed_operand& a,
                             const summed_operand& b, term_loops loops) {
  const size_t group_count = sum_count / lane_count<V>;
  if (group_count > 0) add_transposed_blocks<V, A, B, Accumulator>(sums, lane_count<V>, group_count, a, b, loops);
  const size_t grouped_sums = group_count * lane_count<V>;
  const size_t remaining_sums = sum_count - grouped_sums;
  if (remaining_sums < min_sums) return grouped_sums;
  add_transposed_blocks<V, A, B, Accumulator>(sums + grouped_sums, remaining_sums, 1, skip_sums<A>(a, grouped_sums),
                                              skip_sums<B>(b, grouped_sums), loops);
  return sum_count;
}

#ifdef __AVX512F__
// Whether sums are so far apart that the terms of 16 sums share a few cache sets, and evict each other.
template <class Element> bool has_cache_conflicts(const summed_operand& x) {
  constexpr ptrdiff_t critical_distance = 2048 / sizeof(typename Element::type);
  return x.sum_stride != 0 && x.sum_stride % critical_distance == 0;
}

// Does the same as `add_transposed_terms` for eight sums with cache conflicts. Loads 16 terms of each sum at a time.
// These fill a cache line in fp32, so the line isn't needed again after it was evicted. The terms of a and b are
// contiguous, and each loop has at least 16.
template <class A, class B, class Accumulator>
[[gnu::noinline, gnu::flatten]] void add_conflicting_terms(float* sums, const summed_operand& a,
                                                           const summed_operand& b, term_loops loops) {
  const auto* x_loop = first_term<A>(a, 0);
  const auto* y_loop = first_term<B>(b, 0);
  lanes lane_sums = lanes::load(sums);
  for (size_t loop = 0; loop < loops.loop_count; ++loop) {
    for (size_t term = 0; term < loops.term_count; term += 16) {
      // The last block may overlap the previous one, whose terms were already added.
      const size_t first = std::min(term, loops.term_count - 16);
      const size_t already_added = term - first;
      contiguous_reader<A> x{x_loop + first};
      contiguous_reader<B> y{y_loop + first};
      twice<lanes> products[8];
      for (size_t i = 0; i < 8; ++i) {
        products[i] = load_blocks<twice<lanes>>(x, 0) * load_blocks<twice<lanes>>(y, 0);
        x.data += a.sum_stride;
        y.data += b.sum_stride;
      }
      // Afterwards, products[t] contains term t of all sums in its lower half, and term t + 8 in its upper half.
      transpose(products);
      for (size_t t = 0; t < 8; ++t)
        if (t >= already_added) lane_sums = Accumulator::round(lane_sums + products[t].lower());
      for (size_t t = 0; t < 8; ++t)
        if (t + 8 >= already_added) lane_sums = Accumulator::round(lane_sums + products[t].upper());
    }
    x_loop += a.loop_stride;
    y_loop += b.loop_stride;
  }
  lane_sums.store(sums);
}
#endif

// Whether there are masked loads for these elements. Without them, loading less than eight terms takes too long.
#if defined(__AVX512F__)
template <class Element> constexpr bool has_masked_loads = true;
#elif defined(__AVX__)
template <class Element> constexpr bool has_masked_loads = sizeof(typename Element::type) == 4;
#else
template <class Element> constexpr bool has_masked_loads = false;
#endif

// Adds all products to the sums, with the conditions of `add_transposed_terms`. Returns the number of sums that were
// processed. The remaining ones are so few that transposing takes longer than it saves.
template <class A, class B, class Accumulator>
size_t add_all_transposed_terms(float* sums, size_t sum_count, const summed_operand& a, const summed_operand& b,
                                term_loops loops) {
  constexpr size_t min_sums_of_short_loops = 32;           // with fewer, preparing the groups takes most of the time
  const bool has_short_loops = loops.term_count < 8;
  const bool is_short_loop_fast = has_masked_loads<A> && has_masked_loads<B> && sum_count >= min_sums_of_short_loops;
  if (has_short_loops && !is_short_loop_fast) return 0;
  // If vectors load the elements of b from adjacent sums, there must be a sum for each lane.
  const bool needs_full_vectors = b.term_stride != 1 && b.sum_stride == 1;
  size_t processed_sums = 0;
#ifdef __AVX512F__
  const bool has_contiguous_blocks = b.term_stride == 1 && loops.term_count >= 16;
  if (has_contiguous_blocks && has_cache_conflicts<A>(a) && has_cache_conflicts<B>(b)) {
    for (; sum_count - processed_sums >= 8; processed_sums += 8)
      add_conflicting_terms<A, B, Accumulator>(sums + processed_sums, skip_sums<A>(a, processed_sums),
                                               skip_sums<B>(b, processed_sums), loops);
  } else {                                                 // sixteen sums at a time
    const size_t min_sums = needs_full_vectors ? lane_count<twice<lanes>> : lane_count<lanes> + 1;
    processed_sums = add_transposed_groups<twice<lanes>, A, B, Accumulator>(sums, sum_count, min_sums, a, b, loops);
  }
#endif
#ifdef __AVX__
  // Converting 16-bit elements one by one takes so long that eight lanes are faster even for a single sum.
  constexpr bool converts_elements = sizeof(typename A::type) == 2 || sizeof(typename B::type) == 2;
  constexpr size_t min_worthwhile_sums = converts_elements ? 1 : 2;
#else
  constexpr size_t min_worthwhile_sums = 4;
#endif
  const size_t min_sums = needs_full_vectors ? lane_count<lanes> : min_worthwhile_sums;
  processed_sums += add_transposed_groups<lanes, A, B, Accumulator>(
      sums + processed_sums, sum_count - processed_sums, min_sums, skip_sums<A>(a, processed_sums),
      skip_sums<B>(b, processed_sums), loops);
  return processed_sums;
}

// --- Single elements ------------------------------------------------------------------------------------------------

template <class Accumulator> float round_sum(float sum) {
  if constexpr (std::is_same_v<Accumulator, f16>) return to_float(to_half(sum));
  else return sum;
}

// Adds all products to `sum_count` sums, element by element. The additions are interleaved, since each one waits for
// the previous one to the same sum.
template <size_t sum_count, class A, class B, class Accumulator>
void add_single_elements(float* sums, const summed_operand& a, const summed_operand& b, term_loops loops) {
  float accumulators[sum_count];
  std::copy_n(sums, sum_count, accumulators);
  const auto* x_loop = first_term<A>(a, 0);
  const auto* y_loop = first_term<B>(b, 0);
  for (size_t loop = 0; loop < loops.loop_count; ++loop, x_loop += a.loop_stride, y_loop += b.loop_stride) {
    const auto* x = x_loop;
    const auto* y = y_loop;
    for (size_t term = 0; term < loops.term_count; ++term, x += a.term_stride, y += b.term_stride)
      for (size_t i = 0; i < sum_count; ++i) {
        const auto sum = static_cast<ptrdiff_t>(i);
        const float product = element_to_float(x[sum * a.sum_stride]) * element_to_float(y[sum * b.sum_stride]);
        accumulators[i] = round_sum<Accumulator>(accumulators[i] + product);
      }
  }
  std::copy_n(accumulators, sum_count, sums);
}

template <class A, class B, class Accumulator>
void add_all_single_elements(float* sums, size_t sum_count, const summed_operand& a, const summed_operand& b,
                             term_loops loops) {
  size_t i = 0;
  for (; sum_count - i >= 4; i += 4)
    add_single_elements<4, A, B, Accumulator>(sums + i, skip_sums<A>(a, i), skip_sums<B>(b, i), loops);
  for (; sum_count - i >= 2; i += 2)
    add_single_elements<2, A, B, Accumulator>(sums + i, skip_sums<A>(a, i), skip_sums<B>(b, i), loops);
  if (i < sum_count)
    add_single_elements<1, A, B, Accumulator>(sums + i, skip_sums<A>(a, i), skip_sums<B>(b, i), loops);
}

// --- All methods ----------------------------------------------------------------------------------------------------

// Adds all products to the sums. Exchanges the operands where this saves another copy of a function.
template <class A, class B, class Accumulator>
void add_products(float* sums, size_t sum_count, const summed_operand& a, const summed_operand& b, term_loops loops) {
  using contiguous_a = contiguous_elements<A>;
  using contiguous_b = contiguous_elements<B>;
  size_t processed_sums = 0;
  switch (choose_sum_method(sum_count, a, b, loops.term_count)) {
    case sum_method::adjacent_elements:
      if (a.sum_stride == 0)
        return add_adjacent_elements<contiguous_b, shared_element<A>, Accumulator>(sums, sum_count, b, a, loops);
      if (b.sum_stride == 0)
        return add_adjacent_elements<contiguous_a, shared_element<B>, Accumulator>(sums, sum_count, a, b, loops);
      return add_adjacent_elements<contiguous_a, contiguous_b, Accumulator>(sums, sum_count, a, b, loops);
    case sum_method::transposed_terms:
      // The terms of the first operand must be contiguous.
      if (a.term_stride == 1)
        processed_sums = add_all_transposed_terms<A, B, Accumulator>(sums, sum_count, a, b, loops);
      else
        processed_sums = add_all_transposed_terms<B, A, Accumulator>(sums, sum_count, b, a, loops);
      break;
    case sum_method::single_elements: break;
  }
  add_all_single_elements<A, B, Accumulator>(sums + processed_sums, sum_count - processed_sums,
                                             skip_sums<A>(a, processed_sums), skip_sums<B>(b, processed_sums), loops);
}

// Returns the dot product of two contiguous vectors with n elements. The element policies X and Y convert the elements
// to fp32. Product i is added to lane i % 8 of `sums`, and the last n % 8 products to the total of the lanes. Results
// depend on this order.
template <class X, class Y> float dot_product(const void* x_data, const void* y_data, size_t n) {
  const auto* x = static_cast<const typename X::type*>(x_data);
  const auto* y = static_cast<const typename Y::type*>(y_data);
  lanes sums(0.0f);
  size_t i = 0;
  for (; i + 8 <= n; i += 8) sums = sums + X::load(x + i) * Y::load(y + i);
  alignas(32) float partial_sums[8];
  sums.store(partial_sums);
  const auto& s = partial_sums;
  float total = ((s[0] + s[4]) + (s[2] + s[6])) + ((s[1] + s[5]) + (s[3] + s[7]));
  for (; i < n; ++i) total += to_float(x[i]) * to_float(y[i]);
  return total;
}

template <class A, class B>
constexpr type_pair_kernels kernels_for = {add_products<A, B, f32>, dot_product<A, B>};

}  // namespace

constinit const contraction_kernels contraction_table = {
    {{kernels_for<f32, f32>, kernels_for<f32, f16>, kernels_for<f32, b16>},
     {kernels_for<f16, f32>, kernels_for<f16, f16>, kernels_for<f16, b16>},
     {kernels_for<b16, f32>, kernels_for<b16, f16>, kernels_for<b16, b16>}},
    add_products<f16, f16, f16>};

}  // namespace velt::VELT_ISA
