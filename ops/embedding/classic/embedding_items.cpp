#include "ops/embedding/classic/embedding_items.h"

#include "foundation/layout.h"
#include "foundation/message.h"

#include <algorithm>
#include <cmath>

namespace velt {

bool is_index_type(VELTDataType type) {
  bool result = false;
  with_type(type, [&]<class T>(std::type_identity<T>) { result = std::integral<T>; });
  return result;
}

bool load_embedding(const embedding_layer_parameters& layer, const char* name, embedding_filter& filter) {
  const auto refuse_layer = [&](const char* why) { return complain("%s: %s", name, why); };
  if (!is_index_type(layer.i_desc.data_type))
    return refuse_layer("Only 8, 16, 32 and 64 bit integer types may be used as input data type.");
  if (!with_type(layer.dictionary.data_type, [](auto) {}))
    return refuse_layer(
        "Only 16 and 32 bit floating point and 8, 16 and 32 bit integer types may be used as dictionary data type.");
  if (ndarray_to_canonical(layer.dictionary, filter.dictionary) != 0 ||
      ndarray_to_canonical(layer.i_desc, filter.indices) != 0 || ndarray_to_canonical(layer.o_desc, filter.output) != 0)
    return false;
  const view &dictionary = filter.dictionary, &indices = filter.indices, &output = filter.output;
  if (!dictionary.data) return refuse_layer("the dictionary has no data.");
  if (dictionary.rank < 2) return refuse_layer("the dictionary needs at least two dimensions.");
  if (output.rank != indices.rank + filter.item_rank())
    return refuse_layer("o_desc dimension must be dim(i_desc) + dim(dictionary) - 1.");
  if (!std::equal(output.size, output.size + filter.item_rank(), dictionary.size))
    return refuse_layer("First dim(dictionary)-1 dimensions of o_desc and dictionary must have consistent shapes.");
  if (!std::equal(indices.size, indices.size + indices.rank, output.size + filter.item_rank()))
    return refuse_layer("Last dim(i_desc) dimensions of o_desc and i_desc must have consistent shapes.");
  if (!element_conversion(dictionary.data_type, output.data_type))
    return refuse_layer("Unsupported output data type.");
  filter.padding_index = layer.padding_index;
  filter.max_item_norm = layer.max_item_norm;
  filter.norm_power = layer.norm_power == 0 ? 2 : layer.norm_power;
  filter.scales_by_frequency = layer.flags & VELTEmbeddingFlagScaleByFrequency;
  return true;
}

static float item_norm(const embedding_filter& filter, const void* item) {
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

item_reader::item_reader(const embedding_filter& filter)
    : filter_(filter), copy_(filter.output, filter.dictionary, filter, terms_of(filter.dictionary)) {}

int item_reader::clear(void* to) const {
  view item = filter_.output;
  item.rank = filter_.item_rank();
  canonical_zero_fill(item, to);
  return 0;
}

int item_reader::read(size_t place, void* to) const {
  const view &dictionary = filter_.dictionary, &output = filter_.output;
  void* const item = offset(dictionary.data, static_cast<ptrdiff_t>(place) * dictionary.stride[filter_.item_rank()],
                            dictionary.data_type);
  const float norm = filter_.max_item_norm == 0 ? 0 : item_norm(filter_, item);
  if (!(norm > filter_.max_item_norm)) return copy_(to, item), 0;
  item_copy(output, dictionary, filter_, terms_of(dictionary, filter_.max_item_norm / norm))(to, item);
  item_copy(dictionary, output, filter_, terms_of(output))(item, to);
  return 0;
}

}  // namespace velt
