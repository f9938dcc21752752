#include "ops/data_movement/static_copy.h"

#include "foundation/target.h"
#include "graph/compiler/rewrite.h"

#include <algorithm>

namespace velt::graph_compiler {

loop_nest<2> copy_between(const view& to, const view& from) { return plan_copy(to, from).value(); }

bool is_arranged_type(VELTDataType type) {
  return is_floating(type) || is_one_of(type, {VELTDataTypeBoolean, VELTDataTypeInt8, VELTDataTypeInt16,
                                               VELTDataTypeInt32, VELTDataTypeUInt8, VELTDataTypeUInt16});
}

// --- Kernels -----------------------------------------------------------------------------------------------------

uint32_t kernel_for(const Operation& op, TargetUnit unit, const device_kernels& kernels, IR::gen::Builder& builder) {
  const target_hardware hardware = get_target_hardware(target_of(op));
  if (unit == TargetUnit::SME && hardware.matrix_extension) return kernels.sme;
  if (unit != TargetUnit::VXA || hardware.vxa_generation < 1) return kernels.generic;
  const int generation = std::min(hardware.vxa_generation, 3);
  if (kernels.noted)
    builder.add_function_attribute(
        IR::FunctionAttribute(uint32_t(IR::FunctionAttribute::arm64) + uint32_t(generation)));
  return kernels.vxa[generation - 1];
}

uint32_t accelerators_of(const Operation& op) {
  const target_hardware hardware = get_target_hardware(target_of(op));
  return (hardware.vxa_generation > 0 ? SupportedUnits::VXA : 0u) |
         (hardware.matrix_extension ? SupportedUnits::SME : 0u);
}

bool pays_on_accelerator(const Operation& op, uint64_t bytes) {
  const int shift = get_target_hardware(target_of(op)).vxa_generation >= 2 ? 7 : 6;
  return static_cast<double>(bytes >> 5) > static_cast<double>((bytes >> shift) + 910) * 1.2;
}

SupportedUnits units_for_run(const Operation& op, size_t run) {
  const uint32_t units = accelerators_of(op);
  return run < accelerator_run || !units ? SupportedUnits{} : SupportedUnits{units, true};
}

// --- Records -----------------------------------------------------------------------------------------------------

void emit_copy(IR::gen::Builder& builder, const Operation& op, TargetUnit unit, const loop_nest<2>& nest,
               VELTDataType type, IR::gen::Tensor* to, IR::gen::Tensor* from, bool to_accelerator) {
  const uint32_t kernel = to_accelerator ? kernel_for(op, unit, copy_kernels, builder) : copy_kernels.generic;
  IR::gen::Operation call = make_call(op, {}, kernel, {}, {});
  call.outputs = {to};
  call.inputs = {from};
  call.set_parameters(copy_make_params(nest, is_single_threaded(op), type));
  builder.add_operation(std::move(call));
}

IR::gen::Tensor* add_part(IR::gen::Builder& builder, const TensorMap& tensors, const Tensor& whole, const view& part,
                          ptrdiff_t offset) {
  IR::gen::Tensor ir;
  ir.storage = IR::Storage::view;
  ir.data_type = whole.data_type;
  ir.sizes.assign(part.size, part.size + part.rank);
  ir.set_strides(size_list(part.stride, part.stride + part.rank));
  const auto* view = dynamic_cast<const TensorView*>(&whole);
  ir.sd_available = whole.sd_available;
  ir.target = tensors.at(view ? view->viewed : &whole);
  ir.data_offset = (view ? view->byte_offset : 0) + static_cast<uint64_t>(offset) * element_bytes(whole.data_type);
  return builder.add_tensor(std::move(ir));
}

void emit_joined_part(IR::gen::Builder& builder, const Operation& op, const TensorMap& tensors, TargetUnit unit,
                      const Tensor& input, const view& part, ptrdiff_t offset) {
  const Tensor* to = op.output("output");
  const loop_nest<2> nest = copy_between(part, view_of(input));
  IR::gen::Tensor* place = add_part(builder, tensors, *to, part, offset);
  if (builder.needs_tensor_names)
    place->name = "anon_" + op.kind + "_view{of:" + to->name() + ", for:" + input.name() + " }";
  const uint64_t run = element_bytes(to->data_type) * nest.run_length;
  emit_copy(builder, op, unit, nest, to->data_type, place, tensors.at(&input),
            run >= 128 && pays_on_accelerator(op, run * nest.run_count()));
}

// --- Constants ---------------------------------------------------------------------------------------------------

namespace {

struct copy_generator final : ComparableRecord<copy_generator> {
  struct copy {
    loop_nest<2> nest;
    ptrdiff_t to, from;
    friend bool operator==(const copy&, const copy&) = default;
  };
  std::vector<copy> copies;              // of each input
  bool operator==(const copy_generator&) const = default;
  uint64_t hash() const override {
    return copies.empty() ? 0 : copies[0].nest.run_length * 31 + static_cast<uint64_t>(copies[0].from);
  }
};

bool generate_copies(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                     const GeneratorRecord* record) {
  const auto at = [](const ConstantDescriptor& constant, ptrdiff_t offset) {
    return constant.data + offset * static_cast<ptrdiff_t>(element_bytes(constant.data_type));
  };
  for (size_t i = 0; i < inputs.size(); ++i) {
    const auto& [nest, to, from] = static_cast<const copy_generator*>(record)->copies[i];
    if (run_copy(nest, false, at(output, to), output.data_type, at(inputs[i], from), inputs[i].data_type) != 0)
      return false;
  }
  return true;
}

}  // namespace

void set_copies(TensorConstant& constant, const std::vector<constant_copy>& copies) {
  auto record = std::make_shared<copy_generator>();
  std::vector<ConstantSource::pointer> sources;
  for (const constant_copy& copy : copies) {
    record->copies.push_back({copy.nest, copy.to, copy.from});
    sources.push_back(copy.source->source);
  }
  constant.set_generator(generate_copies, std::move(sources), std::move(record));
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> replaced_by_copy(
    const Operation& op, const loop_nest<2>& nest, ptrdiff_t first, const char* name) {
  auto constant = std::make_unique<TensorConstant>(*op.output("output"));
  constant->set_name(name + constant->name() + ")");
  set_copies(*constant, {{static_cast<const TensorConstant*>(op.input("input")), nest, 0, first}});
  return replaced_by(op, std::move(constant));
}

}  // namespace velt::graph_compiler
