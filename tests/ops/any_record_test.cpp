// Executes all kernels with random operands and parameters. Each call must be rejected, fail, or only access its
// operands, which the sanitizers check. New kernels are included if the table of their family lists them. The second
// test checks that invalid enumerators are rejected.
#include "tests/support/hand_made_graph.h"
#include "tests/support/messages.h"
#include "tests/support/mutation.h"
#include "tests/support/small_memory.h"
#include "tests/support/text_model.h"

#include "foundation/layout.h"
#include "graph/ir/control_flow.h"
#include "ops/convolution/general_engine.h"
#include "ops/convolution/records.h"
#include "ops/matvec/records.h"
#include "ops/pooling/records.h"
#include "ops/sampling/records.h"

#include <gtest/gtest.h>
#include <velt/context.h>
#include <velt/velt.h>

#include <array>
#include <cstring>
#include <memory>

namespace velt::test {
namespace {

// Builds a graph with a single kernel call in the constructor and executes it through run(). Every
// choice is drawn from the Mutator passed in, so the order of the draws decides which call a given
// random state yields. Operands mostly share one type and one set of sizes, since independent
// shapes would rarely be compatible enough to reach a kernel.
class RandomCall {
 public:
  // If `is_dynamic` is set, some sizes of inputs, and most of outputs, are only known at run time.
  RandomCall(const KernelInfo& kernel, Mutator& random, bool is_dynamic) : random_(random), is_dynamic_(is_dynamic) {
    type_ = pick(types);
    // One size in twelve is drawn from the rare ones: 0 yields empty tensors, and 2^45 can exceed
    // the limits that both ways of running enforce.
    for (int64_t& size : sizes_) size = random.below(12) ? pick(common_sizes) : pick(rare_sizes);
    std::vector<IR::gen::Tensor*> outputs, inputs;
    // The condition draws anew in each round, but only the draw at the minimum matters: in one of
    // six cases it adds one more output. At least one output exists even if the kernel's minimum
    // is 0.
    for (size_t i = 0; i < std::max<size_t>(kernel.operand_limits.min_outputs, 1) + !random.below(6); ++i)
      outputs.push_back(add_random_shape(graph_.output("out" + std::to_string(i), pick_type(), {})));
    for (size_t i = 0; i < kernel.operand_limits.min_inputs + random.below(2); ++i)
      inputs.push_back(add_random_shape(graph_.input("in" + std::to_string(i), pick_type(), {})));
    if (is_dynamic) {
      for (IR::gen::Tensor* output : outputs) make_sizes_dynamic(*output);
      // The concrete sizes must be saved before the second half of this expression replaces some
      // of them with -1, since run_in_context() allocates the inputs from them.
      for (IR::gen::Tensor* input : inputs) input_sizes_.push_back(input->sizes), make_sizes_dynamic(*input);
    }
    std::array<uint32_t, 128> parameters;
    for (uint32_t& word : parameters) word = pick(words);
    if (random.below(4)) parameters[0] = type_;
    if (random.below(2)) parameters[1] = static_cast<uint32_t>(random.below(40));      // often an enumerator
    // On little-endian machines, odd words are the upper halves of 64-bit fields. Clearing them
    // keeps such fields small: the words 33 and 1 << 30 would otherwise read as 33 + 2^62. Word 1
    // is cleared too, even if the line above has set it.
    if (random.below(2))                                                               // 64-bit integers
      for (size_t i = 1; i < parameters.size(); i += 2) parameters[i] = 0;
    graph_.call(kernel.id, parameters, outputs, inputs);
  }

  // Returns whether the call succeeded. The memory of arguments has exactly the size of their tensors.
  bool run() { return is_dynamic_ ? run_in_context() : run_without_context(); }

