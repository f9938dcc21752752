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

// Returns the type of the sums, as `run_summed_copy` describes it.
VELTDataType choose_sum_type(VELTDataType out_type, VELTDataType in_type, bool has_sum_axes, bool fp16_sums) {
  const auto can_sum_in_output_type = [=] {
    if (is_fp16_or_bf16(out_type) && in_type == out_type) return fp16_sums;
    if (is_fp16_or_bf16(out_type)) return in_type != VELTDataTypeFloat32 && !has_sum_axes;
    if (out_type == VELTDataTypeBoolean) return in_type == VELTDataTypeBoolean;
    return !is_floating(out_type) && !is_floating(in_type);
  };
  return can_sum_in_output_type() ? out_type : data_type_of<float>;
}

// Computes rows of output elements. Each output element is a sum of input elements, the terms. `term_nest` has the
// offsets of the terms from the first one. If `sums_start_from_output`, a sum starts with the old value of the output
// element, each term is multiplied by the factor, and the sum is stored without conversion.
//
// For example, if the rows of a matrix are added up, the output is a single row. It has a sum for each column, and
// `term_nest` is a loop over the rows of the matrix.
class row_accumulator {
 public:
  static constexpr size_t capacity = 1024;         // maximum number of output elements that are computed at once

  // Selects the conversions for all steps of a sum. `copy_settings` has the factor, and tells if results are added to
  // the old output. `sums_start_from_output` tells that each sum starts with the old output element.
  row_accumulator(const loop_nest<1>& term_nest, VELTDataType sum_type, VELTDataType out_type, VELTDataType in_type,
                  const copy_options& copy_settings, bool sums_start_from_output)
      : term_nest_(term_nest), sum_type_(sum_type), sums_start_from_output_(sums_start_from_output) {
    // A sum is computed in three steps:
    //
    // - Terms are converted to the type of the sum, and added. `single_term_conversion_` is for sums of one term.
    // - `sum_scaling_` multiplies the sum by the factor. If sums start from the old output elements, the terms are
    //   multiplied instead. `round_product` then rounds each product to fp16 before it is added to an fp16 sum.
    // - `sum_to_output_` converts the sum to the type of the output.
    //
    // Quantized integers are only converted with their scale and bias if the output is a floating-point type.
    const quantization in_quantization = is_floating(out_type) ? copy_settings.source_quantization : quantization{};
    const float term_factor = sums_start_from_output ? copy_settings.factor : 1;
    copy_options term_options = {
        .source_quantization = in_quantization, .factor = term_factor, .accumulate = false, .round_product = true};
    term_conversion_ = {in_type, sum_type, term_options};
    term_options.accumulate = true;
    accumulating_conversion_ = {in_type, sum_type, term_options};
    // A sum of one term needs no addition, but must have the same result as 0 + term, which is 0 if the term is -0.
    single_term_conversion_ = {
        in_type, sum_type, {.source_quantization = in_quantization, .round_product = true, .adds_zero = true}};

    output_to_sum_ = {out_type, sum_type, {.source_quantization = {}, .accumulate = true}};
    if (!sums_start_from_output)
      sum_scaling_ = {sum_type, sum_type, {.source_quantization = {}, .factor = copy_settings.factor}};
    const bool adds_sum_to_output = copy_settings.accumulate && !sums_start_from_output;
    sum_to_output_ = {sum_type, out_type, {.source_quantization = {}, .accumulate = adds_sum_to_output}};
  }

  // Computes equally spaced output elements. Strides are in bytes.
  void compute_row(size_t output_count, std::byte* out, ptrdiff_t out_stride, const std::byte* in,
                   ptrdiff_t in_stride) const {
    for (size_t first = 0; first < output_count; first += capacity) {
      const auto first_output = static_cast<ptrdiff_t>(first);
      compute_outputs(std::min(capacity, output_count - first), out + first_output * out_stride, out_stride,
                      in + first_output * in_stride, in_stride);
    }
  }

 private:
  // Memory for the terms, sums or results of `capacity` output elements of any type.
  struct alignas(64) element_buffer { std::byte data[capacity * sizeof(uint64_t)]; };

