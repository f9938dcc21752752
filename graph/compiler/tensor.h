// The values that flow between operations of the compiler's graph.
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

// What a size in elements or bytes becomes when it does not fit; validation refuses such tensors.
inline constexpr int64_t size_overflow = std::numeric_limits<int64_t>::max();

class Tensor : public arena_allocated {
  // What nearly every walk over a graph reads stands first, and in few lines of the cache.
  BindingIndex bindings_;                  // in the subgraph `bound_first_`; others keep their own
  int32_t bound_first_ = -1;
  static constexpr uint32_t nowhere = ~uint32_t{0};
  uint32_t slot_ = nowhere;                // among the owner's tensors
  mutable IR::gen::Tensor* ir_ = nullptr;  // while the serialized graph is written
  mutable uint32_t mark_ = 0;              // of the last collection that found the tensor

 public:
  explicit Tensor(small_string name) : name_(std::move(name)) {}
  virtual ~Tensor() = default;
  Tensor& operator=(const Tensor&) = delete;

  uint8_t alignment_hint = 0;              // 1: a constant that is repacked for the VXA
  bool is_function_input = false, is_function_output = false;   // on the storage root
  bool in_shape_workspace : 1 = false;
  bool sd_available : 1 = false;           // shape deduction knows the values
  size_list shape;                         // outermost size first; negative: known at run time only
  size_list strides;                       // like the sizes
  Subgraph* owner = nullptr;
  int64_t id = -1;                         // given when a subgraph takes the tensor; never reused
  VELTDataType data_type = 0;
  uint32_t dynamic_part_id = 0;            // of the last part planned at run time that writes this output; 0: none
  heap_optional<std::string> qef_name;
  heap_optional<std::set<std::string>> attribute_strings;

  size_t rank() const { return shape.size(); }
  void set_shape(size_list sizes);                 // with packed strides
  void set_name(small_string name) { name_ = std::move(name); }
  const small_string& own_name() const { return name_; }    // without a state's version
  bool has_dynamic_shape() const;
  bool has_dynamic_strides() const;
  // Innermost elements that lie densely; -1 when a dynamic dimension ends the run. With `whole`, a dynamic
  // outermost dimension does not count.
  int64_t contiguous_extent(bool whole = false) const;
  bool is_contiguous() const { return contiguous_extent(true) == num_elements(); }

  // A copy without owner and id, sharing constant data. A mutable tensor gives a plain one; `plain_copy` always does.
  virtual std::unique_ptr<Tensor> clone() const { return plain_copy(); }
  std::unique_ptr<Tensor> plain_copy() const { return std::unique_ptr<Tensor>(new Tensor(*this)); }

  virtual const small_string& name() const { return name_; }
  virtual int64_t num_elements() const;            // -1: dynamic
  int64_t data_size_in_bytes() const;              // -1: dynamic; `size_overflow`: more than any machine has
  virtual uint32_t required_alignment(bool compact) const;
  virtual bool is_constant() const { return false; }
  virtual bool is_inline_constant() const { return false; }
  virtual bool is_view() const { return false; }
  virtual bool is_buffer() const { return false; }
  virtual MutableTensor* as_mutable() { return nullptr; }
  const MutableTensor* as_mutable() const { return const_cast<Tensor*>(this)->as_mutable(); }
  virtual Tensor* base() { return this; }          // one step; `storage_root` goes to the end
  const Tensor* base() const { return const_cast<Tensor*>(this)->base(); }
  virtual bool is_same_as(const Tensor& other) const;
  virtual std::unique_ptr<Tensor> to_mutable_tensor() const;   // empty after a message when refused
  virtual StorageInfo storage_info() const;
  // This tensor as the serialized graph describes it. The pass that writes the graph adds what it alone knows:
  // owner, storage of arguments and intermediate tensors, targets of views and versions.
  virtual IR::gen::Tensor generate_ir(const IR::gen::Builder& builder) const;

 protected:
  Tensor(const Tensor& other);
  small_string name_;

 private:
  friend class OperationDAG;
  friend class Subgraph;
  friend class TensorMap;
  heap_optional<std::vector<int32_t>> bound_later_;     // other subgraphs that bound it, by id
};

// The tensor whose memory this one uses.
Tensor* storage_root(Tensor* tensor);
const Tensor* storage_root(const Tensor* tensor);

// How a model value with an explicit memory layout lies in memory.
struct BufferLayout {
  std::vector<uint64_t> interleave_factors;        // one per dimension, or none
  bool has_dynamic_layout = false;
  uint64_t row_alignment = 64;
  bool is_interleaved() const;
};

