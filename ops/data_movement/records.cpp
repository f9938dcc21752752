#include "ops/data_movement/records.h"

#include "foundation/checked.h"
#include "foundation/work_split.h"
#include "graph/ir/verify_nest.h"

#include <cassert>

namespace velt {
namespace {

// The arrays of `velt_graph_copy_params` and `velt_graph_transpose_params` have 8 elements. A transpose needs two more
// loops for the rows and columns of a matrix, so the nest of its batch has at most 6.
constexpr size_t max_copy_rank = 8, max_transpose_batch_rank = 6;

// Converts the loop nest of a copy to parameters, which are stored in a serialized graph. `make_copy_nest` does the
// reverse. The nest copies runs of contiguous elements ("regions"), and its operand 0 is the destination.
velt_graph_copy_params encode_copy_nest(const loop_nest<2>& nest, VELTDataType type, VELTDataType dest_type) {
  assert(nest.rank <= max_copy_rank);
  velt_graph_copy_params params{};
  params.type = type;
  params.dest_type = dest_type;
  params.contig_size = nest.run_length;
  params.non_contig_rank = nest.rank;
  params.num_contiguous_regions = 1;
  for (size_t k = 0; k < nest.rank; ++k) {
    params.num_contiguous_regions *= nest.size[k];
    params.non_contig_size[k] = nest.size[k];
    params.non_contig_dest_stride[k] = static_cast<uint64_t>(nest.stride[0][k]);
    params.non_contig_src_stride[k] = static_cast<uint64_t>(nest.stride[1][k]);
  }
  return params;
}

void set_chunk_sizes(velt_graph_copy_params& params, bool single_thread) {
  const work_split split = split_copy({.run_count = params.num_contiguous_regions,
                                       .run_length = params.contig_size,
                                       .single_thread = single_thread});
  params.use_dispatch = split.parallel;
  params.single_thread = single_thread;
  params.regions_per_block = split.runs_per_chunk;
  params.elements_per_block = split.run_chunk_length;
}

bool is_valid_type(VELTDataType type) { return type == untyped_bytes || find_element_info(type); }

}  // namespace

velt_graph_copy_params copy_make_params(const loop_nest<2>& nest, bool single_thread, VELTDataType type) {
  constexpr VELTDataType no_cast = no_data_type;
  velt_graph_copy_params params = encode_copy_nest(nest, type, no_cast);
  // Elements of less than 8 bits are copied as one block of bytes, which isn't split into chunks for threads.
  if (element_bytes(type) != 0) set_chunk_sizes(params, single_thread);
  return params;
}

velt_graph_copy_params cast_make_params(const loop_nest<2>& nest, bool single_thread, VELTDataType type,
                                        VELTDataType dest_type) {
  velt_graph_copy_params params = encode_copy_nest(nest, type, dest_type);
  set_chunk_sizes(params, single_thread);
  return params;
}

loop_nest<2> make_copy_nest(const velt_graph_copy_params& params) {
  loop_nest<2> nest;
  nest.run_length = params.contig_size;
  for (size_t k = 0; k < params.non_contig_rank; ++k) {
    const auto out_stride = static_cast<ptrdiff_t>(params.non_contig_dest_stride[k]);
    const auto in_stride = static_cast<ptrdiff_t>(params.non_contig_src_stride[k]);
    nest.add_dimension(params.non_contig_size[k], {out_stride, in_stride});
  }
  return nest;
}

// Whether the parameters of a copy are valid. The copy must stay within the `output_bytes` bytes of the output and the
// `input_bytes` bytes of the input.
static bool is_valid_copy(const velt_graph_copy_params& params, VELTDataType dest_type, uint64_t output_bytes,
                          uint64_t input_bytes) {
  if (params.non_contig_rank > max_copy_rank || !is_valid_type(params.type) || !is_valid_type(dest_type)) return false;
  const loop_nest<2> nest = make_copy_nest(params);
  if (count_runs(nest) != params.num_contiguous_regions) return false;
  if (nest.run_count() == 0) return true;
  const bool has_empty_chunks = params.regions_per_block == 0 || params.elements_per_block == 0;
  if (params.use_dispatch && has_empty_chunks) return false;
  const OperandMemory output = {.bytes = output_bytes, .element_bits = element_bits(dest_type)};
  const OperandMemory input = {.bytes = input_bytes, .element_bits = element_bits(params.type)};
  return is_nest_in_bounds<2>(nest, {output, input});
}

bool is_valid_operation(const velt_graph_copy_params& params, const Operands& operands) {
  return is_valid_copy(params, params.dest_type == no_data_type ? params.type : params.dest_type,
                       operands.bytes_to_storage_end(operands.output()),
                       operands.bytes_to_storage_end(operands.input()));
}

bool is_output_in_bounds(const velt_graph_copy_params& params, uint64_t offset, uint64_t output_bytes) {
  const loop_nest<2> nest = make_copy_nest(params);
  if (nest.run_count() == 0) return true;
  const std::optional<uint64_t> begin = checked_mul<uint64_t>(offset, element_bytes(params.type));
  if (!begin || *begin > output_bytes) return false;
  constexpr size_t output_operand = 0;
  const OperandMemory memory = {.bytes = output_bytes - *begin, .element_bits = element_bits(params.type)};
  return is_operand_in_bounds(nest, output_operand, memory);
}

// Checks the parameters of a slice update. If there is a third input, it holds the offset of the slice, which is only
// known at run time. In this case, `execute_slice_update_op` checks the offset.
bool is_valid_operation(const velt_graph_slice_update_params& params, const Operands& operands) {
  const VELTDataType type = params.update_copy.type;
  if (type != params.input_copy.type || element_bytes(type) == 0) return false;
  const uint64_t output_bytes = operands.bytes_to_storage_end(operands.output());
  const uint64_t input_bytes = operands.bytes_to_storage_end(operands.input(0));
  const uint64_t update_bytes = operands.bytes_to_storage_end(operands.input(1));
  const bool has_offset_input = operands.input_count() > 2;
  const uint64_t update_offset = has_offset_input ? 0 : params.update_copy.dest_type;
  return is_valid_copy(params.input_copy, type, output_bytes, input_bytes) &&
         is_valid_copy(params.update_copy, type, output_bytes, update_bytes) &&
         is_output_in_bounds(params.update_copy, update_offset, output_bytes);
}

bool is_valid_operation(const velt_graph_slice_grad_params& params, const Operands& operands) {
  const VELTDataType type = params.copy.type;
  if (element_bytes(type) == 0) return false;
  const uint64_t output_bytes = operands.bytes_to_storage_end(operands.output());
  const uint64_t input_bytes = operands.bytes_to_storage_end(operands.input());
  return is_valid_copy(params.copy, type, output_bytes, input_bytes) &&
         is_output_in_bounds(params.copy, params.dest_offset, output_bytes);
}

// Prints the parameters of a copy, for a dump of the graph. The copy consists of runs of `contig_size` contiguous
// elements ("regions"), and loops over them, which are the `non_contig_...` fields.
void dump_copy_params(const std::byte* raw_params, std::FILE* out) {
  const auto& params = *reinterpret_cast<const velt_graph_copy_params*>(raw_params);
  const auto to_printable = [](uint64_t x) { return static_cast<unsigned long long>(x); };
  const auto print_list = [&](const char* name, const uint64_t* values) {
    std::fprintf(out, "%s = {", name);
    for (uint64_t k = 0; k < params.non_contig_rank; ++k)
      std::fprintf(out, "%s%llu", k == 0 ? "" : ",", to_printable(values[k]));
  };
  std::fprintf(out, "  params = {\n");
  std::fprintf(
      out,
      "    .use_dispatch = %c, .num_contiguous_regions = %llu, .regions_per_block = %llu, .elements_per_block = %llu\n",
      params.use_dispatch ? 'T' : 'F', to_printable(params.num_contiguous_regions),
      to_printable(params.regions_per_block), to_printable(params.elements_per_block));
  std::fprintf(out, "    .type = %s, .contig_size = %llu, .non_contig_rank = %llu,\n", element_name(params.type).data(),
               to_printable(params.contig_size), to_printable(params.non_contig_rank));
  print_list("    .non_contig_size", params.non_contig_size);
  print_list("}, .non_contig_dest_stride", params.non_contig_dest_stride);
  print_list("}, .non_contig_src_stride", params.non_contig_src_stride);
  std::fprintf(out, "}\n  }\n");
}

// Stores in the parameters how threads share the transposition of a batch of matrices. A task transposes a tile of some
// rows and columns in `batches_per_block` matrices.
void split_transpose_work(velt_graph_transpose_params& params, bool single_thread) {
  params.batch_count = 1;
  for (uint64_t k = 0; k < params.batch_rank; ++k) params.batch_count *= params.batch_sizes[k];
  const tile_split split = split_transpose({.matrix_count = params.batch_count,
                                            .rows = params.rows,
                                            .cols = params.cols,
                                            .single_thread = single_thread});
  params.use_dispatch = split.parallel;
  params.single_thread = single_thread;
  params.batches_per_block = split.batches_per_block;
  params.tile_rows = split.tile_rows;
  params.tile_cols = split.tile_cols;
}

loop_nest<2> make_copy_nest(const velt_graph_transpose_params& params) {
  loop_nest<2> nest;
  nest.add_dimension(params.cols, {1, static_cast<ptrdiff_t>(params.src_col_stride)});
  nest.add_dimension(params.rows, {static_cast<ptrdiff_t>(params.dst_row_stride), 1});
  for (size_t k = 0; k < params.batch_rank; ++k) {
    const auto out_stride = static_cast<ptrdiff_t>(params.dst_batch_strides[k]);
    const auto in_stride = static_cast<ptrdiff_t>(params.src_batch_strides[k]);
    nest.add_dimension(params.batch_sizes[k], {out_stride, in_stride});
  }
  return nest;
}

// Checks the parameters of a transposition in a serialized graph. The loops over the matrices must not exceed the
// memory of the output and the input, the number of matrices must match the loops, and chunks for threads must not be
// empty. `count_runs` returns nullopt if the number of elements overflows.
bool is_valid_operation(const velt_graph_transpose_params& params, const Operands& operands) {
  if (params.batch_rank > max_transpose_batch_rank) return false;
  if (!is_valid_type(params.data_type) || element_bytes(params.data_type) == 0) return false;
  const loop_nest<2> nest = make_copy_nest(params);
  const std::optional<uint64_t> element_count = count_runs(nest);
  if (!element_count) return false;
  if (*element_count == 0) return true;
  if (params.batch_count != *element_count / (params.rows * params.cols)) return false;
  const bool has_empty_chunks = params.batches_per_block == 0 || params.tile_rows == 0 || params.tile_cols == 0;
  if (params.use_dispatch && has_empty_chunks) return false;
  const unsigned type_bits = element_bits(params.data_type);
  const OperandMemory output = {.bytes = operands.bytes_to_storage_end(operands.output()), .element_bits = type_bits};
  const OperandMemory input = {.bytes = operands.bytes_to_storage_end(operands.input()), .element_bits = type_bits};
  return is_nest_in_bounds<2>(nest, {output, input});
}

}  // namespace velt
