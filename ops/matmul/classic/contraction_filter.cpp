#include "ops/matmul/classic/contraction_filter.h"

#include "foundation/layout.h"
#include "foundation/message.h"
#include "ops/data_movement/classic/copy_filter.h"

#include <cstring>
#include <new>
#include <string>

namespace velt {
namespace {

// --- Expression parser --------------------------------------------------------------------------------

struct operand_text { std::string name, indices; };
struct parsed_expression {
  operand_text a, b, output;
  bool has_one_input = false;
};

// Parses an operand such as "a_ik" up to one of the delimiters, and removes it from `text` together with the delimiter.
// Without delimiters, the operand ends with the text.
bool parse_operand(std::string_view& text, operand_text& operand, std::string_view delimiters = {}) {
  const size_t underscore = text.find('_');
  if (underscore == text.npos) return false;
  operand.name = text.substr(0, underscore);
  text.remove_prefix(underscore + 1);
  const size_t end = delimiters.empty() ? text.size() : text.find_first_of(delimiters);
  if (end == text.npos) return false;
  operand.indices = text.substr(0, end);
  text.remove_prefix(std::min(end + 1, text.size()));
  return true;
}

void skip_any_of(std::string_view& text, const char* characters) {
  text.remove_prefix(std::min(text.find_first_not_of(characters), text.size()));
}

bool parse_operands(std::string_view text, parsed_expression& parsed) {
  const bool fits_in_name = text.size() < sizeof(tensor_contraction_filter::name);
  if (!fits_in_name || !parse_operand(text, parsed.a, " ,-")) return false;
  parsed.has_one_input = text.starts_with('-');
  if (!parsed.has_one_input) {
    skip_any_of(text, " ");
    if (!parse_operand(text, parsed.b, " -")) return false;
  }
  skip_any_of(text, "->");
  return parse_operand(text, parsed.output);
}

// Returns false after logging an error if the expression is invalid.
bool parse_expression(const char* operation, parsed_expression& parsed) {
  return parse_operands(operation, parsed) ||
         log_error("VELT Tensor Contraction: invalid op string \"%s\"", operation);
}

// --- Matching indices with dimensions -------------------------------------------------------------------

struct contraction_operands { einsum_operand a, b, output; };

bool check_no_repeated_indices(const operand_text& operand) {
  for (size_t i = 0; i < operand.indices.size(); ++i)
    if (operand.indices.find(operand.indices[i], i + 1) != std::string::npos)
      return log_error("VELT Tensor Contraction: repeated indices \"%s_%s\"", operand.name.c_str(),
                      operand.indices.c_str());
  return true;
}

// Whether the wildcard * of an expression such as "a_*ik, b_*kj -> c_*ij" is used correctly: it must occur in the
// output and in an input or nowhere, and always be at the same end of the indices. `index_string` is the text of an
// operand's indices, such as "*ik".
bool check_wildcards(const char* operation, const contraction_operands& operands) {
  const auto& [a, b, output] = operands;
  if (output.has_wildcard() != (a.has_wildcard() || b.has_wildcard()))
    return log_error(
        "VELT Tensor Contraction: Wildcard index '*' must appear on both sides of operation or neither: \"%s\"",
        operation);
  // Each operand needs another index besides the wildcard, although the message doesn't say so.
  if (a.index_string == "*" || b.index_string == "*" || output.index_string == "*")
    return log_error("VELT Tensor Contraction: Wildcard index '*' must appear at most once per index set: \"%s\"",
                     operation);
  const bool has_leading_wildcard =
      a.has_leading_wildcard() || b.has_leading_wildcard() || output.has_leading_wildcard();
  const bool has_trailing_wildcard =
      a.has_trailing_wildcard() || b.has_trailing_wildcard() || output.has_trailing_wildcard();
  if (has_leading_wildcard && has_trailing_wildcard)
    return log_error(
        "VELT Tensor Contraction: Wildcard index '*' must appear consistently only at start or end of index sets: "
        "\"%s\"",
        operation);
  return true;
}

// Whether the expression has an index for each dimension of each operand. A scalar output needs none. Logs the first
// error.
bool check_index_counts(const char* operation, const contraction_operands& operands) {
  constexpr bool may_be_scalar = false;                  // inputs need an index for each dimension
  return check_index_count(
             operation, operands.a,
             "VELT Tensor Contraction: number of indices from operation (%zu) does not match dimension of input A "
             "descriptor (%zu) \"%s\"",
             may_be_scalar) &&
         check_index_count(
             operation, operands.b,
             "VELT Tensor Contraction: number of indices from operation (%zu) does not match dimension of input B "
             "descriptor (%zu) \"%s\"",
             may_be_scalar) &&
         check_index_count(
             operation, operands.output,
             "VELT Tensor Contraction: number of indices from operation (%zu) does not match dimension of output "
             "descriptor (%zu) \"%s\"");
}

operand_axis make_axis(const einsum_operand& operand, size_t dimension) {
  return {.size = operand.tensor.size[dimension],
          .stride = operand.tensor.stride[dimension],
          .dimension = static_cast<int8_t>(dimension)};
}

// Makes an operand iterate `size` times along an index. If it has another size, it must be 1, and is broadcast.
void broadcast_axis(operand_axis& axis, size_t size) {
  if (axis.size == size) return;
  axis.size = size;
  axis.stride = 0;
}

using operand_axis_member = operand_axis contraction_index::*;

bool log_size_mismatch(const char* tensor_name, const char* other_tensor_name, unsigned char symbol, size_t dimension,
                       size_t size, size_t other_dimension, size_t other_size) {
  return log_error(
      "VELT Tensor Contraction: '%c', index %zu of %s has size %zu and index %zu of %s has size %zu, but sizes are "
      "required to match",
      symbol, dimension, tensor_name, size, other_dimension, other_tensor_name, other_size);
}

// Matches a dimension of an input with the dimension of the output that has the same letter, such as i in "ik, kj ->
// ij". Stores the size and stride of the input in the index of this letter: in `index.a` or `index.b`, which
// `input_member` selects. If only one of the dimensions has size 1, its stride becomes 0: the input is broadcast, or
// the output receives a sum. The size of the index may have grown by this, so the other input is broadcast, too, if it
// has the letter (`dimension` isn't -1).
bool match_input_with_output(const einsum_operand& input, const char* input_name, size_t input_dimension,
                             size_t output_dimension, operand_axis_member input_member, contraction& definition) {
  contraction_index& index = definition.output_indices[output_dimension];
  const operand_axis axis = make_axis(input, input_dimension);
  index.*input_member = axis;
  if (axis.size != 1 && index.size != 1 && axis.size != index.size)
    return log_size_mismatch(input_name, "output", input.axis_symbols[input_dimension], input_dimension, axis.size,
                             output_dimension, index.size);
  if (index.size == 1 && axis.size != 1) {
    index.size = axis.size;
    index.out_stride = 0;
  }
  for (operand_axis* input_axis : {&index.a, &index.b})
    if (input_axis->dimension >= 0) broadcast_axis(*input_axis, index.size);
  return true;
}

// Adds an index that both inputs have and the output lacks, so that it is summed over.
bool add_summed_index(const contraction_operands& operands, size_t a_dimension, size_t b_dimension,
                      contraction& definition) {
  contraction_index index{.a = make_axis(operands.a, a_dimension), .b = make_axis(operands.b, b_dimension)};
  if (index.a.size != 1 && index.b.size != 1 && index.a.size != index.b.size)
    return log_size_mismatch("inputA", "inputB", operands.a.axis_symbols[a_dimension], a_dimension, index.a.size,
                             b_dimension, index.b.size);
  index.size = index.a.size == 1 ? index.b.size : index.a.size;
  broadcast_axis(index.a, index.size);
  broadcast_axis(index.b, index.size);
  definition.summed_indices.push_back(index);
  return true;
}

bool log_unmatched_index(const char* operation, const char* tensor_name, const char* searched_tensors,
                         unsigned char symbol) {
  return log_error("VELT Tensor Contraction: index '%c' of %s does not match any index of %s \"%s\"", symbol,
                   tensor_name, searched_tensors, operation);
}

// Matches each dimension of input a with the dimension of the output that has the same letter. If the output lacks the
// letter, b must have it, and it is summed over. `find_axis` returns the rank of an operand that lacks a letter.
bool match_a_dimensions(const char* operation, const contraction_operands& operands, contraction& definition) {
  const auto& [a, b, output] = operands;
  for (size_t d = 0; d < a.tensor.rank; ++d) {
    const unsigned char symbol = a.axis_symbols[d];
    const size_t output_dimension = output.find_axis(symbol), b_dimension = b.find_axis(symbol);
    if (output_dimension < output.tensor.rank) {
      if (!match_input_with_output(a, "inputA", d, output_dimension, &contraction_index::a, definition)) return false;
    } else if (b_dimension < b.tensor.rank) {
      if (!add_summed_index(operands, d, b_dimension, definition)) return false;
    } else {
      return log_unmatched_index(operation, "input A", "inputB or output", symbol);
    }
  }
  return true;
}

// Matches each dimension of input b with the dimension of the output that has the same letter. Letters that the output
// lacks are summed over, and `match_a_dimensions` has already added an index for them if a has them, too. `find_axis`
// returns the rank of an operand that lacks a letter.
bool match_b_dimensions(const char* operation, const contraction_operands& operands, contraction& definition) {
  const auto& [a, b, output] = operands;
  for (size_t d = 0; d < b.tensor.rank; ++d) {
    const unsigned char symbol = b.axis_symbols[d];
    const size_t output_dimension = output.find_axis(symbol);
    if (output_dimension < output.tensor.rank) {
      if (!match_input_with_output(b, "inputB", d, output_dimension, &contraction_index::b, definition)) return false;
    } else if (a.find_axis(symbol) == a.tensor.rank) {
      return log_unmatched_index(operation, "input B", "inputA or output", symbol);
    }
  }
  return true;
}

// Sets the indices of a contraction. Each dimension of the output has an index, and letters that only the inputs have
// are summed over. For example, "ik, kj -> ij" has the output indices i and j, and the summed index k. Returns false
// after logging an error if sizes differ, or if no other operand has a letter.
bool build_indices(const char* operation, const contraction_operands& operands, contraction& definition) {
  const view& output = operands.output.tensor;
  for (size_t d = 0; d < output.rank; ++d)
    definition.output_indices.push_back({.size = output.size[d], .out_stride = output.stride[d]});
  if (!match_a_dimensions(operation, operands, definition) || !match_b_dimensions(operation, operands, definition))
    return false;
  for (size_t d = 0; d < output.rank; ++d) {
    const contraction_index& index = definition.output_indices[d];
    if (index.a.dimension < 0 && index.b.dimension < 0)
      return log_unmatched_index(operation, "output", "inputA or inputB", operands.output.axis_symbols[d]);
  }
  return true;
}

// Returns false after logging an error if the index string is invalid.
bool set_index_string(einsum_operand& operand, const operand_text& text) {
  if (!check_wildcard_position(text.name.c_str(), text.indices) || !check_no_repeated_indices(text)) return false;
  operand.index_string = text.indices;
  return true;
}

// Sets the indices, types and weights of a layer from its expression, such as "a_*ik, b_*kj -> c_*ij". `index_string`
// is the text of an operand's indices, such as "*ik", where * stands for any number of further dimensions. Returns
// false after logging an error if the expression doesn't match the tensors.
bool init_filter_definition(tensor_contraction_filter& filter, const parsed_expression& parsed,
                            contraction_operands& operands) {
  const char* const operation = filter.name;
  auto& [a, b, output] = operands;
  if (!set_index_string(a, parsed.a) || !set_index_string(b, parsed.b) || !set_index_string(output, parsed.output))
    return false;
  if (!check_wildcards(operation, operands) || !check_index_counts(operation, operands)) return false;
  // A descriptor has at least one dimension. For a scalar output, this dimension has size 1 and no index.
  const bool is_output_scalar = output.index_string.empty();
  if (is_output_scalar) output.tensor.rank = 0;
  // Dimensions with the same symbol are matched. The symbol is a letter, or a number if * stands for the dimension. If
  // * stands for 3 dimensions of a and 2 of b, "*ik" becomes "123ik", and "*kj" becomes "23kj". The largest count is
  // needed so that the numbers next to the letters are the same in all operands.
  const size_t max_wildcard_axis_count =
      std::max({a.wildcard_axis_count(), b.wildcard_axis_count(), output.wildcard_axis_count()});
  for (einsum_operand* operand : {&a, &b, &output}) assign_axis_symbols(*operand, max_wildcard_axis_count);

  contraction& definition = filter.definition;
  if (!build_indices(operation, operands, definition)) return false;
  definition.a_type = a.tensor.data_type;
  definition.b_type = b.tensor.data_type;
  definition.out_type = output.tensor.data_type;
  const bool is_all_fp16 = definition.a_type == VELTDataTypeFloat16 && definition.b_type == VELTDataTypeFloat16 &&
                           definition.out_type == VELTDataTypeFloat16;
  definition.fp16_sums = is_all_fp16 && accumulates_in_16_bits(filter.parameters);
  filter.a_rank = a.tensor.rank;
  filter.b_rank = b.tensor.rank;
  filter.weights = b.tensor.data;
  return supports_contraction_types(definition.a_type, definition.b_type, definition.out_type) ||
         log_error("Data type combination not supported");
}

// --- Batch dimension ------------------------------------------------------------------------------------

// Adds an index that iterates over the batch. Strides are the distances between batch items. Returns false after
// logging an error if there are too many indices.
bool add_batch_index(contraction& definition, size_t size, size_t out_stride, size_t a_stride, size_t b_stride,
                     const char* tensor_name) {
  if (size < 2) return true;
  if (definition.output_indices.size() >= max_rank)
    return log_error("VELT Tensor Contraction: After adding batch dimension, %s tensor has too many indices",
                     tensor_name);
  definition.output_indices.push_back({.size = size,
                                       .out_stride = static_cast<ptrdiff_t>(out_stride),
                                       .a = {.size = size, .stride = static_cast<ptrdiff_t>(a_stride)},
                                       .b = {.size = size, .stride = static_cast<ptrdiff_t>(b_stride)}});
  return true;
}

// --- Gradients ------------------------------------------------------------------------------------------

// An operand of a call. `stride` is the distance between batch items, in elements.
struct input_data { const void* data = nullptr; size_t stride = 0; };

// Computes the gradient of one input of a contraction, which `input_member` selects. The gradient is a contraction,
// too: its operand a is the gradient of the output, and its operand b is the other input. For example, "ik, kj -> ij"
// has the gradients "ij, kj -> ik" and "ij, ik -> kj".
struct input_gradient_contraction {
  const tensor_contraction_filter& forward;
  operand_axis_member input_member;
  const char* gradient_name;                 // "inA_delta" or "inB_delta"

