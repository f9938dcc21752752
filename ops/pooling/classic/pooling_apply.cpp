// Executes the forward pass of pooling layers. Results are computed in fp32. The epilogue then scales averages, adds
// the bias, applies the activation, and rounds once.
#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/index_types.h"
#include "foundation/thread_scratch.h"
#include "foundation/view.h"
#include "foundation/work_split.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/pooling/pooling.h"
#include "ops/pooling/classic/plane_workers.h"
#include "ops/pooling/classic/pooling_filter.h"

#include <optional>

namespace velt {
namespace {

template <class F> void dispatch_by_float_type(VELTDataType type, F&& f) {
  if (type == VELTDataTypeFloat32) f(std::type_identity<float>{});
  else if (type == VELTDataTypeFloat16) f(std::type_identity<half>{});
  else f(std::type_identity<bf16>{});
}

// The fp32 rows in which an output plane is computed: the output itself if it has contiguous fp32 rows, or else a
// scratch buffer.
struct fp32_plane {
  float* data;
  ptrdiff_t row_stride;
  float* operator[](int64_t row) const { return data + row * row_stride; }
};

// Computes the outputs of a layer for one call. There are three ways: `pooling_plan` reduces windows, unpooling copies
// elements to the positions that their indices specify, and maxima with indices have their own loop.
class forward_pass {
 public:
  forward_pass(const pooling_filter& filter, const filter_call& call, const pool_indices& indices)
      : transposed_(transpose_single_column(filter)), filter_(transposed_ ? *transposed_ : filter),
        function_(*filter.function), call_(call),
        indices_(function_.index_use == pool_index_use::none ? pool_indices{} : indices),
        in_desc_(filter_.layer.i_desc), out_desc_(filter_.layer.o_desc) {
    if (!is_unpooling() && !indices_.data)
      plan_.emplace(make_pooling(), in_desc_.data_type, VELTDataTypeFloat32, make_pool_strides(in_desc_),
                    make_result_strides(), filter_.first_algorithm());
  }

  // Returns 0 if the indices of maxima are valid or not needed. Logs an error and returns -1 if the layer needs them,
  // but they are missing or have an unsupported type.
  int check_indices() const {
    if (is_unpooling() && !indices_.data) return report_failure("VELT Pooling UnMax: indices array is NULL");
    if (!indices_.data) return 0;
    if (!indices_.has_known_type()) return report_failure("VELT Pooling: case not implemented");
    if (is_unpooling()) return 0;
    const size_t last_row_offset = (in_desc_.size[1] - 1) * in_desc_.stride[1];
    const size_t last_column_offset = (in_desc_.size[0] - 1) * in_desc_.stride[0];
    const size_t index_limit = last_row_offset + last_column_offset + 1;
    if (can_hold_indices(indices_.type, index_limit)) return 0;
    return report_failure("VELT Pooling: %s", index_type_too_small);
  }

  // Logs that a slow algorithm is used, if verbose logging is enabled.
  void report_slow_path() const {
    const bool is_slow = !plan_ || plan_->is_slow();
    if (!is_slow || !get_global_config().verbose) return;
    const pooling_layer_parameters& layer = filter_.layer;
    log_verbose_message(text<160>("Pooling layer filter running slow path: stride=%zu,%zu kernel=%zu,%zu",
                                  size_t(layer.stride_x), size_t(layer.stride_y), size_t(layer.kernel_width),
                                  size_t(layer.kernel_height)).c_str());
  }

  // Returns the size of a whole plane, even if threads compute only some of its rows: rows keep their index in the
  // scratch buffer.
  size_t scratch_bytes_per_worker() const {
    return writes_output_directly() ? 0 : out_desc_.size[0] * out_desc_.size[1] * sizeof(float);
  }
  // Returns the minimum scratch size per thread in bytes, for layers with preallocated memory. Callers have queried
  // this size before they allocated the memory, so it must not change. Returns nullopt on overflow.
  std::optional<size_t> min_arena_bytes() const {
    const uint64_t width = transposed_ ? filter_.padded_height : filter_.padded_width;
    const auto row_floats = checked_mul<size_t>(filter_.layer.kernel_height + 4, width + 32);
    const auto plane_floats = checked_mul<size_t>(out_desc_.stride[1], out_desc_.size[1]);
    if (!row_floats || !plane_floats) return std::nullopt;
    const bool needs_whole_plane =
        is_softmax(filter_.layer.activation.function) && in_desc_.data_type != VELTDataTypeFloat32;
    const size_t min_floats = needs_whole_plane ? std::max(*row_floats, *plane_floats) : *row_floats;
    return checked_mul(min_floats, sizeof(float));
  }

