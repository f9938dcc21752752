#include "ops/embedding/classic/embedding_filter.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/memory.h"
#include "foundation/message.h"
#include "ops/data_movement/copy_plan.h"

#include <algorithm>
#include <cmath>
#include <new>

namespace velt {
namespace {

constexpr int index_out_of_range = -1005;

const embedding_filter& as_embedding(const filter_record& filter) {
  return static_cast<const embedding_filter&>(filter);
}

template <class T> T* offset(T* data, ptrdiff_t elements, VELTDataType type) {
  using byte = std::conditional_t<std::is_const_v<T>, const std::byte, std::byte>;
  return static_cast<byte*>(data) + elements * static_cast<ptrdiff_t>(element_bytes(type));
}

// --- Creation ------------------------------------------------------------------------------------------------

bool is_index_type(VELTDataType type) {
  bool result = false;
  with_type(type, [&]<class T>(std::type_identity<T>) { result = std::integral<T>; });
  return result;
}

bool load_views(const embedding_layer_parameters& layer, embedding_filter& filter) {
  if (!is_index_type(layer.i_desc.data_type))
    return complain("VELT Embedding Create: Only 8, 16, 32 and 64 bit integer types may be used as input data type.");
  if (!with_type(layer.dictionary.data_type, [](auto) {}))
    return complain(
        "VELT Embedding Create: Only 16 and 32 bit floating point and 8, 16 and 32 bit integer types may be used as "
        "dictionary data type.");
  if (ndarray_to_canonical(layer.dictionary, filter.dictionary) != 0 ||
      ndarray_to_canonical(layer.i_desc, filter.indices) != 0 || ndarray_to_canonical(layer.o_desc, filter.output) != 0)
    return false;
  const view &dictionary = filter.dictionary, &indices = filter.indices, &output = filter.output;
  if (dictionary.rank < 2) return complain("VELT Embedding Create: the dictionary needs at least two dimensions.");
  if (output.rank != indices.rank + filter.item_rank())
    return complain("VELT Embedding Create: o_desc dimension must be dim(i_desc) + dim(dictionary) - 1.");
  if (!std::equal(output.size, output.size + filter.item_rank(), dictionary.size))
    return complain(
        "VELT Embedding Create: First dim(dictionary)-1 dimensions of o_desc and dictionary must have consistent "
        "shapes.");
  if (!std::equal(indices.size, indices.size + indices.rank, output.size + filter.item_rank()))
    return complain(
        "VELT Embedding Create: Last dim(i_desc) dimensions of o_desc and i_desc must have consistent shapes.");
  return element_conversion(dictionary.data_type, output.data_type) ||
         complain("VELT Embedding Create: Unsupported output data type.");
}

}  // namespace

embedding_filter* create_embedding_filter(const embedding_layer_parameters& layer,
                                          const filter_parameters* parameters) {
  embedding_filter filter{};
  if (!load_views(layer, filter)) return nullptr;
  filter.type = filter_type::embedding;
  filter.padding_index = layer.padding_index;
  filter.max_item_norm = layer.max_item_norm;
  filter.norm_power = layer.norm_power == 0 ? 2 : layer.norm_power;
  filter.scales_by_frequency = layer.flags & VELTEmbeddingFlagScaleByFrequency;
  if (parameters) filter.parameters = *parameters;
  void* const memory = filter_alloc(parameters, sizeof filter);
  return memory ? new (memory) embedding_filter(filter) : nullptr;
}

// --- Items and indices ---------------------------------------------------------------------------------------

namespace {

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

copy_terms terms_of(const view& from, float factor = 1, bool accumulate = false) {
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

// A negative index counts from the end, once.
int64_t item_of(const embedding_filter& filter, int64_t index) {
  return index < 0 ? index + static_cast<int64_t>(filter.item_count()) : index;
}

float item_norm(const embedding_filter& filter, const void* item) {
  const view& dictionary = filter.dictionary;
  const float power = filter.norm_power;
  view shape = dictionary;
  shape.rank = filter.item_rank();
  const loop_nest<1> nest = canonical_split_contiguous(shape);
  float largest = 0, sum = 0;
  with_type(dictionary.data_type, [&]<class T>(std::type_identity<T>) {
    for_each_run(nest, all_rows(nest), [&](const auto& at, size_t run) {
      for (const T* x = static_cast<const T*>(item) + at[0]; run-- > 0; ++x) {
        float value;
        if constexpr (std::integral<T>) value = static_cast<float>(*x) * dictionary.data_scale + dictionary.data_bias;
        else value = to_float(*x);
        value = std::abs(value);
        if (!(largest > value)) largest = value;
        sum += power == 2 ? value * value : std::pow(value, power);
      }
    });
  });
  if (std::isinf(power)) return largest;
  return power == 2 ? std::sqrt(sum) : std::pow(sum, 1 / power);
}

// --- Calls ---------------------------------------------------------------------------------------------------

// An item that is too long is shortened in the dictionary too.
void copy_bounded(const embedding_filter& filter, void* to, void* item, const item_copy& copy) {
  const float norm = filter.max_item_norm == 0 ? 0 : item_norm(filter, item);
  if (!(norm > filter.max_item_norm)) return copy(to, item);
  item_copy(filter.output, filter.dictionary, filter,
            terms_of(filter.dictionary, filter.max_item_norm / norm))(to, item);
  item_copy(filter.dictionary, filter.output, filter, terms_of(filter.output))(item, to);
}

int apply(const filter_record& record, const filter_call& call) {
  const embedding_filter& filter = as_embedding(record);
  if (!call.in) return refuse_with_errno("VELT Embedding: in must not be NULL.");
  const view &dictionary = filter.dictionary, &output = filter.output;
  const item_copy copy(output, dictionary, filter, terms_of(dictionary));
  view item = output;
  item.rank = filter.item_rank();

  int status = 0;
  const auto look_up = [&](int64_t index, void* to) {
    const int64_t place = item_of(filter, index);
    if (place == filter.padding_index) return canonical_zero_fill(item, to);
    if (static_cast<uint64_t>(place) >= filter.item_count()) {
      status = refuse_when_dumping(text<128>("VELT Embedding Apply: Input value %lld is out of range [0, %zu)\n",
                                             static_cast<long long>(place), filter.item_count())
                                       .c_str(),
                                   index_out_of_range);
      return;
    }
    copy_bounded(filter, to, offset(dictionary.data, place * dictionary.stride[item.rank], dictionary.data_type), copy);
  };
  for (size_t b = 0; b < call.batch_size && status == 0; ++b) {
    void* const out = offset(call.out, static_cast<ptrdiff_t>(b * call.out_stride), output.data_type);
    for_each_position(filter.indices,
                      offset(call.in, static_cast<ptrdiff_t>(b * call.in_stride), filter.indices.data_type),
                      output.stride + item.rank, [&](int64_t index, ptrdiff_t at) {
                        if (status == 0) look_up(index, offset(out, at, output.data_type));
                      });
  }
  return status;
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
  if (wrong)
    return refuse_with_errno(
        text<128>("VELT Embedding ApplyBackward: Input value %zu out of range", size_t{*wrong}).c_str());

  if (!accumulates(g.weights_delta)) canonical_zero_fill(weights, weights.data);
  const item_copy add(weights, delta, filter, terms_of(delta, 1, true));
  for_each_item([&](int64_t, int64_t place, ptrdiff_t at) {
    void* const to = offset(weights.data, place * weights.stride[filter.item_rank()], weights.data_type);
    const void* const from = offset(delta.data, at, delta.data_type);
    if (counts && counters[place] > 1)
      item_copy(weights, delta, filter, terms_of(delta, 1 / static_cast<float>(counters[place]), true))(to, from);
    else
      add(to, from);
  });
  return 0;
}

}  // namespace

const filter_family embedding_family = {
    .apply = apply, .backward = backward, .destroy = free_filter<embedding_filter>};

}  // namespace velt
