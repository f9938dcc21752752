// What a program answers, computed in double precision by the plainest loops: every element for itself. Only for
// operations that whole networks are made of; others throw.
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

struct plain_tensor {
  std::vector<int64_t> sizes;
  std::vector<double> values;
  int64_t rank() const { return static_cast<int64_t>(sizes.size()); }

  explicit plain_tensor(std::vector<int64_t> of = {}, double value = 0)
      : sizes(std::move(of)),
        values(static_cast<size_t>(std::accumulate(sizes.begin(), sizes.end(), int64_t{1}, std::multiplies<>())),
               value) {}

  // The place of an element; sizes of 1 count for every index, and missing ones are the first.
  size_t place(const std::vector<int64_t>& index) const {
    int64_t place = 0;
    const size_t missing = index.size() - sizes.size();
    for (size_t k = 0; k < sizes.size(); ++k) place = place * sizes[k] + (sizes[k] == 1 ? 0 : index[k + missing]);
    return static_cast<size_t>(place);
  }
  double at(const std::vector<int64_t>& index) const { return values[place(index)]; }
  double& at(const std::vector<int64_t>& index) { return values[place(index)]; }
};

// Calls f(index) for every element of a tensor with these sizes, the last dimension fastest.
template <class F> void for_each_index(const std::vector<int64_t>& sizes, F&& f) {
  if (std::ranges::count(sizes, 0) != 0) return;
  std::vector<int64_t> index(sizes.size(), 0);
  for (;;) {
    f(std::as_const(index));
    size_t k = sizes.size();
    while (k > 0 && ++index[k - 1] == sizes[k - 1]) index[--k] = 0;
    if (k == 0) return;
  }
}

class reference {
 public:
  using tensors = std::map<std::string, plain_tensor, std::less<>>;

  // Results by the names that the function returns, in their order.
  static std::vector<plain_tensor> run(const QEF::IRFunction& function, tensors inputs) {
    reference all(std::move(inputs));
    for (const QEF::IROperation* op : function.GetBlock().GetOperations()) all.execute(*op);
    std::vector<plain_tensor> results;
    for (const QEF::IRNamedValueType& output : function.GetBlock().GetOutputs())
      results.push_back(all.values_.find(output.GetName())->second);
    return results;
  }

 private:
  using numbers = std::vector<int64_t>;
  explicit reference(tensors inputs) : values_(std::move(inputs)) {}

  // --- Operands ------------------------------------------------------------------------------------------------

  static plain_tensor read(const QEF::IRValue& value) {
    const QEF::IRTensorValue& tensor = value.AsTensor();
    const auto sizes = static_cast<const QEF::IRTensorValueType&>(tensor.GetType()).GetShape().sizes();
    plain_tensor result({sizes.begin(), sizes.end()});
    const auto copy = [&]<class T>(T) {
      if (const auto data = tensor.TryGetDataView<T>()) std::ranges::copy(*data, result.values.begin());
    };
    copy(float{}), copy(int32_t{}), copy(bool{});
    return result;
  }
  bool has(std::string_view name) const { return op_->IsParameterSet(name); }
  plain_tensor in(std::string_view name, size_t i = 0) const {
    if (const QEF::IRValue* value = op_->TryGetParameterValue(name, i)) return read(*value);
    const auto found = values_.find(op_->GetArgumentName(name, i));
    if (found == values_.end()) throw std::invalid_argument("no operand " + std::string(name));
    return found->second;
  }
  numbers ints(std::string_view name, numbers otherwise = {}) const {
    if (!has(name)) return otherwise;
    const plain_tensor all = in(name);
    return {all.values.begin(), all.values.end()};
  }
  double number(std::string_view name, double otherwise) const { return has(name) ? in(name).values.at(0) : otherwise; }
  std::string word(std::string_view name, const char* otherwise = "") const {
    return has(name) ? *op_->GetParameterValue(name).TryGetScalar<std::string>() : otherwise;
  }
  static int64_t axis_of(double axis, int64_t rank) { return static_cast<int64_t>(axis) + (axis < 0 ? rank : 0); }

  // --- Elementwise ---------------------------------------------------------------------------------------------

