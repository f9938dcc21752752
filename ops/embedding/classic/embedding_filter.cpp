#include "ops/embedding/classic/embedding_filter.h"

#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "foundation/memory.h"
#include "foundation/message.h"
#include "kernels/embedding/row_sums.h"
#include "ops/embedding/classic/embedding_items.h"
#include "ops/embedding/classic/frequent_rows.h"

#include <algorithm>
#include <limits>
#include <new>

namespace velt {

embedding_filter* create_embedding_filter(const embedding_layer_parameters& layer,
                                          const filter_parameters* parameters) {
  embedding_filter filter{};
  if (!load_embedding(layer, "VELT Embedding Create", filter)) return nullptr;
  filter.type = filter_type::embedding;
  if (parameters) filter.parameters = *parameters;
  void* const memory = filter_alloc(parameters, sizeof filter);
  return memory ? new (memory) embedding_filter(filter) : nullptr;
}

namespace {

const embedding_filter& as_embedding(const filter_record& filter) {
  return static_cast<const embedding_filter&>(filter);
}

// A negative index counts from the end, once. Those of uint64 that look negative lie behind all items.
int64_t item_of(const embedding_filter& filter, int64_t index) {
  if (index >= 0) return index;
  if (filter.indices.data_type == VELTDataTypeUInt64) return std::numeric_limits<int64_t>::max();
  return index + static_cast<int64_t>(filter.item_count());
}

int apply(const filter_record& record, const filter_call& call) {
  const embedding_filter& filter = as_embedding(record);
  if (!call.in) return refuse_with_errno("VELT Embedding: in must not be NULL.");
  const item_reader items(filter);
  const size_t count = filter.item_count();
  const auto fetch = [&](int64_t index) {
    const auto place = static_cast<size_t>(item_of(filter, index));
    if (place < count) items.fetch(place);
  };
  return for_each_output_item(filter, call, fetch, [&, padding = filter.padding_index](int64_t index, void* to) {
    const int64_t place = item_of(filter, index);
    if (place == padding) return items.clear(to);
    if (static_cast<uint64_t>(place) < count) return items.read(static_cast<size_t>(place), to);
    return refuse_when_dumping<index_out_of_range>("VELT Embedding Apply: Input value %lld is out of range [0, %zu)\n",
                                                   static_cast<long long>(place), count);
  });
}

// Where the dimensions of the indices begin in a gradient of the output, or nothing when it has another shape. Items of
// one element may leave their dimension out.
std::optional<size_t> find_index_dimensions(const embedding_filter& filter, const view& delta) {
  const view& indices = filter.indices;
  const size_t rank = filter.item_rank();
  const bool is_bare = rank == 1 && filter.dictionary.size[0] == 1 && delta.rank == indices.rank;
  const size_t first = is_bare ? 0 : rank;
  if (delta.rank != first + indices.rank || !std::equal(delta.size, delta.size + first, filter.dictionary.size) ||
      !std::equal(indices.size, indices.size + indices.rank, delta.size + first))
    return std::nullopt;
  return first;
}

// Adds gradients to sums of items. Where both are rows of floats, some wait for a kernel that takes them together.
class gradient_sums {
 public:
  gradient_sums(const view& sums, const view& delta, const embedding_filter& filter)
      : copy_(sums, delta, filter, terms_of(delta, true)) {
    const size_t type = added_types::index(delta.data_type);
    if (sums.data_type == VELTDataTypeFloat32 && type < added_types::size && copy_.row_length())
      add_ = for_this_processor(row_sums).add[type];
  }
  gradient_sums(const gradient_sums&) = delete;

  void operator()(void* sum, const void* gradient, float factor) {
    if (!add_) return factor == 1 ? copy_(sum, gradient) : copy_(sum, gradient, factor);
    __builtin_prefetch(sum, 1);                  // sums lie anywhere: it is there when its turn comes
    rows_[count_++] = {static_cast<float*>(sum), gradient, factor};
    if (count_ == std::size(rows_)) finish();
  }
  void finish() {
    if (count_ > 0) add_(rows_, count_, copy_.row_length());
    count_ = 0;
  }

