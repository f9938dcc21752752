#include "ops/data_movement/indexed/indexed_copy.h"

#include "foundation/element.h"
#include "foundation/message.h"
#include "foundation/work_split.h"
#include "kernels/data_movement/lines.h"
#include "ops/data_movement/arrange.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <limits>
#include <type_traits>

namespace velt {

// --- Indices -------------------------------------------------------------------------------------------------------

namespace {

// The position that an index names, or `size` when there is none.
template <std::integral Index> size_t resolve(Index index, size_t size, index_rule rule) {
  if (std::cmp_greater_equal(index, 0) && std::cmp_less(index, size)) return static_cast<size_t>(index);
  const bool wraps = rule == index_rule::wrap_or_first || rule == index_rule::wrap_or_reject;
  if constexpr (std::is_signed_v<Index>)
    if (const int64_t wrapped = int64_t{index} + static_cast<int64_t>(size); wraps && index < 0 && wrapped >= 0)
      return static_cast<size_t>(wrapped);
  return rule == index_rule::reject || rule == index_rule::wrap_or_reject ? size : 0;
}

// Adds what n indices, `next` apart, name along a dimension to their places. Answers how many name something.
template <std::integral Index>
size_t add_positions(ptrdiff_t* __restrict places, const std::byte* __restrict indices, ptrdiff_t next, size_t n,
                     const indexed_access::component& dimension, index_rule rule) {
  const auto [size, distance] = dimension;
  const auto add = [&](auto step) {
    const auto read = [=](size_t i) {
      Index index;
      std::memcpy(&index, indices + static_cast<ptrdiff_t>(i) * step * ptrdiff_t{sizeof(Index)}, sizeof index);
      return index;
    };
    using number = std::make_unsigned_t<Index>;              // negative ones are larger than any size
    const auto limit = static_cast<number>(std::min<uint64_t>(size, std::numeric_limits<Index>::max()));
    number outside = 0;
    for (size_t i = 0; i < n; ++i) outside |= static_cast<number>(read(i)) >= limit;
    // Where all lie inside, no rule is needed. The compiler forms products one by one: neighbours need none.
    if (outside == 0 && std::in_range<int32_t>(size) && std::in_range<int32_t>(distance)) {
      const auto narrow = static_cast<int32_t>(distance);
      if (narrow == 1)
        for (size_t i = 0; i < n; ++i) places[i] += static_cast<int32_t>(read(i));
      else
        for (size_t i = 0; i < n; ++i) places[i] += int64_t{static_cast<int32_t>(read(i))} * narrow;
      return n;
    }
    for (size_t i = 0; i < n; ++i) {
      const size_t position = resolve(read(i), size, rule);
      if (position >= size) return i;
      places[i] += static_cast<ptrdiff_t>(position) * distance;
    }
    return n;
  };
  return next == 1 ? add(std::integral_constant<ptrdiff_t, 1>{}) : add(next);
}

template <std::integral Index>
int walk_indices(const indexed_access& access, const std::byte* indices, index_rule rule, const slice_mover& mover) {
  loop_nest<3> outer = access.positions;
  // Indices that follow each other, though what they name may not, and rows that all have the same ones. Behind several
  // lines of indices, such rows would be written in another order.
  loop_nest<1> lines;
  size_t count = 1, rows = 1;
  std::array<ptrdiff_t, 3> step{}, row_step{};
  const auto get_strides = [&] { return std::array{outer.stride[0][0], outer.stride[1][0], outer.stride[2][0]}; };
  const auto follows = [&](size_t side) { return outer.stride[side][0] == static_cast<ptrdiff_t>(count) * step[side]; };
  if (outer.stride[2][0] != 0) step = get_strides();
  while (outer.stride[2][0] != 0 && follows(2) && follows(packed_side)) {
    lines.add(outer.size[0], {outer.stride[indexed_side][0]});
    count *= outer.size[0];
    outer.remove(0);
  }
  if (lines.rank < 2 && outer.rank != 0 && outer.stride[2][0] == 0) {
    rows = outer.size[0], row_step = get_strides();
    outer.remove(0);
  }

  std::array<ptrdiff_t, 4096> named;
  // How many indices from `tuple` on name a place, of those with these numbers: component by component.
  const auto find = [&](const std::byte* tuple, range numbers) {
    ptrdiff_t* to = named.data();
    for_each_inner_loop(lines, numbers, [&, next = step[indexed_side]](const auto& offset, size_t n) {
      ptrdiff_t place = offset[0];
      for (size_t i = 0; i < n; ++i, place += next) to[i] = place;
      to += n;
    });
    size_t found = numbers.end - numbers.begin;
    for (size_t c = 0; c < access.component_count; ++c, tuple += access.component_stride * ptrdiff_t{sizeof(Index)})
      found = add_positions<Index>(named.data(), tuple, step[2], found, access.components[c], rule);
    return found;
  };
  bool refused = false;
  for_each_run(outer, all_runs(outer), [&](const auto& offset, size_t) {
    for (size_t first = 0, n; first < count && !refused; first += n) {
      const auto before = static_cast<ptrdiff_t>(first);
      n = std::min(count - first, named.size());
      const std::byte* const tuple = indices + (offset[2] + before * step[2]) * ptrdiff_t{sizeof(Index)};
      const size_t found = find(tuple, {first, first + n});
      refused = found < n;
      const index_place start{offset[packed_side] + before * step[packed_side], offset[indexed_side]};
      mover.move({std::span(named).first(found), step[packed_side], start, rows,
                  {row_step[packed_side], row_step[indexed_side]}});
    }
  });
  return refused ? index_out_of_range : 0;
}

}  // namespace

int for_each_index(const indexed_access& access, const view& indices, index_rule rule, const slice_mover& mover) {
  int result = -1;
  with_type(indices.data_type, [&]<class Index>(std::type_identity<Index>) {
    if constexpr (std::is_integral_v<Index>)
      result = walk_indices<Index>(access, static_cast<const std::byte*>(indices.data), rule, mover);
  });
  return result;
}

// --- Copies --------------------------------------------------------------------------------------------------------

namespace {

// Both sides of a copy and the sizes of their elements.
struct copied_side {
  index_side to;
  std::byte* target;
  const std::byte* source;
  ptrdiff_t target_element, source_element;