  // Sets the indices and types of the gradient. It has the indices of the input, and is summed over those that the
  // input lacks. Returns false after logging an error if a shape or type isn't valid.
  bool build_contraction(const view& delta, const view& out_delta, float beta, contraction& gradient_definition) const {
    const contraction& forward_contraction = forward.definition;
    const size_t input_rank = is_input_a() ? forward.a_rank : forward.b_rank;
    // The descriptor of a scalar output has one dimension.
    const size_t output_rank = std::max<size_t>(forward_contraction.output_indices.size(), 1);
    if (delta.rank != input_rank || out_delta.rank != output_rank)
      return log_error("VELT Tensor Contraction: %s has another number of dimensions than its tensor",
                       delta.rank != input_rank ? gradient_name : "out_delta");
    for (size_t d = 0; d < forward_contraction.output_indices.size(); ++d)
      if (!add_output_index(delta, out_delta, d, gradient_definition)) return false;
    for (size_t k = 0; k < forward_contraction.summed_indices.size(); ++k) {
      const contraction_index& index = forward_contraction.summed_indices[k];
      if (!check_delta_size(delta, index, k)) return false;
      gradient_definition.output_indices.push_back(
          {.size = index.size, .out_stride = delta_stride(delta, index), .b = other_input_axis(index)});
    }
    gradient_definition.alpha = forward_contraction.alpha;
    gradient_definition.accumulate = beta == 1;
    return set_types(delta, out_delta, gradient_definition);
  }

