// The data of constant tensors. A `ConstantSource` either refers to data in memory (a buffer, or a part of the model),
// or is a generator, which computes the data from other constants when the graph is written. Thus large constants
// aren't copied during the compilation.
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
  size_list shape, strides;                // in row-major order; strides in elements
  std::byte* data = nullptr;               // only set in arguments of a generator function
  uint64_t byte_size = 0;                  // if 0, the size is computed from the shape

  static ConstantDescriptor from_tensor(const Tensor& tensor);
  size_t rank() const { return shape.size(); }
  friend bool operator==(const ConstantDescriptor& a, const ConstantDescriptor& b) {
    return a.data_type == b.data_type && a.shape == b.shape && a.strides == b.strides;
  }
};

uint64_t tensor_storage_byte_size(const ConstantDescriptor& descriptor);

// Returns a strided view of a tensor with this data type, shape and strides. All sizes and strides must be static.
// Throws if there are more than 8 dimensions, which no valid model has.
view make_view(VELTDataType type, const size_list& shape, const size_list& strides, void* data = nullptr);
inline view view_of(const ConstantDescriptor& constant) {
  return make_view(constant.data_type, constant.shape, constant.strides, constant.data);
}

// Base class of the parameters that are passed to a `GenerateDataFunction`. Two constants that such functions compute
// are equal if they have the same function, equal parameters and equal inputs.
struct GeneratorParams {
  virtual ~GeneratorParams() = default;
  virtual bool equals(const GeneratorParams& other) const = 0;   // `other` must have the same dynamic type as this
                                                                 // object
  // Override `hash` if many generators have the same function and inputs, and differ only in their parameters.
  virtual uint64_t hash() const { return 0; }
};
// Base class of parameters that are equal if all their fields are equal. A derived class only has to default
// operator==.
template <class Params> struct ComparableParams : GeneratorParams {
  bool equals(const GeneratorParams& other) const final {
    return static_cast<const Params&>(*this) == static_cast<const Params&>(other);
  }
  // this base class has no fields to compare
  friend bool operator==(const ComparableParams&, const ComparableParams&) { return true; }
};

// Computes the data of a constant from the data of `inputs`. Must write all bytes of `output`. If it returns false, the
// compilation fails.
using GenerateDataFunction = bool (*)(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                                 const GeneratorParams* params);

// The position of a constant's data in a weight file of the model.
struct WeightFilePosition {
  std::string path;
  uint64_t offset = 0;
  friend bool operator==(const WeightFilePosition&, const WeightFilePosition&) = default;
};

class ConstantSource : public IR::gen::DataSource {
 public:
  using pointer = std::shared_ptr<const ConstantSource>;

  // Returns a source that refers to `data` and shares its ownership. `file_position` is set if the data is in a weight
  // file of the model.
  static pointer from_memory(std::shared_ptr<const std::byte[]> data, ConstantDescriptor descriptor,
                             std::optional<WeightFilePosition> file_position = {});
  static pointer from_generator(ConstantDescriptor descriptor, GenerateDataFunction generate_data,
                                std::vector<pointer> inputs, std::shared_ptr<const GeneratorParams> params = nullptr);
  ~ConstantSource() override;
  ConstantSource(const ConstantSource&) = delete;

  const ConstantDescriptor& descriptor() const { return descriptor_; }
  uint64_t byte_size() const { return tensor_storage_byte_size(descriptor_); }

  // Copies the data to `destination`. Copies only the first bytes if `destination` is smaller than the data, and fills
  // the rest with zeros if it is larger. Returns false if a generator, a function that computes the data of a constant,
  // has failed. Not thread-safe.
  //
  // The result of a generator is cached until all generators that read it have run, so a chain of constants takes
  // linear time.
  bool read_into(std::span<std::byte> destination) const override;
  // Returns a copy of the data, or an empty vector if a generator failed.
  std::vector<std::byte> materialize() const;

  uint64_t hash() const override { return hash_; }
  // Returns true if both sources are known to have the same data. False doesn't mean that the data differs, since data
  // in memory is compared by address and file position, not by content.
  bool equals(const IR::gen::DataSource& other) const override;

  // Whether the data may be stored in the serialized graph even if weights are stored in a separate file. False for
  // data from the model's weight files, and for constants that are computed from it.
  bool is_inline() const { return is_inline_; }

 private:
  struct memory_data { std::shared_ptr<const std::byte[]> data; std::optional<WeightFilePosition> file_position; };
  struct generator {
    GenerateDataFunction generate_data;
    std::vector<pointer> inputs;
    std::shared_ptr<const GeneratorParams> params;
    mutable std::vector<std::byte> cached_result;  // the computed data; empty if not cached
    mutable size_t pending_consumer_count = 0;   // number of generators that read this result and haven't run yet
    mutable bool has_run = false;
  };
  using source_pair = std::pair<const ConstantSource*, const ConstantSource*>;

  ConstantSource(ConstantDescriptor descriptor, std::variant<memory_data, generator> origin);
  // Returns the sources whose data must be computed before this source has its data, in topological order. The last one
  // is this source. Only called for generators.
  std::vector<const ConstantSource*> sort_generators_to_run() const;
  // The following functions are only called for generators.
  //
  // Computes the data, or its first bytes if `destination` is smaller. Runs other generators first if necessary.
  bool generate_into(std::span<std::byte> destination) const;
  // Writes all data to `result`. The data of all inputs must be available.
  bool run_generator(std::byte* result) const;
  void adjust_input_consumer_counts(ptrdiff_t change) const;
  static void free_result_if_unneeded(const ConstantSource& source);
  bool equals_except_inputs(const ConstantSource& other) const;

  ConstantDescriptor descriptor_;
  std::variant<memory_data, generator> origin_;
  uint64_t hash_ = 0;
  mutable uint64_t equivalence_class_;           // sources with the same number are known to have equal data
  bool is_inline_ = true;
};

}  // namespace velt::graph_compiler
