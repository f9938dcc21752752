#include "graph/ir/writer.h"

#include "foundation/element.h"
#include "graph/ir/adler32.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <unordered_map>

namespace velt::IR::gen {
namespace {

// --- Shapes -----------------------------------------------------------------------------------------

// Whether the tensor is contiguous, so that its strides needn't be stored: each stride must be the product of the inner
// sizes. Strides of dimensions of size 1 don't matter. Returns false if an inner size is dynamic, because the product
// is unknown then.
bool has_packed_strides(const Tensor& tensor) {
  const size_list& strides = tensor.strides;
  if (strides.empty() || tensor.sizes.empty()) return true;
  std::optional<int64_t> packed_stride = 1;
  for (size_t i = tensor.sizes.size(); i-- > 0;) {
    if (tensor.sizes[i] < 0 && tensor.storage == Storage::view) return false;
    if (tensor.sizes[i] == 1) continue;
    if (i >= strides.size() || !packed_stride || strides[i] != *packed_stride) return false;
    packed_stride = tensor.sizes[i] < 0 ? std::nullopt : checked_mul(*packed_stride, tensor.sizes[i]);
  }
  return true;
}

constexpr int64_t encode_size(int64_t size) { return size < 0 ? dynamic_size : size; }
constexpr int64_t encode_stride(int64_t stride) { return stride < -1 ? dynamic_size : stride; }

bool has_dynamic_shape_or_strides(const Tensor& tensor) {
  const auto is_negative = [](int64_t value) { return value < 0; };
  return std::ranges::any_of(tensor.sizes, is_negative) || std::ranges::any_of(*tensor.strides, is_negative);
}

uint32_t get_rank(const Tensor& tensor) {
  return static_cast<uint32_t>(tensor.version ? tensor.target->sizes.size() : tensor.sizes.size());
}

// --- Constants --------------------------------------------------------------------------------------

using Constants = std::vector<Tensor*>;                // in the order in which their records are written

// Calls `visit_constant` for the constants of one of two areas, until it returns false. The second area has the
// constants that were repacked for the VXA, a matrix accelerator. The first area has all others.
template <class F> bool for_each_constant(const Constants& constants, bool in_vxa_area, F&& visit_constant) {
  return std::ranges::all_of(
      constants, [&](Tensor* tensor) { return tensor->in_vxa_area != in_vxa_area || visit_constant(*tensor); });
}
bool has_vxa_area(const Constants& constants) { return std::ranges::any_of(constants, &Tensor::in_vxa_area); }

std::optional<uint64_t> checked_align_up(uint64_t offset, uint64_t alignment) {
  alignment = std::max<uint64_t>(alignment, 1);
  const auto end = checked_add(offset, alignment - 1);
  return end ? std::optional(*end / alignment * alignment) : end;
}

// Writes the constants to `weights`, and sets their data offsets. Depending on the deduplication mode, equal constants
// are stored only once.
//
// If `weights` is null, only computes the size. The result is exact, unless equal bytes are deduplicated: then it is an
// upper bound.
class ConstantWriter {
 public:
  ConstantWriter(const Builder& builder, const Constants& constants, std::byte* weights)
      : builder_(builder), constants_(constants), weights_(weights) {}

  bool write_all_constants() {
    if (!write_constant_area(false)) return false;
    if (!has_vxa_area(constants_)) return true;
    end_ = align_up(end_, data_alignment);
    return write_constant_area(true);
  }
  uint64_t size() const { return end_; }

 private:
  struct source_equality {
    size_t operator()(const DataSource* source) const { return source->hash(); }
    bool operator()(const DataSource* a, const DataSource* b) const { return a == b || a->equals(*b); }
  };
  struct byte_range { uint64_t offset, size; };

  bool write_constant_area(bool in_vxa_area) {
    offsets_by_source_.clear();
    ranges_by_checksum_.clear();
    return for_each_constant(constants_, in_vxa_area, [&](Tensor& tensor) { return write_constant(tensor); });
  }

