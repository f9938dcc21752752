#include "graph/compiler/constant.h"

#include "foundation/element.h"
#include "graph/compiler/tensor.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <set>
#include <utility>

namespace velt::graph_compiler {
namespace {

std::atomic<uint64_t> next_equivalence_class{1};

// Combines two hashes into one. An exclusive or would be 0 for all pairs of equal hashes, such as those of the operands
// of x * x.
uint64_t combine_hash(uint64_t seed, uint64_t value) {
  seed = (seed ^ value) * 0x9e3779b97f4a7c15u;
  return seed ^ seed >> 32;
}

uint64_t hash_descriptor(const ConstantDescriptor& descriptor) {
  uint64_t hash = combine_hash(descriptor.data_type, descriptor.rank());
  for (int64_t size : descriptor.shape) hash = combine_hash(hash, uint64_t(size));
  for (int64_t stride : descriptor.strides) hash = combine_hash(hash, uint64_t(stride));
  return hash;
}

}  // namespace

ConstantDescriptor ConstantDescriptor::from_tensor(const Tensor& tensor) {
  return {tensor.data_type, tensor.shape, tensor.strides, nullptr, uint64_t(tensor.data_size_in_bytes())};
}

view make_view(VELTDataType type, const size_list& shape, const size_list& strides, void* data) {
  view result;
  result.data_type = type;
  result.data = data;
  result.rank = shape.size();
  if (result.rank > max_rank) throw std::length_error("more than 8 dimensions");
  std::copy(shape.begin(), shape.end(), result.size);
  std::copy(strides.begin(), strides.end(), result.stride);
  return result;
}

uint64_t tensor_storage_byte_size(const ConstantDescriptor& descriptor) {
  if (descriptor.byte_size) return descriptor.byte_size;
  const uint64_t element_count =
      descriptor.shape.empty() ? 1 : uint64_t(descriptor.shape[0]) * uint64_t(descriptor.strides[0]);
  return (element_count * element_bits(descriptor.data_type) + 7) / 8;
}

ConstantSource::pointer ConstantSource::from_memory(std::shared_ptr<const std::byte[]> data,
                                                    ConstantDescriptor descriptor,
                                                    std::optional<WeightFilePosition> file_position) {
  return pointer(new ConstantSource(std::move(descriptor), memory_data{std::move(data), std::move(file_position)}));
}

ConstantSource::pointer ConstantSource::from_generator(ConstantDescriptor descriptor,
                                                       GenerateDataFunction generate_data, std::vector<pointer> inputs,
                                                       std::shared_ptr<const GeneratorParams> params) {
  generator new_generator{generate_data, std::move(inputs), std::move(params), {}, 0, false};
  const pointer source(new ConstantSource(std::move(descriptor), std::move(new_generator)));
  source->adjust_input_consumer_counts(1);
  return source;
}

ConstantSource::ConstantSource(ConstantDescriptor descriptor, std::variant<memory_data, generator> origin)
    : descriptor_(std::move(descriptor)), origin_(std::move(origin)), equivalence_class_(next_equivalence_class++) {
  if (const memory_data* memory = std::get_if<memory_data>(&origin_)) {
    is_inline_ = !memory->file_position;
    hash_ = memory->file_position
                ? combine_hash(std::hash<std::string>{}(memory->file_position->path), memory->file_position->offset)
                : std::hash<const void*>{}(memory->data.get());
    return;
  }
  const generator& gen = std::get<generator>(origin_);
  hash_ = combine_hash(hash_descriptor(descriptor_), reinterpret_cast<uintptr_t>(gen.generate_data));
  if (gen.params) hash_ = combine_hash(hash_, gen.params->hash());
  for (const pointer& input : gen.inputs) {
    hash_ = combine_hash(hash_, input->hash_);
    is_inline_ &= input->is_inline_;
  }
}

// Releases the inputs, and their inputs in turn, in a loop. The chain of folded constants may be as long as the model,
// so recursive destructors could overflow the stack.
ConstantSource::~ConstantSource() {
  std::vector<pointer> released_sources;
  const auto release_inputs = [&](ConstantSource& source) {
    generator* gen = std::get_if<generator>(&source.origin_);
    if (!gen) return;
    if (!gen->has_run) source.adjust_input_consumer_counts(size_t(-1));
    std::move(gen->inputs.begin(), gen->inputs.end(), std::back_inserter(released_sources));
    gen->inputs.clear();
  };
  try {
    release_inputs(*this);
    while (!released_sources.empty()) {
      const pointer source = std::move(released_sources.back());
      released_sources.pop_back();
      if (source.use_count() == 1) release_inputs(const_cast<ConstantSource&>(*source));
    }
  // If there is no memory for the list of released sources, the remaining inputs are released recursively.
  } catch (const std::bad_alloc&) {
  }
}

void ConstantSource::adjust_input_consumer_counts(size_t increment) const {
  for (const pointer& input : std::get<generator>(origin_).inputs)
    if (const generator* gen = std::get_if<generator>(&input->origin_)) {
      gen->pending_consumer_count += increment;
      free_result_if_unneeded(*input);
    }
}

void ConstantSource::free_result_if_unneeded(const ConstantSource& source) {
  const generator& gen = std::get<generator>(source.origin_);
  if (gen.pending_consumer_count == 0) std::vector<std::byte>().swap(gen.cached_result);
}

std::vector<const ConstantSource*> ConstantSource::sort_generators_to_run() const {
  std::vector<const ConstantSource*> sorted_generators;
  arena_set<const ConstantSource*> visited;
  struct frame { const ConstantSource* source; size_t next_input_index; };
  std::vector<frame> stack{{this, 0}};
  visited.insert(this);
  while (!stack.empty()) {
    frame& top = stack.back();
    const std::vector<pointer>& inputs = std::get<generator>(top.source->origin_).inputs;
    if (top.next_input_index == inputs.size()) {
      sorted_generators.push_back(top.source);
      stack.pop_back();
      continue;
    }
    const ConstantSource* input = inputs[top.next_input_index++].get();
    const generator* gen = std::get_if<generator>(&input->origin_);
    if (gen && gen->cached_result.empty() && visited.insert(input).second) stack.push_back({input, 0});
  }
  return sorted_generators;
}

bool ConstantSource::read_into(std::span<std::byte> destination) const {
  const size_t copied_size = std::min<uint64_t>(byte_size(), destination.size());
  std::fill(destination.begin() + ptrdiff_t(copied_size), destination.end(), std::byte{});
  if (const memory_data* memory = std::get_if<memory_data>(&origin_)) {
    if (copied_size) std::memcpy(destination.data(), memory->data.get(), copied_size);
    return true;
  }
  const generator& requested_generator = std::get<generator>(origin_);
  const std::vector<const ConstantSource*> generators_to_run =
      requested_generator.cached_result.empty() ? sort_generators_to_run() : std::vector<const ConstantSource*>{};
  std::vector<ConstantDescriptor> input_descriptors;
  bool succeeded = true;
  for (const ConstantSource* source : generators_to_run) {
    const generator& gen = std::get<generator>(source->origin_);
    input_descriptors.clear();
    for (const pointer& input : gen.inputs) {
      const memory_data* memory = std::get_if<memory_data>(&input->origin_);
      input_descriptors.push_back(input->descriptor_);
      input_descriptors.back().data = memory ? const_cast<std::byte*>(memory->data.get())
                                             : std::get<generator>(input->origin_).cached_result.data();
    }
    // Writes the result of this source to `destination` directly. A buffer for the result is only needed if other
    // generators read the result, or if `destination` has another size.
    ConstantDescriptor output_descriptor = source->descriptor_;
    const bool writes_to_destination = source == this && gen.pending_consumer_count == 0 && copied_size == byte_size();
    if (!writes_to_destination) gen.cached_result.resize(source->byte_size());
    output_descriptor.data = writes_to_destination ? destination.data() : gen.cached_result.data();
    if (!(succeeded = gen.generate_data(output_descriptor, input_descriptors, gen.params.get()))) break;
    if (!std::exchange(gen.has_run, true)) source->adjust_input_consumer_counts(size_t(-1));
  }
  if (succeeded && !requested_generator.cached_result.empty())
    std::memcpy(destination.data(), requested_generator.cached_result.data(), copied_size);
  for (const ConstantSource* source : generators_to_run) free_result_if_unneeded(*source);
  return succeeded;
}

std::vector<std::byte> ConstantSource::materialize() const {
  std::vector<std::byte> data(byte_size());
  if (!read_into(data)) data.clear();
  return data;
}

bool ConstantSource::equals_except_inputs(const ConstantSource& other) const {
  if (hash_ != other.hash_ || origin_.index() != other.origin_.index() || byte_size() != other.byte_size())
    return false;
  if (const memory_data* a = std::get_if<memory_data>(&origin_)) {
    const memory_data& b = std::get<memory_data>(other.origin_);
    return a->data == b.data || (a->file_position && a->file_position == b.file_position);
  }
  const generator &a = std::get<generator>(origin_), &b = std::get<generator>(other.origin_);
  if (a.generate_data != b.generate_data || !(descriptor_ == other.descriptor_) || a.inputs.size() != b.inputs.size())
    return false;
  for (size_t i = 0; i < a.inputs.size(); ++i)
    if (!(a.inputs[i]->descriptor_ == b.inputs[i]->descriptor_)) return false;
  return a.params == b.params || (a.params && b.params && a.params->equals(*b.params));
}

bool ConstantSource::equals(const IR::gen::DataSource& other) const {
  std::set<source_pair> compared_pairs;
  std::vector<source_pair> pairs_to_compare{{this, static_cast<const ConstantSource*>(&other)}};
  while (!pairs_to_compare.empty()) {
    const auto [a, b] = pairs_to_compare.back();
    pairs_to_compare.pop_back();
    if (a->equivalence_class_ == b->equivalence_class_ || !compared_pairs.insert({a, b}).second) continue;
    if (!a->equals_except_inputs(*b)) return false;
    if (const generator* gen = std::get_if<generator>(&a->origin_))
      for (size_t i = 0; i < gen->inputs.size(); ++i)
        pairs_to_compare.push_back({gen->inputs[i].get(), std::get<generator>(b->origin_).inputs[i].get()});
  }
  // All compared pairs have equal data. Give them the same equivalence class, so that later comparisons needn't compare
  // their inputs again.
  for (const auto& [a, b] : compared_pairs) b->equivalence_class_ = a->equivalence_class_;
  return true;
}

}  // namespace velt::graph_compiler
