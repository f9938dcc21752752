// The state of the readers: the block that is being created, and the names that are visible in it.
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

// A hash table of tensors, by their names without versions. It refers to the names in the tensors.
class TensorNames {
 public:
  Tensor* find(std::string_view name) const;                     // or null
  void add(Tensor* tensor);                                      // replaces a tensor with the same name
  void remove(const Tensor* tensor);

 private:
  // Slots are small because almost every lookup in a large program causes a cache miss.
  struct Slot { uint32_t hash, tensor_index; };                  // hash 0: the slot is free
  static uint32_t hash_of(std::string_view name) {
    return static_cast<uint32_t>(std::hash<std::string_view>()(name)) | uint32_t{1} << 31;
  }
  // Returns the slot with this name, or the free slot where it would be inserted.
  size_t find_slot(uint32_t hash, std::string_view name) const;
  void grow();

  std::vector<Slot> slots_ = std::vector<Slot>(16);              // linear probing, at most half full
  std::vector<Tensor*> tensors_;                                 // in the order of insertion; null if removed
};

// The context in which a block is read. Names are also looked up in the enclosing blocks; inner names hide outer ones.
class ParserSubgraphContext {
 public:
  explicit ParserSubgraphContext(Subgraph& subgraph) : subgraph_(&subgraph) {}

  Subgraph& subgraph() const { return *subgraph_; }
  const GraphOptionsInternal& get_options() const { return *subgraph_->options(); }
  // Whether constants are stored in the serialized graph, not in a separate file.
  bool weights_inline() const { return !subgraph_->program()->options()->separates_weights(); }

  Tensor* find_tensor(std::string_view name) const;              // or null if this name isn't visible
  Tensor* add_tensor(std::unique_ptr<Tensor> tensor);            // adds it to the block and to the names
  std::unique_ptr<Tensor> release_tensor(Tensor* tensor);
  Tensor* rename_tensor(Tensor* tensor, std::string name);
  Tensor* hand_tensor_to_parent(Tensor* tensor, std::string name);
  void add_function_input(Tensor* tensor) { names_.add(tensor); }

  // Creates a nested block, and its context, which lives as long as this one.
  ParserSubgraphContext& make_child_context();

  void report_message(uint32_t level, const std::string& location, const std::string& text, uint64_t qef_op_id) const {
    subgraph_->report_message(level, location, text, qef_op_id);
  }

 private:
  Subgraph* subgraph_;
  ParserSubgraphContext* parent_ = nullptr;
  TensorNames names_;
  std::list<ParserSubgraphContext> children_;
};

// The names of operators in the opset of the function that is being read.
class ParseContext {
 public:
  explicit ParseContext(const QEF::IROpset& opset) : opset_(&opset) {}

  const QEF::IROpset& opset_of(const QEF::IROperation& operation) const {
    return operation.GetOpset() ? *operation.GetOpset() : *opset_;
  }
  // Returns "not found in reverse map" if the opset doesn't contain the operator.
  const std::string& canonical_operator_name(const QEF::IROperation& operation) const;

 private:
  const QEF::IROpset* opset_;
};

// Creates the operations for an operation of the model. Returns 0, or a nonzero value after reporting an error.
using OpReader = std::function<int(ParserSubgraphContext&, const QEF::IROperation&, const ParseContext&)>;

// Returns the reader of an operator, or null if there is none.
const OpReader* find_op_reader(const std::string& canonical_name);

// Reads the operations of a block. Its results become the outputs of the context's subgraph.
int parse_block(ParserSubgraphContext& context, const QEF::IRBlock& block, const ParseContext& names);

}  // namespace velt::graph_compiler
