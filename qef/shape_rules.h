// Shape rules of elementwise operators, and of those that reshape, permute, concatenate, repeat, pad or create tensors.
#pragma once

#include "qef/shape_rule_parts.h"

namespace QEF::shape_rules {

// Elementwise
problem broadcast(shapes operands, shape& result);                         // aligned at the last dimension
problem binary(const shape& x, const shape& y, shape& result);
problem select(const shape& cond, const shape& a, const shape& b, shape& result);
problem same_shape(const shape& x, shape& result);
problem same_along_axis(const shape& x, int64_t axis, shape& result);      // softmax, cumsum, argsort
problem band_part(const shape& x, shape& result);

// Reshaping and permuting
problem squeeze(const shape& x, ints axes, shape& result);                 // declared if there are no axes
problem expand_dims(const shape& x, ints axes, shape& result);             // declared if there are no axes
problem flatten2d(const shape& x, int64_t axis, shape& result);
problem reshape(const shape& x, ints target, shape& result);
problem reshape_like(const shape& x, shape& result);                       // declared
problem transpose(const shape& x, ints perm, shape& result);
problem reverse(const shape& x, ints axes, shape& result);                 // all axes if the list is missing
problem reverse_sequence(const shape& x, const shape& lengths, int64_t seq_axis, int64_t batch_axis, shape& result);

// Concatenating, repeating, padding
problem concat(shapes values, int64_t axis, bool interleave, shape& result);
problem stack(shapes values, int64_t axis, shape& result);
problem tile(const shape& x, ints reps, shape& result);
problem pad(const shape& x, ints amounts, shape& result);
problem depth_to_space(const shape& x, int64_t factor, shape& result);     // also for pixel_shuffle
problem space_to_depth(const shape& x, int64_t factor, shape& result);     // also for pixel_unshuffle
problem batch_to_space(const shape& x, ints block_shape, ints crops, shape& result);
problem space_to_batch(const shape& x, ints block_shape, ints paddings, shape& result);

// Creating tensors
problem fill(ints sizes, shape& result);
problem one_hot(const shape& indices, int64_t one_hot_vector_size, int64_t axis, shape& result);
// Return the number of elements of a range, or nullopt if `step` doesn't lead from `start` to `end`.
std::optional<int64_t> range_length(int64_t start, int64_t end, int64_t step);
std::optional<int64_t> range_length(float start, float end, float step);
problem shape_of(const shape& x, shape& result);
problem non_zero(const shape& x, shape& result);
problem random_categorical(const shape& x, int64_t size, shape& result);

}  // namespace QEF::shape_rules