class TensorBuffer : public Tensor {
 public:
  using Tensor::Tensor;
  BufferLayout layout;
  void settle_strides();                           // those that are open become what a run would take
  std::unique_ptr<Tensor> clone() const override { return std::unique_ptr<Tensor>(new TensorBuffer(*this)); }
  uint32_t required_alignment(bool) const override { return static_cast<uint32_t>(layout.row_alignment); }
  bool is_buffer() const override { return true; }
  std::unique_ptr<Tensor> to_mutable_tensor() const override;
  IR::gen::Tensor generate_ir(const IR::gen::Builder& builder) const override;
};

// A state: every write makes a new version in the same storage.
class MutableTensor : public Tensor {
 public:
  explicit MutableTensor(const Tensor& first);
  const small_string& name() const override { return versioned_name_; }
  MutableTensor* as_mutable() override { return this; }
  std::unique_ptr<Tensor> to_mutable_tensor() const override;
  IR::gen::Tensor generate_ir(const IR::gen::Builder& builder) const override;

  BufferLayout layout;
  int64_t streaming_advance_by = 0;                // bytes an execution; for the serialized graph
  MutableTensor* first() const { return first_; }
  MutableTensor* next() const { return next_; }
  MutableTensor* newest();
  uint64_t version() const { return version_; }
  MutableTensor* add_version();                    // after the newest one, in this tensor's subgraph

 private:
  MutableTensor(const MutableTensor& previous, uint64_t version);

  MutableTensor* first_;
  MutableTensor* next_ = nullptr;
  MutableTensor* newest_ = nullptr;                // a shortcut towards the newest version
  uint64_t version_ = 0;
  small_string versioned_name_;
};

class TensorView : public Tensor {
 public:
  // Named and shaped like `source`; chains of views with static shapes collapse.
  TensorView(const Tensor& source, Tensor* viewed, uint64_t byte_offset = 0);
  static std::unique_ptr<TensorView> make_view_of(const Tensor& source, Tensor* viewed);
  std::unique_ptr<Tensor> clone() const override { return std::unique_ptr<Tensor>(new TensorView(*this)); }
  bool is_view() const override { return true; }
  Tensor* base() override { return viewed; }
  bool is_same_as(const Tensor& other) const override;
  std::unique_ptr<Tensor> to_mutable_tensor() const override;

  Tensor* viewed;
  uint64_t byte_offset;
  uint32_t depth = 1;                // views from here to the tensor that has the memory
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
  explicit TensorConstant(const Tensor& like);     // shape, type and name of `like`; the creator sets `source`
  TensorConstant(const TensorConstant& other);     // shares the source
  ConstantSource::pointer source;

  static std::unique_ptr<TensorConstant> make_bool(std::string name, const std::vector<bool>& values);
  static std::unique_ptr<TensorConstant> make_int32(std::string name, std::span<const int32_t> values);
  static std::unique_ptr<TensorConstant> make_fp32(std::string name, std::span<const float> values);
  static std::unique_ptr<TensorConstant> make_fp16(std::string name, std::span<const half> values);

  // Bytes computed when they are written; the descriptor is taken from this tensor.
  void set_generator(GenerateFunction generate, std::vector<ConstantSource::pointer> inputs,
                     std::shared_ptr<const GeneratorRecord> record = nullptr);
  void set_constant_from_bytes(std::span<const std::byte> bytes);

  std::unique_ptr<Tensor> clone() const override { return std::make_unique<TensorConstant>(*this); }
  int64_t num_elements() const override;           // stored elements: a broadcast dimension counts once
  bool is_constant() const override { return true; }
  bool is_inline_constant() const override;
  bool is_same_as(const Tensor& other) const override;
  std::unique_ptr<Tensor> to_mutable_tensor() const override;
  IR::gen::Tensor generate_ir(const IR::gen::Builder& builder) const override;
};

// Repacked weights. Its strides are only those of the dimensions outside the two innermost.
class TensorConstantStriped : public TensorConstant {
 public:
  TensorConstantStriped(const Tensor& like, const StorageInfo& storage);
  std::unique_ptr<Tensor> clone() const override { return std::make_unique<TensorConstantStriped>(*this); }
  int64_t num_elements() const override;
  StorageInfo storage_info() const override { return storage_; }
  IR::gen::Tensor generate_ir(const IR::gen::Builder& builder) const override;

 private:
  int64_t slab_elements() const;                   // of the two innermost dimensions, padding included

  StorageInfo storage_;
};

// Add a tensor to its subgraph before it goes into a set: an id given later would lose it.
struct TensorById {
  bool operator()(const Tensor* a, const Tensor* b) const {
    assert(a->id >= 0 && b->id >= 0);
    return a->id < b->id;
  }
};
using TensorSet = std::set<Tensor*, TensorById>;

}  // namespace velt::graph_compiler
