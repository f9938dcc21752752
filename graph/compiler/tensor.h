// The tensors of the compiler's intermediate representation: intermediate tensors, views, states and constants.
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

// The result of size computations (in elements or bytes) that overflow. Validation rejects tensors of this size.
inline constexpr int64_t size_overflow = std::numeric_limits<int64_t>::max();

class Tensor : public arena_allocated {
  // Members that almost every traversal of a graph reads come first, so that they share few cache lines.
  //
  // `inline_bindings_` has the users and producers in one subgraph, whose id is `first_binding_subgraph_id_`. Other
  // subgraphs hold their own lists.
  TensorBindings inline_bindings_;
  int32_t first_binding_subgraph_id_ = -1;
  static constexpr uint32_t not_owned = ~uint32_t{0};
  uint32_t index_in_owner_ = not_owned;    // index in the owner's list of tensors, or `not_owned`
  mutable IR::gen::Tensor* ir_tensor_ = nullptr;  // only set while the serialized graph is written
  mutable uint32_t last_traversal_id_ = 0;  // identifies the last traversal that has visited this tensor

 public:
  explicit Tensor(small_string name) : name_(std::move(name)) {}
  virtual ~Tensor() = default;
  Tensor& operator=(const Tensor&) = delete;

  // Set to 1 for constants that are repacked for the VXA, a matrix accelerator. Otherwise 0.
  uint8_t alignment_hint = 0;
  // Only set in the tensor that owns the memory, not in its views.
  bool is_function_input = false, is_function_output = false;
  bool in_shape_workspace : 1 = false;
  bool sd_available : 1 = false;           // whether shape inference at run time can read the elements
  size_list shape;                         // in row-major order; a negative size is dynamic
  size_list strides;                       // in elements; a negative stride is dynamic
  Subgraph* owner = nullptr;
  int64_t id = -1;                         // assigned when the tensor is added to a subgraph; never reused
  VELTDataType data_type = 0;
  // For an output of the function: the id of the last partition (a nested subgraph that is planned at run time) that
  // writes the tensor, or 0 if no partition writes it.
  uint32_t dynamic_part_id = 0;
  heap_optional<std::string> qef_name;
  heap_optional<std::set<std::string>> attribute_strings;

  size_t rank() const { return shape.size(); }
  void set_shape(size_list sizes);                 // also sets the strides to those of a contiguous tensor
  void set_name(small_string name) { name_ = std::move(name); }
  const small_string& unversioned_name() const { return name_; }  // for a state, the name without the version
  bool has_dynamic_shape() const;
  bool has_dynamic_strides() const;
  // Returns how many elements are contiguous, from the innermost dimension outward to the first gap.
  // - Returns -1 if this number depends on a dynamic size.
  // - With `allow_dynamic_outermost`, returns -1 only if the number depends on the outermost size. If it depends on
  //   another dynamic size, returns the number of elements inside that dimension.
  int64_t contiguous_extent(bool allow_dynamic_outermost = false) const;
  bool is_contiguous() const { return contiguous_extent(true) == num_elements(); }
  // Whether the tensor is contiguous for all values of its dynamic sizes. A result with the sizes [?, ?, 4] is, though
  // `is_contiguous` returns false, because the first stride is dynamic. A slice with these sizes may not be.
  bool is_always_contiguous() const { return is_contiguous() || has_contiguous_dynamic_strides(); }

  // Return a copy without owner and id. Copies of a constant share its data. `clone` returns an object of the same
  // class, but a plain `Tensor` for states. `copy_as_plain_tensor` always returns a plain `Tensor`.
  virtual std::unique_ptr<Tensor> clone() const { return copy_as_plain_tensor(); }
  std::unique_ptr<Tensor> copy_as_plain_tensor() const { return std::unique_ptr<Tensor>(new Tensor(*this)); }

