// Weights of groups of output channels, in rows of 16. All channels of a group that have a weight at a position of the
// kernel find it in one row, and further positions share the row while there is room. Even and odd positions have rows
// of their own.
#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/message.h"
#include "kernels/sparse_weights/convolution_weights.h"

#include <algorithm>
#include <array>
#include <utility>

namespace velt {
namespace {

constexpr size_t row_size = 16, most_shared = 15;    // the last place of a row stays zero, for all that have no weight
constexpr uint64_t nobody = ~uint64_t{0};

// Places in the header: of the values of both streams, and of the four tables, one behind the other.
constexpr size_t header_values = 24, header_advances = 48, header_masks = 64, header_tables = 88;

struct rows_format {
  size_t channels;                                   // of a group; each 16 have a mask
  bool opens_early = false;                          // a new row also for what would just fill the old one
  bool has_full_rows = false;                        // for positions where all channels have a weight
  size_t alignment;
  bool has_wide_tables = false;                      // with room for eight bytes per group, aligned

  size_t masks() const { return channels / row_size; }
  size_t table_size(size_t groups) const { return has_wide_tables ? align_up(8 * groups, alignment) / 4 : groups; }
};
constexpr rows_format format_of(const convolution_encoding& as) {
  switch (as.kind) {
    case 5: return {.channels = 32, .alignment = 128, .has_wide_tables = true};
    case 7: return {.channels = 32, .opens_early = true, .alignment = 256, .has_wide_tables = true};
    default: return {.channels = 16, .opens_early = true, .has_full_rows = true, .alignment = 128};
  }
}

// Positions of the kernel in the order of the sum.
size_t positions_of(const sparse_layer& layer) {
  return layer.inputs * static_cast<size_t>(layer.rows.window * layer.columns.window);
}

// What the agreed workspace holds.
std::optional<uint64_t> workspace_for(const rows_format& format, const sparse_layer& layer, size_t groups,
                                      size_t value_size) {
  const uint64_t positions = positions_of(layer), copies = format.has_full_rows ? 4 : 2;
  const auto units = [](auto n) { return static_cast<uint64_t>(n) / 16 + 1; };
  const auto values = checked_mul(groups * format.channels * copies * value_size, positions);
  const auto masks = checked_mul(units(layer.columns.window) * units(layer.rows.window) * units(layer.inputs),
                                 groups * 32768 * format.masks());
  const uint64_t advances = align_up(groups * positions, uint64_t{format.alignment});
  const auto sum = values && masks ? checked_add(align_up(*values, uint64_t{format.alignment}), *masks) : std::nullopt;
  return checked_add(sum, advances + 16 * format.table_size(groups));
}

// --- Encoding ---------------------------------------------------------------------------------------

// The rows of even or of odd positions.
template <class T> struct row_stream {
  std::vector<T> values;
  size_t row = 0, used = 0, before = 0;              // starts of this row and of the last position's; in the group

  void begin_group() {
    group_ = values.size();
    row = used = before = 0;
    values.resize(group_ + row_size);
  }
  void open_row() {
    row += row_size;
    used = 0;
    values.resize(group_ + row + row_size);
  }
  size_t add(T value) {
    values[group_ + row + used] = value;
    return used++;
  }
  // How far this position's row lies behind the last one's.
  uint8_t advance() { return static_cast<uint8_t>(row - std::exchange(before, row)); }
  uint32_t size_of_group() const { return static_cast<uint32_t>(values.size() - group_); }

 private:
  size_t group_ = 0;
};

template <class T> class row_encoder {
 public:
  row_encoder(const rows_format& format, const sparse_layer& layer, const kernel_lists& weights)
      : format_(format), layer_(layer), weights_(weights), dense_(positions_of(layer) * format.channels) {}

  // False where more channels have a weight than fit a row.
  bool add_group(size_t first) {
    spread(first);
    for (row_stream<T>& stream : streams_) stream.begin_group();
    const size_t positions = positions_of(layer_), masks_before = masks_.size();
    for (size_t p = 0; p < positions; ++p)
      if (!add_position(&dense_[p * format_.channels], streams_[p % 2])) return false;
    masks_.resize(masks_before + (positions * format_.masks() / 16 + 1) * 16);
    const uint32_t sizes[] = {streams_[0].size_of_group(), streams_[1].size_of_group(),
                              static_cast<uint32_t>(masks_.size() - masks_before),
                              static_cast<uint32_t>(advances_.size())};
    for (size_t i = 0; i < tables_.size(); ++i) tables_[i].push_back(sizes[i]);
    return true;
  }

  bool write(const convolution_encoding& as, const sparsify_request& request) {
    block_sections block(convolution_header_size);
    for (size_t s = 0; s < 2; ++s)
      block.set(header_values + 8 * s, block.add(streams_[s].values, format_.alignment));
    block.set(header_advances, block.add(advances_, format_.alignment));
    block.set(header_masks, block.add(masks_, format_.alignment));
    if (format_.has_wide_tables) block.pad(format_.alignment);
    for (size_t i = 0; i < tables_.size(); ++i) {
      tables_[i].resize(format_.table_size(tables_[i].size()));
      block.set(header_tables + 8 * i, block.add(tables_[i]));
    }
    return write_block(block, as, layer_, weights_.all.size(), 16384, request);
  }

 private:
  // The group's weights, channels last.
  void spread(size_t first) {
    std::ranges::fill(dense_, 0.0f);
    const size_t end = std::min(first + format_.channels, layer_.outputs);
    for (size_t o = first, i = first == 0 ? 0 : weights_.ends[first - 1]; o < end; ++o)
      for (; i < weights_.ends[o]; ++i) {
        const placed_weight& w = weights_.all[i];
        const size_t row = w.input * static_cast<size_t>(layer_.rows.window) + w.row;
        dense_[(row * static_cast<size_t>(layer_.columns.window) + w.column) * format_.channels + o - first] = w.value;
      }
  }

  bool add_position(const float* weights, row_stream<T>& stream) {
    size_t count = 0;
    for (size_t c = 0; c < format_.channels; ++c) count += is_nonzero(weights[c]);
    const bool is_full = format_.has_full_rows && count == row_size;
    if (count > most_shared && !is_full) return false;
    const size_t room = most_shared - stream.used;
    if (is_full || count > room || (format_.opens_early && count == room)) stream.open_row();
    advances_.push_back(stream.advance());
    for (size_t c = 0; c < format_.channels; ++c) {
      if (c % row_size == 0) masks_.push_back(nobody);
      if (!is_nonzero(weights[c])) continue;
      const uint64_t place = stream.add(from_float<T>(weights[c])), shift = c % row_size * 4;
      masks_.back() = (masks_.back() & ~(uint64_t{15} << shift)) | place << shift;
    }
    if (is_full) stream.open_row();
    return true;
  }

  const rows_format format_;
  const sparse_layer& layer_;
  const kernel_lists& weights_;
  std::vector<float> dense_;
  row_stream<T> streams_[2];
  std::vector<uint8_t> advances_;
  std::vector<uint64_t> masks_;
  std::array<std::vector<uint32_t>, 4> tables_;      // values of both streams and masks of each group, advances so far
};

template <class T>
bool encode(const convolution_encoding& as, const sparse_layer& layer, const kernel_lists& weights,
            const sparsify_request& request) {
  const rows_format format = format_of(as);
  const size_t groups = (layer.outputs + format.channels - 1) / format.channels;
  if (!has_workspace(request, workspace_for(format, layer, groups, sizeof(T)), format.alignment)) return false;
  row_encoder<T> encoder(format, layer, weights);
  for (size_t g = 0; g < groups; ++g)
    if (!encoder.add_group(g * format.channels)) return false;
  return encoder.write(as, request);
}

// --- Decoding ---------------------------------------------------------------------------------------

// Reads a block group by group. What the tables say of the groups before tells where a group begins.
class row_decoder {
 public:
  row_decoder(const rows_format& format, const sparse_layer& layer, const block_reader& block, VELTDataType type)
      : format_(format), layer_(layer), block_(block), type_(type) {}

