#include "ops/data_movement/classic/gather_scatter.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "ops/data_movement/indexed/updater.h"

#include <algorithm>

namespace velt {
namespace {

// Operands of a gather or scatter. The indices select elements or slices of `indexed`, which a gather reads and a
// scatter writes. `gathered` has one element or slice for each index.
struct gather_scatter_call {
  const char* name;
  bool is_scatter = false, accumulates = false;
  view in = {}, indices = {}, out = {};

  const view& indexed() const { return is_scatter ? out : in; }
  const view& gathered() const { return is_scatter ? in : out; }
  const char* indexed_name() const { return is_scatter ? "output" : "input"; }
  const char* gathered_name() const { return is_scatter ? "input" : "output"; }
  indexed_tensors tensors() const { return {indexed(), indices, gathered()}; }

  template <class... T> int log_and_return(int status, format_for<T...> format, T... values) const {
    return log_error(format, values...), status;
  }
};

bool is_index_type(VELTDataType type) {
  const element_info* element = find_element_info(type);
  return element && element->bits() >= 8 &&
         (element->kind == element_class::signed_integer || element->kind == element_class::unsigned_integer);
}

// Converts the operands' descriptors to views and checks them. Returns 0 on success. Otherwise logs an error and
// returns its code.
int load_and_check_operands(gather_scatter_call& call, VELTScatterMode mode, const VELTNDArrayDescriptor& in,
                            const VELTNDArrayDescriptor& indices, const VELTNDArrayDescriptor& out) {
  if (mode != VELTScatterModeAdd && mode != VELTScatterModeUpdate)
    return call.log_and_return(-1001, "VELTScatter: Only add and set ops are supported");
  call.accumulates = mode == VELTScatterModeAdd;
  if (!is_index_type(indices.data_type))
    return call.log_and_return(-1004, "%s: Only 8, 16, 32 and 64 bit integer types may be used as indices data type",
                               call.name);
  const struct { const char* name; VELTDataType type; } operands[] = {{"input", in.data_type},
                                                                      {"output", out.data_type}};
  for (const auto& [name, type] : operands)
    if (!dispatch_by_type(type, [](auto) {}))
      return call.log_and_return(
          -1004,
          "%s: Only 16 and 32 bit floating point and 8, 16 and 32 bit integer types may be used as %s "
          "data type",
          call.name, name);
  if (ndarray_to_canonical(in, call.in) != 0 || ndarray_to_canonical(indices, call.indices) != 0 ||
      ndarray_to_canonical(out, call.out) != 0)
    return -1002;
  const auto has_valid_data = [](const view& tensor) { return tensor.data || element_count(tensor) == 0; };
  return has_valid_data(call.in) && has_valid_data(call.indices) && has_valid_data(call.out) ? 0 : -1002;
}

// --- Elements --------------------------------------------------------------------------------------------------------

// How values are converted to integers:
//
// - `truncated`: fractions are cut off, except for sums in a tensor with a scale or bias, which are rounded.
// - `rounded`: values are quantized with the tensor's scale and bias, rounded and saturated.
enum class value_conversion : uint8_t { truncated, rounded };

quantization get_quantization(const view& tensor) { return {tensor.data_scale, tensor.data_bias}; }

// Whether elements with the same bits have the same value in both tensors, so that they can be copied without
// conversion.
bool have_equal_representation(const view& a, const view& b, value_conversion conversion) {
  return a.data_type == b.data_type && (conversion == value_conversion::truncated || is_floating(a.data_type) ||
                                        (a.data_scale == b.data_scale && a.data_bias == b.data_bias));
}

template <std::integral T> void add_integers(T* out, const T* in, size_t count, bool saturate) {
  for (size_t i = 0; i < count; ++i) {
    T sum;
    const bool overflows = __builtin_add_overflow(out[i], in[i], &sum);
    out[i] = overflows && saturate ? (std::is_signed_v<T> && in[i] < 0 ? std::numeric_limits<T>::min()
                                                                       : std::numeric_limits<T>::max())
                                   : sum;
  }
}

class converting_slice_visitor final : public slice_visitor {
 public:
  converting_slice_visitor(const gather_scatter_call& call, const indexed_tensors& tensors,
                           const access_plan& plan, value_conversion conversion)
      : call_(call), in_(call.is_scatter ? tensors.gathered : tensors.indexed),
        out_(call.is_scatter ? tensors.indexed : tensors.gathered),
        slice_nest_(plan_slice_copy(plan, call.is_scatter ? indexed_side : gathered_side)), conversion_(conversion),
        truncates_(conversion == value_conversion::truncated &&
                   (!call.accumulates || (out_.data_scale == 1 && out_.data_bias == 0))) {}

