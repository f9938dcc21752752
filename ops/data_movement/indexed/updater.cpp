#include "ops/data_movement/indexed/updater.h"

#include "foundation/element.h"
#include "foundation/precise_sums.h"
#include "ops/data_movement/arrange.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <new>

namespace velt {
namespace {

template <class T> T divide(int a, int b) {
  using limits = std::numeric_limits<T>;
  return b == 0 ? (a > 0 ? limits::max() : limits::min()) : static_cast<T>(a / b);
}

// What is narrower than an int is computed as one and cut to its width.
template <std::integral T, VELTScatterMode Mode> void combine(void* to, const void* from, size_t count) {
  T* const target = static_cast<T*>(to);
  const T* const source = static_cast<const T*>(from);
  for (size_t i = 0; i < count; ++i) {
    const int a = target[i], b = source[i];
    if constexpr (Mode == VELTScatterModeAdd) target[i] = static_cast<T>(a + b);
    else if constexpr (Mode == VELTScatterModeSub) target[i] = static_cast<T>(a - b);
    else if constexpr (Mode == VELTScatterModeMul) target[i] = static_cast<T>(static_cast<unsigned>(a) * unsigned(b));
    else if constexpr (Mode == VELTScatterModeDiv) target[i] = divide<T>(a, b);
    else if constexpr (Mode == VELTScatterModeMax) target[i] = static_cast<T>(std::max(a, b));
    else target[i] = static_cast<T>(std::min(a, b));
  }
}

template <std::integral T> element_updater narrow_updater(VELTScatterMode mode) {
  constexpr element_updater::function functions[] = {
      combine<T, VELTScatterModeAdd>, combine<T, VELTScatterModeSub>, combine<T, VELTScatterModeMul>,
      combine<T, VELTScatterModeDiv>, combine<T, VELTScatterModeMax>, combine<T, VELTScatterModeMin>};
  return element_updater(functions[mode - VELTScatterModeAdd]);
}

struct combining_mover final : slice_mover {
  const element_updater update;
  const loop_nest<2> slice;
  std::byte* const to;
  const std::byte* const from;
  const ptrdiff_t to_element, from_element;
  const element_conversion widened;                      // of terms that are narrower than their sums

  combining_mover(const element_updater& update, const loop_nest<2>& slice, const indexed_tensors& tensors)
      : update(update), slice(slice), to(static_cast<std::byte*>(tensors.indexed.data)),
        from(static_cast<const std::byte*>(tensors.packed.data)),
        to_element(static_cast<ptrdiff_t>(element_bytes(tensors.indexed.data_type))),
        from_element(static_cast<ptrdiff_t>(element_bytes(tensors.packed.data_type))),
        widened(to_element == from_element
                    ? element_conversion()
                    : element_conversion(tensors.packed.data_type, tensors.indexed.data_type)) {}

  void move(const named_places& places) const override {
    if (slice.rank != 0)
      return places.for_each([&](const index_place& place) {
        for_each_run(slice, all_runs(slice), [&](const auto& offset, size_t run) {
          std::byte* const target = to + (place[indexed_side] + offset[0]) * to_element;
          const std::byte* const terms = from + (place[packed_side] + offset[1]) * from_element;
          widened ? combine_wide_run(target, terms, run) : update(target, terms, run);
        });
      });
    for (size_t r = 0; r < places.rows; ++r) {
      const auto [packed, indexed] = places.row(r);
      std::byte* const target = to + indexed * to_element;
      const std::byte* const terms = from + packed * from_element;
      widened ? combine_wide_runs(target, places.named, terms, places.packed_step)
              : combine_runs(target, places.named, terms, places.packed_step);
    }
  }

 private:
  // Runs that are `step` elements apart, with those that are named from `target` on.
  void combine_runs(std::byte* target, std::span<const ptrdiff_t> named, const std::byte* terms,
                    ptrdiff_t step) const {
    if (const arithmetic_kernel* const kernel = update.kernel(); kernel && slice.run_length == 1)
      return kernel->combine(target, named.data(), terms, step, named.size());
    for (const ptrdiff_t place : named) {
      update(target + place * to_element, terms, slice.run_length);
      terms += step * to_element;
    }
  }

