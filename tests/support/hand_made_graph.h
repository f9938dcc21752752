// A serialized graph made by hand, for tests of executors and of everything that reads graphs:
//
//   HandMadeGraph graph;
//   auto* z = graph.output("z", VELTDataTypeFloat32, {2, 3});
//   auto* x = graph.input("x", VELTDataTypeFloat32, {2, 3});
//   auto* one = graph.constant<float>({1}, {1.0f});
//   graph.call(0x101, record, {z}, {x, one});
//   ASSERT_EQ(graph.run({z_data, x_data}), 0);            // or VELTGraphContextMake(graph.image())
//
// One function, "main", with one subgraph; arguments are its outputs, then its inputs.
#pragma once

#include "graph/ir/access.h"
#include "graph/ir/kernel_row.h"
#include "graph/ir/writer.h"
#include "graph/runtime/op_call.h"

#include <algorithm>

namespace velt::test {

// Bytes of a constant that the test holds.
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

  HandMadeGraph() {
    builder.functions.emplace_back().name = "main";
    builder.subgraphs.push_back(std::make_unique<IR::gen::Subgraph>());
    builder.current = builder.subgraphs[0].get();
    builder.current->index = builder.current->nested_end = 0;
  }

  IR::gen::Builder builder;                  // for what the short forms below don't say
  bool debug_info = false;

  Tensor* output(std::string name, VELTDataType type, std::vector<int64_t> sizes) {
    ++builder.functions[0].output_count;
    return argument(builder.outputs, IR::Storage::user_output, std::move(name), type, std::move(sizes));
  }
  Tensor* input(std::string name, VELTDataType type, std::vector<int64_t> sizes) {
    ++builder.functions[0].input_count;
    return argument(builder.inputs, IR::Storage::user_input, std::move(name), type, std::move(sizes));
  }
  Tensor* intermediate(VELTDataType type, std::vector<int64_t> sizes) {
    return add(IR::Storage::workspace, "", type, std::move(sizes));
  }
  template <class T> Tensor* constant(std::vector<int64_t> sizes, const std::vector<T>& values) {
    return constant(code_of<T>, std::move(sizes), std::as_bytes(std::span{values}));
  }
  Tensor* constant(VELTDataType type, std::vector<int64_t> sizes, std::span<const std::byte> bytes) {
    Tensor* tensor = add(IR::Storage::constant, "", type, std::move(sizes));
    tensor->sd_available = true;
    tensor->data = std::make_shared<Bytes>(std::vector(bytes.begin(), bytes.end()));
    return tensor;
  }

  // Adds an operation; adjust what differs in the answer.
  template <class Record>
  IR::gen::Operation& call(uint32_t kernel_id, const Record& record, std::vector<Tensor*> outputs, std::vector<Tensor*> inputs) {
    IR::gen::Operation& operation = call(kernel_id, std::move(outputs), std::move(inputs));
    operation.set_parameters(record);
    return operation;
  }
  IR::gen::Operation& call(uint32_t kernel_id, std::vector<Tensor*> outputs, std::vector<Tensor*> inputs) {
    IR::gen::Operation operation;
    operation.kernel_id = kernel_id;
    operation.outputs = std::move(outputs);
    operation.inputs = std::move(inputs);
    builder.add_operation(std::move(operation));
    return builder.current->operations.back();
  }

  // The builder as the writer wants it: the arguments first, in whatever order the test made them.
  IR::gen::Builder& arranged() {
    std::ranges::stable_sort(builder.tensors, {}, [](const auto& tensor) {
      return tensor->storage == IR::Storage::user_output ? 0
             : tensor->storage == IR::Storage::user_input || tensor->storage == IR::Storage::user_in_out ? 1 : 2;
    });
    for (const auto& operation : builder.current->operations)
      builder.functions[0].scratch_size = std::max(builder.functions[0].scratch_size, operation.scratch_size);
    return builder;
  }

  // The finished graph; it lives as long as this object. Intermediate tensors lie one after the other.
  velt_graph_t image() {
    if (bytes_.empty()) write();
    return {bytes_.data(), size_};
  }
  std::span<std::byte> bytes() { return image(), std::as_writable_bytes(std::span{bytes_}).first(size_); }

  // Executes all operations in their order, without a context. For graphs whose sizes are all known.
  int run(std::vector<void*> arguments) {
    GraphInternal view;
    init_graph_view(view, image().data, image().size);
    if (view.status != ViewStatus::valid) return -1;
    std::vector<velt_graph_argument_t> bound;
    for (void* argument : arguments) bound.push_back({argument, SIZE_MAX});
    view.bound_arguments = bound;
    std::vector<std::max_align_t> workspace(blocks(view.functions[0].workspace_size)), scratch(blocks(view.functions[0].scratch_size));
    view.single_workspace = {reinterpret_cast<std::byte*>(workspace.data()), view.functions[0].workspace_size};
    task_runner runner;
    for (const IR::SerializedOperationV3& op : view.operations) {
      const kernel_row* row = find_kernel(op.kernel_id);
      if (!row || !row->execute) return -1;
      const std::span memory{reinterpret_cast<std::byte*>(scratch.data()), op.scratch_size};
      if (const int result = row->execute({view, op, runner, memory})) return result;
    }
    return 0;
  }

 private:
  static size_t blocks(uint64_t size) { return size / sizeof(std::max_align_t) + 1; }

  Tensor* add(IR::Storage storage, std::string name, VELTDataType type, std::vector<int64_t> sizes) {
    Tensor tensor;
    tensor.storage = storage;
    tensor.name = std::move(name);
    tensor.data_type = type;
    tensor.sizes = std::move(sizes);
    tensor.alignment = 64;
    tensor.owner = builder.current;
    return builder.add_tensor(std::move(tensor));
  }
  Tensor* argument(std::vector<IR::gen::Argument>& list, IR::Storage storage, std::string name, VELTDataType type,
                   std::vector<int64_t> sizes) {
    Tensor* tensor = add(storage, name, type, std::move(sizes));
    list.push_back({std::move(name), tensor});
    return tensor;
  }

  void write() {
    arranged();
    const auto size = measure_graph(builder, debug_info);
    bytes_.resize(size->graph / 8 + 1);
    auto* graph = reinterpret_cast<std::byte*>(bytes_.data());
    size_ = write_graph(builder, debug_info, graph, nullptr)->graph;
    place_workspace(graph);
    IR::gen::complete_graph(graph);
  }

  static void place_workspace(std::byte* graph) {
    const auto& header = *reinterpret_cast<const IR::SerializedHeader*>(graph);
    auto& function = *reinterpret_cast<IR::SerializedFunction*>(graph + header.function_offset);
    GraphInternal view;
    init_graph_view(view, graph, header.total_file_size, true);
    if (function.has_dynamic_sizes()) {
      function.workspace_size = IR::none;
      return;
    }
    for (IR::SerializedTensor& tensor : view.tensors)
      if (tensor.id.storage() == IR::Storage::workspace) {
        tensor.data_offset = function.workspace_size;
        function.workspace_size += align_up(static_cast<uint64_t>(get_tensor_byte_size(view, tensor)), uint64_t{64});
      }
  }

  std::vector<uint64_t> bytes_;
  uint64_t size_ = 0;
};

}  // namespace velt::test
