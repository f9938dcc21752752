#include "ops/embedding/classic/embedding_filter.h"

#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "foundation/memory.h"
#include "foundation/message.h"
#include "kernels/embedding/row_sums.h"
#include "ops/embedding/classic/embedding_rows.h"
#include "ops/embedding/classic/frequent_rows.h"

#include <algorithm>
#include <limits>
#include <new>

namespace velt {

embedding_filter* create_embedding_filter(const embedding_layer_parameters& layer,
                                          const filter_parameters* parameters) {
  embedding_filter embedding{};
  if (!load_embedding_parameters(layer, "VELT Embedding Create", embedding)) return nullptr;
  embedding.type = filter_type::embedding;
  if (parameters) embedding.parameters = *parameters;
  void* const memory = filter_alloc(parameters, sizeof embedding);
  return memory ? new (memory) embedding_filter(embedding) : nullptr;
}

namespace {

const embedding_filter& to_embedding_filter(const filter_record& embedding) {
  return static_cast<const embedding_filter&>(embedding);
}

// Returns the row of the table that an index refers to. Negative indices count from the end of the table. If the
// indices are uint64, a negative `index` is a huge unsigned number, and refers to no row.
int64_t to_row_index(const embedding_filter& embedding, int64_t index) {
  if (index >= 0) return index;
  if (embedding.indices.data_type == VELTDataTypeUInt64) return std::numeric_limits<int64_t>::max();
  return index + static_cast<int64_t>(embedding.row_count());
}

int apply_embedding(const filter_record& record, const filter_call& call) {
  const embedding_filter& embedding = to_embedding_filter(record);
  if (!call.in) return report_failure_with_errno("VELT Embedding: in must not be NULL.");
  const row_reader reader(embedding);
  const size_t row_count = embedding.row_count();
  const auto prefetch = [&](int64_t index) {
    const auto row = static_cast<size_t>(to_row_index(embedding, index));
    if (row < row_count) reader.prefetch(row);
  };
  return for_each_output_row(embedding, call, prefetch,
                             [&, padding = embedding.padding_index](int64_t index, void* out) {
                               const int64_t row = to_row_index(embedding, index);
                               if (row == padding) return reader.clear_output_row(out);
                               if (static_cast<uint64_t>(row) < row_count)
                                 return reader.copy_row_to_output(static_cast<size_t>(row), out);
                               return report_failure_if_verbose<index_out_of_range>(
                                   "VELT Embedding Apply: Input value %lld is out of range [0, %zu)\n",
                                   static_cast<long long>(row), row_count);
                             });
}

// Compares the shape of an output's gradient with that of the indices. Returns the number of the gradient's first
// dimension that corresponds to a dimension of the indices, or nullopt if the shapes don't match. If rows have a single
// element, the gradient may omit their dimension.
std::optional<size_t> find_first_index_dimension(const embedding_filter& embedding, const view& delta) {
  const view& indices = embedding.indices;
  const size_t rank = embedding.row_rank();
  const bool omits_row_dimension = rank == 1 && embedding.table.size[0] == 1 && delta.rank == indices.rank;
  const size_t first = omits_row_dimension ? 0 : rank;
  if (delta.rank != first + indices.rank || !std::equal(delta.size, delta.size + first, embedding.table.size) ||
      !std::equal(indices.size, indices.size + indices.rank, delta.size + first))
    return std::nullopt;
  return first;
}

// Adds gradients to the sums of their rows. If the sums are contiguous fp32 rows, collects up to 64 additions, which a
// kernel executes together.
class row_gradient_adder {
 public:
  row_gradient_adder(const view& sums, const view& delta, const embedding_filter& embedding)
      : add_row_(sums, delta, embedding, get_copy_options(delta, true)) {
    const size_t type_index = row_element_types::index_of(delta.data_type);
    if (sums.data_type == VELTDataTypeFloat32 && type_index < row_element_types::size && add_row_.row_length())
      add_rows_ = select_kernels_for_cpu(row_sum_table).add_rows[type_index];
  }
  row_gradient_adder(const row_gradient_adder&) = delete;

