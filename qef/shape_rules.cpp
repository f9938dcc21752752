#include "qef/shape_rules.h"

#include "foundation/checked.h"

#include <cmath>
#include <utility>

namespace QEF::shape_rules {

std::string describe(int64_t size) { return size < 0 ? "?" : std::to_string(size); }

std::string describe(const shape& x) {
  std::string result = "[";
  for (size_t i = 0; i < x.rank; ++i) result += (i ? ", " : "") + describe(x[i]);
  return result + "]";
}

int64_t count_elements(std::span<const int64_t> sizes) {
  int64_t product = 1;
  bool is_too_large = false;
  for (int64_t n : sizes) {
    if (n < 0) return shape::unknown;
    const auto next_product = velt::checked_mul(product, n);
    is_too_large |= !next_product;
    product = n == 0 ? 0 : next_product.value_or(product);
  }
  return is_too_large && product != 0 ? saturated_size : product;
}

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

shape_error broadcast(shapes operands, shape& result) {
  shape output;
  for (const shape& x : operands) output.rank = std::max(output.rank, x.rank);
  for (size_t i = 0; i < output.rank; ++i) {
    int64_t size = 1;
    bool is_known = true;
    for (const shape& x : operands) {
      const size_t missing_dimensions = output.rank - x.rank;
      const int64_t operand_size = i < missing_dimensions ? 1 : x[i - missing_dimensions];
      if (operand_size < 0) is_known = false;
      else if (size == 1) size = operand_size;
      else if (operand_size != 1 && operand_size != size)
        return "sizes " + std::to_string(size) + " and " + std::to_string(operand_size) + " do not go together in " +
               describe(operands[0]) + " and " + describe(operands[1]);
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

// Checks that two shapes are equal except for dimensions of size 1. Sizes that are unknown in `declared` are copied
// from x.
static shape_error complete_ignoring_unit_dimensions(const shape& x, shape& declared) {
  const auto remove_unit_dimensions = [](const shape& source) {
    shape remaining;
    for (int64_t n : source.sizes())
      if (n != 1) remaining.add(n);
    return remaining;
  };
  const shape squeezed_x = remove_unit_dimensions(x), squeezed_declared = remove_unit_dimensions(declared);
  if (!std::ranges::equal(squeezed_x.sizes(), squeezed_declared.sizes(), [](int64_t size, int64_t declared_size) {
        return declared_size < 0 || size == declared_size;
      }))
    return describe(x) + " can't become " + describe(declared);
  for (size_t i = 0, x_index = 0; i < declared.rank; ++i)
    if (declared[i] != 1) declared[i] = squeezed_x[x_index++];
  return {};
}

shape_error squeeze(const shape& x, int_span axes, shape& result) {
  if (!axes.is_given()) return complete_ignoring_unit_dimensions(x, result);
  std::bitset<shape::capacity> removed_axes;
  if (const shape_error error = check_and_mark_axes("axes", axes, x.rank, removed_axes)) return error;
  shape remaining;
  for (size_t i = 0; i < x.rank; ++i) {
    if (!removed_axes[i]) remaining.add(x[i]);
    else if (!are_compatible_sizes(x[i], 1))
      return "dimension " + std::to_string(i) + " has size " + describe(x[i]) + ", not 1";
  }
  result = remaining;
  return {};
}

shape_error expand_dims(const shape& x, int_span axes, shape& result) {
  if (!axes.is_given()) return complete_ignoring_unit_dimensions(x, result);
  const size_t rank = x.rank + axes.size();
  if (rank > shape::capacity) return std::string(too_many_dimensions);
  std::bitset<shape::capacity> added_axes;
  if (const shape_error error = check_and_mark_axes("axes", axes, rank, added_axes)) return error;
  shape expanded;
  for (size_t i = 0, x_index = 0; i < rank; ++i) expanded.add(added_axes[i] ? 1 : x[x_index++]);
  result = expanded;
  return {};
}

shape_error flatten2d(const shape& x, int64_t axis, shape& result) {
  const int64_t dim = axis < 0 ? axis + x.rank : axis;
  if (dim < 0 || dim > x.rank) return axis_out_of_range_error("axis", axis, x.rank);
  const auto sizes = x.sizes();
  result = {count_elements(sizes.first(static_cast<size_t>(dim))),
            count_elements(sizes.subspan(static_cast<size_t>(dim)))};
  return {};
}

shape_error reshape(const shape& x, int_span target, shape& result) {
  if (target.size() > shape::capacity) return std::string(too_many_dimensions);
  // A 0 in `target` stands for the size of x in the same dimension, counted from the last one. `uncopied_sizes` has the
  // sizes of x that aren't used in this way, and 1 for the others.
  shape reshaped, target_shape, uncopied_sizes = x;
  int64_t explicit_element_count = 1;
  std::optional<size_t> inferred_dim;
  bool is_target_known = true;
  for (size_t i = 0; i < target.size(); ++i) {
    const int64_t n = target[i];
    reshaped.add(n);
    target_shape.add(n);
    const size_t distance_from_end = target.size() - i;
    if (n == unknown_value) {
      is_target_known = false;
    } else if (n == 0) {
      reshaped[i] = distance_from_end <= x.rank ? std::exchange(uncopied_sizes[x.rank - distance_from_end], 1) : 1;
    } else if (n == -1) {
      if (inferred_dim) return "shape has more than one -1";
      inferred_dim = i;
    } else if (n < 0) {
      return "shape holds " + std::to_string(n);
    } else {
      explicit_element_count = saturate(int128{explicit_element_count} * n);
    }
  }
  if (is_target_known) {
    const int64_t uncopied_element_count = count_elements(uncopied_sizes.sizes());
    // If x is empty, a 0 in `target` may also mean size 0.
    if (!inferred_dim && uncopied_element_count != explicit_element_count && count_elements(x.sizes()) == 0 &&
        count_elements(target_shape.sizes()) == 0)
      return result = target_shape, shape_error{};
    if (uncopied_element_count >= 0 && (inferred_dim ? uncopied_element_count % explicit_element_count != 0
                                                     : uncopied_element_count != explicit_element_count))
      return describe(x) + " can't become " + describe(reshaped) + ": the numbers of elements differ";
    if (inferred_dim)
      reshaped[*inferred_dim] =
          uncopied_element_count < 0 ? shape::unknown : uncopied_element_count / explicit_element_count;
  }
  result = reshaped;
  return {};
}

shape_error reshape_like(const shape& x, shape& result) {
  const int64_t actual_count = count_elements(x.sizes()), expected_count = count_elements(result.sizes());
  if (actual_count >= 0 && expected_count >= 0 && actual_count != expected_count)
    return describe(x) + " can't become " + describe(result) + ": the numbers of elements differ";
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

shape_error reverse_sequence(const shape& x, const shape& lengths, int64_t seq_axis, int64_t batch_axis,
                             shape& result) {
  const auto sequence = normalize_axis(seq_axis, x.rank), batch = normalize_axis(batch_axis, x.rank);
  if (!sequence) return axis_out_of_range_error("seq_axis", seq_axis, x.rank);
  if (!batch) return axis_out_of_range_error("batch_axis", batch_axis, x.rank);
  if (sequence == batch) return "seq_axis and batch_axis are both " + std::to_string(*batch);
  if (lengths.rank != 1 || !are_compatible_sizes(lengths[0], x[*batch]))
    return "lengths is " + describe(lengths) + ", not one length for each of " + describe(x[*batch]) + " sequences";
  return copy_shape(x, result);
}

// --- Concatenating, repeating, padding

shape_error concat(shapes values, int64_t axis, bool interleave, shape& result) {
  // Scalars are treated as lists with one element.
  const auto scalar_as_vector = [](const shape& x) { return x.rank == 0 ? shape{1} : x; };
  const shape first = scalar_as_vector(values[0]);
  shape concatenated = first;
  const auto dim = normalize_axis(axis, concatenated.rank);
  if (!dim) return axis_out_of_range_error("axis", axis, concatenated.rank);
  if (interleave && concatenated.rank == shape::capacity) return "interleaved values have at most 7 dimensions";
  for (const shape& value : values.subspan(1)) {
    const shape x = scalar_as_vector(value);
    if (x.rank != concatenated.rank) return describe(x) + " can't follow " + describe(values[0]);
    for (size_t i = 0; i < x.rank; ++i) {
      int64_t& concatenated_size = concatenated[i];
      if (i != *dim || interleave) {
        if (!are_compatible_sizes(i == *dim ? first[i] : concatenated_size, x[i]))
          return describe(x) + " can't follow " + describe(values[0]);
        if (i != *dim) concatenated_size = merge_sizes(concatenated_size, x[i]);
      }
      if (i == *dim)
        concatenated_size =
            concatenated_size < 0 || x[i] < 0 ? shape::unknown : saturate(int128{concatenated_size} + x[i]);
    }
  }
  result = concatenated;
  return {};
}

shape_error stack(shapes values, int64_t axis, shape& result) {
  const shape& first = values[0];
  if (first.rank == shape::capacity) return std::string(too_many_dimensions);
  const auto dim = normalize_axis(axis, first.rank + size_t{1});
  if (!dim) return axis_out_of_range_error("axis", axis, first.rank + size_t{1});
  shape sizes = first;
  for (const shape& x : values.subspan(1)) {
    if (!std::ranges::equal(x.sizes(), first.sizes(), are_compatible_sizes))
      return "values differ: " + describe(first) + " and " + describe(x);
    for (size_t i = 0; i < x.rank; ++i) sizes[i] = merge_sizes(sizes[i], x[i]);
  }
  shape stacked;
  for (size_t i = 0, size_index = 0; i <= first.rank; ++i)
    stacked.add(i == *dim ? static_cast<int64_t>(values.size()) : sizes[size_index++]);
  result = stacked;
  return {};
}

shape_error tile(const shape& x, int_span reps, shape& result) {
  if (reps.size() != x.rank)
    return "reps has " + std::to_string(reps.size()) + " entries, x " + std::to_string(x.rank) + " dimensions";
  shape tiled;
  for (size_t i = 0; i < x.rank; ++i) {
    const int64_t repetitions = reps[i];
    if (repetitions < 0 && repetitions != unknown_value) return "reps holds " + std::to_string(repetitions);
    tiled.add(repetitions < 0 || x[i] < 0 ? shape::unknown : saturate(int128{repetitions} * x[i]));
  }
  result = tiled;
  return {};
}

shape_error pad(const shape& x, int_span amounts, shape& result) {
  const size_t padded_dimensions = amounts.size() / 2;
  if (amounts.size() % 2 != 0 || padded_dimensions > x.rank)
    return "pad has " + std::to_string(amounts.size()) +
           " amounts; two per dimension are allowed, last dimensions last";
  shape padded_shape = x;
  for (size_t i = 0; i < padded_dimensions; ++i) {
    int64_t& size = padded_shape[x.rank - padded_dimensions + i];
    const int64_t pad_before = amounts[2 * i], pad_after = amounts[2 * i + 1];
    if (size < 0 || pad_before == unknown_value || pad_after == unknown_value) {
      size = shape::unknown;
      continue;
    }
    const int128 padded_size = int128{size} + pad_before + pad_after;
    if (padded_size < 0)
      return "pad takes more than the " + describe(size) + " of dimension " +
             std::to_string(x.rank - padded_dimensions + i);
    size = saturate(padded_size);
  }
  result = padded_shape;
  return {};
}

// --- Moving blocks of pixels

shape_error depth_to_space(const shape& x, int64_t factor, shape& result) {
  if (x.rank != 4) return wrong_shape_error("x", x, "[N, C, H, W]");
  if (factor < 1) return "the factor is " + std::to_string(factor) + ", not 1 or more";
  const int128 area = int128{factor} * factor;
  if (x[1] >= 0 && x[1] % area != 0)
    return describe(x[1]) + " channels can't be cut by " + std::to_string(factor) + " squared";
  const auto multiply = [&](int64_t n) { return n < 0 ? shape::unknown : saturate(int128{n} * factor); };
  result = {x[0], x[1] < 0 ? shape::unknown : static_cast<int64_t>(x[1] / area), multiply(x[2]), multiply(x[3])};
  return {};
}

shape_error space_to_depth(const shape& x, int64_t factor, shape& result) {
  if (x.rank != 4) return wrong_shape_error("x", x, "[N, C, H, W]");
  if (factor < 1) return "the factor is " + std::to_string(factor) + ", not 1 or more";
  for (size_t i : {2, 3})
    if (x[i] >= 0 && x[i] % factor != 0)
      return "size " + describe(x[i]) + " can't be cut into parts of " + std::to_string(factor);
  const auto divide = [&](int64_t n) { return n < 0 ? shape::unknown : n / factor; };
  result = {x[0], x[1] < 0 ? shape::unknown : saturate(int128{x[1]} * factor * factor), divide(x[2]), divide(x[3])};
  return {};
}

// Checks that `block_shape` has one positive value for each spatial dimension of x, and `amounts` has two non-negative
// ones.
static shape_error check_block_parameters(const shape& x, int_span block_shape, text name, int_span amounts) {
  if (x.rank < 2) return wrong_shape_error("x", x, "[N, C, ...]");
  const size_t spatial_rank = x.rank - size_t{2};
  if (block_shape.size() != spatial_rank) return "block_shape needs " + std::to_string(spatial_rank) + " factors";
  if (amounts.size() != 2 * spatial_rank)
    return std::string(name) + " needs " + std::to_string(2 * spatial_rank) + " amounts";
  for (size_t i = 0; i < 2 * spatial_rank; ++i) {
    if (amounts[i] < 0) return std::string(name) + " holds " + std::to_string(amounts[i]);
    if (block_shape[i / 2] < 1) return "block_shape holds " + std::to_string(block_shape[i / 2]);
  }
  return {};
}

shape_error batch_to_space(const shape& x, int_span block_shape, int_span crops, shape& result) {
  if (const shape_error error = check_block_parameters(x, block_shape, "crops", crops)) return error;
  shape output = x;
  int128 block_count = 1;
  for (size_t i = 2; i < x.rank; ++i) {
    const int64_t factor = block_shape[i - 2];
    block_count = saturate(block_count * factor);
    const int128 size = int128{x[i]} * factor - crops[2 * i - 4] - crops[2 * i - 3];
    if (x[i] >= 0 && size < 0) return "crops take more than there is of dimension " + std::to_string(i);
    output[i] = x[i] < 0 ? shape::unknown : saturate(size);
  }
  if (x[0] >= 0 && x[0] % block_count != 0)
    return "a batch of " + describe(x[0]) + " can't be cut into " + std::to_string(saturate(block_count)) + " blocks";
  if (x[0] >= 0) output[0] = static_cast<int64_t>(x[0] / block_count);
  result = output;
  return {};
}

shape_error space_to_batch(const shape& x, int_span block_shape, int_span paddings, shape& result) {
  if (const shape_error error = check_block_parameters(x, block_shape, "paddings", paddings)) return error;
  shape output = x;
  int128 batch = x[0];
  for (size_t i = 2; i < x.rank; ++i) {
    const int64_t factor = block_shape[i - 2];
    const int128 size = int128{x[i]} + paddings[2 * i - 4] + paddings[2 * i - 3];
    if (x[i] >= 0 && size % factor != 0)
      return "size " + std::to_string(saturate(size)) + " can't be cut into blocks of " + std::to_string(factor);
    output[i] = x[i] < 0 ? shape::unknown : saturate(size / factor);
    batch = saturate(batch * factor);
  }
  output[0] = x[0] < 0 ? shape::unknown : saturate(batch);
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
  const size_t rank = indices.rank + size_t{1};
  const auto dim = normalize_axis(axis, rank);
  if (!dim) return axis_out_of_range_error("axis", axis, rank);
  if (one_hot_vector_size < 0 && one_hot_vector_size != unknown_value)
    return "one_hot_vector_size is " + std::to_string(one_hot_vector_size);
  shape output;
  for (size_t i = 0, indices_dim = 0; i < rank; ++i)
    output.add(i == *dim ? one_hot_vector_size : indices[indices_dim++]);
  result = output;
  return {};
}

std::optional<int64_t> range_length(int64_t start, int64_t end, int64_t step) {
  const int128 distance = int128{end} - start;
  if (step == 0 || (distance < 0 && step > 0) || (distance > 0 && step < 0)) return std::nullopt;
  return saturate((distance + step + (step > 0 ? -1 : 1)) / step);
}

std::optional<int64_t> range_length(float start, float end, float step) {
  const float distance = end - start, steps = std::fabs(distance / step) + 0.5f;
  if (step == 0 || !std::isfinite(steps) || steps >= 0x1p63f || distance * step < 0) return std::nullopt;
  return static_cast<int64_t>(steps);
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
  shape output = x;
  output[x.rank - size_t{1}] = size;
  result = output;
  return {};
}

}  // namespace QEF::shape_rules
