// Executes the forward pass of pooling layers. Results are computed in fp32. The epilogue then scales averages, adds
// the bias, applies the activation, and rounds once.
#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/index_types.h"
#include "foundation/thread_scratch.h"
#include "foundation/view.h"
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

class forward_pass {
 public:
  forward_pass(const pooling_filter& filter, const filter_call& call, const pool_indices& indices)
      : transposed_(transpose_single_column(filter)), filter_(transposed_ ? *transposed_ : filter),
        function_(*filter.function), call_(call),
        indices_(function_.index_use == pool_index_use::none ? pool_indices{} : indices),
        in_desc_(filter_.layer.i_desc), out_desc_(filter_.layer.o_desc) {
    if (!is_unpooling() && !indices_.data)
      plan_.emplace(make_pooling(), in_desc_.data_type, VELTDataTypeFloat32, make_pool_strides(in_desc_),
                    make_row_strides(), filter_.first_algorithm());
  }

  // Returns 0 if the indices of maxima are valid or not needed. Logs an error and returns -1 if the layer needs them,
  // but they are missing or have an unsupported type.
  int check_indices() const {
    if (is_unpooling() && !indices_.data) return report_failure("VELT Pooling UnMax: indices array is NULL");
    if (!indices_.data) return 0;
    if (!indices_.has_known_type()) return report_failure("VELT Pooling: case not implemented");
    const size_t index_limit =
        (in_desc_.size[1] - 1) * in_desc_.stride[1] + (in_desc_.size[0] - 1) * in_desc_.stride[0] + 1;
    return is_unpooling() || can_hold_indices(indices_.type, index_limit)
               ? 0
               : report_failure("VELT Pooling: %s", index_type_too_small);
  }

  // Logs that a slow algorithm is used, if verbose logging is enabled.
  void report_slow_path() const {
    const pooling_layer_parameters& layer = filter_.layer;
    if (get_global_config().verbose && (!plan_ || plan_->is_slow()))
      log_verbose_message(text<160>("Pooling layer filter running slow path: stride=%zu,%zu kernel=%zu,%zu",
                                    size_t(layer.stride_x), size_t(layer.stride_y), size_t(layer.kernel_width),
                                    size_t(layer.kernel_height)).c_str());
  }

  size_t bytes_per_worker() const {
    return writes_output_directly() ? 0 : out_desc_.size[0] * out_desc_.size[1] * sizeof(float);
  }
  // Returns the minimum scratch size per thread in bytes, for layers with preallocated memory. Callers have queried
  // this size before they allocated the memory, so it must not change. Returns nullopt on overflow.
  std::optional<size_t> min_arena_bytes() const {
    const uint64_t width = transposed_ ? filter_.padded_height : filter_.padded_width;
    const auto row_floats = checked_mul<size_t>(filter_.layer.kernel_height + 4, width + 32);
    const auto plane_floats = checked_mul<size_t>(out_desc_.stride[1], out_desc_.size[1]);
    const bool needs_whole_plane =
        is_softmax(filter_.layer.activation.function) && in_desc_.data_type != VELTDataTypeFloat32;
    if (!row_floats || !plane_floats) return std::nullopt;
    return checked_mul(needs_whole_plane ? std::max(*row_floats, *plane_floats) : *row_floats, sizeof(float));
  }

  // Computes some rows of some planes. If results are written directly to the output, all channels of an image are
  // pooled in one call.
  void pool_planes(range planes, range rows, float* scratch) const {
    const size_t max_channels = plan_ && writes_output_directly() ? out_desc_.size[2] : 1;
    for (size_t plane = planes.begin, channel_count = 0; plane < planes.end; plane += channel_count) {
      channel_count = std::min(planes.end - plane, max_channels - plane % max_channels);
      pool_channels(plane / out_desc_.size[2], plane % out_desc_.size[2], channel_count, rows, scratch);
    }
  }
  size_t splittable_row_count() const { return is_unpooling() ? 1 : out_desc_.size[1]; }

 private:
  bool is_unpooling() const { return function_.index_use == pool_index_use::reads; }
  bool writes_output_directly() const { return out_desc_.data_type == VELTDataTypeFloat32 && out_desc_.stride[0] == 1; }
  pool_strides make_row_strides() const {
    return writes_output_directly() ? make_pool_strides(out_desc_) : pool_strides{0, ptrdiff_t(out_desc_.size[0]), 1};
  }

