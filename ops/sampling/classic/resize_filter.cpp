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
  int grown_dimensions = 0, shrunk_dimensions = 0;
  for (size_t k = 0; k < filter.input.rank; ++k) {
    const size_t in = filter.input.size[k], out = filter.output.size[k];
    if (in == 0 || out == 0 || in >= size_t{1} << 31 || out >= size_t{1} << 31)
      return log_error("VELT Resize: a dimension is empty or too large\n");
    grown_dimensions += out > in, shrunk_dimensions += out < in;
  }
  if (grown_dimensions && shrunk_dimensions)
    return log_error(
        "VELT Resize: resize must be in same direction for all direction (request %d downsample and %d upsample)\n",
        shrunk_dimensions, grown_dimensions);
  filter.direction = grown_dimensions - shrunk_dimensions;
  if (layer.method != 0 && layer.method != 1)
    return log_error("VELT Resize: Unsupported interpolation method %d\n", int(layer.method));
  if (layer.method == 1 && grown_dimensions + shrunk_dimensions > 2)
    return log_error(
        "VELT Resize: Linear interpolation requires resize in at most two dimensions, but %d dimensions are resized\n",
        grown_dimensions + shrunk_dimensions);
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

// How to resize images along one or two dimensions: how to interpolate along these dimensions, and a loop nest over all
// other dimensions.
struct resize_plan {
  axis_taps column_taps, row_taps;
  size_t column_dimension, row_dimension;  // if only one dimension is resized, the other index may be the rank, which
                                           // stands for no dimension
  loop_nest<2> outer_nest;               // strides of the output, and of the input
};

axis_taps make_filter_taps(const resize_filter& filter, size_t dimension) {
  if (dimension == filter.input.rank) return make_ratio_taps(1, 1, 1, false, filter.method == 0);
  const auto in_size = static_cast<int64_t>(filter.input.size[dimension]),
             out_size = static_cast<int64_t>(filter.output.size[dimension]);
  const bool is_aligned = filter.align_corners && filter.method == 1;
  const double ratio = !is_aligned   ? static_cast<double>(in_size) / static_cast<double>(out_size)
                       : out_size == 1 ? 0
                                       : static_cast<double>(in_size - 1) / static_cast<double>(out_size - 1);
  return make_ratio_taps(in_size, out_size, ratio, !is_aligned && filter.method != 0, filter.method == 0);
}

// Plans resizing along two dimensions. `out` and `in` must have the sizes of the layer's tensors, but may have other
// strides.
resize_plan make_resize_plan(const resize_filter& filter, const view& out, const view& in, size_t column_dimension,
                             size_t row_dimension) {
  resize_plan plan{make_filter_taps(filter, column_dimension),
                   make_filter_taps(filter, row_dimension),
                   column_dimension,
                   row_dimension,
                   {}};
  for (size_t k = 0; k < out.rank; ++k)
    if (k != column_dimension && k != row_dimension)
      plan.outer_nest.add_dimension(out.size[k], {out.stride[k], in.stride[k]});
  return plan;
}

// Returns the dimensions whose sizes change, in ascending order.
std::vector<size_t> find_resized_dimensions(const resize_filter& filter) {
  std::vector<size_t> dimensions;
  for (size_t k = 0; k < filter.input.rank; ++k)
    if (filter.input.size[k] != filter.output.size[k]) dimensions.push_back(k);
  return dimensions;
}

ptrdiff_t stride_or_zero(const view& tensor, size_t dimension) {
  return dimension < tensor.rank ? tensor.stride[dimension] : 0;
}

int check_downsampling(const resize_filter& filter, bool is_backward) {
  if (filter.direction >= 0) return 0;
  if (filter.direction == -1 && filter.input.rank > 2)
    return report_failure_with_errno("Downsampling not supported for dimension > 2.");
  if (filter.direction == -1 || filter.input.rank == 2) return 0;
  // Both error messages are part of the interface, because callers may compare them.
  return report_failure_with_errno((filter.method == 0) != is_backward
                                       ? "VELT Resize: downsampling has no support for 3 or more dimensions.\n"
                                       : "VELT Resize: downsampling has no support for 3 or higher dimension.\n");
}

