/*
 * Prints a serialized graph as text: the header, the functions with their arguments, the
 * operations of each subgraph, the tensors, and the user data if there is any. `dump_ir` does this
 * only for a valid view, because `DumpWriter` reads the header directly from the bytes of the
 * graph. The writer changes no state of its own. Its functions print pieces of lines straight to
 * the file, so their order determines the format, and some of them leave it to their caller to end
 * the line.
 */
#include "foundation/element.h"
#include "graph/ir/access.h"
#include "graph/ir/kernel_info.h"
#include "graph/ir/lookup.h"
#include "graph/ir/print.h"

#include <array>
#include <cstdarg>

namespace velt {
namespace {

using IR::Layout;
using IR::Storage;
using llu = unsigned long long;

// The position of a name is the code of its attribute: code 0 prints arm64 and code 2 prints vxa2.
// Inserting a name in the middle would shift the names of all codes after it.
constexpr std::array function_attribute_names{
    "arm64", "vxa1", "vxa2", "vxa3", "task_runner_p_clusters", "task_runner_p_cores", "streaming"};

class DumpWriter {
 public:
  // `header_` refers to the bytes of the graph and isn't a copy, so these must remain in memory
  // while the writer is in use.
  DumpWriter(const GraphView& graph, std::FILE* out)
      : graph_(graph), header_(*reinterpret_cast<const IR::SerializedHeader*>(graph.graph)), out_(out) {}

  void write_graph() const {
    print("=== IR dump from memory at %p ===\n", static_cast<const void*>(graph_.graph));
    write_header();
    print("\n*** FUNCTIONS ***\n");
    for (const auto& function : graph_.functions) write_function(function);
    for (uint32_t i = 0; i < graph_.subgraphs.size(); ++i) write_subgraph(i);
    print("\n*** TENSORS ***\n");
    for (const auto& tensor : graph_.declared_tensors) write_tensor(tensor);
    if (header_.user_data_count) write_user_data();
    print("\n=== END OF DUMP ===\n");
  }

 private:
  // In the attribute, the format is argument 2 because the implicit `this` counts as argument 1.
  // It lets the compiler check the arguments of each call, which is why 64-bit values are cast to
  // `llu` for %llu.
  [[gnu::format(printf, 2, 3)]] void print(const char* format, ...) const {
    va_list arguments;
    va_start(arguments, format);
    std::vfprintf(out_, format, arguments);
    va_end(arguments);
  }

  // Codes beyond the end of `names` are printed as numbers, so a graph with attributes that have
  // no name here can still be dumped. With a single name, code 3 prints unknown(3).
  void write_enumerator_name(uint32_t code, std::span<const char* const> names) const {
    if (code < names.size()) print(" %s", names[code]);
    else print(" unknown(%u)", code);
  }

  // Prints the header of a serialized graph: its version, its size, and the offsets of its sections.
  void write_header() const {
    // The major version is in the upper 16 bits and the minor version in the lower 16 bits:
    // 0x00020005 prints 2.5.
    print("*** HEADER ***\n{\n  .ir_version = %u.%u\n", header_.ir_version >> 16, header_.ir_version & 0xffff);
    print("  .total_file_size = %llu bytes\n", (llu)header_.total_file_size);
    print("  .data_section_offset = %llu\n", (llu)header_.data_section_offset);
    print("  .operation_param_section_offset = %llu\n", (llu)header_.operation_param_section_offset);
    print("  .debug_info_offset = %llu\n", (llu)header_.debug_info_offset);
    print("  .layout_info_table_offset = %llu\n", (llu)header_.layout_info_table_offset);
    print("  .shape_workspace_size = %llu\n  .attributes = {", (llu)header_.shape_workspace_size);
    // The attributes are an array of 32-bit codes that begins directly after the header.
    const auto* attributes = reinterpret_cast<const uint32_t*>(graph_.graph + sizeof header_);
    // Only attribute 0 has a name. The others are printed as numbers.
    for (uint64_t i = 0; i < header_.attribute_count; ++i)
      write_enumerator_name(attributes[i], std::array{"placeholder"});
    print(" }\n}\n");
  }

  void write_function(const IR::SerializedFunction& function) const {
    print("'%s' -> #%u\n", get_function_name(graph_, function), function.index);
    print("  workspace = %llu bytes\n", (llu)function.workspace_size);
    print("  scratch memory = %llu bytes\n", (llu)function.scratch_size);
    print("  persistent memory = %llu bytes\n", (llu)function.persistent_size);
    print("  .dynamic_size_flags = {\n");
    if (function.has_dynamic_sizes()) print("    DYNAMIC_SIZES_PRESENT,\n");
    if (function.has_unbounded_sizes()) print("    DYNAMIC_SIZES_UNBOUNDED,\n");
    print("  }\n");
    write_function_attributes(function);
    write_arguments(function);
  }

