// The functions of the C interface that crop and warp images without a layer object.
#include "foundation/call_memory.h"
#include "foundation/element.h"
#include "foundation/layout.h"
#include "kernels/sampling/pixels.h"
#include "ops/sampling/classic/resize_filter.h"
#include "ops/sampling/crop.h"
#include "ops/sampling/images.h"

#include <algorithm>

namespace velt {
namespace {

// Whether a layout lists the innermost dimension first. Only the layout of the input is checked, and applies to all
// tensors of the call.
bool is_innermost_first(VELTDataLayout layout) {
  if (layout == VELTDataLayout1DFirstMajor) return true;
  const size_t rank = layout_rank(layout);
  return is_last_major_layout(layout) && rank >= 1 && rank <= max_rank;
}

struct crop_views { view in, regions, out; };

// Whether each region begins with the index of the image that it is cropped from: [N, 5] instead of [N, 4].
bool has_image_indices(const crop_views& views) { return views.regions.size[1] == 5; }

// Converts the tensors of a crop to views. Returns false if a descriptor or a rank is invalid.
bool convert_to_views(const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& regions,
                      const VELTNDArrayDescriptor& out, crop_views& views) {
  if (ndarray_to_canonical(in, views.in) != 0) return false;
  if (ndarray_to_canonical(regions, views.regions) != 0) return false;
  if (ndarray_to_canonical(out, views.out) != 0) return false;
  return views.in.rank == 4 && views.regions.rank == 2 && views.out.rank == 5;
}

// Whether the output is [N, B, C, OH, OW], or [N, 1, C, OH, OW] if each region is cropped from one image.
bool has_valid_output_size(const crop_views& views) {
  const size_t images_per_region = has_image_indices(views) ? 1 : views.in.size[image_axis::batch];
  return views.out.size[0] == views.regions.size[0] && views.out.size[1] == images_per_region &&
         views.out.size[2] == views.in.size[image_axis::channel];
}

// Converts the tensors of a crop to views. Returns false and logs an error if types, sizes or modes are invalid.
bool check_and_convert_crop(const crop_resize_parameters& crop, const VELTNDArrayDescriptor& in,
                            const VELTNDArrayDescriptor& regions, const VELTNDArrayDescriptor& out, crop_views& views) {
  if (in.data_type != regions.data_type || in.data_type != out.data_type)
    return log_error("VELT Crop Resize: data types do not match\n");
  if (!convert_to_views(in, regions, out, views))
    return log_error("VELT Crop Resize: dimension of input, roi, or output is not correct\n");
  if (is_innermost_first(in.layout)) {
    views.in = with_reversed_dimensions(views.in);
    views.regions = with_reversed_dimensions(views.regions);
    views.out = with_reversed_dimensions(views.out);
  }
  if (views.regions.size[1] != 4 && views.regions.size[1] != 5)
    return log_error("VELT Crop Resize: size of roi is not [N, 4] or [N, 5]");
  if (!has_valid_output_size(views))
    return log_error("VELT Crop Resize: size of output is not [N, B, C, OH, OW] or [N, 1, C, OH, OW]");
  constexpr uint32_t linear_method = 1;
  if (crop.method != linear_method) return log_error("VELT Crop Resize: only linear method is supported now");
  if (!is_floating(in.data_type)) return log_error("VELT Crop Resize: Unsupported data type\n");
  if (crop.box_coordinate_mode >= static_cast<uint32_t>(box_format::count))
    return log_error("VELT Crop Resize: box coordinate mode not supported");
  if (!views.in.data || !views.regions.data || !views.out.data)
    return log_error("VELT Crop Resize: a tensor has no data");
  return true;
}

call_vector<crop_box> read_boxes(const crop_resize_parameters& crop, const crop_views& views) {
  const auto height = static_cast<int64_t>(views.in.size[image_axis::row]);
  const auto width = static_cast<int64_t>(views.in.size[image_axis::column]);
  return read_crop_boxes(crop, views.regions, height, width);
}

// Returns a view of contiguous fp32 images with one channel, whose sizes are those of the descriptor.
view make_contiguous_images(const VELTNDArrayDescriptor& descriptor) {
  const size_t image_count = descriptor.size[0], height = descriptor.size[2], width = descriptor.size[3];
  const auto image_stride = static_cast<ptrdiff_t>(height * width), row_stride = static_cast<ptrdiff_t>(width);
  return {.rank = 4,
          .size = {image_count, 1, height, width},
          .stride = {image_stride, image_stride, row_stride, 1},
          .data = descriptor.data,
          .data_type = VELTDataTypeFloat32};
}

// Returns evenly spaced coordinates from -1 to 1, or 0 for a single element.
call_vector<float> make_normalized_coordinates(size_t count) {
  call_vector<float> coordinates(count, 0);
  if (count <= 1) return coordinates;
  const float step = 2 / (static_cast<float>(count) - 1);
  for (size_t i = 0; i < count; ++i) coordinates[i] = static_cast<float>(i) * step - 1;
  coordinates.back() = 1;                // exactly, although `step` is rounded
  return coordinates;
}

// Converts a coordinate from -1 to 1 to a position from 0 to `max_position`. Returns 0 for a NaN.
float to_clamped_position(float coordinate, float max_position) {
  const float position = (coordinate + 1) * (max_position * 0.5f);
  return position > 0 ? std::min(position, max_position) : 0;
}

// Samples the image `in` on a regular grid of positions that is transformed by `transform`.
void sample_transformed_grid(const sampled_image& out, const sampled_image& in, const affine_transform& transform) {
  const float max_x = static_cast<float>(in.width - 1), max_y = static_cast<float>(in.height - 1);
  const size_t height = static_cast<size_t>(out.height), width = static_cast<size_t>(out.width);
  const call_vector<float> xs = make_normalized_coordinates(width), ys = make_normalized_coordinates(height);
  call_vector<float> x_positions(width), y_positions(width);
  pixel_positions pixels;
  for (size_t row = 0; row < height; ++row) {
    for (size_t column = 0; column < width; ++column) {
      x_positions[column] = to_clamped_position(transform.transform_x(xs[column], ys[row]), max_x);
      y_positions[column] = to_clamped_position(transform.transform_y(xs[column], ys[row]), max_y);
    }
    pixels.locate(in.make_sampled_plane(pixel_padding::border), x_positions, y_positions);
    sample_row(out, row, in, pixels, {.blend = pixel_blend::lerps, .is_nearest = false, .padding_value = 0});
  }
}

}  // namespace

int crop_resize_forward(const crop_resize_parameters& crop, const VELTNDArrayDescriptor& in,
                        const VELTNDArrayDescriptor& regions, const VELTNDArrayDescriptor& out) {
  constexpr bool single_thread = true;
  crop_views views;
  if (!check_and_convert_crop(crop, in, regions, out, views)) return -1;
  return crop_images(crop, read_boxes(crop, views), has_image_indices(views), views.in, views.out, single_thread);
}

int crop_resize_backward(const crop_resize_parameters& crop, const VELTNDArrayDescriptor& in_delta,
                         const VELTNDArrayDescriptor& regions, const VELTNDArrayDescriptor& out_delta) {
  crop_views views;
  if (!check_and_convert_crop(crop, in_delta, regions, out_delta, views)) return -1;
  if (!is_accumulated_gradient(&in_delta)) canonical_zero_fill(views.in, views.in.data);
  return crop_images_backward(crop, read_boxes(crop, views), has_image_indices(views), views.in, views.out);
}

// Samples the single-channel image `in` once for each image of `out`, at a regular grid of positions that an affine
// matrix transforms. Coordinates are from -1 to 1 across the image. `transform` has a row with the six coefficients of
// the matrix for each output image. Returns 0 on success. Otherwise logs an error and returns -1.
int affine_grid_sample(const affine_grid_sample_parameters& sampling, const VELTNDArrayDescriptor& in,
                       const VELTNDArrayDescriptor& transform, const VELTNDArrayDescriptor& out) {
  constexpr size_t coefficient_count = sizeof(affine_transform) / sizeof(float);
  constexpr size_t max_image_size = size_t{1} << 30;   // in rows and columns
  const auto is_fp32 = [](const VELTNDArrayDescriptor& descriptor) {
    return descriptor.data_type == VELTDataTypeFloat32 && descriptor.data;
  };
  const auto is_supported_size = [](size_t size) { return size >= 1 && size <= max_image_size; };
  constexpr int32_t from_minus_one_to_one = 1, linear_with_repeated_border = 1;
  if (sampling.grid_mode != from_minus_one_to_one || sampling.sample_mode != linear_with_repeated_border)
    return report_failure_with_errno("VELT Affine Resize: layer parameter is not supported\n");
  if (!is_fp32(in) || in.size[0] != 1 || in.size[1] != 1 || !is_supported_size(in.size[2]) ||
      !is_supported_size(in.size[3]))
    return report_failure_with_errno("VELT Affine Resize: input data type or size is not supported\n");
  if (!is_fp32(transform) || transform.size[1] != coefficient_count)
    return report_failure_with_errno("VELT Affine Resize: affine data type or size is not supported\n");
  if (!is_fp32(out) || out.size[0] != transform.size[0] || out.size[1] != 1)
    return report_failure_with_errno("VELT Affine Resize: output data type or size is not supported\n");

  const sampled_image in_image(make_contiguous_images(in));
  const view out_images = make_contiguous_images(out);
  const sampled_image first_out_image(out_images);
  const auto* const transforms = static_cast<const affine_transform*>(transform.data);
  for (size_t i = 0; i < transform.size[0]; ++i)
    sample_transformed_grid(first_out_image.image_at(offset_along(out_images, image_axis::batch, i)), in_image,
                            transforms[i]);
  return 0;
}

}  // namespace velt
