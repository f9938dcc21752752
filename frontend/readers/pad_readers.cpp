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

// Handles negative pads, which crop the tensor. Applies the positive pads first, then adds a slice that crops the
// padded tensor.
void crop_padded_result(OperationParser<op::pad>& parser, const std::vector<int64_t>& signed_pads) {
  Subgraph& block = parser.context.subgraph();
  Tensor* result = parser.add_output("output", 0);
  Tensor* padded = add_tensor_like(block, *result, result->name() + "_pre_sliced");
  const size_t rank = result->rank();
  auto crop = std::make_unique<op::slice>();
  crop->begin = crop->end = crop->squeeze_mask = op::slice::int_list(rank, 0);
  crop->stride = crop->begin_mask = crop->end_mask = op::slice::int_list(rank, 1);
  size_list sizes = result->shape;
  for (size_t k = 0; k < rank; ++k) {
    const int64_t negative_begin_pad = std::min<int64_t>(signed_pads[2 * k], 0),
                  negative_end_pad = std::min<int64_t>(signed_pads[2 * k + 1], 0);
    if (negative_begin_pad) crop->begin[k] = -negative_begin_pad, crop->begin_mask[k] = 0;
    if (negative_end_pad) crop->end[k] = negative_end_pad, crop->end_mask[k] = 0;
    if (sizes[k] >= 0) sizes[k] -= negative_begin_pad + negative_end_pad;
  }
  padded->set_shape(sizes);
  parser->set_output("output", padded);
  crop->set_input("input", padded);
  crop->set_output("output", result);
  crop->normalize_bounds();
  block.add_operation(std::move(crop));
}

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
    parser.fail("Pad cannot exceed twice of input rank and must be even");
  signed_pads.insert(signed_pads.begin(), 2 * rank - signed_pads.size(), 0);  // dimensions without pads come first
  std::ranges::transform(signed_pads, parser->pads.begin(), [](int64_t n) { return std::max<int64_t>(n, 0); });
  if (signed_pads == parser->pads) parser.create_output("output");
  else crop_padded_result(parser, signed_pads);
}

void read_pad_mode(OperationParser<op::pad>& parser) {
  static constexpr NamedCode modes[] = {
      {"constant", pad_constant}, {"reflect", pad_reflect}, {"replicate", pad_replicate}};
  const std::string mode = parser.read_constant<std::string>("mode", "constant");
  parser->mode = find_code(modes, mode);
  if (parser->mode == no_code) parser.fail("Unsupported pad mode '" + mode + "'");
  if (parser->mode != pad_constant || !parser.find_constant_value("constant_val")) return;
  parser->constant_value = parser.read_constant<float>("constant_val", 0);
  parser.add_scalar_weight_input("pad_value", parser->constant_value);
}

// --- tile ---

int parse_tile(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  const OpReader read_tile = make_reader<op::tile>(store_input("input", "x"), [](OperationParser<op::tile>& parser) {
    const size_t rank = parser->input("input")->rank();
    if (parser.find_constant_value("reps"))
      for (const int64_t n : parser.read_ints("reps")) parser->reps.push_back(int32_t(n));
    else parser.read_input("reps", "reps"), parser->reps.assign(rank, -1);
  }, store_output());
  const OpReader read_copy = make_reader<op::copy>(store_input("input", "x"), store_output());
  const QEF::IRValue* reps = qef_op.TryGetParameterValue("reps", 0);
  const auto repetitions = reps ? reps->AsTensor().TryGetDataView<int32_t>() : std::nullopt;
  const bool is_copy = repetitions && std::ranges::all_of(*repetitions, [](int32_t n) { return n == 1; });
  return (is_copy ? read_copy : read_tile)(context, qef_op, opsets);
}

// --- Images ---

// Reads the operators that move blocks of pixels to channels, or back. The model parser has already checked the
// arguments. Operators that neither pad nor crop need no arguments if all sizes are static.
void read_shuffle(OperationParser<op::shuffle>& parser) {
  const Tensor& x = parser.read_input("input", "x");
  Tensor& result = parser.create_output("output");
  if (!parser->rearranges_batch() && !result.has_dynamic_shape()) return;
  const char* factor_parameter = parser->mode == pixel_shuffle     ? "upscale_factor"
                                 : parser->mode == pixel_unshuffle ? "downscale_factor"
                                 : parser->rearranges_batch()            ? "block_shape"
                                                                   : "block_size";
  const std::vector<int64_t> factors = parser.read_ints(factor_parameter);
  if (factors.empty() || factors.size() > parser->factors.size()) parser.fail("Invalid scaling factor value");
  std::ranges::copy(factors, parser->factors.begin());
  if (!parser->rearranges_batch()) return;

  const bool is_space_to_batch = parser->mode == space_to_batch;
  const Tensor& unpadded = is_space_to_batch ? x : result;
  const std::vector<int64_t> pads_or_crops = parser.read_ints(is_space_to_batch ? "paddings" : "crops");
  parser->paddings.assign(4, 0);
  parser->paddings.insert(parser->paddings.end(), pads_or_crops.begin(), pads_or_crops.end());
  size_list padded_sizes = unpadded.shape;
  for (size_t k = 2; k < padded_sizes.size(); ++k)
    if (padded_sizes[k] >= 0) padded_sizes[k] += parser->paddings[2 * k] + parser->paddings[2 * k + 1];
  auto padded = std::make_unique<Tensor>("_anon_padded(of:" + unpadded.name() + ")");
  padded->data_type = x.data_type;
  padded->set_shape(std::move(padded_sizes));
  parser->set_output("padded", parser.context.add_tensor(std::move(padded)));
}

}  // namespace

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
