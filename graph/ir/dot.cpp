/*
 * Draws a graph as a diagram in the DOT language, with a box for each operation and edges along
 * the tensors that pass between them. `DotWriter` first goes through all operations and records
 * which of them write each tensor, after following views to the memory behind them. Printing
 * starts after that, since the edges between operations come from a lookup of these producers.
 * Final outputs and modified states get nodes of their own at the end, which use the same lookup.
 */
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

// Refers to the graph without copying it, so the graph must outlive the writer. The constructor
// fills the three maps, and the functions that write only read them.
class DotWriter {
 public:
  DotWriter(const GraphView& graph, std::FILE* out) : graph_(graph), out_(out) {
    // If an id occurs under several names, `emplace` keeps the first one.
    for (const auto& function : graph.functions)
      for (const NameEntry& argument : argument_names(graph, function))
        argument_names_.emplace(argument.id, escape_quotes(argument.name));
    // The ascending order matters: `add_producer` overwrites the last version of a state, so the
    // operation with the highest index must come last.
    for (uint64_t op = 0; op < graph.operations.size(); ++op)
      for (const IR::TensorId output : get_op_outputs(graph, graph.operations[op])) add_producer(output, op);
  }

  void write_graph() {
    // In a `strict` graph, repeated edges from one node to another are merged, so an operation
    // that reads the same tensor twice gets one edge.
    write_text("strict digraph {\n");
    for (uint64_t op = 0; op < graph_.operations.size(); ++op) write_operation(op);
    write_outputs();
    write_modified_states();
    write_text("}\n");
  }

 private:
  // Registers the operation under the tensor that owns the memory. This way, a write through a
  // view is also found by operations that read the target or another view of it.
  void add_producer(IR::TensorId output, uint64_t operation) {
    const IR::TensorId id = resolve_views(output);
    producers_[id.word].push_back(operation);
    // `resolve_views` returns a view only if it is a modified version of a state, so checking the
    // storage is enough here.
    const bool is_state_version = id.storage() == Storage::view;
    if (is_state_version) last_version_by_state_[get_tensor(graph_, id).target().word] = id;
  }

  void write_text(const std::string& text) const { std::fwrite(text.data(), 1, text.size(), out_); }
  void write_node(const std::string& node, const std::string& label) const {
    write_text(node + " [label = \"" + label + "\"];\n");
  }
  void write_edge(const std::string& source_node, const std::string& target_node, const std::string& label = "") const {
    const std::string attributes = label.empty() ? "" : " [label = \"" + label + "\" ]";
    write_text(source_node + " -> " + target_node + attributes + ";\n");
  }

  // Returns the tensor that owns the memory of a view. Stops at a modified version of a state, which is technically a
  // view, too.
  IR::TensorId resolve_views(IR::TensorId id) const {
    // For example, a view of a view of a workspace tensor takes two steps and ends at the
    // workspace tensor.
    while (id.storage() == Storage::view && get_tensor(graph_, id).layout != IR::Layout::mutable_version)
      id = get_tensor(graph_, id).target();
    return id;
  }

  std::string find_argument_name(IR::TensorId id) const {
    const auto entry = argument_names_.find(id.word);
    return entry == argument_names_.end() ? "" : entry->second;
  }

  std::string get_tensor_label(IR::TensorId id) const {
    // Debug names may contain quotes and need escaping. The fallback, for example tensor_12,
    // doesn't.
    if (!graph_.debug_tensor_names.empty()) return escape_quotes(get_tensor_debug_name(graph_, id.index()));
    return "tensor_" + std::to_string(id.index());
  }

  // Sizes 2, -1, 3 become "[2, dyn, 3]", and a tensor of rank 0 becomes "[]".
  std::string format_shape(IR::TensorId id) const {
    const TensorShape shape = get_tensor_shape(graph_, get_tensor(graph_, id));
    std::string text = "[";
    for (uint32_t i = 0; i < shape.rank; ++i) {
      if (i != 0) text += ", ";
      text += shape.sizes[i] < 0 ? "dyn" : std::to_string(shape.sizes[i]);
    }
    return text + "]";
  }