  bool write_constant(Tensor& tensor) {
    const uint64_t alignment = std::max<uint64_t>(tensor.alignment, 1);
    const bool deduplicates_by_source = weights_ ? builder_.deduplication_mode != 0 : builder_.deduplication_mode == 1;
    if (deduplicates_by_source)
      if (const auto equal_source = offsets_by_source_.find(tensor.data.get());
          equal_source != offsets_by_source_.end() && equal_source->second % alignment == 0)
        return !weights_ || reuse_stored_data(tensor, equal_source->second, "equivalence");

    const auto start = checked_align_up(end_, alignment), size = compute_data_size(tensor);
    const auto end = checked_add(start, size);
    if (!end || *end >= INT64_MAX) return false;
    if (!weights_) {
      end_ = *end;
      if (deduplicates_by_source) offsets_by_source_.insert_or_assign(tensor.data.get(), *start);
      return true;
    }
    const byte_range range{*start, *size};
    const std::span<std::byte> bytes{weights_ + range.offset, range.size};
    if (!tensor.data->read_into(bytes)) return false;
    end_ = *end;
    uint64_t offset = range.offset;
    if (builder_.deduplication_mode == 2) {
      if (const auto equal_offset = find_or_record_equal_bytes(range, alignment)) {
        // Clear the bytes again, because the next constant is written here, and the padding between constants must be
        // 0.
        std::ranges::fill(bytes, std::byte{0});
        end_ = range.offset;
        offset = *equal_offset;
        reuse_stored_data(tensor, offset, "value");
      }
    }
    tensor.data_offset = offset;
    if (deduplicates_by_source) offsets_by_source_.insert_or_assign(tensor.data.get(), offset);
    return true;
  }

  bool reuse_stored_data(Tensor& tensor, uint64_t offset, const char* reason) {
    tensor.data_offset = offset;
    if (builder_.on_deduplicated)
      builder_.on_deduplicated("Deduplicated tensor " + *tensor.name + " to offset " + std::to_string(offset) + " by " +
                               reason);
    return true;
  }

  // Returns the offset of data that was written before, has the same bytes, and is sufficiently aligned. If there is
  // none, records `range` for later searches and returns nullopt.
  std::optional<uint64_t> find_or_record_equal_bytes(const byte_range& range, uint64_t alignment) {
    const std::byte* bytes = weights_ + range.offset;
    auto& candidates = ranges_by_checksum_[compute_adler32(1, {bytes, std::min<uint64_t>(range.size, 256)})];
    for (const byte_range& candidate : candidates)
      if (candidate.size == range.size && candidate.offset % alignment == 0 &&
          std::memcmp(weights_ + candidate.offset, bytes, range.size) == 0)
        return candidate.offset;
    candidates.push_back(range);
    return std::nullopt;
  }

  const Builder& builder_;
  const Constants& constants_;
  std::byte* const weights_;
  uint64_t end_ = 0;
  std::unordered_map<const DataSource*, uint64_t, source_equality, source_equality> offsets_by_source_;
  std::unordered_map<uint32_t, std::vector<byte_range>> ranges_by_checksum_;
};

// --- Sections ---------------------------------------------------------------------------------------

// A section of the serialized graph, to which bytes are appended. As long as the section has no memory, it only counts
// the bytes. Thus the same code first computes the size of a section, and then writes it.
class Section {
 public:
  uint64_t size() const { return size_; }             // also the offset of the next byte
  void set_memory(std::byte* start) { memory_ = start, size_ = 0; }

  void align(uint64_t alignment) { size_ = *checked_align_up(size_, alignment); }
  void append(const void* data, size_t size) {
    if (memory_ && size) std::memcpy(memory_ + size_, data, size);
    size_ += size;
  }
  template <class T> void append(const T& value) { append(&value, sizeof value); }
  // Appends the parameters of a kernel. Skips the parts that are 0, since the memory contains zeros already.
  void append(const PackedParameters& parameters, size_t size) {
    if (memory_)
      parameters.for_each_stored_range(
          [&](size_t offset, auto bytes) { std::memcpy(memory_ + size_ + offset, bytes.data(), bytes.size()); });
    size_ += size;
  }
  void append_text(const std::string& value) { append(value.c_str(), value.size() + 1); }
  void append_name_entry(uint64_t id, const std::string& name) {
    align(8);
    append(id);
    append(uint64_t{name.size()});
    append_text(name);
  }

