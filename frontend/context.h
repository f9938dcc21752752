// What a reader works in: the block that it fills, and the names that it can see.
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

// Tensors by their own names. The names stay where they are, in the tensors.
class TensorNames {
 public:
  Tensor* find(std::string_view name) const;                     // or null
  void add(Tensor* tensor);                                      // in place of one that has the same name
  void remove(const Tensor* tensor);

 private:
  // A slot is small, since every look-up in a large program reads another part of the table.
  struct Slot { uint32_t hash, number; };                        // hash 0: free
  static uint32_t hash_of(std::string_view name) {
    return static_cast<uint32_t>(std::hash<std::string_view>()(name)) | uint32_t{1} << 31;
  }
  size_t place_of(uint32_t hash, std::string_view name) const;   // the name's, or the free one where it would go
  void grow();

  std::vector<Slot> slots_ = std::vector<Slot>(16);              // open addressing, at most half full
  std::vector<Tensor*> tensors_;                                 // by number; null: it was removed
};

// One block while it is read. Names resolve through the enclosing blocks; an inner one hides an outer one.
class ParserSubgraphContext {
 public:
  explicit ParserSubgraphContext(Subgraph& subgraph) : subgraph_(&subgraph) {}

  Subgraph& subgraph() const { return *subgraph_; }
  const GraphOptionsInternal& get_options() const { return *subgraph_->options(); }
  // Whether constant data will live inside the serialized graph.
  bool weights_inline() const { return !subgraph_->program()->options()->separates_weights(); }

  Tensor* find_tensor(std::string_view name) const;              // null when nothing of that name is visible
  Tensor* add_tensor(std::unique_ptr<Tensor> tensor);            // to the block, and visible under its own name
  std::unique_ptr<Tensor> release_tensor(Tensor* tensor);
  Tensor* rename_tensor(Tensor* tensor, std::string name);
  Tensor* hand_tensor_to_parent(Tensor* tensor, std::string name);
  void add_function_input(Tensor* tensor) { names_.add(tensor); }

  // A nested block with a context of its own, which lives as long as this one.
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

// The names of operators, as the opset of the function being read has them.
class ParseContext {
 public:
  explicit ParseContext(const QEF::IROpset& opset) : opset_(&opset) {}

  const QEF::IROpset& opset_of(const QEF::IROperation& operation) const {
    return operation.GetOpset() ? *operation.GetOpset() : *opset_;
  }
  // "not found in reverse map" for a name that the opset does not know.
  const std::string& canonical_operator_name(const QEF::IROperation& operation) const;

 private:
  const QEF::IROpset* opset_;
};

// Turns one operation of the model into operations of the block: 0, or nonzero after a message.
using OpReader = std::function<int(ParserSubgraphContext&, const QEF::IROperation&, const ParseContext&)>;

// The reader of an operator by its canonical name; null when there is none.
const OpReader* find_op_reader(const std::string& canonical_name);

// Reads a block's operations; what it returns becomes the outputs of the context's subgraph.
int parse_block(ParserSubgraphContext& context, const QEF::IRBlock& block, const ParseContext& names);

}  // namespace velt::graph_compiler
