/*
 * Breaks down the bytes of a serialized graph as text: first the sections, then the memory and
 * arguments of each function, then the constants. One object holds the graph, its header and the
 * stream, and its methods write as they go, so the order of the calls is the order of the output.
 * Section sizes are differences of header offsets, while the sizes of arguments and constants are
 * computed from shapes and data types. For constants, both ways meet: the distance to the next
 * constant minus the computed size is the padding. The offsets must therefore ascend, since all
 * differences are unsigned.
 */
#include "foundation/element.h"
#include "graph/ir/access.h"
#include "graph/ir/lookup.h"
#include "graph/ir/print.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <string>
#include <vector>

namespace velt {

// The unit is chosen before rounding, so a value just below a limit keeps the smaller unit:
// 1048575 bytes are 1023.999 KB and print as "1024.00 KB". 1536 bytes print as "1.50 KB".
void print_byte_size(std::FILE* out, uint64_t bytes) {
  constexpr uint64_t kilobyte = 1024, megabyte = 1024 * kilobyte, gigabyte = 1024 * megabyte;
  const auto print_in_unit = [&](uint64_t unit, const char* unit_name) {
    std::fprintf(out, "%.2f %s", double(float(bytes) / float(unit)), unit_name);
  };
  if (bytes < kilobyte) std::fprintf(out, "%llu B", (unsigned long long)bytes);
  else if (bytes < megabyte) print_in_unit(kilobyte, "KB");
  else if (bytes < gigabyte) print_in_unit(megabyte, "MB");
  else print_in_unit(gigabyte, "GB");
}

namespace {

class SizeReport {
 public:
  // Keeps references to the view and to the header at the start of the graph's bytes, so both must
  // outlive the report.
  SizeReport(const GraphView& graph, std::FILE* out)
      : graph_(graph), header_(*reinterpret_cast<const IR::SerializedHeader*>(graph.graph)), out_(out) {}

  void write_report() const {
    write_text("== Memory usage overview ==\n");
    write_size("IR : ", header_.total_file_size, "\n");
    write_sections();
    write_text("Functions:\n");
    for (const auto& function : graph_.functions) write_function(function);
    write_constants();
  }

 private:
  // Writes the text as it is, without a format string, so a percent sign in a name from the graph
  // does no harm.
  void write_text(const std::string& text) const { std::fwrite(text.data(), 1, text.size(), out_); }
  void write_size(const std::string& label, uint64_t bytes, const char* end = "") const {
    write_text(label);
    print_byte_size(out_, bytes);
    write_text(end);
  }

  // Without constants, `data_section_offset` isn't used at all, here or in `write_sections`.
  uint64_t get_data_section_size() const {
    return header_.has_constants() ? header_.user_data_offset - header_.data_section_offset : 0;
  }

  // Prints the size of each section, which is a part of the serialized graph.
  void write_sections() const {
    // Each section ends where the next one begins.
    const auto& header = header_;
    // The data section is optional, so without it the parameters extend to the user data. With
    // this choice and the two below, the listed sizes always add up to `total_file_size -
    // subgraph_offset`.
    const uint64_t parameters_end = header_.has_constants() ? header.data_section_offset : header.user_data_offset;
    const uint64_t user_data_end = header.has_debug_info() ? header.debug_info_offset : header.total_file_size;
    const uint64_t debug_info_size = header.has_debug_info() ? header.total_file_size - header.debug_info_offset : 0;
    struct { const char* label; uint64_t size; } const sections[] = {
        {"  - subgraph table      ", header.function_offset - header.subgraph_offset},
        {"  - function table      ", header.function_attribute_offset - header.function_offset},
        {"  - function attr table ", header.function_name_offset - header.function_attribute_offset},
        {"  - function name table ", header.argument_name_offset - header.function_name_offset},
        {"  - io table            ", header.operation_offset - header.argument_name_offset},
        {"  - operations table    ", header.operand_offset - header.operation_offset},
        {"  - op args table       ", header.layout_info_table_offset - header.operand_offset},
        {"  - layout table        ", header.tensor_offset - header.layout_info_table_offset},
        {"  - tensor table        ", header.shape_hint_offset - header.tensor_offset},
        {"  - FSI table           ", header.shape_area_offset - header.shape_hint_offset},
        {"  - tensor param table  ", header.operation_param_section_offset - header.shape_area_offset},
        {"  - op param table      ", parameters_end - header.operation_param_section_offset},
        {"  - data section        ", get_data_section_size()},
        {"  - metadata table      ", user_data_end - header.user_data_offset},
        {"  - debug information   ", debug_info_size},
    };
    for (const auto& section : sections) write_size(section.label, section.size, "\n");
  }

  // Returns the size of all elements without padding, or a meaningless number if a size is unknown.
  uint64_t compute_packed_bytes(const IR::SerializedTensor& tensor) const {
    const TensorShape shape = get_tensor_shape(graph_, tensor);
    uint64_t element_count = 1;
    // Sizes of 2, 3 and 4 give 24 elements, or 96 bytes with 4 bytes each. A tensor of rank 0
    // keeps the count of 1. The cast makes a negative, unknown size a huge number, and the
    // unsigned product wraps around.
    for (uint32_t i = 0; i < shape.rank; ++i) element_count *= static_cast<uint64_t>(shape.sizes[i]);
    const size_t bytes_per_element = element_bytes(shape.data_type);
    // Types for which `element_bytes` gives 0 are measured by their whole element count instead.
    // If that yields no size, the tensor counts as 0 bytes.
    if (bytes_per_element == 0) return packed_bytes(shape.data_type, element_count).value_or(0);
    return element_count * bytes_per_element;
  }

