#include "ops/data_movement/copy_plan.h"

#include "foundation/checked.h"
#include "foundation/work_split.h"
#include "kernels/data_movement/lines.h"
#include "kernels/data_movement/streaming.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <optional>

namespace velt {
namespace {

std::byte* at(void* data, ptrdiff_t offset, size_t size) {
  return static_cast<std::byte*>(data) + offset * static_cast<ptrdiff_t>(size);
}
const std::byte* at(const void* data, ptrdiff_t offset, size_t size) {
  return static_cast<const std::byte*>(data) + offset * static_cast<ptrdiff_t>(size);
}

// Leading runs that add to the same output elements: a piece of work holds all of them or none.
size_t shared_rows(const loop_nest<2>& nest) {
  size_t rows = 1;
  for (size_t k = 0; k < nest.rank && nest.stride[0][k] == 0; ++k) rows *= nest.size[k];
  return rows;
}

void keep_together(size_t& per_piece, size_t rows) { per_piece = (per_piece + rows - 1) / rows * rows; }

// --- Matrices to turn: the output is packed along one axis, the source along another one -------------------

struct turned_nest {
  loop_nest<2> batches;
  size_t width, height;                          // along the source's packed axis, and the output's
  size_t source_stride, destination_stride;
};

std::optional<turned_nest> find_matrix(const loop_nest<2>& nest, const element_conversion& conversion) {
  if (nest.run_length != 1) return std::nullopt;
  const auto packed = [&](size_t side) {
    size_t k = 0;
    while (k < nest.rank && nest.stride[side][k] != 1) ++k;
    return k;
  };
  const size_t x = packed(1), y = packed(0);
  if (x == nest.rank || y == nest.rank || x == y) return std::nullopt;
  // Rows of 16 bytes on both sides; or two to four channels on one side, packed as some pixels.
  const size_t element = conversion.source_size(), width = nest.size[x], height = nest.size[y];
  const size_t longer = std::max(width, height), least_pixels = 8;
  const auto in_pixels = [&](size_t channels, ptrdiff_t stride) {
    return std::max(element, conversion.destination_size()) <= 4 && !conversion.accumulates() && channels <= 4 &&
           stride == static_cast<ptrdiff_t>(channels) && longer >= least_pixels;
  };
  if (longer * element < 16) return std::nullopt;
  if (std::min(width, height) * element < 16 && !in_pixels(width, nest.stride[1][y]) &&
      !in_pixels(height, nest.stride[0][x]))
    return std::nullopt;
  if (nest.stride[1][y] < 0 || nest.stride[0][x] <= 0) return std::nullopt;
  // One element many times is a line.
  if (nest.stride[1][y] == 0 && height >= 8) return std::nullopt;
  turned_nest turned{nest, width, height, static_cast<size_t>(nest.stride[1][y]),
                     static_cast<size_t>(nest.stride[0][x])};
  turned.batches.remove(std::max(x, y));
  turned.batches.remove(std::min(x, y));
  return turned;
}

// Results beyond the caches are written in long stretches: wide tiles, as high as 32 pieces of work allow.
tile_split split_large_tiles(size_t batches, size_t width, size_t height) {
  constexpr size_t tile_width = 512, least_height = 1024, pieces = 32;
  const size_t across = (width - 1) / tile_width + 1, down = pieces / (across * batches) + 1;
  return {true, 1, tile_width, std::max(least_height, align_up((height - 1) / down + 1, size_t{64}))};
}

void turn_matrices(const turned_nest& turned, size_t threads, void* to, const void* from,
                   const element_conversion& conversion) {
  const size_t batches = turned.batches.run_count();
  const size_t row = turned.height * conversion.destination_size();
  const bool streaming = conversion.moves_bytes() && row >= 1024 && batches * turned.width * row >= beyond_caches;
  tile_split split = streaming && threads != 1 ? split_large_tiles(batches, turned.width, turned.height)
                                               : split_tiles(batches, turned.width, turned.height, threads == 1);
  keep_together(split.batches_per_block, shared_rows(turned.batches));
  // Rows of the output that are shorter than a cache line and lie a power of two apart drive one another from the first
  // cache before the next matrix continues them, unless they are few. Some at a time stay.
  const bool collide = batches > 1 && turned.width > 16 && row <= 64 &&
                       turned.destination_stride * conversion.destination_size() % 2048 == 0;
  const auto turn = [&](range rows, size_t x, size_t y) {
    const size_t end = std::min(turned.width, x + split.tile_rows),
                 height = std::min(split.tile_cols, turned.height - y);
    for (size_t width; x < end; x += width) {
      width = collide ? std::min(end - x, 32 / conversion.source_size()) : end - x;
      for_each_run(turned.batches, rows, [&](const auto& offset, size_t) {
        conversion.tile(
            width, height,
            at(from, offset[1] + static_cast<ptrdiff_t>(y * turned.source_stride + x), conversion.source_size()),
            turned.source_stride,
            at(to, offset[0] + static_cast<ptrdiff_t>(x * turned.destination_stride + y),
               conversion.destination_size()),
            turned.destination_stride, streaming);
      });
    }
  };
  if (!split.parallel) return turn({0, batches}, 0, 0);
  const size_t across = (turned.width - 1) / split.tile_rows + 1;
  const size_t tiles = across * ((turned.height - 1) / split.tile_cols + 1);
  parallel_apply(tiles * ((batches - 1) / split.batches_per_block + 1), threads, [&](size_t piece, size_t) {
    const size_t first = piece / tiles * split.batches_per_block, tile = piece % tiles;
    turn({first, std::min(batches, first + split.batches_per_block)}, tile % across * split.tile_rows,
         tile / across * split.tile_cols);
  });
}

// --- Short runs: whole lines of them at once ----------------------------------------------------------------

size_t longest_axis(const loop_nest<2>& nest) {
  return static_cast<size_t>(std::max_element(nest.size.begin(), nest.size.begin() + nest.rank) - nest.size.begin());
}

struct short_runs {
  static constexpr size_t most_rows = 2048;
  size_t run;                                    // elements
  const element_conversion& conversion;

