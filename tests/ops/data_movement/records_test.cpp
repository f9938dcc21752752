/*
 * Checks the records that describe copies and transpositions: how their work is split into blocks,
 * how a copy record is printed, and which records are refused. A copy starts as a list of axes,
 * which `plan_copy` turns into a plan and `copy_make_params` into a record. The tests of refusals
 * share a fixture with one operation, whose output is 4 x 6 and whose input is 6 x 4. They first
 * show that a record is accepted and then change copies of it.
 */
#include "ops/data_movement/records.h"

#include "foundation/work_split.h"
#include "ops/data_movement/copy_plan.h"
#include "tests/support/files.h"
#include "tests/support/hand_made_graph.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

// An axis is its size, the stride in the destination and the stride in the source. The stride of
// `run` + 1 leaves a gap of one element after each run, so the runs can't be merged into a longer
// one.
velt_graph_copy_params make_record(size_t runs, size_t run, VELTDataType type = VELTDataTypeFloat32) {
  const auto stride = static_cast<ptrdiff_t>(run + 1);
  const copy_axis axes[] = {{run, 1, 1}, {runs, stride, stride}};
  return copy_make_params(plan_copy(axes), false, type);
}

TEST(CopyRecord, Splits) {
  // Short runs are grouped into blocks of about 16384 elements: 164 runs of 100 or 64 runs of 256.
  // 200 runs of 257 stay on one thread. A single run of 0xa0000 elements is cut into three blocks,
  // and the division is rounded up so that they cover all of it.
  const struct { size_t runs, run; bool parallel; uint64_t runs_per_block, elements_per_block;
  } cases[] = {{1000, 100, true, 164, 100},     {200, 256, true, 64, 256},
               {200, 257, false, 200, 257},     {1, 0xa0000, true, 1, 0xa0000 / 3 + 1},
               {1, 0x60000, false, 1, 0x60000}, {2, 0x40000, true, 1, 0x40000}};
  for (const auto& [runs, run, parallel, runs_per_block, elements_per_block] : cases) {
    SCOPED_TRACE(testing::Message() << runs << " runs of " << run);
    const velt_graph_copy_params params = make_record(runs, run);
    EXPECT_EQ(params.use_dispatch, parallel);
    EXPECT_EQ(params.num_contiguous_regions, runs);
    EXPECT_EQ(params.regions_per_block, runs_per_block);
    EXPECT_EQ(params.elements_per_block, elements_per_block);
  }
  const velt_graph_copy_params narrow = make_record(1, 0xa0000, VELTDataTypeInt4);
  // The sum of these unsigned fields is zero just when each of them is, so a plain copy of 4-bit
  // elements isn't split. A cast over the same nest is.
  EXPECT_EQ(narrow.use_dispatch + narrow.regions_per_block + narrow.elements_per_block, 0u);
  EXPECT_EQ(cast_make_params(make_copy_nest(narrow), false, VELTDataTypeInt4, VELTDataTypeInt8).use_dispatch, 1);
}

TEST(CopyRecord, Dump) {
  // The runs of 4 touch each other in the destination, but the source has a stride of 8, so they
  // aren't merged. That leaves 3 * 2 = 6 runs of 4 elements.
  const copy_axis axes[] = {{4, 1, 1}, {3, 4, 8}, {2, 20, 24}};
  const velt_graph_copy_params params = copy_make_params(plan_copy(axes), true, VELTDataTypeFloat16);
  EXPECT_EQ(test::written_text([&](FILE* out) { dump_copy_params(reinterpret_cast<const std::byte*>(&params), out); }),
            "  params = {\n"
            "    .use_dispatch = F, .num_contiguous_regions = 6, .regions_per_block = 6, .elements_per_block = 4\n"
            "    .type = fp16, .contig_size = 4, .non_contig_rank = 2,\n"
            "    .non_contig_size = {3,2}, .non_contig_dest_stride = {4,20}, .non_contig_src_stride = {8,24}\n"
            "  }\n");
}

// Records that would access memory outside the operands are rejected before the graph is executed.
class Verified : public testing::Test {
 protected:
  Verified() {
    auto* z = graph_.output("z", VELTDataTypeFloat32, {4, 6});
    auto* x = graph_.input("x", VELTDataTypeFloat32, {6, 4});
    graph_.call(KERNEL_COPY_VXA1, {z}, {x});           // its record isn't checked
    init_graph_view(view_, graph_.image().data, graph_.image().size);
  }
  // Any kind of record is checked against the operands of operation 0, the copy from the
  // constructor.
  bool accepts(const auto& params) {
    return is_valid_operation(params, Operands{view_, view_.operations[0], 0, nullptr});
  }

  // Declared before the view, so it is destroyed after the view that was made from its image.
  test::HandMadeGraph graph_;
  GraphView view_;
};

