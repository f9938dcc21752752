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
#include <string_view>

namespace velt {
namespace {

// Conversions that copies and sums support. Rows are input types, and columns are output types in the same order. S:
// supported for copies and sums; C: only for copies.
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
  const size_t in_index = whole_byte_types::index_of(input), out_index = whole_byte_types::index_of(output);
  if (in_index == whole_byte_types::size || out_index == whole_byte_types::size) return false;
  return conversion_support[in_index][out_index] == 'S' || (is_copy && conversion_support[in_index][out_index] == 'C');
}

// --- Index strings -------------------------------------------------------------------------------------------

using operand = einsum_operand;

bool check_wildcard_pair(const char* name, const operand& input, const operand& output) {
  bool has_leading[] = {input.has_leading_wildcard(), output.has_leading_wildcard()},
       has_trailing[] = {input.has_trailing_wildcard(), output.has_trailing_wildcard()};
  // In the index string "*", the wildcard is both the first and the last index. It counts as the first one if the other
  // tensor's index string begins with a wildcard, and as the last one otherwise.
  if (input.index_string == "*") has_leading[0] = has_leading[1], has_trailing[0] = !has_leading[0];
  if (output.index_string == "*") has_leading[1] = has_leading[0], has_trailing[1] = !has_leading[1];
  if ((has_leading[0] || has_trailing[0]) != (has_leading[1] || has_trailing[1]))
    return log_error(
        "VELT Tensor Contraction: Wildcard index '*' must appear on both sides of operation or neither: \"%s\"", name);
  if ((has_leading[0] && has_trailing[0]) || (has_leading[1] && has_trailing[1]))
    return log_error("VELT Tensor Contraction: Wildcard index '*' must appear at most once per index set: \"%s\"",
                     name);
  if ((has_leading[0] || has_leading[1]) && (has_trailing[0] || has_trailing[1]))
    return log_error(
        "VELT Tensor Contraction: Wildcard index '*' must appear consistently only at start or end of index sets: "
        "\"%s\"",
        name);
  return true;
}

// --- Dimensions ----------------------------------------------------------------------------------------------

struct loop_dimension {
  unsigned char symbol;
  size_t size;
  ptrdiff_t out_stride, in_stride;
  bool is_summed = false;                          // this axis has size 1 in the output, which gets the sum
};
using dimension_vector = dimension_list<loop_dimension>;

// Returns the stride that a tensor dimension adds to a loop if its index is repeated, as in the index string "ii". With
// the sum of the strides, the loop moves along the diagonal. Returns 0 (broadcast) if the dimension has size 1, but the
// loop is longer.
ptrdiff_t diagonal_stride(const view& tensor, size_t axis, size_t loop_size) {
  return tensor.size[axis] == loop_size ? tensor.stride[axis] : 0;
}

// Builds a loop nest with one loop for each different character in the index string of the output. Logs an error and
// returns false if the sizes of input and output don't match.
bool build_loop_dimensions(const operand& input, const operand& output, dimension_vector& loop_dimensions) {
  for (size_t k = 0; k < output.tensor.rank; ++k) {
    const unsigned char symbol = output.axis_symbols[k];
    const size_t size = output.tensor.size[k], first_axis = output.find_axis(symbol);
    if (first_axis < k) {
      if (size != output.tensor.size[first_axis])
        return log_error(
            "VELT Tensor Contraction: index '%c' appears multiple times on right-hand side, but with different sizes",
            symbol);
      const auto existing = std::ranges::find(loop_dimensions, symbol, &loop_dimension::symbol);
      existing->out_stride += diagonal_stride(output.tensor, k, existing->size);
      continue;
    }
    loop_dimension new_dimension{symbol, size, output.tensor.stride[k], 0};
    if (const size_t in_axis = input.find_axis(symbol); in_axis < input.tensor.rank) {
      const size_t in_size = input.tensor.size[in_axis];
      if (in_size == size) new_dimension.in_stride = input.tensor.stride[in_axis];
      else if (size == 1) new_dimension = {symbol, in_size, 0, input.tensor.stride[in_axis], true};
      else if (in_size != 1)
        return log_error(
            "VELT Tensor Contraction: '%c', index %zu of input has size %zu and index %d of output has size %zu, "
            "but sizes are required to match",
            symbol, in_axis, in_size, static_cast<int>(k), size);
    }
    loop_dimensions.push_back(new_dimension);
  }
  return true;
}

// Finds the dimensions to sum over, which are those whose index is only in the index string of the input. Also adds the
// strides of indices that are repeated in this string. Logs an error and returns false if the dimensions of a repeated
// index have different sizes.
bool collect_summed_dimensions(const operand& input, dimension_vector& loop_dimensions,
                               dimension_vector& summed_dimensions) {
  for (size_t in_axis = 0; in_axis < input.tensor.rank; ++in_axis) {
    const unsigned char symbol = input.axis_symbols[in_axis];
    const size_t size = input.tensor.size[in_axis], first_axis = input.find_axis(symbol);
    auto existing = std::ranges::find(loop_dimensions, symbol, &loop_dimension::symbol);
    const bool is_in_loop = existing != loop_dimensions.end();
    if (first_axis == in_axis) {
      if (!is_in_loop) summed_dimensions.push_back({symbol, size, 0, input.tensor.stride[in_axis]});
      continue;
    }
    if (size != input.tensor.size[first_axis])
      return log_error(
          "VELT Tensor Contraction: index '%c' appears multiple times on left-hand side, but with different sizes",
          symbol);
    if (!is_in_loop) existing = std::ranges::find(summed_dimensions, symbol, &loop_dimension::symbol);
    existing->in_stride += diagonal_stride(input.tensor, in_axis, existing->size);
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

copy_algorithm choose_algorithm(const dimension_vector& loop_dimensions) {
  const auto find_contiguous = [&](ptrdiff_t loop_dimension::*stride_member) {
    return std::ranges::find_if(loop_dimensions,
                                [&](const loop_dimension& d) { return d.size > 1 && d.*stride_member == 1; });
  };
  if (std::ranges::any_of(loop_dimensions,
                          [](const loop_dimension& d) { return d.size > 1 && d.out_stride == 1 && d.in_stride == 1; }))
    return copy_algorithm::convert_runs;
  const auto contiguous_in = find_contiguous(&loop_dimension::in_stride),
             contiguous_out = find_contiguous(&loop_dimension::out_stride);
  return contiguous_in != loop_dimensions.end() && contiguous_out != loop_dimensions.end() &&
                 contiguous_in->out_stride != 0
             ? copy_algorithm::transpose_tiles
             : copy_algorithm::sum_elements;
}

void store_sizes_and_strides(const dimension_vector& dimensions, view& tensor,
                             ptrdiff_t loop_dimension::* stride_member) {
  tensor.rank = dimensions.size();
  std::fill_n(tensor.size, max_rank + 1, 0);
  std::fill_n(tensor.stride, max_rank + 1, 0);
  size_t k = 0;
  for (const loop_dimension& dimension : dimensions) {
    tensor.size[k] = dimension.size;
    tensor.stride[k++] = dimension.*stride_member;
  }
}

// Sets the fields of a copy filter that depend on the tensors and their index strings. Logs an error and returns false
// if index strings and tensors don't match.
bool initialize_filter(copysum_filter& filter, const char* input_name, const char* output_name, operand& input,
                       operand& output) {
  const char* const name = filter.name;
  if (!check_wildcard_position(input_name, input.index_string) ||
      !check_wildcard_position(output_name, output.index_string) || !check_wildcard_pair(name, input, output) ||
      !check_index_count(
          name, input,
          "VELT Tensor Contraction: number of indices from operation (%zu) does not match dimension of input A "
          "descriptor (%zu) \"%s\"") ||
      !check_index_count(
          name, output,
          "VELT Tensor Contraction: number of indices from operation (%zu) does not match dimension of output "
          "descriptor (%zu) \"%s\""))
    return false;
  for (operand* side : {&input, &output})
    if (side->index_string.empty()) side->tensor.rank = 0;  // an empty index string means a scalar
  const size_t max_wildcards = std::max(input.max_wildcard_axes(), output.max_wildcard_axes());
  assign_axis_symbols(input, max_wildcards);
  assign_axis_symbols(output, max_wildcards);

  dimension_vector loop_dimensions, summed_dimensions;
  if (!build_loop_dimensions(input, output, loop_dimensions) ||
      !collect_summed_dimensions(input, loop_dimensions, summed_dimensions))
    return false;
  const bool is_copy = summed_dimensions.size() == 0;
  const VELTDataType in_type = input.tensor.data_type, out_type = output.tensor.data_type;
  if (!is_conversion_supported(in_type, out_type, is_copy))
    return log_error("VELT Tensor Contraction: Unsupported data type conversion %sfrom %s to %s",
                     is_copy ? "(in copy) " : "(in summation) ", element_name(in_type).data(),
                     element_name(out_type).data());
  filter.zero_output = filter.beta == 0 && loop_dimensions.size() != output.tensor.rank;
  move_summed_dimensions(input, sums_in_fp32(out_type, filter.parameters), loop_dimensions, summed_dimensions);
  filter.apply_fn_type =
      summed_dimensions.size() == 0 ? choose_algorithm(loop_dimensions) : copy_algorithm::sum_elements;
  filter.output_tensor = filter.output_loop = output.tensor;
  filter.input_loop = input.tensor;
  store_sizes_and_strides(loop_dimensions, filter.input_loop, &loop_dimension::in_stride);
  store_sizes_and_strides(loop_dimensions, filter.output_loop, &loop_dimension::out_stride);
  store_sizes_and_strides(summed_dimensions, filter.sum_dimensions, &loop_dimension::in_stride);
  return true;
}

void zero_batch_output(view tensor, size_t batch_size, size_t batch_stride, void* data) {
  if (batch_size > 1 && batch_stride != 0) tensor = add_batch_dimension(tensor, batch_size, batch_stride);
  canonical_zero_fill(tensor, data);
}

}  // namespace

copysum_filter* create_copysum_filter(const char* name, const char* input_name, const char* input_indices,
                                      const char* output_name, const char* output_indices,
                                      const VELTNDArrayDescriptor* input, float alpha, float beta,
                                      const VELTNDArrayDescriptor* output, const filter_parameters* parameters,
                                      void* storage) {
  if (!input) return report_failure_with_errno<nullptr>("VELT Tensor Contraction: Input must not be NULL");
  if (!output) return report_failure_with_errno<nullptr>("VELT Tensor Contraction: Output must not be NULL");
  void* const filter_memory = storage ? storage : filter_alloc(parameters, sizeof(copysum_filter));
  if (!filter_memory) return nullptr;
  auto* const filter = new (filter_memory) copysum_filter{};
  filter->type = filter_type::copysum;
  filter->alpha = alpha;
  filter->beta = beta;
  if (parameters) filter->parameters = *parameters;
  std::strncpy(filter->name, name, sizeof filter->name - 1);
  std::strncpy(filter->input_indices, input_indices, sizeof filter->input_indices - 1);
  std::strncpy(filter->output_indices, output_indices, sizeof filter->output_indices - 1);

  operand in_operand{input_indices, {}}, out_operand{output_indices, {}};
  if (ndarray_to_canonical(*input, in_operand.tensor) == 0 && ndarray_to_canonical(*output, out_operand.tensor) == 0 &&
      initialize_filter(*filter, input_name, output_name, in_operand, out_operand))
    return filter;
  if (!storage) filter_free(parameters, filter_memory);
  return nullptr;
}

int apply_copysum_filter(const copysum_filter& filter, size_t batch_size, const void* in, size_t in_stride, void* out,
                         size_t out_stride) {
  if (batch_size == 0 || element_count(filter.output_tensor) == 0) return 0;
  if (!in || !out) return report_failure_with_errno("VELT Copy Filter: in and out must not be NULL.\n");

  dimension_list<copy_axis> loop_axes;
  for (size_t k = 0; k < filter.output_loop.rank; ++k)
    loop_axes.push_back({filter.output_loop.size[k], filter.output_loop.stride[k], filter.input_loop.stride[k]});
  loop_nest<1> sum_nest;
  for (size_t k = 0; k < filter.sum_dimensions.rank; ++k)
    sum_nest.add_dimension(filter.sum_dimensions.size[k], {filter.sum_dimensions.stride[k]});
  copy_algorithm algorithm = filter.apply_fn_type;
  const VELTDataType in_type = filter.input_loop.data_type, out_type = filter.output_loop.data_type;
  if (batch_size > 1)
    loop_axes.push_back({batch_size, static_cast<ptrdiff_t>(out_stride), static_cast<ptrdiff_t>(in_stride)});

  // If an axis has an output stride of 0, input elements along this axis are added to the same output element. This
  // element is set to 0 first, unless the caller wants to accumulate. Such axes move to `sum_nest` if their sum has to
  // be in fp32, or is so long that a plain fp32 sum would lose precision.
  const auto is_accumulated = [](const copy_axis& axis) { return axis.out_stride == 0 && axis.size > 1; };
  size_t terms_per_output = 1;
  for (const copy_axis& axis : loop_axes) terms_per_output *= is_accumulated(axis) ? axis.size : 1;
  if (terms_per_output > (out_type == VELTDataTypeFloat32 ? max_fp32_terms : 1) &&
      (out_type == VELTDataTypeFloat32 || sums_in_fp32(out_type, filter.parameters))) {
    for (const copy_axis& axis : loop_axes)
      if (is_accumulated(axis)) sum_nest.add_dimension(axis.size, {axis.in_stride});
    loop_axes.erase(std::ranges::remove_if(loop_axes, is_accumulated).begin(), loop_axes.end());
    algorithm = copy_algorithm::sum_elements;
  }
  const bool has_accumulated_axes = std::ranges::any_of(loop_axes, is_accumulated);
  // Quantized integers are converted without their scale and bias if the output is fp16 or bf16.
  const bool is_dequantized = out_type == VELTDataTypeFloat32 || !is_floating(out_type);
  const copy_options options{
      is_dequantized ? quantization{filter.input_loop.data_scale, filter.input_loop.data_bias} : quantization{},
      filter.alpha, filter.beta == 1 || has_accumulated_axes, algorithm == copy_algorithm::transpose_tiles};
  if (filter.zero_output || (has_accumulated_axes && filter.beta != 1))
    zero_batch_output(filter.output_tensor, batch_size, out_stride, out);

  const size_t threads = get_global_config().default_thread_count == 1 ? 1 : filter.parameters.thread_count;
  if (algorithm != copy_algorithm::sum_elements) {
    run_copy(plan_copy({loop_axes.begin(), loop_axes.end()}), threads, out, in,
             element_conversion(in_type, out_type, options));
    return 0;
  }
  loop_nest<2> output_nest;
  for (const copy_axis& axis : loop_axes) output_nest.add_dimension(axis.size, {axis.out_stride, axis.in_stride});
  remove_unit_dimensions(output_nest);
  merge_dimensions(output_nest);
  run_summed_copy(output_nest, sum_nest, threads, out, out_type, in, in_type, options,
                  accumulates_in_16_bits(filter.parameters));
  return 0;
}

int apply_copysum_backward(const copysum_filter& filter, size_t batch_size, const VELTNDArrayDescriptor* in_delta,
                           size_t in_delta_stride, const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride) {
  alignas(copysum_filter) std::byte filter_storage[sizeof(copysum_filter)];
  const float beta = is_accumulated_gradient(in_delta) ? 1.0f : 0.0f;
  const copysum_filter* const gradient_filter =
      create_copysum_filter("internal bwd copysum", "a", filter.output_indices, "c", filter.input_indices, out_delta,
                            filter.alpha, beta, in_delta, &filter.parameters, filter_storage);
  if (!gradient_filter) return 1;
  return apply_copysum_filter(*gradient_filter, batch_size, out_delta->data, out_delta_stride, in_delta->data,
                              in_delta_stride);
}

void destroy_copysum_filter(copysum_filter* filter) { free_filter<copysum_filter>(filter); }

}  // namespace velt