  // `count` runs; strides are in elements.
  void copy_line(size_t count, std::byte* to, ptrdiff_t to_stride, const std::byte* from, ptrdiff_t from_stride) const {
    const size_t from_size = conversion.source_size(), to_size = conversion.destination_size();
    const ptrdiff_t from_step = from_stride * static_cast<ptrdiff_t>(from_size),
                    to_step = to_stride * static_cast<ptrdiff_t>(to_size);
    if (conversion.moves_bytes()) return move_line(run * from_size, count, from, from_step, to, to_step);
    constexpr size_t capacity = 512;
    alignas(64) std::byte source[capacity * sizeof(uint64_t)], result[capacity * sizeof(uint64_t)];
    const auto from_run = static_cast<ptrdiff_t>(run * from_size), to_run = static_cast<ptrdiff_t>(run * to_size);
    for (size_t n; count != 0;
         count -= n, from += static_cast<ptrdiff_t>(n) * from_step, to += static_cast<ptrdiff_t>(n) * to_step) {
      n = std::min(capacity / run, count);
      move_line(run * from_size, n, from, from_step, source, from_run);
      if (conversion.accumulates()) move_line(run * to_size, n, to, to_step, result, to_run);
      conversion.run(n * run, source, result);
      move_line(run * to_size, n, result, to_run, to, to_step);
    }
  }

  // The runs of a nest as lines along dimension k; `lines` counts them in the order of the others.
  void copy_lines(const loop_nest<2>& nest, size_t k, range lines, std::byte* to, const std::byte* from) const {
    const auto to_size = static_cast<ptrdiff_t>(conversion.destination_size()),
               from_size = static_cast<ptrdiff_t>(conversion.source_size());
    loop_nest<2> others = nest;
    others.remove(k);
    const line_movers& move = for_this_processor(move_lines);
    for_each_inner_loop(others, lines, [&](const auto& offset, size_t rows) {
      std::byte* const target = to + offset[0] * to_size;
      const std::byte* const source = from + offset[1] * from_size;
      const ptrdiff_t to_row = others.stride[0][0], from_row = others.stride[1][0];
      if (conversion.moves_bytes())
        return move.rows({run * conversion.source_size(), nest.size[k], rows,
                          {nest.stride[1][k] * from_size, from_row * from_size},
                          {nest.stride[0][k] * to_size, to_row * to_size}},
                         source, target);
      for (size_t r = 0; r < rows; ++r)
        copy_line(nest.size[k], target + static_cast<ptrdiff_t>(r) * to_row * to_size, nest.stride[0][k],
                  source + static_cast<ptrdiff_t>(r) * from_row * from_size, nest.stride[1][k]);
    });
  }

