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

// Copies a row of the embedding table to the output for each index. The padding index stands for a row of zeros.
// Negative indices count from the end of the table.
int apply_embedding(const filter_record& record, const filter_call& call) {
  const embedding_filter& embedding = to_embedding_filter(record);
  if (!call.in) return report_failure_with_errno("VELT Embedding: in must not be NULL.");
  const row_reader reader(embedding);
  const size_t row_count = embedding.row_count();
  const auto prefetch = [&](int64_t index) {
    const auto row = static_cast<size_t>(to_row_index(embedding, index));
    if (row < row_count) reader.prefetch(row);
  };
  const auto write_row = [&, padding = embedding.padding_index](int64_t index, void* out) {
    const int64_t row = to_row_index(embedding, index);
    if (row == padding) return reader.clear_output_row(out);
    const bool is_in_table = static_cast<uint64_t>(row) < row_count;
    if (is_in_table) return reader.copy_row_to_output(static_cast<size_t>(row), out);
    return report_failure_if_verbose<index_out_of_range>(
        "VELT Embedding Apply: Input value %lld is out of range [0, %zu)\n", static_cast<long long>(row), row_count);
  };
  return for_each_output_row(embedding, call, prefetch, write_row);
}

// Compares the shape of an output's gradient with that of the indices. Returns the number of the gradient's first
// dimension that corresponds to a dimension of the indices, or nullopt if the shapes don't match. If rows have a single
// element, the gradient may omit their dimension.
std::optional<size_t> find_first_index_dimension(const embedding_filter& embedding, const view& delta) {
  const view& indices = embedding.indices;
  const size_t row_rank = embedding.row_rank();
  const bool has_single_elements = row_rank == 1 && embedding.table.size[0] == 1;
  if (has_single_elements && have_same_sizes(delta, indices)) return 0;
  if (delta.rank != row_rank + indices.rank) return std::nullopt;
  const size_t* const index_sizes = delta.size + row_rank;
  const bool have_same_rows = std::equal(delta.size, index_sizes, embedding.table.size);
  const bool have_same_indices = std::equal(indices.size, indices.size + indices.rank, index_sizes);
  if (!have_same_rows || !have_same_indices) return std::nullopt;
  return row_rank;
}

// Adds gradients to the sums of their rows. If the sums are contiguous fp32 rows, collects up to 64 additions, which a
// kernel executes together.
class row_gradient_adder {
 public:
  row_gradient_adder(const view& sums, const view& delta, const embedding_filter& embedding)
      : add_row_(sums, delta, embedding, get_addition_options(delta)) {
    const size_t type_index = row_element_types::index_of(delta.data_type);
    const bool has_kernel = sums.data_type == VELTDataTypeFloat32 && type_index < row_element_types::size;
    const bool is_contiguous = add_row_.row_length() != 0;
    if (has_kernel && is_contiguous) add_rows_ = select_kernels_for_cpu(row_sum_table).add_rows[type_index];
  }
  row_gradient_adder(const row_gradient_adder&) = delete;