  template <class F> static plain_tensor each(plain_tensor x, F&& f) {
    for (double& value : x.values) value = f(value);
    return x;
  }
  static plain_tensor join(const plain_tensor& x, const plain_tensor& y,
                           const std::function<double(double, double)>& f) {
    numbers sizes = x.rank() < y.rank() ? y.sizes : x.sizes;
    const numbers& fewer = x.rank() < y.rank() ? x.sizes : y.sizes;
    for (size_t k = 0, from = sizes.size() - fewer.size(); k < fewer.size(); ++k)
      if (sizes[from + k] == 1) sizes[from + k] = fewer[k];
    plain_tensor result(sizes);
    for_each_index(sizes, [&](const numbers& i) { result.at(i) = f(x.at(i), y.at(i)); });
    return result;
  }
  static double sigmoid(double x) { return 1 / (1 + std::exp(-x)); }

  // --- Movements -----------------------------------------------------------------------------------------------

  plain_tensor reshape(plain_tensor x, numbers sizes) const {
    const int64_t all = static_cast<int64_t>(x.values.size());
    for (size_t k = 0; k < sizes.size(); ++k)              // 0 keeps the size counted from the end
      if (sizes[k] == 0) sizes[k] = x.sizes[x.sizes.size() - (sizes.size() - k)];
    const int64_t known = std::accumulate(sizes.begin(), sizes.end(), int64_t{1},
                                          [](int64_t a, int64_t b) { return b < 0 ? a : a * b; });
    for (int64_t& n : sizes) n = n < 0 ? all / known : n;
    x.sizes = sizes;
    return x;
  }
  plain_tensor transpose(const plain_tensor& x, const numbers& order) const {
    numbers sizes(order.size()), from(order.size());
    for (size_t k = 0; k < order.size(); ++k) sizes[k] = x.sizes[static_cast<size_t>(order[k])];
    plain_tensor result(sizes);
    for_each_index(sizes, [&](const numbers& i) {
      for (size_t k = 0; k < order.size(); ++k) from[static_cast<size_t>(order[k])] = i[k];
      result.at(i) = x.at(from);
    });
    return result;
  }
  plain_tensor slice(const plain_tensor& x) const {
    const size_t rank = x.sizes.size();
    const numbers begin = ints("begin"), end = ints("end"), stride = ints("stride", numbers(rank, 1)),
                  begins = ints("begin_mask", numbers(rank, 0)), ends = ints("end_mask", numbers(rank, 0)),
                  squeeze = ints("squeeze_mask", numbers(rank, 0));
    numbers sizes(rank), first(rank), from(rank), kept;
    for (size_t k = 0; k < rank; ++k) {
      const int64_t n = x.sizes[k];
      const auto place = [&](int64_t i) { return std::clamp<int64_t>(i < 0 ? i + n : i, 0, n); };
      first[k] = begins[k] ? 0 : place(begin[k]);
      const int64_t last = squeeze[k] ? first[k] + 1 : ends[k] ? n : place(end[k]);
      sizes[k] = std::max<int64_t>(0, (last - first[k] + stride[k] - 1) / stride[k]);
      if (!squeeze[k]) kept.push_back(sizes[k]);
    }
    plain_tensor result(sizes);
    for_each_index(sizes, [&](const numbers& i) {
      for (size_t k = 0; k < rank; ++k) from[k] = first[k] + i[k] * stride[k];
      result.at(i) = x.at(from);
    });
    result.sizes = kept;
    return result;
  }
  plain_tensor concat() const {
    plain_tensor result = in("values");
    for (size_t part = 1; part < op_->GetArgumentCount("values"); ++part) {
      const plain_tensor more = in("values", part);
      const auto axis = static_cast<size_t>(axis_of(number("axis", 0), more.rank()));
      numbers sizes = result.sizes;
      const int64_t before = std::exchange(sizes[axis], sizes[axis] + more.sizes[axis]);
      plain_tensor both(sizes);
      for_each_index(sizes, [&](numbers i) {
        const bool is_new = i[axis] >= before;
        const size_t to = both.place(i);
        i[axis] -= is_new ? before : 0;
        both.values[to] = (is_new ? more : result).at(i);
      });
      result = both;
    }
    return result;
  }
  plain_tensor gather(const plain_tensor& x, const plain_tensor& indices) const {
    const auto axis = static_cast<size_t>(axis_of(number("axis", 0), x.rank()));
    numbers sizes(x.sizes.begin(), x.sizes.begin() + static_cast<ptrdiff_t>(axis));
    sizes.insert(sizes.end(), indices.sizes.begin(), indices.sizes.end());
    sizes.insert(sizes.end(), x.sizes.begin() + static_cast<ptrdiff_t>(axis) + 1, x.sizes.end());
    plain_tensor result(sizes);
    for_each_index(sizes, [&](const numbers& i) {
      const auto at = i.begin() + static_cast<ptrdiff_t>(axis), behind = at + indices.rank();
      const auto index = static_cast<int64_t>(indices.at({at, behind}));
      numbers from(i.begin(), at);
      from.push_back(index < 0 ? index + x.sizes[axis] : index);
      from.insert(from.end(), behind, i.end());
      result.at(i) = x.at(from);
    });
    return result;
  }
  plain_tensor pad(const plain_tensor& x) const {
    const numbers amounts = ints("pad");
    const size_t rank = x.sizes.size(), first = rank - amounts.size() / 2;
    numbers sizes = x.sizes, from(rank);
    for (size_t k = first; k < rank; ++k) sizes[k] += amounts[2 * (k - first)] + amounts[2 * (k - first) + 1];
    plain_tensor result(sizes, number("constant_val", 0));
    for_each_index(sizes, [&](const numbers& i) {
      bool inside = true;
      for (size_t k = 0; k < rank; ++k) {
        from[k] = i[k] - (k < first ? 0 : amounts[2 * (k - first)]);
        inside &= from[k] >= 0 && from[k] < x.sizes[k];
      }
      if (inside) result.at(i) = x.at(from);
    });
    return result;
  }

