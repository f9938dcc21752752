// The product of a matrix with one row or a few: executors, shapes, and what their records must say.
#include "graph/runtime/shape_routines.h"
#include "kernels/fully_connected/fully_connected.h"
#include "kernels/sparse_weights/sparse_weights.h"
#include "ops/matmul/product.h"
#include "ops/matvec/back_ends.h"
#include "ops/matvec/layer.h"

namespace velt {
namespace {

// What the records have in common.
struct matvec_settings {
  VELTActivation activation;
  bool row_major, single_thread, sparse = false;
};
matvec_settings settings_of(const velt_graph_matvec_params& r) {
  return {{r.activation, r.alpha, r.beta, {}}, r.keep_layout != 0, r.single_thread != 0, r.sparse != 0};
}
matvec_settings settings_of(const matvec_variant_dynamic_params& r) {
  return {{r.activation, r.alpha, r.beta, {}}, r.row_major != 0, r.single_thread != 0};
}
matvec_settings settings_of(const velt_graph_matvec_variant_params& r) { return settings_of(r.product); }

// Products of sizes that don't fit belong to empty tensors, or to one number that stands for many; they may wrap.
int64_t times(int64_t a, int64_t b) {
  return static_cast<int64_t>(static_cast<uint64_t>(a) * static_cast<uint64_t>(b));
}

ptrdiff_t stride_of(const TensorShape& tensor, size_t dimension) {
  if (tensor.strides) return tensor.strides[dimension];
  ptrdiff_t packed = 1;
  while (++dimension < tensor.rank) packed = times(packed, tensor.sizes[dimension]);
  return packed;
}

// The rows of a tensor are all its dimensions but the last. Most lie evenly: one stride leads from each to the next.
struct tensor_rows {
  int64_t count = 1;                             // negative while a size is unknown
  ptrdiff_t stride = 0;
  bool even = true;

