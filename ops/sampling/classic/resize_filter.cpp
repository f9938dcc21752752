#include "ops/sampling/classic/resize_filter.h"

#include "foundation/element.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "foundation/loop_nest.h"
#include "foundation/precise_sums.h"
#include "kernels/conversion/conversion.h"
#include "kernels/sampling/resize.h"
#include "ops/data_movement/packed_floats.h"

#include <algorithm>
#include <new>
#include <utility>
#include <vector>

namespace velt {
namespace {

bool check_layer(const resize_layer_parameters& layer, resize_filter& filter) {
  if (filter.input.rank != filter.output.rank)
    return log_error("VELT Resize: Input and output have different number of dimensions\n");
  int up = 0, down = 0;
  for (size_t k = 0; k < filter.input.rank; ++k) {
    const size_t from = filter.input.size[k], to = filter.output.size[k];
    if (from == 0 || to == 0 || from >= size_t{1} << 31 || to >= size_t{1} << 31)
      return log_error("VELT Resize: a dimension is empty or too large\n");
    up += to > from, down += to < from;
  }
  if (up && down)
    return log_error(
        "VELT Resize: resize must be in same direction for all direction (request %d downsample and %d upsample)\n",
        down, up);
  filter.direction = up - down;
  if (layer.method != 0 && layer.method != 1)
    return log_error("VELT Resize: Unsupported interpolation method %d\n", int(layer.method));
  if (layer.method == 1 && up + down > 2)
    return log_error(
        "VELT Resize: Linear interpolation requires resize in at most two dimensions, but %d dimensions are resized\n",
        up + down);
  return true;
}

const resize_filter& as_resize(const filter_record& record) { return static_cast<const resize_filter&>(record); }

int backward(const filter_record& record, const filter_call& call, const filter_gradients& g) {
  if (g.bias_delta) return refuse("Resize filter has no bias: bias_delta must be NULL.");
  if (g.weights_delta) return refuse("Resize filter has no weights: weights_delta must be NULL.");
  if (!g.in_delta || !g.in_delta->data)
    return refuse("Resize filter: backward pass requires in_delta and in_delta->data to be non-NULL.");
  return resize_filter_apply_backward_batch(as_resize(record), call.batch_size, g);
}

void dump(const filter_record& record, const filter_call&, const char* about) {
  const resize_filter& f = as_resize(record);
  const details_text details("%s%s-M %d %s", describe("-I", f.input).c_str(), describe("-O", f.output).c_str(),
                             f.method, f.align_corners ? "-AC " : "");
  dump_line("VELT RESIZE ", details.c_str(), about, &f.parameters);
}

// --- What both passes walk -------------------------------------------------------------------------------------------

// The resized dimensions, where their outputs come from, and all other dimensions. Two at the most are resized here:
// `columns` is the first one.
struct resize_plan {
  axis_taps columns, rows;
  size_t column, row;                    // dimensions; the rank stands for one that isn't there
  loop_nest<2> others;                   // output, input
};

axis_taps taps_along(const resize_filter& f, size_t k) {
  if (k == f.input.rank) return taps_at(1, 1, 1, false, f.method == 0);
  const auto in = static_cast<int64_t>(f.input.size[k]), out = static_cast<int64_t>(f.output.size[k]);
  const bool aligned = f.align_corners && f.method == 1;
  const double ratio = !aligned   ? static_cast<double>(in) / static_cast<double>(out)
                       : out == 1 ? 0
                                  : static_cast<double>(in - 1) / static_cast<double>(out - 1);
  return taps_at(in, out, ratio, !aligned && f.method != 0, f.method == 0);
}

// With the strides of `out` and `in`, which have the filter's sizes.
resize_plan make_plan(const resize_filter& f, const view& out, const view& in, size_t column, size_t row) {
  resize_plan plan{taps_along(f, column), taps_along(f, row), column, row, {}};
  for (size_t k = 0; k < out.rank; ++k)
    if (k != column && k != row) plan.others.add(out.size[k], {out.stride[k], in.stride[k]});
  return plan;
}

// The resized dimensions in their order; those of the same size follow, so that a copy is one as well.
std::vector<size_t> resized_dimensions(const resize_filter& f) {
  std::vector<size_t> found;
  for (size_t k = 0; k < f.input.rank; ++k)
    if (f.input.size[k] != f.output.size[k]) found.push_back(k);
  return found;
}

ptrdiff_t stride_of(const view& v, size_t k) { return k < v.rank ? v.stride[k] : 0; }

int refuse_shape(const resize_filter& f, bool backward) {
  if (f.direction >= 0) return 0;
  if (f.direction == -1 && f.input.rank > 2) return refuse_with_errno("Downsampling not supported for dimension > 2.");
  if (f.direction == -1 || f.input.rank == 2) return 0;
  // Callers know two forms of one message.
  return refuse_with_errno((f.method == 0) != backward
                               ? "VELT Resize: downsampling has no support for 3 or more dimensions.\n"
                               : "VELT Resize: downsampling has no support for 3 or higher dimension.\n");
}

// A tensor with an element for each of its planes.
view planes_of(view tensor, size_t column, size_t row) {
  tensor.size[column] = tensor.size[row] = 1;
  return tensor;
}

// Nearest neighbours along any number of dimensions: f(output offset, input offset) for every element.
template <class F> void for_each_nearest(const resize_filter& f, const view& out, const view& in, F&& each) {
  std::vector<axis_taps> taps;
  for (size_t k = 0; k < out.rank; ++k) taps.push_back(taps_along(f, k));
  size_t index[max_rank] = {};
  for (size_t rows = element_count(out) / out.size[0]; rows > 0; --rows) {
    ptrdiff_t to = 0, from = 0;
    for (size_t k = 1; k < out.rank; ++k) {
      to += static_cast<ptrdiff_t>(index[k]) * out.stride[k];
      from += taps[k].places[index[k]] * in.stride[k];
    }
    for (size_t i = 0; i < out.size[0]; ++i, to += out.stride[0]) each(to, from + taps[0].places[i] * in.stride[0]);
    for (size_t k = 1; k < out.rank && ++index[k] == out.size[k]; ++k) index[k] = 0;
  }
}

}  // namespace

const filter_family resize_family = {
    .apply = [](const filter_record& f,
                const filter_call& call) { return resize_filter_apply_batch(as_resize(f), call); },
    .backward = backward,
    .destroy = free_filter<resize_filter>,
    .dump = dump,
};

resize_filter* resize_filter_create(const resize_layer_parameters& layer, const filter_parameters* parameters) {
  const VELTDataType type = layer.i_desc.data_type;
  if (type != layer.o_desc.data_type || (type != VELTDataTypeFloat32 && type != VELTDataTypeFloat16))
    return refuse_with_errno<nullptr>("VELT Resize: Unsupported data type\n");
  resize_filter made{};
  made.type = filter_type::resize;
  made.method = layer.method;
  made.align_corners = layer.align_corners;
  made.parameters = copy_filter_parameters(parameters);
  if (ndarray_to_canonical(layer.i_desc, made.input) != 0 || ndarray_to_canonical(layer.o_desc, made.output) != 0 ||
      !check_layer(layer, made))
    return nullptr;
  void* const memory = filter_alloc(parameters, sizeof(resize_filter));
  return memory ? new (memory) resize_filter(made) : nullptr;
}

int resize_filter_apply_batch(const resize_filter& f, const filter_call& call) {
  if (!call.in) return refuse_with_errno("VELT Resize: input is NULL\n");
  if (const int status = refuse_shape(f, false)) return status;
  const size_t bytes = element_bytes(f.input.data_type);
  std::vector<size_t> resized = resized_dimensions(f);
  // Copies are the same in any order: that of the memory is the fastest.
  if (f.method == 0) std::ranges::sort(resized, {}, [&](size_t k) { return f.output.stride[k]; });
  const auto item = [&](auto* data, size_t stride, size_t i) { return data + i * stride * bytes; };
  const auto *in = static_cast<const std::byte*>(call.in);
  auto* out = static_cast<std::byte*>(call.out);
  // A dimension that keeps its size may serve as rows or columns.
  size_t column = resized.empty() ? 0 : resized[0], row = resized.size() > 1 ? resized[1] : f.input.rank;
  if (resized.size() < 2)
    for (size_t k = f.input.rank; k-- > 0;)
      if (k != column) row = k;
  const resize_plan plan = make_plan(f, f.output, f.input, column, row);
  const image_resize resize(plan.rows, plan.columns, f.input.data_type);
  std::vector<float> work(resize.work_size());
  for (size_t i = 0; i < call.batch_size; ++i) {
    const auto run = [&](ptrdiff_t to, ptrdiff_t from) {
      resize.run(item(in, call.in_stride, i) + from * ptrdiff_t(bytes),
                 {stride_of(f.input, row), stride_of(f.input, column)},
                 item(out, call.out_stride, i) + to * ptrdiff_t(bytes),
                 {stride_of(f.output, row), stride_of(f.output, column)}, work.data());
    };
    if (resized.size() > 2) for_each_nearest(f, planes_of(f.output, column, row), f.input, run);
    else for_each_run(plan.others, all_runs(plan.others), [&](const auto& at, size_t) { run(at[0], at[1]); });
  }
  return 0;
}

// --- Gradients: every output gives its share to the elements that it was made of ---------------------------

namespace {

// A delta may leave its type out.
bool check_delta(const view& delta, const view& tensor, const char* what, const char* of) {
  if (delta.data_type != 0 && delta.data_type != tensor.data_type)
    return log_error("VELT Resize: %s_delta must have the data type of %s\n", what, of);
  if (delta.rank != tensor.rank)
    return log_error("VELT Resize: %s_delta has %zu dimensions but must match %s that has %zu\n", what, delta.rank, of,
                    tensor.rank);
  for (size_t k = 0; k < tensor.rank; ++k)
    if (delta.size[k] != tensor.size[k])
      return log_error("VELT Resize: %s_delta size[%zu]=%zu but must match %s size[%zu]=%zu\n", what, k, delta.size[k],
                      of, k, tensor.size[k]);
  return true;
}

float rounded(VELTDataType type, float x) { return type == VELTDataTypeFloat32 ? x : to_float(to_half(x)); }

// What a row of outputs gives to rows of the input. Elements take their shares in the order of the outputs: the first
// of all elements, then the second, and so on.
class row_shares {
 public:
  row_shares(const axis_taps& taps, VELTDataType type)
      : type_(type), columns_(static_cast<size_t>(taps.in)), blocks_((columns_ - 1) / 16 + 1), outputs_(taps.out),
        source_(resize_room(taps.out)) {
    std::vector<size_t> taken(columns_);
    const auto give = [&](int64_t to, size_t from, float weight) {
      const auto i = static_cast<size_t>(to);
      const size_t block = taken[i]++ * blocks_ + i / 16;
      if (block >= taps_.size()) taps_.resize(taps_.size() + blocks_, nothing());
      taps_[block].places[i % 16] = static_cast<int32_t>(from), taps_[block].weights[i % 16] = weight;
    };
    for (size_t i = 0; i < taps.out; ++i) {
      const float right = rounded(type, taps.weights[i]);
      give(taps.places[i], i, rounded(type, 1 - right));
      if (right != 0) give(std::min<int64_t>(taps.places[i] + 1, taps.in - 1), i, right);
    }
    // Elements without a share look where the next one does.
    auto next = static_cast<int32_t>(taps.out - 1);
    for (size_t i = 16 * taps_.size(); i-- > 0;) {
      int32_t& place = taps_[i / 16].places[i % 16];
      if (taps_[i / 16].weights[i % 16] < 0) place = next;
      next = i % (16 * blocks_) == 0 ? static_cast<int32_t>(taps.out - 1) : place;
    }
  }

