#include "ops/sampling/classic/resize_filter.h"

#include "foundation/call_memory.h"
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

namespace velt {
namespace {

// Checks the sizes and the method of a layer, and sets `filter.direction`. Returns false and logs an error if they are
// invalid.
bool check_layer(const resize_layer_parameters& layer, resize_filter& filter) {
  constexpr size_t size_limit = size_t{1} << 31;
  if (filter.input.rank != filter.output.rank)
    return log_error("VELT Resize: Input and output have different number of dimensions\n");
  int grown_dimensions = 0, shrunk_dimensions = 0;
  for (size_t k = 0; k < filter.input.rank; ++k) {
    const size_t in = filter.input.size[k], out = filter.output.size[k];
    if (in == 0 || out == 0 || in >= size_limit || out >= size_limit)
      return log_error("VELT Resize: a dimension is empty or too large\n");
    if (out > in) ++grown_dimensions;
    if (out < in) ++shrunk_dimensions;
  }
  if (grown_dimensions > 0 && shrunk_dimensions > 0)
    return log_error(
        "VELT Resize: resize must be in same direction for all direction (request %d downsample and %d upsample)\n",
        shrunk_dimensions, grown_dimensions);
  filter.direction = grown_dimensions - shrunk_dimensions;
  const bool is_nearest_or_linear = layer.method == 0 || layer.method == 1;
  if (!is_nearest_or_linear)
    return log_error("VELT Resize: Unsupported interpolation method %d\n", int(layer.method));
  const int resized_dimensions = grown_dimensions + shrunk_dimensions;
  if (!filter.is_nearest() && resized_dimensions > 2)
    return log_error(
        "VELT Resize: Linear interpolation requires resize in at most two dimensions, but %d dimensions are resized\n",
        resized_dimensions);
  return true;
}

const resize_filter& to_resize_filter(const filter_record& record) { return static_cast<const resize_filter&>(record); }

int backpropagate_resize(const filter_record& record, const filter_call& call, const filter_gradients& gradients) {
  if (gradients.bias_delta) return report_failure("Resize filter has no bias: bias_delta must be NULL.");
  if (gradients.weights_delta) return report_failure("Resize filter has no weights: weights_delta must be NULL.");
  if (!gradients.in_delta || !gradients.in_delta->data)
    return report_failure("Resize filter: backward pass requires in_delta and in_delta->data to be non-NULL.");
  return resize_filter_apply_backward_batch(to_resize_filter(record), call.batch_size, gradients);
}

void dump_resize(const filter_record& record, const filter_call&, const char* call_text) {
  const resize_filter& filter = to_resize_filter(record);
  const details_text details("%s%s-M %d %s", describe_tensor("-I", filter.input).c_str(),
                             describe_tensor("-O", filter.output).c_str(), filter.method,
                             filter.align_corners ? "-AC " : "");
  log_dump_line("VELT RESIZE ", details.c_str(), call_text, &filter.parameters);
}

// --- Traversal, for both passes --------------------------------------------------------------------------------------

// The two dimensions along which images are resized as columns and rows. An index that isn't less than the rank stands
// for no dimension.
struct plane_dimensions { size_t column, row; };

// How to resize images along two dimensions: how to interpolate along these dimensions, and a loop nest over all other
// dimensions.
struct resize_plan {
  plane_dimensions dimensions;
  axis_taps column_taps, row_taps;
  loop_nest<2> outer_nest;               // strides of the output, and of the input
};

axis_taps make_filter_taps(const resize_filter& filter, size_t dimension) {
  const bool has_dimension = dimension < filter.input.rank;
  const int64_t in_size = has_dimension ? static_cast<int64_t>(filter.input.size[dimension]) : 1;
  const int64_t out_size = has_dimension ? static_cast<int64_t>(filter.output.size[dimension]) : 1;
  const double ratio = static_cast<double>(in_size) / static_cast<double>(out_size);
  if (filter.is_nearest()) return make_ratio_taps(in_size, out_size, ratio, ratio_mapping::nearest);
  if (!filter.align_corners) return make_ratio_taps(in_size, out_size, ratio, ratio_mapping::linear_between_centres);
  const double aligned_ratio =
      out_size == 1 ? 0 : static_cast<double>(in_size - 1) / static_cast<double>(out_size - 1);
  return make_ratio_taps(in_size, out_size, aligned_ratio, ratio_mapping::linear);
}

// `out` and `in` must have the sizes of the layer's tensors, but may have other strides.
resize_plan make_resize_plan(const resize_filter& filter, const view& out, const view& in,
                             plane_dimensions dimensions) {
  resize_plan plan{.dimensions = dimensions,
                   .column_taps = make_filter_taps(filter, dimensions.column),
                   .row_taps = make_filter_taps(filter, dimensions.row),
                   .outer_nest = {}};
  for (size_t k = 0; k < out.rank; ++k)
    if (k != dimensions.column && k != dimensions.row)
      plan.outer_nest.add_dimension(out.size[k], {out.stride[k], in.stride[k]});
  return plan;
}

// Returns the dimensions whose sizes change, in ascending order.
call_vector<size_t> find_resized_dimensions(const resize_filter& filter) {
  call_vector<size_t> dimensions;
  for (size_t k = 0; k < filter.input.rank; ++k)
    if (filter.input.size[k] != filter.output.size[k]) dimensions.push_back(k);
  return dimensions;
}

plane_strides strides_of_plane(const view& tensor, plane_dimensions dimensions) {
  const auto stride_or_one = [&](size_t k) { return k < tensor.rank ? tensor.stride[k] : 1; };
  return {.row = stride_or_one(dimensions.row), .column = stride_or_one(dimensions.column)};
}

enum class resize_pass { forward, backward };

// Returns 0 if the layer doesn't shrink images, or if the pass supports it. Otherwise logs an error and returns -1.
int check_downsampling(const resize_filter& filter, resize_pass pass) {
  const int shrunk_dimensions = -filter.direction;
  if (shrunk_dimensions <= 0) return 0;
  if (shrunk_dimensions == 1 && filter.input.rank > 2)
    return report_failure_with_errno("Downsampling not supported for dimension > 2.");
  if (shrunk_dimensions == 1 || filter.input.rank == 2) return 0;
  // Which of the two messages is logged is part of the interface, because callers may compare them.
  const bool is_forward = pass == resize_pass::forward;
  if (filter.is_nearest() == is_forward)
    return report_failure_with_errno("VELT Resize: downsampling has no support for 3 or more dimensions.\n");
  return report_failure_with_errno("VELT Resize: downsampling has no support for 3 or higher dimension.\n");
}

// Advances `index` to the next element in all dimensions except the first one. Dimension 1 changes fastest.
void advance_outer_index(const view& tensor, size_t* index) {
  for (size_t k = 1; k < tensor.rank; ++k) {
    ++index[k];
    if (index[k] < tensor.size[k]) return;
    index[k] = 0;
  }
}

// Calls process_pair(out_offset, in_offset) for each output element and the input element nearest to it. Any number of
// dimensions may be resized.
template <class F>
void for_each_nearest_pair(const resize_filter& filter, const view& out, const view& in, F&& process_pair) {
  call_vector<axis_taps> taps;
  for (size_t k = 0; k < out.rank; ++k) taps.push_back(make_filter_taps(filter, k));
  const size_t row_count = element_count(out) / out.size[0];
  size_t out_index[max_rank] = {};
  for (size_t row = 0; row < row_count; ++row) {
    ptrdiff_t out_offset = 0, in_offset = 0;
    for (size_t k = 1; k < out.rank; ++k) {
      out_offset += static_cast<ptrdiff_t>(out_index[k]) * out.stride[k];
      in_offset += taps[k].input_positions[out_index[k]] * in.stride[k];
    }
    for (size_t i = 0; i < out.size[0]; ++i) {
      process_pair(out_offset, in_offset + taps[0].input_positions[i] * in.stride[0]);
      out_offset += out.stride[0];
    }
    advance_outer_index(out, out_index);
  }
}

// Calls process_plane(out_offset, in_offset) for each output plane and the input plane nearest to it. Any number of
// dimensions may be resized.
template <class F>
void for_each_nearest_plane(const resize_filter& filter, view out, const view& in, plane_dimensions dimensions,
                            F&& process_plane) {
  // visits only the first element of each plane
  out.size[dimensions.column] = 1;
  out.size[dimensions.row] = 1;
  for_each_nearest_pair(filter, out, in, process_plane);
}

}  // namespace

const filter_functions resize_family = {
    .apply = [](const filter_record& record,
                const filter_call& call) { return resize_filter_apply_batch(to_resize_filter(record), call); },
    .backward = backpropagate_resize,
    .destroy = free_filter<resize_filter>,
    .log_call = dump_resize,
};

// Creates a layer that resizes fp32 or fp16 tensors. Returns null and logs an error if the parameters are invalid.
resize_filter* resize_filter_create(const resize_layer_parameters& layer, const filter_parameters* parameters) {
  const VELTDataType type = layer.i_desc.data_type;
  if (type != layer.o_desc.data_type || (type != VELTDataTypeFloat32 && type != VELTDataTypeFloat16))
    return report_failure_with_errno<nullptr>("VELT Resize: Unsupported data type\n");
  resize_filter filter{};
  filter.type = filter_type::resize;
  filter.method = layer.method;
  filter.align_corners = layer.align_corners;
  filter.parameters = copy_filter_parameters(parameters);
  if (ndarray_to_canonical(layer.i_desc, filter.input) != 0 || ndarray_to_canonical(layer.o_desc, filter.output) != 0 ||
      !check_layer(layer, filter))
    return nullptr;
  void* const memory = filter_alloc(parameters, sizeof(resize_filter));
  return memory ? new (memory) resize_filter(filter) : nullptr;
}

namespace {

// Returns the dimensions that the forward pass processes as columns and rows.
plane_dimensions choose_plane_dimensions(const resize_filter& filter) {
  call_vector<size_t> resized_dimensions = find_resized_dimensions(filter);
  // The dimension with the smallest stride comes first and is processed as the columns, because this is the fastest
  // order.
  std::ranges::sort(resized_dimensions, {}, [&](size_t k) { return filter.output.stride[k]; });
  if (resized_dimensions.size() >= 2) return {.column = resized_dimensions[0], .row = resized_dimensions[1]};
  // Another dimension is processed as rows, without a change of its size.
  const size_t column = resized_dimensions.empty() ? 0 : resized_dimensions[0];
  const size_t row = column == 0 ? 1 : 0;
  return {.column = column, .row = row};
}

}  // namespace

// Resizes each tensor of a batch, plane by plane. A plane consists of the two dimensions in `dimensions`, which are
// processed as its rows and columns. `row_taps` and `column_taps` tell between which input elements each output is
// interpolated. If other dimensions are resized, too, each output plane is computed from the nearest input plane.
// Otherwise, `outer_nest` iterates over the planes, with their offsets in the output and the input.
int resize_filter_apply_batch(const resize_filter& filter, const filter_call& call) {
  if (!call.in) return report_failure_with_errno("VELT Resize: input is NULL\n");
  const int status = check_downsampling(filter, resize_pass::forward);
  if (status != 0) return status;

  const VELTDataType type = filter.input.data_type;
  const plane_dimensions dimensions = choose_plane_dimensions(filter);
  const plane_strides in_strides = strides_of_plane(filter.input, dimensions);
  const plane_strides out_strides = strides_of_plane(filter.output, dimensions);
  const resize_plan plan = make_resize_plan(filter, filter.output, filter.input, dimensions);
  const image_resize resize(plan.row_taps, plan.column_taps, type);
  call_vector<float> scratch(resize.scratch_size());
  const bool are_outer_dimensions_resized = find_resized_dimensions(filter).size() > 2;
  for (size_t batch_item = 0; batch_item < call.batch_size; ++batch_item) {
    const std::byte* const in = element_ptr(call.in, type, batch_item * call.in_stride);
    std::byte* const out = element_ptr(call.out, type, batch_item * call.out_stride);
    const auto resize_plane = [&](ptrdiff_t out_offset, ptrdiff_t in_offset) {
      resize.run(element_ptr(in, type, in_offset), in_strides, element_ptr(out, type, out_offset), out_strides,
                 scratch.data());
    };
    if (are_outer_dimensions_resized)
      for_each_nearest_plane(filter, filter.output, filter.input, dimensions, resize_plane);
    else
      for_each_run(plan.outer_nest, all_runs(plan.outer_nest),
                   [&](const auto& offsets, size_t) { resize_plane(offsets[0], offsets[1]); });
  }
  return 0;
}

// --- Gradients: each output adds to the input elements that it was interpolated from -----------------------

namespace {

// Returns true if a gradient has the type and the sizes of the layer's tensor. Otherwise logs an error and returns
// false. A gradient with type 0 has the type of the tensor.
bool check_delta(const view& delta, const view& tensor, const char* delta_name, const char* tensor_name) {
  if (delta.data_type != no_data_type && delta.data_type != tensor.data_type)
    return log_error("VELT Resize: %s_delta must have the data type of %s\n", delta_name, tensor_name);
  if (delta.rank != tensor.rank)
    return log_error("VELT Resize: %s_delta has %zu dimensions but must match %s that has %zu\n", delta_name,
                     delta.rank, tensor_name, tensor.rank);
  for (size_t k = 0; k < tensor.rank; ++k)
    if (delta.size[k] != tensor.size[k])
      return log_error("VELT Resize: %s_delta size[%zu]=%zu but must match %s size[%zu]=%zu\n", delta_name, k,
                       delta.size[k], tensor_name, k, tensor.size[k]);
  return true;
}

float round_to_type(VELTDataType type, float x) { return type == VELTDataTypeFloat32 ? x : to_float(to_half(x)); }

// Converts the interpolation along an axis to that of its gradient. The taps of an input element are the outputs that
// were interpolated from it, with their weights. Each element has as many taps as the one with the most. The weights of
// missing taps are negative, so that kernels ignore them.
//
// A block has taps of 16 adjacent elements. The first blocks have the first tap of each element, the next blocks the
// second tap of each element, and so on. So the kernel adds them in the order of the outputs. For example, 20 elements
// with up to 3 taps have 6 blocks:
//   first taps of elements 0 to 15, first taps of elements 16 to 19, second taps of elements 0 to 15, ...
class gradient_taps {
 public:
  // `taps` tells for each output which two input elements it was interpolated from. The gradient needs the reverse: for
  // each input element, all outputs that it contributed to. If the size doubles, these are up to four, and more if it
  // grows by more. `add_tap` stores an output and its weight for an input element, in blocks of 16 elements.
  gradient_taps(const axis_taps& taps, VELTDataType type)
      : element_count_(static_cast<size_t>(taps.in_size)),
        blocks_per_tap_((element_count_ - 1) / taps_per_block + 1) {
    const int64_t last_element = taps.in_size - 1;
    call_vector<size_t> tap_counts(element_count_);
    for (size_t i = 0; i < taps.out_size; ++i) {
      const int64_t left = taps.input_positions[i], right = std::min(left + 1, last_element);
      const float right_weight = round_to_type(type, taps.weights[i]);
      const float left_weight = round_to_type(type, 1 - right_weight);
      add_tap(static_cast<size_t>(left), i, left_weight, tap_counts);
      if (right_weight != 0) add_tap(static_cast<size_t>(right), i, right_weight, tap_counts);
    }
    // Elements with fewer taps than others have missing taps, which need ascending positions, too. The argument is the
    // last output, which is the largest position.
    set_positions_of_missing_taps(static_cast<int32_t>(taps.out_size - 1));
  }

