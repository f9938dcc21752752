// Converts attention operators of a model to the compiler's operations.
#include "frontend/readers/readers.h"
#include "ops/attention/sdpa_op.h"

namespace velt::graph_compiler {
namespace {

void read_attention_mask(OperationParser<op::sdpa>& parser) {
  if (parser.qef_op.IsParameterSet("attn_mask")) parser.read_input("attention_mask", "attn_mask");
}

// Adds a scratch tensor for the attention scores, the product of queries and transposed keys.
void add_scores_tensor(OperationParser<op::sdpa>& parser) {
  const Tensor& query = *parser->input("query");
  const Tensor& key = *parser->input("key");
  if (query.rank() < 2 || key.rank() < 2) fail_reading("query and key must have 2 dimensions at least");
  auto scores = std::make_unique<Tensor>("for(op = " + parser->output("output")->name() + " gemm_intermediate");
  scores->data_type = query.data_type;
  const int64_t key_count = key.shape[key.rank() - 2];
  size_list shape = query.shape;
  shape.back() = key_count;
  scores->set_shape(std::move(shape));
  parser->set_output("gemm_intermediate", parser.context.add_tensor(std::move(scores)));
}

}  // namespace

NamedReaders attention_readers() {
  return {
      {"scaled_dot_product_attention",
       make_reader<op::sdpa>(store_input("key", "key"), store_input("query", "query"), store_input("value", "value"),
                             read_attention_mask, store_output(), add_scores_tensor)}};
}

}  // namespace velt::graph_compiler