  // Whether memory lines lie so that the first cache holds only a few of them together.
  bool lines_collide(const loop_nest<2>& nest) const {
    const auto size = static_cast<ptrdiff_t>(conversion.source_size());
    for (size_t k = 0; k < nest.rank; ++k)
      if (nest.size[k] >= 8 && (nest.stride[0][k] * size % 2048 == 0 || nest.stride[1][k] * size % 2048 == 0))
        return true;
    return false;
  }

  // Elements through a buffer, read in the order of the source and written in that of the output: lines a power of two
  // apart would drive one another from the cache.
  void copy_elements(const loop_nest<2>& nest, std::byte* to, const std::byte* from) const {
    alignas(64) std::byte buffer[most_rows * sizeof(uint64_t)];
    loop_nest<2> reading = nest, writing = nest;
    ptrdiff_t packed = 1;
    for (size_t k = 0; k < nest.rank; packed *= static_cast<ptrdiff_t>(nest.size[k++]))
      reading.stride[0][k] = writing.stride[1][k] = packed;
    std::swap(reading.stride[0], reading.stride[1]);
    sort_by_output(reading);
    std::swap(reading.stride[0], reading.stride[1]);
    copy_lines(reading, 0, {0, reading.run_count() / reading.size[0]}, buffer, from);
    merge(writing);
    split_off_run(writing, false);
    if (writing.rank == 0)
      return static_cast<void>(std::memcpy(to, buffer, writing.run_length * conversion.source_size()));
    short_runs{writing.run_length, conversion}.copy_lines(writing, 0, {0, writing.run_count() / writing.size[0]}, to,
                                                          buffer);
  }

