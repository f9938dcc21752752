// Where a constant's bytes come from, without holding them twice: memory (a buffer, or data of the model that
// stays where it is), or a generator that computes them from other sources when they are written.
#pragma once

#include "foundation/view.h"
#include "graph/ir/builder.h"

#include <velt/types.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

namespace velt::graph_compiler {

class Tensor;

struct ConstantDescriptor {
  VELTDataType data_type = 0;
  size_list shape, strides;                // outermost first; elements
  std::byte* data = nullptr;               // only while a generator runs
  uint64_t byte_size = 0;                  // 0: computed from the shape

  static ConstantDescriptor of(const Tensor& tensor);
  size_t rank() const { return shape.size(); }
  friend bool operator==(const ConstantDescriptor& a, const ConstantDescriptor& b) {
    return a.data_type == b.data_type && a.shape == b.shape && a.strides == b.strides;
  }
};

uint64_t tensor_storage_byte_size(const ConstantDescriptor& descriptor);

// What planners take: sizes and strides are known, dimension 0 is the slowest. Throws for more than 8 dimensions, which
// no model has.
view make_view(VELTDataType type, const size_list& shape, const size_list& strides, void* data = nullptr);
inline view view_of(const ConstantDescriptor& constant) {
  return make_view(constant.data_type, constant.shape, constant.strides, constant.data);
}

// The parameters of a generator. Two generators are equal when their functions and records are.
struct GeneratorRecord {
  virtual ~GeneratorRecord() = default;
  virtual bool equals(const GeneratorRecord& other) const = 0;   // only called with the same dynamic type
  virtual uint64_t hash() const { return 0; }                    // worth having when one input feeds many generators
};
// What records derive from that are equal when their fields are, so that they only default their operator==.
template <class Record> struct ComparableRecord : GeneratorRecord {
  bool equals(const GeneratorRecord& other) const final {
    return static_cast<const Record&>(*this) == static_cast<const Record&>(other);
  }
  friend bool operator==(const ComparableRecord&, const ComparableRecord&) { return true; }   // no fields here
};

// Writes the whole output; false fails the compilation.
using GenerateFunction = bool (*)(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                             const GeneratorRecord* record);

// Where a value of the model lies when it is stored in a weight file.
struct WeightFilePosition {
  std::string path;
  uint64_t offset = 0;
  friend bool operator==(const WeightFilePosition&, const WeightFilePosition&) = default;
};

class ConstantSource : public IR::gen::DataSource {
 public:
  using pointer = std::shared_ptr<const ConstantSource>;

  // Data that stays alive with its pointer. `file` says that a weight file of the model holds it.
  static pointer bytes(std::shared_ptr<const std::byte[]> data, ConstantDescriptor layout,
                       std::optional<WeightFilePosition> file = {});
  static pointer generated(ConstantDescriptor layout, GenerateFunction generate, std::vector<pointer> inputs,
                           std::shared_ptr<const GeneratorRecord> record = nullptr);
  ~ConstantSource() override;
  ConstantSource(const ConstantSource&) = delete;

  const ConstantDescriptor& layout() const { return layout_; }
  uint64_t byte_size() const { return tensor_storage_byte_size(layout_); }

  // The first bytes, then zeros; false when a generator failed. What other constants are computed from is produced
  // once and kept until they are: a chain of constants takes linear time. Not for several threads at once.
  bool read_into(std::span<std::byte> destination) const override;
  std::vector<std::byte> materialize() const;      // empty when a generator failed

  uint64_t hash() const override { return hash_; }
  // Whether both produce the same bytes, as far as can be told cheaply.
  bool equals(const IR::gen::DataSource& other) const override;

  // Whether the data may go into the serialized graph itself when weights are kept apart: what lies in the
  // model's weight files, and what is computed from it, goes to the weights.
  bool is_inline() const { return inline_; }

 private:
  struct stored { std::shared_ptr<const std::byte[]> data; std::optional<WeightFilePosition> file; };
  struct generator {
    GenerateFunction generate;
    std::vector<pointer> inputs;
    std::shared_ptr<const GeneratorRecord> record;
    mutable std::vector<std::byte> data;         // while somebody needs it
    mutable size_t waiting = 0;                  // generators that have it as an input and were never produced
    mutable bool produced = false;
  };
  using pair = std::pair<const ConstantSource*, const ConstantSource*>;

  ConstantSource(ConstantDescriptor layout, std::variant<stored, generator> origin);
  std::vector<const ConstantSource*> missing_below() const;      // inputs first, this one last
  void count_inputs(size_t change) const;
  static void drop_unneeded(const ConstantSource& source);
  bool same_apart_from_inputs(const ConstantSource& other) const;

  ConstantDescriptor layout_;
  std::variant<stored, generator> origin_;
  uint64_t hash_ = 0;
  mutable uint64_t group_;                       // sources of one group are known to be equal
  bool inline_ = true;
};

}  // namespace velt::graph_compiler
