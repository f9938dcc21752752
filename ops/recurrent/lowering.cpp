#include "graph/compiler/pattern.h"
#include "graph/compiler/rewrite.h"
#include "ops/arithmetic/binary_op.h"
#include "ops/control/control_op.h"
#include "ops/data_movement/indexed/list_op.h"
#include "ops/matmul/matmul_op.h"
#include "ops/quantization/affine_dequantize_op.h"
#include "ops/recurrent/recurrent_op.h"

namespace velt::graph_compiler::op {
namespace {

const affine_dequantize* find_weight_dequantization(const recurrent& op, const char* name) {
  const Tensor* weights = op.input(name);
  return weights->owner == op.owner ? producer_of<affine_dequantize>(weights) : nullptr;
}

// Replaces an LSTM layer by a while loop over its steps. The names of new tensors contain that of the layer's output.
class lstm_loop_builder {
 public:
  explicit lstm_loop_builder(recurrent& layer) : layer_(layer), outer_block_(*layer.owner) {}

  void build() {
    const Tensor& x = *layer_.input("input");
    const int64_t steps = x.shape[0], batch = x.shape[1], units = layer_.input("weight_hh")->shape[1];
    auto loop = make_operation<while_loop>("while_loop");
    loop->cond_block = add_block();
    loop->body_block = add_block();

    Tensor* const output_list = add_tensor(outer_block_, "input_output_list", {steps, batch, units}, x.data_type);
    auto empty_list = make_operation<make_list>("make_list");
    empty_list->init_length = static_cast<int32_t>(steps);
    empty_list->elem_shape = {static_cast<int32_t>(batch), static_cast<int32_t>(units)};
    add_operation(outer_block_, std::move(empty_list), {}, {{"output", output_list}});
    Tensor* const projections = add_int8_matmul(outer_block_, layer_.input("input"), "weight_ih", "matmul_ih_output",
                                                {steps, batch, 4 * units});

    Tensor* const counter = add_tensor(outer_block_, "output_counter", {}, VELTDataTypeInt32);
    loop->set_input("loop_var0", add_constant(outer_block_, "zero", 0));
    loop->set_input("loop_var1", output_list);
    loop->set_input("loop_var2", layer_.input("initial_h"));
    loop->set_input("loop_var3", layer_.input("initial_c"));
    loop->set_output("output0", counter);
    // The loop writes its results directly to the outputs of the layer.
    Tensor* const results[] = {layer_.output("output"), layer_.output("last_h"), layer_.output("last_c")};
    for (size_t i = 0; i < 3; ++i)
      outer_block_.take_over_output(results[i], loop.get(), numbered_name("output", i + 1));

    build_condition(*loop, counter, static_cast<int32_t>(steps));
    build_body(*loop, counter, projections, results);
    bind_captured_tensors(*loop, {loop->cond_block, loop->body_block});
    for (Subgraph* block : {loop->cond_block, loop->body_block}) add_outputs_sink(*block);
    outer_block_.add_operation(std::move(loop));
  }

 private:
  using bindings = std::initializer_list<std::pair<const char*, Tensor*>>;

  Subgraph* add_block() {
    outer_block_.children.push_back(std::make_unique<Subgraph>(&outer_block_));
    outer_block_.children.back()->is_control_flow_body = true;
    return outer_block_.children.back().get();
  }
  std::string make_name(const char* role) const {
    return std::string("lstm_while_loop_") + role + "(" + layer_.output("output")->name() + ")";
  }
  Tensor* add_tensor(Subgraph& block, const char* role, size_list shape, VELTDataType type) {
    auto tensor = std::make_unique<Tensor>(make_name(role));
    tensor->set_shape(shape);
    tensor->data_type = type;
    return block.add_tensor(std::move(tensor));
  }
  Tensor* add_constant(Subgraph& block, const char* role, int32_t value) {
    auto constant = TensorConstant::make_int32(make_name(role), {&value, 1});
    constant->set_shape({});
    return block.add_tensor(std::move(constant));
  }
  template <class Op, class... Arguments>
  std::unique_ptr<Op> make_operation(const char* kind, Arguments... arguments) const {
    return make_internal_op<Op>(kind, layer_.location, arguments...);
  }
  static void add_operation(Subgraph& block, std::unique_ptr<Operation> op, bindings inputs, bindings outputs) {
    for (const auto& [name, tensor] : inputs) op->set_input(name, tensor);
    for (const auto& [name, tensor] : outputs) op->set_output(name, tensor);
    block.add_operation(std::move(op));
  }

  // Adds a matrix product with int8 weights [N, K]: they have a row for each column of the result.
  Tensor* add_int8_matmul(Subgraph& block, Tensor* x, const char* weights_name, const char* result_role,
                          size_list shape) {
    const affine_dequantize& dequantize_op = *find_weight_dequantization(layer_, weights_name);
    auto product = make_operation<matmul>("matmul");
    product->transpose_y = product->int8_weights = true;
    product->preset_kernel_id = KERNEL_MATMUL_WITH_AFFINE_QUANTIZE_WEIGHT;
    Tensor* const result = add_tensor(block, result_role, shape, x->data_type);
    add_operation(block, std::move(product),
                  {{"input0", x},
                   {"input1", dequantize_op.input("quantized_data")},
                   {"zero_point", dequantize_op.input("zero_point")},
                   {"scale", dequantize_op.input("scale")}},
                  {{"output", result}});
    return result;
  }