  bool add_group(size_t group, kernel_lists& to) {
    const size_t positions = positions_of(layer_);
    const std::byte* const masks =
        block_.section(block_.long_word(header_masks) + masks_before_ * 8, positions * format_.masks() * 8);
    const std::byte* const advances = block_.section(block_.long_word(header_advances) + advances_before_, positions);
    if (!masks || !advances || !find_rows(advances, positions)) return false;
    const size_t first = group * format_.channels, end = std::min(first + format_.channels, layer_.outputs);
    for (size_t c = 0; c < end - first; ++c) {
      add_channel(masks + c / row_size * 8, c % row_size * 4, positions, to.all);
      to.ends.push_back(to.all.size());
    }
    for (size_t s = 0; s < 2; ++s) values_before_[s] += table(s, group);
    masks_before_ += table(2, group);
    advances_before_ = table(3, group);
    // Masks that groups had in common would let a few bytes stand for any number of weights.
    return table(2, group) >= positions * format_.masks();
  }

 private:
  uint32_t table(size_t i, size_t group) const {
    return block_.word(block_.long_word(header_tables + 8 * i) + 4 * group);
  }

  bool find_rows(const std::byte* advances, size_t positions) {
    rows_.resize(positions);
    uint64_t start[] = {values_before_[0], values_before_[1]};
    for (size_t p = 0; p < positions; ++p) {
      const size_t s = p % 2, size = element_bytes(type_);
      start[s] += static_cast<uint8_t>(advances[p]);
      rows_[p] = block_.section(block_.long_word(header_values + 8 * s) + start[s] * size, row_size * size);
      if (!rows_[p]) return false;
    }
    return true;
  }

  void add_channel(const std::byte* masks, size_t shift, size_t positions, std::vector<placed_weight>& to) const {
    const auto width = static_cast<size_t>(layer_.columns.window), height = static_cast<size_t>(layer_.rows.window);
    for (size_t p = 0; p < positions; ++p) {
      const size_t place = value_at<uint64_t>(masks, p * format_.masks()) >> shift & 15;
      const float value = weight_at(rows_[p], place, element_bytes(type_));
      if (place == most_shared && value == 0) continue;
      to.push_back({static_cast<uint32_t>(p / width / height), static_cast<uint32_t>(p / width % height),
                    static_cast<uint32_t>(p % width), value});
    }
  }

  const rows_format format_;
  const sparse_layer& layer_;
  const block_reader& block_;
  const VELTDataType type_;
  uint64_t values_before_[2] = {}, masks_before_ = 0, advances_before_ = 0;
  std::vector<const std::byte*> rows_;               // of each position
};

}  // namespace

bool encode_rows(const convolution_encoding& as, const sparse_layer& layer, const kernel_lists& weights,
                 const sparsify_request& request) {
  return as.has_halves ? encode<half>(as, layer, weights, request) : encode<float>(as, layer, weights, request);
}

bool decode_rows(const convolution_encoding& as, const sparse_layer& layer, const block_reader& block,
                 kernel_lists& to) {
  const rows_format format = format_of(as);
  row_decoder decoder(format, layer, block, as.has_halves ? VELTDataTypeFloat16 : VELTDataTypeFloat32);
  for (size_t g = 0; g * format.channels < layer.outputs; ++g)
    if (!decoder.add_group(g, to)) return false;
  return true;
}

}  // namespace velt
