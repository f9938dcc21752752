#include "ops/matmul/devices/gemm.h"

#include "foundation/layout.h"
#include "foundation/message.h"
#include "foundation/target.h"

#include <algorithm>

namespace velt {
namespace {

constexpr VELTDataType float16 = VELTDataTypeFloat16, float32 = VELTDataTypeFloat32, bfloat16 = VELTDataTypeBFloat16;
constexpr uint64_t one_operand = 0x500000, both_operands = 0x800000;         // bytes that stay as they are
constexpr uint32_t sums_as_result = 3;                                       // accumulation mode

constexpr bool is_16_bit(VELTDataType type) { return (type & 0x7ff8) == 0x10; }
constexpr uint64_t half_up(uint64_t x) { return x / 2 + x % 2; }

int refuse_product(const char* kernel) {
  return refuse("Attempted to invoke %s kernel on unsupported hardware", kernel);
}

uint64_t block_bytes(const StorageInfo& packed, uint64_t rows, uint64_t depth) {
  return striped_storage_bytes(packed, rows, depth).value_or(0);
}

struct sizes {
  uint64_t a, b, packed;
  bool exceeds_a() const { return a > one_operand; }
  bool exceeds_b() const { return b > one_operand; }
};

sizes sizes_of(const gemm_problem& p, VELTDataType packed_a, VELTDataType packed_b) {
  return {get_data_size(p.a) * p.m * p.k, get_data_size(p.b) * p.k * p.n,
          get_data_size(packed_a) * p.m * p.k + get_data_size(packed_b) * p.k * p.n};
}

// Where the rules of all generations begin, and what the plainest order of operands allows.
gemm_blocking first_blocks(const gemm_problem& p, const sizes& size, bool even_depth) {
  gemm_blocking blocks{size.exceeds_a(), size.exceeds_b(), std::min<uint64_t>(p.m, 512), std::min<uint64_t>(p.n, 4096),
                       p.k < 1024 ? p.k : half_up(p.k)};
  if (even_depth && blocks.k < p.k) blocks.k = align_up(blocks.k, uint64_t{2});
  blocks.k = std::min<uint64_t>(blocks.k, 4096);
  if (!size.exceeds_a() && !size.exceeds_b() && p.transpose_b && !p.transpose_a) {
    blocks.m = p.m;
    blocks.n = p.n;
    blocks.k = p.k;
  }
  return blocks;
}

// `is_narrow`: few columns have blocks of their own, which the caller gives.
void cut_by_order(gemm_blocking& blocks, const gemm_problem& p, const sizes& size, bool is_narrow, uint64_t narrow_m,
                  uint64_t narrow_n) {
  const bool fits = size.packed <= both_operands;
  if (!p.transpose_a && !p.transpose_b) {
    if (fits) blocks.n = 32;
  } else if (p.transpose_a && !p.transpose_b) {
    if (is_narrow) {
      blocks.m = narrow_m;
      blocks.n = narrow_n;
    } else if (p.m <= 64 && p.n <= 64) {
      blocks.m = blocks.n = 32;
    } else if (fits) {
      blocks.n = std::min(align_up(half_up(p.n), uint64_t{64}), p.n);
      blocks.m = 32;
    }
  } else if (p.transpose_a) {
    if (fits) blocks.m = 32;
  }
}

VELTDataType packed_type_of(product_back_end generation, VELTDataType a, VELTDataType b) {
  const VELTDataType type = a == b ? a : float32;
  return type == bfloat16 && generation != product_back_end::vxa3 ? float32 : type;
}

struct tile_lines { uint64_t a, b; };

tile_lines tiles_of(product_back_end generation, const gemm_problem& p, VELTDataType packed) {
  const bool has_short_sums = generation == product_back_end::vxa2
                                  ? is_16_bit(p.c) && p.c != bfloat16 && !(p.c == float16 && p.accumulation != float16)
                                  : is_16_bit(p.accumulation);
  if (has_short_sums) return {128, 64};
  if (is_16_bit(packed)) return {64, 64};
  if (p.n <= 16) return {256, 64};
  return {128, 128};
}

// Lines of whole blocks instead of tiles, where an operand is packed anew.
tile_lines widened(product_back_end generation, const gemm_problem& p, VELTDataType packed, tile_lines tile) {
  const gemm_blocking blocks = vxa_gemm_layout(generation, p, packed);
  const auto stays = [&](bool exceeds, VELTDataType type) {
    return exceeds && (generation != product_back_end::vxa1 || type == packed);
  };
  const bool keeps_a = p.keep_a || (p.transpose_a ? p.a == float32 : stays(blocks.a_exceeds, p.a));
  const bool keeps_b = p.keep_b || (p.transpose_b ? stays(blocks.b_exceeds, p.b) : p.b == float32);
  const auto line = [&](uint64_t block) { return align_up(block * get_data_size(packed), uint64_t{128}); };
  return {keeps_a ? tile.a : line(blocks.m), keeps_b ? tile.b : line(blocks.n)};
}

tile_lines widened_for_vxa2(const gemm_problem& p, VELTDataType packed, tile_lines tile) {
  const uint64_t size = get_data_size(packed);
  const bool fits = sizes_of(p, packed, packed).packed <= both_operands,
             keeps_b = p.transpose_b || p.keep_b || p.b == float32;
  const auto line = [&](uint64_t n) { return align_up(n * size, uint64_t{128}); };
  if (!p.transpose_a || p.keep_a) return {tile.a, keeps_b ? tile.b : line(fits ? 32 : std::min<uint64_t>(p.n, 4096))};
  const uint64_t plain_a = p.a == float32 ? tile.a : 128;
  if (p.transpose_b || p.keep_b) return {plain_a, tile.b};
  if (fits) return {plain_a, p.b == float32 ? tile.b : size * align_up(half_up(p.n), uint64_t{64})};
  return {p.a == float32 ? tile.a : line(std::min<uint64_t>(p.m, 512)),
          p.b == float32 ? tile.b : line(std::min<uint64_t>(p.n, 4096))};
}

gemm_problem problem_of(const gemm_arguments& g) {
  return {.m = g.m, .n = g.n, .k = g.k, .transpose_a = g.transpose_a, .transpose_b = g.transpose_b,
          .a = g.a.data_type, .b = g.b.data_type, .c = g.c_type};
}

// --- ARM kernels ------------------------------------------------------------------------------------

struct arm_kernel {
  const char* name;
  uint64_t element, slack;                           // bytes
  uint64_t least_rows;                               // fewer rows of plain operands need no workspace
};
constexpr arm_kernel float16_kernel = {"armv8.2", 2, 48, 16}, float32_kernel = {"ARM64", 4, 96, 8},
                     mixed_kernel = {"ARM64", 4, 96, 0};

int run(const arm_kernel& kernel, const gemm_arguments& g, uint64_t depth) {
  if (!g.workspace_size) return refuse_product(kernel.name);
  const bool is_plain = !g.transpose_a && !g.transpose_b && g.alpha == 1 && g.beta == 0;
  const uint64_t bytes = kernel.element * (g.n * depth + (depth << (g.m >= 512 ? 8 : 6))) + kernel.slack;
  *g.workspace_size = (is_plain && g.m < kernel.least_rows) || bytes <= 65536 ? 0 : bytes;
  return 0;
}

int run_arm_kernel(const gemm_arguments& g) {
  const VELTDataType a = g.a.data_type, b = g.b.data_type, c = g.c_type, bias = g.bias_data.data ? g.bias_type : 0;
  const uint64_t depth = g.k > 512 ? 384 : 64;
  const bool has_half_arithmetic = get_target_hardware(g.target).features & target_hardware::full_record;
  if (a == float16 && b == float16 && c == float16 && g.accumulation == sums_as_result && has_half_arithmetic &&
      (!bias || bias == float16))
    return run(float16_kernel, g, depth);
  if (a == float32 && b == float32 && c == float32 && (!bias || bias == float32)) return run(float32_kernel, g, depth);
  return run(mixed_kernel, g, c == float32 || g.k < 2 * depth ? depth : 512);
}

// A dimension that is longer than a line is cut at the lines' ends. All pieces but the last are alike, and the
// largest answer counts.
int run_in_pieces(gemm_arguments g, uint64_t gemm_arguments::*dimension, uint64_t line) {
  const uint64_t whole = g.*dimension, rest = whole % line;
  g.*dimension = line;
  const int status = arm64_gemm_launcher(g);
  if (status != 0 || rest == 0) return status;
  const uint64_t first = *g.workspace_size;
  g.*dimension = rest;
  const int last_status = arm64_gemm_launcher(g);
  *g.workspace_size = std::max(first, *g.workspace_size);
  return last_status;
}

}  // namespace

int arm64_gemm_launcher(const gemm_arguments& g) {
  const uint64_t a_bytes = get_data_size(g.a.data_type), b_bytes = get_data_size(g.b.data_type);
  if (g.a.interleave != 1 || g.b.interleave != 1 || a_bytes == 0 || b_bytes == 0) return -1;
  const uint64_t lda = g.a.row_bytes / a_bytes, ldb = g.b.row_bytes / b_bytes;
  if (lda == 0 || ldb == 0) return -1;
  if (g.transpose_a && g.m != 1 && lda < g.k) return -1;
  if (!g.transpose_a && g.k != 1 && lda < g.m) return run_in_pieces(g, &gemm_arguments::m, lda);
  if (g.transpose_b && g.k != 1 && ldb < g.n) return run_in_pieces(g, &gemm_arguments::n, ldb);
  if (!g.transpose_b && g.n != 1 && ldb < g.k) return -1;
  return run_arm_kernel(g);
}

gemm_blocking vxa_gemm_layout(product_back_end generation, const gemm_problem& problem, VELTDataType packed_type) {
  gemm_problem p = problem;
  const bool is_third = generation == product_back_end::vxa3;
  if (is_third && p.keep_a) p.transpose_a = false;
  if (is_third && p.keep_b) p.transpose_b = true;
  const sizes size = sizes_of(p, packed_type, packed_type);
  gemm_blocking blocks = first_blocks(p, size, false);
  const bool is_narrow =
      p.n <= 16 && p.accumulation == float32 && (generation != product_back_end::vxa1 || packed_type == float32);
  cut_by_order(blocks, p, size, is_narrow, 64, 16);
  if (is_third) {
    blocks.a_exceeds |= p.keep_a;
    blocks.b_exceeds |= p.keep_b;
  }
  return blocks;
}

gemm_packing_layout vxa_gemm_packing(product_back_end generation, const gemm_problem& problem) {
  const VELTDataType packed = packed_type_of(generation, problem.a, problem.b);
  const tile_lines tile = tiles_of(generation, problem, packed);
  const tile_lines line = generation == product_back_end::vxa2 ? widened_for_vxa2(problem, packed, tile)
                                                             : widened(generation, problem, packed, tile);
  const uint32_t alignment = generation == product_back_end::vxa1 ? 64 : 128;
  return {{packed, line.a, alignment, 1}, {packed, line.b, alignment, 1}};
}

int vxa_gemm(product_back_end generation, const gemm_arguments& g) {
  if (g.a.row_bytes < 64 || g.b.row_bytes < 64) return arm64_gemm_launcher(g);
  const bool sums_like_c = g.accumulation == sums_as_result, is_first = generation == product_back_end::vxa1;
  gemm_problem p = problem_of(g);
  if (generation == product_back_end::vxa3) p.accumulation = sums_like_c && p.c != bfloat16 ? p.c : float32;
  else p.accumulation = p.c == bfloat16 || (p.c == float16 && !sums_like_c) ? float32 : p.c;

  gemm_problem packing = p;
  if (generation == product_back_end::vxa2) packing.accumulation = sums_like_c ? p.c : float32;
  const gemm_packing_layout packed = vxa_gemm_packing(generation, packing);
  const gemm_blocking blocks = vxa_gemm_layout(generation, p, packed.a.data_type);
  if (!g.workspace_size) {
    return refuse_product(is_first ? "ZEK1" : generation == product_back_end::vxa2 ? "ZEK2" : "ZEK3");
  }
  uint64_t bytes = 0;
  if (blocks.a_exceeds || p.a != packed.a.data_type || p.transpose_a)
    bytes += block_bytes(packed.a, blocks.m, blocks.k);
  if (blocks.b_exceeds || p.b != packed.b.data_type || !p.transpose_b)
    bytes += block_bytes(packed.b, blocks.n, blocks.k);
  const bool collects_fp32 =
      is_first && p.c == float32 && packed.a.data_type != float32 && !(g.beta == 0 && blocks.k >= p.k);
  if (generation != product_back_end::vxa3 && (p.accumulation != p.c || collects_fp32))
    bytes += align_up(blocks.m * 4, uint64_t{128}) * blocks.n;
  if (is_first && g.bias_type != 0 && g.bias_type != packed.a.data_type)
    bytes += align_up(p.m * 4, uint64_t{g.bias_type == float32 ? 128u : 64u});
  *g.workspace_size = bytes;
  return 0;
}

gemm_packing_layout sme2_gemm_packing(VELTDataType a, VELTDataType b, uint64_t m, uint64_t n) {
  const bool is_tall = m > 32 && n <= 16;
  const auto operand = [](VELTDataType type, uint64_t elements) {
    return type == float32 ? StorageInfo{type, elements * 4, 128, 1} : StorageInfo{type, elements * 2, 256, 2};
  };
  return {operand(a, is_tall ? 64 : 32), operand(b, is_tall ? 16 : 32)};
}

int sme2_gemm(const gemm_arguments& g) {
  if (!g.workspace_size) return refuse_product("SME2");
  const gemm_problem p = problem_of(g);
  const gemm_packing_layout packed = sme2_gemm_packing(p.a, p.b, p.m, p.n);
  const sizes size = sizes_of(p, p.a, p.b);
  gemm_blocking blocks = first_blocks(p, size, true);
  cut_by_order(blocks, p, size, p.m > 32 && p.n <= 16, blocks.m, blocks.n);
  const auto differs = [](const StorageInfo& own, const StorageInfo& other) {
    return own.row_bytes != other.row_bytes || own.interleave != other.interleave || own.alignment != other.alignment;
  };
  uint64_t bytes = 0;
  if (p.transpose_a || (blocks.a_exceeds && differs(g.a, packed.a))) bytes += block_bytes(packed.a, blocks.m, blocks.k);
  if (!p.transpose_b || (blocks.b_exceeds && differs(g.b, packed.b)))
    bytes += block_bytes(packed.b, blocks.n, blocks.k);
  *g.workspace_size = bytes;
  return 0;
}

}  // namespace velt
