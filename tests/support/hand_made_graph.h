// Builds serialized graphs for tests of executors, and of functions that read graphs:
//
//   HandMadeGraph graph;
//   auto* z = graph.output("z", VELTDataTypeFloat32, {2, 3});
//   auto* x = graph.input("x", VELTDataTypeFloat32, {2, 3});
//   auto* one = graph.constant<float>({1}, {1.0f});
//   graph.call(0x101, record, {z}, {x, one});
//   ASSERT_EQ(graph.run({z_data, x_data}), 0);            // or VELTGraphContextMake(graph.image())
//
// The function is called "main". Its arguments are the outputs, then the inputs. `begin_function` begins another
// function. Operations between `begin_block` and `end_block` are in a nested subgraph.
#pragma once

#include "graph/ir/access.h"
#include "graph/ir/kernel_info.h"
#include "graph/ir/memory_plan.h"
#include "graph/ir/writer.h"
#include "graph/runtime/op_call.h"

#include <algorithm>
#include <deque>

namespace velt::test {

// Data of a constant.
class Bytes : public IR::gen::DataSource {
 public:
  explicit Bytes(std::vector<std::byte> bytes) : bytes_(std::move(bytes)) {}
  bool read_into(std::span<std::byte> destination) const override {
    std::ranges::fill(destination, std::byte{0});
    std::copy_n(bytes_.begin(), std::min(bytes_.size(), destination.size()), destination.begin());
    return true;
  }
  uint64_t hash() const override { return reinterpret_cast<uintptr_t>(this) >> 4; }
  bool equals(const IR::gen::DataSource& other) const override { return this == &other; }

 private:
  std::vector<std::byte> bytes_;
};

class HandMadeGraph {
 public:
  using Tensor = IR::gen::Tensor;

  HandMadeGraph() { begin_function("main"); }

  void begin_function(std::string name) {
    builder.functions.emplace_back().name = std::move(name);
    builder.functions.back().top_subgraph = builder.subgraphs.size();
    builder.current_subgraph = nullptr;
    begin_block();
  }
  // Returns the index of the subgraph. `nested` means that it is a branch or a block of a loop, which is planned
  // together with the enclosing subgraph.
  uint32_t begin_block(bool nested = true) {
    IR::gen::Subgraph& block = *builder.subgraphs.emplace_back(std::make_unique<IR::gen::Subgraph>());
    block.parent = builder.current_subgraph;
    block.is_control_flow_body = block.parent && nested;
    block.index = static_cast<uint32_t>(builder.subgraphs.size() - 1);
    for (IR::gen::Subgraph* enclosing = &block; enclosing; enclosing = enclosing->parent)
      enclosing->last_nested = block.index;
    builder.current_subgraph = &block;
    return block.index;
  }
  void end_block() { builder.current_subgraph = builder.current_subgraph->parent; }

  IR::gen::Builder builder;                  // for settings that have no function here
  bool debug_info = false;

  Tensor* output(std::string name, VELTDataType type, std::vector<int64_t> sizes) {
    ++builder.functions.back().output_count;
    return argument(builder.outputs, IR::Storage::user_output, std::move(name), type, std::move(sizes));
  }
  Tensor* input(std::string name, VELTDataType type, std::vector<int64_t> sizes) {
    ++builder.functions.back().input_count;
    return argument(builder.inputs, IR::Storage::user_input, std::move(name), type, std::move(sizes));
  }
  // Adds a state that advances by `advance` bytes per execution, and marks the function as streaming.
  Tensor* streaming_state(std::string name, VELTDataType type, std::vector<int64_t> sizes, int64_t advance) {
    ++builder.functions.back().input_count;
    builder.add_function_attribute(IR::FunctionAttribute::streaming);
    Tensor* tensor = argument(builder.inputs, IR::Storage::user_in_out, std::move(name), type, std::move(sizes));
    tensor->extra_words = {static_cast<uint64_t>(advance)};
    return tensor;
  }
  Tensor* intermediate(VELTDataType type, std::vector<int64_t> sizes) {
    return add(IR::Storage::workspace, "", type, std::move(sizes));
  }
  template <class T> Tensor* constant(std::vector<int64_t> sizes, const std::vector<T>& values) {
    return constant(data_type_of<T>, std::move(sizes), std::as_bytes(std::span{values}));
  }
  Tensor* constant(VELTDataType type, std::vector<int64_t> sizes, std::span<const std::byte> bytes) {
    Tensor* tensor = add(IR::Storage::constant, "", type, std::move(sizes));
    tensor->sd_available = true;
    tensor->data = std::make_shared<Bytes>(std::vector(bytes.begin(), bytes.end()));
    return tensor;
  }

  // Adds an operation, and returns it for further changes.
  template <class Record>
  IR::gen::Operation& call(uint32_t kernel_id, const Record& params, std::vector<Tensor*> outputs,
                           std::vector<Tensor*> inputs) {
    IR::gen::Operation& operation = call(kernel_id, std::move(outputs), std::move(inputs));
    operation.set_parameters(params);
    return operation;
  }
  IR::gen::Operation& call(uint32_t kernel_id, std::vector<Tensor*> outputs, std::vector<Tensor*> inputs) {
    IR::gen::Operation& operation = calls_.emplace_back(builder.current_subgraph, IR::gen::Operation()).second;
    operation.kernel_id = kernel_id;
    operation.outputs = std::move(outputs);
    operation.inputs = std::move(inputs);
    return operation;
  }

