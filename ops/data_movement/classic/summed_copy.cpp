#include "ops/data_movement/classic/summed_copy.h"

#include "foundation/precise_sums.h"
#include "foundation/work_split.h"
#include "kernels/data_movement/lines.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace velt {
namespace {

VELTDataType type_of_sum(VELTDataType to, VELTDataType from, bool has_summands, bool narrow_sums) {
  const auto in_output_type = [=] {
    if (is_fp16_or_bf16(to)) return to == from ? narrow_sums : from != VELTDataTypeFloat32 && !has_summands;
    if (to == VELTDataTypeBoolean) return from == to;
    return !is_floating(to) && !is_floating(from);
  };
  return in_output_type() ? to : data_type_of<float>;
}

// Sums for a line of outputs: neighbours along the one axis that all of them share. Running totals are sums that begin
// with the old output element, take every summand times the factor, and are the result.
class line_summer {
 public:
  static constexpr size_t capacity = 1024;

  line_summer(const loop_nest<1>& summands, VELTDataType sum_type, VELTDataType to, VELTDataType from,
              const copy_terms& terms, bool running_totals)
      : summands_(summands), sum_type_(sum_type), running_totals_(running_totals) {
    // Integers count with their scale and bias only where they become floats for good.
    copy_terms add{is_floating(to) ? terms.source : quantization{}, running_totals ? terms.factor : 1, false, true};
    convert_ = {from, sum_type, add};
    single_ = {from, sum_type, {add.source, 1, false, true, true}};
    add.accumulate = true;
    add_ = {from, sum_type, add};
    if (!running_totals) scale_ = {sum_type, sum_type, {{}, terms.factor}};
    store_ = {sum_type, to, {{}, 1, terms.accumulate && !running_totals}};
    begin_ = {to, sum_type, {{}, 1, true}};
  }

  // n outputs (at most `capacity`), `to_step` and `from_step` bytes apart.
  void run(size_t n, std::byte* to, ptrdiff_t to_step, const std::byte* from, ptrdiff_t from_step) const {
    const size_t size = store_.destination_size();
    const auto packed = static_cast<ptrdiff_t>(size);
    const bool in_place = to_step == packed;
    alignas(64) std::byte buffer[capacity * sizeof(uint64_t)], results[capacity * sizeof(uint64_t)];
    if (!in_place && (running_totals_ || store_.accumulates())) move_line(size, n, to, to_step, results, packed);
    std::byte* const out = in_place ? to : results;
    const bool are_single = summands_.rank == 0 && !running_totals_;
    std::byte* const sums = are_single && store_.moves_bytes() ? out : buffer;
    if (are_single) take_elements(n, from, from_step, sums);
    else add_elements(n, from, from_step, sums, out);
    if (!scale_.moves_bytes()) scale_.run(n, sums, sums);
    if (sums != out) store_.run(n, sums, out);
    if (!in_place) move_line(size, n, results, packed, to, to_step);
  }

 private:
  // All are read before the first is written, since they may move closer together in place.
  void take_elements(size_t n, const std::byte* from, ptrdiff_t from_step, std::byte* sums) const {
    alignas(64) std::byte elements[capacity * sizeof(uint64_t)];
    const size_t size = single_.source_size();
    const auto packed = static_cast<ptrdiff_t>(size);
    if (from_step != packed) move_line(size, n, from, from_step, elements, packed);
    single_.run(n, from_step != packed ? elements : from, sums);
  }

  void add_elements(size_t n, const std::byte* from, ptrdiff_t from_step, std::byte* sums, const std::byte* old) const {
    const bool is_fp32 = sum_type_ == VELTDataTypeFloat32;
    const auto add = [&](range part) {
      if (part.begin == 0 && running_totals_) begin_.run(n, old, sums);
      if (n < 8 && is_fp32 && summands_.rank != 0 && summands_.size[0] >= 16)
        add_one_by_one(n, from, from_step, part, reinterpret_cast<float*>(sums));
      else add_by_lines(n, from, from_step, part, sums);
    };
    if (is_fp32) return accumulate_sums(reinterpret_cast<float*>(sums), n, summands_.run_count(), add);
    std::memset(sums, 0, n * add_.destination_size());
    add(all_runs(summands_));
  }

  // A row of summands, one for each output, at a time. Rows that lie across the memory are turned in blocks first.
  void add_by_lines(size_t n, const std::byte* from, ptrdiff_t from_step, range part, std::byte* sums) const {
    const size_t size = add_.source_size();
    const auto packed = static_cast<ptrdiff_t>(size);
    constexpr size_t area = 0x4000;
    alignas(64) std::byte rows[area];
    for_each_inner_loop(summands_, part, [&](const auto& offset, size_t count) {
      const std::byte* line = from + offset[0] * packed;
      const ptrdiff_t step = summands_.stride[0][0] * packed;
      if (from_step == packed) {
        for (; count != 0; --count, line += step) add_.run(n, line, sums);
      } else if (step == packed && count > 1 && from_step > 0) {
        const size_t block = area / (n * size);
        for (size_t done = 0; done < count; done += block) {
          const size_t width = std::min(block, count - done);
          transpose_2d(size, width, n, line + done * size, static_cast<size_t>(from_step / packed), rows, n);
          for (size_t k = 0; k < width; ++k) add_.run(n, rows + k * n * size, sums);
        }
      } else {
        for (; count != 0; --count, line += step) {
          move_line(size, n, line, from_step, rows, packed);
          add_.run(n, rows, sums);
        }
      }
    });
  }

