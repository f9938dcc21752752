// What both kinds of embedding share: how layers are described, how indices are walked, and how items are copied.
#pragma once

#include "foundation/element.h"
#include "ops/data_movement/copy_plan.h"
#include "ops/embedding/classic/embedding_filter.h"

namespace velt {

template <class T> T* offset(T* data, ptrdiff_t elements, VELTDataType type) {
  using byte = std::conditional_t<std::is_const_v<T>, const std::byte, std::byte>;
  return static_cast<byte*>(data) + elements * static_cast<ptrdiff_t>(element_bytes(type));
}

bool is_index_type(VELTDataType type);

// Everything but type and parameters; false after a message, which begins with `name`.
bool load_embedding(const embedding_layer_parameters& layer, const char* name, embedding_filter& filter);

// Copies one item after the other between two tensors that begin with an item's dimensions.
class item_copy {
 public:
  item_copy(const view& to, const view& from, const embedding_filter& filter, const copy_terms& terms)
      : conversion_(from.data_type, to.data_type, terms) {
    axis axes[max_rank];
    for (size_t k = 0; k < filter.item_rank(); ++k) axes[k] = {filter.dictionary.size[k], to.stride[k], from.stride[k]};
    nest_ = plan_copy({axes, filter.item_rank()});
  }
  void operator()(void* to, const void* from) const { run_copy(nest_, 1, to, from, conversion_); }

 private:
  loop_nest<2> nest_;
  element_conversion conversion_;
};

inline copy_terms terms_of(const view& from, float factor = 1, bool accumulate = false) {
  return {{from.data_scale, from.data_bias}, factor, accumulate};
}

// Calls f(index, offset) for each position, the first dimension fastest: the index as it is stored, and where the
// position lies in a tensor with these strides.
template <class F>
void for_each_position(const view& indices, const void* data, const ptrdiff_t* strides, const F& f) {
  loop_nest<2> nest;
  for (size_t k = 0; k < indices.rank; ++k) nest.add(indices.size[k], {indices.stride[k], strides[k]});
  with_type(indices.data_type, [&]<class T>(std::type_identity<T>) {
    if constexpr (std::integral<T>)
      for_each_run(nest, all_rows(nest), [&](const auto& at, size_t) {
        f(static_cast<int64_t>(static_cast<const T*>(data)[at[0]]), at[1]);
      });
  });
}

// Gives output items what the dictionary holds.
class item_reader {
 public:
  explicit item_reader(const embedding_filter& filter);
  int clear(void* to) const;                     // both answer 0
  int read(size_t place, void* to) const;        // an item that is too long is shortened in the dictionary too

 private:
  const embedding_filter& filter_;
  const item_copy copy_;
};

// Calls f(index, output item) for each position of a batch until it answers anything but 0, and answers that.
template <class F> int for_each_output_item(const embedding_filter& filter, const filter_call& call, const F& f) {
  int status = 0;
  for (size_t b = 0; b < call.batch_size && status == 0; ++b) {
    void* const out = offset(call.out, static_cast<ptrdiff_t>(b * call.out_stride), filter.output.data_type);
    for_each_position(filter.indices,
                      offset(call.in, static_cast<ptrdiff_t>(b * call.in_stride), filter.indices.data_type),
                      filter.output.stride + filter.item_rank(), [&](int64_t index, ptrdiff_t at) {
                        if (status == 0) status = f(index, offset(out, at, filter.output.data_type));
                      });
  }
  return status;
}

}  // namespace velt