  // Returns into how many ranges of rows a plane can be split for threads.
  size_t splittable_row_count() const { return is_unpooling() ? 1 : out_desc_.size[1]; }

  // Computes some rows of some planes. Planes are numbered through all images of the batch. Rows are ignored if planes
  // can't be split.
  void pool_planes(range planes, range rows, float* scratch) const {
    if (is_unpooling()) rows = {0, out_desc_.size[1]};
    const size_t channels = out_desc_.size[2];
    const bool can_merge_channels = plan_ && writes_output_directly();
    for (size_t plane = planes.begin; plane < planes.end;) {
      const size_t first_channel = plane % channels;
      const size_t channel_count = can_merge_channels ? std::min(planes.end - plane, channels - first_channel) : 1;
      pool_channels({.batch_item = plane / channels, .first_channel = first_channel, .channel_count = channel_count},
                    rows, scratch);
      plane += channel_count;
    }
  }

 private:
  // Some channels of a batch item. There is only one if results aren't written directly to the output.
  struct channel_group { size_t batch_item, first_channel, channel_count; };

  bool is_unpooling() const { return function_.index_use == pool_index_use::reads; }
  bool writes_output_directly() const { return out_desc_.data_type == VELTDataTypeFloat32 && out_desc_.stride[0] == 1; }
  // Returns the strides of the fp32 results, before they are converted to the type of the output.
  pool_strides make_result_strides() const {
    return writes_output_directly() ? make_pool_strides(out_desc_) : pool_strides{.row = ptrdiff_t(out_desc_.size[0])};
  }

  // Computes some rows of some channels, in one of three ways: `plan_` reduces windows, unpooling copies elements to
  // the positions that their indices specify, and maxima with indices have their own loop. If results can't be written
  // directly to the output, first stores them in `scratch` as fp32, and then converts them. In this case, there is only
  // one channel. The epilogue converts sums to averages, and applies the bias and the activation.
  void pool_channels(const channel_group& channels, range rows, float* scratch) const {
    const std::byte* const in =
        element_ptr(call_.in, in_desc_.data_type,
                    channels.batch_item * call_.in_stride + channels.first_channel * in_desc_.stride[2]);
    std::byte* const out =
        element_ptr(call_.out, out_desc_.data_type,
                    channels.batch_item * call_.out_stride + channels.first_channel * out_desc_.stride[2]);
    fp32_plane results{.data = writes_output_directly() ? reinterpret_cast<float*>(out) : scratch,
                       .row_stride = make_result_strides().row};
    if (plan_) plan_->run(in, results.data, channels.channel_count, rows);
    else if (is_unpooling()) unpool(in, channels, results);
    else store_maxima_and_indices(in, channels, results, rows);

    const bool needs_conversion = !writes_output_directly();
    if (!has_epilogue() && !needs_conversion) return;
    const size_t rows_per_call = can_merge_rows(results) ? rows.size() : 1;
    for (size_t i = 0; i < channels.channel_count; ++i, results.data += out_desc_.stride[2])
      for (size_t row = rows.begin; row < rows.end; row += rows_per_call) {
        const range merged_rows{row, row + rows_per_call};
        apply_epilogue(results, merged_rows, channels.first_channel + i);
        if (needs_conversion) convert_rows(results, merged_rows, out);
      }
  }

  // Whether the epilogue can process several rows as one long row: they must be contiguous, and a softmax is applied to
  // each row.
  bool can_merge_rows(const fp32_plane& results) const {
    const size_t width = out_desc_.size[0];
    const bool is_output_packed = out_desc_.stride[0] == 1 && out_desc_.stride[1] == width;
    return is_output_packed && results.row_stride == ptrdiff_t(width) &&
           !is_softmax(filter_.layer.activation.function);
  }

  // Returns the parameters for `pooling_plan`. Averages that include the padding are computed as sums, which
  // `apply_epilogue` divides. NaNs are never the maximum, as in store_maxima_and_indices and in gradients.
  pooling make_pooling() const {
    return {.reduction = *function_.reduction,
            .divisor = function_.includes_padding() ? pool_divisor::none : function_.divisor,
            .order = function_.order, .y_axis = filter_.y_axis, .x_axis = filter_.x_axis, .ignores_nans = true};
  }

