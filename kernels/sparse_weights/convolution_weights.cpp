#include "kernels/sparse_weights/convolution_weights.h"

#include "foundation/checked.h"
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
  return layer.bias_type == no_data_type || layer.bias_type == VELTDataTypeFloat32;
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

// What the 16-bit codes of weights contain: distances between the input elements of successive weights, or the position
// of each weight in the kernel.
enum class code_kind { deltas, coordinates };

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
  // Writes the nonzero weights of all output channels to a buffer, with a 16-bit code for the position of each weight
  // in the kernel. `list_sizes` has the number of weights of each channel. Codes that are coordinates directly follow
  // the weights, while codes that are distances (deltas) are the last section. Returns false if the buffer isn't
  // smaller than the dense weights, or can't be allocated.
  bool write_buffer(const convolution_encoding& encoding, const sparse_convolution_traits& layer, code_kind kind,
                    const convolution_encode_request& request) const {
    constexpr size_t buffer_alignment = 64;
    const VELTDataType type = encoding.value_type(layer);
    std::vector<std::byte> converted(values.size() * element_bytes(type));
    convert_elements(values.size(), VELTDataTypeFloat32, values.data(), type, converted.data());
    buffer_writer buffer(convolution_header_size);
    buffer.set_field(values_offset, buffer.add_section(converted));
    if (kind == code_kind::coordinates) buffer.add_section(codes);
    buffer.set_field(list_sizes_offset, buffer.add_section(list_sizes));
    if (kind == code_kind::deltas) buffer.set_field(deltas_offset, buffer.add_section(codes));
    return write_encoded_convolution(buffer, encoding, layer, codes.size(), buffer_alignment, request);
  }

 private:
  size_t finished_count_ = 0;
};

// Reads the sizes of the lists of all output channels, and stores the index after the last weight of each list. Returns
// false if the buffer is invalid.
bool read_list_ends(const buffer_reader& buffer, size_t output_channels, call_vector<size_t>& ends) {
  const std::byte* const list_sizes =
      buffer.section_ptr(buffer.read_uint64(list_sizes_offset), (output_channels + 1) * sizeof(uint16_t));
  if (!list_sizes) return false;
  size_t end = 0;
  for (size_t output_channel = 0; output_channel < output_channels; ++output_channel) {
    end += load_unaligned<uint16_t>(list_sizes, output_channel + 1);         // the first size in the buffer is 0
    ends.push_back(end);
  }
  return true;
}

// Decodes the weights of a convolution, which are stored in a list for each output channel. Every weight has a 16-bit
// code for its position in the kernel. position_decoder.decode(code, weight) must set the input channel, the row and
// the column of `weight`, and return false if the code is invalid. position_decoder.start_list() is called before the
// first weight of each list. Returns false if the buffer is invalid.
template <class PositionDecoder>
bool read_lists(const buffer_reader& buffer, const sparse_convolution_traits& layer, VELTDataType type,
                uint64_t codes_offset, weight_lists& decoded_weights, PositionDecoder position_decoder) {
  if (!read_list_ends(buffer, layer.output_channels, decoded_weights.output_ends)) return false;
  const size_t weight_count = decoded_weights.output_ends.empty() ? 0 : decoded_weights.output_ends.back(),
               value_size = element_bytes(type);
  const std::byte* const codes = buffer.section_ptr(codes_offset, weight_count * sizeof(uint16_t));
  const std::byte* const values = buffer.section_ptr(buffer.read_uint64(values_offset), weight_count * value_size);
  if (!codes || !values) return false;

  decoded_weights.entries.reserve(weight_count);
  size_t i = 0;
  for (const size_t list_end : decoded_weights.output_ends) {
    position_decoder.start_list();
    for (; i < list_end; ++i) {
      sparse_weight weight{};
      if (!position_decoder.decode(load_unaligned<uint16_t>(codes, i), weight)) return false;
      const bool is_in_kernel = weight.input_channel < layer.input_channels && weight.row < layer.rows.window_size &&
                                weight.column < layer.columns.window_size;
      if (!is_in_kernel) return false;
      weight.value = load_weight(values, i, value_size);
      decoded_weights.entries.push_back(weight);
    }
  }
  return true;
}

// Decodes the distances between the input elements of successive weights.
class delta_decoder {
 public:
  explicit delta_decoder(const sparse_convolution_traits& layer)
      : plane_size_(layer.padded_height * layer.padded_width), width_(layer.padded_width),
        row_dilation_(static_cast<uint64_t>(layer.rows.dilation)),
        column_dilation_(static_cast<uint64_t>(layer.columns.dilation)) {}

  // Whether the size of the input is supported. Otherwise, nothing can be decoded.
  bool is_valid() const { return plane_size_ > 0 && plane_size_ <= std::numeric_limits<uint32_t>::max(); }

