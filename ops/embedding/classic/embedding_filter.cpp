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
  embedding_filter filter{};
  if (!load_embedding_parameters(layer, "VELT Embedding Create", filter)) return nullptr;
  filter.type = filter_type::embedding;
  if (parameters) filter.parameters = *parameters;
  void* const memory = filter_alloc(parameters, sizeof filter);
  return memory ? new (memory) embedding_filter(filter) : nullptr;
}

namespace {

const embedding_filter& to_embedding_filter(const filter_record& filter) {
  return static_cast<const embedding_filter&>(filter);
}

// Returns the row of the table that an index refers to. Negative indices count from the end of the table. If the
// indices are uint64, those that look negative refer to no row.
int64_t to_row_index(const embedding_filter& filter, int64_t index) {
  if (index >= 0) return index;
  if (filter.indices.data_type == VELTDataTypeUInt64) return std::numeric_limits<int64_t>::max();
  return index + static_cast<int64_t>(filter.row_count());
}

int apply_embedding(const filter_record& record, const filter_call& call) {
  const embedding_filter& filter = to_embedding_filter(record);
  if (!call.in) return report_failure_with_errno("VELT Embedding: in must not be NULL.");
  const row_reader reader(filter);
  const size_t count = filter.row_count();
  const auto prefetch = [&](int64_t index) {
    const auto row = static_cast<size_t>(to_row_index(filter, index));
    if (row < count) reader.prefetch(row);
  };
  return for_each_output_row(filter, call, prefetch, [&, padding = filter.padding_index](int64_t index, void* out) {
    const int64_t row = to_row_index(filter, index);
    if (row == padding) return reader.clear_output_row(out);
    if (static_cast<uint64_t>(row) < count) return reader.copy_row_to_output(static_cast<size_t>(row), out);
    return report_failure_when_dumping<index_out_of_range>(
        "VELT Embedding Apply: Input value %lld is out of range [0, %zu)\n", static_cast<long long>(row), count);
  });
}

// Compares the shape of an output's gradient with that of the indices. Returns the number of the gradient's first
// dimension that corresponds to a dimension of the indices, or nullopt if the shapes don't match. If rows have a single
// element, the gradient may omit their dimension.
std::optional<size_t> find_first_index_dimension(const embedding_filter& filter, const view& delta) {
  const view& indices = filter.indices;
  const size_t rank = filter.row_rank();
  const bool omits_row_dimension = rank == 1 && filter.table.size[0] == 1 && delta.rank == indices.rank;
  const size_t first = omits_row_dimension ? 0 : rank;
  if (delta.rank != first + indices.rank || !std::equal(delta.size, delta.size + first, filter.table.size) ||
      !std::equal(indices.size, indices.size + indices.rank, delta.size + first))
    return std::nullopt;
  return first;
}

// Adds gradients to the sums of their rows. If the sums are contiguous fp32 rows, collects up to 64 additions, which a
// kernel executes together.
class row_gradient_adder {
 public:
  row_gradient_adder(const view& sums, const view& delta, const embedding_filter& filter)
      : copy_(sums, delta, filter, get_copy_options(delta, true)) {
    const size_t type = row_element_types::index_of(delta.data_type);
    if (sums.data_type == VELTDataTypeFloat32 && type < row_element_types::size && copy_.row_length())
      add_rows_ = select_fastest_build(row_sum_table).add_rows[type];
  }
  row_gradient_adder(const row_gradient_adder&) = delete;

  void operator()(void* sum, const void* gradient, float factor) {
    if (!add_rows_) return factor == 1 ? copy_(sum, gradient) : copy_(sum, gradient, factor);
    __builtin_prefetch(sum, 1);                  // the sums may be anywhere in memory
    pending_rows_[pending_count_++] = {static_cast<float*>(sum), gradient, factor};
    if (pending_count_ == std::size(pending_rows_)) flush();
  }
  void flush() {
    if (pending_count_ > 0) add_rows_(pending_rows_, pending_count_, copy_.row_length());
    pending_count_ = 0;
  }

