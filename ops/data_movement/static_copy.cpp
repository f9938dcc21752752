#include "ops/data_movement/static_copy.h"

#include "foundation/target.h"
#include "graph/compiler/rewrite.h"

#include <algorithm>

namespace velt::graph_compiler {

loop_nest<2> plan_static_copy(const view& out, const view& in) { return plan_copy(out, in).value(); }

bool supports_data_movement(VELTDataType type) {
  return is_floating(type) || is_one_of(type, {VELTDataTypeBoolean, VELTDataTypeInt8, VELTDataTypeInt16,
                                               VELTDataTypeInt32, VELTDataTypeUInt8, VELTDataTypeUInt16});
}

// --- Kernels -----------------------------------------------------------------------------------------------------

uint32_t select_kernel(const Operation& op, TargetUnit unit, const device_kernels& kernels, IR::gen::Builder& builder) {
  const target_hardware hardware = get_target_hardware(target_of(op));
  if (unit == TargetUnit::SME && hardware.matrix_extension) return kernels.sme;
  if (unit != TargetUnit::VXA || hardware.vxa_generation < 1) return kernels.generic;
  // There are kernels for generations 1 to 3. Newer generations use those for the third.
  constexpr IR::FunctionAttribute attributes[] = {
      IR::FunctionAttribute::vxa1, IR::FunctionAttribute::vxa2, IR::FunctionAttribute::vxa3};
  const int kernel_index = std::min(hardware.vxa_generation, 3) - 1;
  if (kernels.adds_function_attribute) builder.add_function_attribute(attributes[kernel_index]);
  return kernels.vxa[kernel_index];
}

uint32_t available_accelerators(const Operation& op) {
  const target_hardware hardware = get_target_hardware(target_of(op));
  return (hardware.vxa_generation > 0 ? SupportedUnits::VXA : 0u) |
         (hardware.matrix_extension ? SupportedUnits::SME : 0u);
}

bool is_faster_on_accelerator(const Operation& op, uint64_t bytes) {
  // Times are in units of the time in which the processor copies 32 bytes.
  constexpr uint64_t processor_bytes_per_unit = 32, transfer_time = 910;
  const uint64_t accelerator_bytes_per_unit = get_target_hardware(target_of(op)).vxa_generation >= 2 ? 128 : 64;
  const uint64_t processor_time = bytes / processor_bytes_per_unit;
  const uint64_t accelerator_time = bytes / accelerator_bytes_per_unit + transfer_time;
  constexpr double min_speedup = 1.2;
  return static_cast<double>(processor_time) > static_cast<double>(accelerator_time) * min_speedup;
}

SupportedUnits accelerators_for_run(const Operation& op, size_t run_length) {
  const uint32_t units = available_accelerators(op);
  if (!units || run_length < min_accelerator_run) return {};
  return {.unit_mask = units, .prefers_accelerator = true};
}

// --- Records -----------------------------------------------------------------------------------------------------

void emit_copy(IR::gen::Builder& builder, const Operation& op, TargetUnit unit, const loop_nest<2>& nest,
               VELTDataType type, IR::gen::Tensor* out, IR::gen::Tensor* in, bool on_accelerator) {
  const uint32_t kernel = on_accelerator ? select_kernel(op, unit, copy_kernels, builder) : copy_kernels.generic;
  IR::gen::Operation call = make_kernel_call_without_operands(op, kernel);
  call.outputs = {out};
  call.inputs = {in};
  call.set_parameters(copy_make_params(nest, has_single_thread_option(op), type));
  builder.add_operation(std::move(call));
}

// Adds a view of a part of `tensor` to the serialized graph. The part begins at element `offset`, and has the sizes and
// strides of `layout`.
IR::gen::Tensor* add_subview(IR::gen::Builder& builder, const TensorMap& ir_tensors, const Tensor& tensor,
                             const view& layout, ptrdiff_t offset) {
  IR::gen::Tensor subview;
  subview.storage = IR::Storage::view;
  subview.data_type = tensor.data_type;
  subview.sizes.assign(layout.size, layout.size + layout.rank);
  subview.set_strides(size_list(layout.stride, layout.stride + layout.rank));
  subview.sd_available = tensor.sd_available;      // whether shape inference at run time can read the elements
  subview.data_offset = static_cast<uint64_t>(offset) * element_bytes(tensor.data_type);
  if (const auto* tensor_view = dynamic_cast<const TensorView*>(&tensor)) {
    // Refers to the target of the view instead of the view.
    subview.target = ir_tensors.at(tensor_view->target);
    subview.data_offset += tensor_view->byte_offset;
  } else {
    subview.target = ir_tensors.at(&tensor);
  }
  return builder.add_tensor(std::move(subview));
}

// Adds an operation to the serialized graph that copies `input` to a part of the output, as `concat` does for each of
// its inputs. The part begins at element `offset` of the output, and has the sizes and strides of `layout`. In the
// graph, a view of the output stands for it. The copy uses a matrix accelerator (`unit`) if it is large enough, and has
// runs of at least 128 contiguous bytes.
void emit_copy_into_output(IR::gen::Builder& builder, const Operation& op, const TensorMap& ir_tensors, TargetUnit unit,
                           const Tensor& input, const view& layout, ptrdiff_t offset) {
  const Tensor* out = op.output("output");
  const loop_nest<2> nest = plan_static_copy(layout, view_of(input));
  IR::gen::Tensor* output_slice = add_subview(builder, ir_tensors, *out, layout, offset);
  if (builder.needs_tensor_names)
    output_slice->name = "anon_" + op.kind + "_view{of:" + out->name() + ", for:" + input.name() + " }";
  constexpr uint64_t min_accelerator_run_bytes = 128;
  const uint64_t run_bytes = element_bytes(out->data_type) * nest.run_length;
  const bool on_accelerator =
      run_bytes >= min_accelerator_run_bytes && is_faster_on_accelerator(op, run_bytes * nest.run_count());
  emit_copy(builder, op, unit, nest, out->data_type, output_slice, ir_tensors.at(&input), on_accelerator);
}

// --- Constants ---------------------------------------------------------------------------------------------------

namespace {

struct copy_generator_params final : ComparableParams<copy_generator_params> {
  struct copy {
    loop_nest<2> nest;
    ptrdiff_t out_offset, in_offset;
    friend bool operator==(const copy&, const copy&) = default;
  };
  std::vector<copy> copies;              // copies[i] reads the constant inputs[i]
  bool operator==(const copy_generator_params&) const = default;
  uint64_t hash() const override {
    if (copies.empty()) return 0;
    return copies[0].nest.run_length * 31 + static_cast<uint64_t>(copies[0].in_offset);
  }
};

// Computes the elements of a constant by copying other constants, for example to concatenate them. The compiler calls
// this function when it writes the graph. copies[i] describes the copy of inputs[i]: a loop nest, and the first
// elements that it writes and reads.
bool run_constant_copies(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                         const GeneratorParams* generator_params) {
  const auto element_address = [](const ConstantDescriptor& constant, ptrdiff_t offset) {
    return constant.data + offset * static_cast<ptrdiff_t>(element_bytes(constant.data_type));
  };
  constexpr size_t all_threads = 0;
  const auto& copies = static_cast<const copy_generator_params*>(generator_params)->copies;
  for (size_t i = 0; i < inputs.size(); ++i) {
    const auto& [nest, out_offset, in_offset] = copies[i];
    std::byte* const out = element_address(output, out_offset);
    const std::byte* const in = element_address(inputs[i], in_offset);
    if (run_copy(nest, all_threads, out, output.data_type, in, inputs[i].data_type) != 0) return false;
  }
  return true;
}

}  // namespace

void set_copy_generator(TensorConstant& constant, const std::vector<constant_copy>& copies) {
  auto params = std::make_shared<copy_generator_params>();
  std::vector<ConstantSource::pointer> sources;
  for (const constant_copy& copy : copies) {
    params->copies.push_back({copy.nest, copy.out_offset, copy.in_offset});
    sources.push_back(copy.source->source);
  }
  constant.set_generator(run_constant_copies, std::move(sources), std::move(params));
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> fold_copy_to_constant(
    const Operation& op, const loop_nest<2>& nest, ptrdiff_t in_offset, const char* name) {
  const auto* source = static_cast<const TensorConstant*>(op.input("input"));
  auto constant = std::make_unique<TensorConstant>(*op.output("output"));
  constant->set_name(name + constant->name() + ")");
  set_copy_generator(*constant, {{.source = source, .nest = nest, .in_offset = in_offset}});
  return fold_to_constant(op, std::move(constant));
}

}  // namespace velt::graph_compiler
