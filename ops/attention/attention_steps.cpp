#include "ops/attention/attention_steps.h"

#include "foundation/small_vector.h"
#include "graph/ir/kernel_row.h"
#include "ops/activation/records.h"
#include "ops/data_movement/records.h"
#include "ops/matmul/product.h"

#include <velt/functions.h>

#include <algorithm>

namespace velt {
namespace {

constexpr uint64_t least_scores = 1 << 18;               // bytes: smaller ones stay in the caches anyway

bool is_binary(uint32_t kernel) {
  return kernel == KERNEL_ARITHMETIC_BINARY || kernel == KERNEL_ARITHMETIC_BINARY_DYNAMIC;
}
bool is_select(uint32_t kernel) {
  return kernel == KERNEL_ARITHMETIC_TERNARY || kernel == KERNEL_ARITHMETIC_TERNARY_DYNAMIC;
}
bool is_softmax(uint32_t kernel) { return kernel == KERNEL_SOFTMAX || kernel == KERNEL_SOFTMAX_DYNAMIC; }
bool is_reshape(uint32_t kernel) { return kernel == KERNEL_COPY_RESHAPE_DYNAMIC; }
bool is_view(uint32_t kernel) {
  const KernelRow* const row = find_kernel(kernel);
  return row && row->is_alias;
}

// The opposite of `fold_rows`: rows of one product become items that share the right matrix.
void part_rows(velt_graph_matmul_params& r, uint64_t rows) {
  if (r.rows == rows || r.rows % rows != 0 || r.transpose_x || r.batch_rank == std::size(r.batch_size)) return;
  const uint64_t i = r.batch_rank++;
  r.batch_size[i] = r.rows / rows;
  r.right_batch_stride[i] = 0;
  r.left_batch_stride[i] = rows * r.left_row_stride;
  r.out_batch_stride[i] = rows * r.out_row_stride;
  r.rows = rows;
}

class steps_reader {
 public:
  steps_reader(const GraphInternal& context, std::span<const IR::SerializedOperationV3> operations, bool is_planned)
      : context_(context), operations_(operations), has_data_(!is_planned) {}

  bool read(attention_steps& steps) {
    const auto scores = find_product(context_, operations_[0]);
    if (!scores || scores->rows < 8 || scores->inner == 0 || !follow(operand(operations_[0], 0))) return false;
    steps.scores = *scores;
    if (!load_shape(operand(operations_[0], 0), steps.place) || !is_floating(steps.place.data_type) ||
        !is_packed(steps.place))
      return false;
    if (element_count(steps.place) * element_bytes(steps.place.data_type) < least_scores) return false;
    scores_ = steps.place;

    // Between two steps may stand views, and reshapes: heads have other dimensions where they share matrices.
    size_t next = 0;
    const auto find_step = [&] {
      do ++next;
      while (next < operations_.size() && (is_view(operations_[next].kernel_id) || reads_reshape(next)));
    };
    find_step();
    steps.is_divided = reads_binary(next, VELTArithmeticDiv, steps.scale);
    if (steps.is_divided || reads_binary(next, VELTArithmeticMul, steps.scale)) find_step();
    if (reads_select(next, steps)) find_step();
    if (reads_binary(next, VELTArithmeticAdd, steps.mask)) find_step();
    if (!reads_softmax(next)) return false;
    find_step();
    if (next >= operations_.size()) return false;
    const IR::SerializedOperationV3& last = operations_[next];
    const auto output = find_product(context_, last);
    if (!output || output->columns == 0 || last.input_count != 2 || !is_latest(operand(last, last.output_count + 1)))
      return false;
    steps.output = *output;
    steps.joined_rows = output->rows;
    part_rows(steps.output, scores->rows);
    steps.operations = next + 1;
    steps.scores_room = get_workspace_room(context_, *between_[0]);
    steps.weights_room = get_workspace_room(context_, *between_.back());
    const IR::SerializedOperationV3& first = operations_[0];
    return load(operand(first, first.output_count), steps.keys) &&
           load(operand(first, first.output_count + 1), steps.queries) &&
           (first.input_count < 3 || load(operand(first, first.output_count + 2), steps.bias)) &&
           load(operand(last, last.output_count), steps.values) && load(operand(last, 0), steps.out) &&
           are_read_once(steps.operations);
  }

 private:
  using tensor = const IR::SerializedTensor*;

  tensor operand(const IR::SerializedOperationV3& op, size_t i) const { return &get_op_tensor(context_, op, i); }

  tensor storage_of(tensor t) const {
    while (t->id.storage() == IR::Storage::view || t->layout == IR::Layout::mutable_version)
      t = &get_tensor(context_, t->target());
    return t;
  }

