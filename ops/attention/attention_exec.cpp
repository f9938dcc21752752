// A whole attention block in half precision: output = input + projection(attention(normalised input)). Every item of
// the batch is computed by one thread, 64 rows at a time, with its queries, keys and values in a slot of scratch
// memory.
#include "foundation/thread_scratch.h"
#include "kernels/gemm/matrix.h"
#include "ops/attention/executors.h"
#include "ops/attention/panels.h"
#include "ops/attention/records.h"
#include "platform/parallel.h"

#include <algorithm>
#include <cstring>

namespace velt {
namespace {

struct attention_block {
  attention_params params;
  view out, scratch, input;
  const half *norm_scale, *bias, *weights, *out_bias, *out_weights, *cos, *sin;

  size_t rows() const { return input.size[input.rank - 2]; }
  size_t features() const { return input.size[input.rank - 1]; }
  size_t width() const { return params.heads * params.head_dim; }      // of queries, keys and values
  bool has(uint64_t flag) const { return params.flags & flag; }
  size_t gates() const { return has(attention_params::gate) ? params.heads : 0; }
  bool rotates() const { return has(attention_params::rotate_query | attention_params::rotate_key); }
};

bool has_rows(const view& v) {
  return v.rank >= 3 && v.stride[v.rank - 1] == 1;
}

// False when an operand is missing or smaller than the parameters say.
bool load(const OpCall& call, attention_block& b) {
  const auto shape = [&](size_t i) {
    view v = make_tensor_shape_view(call.context, get_op_tensor(call.context, call.op, i));
    v.data = call.data(i);
    return v;
  };
  const view params = shape(2);
  if (!params.data || element_count(params) < sizeof b.params || params.stride[0] != 1) return false;
  std::memcpy(&b.params, params.data, sizeof b.params);
  b.out = shape(0), b.scratch = shape(1), b.input = shape(3);
  if (!has_rows(b.out) || !has_rows(b.input) || !same_sizes(b.out, b.input) || !b.out.data || !b.input.data)
    return false;
  constexpr size_t most = 1 << 20;
  if (b.params.heads == 0 || b.params.heads >= most || b.params.head_dim == 0 || b.params.head_dim >= most)
    return false;

  const size_t features = b.features(), width = b.width(), columns = 3 * width + b.gates();
  const auto slot = attention_slot(b.rows(), std::max(width, features), b.params.heads);
  if (!slot || b.scratch.rank != 2 || b.scratch.size[0] == 0 || b.scratch.size[1] < *slot || b.scratch.stride[1] != 1 ||
      (b.scratch.size[0] > 1 && static_cast<size_t>(b.scratch.stride[0]) < *slot))
    return false;
  // Constants are packed.
  const auto load_constant = [&](size_t i, const half*& data, size_t elements) {
    const view v = shape(i);
    data = static_cast<const half*>(v.data);
    return data && element_count(v) >= elements && spanned_elements(v) >= elements;
  };
  const size_t angles = align_up<size_t>(b.rows(), 32) * b.params.head_dim;
  return load_constant(4, b.norm_scale, features) && load_constant(5, b.bias, columns) &&
         load_constant(6, b.weights, columns * features) && load_constant(7, b.out_bias, features) &&
         load_constant(8, b.out_weights, width * features) &&
         (!b.rotates() || (call.input_count() >= 9 && b.params.head_dim % 2 == 0 && load_constant(9, b.cos, angles) &&
                           load_constant(10, b.sin, angles)));
}

// One item of the batch.
class attention_item {
 public:
  attention_item(const attention_block& block, half* slot, const half* input, void* output)
      : b_(block), input_(input), output_(output), queries_(slot), keys_(queries_ + b_.rows() * b_.width()),
        values_(keys_ + b_.rows() * b_.width()), gates_(values_ + b_.rows() * b_.width()) {
    const size_t widest = round_up(std::max(b_.width(), b_.features()), 8);
    x_ = static_cast<float*>(thread_scratch(panel_rows * (3 * widest + b_.rows()) * sizeof(float)));
    y_ = x_ + panel_rows * widest;
    buffer_ = y_ + panel_rows * widest;
    scores_ = buffer_ + panel_rows * widest;
  }

  void compute() {
    for (size_t first = 0; first < b_.rows(); first += panel_rows) project(first, count_from(first));
    for (size_t first = 0; first < b_.rows(); first += panel_rows) attend(first, count_from(first));
  }

 private:
  size_t count_from(size_t first) const { return std::min(panel_rows, b_.rows() - first); }
  ptrdiff_t width() const { return static_cast<ptrdiff_t>(b_.width()); }

