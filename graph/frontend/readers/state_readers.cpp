// Operators that read and write what a function keeps from run to run.
#include "graph/frontend/readers/readers.h"
#include "ops/data_movement/copy_op.h"

namespace velt::graph_compiler {
namespace {

MutableTensor& read_state_argument(Reading<op::copy>& reading) {
  if (reading.context.get_options().state_mode == StateMode::disabled)
    reading.fail("state support is disabled", MessageLevel::unsupported);
  Tensor* input = read_tensor_argument(reading.context, reading.source, "input");
  if (!input) reading.fail("Failed to parse input argument");
  MutableTensor* state = input->as_mutable();
  if (!state) reading.fail("input must be a state variable");
  if (state->layout.is_interleaved()) reading.fail("interleaved states are not supported", MessageLevel::unsupported);
  return *state->newest();
}

void read_state(Reading<op::copy>& reading) {
  reading->set_input("input", &read_state_argument(reading));
  reading.output("output");
}

// Every write makes a new version of the state, after all who read the one before.
int parse_write_state(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return attempt(context, source, [&] {
    Reading<op::copy> reading(context, source, names);
    MutableTensor& before = read_state_argument(reading);
    reading.input("input", "data");
    Subgraph& block = context.subgraph();
    // Nothing that a block returns would depend on the write.
    if (block.parent)
      reading.fail("write_state is not supported inside of cond and while_loop", MessageLevel::unsupported);
    reading->set_output("output", before.add_version());
    const std::vector<Operation*> readers = block.users_of(&before).snapshot();
    Operation* write = reading.op.get();
    const int result = reading.finish();
    write->add_order_after(&before);
    for (const Operation* reader : readers)
      if (!reader->outputs().empty()) write->add_order_after(reader->outputs().begin()->second);
    return result;
  });
}

}  // namespace

ReaderRows state_readers() { return {{"read_state", reads<op::copy>(read_state)}, {"write_state", parse_write_state}}; }

}  // namespace velt::graph_compiler
