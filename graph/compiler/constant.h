// The sources of constants' data. A source refers to data in memory (a buffer, or a part of the model), or is a
// generator that computes the data from other sources when it is written. So large constants aren't copied.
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
  size_list shape, strides;                // row-major; strides in elements
  std::byte* data = nullptr;               // set only in descriptors that are passed to generators
  uint64_t byte_size = 0;                  // 0: computed from the shape

  static ConstantDescriptor from_tensor(const Tensor& tensor);
  size_t rank() const { return shape.size(); }
  friend bool operator==(const ConstantDescriptor& a, const ConstantDescriptor& b) {
    return a.data_type == b.data_type && a.shape == b.shape && a.strides == b.strides;
  }
};

uint64_t tensor_storage_byte_size(const ConstantDescriptor& descriptor);

// Returns the view that planners take. All sizes and strides must be static. Throws if there are more than 8
// dimensions, which no valid model has.
view make_view(VELTDataType type, const size_list& shape, const size_list& strides, void* data = nullptr);
inline view view_of(const ConstantDescriptor& constant) {
  return make_view(constant.data_type, constant.shape, constant.strides, constant.data);
}

// The parameters of a generator. Two generators are equal if their functions, their parameters and their inputs are
// equal.
struct GeneratorRecord {
  virtual ~GeneratorRecord() = default;
  virtual bool equals(const GeneratorRecord& other) const = 0;   // `other` has the same dynamic type
  virtual uint64_t hash() const { return 0; }                    // worth overriding if many generators share an input
};
// Base class of records that are equal if their fields are equal. They only have to default operator==.
template <class Record> struct ComparableRecord : GeneratorRecord {
  bool equals(const GeneratorRecord& other) const final {
    return static_cast<const Record&>(*this) == static_cast<const Record&>(other);
  }
  friend bool operator==(const ComparableRecord&, const ComparableRecord&) { return true; }   // has no fields
};

// Computes the data of a constant, and writes all of `output`. Returns false on failure, which fails the compilation.
using GenerateFunction = bool (*)(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                             const GeneratorRecord* record);

// The file and offset of a value that is stored in a weight file of the model.
struct WeightFilePosition {
  std::string path;
  uint64_t offset = 0;
  friend bool operator==(const WeightFilePosition&, const WeightFilePosition&) = default;
};

class ConstantSource : public IR::gen::DataSource {
 public:
  using pointer = std::shared_ptr<const ConstantSource>;

  // Returns a source that refers to `data` and shares its ownership. `file` is set if the data is in a weight file of
  // the model.
  static pointer from_memory(std::shared_ptr<const std::byte[]> data, ConstantDescriptor layout,
                             std::optional<WeightFilePosition> file = {});
  static pointer from_generator(ConstantDescriptor layout, GenerateFunction generate, std::vector<pointer> inputs,
                                std::shared_ptr<const GeneratorRecord> record = nullptr);
  ~ConstantSource() override;
  ConstantSource(const ConstantSource&) = delete;

  const ConstantDescriptor& layout() const { return layout_; }
  uint64_t byte_size() const { return tensor_storage_byte_size(layout_); }

  // Copies the first bytes of the data to `destination`, and fills the rest with zeros. Returns false if a generator
  // failed. The results of generators that other constants depend on are cached until all of these were generated, so a
  // chain of constants takes linear time. Not thread-safe.
  bool read_into(std::span<std::byte> destination) const override;
  std::vector<std::byte> materialize() const;      // returns an empty vector if a generator failed

  uint64_t hash() const override { return hash_; }
  // Whether both sources are known to have the same data. Compares data by address and file position, not by content,
  // so false doesn't mean that the data differs.
  bool equals(const IR::gen::DataSource& other) const override;

  // Whether the data may be stored in the serialized graph even if weights are stored in a separate file. False for
  // data from the model's weight files, and for constants that are computed from it.
  bool is_inline() const { return inline_; }

 private:
  struct stored { std::shared_ptr<const std::byte[]> data; std::optional<WeightFilePosition> file; };
  struct generator {
    GenerateFunction generate;
    std::vector<pointer> inputs;
    std::shared_ptr<const GeneratorRecord> record;
    mutable std::vector<std::byte> data;         // cached result, or empty
    mutable size_t pending_consumers = 0;        // consumers of this result that haven't run yet
    mutable bool has_run = false;
  };
  using pair = std::pair<const ConstantSource*, const ConstantSource*>;

  ConstantSource(ConstantDescriptor layout, std::variant<stored, generator> origin);
  std::vector<const ConstantSource*> generation_order() const;   // generators to run, in topological order; ends with
                                                                 // this one
  void adjust_pending_consumers(size_t change) const;
  static void free_unneeded_data(const ConstantSource& source);
  bool equals_except_inputs(const ConstantSource& other) const;

  ConstantDescriptor layout_;
  std::variant<stored, generator> origin_;
  uint64_t hash_ = 0;
  mutable uint64_t equivalence_class_;           // sources with the same number are known to be equal
  bool inline_ = true;
};

}  // namespace velt::graph_compiler
