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
// If `delimiters` is null, the operand ends with the text.
bool parse_operand(std::string_view& text, operand_text& operand, const char* delimiters) {
  const size_t underscore = text.find('_');
  if (underscore == text.npos) return false;
  operand.name = text.substr(0, underscore);
  text.remove_prefix(underscore + 1);
  const size_t end = delimiters ? text.find_first_of(delimiters) : text.size();
  if (end == text.npos) return false;
  operand.indices = text.substr(0, end);
  text.remove_prefix(std::min(end + 1, text.size()));
  return true;
}

bool parse_expression(const char* operation, parsed_expression& parsed) {
  const auto skip_any_of = [](std::string_view& unparsed_text, const char* characters) {
    unparsed_text.remove_prefix(std::min(unparsed_text.find_first_not_of(characters), unparsed_text.size()));
  };
  std::string_view unparsed_text = operation;
  const auto parse_operands = [&] {
    if (unparsed_text.size() >= sizeof(tensor_contraction_filter::name) ||
        !parse_operand(unparsed_text, parsed.a, " ,-"))
      return false;
    parsed.has_one_input = unparsed_text.starts_with('-');
    if (!parsed.has_one_input) {
      if (unparsed_text.starts_with(' ')) skip_any_of(unparsed_text, " ");
      if (!parse_operand(unparsed_text, parsed.b, " -")) return false;
    }
    skip_any_of(unparsed_text, "->");
    return parse_operand(unparsed_text, parsed.output, nullptr);
  };
  return parse_operands() || log_error("VELT Tensor Contraction: invalid op string \"%s\"", operation);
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

bool check_wildcards(const char* operation, const contraction_operands& operands) {
  const einsum_operand* const all_operands[] = {&operands.a, &operands.b, &operands.output};
  const auto any_operand = [&](auto&& predicate) {
    return std::ranges::any_of(all_operands, [&](const einsum_operand* tensor) { return predicate(*tensor); });
  };
  if (operands.output.has_wildcard() != (operands.a.has_wildcard() || operands.b.has_wildcard()))
    return log_error(
        "VELT Tensor Contraction: Wildcard index '*' must appear on both sides of operation or neither: \"%s\"",
        operation);
  if (any_operand([](const einsum_operand& tensor) { return tensor.index_string == "*"; }))
    return log_error("VELT Tensor Contraction: Wildcard index '*' must appear at most once per index set: \"%s\"",
                     operation);
  if (any_operand([](const einsum_operand& tensor) { return tensor.has_leading_wildcard(); }) &&
      any_operand([](const einsum_operand& tensor) { return tensor.has_trailing_wildcard(); }))
    return log_error(
        "VELT Tensor Contraction: Wildcard index '*' must appear consistently only at start or end of index sets: "
        "\"%s\"",
        operation);
  return true;
}

bool check_index_counts(const char* operation, const contraction_operands& operands) {
  return check_index_count(
             operation, operands.a,
             "VELT Tensor Contraction: number of indices from operation (%zu) does not match dimension of input A "
             "descriptor (%zu) \"%s\"",
             false) &&
         check_index_count(
             operation, operands.b,
             "VELT Tensor Contraction: number of indices from operation (%zu) does not match dimension of input B "
             "descriptor (%zu) \"%s\"",
             false) &&
         check_index_count(
             operation, operands.output,
             "VELT Tensor Contraction: number of indices from operation (%zu) does not match dimension of output "
             "descriptor (%zu) \"%s\"");
}

operand_axis make_axis(const einsum_operand& operand, size_t dimension) {
  return {operand.tensor.size[dimension], operand.tensor.stride[dimension], static_cast<int8_t>(dimension)};
}

using operand_axis_member = operand_axis contraction_index::*;

bool log_size_mismatch(const char* tensor_name, const char* other_tensor_name, unsigned char symbol, size_t dimension,
                       size_t size, size_t other_dimension, size_t other_size) {
  return log_error(
      "VELT Tensor Contraction: '%c', index %zu of %s has size %zu and index %zu of %s has size %zu, but sizes are "
      "required to match",
      symbol, dimension, tensor_name, size, other_dimension, other_tensor_name, other_size);
}

// Matches a dimension of an input with a dimension of the output. If only one of them has size 1, its stride becomes 0:
// the input is broadcast, or the output receives a sum.
bool match_input_with_output(const einsum_operand& input, const char* input_name, size_t input_dimension,
                             size_t output_dimension, operand_axis_member input_member,
                             operand_axis_member other_input_member, contraction& definition) {
  contraction_index& index = definition.output_indices[output_dimension];
  operand_axis& axis = index.*input_member;
  axis = make_axis(input, input_dimension);
  if (axis.size != 1 && index.size != 1 && axis.size != index.size)
    return log_size_mismatch(input_name, "output", input.axis_symbols[input_dimension], input_dimension, axis.size,
                             output_dimension, index.size);
  if (index.size == 1 && axis.size != 1) index.size = axis.size, index.out_stride = 0;
  for (operand_axis* input_axis : {&axis, &(index.*other_input_member)})
    if (input_axis->dimension >= 0 && input_axis->size != index.size)
      input_axis->size = index.size, input_axis->stride = 0;
  return true;
}

// Adds an index that both inputs have and the output lacks, so that it is summed over.
bool add_summed_index(const contraction_operands& operands, size_t a_dimension, size_t b_dimension,
                      contraction& definition) {
  contraction_index index{operands.a.tensor.size[a_dimension], 0, make_axis(operands.a, a_dimension),
                          make_axis(operands.b, b_dimension)};
  if (index.size == 1) index.size = index.b.size;
  if (index.b.size != 1 && index.b.size != index.size)
    return log_size_mismatch("inputA", "inputB", operands.a.axis_symbols[a_dimension], a_dimension, index.a.size,
                             b_dimension, index.b.size);
  for (operand_axis* input_axis : {&index.a, &index.b})
    if (input_axis->size != index.size) input_axis->size = index.size, input_axis->stride = 0;
  definition.summed_indices.push_back(index);
  return true;
}

bool build_indices(const char* operation, const contraction_operands& operands, contraction& definition) {
  constexpr operand_axis_member a = &contraction_index::a, b = &contraction_index::b;
  const auto log_unmatched_index = [&](const char* tensor_name, const char* searched_tensors, unsigned char symbol) {
    return log_error("VELT Tensor Contraction: index '%c' of %s does not match any index of %s \"%s\"", symbol,
                     tensor_name, searched_tensors, operation);
  };
  for (size_t d = 0; d < operands.output.tensor.rank; ++d)
    definition.output_indices.push_back({operands.output.tensor.size[d], operands.output.tensor.stride[d], {}, {}});
  for (size_t d = 0; d < operands.a.tensor.rank; ++d) {
    const unsigned char symbol = operands.a.axis_symbols[d];
    const size_t output_dimension = operands.output.find_axis(symbol), b_dimension = operands.b.find_axis(symbol);
    const bool is_in_output = output_dimension < operands.output.tensor.rank;
    if (!is_in_output && b_dimension == operands.b.tensor.rank)
      return log_unmatched_index("input A", "inputB or output", symbol);
    if (is_in_output ? !match_input_with_output(operands.a, "inputA", d, output_dimension, a, b, definition)
                     : !add_summed_index(operands, d, b_dimension, definition))
      return false;
  }
  for (size_t d = 0; d < operands.b.tensor.rank; ++d) {
    const unsigned char symbol = operands.b.axis_symbols[d];
    const size_t output_dimension = operands.output.find_axis(symbol);
    const bool is_in_output = output_dimension < operands.output.tensor.rank;
    if (!is_in_output && operands.a.find_axis(symbol) == operands.a.tensor.rank)
      return log_unmatched_index("input B", "inputA or output", symbol);
    if (is_in_output && !match_input_with_output(operands.b, "inputB", d, output_dimension, b, a, definition))
      return false;
  }
  for (size_t d = 0; d < definition.output_indices.size(); ++d)
    if (definition.output_indices[d].a.dimension < 0 && definition.output_indices[d].b.dimension < 0)
      return log_unmatched_index("output", "inputA or inputB", operands.output.axis_symbols[d]);
  return true;
}

bool init_filter_definition(tensor_contraction_filter& filter, const parsed_expression& parsed,
                            contraction_operands& operands) {
  const char* const operation = filter.name;
  for (const auto& [tensor, text] :
       {std::pair{&operands.a, &parsed.a}, {&operands.b, &parsed.b}, {&operands.output, &parsed.output}}) {
    if (!check_wildcard_position(text->name.c_str(), text->indices) || !check_no_repeated_indices(*text))
      return false;
    tensor->index_string = text->indices;
  }
  if (!check_wildcards(operation, operands) || !check_index_counts(operation, operands)) return false;
  if (operands.output.index_string.empty()) operands.output.tensor.rank = 0;  // the output is a scalar
  const size_t wildcard_axis_count =
      std::max({operands.a.max_wildcard_axes(), operands.b.max_wildcard_axes(), operands.output.max_wildcard_axes()});
  for (einsum_operand* tensor : {&operands.a, &operands.b, &operands.output})
    assign_axis_symbols(*tensor, wildcard_axis_count);
  contraction& definition = filter.definition;
  if (!build_indices(operation, operands, definition)) return false;
  definition.a_type = operands.a.tensor.data_type;
  definition.b_type = operands.b.tensor.data_type;
  definition.out_type = operands.output.tensor.data_type;
  definition.fp16_sums = accumulates_in_16_bits(filter.parameters) && definition.a_type == VELTDataTypeFloat16 &&
                         definition.b_type == definition.a_type && definition.out_type == definition.a_type;
  filter.a_rank = operands.a.tensor.rank;
  filter.b_rank = operands.b.tensor.rank;
  filter.weights = operands.b.tensor.data;
  return supports_contraction_types(definition.a_type, definition.b_type, definition.out_type) ||
         log_error("Data type combination not supported");
}

// --- Batch dimension ------------------------------------------------------------------------------------

bool add_batch_index(contraction& definition, size_t size, size_t out_stride, size_t a_stride, size_t b_stride,
                     const char* tensor_name) {
  if (size < 2) return true;
  if (definition.output_indices.size() >= max_rank)
    return log_error("VELT Tensor Contraction: After adding batch dimension, %s tensor has too many indices",
                     tensor_name);
  const auto make_batch_axis = [&](size_t stride) { return operand_axis{size, static_cast<ptrdiff_t>(stride), -1}; };
  definition.output_indices.push_back(
      {size, static_cast<ptrdiff_t>(out_stride), make_batch_axis(a_stride), make_batch_axis(b_stride)});
  return true;
}

// --- Gradients ------------------------------------------------------------------------------------------

// Computes the gradient of one input of a contraction, which `input_member` selects. The gradient is a contraction,
// too: its operand a is the gradient of the output, and its operand b is the other input.
struct input_gradient_contraction {
  const tensor_contraction_filter& forward;
  operand_axis_member input_member, other_input_member;
  const char* gradient_name;                 // "inA_delta" or "inB_delta"

  bool build_contraction(const view& delta, const view& out_delta, float beta, contraction& gradient_definition) const {
    const contraction& forward_contraction = forward.definition;
    const size_t rank = input_member == &contraction_index::a ? forward.a_rank : forward.b_rank;
    if (delta.rank != rank || out_delta.rank != std::max<size_t>(forward_contraction.output_indices.size(), 1))
      return log_error("VELT Tensor Contraction: %s has another number of dimensions than its tensor",
                      delta.rank != rank ? gradient_name : "out_delta");
    const auto has_expected_size = [&](const contraction_index& index, size_t dimension) {
      const operand_axis& axis = index.*input_member;
      const size_t expected_size = axis.unbroadcast_size(), actual_size = delta.size[axis.dimension];
      return actual_size == expected_size ||
             log_error("VELT Tensor Contraction: %s shape does not match %s shape in dimension %ld (%zu vs %zu)",
                       gradient_name, input_member == &contraction_index::a ? "inputA" : "inputB",
                       static_cast<long>(dimension), expected_size, actual_size);
    };
    const auto delta_stride = [&](const operand_axis& axis) {
      return axis.stride == 0 ? 0 : delta.stride[axis.dimension];
    };
    for (size_t d = 0; d < forward_contraction.output_indices.size(); ++d) {
      const contraction_index& index = forward_contraction.output_indices[d];
      const size_t expected_size = index.out_stride == 0 ? 1 : index.size;
      if (out_delta.size[d] != expected_size)
        return log_error(
            "VELT Tensor Contraction: out_delta shape does not match output shape in dimension %ld (%zu vs %zu)",
            static_cast<long>(d), out_delta.size[d], expected_size);
      const operand_axis out_axis{index.size, index.out_stride == 0 ? 0 : out_delta.stride[d], static_cast<int8_t>(d)};
      if ((index.*input_member).dimension < 0) {
        gradient_definition.summed_indices.push_back({index.size, 0, out_axis, index.*other_input_member});
        continue;
      }
      if (!has_expected_size(index, d)) return false;
      gradient_definition.output_indices.push_back(
          {index.size, delta_stride(index.*input_member), out_axis, index.*other_input_member});
    }
    for (size_t k = 0; k < forward_contraction.summed_indices.size(); ++k) {
      if (!has_expected_size(forward_contraction.summed_indices[k], k)) return false;
      gradient_definition.output_indices.push_back({forward_contraction.summed_indices[k].size,
                                                    delta_stride(forward_contraction.summed_indices[k].*input_member),
                                                    {},
                                                    forward_contraction.summed_indices[k].*other_input_member});
    }
    gradient_definition.a_type = out_delta.data_type;
    gradient_definition.b_type =
        other_input_member == &contraction_index::a ? forward_contraction.a_type : forward_contraction.b_type;
    gradient_definition.out_type = delta.data_type;
    gradient_definition.alpha = forward_contraction.alpha;
    gradient_definition.accumulate = beta == 1;
    gradient_definition.fp16_sums = forward_contraction.fp16_sums &&
                                    gradient_definition.a_type == VELTDataTypeFloat16 &&
                                    gradient_definition.out_type == VELTDataTypeFloat16;
    return supports_contraction_types(gradient_definition.a_type, gradient_definition.b_type,
                                      gradient_definition.out_type) ||
           log_error("Data type combination not supported");
  }

  int compute_gradient(size_t batch_size, const contraction_gradient& gradient, const view& out_delta,
                       size_t out_delta_stride, float beta, const void* other_input, size_t other_stride) const {
    if (!gradient.delta->data)
      return report_failure_with_errno("VELT Tensor Contraction: %s->data is NULL", gradient_name);
    view delta;
    if (ndarray_to_canonical(*gradient.delta, delta) != 0)
      return report_failure_with_errno("VELT Tensor Contraction: %s descriptor is illegal", gradient_name);
    contraction gradient_definition;
    if (!build_contraction(delta, out_delta, beta, gradient_definition)) return -1;
    if (!add_batch_index(gradient_definition, batch_size, gradient.delta_stride, out_delta_stride, other_stride,
                         "out_delta"))
      return 1;
    return run_contraction(gradient_definition, forward.matmul ? plan_matmul(gradient_definition) : std::nullopt,
                           delta.data, out_delta.data, other_input, forward.parameters.thread_count);
  }
};

}  // namespace

