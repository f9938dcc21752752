#include "graph/ir/access.h"
#include "graph/ir/kernel_info.h"
#include "graph/ir/lookup.h"
#include "graph/ir/print.h"

#include <map>
#include <string>
#include <vector>

namespace velt {
namespace {

using IR::Storage;

// Escapes quotes and backslashes, which have a special meaning in labels.
std::string escape_quotes(std::string_view text) {
  std::string result;
  for (const char c : text) {
    if (c == '"' || c == '\\') result += '\\';
    result += c;
  }
  return result;
}

class DotWriter {
 public:
  DotWriter(const GraphView& graph, std::FILE* out) : graph_(graph), out_(out) {
    for (const auto& function : graph.functions)
      for (const NameEntry& argument : argument_names(graph, function))
        argument_names_.emplace(argument.id, escape_quotes(argument.name));
    for (uint64_t op = 0; op < graph.operations.size(); ++op)
      for (const IR::TensorId operand : get_op_outputs(graph, graph.operations[op])) {
        const IR::TensorId root = resolve_views(operand);
        producers_[root.word].push_back(op);
        if (root.storage() == Storage::view) last_version_by_state_[get_tensor(graph, root).target_or_alignment] = root;
      }
  }

  void write_graph() {
    write_text("strict digraph {\n");
    for (uint64_t op = 0; op < graph_.operations.size(); ++op) write_operation(op);
    write_outputs();
    write_modified_states();
    write_text("}\n");
  }

 private:
  void write_text(const std::string& text) const { std::fwrite(text.data(), 1, text.size(), out_); }
  void write_edge(const std::string& source_node, const std::string& target_node, const std::string& label = "") const {
    write_text(source_node + " -> " + target_node + (label.empty() ? "" : " [label = \"" + label + "\" ]") + ";\n");
  }

  // Returns the tensor that owns the memory of a view. Stops at a modified version of a state, which is technically a
  // view, too.
  IR::TensorId resolve_views(IR::TensorId id) const {
    while (id.storage() == Storage::view && get_tensor(graph_, id).layout != IR::Layout::mutable_version)
      id = get_tensor(graph_, id).target();
    return id;
  }

  std::string find_argument_name(IR::TensorId id) const {
    const auto entry = argument_names_.find(id.word);
    return entry == argument_names_.end() ? "" : entry->second;
  }

  std::string get_tensor_label(IR::TensorId id) const {
    if (!graph_.debug_tensor_names.empty()) return escape_quotes(get_tensor_debug_name(graph_, id.index()));
    return "tensor_" + std::to_string(id.index());
  }

  std::string format_shape(IR::TensorId id) const {
    const TensorShape shape = get_tensor_shape(graph_, get_tensor(graph_, id));
    std::string text = "[";
    for (uint32_t i = 0; i < shape.rank; ++i)
      text += (i ? ", " : "") + (shape.sizes[i] < 0 ? "dyn" : std::to_string(shape.sizes[i]));
    return text + "]";
  }

  void write_operation(uint64_t index) const {
    const IR::SerializedOperationV3& op = graph_.operations[index];
    const std::string node = "op_" + std::to_string(index);
    write_text(node + " [label = \"" + std::to_string(index) + ":" + get_kernel_name(op.kernel_id) + "\n" +
               escape_quotes(get_op_description(graph_, index)) + "\", shape=\"box\"];\n");
    for (const IR::TensorId operand : get_op_operands(graph_, op).subspan(op.output_count))
      write_input_edge(node, operand);
  }

  void write_input_edge(const std::string& node, IR::TensorId operand) const {
    const IR::TensorId id = resolve_views(operand);
    const std::string label = get_tensor_label(operand), shape = format_shape(id), id_text = std::to_string(id.word);
    switch (id.storage()) {
      case Storage::user_input:
      case Storage::user_in_out: {
        const std::string source = (id.storage() == Storage::user_input ? "input_" : "inout_") + id_text;
        write_text(source + " [label = \"" + find_argument_name(id) + "\"];\n");
        return write_edge(source, node, label + "  " + shape);
      }
      case Storage::constant:
        write_text("constant_" + id_text + " [label = \"" + label + " " + shape +
                   "\", style=filled, color=lightgray];\n");
        return write_edge("constant_" + id_text, node);
      default: return write_edges_from_producers(id, node, label + " " + shape);
    }
  }

  void write_edges_from_producers(IR::TensorId id, const std::string& target_node,
                                  const std::string& label = "") const {
    if (const auto producers = producers_.find(id.word); producers != producers_.end())
      for (const uint64_t producer : producers->second)
        write_edge("op_" + std::to_string(producer), target_node, label);
  }

  void write_outputs() const {
    uint64_t index = 0;
    for (const auto& tensor : graph_.tensors) {
      if (tensor.id.storage() != Storage::user_output) continue;
      const std::string node = "output_" + std::to_string(index++);
      write_text(node + " [label = \"" + find_argument_name(tensor.id) + "\"];\n");
      write_edges_from_producers(tensor.id, node);
    }
  }

  void write_modified_states() const {
    uint64_t index = 0;
    for (const auto& [state, version] : last_version_by_state_) {
      const std::string node = "inout" + std::to_string(index++);
      const std::byte* block = graph_.shape_area.data() + get_tensor(graph_, version).shape_offset;
      write_text(node + " [label = \"" + find_argument_name({state}) + ".v" +
                 std::to_string(*reinterpret_cast<const uint64_t*>(block)) + "\"];\n");
      write_edges_from_producers(version, node);
    }
  }

  const GraphView& graph_;
  std::FILE* out_;
  std::map<uint64_t, std::string> argument_names_;            // the maps have `TensorId::word` as their key
  std::map<uint64_t, std::vector<uint64_t>> producers_;
  std::map<uint64_t, IR::TensorId> last_version_by_state_;    // last modified version of each state
};

}  // namespace

void write_ir_dot(const GraphView& graph, std::FILE* out) { DotWriter(graph, out).write_graph(); }

}  // namespace velt
