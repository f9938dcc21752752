// Sparse gradients of a dictionary, and the steps that they make.
#include "foundation/layout.h"
#include "foundation/message.h"
#include "ops/embedding/classic/embedding_items.h"
#include "ops/embedding/classic/frequent_rows.h"
#include "ops/embedding/classic/sparse_embedding.h"

#include <algorithm>
#include <bit>
#include <limits>

namespace velt {
namespace {

// --- Gradients -----------------------------------------------------------------------------------------------

// Whether some entries of a tensor can be read or written.
bool has_data(const sparse_tensor& tensor) { return tensor.indices.data && tensor.values.data; }

// Where the different indices of a call have their entries. It grows with the call, not with the dictionary.
class entries_by_index {
 public:
  struct slot { uint64_t key, entry, count; };

  entries_by_index(const filter_parameters& parameters, size_t indices)
      : mask_(std::bit_ceil(2 * indices + 1) - 1), memory_(parameters, mask_ + 1, sizeof(slot)) {
    if (memory_.data) std::fill_n(slots(), mask_ + 1, slot{});
  }
  explicit operator bool() const { return memory_.data; }

  // A new one has a count of 0.
  slot& find(uint64_t index) const {
    const uint64_t key = index + 1;
    size_t i = (key * 0x9e3779b97f4a7c15u) >> 32 & mask_;
    while (slots()[i].key != 0 && slots()[i].key != key) i = (i + 1) & mask_;
    slots()[i].key = key;
    return slots()[i];
  }
  std::span<const slot> all() const { return {slots(), mask_ + 1}; }

 private:
  slot* slots() const { return static_cast<slot*>(memory_.data); }
  const size_t mask_;
  const call_memory memory_;
};

constexpr int64_t no_index = std::numeric_limits<int64_t>::max();      // the largest value of any type marks an entry

void write_index(const sparse_tensor& gradient, size_t entry, int64_t index) {
  with_type(gradient.indices.data_type, [&]<class T>(std::type_identity<T>) {
    if constexpr (std::integral<T>)
      static_cast<T*>(gradient.indices.data)[entry * gradient.indices_stride] =
          index == no_index ? std::numeric_limits<T>::max() : static_cast<T>(index);
  });
}

// Whether a marked entry could be taken for a row.
bool can_mark(VELTDataType type, size_t rows) {
  bool result = false;
  with_type(type, [&]<class T>(std::type_identity<T>) {
    if constexpr (std::integral<T>) result = rows <= static_cast<uint64_t>(std::numeric_limits<T>::max());
  });
  return result;
}

struct gradient_call {
  const embedding_filter& filter;
  const filter_call& call;
  view out_delta, values;
  size_t out_delta_stride, positions;
  sparse_tensor& gradient;
  bool in_place;                                 // the values are those of out_delta