 private:
  const row_copy copy_;
  void (*add_rows_)(const weighted_row* rows, size_t count, size_t length) = nullptr;
  weighted_row pending_rows_[64];
  size_t pending_count_ = 0;
};

// Computes the gradient of the embedding table from the gradients of a batch. Functions throw if memory is exhausted.
class table_gradient_computation {
 public:
  // `index_strides` has the strides of `delta` along the dimensions of the indices.
  table_gradient_computation(const embedding_filter& filter, const filter_call& call, const view& delta,
                             const ptrdiff_t* index_strides, size_t delta_stride, const view& weights)
      : filter_(filter), call_(call), delta_(delta), index_strides_(index_strides), delta_stride_(delta_stride),
        weights_(weights), result_rows_(weights), occurrence_counts_(filter.scales_by_frequency ? row_count_ : 0, 0,
                                                                     filter_allocator<int32_t>(filter.parameters)),
        buffer_numbers_(element_bytes(weights.data_type) == 2 && is_floating(weights.data_type) ? row_count_ : 0, 0,
                        occurrence_counts_.get_allocator()),
        buffered_rows_(occurrence_counts_.get_allocator()),
        row_class_numbers_(total_index_count() > max_fp32_terms && is_floating(weights.data_type) ? row_class_count : 0,
                           0, occurrence_counts_.get_allocator()),
        added_gradient_counts_(occurrence_counts_.get_allocator()) {}

  int compute(bool accumulates) {
    if (!validate_and_count_indices()) return -1;
    view sums = weights_;
    const size_t row_length = make_fp32_rows(sums, filter_.row_rank());
    filter_vector<float> buffer(buffered_rows_.size() * row_length, 0, occurrence_counts_.get_allocator());
    frequent_rows frequent_sums(added_gradient_counts_.empty() ? 0 : total_index_count(), row_length,
                                filter_.parameters);

    if (!accumulates) canonical_zero_fill(weights_, weights_.data);
    if (buffer_numbers_.empty())
      return add_gradients(weights_, frequent_sums, [&](size_t row) { return result_rows_[row]; });
    const auto get_buffered_row = [&](size_t buffer_index) { return buffer.data() + buffer_index * row_length; };
    const row_copy load_row(sums, weights_, filter_, get_copy_options(weights_)),
        store_row(weights_, sums, filter_, get_copy_options(sums));
    for (size_t buffer_index = 0; buffer_index < buffered_rows_.size(); ++buffer_index)
      load_row(get_buffered_row(buffer_index), result_rows_[buffered_rows_[buffer_index]]);
    add_gradients(sums, frequent_sums, [&](size_t row) { return get_buffered_row(buffer_numbers_[row] - 1); });
    for (size_t buffer_index = 0; buffer_index < buffered_rows_.size(); ++buffer_index)
      store_row(result_rows_[buffered_rows_[buffer_index]], get_buffered_row(buffer_index));
    return 0;
  }

 private:
  size_t total_index_count() const { return call_.batch_size * element_count(filter_.indices); }

  // Calls process_row(row, offset) for each index except the padding index. `offset` is the position of the row's
  // gradient in `delta_`.
  template <class F> void for_each_index(const F& process_row) const {
    for (size_t batch_item = 0; batch_item < call_.batch_size; ++batch_item)
      for_each_position(
          filter_.indices, element_ptr(call_.in, filter_.indices.data_type, batch_item * call_.in_stride),
          index_strides_,
          [&, padding = filter_.padding_index, item_offset = static_cast<ptrdiff_t>(batch_item * delta_stride_)](
              int64_t index, ptrdiff_t offset) {
            const int64_t row = to_row_index(filter_, index);
            if (row != padding) process_row(static_cast<size_t>(row), item_offset + offset);
          });
  }

  // Checks all indices before anything is written. Also counts how often rows occur, and assigns buffers to rows.
  // Returns false after logging an error.
  bool validate_and_count_indices() {
    std::optional<size_t> invalid_row;
    const auto count_index = [&, row_counters = occurrence_counts_.data(), needs_buffers = !buffer_numbers_.empty(),
                              class_counters = row_class_numbers_.data()](size_t row, auto) {
      if (row >= row_count_) return void(invalid_row = invalid_row.value_or(row));
      if (row_counters) ++row_counters[row];
      if (needs_buffers) assign_buffer(row);
      if (class_counters) ++class_counters[row % row_class_count];
    };
    for_each_index(count_index);
    if (invalid_row)
      return report_failure_with_errno<false>("VELT Embedding ApplyBackward: Input value %zu out of range",
                                              *invalid_row);
    uint32_t frequent_classes = 0;
    for (uint32_t& count : row_class_numbers_) count = count > max_fp32_terms ? ++frequent_classes : 0;
    if (frequent_classes == 0) return true;
    added_gradient_counts_.resize(frequent_classes * rows_per_class_);
    if (buffer_numbers_.empty() && !are_contiguous(weights_, {0, filter_.row_rank()})) {
      buffer_numbers_.resize(row_count_);
      for_each_index([&](size_t row, auto) { assign_buffer(row); });
    }
    return true;
  }
  void assign_buffer(size_t row) {
    if (buffer_numbers_[row] == 0) buffered_rows_.push_back(row), buffer_numbers_[row] = buffered_rows_.size();
  }