  // The same for narrower terms, many of which are widened together. Apart, since what has such an array is no part of
  // a short loop.
  static constexpr size_t most_widened = 1024;
  [[gnu::noinline]] void combine_wide_runs(std::byte* target, std::span<const ptrdiff_t> named, const std::byte* terms,
                                           ptrdiff_t step) const {
    const size_t run = slice.run_length, together = step == static_cast<ptrdiff_t>(run) ? most_widened / run : 0;
    if (together < 2) {
      for (size_t i = 0; i < named.size(); ++i, terms += step * from_element)
        combine_wide_run(target + named[i] * to_element, terms, run);
      return;
    }
    alignas(64) float wide[most_widened];
    for (size_t n; !named.empty(); named = named.subspan(n), terms += n * run * widened.source_size()) {
      n = std::min(together, named.size());
      widened.run(n * run, terms, wide);
      combine_runs(target, named.first(n), reinterpret_cast<const std::byte*>(wide), step);
    }
  }
  [[gnu::noinline]] void combine_wide_run(std::byte* target, const std::byte* terms, size_t count) const {
    alignas(64) float wide[most_widened];
    for (size_t n; count != 0; count -= n, terms += n * widened.source_size(), target += n * sizeof(float)) {
      n = std::min(count, most_widened);
      widened.run(n, terms, wide);
      update(target, wide, n);
    }
  }
};

// Does the work for `most` positions at a time: the outermost dimension is cut first.
int work_in_parts(const indexed_access& access, const indexed_tensors& tensors, size_t most, const indexed_work& work) {
  const loop_nest<3>& positions = access.positions;
  const size_t all = positions.run_count();
  if (all <= most) return work(access, tensors);
  size_t k = positions.rank - 1;
  while (positions.size[k] == 1) --k;
  const size_t size = positions.size[k], length = std::max<size_t>(most / (all / size), 1);
  int result = 0;
  for (size_t first = 0; first < size && result == 0; first += length) {
    indexed_access part = access;
    part.positions.size[k] = std::min(length, size - first);
    const auto from = [&](view tensor, size_t side) {
      advance(tensor, static_cast<ptrdiff_t>(first) * positions.stride[side][k]);
      return tensor;
    };
    const view packed = from(tensors.packed, 0), indexed = from(tensors.indexed, 1), indices = from(tensors.indices, 2);
    result = work_in_parts(part, {indexed, indices, packed}, most, work);
  }
  return result;
}

// Counts how often places are named. Some share a counter.
struct name_counter final : slice_mover {
  mutable std::array<uint32_t, 1024> counts{};
  mutable uint32_t most = 0;

