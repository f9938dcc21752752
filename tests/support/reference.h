// A reference interpreter for models: naive loops in double precision. It only supports operations of typical networks,
// and throws for others.
#pragma once

#include <velt/qef/program.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <numeric>
#include <stdexcept>
#include <string>
#include <vector>

namespace velt::test {

// Evaluates the operations of a function in block order, over a map from names to tensors. A
// tensor keeps its sizes beside a flat row-major array, so a typical operation works out the sizes
// of its result, walks their indices and looks up the operand elements, with broadcasting left to
// the offset calculation. `run` seeds the map with the inputs. For each operation, `execute` lets
// `compute` pick the calculation by name, then stores the results under the output names, where
// later operations find them. An operation must therefore come after those that produce its
// operands, and it has to be set as the current one before its parameters are read.
struct reference_tensor {
  std::vector<int64_t> sizes;
  std::vector<double> values;
  int64_t rank() const { return static_cast<int64_t>(sizes.size()); }

  // Empty sizes give a scalar, since the product starts at 1 and so one value is allocated. A size
  // of 0 gives no values. `sizes` has to stay declared before `values`, because the initializer of
  // `values` reads it.
  explicit reference_tensor(std::vector<int64_t> tensor_sizes = {}, double value = 0)
      : sizes(std::move(tensor_sizes)),
        values(static_cast<size_t>(std::accumulate(sizes.begin(), sizes.end(), int64_t{1}, std::multiplies<>())),
               value) {}

  // Returns the offset of an element. Missing dimensions and those of size 1 are broadcast.
  size_t offset(const std::vector<int64_t>& index) const {
    int64_t offset = 0;
    // The index needs at least as many dimensions as the tensor, or this subtraction wraps around.
    // Sizes are matched from the end: for sizes {3} and index {2, 1}, one leading dimension is
    // skipped and the offset is 1. For sizes {1, 4} and index {5, 2}, the 5 is ignored and the
    // offset is 2.
    const size_t missing_dimensions = index.size() - sizes.size();
    for (size_t k = 0; k < sizes.size(); ++k)
      offset = offset * sizes[k] + (sizes[k] == 1 ? 0 : index[k + missing_dimensions]);
    return static_cast<size_t>(offset);
  }
  double at(const std::vector<int64_t>& index) const { return values[offset(index)]; }
  double& at(const std::vector<int64_t>& index) { return values[offset(index)]; }
};

// Calls f(index) for all elements of a tensor with these sizes, in row-major order.
template <class F> void for_each_index(const std::vector<int64_t>& sizes, F&& f) {
  // Without this exit, f would be called once with an index that doesn't exist, as the loop tests
  // for the end only after a call. Empty sizes pass, and give a single call with an empty index,
  // which is what a scalar needs.
  if (std::ranges::count(sizes, 0) != 0) return;
  std::vector<int64_t> index(sizes.size(), 0);
  for (;;) {
    // f sees the loop's own counter as const. A callback that wants to modify the index has to
    // take it by value, as those of `concat` and `transform_lines` do.
    f(std::as_const(index));
    // Counts up like an odometer: a dimension that reaches its size returns to 0 and carries into
    // the one before. With sizes {2, 3}, {0, 2} is followed by {1, 0}. After {1, 2} the carry
    // leaves the first dimension, so k becomes 0 and the loop ends.
    size_t k = sizes.size();
    while (k > 0 && ++index[k - 1] == sizes[k - 1]) index[--k] = 0;
    if (k == 0) return;
  }
}

// One instance serves one run. Only `execute` changes its state; the calculations are const or
// static and return new tensors, so an operand stays intact for later operations that use it.
class reference {
 public:
  using tensors = std::map<std::string, reference_tensor, std::less<>>;

  // Executes a function, and returns its results in order.
  static std::vector<reference_tensor> run(const QEF::IRFunction& function, tensors inputs) {
    // `inputs` needs an entry for each function input that an operation reads, under the same
    // name.
    reference interpreter(std::move(inputs));
    for (const QEF::IROperation* op : function.GetBlock().GetOperations()) interpreter.execute(*op);
    // The outputs are looked up only after the last operation. Each name must be in the map by
    // then, as an input or as the result of an operation, because the lookup is not checked.
    std::vector<reference_tensor> results;
    for (const QEF::IRNamedValueType& output : function.GetBlock().GetOutputs())
      results.push_back(interpreter.values_.find(output.GetName())->second);
    return results;
  }

 private:
  using int_list = std::vector<int64_t>;
  explicit reference(tensors inputs) : values_(std::move(inputs)) {}

  // --- Operands ------------------------------------------------------------------------------------------------

