/*
 * Computes softmax and its gradient over sets of elements, for tensors whose type or strides the
 * kernels may not accept. Both entry points wrap a kernel in a lambda and pass it to a class
 * template, whose constructor decides whether the kernel can work on the tensors in place.
 * Otherwise each chunk gets its own fp32 buffers, and for a few adjacent sets at a time the
 * operands are copied in, the kernel runs, and operand 0 is copied back.
 */
#include "ops/activation/classic/softmax_sets.h"

#include "foundation/memory.h"
#include "foundation/message.h"
#include "kernels/conversion/conversion.h"
#include "ops/activation/softmax.h"

#include <optional>

namespace velt {
namespace {

// Passes sets of elements to kernels that need fp32 and certain strides. Other operands are copied to buffers, several
// adjacent sets at a time, and the results are copied back.
template <size_t N> class softmax_sets {
 public:
  // `needs_rows`: the kernel needs the elements of each set to be contiguous.
  softmax_sets(uint32_t axes, const std::array<view, N>& operands, bool needs_rows)
      : operands_(operands), plan_(plan_softmax<N>(operands, axes)), has_columns_(!needs_rows && plan_.has_columns()) {
    const auto is_fp32 = [](const view& tensor) { return tensor.data_type == VELTDataTypeFloat32; };
    // With columns in place, results written at other strides over the same data could destroy
    // input that is still to be read. Such calls go through buffers.
    const bool overwrites_input = operands[0].data == operands[1].data && !views_equal(operands[0], operands[1]);
    const bool has_supported_strides =
        plan_.has_rows() || (!needs_rows && plan_.set.rank <= 1 &&
                             (has_columns_ ? !overwrites_input : plan_.set_length() <= max_strided_row_length));
    if (has_supported_strides && std::ranges::all_of(operands, is_fp32)) return;
    // Rounds the number of sets that fit in max_elements down to a multiple of 16, then limits it
    // to 16 to 64. A length of 300 gives 54, then 48; a length of 5000 gives 3, then 0, which is
    // raised to 16. There are never more than the adjacent sets.
    sets_per_pass_ =
        std::min(plan_.adjacent_sets, std::clamp<size_t>(max_elements / plan_.set_length() / 16 * 16, 16, max_sets));
  }

  // compute(sets, n, length) gets n sets of each operand, and stores its results in the first operand. Its old elements
  // are only there if `reads_result` is set.
  template <class F> int execute(const filter_parameters& parameters, size_t threads, bool reads_result, F&& compute) {
    const size_t set_length = plan_.set_length();
    // The split comes first, because the number of chunks, and so of buffers, is derived from it
    // below.
    plan_.split_for_threads(split_classic({plan_.set_count(), 1, set_length, false}, true, threads).rows_per_chunk);
    if (sets_per_pass_ == 0) {
      parallel_softmax(plan_, threads, [&](const auto& first, size_t n, size_t) {
        std::array<strided_rows<float>, N> sets;
        // A set of rank 0 has no stride in the nest, so it gets 1.
        for (size_t i = 0; i < N; ++i)
          sets[i] = {static_cast<float*>(operands_[i].data) + first[i], static_cast<size_t>(plan_.set_stride[i]),
                     plan_.set.rank ? static_cast<size_t>(plan_.set.stride[i][0]) : 1};
        compute(sets, n, set_length);
      });
      return 0;
    }
    const work_split& split = plan_.split;
    // Both directions are rounded up. For example, 10 rows at 4 per chunk and 64 adjacent sets at
    // 32 per chunk make 3 * 2 = 6 chunks.
    const size_t chunk_count =
        ((split.rows - 1) / split.rows_per_chunk + 1) * ((plan_.adjacent_sets - 1) / split.columns_per_chunk + 1);
    const size_t elements = sets_per_pass_ * set_length;
    const call_memory memory(parameters, chunk_count, N * elements * sizeof(float));
    if (!memory.data) return refuse("VELT Activation Apply: failed to allocate memory");
    parallel_softmax(plan_, threads, [&](std::array<ptrdiff_t, N> first, size_t n, size_t chunk) {
      std::array<strided_rows<float>, N> sets;
      // Chunks never share a buffer: with two operands, operand 1 of chunk 3 begins at 7 *
      // elements. Columns keep the stride sets_per_pass_ even if the last pass has fewer sets.
      for (size_t i = 0; i < N; ++i)
        sets[i] = {static_cast<float*>(memory.data) + (chunk * N + i) * elements, has_columns_ ? 1 : set_length,
                   has_columns_ ? sets_per_pass_ : 1};
      for (size_t done = 0; done < n; done += sets_per_pass_) {
        // The last pass takes the rest: 100 sets at 48 per pass are done as 48, 48 and 4.
        const size_t count = std::min(sets_per_pass_, n - done);
        for (size_t i = reads_result ? 0 : 1; i < N; ++i) copy<false>(i, first[i], sets[i], count);
        compute(sets, count, set_length);
        copy<true>(0, first[0], sets[0], count);
        for (size_t i = 0; i < N; ++i) first[i] += static_cast<ptrdiff_t>(sets_per_pass_) * plan_.set_stride[i];
      }
    });
    return 0;
  }

 private:
  static constexpr size_t max_sets = 64, max_elements = 16384;        // of each operand, so that all buffers stay in
                                                                      // the cache

  // Copies n adjacent sets of operand i, which begin at offset `first`, to fp32 buffers or back. Converts runs of
  // contiguous elements in one call.
  template <bool copies_back> void copy(size_t i, ptrdiff_t first, const strided_rows<float>& sets, size_t n) const {
    const view& tensor = operands_[i];
    const VELTNDArrayDescriptor descriptor = element_descriptor_of(tensor),
                                fp32 = type_descriptor(VELTDataTypeFloat32);
    const auto convert = [&](ptrdiff_t offset, float* converted, size_t count) {
      std::byte* const elements = element_ptr(tensor, offset);
      if (copies_back) convert_descriptor_elements(elements, descriptor, converted, fp32, count);
      else convert_descriptor_elements(converted, fp32, elements, descriptor, count);
    };
    loop_nest<N> set_nest = plan_.set;
    size_t element = 0;
    // Sets that aren't interleaved in the tensor are stored as rows in the buffer. Here `element`
    // is the position within each row and advances by a whole run.
    if (plan_.set_stride[i] != 1) {
      size_t run_length = 1;
      if (set_nest.rank != 0 && set_nest.stride[i][0] == 1) run_length = set_nest.size[0], set_nest.remove(0);
      const bool are_sets_adjacent =
          run_length == plan_.set_length() && plan_.set_stride[i] == static_cast<ptrdiff_t>(run_length);
      // Sets without gaps between them merge into one run, so 4 sets of 10 elements take one call
      // for 40. Setting n to 1 keeps the loop below from converting them again.
      if (are_sets_adjacent) run_length *= std::exchange(n, 1);
      return for_each_run(set_nest, all_runs(set_nest), [&](const auto& offset, size_t) {
        for (size_t r = 0; r < n; ++r)
          convert(first + offset[i] + static_cast<ptrdiff_t>(r) * plan_.set_stride[i],
                  sets.data + r * sets.row_stride + element, run_length);
        element += run_length;
      });
    }
    // Interleaved fp32 sets with a single stride need no conversion, so one transposition does the
    // whole copy.
    if (!has_columns_ && set_nest.rank == 1 && tensor.data_type == VELTDataTypeFloat32) {
      float* const columns = static_cast<float*>(tensor.data) + first;
      const auto stride = static_cast<size_t>(set_nest.stride[i][0]);
      if (copies_back)
        return transpose_2d(sizeof(float), plan_.set_length(), n, sets.data, sets.row_stride, columns, stride);
      return transpose_2d(sizeof(float), n, plan_.set_length(), columns, stride, sets.data, sets.row_stride);
    }
    // Columns are transposed to rows in blocks of up to 16 elements of each set.
    constexpr size_t max_rows = 16;
    // A row holds one element of each set. It is wide enough because n is at most sets_per_pass_,
    // which max_sets limits.
    float transposed[max_rows][max_sets];
    for_each_run(set_nest, all_runs(set_nest), [&](const auto& offset, size_t) {
      // k is the position in the block, and element - k is where the block begins. With 20
      // elements per set, element 17 has k = 1 and rows = min(16, 20 - 16) = 4.
      const size_t k = element % max_rows, rows = std::min(max_rows, plan_.set_length() - (element - k));
      float* const out_rows = sets.data + (element - k);
      // On the way back, the whole block must be transposed before its first row is converted. On
      // the way in, this has to wait until the last row is filled.
      if (copies_back && !has_columns_ && k == 0)
        transpose_2d(sizeof(float), rows, n, out_rows, sets.row_stride, transposed, max_sets);
      // If the buffer has columns too, elements are converted directly between it and the tensor,
      // without `transposed`.
      convert(first + offset[i], has_columns_ ? sets.data + element * sets.stride : transposed[k], n);
      if (!copies_back && !has_columns_ && k + 1 == rows)
        transpose_2d(sizeof(float), n, rows, transposed, max_sets, out_rows, sets.row_stride);
      ++element;
    });
  }

  const std::array<view, N> operands_;
  softmax_plan<N> plan_;
  // Must be declared after plan_, which its initializer reads.
  const bool has_columns_;
  size_t sets_per_pass_ = 0;                   // that are copied to buffers; 0: none
};

softmax_kind softmax_kind_of(const VELTActivation& activation) {
  return activation.function == VELTActivationFunctionLogSoftmax ? softmax_kind::log_softmax : softmax_kind::softmax;
}

}  // namespace

int apply_softmax(const VELTActivation& activation, uint32_t axes, const std::array<view, 2>& operands,
                  const filter_parameters& parameters, size_t threads) {
  const softmax_kind kind = softmax_kind_of(activation);
  const auto compute = [&](const auto& sets, size_t n, size_t set_length) {
    const auto& [out, in] = sets;
    softmax_each_row(VELTDataTypeFloat32, kind, {out.data, out.row_stride, out.stride},
                     {in.data, in.row_stride, in.stride}, n, set_length);
  };
  // This kernel accepts strides and doesn't need the old output, hence false for both flags.
  return softmax_sets<2>(axes, operands, false).execute(parameters, threads, false, compute);
}

int apply_softmax_backward(const VELTActivation& activation, uint32_t axes, const softmax_gradient& gradient,
                           const filter_parameters& parameters, size_t threads) {
  const auto compute = [&](const auto& sets, size_t n, size_t set_length) {
    const auto stride = [&](size_t i) { return static_cast<ptrdiff_t>(sets[i].row_stride); };
    activation_backward_operands first;
    first.in_delta = sets[0].data;
    first.out_delta = sets[1].data;
    (gradient.forward_is_input ? first.in : first.out) = sets[2].data;
    first.accumulate = gradient.accumulate;
    // The strides go from the forward value to the gradient of the input, the reverse of the order
    // of the operands.
    softmax_rows_backward(softmax_kind_of(activation), first, {n, stride(2), stride(1), stride(0)}, set_length);
  };
  // The kernel is only told the distance between rows, so the elements of a set must be
  // contiguous. When accumulating, the old gradient has to be loaded as well, or the kernel would
  // add to whatever the buffer held.
  return softmax_sets<3>(axes, gradient.operands, true).execute(parameters, threads, gradient.accumulate, compute);
}

}  // namespace velt
