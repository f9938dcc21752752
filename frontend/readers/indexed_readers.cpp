// Converts gathers and scatters of a model to the compiler's operations.
#include "frontend/readers/readers.h"
#include "ops/data_movement/indexed/indexed_op.h"

namespace velt::graph_compiler {
namespace {

// Reads whether the operation must check its indices. The opsets tza15 and tza16 don't have this attribute.
template <class Op> void read_index_validation(OperationParser<Op>& parser) {
  const std::string_view opset = parser.opsets.opset_of(parser.qef_op).GetName();
  if (opset == "tza15" || opset == "tza16") return;
  // Without the attribute, `check` keeps the value it already has, so an absent attribute is not
  // the same as an explicit false, which sets `index_check::off`.
  if (!parser.find_constant_value("validate_indices")) return;
  const bool must_check = parser.template read_constant<bool>("validate_indices");
  parser->check = must_check ? index_check::on : index_check::off;
}

// The form `tuples` takes no axis, so `axis` stays untouched there. For the other forms, the rank
// comes from the operation's own "input", which must therefore be bound before this step.
template <class Op> void read_indexed_axis(OperationParser<Op>& parser) {
  if (parser->form != index_form::tuples)
    parser->axis = int32_t(parser.read_axis("axis", parser->input("input")->rank()));
}

void read_batch_dims(OperationParser<op::gather>& parser) {
  // Only tza15 is excluded here, so a tza16 gather can have `batch_dims` although its index
  // validation is skipped. An absent argument gives 0.
  const bool supports_batch_dims = parser.opsets.opset_of(parser.qef_op).GetName() != "tza15";
  if (supports_batch_dims && parser->form != index_form::elements)
    parser->batch_dims = parser.read_constant<int32_t>("batch_dims", 0);
}

void read_scatter_mode(OperationParser<op::scatter>& parser) {
  static constexpr NamedCode modes[] = {{"update", VELTScatterModeUpdate}, {"add", VELTScatterModeAdd},
                                        {"sub", VELTScatterModeSub},       {"mul", VELTScatterModeMul},
                                        {"div", VELTScatterModeDiv},       {"max", VELTScatterModeMax},
                                        {"min", VELTScatterModeMin}};
  // The default depends on the form: without "mode", `slices` overwrites elements with the
  // updates, while the other forms add to them.
  const std::string default_mode = parser->form == index_form::slices ? "update" : "add";
  const std::string name = parser.read_constant("mode", default_mode);
  const uint32_t mode = find_code(modes, name);
  // An unlisted name must stop here, or `no_code` would be stored as the mode.
  if (mode == no_code) fail_reading("Scatter mode: " + name + " not supported");
  parser->mode = mode;
}

}  // namespace

NamedReaders indexed_readers() {
  NamedReaders readers;
  add_readers(readers, {"gather", "gather_along_axis", "gather_nd"},
              make_reader<op::gather>(store_input("input", "x"), store_input("indices", "indices"),
                                      read_indexed_axis<op::gather>, read_batch_dims, read_index_validation<op::gather>,
                                      store_output()));
  // The model's "data" is bound as "input", the name that `read_indexed_axis` looks up, so gathers
  // and scatters can share that step. It has to stay behind this binding.
  add_readers(readers, {"scatter", "scatter_along_axis", "scatter_nd"},
              make_reader<op::scatter>(store_input("input", "data"), store_input("indices", "indices"),
                                       store_input("updates", "updates"), read_indexed_axis<op::scatter>,
                                       read_scatter_mode, read_index_validation<op::scatter>, store_output()));
  return readers;
}

}  // namespace velt::graph_compiler
