#include "kernels/sparse_weights/convolution_weights.h"

#include "foundation/element.h"
#include "foundation/message.h"
#include "kernels/conversion/conversion.h"

#include <algorithm>
#include <limits>

namespace velt {
namespace {

// Places in the header: the count for all encodings, the others for those in lists.
constexpr size_t header_count = 4, header_values = 16, header_list_sizes = 128, header_steps = 152;
constexpr uint64_t most_in_list = std::numeric_limits<uint16_t>::max();

// --- Layers that encodings take ---------------------------------------------------------------------

bool has_float_bias(const sparse_layer& layer) { return layer.bias == 0 || layer.bias == VELTDataTypeFloat32; }

bool is_half_layer(const sparse_layer& layer) {
  return layer.weights == VELTDataTypeFloat16 && layer.input == VELTDataTypeFloat16 &&
         layer.output == VELTDataTypeFloat16 && (has_float_bias(layer) || layer.bias == VELTDataTypeFloat16);
}
bool is_float_layer(const sparse_layer& layer) {
  return (layer.weights == VELTDataTypeFloat32 || layer.weights == VELTDataTypeFloat16) &&
         layer.input == VELTDataTypeFloat32 && layer.output == VELTDataTypeFloat32 && has_float_bias(layer);
}
// Rows and columns of a kernel that four bits tell.
bool is_small(const sparse_layer& layer) { return layer.rows.window <= 15 && layer.columns.window <= 15; }

constexpr auto is_small_half_layer = [](const sparse_layer& layer) { return is_half_layer(layer) && is_small(layer); };
constexpr auto is_small_float_layer = [](const sparse_layer& l) { return is_float_layer(l) && is_small(l); };
constexpr auto has_half_weights = [](const sparse_layer& layer) { return layer.weights == VELTDataTypeFloat16; };
constexpr auto has_only_floats = [](const sparse_layer& layer) {
  return layer.weights == VELTDataTypeFloat32 && layer.input == VELTDataTypeFloat32 &&
         layer.output == VELTDataTypeFloat32;
};

// In the order in which they are tried.
constexpr convolution_encoding convolution_encodings[] = {
    {.kind = 5, .has_halves = true, .needs_vxa = true,
     .accepts = is_half_layer, .encode = encode_rows, .decode = decode_rows},
    {.kind = 1, .has_halves = true, .has_narrow_sums = true,
     .accepts = is_half_layer, .encode = encode_steps, .decode = decode_steps},
    {.kind = 3, .has_halves = true, .has_narrow_sums = true,
     .accepts = is_small_half_layer, .encode = encode_places, .decode = decode_places},
    {.kind = 7, .has_halves = true, .needs_vxa = true,
     .accepts = has_half_weights, .encode = encode_rows, .decode = decode_rows},
    {.kind = 8, .needs_vxa = true, .accepts = has_only_floats, .encode = encode_rows, .decode = decode_rows},
    {.kind = 6, .needs_vxa = true, .accepts = has_only_floats, .encode = encode_rows, .decode = decode_rows},
    {.kind = 2, .accepts = is_float_layer, .encode = encode_steps, .decode = decode_steps},
    {.kind = 4, .accepts = is_small_float_layer, .encode = encode_places, .decode = decode_places}};

// --- Lists ------------------------------------------------------------------------------------------

// Entries of 16 bits and their values, output channel after output channel.
struct entry_lists {
  std::vector<uint16_t> counts{0}, codes;
  std::vector<float> values;

  void add(uint64_t code, float value) {
    codes.push_back(static_cast<uint16_t>(code));
    values.push_back(value);
  }
  // Everything since the last call is an output channel's list. False if it is too long.
  bool end_list() {
    const size_t count = codes.size() - ended_;
    ended_ = codes.size();
    counts.push_back(static_cast<uint16_t>(count));
    return count <= most_in_list;
  }
  // Places have their codes right behind the values, steps behind all.
  bool write(const convolution_encoding& as, const sparse_layer& layer, bool are_steps,
             const sparsify_request& request) const {
    const VELTDataType type = as.value_type(layer);
    std::vector<std::byte> packed(values.size() * element_bytes(type));
    convert_elements(values.size(), VELTDataTypeFloat32, values.data(), type, packed.data());
    block_sections block(convolution_header_size);
    block.set(header_values, block.add(packed));
    if (!are_steps) block.add(codes);
    block.set(header_list_sizes, block.add(counts));
    if (are_steps) block.set(header_steps, block.add(codes));
    return write_block(block, as, layer, codes.size(), 64, request);
  }