  void write_function_attributes(const IR::SerializedFunction& function) const {
    print("  attributes = {");
    for (const uint32_t code : get_function_attributes(graph_, function)) {
      // This attribute has no entry in `function_attribute_names`, so it must be handled before
      // the lookup in the table.
      if (code == uint32_t(IR::FunctionAttribute::experimental_inout_support)) print(" experimental_inout_support");
      else write_enumerator_name(code, function_attribute_names);
    }
    print(" }\n");
  }

  // The names of the outputs come first, then those of the inputs, in a single list. With 2
  // outputs and 1 input, the heading of the inputs is printed before the argument with index 2.
  void write_arguments(const IR::SerializedFunction& function) const {
    print("\n  *** OUTPUTS ***\n");
    uint64_t argument_index = 0;
    for (const NameEntry& argument : argument_names(graph_, function)) {
      if (argument_index == function.output_count) print("\n  *** INPUTS ***\n");
      print("  '%s' -> 0x%llx\n", argument.name.data(), (llu)argument.id);
      ++argument_index;
    }
    // Without inputs, the loop ends before the index reaches `output_count`, so the heading is
    // still to be printed.
    if (function.input_count == 0) print("\n  *** INPUTS ***\n");
    print("\n");
  }

  void write_subgraph(uint32_t index) const {
    print("\n*** SUBGRAPH %u (fn: %u) ***\n", index, get_subgraph_function(graph_, index).index);
    for (const IR::SerializedOperationV3& op : get_subgraph_operations(graph_, index)) write_operation(op);
  }

  // `layout_flags` must have an entry for each operand, in the same order.
  void write_operands(std::span<const IR::TensorId> operands, const std::byte* layout_flags) const {
    const char* separator = "";
    for (size_t i = 0; i < operands.size(); ++i) {
      print("%s0x%llx[layout_flags=%u]", separator, (llu)operands[i].word, unsigned(layout_flags[i]));
      separator = ", ";
    }
  }

  // Prints an operation: its kernel, its operands, the position of its parameters, and the parameters themselves if the
  // kernel has a function for this.
  void write_operation(const IR::SerializedOperationV3& op) const {
    const uint64_t index = get_op_index(graph_, op);
    // The flags of the outputs are stored before those of the inputs, although the inputs are
    // printed first. With a `layout_offset` of 10, 2 outputs and 3 inputs, the outputs use entries
    // 10 and 11, and the inputs use entries 12 to 14.
    const std::byte* output_flags = graph_.layout_info.data() + op.layout_offset;
    const std::byte* input_flags = output_flags + op.output_count;
    print("op%5llu%s %s: {", (llu)index, op.shape_pass ? " [SHAPE PASS]" : "", get_kernel_name(op.kernel_id));
    write_operands(get_op_inputs(graph_, op), input_flags);
    print("} -> {");
    write_operands(get_op_outputs(graph_, op), output_flags);
    print("} param_offset=%llu param_size=%llu\n", (llu)op.param_offset, (llu)op.param_size);
    // The texts are only looked up if the graph has debug information for its operations.
    const bool has_debug_info = !graph_.debug_operations.empty();
    if (has_debug_info) {
      write_text_if_any(get_op_description(graph_, index));
      write_text_if_any(get_op_name(graph_, index));
    }
    if (op.scratch_size) print(" scratch_size=%llu", (llu)op.scratch_size);
    print("\n");
    // Both the kernel and its `dump` function may be absent. Then the line with the offset and
    // size of the parameters is all that is printed about them.
    const KernelInfo* kernel = find_kernel(op.kernel_id);
    if (kernel && kernel->dump) kernel->dump(get_op_params(graph_, op), out_);
  }

  // An empty text prints nothing, not even a line break. `text` must not be null, because its
  // first character is read.
  void write_text_if_any(const char* text) const {
    if (*text) print("  %s\n", text);
  }

  // Prints sizes or strides. `end` is printed after them.
  void write_dimensions(const char* name, const int64_t* values, uint32_t count, const char* end) const {
    print(" %s=[", name);
    for (uint32_t i = 0; i < count; ++i) {
      const bool is_dynamic = values[i] < 0;
      if (is_dynamic) print(" ?");
      else print(" %llu", (llu)values[i]);
    }
    print(" ]%s", end);
  }

