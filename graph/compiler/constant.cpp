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

// Combines two hashes. A sum or an exclusive or would cancel equal inputs, as in x * x.
uint64_t combine_hash(uint64_t seed, uint64_t value) {
  seed = (seed ^ value) * 0x9e3779b97f4a7c15u;
  return seed ^ seed >> 32;
}

uint64_t hash_of(const ConstantDescriptor& layout) {
  uint64_t hash = combine_hash(layout.data_type, layout.rank());
  for (int64_t size : layout.shape) hash = combine_hash(hash, uint64_t(size));
  for (int64_t stride : layout.strides) hash = combine_hash(hash, uint64_t(stride));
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
  const uint64_t elements =
      descriptor.shape.empty() ? 1 : uint64_t(descriptor.shape[0]) * uint64_t(descriptor.strides[0]);
  return (elements * element_bits(descriptor.data_type) + 7) / 8;
}

ConstantSource::pointer ConstantSource::from_memory(std::shared_ptr<const std::byte[]> data, ConstantDescriptor layout,
                                                    std::optional<WeightFilePosition> file) {
  return pointer(new ConstantSource(std::move(layout), stored{std::move(data), std::move(file)}));
}

ConstantSource::pointer ConstantSource::from_generator(ConstantDescriptor layout, GenerateFunction generate,
                                                       std::vector<pointer> inputs,
                                                       std::shared_ptr<const GeneratorRecord> record) {
  generator gen{generate, std::move(inputs), std::move(record), {}, 0, false};
  const pointer source(new ConstantSource(std::move(layout), std::move(gen)));
  source->adjust_pending_consumers(1);
  return source;
}

ConstantSource::ConstantSource(ConstantDescriptor layout, std::variant<stored, generator> origin)
    : layout_(std::move(layout)), origin_(std::move(origin)), equivalence_class_(next_equivalence_class++) {
  if (const stored* memory = std::get_if<stored>(&origin_)) {
    inline_ = !memory->file;
    hash_ = memory->file ? combine_hash(std::hash<std::string>{}(memory->file->path), memory->file->offset)
                         : std::hash<const void*>{}(memory->data.get());
    return;
  }
  const generator& gen = std::get<generator>(origin_);
  hash_ = combine_hash(hash_of(layout_), reinterpret_cast<uintptr_t>(gen.generate));
  if (gen.record) hash_ = combine_hash(hash_, gen.record->hash());
  for (const pointer& input : gen.inputs) {
    hash_ = combine_hash(hash_, input->hash_);
    inline_ &= input->inline_;
  }
}

// Folded constants form chains that may be as long as the model. Inputs are released in a loop, since recursion could
// overflow the stack.
ConstantSource::~ConstantSource() {
  std::vector<pointer> released;
  const auto release_inputs = [&](ConstantSource& source) {
    generator* gen = std::get_if<generator>(&source.origin_);
    if (!gen) return;
    if (!gen->has_run) source.adjust_pending_consumers(size_t(-1));
    std::move(gen->inputs.begin(), gen->inputs.end(), std::back_inserter(released));
    gen->inputs.clear();
  };
  try {
    release_inputs(*this);
    while (!released.empty()) {
      const pointer source = std::move(released.back());
      released.pop_back();
      if (source.use_count() == 1) release_inputs(const_cast<ConstantSource&>(*source));
    }
  } catch (const std::bad_alloc&) {    // without memory for the list, the remaining inputs are released recursively
  }
}

void ConstantSource::adjust_pending_consumers(size_t change) const {
  for (const pointer& input : std::get<generator>(origin_).inputs)
    if (const generator* gen = std::get_if<generator>(&input->origin_)) {
      gen->pending_consumers += change;
      free_unneeded_data(*input);
    }
}

void ConstantSource::free_unneeded_data(const ConstantSource& source) {
  const generator& gen = std::get<generator>(source.origin_);
  if (gen.pending_consumers == 0) std::vector<std::byte>().swap(gen.data);
}