  void visit_slices(const resolved_indices& indices) const override {
    const index_side out_side = call_.is_scatter ? indexed_side : gathered_side;
    indices.for_each_slice([&](const slice_offsets& offsets) {
      for_each_run(slice_nest_, all_runs(slice_nest_), [&](const auto& run_offsets, size_t run_length) {
        copy_or_add_run(element_ptr(out_, offsets[out_side] + run_offsets[0]),
                        element_ptr(in_, offsets[1 - out_side] + run_offsets[1]), run_length);
      });
    });
  }

 private:
  // Converts `n` elements of one tensor to the type and quantization of another tensor.
  void convert_between_views(size_t n, const view& in_view, const void* in, const view& out_view, void* out) const {
    if (truncates_ && !is_floating(out_view.data_type))
      convert_elements(n, in_view.data_type, in, out_view.data_type, out);
    else
      convert_values(n, in_view.data_type, in, get_quantization(in_view), out_view.data_type, out,
                     get_quantization(out_view));
  }

  void copy_or_add_run(std::byte* out, const std::byte* in, size_t count) const {
    if (!call_.accumulates) return convert_between_views(count, in_, in, out_, out);
    if (can_add_integers_) {
      dispatch_by_type(out_.data_type, [&]<class T>(std::type_identity<T>) {
        if constexpr (std::is_integral_v<T>)
          add_integers(reinterpret_cast<T*>(out), reinterpret_cast<const T*>(in), count,
                       conversion_ == value_conversion::rounded);
      });
      return;
    }
    static constexpr size_t capacity = 256;
    float sums[capacity], terms[capacity];
    view fp32_view;
    fp32_view.data_type = VELTDataTypeFloat32;
    const size_t out_element_size = element_bytes(out_.data_type), in_element_size = element_bytes(in_.data_type);
    for (size_t n; count != 0; count -= n, out += n * out_element_size, in += n * in_element_size) {
      n = std::min(count, capacity);
      convert_between_views(n, out_, out, fp32_view, sums);
      convert_between_views(n, in_, in, fp32_view, terms);
      for (size_t i = 0; i < n; ++i) sums[i] += terms[i];
      convert_between_views(n, fp32_view, sums, out_, out);
    }
  }

