// Converts operators that pad, tile or shuffle tensors, or keep a band of a matrix around its diagonal, to the
// compiler's operations.
#include "frontend/readers/readers.h"
#include "graph/compiler/rewrite.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/pad/pad_op.h"
#include "ops/data_movement/pad/shuffle_op.h"
#include "ops/data_movement/slice/slice_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// --- pad ---

// Handles negative pads, which crop the tensor. `signed_pads` has a begin and an end pad for each dimension. First pads
// the tensor by the positive ones, which `parser` has already stored, and then adds a slice that crops the padded
// tensor. With the pads -1 and 2, a dimension of size 5 becomes 7, and then 6.
void crop_padded_result(OperationParser<op::pad>& parser, const std::vector<int64_t>& signed_pads) {
  Subgraph& block = parser.context.subgraph();
  Tensor* result = parser.add_output("output");
  Tensor* padded = add_tensor_like(block, *result, result->name() + "_pre_sliced");
  const size_t rank = result->rank();
  auto crop = std::make_unique<op::slice>();
  const op::slice::int_list zeros(rank, 0), ones(rank, 1);
  crop->begin = crop->end = crop->squeeze_mask = zeros;
  crop->stride = crop->begin_mask = crop->end_mask = ones;   // the masks select everything: all bounds are ignored
  size_list padded_sizes = result->shape;
  for (size_t k = 0; k < rank; ++k) {
    const int64_t cropped_at_begin = std::max<int64_t>(-signed_pads[2 * k], 0);
    const int64_t cropped_at_end = std::max<int64_t>(-signed_pads[2 * k + 1], 0);
    if (cropped_at_begin > 0) {
      crop->begin[k] = cropped_at_begin;
      crop->begin_mask[k] = 0;           // this bound counts
    }
    if (cropped_at_end > 0) {
      crop->end[k] = -cropped_at_end;    // negative bounds are counted from the end
      crop->end_mask[k] = 0;
    }
    const bool is_dynamic = padded_sizes[k] < 0;
    if (!is_dynamic) padded_sizes[k] += cropped_at_begin + cropped_at_end;
  }
  padded->set_shape(padded_sizes);
  parser->set_output("output", padded);
  crop->set_input("input", padded);
  crop->set_output("output", result);
  crop->normalize_bounds();
  block.add_operation(std::move(crop));
}

// Reads the pads of the operator `pad`: one before and one after each dimension. The model may leave out the first
// dimensions. Negative pads crop the tensor. If the pads aren't constant, they become an input of the new operation.
void read_pad_amounts(OperationParser<op::pad>& parser) {
  const size_t rank = parser.read_input("input", "x").rank();
  parser->pads.assign(2 * rank, 0);
  if (!parser.find_constant_value("pad")) {
    parser.read_input("pad", "pad");
    parser.create_output("output");
    return;
  }
  std::vector<int64_t> signed_pads = parser.read_ints("pad");
  if (signed_pads.size() % 2 != 0 || signed_pads.size() > 2 * rank)
    fail_reading("Pad cannot exceed twice of input rank and must be even");
  signed_pads.insert(signed_pads.begin(), 2 * rank - signed_pads.size(), 0);  // dimensions without pads come first
  for (size_t i = 0; i < signed_pads.size(); ++i) parser->pads[i] = std::max<int64_t>(signed_pads[i], 0);
  const bool has_negative_pad = signed_pads != parser->pads;
  if (has_negative_pad) crop_padded_result(parser, signed_pads);
  else parser.create_output("output");
}

void read_pad_mode(OperationParser<op::pad>& parser) {
  static constexpr NamedCode modes[] = {
      {"constant", pad_constant}, {"reflect", pad_reflect}, {"replicate", pad_replicate}};
  const std::string mode = parser.read_constant<std::string>("mode", "constant");
  parser->mode = find_code(modes, mode);
  if (parser->mode == no_code) fail_reading("Unsupported pad mode '" + mode + "'");
  if (parser->mode != pad_constant || !parser.find_constant_value("constant_val")) return;
  parser->constant_value = parser.read_constant<float>("constant_val");
  parser.add_scalar_weight_input("pad_value", parser->constant_value);
}

// --- tile ---

void read_repetitions(OperationParser<op::tile>& parser) {
  if (parser.find_constant_value("reps")) {
    for (const int64_t n : parser.read_ints("reps")) parser->reps.push_back(int32_t(n));
    return;
  }
  constexpr int32_t is_dynamic = -1;
  parser.read_input("reps", "reps");
  parser->reps.assign(parser->input("input")->rank(), is_dynamic);
}

