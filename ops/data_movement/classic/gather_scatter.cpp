#include "ops/data_movement/classic/gather_scatter.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "foundation/small_vector.h"
#include "ops/data_movement/indexed/updater.h"

#include <algorithm>
#include <span>

namespace velt {
namespace {

// Results of the functions in gather_scatter.h.
enum gather_scatter_error : int {
  unsupported_mode = -1001,
  invalid_descriptor = -1002,
  mismatched_shapes = -1003,
  unsupported_type = -1004
};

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
  indexed_tensors tensors() const { return {.indexed = indexed(), .indices = indices, .gathered = gathered()}; }
  index_side out_side() const { return is_scatter ? indexed_side : gathered_side; }

  // Logs an error and returns its code.
  template <class... T> int fail(gather_scatter_error code, format_for<T...> format, T... values) const {
    log_error(format, values...);
    return code;
  }
};

bool is_index_type(VELTDataType type) {
  const element_info* element = find_element_info(type);
  return element && element->bits() >= 8 &&
         (element->kind == element_class::signed_integer || element->kind == element_class::unsigned_integer);
}

// Converts the operands' descriptors to views and checks them. `whole_byte_types` are the types with at least 8 bits.
// Returns 0 on success. Otherwise logs an error and returns its code.
int load_and_check_operands(gather_scatter_call& call, VELTScatterMode mode, const VELTNDArrayDescriptor& in,
                            const VELTNDArrayDescriptor& indices, const VELTNDArrayDescriptor& out) {
  if (mode != VELTScatterModeAdd && mode != VELTScatterModeUpdate)
    return call.fail(unsupported_mode, "VELTScatter: Only add and set ops are supported");
  call.accumulates = mode == VELTScatterModeAdd;
  if (!is_index_type(indices.data_type))
    return call.fail(unsupported_type,
                     "%s: Only 8, 16, 32 and 64 bit integer types may be used as indices data type", call.name);
  for (const VELTNDArrayDescriptor* tensor : {&in, &out}) {
    const bool has_supported_type = whole_byte_types::index_of(tensor->data_type) < whole_byte_types::size;
    if (!has_supported_type)
      return call.fail(unsupported_type,
                       "%s: Only 16 and 32 bit floating point and 8, 16 and 32 bit integer types may be used as %s "
                       "data type",
                       call.name, tensor == &in ? "input" : "output");
  }
  if (ndarray_to_canonical(in, call.in) != 0) return invalid_descriptor;
  if (ndarray_to_canonical(indices, call.indices) != 0) return invalid_descriptor;
  if (ndarray_to_canonical(out, call.out) != 0) return invalid_descriptor;
  for (const view* tensor : {&call.in, &call.indices, &call.out})
    if (!tensor->data && element_count(*tensor) != 0)
      return call.fail(invalid_descriptor, "%s: a tensor has no data", call.name);
  return 0;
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

// Whether integers can be added without dequantizing them: both tensors have the same quantization, without a bias.
bool can_add_integers(const view& in, const view& out) {
  return is_index_type(out.data_type) && have_equal_representation(in, out, value_conversion::rounded) &&
         out.data_bias == 0;
}

// Whether `scatter` adds elements of the same type as this interface does. Its sums of integers wrap around, and it
// doesn't support integers of more than 32 bits or uint32.
bool can_add_without_conversion(const view& in, const view& out, value_conversion conversion) {
  if (is_floating(out.data_type)) return true;
  const bool sums_wrap_around = conversion == value_conversion::truncated;
  return sums_wrap_around && can_add_integers(in, out) && get_vector_updater(out.data_type, VELTScatterModeAdd);
}

// Returns a + b. If the result overflows, it wraps around, or becomes the closest value of the type if `saturate`.
template <std::integral T> T add_integers(T a, T b, bool saturate) {
  T sum;
  const bool overflows = __builtin_add_overflow(a, b, &sum);
  if (!overflows || !saturate) return sum;
  const bool is_below_minimum = std::is_signed_v<T> && b < 0;
  return is_below_minimum ? std::numeric_limits<T>::min() : std::numeric_limits<T>::max();
}

// Copies or adds slices whose elements must be converted.
class converting_slice_visitor final : public slice_visitor {
 public:
  converting_slice_visitor(const gather_scatter_call& call, const indexed_tensors& tensors, const access_plan& plan,
                           value_conversion conversion)
      : in_(call.is_scatter ? tensors.gathered : tensors.indexed),
        out_(call.is_scatter ? tensors.indexed : tensors.gathered),
        out_side_(call.out_side()),
        slice_nest_(plan_slice_copy(plan, out_side_)),
        accumulates_(call.accumulates),
        conversion_(conversion) {}

  void visit_slices(const resolved_indices& indices) const override {
    const index_side in_side = out_side_ == indexed_side ? gathered_side : indexed_side;
    indices.for_each_slice([&](const slice_offsets& offsets) {
      for_each_run(slice_nest_, all_runs(slice_nest_), [&](const auto& run_offsets, size_t run_length) {
        std::byte* const out = element_ptr(out_, offsets[out_side_] + run_offsets[0]);
        const std::byte* const in = element_ptr(in_, offsets[in_side] + run_offsets[1]);
        if (!accumulates_) convert_between_views(run_length, in_, in, out_, out);
        else if (can_add_integers_) add_integer_run(out, in, run_length);
        else add_run_in_fp32(out, in, run_length);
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

  void add_integer_run(std::byte* out, const std::byte* in, size_t count) const {
    const bool saturate = conversion_ == value_conversion::rounded;
    dispatch_by_type(out_.data_type, [&]<class T>(std::type_identity<T>) {
      if constexpr (std::is_integral_v<T>) {
        T* const sums = reinterpret_cast<T*>(out);
        const T* const terms = reinterpret_cast<const T*>(in);
        for (size_t i = 0; i < count; ++i) sums[i] = add_integers(sums[i], terms[i], saturate);
      }
    });
  }

  // Adds `count` contiguous elements to the output, and converts both to fp32 for the addition. This is for elements
  // that are quantized, or have another type than the output. Processes 256 elements at a time.
  void add_run_in_fp32(std::byte* out, const std::byte* in, size_t count) const {
    constexpr size_t capacity = 256;
    float sums[capacity], terms[capacity];
    view fp32_view;
    fp32_view.data_type = VELTDataTypeFloat32;
    const size_t out_element_size = element_bytes(out_.data_type);
    const size_t in_element_size = element_bytes(in_.data_type);
    for (size_t first = 0; first < count; first += capacity) {
      const size_t n = std::min(capacity, count - first);
      std::byte* const out_chunk = out + first * out_element_size;
      convert_between_views(n, out_, out_chunk, fp32_view, sums);
      convert_between_views(n, in_, in + first * in_element_size, fp32_view, terms);
      for (size_t i = 0; i < n; ++i) sums[i] += terms[i];
      convert_between_views(n, fp32_view, sums, out_, out_chunk);
    }
  }

  const view &in_, &out_;
  const index_side out_side_;
  const loop_nest<2> slice_nest_;
  const bool accumulates_;
  const value_conversion conversion_;
  // Whether values are truncated when they are converted to integers (see `value_conversion`).
  const bool truncates_ = conversion_ == value_conversion::truncated &&
                          (!accumulates_ || (out_.data_scale == 1 && out_.data_bias == 0));
  const bool can_add_integers_ = can_add_integers(in_, out_);
};

// Executes a gather or scatter. `plan` tells which slices the indices select, and is nullopt if the tensors don't fit
// each other. `conversion` tells if values are truncated or rounded when they are converted to integers. Returns 0, or
// an error code.
//
// - Slices whose elements have the same representation in both tensors are copied bit by bit.
// - If such slices are added to the output, `scatter` adds them, unless they are integers whose sums must be saturated
//   or dequantized.
// - All other slices are converted or added by `converting_slice_visitor`.
int execute_gather_or_scatter(const gather_scatter_call& call, const std::optional<access_plan>& plan,
                              invalid_index_policy index_policy, value_conversion conversion) {
  if (!plan) return call.fail(mismatched_shapes, "%s: the sizes of the tensors don't fit each other", call.name);
  const bool needs_conversion = !have_equal_representation(call.in, call.out, conversion);
  if (!needs_conversion && !call.accumulates)
    return copy_selected_slices(*plan, call.tensors(), index_policy, call.out_side());
  if (!needs_conversion && can_add_without_conversion(call.in, call.out, conversion))
    return scatter(*plan, call.tensors(), index_policy, VELTScatterModeAdd);

  const auto convert_chunk = [&](const access_plan& chunk_plan, const indexed_tensors& chunk_tensors) {
    return visit_selected_slices(chunk_plan, chunk_tensors.indices, index_policy,
                                 converting_slice_visitor(call, chunk_tensors, chunk_plan, conversion));
  };
  if (call.accumulates) return add_slices_precisely(*plan, call.tensors(), std::ref(convert_chunk));
  return convert_chunk(*plan, call.tensors());
}

// The first dimension of a view of the C interface is the innermost one, also for the indices. The tensors have no
// common batch dimensions.
constexpr bool is_first_dimension_innermost = true;
constexpr size_t no_batch_dimensions = 0;

// --- Along an axis ---------------------------------------------------------------------------------------------------

// Returns 0 if the tensors have equal sizes in all dimensions except `axis`, and if the indices have the shape of the
// gathered tensor. The length of a vector of indices isn't checked here. Otherwise logs an error and returns its code.
int check_sizes_except_axis(const gather_scatter_call& call, size_t axis) {
  const view &gathered = call.gathered(), &indexed = call.indexed(), &indices = call.indices;
  const bool is_index_vector = indices.rank == 1;
  for (size_t d = 0; d < gathered.rank; ++d) {
    if (!is_index_vector && gathered.size[d] != indices.size[d])
      return call.fail(mismatched_shapes, "%s: %s.size[%zu]=%zu must have same size as indices.size[%zu]=%zu%s",
                       call.name, call.gathered_name(), d, gathered.size[d], d, indices.size[d],
                       call.is_scatter ? "" : " if indices is not 1D");
    if (d != axis && gathered.size[d] != indexed.size[d])
      return call.fail(mismatched_shapes, "%s: %s.size[%zu]=%zu must have same size as %s.size[%zu]=%zu", call.name,
                       call.gathered_name(), d, gathered.size[d], call.indexed_name(), d, indexed.size[d]);
  }
  return 0;
}

// Gathers or scatters the slices of `indexed` that the indices select along `axis`.
int gather_or_scatter_slices(const gather_scatter_call& call, size_t axis, value_conversion conversion) {
  const auto plan = plan_slice_access(call.tensors(), axis, no_batch_dimensions, is_first_dimension_innermost);
  return execute_gather_or_scatter(call, plan, invalid_index_policy::wrap_or_reject, conversion);
}

// Gathers or scatters with indices that select positions along `axis` of the indexed tensor. The gathered tensor has a
// slice or an element for each index:
//
// - A vector of indices selects slices. Only in this case, values are truncated when they are converted to integers.
// - Indices with more dimensions select slices, too, if their dimensions replace `axis` in the gathered tensor.
// - Indices with the shape of the gathered tensor select single elements.
int gather_or_scatter_along_axis(const gather_scatter_call& call, size_t axis) {
  const view &gathered = call.gathered(), &indexed = call.indexed(), &indices = call.indices;
  const bool gathers_nothing = !call.is_scatter && indices.size[0] == 0;
  if (gathers_nothing) return 0;                 // whatever the other sizes are; a scatter always checks them
  const bool is_index_vector = indices.rank == 1;
  // The dimensions of the indices can replace `axis` in the gathered tensor.
  const bool replaces_axis = gathered.rank + 1 == indices.rank + indexed.rank;
  if (!is_index_vector && replaces_axis) return gather_or_scatter_slices(call, axis, value_conversion::rounded);

  if (!is_index_vector && indices.rank != gathered.rank)
    return call.fail(mismatched_shapes, "%s: indices must be a 1d array or have the same shape as %s", call.name,
                     call.gathered_name());
  if (gathered.rank != indexed.rank)
    return call.fail(mismatched_shapes, "%s: input and output tensors must have the same number of dimensions",
                     call.name);
  if (axis >= indexed.rank)
    return call.fail(mismatched_shapes, "%s: axis %zu is no dimension of the tensor", call.name, axis);
  if (is_index_vector && gathered.size[axis] != indices.size[0])
    return call.fail(mismatched_shapes,
                     "%s: %s.size[%zu]=%zu must have same size as indices.size[0]=%zu if indices is 1D", call.name,
                     call.gathered_name(), axis, gathered.size[axis], indices.size[0]);
  if (const int status = check_sizes_except_axis(call, axis)) return status;

  if (is_index_vector) return gather_or_scatter_slices(call, axis, value_conversion::truncated);
  return execute_gather_or_scatter(call, plan_element_access(call.tensors(), axis), invalid_index_policy::reject,
                                   value_conversion::rounded);
}

// --- Tuples ----------------------------------------------------------------------------------------------------------

using size_vector = small_vector<size_t, 2 * max_rank>;

// Returns the sizes that the gathered tensor must have: those of the indices without the last dimension, which contains
// the tuples, followed by the dimensions of `indexed` in which the tuples select no position.
size_vector compute_gathered_sizes(const view& indexed, const view& indices) {
  const size_t last_axis = indices.rank - 1;
  const size_t tuple_length = indices.size[last_axis];
  size_vector sizes(indices.size, indices.size + last_axis);
  sizes.insert(sizes.end(), indexed.size + tuple_length, indexed.size + indexed.rank);
  return sizes;
}

text<100> format_sizes(std::span<const size_t> sizes) {
  text<100> result;
  for (const size_t size : sizes) result.append("%s%zu", result.size() == 0 ? "" : ", ", size);
  return result;
}

// Gathers or scatters with index tuples. A tuple selects a position in the first dimensions of the indexed tensor. For
// example, the tuple (2, 3) selects the vector t[2, 3] of a tensor with three dimensions. The last dimension of the
// indices contains the tuples. Values are truncated when they are converted to integers.
int gather_or_scatter_by_tuples(const gather_scatter_call& call) {
  const view &gathered = call.gathered(), &indexed = call.indexed(), &indices = call.indices;
  const bool gathers_nothing = !call.is_scatter && indices.size[0] == 0;
  if (gathers_nothing) return 0;                 // whatever the other sizes are; a scatter always checks them
  const size_t last_axis = indices.rank - 1;
  const size_t tuple_length = indices.size[last_axis];
  if (tuple_length > indexed.rank)
    return call.fail(mismatched_shapes, "%s: indices.size[%zu]=%zu must be less than or equal to %s.ndim=%zu",
                     call.name, last_axis, tuple_length, call.indexed_name(), indexed.rank);
  const std::span gathered_sizes(gathered.size, gathered.rank);
  const size_vector expected_sizes = compute_gathered_sizes(indexed, indices);
  if (!std::ranges::equal(gathered_sizes, expected_sizes))
    return call.fail(mismatched_shapes,
                     "%s: %s tensor (shape [%s]) must have shape matching first n-1 dimensions of indices + shape of "
                     "any dimensions of %s not specified in final dimension of indices (i.e. [%s]).",
                     call.name, call.gathered_name(), format_sizes(gathered_sizes).c_str(), call.indexed_name(),
                     format_sizes(expected_sizes).c_str());
  const auto plan = plan_tuple_access(call.tensors(), no_batch_dimensions, is_first_dimension_innermost);
  return execute_gather_or_scatter(call, plan, invalid_index_policy::reject, value_conversion::truncated);
}

}  // namespace

int gather_direct_apply(size_t axis, const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& indices,
                        const VELTNDArrayDescriptor& out) {
  gather_scatter_call call{.name = "VELTGather"};
  const int status = load_and_check_operands(call, VELTScatterModeUpdate, in, indices, out);
  if (status != 0) return status;
  return gather_or_scatter_along_axis(call, axis);
}

int scatter_direct_apply(size_t axis, VELTScatterMode mode, const VELTNDArrayDescriptor& in,
                         const VELTNDArrayDescriptor& indices, const VELTNDArrayDescriptor& out) {
  gather_scatter_call call{.name = "VELTScatter", .is_scatter = true};
  const int status = load_and_check_operands(call, mode, in, indices, out);
  if (status != 0) return status;
  return gather_or_scatter_along_axis(call, axis);
}

int gather_nd_direct_apply(const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& indices,
                           const VELTNDArrayDescriptor& out) {
  gather_scatter_call call{.name = "VELTGatherND"};
  const int status = load_and_check_operands(call, VELTScatterModeUpdate, in, indices, out);
  if (status != 0) return status;
  return gather_or_scatter_by_tuples(call);
}

int scatter_nd_direct_apply(VELTScatterMode mode, const VELTNDArrayDescriptor& in,
                            const VELTNDArrayDescriptor& indices, const VELTNDArrayDescriptor& out) {
  gather_scatter_call call{.name = "VELTScatterND", .is_scatter = true};
  const int status = load_and_check_operands(call, mode, in, indices, out);
  if (status != 0) return status;
  return gather_or_scatter_by_tuples(call);
}

}  // namespace velt