 private:
  std::byte* memory_ = nullptr;
  uint64_t size_ = 0;
};

struct Sections {
  Section subgraphs, functions, function_attributes, function_names, argument_names, operations, operands, layout_info,
      tensors, shape_hints, shape_area, parameters, user_data, debug_operations, debug_tensor_names, debug_strings;
  uint64_t parameter_alignment = 4;
};

// The sections before the constants, in the order in which they are written, each with the header field that contains
// its offset.
constexpr struct { Section Sections::*section; uint64_t SerializedHeader::*offset_field; } section_offset_fields[] = {
    {&Sections::subgraphs, &SerializedHeader::subgraph_offset},
    {&Sections::functions, &SerializedHeader::function_offset},
    {&Sections::function_attributes, &SerializedHeader::function_attribute_offset},
    {&Sections::function_names, &SerializedHeader::function_name_offset},
    {&Sections::argument_names, &SerializedHeader::argument_name_offset},
    {&Sections::operations, &SerializedHeader::operation_offset},
    {&Sections::operands, &SerializedHeader::operand_offset},
    {&Sections::layout_info, &SerializedHeader::layout_info_table_offset},
    {&Sections::tensors, &SerializedHeader::tensor_offset},
    {&Sections::shape_hints, &SerializedHeader::shape_hint_offset},
    {&Sections::shape_area, &SerializedHeader::shape_area_offset},
    {&Sections::parameters, &SerializedHeader::operation_param_section_offset}};

class SectionWriter {
 public:
  explicit SectionWriter(const Builder& builder) : builder_(builder) {
    for (const auto& subgraph : builder.subgraphs) subgraphs_.push_back(subgraph.get());
    std::ranges::sort(subgraphs_, {}, &Subgraph::index);
    workspace_tensor_counts_.resize(subgraphs_.size());
    has_dynamic_tensors_.resize(builder.functions.size());
    for (size_t i = 0; i < builder.functions.size(); ++i)
      for (uint64_t k = builder.functions[i].first_tensor; k < find_tensor_end(i); ++k) {
        const Tensor& tensor = *builder.tensors[k];
        if (tensor.storage == Storage::workspace && tensor.owner) ++workspace_tensor_counts_[tensor.owner->index];
        has_dynamic_tensors_[i] = has_dynamic_tensors_[i] || has_dynamic_shape_or_strides(tensor);
      }
  }

  void write_sections(Sections& sections) const {
    write_subgraphs(sections);
    write_functions(sections);
    write_operations(sections);
    for (const auto& tensor : builder_.tensors) write_tensor(sections, *tensor);
    for (const Hint& hint : builder_.shape_hints) {
      sections.shape_hints.append(SerializedShapeHint{hint.kind, 0, hint.tensor->id, sections.shape_area.size()});
      sections.shape_area.append(hint.values.data(), 8 * hint.values.size());
    }
    write_user_data(sections);
  }

 private:
  void write_subgraphs(Sections& sections) const {
    uint64_t operation = 0;
    uint32_t function = 0;
    for (const Subgraph* subgraph : subgraphs_) {
      // Find the function that contains the subgraph. The subgraphs of a function follow its top subgraph.
      while (function + 1 < builder_.functions.size() &&
             builder_.functions[function + 1].top_subgraph <= subgraph->index)
        ++function;
      SerializedSubgraph serialized_subgraph{};
      serialized_subgraph.first_operation = operation;
      serialized_subgraph.last_operation = operation + subgraph->operations.size() - 1;
      serialized_subgraph.parent = subgraph->parent ? static_cast<int32_t>(subgraph->parent->index) : -1;
      serialized_subgraph.last_nested = subgraph->last_nested;
      serialized_subgraph.workspace_tensor_count = workspace_tensor_counts_[subgraph->index];
      serialized_subgraph.is_control_flow_body = subgraph->is_control_flow_body;
      serialized_subgraph.has_shape_pass = subgraph->operations.has_shape_pass();
      serialized_subgraph.function = function;
      sections.subgraphs.append(serialized_subgraph);
      operation += subgraph->operations.size();
    }
  }