 private:
  const item_copy copy_;
  void (*add_)(const added_row* rows, size_t count, size_t length) = nullptr;
  added_row rows_[64];
  size_t count_ = 0;
};

// The gradients of a call, and where they go. Throws without memory.
class backward_pass {
 public:
  // `positions`: the strides of the output's gradient behind an item.
  backward_pass(const embedding_filter& filter, const filter_call& call, const view& delta, const ptrdiff_t* positions,
                size_t delta_stride, const view& weights)
      : filter_(filter), call_(call), delta_(delta), positions_(positions), delta_stride_(delta_stride),
        weights_(weights), results_(weights),
        counters_(filter.scales_by_frequency ? items_ : 0, 0, filter_allocator<int32_t>(filter.parameters)),
        numbers_(element_bytes(weights.data_type) == 2 && is_floating(weights.data_type) ? items_ : 0, 0,
                 counters_.get_allocator()),
        places_(counters_.get_allocator()),
        in_class_(all_positions() > max_fp32_terms && is_floating(weights.data_type) ? classes : 0, 0,
                  counters_.get_allocator()),
        taken_(counters_.get_allocator()) {}

  int run(bool accumulate) {
    if (!look_at_indices()) return -1;
    view sums = weights_;
    const size_t length = take_float_rows(sums, filter_.item_rank());
    filter_vector<float> memory(places_.size() * length, 0, counters_.get_allocator());
    frequent_rows frequent(taken_.empty() ? 0 : all_positions(), length, filter_.parameters);

    if (!accumulate) canonical_zero_fill(weights_, weights_.data);
    if (numbers_.empty()) return add_gradients(weights_, frequent, [&](size_t place) { return results_[place]; });
    const auto sum = [&](size_t n) { return memory.data() + n * length; };
    const item_copy take(sums, weights_, filter_, terms_of(weights_)), give(weights_, sums, filter_, terms_of(sums));
    for (size_t n = 0; n < places_.size(); ++n) take(sum(n), results_[places_[n]]);
    add_gradients(sums, frequent, [&](size_t place) { return sum(numbers_[place] - 1); });
    for (size_t n = 0; n < places_.size(); ++n) give(results_[places_[n]], sum(n));
    return 0;
  }

 private:
  size_t all_positions() const { return call_.batch_size * element_count(filter_.indices); }

  // f(place, where its gradient is), but for padding.
  template <class F> void for_each_index(const F& f) const {
    for (size_t b = 0; b < call_.batch_size; ++b)
      for_each_position(filter_.indices, element_ptr(call_.in, filter_.indices.data_type, b * call_.in_stride),
                        positions_, [&, padding = filter_.padding_index,
                                     first = static_cast<ptrdiff_t>(b * delta_stride_)](int64_t index, ptrdiff_t at) {
                          const int64_t place = item_of(filter_, index);
                          if (place != padding) f(static_cast<size_t>(place), first + at);
                        });
  }

  // All of them, before anything is written.
  bool look_at_indices() {
    std::optional<size_t> wrong;
    const auto look = [&, counters = counters_.data(), has_numbers = !numbers_.empty(),
                       in_class = in_class_.data()](size_t place, auto) {
      if (place >= items_) return void(wrong = wrong.value_or(place));
      if (counters) ++counters[place];
      if (has_numbers) give_number(place);
      if (in_class) ++in_class[place % classes];
    };
    for_each_index(look);
    if (wrong)
      return refuse_with_errno<false>("VELT Embedding ApplyBackward: Input value %zu out of range", *wrong);
    uint32_t frequent = 0;
    for (uint32_t& each : in_class_) each = each > max_fp32_terms ? ++frequent : 0;
    if (frequent == 0) return true;
    taken_.resize(frequent * rows_of_class_);
    if (numbers_.empty() && !is_one_run(weights_, {0, filter_.item_rank()})) {
      numbers_.resize(items_);
      for_each_index([&](size_t place, auto) { give_number(place); });
    }
    return true;
  }
  void give_number(size_t place) {
    if (numbers_[place] == 0) places_.push_back(place), numbers_[place] = places_.size();
  }