  void move(const named_places& places) const override {
    places.for_each([&](const index_place& place) {
      most = std::max(most, ++counts[static_cast<uint64_t>(place[indexed_side]) * 0x9e3779b97f4a7c15 >> 54]);
    });
  }
};
// Whether one place is named hundreds of times, though most are not. Every eleventh name tells: hardly any indices come
// in rows of 11, 22 or 33, where these would all be of one column.
bool has_frequent_place(const indexed_access& access, const view& indices) {
  constexpr size_t step = 11;
  const size_t positions = access.positions.run_count();
  if (positions <= 256) return false;
  indexed_access some = access;
  const auto sizes = some.positions.size.begin();
  const auto k = static_cast<size_t>(std::max_element(sizes, sizes + some.positions.rank) - sizes);
  some.positions.size[k] = (some.positions.size[k] - 1) / step + 1;
  for (auto& stride : some.positions.stride) stride[k] *= step;
  const name_counter names;
  for_each_index(some, indices, index_rule::first, names);
  // Places that are rare fill all counters alike, but for a few times the root of what these hold.
  const double usual = static_cast<double>(positions) / static_cast<double>(step * names.counts.size());
  return names.most > usual + std::max(23.0, 8 * std::sqrt(usual));
}

// Sums of 16 bits stop growing at 256 or 2048 times their terms. These are formed in fp32 and rounded once. What lies
// between them stays as it is. Large tensors that get few terms would take a hundred times longer so, and thrice the
// memory.
int add_widened(const indexed_access& access, const indexed_tensors& tensors, const indexed_work& work) {
  const view& to = tensors.indexed;
  const auto plan = plan_copy(to, to);
  const size_t spanned = spanned_elements(to).value_or(~size_t{0});
  const bool has_room = plan && spanned <= std::max(element_count(tensors.packed) / 16, size_t{1} << 22);
  struct alignas(64) line { float x[16]; };              // of the cache: rows that lie across two take longer
  const std::unique_ptr<line[]> lines(has_room ? new (std::nothrow) line[spanned / 16 + 1] : nullptr);
  if (!lines) return work(access, tensors);
  float* const sums = reinterpret_cast<float*>(lines.get());
  run_copy(*plan, true, sums, VELTDataTypeFloat32, to.data, to.data_type);
  view wide = to;
  wide.data = sums, wide.data_type = VELTDataTypeFloat32;
  const int result = add_slices(access, {wide, tensors.indices, tensors.packed}, work);
  run_copy(*plan, true, to.data, to.data_type, sums, VELTDataTypeFloat32);
  return result;
}

}  // namespace

int add_slices(const indexed_access& access, const indexed_tensors& tensors, const indexed_work& work) {
  constexpr size_t most = 1 << 16;                       // positions of a part
  const view& to = tensors.indexed;
  const bool is_wide = to.data_type == VELTDataTypeFloat32;
  if (!is_floating(to.data_type) || (is_wide && access.positions.run_count() <= most)) return work(access, tensors);
  const size_t elements = element_count(to);
  const size_t terms = elements == 0 ? 0 : element_count(tensors.packed) / elements;         // of each, on average
  if (!is_wide && (terms >= 16 || has_frequent_place(access, tensors.indices)))
    return add_widened(access, tensors, work);
  if (!is_wide || terms < max_fp32_terms) return work(access, tensors);
  const auto whole = plan_copy(to, to);
  const std::unique_ptr<double[]> totals(new (std::nothrow) double[elements]);
  if (!whole || whole->rank != 0 || !totals) return work(access, tensors);
  const precise_sums sums(static_cast<float*>(to.data), elements, totals.get());
  const int result = work_in_parts(access, tensors, most, [&](const auto& part, const indexed_tensors& of) {
    const int failure = work(part, of);
    sums.flush_sums();
    return failure;
  });
  sums.finish();
  return result;
}

element_updater get_vector_updater(VELTDataType type, VELTScatterMode mode) {
  if (mode < VELTScatterModeAdd || mode > VELTScatterModeMin) return {};
  constexpr VELTArithmeticFunctionCode codes[] = {0, 1, 2, 3, 30, 29};           // from add to min
  switch (type) {
    case VELTDataTypeFloat32:
    case VELTDataTypeFloat16:
    case VELTDataTypeBFloat16:
    case VELTDataTypeInt32:
      return element_updater(get_binary_arithmetic_kernel(type, codes[mode - VELTScatterModeAdd]));
    case VELTDataTypeInt8: return narrow_updater<int8_t>(mode);
    case VELTDataTypeInt16: return narrow_updater<int16_t>(mode);
    case VELTDataTypeUInt8: return narrow_updater<uint8_t>(mode);
    case VELTDataTypeUInt16: return narrow_updater<uint16_t>(mode);
    default: return {};
  }
}

int scatter(const indexed_access& access, const indexed_tensors& tensors, index_rule rule, VELTScatterMode mode,
            size_t threads) {
  if (mode == VELTScatterModeUpdate) return copy_indexed(access, tensors, rule, indexed_side, threads);
  const element_updater update = get_vector_updater(tensors.indexed.data_type, mode);
  if (!update || tensors.packed.data_type != tensors.indexed.data_type) return -1;
  const auto combine_part = [&](const indexed_access& part, const indexed_tensors& of) {
    const bool is_widened = of.indexed.data_type != tensors.indexed.data_type;
    return for_each_index(part, of.indices, rule,
                          combining_mover(is_widened ? get_vector_updater(of.indexed.data_type, mode) : update,
                                          plan_slice(part, indexed_side), of));
  };
  const auto combine = [&](const indexed_access& part, const indexed_tensors& of) {
    return share_indexed(part, of, rule, indexed_side, threads, std::ref(combine_part));
  };
  const bool adds = mode == VELTScatterModeAdd || mode == VELTScatterModeSub;
  return adds ? add_slices(access, tensors, std::ref(combine)) : combine(access, tensors);
}

}  // namespace velt