  // A few outputs of many summands each.
  void add_one_by_one(size_t n, const std::byte* from, ptrdiff_t from_step, range part, float* sums) const {
    const size_t size = add_.source_size();
    const auto packed = static_cast<ptrdiff_t>(size);
    alignas(64) std::byte gathered[capacity * sizeof(uint64_t)];
    float values[capacity];
    for (size_t i = 0; i < n; ++i, from += from_step)
      for_each_inner_loop(summands_, part, [&](const auto& offset, size_t count) {
        const std::byte* line = from + offset[0] * packed;
        const ptrdiff_t step = summands_.stride[0][0] * packed;
        for (size_t done = 0; done < count; done += capacity) {
          const size_t length = std::min(capacity, count - done);
          if (step != packed) move_line(size, length, line, step, gathered, packed);
          convert_.run(length, step == packed ? line : gathered, values);
          for (size_t k = 0; k < length; ++k) sums[i] += values[k];
          line += static_cast<ptrdiff_t>(length) * step;
        }
      });
  }

  loop_nest<1> summands_;
  VELTDataType sum_type_;
  bool running_totals_;
  element_conversion convert_, single_, add_, scale_, store_, begin_;
};

// The axis whose positions are computed side by side: one that is packed in the input, or the one of 64 positions at
// least whose outputs lie closest together, or the longest. Packed ones of a few positions are worth it for long sums.
size_t choose_line(const loop_nest<2>& outputs, const loop_nest<1>& summands) {
  const size_t least = summands.size[0] > max_fp32_terms ? 1 : 16;
  const auto worth = [&](size_t k) {
    const auto size = static_cast<ptrdiff_t>(outputs.size[k]);
    return size >= 64 ? std::pair(true, -std::abs(outputs.stride[0][k])) : std::pair(false, size);
  };
  size_t best = outputs.rank;
  for (size_t k = 0; k < outputs.rank; ++k) {
    if (outputs.stride[0][k] == 0) continue;
    if (outputs.stride[1][k] == 1 && outputs.size[k] >= least) return k;
    if (best == outputs.rank || worth(k) > worth(best)) best = k;
  }
  return best;
}

// About 64 pieces from 2^17 summands on; a line is cut when there are too few of them, to `least` outputs at the least.
work_split split_sums(size_t rows, size_t line, size_t summands, size_t least, bool single_thread) {
  work_split split = undivided(rows, line);
  constexpr size_t pieces = 64;
  if (single_thread || rows * line * std::max<size_t>(summands, 1) < 0x20000) return split;
  if (rows >= pieces) split.rows_per_chunk = (rows - 1) / pieces + 1;
  else {
    split.rows_per_chunk = 1;
    split.columns_per_chunk = std::min(line, (line * rows / pieces / least + 1) * least);
  }
  split.parallel = split.rows_per_chunk < rows || split.columns_per_chunk < line;
  return split;
}

}  // namespace

void run_summed_copy(const loop_nest<2>& outputs, const loop_nest<1>& given_summands, size_t threads, void* to,
                     VELTDataType to_type, const void* from, VELTDataType from_type, const copy_terms& terms,
                     bool narrow_sums) {
  const VELTDataType sum_type = type_of_sum(to_type, from_type, given_summands.rank != 0, narrow_sums);
  const auto to_size = static_cast<ptrdiff_t>(element_bytes(to_type)),
             from_size = static_cast<ptrdiff_t>(element_bytes(from_type));

  // Where the output stands still, its elements are running totals, if they have the type of the sums.
  const auto standing = [&](size_t k) { return outputs.stride[0][k] == 0; };
  loop_nest<1> summands = given_summands;
  const bool running_totals = summands.rank == 0 && sum_type == to_type && terms.accumulate;
  if (running_totals)
    for (size_t k = 0; k < outputs.rank; ++k)
      if (standing(k)) summands.add(outputs.size[k], {outputs.stride[1][k]});
  merge(summands);
  const line_summer summer(summands, sum_type, to_type, from_type, terms, running_totals);

  // Outside of the lines, positions that share their outputs come first: one piece has all of them.
  const size_t axis = choose_line(outputs, summands);
  const bool has_line = axis < outputs.rank;
  const size_t length = has_line ? outputs.size[axis] : 1;
  const ptrdiff_t to_step = has_line ? outputs.stride[0][axis] * to_size : 0,
                  from_step = has_line ? outputs.stride[1][axis] * from_size : 0;
  loop_nest<2> others;
  size_t shared = 1;
  for (const bool first : {true, false})
    for (size_t k = 0; k < outputs.rank; ++k) {
      if (k == axis || standing(k) != first || (first && running_totals)) continue;
      others.add(outputs.size[k], {outputs.stride[0][k], outputs.stride[1][k]});
      if (first) shared *= outputs.size[k];
    }

  const size_t least = from_step == from_size ? line_summer::capacity : 16;      // rows are best read as a whole
  work_split split = split_sums(others.run_count(), length, summands.run_count(), least, threads == 1);
  split.rows_per_chunk = (split.rows_per_chunk + shared - 1) / shared * shared;
  for_each_chunk(split, length, threads, [&](range rows, size_t column, size_t count) {
    for_each_run(others, rows, [&](const auto& offset, size_t) {
      for (size_t i = column; i < column + count; i += line_summer::capacity)
        summer.run(std::min(line_summer::capacity, column + count - i),
                   static_cast<std::byte*>(to) + offset[0] * to_size + static_cast<ptrdiff_t>(i) * to_step, to_step,
                   static_cast<const std::byte*>(from) + offset[1] * from_size + static_cast<ptrdiff_t>(i) * from_step,
                   from_step);
    });
  });
}

}  // namespace velt
