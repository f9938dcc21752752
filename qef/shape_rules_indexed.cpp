#include "qef/shape_rules_indexed.h"

#include "qef/shape_rules.h"
#include "qef/slice_rules.h"

namespace QEF::shape_rules {

// Of an operator that takes a part of another tensor: it has the sizes that `rule` gives a part of the whole.
template <class... Parameters>
static problem with_part(problem (*rule)(Parameters...), const shape& whole, text name, const shape& part,
                         shape& result, auto... arguments) {
  shape wanted;
  if (const problem found = rule(whole, arguments..., wanted)) return found;
  if (!std::ranges::equal(part.sizes(), wanted.sizes(), may_equal)) return wrong_rank(name, part, print(wanted));
  return same(whole, result);
}

problem gather(const shape& x, const shape& indices, int64_t axis, int64_t batch_dims, shape& result) {
  const auto at = find_axis(axis, x.rank);
  if (!at) return outside("axis", axis, x.rank);
  if (batch_dims < 0 || batch_dims > static_cast<int64_t>(*at) || batch_dims > indices.rank)
    return "batch_dims " + std::to_string(batch_dims) + " goes beyond axis " + std::to_string(*at) + " or indices " +
           print(indices);
  const size_t batch = static_cast<size_t>(batch_dims);
  shape gathered;
  bool fits = true;
  for (size_t i = 0; i < *at; ++i) fits &= gathered.add(x[i]);
  for (size_t i = 0; i < batch; ++i)
    if (!may_equal(x[i], indices[i]))
      return "the first " + std::to_string(batch) + " sizes of " + print(x) + " and " + print(indices) + " differ";
  for (size_t i = batch; i < indices.rank; ++i) fits &= gathered.add(indices[i]);
  for (size_t i = *at + 1; i < x.rank; ++i) fits &= gathered.add(x[i]);
  if (!fits) return std::string(too_many_dimensions);
  result = gathered;
  return {};
}

problem gather_along_axis(const shape& x, const shape& indices, int64_t axis, shape& result) {
  const auto at = find_axis(axis, x.rank);
  if (!at) return outside("axis", axis, x.rank);
  bool fits = indices.rank == x.rank;
  for (size_t i = 0; fits && i < x.rank; ++i) fits = i == *at || x[i] < 0 || indices[i] <= x[i];
  if (!fits) return "indices " + print(indices) + " go beyond " + print(x);
  return same(indices, result);
}

problem gather_nd(const shape& x, const shape& indices, int64_t batch_dims, shape& result) {
  if (batch_dims < 0 || batch_dims >= indices.rank || batch_dims > x.rank)
    return "batch_dims " + std::to_string(batch_dims) + " goes beyond " + print(x) + " or indices " + print(indices);
  const size_t batch = static_cast<size_t>(batch_dims), last = indices.rank - size_t{1};
  const int64_t depth = indices[last];
  if (depth < 0) return "the last size of indices must be known";
  if (depth > static_cast<int64_t>(x.rank - batch))
    return "indices name " + print(depth) + " dimensions, x has " + std::to_string(x.rank - batch);
  shape gathered;
  bool fits = true;
  for (size_t i = 0; i < batch; ++i) {
    if (!may_equal(x[i], indices[i]))
      return "the first " + std::to_string(batch) + " sizes of " + print(x) + " and " + print(indices) + " differ";
    fits &= gathered.add(x[i]);
  }
  for (size_t i = batch; i < last; ++i) fits &= gathered.add(indices[i]);
  for (size_t i = batch + static_cast<size_t>(depth); i < x.rank; ++i) fits &= gathered.add(x[i]);
  if (!fits) return std::string(too_many_dimensions);
  result = gathered;
  return {};
}

problem scatter(const shape& data, const shape& indices, const shape& updates, int64_t axis, shape& result) {
  return with_part(gather, data, "updates", updates, result, indices, axis, int64_t{0});
}

problem scatter_along_axis(const shape& data, const shape& indices, const shape& updates, int64_t axis, shape& result) {
  return with_part(gather_along_axis, data, "updates", updates, result, indices, axis);
}

problem scatter_nd(const shape& data, const shape& indices, const shape& updates, shape& result) {
  return with_part(gather_nd, data, "updates", updates, result, indices, int64_t{0});
}

// --- Slices

problem slice_by_index(const shape& x, ints begin, ints end, ints stride, ints begin_mask, ints end_mask,
                       ints squeeze_mask, shape& result) {
  const struct { text name; ints list; } lists[] = {{"begin", begin}, {"end", end}, {"stride", stride},
      {"begin_mask", begin_mask}, {"end_mask", end_mask}, {"squeeze_mask", squeeze_mask}};
  for (const auto& [name, list] : lists)
    if (list.given() && list.size() != x.rank)
      return std::string(name) + " has " + std::to_string(list.size()) + " entries, x " + std::to_string(x.rank) +
             " dimensions";

  shape sliced;
  for (size_t i = 0; i < x.rank; ++i) {
    const int64_t step = stride.given() ? stride[i] : 1;
    const int64_t from_end = begin_mask.given() ? begin_mask[i] : 0, to_end = end_mask.given() ? end_mask[i] : 0;
    if (step == 0) return "stride holds 0";
    const bool squeezed = squeeze_mask.given() && squeeze_mask[i] != 0;
    if (squeezed) {
      const int64_t index = from_end == 1 ? 0 : begin[i];
      if (index != at_run_time && from_end != at_run_time && x[i] >= 0 && !slice_rules::single(x[i], index))
        return "index " + std::to_string(index) + " lies outside the " + print(x[i]) + " of dimension " +
               std::to_string(i);
      continue;
    }
    const auto at_end_or = [](int64_t mask, int64_t value) { return mask == 1 ? slice_rules::bound() : value; };
    const bool known = x[i] >= 0 && step != at_run_time && from_end != at_run_time && to_end != at_run_time &&
                       (from_end || begin[i] != at_run_time) && (to_end || end[i] != at_run_time);
    sliced.add(known
                   ? slice_rules::by_index(x[i], at_end_or(from_end, begin[i]), at_end_or(to_end, end[i]), step)->count
                   : shape::unknown);
  }
  result = sliced;
  return {};
}

problem slice_update(const shape& x, const shape& update, ints begin, ints end, ints stride, ints begin_mask,
                     ints end_mask, ints squeeze_mask, shape& result) {
  return with_part(slice_by_index, x, "update", update, result, begin, end, stride, begin_mask, end_mask, squeeze_mask);
}

problem slice_by_index_grad(const shape& dy, const shape& x, ints begin, ints end, ints stride, ints begin_mask,
                            ints end_mask, ints squeeze_mask, shape& result) {
  return with_part(slice_by_index, x, "dy", dy, result, begin, end, stride, begin_mask, end_mask, squeeze_mask);
}

problem slice_by_size(const shape& x, ints begin, ints size, shape& result) {
  if (begin.size() != x.rank || size.size() != x.rank)
    return "begin and size need " + std::to_string(x.rank) + " entries, they have " + std::to_string(begin.size()) +
           " and " + std::to_string(size.size());
  shape sliced;
  for (size_t i = 0; i < x.rank; ++i) {
    const int64_t first = begin[i], n = size[i];
    if (n < -1 && n != at_run_time) return "size holds " + std::to_string(n);
    if (x[i] >= 0 && first != at_run_time && n != at_run_time) {
      const auto elements = slice_rules::by_size(x[i], first, n);
      if (!elements)
        return "begin " + std::to_string(first) + " and size " + std::to_string(n) + " go beyond the " + print(x[i]) +
               " of dimension " + std::to_string(i);
      sliced.add(elements->count);
    } else {
      sliced.add(n);                            // -1 and what is known only at run time are unknown alike
    }
  }
  result = sliced;
  return {};
}

problem slice_by_size_grad(const shape& dy, const shape& x, ints begin, ints size, shape& result) {
  return with_part(slice_by_size, x, "dy", dy, result, begin, size);
}

problem split(const shape& x, int64_t axis, std::optional<int64_t> num_splits, ints split_sizes,
              std::span<shape> results) {
  const auto at = find_axis(axis, x.rank);
  const int64_t pieces = static_cast<int64_t>(results.size()), whole = at ? x[*at] : 0;
  if (!at) return outside("axis", axis, x.rank);
  if (num_splits && *num_splits != pieces)
    return "num_splits is " + std::to_string(*num_splits) + ", there are " + std::to_string(pieces) + " results";
  if (!split_sizes.given()) {
    if (!num_splits) return "num_splits or split_sizes is needed";
    if (whole >= 0 && whole % pieces != 0)
      return "size " + print(whole) + " can't be cut into " + std::to_string(pieces) + " equal pieces";
  } else if (split_sizes.size() != results.size()) {
    return "split_sizes has " + std::to_string(split_sizes.size()) + " entries, there are " + std::to_string(pieces) +
           " results";
  }
  wide total = 0;
  for (size_t i = 0; split_sizes.given() && i < results.size(); ++i) {
    if (split_sizes[i] < 0) return "split_sizes holds " + std::to_string(split_sizes[i]);
    total += split_sizes[i];
  }
  if (split_sizes.given() && whole >= 0 && total != whole)
    return "split_sizes add up to " + std::to_string(narrow(total)) + ", dimension " + std::to_string(*at) +
           " has size " + print(whole);
  for (size_t i = 0; i < results.size(); ++i) {
    results[i] = x;
    results[i][*at] = split_sizes.given() ? split_sizes[i] : whole < 0 ? shape::unknown : whole / pieces;
  }
  return {};
}

problem sliding_windows(const shape& x, int64_t axis, int64_t size, int64_t stride, shape& result) {
  const auto at = find_axis(axis, x.rank);
  if (!at) return outside("axis", axis, x.rank);
  if (x.rank == shape::capacity) return std::string(too_many_dimensions);
  if (stride < 1) return "stride is " + std::to_string(stride) + ", not 1 or more";
  if (size < 1 || (x[*at] >= 0 && size > x[*at]))
    return "windows of " + std::to_string(size) + " do not fit into size " + print(x[*at]);
  shape windows;
  for (size_t i = 0; i < x.rank; ++i) {
    if (i != *at) {
      windows.add(x[i]);
      continue;
    }
    windows.add(x[i] < 0 ? shape::unknown : (x[i] - size) / stride + 1);
    windows.add(size);
  }
  result = windows;
  return {};
}

}  // namespace QEF::shape_rules
