// Softmax of the classic layers and its gradient, over elements of any type: sets are gathered as rows of fp32, some
// neighbours at a time, changed there and put back. Rows that already are what the change wants stay where they are.
#pragma once

#include "foundation/element.h"
#include "foundation/memory.h"
#include "foundation/message.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/descriptor_conversion.h"
#include "ops/activation/softmax.h"

#include <array>

namespace velt {

// What the elements of a tensor mean, without their places.
inline VELTNDArrayDescriptor values_of(const view& tensor) {
  VELTNDArrayDescriptor values = elements_of_type(tensor.data_type);
  values.data_scale = tensor.data_scale;
  values.data_bias = tensor.data_bias;
  values.table_data = tensor.table_data;
  values.table_data_type = tensor.table_data_type;
  return values;
}

// What a softmax covers in an image, unless it is told: the channels, and rows and columns of length 1.
inline uint32_t softmax_axes_of_image(const size_t* size) {
  return 4u | (size[0] == 1 ? 1u : 0u) | (size[1] == 1 ? 2u : 0u);
}

// Sets of fp32 that are columns, or have a few elements, stay where they are. False, with nothing written, for others.
inline bool apply_softmax_directly(const VELTActivation& activation, uint32_t axes,
                                   const std::array<view, 2>& operands, size_t threads) {
  softmax_plan<2> plan = plan_softmax<2>(operands, axes);
  const auto is_fp32 = [](const view& tensor) { return tensor.data_type == VELTDataTypeFloat32; };
  if (plan.set.rank != 1 || !std::ranges::all_of(operands, is_fp32)) return false;
  const bool overwrites = operands[0].data == operands[1].data && !views_equal(operands[0], operands[1]);
  if (plan.length() > longest_short_row && (!plan.has_columns() || overwrites)) return false;
  const bool logarithm = activation.function == VELTActivationFunctionLogSoftmax;
  const auto at = [&]<class T>(std::type_identity<T>, size_t i, ptrdiff_t first) {
    return softmax_rows_at<T>{static_cast<float*>(operands[i].data) + first, static_cast<size_t>(plan.step[i]),
                              static_cast<size_t>(plan.set.stride[i][0])};
  };
  plan.divide(split_classic({plan.sets(), 1, plan.length(), false}, true, threads).rows_per_piece);
  run_softmax(plan, threads, [&](const auto& first, size_t n, size_t) {
    softmax_each_row(VELTDataTypeFloat32, logarithm ? softmax_kind::log_softmax : softmax_kind::softmax,
                     at(std::type_identity<void>(), 0, first[0]), at(std::type_identity<const void>(), 1, first[1]), n,
                     plan.length());
  });
  return true;
}

// Operand 0 receives the result; all have the same sizes.
template <size_t N>
class softmax_sets {
 public:
  // Bit k of `axes` says that a set covers dimension k.
  softmax_sets(uint32_t axes, const std::array<view, N>& operands)
      : operands_(operands), plan_(plan_softmax<N>(operands, axes)), length_(plan_.length()) {
    const auto is_fp32 = [](const view& tensor) { return tensor.data_type == VELTDataTypeFloat32; };
    stays_in_place_ = plan_.has_rows() && std::ranges::all_of(operands, is_fp32);
    neighbours_ = std::min<size_t>(16, plan_.neighbours);
  }

