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
//
//   products = x * weight_ih                                    for all steps
//   counter, outputs, h, c = 0, [], initial_h, initial_c
//   while counter < steps:
//     h, c = lstm_elementwise(products[counter], h * weight_hh, c)
//     outputs[counter] = h
//     counter = counter + 1
class lstm_loop_builder {
 public:
  explicit lstm_loop_builder(recurrent& layer)
      : layer_(layer), outer_block_(*layer.owner), steps_(layer.input("input")->shape[0]),
        batch_(layer.input("input")->shape[1]), units_(layer.input("weight_hh")->shape[1]) {}

  // Adds the loop to the graph of the layer. The inputs of all steps are multiplied by their weights before the loop.
  // The condition and the body of the loop are blocks with operations of their own. `bind_captured_tensors` makes the
  // tensors that these blocks read from the graph inputs of the loop.
  void build() {
    auto loop = make_operation<while_loop>("while_loop");
    loop->cond_block = add_block();
    loop->body_block = add_block();
    Tensor* const empty_list = add_empty_list();
    Tensor* const input_products = add_int8_matmul(outer_block_, layer_.input("input"), "weight_ih", "matmul_ih_output",
                                                   {steps_, batch_, gate_count * units_});
    const loop_variables variables = bind_loop_variables(*loop, empty_list);
    build_condition(*loop, variables);
    build_body(*loop, variables, input_products);
    bind_captured_tensors(*loop, {loop->cond_block, loop->body_block});
    // No other operation in the blocks reads their results. A sink does, so that they aren't removed as dead code.
    add_outputs_sink(*loop->cond_block);
    add_outputs_sink(*loop->body_block);
    outer_block_.add_operation(std::move(loop));
  }

 private:
  static constexpr int64_t gate_count = 4;
  using bindings = std::initializer_list<std::pair<const char*, Tensor*>>;

  // The tensors that change from step to step. `outputs` is a list with the hidden state of each step.
  struct loop_variables { Tensor *counter, *outputs, *h, *c; };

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
  Tensor* add_tensor_like(Subgraph& block, const char* role, const Tensor& tensor) {
    return add_tensor(block, role, tensor.shape, tensor.data_type);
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
    product->transpose_y = true;
    product->int8_weights = true;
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

  // Adds the list to which the loop writes its outputs.
  Tensor* add_empty_list() {
    const VELTDataType type = layer_.input("input")->data_type;
    Tensor* const list = add_tensor(outer_block_, "input_output_list", {steps_, batch_, units_}, type);
    auto make_list_op = make_operation<make_list>("make_list");
    make_list_op->init_length = static_cast<int32_t>(steps_);
    make_list_op->elem_shape = {static_cast<int32_t>(batch_), static_cast<int32_t>(units_)};
    add_operation(outer_block_, std::move(make_list_op), {}, {{"output", list}});
    return list;
  }

  // Binds the initial values of the loop's variables and its results, and returns these results. In the blocks of the
  // loop, they stand for the current values. The loop writes directly to the outputs of the layer.
  loop_variables bind_loop_variables(while_loop& loop, Tensor* empty_list) {
    const loop_variables results = {.counter = add_tensor(outer_block_, "output_counter", {}, VELTDataTypeInt32),
                                    .outputs = layer_.output("output"),
                                    .h = layer_.output("last_h"),
                                    .c = layer_.output("last_c")};
    loop.set_input("loop_var0", add_constant(outer_block_, "zero", 0));
    loop.set_input("loop_var1", empty_list);
    loop.set_input("loop_var2", layer_.input("initial_h"));
    loop.set_input("loop_var3", layer_.input("initial_c"));
    loop.set_output("output0", results.counter);
    outer_block_.take_over_output(results.outputs, &loop, "output1");
    outer_block_.take_over_output(results.h, &loop, "output2");
    outer_block_.take_over_output(results.c, &loop, "output3");
    return results;
  }

  void build_condition(while_loop& loop, const loop_variables& current) {
    Subgraph& block = *loop.cond_block;
    loop.cond_var = add_tensor(block, "bool", {}, VELTDataTypeBoolean);
    Tensor* const step_count = add_constant(block, "max", static_cast<int32_t>(steps_));
    add_operation(block, make_operation<binary_relational>("less", "less"),
                  {{"input0", current.counter}, {"input1", step_count}}, {{"output", loop.cond_var}});
    block.outputs = {loop.cond_var};
  }

  // Builds the body of the loop, which computes a single step. `current` are the loop's variables before the step, and
  // `next` those after it. The body adds 1 to the counter, takes the products of this step's inputs ("ih") from
  // `input_products`, and multiplies the hidden state by its weights ("hh"). The cell computes the new states from
  // them, and the hidden state is stored in the list of outputs.
  void build_body(while_loop& loop, const loop_variables& current, Tensor* input_products) {
    Subgraph& block = *loop.body_block;
    const loop_variables next = {.counter = add_tensor_like(block, "body_output_counter", *current.counter),
                                 .outputs = add_tensor_like(block, "body_output_output_list", *current.outputs),
                                 .h = add_tensor_like(block, "body_output_next_h", *current.h),
                                 .c = add_tensor_like(block, "body_output_next_c", *current.c)};
    add_operation(block, make_operation<binary_arithmetic>("add", "add"),
                  {{"input0", current.counter}, {"input1", add_constant(block, "one", 1)}}, {{"output", next.counter}});

    const size_list product_shape = {batch_, gate_count * units_};
    Tensor* const input_product = add_tensor(block, "loop_input_slice", product_shape, input_products->data_type);
    add_operation(block, make_operation<list_read>("list_read", "list_read"),
                  {{"index", current.counter}, {"ls", input_products}}, {{"output", input_product}});
    Tensor* const state_product = add_int8_matmul(block, current.h, "weight_hh", "matmul_hh_output", product_shape);
    add_operation(block, make_cell(), {{"ih", input_product}, {"hh", state_product}, {"initial_c", current.c}},
                  {{"last_h", next.h}, {"last_c", next.c}});
    add_operation(block, make_operation<list_write>("list_write", "list_write"),
                  {{"index", current.counter}, {"ls", current.outputs}, {"value", next.h}}, {{"output", next.outputs}});

    // After each step, the loop copies result i to its variable i, so the order must be that of `bind_loop_variables`.
    loop.body_results = {next.counter, next.outputs, next.h, next.c};
    // This set of tensors, whose order doesn't matter, protects the results from being removed as dead code.
    block.outputs = {next.counter, next.outputs, next.h, next.c};
  }

  std::unique_ptr<lstm_elementwise> make_cell() const {
    auto cell = make_operation<lstm_elementwise>("lstm_elementwise");
    cell->activation = layer_.activation;
    cell->recurrent_activation = layer_.recurrent_activation;
    cell->cell_activation = layer_.cell_activation;
    cell->clip = layer_.clip;
    if (Tensor* const bias = layer_.find_input("bias")) cell->set_input("bias", bias);
    return cell;
  }

  recurrent& layer_;
  Subgraph& outer_block_;
  const int64_t steps_, batch_, units_;
};

}  // namespace