TEST_F(Verified, CopyRecord) {
  // This copy transposes. Its last element is 3 * 6 + 5 * 1 = 23 in the destination and 3 * 1 + 5
  // * 4 = 23 in the source, the last of 24 in both, so any larger reach is out of bounds.
  const copy_axis axes[] = {{4, 6, 1}, {6, 1, 4}};
  const velt_graph_copy_params valid = copy_make_params(plan_copy(axes), false, VELTDataTypeFloat32);
  EXPECT_TRUE(accepts(valid));
  // Each change is made to a fresh copy, so changes don't add up.
  const auto is_rejected = [&](auto change) {
    velt_graph_copy_params params = valid;
    change(params);
    return !accepts(params);
  };
  EXPECT_TRUE(is_rejected([](auto& r) { r.non_contig_rank = 9; }));
  EXPECT_TRUE(is_rejected([](auto& r) { r.type = 0x12345; }));
  EXPECT_TRUE(is_rejected([](auto& r) { r.type = VELTDataTypeInt64; }));
  EXPECT_TRUE(is_rejected([](auto& r) { r.dest_type = VELTDataTypeInt64; }));
  EXPECT_TRUE(is_rejected([](auto& r) { r.contig_size = 2; }));
  EXPECT_TRUE(is_rejected([](auto& r) { r.num_contiguous_regions = 25; }));
  // The number of runs is changed too, so that 7 * 4 = 28 agrees and the range has to be the
  // reason: the source would be read up to element 6 * 4 + 3 = 27.
  EXPECT_TRUE(is_rejected([](auto& r) { r.non_contig_size[0] = 7, r.num_contiguous_regions = 28; }));
  EXPECT_TRUE(is_rejected([](auto& r) { r.non_contig_src_stride[0] = ~0ull; }));
  // 2^62 elements of 4 bytes are 2^64 bytes, which wraps to 0 in 64 bits.
  EXPECT_TRUE(is_rejected([](auto& r) { r.non_contig_dest_stride[1] = 1ull << 62; }));
  EXPECT_TRUE(is_rejected([](auto& r) { r.use_dispatch = 1, r.regions_per_block = 0; }));
  EXPECT_TRUE(is_rejected([](auto& r) {                // in bounds, but the copy would take years
    r = {};
    r.type = VELTDataTypeFloat32;
    r.contig_size = r.non_contig_rank = 1;
    // All strides are zero, so each of the 2^50 runs would copy the same element.
    r.non_contig_size[0] = r.num_contiguous_regions = 1ull << 50;
  }));
}

TEST_F(Verified, TransposeRecord) {
  velt_graph_transpose_params valid{};
  valid.data_type = VELTDataTypeFloat32;
  valid.rows = 4;
  valid.cols = 6;
  valid.dst_row_stride = 6;
  valid.src_col_stride = 4;
  // The split is made for 4 x 6 after the sizes are set; the changes below leave it as it is.
  split_transpose_work(valid, false);
  EXPECT_TRUE(accepts(valid));
  const auto is_rejected = [&](auto change) {
    velt_graph_transpose_params params = valid;
    change(params);
    return !accepts(params);
  };
  EXPECT_TRUE(is_rejected([](auto& r) { r.batch_rank = 7; }));
  EXPECT_TRUE(is_rejected([](auto& r) { r.data_type = VELTDataTypeInt4; }));
  EXPECT_TRUE(is_rejected([](auto& r) { r.batch_count = 2; }));
  EXPECT_TRUE(is_rejected([](auto& r) { r.rows = 5; }));
  // The last element would be 5 * 5 + 3 = 28, beyond the 24 of the input.
  EXPECT_TRUE(is_rejected([](auto& r) { r.src_col_stride = 5; }));
  // The product of 2^66 elements wraps to 0 in 64 bits.
  EXPECT_TRUE(is_rejected([](auto& r) { r.rows = r.cols = 1ull << 33; }));
}

TEST(TransposeRecord, Splits) {
  EXPECT_EQ(split_transpose({.rows = 512, .cols = 512}), (tile_split{true, 1, 256, 256}));
  // Small matrices stay whole and are grouped: 7 of them have 70000 elements. The 120000 elements
  // of the single matrix below aren't split.
  EXPECT_EQ(split_transpose({.matrix_count = 100, .rows = 100, .cols = 100}), (tile_split{true, 7, 100, 100}));
  EXPECT_EQ(split_transpose({.rows = 300, .cols = 400}), (tile_split{false, 1, 300, 400}));
  EXPECT_EQ(split_transpose({.rows = 512, .cols = 512, .single_thread = true}), (tile_split{false, 1, 512, 512}));
}

}  // namespace
}  // namespace velt