  const tap_block* blocks() const { return blocks_.data(); }
  size_t taps_per_element() const { return blocks_.size() / blocks_per_tap_; }

 private:
  // Kernels ignore taps with a negative weight.
  static constexpr float missing_weight = -1;

  void add_tap(size_t element, size_t output, float weight, call_vector<size_t>& tap_counts) {
    const size_t tap = tap_counts[element]++;
    if (tap == taps_per_element()) {
      tap_block missing_taps{};
      std::ranges::fill(missing_taps.weights, missing_weight);
      blocks_.resize(blocks_.size() + blocks_per_tap_, missing_taps);
    }
    tap_block& block = blocks_[tap * blocks_per_tap_ + element / taps_per_block];
    block.positions[element % taps_per_block] = static_cast<int32_t>(output);
    block.weights[element % taps_per_block] = weight;
  }

  // Missing taps get the position of the next element's tap, so that positions are ascending, as kernels need them.
  void set_positions_of_missing_taps(int32_t last_output) {
    for (size_t tap = 0; tap < taps_per_element(); ++tap) {
      int32_t next_position = last_output;
      for (size_t i = taps_per_block * blocks_per_tap_; i-- > 0;) {
        tap_block& block = blocks_[tap * blocks_per_tap_ + i / taps_per_block];
        int32_t& position = block.positions[i % taps_per_block];
        if (block.weights[i % taps_per_block] == missing_weight) position = next_position;
        next_position = position;
      }
    }
  }

