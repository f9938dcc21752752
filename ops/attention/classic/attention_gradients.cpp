#include "ops/attention/classic/attention_gradients.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "ops/data_movement/classic/copy_filter.h"

#include <algorithm>

namespace velt {
namespace {


bool load_delta(const VELTNDArrayDescriptor& delta, const view& of, view& tensor) {
  if (delta.data && is_floating(delta.data_type) && ndarray_to_canonical(delta, tensor) == 0 && same_sizes(tensor, of))
    return true;
  return log_error("Multihead Attention Backward: a gradient is missing, or is not shaped like its tensor");
}

bool load_side(const multihead_attention_projection* delta, const view& input, const view& weights, const view& bias,
               side_gradients& side) {
  if (!delta) return log_error("Multihead Attention Backward: the gradients of all four projections must be given");
  return load_delta(delta->target_desc, input, side.input) && load_delta(delta->weights, weights, side.weights) &&
         (!delta->bias.data || load_delta(delta->bias, bias, side.bias));
}

// A layer without a bias can tell what the gradient of one would be.
view bias_shape(const head_projection& p) {
  view shape;
  shape.rank = 2;
  shape.size[0] = p.columns();
  shape.size[1] = p.weights.size[2];
  return shape;
}

}  // namespace

bool load_gradients(const multihead_attention_filter& f, const attention_gradients& g, all_gradients& all) {
  view output_bias;
  output_bias.rank = 1;
  output_bias.size[0] = f.output.size[1];
  if (!load_side(g.query, f.query.input, f.query.weights, bias_shape(f.query), all.query) ||
      !load_side(g.key, f.key.input, f.key.weights, bias_shape(f.key), all.key) ||
      !load_side(g.value, f.value.input, f.value.weights, bias_shape(f.value), all.value) ||
      !load_side(g.output, f.output, f.output_weights, output_bias, all.output))
    return false;
  if ((g.key_extra || g.value_extra) && !f.key_extra.data)
    return log_error("Multihead Attention Backward: the layer has no key_attn_bias and no value_attn_bias");
  return (!g.key_extra || load_delta(*g.key_extra, f.key_extra, all.key_extra)) &&
         (!g.value_extra || load_delta(*g.value_extra, f.value_extra, all.value_extra));
}

void clear_sum(const view& sum, const VELTNDArrayDescriptor* delta) {
  if (sum.data && !accumulates(delta)) canonical_zero_fill(sum, sum.data);
}

void zero_gradients(const attention_gradients& g, const all_gradients& all) {
  for (const auto& [of, side] : {std::pair{g.query, &all.query}, {g.key, &all.key}, {g.value, &all.value},
                                 {g.output, &all.output}}) {
    clear_sum(side->weights, &of->weights);
    clear_sum(side->bias, &of->bias);
  }
  clear_sum(all.key_extra, g.key_extra);
  clear_sum(all.value_extra, g.value_extra);
}

std::optional<size_t> backward_workspace_size(const multihead_attention_filter& f, const all_gradients& g,
                                              size_t batch_size) {
  const bool narrow = keeps_narrow_sums(f.parameters);
  const auto type_if = [&](bool is_narrow, VELTDataType type) { return narrow && is_narrow ? type : fp32; };
  const VELTDataType weights = f.output_weights.data_type;
  const VELTDataType heads = type_if(is_fp16_or_bf16(weights) && weights == g.output.weights.data_type, weights),
                     scores = type_if(heads == f.value.type, heads), values = type_if(heads == f.score_type, heads),
                     keys = type_if(scores == f.query.type, scores), queries = type_if(scores == f.key.type, scores);
  const size_t length = f.target_length, all_keys = f.all_keys();
  const auto matrix_bytes = [&](const head_projection& p, size_t positions, VELTDataType type) {
    return positions * p.columns() * (p.all_heads ? f.heads : 1) * element_bytes(type);
  };
  size_t bytes = length * f.value.columns() * f.heads * element_bytes(heads) +
                 length * all_keys * element_bytes(scores) + matrix_bytes(f.value, all_keys, values) +
                 matrix_bytes(f.key, all_keys, keys) + matrix_bytes(f.query, length, queries);
  const void* counted[2] = {};
  for (const auto& [p, delta] :
       {std::pair{&f.value, &g.value.input}, {&f.key, &g.key.input}, {&f.query, &g.query.input}}) {
    if (narrow || p->all_heads || delta->data_type == fp32 || std::ranges::find(counted, delta->data) != counted + 2)
      continue;
    (counted[0] ? counted[1] : counted[0]) = delta->data;
    bytes += element_count(*delta) * sizeof(float);
  }
  return checked_mul(bytes, batch_size);
}

gradient_sum::gradient_sum(const char* name, const VELTNDArrayDescriptor& delta, const view& tensor, size_t batch_size,
                           size_t item_stride, const filter_parameters& parameters, bool is_still_read)
    : name_(name),
      delta_(delta),
      batch_size_(batch_size),
      delta_stride_(item_stride),
      is_direct_(!is_still_read && tensor.data_type == fp32 && (tensor.stride[0] == 1 || tensor.stride[1] == 1)),
      has_begun_(is_direct_ && accumulates(&delta)),
      item_stride_(is_direct_ ? item_stride : element_count(tensor)),
      memory_(parameters, is_direct_ ? 0 : checked_mul(batch_size, item_stride_), sizeof(float)),
      tensor_(tensor) {
  if (is_direct_) return;
  tensor_.data_type = fp32;
  tensor_.data = memory_.data;
  ptrdiff_t stride = 1;
  for (size_t k = 0; k < tensor.rank; stride *= static_cast<ptrdiff_t>(tensor.size[k++])) tensor_.stride[k] = stride;
}

int gradient_sum::finish() const {
  if (is_direct_) return 0;
  VELTNDArrayDescriptor own{};
  own.layout = tensor_.rank == 2 ? VELTDataLayout2DLastMajor : VELTDataLayout3DLastMajor;
  own.data_type = fp32;
  own.data = tensor_.data;
  std::copy_n(tensor_.size, tensor_.rank, own.size);
  const text<64> title("%s_copy_out", name_), from("%s_shadow", name_);
  copysum_filter* const copy = create_copysum_filter(title.c_str(), from.c_str(), "*", name_, "*", &own, 1,
                                                     accumulates(&delta_) ? 1 : 0, &delta_, &memory_.parameters);
  if (!copy) return -1;
  const int status = apply_copysum_filter(*copy, batch_size_, own.data, item_stride_, delta_.data, delta_stride_);
  destroy_copysum_filter(copy);
  return status;
}

}  // namespace velt
