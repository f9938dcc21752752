#include "graph/frontend/readers/readers.h"
#include "ops/data_movement/copy_op.h"

namespace velt::graph_compiler {

// The type and shape of the result say what each of these does.
ReaderRows copy_readers() {
  ReaderRows rows;
  add_rows(rows, {"cast", "identity"}, reads<op::copy>(in("input", "x"), out()));
  return rows;
}

}  // namespace velt::graph_compiler