  // Computes at most `capacity` output elements, which are `out_stride` bytes apart. `in` points to the first term of
  // the first one, and the first terms of successive output elements are `in_stride` bytes apart. If the output
  // elements aren't contiguous, computes them in a buffer. The buffer gets their old values first, if these are part of
  // the result.
  void compute_outputs(size_t output_count, std::byte* out, ptrdiff_t out_stride, const std::byte* in,
                       ptrdiff_t in_stride) const {
    const size_t element_size = sum_to_output_.destination_size();
    const auto packed_stride = static_cast<ptrdiff_t>(element_size);
    if (out_stride == packed_stride) return compute_packed_outputs(output_count, out, in, in_stride);
    element_buffer packed_out;
    const bool reads_old_output = sums_start_from_output_ || sum_to_output_.accumulates();
    if (reads_old_output)
      copy_segments({.bytes = element_size, .count = output_count}, {out, out_stride},
                    {packed_out.data, packed_stride});
    compute_packed_outputs(output_count, packed_out.data, in, in_stride);
    copy_segments({.bytes = element_size, .count = output_count}, {packed_out.data, packed_stride}, {out, out_stride});
  }

  // Computes at most `capacity` contiguous output elements in three steps: adds up the terms of each one in the type of
  // the sums, multiplies the sums by the factor (`sum_scaling_`), and converts them to the output's type
  // (`sum_to_output_`). `in` points to the first term of the first element, and `in_stride` is the distance in bytes to
  // the first term of the next one. `out` has the old output elements at first.
  //
  // `term_nest_` is the loop nest over the terms of a sum. If it has no loops, each sum has a single term. Such sums
  // are written directly to the output if they have its type.
  void compute_packed_outputs(size_t output_count, std::byte* out, const std::byte* in, ptrdiff_t in_stride) const {
    element_buffer buffer;
    std::byte* sums = buffer.data;
    const bool has_single_terms = term_nest_.rank == 0 && !sums_start_from_output_;
    if (has_single_terms) {
      const bool are_sums_results = sum_to_output_.is_plain_copy();
      if (are_sums_results) sums = out;
      convert_single_terms(output_count, in, in_stride, sums);
    } else {
      add_terms(output_count, in, in_stride, sums, out);
    }
    if (!sum_scaling_.is_plain_copy()) sum_scaling_.convert(output_count, sums, sums);
    if (sums != out) sum_to_output_.convert(output_count, sums, out);
  }

  // Computes sums of one term. Reads all terms before it writes the first sum, because the output may overlap the input
  // if it has smaller strides.
  void convert_single_terms(size_t output_count, const std::byte* in, ptrdiff_t in_stride, std::byte* sums) const {
    const size_t element_size = single_term_conversion_.source_size();
    const auto packed_stride = static_cast<ptrdiff_t>(element_size);
    if (in_stride == packed_stride) return single_term_conversion_.convert(output_count, in, sums);
    element_buffer packed_terms;
    copy_segments({.bytes = element_size, .count = output_count}, {in, in_stride}, {packed_terms.data, packed_stride});
    single_term_conversion_.convert(output_count, packed_terms.data, sums);
  }

  // Computes `output_count` sums, which have several terms, or start from the old output elements
  // (`sums_start_from_output_`). `in` points to the first term of the first sum, and `in_stride` is the distance in
  // bytes to that of the next sum. `term_nest_` is the loop nest over the terms of one sum. If there are few sums with
  // many terms, completes one sum after the other. Otherwise, adds one term to all sums, then the next term to all
  // sums, and so on.
  void add_terms(size_t output_count, const std::byte* in, ptrdiff_t in_stride, std::byte* sums,
                 const std::byte* old_output) const {
    constexpr size_t few_sums = 8, min_long_run = 16;
    const bool is_fp32 = sum_type_ == VELTDataTypeFloat32;
    auto* const fp32_sums = reinterpret_cast<float*>(sums);
    const bool has_few_long_sums =
        output_count < few_sums && term_nest_.rank != 0 && term_nest_.size[0] >= min_long_run;
    const auto add_terms_in_range = [&](range term_range) {
      const bool is_first_range = term_range.begin == 0;
      if (is_first_range && sums_start_from_output_) output_to_sum_.convert(output_count, old_output, sums);
      if (is_fp32 && has_few_long_sums) complete_one_sum_at_a_time(output_count, in, in_stride, term_range, fp32_sums);
      else add_one_term_to_each_sum(output_count, in, in_stride, term_range, sums);
    };
    // `accumulate_sums` sets the sums to 0, and splits long sums into ranges of terms.
    if (is_fp32) return accumulate_sums(fp32_sums, output_count, term_nest_.run_count(), add_terms_in_range);
    std::memset(sums, 0, output_count * accumulating_conversion_.destination_size());
    add_terms_in_range(all_runs(term_nest_));
  }

