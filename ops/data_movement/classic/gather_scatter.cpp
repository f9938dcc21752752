#include "ops/data_movement/classic/gather_scatter.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "ops/data_movement/indexed/updater.h"

#include <algorithm>

namespace velt {
namespace {

// One of the four functions with its tensors: scatters write where gathers read.
struct indexed_call {
  const char* name;
  bool scatters = false, adds = false;
  view in = {}, indices = {}, out = {};

  const view& indexed() const { return scatters ? out : in; }
  const view& packed() const { return scatters ? in : out; }
  const char* indexed_name() const { return scatters ? "output" : "input"; }
  const char* packed_name() const { return scatters ? "input" : "output"; }
  indexed_tensors tensors() const { return {indexed(), indices, packed()}; }

  template <class... T> int refuse(int status, format_for<T...> format, T... values) const {
    return log_error(format, values...), status;
  }
};

bool is_index_type(VELTDataType type) {
  const element_info* element = find_element(type);
  return element && element->bits() >= 8 &&
         (element->kind == element_class::signed_integer || element->kind == element_class::unsigned_integer);
}

// Reads the tensors of a call. 0 or its status.
int prepare(indexed_call& call, VELTScatterMode mode, const VELTNDArrayDescriptor& in,
            const VELTNDArrayDescriptor& indices, const VELTNDArrayDescriptor& out) {
  if (mode != VELTScatterModeAdd && mode != VELTScatterModeUpdate)
    return call.refuse(-1001, "VELTScatter: Only add and set ops are supported");
  call.adds = mode == VELTScatterModeAdd;
  if (!is_index_type(indices.data_type))
    return call.refuse(-1004, "%s: Only 8, 16, 32 and 64 bit integer types may be used as indices data type",
                       call.name);
  const struct { const char* name; VELTDataType type; } sides[] = {{"input", in.data_type}, {"output", out.data_type}};
  for (const auto& [name, type] : sides)
    if (!with_type(type, [](auto) {}))
      return call.refuse(-1004,
                         "%s: Only 16 and 32 bit floating point and 8, 16 and 32 bit integer types may be used as %s "
                         "data type",
                         call.name, name);
  if (ndarray_to_canonical(in, call.in) != 0 || ndarray_to_canonical(indices, call.indices) != 0 ||
      ndarray_to_canonical(out, call.out) != 0)
    return -1002;
  const auto has_data = [](const view& tensor) { return tensor.data || element_count(tensor) == 0; };
  return has_data(call.in) && has_data(call.indices) && has_data(call.out) ? 0 : -1002;
}

// --- Elements --------------------------------------------------------------------------------------------------------

// How elements change their type, and how sums return from single precision: as copies do it, or through scale and
// bias, rounded and saturated.
enum class element_values : uint8_t { copied, rounded };

quantization values_of(const view& tensor) { return {tensor.data_scale, tensor.data_bias}; }

// Whether equal elements stand for equal numbers on both sides.
bool have_same_values(const view& a, const view& b, element_values values) {
  return a.data_type == b.data_type && (values == element_values::copied || is_floating(a.data_type) ||
                                        (a.data_scale == b.data_scale && a.data_bias == b.data_bias));
}

template <std::integral T> void add_integers(T* to, const T* from, size_t count, bool saturate) {
  for (size_t i = 0; i < count; ++i) {
    T sum;
    const bool overflows = __builtin_add_overflow(to[i], from[i], &sum);
    to[i] = overflows && saturate ? (std::is_signed_v<T> && from[i] < 0 ? std::numeric_limits<T>::min()
                                                                        : std::numeric_limits<T>::max())
                                  : sum;
  }
}

class value_mover final : public slice_mover {
 public:
  value_mover(const indexed_call& call, const indexed_tensors& of, const indexed_access& access, element_values values)
      : call_(call), in_(call.scatters ? of.packed : of.indexed), out_(call.scatters ? of.indexed : of.packed),
        slice_(plan_slice(access, call.scatters ? indexed_side : packed_side)), values_(values),
        truncates_(values == element_values::copied &&
                   (!call.adds || (out_.data_scale == 1 && out_.data_bias == 0))) {}