 private:
  size_t ended_ = 0;
};

// Calls take(entry, weight) to fill in the place of each entry's weight; false ends the walk.
template <class Take>
bool read_lists(const block_reader& block, const sparse_layer& layer, VELTDataType type, uint64_t codes_at,
                kernel_lists& to, Take take) {
  const std::byte* const counts =
      block.section(block.long_word(header_list_sizes), (layer.outputs + 1) * sizeof(uint16_t));
  if (!counts) return false;
  size_t total = 0;
  for (size_t o = 0; o < layer.outputs; ++o) to.ends.push_back(total += value_at<uint16_t>(counts, o + 1));
  const std::byte *const codes = block.section(codes_at, total * sizeof(uint16_t)),
                  *const values = block.section(block.long_word(header_values), total * element_bytes(type));
  if (!codes || !values) return false;
  to.all.reserve(total);
  for (size_t i = 0, o = 0; i < total; ++i) {
    bool is_first = i == 0;
    for (; i == to.ends[o]; ++o) is_first = true;
    placed_weight weight{};
    if (!take(value_at<uint16_t>(codes, i), is_first, weight) || weight.input >= layer.inputs ||
        weight.row >= layer.rows.window || weight.column >= layer.columns.window)
      return false;
    weight.value = weight_at(values, i, element_bytes(type));
    to.all.push_back(weight);
  }
  return true;
}

}  // namespace

// --- Steps between inputs ---------------------------------------------------------------------------
// They count elements of the padded planes, so that a block suits one size of image only.

bool encode_steps(const convolution_encoding& as, const sparse_layer& layer, const kernel_lists& weights,
                  const sparsify_request& request) {
  const auto down = static_cast<uint64_t>(layer.rows.dilation), across = static_cast<uint64_t>(layer.columns.dilation);
  entry_lists entries;
  size_t i = 0;
  for (const size_t end : weights.ends) {
    for (uint64_t before = 0, place; i < end; ++i, before = place) {
      const placed_weight& w = weights.all[i];
      place = (w.input * layer.padded_height + w.row * down) * layer.padded_width + w.column * across;
      if (place < before || place - before > std::numeric_limits<uint16_t>::max()) return false;
      entries.add(place - before, w.value);
    }
    if (!entries.end_list()) return false;
  }
  return entries.write(as, layer, true, request);
}

bool decode_steps(const convolution_encoding& as, const sparse_layer& layer, const block_reader& block,
                  kernel_lists& to) {
  const uint64_t width = layer.padded_width, plane = layer.padded_height * width;
  const auto down = static_cast<uint64_t>(layer.rows.dilation), across = static_cast<uint64_t>(layer.columns.dilation);
  if (plane == 0 || plane > std::numeric_limits<uint32_t>::max()) return false;
  uint64_t input = 0, place = 0;                     // in the plane of this input channel
  return read_lists(block, layer, as.value_type(layer), block.long_word(header_steps), to,
                    [&](uint16_t step, bool is_first, placed_weight& weight) {
                      if (is_first) input = place = 0;
                      place += step;
                      if (place >= plane) input += place / plane, place %= plane;
                      const auto row = static_cast<uint32_t>(place) / static_cast<uint32_t>(width),
                                 column = static_cast<uint32_t>(place) % static_cast<uint32_t>(width);
                      weight = {static_cast<uint32_t>(input), static_cast<uint32_t>(row / down),
                                static_cast<uint32_t>(column / across), 0};
                      return input < layer.inputs && row % down == 0 && column % across == 0;
                    });
}

// --- Input channel, row and column ------------------------------------------------------------------
// A step of up to 255 input channels, and four bits for row and column. More channels are crossed with zero weights.

bool encode_places(const convolution_encoding& as, const sparse_layer& layer, const kernel_lists& weights,
                   const sparsify_request& request) {
  const size_t entry_bytes = 2 * element_bytes(as.value_type(layer)) + 4;
  if (!has_workspace(request, weights.all.size() * entry_bytes + 2 * weights.ends.size() + 2)) return false;
  constexpr uint32_t gap = 255;
  entry_lists entries;
  size_t i = 0;
  for (const size_t end : weights.ends) {
    for (uint32_t before = 0; i < end; ++i) {
      const placed_weight& w = weights.all[i];
      for (; w.input - before > gap; before += gap) entries.add(gap << 8, 0);
      entries.add((w.input - before) << 8 | w.row << 4 | w.column, w.value);
      before = w.input;
    }
    if (!entries.end_list()) return false;
  }
  return entries.write(as, layer, false, request);
}

bool decode_places(const convolution_encoding& as, const sparse_layer& layer, const block_reader& block,
                   kernel_lists& to) {
  const VELTDataType type = as.value_type(layer);
  const uint64_t values = block.long_word(header_values),
                 codes = values + uint64_t{block.word(header_count)} * element_bytes(type);
  uint32_t input = 0;
  return codes >= values &&
         read_lists(block, layer, type, codes, to, [&](uint32_t code, bool is_first, placed_weight& weight) {
           input = (is_first ? 0 : input) + (code >> 8);
           weight = {input, code >> 4 & 15, code & 15, 0};
           return true;
         });
}

// --- All encodings ----------------------------------------------------------------------------------

const convolution_encoding* find_convolution_encoding(uint32_t kind) {
  const auto* const row = std::ranges::find(convolution_encodings, kind, &convolution_encoding::kind);
  return row == std::end(convolution_encodings) ? nullptr : row;
}

bool encode_convolution(const sparse_layer& layer, const kernel_lists& weights, bool narrow_sums,
                        bool has_unknown_sizes, const sparsify_request& request) {
  return std::ranges::any_of(convolution_encodings, [&](const convolution_encoding& as) {
    const bool suits_one_size = as.encode == encode_steps;
    return !as.needs_vxa && (narrow_sums || !as.has_narrow_sums) && !(has_unknown_sizes && suits_one_size) &&
           as.accepts(layer) && as.encode(as, layer, weights, request);
  });
}

std::span<const std::byte> sparse_convolution_at(const void* data) {
  const auto* const block = static_cast<const std::byte*>(data);
  if (!block || !find_convolution_encoding(value_at<uint32_t>(block))) return {};
  return {block, value_at<uint32_t>(block + convolution_total)};
}

decoded_kernels decode_convolution(std::span<const std::byte> block, const sparse_layer& layer) {
  const block_reader reader(block, convolution_header_size, convolution_total);
  const convolution_encoding* const as = reader ? find_convolution_encoding(reader.id()) : nullptr;
  decoded_kernels result{as, {}};
  return as && as->decode(*as, layer, reader, result.weights) ? result : decoded_kernels{};
}

bool has_workspace(const sparsify_request& request, std::optional<uint64_t> needed, size_t alignment) {
  if (!request.workspace) return true;
  const uint64_t before = -reinterpret_cast<uintptr_t>(request.workspace) % alignment;
  return (needed && request.workspace_size >= before && *needed <= request.workspace_size - before) ||
         refuse<false>("VELT Convolution Sparsify: insufficient memory allocated memory to sparsify");
}

bool write_block(block_sections& block, const convolution_encoding& as, const sparse_layer& layer, size_t count,
                 size_t alignment, const sparsify_request& request) {
  if (block.size() >= layer.dense_bytes) return false;
  block.set(0, as.kind);
  block.set(header_count, static_cast<uint32_t>(count));
  block.set(convolution_total, static_cast<uint32_t>(block.size()));
  void* const memory = block.write(request.out->data, request.parameters, alignment,
                                   "VELT Convolution Sparsify: output allocation failed");
  if (!memory) return false;
  request.out->data = memory;
  request.out->stride[0] = block.size();
  return true;
}

}  // namespace velt