  // Adds the first term to each sum, then the second term to each sum, and so on.
  void add_one_term_to_each_sum(size_t output_count, const std::byte* in, ptrdiff_t in_stride, range term_range,
                                std::byte* sums) const {
    const auto packed_stride = static_cast<ptrdiff_t>(accumulating_conversion_.source_size());
    if (in_stride == packed_stride) return add_contiguous_rows(output_count, in, term_range, sums);
    const bool are_terms_of_a_sum_contiguous = term_nest_.stride[0][0] == 1 && term_nest_.size[0] > 1;
    if (are_terms_of_a_sum_contiguous && in_stride > 0)
      return add_transposed_terms(output_count, in, static_cast<size_t>(in_stride), term_range, sums);
    add_strided_rows(output_count, in, in_stride, term_range, sums);
  }

  // Adds terms if those of adjacent sums are contiguous.
  void add_contiguous_rows(size_t output_count, const std::byte* in, range term_range, std::byte* sums) const {
    const auto element_size = static_cast<ptrdiff_t>(accumulating_conversion_.source_size());
    for_each_inner_loop(term_nest_, term_range, [&](const auto& loop_offsets, size_t term_count) {
      const std::byte* row = in + loop_offsets[0] * element_size;
      for (size_t k = 0; k < term_count; ++k) {
        accumulating_conversion_.convert(output_count, row, sums);
        row += term_nest_.stride[0][0] * element_size;
      }
    });
  }

  // Adds terms if those of one sum are contiguous, but those of adjacent sums aren't. Transposes blocks of terms first,
  // so that row k of a block has term k of all sums. Each row is then added to the sums at once. `term_nest_` is the
  // loop nest over the terms of one sum, and `term_range` tells which of them to add. Adjacent sums have their terms
  // `in_stride` bytes apart.
  void add_transposed_terms(size_t output_count, const std::byte* in, size_t in_stride, range term_range,
                            std::byte* sums) const {
    const size_t element_size = accumulating_conversion_.source_size();
    const size_t row_bytes = output_count * element_size;
    alignas(64) std::byte block[size_t{1} << 14];  // small enough to stay in L1
    const size_t max_block_terms = sizeof block / row_bytes;       // at least 2, since a row has up to `capacity` terms
    for_each_inner_loop(term_nest_, term_range, [&](const auto& loop_offsets, size_t term_count) {
      const std::byte* const terms = in + loop_offsets[0] * static_cast<ptrdiff_t>(element_size);
      for (size_t first = 0; first < term_count; first += max_block_terms) {
        const size_t block_terms = std::min(max_block_terms, term_count - first);
        transpose_2d(element_size, {.width = block_terms, .height = output_count},
                     {terms + first * element_size, in_stride / element_size}, {block, output_count});
        for (size_t k = 0; k < block_terms; ++k)
          accumulating_conversion_.convert(output_count, block + k * row_bytes, sums);
      }
    });
  }

