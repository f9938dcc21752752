#include "qef/shape_rules_layers.h"

#include "qef/shape_rules.h"

#include <iterator>

namespace QEF::shape_rules {
namespace {

// An operand that holds so many values, in whatever shape, or one where that is allowed.
problem check_values(text name, const shape* operand, int64_t wanted, bool or_one = false) {
  if (!operand) return {};
  const int64_t n = count(operand->sizes());
  if (may_equal(n, wanted) || (or_one && n == 1)) return {};
  return std::string(name) + " needs " + print(wanted) + " values, not " + print(n);
}

struct values { text name; const shape* operand; bool or_one; };

problem check_channels(const shape& x, std::initializer_list<values> operands, shape& result) {
  if (x.rank < 2) return wrong_rank("x", x, "[N, C, ...]");
  for (const auto& [name, operand, or_one] : operands)
    if (const problem found = check_values(name, operand, x[1], or_one)) return found;
  return same(x, result);
}

shape leading(const shape& x, size_t dropped) {
  shape rest;
  for (size_t i = 0; i + dropped < x.rank; ++i) rest.add(x[i]);
  return rest;
}

}  // namespace

problem prelu(const shape& x, const shape& alpha, shape& result) {
  return check_channels(x, {{"alpha", &alpha, false}}, result);
}

problem softplus_parametric(const shape& x, const shape& alpha, const shape& beta, shape& result) {
  return check_channels(x, {{"alpha", &alpha, false}, {"beta", &beta, false}}, result);
}

// --- Products

problem linear(const shape& x, const shape& weight, const shape* bias, shape& result) {
  if (x.rank == 0) return "x has no dimensions";
  if (weight.rank != 2) return wrong_rank("weight", weight, "[N, K]");
  const int64_t columns = x[x.rank - size_t{1}];
  if (!may_equal(columns, weight[1])) return "x has " + print(columns) + " columns, weight " + print(weight[1]);
  if (const problem found = check_values("bias", bias, weight[0])) return found;
  shape product = x;
  product[x.rank - size_t{1}] = weight[0];
  result = product;
  return {};
}

problem matmul(const shape& x, const shape& y, bool transpose_x, bool transpose_y, shape& result) {
  if (x.rank == 0 || y.rank == 0) return "x and y need at least one dimension";
  const bool x_is_row = x.rank == 1, y_is_column = y.rank == 1;
  const size_t x_last = x.rank - size_t{1}, y_last = y.rank - size_t{1};
  const int64_t columns = x_is_row || !transpose_x ? x[x_last] : x[x_last - 1];
  const int64_t rows = y_is_column || transpose_y ? y[y_last] : y[y_last - 1];
  if (!may_equal(columns, rows)) return "x has " + print(columns) + " columns, y " + print(rows) + " rows";
  shape product;
  if (const problem found = join(std::array{leading(x, 2), leading(y, 2)}, product)) return found;
  if (!x_is_row) product.add(transpose_x ? x[x_last] : x[x_last - 1]);
  if (!y_is_column) product.add(transpose_y ? y[y_last - 1] : y[y_last]);
  result = product;
  return {};
}

problem einsum(shapes values, text equation, shape& result) {
  const auto wrong = [&](const std::string& text) { return "equation \"" + std::string(equation) + "\": " + text; };
  if (values.size() > 2) return "there are " + std::to_string(values.size()) + " values, not one or two";
  if (equation.size() > 100) return "the equation is too long";
  std::string letters;                                       // without blanks: "ij,jk->ik"
  std::ranges::copy_if(equation, std::back_inserter(letters), [](char c) { return c != ' '; });
  const size_t arrow = std::min(letters.find("->"), letters.size());      // without one, everything is summed
  const text output = text(letters).substr(std::min(arrow + 2, letters.size()));
  const size_t comma = std::min(letters.find(','), arrow);
  const text inputs[] = {text(letters).substr(0, comma),
                         comma < arrow ? text(letters).substr(comma + 1, arrow - comma - 1) : text()};
  if ((values.size() == 2) != (comma < arrow))
    return wrong("it does not name " + std::to_string(values.size()) + " values");

  std::array<std::array<std::optional<int64_t>, 2>, 26> sizes;  // of each letter, in each value
  for (size_t v = 0; v < values.size(); ++v) {
    const shape& x = values[v];
    if (inputs[v].size() != x.rank)
      return wrong(std::string(inputs[v]) + " does not name the dimensions of " + print(x));
    for (size_t i = 0; i < x.rank; ++i) {
      const char letter = inputs[v][i];
      if (letter < 'a' || letter > 'z') return wrong("dimensions are named by letters from a to z");
      auto& size = sizes[static_cast<size_t>(letter - 'a')][v];
      if (size && !may_equal(*size, x[i]))
        return wrong(std::string(1, letter) + " is both " + print(*size) + " and " + print(x[i]));
      size = size ? common(*size, x[i]) : x[i];
    }
  }
  shape product;
  for (size_t i = 0; i < output.size(); ++i) {
    const char letter = output[i];
    if (letter < 'a' || letter > 'z' || inputs[0].find(letter) + inputs[1].find(letter) == 2 * text::npos)
      return wrong("no value has " + std::string(1, letter));
    if (output.find(letter) != i) return wrong("the result has " + std::string(1, letter) + " twice");
    if (!product.add(0)) return std::string(too_many_dimensions);
  }
  for (size_t l = 0; l < sizes.size(); ++l) {
    const auto [a, b] = sizes[l];
    const char letter = static_cast<char>('a' + l);
    const size_t place = output.find(letter);
    if (a && b && !may_equal(*a, *b) && (place == text::npos || (*a != 1 && *b != 1)))
      return wrong(std::string(1, letter) + " is both " + print(*a) + " and " + print(*b));
    if (place != text::npos)
      product[place] = a && b ? (*a < 0 || *b < 0 ? shape::unknown : *a == 1 ? *b : *a) : a ? *a : *b;
  }
  result = product;
  return {};
}

problem scaled_dot_product_attention(const shape& query, const shape& key, const shape& value, const shape* attn_mask,
                                     shape& result) {
  if (query.rank < 2) return wrong_rank("query", query, "[..., L, E]");
  const size_t rows = query.rank - size_t{2}, columns = rows + 1;
  const auto check = [&](text name, const shape& x, size_t at, const shape& like) -> problem {
    bool fits = x.rank == query.rank && may_equal(x[at], like[at]);
    for (size_t i = 0; fits && i < rows; ++i) fits = may_equal(x[i], query[i]);
    return fits ? problem() : std::string(name) + " " + print(x) + " does not go with " + print(like);
  };
  if (const problem found = check("key", key, columns, query)) return found;
  if (const problem found = check("value", value, rows, key)) return found;
  shape scores = query, masked, attended = query;
  scores[columns] = key[rows];
  if (attn_mask) {
    if (const problem found = join(std::array{scores, *attn_mask}, masked)) return "attn_mask: " + found;
    if (!std::ranges::equal(masked.sizes(), scores.sizes(), may_equal))
      return wrong_rank("attn_mask", *attn_mask, print(scores));
  }
  for (size_t i = 0; i < rows; ++i) attended[i] = common(common(query[i], key[i]), value[i]);
  attended[columns] = value[columns];
  result = attended;
  return {};
}

// --- Normalization and reductions

problem batch_norm(const shape& x, const shape& mean, const shape& variance, const shape* gamma, const shape* beta,
                   shape& result) {
  return check_channels(
      x, {{"mean", &mean, false}, {"variance", &variance, false}, {"gamma", gamma, true}, {"beta", beta, true}},
      result);
}

problem instance_norm(const shape& x, const shape* gamma, const shape* beta, shape& result) {
  return check_channels(x, {{"gamma", gamma, true}, {"beta", beta, true}}, result);
}

problem layer_norm(const shape& x, const shape* gamma, const shape* beta, ints axes, shape& result) {
  std::bitset<shape::capacity> normalized;
  if (axes.given())
    if (const problem found = mark_axes("axes", axes, x.rank, normalized)) return found;
  shape positions;
  for (size_t i = 0; i < x.rank; ++i)
    if (normalized[i]) positions.add(x[i]);
  for (const auto& [name, operand, or_one] : {values{"gamma", gamma, true}, values{"beta", beta, true}})
    if (const problem found = check_values(name, operand, count(positions.sizes()), or_one)) return found;
  return same(x, result);
}

problem local_response_norm(const shape& x, int64_t size, shape& result) {
  if (x.rank < 2) return wrong_rank("x", x, "[N, C, ...]");
  if (size < 1) return "size is " + std::to_string(size) + ", not 1 or more";
  return same(x, result);
}

problem reduce(const shape& x, ints axes, bool keep_dims, shape& result) {
  std::bitset<shape::capacity> reduced;
  if (const problem found = mark_axes("axes", axes, x.rank, reduced)) return found;
  shape rest;
  for (size_t i = 0; i < x.rank; ++i)
    if (!reduced[i] || keep_dims) rest.add(reduced[i] ? 1 : x[i]);
  result = rest;
  return {};
}

problem reduce_arg(const shape& x, int64_t axis, bool keep_dims, shape& result) {
  if (!find_axis(axis, x.rank)) return outside("axis", axis, x.rank);
  return reduce(x, ints(&axis, 1), keep_dims, result);
}

problem topk(const shape& x, int64_t k, int64_t axis, std::span<shape> results) {
  const auto at = find_axis(axis, x.rank);
  if (!at) return outside("axis", axis, x.rank);
  if (k < 1 || (x[*at] >= 0 && k > x[*at]))
    return "k is " + std::to_string(k) + ", the axis has " + print(x[*at]) + " elements";
  shape best = x;
  best[*at] = k;
  std::ranges::fill(results, best);
  return {};
}

// --- Recurrent layers

problem recurrent(const shape& x, const shape& initial_h, const shape& weight_ih, const shape& weight_hh,
                  const shape* bias, const shape* input_bias, int64_t gates, bool output_sequence,
                  std::span<shape> results) {
  if (x.rank != 3) return wrong_rank("x", x, "[T, B, I]");
  if (initial_h.rank != 2 || !may_equal(initial_h[0], x[1]))
    return wrong_rank("initial_h", initial_h, "[" + print(x[1]) + ", H]");
  const int64_t hidden = initial_h[1], rows = hidden < 0 ? shape::unknown : narrow(wide{hidden} * gates);
  const auto check_weight = [&](text name, const shape& weight, int64_t columns) -> problem {
    if (weight.rank == 2 && may_equal(weight[0], rows) && may_equal(weight[1], columns)) return {};
    return wrong_rank(name, weight, "[" + print(rows) + ", " + print(columns) + "]");
  };
  if (const problem found = check_weight("weight_ih", weight_ih, x[2])) return found;
  if (const problem found = check_weight("weight_hh", weight_hh, hidden)) return found;
  if (const problem found = check_values("bias", bias, rows)) return found;
  if (const problem found = check_values("input_bias", input_bias, rows)) return found;
  const int64_t batch = common(x[1], initial_h[0]);
  results[0] = {output_sequence ? x[0] : 1, batch, hidden};
  for (shape& state : results.subspan(1)) state = {batch, hidden};
  return {};
}

problem lstm(const shape& x, const shape& initial_h, const shape& initial_c, const lstm_weights& forward,
             const lstm_weights& backward, bool bidirectional, bool output_sequence, std::span<shape> results) {
  if (initial_h.rank != 2) return wrong_rank("initial_h", initial_h, "[B, H]");
  if (!std::ranges::equal(initial_c.sizes(), initial_h.sizes(), may_equal))
    return wrong_rank("initial_c", initial_c, print(initial_h));
  shape one_direction = initial_h;
  if (bidirectional) {
    if (!backward.ih || !backward.hh) return "weight_ih_back and weight_hh_back are needed for both directions";
    if (!forward.bias != !backward.bias) return "bias and bias_back belong together";
    if (initial_h[1] >= 0 && initial_h[1] % 2 != 0)
      return "the states of both directions can't share " + print(initial_h[1]) + " columns";
    if (initial_h[1] >= 0) one_direction[1] = initial_h[1] / 2;
  }
  const auto check = [&](const lstm_weights& weights) {
    return recurrent(x, one_direction, *weights.ih, *weights.hh, weights.bias, nullptr, 4, output_sequence, results);
  };
  if (const problem found = check(forward)) return found;
  if (bidirectional)
    if (const problem found = check(backward)) return "backward: " + found;
  for (shape& state : results) state[state.rank - size_t{1}] = initial_h[1];
  return {};
}

// --- Quantized data

problem quantize(const shape& input, const shape& scale, const shape* zero_point, std::optional<int64_t> axis,
                 shape& result) {
  const auto at = axis ? find_axis(*axis, input.rank) : std::nullopt;
  if (axis && !at) return outside("axis", *axis, input.rank);
  const int64_t wanted = at ? input[*at] : 1;
  if (const problem found = check_values("scale", &scale, wanted)) return found;
  if (const problem found = check_values("zero_point", zero_point, wanted)) return found;
  return same(input, result);
}

problem constexpr_blockwise_shift_scale(const shape& data, const shape& scale, const shape* offset, shape& result) {
  for (const auto& [name, operand] : {std::pair<text, const shape*>{"scale", &scale}, {"offset", offset}}) {
    if (!operand) continue;
    if (operand->rank != data.rank)
      return std::string(name) + " " + print(*operand) + " has another rank than data " + print(data);
    if (std::ranges::find(operand->sizes(), 0) != operand->sizes().end()) return std::string(name) + " is empty";
  }
  return same(data, result);
}

problem constexpr_affine_dequantize(const shape& data, const shape& zero_point, const shape& scale, int64_t axis,
                                    shape& result) {
  const auto at = find_axis(axis, data.rank);
  for (const auto& [name, operand] : {std::pair<text, const shape*>{"zero_point", &zero_point}, {"scale", &scale}}) {
    if (operand->rank == 0) continue;
    if (!at) return outside("axis", axis, data.rank);
    if (const problem found = check_values(name, operand, data[*at])) return found;
  }
  return same(data, result);
}

problem constexpr_lut_to_dense(const shape& indices, const shape& lut, std::optional<int64_t> vector_axis,
                               shape& result) {
  if (lut.rank == 0 || std::ranges::find(lut.sizes(), 0) != lut.sizes().end()) return wrong_rank("lut", lut, "a table");
  const int64_t length = lut[lut.rank - size_t{1}];
  const auto at = vector_axis ? find_axis(*vector_axis, indices.rank) : std::nullopt;
  if (vector_axis && !at) return outside("vector_axis", *vector_axis, indices.rank);
  if (!at && length > 1) return "vector_axis is needed for vectors of " + print(length);
  shape dense = indices;
  if (at) dense[*at] = dense[*at] < 0 || length < 0 ? shape::unknown : narrow(wide{dense[*at]} * length);
  result = dense;
  return {};
}

problem constexpr_sparse_to_dense(const shape& mask, int64_t mask_width, shape& result) {
  const int64_t words = count(mask.sizes()), elements = count(result.sizes());
  if (elements < 0 || !may_equal(words, elements / mask_width + (elements % mask_width != 0)))
    return "mask " + print(mask) + " does not hold a bit for each element of " + print(result);
  return {};
}

// The shapes of packed values and of scales for x.
static problem kbit_shapes(const shape& x, int64_t bits, int64_t group_size, int64_t axis, shape& packed,
                           shape& scales) {
  const auto at = find_axis(axis, x.rank);
  if (!at) return outside("axis", axis, x.rank);
  if (bits < 1 || bits > 8) return "bits is " + std::to_string(bits) + ", not 1 to 8";
  if (group_size < 0) return "group_size is " + std::to_string(group_size);
  packed = scales = x;
  int64_t &last = packed[x.rank - size_t{1}], &groups = scales[*at];
  if (last >= 0) last = narrow((wide{last} * bits + 7) / 8);
  if (group_size == 0) groups = 1;
  else if (groups >= 0) groups = groups / group_size + (groups % group_size != 0);
  return {};
}

problem kbit_quantize(const shape& x, int64_t bits, int64_t group_size, int64_t axis, std::span<shape> results) {
  shape packed, scales;
  if (const problem found = kbit_shapes(x, bits, group_size, axis, packed, scales)) return found;
  results[0] = packed;
  for (shape& scale : results.subspan(1)) scale = scales;
  return {};
}

problem kbit_dequantize(const shape& x, const shape& scale, const shape* zero_point, int64_t bits, int64_t group_size,
                        int64_t axis, ints output_shape, shape& result) {
  shape dense, packed, scales;
  int64_t sizes[shape::capacity];                        // -1 stands for one that is not known yet
  for (size_t i = 0; i < output_shape.size() && i < shape::capacity; ++i)
    sizes[i] = output_shape[i] == -1 ? at_run_time : output_shape[i];
  problem found = fill({sizes, output_shape.size()}, dense);
  if (!found) found = kbit_shapes(dense, bits, group_size, axis, packed, scales);
  if (found) return found;
  if (!std::ranges::equal(x.sizes(), packed.sizes(), may_equal)) return wrong_rank("x", x, print(packed));
  if (!std::ranges::equal(scale.sizes(), scales.sizes(), may_equal)) return wrong_rank("scale", scale, print(scales));
  if (zero_point && !std::ranges::equal(zero_point->sizes(), scales.sizes(), may_equal))
    return wrong_rank("zero_point", *zero_point, print(scales));
  result = dense;
  return {};
}

}  // namespace QEF::shape_rules
