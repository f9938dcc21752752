#include "ops/activation/classic/activation_tensor.h"

#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/memory.h"
#include "foundation/message.h"
#include "foundation/work_split.h"
#include "kernels/activation/activation.h"

#include <cmath>

namespace velt {
namespace {

bool is_softmax(VELTActivationFunction function) {
  return function == VELTActivationFunctionSoftmax || function == VELTActivationFunctionLogSoftmax;
}

// All channels begin with one slope.
VELTActivation without_channels(VELTActivation activation) {
  if (activation.function == VELTActivationFunctionPReLUPerChannel)
    activation.function = VELTActivationFunctionLeakyReLU;
  return activation;
}

size_t threads_of(const filter_parameters& parameters) {
  return parameters.thread_count ? parameters.thread_count : get_global_config().default_thread_count;
}

template <class F>
void with_floating_type(VELTDataType type, F&& f) {
  if (type == VELTDataTypeFloat32)
    f(std::type_identity<float>{});
  else if (type == VELTDataTypeFloat16)
    f(std::type_identity<half>{});
  else
    f(std::type_identity<bf16>{});
}

// Calls f(offset, count) for contiguous pieces, on as many threads as they are worth.
template <class F>
void for_each_stretch(const VELTActivation& activation, const view& tensor, size_t threads, F&& f) {
  run_plan<1> plan{canonical_split_contiguous(tensor), {}, {}};
  const activation_function* const function = find_activation_function(activation.function);
  plan.split = split_classic({plan.nest.rows(), 1, plan.nest.run, true}, !function->cheap, threads);
  run_pieces(
      plan, [&](const auto& offset, size_t n) { f(offset[0], n); }, threads);
}

// --- Softmax -------------------------------------------------------------------------------------------------

// The dimensions of the view that one set of elements covers.
uint32_t default_axes(VELTDataLayout layout, const view& tensor) {
  if (layout == VELTDataLayoutImageCHW) return 4u | (tensor.size[0] == 1 ? 1u : 0u) | (tensor.size[1] == 1 ? 2u : 0u);
  const bool is_first_major = (layout & 0x8001) == 0x8001;
  return is_first_major ? 1u << (layout_rank(layout) - 1) : 1u;
}

// Sets are gathered as fp32 rows, some neighbours at a time, changed there and put back.
class softmax_sets {
 public:
  softmax_sets(VELTDataLayout layout, const view& tensor) : type_(tensor.data_type) {
    const uint32_t axes = default_axes(layout, tensor);
    for (size_t k = 0; k < tensor.rank; ++k) (axes >> k & 1 ? set_ : sets_).add(tensor.size[k], {tensor.stride[k]});
    merge(set_);
    drop_units(sets_);
    merge(sets_);
    length_ = set_.rows();
  }

  // change(rows) gets one row for each of `in`, all of them `length` long, and leaves its result in the first.
  template <size_t N, class F>
  int run(const std::array<const void*, N>& in, void* out, const filter_parameters& parameters, F&& change) const {
    const size_t threads = threads_of(parameters), count = sets_.rows();
    const work_split split = split_classic({count, 1, length_, false}, true, threads);
    const size_t pieces = (count - 1) / split.rows_per_piece + 1;
    const call_memory memory(parameters, pieces, N * neighbours * length_ * sizeof(float));
    if (!memory.data) return refuse("VELT Activation Apply: failed to allocate memory");
    for_each_piece(split, length_, threads, [&](range sets, size_t, size_t) {
      float* const rows =
          static_cast<float*>(memory.data) + sets.begin / split.rows_per_piece * N * neighbours * length_;
      for_each_line(sets_, sets, [&](const auto& offset, size_t n) {
        const ptrdiff_t step = sets_.rank ? sets_.stride[0][0] : 0;
        for (size_t done = 0; done < n; done += neighbours) {
          const size_t width = std::min(neighbours, n - done);
          const ptrdiff_t first = offset[0] + static_cast<ptrdiff_t>(done) * step;
          const auto row = [&](size_t i, size_t c) { return rows + (i * neighbours + c) * length_; };
          for (size_t i = 0; i < N; ++i) gather(row(i, 0), in[i], first, step, width);
          for (size_t c = 0; c < width; ++c) {
            std::array<float*, N> each;
            for (size_t i = 0; i < N; ++i) each[i] = row(i, c);
            change(each, length_);
          }
          scatter(out, row(0, 0), first, step, width);
        }
      });
    });
    return 0;
  }

 private:
  static constexpr size_t neighbours = 16;

