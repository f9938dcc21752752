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

std::atomic<uint64_t> next_group{1};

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

ConstantSource::pointer ConstantSource::bytes(std::shared_ptr<const std::byte[]> data, ConstantDescriptor layout,
                                              std::optional<WeightFilePosition> file) {
  return pointer(new ConstantSource(std::move(layout), stored{std::move(data), std::move(file)}));
}

ConstantSource::pointer ConstantSource::generated(ConstantDescriptor layout, GenerateFunction generate,
                                                  std::vector<pointer> inputs,
                                                  std::shared_ptr<const GeneratorRecord> record) {
  generator made{generate, std::move(inputs), std::move(record), {}, 0, false};
  const pointer source(new ConstantSource(std::move(layout), std::move(made)));
  source->count_inputs(1);
  return source;
}

ConstantSource::ConstantSource(ConstantDescriptor layout, std::variant<stored, generator> origin)
    : layout_(std::move(layout)), origin_(std::move(origin)), group_(next_group++) {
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
    generator* made = std::get_if<generator>(&source.origin_);
    if (!made) return;
    if (!made->produced) source.count_inputs(size_t(-1));
    std::move(made->inputs.begin(), made->inputs.end(), std::back_inserter(dying));
    made->inputs.clear();
  };
  try {
    take_inputs(*this);
    while (!dying.empty()) {
      const pointer source = std::move(dying.back());
      dying.pop_back();
      if (source.use_count() == 1) take_inputs(const_cast<ConstantSource&>(*source));
    }
  } catch (const std::bad_alloc&) {    // without memory for the list they do go by recursion
  }
}

void ConstantSource::count_inputs(size_t change) const {
  for (const pointer& input : std::get<generator>(origin_).inputs)
    if (const generator* made = std::get_if<generator>(&input->origin_)) {
      made->waiting += change;
      drop_unneeded(*input);
    }
}

void ConstantSource::drop_unneeded(const ConstantSource& source) {
  const generator& made = std::get<generator>(source.origin_);
  if (made.waiting == 0) std::vector<std::byte>().swap(made.data);
}

std::vector<const ConstantSource*> ConstantSource::missing_below() const {
  std::vector<const ConstantSource*> order;
  arena_set<const ConstantSource*> entered;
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
    const generator* made = std::get_if<generator>(&input->origin_);
    if (made && made->data.empty() && entered.insert(input).second) stack.push_back({input, 0});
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
  const generator& self = std::get<generator>(origin_);
  const std::vector<const ConstantSource*> order =
      self.data.empty() ? missing_below() : std::vector<const ConstantSource*>{};
  std::vector<ConstantDescriptor> inputs;
  bool succeeded = true;
  for (const ConstantSource* source : order) {
    const generator& made = std::get<generator>(source->origin_);
    inputs.clear();
    for (const pointer& input : made.inputs) {
      const stored* memory = std::get_if<stored>(&input->origin_);
      inputs.push_back(input->layout_);
      inputs.back().data =
          memory ? const_cast<std::byte*>(memory->data.get()) : std::get<generator>(input->origin_).data.data();
    }
    // The result itself needs no memory here unless others are computed from it, or only its beginning is wanted.
    ConstantDescriptor output = source->layout_;
    const bool in_place = source == this && made.waiting == 0 && wanted == byte_size();
    if (!in_place) made.data.resize(source->byte_size());
    output.data = in_place ? destination.data() : made.data.data();
    if (!(succeeded = made.generate(output, inputs, made.record.get()))) break;
    if (!std::exchange(made.produced, true)) source->count_inputs(size_t(-1));
  }
  if (succeeded && !self.data.empty()) std::memcpy(destination.data(), self.data.data(), wanted);
  for (const ConstantSource* source : order) drop_unneeded(*source);
  return succeeded;
}

std::vector<std::byte> ConstantSource::materialize() const {
  std::vector<std::byte> data(byte_size());
  if (!read_into(data)) data.clear();
  return data;
}

bool ConstantSource::same_apart_from_inputs(const ConstantSource& other) const {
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
  std::vector<pair> open{{this, static_cast<const ConstantSource*>(&other)}};
  while (!open.empty()) {
    const auto [a, b] = open.back();
    open.pop_back();
    if (a->group_ == b->group_ || !compared.insert({a, b}).second) continue;
    if (!a->same_apart_from_inputs(*b)) return false;
    if (const generator* made = std::get_if<generator>(&a->origin_))
      for (size_t i = 0; i < made->inputs.size(); ++i)
        open.push_back({made->inputs[i].get(), std::get<generator>(b->origin_).inputs[i].get()});
  }
  // What is computed from two of them won't have to look below again.
  for (const auto& [a, b] : compared) b->group_ = a->group_;
  return true;
}

}  // namespace velt::graph_compiler