  size_t element_count_, blocks_per_tap_;
  call_vector<tap_block> blocks_;
};

// A plane of the input's fp32 gradient.
struct gradient_plane {
  float* data;
  ptrdiff_t row_stride;
  float* row(int64_t y) const { return data + y * row_stride; }
};

// Adds the gradient of output rows to the gradient of the input. The rows of both must be contiguous.
class row_gradients {
 public:
  // `out_delta` is the gradient of the output.
  row_gradients(const resize_plan& plan, const view& out_delta)
      : plan_(plan), out_delta_(out_delta), out_strides_(strides_of_plane(out_delta, plan.dimensions)),
        taps_(plan.column_taps, out_delta.data_type), to_fp32_(out_delta.data_type, VELTDataTypeFloat32),
        fp32_deltas_(padded_row_size(plan.column_taps.out_size)) {}

  // Adds the gradient of some output rows to `sums`, a plane of the input's gradient. Each output row was interpolated
  // between two adjacent input rows, `upper` and `lower`, so its gradient is added to both, multiplied by the same
  // weights. `out_offset` is the offset of the output plane.
  void add_rows(ptrdiff_t out_offset, range rows, const gradient_plane& sums) {
    const axis_taps& row_taps = plan_.row_taps;
    for (size_t i = rows.begin; i < rows.end; ++i) {
      const int64_t upper_row = row_taps.input_positions[i];
      const int64_t lower_row = std::min(upper_row + 1, row_taps.in_size - 1);
      const float lower_weight = round_to_type(out_delta_.data_type, row_taps.weights[i]);
      const weighted_rows sum_rows{.upper = sums.row(upper_row),
                                   .lower = sums.row(lower_row),
                                   .upper_weight = round_to_type(out_delta_.data_type, 1 - lower_weight),
                                   .lower_weight = lower_weight};
      add_row(read_output_row(out_offset, i), sum_rows);
    }
  }