  static reference_tensor load_constant(const QEF::IRValue& value) {
    const QEF::IRTensorValue& tensor = value.AsTensor();
    const auto sizes = static_cast<const QEF::IRTensorValueType&>(tensor.GetType()).GetShape().sizes();
    reference_tensor result({sizes.begin(), sizes.end()});
    // The unnamed argument only selects the element type T. The lambda is tried for several types,
    // and a type without a data view copies nothing, so the matching one fills the values, widened
    // to double.
    const auto copy = [&]<class T>(T) {
      if (const auto data = tensor.TryGetDataView<T>()) std::ranges::copy(*data, result.values.begin());
    };
    copy(float{}), copy(int32_t{}), copy(bool{});
    return result;
  }
  bool has_parameter(std::string_view name) const { return op_->IsParameterSet(name); }
  // `i` selects one of several arguments bound to the same parameter, as `concat` needs. A
  // constant value attached to the parameter takes precedence; otherwise the argument's name is
  // looked up among the inputs and earlier results. The tensor is returned as a copy.
  reference_tensor get_operand(std::string_view name, size_t i = 0) const {
    if (const QEF::IRValue* value = op_->TryGetParameterValue(name, i)) return load_constant(*value);
    const auto found = values_.find(op_->GetArgumentName(name, i));
    if (found == values_.end()) throw std::invalid_argument("no operand " + std::string(name));
    return found->second;
  }
  // Converts the values back from double, which is exact for integers up to 2^53. Because it goes
  // through `get_operand`, the list may also be the result of an earlier operation rather than a
  // constant.
  int_list get_int_list(std::string_view name, int_list default_values = {}) const {
    if (!has_parameter(name)) return default_values;
    const reference_tensor operand = get_operand(name);
    return {operand.values.begin(), operand.values.end()};
  }
  double get_scalar(std::string_view name, double default_value) const {
    return has_parameter(name) ? get_operand(name).values.at(0) : default_value;
  }
  // Unlike the numeric getters, this needs the parameter to hold a constant string scalar, since
  // strings can't pass through a tensor of doubles.
  std::string get_string(std::string_view name, const char* default_value = "") const {
    return has_parameter(name) ? *op_->GetParameterValue(name).TryGetScalar<std::string>() : default_value;
  }
  // A negative axis counts from the end: -1 with rank 4 becomes 3. The result is not checked
  // against the rank.
  static int64_t normalize_axis(double axis, int64_t rank) {
    return static_cast<int64_t>(axis) + (axis < 0 ? rank : 0);
  }

  // --- Elementwise ---------------------------------------------------------------------------------------------

  template <class F> static reference_tensor map_elements(reference_tensor x, F&& f) {
    for (double& value : x.values) value = f(value);
    return x;
  }
  // The result starts with the sizes of the operand of higher rank, and its dimensions of size 1
  // take the size of the other operand, aligned at the end. For {4, 1, 3} and {2, 1}, the result
  // is {4, 2, 3}. Other differences in size are not detected, so the operands must be compatible.
  // The argument order of f is kept, which matters for subtraction, division and powers.
  static reference_tensor broadcast(const reference_tensor& x, const reference_tensor& y,
                                    const std::function<double(double, double)>& f) {
    int_list sizes = x.rank() < y.rank() ? y.sizes : x.sizes;
    const int_list& smaller_sizes = x.rank() < y.rank() ? x.sizes : y.sizes;
    for (size_t k = 0, offset = sizes.size() - smaller_sizes.size(); k < smaller_sizes.size(); ++k)
      if (sizes[offset + k] == 1) sizes[offset + k] = smaller_sizes[k];
    reference_tensor result(sizes);
    for_each_index(sizes, [&](const int_list& i) { result.at(i) = f(x.at(i), y.at(i)); });
    return result;
  }
  static double sigmoid(double x) { return 1 / (1 + std::exp(-x)); }

  // --- Data movement -------------------------------------------------------------------------------------------

