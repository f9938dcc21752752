// The tensors of the compiler's intermediate representation.
#pragma once

#include "foundation/arena.h"
#include "foundation/element.h"
#include "foundation/heap_optional.h"
#include "foundation/small_string.h"
#include "graph/compiler/binding.h"
#include "graph/compiler/constant.h"
#include "graph/ir/builder.h"

#include <cassert>
#include <limits>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <vector>

namespace velt::graph_compiler {

class Subgraph;
class MutableTensor;

// Result of size computations that overflow, in elements or bytes. Validation rejects such tensors.
inline constexpr int64_t size_overflow = std::numeric_limits<int64_t>::max();

class Tensor : public arena_allocated {
  // Members that almost every traversal of a graph reads come first, so that they share few cache lines.
  TensorBindings bindings_;                // in the subgraph with the id `first_binding_subgraph_`; other subgraphs
                                           // store their own
  int32_t first_binding_subgraph_ = -1;
  static constexpr uint32_t no_slot = ~uint32_t{0};
  uint32_t slot_ = no_slot;                // index among the owner's tensors
  mutable IR::gen::Tensor* ir_ = nullptr;  // set while the serialized graph is written
  mutable uint32_t mark_ = 0;              // identifies the last traversal that visited the tensor

 public:
  explicit Tensor(small_string name) : name_(std::move(name)) {}
  virtual ~Tensor() = default;
  Tensor& operator=(const Tensor&) = delete;

  uint8_t alignment_hint = 0;              // 1: a constant that is repacked for the VXA
  bool is_function_input = false, is_function_output = false;   // set in the storage root
  bool in_shape_workspace : 1 = false;
  bool sd_available : 1 = false;           // the values are known to shape deduction
  size_list shape;                         // row-major; negative sizes are dynamic
  size_list strides;                       // in elements; negative strides are dynamic
  Subgraph* owner = nullptr;
  int64_t id = -1;                         // assigned when the tensor is added to a subgraph; never reused
  VELTDataType data_type = 0;
  uint32_t dynamic_part_id = 0;            // id of the last partition planned at run time that writes this output, or 0
  heap_optional<std::string> qef_name;
  heap_optional<std::set<std::string>> attribute_strings;

  size_t rank() const { return shape.size(); }
  void set_shape(size_list sizes);                 // also sets the strides, without gaps
  void set_name(small_string name) { name_ = std::move(name); }
  const small_string& unversioned_name() const { return name_; }  // without the version of a state
  bool has_dynamic_shape() const;
  bool has_dynamic_strides() const;
  // Returns how many elements are contiguous, counted from the innermost dimension. Returns -1 if this depends on a
  // dynamic size. With `allow_dynamic_outermost`, a dynamic outermost dimension is ignored.
  int64_t contiguous_extent(bool allow_dynamic_outermost = false) const;
  bool is_contiguous() const { return contiguous_extent(true) == num_elements(); }

  // Return a copy without an owner and id, which shares constant data. The copy has the class of this tensor, except
  // that `plain_copy`, and `clone` of a state, return a `Tensor`.
  virtual std::unique_ptr<Tensor> clone() const { return plain_copy(); }
  std::unique_ptr<Tensor> plain_copy() const { return std::unique_ptr<Tensor>(new Tensor(*this)); }

  virtual const small_string& name() const { return name_; }
  virtual int64_t num_elements() const;            // -1 if dynamic
  int64_t data_size_in_bytes() const;              // -1 if dynamic; `size_overflow` if it doesn't fit into 63 bits
  virtual uint32_t required_alignment(bool compact) const;
  virtual bool is_constant() const { return false; }
  virtual bool is_inline_constant() const { return false; }
  virtual bool is_view() const { return false; }
  virtual bool is_buffer() const { return false; }
  virtual MutableTensor* as_mutable() { return nullptr; }
  const MutableTensor* as_mutable() const { return const_cast<Tensor*>(this)->as_mutable(); }
  virtual Tensor* base() { return this; }          // target of a view, otherwise this tensor; `storage_root` follows a
                                                   // chain of views
  const Tensor* base() const { return const_cast<Tensor*>(this)->base(); }
  virtual bool is_same_as(const Tensor& other) const;
  virtual std::unique_ptr<Tensor> to_mutable_tensor() const;   // returns null and logs an error if this is impossible
  virtual StorageInfo storage_info() const;
  // Returns the description of this tensor for the serialized graph. The pass that writes the graph adds the owner, the
  // storage of arguments and intermediate tensors, and the targets of views and versions.
  virtual IR::gen::Tensor generate_ir(const IR::gen::Builder& builder) const;

 protected:
  Tensor(const Tensor& other);
  small_string name_;