  void pool_channels(size_t batch_item, size_t channel, size_t channel_count, range row_range,
                     float* scratch) const {
    const auto* in =
        element_ptr(call_.in, in_desc_.data_type, batch_item * call_.in_stride + channel * in_desc_.stride[2]);
    auto* out =
        element_ptr(call_.out, out_desc_.data_type, batch_item * call_.out_stride + channel * out_desc_.stride[2]);
    fp32_plane out_plane = writes_output_directly()
                               ? fp32_plane{reinterpret_cast<float*>(out), ptrdiff_t(out_desc_.stride[1])}
                               : fp32_plane{scratch, ptrdiff_t(out_desc_.size[0])};
    if (plan_) plan_->run(in, out_plane.data, channel_count, row_range);
    else if (is_unpooling()) unpool(in, batch_item, channel, out_plane);
    else
      store_maxima_and_indices(in, batch_item * indices_.stride + channel * out_desc_.stride[2], out_plane, row_range);
    const range finished_rows = is_unpooling() ? range{0, out_desc_.size[1]} : row_range;
    // If rows are contiguous, the epilogue processes them as one long row. This doesn't work for a softmax, which is
    // applied to each row.
    const size_t width = out_desc_.size[0];
    const bool can_merge_rows = out_plane.row_stride == ptrdiff_t(width) && out_desc_.stride[0] == 1 &&
                                out_desc_.stride[1] == width && !is_softmax(filter_.layer.activation.function);
    const size_t rows_per_call = can_merge_rows ? finished_rows.end - finished_rows.begin : 1;
    for (; channel_count > 0; --channel_count, ++channel, out_plane.data += out_desc_.stride[2])
      for (size_t row = finished_rows.begin; row < finished_rows.end; row += rows_per_call)
        apply_epilogue(out_plane, {row, row + rows_per_call}, channel, out);
  }

  // Returns the parameters for `pooling_plan`. Averages that include the padding are computed as sums, which
  // `apply_epilogue` divides. NaNs are never the maximum, as in store_maxima_and_indices and in gradients.
  pooling make_pooling() const {
    return {.reduction = *function_.reduction,
            .divisor = function_.includes_padding() ? pool_divisor::none : function_.divisor,
            .order = function_.order, .y_axis = filter_.y_axis, .x_axis = filter_.x_axis, .ignores_nans = true};
  }

  // Stores the maxima, and for each window the index of the first element that is equal to the maximum. If no element
  // is larger than -infinity, stores the index of the window's first element. Windows without elements get the index
  // -1, which is outside of all planes.
  void store_maxima_and_indices(const std::byte* in, size_t index_offset, const fp32_plane& out_plane,
                                range row_range) const {
    const auto row_stride = ptrdiff_t(in_desc_.stride[1]), column_stride = ptrdiff_t(in_desc_.stride[0]);
    auto* const max_offsets = static_cast<int64_t*>(thread_scratch(out_desc_.size[0] * sizeof(int64_t)));
    const auto write_indices = [&]<class Index>(Index* indices) {
      for (auto y = int64_t(row_range.begin); y < int64_t(row_range.end); ++y) {
        find_argmax(in_desc_.data_type, {in, row_stride, column_stride, filter_.y_axis, filter_.x_axis, y, out_plane[y],
                                         max_offsets, row_stride, column_stride});
        Index* const index_row = indices + index_offset + size_t(y) * out_desc_.stride[1];
        for (size_t x = 0; x < out_desc_.size[0]; ++x)
          index_row[x * out_desc_.stride[0]] =
              Index(max_offsets[x] < 0 ? first_tap_offset(y, int64_t(x)) : max_offsets[x]);
      }
    };
    if (indices_.type == VELTDataTypeUInt32) write_indices(static_cast<uint32_t*>(indices_.data));
    else write_indices(static_cast<uint64_t*>(indices_.data));
  }
  ptrdiff_t first_tap_offset(int64_t y, int64_t x) const {
    const window_axis::taps row_taps = taps_in_input(filter_.y_axis, y), column_taps = taps_in_input(filter_.x_axis, x);
    if (row_taps.tap_count == 0 || column_taps.tap_count == 0) return -1;
    return row_taps.first_input_position * ptrdiff_t(in_desc_.stride[1]) +
           column_taps.first_input_position * ptrdiff_t(in_desc_.stride[0]);
  }