  reference_tensor reshape(reference_tensor x, int_list sizes) const {
    // For x of {2, 3, 4} and sizes {-1, 0}, the 0 first becomes 4, the last size of x. The known
    // sizes then multiply to 4, and the -1 becomes 24 / 4 = 6, which gives {6, 4}. The zeros have
    // to be replaced first, or the known count would be 0 and the division would fail.
    const int64_t element_count = static_cast<int64_t>(x.values.size());
    for (size_t k = 0; k < sizes.size(); ++k)              // 0 keeps the size, counted from the end
      if (sizes[k] == 0) sizes[k] = x.sizes[x.sizes.size() - (sizes.size() - k)];
    const int64_t known_count = std::accumulate(sizes.begin(), sizes.end(), int64_t{1},
                                                [](int64_t a, int64_t b) { return b < 0 ? a : a * b; });
    for (int64_t& n : sizes) n = n < 0 ? element_count / known_count : n;
    // The values stay as they are, because a reshape keeps the row-major order of the elements.
    x.sizes = sizes;
    return x;
  }
  // Dimension k of the result is dimension order[k] of x: sizes {2, 3, 4} with order {2, 0, 1}
  // give {4, 2, 3}. The entries are used directly as positions, so they must be nonnegative and
  // name each dimension once, otherwise `source` would keep a stale index.
  reference_tensor transpose(const reference_tensor& x, const int_list& order) const {
    int_list sizes(order.size()), source(order.size());
    for (size_t k = 0; k < order.size(); ++k) sizes[k] = x.sizes[static_cast<size_t>(order[k])];
    reference_tensor result(sizes);
    for_each_index(sizes, [&](const int_list& i) {
      for (size_t k = 0; k < order.size(); ++k) source[static_cast<size_t>(order[k])] = i[k];
      result.at(i) = x.at(source);
    });
    return result;
  }
  // Reads its bounds from the current operation; `begin` and `end` need an entry per dimension of
  // x, and strides must be positive. With size 10, begin 1, end -2 and stride 3, the end becomes 8
  // and the size (8 - 1 + 2) / 3 = 3, for the elements 1, 4 and 7.
  reference_tensor slice(const reference_tensor& x) const {
    const size_t rank = x.sizes.size();
    const int_list begin = get_int_list("begin"), end = get_int_list("end"),
                   stride = get_int_list("stride", int_list(rank, 1)),
                   begin_mask = get_int_list("begin_mask", int_list(rank, 0)),
                   end_mask = get_int_list("end_mask", int_list(rank, 0)),
                   squeeze = get_int_list("squeeze_mask", int_list(rank, 0));
    int_list sizes(rank), first(rank), source(rank), result_sizes;
    for (size_t k = 0; k < rank; ++k) {
      const int64_t n = x.sizes[k];
      const auto clamp_index = [&](int64_t i) { return std::clamp<int64_t>(i < 0 ? i + n : i, 0, n); };
      first[k] = begin_mask[k] ? 0 : clamp_index(begin[k]);
      // A squeezed dimension takes exactly the element at its begin, so neither `end` nor its mask
      // matters there.
      const int64_t last = squeeze[k] ? first[k] + 1 : end_mask[k] ? n : clamp_index(end[k]);
      sizes[k] = std::max<int64_t>(0, (last - first[k] + stride[k] - 1) / stride[k]);
      if (!squeeze[k]) result_sizes.push_back(sizes[k]);
    }
    reference_tensor result(sizes);
    for_each_index(sizes, [&](const int_list& i) {
      for (size_t k = 0; k < rank; ++k) source[k] = first[k] + i[k] * stride[k];
      result.at(i) = x.at(source);
    });
    // Squeezed dimensions take part in the loop with size 1, so that `i` and `source` have the
    // rank of x. Dropping them afterwards leaves the number of values unchanged.
    result.sizes = result_sizes;
    return result;
  }
  // Appends one part at a time to the result so far, so a part's offset along the axis is simply
  // the size accumulated before it. The other dimensions of all parts have to agree.
  reference_tensor concat() const {
    reference_tensor result = get_operand("values");
    for (size_t part_index = 1; part_index < op_->GetArgumentCount("values"); ++part_index) {
      const reference_tensor next = get_operand("values", part_index);
      const auto axis = static_cast<size_t>(normalize_axis(get_scalar("axis", 0), next.rank()));
      int_list sizes = result.sizes;
      const int64_t old_size = std::exchange(sizes[axis], sizes[axis] + next.sizes[axis]);
      reference_tensor combined(sizes);
      for_each_index(sizes, [&](int_list i) {
        const bool is_new = i[axis] >= old_size;
        // The offset in the combined tensor has to be taken before the index is shifted into the
        // new part. If the old size is 3, index 4 along the axis reads element 1 of `next` but is
        // written at 4.
        const size_t offset = combined.offset(i);
        i[axis] -= is_new ? old_size : 0;
        combined.values[offset] = (is_new ? next : result).at(i);
      });
      result = combined;
    }
    return result;
  }
  // The sizes of `indices` replace the gathered axis. For x of {5, 4} and indices of {2, 3}, axis
  // 0 gives {2, 3, 4} and axis 1 gives {5, 2, 3}. Scalar indices contribute no sizes, so the axis
  // disappears.
  reference_tensor gather(const reference_tensor& x, const reference_tensor& indices) const {
    const auto axis = static_cast<size_t>(normalize_axis(get_scalar("axis", 0), x.rank()));
    int_list sizes(x.sizes.begin(), x.sizes.begin() + static_cast<ptrdiff_t>(axis));
    sizes.insert(sizes.end(), indices.sizes.begin(), indices.sizes.end());
    sizes.insert(sizes.end(), x.sizes.begin() + static_cast<ptrdiff_t>(axis) + 1, x.sizes.end());
    reference_tensor result(sizes);
    for_each_index(sizes, [&](const int_list& i) {
      // The result index consists of the dimensions of x before the axis, then those of `indices`,
      // then the rest of x. The middle part finds the index value, which replaces it in the
      // position within x; a negative value counts from the end.
      const auto index_begin = i.begin() + static_cast<ptrdiff_t>(axis), index_end = index_begin + indices.rank();
      const auto index = static_cast<int64_t>(indices.at({index_begin, index_end}));
      int_list source(i.begin(), index_begin);
      source.push_back(index < 0 ? index + x.sizes[axis] : index);
      source.insert(source.end(), index_end, i.end());
      result.at(i) = x.at(source);
    });
    return result;
  }
  // `pad` holds a pair of amounts, before and after, for each of the last dimensions. With x of
  // {1, 2, 3} and amounts {1, 2}, only the last dimension grows, to 1 + 3 + 2 = 6. The result is
  // filled with the constant at first, and only positions that map into x are overwritten.
  reference_tensor pad(const reference_tensor& x) const {
    const int_list amounts = get_int_list("pad");
    const size_t rank = x.sizes.size(), first = rank - amounts.size() / 2;
    int_list sizes = x.sizes, source(rank);
    for (size_t k = first; k < rank; ++k) sizes[k] += amounts[2 * (k - first)] + amounts[2 * (k - first) + 1];
    reference_tensor result(sizes, get_scalar("constant_val", 0));
    for_each_index(sizes, [&](const int_list& i) {
      bool is_inside = true;
      for (size_t k = 0; k < rank; ++k) {
        source[k] = i[k] - (k < first ? 0 : amounts[2 * (k - first)]);
        is_inside &= source[k] >= 0 && source[k] < x.sizes[k];
      }
      if (is_inside) result.at(i) = x.at(source);
    });
    return result;
  }