  virtual const small_string& name() const { return name_; }
  virtual int64_t num_elements() const;            // returns -1 if a size is dynamic
  // Returns -1 if a size is dynamic, and `size_overflow` if the number of bits doesn't fit into 63 bits.
  int64_t data_size_in_bytes() const;
  virtual uint32_t required_alignment(bool minimize_size) const;
  virtual bool is_constant() const { return false; }
  virtual bool is_inline_constant() const { return false; }
  virtual bool is_view() const { return false; }
  virtual bool is_buffer() const { return false; }
  // Returns this tensor if it is a state of the model, otherwise null.
  virtual MutableTensor* as_state() { return nullptr; }
  const MutableTensor* as_state() const { return const_cast<Tensor*>(this)->as_state(); }
  // Returns the target of a view, or this tensor if it isn't a view. The target may be a view, too: `storage_root`
  // follows the whole chain.
  virtual Tensor* view_target_or_self() { return this; }
  const Tensor* view_target_or_self() const { return const_cast<Tensor*>(this)->view_target_or_self(); }
  virtual bool is_same_as(const Tensor& other) const;
  // Returns a state that can replace this tensor. Logs an error and returns null if this is a view, a constant or a
  // state.
  virtual std::unique_ptr<Tensor> to_mutable_tensor() const;
  virtual StorageInfo storage_info() const;
  // Returns the description of this tensor for the serialized graph. The pass that writes the graph adds what the
  // tensor doesn't know: its owner, the storage of arguments and intermediate tensors, and the targets of views and
  // versions.
  virtual IR::gen::Tensor generate_ir(const IR::gen::Builder& builder) const;

 protected:
  Tensor(const Tensor& other);
  // Whether the runtime sets the dynamic strides to those of a contiguous tensor.
  virtual bool has_contiguous_dynamic_strides() const;
  small_string name_;

 private:
  friend class OperationDAG;
  friend class Subgraph;
  friend class TensorMap;
  // Ids of the subgraphs whose operations have used this tensor, except for `first_binding_subgraph_id_`.
  heap_optional<std::vector<int32_t>> other_binding_subgraph_ids_;
};

// Returns the tensor that owns the memory: for a view, the last target in the chain of views, otherwise the tensor
// itself.
Tensor* storage_root(Tensor* tensor);
const Tensor* storage_root(const Tensor* tensor);

// The memory layout of a tensor if the model specifies the layout.
struct BufferLayout {
  std::vector<uint64_t> interleave_factors;        // a factor for each dimension, or empty if the tensor isn't
                                                   // interleaved
  bool has_dynamic_layout = false;
  uint64_t row_alignment = 64;
  bool is_interleaved() const;
};

class TensorBuffer : public Tensor {
 public:
  using Tensor::Tensor;
  BufferLayout layout;
  // Replaces dynamic strides by those that the runtime will choose. Returns false if elements overlap then.
  bool resolve_dynamic_strides();
  std::unique_ptr<Tensor> clone() const override { return std::unique_ptr<Tensor>(new TensorBuffer(*this)); }
  uint32_t required_alignment(bool) const override { return static_cast<uint32_t>(layout.row_alignment); }
  bool is_buffer() const override { return true; }
  std::unique_ptr<Tensor> to_mutable_tensor() const override;
  IR::gen::Tensor generate_ir(const IR::gen::Builder& builder) const override;

 protected:
  bool has_contiguous_dynamic_strides() const override { return false; }
};

// A state of the model: a tensor that keeps its value between executions. Each write creates a new `MutableTensor`, the
// next version, which has the same memory.
class MutableTensor : public Tensor {
 public:
  explicit MutableTensor(const Tensor& initial_tensor);
  const small_string& name() const override { return versioned_name_; }
  MutableTensor* as_state() override { return this; }
  std::unique_ptr<Tensor> to_mutable_tensor() const override;
  IR::gen::Tensor generate_ir(const IR::gen::Builder& builder) const override;

  BufferLayout layout;
  // By how many bytes each execution advances the state in streaming mode.
  int64_t streaming_advance_by = 0;
  MutableTensor* first_version() const { return first_version_; }
  MutableTensor* next_version() const { return next_version_; }
  MutableTensor* newest_version();
  uint64_t version() const { return version_; }
  // Adds a version after the newest one, and returns it. The subgraph of this tensor owns the new version.
  MutableTensor* add_version();