  // Sets the types of the gradient. Returns false after logging an error if there is no kernel for them.
  bool set_types(const view& delta, const view& out_delta, contraction& gradient_definition) const {
    const contraction& forward_contraction = forward.definition;
    gradient_definition.a_type = out_delta.data_type;
    gradient_definition.b_type = is_input_a() ? forward_contraction.b_type : forward_contraction.a_type;
    gradient_definition.out_type = delta.data_type;
    gradient_definition.fp16_sums = forward_contraction.fp16_sums &&
                                    gradient_definition.a_type == VELTDataTypeFloat16 &&
                                    gradient_definition.out_type == VELTDataTypeFloat16;
    return supports_contraction_types(gradient_definition.a_type, gradient_definition.b_type,
                                      gradient_definition.out_type) ||
           log_error("Data type combination not supported");
  }

  // Computes the gradient of an input for a whole batch, which is a contraction, too: of the output's gradient
  // `out_delta` and the other input. `gradient` describes the result. `beta` replaces that of `gradient`: 1 adds the
  // result to the old values, 0 overwrites them. Returns 0 on success. After logging an error, returns 1 if there are
  // too many dimensions, and -1 for other failures.
  int compute_gradient(size_t batch_size, const contraction_gradient& gradient, const view& out_delta,
                       size_t out_delta_stride, float beta, const input_data& other_input) const {
    if (!gradient.delta->data)
      return report_failure_with_errno("VELT Tensor Contraction: %s->data is NULL", gradient_name);
    view delta;
    if (ndarray_to_canonical(*gradient.delta, delta) != 0)
      return report_failure_with_errno("VELT Tensor Contraction: %s descriptor is illegal", gradient_name);
    contraction gradient_definition;
    if (!build_contraction(delta, out_delta, beta, gradient_definition)) return -1;
    if (!add_batch_index(gradient_definition, batch_size, gradient.delta_stride, out_delta_stride, other_input.stride,
                         "out_delta"))
      return 1;
    const std::optional<matmul_plan> matmul = forward.matmul ? plan_matmul(gradient_definition) : std::nullopt;
    return run_contraction(gradient_definition, matmul, delta.data, out_delta.data, other_input.data,
                           forward.parameters.thread_count);
  }

