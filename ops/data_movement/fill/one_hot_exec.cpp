#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/copy_plan.h"
#include "ops/data_movement/fill/fill_exec.h"
#include "ops/data_movement/fill/records.h"
#include "qef/shape_rules.h"

namespace velt {
namespace {

// Returns a loop nest over all indices. Its offsets in `out` refer to the first element of the one-hot vector of each
// index.
loop_nest<2> plan_index_nest(const view& out, const view& indices, size_t vector_axis) {
  copy_axis axes[max_rank];
  for (size_t k = 0; k < indices.rank; ++k) {
    const size_t out_axis = k < vector_axis ? k : k + 1;
    axes[k] = {.size = indices.size[k], .out_stride = out.stride[out_axis], .in_stride = indices.stride[k]};
  }
  return plan_copy(std::span(axes).first(indices.rank));
}

// The `on_value` of one-hot vectors, and their size and stride.
template <class Element> struct one_hot_vector { Element on_value; size_t size; ptrdiff_t stride; };

// Writes the `on_value` of `count` successive indices, whose one-hot vectors begin at successive elements of `out`.
// Stops and returns false at the first index that is out of range.
template <class Index, class Element>
bool write_run_of_on_values(Element* out, const Index* indices, size_t count, one_hot_vector<Element> vector) {
  for (size_t i = 0; i < count; ++i) {
    const auto index = static_cast<size_t>(indices[i]);  // a negative index becomes larger than any vector size
    if (index >= vector.size) return false;
    out[static_cast<ptrdiff_t>(i) + static_cast<ptrdiff_t>(index) * vector.stride] = vector.on_value;
  }
  return true;
}

// Writes the `on_value` of all one-hot vectors, each at the position that its index selects. `index_nest` is the loop
// nest over the indices. Its operands are the first element of each vector in the output, and the indices. `vector` has
// the `on_value`, and the size and stride of a vector. Returns `index_out_of_range` after the first invalid index, and
// otherwise 0.
template <class Index, class Element>
int write_on_values(const loop_nest<2>& index_nest, Element* out, const Index* indices,
                    one_hot_vector<Element> vector) {
  bool is_in_range = true;
  for_each_inner_loop(index_nest, all_runs(index_nest), [&](const auto& loop_offsets, size_t run_count) {
    Element* out_run = out + loop_offsets[0];
    const Index* index_run = indices + loop_offsets[1];
    for (size_t i = 0; i < run_count && is_in_range; ++i) {
      is_in_range = write_run_of_on_values(out_run, index_run, index_nest.run_length, vector);
      out_run += index_nest.stride[0][0];
      index_run += index_nest.stride[1][0];
    }
  });
  return is_in_range ? 0 : index_out_of_range;
}

template <class Index>
int write_on_values(const loop_nest<2>& index_nest, const view& out, const void* indices, uint32_t on_value,
                    size_t axis) {
  const auto write_on_value_as = [&]<class Element>(Element value) {
    const one_hot_vector<Element> vector = {.on_value = value, .size = out.size[axis], .stride = out.stride[axis]};
    return write_on_values(index_nest, static_cast<Element*>(out.data), static_cast<const Index*>(indices), vector);
  };
  switch (element_bytes(out.data_type)) {
    case 1: return write_on_value_as(static_cast<uint8_t>(on_value));
    case 2: return write_on_value_as(static_cast<uint16_t>(on_value));
    default: return write_on_value_as(on_value);
  }
}

}  // namespace

// Writes a one-hot vector for each index, along dimension `axis` of the output. Fills the output with `off_value`, and
// then writes `on_value` at the position in each vector that the index selects. The length of the vectors is a
// parameter, or the second input.
int execute_one_hot_op(const OpCall& call, const view& out, const view& indices) {
  const auto& params = op_params<velt_graph_one_hot_params>(call);
  const auto vector_size = params.size_from_input ? read_int_input(call, 1) : params.one_hot_vector_size;
  if (!vector_size || *vector_size < 1) return -1;
  QEF::shape expected_shape;
  const auto error_text = QEF::shape_rules::one_hot(shape_of(indices), *vector_size, params.axis, expected_shape);
  if (!error_text.empty() || expected_shape != shape_of(out)) return -1;

  fill_view(out, &params.off_value, params.single_thread);
  const auto axis = static_cast<size_t>(params.axis);
  int status = -1;
  dispatch_by_type(indices.data_type, [&]<class T>(std::type_identity<T>) {
    if constexpr (std::integral<T>)
      status = write_on_values<T>(plan_index_nest(out, indices, axis), out, indices.data, params.on_value, axis);
  });
  return status;
}

int deduce_one_hot_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_one_hot_params>(call);
  if (params.size_from_input && !call.are_input_values_known(1)) return mark_sizes_unknown(call);
  const auto vector_size = params.size_from_input ? read_int_input(call, 1) : params.one_hot_vector_size;
  if (!vector_size) return -1;
  if (*vector_size < 1) return write_output_shape(call, "one_hot_vector_size needs to be positive", {});
  return infer_output_shape(call, QEF::shape_rules::one_hot, input_sizes(call), *vector_size, params.axis);
}

}  // namespace velt