// Returns a view of the first element of each plane: the row and column dimensions have size 1.
view collapse_plane(view tensor, size_t column_dimension, size_t row_dimension) {
  tensor.size[column_dimension] = tensor.size[row_dimension] = 1;
  return tensor;
}

// Calls process_pair(out_offset, in_offset) for each output element and the input element nearest to it. Any number of
// dimensions may be resized.
template <class F>
void for_each_nearest_pair(const resize_filter& filter, const view& out, const view& in, F&& process_pair) {
  std::vector<axis_taps> taps;
  for (size_t k = 0; k < out.rank; ++k) taps.push_back(make_filter_taps(filter, k));
  size_t out_index[max_rank] = {};
  for (size_t remaining_rows = element_count(out) / out.size[0]; remaining_rows > 0; --remaining_rows) {
    ptrdiff_t out_offset = 0, in_offset = 0;
    for (size_t k = 1; k < out.rank; ++k) {
      out_offset += static_cast<ptrdiff_t>(out_index[k]) * out.stride[k];
      in_offset += taps[k].input_positions[out_index[k]] * in.stride[k];
    }
    for (size_t i = 0; i < out.size[0]; ++i, out_offset += out.stride[0])
      process_pair(out_offset, in_offset + taps[0].input_positions[i] * in.stride[0]);
    for (size_t k = 1; k < out.rank && ++out_index[k] == out.size[k]; ++k) out_index[k] = 0;
  }
}

}  // namespace

const filter_functions resize_family = {
    .apply = [](const filter_record& record,
                const filter_call& call) { return resize_filter_apply_batch(to_resize_filter(record), call); },
    .backward = backpropagate_resize,
    .destroy = free_filter<resize_filter>,
    .log_call = dump_resize,
};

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

