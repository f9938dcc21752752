#include "qef/shape_rules_layers.h"

#include "foundation/checked.h"
#include "qef/shape_rules.h"

namespace QEF::shape_rules {
namespace {

// Whether an operand may have one element instead of one for each channel.
enum class single_element { rejected, accepted };

// Checks that an operand has the expected number of elements, in any shape. The operand may be null.
shape_error check_element_count(text name, const shape* operand, int64_t expected_count,
                                single_element single = single_element::rejected) {
  if (!operand) return {};
  const int64_t element_count = count_elements(operand->sizes());
  if (are_compatible_sizes(element_count, expected_count)) return {};
  if (single == single_element::accepted && element_count == 1) return {};
  return std::string(name) + " needs " + describe(expected_count) + " values, not " + describe(element_count);
}

struct channel_operand {
  text name;
  const shape* operand;                         // null if the operand is omitted
  single_element single = single_element::rejected;
};

shape_error check_per_channel_operands(const shape& x, std::initializer_list<channel_operand> operands, shape& result) {
  if (x.rank < 2) return wrong_shape_error("x", x, "[N, C, ...]");
  const int64_t channels = x[1];
  for (const auto& [name, operand, single] : operands)
    if (const shape_error error = check_element_count(name, operand, channels, single)) return error;
  return copy_shape(x, result);
}

struct matrix_size { int64_t rows, columns; };

// Returns the size of the matrices in a tensor of at least 2 dimensions, after they have been transposed if necessary.
matrix_size read_matrix_size(const shape& x, bool is_transposed) {
  const int64_t rows = x[x.rank - size_t{2}], columns = x[x.rank - size_t{1}];
  if (is_transposed) return {.rows = columns, .columns = rows};
  return {.rows = rows, .columns = columns};
}

// Returns the batch dimensions of a matrix operand. A vector has none.
shape drop_matrix_dimensions(const shape& x) {
  shape batch_shape;
  if (x.rank > 2) append_sizes(batch_shape, x.sizes().first(x.rank - size_t{2}));
  return batch_shape;
}

}  // namespace

shape_error prelu(const shape& x, const shape& alpha, shape& result) {
  return check_per_channel_operands(x, {{"alpha", &alpha}}, result);
}

shape_error softplus_parametric(const shape& x, const shape& alpha, const shape& beta, shape& result) {
  return check_per_channel_operands(x, {{"alpha", &alpha}, {"beta", &beta}}, result);
}

// --- Matrix products and attention

// Shape rule of the operator `linear`, a fully connected layer: x [..., K] and weight [N, K] become [..., N]. `bias`
// has N elements, or is null. Returns an error text, or an empty text on success.
shape_error linear(const shape& x, const shape& weight, const shape* bias, shape& result) {
  if (x.rank == 0) return "x has no dimensions";
  if (weight.rank != 2) return wrong_shape_error("weight", weight, "[N, K]");
  const int64_t output_columns = weight[0], weight_columns = weight[1];
  const size_t last_dim = x.rank - size_t{1};
  if (!are_compatible_sizes(x[last_dim], weight_columns))
    return "x has " + describe(x[last_dim]) + " columns, weight " + describe(weight_columns);
  if (const shape_error error = check_element_count("bias", bias, output_columns)) return error;
  shape product = x;
  product[last_dim] = output_columns;
  result = product;
  return {};
}

// Shape rule of the operator `matmul`, which multiplies the matrices in the last two dimensions of x and y. The other
// dimensions are batch dimensions, and are broadcast. For example, x [8, 1, 2, 3] and y [5, 3, 4] become [8, 5, 2, 4].
// `transpose_x` and `transpose_y` transpose the matrices first. Returns an error text, or an empty text on success.
shape_error matmul(const shape& x, const shape& y, bool transpose_x, bool transpose_y, shape& result) {
  if (x.rank == 0 || y.rank == 0) return "x and y need at least one dimension";

  // A vector x is a row, and a vector y a column. Vectors aren't transposed, and the result has no dimension for them.
  const bool is_x_vector = x.rank == 1, is_y_vector = y.rank == 1;
  const matrix_size x_size = is_x_vector ? matrix_size{.rows = 1, .columns = x[0]} : read_matrix_size(x, transpose_x);
  const matrix_size y_size = is_y_vector ? matrix_size{.rows = y[0], .columns = 1} : read_matrix_size(y, transpose_y);
  if (!are_compatible_sizes(x_size.columns, y_size.rows))
    return "x has " + describe(x_size.columns) + " columns, y " + describe(y_size.rows) + " rows";

  shape product;
  const std::array batch_shapes{drop_matrix_dimensions(x), drop_matrix_dimensions(y)};
  if (const shape_error error = broadcast(batch_shapes, product)) return error;
  if (!is_x_vector) product.add(x_size.rows);
  if (!is_y_vector) product.add(y_size.columns);
  result = product;
  return {};
}

// --- Einsum

namespace {

// The parts of an equation such as "ij,jk->ik". Each letter names a dimension.
struct einsum_equation {
  text inputs[2];                               // The second one is empty if there is only one operand.
  text output;
  bool has_two_inputs;
};

// Splits an equation without blanks. The result refers to its text. Without an arrow, the output is a scalar.
einsum_equation split_equation(text equation) {
  const size_t arrow = equation.find("->");
  const text input_list = equation.substr(0, arrow);
  const size_t comma = input_list.find(',');
  einsum_equation parts{.inputs = {input_list.substr(0, comma)}, .output = {}, .has_two_inputs = comma != text::npos};
  if (parts.has_two_inputs) parts.inputs[1] = input_list.substr(comma + 1);
  if (arrow != text::npos) parts.output = equation.substr(arrow + 2);
  return parts;
}

bool is_dimension_letter(char c) { return c >= 'a' && c <= 'z'; }

// The size of the dimension that each letter names in an operand. Letters that the operand doesn't have are nullopt.
class letter_sizes {
 public:
  std::optional<int64_t>& operator[](char letter) { return sizes_[static_cast<size_t>(letter - 'a')]; }
  std::optional<int64_t> operator[](char letter) const { return sizes_[static_cast<size_t>(letter - 'a')]; }

