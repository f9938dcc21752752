// Transposed convolutions of rows with wide kernels: every element of the input adds its multiple of the kernel to the
// outputs under it.
#include "kernels/conversion/conversion.h"
#include "kernels/vector/vector.h"
#include "ops/convolution/conv_exec.h"
#include "ops/convolution/packed_floats.h"
#include "platform/parallel.h"

#include <algorithm>
#include <atomic>
#include <new>
#include <vector>

namespace velt {

int execute_conv_trans_vector_op(const OpCall& call) {
  const auto& record = op_params<conv_transpose_vector_params>(call);
  const auto view_of = [&](const IR::SerializedTensor& tensor) { return make_tensor_view(call.context, tensor); };
  const view y = view_of(call.output()), x = view_of(call.input(0)), w = view_of(call.input(1)),
             b = record.has_bias ? view_of(call.input(2)) : view{};
  const size_t rank = x.rank, groups = std::max<size_t>(1, record.layer.groups), inputs = x.size[1],
               outputs = y.size[1], taps = w.size[rank - 1], length = y.size[rank - 1], step = record.layer.x_stride,
               rows = rank == 4 ? x.size[2] : 1;
  if (element_count(y) == 0) return 0;
  if (!y.data || !w.data || (!x.data && element_count(x)) || (record.has_bias && !b.data) || x.size[0] != y.size[0] ||
      w.size[0] != inputs || inputs % groups || outputs % groups || w.size[1] != outputs / groups ||
      (rank == 4 && (y.size[2] != rows || w.size[2] != 1)) || (record.has_bias && element_count(b) != outputs) ||
      std::max({taps, length, x.size[rank - 1]}) >= size_t{1} << 31)
    return -1;
  const conv_layer_parameters layer = unpack_conv_layer_parameters(record.layer);
  const auto pads = pads_of(layer);
  dump_run(call, layer, record.single_thread);
  const size_t threads =
      record.single_thread ? 1 : x.size[0] * rows * outputs * inputs / groups * taps * x.size[rank - 1] >> 16;
  std::atomic<bool> failed = false;
  try {
    const packed_floats elements(x, 0, record.single_thread), kernels(w, 0, record.single_thread),
        bias(b, 0, record.single_thread);
    const element_conversion narrow(VELTDataTypeFloat32, y.data_type);
    parallel_apply(x.size[0] * outputs * rows, std::max<size_t>(threads, 1), [&](size_t i, size_t) {
      try {
        const size_t line = i % rows, output = i / rows % outputs, image = i / rows / outputs,
                     group = output / (outputs / groups);
        std::vector<float> sums(length, record.has_bias ? bias.data()[output] : 0);
        for (size_t c = group * (inputs / groups); c < (group + 1) * (inputs / groups); ++c) {
          const float* const row = elements.data() + ((image * inputs + c) * rows + line) * x.size[rank - 1];
          const float* const kernel = kernels.data() + (c * w.size[1] + output % w.size[1]) * taps;
          for (size_t j = 0; j < x.size[rank - 1]; ++j) {
            const auto first = static_cast<int64_t>(j * step) - static_cast<int64_t>(pads[0]);
            if (first >= static_cast<int64_t>(length)) break;
            const size_t skipped = first < 0 ? std::min(static_cast<size_t>(-first), taps) : 0,
                         begin = static_cast<size_t>(std::max<int64_t>(first, 0));
            vector_axpy(kernel + skipped, sums.data() + begin, std::min(taps - skipped, length - begin), row[j]);
          }
        }
        std::byte* const to = static_cast<std::byte*>(y.data) + (static_cast<ptrdiff_t>(image) * y.stride[0] +
                                                                 static_cast<ptrdiff_t>(output) * y.stride[1] +
                                                                 static_cast<ptrdiff_t>(line) * y.stride[rank - 2]) *
                                                                    static_cast<ptrdiff_t>(narrow.destination_size());
        if (y.stride[rank - 1] == 1) return narrow.run(length, sums.data(), to);
        for (size_t k = 0; k < length; ++k)
          narrow.run(1, &sums[k], to + static_cast<ptrdiff_t>(k) * y.stride[rank - 1] *
                                           static_cast<ptrdiff_t>(narrow.destination_size()));
      } catch (const std::bad_alloc&) {
        failed = true;
      }
    });
  } catch (const std::bad_alloc&) {
    return -1;
  }
  return failed ? -1 : 0;
}

}  // namespace velt