  // Adds terms with any strides. A row consists of one term for each sum, which are `in_stride` bytes apart. Copies the
  // row to contiguous memory first, and then adds it to all sums at once. `term_nest_` is the loop nest over the terms
  // of one sum, and `term_range` tells which of them to add.
  void add_strided_rows(size_t output_count, const std::byte* in, ptrdiff_t in_stride, range term_range,
                        std::byte* sums) const {
    const size_t element_size = accumulating_conversion_.source_size();
    const auto packed_stride = static_cast<ptrdiff_t>(element_size);
    element_buffer packed_row;
    for_each_inner_loop(term_nest_, term_range, [&](const auto& loop_offsets, size_t term_count) {
      const std::byte* row = in + loop_offsets[0] * packed_stride;
      for (size_t k = 0; k < term_count; ++k) {
        copy_segments({.bytes = element_size, .count = output_count}, {row, in_stride},
                      {packed_row.data, packed_stride});
        accumulating_conversion_.convert(output_count, packed_row.data, sums);
        row += term_nest_.stride[0][0] * packed_stride;
      }
    });
  }

  // Computes the sums one after the other. For few sums with many terms, this is faster than
  // `add_one_term_to_each_sum`.
  void complete_one_sum_at_a_time(size_t output_count, const std::byte* in, ptrdiff_t in_stride, range term_range,
                                  float* sums) const {
    const auto element_size = static_cast<ptrdiff_t>(term_conversion_.source_size());
    const ptrdiff_t term_stride = term_nest_.stride[0][0] * element_size;
    for (size_t i = 0; i < output_count; ++i) {
      const std::byte* const first_term = in + static_cast<ptrdiff_t>(i) * in_stride;
      for_each_inner_loop(term_nest_, term_range, [&](const auto& loop_offsets, size_t term_count) {
        sums[i] = add_terms_to_sum(sums[i], term_count, first_term + loop_offsets[0] * element_size, term_stride);
      });
    }
  }

  // Adds equally spaced terms to a sum, and returns the new sum. Converts up to `capacity` terms to fp32 at a time. If
  // they aren't contiguous, copies them to a buffer first.
  float add_terms_to_sum(float sum, size_t term_count, const std::byte* terms, ptrdiff_t term_stride) const {
    const size_t element_size = term_conversion_.source_size();
    const auto packed_stride = static_cast<ptrdiff_t>(element_size);
    element_buffer packed_terms;
    float fp32_terms[capacity];
    for (size_t first = 0; first < term_count; first += capacity) {
      const size_t chunk_size = std::min(capacity, term_count - first);
      const std::byte* chunk = terms + static_cast<ptrdiff_t>(first) * term_stride;
      if (term_stride != packed_stride) {
        copy_segments({.bytes = element_size, .count = chunk_size}, {chunk, term_stride},
                      {packed_terms.data, packed_stride});
        chunk = packed_terms.data;
      }
      term_conversion_.convert(chunk_size, chunk, fp32_terms);
      for (size_t k = 0; k < chunk_size; ++k) sum += fp32_terms[k];
    }
    return sum;
  }

  loop_nest<1> term_nest_;
  VELTDataType sum_type_;
  bool sums_start_from_output_;
  // Conversions from the input to the type of the sums. The first one converts sums of one term, the second one terms
  // that are added afterwards, and the third one adds terms to the sums.
  element_conversion single_term_conversion_, term_conversion_, accumulating_conversion_;
  element_conversion output_to_sum_;               // adds old output elements to the sums
  element_conversion sum_scaling_;                 // multiplies sums by the factor
  element_conversion sum_to_output_;
};