  void move(const named_places& places) const override {
    const index_side to = call_.scatters ? indexed_side : packed_side;
    places.for_each([&](const index_place& place) {
      for_each_run(slice_, all_runs(slice_), [&](const auto& offset, size_t run) {
        transfer(element_ptr(out_, place[to] + offset[0]), element_ptr(in_, place[1 - to] + offset[1]), run);
      });
    });
  }

 private:
  // Codes always become the numbers that they stand for; copies to integers truncate what others round. Sums return to
  // the codes from which they came.
  void convert(size_t n, const view& source, const void* from, const view& target, void* to) const {
    if (truncates_ && !is_floating(target.data_type))
      convert_elements(n, source.data_type, from, target.data_type, to);
    else convert_values(n, source.data_type, from, values_of(source), target.data_type, to, values_of(target));
  }

  void transfer(std::byte* to, const std::byte* from, size_t count) const {
    if (!call_.adds) return convert(count, in_, from, out_, to);
    if (sums_integers_) {
      with_type(out_.data_type, [&]<class T>(std::type_identity<T>) {
        if constexpr (std::is_integral_v<T>)
          add_integers(reinterpret_cast<T*>(to), reinterpret_cast<const T*>(from), count,
                       values_ == element_values::rounded);
      });
      return;
    }
    static constexpr size_t capacity = 256;
    float sums[capacity], terms[capacity];
    view reals;
    reals.data_type = VELTDataTypeFloat32;
    const size_t to_size = element_bytes(out_.data_type), from_size = element_bytes(in_.data_type);
    for (size_t n; count != 0; count -= n, to += n * to_size, from += n * from_size) {
      n = std::min(count, capacity);
      convert(n, out_, to, reals, sums);
      convert(n, in_, from, reals, terms);
      for (size_t i = 0; i < n; ++i) sums[i] += terms[i];
      convert(n, reals, sums, out_, to);
    }
  }