  struct row { float* data; ptrdiff_t step; float weight; };

  // Both rows may be the same one. `behind`: elements that follow the outputs in memory and may be read.
  void give(const std::byte* outputs, ptrdiff_t step, size_t behind, row upper, row lower) {
    const float* source = source_.data();
    if (type_ == VELTDataTypeFloat32 && step == 1 && behind >= resize_slack)
      source = reinterpret_cast<const float*>(outputs);
    if (source == source_.data())
      step == 1 ? widen_.run(outputs_, outputs, source_.data())
                : widen_.tile(1, outputs_, outputs, static_cast<size_t>(step), source_.data(), outputs_);
    const bool is_one = upper.data == lower.data;
    float* const above = packed(upper, rows_[0]);
    float* const below = is_one || lower.weight == 0 ? above : packed(lower, rows_[1]);
    for_this_processor(sampling_kernels_of).give(
        {source, taps_.data(), taps_.size() / blocks_, above, below, columns_, upper.weight, lower.weight});
    unpack(above, upper);
    if (below != above) unpack(below, lower);
  }

 private:
  static tap_block nothing() {
    tap_block block{};
    std::fill_n(block.weights, 16, -1.0f);
    return block;
  }

  // Elements side by side: where they are, or a copy.
  float* packed(row from, std::vector<float>& copy) const {
    if (from.step == 1) return from.data;
    copy.resize(columns_);
    for (size_t i = 0; i < columns_; ++i) copy[i] = from.data[static_cast<ptrdiff_t>(i) * from.step];
    return copy.data();
  }
  void unpack(const float* from, row to) const {
    if (from != to.data)
      for (size_t i = 0; i < columns_; ++i) to.data[static_cast<ptrdiff_t>(i) * to.step] = from[i];
  }

