#include "ops/embedding/classic/embedding_filter.h"

#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "foundation/memory.h"
#include "foundation/message.h"
#include "ops/embedding/classic/embedding_items.h"

#include <algorithm>
#include <new>
#include <utility>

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

constexpr int index_out_of_range = -1005;

const embedding_filter& as_embedding(const filter_record& filter) {
  return static_cast<const embedding_filter&>(filter);
}

// A negative index counts from the end, once.
int64_t item_of(const embedding_filter& filter, int64_t index) {
  return index < 0 ? index + static_cast<int64_t>(filter.item_count()) : index;
}

int apply(const filter_record& record, const filter_call& call) {
  const embedding_filter& filter = as_embedding(record);
  if (!call.in) return refuse_with_errno("VELT Embedding: in must not be NULL.");
  const item_reader items(filter);
  const auto fetch = [&](int64_t index) {
    const auto row = static_cast<size_t>(item_of(filter, index));
    if (row < filter.item_count()) fetch_row(filter, row);
  };
  return for_each_output_item(filter, call, fetch, [&](int64_t index, void* to) {
    const int64_t place = item_of(filter, index);
    if (place == filter.padding_index) return items.clear(to);
    if (static_cast<uint64_t>(place) < filter.item_count()) return items.read(static_cast<size_t>(place), to);
    return refuse_when_dumping<index_out_of_range>("VELT Embedding Apply: Input value %lld is out of range [0, %zu)\n",
                                                   static_cast<long long>(place), filter.item_count());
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

  const auto for_each_item = [&](const auto& f) {
    for (size_t b = 0; b < call.batch_size; ++b)
      for_each_position(filter.indices,
                        offset(call.in, static_cast<ptrdiff_t>(b * call.in_stride), filter.indices.data_type),
                        delta.stride + *first, [&](int64_t index, ptrdiff_t at) {
                          const int64_t place = item_of(filter, index);
                          if (place != filter.padding_index)
                            f(index, place, at + static_cast<ptrdiff_t>(b * g.out_delta_stride));
                        });
  };

  // All indices are looked at before anything is written. Counted ones may not be negative.
  const bool counts = filter.scales_by_frequency;
  const call_memory memory(filter.parameters, counts ? filter.item_count() : 1, sizeof(uint64_t));
  if (!memory.data) return -1;
  auto* const counters = static_cast<uint64_t*>(memory.data);
  std::fill_n(counters, counts ? filter.item_count() : 1, 0);
  std::optional<uint64_t> wrong;
  for_each_item([&](int64_t index, int64_t place, ptrdiff_t) {
    const auto checked = static_cast<uint64_t>(counts ? index : place);
    if (checked >= filter.item_count()) wrong = wrong.value_or(checked);
    else if (counts) ++counters[checked];
  });
  if (wrong) return refuse_with_errno("VELT Embedding ApplyBackward: Input value %zu out of range", size_t{*wrong});

  if (!accumulates(g.weights_delta)) canonical_zero_fill(weights, weights.data);
  if (weights.data_type == VELTDataTypeFloat16 || weights.data_type == VELTDataTypeBFloat16) {
    // Sums of many would stop growing in so few bits: they are formed in floats, item by item. The gradients of an item
    // are a ring, and its last one is known.
    struct part { ptrdiff_t at; size_t next; };
    view sum = weights;
    sum.data_type = VELTDataTypeFloat32;
    size_t floats = 1;
    for (size_t k = 0; k < filter.item_rank(); floats *= sum.size[k++]) sum.stride[k] = static_cast<ptrdiff_t>(floats);
    const size_t positions = call.batch_size * element_count(filter.indices);
    const call_memory row(filter.parameters, floats, sizeof(float)),
        rings(filter.parameters, filter.item_count(), sizeof(size_t)),
        gradients(filter.parameters, positions + 1, sizeof(part));
    if (!row.data || !rings.data || !gradients.data) return -1;
    auto* const last = static_cast<size_t*>(rings.data);
    auto* const parts = static_cast<part*>(gradients.data);
    std::fill_n(last, filter.item_count(), 0);
    size_t count = 0;
    for_each_item([&](int64_t, int64_t place, ptrdiff_t at) {
      const size_t before = std::exchange(last[place], ++count);
      parts[count] = {at, before ? std::exchange(parts[before].next, count) : count};
    });
    const item_copy take(sum, weights, filter, terms_of(weights)), add(sum, delta, filter, terms_of(delta, true)),
        give(weights, sum, filter, terms_of(sum));
    for_each_item([&](int64_t, int64_t place, ptrdiff_t) {
      const size_t end = std::exchange(last[place], 0);
      if (end == 0) return;
      void* const to = offset(weights.data, place * weights.stride[filter.item_rank()], weights.data_type);
      take(row.data, to);
      for (size_t i = 0; i != end;) {
        i = parts[i ? i : end].next;
        const void* const from = offset(delta.data, parts[i].at, delta.data_type);
        if (counts && counters[place] > 1) add(row.data, from, 1 / static_cast<float>(counters[place]));
        else add(row.data, from);
      }
      give(to, row.data);
    });
    return 0;
  }
  const item_copy add(weights, delta, filter, terms_of(delta, true));
  for_each_item([&](int64_t, int64_t place, ptrdiff_t at) {
    void* const to = offset(weights.data, place * weights.stride[filter.item_rank()], weights.data_type);
    const void* const from = offset(delta.data, at, delta.data_type);
    if (counts && counters[place] > 1) add(to, from, 1 / static_cast<float>(counters[place]));
    else add(to, from);
  });
  return 0;
}

}  // namespace

const filter_family embedding_family = {
    .apply = apply, .backward = backward, .destroy = free_filter<embedding_filter>,
    .dump = [](const filter_record&, const filter_call&, const char* about) {
      dump_line("VELT EMBEDDING ", "", about, nullptr);
    }};

}  // namespace velt