  // change(rows) gets an fp32 row of each operand, `length` long, and leaves its result in the first one. That one
  // holds what the operand held if `reads_result` is set. 0; -1, with a message, without memory.
  template <class F> int run(const filter_parameters& parameters, size_t threads, bool reads_result, F&& change) {
    plan_.divide(split_classic({plan_.sets(), 1, length_, false}, true, threads).rows_per_piece);
    if (stays_in_place_) {
      run_softmax(plan_, threads, [&](const auto& first, size_t n, size_t) {
        std::array<float*, N> rows;
        for (size_t i = 0; i < N; ++i) rows[i] = static_cast<float*>(operands_[i].data) + first[i];
        for (; n > 0; --n) {
          change(rows, length_);
          for (size_t i = 0; i < N; ++i) rows[i] += plan_.step[i];
        }
      });
      return 0;
    }
    const work_split& split = plan_.split;
    const size_t pieces =
        ((split.rows - 1) / split.rows_per_piece + 1) * ((plan_.neighbours - 1) / split.run_per_piece + 1);
    const size_t piece_length = N * neighbours_ * length_;
    const call_memory memory(parameters, pieces, piece_length * sizeof(float));
    if (!memory.data) return refuse("VELT Activation Apply: failed to allocate memory");
    run_softmax(plan_, threads, [&](std::array<ptrdiff_t, N> first, size_t n, size_t piece) {
      float* const rows = static_cast<float*>(memory.data) + piece * piece_length;
      for (size_t done = 0; done < n; done += neighbours_) {
        change_neighbours(rows, first, std::min(neighbours_, n - done), reads_result, change);
        for (size_t i = 0; i < N; ++i) first[i] += static_cast<ptrdiff_t>(neighbours_) * plan_.step[i];
      }
    });
    return 0;
  }

 private:
  template <class F>
  void change_neighbours(float* memory, const std::array<ptrdiff_t, N>& first, size_t width, bool reads_result,
                         F& change) const {
    const auto row = [&](size_t i, size_t c) { return memory + (i * neighbours_ + c) * length_; };
    const VELTNDArrayDescriptor fp32 = elements_of_type(VELTDataTypeFloat32);
    for (size_t i = reads_result ? 0 : 1; i < N; ++i)
      for_each_place(i, first[i], width, [&](auto* element, size_t at, size_t c, const auto& values) {
        if constexpr (std::is_same_v<decltype(element), std::byte*>)
          convert_descriptor_elements(row(i, c) + at, fp32, element, values, 1);
        else
          row(i, c)[at] = to_float(*element);
      });
    for (size_t c = 0; c < width; ++c) {
      std::array<float*, N> rows;
      for (size_t i = 0; i < N; ++i) rows[i] = row(i, c);
      change(rows, length_);
    }
    for_each_place(0, first[0], width, [&](auto* element, size_t at, size_t c, const auto& values) {
      if constexpr (std::is_same_v<decltype(element), std::byte*>)
        convert_descriptor_elements(element, values, row(0, c) + at, fp32, 1);
      else
        *element = from_float<std::remove_pointer_t<decltype(element)>>(row(0, c)[at]);
    });
  }

  // f(element, position in its set, number of the set, values) for `width` neighbouring sets. Elements that are no
  // floats come as bytes, with what they mean.
  template <class F>
  void for_each_place(size_t operand, ptrdiff_t first, size_t width, F&& f) const {
    const view& tensor = operands_[operand];
    const auto visit = [&]<class T>(T* data, ptrdiff_t size, const auto& values) {
      size_t at = 0;
      for_each_run(plan_.set, all_rows(plan_.set), [&](const auto& offset, size_t) {
        for (size_t c = 0; c < width; ++c)
          f(data + (first + offset[operand] + static_cast<ptrdiff_t>(c) * plan_.step[operand]) * size, at, c, values);
        ++at;
      });
    };
    switch (tensor.data_type) {
      case VELTDataTypeFloat32: return visit(static_cast<float*>(tensor.data), 1, 0);
      case VELTDataTypeFloat16: return visit(static_cast<half*>(tensor.data), 1, 0);
      case VELTDataTypeBFloat16: return visit(static_cast<bf16*>(tensor.data), 1, 0);
      default:
        visit(static_cast<std::byte*>(tensor.data), static_cast<ptrdiff_t>(element_bytes(tensor.data_type)),
              values_of(tensor));
    }
  }

  std::array<view, N> operands_;
  softmax_plan<N> plan_;
  size_t length_, neighbours_;
  bool stays_in_place_;
};

}  // namespace velt