// Whether matrix products can read the quantized weights of this input.
static bool has_scaled_int8_weights(const recurrent& op, const char* name) {
  const affine_dequantize* const dequantization = find_weight_dequantization(op, name);
  return dequantization && dequantization->has_scaled_int8_rows();
}

bool lstm_lowering_applies(const recurrent& op) {
  const GraphOptionsInternal& options = *op.owner->options();
  const bool is_enabled = options.wants_small_graph() &&
                          options.get_predefined_optimizations() == PredefinedOptimization::Quorlin;
  if (!is_enabled || op.cell_type != recurrent::cell::lstm) return false;
  const bool outputs_forward_sequence = op.direction == 0 && op.output_sequence;
  if (!outputs_forward_sequence) return false;
  // The loop needs a static number of steps, and lists can't be empty.
  const Tensor& x = *op.input("input");
  if (x.num_elements() <= 0 || x.data_type != VELTDataTypeFloat16) return false;
  return has_scaled_int8_weights(op, "weight_ih") && has_scaled_int8_weights(op, "weight_hh");
}

void lower_lstm_to_while_loop(recurrent& op) { lstm_loop_builder(op).build(); }

std::string lstm_elementwise::to_string() const {
  const Tensor* bias = find_input("bias");
  const std::string bias_name = bias ? std::string(bias->name()) : "<none>";
  return output("last_h")->name() + ", " + output("last_c")->name() + "= lstm_elementwise(ih=" + input("ih")->name() +
         ", hh=" + input("hh")->name() + ", initial_c=" + input("initial_c")->name() + ", bias=" + bias_name + ")";
}

// Adds the kernel call for a single step of an LSTM. Its inputs "ih" and "hh" are the products of the input and of the
// hidden state with their weights, which other operations compute.
int lstm_elementwise::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const lstm_params params = {.layer = {.has_bias = find_input("bias") != nullptr,
                                        .single_thread = has_single_thread_option(*this),
                                        .minimum_compute_type = compute_type,
                                        .output_sequence = true,
                                        .direction = recurrent_direction::forward,
                                        .activation = activation},
                              .recurrent_activation = recurrent_activation,
                              .cell_activation = cell_activation,
                              .clip = clip};
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_LSTM_ELEMENTWISE, params, {"last_h", "last_c"},
                          {"ih", "hh", "initial_c", "bias?"});
}

}  // namespace velt::graph_compiler::op