  void start_list() { position_ = 0; }
  // Moves to the next weight, and stores its input channel, row and column in the kernel in `weight`. `delta` is the
  // distance from the input element of the previous weight to that of this weight, when the kernel is at its first
  // position. The channels of the input are planes of `plane_size_` elements. `position_` is the element's index in all
  // planes. Returns false if no kernel position has this input element.
  bool decode(uint16_t delta, sparse_weight& weight) {
    position_ += delta;
    weight.input_channel = divide(position_, plane_reciprocal_);
    const uint32_t position_in_plane = position_ - weight.input_channel * static_cast<uint32_t>(plane_size_);
    weight.row = divide(position_in_plane, width_reciprocal_);
    weight.column = position_in_plane - weight.row * static_cast<uint32_t>(width_);
    return !is_dilated_ || remove_dilation(weight);
  }

 private:
  // Returns n / divisor, rounded down. Multiplying by the reciprocal is faster than dividing. The result is exact:
  // (n + 0.5) / divisor is at least 0.5 / divisor away from all integers, which is more than the rounding errors.
  static uint32_t divide(uint32_t n, double reciprocal) { return static_cast<uint32_t>((n + 0.5) * reciprocal); }

  // Converts the distances from the first row and column to indices of weights. Returns false if there is no weight.
  bool remove_dilation(sparse_weight& weight) const {
    if (weight.row % row_dilation_ != 0 || weight.column % column_dilation_ != 0) return false;
    weight.row = static_cast<uint32_t>(weight.row / row_dilation_);
    weight.column = static_cast<uint32_t>(weight.column / column_dilation_);
    return true;
  }

  const uint64_t plane_size_, width_;                // size of the padded input
  const double plane_reciprocal_ = 1 / static_cast<double>(plane_size_),
               width_reciprocal_ = 1 / static_cast<double>(width_);
  const uint64_t row_dilation_, column_dilation_;
  const bool is_dilated_ = row_dilation_ != 1 || column_dilation_ != 1;
  uint32_t position_ = 0;                            // can't overflow: lists have less than 2^16 deltas of 16 bits
};

// Decodes positions in the kernel. The upper 8 bits of a code are the distance from the previous input channel, the
// other ones the row and the column.
class coordinate_decoder {
 public:
  void start_list() { input_channel_ = 0; }
  bool decode(uint32_t code, sparse_weight& weight) {
    input_channel_ += code >> 8;
    weight.input_channel = input_channel_;
    weight.row = code >> 4 & 15;
    weight.column = code & 15;
    return true;
  }

 private:
  uint32_t input_channel_ = 0;
};

}  // namespace

// Encodes the nonzero weights of a convolution. For each weight, a delta tells which element of the input it is
// multiplied by when the kernel is at its first position. It is the distance from the element of the previous weight.
// For example, if the padded input is 10 elements wide, a weight in row 1 and column 2 has element 12. If the previous
// weight has element 5, the delta is 7. Returns false if a delta has more than 16 bits, or if the buffer can't be
// written.
bool encode_deltas(const convolution_encoding& encoding, const sparse_convolution_traits& layer,
                   const weight_lists& weights, const convolution_encode_request& request) {
  constexpr uint64_t max_delta = std::numeric_limits<uint16_t>::max();
  const auto row_dilation = static_cast<uint64_t>(layer.rows.dilation),
             column_dilation = static_cast<uint64_t>(layer.columns.dilation);
  weight_list_writer list_writer;
  for (size_t output_channel = 0; output_channel < weights.output_ends.size(); ++output_channel) {
    uint64_t previous_position = 0;
    for (const sparse_weight& weight : weights.weights_of(output_channel)) {
      const uint64_t input_row = weight.input_channel * layer.padded_height + weight.row * row_dilation,
                     position = input_row * layer.padded_width + weight.column * column_dilation;
      if (position < previous_position || position - previous_position > max_delta) return false;
      list_writer.add_weight(position - previous_position, weight.value);
      previous_position = position;
    }
    if (!list_writer.finish_list()) return false;
  }
  return list_writer.write_buffer(encoding, layer, code_kind::deltas, request);
}

bool decode_deltas(const convolution_encoding& encoding, const sparse_convolution_traits& layer,
                   const buffer_reader& buffer, weight_lists& decoded_weights) {
  const delta_decoder decoder(layer);
  if (!decoder.is_valid()) return false;
  return read_lists(buffer, layer, encoding.value_type(layer), buffer.read_uint64(deltas_offset), decoded_weights,
                    decoder);
}

