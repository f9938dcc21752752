#include "ops/sparse_weights/classic/block_sparse_filter.h"

#include "foundation/config.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/gemm/matrix.h"
#include "ops/activation/classic/activation_tensor.h"
#include "platform/parallel.h"

#include <algorithm>
#include <new>

namespace velt {
namespace {

using layer_parameters = sparse_fully_connected_layer_parameters;

const block_sparse_filter& as_block_sparse(const filter_record& record) {
  return static_cast<const block_sparse_filter&>(record);
}

// --- Creation ------------------------------------------------------------------------------------------------

bool check_vector_descriptor(const VELTNDArrayDescriptor& descriptor, const char* name) {
  if (descriptor.layout != VELTDataLayoutVector)
    return log_error("VELT Sparse Fully Connected: %s must be a 1D array\n", name);
  return validate_ndarray_descriptor(descriptor) == 0 ||
         log_error("VELT Sparse Fully Connected: %s descriptor is illegal", name);
}

// Whether all blocks are inside the matrix.
bool has_valid_indices(const block_sparse_matrix& weights) {
  const size_t block_row_count = weights.rows / weights.block_rows,
               block_column_count = weights.columns / weights.block_cols;
  if (!weights.row_offsets || weights.row_offsets[0] != 0) return false;
  if (!std::is_sorted(weights.row_offsets, weights.row_offsets + block_row_count + 1)) return false;
  const size_t block_count = weights.row_offsets[block_row_count];
  if (block_count == 0) return true;
  if (!weights.column_indices || !weights.data) return false;
  return *std::max_element(weights.column_indices, weights.column_indices + block_count) < block_column_count;
}

// Logs an error and returns false if the layer is invalid.
bool check_block_sparse_layer(const layer_parameters& layer) {
  const block_sparse_matrix& weights = layer.weights;
  if (!check_vector_descriptor(layer.i_desc, "input") || !check_vector_descriptor(layer.o_desc, "output")) return false;
  if (weights.layout != VELTDataLayoutBlockSparseMatrix)
    return log_error("VELT Sparse Fully Connected: invalid matrix layout");
  if (weights.block_rows == 0 || weights.rows % weights.block_rows != 0)
    return log_error("VELT Sparse Fully Connected: invalid block row count: %u", weights.block_rows);
  if (weights.block_cols == 0 || weights.columns % weights.block_cols != 0)
    return log_error("VELT Sparse Fully Connected: invalid block col count: %u", weights.block_cols);
  if (layer.i_desc.data_type != VELTDataTypeFloat16)
    return report_failure<false>("VELT Sparse Fully Connected: input data types supported in this version: Float16");
  if (layer.o_desc.data_type != VELTDataTypeFloat16 && layer.o_desc.data_type != VELTDataTypeFloat32)
    return report_failure<false>(
        "VELT Sparse Fully Connected: output data types supported in this version: Float32, Float16");
  if (weights.data_type != VELTDataTypeFloat16)
    return report_failure<false>("VELT Sparse Fully Connected: weights data types supported in this version: Float16");
  const bool has_16x1_blocks = weights.block_rows == 16 && weights.block_cols == 1,
             has_4x4_blocks = weights.block_rows == 4 && weights.block_cols == 4;
  if (!has_16x1_blocks && !has_4x4_blocks)
    return report_failure<false>("VELT Sparse Fully Connected: unsupported matrix block size %u x %u",
                                 weights.block_rows, weights.block_cols);
  if (layer.i_desc.size[0] < weights.columns || layer.o_desc.size[0] < weights.rows)
    return report_failure<false>(
        "VELT Sparse Fully Connected: input and output must be as long as the matrix is wide and high");
  if (!has_valid_indices(weights))
    return report_failure<false>("VELT Sparse Fully Connected: invalid row offsets or column indices");
  if (layer.bias.data && (!is_floating(layer.bias.data_type) || layer.bias.size[0] < weights.rows))
    return report_failure<false>("VELT Sparse Fully Connected: bias must hold a floating-point value for each output");
  return check_fused_activation(layer.activation, layer.o_desc);
}

void transpose_4x4_blocks(size_t block_count, const half* in, half* out) {
  for (size_t k = 0; k < block_count; ++k) {
    for (size_t r = 0; r < 4; ++r)
      for (size_t c = 0; c < 4; ++c) out[4 * c + r] = in[4 * r + c];
    in += values_per_block;
    out += values_per_block;
  }
}

}  // namespace

// Creates a fully connected layer whose weights are a sparse matrix, of which only blocks with nonzero values are
// stored. Logs an error and returns null if the layer is invalid, or if memory is exhausted.
block_sparse_filter* create_block_sparse_filter(const layer_parameters& layer, const filter_parameters* parameters) {
  if (!check_block_sparse_layer(layer)) return nullptr;
  const auto report_failed_allocation = [] {
    return report_failure<nullptr>("VELT Sparse Fully Connected: Allocation of the setup structure failed");
  };
  void* const memory = filter_alloc(parameters, sizeof(block_sparse_filter));
  if (!memory) return report_failed_allocation();
  auto* const filter = new (memory) block_sparse_filter{};
  filter->type = filter_type::sparse_fully_connected;
  filter->layer = layer;
  if (parameters) filter->parameters = *parameters;

  // The kernel reads 4 x 4 blocks column by column.
  const size_t block_count = layer.weights.row_offsets[filter->block_row_count()];
  const bool needs_transposed_blocks = layer.weights.block_rows == 4 && block_count > 0;
  if (!needs_transposed_blocks) return filter;
  filter->transposed_blocks =
      static_cast<half*>(filter_alloc(parameters, block_count * values_per_block * sizeof(half)));
  if (!filter->transposed_blocks) {
    filter_free(parameters, memory);
    return report_failed_allocation();
  }
  transpose_4x4_blocks(block_count, static_cast<const half*>(layer.weights.data), filter->transposed_blocks);
  return filter;
}

// --- Calls ---------------------------------------------------------------------------------------------------

namespace {

// Returns a matrix whose columns are vectors at a distance of `stride` elements, one for each batch item.
matrix make_batch_matrix(const VELTNDArrayDescriptor& descriptor, const void* data, size_t stride) {
  return {const_cast<void*>(data), descriptor.data_type,
          static_cast<ptrdiff_t>(std::max<size_t>(descriptor.stride[0], 1)), static_cast<ptrdiff_t>(stride)};
}

// fp32 vectors of a task, in scratch memory of the thread. Kernels write them up to the next multiple of 8 elements.
struct task_vectors {
  float *input, *output, *bias;