 private:
  // Two rows of the input's gradient, and their weights in an output row. Both may be the same row.
  struct weighted_rows {
    float *upper, *lower;
    float upper_weight, lower_weight;
  };

  // Returns the gradient of an output row as contiguous fp32 values, with `row_end_padding` readable values after them.
  const float* read_output_row(ptrdiff_t out_offset, size_t row) {
    const size_t row_length = plan_.column_taps.out_size;
    const std::byte* const deltas =
        element_ptr(out_delta_, out_offset + static_cast<ptrdiff_t>(row) * out_strides_.row);
    const bool are_rows_adjacent = out_strides_.row == static_cast<ptrdiff_t>(row_length);
    const size_t floats_after_row = are_rows_adjacent ? (plan_.row_taps.out_size - 1 - row) * row_length : 0;
    if (out_delta_.data_type == VELTDataTypeFloat32 && floats_after_row >= row_end_padding)
      return reinterpret_cast<const float*>(deltas);
    to_fp32_.convert(row_length, deltas, fp32_deltas_.data());
    return fp32_deltas_.data();
  }

  void add_row(const float* row_deltas, const weighted_rows& sums) const {
    select_kernels_for_cpu(sampling_table)
        .add_row_gradient({.out_delta = row_deltas,
                           .taps = taps_.blocks(),
                           .taps_per_element = taps_.taps_per_element(),
                           .upper_row = sums.upper,
                           .lower_row = sums.lower,
                           .row_length = static_cast<size_t>(plan_.column_taps.in_size),
                           .upper_weight = sums.upper_weight,
                           .lower_weight = sums.lower_weight});
  }