// Whether all repetitions are constant and 1, so that the result is a copy of the input.
bool repeats_nothing(const QEF::IROperation& tile) {
  const QEF::IRValue* reps = tile.TryGetParameterValue("reps");
  if (!reps) return false;
  const auto repetitions = reps->AsTensor().TryGetDataView<int32_t>();
  return repetitions && std::ranges::all_of(*repetitions, [](int32_t n) { return n == 1; });
}

void parse_tile(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  const OpReader read_tile = make_reader<op::tile>(store_input("input", "x"), read_repetitions, store_output());
  const OpReader read_copy = make_reader<op::copy>(store_input("input", "x"), store_output());
  if (repeats_nothing(qef_op)) read_copy(context, qef_op, opsets);
  else read_tile(context, qef_op, opsets);
}

// --- Images ---

const char* block_size_parameter(const op::shuffle& shuffle) {
  if (shuffle.rearranges_batch()) return "block_shape";
  switch (shuffle.mode) {
    case pixel_shuffle: return "upscale_factor";
    case pixel_unshuffle: return "downscale_factor";
    default: return "block_size";
  }
}

// Reads the paddings of `space_to_batch`, which splits a padded image into blocks, or the crops of `batch_to_space`,
// which does the opposite. Adds an intermediate tensor for the padded image, which is the input before it is split into
// blocks, or the result before it is cropped.
void read_paddings(OperationParser<op::shuffle>& parser, const Tensor& x, const Tensor& result) {
  const bool is_space_to_batch = parser->mode == space_to_batch;
  const Tensor& unpadded = is_space_to_batch ? x : result;
  parser->paddings.assign(4, 0);         // the batch and the channels aren't padded
  for (const int64_t n : parser.read_ints(is_space_to_batch ? "paddings" : "crops")) parser->paddings.push_back(n);
  size_list padded_sizes = unpadded.shape;
  for (size_t k = 2; k < padded_sizes.size(); ++k) {
    const bool is_dynamic = padded_sizes[k] < 0;
    if (!is_dynamic) padded_sizes[k] += parser->paddings[2 * k] + parser->paddings[2 * k + 1];
  }
  auto padded = std::make_unique<Tensor>("_anon_padded(of:" + unpadded.name() + ")");
  padded->data_type = x.data_type;
  padded->set_shape(std::move(padded_sizes));
  parser->set_output("padded", parser.context.add_tensor(std::move(padded)));
}

// Reads the operators that move blocks of pixels to channels, or back. The model parser has already checked the
// arguments. Operators that neither pad nor crop need no arguments if all sizes are static.
void read_shuffle(OperationParser<op::shuffle>& parser) {
  const Tensor& x = parser.read_input("input", "x");
  const Tensor& result = parser.create_output("output");
  const bool needs_arguments = parser->rearranges_batch() || result.has_dynamic_shape();
  if (!needs_arguments) return;
  const std::vector<int64_t> factors = parser.read_ints(block_size_parameter(*parser.op));
  if (factors.empty() || factors.size() > parser->factors.size()) fail_reading("Invalid scaling factor value");
  std::ranges::copy(factors, parser->factors.begin());
  if (parser->rearranges_batch()) read_paddings(parser, x, result);
}

}  // namespace

// Returns the functions that convert operators of the model that pad, tile or shuffle tensors to the compiler's
// operations. Each entry lists the names of operators, the class of the operation that is created, and the steps that
// initialize it. For example, store_constant(&op::band_part::lower, "lower", -1) stores the constant argument "lower"
// in a member of the operation, or -1 if the argument is missing.
NamedReaders pad_readers() {
  NamedReaders readers = {
      {"pad", make_reader<op::pad>(read_pad_amounts, read_pad_mode)},
      {"tile", parse_tile},
      {"band_part",
       make_reader<op::band_part>(store_input("input", "x"), store_constant(&op::band_part::lower, "lower", -1),
                                  store_constant(&op::band_part::upper, "upper", -1), store_output())}};
  add_readers(
      readers,
      {"pixel_shuffle", "pixel_unshuffle", "depth_to_space", "space_to_depth", "batch_to_space", "space_to_batch"},
      make_reader<op::shuffle>(read_shuffle));
  return readers;
}

}  // namespace velt::graph_compiler
