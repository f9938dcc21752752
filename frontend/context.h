// Context for the functions that read model operations: the block to which they add operations, and the tensor names
// that are visible in this block.
#pragma once

#include "graph/compiler/subgraph.h"
#include "qef/opset.h"

#include <velt/qef/program.h>

#include <cstdint>
#include <functional>
#include <list>
#include <string_view>
#include <vector>

namespace velt::graph_compiler {

// A hash table that finds tensors by name. The names of states are stored without their version suffix. Names aren't
// copied, so a tensor must be removed before it is renamed.
class TensorNames {
 public:
  Tensor* find(std::string_view name) const;                     // null if there is no such tensor
  void add(Tensor* tensor);                                      // replaces a tensor with the same name
  void remove(const Tensor* tensor);

 private:
  // Slots of the hash table only take 8 bytes, because almost every lookup in a large program causes a cache miss.
  struct Slot {
    uint32_t hash, tensor_index;
    bool is_free() const { return hash == 0; }
  };
  static uint32_t nonzero_hash(std::string_view name) {
    return static_cast<uint32_t>(std::hash<std::string_view>()(name)) | uint32_t{1} << 31;
  }
  // Returns the slot of the hash table that contains the name, or the free slot where the name would be inserted.
  size_t find_slot(uint32_t hash, std::string_view name) const;
  void double_slot_count();

  std::vector<Slot> slots_ = std::vector<Slot>(16);              // linear probing, at most half full
  std::vector<Tensor*> tensors_;                                 // in the order of insertion; null for removed tensors
};

// Context for reading one block of a model function: the function's body, a branch, or the body of a loop. Tensor names
// are looked up in this block, then in the enclosing blocks.
class ParserSubgraphContext {
 public:
  explicit ParserSubgraphContext(Subgraph& subgraph) : subgraph_(&subgraph) {}

  Subgraph& subgraph() const { return *subgraph_; }
  const GraphOptionsInternal& get_options() const { return *subgraph_->options(); }
  // Whether constants are stored in the serialized graph, not in a separate file.
  bool weights_inline() const { return !subgraph_->program()->options()->separates_weights(); }

  Tensor* find_tensor(std::string_view name) const;              // null if no visible tensor has this name
  Tensor* add_tensor(std::unique_ptr<Tensor> tensor);            // also makes the name visible
  std::unique_ptr<Tensor> release_tensor(Tensor* tensor);
  Tensor* rename_tensor(Tensor* tensor, std::string name);
  Tensor* hand_tensor_to_parent(Tensor* tensor, std::string name);
  void add_function_input(Tensor* tensor) { tensors_by_name_.add(tensor); }

  // Creates a nested block and returns its context, which is destroyed together with this one.
  ParserSubgraphContext& make_child_context();

  void report_message(uint32_t level, const std::string& location, const std::string& text, uint64_t qef_op_id) const {
    subgraph_->report_message(level, location, text, qef_op_id);
  }

 private:
  Subgraph* subgraph_;
  ParserSubgraphContext* parent_ = nullptr;
  TensorNames tensors_by_name_;
  std::list<ParserSubgraphContext> children_;
};

// Finds the opset of a model operation, which contains the definitions of operators. Operations without an opset of
// their own use the one of their function.
class ParseContext {
 public:
  explicit ParseContext(const QEF::IROpset& default_opset) : default_opset_(&default_opset) {}

  const QEF::IROpset& opset_of(const QEF::IROperation& qef_op) const {
    return qef_op.GetOpset() ? *qef_op.GetOpset() : *default_opset_;
  }
  // Returns the compiler's name for the operator of a model operation, or "not found in reverse map" if the opset
  // doesn't contain the operator.
  const std::string& canonical_operator_name(const QEF::IROperation& qef_op) const;

 private:
  const QEF::IROpset* default_opset_;
};

// Converts a model operation to `Operation` objects and adds them to the block. Throws a ReadFailure (see arguments.h)
// if the operation can't be read.
using OpReader = std::function<void(ParserSubgraphContext&, const QEF::IROperation&, const ParseContext&)>;

// Returns the function that converts uses of an operator to `Operation` objects. Returns null if there is none.
const OpReader* find_op_reader(const std::string& canonical_name);

// Reads the operations of a model block into the context's subgraph, and marks the results of the block as outputs of
// the subgraph. Throws a ReadFailure if an operation can't be read, or if a result doesn't exist.
void parse_block(ParserSubgraphContext& context, const QEF::IRBlock& block, const ParseContext& opsets);

}  // namespace velt::graph_compiler