  // Copies each element to the output position that its index specifies, and sets all other outputs to 0. Ignores
  // indices outside of the output. If several elements have the same index, the last one of them is stored.
  void unpool(const std::byte* in, size_t batch_item, size_t channel, const fp32_plane& out_plane) const {
    for (int64_t y = 0; y < filter_.y_axis.out_size; ++y) std::fill_n(out_plane[y], out_desc_.size[0], 0.0f);
    dispatch_by_float_type(in_desc_.data_type, [&]<class T>(std::type_identity<T>) {
      indices_.for_each_indexed_element(
          batch_item, channel, in_desc_, out_desc_, size_t(out_plane.row_stride),
          [&](size_t y, size_t x, size_t target_offset) {
            out_plane.data[target_offset] =
                to_float(reinterpret_cast<const T*>(in)[y * in_desc_.stride[1] + x * in_desc_.stride[0]]);
          });
    });
  }

  // Scales averages, adds the bias and applies the activation. Then converts the rows to the output's type, unless they
  // are already in the output.
  void apply_epilogue(const fp32_plane& out_plane, range row_range, size_t channel, std::byte* out) const {
    if (function_.includes_padding())
      for (size_t y = row_range.begin; y < row_range.end; ++y)
        filter_.convert_sums_to_averages(out_plane[int64_t(y)], int64_t(y));
    float* const row = out_plane[int64_t(row_range.begin)];
    const size_t value_count = (row_range.end - row_range.begin) * out_desc_.size[0];
    const VELTActivation& activation = filter_.layer.activation;
    if (is_softmax(activation.function)) {
      apply_activation_to_rows(VELTDataTypeFloat32, row, activation, value_count, 1, value_count, 0);
    } else if (filter_.bias || activation.function != VELTActivationFunctionIdentity) {
      float bias = filter_.bias ? filter_.bias[channel] : 0;
      // Maxima and unpooling copy elements of the input, so the bias is rounded to the output's type before it is
      // added.
      if (function_.index_use != pool_index_use::none)
        dispatch_by_float_type(out_desc_.data_type,
                               [&]<class T>(std::type_identity<T>) { bias = to_float(from_float<T>(bias)); });
      apply_bias_and_activation(VELTDataTypeFloat32, row, row, activation, value_count, bias);
    }
    if (writes_output_directly()) return;
    dispatch_by_float_type(out_desc_.data_type, [&]<class T>(std::type_identity<T>) {
      T* const out_row = reinterpret_cast<T*>(out) + row_range.begin * out_desc_.stride[1];
      if (out_desc_.stride[0] == 1)
        convert_elements(value_count, VELTDataTypeFloat32, row, out_desc_.data_type, out_row);
      else for (size_t x = 0; x < value_count; ++x) out_row[x * out_desc_.stride[0]] = from_float<T>(row[x]);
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

int pooling_filter_apply_batch(const pooling_filter& filter, const filter_call& call, const pool_indices& indices) {
  if (!call.in) return report_failure("VELT Pooling Filter: input is NULL");
  if (!call.out) return report_failure("VELT Pooling Filter: output is NULL");
  if (call.batch_size == 0)
    return report_failure_if_verbose<0>("VELT Pooling Filter Warning: Batch size is 0, nothing to do");
  if (!check_batch_strides(filter, call)) return -1;
  const forward_pass pass(filter, call, indices);
  if (const int status = pass.check_indices()) return status;
  pass.report_slow_path();
  const plane_workers workers(filter.parameters, pass.bytes_per_worker(), pass.min_arena_bytes());
  if (workers.measures_size_only()) return 0;
  if (workers.has_allocation_failed())
    return workers.has_arena() ? -1 : report_failure("VELT Pooling Apply: allocation of work buffer failed");
  const auto &in = filter.layer.i_desc.size, &out = filter.layer.o_desc.size;
  workers.process_in_parallel(
      call.batch_size * filter.channels(), pass.splittable_row_count(), std::max(in[0] * in[1], out[0] * out[1]),
      [&](range planes, range rows, float* scratch) { pass.pool_planes(planes, rows, scratch); });
  return 0;
}

}  // namespace velt
