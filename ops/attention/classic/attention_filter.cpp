#include "ops/attention/classic/attention_filter.h"

#include "foundation/element.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "ops/matmul/classic/contraction.h"

#include <algorithm>
#include <new>
#include <span>

namespace velt {
namespace {

constexpr VELTFlags computes_heads_separately = 1 << 18;  // flag of the caller: one product for each head

// --- Checks of the layer's description -----------------------------------------------------------------------

bool check_rank(const char* name, const view& tensor, size_t rank) {
  if (tensor.rank == rank) return true;
  return log_error("VELT Multihead Attention Create: Expected %s to have exactly %zu dimensions, but it has %zu\n",
                   name, rank, tensor.rank);
}

// Returns sizes as a list, such as "2, 3, 4".
text<200> list_sizes(std::span<const size_t> sizes) {
  text<200> list;
  const char* separator = "";
  for (const size_t size : sizes) {
    list.append("%s%zu", separator, size);
    separator = ", ";
  }
  return list;
}

// Whether a tensor has the expected sizes. `name` and `shape` describe it in the message if it doesn't.
bool mha_check_shape(const char* name, const char* shape, const view& tensor,
                     std::initializer_list<size_t> expected_sizes) {
  const std::span actual_sizes(tensor.size, tensor.rank);
  if (std::ranges::equal(actual_sizes, expected_sizes)) return true;
  return log_error("VELT Multihead Attention Create: Expected %s to have shape %s = (%s) but has actual shape (%s)\n",
                   name, shape, list_sizes(expected_sizes).c_str(), list_sizes(actual_sizes).c_str());
}

// Whether all tensors of a layer have floating-point types, and fp16 isn't mixed with bf16.
bool mha_check_data_types(const multihead_attention_layer_parameters& layer) {
  bool has_other_type = false, has_fp16 = false, has_bf16 = false;
  const auto check_type = [&](const VELTNDArrayDescriptor& descriptor) {
    if (!descriptor.data) return;
    if (!is_floating(descriptor.data_type)) has_other_type = true;
    if (descriptor.data_type == VELTDataTypeFloat16) has_fp16 = true;
    if (descriptor.data_type == VELTDataTypeBFloat16) has_bf16 = true;
  };
  for (const auto* projection : {&layer.query, &layer.key, &layer.value, &layer.output}) {
    check_type(projection->target_desc);
    check_type(projection->weights);
    check_type(projection->bias);
  }
  check_type(layer.key_attn_bias);
  check_type(layer.value_attn_bias);
  const bool mixes_16_bit_types = has_fp16 && has_bf16;
  if (!has_other_type && !mixes_16_bit_types) return true;
  return report_failure<false>(
      "VELT Multihead Attention Create: fp16 and bf16 may not be mixed or unsupported data type");
}

bool load_view(const VELTNDArrayDescriptor& descriptor, view& tensor) {
  if (ndarray_to_canonical(descriptor, tensor) != 0) return false;
  if (element_count(tensor) > 0) return true;
  return log_error("VELT Multihead Attention Create: a tensor has no elements");
}

// Converts the descriptors of the inputs, the output and all weights to views, and checks their numbers of dimensions.
// `target_desc` describes the input of a projection, but for the output projection its result.
bool load_tensors(const multihead_attention_layer_parameters& layer, multihead_attention_filter& filter) {
  const auto load_projection = [](const multihead_attention_projection& projection, view& target, view& weights) {
    return load_view(projection.target_desc, target) && load_view(projection.weights, weights);
  };
  if (!load_projection(layer.query, filter.query.input, filter.query.weights) ||
      !load_projection(layer.key, filter.key.input, filter.key.weights) ||
      !load_projection(layer.value, filter.value.input, filter.value.weights) ||
      !load_projection(layer.output, filter.output, filter.output_weights))
    return false;
  return check_rank("layer_params->query.target_desc", filter.query.input, 2) &&
         check_rank("layer_params->key.target_desc", filter.key.input, 2) &&
         check_rank("layer_params->query.weights", filter.query.weights, 3) &&
         check_rank("layer_params->key.weights", filter.key.weights, 3) &&
         check_rank("layer_params->value.weights", filter.value.weights, 3);
}

// Whether the tensors have matching sizes. `d_model` is the number of columns of the query input and of the layer's
// output. `k_dim` and `v_dim` are those of the key and value inputs. Each head has keys with `d_key` columns, and
// values with `d_value` columns. Logs the first error.
bool check_shapes(const multihead_attention_filter& filter) {
  const size_t d_model = filter.query.input.size[1], heads = filter.heads;
  const size_t k_dim = filter.key.input.size[1], d_key = filter.key.columns();
  const size_t v_dim = filter.value.input.size[1], d_value = filter.value.columns();
  const size_t output_columns = checked_mul(heads, d_value).value_or(0);
  return mha_check_shape("layer_params->query.weights", "(d_model, d_key, num_heads)", filter.query.weights,
                         {d_model, d_key, heads}) &&
         mha_check_shape("layer_params->key.target_desc", "(source_length, k_dim)", filter.key.input,
                         {filter.source_length, k_dim}) &&
         mha_check_shape("layer_params->key.weights", "(k_dim, d_key, num_heads)", filter.key.weights,
                         {k_dim, d_key, heads}) &&
         mha_check_shape("layer_params->value.target_desc", "(source_length, v_dim)", filter.value.input,
                         {filter.source_length, v_dim}) &&
         mha_check_shape("layer_params->value.weights", "(v_dim, d_value, num_heads)", filter.value.weights,
                         {v_dim, d_value, heads}) &&
         mha_check_shape("layer_params->output.target_desc", "(target_length, d_model)", filter.output,
                         {filter.target_length, d_model}) &&
         mha_check_shape("layer_params->output.weights", "(num_heads*d_value, d_model)", filter.output_weights,
                         {output_columns, d_model});
}

// Loads a tensor that the caller may omit. Then `tensor` stays empty.
bool load_optional_tensor(const VELTNDArrayDescriptor& descriptor, view& tensor, const char* name, const char* shape,
                          std::initializer_list<size_t> expected_sizes) {
  if (!descriptor.data) return true;
  return load_view(descriptor, tensor) && mha_check_shape(name, shape, tensor, expected_sizes);
}

// Loads the additional key and value of each head.
bool load_extra_key_and_value(const multihead_attention_layer_parameters& layer, multihead_attention_filter& filter) {
  const bool has_key = layer.key_attn_bias.data, has_value = layer.value_attn_bias.data;
  if (has_key != has_value)
    return log_error(
        "VELT Multihead Attention Create: layer_params->key_attn_bias.data and layer_params->value.attn_bias.data must "
        "both be NULL or must both be not NULL");
  return load_optional_tensor(layer.key_attn_bias, filter.extra_key, "layer_params->key_attn_bias",
                              "(d_key, num_heads)", {filter.key.columns(), filter.heads}) &&
         load_optional_tensor(layer.value_attn_bias, filter.extra_value, "layer_params->value_attn_bias",
                              "(d_value, num_heads)", {filter.value.columns(), filter.heads});
}

bool load_biases(const multihead_attention_layer_parameters& layer, multihead_attention_filter& filter) {
  const size_t d_key = filter.key.columns(), d_value = filter.value.columns(), d_model = filter.query.input.size[1];
  return load_optional_tensor(layer.query.bias, filter.query.bias, "layer_params->query.bias", "(d_key, num_heads)",
                              {d_key, filter.heads}) &&
         load_optional_tensor(layer.key.bias, filter.key.bias, "layer_params->key.bias", "(d_key, num_heads)",
                              {d_key, filter.heads}) &&
         load_optional_tensor(layer.value.bias, filter.value.bias, "layer_params->value.bias", "(d_value, num_heads)",
                              {d_value, filter.heads}) &&
         load_optional_tensor(layer.output.bias, filter.output_bias, "layer_params->output.bias", "(d_model)",
                              {d_model});
}

// --- Types of intermediate results -----------------------------------------------------------------------------

// Returns the type of a product that is computed with 16-bit sums: the type of both operands, or fp32 if they differ or
// don't have 16 bits.
VELTDataType choose_product_type(VELTDataType a, VELTDataType b) {
  if (is_fp16_or_bf16(a) && a == b) return a;
  return VELTDataTypeFloat32;
}

void choose_intermediate_types(multihead_attention_filter& filter) {
  const bool has_16_bit_sums = accumulates_in_16_bits(filter.parameters);
  for (head_projection* projection : {&filter.query, &filter.key, &filter.value}) {
    projection->output_type = VELTDataTypeFloat32;
    if (has_16_bit_sums)
      projection->output_type = choose_product_type(projection->input.data_type, projection->weights.data_type);
  }
  filter.score_type = choose_product_type(filter.query.output_type, filter.key.output_type);
  filter.head_type = choose_product_type(filter.value.output_type, filter.score_type);
}

bool check_product_types(const multihead_attention_filter& filter) {
  const auto is_supported = [](const head_projection& projection) {
    return supports_contraction_types(projection.input.data_type, projection.weights.data_type, projection.output_type);
  };
  const bool supports_output = supports_contraction_types(filter.head_type, filter.output_weights.data_type,
                                                          filter.output.data_type);
  if (is_supported(filter.query) && is_supported(filter.key) && is_supported(filter.value) && supports_output)
    return true;
  return log_error("Data type combination not supported");
}

// Whether the rows and columns of some weights have constant strides, which only some layouts guarantee.
bool check_weight_layout(const char* name, const VELTNDArrayDescriptor& weights) {
  const VELTDataLayout layout = weights.layout;
  const bool has_constant_strides = layout == VELTDataLayout3DLastMajor || layout == VELTDataLayout3DFirstMajor ||
                                    layout == VELTDataLayoutHeadsInterleaved3D || layout == VELTDataLayoutImageCHW;
  if (has_constant_strides) return true;
  return log_error("VELT Multihead Attention Create: Unsupported layout for %s", name);
}

// Sets `workspace_bytes`, the size of the workspace that callers have to provide: it holds the projected queries, keys
// and values, the attention weights of a head, and the outputs of all heads. Returns false after logging an error if
// the layer is too large.
bool set_workspace_size(multihead_attention_filter& filter) {
  constexpr size_t max_size = size_t{1} << 19;           // up to this size, no sum of tensor sizes overflows
  for (const size_t size :
       {filter.target_length, filter.key_count(), filter.heads, filter.key.columns(), filter.value.columns()})
    if (size > max_size) return log_error("VELT Multihead Attention Create: the layer is too large");
  // A product computes either all heads or a single one.
  const auto get_product_bytes = [&](attention_tensor tensor, const head_projection& projection) {
    const size_t bytes = filter.bytes_per_item(tensor);
    return projection.merges_heads ? bytes : bytes / filter.heads;
  };
  const size_t projection_bytes = get_product_bytes(projected_queries, filter.query) +
                                  get_product_bytes(projected_keys, filter.key) +
                                  get_product_bytes(projected_values, filter.value);
  const size_t weight_bytes_per_head = filter.bytes_per_item(attention_weights) / filter.heads;
  filter.workspace_bytes = projection_bytes + weight_bytes_per_head + filter.bytes_per_item(head_outputs);
  return true;
}

// Creates a dropout layer for the attention weights of a head, if the attention layer has dropout.
bool create_dropout(const multihead_attention_layer_parameters& layer, multihead_attention_filter& filter) {
  if (!(layer.dropout > 0)) return true;
  dropout_layer_parameters dropout{};
  dropout.i_desc.layout = VELTDataLayout2DLastMajor;
  dropout.i_desc.data_type = filter.score_type;
  dropout.i_desc.size[0] = filter.target_length;
  dropout.i_desc.size[1] = filter.key_count();
  dropout.o_desc = dropout.i_desc;
  dropout.rate = layer.dropout;
  dropout.seed = layer.seed;
  filter.dropout = create_dropout_filter(&dropout, &filter.parameters);
  return filter.dropout;
}

// Sets all members of a new layer from the parameters of the caller. Returns false after logging an error if the
// parameters are invalid. Later steps read members that earlier ones have set. For example, `key_count()` is only
// correct after `load_extra_key_and_value`.
bool initialize_filter(const multihead_attention_layer_parameters& layer, multihead_attention_filter& filter) {
  if (!load_tensors(layer, filter)) return false;
  filter.heads = filter.query.weights.size[2];
  filter.target_length = filter.query.input.size[0];
  filter.source_length = filter.key.input.size[0];
  filter.adds_zero_key = layer.add_zero_attn;
  if (!check_shapes(filter) || !load_extra_key_and_value(layer, filter) || !mha_check_data_types(layer) ||
      !load_biases(layer, filter) || !check_weight_layout("query.weights", layer.query.weights) ||
      !check_weight_layout("key.weights", layer.key.weights) ||
      !check_weight_layout("value.weights", layer.value.weights))
    return false;
  for (head_projection* projection : {&filter.query, &filter.key, &filter.value}) {
    const view& weights = projection->weights;
    const bool are_heads_adjacent =
        weights.stride[2] == weights.stride[1] * static_cast<ptrdiff_t>(projection->columns());
    // A single product computes all heads if their weights form one matrix, unless the caller has ruled this out.
    projection->merges_heads = are_heads_adjacent && !(filter.parameters.flags & computes_heads_separately);
  }
  choose_intermediate_types(filter);
  return check_product_types(filter) && set_workspace_size(filter) && create_dropout(layer, filter);
}

const multihead_attention_filter& as_attention(const filter_record& record) {
  return static_cast<const multihead_attention_filter&>(record);
}

// Returns a descriptor of the layer's dropout rate, through which callers can change it. The rate belongs to the
// dropout layer that this layer contains. Returns an empty descriptor after logging an error if there is none.
VELTNDArrayDescriptor get_dropout_rate_pointer(filter_record& record, VELTPointerTarget target) {
  const multihead_attention_filter& filter = as_attention(record);
  if (target != VELTPointerTargetDropoutRate) {
    report_failure("VELT MULTIHEAD ATTENTION GetPointer: Unsupported target %d", static_cast<int>(target));
    return {};
  }
  if (!filter.dropout) {
    report_failure(
        "VELT MULTIHEAD ATTENTION GetPointer: Layer was created with dropout=0.0, cannot return pointer to dropout "
        "value.");
    return {};
  }
  return dropout_family.get_pointer(*filter.dropout, target);
}

}  // namespace

const filter_functions multihead_attention_family = {
    .destroy =
        [](filter_record* f) { multihead_attention_filter_destroy(static_cast<multihead_attention_filter*>(f)); },
    .state_size = [](const filter_record& f) {
      return as_attention(f).dropout ? dropout_family.state_size(*as_attention(f).dropout) : 0;
    },
    .get_state = [](const filter_record& f, void* state) {
      return as_attention(f).dropout ? dropout_family.get_state(*as_attention(f).dropout, state) : 0;
    },
    .set_state = [](filter_record& f, const void* state) {
      return as_attention(f).dropout ? dropout_family.set_state(*as_attention(f).dropout, state) : 0;
    },
    .get_pointer = get_dropout_rate_pointer,
    .log_call = [](const filter_record& f, const filter_call&,
                   const char*) { log_multihead_attention_parameters(as_attention(f)); },
};

multihead_attention_filter* multihead_attention_filter_create(const multihead_attention_layer_parameters& layer,
                                                              const filter_parameters* parameters) {
  void* const memory = filter_alloc(parameters, sizeof(multihead_attention_filter));
  if (!memory) return nullptr;
  auto* const filter = new (memory) multihead_attention_filter{};
  filter->type = filter_type::multihead_attention;
  if (parameters) filter->parameters = *parameters;
  if (initialize_filter(layer, *filter)) return filter;
  multihead_attention_filter_destroy(filter);
  return nullptr;
}

void multihead_attention_filter_destroy(multihead_attention_filter* filter) {
  if (filter) free_filter<dropout_filter>(filter->dropout);
  free_filter<multihead_attention_filter>(filter);
}

void log_multihead_attention_parameters(const multihead_attention_filter& filter) {
  log_verbose_message(text<256>("VELT MULTIHEAD ATTENTION PARAMETERS: -multihead %zu -TSL %zu -SSL %zu -dm %zu -dk %zu "
                                "-dv %zu%s",
                                filter.heads, filter.target_length, filter.source_length, filter.query.input.size[1],
                                filter.key.columns(), filter.value.columns(),
                                filter.adds_zero_key ? " -add_zero_attn" : "")
                          .c_str());
}

VELTDataType multihead_attention_filter::tensor_type(attention_tensor tensor) const {
  switch (tensor) {
    case head_outputs: return head_type;
    case projected_values: return value.output_type;
    case projected_keys: return key.output_type;
    case projected_queries: return query.output_type;
    default: return score_type;
  }
}

std::pair<size_t, size_t> multihead_attention_filter::slot_size(attention_tensor tensor) const {
  switch (tensor) {
    case head_outputs: return {target_length, value.columns()};
    case projected_values: return {key_count(), value.columns()};
    case projected_keys: return {key_count(), key.columns()};
    case projected_queries: return {target_length, key.columns()};
    default: return {target_length, key_count()};
  }
}

size_t multihead_attention_filter::elements_per_item(attention_tensor tensor) const {
  const auto [positions, columns] = slot_size(tensor);
  return heads * positions * columns;
}

size_t multihead_attention_filter::bytes_per_item(attention_tensor tensor) const {
  if (!dropout && (tensor == dropped_attention || tensor == dropout_states)) return 0;
  if (tensor == dropout_states) return heads * sizeof(dropout_filter::streams);
  return elements_per_item(tensor) * element_bytes(tensor_type(tensor));
}

size_t multihead_attention_filter::cache_bytes_per_item() const {
  size_t bytes = 0;
  for (size_t tensor = 0; tensor < attention_tensor_count; ++tensor)
    bytes += bytes_per_item(static_cast<attention_tensor>(tensor));
  return bytes;
}

}  // namespace velt