  const resize_plan& plan_;
  const view& out_delta_;
  const plane_strides out_strides_;
  const gradient_taps taps_;
  const element_conversion to_fp32_;
  call_vector<float> fp32_deltas_;
};

// Adds the gradient of a whole output plane. The rows are split into ranges of `max_rows`, whose sums are added in
// double precision. `sums` and `totals` are scratch memory for one plane.
void add_plane_precisely(const resize_plan& plan, row_gradients& gradients, ptrdiff_t out_offset, size_t max_rows,
                         const gradient_plane& in_delta, call_vector<float>& sums, call_vector<double>& totals) {
  const range all_rows{0, plan.row_taps.out_size};
  const gradient_plane contiguous_sums{.data = sums.data(), .row_stride = plan.column_taps.in_size};
  std::ranges::fill(sums, 0.0f);
  const precise_sums accumulator(sums.data(), sums.size(), totals.data());
  // Adds `sums` to `totals` and clears them after each range of rows. In the end, `sums` has the rounded totals.
  accumulator.sum_in_parts(all_rows, max_rows, [&](range rows) {
    gradients.add_rows(out_offset, rows, contiguous_sums);
  });
  const float* sum = sums.data();
  for (int64_t y = 0; y < plan.row_taps.in_size; ++y)
    for (int64_t x = 0; x < plan.column_taps.in_size; ++x) in_delta.row(y)[x] += *sum++;
}

// Adds the gradient of all planes, if only rows and columns are resized. `outer_nest` iterates over the planes:
// offset[0] is the offset of a plane in the gradient of the output, and offset[1] that in the gradient of the input. If
// many outputs are added to an element, their rows are split into ranges, whose sums are added in double precision.
void add_planes(const resize_plan& plan, row_gradients& gradients, const view& in_delta) {
  const auto height = static_cast<size_t>(plan.row_taps.in_size), width = static_cast<size_t>(plan.column_taps.in_size);
  const range all_rows{0, plan.row_taps.out_size};
  const ptrdiff_t row_stride = strides_of_plane(in_delta, plan.dimensions).row;
  const auto plane_at = [&](ptrdiff_t in_offset) {
    return gradient_plane{.data = static_cast<float*>(in_delta.data) + in_offset, .row_stride = row_stride};
  };
  // An element of the input's gradient is the sum of about outputs_per_column * outputs_per_row terms. Both numbers are
  // estimates, whose rounding decides which sums are split, and so the last bits of results.
  const size_t outputs_per_column = (plan.column_taps.out_size - 1) / width + 1;
  const size_t outputs_per_row = plan.row_taps.out_size / height;
  const size_t max_rows = std::max<size_t>(max_fp32_terms / outputs_per_column, 1);      // in one fp32 sum
  if (outputs_per_row <= max_rows) {
    for_each_run(plan.outer_nest, all_runs(plan.outer_nest), [&](const auto& offset, size_t) {
      gradients.add_rows(offset[0], all_rows, plane_at(offset[1]));
    });
    return;
  }
  call_vector<float> sums(height * width);
  call_vector<double> totals(sums.size());
  for_each_run(plan.outer_nest, all_runs(plan.outer_nest), [&](const auto& offset, size_t) {
    add_plane_precisely(plan, gradients, offset[0], max_rows, plane_at(offset[1]), sums, totals);
  });
}

// Adds each element of the output's gradient to the nearest element of the input's gradient.
void add_to_nearest_elements(const resize_filter& filter, const view& out_delta, const view& in_delta) {
  auto* const sums = static_cast<float*>(in_delta.data);
  const bool is_fp32 = out_delta.data_type == VELTDataTypeFloat32;
  for_each_nearest_pair(filter, out_delta, in_delta, [&](ptrdiff_t out_offset, ptrdiff_t in_offset) {
    sums[in_offset] += is_fp32 ? static_cast<const float*>(out_delta.data)[out_offset]
                               : to_float(static_cast<const half*>(out_delta.data)[out_offset]);
  });
}

// Adds the gradient of each output plane to the nearest plane of the input's gradient.
void add_to_nearest_planes(const resize_filter& filter, const view& out_delta, const view& in_delta,
                           plane_dimensions dimensions) {
  const resize_plan plan = make_resize_plan(filter, out_delta, in_delta, dimensions);
  const range all_rows{0, plan.row_taps.out_size};
  const ptrdiff_t row_stride = strides_of_plane(in_delta, dimensions).row;
  auto* const sums = static_cast<float*>(in_delta.data);
  row_gradients gradients(plan, out_delta);
  for_each_nearest_plane(filter, out_delta, in_delta, dimensions, [&](ptrdiff_t out_offset, ptrdiff_t in_offset) {
    gradients.add_rows(out_offset, all_rows, {.data = sums + in_offset, .row_stride = row_stride});
  });
}

// A packed copy of a tensor, in which dimension `contiguous` has stride 1.
class rearranged_copy {
 public:
  rearranged_copy(const view& tensor, size_t contiguous)
      : tensor_(tensor), memory_(element_count(tensor) * element_bytes(tensor.data_type)), copy_(tensor) {
    copy_.data = memory_.data();
    copy_.stride[contiguous] = 1;
    auto next_stride = static_cast<ptrdiff_t>(tensor.size[contiguous]);
    for (size_t k = 0; k < tensor.rank; ++k) {
      if (k == contiguous) continue;
      copy_.stride[k] = next_stride;
      next_stride *= static_cast<ptrdiff_t>(tensor.size[k]);
    }
    copy_elements(copy_, tensor_);
  }
  const view& get() const { return copy_; }
  void copy_back() const { copy_elements(tensor_, copy_); }