  void write_functions(Sections& sections) const {
    auto output = builder_.outputs.begin(), input = builder_.inputs.begin();
    for (uint32_t index = 0; index < builder_.functions.size(); ++index) {
      const Function& function = builder_.functions[index];
      SerializedFunction serialized_function{};
      serialized_function.top_subgraph = static_cast<uint32_t>(function.top_subgraph);
      serialized_function.index = index;
      serialized_function.output_count = function.output_count;
      serialized_function.input_count = function.input_count;
      serialized_function.persistent_size = function.persistent_size;
      serialized_function.scratch_size = function.scratch_size;
      serialized_function.first_tensor = function.first_tensor;
      serialized_function.tensor_end = find_tensor_end(index);
      // If `has_dynamic_sizes` is true, a context copies the tensors, so that their sizes can be set at run time.
      const bool has_dynamic_sizes = function.dynamic_sizes || has_dynamic_tensors_[index];
      serialized_function.dynamic_size_flags = (has_dynamic_sizes ? 1 : 0) | (function.unbounded_sizes ? 2 : 0);
      serialized_function.attribute_count = static_cast<uint32_t>(function.attributes.size());
      serialized_function.attribute_offset = sections.function_attributes.size();
      for (const uint32_t code : function.attributes) sections.function_attributes.append(code);
      sections.function_names.append_name_entry(index, function.name);

      sections.argument_names.align(8);
      serialized_function.argument_name_offset = sections.argument_names.size();
      for (uint64_t i = 0; i < function.output_count; ++i, ++output)
        sections.argument_names.append_name_entry(output->tensor->id.word, output->name);
      for (uint64_t i = 0; i < function.input_count; ++i, ++input)
        sections.argument_names.append_name_entry(input->tensor->id.word, input->name);
      sections.functions.append(serialized_function);
    }
  }

  uint64_t find_tensor_end(size_t function_index) const {
    return function_index + 1 < builder_.functions.size() ? builder_.functions[function_index + 1].first_tensor
                                                          : builder_.tensors.size();
  }

  void write_operations(Sections& sections) const {
    for (const Subgraph* subgraph : subgraphs_)
      subgraph->operations.for_each([&](const CallList::Call& call) {
        if (call.parameter_size) {
          sections.parameter_alignment = std::max(sections.parameter_alignment, call.parameter_alignment);
          sections.parameters.align(call.parameter_alignment);
        }
        SerializedOperationV3 serialized_operation{};
        serialized_operation.kernel_id = call.kernel_id;
        serialized_operation.shape_pass = call.shape_pass != 0;
        serialized_operation.param_offset = sections.parameters.size();
        serialized_operation.param_size = call.parameter_size;
        serialized_operation.output_count = call.output_count;
        serialized_operation.input_count = call.input_count;
        serialized_operation.operand_offset = sections.operands.size();
        serialized_operation.layout_offset = sections.layout_info.size();
        serialized_operation.scratch_size = call.scratch_size;
        serialized_operation.persistent_offset = call.persistent_offset;
        sections.operations.append(serialized_operation);
        sections.parameters.append(call.parameters, call.parameter_size);
        for (const Tensor* tensor : call.operands) sections.operands.append(tensor->id);
        sections.layout_info.append(call.layout_flags.data(), call.layout_flags.size());
        for (const char* text : {call.description, call.name}) {
          sections.debug_operations.append(sections.debug_strings.size());
          sections.debug_strings.append_text(text);
        }
      });
  }

