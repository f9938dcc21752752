// Writes the serialized graph: describes the compiled program to `IR::gen::Builder`, from which `IR::write_outputs`
// creates the graph.
#include "frontend/passes/passes.h"
#include "graph/compiler/subgraph.h"
#include "graph/ir/output_buffer.h"
#include "ops/control/control_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

using IR::Storage;

// Describes a function to the builder. Tensors are added in this order: outputs, inputs, constants, intermediate
// tensors, views.
class FunctionWriter {
 public:
  FunctionWriter(IR::gen::Builder& builder, Function& function) : builder_(builder), function_(function) {}

  int write_function() {
    const Subgraph::StorageSummary storage_summary = function_.summarize_storage();
    add_function(storage_summary);
    add_subgraphs();
    add_outputs();
    add_inputs();
    for (const Tensor* constant : storage_summary.constants)
      add_tensor(*constant, dynamic_cast<const TensorConstant*>(constant) ? Storage::constant : Storage::no_data,
                 constant->owner);
    for (const Tensor* tensor : PrefetchedList(storage_summary.storage_roots)) add_intermediate_tensor(*tensor);
    add_shape_hints();
    return add_operations();
  }

 private:
  void add_function(const Subgraph::StorageSummary& storage_summary) {
    IR::gen::Function& ir_function = builder_.functions.emplace_back();
    ir_function.name = function_.name;
    ir_function.top_subgraph = builder_.subgraphs.size();
    ir_function.persistent_size = function_.persistent_byte_size;
    ir_function.scratch_size = storage_summary.max_scratch_bytes;
    ir_function.dynamic_sizes = storage_summary.has_dynamic_shapes;
    ir_function.unbounded_sizes = function_.has_dynamic_partition;
    ir_function.first_tensor = builder_.tensors.size();
    if (function_.options()->state_mode == StateMode::streaming)
      builder_.add_function_attribute(IR::FunctionAttribute::streaming);
  }

  // Numbers the blocks depth-first, so that a block has a lower number than the blocks nested in it.
  void add_subgraphs() {
    std::vector<Subgraph*> blocks;
    visit_subgraphs_pre_order<Subgraph>(function_, [&](Subgraph& block) { return blocks.push_back(&block), true; });
    for (Subgraph* block : blocks) {
      auto ir_block = std::make_unique<IR::gen::Subgraph>();
      ir_block->is_control_flow_body = block->is_control_flow_body;
      block_pairs_[block] = {ir_block.get(), block};
      builder_.subgraphs.push_back(std::move(ir_block));
    }
    for (Subgraph* block : blocks)
      if (block != &function_) {
        IR::gen::Subgraph* ir_block = block_pairs_.at(block).ir_block;
        ir_block->parent = block_pairs_.at(block->parent).ir_block;
        ir_block->parent->children.push_back(ir_block);
      }

    arena_map<IR::gen::Subgraph*, Subgraph*> blocks_by_ir_block;
    for (Subgraph* block : blocks) blocks_by_ir_block[block_pairs_.at(block).ir_block] = block;
    auto index = static_cast<uint32_t>(builder_.functions.back().top_subgraph);
    std::vector<IR::gen::Subgraph*> stack{block_pairs_.at(&function_).ir_block};
    while (!stack.empty()) {
      IR::gen::Subgraph* ir_block = stack.back();
      stack.pop_back();
      ir_block->index = ir_block->last_nested = index++;
      blocks_by_index_.push_back({ir_block, blocks_by_ir_block.at(ir_block)});
      blocks_by_index_.back().block->ir_index = ir_block->index;
      stack.insert(stack.end(), ir_block->children.rbegin(), ir_block->children.rend());
    }
    for (auto block = blocks_by_index_.rbegin(); block != blocks_by_index_.rend(); ++block)
      if (IR::gen::Subgraph* parent = block->ir_block->parent)
        parent->last_nested = std::max(parent->last_nested, block->ir_block->last_nested);
  }

