#include "kernels/data_movement/lines.h"

#include "kernels/data_movement/streaming_kernels.h"

#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace velt::VELT_ISA {
namespace {

// An integer of some width that may stand anywhere and alias anything, and n of them in a register.
template <class T> struct word_of {
  typedef T type [[gnu::may_alias, gnu::aligned(1)]];
  template <size_t n> struct several { typedef T type [[gnu::vector_size(n * sizeof(T))]]; };
};
template <size_t Bytes> struct word;
template <> struct word<1> : word_of<uint8_t> {};
template <> struct word<2> : word_of<uint16_t> {};
template <> struct word<4> : word_of<uint32_t> {};
template <> struct word<8> : word_of<uint64_t> {};

// Elements of a packed line from every Step-th one: constant steps become vector code.
template <size_t Bytes, ptrdiff_t Step> void pack(size_t count, const std::byte* source, std::byte* destination) {
  using element = typename word<Bytes>::type;
  const element* const from = reinterpret_cast<const element*>(source);
  element* const to = reinterpret_cast<element*>(destination);
#pragma GCC ivdep
  for (size_t i = 0; i < count; ++i) to[i] = from[static_cast<ptrdiff_t>(i) * Step];
}

#ifdef __AVX512BW__
constexpr size_t widest = 64;
#else
constexpr size_t widest = 16;
#endif

// Every second element. A register takes its halves from two others, of which the second begins one element early, so
// that nothing behind the line is read; the last one may overlap the one before.
template <size_t Bytes, size_t Width = widest>
void pack_every_second(size_t count, const std::byte* source, std::byte* destination) {
  constexpr size_t n = Width / Bytes;
  if constexpr (Width < 16) {
    pack<Bytes, 2>(count, source, destination);
  } else if (count < n) {
    pack_every_second<Bytes, Width / 2>(count, source, destination);
  } else {
    typename word<Bytes>::template several<n>::type first, second;
    for (size_t i = 0;; i = std::min(i + n, count - n)) {
      std::memcpy(&first, source + 2 * i * Bytes, Width);
      std::memcpy(&second, source + (2 * i + n - 1) * Bytes, Width);
      first = [&]<size_t... k>(std::index_sequence<k...>) {
        return __builtin_shufflevector(first, second, (2 * k + (k >= n / 2))...);
      }(std::make_index_sequence<n>());
      std::memcpy(destination + i * Bytes, &first, Width);
      if (i == count - n) return;
    }
  }
}

// One element of a packed line everywhere: a block of them is made once and then copied, which takes the widest
// registers.
template <size_t Bytes> void repeat(size_t count, const std::byte* source, std::byte* destination) {
  constexpr size_t block = 4096, line = 64;
  if (count * Bytes < 2 * block) return pack<Bytes, 0>(count, source, destination);
  alignas(line) std::byte elements[block];
  pack<Bytes, 0>(block / Bytes, source, elements);
  const bool streams = count * Bytes > beyond_caches;
  const stream_kernel stream = stream_bytes;
  // The first block ends where a line of memory does.
  size_t n = (block - reinterpret_cast<uintptr_t>(destination) % line) / Bytes * Bytes;
  for (size_t left = count * Bytes; left != 0; left -= n, destination += n, n = block) {
    n = std::min(n, left);
    if (streams) stream(destination, elements, n);
    else std::memcpy(destination, elements, n);
  }
  if (streams) _mm_sfence();
}

template <size_t Bytes>
void move_words(size_t, size_t count, const std::byte* source, ptrdiff_t source_step, std::byte* destination,
                ptrdiff_t destination_step) {
  constexpr ptrdiff_t size = Bytes;
  if (destination_step == size) {
    if (source_step == 0) return repeat<Bytes>(count, source, destination);
    if (source_step == -size) return pack<Bytes, -1>(count, source, destination);
    if (source_step == 2 * size) return pack_every_second<Bytes>(count, source, destination);
    if (source_step == 3 * size) return pack<Bytes, 3>(count, source, destination);
    if (source_step == 4 * size) return pack<Bytes, 4>(count, source, destination);
  }
#pragma GCC unroll 4   // else the time depends on where this short loop lies in memory
  for (; count != 0; --count, source += source_step, destination += destination_step)
    std::memcpy(destination, source, Bytes);
}

// Pieces of Bytes to 2 * Bytes: the first and the last Bytes, which may overlap.
template <size_t Bytes>
void move_pairs(size_t bytes, size_t count, const std::byte* source, ptrdiff_t source_step, std::byte* destination,
                ptrdiff_t destination_step) {
  struct block { std::byte content[Bytes]; } first, last;
  for (; count != 0; --count, source += source_step, destination += destination_step) {
    std::memcpy(&first, source, Bytes);
    std::memcpy(&last, source + bytes - Bytes, Bytes);
    std::memcpy(destination, &first, Bytes);
    std::memcpy(destination + bytes - Bytes, &last, Bytes);
  }
}

// Longer ones block by block: the last block may overlap the one before.
void move_blocks(size_t bytes, size_t count, const std::byte* source, ptrdiff_t source_step, std::byte* destination,
                 ptrdiff_t destination_step) {
  struct block { std::byte content[64]; } some, last;
  for (; count != 0; --count, source += source_step, destination += destination_step) {
    if (bytes > longest_piece) { std::memcpy(destination, source, bytes); continue; }
    std::memcpy(&last, source + bytes - sizeof last, sizeof last);
    for (size_t at = 0; at < bytes - sizeof last; at += sizeof some) {
      std::memcpy(&some, source + at, sizeof some);
      std::memcpy(destination + at, &some, sizeof some);
    }
    std::memcpy(destination + bytes - sizeof last, &last, sizeof last);
  }
}

template <auto Line> void each_row(const piece_rows& pieces, const std::byte* source, std::byte* destination) {
  const auto [bytes, count, rows, from, to] = pieces;
  for (size_t r = 0; r < rows; ++r, source += from.row, destination += to.row)
    Line(bytes, count, source, from.step, destination, to.step);
}
struct piece_movers { decltype(line_movers::line) line; decltype(line_movers::rows) rows; };
template <auto Line> constexpr piece_movers movers{Line, each_row<Line>};

const piece_movers& movers_for(size_t bytes) {
  static constexpr piece_movers words[] = {movers<move_words<1>>, movers<move_words<2>>, movers<move_words<4>>,
                                          movers<move_words<8>>},
                               pairs[] = {movers<move_pairs<2>>, movers<move_pairs<4>>, movers<move_pairs<8>>,
                                          movers<move_pairs<16>>, movers<move_pairs<32>>},
                               blocks = movers<move_blocks>;
  return bytes <= 8 && std::has_single_bit(bytes) ? words[std::countr_zero(bytes)]
         : bytes <= 64                            ? pairs[std::bit_width(bytes - 1) - 2]
                                                  : blocks;
}

#ifdef __AVX512BW__
// Columns that lie side by side go between others: a register writes those of several rows. Answers how many it moved.
size_t spread(size_t bytes, size_t count, const std::byte* source, std::byte* destination, size_t step) {
  const size_t words = bytes / 2, apart = step / 2, together = (32 - words) / apart + 1;
  uint16_t places[32] = {};
  uint32_t written = 0;
  for (size_t i = 0; i < together * words; ++i) {
    const size_t to = i / words * apart + i % words;
    places[to] = static_cast<uint16_t>(i), written |= 1u << to;
  }
  const __m512i from = _mm512_loadu_si512(places);
  const uint32_t read = (1u << together * words) - 1;
  const size_t rows = count / together;
  for (size_t i = 0; i < rows; ++i, source += together * bytes, destination += together * step)
    _mm512_mask_storeu_epi16(destination, written,
                             _mm512_permutexvar_epi16(from, _mm512_maskz_loadu_epi16(read, source)));
  return rows * together;
}
#endif

void move(size_t bytes, size_t count, const std::byte* source, ptrdiff_t source_step, std::byte* destination,
          ptrdiff_t destination_step) {
#ifdef __AVX512BW__
  const auto size = static_cast<ptrdiff_t>(bytes);
  const bool are_columns = source_step == size && destination_step > size && destination_step <= 16;
  if (are_columns && (size | destination_step) % 2 == 0) {
    const size_t moved = spread(bytes, count, source, destination, static_cast<size_t>(destination_step));
    count -= moved, source += moved * bytes, destination += static_cast<ptrdiff_t>(moved) * destination_step;
  }
#endif
  if (bytes != 0) movers_for(bytes).line(bytes, count, source, source_step, destination, destination_step);
}

void move_rows(const piece_rows& pieces, const std::byte* source, std::byte* destination) {
  if (pieces.bytes != 0) movers_for(pieces.bytes).rows(pieces, source, destination);
}

// --- Bytes in another order ------------------------------------------------------------------------------------------

// Takes a block of the destination out of one of the source; `places` are those of its bytes.
struct byte_window {
  static constexpr ptrdiff_t size = 16;
  __m128i places;
  explicit byte_window(const uint8_t* from) : places(_mm_loadu_si128(reinterpret_cast<const __m128i*>(from))) {}
  void move(const std::byte* from, std::byte* to) const {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to), _mm_shuffle_epi8(bytes, places));
  }
};
#ifdef __AVX512BW__
// The same for elements of two bytes and more.
struct word_window {
  static constexpr ptrdiff_t size = 64;
  __m512i places;
  explicit word_window(const uint8_t* from) {
    uint16_t words[size / 2];
    for (size_t i = 0; i < size / 2; ++i) words[i] = from[2 * i] / 2;
    places = _mm512_loadu_si512(words);
  }
  void move(const std::byte* from, std::byte* to) const {
    _mm512_storeu_si512(to, _mm512_permutexvar_epi16(places, _mm512_loadu_si512(from)));
  }
};
#else
using word_window = byte_window;
#endif