  void write_tensor(Sections& sections, const Tensor& tensor) const {
    SerializedTensor serialized_tensor{};
    serialized_tensor.id = tensor.id;
    serialized_tensor.subgraph = tensor.owner ? tensor.owner->index : ~0u;
    serialized_tensor.rank = get_rank(tensor);
    serialized_tensor.sd_available = tensor.sd_available;
    serialized_tensor.layout = choose_layout(tensor);
    serialized_tensor.shape_offset = sections.shape_area.size();
    serialized_tensor.data_offset = tensor.data_offset;
    switch (tensor.storage) {
      case Storage::user_output:
      case Storage::workspace:
      case Storage::shape_workspace: serialized_tensor.target_or_alignment = tensor.alignment; break;
      case Storage::view:
        serialized_tensor.target_or_alignment = tensor.target->id.word;
        // An empty view may begin beyond the end of its target, so set its offset to 0.
        if (std::ranges::count(tensor.sizes, 0) != 0) serialized_tensor.data_offset = 0;
        break;
      default: break;
    }
    sections.tensors.append(serialized_tensor);
    write_shape(sections.shape_area, tensor, serialized_tensor.layout);
    for (const uint64_t word : *tensor.extra_words) sections.shape_area.append(word);
    sections.debug_tensor_names.append(sections.debug_strings.size());
    sections.debug_strings.append_text(tensor.name);
  }

  void write_shape(Section& shape_area, const Tensor& tensor, Layout layout) const {
    if (layout == Layout::mutable_version) return shape_area.append(uint64_t{tensor.version});
    const ShapeBlockOffsets offsets = shape_block_offsets(layout, tensor.sizes.size());
    [[maybe_unused]] const uint64_t start = shape_area.size();
    shape_area.append(uint64_t{tensor.data_type});
    if (offsets.stripe) shape_area.append(uint64_t{tensor.stripes->alignment} << 32 | tensor.stripes->width);
    if (offsets.interleave) shape_area.append(uint64_t{tensor.stripes->interleave});
    for (const int64_t size : tensor.sizes) shape_area.append(encode_size(size));
    if (offsets.strides) {
      size_list strides = tensor.strides;
      strides.resize(tensor.sizes.size(), -1);
      for (const int64_t stride : strides) shape_area.append(encode_stride(stride));
    }
    if (offsets.interleave_factors)
      shape_area.append(tensor.interleave_factors->data(), 2 * tensor.interleave_factors->size());
    shape_area.align(8);
    assert(shape_area.size() - start == offsets.size);
  }

  void write_user_data(Sections& sections) const {
    const std::array maps{&builder_.option_user_data, &builder_.compiler_user_data};
    SerializedUserData entry{};
    for (const auto* map : maps)
      for (const auto& [key, value] : *map)
        entry.key_offset += sizeof entry, entry.value_offset += sizeof entry + key.size();
    for (const auto* map : maps)
      for (const auto& [key, value] : *map) {
        entry.key_size = key.size(), entry.value_size = value.size();
        sections.user_data.append(entry);
        entry.key_offset += key.size(), entry.value_offset += value.size();
      }
    for (const auto* map : maps)
      for (const auto& [key, value] : *map) sections.user_data.append(key.data(), key.size());
    for (const auto* map : maps)
      for (const auto& [key, value] : *map) sections.user_data.append(value.data(), value.size());
  }

