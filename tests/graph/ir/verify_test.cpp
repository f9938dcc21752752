// Untrusted graphs: those that break a rule are rejected, and all others can be read safely.
#include "tests/support/full_graph.h"
#include "tests/support/messages.h"
#include "tests/support/mutation.h"

#include "graph/ir/argument_query.h"
#include "graph/ir/lookup.h"
#include "graph/ir/print.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <functional>

using namespace velt;
using namespace velt::test;

namespace {

// Pointers to the records of an image, which a test can modify.
struct Records {
  // The pointers are computed once from the offsets in the header. A test that changes an offset
  // afterwards leaves them where they were, and can still reach the records. Nothing is copied, so
  // writes go to the image, which must outlive this object.
  explicit Records(std::span<std::byte> image) : header(*reinterpret_cast<IR::SerializedHeader*>(image.data())) {
    const auto set_pointer = [&]<class T>(T*& records, uint64_t offset) {
      records = reinterpret_cast<T*>(image.data() + offset);
    };
    set_pointer(functions, header.function_offset);
    set_pointer(subgraphs, header.subgraph_offset);
    set_pointer(tensors, header.tensor_offset);
    set_pointer(operations, header.operation_offset);
    set_pointer(hints, header.shape_hint_offset);
    set_pointer(operands, header.operand_offset);
    set_pointer(shapes, header.shape_area_offset);
    set_pointer(argument_names, header.argument_name_offset);
    set_pointer(user_data, header.user_data_offset);
    set_pointer(debug, header.debug_info_offset);
  }
  // Shape offsets count bytes, and the area consists of 8-byte words. Word 0 is the element type.
  // For a strided tensor of rank 2 such as t, words 1 and 2 are the sizes and words 3 and 4 the
  // strides; interleave factors follow from word 5 on.
  uint64_t& shape_word(int tensor, int word) { return shapes[tensors[tensor].shape_offset / 8 + word]; }