  // Stores the maxima, and for each window the index of the first element that is equal to the maximum. The index is
  // the offset of this element in the input plane, in elements. So find_argmax gets the strides of the input twice: to
  // read elements, and to compute their offsets.
  void store_maxima_and_indices(const std::byte* in, const channel_group& channel, const fp32_plane& results,
                                range rows) const {
    const size_t index_offset = channel.batch_item * indices_.stride + channel.first_channel * out_desc_.stride[2];
    const size_t width = out_desc_.size[0], rows_per_step = count_rows_per_argmax_call(filter_);
    auto* const max_offsets = static_cast<int64_t*>(thread_scratch(rows_per_step * width * sizeof(int64_t)));
    const pool_strides in_strides = make_pool_strides(in_desc_);
    for (size_t first_row = rows.begin; first_row < rows.end; first_row += rows_per_step) {
      const size_t end_row = std::min(rows.end, first_row + rows_per_step);
      find_argmax(in_desc_.data_type,
                  {.in = in, .in_row_stride = in_strides.row, .in_column_stride = in_strides.column,
                   .y_axis = filter_.y_axis, .x_axis = filter_.x_axis, .first_output_row = int64_t(first_row),
                   .row_count = int64_t(end_row - first_row), .maxima = results[int64_t(first_row)],
                   .maxima_row_stride = results.row_stride, .max_offsets = max_offsets, .row_stride = in_strides.row,
                   .column_stride = in_strides.column});
      for (size_t y = first_row; y < end_row; ++y) {
        const int64_t* const offset_row = max_offsets + (y - first_row) * width;
        const size_t index_row = index_offset + y * out_desc_.stride[1];
        if (indices_.type == VELTDataTypeUInt32)
          store_index_row(static_cast<uint32_t*>(indices_.data) + index_row, offset_row, int64_t(y));
        else store_index_row(static_cast<uint64_t*>(indices_.data) + index_row, offset_row, int64_t(y));
      }
    }
  }
  // Stores the offsets of maxima as indices. If a window has no element larger than -infinity, its index is that of its
  // first element.
  template <class Index> void store_index_row(Index* index_row, const int64_t* max_offsets, int64_t y) const {
    for (size_t x = 0; x < out_desc_.size[0]; ++x) {
      const bool has_maximum = max_offsets[x] >= 0;
      index_row[x * out_desc_.stride[0]] = Index(has_maximum ? max_offsets[x] : first_tap_offset(y, int64_t(x)));
    }
  }
  // Returns the offset of a window's first element in the input plane. Returns -1, which is outside of all planes, if
  // the window has no elements.
  ptrdiff_t first_tap_offset(int64_t y, int64_t x) const {
    const window_axis::taps row_taps = taps_in_input(filter_.y_axis, y);
    const window_axis::taps column_taps = taps_in_input(filter_.x_axis, x);
    if (row_taps.tap_count == 0 || column_taps.tap_count == 0) return -1;
    return row_taps.first_input_position * ptrdiff_t(in_desc_.stride[1]) +
           column_taps.first_input_position * ptrdiff_t(in_desc_.stride[0]);
  }

  // Copies each element to the output position that its index specifies, and sets all other outputs to 0. Ignores
  // indices outside of the output. If several elements have the same index, the last one of them is stored.
  void unpool(const std::byte* in, const channel_group& channel, const fp32_plane& results) const {
    for (int64_t y = 0; y < filter_.y_axis.out_size; ++y) std::fill_n(results[y], out_desc_.size[0], 0.0f);
    const indexed_plane out_plane(out_desc_, size_t(results.row_stride));
    dispatch_by_float_type(in_desc_.data_type, [&]<class T>(std::type_identity<T>) {
      const T* const elements = reinterpret_cast<const T*>(in);
      indices_.for_each_indexed_element(
          channel.batch_item, channel.first_channel, in_desc_, out_plane, [&](size_t y, size_t x, size_t out_offset) {
            results.data[out_offset] = to_float(elements[y * in_desc_.stride[1] + x * in_desc_.stride[0]]);
          });
    });
  }

