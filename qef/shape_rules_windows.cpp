#include "qef/shape_rules_windows.h"

#include "foundation/checked.h"

#include <cmath>

namespace QEF::shape_rules {
namespace {

// Returns the number of input elements from the first to the last tap of a window, both included.
int128 window_span(int64_t kernel_size, int64_t dilation) { return (int128{kernel_size} - 1) * dilation + 1; }

// The window parameters of a convolution or pool. Strides and dilations have one value for each spatial dimension, and
// `pad` has two. Each list can be omitted.
struct window_settings {
  int_span strides, dilations, pad;
  text pad_type;

  // The index i of these functions counts the spatial dimensions only.
  int64_t stride(size_t i) const { return strides.is_given() ? strides[i] : 1; }
  int64_t dilation(size_t i) const { return dilations.is_given() ? dilations[i] : 1; }
  int64_t pad_before(size_t i) const { return has_custom_padding() ? pad[2 * i] : 0; }
  int64_t pad_after(size_t i) const { return has_custom_padding() ? pad[2 * i + 1] : 0; }
  int128 total_padding(size_t i) const { return int128{pad_before(i)} + pad_after(i); }

  bool is_same() const { return pad_type == "same" || pad_type == "same_lower"; }
  bool has_custom_padding() const { return pad_type == "custom" && pad.is_given(); }
  bool has_known_type() const { return is_same() || pad_type == "custom" || pad_type == "valid"; }

