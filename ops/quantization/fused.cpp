// Weights that are restored for a single product with a few rows. Each thread restores those of some columns of the
// product at a time, and multiplies them while its caches have them. The workspace has room for all weights: each
// thread takes a part of it, and nothing else is touched. Elements and the order of sums are the same, so that results
// are the same bits.
#include "foundation/config.h"
#include "foundation/work_split.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/gemm/dequantizing_gemv.h"
#include "kernels/quantization/expand.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/indexed/indexed_exec.h"
#include "ops/data_movement/indexed/records.h"
#include "ops/fused.h"
#include "ops/matmul/product.h"
#include "ops/matvec/layer.h"
#include "ops/quantization/read_dequantizer.h"
#include "ops/quantization/records.h"
#include "platform/parallel.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <numeric>
#include <vector>

namespace velt {
namespace {

constexpr size_t most_rows = 64;                     // more are worth restoring everything first
constexpr size_t long_row = 1024;                    // elements: finding one takes no longer than restoring it
constexpr size_t small_part = 1 << 17, large_part = 1 << 19;   // bytes: products arrange their rows for each part

// Weights that can be restored row by row: single ones in any order, or some neighbours from a multiple of `sharing`
// on, since so many share their scales or a palette. `restore` answers 0 for success.
struct stored_weights {
  view all;                                          // where they are once all are restored
  size_t sharing;
  std::function<int(size_t rows, std::span<const row_destination> parts)> restore;
  const dequantizer* bytes = nullptr;                // what it restores, if these are codes of 8 bits