std::vector<const ConstantSource*> ConstantSource::generation_order() const {
  std::vector<const ConstantSource*> order;
  arena_set<const ConstantSource*> visited;
  struct frame { const ConstantSource* source; size_t next; };
  std::vector<frame> stack{{this, 0}};
  visited.insert(this);
  while (!stack.empty()) {
    frame& top = stack.back();
    const std::vector<pointer>& inputs = std::get<generator>(top.source->origin_).inputs;
    if (top.next == inputs.size()) {
      order.push_back(top.source);
      stack.pop_back();
      continue;
    }
    const ConstantSource* input = inputs[top.next++].get();
    const generator* gen = std::get_if<generator>(&input->origin_);
    if (gen && gen->data.empty() && visited.insert(input).second) stack.push_back({input, 0});
  }
  return order;
}

bool ConstantSource::read_into(std::span<std::byte> destination) const {
  const size_t size = std::min<uint64_t>(byte_size(), destination.size());
  std::fill(destination.begin() + ptrdiff_t(size), destination.end(), std::byte{});
  if (const stored* memory = std::get_if<stored>(&origin_)) {
    if (size) std::memcpy(destination.data(), memory->data.get(), size);
    return true;
  }
  const generator& self = std::get<generator>(origin_);
  const std::vector<const ConstantSource*> order =
      self.data.empty() ? generation_order() : std::vector<const ConstantSource*>{};
  std::vector<ConstantDescriptor> inputs;
  bool succeeded = true;
  for (const ConstantSource* source : order) {
    const generator& gen = std::get<generator>(source->origin_);
    inputs.clear();
    for (const pointer& input : gen.inputs) {
      const stored* memory = std::get_if<stored>(&input->origin_);
      inputs.push_back(input->layout_);
      inputs.back().data =
          memory ? const_cast<std::byte*>(memory->data.get()) : std::get<generator>(input->origin_).data.data();
    }
    // Generates into `destination` directly, unless other generators need the result, or `destination` is too small for
    // it.
    ConstantDescriptor output = source->layout_;
    const bool is_direct = source == this && gen.pending_consumers == 0 && size == byte_size();
    if (!is_direct) gen.data.resize(source->byte_size());
    output.data = is_direct ? destination.data() : gen.data.data();
    if (!(succeeded = gen.generate(output, inputs, gen.record.get()))) break;
    if (!std::exchange(gen.has_run, true)) source->adjust_pending_consumers(size_t(-1));
  }
  if (succeeded && !self.data.empty()) std::memcpy(destination.data(), self.data.data(), size);
  for (const ConstantSource* source : order) free_unneeded_data(*source);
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
  if (const stored* a = std::get_if<stored>(&origin_)) {
    const stored& b = std::get<stored>(other.origin_);
    return a->data == b.data || (a->file && a->file == b.file);
  }
  const generator &a = std::get<generator>(origin_), &b = std::get<generator>(other.origin_);
  if (a.generate != b.generate || !(layout_ == other.layout_) || a.inputs.size() != b.inputs.size()) return false;
  for (size_t i = 0; i < a.inputs.size(); ++i)
    if (!(a.inputs[i]->layout_ == b.inputs[i]->layout_)) return false;
  return a.record == b.record || (a.record && b.record && a.record->equals(*b.record));
}

bool ConstantSource::equals(const IR::gen::DataSource& other) const {
  std::set<pair> compared;
  std::vector<pair> worklist{{this, static_cast<const ConstantSource*>(&other)}};
  while (!worklist.empty()) {
    const auto [a, b] = worklist.back();
    worklist.pop_back();
    if (a->equivalence_class_ == b->equivalence_class_ || !compared.insert({a, b}).second) continue;
    if (!a->equals_except_inputs(*b)) return false;
    if (const generator* gen = std::get_if<generator>(&a->origin_))
      for (size_t i = 0; i < gen->inputs.size(); ++i)
        worklist.push_back({gen->inputs[i].get(), std::get<generator>(b->origin_).inputs[i].get()});
  }
  // Further comparisons of these pairs, and of constants computed from them, won't compare their inputs again.
  for (const auto& [a, b] : compared) b->equivalence_class_ = a->equivalence_class_;
  return true;
}

}  // namespace velt::graph_compiler