 private:
  friend class OperationDAG;
  friend class Subgraph;
  friend class TensorMap;
  heap_optional<std::vector<int32_t>> other_binding_subgraphs_;  // ids of other subgraphs that have bound it
};

// Returns the tensor whose memory this one uses, at the end of a chain of views.
Tensor* storage_root(Tensor* tensor);
const Tensor* storage_root(const Tensor* tensor);

// The memory layout of a model value that has an explicit one.
struct BufferLayout {
  std::vector<uint64_t> interleave_factors;        // for each dimension, or empty
  bool has_dynamic_layout = false;
  uint64_t row_alignment = 64;
  bool is_interleaved() const;
};

class TensorBuffer : public Tensor {
 public:
  using Tensor::Tensor;
  BufferLayout layout;
  void resolve_dynamic_strides();                  // replaces dynamic strides by those that the runtime would choose
  std::unique_ptr<Tensor> clone() const override { return std::unique_ptr<Tensor>(new TensorBuffer(*this)); }
  uint32_t required_alignment(bool) const override { return static_cast<uint32_t>(layout.row_alignment); }
  bool is_buffer() const override { return true; }
  std::unique_ptr<Tensor> to_mutable_tensor() const override;
  IR::gen::Tensor generate_ir(const IR::gen::Builder& builder) const override;
};

// A state. Each write creates a new version, which has the same storage.
class MutableTensor : public Tensor {
 public:
  explicit MutableTensor(const Tensor& first);
  const small_string& name() const override { return versioned_name_; }
  MutableTensor* as_mutable() override { return this; }
  std::unique_ptr<Tensor> to_mutable_tensor() const override;
  IR::gen::Tensor generate_ir(const IR::gen::Builder& builder) const override;

  BufferLayout layout;
  int64_t streaming_advance_by = 0;                // bytes per execution, stored in the serialized graph
  MutableTensor* first() const { return first_; }
  MutableTensor* next() const { return next_; }
  MutableTensor* newest_version();
  uint64_t version() const { return version_; }
  MutableTensor* add_version();                    // adds it after the newest version, to the subgraph of this one

 private:
  MutableTensor(const MutableTensor& previous, uint64_t version);

  MutableTensor* first_;
  MutableTensor* next_ = nullptr;
  MutableTensor* newer_version_ = nullptr;         // some newer version, to find the newest one faster; null if there
                                                   // is none
  uint64_t version_ = 0;
  small_string versioned_name_;
};

class TensorView : public Tensor {
 public:
  // Takes the name, shape, strides and type from `source`. If `target` is a view with a static shape, refers to its
  // target instead.
  TensorView(const Tensor& source, Tensor* target, uint64_t byte_offset = 0);
  static std::unique_ptr<TensorView> make_view_of(const Tensor& source, Tensor* target);
  std::unique_ptr<Tensor> clone() const override { return std::unique_ptr<Tensor>(new TensorView(*this)); }
  bool is_view() const override { return true; }
  Tensor* base() override { return target; }
  bool is_same_as(const Tensor& other) const override;
  std::unique_ptr<Tensor> to_mutable_tensor() const override;

  Tensor* target;
  uint64_t byte_offset;
  uint32_t depth = 1;                // number of views in the chain from this one to the storage root
};

class TensorStringLiteral : public Tensor {
 public:
  using Tensor::Tensor;
  std::vector<std::string> strings;
  std::unique_ptr<Tensor> clone() const override { return std::unique_ptr<Tensor>(new TensorStringLiteral(*this)); }
  int64_t num_elements() const override;
  bool is_constant() const override { return true; }
  bool is_same_as(const Tensor& other) const override;
  std::unique_ptr<Tensor> to_mutable_tensor() const override;
};

inline view view_of(const Tensor& tensor) { return make_view(tensor.data_type, tensor.shape, tensor.strides); }

class TensorConstant : public Tensor {
 public:
  explicit TensorConstant(const Tensor& prototype);  // takes shape, type and name from `prototype`; the caller sets
                                                     // `source`
  TensorConstant(const TensorConstant& other);     // shares the source
  ConstantSource::pointer source;

  static std::unique_ptr<TensorConstant> make_bool(std::string name, const std::vector<bool>& values);
  static std::unique_ptr<TensorConstant> make_int32(std::string name, std::span<const int32_t> values);
  static std::unique_ptr<TensorConstant> make_fp32(std::string name, std::span<const float> values);
  static std::unique_ptr<TensorConstant> make_fp16(std::string name, std::span<const half> values);

  // Sets a generator that computes the data when it is written. The descriptor comes from this tensor.
  void set_generator(GenerateFunction generate, std::vector<ConstantSource::pointer> inputs,
                     std::shared_ptr<const GeneratorRecord> record = nullptr);
  void set_constant_from_bytes(std::span<const std::byte> bytes);

  std::unique_ptr<Tensor> clone() const override { return std::make_unique<TensorConstant>(*this); }
  int64_t num_elements() const override;           // elements in memory: a broadcast dimension counts as 1
  bool is_constant() const override { return true; }
  bool is_inline_constant() const override;
  bool is_same_as(const Tensor& other) const override;
  std::unique_ptr<Tensor> to_mutable_tensor() const override;
  IR::gen::Tensor generate_ir(const IR::gen::Builder& builder) const override;
};

// Weights that are repacked for the kernel. `strides` lacks the two innermost dimensions.
class TensorConstantStriped : public TensorConstant {
 public:
  TensorConstantStriped(const Tensor& prototype, const StorageInfo& storage);
  std::unique_ptr<Tensor> clone() const override { return std::make_unique<TensorConstantStriped>(*this); }
  int64_t num_elements() const override;
  StorageInfo storage_info() const override { return storage_; }
  IR::gen::Tensor generate_ir(const IR::gen::Builder& builder) const override;

 private:
  int64_t matrix_elements() const;                 // of the two innermost dimensions, including padding

  StorageInfo storage_;
};

// Compares tensors by id. Add a tensor to a subgraph, which assigns the id, before you put it into a set.
struct TensorById {
  bool operator()(const Tensor* a, const Tensor* b) const {
    assert(a->id >= 0 && b->id >= 0);
    return a->id < b->id;
  }
};
using TensorSet = std::set<Tensor*, TensorById>;

}  // namespace velt::graph_compiler
