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
  for (size_t k = 0; k < indices.rank; ++k)
    axes[k] = {indices.size[k], out.stride[k < vector_axis ? k : k + 1], indices.stride[k]};
  return plan_copy(std::span(axes).first(indices.rank));
}

template <class Index, class Element>
int write_on_values(const loop_nest<2>& index_nest, Element* out, const Index* indices, Element on_value,
                    size_t vector_size, ptrdiff_t vector_stride) {
  bool is_in_range = true;
  for_each_inner_loop(index_nest, all_runs(index_nest), [&](const auto& loop_offsets, size_t count) {
    const ptrdiff_t out_loop_stride = index_nest.rank ? index_nest.stride[0][0] : 0,
                    index_loop_stride = index_nest.rank ? index_nest.stride[1][0] : 0;
    for (size_t i = 0; is_in_range && i < count; ++i)
      for (size_t j = 0; j < index_nest.run_length; ++j) {
        const auto loop_index = static_cast<ptrdiff_t>(i), run_index = static_cast<ptrdiff_t>(j);
        const auto index =
            // a negative index becomes larger than any vector size, so the check below rejects it
            static_cast<size_t>(indices[loop_offsets[1] + loop_index * index_loop_stride + run_index]);
        if (!(is_in_range = index < vector_size)) return;
        out[loop_offsets[0] + loop_index * out_loop_stride + run_index +
            static_cast<ptrdiff_t>(index) * vector_stride] = on_value;
      }
  });
  return is_in_range ? 0 : index_out_of_range;
}

template <class Index>
int write_on_values(const loop_nest<2>& index_nest, const view& out, const void* indices, uint32_t on_value,
                    size_t axis) {
  const auto write_on_value_as = [&]<class Element>(Element value) {
    return write_on_values(index_nest, static_cast<Element*>(out.data), static_cast<const Index*>(indices), value,
                           out.size[axis], out.stride[axis]);
  };
  switch (element_bytes(out.data_type)) {
    case 1: return write_on_value_as(static_cast<uint8_t>(on_value));
    case 2: return write_on_value_as(static_cast<uint16_t>(on_value));
    default: return write_on_value_as(on_value);
  }
}

QEF::shape shape_of(const view& tensor) { return QEF::shape::of(std::span(tensor.size, tensor.rank)); }

}  // namespace

int execute_one_hot_op(const OpCall& call, const view& out, const view& indices) {
  const auto& params = op_params<velt_graph_one_hot_params>(call);
  const auto axis = static_cast<size_t>(params.axis);
  int64_t vector_size = params.one_hot_vector_size;
  if (params.size_from_input && !read_ints(call.context, call.input(1), {&vector_size, 1})) return -1;
  QEF::shape expected_shape;
  if (vector_size < 1 ||
      !QEF::shape_rules::one_hot(shape_of(indices), vector_size, params.axis, expected_shape).empty() ||
      expected_shape != shape_of(out))
    return -1;
  fill_view(out, &params.off_value, params.single_thread);
  int status = -1;
  dispatch_by_type(indices.data_type, [&]<class T>(std::type_identity<T>) {
    if constexpr (std::integral<T>)
      status = write_on_values<T>(plan_index_nest(out, indices, axis), out, indices.data, params.on_value, axis);
  });
  return status;
}

int deduce_one_hot_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_one_hot_params>(call);
  int64_t vector_size = params.one_hot_vector_size;
  if (params.size_from_input) {
    if (!call.are_input_values_known(1)) return mark_sizes_unknown(call);
    if (!call.read_input_ints(1, {&vector_size, 1})) return -1;
  }
  QEF::shape result;
  const std::string error_text =
      vector_size < 1 ? "one_hot_vector_size needs to be positive"
                      : std::string(QEF::shape_rules::one_hot(input_sizes(call), vector_size, params.axis, result));
  return write_output_shape(call, error_text, result);
}

}  // namespace velt