  std::byte* target_at(const index_place& place) const { return target + place[to] * target_element; }
  const std::byte* source_at(const index_place& place) const { return source + place[1 - to] * source_element; }
};

// The same few places of many short rows, such as colours in another order.
bool shuffle_words(const copied_side& side, const named_places& places) {
  const size_t size = static_cast<size_t>(side.target_element), count = places.named.size();
  if (side.to != packed_side || places.packed_step != 1 || count * size > longest_shuffled ||
      places.row_step[packed_side] != static_cast<ptrdiff_t>(count))
    return false;
  shuffled_rows rows{size, count * size, places.rows, places.row_step[indexed_side] * side.target_element, {}};
  for (size_t i = 0; i < rows.bytes; ++i)
    rows.from[i] = places.named[i / size] * side.target_element + static_cast<ptrdiff_t>(i % size);
  if (!rows.fit()) return false;
  for_this_processor(move_lines).shuffle(rows, side.source_at(places.first), side.target_at(places.first));
  return true;
}

// Places at equal distances are a line in each row, such as every other column.
bool gather_lines(const copied_side& side, const named_places& places) {
  const std::span named = places.named;
  if (side.to != packed_side || named.size() < 8) return false;
  const ptrdiff_t size = side.target_element, step = named[1] - named[0];
  for (size_t i = 2; i < named.size(); ++i)
    if (named[i] - named[i - 1] != step) return false;
  const piece_rows lines{static_cast<size_t>(size), named.size(), places.rows,
                         {step * size, places.row_step[indexed_side] * size},
                         {places.packed_step * size, places.row_step[packed_side] * size}};
  const index_place first = places.in_row(places.first, 0);
  for_this_processor(move_lines).rows(lines, side.source_at(first), side.target_at(first));
  return true;
}

template <size_t Bytes> void copy_word(std::byte* to, const std::byte* from, size_t) { std::memcpy(to, from, Bytes); }
// From Half bytes to twice as many: the first and the last Half, which may overlap.
template <size_t Half> void copy_halves(std::byte* to, const std::byte* from, size_t bytes) {
  struct half { std::byte content[Half]; } first, last;
  std::memcpy(&first, from, Half), std::memcpy(&last, from + bytes - Half, Half);
  std::memcpy(to, &first, Half), std::memcpy(to + bytes - Half, &last, Half);
}
void copy_all(std::byte* to, const std::byte* from, size_t bytes) { std::memcpy(to, from, bytes); }

// Row after row, so that each is read while it lies in the first cache. Long slices at random places wait for memory:
// they are fetched a few indices ahead.
template <auto copy> void move_rows(const copied_side& side, const named_places& places, size_t bytes) {
  constexpr size_t ahead = 8, line = 64, longest = 1024;
  const size_t fetched = copy == copy_all ? std::min(bytes, longest) : 0, count = places.named.size();
  const ptrdiff_t* const named = places.named.data();         // which no write changes
  const ptrdiff_t size = side.target_element, step = places.packed_step * size;
  for (size_t r = 0; r < places.rows; ++r) {
    std::byte* to = side.target_at(places.row(r));
    const std::byte* from = side.source_at(places.row(r));
    if (side.to == indexed_side)
      for (const ptrdiff_t place : places.named) copy(to + place * size, from, bytes), from += step;
    else
      for (size_t i = 0; i < count; ++i, to += step) {
        for (size_t at = 0; at < fetched && i + ahead < count; at += line)
          __builtin_prefetch(from + named[i + ahead] * size + at);
        copy(to, from + named[i] * size, bytes);
      }
  }
}

constexpr size_t group = 4;                             // words that are written at once, where they lie side by side

template <size_t Bytes> void gather_rows(const copied_side& side, const named_places& places) {
  const size_t count = places.named.size();
  const ptrdiff_t* const named = places.named.data();
  const ptrdiff_t size = side.target_element;
  for (size_t r = 0; r < places.rows; ++r) {
    std::byte* to = side.target_at(places.row(r));
    const std::byte* const from = side.source_at(places.row(r));
    size_t i = 0;
    for (; i + group <= count; i += group, to += group * Bytes) {
      std::array<std::byte, group * Bytes> words;
      for (size_t k = 0; k < group; ++k) std::memcpy(&words[k * Bytes], from + named[i + k] * size, Bytes);
      std::memcpy(to, &words, sizeof words);
    }
    for (; i < count; ++i, to += Bytes) std::memcpy(to, from + named[i] * size, Bytes);
  }
}

// Single words: some indices at a time, in blocks of rows that stay in the first cache.
template <size_t Bytes> void move_words(const copied_side& side, const named_places& places) {
  constexpr size_t block = 64;
  const size_t count = places.named.size();
  const bool is_gathered = side.to == packed_side && places.packed_step * side.target_element == ptrdiff_t{Bytes};
  if (places.rows == 1 || count >= 32)
    return is_gathered ? gather_rows<Bytes>(side, places) : move_rows<copy_word<Bytes>>(side, places, Bytes);
  const ptrdiff_t to_row = places.row_step[side.to] * side.target_element,
                  from_row = places.row_step[1 - side.to] * side.target_element;
  const size_t grouped = is_gathered ? count / group * group : 0;
  for (size_t first = 0; first < places.rows; first += block) {
    const index_place start = places.row(first);
    const size_t rows = std::min(block, places.rows - first);
    for (size_t i = 0; i < grouped; i += group) {
      std::byte* to = side.target_at(places.in_row(start, i));
      std::array<const std::byte*, group> from;
      for (size_t k = 0; k < group; ++k) from[k] = side.source_at(places.in_row(start, i + k));
      for (size_t r = 0; r < rows; ++r, to += to_row) {
        std::array<std::byte, group * Bytes> words;
        for (size_t k = 0; k < group; ++k, from[k - 1] += from_row) std::memcpy(&words[k * Bytes], from[k], Bytes);
        std::memcpy(to, &words, sizeof words);
      }
    }
    for (size_t i = grouped; i < count; ++i) {
      const index_place place = places.in_row(start, i);
      std::byte* to = side.target_at(place);
      const std::byte* from = side.source_at(place);
      for (size_t r = 0; r < rows; ++r, to += to_row, from += from_row) std::memcpy(to, from, Bytes);
    }
  }
}

// Copies slices as they are.
struct byte_mover final : slice_mover {
  copied_side side;
  loop_nest<2> slice;