  IR::SerializedHeader& header;
  IR::SerializedFunction* functions;
  IR::SerializedSubgraph* subgraphs;
  IR::SerializedTensor* tensors;        // of the first function: z x state weights striped shape t view next; of the
                                        // second: y a u
  IR::SerializedOperationV3* operations;
  IR::SerializedShapeHint* hints;
  uint64_t *operands, *shapes, *argument_names, *debug;
  IR::SerializedUserData* user_data;
};

// The checks run while the view is set up, and their outcome is its status. The view itself is
// dropped, so the image can be changed or freed afterwards.
ViewStatus verify_image(std::span<const std::byte> image) {
  GraphView view;
  init_graph_view(view, image.data(), image.size());
  return view.status;
}

TEST(Verify, EveryBrokenRuleIsFound) {
  // The last field is the record that the log must name. It is empty where the sections themselves
  // don't fit, because then no record can be located.
  struct test_case { const char* description; std::function<void(Records&)> corrupt; const char* record; };
  // Several values are chosen to defeat arithmetic that wraps: 2^60 tensor records of at least 32
  // bytes exceed 64 bits, and a persistent size of 2^64 - 100 becomes 0 when 100 is added. In the
  // word of a tensor id, the index is in the low bits and the storage kind starts at bit 60, so
  // adding 1 names the next tensor and flipping bit 60 changes the kind. Huge sizes and strides
  // are rejected even beside a size of 0, where the tensor has no elements.
  const test_case cases[] = {
      {"sections out of order", [](Records& r) { std::swap(r.header.tensor_offset, r.header.operand_offset); }, ""},
      {"a section not aligned", [](Records& r) { r.header.operand_offset += 4; }, ""},
      {"more records than fit", [](Records& r) { r.header.tensor_count = uint64_t{1} << 60; }, ""},
      {"memory sizes that wrap", [](Records& r) { r.functions[1].persistent_size = ~uint64_t{0} - 99; }, "header 0"},
      {"unknown workspace without unknown sizes", [](Records& r) { r.functions[1].workspace_size = IR::none; },
       "header 0"},
      {"function at another position", [](Records& r) { r.functions[1].index = 7; }, "function 1"},
      {"more arguments than tensors", [](Records& r) { r.functions[0].input_count = 9; }, "function 0"},
      {"attributes outside", [](Records& r) { r.functions[0].attribute_count = 5; }, "function 0"},
      {"a gap between operations", [](Records& r) { r.subgraphs[1].first_operation = 0; }, "subgraph 1"},
      {"a block that is its own parent", [](Records& r) { r.subgraphs[1].parent = 1; }, "subgraph 1"},
      {"a nested range past the end", [](Records& r) { r.subgraphs[2].last_nested = 9; }, "subgraph 2"},
      {"a block of another function", [](Records& r) { r.subgraphs[1].function = 1; }, "subgraph 1"},
      {"a tensor with another's index", [](Records& r) { r.tensors[3].id.word += 1; }, "tensor 3"},
      {"an unknown storage kind", [](Records& r) { r.tensors[6].id.word |= uint64_t{8} << 60; }, "tensor 6"},
      {"rank 9", [](Records& r) { r.tensors[0].rank = 9; }, "tensor 0"},
      {"a shape outside its section", [](Records& r) { r.tensors[0].shape_offset = uint64_t{1} << 40; }, "tensor 0"},
      {"two tensors with one shape", [](Records& r) { r.tensors[1].shape_offset = r.tensors[0].shape_offset; },
       "tensor 1"},
      {"an unknown element type", [](Records& r) { r.shape_word(0, 0) = 0x1008; }, "tensor 0"},
      {"a result without a type", [](Records& r) { r.shape_word(0, 0) = 0; }, "tensor 0"},
      {"interleaved by 0", [](Records& r) { r.shape_word(2, 5) = 0; }, "tensor 2"},
      {"a stripe without width", [](Records& r) { r.shape_word(4, 1) = 0; }, "tensor 4"},
      {"an alignment of 3", [](Records& r) { r.tensors[6].target_or_alignment = 3; }, "tensor 6"},
      {"an alignment of 2^60", [](Records& r) { r.tensors[6].target_or_alignment = uint64_t{1} << 60; }, "tensor 6"},
      {"an unknown size where none may be", [](Records& r) { r.shape_word(11, 1) = ~uint64_t{0}; }, "tensor 11"},
      {"a size that does not fit", [](Records& r) { r.shape_word(3, 1) = uint64_t{1} << 62; }, "tensor 3"},
      {"a step that no memory is long enough for",
       [](Records& r) { r.shape_word(6, 1) = 0, r.shape_word(6, 3) = INT64_MAX; }, "tensor 6"},
      {"such a size beside an empty one",
       [](Records& r) { r.shape_word(6, 1) = 0, r.shape_word(6, 2) = INT64_MAX; }, "tensor 6"},
      {"a constant outside the data", [](Records& r) { r.tensors[3].data_offset = uint64_t{1} << 40; }, "tensor 3"},
      {"a view past its target", [](Records& r) { r.tensors[7].data_offset = 20; }, "tensor 7"},
      {"a view of itself", [](Records& r) { r.tensors[7].target_or_alignment = r.tensors[7].id.word; }, "tensor 7"},
      {"a version of a version",
       [](Records& r) { r.tensors[7].layout = IR::Layout::mutable_version,
                        r.tensors[8].target_or_alignment = r.tensors[7].id.word; }, "tensor 7"},
      {"an intermediate tensor outside the workspace", [](Records& r) { r.tensors[11].data_offset = 52; }, "tensor 11"},
      {"a shape tensor outside its workspace", [](Records& r) { r.header.shape_workspace_size = 4; }, "tensor 5"},
      {"an intermediate tensor of no block", [](Records& r) { r.tensors[6].subgraph = ~0u; }, "tensor 6"},
      {"a name of another tensor", [](Records& r) { r.argument_names[0] ^= 1; }, "argument names of function 0"},
      {"a name past its section", [](Records& r) { r.argument_names[1] = 1 << 20; }, "argument names of function 0"},
      {"default sizes outside", [](Records& r) { r.hints[1].values_offset = uint64_t{1} << 40; }, "shape hint 1"},
      {"user data outside", [](Records& r) { r.user_data[1].value_offset = 1 << 20; }, "user data 0"},
      {"a debug text outside", [](Records& r) { r.debug[3] = 1 << 20; }, "debug info 0"},
      {"operands outside", [](Records& r) { r.operations[2].input_count = 99; }, "operation 2"},
      {"operands that two operations share",
       [](Records& r) { r.operations[1].operand_offset = r.operations[0].operand_offset; }, "operation 1"},
      {"an operand of another function", [](Records& r) { r.operands[0] = r.tensors[11].id.word; }, "operation 0"},
      {"an operand of another kind", [](Records& r) { r.operands[0] ^= uint64_t{1} << 60; }, "operation 0"},
      {"more scratch memory than the function has", [](Records& r) { r.operations[1].scratch_size = 33; },
       "operation 1"},
      {"an output that a few bytes stand for",
       [](Records& r) { r.shape_word(6, 1) = uint64_t{1} << 50, r.shape_word(6, 3) = 0, r.shape_word(6, 4) = 3; },
       "operation 0"},
      {"a constant as a result", [](Records& r) { r.operands[6] = r.tensors[3].id.word; }, "operation 1"},
      {"persistent memory outside", [](Records& r) { r.operations[1].persistent_offset = 101; }, "operation 1"},
  };
  LogCapture log;
  // The unchanged graph must pass first. Otherwise the cases below could be rejected for a reason
  // that has nothing to do with their change.
  ASSERT_EQ(verify_image(FullGraph().bytes()), ViewStatus::valid) << log.take();
  for (const test_case& row : cases) {
    // Each case starts from a new graph, so that the changes don't add up and hide one another.
    FullGraph graph;
    Records records(graph.bytes());
    row.corrupt(records);
    EXPECT_EQ(verify_image(graph.bytes()), ViewStatus::invalid) << row.description;
    // The message must start with the right record, so a graph that is rejected by some other
    // check doesn't count. The reason that follows isn't compared. Taking the log also empties it
    // for the next case.
    EXPECT_THAT(log.take(), ::testing::StartsWith(std::string("VELT Graph: Invalid representation") +
                                                (*row.record ? ": " : "") + row.record))
        << row.description;
  }
}

// Finding the storage root of a view takes a step for each view in the chain.
TEST(Verify, ViewsOfViewsHaveAnEnd) {
  // A chain of 900 views is accepted and one of 100,000 is rejected. Without a limit, a short file
  // could cost much time: following each of 100,000 views to its root takes about 5 billion steps
  // in total.
  for (const int count : {900, 100'000}) {
    HandMadeGraph graph;
    IR::gen::Tensor* last = graph.intermediate(VELTDataTypeFloat32, {4});
    graph.call(0x7fff, {last}, {});
    for (int i = 0; i < count; ++i) {
      IR::gen::Tensor* view = graph.intermediate(VELTDataTypeFloat32, {4});
      view->storage = IR::Storage::view;
      // The new view refers to the one before it, and then becomes the last of the chain itself.
      view->target = std::exchange(last, view);
    }
    LogCapture log;
    EXPECT_EQ(verify_image(graph.bytes()), count == 900 ? ViewStatus::valid : ViewStatus::invalid) << log.take();
  }
}

// Kernels compute addresses with strides. For a tensor that is stored in blocks, these would be outside of its memory.
TEST(Verify, TensorsInBlocksAreForOtherProcessors) {
  HandMadeGraph graph;
  auto* out = graph.output("out", VELTDataTypeFloat32, {1000});
  auto* blocks = graph.intermediate(VELTDataTypeFloat32, {1000});
  // The 1000 elements fill a single block of 1000, so the stride between blocks isn't used and the
  // tensor is small. A kernel that ignores the blocks would multiply it by the index: 999 * 2^20
  // is about a billion elements past the start.
  blocks->strides = {1 << 20};
  blocks->interleave_factors = {1000};
  graph.call(0x7fff, {out}, {blocks});
  GraphView view;
  init_graph_view(view, graph.image().data, graph.image().size);
  EXPECT_EQ(view.status, ViewStatus::valid);
  // The graph breaks no rule and can be inspected, so it is valid, but it must not run here.
  // Callers that execute graphs have to look at both fields.
  EXPECT_FALSE(view.hardware_supported);
}

// Calls all functions that read a view.
void read_all(const GraphView& view, FILE* out) {
  dump_ir(view, out);
  write_ir_dot(view, out);
  analyze_ir_size(view, out);
  for (const auto& function : view.functions) {
    const char* name = get_function_name(view, function);
    for (const NameEntry& argument : argument_names(view, function)) {
      VELTTensor tensor;
      VELTNDArrayDescriptor descriptor;
      // The strides are filled into the same tensor next, so this call has to come first.
      fill_argument_tensor(view, name, argument.name.data(), SizeSource::with_defaults, "test", tensor);
      fill_argument_strides(view, name, argument.name.data(), "test", tensor);
      fill_argument_descriptor(view, name, argument.name.data(), SizeSource::declared, "test", descriptor);
    }
  }
  // Reads the last byte of each constant that the graph claims to have.
  for (const auto& tensor : view.tensors)
    if (tensor.id.storage() == IR::Storage::constant) {
      // The size is -1 if it is unknown and 0 if the tensor is empty, and in both cases there is
      // no last byte. The pointer may be null as well.
      const int64_t bytes = get_tensor_byte_size(view, tensor);
      const auto* data = static_cast<const char*>(get_constant_data(view, tensor));
      if (data && bytes > 0) std::fputc(data[bytes - 1], out);
    }
}

// Changes copies of a valid graph at random and reads those that still pass. The test has no
// expected results: a bad access shows up as a crash or as a report of the sanitizer.
TEST(Verify, MutatedGraphsDoNoHarm) {
  const size_t rounds = velt::test::mutation_budget(20'000);
  velt::test::Mutator mutator;
  LogCapture log;
  FullGraph graph;
  const std::vector original(graph.bytes().begin(), graph.bytes().end());
  // The header is copied from the unchanged graph, because that of a changed image may have other
  // offsets or be cut off.
  const IR::SerializedHeader header = Records(graph.bytes()).header;
  FILE* out = std::fopen("/dev/null", "w");
  size_t accepted = 0;
  for (size_t round = 0; round < rounds; ++round) {
    // Allocate exactly the size of the image, so that the sanitizer finds any access after its end.
    const size_t size = mutator.below(16) ? original.size() : mutator.below(original.size());
    // Memory from malloc is aligned for the 8-byte numbers in the records, as the image requires.
    std::byte* image = static_cast<std::byte*>(std::malloc(size));
    std::copy_n(original.begin(), size, image);
    mutator.words({image, size}, header.operation_param_section_offset);
    GraphView view;
    init_graph_view(view, image, size);
    // The contents of a rejected image are not read, as its offsets may lead anywhere.
    if (view.status == ViewStatus::valid) {
      ++accepted;
      read_all(view, out);
    }
    // The view refers to this memory, so it may be freed just after read_all has finished.
    std::free(image);
    // Rejected graphs write to the log, and emptying it keeps it from growing over thousands of
    // rounds.
    log.take();
  }
  std::fclose(out);
  // If nearly all changed graphs were rejected, read_all would hardly run and the test would pass
  // without testing the accessors. With 20,000 rounds, more than 200 must be accepted.
  EXPECT_GT(accepted, rounds / 100) << "too few graphs pass to say much";
}

}  // namespace