filter_record* tensor_contraction_create(const char* operation, const VELTNDArrayDescriptor* a,
                                         const VELTNDArrayDescriptor* b, const VELTNDArrayDescriptor* output,
                                         void* memory, const filter_parameters* parameters, float alpha, float beta) {
  if (beta != 0 && beta != 1)
    return report_failure_with_errno<nullptr>("VELT Tensor Contraction: beta must be 0.0 or 1.0 (beta=%.2f)",
                                              static_cast<double>(beta));
  parsed_expression parsed;
  if (!parse_expression(operation, parsed)) return nullptr;
  if (parsed.has_one_input)
    return create_copysum_filter(operation, parsed.a.name.c_str(), parsed.a.indices.c_str(), parsed.output.name.c_str(),
                                 parsed.output.indices.c_str(), a, alpha, beta, output, parameters);
  if (parsed.a.name == "w" && parsed.b.name == "w")
    return report_failure_with_errno<nullptr>(
        "VELT Tensor Contraction: both inputA and inputB cannot be weights \"%s\"", operation);
  if (parsed.a.name == "w") {
    std::swap(parsed.a, parsed.b);
    std::swap(a, b);
  }
  void* const storage = memory ? memory : filter_alloc(parameters, sizeof(tensor_contraction_filter));
  if (!storage)
    return report_failure_with_errno<nullptr>("VELT Tensor Contraction: Failed to allocate memory for filter");
  auto* const filter = new (storage) tensor_contraction_filter{};
  filter->type = filter_type::contraction;
  std::strncpy(filter->name, operation, sizeof filter->name - 1);
  filter->definition.alpha = alpha;
  filter->definition.accumulate = beta == 1;
  filter->is_caller_allocated = memory != nullptr;
  if (parameters) filter->parameters = *parameters;
  filter->b_is_weight = parsed.b.name == "w";
  filter->has_equal_operands = parsed.a.name == parsed.b.name;

  contraction_operands operands;
  const struct {
    const VELTNDArrayDescriptor* descriptor;
    view& tensor;
    message_format<const char*> message;
  } tensors[] = {{a, operands.a.tensor, "VELT Tensor Contraction: inputA descriptor is illegal \"%s\""},
                 {b, operands.b.tensor, "VELT Tensor Contraction: inputB descriptor is illegal \"%s\""},
                 {output, operands.output.tensor, "VELT Tensor Contraction: ouput descriptor is illegal \"%s\""}};
  const bool are_descriptors_valid = std::ranges::all_of(tensors, [&](const auto& t) {
    return (t.descriptor && ndarray_to_canonical(*t.descriptor, t.tensor) == 0) || log_error(t.message, operation);
  });
  const bool are_descriptors_consistent =
      !filter->has_equal_operands || !are_descriptors_valid || views_equal(operands.a.tensor, operands.b.tensor) ||
      log_error("VELT Tensor Contraction: one tensor has two descriptions \"%s\"", operation);
  if (are_descriptors_valid && are_descriptors_consistent && init_filter_definition(*filter, parsed, operands)) {
    filter->matmul = plan_matmul(filter->definition);
    return filter;
  }
  tensor_contraction_destroy(filter);
  return nullptr;
}

