// Functions that embedding layers and sparse embedding layers share: they load the parameters, iterate over indices,
// and copy rows.
#pragma once

#include "foundation/element.h"
#include "kernels/contraction/contraction_kernels.h"
#include "ops/data_movement/copy_plan.h"
#include "ops/embedding/classic/embedding_filter.h"

#include <algorithm>
#include <cstring>
#include <optional>

namespace velt {

// Calls f(std::type_identity<T>{}), where T is the C++ type for an integer type. Returns false, without a call, for
// other types.
template <class F> bool dispatch_by_index_type(VELTDataType type, const F& f) {
  bool is_integer = false;
  dispatch_by_type(type, [&]<class T>(std::type_identity<T> index_type) {
    if constexpr (std::integral<T>) {
      is_integer = true;
      f(index_type);
    }
  });
  return is_integer;
}

bool is_index_type(VELTDataType type);

// Validates the parameters, and stores them in `embedding`, except for its type and its memory functions. If they are
// invalid, logs an error that begins with `message_prefix`, and returns false.
bool load_embedding_parameters(const embedding_layer_parameters& layer, const char* message_prefix,
                               embedding_filter& embedding);

// Whether a tensor has the dimensions of a row of the embedding table.
inline bool has_row_shape(const view& tensor, const embedding_filter& embedding) {
  return tensor.rank == embedding.row_rank() &&
         std::equal(tensor.size, tensor.size + tensor.rank, embedding.table.size);
}

// Returns whether the given dimensions of a tensor are contiguous. The innermost of them must have the stride
// `first_stride`.
bool are_contiguous(const view& tensor, range dimensions, size_t first_stride = 1);

// Sets the data type of a view to fp32, and the strides of its rows to those of contiguous elements. Returns the length
// of a row.
inline size_t set_contiguous_fp32_layout(view& rows, size_t row_rank) {
  rows.data_type = VELTDataTypeFloat32;
  size_t length = 1;
  for (size_t k = 0; k < row_rank; ++k) {
    rows.stride[k] = static_cast<ptrdiff_t>(length);
    length *= rows.size[k];
  }
  return length;
}

// Copies rows between two tensors. In both tensors, the dimensions of a row must come first.
class row_copier {
 public:
  row_copier(const view& out, const view& in, const embedding_filter& embedding, const copy_options& options)
      : in_type_(in.data_type), out_type_(out.data_type), options_(options), conversion_(in_type_, out_type_, options) {
    copy_axis axes[max_rank];
    for (size_t k = 0; k < embedding.row_rank(); ++k)
      axes[k] = {.size = embedding.table.size[k], .out_stride = out.stride[k], .in_stride = in.stride[k]};
    nest_ = plan_copy({axes, embedding.row_rank()});
  }
  // Returns the number of elements in a row, or 0 if rows aren't contiguous in both tensors.
  size_t row_length() const { return nest_.rank == 0 ? nest_.run_length : 0; }
  void operator()(void* out, const void* in) const { copy_row(out, in, conversion_); }
  // Copies a row, and multiplies it by a factor.
  void operator()(void* out, const void* in, float factor) const {
    copy_options options = options_;
    options.factor = factor;
    copy_row(out, in, element_conversion(in_type_, out_type_, options));
  }

 private:
  void copy_row(void* out, const void* in, const element_conversion& conversion) const {
    const bool is_contiguous = nest_.rank == 0;
    if (!is_contiguous) {
      constexpr size_t thread_count = 1;
      run_copy(nest_, thread_count, out, in, conversion);
    } else if (conversion.is_plain_copy()) {
      std::memcpy(out, in, nest_.run_length * conversion.source_size());
    } else {
      conversion.convert(nest_.run_length, in, out);
    }
  }