 private:
  // Places the outputs first and the inputs after them, in the order in which the constructor
  // added them. Outputs stay zeroed descriptors without sizes or memory, while inputs get their
  // saved sizes, contiguous strides and zero-filled buffers.
  bool run_in_context() {
    const velt_graph_context_t context = VELTGraphContextMakeWithLogging(graph_.image(), nullptr, nullptr);
    if (!context.data) return false;
    VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeTensor);
    // Has to outlive the context that allocates from it, which is why the context is destroyed
    // before this function returns.
    SmallMemory allocator;
    allocator.set_as_allocator(context);
    const size_t outputs = graph_.builder.functions[0].output_count;
    std::vector<VELTTensor> tensors(outputs + input_sizes_.size());
    std::vector<std::unique_ptr<std::byte[]>> memory;
    bool fits = true;
    for (size_t i = 0; i < input_sizes_.size(); ++i) {
      VELTTensor& tensor = tensors[outputs + i];
      VELTGraphGetTensor(graph_.image(), "main", ("in" + std::to_string(i)).c_str(), false, &tensor);
      int64_t elements = 1;
      // Runs from the last dimension to the first, so the last one is contiguous. Sizes {2, 3, 4}
      // get the strides {12, 4, 1} and 24 elements.
      for (size_t k = input_sizes_[i].size(); k-- > 0;) {
        tensor.size[k] = input_sizes_[i][k];
        tensor.stride[k] = elements;
        // Once false, fits stays false and the multiplication is skipped, so an overflowed product
        // is never used.
        fits = fits && !__builtin_mul_overflow(elements, tensor.size[k], &elements) && elements <= 1 << 16;
      }
      tensor.data_size_in_bytes = fits ? static_cast<size_t>(elements) * element_bytes(tensor.data_type) : 0;
      memory.push_back(std::make_unique<std::byte[]>(tensor.data_size_in_bytes));
      tensor.data = memory.back().get();
    }
    std::vector<velt_graph_argument_t> arguments;
    for (VELTTensor& tensor : tensors) arguments.push_back({&tensor, sizeof tensor});
    // Inputs that are too large have buffers of 0 bytes, so the call must not be executed with
    // them.
    const bool succeeded =
        fits && VELTGraphContextExecute_v2(context, "main", arguments.size(), arguments.data(), 0, nullptr) == 0;
    VELTGraphContextDestroy_v2(context);
    return succeeded;
  }

  bool run_without_context() {
    GraphView view;
    init_graph_view(view, graph_.image().data, graph_.image().size);
    if (view.status != ViewStatus::valid) return false;
    std::vector<std::unique_ptr<std::byte[]>> memory;
    std::vector<void*> arguments;
    for (const IR::SerializedTensor& tensor : view.tensors) {
      const int64_t bytes = get_tensor_byte_size(view, tensor);
      // The limit of 65536 bytes per tensor bounds the memory of a test that makes thousands of
      // calls.
      if (bytes < 0 || bytes > 1 << 16) return false;
      memory.push_back(std::make_unique<std::byte[]>(static_cast<size_t>(bytes)));
      arguments.push_back(memory.back().get());
    }
    return graph_.run(arguments) == 0;
  }

  static constexpr VELTDataType types[] = {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16,
                                           VELTDataTypeInt32,   VELTDataTypeBoolean, VELTDataTypeInt8,
                                           VELTDataTypeUInt4};
  static constexpr int64_t common_sizes[] = {1, 2, 3, 4, 5, 8, 16, 33}, rare_sizes[] = {0, int64_t{1} << 45},
                           strides[] = {0, 1, 2, 3, 8, 33, 100};
  static constexpr uint32_t words[] = {0, 0, 0, 0, 1, 1, 2, 3, 4, 8, 33, ~0u, 1u << 30};

  template <class T, size_t N> T pick(const T (&values)[N]) { return values[random_.below(N)]; }
  VELTDataType pick_type() { return random_.below(6) ? type_ : pick(types); }

  // Most operands have similar shapes, so that they are compatible.
  IR::gen::Tensor* add_random_shape(IR::gen::Tensor* tensor) {
    // The usual rank, 1 to 3, follows from the first shared size and is thus the same for most
    // operands: 8 gives 1 + 8 % 3 = 3. Other ranks reach 4, the length of sizes_.
    const size_t rank = random_.below(6) ? 1 + sizes_[0] % 3 : 1 + random_.below(4);
    for (size_t i = 0; i < rank; ++i) tensor->sizes.push_back(random_.below(6) ? sizes_[i] : pick(common_sizes));
    if (random_.below(3) == 0)
      for (size_t i = 0; i < rank; ++i) tensor->strides.get_or_create().push_back(pick(strides));
    return tensor;
  }

  void make_sizes_dynamic(IR::gen::Tensor& tensor) {
    for (int64_t& size : tensor.sizes)
      if (random_.below(3)) size = -1;
    for (int64_t& stride : tensor.strides.get_or_create())
      if (random_.below(2)) stride = -1;
  }