  shape_error check_list_arguments(size_t spatial_rank) const;
  std::optional<int64_t> convolved_size(size_t i, int64_t input_size, int64_t kernel_size) const;
  std::optional<int64_t> transposed_size(size_t i, int64_t input_size, int64_t kernel_size) const;
  std::optional<int64_t> pooled_size(size_t i, int64_t input_size, int64_t kernel_size, bool ceil_mode) const;
};

// Checks the parameters of a convolution or pool with `spatial_rank` spatial dimensions: the number of entries in each
// list, and that no entry is too small. `pad` has two entries per dimension, before and after it. Omitted lists are
// valid. Returns an error text, or an empty text on success.
shape_error window_settings::check_list_arguments(size_t spatial_rank) const {
  const struct { text name; int_span list; size_t expected_count; int64_t min_value; } list_arguments[] = {
      {"strides", strides, spatial_rank, 1},
      {"dilations", dilations, spatial_rank, 1},
      {"pad", pad, 2 * spatial_rank, 0}};
  for (const auto& [name, list, expected_count, min_value] : list_arguments) {
    if (!list.is_given()) continue;
    if (list.size() != expected_count)
      return std::string(name) + " has " + std::to_string(list.size()) + " entries, " + std::to_string(expected_count) +
             " are needed";
    for (size_t i = 0; i < list.size(); ++i)
      if (list[i] < min_value) return std::string(name) + " holds " + std::to_string(list[i]);
  }
  return {};
}

// Returns the size of a convolution's result in spatial dimension i, or nullopt if the window is larger than the padded
// input.
std::optional<int64_t> window_settings::convolved_size(size_t i, int64_t input_size, int64_t kernel_size) const {
  if (input_size < 0) return shape::unknown;
  if (is_same()) return velt::ceil_div(input_size, stride(i));
  if (kernel_size < 0) return shape::unknown;
  const int128 last_window_start = input_size + total_padding(i) - window_span(kernel_size, dilation(i));
  if (last_window_start < 0) return std::nullopt;
  return saturate(last_window_start / stride(i) + 1);
}

// Returns the size of a transposed convolution's result in spatial dimension i, or nullopt if the pads, which are
// removed from the result, are larger than it.
std::optional<int64_t> window_settings::transposed_size(size_t i, int64_t input_size, int64_t kernel_size) const {
  if (input_size < 0) return shape::unknown;
  if (is_same()) return multiply_sizes(input_size, stride(i));
  if (kernel_size < 0) return shape::unknown;
  const int128 last_window_start = (int128{input_size} - 1) * stride(i);
  const int128 output_size = last_window_start + window_span(kernel_size, dilation(i)) - total_padding(i);
  if (output_size < 0) return std::nullopt;
  return saturate(output_size);
}

// Returns the size of a pool's result in spatial dimension i, or nullopt if the window is larger than the padded input.
// With `ceil_mode`, a last window that extends beyond the padded input is counted, too.
std::optional<int64_t> window_settings::pooled_size(size_t i, int64_t input_size, int64_t kernel_size,
                                                    bool ceil_mode) const {
  if (is_same()) return velt::ceil_div(input_size, stride(i));
  int128 last_window_start = input_size + total_padding(i) - kernel_size;
  if (ceil_mode) last_window_start += stride(i) - 1;
  if (last_window_start < 0) return std::nullopt;
  const int128 window_count = last_window_start / stride(i) + 1;
  if (!ceil_mode) return saturate(window_count);
  // Each window must begin before the end of the input, not in the padding after it.
  const int128 max_window_count = (int128{input_size} + pad_before(i) + stride(i) - 1) / stride(i);
  return saturate(std::min(window_count, max_window_count));
}

// Checks the rank and the window sizes of `weight`. `expected_shape` describes its dimensions for error messages.
shape_error check_weight(const shape& x, const shape& weight, text expected_shape) {
  if (x.rank < first_spatial_dim) return wrong_shape_error("x", x, "[N, C, ...]");
  if (weight.rank != x.rank)
    return wrong_shape_error("weight", weight, std::string(expected_shape) + " for x " + describe(x));
  const auto window_sizes = weight.sizes().subspan(first_spatial_dim);
  const bool has_empty_windows = std::ranges::find(window_sizes, 0) != window_sizes.end();
  if (has_empty_windows) return "the windows of weight " + describe(weight) + " are empty";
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

// Shape rule of a convolution. x is [batch, C, spatial dimensions...], `weight` is [O, C / groups, window sizes...],
// and the result is [batch, O, spatial dimensions...]. `strides` and `dilations` have one value for each spatial
// dimension, and `pad` has two.
//
// At first, `result` contains the shape that the program declares. Its spatial sizes are kept if `pad_type` is invalid,
// which the compiler reports later. Returns an error text, or an empty text on success.
shape_error conv(const shape& x, const shape& weight, const shape* bias, int_span strides, int_span dilations,
                 text pad_type, int_span pad, int64_t groups, shape& result) {
  const window_settings window{.strides = strides, .dilations = dilations, .pad = pad, .pad_type = pad_type};
  if (const shape_error error = check_weight(x, weight, "[O, C / groups, ...]")) return error;
  if (const shape_error error = window.check_list_arguments(x.rank - first_spatial_dim)) return error;
  const int64_t batch = x[0], input_channels = x[1];
  const int64_t output_channels = weight[0], channels_per_group = weight[1];
  if (const shape_error error = check_bias(bias, output_channels)) return error;
  if (groups < 1) return "groups is " + std::to_string(groups);
  if (!are_compatible_sizes(input_channels, multiply_sizes(channels_per_group, groups)))
    return "x has " + describe(input_channels) + " channels, weight " + describe(channels_per_group) + " for each of " +
           std::to_string(groups) + " groups";
  if (output_channels >= 0 && output_channels % groups != 0)
    return describe(output_channels) + " outputs can't be shared by " + std::to_string(groups) + " groups";

  shape output{batch, output_channels};
  for (size_t dim = first_spatial_dim; dim < x.rank; ++dim) {
    if (!window.has_known_type()) {
      const int64_t declared_size = dim < result.rank ? result[dim] : shape::unknown;
      output.add(declared_size);
      continue;
    }
    const auto size = window.convolved_size(dim - first_spatial_dim, x[dim], weight[dim]);
    if (!size) return window_too_large_error(weight[dim], x[dim]);
    output.add(*size);
  }
  result = output;
  return {};
}

// Applies the argument `output_shape` of a transposed convolution, whose inferred result shape is `output`. Replaces
// these sizes by those in `output_shape`, and checks that they are possible. Several sizes are possible if the stride
// is larger than 1, because a convolution can have the same number of windows for inputs of several sizes.
static shape_error apply_output_shape(const window_settings& window, int_span output_shape, shape& output) {
  for (size_t dim = 0; dim < output.rank; ++dim) {
    const bool is_spatial = dim >= first_spatial_dim;
    const int64_t requested_size = output_shape[dim];
    if (output[dim] < 0) {
      if (is_spatial && requested_size >= 0)
        return "output_shape is for known sizes, dimension " + std::to_string(dim) + " is open";
      continue;
    }
    // A convolution of the result ignores up to stride - 1 elements at the end, so that several sizes are possible.
    const int64_t max_extra_size = is_spatial ? window.stride(dim - first_spatial_dim) - 1 : 0;
    if (requested_size < output[dim] || requested_size > output[dim] + int128{max_extra_size})
      return "output_shape asks for size " + std::to_string(requested_size) + " where " + describe(output[dim]) +
             " results";
    output[dim] = requested_size;
  }
  return {};
}

// Shape rule of a transposed convolution. x is [batch, C, spatial dimensions...], `weight` is [C, O / groups, window
// sizes...], and the result is [batch, O, spatial dimensions...]. `strides` and `dilations` have one value for each
// spatial dimension, and `pad` has two. `output_shape`, which can be omitted, has all sizes of the result, and chooses
// among the possible ones.
//
// At first, `result` contains the shape that the program declares. Its spatial sizes are kept if `pad_type` is invalid,
// which the compiler reports later. Returns an error text, or an empty text on success.
shape_error conv_transpose(const shape& x, const shape& weight, const shape* bias, int_span strides, int_span dilations,
                           text pad_type, int_span pad, int64_t groups, int_span output_shape, shape& result) {
  const window_settings window{.strides = strides, .dilations = dilations, .pad = pad, .pad_type = pad_type};
  if (const shape_error error = check_weight(x, weight, "[C, O / groups, ...]")) return error;
  if (const shape_error error = window.check_list_arguments(x.rank - first_spatial_dim)) return error;
  if (groups < 1) return "groups is " + std::to_string(groups);
  const int64_t batch = x[0], input_channels = x[1];
  if (!are_compatible_sizes(input_channels, weight[0]))
    return "x has " + describe(input_channels) + " channels, weight " + describe(weight[0]);
  if (input_channels >= 0 && input_channels % groups != 0)
    return describe(input_channels) + " channels can't be shared by " + std::to_string(groups) + " groups";
  const int64_t output_channels = multiply_sizes(weight[1], groups);
  if (const shape_error error = check_bias(bias, output_channels)) return error;
  if (output_shape.is_given() && output_shape.size() != x.rank)
    return "output_shape has " + std::to_string(output_shape.size()) + " entries, " + std::to_string(x.rank) +
           " are needed";

  shape output{batch, output_channels};
  for (size_t dim = first_spatial_dim; dim < x.rank; ++dim) {
    if (!window.has_known_type()) {
      const int64_t declared_size = dim < result.rank ? result[dim] : shape::unknown;
      output.add(declared_size);
      continue;
    }
    const auto size = window.transposed_size(dim - first_spatial_dim, x[dim], weight[dim]);
    if (!size) return "the pads take more than the result has in dimension " + std::to_string(dim);
    output.add(*size);
  }
  if (output_shape.is_given())
    if (const shape_error error = apply_output_shape(window, output_shape, output)) return error;
  result = output;
  return {};
}

// Shape rule of a convolution's gradients. `dy` is the gradient of the convolution's result, so it must have the shape
// that `conv` infers for the same arguments. Three flags tell which gradients the operator returns: that of the input
// x, of `weight` and of the bias. Each gradient has the shape of its tensor. `results` contains the enabled ones, in
// this order. Returns an error text, or an empty text on success.
shape_error conv_grad(const shape& dy, const shape& x, const shape& weight, bool has_input_grad, bool has_weight_grad,
                      bool has_bias_grad, int_span strides, int_span dilations, text pad_type, int_span pad,
                      int64_t groups, std::span<shape> results) {
  const shape* const bias = nullptr;            // The shape of the forward result doesn't depend on the bias.
  shape forward_result = dy;                    // `conv` takes sizes from it that the arguments don't determine
  if (const shape_error error = conv(x, weight, bias, strides, dilations, pad_type, pad, groups, forward_result))
    return error;
  if (!are_compatible_shapes(forward_result, dy)) return wrong_shape_error("dy", dy, describe(forward_result));

  std::array<shape, 3> gradients;
  size_t gradient_count = 0;
  if (has_input_grad) gradients[gradient_count++] = x;
  if (has_weight_grad) gradients[gradient_count++] = weight;
  if (has_bias_grad) gradients[gradient_count++] = {weight[0]};
  if (results.size() != gradient_count)
    return std::to_string(gradient_count) + " gradients are enabled, there are " + std::to_string(results.size()) +
           " results";
  std::copy_n(gradients.begin(), gradient_count, results.begin());
  return {};
}

// Shape rule of pooling layers. x is [batch, channels, spatial dimensions...]. `kernel_sizes` and `strides` have one
// entry for each spatial dimension, and `pad` has two, the padding before and after it. With `ceil_mode`, a last window
// that extends beyond the padded input counts, too.
//
// At first, `result` contains the shape that the program declares. Its known spatial sizes are kept, unless that of x
// is unknown. If `pad_type` is invalid, all of them are kept, and the compiler reports the error later. Returns an
// error text, or an empty text on success.
shape_error pool(const shape& x, int_span kernel_sizes, int_span strides, text pad_type, int_span pad, bool ceil_mode,
                 shape& result) {
  const window_settings window{.strides = strides, .dilations = {}, .pad = pad, .pad_type = pad_type};
  if (x.rank <= first_spatial_dim) return wrong_shape_error("x", x, "[N, C, ...] with something to pool");
  const size_t spatial_rank = x.rank - first_spatial_dim;
  if (const shape_error error = window.check_list_arguments(spatial_rank)) return error;
  if (kernel_sizes.size() != spatial_rank)
    return "kernel_sizes has " + std::to_string(kernel_sizes.size()) + " entries, " + std::to_string(spatial_rank) +
           " are needed";

  const int64_t batch = x[0], channels = x[1];
  shape output{batch, channels};
  for (size_t i = 0; i < spatial_rank; ++i) {
    const size_t dim = first_spatial_dim + i;
    if (kernel_sizes[i] < 1) return "kernel_sizes holds " + std::to_string(kernel_sizes[i]);
    if (x[dim] < 0) {
      output.add(shape::unknown);
      continue;
    }
    const int64_t declared_size = result.rank == x.rank ? result[dim] : shape::unknown;
    if (declared_size >= 0 || !window.has_known_type()) {
      output.add(declared_size);
      continue;
    }
    const auto size = window.pooled_size(i, x[dim], kernel_sizes[i], ceil_mode);
    if (!size) return window_too_large_error(kernel_sizes[i], x[dim]);
    output.add(*size);
  }
  result = output;
  return {};
}

// --- Images

// Shape rule of the operator `crop`, which cuts the edges off images x [..., H, W]. `crop_height` has two entries, the
// numbers of rows to cut off at the top and at the bottom. `crop_width` has the same for columns. Negative sizes of x
// are unknown until run time, and stay unknown. Returns an error text, or an empty text on success.
shape_error crop(const shape& x, int_span crop_height, int_span crop_width, shape& result) {
  if (x.rank < 2) return wrong_shape_error("x", x, "an image");
  const size_t height_dim = x.rank - size_t{2}, width_dim = x.rank - size_t{1};
  const struct { text name; int_span amounts; size_t dim; } crops[] = {
      {"crop_height", crop_height, height_dim}, {"crop_width", crop_width, width_dim}};
  shape cropped = x;
  for (const auto& [name, amounts, dim] : crops) {
    if (amounts.size() != 2) return std::string(name) + " needs 2 amounts";
    const int64_t crop_before = amounts[0], crop_after = amounts[1];
    if (crop_before < 0 || crop_after < 0)
      return std::string(name) + " holds " + std::to_string(std::min(crop_before, crop_after));
    if (x[dim] < 0) continue;
    const int128 remaining_size = int128{x[dim]} - crop_before - crop_after;
    if (remaining_size < 0) return std::string(name) + " takes more than the " + describe(x[dim]) + " that there are";
    cropped[dim] = saturate(remaining_size);
  }
  result = cropped;
  return {};
}

// Replaces the last two sizes of x. Negative sizes are unknown.
static shape_error set_image_size(const shape& x, int64_t height, int64_t width, shape& result) {
  if (x.rank < 2) return wrong_shape_error("x", x, "an image");
  shape output;
  append_sizes(output, x.sizes().first(x.rank - size_t{2}));
  output.add(height);
  output.add(width);
  result = output;
  return {};
}

// Returns size * factor, rounded down.
static int64_t scale_image_size(int64_t size, double factor) {
  constexpr double exact_fp32_limit = 0x1p24;               // fp32 represents all integers up to this one
  constexpr double int64_limit = 0x1p62;
  if (size < 0) return shape::unknown;
  double scaled = static_cast<double>(size) * factor;
  // The product is rounded to fp32, because the factor was: the fp32 value for 0.7 is slightly too small, but 10 * 0.7
  // must be 7.
  if (scaled < exact_fp32_limit) scaled = static_cast<float>(scaled);
  scaled = std::floor(scaled);
  return scaled < int64_limit ? static_cast<int64_t>(scaled) : saturated_size;
}

shape_error upsample(const shape& x, double scale_factor_height, double scale_factor_width, shape& result) {
  if (x.rank < 2) return wrong_shape_error("x", x, "an image");
  const bool are_factors_positive = scale_factor_height > 0 && scale_factor_width > 0;      // false for NaN
  if (!are_factors_positive) return "the scale factors must be above 0";
  const int64_t height = x[x.rank - size_t{2}], width = x[x.rank - size_t{1}];
  return set_image_size(x, scale_image_size(height, scale_factor_height), scale_image_size(width, scale_factor_width),
                        result);
}

shape_error resize_to(const shape& x, int64_t target_size_height, int64_t target_size_width, shape& result) {
  if (target_size_height < 1 || target_size_width < 1) return "the target sizes must be 1 or more";
  return set_image_size(x, target_size_height, target_size_width, result);
}

// Shape rule of the operator `resize`, which scales images x [..., H, W]. The last `resized_dims` sizes of x are
// replaced by the last entries of `target`, where 0 keeps the size of x. Returns an error text, or an empty text on
// success.
//
// For example, x [1, 3, 32, 32] with the target [64, 0] and resized_dims = 2 becomes [1, 3, 64, 32].
shape_error resize(const shape& x, int_span target, int64_t resized_dims, shape& result) {
  if (x.rank < 2) return wrong_shape_error("x", x, "an image");
  if (target.size() < 2) return "shape needs 2 values or more";
  if (resized_dims < 0 || resized_dims > x.rank || resized_dims > static_cast<int64_t>(target.size()))
    return "resized_dims is " + std::to_string(resized_dims) + ", more than x or shape have";
  // The last `resized_dims` entries of `target` belong to the last dimensions of x.
  shape resized = x;
  for (size_t distance_from_end = 1; distance_from_end <= static_cast<size_t>(resized_dims); ++distance_from_end) {
    const int64_t target_size = target[target.size() - distance_from_end];
    if (target_size < 0 && target_size != unknown_value) return "shape holds " + std::to_string(target_size);
    if (target_size == 0) continue;             // keeps the size of x
    resized[x.rank - distance_from_end] = target_size < 0 ? shape::unknown : target_size;
  }
  result = resized;
  return {};
}

// Infers the result of `crop_resize` if the regions to cut out are given by the argument `roi` (regions of interest),
// with the shape [regions, 1, 4 or 5, 1, 1]. A region has 4 coordinates, or the index of an image in the batch and 4
// coordinates. Each region is scaled to the target size. `result` becomes [regions, images, channels, height, width].
static shape_error crop_regions(const shape& x, const shape& roi, int64_t target_height, int64_t target_width,
                                shape& result) {
  constexpr int64_t coordinate_count = 4, count_with_batch_index = 5;
  const int64_t region_count = roi[0], value_count = roi[2];
  const bool has_valid_value_count =
      value_count < 0 || value_count == coordinate_count || value_count == count_with_batch_index;
  const bool has_unit_dimensions =
      are_compatible_sizes(roi[1], 1) && are_compatible_sizes(roi[3], 1) && are_compatible_sizes(roi[4], 1);
  if (roi.rank != 5 || !has_valid_value_count || !has_unit_dimensions)
    return wrong_shape_error("roi", roi, "[n, 1, 4 or 5, 1, 1]");

  // A region with a batch index is cut out of one image, all others are cut out of each image.
  const int64_t batch = x[0], channels = x[1];
  int64_t images_per_region = batch;
  if (value_count < 0) images_per_region = shape::unknown;
  if (value_count == count_with_batch_index) images_per_region = 1;
  result = {region_count, images_per_region, channels, target_height, target_width};
  return {};
}

// Infers the result of `crop_resize` if the regions to cut out are given by the argument `boxes`, with 4 coordinates
// for each box. `box_indices` has the index of the image that each box is cut out of, or is null. Each box is scaled to
// the target size. `result` becomes [boxes, channels, height, width].
static shape_error crop_boxes(const shape& x, const shape& boxes, const shape* box_indices, int64_t target_height,
                              int64_t target_width, shape& result) {
  if (boxes.rank != 2 || !are_compatible_sizes(boxes[1], 4)) return wrong_shape_error("boxes", boxes, "[n, 4]");
  int64_t box_count = boxes[0];
  if (box_indices) {
    if (box_indices->rank != 1 || !are_compatible_sizes((*box_indices)[0], box_count))
      return wrong_shape_error("box_indices", *box_indices, "[" + describe(box_count) + "]");
    box_count = merge_sizes(box_count, (*box_indices)[0]);
  }
  const int64_t channels = x[1];
  result = {box_count, channels, target_height, target_width};
  return {};
}

shape_error crop_resize(const shape& x, const shape* roi, const shape* boxes, const shape* box_indices,
                        int64_t target_height, int64_t target_width, shape& result) {
  if (x.rank != 4) return wrong_shape_error("x", x, "[B, C, H, W]");
  if (target_height < 0 || target_width < 0) return "the target sizes must not be negative";
  if (roi) return crop_regions(x, *roi, target_height, target_width, result);
  if (boxes) return crop_boxes(x, *boxes, box_indices, target_height, target_width, result);
  return "roi or boxes are needed";
}

shape_error resample(const shape& x, const shape& coordinates, shape& result) {
  if (x.rank != 4) return wrong_shape_error("x", x, "[N, C, H, W]");
  const int64_t batch = x[0], channels = x[1];
  const bool has_coordinate_pairs = coordinates.rank == 4 && are_compatible_sizes(coordinates[3], 2);
  if (!has_coordinate_pairs || !are_compatible_sizes(coordinates[0], batch))
    return wrong_shape_error("coordinates", coordinates, "[" + describe(batch) + ", h, w, 2]");
  const int64_t output_height = coordinates[1], output_width = coordinates[2];
  result = {merge_sizes(batch, coordinates[0]), channels, output_height, output_width};
  return {};
}

shape_error affine(const shape& x, const shape& transform_matrix, int64_t output_height, int64_t output_width,
                   shape& result) {
  constexpr int64_t matrix_elements = 6;        // 2 rows and 3 columns
  if (x.rank != 4) return wrong_shape_error("x", x, "[N, C, H, W]");
  const int64_t batch = x[0], channels = x[1], height = x[2], width = x[3];
  const bool has_matrices = transform_matrix.rank == 2 && transform_matrix[0] != 0 &&
                            are_compatible_sizes(transform_matrix[1], matrix_elements);
  if (!has_matrices) return wrong_shape_error("transform_matrix", transform_matrix, "[m, 6]");
  if (output_height < 0 || output_width < 0) return "the output sizes must be 1 or more";
  result = {batch, channels, output_height == 0 ? height : output_height, output_width == 0 ? width : output_width};
  return {};
}

// Shape rule of the operator `non_maximum_suppression`, which selects the boxes with the highest scores among boxes
// that overlap. B is the batch size, N the number of boxes, and C the number of classes. The results are the selected
// boxes, their scores, their indices, and, only with a score threshold, the number of selected boxes. The first three
// have room for `max_boxes` boxes. Returns an error text, or an empty text on success.
shape_error non_maximum_suppression(const shape& boxes, const shape& scores, int64_t max_boxes,
                                    bool has_score_threshold, std::span<shape> results) {
  // Boxes have the shape [B, N, 4] with a score threshold, and [B, 4, N] without one.
  const size_t box_dim = has_score_threshold ? 1 : 2;
  const size_t value_dim = has_score_threshold ? 2 : 1;     // the coordinates of a box, or its scores for each class
  if (boxes.rank != 3 || !are_compatible_sizes(boxes[value_dim], 4))
    return wrong_shape_error("boxes", boxes, has_score_threshold ? "[B, N, 4]" : "[B, 4, N]");
  if (scores.rank != 3 || !are_compatible_sizes(scores[0], boxes[0]) ||
      !are_compatible_sizes(scores[box_dim], boxes[box_dim]))
    return wrong_shape_error("scores", scores, has_score_threshold ? "[B, N, C]" : "[B, C, N]");
  if (max_boxes < 0) return "max_boxes is " + std::to_string(max_boxes);
  const size_t expected_count = has_score_threshold ? 4 : 3;
  if (results.size() != expected_count)
    return std::to_string(expected_count) + " results are needed, not " + std::to_string(results.size());

  const int64_t batch = merge_sizes(boxes[0], scores[0]);
  shape &selected_boxes = results[0], &selected_scores = results[1], &selected_indices = results[2];
  // Set both dimensions to the number of boxes first, and then replace the one with the coordinates or scores of a box.
  selected_boxes = {batch, max_boxes, max_boxes};
  selected_boxes[value_dim] = 4;
  selected_scores = {batch, max_boxes, max_boxes};
  selected_scores[value_dim] = scores[value_dim];
  selected_indices = {batch, max_boxes};
  if (has_score_threshold) {
    shape& selected_counts = results[3];
    selected_counts = {batch};
  }
  return {};
}

}  // namespace QEF::shape_rules
