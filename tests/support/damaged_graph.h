// Executes a graph after random changes to the records of its tensors and operations, or to the parameters of
// operations.
#pragma once

#include "graph/ir/access.h"
#include "tests/support/messages.h"
#include "tests/support/mutation.h"

#include <velt/graph.h>

#include <gtest/gtest.h>

#include <vector>

namespace velt::test {

// `run` returns whether it could execute a graph. More than 1 % of the changed graphs must run, because the others test
// only the verification.
template <class F> void run_damaged(velt_graph_t graph, F&& run) {
  ASSERT_TRUE(run(graph));
  const auto* data = static_cast<const std::byte*>(graph.data);
  const std::vector original(data, data + graph.size);
  const auto& header = *reinterpret_cast<const IR::SerializedHeader*>(original.data());
  uint64_t records_end = header.operation_param_section_offset;
  const auto* operations =
      reinterpret_cast<const IR::SerializedOperationV3*>(original.data() + header.operation_offset);
  for (const auto& op : std::span(operations, header.operation_count))
    records_end = std::max(records_end, header.operation_param_section_offset + op.param_offset + op.param_size);
  const size_t rounds = mutation_budget(4000);
  Mutator mutator;
  LogCapture log;
  size_t completed = 0;
  for (size_t round = 0; round < rounds; ++round) {
    std::vector<std::byte> image = original;
    const size_t begin = round % 2 ? header.operation_param_section_offset : header.operation_offset;
    const size_t end = round % 2 ? records_end : header.operation_param_section_offset;
    mutator.words(std::span(image).subspan(begin, end - begin), end - begin);
    completed += run(velt_graph_t{image.data(), image.size()}) ? 1 : 0;
    log.take();
  }
  EXPECT_GT(completed, rounds / 100) << "too few graphs run to say much";
}

}  // namespace velt::test