  // Ends with a space because the callers append a size or a label directly. A size of -1 would
  // print as 18446744073709551615.
  std::string format_type(const IR::SerializedTensor& tensor) const {
    const TensorShape shape = get_tensor_shape(graph_, tensor);
    std::string text = "tensor<" + std::string(element_name(shape.data_type)) + ", [";
    for (uint32_t i = 0; i < shape.rank; ++i) {
      if (i != 0) text += ", ";
      text += std::to_string(static_cast<uint64_t>(shape.sizes[i]));
    }
    return text + "] ";
  }

  void write_function(const IR::SerializedFunction& function) const {
    write_text("  " + std::string(get_function_name(graph_, function)) + "\n");
    write_size("    Workspace : ", function.workspace_size, "\n");
    write_size("    Scratch Memory : ", function.scratch_size, "\n");
    write_size("    Persistent Memory : ", function.persistent_size, "\n");
    // With 2 outputs and 3 inputs, the outputs are the arguments 0 to 1 and the inputs 2 to 4.
    const uint64_t argument_count = function.output_count + function.input_count;
    write_arguments("    Output Memory : ", function, 0, function.output_count);
    write_arguments("    Input Memory : ", function, function.output_count, argument_count);
  }

  // Prints the sizes of a function's arguments `begin` to `end - 1`, and their sum. The outputs come first, then the
  // inputs.
  void write_arguments(const char* label, const IR::SerializedFunction& function, uint64_t begin, uint64_t end) const {
    // Starts at the first argument rather than at `begin`, so that `i` below indexes both the
    // tensors and the names.
    const auto arguments = graph_.tensors.subspan(function.first_tensor, end);
    uint64_t total_bytes = 0;
    // The sum is printed above the list, so it needs a pass of its own.
    for (const IR::SerializedTensor& tensor : arguments.subspan(begin)) total_bytes += compute_packed_bytes(tensor);
    write_size(label, total_bytes, "\n");
    uint64_t i = 0;
    // Name entries differ in length and can't be indexed, so the names of the outputs are passed
    // over to reach those of the inputs.
    for (const NameEntry& argument : argument_names(graph_, function)) {
      if (i >= begin && i < end) {
        const std::string argument_label = "     - " + std::string(argument.name) + " " + format_type(arguments[i]);
        write_size(argument_label, compute_packed_bytes(arguments[i]), "\n");
      }
      ++i;
    }
  }

  // `tensor` points into the tensor table of the graph, and `size` includes the padding up to the
  // next constant.
  struct constant_span { const IR::SerializedTensor* tensor; uint64_t size; };

  // Returns the constants with the number of bytes that each takes in the graph, the largest ones first. Constants that
  // share their data are counted once.
  std::vector<constant_span> measure_constants() const {
    std::map<uint64_t, const IR::SerializedTensor*> constants_by_offset;
    // Of several constants at the same offset, the last one in the table stands for all of them.
    for (const auto& tensor : graph_.tensors)
      if (tensor.id.storage() == IR::Storage::constant) constants_by_offset[tensor.data_offset] = &tensor;
    // Each constant ends where the next one begins. The last one ends at the end of the weights, which may be stored
    // separately.
    std::vector<constant_span> constants;
    // `verify_graph` raises `weights_size_needed` to the end of the furthest constant. This keeps
    // `end - offset` from wrapping around when the weights are not in the graph and the data
    // section has no size.
    uint64_t end = std::max(get_data_section_size(), graph_.weights_size_needed);
    // Going backwards, offsets 0, 64 and 256 with an end of 300 give the sizes 44, 192 and 64.
    // Sorted, they become 192, 64 and 44.
    for (const auto& [offset, tensor] : constants_by_offset | std::views::reverse) {
      constants.push_back({.tensor = tensor, .size = end - offset});
      end = offset;
    }
    std::ranges::stable_sort(constants, std::ranges::greater{}, &constant_span::size);
    return constants;
  }

  // Prints a list of all constants with their sizes in the graph, and how much of this is padding.
  void write_constants() const {
    write_text("\n== Breakdown of IR constant data section ==\n");
    uint64_t total_data = 0, total_padding = 0;
    for (const auto& [tensor, size] : measure_constants()) {
      const uint64_t bytes = compute_packed_bytes(*tensor);
      // The size is smaller than the number of bytes if the constant is broadcast, so it has no padding.
      const uint64_t padding = size > bytes ? size - bytes : 0;
      print_byte_size(out_, size);
      std::fprintf(out_, " 0x%llx", (unsigned long long)tensor->id.word);
      // The name table is optional debug information, so it must not be searched when it is empty.
      const char* name = graph_.debug_tensor_names.empty() ? "" : get_tensor_debug_name(graph_, tensor->id.index());
      // Only a name ends the line here; without one, the type follows on the same line as the id.
      if (*name) std::fprintf(out_, " %s\n", name);
      write_size("        " + format_type(*tensor) + "data_size = ", bytes);
      write_size(" padding = ", padding, "\n");
      total_data += bytes;
      total_padding += padding;
    }
    // The percentage relates to the data alone, not to data and padding together: 100 bytes of
    // padding for 300 bytes of data are 33.33%.
    const float padding_percentage = 100 * float(total_padding) / float(total_data);
    std::fprintf(out_, "Total data = %zu, Total padding = %zu (%.2f%%)\n", size_t(total_data), size_t(total_padding),
                 double(padding_percentage));
  }

  const GraphView& graph_;
  const IR::SerializedHeader& header_;
  std::FILE* out_;
};

}  // namespace

void analyze_ir_size(const GraphView& graph, std::FILE* out) { SizeReport(graph, out).write_report(); }

}  // namespace velt
