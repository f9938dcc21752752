#include "qef/shape_rules.h"

#include <cmath>

namespace QEF::shape_rules {

std::string describe(int64_t size) { return size < 0 ? "?" : std::to_string(size); }

std::string describe(const shape& x) {
  std::string result = "[";
  for (size_t i = 0; i < x.rank; ++i) {
    if (i > 0) result += ", ";
    result += describe(x[i]);
  }
  return result + "]";
}

int64_t count_elements(std::span<const int64_t> sizes) {
  int64_t product = 1;
  for (int64_t n : sizes) {
    if (n < 0) return shape::unknown;
    product = saturate(int128{product} * n);                // A size of 0 makes it 0, even after an overflow.
  }
  return product;
}

// Sets the bits in `marked_axes` of all axes in the list `axes`, where negative axes count from the last dimension. If
// the program omits the list, sets the bits of all `rank` dimensions. Returns an error text if an axis is out of range
// or occurs twice, otherwise an empty text. `name` is the name of the list in error messages.
shape_error check_and_mark_axes(text name, int_span axes, size_t rank, std::bitset<shape::capacity>& marked_axes) {
  if (!axes.is_given()) {
    for (size_t i = 0; i < rank; ++i) marked_axes.set(i);
    return {};
  }
  for (size_t i = 0; i < axes.size(); ++i) {
    const auto axis = normalize_axis(axes[i], rank);
    if (!axis) return axis_out_of_range_error(name, axes[i], rank);
    if (marked_axes[*axis]) return "dimension " + std::to_string(*axis) + " stands twice in " + std::string(name);
    marked_axes.set(*axis);
  }
  return {};
}

// --- Elementwise

// Broadcasts the shapes of all operands together. Dimensions are aligned from the last one on, and sizes of 1 are
// stretched: [4, 1, 3] and [2, 3] become [4, 2, 3]. If a size other than 1 is unknown (negative), that of the result is
// unknown, too. Returns an error text if sizes don't match, otherwise an empty text.
shape_error broadcast(shapes operands, shape& result) {
  shape output;
  for (const shape& x : operands) output.rank = std::max(output.rank, x.rank);
  for (size_t i = 0; i < output.rank; ++i) {
    int64_t size = 1;
    bool is_known = true;
    for (const shape& x : operands) {
      const size_t missing_dimensions = output.rank - x.rank;
      if (i < missing_dimensions) continue;                 // A missing dimension is broadcast, as one of size 1.
      const int64_t operand_size = x[i - missing_dimensions];
      if (operand_size == 1) continue;
      if (operand_size < 0) {
        is_known = false;
        continue;
      }
      if (size != 1 && size != operand_size)
        return "sizes " + std::to_string(size) + " and " + std::to_string(operand_size) + " do not go together in " +
               describe(operands[0]) + " and " + describe(operands[1]);
      size = operand_size;
    }
    output[i] = is_known ? size : shape::unknown;
  }
  result = output;
  return {};
}

shape_error broadcast_binary(const shape& x, const shape& y, shape& result) {
  if (x == y) {
    result = x;
    return {};
  }
  return broadcast(std::array{x, y}, result);
}

shape_error select(const shape& cond, const shape& a, const shape& b, shape& result) {
  return broadcast(std::array{cond, a, b}, result);
}

shape_error copy_shape(const shape& x, shape& result) {
  result = x;
  return {};
}

shape_error check_axis_and_copy_shape(const shape& x, int64_t axis, shape& result) {
  if (!normalize_axis(axis, x.rank)) return axis_out_of_range_error("axis", axis, x.rank);
  return copy_shape(x, result);
}

shape_error band_part(const shape& x, shape& result) {
  if (x.rank < 2) return wrong_shape_error("x", x, "a matrix");
  return copy_shape(x, result);
}

// --- Reshaping and permuting

static shape remove_unit_dimensions(const shape& x) {
  shape remaining;
  for (int64_t n : x.sizes())
    if (n != 1) remaining.add(n);
  return remaining;
}

// Checks the result that a program declares for `squeeze` or `expand_dims`: without dimensions of size 1, it must have
// the same sizes as x. For example, x [2, 1, ?] can become [2, ?, 1]. Then replaces the unknown sizes in `declared`,
// which are negative and shown here as ?, by those of x.
static shape_error complete_ignoring_unit_dimensions(const shape& x, shape& declared) {
  const shape squeezed_x = remove_unit_dimensions(x);
  const shape squeezed_declared = remove_unit_dimensions(declared);
  const auto accepts_size = [](int64_t declared_size, int64_t size) {
    return declared_size < 0 || declared_size == size;
  };
  if (!std::ranges::equal(squeezed_declared.sizes(), squeezed_x.sizes(), accepts_size))
    return describe(x) + " can't become " + describe(declared);
  size_t squeezed_dim = 0;
  for (size_t i = 0; i < declared.rank; ++i) {
    if (declared[i] == 1) continue;
    declared[i] = squeezed_x[squeezed_dim];
    ++squeezed_dim;
  }
  return {};
}

// Shape rule of the operator `squeeze`, which removes the dimensions `axes`. They must have size 1. If the program
// omits `axes`, it must declare the shape of the result. This declared shape is the initial value of `result`, and is
// checked against x. Returns an error text, or an empty text on success.
shape_error squeeze(const shape& x, int_span axes, shape& result) {
  if (!axes.is_given()) return complete_ignoring_unit_dimensions(x, result);
  std::bitset<shape::capacity> removed_axes;
  if (const shape_error error = check_and_mark_axes("axes", axes, x.rank, removed_axes)) return error;
  shape remaining;
  for (size_t i = 0; i < x.rank; ++i) {
    if (!removed_axes[i]) {
      remaining.add(x[i]);
      continue;
    }
    if (!are_compatible_sizes(x[i], 1))
      return "dimension " + std::to_string(i) + " has size " + describe(x[i]) + ", not 1";
  }
  result = remaining;
  return {};
}

// Shape rule of the operator `expand_dims`, which adds dimensions of size 1 to x. `axes` has their indices in the
// result: x [4, 5] with the axes [0, 2] becomes [1, 4, 1, 5]. If the program omits `axes`, it must declare the shape of
// the result. This declared shape is the initial value of `result`, and is checked against x. Returns an error text, or
// an empty text on success.
shape_error expand_dims(const shape& x, int_span axes, shape& result) {
  if (!axes.is_given()) return complete_ignoring_unit_dimensions(x, result);
  const size_t rank = x.rank + axes.size();
  if (rank > shape::capacity) return std::string(too_many_dimensions);
  std::bitset<shape::capacity> added_axes;
  if (const shape_error error = check_and_mark_axes("axes", axes, rank, added_axes)) return error;
  shape expanded;
  size_t next_x_dim = 0;
  for (size_t i = 0; i < rank; ++i) {
    if (added_axes[i]) {
      expanded.add(1);
      continue;
    }
    expanded.add(x[next_x_dim]);
    ++next_x_dim;
  }
  result = expanded;
  return {};
}

// Returns x with an additional dimension, which is dimension `dim` of the result. x has at most 7 dimensions.
static shape insert_dimension(const shape& x, size_t dim, int64_t size) {
  shape expanded;
  append_sizes(expanded, x.sizes().first(dim));
  expanded.add(size);
  append_sizes(expanded, x.sizes().subspan(dim));
  return expanded;
}

shape_error flatten2d(const shape& x, int64_t axis, shape& result) {
  const int64_t dim = axis < 0 ? axis + x.rank : axis;
  if (dim < 0 || dim > x.rank) return axis_out_of_range_error("axis", axis, x.rank);
  const size_t row_rank = static_cast<size_t>(dim);         // the number of dimensions that become the first one
  result = {count_elements(x.sizes().first(row_rank)), count_elements(x.sizes().subspan(row_rank))};
  return {};
}

static std::string element_count_error(const shape& x, const shape& target) {
  return describe(x) + " can't become " + describe(target) + ": the numbers of elements differ";
}

// Reads and checks the argument `shape` of `reshape`: its entries are sizes, 0, and at most one -1, which sets
// `inferred_dim`. In `sizes`, the -1 and values that are only known at run time become unknown.
static shape_error read_reshape_target(int_span target, shape& sizes, std::optional<size_t>& inferred_dim) {
  if (target.size() > shape::capacity) return std::string(too_many_dimensions);
  for (size_t i = 0; i < target.size(); ++i) {
    const int64_t size = target[i];
    sizes.add(size);
    if (size >= 0 || size == unknown_value) continue;
    if (size != -1) return "shape holds " + std::to_string(size);
    if (inferred_dim) return "shape has more than one -1";
    inferred_dim = i;
  }
  return {};
}

// The target shape of `reshape`, in which sizes of x have replaced each 0.
struct completed_target {
  shape sizes;
  shape uncopied_x;                             // x, with 1 instead of the sizes that replaced a 0
};

// Replaces each 0 in the target shape of `reshape` by the size of x in the same dimension, counted from the last one.
// If x has no such dimension, the 0 becomes a 1. In `uncopied_x`, a copy of x, the sizes that were used are replaced by
// 1. Its number of elements is then that of all other target sizes together.
//
// For example, x [2, 3, 4] with the target [0, 2, -1] gives the sizes [2, 2, -1] and the uncopied x [1, 3, 4].
static completed_target complete_reshape_target(const shape& x, const shape& target) {
  completed_target completed{.sizes = target, .uncopied_x = x};
  for (size_t i = 0; i < target.rank; ++i) {
    if (target[i] != 0) continue;
    const size_t distance_from_end = target.rank - i;
    if (distance_from_end > x.rank) {
      completed.sizes[i] = 1;
      continue;
    }
    const size_t x_dim = x.rank - distance_from_end;
    completed.sizes[i] = x[x_dim];
    completed.uncopied_x[x_dim] = 1;
  }
  return completed;
}

// Shape rule of the operator `reshape`. An entry 0 of `target` copies the size of x in the same dimension, counted from
// the last one. One entry may be -1, and is inferred from the number of elements. Entries that are only known at run
// time are `unknown_value`. Returns an error text, or an empty text on success.
//
// For example, x [2, 3, 4] with the target [0, 2, -1] becomes [2, 2, 6]: the 0 copies the size 2. The other dimensions
// of x, `uncopied_x`, have 12 elements, and 12 / 2 = 6.
shape_error reshape(const shape& x, int_span target, shape& result) {
  shape target_sizes;
  std::optional<size_t> inferred_dim;
  if (const shape_error error = read_reshape_target(target, target_sizes, inferred_dim)) return error;
  auto [reshaped, uncopied_x] = complete_reshape_target(x, target_sizes);
  if (target.has_unknown_values()) {
    result = reshaped;
    return {};
  }

  // The dimensions of x that aren't copied have as many elements as those that `target` states or infers.
  int64_t stated_count = 1;
  for (int64_t n : target_sizes.sizes())
    if (n > 0) stated_count = multiply_sizes(stated_count, n);
  const int64_t uncopied_count = count_elements(uncopied_x.sizes());
  const bool is_count_known = uncopied_count >= 0;
  if (inferred_dim && is_count_known) {
    if (uncopied_count % stated_count != 0) return element_count_error(x, reshaped);
    reshaped[*inferred_dim] = uncopied_count / stated_count;
  }
  if (!inferred_dim && uncopied_count != stated_count) {
    // If x is empty, a 0 in `target` may also mean size 0.
    const bool are_both_empty = count_elements(x.sizes()) == 0 && count_elements(target_sizes.sizes()) == 0;
    if (are_both_empty) reshaped = target_sizes;
    else if (is_count_known) return element_count_error(x, reshaped);
  }
  result = reshaped;
  return {};
}

shape_error reshape_like(const shape& x, shape& result) {
  const int64_t element_count = count_elements(x.sizes());
  const int64_t declared_element_count = count_elements(result.sizes());
  if (!are_compatible_sizes(element_count, declared_element_count)) return element_count_error(x, result);
  return {};
}

shape_error transpose(const shape& x, int_span perm, shape& result) {
  std::bitset<shape::capacity> used_axes;
  if (perm.size() != x.rank)
    return "perm has " + std::to_string(perm.size()) + " entries, x " + std::to_string(x.rank) + " dimensions";
  if (const shape_error error = check_and_mark_axes("perm", perm, x.rank, used_axes)) return error;
  shape permuted;
  for (size_t i = 0; i < x.rank; ++i) permuted.add(x[*normalize_axis(perm[i], x.rank)]);
  result = permuted;
  return {};
}

shape_error reverse(const shape& x, int_span axes, shape& result) {
  std::bitset<shape::capacity> reversed_axes;
  if (const shape_error error = check_and_mark_axes("axes", axes, x.rank, reversed_axes)) return error;
  return copy_shape(x, result);
}

// Shape rule of the operator `reverse_sequence`. x contains one sequence for each index of the dimension `batch_axis`,
// and `seq_axis` is the dimension of the time steps. `lengths` has the number of time steps to reverse for each
// sequence. The result has the shape of x. Returns an error text, or an empty text on success.
shape_error reverse_sequence(const shape& x, const shape& lengths, int64_t seq_axis, int64_t batch_axis,
                             shape& result) {
  const auto sequence_dim = normalize_axis(seq_axis, x.rank);
  const auto batch_dim = normalize_axis(batch_axis, x.rank);
  if (!sequence_dim) return axis_out_of_range_error("seq_axis", seq_axis, x.rank);
  if (!batch_dim) return axis_out_of_range_error("batch_axis", batch_axis, x.rank);
  if (sequence_dim == batch_dim) return "seq_axis and batch_axis are both " + std::to_string(*batch_dim);
  const int64_t sequence_count = x[*batch_dim];
  if (lengths.rank != 1 || !are_compatible_sizes(lengths[0], sequence_count))
    return "lengths is " + describe(lengths) + ", not one length for each of " + describe(sequence_count) +
           " sequences";
  return copy_shape(x, result);
}

// --- Concatenating, repeating, padding

// Shape rule of the operator `concat`, which joins tensors along the dimension `axis`. The size of this dimension is
// the sum of all sizes, and the other sizes must be equal. With `interleave`, elements of all tensors alternate along
// this dimension, so all tensors need the same shape. Returns an error text, or an empty text on success.
shape_error concat(shapes values, int64_t axis, bool interleave, shape& result) {
  // Scalars are treated as lists with one element.
  const auto scalar_as_vector = [](const shape& x) { return x.rank == 0 ? shape{1} : x; };
  const shape first = scalar_as_vector(values[0]);
  const auto concatenated_dim = normalize_axis(axis, first.rank);
  if (!concatenated_dim) return axis_out_of_range_error("axis", axis, first.rank);
  if (interleave && first.rank == shape::capacity) return "interleaved values have at most 7 dimensions";

  shape concatenated = first;
  for (const shape& value : values.subspan(1)) {
    const shape x = scalar_as_vector(value);
    // All sizes must be the same, except in the concatenated dimension if the values aren't interleaved.
    shape expected_shape = concatenated;
    expected_shape[*concatenated_dim] = interleave ? first[*concatenated_dim] : shape::unknown;
    if (!are_compatible_shapes(x, expected_shape)) return describe(x) + " can't follow " + describe(values[0]);
    for (size_t i = 0; i < x.rank; ++i) {
      const bool is_concatenated = i == *concatenated_dim;
      concatenated[i] = is_concatenated ? add_sizes(concatenated[i], x[i]) : merge_sizes(concatenated[i], x[i]);
    }
  }
  result = concatenated;
  return {};
}

// Shape rule of the operator `stack`, which joins tensors of equal shape along a new dimension. `axis` is the index of
// the new dimension in the result, and its size is the number of tensors. For example, three tensors [4, 5] with axis =
// 1 become [4, 3, 5]. Returns an error text, or an empty text on success.
shape_error stack(shapes values, int64_t axis, shape& result) {
  const shape& first = values[0];
  if (first.rank == shape::capacity) return std::string(too_many_dimensions);
  const size_t stacked_rank = first.rank + size_t{1};
  const auto stacked_dim = normalize_axis(axis, stacked_rank);
  if (!stacked_dim) return axis_out_of_range_error("axis", axis, stacked_rank);
  shape value_shape = first;
  for (const shape& x : values.subspan(1)) {
    if (!are_compatible_shapes(x, first)) return "values differ: " + describe(first) + " and " + describe(x);
    // A size is only known in the result if it is known in all tensors.
    for (size_t i = 0; i < x.rank; ++i) value_shape[i] = merge_sizes(value_shape[i], x[i]);
  }
  result = insert_dimension(value_shape, *stacked_dim, static_cast<int64_t>(values.size()));
  return {};
}

shape_error tile(const shape& x, int_span reps, shape& result) {
  if (reps.size() != x.rank)
    return "reps has " + std::to_string(reps.size()) + " entries, x " + std::to_string(x.rank) + " dimensions";
  shape tiled;
  for (size_t i = 0; i < x.rank; ++i) {
    const int64_t repetitions = reps[i];
    if (repetitions < 0 && repetitions != unknown_value) return "reps holds " + std::to_string(repetitions);
    tiled.add(multiply_sizes(repetitions, x[i]));
  }
  result = tiled;
  return {};
}

// Shape rule of the operator `pad`, which adds elements before and after those of x. `amounts` has these two numbers
// for each padded dimension, and belongs to the last dimensions of x. For example, x [2, 3, 4] with the amounts [1, 2]
// becomes [2, 3, 7]. Amounts that are only known at run time are `unknown_value`. Returns an error text, or an empty
// text on success.
shape_error pad(const shape& x, int_span amounts, shape& result) {
  const size_t padded_dim_count = amounts.size() / 2;
  if (amounts.size() % 2 != 0 || padded_dim_count > x.rank)
    return "pad has " + std::to_string(amounts.size()) +
           " amounts; two per dimension are allowed, last dimensions last";
  const size_t first_padded_dim = x.rank - padded_dim_count;
  shape padded_shape = x;
  for (size_t i = 0; i < padded_dim_count; ++i) {
    const size_t dim = first_padded_dim + i;
    const int64_t pad_before = amounts[2 * i];
    const int64_t pad_after = amounts[2 * i + 1];
    if (x[dim] < 0 || pad_before == unknown_value || pad_after == unknown_value) {
      padded_shape[dim] = shape::unknown;
      continue;
    }
    // Negative amounts remove elements.
    const int128 padded_size = int128{x[dim]} + pad_before + pad_after;
    if (padded_size < 0)
      return "pad takes more than the " + describe(x[dim]) + " of dimension " + std::to_string(dim);
    padded_shape[dim] = saturate(padded_size);
  }
  result = padded_shape;
  return {};
}

// --- Moving blocks of pixels

shape_error depth_to_space(const shape& x, int64_t factor, shape& result) {
  if (x.rank != 4) return wrong_shape_error("x", x, "[N, C, H, W]");
  if (factor < 1) return "the factor is " + std::to_string(factor) + ", not 1 or more";
  const int64_t batch = x[0], channels = x[1], height = x[2], width = x[3];
  const int128 block_area = int128{factor} * factor;
  if (channels >= 0 && channels % block_area != 0)
    return describe(channels) + " channels can't be cut by " + std::to_string(factor) + " squared";
  const int64_t output_channels = channels < 0 ? shape::unknown : static_cast<int64_t>(channels / block_area);
  result = {batch, output_channels, multiply_sizes(height, factor), multiply_sizes(width, factor)};
  return {};
}

shape_error space_to_depth(const shape& x, int64_t factor, shape& result) {
  if (x.rank != 4) return wrong_shape_error("x", x, "[N, C, H, W]");
  if (factor < 1) return "the factor is " + std::to_string(factor) + ", not 1 or more";
  const int64_t batch = x[0], channels = x[1], height = x[2], width = x[3];
  for (int64_t size : {height, width})
    if (size >= 0 && size % factor != 0)
      return "size " + describe(size) + " can't be cut into parts of " + std::to_string(factor);
  const auto divide_by_factor = [&](int64_t size) { return size < 0 ? shape::unknown : size / factor; };
  const int64_t output_channels = multiply_sizes(multiply_sizes(channels, factor), factor);
  result = {batch, output_channels, divide_by_factor(height), divide_by_factor(width)};
  return {};
}

// Checks the arguments of `space_to_batch` and `batch_to_space`. x is [batch, channels, spatial dimensions...].
// `block_shape` must have one positive factor for each spatial dimension. `amounts`, the paddings or crops, must have
// two non-negative values for each, before and after the dimension. `name` is the name of `amounts` in error messages.
// Returns an error text, or an empty text on success.
static shape_error check_block_parameters(const shape& x, int_span block_shape, text name, int_span amounts) {
  if (x.rank < first_spatial_dim) return wrong_shape_error("x", x, "[N, C, ...]");
  const size_t spatial_rank = x.rank - first_spatial_dim;
  if (block_shape.size() != spatial_rank) return "block_shape needs " + std::to_string(spatial_rank) + " factors";
  if (amounts.size() != 2 * spatial_rank)
    return std::string(name) + " needs " + std::to_string(2 * spatial_rank) + " amounts";
  for (size_t i = 0; i < spatial_rank; ++i) {
    const int64_t amount_before = amounts[2 * i];
    const int64_t amount_after = amounts[2 * i + 1];
    if (amount_before < 0) return std::string(name) + " holds " + std::to_string(amount_before);
    if (block_shape[i] < 1) return "block_shape holds " + std::to_string(block_shape[i]);
    if (amount_after < 0) return std::string(name) + " holds " + std::to_string(amount_after);
  }
  return {};
}

// Shape rule of the operator `batch_to_space`, the inverse of `space_to_batch`. x is [batch, channels, spatial
// dimensions...]. Each spatial dimension is multiplied by its entry of `block_shape`, and then cropped. The batch is
// divided by all these factors. `crops` has two amounts for each spatial dimension, at its begin and at its end.
//
// For example, x [4, 3, 2, 3] with the block shape [2, 2] and no crops becomes [1, 3, 4, 6]. Returns an error text, or
// an empty text on success.
shape_error batch_to_space(const shape& x, int_span block_shape, int_span crops, shape& result) {
  if (const shape_error error = check_block_parameters(x, block_shape, "crops", crops)) return error;
  shape output = x;
  int64_t block_size = 1;                       // the number of batch items that become one
  for (size_t i = 0; i < block_shape.size(); ++i) {
    const size_t dim = first_spatial_dim + i;
    block_size = multiply_sizes(block_size, block_shape[i]);
    if (x[dim] < 0) continue;
    const int128 cropped_size = int128{x[dim]} * block_shape[i] - crops[2 * i] - crops[2 * i + 1];
    if (cropped_size < 0) return "crops take more than there is of dimension " + std::to_string(dim);
    output[dim] = saturate(cropped_size);
  }
  const int64_t batch = x[0];
  if (batch >= 0) {
    if (batch % block_size != 0)
      return "a batch of " + describe(batch) + " can't be cut into " + std::to_string(block_size) + " blocks";
    output[0] = batch / block_size;
  }
  result = output;
  return {};
}

// Shape rule of the operator `space_to_batch`. x is [batch, channels, spatial dimensions...]. Each spatial dimension is
// padded, and then divided by its entry of `block_shape`. The batch is multiplied by all these factors. `paddings` has
// two amounts for each spatial dimension, before and after it.
//
// For example, x [1, 3, 4, 6] with the block shape [2, 2] and no padding becomes [4, 3, 2, 3]. Returns an error text,
// or an empty text on success.
shape_error space_to_batch(const shape& x, int_span block_shape, int_span paddings, shape& result) {
  if (const shape_error error = check_block_parameters(x, block_shape, "paddings", paddings)) return error;
  shape output = x;
  for (size_t i = 0; i < block_shape.size(); ++i) {
    const size_t dim = first_spatial_dim + i;
    const int64_t factor = block_shape[i];
    output[0] = multiply_sizes(output[0], factor);
    if (x[dim] < 0) continue;
    const int128 padded_size = int128{x[dim]} + paddings[2 * i] + paddings[2 * i + 1];
    if (padded_size % factor != 0)
      return "size " + std::to_string(saturate(padded_size)) + " can't be cut into blocks of " + std::to_string(factor);
    output[dim] = saturate(padded_size / factor);
  }
  result = output;
  return {};
}

// --- Creating tensors

shape_error fill(int_span sizes, shape& result) {
  if (sizes.size() > shape::capacity) return std::string(too_many_dimensions);
  shape filled;
  for (size_t i = 0; i < sizes.size(); ++i) {
    if (sizes[i] < 0 && sizes[i] != unknown_value) return "shape holds " + std::to_string(sizes[i]);
    filled.add(sizes[i]);
  }
  result = filled;
  return {};
}

shape_error one_hot(const shape& indices, int64_t one_hot_vector_size, int64_t axis, shape& result) {
  if (indices.rank == shape::capacity) return std::string(too_many_dimensions);
  const size_t output_rank = indices.rank + size_t{1};
  const auto vector_dim = normalize_axis(axis, output_rank);
  if (!vector_dim) return axis_out_of_range_error("axis", axis, output_rank);
  if (one_hot_vector_size < 0 && one_hot_vector_size != unknown_value)
    return "one_hot_vector_size is " + std::to_string(one_hot_vector_size);
  result = insert_dimension(indices, *vector_dim, one_hot_vector_size);
  return {};
}

std::optional<int64_t> range_length(int64_t start, int64_t end, int64_t step) {
  if (step == 0) return std::nullopt;
  const int128 distance = int128{end} - start;
  const bool has_wrong_sign = (distance < 0 && step > 0) || (distance > 0 && step < 0);
  if (has_wrong_sign) return std::nullopt;
  // Round the quotient up. Both operands have the same sign.
  const int128 rounding = step > 0 ? int128{step} - 1 : int128{step} + 1;
  return saturate((distance + rounding) / step);
}

std::optional<int64_t> range_length(float start, float end, float step) {
  constexpr float int64_limit = 0x1p63f;
  if (step == 0) return std::nullopt;
  const float distance = end - start;
  const bool has_wrong_sign = distance * step < 0;
  if (has_wrong_sign) return std::nullopt;
  const float length = std::fabs(distance / step) + 0.5f;
  if (!std::isfinite(length) || length >= int64_limit) return std::nullopt;
  return static_cast<int64_t>(length);
}

shape_error shape_of(const shape& x, shape& result) {
  result = {x.rank};
  return {};
}

shape_error non_zero(const shape& x, shape& result) {
  result = {shape::unknown, x.rank};
  return {};
}

shape_error random_categorical(const shape& x, int64_t size, shape& result) {
  if (x.rank == 0) return "x has no dimensions";
  if (size < 0) return "size is " + std::to_string(size);
  const size_t last_dim = x.rank - size_t{1};
  shape output = x;
  output[last_dim] = size;
  result = output;
  return {};
}

}  // namespace QEF::shape_rules