  // Results that only the next operation may know.
  bool follow(tensor result) {
    latest_ = result;
    between_.push_back(storage_of(result));
    return between_.back()->id.storage() == IR::Storage::workspace;
  }

  // Whether an operand is the latest result, maybe with its heads in other dimensions: masks are often added to [items,
  // heads, queries, keys], and products formed of [items * heads, queries, keys].
  bool is_latest(tensor t) {
    view v;
    if (storage_of(t) != between_.back() || !load_shape(t, v) || !have_same_address(context_, t->id, latest_->id) ||
        v.data_type != scores_.data_type || v.rank < 1 || element_count(v) != element_count(scores_) ||
        !is_packed(v) || v.size[v.rank - 1] != scores_.size[scores_.rank - 1])
      return false;
    scores_ = v;
    return true;
  }

  bool load_shape(tensor from, view& to) const {
    if (has_unknown_size(context_, *from)) return false;
    to = make_tensor_shape_view(context_, *from);
    return true;
  }
  bool load(tensor from, view& to) const {
    return load_shape(from, to) && (!has_data_ || (to.data = get_tensor_data(context_, *from)));
  }

  bool is_like_scores(tensor t) const {
    if (has_unknown_size(context_, *t)) return false;
    const view v = make_tensor_shape_view(context_, *t);
    return v.data_type == scores_.data_type && same_sizes(v, scores_) && is_packed(v);
  }

  // Whether operation i gives the heads other dimensions, as for products whose heads share matrices. Where all sizes
  // are known, that takes no operation.
  bool reads_reshape(size_t i) {
    if (i >= operations_.size() || !is_reshape(operations_[i].kernel_id)) return false;
    const IR::SerializedOperationV3& op = operations_[i];
    return is_latest(operand(op, op.output_count)) && follow(operand(op, 0)) && is_latest(operand(op, 0));
  }

  // Records of known sizes are longer.
  template <class Known, class Open>
  uint32_t function_of(const IR::SerializedOperationV3& op, uint32_t kernel_of_known) const {
    return op.kernel_id == kernel_of_known ? op_params<Known>(context_, op).function
                                           : op_params<Open>(context_, op).function;
  }

  // Whether operation i changes the scores by this function and another operand: one number, or what is added to them.
  bool reads_binary(size_t i, VELTArithmeticFunctionCode function, view& other) {
    if (i >= operations_.size()) return false;
    const IR::SerializedOperationV3& op = operations_[i];
    if (!is_binary(op.kernel_id) ||
        function != function_of<velt_graph_arithmetic_binary_params, velt_graph_arithmetic_binary_dynamic_params>(
                        op, KERNEL_ARITHMETIC_BINARY))
      return false;
    const tensor a = operand(op, op.output_count), b = operand(op, op.output_count + 1), out = operand(op, 0);
    const bool is_first = is_latest(a);
    if ((!is_first && (function == VELTArithmeticDiv || !is_latest(b))) || a == b || !is_like_scores(out)) return false;
    const tensor given = is_first ? b : a;
    const bool is_loaded =
        function == VELTArithmeticAdd ? load_repeated(given, scores_.data_type, other) : load_number(given, other);
    return is_loaded && follow(out);
  }

  // Whether operation i puts a number in the place of some scores.
  bool reads_select(size_t i, attention_steps& steps) {
    if (i >= operations_.size()) return false;
    const IR::SerializedOperationV3& op = operations_[i];
    if (!is_select(op.kernel_id) ||
        VELTArithmeticSelect !=
            function_of<velt_graph_arithmetic_ternary_params, velt_graph_arithmetic_ternary_dynamic_params>(
                op, KERNEL_ARITHMETIC_TERNARY))
      return false;
    const tensor condition = operand(op, op.output_count), a = operand(op, op.output_count + 1),
                 b = operand(op, op.output_count + 2), out = operand(op, 0);
    steps.hides = is_latest(b);
    return is_latest(a) != steps.hides && is_like_scores(out) &&
           load_number(steps.hides ? a : b, steps.filling) &&
           load_repeated(condition, VELTDataTypeBoolean, steps.condition) && follow(out);
  }

