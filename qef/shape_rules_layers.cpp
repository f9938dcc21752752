#include "qef/shape_rules_layers.h"

#include "qef/shape_rules.h"

#include <iterator>

namespace QEF::shape_rules {
namespace {

// Checks that an operand has the expected number of elements, in any shape. With `allows_scalar`, a single element is
// also accepted. The operand may be null.
shape_error check_element_count(text name, const shape* operand, int64_t expected, bool allows_scalar = false) {
  if (!operand) return {};
  const int64_t element_count = count_elements(operand->sizes());
  if (are_compatible_sizes(element_count, expected) || (allows_scalar && element_count == 1)) return {};
  return std::string(name) + " needs " + describe(expected) + " values, not " + describe(element_count);
}

struct channel_operand { text name; const shape* operand; bool allows_scalar; };

shape_error check_per_channel_operands(const shape& x, std::initializer_list<channel_operand> operands, shape& result) {
  if (x.rank < 2) return wrong_shape_error("x", x, "[N, C, ...]");
  for (const auto& [name, operand, allows_scalar] : operands)
    if (const shape_error error = check_element_count(name, operand, x[1], allows_scalar)) return error;
  return copy_shape(x, result);
}

shape drop_trailing_dimensions(const shape& x, size_t dropped_count) {
  shape remaining;
  for (size_t i = 0; i + dropped_count < x.rank; ++i) remaining.add(x[i]);
  return remaining;
}

}  // namespace

shape_error prelu(const shape& x, const shape& alpha, shape& result) {
  return check_per_channel_operands(x, {{"alpha", &alpha, false}}, result);
}

shape_error softplus_parametric(const shape& x, const shape& alpha, const shape& beta, shape& result) {
  return check_per_channel_operands(x, {{"alpha", &alpha, false}, {"beta", &beta, false}}, result);
}

// --- Matrix products and attention

shape_error linear(const shape& x, const shape& weight, const shape* bias, shape& result) {
  if (x.rank == 0) return "x has no dimensions";
  if (weight.rank != 2) return wrong_shape_error("weight", weight, "[N, K]");
  const int64_t columns = x[x.rank - size_t{1}];
  if (!are_compatible_sizes(columns, weight[1]))
    return "x has " + describe(columns) + " columns, weight " + describe(weight[1]);
  if (const shape_error error = check_element_count("bias", bias, weight[0])) return error;
  shape product = x;
  product[x.rank - size_t{1}] = weight[0];
  result = product;
  return {};
}

shape_error matmul(const shape& x, const shape& y, bool transpose_x, bool transpose_y, shape& result) {
  if (x.rank == 0 || y.rank == 0) return "x and y need at least one dimension";
  const bool is_x_vector = x.rank == 1, is_y_vector = y.rank == 1;
  const size_t x_last = x.rank - size_t{1}, y_last = y.rank - size_t{1};
  const int64_t x_columns = is_x_vector || !transpose_x ? x[x_last] : x[x_last - 1];
  const int64_t y_rows = is_y_vector || transpose_y ? y[y_last] : y[y_last - 1];
  if (!are_compatible_sizes(x_columns, y_rows))
    return "x has " + describe(x_columns) + " columns, y " + describe(y_rows) + " rows";
  shape product;
  if (const shape_error error =
          broadcast(std::array{drop_trailing_dimensions(x, 2), drop_trailing_dimensions(y, 2)}, product))
    return error;
  if (!is_x_vector) product.add(transpose_x ? x[x_last] : x[x_last - 1]);
  if (!is_y_vector) product.add(transpose_y ? y[y_last - 1] : y[y_last]);
  result = product;
  return {};
}

shape_error einsum(shapes values, text equation, shape& result) {
  const auto make_error = [&](const std::string& text) {
    return "equation \"" + std::string(equation) + "\": " + text;
  };
  if (values.size() > 2) return "there are " + std::to_string(values.size()) + " values, not one or two";
  if (equation.size() > 100) return "the equation is too long";
  std::string letters;                                       // the equation without blanks, such as "ij,jk->ik"
  std::ranges::copy_if(equation, std::back_inserter(letters), [](char c) { return c != ' '; });
  const size_t arrow = std::min(letters.find("->"), letters.size());      // Without an arrow, the result is a scalar.
  const text output_letters = text(letters).substr(std::min(arrow + 2, letters.size()));
  const size_t comma = std::min(letters.find(','), arrow);
  const text input_letters[] = {text(letters).substr(0, comma),
                                comma < arrow ? text(letters).substr(comma + 1, arrow - comma - 1) : text()};
  if ((values.size() == 2) != (comma < arrow))
    return make_error("it does not name " + std::to_string(values.size()) + " values");

  // For each letter of the equation, the size of its dimension in the first and the second operand.
  std::array<std::array<std::optional<int64_t>, 2>, 26> sizes_by_letter;
  for (size_t v = 0; v < values.size(); ++v) {
    const shape& x = values[v];
    if (input_letters[v].size() != x.rank)
      return make_error(std::string(input_letters[v]) + " does not name the dimensions of " + describe(x));
    for (size_t i = 0; i < x.rank; ++i) {
      const char letter = input_letters[v][i];
      if (letter < 'a' || letter > 'z') return make_error("dimensions are named by letters from a to z");
      auto& size = sizes_by_letter[static_cast<size_t>(letter - 'a')][v];
      if (size && !are_compatible_sizes(*size, x[i]))
        return make_error(std::string(1, letter) + " is both " + describe(*size) + " and " + describe(x[i]));
      size = size ? merge_sizes(*size, x[i]) : x[i];
    }
  }
  shape product;
  for (size_t i = 0; i < output_letters.size(); ++i) {
    const char letter = output_letters[i];
    if (letter < 'a' || letter > 'z' || input_letters[0].find(letter) + input_letters[1].find(letter) == 2 * text::npos)
      return make_error("no value has " + std::string(1, letter));
    if (output_letters.find(letter) != i) return make_error("the result has " + std::string(1, letter) + " twice");
    if (!product.add(0)) return std::string(too_many_dimensions);
  }
  for (size_t letter_index = 0; letter_index < sizes_by_letter.size(); ++letter_index) {
    const auto [first_size, second_size] = sizes_by_letter[letter_index];
    const char letter = static_cast<char>('a' + letter_index);
    const size_t dim = output_letters.find(letter);
    if (first_size && second_size && !are_compatible_sizes(*first_size, *second_size) &&
        (dim == text::npos || (*first_size != 1 && *second_size != 1)))
      return make_error(std::string(1, letter) + " is both " + describe(*first_size) + " and " +
                        describe(*second_size));
    if (dim != text::npos)
      product[dim] = first_size && second_size ? (*first_size < 0 || *second_size < 0 ? shape::unknown
                                                  : *first_size == 1                  ? *second_size
                                                                                      : *first_size)
                     : first_size              ? *first_size
                                               : *second_size;
  }
  result = product;
  return {};
}

shape_error scaled_dot_product_attention(const shape& query, const shape& key, const shape& value,
                                         const shape* attn_mask, shape& result) {
  if (query.rank < 2) return wrong_shape_error("query", query, "[..., L, E]");
  const size_t row_dim = query.rank - size_t{2}, column_dim = row_dim + 1;
  const auto check_operand = [&](text name, const shape& x, size_t dim, const shape& reference) -> shape_error {
    bool is_valid = x.rank == query.rank && are_compatible_sizes(x[dim], reference[dim]);
    for (size_t i = 0; is_valid && i < row_dim; ++i) is_valid = are_compatible_sizes(x[i], query[i]);
    return is_valid ? shape_error()
                    : std::string(name) + " " + describe(x) + " does not go with " + describe(reference);
  };
  if (const shape_error error = check_operand("key", key, column_dim, query)) return error;
  if (const shape_error error = check_operand("value", value, row_dim, key)) return error;
  shape scores = query, masked_scores, output = query;
  scores[column_dim] = key[row_dim];
  if (attn_mask) {
    if (const shape_error error = broadcast(std::array{scores, *attn_mask}, masked_scores))
      return "attn_mask: " + error;
    if (!std::ranges::equal(masked_scores.sizes(), scores.sizes(), are_compatible_sizes))
      return wrong_shape_error("attn_mask", *attn_mask, describe(scores));
  }
  for (size_t i = 0; i < row_dim; ++i) output[i] = merge_sizes(merge_sizes(query[i], key[i]), value[i]);
  output[column_dim] = value[column_dim];
  result = output;
  return {};
}

// --- Normalization and reductions

shape_error batch_norm(const shape& x, const shape& mean, const shape& variance, const shape* gamma, const shape* beta,
                       shape& result) {
  return check_per_channel_operands(
      x, {{"mean", &mean, false}, {"variance", &variance, false}, {"gamma", gamma, true}, {"beta", beta, true}},
      result);
}

shape_error instance_norm(const shape& x, const shape* gamma, const shape* beta, shape& result) {
  return check_per_channel_operands(x, {{"gamma", gamma, true}, {"beta", beta, true}}, result);
}

shape_error layer_norm(const shape& x, const shape* gamma, const shape* beta, int_span axes, shape& result) {
  std::bitset<shape::capacity> normalized_axes;
  if (axes.is_given())
    if (const shape_error error = check_and_mark_axes("axes", axes, x.rank, normalized_axes)) return error;
  shape normalized_shape;
  for (size_t i = 0; i < x.rank; ++i)
    if (normalized_axes[i]) normalized_shape.add(x[i]);
  for (const auto& [name, operand, allows_scalar] :
       {channel_operand{"gamma", gamma, true}, channel_operand{"beta", beta, true}})
    if (const shape_error error =
            check_element_count(name, operand, count_elements(normalized_shape.sizes()), allows_scalar))
      return error;
  return copy_shape(x, result);
}

shape_error local_response_norm(const shape& x, int64_t size, shape& result) {
  if (x.rank < 2) return wrong_shape_error("x", x, "[N, C, ...]");
  if (size < 1) return "size is " + std::to_string(size) + ", not 1 or more";
  return copy_shape(x, result);
}

shape_error reduce(const shape& x, int_span axes, bool keep_dims, shape& result) {
  std::bitset<shape::capacity> reduced_axes;
  if (const shape_error error = check_and_mark_axes("axes", axes, x.rank, reduced_axes)) return error;
  shape remaining;
  for (size_t i = 0; i < x.rank; ++i)
    if (!reduced_axes[i] || keep_dims) remaining.add(reduced_axes[i] ? 1 : x[i]);
  result = remaining;
  return {};
}

shape_error reduce_arg(const shape& x, int64_t axis, bool keep_dims, shape& result) {
  if (!normalize_axis(axis, x.rank)) return axis_out_of_range_error("axis", axis, x.rank);
  return reduce(x, int_span(&axis, 1), keep_dims, result);
}

shape_error topk(const shape& x, int64_t k, int64_t axis, std::span<shape> results) {
  const auto dim = normalize_axis(axis, x.rank);
  if (!dim) return axis_out_of_range_error("axis", axis, x.rank);
  if (k < 1 || (x[*dim] >= 0 && k > x[*dim]))
    return "k is " + std::to_string(k) + ", the axis has " + describe(x[*dim]) + " elements";
  shape output = x;
  output[*dim] = k;
  std::ranges::fill(results, output);
  return {};
}

// --- Recurrent layers

shape_error recurrent(const shape& x, const shape& initial_h, const shape& weight_ih, const shape& weight_hh,
                      const shape* bias, const shape* input_bias, int64_t gates, bool output_sequence,
                      std::span<shape> results) {
  if (x.rank != 3) return wrong_shape_error("x", x, "[T, B, I]");
  if (initial_h.rank != 2 || !are_compatible_sizes(initial_h[0], x[1]))
    return wrong_shape_error("initial_h", initial_h, "[" + describe(x[1]) + ", H]");
  const int64_t hidden_size = initial_h[1],
                weight_rows = hidden_size < 0 ? shape::unknown : saturate(int128{hidden_size} * gates);
  const auto check_weight = [&](text name, const shape& weight, int64_t columns) -> shape_error {
    if (weight.rank == 2 && are_compatible_sizes(weight[0], weight_rows) && are_compatible_sizes(weight[1], columns))
      return {};
    return wrong_shape_error(name, weight, "[" + describe(weight_rows) + ", " + describe(columns) + "]");
  };
  if (const shape_error error = check_weight("weight_ih", weight_ih, x[2])) return error;
  if (const shape_error error = check_weight("weight_hh", weight_hh, hidden_size)) return error;
  if (const shape_error error = check_element_count("bias", bias, weight_rows)) return error;
  if (const shape_error error = check_element_count("input_bias", input_bias, weight_rows)) return error;
  const int64_t batch = merge_sizes(x[1], initial_h[0]);
  results[0] = {output_sequence ? x[0] : 1, batch, hidden_size};
  for (shape& state : results.subspan(1)) state = {batch, hidden_size};
  return {};
}

shape_error lstm(const shape& x, const shape& initial_h, const shape& initial_c, const lstm_weights& forward,
                 const lstm_weights& backward, bool bidirectional, bool output_sequence, std::span<shape> results) {
  if (initial_h.rank != 2) return wrong_shape_error("initial_h", initial_h, "[B, H]");
  if (!std::ranges::equal(initial_c.sizes(), initial_h.sizes(), are_compatible_sizes))
    return wrong_shape_error("initial_c", initial_c, describe(initial_h));
  shape state_per_direction = initial_h;
  if (bidirectional) {
    if (!backward.ih || !backward.hh) return "weight_ih_back and weight_hh_back are needed for both directions";
    if (!forward.bias != !backward.bias) return "bias and bias_back belong together";
    if (initial_h[1] >= 0 && initial_h[1] % 2 != 0)
      return "the states of both directions can't share " + describe(initial_h[1]) + " columns";
    if (initial_h[1] >= 0) state_per_direction[1] = initial_h[1] / 2;
  }
  const auto infer_direction = [&](const lstm_weights& weights) {
    return recurrent(x, state_per_direction, *weights.ih, *weights.hh, weights.bias, nullptr, 4, output_sequence,
                     results);
  };
  if (const shape_error error = infer_direction(forward)) return error;
  if (bidirectional)
    if (const shape_error error = infer_direction(backward)) return "backward: " + error;
  for (shape& state : results) state[state.rank - size_t{1}] = initial_h[1];
  return {};
}

// --- Quantized data

shape_error quantize(const shape& input, const shape& scale, const shape* zero_point, std::optional<int64_t> axis,
                     shape& result) {
  const auto dim = axis ? normalize_axis(*axis, input.rank) : std::nullopt;
  if (axis && !dim) return axis_out_of_range_error("axis", *axis, input.rank);
  const int64_t expected_count = dim ? input[*dim] : 1;
  if (const shape_error error = check_element_count("scale", &scale, expected_count)) return error;
  if (const shape_error error = check_element_count("zero_point", zero_point, expected_count)) return error;
  return copy_shape(input, result);
}

shape_error constexpr_blockwise_shift_scale(const shape& data, const shape& scale, const shape* offset, shape& result) {
  for (const auto& [name, operand] : {std::pair<text, const shape*>{"scale", &scale}, {"offset", offset}}) {
    if (!operand) continue;
    if (operand->rank != data.rank)
      return std::string(name) + " " + describe(*operand) + " has another rank than data " + describe(data);
    if (std::ranges::find(operand->sizes(), 0) != operand->sizes().end()) return std::string(name) + " is empty";
  }
  return copy_shape(data, result);
}

shape_error constexpr_affine_dequantize(const shape& data, const shape& zero_point, const shape& scale, int64_t axis,
                                        shape& result) {
  const auto dim = normalize_axis(axis, data.rank);
  for (const auto& [name, operand] : {std::pair<text, const shape*>{"zero_point", &zero_point}, {"scale", &scale}}) {
    if (operand->rank == 0) continue;
    if (!dim) return axis_out_of_range_error("axis", axis, data.rank);
    if (const shape_error error = check_element_count(name, operand, data[*dim])) return error;
  }
  return copy_shape(data, result);
}

shape_error constexpr_lut_to_dense(const shape& indices, const shape& lut, std::optional<int64_t> vector_axis,
                                   shape& result) {
  if (lut.rank == 0 || std::ranges::find(lut.sizes(), 0) != lut.sizes().end())
    return wrong_shape_error("lut", lut, "a table");
  const int64_t length = lut[lut.rank - size_t{1}];
  const auto dim = vector_axis ? normalize_axis(*vector_axis, indices.rank) : std::nullopt;
  if (vector_axis && !dim) return axis_out_of_range_error("vector_axis", *vector_axis, indices.rank);
  if (!dim && length > 1) return "vector_axis is needed for vectors of " + describe(length);
  shape dense = indices;
  if (dim) dense[*dim] = dense[*dim] < 0 || length < 0 ? shape::unknown : saturate(int128{dense[*dim]} * length);
  result = dense;
  return {};
}

shape_error constexpr_sparse_to_dense(const shape& mask, int64_t mask_width, shape& result) {
  const int64_t words = count_elements(mask.sizes()), elements = count_elements(result.sizes());
  if (elements < 0 || !are_compatible_sizes(words, elements / mask_width + (elements % mask_width != 0)))
    return "mask " + describe(mask) + " does not hold a bit for each element of " + describe(result);
  return {};
}

// Infers the shapes of the quantized values and of the scales, for a tensor with shape x.
static shape_error infer_kbit_shapes(const shape& x, int64_t bits, int64_t group_size, int64_t axis,
                                     shape& packed_shape, shape& scales_shape) {
  const auto dim = normalize_axis(axis, x.rank);
  if (!dim) return axis_out_of_range_error("axis", axis, x.rank);
  if (bits < 1 || bits > 8) return "bits is " + std::to_string(bits) + ", not 1 to 8";
  if (group_size < 0) return "group_size is " + std::to_string(group_size);
  packed_shape = scales_shape = x;
  int64_t &packed_row_size = packed_shape[x.rank - size_t{1}], &scale_count = scales_shape[*dim];
  if (packed_row_size >= 0) packed_row_size = saturate((int128{packed_row_size} * bits + 7) / 8);
  if (group_size == 0) scale_count = 1;
  else if (scale_count >= 0) scale_count = scale_count / group_size + (scale_count % group_size != 0);
  return {};
}

shape_error kbit_quantize(const shape& x, int64_t bits, int64_t group_size, int64_t axis, std::span<shape> results) {
  shape packed_shape, scales_shape;
  if (const shape_error error = infer_kbit_shapes(x, bits, group_size, axis, packed_shape, scales_shape)) return error;
  results[0] = packed_shape;
  for (shape& result_shape : results.subspan(1)) result_shape = scales_shape;
  return {};
}

shape_error kbit_dequantize(const shape& x, const shape& scale, const shape* zero_point, int64_t bits,
                            int64_t group_size, int64_t axis, int_span output_shape, shape& result) {
  shape dense_shape, packed_shape, scales_shape;
  int64_t sizes[shape::capacity];                        // In `output_shape`, -1 stands for an unknown size.
  for (size_t i = 0; i < output_shape.size() && i < shape::capacity; ++i)
    sizes[i] = output_shape[i] == -1 ? unknown_value : output_shape[i];
  shape_error error = fill({sizes, output_shape.size()}, dense_shape);
  if (!error) error = infer_kbit_shapes(dense_shape, bits, group_size, axis, packed_shape, scales_shape);
  if (error) return error;
  if (!std::ranges::equal(x.sizes(), packed_shape.sizes(), are_compatible_sizes))
    return wrong_shape_error("x", x, describe(packed_shape));
  if (!std::ranges::equal(scale.sizes(), scales_shape.sizes(), are_compatible_sizes))
    return wrong_shape_error("scale", scale, describe(scales_shape));
  if (zero_point && !std::ranges::equal(zero_point->sizes(), scales_shape.sizes(), are_compatible_sizes))
    return wrong_shape_error("zero_point", *zero_point, describe(scales_shape));
  result = dense_shape;
  return {};
}

}  // namespace QEF::shape_rules
