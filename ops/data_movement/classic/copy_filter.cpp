#include "ops/data_movement/classic/copy_filter.h"

#include "foundation/config.h"
#include "foundation/layout.h"
#include "foundation/memory.h"
#include "foundation/message.h"
#include "foundation/precise_sums.h"
#include "ops/data_movement/classic/index_strings.h"
#include "ops/data_movement/classic/summed_copy.h"
#include "ops/data_movement/copy_plan.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <optional>
#include <string_view>

namespace velt {
namespace {

// Conversions that copies and sums support. Rows are input types in the order of `whole_byte_types`, and columns are
// output types in the same order. S: supported for copies and sums; C: only for copies.
constexpr const char* conversion_support[whole_byte_types::size] = {
    /* fp16   */ "SSC  C      ",
    /* fp32   */ "SSS  C     S",
    /* bf16   */ "CSS  C      ",
    /* int8   */ " S CCCC     ",
    /* int16  */ " S  CCC     ",
    /* int32  */ "CSC  CC     ",
    /* int64  */ " S    C     ",
    /* uint8  */ " S     CCCC ",
    /* uint16 */ " S      CCC ",
    /* uint32 */ " S       CC ",
    /* uint64 */ " S        C ",
    /* bool   */ " S         C",
};

bool is_conversion_supported(VELTDataType input, VELTDataType output, bool is_copy) {
  const size_t in_index = whole_byte_types::index_of(input);
  const size_t out_index = whole_byte_types::index_of(output);
  if (in_index == whole_byte_types::size || out_index == whole_byte_types::size) return false;
  const char support = conversion_support[in_index][out_index];
  return support == 'S' || (support == 'C' && is_copy);
}

// --- Index strings -------------------------------------------------------------------------------------------

using operand = einsum_operand;

// Whether an index string has the wildcard '*' as its first or as its last index.
struct wildcard_ends { bool is_first = false, is_last = false; };

// Tells at which end of its index string `side` has a wildcard. In the index string "*", the wildcard is both the first
// and the last index. It counts as the first one if the index string of the other tensor begins with a wildcard, and as
// the last one otherwise.
wildcard_ends find_wildcard(const operand& side, const operand& other) {
  if (side.index_string != "*")
    return {.is_first = side.has_leading_wildcard(), .is_last = side.has_trailing_wildcard()};
  return {.is_first = other.has_leading_wildcard(), .is_last = !other.has_leading_wildcard()};
}

// Checks the wildcards of two index strings. An index string names each dimension of a tensor with a character, as in
// einsum. The wildcard '*' at its start or end represents all other dimensions. Either both strings must have no
// wildcard, or both must have one at the same end, as "*ij" and "*ji". A string like "*ij*", for which `find_wildcard`
// finds two wildcards, is an error. The string "*" matches a wildcard at either end of the other string, because
// `find_wildcard` returns the same end for both strings.
bool check_wildcard_pair(const char* name, const operand& input, const operand& output) {
  if (input.has_wildcard() != output.has_wildcard())
    return log_error(
        "VELT Tensor Contraction: Wildcard index '*' must appear on both sides of operation or neither: \"%s\"", name);
  const wildcard_ends in_wildcard = find_wildcard(input, output);
  const wildcard_ends out_wildcard = find_wildcard(output, input);
  if ((in_wildcard.is_first && in_wildcard.is_last) || (out_wildcard.is_first && out_wildcard.is_last))
    return log_error("VELT Tensor Contraction: Wildcard index '*' must appear at most once per index set: \"%s\"",
                     name);
  if (in_wildcard.is_first != out_wildcard.is_first)
    return log_error(
        "VELT Tensor Contraction: Wildcard index '*' must appear consistently only at start or end of index sets: "
        "\"%s\"",
        name);
  return true;
}

// Checks the index strings of input and output, which name each dimension of a tensor with a character, as in einsum.
// Wildcards must be at the same end of both strings, and a string without a wildcard must have as many characters as
// its tensor has dimensions. Otherwise logs an error and returns false. `name`, `input_name` and `output_name` are only
// used in messages.
bool check_index_strings(const char* name, const char* input_name, const char* output_name, const operand& input,
                         const operand& output) {
  return check_wildcard_position(input_name, input.index_string) &&
         check_wildcard_position(output_name, output.index_string) && check_wildcard_pair(name, input, output) &&
         check_index_count(
             name, input,
             "VELT Tensor Contraction: number of indices from operation (%zu) does not match dimension of input A "
             "descriptor (%zu) \"%s\"") &&
         check_index_count(
             name, output,
             "VELT Tensor Contraction: number of indices from operation (%zu) does not match dimension of output "
             "descriptor (%zu) \"%s\"");
}

// Gives corresponding dimensions of both tensors the same symbol.
void match_dimensions(operand& input, operand& output) {
  for (operand* side : {&input, &output})
    if (side->index_string.empty()) side->tensor.rank = 0;  // an empty index string means a scalar
  const size_t max_wildcard_axes = std::max(input.wildcard_axis_count(), output.wildcard_axis_count());
  assign_axis_symbols(input, max_wildcard_axes);
  assign_axis_symbols(output, max_wildcard_axes);
}

// --- Dimensions ----------------------------------------------------------------------------------------------

struct loop_dimension {
  unsigned char symbol = 0;
  size_t size = 0;
  ptrdiff_t out_stride = 0, in_stride = 0;
  bool is_summed = false;                          // this axis has size 1 in the output, which gets the sum
};
using dimension_vector = dimension_list<loop_dimension>;

// Returns the dimension with this symbol, or null if there is none.
loop_dimension* find_dimension(dimension_vector& dimensions, unsigned char symbol) {
  const auto dimension = std::ranges::find(dimensions, symbol, &loop_dimension::symbol);
  return dimension == dimensions.end() ? nullptr : dimension;
}

// Returns the stride that a tensor dimension adds to a loop if its index is repeated, as in the index string "ii". With
// the sum of the strides, the loop moves along the diagonal. Returns 0 (broadcast) if the dimension has size 1, but the
// loop is longer.
ptrdiff_t diagonal_stride(const view& tensor, size_t axis, size_t loop_size) {
  return tensor.size[axis] == loop_size ? tensor.stride[axis] : 0;
}

// Returns the loop over dimension `out_axis` of the output, and over the input's dimension with the same character in
// its index string (`symbol`). If only one tensor has more than one element along this dimension, the input is
// repeated, or its elements are summed up. A stride of 0 stands for this. Logs an error and returns nullopt if the
// sizes don't match.
std::optional<loop_dimension> make_loop_dimension(const operand& input, const operand& output, size_t out_axis) {
  const unsigned char symbol = output.axis_symbols[out_axis];
  const size_t out_size = output.tensor.size[out_axis];
  const loop_dimension broadcast_loop = {
      .symbol = symbol, .size = out_size, .out_stride = output.tensor.stride[out_axis]};
  const size_t in_axis = input.find_axis(symbol);
  const bool is_in_input = in_axis < input.tensor.rank;
  if (!is_in_input) return broadcast_loop;

  const size_t in_size = input.tensor.size[in_axis];
  const ptrdiff_t in_stride = input.tensor.stride[in_axis];
  if (in_size == out_size) {
    loop_dimension copy_loop = broadcast_loop;
    copy_loop.in_stride = in_stride;
    return copy_loop;
  }
  if (out_size == 1) {
    const loop_dimension sum_loop = {.symbol = symbol, .size = in_size, .in_stride = in_stride, .is_summed = true};
    return sum_loop;
  }
  if (in_size == 1) return broadcast_loop;
  log_error(
      "VELT Tensor Contraction: '%c', index %zu of input has size %zu and index %d of output has size %zu, "
      "but sizes are required to match",
      symbol, in_axis, in_size, static_cast<int>(out_axis), out_size);
  return std::nullopt;
}

// Builds a loop nest with one loop for each different character in the index string of the output. The string names the
// dimensions, as in einsum, and axis_symbols[k] is the character of dimension k. If a character is repeated, as in
// "ii", its loop moves along a diagonal, with the sum of the strides. Logs an error and returns false if the sizes of
// input and output don't match.
bool build_loop_dimensions(const operand& input, const operand& output, dimension_vector& loop_dimensions) {
  for (size_t k = 0; k < output.tensor.rank; ++k) {
    const unsigned char symbol = output.axis_symbols[k];
    const size_t first_axis = output.find_axis(symbol);
    if (first_axis == k) {
      const auto new_dimension = make_loop_dimension(input, output, k);
      if (!new_dimension) return false;
      loop_dimensions.push_back(*new_dimension);
      continue;
    }
    if (output.tensor.size[k] != output.tensor.size[first_axis])
      return log_error(
          "VELT Tensor Contraction: index '%c' appears multiple times on right-hand side, but with different sizes",
          symbol);
    loop_dimension& existing = *find_dimension(loop_dimensions, symbol);
    existing.out_stride += diagonal_stride(output.tensor, k, existing.size);
  }
  return true;
}

// Finds the dimensions to sum over, which are those whose character is only in the index string of the input. For
// example, a copy from "ij" to "i" sums over j. `loop_dimensions` has the dimensions of the output already.
//
// If a character is repeated in the input, as in "ii", its loop moves along a diagonal. So the stride of each further
// dimension with this character is added to the loop. Logs an error and returns false if these dimensions have
// different sizes.
bool collect_summed_dimensions(const operand& input, dimension_vector& loop_dimensions,
                               dimension_vector& summed_dimensions) {
  for (size_t k = 0; k < input.tensor.rank; ++k) {
    const unsigned char symbol = input.axis_symbols[k];
    const size_t size = input.tensor.size[k];
    const size_t first_axis = input.find_axis(symbol);
    loop_dimension* existing = find_dimension(loop_dimensions, symbol);
    if (first_axis == k) {
      const bool is_in_output = existing;
      if (!is_in_output)
        summed_dimensions.push_back({.symbol = symbol, .size = size, .in_stride = input.tensor.stride[k]});
      continue;
    }
    if (size != input.tensor.size[first_axis])
      return log_error(
          "VELT Tensor Contraction: index '%c' appears multiple times on left-hand side, but with different sizes",
          symbol);
    // The first dimension with this symbol is in one of the lists.
    if (!existing) existing = find_dimension(summed_dimensions, symbol);
    existing->in_stride += diagonal_stride(input.tensor, k, existing->size);
  }
  return true;
}

// Whether sums for an fp16 or bf16 output are computed in fp32, and rounded once at the end. This is the default.
bool sums_in_fp32(VELTDataType output, const filter_parameters& parameters) {
  return is_fp16_or_bf16(output) && !accumulates_in_16_bits(parameters);
}

// Moves loops over summed elements from `loop_dimensions` to `summed_dimensions`, where each sum is completed before it
// is written. These are the dimensions that have size 1 in the output. They are moved if sums are in fp32, or if the
// dimension is empty, because an empty sum must be 0. Sorts `summed_dimensions` by the order of the input.
void move_summed_dimensions(const operand& input, bool fp32_sums, dimension_vector& loop_dimensions,
                            dimension_vector& summed_dimensions) {
  const auto must_be_summed_first = [&](const loop_dimension& dimension) {
    return dimension.is_summed && (fp32_sums || dimension.size == 0);
  };
  for (const loop_dimension& dimension : loop_dimensions)
    if (must_be_summed_first(dimension)) summed_dimensions.push_back(dimension);
  loop_dimensions.erase(std::ranges::remove_if(loop_dimensions, must_be_summed_first).begin(), loop_dimensions.end());
  std::ranges::stable_sort(summed_dimensions, {}, [&](const loop_dimension& d) { return input.find_axis(d.symbol); });
}

// Chooses the algorithm for a copy in which no dimension is only in the input. Each loop has a stride in the input and
// one in the output:
//
// - `convert_runs` if both tensors are contiguous along the same loop
// - `transpose_tiles` if they are contiguous along different loops
// - `sum_elements` otherwise. It copies each element as a sum of one term.
copy_algorithm choose_algorithm(const dimension_vector& loop_dimensions) {
  const auto is_contiguous_in = [](const loop_dimension& d) { return d.size > 1 && d.in_stride == 1; };
  const auto is_contiguous_out = [](const loop_dimension& d) { return d.size > 1 && d.out_stride == 1; };
  const auto is_contiguous_copy = [&](const loop_dimension& d) { return is_contiguous_in(d) && is_contiguous_out(d); };
  if (std::ranges::any_of(loop_dimensions, is_contiguous_copy)) return copy_algorithm::convert_runs;

  const auto contiguous_in = std::ranges::find_if(loop_dimensions, is_contiguous_in);
  const bool has_contiguous_in = contiguous_in != loop_dimensions.end();
  const bool has_contiguous_out = std::ranges::any_of(loop_dimensions, is_contiguous_out);
  // If the output stride is 0, the elements of the contiguous input dimension are summed up.
  const bool is_transpose = has_contiguous_in && has_contiguous_out && contiguous_in->out_stride != 0;
  return is_transpose ? copy_algorithm::transpose_tiles : copy_algorithm::sum_elements;
}

// Sets the sizes of `tensor` to those of the dimensions, and its strides to their input or output strides.
void store_sizes_and_strides(const dimension_vector& dimensions, view& tensor,
                             ptrdiff_t loop_dimension::* stride_member) {
  tensor.rank = dimensions.size();
  std::fill_n(tensor.size, max_rank + 1, 0);
  std::fill_n(tensor.stride, max_rank + 1, 0);
  for (size_t k = 0; k < dimensions.size(); ++k) {
    tensor.size[k] = dimensions[k].size;
    tensor.stride[k] = dimensions[k].*stride_member;
  }
}

// Sets the fields of a copy filter that depend on the tensors and their index strings. The fields `name`, `beta` and
// `parameters` must have been set before. Logs an error and returns false if index strings and tensors don't match. An
// index string names each dimension with a character, as in einsum: a copy from "ij" to "ji" transposes a matrix, and
// one from "ij" to "i" computes the sum of each row.
//
// The filter visits the elements with two loop nests. The outer one (`loop_dimensions`) has a loop for each index of
// the output, and the inner one (`summed_dimensions`) adds up the terms of a sum.
bool initialize_filter(copysum_filter& filter, const char* input_name, const char* output_name, operand& input,
                       operand& output) {
  if (!check_index_strings(filter.name, input_name, output_name, input, output)) return false;
  match_dimensions(input, output);
  dimension_vector loop_dimensions, summed_dimensions;
  if (!build_loop_dimensions(input, output, loop_dimensions) ||
      !collect_summed_dimensions(input, loop_dimensions, summed_dimensions))
    return false;

  const bool is_copy = summed_dimensions.empty();  // whether each index of the input is also an index of the output
  const VELTDataType in_type = input.tensor.data_type;
  const VELTDataType out_type = output.tensor.data_type;
  if (!is_conversion_supported(in_type, out_type, is_copy))
    return log_error("VELT Tensor Contraction: Unsupported data type conversion %sfrom %s to %s",
                     is_copy ? "(in copy) " : "(in summation) ", element_name(in_type).data(),
                     element_name(out_type).data());

  // If an index is repeated in the output, there are fewer loops than dimensions, and only a diagonal is written. This
  // must be found out before `move_summed_dimensions` removes loops.
  const bool writes_only_diagonal = loop_dimensions.size() != output.tensor.rank;
  filter.zero_output = filter.beta == 0 && writes_only_diagonal;
  // Also a copy can have sums, in dimensions that have size 1 in the output. If sums are computed in fp32 and then
  // rounded, or if they have no terms, the loops over these dimensions become inner loops.
  move_summed_dimensions(input, sums_in_fp32(out_type, filter.parameters), loop_dimensions, summed_dimensions);
  const bool has_inner_loops = !summed_dimensions.empty();
  filter.apply_fn_type = has_inner_loops ? copy_algorithm::sum_elements : choose_algorithm(loop_dimensions);

  filter.output_tensor = output.tensor;
  filter.output_loop = output.tensor;
  filter.input_loop = input.tensor;
  store_sizes_and_strides(loop_dimensions, filter.input_loop, &loop_dimension::in_stride);
  store_sizes_and_strides(loop_dimensions, filter.output_loop, &loop_dimension::out_stride);
  store_sizes_and_strides(summed_dimensions, filter.sum_dimensions, &loop_dimension::in_stride);
  return true;
}

// --- Execution -----------------------------------------------------------------------------------------------

// The loops of a call. `copy_axes` visit the output elements, and `sum_nest` the input elements that are added up to
// each of them.
struct copysum_loops {
  dimension_list<copy_axis> copy_axes;
  loop_nest<1> sum_nest;
};

// Returns the loops that copy a batch of tensors. The filter has the loops for one tensor: `output_loop` and
// `input_loop` have the same sizes, and the strides of the output and the input. `sum_dimensions` are the loops over
// the terms of a sum. The batch is a further loop, and its strides are the distances between tensors.
//
// The terms of a sum are added in the order of the loops, of which the first one is the innermost. So this order
// affects how sums are rounded.
copysum_loops make_copysum_loops(const copysum_filter& filter, size_t batch_size, size_t in_stride,
                                 size_t out_stride) {
  copysum_loops loops;
  for (size_t k = 0; k < filter.output_loop.rank; ++k)
    loops.copy_axes.push_back({.size = filter.output_loop.size[k],
                               .out_stride = filter.output_loop.stride[k],
                               .in_stride = filter.input_loop.stride[k]});
  if (batch_size > 1)
    loops.copy_axes.push_back({.size = batch_size,
                               .out_stride = static_cast<ptrdiff_t>(out_stride),
                               .in_stride = static_cast<ptrdiff_t>(in_stride)});
  for (size_t k = 0; k < filter.sum_dimensions.rank; ++k)
    loops.sum_nest.add_dimension(filter.sum_dimensions.size[k], {filter.sum_dimensions.stride[k]});
  return loops;
}

// Whether the input elements along an axis are added to the same output element.
bool is_accumulated_axis(const copy_axis& axis) { return axis.out_stride == 0 && axis.size > 1; }

// Whether sums along accumulated axes must be completed before they are written, because they have to be in fp32, or
// are so long that a plain fp32 sum would lose precision.
bool needs_complete_sums(const copysum_filter& filter, const dimension_list<copy_axis>& copy_axes) {
  size_t terms_per_output = 1;
  for (const copy_axis& axis : copy_axes)
    if (is_accumulated_axis(axis)) terms_per_output *= axis.size;
  const VELTDataType out_type = filter.output_loop.data_type;
  if (out_type == VELTDataTypeFloat32) return terms_per_output > max_fp32_terms;
  return terms_per_output > 1 && sums_in_fp32(out_type, filter.parameters);
}

void move_accumulated_axes_to_sum_nest(copysum_loops& loops) {
  for (const copy_axis& axis : loops.copy_axes)
    if (is_accumulated_axis(axis)) loops.sum_nest.add_dimension(axis.size, {axis.in_stride});
  const auto moved_axes = std::ranges::remove_if(loops.copy_axes, is_accumulated_axis);
  loops.copy_axes.erase(moved_axes.begin(), moved_axes.end());
}

// Returns the loops over the output elements, in the form that `run_summed_copy` requires.
loop_nest<2> make_output_nest(const dimension_list<copy_axis>& copy_axes) {
  loop_nest<2> nest;
  for (const copy_axis& axis : copy_axes) nest.add_dimension(axis.size, {axis.out_stride, axis.in_stride});
  remove_unit_dimensions(nest);
  merge_dimensions(nest);
  return nest;
}

copy_options make_copy_options(const copysum_filter& filter, copy_algorithm algorithm, bool accumulate) {
  // Quantized integers are converted without their scale and bias if the output is fp16 or bf16.
  const bool is_dequantized = !is_fp16_or_bf16(filter.output_loop.data_type);
  const quantization in_quantization = {.scale = filter.input_loop.data_scale, .bias = filter.input_loop.data_bias};
  return {.source_quantization = is_dequantized ? in_quantization : quantization{},
          .factor = filter.alpha,
          .accumulate = accumulate,
          .round_product = algorithm == copy_algorithm::transpose_tiles};
}

void zero_batch_output(view tensor, size_t batch_size, size_t batch_stride, void* data) {
  if (batch_size > 1 && batch_stride != 0) tensor = add_batch_dimension(tensor, batch_size, batch_stride);
  canonical_zero_fill(tensor, data);
}

}  // namespace

// Creates the filter in the caller's memory (`options.storage`), or allocates it. Copies the index strings to the
// filter, because the filter for the gradient is created from them. `initialize_filter` then derives the loops of the
// copy from the index strings and the tensors.
copysum_filter* create_copysum_filter(const char* name, const copysum_operand& input, const copysum_operand& output,
                                      const copysum_options& options) {
  if (!input.descriptor) return report_failure_with_errno<nullptr>("VELT Tensor Contraction: Input must not be NULL");
  if (!output.descriptor) return report_failure_with_errno<nullptr>("VELT Tensor Contraction: Output must not be NULL");
  const filter_parameters* const parameters = options.parameters;
  void* const filter_memory = options.storage ? options.storage : filter_alloc(parameters, sizeof(copysum_filter));
  if (!filter_memory) return nullptr;
  auto* const filter = new (filter_memory) copysum_filter{};
  filter->type = filter_type::copysum;
  filter->alpha = options.alpha;
  filter->beta = options.beta;
  if (parameters) filter->parameters = *parameters;
  std::strncpy(filter->name, name, sizeof filter->name - 1);
  std::strncpy(filter->input_indices, input.indices, sizeof filter->input_indices - 1);
  std::strncpy(filter->output_indices, output.indices, sizeof filter->output_indices - 1);

  operand in_operand = {.index_string = input.indices};
  operand out_operand = {.index_string = output.indices};
  const bool is_valid = ndarray_to_canonical(*input.descriptor, in_operand.tensor) == 0 &&
                        ndarray_to_canonical(*output.descriptor, out_operand.tensor) == 0 &&
                        initialize_filter(*filter, input.name, output.name, in_operand, out_operand);
  if (is_valid) return filter;
  if (!options.storage) filter_free(parameters, filter_memory);
  return nullptr;
}

// Executes the copy in three steps: decides which sums must be complete before they are written, sets the output to 0
// if elements are added to it, and then runs the loops with the fastest algorithm that supports them. An axis is
// accumulated if its output stride is 0, so that all its input elements are added to the same output element.
int apply_copysum_filter(const copysum_filter& filter, size_t batch_size, const void* in, size_t in_stride, void* out,
                         size_t out_stride) {
  if (batch_size == 0 || element_count(filter.output_tensor) == 0) return 0;
  if (!in || !out) return report_failure_with_errno("VELT Copy Filter: in and out must not be NULL.\n");

  // The input elements along an accumulated axis are added to the same output element. If rounding after each addition
  // would be too inaccurate, `run_summed_copy` completes the sums before it writes them.
  copysum_loops loops = make_copysum_loops(filter, batch_size, in_stride, out_stride);
  copy_algorithm algorithm = filter.apply_fn_type;
  if (needs_complete_sums(filter, loops.copy_axes)) {
    move_accumulated_axes_to_sum_nest(loops);
    algorithm = copy_algorithm::sum_elements;
  }
  // The remaining accumulated axes add to the output, which therefore must be 0 at first, unless the caller wants to
  // accumulate, too.
  const bool keeps_old_output = filter.beta == 1;  // `beta` is 0 or 1
  const bool adds_to_output = std::ranges::any_of(loops.copy_axes, is_accumulated_axis);
  const bool must_start_from_zero = adds_to_output && !keeps_old_output;
  // `zero_output` is set if the filter only writes a diagonal of the output, so that all other elements become 0.
  if (filter.zero_output || must_start_from_zero)
    zero_batch_output(filter.output_tensor, batch_size, out_stride, out);

  const VELTDataType in_type = filter.input_loop.data_type;
  const VELTDataType out_type = filter.output_loop.data_type;
  const copy_options options = make_copy_options(filter, algorithm, keeps_old_output || adds_to_output);
  const size_t threads = get_global_config().default_thread_count == 1 ? 1 : filter.parameters.thread_count;
  if (algorithm == copy_algorithm::sum_elements)
    run_summed_copy(make_output_nest(loops.copy_axes), loops.sum_nest, threads, out, out_type, in, in_type, options,
                    accumulates_in_16_bits(filter.parameters));
  else
    run_copy(plan_copy({loops.copy_axes.begin(), loops.copy_axes.end()}), threads, out, in,
             element_conversion(in_type, out_type, options));
  return 0;
}

int apply_copysum_backward(const copysum_filter& filter, size_t batch_size, const VELTNDArrayDescriptor* in_delta,
                           size_t in_delta_stride, const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride) {
  alignas(copysum_filter) std::byte filter_storage[sizeof(copysum_filter)];
  const float beta = is_accumulated_gradient(in_delta) ? 1.0f : 0.0f;
  const copysum_filter* const gradient_filter = create_copysum_filter(
      "internal bwd copysum", {.name = "a", .indices = filter.output_indices, .descriptor = out_delta},
      {.name = "c", .indices = filter.input_indices, .descriptor = in_delta},
      {.alpha = filter.alpha, .beta = beta, .parameters = &filter.parameters, .storage = filter_storage});
  if (!gradient_filter) return 1;
  return apply_copysum_filter(*gradient_filter, batch_size, out_delta->data, out_delta_stride, in_delta->data,
                              in_delta_stride);
}

void destroy_copysum_filter(copysum_filter* filter) { free_filter<copysum_filter>(filter); }

}  // namespace velt