  explicit tensor_rows(const TensorShape& tensor) {
    for (size_t i = tensor.rank - 1; i-- > 0 && count >= 0;) {
      if (tensor.sizes[i] == 1) continue;
      const ptrdiff_t step = stride_of(tensor, i);
      if (count == 1) stride = step;
      else even &= step == times(count, stride);
      count = tensor.sizes[i] < 0 ? -1 : times(count, tensor.sizes[i]);
    }
  }
};

// Places of single rows; false when the tensors have other dimensions.
bool list_rows(const TensorShape& y, const TensorShape& x, loop_nest<3>& rows) {
  for (size_t i = y.rank - 1, k = x.rank - 1;; --i, --k) {
    while (i > 0 && y.sizes[i - 1] == 1) --i;
    while (k > 0 && x.sizes[k - 1] == 1) --k;
    if (i == 0 || k == 0) return i == k;
    if (y.sizes[i - 1] != x.sizes[k - 1]) return false;
    rows.add(static_cast<size_t>(y.sizes[i - 1]), {stride_of(y, i - 1), 0, stride_of(x, k - 1)});
  }
}

// The same layer with a block of sparse weights, for all rows at once or for those that `each` lists.
int multiply_sparse(const float_layer& layer, uint64_t bytes, const VELTActivation& activation, size_t threads,
                    const loop_nest<3>* each) {
  const std::span block(static_cast<const std::byte*>(layer.w.data), bytes);
  const auto view_of = [](const float_layer::operand& o, size_t length, size_t rows) {
    view v{.rank = 2, .size = {length, rows}, .stride = {o.stride[0], o.stride[1]}, .data = o.data};
    v.data_type = o.data_type;
    return v;
  };
  view x = view_of(layer.x, layer.k, layer.rows), y = view_of(layer.y, layer.neurons, layer.rows);
  const view bias = view_of(layer.bias, layer.neurons, 1);
  if (!each) return sparse_fully_connected(x, block, bias, y, activation, false, threads);
  int status = 0;
  for_each_run(*each, all_rows(*each), [&](const auto& offset, size_t) {
    y.data = element_at(layer.y, offset[0]);
    x.data = element_at(layer.x, offset[2]);
    if (status == 0) status = sparse_fully_connected(x, block, bias, y, activation, false, threads);
  });
  return status;
}

constexpr const char* sizes_differ = "matvec: input shape is not compatible with weights matrix";

// Reads what a call computes, without data where there is nothing to do, and whether its rows lie evenly. Answers a
// message, perhaps an empty one, where that is not possible.
const char* read_layer(const OpCall& call, const matvec_settings& settings, float_layer& layer, bool& is_even) {
  const auto shape = [&](const IR::SerializedTensor& tensor) { return get_tensor_shape(call.context, tensor); };
  const TensorShape y = shape(call.output()), x = shape(call.input(0)), w = shape(call.input(1));
  const tensor_rows y_rows(y), x_rows(x);
  const int64_t n = y.sizes[y.rank - 1], k = x.sizes[x.rank - 1];
  if (n < 0 || k < 0 || y_rows.count < 0) return "";
  const size_t of_n = settings.row_major ? 0 : 1, of_k = 1 - of_n;
  if ((!settings.sparse && (w.sizes[of_k] != k || w.sizes[of_n] != n)) || x_rows.count != y_rows.count)
    return sizes_differ;
  if (n == 0 || y_rows.count == 0) return nullptr;

  // Without input there may be no data either, and none is read.
  const size_t first_input = call.output_count();
  const auto place = [&](const TensorShape& tensor, size_t operand, ptrdiff_t stride, ptrdiff_t second) {
    return float_layer::operand{call.data(operand), tensor.data_type, {stride, second}};
  };
  float_layer::operand bias;
  if (call.input_count() > 2) {
    const TensorShape values = shape(call.input(2));
    if (values.sizes[0] != n) return sizes_differ;
    bias = place(values, first_input + 2, stride_of(values, 0), 0);
    if (!bias.data) return "";
  }
  layer = {.k = static_cast<size_t>(k),
           .neurons = static_cast<size_t>(n),
           .rows = static_cast<size_t>(y_rows.count),
           .x = place(x, first_input, stride_of(x, x.rank - 1), x_rows.stride),
           .w = place(w, first_input + 1, stride_of(w, of_n), stride_of(w, of_k)),
           .y = place(y, 0, stride_of(y, y.rank - 1), y_rows.stride),
           .bias = bias};
  is_even = y_rows.even && x_rows.even;
  // One number that stands for all of both factors makes sums that could take years.
  const bool is_endless = k > 1 && layer.x.stride[0] == 0 && layer.w.stride[1] == 0;
  return !layer.y.data || (k > 0 && (!layer.x.data || !layer.w.data)) || is_endless ? "" : nullptr;
}

int multiply(const OpCall& call, const matvec_settings& settings) {
  float_layer layer{};
  bool is_even = true;
  if (const char* const problem = read_layer(call, settings, layer, is_even))
    return *problem ? call.fail(8, problem) : -1;
  if (!layer.y.data) return 0;
  const size_t threads = settings.single_thread ? 1 : 0;
  const int64_t weight_bytes = settings.sparse ? get_tensor_byte_size(call.context, call.input(1)) : 0;
  if (weight_bytes < 0) return -1;
  const auto multiply_block = [&](const loop_nest<3>* each) {
    return multiply_sparse(layer, static_cast<uint64_t>(weight_bytes), settings.activation, threads, each);
  };
  if (is_even)
    return settings.sparse ? multiply_block(nullptr) : fully_connected(layer, settings.activation, threads);
  loop_nest<3> rows;
  if (!list_rows(get_tensor_shape(call.context, call.output()), get_tensor_shape(call.context, call.input()), rows))
    return call.fail(8, sizes_differ);
  layer.rows = 1;
  if (settings.sparse) return multiply_block(&rows);
  return fully_connected_batch(layer, settings.activation, rows, threads);
}

template <class Record> int execute_matvec_op(const OpCall& call) {
  return multiply(call, settings_of(op_params<Record>(call)));
}

}  // namespace

std::optional<matvec_layer> find_layer(const OpCall& call) {
  const auto read = [&](const matvec_settings& settings) -> std::optional<matvec_layer> {
    matvec_layer found{{}, settings.activation, settings.single_thread};
    bool is_even = false;
    if (settings.sparse || read_layer(call, settings, found.layer, is_even) || !is_even) return {};
    return found;
  };
  switch (call.op.kernel_id) {
    case KERNEL_MATVEC_GENERIC: return read(settings_of(op_params<velt_graph_matvec_params>(call)));
    case KERNEL_MATVEC_NEON: return read(settings_of(op_params<velt_graph_matvec_variant_params>(call)));
    case KERNEL_MATVEC_NEON_DYNAMIC: return read(settings_of(op_params<matvec_variant_dynamic_params>(call)));
    default: return {};
  }
}

namespace {

// --- Shapes ---

template <class Record> int deduce_matvec_shape(const ShapeCall& call) {
  QEF::shape shape = input_sizes(call, 0);
  const matvec_settings settings = settings_of(op_params<Record>(call));
  if (shape.rank == call.output().rank) {
    const size_t last = shape.rank - 1u;             // a block of sparse weights doesn't tell it
    shape[last] = settings.sparse ? get_tensor_shape(call.context, call.output()).sizes[last]
                                  : input_sizes(call, 1)[settings.row_major ? 0 : 1];
    return write_sizes(call, {}, shape);
  }
  return call.fail(8, "matvec op detected unexpected tensor shapes");
}

// The workspace that the back end reserves changes with the number of rows.
int deduce_matvec_variant_shape(const ShapeCall& call) {
  if (const int status = deduce_matvec_shape<matvec_variant_dynamic_params>(call)) return status;
  if (call.op.output_count < 2) return 0;
  const auto& record = op_params<matvec_variant_dynamic_params>(call);
  const QEF::shape x = input_sizes(call, 0), w = input_sizes(call, 1);
  if (!x.known() || !w.known()) return write_sizes(call, {}, {QEF::shape::unknown}, 1);
  const auto size = [](int64_t n) { return static_cast<uint64_t>(n); };
  const bool row_major = record.row_major;
  matvec_sizes sizes{.n = size(w[row_major ? 0 : 1]), .k = size(x[x.rank - 1u]), .row_major = row_major};
  for (size_t i = 0; i + 1 < x.rank; ++i) sizes.rows *= size(x[i]);
  const auto type = [&](const IR::SerializedTensor& tensor) { return get_tensor_data_type(call.context, tensor); };
  const matvec_types types{.vector = type(call.input(0)),
                           .matrix = type(call.input(1)),
                           .output = type(call.output()),
                           .bias = call.op.input_count > 2 ? type(call.input(2)) : 0,
                           .compute = record.compute_type};
  const uint64_t bytes = matvec_scratch_size(sizes, types, matvec_back_end_of(call.op.kernel_id));
  return write_sizes(call, {}, {static_cast<int64_t>(bytes)}, 1);
}

// --- Records ---

bool is_matvec(const Operands& operands) {
  return all_floating(operands) && operands.output().rank >= 1 && operands.input(0).rank >= 1 &&
         operands.input(1).rank == 2;
}

}  // namespace

bool verify(const velt_graph_matvec_params& record, const Operands& operands) {
  return is_matvec(operands) && record.sparse == (operands.op.kernel_id == KERNEL_SPARSE_MATVEC_GENERIC);
}
bool verify(const matvec_variant_dynamic_params& record, const Operands& operands) {
  return is_matvec(operands) && (record.has_bias != 0) == (operands.inputs() > 2) &&
         (operands.outputs() < 2 || operands.output(1).rank == 1);
}
bool verify(const velt_graph_matvec_variant_params& record, const Operands& operands) {
  return verify(record.product, operands);
}

namespace {

constexpr kernel_row of_known_sizes(kernel_name name) {
  return kernel<velt_graph_matvec_variant_params>(name, 1, 2, execute_matvec_op<velt_graph_matvec_variant_params>);
}
constexpr kernel_row of_any_size(kernel_name name) {
  return kernel<matvec_variant_dynamic_params>(name, 1, 2, execute_matvec_op<matvec_variant_dynamic_params>,
                                               deduce_matvec_variant_shape);
}

constexpr kernel_row rows[] = {
    kernel<velt_graph_matvec_params>(named<KERNEL_MATVEC_GENERIC>, 1, 2, execute_matvec_op<velt_graph_matvec_params>,
                                     deduce_matvec_shape<velt_graph_matvec_params>),
    of_known_sizes(named<KERNEL_MATVEC_SME2>),
    of_any_size(named<KERNEL_MATVEC_SME2_DYNAMIC>),
    of_known_sizes(named<KERNEL_MATVEC_NEON>),
    of_any_size(named<KERNEL_MATVEC_NEON_DYNAMIC>),
    of_known_sizes(named<KERNEL_MATVEC_VXA3>),
    of_any_size(named<KERNEL_MATVEC_VXA3_DYNAMIC>),
    of_known_sizes(named<KERNEL_MATVEC_VXA2>),
    of_any_size(named<KERNEL_MATVEC_VXA2_DYNAMIC>),
    of_known_sizes(named<KERNEL_MATVEC_VXA1>),
    of_any_size(named<KERNEL_MATVEC_VXA1_DYNAMIC>),
    kernel<velt_graph_matvec_params>(named<KERNEL_SPARSE_MATVEC_GENERIC>, 1, 2,
                                     execute_matvec_op<velt_graph_matvec_params>,
                                     deduce_matvec_shape<velt_graph_matvec_params>),
};

}  // namespace

extern const std::span<const kernel_row> matvec_kernels = rows;

}  // namespace velt
