#include "ops/data_movement/records.h"

#include "foundation/checked.h"
#include "foundation/work_split.h"
#include "graph/ir/verify_nest.h"

#include <cassert>

namespace velt {
namespace {

velt_graph_copy_params make_params(const loop_nest<2>& nest, VELTDataType type, VELTDataType dest_type) {
  assert(nest.rank <= 8);
  velt_graph_copy_params record{};
  record.type = type;
  record.dest_type = dest_type;
  record.contig_size = nest.run_length;
  record.non_contig_rank = nest.rank;
  record.num_contiguous_regions = 1;
  for (size_t k = 0; k < nest.rank; ++k) {
    record.num_contiguous_regions *= nest.size[k];
    record.non_contig_size[k] = nest.size[k];
    record.non_contig_dest_stride[k] = static_cast<uint64_t>(nest.stride[0][k]);
    record.non_contig_src_stride[k] = static_cast<uint64_t>(nest.stride[1][k]);
  }
  return record;
}

void split_copy_work(velt_graph_copy_params& record, bool single_thread) {
  const work_split split = split_runs(record.num_contiguous_regions, record.contig_size, single_thread);
  record.use_dispatch = split.parallel;
  record.single_thread = single_thread;
  record.regions_per_block = split.rows_per_chunk;
  record.elements_per_block = split.columns_per_chunk;
}

bool is_element_type(VELTDataType type) { return type == 1 || find_element(type); }

}  // namespace

velt_graph_copy_params copy_make_params(const loop_nest<2>& nest, bool single_thread, VELTDataType type) {
  velt_graph_copy_params record = make_params(nest, type, 0);
  // smaller elements are copied as one block of bytes
  if (element_bytes(type) != 0) split_copy_work(record, single_thread);
  return record;
}

velt_graph_copy_params cast_make_params(const loop_nest<2>& nest, bool single_thread, VELTDataType type,
                                        VELTDataType dest_type) {
  velt_graph_copy_params record = make_params(nest, type, dest_type);
  split_copy_work(record, single_thread);
  return record;
}

loop_nest<2> copy_nest(const velt_graph_copy_params& record) {
  loop_nest<2> nest;
  nest.run_length = record.contig_size;
  for (size_t k = 0; k < record.non_contig_rank; ++k)
    nest.add(record.non_contig_size[k], {static_cast<ptrdiff_t>(record.non_contig_dest_stride[k]),
                                         static_cast<ptrdiff_t>(record.non_contig_src_stride[k])});
  return nest;
}

// Checks a copy against the sizes of its operands.
static bool verify_copy(const velt_graph_copy_params& r, VELTDataType dest_type, uint64_t output_bytes,
                        uint64_t input_bytes) {
  if (r.non_contig_rank > 8 || !is_element_type(r.type) || !is_element_type(dest_type)) return false;
  const loop_nest<2> nest = copy_nest(r);
  if (count_runs(nest) != r.num_contiguous_regions) return false;
  if (nest.run_count() == 0) return true;
  return (!r.use_dispatch || (r.regions_per_block != 0 && r.elements_per_block != 0)) &&
         is_nest_in_bounds<2>(nest, {{{output_bytes, element_bits(dest_type)}, {input_bytes, element_bits(r.type)}}});
}

bool verify(const velt_graph_copy_params& r, const Operands& operands) {
  return verify_copy(r, r.dest_type == 0 ? r.type : r.dest_type, operands.reachable_bytes(operands.output()),
                     operands.reachable_bytes(operands.input()));
}

bool fits_output(const velt_graph_copy_params& r, uint64_t offset, uint64_t output_bytes) {
  const loop_nest<2> nest = copy_nest(r);
  const auto begin = checked_mul<uint64_t>(offset, element_bytes(r.type));
  return nest.run_count() == 0 ||
         (begin && *begin <= output_bytes &&
          is_operand_in_bounds(nest, 0, {output_bytes - *begin, element_bits(r.type)}));
}

// If there is a third input, the offset is only known, and checked, at run time.
bool verify(const velt_graph_slice_update_params& r, const Operands& operands) {
  const VELTDataType type = r.update_copy.type;
  const uint64_t output_bytes = operands.reachable_bytes(operands.output());
  return type == r.input_copy.type && element_bytes(type) != 0 &&
         verify_copy(r.input_copy, type, output_bytes, operands.reachable_bytes(operands.input(0))) &&
         verify_copy(r.update_copy, type, output_bytes, operands.reachable_bytes(operands.input(1))) &&
         fits_output(r.update_copy, operands.input_count() < 3 ? r.update_copy.dest_type : 0, output_bytes);
}

bool verify(const velt_graph_slice_grad_params& r, const Operands& operands) {
  const uint64_t output_bytes = operands.reachable_bytes(operands.output());
  return element_bytes(r.copy.type) != 0 &&
         verify_copy(r.copy, r.copy.type, output_bytes, operands.reachable_bytes(operands.input())) &&
         fits_output(r.copy, r.dest_offset, output_bytes);
}

void dump_copy_params(const std::byte* record, std::FILE* out) {
  const auto& r = *reinterpret_cast<const velt_graph_copy_params*>(record);
  const auto to_printable = [](uint64_t x) { return static_cast<unsigned long long>(x); };
  const auto list = [&](const char* name, const uint64_t* values) {
    std::fprintf(out, "%s = {", name);
    for (uint64_t k = 0; k < r.non_contig_rank; ++k)
      std::fprintf(out, "%s%llu", k == 0 ? "" : ",", to_printable(values[k]));
  };
  std::fprintf(out, "  params = {\n");
  std::fprintf(
      out,
      "    .use_dispatch = %c, .num_contiguous_regions = %llu, .regions_per_block = %llu, .elements_per_block = %llu\n",
      r.use_dispatch ? 'T' : 'F', to_printable(r.num_contiguous_regions), to_printable(r.regions_per_block),
      to_printable(r.elements_per_block));
  std::fprintf(out, "    .type = %s, .contig_size = %llu, .non_contig_rank = %llu,\n", element_name(r.type).data(),
               to_printable(r.contig_size), to_printable(r.non_contig_rank));
  list("    .non_contig_size", r.non_contig_size);
  list("}, .non_contig_dest_stride", r.non_contig_dest_stride);
  list("}, .non_contig_src_stride", r.non_contig_src_stride);
  std::fprintf(out, "}\n  }\n");
}

void split_transpose_work(velt_graph_transpose_params& r, bool single_thread) {
  r.batch_count = 1;
  for (uint64_t k = 0; k < r.batch_rank; ++k) r.batch_count *= r.batch_sizes[k];
  const tile_split split = split_tiles(r.batch_count, r.rows, r.cols, single_thread);
  r.use_dispatch = split.parallel;
  r.single_thread = single_thread;
  r.batches_per_block = split.batches_per_block;
  r.tile_rows = split.tile_rows;
  r.tile_cols = split.tile_cols;
}

loop_nest<2> copy_nest(const velt_graph_transpose_params& r) {
  loop_nest<2> nest;
  nest.add(r.cols, {1, static_cast<ptrdiff_t>(r.src_col_stride)});
  nest.add(r.rows, {static_cast<ptrdiff_t>(r.dst_row_stride), 1});
  for (size_t k = 0; k < r.batch_rank; ++k)
    nest.add(r.batch_sizes[k],
             {static_cast<ptrdiff_t>(r.dst_batch_strides[k]), static_cast<ptrdiff_t>(r.src_batch_strides[k])});
  return nest;
}

bool verify(const velt_graph_transpose_params& r, const Operands& operands) {
  if (r.batch_rank > 6 || !is_element_type(r.data_type) || element_bytes(r.data_type) == 0) return false;
  const loop_nest<2> nest = copy_nest(r);
  const auto runs = count_runs(nest);
  if (!runs) return false;
  if (*runs == 0) return true;
  return r.batch_count == *runs / (r.rows * r.cols) &&
         (!r.use_dispatch || (r.batches_per_block != 0 && r.tile_rows != 0 && r.tile_cols != 0)) &&
         is_nest_in_bounds<2>(nest, {{{operands.reachable_bytes(operands.output()), element_bits(r.data_type)},
                                      {operands.reachable_bytes(operands.input()), element_bits(r.data_type)}}});
}

}  // namespace velt
