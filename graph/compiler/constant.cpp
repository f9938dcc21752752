#include "graph/compiler/constant.h"

#include "foundation/element.h"
#include "graph/compiler/tensor.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <unordered_map>
#include <unordered_set>

namespace velt::graph_compiler {
namespace {

// Not a sum or an exclusive or: in x * x the two inputs would cancel out.
uint64_t mix(uint64_t seed, uint64_t value) {
  seed = (seed ^ value) * 0x9e3779b97f4a7c15u;
  return seed ^ seed >> 32;
}

uint64_t hash_of(const ConstantDescriptor& layout) {
  uint64_t hash = mix(layout.data_type, layout.rank());
  for (int64_t size : layout.shape) hash = mix(hash, uint64_t(size));
  for (int64_t stride : layout.strides) hash = mix(hash, uint64_t(stride));
  return hash;
}

}  // namespace

ConstantDescriptor ConstantDescriptor::of(const Tensor& tensor) {
  return {tensor.data_type, tensor.shape, tensor.strides, nullptr, uint64_t(tensor.data_size_in_bytes())};
}

uint64_t tensor_storage_byte_size(const ConstantDescriptor& descriptor) {
  if (descriptor.byte_size) return descriptor.byte_size;
  const uint64_t elements = descriptor.shape.empty() ? 1 : uint64_t(descriptor.shape[0]) * uint64_t(descriptor.strides[0]);
  return (elements * element_bits(descriptor.data_type) + 7) / 8;
}

ConstantSource::pointer ConstantSource::bytes(std::shared_ptr<const std::byte[]> data, ConstantDescriptor layout,
                                              std::optional<WeightFilePosition> file) {
  return pointer(new ConstantSource(std::move(layout), stored{std::move(data), std::move(file)}));
}

ConstantSource::pointer ConstantSource::generated(ConstantDescriptor layout, generate_fn generate,
                                                  std::vector<pointer> inputs,
                                                  std::shared_ptr<const GeneratorRecord> record) {
  return pointer(new ConstantSource(std::move(layout), generator{generate, std::move(inputs), std::move(record)}));
}

ConstantSource::ConstantSource(ConstantDescriptor layout, std::variant<stored, generator> origin)
    : layout_(std::move(layout)), origin_(std::move(origin)) {
  if (const stored* memory = std::get_if<stored>(&origin_)) {
    inline_ = !memory->file;
    hash_ = memory->file ? mix(std::hash<std::string>{}(memory->file->path), memory->file->offset)
                         : std::hash<const void*>{}(memory->data.get());
    return;
  }
  const generator& made = std::get<generator>(origin_);
  hash_ = mix(hash_of(layout_), reinterpret_cast<uintptr_t>(made.generate));
  if (made.record) hash_ = mix(hash_, made.record->hash());
  for (const pointer& input : made.inputs) {
    hash_ = mix(hash_, input->hash_);
    inline_ &= input->inline_;
  }
}

// Folded constants form chains as long as the model: they are taken apart here one by one, not by recursion.
ConstantSource::~ConstantSource() {
  std::vector<pointer> dying;
  const auto take_inputs = [&](ConstantSource& source) {
    if (generator* made = std::get_if<generator>(&source.origin_))
      std::move(made->inputs.begin(), made->inputs.end(), std::back_inserter(dying)), made->inputs.clear();
  };
  take_inputs(*this);
  while (!dying.empty()) {
    const pointer source = std::move(dying.back());
    dying.pop_back();
    if (source.use_count() == 1) take_inputs(const_cast<ConstantSource&>(*source));
  }
}

std::vector<const ConstantSource*> ConstantSource::generators_below() const {
  std::vector<const ConstantSource*> order;
  std::unordered_set<const ConstantSource*> entered;
  struct frame { const ConstantSource* source; size_t next; };
  std::vector<frame> stack{{this, 0}};
  entered.insert(this);
  while (!stack.empty()) {
    frame& top = stack.back();
    const std::vector<pointer>& inputs = std::get<generator>(top.source->origin_).inputs;
    if (top.next == inputs.size()) {
      order.push_back(top.source);
      stack.pop_back();
      continue;
    }
    const ConstantSource* input = inputs[top.next++].get();
    if (std::holds_alternative<generator>(input->origin_) && entered.insert(input).second) stack.push_back({input, 0});
  }
  return order;
}

bool ConstantSource::read_into(std::span<std::byte> destination) const {
  const size_t wanted = std::min<uint64_t>(byte_size(), destination.size());
  std::fill(destination.begin() + ptrdiff_t(wanted), destination.end(), std::byte{});
  if (const stored* memory = std::get_if<stored>(&origin_)) {
    if (wanted) std::memcpy(destination.data(), memory->data.get(), wanted);
    return true;
  }
  const std::vector<const ConstantSource*> order = generators_below();
  struct block { std::vector<std::byte> data; size_t readers = 0; };
  std::unordered_map<const ConstantSource*, block> blocks;
  for (const ConstantSource* source : order)
    for (const pointer& input : std::get<generator>(source->origin_).inputs)
      if (std::holds_alternative<generator>(input->origin_)) ++blocks[input.get()].readers;

  std::vector<ConstantDescriptor> inputs;
  for (const ConstantSource* source : order) {
    const generator& made = std::get<generator>(source->origin_);
    inputs.clear();
    for (const pointer& input : made.inputs) {
      const stored* memory = std::get_if<stored>(&input->origin_);
      inputs.push_back(input->layout_);
      inputs.back().data = memory ? const_cast<std::byte*>(memory->data.get()) : blocks.at(input.get()).data.data();
    }
    // The last generator writes in place when the whole result fits.
    ConstantDescriptor output = source->layout_;
    std::vector<std::byte>& own = blocks[source].data;
    const bool in_place = source == this && destination.size() >= byte_size();
    if (!in_place) own.resize(source->byte_size());
    output.data = in_place ? destination.data() : own.data();
    if (!made.generate(output, inputs, made.record.get())) return false;
    if (source == this && !in_place) std::memcpy(destination.data(), own.data(), wanted);
    for (const pointer& input : made.inputs)
      if (const auto below = blocks.find(input.get()); below != blocks.end() && --below->second.readers == 0)
        blocks.erase(below);
  }
  return true;
}

std::vector<std::byte> ConstantSource::materialize() const {
  std::vector<std::byte> data(byte_size());
  if (!read_into(data)) data.clear();
  return data;
}

bool ConstantSource::same_apart_from_inputs(const ConstantSource& other) const {
  if (hash_ != other.hash_ || origin_.index() != other.origin_.index() || byte_size() != other.byte_size()) return false;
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
  std::vector<pair> open{{this, static_cast<const ConstantSource*>(&other)}};
  while (!open.empty()) {
    const auto [a, b] = open.back();
    open.pop_back();
    if (a == b || !compared.insert({a, b}).second) continue;
    if (!a->same_apart_from_inputs(*b)) return false;
    if (const generator* made = std::get_if<generator>(&a->origin_))
      for (size_t i = 0; i < made->inputs.size(); ++i)
        open.push_back({made->inputs[i].get(), std::get<generator>(b->origin_).inputs[i].get()});
  }
  return true;
}

}  // namespace velt::graph_compiler
