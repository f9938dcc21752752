/*
 * Replaces the constant operands of an operation that restores a weight matrix with transposed
 * ones, so that its result is transposed too. `can_turn_weights` has to be asked first, since
 * `turn_weights` itself checks neither the rank nor the kind of palette. Codes narrower than a
 * byte are rearranged by a generator, wider elements by copies from a transposed view. The block
 * sizes and the shape of the result are read in their old order throughout, so they are exchanged
 * last.
 */
#include "ops/quantization/turned_weights.h"

#include "graph/compiler/subgraph.h"
#include "kernels/quantization/expand.h"
#include "ops/data_movement/static_copy.h"
#include "ops/quantization/affine_dequantize_op.h"
#include "ops/quantization/expand_op.h"
#include "ops/quantization/quantize_op.h"

#include <bit>

namespace velt::graph_compiler::op {
namespace {

struct code_turning final : ComparableRecord<code_turning> {
  code_matrix codes;
  size_t row = 0;                                    // codes from one row of the result to the next
  bool operator==(const code_turning&) const = default;
};

// The cast is unchecked, so this function must be installed together with a `code_turning`, as
// `turn_codes_of` does.
bool generate_turned(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                     const GeneratorRecord* record) {
  const auto& how = *static_cast<const code_turning*>(record);
  transpose_codes(how.codes, inputs[0].data, how.row, output.data);
  return true;
}

// Needs at least two dimensions; later ones, such as those of a palette table, stay in place.
size_list exchanged(size_list shape) {
  std::swap(shape[0], shape[1]);
  return shape;
}

const TensorConstant& constant(const Operation& op, const char* input) {
  return static_cast<const TensorConstant&>(*op.input(input));
}

// Takes all but name and shape from `given`. The caller still has to define the data, with
// `set_generator` or `set_copies`.
std::unique_ptr<TensorConstant> make_turned(const Tensor& given, size_list shape) {
  auto made = std::make_unique<TensorConstant>(given);
  made->set_name("internal_transposed(" + std::string(given.name()) + ")");
  made->set_shape(std::move(shape));
  return made;
}

// A matrix of codes, which elements of another size may hold.
void turn_codes_of(Operation& op, const char* input, const code_matrix& codes, size_t row, size_list shape) {
  auto made = make_turned(constant(op, input), std::move(shape));
  auto how = std::make_shared<code_turning>();
  how->codes = codes, how->row = row;
  made->set_generator(generate_turned, {constant(op, input).source}, std::move(how));
  op.set_input(input, op.owner->add_tensor(std::move(made)));
}

// The first two dimensions of an operand.
void turn_operand(Operation& op, const char* input) {
  const TensorConstant& given = constant(op, input);
  // Codes of less than a byte can't be addressed one by one. Their rows follow each other without
  // padding, so a row begins every `columns` codes before and every `rows` codes after.
  if (const uint32_t bits = element_bits(given.data_type); bits < 8) {
    const auto rows = static_cast<size_t>(given.shape[0]), columns = static_cast<size_t>(given.shape[1]);
    return turn_codes_of(op, input, {bits, rows, columns, columns}, rows, exchanged(given.shape));
  }
  auto made = make_turned(given, exchanged(given.shape));
  set_copies(*made, {{&given, copy_between(view_of(*made), transposed(view_of(given)))}});
  op.set_input(input, op.owner->add_tensor(std::move(made)));
}

void turn(quantize& op) {
  const Tensor& out = *op.output("output");
  const auto rows = static_cast<size_t>(out.shape[0]), columns = static_cast<size_t>(out.shape[1]);
  // For a 3x5 result, the source rows begin 6 codes apart. The turned matrix has 5 rows of 3
  // codes, 4 apart, so its shape in bytes is {5, 2}.
  if (op.packed_bits == 4)                           // pairs in bytes, with which each row begins
    turn_codes_of(op, "input", {4, rows, columns, columns + columns % 2}, rows + rows % 2,
                  {out.shape[1], (out.shape[0] + 1) / 2});
  else turn_operand(op, "input");
  const auto has_blocks_along = [&](size_t k) {
    return k < op.block_sizes.size() && op.block_sizes[k] != 0 && op.block_sizes[k] != out.shape[k];
  };
  // Scales form a matrix only if both dimensions are split into blocks. Otherwise they vary along
  // one dimension at most, and their order is the same after turning.
  for (const char* name : {"scale", "zero_point"})
    if (has_blocks_along(0) && has_blocks_along(1) && op.find_input(name)) turn_operand(op, name);
  if (!op.block_sizes.empty()) std::swap(op.block_sizes[0], op.block_sizes[1]);
}

void turn(block_depalettize& op) {
  const Tensor &out = *op.output("output"), &table = *op.input("lut");
  if (table.rank() == 1) {                           // for a stream of bits
    // A table of 16 entries means codes of 4 bits. The stream holds equally many codes either way
    // round, so it keeps its shape, and the single palette needs no turning.
    const auto bits = static_cast<unsigned>(std::countr_zero(static_cast<uint64_t>(table.shape[0])));
    const auto rows = static_cast<size_t>(out.shape[0]), columns = static_cast<size_t>(out.shape[1]);
    return turn_codes_of(op, "input", {bits, rows, columns, columns}, rows, op.input("input")->shape);
  }
  turn_operand(op, "input");
  turn_operand(op, "lut");
  std::swap(op.block_sizes[0], op.block_sizes[1]);
}

// How many neighbours along a dimension share a palette or a scale.
uint64_t run_along(const Operation& restoring, size_t k) {
  const auto all = uint64_t(restoring.output("output")->shape[k]);
  if (const auto* palette = dynamic_cast<const block_depalettize*>(&restoring)) {
    const Tensor& table = *palette->input("lut");
    return table.rank() == 1 || table.shape[k] == 1 ? all : palette->block_sizes[k];
  }
  // A scale for each index along `axis` gives runs of 1, unless scale and zero point are both
  // scalars.
  if (const auto* affine = dynamic_cast<const affine_dequantize*>(&restoring))
    return affine->axis != k || affine->input("scale")->rank() + affine->input("zero_point")->rank() == 0 ? all : 1;
  const std::vector<uint32_t>& blocks = dynamic_cast<const quantize&>(restoring).block_sizes;
  return blocks.empty() || blocks[k] == 0 ? all : blocks[k];
}

}  // namespace

bool has_long_runs(const Operation& restoring, size_t k) {
  constexpr uint64_t of_palettes = 512, of_scales = 32;
  const uint64_t run = run_along(restoring, k);
  // A run over the whole dimension counts as long even below the limit: 16 rows that share one
  // scale qualify, though 16 < 32.
  return run == uint64_t(restoring.output("output")->shape[k]) ||
         run >= (dynamic_cast<const block_depalettize*>(&restoring) ? of_palettes : of_scales);
}

bool can_turn_weights(const Operation& restoring) {
  const Tensor& out = *restoring.output("output");
  const int64_t long_row = is_single_threaded(restoring) ? 128 : 32;   // with fewer scales of its own, columns win
  if (out.rank() != 2) return false;
  if (const auto* palette = dynamic_cast<const block_depalettize*>(&restoring)) {
    const Tensor& table = *palette->input("lut");
    // Entries must be single elements, because moving codes can't turn the elements inside a
    // vector entry.
    return (table.rank() == 1 || table.shape.back() == 1) && has_long_runs(restoring, 0);
  }
  const bool are_shared = run_along(restoring, 1) == uint64_t(out.shape[1]);
  // Dimension 0 becomes the direction of the rows. With blocks of {1, 32}, a 64x256 matrix is
  // turned for several threads, as 64 >= 32, but not for a single one, which needs 128.
  return has_long_runs(restoring, 0) || (run_along(restoring, 0) == 1 && (are_shared || out.shape[0] >= long_row));
}

void turn_weights(Operation& restoring) {
  if (auto* affine = dynamic_cast<affine_dequantize*>(&restoring)) return affine->transpose_quantized_data();
  if (auto* palette = dynamic_cast<block_depalettize*>(&restoring)) turn(*palette);
  else turn(dynamic_cast<quantize&>(restoring));
  // Must follow `turn`, which takes rows and columns from the old shape.
  Tensor& out = *restoring.output("output");
  out.set_shape(exchanged(out.shape));
}

}  // namespace velt::graph_compiler::op
