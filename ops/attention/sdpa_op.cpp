#include "ops/attention/sdpa_op.h"

#include "foundation/element.h"
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "ops/activation/activation_op.h"
#include "ops/arithmetic/binary_op.h"
#include "ops/attention/records.h"
#include "ops/matmul/matmul_op.h"

#include <cmath>

namespace velt::graph_compiler::op {
namespace {

std::unique_ptr<TensorConstant> make_scale_constant(VELTDataType type, double scale) {
  if (type == VELTDataTypeFloat32) {
    const auto value = static_cast<float>(scale);
    return TensorConstant::make_fp32("scaling_tensor", std::span(&value, 1));
  }
  const half value = to_half(scale);
  return TensorConstant::make_fp16("scaling_tensor", std::span(&value, 1));
}

using named_inputs = std::initializer_list<std::pair<const char*, Tensor*>>;

// Creates the operations that replace an `sdpa` operation.
class sdpa_expansion {
 public:
  explicit sdpa_expansion(const Operation& source) : source_(source), graph_(*source.owner) {}

  void set_up_operation(Operation& op, const char* kind, named_inputs inputs) const {
    op.kind = kind;
    op.type = std::string("velt_internal.") + kind;
    op.location = source_.location;
    for (const auto& [name, tensor] : inputs) op.set_input(name, tensor);
  }

  // Adds an operation to the graph, and returns its output, a new tensor with the shape and type of `prototype`.
  Tensor* add_operation(std::unique_ptr<Operation> op, const char* kind, named_inputs inputs, const Tensor& prototype,
                        const char* output_name) const {
    set_up_operation(*op, kind, inputs);
    Tensor* const result = add_tensor_like(graph_, prototype, output_name);
    op->set_output("output", result);
    graph_.add_operation(std::move(op));
    return result;
  }

  Tensor* multiply_by_constant(Tensor* x, double factor, const char* output_name) const {
    Tensor* const constant = graph_.add_tensor(make_scale_constant(x->data_type, factor));
    return add_operation(std::make_unique<binary_arithmetic>("mul"), "binary_arithmetic",
                         {{"input0", x}, {"input1", constant}}, *x, output_name);
  }

 private:
  const Operation& source_;
  Subgraph& graph_;
};

}  // namespace

std::string sdpa::to_string() const {
  return output("output")->name() + " = sdpa(key=" + input("key")->name() + ", query=" + input("query")->name() +
         ", value=" + input("value")->name() + ")";
}

// Checks the types of the operands. Returns 0, or -1 after logging an error.
int sdpa::validate() {
  const Tensor *query = input("query"), *key = input("key"), *mask = find_input("attention_mask");
  const VELTDataType type = output("output")->data_type;
  const auto fail = [&](uint32_t level, const char* text) {
    reject(*this, level, text);
    return -1;
  };
  if (key->data_type != query->data_type || key->data_type != input("value")->data_type)
    return fail(error, "sdpa got different data types for k,q,v");
  if (mask && mask->data_type == VELTDataTypeBoolean)
    return fail(unsupported, "currently sdpa does not support bool");
  // bf16 is rejected, too, although the message lists it.
  if (type != VELTDataTypeFloat16 && type != VELTDataTypeFloat32)
    return fail(unsupported, "sdpa only supports fp16, bf16, and fp32 operands");
  if (type != key->data_type || (mask && mask->data_type != type))
    return fail(unsupported, "sdpa requires input and output types to match");
  if (query->shape.back() <= 0) return fail(unsupported, "sdpa needs a query whose last size is known");
  return 0;
}

bool sdpa::has_vxa_kernel() const {
  const Tensor* query = input("query");
  return output("output")->data_type == VELTDataTypeFloat16 && query->shape[query->rank() - 2] <= 1 &&
         get_target_hardware(target_of(*this)).vxa_generation >= 3;
}

// Replaces this operation by separate ones: softmax(query * transposed key * scale + mask) * value, with the scale 1 /
// sqrt(length of a query). `expansion.add_operation` adds an operation and returns its result, which has the type and
// shape of `score_prototype`. The last argument is the name of this result.
//
// When the graph runs, `match_attention` finds these operations, and expects them in this order.
bool sdpa::apply_fusion() {
  const sdpa_expansion expansion(*this);
  const Tensor& score_prototype = *find_output("gemm_intermediate");
  Tensor* query = input("query");
  double scale = 1 / std::sqrt(static_cast<double>(query->shape.back()));
  // In fp16, the product of queries and keys can overflow although the scaled scores don't. So the queries are
  // multiplied by the power of two in the scale first. This is exact except for subnormal numbers.
  const bool can_overflow =
      query->data_type == VELTDataTypeFloat16 && get_target_hardware(target_of(*this)).vxa_generation == 0;
  if (can_overflow) {
    const double power_of_two = std::exp2(std::floor(std::log2(scale)));
    query = expansion.multiply_by_constant(query, power_of_two, "sq");
    scale /= power_of_two;
  }

  auto score_matmul = std::make_unique<matmul>();
  score_matmul->transpose_y = true;
  Tensor* scores = expansion.add_operation(std::move(score_matmul), "matmul",
                                           {{"input0", query}, {"input1", input("key")}}, score_prototype, "qkt");
  if (scale != 1) scores = expansion.multiply_by_constant(scores, scale, "sqkt");
  if (Tensor* mask = find_input("attention_mask"))
    scores = expansion.add_operation(std::make_unique<binary_arithmetic>("add"), "binary_arithmetic",
                                     {{"input0", scores}, {"input1", mask}}, score_prototype, "attn_wt");
  auto softmax_op = std::make_unique<softmax>();
  softmax_op->axis = scores->rank() - 1;
  Tensor* const weights =
      expansion.add_operation(std::move(softmax_op), "softmax", {{"input", scores}}, score_prototype, "soft_wt");
  auto output_matmul = std::make_unique<matmul>();
  expansion.set_up_operation(*output_matmul, "matmul", {{"input0", weights}, {"input1", input("value")}});
  replace_producer(std::move(output_matmul), "output", output("output"));
  return true;
}

int sdpa::finalize_kernel(TargetUnit) {
  constexpr int64_t bytes_per_element = 508;
  set_output("scratch", add_scratch_tensor(*owner, "scratch(for:" + output("output")->name() + ")",
                                           input("query")->shape.back() * bytes_per_element));
  return 0;
}

int sdpa::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  builder.add_operation(make_kernel_call(*this, ir_tensors, KERNEL_SDPA_VXA3,
                                         {"output", "gemm_intermediate", "scratch?"},
                                         {"key", "query", "value", "attention_mask?"}));
  return 0;
}

}  // namespace velt::graph_compiler::op
