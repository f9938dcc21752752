#include "ops/convolution/volumes/volume.h"

namespace velt {
namespace {

uint64_t count_positions(const view& images) { return images.size[2] * images.size[3] * images.size[4]; }

}  // namespace

conv_3d_gemm_sizes gemm_sizes_of(const velt_graph_conv3d_params& params, bool is_transposed, const view& input,
                                 const view& output) {
  const uint64_t tap_count = params.window[0] * params.window[1] * params.window[2];
  if (is_transposed)
    return {.m = count_positions(input),
            .n = output.size[1] * tap_count / params.groups,
            .k = input.size[1] / params.groups};
  return {.m = count_positions(output),
          .n = output.size[1] / params.groups,
          .k = input.size[1] / params.groups * tap_count};
}

std::optional<uint64_t> conv_3d_unfolded_matrix_bytes(const velt_graph_conv3d_params& params, bool is_transposed,
                                                      const view& input, const view& output) {
  const auto [m, n, k] = gemm_sizes_of(params, is_transposed, input, output);
  const uint64_t element_size = element_bytes(input.data_type);
  // Ordinary convolutions use the same m x k matrix for all groups, and transposed ones need an m x n matrix for each.
  if (!is_transposed) return checked_mul(checked_mul(element_size, m), k);
  return checked_mul(checked_mul(checked_mul(element_size, m), n), params.groups);
}

// Returns the size in bytes of all scratch memory for a 3D convolution, or nullopt on overflow. Devices compute these
// convolutions as matrix products. The unfolded matrix has the elements under each window. The host (`intel64`) needs
// no such memory.
std::optional<uint64_t> conv_3d_scratch_bytes(const velt_graph_conv3d_params& params, bool is_transposed,
                                              product_back_end back_end, int32_t target, const view& input,
                                              const view& weights, const view& output) {
  if (back_end == product_back_end::intel64) return 0;
  const std::optional<uint64_t> unfolded_matrix_bytes =
      conv_3d_unfolded_matrix_bytes(params, is_transposed, input, output);
  if (!unfolded_matrix_bytes) return std::nullopt;
  const auto make_operand = [](VELTDataType type, uint64_t leading_dimension) {
    const auto element_size = static_cast<uint32_t>(element_bytes(type));
    return gemm_operand{
        .data_type = type, .row_bytes = leading_dimension * element_size, .alignment = element_size, .interleave = 1};
  };
  // The weights are operand b. For a transposed convolution, they are stored as n x k instead of k x n.
  const auto [m, n, k] = gemm_sizes_of(params, is_transposed, input, output);
  const uint64_t gemm_bytes =
      gemm_workspace_size(back_end, {.target = target,
                                     .transpose_b = is_transposed,
                                     .m = m,
                                     .n = n,
                                     .k = k,
                                     .a = make_operand(input.data_type, m),
                                     .b = make_operand(weights.data_type, is_transposed ? n : k),
                                     .c_type = output.data_type,
                                     .ldc = m});
  return checked_add(*unfolded_matrix_bytes, gemm_bytes);
}

}  // namespace velt
