#include "graph/compiler/constant.h"

#include "foundation/element.h"
#include "graph/compiler/tensor.h"
#include "platform/large_pages.h"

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
  constexpr uint64_t multiplier = 0x9e3779b97f4a7c15u;         // 2^64 divided by the golden ratio
  seed = (seed ^ value) * multiplier;
  return seed ^ seed >> 32;
}

uint64_t hash_descriptor(const ConstantDescriptor& descriptor) {
  uint64_t hash = combine_hash(descriptor.data_type, descriptor.rank());
  for (int64_t size : descriptor.shape) hash = combine_hash(hash, uint64_t(size));
  for (int64_t stride : descriptor.strides) hash = combine_hash(hash, uint64_t(stride));
  return hash;
}

// Returns memory for the data of a constant. With small pages, page faults can take longer than the computation.
std::vector<std::byte> allocate_data(size_t byte_size) {
  std::vector<std::byte> data;
  data.reserve(byte_size);
  platform::request_large_pages(data.data(), byte_size);
  data.resize(byte_size);
  return data;
}

}  // namespace

ConstantDescriptor ConstantDescriptor::from_tensor(const Tensor& tensor) {
  return {.data_type = tensor.data_type, .shape = tensor.shape, .strides = tensor.strides,
          .byte_size = uint64_t(tensor.data_size_in_bytes())};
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
  const bool is_scalar = descriptor.shape.empty();
  const uint64_t element_count = is_scalar ? 1 : uint64_t(descriptor.shape[0]) * uint64_t(descriptor.strides[0]);
  const uint64_t bits = element_count * element_bits(descriptor.data_type);
  return (bits + 7) / 8;
}

ConstantSource::pointer ConstantSource::from_memory(std::shared_ptr<const std::byte[]> data,
                                                    ConstantDescriptor descriptor,
                                                    std::optional<WeightFilePosition> file_position) {
  memory_data memory = {.data = std::move(data), .file_position = std::move(file_position)};
  return pointer(new ConstantSource(std::move(descriptor), std::move(memory)));
}

ConstantSource::pointer ConstantSource::from_generator(ConstantDescriptor descriptor,
                                                       GenerateDataFunction generate_data, std::vector<pointer> inputs,
                                                       std::shared_ptr<const GeneratorParams> params) {
  generator new_generator = {
      .generate_data = generate_data, .inputs = std::move(inputs), .params = std::move(params), .cached_result = {}};
  const pointer source(new ConstantSource(std::move(descriptor), std::move(new_generator)));
  source->adjust_input_consumer_counts(1);
  return source;
}

// Creates a constant whose data is in memory, or is computed by a generator function from other constants. Equal
// constants must have the same hash. `is_inline_` tells whether the data may be stored in the graph even if weights are
// in a separate file. Data from the model's weight files may not, and neither may constants that are computed from it.
ConstantSource::ConstantSource(ConstantDescriptor descriptor, std::variant<memory_data, generator> origin)
    : descriptor_(std::move(descriptor)), origin_(std::move(origin)), equivalence_class_(next_equivalence_class++) {
  if (const memory_data* memory = std::get_if<memory_data>(&origin_)) {
    is_inline_ = !memory->file_position;
    if (is_inline_) hash_ = std::hash<const void*>{}(memory->data.get());
    else hash_ = combine_hash(std::hash<std::string>{}(memory->file_position->path), memory->file_position->offset);
    return;
  }
  const generator& gen = std::get<generator>(origin_);
  hash_ = combine_hash(hash_descriptor(descriptor_), reinterpret_cast<uintptr_t>(gen.generate_data));
  if (gen.params) hash_ = combine_hash(hash_, gen.params->hash());
  for (const pointer& input : gen.inputs) {
    hash_ = combine_hash(hash_, input->hash_);
    if (!input->is_inline_) is_inline_ = false;
  }
}

