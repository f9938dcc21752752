// Declares the encodings of fully connected weights. Each encoding has a function that encodes a matrix, and a class
// that reads the encoded weights.
#pragma once

#include "foundation/call_memory.h"
#include "foundation/loop_nest.h"
#include "foundation/view.h"
#include "kernels/sparse_weights/buffer.h"
#include "kernels/sparse_weights/sparse_kernels.h"
#include "kernels/sparse_weights/sparse_weights.h"

#include <array>
#include <memory>
#include <span>

namespace velt {

// Copies columns of a matrix to `out`, converted to fp32, one column after another. Dimension 0 of the matrix is the
// row. Writes zeros if the type can't be read.
void read_columns(const view& matrix, range columns, float* out);

// --- Encoding ---------------------------------------------------------------------------------------

// Weights before encoding. Dimension 0 is the input, dimension 1 the output.
struct dense_weights {
  view matrix;
  size_t input_count = 0, output_count = 0;
  uint64_t byte_size = 0;                            // size from the first to the last weight, including padding
                                                     // between rows

  // Copies the weights of a range of outputs to `out`, one output after another. Converts weights of any type to fp32.
  void copy_weights(range output_range, float* out) const;
  // Copies the bits of fp16 weights in the same order, without a conversion.
  void copy_weights(range output_range, uint16_t* out) const;
};

// Arguments of an encoder besides the weights: settings, and the descriptor that receives the encoded weights. Encoders
// only use the size of the workspace as a limit, and allocate their own memory.
struct encode_request : sparsify_settings {
  VELTNDArrayDescriptor& out;
};

// Completes the header of a buffer with encoded weights, writes the buffer, and describes it in request.out. Returns
// false and leaves request.out unchanged if the buffer can't be written. Logs an error if the buffer isn't smaller than
// `dense_bytes`.
bool write_encoded_weights(buffer_writer& buffer, uint32_t id, const dense_weights& weights,
                           const encode_request& request, uint64_t dense_bytes = ~uint64_t{0});
// If verbose messages are enabled, logs how many nonzero weights a buffer contains, and how many vector operations are
// needed to multiply an input row by them.
void log_encoding_statistics(const char* format_name, size_t nonzero_count, size_t operation_count,
                             const dense_weights& dense, const encode_request& request);

// --- Reading ----------------------------------------------------------------------------------------

// Lists of taps. A tap is a weight and the offset of its input. Each output has one list, or several lists whose sums
// are added at the end.
class tap_lists {
 public:
  // Clears all lists, and reserves memory for `max_taps` taps in each list. `add_tap` doesn't check this limit, and
  // multiplies the index of the input by `offset_scale`.
  void reset(size_t list_count, size_t max_taps, size_t offset_scale);
  void reset(std::span<const size_t> max_taps, size_t offset_scale);  // max_taps[i] is the maximum number of taps in
                                                                      // list i
  void add_tap(size_t list, size_t input, float weight) {
    *ends_[list]++ = {static_cast<uint32_t>(input * offset_scale_), weight};
  }
  std::span<const tap> operator[](size_t list) const { return {begins_[list], ends_[list]}; }

 private:
  call_vector<tap> taps_;
  call_vector<tap*> begins_, ends_;
  size_t offset_scale_ = 1;
};

// Locates a panel, which is a range of adjacent outputs. `begin` and `end` are positions in the sections of the buffer
// before and after the weights of the panel. Each encoding defines its own meaning of the five numbers.
struct panel_position {
  range outputs;
  std::array<uint64_t, 5> begin{}, end{};
};

// The weights of a panel, decoded to a format that the kernels read.
struct weight_panel {
  range outputs;
  enum { as_taps, as_lanes, as_blocks } format = as_taps;
  interleaved_weights interleaved_matrix;            // for as_lanes and as_blocks; may have more lanes than outputs
  call_vector<uint32_t> window_starts;               // storage for interleaved_matrix.window_starts
  tap_lists taps;
  size_t partial_sums_per_output = 1;                // 1, 2 or 4; in interleaved weights, the lanes of the second
                                                     // partial sums follow those of the first

