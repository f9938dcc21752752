#include "qef/shape_rules.h"

#include "foundation/checked.h"

#include <cmath>
#include <utility>

namespace QEF::shape_rules {

std::string print(int64_t size) { return size < 0 ? "?" : std::to_string(size); }

std::string print(const shape& x) {
  std::string result = "[";
  for (size_t i = 0; i < x.rank; ++i) result += (i ? ", " : "") + print(x[i]);
  return result + "]";
}

int64_t count(std::span<const int64_t> sizes) {
  int64_t product = 1;
  bool large = false;
  for (int64_t n : sizes) {
    if (n < 0) return shape::unknown;
    const auto next = velt::checked_mul(product, n);
    large |= !next;
    product = n == 0 ? 0 : next.value_or(product);
  }
  return large && product != 0 ? too_large : product;
}

problem mark_axes(text name, ints axes, size_t rank, std::bitset<shape::capacity>& marked) {
  if (!axes.given()) {
    for (size_t i = 0; i < rank; ++i) marked.set(i);
    return {};
  }
  for (size_t i = 0; i < axes.size(); ++i) {
    const auto axis = find_axis(axes[i], rank);
    if (!axis) return outside(name, axes[i], rank);
    if (marked[*axis]) return "dimension " + std::to_string(*axis) + " stands twice in " + std::string(name);
    marked.set(*axis);
  }
  return {};
}

// --- Elementwise

problem join(shapes operands, shape& result) {
  shape joined;
  for (const shape& x : operands) joined.rank = std::max(joined.rank, x.rank);
  for (size_t i = 0; i < joined.rank; ++i) {
    int64_t size = 1;
    bool known = true;
    for (const shape& x : operands) {
      const size_t missing = joined.rank - x.rank;
      const int64_t n = i < missing ? 1 : x[i - missing];
      if (n < 0) known = false;
      else if (size == 1) size = n;
      else if (n != 1 && n != size)
        return "sizes " + std::to_string(size) + " and " + std::to_string(n) + " do not go together in " +
               print(operands[0]) + " and " + print(operands[1]);
    }
    joined[i] = known ? size : shape::unknown;
  }
  result = joined;
  return {};
}

problem binary(const shape& x, const shape& y, shape& result) {
  if (x == y) {
    result = x;
    return {};
  }
  return join(std::array{x, y}, result);
}

problem select(const shape& cond, const shape& a, const shape& b, shape& result) {
  return join(std::array{cond, a, b}, result);
}

problem same(const shape& x, shape& result) {
  result = x;
  return {};
}

problem same_along_axis(const shape& x, int64_t axis, shape& result) {
  if (!find_axis(axis, x.rank)) return outside("axis", axis, x.rank);
  return same(x, result);
}

problem band_part(const shape& x, shape& result) {
  if (x.rank < 2) return wrong_rank("x", x, "a matrix");
  return same(x, result);
}

// --- Changes of rank and order

// Two shapes that differ only in dimensions of size 1. What x knows of the others is known of both.
static problem same_without_ones(const shape& x, shape& declared) {
  const auto without_ones = [](const shape& from) {
    shape rest;
    for (int64_t n : from.sizes())
      if (n != 1) rest.add(n);
    return rest;
  };
  const shape a = without_ones(x), b = without_ones(declared);
  if (!std::ranges::equal(a.sizes(), b.sizes(), [](int64_t n, int64_t m) { return m < 0 || n == m; }))
    return print(x) + " can't become " + print(declared);
  for (size_t i = 0, next = 0; i < declared.rank; ++i)
    if (declared[i] != 1) declared[i] = a[next++];
  return {};
}

problem squeeze(const shape& x, ints axes, shape& result) {
  if (!axes.given()) return same_without_ones(x, result);
  std::bitset<shape::capacity> gone;
  if (const problem found = mark_axes("axes", axes, x.rank, gone)) return found;
  shape rest;
  for (size_t i = 0; i < x.rank; ++i) {
    if (!gone[i]) rest.add(x[i]);
    else if (!may_equal(x[i], 1)) return "dimension " + std::to_string(i) + " has size " + print(x[i]) + ", not 1";
  }
  result = rest;
  return {};
}

problem expand_dims(const shape& x, ints axes, shape& result) {
  if (!axes.given()) return same_without_ones(x, result);
  const size_t rank = x.rank + axes.size();
  if (rank > shape::capacity) return std::string(too_many_dimensions);
  std::bitset<shape::capacity> added;
  if (const problem found = mark_axes("axes", axes, rank, added)) return found;
  shape expanded;
  for (size_t i = 0, next = 0; i < rank; ++i) expanded.add(added[i] ? 1 : x[next++]);
  result = expanded;
  return {};
}

problem flatten2d(const shape& x, int64_t axis, shape& result) {
  const int64_t at = axis < 0 ? axis + x.rank : axis;
  if (at < 0 || at > x.rank) return outside("axis", axis, x.rank);
  const auto sizes = x.sizes();
  result = {count(sizes.first(static_cast<size_t>(at))), count(sizes.subspan(static_cast<size_t>(at)))};
  return {};
}

problem reshape(const shape& x, ints target, shape& result) {
  if (target.size() > shape::capacity) return std::string(too_many_dimensions);
  shape reshaped, literal, rest = x;            // `rest`: what no entry copies
  int64_t given = 1;
  std::optional<size_t> inferred;
  bool known = true;
  for (size_t i = 0; i < target.size(); ++i) {
    const int64_t n = target[i];
    reshaped.add(n);
    literal.add(n);
    const size_t from_end = target.size() - i;
    if (n == at_run_time) {
      known = false;
    } else if (n == 0) {
      reshaped[i] = from_end <= x.rank ? std::exchange(rest[x.rank - from_end], 1) : 1;
    } else if (n == -1) {
      if (inferred) return "shape has more than one -1";
      inferred = i;
    } else if (n < 0) {
      return "shape holds " + std::to_string(n);
    } else {
      given = narrow(wide{given} * n);
    }
  }
  if (known) {
    const int64_t left = count(rest.sizes());
    // Where both tensors are empty, a 0 in the target is a size of its own, and none that stays.
    if (!inferred && left != given && count(x.sizes()) == 0 && count(literal.sizes()) == 0)
      return result = literal, problem{};
    if (left >= 0 && (inferred ? left % given != 0 : left != given))
      return print(x) + " can't become " + print(reshaped) + ": the numbers of elements differ";
    if (inferred) reshaped[*inferred] = left < 0 ? shape::unknown : left / given;
  }
  result = reshaped;
  return {};
}

problem reshape_like(const shape& x, shape& result) {
  const int64_t has = count(x.sizes()), wanted = count(result.sizes());
  if (has >= 0 && wanted >= 0 && has != wanted)
    return print(x) + " can't become " + print(result) + ": the numbers of elements differ";
  return {};
}

problem transpose(const shape& x, ints perm, shape& result) {
  std::bitset<shape::capacity> used;
  if (perm.size() != x.rank)
    return "perm has " + std::to_string(perm.size()) + " entries, x " + std::to_string(x.rank) + " dimensions";
  if (const problem found = mark_axes("perm", perm, x.rank, used)) return found;
  shape permuted;
  for (size_t i = 0; i < x.rank; ++i) permuted.add(x[*find_axis(perm[i], x.rank)]);
  result = permuted;
  return {};
}

problem reverse(const shape& x, ints axes, shape& result) {
  std::bitset<shape::capacity> reversed;
  if (const problem found = mark_axes("axes", axes, x.rank, reversed)) return found;
  return same(x, result);
}

problem reverse_sequence(const shape& x, const shape& lengths, int64_t seq_axis, int64_t batch_axis, shape& result) {
  const auto sequence = find_axis(seq_axis, x.rank), batch = find_axis(batch_axis, x.rank);
  if (!sequence) return outside("seq_axis", seq_axis, x.rank);
  if (!batch) return outside("batch_axis", batch_axis, x.rank);
  if (sequence == batch) return "seq_axis and batch_axis are both " + std::to_string(*batch);
  if (lengths.rank != 1 || !may_equal(lengths[0], x[*batch]))
    return "lengths is " + print(lengths) + ", not one length for each of " + print(x[*batch]) + " sequences";
  return same(x, result);
}

// --- Joining, repeating, padding

problem concat(shapes values, int64_t axis, bool interleave, shape& result) {
  const auto as_vector = [](const shape& x) { return x.rank == 0 ? shape{1} : x; };      // single numbers join, too
  const shape first = as_vector(values[0]);
  shape joined = first;
  const auto along = find_axis(axis, joined.rank);
  if (!along) return outside("axis", axis, joined.rank);
  if (interleave && joined.rank == shape::capacity) return "interleaved values have at most 7 dimensions";
  for (const shape& value : values.subspan(1)) {
    const shape x = as_vector(value);
    if (x.rank != joined.rank) return print(x) + " can't follow " + print(values[0]);
    for (size_t i = 0; i < x.rank; ++i) {
      int64_t& n = joined[i];
      if (i != *along || interleave) {
        if (!may_equal(i == *along ? first[i] : n, x[i])) return print(x) + " can't follow " + print(values[0]);
        if (i != *along) n = common(n, x[i]);
      }
      if (i == *along) n = n < 0 || x[i] < 0 ? shape::unknown : narrow(wide{n} + x[i]);
    }
  }
  result = joined;
  return {};
}

problem stack(shapes values, int64_t axis, shape& result) {
  const shape& first = values[0];
  if (first.rank == shape::capacity) return std::string(too_many_dimensions);
  const auto at = find_axis(axis, first.rank + size_t{1});
  if (!at) return outside("axis", axis, first.rank + size_t{1});
  shape sizes = first;
  for (const shape& x : values.subspan(1)) {
    if (!std::ranges::equal(x.sizes(), first.sizes(), may_equal))
      return "values differ: " + print(first) + " and " + print(x);
    for (size_t i = 0; i < x.rank; ++i) sizes[i] = common(sizes[i], x[i]);
  }
  shape stacked;
  for (size_t i = 0, next = 0; i <= first.rank; ++i)
    stacked.add(i == *at ? static_cast<int64_t>(values.size()) : sizes[next++]);
  result = stacked;
  return {};
}

problem tile(const shape& x, ints reps, shape& result) {
  if (reps.size() != x.rank)
    return "reps has " + std::to_string(reps.size()) + " entries, x " + std::to_string(x.rank) + " dimensions";
  shape tiled;
  for (size_t i = 0; i < x.rank; ++i) {
    const int64_t n = reps[i];
    if (n < 0 && n != at_run_time) return "reps holds " + std::to_string(n);
    tiled.add(n < 0 || x[i] < 0 ? shape::unknown : narrow(wide{n} * x[i]));
  }
  result = tiled;
  return {};
}

problem pad(const shape& x, ints amounts, shape& result) {
  const size_t padded = amounts.size() / 2;
  if (amounts.size() % 2 != 0 || padded > x.rank)
    return "pad has " + std::to_string(amounts.size()) +
           " amounts; two per dimension are allowed, last dimensions last";
  shape grown = x;
  for (size_t i = 0; i < padded; ++i) {
    int64_t& n = grown[x.rank - padded + i];
    const int64_t before = amounts[2 * i], after = amounts[2 * i + 1];
    if (n < 0 || before == at_run_time || after == at_run_time) {
      n = shape::unknown;
      continue;
    }
    const wide size = wide{n} + before + after;
    if (size < 0) return "pad takes more than the " + print(n) + " of dimension " + std::to_string(x.rank - padded + i);
    n = narrow(size);
  }
  result = grown;
  return {};
}

// --- Blocks of pixels

problem depth_to_space(const shape& x, int64_t factor, shape& result) {
  if (x.rank != 4) return wrong_rank("x", x, "[N, C, H, W]");
  if (factor < 1) return "the factor is " + std::to_string(factor) + ", not 1 or more";
  const wide area = wide{factor} * factor;
  if (x[1] >= 0 && x[1] % area != 0)
    return print(x[1]) + " channels can't be cut by " + std::to_string(factor) + " squared";
  const auto grown = [&](int64_t n) { return n < 0 ? shape::unknown : narrow(wide{n} * factor); };
  result = {x[0], x[1] < 0 ? shape::unknown : static_cast<int64_t>(x[1] / area), grown(x[2]), grown(x[3])};
  return {};
}

problem space_to_depth(const shape& x, int64_t factor, shape& result) {
  if (x.rank != 4) return wrong_rank("x", x, "[N, C, H, W]");
  if (factor < 1) return "the factor is " + std::to_string(factor) + ", not 1 or more";
  for (size_t i : {2, 3})
    if (x[i] >= 0 && x[i] % factor != 0)
      return "size " + print(x[i]) + " can't be cut into parts of " + std::to_string(factor);
  const auto cut = [&](int64_t n) { return n < 0 ? shape::unknown : n / factor; };
  result = {x[0], x[1] < 0 ? shape::unknown : narrow(wide{x[1]} * factor * factor), cut(x[2]), cut(x[3])};
  return {};
}

// One factor and two amounts for each dimension behind the first two.
static problem check_blocks(const shape& x, ints block_shape, text name, ints amounts) {
  if (x.rank < 2) return wrong_rank("x", x, "[N, C, ...]");
  const size_t spatial = x.rank - size_t{2};
  if (block_shape.size() != spatial) return "block_shape needs " + std::to_string(spatial) + " factors";
  if (amounts.size() != 2 * spatial) return std::string(name) + " needs " + std::to_string(2 * spatial) + " amounts";
  for (size_t i = 0; i < 2 * spatial; ++i) {
    if (amounts[i] < 0) return std::string(name) + " holds " + std::to_string(amounts[i]);
    if (block_shape[i / 2] < 1) return "block_shape holds " + std::to_string(block_shape[i / 2]);
  }
  return {};
}

problem batch_to_space(const shape& x, ints block_shape, ints crops, shape& result) {
  if (const problem found = check_blocks(x, block_shape, "crops", crops)) return found;
  shape spread = x;
  wide blocks = 1;
  for (size_t i = 2; i < x.rank; ++i) {
    const int64_t factor = block_shape[i - 2];
    blocks = narrow(blocks * factor);
    const wide size = wide{x[i]} * factor - crops[2 * i - 4] - crops[2 * i - 3];
    if (x[i] >= 0 && size < 0) return "crops take more than there is of dimension " + std::to_string(i);
    spread[i] = x[i] < 0 ? shape::unknown : narrow(size);
  }
  if (x[0] >= 0 && x[0] % blocks != 0)
    return "a batch of " + print(x[0]) + " can't be cut into " + std::to_string(narrow(blocks)) + " blocks";
  if (x[0] >= 0) spread[0] = static_cast<int64_t>(x[0] / blocks);
  result = spread;
  return {};
}

problem space_to_batch(const shape& x, ints block_shape, ints paddings, shape& result) {
  if (const problem found = check_blocks(x, block_shape, "paddings", paddings)) return found;
  shape gathered = x;
  wide batch = x[0];
  for (size_t i = 2; i < x.rank; ++i) {
    const int64_t factor = block_shape[i - 2];
    const wide size = wide{x[i]} + paddings[2 * i - 4] + paddings[2 * i - 3];
    if (x[i] >= 0 && size % factor != 0)
      return "size " + std::to_string(narrow(size)) + " can't be cut into blocks of " + std::to_string(factor);
    gathered[i] = x[i] < 0 ? shape::unknown : narrow(size / factor);
    batch = narrow(batch * factor);
  }
  gathered[0] = x[0] < 0 ? shape::unknown : narrow(batch);
  result = gathered;
  return {};
}

// --- Made from numbers

problem fill(ints sizes, shape& result) {
  if (sizes.size() > shape::capacity) return std::string(too_many_dimensions);
  shape filled;
  for (size_t i = 0; i < sizes.size(); ++i) {
    if (sizes[i] < 0 && sizes[i] != at_run_time) return "shape holds " + std::to_string(sizes[i]);
    filled.add(sizes[i]);
  }
  result = filled;
  return {};
}

problem one_hot(const shape& indices, int64_t one_hot_vector_size, int64_t axis, shape& result) {
  if (indices.rank == shape::capacity) return std::string(too_many_dimensions);
  const size_t rank = indices.rank + size_t{1};
  const auto at = find_axis(axis, rank);
  if (!at) return outside("axis", axis, rank);
  if (one_hot_vector_size < 0 && one_hot_vector_size != at_run_time)
    return "one_hot_vector_size is " + std::to_string(one_hot_vector_size);
  shape widened;
  for (size_t i = 0, next = 0; i < rank; ++i) widened.add(i == *at ? one_hot_vector_size : indices[next++]);
  result = widened;
  return {};
}

std::optional<int64_t> range_length(int64_t start, int64_t end, int64_t step) {
  const wide distance = wide{end} - start;
  if (step == 0 || (distance < 0 && step > 0) || (distance > 0 && step < 0)) return std::nullopt;
  return narrow((distance + step + (step > 0 ? -1 : 1)) / step);
}

std::optional<int64_t> range_length(float start, float end, float step) {
  const float distance = end - start, steps = std::fabs(distance / step) + 0.5f;
  if (step == 0 || !std::isfinite(steps) || steps >= 0x1p63f || distance * step < 0) return std::nullopt;
  return static_cast<int64_t>(steps);
}

problem shape_of(const shape& x, shape& result) {
  result = {x.rank};
  return {};
}

problem non_zero(const shape& x, shape& result) {
  result = {shape::unknown, x.rank};
  return {};
}

problem random_categorical(const shape& x, int64_t size, shape& result) {
  if (x.rank == 0) return "x has no dimensions";
  if (size < 0) return "size is " + std::to_string(size);
  shape drawn = x;
  drawn[x.rank - size_t{1}] = size;
  result = drawn;
  return {};
}

}  // namespace QEF::shape_rules