  // --- Reductions and normalizations ---------------------------------------------------------------------------

  reference_tensor reduce(const reference_tensor& x, const std::function<double(const std::vector<double>&)>& f) const {
    int_list all_axes(x.sizes.size());
    std::iota(all_axes.begin(), all_axes.end(), int64_t{0});
    std::vector<bool> is_reduced(x.sizes.size());
    for (const int64_t axis : get_int_list("axes", all_axes))
      is_reduced[static_cast<size_t>(normalize_axis(double(axis), x.rank()))] = true;
    int_list sizes = x.sizes, result_sizes;
    for (size_t k = 0; k < sizes.size(); ++k) {
      if (is_reduced[k]) sizes[k] = 1;
      if (!is_reduced[k] || get_scalar("keep_dims", 0) != 0) result_sizes.push_back(sizes[k]);
    }
    // Reduced dimensions have size 1 here even if they are dropped later. That way `offset`
    // broadcasts an index of x to its group: for x of {2, 3} reduced over axis 1, the result is
    // {2, 1} and both groups get three values. The final sizes are {2, 1} with `keep_dims` and {2}
    // without.
    reference_tensor result(sizes);
    std::vector<std::vector<double>> groups(result.values.size());
    for_each_index(x.sizes, [&](const int_list& i) { groups[result.offset(i)].push_back(x.at(i)); });
    std::ranges::transform(groups, result.values.begin(), f);
    result.sizes = result_sizes;
    return result;
  }
  static double mean(const std::vector<double>& x) {
    return std::accumulate(x.begin(), x.end(), 0.0) / static_cast<double>(x.size());
  }
  // Calls f(values) for the elements along an axis, at each position of the other axes. f changes the values.
  template <class F> static reference_tensor transform_lines(reference_tensor x, int64_t axis, F&& f) {
    // With the size of the axis set to 1, the loop visits each line once. The lines don't overlap,
    // so the copy of x can be changed in place while others are still to be read.
    int_list starts = x.sizes;
    const int64_t n = std::exchange(starts[static_cast<size_t>(axis)], 1);
    for_each_index(starts, [&](int_list i) {
      std::vector<double> values;
      for (int64_t k = 0; k < n; ++k) i[static_cast<size_t>(axis)] = k, values.push_back(x.at(i));
      f(values);
      for (int64_t k = 0; k < n; ++k) i[static_cast<size_t>(axis)] = k, x.at(i) = values[static_cast<size_t>(k)];
    });
    return x;
  }
  static reference_tensor softmax(const reference_tensor& x, int64_t axis) {
    return transform_lines(x, axis, [](std::vector<double>& values) {
      // Subtracting the maximum doesn't change the quotients, but keeps each exponential at 1 or
      // below, so large inputs can't overflow. For {1000, 1001} the exponentials are about 0.368
      // and 1, and the results about 0.269 and 0.731.
      const double max = *std::ranges::max_element(values);
      double sum = 0;
      for (double& value : values) sum += value = std::exp(value - max);
      for (double& value : values) value /= sum;
    });
  }
  // Normalizes each line along the last axis, so `gamma` and `beta` of that length line up by
  // ordinary broadcasting. Missing `axes` give an empty list and are rejected too; the size is
  // tested first because axes[0] wouldn't exist then.
  reference_tensor layer_norm(const reference_tensor& x) const {
    if (const int_list axes = get_int_list("axes");
        axes.size() != 1 || normalize_axis(double(axes[0]), x.rank()) != x.rank() - 1)
      throw std::invalid_argument("layer_norm over other axes than the last");
    const double epsilon = get_scalar("epsilon", 1e-5);
    reference_tensor y = transform_lines(x, x.rank() - 1, [&](std::vector<double>& values) {
      const double average = mean(values);
      double squares = 0;
      for (double& value : values) value -= average, squares += value * value;
      // Needs the complete sum of squares, hence the second loop. Epsilon is added to the variance
      // inside the root, so a line of equal values gives zeros instead of 0 / 0.
      for (double& value : values) value /= std::sqrt(squares / static_cast<double>(values.size()) + epsilon);
    });
    if (has_parameter("gamma")) y = broadcast(y, get_operand("gamma"), std::multiplies<>());
    return has_parameter("beta") ? broadcast(y, get_operand("beta"), std::plus<>()) : y;
  }
  // Uses the stored mean and variance of each channel rather than statistics of x. Dimension 1 of
  // x is the channel. A missing `gamma` or `beta` becomes a tensor of size 1, which broadcasts to
  // all channels as factor 1 or offset 0.
  reference_tensor batch_norm(const reference_tensor& x) const {
    reference_tensor y = x;
    const reference_tensor mean = get_operand("mean"), variance = get_operand("variance"),
                           gamma = has_parameter("gamma") ? get_operand("gamma") : reference_tensor({1}, 1),
                           beta = has_parameter("beta") ? get_operand("beta") : reference_tensor({1}, 0);
    for_each_index(x.sizes, [&](const int_list& i) {
      const int_list channel{i[1]};
      y.at(i) = (x.at(i) - mean.at(channel)) / std::sqrt(variance.at(channel) + get_scalar("epsilon", 1e-5)) *
                    gamma.at(channel) + beta.at(channel);
    });
    return y;
  }
  // Multiplies the last two dimensions and broadcasts those before; both operands need rank 2 or
  // more. For x of {2, 3} and a transposed y of {5, 3}, the depth is 3 and the result {2, 5}. The
  // depth is taken from x alone, so y must match it.
  reference_tensor matmul(const reference_tensor& x, const reference_tensor& y, bool transpose_x,
                          bool transpose_y) const {
    const auto size = [](const reference_tensor& t, bool first, bool is_transposed) {
      return t.sizes[t.sizes.size() - (first != is_transposed ? 2 : 1)];
    };
    const int64_t depth = size(x, false, transpose_x);
    // These tensors exist only to let `broadcast` derive the batch sizes; their values are never
    // used.
    reference_tensor batches_x({x.sizes.begin(), x.sizes.end() - 2}), batches_y({y.sizes.begin(), y.sizes.end() - 2});
    int_list sizes = broadcast(batches_x, batches_y, std::plus<>()).sizes;
    sizes.push_back(size(x, true, transpose_x)), sizes.push_back(size(y, false, transpose_y));
    reference_tensor result(sizes);
    for_each_index(sizes, [&](const int_list& i) {
      int_list a = i, b = i;
      const size_t row = i.size() - 2, column = i.size() - 1;
      double sum = 0;
      for (int64_t k = 0; k < depth; ++k) {
        // Both indices keep the full rank of the result, and `offset` skips or broadcasts batch
        // dimensions that an operand lacks. Transposing swaps the roles of the last two entries,
        // without moving data.
        a[row] = transpose_x ? k : i[row], a[column] = transpose_x ? i[row] : k;
        b[row] = transpose_y ? i[column] : k, b[column] = transpose_y ? k : i[column];
        sum += x.at(a) * y.at(b);
      }
      result.at(i) = sum;
    });
    return result;
  }
  // Flattens all dimensions but the last into rows, then restores them. The weight is stored as
  // {outputs, inputs}, hence the transposed product. For x of {2, 7, 16} and a weight of {32, 16},
  // the rows are {14, 16}, the product is {14, 32} and the result {2, 7, 32}.
  reference_tensor linear(const reference_tensor& x) const {
    const reference_tensor rows = reshape(x, {-1, x.sizes.back()});
    reference_tensor y = matmul(rows, get_operand("weight"), false, true);
    if (has_parameter("bias")) y = broadcast(y, get_operand("bias"), std::plus<>());
    int_list sizes = x.sizes;
    sizes.back() = y.sizes.back();
    y.sizes = sizes;
    return y;
  }

