#include "ops/data_movement/classic/summed_copy.h"

#include "foundation/precise_sums.h"
#include "foundation/work_split.h"
#include "kernels/data_movement/segment_copy.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace velt {
namespace {

VELTDataType choose_sum_type(VELTDataType out_type, VELTDataType in_type, bool has_sum_axes, bool fp16_sums) {
  const auto can_sum_in_output_type = [=] {
    if (is_fp16_or_bf16(out_type))
      return out_type == in_type ? fp16_sums : in_type != VELTDataTypeFloat32 && !has_sum_axes;
    if (out_type == VELTDataTypeBoolean) return in_type == out_type;
    return !is_floating(out_type) && !is_floating(in_type);
  };
  return can_sum_in_output_type() ? out_type : data_type_of<float>;
}

// Computes rows of output elements. Each output element is a sum of input elements, the terms. `term_nest` has the
// offsets of the terms from the first one. If `sums_start_from_output`, a sum starts with the old value of the output
// element, each term is multiplied by the factor, and the sum is stored without conversion.
class row_accumulator {
 public:
  static constexpr size_t capacity = 1024;

  row_accumulator(const loop_nest<1>& term_nest, VELTDataType sum_type, VELTDataType out_type, VELTDataType in_type,
                  const copy_options& copy_settings, bool sums_start_from_output)
      : term_nest_(term_nest), sum_type_(sum_type), sums_start_from_output_(sums_start_from_output) {
    // Quantized integers are only converted with their scale and bias if the output is a floating-point type.
    copy_options options{is_floating(out_type) ? copy_settings.source_quantization : quantization{},
                         sums_start_from_output ? copy_settings.factor : 1, false, true};
    term_conversion_ = {in_type, sum_type, options};
    single_term_conversion_ = {in_type, sum_type, {options.source_quantization, 1, false, true, true}};
    options.accumulate = true;
    accumulating_conversion_ = {in_type, sum_type, options};
    if (!sums_start_from_output) sum_scaling_ = {sum_type, sum_type, {{}, copy_settings.factor}};
    sum_to_output_ = {sum_type, out_type, {{}, 1, copy_settings.accumulate && !sums_start_from_output}};
    output_to_sum_ = {out_type, sum_type, {{}, 1, true}};
  }

  // Computes at most `capacity` equally spaced output elements. Strides are in bytes.
  void compute_outputs(size_t output_count, std::byte* out, ptrdiff_t out_stride, const std::byte* in,
                       ptrdiff_t in_stride) const {
    const size_t out_element_size = sum_to_output_.destination_size();
    const auto packed_stride = static_cast<ptrdiff_t>(out_element_size);
    const bool is_packed_output = out_stride == packed_stride;
    alignas(64) std::byte buffer[capacity * sizeof(uint64_t)], packed_out[capacity * sizeof(uint64_t)];
    if (!is_packed_output && (sums_start_from_output_ || sum_to_output_.accumulates()))
      copy_segments(out_element_size, output_count, out, out_stride, packed_out, packed_stride);
    std::byte* const out_row = is_packed_output ? out : packed_out;
    const bool has_single_terms = term_nest_.rank == 0 && !sums_start_from_output_;
    std::byte* const sums = has_single_terms && sum_to_output_.is_plain_copy() ? out_row : buffer;
    if (has_single_terms) convert_single_terms(output_count, in, in_stride, sums);
    else add_terms(output_count, in, in_stride, sums, out_row);
    if (!sum_scaling_.is_plain_copy()) sum_scaling_.convert(output_count, sums, sums);
    if (sums != out_row) sum_to_output_.convert(output_count, sums, out_row);
    if (!is_packed_output) copy_segments(out_element_size, output_count, packed_out, packed_stride, out, out_stride);
  }

 private:
  // Computes sums of one term. Reads all terms before it writes the first sum, because the output may overlap the input
  // if it has smaller strides.
  void convert_single_terms(size_t output_count, const std::byte* in, ptrdiff_t in_stride, std::byte* sums) const {
    alignas(64) std::byte packed_terms[capacity * sizeof(uint64_t)];
    const size_t in_element_size = single_term_conversion_.source_size();
    const auto packed_stride = static_cast<ptrdiff_t>(in_element_size);
    if (in_stride != packed_stride)
      copy_segments(in_element_size, output_count, in, in_stride, packed_terms, packed_stride);
    single_term_conversion_.convert(output_count, in_stride != packed_stride ? packed_terms : in, sums);
  }

  void add_terms(size_t output_count, const std::byte* in, ptrdiff_t in_stride, std::byte* sums,
                 const std::byte* old_output) const {
    const bool is_fp32 = sum_type_ == VELTDataTypeFloat32;
    const auto add_terms_in_range = [&](range term_range) {
      if (term_range.begin == 0 && sums_start_from_output_) output_to_sum_.convert(output_count, old_output, sums);
      if (output_count < 8 && is_fp32 && term_nest_.rank != 0 && term_nest_.size[0] >= 16)
        complete_one_sum_at_a_time(output_count, in, in_stride, term_range, reinterpret_cast<float*>(sums));
      else add_one_term_to_each_sum(output_count, in, in_stride, term_range, sums);
    };
    if (is_fp32)
      return accumulate_sums(reinterpret_cast<float*>(sums), output_count, term_nest_.run_count(), add_terms_in_range);
    std::memset(sums, 0, output_count * accumulating_conversion_.destination_size());
    add_terms_in_range(all_runs(term_nest_));
  }