  byte_mover(const copied_side& side, const loop_nest<2>& slice) : side(side), slice(slice) {}

  void move(const named_places& places) const override {
    const size_t bytes = slice.run_length * static_cast<size_t>(side.target_element);
    if (slice.rank != 0)
      return places.for_each(
          [&](const index_place& place) { move_lines(side.target_at(place), side.source_at(place), bytes); });
    if (bytes <= 8 && places.rows > 1 && !places.named.empty() && slice.run_length == 1 &&
        (shuffle_words(side, places) || gather_lines(side, places)))
      return;
    switch (bytes) {
      case 1: return move_words<1>(side, places);
      case 2: return move_words<2>(side, places);
      case 4: return move_words<4>(side, places);
      case 8: return move_words<8>(side, places);
    }
    if (bytes > 64) return move_rows<copy_all>(side, places, bytes);
    if (bytes < 4) return move_rows<copy_halves<2>>(side, places, bytes);
    if (bytes < 8) return move_rows<copy_halves<4>>(side, places, bytes);
    if (bytes <= 16) return move_rows<copy_halves<8>>(side, places, bytes);
    return bytes <= 32 ? move_rows<copy_halves<16>>(side, places, bytes)
                       : move_rows<copy_halves<32>>(side, places, bytes);
  }

