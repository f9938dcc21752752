// A serialized graph that contains all kinds of records, for tests of functions that read untrusted graphs.
#pragma once

#include "tests/support/hand_made_graph.h"

namespace velt::test {

// The graph has two functions. The first one has a nested block, a state with two versions, views, and tensors of all
// layouts.
class FullGraph {
 public:
  // Describes both functions in the builder, lets GraphWriter turn them into bytes, and then sets
  // the workspace sizes in the written records. The order of the calls matters: arguments, tensors
  // and operations go to the function and block that were begun last.
  FullGraph() {
    using IR::Storage;
    builder.option_user_data = {{"key", "value"}, {"other", "text"}};
    begin_function("first");
    auto* z = add_argument(builder.outputs, "z", Storage::user_output, {2, 3});
    auto* x = add_argument(builder.inputs, "x", Storage::user_input, {-1, 3});
    auto* state = add_argument(builder.inputs, "state", Storage::user_in_out, {4, 2});
    state->strides = {2, 2}, state->interleave_factors = {1, 2};
    state->extra_words = {64};
    builder.add_function_attribute(IR::FunctionAttribute::streaming);
    auto* weights = add_tensor("weights", Storage::constant, {3});
    // Three fp32 elements of 4 bytes.
    weights->data = std::make_shared<Bytes>(std::vector<std::byte>(12));
    auto* striped = add_tensor("striped", Storage::constant, {5, 8});
    striped->stripes = {16, 64, 0, 256};
    striped->data = std::make_shared<Bytes>(std::vector<std::byte>(256));
    auto* shape = add_tensor("shape", Storage::shape_workspace, {2});
    // add_tensor() makes every tensor fp32, so other types are set afterwards.
    shape->data_type = VELTDataTypeInt32;
    auto* t = add_tensor("t", Storage::workspace, {2, 3});
    t->strides = {4, 1};
    auto* view = add_tensor("view", Storage::view, {3});
    // The rows of t are 4 elements of 4 bytes apart, so offset 16 makes this view the second row.
    // The owner that add_tensor() has set is removed from views.
    view->target = t, view->data_offset = 16, view->owner = nullptr;
    auto* next = add_tensor("next", Storage::view, {4, 2});
    // The second version of the state: the first operation reads `state` and writes `next`.
    next->target = state, next->version = 1, next->owner = nullptr;
    // The range holds a minimum and a maximum for each dimension: 1 to 8 for the dynamic one,
    // which admits the default 7, and 3 to 3 for the fixed one.
    builder.shape_hints = {{IR::ShapeHint::default_shape, x, {7, 3}}, {IR::ShapeHint::range, x, {1, 8, 3, 3}}};
    add_operation({t, next}, {x, weights, state, shape});
    // No call ends a block. What follows belongs to the nested one until the next function begins.
    begin_block(builder.current_subgraph);
    add_operation({z}, {view, striped, t}, 32, 64);
    // These totals are set by hand and must cover the operations: the persistent offset 64 lies
    // below 100, and the largest scratch size is 32.
    builder.functions.back().persistent_size = 100;
    builder.functions.back().scratch_size = 32;

    begin_function("second");
    auto* y = add_argument(builder.outputs, "y", Storage::user_output, {4});
    add_operation(
        {y}, {add_argument(builder.inputs, "a", Storage::user_input, {4}), add_tensor("u", Storage::workspace, {4})});

    IR::gen::GraphWriter writer(builder, true);
    // Reserves the upper bound in words of 8 bytes, rounded up: 1001 bytes would take 126 words.
    // The size that write() returns is the one that counts.
    bytes_.resize(writer.compute_max_size()->graph / 8 + 1);
    size_ = writer.write(data(), nullptr)->graph;
    auto& header = *reinterpret_cast<IR::SerializedHeader*>(data());
    header.shape_workspace_size = 64;
    auto* functions = reinterpret_cast<IR::SerializedFunction*>(data() + header.function_offset);
    functions[0].workspace_size = IR::none;            // because it has dynamic sizes
    functions[1].workspace_size = 64;
    IR::gen::mark_graph_complete(data());
  }

  std::span<std::byte> bytes() { return {data(), size_}; }
  velt_graph_t image() { return {data(), size_}; }

 private:
  using Tensor = IR::gen::Tensor;
  std::byte* data() { return reinterpret_cast<std::byte*>(bytes_.data()); }

  // Both indices are taken before begin_block() and add_tensor() append anything, so they refer to
  // the first block and tensor of this function.
  void begin_function(const char* name) {
    IR::gen::Function& function = builder.functions.emplace_back();
    function.name = name;
    function.top_subgraph = builder.subgraphs.size();
    function.first_tensor = builder.tensors.size();
    begin_block(nullptr);
  }
  // A block starts as its own last nested block, and then extends the range of its parent. Here
  // block 0 ends up with last_nested 1, and the second function starts with block 2. Only the
  // direct parent is updated, which is enough for one level of nesting.
  void begin_block(IR::gen::Subgraph* parent) {
    builder.current_subgraph = builder.subgraphs.emplace_back(std::make_unique<IR::gen::Subgraph>()).get();
    builder.current_subgraph->index = builder.current_subgraph->last_nested =
        static_cast<uint32_t>(builder.subgraphs.size() - 1);
    builder.current_subgraph->parent = parent;
    if (parent) parent->last_nested = builder.current_subgraph->index;
  }
  // The constructor changes tensors through the returned pointer and keeps it while it adds more,
  // so the builder must not move them.
  Tensor* add_tensor(const char* name, IR::Storage storage, std::vector<int64_t> sizes) {
    Tensor tensor;
    tensor.name = name, tensor.storage = storage, tensor.sizes = std::move(sizes);
    tensor.data_type = VELTDataTypeFloat32, tensor.alignment = 64, tensor.owner = builder.current_subgraph;
    return builder.add_tensor(std::move(tensor));
  }
  // The list must match the storage, because only user_output counts as an output; a user_in_out
  // state counts as an input. Both functions append to the same lists, and their counts tell the
  // arguments apart.
  Tensor* add_argument(std::vector<IR::gen::Argument>& list, const char* name, IR::Storage storage,
                       std::vector<int64_t> sizes) {
    ++(storage == IR::Storage::user_output ? builder.functions.back().output_count
                                           : builder.functions.back().input_count);
    list.push_back({name, add_tensor(name, storage, std::move(sizes))});
    return list.back().tensor;
  }
  void add_operation(std::vector<Tensor*> outputs, std::vector<Tensor*> inputs, uint64_t scratch_size = 0,
                     uint64_t persistent_offset = IR::none) {
    IR::gen::Operation operation;
    operation.kernel_id = 0x7fff;
    operation.set_parameters(uint64_t{1});
    operation.outputs = std::move(outputs), operation.inputs = std::move(inputs);
    operation.description = "an operation";
    operation.scratch_size = scratch_size, operation.persistent_offset = persistent_offset;
    builder.add_operation(std::move(operation));
  }

  IR::gen::Builder builder;
  // Words rather than bytes, so that the records which are accessed in place are aligned to 8
  // bytes.
  std::vector<uint64_t> bytes_;
  uint64_t size_ = 0;
};

}  // namespace velt::test