  // --- Images --------------------------------------------------------------------------------------------------

  struct window { int64_t kernel, step, dilation, pad_before, out; };
  // `k` counts spatial dimensions from 0, and `in` is the input size there. A kernel of 3 with
  // dilation 2 spans (3 - 1) * 2 + 1 = 5 elements. Without custom or same padding, the pads stay 0
  // and only windows that fit entirely count.
  window make_window(size_t k, int64_t in, int64_t kernel) const {
    window w{kernel, get_int_list("strides", {1, 1, 1})[k], get_int_list("dilations", {1, 1, 1})[k], 0, 0};
    const int64_t span = (kernel - 1) * w.dilation + 1;
    int64_t pads = 0;
    if (const std::string type = get_string("pad_type"); type == "custom") {
      const int_list pad = get_int_list("pad");
      w.pad_before = pad[2 * k], pads = pad[2 * k] + pad[2 * k + 1];
    } else if (type == "same") {
      // Chooses the pads so that the output size is in / step, rounded up. For 224 elements,
      // kernel 3 and step 2, that is (112 - 1) * 2 + 3 - 224 = 1. An odd total puts the extra
      // element at the end, so here there are 0 before and 1 after.
      pads = std::max<int64_t>(0, ((in + w.step - 1) / w.step - 1) * w.step + span - in);
      w.pad_before = pads / 2;
    }
    w.out = (in + pads - span) / w.step + 1;
    return w;
  }
  // Returns a window for each spatial dimension.
  std::vector<window> make_windows(const reference_tensor& x, const int_list& kernel) const {
    std::vector<window> windows;
    for (size_t k = 0; k < kernel.size(); ++k) windows.push_back(make_window(k, x.sizes[k + 2], kernel[k]));
    return windows;
  }
  static reference_tensor make_output(int64_t images, int64_t channels, const std::vector<window>& w,
                                      double value = 0) {
    int_list sizes{images, channels};
    for (const window& dimension : w) sizes.push_back(dimension.out);
    return reference_tensor(sizes, value);
  }
  // Calls f() for each tap of the window of output `i` that is inside the input. Before, sets the spatial indices of
  // the input element in `source`, and those of the weight in `tap`.
  template <class F>
  static void for_each_tap(const std::vector<window>& w, const reference_tensor& x, const int_list& i, int_list& source,
                           int_list& tap, F&& f, size_t k = 0) {
    // Each level of the recursion handles one spatial dimension. `source` and `tap` are shared by
    // all levels, so f sees complete indices at the innermost one, provided the caller has set the
    // first two entries it uses.
    if (k == w.size()) return f();
    for (tap[k + 2] = 0; tap[k + 2] < w[k].kernel; ++tap[k + 2]) {
      // The position is negative in the padding before the input, and at least the input size in
      // the padding after it. Such taps are skipped, so padding counts as zero in `conv` and never
      // wins in `max_pool`.
      source[k + 2] = i[k + 2] * w[k].step + tap[k + 2] * w[k].dilation - w[k].pad_before;
      if (source[k + 2] >= 0 && source[k + 2] < x.sizes[k + 2]) for_each_tap(w, x, i, source, tap, f, k + 1);
    }
  }
  // Computes each output element as a sum over its window. The weight has the sizes {outputs,
  // inputs per group, kernel...}, and a missing bias becomes a zero that broadcasts over the
  // channels.
  reference_tensor conv(const reference_tensor& x) const {
    const reference_tensor weight = get_operand("weight"),
                           bias = has_parameter("bias") ? get_operand("bias") : reference_tensor({1});
    const std::vector<window> w = make_windows(x, {weight.sizes.begin() + 2, weight.sizes.end()});
    const int64_t inputs_per_group = weight.sizes[1],
                  outputs_per_group = weight.sizes[0] / static_cast<int64_t>(get_scalar("groups", 1));
    reference_tensor y = make_output(x.sizes[0], weight.sizes[0], w);
    int_list source(x.sizes.size()), tap(x.sizes.size());
    for_each_index(y.sizes, [&](const int_list& i) {
      double sum = bias.at({i[1]});
      source[0] = i[0], tap[0] = i[1];
      for (tap[1] = 0; tap[1] < inputs_per_group; ++tap[1]) {
        // The first division finds the group of the output channel, and the product the first
        // input of that group. With 8 outputs in 2 groups and 3 inputs per group, output 5 is in
        // group 1 and reads the inputs 3 to 5.
        source[1] = i[1] / outputs_per_group * inputs_per_group + tap[1];
        for_each_tap(w, x, i, source, tap, [&] { sum += x.at(source) * weight.at(tap); });
      }
      y.at(i) = sum;
    });
    return y;
  }
  // Works the other way round from `conv`: each input element adds a scaled copy of the kernel to
  // the output, and overlapping copies accumulate in the zeroed result. The weight is {inputs,
  // outputs, height, width}. An input size of 4 with step 2 and kernel 2 gives 3 * 2 + 2 = 8. A
  // missing `pad_type` is rejected as well.
  reference_tensor conv_transpose(const reference_tensor& x) const {
    const reference_tensor weight = get_operand("weight");
    const int_list step = get_int_list("strides", {1, 1});
    if (get_string("pad_type") != "valid") throw std::invalid_argument("conv_transpose with pads");
    reference_tensor y({x.sizes[0], weight.sizes[1], (x.sizes[2] - 1) * step[0] + weight.sizes[2],
                        (x.sizes[3] - 1) * step[1] + weight.sizes[3]});
    for_each_index(x.sizes, [&](const int_list& i) {
      for_each_index({weight.sizes[1], weight.sizes[2], weight.sizes[3]}, [&](const int_list& k) {
        y.at({i[0], k[0], i[2] * step[0] + k[1], i[3] * step[1] + k[2]}) +=
            x.at(i) * weight.at({i[1], k[0], k[1], k[2]});
      });
    });
    return y;
  }
  reference_tensor max_pool(const reference_tensor& x) const {
    const std::vector<window> w = make_windows(x, get_int_list("kernel_sizes"));
    // Starting at negative infinity lets the first tap win even if all inputs are negative; 0
    // would hide such maxima.
    reference_tensor y = make_output(x.sizes[0], x.sizes[1], w, -INFINITY);
    int_list tap(x.sizes.size());
    for_each_index(y.sizes, [&](const int_list& i) {
      int_list source = i;
      for_each_tap(w, x, i, source, tap, [&] { y.at(i) = std::max(y.at(i), x.at(source)); });
    });
    return y;
  }
  // Samples at pixel centers: only the sampling mode UNALIGN_CORNERS is supported.
  reference_tensor resize_bilinear(const reference_tensor& x, int64_t height, int64_t width) const {
    if (get_string("sampling_mode") != "UNALIGN_CORNERS") throw std::invalid_argument("stretched with other corners");
    reference_tensor y({x.sizes[0], x.sizes[1], height, width});
    const auto get_source_position = [&](size_t k, int64_t i) {
      // Maps the center of an output pixel to input coordinates. From 4 to 8 pixels, output 1 lies
      // at 1.5 * 4 / 8 - 0.5 = 0.25, so it takes 0.75 of pixel 0 and 0.25 of pixel 1. Output 0
      // would lie at -0.25 and is clamped to 0, which also makes the later integer conversion
      // equal to rounding down.
      const double position = (double(i) + 0.5) * double(x.sizes[k]) / double(y.sizes[k]) - 0.5;
      return std::clamp(position, 0.0, double(x.sizes[k] - 1));
    };
    for_each_index(y.sizes, [&](const int_list& i) {
      const double row = get_source_position(2, i[2]), column = get_source_position(3, i[3]);
      double sum = 0;
      for (const int64_t row_offset : {0, 1})
        for (const int64_t column_offset : {0, 1}) {
          // At the last pixel the second neighbor would be outside. Its weight is 0 there, but the
          // element is still read, so the position has to be limited.
          const int64_t r = std::min(int64_t(row) + row_offset, x.sizes[2] - 1),
                        c = std::min(int64_t(column) + column_offset, x.sizes[3] - 1);
          const double row_weight = row - std::floor(row), column_weight = column - std::floor(column);
          sum += (row_offset ? row_weight : 1 - row_weight) * (column_offset ? column_weight : 1 - column_weight) *
                 x.at({i[0], i[1], r, c});
        }
      y.at(i) = sum;
    });
    return y;
  }