  VELTDataType type_;
  element_conversion widen_{type_, VELTDataTypeFloat32};
  size_t columns_, blocks_, outputs_;
  std::vector<float> source_;
  std::vector<float> rows_[2];
  std::vector<tap_block> taps_;          // of each layer of shares
};

// Calls give(outputs, rows, sums, strides) for the rows of all planes, which add their shares to the gradients there.
// Where each element has become very many outputs, as many of these at a time as a running sum takes.
template <class F> void sum_planes(const resize_plan& plan, float* delta, plane_strides step, F&& give) {
  const auto height = static_cast<size_t>(plan.rows.in), width = static_cast<size_t>(plan.columns.in);
  const size_t across = (plan.columns.out - 1) / width + 1, together = std::max<size_t>(max_fp32_terms / across, 1);
  if (plan.rows.out / height <= together)
    return for_each_run(plan.others, all_runs(plan.others), [&](const auto& offset, size_t) {
      give(offset[0], range{0, plan.rows.out}, delta + offset[1], step);
    });
  std::vector<float> sums(height * width);
  std::vector<double> totals(sums.size());
  for_each_run(plan.others, all_runs(plan.others), [&](const auto& offset, size_t) {
    std::ranges::fill(sums, 0.0f);
    precise_sums(sums.data(), sums.size(), totals.data()).add({0, plan.rows.out}, together, [&](range rows) {
      give(offset[0], rows, sums.data(), plane_strides{plan.columns.in, 1});
    });
    for (size_t i = 0; i < sums.size(); ++i) {
      const auto y = static_cast<ptrdiff_t>(i / width), x = static_cast<ptrdiff_t>(i % width);
      delta[offset[1] + y * step.row + x * step.column] += sums[i];
    }
  });
}

void scatter(const resize_filter& f, const view& out, const view& in) {
  auto* const delta = static_cast<float*>(in.data);
  const VELTDataType type = out.data_type;
  const std::vector<size_t> resized = resized_dimensions(f);
  size_t column = resized.empty() ? 0 : resized[0], row = resized.size() > 1 ? resized[1] : in.rank;
  // Volumes whose rows are short or lie apart are faster element by element.
  if (resized.size() > 2 && (out.size[column] < 32 || out.stride[column] != 1))
    return for_each_nearest(f, out, in, [&](ptrdiff_t to, ptrdiff_t from) {
      delta[from] += type == VELTDataTypeFloat32 ? static_cast<const float*>(out.data)[to]
                                                 : to_float(static_cast<const half*>(out.data)[to]);
    });
  // Only rows are summed in parts.
  if (row == in.rank && out.size[column] / in.size[column] > max_fp32_terms) std::swap(column, row);
  const resize_plan plan = make_plan(f, out, in, column, row);
  row_shares shares(plan.columns, type);
  const plane_strides all{stride_of(in, row), stride_of(in, column)};
  const auto give = [&](ptrdiff_t outputs, range rows, float* sums, plane_strides step) {
    for (size_t j = rows.begin; j < rows.end; ++j) {
      const float down = rounded(type, plan.rows.weights[j]), up = rounded(type, 1 - down);
      const int64_t upper = plan.rows.places[j], lower = std::min(upper + 1, plan.rows.in - 1);
      const auto row_of = [&](int64_t y, float weight) {
        return row_shares::row{sums + y * step.row, step.column, weight};
      };
      const bool is_packed = stride_of(out, row) == static_cast<ptrdiff_t>(plan.columns.out);
      shares.give(element_ptr(out, outputs + static_cast<ptrdiff_t>(j) * stride_of(out, row)), stride_of(out, column),
                  is_packed ? (plan.rows.out - 1 - j) * plan.columns.out : 0, row_of(upper, up), row_of(lower, down));
    }
  };
  if (resized.size() < 3) return sum_planes(plan, delta, all, give);
  for_each_nearest(f, planes_of(out, column, row), in, [&](ptrdiff_t outputs, ptrdiff_t sums) {
    give(outputs, {0, plan.rows.out}, delta + sums, all);
  });
}

}  // namespace

int resize_filter_apply_backward_batch(const resize_filter& f, size_t batch_size, const filter_gradients& g) {
  view in, out;
  if (ndarray_to_canonical(*g.in_delta, in) != 0 || ndarray_to_canonical(*g.out_delta, out) != 0) return -1;
  if (!check_delta(in, f.input, "input", "input") || !check_delta(out, f.output, "output", "output")) return -1;
  if (const int status = refuse_shape(f, true)) return status;
  in.data_type = out.data_type = f.input.data_type;
  for (size_t i = 0; i < batch_size; ++i) {
    view delta = in, given = out;
    delta.data = element_ptr(in, i * g.in_delta_stride), given.data = element_ptr(out, i * g.out_delta_stride);
    if (!accumulates(g.in_delta)) canonical_zero_fill(delta, delta.data);
    sum_in_floats(delta, [&](const view& sums) { scatter(f, given, sums); });
  }
  return 0;
}

}  // namespace velt
