#include "ops/attention/classic/attention_filter.h"

#include "foundation/element.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "ops/matmul/classic/contraction.h"

#include <algorithm>
#include <new>

namespace velt {
namespace {

constexpr VELTFlags separate_heads = 1 << 18;            // flag: compute a separate product for each head

// --- Checks of the layer's description -----------------------------------------------------------------------

struct named_view {
  const char* name;
  const char* shape;
  const view& tensor;
};

bool check_rank(const char* name, const view& tensor, size_t rank) {
  return tensor.rank == rank ||
         log_error("VELT Multihead Attention Create: Expected %s to have exactly %zu dimensions, but it has %zu\n",
                   name, rank, tensor.rank);
}

bool mha_check_shape(const named_view& checked, std::initializer_list<size_t> expected) {
  const auto& [name, shape, tensor] = checked;
  if (std::equal(tensor.size, tensor.size + tensor.rank, expected.begin(), expected.end())) return true;
  text<400> message("VELT Multihead Attention Create: Expected %s to have shape %s = (", name, shape);
  const auto append_sizes = [&](const size_t* size, size_t count) {
    for (size_t i = 0; i < count; ++i) message.append("%s%zu", i ? ", " : "", size[i]);
  };
  append_sizes(expected.begin(), expected.size());
  message.append(") but has actual shape (");
  append_sizes(tensor.size, tensor.rank);
  return log_error("%s)\n", message.c_str());
}

bool mha_check_data_types(const multihead_attention_layer_parameters& layer) {
  bool has_valid_types = true, has_fp16 = false, has_bf16 = false;
  const auto check_data_type = [&](const VELTNDArrayDescriptor& d) {
    if (!d.data) return;
    has_valid_types = has_valid_types && is_floating(d.data_type);
    has_fp16 = has_fp16 || d.data_type == VELTDataTypeFloat16;
    has_bf16 = has_bf16 || d.data_type == VELTDataTypeBFloat16;
  };
  for (const auto* p : {&layer.query, &layer.key, &layer.value, &layer.output})
    for (const auto* d : {&p->target_desc, &p->weights, &p->bias}) check_data_type(*d);
  check_data_type(layer.key_attn_bias);
  check_data_type(layer.value_attn_bias);
  return (has_valid_types && !(has_fp16 && has_bf16)) ||
         report_failure<false>(
             "VELT Multihead Attention Create: fp16 and bf16 may not be mixed or unsupported data type");
}

bool load_view(const VELTNDArrayDescriptor& descriptor, view& tensor) {
  return ndarray_to_canonical(descriptor, tensor) == 0 &&
         (element_count(tensor) > 0 || log_error("VELT Multihead Attention Create: a tensor has no elements"));
}

bool load_tensors(const multihead_attention_layer_parameters& layer, multihead_attention_filter& f) {
  const auto load_projection = [](const multihead_attention_projection& p, view& target, view& weights) {
    return load_view(p.target_desc, target) && load_view(p.weights, weights);
  };
  if (!load_projection(layer.query, f.query.input, f.query.weights) ||
      !load_projection(layer.key, f.key.input, f.key.weights) ||
      !load_projection(layer.value, f.value.input, f.value.weights) ||
      !load_projection(layer.output, f.output, f.output_weights))
    return false;
  return check_rank("layer_params->query.target_desc", f.query.input, 2) &&
         check_rank("layer_params->key.target_desc", f.key.input, 2) &&
         check_rank("layer_params->query.weights", f.query.weights, 3) &&
         check_rank("layer_params->key.weights", f.key.weights, 3) &&
         check_rank("layer_params->value.weights", f.value.weights, 3);
}

bool check_shapes(const multihead_attention_filter& f) {
  const size_t d_model = f.query.input.size[1], k_dim = f.key.input.size[1], d_key = f.key.columns(),
               v_dim = f.value.input.size[1], d_value = f.value.columns(), heads = f.heads;
  const auto width = checked_mul(heads, d_value);
  return mha_check_shape({"layer_params->query.weights", "(d_model, d_key, num_heads)", f.query.weights},
                         {d_model, d_key, heads}) &&
         mha_check_shape({"layer_params->key.target_desc", "(source_length, k_dim)", f.key.input},
                         {f.source_length, k_dim}) &&
         mha_check_shape({"layer_params->key.weights", "(k_dim, d_key, num_heads)", f.key.weights},
                         {k_dim, d_key, heads}) &&
         mha_check_shape({"layer_params->value.target_desc", "(source_length, v_dim)", f.value.input},
                         {f.source_length, v_dim}) &&
         mha_check_shape({"layer_params->value.weights", "(v_dim, d_value, num_heads)", f.value.weights},
                         {v_dim, d_value, heads}) &&
         mha_check_shape({"layer_params->output.target_desc", "(target_length, d_model)", f.output},
                         {f.target_length, d_model}) &&
         mha_check_shape({"layer_params->output.weights", "(num_heads*d_value, d_model)", f.output_weights},
                         {width.value_or(0), d_model});
}

// Loads the biases, and the additional key and value. Tensors that the caller hasn't provided stay empty.
bool load_biases(const multihead_attention_layer_parameters& layer, multihead_attention_filter& f) {
  if (!layer.key_attn_bias.data != !layer.value_attn_bias.data)
    return log_error(
        "VELT Multihead Attention Create: layer_params->key_attn_bias.data and layer_params->value.attn_bias.data must "
        "both be NULL or must both be not NULL");
  const size_t d_key = f.key.columns(), d_value = f.value.columns(), d_model = f.query.input.size[1];
  const auto load_bias = [&](const VELTNDArrayDescriptor& d, view& tensor, const char* name, const char* shape,
                             std::initializer_list<size_t> sizes) {
    return !d.data || (load_view(d, tensor) && mha_check_shape({name, shape, tensor}, sizes));
  };
  return load_bias(layer.key_attn_bias, f.extra_key, "layer_params->key_attn_bias", "(d_key, num_heads)",
                   {d_key, f.heads}) &&
         load_bias(layer.value_attn_bias, f.extra_value, "layer_params->value_attn_bias", "(d_value, num_heads)",
                   {d_value, f.heads}) &&
         mha_check_data_types(layer) &&
         load_bias(layer.query.bias, f.query.bias, "layer_params->query.bias", "(d_key, num_heads)",
                   {d_key, f.heads}) &&
         load_bias(layer.key.bias, f.key.bias, "layer_params->key.bias", "(d_key, num_heads)", {d_key, f.heads}) &&
         load_bias(layer.value.bias, f.value.bias, "layer_params->value.bias", "(d_value, num_heads)",
                   {d_value, f.heads}) &&
         load_bias(layer.output.bias, f.output_bias, "layer_params->output.bias", "(d_model)", {d_model});
}

// --- Types of intermediate results -----------------------------------------------------------------------------

void choose_intermediate_types(multihead_attention_filter& f) {
  constexpr VELTDataType fp32 = VELTDataTypeFloat32;
  const bool fp16_sums = accumulates_in_16_bits(f.parameters);
  for (head_projection* p : {&f.query, &f.key, &f.value})
    p->output_type = fp16_sums && is_fp16_or_bf16(p->input.data_type) && p->input.data_type == p->weights.data_type
                         ? p->input.data_type
                         : fp32;
  f.score_type =
      is_fp16_or_bf16(f.query.output_type) && f.query.output_type == f.key.output_type ? f.query.output_type : fp32;
  f.head_type =
      is_fp16_or_bf16(f.value.output_type) && f.value.output_type == f.score_type ? f.value.output_type : fp32;
}

bool check_product_types(const multihead_attention_filter& f) {
  const auto is_supported = [](const view& a, const view& b, VELTDataType out) {
    return supports_contraction_types(a.data_type, b.data_type, out);
  };
  view heads;
  heads.data_type = f.head_type;
  return (is_supported(f.query.input, f.query.weights, f.query.output_type) &&
          is_supported(f.key.input, f.key.weights, f.key.output_type) &&
          is_supported(f.value.input, f.value.weights, f.value.output_type) &&
          is_supported(heads, f.output_weights, f.output.data_type)) ||
         log_error("Data type combination not supported");
}

// Whether the rows and columns of the weights have constant strides, which only some layouts guarantee.
bool check_weight_layouts(const multihead_attention_layer_parameters& layer) {
  const auto check_layout = [](const char* name, VELTDataLayout layout) {
    return layout == VELTDataLayout3DLastMajor || layout == VELTDataLayout3DFirstMajor ||
           layout == VELTDataLayoutHeadsInterleaved3D || layout == VELTDataLayoutImageCHW ||
           log_error("VELT Multihead Attention Create: Unsupported layout for %s", name);
  };
  return check_layout("query.weights", layer.query.weights.layout) &&
         check_layout("key.weights", layer.key.weights.layout) &&
         check_layout("value.weights", layer.value.weights.layout);
}

// Sets `workspace_bytes`. Returns false after logging an error if the layer is too large.
bool set_workspace_size(multihead_attention_filter& f) {
  constexpr size_t max_size = size_t{1} << 19;           // up to this size, no sum of slot sizes overflows
  for (const size_t size : {f.target_length, f.key_count(), f.heads, f.key.columns(), f.value.columns()})
    if (size > max_size) return log_error("VELT Multihead Attention Create: the layer is too large");
  const auto head_bytes = [&](attention_slot slot, bool all_heads) {
    return f.slot_bytes_per_item(slot) / (all_heads ? 1 : f.heads);
  };
  f.workspace_bytes = head_bytes(projected_queries, f.query.merges_heads) +
                      head_bytes(projected_keys, f.key.merges_heads) +
                      head_bytes(projected_values, f.value.merges_heads) + head_bytes(attention_weights, false) +
                      f.slot_bytes_per_item(head_outputs);
  return true;
}

// Creates a dropout layer for the attention weights of a head, if the attention layer has dropout.
bool create_dropout(const multihead_attention_layer_parameters& layer, multihead_attention_filter& f) {
  if (!(layer.dropout > 0)) return true;
  dropout_layer_parameters dropout{};
  dropout.i_desc.layout = VELTDataLayout2DLastMajor;
  dropout.i_desc.data_type = f.score_type;
  dropout.i_desc.size[0] = f.target_length;
  dropout.i_desc.size[1] = f.key_count();
  dropout.o_desc = dropout.i_desc;
  dropout.rate = layer.dropout;
  dropout.seed = layer.seed;
  f.dropout = create_dropout_filter(&dropout, &f.parameters);
  return f.dropout;
}

bool initialize_filter(const multihead_attention_layer_parameters& layer, multihead_attention_filter& f) {
  if (!load_tensors(layer, f)) return false;
  f.heads = f.query.weights.size[2];
  f.target_length = f.query.input.size[0];
  f.source_length = f.key.input.size[0];
  f.adds_zero_key = layer.add_zero_attn;
  if (!check_shapes(f) || !load_biases(layer, f) || !check_weight_layouts(layer)) return false;
  for (head_projection* p : {&f.query, &f.key, &f.value})
    p->merges_heads = !(f.parameters.flags & separate_heads) &&
                      p->weights.stride[2] == p->weights.stride[1] * static_cast<ptrdiff_t>(p->columns());
  choose_intermediate_types(f);
  return check_product_types(f) && set_workspace_size(f) && create_dropout(layer, f);
}

const multihead_attention_filter& as_attention(const filter_record& record) {
  return static_cast<const multihead_attention_filter&>(record);
}

VELTNDArrayDescriptor get_dropout_rate_pointer(filter_record& record, VELTPointerTarget target) {
  const multihead_attention_filter& filter = as_attention(record);
  if (target == VELTPointerTargetDropoutRate && filter.dropout)
    return dropout_family.get_pointer(*filter.dropout, target);
  if (target != VELTPointerTargetDropoutRate)
    report_failure("VELT MULTIHEAD ATTENTION GetPointer: Unsupported target %d", static_cast<int>(target));
  else
    report_failure(
        "VELT MULTIHEAD ATTENTION GetPointer: Layer was created with dropout=0.0, cannot return pointer to dropout "
        "value.");
  return {};
}

}  // namespace

const filter_family multihead_attention_family = {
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

void log_multihead_attention_parameters(const multihead_attention_filter& f) {
  log_when_dumping(text<256>("VELT MULTIHEAD ATTENTION PARAMETERS: -multihead %zu -TSL %zu -SSL %zu -dm %zu -dk %zu "
                             "-dv %zu%s",
                             f.heads, f.target_length, f.source_length, f.query.input.size[1], f.key.columns(),
                             f.value.columns(), f.adds_zero_key ? " -add_zero_attn" : "")
                       .c_str());
}

VELTDataType multihead_attention_filter::slot_type(attention_slot slot) const {
  switch (slot) {
    case head_outputs: return head_type;
    case projected_values: return value.output_type;
    case projected_keys: return key.output_type;
    case projected_queries: return query.output_type;
    default: return score_type;
  }
}

std::pair<size_t, size_t> multihead_attention_filter::slot_size(attention_slot slot) const {
  switch (slot) {
    case head_outputs: return {target_length, value.columns()};
    case projected_values: return {key_count(), value.columns()};
    case projected_keys: return {key_count(), key.columns()};
    case projected_queries: return {target_length, key.columns()};
    default: return {target_length, key_count()};
  }
}

size_t multihead_attention_filter::slot_elements_per_item(attention_slot slot) const {
  const auto [positions, columns] = slot_size(slot);
  return heads * positions * columns;
}

size_t multihead_attention_filter::slot_bytes_per_item(attention_slot slot) const {
  if (!dropout && (slot == dropped_attention || slot == dropout_states)) return 0;
  if (slot == dropout_states) return heads * sizeof(dropout_filter::streams);
  return slot_elements_per_item(slot) * element_bytes(slot_type(slot));
}

size_t multihead_attention_filter::cache_bytes_per_item() const {
  size_t bytes = 0;
  for (size_t slot = 0; slot < attention_slot_count; ++slot)
    bytes += slot_bytes_per_item(static_cast<attention_slot>(slot));
  return bytes;
}

}  // namespace velt