  void operator()(void* sum, const void* gradient, float factor) {
    if (!add_rows_) return factor == 1 ? add_row_(sum, gradient) : add_row_(sum, gradient, factor);
    __builtin_prefetch(sum, 1);                  // the sums of different rows may be far apart in memory
    pending_rows_[pending_count_++] = {static_cast<float*>(sum), gradient, factor};
    if (pending_count_ == std::size(pending_rows_)) flush();
  }
  void flush() {
    if (pending_count_ > 0) add_rows_(pending_rows_, pending_count_, add_row_.row_length());
    pending_count_ = 0;
  }

 private:
  const row_copier add_row_;
  void (*add_rows_)(const weighted_row* rows, size_t count, size_t length) = nullptr;
  weighted_row pending_rows_[64];
  size_t pending_count_ = 0;
};

// Computes the gradient of the embedding table from the gradients of a batch. Functions throw if memory is exhausted.
class table_gradient_computation {
 public:
  // `index_strides` has the strides of `out_delta` along the dimensions of the indices.
  table_gradient_computation(const embedding_filter& embedding, const filter_call& call, const view& out_delta,
                             const ptrdiff_t* index_strides, size_t out_delta_stride, const view& table_gradient)
      : embedding_(embedding), call_(call), out_delta_(out_delta), index_strides_(index_strides),
        out_delta_stride_(out_delta_stride), table_gradient_(table_gradient), gradient_rows_(table_gradient),
        occurrence_counts_(embedding.scales_by_frequency ? row_count_ : 0, 0,
                           filter_allocator<int32_t>(embedding.parameters)),
        buffer_numbers_(
            element_bytes(table_gradient.data_type) == 2 && is_floating(table_gradient.data_type) ? row_count_ : 0, 0,
            occurrence_counts_.get_allocator()),
        buffered_rows_(occurrence_counts_.get_allocator()),
        row_bucket_numbers_(
            total_index_count() > max_fp32_terms && is_floating(table_gradient.data_type) ? row_bucket_count : 0, 0,
            occurrence_counts_.get_allocator()),
        added_gradient_counts_(occurrence_counts_.get_allocator()) {}

  int compute_gradient(bool adds_to_gradient) {
    if (!validate_and_count_indices()) return -1;
    view sums = table_gradient_;
    const size_t row_length = set_contiguous_fp32_layout(sums, embedding_.row_rank());
    filter_vector<float> buffer(buffered_rows_.size() * row_length, 0, occurrence_counts_.get_allocator());
    frequent_row_sums frequent_row_totals(added_gradient_counts_.empty() ? 0 : total_index_count(), row_length,
                                          embedding_.parameters);

    if (!adds_to_gradient) canonical_zero_fill(table_gradient_, table_gradient_.data);
    if (buffer_numbers_.empty())
      return add_gradients(table_gradient_, frequent_row_totals, [&](size_t row) { return gradient_rows_[row]; });
    const auto get_buffered_row = [&](size_t buffer_index) { return buffer.data() + buffer_index * row_length; };
    const row_copier load_row(sums, table_gradient_, embedding_, get_copy_options(table_gradient_)),
        store_row(table_gradient_, sums, embedding_, get_copy_options(sums));
    for (size_t buffer_index = 0; buffer_index < buffered_rows_.size(); ++buffer_index)
      load_row(get_buffered_row(buffer_index), gradient_rows_[buffered_rows_[buffer_index]]);
    add_gradients(sums, frequent_row_totals, [&](size_t row) { return get_buffered_row(buffer_numbers_[row] - 1); });
    for (size_t buffer_index = 0; buffer_index < buffered_rows_.size(); ++buffer_index)
      store_row(gradient_rows_[buffered_rows_[buffer_index]], get_buffered_row(buffer_index));
    return 0;
  }