  Mutator& random_;
  const bool is_dynamic_;
  VELTDataType type_;
  std::array<int64_t, 4> sizes_;
  std::vector<std::vector<int64_t>> input_sizes_;  // sizes of inputs with dynamic sizes
  HandMadeGraph graph_;
};

TEST(AnyRecord, DoesNoHarm) {
  std::vector<const KernelInfo*> kernels;
  for (const std::span<const KernelInfo> table : get_kernel_tables())
    for (const KernelInfo& kernel : table)
      if (kernel.execute && (kernel.id < KERNEL_SUBGRAPH_IN_ORDER || kernel.id > KERNEL_SUBGRAPH_OUTPUTS_SINK))
        kernels.push_back(&kernel);
  Mutator random;
  LogCapture log;
  size_t succeeded = 0;
  for (size_t budget = mutation_budget(10000); budget-- > 0;) {
    succeeded += RandomCall(*kernels[random.below(kernels.size())], random, budget % 2).run();
    log.take();
  }
  // If every call were rejected, the loop above would have checked no kernel at all.
  EXPECT_GT(succeeded, 0u);
}

// Yields a plain function that writes code to one field, which fits the change member of the cases
// below. The type of the record is deduced from the member pointer, so the record must begin with
// that type: compact_conv_layer_parameters is written through a pointer that other cases cast to
// conv_version_2_params.
template <auto field, auto code> void set(void* record) {
  [=]<class Record, class T>(T Record::* member) { static_cast<Record*>(record)->*member = T(code); }(field);
}

// Graphs with such values must be rejected, since kernels would treat them as another function or mode.
TEST(AnyRecord, HasNoUnknownCode) {
  constexpr auto unknown = VELTActivationFunctionIntegerLinearSaturate;                // not supported by layers
  const std::string pruned = " with (m2a_attr: list(\"VELT_pruned\")) ", image = "x: fp32[1, 2, 6, 6]",
                    resample = "y = resample(x: x, coordinates: fp32[1, 3, 3, 2]{1})",
                    crop = "y = crop_resize(x: x, boxes: fp32[1, 4]{1}, target_height: 2, target_width: 2)",
                    pool = "y = max_pool(x: x, kernel_sizes: [2, 2], pad_type: \"same\")",
                    conv = "y = conv(x: x, weight: w, pad_type: \"valid\")", linear = "y = linear(x: x, weight: w)";
  const struct {
    std::string input, operation;
    uint32_t kernel;
    void (*change)(void* record);
  } cases[] = {
      {image, resample, KERNEL_RESAMPLE, set<&velt_graph_resample_params::coordinates_format, 2>},
      {image, resample, KERNEL_RESAMPLE, set<&velt_graph_resample_params::coordinates_type, -1>},
      {image, crop, KERNEL_CROP_RESIZE, set<&velt_graph_crop_resize_params::method, 0>},
      {image, pool, KERNEL_MAXPOOL, set<&velt_graph_pool_params::pad_mode, 3>},
      {image, "const w = fp32[3, 2, 3, 3]{1} " + conv, KERNEL_CONV_VERSION_2,
       set<&compact_conv_layer_parameters::activation, unknown>},
      {image, "const w = fp32[3, 2, 3, 3]{1} " + conv, KERNEL_CONV_VERSION_2,
       [](void* record) { static_cast<conv_version_2_params*>(record)->given.layer.w_desc.layout = panels_of_64; }},
      {"x: fp32[1, 2, 5, 6]", "const w = fp32[3, 2, 3, 3]{1} " + conv, KERNEL_CONV_VERSION_2,
       [](void* record) {                        // transposes the input, but not the output
         // Needs an input that isn't square. A 3x3 kernel without padding turns 5x6 into 3x4, but
         // with swapped sizes it would give 4x3, which contradicts the stored output. With 6x6
         // inputs, the swap would change nothing.
         uint64_t(&size)[8] = static_cast<conv_version_2_params*>(record)->given.layer.i_desc.size;
         std::swap(size[0], size[1]);
       }},
      {"x: fp32[1, 8, 12, 12]", "const w = fp32[16, 8, 3, 3]{0}" + pruned + conv, KERNEL_CONV_SPARSE_NEON_DYNAMIC,
       set<&conv_sparse_params::activation, unknown>},
      {"x: fp32[1, 64]", "const w = fp32[32, 64]{1} " + linear, KERNEL_MATVEC_NEON,
       set<&matvec_variant_dynamic_params::activation, unknown>},
      {"x: fp32[1, 64]", "const w = fp32[32, 64]{0}" + pruned + linear, KERNEL_SPARSE_MATVEC_GENERIC,
       set<&velt_graph_matvec_params::activation, unknown>}};
  LogCapture log;
  for (const auto& [input, operation, kernel, change] : cases) {
    const text_model model("function main(" + input + ") opset tza18 { " + operation + " return y }");
    ASSERT_TRUE(model.ready()) << operation << model.error;
    const velt_graph_t graph = model.graph();
    // A writable copy, held in 64-bit words to keep it aligned. The size is rounded up: 13 bytes
    // take 2 words.
    std::vector<uint64_t> copy((graph.size + 7) / 8);
    std::memcpy(copy.data(), graph.data, graph.size);
    GraphView view;
    init_graph_view(view, copy.data(), graph.size);
    const auto op = std::ranges::find(view.operations, kernel, &IR::SerializedOperationV3::kernel_id);
    // Stops if the compiler chose another kernel, before change writes to a record of a different
    // type.
    ASSERT_NE(op, view.operations.end()) << operation << " is " << model.kernels();
    change(const_cast<std::byte*>(get_op_params(view, *op)));
    // The status is determined while a view is set up, so the changed bytes need a new one.
    init_graph_view(view, copy.data(), graph.size);
    EXPECT_EQ(view.status, ViewStatus::invalid) << operation;
  }
  log.take();
}

}  // namespace
}  // namespace velt::test