  // Halves the longest axis until a block and all memory lines behind it stay in the first cache, whichever way the two
  // sides lie.
  void copy_block(const loop_nest<2>& nest, std::byte* to, const std::byte* from) const {
    const size_t k = longest_axis(nest);
    if (nest.run_count() <= most_rows) {
      if (run == 1 && conversion.moves_bytes() && lines_collide(nest)) return copy_elements(nest, to, from);
      return copy_lines(nest, k, {0, nest.run_count() / nest.size[k]}, to, from);
    }
    const size_t half = nest.size[k] / 2;
    const auto first = static_cast<ptrdiff_t>(half);
    loop_nest<2> part = nest;
    part.size[k] = half;
    copy_block(part, to, from);
    part.size[k] = nest.size[k] - half;
    copy_block(part, at(to, nest.stride[0][k] * first, conversion.destination_size()),
               at(from, nest.stride[1][k] * first, conversion.source_size()));
  }
};

// Whether the output's order suits the source too, with lines that are worth being walked.
bool runs_in_order(const loop_nest<2>& nest, const element_conversion& conversion) {
  const auto step = [&](size_t k) { return std::abs(nest.stride[1][k]); };
  const size_t bytes = conversion.moves_bytes() ? nest.run_length * conversion.source_size() : 0;
  const bool has_blocks = bytes >= 16, has_memory_lines = bytes >= 128;      // whose order makes no difference
  for (size_t k = 1; k < nest.rank; ++k)
    if (step(k) < step(0) && !has_memory_lines) return false;
  return nest.rank == 1 || nest.size[0] >= (has_blocks ? 4 : 16);
}

void copy_short_runs(const loop_nest<2>& nest, work_split split, bool are_in_order, size_t threads, void* to,
                     const void* from, const element_conversion& conversion) {
  const short_runs lines{nest.run_length, conversion};
  const size_t from_size = conversion.source_size(), to_size = conversion.destination_size(), length = nest.size[0];
  if (are_in_order && nest.rank > 1 && length * nest.run_length < 0x1000) {           // whole lines in each piece
    keep_together(split.rows_per_chunk, length);
    return for_each_chunk(split, nest.run_length, threads, [&](range piece, size_t, size_t) {
      lines.copy_lines(nest, 0, {piece.begin / length, piece.end / length}, at(to, 0, to_size), at(from, 0, from_size));
    });
  }
  if (are_in_order)
    return for_each_chunk(split, nest.run_length, threads, [&](range piece, size_t, size_t) {
      for_each_inner_loop(nest, piece, [&](const auto& offset, size_t count) {
        lines.copy_line(count, at(to, offset[0], to_size), nest.stride[0][0], at(from, offset[1], from_size),
                        nest.stride[1][0]);
      });
    });

  // Threads share the longest axis.
  const size_t k = longest_axis(nest);
  const size_t pieces = split.parallel ? std::min(nest.size[k], nest.run_count() * nest.run_length / 0x10000 + 1) : 1;
  parallel_apply(pieces, threads, [&](size_t i, size_t) {
    const range share = even_chunk(nest.size[k], i, pieces);
    const auto first = static_cast<ptrdiff_t>(share.begin);
    loop_nest<2> part = nest;
    part.size[k] = share.end - share.begin;
    lines.copy_block(part, at(to, nest.stride[0][k] * first, to_size), at(from, nest.stride[1][k] * first, from_size));
  });
}

// --- Rows of a few bytes, whose elements change places ------------------------------------------------------

struct shuffled_nest {
  loop_nest<2> lines;                            // of rows that follow each other
  shuffled_rows rows;
};

// A row is a run, and all that lies behind it in the output while there is room. Words that lie apart without more ado
// have loops of their own.
std::optional<shuffled_nest> find_shuffle(const loop_nest<2>& nest, const element_conversion& conversion) {
  constexpr size_t few = 64;                     // to which the question would be a burden
  const size_t element = conversion.source_size();
  if (!conversion.moves_bytes() || nest.rank == 0 || nest.run_length * element > longest_shuffled ||
      nest.run_count() < few)
    return std::nullopt;
  const auto size = static_cast<ptrdiff_t>(element);
  shuffled_nest found{nest, {element, nest.run_length * element, 0, 0, {}}};
  auto& [lines, rows] = found;
  for (size_t i = 0; i < rows.bytes; ++i) rows.from[i] = static_cast<ptrdiff_t>(i);
  while (lines.rank > 1 && lines.stride[0][0] * size == static_cast<ptrdiff_t>(rows.bytes) &&
         lines.size[0] * rows.bytes <= longest_shuffled) {
    const size_t row = rows.bytes;
    for (; rows.bytes != lines.size[0] * row; ++rows.bytes)
      rows.from[rows.bytes] = rows.from[rows.bytes - row] + lines.stride[1][0] * size;
    lines.remove(0);
  }
  lines.run_length = rows.bytes / element;
  rows.rows = lines.size[0], rows.step = lines.stride[1][0] * size;
  const bool are_packed = lines.stride[0][0] * size == static_cast<ptrdiff_t>(rows.bytes),
             are_words = lines.run_length == 1 && element > 1;
  return are_packed && !are_words && rows.fit() ? std::optional(found) : std::nullopt;
}

void shuffle_elements(const shuffled_nest& found, size_t threads, void* to, const void* from, size_t size) {
  const size_t n = found.lines.run_length, length = found.lines.size[0];
  const auto shuffle = for_this_processor(move_lines).shuffle;
  work_split split = refined(split_runs(found.lines.run_count(), n, threads == 1), n);
  const bool takes_lines = found.lines.rank > 1 && length * n < 0x1000;             // whole ones in each piece
  if (takes_lines) keep_together(split.rows_per_chunk, length);
  loop_nest<2> lines = found.lines;
  if (takes_lines) lines.remove(0);
  for_each_chunk(split, n, threads, [&](range piece, size_t, size_t) {
    if (takes_lines) piece = {piece.begin / length, piece.end / length};
    for_each_inner_loop(lines, piece, [&](const auto& offset, size_t count) {
      shuffled_rows rows = found.rows;
      rows.rows = takes_lines ? length : count;
      if (takes_lines)
        rows.lines = count, rows.destination_line = lines.stride[0][0] * static_cast<ptrdiff_t>(size),
        rows.source_line = lines.stride[1][0] * static_cast<ptrdiff_t>(size);
      shuffle(rows, at(from, offset[1], size), at(to, offset[0], size));
    });
  });
}

// Runs that are one word long become elements of that size, when the strides are multiples of it.
std::optional<element_conversion> join_elements(loop_nest<2>& nest, const element_conversion& conversion) {
  const size_t bytes = nest.run_length * conversion.source_size();
  if (nest.run_length == 1 || !conversion.moves_bytes() || (bytes != 2 && bytes != 4 && bytes != 8))
    return std::nullopt;
  const auto run = static_cast<ptrdiff_t>(nest.run_length);
  for (const auto& strides : nest.stride)
    for (size_t k = 0; k < nest.rank; ++k)
      if (strides[k] % run != 0) return std::nullopt;
  for (auto& strides : nest.stride)
    for (size_t k = 0; k < nest.rank; ++k) strides[k] /= run;
  nest.run_length = 1;
  const VELTDataType word = bytes == 2 ? VELTDataTypeUInt16 : bytes == 4 ? VELTDataTypeUInt32 : VELTDataTypeUInt64;
  return element_conversion(word, word);
}

}  // namespace

loop_nest<2> plan_copy(std::span<const axis> axes) {
  loop_nest<2> nest, shared;
  for (const axis& each : axes) {
    if (each.size == 0) return nest = {}, nest.run_length = 0, nest;
    if (each.size != 1) (each.to == 0 ? shared : nest).add(each.size, {each.to, each.from});
  }
  sort_by_output(nest);
  merge(nest);
  split_off_run(nest, false);
  if (shared.rank == 0) return nest;
  shared.run_length = nest.run_length;
  for (size_t k = 0; k < nest.rank; ++k) shared.add(nest.size[k], {nest.stride[0][k], nest.stride[1][k]});
  return shared;
}

void run_copy(const loop_nest<2>& nest, size_t threads, void* to, const void* from,
              const element_conversion& conversion) {
  const size_t rows = nest.run_count();
  if (rows == 0) return;
  // Shorter than any search.
  if (nest.rank == 0 && nest.run_length <= 256) return conversion.run(nest.run_length, from, to);
  loop_nest<2> joined = nest;
  if (const auto words = join_elements(joined, conversion)) return run_copy(joined, threads, to, from, *words);
  if (const auto matrices = find_matrix(nest, conversion))
    return turn_matrices(*matrices, threads, to, from, conversion);
  if (const auto found = find_shuffle(nest, conversion); found && to != from)
    return shuffle_elements(*found, threads, to, from, conversion.source_size());

  const size_t shared = shared_rows(nest), from_size = conversion.source_size(),
               to_size = conversion.destination_size();
  work_split split = split_runs(rows, nest.run_length, threads == 1);
  split.single_thread = threads == 1 || to == from;      // a conversion in place must not change the order
  split = refined(split, nest.run_length);
  keep_together(split.rows_per_chunk, shared);
  const bool are_in_order = nest.rank != 0 && runs_in_order(nest, conversion);
  const size_t short_run = conversion.moves_bytes() && are_in_order ? longest_piece : 64;              // bytes
  if (shared == 1 && nest.rank != 0 && nest.run_length * std::max(from_size, to_size) <= short_run && to != from)
    return copy_short_runs(nest, split, are_in_order, threads, to, from, conversion);

  constexpr size_t least_streamed = size_t{1} << 16;    // bytes: the ends of shorter runs cost more than it saves
  const bool streams = leaves_caches(rows * nest.run_length * to_size, split.parallel ? threads : 1) && to != from &&
                       nest.run_length * to_size >= least_streamed && !conversion.accumulates();
  parallel_runs(nest_plan<2>{nest, {}, split}, [&](const auto& offset, size_t n) {
    const std::byte* const source = at(from, offset[1], from_size);
    std::byte* const destination = at(to, offset[0], to_size);
    if (!streams) return conversion.run(n, source, destination);
    if (conversion.moves_bytes()) return stream_copy(destination, source, n * to_size);
    stream_elements(destination, to_size, n, [&](void* results, size_t first, size_t count) {
      conversion.run(count, source + first * from_size, results);
    });
  }, threads);
}

int run_copy(const loop_nest<2>& nest, bool single_thread, void* to, VELTDataType to_type, const void* from,
             VELTDataType from_type) {
  if (nest.run_count() == 0) return 0;
  if (to_type == from_type) {
    if (to == from && nest.stride[0] == nest.stride[1]) return 0;
    if (element_bytes(to_type) == 0) {
      if (nest.rank != 0) return -1;
      std::memcpy(to, from, (nest.run_length * element_bits(to_type) + 7) / 8);
      return 0;
    }
  }
  const element_conversion conversion(from_type, to_type);
  if (!conversion) return -1;
  run_copy(nest, size_t{single_thread}, to, from, conversion);
  return 0;
}

}  // namespace velt
