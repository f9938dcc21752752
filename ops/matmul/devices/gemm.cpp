#include "ops/matmul/devices/gemm.h"

#include "foundation/layout.h"
#include "foundation/message.h"
#include "foundation/target.h"

#include <algorithm>

namespace velt {
namespace {

constexpr VELTDataType float16 = VELTDataTypeFloat16, float32 = VELTDataTypeFloat32, bfloat16 = VELTDataTypeBFloat16;
// Limits in bytes. An operand above `max_operand_bytes` is packed block by block. Blocks are larger if both packed
// operands together exceed `max_packed_bytes`.
constexpr uint64_t max_operand_bytes = 0x500000, max_packed_bytes = 0x800000;
constexpr uint32_t accumulate_in_c_type = 3;                                 // value of gemm_arguments::accumulation

constexpr bool is_16_bit_float(VELTDataType type) { return (type & 0x7ff8) == 0x10; }
constexpr uint64_t half_rounded_up(uint64_t x) { return x / 2 + x % 2; }

int reject_call(const char* kernel) {
  return report_failure("Attempted to invoke %s kernel on unsupported hardware", kernel);
}

uint64_t packed_block_bytes(const StorageInfo& packed, uint64_t rows, uint64_t depth) {
  return striped_storage_bytes(packed, rows, depth).value_or(0);
}

struct operand_bytes {
  uint64_t a, b, packed_total;
  bool is_a_large() const { return a > max_operand_bytes; }
  bool is_b_large() const { return b > max_operand_bytes; }
};

operand_bytes get_operand_bytes(const gemm_problem& problem, VELTDataType packed_a, VELTDataType packed_b) {
  return {get_data_size(problem.a) * problem.m * problem.k, get_data_size(problem.b) * problem.k * problem.n,
          get_data_size(packed_a) * problem.m * problem.k + get_data_size(packed_b) * problem.k * problem.n};
}

// Returns the default size of the blocks that a matrix product is split into, before `adjust_blocks_to_layout` changes
// it. Small operands form a single block if only b is transposed.
gemm_blocking choose_initial_blocks(const gemm_problem& problem, const operand_bytes& bytes, bool needs_even_k) {
  gemm_blocking blocks{bytes.is_a_large(), bytes.is_b_large(), std::min<uint64_t>(problem.m, 512),
                       std::min<uint64_t>(problem.n, 4096), problem.k < 1024 ? problem.k : half_rounded_up(problem.k)};
  if (needs_even_k && blocks.k < problem.k) blocks.k = align_up(blocks.k, uint64_t{2});
  blocks.k = std::min<uint64_t>(blocks.k, 4096);
  if (!bytes.is_a_large() && !bytes.is_b_large() && problem.transpose_b && !problem.transpose_a) {
    blocks.m = problem.m;
    blocks.n = problem.n;
    blocks.k = problem.k;
  }
  return blocks;
}

// Changes the size of the blocks that a matrix product is split into, depending on which operands are transposed. If
// `has_narrow_result` and only a is transposed, the blocks get the size narrow_m x narrow_n.
void adjust_blocks_to_layout(gemm_blocking& blocks, const gemm_problem& problem, const operand_bytes& bytes,
                             bool has_narrow_result, uint64_t narrow_m, uint64_t narrow_n) {
  const bool has_small_operands = bytes.packed_total <= max_packed_bytes;
  if (!problem.transpose_a && !problem.transpose_b) {
    if (has_small_operands) blocks.n = 32;
  } else if (problem.transpose_a && !problem.transpose_b) {
    if (has_narrow_result) {
      blocks.m = narrow_m;
      blocks.n = narrow_n;
    } else if (problem.m <= 64 && problem.n <= 64) {
      blocks.m = blocks.n = 32;
    } else if (has_small_operands) {
      blocks.n = std::min(align_up(half_rounded_up(problem.n), uint64_t{64}), problem.n);
      blocks.m = 32;
    }
  } else if (problem.transpose_a) {
    if (has_small_operands) blocks.m = 32;
  }
}

VELTDataType choose_packed_type(product_back_end generation, VELTDataType a, VELTDataType b) {
  const VELTDataType type = a == b ? a : float32;
  return type == bfloat16 && generation != product_back_end::vxa3 ? float32 : type;
}

struct stripe_widths { uint64_t a, b; };

stripe_widths tile_stripe_widths(product_back_end generation, const gemm_problem& problem, VELTDataType packed_type) {
  const bool has_16_bit_sums = generation == product_back_end::vxa2
                                   ? is_16_bit_float(problem.c) && problem.c != bfloat16 &&
                                         !(problem.c == float16 && problem.accumulation != float16)
                                   : is_16_bit_float(problem.accumulation);
  if (has_16_bit_sums) return {128, 64};
  if (is_16_bit_float(packed_type)) return {64, 64};
  if (problem.n <= 16) return {256, 64};
  return {128, 128};
}

// Returns the widths in bytes of the stripes in which both operands are packed. An operand that is packed again has
// stripes as wide as a block. All other operands keep stripes as wide as a tile.
stripe_widths block_stripe_widths(product_back_end generation, const gemm_problem& problem, VELTDataType packed_type,
                                  stripe_widths tile) {
  const gemm_blocking blocks = choose_vxa_gemm_blocking(generation, problem, packed_type);
  const auto is_read_unpacked = [&](bool is_large, VELTDataType type) {
    return is_large && (generation != product_back_end::vxa1 || type == packed_type);
  };
  const bool is_a_stripe_tile_wide =
      problem.keep_a || (problem.transpose_a ? problem.a == float32 : is_read_unpacked(blocks.a_exceeds, problem.a));
  const bool is_b_stripe_tile_wide =
      problem.keep_b || (problem.transpose_b ? is_read_unpacked(blocks.b_exceeds, problem.b) : problem.b == float32);
  const auto stripe_width = [&](uint64_t block) { return align_up(block * get_data_size(packed_type), uint64_t{128}); };
  return {is_a_stripe_tile_wide ? tile.a : stripe_width(blocks.m),
          is_b_stripe_tile_wide ? tile.b : stripe_width(blocks.n)};
}

stripe_widths vxa2_block_stripe_widths(const gemm_problem& problem, VELTDataType packed_type,
                                       stripe_widths tile) {
  const uint64_t element_size = get_data_size(packed_type);
  const bool has_small_operands = get_operand_bytes(problem, packed_type, packed_type).packed_total <= max_packed_bytes,
             is_b_stripe_tile_wide = problem.transpose_b || problem.keep_b || problem.b == float32;
  const auto stripe_width = [&](uint64_t n) { return align_up(n * element_size, uint64_t{128}); };
  if (!problem.transpose_a || problem.keep_a)
    return {tile.a, is_b_stripe_tile_wide
                        ? tile.b
                        : stripe_width(has_small_operands ? 32 : std::min<uint64_t>(problem.n, 4096))};
  const uint64_t a_stripe_width = problem.a == float32 ? tile.a : 128;
  if (problem.transpose_b || problem.keep_b) return {a_stripe_width, tile.b};
  if (has_small_operands)
    return {a_stripe_width,
            problem.b == float32 ? tile.b : element_size * align_up(half_rounded_up(problem.n), uint64_t{64})};
  return {problem.a == float32 ? tile.a : stripe_width(std::min<uint64_t>(problem.m, 512)),
          problem.b == float32 ? tile.b : stripe_width(std::min<uint64_t>(problem.n, 4096))};
}

gemm_problem make_problem(const gemm_arguments& args) {
  return {.m = args.m, .n = args.n, .k = args.k, .transpose_a = args.transpose_a, .transpose_b = args.transpose_b,
          .a = args.a.data_type, .b = args.b.data_type, .c = args.c_type};
}

// --- ARM kernels ------------------------------------------------------------------------------------

struct arm_workspace_rule {
  const char* name;
  uint64_t element_size, padding_bytes;              // in bytes
  uint64_t min_workspace_rows;                       // Products with fewer rows need no workspace, unless they are
                                                     // transposed, scaled or accumulated.
};
constexpr arm_workspace_rule float16_kernel = {"armv8.2", 2, 48, 16}, float32_kernel = {"ARM64", 4, 96, 8},
                             mixed_kernel = {"ARM64", 4, 96, 0};

int write_workspace_size(const arm_workspace_rule& kernel, const gemm_arguments& args, uint64_t depth) {
  if (!args.workspace_size) return reject_call(kernel.name);
  const bool is_unmodified_product = !args.transpose_a && !args.transpose_b && args.alpha == 1 && args.beta == 0;
  const uint64_t bytes =
      kernel.element_size * (args.n * depth + (depth << (args.m >= 512 ? 8 : 6))) + kernel.padding_bytes;
  *args.workspace_size = (is_unmodified_product && args.m < kernel.min_workspace_rows) || bytes <= 65536 ? 0 : bytes;
  return 0;
}

int write_arm_workspace_size(const gemm_arguments& args) {
  const VELTDataType a = args.a.data_type, b = args.b.data_type, c = args.c_type,
                     bias_type = args.bias_data.data ? args.bias_type : 0;
  const uint64_t depth = args.k > 512 ? 384 : 64;
  const bool has_fp16_arithmetic = get_target_hardware(args.target).features & target_hardware::half_arithmetic;
  if (a == float16 && b == float16 && c == float16 && args.accumulation == accumulate_in_c_type &&
      has_fp16_arithmetic && (!bias_type || bias_type == float16))
    return write_workspace_size(float16_kernel, args, depth);
  if (a == float32 && b == float32 && c == float32 && (!bias_type || bias_type == float32))
    return write_workspace_size(float32_kernel, args, depth);
  return write_workspace_size(mixed_kernel, args, c == float32 || args.k < 2 * depth ? depth : 512);
}

// Stores the workspace size of a matrix product if `dimension` (m or n) is larger than `max_size`, the leading
// dimension of its operand. The product is split into slices of `max_size` and a remainder, and the larger workspace
// serves for both.
int write_max_slice_workspace_size(gemm_arguments args, uint64_t gemm_arguments::*dimension, uint64_t max_size) {
  const uint64_t size = args.*dimension, remainder = size % max_size;
  args.*dimension = max_size;
  const int status = arm64_gemm_launcher(args);
  if (status != 0 || remainder == 0) return status;
  const uint64_t full_slice_bytes = *args.workspace_size;
  args.*dimension = remainder;
  const int last_status = arm64_gemm_launcher(args);
  *args.workspace_size = std::max(full_slice_bytes, *args.workspace_size);
  return last_status;
}

}  // namespace

int arm64_gemm_launcher(const gemm_arguments& args) {
  const uint64_t a_bytes = get_data_size(args.a.data_type), b_bytes = get_data_size(args.b.data_type);
  if (args.a.interleave != 1 || args.b.interleave != 1 || a_bytes == 0 || b_bytes == 0) return -1;
  const uint64_t lda = args.a.row_bytes / a_bytes, ldb = args.b.row_bytes / b_bytes;
  if (lda == 0 || ldb == 0) return -1;
  if (args.transpose_a && args.m != 1 && lda < args.k) return -1;
  if (!args.transpose_a && args.k != 1 && lda < args.m)
    return write_max_slice_workspace_size(args, &gemm_arguments::m, lda);
  if (args.transpose_b && args.k != 1 && ldb < args.n)
    return write_max_slice_workspace_size(args, &gemm_arguments::n, ldb);
  if (!args.transpose_b && args.n != 1 && ldb < args.k) return -1;
  return write_arm_workspace_size(args);
}

gemm_blocking choose_vxa_gemm_blocking(product_back_end generation, const gemm_problem& problem,
                                       VELTDataType packed_type) {
  gemm_problem packed_problem = problem;
  const bool is_vxa3 = generation == product_back_end::vxa3;
  if (is_vxa3 && packed_problem.keep_a) packed_problem.transpose_a = false;
  if (is_vxa3 && packed_problem.keep_b) packed_problem.transpose_b = true;
  const operand_bytes bytes = get_operand_bytes(packed_problem, packed_type, packed_type);
  gemm_blocking blocks = choose_initial_blocks(packed_problem, bytes, false);
  const bool has_narrow_result = packed_problem.n <= 16 && packed_problem.accumulation == float32 &&
                                 (generation != product_back_end::vxa1 || packed_type == float32);
  adjust_blocks_to_layout(blocks, packed_problem, bytes, has_narrow_result, 64, 16);
  if (is_vxa3) {
    blocks.a_exceeds |= packed_problem.keep_a;
    blocks.b_exceeds |= packed_problem.keep_b;
  }
  return blocks;
}

gemm_packing_layout vxa_gemm_packing(product_back_end generation, const gemm_problem& problem) {
  const VELTDataType packed_type = choose_packed_type(generation, problem.a, problem.b);
  const stripe_widths tile = tile_stripe_widths(generation, problem, packed_type);
  const stripe_widths widths = generation == product_back_end::vxa2
                                   ? vxa2_block_stripe_widths(problem, packed_type, tile)
                                   : block_stripe_widths(generation, problem, packed_type, tile);
  const uint32_t alignment = generation == product_back_end::vxa1 ? 64 : 128;
  return {{packed_type, widths.a, alignment, 1}, {packed_type, widths.b, alignment, 1}};
}

int vxa_gemm(product_back_end generation, const gemm_arguments& args) {
  if (args.a.row_bytes < 64 || args.b.row_bytes < 64) return arm64_gemm_launcher(args);
  const bool accumulates_in_c_type = args.accumulation == accumulate_in_c_type,
             is_vxa1 = generation == product_back_end::vxa1;
  gemm_problem problem = make_problem(args);
  if (generation == product_back_end::vxa3)
    problem.accumulation = accumulates_in_c_type && problem.c != bfloat16 ? problem.c : float32;
  else
    problem.accumulation =
        problem.c == bfloat16 || (problem.c == float16 && !accumulates_in_c_type) ? float32 : problem.c;

  gemm_problem packing_problem = problem;
  if (generation == product_back_end::vxa2) packing_problem.accumulation = accumulates_in_c_type ? problem.c : float32;
  const gemm_packing_layout packed_layout = vxa_gemm_packing(generation, packing_problem);
  const gemm_blocking blocks = choose_vxa_gemm_blocking(generation, problem, packed_layout.a.data_type);
  if (!args.workspace_size) {
    return reject_call(is_vxa1 ? "ZEK1" : generation == product_back_end::vxa2 ? "ZEK2" : "ZEK3");
  }
  uint64_t bytes = 0;
  if (blocks.a_exceeds || problem.a != packed_layout.a.data_type || problem.transpose_a)
    bytes += packed_block_bytes(packed_layout.a, blocks.m, blocks.k);
  if (blocks.b_exceeds || problem.b != packed_layout.b.data_type || !problem.transpose_b)
    bytes += packed_block_bytes(packed_layout.b, blocks.n, blocks.k);
  const bool needs_fp32_sums = is_vxa1 && problem.c == float32 && packed_layout.a.data_type != float32 &&
                               !(args.beta == 0 && blocks.k >= problem.k);
  if (generation != product_back_end::vxa3 && (problem.accumulation != problem.c || needs_fp32_sums))
    bytes += align_up(blocks.m * 4, uint64_t{128}) * blocks.n;
  if (is_vxa1 && args.bias_type != 0 && args.bias_type != packed_layout.a.data_type)
    bytes += align_up(problem.m * 4, uint64_t{args.bias_type == float32 ? 128u : 64u});
  *args.workspace_size = bytes;
  return 0;
}

gemm_packing_layout sme2_gemm_packing(VELTDataType a, VELTDataType b, uint64_t m, uint64_t n) {
  const bool is_tall = m > 32 && n <= 16;
  const auto make_storage_info = [](VELTDataType type, uint64_t elements) {
    return type == float32 ? StorageInfo{type, elements * 4, 128, 1} : StorageInfo{type, elements * 2, 256, 2};
  };
  return {make_storage_info(a, is_tall ? 64 : 32), make_storage_info(b, is_tall ? 16 : 32)};
}

int sme2_gemm(const gemm_arguments& args) {
  if (!args.workspace_size) return reject_call("SME2");
  const gemm_problem problem = make_problem(args);
  const gemm_packing_layout packed_layout = sme2_gemm_packing(problem.a, problem.b, problem.m, problem.n);
  const operand_bytes operand_sizes = get_operand_bytes(problem, problem.a, problem.b);
  gemm_blocking blocks = choose_initial_blocks(problem, operand_sizes, true);
  adjust_blocks_to_layout(blocks, problem, operand_sizes, problem.m > 32 && problem.n <= 16, blocks.m, blocks.n);
  const auto has_different_layout = [](const StorageInfo& storage, const StorageInfo& other) {
    return storage.row_bytes != other.row_bytes || storage.interleave != other.interleave ||
           storage.alignment != other.alignment;
  };
  uint64_t bytes = 0;
  if (problem.transpose_a || (blocks.a_exceeds && has_different_layout(args.a, packed_layout.a)))
    bytes += packed_block_bytes(packed_layout.a, blocks.m, blocks.k);
  if (!problem.transpose_b || (blocks.b_exceeds && has_different_layout(args.b, packed_layout.b)))
    bytes += packed_block_bytes(packed_layout.b, blocks.n, blocks.k);
  *args.workspace_size = bytes;
  return 0;
}

}  // namespace velt