  size_t count() const { return call.batch_size * positions; }
  void* entry(size_t n) const { return element_ptr(values, n * gradient.values_stride); }
};

bool complain_of(const char* what) { return log_error("VELT Embedding Backwards Sparse: %s", what); }

bool has_item_shape(const view& values, const embedding_filter& filter) {
  return values.rank == filter.item_rank() &&
         std::equal(values.size, values.size + values.rank, filter.dictionary.size);
}

bool check_shapes(gradient_call& g, const VELTNDArrayDescriptor& out_delta) {
  const sparse_tensor& given = g.gradient;
  if (given.flags & VELTNDArrayFlagBackpropAccumulate)
    return complain_of("Accumulation of sparse weights gradient is not supported.");
  if (ndarray_to_canonical(out_delta, g.out_delta) != 0 || !same_sizes(g.out_delta, g.filter.output))
    return complain_of("out_delta must have the same shape as layer_params->o_desc");
  if (layout_rank(given.indices.layout) != 1 || !is_index_type(given.indices.data_type))
    return complain_of("dictionary_delta->indices must have a single dimension");
  if (given.indices.size[0] != 1) return complain_of("dictionary_delta->indices.size[0] must be 1");
  if (given.sparse_dimension_size[0] != g.filter.item_count())
    return complain_of("dictionary_delta->sparse_dimension_size[0] must be num_embeddings");
  if (ndarray_to_canonical(given.values, g.values) != 0 || !has_item_shape(g.values, g.filter))
    return complain_of("dictionary_delta->values shape must match dictionary item shape");
  if (g.count() != 0 && !(g.out_delta.data && has_data(given))) return complain_of("A gradient has no data");
  return element_conversion(g.out_delta.data_type, g.values.data_type) || complain_of("Unsupported data type");
}

bool check_places(const gradient_call& g) {
  const sparse_tensor& given = g.gradient;
  if (given.indices.data == g.call.in) {
    if (given.count != g.count())
      return complain_of(
          "For in-place indices, dictionary_delta->count must equal the total size of layer_params->i_desc * "
          "batch_size");
    const view& indices = g.filter.indices;
    if (g.positions * given.indices_stride != g.call.in_stride || given.indices.data_type != indices.data_type ||
        !is_one_run(indices, {0, indices.rank}, given.indices_stride))
      return complain_of("For in-place indices, input must be contiguous");
  }
  if (!g.in_place) return true;
  if (given.count != g.count())
    return complain_of(
        "For in-place values, dictionary_delta->count must equal the total size of out_delta * batch_size");
  if (g.out_delta_stride != g.positions * given.values_stride || g.values.data_type != g.out_delta.data_type ||
      !is_one_run(g.out_delta, {g.filter.item_rank(), g.out_delta.rank}, given.values_stride))
    return complain_of("For in-place values, out_delta must be contiguous in its indexing dimensions");
  return can_mark(given.indices.data_type, g.filter.item_count()) ||
         complain_of("For in-place values, the type of the indices must have a value that is no row");
}

// Calls f(index, item) for every position of the call.
template <class F> void for_each_gradient(const gradient_call& g, const F& f) {
  const size_t rank = g.filter.item_rank();
  const size_t packed = spanned_elements(g.out_delta).value_or(0);
  const size_t stride = g.out_delta_stride ? g.out_delta_stride : packed;
  for (size_t b = 0; b < g.call.batch_size; ++b)
    for_each_position(g.filter.indices, element_ptr(g.call.in, g.filter.indices.data_type, b * g.call.in_stride),
                      g.out_delta.stride + rank, [&](int64_t index, ptrdiff_t at) {
                        f(index, element_ptr(g.out_delta, at + static_cast<ptrdiff_t>(b * stride)));
                      });
}

bool check_indices(const gradient_call& g) {
  std::optional<int64_t> wrong;
  for_each_gradient(g, [&](int64_t index, const void*) {
    if (index != g.filter.padding_index && static_cast<uint64_t>(index) >= g.filter.item_count())
      wrong = wrong.value_or(index);
  });
  return !wrong || log_error("VELT Embedding ApplyBackward: Input value %zu out of range", static_cast<size_t>(*wrong));
}

// The sums of all gradients of items, or means that grow with their number. A mean of very many is a sum until the end.
class item_sums {
 public:
  // Throws without memory.
  explicit item_sums(const gradient_call& g)
      : g_(g), from_(g.in_place ? g.values : g.out_delta), add_(g.values, from_, g.filter, terms_of(from_, true)),
        scale_(g.values, g.values, g.filter, terms_of(g.values)),
        frequent_(g.count(), element_count(g.values), g.filter.parameters) {}

  // To an entry that has gradients.
  void add(entries_by_index::slot& known, const void* item) {
    void* const to = g_.entry(known.entry);
    if (is_mean(known.count)) {
      const float part = 1 / static_cast<float>(known.count + 1), rest = static_cast<float>(known.count) * part;
      scale_(to, to, rest);
      add_(to, item, part);
    } else {
      add_(to, item);
    }
    if (++known.count % max_fp32_terms != 0) return;
    if (is_mean(known.count - 1)) scale_(to, to, static_cast<float>(known.count));
    frequent_.flush_sums(static_cast<float*>(to));
  }
  void finish(const entries_by_index& entries) const {
    frequent_.finish();
    if (frequent_.empty() || !g_.filter.scales_by_frequency) return;
    for (const entries_by_index::slot& each : entries.all())
      if (each.count >= max_fp32_terms) {
        void* const to = g_.entry(each.entry);
        scale_(to, to, 1 / static_cast<float>(each.count));
      }
  }

 private:
  // Whether an entry with so many gradients holds their mean.
  bool is_mean(uint64_t count) const { return g_.filter.scales_by_frequency && count < max_fp32_terms; }