 private:
  size_t total_index_count() const { return call_.batch_size * element_count(embedding_.indices); }

  // Calls process_row(row, offset) for each index except the padding index. `offset` is the position of the row's
  // gradient in `out_delta_`.
  template <class F> void for_each_row_gradient(const F& process_row) const {
    for (size_t batch_item = 0; batch_item < call_.batch_size; ++batch_item)
      visit_indices(
          embedding_.indices, element_ptr(call_.in, embedding_.indices.data_type, batch_item * call_.in_stride),
          index_strides_,
          [&, padding = embedding_.padding_index, item_offset = static_cast<ptrdiff_t>(batch_item * out_delta_stride_)](
              int64_t index, ptrdiff_t offset) {
            const int64_t row = to_row_index(embedding_, index);
            if (row != padding) process_row(static_cast<size_t>(row), item_offset + offset);
          });
  }

  // Checks all indices before anything is written. Also counts how often rows occur, and assigns buffers to rows.
  // Returns false after logging an error.
  bool validate_and_count_indices() {
    std::optional<size_t> invalid_row;
    const auto count_index = [&, occurrence_counters = occurrence_counts_.data(),
                              needs_buffers = !buffer_numbers_.empty(),
                              bucket_counters = row_bucket_numbers_.data()](size_t row, auto) {
      if (row >= row_count_) return void(invalid_row = invalid_row.value_or(row));
      if (occurrence_counters) ++occurrence_counters[row];
      if (needs_buffers) assign_buffer(row);
      if (bucket_counters) ++bucket_counters[row % row_bucket_count];
    };
    for_each_row_gradient(count_index);
    if (invalid_row)
      return report_failure_with_errno<false>("VELT Embedding ApplyBackward: Input value %zu out of range",
                                              *invalid_row);
    uint32_t frequent_bucket_count = 0;
    for (uint32_t& count : row_bucket_numbers_) count = count > max_fp32_terms ? ++frequent_bucket_count : 0;
    if (frequent_bucket_count == 0) return true;
    added_gradient_counts_.resize(frequent_bucket_count * rows_per_bucket_);
    if (buffer_numbers_.empty() && !are_contiguous(table_gradient_, {0, embedding_.row_rank()})) {
      buffer_numbers_.resize(row_count_);
      for_each_row_gradient([&](size_t row, auto) { assign_buffer(row); });
    }
    return true;
  }
  void assign_buffer(size_t row) {
    if (buffer_numbers_[row] == 0) buffered_rows_.push_back(row), buffer_numbers_[row] = buffered_rows_.size();
  }

  template <class GetSum>
  int add_gradients(const view& sums, frequent_row_sums& frequent_row_totals, const GetSum& get_sum) {
    row_gradient_adder add_gradient(sums, out_delta_, embedding_);
    const auto* const gradients = static_cast<const std::byte*>(out_delta_.data);
    const auto element_size = static_cast<ptrdiff_t>(element_bytes(out_delta_.data_type));
    const bool may_have_frequent_rows = !added_gradient_counts_.empty();
    for_each_row_gradient([&, occurrence_counters = occurrence_counts_.data(),
                           gradient_counters = added_gradient_counts_.data()](size_t row, ptrdiff_t offset) {
      void* const sum = get_sum(row);
      add_gradient(sum, gradients + offset * element_size,
                   occurrence_counters ? 1 / static_cast<float>(occurrence_counters[row]) : 1);
      if (!may_have_frequent_rows) return;
      const size_t bucket_number = row_bucket_numbers_[row % row_bucket_count];
      if (bucket_number != 0 &&
          ++gradient_counters[(bucket_number - 1) * rows_per_bucket_ + row / row_bucket_count] % max_fp32_terms == 0)
        add_gradient.flush(), frequent_row_totals.flush_partial_sums(static_cast<float*>(sum));
    });
    add_gradient.flush();
    frequent_row_totals.store_totals();
    return 0;
  }

