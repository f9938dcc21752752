// Where a constant's bytes come from, without holding them: memory, a value of the model, or a generator that
// computes them from other sources when they are written.
#pragma once

#include "graph/ir/builder.h"

#include <velt/types.h>

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <variant>
#include <vector>

namespace QEF { class IRValue; }

namespace velt::graph_compiler {

class Tensor;
class TensorConstant;

struct ConstantDescriptor {
  VELTDataType data_type = 0;
  std::vector<int64_t> shape, strides;     // outermost first; elements
  std::byte* data = nullptr;               // only while a generator runs
  uint64_t byte_size = 0;                  // 0: computed from the shape

  static ConstantDescriptor of(const Tensor& tensor);
  size_t rank() const { return shape.size(); }
  friend bool operator==(const ConstantDescriptor& a, const ConstantDescriptor& b) {
    return a.data_type == b.data_type && a.shape == b.shape && a.strides == b.strides;
  }
};

uint64_t tensor_storage_byte_size(const ConstantDescriptor& descriptor);

// The parameters of a generator. Two generators are equal when their functions and records are.
struct GeneratorRecord {
  virtual ~GeneratorRecord() = default;
  virtual bool equals(const GeneratorRecord& other) const = 0;   // only called with the same dynamic type
};

// Writes the whole output; false fails the compilation.
using generate_fn = bool (*)(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                             const GeneratorRecord* record);

class ConstantSource : public IR::gen::DataSource {
 public:
  using pointer = std::shared_ptr<const ConstantSource>;

  static pointer bytes(std::shared_ptr<const std::byte[]> data, ConstantDescriptor layout);
  static pointer value(std::shared_ptr<const QEF::IRValue> value, ConstantDescriptor layout);
  static pointer generated(ConstantDescriptor layout, generate_fn generate, std::vector<pointer> inputs,
                           std::shared_ptr<const GeneratorRecord> record = nullptr);

  const ConstantDescriptor& layout() const { return layout_; }

  bool read_into(std::span<std::byte> destination) const override;
  std::vector<std::byte> materialize() const;      // empty when a generator failed

  uint64_t hash() const override { return hash_; }
  bool equals(const ConstantSource& other) const;  // both produce the same bytes, as far as can be told cheaply
  bool equals(const IR::gen::DataSource& other) const override {
    return equals(static_cast<const ConstantSource&>(other));
  }

  // Whether the data may go into the serialized graph itself when weights are kept apart: values from the
  // model's weight files, and what is computed from them, go to the weights.
  bool is_inline() const { return inline_; }

 private:
  struct generator { generate_fn generate; std::vector<pointer> inputs; std::shared_ptr<const GeneratorRecord> record; };

  std::variant<std::shared_ptr<const std::byte[]>, std::shared_ptr<const QEF::IRValue>, generator> origin_;
  ConstantDescriptor layout_;
  uint64_t hash_ = 0;
  bool inline_ = true;
};

// The start of a model value's data; null for element types that the compiler does not know.
const std::byte* qef_value_data(const QEF::IRValue& value);

}  // namespace velt::graph_compiler