 protected:
  bool has_contiguous_dynamic_strides() const override { return false; }

 private:
  MutableTensor(const MutableTensor& previous, uint64_t version);

  MutableTensor* first_version_;
  MutableTensor* next_version_ = nullptr;
  // a newer version of this state, or null; shortens the search for the newest version
  MutableTensor* newer_version_hint_ = nullptr;
  uint64_t version_ = 0;
  small_string versioned_name_;
};

class TensorView : public Tensor {
 public:
  // Creates a view of `target` with the name, shape, strides and type of `prototype`. If `target` is itself a view with
  // a static shape, refers to the target of that view instead.
  TensorView(const Tensor& prototype, Tensor* target, uint64_t byte_offset = 0);
  static std::unique_ptr<TensorView> make_view_of(const Tensor& prototype, Tensor* target);
  std::unique_ptr<Tensor> clone() const override { return std::unique_ptr<Tensor>(new TensorView(*this)); }
  bool is_view() const override { return true; }
  Tensor* view_target_or_self() override { return target; }
  bool is_same_as(const Tensor& other) const override;
  std::unique_ptr<Tensor> to_mutable_tensor() const override;

  Tensor* target;
  uint64_t byte_offset;
  uint32_t view_chain_length = 1;    // number of views from this one to the tensor that owns the memory
  // Whether the runtime will set the dynamic strides to those of a contiguous tensor, as for a reshape. Set by the
  // operation that creates the view.
  bool will_be_contiguous = false;

 protected:
  bool has_contiguous_dynamic_strides() const override { return will_be_contiguous; }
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
  // Copies shape, type and name of `prototype`. The caller must set `source`.
  explicit TensorConstant(const Tensor& prototype);
  TensorConstant(const TensorConstant& other);     // both constants share `source`
  ConstantSource::pointer source;

  static std::unique_ptr<TensorConstant> make_bool(std::string name, const std::vector<bool>& values);
  static std::unique_ptr<TensorConstant> make_int32(std::string name, std::span<const int32_t> values);
  static std::unique_ptr<TensorConstant> make_fp32(std::string name, std::span<const float> values);
  static std::unique_ptr<TensorConstant> make_fp16(std::string name, std::span<const half> values);

  // Sets a function that computes the data when the graph is written. Shape and type of the data are those of this
  // tensor.
  void set_generator(GenerateDataFunction generate_data, std::vector<ConstantSource::pointer> inputs,
                     std::shared_ptr<const GeneratorParams> params = nullptr);
  void set_constant_from_bytes(std::span<const std::byte> bytes);

  std::unique_ptr<Tensor> clone() const override { return std::make_unique<TensorConstant>(*this); }
  int64_t num_elements() const override;           // number of elements in memory: a broadcast dimension counts as 1
  bool is_constant() const override { return true; }
  bool is_inline_constant() const override;
  bool is_same_as(const Tensor& other) const override;
  std::unique_ptr<Tensor> to_mutable_tensor() const override;
  IR::gen::Tensor generate_ir(const IR::gen::Builder& builder) const override;
};

// Weights in a packed layout for the kernel. `strides` omits the two innermost dimensions, which are packed as
// matrices.
class TensorConstantStriped : public TensorConstant {
 public:
  TensorConstantStriped(const Tensor& prototype, const StorageInfo& storage);
  std::unique_ptr<Tensor> clone() const override { return std::make_unique<TensorConstantStriped>(*this); }
  int64_t num_elements() const override;
  StorageInfo storage_info() const override { return storage_; }
  IR::gen::Tensor generate_ir(const IR::gen::Builder& builder) const override;

 private:
  int64_t elements_per_matrix() const;             // number of elements of a packed matrix, including padding

  StorageInfo storage_;
};

// Orders tensors by id. Adding a tensor to a subgraph assigns the id, so add the tensor before you put it into a set.
struct TensorById {
  bool operator()(const Tensor* a, const Tensor* b) const {
    assert(a->id >= 0 && b->id >= 0);
    return a->id < b->id;
  }
};
using TensorSet = std::set<Tensor*, TensorById>;

}  // namespace velt::graph_compiler