  task_vectors(size_t input_count, size_t output_count) {
    const size_t padded_input_count = round_up(input_count, 8), padded_output_count = round_up(output_count, 8);
    const size_t total_count = padded_input_count + 2 * padded_output_count;
    input = static_cast<float*>(thread_scratch(total_count * sizeof(float)));
    output = input + padded_input_count;
    bias = output + padded_output_count;
  }
};

// Computes the outputs that belong to a range of block rows, for all batch items. The weights are a sparse matrix, of
// which only blocks with nonzero values are stored: 4 x 4 or 16 x 1 values. `block_cols` is the width of a block, and
// `weights.columns` the number of inputs. Each batch item is copied to `vectors` as fp32, and so are the bias and the
// results.
void compute_outputs_of_block_rows(const block_sparse_filter& filter, const filter_call& call, range row_range) {
  const layer_parameters& layer = filter.layer;
  const block_sparse_matrix& weights = layer.weights;
  const size_t row_count = row_range.size(), first_output = row_range.begin * weights.block_rows,
               output_count = row_count * weights.block_rows;
  const task_vectors vectors(weights.columns, output_count);
  const bool has_bias = layer.bias.data != nullptr;
  if (has_bias)
    read_column(make_batch_matrix(layer.bias, layer.bias.data, 0), {.first_row = first_output, .length = output_count},
                vectors.bias);

  const block_matrix_kernels& kernels = select_kernels_for_cpu(block_matrix_table);
  const auto multiply_blocks = weights.block_cols == 4 ? kernels.multiply_4x4_blocks : kernels.multiply_16x1_blocks;
  const block_rows rows = {
      .row_offsets = weights.row_offsets + row_range.begin,
      .column_indices = weights.column_indices,
      .values = filter.transposed_blocks ? filter.transposed_blocks : static_cast<const half*>(weights.data)};
  const matrix inputs = make_batch_matrix(layer.i_desc, call.in, call.in_stride),
               outputs = make_batch_matrix(layer.o_desc, call.out, call.out_stride);
  for (size_t batch_item = 0; batch_item < call.batch_size; ++batch_item) {
    read_column(inputs, {.column = batch_item, .length = weights.columns}, vectors.input);
    multiply_blocks(rows, row_count, vectors.input, vectors.output);
    if (has_bias)
      for (size_t i = 0; i < output_count; ++i) vectors.output[i] += vectors.bias[i];
    // The outputs already include the bias.
    if (is_elementwise_activation(layer.activation))
      apply_bias_and_activation(vectors.output, layer.activation, output_count);
    write_column(outputs, {.column = batch_item, .first_row = first_output, .length = output_count}, vectors.output);
  }
}

// Returns the number of tasks for a call. Small layers have a single task, since waking other threads would take
// longer.
size_t task_count_for(const block_sparse_filter& filter, size_t batch_size) {
  const size_t row_count = filter.block_row_count(), block_count = filter.layer.weights.row_offsets[row_count],
               mac_count = block_count * values_per_block * batch_size;
  const size_t min_parallel_sqrt = get_global_config().fp32_fully_connected.min_parallel_sqrt_weights;
  if (mac_count < min_parallel_sqrt * min_parallel_sqrt) return 1;
  return std::min(layer_thread_count(filter.parameters), row_count);
}

// Computes a fully connected layer with block-sparse weights for a batch. Each task computes the outputs of a range of
// block rows, which are rows of blocks in the matrix. Returns 0, or -1 after an error.
int apply_block_sparse_layer(const filter_record& record, const filter_call& call) {
  const block_sparse_filter& filter = as_block_sparse(record);
  if (!call.in) return report_failure("VELT Sparse Fully Connected: input pointer is NULL");
  const size_t row_count = filter.block_row_count(), task_count = task_count_for(filter, call.batch_size);
  parallel_apply(task_count, task_count, [&](size_t task, size_t) {
    compute_outputs_of_block_rows(filter, call, {task * row_count / task_count, (task + 1) * row_count / task_count});
  });
  // Other activations need all outputs of a batch item.
  const VELTActivation& activation = filter.layer.activation;
  if (activation.function == VELTActivationFunctionIdentity || is_elementwise_activation(activation)) return 0;
  view output;
  if (ndarray_to_last_major(filter.layer.o_desc, output) != 0) return -1;
  output.data = call.out;
  output.size[0] = filter.layer.weights.rows;
  return apply_fused_activation(activation, VELTDataLayoutVector,
                                add_batch_dimension(output, call.batch_size, call.out_stride), filter.parameters);
}

void dump_call(const filter_record& record, const filter_call&, const char* call_description) {
  const block_sparse_filter& filter = as_block_sparse(record);
  const layer_parameters& layer = filter.layer;
  const auto type_name = [](VELTDataType type) { return element_name(type).data(); };
  const details_text details("-I %zu -O %zu -K %u %u -LPA %u -A %u -ID %s -OD %s -WD %s%s ", layer.i_desc.size[0],
                             layer.o_desc.size[0], layer.weights.block_rows, layer.weights.block_cols,
                             filter.parameters.flags >> 20 & 3, static_cast<uint32_t>(layer.activation.function),
                             type_name(layer.i_desc.data_type), type_name(layer.o_desc.data_type),
                             type_name(layer.weights.data_type), describe_bias(layer.bias).c_str());
  log_dump_line("VELT SPARSE FULLY CONNECTED PARAMETERS: ", details.c_str(), call_description, &filter.parameters);
}

void destroy_filter(filter_record* record) {
  auto* const filter = static_cast<block_sparse_filter*>(record);
  filter_free(&filter->parameters, filter->transposed_blocks);
  free_filter<block_sparse_filter>(filter);
}

}  // namespace

const filter_functions block_sparse_family = {
    .apply = apply_block_sparse_layer, .destroy = destroy_filter, .log_call = dump_call};

}  // namespace velt