  void move_lines(std::byte* to, const std::byte* from, size_t bytes) const {
    const ptrdiff_t size = side.target_element;
    for_each_inner_loop(slice, all_runs(slice), [&](const auto& offset, size_t count) {
      move_line(bytes, count, from + offset[1] * size, slice.stride[1][0] * size, to + offset[0] * size,
                slice.stride[0][0] * size);
    });
  }
};

struct converting_mover final : slice_mover {
  copied_side side;
  loop_nest<2> slice;
  const element_conversion& conversion;

  converting_mover(const copied_side& side, const loop_nest<2>& slice, const element_conversion& conversion)
      : side(side), slice(slice), conversion(conversion) {}

  void move(const named_places& places) const override {
    places.for_each([&](const index_place& place) {
      run_copy(slice, 1, side.target_at(place), side.source_at(place), conversion);
    });
  }
};

}  // namespace

loop_nest<2> plan_slice(const indexed_access& access, index_side to) {
  std::array<axis, max_rank> axes = access.slice;
  if (to == indexed_side)
    for (axis& each : axes) std::swap(each.to, each.from);
  return plan_copy(std::span(axes).first(access.slice_rank));
}

// --- Threads -------------------------------------------------------------------------------------------------------

namespace {

// Where work is cut: along one dimension of the positions or of the slices, and into how many pieces at most.
struct cut_place { bool in_slices = false; size_t dimension = 0, pieces = 1; };
constexpr size_t most_pieces = 64;

// The outermost dimension that has enough pieces, or the longest one: pieces then share few lines of the caches.
// Different indices may name one place, so that a scatter is cut only where all strides lead to other places: between
// its rows, or through long slices. Its threads would wait for each other where they write the same lines.
cut_place find_cut(const indexed_access& access, index_side to) {
  constexpr size_t least_apart = 256;
  cut_place cut;
  for (size_t k = access.positions.rank; k-- > 0;) {
    const size_t size = access.positions.size[k],
                 apart = static_cast<size_t>(std::abs(access.positions.stride[indexed_side][k])),
                 places = to == packed_side ? size : std::min(size, size * apart / least_apart);
    if (const size_t pieces = std::min(places, most_pieces); pieces > cut.pieces) cut = {false, k, pieces};
  }
  if (to == packed_side) return cut;
  constexpr size_t least_piece = 1024;
  size_t elements = 1;
  for (const axis& each : access.slice_axes()) elements *= each.size;
  for (size_t k = 0; k < access.slice_rank; ++k)
    if (const size_t pieces = std::min(access.slice[k].size, elements / least_piece); pieces > cut.pieces)
      cut = {true, k, pieces};
  return cut;
}

}  // namespace

int share_indexed(const indexed_access& access, const indexed_tensors& tensors, index_rule rule, index_side to,
                  size_t threads, const indexed_work& work) {
  size_t elements = access.positions.run_count();
  for (const axis& each : access.slice_axes()) elements *= each.size;
  if (elements == 0) return 0;
  const std::span named(access.components.data(), access.component_count);
  const bool may_refuse = rule == index_rule::reject || rule == index_rule::wrap_or_reject ||
                          std::ranges::count(named, size_t{0}, &indexed_access::component::size) != 0;
  if (threads == 1 || may_refuse || elements < min_parallel_elements) return work(access, tensors);

  constexpr size_t usual_share = 0x2000;
  const cut_place cut = find_cut(access, to);
  const size_t shares = std::min({cut.pieces, elements / usual_share, most_pieces}), k = cut.dimension;
  std::atomic<int> result = 0;
  parallel_apply(shares, threads, [&](size_t i, size_t) {
    indexed_access part = access;
    size_t& size = cut.in_slices ? part.slice[k].size : part.positions.size[k];
    const range share = even_chunk(size, i, shares);
    size = share.end - share.begin;
    const auto from_share = [&](view tensor, ptrdiff_t stride) {
      advance(tensor, static_cast<ptrdiff_t>(share.begin) * stride);
      return tensor;
    };
    const std::array<ptrdiff_t, 3> strides =
        cut.in_slices ? std::array{access.slice[k].to, access.slice[k].from, ptrdiff_t{0}}
                      : std::array{access.positions.stride[0][k], access.positions.stride[1][k],
                                   access.positions.stride[2][k]};
    const view packed = from_share(tensors.packed, strides[0]), indexed = from_share(tensors.indexed, strides[1]),
               indices = from_share(tensors.indices, strides[2]);
    if (const int failure = work(part, {indexed, indices, packed})) result = failure;
  });
  return result;
}

// The bytes of a slice that lies in one piece on both sides; else 0.
static size_t piece_bytes(const indexed_access& access, size_t element) {
  size_t elements = 1;
  for (size_t k = access.slice_rank; k-- > 0;) {
    const auto& [size, to, from] = access.slice[k];
    if (size != 1 && (to != static_cast<ptrdiff_t>(elements) || from != to)) return 0;
    elements *= size;
  }
  return elements * element;
}

// A single index, as a loop has it in each of its rounds: nothing to walk over.
static int copy_one(const indexed_access& access, const indexed_tensors& tensors, index_rule rule, index_side to,
                    size_t bytes) {
  ptrdiff_t place = 0;
  int result = -1;
  with_type(tensors.indices.data_type, [&]<class Index>(std::type_identity<Index>) {
    if constexpr (std::is_integral_v<Index>) {
      result = 0;
      for (size_t c = 0; c < access.component_count; ++c) {
        const auto [size, stride] = access.components[c];
        Index index;
        std::memcpy(&index, element_ptr(tensors.indices, static_cast<ptrdiff_t>(c) * access.component_stride),
                    sizeof index);
        const size_t position = resolve(index, size, rule);
        if (position >= size) result = index_out_of_range;
        place += static_cast<ptrdiff_t>(position) * stride;
      }
    }
  });
  if (result != 0) return result;
  void *packed = tensors.packed.data, *indexed = element_ptr(tensors.indexed, place);
  to == packed_side ? std::memcpy(packed, indexed, bytes) : std::memcpy(indexed, packed, bytes);
  return 0;
}

int copy_indexed(const indexed_access& access, const indexed_tensors& tensors, index_rule rule, index_side to,
                 size_t threads) {
  if (access.positions.run_count() == 1 && tensors.packed.data_type == tensors.indexed.data_type)
    if (const size_t bytes = piece_bytes(access, element_bytes(tensors.packed.data_type));
        bytes != 0 && bytes < min_parallel_elements)
      return copy_one(access, tensors, rule, to, bytes);
  const index_side from = to == packed_side ? indexed_side : packed_side;
  const auto side_of = [](const indexed_tensors& of, index_side side) -> const view& {
    return side == packed_side ? of.packed : of.indexed;
  };
  const element_conversion conversion(side_of(tensors, from).data_type, side_of(tensors, to).data_type);
  if (!conversion) return -1;
  const auto copy = [&](const indexed_access& part, const indexed_tensors& of) {
    const loop_nest<2> slice = plan_slice(part, to);
    const copied_side side{to, static_cast<std::byte*>(side_of(of, to).data),
                           static_cast<const std::byte*>(side_of(of, from).data),
                           static_cast<ptrdiff_t>(conversion.destination_size()),
                           static_cast<ptrdiff_t>(conversion.source_size())};
    return conversion.moves_bytes() ? for_each_index(part, of.indices, rule, byte_mover(side, slice))
                                    : for_each_index(part, of.indices, rule, converting_mover(side, slice, conversion));
  };
  return share_indexed(access, tensors, rule, to, threads, std::ref(copy));
}

}  // namespace velt