// Encodes the weights of a convolution, with a 16-bit code for the position of each weight in the kernel. The code
// consists of the distance from the input channel of the previous weight (8 bits), the row and the column in the kernel
// (4 bits each). After a weight of input channel 5, the code of a weight of channel 7 in row 1 and column 2 is 0x0212.
// `weights` has a list for each output channel. Returns false if the weights can't be encoded.
bool encode_coordinates(const convolution_encoding& encoding, const sparse_convolution_traits& layer,
                        const weight_lists& weights, const convolution_encode_request& request) {
  // Callers must provide twice the memory that the weights and their codes take, and once that of the list sizes.
  const size_t value_size = element_bytes(encoding.value_type(layer)), code_size = sizeof(uint16_t),
               workspace_per_weight = 2 * (value_size + code_size),
               list_sizes_size = (weights.output_ends.size() + 1) * sizeof(uint16_t);
  if (!check_workspace(request, weights.entries.size() * workspace_per_weight + list_sizes_size)) return false;
  constexpr uint32_t max_channel_distance = 255;
  weight_list_writer list_writer;
  for (size_t output_channel = 0; output_channel < weights.output_ends.size(); ++output_channel) {
    uint32_t previous_channel = 0;
    for (const sparse_weight& weight : weights.weights_of(output_channel)) {
      // If the input channel is too far away, zero weights lead to it.
      while (weight.input_channel - previous_channel > max_channel_distance) {
        list_writer.add_weight(max_channel_distance << 8, 0);
        previous_channel += max_channel_distance;
      }
      const uint32_t channel_distance = weight.input_channel - previous_channel;
      list_writer.add_weight(channel_distance << 8 | weight.row << 4 | weight.column, weight.value);
      previous_channel = weight.input_channel;
    }
    if (!list_writer.finish_list()) return false;
  }
  return list_writer.write_buffer(encoding, layer, code_kind::coordinates, request);
}

bool decode_coordinates(const convolution_encoding& encoding, const sparse_convolution_traits& layer,
                        const buffer_reader& buffer, weight_lists& decoded_weights) {
  // The codes follow the weights.
  const VELTDataType type = encoding.value_type(layer);
  const uint64_t values = buffer.read_uint64(values_offset),
                 values_size = uint64_t{buffer.read_uint32(count_offset)} * element_bytes(type);
  const auto codes = checked_add(values, values_size);
  return codes && read_lists(buffer, layer, type, *codes, decoded_weights, coordinate_decoder());
}

// --- All encodings ----------------------------------------------------------------------------------

const convolution_encoding* find_convolution_encoding(uint32_t id) {
  const auto* const encoding = std::ranges::find(convolution_encodings, id, &convolution_encoding::id);
  return encoding == std::end(convolution_encodings) ? nullptr : encoding;
}

bool encode_convolution(const sparse_convolution_traits& layer, const weight_lists& weights, bool fp16_sums,
                        bool has_dynamic_size, const convolution_encode_request& request) {
  for (const convolution_encoding& encoding : convolution_encodings) {
    const bool needs_static_size = encoding.encode == encode_deltas;
    if (encoding.needs_vxa || (encoding.has_fp16_sums && !fp16_sums)) continue;
    if (has_dynamic_size && needs_static_size) continue;
    if (encoding.supports(layer) && encoding.encode(encoding, layer, weights, request)) return true;
  }
  return false;
}

std::span<const std::byte> encoded_convolution_span(const void* data) {
  const auto* const buffer = static_cast<const std::byte*>(data);
  if (!buffer || !find_convolution_encoding(load_unaligned<uint32_t>(buffer))) return {};
  return {buffer, load_unaligned<uint32_t>(buffer + convolution_size_offset)};
}

decoded_convolution decode_convolution(std::span<const std::byte> buffer, const sparse_convolution_traits& layer) {
  const buffer_reader reader(buffer, convolution_header_size, convolution_size_offset);
  if (!reader) return {};
  decoded_convolution result{.encoding = find_convolution_encoding(reader.encoding_id())};
  if (!result.encoding || !result.encoding->decode(*result.encoding, layer, reader, result.weights)) return {};
  return result;
}

bool check_workspace(const convolution_encode_request& request, std::optional<uint64_t> required_size,
                     size_t alignment) {
  if (!request.workspace) return true;
  const uint64_t padding = -reinterpret_cast<uintptr_t>(request.workspace) % alignment;
  const bool is_large_enough = required_size && request.workspace_size >= padding &&
                               *required_size <= request.workspace_size - padding;
  if (is_large_enough) return true;
  return report_failure<false>("VELT Convolution Sparsify: insufficient memory allocated memory to sparsify");
}

// Writes a buffer with the encoded weights of a convolution, and describes it in `request.out`. `entry_count` is stored
// in the header. If `request.out` has no memory, it is allocated with this alignment. Returns false if the buffer isn't
// smaller than the dense weights, or can't be allocated.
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
