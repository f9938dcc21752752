// Operators that move by index.
#include "frontend/readers/readers.h"
#include "ops/data_movement/indexed/indexed_op.h"

namespace velt::graph_compiler {
namespace {

// The newer opsets say whether indices are checked.
template <class Op> void read_check(Reading<Op>& reading) {
  const std::string_view opset = reading.names.opset_of(reading.source).GetName();
  if (opset == "tza15" || opset == "tza16" || !reading.value("validate_indices")) return;
  reading->check = reading.template constant<bool>("validate_indices", false) ? index_check::on : index_check::off;
}

template <class Op> void read_axis(Reading<Op>& reading) {
  if (reading->form != index_form::tuples)
    reading->axis = int32_t(reading.axis("axis", reading->input("input")->rank(), 0));
}

void read_batch_dims(Reading<op::gather>& reading) {
  const bool has_batches = reading.names.opset_of(reading.source).GetName() != "tza15";
  if (has_batches && reading->form != index_form::elements)
    reading->batch_dims = reading.constant<int32_t>("batch_dims", 0);
}

void read_mode(Reading<op::scatter>& reading) {
  static constexpr NamedCode modes[] = {{"update", VELTScatterModeUpdate}, {"add", VELTScatterModeAdd},
                                         {"sub", VELTScatterModeSub},       {"mul", VELTScatterModeMul},
                                         {"div", VELTScatterModeDiv},       {"max", VELTScatterModeMax},
                                         {"min", VELTScatterModeMin}};
  const std::string name =
      reading.constant<std::string>("mode", reading->form == index_form::slices ? "update" : "add");
  reading->mode = code_of_name(modes, name, 0);
  if (reading->mode == 0) reading.fail("Scatter mode: " + name + " not supported");
}

}  // namespace

ReaderRows indexed_readers() {
  ReaderRows rows;
  add_rows(rows, {"gather", "gather_along_axis", "gather_nd"},
           reads<op::gather>(in("input", "x"), in("indices", "indices"), read_axis<op::gather>, read_batch_dims,
                             read_check<op::gather>, out()));
  add_rows(rows, {"scatter", "scatter_along_axis", "scatter_nd"},
           reads<op::scatter>(in("input", "data"), in("indices", "indices"), in("updates", "updates"),
                              read_axis<op::scatter>, read_mode, read_check<op::scatter>, out()));
  return rows;
}

}  // namespace velt::graph_compiler