  const gradient_call& g_;
  const view& from_;
  const item_copy add_, scale_;
  frequent_rows frequent_;
};

// Calls take(slot, gradient) for all but those of the padding; the first for an item gives it an entry. Answers the
// number of entries: one for each item, or in place one for each position, of which the first for an item gets the sum,
// and the others are marked.
template <class F> size_t number_entries(const gradient_call& g, const entries_by_index& entries, const F& take) {
  size_t written = 0;
  for_each_gradient(g, [&](int64_t index, const void* item) {
    bool is_new = false;
    if (index != g.filter.padding_index) {
      entries_by_index::slot& known = entries.find(static_cast<uint64_t>(index));
      is_new = known.count == 0;
      if (is_new) known.entry = written;
      take(known, item);
    }
    if (!is_new && !g.in_place) return;
    write_index(g.gradient, written, is_new ? index : no_index);
    ++written;
  });
  return written;
}

// Into rows of floats, as optimizers want them.
size_t collect(const gradient_call& g, const entries_by_index& entries) {
  const item_copy store(g.values, g.out_delta, g.filter, terms_of(g.out_delta));
  item_sums sums(g);
  const size_t written = number_entries(g, entries, [&](entries_by_index::slot& known, const void* item) {
    if (known.count > 0) return sums.add(known, item);
    known.count = 1;
    if (!g.in_place) store(g.entry(known.entry), item);
  });
  sums.finish(entries);
  return written;
}

// Into any values. Sums in 16 bits would stop growing: an item's gradients are added up in floats, one after the other.
size_t collect_and_round(const gradient_call& g, const entries_by_index& entries) {
  using part = std::pair<size_t, const void*>;             // the entry, and what is added to it
  filter_vector<part> parts(filter_allocator<part>(g.filter.parameters));
  parts.reserve(g.count());
  view row = g.values;
  const size_t length = take_float_rows(row, row.rank);
  filter_vector<float> sums(length, 0, parts.get_allocator());
  filter_vector<double> totals(length, 0, parts.get_allocator());
  const size_t written = number_entries(g, entries, [&](entries_by_index::slot& known, const void* item) {
    ++known.count, parts.emplace_back(known.entry, item);
  });
  std::ranges::sort(parts);

  const view& from = g.in_place ? g.values : g.out_delta;
  const item_copy add(row, from, g.filter, terms_of(from, true)), give(g.values, row, g.filter, {}),
      store(g.values, g.out_delta, g.filter, terms_of(g.out_delta));
  const auto add_parts = [&](range some) {
    for (size_t i = some.begin; i < some.end; ++i) add(sums.data(), parts[i].second);
  };
  for (size_t i = 0, end = 0; i < parts.size(); i = end) {
    while (end < parts.size() && parts[end].first == parts[i].first) ++end;
    if (end - i == 1) {                          // no sum: it stays as it is
      if (!g.in_place) store(g.entry(parts[i].first), parts[i].second);
      continue;
    }
    std::ranges::fill(sums, 0.0f);
    if (end - i <= max_fp32_terms) add_parts({i, end});
    else precise_sums(sums.data(), length, totals.data()).add({i, end}, max_fp32_terms, add_parts);
    if (g.filter.scales_by_frequency)
      for (float& sum : sums) sum /= static_cast<float>(end - i);
    give(g.entry(parts[i].first), sums.data());
  }
  return written;
}

}  // namespace

int sparse_embedding_backward(const sparse_embedding_filter& filter, const filter_call& call,
                              const VELTNDArrayDescriptor& out_delta, size_t out_delta_stride,
                              sparse_tensor& dictionary_delta) {
  if (filter.has_ended) return refuse_with_errno("VELT Sparse Embedding Apply Backwards: Filter is no longer valid");
  if (!call.in) return refuse_with_errno("VELT Embedding: in must not be NULL.");
  gradient_call g = {filter, call, {}, {}, out_delta_stride, element_count(filter.indices), dictionary_delta,
                     dictionary_delta.values.data == out_delta.data};
  if (!check_shapes(g, out_delta) || !check_places(g) || !check_indices(g)) return -1;
  const entries_by_index entries(filter.parameters, g.count());
  if (!entries) return -1;
  try {
    const bool has_float_rows = g.values.data_type == VELTDataTypeFloat32 && is_one_run(g.values, {0, g.values.rank});
    dictionary_delta.count = has_float_rows ? collect(g, entries) : collect_and_round(g, entries);
    return 0;
  } catch (const std::exception&) {
    return -1;
  }
}

// --- Steps ---------------------------------------------------------------------------------------------------

namespace {

bool complain_of_step(const char* what) { return log_error("VELT Embedding Sparse Optimizer Step: %s", what); }

bool is_trainable(const sparse_embedding_filter& filter, const sparse_tensor& gradient) {
  view values;
  const size_t rank = filter.item_rank();
  if (gradient.count != 0 && !has_data(gradient)) return complain_of_step("The gradient has no data");
  if (layout_rank(gradient.indices.layout) != 1 || !is_index_type(gradient.indices.data_type))
    return complain_of_step("Expected dictionary_delta->indices to have a single dimension");
  if (ndarray_to_canonical(gradient.values, values) != 0 || !has_item_shape(values, filter))
    return complain_of_step("Expected dictionary_delta->values to match shape of dictionary");
  if (!is_one_run(values, {0, rank})) return complain_of_step("Dictionary gradient items must be contiguous");
  if (!is_one_run(filter.dictionary, {0, rank})) return complain_of_step("Dictionary items must be contiguous");
  return values.data_type == VELTDataTypeFloat32 ||
         complain_of_step("grad.data_type must be VELTDataTypeFloat32");
}

bool fits(const row_optimizer& optimizer, const void* fields) {
  return optimizer.has_room_for(fields) ||
         complain_of_step("The new fields need more accumulators than the filter was made with");
}

// Calls f(row, gradient) for every entry that counts.
template <class F> void for_each_row(const sparse_embedding_filter& filter, const sparse_tensor& gradient, const F& f) {
  with_type(gradient.indices.data_type, [&]<class T>(std::type_identity<T>) {
    if constexpr (std::integral<T>)
      for (size_t j = 0; j < gradient.count; ++j) {
        const auto row = static_cast<size_t>(static_cast<const T*>(gradient.indices.data)[j * gradient.indices_stride]);
        if (row < filter.item_count())
          f(row, static_cast<const float*>(gradient.values.data) + j * gradient.values_stride);
      }
  });
}

// What happens to a row is put off until some others were announced, and its memory has come. The order stays.
template <class Item, class Use> class put_off {
 public:
  explicit put_off(const Use& use) : use_(use) {}
  void add(const Item& item) {
    if (count_ >= turns) use_(items_[count_ % turns]);
    items_[count_++ % turns] = item;
  }
  void finish() {
    for (size_t i = count_ - std::min(count_, turns); i < count_; ++i) use_(items_[i % turns]);
    count_ = 0;
  }

 private:
  static constexpr size_t turns = 8;
  const Use& use_;
  Item items_[turns];
  size_t count_ = 0;
};

}  // namespace

int sparse_embedding_optimizer_step(sparse_embedding_filter& filter, const sparse_tensor& gradient,
                                    const void* new_fields) {
  if (filter.has_ended) return refuse_with_errno("VELT Sparse Embedding Optimizer Step: Filter is no longer valid");
  if (!is_trainable(filter, gradient) || (new_fields && !fits(filter.optimizer, new_fields))) return -1;

  // Whatever can fail comes before the first change. A row that is only added stays as it is.
  const row_step step = filter.optimizer.step_after(filter.steps, new_fields);
  if (!step.is_valid() || (new_fields && !filter.optimizer.reserve_another())) return -1;
  try {
    for_each_row(filter, gradient, [&](size_t row, const float*) { filter.store.place_of(row); });
  } catch (const std::exception&) {
    return -1;
  }

  if (new_fields) filter.optimizer.change(filter.steps, new_fields);
  // Rows that were not read here, such as those of gradients from another copy of the model, take first what they missed.
  const bool catches_up = filter.catches_up();
  ++filter.steps;
  struct entry { size_t row, place; const float* gradient; };
  const auto train = [&](const entry& each) {
    if (catches_up) filter.take_missed_steps(each.row, each.place, filter.steps - 1);
    filter.store.stamp(each.place) = filter.steps;
    step(filter.item_floats(), filter.row(each.row), each.gradient, filter.store.values(each.place));
  };
  put_off<entry, decltype(train)> entries(train);
  const item_rows rows(filter.dictionary);
  for_each_row(filter, gradient, [&](size_t row, const float* values) {
    const size_t place = filter.store.place_of(row);
    rows.fetch(row);
    fetch(filter.store.values(place), filter.plan.floats * sizeof(float));
    entries.add({row, place, values});
  });
  entries.finish();
  return 0;
}

}  // namespace velt