void tensor_contraction_destroy(tensor_contraction_filter* filter) {
  if (!filter || filter->is_caller_allocated) return;
  const filter_parameters parameters = filter->parameters;
  filter_free(&parameters, filter);
}

size_t tensor_contraction_input_count(const tensor_contraction_filter& filter) {
  return filter.b_is_weight || filter.has_equal_operands ? 1 : 2;
}

int tensor_contraction_apply(const tensor_contraction_filter& filter, size_t batch_size, const void* a, size_t a_stride,
                             const void* b, size_t b_stride, void* c, size_t c_stride, uint64_t* workspace_size) {
  if (!b && !workspace_size && tensor_contraction_input_count(filter) == 2)
    return report_failure_with_errno<1>(
        "VELT Tensor Contraction: inputB pointer must not be NULL unless B is a weight or the operation is quadratic.");
  contraction batched = filter.definition;
  if (!add_batch_index(batched, batch_size, c_stride, a_stride,
                       filter.has_equal_operands     ? a_stride
                       : filter.b_is_weight ? 0
                                                 : b_stride,
                       "inputA"))
    return 1;
  const size_t threads = filter.parameters.thread_count;
  if (workspace_size) {
    *workspace_size = contraction_workspace_size(batched, filter.matmul, threads) + 128;
    return 0;
  }
  const void* const b_data = filter.has_equal_operands ? a : filter.b_is_weight ? filter.weights : b;
  if (!a || !b_data || !c)
    return report_failure_with_errno("VELT Tensor Contraction: inputs and output must not be NULL");
  return run_contraction(batched, filter.matmul, c, a, b_data, threads);
}

