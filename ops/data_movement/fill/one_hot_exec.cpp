#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/copy_plan.h"
#include "ops/data_movement/fill/fill_exec.h"
#include "ops/data_movement/fill/records.h"
#include "qef/shape_rules.h"

namespace velt {
namespace {

// The copy of the indices to the first elements of their vectors: every element then moves on by its value.
loop_nest<2> plan_places(const view& to, const view& indices, size_t vector_axis) {
  axis axes[max_rank];
  for (size_t k = 0; k < indices.rank; ++k)
    axes[k] = {indices.size[k], to.stride[k < vector_axis ? k : k + 1], indices.stride[k]};
  return plan_copy(std::span(axes).first(indices.rank));
}

template <class Index, class Element>
int mark_places(const loop_nest<2>& places, Element* to, const Index* indices, Element mark, size_t length,
                ptrdiff_t step) {
  bool inside = true;
  for_each_inner_loop(places, all_runs(places), [&](const auto& offset, size_t count) {
    const ptrdiff_t next = places.rank ? places.stride[0][0] : 0, next_index = places.rank ? places.stride[1][0] : 0;
    for (size_t i = 0; inside && i < count; ++i)
      for (size_t j = 0; j < places.run_length; ++j) {
        const auto at = static_cast<ptrdiff_t>(i), within = static_cast<ptrdiff_t>(j);
        const auto index = static_cast<size_t>(indices[offset[1] + at * next_index + within]);    // below 0: huge
        if (!(inside = index < length)) return;
        to[offset[0] + at * next + within + static_cast<ptrdiff_t>(index) * step] = mark;
      }
  });
  return inside ? 0 : index_out_of_range;
}

template <class Index>
int mark_places(const loop_nest<2>& places, const view& to, const void* indices, uint32_t mark, size_t axis) {
  const auto with = [&]<class Element>(Element element) {
    return mark_places(places, static_cast<Element*>(to.data), static_cast<const Index*>(indices), element,
                       to.size[axis], to.stride[axis]);
  };
  switch (element_bytes(to.data_type)) {
    case 1: return with(static_cast<uint8_t>(mark));
    case 2: return with(static_cast<uint16_t>(mark));
    default: return with(mark);
  }
}

QEF::shape sizes_of(const view& tensor) { return QEF::shape::of(std::span(tensor.size, tensor.rank)); }

}  // namespace

int execute_one_hot_op(const OpCall& call, const view& to, const view& indices) {
  const auto& record = op_params<velt_graph_one_hot_params>(call);
  const auto axis = static_cast<size_t>(record.axis);
  int64_t length = record.one_hot_vector_size;
  if (record.size_from_input && !read_ints(call.context, call.input(1), {&length, 1})) return -1;
  QEF::shape wanted;
  if (length < 1 ||
      !QEF::shape_rules::one_hot(sizes_of(indices), length, record.axis, wanted).empty() || wanted != sizes_of(to))
    return -1;
  fill_view(to, &record.off_value, record.single_thread);
  int result = -1;
  with_type(indices.data_type, [&]<class T>(std::type_identity<T>) {
    if constexpr (std::integral<T>)
      result = mark_places<T>(plan_places(to, indices, axis), to, indices.data, record.on_value, axis);
  });
  return result;
}

int deduce_one_hot_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_one_hot_params>(call);
  int64_t length = record.one_hot_vector_size;
  if (record.size_from_input) {
    if (!call.has_values(1)) return leave_unknown(call);
    if (!call.ints(1, {&length, 1})) return -1;
  }
  QEF::shape result;
  const std::string complaint =
      length < 1 ? "one_hot_vector_size needs to be positive"
                 : std::string(QEF::shape_rules::one_hot(input_sizes(call), length, record.axis, result));
  return write_sizes(call, complaint, result);
}

}  // namespace velt
