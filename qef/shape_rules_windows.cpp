#include "qef/shape_rules_windows.h"

#include <cmath>

namespace QEF::shape_rules {
namespace {

// The window parameters of a convolution or pool. Strides and dilations have one value for each spatial dimension, and
// pads have two.
struct window_settings {
  int_span strides, dilations, pad;
  text pad_type;

  int64_t stride(size_t i) const { return strides.is_given() ? strides[i] : 1; }
  int64_t dilation(size_t i) const { return dilations.is_given() ? dilations[i] : 1; }
  int128 total_padding(size_t i) const {
    return is_custom() && pad.is_given() ? int128{pad[2 * i]} + pad[2 * i + 1] : 0;
  }
  bool is_same() const { return pad_type == "same" || pad_type == "same_lower"; }
  bool is_custom() const { return pad_type == "custom"; }
  bool has_known_type() const { return is_same() || is_custom() || pad_type == "valid"; }

  shape_error check_list_arguments(size_t spatial_rank) const {
    const struct { text name; int_span list; size_t count; int64_t min;
    } lists[] = {{"strides", strides, spatial_rank, 1},
                 {"dilations", dilations, spatial_rank, 1},
                 {"pad", pad, 2 * spatial_rank, 0}};
    for (const auto& [name, list, count, min] : lists) {
      if (!list.is_given()) continue;
      if (list.size() != count)
        return std::string(name) + " has " + std::to_string(list.size()) + " entries, " + std::to_string(count) +
               " are needed";
      for (size_t i = 0; i < count; ++i)
        if (list[i] < min) return std::string(name) + " holds " + std::to_string(list[i]);
    }
    return {};
  }
};

constexpr int64_t ceil_div(int64_t n, int64_t divisor) { return n / divisor + (n % divisor != 0); }

// Returns the number of input elements from the first to the last tap of a window, both included.
int128 window_span(int64_t kernel_size, int64_t dilation) { return (int128{kernel_size} - 1) * dilation + 1; }

shape_error check_weight(const shape& x, const shape& weight, text expected_shape) {
  if (x.rank < 2) return wrong_shape_error("x", x, "[N, C, ...]");
  if (weight.rank != x.rank) return wrong_shape_error("weight", weight, expected_shape);
  const auto windows = weight.sizes().subspan(2);
  if (std::ranges::find(windows, 0) != windows.end()) return "the windows of weight " + describe(weight) + " are empty";
  return {};
}

shape_error check_bias(const shape* bias, int64_t output_channels) {
  if (bias && !are_compatible_sizes(count_elements(bias->sizes()), output_channels))
    return wrong_shape_error("bias", *bias, "[" + describe(output_channels) + "]");
  return {};
}

std::string window_too_large_error(int64_t kernel_size, int64_t input_size) {
  return "a window of " + describe(kernel_size) + " does not fit into size " + describe(input_size) + " with its pads";
}

}  // namespace

shape_error conv(const shape& x, const shape& weight, const shape* bias, int_span strides, int_span dilations,
                 text pad_type, int_span pad, int64_t groups, shape& result) {
  const window_settings window{strides, dilations, pad, pad_type};
  shape_error error = check_weight(x, weight, "[O, C / groups, ...] for x " + describe(x));
  if (!error) error = window.check_list_arguments(x.rank - size_t{2});
  if (!error) error = check_bias(bias, weight[0]);
  if (error) return error;
  if (groups < 1) return "groups is " + std::to_string(groups);
  if (x[1] >= 0 && weight[1] >= 0 && int128{weight[1]} * groups != x[1])
    return "x has " + describe(x[1]) + " channels, weight " + describe(weight[1]) + " for each of " +
           std::to_string(groups) + " groups";
  if (weight[0] >= 0 && weight[0] % groups != 0)
    return describe(weight[0]) + " outputs can't be shared by " + std::to_string(groups) + " groups";

  shape out{x[0], weight[0]};
  for (size_t i = 2; i < x.rank; ++i) {
    const int64_t input_size = x[i], kernel_size = weight[i], stride = window.stride(i - 2);
    if (!window.has_known_type()) {
      out.add(i < result.rank ? result[i] : shape::unknown);
    } else if (window.is_same()) {
      out.add(input_size < 0 ? shape::unknown : ceil_div(input_size, stride));
    } else if (input_size < 0 || kernel_size < 0) {
      out.add(shape::unknown);
    } else {
      const int128 last_window_start =
          input_size + window.total_padding(i - 2) - window_span(kernel_size, window.dilation(i - 2));
      if (last_window_start < 0) return window_too_large_error(kernel_size, input_size);
      out.add(saturate(last_window_start / stride + 1));
    }
  }
  result = out;
  return {};
}

shape_error conv_transpose(const shape& x, const shape& weight, const shape* bias, int_span strides, int_span dilations,
                           text pad_type, int_span pad, int64_t groups, int_span output_shape, shape& result) {
  const window_settings window{strides, dilations, pad, pad_type};
  shape_error error = check_weight(x, weight, "[C, O / groups, ...] for x " + describe(x));
  if (!error) error = window.check_list_arguments(x.rank - size_t{2});
  if (error) return error;
  if (groups < 1) return "groups is " + std::to_string(groups);
  if (!are_compatible_sizes(x[1], weight[0]))
    return "x has " + describe(x[1]) + " channels, weight " + describe(weight[0]);
  if (x[1] >= 0 && x[1] % groups != 0)
    return describe(x[1]) + " channels can't be shared by " + std::to_string(groups) + " groups";
  const int64_t output_channels = weight[1] < 0 ? shape::unknown : saturate(int128{weight[1]} * groups);
  if (const shape_error bias_error = check_bias(bias, output_channels)) return bias_error;
  if (output_shape.is_given() && output_shape.size() != x.rank)
    return "output_shape has " + std::to_string(output_shape.size()) + " entries, " + std::to_string(x.rank) +
           " are needed";

  shape output{x[0], output_channels};
  for (size_t i = 2; i < x.rank; ++i) {
    const int64_t input_size = x[i], kernel_size = weight[i], stride = window.stride(i - 2);
    if (!window.has_known_type()) {
      output.add(i < result.rank ? result[i] : shape::unknown);
    } else if (input_size < 0 || (kernel_size < 0 && !window.is_same())) {
      output.add(shape::unknown);
    } else {
      const int128 output_size = window.is_same() ? int128{input_size} * stride
                                                  : (int128{input_size} - 1) * stride +
                                                        window_span(kernel_size, window.dilation(i - 2)) -
                                                        window.total_padding(i - 2);
      if (output_size < 0) return "the pads take more than the result has in dimension " + std::to_string(i);
      output.add(saturate(output_size));
    }
  }
  for (size_t i = 0; output_shape.is_given() && i < x.rank; ++i) {
    const int64_t max_extra_size = i < 2 ? 0 : window.stride(i - 2) - 1;
    if (output[i] >= 0 && (output_shape[i] < output[i] || output_shape[i] > output[i] + int128{max_extra_size}))
      return "output_shape asks for size " + std::to_string(output_shape[i]) + " where " + describe(output[i]) +
             " results";
    if (output[i] < 0 && i >= 2 && output_shape[i] >= 0)
      return "output_shape is for known sizes, dimension " + std::to_string(i) + " is open";
    if (output[i] >= 0) output[i] = output_shape[i];
  }
  result = output;
  return {};
}

shape_error conv_grad(const shape& dy, const shape& x, const shape& weight, bool has_input_grad, bool has_weight_grad,
                      bool has_bias_grad, int_span strides, int_span dilations, text pad_type, int_span pad,
                      int64_t groups, std::span<shape> results) {
  shape forward_result = dy;
  if (const shape_error error = conv(x, weight, nullptr, strides, dilations, pad_type, pad, groups, forward_result))
    return error;
  if (!std::ranges::equal(forward_result.sizes(), dy.sizes(), are_compatible_sizes))
    return wrong_shape_error("dy", dy, describe(forward_result));
  const size_t gradient_count = size_t{has_input_grad} + has_weight_grad + has_bias_grad;
  if (results.size() != gradient_count)
    return std::to_string(gradient_count) + " gradients are enabled, there are " + std::to_string(results.size()) +
           " results";
  size_t next = 0;
  if (has_input_grad) results[next++] = x;
  if (has_weight_grad) results[next++] = weight;
  if (has_bias_grad) results[next++] = {weight[0]};
  return {};
}

shape_error pool(const shape& x, int_span kernel_sizes, int_span strides, text pad_type, int_span pad, bool ceil_mode,
                 shape& result) {
  const window_settings window{strides, {}, pad, pad_type};
  if (x.rank < 3) return wrong_shape_error("x", x, "[N, C, ...] with something to pool");
  const size_t spatial_rank = x.rank - size_t{2};
  if (const shape_error error = window.check_list_arguments(spatial_rank)) return error;
  if (kernel_sizes.size() != spatial_rank)
    return "kernel_sizes has " + std::to_string(kernel_sizes.size()) + " entries, " + std::to_string(spatial_rank) +
           " are needed";

  shape out{x[0], x[1]};
  for (size_t i = 0; i < spatial_rank; ++i) {
    const int64_t input_size = x[i + 2], kernel_size = kernel_sizes[i], stride = window.stride(i);
    if (kernel_size < 1) return "kernel_sizes holds " + std::to_string(kernel_size);
    const int64_t declared = result.rank == x.rank ? result[i + 2] : shape::unknown;
    if (input_size < 0) {
      out.add(shape::unknown);
    } else if (declared >= 0 || !window.has_known_type()) {
      out.add(declared);
    } else if (window.is_same()) {
      out.add(ceil_div(input_size, stride));
    } else {
      // With `ceil_mode`, the last window may extend beyond the padding, but must begin before the end of x.
      const int128 last_window_start =
          input_size + window.total_padding(i) - kernel_size + (ceil_mode ? stride - 1 : 0);
      if (last_window_start < 0) return window_too_large_error(kernel_size, input_size);
      const int64_t pad_before = window.is_custom() && pad.is_given() ? pad[2 * i] : 0;
      const int128 window_count = last_window_start / stride + 1,
                   max_window_count = (int128{input_size} + pad_before + stride - 1) / stride;
      out.add(saturate(ceil_mode ? std::min(window_count, max_window_count) : window_count));
    }
  }
  result = out;
  return {};
}

// --- Images

shape_error crop(const shape& x, int_span crop_height, int_span crop_width, shape& result) {
  if (x.rank < 2) return wrong_shape_error("x", x, "an image");
  shape cropped = x;
  const struct {
    text name;
    int_span amounts;
    size_t dim;
  } sides[] = {{"crop_height", crop_height, x.rank - size_t{2}}, {"crop_width", crop_width, x.rank - size_t{1}}};
  for (const auto& [name, amounts, dim] : sides) {
    if (amounts.size() != 2) return std::string(name) + " needs 2 amounts";
    if (amounts[0] < 0 || amounts[1] < 0)
      return std::string(name) + " holds " + std::to_string(std::min(amounts[0], amounts[1]));
    if (x[dim] < 0) continue;
    const int128 remaining = int128{x[dim]} - amounts[0] - amounts[1];
    if (remaining < 0) return std::string(name) + " takes more than the " + describe(x[dim]) + " that there are";
    cropped[dim] = saturate(remaining);
  }
  result = cropped;
  return {};
}

static shape_error set_image_size(const shape& x, int64_t height, int64_t width, shape& result) {
  if (x.rank < 2) return wrong_shape_error("x", x, "an image");
  shape output = x;
  output[x.rank - size_t{2}] = height < 0 ? shape::unknown : height;
  output[x.rank - size_t{1}] = width < 0 ? shape::unknown : width;
  result = output;
  return {};
}

shape_error upsample(const shape& x, double scale_factor_height, double scale_factor_width, shape& result) {
  if (x.rank < 2) return wrong_shape_error("x", x, "an image");
  if (!(scale_factor_height > 0 && scale_factor_width > 0)) return "the scale factors must be above 0";
  const auto scale_size = [](int64_t n, double factor) {
    // The product is rounded to fp32, because the factor was: the fp32 value for 0.7 is slightly too small, but 10 *
    // 0.7 must be 7.
    const double product = static_cast<double>(n) * factor,
                 size = std::floor(product < 0x1p24 ? static_cast<float>(product) : product);
    return n < 0 ? shape::unknown : size < 0x1p62 ? static_cast<int64_t>(size) : saturated_size;
  };
  return set_image_size(x, scale_size(x[x.rank - size_t{2}], scale_factor_height),
                        scale_size(x[x.rank - size_t{1}], scale_factor_width), result);
}

shape_error resize_to(const shape& x, int64_t target_size_height, int64_t target_size_width, shape& result) {
  if (target_size_height < 1 || target_size_width < 1) return "the target sizes must be 1 or more";
  return set_image_size(x, target_size_height, target_size_width, result);
}

shape_error resize(const shape& x, int_span target, int64_t resized_dims, shape& result) {
  if (x.rank < 2) return wrong_shape_error("x", x, "an image");
  if (target.size() < 2) return "shape needs 2 values or more";
  if (resized_dims < 0 || resized_dims > x.rank || resized_dims > static_cast<int64_t>(target.size()))
    return "resized_dims is " + std::to_string(resized_dims) + ", more than x or shape have";
  shape resized = x;
  for (size_t i = 1; i <= static_cast<size_t>(resized_dims); ++i) {
    const int64_t n = target[target.size() - i];
    if (n < 0 && n != unknown_value) return "shape holds " + std::to_string(n);
    if (n != 0) resized[x.rank - i] = n < 0 ? shape::unknown : n;
  }
  result = resized;
  return {};
}

shape_error crop_resize(const shape& x, const shape* roi, const shape* boxes, const shape* box_indices,
                        int64_t target_height, int64_t target_width, shape& result) {
  if (x.rank != 4) return wrong_shape_error("x", x, "[B, C, H, W]");
  if (target_height < 0 || target_width < 0) return "the target sizes must not be negative";
  if (roi) {
    const shape& r = *roi;
    if (r.rank != 5 || !are_compatible_sizes(r[1], 1) || (r[2] >= 0 && r[2] != 4 && r[2] != 5) ||
        !are_compatible_sizes(r[3], 1) || !are_compatible_sizes(r[4], 1))
      return wrong_shape_error("roi", r, "[n, 1, 4 or 5, 1, 1]");
    result = {r[0], r[2] < 0 ? shape::unknown : r[2] == 5 ? 1 : x[0], x[1], target_height, target_width};
    return {};
  }
  if (!boxes) return "roi or boxes are needed";
  if (boxes->rank != 2 || !are_compatible_sizes((*boxes)[1], 4)) return wrong_shape_error("boxes", *boxes, "[n, 4]");
  if (box_indices && (box_indices->rank != 1 || !are_compatible_sizes((*box_indices)[0], (*boxes)[0])))
    return wrong_shape_error("box_indices", *box_indices, "[" + describe((*boxes)[0]) + "]");
  result = {box_indices ? merge_sizes((*boxes)[0], (*box_indices)[0]) : (*boxes)[0], x[1], target_height, target_width};
  return {};
}

shape_error resample(const shape& x, const shape& coordinates, shape& result) {
  if (x.rank != 4) return wrong_shape_error("x", x, "[N, C, H, W]");
  if (coordinates.rank != 4 || !are_compatible_sizes(coordinates[0], x[0]) || !are_compatible_sizes(coordinates[3], 2))
    return wrong_shape_error("coordinates", coordinates, "[" + describe(x[0]) + ", h, w, 2]");
  result = {merge_sizes(x[0], coordinates[0]), x[1], coordinates[1], coordinates[2]};
  return {};
}

shape_error affine(const shape& x, const shape& transform_matrix, int64_t output_height, int64_t output_width,
                   shape& result) {
  if (x.rank != 4) return wrong_shape_error("x", x, "[N, C, H, W]");
  if (transform_matrix.rank != 2 || transform_matrix[0] == 0 || !are_compatible_sizes(transform_matrix[1], 6))
    return wrong_shape_error("transform_matrix", transform_matrix, "[m, 6]");
  if (output_height < 0 || output_width < 0) return "the output sizes must be 1 or more";
  result = {x[0], x[1], output_height ? output_height : x[2], output_width ? output_width : x[3]};
  return {};
}

shape_error non_maximum_suppression(const shape& boxes, const shape& scores, int64_t max_boxes,
                                    bool has_score_threshold, std::span<shape> results) {
  // Boxes have the shape [B, N, 4] with a score threshold, and [B, 4, N] without one.
  const size_t box_dim = has_score_threshold ? 1 : 2, coordinate_dim = has_score_threshold ? 2 : 1;
  if (boxes.rank != 3 || !are_compatible_sizes(boxes[coordinate_dim], 4))
    return wrong_shape_error("boxes", boxes, has_score_threshold ? "[B, N, 4]" : "[B, 4, N]");
  if (scores.rank != 3 || !are_compatible_sizes(scores[0], boxes[0]) ||
      !are_compatible_sizes(scores[box_dim], boxes[box_dim]))
    return wrong_shape_error("scores", scores, has_score_threshold ? "[B, N, C]" : "[B, C, N]");
  if (max_boxes < 0) return "max_boxes is " + std::to_string(max_boxes);
  const size_t expected_count = has_score_threshold ? 4 : 3;
  if (results.size() != expected_count)
    return std::to_string(expected_count) + " results are needed, not " + std::to_string(results.size());
  const int64_t batch = merge_sizes(boxes[0], scores[0]);
  results[0] = results[1] = {batch, max_boxes, max_boxes};
  results[0][coordinate_dim] = 4;
  results[1][coordinate_dim] = scores[coordinate_dim];
  results[2] = {batch, max_boxes};
  if (has_score_threshold) results[3] = {batch};
  return {};
}

}  // namespace QEF::shape_rules