  // Returns the partition of the function that writes an output, since the shape of the output may depend on values
  // from earlier partitions. See partition.cpp.
  const Subgraph* find_writing_partition(const Tensor& output) const {
    const auto is_writing_partition = [&](const BlockPair& entry) {
      return entry.block->id == int64_t(output.dynamic_part_id);
    };
    const auto found = std::ranges::find_if(blocks_by_index_, is_writing_partition);
    return output.dynamic_part_id == 0 || found == blocks_by_index_.end() ? &function_ : found->block;
  }

  IR::gen::Tensor* add_tensor(const Tensor& tensor, Storage storage, const Subgraph* block) {
    IR::gen::Tensor ir_tensor = tensor.generate_ir(builder_);
    ir_tensor.storage = storage;
    const auto entry = block_pairs_.find(block);
    if (entry != block_pairs_.end()) ir_tensor.owner = entry->second.ir_block;
    IR::gen::Tensor* added = builder_.add_tensor(std::move(ir_tensor));
    ir_tensors_.add(&tensor, added);
    return added;
  }

  void add_outputs() {
    for (const Tensor* output : function_.output_list) {
      if (output->as_mutable()) continue;              // a state, which is added as an input
      builder_.outputs.push_back(
          {output->name(), add_tensor(*output, Storage::user_output, find_writing_partition(*output))});
      ++builder_.functions.back().output_count;
    }
  }
  void add_inputs() {
    for (const Tensor* input : function_.inputs) {
      const Storage storage = input->as_mutable() ? Storage::user_in_out : Storage::user_input;
      builder_.inputs.push_back({input->unversioned_name(), add_tensor(*input, storage, &function_)});
      ++builder_.functions.back().input_count;
    }
  }

  void add_intermediate_tensor(const Tensor& tensor) {
    if (tensor.is_function_input || ir_tensors_.find(&tensor)) return;
    if (const MutableTensor* state = tensor.as_mutable(); state && state->version() > 0) {
      IR::gen::Tensor* version = add_tensor(tensor, Storage::view, nullptr);
      version->target = ir_tensors_.at(state->first_version());
      return;
    }
    if (tensor.is_function_output || tensor.is_constant()) return;
    IR::gen::Tensor* ir_tensor =
        add_tensor(tensor, tensor.in_shape_workspace ? Storage::shape_workspace : Storage::workspace, tensor.owner);
    ir_tensor->alignment = tensor.required_alignment(tensor.in_shape_workspace);
  }

  // Whether a view has the same address, shape, strides and type as its target.
  static bool is_identity_view(const TensorView& view) {
    return !view.has_dynamic_shape() && view.byte_offset == 0 && view.shape == view.target->shape &&
           view.strides == view.target->strides && view.data_type == view.target->data_type;
  }

  // Returns the builder's description of a tensor. Adds a view when the first operation uses it, after the tensor that
  // the view refers to.
  IR::gen::Tensor* find_or_add_view(const Tensor& tensor) {
    if (IR::gen::Tensor* ir_tensor = ir_tensors_.find(&tensor)) return ir_tensor;
    const auto* view = dynamic_cast<const TensorView*>(&tensor);
    if (!view) return ir_tensors_.at(&tensor);         // `at` throws, because the tensor is missing
    IR::gen::Tensor* const target = find_or_add_view(*view->target);
    if (is_identity_view(*view)) return ir_tensors_.add(&tensor, target), target;
    IR::gen::Tensor ir_tensor;
    ir_tensor.storage = Storage::view;
    if (builder_.needs_tensor_names) ir_tensor.name = tensor.name();
    ir_tensor.data_type = tensor.data_type;
    ir_tensor.sizes = tensor.shape;
    ir_tensor.set_strides(tensor.strides);
    ir_tensor.sd_available = tensor.sd_available;
    ir_tensor.target = target;
    ir_tensor.data_offset = view->byte_offset;
    IR::gen::Tensor* added = builder_.add_tensor(std::move(ir_tensor));
    ir_tensors_.add(&tensor, added);
    return added;
  }

