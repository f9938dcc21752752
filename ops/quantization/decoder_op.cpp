/*
 * Replaces an operation whose operands are constants by a constant that is generated from them.
 * validate() checks the output and the types. constexpr_replace_op() then gives the new constant
 * the sources of the operands, the function generate() and a record of how to decode. From this
 * record, generate() chooses the decoding function, which checks the sizes. An operation with
 * other operands isn't replaced, and generate_ir() refuses it.
 */
#include "ops/quantization/decoder_op.h"

#include "graph/compiler/rewrite.h"
#include "ops/quantization/decode.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

struct decoding final : GeneratorRecord {
  const decoder::rule by;
  const std::optional<uint64_t> axis;
  const bool has_zero;

  decoding(decoder::rule by, std::optional<uint64_t> axis, bool has_zero) : by(by), axis(axis), has_zero(has_zero) {}
  // The cast is unchecked, so `other` must be a `decoding` too. A new field that changes the
  // output must also be compared here.
  bool equals(const GeneratorRecord& other) const override {
    const auto& o = static_cast<const decoding&>(other);
    return by == o.by && axis == o.axis && has_zero == o.has_zero;
  }
  // Leaving out `has_zero` is allowed, since equal records still have equal hashes. A lookup along
  // axis 1 gives 1 << 8 | 1 = 257.
  uint64_t hash() const override { return static_cast<uint64_t>(by) << 8 | axis.value_or(0xff); }
};

bool generate(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
              const GeneratorRecord* record) {
  const auto& how = *static_cast<const decoding*>(record);
  // The inputs come in the order in which constexpr_replace_op() lists their sources. The third
  // exists only if the record has a zero.
  const view out = view_of(output), codes = view_of(inputs[0]), second = view_of(inputs[1]);
  switch (how.by) {
    case decoder::rule::scaled:
      return decode_scaled(out, codes, second, how.has_zero ? view_of(inputs[2]) : view{}, how.axis);
    case decoder::rule::looked_up: return decode_looked_up(out, codes, second, how.axis);
    default: return decode_scattered(out, codes, second, tensor_storage_byte_size(inputs[1]));
  }
}

// Indexed by decoder::rule, so the order must match the enumeration.
constexpr const char* second_operands[] = {"scale", "lut", "mask"};

}  // namespace

std::string decoder::to_string() const {
  return output("output")->name() + " = " + std::string(kind) + "(" + input("input")->name() + ")";
}

int decoder::validate() {
  if (output("output")->has_dynamic_shape())
    return refuse(*this, error, kind + " should output a const Tensor with known shape");
  if (by == rule::scaled && !is_floating(output("output")->data_type))
    return refuse(*this, error, "Unsupported output data type, only {fp32, fp16} supported");
  // Lookup and scattering copy values without converting them. The values are in "lut" for the
  // former and in "input" for the latter.
  if (by != rule::scaled && input(by == rule::looked_up ? "lut" : "input")->data_type != output("output")->data_type)
    return refuse(*this, error, kind + ": the values' type does not match output type");
  return 0;
}

bool decoder::can_constexpr_replace() const {
  return std::ranges::all_of(inputs(), [](const auto& bound) { return bound.second->is_constant(); });
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, by_id> decoder::constexpr_replace_op() const {
  // Casts without a check, so can_constexpr_replace() must hold before the replacement.
  const auto source_of = [&](const char* name) { return static_cast<const TensorConstant*>(input(name))->source; };
  std::vector<ConstantSource::pointer> sources = {source_of("input"),
                                                  source_of(second_operands[static_cast<size_t>(by)])};
  const bool has_zero = find_input("zero_point");
  if (has_zero) sources.push_back(source_of("zero_point"));
  auto constant = std::make_unique<TensorConstant>(*output("output"));
  constant->set_generator(generate, std::move(sources), std::make_shared<decoding>(by, axis, has_zero));
  return replaced_by(*this, std::move(constant));
}

int decoder::generate_ir(IR::gen::Builder&, const TensorMap&, TargetUnit) {
  // The comma drops the result of refuse(), so the return value is -1 in any case.
  return refuse(*this, unsupported, kind + " only supports constant operands"), -1;
}

}  // namespace velt::graph_compiler::op
