#include "ops/matmul/classic/contraction_filter.h"

namespace velt {

filter_record* broadcast_matmul_create(const broadcast_matmul_layer_parameters& layer, void* memory,
                                       const filter_parameters* parameters) {
  const char* const a = layer.quadratic ? "x" : layer.a_is_weights ? "w" : "a";
  const char* const b = layer.quadratic ? "x" : layer.b_is_weights ? "w" : "b";
  const text<64> operation("%s_*%s, %s_*%s -> c_*ij", a, layer.transpose_a ? "ki" : "ik", b,
                           layer.transpose_b ? "jk" : "kj");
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
  int apply(uint64_t* workspace_size) const {
    return tensor_contraction_apply(*filter_, 1, layer_.a_desc.data, 0, layer_.b_desc.data, 0, layer_.c_desc.data, 0,
                                    workspace_size);
  }

 private:
  const broadcast_matmul_layer_parameters& layer_;
  alignas(tensor_contraction_filter) std::byte filter_storage_[sizeof(tensor_contraction_filter)];
  const tensor_contraction_filter* filter_;
};

}  // namespace

int64_t matmul_workspace_size(const broadcast_matmul_layer_parameters& layer, const filter_parameters* parameters) {
  const single_call_filter matmul(layer, parameters);
  uint64_t size = 0;
  if (!matmul) return -1;
  if (matmul.apply(&size) != 0) return -2;
  return static_cast<int64_t>(size + 256);                     // for alignment to 256 bytes
}

int matmul_apply(const broadcast_matmul_layer_parameters& layer, const filter_parameters* parameters) {
  const single_call_filter matmul(layer, parameters);
  return matmul ? matmul.apply(nullptr) : -1;
}

}  // namespace velt