  VELTDataType in_type_, out_type_;
  copy_options options_;
  loop_nest<2> nest_;
  element_conversion conversion_;
};

// Return the options for copying rows of `in`, and for adding them to the old content of the output.
inline copy_options get_copy_options(const view& in) {
  return {.source_quantization = {.scale = in.data_scale, .bias = in.data_bias}};
}
inline copy_options get_addition_options(const view& in) {
  copy_options options = get_copy_options(in);
  options.accumulate = true;
  return options;
}

constexpr auto no_prefetch = [](int64_t) {};

// A batch of index tensors: the number of its items, and the strides from one item to the next, in the indices and in
// the tensor that has a row for each index.
struct index_batch { size_t size = 1, index_stride = 0, row_stride = 0; };

// Returns the loops over all indices of a batch. The strides are those of the indices, and those of the other tensor.
// If a single stride leads from each index to the next, as for batch items with one index, there is only one loop.
loop_nest<2> plan_index_loops(const view& indices, const ptrdiff_t* strides, const index_batch& batch);

// Calls process_index(index, offset) for each element of a batch of tensors like `indices`. `offset` is the offset of
// the element's position in another tensor, which has the given strides. Most of the time is spent on cache misses,
// since rows can be anywhere in memory. So prefetch(index) is called eight indices ahead in the innermost loop.
template <class F, class Prefetch = decltype(no_prefetch)>
void visit_indices(const view& indices, const void* data, const ptrdiff_t* strides, const index_batch& batch,
                   const F& process_index, const Prefetch& prefetch = no_prefetch) {
  constexpr ptrdiff_t prefetch_distance = 8;
  const loop_nest<2> nest = plan_index_loops(indices, strides, batch);
  const ptrdiff_t index_stride = nest.stride[0][0], target_stride = nest.stride[1][0];
  dispatch_by_index_type(indices.data_type, [&]<class T>(std::type_identity<T>) {
    for_each_inner_loop(nest, all_runs(nest), [&](const std::array<ptrdiff_t, 2>& offsets, size_t index_count) {
      const T* index = static_cast<const T*>(data) + offsets[0];
      ptrdiff_t target_offset = offsets[1];
      // The compiler keeps this copy in registers, because it knows that stores don't change it.
      const F process = process_index;
      for (auto remaining = static_cast<ptrdiff_t>(index_count); remaining > 0; --remaining) {
        if (remaining > prefetch_distance) prefetch(static_cast<int64_t>(index[prefetch_distance * index_stride]));
        process(static_cast<int64_t>(*index), target_offset);
        index += index_stride;
        target_offset += target_stride;
      }
    });
  });
}

// Prefetches up to 512 bytes. The hardware prefetcher loads the following bytes.
inline void prefetch_memory(const void* data, size_t bytes) {
  constexpr uintptr_t cache_line = 64, max_bytes = 8 * cache_line;
  const auto first = reinterpret_cast<uintptr_t>(data), end = first + std::min(bytes, max_bytes);
  for (uintptr_t address = first & -cache_line; address < end; address += cache_line)
    __builtin_prefetch(reinterpret_cast<const void*>(address));
  // Keeps the compiler from removing calls of this function, which has no other visible effect.
  asm volatile("");
}

// Locates the rows of an embedding table, or of its gradient.
class table_rows {
 public:
  explicit table_rows(const view& table)
      : data_(static_cast<std::byte*>(table.data)),
        row_bytes_(table.stride[table.rank - 1] * static_cast<ptrdiff_t>(element_bytes(table.data_type))) {}
  void* operator[](size_t index) const { return data_ + static_cast<ptrdiff_t>(index) * row_bytes_; }
  void prefetch(size_t index) const { velt::prefetch_memory((*this)[index], static_cast<size_t>(row_bytes_)); }

 private:
  std::byte* data_;
  ptrdiff_t row_bytes_;
};

// Copies rows of the embedding table to the output. Scales down rows whose norm exceeds the maximum.
class row_reader {
 public:
  explicit row_reader(const embedding_filter& embedding);
  void prefetch(size_t index) const { table_rows_.prefetch(index); }
  int clear_output_row(void* out) const;                    // sets a row of the output to 0, and returns 0
  // Copies a row of the table to the output. If the norm of the row exceeds the layer's maximum, the row is scaled down
  // first, also in a floating-point table. Returns 0 on success. If a row must be scaled but the output has integers,
  // logs an error and returns -1.
  int copy_row_to_output(size_t index, void* out) const {
    void* const row = table_rows_[index];
    const bool has_max_norm = copy_to_table_.has_value();
    if (has_max_norm && !is_clearly_below_max_norm(row)) return copy_clipped_row(row, out);
    copy_to_output_(out, row);
    return 0;
  }

 private:
  bool is_clearly_below_max_norm(const void* row) const {
    return dot_product_ && dot_product_(row, row, row_nest_.run_length) < max_unclipped_square_sum_;
  }
  float compute_norm(const void* row) const;
  int copy_clipped_row(void* row, void* out) const;

  const embedding_filter& embedding_;
  const table_rows table_rows_;
  const row_copier copy_to_output_;
  // Copies rows from the output back to the table; only set if there is a maximum norm.
  std::optional<row_copier> copy_to_table_;
  loop_nest<1> row_nest_;                        // loops over the elements of a row
  // Most rows have a clearly smaller norm than the maximum. For these, the order of additions doesn't matter, so a fast
  // dot product of the row with itself is compared with `max_unclipped_square_sum_` first. Only the other rows need an
  // exact norm.
  dot_product_kernel dot_product_ = nullptr;     // null if there is no fast check of the norm
  float max_unclipped_square_sum_ = 0;           // rows with a smaller sum of squares aren't clipped
};

// Calls write_row(index, output row) for each index of a batch. If `write_row` returns a value other than 0, the loop
// ends, and this value is returned. The output has the dimensions of a row, followed by those of the indices. So its
// strides from `row_rank()` on lead from one output row to the next. `prefetch` is called with indices that follow
// soon. All rows are written on the calling thread, since `write_row` can also change the embedding table.
template <class Prefetch, class F>
int for_each_output_row(const embedding_filter& embedding, const filter_call& call, const Prefetch& prefetch,
                        const F& write_row) {
  const view& indices = embedding.indices;
  const view& output = embedding.output;
  const ptrdiff_t* const index_strides = output.stride + embedding.row_rank();
  const auto element_size = static_cast<ptrdiff_t>(element_bytes(output.data_type));
  std::byte* const out = element_ptr(call.out, output.data_type, 0);
  int status = 0;
  const auto write_next_row = [&](int64_t index, ptrdiff_t offset) {
    if (status == 0) status = write_row(index, out + offset * element_size);
  };
  visit_indices(indices, call.in, index_strides, {call.batch_size, call.in_stride, call.out_stride}, write_next_row,
                prefetch);
  return status;
}

}  // namespace velt
