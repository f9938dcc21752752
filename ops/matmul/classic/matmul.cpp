#include "ops/matmul/classic/contraction_filter.h"

namespace velt {

// Returns the name of an operand in the index expression.
static const char* operand_name(const broadcast_matmul_layer_parameters& layer, bool is_weights, const char* name) {
  if (layer.quadratic) return "x";                             // both operands are the same tensor
  return is_weights ? "w" : name;
}

filter_record* broadcast_matmul_create(const broadcast_matmul_layer_parameters& layer, void* memory,
                                       const filter_parameters* parameters) {
  const char* const a = operand_name(layer, layer.a_is_weights, "a");
  const char* const b = operand_name(layer, layer.b_is_weights, "b");
  const char* const a_indices = layer.transpose_a ? "ki" : "ik";
  const char* const b_indices = layer.transpose_b ? "jk" : "kj";
  const text<64> operation("%s_*%s, %s_*%s -> c_*ij", a, a_indices, b, b_indices);
  return tensor_contraction_create(operation.c_str(), &layer.a_desc, &layer.b_desc, &layer.c_desc, memory, parameters,
                                   layer.alpha, layer.beta);
}

namespace {

// Creates a layer of the C interface (a "filter") for a single call. The layer is stored in this object, so that it
// needs no heap allocation.
class single_call_filter {
 public:
  single_call_filter(const broadcast_matmul_layer_parameters& layer, const filter_parameters* parameters)
      : layer_(layer),
        filter_(static_cast<tensor_contraction_filter*>(broadcast_matmul_create(layer, filter_storage_, parameters))) {}
  explicit operator bool() const { return filter_ != nullptr; }
  // If `workspace_size` isn't null, only stores the size of the workspace there.
  int apply(uint64_t* workspace_size = nullptr) const {
    constexpr size_t batch_size = 1, unused_stride = 0;
    return tensor_contraction_apply(*filter_, batch_size, layer_.a_desc.data, unused_stride, layer_.b_desc.data,
                                    unused_stride, layer_.c_desc.data, unused_stride, workspace_size);
  }

 private:
  const broadcast_matmul_layer_parameters& layer_;
  alignas(tensor_contraction_filter) std::byte filter_storage_[sizeof(tensor_contraction_filter)];
  const tensor_contraction_filter* filter_;
};

}  // namespace

int64_t matmul_workspace_size(const broadcast_matmul_layer_parameters& layer, const filter_parameters* parameters) {
  constexpr uint64_t alignment = 256;                          // room to align the workspace
  const single_call_filter matmul(layer, parameters);
  uint64_t size = 0;
  if (!matmul) return -1;
  if (matmul.apply(&size) != 0) return -2;
  return static_cast<int64_t>(size + alignment);
}

int matmul_apply(const broadcast_matmul_layer_parameters& layer, const filter_parameters* parameters) {
  const single_call_filter matmul(layer, parameters);
  return matmul ? matmul.apply() : -1;
}

}  // namespace velt
