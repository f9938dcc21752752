#include "kernels/sparse_weights/convolution_weights.h"

#include "foundation/element.h"
#include "foundation/message.h"
#include "kernels/conversion/conversion.h"

#include <algorithm>
#include <limits>

namespace velt {
namespace {

// Byte offsets of fields in the header. `count_offset` is valid for all encodings, the other offsets only for encodings
// with weight lists.
constexpr size_t count_offset = 4, values_offset = 16, list_sizes_offset = 128, deltas_offset = 152;
constexpr uint64_t max_list_size = std::numeric_limits<uint16_t>::max();

// --- Layers that encodings support ------------------------------------------------------------------

bool has_fp32_bias(const sparse_convolution_traits& layer) {
  return layer.bias_type == 0 || layer.bias_type == VELTDataTypeFloat32;
}

bool is_fp16_layer(const sparse_convolution_traits& layer) {
  return layer.weight_type == VELTDataTypeFloat16 && layer.input_type == VELTDataTypeFloat16 &&
         layer.output_type == VELTDataTypeFloat16 && (has_fp32_bias(layer) || layer.bias_type == VELTDataTypeFloat16);
}
bool is_fp32_layer(const sparse_convolution_traits& layer) {
  return (layer.weight_type == VELTDataTypeFloat32 || layer.weight_type == VELTDataTypeFloat16) &&
         layer.input_type == VELTDataTypeFloat32 && layer.output_type == VELTDataTypeFloat32 && has_fp32_bias(layer);
}
// Whether the row and the column of each weight fit into four bits.
bool has_small_window(const sparse_convolution_traits& layer) {
  return layer.rows.window_size <= 15 && layer.columns.window_size <= 15;
}

constexpr auto is_fp16_with_small_window = [](const sparse_convolution_traits& layer) {
  return is_fp16_layer(layer) && has_small_window(layer);
};
constexpr auto is_fp32_with_small_window = [](const sparse_convolution_traits& layer) {
  return is_fp32_layer(layer) && has_small_window(layer);
};
constexpr auto has_fp16_weights = [](const sparse_convolution_traits& layer) {
  return layer.weight_type == VELTDataTypeFloat16;
};
constexpr auto has_only_fp32 = [](const sparse_convolution_traits& layer) {
  return layer.weight_type == VELTDataTypeFloat32 && layer.input_type == VELTDataTypeFloat32 &&
         layer.output_type == VELTDataTypeFloat32;
};

// All encodings of sparse convolution weights, in the order in which they are tried. Weights are encoded with the first
// one that supports them.
constexpr convolution_encoding convolution_encodings[] = {
    {.id = 5, .is_fp16 = true, .needs_vxa = true,
     .supports = is_fp16_layer, .encode = encode_shared_rows, .decode = decode_shared_rows},
    {.id = 1, .is_fp16 = true, .has_fp16_sums = true,
     .supports = is_fp16_layer, .encode = encode_deltas, .decode = decode_deltas},
    {.id = 3, .is_fp16 = true, .has_fp16_sums = true,
     .supports = is_fp16_with_small_window, .encode = encode_coordinates, .decode = decode_coordinates},
    {.id = 7, .is_fp16 = true, .needs_vxa = true,
     .supports = has_fp16_weights, .encode = encode_shared_rows, .decode = decode_shared_rows},
    {.id = 8, .needs_vxa = true, .supports = has_only_fp32, .encode = encode_shared_rows, .decode = decode_shared_rows},
    {.id = 6, .needs_vxa = true, .supports = has_only_fp32, .encode = encode_shared_rows, .decode = decode_shared_rows},
    {.id = 2, .supports = is_fp32_layer, .encode = encode_deltas, .decode = decode_deltas},
    {.id = 4, .supports = is_fp32_with_small_window, .encode = encode_coordinates, .decode = decode_coordinates}};

// --- Lists ------------------------------------------------------------------------------------------

// Collects the nonzero weights of all output channels, and a 16-bit code for the position of each weight.
struct weight_list_writer {
  std::vector<uint16_t> list_sizes{0}, codes;
  std::vector<float> values;

  void add_weight(uint64_t code, float value) {
    codes.push_back(static_cast<uint16_t>(code));
    values.push_back(value);
  }
  // Ends the list of weights of an output channel. Returns false if the list has too many weights for its 16-bit size.
  bool finish_list() {
    const size_t count = codes.size() - finished_count_;
    finished_count_ = codes.size();
    list_sizes.push_back(static_cast<uint16_t>(count));
    return count <= max_list_size;
  }
  // Writes the weights and the codes of their positions to a buffer. If the codes are deltas, they are the last
  // section. Otherwise, they directly follow the weights.
  bool write_buffer(const convolution_encoding& encoding, const sparse_convolution_traits& layer, bool are_deltas,
                    const convolution_encode_request& request) const {
    const VELTDataType type = encoding.value_type(layer);
    std::vector<std::byte> converted(values.size() * element_bytes(type));
    convert_elements(values.size(), VELTDataTypeFloat32, values.data(), type, converted.data());
    buffer_writer buffer(convolution_header_size);
    buffer.set_field(values_offset, buffer.add_section(converted));
    if (!are_deltas) buffer.add_section(codes);
    buffer.set_field(list_sizes_offset, buffer.add_section(list_sizes));
    if (are_deltas) buffer.set_field(deltas_offset, buffer.add_section(codes));
    return write_encoded_convolution(buffer, encoding, layer, codes.size(), 64, request);
  }