  // Whether `apply_epilogue` changes the results.
  bool has_epilogue() const {
    return function_.includes_padding() || filter_.bias ||
           filter_.layer.activation.function != VELTActivationFunctionIdentity;
  }
  // Completes some rows of fp32 results: converts sums to averages, adds the bias and applies the activation.
  // `pooling_plan` has already divided averages that exclude the padding. With a softmax, there is a single row.
  void apply_epilogue(const fp32_plane& results, range rows, size_t channel) const {
    if (function_.includes_padding())
      for (size_t y = rows.begin; y < rows.end; ++y)
        filter_.convert_sums_to_averages(results[int64_t(y)], int64_t(y));
    float* const row = results[int64_t(rows.begin)];
    const size_t value_count = rows.size() * out_desc_.size[0];
    const VELTActivation& activation = filter_.layer.activation;
    if (is_softmax(activation.function)) {
      constexpr size_t row_count = 1;
      constexpr float no_bias = 0;
      apply_activation_to_rows(VELTDataTypeFloat32, row, activation, value_count, row_count, value_count, no_bias);
    } else if (filter_.bias || activation.function != VELTActivationFunctionIdentity) {
      apply_bias_and_activation(row, activation, value_count, find_bias(channel));
    }
  }
  // Returns the bias of a channel, or 0 if the layer has none. Maxima and unpooling copy elements of the input, so the
  // bias is rounded to the output's type before it is added.
  float find_bias(size_t channel) const {
    float bias = filter_.bias ? filter_.bias[channel] : 0;
    if (function_.index_use != pool_index_use::none)
      dispatch_by_float_type(out_desc_.data_type,
                             [&]<class T>(std::type_identity<T>) { bias = to_float(from_float<T>(bias)); });
    return bias;
  }

  // Converts rows of results to the output's type, and stores them in the plane `out`.
  void convert_rows(const fp32_plane& results, range rows, std::byte* out) const {
    const float* const row = results[int64_t(rows.begin)];
    const size_t value_count = rows.size() * out_desc_.size[0];
    dispatch_by_float_type(out_desc_.data_type, [&]<class T>(std::type_identity<T>) {
      T* const out_row = reinterpret_cast<T*>(out) + rows.begin * out_desc_.stride[1];
      const size_t column_stride = out_desc_.stride[0];
      if (column_stride == 1) convert_elements(value_count, VELTDataTypeFloat32, row, out_desc_.data_type, out_row);
      else for (size_t x = 0; x < value_count; ++x) out_row[x * column_stride] = from_float<T>(row[x]);
    });
  }

  const std::optional<pooling_filter> transposed_;
  const pooling_filter& filter_;
  const pooling_function& function_;
  const filter_call& call_;
  pool_indices indices_;
  const VELTNDArrayDescriptor &in_desc_, &out_desc_;
  std::optional<pooling_plan> plan_;
};

}  // namespace

// Computes the output of a pooling layer for a batch. `forward_pass` pools some planes, and `plane_workers` distributes
// the planes to threads, each with its own scratch memory. Returns 0 on success, also if the caller only asks how much
// preallocated memory the call needs. Otherwise logs an error and returns -1.
int pooling_filter_apply_batch(const pooling_filter& filter, const filter_call& call, const pool_indices& indices) {
  if (!call.in) return report_failure("VELT Pooling Filter: input is NULL");
  if (!call.out) return report_failure("VELT Pooling Filter: output is NULL");
  if (call.batch_size == 0)
    return report_failure_if_verbose<0>("VELT Pooling Filter Warning: Batch size is 0, nothing to do");
  if (!check_batch_strides(filter, call)) return -1;
  const forward_pass pass(filter, call, indices);
  if (const int status = pass.check_indices()) return status;
  pass.report_slow_path();
  const plane_workers workers(filter.parameters, pass.scratch_bytes_per_worker(), pass.min_arena_bytes());
  if (workers.measures_size_only()) return 0;
  if (workers.has_allocation_failed())                   // arenas log the reason themselves
    return workers.has_arena() ? -1 : report_failure("VELT Pooling Apply: allocation of work buffer failed");
  const auto &in = filter.layer.i_desc.size, &out = filter.layer.o_desc.size;
  workers.process_in_parallel(
      {.plane_count = call.batch_size * filter.channels(),
       .elements_per_plane = std::max(in[0] * in[1], out[0] * out[1]),
       .splittable_row_count = pass.splittable_row_count()},
      [&](range planes, range rows, float* scratch) { pass.pool_planes(planes, rows, scratch); });
  return 0;
}

}  // namespace velt