int tensor_contraction_apply_backward(const tensor_contraction_filter& filter, size_t batch_size,
                                      const contraction_gradient& a, const contraction_gradient& b,
                                      const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride) {
  if (filter.has_equal_operands && b.delta)
    return report_failure_with_errno(
        "VELT Tensor Contraction: inB_delta calculation is non-sensical for a contraction of a tensor with itself.");
  const auto check_gradient_operands = [&](const char* gradient_name, const char* required_input_name,
                                           const void* required_input) {
    if (!required_input)
      return log_error("VELT Tensor Contraction: %s calculation requires %s to be non-NULL", gradient_name,
                       required_input_name);
    if (!out_delta || !out_delta->data)
      return log_error(
          "VELT Tensor Contraction: %s calculation requires out_delta (and out_delta->data) to be non-NULL",
          gradient_name);
    return true;
  };
  const input_gradient_contraction a_gradient{filter, &contraction_index::a, &contraction_index::b, "inA_delta"};
  const input_gradient_contraction b_gradient{filter, &contraction_index::b, &contraction_index::a,
                                              filter.has_equal_operands ? "inA_delta" : "inB_delta"};
  const void* const b_data = filter.has_equal_operands ? a.input : filter.b_is_weight ? filter.weights : b.input;
  const size_t b_stride = filter.has_equal_operands ? a.input_stride : filter.b_is_weight ? 0 : b.input_stride;
  view out_delta_view;
  const auto read_out_delta_descriptor = [&] {
    return ndarray_to_canonical(*out_delta, out_delta_view) == 0 ||
           log_error("VELT Tensor Contraction: out_delta descriptor is illegal");
  };
  if (a.delta) {
    if (!check_gradient_operands("inA_delta", filter.has_equal_operands ? "inA" : "inB", b_data) ||
        !read_out_delta_descriptor())
      return -1;
    int status = a_gradient.compute_gradient(batch_size, a, out_delta_view, out_delta_stride, a.beta, b_data, b_stride);
    // If both inputs are the same tensor, its gradient is the sum of both gradients.
    if (status == 0 && filter.has_equal_operands)
      status = b_gradient.compute_gradient(batch_size, a, out_delta_view, out_delta_stride, 1, a.input, a.input_stride);
    if (status != 0) return status;
  }
  if (!b.delta) return 0;
  if (!check_gradient_operands("inB_delta", "inA", a.input) || !read_out_delta_descriptor()) return -1;
  contraction_gradient b_request = b;
  if (filter.b_is_weight) b_request.delta_stride = 0;          // sum the gradients of all batch items
  return b_gradient.compute_gradient(batch_size, b_request, out_delta_view, out_delta_stride, b.beta, a.input,
                                     a.input_stride);
}

}  // namespace velt