  // --- Sums ----------------------------------------------------------------------------------------------------

  plain_tensor reduce(const plain_tensor& x, const std::function<double(const std::vector<double>&)>& f) const {
    numbers all(x.sizes.size());
    std::iota(all.begin(), all.end(), int64_t{0});
    std::vector<bool> gone(x.sizes.size());
    for (const int64_t axis : ints("axes", all)) gone[static_cast<size_t>(axis_of(double(axis), x.rank()))] = true;
    numbers sizes = x.sizes, kept;
    for (size_t k = 0; k < sizes.size(); ++k) {
      if (gone[k]) sizes[k] = 1;
      if (!gone[k] || number("keep_dims", 0) != 0) kept.push_back(sizes[k]);
    }
    plain_tensor result(sizes);
    std::vector<std::vector<double>> groups(result.values.size());
    for_each_index(x.sizes, [&](const numbers& i) { groups[result.place(i)].push_back(x.at(i)); });
    std::ranges::transform(groups, result.values.begin(), f);
    result.sizes = kept;
    return result;
  }
  static double mean(const std::vector<double>& x) {
    return std::accumulate(x.begin(), x.end(), 0.0) / static_cast<double>(x.size());
  }
  // f(values) changes each line along an axis.
  template <class F> static plain_tensor along(plain_tensor x, int64_t axis, F&& f) {
    numbers starts = x.sizes;
    const int64_t n = std::exchange(starts[static_cast<size_t>(axis)], 1);
    for_each_index(starts, [&](numbers i) {
      std::vector<double> line;
      for (int64_t k = 0; k < n; ++k) i[static_cast<size_t>(axis)] = k, line.push_back(x.at(i));
      f(line);
      for (int64_t k = 0; k < n; ++k) i[static_cast<size_t>(axis)] = k, x.at(i) = line[static_cast<size_t>(k)];
    });
    return x;
  }
  static plain_tensor softmax(const plain_tensor& x, int64_t axis) {
    return along(x, axis, [](std::vector<double>& line) {
      const double most = *std::ranges::max_element(line);
      double sum = 0;
      for (double& value : line) sum += value = std::exp(value - most);
      for (double& value : line) value /= sum;
    });
  }
  plain_tensor layer_norm(const plain_tensor& x) const {
    if (const numbers axes = ints("axes"); axes.size() != 1 || axis_of(double(axes[0]), x.rank()) != x.rank() - 1)
      throw std::invalid_argument("layer_norm over other axes than the last");
    const double epsilon = number("epsilon", 1e-5);
    plain_tensor y = along(x, x.rank() - 1, [&](std::vector<double>& line) {
      const double middle = mean(line);
      double squares = 0;
      for (double& value : line) value -= middle, squares += value * value;
      for (double& value : line) value /= std::sqrt(squares / static_cast<double>(line.size()) + epsilon);
    });
    if (has("gamma")) y = join(y, in("gamma"), std::multiplies<>());
    return has("beta") ? join(y, in("beta"), std::plus<>()) : y;
  }
  plain_tensor batch_norm(const plain_tensor& x) const {
    plain_tensor y = x;
    const plain_tensor mean = in("mean"), variance = in("variance"),
                       gamma = has("gamma") ? in("gamma") : plain_tensor({1}, 1),
                       beta = has("beta") ? in("beta") : plain_tensor({1}, 0);
    for_each_index(x.sizes, [&](const numbers& i) {
      const numbers channel{i[1]};
      y.at(i) = (x.at(i) - mean.at(channel)) / std::sqrt(variance.at(channel) + number("epsilon", 1e-5)) *
                    gamma.at(channel) + beta.at(channel);
    });
    return y;
  }
  plain_tensor matmul(const plain_tensor& x, const plain_tensor& y, bool turn_x, bool turn_y) const {
    const auto size = [](const plain_tensor& t, bool first, bool turned) {
      return t.sizes[t.sizes.size() - (first != turned ? 2 : 1)];
    };
    const int64_t depth = size(x, false, turn_x);
    plain_tensor batches_x({x.sizes.begin(), x.sizes.end() - 2}), batches_y({y.sizes.begin(), y.sizes.end() - 2});
    numbers sizes = join(batches_x, batches_y, std::plus<>()).sizes;
    sizes.push_back(size(x, true, turn_x)), sizes.push_back(size(y, false, turn_y));
    plain_tensor result(sizes);
    for_each_index(sizes, [&](const numbers& i) {
      numbers a = i, b = i;
      const size_t row = i.size() - 2, column = i.size() - 1;
      double sum = 0;
      for (int64_t k = 0; k < depth; ++k) {
        a[row] = turn_x ? k : i[row], a[column] = turn_x ? i[row] : k;
        b[row] = turn_y ? i[column] : k, b[column] = turn_y ? k : i[column];
        sum += x.at(a) * y.at(b);
      }
      result.at(i) = sum;
    });
    return result;
  }
  plain_tensor linear(const plain_tensor& x) const {
    const plain_tensor rows = reshape(x, {-1, x.sizes.back()});
    plain_tensor y = matmul(rows, in("weight"), false, true);
    if (has("bias")) y = join(y, in("bias"), std::plus<>());
    numbers sizes = x.sizes;
    sizes.back() = y.sizes.back();
    y.sizes = sizes;
    return y;
  }

