// The encodings of fully connected weights. Each one has a function that encodes a matrix, and a class that reads it.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/view.h"
#include "kernels/sparse_weights/buffer.h"
#include "kernels/sparse_weights/sparse_kernels.h"
#include "kernels/sparse_weights/sparse_weights.h"

#include <array>
#include <memory>
#include <span>
#include <vector>

namespace velt {

// Copies some columns of a matrix with the dimensions (rows, columns) to `out`, as fp32 and one column after another.
// Writes zeros if the type can't be read.
void read_columns(const view& matrix, range columns, float* out);

// --- Encoding ---------------------------------------------------------------------------------------

// The weights of a layer, with the dimensions (inputs, outputs).
struct dense_weights {
  view w;
  size_t inputs = 0, outputs = 0;
  uint64_t bytes = 0;                                // from the first to the last weight, with padding

  // Copy the weights of some outputs, one output after another: as fp32 from any type, or the bits of fp16 weights.
  void read(range output_range, float* out) const;
  void read(range output_range, uint16_t* out) const;
};

// A request, and the descriptor of the result. Only the size of the workspace is used: encoders allocate their memory.
struct encode_request : sparse_request {
  VELTNDArrayDescriptor& out;
};

// Sets the first words of the header, writes the buffer and describes it in `out`. Returns false, with `out` unchanged,
// if this fails. Logs an error if the buffer isn't smaller than `dense_bytes`.
bool write_encoded_weights(buffer_writer& buffer, uint32_t id, const dense_weights& weights,
                           const encode_request& request, uint64_t dense_bytes = ~uint64_t{0});
// Logs the number of weights in a buffer, and the number of vector operations that they take, if dumps are enabled.
void log_encoding_statistics(const char* format_name, size_t nonzero_count, size_t operation_count,
                             const dense_weights& dense, const encode_request& request);

// --- Reading ----------------------------------------------------------------------------------------

// Lists of taps: one for each output, or several whose sums are added at the end.
class tap_lists {
 public:
  // Clears the lists, and reserves `max_taps` for each of them. `add` multiplies inputs by `offset_scale`.
  void reset(size_t list_count, size_t max_taps, size_t offset_scale);
  void reset(std::span<const size_t> max_taps, size_t offset_scale);  // with a limit for each list
  void add(size_t list, size_t input, float weight) {
    *ends_[list]++ = {static_cast<uint32_t>(input * offset_scale_), weight};
  }
  std::span<const tap> operator[](size_t list) const { return {begins_[list], ends_[list]}; }

 private:
  std::vector<tap> taps_;
  std::vector<tap*> begins_, ends_;
  size_t offset_scale_ = 1;
};

// The position of a panel: some adjacent outputs, and the positions in the buffer's sections before and after reading
// their weights. Each encoding defines the meaning of the five numbers.
struct panel_position {
  range outputs;
  std::array<uint64_t, 5> begin{}, end{};
};

// The weights of a panel, in the format that the kernels read.
struct weight_panel {
  range outputs;
  enum { as_taps, as_lanes, as_blocks } format = as_taps;
  interleaved_weights interleaved;                   // for as_lanes and as_blocks; may have more lanes than outputs
  std::vector<uint32_t> window_starts;               // memory for interleaved.window_starts
  tap_lists taps;
  size_t lists_per_output = 1;                       // 1, 2 or 4 sums to add for each output; the lanes of the second
                                                     // one follow those of the first

  bool is_interleaved() const { return format == as_lanes; }
  // Whether a kernel for few input rows exists.
  bool supports_few_rows() const { return format != as_taps; }
};
// Appends blocks as taps, with inputs multiplied by `offset_scale`.
void convert_blocks_to_taps(weight_panel& panel, size_t offset_scale);

// Reads encoded weights. Most encodings pack the data that locates the weights of an output. So a fast pass over the
// buffer first finds the panels, one after another. Then threads can read panels in any order.
class weights_reader {
 public:
  virtual ~weights_reader() = default;
  // Moves to the next panel. The first one follows a value-initialized position. Both functions return false if the
  // buffer is invalid.
  virtual bool find_next_panel(panel_position& position) const = 0;
  // Offsets of taps are inputs multiplied by `offset_scale`.
  virtual bool read_panel(const panel_position& position, weight_panel& panel, size_t offset_scale) const = 0;
  bool supports_few_rows = false;                    // for all panels
  bool is_valid = true;                              // false if the buffer can't hold weights for this number of inputs
                                                     // and outputs
};
template <class Reader>
std::unique_ptr<weights_reader> make_reader(const buffer_reader& buffer, size_t inputs, size_t outputs) {
  return std::make_unique<Reader>(buffer, inputs, outputs);
}

// How products are summed. fp16 sums are only used if the caller of the layer asks for them, otherwise all are fp32.
enum class sum_order : uint8_t {
  fp32,                                              // fp32 in any case
  fp16,                                              // rounded to fp16 after each product, and after adding an fp16
                                                     // bias
  fp16_with_fp16_bias,                               // also converts other types of bias to fp16
  bias_first, bias_first_pairs, bias_first_quads     // fp32 sums that start from the bias; products are added one by
                                                     // one, or 2 or 4 to each other first
};

struct sparse_encoding {
  uint32_t id;
  sum_order order;
  // The generation of the matrix accelerator (VXA) that the encoding was made for, or 0. No processor that runs this
  // library has one, so weights are never encoded for it here, but buffers from other machines are supported.
  uint8_t vxa_generation;
  // Returns false if the encoding doesn't support the weights, and, after logging an error, if memory is missing.
  bool (*encode)(const dense_weights&, const encode_request&);
  // May return null for an invalid buffer.
  std::unique_ptr<weights_reader> (*read)(const buffer_reader&, size_t inputs, size_t outputs);
};

extern const sparse_encoding fp32_windows, fp16_windows;                   // windows.cpp
extern const sparse_encoding structured_14_16, structured_13_16, structured_6_8, structured_5_8;         // slots.cpp
extern const sparse_encoding blocks_4x4;                                   // blocks_4x4.cpp
extern const sparse_encoding vxa2_streams;                                 // streams.cpp
// slice_encoder.cpp
extern const sparse_encoding vxa_fp16_slices, vxa_fp32_slices, vxa_fp32_slices_and_singles;
// slots.cpp
extern const sparse_encoding vxa3_14_16, vxa3_12_16, vxa2_14_16, vxa2_12_16;

// Returns null for an unknown id.
const sparse_encoding* find_sparse_encoding(uint32_t id);
// Returns null if the buffer can't hold weights for this number of inputs and outputs. Other errors are only found when
// panels are read.
std::unique_ptr<weights_reader> read_weights(const buffer_reader& buffer, size_t inputs, size_t outputs);

}  // namespace velt