  void load_input(size_t first, size_t count) const {
    const ptrdiff_t step = b_.input.stride[b_.input.rank - 2];
    load_panel(input_ + static_cast<ptrdiff_t>(first) * step, step, count, b_.features(), x_);
  }

  // Queries, keys, values and gates of some rows.
  void project(size_t first, size_t count) const {
    load_input(first, count);
    kernels_.normalise(x_, b_.features(), b_.norm_scale, b_.params.norm_epsilon);
    size_t column = 0;
    const auto project_to = [&](half* to, size_t columns, uint64_t rotation, float scale) {
      fill_panel(b_.bias + column, columns, y_);
      multiply_panel(x_, b_.features(),
                     panel_factor::weights(b_.weights + column * b_.features(), b_.features(), columns), columns, y_,
                     true);
      if (b_.has(rotation)) rotate(first, count, scale);
      store_panel(y_, count, columns, VELTDataTypeFloat16, to + first * columns, static_cast<ptrdiff_t>(columns),
                  buffer_);
      column += columns;
    };
    const float scale = b_.has(attention_params::scale_query) ? to_float(to_half(b_.params.query_scale)) : 1;
    project_to(queries_, b_.width(), attention_params::rotate_query, scale);
    project_to(keys_, b_.width(), attention_params::rotate_key, 1);
    project_to(values_, b_.width(), 0, 1);
    if (b_.gates()) project_to(gates_, b_.gates(), 0, 1);
  }

  void rotate(size_t first, size_t count, float scale) const {
    const size_t head_dim = b_.params.head_dim;
    for (size_t head = 0; head < b_.params.heads; ++head)
      kernels_.rotate(y_ + head * head_dim * panel_rows, head_dim, b_.cos + first * head_dim, b_.sin + first * head_dim,
                      count, scale);
  }

  void attend(size_t first, size_t count) const {
    const size_t head_dim = b_.params.head_dim;
    for (size_t head = 0; head < b_.params.heads; ++head) {
      const size_t column = head * head_dim;
      float* const result = y_ + column * panel_rows;
      load_panel(queries_ + first * b_.width() + column, width(), count, head_dim, x_);
      multiply_panel(x_, head_dim, panel_factor::plain(keys_ + column, 1, width()), b_.rows(), scores_, false);
      kernels_.softmax(scores_, b_.rows(), nullptr);
      multiply_panel(scores_, b_.rows(), panel_factor::plain(values_ + column, width(), 1), head_dim, result, false);
      if (b_.gates()) {
        load_panel(gates_ + first * b_.gates() + head, static_cast<ptrdiff_t>(b_.gates()), count, 1, x_);
        kernels_.gate(result, head_dim, x_);
      }
    }
    // The projection, and the input once more.
    float* const sums = buffer_;
    fill_panel(b_.out_bias, b_.features(), sums);
    multiply_panel(y_, b_.width(), panel_factor::weights(b_.out_weights, b_.width(), b_.features()), b_.features(),
                   sums, true);
    load_input(first, count);
    kernels_.add(x_, sums, panel_rows * b_.features());
    const ptrdiff_t step = b_.out.stride[b_.out.rank - 2];
    const matrix to(output_, b_.out.data_type, step, 1);
    store_panel(x_, count, b_.features(), b_.out.data_type, to.element_ptr(first, 0), step, buffer_);
  }

  const panel_kernels& kernels_ = for_this_processor(panel_table);
  const attention_block& b_;
  const half* const input_;
  void* const output_;
  half *const queries_, *const keys_, *const values_, *const gates_;
  float *x_, *y_, *buffer_, *scores_;                    // panels
};

}  // namespace

int execute_attention_op(const OpCall& call) {
  attention_block b;
  if (element_count(make_tensor_shape_view(call.context, call.output())) == 0) return 0;
  if (!call.data(1)) return call.fail(error, "VELT_GRAPH: error with workspace");
  if (!load(call, b)) return -1;
  loop_nest<2> items;
  for (size_t d = b.out.rank - 2; d-- > 0;) items.add(b.out.size[d], {b.out.stride[d], b.input.stride[d]});
  parallel_apply(items.run_count(), b.scratch.size[0], [&](size_t i, size_t worker) {
    for_each_run(items, {i, i + 1}, [&](const auto& at, size_t) {
      half* const slot = static_cast<half*>(b.scratch.data) + static_cast<ptrdiff_t>(worker) * b.scratch.stride[0];
      const matrix out(b.out.data, b.out.data_type, 1, 1);
      attention_item(b, slot, static_cast<const half*>(b.input.data) + at[1],
                     out.data + at[0] * static_cast<ptrdiff_t>(out.element_size))
          .compute();
    });
  });
  return 0;
}

}  // namespace velt