// Chooses the axis for the innermost loop over output elements, which are computed row by row along this axis:
//
// - an axis that is contiguous in the input, if it has at least 16 elements, or any length if each sum has many terms
// - otherwise, of the axes with at least 64 elements, the one with the smallest output stride
// - otherwise, the longest axis
//
// `output_nest` has the strides of each axis in the output and in the input. An output stride of 0 means that all
// results along the axis are added to the same output element. Such an axis isn't chosen. Returns the rank of the nest
// if there is no other one.
size_t choose_inner_axis(const loop_nest<2>& output_nest, const loop_nest<1>& term_nest) {
  const auto& [out_strides, in_strides] = output_nest.stride;
  const bool has_long_sums = term_nest.size[0] > max_fp32_terms;  // in the innermost loop over terms alone
  // Along another axis, the terms are read one by one from strided memory. For long sums, this takes much longer than
  // the overhead of short rows.
  const size_t min_contiguous_size = has_long_sums ? 1 : 16;
  for (size_t k = 0; k < output_nest.rank; ++k)
    if (out_strides[k] != 0 && in_strides[k] == 1 && output_nest.size[k] >= min_contiguous_size) return k;

  const auto is_better_axis = [&](size_t a, size_t b) {
    constexpr size_t min_long_size = 64;
    const bool is_a_long = output_nest.size[a] >= min_long_size;
    const bool is_b_long = output_nest.size[b] >= min_long_size;
    if (is_a_long && is_b_long) return std::abs(out_strides[a]) < std::abs(out_strides[b]);
    return output_nest.size[a] > output_nest.size[b];
  };
  size_t best_axis = output_nest.rank;
  for (size_t k = 0; k < output_nest.rank; ++k) {
    if (out_strides[k] == 0) continue;
    if (best_axis == output_nest.rank || is_better_axis(k, best_axis)) best_axis = k;
  }
  return best_axis;
}

// Returns the loop nest over the terms of a sum. It consists of `sum_nest` and, if `sums_accumulated_axes`, the axes of
// `output_nest` along which all input elements are added to the same output element.
loop_nest<1> plan_terms(const loop_nest<2>& output_nest, const loop_nest<1>& sum_nest,
                        bool sums_accumulated_axes) {
  loop_nest<1> term_nest = sum_nest;
  const auto& [out_strides, in_strides] = output_nest.stride;
  for (size_t k = 0; k < output_nest.rank; ++k)
    if (sums_accumulated_axes && out_strides[k] == 0) term_nest.add_dimension(output_nest.size[k], {in_strides[k]});
  merge_dimensions(term_nest);
  return term_nest;
}

// The loops over the output elements of a summed copy. `row_nest` visits the rows, and each row has `row_length`
// elements. The strides within a row are in bytes.
struct output_rows {
  loop_nest<2> row_nest;
  size_t row_length = 1;
  ptrdiff_t out_stride = 0, in_stride = 0;
  bool has_contiguous_input = false;             // whether the terms of adjacent output elements are adjacent
  // The number of successive iterations of `row_nest` that add to the same output elements. A single thread must
  // execute them.
  size_t runs_per_output = 1;
};

// Splits the loops over the output elements into rows and the elements of a row. `output_nest` has a stride in the
// output and one in the input for each axis. The elements along one axis become a row, and all other axes become the
// loops over the rows. An output stride of 0 means that all sums along this axis are added to the same output element.
// `sums_accumulated_axes` tells that `term_nest`, the loops over the terms of a sum, contains these axes already.
output_rows plan_output_rows(const loop_nest<2>& output_nest, const loop_nest<1>& term_nest, bool sums_accumulated_axes,
                             size_t out_element_size, size_t in_element_size) {
  const auto& [out_strides, in_strides] = output_nest.stride;
  output_rows rows;
  const size_t row_axis = choose_inner_axis(output_nest, term_nest);
  if (row_axis < output_nest.rank) {
    rows.row_length = output_nest.size[row_axis];
    rows.out_stride = out_strides[row_axis] * static_cast<ptrdiff_t>(out_element_size);
    rows.in_stride = in_strides[row_axis] * static_cast<ptrdiff_t>(in_element_size);
    rows.has_contiguous_input = in_strides[row_axis] == 1;
  }
  // The axes with an output stride of 0 become the innermost loops. `row_axis` has another stride.
  for (size_t k = 0; k < output_nest.rank; ++k) {
    if (out_strides[k] != 0 || sums_accumulated_axes) continue;
    rows.row_nest.add_dimension(output_nest.size[k], {out_strides[k], in_strides[k]});
    rows.runs_per_output *= output_nest.size[k];
  }
  for (size_t k = 0; k < output_nest.rank; ++k) {
    if (out_strides[k] == 0 || k == row_axis) continue;
    rows.row_nest.add_dimension(output_nest.size[k], {out_strides[k], in_strides[k]});
  }
  return rows;
}

