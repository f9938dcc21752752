#include "ops/matvec/matvec_op.h"

#include "foundation/layout.h"
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "graph/ir/options.h"
#include "ops/data_movement/static_copy.h"
#include "ops/matmul/back_end.h"
#include "ops/matvec/records.h"

namespace velt::graph_compiler::op {
namespace {

uint64_t bytes_of(uint64_t elements, const Tensor& tensor) { return elements * get_data_size(tensor.data_type); }

}  // namespace

std::string matvec::to_string() const {
  std::string text = output("output")->name() + " = matvec(A=" + input("matrix")->name() +
                     ", x=" + input("vector")->name() + ", transpose=" + std::to_string(transpose);
  if (const Tensor* bias = find_input("bias")) text += ", bias=" + bias->name();
  return text + ")";
}

int matvec::validate() {
  const Tensor &w = *input("matrix"), &x = *input("vector"), &out = *output("output");
  const auto fail = [&](uint32_t level, const char* text) { return invalid(*this, level, text), -1; };
  if (w.has_dynamic_shape()) return fail(MessageLevel::unsupported, "matvec op does not support dynamic shaped matrix");
  const char* shapes = "matvec op detected unexpected tensor shapes";
  if (w.rank() != 2) return fail(MessageLevel::error, shapes);
  if (x.rank() == 0 || out.rank() == 0)
    return fail(MessageLevel::error, "matvec op requires vector and output with ranks >= 1");
  const auto differ = [](int64_t a, int64_t b) { return a >= 0 && b >= 0 && a != b; };
  bool fits =
      x.rank() == out.rank() && !differ(x.shape.back(), inner_size()) && !differ(out.shape.back(), outer_size());
  for (size_t i = 0; fits && i + 1 < x.rank(); ++i) fits = !differ(x.shape[i], out.shape[i]);
  if (!fits) return fail(MessageLevel::error, shapes);
  if (w.strides[1] != 1 || x.strides.back() != 1)
    return fail(MessageLevel::unsupported, "matvec op requires final dimension to have stride 1");
  if (const Tensor* bias = find_input("bias");
      bias && (bias->rank() != 1 || differ(bias->shape[0], outer_size()) || !is_floating(bias->data_type)))
    return fail(MessageLevel::error, "matvec op detected incompatible tensor shape for bias");
  // bf16 comes from graphs that compute in it; the reader leaves bf16 models to matmul.
  if (!is_floating(w.data_type) || !is_floating(x.data_type))
    return fail(MessageLevel::unsupported, "matvec op requires input types to be FP16 or FP32");
  if (!is_floating(out.data_type))
    return fail(MessageLevel::unsupported, "matvec op requires output type to be FP16 or FP32");
  return 0;
}

// A block doesn't tell its sizes.
int64_t matvec::inner_size() const {
  return encoding ? input("vector")->shape.back() : input("matrix")->shape[transpose ? 0 : 1];
}
int64_t matvec::outer_size() const {
  return encoding ? output("output")->shape.back() : input("matrix")->shape[transpose ? 1 : 0];
}

bool matvec::has_dynamic_size() const {
  return input("vector")->has_dynamic_shape() || input("matrix")->has_dynamic_shape() ||
         output("output")->has_dynamic_shape();
}

matvec_types matvec::types() const {
  const Tensor* bias = find_input("bias");
  return {input("vector")->data_type, input("matrix")->data_type, output("output")->data_type,
          bias ? bias->data_type : 0, compute_type};
}

// --- The target's hardware --------------------------------------------------------------------------

SupportedUnits matvec::supported_target_units() const {
  constexpr uint64_t least_line = 64, most_weights = 0xffffff;
  const Tensor &x = *input("vector"), &w = *input("matrix"), &out = *output("output");
  const uint64_t k = static_cast<uint64_t>(inner_size()), n = static_cast<uint64_t>(outer_size());
  if (bytes_of(k, x) < least_line || bytes_of(n, out) < least_line || bytes_of(k * n, w) > most_weights)
    return {SupportedUnits::Default, true};
  uint32_t units = accelerators_of(*this);
  if (matvec_compute_type(types()) != VELTDataTypeFloat32 || x.data_type != w.data_type) units &= ~SupportedUnits::SME;
  return {units ? units : SupportedUnits::Default, true};
}

uint32_t matvec::kernel_for(TargetUnit unit) const {
  if (encoding) return KERNEL_SPARSE_MATVEC_GENERIC;
  const uint32_t dynamic = has_dynamic_size();
  if (unit == TargetUnit::Default) return KERNEL_MATVEC_NEON + dynamic;
  const target_hardware hardware = get_target_hardware(target_of(*this));
  if (unit == TargetUnit::VXA && hardware.vxa_generation > 0)
    return KERNEL_MATVEC_VXA1 - 2 * static_cast<uint32_t>(std::min(hardware.vxa_generation, 3) - 1) + dynamic;
  const matvec_types used = types();
  const bool has_kernel = unit == TargetUnit::SME && hardware.matrix_extension >= 0x20000000 &&
                          matvec_compute_type(used) == VELTDataTypeFloat32 && used.vector == used.matrix;
  return has_kernel ? KERNEL_MATVEC_SME2 + dynamic : KERNEL_MATVEC_GENERIC;
}

// The weights get the layout that the back end wants, which decides the workspace. Hosts need none.
int matvec::repack_data(TargetUnit unit) {
  encode_pruned_weights();
  if (encoding) return 0;
  const uint32_t kernel = kernel_for(unit);
  if (const Tensor& weights = *input("matrix"); weights.is_constant() && is_better_turned()) {
    const uint64_t line = line_bytes(kernel, static_cast<uint64_t>(weights.shape[0]));
    turn_constant(*this, "matrix", static_cast<int64_t>(line / get_data_size(weights.data_type)));
    transpose = !transpose;
  }
  if (kernel == KERNEL_MATVEC_GENERIC || runs_on_host() || recurrent_kernel()) return 0;
  int64_t bytes = IR::dynamic_size;
  if (!has_dynamic_size()) {
    const Tensor& x = *input("vector");
    matvec_sizes sizes{.n = static_cast<uint64_t>(outer_size()),
                       .k = static_cast<uint64_t>(inner_size()),
                       .row_major = !transpose};
    for (size_t i = 0; i + 1 < x.rank(); ++i) sizes.rows *= static_cast<uint64_t>(x.shape[i]);
    bytes = static_cast<int64_t>(matvec_scratch_size(sizes, types(), matvec_back_end_of(kernel)));
  }
  bind_scratch(*this, bytes);
  return 0;
}

// Hosts are faster with [N, K], devices want [K, N]. A small graph doesn't store what others read in another order.
bool matvec::is_better_turned() const {
  const auto multiplies = [](const Operation* user) { return dynamic_cast<const matvec*>(user) != nullptr; };
  if (!runs_on_host()) return !transpose && !keep_layout;
  return transpose && (!owner->options()->wants_small_graph() ||
                       std::ranges::all_of(owner->users_of(input("matrix")), multiplies));
}

// The bytes of a line of `count` weights, as the back end wants them.
uint64_t matvec::line_bytes(uint32_t kernel, uint64_t count) const {
  const Tensor& weights = *input("matrix");
  const uint64_t size = get_data_size(weights.data_type);
  if (runs_on_host()) return count * size;
  if (kernel == KERNEL_MATVEC_GENERIC)
    return align_up(count * size, uint64_t{weights.required_alignment(owner->options()->wants_small_graph())});
  const StorageInfo wanted = matvec_type_config(types(), matvec_back_end_of(kernel)).matrix;
  const uint64_t computed = get_data_size(wanted.data_type);
  return align_up(count * computed, uint64_t{wanted.alignment}) / computed * size;
}

int matvec::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) {
  const uint32_t kernel = kernel_for(unit), recurrent = recurrent_kernel();
  IR::gen::Operation call = make_call(*this, tensors, recurrent ? recurrent : kernel, {"output", "scratch?"},
                                      {"vector", "matrix", "bias?"});
  call.scratch_size = get_scratch_size(unit);
  const uint8_t single_thread = is_single_threaded(*this);
  const matvec_variant_dynamic_params product{compute_type, 0, 0, 0, single_thread, find_input("bias") != nullptr,
                                              !transpose, equal_sums, {}};
  if (kernel == KERNEL_MATVEC_GENERIC || encoding)
    call.set_parameters(
        velt_graph_matvec_params{compute_type, 0, 0, 0, single_thread, encoding != 0, !transpose, 0});
  else if (has_dynamic_size())
    call.set_parameters(product);
  else
    call.set_parameters(velt_graph_matvec_variant_params{product, {}});
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
