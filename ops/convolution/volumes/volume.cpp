#include "ops/convolution/volumes/volume.h"

namespace velt {
namespace {

uint64_t count_positions(const view& images) { return images.size[2] * images.size[3] * images.size[4]; }

}  // namespace

conv_3d_gemm_sizes gemm_sizes_of(const velt_graph_conv3d_params& params, bool is_transposed, const view& input,
                                 const view& output) {
  const uint64_t *window = params.window, taps = window[0] * window[1] * window[2];
  if (is_transposed)
    return {count_positions(input), output.size[1] * taps / params.groups, input.size[1] / params.groups};
  return {count_positions(output), output.size[1] / params.groups, input.size[1] / params.groups * taps};
}

std::optional<uint64_t> conv_3d_unfolded_matrix_bytes(const velt_graph_conv3d_params& params, bool is_transposed,
                                                      const view& input, const view& output) {
  const conv_3d_gemm_sizes gemm_sizes = gemm_sizes_of(params, is_transposed, input, output);
  std::optional<uint64_t> bytes = element_bytes(input.data_type);
  for (const uint64_t factor :
       {gemm_sizes.m, is_transposed ? gemm_sizes.n : gemm_sizes.k, is_transposed ? params.groups : 1})
    bytes = checked_mul(bytes, factor);
  return bytes;
}

std::optional<uint64_t> conv_3d_scratch_bytes(const velt_graph_conv3d_params& params, bool is_transposed,
                                              product_back_end back_end, int32_t target, const view& input,
                                              const view& weights, const view& output) {
  if (back_end == product_back_end::intel64) return 0;
  const conv_3d_gemm_sizes gemm_sizes = gemm_sizes_of(params, is_transposed, input, output);
  const auto make_operand = [](VELTDataType type, uint64_t leading_dimension) {
    const auto bytes = static_cast<uint32_t>(element_bytes(type));
    return gemm_operand{type, leading_dimension * bytes, bytes, 1};
  };
  const auto unfolded_matrix_bytes = conv_3d_unfolded_matrix_bytes(params, is_transposed, input, output);
  if (!unfolded_matrix_bytes) return {};
  return checked_add(
      *unfolded_matrix_bytes,
      gemm_workspace_size(back_end, {.target = target,
                                     .transpose_b = is_transposed,
                                     .m = gemm_sizes.m,
                                     .n = gemm_sizes.n,
                                     .k = gemm_sizes.k,
                                     .a = make_operand(input.data_type, gemm_sizes.m),
                                     .b = make_operand(weights.data_type, is_transposed ? gemm_sizes.n : gemm_sizes.k),
                                     .c_type = output.data_type,
                                     .ldc = gemm_sizes.m}));
}

}  // namespace velt