  // --- Recurrent layers ----------------------------------------------------------------------------------------

  std::vector<reference_tensor> lstm(const reference_tensor& x) const {
    reference_tensor h = get_operand("initial_h"), c = get_operand("initial_c");
    const reference_tensor wi = get_operand("weight_ih"), wh = get_operand("weight_hh"), bias = get_operand("bias");
    const int64_t units = h.sizes[1];
    reference_tensor sequence({x.sizes[0], x.sizes[1], units});
    for (int64_t t = 0; t < x.sizes[0]; ++t) {
      // Each gate reads all units of the previous hidden state while `h` is overwritten one unit
      // at a time, so a copy is needed. `c` can be updated in place, as an element depends only on
      // its own old value.
      const reference_tensor previous_h = h;
      for_each_index(h.sizes, [&](const int_list& i) {
        const auto gate = [&](int64_t g) {                 // order of the gates in the weights: input, forget, output,
                                                           // candidate
          const int64_t row = g * units + i[1];
          double sum = bias.at({row});
          for (int64_t k = 0; k < x.sizes[2]; ++k) sum += wi.at({row, k}) * x.at({t, i[0], k});
          for (int64_t k = 0; k < units; ++k) sum += wh.at({row, k}) * previous_h.at({i[0], k});
          return sum;
        };
        // The cell state has to be updated before the hidden state, which is computed from its new
        // value.
        c.at(i) = sigmoid(gate(1)) * c.at(i) + sigmoid(gate(0)) * std::tanh(gate(3));
        sequence.at({t, i[0], i[1]}) = h.at(i) = sigmoid(gate(2)) * std::tanh(c.at(i));
      });
    }
    return {sequence, h, c};
  }