  void write_operation(uint64_t index) const {
    const IR::SerializedOperationV3& op = graph_.operations[index];
    const std::string node = "op_" + std::to_string(index);
    // The label contains a real line break, which DOT permits in quoted strings.
    write_text(node + " [label = \"" + std::to_string(index) + ":" + get_kernel_name(op.kernel_id) + "\n" +
               escape_quotes(get_op_description(graph_, index)) + "\", shape=\"box\"];\n");
    for (const IR::TensorId input : get_op_inputs(graph_, op)) write_input_edges(node, input);
  }

  // Writes an edge of a diagram in the DOT language for an input of the operation `op_node`. The edge begins at the
  // operation that produces the input, or at a new node if the input is an argument or a constant. If several
  // operations write the input, each of them gets an edge.
  void write_input_edges(const std::string& op_node, IR::TensorId input) const {
    // The maps have resolved ids as keys, so lookups must use `id`. Only the label is taken from
    // `input`, to show the name of the view that the operation reads.
    const IR::TensorId id = resolve_views(input);
    const std::string id_text = std::to_string(id.word);
    const std::string label = get_tensor_label(input);
    const std::string shape = format_shape(id);
    // The node is defined again for each operation that reads the argument. Its name and label
    // depend only on the id, so it remains a single node in the diagram.
    const auto write_argument = [&](const std::string& node) {
      write_node(node, find_argument_name(id));
      write_edge(node, op_node, label + "  " + shape);
    };
    switch (id.storage()) {
      case Storage::user_input: return write_argument("input_" + id_text);
      // This is a state before its first modification. Modified versions have the storage `view`,
      // so they reach the default case and are connected to the operations that wrote them.
      case Storage::user_in_out: return write_argument("inout_" + id_text);
      case Storage::constant: {
        const std::string node = "constant_" + id_text;
        write_text(node + " [label = \"" + label + " " + shape + "\", style=filled, color=lightgray];\n");
        return write_edge(node, op_node);
      }
      default: return write_edges_from_producers(id, op_node, label + " " + shape);
    }
  }

  void write_edges_from_producers(IR::TensorId id, const std::string& target_node,
                                  const std::string& label = "") const {
    const auto producers = producers_.find(id.word);
    // A tensor that no operation writes gets no edge.
    if (producers == producers_.end()) return;
    for (const uint64_t producer : producers->second)
      write_edge("op_" + std::to_string(producer), target_node, label);
  }

  void write_outputs() const {
    uint64_t output_index = 0;
    for (const auto& tensor : graph_.tensors) {
      if (tensor.id.storage() != Storage::user_output) continue;
      // The number counts outputs only, not all tensors. An output without a producer still
      // appears, as a node without edges.
      const std::string node = "output_" + std::to_string(output_index++);
      write_node(node, find_argument_name(tensor.id));
      write_edges_from_producers(tensor.id, node);
    }
  }

  void write_modified_states() const {
    uint64_t state_index = 0;
    for (const auto& [state, last_version] : last_version_by_state_) {
      // This name has no underscore, so it can't collide with the `inout_` nodes of unmodified
      // states.
      const std::string node = "inout" + std::to_string(state_index++);
      const uint64_t version_number = get_state_version(graph_, get_tensor(graph_, last_version));
      write_node(node, find_argument_name({state}) + ".v" + std::to_string(version_number));
      write_edges_from_producers(last_version, node);
    }
  }

  const GraphView& graph_;
  std::FILE* out_;
  // These names are escaped already, so they go into labels without another call of
  // `escape_quotes`.
  std::map<uint64_t, std::string> argument_names_;            // the maps have `TensorId::word` as their key
  std::map<uint64_t, std::vector<uint64_t>> producers_;
  std::map<uint64_t, IR::TensorId> last_version_by_state_;    // last modified version of each state
};

}  // namespace

void write_ir_dot(const GraphView& graph, std::FILE* out) { DotWriter(graph, out).write_graph(); }

}  // namespace velt