  const gather_scatter_call& call_;
  const view &in_, &out_;
  const loop_nest<2> slice_nest_;
  const value_conversion conversion_;
  const bool truncates_;
  // Whether integers can be added without dequantizing them: input and output must have the same quantization, without
  // a bias.
  const bool can_add_integers_ = is_index_type(out_.data_type) &&
                                 have_equal_representation(in_, out_, value_conversion::rounded) && out_.data_bias == 0;
};

int execute_gather_or_scatter(const gather_scatter_call& call, const std::optional<access_plan>& plan,
                              invalid_index_policy index_policy, value_conversion conversion) {
  if (!plan) return call.log_and_return(-1003, "%s: the sizes of the tensors don't fit each other", call.name);
  if (have_equal_representation(call.in, call.out, conversion)) {
    if (!call.accumulates)
      return copy_selected_slices(*plan, call.tensors(), index_policy, call.is_scatter ? indexed_side : gathered_side);
    if (is_floating(call.out.data_type)) return scatter(*plan, call.tensors(), index_policy, VELTScatterModeAdd);
  }
  const auto convert_chunk = [&](const access_plan& chunk_plan, const indexed_tensors& chunk_tensors) {
    return visit_selected_slices(chunk_plan, chunk_tensors.indices, index_policy,
                                 converting_slice_visitor(call, chunk_tensors, chunk_plan, conversion));
  };
  return call.accumulates ? add_slices_precisely(*plan, call.tensors(), std::ref(convert_chunk))
                          : convert_chunk(*plan, call.tensors());
}

// --- Along an axis ---------------------------------------------------------------------------------------------------

// Returns 0 if the tensors have equal sizes in all dimensions except `axis`, and if the gathered tensor has one element
// along `axis` for each index. Otherwise logs an error and returns its code.
int check_sizes_except_axis(const gather_scatter_call& call, size_t axis) {
  const view &gathered = call.gathered(), &indexed = call.indexed(), &indices = call.indices;
  for (size_t d = 0; d < gathered.rank; ++d) {
    if (indices.rank != 1 && gathered.size[d] != indices.size[d])
      return call.log_and_return(-1003, "%s: %s.size[%zu]=%zu must have same size as indices.size[%zu]=%zu%s",
                                 call.name, call.gathered_name(), d, gathered.size[d], d, indices.size[d],
                                 call.is_scatter ? "" : " if indices is not 1D");
    if (d != axis && gathered.size[d] != indexed.size[d])
      return call.log_and_return(-1003, "%s: %s.size[%zu]=%zu must have same size as %s.size[%zu]=%zu", call.name,
                                 call.gathered_name(), d, gathered.size[d], call.indexed_name(), d, indexed.size[d]);
  }
  return 0;
}

int gather_or_scatter_along_axis(const gather_scatter_call& call, size_t axis) {
  const view &gathered = call.gathered(), &indexed = call.indexed(), &indices = call.indices;
  if (!call.is_scatter && indices.size[0] == 0) return 0;
  if (indices.rank != 1 && gathered.rank + 1 == indices.rank + indexed.rank)
    return execute_gather_or_scatter(call, plan_slice_access(call.tensors(), axis, 0, true),
                                     invalid_index_policy::wrap_or_reject, value_conversion::rounded);
  if (indices.rank != 1 && indices.rank != gathered.rank)
    return call.log_and_return(-1003, "%s: indices must be a 1d array or have the same shape as %s", call.name,
                               call.gathered_name());
  if (gathered.rank != indexed.rank)
    return call.log_and_return(-1003, "%s: input and output tensors must have the same number of dimensions",
                               call.name);
  if (axis >= indexed.rank)
    return call.log_and_return(-1003, "%s: axis %zu is no dimension of the tensor", call.name, axis);
  if (indices.rank == 1 && gathered.size[axis] != indices.size[0])
    return call.log_and_return(-1003,
                               "%s: %s.size[%zu]=%zu must have same size as indices.size[0]=%zu if indices is 1D",
                               call.name, call.gathered_name(), axis, gathered.size[axis], indices.size[0]);
  if (const int status = check_sizes_except_axis(call, axis)) return status;
  return indices.rank == 1
             ? execute_gather_or_scatter(call, plan_slice_access(call.tensors(), axis, 0, true),
                                         invalid_index_policy::wrap_or_reject, value_conversion::truncated)
             : execute_gather_or_scatter(call, plan_element_access(call.tensors(), axis), invalid_index_policy::reject,
                                         value_conversion::rounded);
}

// --- Tuples ----------------------------------------------------------------------------------------------------------

int gather_or_scatter_by_tuples(const gather_scatter_call& call) {
  const view &gathered = call.gathered(), &indexed = call.indexed(), &indices = call.indices;
  if (!call.is_scatter && indices.size[0] == 0) return 0;
  const size_t last_axis = indices.rank - 1, tuple_length = indices.size[last_axis];
  if (tuple_length > indexed.rank)
    return call.log_and_return(-1003, "%s: indices.size[%zu]=%zu must be less than or equal to %s.ndim=%zu", call.name,
                               last_axis, tuple_length, call.indexed_name(), indexed.rank);
  text<100> actual_shape, expected_shape;
  bool is_valid = gathered.rank == last_axis + indexed.rank - tuple_length;
  const auto append_size = [](text<100>& sizes, size_t size) { sizes.append("%s%zu", sizes.size() ? ", " : "", size); };
  for (size_t d = 0; d < gathered.rank; ++d) append_size(actual_shape, gathered.size[d]);
  for (size_t d = 0; d < last_axis + indexed.rank - tuple_length; ++d) {
    const size_t size = d < last_axis ? indices.size[d] : indexed.size[tuple_length + d - last_axis];
    append_size(expected_shape, size);
    is_valid = is_valid && gathered.size[d] == size;
  }
  if (!is_valid)
    return call.log_and_return(
        -1003,
        "%s: %s tensor (shape [%s]) must have shape matching first n-1 dimensions of indices + shape of "
        "any dimensions of %s not specified in final dimension of indices (i.e. [%s]).",
        call.name, call.gathered_name(), actual_shape.c_str(), call.indexed_name(), expected_shape.c_str());
  return execute_gather_or_scatter(call, plan_tuple_access(call.tensors(), 0, true), invalid_index_policy::reject,
                                   value_conversion::truncated);
}

}  // namespace

int gather_direct_apply(size_t axis, const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& indices,
                        const VELTNDArrayDescriptor& out) {
  gather_scatter_call call{.name = "VELTGather"};
  const int status = load_and_check_operands(call, VELTScatterModeUpdate, in, indices, out);
  return status ? status : gather_or_scatter_along_axis(call, axis);
}

int scatter_direct_apply(size_t axis, VELTScatterMode mode, const VELTNDArrayDescriptor& in,
                         const VELTNDArrayDescriptor& indices, const VELTNDArrayDescriptor& out) {
  gather_scatter_call call{.name = "VELTScatter", .is_scatter = true};
  const int status = load_and_check_operands(call, mode, in, indices, out);
  return status ? status : gather_or_scatter_along_axis(call, axis);
}

int gather_nd_direct_apply(const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& indices,
                           const VELTNDArrayDescriptor& out) {
  gather_scatter_call call{.name = "VELTGatherND"};
  const int status = load_and_check_operands(call, VELTScatterModeUpdate, in, indices, out);
  return status ? status : gather_or_scatter_by_tuples(call);
}

int scatter_nd_direct_apply(VELTScatterMode mode, const VELTNDArrayDescriptor& in,
                            const VELTNDArrayDescriptor& indices, const VELTNDArrayDescriptor& out) {
  gather_scatter_call call{.name = "VELTScatterND", .is_scatter = true};
  const int status = load_and_check_operands(call, mode, in, indices, out);
  return status ? status : gather_or_scatter_by_tuples(call);
}

}  // namespace velt