  bool restore_rows(range rows, void* to) const {
    const row_destination part{rows.begin, to};
    return restore(rows.end - rows.begin, {&part, 1}) == 0;
  }
};

// Whether a product takes the weights as rows, one for each column.
bool reads_rows(const view& weights, size_t columns, size_t inner, size_t stride) {
  return weights.size[0] == columns && weights.size[1] == inner && stride == inner;
}

bool is_byte(VELTDataType type) { return type == VELTDataTypeInt8 || type == VELTDataTypeUInt8; }

// The scales or zero points of some rows as floats, `blocks` of them for each. False where rows have none of their own.
bool read_factors(const dequantizer& of, const view& factors, range rows, size_t blocks, float* out) {
  const auto strides = strides_over_blocks(factors, of.out, of.blocks);
  const element_conversion widen(factors.data_type, VELTDataTypeFloat32);
  const size_t count = (rows.end - rows.begin) * blocks;
  if (!strides || !widen) return false;
  if (element_count(factors) == 1) {
    widen.run(1, factors.data, out);
    std::fill_n(out, count, *out);
    return true;
  }
  const auto [row, block] = std::pair((*strides)[0], (*strides)[1]);
  if (of.blocks[0] != 1 || row != static_cast<ptrdiff_t>(blocks) || (blocks > 1 && block != 1)) return false;
  widen.run(count, element_ptr(factors, static_cast<ptrdiff_t>(rows.begin) * row), out);
  return true;
}

// Some rows of weights in bytes that a product may read where they lie, with factors in `room`, which has that of the
// restored rows. Nothing where they have to be restored.
struct coded_rows { view codes; weight_scales factors; };
std::optional<coded_rows> read_codes(const stored_weights& weights, range rows, void* room) {
  if (!weights.bytes || rows.begin == rows.end) return {};
  const dequantizer& of = *weights.bytes;
  const VELTDataType type = of.out.data_type;
  const size_t inner = of.out.size[1], length = of.blocks[1] == 0 ? inner : std::min<size_t>(of.blocks[1], inner),
               count = rows.end - rows.begin;
  const bool has_whole_zeros = !of.zero.data || is_byte(of.zero.data_type);
  const bool holds_floats = reinterpret_cast<uintptr_t>(room) % alignof(float) == 0;     // a stranger's may not
  if (!holds_floats || length < 8 || inner % length != 0 || !same_sizes(of.codes, of.out) ||
      (is_fp16_or_bf16(type) && (of.scale.data_type != type || !has_whole_zeros)))
    return {};
  const size_t blocks = inner / length;
  auto *const scales = static_cast<float*>(room), *const zeros = of.zero.data ? scales + count * blocks : nullptr;
  if (!read_factors(of, of.scale, rows, blocks, scales) || (zeros && !read_factors(of, of.zero, rows, blocks, zeros)))
    return {};
  view codes = of.codes;
  codes.size[0] = count;
  codes.data = element_ptr(codes, static_cast<ptrdiff_t>(rows.begin) * codes.stride[0]);
  return coded_rows{codes, {scales, zeros, length, type}};
}

// Calls multiply(columns, room, codes) for all columns, which are rows of the weights, and restored into the room. For a
// multiple of `alike` columns (0: none), whose sums have one order, it gets codes first: nonzero if it can't read them.
// False, perhaps with some columns computed, where a call fails. Threads take several parts.
template <class F> bool multiply_in_parts(const stored_weights& stored, size_t threads, size_t alike, F&& multiply) {
  constexpr size_t group = 16;                       // of columns, wherever a product is cut: sums have one order
  const view& weights = stored.all;
  // Each thread has about eight parts, so that the last ones end together.
  const size_t columns = weights.size[0], row = weights.size[1] * element_bytes(weights.data_type),
               unit = std::lcm(group, stored.sharing), share = columns / (8 * thread_count_for(threads)),
               together = std::max(std::clamp(share, small_part / row, large_part / row) / unit, size_t{1}) * unit;
  threads = std::min(thread_count_for(threads), columns / together);
  if (threads == 0) return false;
  std::atomic<bool> is_done = true;
  parallel_apply((columns - 1) / together + 1, threads, [&](size_t i, size_t thread) {
    range some{i * together, std::min(columns, (i + 1) * together)};
    void* const room = static_cast<std::byte*>(weights.data) + thread * together * row;
    const range first{some.begin, alike == 0 ? some.begin : some.end - (some.end - some.begin) % alike};
    if (const auto codes = read_codes(stored, first, room); codes && multiply(first, room, &*codes) == 0)
      some.begin = first.end;
    if (some.begin != some.end && !(stored.restore_rows(some, room) && multiply(some, room, nullptr) == 0))
      is_done = false;
  });
  return is_done;
}

bool multiply_layer(const stored_weights& weights, const OpCall& product) {
  const auto found = find_layer(product);
  if (!found || found->x.size[1] > most_rows || is_softmax(found->activation.function) || found->w.stride[0] != 1 ||
      !reads_rows(weights.all, found->w.size[1], found->w.size[0], static_cast<size_t>(found->w.stride[1])))
    return false;
  const auto multiply = [&](range columns, void* restored, const coded_rows* coded) {
    view w = found->w, y = found->y, bias = found->bias;
    w.data = restored;
    w.size[1] = y.size[0] = columns.end - columns.begin;
    for (view* each : {&y, &bias})
      if (each->data) advance(*each, static_cast<ptrdiff_t>(columns.begin) * each->stride[0]);
    return coded ? fully_connected(found->x, transposed(coded->codes), coded->factors, bias, y, found->activation, 1)
                 : fully_connected(found->x, w, bias, y, found->activation, 1, found->equal_sums);
  };
  const size_t alike = found->equal_sums ? 1 : 4;
  return multiply_in_parts(weights, found->single_thread, found->x.size[1] == 1 ? alike : 0, multiply);
}

bool multiply_matrices(const stored_weights& weights, const OpCall& product) {
  const auto found = find_product(product.context, product.op);
  view out, right, left, bias;
  if (!found || found->rows > most_rows || found->batch_rank != 0 || !found->transpose_y ||
      !reads_rows(weights.all, found->columns, found->inner, found->right_row_stride) ||
      !load(product, {&out, &right, &left, &bias}) || (bias.data && (bias.rank != 1 || bias.size[0] != found->columns)))
    return false;
  const view row = matrix_view(left.data, left.data_type, found->inner, 1,
                             found->transpose_x ? static_cast<ptrdiff_t>(found->left_row_stride) : 1, 0);
  const auto multiply = [&](range columns, void* restored, const coded_rows* coded) {
    velt_graph_matmul_params part = *found;
    part.columns = columns.end - columns.begin;
    part.single_thread = 1;
    view results = out, some = right, values = bias;
    some.data = restored;
    advance(results, static_cast<ptrdiff_t>(columns.begin));
    if (bias.data) advance(values, static_cast<ptrdiff_t>(columns.begin) * bias.stride[0]);
    return coded ? dequantizing_gemv(coded->codes, coded->factors, row, results, values)
                 : run_product(part, results, some, left, values);
  };
  return multiply_in_parts(weights, found->single_thread, found->rows == 1 ? 8 : 0, multiply);
}

// Takes the place of a gather that looks up rows of a table, or some of several matrices: only these are restored,
// where they are wanted. False, perhaps with some of them written, where that is not possible.
bool look_up_rows(const stored_weights& stored, const OpCall& gather) {
  const view& table = stored.all;
  const indexed_operands of = read_gather(gather);
  if (!of.access || !of.packed.data || !of.indices.data || of.packed.data_type != table.data_type ||
      element_count(of.indices) > std::max(table.size[0] / 4, element_count(table) / long_row))
    return false;
  const auto slice = of.access->slice_axes();
  if (of.access->component_count != 1 || of.access->components[0].size != table.size[0] ||
      slice.size() + 1 != table.rank)
    return false;
  size_t row = 1;                                    // which has to lie in one piece
  for (size_t k = slice.size(); k-- > 0; row *= slice[k].size)
    if (slice[k].size != 1 && slice[k].to != static_cast<ptrdiff_t>(row)) return false;
  struct named_rows final : slice_mover {
    view to;
    ptrdiff_t row = 1;                               // elements: the stride of a single row may be anything
    mutable std::vector<row_destination> all;
    void move(const named_places& places) const override {
      places.for_each([&](const index_place& place) {
        all.push_back({static_cast<size_t>(place[indexed_side] / row), element_ptr(to, place[packed_side])});
      });
    }
  } rows;
  rows.to = of.packed, rows.row = static_cast<ptrdiff_t>(row);
  rows.all.reserve(element_count(of.indices));
  if (for_each_index(*of.access, of.indices, of.rule, rows) != 0) return false;
  const auto& record = op_params<velt_graph_gather_params>(gather);
  const size_t threads = available_threads(thread_count_for(record.single_thread)),
               shares = threads == 1 || element_count(of.packed) < min_parallel_elements
                            ? 1
                            : std::min(rows.all.size(), 4 * threads);
  std::atomic<bool> is_done = true;
  parallel_apply(shares, threads, [&](size_t i, size_t) {
    const range some = even_chunk(rows.all.size(), i, shares);
    if (stored.restore(1, std::span(rows.all).subspan(some.begin, some.end - some.begin)) != 0) is_done = false;
  });
  return is_done;
}

// Some rows of a tensor whose rows have whole bytes.
view rows_of(view tensor, range rows) {
  const size_t bits = element_bits(tensor.data_type);
  tensor.data = static_cast<std::byte*>(tensor.data) + rows.begin * static_cast<size_t>(tensor.stride[0]) * bits / 8;
  tensor.size[0] = rows.end - rows.begin;
  return tensor;
}

// Each palette serves the same number of rows. The views have to outlive the result.
std::optional<stored_weights> find_palettes(const view& out, const view& codes, const view& table) {
  const size_t row_bits = static_cast<size_t>(codes.stride[0]) * element_bits(codes.data_type);
  if (!out.data || element_count(out) == 0 || !codes.data || !table.data || !is_packed(out) || !is_packed(codes) ||
      codes.rank != out.rank || codes.size[0] != out.size[0] || table.rank != codes.rank + 2 || table.size[0] == 0 ||
      codes.size[0] % table.size[0] != 0 || row_bits % 8 != 0)
    return {};
  const size_t sharing = codes.size[0] / table.size[0];
  const auto restore = [&, sharing](size_t count, std::span<const row_destination> parts) {
    const auto fails = [&](const row_destination& part) {
      const range rows{part.first, part.first + count}, tables{rows.begin / sharing, (rows.end - 1) / sharing + 1};
      view some = rows_of(out, rows);
      some.data = part.out;
      return depalettize(some, rows_of(codes, rows), rows_of(table, tables)) != 0;
    };
    return std::ranges::any_of(parts, fails) ? -1 : 0;
  };
  return stored_weights{out, table.size[0] == 1 ? 1 : sharing, restore};
}

// Results may lie where the codes are, since these are not wanted any more.
bool lie_apart(const view& results, std::initializer_list<view> operands) {
  return std::ranges::none_of(operands, [&](const view& operand) { return overlap(results, operand); });
}

}  // namespace

size_t run_fused_dequantization(const OpCall& call, std::span<const IR::SerializedOperationV3> behind) {
  const IR::SerializedTensor& weights = call.output();
  if (behind.empty() || behind[0].input_count < 2 || weights.rank < 2) return 0;
  const OpCall product{call.context, behind[0], call.scratch};
  const bool is_layer = product.input(1).id == weights.id;
  if (product.input(is_layer).id != weights.id || !is_read_once(call.context, weights, call.op, 2)) return 0;
  const bool is_table = behind[0].kernel_id == KERNEL_GATHER;
  if (is_table ? is_layer : weights.rank != 2) return 0;             // a table may also name places
  const view results = make_tensor_view(call.context, product.output());
  const auto run = [&](const stored_weights& stored) -> size_t {
    const bool is_done = is_table   ? look_up_rows(stored, product)
                         : is_layer ? multiply_layer(stored, product)
                                    : multiply_matrices(stored, product);
    return is_done ? 2 : 0;
  };
  if (call.op.kernel_id >= KERNEL_BLOCK_DEPALETTIZE_UINT3_GENERIC &&
      call.op.kernel_id <= KERNEL_BLOCK_DEPALETTIZE_UINT8_GENERIC) {
    const view out = make_tensor_view(call.context, weights);
    view codes = make_tensor_view(call.context, call.input()), table = make_tensor_view(call.context, call.input(1));
    if (table.rank == 1)
      if (const auto read = view_as_palettized(out, codes, table)) codes = read->indices, table = read->table;
    const auto palettes = find_palettes(out, codes, table);
    return palettes && lie_apart(results, {codes, table}) ? run(*palettes) : 0;
  }
  const dequantizer work = read_dequantizer(call);
  if (!work.out.data || element_count(work.out) == 0 || !is_packed(work.out) ||
      !lie_apart(results, {work.codes, work.scale, work.zero, work.table}))
    return 0;
  const size_t block = work.blocks[0];
  return run({work.out, block < work.out.size[0] ? std::max(block, size_t{1}) : 1,
              [&](auto... rows) { return dequantize_rows(work, rows...); },
              is_byte(work.codes.data_type) ? &work : nullptr});
}

}  // namespace velt