  // --- Dispatch ------------------------------------------------------------------------------------------------

  void execute(const QEF::IROperation& op) {
    op_ = &op;
    const std::vector<reference_tensor> results = compute(op.GetOperatorName());
    for (size_t i = 0; i < op.GetOutputs().size(); ++i)
      values_.insert_or_assign(std::string(op.GetOutputs()[i].GetName()), results.at(i));
  }

  // Chooses the calculation by operator name, and throws for an unknown one. `const` has to be
  // handled before x is fetched, because its value belongs to its output and it has no such
  // operand.
  std::vector<reference_tensor> compute(std::string_view name) const {
    const auto is_any_of = [&](auto... names) { return ((name == names) || ...); };
    if (is_any_of("const")) return {load_constant(*op_->GetOutputs()[0].TryGetValue())};
    if (is_any_of("concat")) return {concat()};
    const reference_tensor x = get_operand(has_parameter("x") ? "x" : "values");
    if (is_any_of("lstm")) return lstm(x);
    if (is_any_of("add")) return {broadcast(x, get_operand("y"), std::plus<>())};
    if (is_any_of("sub")) return {broadcast(x, get_operand("y"), std::minus<>())};
    if (is_any_of("mul")) return {broadcast(x, get_operand("y"), std::multiplies<>())};
    if (is_any_of("real_div")) return {broadcast(x, get_operand("y"), std::divides<>())};
    if (is_any_of("floor_div"))
      return {broadcast(x, get_operand("y"), [](double a, double b) { return std::floor(a / b); })};
    if (is_any_of("pow")) return {broadcast(x, get_operand("y"), [](double a, double b) { return std::pow(a, b); })};
    if (is_any_of("relu")) return {map_elements(x, [](double v) { return std::max(v, 0.0); })};
    if (is_any_of("relu6")) return {map_elements(x, [](double v) { return std::clamp(v, 0.0, 6.0); })};
    if (is_any_of("sigmoid")) return {map_elements(x, sigmoid)};
    if (is_any_of("tanh")) return {map_elements(x, [](double v) { return std::tanh(v); })};
    if (is_any_of("sqrt")) return {map_elements(x, [](double v) { return std::sqrt(v); })};
    if (is_any_of("erf")) return {map_elements(x, [](double v) { return std::erf(v); })};
    // This is v times the normal distribution function. Writing it with `erfc` keeps precision for
    // strongly negative v, where 1 + erf would cancel to almost nothing.
    if (is_any_of("gelu")) return {map_elements(x, [](double v) { return v * std::erfc(-v / std::sqrt(2.0)) / 2; })};
    if (is_any_of("cast", "identity")) return {x};
    if (is_any_of("softmax")) return {softmax(x, normalize_axis(get_scalar("axis", 0), x.rank()))};
    if (is_any_of("reduce_mean")) return {reduce(x, mean)};
    if (is_any_of("layer_norm")) return {layer_norm(x)};
    if (is_any_of("batch_norm")) return {batch_norm(x)};
    if (is_any_of("linear")) return {linear(x)};
    if (is_any_of("matmul"))
      return {matmul(x, get_operand("y"), get_scalar("transpose_x", 0) != 0, get_scalar("transpose_y", 0) != 0)};
    if (is_any_of("reshape")) return {reshape(x, get_int_list("shape"))};
    if (is_any_of("transpose")) return {transpose(x, get_int_list("perm"))};
    if (is_any_of("slice_by_index")) return {slice(x)};
    if (is_any_of("gather")) return {gather(x, get_operand("indices"))};
    if (is_any_of("pad")) return {pad(x)};
    // Both only insert or remove dimensions of size 1, so the declared output type is enough and
    // the axes needn't be read.
    if (is_any_of("expand_dims", "squeeze")) return {reshape(x, get_declared_sizes(op_->GetOutputs()[0].GetType()))};
    if (is_any_of("shape")) {
      // The result is a list with one entry per dimension: for x of {2, 3, 4}, it has size 3 and
      // the values 2, 3 and 4.
      reference_tensor sizes({x.rank()});
      std::ranges::copy(x.sizes, sizes.values.begin());
      return {sizes};
    }
    if (is_any_of("conv")) return {conv(x)};
    if (is_any_of("conv_transpose")) return {conv_transpose(x)};
    if (is_any_of("max_pool")) return {max_pool(x)};
    if (is_any_of("resize_bilinear"))
      return {resize_bilinear(x, get_int_list("target_size_height").at(0), get_int_list("target_size_width").at(0))};
    if (is_any_of("resize")) return {resize_bilinear(x, get_int_list("shape").at(0), get_int_list("shape").at(1))};
    throw std::invalid_argument("no reference for " + std::string(name));
  }
  // Returns the sizes of a tensor type. `reshape` accepts them if at most one is unknown.
  static int_list get_declared_sizes(const QEF::IRValueType& type) {
    const auto sizes = static_cast<const QEF::IRTensorValueType&>(type).GetShape().sizes();
    return {sizes.begin(), sizes.end()};
  }

  // Holds the inputs and the results of the operations executed so far, by name. Nothing is
  // removed during a run, so function outputs may come from any operation.
  tensors values_;
  // The operation being executed, not owned. It is null until the first call of `execute`, so the
  // parameter helpers can't be used before.
  const QEF::IROperation* op_ = nullptr;
};

}  // namespace velt::test
