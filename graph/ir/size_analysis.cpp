#include "foundation/element.h"
#include "foundation/layout.h"
#include "graph/ir/access.h"
#include "graph/ir/lookup.h"
#include "graph/ir/print.h"

#include <algorithm>
#include <map>
#include <string>
#include <vector>

namespace velt {

void print_byte_size(std::FILE* out, uint64_t bytes) {
  const auto print = [&](float unit, const char* name) {
    std::fprintf(out, "%.2f %s", double(float(bytes) / unit), name);
  };
  if (bytes <= 1023) std::fprintf(out, "%llu B", (unsigned long long)bytes);
  else if (bytes <= 0xfffff) print(1024, "KB");
  else if (bytes <= 0x3fffffff) print(1048576, "MB");
  else print(1073741824, "GB");
}

namespace {

class SizeReport {
 public:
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
  void write_text(const std::string& text) const { std::fwrite(text.data(), 1, text.size(), out_); }
  void write_size(const std::string& label, uint64_t bytes, const char* end = "") const {
    write_text(label);
    print_byte_size(out_, bytes);
    write_text(end);
  }

  uint64_t get_data_section_size() const {
    return header_.data_section_offset == IR::none ? 0 : header_.user_data_offset - header_.data_section_offset;
  }

  void write_sections() const {
    const auto& header = header_;
    const uint64_t parameters_end =
        header.data_section_offset == IR::none ? header.user_data_offset : header.data_section_offset;
    const uint64_t user_data_end = header.debug_info_offset ? header.debug_info_offset : header.total_file_size;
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
        {"  - debug information   ", header.debug_info_offset ? header.total_file_size - header.debug_info_offset : 0},
    };
    for (const auto& section : sections) write_size(section.label, section.size, "\n");
  }

  // Returns the number of elements times the bytes per element. Returns 0 for types with fewer than 8 bits, and a
  // meaningless number if a size is unknown.
  uint64_t compute_packed_bytes(const IR::SerializedTensor& tensor) const {
    const TensorShape shape = get_tensor_shape(graph_, tensor);
    uint64_t bytes = get_data_size(shape.data_type);
    for (uint32_t i = 0; i < shape.rank; ++i) bytes *= static_cast<uint64_t>(shape.sizes[i]);
    return bytes;
  }

  std::string format_type(const IR::SerializedTensor& tensor) const {
    const TensorShape shape = get_tensor_shape(graph_, tensor);
    std::string text = "tensor<" + std::string(element_name(shape.data_type)) + ", [";
    for (uint32_t i = 0; i < shape.rank; ++i)
      text += (i ? ", " : "") + std::to_string(static_cast<uint64_t>(shape.sizes[i]));
    return text + "] ";
  }

  void write_function(const IR::SerializedFunction& function) const {
    write_text("  " + std::string(get_function_name(graph_, function)) + "\n");
    write_size("    Workspace : ", function.workspace_size, "\n");
    write_size("    Scratch Memory : ", function.scratch_size, "\n");
    write_size("    Persistent Memory : ", function.persistent_size, "\n");
    write_arguments("    Output Memory : ", function, 0, function.output_count);
    write_arguments("    Input Memory : ", function, function.output_count,
                    function.output_count + function.input_count);
  }

  void write_arguments(const char* label, const IR::SerializedFunction& function, uint64_t begin, uint64_t end) const {
    uint64_t total_bytes = 0, argument_index = 0;
    for (uint64_t i = begin; i < end; ++i)
      total_bytes += compute_packed_bytes(graph_.tensors[function.first_tensor + i]);
    write_size(label, total_bytes, "\n");
    for (const NameEntry& argument : argument_names(graph_, function)) {
      if (argument_index >= begin && argument_index < end) {
        const IR::SerializedTensor& tensor = graph_.tensors[function.first_tensor + argument_index];
        write_size("     - " + std::string(argument.name) + " " + format_type(tensor), compute_packed_bytes(tensor),
                   "\n");
      }
      ++argument_index;
    }
  }

  void write_constants() const {
    write_text("\n== Breakdown of IR constant data section ==\n");
    // Constants with the same offset share their data, so they are counted once.
    std::map<uint64_t, const IR::SerializedTensor*> constants_by_offset;
    for (const auto& tensor : graph_.tensors)
      if (tensor.id.storage() == IR::Storage::constant) constants_by_offset[tensor.data_offset] = &tensor;
    struct constant_span { const IR::SerializedTensor* tensor; uint64_t size; };
    std::vector<constant_span> constants;
    // The last constant ends at the end of the weights, which may be stored separately.
    uint64_t next_offset = std::max(get_data_section_size(), graph_.weights_size_needed);
    for (auto entry = constants_by_offset.rbegin(); entry != constants_by_offset.rend();
         next_offset = entry->first, ++entry)
      constants.push_back({entry->second, next_offset - entry->first});
    std::ranges::stable_sort(constants, std::ranges::greater{}, &constant_span::size);

    uint64_t total_data = 0, total_padding = 0;
    for (const auto& [tensor, size] : constants) {
      const uint64_t bytes = compute_packed_bytes(*tensor),
                     // The size is smaller than the number of bytes if the constant is broadcast, so it has no padding.
                     padding = size > bytes ? size - bytes : 0;
      print_byte_size(out_, size);
      std::fprintf(out_, " 0x%llx", (unsigned long long)tensor->id.word);
      if (!graph_.debug_tensor_names.empty())
        if (const char* name = get_tensor_debug_name(graph_, tensor->id.index()); *name)
          std::fprintf(out_, " %s\n", name);
      write_size("        " + format_type(*tensor) + "data_size = ", bytes);
      write_size(" padding = ", padding, "\n");
      total_data += bytes;
      total_padding += padding;
    }
    std::fprintf(out_, "Total data = %zu, Total padding = %zu (%.2f%%)\n", size_t(total_data), size_t(total_padding),
                 double(100 * float(total_padding) / float(total_data)));
  }

  const GraphView& graph_;
  const IR::SerializedHeader& header_;
  std::FILE* out_;
};

}  // namespace

void analyze_ir_size(const GraphView& graph, std::FILE* out) { SizeReport(graph, out).write_report(); }

}  // namespace velt
