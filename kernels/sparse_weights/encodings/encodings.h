// The encodings of fully connected weights: how each one turns a matrix into a block, and reads a block back.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/view.h"
#include "kernels/sparse_weights/block.h"
#include "kernels/sparse_weights/sparse_kernels.h"
#include "kernels/sparse_weights/sparse_weights.h"

#include <array>
#include <memory>
#include <span>
#include <vector>

namespace velt {

// The values of some columns of (rows, columns), one column behind the other. Zeros for a type that can't be read.
void read_columns(const view& from, range columns, float* to);

// --- Encoding ---------------------------------------------------------------------------------------

// The weights (inputs, outputs) of a layer.
struct dense_weights {
  view w;
  size_t inputs = 0, outputs = 0;
  uint64_t bytes = 0;                                // from the first to the last

  // One output after the other, each with all its inputs: the values of any type, or the bits of halves.
  void read(range of_outputs, float* to) const;
  void read(range of_outputs, uint16_t* to) const;
};

// A request and where the block goes. Of the workspace only the size counts: encoders bring their own memory.
struct encode_request : sparse_request {
  VELTNDArrayDescriptor& out;
};

// Fills in the first words, writes the block and describes it in `out`. False, with nothing changed there, if it can't,
// and after a message for a block that has no fewer bytes than dense weights have.
bool write_block(block_sections& block, uint32_t id, const dense_weights& from, const encode_request& request,
                 uint64_t dense_bytes = ~uint64_t{0});
// For dumps: how many weights a block holds, and how many operations of several weights they take.
void log_weights(const char* kind, size_t weights, size_t operations, const dense_weights& from,
                 const encode_request& request);

// --- Reading ----------------------------------------------------------------------------------------

// For each output a list of taps, or a few lists whose sums are added at the end.
class tap_lists {
 public:
  // Up to `most` taps in each list. Places are multiplied by `scale`.
  void begin(size_t lists, size_t most, size_t scale);
  void begin(std::span<const size_t> room, size_t scale);             // with another limit for each list
  void add(size_t list, size_t place, float weight) {
    *ends_[list]++ = {static_cast<uint32_t>(place * scale_), weight};
  }
  std::span<const tap> operator[](size_t list) const { return {begins_[list], ends_[list]}; }

 private:
  std::vector<tap> taps_;
  std::vector<tap*> begins_, ends_;
  size_t scale_ = 1;
};

// Some neighbouring outputs, and how far a block's streams have been read before them and behind them. What the streams
// are is the encoding's own business.
struct part_place {
  range outputs;
  std::array<uint64_t, 5> begin{}, end{};
};

// What a block holds for them.
struct weights_part {
  range outputs;
  enum { in_taps, in_lanes, in_blocks } content = in_taps;
  lane_steps steps;                                  // may have more lanes than there are outputs
  std::vector<uint32_t> starts;                      // memory for those of the steps
  tap_lists taps;
  size_t lists = 1;                                  // of each output: 1, 2 or 4; lanes of the second follow the first

  bool has_lanes() const { return content == in_lanes; }
  // Whether there is a kernel for few rows of input.
  bool suits_few_rows() const { return content != in_taps; }
};
// Adds blocks as taps. Places are multiplied by `scale`.
void spell_out(weights_part& part, size_t scale);

// Reads a block. Most encodings pack what tells where the weights of an output begin, so that parts are found one after
// the other, in one quick walk; then any thread may read any part.
class weights_reader {
 public:
  virtual ~weights_reader() = default;
  // On to the next part; the first one follows a place of zeros. Both answer false where the block isn't sound.
  virtual bool find_next(part_place& place) const = 0;
  // Taps have their places multiplied by `scale`.
  virtual bool read(const part_place& place, weights_part& part, size_t scale) const = 0;
  bool suits_few_rows = false;                       // all parts do
  bool is_sound = true;                              // else the block can't hold weights for so many inputs and outputs
};
template <class Reader>
std::unique_ptr<weights_reader> make_reader(const block_reader& block, size_t inputs, size_t outputs) {
  return std::make_unique<Reader>(block, inputs, outputs);
}

// How sums are formed where layers keep them in half precision, and everywhere else in fp32.
enum class sum_order : uint8_t {
  single_floats,                                     // always fp32
  halves,                                            // each product, and a bias of halves
  halves_with_bias,                                  // the same with the bias as halves, whatever it was
  from_bias, pairs_from_bias, fours_from_bias        // fp32, beginning with the bias; so many products at once
};

struct sparse_encoding {
  uint32_t id;
  sum_order order;
  // The generation of the VXA that the encoding was made for. No processor that runs this library has one, so that the
  // chain of encoders passes over these; their blocks come from elsewhere.
  uint8_t vxa_generation;
  // False for weights that the encoding does not suit, and where memory is missing (after a message).
  bool (*encode)(const dense_weights&, const encode_request&);
  // Perhaps null for a block that isn't sound.
  std::unique_ptr<weights_reader> (*read)(const block_reader&, size_t inputs, size_t outputs);
};

extern const sparse_encoding float_windows, half_windows;                  // windows.cpp
extern const sparse_encoding structured_14_16, structured_13_16, structured_6_8, structured_5_8;         // slots.cpp
extern const sparse_encoding blocks_4x4;                                   // blocks_4x4.cpp
extern const sparse_encoding unit2_streams;                                // streams.cpp
extern const sparse_encoding unit_half_slices, unit_float_slices, unit_float_slices_and_singles;         // slices.h
extern const sparse_encoding unit3_14_16, unit3_12_16, unit2_14_16, unit2_12_16;                         // too

// Null for an id that names no encoding.
const sparse_encoding* find_sparse_encoding(uint32_t id);
// Null for a block that can't hold weights for so many inputs and outputs. Other damage shows as it is read.
std::unique_ptr<weights_reader> read_weights(const block_reader& block, size_t inputs, size_t outputs);

}  // namespace velt