  bool is_interleaved() const { return format == as_lanes; }
  // Whether there is a kernel for a few input rows, which is faster than the kernel for taps.
  bool has_few_rows_kernel() const { return format != as_taps; }
};
// Converts a panel of weights from 4 x 4 blocks to taps. A tap consists of a weight and the offset of its input, which
// is the index of the input, multiplied by `offset_scale`.
void convert_blocks_to_taps(weight_panel& panel, size_t offset_scale);

// Reads encoded weights. In most encodings, the position of a panel depends on all panels before it. So one thread
// calls `find_next_panel` for all panels first. After that, several threads can call `read_panel` for any panel.
// `read_panel` only gets positions for which `find_next_panel` has returned true, so it needn't repeat the checks of
// `find_next_panel`.
class weights_reader : public call_allocated {
 public:
  virtual ~weights_reader() = default;
  // Moves `position` to the next panel. Start with a default-constructed position. Returns false if the buffer is
  // invalid.
  virtual bool find_next_panel(panel_position& position) const = 0;
  // Decodes the weights of a panel, which is a range of outputs. Each weight gets the offset of its input, which is the
  // index of the input, multiplied by `offset_scale`. The caller has already set panel.outputs. All other members may
  // still have the data of another panel. Returns false if the buffer is invalid.
  virtual bool read_panel(const panel_position& position, weight_panel& panel, size_t offset_scale) const = 0;
  bool has_few_rows_kernel = false;                  // whether all panels have a kernel for few rows, see weight_panel
  bool is_valid = true;                              // false if the buffer can't contain weights for this number of
                                                     // inputs and outputs
};
template <class Reader>
std::unique_ptr<weights_reader> make_reader(const buffer_reader& buffer, size_t input_count, size_t output_count) {
  return std::make_unique<Reader>(buffer, input_count, output_count);
}

// How a layer sums its products. fp16 sums are only used if the caller of the layer asks for them. Otherwise, all sums
// are fp32. The modes in which sums start with the bias must come last.
enum class accumulation_mode : uint8_t {
  fp32,                                              // sums are always fp32
  fp16,                                              // sums may be rounded to fp16 after each product, and after adding
                                                     // an fp16 bias
  fp16_with_fp16_bias,                               // like `fp16`, but a bias of any type is converted to fp16
  bias_first, bias_first_pairs, bias_first_quads     // fp32 sums start with the bias. Products are added to the sum one
                                                     // by one, or after adding 2 or 4 products to each other
};

struct sparse_encoding {
  uint32_t id;
  accumulation_mode accumulation;
  // Generation of the matrix accelerator (VXA) for which the encoding was designed, or 0. No processor that runs this
  // library has this accelerator, so these encodings are never used for new buffers, but buffers from other machines
  // can be read.
  uint8_t vxa_generation = 0;
  // Encodes weights. Returns false if the encoding doesn't support them. Logs an error and returns false if memory is
  // too small.
  bool (*encode)(const dense_weights&, const encode_request&);
  // Creates a reader for a buffer with encoded weights. May return null if the buffer is invalid.
  std::unique_ptr<weights_reader> (*read)(const buffer_reader&, size_t input_count, size_t output_count);
};

extern const sparse_encoding fp32_windows, fp16_windows;                   // defined in windows.cpp
// defined in slots.cpp
extern const sparse_encoding structured_14_16, structured_13_16, structured_6_8, structured_5_8;
extern const sparse_encoding blocks_4x4;                                   // defined in blocks_4x4.cpp
extern const sparse_encoding vxa2_streams;                                 // defined in streams.cpp
// defined in slice_encoder.cpp
extern const sparse_encoding vxa_fp16_slices, vxa_fp32_slices, vxa_fp32_slices_and_singles;
extern const sparse_encoding vxa3_14_16, vxa3_12_16, vxa2_14_16, vxa2_12_16;  // defined in slots.cpp

// Returns the encoding with this id, or null if the id is unknown.
const sparse_encoding* find_sparse_encoding(uint32_t id);
// Creates a reader for a buffer. Returns null if the buffer can't contain weights for this number of inputs and
// outputs. Other errors are found when panels are read.
std::unique_ptr<weights_reader> read_weights(const buffer_reader& buffer, size_t input_count, size_t output_count);

}  // namespace velt
