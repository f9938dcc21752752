// Prints the intermediate representation as indented text, for debugging the compiler.
#include "graph/compiler/subgraph.h"

#include <velt/qef/types.h>

#include <cinttypes>

namespace velt::graph_compiler {
namespace {

void print_indent(std::FILE* file, int level) { std::fprintf(file, "%*s", 2 * level, ""); }

void print_line(std::FILE* file, int level, const char* text) {
  print_indent(file, level);
  std::fprintf(file, "%s\n", text);
}

void print_sizes(std::FILE* file, const char* title, const std::vector<int64_t>& sizes) {
  std::fputs(title, file);
  char separator = ' ';
  for (int64_t size : sizes) {
    if (size < 0) std::fprintf(file, "%c{dynamic}", separator);
    else std::fprintf(file, "%c%" PRId64, separator, size);
    separator = 'x';
  }
}

// Prints a tensor on one line: its address, name, type, sizes and strides, and the name that it has in the model.
void print_tensor(const Tensor& tensor, std::FILE* file, int indent) {
  print_indent(file, indent);
  std::fprintf(file, "tensor %p '%s' %s", static_cast<const void*>(&tensor), tensor.name().c_str(),
               data_type_name(tensor.data_type));
  const bool is_scalar = tensor.rank() == 0;
  if (is_scalar) {
    std::fputs(" (scalar)", file);
  } else {
    print_sizes(file, " size: ", tensor.shape);
    if (!tensor.strides.empty()) print_sizes(file, " stride: ", tensor.strides);
  }
  std::fprintf(file, " (qef: %s)\n", tensor.qef_name->c_str());
}

template <class Tensors> void print_tensors(std::FILE* file, int indent, const char* title, const Tensors& tensors) {
  print_line(file, indent, title);
  for (const Tensor* tensor : tensors) print_tensor(*tensor, file, indent + 1);
}

}  // namespace

const char* data_type_name(VELTDataType type) {
  if (type == no_data_type) return "UNKNOWN";
  if (type == untyped_bytes) return "OPAQUE";
  if (type == QEF::string_data_type) return "STRING";
  return element_name(type).data();
}

void Operation::debug_print(std::FILE* file, int indent) const { print_line(file, indent, to_string().c_str()); }

void Subgraph::debug_print(std::FILE* file, int indent) const {
  print_indent(file, indent);
  std::fprintf(file, "subgraph %p:\n", static_cast<const void*>(this));
  print_tensors(file, indent, "Outputs:", outputs);
  print_contents(file, indent);
}

void Function::debug_print(std::FILE* file, int indent) const {
  print_indent(file, indent);
  std::fprintf(file, "function '%s':\n", name.c_str());
  print_tensors(file, indent, "Inputs:", inputs);
  print_tensors(file, indent, "Outputs:", output_list);
  print_contents(file, indent);
}

// Prints the tensors, operations and nested subgraphs. A nested subgraph follows the operation that executes it, with a
// deeper indentation. Subgraphs that no operation executes follow at the end, without indentation.
void Subgraph::print_contents(std::FILE* file, int indent) const {
  print_line(file, indent, "Tensors");
  for (const Tensor* tensor : tensors_sorted_by_id()) print_tensor(*tensor, file, indent + 1);
  print_line(file, indent, "Operations:");
  std::set<const Subgraph*> printed_subgraphs;
  const auto print_nested_subgraph = [&](const Subgraph* subgraph) {
    const bool is_new = printed_subgraphs.insert(subgraph).second;
    if (is_new) subgraph->debug_print(file, indent + 2);
  };
  visit_operations([&](const Operation* op) {
    op->debug_print(file, indent + 1);
    for (const Operation::NestedSubgraph& nested : op->nested_subgraphs()) print_nested_subgraph(nested.subgraph);
    if (const Subgraph* partition = op->invoked_partition()) print_nested_subgraph(partition);
    return 0;
  });
  for (const auto& child : children) {
    const bool is_printed = printed_subgraphs.contains(child.get());
    if (!is_printed) child->debug_print(file, /*indent=*/0);
  }
}

}  // namespace velt::graph_compiler