// Releases the inputs, the other constants from which this one is computed, and their inputs in turn. A loop does this,
// because the chain of constants may be as long as the model, and recursive destructors could overflow the stack. Each
// generator (a constant that is computed) counts how many others still have to read its result, so these counts are
// reduced.
ConstantSource::~ConstantSource() {
  std::vector<pointer> released_sources;
  const auto release_inputs = [&](ConstantSource& source) {
    generator* gen = std::get_if<generator>(&source.origin_);
    if (!gen) return;
    if (!gen->has_run) source.adjust_input_consumer_counts(-1);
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

void ConstantSource::adjust_input_consumer_counts(ptrdiff_t change) const {
  for (const pointer& input : std::get<generator>(origin_).inputs) {
    const generator* gen = std::get_if<generator>(&input->origin_);
    if (!gen) continue;
    gen->pending_consumer_count += static_cast<size_t>(change);
    free_result_if_unneeded(*input);
  }
}

void ConstantSource::free_result_if_unneeded(const ConstantSource& source) {
  const generator& gen = std::get<generator>(source.origin_);
  if (gen.pending_consumer_count == 0) std::vector<std::byte>().swap(gen.cached_result);
}

// Returns the constants whose data must be computed before this one has its data, in topological order. The last one is
// this constant. A generator is a constant that is computed from other ones, its inputs. Generators with a cached
// result needn't run again.
std::vector<const ConstantSource*> ConstantSource::sort_generators_to_run() const {
  // Depth-first search with an explicit stack, since chains of folded constants may be long.
  std::vector<const ConstantSource*> sorted_generators;
  arena_set<const ConstantSource*> visited;
  struct frame { const ConstantSource* source; size_t next_input_index; };
  std::vector<frame> stack;
  stack.push_back({.source = this, .next_input_index = 0});
  visited.insert(this);
  while (!stack.empty()) {
    frame& top = stack.back();
    const std::vector<pointer>& inputs = std::get<generator>(top.source->origin_).inputs;
    if (top.next_input_index == inputs.size()) {
      sorted_generators.push_back(top.source);
      stack.pop_back();
      continue;
    }
    const ConstantSource* input = inputs[top.next_input_index].get();
    ++top.next_input_index;
    const generator* gen = std::get_if<generator>(&input->origin_);
    const bool must_run = gen && gen->cached_result.empty();
    if (must_run && visited.insert(input).second) stack.push_back({.source = input, .next_input_index = 0});
  }
  return sorted_generators;
}

bool ConstantSource::read_into(std::span<std::byte> destination) const {
  const size_t copied_size = std::min<uint64_t>(byte_size(), destination.size());
  std::ranges::fill(destination.subspan(copied_size), std::byte{});
  const memory_data* memory = std::get_if<memory_data>(&origin_);
  if (!memory) return generate_into(destination.first(copied_size));
  if (copied_size != 0) std::memcpy(destination.data(), memory->data.get(), copied_size);
  return true;
}

// Computes the data of this constant, or its first bytes if `destination` is smaller. It may depend on other constants
// that aren't computed yet. So this function computes them first, in topological order, and caches their results until
// nothing needs them any more. Returns false after a failure.
bool ConstantSource::generate_into(std::span<std::byte> destination) const {
  const generator& requested_generator = std::get<generator>(origin_);
  std::vector<const ConstantSource*> generators_to_run;
  if (requested_generator.cached_result.empty()) generators_to_run = sort_generators_to_run();
  bool succeeded = true;
  for (const ConstantSource* source : generators_to_run) {
    const generator& gen = std::get<generator>(source->origin_);
    // Write the result of this source to `destination` directly. A buffer for the result is only needed if other
    // generators read the result, or if `destination` has another size.
    const bool writes_to_destination =
        source == this && gen.pending_consumer_count == 0 && destination.size() == byte_size();
    if (!writes_to_destination) gen.cached_result = allocate_data(source->byte_size());
    succeeded = source->run_generator(writes_to_destination ? destination.data() : gen.cached_result.data());
    if (!succeeded) break;
  }
  if (succeeded && !requested_generator.cached_result.empty())
    std::memcpy(destination.data(), requested_generator.cached_result.data(), destination.size());
  for (const ConstantSource* source : generators_to_run) free_result_if_unneeded(*source);
  return succeeded;
}

// Computes the data of this constant from that of its inputs, which must be available, and writes it to `result`. An
// input is in memory, or was computed before and has a cached result. Returns false if the function that computes the
// data fails.
bool ConstantSource::run_generator(std::byte* result) const {
  const generator& gen = std::get<generator>(origin_);
  std::vector<ConstantDescriptor> inputs;
  for (const pointer& input : gen.inputs) {
    const memory_data* memory = std::get_if<memory_data>(&input->origin_);
    ConstantDescriptor& descriptor = inputs.emplace_back(input->descriptor_);
    if (memory) descriptor.data = const_cast<std::byte*>(memory->data.get());
    else descriptor.data = std::get<generator>(input->origin_).cached_result.data();
  }
  ConstantDescriptor output = descriptor_;
  output.data = result;
  if (!gen.generate_data(output, inputs, gen.params.get())) return false;
  // The inputs count this generator as a pending consumer until its first run.
  if (!gen.has_run) {
    gen.has_run = true;
    adjust_input_consumer_counts(-1);
  }
  return true;
}

std::vector<std::byte> ConstantSource::materialize() const {
  std::vector<std::byte> data = allocate_data(byte_size());
  if (!read_into(data)) data.clear();
  return data;
}

// Whether two constants are equal, provided that their inputs are. Constants in memory are equal if they have the same
// address, or the same position in a weight file. A generator computes its data from other constants, its inputs: two
// of them are equal if they have the same function, parameters, and shapes.
bool ConstantSource::equals_except_inputs(const ConstantSource& other) const {
  if (hash_ != other.hash_ || origin_.index() != other.origin_.index() || byte_size() != other.byte_size())
    return false;
  if (const memory_data* a = std::get_if<memory_data>(&origin_)) {
    const memory_data& b = std::get<memory_data>(other.origin_);
    const bool has_same_file_position = a->file_position && a->file_position == b.file_position;
    return a->data == b.data || has_same_file_position;
  }
  const generator& a = std::get<generator>(origin_);
  const generator& b = std::get<generator>(other.origin_);
  if (a.generate_data != b.generate_data || !(descriptor_ == other.descriptor_) || a.inputs.size() != b.inputs.size())
    return false;
  for (size_t i = 0; i < a.inputs.size(); ++i)
    if (!(a.inputs[i]->descriptor_ == b.inputs[i]->descriptor_)) return false;
  if (a.params == b.params) return true;               // the same object, or both null
  return a.params && b.params && a.params->equals(*b.params);
}

// Whether two constants are known to have equal data. A constant can be computed from other ones, its inputs, which are
// then compared, too. The comparison uses a list instead of recursion, since chains of inputs may be as long as the
// model.
bool ConstantSource::equals(const IR::gen::DataSource& other) const {
  std::set<source_pair> compared_pairs;
  std::vector<source_pair> pairs_to_compare;
  pairs_to_compare.emplace_back(this, static_cast<const ConstantSource*>(&other));
  while (!pairs_to_compare.empty()) {
    const auto [a, b] = pairs_to_compare.back();
    pairs_to_compare.pop_back();
    const bool are_known_to_be_equal = a->equivalence_class_ == b->equivalence_class_;
    if (are_known_to_be_equal || !compared_pairs.insert({a, b}).second) continue;
    if (!a->equals_except_inputs(*b)) return false;
    const generator* generator_a = std::get_if<generator>(&a->origin_);
    if (!generator_a) continue;
    const generator& generator_b = std::get<generator>(b->origin_);
    for (size_t i = 0; i < generator_a->inputs.size(); ++i)
      pairs_to_compare.emplace_back(generator_a->inputs[i].get(), generator_b.inputs[i].get());
  }
  // All compared pairs have equal data. Give them the same equivalence class, so that later comparisons needn't compare
  // their inputs again.
  for (const auto& [a, b] : compared_pairs) b->equivalence_class_ = a->equivalence_class_;
  return true;
}

}  // namespace velt::graph_compiler