  // --- Images --------------------------------------------------------------------------------------------------

  struct window { int64_t kernel, step, dilation, before, out; };
  window window_of(size_t k, int64_t in, int64_t kernel) const {
    window w{kernel, ints("strides", {1, 1, 1})[k], ints("dilations", {1, 1, 1})[k], 0, 0};
    const int64_t reach = (kernel - 1) * w.dilation + 1;
    int64_t pads = 0;
    if (const std::string type = word("pad_type"); type == "custom") {
      const numbers pad = ints("pad");
      w.before = pad[2 * k], pads = pad[2 * k] + pad[2 * k + 1];
    } else if (type == "same") {
      pads = std::max<int64_t>(0, ((in + w.step - 1) / w.step - 1) * w.step + reach - in);
      w.before = pads / 2;
    }
    w.out = (in + pads - reach) / w.step + 1;
    return w;
  }
  // One for each dimension of an image or a volume.
  std::vector<window> windows_of(const plain_tensor& x, const numbers& kernel) const {
    std::vector<window> all;
    for (size_t k = 0; k < kernel.size(); ++k) all.push_back(window_of(k, x.sizes[k + 2], kernel[k]));
    return all;
  }
  static plain_tensor results(int64_t images, int64_t channels, const std::vector<window>& w, double value = 0) {
    numbers sizes{images, channels};
    for (const window& one : w) sizes.push_back(one.out);
    return plain_tensor(sizes, value);
  }
  // Calls f() for every element of the window of output `i` that lies inside, with its place in `from` and that of its
  // weight in `tap`, behind their channels.
  template <class F>
  static void visit(const std::vector<window>& w, const plain_tensor& x, const numbers& i, numbers& from, numbers& tap,
                    F&& f, size_t k = 0) {
    if (k == w.size()) return f();
    for (tap[k + 2] = 0; tap[k + 2] < w[k].kernel; ++tap[k + 2]) {
      from[k + 2] = i[k + 2] * w[k].step + tap[k + 2] * w[k].dilation - w[k].before;
      if (from[k + 2] >= 0 && from[k + 2] < x.sizes[k + 2]) visit(w, x, i, from, tap, f, k + 1);
    }
  }
  plain_tensor conv(const plain_tensor& x) const {
    const plain_tensor weight = in("weight"), bias = has("bias") ? in("bias") : plain_tensor({1});
    const std::vector<window> w = windows_of(x, {weight.sizes.begin() + 2, weight.sizes.end()});
    const int64_t per_group = weight.sizes[1], outs = weight.sizes[0] / static_cast<int64_t>(number("groups", 1));
    plain_tensor y = results(x.sizes[0], weight.sizes[0], w);
    numbers from(x.sizes.size()), tap(x.sizes.size());
    for_each_index(y.sizes, [&](const numbers& i) {
      double sum = bias.at({i[1]});
      from[0] = i[0], tap[0] = i[1];
      for (tap[1] = 0; tap[1] < per_group; ++tap[1]) {
        from[1] = i[1] / outs * per_group + tap[1];
        visit(w, x, i, from, tap, [&] { sum += x.at(from) * weight.at(tap); });
      }
      y.at(i) = sum;
    });
    return y;
  }
  plain_tensor conv_transpose(const plain_tensor& x) const {
    const plain_tensor weight = in("weight");
    const numbers step = ints("strides", {1, 1});
    if (word("pad_type") != "valid") throw std::invalid_argument("conv_transpose with pads");
    plain_tensor y({x.sizes[0], weight.sizes[1], (x.sizes[2] - 1) * step[0] + weight.sizes[2],
                    (x.sizes[3] - 1) * step[1] + weight.sizes[3]});
    for_each_index(x.sizes, [&](const numbers& i) {
      for_each_index({weight.sizes[1], weight.sizes[2], weight.sizes[3]}, [&](const numbers& k) {
        y.at({i[0], k[0], i[2] * step[0] + k[1], i[3] * step[1] + k[2]}) +=
            x.at(i) * weight.at({i[1], k[0], k[1], k[2]});
      });
    });
    return y;
  }
  plain_tensor max_pool(const plain_tensor& x) const {
    const std::vector<window> w = windows_of(x, ints("kernel_sizes"));
    plain_tensor y = results(x.sizes[0], x.sizes[1], w, -INFINITY);
    numbers tap(x.sizes.size());
    for_each_index(y.sizes, [&](const numbers& i) {
      numbers from = i;
      visit(w, x, i, from, tap, [&] { y.at(i) = std::max(y.at(i), x.at(from)); });
    });
    return y;
  }
  // Half pixels lie at the corners.
  plain_tensor stretch(const plain_tensor& x, int64_t height, int64_t width) const {
    if (word("sampling_mode") != "UNALIGN_CORNERS") throw std::invalid_argument("stretched with other corners");
    plain_tensor y({x.sizes[0], x.sizes[1], height, width});
    const auto from = [&](size_t k, int64_t i) {
      const double at = (double(i) + 0.5) * double(x.sizes[k]) / double(y.sizes[k]) - 0.5;
      return std::clamp(at, 0.0, double(x.sizes[k] - 1));
    };
    for_each_index(y.sizes, [&](const numbers& i) {
      const double row = from(2, i[2]), column = from(3, i[3]);
      double sum = 0;
      for (const int64_t down : {0, 1})
        for (const int64_t right : {0, 1}) {
          const int64_t r = std::min(int64_t(row) + down, x.sizes[2] - 1),
                        c = std::min(int64_t(column) + right, x.sizes[3] - 1);
          const double share_r = row - std::floor(row), share_c = column - std::floor(column);
          sum += (down ? share_r : 1 - share_r) * (right ? share_c : 1 - share_c) * x.at({i[0], i[1], r, c});
        }
      y.at(i) = sum;
    });
    return y;
  }