  const indexed_call& call_;
  const view &in_, &out_;
  const loop_nest<2> slice_;
  const element_values values_;
  const bool truncates_;
  // Integers whose sums stand for the sums of their numbers.
  const bool sums_integers_ = is_index_type(out_.data_type) &&
                              have_same_values(in_, out_, element_values::rounded) && out_.data_bias == 0;
};

int run(const indexed_call& call, const std::optional<indexed_access>& access, index_rule rule, element_values values) {
  if (!access) return call.refuse(-1003, "%s: the sizes of the tensors don't fit each other", call.name);
  if (have_same_values(call.in, call.out, values)) {
    if (!call.adds) return copy_indexed(*access, call.tensors(), rule, call.scatters ? indexed_side : packed_side);
    if (is_floating(call.out.data_type)) return scatter(*access, call.tensors(), rule, VELTScatterModeAdd);
  }
  const auto move = [&](const indexed_access& part, const indexed_tensors& of) {
    return for_each_index(part, of.indices, rule, value_mover(call, of, part, values));
  };
  return call.adds ? add_slices(*access, call.tensors(), std::ref(move)) : move(*access, call.tensors());
}

// --- Along an axis ---------------------------------------------------------------------------------------------------

// Sizes agree but for the axis, where there is one for each index.
int check_sizes(const indexed_call& call, size_t axis) {
  const view &packed = call.packed(), &indexed = call.indexed(), &indices = call.indices;
  for (size_t d = 0; d < packed.rank; ++d) {
    if (indices.rank != 1 && packed.size[d] != indices.size[d])
      return call.refuse(-1003, "%s: %s.size[%zu]=%zu must have same size as indices.size[%zu]=%zu%s", call.name,
                         call.packed_name(), d, packed.size[d], d, indices.size[d],
                         call.scatters ? "" : " if indices is not 1D");
    if (d != axis && packed.size[d] != indexed.size[d])
      return call.refuse(-1003, "%s: %s.size[%zu]=%zu must have same size as %s.size[%zu]=%zu", call.name,
                         call.packed_name(), d, packed.size[d], call.indexed_name(), d, indexed.size[d]);
  }
  return 0;
}

int apply_along_axis(const indexed_call& call, size_t axis) {
  const view &packed = call.packed(), &indexed = call.indexed(), &indices = call.indices;
  if (!call.scatters && indices.size[0] == 0) return 0;
  if (indices.rank != 1 && packed.rank + 1 == indices.rank + indexed.rank)
    return run(call, access_slices(call.tensors(), axis, 0, true), index_rule::wrap_or_reject,
               element_values::rounded);
  if (indices.rank != 1 && indices.rank != packed.rank)
    return call.refuse(-1003, "%s: indices must be a 1d array or have the same shape as %s", call.name,
                       call.packed_name());
  if (packed.rank != indexed.rank)
    return call.refuse(-1003, "%s: input and output tensors must have the same number of dimensions", call.name);
  if (axis >= indexed.rank) return call.refuse(-1003, "%s: axis %zu is no dimension of the tensor", call.name, axis);
  if (indices.rank == 1 && packed.size[axis] != indices.size[0])
    return call.refuse(-1003, "%s: %s.size[%zu]=%zu must have same size as indices.size[0]=%zu if indices is 1D",
                       call.name, call.packed_name(), axis, packed.size[axis], indices.size[0]);
  if (const int status = check_sizes(call, axis)) return status;
  return indices.rank == 1
             ? run(call, access_slices(call.tensors(), axis, 0, true), index_rule::wrap_or_reject,
                   element_values::copied)
             : run(call, access_elements(call.tensors(), axis), index_rule::reject, element_values::rounded);
}

// --- Tuples ----------------------------------------------------------------------------------------------------------

int apply_tuples(const indexed_call& call) {
  const view &packed = call.packed(), &indexed = call.indexed(), &indices = call.indices;
  if (!call.scatters && indices.size[0] == 0) return 0;
  const size_t last = indices.rank - 1, depth = indices.size[last];
  if (depth > indexed.rank)
    return call.refuse(-1003, "%s: indices.size[%zu]=%zu must be less than or equal to %s.ndim=%zu", call.name, last,
                       depth, call.indexed_name(), indexed.rank);
  text<100> actual, expected;
  bool fits = packed.rank == last + indexed.rank - depth;
  const auto list = [](text<100>& sizes, size_t size) { sizes.append("%s%zu", sizes.size() ? ", " : "", size); };
  for (size_t d = 0; d < packed.rank; ++d) list(actual, packed.size[d]);
  for (size_t d = 0; d < last + indexed.rank - depth; ++d) {
    const size_t size = d < last ? indices.size[d] : indexed.size[depth + d - last];
    list(expected, size);
    fits = fits && packed.size[d] == size;
  }
  if (!fits)
    return call.refuse(-1003,
                       "%s: %s tensor (shape [%s]) must have shape matching first n-1 dimensions of indices + shape of "
                       "any dimensions of %s not specified in final dimension of indices (i.e. [%s]).",
                       call.name, call.packed_name(), actual.c_str(), call.indexed_name(), expected.c_str());
  return run(call, access_tuples(call.tensors(), 0, true), index_rule::reject, element_values::copied);
}

}  // namespace

int gather_direct_apply(size_t axis, const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& indices,
                        const VELTNDArrayDescriptor& out) {
  indexed_call call{.name = "VELTGather"};
  const int status = prepare(call, VELTScatterModeUpdate, in, indices, out);
  return status ? status : apply_along_axis(call, axis);
}

int scatter_direct_apply(size_t axis, VELTScatterMode mode, const VELTNDArrayDescriptor& in,
                         const VELTNDArrayDescriptor& indices, const VELTNDArrayDescriptor& out) {
  indexed_call call{.name = "VELTScatter", .scatters = true};
  const int status = prepare(call, mode, in, indices, out);
  return status ? status : apply_along_axis(call, axis);
}

int gather_nd_direct_apply(const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& indices,
                           const VELTNDArrayDescriptor& out) {
  indexed_call call{.name = "VELTGatherND"};
  const int status = prepare(call, VELTScatterModeUpdate, in, indices, out);
  return status ? status : apply_tuples(call);
}

int scatter_nd_direct_apply(VELTScatterMode mode, const VELTNDArrayDescriptor& in,
                            const VELTNDArrayDescriptor& indices, const VELTNDArrayDescriptor& out) {
  indexed_call call{.name = "VELTScatterND", .scatters = true};
  const int status = prepare(call, mode, in, indices, out);
  return status ? status : apply_tuples(call);
}

}  // namespace velt
