// Operators of attention.
#include "frontend/readers/readers.h"
#include "ops/attention/sdpa_op.h"

namespace velt::graph_compiler {
namespace {

void read_mask(Reading<op::sdpa>& reading) {
  if (reading.source.IsParameterSet("attn_mask")) reading.input("attention_mask", "attn_mask");
}

// The products of queries and keys have a tensor of their own.
void add_scores(Reading<op::sdpa>& reading) {
  const Tensor &query = *reading->input("query"), &key = *reading->input("key");
  if (query.rank() < 2 || key.rank() < 2) reading.fail("query and key must have 2 dimensions at least");
  auto scores = std::make_unique<Tensor>("for(op = " + reading->output("output")->name() + " gemm_intermediate");
  scores->data_type = query.data_type;
  auto shape = query.shape;
  shape.back() = key.shape[key.rank() - 2];
  scores->set_shape(shape);
  reading->set_output("gemm_intermediate", reading.context.add_tensor(std::move(scores)));
}

}  // namespace

ReaderRows attention_readers() {
  return {{"scaled_dot_product_attention", reads<op::sdpa>(in("key", "key"), in("query", "query"), in("value", "value"),
                                                           read_mask, out(), add_scores)}};
}

}  // namespace velt::graph_compiler