 private:
  static void copy_elements(const view& out, const view& in) {
    run_copy(*plan_copy(out, in), 1, out.data, out.data_type, in.data, in.data_type);
  }
  const view& tensor_;
  call_vector<std::byte> memory_;
  view copy_;
};

// Adds the gradient of the input to `in_delta`, which is fp32. Up to two resized dimensions are processed as the
// columns and rows of planes. `no_dimension` stands for a missing one, and counts as a dimension of size 1. If more
// dimensions are resized, the layer copies the nearest elements, so each gradient is added to the element that was
// copied.
void accumulate_input_gradient(const resize_filter& filter, const view& out_delta, const view& in_delta) {
  const call_vector<size_t> resized_dimensions = find_resized_dimensions(filter);
  const size_t no_dimension = in_delta.rank;
  const size_t column = resized_dimensions.empty() ? 0 : resized_dimensions[0];
  const size_t row = resized_dimensions.size() > 1 ? resized_dimensions[1] : no_dimension;
  plane_dimensions dimensions{.column = column, .row = row};

  const bool copies_nearest_elements = resized_dimensions.size() > 2;
  // For short or strided rows, adding single elements is faster than adding rows.
  constexpr size_t min_row_length = 32;
  const bool has_long_rows = out_delta.size[column] >= min_row_length && out_delta.stride[column] == 1;
  if (copies_nearest_elements && !has_long_rows) return add_to_nearest_elements(filter, out_delta, in_delta);

  // Rows must be contiguous. Copying strided ones is faster than adding to each of their elements several times.
  if (out_delta.stride[column] != 1 || in_delta.stride[column] != 1) {
    const rearranged_copy outputs(out_delta, column), sums(in_delta, column);
    accumulate_input_gradient(filter, outputs.get(), sums.get());
    return sums.copy_back();
  }
  if (copies_nearest_elements) return add_to_nearest_planes(filter, out_delta, in_delta, dimensions);

  const bool has_long_sums = out_delta.size[column] / in_delta.size[column] > max_fp32_terms;
  // Sums of many terms are split, to keep them precise. add_planes only splits them by rows, so the only resized
  // dimension is processed as the rows.
  if (row == no_dimension && has_long_sums) dimensions = {.column = no_dimension, .row = column};
  const resize_plan plan = make_resize_plan(filter, out_delta, in_delta, dimensions);
  row_gradients gradients(plan, out_delta);
  add_planes(plan, gradients, in_delta);
}

}  // namespace

// Computes the gradient of the input for each tensor of a batch. The terms of an element are added in fp32, and the sum
// is rounded at the end. Returns 0 on success. Otherwise logs an error and returns -1.
int resize_filter_apply_backward_batch(const resize_filter& filter, size_t batch_size,
                                       const filter_gradients& gradients) {
  view in_delta, out_delta;
  if (ndarray_to_canonical(*gradients.in_delta, in_delta) != 0) return -1;
  if (ndarray_to_canonical(*gradients.out_delta, out_delta) != 0) return -1;
  constexpr const char *input_name = "input", *output_name = "output";           // for messages
  if (!check_delta(in_delta, filter.input, input_name, input_name)) return -1;
  if (!check_delta(out_delta, filter.output, output_name, output_name)) return -1;
  const int status = check_downsampling(filter, resize_pass::backward);
  if (status != 0) return status;

  in_delta.data_type = filter.input.data_type;             // a caller may leave the types of gradients unset
  out_delta.data_type = filter.input.data_type;
  for (size_t batch_item = 0; batch_item < batch_size; ++batch_item) {
    view in_item = in_delta, out_item = out_delta;
    in_item.data = element_ptr(in_delta, batch_item * gradients.in_delta_stride);
    out_item.data = element_ptr(out_delta, batch_item * gradients.out_delta_stride);
    if (!is_accumulated_gradient(gradients.in_delta)) canonical_zero_fill(in_item, in_item.data);
    accumulate_in_fp32(in_item, [&](const view& sums) { accumulate_input_gradient(filter, out_item, sums); });
  }
  return 0;
}

}  // namespace velt