 private:
  bool is_input_a() const { return input_member == &contraction_index::a; }
  const operand_axis& other_input_axis(const contraction_index& index) const {
    return is_input_a() ? index.b : index.a;
  }

  // Returns the stride of the gradient along an index of the forward contraction.
  ptrdiff_t delta_stride(const view& delta, const contraction_index& index) const {
    const operand_axis& axis = index.*input_member;
    return axis.stride == 0 ? 0 : delta.stride[axis.dimension];
  }

  // Checks that the gradient has the size of its input along an index. `dimension` is only used for the message.
  bool check_delta_size(const view& delta, const contraction_index& index, size_t dimension) const {
    const operand_axis& axis = index.*input_member;
    const size_t expected_size = axis.unbroadcast_size(), actual_size = delta.size[axis.dimension];
    return actual_size == expected_size ||
           log_error("VELT Tensor Contraction: %s shape does not match %s shape in dimension %ld (%zu vs %zu)",
                     gradient_name, is_input_a() ? "inputA" : "inputB", static_cast<long>(dimension), expected_size,
                     actual_size);
  }

  // Adds dimension d of the forward output to the contraction that computes the gradient of an input. Its operand a is
  // the gradient of the output, `out_delta`, and its operand b is the other input. If the input has the index, so does
  // its gradient `delta`. Otherwise, the gradient is a sum over this index. A stride of 0 in the forward output means
  // that it has a sum over the index, and its gradient is broadcast.
  bool add_output_index(const view& delta, const view& out_delta, size_t d, contraction& gradient_definition) const {
    const contraction_index& index = forward.definition.output_indices[d];
    const bool is_output_summed = index.out_stride == 0;
    const size_t expected_size = is_output_summed ? 1 : index.size;
    if (out_delta.size[d] != expected_size)
      return log_error(
          "VELT Tensor Contraction: out_delta shape does not match output shape in dimension %ld (%zu vs %zu)",
          static_cast<long>(d), out_delta.size[d], expected_size);
    contraction_index gradient_index{.size = index.size,
                                     .a = {.size = index.size,
                                           .stride = is_output_summed ? 0 : out_delta.stride[d],
                                           .dimension = static_cast<int8_t>(d)},
                                     .b = other_input_axis(index)};
    const bool has_input_index = (index.*input_member).dimension >= 0;
    if (!has_input_index) {
      gradient_definition.summed_indices.push_back(gradient_index);
      return true;
    }
    if (!check_delta_size(delta, index, d)) return false;
    gradient_index.out_stride = delta_stride(delta, index);
    gradient_definition.output_indices.push_back(gradient_index);
    return true;
  }
};

// --- Creation -------------------------------------------------------------------------------------------

// Converts the descriptors of all operands. Returns false after logging an error if one of them is invalid.
bool load_descriptors(const char* operation, const VELTNDArrayDescriptor* a, const VELTNDArrayDescriptor* b,
                      const VELTNDArrayDescriptor* output, contraction_operands& operands) {
  const auto load_descriptor = [](const VELTNDArrayDescriptor* descriptor, view& tensor) {
    return descriptor && ndarray_to_canonical(*descriptor, tensor) == 0;
  };
  if (!load_descriptor(a, operands.a.tensor))
    return log_error("VELT Tensor Contraction: inputA descriptor is illegal \"%s\"", operation);
  if (!load_descriptor(b, operands.b.tensor))
    return log_error("VELT Tensor Contraction: inputB descriptor is illegal \"%s\"", operation);
  if (!load_descriptor(output, operands.output.tensor))
    return log_error("VELT Tensor Contraction: ouput descriptor is illegal \"%s\"", operation);
  return true;
}

// Whether both operands have the same description if they are the same tensor. Logs an error if they don't.
bool check_equal_operands(const tensor_contraction_filter& filter, const contraction_operands& operands) {
  if (!filter.has_equal_operands || views_equal(operands.a.tensor, operands.b.tensor)) return true;
  return log_error("VELT Tensor Contraction: one tensor has two descriptions \"%s\"", filter.name);
}

// Creates a layer without a definition, in memory of the caller or, if `memory` is null, in new memory. Returns null
// after logging an error if memory is exhausted.
tensor_contraction_filter* allocate_filter(const char* operation, void* memory, const filter_parameters* parameters) {
  void* const storage = memory ? memory : filter_alloc(parameters, sizeof(tensor_contraction_filter));
  if (!storage)
    return report_failure_with_errno<nullptr>("VELT Tensor Contraction: Failed to allocate memory for filter");
  auto* const filter = new (storage) tensor_contraction_filter{};
  filter->type = filter_type::contraction;
  std::strncpy(filter->name, operation, sizeof filter->name - 1);
  filter->is_caller_allocated = memory != nullptr;
  if (parameters) filter->parameters = *parameters;
  return filter;
}

}  // namespace

// Creates a layer for an index expression, such as "a_ik, w_kj -> c_ij". An operand with the name "w" is a weight, and
// operands with the same name are the same tensor. An expression with a single input results in a layer that copies it
// ("copysum"). `beta` is 1 if results are added to the old values of the output, otherwise 0. Returns null after
// logging an error.
filter_record* tensor_contraction_create(const char* operation, const VELTNDArrayDescriptor* a,
                                         const VELTNDArrayDescriptor* b, const VELTNDArrayDescriptor* output,
                                         void* memory, const filter_parameters* parameters, float alpha, float beta) {
  if (beta != 0 && beta != 1)
    return report_failure_with_errno<nullptr>("VELT Tensor Contraction: beta must be 0.0 or 1.0 (beta=%.2f)",
                                              static_cast<double>(beta));
  parsed_expression parsed;
  if (!parse_expression(operation, parsed)) return nullptr;
  if (parsed.has_one_input)
    return create_copysum_filter(
        operation, {.name = parsed.a.name.c_str(), .indices = parsed.a.indices.c_str(), .descriptor = a},
        {.name = parsed.output.name.c_str(), .indices = parsed.output.indices.c_str(), .descriptor = output},
        {.alpha = alpha, .beta = beta, .parameters = parameters});
  if (parsed.a.name == "w" && parsed.b.name == "w")
    return report_failure_with_errno<nullptr>(
        "VELT Tensor Contraction: both inputA and inputB cannot be weights \"%s\"", operation);
  if (parsed.a.name == "w") {                            // weights are always operand b
    std::swap(parsed.a, parsed.b);
    std::swap(a, b);
  }

  tensor_contraction_filter* const filter = allocate_filter(operation, memory, parameters);
  if (!filter) return nullptr;
  filter->definition.alpha = alpha;
  filter->definition.accumulate = beta == 1;
  filter->b_is_weight = parsed.b.name == "w";
  filter->has_equal_operands = parsed.a.name == parsed.b.name;

  contraction_operands operands;
  const bool is_valid = load_descriptors(operation, a, b, output, operands) &&
                        check_equal_operands(*filter, operands) && init_filter_definition(*filter, parsed, operands);
  if (!is_valid) {
    tensor_contraction_destroy(filter);
    return nullptr;
  }
  filter->matmul = plan_matmul(filter->definition);
  return filter;
}

// Frees the layer without calling its destructor. Nothing leaks, because both lists in `definition` have at most
// `max_rank` elements, which a `dimension_list` stores without an allocation.
void tensor_contraction_destroy(tensor_contraction_filter* filter) {
  if (!filter || filter->is_caller_allocated) return;
  const filter_parameters parameters = filter->parameters;
  filter_free(&parameters, filter);
}

size_t tensor_contraction_input_count(const tensor_contraction_filter& filter) {
  return filter.b_is_weight || filter.has_equal_operands ? 1 : 2;
}

// Returns operand b of a call. The caller only passes it if it is neither the same tensor as a nor a weight.
static input_data resolve_operand_b(const tensor_contraction_filter& filter, const input_data& a, const input_data& b) {
  if (filter.has_equal_operands) return a;
  if (filter.b_is_weight) return {.data = filter.weights, .stride = 0};      // all batch items share the weights
  return b;
}

// Adds an index for the batch to the contraction, and computes it. If `workspace_size` isn't null, only stores the size
// of the workspace there. Operand b is only passed by the caller if it is neither a weight nor the same tensor as a.
// Callers see the status, so each error keeps its number.
int tensor_contraction_apply(const tensor_contraction_filter& filter, size_t batch_size, const void* a, size_t a_stride,
                             const void* b, size_t b_stride, void* c, size_t c_stride, uint64_t* workspace_size) {
  if (!b && !workspace_size && tensor_contraction_input_count(filter) == 2)
    return report_failure_with_errno<1>(
        "VELT Tensor Contraction: inputB pointer must not be NULL unless B is a weight or the operation is quadratic.");
  const input_data operand_b =
      resolve_operand_b(filter, {.data = a, .stride = a_stride}, {.data = b, .stride = b_stride});
  contraction batched = filter.definition;
  if (!add_batch_index(batched, batch_size, c_stride, a_stride, operand_b.stride, "inputA")) return 1;
  const size_t threads = filter.parameters.thread_count;
  if (workspace_size) {
    constexpr uint64_t header_bytes = 128;             // callers rely on this size, but nothing is stored there
    *workspace_size = contraction_workspace_size(batched, filter.matmul, threads) + header_bytes;
    return 0;
  }
  if (!a || !operand_b.data || !c)
    return report_failure_with_errno("VELT Tensor Contraction: inputs and output must not be NULL");
  return run_contraction(batched, filter.matmul, c, a, operand_b.data, threads);
}

// Returns false after logging an error if the caller hasn't passed an input that a gradient depends on.
static bool check_required_input(const char* gradient_name, const char* input_name, const void* input) {
  return input || log_error("VELT Tensor Contraction: %s calculation requires %s to be non-NULL", gradient_name,
                            input_name);
}

// Converts the descriptor of the output's gradient to a view. Returns false after logging an error if the descriptor is
// missing or invalid. `gradient_name` is the gradient that is computed from it.
static bool load_out_delta(const char* gradient_name, const VELTNDArrayDescriptor* out_delta, view& out_delta_view) {
  if (!out_delta || !out_delta->data)
    return log_error("VELT Tensor Contraction: %s calculation requires out_delta (and out_delta->data) to be non-NULL",
                     gradient_name);
  return ndarray_to_canonical(*out_delta, out_delta_view) == 0 ||
         log_error("VELT Tensor Contraction: out_delta descriptor is illegal");
}

namespace {

// A backward pass, with the operands of the forward pass.
struct backward_call {
  const tensor_contraction_filter& filter;
  size_t batch_size;
  const VELTNDArrayDescriptor* out_delta;
  size_t out_delta_stride;
  input_data a, b;
};

// Compute the gradient of an operand. Return the status of `tensor_contraction_apply_backward`. If a and b are the same
// tensor, `compute_a_gradient` computes its whole gradient, and `compute_b_gradient` isn't called. `input_member`
// selects the operand whose gradient is computed.
int compute_a_gradient(const backward_call& call, const contraction_gradient& gradient) {
  const bool has_equal_operands = call.filter.has_equal_operands;
  const char* const b_name = has_equal_operands ? "inA" : "inB";
  view out_delta;
  if (!check_required_input("inA_delta", b_name, call.b.data)) return -1;
  if (!load_out_delta("inA_delta", call.out_delta, out_delta)) return -1;
  const input_gradient_contraction a_part{
      .forward = call.filter, .input_member = &contraction_index::a, .gradient_name = "inA_delta"};
  const int status =
      a_part.compute_gradient(call.batch_size, gradient, out_delta, call.out_delta_stride, gradient.beta, call.b);
  if (status != 0 || !has_equal_operands) return status;
  // Both inputs are the same tensor, so its gradient is the sum of both gradients.
  const input_gradient_contraction b_part{
      .forward = call.filter, .input_member = &contraction_index::b, .gradient_name = "inA_delta"};
  constexpr float accumulate = 1;
  return b_part.compute_gradient(call.batch_size, gradient, out_delta, call.out_delta_stride, accumulate, call.a);
}
int compute_b_gradient(const backward_call& call, contraction_gradient gradient) {
  view out_delta;
  if (!check_required_input("inB_delta", "inA", call.a.data)) return -1;
  if (!load_out_delta("inB_delta", call.out_delta, out_delta)) return -1;
  if (call.filter.b_is_weight) gradient.delta_stride = 0;     // sum the gradients of all batch items
  const input_gradient_contraction b_gradient{
      .forward = call.filter, .input_member = &contraction_index::b, .gradient_name = "inB_delta"};
  return b_gradient.compute_gradient(call.batch_size, gradient, out_delta, call.out_delta_stride, gradient.beta,
                                     call.a);
}

}  // namespace

// Computes the gradients of a and b, unless their `delta` is null. Only `a` has a gradient if both operands are the
// same tensor.
int tensor_contraction_apply_backward(const tensor_contraction_filter& filter, size_t batch_size,
                                      const contraction_gradient& a, const contraction_gradient& b,
                                      const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride) {
  if (filter.has_equal_operands && b.delta)
    return report_failure_with_errno(
        "VELT Tensor Contraction: inB_delta calculation is non-sensical for a contraction of a tensor with itself.");
  const input_data operand_a{.data = a.input, .stride = a.input_stride};
  const backward_call call{.filter = filter,
                           .batch_size = batch_size,
                           .out_delta = out_delta,
                           .out_delta_stride = out_delta_stride,
                           .a = operand_a,
                           .b = resolve_operand_b(filter, operand_a, {.data = b.input, .stride = b.input_stride})};
  const int status = a.delta ? compute_a_gradient(call, a) : 0;
  if (status != 0 || !b.delta) return status;
  return compute_b_gradient(call, b);
}

}  // namespace velt