  bool load_number(tensor from, view& number) const {
    return load(from, number) && number.data_type == scores_.data_type && element_count(number) == 1 &&
           number.rank <= scores_.rank;
  }
  // In the shape of the scores: missing dimensions and those of size 1 are repeated.
  bool load_repeated(tensor from, VELTDataType type, view& repeated) const {
    view given;
    if (!load(from, given) || given.data_type != type || given.rank > scores_.rank) return false;
    view all = scores_;
    for (size_t d = 0; d < scores_.rank; ++d) {
      const size_t missing = scores_.rank - given.rank, own = d < missing ? 1 : given.size[d - missing];
      if (own != 1 && own != scores_.size[d]) return false;
      all.stride[d] = own == 1 ? 0 : given.stride[d - missing];
    }
    all.data = given.data;
    all.data_type = type;
    const ptrdiff_t last = all.stride[scores_.rank - 1];
    if (last != 0 && last != 1) return false;
    repeated = all;
    return true;
  }

  bool reads_softmax(size_t i) {
    if (i >= operations_.size() || !is_softmax(operations_[i].kernel_id)) return false;
    const IR::SerializedOperationV3& op = operations_[i];
    if (!is_latest(operand(op, op.output_count))) return false;
    if (op.kernel_id == KERNEL_SOFTMAX) {
      const auto& record = op_params<velt_graph_softmax_params>(context_, op);
      if (record.log_softmax || record.axis_size != 0 || record.inner_size != scores_.size[scores_.rank - 1])
        return false;
    } else {
      const auto& record = op_params<velt_graph_softmax_dynamic_params>(context_, op);
      if (record.log_softmax || record.axis + 1 != scores_.rank) return false;
    }
    return is_like_scores(operand(op, 0)) && follow(operand(op, 0));
  }

  // Whether nobody but the next step looks at a result.
  bool are_read_once(size_t count) const {
    return std::ranges::all_of(between_, [&](tensor t) { return is_read_once(context_, *t, operations_[0], count); });
  }

  const GraphInternal& context_;
  const std::span<const IR::SerializedOperationV3> operations_;
  const bool has_data_;
  view scores_;                                          // as the next step sees them
  tensor latest_ = nullptr;
  small_vector<tensor, 8> between_;                        // where the results are
};

}  // namespace

bool may_be_attention(std::span<const IR::SerializedOperationV3> operations) {
  const auto may_precede = [](uint32_t kernel) {
    return is_binary(kernel) || is_select(kernel) || is_reshape(kernel) || is_view(kernel);
  };
  size_t next = 1;
  while (next < operations.size() && may_precede(operations[next].kernel_id)) ++next;
  return next + 1 < operations.size() && is_softmax(operations[next].kernel_id);
}

bool read_steps(const GraphInternal& context, std::span<const IR::SerializedOperationV3> operations,
                attention_steps& steps, bool is_planned) {
  return steps_reader(context, operations, is_planned).read(steps);
}

std::vector<attention_head> list_heads(const attention_steps& s) {
  const size_t size = s.scores.rows * s.scores.columns, count = element_count(s.place) / size;
  constexpr size_t unknown = ~size_t{0};
  std::vector<attention_head> heads(count, {unknown, unknown, unknown, unknown});
  const auto walk = [&](const velt_graph_matmul_params& p, const uint64_t (&scores_stride)[8],
                        const uint64_t (&a_stride)[8], size_t attention_head::* a, const uint64_t (&b_stride)[8],
                        size_t attention_head::* b) {
    loop_nest<3> batch;
    const auto stride = [](uint64_t x) { return static_cast<ptrdiff_t>(x); };
    for (size_t i = p.batch_rank; i-- > 0;)
      batch.add(p.batch_size[i], {stride(scores_stride[i]), stride(a_stride[i]), stride(b_stride[i])});
    bool is_sound = batch.run_count() == count;
    if (is_sound) for_each_run(batch, all_runs(batch), [&](const auto& offset, size_t) {
      const auto at = static_cast<size_t>(offset[0]);
      is_sound = is_sound && at % size == 0 && at / size < count && heads[at / size].*a == unknown;
      if (!is_sound) return;
      heads[at / size].*a = static_cast<size_t>(offset[1]);
      heads[at / size].*b = static_cast<size_t>(offset[2]);
    });
    return is_sound;
  };
  const velt_graph_matmul_params &first = s.scores, &last = s.output;
  const bool is_sound = first.out_row_stride == first.columns && last.left_row_stride == first.columns &&
                        !last.transpose_x && last.rows == first.rows && last.inner == first.columns &&
                        walk(first, first.out_batch_stride, first.left_batch_stride, &attention_head::queries,
                             first.right_batch_stride, &attention_head::keys) &&
                        walk(last, last.left_batch_stride, last.out_batch_stride, &attention_head::out,
                             last.right_batch_stride, &attention_head::values);
  return is_sound ? heads : std::vector<attention_head>();
}

}  // namespace velt
