// Operators that pad, repeat and rearrange tensors, or keep a band of them.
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

// Negative amounts crop: the pad makes a larger tensor, of which a slice keeps a part.
void crop_result(Reading<op::pad>& reading, const std::vector<int64_t>& amounts) {
  Subgraph& block = reading.context.subgraph();
  Tensor* result = reading.output_now("output", 0);
  Tensor* padded = add_clone(block, *result, result->name() + "_pre_sliced");
  const size_t rank = result->rank();
  auto crop = std::make_unique<op::slice>();
  crop->begin = crop->end = crop->squeeze_mask = op::slice::list(rank, 0);
  crop->stride = crop->begin_mask = crop->end_mask = op::slice::list(rank, 1);
  size_list sizes = result->shape;
  for (size_t k = 0; k < rank; ++k) {
    const int64_t before = std::min<int64_t>(amounts[2 * k], 0), after = std::min<int64_t>(amounts[2 * k + 1], 0);
    if (before) crop->begin[k] = -before, crop->begin_mask[k] = 0;
    if (after) crop->end[k] = after, crop->end_mask[k] = 0;
    if (sizes[k] >= 0) sizes[k] -= before + after;
  }
  padded->set_shape(sizes);
  reading->set_output("output", padded);
  crop->set_input("input", padded);
  crop->set_output("output", result);
  crop->normalize_bounds();
  block.add_operation(std::move(crop));
}

void read_amounts(Reading<op::pad>& reading) {
  const size_t rank = reading.input("input", "x").rank();
  reading->pads.assign(2 * rank, 0);
  if (!reading.value("pad")) {
    reading.input("pad", "pad");
    reading.output("output");
    return;
  }
  std::vector<int64_t> amounts = reading.ints("pad");
  if (amounts.size() % 2 != 0 || amounts.size() > 2 * rank)
    reading.fail("Pad cannot exceed twice of input rank and must be even");
  amounts.insert(amounts.begin(), 2 * rank - amounts.size(), 0);       // they are those of the last dimensions
  std::ranges::transform(amounts, reading->pads.begin(), [](int64_t n) { return std::max<int64_t>(n, 0); });
  if (amounts == reading->pads) reading.output("output");
  else crop_result(reading, amounts);
}

void read_border(Reading<op::pad>& reading) {
  static constexpr NamedCode modes[] = {
      {"constant", pad_constant}, {"reflect", pad_reflect}, {"replicate", pad_replicate}};
  const std::string mode = reading.constant<std::string>("mode", "constant");
  reading->mode = code_of_name(modes, mode);
  if (reading->mode == no_code) reading.fail("Unsupported pad mode '" + mode + "'");
  if (reading->mode != pad_constant || !reading.value("constant_val")) return;
  reading->constant_value = reading.constant<float>("constant_val", 0);
  reading.bind_weight_scalar("pad_value", reading->constant_value);
}

// --- tile ---

int parse_tile(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  const OpReader repeat = reads<op::tile>(in("input", "x"), [](Reading<op::tile>& reading) {
    const size_t rank = reading->input("input")->rank();
    if (reading.value("reps")) for (const int64_t n : reading.ints("reps")) reading->reps.push_back(int32_t(n));
    else reading.input("reps", "reps"), reading->reps.assign(rank, -1);
  }, out());
  const OpReader copy = reads<op::copy>(in("input", "x"), out());
  const QEF::IRValue* reps = source.TryGetParameterValue("reps", 0);
  const auto counts = reps ? reps->AsTensor().TryGetDataView<int32_t>() : std::nullopt;
  const bool once = counts && std::ranges::all_of(*counts, [](int32_t n) { return n == 1; });
  return (once ? copy : repeat)(context, source, names);
}

// --- Images ---

// The parser has checked the numbers; sizes that are known say all that shuffled channels need.
void read_shuffle(Reading<op::shuffle>& reading) {
  const Tensor& x = reading.input("input", "x");
  Tensor& result = reading.output("output");
  if (!reading->has_border() && !result.has_dynamic_shape()) return;
  const char* factors = reading->mode == pixel_shuffle     ? "upscale_factor"
                        : reading->mode == pixel_unshuffle ? "downscale_factor"
                        : reading->has_border()            ? "block_shape"
                                                           : "block_size";
  const std::vector<int64_t> given = reading.ints(factors);
  if (given.empty() || given.size() > reading->factors.size()) reading.fail("Invalid scaling factor value");
  std::ranges::copy(given, reading->factors.begin());
  if (!reading->has_border()) return;

  const bool gathers = reading->mode == space_to_batch;
  const Tensor& images = gathers ? x : result;
  const std::vector<int64_t> amounts = reading.ints(gathers ? "paddings" : "crops");
  reading->paddings.assign(4, 0);
  reading->paddings.insert(reading->paddings.end(), amounts.begin(), amounts.end());
  size_list sizes = images.shape;
  for (size_t k = 2; k < sizes.size(); ++k)
    if (sizes[k] >= 0) sizes[k] += reading->paddings[2 * k] + reading->paddings[2 * k + 1];
  auto padded = std::make_unique<Tensor>("_anon_padded(of:" + images.name() + ")");
  padded->data_type = x.data_type;
  padded->set_shape(std::move(sizes));
  reading->set_output("padded", reading.context.add_tensor(std::move(padded)));
}

}  // namespace

ReaderRows pad_readers() {
  ReaderRows rows = {{"pad", reads<op::pad>(read_amounts, read_border)},
                     {"tile", parse_tile},
                     {"band_part", reads<op::band_part>(in("input", "x"), number(&op::band_part::lower, "lower", -1),
                                                        number(&op::band_part::upper, "upper", -1), out())}};
  add_rows(rows,
           {"pixel_shuffle", "pixel_unshuffle", "depth_to_space", "space_to_depth", "batch_to_space", "space_to_batch"},
           reads<op::shuffle>(read_shuffle));
  return rows;
}

}  // namespace velt::graph_compiler