  void operator()(void* sum, const void* gradient, float factor) {
    if (!add_rows_) {
      if (factor == 1) add_row_(sum, gradient);
      else add_row_(sum, gradient, factor);
      return;
    }
    constexpr int for_writing = 1;
    __builtin_prefetch(sum, for_writing);        // the sums of different rows may be far apart in memory
    pending_rows_[pending_count_] = {.sum = static_cast<float*>(sum), .row = gradient, .factor = factor};
    ++pending_count_;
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

// Assigns an fp32 buffer to each row that occurs in a batch. Buffers are numbered in the order of their assignment.
class row_buffer_map {
 public:
  explicit row_buffer_map(const filter_parameters& parameters)
      : buffer_numbers_(filter_allocator<size_t>(parameters)), buffered_rows_(buffer_numbers_.get_allocator()) {}

  // Must be called before the first assignment. Without this call, rows have no buffers.
  void enable(size_t row_count) { buffer_numbers_.resize(row_count); }
  bool is_enabled() const { return !buffer_numbers_.empty(); }
  void assign_buffer(size_t row) {
    if (buffer_numbers_[row] != 0) return;
    buffered_rows_.push_back(row);
    buffer_numbers_[row] = buffered_rows_.size();
  }
  size_t buffer_index(size_t row) const { return buffer_numbers_[row] - 1; }
  size_t buffer_count() const { return buffered_rows_.size(); }
  size_t row_of_buffer(size_t buffer_index) const { return buffered_rows_[buffer_index]; }

 private:
  filter_vector<size_t> buffer_numbers_;         // for each row: the index of its buffer plus 1, or 0 without a buffer
  filter_vector<size_t> buffered_rows_;          // for each buffer: its row
};

// Finds rows that occur more than `max_fp32_terms` times, because the sums of their gradients need partial sums. For a
// huge table, it would take too much memory to count the occurrences of every row. So the rows are divided into buckets
// by their lowest bits. A first loop over all indices counts the indices in each bucket. A second one counts gradients,
// but only for rows in buckets with more than `max_fp32_terms` indices.
class frequent_row_detector {
 public:
  // The counters for these loops. The loops use a copy of this struct, so that the compiler can keep its members in
  // registers.
  struct counters {
    uint32_t* buckets = nullptr;                 // null if no row can be frequent
    uint32_t* gradient_counts = nullptr;         // null if no bucket has many indices
    size_t rows_per_bucket = 0;

    void count_index(size_t row) const {
      if (buckets) ++buckets[row % bucket_count];
    }
    // Returns whether the number of the row's gradients is a multiple of `max_fp32_terms`.
    bool count_gradient(size_t row) const {
      if (!gradient_counts) return false;
      const size_t bucket_number = buckets[row % bucket_count];
      if (bucket_number == 0) return false;
      uint32_t& gradient_count = gradient_counts[(bucket_number - 1) * rows_per_bucket + row / bucket_count];
      ++gradient_count;
      return gradient_count % max_fp32_terms == 0;
    }
  };

  frequent_row_detector(size_t row_count, const filter_parameters& parameters)
      : rows_per_bucket_(row_count / bucket_count + 1), buckets_(filter_allocator<uint32_t>(parameters)),
        gradient_counts_(buckets_.get_allocator()) {}

  // Must be called before the first loop. Without this call, no row is frequent.
  void enable() { buckets_.resize(bucket_count); }
  // Must be called after the first loop.
  void find_frequent_buckets() {
    uint32_t frequent_bucket_count = 0;
    for (uint32_t& bucket : buckets_) {
      const bool is_frequent = bucket > max_fp32_terms;
      if (is_frequent) ++frequent_bucket_count;
      bucket = is_frequent ? frequent_bucket_count : 0;
    }
    gradient_counts_.resize(frequent_bucket_count * rows_per_bucket_);
  }
  bool may_have_frequent_rows() const { return !gradient_counts_.empty(); }
  counters get_counters() {
    return {.buckets = buckets_.data(),
            .gradient_counts = gradient_counts_.data(),
            .rows_per_bucket = rows_per_bucket_};
  }

 private:
  static constexpr size_t bucket_count = 0x1000;
  const size_t rows_per_bucket_;
  // The number of indices in each bucket. After `find_frequent_buckets`, buckets with many indices are numbered from 1
  // on, and all others are 0.
  filter_vector<uint32_t> buckets_;
  filter_vector<uint32_t> gradient_counts_;      // for each row in the numbered buckets
};

// Computes the gradient of the embedding table from the gradients of a batch. Functions throw if memory is exhausted.
//
// Sums are precise by two means, which can be combined. Gradients of 16-bit types are added in an fp32 buffer for each
// row. The sums of frequent rows, which have more than `max_fp32_terms` gradients, are split into partial sums, whose
// totals have double precision.
class table_gradient_computation {
 public:
  // `index_strides` has the strides of `out_delta` along the dimensions of the indices.
  table_gradient_computation(const embedding_filter& embedding, const filter_call& call, const view& out_delta,
                             const ptrdiff_t* index_strides, size_t out_delta_stride, const view& table_gradient)
      : embedding_(embedding), call_(call), out_delta_(out_delta), index_strides_(index_strides),
        out_delta_stride_(out_delta_stride), table_gradient_(table_gradient), gradient_rows_(table_gradient),
        occurrence_counts_(filter_allocator<int32_t>(embedding.parameters)), row_buffers_(embedding.parameters),
        frequent_rows_(row_count_, embedding.parameters) {
    const bool has_float_gradient = is_floating(table_gradient.data_type);
    const bool has_16_bit_gradient = has_float_gradient && element_bytes(table_gradient.data_type) == 2;
    if (embedding.scales_by_frequency) occurrence_counts_.resize(row_count_);
    if (has_16_bit_gradient) row_buffers_.enable(row_count_);
    if (has_float_gradient && total_index_count() > max_fp32_terms) frequent_rows_.enable();
  }

  // Computes the gradient of the table: each gradient in `out_delta_` is added to the row that its index refers to.
  // Returns 0, or -1 after logging an error if an index is invalid.
  //
  // The sums must be precise. So if the table's gradient has a 16-bit type, `row_buffers_` assigns an fp32 buffer to
  // each row that occurs. `frequent_sums` has totals in double precision for rows that occur more than `max_fp32_terms`
  // times.
  int compute_gradient(bool adds_to_gradient) {
    if (!validate_and_count_indices()) return -1;
    // Allocate all memory before anything is written. `fp32_rows` describes the rows in the buffers: they have the
    // sizes of the table's rows, but are contiguous.
    view fp32_rows = table_gradient_;
    const size_t row_length = set_contiguous_fp32_layout(fp32_rows, embedding_.row_rank());
    filter_vector<float> buffers(row_buffers_.buffer_count() * row_length, 0,
                                 filter_allocator<float>(embedding_.parameters));
    frequent_row_sums frequent_sums(frequent_rows_.may_have_frequent_rows() ? total_index_count() : 0, row_length,
                                    embedding_.parameters);

    if (!adds_to_gradient) canonical_zero_fill(table_gradient_, table_gradient_.data);
    if (row_buffers_.is_enabled()) add_gradients_in_buffers(fp32_rows, row_length, buffers.data(), frequent_sums);
    else add_gradients(table_gradient_, frequent_sums, [&](size_t row) { return gradient_rows_[row]; });
    return 0;
  }

 private:
  size_t total_index_count() const { return call_.batch_size * element_count(embedding_.indices); }

  // Calls process_row(row, offset) for each index except the padding index. `offset` is the position of the row's
  // gradient in `out_delta_`. All calls are inlined, because they would take longer than adding a short row.
  template <class F> [[gnu::flatten]] void for_each_row_gradient(const F& process_row) const {
    const auto process_index = [process_row, &embedding = embedding_,
                                padding = embedding_.padding_index](int64_t index, ptrdiff_t offset) {
      const int64_t row = to_row_index(embedding, index);
      if (row != padding) process_row(static_cast<size_t>(row), offset);
    };
    visit_indices(embedding_.indices, call_.in, index_strides_, {call_.batch_size, call_.in_stride, out_delta_stride_},
                  process_index);
  }

  // Checks all indices before anything is written. Also counts how often rows occur, and assigns buffers to rows.
  // Returns false after logging an error.
  //
  // Rows that occur very often need special sums. They are found without a counter for each row: `counters` first
  // counts the indices in buckets of many rows, and later only the gradients of rows in buckets with many indices. The
  // loop captures copies of pointers, so that the compiler can keep them in registers.
  bool validate_and_count_indices() {
    std::optional<size_t> invalid_row;
    const bool has_buffers = row_buffers_.is_enabled();
    for_each_row_gradient([&, has_buffers, occurrence_counts = occurrence_counts_.data(),
                           counters = frequent_rows_.get_counters()](size_t row, ptrdiff_t) {
      if (row >= row_count_) {
        if (!invalid_row) invalid_row = row;
        return;
      }
      if (occurrence_counts) ++occurrence_counts[row];
      if (has_buffers) row_buffers_.assign_buffer(row);
      counters.count_index(row);
    });
    if (invalid_row)
      return report_failure_with_errno<false>("VELT Embedding ApplyBackward: Input value %zu out of range",
                                              *invalid_row);
    frequent_rows_.find_frequent_buckets();
    // Partial sums need contiguous rows. If those of the gradient aren't, they are added in buffers, too.
    const bool is_contiguous = are_contiguous(table_gradient_, {0, embedding_.row_rank()});
    if (frequent_rows_.may_have_frequent_rows() && !is_contiguous && !row_buffers_.is_enabled()) {
      row_buffers_.enable(row_count_);
      for_each_row_gradient([&](size_t row, ptrdiff_t) { row_buffers_.assign_buffer(row); });
    }
    return true;
  }

  // Adds the gradients of each row in its fp32 buffer, and stores the sums in the gradient of the table. `fp32_rows`
  // has the layout of the buffers.
  void add_gradients_in_buffers(const view& fp32_rows, size_t row_length, float* buffers,
                                frequent_row_sums& frequent_sums) {
    const auto get_buffer = [=](size_t buffer_index) { return buffers + buffer_index * row_length; };
    const row_copier load_row(fp32_rows, table_gradient_, embedding_, get_copy_options(table_gradient_));
    const row_copier store_row(table_gradient_, fp32_rows, embedding_, get_copy_options(fp32_rows));
    for (size_t i = 0; i < row_buffers_.buffer_count(); ++i)
      load_row(get_buffer(i), gradient_rows_[row_buffers_.row_of_buffer(i)]);
    add_gradients(fp32_rows, frequent_sums, [&](size_t row) { return get_buffer(row_buffers_.buffer_index(row)); });
    for (size_t i = 0; i < row_buffers_.buffer_count(); ++i)
      store_row(gradient_rows_[row_buffers_.row_of_buffer(i)], get_buffer(i));
  }

  // Adds each gradient to the sum of its row. get_sum(row) returns a pointer to the sum, which has the layout `sums`.
  // If the layer scales gradients by frequency, `occurrence_counts_` tells how often each row occurs. `frequent_sums`
  // has totals in double precision for rows with very many gradients.
  template <class GetSum>
  void add_gradients(const view& sums, frequent_row_sums& frequent_sums, const GetSum& get_sum) {
    row_gradient_adder add_gradient(sums, out_delta_, embedding_);
    const auto* const gradients = static_cast<const std::byte*>(out_delta_.data);
    const auto element_size = static_cast<ptrdiff_t>(element_bytes(out_delta_.data_type));
    for_each_row_gradient([&, occurrence_counts = occurrence_counts_.data(),
                           counters = frequent_rows_.get_counters()](size_t row, ptrdiff_t offset) {
      void* const sum = get_sum(row);
      const float factor = occurrence_counts ? 1 / static_cast<float>(occurrence_counts[row]) : 1;
      add_gradient(sum, gradients + offset * element_size, factor);
      // After every `max_fp32_terms` gradients of a row, its fp32 sum is moved to a total in double precision. The sum
      // must include the additions that `add_gradient` has delayed.
      const bool needs_partial_sum = counters.count_gradient(row);
      if (!needs_partial_sum) return;
      add_gradient.flush();
      frequent_sums.flush_partial_sums(static_cast<float*>(sum));
    });
    add_gradient.flush();
    frequent_sums.store_totals();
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
  // rows occur very often, rows that aren't contiguous have fp32 buffers, too.
  row_buffer_map row_buffers_;
  frequent_row_detector frequent_rows_;
};

// Computes the gradient of the embedding table (`weights_delta`) from the gradient of the output. The output has the
// dimensions of a row, followed by those of the indices. The indices themselves have no gradient.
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
      !have_same_sizes(table_gradient, embedding.table))
    return report_failure_with_errno(
        "VELT Embedding ApplyBackward: weights_delta must have the same shape as layer_params->dictionary");
  std::optional<size_t> first_index_dimension;
  if (ndarray_to_canonical(*gradients.out_delta, delta) == 0)
    first_index_dimension = find_first_index_dimension(embedding, delta);
  if (!first_index_dimension)
    return report_failure_with_errno(
        "VELT Embedding ApplyBackward: out_delta must have the same shape as layer_params->o_desc");
  if (!element_conversion(delta.data_type, table_gradient.data_type))
    return report_failure_with_errno("VELT Embedding ApplyBackward: Unsupported data type");
  // The dimensions of a row come first, but may be missing.
  const ptrdiff_t* const index_strides = delta.stride + *first_index_dimension;
  table_gradient_computation computation(embedding, call, delta, index_strides, gradients.out_delta_stride,
                                         table_gradient);
  return computation.compute_gradient(is_accumulated_gradient(gradients.weights_delta));
}

}  // namespace

const filter_functions embedding_family = {
    .apply = apply_embedding, .backward = backpropagate_embedding, .destroy = free_filter<embedding_filter>,
    .log_call = [](const filter_record&, const filter_call&, const char* call_description) {
      constexpr const filter_parameters* no_parameters = nullptr;
      log_dump_line("VELT EMBEDDING ", "", call_description, no_parameters);
    }};

}  // namespace velt