  // Adds the first term to each sum, then the second term to each sum, and so on. If the terms of a sum are contiguous,
  // but the terms of adjacent sums aren't, blocks of terms are transposed first.
  void add_one_term_to_each_sum(size_t output_count, const std::byte* in, ptrdiff_t in_stride, range term_range,
                                std::byte* sums) const {
    const size_t in_element_size = accumulating_conversion_.source_size();
    const auto packed_stride = static_cast<ptrdiff_t>(in_element_size);
    constexpr size_t buffer_size = 0x4000;
    alignas(64) std::byte buffer[buffer_size];
    for_each_inner_loop(term_nest_, term_range, [&](const auto& loop_offsets, size_t count) {
      const std::byte* in_row = in + loop_offsets[0] * packed_stride;
      const ptrdiff_t term_stride = term_nest_.stride[0][0] * packed_stride;
      if (in_stride == packed_stride) {
        for (; count != 0; --count, in_row += term_stride) accumulating_conversion_.convert(output_count, in_row, sums);
      } else if (term_stride == packed_stride && count > 1 && in_stride > 0) {
        const size_t terms_per_block = buffer_size / (output_count * in_element_size);
        for (size_t first = 0; first < count; first += terms_per_block) {
          const size_t block_terms = std::min(terms_per_block, count - first);
          transpose_2d(in_element_size, block_terms, output_count, in_row + first * in_element_size,
                       static_cast<size_t>(in_stride / packed_stride), buffer, output_count);
          for (size_t k = 0; k < block_terms; ++k)
            accumulating_conversion_.convert(output_count, buffer + k * output_count * in_element_size, sums);
        }
      } else {
        for (; count != 0; --count, in_row += term_stride) {
          copy_segments(in_element_size, output_count, in_row, in_stride, buffer, packed_stride);
          accumulating_conversion_.convert(output_count, buffer, sums);
        }
      }
    });
  }

  // Computes the sums one after the other. For few sums with many terms, this is faster than
  // `add_one_term_to_each_sum`.
  void complete_one_sum_at_a_time(size_t output_count, const std::byte* in, ptrdiff_t in_stride, range term_range,
                                  float* sums) const {
    const size_t in_element_size = accumulating_conversion_.source_size();
    const auto packed_stride = static_cast<ptrdiff_t>(in_element_size);
    alignas(64) std::byte packed_terms[capacity * sizeof(uint64_t)];
    float fp32_terms[capacity];
    for (size_t i = 0; i < output_count; ++i, in += in_stride)
      for_each_inner_loop(term_nest_, term_range, [&](const auto& loop_offsets, size_t count) {
        const std::byte* first_term = in + loop_offsets[0] * packed_stride;
        const ptrdiff_t term_stride = term_nest_.stride[0][0] * packed_stride;
        for (size_t first = 0; first < count; first += capacity) {
          const size_t chunk_size = std::min(capacity, count - first);
          if (term_stride != packed_stride)
            copy_segments(in_element_size, chunk_size, first_term, term_stride, packed_terms, packed_stride);
          term_conversion_.convert(chunk_size, term_stride == packed_stride ? first_term : packed_terms, fp32_terms);
          for (size_t k = 0; k < chunk_size; ++k) sums[i] += fp32_terms[k];
          first_term += static_cast<ptrdiff_t>(chunk_size) * term_stride;
        }
      });
  }