  const Builder& builder_;
  std::vector<const Subgraph*> subgraphs_;             // sorted by index
  std::vector<uint64_t> workspace_tensor_counts_;
  std::vector<uint8_t> has_dynamic_tensors_;
};

// --- The serialized graph ---------------------------------------------------------------------------

// Returns a header with the offsets of all sections before the constants. The sizes of the sections must be known.
SerializedHeader make_header(const Builder& builder, const Sections& sections) {
  SerializedHeader header{};
  header.magic = ~magic;
  header.ir_version = version;
  uint64_t end = sizeof header;
  for (const auto& [section, offset_field] : section_offset_fields) {
    const bool is_parameters = section == &Sections::parameters;
    header.*offset_field = align_up(end, is_parameters ? sections.parameter_alignment : uint64_t{8});
    end = header.*offset_field + (sections.*section).size();
  }
  header.data_section_offset = builder.separate_weights ? none : align_up(end, data_alignment);
  header.total_file_size = end;

  header.user_data_count = builder.option_user_data.size() + builder.compiler_user_data.size();
  header.subgraph_count = builder.subgraphs.size();
  header.function_count = builder.functions.size();
  header.shape_hint_count = builder.shape_hints.size();
  for (const auto& subgraph : builder.subgraphs) header.operation_count += subgraph->operations.size();
  header.tensor_count = builder.tensors.size();
  return header;
}

// Adds the offsets of the sections after the constants to the header.
void add_sections_after_constants(SerializedHeader& header, const Sections& sections, uint64_t data_size,
                                  bool debug_info) {
  const uint64_t data_end =
      header.data_section_offset == none ? header.total_file_size : header.data_section_offset + data_size;
  header.user_data_offset = align_up(data_end, uint64_t{8});
  header.total_file_size = header.user_data_offset + sections.user_data.size();
  if (!debug_info) return;
  header.debug_info_offset = align_up(header.total_file_size, data_alignment);
  header.total_file_size = header.debug_info_offset + 24 + sections.debug_operations.size() +
                           sections.debug_tensor_names.size() + sections.debug_strings.size();
}

// Writes the header, and sets the memory into which the sections are written.
void write_header_and_place_sections(Sections& sections, const SerializedHeader& header, std::byte* graph) {
  for (const auto& [section, offset_field] : section_offset_fields)
    (sections.*section).set_memory(graph + header.*offset_field);
  sections.user_data.set_memory(graph + header.user_data_offset);
  // The offsets of the three sections with debug information. If the graph has none, these sections get no memory.
  uint64_t debug_section_offsets[3] = {header.debug_info_offset + 24};
  debug_section_offsets[1] = debug_section_offsets[0] + sections.debug_operations.size();
  debug_section_offsets[2] = debug_section_offsets[1] + sections.debug_tensor_names.size();
  if (header.debug_info_offset)
    std::memcpy(graph + header.debug_info_offset, debug_section_offsets, sizeof debug_section_offsets);
  sections.debug_operations.set_memory(header.debug_info_offset ? graph + debug_section_offsets[0] : nullptr);
  sections.debug_tensor_names.set_memory(header.debug_info_offset ? graph + debug_section_offsets[1] : nullptr);
  sections.debug_strings.set_memory(header.debug_info_offset ? graph + debug_section_offsets[2] : nullptr);
  std::memcpy(graph, &header, sizeof header);
}

}  // namespace

void Tensor::set_strides(const size_list& new_strides) {
  std::optional<int64_t> packed_stride = 1;
  bool are_packed = new_strides.size() == sizes.size();
  for (size_t i = sizes.size(); are_packed && i-- > 0;) {
    are_packed = packed_stride && sizes[i] >= 0 && new_strides[i] == *packed_stride;
    if (are_packed) packed_stride = checked_mul(*packed_stride, sizes[i]);
  }
  strides = heap_optional<size_list>();
  if (!are_packed) strides = new_strides;
}

Layout choose_layout(const Tensor& tensor) {
  if (tensor.version) return Layout::mutable_version;
  if (tensor.stripes->width) return tensor.stripes->interleave ? Layout::striped_interleaved : Layout::striped;
  if (!tensor.interleave_factors->empty())
    return tensor.has_dynamic_layout ? Layout::interleaved_dynamic : Layout::interleaved;
  if (tensor.has_dynamic_layout) return Layout::strided_dynamic;
  return has_packed_strides(tensor) ? Layout::plain : Layout::strided;
}

std::optional<uint64_t> compute_data_size(const Tensor& tensor) {
  if (tensor.stripes->width) return tensor.stripes->data_size;
  const size_list& strides = tensor.strides;
  std::optional<uint64_t> element_count = 1;
  if (strides.empty()) {
    for (const int64_t size : tensor.sizes) element_count = checked_mul(element_count, static_cast<uint64_t>(size));
  } else {
    // The data of a constant includes the padding after its last row. So its size is the largest stride times the size
    // of the dimension with this stride, but at least the distance from the first to the last element.
    const auto max_stride = std::ranges::max_element(strides);
    element_count = checked_mul(static_cast<uint64_t>(*max_stride),
                                static_cast<uint64_t>(tensor.sizes[max_stride - strides.begin()]));
    std::optional<uint64_t> spanned_elements = 1;
    for (size_t i = 0; i < tensor.sizes.size(); ++i) {
      if (tensor.sizes[i] == 0) return 0;
      spanned_elements = checked_add(
          spanned_elements, checked_mul(static_cast<uint64_t>(tensor.sizes[i] - 1), static_cast<uint64_t>(strides[i])));
    }
    element_count =
        element_count && spanned_elements ? std::optional(std::max(*element_count, *spanned_elements)) : std::nullopt;
  }
  // Elements with fewer than 8 bits are packed, except for palette indices, which take one byte each.
  const unsigned bits = element_bits(tensor.data_type);
  const element_info* element = find_element_info(tensor.data_type);
  if (bits >= 8 || !element || element->kind == element_class::indexed)
    return checked_mul(element_count, std::max<uint64_t>(element_bytes(tensor.data_type), 1));
  const auto total_bits = checked_mul(element_count, bits);
  return total_bits ? std::optional(*total_bits / 8 + (*total_bits % 8 != 0)) : total_bits;
}

void Builder::add_operation(Operation&& operation) {
  operation.shape_pass = std::ranges::all_of(operation.outputs, &Tensor::sd_available);
  current_subgraph->operations.add(operation);
}

struct GraphWriter::State {
  State(Builder& builder, Constants constants, bool debug_info)
      : builder(builder), constants(std::move(constants)), debug_info(debug_info), section_writer(builder) {
    section_writer.write_sections(sections);
    header = make_header(builder, sections);
  }