  // f(position in the set, offset of its first element)
  template <class F>
  void for_each_place(F&& f) const {
    size_t i = 0;
    for_each_run(set_, all_rows(set_), [&](const auto& offset, size_t) { f(i++, offset[0]); });
  }
  void gather(float* rows, const void* from, ptrdiff_t first, ptrdiff_t step, size_t width) const {
    with_floating_type(type_, [&]<class T>(std::type_identity<T>) {
      const T* const base = static_cast<const T*>(from) + first;
      for_each_place([&](size_t i, ptrdiff_t offset) {
        for (size_t c = 0; c < width; ++c)
          rows[c * length_ + i] = to_float(base[offset + static_cast<ptrdiff_t>(c) * step]);
      });
    });
  }
  void scatter(void* to, const float* rows, ptrdiff_t first, ptrdiff_t step, size_t width) const {
    with_floating_type(type_, [&]<class T>(std::type_identity<T>) {
      T* const base = static_cast<T*>(to) + first;
      for_each_place([&](size_t i, ptrdiff_t offset) {
        for (size_t c = 0; c < width; ++c)
          base[offset + static_cast<ptrdiff_t>(c) * step] = from_float<T>(rows[c * length_ + i]);
      });
    });
  }

  VELTDataType type_;
  loop_nest<1> set_, sets_;  // the places of one set, and the sets
  size_t length_;
};

}  // namespace

bool check_fused_activation(const VELTActivation& activation, const VELTNDArrayDescriptor& output) {
  if (validate_ndarray_descriptor(output) != 0) return complain("VELT Activation Init: input descriptor is illegal");
  if (!find_activation_function(activation.function))
    return refuse("VELT Activation Init: invalid activation function", false);
  switch (activation.function) {
    case VELTActivationFunctionPReLUPerChannel:
      return output.layout == VELTDataLayoutImageCHW ||
             complain(
                 "VELT Activation Init: VELTActivationFunctionPReLUPerChannel is only valid with data layout "
                 "VELTDataLayoutImageCHW");
    // Nothing computes these on an output.
    case VELTActivationFunctionIntegerLinearSaturate:
    case VELTActivationFunctionIntegerLinearSaturatePerChannel:
    case VELTActivationFunctionGumbel:
    case VELTActivationFunctionGumbelMax:
      return refuse("VELT Activation Apply: activation function not supported", false);
    default:
      return true;
  }
}

bool is_elementwise_activation(const VELTActivation& activation) {
  return activation.function != VELTActivationFunctionIdentity && !is_softmax(activation.function) &&
         activation.function != VELTActivationFunctionPReLUPerChannel;
}

int apply_fused_activation(const VELTActivation& given, VELTDataLayout layout, const view& output,
                           const filter_parameters& parameters) {
  const VELTActivation activation = without_channels(given);
  if (is_softmax(activation.function))
    return softmax_sets(layout, output)
        .run(std::array<const void*, 1>{output.data}, output.data, parameters, [&](const auto& rows, size_t n) {
          apply_bias_and_activation(VELTDataTypeFloat32, rows[0], rows[0], activation, n, 0);
        });
  const ptrdiff_t size = static_cast<ptrdiff_t>(element_bytes(output.data_type));
  for_each_stretch(activation, output, threads_of(parameters), [&](ptrdiff_t offset, size_t n) {
    std::byte* const data = static_cast<std::byte*>(output.data) + offset * size;
    apply_bias_and_activation(output.data_type, data, data, activation, n, 0);
  });
  return 0;
}

int apply_fused_activation_backward(const VELTActivation& activation, VELTDataLayout layout, const view& output,
                                    const void* out_delta, void* in_delta, const filter_parameters& parameters) {
  if (is_softmax(activation.function))
    return softmax_sets(layout, output)
        .run(std::array<const void*, 2>{out_delta, output.data}, in_delta, parameters, [&](const auto& rows, size_t n) {
          activation_backward_operands operands;
          operands.out = rows[1];
          operands.out_delta = operands.in_delta = rows[0];
          apply_activation_backward(activation, operands, n);
        });
  const ptrdiff_t size = static_cast<ptrdiff_t>(element_bytes(output.data_type));
  for_each_stretch(activation, output, threads_of(parameters), [&](ptrdiff_t offset, size_t n) {
    activation_backward_operands operands;
    operands.data_type = operands.in_delta_type = output.data_type;
    operands.out = static_cast<const std::byte*>(output.data) + offset * size;
    operands.out_delta = static_cast<const std::byte*>(out_delta) + offset * size;
    operands.in_delta = static_cast<std::byte*>(in_delta) + offset * size;
    apply_activation_backward(activation, operands, n);
  });
  return 0;
}

}  // namespace velt
