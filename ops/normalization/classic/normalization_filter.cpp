/*
 * Validates descriptions of normalization layers, turns them into filters, and derives the shapes
 * that computations on such a filter need. Creation copies the description, and the checks
 * complete that copy by filling strides, turning vectors into images and matching the output to
 * the input. The completed copy is then stored in the filter. The shape functions at the end read
 * it without checking again, so they depend on an axis of at most 2 and, for group normalizations,
 * on a nonzero group count that divides the channels. In images, size[0] is the width, size[1] the
 * height and size[2] the number of channels.
 */
#include "ops/normalization/classic/normalization_filter.h"

#include "foundation/element_access.h"
#include "foundation/layout.h"
#include "foundation/memory.h"
#include "kernels/activation/activation.h"

#include <algorithm>
#include <new>

namespace velt {
namespace {

// The types of layers, in the order of `fused_layer_kind` from VELTBatchNorm on.
constexpr filter_type filter_types[] = {filter_type::batch_normalization, filter_type::instance_normalization,
                                        filter_type::layer_normalization, filter_type::group_normalization};

// Softmax is excluded because each of its results depends on several values, so it can't be
// applied element by element.
bool is_fusible(VELTActivationFunction function) { return is_layer_activation(function) && !is_softmax(function); }

// Sets missing fields of a descriptor to their defaults. Logs an error and returns false if the descriptor is invalid.
bool fill_defaults_and_check(VELTNDArrayDescriptor& tensor, const char* name) {
  constexpr uint64_t size_overflow = ~uint64_t{0};
  // Strides are filled first because the checks below look at the complete descriptor. A data size
  // equal to the largest 64-bit value counts as overflow.
  ndarray_fill_default_strides(tensor);
  const bool is_valid = validate_ndarray_descriptor(tensor) == 0 && ndarray_data_size(tensor) != size_overflow &&
                        can_read_elements(tensor);
  if (!is_valid) return report_failure<false>("VELT Normalization: %s isn't set properly", name);
  return true;
}

// These functions log an error and return false if a descriptor is invalid. They also set its missing fields. `name`
// and `title` are the names of the tensor in messages.
bool check_moving_statistic(VELTNDArrayDescriptor& statistic, const char* name) {
  // Null data means that the statistic is absent. Its other fields are then neither checked nor
  // completed.
  if (!statistic.data) return true;
  if (statistic.data_type != VELTDataTypeFloat32)
    return report_failure<false>("VELT Normalization: %s must be VELTDataTypeFloat32", name);
  return fill_defaults_and_check(statistic, name);
}

// Unlike moving statistics, gamma and beta aren't limited to Float32; any type that
// can_read_elements accepts will do.
bool check_parameter(VELTNDArrayDescriptor& parameter, const char* name) {
  return !parameter.data || fill_defaults_and_check(parameter, name);
}
bool check_image(VELTNDArrayDescriptor& image, const char* name, const char* title) {
  if (!fill_defaults_and_check(image, text<40>("%s descriptor", name).c_str())) return false;
  // This must follow the filling of strides, since the conversion moves stride[0] to stride[2].
  // Afterwards a vector passes the layout check below, while other layouts that aren't CHW fail.
  convert_vector_to_image(image);
  if (image.layout != VELTDataLayoutImageCHW)
    return report_failure<false>("VELT Normalization: %s must be in VELTDataLayoutImageCHW layout", title);
  return true;
}

size_t image_elements(const VELTNDArrayDescriptor& image) { return image.size[0] * image.size[1] * image.size[2]; }

// Tests the upper two strides only; check_and_match_sizes has already required stride[0] to be 1.
// For sizes 4, 3, 2 the strides must be 4 and 12.
bool has_contiguous_rows(const VELTNDArrayDescriptor& image) {
  return image.stride[1] == image.size[0] && image.stride[2] == image.size[0] * image.size[1];
}

// Returns whether input and output have the same sizes. If both are contiguous, only the number of elements must match,
// and the output gets the sizes and strides of the input. Logs an error if they don't match.
bool check_and_match_sizes(const VELTNDArrayDescriptor& in, VELTNDArrayDescriptor& out) {
  // `as_const` gives both pairs the same type, which the braced list needs to compile. An image
  // with a zero size is rejected here too.
  for (const auto& [image, name] : {std::pair(&in, "input"), std::pair(&std::as_const(out), "output")})
    if (image->stride[0] != 1 || image_elements(*image) == 0)
      return report_failure<false>("VELT Normalization: Error %s descriptor must have stride[0]=1", name);
  // Strides aren't compared, so images of equal sizes may have different padding between rows or
  // planes.
  if (std::equal(in.size, in.size + 3, out.size)) return true;
  // Reinterpreting the output is only possible if neither image has gaps. For example, an input of
  // 4 x 3 x 2 accepts an output vector of 24 elements, which then gets the sizes 4, 3, 2 and the
  // strides 1, 4, 12.
  if (image_elements(in) != image_elements(out) || !has_contiguous_rows(in) || !has_contiguous_rows(out))
    return report_failure<false>("VELT Normalization: Error input size (%zu) different from output size (%zu)",
                                 image_elements(in), image_elements(out));
  std::copy_n(in.size, 3, out.size);
  std::copy_n(in.stride, 3, out.stride);
  return true;
}

bool check_channel_parameters(const normalization_layer_parameters& layer) {
  // The pairs hold references, so the descriptors aren't copied.
  const std::pair<const VELTNDArrayDescriptor&, const char*> tensors[] = {
      {layer.gamma_desc, "Gamma"}, {layer.beta_desc, "Beta"}, {layer.moving_mean_desc, "Moving Mean"},
      {layer.moving_variance_desc, "Moving Variance"}};
  const size_t channels = layer.i_desc.size[2];
  for (const auto& [tensor, name] : tensors) {
    // The parameter must still have the vector layout here. With 8 input channels it needs size[0]
    // = 8 and stride[0] = 1. The result is ignored for tensors without data.
    const bool has_value_per_channel =
        tensor.layout == VELTDataLayoutVector && tensor.size[0] == channels && tensor.stride[0] == 1;
    if (tensor.data && !has_value_per_channel)
      return report_failure<false>(
          "VELT Normalization: %s descriptor size[0] must be the same as number of input channels", name);
  }
  return true;
}

bool check_layer_norm_parameters(normalization_layer_parameters& layer) {
  // This comes before the shape checks because they compute 3 - axis, which would wrap around for
  // larger values. normalized_dimensions also uses the axis as an index into an array of three.
  if (layer.normalization_axis > 2)
    return report_failure<false>("VELT Normalization: Error normalization_axis must be 0, 1, or 2");
  // Takes a mutable reference because the shape check converts a vector to an image in place. The
  // filter therefore keeps the converted descriptor.
  const auto is_valid = [&](VELTNDArrayDescriptor& parameter) {
    return !parameter.data || ndarray_matches_shape_up_to_axis(parameter, layer.i_desc, layer.normalization_axis);
  };
  if (!is_valid(layer.gamma_desc))
    return report_failure_with_errno<false>(
        "VELT Layer Normalization: Gamma descriptor must match the shape of input up to the "
        "normalizaton axis");
  if (!is_valid(layer.beta_desc))
    return report_failure<false>(
        "VELT Normalization: Beta descriptor must match the shape of input up to the "
        "normalizaton axis");
  return true;
}

bool check_groups(const normalization_layer_parameters& layer) {
  const size_t channels = layer.i_desc.size[2];
  // Testing for zero first avoids a remainder by zero. With 32 channels, 8 groups pass, but 6
  // groups fail because 2 channels are left over.
  if (layer.num_groups != 0 && channels % layer.num_groups == 0) return true;
  return report_failure_with_errno<false>(
      "VELT GroupNorm: Error The number of input channels must be divisible by the number of "
      "groups.");
}

// Returns whether the parameters of a normalization layer are valid, and sets missing fields of its descriptors. Keep
// the order of the checks: callers rely on which error is reported first.
bool check_and_complete_layer(fused_layer_kind type, normalization_layer_parameters& layer) {
  if (!is_fusible(layer.activation.function))
    return report_failure<false>("VELT Normalization: Only elementwise activation function is supported");
  // Layer and group normalizations ignore moving statistics. Clearing the pointers before the
  // checks below means that an unsuitable descriptor there isn't an error.
  if (type == VELTLayerNorm || type == VELTGroupNorm)
    layer.moving_mean_desc.data = layer.moving_variance_desc.data = nullptr;
  if (!check_moving_statistic(layer.moving_mean_desc, "Moving Mean") ||
      !check_moving_statistic(layer.moving_variance_desc, "Moving Variance"))
    return false;
  // normalization_filter_create subtracts VELTBatchNorm from the type to index `filter_types`, so
  // a type outside this range must not get through.
  if (type < VELTBatchNorm || type > VELTGroupNorm)
    return report_failure<false>("VELT Normalization Create: normalization type not supported");
  // Both images must be converted before the later checks, which take the number of channels from
  // size[2]. For a vector, that field is only set by the conversion.
  if (!check_image(layer.i_desc, "input", "Input") || !check_image(layer.o_desc, "output", "Output")) return false;
  if (!check_parameter(layer.gamma_desc, "Gamma descriptor") || !check_parameter(layer.beta_desc, "Beta descriptor"))
    return false;
  if (!check_and_match_sizes(layer.i_desc, layer.o_desc)) return false;
  if (type == VELTGroupNorm && !check_groups(layer)) return false;
  // Layer normalizations have parameters shaped like part of the image, the other types one value
  // per channel. Only one of the two checks may run: the first converts vectors to images, and the
  // second accepts vectors only.
  if (type == VELTLayerNorm) {
    if (!check_layer_norm_parameters(layer)) return false;
  } else if (!check_channel_parameters(layer)) {
    return false;
  }
  // Written as a test for valid values so that NaN fails as well, since its comparisons are false.
  const bool is_valid_momentum = layer.momentum >= 0 && layer.momentum <= 1;
  if (!is_valid_momentum) return report_failure<false>("VELT Normalization: Error momentum must be between 0 and 1");
  return true;
}

}  // namespace

// Turns a vector of n elements with stride s into an image of 1 x 1 pixels with n channels and
// plane stride s. Other layouts stay as they are, so a second call has no effect.
void convert_vector_to_image(VELTNDArrayDescriptor& descriptor) {
  if (descriptor.layout != VELTDataLayoutVector) return;
  descriptor.layout = VELTDataLayoutImageCHW;
  // Size and stride must be moved before the last line overwrites them with 1.
  descriptor.size[2] = descriptor.size[0];
  descriptor.stride[2] = descriptor.stride[0];
  descriptor.size[0] = descriptor.size[1] = descriptor.stride[0] = descriptor.stride[1] = 1;
}

// Whether a parameter is contiguous and has the sizes of the input along all normalized dimensions. Images have the
// dimensions 0 to 2: channels, height and width. The normalized ones are those from `axis` on.
bool ndarray_matches_shape_up_to_axis(VELTNDArrayDescriptor& parameter, const VELTNDArrayDescriptor& input,
                                      size_t axis) {
  // The conversion stays in effect even if the function returns false.
  convert_vector_to_image(parameter);
  if (parameter.layout != input.layout) return false;
  // Descriptors begin with the last dimension.
  const size_t normalized_axis_count = 3 - axis;
  size_t contiguous_stride = 1;
  for (size_t i = 0; i < normalized_axis_count; ++i) {
    // For an input of 4 x 3 x 2 and axis 1, the parameter needs the sizes 4, 3 and the strides 1,
    // 4. Its size[2] isn't looked at.
    if (parameter.size[i] != input.size[i] || parameter.stride[i] != contiguous_stride) return false;
    contiguous_stride *= parameter.size[i];
  }
  return true;
}

// Returns null after logging an error if the description is invalid or memory runs out. The caller
// releases the result with normalization_filter_destroy. `parameters` may be null.
normalization_filter* normalization_filter_create(fused_layer_kind type,
                                                  const normalization_layer_parameters* description,
                                                  const filter_parameters* parameters) {
  if (!description) return report_failure<nullptr>("VELT Normalization: layer_params is NULL");
  // The checks modify this copy, so the client's description stays unchanged. The tensor data
  // isn't copied.
  normalization_layer_parameters layer = *description;
  if (!check_and_complete_layer(type, layer)) return nullptr;
  // Zero values are legal, so these are only messages and creation goes on.
  if (layer.epsilon == 0)
    log_verbose_message("VELT Normalization Warning: epsilon is zero, it may cause division by zero");
  if (layer.momentum == 0) log_verbose_message("VELT Normalization Warning: momentum is zero");
  void* const memory = filter_alloc(parameters, sizeof(normalization_filter));
  if (!memory) return report_failure<nullptr>("VELT Normalization: filter memory allocation failed");
  // The parameters are stored because the filter and its buffers must later be freed with the same
  // ones they were allocated with.
  return new (memory) normalization_filter{{filter_types[type - VELTBatchNorm]},
                                           layer,
                                           parameters ? *parameters : filter_parameters{}};
}

void normalization_filter_destroy(normalization_filter* filter) {
  if (!filter) return;
  // The parameters lie in the memory that the last call frees, so that call needs a copy outside
  // it.
  const filter_parameters parameters = filter->parameters;
  // Buffers that belong to the client are left alone. The others are freed before the filter,
  // which holds the pointers to them.
  if (!filter->cache_is_client_owned) {
    filter_free(&parameters, filter->x_hat);
    filter_free(&parameters, filter->inverse_variance);
  }
  filter_free(&parameters, filter);
}

// --- Shapes ---------------------------------------------------------------------------------------------------

uint32_t normalized_dimensions(const normalization_filter& filter) {
  // The dimensions of layer normalizations, for each value of `normalization_axis`.
  constexpr uint32_t axis_dimensions[] = {norm_width | norm_height | norm_channel, norm_width | norm_height,
                                          norm_width};
  // The result is a bit mask of the dimensions that are normalized together. For group
  // normalizations, norm_channel covers only the channels within one group, because groups are a
  // dimension of their own in the views.
  switch (filter.type) {
    case filter_type::batch_normalization: return norm_width | norm_height | norm_batch;
    case filter_type::instance_normalization: return norm_width | norm_height;
    case filter_type::group_normalization: return norm_width | norm_height | norm_channel;
    default: return axis_dimensions[filter.layer.normalization_axis];
  }
}

// Layer normalizations have one value for each position within the normalized dimensions. The
// other types have one per channel, which takes both the group and the channel within it to
// identify.
uint32_t gamma_and_beta_dimensions(const normalization_filter& filter) {
  return filter.type == filter_type::layer_normalization ? normalized_dimensions(filter) : norm_channel | norm_group;
}

// Returns a view of a batch of images. Its dimensions are the images, groups, channels of a group, rows and columns.
// Only group normalizations have more than one group.
view make_images_view(const normalization_filter& filter, const VELTNDArrayDescriptor& image, size_t batch_size,
                      size_t batch_stride) {
  const bool has_groups = filter.type == filter_type::group_normalization;
  // The group count is ignored for other types, where it may be 0. For group normalizations,
  // check_groups ensures that the division below leaves no remainder.
  const size_t groups = has_groups ? filter.layer.num_groups : 1;
  const size_t channels_per_group = image.size[2] / groups;
  const auto row_stride = static_cast<ptrdiff_t>(image.stride[1]);
  const auto plane_stride = static_cast<ptrdiff_t>(image.stride[2]);
  // With 32 channels in 8 groups, each group has 4 channels and starts 4 planes after the previous
  // one.
  const ptrdiff_t group_stride = plane_stride * static_cast<ptrdiff_t>(channels_per_group);
  return {.rank = norm_rank,
          .size = {batch_size, groups, channels_per_group, image.size[1], image.size[0]},
          .stride = {static_cast<ptrdiff_t>(batch_stride), group_stride, plane_stride, row_stride, 1},
          .data_type = image.data_type};
}

// Returns a view whose strides map a position in the images to an index into a contiguous array
// over the chosen dimensions. Bit k of `dimensions` selects dimension k. With 4 channels per group
// and only group and channel selected, the channel stride is 1 and the group stride 4, so channel
// 3 of group 2 has index 11.
view make_index_view(const view& images, uint32_t dimensions) {
  view indices = images;
  ptrdiff_t contiguous_stride = 1;
  // Goes from the last dimension to the first, so that the last selected one varies fastest. The
  // decrement within the condition ends the loop without k wrapping around in its body.
  for (size_t k = images.rank; k-- > 0;) {
    const bool is_indexed = dimensions >> k & 1;
    // Stride 0 makes all positions along an unselected dimension share one index.
    indices.stride[k] = is_indexed ? contiguous_stride : 0;
    if (is_indexed) contiguous_stride *= static_cast<ptrdiff_t>(images.size[k]);
  }
  return indices;
}

size_t normalization_filter::statistics_per_sample() const {
  if (type != filter_type::layer_normalization) return channels();
  const size_t rows_per_channel = layer.i_desc.size[1];
  // An image 5 wide and 3 high with 2 channels has 1 statistic for axis 0, 2 for axis 1 and 6 for
  // axis 2, where each row is normalized on its own.
  switch (layer.normalization_axis) {
    case 0: return 1;                                    // one for the whole image
    case 1: return channels();
    default: return channels() * rows_per_channel;
  }
}

}  // namespace velt