  // Prepares the builder for the writer: sorts tensors by function, with the arguments first, and adds the operations.
  IR::gen::Builder& finalize_builder() {
    std::ranges::stable_sort(builder.tensors, {}, [&](const auto& tensor) {
      const int order = tensor->storage == IR::Storage::user_output                                                 ? 0
                        : tensor->storage == IR::Storage::user_input || tensor->storage == IR::Storage::user_in_out ? 1
                                                                                                                    : 2;
      return std::pair(find_function_index(*tensor->owner), order);
    });
    for (size_t i = 0; i < builder.functions.size(); ++i)
      builder.functions[i].first_tensor = static_cast<uint64_t>(
          std::ranges::lower_bound(builder.tensors, i, {},
                                   [&](const auto& tensor) { return find_function_index(*tensor->owner); }) -
          builder.tensors.begin());
    for (auto& [subgraph, operation] : calls_) {
      uint64_t& scratch = builder.functions[find_function_index(*subgraph)].scratch_size;
      scratch = std::max(scratch, operation.scratch_size);
      builder.current_subgraph = subgraph;
      builder.add_operation(std::move(operation));
    }
    calls_.clear();
    return builder;
  }

  // Returns the complete graph, which is valid as long as this object.
  velt_graph_t image() {
    if (bytes_.empty()) write();
    return {bytes_.data(), size_};
  }
  std::span<std::byte> bytes() { return image(), std::as_writable_bytes(std::span{bytes_}).first(size_); }

  // Executes all operations in order, without a user context. Only for graphs with static shapes.
  int run(std::vector<void*> arguments) {
    GraphView view;
    init_graph_view(view, image().data, image().size);
    if (view.status != ViewStatus::valid) return -1;
    TemporaryContext context(view);
    std::vector<velt_graph_argument_t> bound_arguments;
    for (void* argument : arguments) bound_arguments.push_back({argument, SIZE_MAX});
    context.bound_arguments = bound_arguments;
    std::vector<std::max_align_t> workspace(count_blocks(view.functions[0].workspace_size)),
        scratch(count_blocks(view.functions[0].scratch_size));
    context.workspace_bindings[0] = {reinterpret_cast<std::byte*>(workspace.data()), view.functions[0].workspace_size};
    for (const IR::SerializedOperationV3& op : view.operations) {
      const KernelInfo* row = find_kernel(op.kernel_id);
      if (!row || !row->execute) return -1;
      const std::span op_scratch{reinterpret_cast<std::byte*>(scratch.data()), op.scratch_size};
      if (const int result = row->execute({context, op, op_scratch})) return result;
    }
    return 0;
  }

 private:
  static size_t count_blocks(uint64_t size) { return size / sizeof(std::max_align_t) + 1; }

  Tensor* add(IR::Storage storage, std::string name, VELTDataType type, std::vector<int64_t> sizes) {
    Tensor tensor;
    tensor.storage = storage;
    tensor.name = std::move(name);
    tensor.data_type = type;
    tensor.sizes = std::move(sizes);
    tensor.alignment = 64;
    tensor.owner = builder.current_subgraph;
    return builder.add_tensor(std::move(tensor));
  }
  Tensor* argument(std::vector<IR::gen::Argument>& list, IR::Storage storage, std::string name, VELTDataType type,
                   std::vector<int64_t> sizes) {
    Tensor* tensor = add(storage, name, type, std::move(sizes));
    list.push_back({std::move(name), tensor});
    return tensor;
  }

  void write() {
    finalize_builder();
    IR::gen::GraphWriter writer(builder, debug_info);
    bytes_.resize(writer.compute_max_size()->graph / 8 + 1);
    auto* graph = reinterpret_cast<std::byte*>(bytes_.data());
    size_ = writer.write(graph, nullptr)->graph;
    plan_workspaces(graph);
    IR::gen::mark_graph_complete(graph);
  }

  size_t find_function_index(const IR::gen::Subgraph& subgraph) const {
    const auto next_function =
        std::ranges::upper_bound(builder.functions, uint64_t{subgraph.index}, {}, &IR::gen::Function::top_subgraph);
    return static_cast<size_t>(next_function - builder.functions.begin()) - 1;
  }

  static void plan_workspaces(std::byte* graph) {
    const auto& header = *reinterpret_cast<const IR::SerializedHeader*>(graph);
    auto* functions = reinterpret_cast<IR::SerializedFunction*>(graph + header.function_offset);
    GraphView view;
    init_graph_view(view, graph, header.total_file_size, true);
    if (view.status != ViewStatus::valid) return;      // some tests need invalid graphs
    std::vector<uint64_t> capacities;
    const WorkspacePlan plan = make_workspace_plan(view, capacities, {});
    for (uint64_t i = 0; i < header.function_count; ++i)
      functions[i].workspace_size =
          functions[i].has_dynamic_sizes() ? IR::none : plan_subgraph_workspace(plan, functions[i].top_subgraph, 2);
  }

  std::deque<std::pair<IR::gen::Subgraph*, IR::gen::Operation>> calls_;    // until `finalize_builder` adds them
  std::vector<uint64_t> bytes_;
  uint64_t size_ = 0;
};

}  // namespace velt::test