 private:
  size_t finished_count_ = 0;
};

// Reads the weight lists of all output channels. Calls decode_position(code, is_first_of_list, weight) for each weight.
// This function must set the input channel, the row and the column of `weight`. Returns false if `decode_position`
// returns false, or if the buffer is invalid.
template <class Decode>
bool read_lists(const buffer_reader& buffer, const sparse_convolution_traits& layer, VELTDataType type,
                uint64_t codes_offset, weight_lists& decoded_weights, Decode decode_position) {
  const std::byte* const list_sizes =
      buffer.section_ptr(buffer.read_uint64(list_sizes_offset), (layer.output_channels + 1) * sizeof(uint16_t));
  if (!list_sizes) return false;
  size_t weight_count = 0;
  for (size_t output_channel = 0; output_channel < layer.output_channels; ++output_channel)
    decoded_weights.output_ends.push_back(weight_count += load_unaligned<uint16_t>(list_sizes, output_channel + 1));
  const std::byte *const codes = buffer.section_ptr(codes_offset, weight_count * sizeof(uint16_t)),
                  *const values =
                      buffer.section_ptr(buffer.read_uint64(values_offset), weight_count * element_bytes(type));
  if (!codes || !values) return false;
  decoded_weights.entries.reserve(weight_count);
  for (size_t i = 0, output_channel = 0; i < weight_count; ++i) {
    bool is_first_of_list = i == 0;
    for (; i == decoded_weights.output_ends[output_channel]; ++output_channel) is_first_of_list = true;
    sparse_weight weight{};
    if (!decode_position(load_unaligned<uint16_t>(codes, i), is_first_of_list, weight) ||
        weight.input_channel >= layer.input_channels || weight.row >= layer.rows.window_size ||
        weight.column >= layer.columns.window_size)
      return false;
    weight.value = load_weight(values, i, element_bytes(type));
    decoded_weights.entries.push_back(weight);
  }
  return true;
}

}  // namespace

// --- Distances between input elements ---------------------------------------------------------------
// A code is the distance between the input elements by which two successive weights are multiplied. Distances are
// counted in elements of the padded input, so the encoded weights are only valid for one image size.

bool encode_deltas(const convolution_encoding& encoding, const sparse_convolution_traits& layer,
                   const weight_lists& weights, const convolution_encode_request& request) {
  const auto row_dilation = static_cast<uint64_t>(layer.rows.dilation),
             column_dilation = static_cast<uint64_t>(layer.columns.dilation);
  weight_list_writer list_writer;
  size_t weight_index = 0;
  for (const size_t end : weights.output_ends) {
    for (uint64_t previous = 0, position; weight_index < end; ++weight_index, previous = position) {
      const sparse_weight& weight = weights.entries[weight_index];
      position = (weight.input_channel * layer.padded_height + weight.row * row_dilation) * layer.padded_width +
                 weight.column * column_dilation;
      if (position < previous || position - previous > std::numeric_limits<uint16_t>::max()) return false;
      list_writer.add_weight(position - previous, weight.value);
    }
    if (!list_writer.finish_list()) return false;
  }
  return list_writer.write_buffer(encoding, layer, true, request);
}

bool decode_deltas(const convolution_encoding& encoding, const sparse_convolution_traits& layer,
                   const buffer_reader& buffer, weight_lists& decoded_weights) {
  const uint64_t width = layer.padded_width, plane_size = layer.padded_height * width;
  const auto row_dilation = static_cast<uint64_t>(layer.rows.dilation),
             column_dilation = static_cast<uint64_t>(layer.columns.dilation);
  if (plane_size == 0 || plane_size > std::numeric_limits<uint32_t>::max()) return false;
  uint64_t input_channel = 0, position = 0;          // `position` is an offset in the plane of `input_channel`
  return read_lists(buffer, layer, encoding.value_type(layer), buffer.read_uint64(deltas_offset), decoded_weights,
                    [&](uint16_t delta, bool is_first_of_list, sparse_weight& weight) {
                      if (is_first_of_list) input_channel = position = 0;
                      position += delta;
                      if (position >= plane_size) input_channel += position / plane_size, position %= plane_size;
                      const auto row = static_cast<uint32_t>(position) / static_cast<uint32_t>(width),
                                 column = static_cast<uint32_t>(position) % static_cast<uint32_t>(width);
                      weight = {static_cast<uint32_t>(input_channel), static_cast<uint32_t>(row / row_dilation),
                                static_cast<uint32_t>(column / column_dilation), 0};
                      return input_channel < layer.input_channels && row % row_dilation == 0 &&
                             column % column_dilation == 0;
                    });
}

// --- Input channel, row and column ------------------------------------------------------------------
// A code consists of the distance from the previous input channel (8 bits), the row (4 bits) and the column (4 bits).
// If the distance is too large for 8 bits, zero weights are inserted in between.

bool encode_coordinates(const convolution_encoding& encoding, const sparse_convolution_traits& layer,
                        const weight_lists& weights, const convolution_encode_request& request) {
  const size_t entry_bytes = 2 * element_bytes(encoding.value_type(layer)) + 4;
  if (!check_workspace(request, weights.entries.size() * entry_bytes + 2 * weights.output_ends.size() + 2))
    return false;
  constexpr uint32_t max_input_delta = 255;
  weight_list_writer list_writer;
  size_t weight_index = 0;
  for (const size_t end : weights.output_ends) {
    for (uint32_t previous_input = 0; weight_index < end; ++weight_index) {
      const sparse_weight& weight = weights.entries[weight_index];
      for (; weight.input_channel - previous_input > max_input_delta; previous_input += max_input_delta)
        list_writer.add_weight(max_input_delta << 8, 0);
      list_writer.add_weight((weight.input_channel - previous_input) << 8 | weight.row << 4 | weight.column,
                             weight.value);
      previous_input = weight.input_channel;
    }
    if (!list_writer.finish_list()) return false;
  }
  return list_writer.write_buffer(encoding, layer, false, request);
}

bool decode_coordinates(const convolution_encoding& encoding, const sparse_convolution_traits& layer,
                        const buffer_reader& buffer, weight_lists& decoded_weights) {
  const VELTDataType type = encoding.value_type(layer);
  const uint64_t values = buffer.read_uint64(values_offset),
                 codes = values + uint64_t{buffer.read_uint32(count_offset)} * element_bytes(type);
  uint32_t input_channel = 0;
  return codes >= values && read_lists(buffer, layer, type, codes, decoded_weights,
                                       [&](uint32_t code, bool is_first_of_list, sparse_weight& weight) {
                                         input_channel = (is_first_of_list ? 0 : input_channel) + (code >> 8);
                                         weight = {input_channel, code >> 4 & 15, code & 15, 0};
                                         return true;
                                       });
}

// --- All encodings ----------------------------------------------------------------------------------

const convolution_encoding* find_convolution_encoding(uint32_t id) {
  const auto* const encoding = std::ranges::find(convolution_encodings, id, &convolution_encoding::id);
  return encoding == std::end(convolution_encodings) ? nullptr : encoding;
}

bool encode_convolution(const sparse_convolution_traits& layer, const weight_lists& weights, bool fp16_sums,
                        bool has_dynamic_size, const convolution_encode_request& request) {
  return std::ranges::any_of(convolution_encodings, [&](const convolution_encoding& encoding) {
    const bool needs_static_size = encoding.encode == encode_deltas;
    return !encoding.needs_vxa && (fp16_sums || !encoding.has_fp16_sums) && !(has_dynamic_size && needs_static_size) &&
           encoding.supports(layer) && encoding.encode(encoding, layer, weights, request);
  });
}

std::span<const std::byte> encoded_convolution_span(const void* data) {
  const auto* const buffer = static_cast<const std::byte*>(data);
  if (!buffer || !find_convolution_encoding(load_unaligned<uint32_t>(buffer))) return {};
  return {buffer, load_unaligned<uint32_t>(buffer + convolution_size_offset)};
}

decoded_convolution decode_convolution(std::span<const std::byte> buffer, const sparse_convolution_traits& layer) {
  const buffer_reader reader(buffer, convolution_header_size, convolution_size_offset);
  const convolution_encoding* const encoding = reader ? find_convolution_encoding(reader.encoding_id()) : nullptr;
  decoded_convolution result{encoding, {}};
  return encoding && encoding->decode(*encoding, layer, reader, result.weights) ? result : decoded_convolution{};
}

bool check_workspace(const convolution_encode_request& request, std::optional<uint64_t> required_size,
                     size_t alignment) {
  if (!request.workspace) return true;
  const uint64_t padding = -reinterpret_cast<uintptr_t>(request.workspace) % alignment;
  return (required_size && request.workspace_size >= padding && *required_size <= request.workspace_size - padding) ||
         report_failure<false>("VELT Convolution Sparsify: insufficient memory allocated memory to sparsify");
}

bool write_encoded_convolution(buffer_writer& buffer, const convolution_encoding& encoding,
                               const sparse_convolution_traits& layer, size_t entry_count, size_t alignment,
                               const convolution_encode_request& request) {
  if (buffer.size() >= layer.dense_bytes) return false;
  buffer.set_field(0, encoding.id);
  buffer.set_field(count_offset, static_cast<uint32_t>(entry_count));
  buffer.set_field(convolution_size_offset, static_cast<uint32_t>(buffer.size()));
  void* const memory = buffer.write(request.out->data, request.parameters, alignment,
                                    "VELT Convolution Sparsify: output allocation failed");
  if (!memory) return false;
  request.out->data = memory;
  request.out->stride[0] = buffer.size();
  return true;
}

}  // namespace velt
