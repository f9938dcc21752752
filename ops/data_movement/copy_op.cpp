#include "ops/data_movement/copy_op.h"

#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "ops/data_movement/indexed/indexed_op.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/data_movement/permute_op.h"
#include "ops/data_movement/slice/slice_op.h"
#include "ops/data_movement/static_copy.h"
#include "qef/shape_rules.h"

namespace velt::graph_compiler {
namespace {

bool is_copied_type(VELTDataType type) {
  return is_one_of(type, {VELTDataTypeFloat16, VELTDataTypeBFloat16, VELTDataTypeFloat32, VELTDataTypeBoolean,
                          VELTDataTypeUInt1, VELTDataTypeUInt2, VELTDataTypeUInt3, VELTDataTypeUInt4, VELTDataTypeInt4,
                          VELTDataTypeUInt6, VELTDataTypeUInt8, VELTDataTypeInt8, VELTDataTypeUInt16,
                          VELTDataTypeInt16, VELTDataTypeUInt32, VELTDataTypeInt32});
}

// Lets `consumer`, which reads the result of `cast`, read the input of the cast instead. Then inserts a new cast, which
// converts the result of the consumer.
void move_before_cast(Operation& consumer, const op::copy& cast) {
  Subgraph& block = *cast.owner;
  Tensor* const in = cast.input("input");
  Tensor* const result = consumer.output("output");
  Tensor* const result_before_cast =
      add_tensor_like(block, *result, "cast_input_slice(" + in->name() + ")", in->data_type);
  result_before_cast->qef_name = in->name();
  consumer.set_input("input", in);
  consumer.set_output("output", result_before_cast);
  const copy_description description = {.kind = cast.kind, .type = cast.type, .location = cast.location};
  insert_copy(block, description, result_before_cast, result)->attributes = cast.attributes;
}

// Sets the strides of `view`, which shares the memory of `target`, to those of the same dimensions of `target`.
// Dimensions of size 1 that only `view` has get stride 0.
//
// Without dimensions of size 1, both tensors have the same dimensions in the same order. So the next dimension of
// `target` with the same size is the right one. For example, [5, 5] gets the strides of both fives of [1, 5, 1, 5].
void copy_matching_strides(TensorView& view, const Tensor& target) {
  const bool drops_dimensions = target.rank() > view.rank();
  size_t target_axis = 0;
  view.strides.assign(view.rank(), 0);
  for (size_t i = 0; i < view.rank(); ++i) {
    // Skips the dimensions of `target` that the view doesn't have.
    while (drops_dimensions && target_axis < target.rank() && target.shape[target_axis] != view.shape[i])
      ++target_axis;
    if (target_axis == target.rank()) return;
    const bool has_only_view_dimension = target.shape[target_axis] != view.shape[i];
    if (has_only_view_dimension) continue;
    view.strides[i] = target.strides[target_axis];
    ++target_axis;
  }
}

// Returns the serialized operation for a copy or cast whose sizes are only known at run time. With
// `dynamic_alias_only`, nothing is copied: the output becomes a view of the input at run time. The parameters of a copy
// also tell which matrix accelerators the compile target has, and which input dimensions are dropped.
IR::gen::Operation make_dynamic_copy_call(const op::copy& copy, const TensorMap& ir_tensors) {
  const Tensor *in = copy.input("input"), *out = copy.output("output");
  const uint8_t single_thread = has_single_thread_option(copy);
  if (copy.is_cast()) {
    IR::gen::Operation call = make_kernel_call(copy, ir_tensors, KERNEL_CAST_DYNAMIC, {"output"}, {"input"});
    call.set_parameters(cast_dynamic_params{
        .single_thread = single_thread, .padding = {}, .src_type = in->data_type, .dest_type = out->data_type});
    return call;
  }
  const target_hardware hardware = get_target_hardware(target_of(copy));
  const uint32_t kernel = copy.dynamic_alias_only ? KERNEL_COPY_ALIAS_DYNAMIC : KERNEL_COPY_DYNAMIC;
  IR::gen::Operation call = make_kernel_call(copy, ir_tensors, kernel, {"output"}, {"input"});
  call.set_parameters(copy_dynamic_params{.single_thread = single_thread,
                                          .matrix_unit_generation = uint8_t(hardware.vxa_generation),
                                          .sme_kind = hardware.extension_class(),
                                          .dropped = copy.dropped_axes,
                                          .type = out->data_type});
  return call;
}

constexpr int32_t first_narrowing_vxa = 3;       // older generations of the VXA can't convert fp32 to fp16

uint32_t select_cast_kernel(const op::copy& cast, TargetUnit unit, IR::gen::Builder& builder) {
  const VELTDataType in_type = cast.input("input")->data_type, out_type = cast.output("output")->data_type;
  const bool is_fp16_to_fp32 = in_type == VELTDataTypeFloat16 && out_type == VELTDataTypeFloat32;
  const bool is_fp32_to_fp16 = in_type == VELTDataTypeFloat32 && out_type == VELTDataTypeFloat16;
  const bool can_narrow =
      unit == TargetUnit::SME || get_target_hardware(target_of(cast)).vxa_generation >= first_narrowing_vxa;
  const bool has_accelerator_kernels = is_fp16_to_fp32 || (is_fp32_to_fp16 && can_narrow);
  return has_accelerator_kernels ? select_kernel(cast, unit, cast_kernels, builder) : cast_kernels.generic;
}

IR::gen::Operation make_static_copy_call(const op::copy& copy, const TensorMap& ir_tensors, TargetUnit unit,
                                         IR::gen::Builder& builder) {
  const Tensor *in = copy.input("input"), *out = copy.output("output");
  const loop_nest<2> nest = plan_static_copy(view_of(*out), view_of(*in));
  const bool single_thread = has_single_thread_option(copy);
  const uint32_t kernel = copy.is_cast() ? select_cast_kernel(copy, unit, builder)
                                         : select_kernel(copy, unit, copy_kernels, builder);
  IR::gen::Operation call = make_kernel_call(copy, ir_tensors, kernel, {"output"}, {"input"});
  call.set_parameters(copy.is_cast() ? cast_make_params(nest, single_thread, in->data_type, out->data_type)
                                     : copy_make_params(nest, single_thread, out->data_type));
  return call;
}

}  // namespace

bool input_output_tensors_match(const Operation& op) {
  const Tensor *input = op.input("input"), *output = op.output("output");
  return input->data_type == output->data_type && input->shape == output->shape;
}

namespace op {

std::string copy::to_string() const {
  return output("output")->name() + " = copy(from=" + input("input")->name() + ")" +
         (dynamic_alias_only ? " DYNAMIC_ALIAS_ONLY" : "");
}

bool copy::is_fp16_bf16_cast() const {
  return is_cast() && is_fp16_or_bf16(input("input")->data_type) && is_fp16_or_bf16(output("output")->data_type);
}

// Checks types, memory layouts and shapes. Returns 0, or logs an error and returns 1. Elements of less than 8 bits,
// whose size in bytes is 0, can only be copied between contiguous tensors, and not be cast. A cast between fp16 and
// bf16 has to be two casts, through fp32. The shapes may differ by dimensions of size 1.
int copy::validate() {
  const Tensor *in = input("input"), *out = output("output");
  const bool is_sub_byte = element_bytes(in->data_type) == 0 || element_bytes(out->data_type) == 0;
  const bool is_supported_cast = !is_cast() || (!is_sub_byte && !is_fp16_bf16_cast());
  if (!is_copied_type(in->data_type) || !is_copied_type(out->data_type) || !is_supported_cast) {
    return reject(*this, unsupported, "copy from " + std::string(element_name(in->data_type)) + " to " +
                                          std::string(element_name(out->data_type)) + " is not supported");
  }
  if (is_sub_byte && !(in->is_contiguous() && out->is_contiguous())) {
    return reject(*this, unsupported, "copy on sub-byte types only supports contiguous memory layouts");
  }

  if (has_dynamic_operand(*this)) return 0;      // dynamic shapes are checked at run time
  // Without a list of axes, `squeeze` checks that `result_shape` differs from the input's shape only by dimensions of
  // size 1.
  constexpr QEF::int_span no_axes = {};
  QEF::shape result_shape = shape_of(*out);
  const std::string error_text = QEF::shape_rules::squeeze(shape_of(*in), no_axes, result_shape);
  return check_inferred_shape(*this, error_text, result_shape, *out);
}

// --- Rewrites -------------------------------------------------------------------------------------------------------

// If this operation is a cast, returns an operation that reads its result, but should run before the cast, because this
// is faster. Otherwise returns null. Such operations are
//
// - a slice, so that the cast converts fewer elements;
// - a permutation, if the cast widens integers, such as the colors of images: it then moves fewer bytes;
// - if casts of constants remain in the graph, to keep it small: a gather, so that the cast only converts the gathered
//   rows, or any permutation, which can be folded into the constant.
Operation* copy::find_consumer_to_run_first() const {
  const Tensor *in = input("input"), *out = output("output");
  if (!is_cast() || in->shape != out->shape) return nullptr;
  const bool widens_integers =
      !is_floating(in->data_type) && element_bytes(in->data_type) < element_bytes(out->data_type);
  const bool keeps_casts_of_constants = in->is_constant() && owner->options()->wants_small_graph();
  const auto reads_part_of_result = [&](const Operation* user) {
    if (user->find_input("input") != out) return false;
    if (dynamic_cast<const slice*>(user)) return true;
    return keeps_casts_of_constants && dynamic_cast<const gather*>(user);
  };
  if (Operation* user = find_sole_user(out)) {
    const bool can_permute_first = widens_integers || keeps_casts_of_constants;
    const bool is_permuted = dynamic_cast<const permute*>(user) && user->find_input("input") == out;
    return reads_part_of_result(user) || (can_permute_first && is_permuted) ? user : nullptr;
  }
  // If a cast of a constant remains in the graph, each consumer that only reads a part can run first.
  if (!keeps_casts_of_constants) return nullptr;
  for (Operation* user : owner->users_of(out))
    if (reads_part_of_result(user)) return user;
  return nullptr;
}

// Returns the operation that produces "input", if it can write its result directly to "output", so that this copy can
// be removed. Otherwise returns null. A storage root is the tensor whose memory a view refers to.
Operation* copy::find_producer_to_redirect() const {
  Tensor *in = input("input"), *out = output("output");
  if (no_alias || owner->options()->get_predefined_optimizations() == PredefinedOptimization::WaveRNN) return nullptr;
  // States are read and written in a certain order, and the memory of buffers and views is determined by others.
  const bool accesses_state = storage_root(in)->as_state() || storage_root(out)->as_state();
  const bool accesses_buffer = in->is_buffer() || out->is_buffer();
  if (accesses_state || accesses_buffer || in->is_view()) return nullptr;
  if (!input_output_tensors_match(*this) || find_sole_user(in) != this) return nullptr;
  Operation* producer = owner->find_sole_producer(in);
  if (!producer || !producer->nested_subgraphs().empty()) return nullptr;
  const TensorView whole_output(*out, out);
  const bool can_write_to_output = producer->can_use_view(*in, whole_output);
  if (!can_write_to_output) return nullptr;
  const bool has_constant_result = can_fold(*producer);  // constant folding will remove the producer
  return has_constant_result ? nullptr : producer;
}

// If this operation casts fp16 to fp32, and its only consumer casts the result back to fp16, returns the consumer.
// Otherwise returns null.
copy* copy::find_inverse_cast() const {
  if (input("input")->data_type != VELTDataTypeFloat16 || output("output")->data_type != VELTDataTypeFloat32)
    return nullptr;
  auto* consumer = dynamic_cast<copy*>(find_sole_user(output("output")));
  return consumer && consumer->output("output")->data_type == VELTDataTypeFloat16 ? consumer : nullptr;
}

bool copy::find_fusion() { return find_consumer_to_run_first() || find_producer_to_redirect() || find_inverse_cast(); }

// Applies the fusion that `find_fusion` has found: operations that read the result run before the cast, or the
// operation before this copy writes its result directly to "output", or two casts are removed because the second one
// undoes the first one. `discard_operation` keeps `this` alive until the pass ends.
bool copy::apply_fusion() {
  Tensor *in = input("input"), *out = output("output");
  if (Operation* consumer = find_consumer_to_run_first()) {
    // Moves all consumers that should run before the cast in one call of this function, since there may be thousands of
    // them.
    while (consumer) {
      move_before_cast(*consumer, *this);
      consumer = find_consumer_to_run_first();
    }
    return true;
  }
  if (Operation* producer = find_producer_to_redirect()) {
    // The producer writes to "output" itself.
    owner->discard_operation(this);
    producer->rebind_outputs(in, out);
    return true;
  }
  // The next cast undoes this one, so it becomes a copy of "input".
  find_inverse_cast()->set_input("input", in);
  owner->discard_operation(this);
  return true;
}

// --- Constants -----------------------------------------------------------------------------------------------------

bool copy::can_constexpr_replace() const {
  const Tensor& out = *output("output");
  // A copy that writes to a state can't be replaced by a constant. It must remain an operation, because it has to run
  // after the operations that read the old value of the state.
  return !out.has_dynamic_shape() && !storage_root(&out)->as_state();
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> copy::constexpr_replace_op() const {
  const loop_nest<2> nest = plan_static_copy(view_of(*output("output")), view_of(*input("input")));
  constexpr ptrdiff_t in_offset = 0;
  return fold_copy_to_constant(*this, nest, in_offset, "cast_literal(of:");
}

// --- Sharing memory ------------------------------------------------------------------------------------------------

AliasDirection copy::alias_direction() const {
  if (no_alias || is_cast()) return no_sharing;
  return output("output")->has_dynamic_shape() ? view_of_input : both_directions;
}

// Returns a view that has the shape of `tensor` and shares the memory of `target`. The shapes differ at most by
// dimensions of size 1. For example, a view [2, 1, 3] of a packed tensor [2, 3] has the strides 3, 3 and 1.
std::unique_ptr<TensorView> copy::make_alias_view(Tensor* tensor, Tensor* target) {
  auto view = TensorView::make_view_of(*tensor, target);
  view->will_be_contiguous = target->is_always_contiguous();
  if (view->rank() == target->rank()) {
    view->strides = target->strides;
    return view;
  }
  copy_matching_strides(*view, *target);
  // Dimensions of size 1 that only the view has, and not `target`, get the stride of a packed tensor.
  int64_t packed_stride = 1;
  for (size_t i = view->rank(); i-- > 0;) {
    if (view->strides[i] == 0 && view->shape[i] == 1) view->strides[i] = packed_stride;
    const int64_t stride = view->strides[i], size = view->shape[i];
    const bool is_dynamic = stride < 0 || size < 0;
    packed_stride = is_dynamic ? IR::dynamic_size : stride * size;
  }
  return view;
}

void copy::commit_alias(Tensor*, Tensor*, TensorView*) {
  dynamic_alias_only = output("output")->has_dynamic_shape();
  if (!dynamic_alias_only) owner->discard_operation(this);
}

// --- Code generation ------------------------------------------------------------------------------------------------

// Returns which units can execute the copy: the processor, the matrix accelerator (VXA), or the processor's matrix
// extension (SME). If sizes are only known at run time, the kernel chooses between them then.
SupportedUnits copy::supported_target_units() const {
  constexpr SupportedUnits only_processor = {};
  constexpr size_t min_accelerated_run = 128;    // in elements
  const Tensor *in = input("input"), *out = output("output");
  const target_hardware hardware = get_target_hardware(target_of(*this));
  const uint32_t accelerators = available_accelerators(*this);
  if (!accelerators) return only_processor;
  if (out->has_dynamic_shape()) {
    const uint32_t all_units = SupportedUnits::VXA | SupportedUnits::SME | SupportedUnits::Default;
    return {.unit_mask = hardware.vxa_generation > 0 ? all_units : SupportedUnits::Default,
            .prefers_accelerator = true};
  }
  const bool is_sub_byte = element_bytes(in->data_type) == 0 || element_bytes(out->data_type) == 0;
  if (is_sub_byte || has_dynamic_operand(*this)) return only_processor;
  if (plan_static_copy(view_of(*out), view_of(*in)).run_length < min_accelerated_run) return only_processor;
  if (is_cast()) {
    if (!is_floating(in->data_type) || !is_floating(out->data_type)) return only_processor;
    const bool can_convert_to_fp16 = hardware.matrix_extension || hardware.vxa_generation >= first_narrowing_vxa;
    if (out->data_type == VELTDataTypeFloat16 && !can_convert_to_fp16) return only_processor;
  }
  if (!is_faster_on_accelerator(*this, static_cast<uint64_t>(out->data_size_in_bytes()))) return only_processor;
  return {.unit_mask = accelerators, .prefers_accelerator = true};
}

// Adds the copy or cast to the serialized graph, as a call of a kernel. Its parameters have the loop nest of the copy
// if all sizes are known. Otherwise, the kernel plans the copy at run time.
int copy::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  const Tensor *in = input("input"), *out = output("output");
  const bool has_dynamic_shapes = dynamic_alias_only || has_dynamic_operand(*this);
  IR::gen::Operation call = has_dynamic_shapes ? make_dynamic_copy_call(*this, ir_tensors)
                                               : make_static_copy_call(*this, ir_tensors, unit, builder);
  // The flags below allow the output to overwrite the input's memory. Then a copy has nothing to do. A cast is safe on
  // a single thread if the output's elements aren't larger than the input's: it reads each element before it overwrites
  // the element's memory. Buffers may have a different layout.
  const bool is_safe_cast =
      has_single_thread_option(*this) && element_bytes(in->data_type) >= element_bytes(out->data_type);
  const bool can_overlap = !is_cast() || is_safe_cast;
  if (can_overlap && !in->is_buffer() && !out->is_buffer())
    call.layout_flags = {{ir_tensors.at(out), IR::in_use_after_operation},
                         {ir_tensors.at(in), IR::in_use_during_operation}};
  builder.add_operation(std::move(call));
  return 0;
}

copy* find_consuming_copy(const Tensor* tensor) {
  auto* consumer = dynamic_cast<copy*>(find_sole_user(tensor));
  return consumer && consumer->control_dependencies().empty() ? consumer : nullptr;
}

Tensor* find_16_bit_weights(const Operation& op, const char* input_name) {
  const Tensor* weights = op.find_input(input_name);
  if (!weights || weights->is_constant() || weights->data_type != VELTDataTypeFloat32) return nullptr;
  if (!op.owner->options()->wants_small_graph() || !get_target_hardware(target_of(op)).is_host) return nullptr;
  const auto* cast = dynamic_cast<const copy*>(op.owner->find_sole_producer(weights));
  if (!cast) return nullptr;
  Tensor* stored_weights = cast->input("input");
  const bool has_same_layout = stored_weights->shape == weights->shape && stored_weights->strides == weights->strides;
  const bool can_replace = stored_weights->is_constant() && is_floating(stored_weights->data_type) && has_same_layout;
  return can_replace ? stored_weights : nullptr;
}

}  // namespace op
}  // namespace velt::graph_compiler