  template <class FindSum> int add_gradients(const view& sums, frequent_rows& frequent_sums, const FindSum& find_sum) {
    row_gradient_adder add(sums, delta_, filter_);
    const auto* const gradients = static_cast<const std::byte*>(delta_.data);
    const auto element_size = static_cast<ptrdiff_t>(element_bytes(delta_.data_type));
    const bool may_have_frequent_rows = !added_gradient_counts_.empty();
    for_each_index([&, row_counters = occurrence_counts_.data(), added_counts = added_gradient_counts_.data()](
                       size_t row, ptrdiff_t offset) {
      void* const sum = find_sum(row);
      add(sum, gradients + offset * element_size, row_counters ? 1 / static_cast<float>(row_counters[row]) : 1);
      if (!may_have_frequent_rows) return;
      const size_t class_number = row_class_numbers_[row % row_class_count];
      if (class_number != 0 &&
          ++added_counts[(class_number - 1) * rows_per_class_ + row / row_class_count] % max_fp32_terms == 0)
        add.flush(), frequent_sums.flush_sums(static_cast<float*>(sum));
    });
    add.flush();
    frequent_sums.finish();
    return 0;
  }

  const embedding_filter& filter_;
  const filter_call& call_;
  const view& delta_;
  const ptrdiff_t* const index_strides_;
  const size_t delta_stride_;
  const view& weights_;
  const table_rows result_rows_;
  const size_t row_count_ = filter_.row_count();
  // How often each row occurs, if gradients are divided by this number. The counters have 32 bits so that they stay in
  // the cache.
  filter_vector<int32_t> occurrence_counts_;
  // The sum of many 16-bit values would be imprecise. So the gradients of each row are added in an fp32 buffer. Rows
  // that aren't contiguous have buffers, too, if some rows occur very often. `buffer_numbers_` has the number of each
  // row's buffer, which is at least 1, or 0 if the row has no buffer. `buffered_rows_` has the rows in the order of
  // their buffers.
  filter_vector<size_t> buffer_numbers_, buffered_rows_;
  // Rows that occur more than `max_fp32_terms` times need partial sums. But for a huge table, it would take too much
  // memory to count the occurrences of every row. So the rows are divided into classes by their lowest bits, and
  // occurrences are only counted in classes with more than `max_fp32_terms` indices. `row_class_numbers_` first has the
  // number of indices in each class. Later, it numbers the classes with counted rows from 1 on, and is 0 for all other
  // classes.
  static constexpr size_t row_class_count = 0x1000;
  const size_t rows_per_class_ = row_count_ / row_class_count + 1;
  filter_vector<uint32_t> row_class_numbers_, added_gradient_counts_;
};

int backpropagate_embedding(const filter_record& record, const filter_call& call, const filter_gradients& gradients) {
  const embedding_filter& filter = to_embedding_filter(record);
  if (!call.in) return report_failure_with_errno("VELT Embedding: in must not be NULL.");
  if (gradients.in_delta) return report_failure_with_errno("VELT Embedding: in_delta must be NULL.");
  if (!gradients.weights_delta || !gradients.weights_delta->data)
    return report_failure_with_errno(
        "VELT Embedding: backward pass requires weights_delta and weights_delta->data to be non-NULL.");
  if (gradients.bias_delta) return report_failure_with_errno("VELT Embedding: bias_delta must be NULL.");
  view weights, delta;
  if (ndarray_to_canonical(*gradients.weights_delta, weights) != 0 || weights.rank != filter.table.rank ||
      !std::equal(weights.size, weights.size + weights.rank, filter.table.size))
    return report_failure_with_errno(
        "VELT Embedding ApplyBackward: weights_delta must have the same shape as layer_params->dictionary");
  const auto first_index_dimension =
      ndarray_to_canonical(*gradients.out_delta, delta) == 0 ? find_first_index_dimension(filter, delta) : std::nullopt;
  if (!first_index_dimension)
    return report_failure_with_errno(
        "VELT Embedding ApplyBackward: out_delta must have the same shape as layer_params->o_desc");
  if (!element_conversion(delta.data_type, weights.data_type))
    return report_failure_with_errno("VELT Embedding ApplyBackward: Unsupported data type");
  try {
    return table_gradient_computation(filter, call, delta, delta.stride + *first_index_dimension,
                                      gradients.out_delta_stride, weights)
        .compute(is_accumulated_gradient(gradients.weights_delta));
  } catch (const std::exception&) {              // memory is exhausted, or a size is too large
    return -1;
  }
}

}  // namespace

const filter_family embedding_family = {
    .apply = apply_embedding, .backward = backpropagate_embedding, .destroy = free_filter<embedding_filter>,
    .log_call = [](const filter_record&, const filter_call&, const char* about) {
      log_dump_line("VELT EMBEDDING ", "", about, nullptr);
    }};

}  // namespace velt
