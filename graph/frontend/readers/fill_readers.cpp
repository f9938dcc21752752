// Operators that make tensors from numbers and from the shapes and places of others.
#include "graph/frontend/readers/readers.h"
#include "ops/data_movement/shape_op.h"

namespace velt::graph_compiler {
namespace {

// Sizes that are known become a constant, not an operation.
int parse_shape(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return attempt(context, source, [&] {
    Reading<op::shape> reading(context, source, names);
    const Tensor& measured = reading.input("input", "x");
    const Tensor& sizes = reading.output("output");
    if (measured.has_dynamic_shape()) return reading.finish();
    context.add_tensor(op::shape::known_sizes(measured, sizes));
    return 0;
  });
}

}  // namespace

ReaderRows fill_readers() {
  return {{"shape", parse_shape}};
}

}  // namespace velt::graph_compiler