  // --- Sequences -----------------------------------------------------------------------------------------------

  std::vector<plain_tensor> lstm(const plain_tensor& x) const {
    plain_tensor h = in("initial_h"), c = in("initial_c");
    const plain_tensor wi = in("weight_ih"), wh = in("weight_hh"), bias = in("bias");
    const int64_t units = h.sizes[1];
    plain_tensor all({x.sizes[0], x.sizes[1], units});
    for (int64_t t = 0; t < x.sizes[0]; ++t) {
      const plain_tensor before = h;
      for_each_index(h.sizes, [&](const numbers& i) {
        const auto gate = [&](int64_t g) {                 // input, forget, output, candidate
          const int64_t row = g * units + i[1];
          double sum = bias.at({row});
          for (int64_t k = 0; k < x.sizes[2]; ++k) sum += wi.at({row, k}) * x.at({t, i[0], k});
          for (int64_t k = 0; k < units; ++k) sum += wh.at({row, k}) * before.at({i[0], k});
          return sum;
        };
        c.at(i) = sigmoid(gate(1)) * c.at(i) + sigmoid(gate(0)) * std::tanh(gate(3));
        all.at({t, i[0], i[1]}) = h.at(i) = sigmoid(gate(2)) * std::tanh(c.at(i));
      });
    }
    return {all, h, c};
  }