  loop_nest<1> term_nest_;
  VELTDataType sum_type_;
  bool sums_start_from_output_;
  element_conversion term_conversion_, single_term_conversion_, accumulating_conversion_, sum_scaling_, sum_to_output_,
      output_to_sum_;
};

// Chooses the axis for the innermost loop over output elements, which are computed row by row along this axis:
//
// - an axis that is contiguous in the input, if it has at least 16 elements, or any length if each sum has many terms
// - otherwise, of the axes with at least 64 elements, the one with the smallest output stride
// - otherwise, the longest axis
size_t choose_inner_axis(const loop_nest<2>& output_nest, const loop_nest<1>& term_nest) {
  const size_t min_size = term_nest.size[0] > max_fp32_terms ? 1 : 16;
  const auto priority = [&](size_t k) {
    const auto size = static_cast<ptrdiff_t>(output_nest.size[k]);
    return size >= 64 ? std::pair(true, -std::abs(output_nest.stride[0][k])) : std::pair(false, size);
  };
  size_t best_axis = output_nest.rank;
  for (size_t k = 0; k < output_nest.rank; ++k) {
    if (output_nest.stride[0][k] == 0) continue;
    if (output_nest.stride[1][k] == 1 && output_nest.size[k] >= min_size) return k;
    if (best_axis == output_nest.rank || priority(k) > priority(best_axis)) best_axis = k;
  }
  return best_axis;
}

// Splits the sums into about 64 chunks for threads, if there are at least 2^17 terms in total. If there are fewer than
// 64 rows, divides rows into chunks of at least `min_columns` output elements.
work_split split_sums(size_t row_count, size_t row_length, size_t term_count, size_t min_columns, bool single_thread) {
  work_split split = make_single_chunk(row_count, row_length);
  constexpr size_t chunk_count = 64;
  if (single_thread || row_count * row_length * std::max<size_t>(term_count, 1) < 0x20000) return split;
  if (row_count >= chunk_count) split.runs_per_chunk = (row_count - 1) / chunk_count + 1;
  else {
    split.runs_per_chunk = 1;
    split.run_chunk_length =
        std::min(row_length, (row_length * row_count / chunk_count / min_columns + 1) * min_columns);
  }
  split.parallel = split.runs_per_chunk < row_count || split.run_chunk_length < row_length;
  return split;
}

}  // namespace

void run_summed_copy(const loop_nest<2>& output_nest, const loop_nest<1>& sum_nest, size_t threads, void* out,
                     VELTDataType out_type, const void* in, VELTDataType in_type, const copy_options& copy_settings,
                     bool fp16_sums) {
  const VELTDataType sum_type = choose_sum_type(out_type, in_type, sum_nest.rank != 0, fp16_sums);
  const auto out_element_size = static_cast<ptrdiff_t>(element_bytes(out_type)),
             in_element_size = static_cast<ptrdiff_t>(element_bytes(in_type));

  // Along output axes of stride 0, all input elements are added to the same output element. If possible, these axes are
  // summed up like those of `sum_nest`. This requires that the sums have the type of the output and are added to its
  // old elements.
  const auto accumulates_in_output = [&](size_t k) { return output_nest.stride[0][k] == 0; };
  loop_nest<1> term_nest = sum_nest;
  const bool sums_start_from_output = term_nest.rank == 0 && sum_type == out_type && copy_settings.accumulate;
  if (sums_start_from_output)
    for (size_t k = 0; k < output_nest.rank; ++k)
      if (accumulates_in_output(k)) term_nest.add_dimension(output_nest.size[k], {output_nest.stride[1][k]});
  merge_dimensions(term_nest);
  const row_accumulator accumulator(term_nest, sum_type, out_type, in_type, copy_settings, sums_start_from_output);

  // `outer_nest` loops over the rows of output elements. Its innermost loops are the axes with an output stride of 0
  // that `accumulator` doesn't sum up. A single thread must execute these loops, because they add to the same output
  // elements.
  const size_t inner_axis = choose_inner_axis(output_nest, term_nest);
  const bool has_inner_axis = inner_axis < output_nest.rank;
  const size_t inner_size = has_inner_axis ? output_nest.size[inner_axis] : 1;
  const ptrdiff_t out_stride = has_inner_axis ? output_nest.stride[0][inner_axis] * out_element_size : 0,
                  in_stride = has_inner_axis ? output_nest.stride[1][inner_axis] * in_element_size : 0;
  loop_nest<2> outer_nest;
  size_t runs_per_output = 1;
  for (const bool adds_accumulated_axes : {true, false})
    for (size_t k = 0; k < output_nest.rank; ++k) {
      if (k == inner_axis || accumulates_in_output(k) != adds_accumulated_axes ||
          (adds_accumulated_axes && sums_start_from_output))
        continue;
      outer_nest.add_dimension(output_nest.size[k], {output_nest.stride[0][k], output_nest.stride[1][k]});
      if (adds_accumulated_axes) runs_per_output *= output_nest.size[k];
    }

  // If the input is contiguous along the inner axis, each chunk must contain many columns, since long contiguous reads
  // are fastest.
  const size_t min_columns = in_stride == in_element_size ? row_accumulator::capacity : 16;
  work_split split = split_sums(outer_nest.run_count(), inner_size, term_nest.run_count(), min_columns, threads == 1);
  split.runs_per_chunk = (split.runs_per_chunk + runs_per_output - 1) / runs_per_output * runs_per_output;
  for_each_chunk(split, inner_size, threads, [&](range rows, size_t column, size_t count) {
    for_each_run(outer_nest, rows, [&](const auto& run_offsets, size_t) {
      for (size_t i = column; i < column + count; i += row_accumulator::capacity)
        accumulator.compute_outputs(
            std::min(row_accumulator::capacity, column + count - i),
            static_cast<std::byte*>(out) + run_offsets[0] * out_element_size + static_cast<ptrdiff_t>(i) * out_stride,
            out_stride,
            static_cast<const std::byte*>(in) + run_offsets[1] * in_element_size +
                static_cast<ptrdiff_t>(i) * in_stride,
            in_stride);
    });
  });
}

}  // namespace velt
