// Shape rules of elementwise operators, and of those that reshape, permute, concatenate, repeat, pad or create tensors.
#pragma once

#include "qef/shape_rule_parts.h"

namespace QEF::shape_rules {

// Shape rules of elementwise operators. To broadcast shapes, their dimensions are aligned from the last one on.
shape_error broadcast(shapes operands, shape& result);
shape_error broadcast_binary(const shape& x, const shape& y, shape& result);
shape_error select(const shape& cond, const shape& a, const shape& b, shape& result);
shape_error copy_shape(const shape& x, shape& result);
shape_error check_axis_and_copy_shape(const shape& x, int64_t axis, shape& result);  // for softmax, cumsum and argsort
shape_error band_part(const shape& x, shape& result);

// Shape rules of operators that reshape or permute. Without `axes`, `squeeze` and `expand_dims` check the declared
// shape in `result`.
shape_error squeeze(const shape& x, int_span axes, shape& result);
shape_error expand_dims(const shape& x, int_span axes, shape& result);
shape_error flatten2d(const shape& x, int64_t axis, shape& result);
shape_error reshape(const shape& x, int_span target, shape& result);
shape_error reshape_like(const shape& x, shape& result);                   // checks the declared shape in `result`
shape_error transpose(const shape& x, int_span perm, shape& result);
shape_error reverse(const shape& x, int_span axes, shape& result);         // reverses all axes if the list is omitted
shape_error reverse_sequence(const shape& x, const shape& lengths, int64_t seq_axis, int64_t batch_axis, shape& result);

// Shape rules of operators that concatenate, repeat or pad.
shape_error concat(shapes values, int64_t axis, bool interleave, shape& result);
shape_error stack(shapes values, int64_t axis, shape& result);
shape_error tile(const shape& x, int_span reps, shape& result);
shape_error pad(const shape& x, int_span amounts, shape& result);
shape_error depth_to_space(const shape& x, int64_t factor, shape& result);  // also for pixel_shuffle
shape_error space_to_depth(const shape& x, int64_t factor, shape& result);  // also for pixel_unshuffle
shape_error batch_to_space(const shape& x, int_span block_shape, int_span crops, shape& result);
shape_error space_to_batch(const shape& x, int_span block_shape, int_span paddings, shape& result);

// Shape rules of operators that create tensors.
shape_error fill(int_span sizes, shape& result);
shape_error one_hot(const shape& indices, int64_t one_hot_vector_size, int64_t axis, shape& result);
// These functions return the number of elements in a range from `start` to `end`. They return nullopt if `step` is 0 or
// has the wrong sign. For floats, they also return nullopt if the number is infinite or exceeds 63 bits.
std::optional<int64_t> range_length(int64_t start, int64_t end, int64_t step);
std::optional<int64_t> range_length(float start, float end, float step);
shape_error shape_of(const shape& x, shape& result);
shape_error non_zero(const shape& x, shape& result);
shape_error random_categorical(const shape& x, int64_t size, shape& result);

}  // namespace QEF::shape_rules
