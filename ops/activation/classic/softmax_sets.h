// Softmax over any dimensions of tensors in any order, and its gradient. What one softmax covers is a set: sets are
// gathered as rows of fp32, some neighbours at a time, changed there and put back. Rows that already are what the
// change wants stay where they are.
#pragma once

#include "foundation/element.h"
#include "foundation/memory.h"
#include "foundation/message.h"
#include "foundation/view.h"
#include "foundation/work_split.h"
#include "kernels/conversion/descriptor_conversion.h"

#include <array>

namespace velt {

// A tensor in its view, with its data there; `values` tells what its elements mean.
struct activation_operand {
  view tensor;
  VELTNDArrayDescriptor values;
};

// What a softmax covers in an image, unless it is told: the channels, and rows and columns of length 1.
inline uint32_t softmax_axes_of_image(const size_t* size) {
  return 4u | (size[0] == 1 ? 1u : 0u) | (size[1] == 1 ? 2u : 0u);
}

// Operand 0 receives the result; all have the same sizes.
template <size_t N>
class softmax_sets {
 public:
  // Bit k of `axes` says that a set covers dimension k.
  softmax_sets(uint32_t axes, const std::array<activation_operand, N>& operands) : operands_(operands) {
    const view& out = operands[0].tensor;
    for (size_t k = 0; k < out.rank; ++k) {
      std::array<ptrdiff_t, N> strides;
      for (size_t i = 0; i < N; ++i) strides[i] = operands[i].tensor.stride[k];
      (axes >> k & 1 ? set_ : sets_).add(out.size[k], strides);
    }
    for (loop_nest<N>* nest : {&set_, &sets_}) {
      drop_units(*nest);
      sort_by_output(*nest);
      merge(*nest);
    }
    length_ = set_.rows();
    neighbours_ = stays_in_place() ? 0 : std::min<size_t>(16, sets_.rank ? sets_.size[0] : 1);
  }

  // change(rows) gets an fp32 row of each operand, `length` long, and leaves its result in the first one. That one
  // holds what the operand held if `reads_result` is set. 0; -1, with a message, without memory.
  template <class F>
  int run(const filter_parameters& parameters, size_t threads, bool reads_result, F&& change) const {
    const work_split split = split_classic({sets_.rows(), 1, length_, false}, true, threads);
    const size_t pieces = (sets_.rows() - 1) / split.rows_per_piece + 1;
    if (neighbours_ == 0) {
      for_each_piece(split, length_, threads, [&](range sets, size_t, size_t) {
        for_each_run(sets_, sets, [&](const auto& offset, size_t) {
          std::array<float*, N> rows;
          for (size_t i = 0; i < N; ++i) rows[i] = static_cast<float*>(operands_[i].tensor.data) + offset[i];
          change(rows, length_);
        });
      });
      return 0;
    }
    const size_t piece_length = N * neighbours_ * length_;
    const call_memory memory(parameters, pieces, piece_length * sizeof(float));
    if (!memory.data) return refuse("VELT Activation Apply: failed to allocate memory");
    for_each_piece(split, length_, threads, [&](range sets, size_t, size_t) {
      float* const rows = static_cast<float*>(memory.data) + sets.begin / split.rows_per_piece * piece_length;
      for_each_line(sets_, sets, [&](std::array<ptrdiff_t, N> first, size_t n) {
        for (size_t done = 0; done < n; done += neighbours_) {
          change_neighbours(rows, first, std::min(neighbours_, n - done), reads_result, change);
          for (size_t i = 0; i < N; ++i) first[i] += static_cast<ptrdiff_t>(neighbours_) * step(i);
        }
      });
    });
    return 0;
  }

 private:
  bool stays_in_place() const {
    for (size_t i = 0; i < N; ++i)
      if (operands_[i].values.data_type != VELTDataTypeFloat32 || set_.rank > 1 ||
          (set_.rank == 1 && set_.stride[i][0] != 1))
        return false;
    return true;
  }
  // From one set to the next.
  ptrdiff_t step(size_t i) const { return sets_.rank ? sets_.stride[i][0] : 0; }

  template <class F>
  void change_neighbours(float* memory, const std::array<ptrdiff_t, N>& first, size_t width, bool reads_result,
                         F& change) const {
    const auto row = [&](size_t i, size_t c) { return memory + (i * neighbours_ + c) * length_; };
    for (size_t i = reads_result ? 0 : 1; i < N; ++i)
      for_each_place(i, first[i], width, [&](auto* element, size_t at, size_t c) {
        if constexpr (std::is_same_v<decltype(element), std::byte*>)
          convert_descriptor_elements(row(i, c) + at, elements_of_type(VELTDataTypeFloat32), element,
                                      operands_[i].values, 1);
        else
          row(i, c)[at] = to_float(*element);
      });
    for (size_t c = 0; c < width; ++c) {
      std::array<float*, N> rows;
      for (size_t i = 0; i < N; ++i) rows[i] = row(i, c);
      change(rows, length_);
    }
    for_each_place(0, first[0], width, [&](auto* element, size_t at, size_t c) {
      if constexpr (std::is_same_v<decltype(element), std::byte*>)
        convert_descriptor_elements(element, operands_[0].values, row(0, c) + at,
                                    elements_of_type(VELTDataTypeFloat32), 1);
      else
        *element = from_float<std::remove_pointer_t<decltype(element)>>(row(0, c)[at]);
    });
  }

  // f(element, position in its set, number of the set) for `width` neighbouring sets. Elements that are no floats
  // come as bytes.
  template <class F>
  void for_each_place(size_t operand, ptrdiff_t first, size_t width, F&& f) const {
    const auto& [tensor, values] = operands_[operand];
    const auto visit = [&]<class T>(T* data, ptrdiff_t size) {
      size_t at = 0;
      for_each_run(set_, all_rows(set_), [&](const auto& offset, size_t) {
        for (size_t c = 0; c < width; ++c)
          f(data + (first + offset[operand] + static_cast<ptrdiff_t>(c) * step(operand)) * size, at, c);
        ++at;
      });
    };
    switch (values.data_type) {
      case VELTDataTypeFloat32: return visit(static_cast<float*>(tensor.data), 1);
      case VELTDataTypeFloat16: return visit(static_cast<half*>(tensor.data), 1);
      case VELTDataTypeBFloat16: return visit(static_cast<bf16*>(tensor.data), 1);
      default:
        visit(static_cast<std::byte*>(tensor.data), static_cast<ptrdiff_t>(element_bytes(values.data_type)));
    }
  }

  std::array<activation_operand, N> operands_;
  loop_nest<N> set_, sets_;  // the places of one set, and the sets
  size_t length_, neighbours_;
};

}  // namespace velt