  void add_shape_hints() {
    for (const auto& [input, sizes] : function_.default_shapes)
      builder_.shape_hints.push_back(
          {IR::ShapeHint::default_shape, ir_tensors_.at(input), {sizes.begin(), sizes.end()}});
    for (const auto& [input, ranges] : function_.range_dims) {
      std::vector<uint64_t> bounds;
      for (const auto& [lower, upper] : ranges) bounds.insert(bounds.end(), {uint64_t(lower), uint64_t(upper)});
      builder_.shape_hints.push_back({IR::ShapeHint::range, ir_tensors_.at(input), std::move(bounds)});
    }
    // If inputs have default shapes, the graph also stores which other tensors have dynamic sizes, and marks these
    // sizes as unknown.
    if (function_.default_shapes.empty()) return;
    for (const Tensor* tensor : function_.tensors_sorted_by_id())
      if (const IR::gen::Tensor* ir_tensor = ir_tensors_.find(tensor);
          ir_tensor && tensor->has_dynamic_shape() && tensor->dynamic_part_id == 0)
        builder_.shape_hints.push_back(
            {IR::ShapeHint::default_shape, ir_tensor, std::vector(tensor->rank(), IR::none)});
  }

  int add_operations() {
    for (const auto& [ir_block, block] : blocks_by_index_) {
      builder_.current_subgraph = ir_block;
      for (Operation* op : PrefetchedList(block->operations)) {
        for (const auto* bindings : {&op->inputs(), &op->outputs()})
          for (const auto& [name, tensor] : *bindings) find_or_add_view(*tensor);
        if (const auto* loop = dynamic_cast<const op::while_loop*>(op))
          for (const Tensor* body_result : loop->body_results) find_or_add_view(*body_result);
        if (const int failure = op->generate_ir(builder_, ir_tensors_, op->target_unit)) return failure;
      }
      uint64_t& scratch = builder_.functions.back().scratch_size;
      ir_block->operations.for_each([&](const auto& call) { scratch = std::max(scratch, call.scratch_size); });
    }
    return 0;
  }

  struct BlockPair { IR::gen::Subgraph* ir_block; Subgraph* block; };

  IR::gen::Builder& builder_;
  Function& function_;
  TensorMap ir_tensors_;
  arena_map<const Subgraph*, BlockPair> block_pairs_;    // don't iterate over this map: its order depends on addresses
  std::vector<BlockPair> blocks_by_index_;               // index: number of the block within the function
};

}  // namespace

int generate_ir_pass(Program& program) {
  const GraphOptionsInternal& options = *program.options();
  IR::gen::Builder builder;
  builder.minimize_size = options.wants_small_graph();
  builder.deduplication_mode = options.deduplication_mode;
  builder.separate_weights = options.separates_weights();
  builder.needs_tensor_names = options.get_generate_debug_info();
  const Function* last_function = nullptr;
  for (const std::string& name : program.function_names) {
    Function* function = program.find_function(name);
    if (!function) continue;
    if (FunctionWriter(builder, *function).write_function() != 0) return -1;
    last_function = function;
  }
  // From here on, only the builder's description is needed. Free the operations and tensors, so that their memory can
  // be reused for the graph.
  for (const auto& function : program.functions) {
    function->plans_memory_at_run_time = function->has_unbounded_dynamic_input();
    function->clear();
  }
  if (last_function && options.shape_bounding) builder.add_function_attribute(IR::FunctionAttribute::shape_bounding);
  if (last_function)
    builder.on_deduplicated = [last_function](const std::string& text) {
      last_function->report_message(information, "", text, IR::none);
    };

  for (const auto& [key, value] : options.user_data)
    builder.option_user_data[key].assign(static_cast<const char*>(value.data), value.size);
  builder.compiler_user_data["__CompilerVersion"] = IR::package_version;

  IR::Outputs outputs = IR::write_outputs(builder, options);
  if (!outputs.graph) return -1;
  program.graph_output = std::move(outputs.graph);
  program.weights_output = std::move(outputs.weights);
  return 1;
}

}  // namespace velt::graph_compiler