  void build_condition(while_loop& loop, Tensor* counter, int32_t steps) {
    Subgraph& block = *loop.cond_block;
    loop.cond_var = add_tensor(block, "bool", {}, VELTDataTypeBoolean);
    add_operation(block, make_operation<binary_relational>("less", "less"),
                  {{"input0", counter}, {"input1", add_constant(block, "max", steps)}}, {{"output", loop.cond_var}});
    block.outputs = {loop.cond_var};
  }

  void build_body(while_loop& loop, Tensor* counter, Tensor* projections, Tensor* const (&results)[3]) {
    Subgraph& block = *loop.body_block;
    const auto& [output_list, h, c] = results;
    const auto add_similar_tensor = [&](const char* role, const Tensor& tensor) {
      return add_tensor(block, role, tensor.shape, tensor.data_type);
    };
    Tensor *const next_counter = add_similar_tensor("body_output_counter", *counter),
                  *const next_list = add_similar_tensor("body_output_output_list", *output_list),
                  *const next_h = add_similar_tensor("body_output_next_h", *h),
                  *const next_c = add_similar_tensor("body_output_next_c", *c);
    add_operation(block, make_operation<binary_arithmetic>("add", "add"),
                  {{"input0", counter}, {"input1", add_constant(block, "one", 1)}}, {{"output", next_counter}});
    const size_list step_shape = {projections->shape[1], projections->shape[2]};
    Tensor* const projection = add_tensor(block, "loop_input_slice", step_shape, projections->data_type);
    add_operation(block, make_operation<list_read>("list_read", "list_read"), {{"index", counter}, {"ls", projections}},
                  {{"output", projection}});
    Tensor* const product = add_int8_matmul(block, h, "weight_hh", "matmul_hh_output", step_shape);

    auto cell = make_operation<lstm_elementwise>("lstm_elementwise");
    cell->activation = layer_.activation, cell->recurrent_activation = layer_.recurrent_activation;
    cell->cell_activation = layer_.cell_activation, cell->clip = layer_.clip;
    if (Tensor* bias = layer_.find_input("bias")) cell->set_input("bias", bias);
    add_operation(block, std::move(cell), {{"ih", projection}, {"hh", product}, {"initial_c", c}},
                  {{"last_h", next_h}, {"last_c", next_c}});
    add_operation(block, make_operation<list_write>("list_write", "list_write"),
                  {{"index", counter}, {"ls", output_list}, {"value", next_h}}, {{"output", next_list}});
    loop.body_results = {next_counter, next_list, next_h, next_c};
    block.outputs = {next_counter, next_list, next_h, next_c};
  }

  recurrent& layer_;
  Subgraph& outer_block_;
};

}  // namespace

bool lstm_lowering_applies(const recurrent& op) {
  const GraphOptionsInternal& options = *op.owner->options();
  if (op.cell_type != recurrent::cell::lstm || !options.wants_small_graph() ||
      options.get_predefined_optimizations() != PredefinedOptimization::Quorlin || op.direction != 0 ||
      // the size must be static, and lists can't be empty
      !op.output_sequence || op.input("input")->num_elements() <= 0 ||
      op.input("input")->data_type != VELTDataTypeFloat16)
    return false;
  const auto *input_dequantize_op = find_weight_dequantization(op, "weight_ih"),
             *state_dequantize_op = find_weight_dequantization(op, "weight_hh");
  return input_dequantize_op && state_dequantize_op && input_dequantize_op->has_scaled_int8_rows() &&
         state_dequantize_op->has_scaled_int8_rows();
}

void lower_lstm_to_while_loop(recurrent& op) { lstm_loop_builder(op).build(); }

std::string lstm_elementwise::to_string() const {
  const Tensor* bias = find_input("bias");
  return output("last_h")->name() + ", " + output("last_c")->name() + "= lstm_elementwise(ih=" + input("ih")->name() +
         ", hh=" + input("hh")->name() + ", initial_c=" + input("initial_c")->name() +
         ", bias=" + (bias ? std::string(bias->name()) : "<none>") + ")";
}

int lstm_elementwise::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  lstm_params params{};
  params.layer.has_bias = find_input("bias") != nullptr;
  params.layer.single_thread = has_single_thread_option(*this);
  params.layer.minimum_compute_type = compute_type;
  params.layer.output_sequence = true;
  params.layer.activation = activation;
  params.recurrent_activation = recurrent_activation;
  params.cell_activation = cell_activation;
  params.clip = clip;
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_LSTM_ELEMENTWISE, params, {"last_h", "last_c"},
                          {"ih", "hh", "initial_c", "bias?"});
}

}  // namespace velt::graph_compiler::op