int resize_filter_apply_batch(const resize_filter& filter, const filter_call& call) {
  if (!call.in) return report_failure_with_errno("VELT Resize: input is NULL\n");
  if (const int status = check_downsampling(filter, false)) return status;
  const size_t element_size = element_bytes(filter.input.data_type);
  std::vector<size_t> resized_dimensions = find_resized_dimensions(filter);
  // Nearest-neighbour resizing copies elements, so it may process the dimensions in any order. The dimension with the
  // smallest stride comes first and is processed as the columns, because this is the fastest order.
  if (filter.method == 0) std::ranges::sort(resized_dimensions, {}, [&](size_t k) { return filter.output.stride[k]; });
  const auto item_ptr = [&](auto* data, size_t stride, size_t batch_item) {
    return data + batch_item * stride * element_size;
  };
  const auto *in = static_cast<const std::byte*>(call.in);
  auto* out = static_cast<std::byte*>(call.out);
  // If fewer than two dimensions are resized, another dimension is processed as rows or columns, without a change of
  // its size.
  size_t column_dimension = resized_dimensions.empty() ? 0 : resized_dimensions[0],
         row_dimension = resized_dimensions.size() > 1 ? resized_dimensions[1] : filter.input.rank;
  if (resized_dimensions.size() < 2)
    for (size_t k = filter.input.rank; k-- > 0;)
      if (k != column_dimension) row_dimension = k;
  const resize_plan plan = make_resize_plan(filter, filter.output, filter.input, column_dimension, row_dimension);
  const image_resize resize(plan.row_taps, plan.column_taps, filter.input.data_type);
  std::vector<float> scratch(resize.scratch_size());
  for (size_t batch_item = 0; batch_item < call.batch_size; ++batch_item) {
    const auto resize_plane = [&](ptrdiff_t out_offset, ptrdiff_t in_offset) {
      resize.run(item_ptr(in, call.in_stride, batch_item) + in_offset * ptrdiff_t(element_size),
                 {stride_or_zero(filter.input, row_dimension), stride_or_zero(filter.input, column_dimension)},
                 item_ptr(out, call.out_stride, batch_item) + out_offset * ptrdiff_t(element_size),
                 {stride_or_zero(filter.output, row_dimension), stride_or_zero(filter.output, column_dimension)},
                 scratch.data());
    };
    if (resized_dimensions.size() > 2)
      for_each_nearest_pair(filter, collapse_plane(filter.output, column_dimension, row_dimension), filter.input,
                            resize_plane);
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
  if (delta.data_type != 0 && delta.data_type != tensor.data_type)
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

// Adds the gradient of an output row to rows of the input's gradient. The taps of an input element are the outputs that
// were interpolated from it, with their weights. Memory contains the first tap of each element, then the second tap of
// each element, and so on. So the kernel adds them in the order of the outputs.
class row_gradient_taps {
 public:
  row_gradient_taps(const axis_taps& taps, VELTDataType type)
      : type_(type), column_count_(static_cast<size_t>(taps.in_size)), block_count_((column_count_ - 1) / 16 + 1),
        output_count_(taps.out_size), converted_deltas_(padded_row_size(taps.out_size)) {
    std::vector<size_t> tap_counts(column_count_);
    const auto add_tap = [&](int64_t in_index, size_t out_index, float weight) {
      const auto i = static_cast<size_t>(in_index);
      const size_t block_index = tap_counts[i]++ * block_count_ + i / 16;
      if (block_index >= taps_.size()) taps_.resize(taps_.size() + block_count_, empty_block());
      taps_[block_index].positions[i % 16] = static_cast<int32_t>(out_index),
      taps_[block_index].weights[i % 16] = weight;
    };
    for (size_t i = 0; i < taps.out_size; ++i) {
      const float right_weight = round_to_type(type, taps.weights[i]);
      add_tap(taps.input_positions[i], i, round_to_type(type, 1 - right_weight));
      if (right_weight != 0) add_tap(std::min<int64_t>(taps.input_positions[i] + 1, taps.in_size - 1), i, right_weight);
    }
    // Missing taps get the position of the next tap, so that positions are ascending, as kernels need them.
    auto next_position = static_cast<int32_t>(taps.out_size - 1);
    for (size_t i = 16 * taps_.size(); i-- > 0;) {
      int32_t& position = taps_[i / 16].positions[i % 16];
      if (taps_[i / 16].weights[i % 16] < 0) position = next_position;
      next_position = i % (16 * block_count_) == 0 ? static_cast<int32_t>(taps.out_size - 1) : position;
    }
  }

  struct weighted_row { float* data; ptrdiff_t stride; float weight; };

  // Adds the gradient `out_delta` of an output row to two rows, which may be the same one. `readable_floats_after` is
  // the number of elements that can be read after the end of `out_delta`.
  void add_output_row_gradient(const std::byte* out_delta, ptrdiff_t out_stride, size_t readable_floats_after,
                               weighted_row upper, weighted_row lower) {
    const float* fp32_deltas = converted_deltas_.data();
    if (type_ == VELTDataTypeFloat32 && out_stride == 1 && readable_floats_after >= row_end_padding)
      fp32_deltas = reinterpret_cast<const float*>(out_delta);
    if (fp32_deltas == converted_deltas_.data())
      out_stride == 1 ? to_fp32_.convert(output_count_, out_delta, converted_deltas_.data())
                      : to_fp32_.convert_transposed(1, output_count_, out_delta, static_cast<size_t>(out_stride),
                                                    converted_deltas_.data(), output_count_);
    const bool is_same_row = upper.data == lower.data;
    float* const packed_upper = pack_row(upper, packed_rows_[0]);
    float* const packed_lower = is_same_row || lower.weight == 0 ? packed_upper : pack_row(lower, packed_rows_[1]);
    select_kernels_for_cpu(sampling_table)
        .add_row_gradient({fp32_deltas, taps_.data(), taps_.size() / block_count_, packed_upper, packed_lower,
                           column_count_, upper.weight, lower.weight});
    unpack_row(packed_upper, upper);
    if (packed_lower != packed_upper) unpack_row(packed_lower, lower);
  }

 private:
  static tap_block empty_block() {
    tap_block block{};
    std::fill_n(block.weights, 16, -1.0f);
    return block;
  }

  // Returns the elements of a row as a contiguous array: the row itself if possible, and else a copy.
  float* pack_row(weighted_row row, std::vector<float>& packed_copy) const {
    if (row.stride == 1) return row.data;
    packed_copy.resize(column_count_);
    for (size_t i = 0; i < column_count_; ++i) packed_copy[i] = row.data[static_cast<ptrdiff_t>(i) * row.stride];
    return packed_copy.data();
  }
  void unpack_row(const float* values, weighted_row row) const {
    if (values != row.data)
      for (size_t i = 0; i < column_count_; ++i) row.data[static_cast<ptrdiff_t>(i) * row.stride] = values[i];
  }

  VELTDataType type_;
  element_conversion to_fp32_{type_, VELTDataTypeFloat32};
  size_t column_count_, block_count_, output_count_;
  std::vector<float> converted_deltas_;
  std::vector<float> packed_rows_[2];
  std::vector<tap_block> taps_;          // `block_count_` blocks with the first tap of each element, then as many with
                                         // the second tap, and so on
};

// Computes the gradient of all planes by calling add_row_gradients(out_offset, rows, sums, strides), which has to add
// the gradients of some output rows to `sums`. If an element would get more than `max_fp32_terms` terms, the rows are
// split into ranges, whose sums are added in double precision.
template <class F>
void accumulate_plane_gradients(const resize_plan& plan, float* delta, plane_strides strides, F&& add_row_gradients) {
  const auto height = static_cast<size_t>(plan.row_taps.in_size), width = static_cast<size_t>(plan.column_taps.in_size);
  const size_t outputs_per_column = (plan.column_taps.out_size - 1) / width + 1,
               max_rows = std::max<size_t>(max_fp32_terms / outputs_per_column, 1);
  if (plan.row_taps.out_size / height <= max_rows)
    return for_each_run(plan.outer_nest, all_runs(plan.outer_nest), [&](const auto& offset, size_t) {
      add_row_gradients(offset[0], range{0, plan.row_taps.out_size}, delta + offset[1], strides);
    });
  std::vector<float> sums(height * width);
  std::vector<double> totals(sums.size());
  for_each_run(plan.outer_nest, all_runs(plan.outer_nest), [&](const auto& offset, size_t) {
    std::ranges::fill(sums, 0.0f);
    precise_sums(sums.data(), sums.size(), totals.data())
        .sum_in_parts({0, plan.row_taps.out_size}, max_rows, [&](range rows) {
          add_row_gradients(offset[0], rows, sums.data(), plane_strides{plan.column_taps.in_size, 1});
        });
    for (size_t i = 0; i < sums.size(); ++i) {
      const auto y = static_cast<ptrdiff_t>(i / width), x = static_cast<ptrdiff_t>(i % width);
      delta[offset[1] + y * strides.row + x * strides.column] += sums[i];
    }
  });
}

void accumulate_input_gradient(const resize_filter& filter, const view& out, const view& in) {
  auto* const delta = static_cast<float*>(in.data);
  const VELTDataType type = out.data_type;
  const std::vector<size_t> resized_dimensions = find_resized_dimensions(filter);
  size_t column_dimension = resized_dimensions.empty() ? 0 : resized_dimensions[0],
         row_dimension = resized_dimensions.size() > 1 ? resized_dimensions[1] : in.rank;
  // With three or more resized dimensions and short or strided rows, adding single elements is faster than adding rows.
  if (resized_dimensions.size() > 2 && (out.size[column_dimension] < 32 || out.stride[column_dimension] != 1))
    return for_each_nearest_pair(filter, out, in, [&](ptrdiff_t out_offset, ptrdiff_t in_offset) {
      delta[in_offset] += type == VELTDataTypeFloat32 ? static_cast<const float*>(out.data)[out_offset]
                                                      : to_float(static_cast<const half*>(out.data)[out_offset]);
    });
  // accumulate_plane_gradients only splits long sums by rows, so the only resized dimension is processed as the rows.
  if (row_dimension == in.rank && out.size[column_dimension] / in.size[column_dimension] > max_fp32_terms)
    std::swap(column_dimension, row_dimension);
  const resize_plan plan = make_resize_plan(filter, out, in, column_dimension, row_dimension);
  row_gradient_taps gradient_taps(plan.column_taps, type);
  const plane_strides delta_strides{stride_or_zero(in, row_dimension), stride_or_zero(in, column_dimension)};
  const auto add_row_gradients = [&](ptrdiff_t out_offset, range rows, float* sums, plane_strides strides) {
    for (size_t out_row = rows.begin; out_row < rows.end; ++out_row) {
      const float lower_weight = round_to_type(type, plan.row_taps.weights[out_row]),
                  upper_weight = round_to_type(type, 1 - lower_weight);
      const int64_t upper_row = plan.row_taps.input_positions[out_row],
                    lower_row = std::min(upper_row + 1, plan.row_taps.in_size - 1);
      const auto make_sum_row = [&](int64_t y, float weight) {
        return row_gradient_taps::weighted_row{sums + y * strides.row, strides.column, weight};
      };
      const bool is_packed = stride_or_zero(out, row_dimension) == static_cast<ptrdiff_t>(plan.column_taps.out_size);
      gradient_taps.add_output_row_gradient(
          element_ptr(out, out_offset + static_cast<ptrdiff_t>(out_row) * stride_or_zero(out, row_dimension)),
          stride_or_zero(out, column_dimension),
          is_packed ? (plan.row_taps.out_size - 1 - out_row) * plan.column_taps.out_size : 0,
          make_sum_row(upper_row, upper_weight), make_sum_row(lower_row, lower_weight));
    }
  };
  if (resized_dimensions.size() < 3) return accumulate_plane_gradients(plan, delta, delta_strides, add_row_gradients);
  for_each_nearest_pair(filter, collapse_plane(out, column_dimension, row_dimension), in,
                        [&](ptrdiff_t out_offset, ptrdiff_t in_offset) {
                          add_row_gradients(out_offset, {0, plan.row_taps.out_size}, delta + in_offset, delta_strides);
                        });
}

}  // namespace

int resize_filter_apply_backward_batch(const resize_filter& filter, size_t batch_size,
                                       const filter_gradients& gradients) {
  view in, out;
  if (ndarray_to_canonical(*gradients.in_delta, in) != 0 || ndarray_to_canonical(*gradients.out_delta, out) != 0)
    return -1;
  if (!check_delta(in, filter.input, "input", "input") || !check_delta(out, filter.output, "output", "output"))
    return -1;
  if (const int status = check_downsampling(filter, true)) return status;
  in.data_type = out.data_type = filter.input.data_type;
  for (size_t batch_item = 0; batch_item < batch_size; ++batch_item) {
    view delta = in, out_item = out;
    delta.data = element_ptr(in, batch_item * gradients.in_delta_stride),
    out_item.data = element_ptr(out, batch_item * gradients.out_delta_stride);
    if (!is_accumulated_gradient(gradients.in_delta)) canonical_zero_fill(delta, delta.data);
    accumulate_in_fp32(delta, [&](const view& sums) { accumulate_input_gradient(filter, out_item, sums); });
  }
  return 0;
}

}  // namespace velt