  const Builder& builder;
  const Constants constants;
  const bool debug_info;
  const SectionWriter section_writer;
  Sections sections;                         // The constructor only counts the bytes of the sections.
                                             // `GraphWriter::write` writes them.
  SerializedHeader header;                   // doesn't contain the offsets of the sections after the constants yet
};

GraphWriter::GraphWriter(Builder& builder, bool debug_info) {
  Constants constants;
  for (uint64_t i = 0; i < builder.tensors.size(); ++i) {
    Tensor& tensor = *builder.tensors[i];
    tensor.id = TensorId::make(tensor.storage, i);
    if (tensor.storage == Storage::constant) constants.push_back(&tensor);
  }
  state_ = std::make_unique<State>(builder, std::move(constants), debug_info);
}
GraphWriter::~GraphWriter() = default;

std::optional<OutputSizes> GraphWriter::compute_max_size() const {
  ConstantWriter constant_writer(state_->builder, state_->constants, nullptr);
  if (!constant_writer.write_all_constants()) return std::nullopt;
  SerializedHeader header = state_->header;
  add_sections_after_constants(header, state_->sections, constant_writer.size(), state_->debug_info);
  return OutputSizes{header.total_file_size, state_->builder.separate_weights ? constant_writer.size() : 0};
}

std::optional<OutputSizes> GraphWriter::write(std::byte* graph, std::byte* weights) {
  auto& [builder, constants, debug_info, section_writer, sections, partial_header] = *state_;
  SerializedHeader header = partial_header;
  ConstantWriter constant_writer(builder, constants,
                                 builder.separate_weights ? weights : graph + header.data_section_offset);
  if (!constant_writer.write_all_constants()) return std::nullopt;
  add_sections_after_constants(header, sections, constant_writer.size(), debug_info);
  write_header_and_place_sections(sections, header, graph);
  section_writer.write_sections(sections);
  return OutputSizes{header.total_file_size, builder.separate_weights ? constant_writer.size() : 0};
}

}  // namespace velt::IR::gen
