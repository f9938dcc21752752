// Writes the serialized graph: describes the compiled program to `IR::gen::Builder`, from which `IR::write_outputs`
// creates the graph.
#include "frontend/passes/passes.h"
#include "graph/compiler/subgraph.h"
#include "graph/ir/output_buffer.h"
#include "ops/control/control_op.h"

#include <algorithm>
#include <ranges>

namespace velt::graph_compiler {
namespace {

using IR::Storage;

// Describes a function to the builder. Names with `ir_` refer to the builder's descriptions.
//
// Tensors are added in this order: outputs, inputs, constants, intermediate tensors, views. The runtime finds the
// arguments of a function by their position in this order, and a view must come after its target.
class FunctionWriter {
 public:
  FunctionWriter(IR::gen::Builder& builder, Function& function) : builder_(builder), function_(function) {}

  // Describes the function to `builder_`, which writes the serialized graph later: first its blocks and tensors, then
  // its operations. A storage root is a tensor with memory of its own, which views may refer to. Returns 0, or a
  // nonzero value if an operation has reported an error.
  int write_function() {
    const Subgraph::StorageSummary storage_summary = function_.summarize_storage();
    add_function(storage_summary);
    add_subgraphs();
    add_outputs();
    add_inputs();
    for (const Tensor* constant : storage_summary.constants) {
      const bool has_data = dynamic_cast<const TensorConstant*>(constant) != nullptr;
      add_tensor(*constant, has_data ? Storage::constant : Storage::no_data, constant->owner);
    }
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

  // Adds the blocks of the function. Numbers them depth-first, so that the blocks nested in a block have the numbers
  // that follow its own number.
  void add_subgraphs() {
    visit_subgraphs_pre_order(function_, [&](Subgraph& block) {
      add_subgraph(block);
      return true;
    });
    for (const BlockPair& entry : blocks_ | std::views::reverse) {
      IR::gen::Subgraph* const parent = entry.ir_block->parent;
      if (parent) parent->last_nested = std::max(parent->last_nested, entry.ir_block->last_nested);
    }
  }
  // Describes a block to `builder_`, which writes the serialized graph later. A block is a list of operations: the body
  // of the function, a branch or the body of a loop. The enclosing block must have been added before.
  //
  // The blocks inside a block have the indices after its own, up to `last_nested`. No such block has been added yet, so
  // `last_nested` begins as the block's own index. When all blocks have been added, `add_subgraphs` updates it.
  void add_subgraph(Subgraph& block) {
    auto ir_block = std::make_unique<IR::gen::Subgraph>();
    ir_block->index = static_cast<uint32_t>(builder_.subgraphs.size());
    ir_block->last_nested = ir_block->index;
    ir_block->is_control_flow_body = block.is_control_flow_body;
    if (&block != &function_) {
      ir_block->parent = ir_blocks_.at(block.parent);
      ir_block->parent->children.push_back(ir_block.get());
    }
    block.ir_index = ir_block->index;
    ir_blocks_[&block] = ir_block.get();
    blocks_.push_back({.ir_block = ir_block.get(), .block = &block});
    builder_.subgraphs.push_back(std::move(ir_block));
  }

  // Returns the partition of the function that writes an output, since the shape of the output may depend on values
  // from earlier partitions. See partition.cpp.
  const Subgraph* find_writing_partition(const Tensor& output) const {
    if (output.dynamic_part_id == 0) return &function_;
    const auto is_writing_partition = [&](const BlockPair& entry) {
      return entry.block->id == int64_t(output.dynamic_part_id);
    };
    const auto found = std::ranges::find_if(blocks_, is_writing_partition);
    return found == blocks_.end() ? &function_ : found->block;
  }

  IR::gen::Tensor* add_tensor(const Tensor& tensor, Storage storage, const Subgraph* block) {
    IR::gen::Tensor ir_tensor = tensor.generate_ir(builder_);
    ir_tensor.storage = storage;
    const auto ir_block = ir_blocks_.find(block);
    if (ir_block != ir_blocks_.end()) ir_tensor.owner = ir_block->second;
    IR::gen::Tensor* added = builder_.add_tensor(std::move(ir_tensor));
    ir_tensors_.add(&tensor, added);
    return added;
  }

  void add_outputs() {
    for (const Tensor* output : function_.output_list) {
      const bool is_state = output->as_state() != nullptr;
      if (is_state) continue;                          // states are added as inputs
      IR::gen::Tensor* ir_output = add_tensor(*output, Storage::user_output, find_writing_partition(*output));
      builder_.outputs.push_back({output->name(), ir_output});
      ++builder_.functions.back().output_count;
    }
  }
  void add_inputs() {
    for (const Tensor* input : function_.inputs) {
      const Storage storage = input->as_state() ? Storage::user_in_out : Storage::user_input;
      builder_.inputs.push_back({input->unversioned_name(), add_tensor(*input, storage, &function_)});
      ++builder_.functions.back().input_count;
    }
  }

  // Describes an intermediate tensor to `builder_`, which writes the serialized graph later. Later versions of a state,
  // which a write creates, become views of the first version, since all versions have the same memory. Does nothing for
  // inputs and outputs of the function, which were added before.
  void add_intermediate_tensor(const Tensor& tensor) {
    const bool was_added = ir_tensors_.find(&tensor) != nullptr;
    if (was_added || tensor.is_function_input) return;
    const MutableTensor* state = tensor.as_state();
    if (state && state->version() > 0) {               // all versions of a state have the memory of the first one
      constexpr const Subgraph* no_block = nullptr;    // views don't belong to a block
      IR::gen::Tensor* ir_version = add_tensor(tensor, Storage::view, no_block);
      ir_version->target = ir_tensors_.at(state->first_version());
      return;
    }
    if (tensor.is_function_output) return;
    // Small tensors that determine shapes are computed before other memory is planned, so they have a workspace of
    // their own.
    const Storage storage = tensor.in_shape_workspace ? Storage::shape_workspace : Storage::workspace;
    IR::gen::Tensor* ir_tensor = add_tensor(tensor, storage, tensor.owner);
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
    IR::gen::Tensor* const ir_target = find_or_add_view(*view->target);
    IR::gen::Tensor* const ir_view = is_identity_view(*view) ? ir_target : add_view(*view, ir_target);
    ir_tensors_.add(view, ir_view);
    return ir_view;
  }
  IR::gen::Tensor* add_view(const TensorView& view, const IR::gen::Tensor* ir_target) {
    IR::gen::Tensor ir_view;
    ir_view.storage = Storage::view;
    if (builder_.needs_tensor_names) ir_view.name = view.name();
    ir_view.data_type = view.data_type;
    ir_view.sizes = view.shape;
    ir_view.set_strides(view.strides);
    ir_view.sd_available = view.sd_available;
    ir_view.target = ir_target;
    ir_view.data_offset = view.byte_offset;
    return builder_.add_tensor(std::move(ir_view));
  }

  // Adds what the model tells about dynamic sizes of inputs: default shapes, and minimum and maximum sizes.
  void add_shape_hints() {
    for (const auto& [input, sizes] : function_.default_shapes)
      add_shape_hint(IR::ShapeHint::default_shape, ir_tensors_.at(input), {sizes.begin(), sizes.end()});
    for (const auto& [input, ranges] : function_.range_dims) {
      std::vector<uint64_t> bounds;
      for (const auto& [lower, upper] : ranges) {
        bounds.push_back(uint64_t(lower));
        bounds.push_back(uint64_t(upper));
      }
      add_shape_hint(IR::ShapeHint::range, ir_tensors_.at(input), std::move(bounds));
    }
    // Default shapes of inputs come with hints that mark the sizes of all other dynamic tensors as unknown.
    const bool has_default_shapes = !function_.default_shapes.empty();
    if (has_default_shapes) add_hints_for_dynamic_tensors();
  }
  // If inputs have default shapes, the graph also stores which other tensors have dynamic sizes, and marks these sizes
  // as unknown.
  void add_hints_for_dynamic_tensors() {
    for (const Tensor* tensor : function_.tensors_sorted_by_id()) {
      const IR::gen::Tensor* ir_tensor = ir_tensors_.find(tensor);
      const bool belongs_to_later_partition = tensor->dynamic_part_id != 0;
      if (!ir_tensor || !tensor->has_dynamic_shape() || belongs_to_later_partition) continue;
      const std::vector unknown_sizes(tensor->rank(), IR::none);
      add_shape_hint(IR::ShapeHint::default_shape, ir_tensor, unknown_sizes);
    }
  }
  void add_shape_hint(IR::ShapeHint kind, const IR::gen::Tensor* ir_tensor, std::vector<uint64_t> values) {
    builder_.shape_hints.push_back({.kind = kind, .tensor = ir_tensor, .values = std::move(values)});
  }

  // Describes the operations of all blocks to `builder_`, which writes the serialized graph later. Before each
  // operation, adds the views that it uses. Returns 0, or the nonzero result of an operation that has reported an
  // error.
  int add_operations() {
    for (const auto& [ir_block, block] : blocks_) {
      builder_.current_subgraph = ir_block;
      for (Operation* op : PrefetchedList(block->operations)) {
        add_views_of_operands(*op);
        const int failure = op->generate_ir(builder_, ir_tensors_, op->target_unit);
        if (failure != 0) return failure;
      }
      // The function needs scratch memory for the operation that uses the most.
      uint64_t& scratch_size = builder_.functions.back().scratch_size;
      ir_block->operations.for_each([&](const auto& call) {
        scratch_size = std::max(scratch_size, call.scratch_size);
      });
    }
    return 0;
  }
  void add_views_of_operands(const Operation& op) {
    for (const auto& [name, input] : op.inputs()) find_or_add_view(*input);
    for (const auto& [name, output] : op.outputs()) find_or_add_view(*output);
    const auto* loop = dynamic_cast<const op::while_loop*>(&op);
    if (!loop) return;
    for (const Tensor* body_result : loop->body_results) find_or_add_view(*body_result);
  }

  struct BlockPair { IR::gen::Subgraph* ir_block; Subgraph* block; };

  IR::gen::Builder& builder_;
  Function& function_;
  TensorMap ir_tensors_;
  std::vector<BlockPair> blocks_;                        // all blocks of the function, depth-first
  arena_map<const Subgraph*, IR::gen::Subgraph*> ir_blocks_;  // don't iterate over this map: its order depends on
                                                              // addresses
};

void copy_options(const GraphOptionsInternal& options, IR::gen::Builder& builder) {
  builder.minimize_size = options.wants_small_graph();
  builder.deduplication_mode = options.deduplication_mode;
  builder.separate_weights = options.separates_weights();
  builder.needs_tensor_names = options.get_generate_debug_info();
  for (const auto& [key, value] : options.user_data)
    builder.option_user_data[key].assign(static_cast<const char*>(value.data), value.size);
}

// Frees the operations and tensors of all functions, so that their memory can be reused for the graph.
void free_operations_and_tensors(Program& program) {
  for (const auto& function : program.functions) {
    function->plans_memory_at_run_time = function->has_unbounded_dynamic_input();
    function->clear();
  }
}

}  // namespace

// Writes the compiled program as a serialized graph: first describes all functions to `builder`, then writes the graph,
// and the weights if they are separate. Returns 1, or -1 after an error.
int generate_ir_pass(Program& program) {
  const GraphOptionsInternal& options = *program.options();
  IR::gen::Builder builder;
  copy_options(options, builder);
  builder.compiler_user_data["__CompilerVersion"] = IR::package_version;

  const Function* last_function = nullptr;
  for (const std::string& name : program.function_names) {
    Function* function = program.find_function(name);
    if (!function) continue;
    if (FunctionWriter(builder, *function).write_function() != 0) return -1;
    last_function = function;
  }
  if (last_function) {
    // The runtime applies this attribute to the whole graph, whichever function has it.
    if (options.shape_bounding) builder.add_function_attribute(IR::FunctionAttribute::shape_bounding);
    // Reports each constant that shares its data with an equal one. Messages need a function, but any will do.
    builder.on_deduplicated = [last_function](const std::string& text) {
      last_function->report_message(information, "", text, no_model_operation);
    };
  }

  free_operations_and_tensors(program);                  // from here on, only `builder` is needed
  IR::Outputs outputs = IR::write_outputs(builder, options);
  if (!outputs.graph) return -1;
  program.graph_output = std::move(outputs.graph);
  program.weights_output = std::move(outputs.weights);
  return 1;
}

}  // namespace velt::graph_compiler