// Splits the sums of `term_count` terms each into about 64 chunks for threads, if there are at least 2^17 terms in
// total. For fewer terms, threads wouldn't save time. If there are fewer than 64 rows, divides the rows. A chunk has
// `runs_per_chunk` successive rows, and `run_chunk_length` elements of each. `runs_per_output` rows add to the same
// output elements.
work_split split_sums(const output_rows& rows, size_t term_count, bool single_thread) {
  constexpr size_t chunk_count = 64, min_parallel_terms = size_t{1} << 17;
  const size_t row_count = rows.row_nest.run_count();
  const size_t output_count = row_count * rows.row_length;
  work_split split = make_single_chunk(row_count, rows.row_length);
  if (single_thread || output_count * std::max<size_t>(term_count, 1) < min_parallel_terms) return split;
  if (row_count >= chunk_count) {
    split.runs_per_chunk = (row_count - 1) / chunk_count + 1;
  } else {
    // Long contiguous reads are fastest, so chunks of contiguous input have many columns.
    constexpr size_t min_strided_columns = 16;
    const size_t min_columns = rows.has_contiguous_input ? row_accumulator::capacity : min_strided_columns;
    const size_t chunk_length = (output_count / chunk_count / min_columns + 1) * min_columns;
    split.runs_per_chunk = 1;
    split.run_chunk_length = std::min(rows.row_length, chunk_length);
  }
  split.parallel = split.runs_per_chunk < row_count || split.run_chunk_length < rows.row_length;
  // Rows that add to the same output elements stay in one chunk.
  const size_t outputs_per_chunk = (split.runs_per_chunk - 1) / rows.runs_per_output + 1;
  split.runs_per_chunk = outputs_per_chunk * rows.runs_per_output;
  return split;
}

}  // namespace

// `output_nest` visits the output elements, and `sum_nest` the terms of each of them. For example, to compute the sum
// of each row of a matrix, `output_nest` is a loop over the rows, and `sum_nest` a loop over the elements of a row. If
// an axis of `output_nest` has an output stride of 0, several sums are added to the same output element.
// `copy_settings` has the factor for the sums, and tells if they are added to the old output. `fp16_sums` permits sums
// in fp16 or bf16.
//
// The output elements along one axis of `output_nest` are computed together, as a row. Each thread computes some rows,
// or some columns of long rows.
void run_summed_copy(const loop_nest<2>& output_nest, const loop_nest<1>& sum_nest, size_t threads, void* out,
                     VELTDataType out_type, const void* in, VELTDataType in_type, const copy_options& copy_settings,
                     bool fp16_sums) {
  const VELTDataType sum_type = choose_sum_type(out_type, in_type, sum_nest.rank != 0, fp16_sums);
  // If sums have the type of the output and are added to its old elements, they can start from these elements. Then
  // they also include all terms along output axes of stride 0, which are added to the same output element.
  const bool sums_start_from_output = sum_nest.rank == 0 && sum_type == out_type && copy_settings.accumulate;
  const loop_nest<1> term_nest = plan_terms(output_nest, sum_nest, sums_start_from_output);
  const output_rows rows = plan_output_rows(output_nest, term_nest, sums_start_from_output, element_bytes(out_type),
                                            element_bytes(in_type));
  const work_split split = split_sums(rows, term_nest.run_count(), threads == 1);
  const row_accumulator accumulator(term_nest, sum_type, out_type, in_type, copy_settings, sums_start_from_output);
  for_each_chunk(split, rows.row_length, threads, [&](range chunk_rows, size_t first_column, size_t column_count) {
    const auto column = static_cast<ptrdiff_t>(first_column);
    for_each_run(rows.row_nest, chunk_rows, [&](const auto& row_offsets, size_t) {
      std::byte* const out_row = element_ptr(out, out_type, row_offsets[0]) + column * rows.out_stride;
      const std::byte* const in_row = element_ptr(in, in_type, row_offsets[1]) + column * rows.in_stride;
      accumulator.compute_row(column_count, out_row, rows.out_stride, in_row, rows.in_stride);
    });
  });
}

}  // namespace velt
