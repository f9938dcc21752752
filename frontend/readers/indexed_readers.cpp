// Readers of gathers and scatters.
#include "frontend/readers/readers.h"
#include "ops/data_movement/indexed/indexed_op.h"

namespace velt::graph_compiler {
namespace {

// In newer opsets, an attribute tells whether indices are checked.
template <class Op> void read_check(OperationParser<Op>& parser) {
  const std::string_view opset = parser.names.opset_of(parser.source).GetName();
  if (opset == "tza15" || opset == "tza16" || !parser.value("validate_indices")) return;
  parser->check = parser.template constant<bool>("validate_indices", false) ? index_check::on : index_check::off;
}

template <class Op> void read_axis(OperationParser<Op>& parser) {
  if (parser->form != index_form::tuples)
    parser->axis = int32_t(parser.axis("axis", parser->input("input")->rank(), 0));
}

void read_batch_dims(OperationParser<op::gather>& parser) {
  const bool has_batches = parser.names.opset_of(parser.source).GetName() != "tza15";
  if (has_batches && parser->form != index_form::elements)
    parser->batch_dims = parser.constant<int32_t>("batch_dims", 0);
}

void read_mode(OperationParser<op::scatter>& parser) {
  static constexpr NamedCode modes[] = {{"update", VELTScatterModeUpdate}, {"add", VELTScatterModeAdd},
                                         {"sub", VELTScatterModeSub},       {"mul", VELTScatterModeMul},
                                         {"div", VELTScatterModeDiv},       {"max", VELTScatterModeMax},
                                         {"min", VELTScatterModeMin}};
  const std::string name =
      parser.constant<std::string>("mode", parser->form == index_form::slices ? "update" : "add");
  parser->mode = find_code(modes, name, 0);
  if (parser->mode == 0) parser.fail("Scatter mode: " + name + " not supported");
}

}  // namespace

ReaderRows indexed_readers() {
  ReaderRows rows;
  add_rows(rows, {"gather", "gather_along_axis", "gather_nd"},
           make_reader<op::gather>(in("input", "x"), in("indices", "indices"), read_axis<op::gather>, read_batch_dims,
                                   read_check<op::gather>, out()));
  add_rows(rows, {"scatter", "scatter_along_axis", "scatter_nd"},
           make_reader<op::scatter>(in("input", "data"), in("indices", "indices"), in("updates", "updates"),
                                    read_axis<op::scatter>, read_mode, read_check<op::scatter>, out()));
  return rows;
}

}  // namespace velt::graph_compiler
