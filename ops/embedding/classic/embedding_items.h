// What both kinds of embedding share: how layers are described, how indices are walked, and how items are copied.
#pragma once

#include "foundation/element.h"
#include "kernels/contraction/contraction_kernels.h"
#include "ops/data_movement/copy_plan.h"
#include "ops/embedding/classic/embedding_filter.h"

#include <algorithm>
#include <cstring>
#include <optional>

namespace velt {

bool is_index_type(VELTDataType type);

// Everything but type and parameters; false after a message, which begins with `name`.
bool load_embedding(const embedding_layer_parameters& layer, const char* name, embedding_filter& filter);

// Whether some dimensions of a tensor are one run, the first one the fastest, with `step` elements from one to the
// next.
bool is_one_run(const view& tensor, range dimensions, size_t step = 1);

// Describes items as rows of floats, and answers their length.
inline size_t take_float_rows(view& items, size_t item_rank) {
  items.data_type = VELTDataTypeFloat32;
  size_t length = 1;
  for (size_t k = 0; k < item_rank; length *= items.size[k++]) items.stride[k] = static_cast<ptrdiff_t>(length);
  return length;
}

// Copies one item after the other between two tensors that begin with an item's dimensions.
class item_copy {
 public:
  item_copy(const view& to, const view& from, const embedding_filter& filter, const copy_terms& terms)
      : from_(from.data_type), to_(to.data_type), terms_(terms), conversion_(from_, to_, terms) {
    axis axes[max_rank];
    for (size_t k = 0; k < filter.item_rank(); ++k) axes[k] = {filter.dictionary.size[k], to.stride[k], from.stride[k]};
    nest_ = plan_copy({axes, filter.item_rank()});
  }
  // Of items whose elements are neighbours on both sides; else 0.
  size_t row_length() const { return nest_.rank == 0 ? nest_.run_length : 0; }
  void operator()(void* to, const void* from) const { run(to, from, conversion_); }
  // With a factor of its own.
  void operator()(void* to, const void* from, float factor) const {
    copy_terms terms = terms_;
    terms.factor = factor;
    run(to, from, element_conversion(from_, to_, terms));
  }

 private:
  void run(void* to, const void* from, const element_conversion& conversion) const {
    if (nest_.rank != 0) return run_copy(nest_, 1, to, from, conversion);
    if (conversion.moves_bytes()) std::memcpy(to, from, nest_.run_length * conversion.source_size());
    else conversion.run(nest_.run_length, from, to);
  }

  VELTDataType from_, to_;
  copy_terms terms_;
  loop_nest<2> nest_;
  element_conversion conversion_;
};

inline copy_terms terms_of(const view& from, bool accumulate = false) {
  return {{from.data_scale, from.data_bias}, 1, accumulate};
}

// Calls f(index, offset) for each position, the first dimension fastest: the index as it is stored, and where the
// position lies in a tensor with these strides. Rows lie anywhere in memory, and waiting for them takes longer than all
// that is done with them: fetch(index) comes some positions earlier, for most.
constexpr auto fetch_nothing = [](int64_t) {};
template <class F, class Fetch = decltype(fetch_nothing)>
void for_each_position(const view& indices, const void* data, const ptrdiff_t* strides, const F& f,
                       const Fetch& fetch = fetch_nothing) {
  constexpr ptrdiff_t ahead = 8;
  loop_nest<2> nest;
  for (size_t k = 0; k < indices.rank; ++k) nest.add(indices.size[k], {indices.stride[k], strides[k]});
  const ptrdiff_t step = nest.stride[0][0], next = nest.stride[1][0];
  with_type(indices.data_type, [&]<class T>(std::type_identity<T>) {
    if constexpr (std::integral<T>)
      for_each_inner_loop(nest, all_runs(nest), [&](std::array<ptrdiff_t, 2> at, size_t n) {
        const T* index = static_cast<const T*>(data) + at[0];
        for (auto left = static_cast<ptrdiff_t>(n); left > 0; --left, index += step, at[1] += next) {
          if (left > ahead) fetch(static_cast<int64_t>(index[ahead * step]));
          f(static_cast<int64_t>(*index), at[1]);
        }
      });
  });
}

// The processor itself goes on where this ends.
inline void fetch(const void* data, size_t bytes) {
  constexpr uintptr_t line = 64, most = 8 * line;
  const auto first = reinterpret_cast<uintptr_t>(data), end = first + std::min(bytes, most);
  for (uintptr_t at = first & -line; at < end; at += line) __builtin_prefetch(reinterpret_cast<const void*>(at));
  asm volatile("");              // without it, the compiler drops calls of a function that seems to do nothing
}

// The items of a dictionary, or of its gradient.
class item_rows {
 public:
  explicit item_rows(const view& dictionary)
      : data_(static_cast<std::byte*>(dictionary.data)),
        step_(dictionary.stride[dictionary.rank - 1] * static_cast<ptrdiff_t>(element_bytes(dictionary.data_type))) {}
  void* operator[](size_t place) const { return data_ + static_cast<ptrdiff_t>(place) * step_; }
  void fetch(size_t place) const { velt::fetch((*this)[place], static_cast<size_t>(step_)); }

 private:
  std::byte* data_;
  ptrdiff_t step_;
};

// Gives output items what the dictionary holds.
class item_reader {
 public:
  explicit item_reader(const embedding_filter& filter);
  void fetch(size_t place) const { rows_.fetch(place); }
  int clear(void* to) const;                     // answers 0
  // An item that is too long is shortened in the dictionary too. -1, after a message, where the output has integers.
  int read(size_t place, void* to) const {
    void* const item = rows_[place];
    if (copy_back_ && !(multiply_ && multiply_(item, item, elements_.run_length) < short_squares_))
      return read_shortened(item, to);
    copy_(to, item);
    return 0;
  }

 private:
  float norm_of(const void* item) const;
  int read_shortened(void* item, void* to) const;

  const embedding_filter& filter_;
  const item_rows rows_;
  const item_copy copy_;
  std::optional<item_copy> copy_back_;           // where items have a greatest norm
  loop_nest<1> elements_;                        // of an item
  // Most items are clearly shorter than the greatest norm: sums in any order tell that, the fastest one included.
  dot_product_kernel multiply_ = nullptr;        // null: not here
  float short_squares_ = 0;                      // an item whose squares add up to less is surely short enough
};

// Calls f(index, output item) for each position of a batch until it answers anything but 0, and answers that.
template <class Fetch, class F>
int for_each_output_item(const embedding_filter& filter, const filter_call& call, const Fetch& fetch, const F& f) {
  const auto bytes = static_cast<ptrdiff_t>(element_bytes(filter.output.data_type));
  int status = 0;
  for (size_t b = 0; b < call.batch_size && status == 0; ++b) {
    std::byte* const out = element_ptr(call.out, filter.output.data_type, b * call.out_stride);
    for_each_position(
        filter.indices, element_ptr(call.in, filter.indices.data_type, b * call.in_stride),
        filter.output.stride + filter.item_rank(),
        [&](int64_t index, ptrdiff_t at) {
          if (status == 0) status = f(index, out + at * bytes);
        },
        fetch);
  }
  return status;
}

}  // namespace velt
