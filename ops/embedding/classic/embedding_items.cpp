/*
 * Checks an embedding layer's description, stores it in a filter, and supplies the slower parts of
 * reading items under a norm limit. `load_embedding` must succeed first, because `item_reader`
 * relies on the ranks and sizes it has compared. The constructor then prepares the copies and,
 * where it can, a quick test with a dot product. Items that don't pass this test go to
 * `read_shortened`, which computes the norm with `norm_of` and may overwrite the item in the
 * dictionary, so reading isn't free of side effects.
 */
#include "ops/embedding/classic/embedding_items.h"

#include "foundation/layout.h"
#include "foundation/message.h"
#include "kernels/gemm/matrix.h"

#include <algorithm>
#include <cmath>

namespace velt {

// The result stays false if `with_type` doesn't call the function for a type.
bool is_index_type(VELTDataType type) {
  bool result = false;
  with_type(type, [&]<class T>(std::type_identity<T>) { result = std::integral<T>; });
  return result;
}

bool load_embedding(const embedding_layer_parameters& layer, const char* name, embedding_filter& filter) {
  const auto refuse_layer = [&](const char* why) { return log_error("%s: %s", name, why); };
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
  // This must precede any use of `item_rank()`, since one dimension counts the items and at least
  // one must be left for an item.
  if (dictionary.rank < 2) return refuse_layer("the dictionary needs at least two dimensions.");
  // The comparisons of sizes below rely on these ranks. For example, a dictionary {16, 1000} and
  // indices {5, 2} need an output {16, 5, 2}.
  if (output.rank != indices.rank + filter.item_rank())
    return refuse_layer("o_desc dimension must be dim(i_desc) + dim(dictionary) - 1.");
  if (!std::equal(output.size, output.size + filter.item_rank(), dictionary.size))
    return refuse_layer("First dim(dictionary)-1 dimensions of o_desc and dictionary must have consistent shapes.");
  if (!std::equal(indices.size, indices.size + indices.rank, output.size + filter.item_rank()))
    return refuse_layer("Last dim(i_desc) dimensions of o_desc and i_desc must have consistent shapes.");
  if (!element_conversion(dictionary.data_type, output.data_type))
    return refuse_layer("Unsupported output data type.");
  if (layer.max_item_norm < 0) return refuse_layer("max_item_norm must not be negative.");
  filter.padding_index = layer.padding_index;
  filter.max_item_norm = layer.max_item_norm;
  // A power of 0 selects the Euclidean norm.
  filter.norm_power = layer.norm_power == 0 ? 2 : layer.norm_power;
  filter.scales_by_frequency = layer.flags & VELTEmbeddingFlagScaleByFrequency;
  return true;
}

// Dimensions of size 1 may have any stride, since nothing steps along them. With `step` 1, the
// sizes {4, 1, 3} need the strides 1, anything, and 4. An empty range gives true.
bool is_one_run(const view& tensor, range dimensions, size_t step) {
  for (size_t k = dimensions.begin; k < dimensions.end; step *= tensor.size[k++])
    if (tensor.size[k] != 1 && tensor.stride[k] != static_cast<ptrdiff_t>(step)) return false;
  return true;
}

// Joins the sizes of an item's elements, one after another.
template <class F>
static float fold_item(const view& dictionary, const loop_nest<1>& elements, const void* item, const F& join) {
  float result = 0;
  with_type(dictionary.data_type, [&]<class T>(std::type_identity<T>) {
    const auto fold = [&](const std::array<ptrdiff_t, 1>& at, size_t run) {
      for (const T* x = static_cast<const T*>(item) + at[0]; run-- > 0; ++x) {
        float value;
        // Integers are codes, so the scale and bias apply before the absolute value is taken.
        if constexpr (std::integral<T>) value = static_cast<float>(*x) * dictionary.data_scale + dictionary.data_bias;
        else value = to_float(*x);
        result = join(result, std::abs(value));
      }
    };
    if (elements.rank == 0) fold({}, elements.run_length);
    else for_each_run(elements, all_runs(elements), fold);
  });
  return result;
}

// For the elements 3 and -4, power 2 gives 5, power 1 gives 7, and an infinite power gives 4.
float item_reader::norm_of(const void* item) const {
  const float power = filter_.norm_power;
  const auto fold = [&](const auto& join) { return fold_item(filter_.dictionary, elements_, item, join); };
  if (power == 2) return std::sqrt(fold([](float sum, float x) { return sum + x * x; }));
  if (std::isinf(power)) return fold([](float most, float x) { return most > x ? most : x; });
  return std::pow(fold([&](float sum, float x) { return sum + std::pow(x, power); }), 1 / power);
}

item_reader::item_reader(const embedding_filter& filter)
    : filter_(filter), rows_(filter.dictionary),
      copy_(filter.output, filter.dictionary, filter, terms_of(filter.dictionary)) {
  // Without a limit `copy_back_` stays empty, which makes `read` copy every item directly.
  if (filter.max_item_norm == 0) return;
  copy_back_.emplace(filter.dictionary, filter.output, filter, terms_of(filter.output));
  view item = filter.dictionary;
  item.rank = filter.item_rank();
  elements_ = canonical_split_contiguous(item);
  const size_t type = gemm_type_index(filter.dictionary.data_type);
  const float most = filter.max_item_norm;
  // The negated comparison also turns away NaN. Without `multiply_`, each item takes the path
  // through `norm_of`.
  if (filter.norm_power != 2 || elements_.rank != 0 || !is_gemm_float(type) || !(most > 0)) return;
  // With 15 elements this is 16 / 2^20, about 0.000015, so a limit of 2 gives a threshold slightly
  // below 4.
  const float rounding = 0x1p-20f * static_cast<float>(elements_.run_length + 1);
  multiply_ = for_this_processor(contraction_table).of[type][type].dot_product;
  short_squares_ = most * most / (1 + rounding);
}

int item_reader::clear(void* to) const {
  view item = filter_.output;
  item.rank = filter_.item_rank();
  canonical_zero_fill(item, to);
  return 0;
}

int item_reader::read_shortened(void* item, void* to) const {
  const float norm = norm_of(item);
  // Failing the quick test doesn't prove that an item is too long, so the norm decides here. A NaN
  // norm compares false, and the item is copied unchanged.
  if (!(norm > filter_.max_item_norm)) return copy_(to, item), 0;
  // A factor below 1 leaves whole numbers of nothing.
  if (!is_floating(filter_.output.data_type))
    return refuse("VELT Embedding: Only floating-point outputs can take items that are shortened.");
  copy_(to, item, filter_.max_item_norm / norm);
  // This reads the shortened item from `to`, so it must follow the copy above. With a limit of 1,
  // an item {3, 4} becomes about {0.6, 0.8} in both places.
  if (is_floating(filter_.dictionary.data_type)) (*copy_back_)(item, to);          // codes would become 0
  return 0;
}

}  // namespace velt
