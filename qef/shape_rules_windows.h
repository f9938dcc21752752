// Shape rules of convolutions and pools, and of operators that resize or sample images.
#pragma once

#include "qef/shape_rule_parts.h"

namespace QEF::shape_rules {

// Shape rules of convolutions and pools. `pad` has two values for each spatial dimension. If `pad_type` is invalid, the
// spatial sizes that are declared in `result` are kept, because the compiler will report the error.
shape_error conv(const shape& x, const shape& weight, const shape* bias, int_span strides, int_span dilations,
                 text pad_type, int_span pad, int64_t groups, shape& result);
shape_error conv_transpose(const shape& x, const shape& weight, const shape* bias, int_span strides, int_span dilations,
                           text pad_type, int_span pad, int64_t groups, int_span output_shape, shape& result);
// Shape rule of a convolution's gradients. Infers the shapes of those that are enabled, in this order: gradient of x,
// of the weight, of the bias.
shape_error conv_grad(const shape& dy, const shape& x, const shape& weight, bool has_input_grad, bool has_weight_grad,
                      bool has_bias_grad, int_span strides, int_span dilations, text pad_type, int_span pad,
                      int64_t groups, std::span<shape> results);
// Shape rule of pools. If the sizes of x are known, the sizes that are declared in `result` are kept, because the
// compiler adapts the padding to them.
shape_error pool(const shape& x, int_span kernel_sizes, int_span strides, text pad_type, int_span pad, bool ceil_mode,
                 shape& result);

// Shape rules of operators on images.
shape_error crop(const shape& x, int_span crop_height, int_span crop_width, shape& result);
shape_error upsample(const shape& x, double scale_factor_height, double scale_factor_width, shape& result);
shape_error resize_to(const shape& x, int64_t target_size_height, int64_t target_size_width, shape& result);
shape_error resize(const shape& x, int_span target, int64_t resized_dims, shape& result);
shape_error crop_resize(const shape& x, const shape* roi, const shape* boxes, const shape* box_indices,
                        int64_t target_height, int64_t target_width, shape& result);
shape_error resample(const shape& x, const shape& coordinates, shape& result);
// An `output_height` or `output_width` of 0 means that the result has the height or width of x.
shape_error affine(const shape& x, const shape& transform_matrix, int64_t output_height, int64_t output_width,
                   shape& result);
shape_error non_maximum_suppression(const shape& boxes, const shape& scores, int64_t max_boxes,
                                    bool has_score_threshold, std::span<shape> results);

}  // namespace QEF::shape_rules
