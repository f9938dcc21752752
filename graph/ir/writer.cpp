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

// Whether the strides of a tensor needn't be stored, because it is contiguous: each stride must be the product of the
// inner sizes. For example, the sizes [2, 3, 4] have the strides [12, 4, 1]. Strides of dimensions of size 1 don't
// matter. Returns false if an inner size is dynamic (negative), because the product is unknown then. The strides of
// views with dynamic sizes are always stored.
bool has_packed_strides(const Tensor& tensor) {
  const size_list& sizes = tensor.sizes;
  const size_list& strides = tensor.strides;
  if (strides.empty() || sizes.empty()) return true;
  std::optional<int64_t> packed_stride = 1;            // nullopt if it depends on a dynamic size, or after an overflow
  for (size_t i = sizes.size(); i-- > 0;) {
    const bool is_dynamic = sizes[i] < 0;
    if (is_dynamic && tensor.storage == Storage::view) return false;
    if (sizes[i] == 1) continue;
    if (i >= strides.size() || !packed_stride || strides[i] != *packed_stride) return false;
    packed_stride = is_dynamic ? std::nullopt : checked_mul(*packed_stride, sizes[i]);
  }
  return true;
}

// Whether the strides are those of a contiguous tensor with these sizes, which must all be static.
bool are_packed_strides(const size_list& strides, const size_list& sizes) {
  if (strides.size() != sizes.size()) return false;
  std::optional<int64_t> packed_stride = 1;
  for (size_t i = sizes.size(); i-- > 0;) {
    if (!packed_stride || sizes[i] < 0 || strides[i] != *packed_stride) return false;
    packed_stride = checked_mul(*packed_stride, sizes[i]);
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

// Returns how many elements the data of a constant has in memory, including padding, or nullopt if the number doesn't
// fit into 64 bits. For example, two rows of 3 elements with a row stride of 4 take 8 elements.
std::optional<uint64_t> count_stored_elements(const Tensor& tensor) {
  const size_list& strides = tensor.strides;
  if (strides.empty()) {
    std::optional<uint64_t> element_count = 1;
    for (const int64_t size : tensor.sizes) element_count = checked_mul(element_count, static_cast<uint64_t>(size));
    return element_count;
  }
  const bool is_empty = std::ranges::count(tensor.sizes, 0) != 0;
  if (is_empty) return 0;
  // The data includes the padding after its last row. So its size is the largest stride times the size of the dimension
  // with this stride, but at least the distance from the first to the last element.
  const auto max_stride = std::ranges::max_element(strides);
  const int64_t size_at_max_stride = tensor.sizes[max_stride - strides.begin()];
  const auto padded_elements =
      checked_mul(static_cast<uint64_t>(*max_stride), static_cast<uint64_t>(size_at_max_stride));
  std::optional<uint64_t> spanned_elements = 1;
  for (size_t i = 0; i < tensor.sizes.size(); ++i) {
    const auto last_index = static_cast<uint64_t>(tensor.sizes[i] - 1);
    spanned_elements = checked_add(spanned_elements, checked_mul(last_index, static_cast<uint64_t>(strides[i])));
  }
  if (!padded_elements || !spanned_elements) return std::nullopt;
  return std::max(*padded_elements, *spanned_elements);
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

  // Writes the data of all constants, or only computes its size if `weights_` is null. `end_` is the end of the data so
  // far. Returns false if the data of a constant can't be read, or a size doesn't fit into 63 bits.
  bool write_all_constants() {
    for (Tensor* tensor : constants_)
      if (!tensor->in_vxa_area && !write_constant(*tensor)) return false;
    // The constants that were repacked for the VXA, a matrix accelerator, are in an area of their own. They don't share
    // data with other constants.
    const bool has_vxa_area = std::ranges::any_of(constants_, &Tensor::in_vxa_area);
    if (!has_vxa_area) return true;
    end_ = align_up(end_, data_alignment);
    offsets_by_source_.clear();
    ranges_by_checksum_.clear();
    for (Tensor* tensor : constants_)
      if (tensor->in_vxa_area && !write_constant(*tensor)) return false;
    return true;
  }
  uint64_t size() const { return end_; }

 private:
  struct source_equality {
    size_t operator()(const DataSource* source) const { return source->hash(); }
    bool operator()(const DataSource* a, const DataSource* b) const { return a == b || a->equals(*b); }
  };
  struct byte_range { uint64_t offset, size; };

  // Values of `Builder::deduplication_mode`.
  static constexpr int deduplicate_equal_sources = 1, deduplicate_equal_bytes = 2;

  // Whether constants with equal sources share their data. When only the size is computed, this isn't assumed if equal
  // bytes are deduplicated, too: sharing requires an aligned offset, and offsets change if equal bytes are found.
  bool deduplicates_by_source() const {
    if (!weights_) return builder_.deduplication_mode == deduplicate_equal_sources;
    return builder_.deduplication_mode != 0;
  }

  // Writes the data of a constant after that of the previous one, or reuses equal data. `offsets_by_source_` has the
  // offset of the data from each source, and equal sources produce the same bytes. Without `weights_`, the memory for
  // the data, only adds its size. Returns false if the data can't be read, or the size is too large.
  bool write_constant(Tensor& tensor) {
    const uint64_t alignment = std::max<uint64_t>(tensor.alignment, 1);
    if (deduplicates_by_source()) {
      const auto equal_source = offsets_by_source_.find(tensor.data.get());
      if (equal_source != offsets_by_source_.end() && equal_source->second % alignment == 0) {
        if (weights_) reuse_stored_data(tensor, equal_source->second, "equivalence");
        return true;
      }
    }
    const std::optional<uint64_t> start = checked_align_up(end_, alignment);
    const std::optional<uint64_t> size = compute_data_size(tensor);
    const std::optional<uint64_t> end = checked_add(start, size);
    if (!end || *end >= INT64_MAX) return false;
    end_ = *end;
    if (weights_ && !write_data(tensor, {.offset = *start, .size = *size}, alignment)) return false;
    // If the same bytes were written before, `write_data` has set `data_offset` to their offset, not to `start`.
    if (deduplicates_by_source())
      offsets_by_source_.insert_or_assign(tensor.data.get(), weights_ ? tensor.data_offset : *start);
    return true;
  }

  // Writes the data of a constant to `range` in `weights_`, which ends at `end_`, the end of the data so far. If the
  // same bytes were written before, frees the range again and uses those bytes. Returns false if the data can't be
  // read.
  bool write_data(Tensor& tensor, const byte_range& range, uint64_t alignment) {
    const std::span<std::byte> bytes{weights_ + range.offset, range.size};
    if (!tensor.data->read_into(bytes)) return false;
    tensor.data_offset = range.offset;
    if (builder_.deduplication_mode != deduplicate_equal_bytes) return true;
    const std::optional<uint64_t> equal_offset = find_or_record_equal_bytes(range, alignment);
    if (!equal_offset) return true;
    // Clear the bytes again, because the next constant is written here, and the padding between constants must be 0.
    std::ranges::fill(bytes, std::byte{0});
    end_ = range.offset;
    reuse_stored_data(tensor, *equal_offset, "value");
    return true;
  }

  void reuse_stored_data(Tensor& tensor, uint64_t offset, const char* reason) {
    tensor.data_offset = offset;
    if (!builder_.on_deduplicated) return;
    builder_.on_deduplicated("Deduplicated tensor " + *tensor.name + " to offset " + std::to_string(offset) + " by " +
                             reason);
  }

  // Searches for data that was written before, has the same bytes as `range`, and is sufficiently aligned. Returns its
  // offset. If there is none, records `range` for later searches and returns nullopt. Only ranges with the same
  // checksum are compared.
  std::optional<uint64_t> find_or_record_equal_bytes(const byte_range& range, uint64_t alignment) {
    constexpr uint64_t max_checked_size = 256;         // the checksum only includes this many bytes
    const std::byte* const bytes = weights_ + range.offset;
    const uint32_t checksum =
        compute_adler32(adler32_of_no_bytes, {bytes, std::min<uint64_t>(range.size, max_checked_size)});
    std::vector<byte_range>& candidates = ranges_by_checksum_[checksum];
    for (const byte_range& candidate : candidates) {
      if (candidate.size != range.size || candidate.offset % alignment != 0) continue;
      if (std::memcmp(weights_ + candidate.offset, bytes, range.size) == 0) return candidate.offset;
    }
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
  void set_memory(std::byte* start) {
    memory_ = start;
    size_ = 0;
  }

  void align(uint64_t alignment) { size_ = *checked_align_up(size_, alignment); }
  void append(const void* data, size_t size) {
    if (memory_ && size) std::memcpy(memory_ + size_, data, size);
    size_ += size;
  }
  template <class T> void append(const T& value) { append(&value, sizeof value); }
  // Appends the parameters of a kernel. Skips the parts that are 0, since the memory contains zeros already.
  void append(const PackedParameters& parameters, size_t size) {
    const auto copy_range = [&](size_t offset, std::span<const std::byte> bytes) {
      std::memcpy(memory_ + size_ + offset, bytes.data(), bytes.size());
    };
    if (memory_) parameters.for_each_stored_range(copy_range);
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
// its offset. `are_sections_in_order` checks this order when a graph is opened.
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
    for (size_t function = 0; function < builder.functions.size(); ++function)
      for (uint64_t i = builder.functions[function].first_tensor; i < find_tensor_end(function); ++i) {
        const Tensor& tensor = *builder.tensors[i];
        if (tensor.storage == Storage::workspace && tensor.owner) ++workspace_tensor_counts_[tensor.owner->index];
        if (has_dynamic_shape_or_strides(tensor)) has_dynamic_tensors_[function] = true;
      }
  }

  // Writes the records of the graph into its sections. If a section has no memory yet, its size is counted instead, so
  // this function is called twice: first to find out the sizes, and then to write. The sizes must not depend on values
  // that are set between the two calls, such as the offsets of constants.
  void write_sections(Sections& sections) const {
    write_subgraphs(sections);
    write_functions(sections);
    for (const Subgraph* subgraph : subgraphs_)
      subgraph->operations.for_each([&](const CallList::Call& call) { write_operation(sections, call); });
    for (const auto& tensor : builder_.tensors) write_tensor(sections, *tensor);
    // Shape hints are default sizes, or ranges of sizes, for dynamic dimensions.
    for (const Hint& hint : builder_.shape_hints) {
      sections.shape_hints.append(SerializedShapeHint{
          .kind = hint.kind, .padding = 0, .tensor = hint.tensor->id, .values_offset = sections.shape_area.size()});
      sections.shape_area.append(hint.values.data(), hint.values.size() * sizeof hint.values[0]);
    }
    write_user_data(sections);
  }

 private:
  // Writes a record for each subgraph: the operations of a function, branch or loop body. The operations of all
  // subgraphs are stored one after another, so a record contains the indices of the first and of the last one.
  // `last_nested` is the index of the last subgraph inside this one.
  void write_subgraphs(Sections& sections) const {
    uint64_t next_operation = 0;
    uint32_t function = 0;
    for (const Subgraph* subgraph : subgraphs_) {
      // Find the function that contains the subgraph. The subgraphs of a function follow its top subgraph.
      while (function + 1 < builder_.functions.size() &&
             builder_.functions[function + 1].top_subgraph <= subgraph->index)
        ++function;
      const uint64_t first_operation = next_operation;
      next_operation += subgraph->operations.size();
      sections.subgraphs.append(SerializedSubgraph{
          .first_operation = first_operation,
          .last_operation = next_operation - 1,
          .parent = subgraph->parent ? static_cast<int32_t>(subgraph->parent->index) : -1,
          .last_nested = subgraph->last_nested,
          .workspace_tensor_count = workspace_tensor_counts_[subgraph->index],
          .is_control_flow_body = subgraph->is_control_flow_body,
          .has_shape_pass = subgraph->operations.has_shape_pass(),
          .padding = {},
          .function = function});
    }
  }

  // Writes a record for each function of the graph, with its name, its attributes, and the names of its arguments.
  // `sections` are the parts of the serialized graph. If a section has no memory yet, nothing is written, but its size
  // is counted. The size of a section is also the offset of the next record. The workspace size is set later, when
  // memory is planned.
  void write_functions(Sections& sections) const {
    // The builder lists the arguments of all functions, one function after the other.
    auto next_output = builder_.outputs.begin(), next_input = builder_.inputs.begin();
    for (uint32_t index = 0; index < builder_.functions.size(); ++index) {
      const Function& function = builder_.functions[index];
      sections.argument_names.align(8);
      const uint64_t argument_name_offset = sections.argument_names.size();
      const uint64_t attribute_offset = sections.function_attributes.size();
      sections.functions.append(SerializedFunction{
          .top_subgraph = static_cast<uint32_t>(function.top_subgraph),
          .index = index,
          .output_count = function.output_count,
          .input_count = function.input_count,
          .workspace_size = 0,
          .persistent_size = function.persistent_size,
          .scratch_size = function.scratch_size,
          .first_tensor = function.first_tensor,
          .tensor_end = find_tensor_end(index),
          .argument_name_offset = argument_name_offset,
          .dynamic_size_flags = find_dynamic_size_flags(index),
          .attribute_count = static_cast<uint32_t>(function.attributes.size()),
          .padding = 0,
          .attribute_offset = attribute_offset});
      for (const uint32_t code : function.attributes) sections.function_attributes.append(code);
      sections.function_names.append_name_entry(index, function.name);
      next_output = write_argument_names(sections, next_output, function.output_count);
      next_input = write_argument_names(sections, next_input, function.input_count);
    }
  }

  // Writes the names of `count` arguments from `argument` on. Returns an iterator to the next argument.
  static std::vector<Argument>::const_iterator write_argument_names(
      Sections& sections, std::vector<Argument>::const_iterator argument, uint64_t count) {
    for (uint64_t i = 0; i < count; ++i) {
      sections.argument_names.append_name_entry(argument->tensor->id.word, argument->name);
      ++argument;
    }
    return argument;
  }

  uint64_t find_dynamic_size_flags(size_t function_index) const {
    const Function& function = builder_.functions[function_index];
    uint64_t flags = 0;
    // With this flag, a context copies the tensors, so that their sizes can be set at run time.
    if (function.dynamic_sizes || has_dynamic_tensors_[function_index]) flags |= SerializedFunction::dynamic_flag;
    if (function.unbounded_sizes) flags |= SerializedFunction::unbounded_flag;
    return flags;
  }

  uint64_t find_tensor_end(size_t function_index) const {
    const bool is_last_function = function_index + 1 == builder_.functions.size();
    return is_last_function ? builder_.tensors.size() : builder_.functions[function_index + 1].first_tensor;
  }

  // Writes the record of a kernel call, and its parameters, operands and texts into their own sections. The record
  // contains their offsets. `layout_flags` tell for each operand when its memory is in use.
  void write_operation(Sections& sections, const CallList::Call& call) const {
    if (call.parameter_size != 0) {
      sections.parameter_alignment = std::max(sections.parameter_alignment, call.parameter_alignment);
      sections.parameters.align(call.parameter_alignment);
    }
    sections.operations.append(SerializedOperationV3{
        .kernel_id = call.kernel_id,
        .shape_pass = call.shape_pass != 0,
        .padding = {},
        .param_offset = sections.parameters.size(),
        .param_size = call.parameter_size,
        .output_count = call.output_count,
        .input_count = call.input_count,
        .operand_offset = sections.operands.size(),
        .layout_offset = sections.layout_info.size(),
        .scratch_size = call.scratch_size,
        .persistent_offset = call.persistent_offset});
    sections.parameters.append(call.parameters, call.parameter_size);
    for (const Tensor* tensor : call.operands) sections.operands.append(tensor->id);
    sections.layout_info.append(call.layout_flags.data(), call.layout_flags.size());
    for (const char* text : {call.description, call.name}) {
      sections.debug_operations.append(sections.debug_strings.size());
      sections.debug_strings.append_text(text);
    }
  }

  // Writes the record of a tensor, and its shape and its name into their own sections. `extra_words` follow the shape:
  // for example, how far each execution moves a state of a streaming function. `sd_available` is whether shape
  // deduction can read the elements. `target_or_alignment` is the target of a view, otherwise the alignment or 0.
  void write_tensor(Sections& sections, const Tensor& tensor) const {
    const Layout layout = choose_layout(tensor);
    // An empty view may begin beyond the end of its target, so set its offset to 0.
    const bool is_empty_view = tensor.storage == Storage::view && std::ranges::count(tensor.sizes, 0) != 0;
    sections.tensors.append(SerializedTensor{
        .id = tensor.id,
        .target_or_alignment = find_target_or_alignment(tensor),
        .subgraph = tensor.owner ? tensor.owner->index : SerializedTensor::no_subgraph,
        .rank = get_rank(tensor),
        .sd_available = tensor.sd_available,
        .padding = {},
        .layout = layout,
        .shape_offset = sections.shape_area.size(),
        .data_offset = is_empty_view ? 0 : tensor.data_offset});
    write_shape(sections.shape_area, tensor, layout);
    for (const uint64_t word : *tensor.extra_words) sections.shape_area.append(word);
    sections.debug_tensor_names.append(sections.debug_strings.size());
    sections.debug_strings.append_text(tensor.name);
  }

  static uint64_t find_target_or_alignment(const Tensor& tensor) {
    switch (tensor.storage) {
      case Storage::user_output:
      case Storage::workspace:
      case Storage::shape_workspace: return tensor.alignment;
      case Storage::view: return tensor.target->id.word;
      default: return 0;
    }
  }

  // Writes the shape block of a tensor, a record with its data type, its sizes and, depending on the layout, its
  // strides and other parameters. A modified version of a state has the shape of the first version, so its block only
  // contains the version number. In the block, negative sizes and strides are dynamic.
  void write_shape(Section& shape_area, const Tensor& tensor, Layout layout) const {
    if (layout == Layout::mutable_version) return shape_area.append(uint64_t{tensor.version});
    const ShapeBlockOffsets offsets = shape_block_offsets(layout, tensor.sizes.size());
    [[maybe_unused]] const uint64_t start = shape_area.size();
    shape_area.append(uint64_t{tensor.data_type});
    // One word has the width of the stripes in its lower half, and their alignment in the upper half.
    if (offsets.stripe) shape_area.append(uint64_t{tensor.stripes->alignment} << 32 | tensor.stripes->width);
    if (offsets.interleave) shape_area.append(uint64_t{tensor.stripes->interleave});
    for (const int64_t size : tensor.sizes) shape_area.append(encode_size(size));
    if (offsets.strides) {
      size_list strides = tensor.strides;
      strides.resize(tensor.sizes.size(), -1);
      for (const int64_t stride : strides) shape_area.append(encode_stride(stride));
    }
    if (offsets.interleave_factors) {
      const std::vector<uint16_t>& factors = *tensor.interleave_factors;
      shape_area.append(factors.data(), factors.size() * sizeof(uint16_t));
    }
    shape_area.align(8);
    assert(shape_area.size() - start == offsets.size);
  }

  // Writes the user data, texts that are stored in the graph under a key. The section has a table of all entries, then
  // their keys, then their values. The table contains the offset and the size of each key and value.
  void write_user_data(Sections& sections) const {
    std::vector<std::pair<std::string_view, std::string_view>> entries;
    entries.insert(entries.end(), builder_.option_user_data.begin(), builder_.option_user_data.end());
    entries.insert(entries.end(), builder_.compiler_user_data.begin(), builder_.compiler_user_data.end());
    uint64_t key_offset = entries.size() * sizeof(SerializedUserData);
    uint64_t value_offset = key_offset;
    for (const auto& [key, value] : entries) value_offset += key.size();
    for (const auto& [key, value] : entries) {
      sections.user_data.append(SerializedUserData{.key_size = key.size(), .value_size = value.size(),
                                                   .key_offset = key_offset, .value_offset = value_offset});
      key_offset += key.size();
      value_offset += value.size();
    }
    for (const auto& [key, value] : entries) sections.user_data.append(key.data(), key.size());
    for (const auto& [key, value] : entries) sections.user_data.append(value.data(), value.size());
  }

  const Builder& builder_;
  std::vector<const Subgraph*> subgraphs_;             // sorted by index
  std::vector<uint64_t> workspace_tensor_counts_;
  std::vector<bool> has_dynamic_tensors_;              // for each function
};

// --- The serialized graph ---------------------------------------------------------------------------

// Returns a header with the offsets of all sections before the constants. The sizes of the sections must be known.
// `section_offset_fields` lists the sections in their order, each with the field of the header that contains its
// offset.
SerializedHeader make_header(const Builder& builder, const Sections& sections) {
  SerializedHeader header{};
  header.magic = ~magic;               // marks the graph as incomplete until everything is written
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
  const uint64_t data_end = header.has_constants() ? header.data_section_offset + data_size : header.total_file_size;
  header.user_data_offset = align_up(data_end, uint64_t{8});
  header.total_file_size = header.user_data_offset + sections.user_data.size();
  if (!debug_info) return;
  header.debug_info_offset = align_up(header.total_file_size, data_alignment);
  header.total_file_size = header.debug_info_offset + sizeof(SerializedDebugInfo) + sections.debug_operations.size() +
                           sections.debug_tensor_names.size() + sections.debug_strings.size();
}

// Writes the beginning of the debug information, and sets the memory into which its sections are written.
void place_debug_sections(Sections& sections, uint64_t debug_info_offset, std::byte* graph) {
  SerializedDebugInfo info{};
  info.operations_offset = debug_info_offset + sizeof info;
  info.tensor_names_offset = info.operations_offset + sections.debug_operations.size();
  info.strings_offset = info.tensor_names_offset + sections.debug_tensor_names.size();
  std::memcpy(graph + debug_info_offset, &info, sizeof info);
  sections.debug_operations.set_memory(graph + info.operations_offset);
  sections.debug_tensor_names.set_memory(graph + info.tensor_names_offset);
  sections.debug_strings.set_memory(graph + info.strings_offset);
}

// Writes the header, and sets the memory into which the sections are written.
void write_header_and_place_sections(Sections& sections, const SerializedHeader& header, std::byte* graph) {
  std::memcpy(graph, &header, sizeof header);
  for (const auto& [section, offset_field] : section_offset_fields)
    (sections.*section).set_memory(graph + header.*offset_field);
  sections.user_data.set_memory(graph + header.user_data_offset);
  // Without debug information, its sections get no memory, so nothing is written.
  if (header.has_debug_info()) place_debug_sections(sections, header.debug_info_offset, graph);
}

}  // namespace

void Tensor::set_strides(const size_list& new_strides) {
  strides = heap_optional<size_list>();
  if (!are_packed_strides(new_strides, sizes)) strides = new_strides;
}

Layout choose_layout(const Tensor& tensor) {
  if (tensor.version) return Layout::mutable_version;
  if (tensor.stripes->width) return tensor.stripes->interleave ? Layout::striped_interleaved : Layout::striped;
  if (!tensor.interleave_factors->empty())
    return tensor.has_dynamic_layout ? Layout::interleaved_dynamic : Layout::interleaved;
  if (tensor.has_dynamic_layout) return Layout::strided_dynamic;
  return has_packed_strides(tensor) ? Layout::plain : Layout::strided;
}

// Returns the size of a constant in bytes, or nullopt if it doesn't fit into 64 bits. Constants that were repacked into
// stripes contain their size. For others, it follows from the shape.
std::optional<uint64_t> compute_data_size(const Tensor& tensor) {
  const bool is_striped = tensor.stripes->width != 0;
  if (is_striped) return tensor.stripes->data_size;
  const std::optional<uint64_t> element_count = count_stored_elements(tensor);
  // Elements with fewer than 8 bits are packed, except for palette indices, which take one byte each.
  const unsigned bits = element_bits(tensor.data_type);
  const element_info* element = find_element_info(tensor.data_type);
  const bool are_elements_packed = bits < 8 && element && element->kind != element_class::indexed;
  if (!are_elements_packed) {
    const uint64_t element_size = std::max<uint64_t>(element_bytes(tensor.data_type), 1);
    return checked_mul(element_count, element_size);
  }
  const std::optional<uint64_t> total_bits = checked_mul(element_count, bits);
  if (!total_bits) return std::nullopt;
  const bool ends_within_byte = *total_bits % 8 != 0;
  return *total_bits / 8 + (ends_within_byte ? 1 : 0);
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
  const Builder& builder = state_->builder;
  ConstantWriter constant_writer(builder, state_->constants, /*weights=*/nullptr);
  if (!constant_writer.write_all_constants()) return std::nullopt;
  SerializedHeader header = state_->header;
  add_sections_after_constants(header, state_->sections, constant_writer.size(), state_->debug_info);
  return OutputSizes{.graph = header.total_file_size, .weights = builder.separate_weights ? constant_writer.size() : 0};
}

std::optional<OutputSizes> GraphWriter::write(std::byte* graph, std::byte* weights) {
  const Builder& builder = state_->builder;
  SerializedHeader header = state_->header;
  std::byte* const constant_area = builder.separate_weights ? weights : graph + header.data_section_offset;
  ConstantWriter constant_writer(builder, state_->constants, constant_area);
  // The constants come first, because writing them sets the data offsets that the records of the tensors contain.
  if (!constant_writer.write_all_constants()) return std::nullopt;
  add_sections_after_constants(header, state_->sections, constant_writer.size(), state_->debug_info);
  write_header_and_place_sections(state_->sections, header, graph);
  state_->section_writer.write_sections(state_->sections);
  return OutputSizes{.graph = header.total_file_size, .weights = builder.separate_weights ? constant_writer.size() : 0};
}

}  // namespace velt::IR::gen