  const embedding_filter& embedding_;
  const filter_call& call_;
  const view& out_delta_;
  const ptrdiff_t* const index_strides_;
  const size_t out_delta_stride_;
  const view& table_gradient_;
  const table_rows gradient_rows_;
  const size_t row_count_ = embedding_.row_count();
  // How often each row occurs, if gradients are divided by this number. The counters have 32 bits so that they stay in
  // the cache.
  filter_vector<int32_t> occurrence_counts_;
  // Sums of many 16-bit values would be imprecise, so the gradients of each row are added in an fp32 buffer. If some
  // rows occur very often, rows that aren't contiguous have fp32 buffers, too. `buffer_numbers_` has the number of each
  // row's buffer, counted from 1, or 0 if the row has no buffer. `buffered_rows_` has the row of each buffer.
  filter_vector<size_t> buffer_numbers_, buffered_rows_;
  // Rows that occur more than `max_fp32_terms` times need partial sums. For a huge table, it would take too much memory
  // to count the occurrences of every row. So the rows are divided into buckets by their lowest bits, and occurrences
  // are only counted for rows in buckets with more than `max_fp32_terms` indices.
  //
  // `row_bucket_numbers_` first has the number of indices in each bucket. Later, it numbers the buckets with counted
  // rows from 1 on, and is 0 for all other buckets.
  static constexpr size_t row_bucket_count = 0x1000;
  const size_t rows_per_bucket_ = row_count_ / row_bucket_count + 1;
  filter_vector<uint32_t> row_bucket_numbers_, added_gradient_counts_;
};

int backpropagate_embedding(const filter_record& record, const filter_call& call, const filter_gradients& gradients) {
  const embedding_filter& embedding = to_embedding_filter(record);
  if (!call.in) return report_failure_with_errno("VELT Embedding: in must not be NULL.");
  if (gradients.in_delta) return report_failure_with_errno("VELT Embedding: in_delta must be NULL.");
  if (!gradients.weights_delta || !gradients.weights_delta->data)
    return report_failure_with_errno(
        "VELT Embedding: backward pass requires weights_delta and weights_delta->data to be non-NULL.");
  if (gradients.bias_delta) return report_failure_with_errno("VELT Embedding: bias_delta must be NULL.");
  view table_gradient, delta;
  if (ndarray_to_canonical(*gradients.weights_delta, table_gradient) != 0 ||
      table_gradient.rank != embedding.table.rank ||
      !std::equal(table_gradient.size, table_gradient.size + table_gradient.rank, embedding.table.size))
    return report_failure_with_errno(
        "VELT Embedding ApplyBackward: weights_delta must have the same shape as layer_params->dictionary");
  const auto first_index_dimension = ndarray_to_canonical(*gradients.out_delta, delta) == 0
                                         ? find_first_index_dimension(embedding, delta)
                                         : std::nullopt;
  if (!first_index_dimension)
    return report_failure_with_errno(
        "VELT Embedding ApplyBackward: out_delta must have the same shape as layer_params->o_desc");
  if (!element_conversion(delta.data_type, table_gradient.data_type))
    return report_failure_with_errno("VELT Embedding ApplyBackward: Unsupported data type");
  try {
    return table_gradient_computation(embedding, call, delta, delta.stride + *first_index_dimension,
                                      gradients.out_delta_stride, table_gradient)
        .compute_gradient(is_accumulated_gradient(gradients.weights_delta));
  } catch (const std::exception&) {              // memory is exhausted, or a size is too large
    return -1;
  }
}

}  // namespace

const filter_functions embedding_family = {
    .apply = apply_embedding, .backward = backpropagate_embedding, .destroy = free_filter<embedding_filter>,
    .log_call = [](const filter_record&, const filter_call&, const char* about) {
      log_dump_line("VELT EMBEDDING ", "", about, nullptr);
    }};

}  // namespace velt
