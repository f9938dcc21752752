// Shape rules of convolutions and pools, and of operators that resize or sample images.
#pragma once

#include "qef/shape_rule_parts.h"

namespace QEF::shape_rules {

// Windows. `pad` has two values for each spatial dimension. If `pad_type` is invalid, declared sizes stay unchanged,
// because the compiler will report that.
problem conv(const shape& x, const shape& weight, const shape* bias, ints strides, ints dilations, text pad_type,
             ints pad, int64_t groups, shape& result);
problem conv_transpose(const shape& x, const shape& weight, const shape* bias, ints strides, ints dilations,
                       text pad_type, ints pad, int64_t groups, ints output_shape, shape& result);
// Returns the shapes of the enabled gradients: of x, the weight and the bias.
problem conv_grad(const shape& dy, const shape& x, const shape& weight, bool has_input_grad, bool has_weight_grad,
                  bool has_bias_grad, ints strides, ints dilations, text pad_type, ints pad, int64_t groups,
                  std::span<shape> results);
// A declared size stays unchanged if the size of x is known, because the padding is chosen to match it.
problem pool(const shape& x, ints kernel_sizes, ints strides, text pad_type, ints pad, bool ceil_mode, shape& result);

// Images
problem crop(const shape& x, ints crop_height, ints crop_width, shape& result);
problem upsample(const shape& x, double scale_factor_height, double scale_factor_width, shape& result);
problem resize_to(const shape& x, int64_t target_size_height, int64_t target_size_width, shape& result);
problem resize(const shape& x, ints target, int64_t resized_dims, shape& result);
problem crop_resize(const shape& x, const shape* roi, const shape* boxes, const shape* box_indices,
                    int64_t target_height, int64_t target_width, shape& result);
problem resample(const shape& x, const shape& coordinates, shape& result);
// An output size of 0 means the size of x.
problem affine(const shape& x, const shape& transform_matrix, int64_t output_height, int64_t output_width,
               shape& result);
problem non_maximum_suppression(const shape& boxes, const shape& scores, int64_t max_boxes, bool has_score_threshold,
                                std::span<shape> results);

}  // namespace QEF::shape_rules