  template <class SumOf> int add_gradients(const view& sums, frequent_rows& frequent, const SumOf& sum_of) {
    gradient_sums add(sums, delta_, filter_);
    const auto* const from = static_cast<const std::byte*>(delta_.data);
    const auto bytes = static_cast<ptrdiff_t>(element_bytes(delta_.data_type));
    const bool has_frequent = !taken_.empty();
    for_each_index([&, counters = counters_.data(), taken = taken_.data()](size_t place, ptrdiff_t at) {
      void* const sum = sum_of(place);
      add(sum, from + at * bytes, counters ? 1 / static_cast<float>(counters[place]) : 1);
      if (!has_frequent) return;
      const size_t number = in_class_[place % classes];
      if (number != 0 && ++taken[(number - 1) * rows_of_class_ + place / classes] % max_fp32_terms == 0)
        add.finish(), frequent.flush_sums(static_cast<float*>(sum));
    });
    add.finish();
    frequent.finish();
    return 0;
  }

  const embedding_filter& filter_;
  const filter_call& call_;
  const view& delta_;
  const ptrdiff_t* const positions_;
  const size_t delta_stride_;
  const view& weights_;
  const item_rows results_;
  const size_t items_ = filter_.item_count();
  filter_vector<int32_t> counters_;              // of each item, where they matter; small, to stay in a cache
  // Sums in 16 bits would stop growing: they are formed in rows of floats, one for each different item. So are those of
  // very many floats that aren't neighbours. The numbers of these rows, from 1 on, and the items that they belong to.
  filter_vector<size_t> numbers_, places_;
  // Very many positions may name one row. A dictionary may be huge: its rows are in classes, by their last digits, and
  // only those of classes with so many positions count what they have taken. Such classes have numbers from 1 on.
  static constexpr size_t classes = 0x1000;
  const size_t rows_of_class_ = items_ / classes + 1;
  filter_vector<uint32_t> in_class_, taken_;
};

int backward(const filter_record& record, const filter_call& call, const filter_gradients& g) {
  const embedding_filter& filter = as_embedding(record);
  if (!call.in) return refuse_with_errno("VELT Embedding: in must not be NULL.");
  if (g.in_delta) return refuse_with_errno("VELT Embedding: in_delta must be NULL.");
  if (!g.weights_delta || !g.weights_delta->data)
    return refuse_with_errno(
        "VELT Embedding: backward pass requires weights_delta and weights_delta->data to be non-NULL.");
  if (g.bias_delta) return refuse_with_errno("VELT Embedding: bias_delta must be NULL.");
  view weights, delta;
  if (ndarray_to_canonical(*g.weights_delta, weights) != 0 || weights.rank != filter.dictionary.rank ||
      !std::equal(weights.size, weights.size + weights.rank, filter.dictionary.size))
    return refuse_with_errno(
        "VELT Embedding ApplyBackward: weights_delta must have the same shape as layer_params->dictionary");
  const auto first =
      ndarray_to_canonical(*g.out_delta, delta) == 0 ? find_index_dimensions(filter, delta) : std::nullopt;
  if (!first)
    return refuse_with_errno(
        "VELT Embedding ApplyBackward: out_delta must have the same shape as layer_params->o_desc");
  if (!element_conversion(delta.data_type, weights.data_type))
    return refuse_with_errno("VELT Embedding ApplyBackward: Unsupported data type");
  try {
    return backward_pass(filter, call, delta, delta.stride + *first, g.out_delta_stride, weights)
        .run(accumulates(g.weights_delta));
  } catch (const std::exception&) {              // no memory, or more than any machine has
    return -1;
  }
}

}  // namespace

const filter_family embedding_family = {
    .apply = apply, .backward = backward, .destroy = free_filter<embedding_filter>,
    .dump = [](const filter_record&, const filter_call&, const char* about) {
      dump_line("VELT EMBEDDING ", "", about, nullptr);
    }};

}  // namespace velt