  // --- All of them ---------------------------------------------------------------------------------------------

  void execute(const QEF::IROperation& op) {
    op_ = &op;
    const std::vector<plain_tensor> results = compute(op.GetOperatorName());
    for (size_t i = 0; i < op.GetOutputs().size(); ++i)
      values_.insert_or_assign(std::string(op.GetOutputs()[i].GetName()), results.at(i));
  }

  std::vector<plain_tensor> compute(std::string_view name) const {
    const auto is = [&](auto... names) { return ((name == names) || ...); };
    if (is("const")) return {read(*op_->GetOutputs()[0].TryGetValue())};
    if (is("concat")) return {concat()};
    const plain_tensor x = in(has("x") ? "x" : "values");
    if (is("lstm")) return lstm(x);
    if (is("add")) return {join(x, in("y"), std::plus<>())};
    if (is("sub")) return {join(x, in("y"), std::minus<>())};
    if (is("mul")) return {join(x, in("y"), std::multiplies<>())};
    if (is("real_div")) return {join(x, in("y"), std::divides<>())};
    if (is("floor_div")) return {join(x, in("y"), [](double a, double b) { return std::floor(a / b); })};
    if (is("pow")) return {join(x, in("y"), [](double a, double b) { return std::pow(a, b); })};
    if (is("relu")) return {each(x, [](double v) { return std::max(v, 0.0); })};
    if (is("relu6")) return {each(x, [](double v) { return std::clamp(v, 0.0, 6.0); })};
    if (is("sigmoid")) return {each(x, sigmoid)};
    if (is("tanh")) return {each(x, [](double v) { return std::tanh(v); })};
    if (is("sqrt")) return {each(x, [](double v) { return std::sqrt(v); })};
    if (is("erf")) return {each(x, [](double v) { return std::erf(v); })};
    if (is("gelu")) return {each(x, [](double v) { return v * std::erfc(-v / std::sqrt(2.0)) / 2; })};
    if (is("cast", "identity")) return {x};
    if (is("softmax")) return {softmax(x, axis_of(number("axis", 0), x.rank()))};
    if (is("reduce_mean")) return {reduce(x, mean)};
    if (is("layer_norm")) return {layer_norm(x)};
    if (is("batch_norm")) return {batch_norm(x)};
    if (is("linear")) return {linear(x)};
    if (is("matmul")) return {matmul(x, in("y"), number("transpose_x", 0) != 0, number("transpose_y", 0) != 0)};
    if (is("reshape")) return {reshape(x, ints("shape"))};
    if (is("transpose")) return {transpose(x, ints("perm"))};
    if (is("slice_by_index")) return {slice(x)};
    if (is("gather")) return {gather(x, in("indices"))};
    if (is("pad")) return {pad(x)};
    if (is("expand_dims", "squeeze")) return {reshape(x, sizes_of(op_->GetOutputs()[0].GetType()))};
    if (is("shape")) {
      plain_tensor sizes({x.rank()});
      std::ranges::copy(x.sizes, sizes.values.begin());
      return {sizes};
    }
    if (is("conv")) return {conv(x)};
    if (is("conv_transpose")) return {conv_transpose(x)};
    if (is("max_pool")) return {max_pool(x)};
    if (is("resize_bilinear"))
      return {stretch(x, ints("target_size_height").at(0), ints("target_size_width").at(0))};
    if (is("resize")) return {stretch(x, ints("shape").at(0), ints("shape").at(1))};
    throw std::invalid_argument("no reference for " + std::string(name));
  }
  // With one size that is not known at most.
  static numbers sizes_of(const QEF::IRValueType& type) {
    const auto sizes = static_cast<const QEF::IRTensorValueType&>(type).GetShape().sizes();
    return {sizes.begin(), sizes.end()};
  }

  tensors values_;
  const QEF::IROperation* op_ = nullptr;
};

}  // namespace velt::test