// As many rows at a time as a window has on both sides. It stays inside of them, so that the rows at their ends may be
// moved byte by byte; what it writes behind its rows, the next ones replace.
template <class Window>
void shuffle_rows(const shuffled_rows& p, const std::byte* source, std::byte* destination) {
  const auto [least, most] = std::minmax_element(p.from, p.from + p.bytes);
  const ptrdiff_t bytes = static_cast<ptrdiff_t>(p.bytes), rows = static_cast<ptrdiff_t>(p.rows),
                  in_source = 1 + (Window::size - (*most - *least + 1)) / std::abs(p.step),
                  together = std::min(Window::size / bytes, in_source),
                  begin = *least + std::min<ptrdiff_t>(0, (together - 1) * p.step);
  uint8_t places[Window::size] = {};
  uint8_t* place = places;
  for (ptrdiff_t r = 0; r < together; ++r)
    for (ptrdiff_t i = 0; i < bytes; ++i) *place++ = static_cast<uint8_t>(r * p.step + p.from[i] - begin);
  const Window window(places);
  const ptrdiff_t last = (rows - 1) * p.step, first = *least + std::min<ptrdiff_t>(0, last),
                  end = *most + 1 + std::max<ptrdiff_t>(0, last);
  // How many windows fit from row r on.
  const auto windows = [&](ptrdiff_t r) {
    const ptrdiff_t from = r * p.step + begin, ahead = p.step > 0 ? end - from - Window::size : from - first,
                    left = (rows - r) * bytes - Window::size;
    if (ahead < 0 || left < 0 || from < first || end - from < Window::size) return ptrdiff_t{0};
    return 1 + std::min(ahead / (together * std::abs(p.step)), left / (together * bytes));
  };
  // The rows in front of the windows and behind them are moved alone.
  ptrdiff_t before = 0, n = 0;
  while (before < rows && (n = windows(before)) == 0) ++before;
  const auto move_alone = [&](ptrdiff_t r, ptrdiff_t last_row) {
    for (; r < last_row; ++r)
      for (ptrdiff_t i = 0; i < bytes; ++i) destination[r * bytes + i] = source[r * p.step + p.from[i]];
  };
  for (size_t line = 0; line < p.lines; ++line, source += p.source_line, destination += p.destination_line) {
    move_alone(0, before);
    const std::byte* from = source + before * p.step + begin;
    std::byte* to = destination + before * bytes;
    for (ptrdiff_t i = 0; i < n; ++i, from += together * p.step, to += together * bytes) window.move(from, to);
    move_alone(before + n * together, rows);
  }
}

void shuffle(const shuffled_rows& rows, const std::byte* source, std::byte* destination) {
  if (rows.rows == 0) return;
  if (rows.element == 1) shuffle_rows<byte_window>(rows, source, destination);
  else shuffle_rows<word_window>(rows, source, destination);
}

}  // namespace

constinit const line_movers move_lines = {move, move_rows, shuffle};

}  // namespace velt::VELT_ISA