  // Prints where the data of a tensor is: its kind of storage, and the offset in the constants, in the workspace
  // (memory for intermediate tensors) or in the target of a view.
  void write_storage(const IR::SerializedTensor& tensor) const {
    const auto offset = (llu)tensor.data_offset;
    // There is no default case, so compilers can warn if a new kind of storage isn't handled here.
    switch (tensor.id.storage()) {
      case Storage::no_data: return;
      case Storage::user_output: return print(" user_output");
      case Storage::user_input: return print(" user_input");
      case Storage::constant: return print(" constant_offset=%llu", offset);
      case Storage::workspace: return print(" workspace_offset=%llu", offset);
      // For a view, `target_or_alignment` contains the id of its target, in the same form as the
      // id at the beginning of each tensor's line.
      case Storage::view: return print(" view_of=0x%llx offset=%llu", (llu)tensor.target_or_alignment, offset);
      case Storage::user_in_out: return print(" user_in_out");
      case Storage::shape_workspace: return print(" shape_workspace_offset=%llu", offset);
    }
  }

  // Prints a tensor: its id, where its data is, its subgraph, its shape and its name.
  void write_tensor(const IR::SerializedTensor& tensor) const {
    print("0x%llx:", (llu)tensor.id.word);
    write_storage(tensor);
    // With a single subgraph, the owner is left out to keep the lines short.
    const bool has_several_subgraphs = graph_.subgraphs.size() >= 2;
    if (has_several_subgraphs) {
      if (tensor.subgraph == IR::SerializedTensor::no_subgraph) print(" subgraph=user");
      else print(" subgraph=%u", tensor.subgraph);
    }
    // A modified version of a state is printed with its version number instead of a shape. Both
    // branches end the line, so the name below begins on a new one.
    if (tensor.layout == Layout::mutable_version)
      print(" modified mutable tensor version = %llu\n", (llu)get_state_version(graph_, tensor));
    else write_shape(tensor, read_shape(graph_.declared_shape_area, tensor));
    if (!graph_.debug_tensor_names.empty()) write_text_if_any(get_tensor_debug_name(graph_, tensor.id.index()));
  }

  // Prints the memory layout, the data type and the sizes of a tensor, and some properties of states and constants.
  void write_shape(const IR::SerializedTensor& tensor, const TensorShape& shape) const {
    // `interleave_factors` and `strides` are null if the tensor has none. Otherwise they have one
    // element per dimension, like the sizes.
    if (shape.interleave_factors) {
      print(" interleave=[");
      for (uint32_t i = 0; i < shape.rank; ++i) print(" %u", shape.interleave_factors[i]);
      print(" ] ");
    }
    if (shape.strides) write_dimensions("stride", shape.strides, shape.rank, " ");
    const std::string_view type = element_name(shape.data_type);
    // `type` is a string view, which needn't end with NUL, so its length is passed as the
    // precision.
    print(" type=%.*s,", static_cast<int>(type.size()), type.data());
    write_dimensions("shape", shape.sizes, shape.rank, "");
    // A width of 0 means that the tensor isn't striped. The streaming advance and `sd_available`
    // are printed only for such tensors.
    const bool is_striped = shape.stripe_width != 0;
    if (is_striped) {
      print(" stripe_width=%u stripe_align=%u", shape.stripe_width, shape.stripe_alignment);
      if (tensor.layout == Layout::striped_interleaved) print(" interleave=%u", shape.interleave);
    } else {
      // How far each execution moves a state of a streaming function, which is a window over a signal.
      const std::optional<int64_t> advance = get_streaming_advance_bytes(graph_, tensor);
      if (advance) print(" streaming_advance_by=%llu", (llu)*advance);
      // Whether shape deduction knows the elements of the tensor.
      if (tensor.sd_available) print(" sd_available");
    }
    print("\n");
  }

  void write_user_data() const {
    print("\n=== USER DATA === \n");
    const auto* section = reinterpret_cast<const char*>(graph_.user_data.data());
    // The section begins with the table of entries. The offsets in an entry count from the
    // beginning of the section, not from the end of the table.
    const auto* entries = reinterpret_cast<const IR::SerializedUserData*>(section);
    for (const IR::SerializedUserData& entry : std::span(entries, header_.user_data_count)) {
      const char* key = section + entry.key_offset;
      const char* value = section + entry.value_offset;
      // The sizes limit how much of the key and the value is printed, so neither has to end with
      // NUL.
      print("-------> key='%.*s':\n        '%.*s'\n", int(entry.key_size), key, int(entry.value_size), value);
    }
  }

  const GraphView& graph_;
  const IR::SerializedHeader& header_;
  std::FILE* out_;
};

}  // namespace

void dump_ir(const GraphView& graph, std::FILE* out) {
  // The status must be checked before the writer is constructed, since the constructor already
  // forms a reference to the header. For any other status, nothing is written.
  if (graph.status == ViewStatus::valid) DumpWriter(graph, out).write_graph();
}

}  // namespace velt