 private:
  static constexpr size_t letter_count = 26;
  std::array<std::optional<int64_t>, letter_count> sizes_;
};

std::string letter_size_error(char letter, int64_t size, int64_t other_size) {
  return std::string(1, letter) + " is both " + describe(size) + " and " + describe(other_size);
}

// Reads the sizes of x, whose dimensions are named by `letters`. A letter that occurs twice selects a diagonal.
shape_error read_letter_sizes(text letters, const shape& x, letter_sizes& sizes) {
  if (letters.size() != x.rank) return std::string(letters) + " does not name the dimensions of " + describe(x);
  for (size_t i = 0; i < x.rank; ++i) {
    const char letter = letters[i];
    if (!is_dimension_letter(letter)) return "dimensions are named by letters from a to z";
    std::optional<int64_t>& size = sizes[letter];
    if (size && !are_compatible_sizes(*size, x[i])) return letter_size_error(letter, *size, x[i]);
    size = size ? merge_sizes(*size, x[i]) : x[i];
  }
  return {};
}

// Checks that letter i of the output occurs in an input, and not before in the output.
shape_error check_output_letter(const einsum_equation& equation, size_t i) {
  const char letter = equation.output[i];
  const bool is_input_letter = equation.inputs[0].find(letter) != text::npos ||
                               equation.inputs[1].find(letter) != text::npos;
  if (!is_dimension_letter(letter) || !is_input_letter) return "no value has " + std::string(1, letter);
  if (equation.output.find(letter) != i) return "the result has " + std::string(1, letter) + " twice";
  return {};
}

// Checks that dimensions with the same letter have the same size in both inputs. A size of 1 is broadcast if the output
// has the dimension.
shape_error check_shared_letters(text output_letters, const letter_sizes& first_sizes,
                                 const letter_sizes& second_sizes) {
  for (char letter = 'a'; letter <= 'z'; ++letter) {
    const std::optional<int64_t> first_size = first_sizes[letter], second_size = second_sizes[letter];
    if (!first_size || !second_size || are_compatible_sizes(*first_size, *second_size)) continue;
    const bool is_output_letter = output_letters.find(letter) != text::npos;
    const bool is_broadcast = is_output_letter && (*first_size == 1 || *second_size == 1);
    if (!is_broadcast) return letter_size_error(letter, *first_size, *second_size);
  }
  return {};
}

// Returns the size of an output dimension from its sizes in the inputs. At least one input has the dimension.
int64_t infer_output_size(std::optional<int64_t> first_size, std::optional<int64_t> second_size) {
  if (!second_size) return *first_size;
  if (!first_size) return *second_size;
  if (*first_size < 0 || *second_size < 0) return shape::unknown;
  return *first_size == 1 ? *second_size : *first_size;
}

}  // namespace

// Shape rule of the operator `einsum`, for one or two tensors. In the equation "ij,jk->ik", a matrix product, each
// letter names a dimension. Letters of both inputs must have the same size, and letters that the output doesn't have
// are summed. The output has the sizes of its letters. Returns an error text, or an empty text on success.
shape_error einsum(shapes values, text equation, shape& result) {
  constexpr size_t max_equation_length = 100;
  if (values.size() > 2) return "there are " + std::to_string(values.size()) + " values, not one or two";
  if (equation.size() > max_equation_length) return "the equation is too long";
  const auto describe_error = [&](const std::string& error) {
    return "equation \"" + std::string(equation) + "\": " + error;
  };
  std::string equation_without_blanks(equation);
  std::erase(equation_without_blanks, ' ');
  const einsum_equation parts = split_equation(equation_without_blanks);
  const bool has_two_values = values.size() == 2;
  if (parts.has_two_inputs != has_two_values)
    return describe_error("it does not name " + std::to_string(values.size()) + " values");

  letter_sizes first_sizes, second_sizes;
  if (const shape_error error = read_letter_sizes(parts.inputs[0], values[0], first_sizes))
    return describe_error(error);
  if (has_two_values)
    if (const shape_error error = read_letter_sizes(parts.inputs[1], values[1], second_sizes))
      return describe_error(error);

  for (size_t i = 0; i < parts.output.size(); ++i) {
    if (const shape_error error = check_output_letter(parts, i)) return describe_error(error);
    if (i == shape::capacity) return std::string(too_many_dimensions);
  }
  if (const shape_error error = check_shared_letters(parts.output, first_sizes, second_sizes))
    return describe_error(error);

  shape product;
  for (char letter : parts.output) product.add(infer_output_size(first_sizes[letter], second_sizes[letter]));
  result = product;
  return {};
}

// --- Attention

// Checks that an operand of the attention agrees with `reference`, the query or key, in dimension `dim`, and with the
// query in all batch dimensions.
static shape_error check_attention_operand(text name, const shape& x, const shape& query, size_t dim,
                                           const shape& reference) {
  const size_t row_dim = query.rank - size_t{2}, column_dim = query.rank - size_t{1};
  shape expected_shape = query;
  expected_shape[row_dim] = shape::unknown;
  expected_shape[column_dim] = shape::unknown;
  expected_shape[dim] = reference[dim];
  if (are_compatible_shapes(x, expected_shape)) return {};
  return std::string(name) + " " + describe(x) + " does not go with " + describe(reference);
}

// Shape rule of attention. `query` is [..., L, E], `key` is [..., S, E], and `value` is [..., S, Ev]: L queries are
// compared with S keys, and the result [..., L, Ev] contains weighted means of the values. `attn_mask` masks the
// scores, which are [..., L, S], or is null. Returns an error text, or an empty text on success.
shape_error scaled_dot_product_attention(const shape& query, const shape& key, const shape& value,
                                         const shape* attn_mask, shape& result) {
  if (query.rank < 2) return wrong_shape_error("query", query, "[..., L, E]");
  const size_t row_dim = query.rank - size_t{2}, column_dim = query.rank - size_t{1};
  // `key` must have as many columns as `query`, and `value` as many rows as `key`: these are the last two arguments.
  // Both must have the batch dimensions of `query`, the third argument.
  if (const shape_error error = check_attention_operand("key", key, query, column_dim, query)) return error;
  if (const shape_error error = check_attention_operand("value", value, query, row_dim, key)) return error;
  if (attn_mask) {
    // The mask may be broadcast, but must not enlarge the scores, which have a row for each query and a column for each
    // key.
    shape scores = query;
    scores[column_dim] = key[row_dim];
    shape masked_scores;
    if (const shape_error error = broadcast(std::array{scores, *attn_mask}, masked_scores))
      return "attn_mask: " + error;
    if (!are_compatible_shapes(masked_scores, scores))
      return wrong_shape_error("attn_mask", *attn_mask, describe(scores));
  }
  shape output = query;
  for (size_t i = 0; i < row_dim; ++i) output[i] = merge_sizes(merge_sizes(query[i], key[i]), value[i]);
  output[column_dim] = value[column_dim];
  result = output;
  return {};
}

// --- Normalization and reductions

shape_error batch_norm(const shape& x, const shape& mean, const shape& variance, const shape* gamma, const shape* beta,
                       shape& result) {
  return check_per_channel_operands(x, {{"mean", &mean}, {"variance", &variance},
                                        {"gamma", gamma, single_element::accepted},
                                        {"beta", beta, single_element::accepted}}, result);
}

shape_error instance_norm(const shape& x, const shape* gamma, const shape* beta, shape& result) {
  return check_per_channel_operands(
      x, {{"gamma", gamma, single_element::accepted}, {"beta", beta, single_element::accepted}}, result);
}

// Shape rule of the operator `layer_norm`, whose result has the shape of x. `gamma` and `beta`, the scale and the
// offset, may be null. Otherwise, they need one value for each position in the normalized dimensions `axes`, or a
// single value. Returns an error text, or an empty text on success.
shape_error layer_norm(const shape& x, const shape* gamma, const shape* beta, int_span axes, shape& result) {
  std::bitset<shape::capacity> normalized_axes;             // none if the list is omitted
  if (axes.is_given())
    if (const shape_error error = check_and_mark_axes("axes", axes, x.rank, normalized_axes)) return error;
  shape normalized_shape;
  for (size_t i = 0; i < x.rank; ++i)
    if (normalized_axes[i]) normalized_shape.add(x[i]);
  const int64_t parameter_count = count_elements(normalized_shape.sizes());
  if (const shape_error error = check_element_count("gamma", gamma, parameter_count, single_element::accepted))
    return error;
  if (const shape_error error = check_element_count("beta", beta, parameter_count, single_element::accepted))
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
  for (size_t i = 0; i < x.rank; ++i) {
    if (!reduced_axes[i]) remaining.add(x[i]);
    else if (keep_dims) remaining.add(1);
  }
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

// Shape rule of one direction of a recurrent layer. x is [time steps T, batch B, inputs I], and the state has H values.
// The weights of all gates are concatenated: `weight_ih`, for the input, is [gates * H, I], and `weight_hh`, for the
// previous state, is [gates * H, H]. `gates` is 1 for a simple recurrent layer, 3 for a GRU and 4 for an LSTM. `bias`
// and `input_bias` may be null.
//
// Sets results[0] to the shape of the output, which has all time steps or only the last one, and the other results to
// that of the last state. Returns an error text, or an empty text on success.
shape_error recurrent(const shape& x, const shape& initial_h, const shape& weight_ih, const shape& weight_hh,
                      const shape* bias, const shape* input_bias, int64_t gates, bool output_sequence,
                      std::span<shape> results) {
  if (x.rank != 3) return wrong_shape_error("x", x, "[T, B, I]");
  const int64_t steps = x[0], batch = x[1], input_size = x[2];
  if (initial_h.rank != 2 || !are_compatible_sizes(initial_h[0], batch))
    return wrong_shape_error("initial_h", initial_h, "[" + describe(batch) + ", H]");
  const int64_t hidden_size = initial_h[1];
  const int64_t weight_rows = multiply_sizes(hidden_size, gates);
  const auto check_weight_shape = [&](text name, const shape& weight, int64_t columns) -> shape_error {
    if (are_compatible_shapes(weight, {weight_rows, columns})) return {};
    std::string error = wrong_shape_error(name, weight, "[" + describe(weight_rows) + ", " + describe(columns) + "]");
    // The number of rows follows from initial_h, which may be wrong instead of the weight.
    const bool has_wrong_rows = weight.rank == 2 && !are_compatible_sizes(weight[0], weight_rows);
    if (has_wrong_rows) error += ", as initial_h has " + describe(hidden_size) + " columns per direction";
    return error;
  };
  if (const shape_error error = check_weight_shape("weight_ih", weight_ih, input_size)) return error;
  if (const shape_error error = check_weight_shape("weight_hh", weight_hh, hidden_size)) return error;
  if (const shape_error error = check_element_count("bias", bias, weight_rows)) return error;
  if (const shape_error error = check_element_count("input_bias", input_bias, weight_rows)) return error;

  const int64_t output_batch = merge_sizes(batch, initial_h[0]);
  results[0] = {output_sequence ? steps : 1, output_batch, hidden_size};
  for (shape& last_state : results.subspan(1)) last_state = {output_batch, hidden_size};
  return {};
}

// Shape rule of an LSTM layer, whose input x is [time steps, batch, inputs]. `initial_h` and `initial_c` are the
// initial hidden state and cell state, both [batch, H]. A bidirectional layer also processes the time steps in reverse
// order, with the weights `backward`. Each direction then has one half of the H columns.
//
// Sets `results` to the shapes of the output (the hidden states of all time steps if `output_sequence` is set,
// otherwise only the last one), of the last hidden state, and of the last cell state. Returns an error text, or an
// empty text on success.
shape_error lstm(const shape& x, const shape& initial_h, const shape& initial_c, const lstm_weights& forward,
                 const lstm_weights& backward, bool bidirectional, bool output_sequence, std::span<shape> results) {
  if (initial_h.rank != 2) return wrong_shape_error("initial_h", initial_h, "[B, H]");
  if (!are_compatible_shapes(initial_c, initial_h))
    return wrong_shape_error("initial_c", initial_c, describe(initial_h));
  const int64_t state_columns = initial_h[1];
  shape state_per_direction = initial_h;
  if (bidirectional) {
    if (!backward.ih || !backward.hh) return "weight_ih_back and weight_hh_back are needed for both directions";
    const bool has_bias = forward.bias != nullptr, has_backward_bias = backward.bias != nullptr;
    if (has_bias != has_backward_bias) return "bias and bias_back belong together";
    // The states of both directions are concatenated.
    if (state_columns >= 0) {
      if (state_columns % 2 != 0)
        return "the states of both directions can't share " + describe(state_columns) + " columns";
      state_per_direction[1] = state_columns / 2;
    }
  }

  const auto infer_direction = [&](const lstm_weights& weights) {
    constexpr int64_t gates = 4;
    const shape* const input_bias = nullptr;                // Only GRUs have a second bias.
    return recurrent(x, state_per_direction, *weights.ih, *weights.hh, weights.bias, input_bias, gates, output_sequence,
                     results);
  };
  if (const shape_error error = infer_direction(forward)) return error;
  if (bidirectional)
    if (const shape_error error = infer_direction(backward)) return "backward: " + error;
  // `recurrent` has set the columns of a single direction. The results contain those of all directions.
  for (shape& output : results) {
    const size_t last_dim = output.rank - size_t{1};
    output[last_dim] = state_columns;
  }
  return {};
}

// --- Quantized data

shape_error quantize(const shape& input, const shape& scale, const shape* zero_point, std::optional<int64_t> axis,
                     shape& result) {
  int64_t scale_count = 1;                      // Without an axis, all elements have the same scale.
  if (axis) {
    const auto dim = normalize_axis(*axis, input.rank);
    if (!dim) return axis_out_of_range_error("axis", *axis, input.rank);
    scale_count = input[*dim];
  }
  if (const shape_error error = check_element_count("scale", &scale, scale_count)) return error;
  if (const shape_error error = check_element_count("zero_point", zero_point, scale_count)) return error;
  return copy_shape(input, result);
}

static bool is_empty(const shape& x) { return std::ranges::find(x.sizes(), 0) != x.sizes().end(); }

// Checks the scales or offsets of blocks, each of which belongs to a part of `data`. The operand may be null.
static shape_error check_block_operand(text name, const shape* operand, const shape& data) {
  if (!operand) return {};
  if (operand->rank != data.rank)
    return std::string(name) + " " + describe(*operand) + " has another rank than data " + describe(data);
  if (is_empty(*operand)) return std::string(name) + " is empty";
  return {};
}

shape_error constexpr_blockwise_shift_scale(const shape& data, const shape& scale, const shape* offset, shape& result) {
  if (const shape_error error = check_block_operand("scale", &scale, data)) return error;
  if (const shape_error error = check_block_operand("offset", offset, data)) return error;
  return copy_shape(data, result);
}

shape_error constexpr_affine_dequantize(const shape& data, const shape& zero_point, const shape& scale, int64_t axis,
                                        shape& result) {
  const auto dim = normalize_axis(axis, data.rank);
  const bool are_both_scalars = zero_point.rank == 0 && scale.rank == 0;
  if (!are_both_scalars && !dim) return axis_out_of_range_error("axis", axis, data.rank);
  if (zero_point.rank > 0)
    if (const shape_error error = check_element_count("zero_point", &zero_point, data[*dim])) return error;
  if (scale.rank > 0)
    if (const shape_error error = check_element_count("scale", &scale, data[*dim])) return error;
  return copy_shape(data, result);
}

// Shape rule of the operator `constexpr_lut_to_dense`, which replaces each index by an entry of the lookup table `lut`.
// The last dimension of `lut` is the length of an entry. If entries are vectors, they lie along the dimension
// `vector_axis`, which grows by this factor. Returns an error text, or an empty text on success.
shape_error constexpr_lut_to_dense(const shape& indices, const shape& lut, std::optional<int64_t> vector_axis,
                                   shape& result) {
  if (lut.rank == 0 || is_empty(lut)) return wrong_shape_error("lut", lut, "a table");
  const int64_t vector_length = lut.sizes().back();
  if (!vector_axis) {
    if (vector_length > 1) return "vector_axis is needed for vectors of " + describe(vector_length);
    return copy_shape(indices, result);
  }
  // Each index is replaced by a vector.
  const auto dim = normalize_axis(*vector_axis, indices.rank);
  if (!dim) return axis_out_of_range_error("vector_axis", *vector_axis, indices.rank);
  shape dense = indices;
  dense[*dim] = multiply_sizes(indices[*dim], vector_length);
  result = dense;
  return {};
}

shape_error constexpr_sparse_to_dense(const shape& mask, int64_t mask_width, shape& result) {
  const int64_t mask_word_count = count_elements(mask.sizes());
  const int64_t element_count = count_elements(result.sizes());
  if (element_count < 0 || !are_compatible_sizes(mask_word_count, velt::ceil_div(element_count, mask_width)))
    return "mask " + describe(mask) + " does not hold a bit for each element of " + describe(result);
  return {};
}

// The shapes of a tensor that `kbit_quantize` has quantized.
struct kbit_shapes {
  shape packed_values;                          // bytes, with the values of a row packed without gaps
  shape scales;                                 // one scale for each group of elements
};

// Infers the shapes that `kbit_quantize` produces for x. Values with `bits` bits each are packed into bytes along the
// last dimension. Along the dimension `axis`, `group_size` values share a scale; 0 means that all of them share one.
//
// For example, x [8, 32] with bits = 4, group_size = 16 and axis = 1 has packed values [8, 16] and scales [8, 2].
// Negative sizes are unknown. Returns an error text, or an empty text on success.
static shape_error infer_kbit_shapes(const shape& x, int64_t bits, int64_t group_size, int64_t axis,
                                     kbit_shapes& quantized) {
  const auto grouped_dim = normalize_axis(axis, x.rank);
  if (!grouped_dim) return axis_out_of_range_error("axis", axis, x.rank);
  if (bits < 1 || bits > 8) return "bits is " + std::to_string(bits) + ", not 1 to 8";
  if (group_size < 0) return "group_size is " + std::to_string(group_size);

  const size_t last_dim = x.rank - size_t{1};
  quantized.packed_values = x;
  if (x[last_dim] >= 0) {
    const int128 row_bits = int128{x[last_dim]} * bits;
    quantized.packed_values[last_dim] = saturate((row_bits + 7) / 8);
  }
  quantized.scales = x;
  int64_t& group_count = quantized.scales[*grouped_dim];
  if (group_size == 0) group_count = 1;
  else if (group_count >= 0) group_count = velt::ceil_div(group_count, group_size);
  return {};
}

shape_error kbit_quantize(const shape& x, int64_t bits, int64_t group_size, int64_t axis, std::span<shape> results) {
  kbit_shapes quantized;
  if (const shape_error error = infer_kbit_shapes(x, bits, group_size, axis, quantized)) return error;
  results[0] = quantized.packed_values;
  std::ranges::fill(results.subspan(1), quantized.scales);
  return {};
}

// Shape rule of the operator `kbit_dequantize`, the inverse of `kbit_quantize`. The program states the shape of the
// result, `output_shape`. The function infers which shapes a tensor of this shape has after quantization, and compares
// them with the packed values x, their scales and their zero points, which may be null. A value has `bits` bits, and
// `group_size` values along the dimension `axis` share a scale. Returns an error text, or an empty text on success.
shape_error kbit_dequantize(const shape& x, const shape& scale, const shape* zero_point, int64_t bits,
                            int64_t group_size, int64_t axis, int_span output_shape, shape& result) {
  int64_t sizes[shape::capacity];                        // In `output_shape`, -1 stands for an unknown size.
  for (size_t i = 0; i < output_shape.size() && i < shape::capacity; ++i)
    sizes[i] = output_shape[i] == -1 ? unknown_value : output_shape[i];
  shape dense_shape;
  // The shape rule of the operator `fill` converts the list to a shape, and rejects lists that are too long.
  if (const shape_error error = fill({sizes, output_shape.size()}, dense_shape)) return error;
  kbit_shapes quantized;
  if (const shape_error error = infer_kbit_shapes(dense_shape, bits, group_size, axis, quantized)) return error;
  if (!are_compatible_shapes(x, quantized.packed_values))
    return wrong_shape_error("x", x, describe(quantized.packed_values));
  if (!are_compatible_shapes(scale, quantized.scales))
    return wrong_shape_error("scale", scale, describe(quantized.scales));
  if (zero_point && !are_compatible_shapes(*zero_point, quantized.scales))
    return wrong_shape_error("zero_point", *zero_point, describe(quantized.scales));
  result = dense_shape;
  return {};
}

}  // namespace QEF::shape_rules
