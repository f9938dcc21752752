#include "ops/matmul/devices/gemm.h"

#include "foundation/layout.h"
#include "foundation/message.h"
#include "foundation/target.h"

#include <algorithm>
#include <optional>

namespace velt {
namespace {

// Matrices are column-major: a is M x K and b is K x N, or the other way round if they are transposed. An operand can
// be read in place if its values are contiguous along m or n: a if it isn't transposed, b if it is. Other operands are
// packed first, block by block.

constexpr VELTDataType float16 = VELTDataTypeFloat16, float32 = VELTDataTypeFloat32, bfloat16 = VELTDataTypeBFloat16;
// Limits in bytes. An operand above `max_operand_bytes` is packed block by block. Blocks are larger if both packed
// operands together exceed `max_packed_bytes`.
constexpr uint64_t max_operand_bytes = 0x500000, max_packed_bytes = 0x800000;
// Sizes in elements of the blocks that a product is split into.
constexpr uint64_t min_block_size = 32, max_block_m = 512, max_block_n = 4096, max_block_k = 4096;

constexpr bool is_16_bit_float(VELTDataType type) { return type == float16 || type == bfloat16; }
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
  const uint64_t a_elements = problem.m * problem.k, b_elements = problem.k * problem.n;
  return {.a = get_data_size(problem.a) * a_elements,
          .b = get_data_size(problem.b) * b_elements,
          .packed_total = get_data_size(packed_a) * a_elements + get_data_size(packed_b) * b_elements};
}

// Returns the default size of the blocks that a matrix product (m x k) * (k x n) is split into, before
// `adjust_blocks_to_layout` changes it. `a_exceeds` and `b_exceeds` tell whether an operand is too large to be read in
// place. Matrices are column-major, so without packing, a mustn't be transposed, and b must be. If k is split, blocks
// get a multiple of `k_alignment`.
gemm_blocking choose_initial_blocks(const gemm_problem& problem, const operand_bytes& bytes, uint64_t k_alignment) {
  gemm_blocking blocks{.a_exceeds = bytes.is_a_large(), .b_exceeds = bytes.is_b_large()};
  const bool has_small_operands = !bytes.is_a_large() && !bytes.is_b_large();
  const bool can_read_both_in_place = problem.transpose_b && !problem.transpose_a;
  if (has_small_operands && can_read_both_in_place) {
    blocks.m = problem.m;                          // a single block
    blocks.n = problem.n;
    blocks.k = problem.k;
    return blocks;
  }
  constexpr uint64_t min_split_k = 1024;
  const bool is_k_split = problem.k >= min_split_k;
  const uint64_t block_k = is_k_split ? align_up(half_rounded_up(problem.k), k_alignment) : problem.k;
  blocks.m = std::min(problem.m, max_block_m);
  blocks.n = std::min(problem.n, max_block_n);
  blocks.k = std::min(block_k, max_block_k);
  return blocks;
}

struct block_size { uint64_t m, n; };

// Changes the size of the blocks that a matrix product is split into, depending on which operands must be packed
// because of their layout: a if it is transposed, and b if it isn't. The sizes are those of the device's kernels: they
// can't be measured here, and compiled graphs depend on them. `narrow_block` is the size of the blocks for a result
// with few columns. It is nullopt for other results.
void adjust_blocks_to_layout(gemm_blocking& blocks, const gemm_problem& problem, const operand_bytes& bytes,
                             const std::optional<block_size>& narrow_block) {
  const bool has_small_operands = bytes.packed_total <= max_packed_bytes;
  if (!problem.transpose_a) {                    // at most b must be packed
    if (!problem.transpose_b && has_small_operands) blocks.n = min_block_size;
    return;
  }
  if (problem.transpose_b) {                     // only a must be packed
    if (has_small_operands) blocks.m = min_block_size;
    return;
  }
  // Both operands must be packed.
  if (narrow_block) {
    blocks.m = narrow_block->m;
    blocks.n = narrow_block->n;
  } else if (problem.m <= 64 && problem.n <= 64) {
    blocks.m = min_block_size;
    blocks.n = min_block_size;
  } else if (has_small_operands) {
    blocks.m = min_block_size;
    blocks.n = std::min(align_up(half_rounded_up(problem.n), uint64_t{64}), problem.n);
  }
}

VELTDataType choose_packed_type(product_back_end generation, VELTDataType a, VELTDataType b) {
  if (a != b) return float32;
  const bool supports_bf16 = generation == product_back_end::vxa3;
  return a == bfloat16 && !supports_bf16 ? float32 : a;
}

// The widths in bytes of the stripes in which both operands are packed.
struct stripe_widths { uint64_t a, b; };

stripe_widths tile_stripe_widths(product_back_end generation, const gemm_problem& problem, VELTDataType packed_type) {
  const bool has_16_bit_sums = generation == product_back_end::vxa2
                                   ? problem.c == float16 && problem.accumulation == float16
                                   : is_16_bit_float(problem.accumulation);
  if (has_16_bit_sums) return {.a = 128, .b = 64};
  if (is_16_bit_float(packed_type)) return {.a = 64, .b = 64};
  if (problem.n <= 16) return {.a = 256, .b = 64};
  return {.a = 128, .b = 128};
}

uint64_t block_stripe_width(uint64_t elements, VELTDataType packed_type) {
  return align_up(elements * get_data_size(packed_type), uint64_t{128});
}

// Returns the stripe widths for the first and the third generation of the VXA, a matrix accelerator. Packed operands
// are split into stripes: ranges of adjacent columns that are stored one after the other. Constants (`keep_a`,
// `keep_b`) are packed when the model is compiled, in stripes as wide as a tile. The device's kernels pack other
// operands at run time. The stripes that they expect depend on the dimension along which the operand's values are
// adjacent. Matrices are column-major, so this is k for a transposed a, and for a b that isn't transposed:
//
//   adjacent along k        fp32: as wide as a tile; 16-bit types: as wide as a block
//   adjacent along m or n   small enough to be read in place: as wide as a block; larger: as wide as a tile, or as a
//                           block if the first generation converts the type
stripe_widths choose_stripe_widths(product_back_end generation, const gemm_problem& problem, VELTDataType packed_type,
                                   stripe_widths tile) {
  const gemm_blocking blocks = choose_vxa_gemm_blocking(generation, problem, packed_type);
  const auto is_packed_in_blocks = [&](VELTDataType type, bool is_adjacent_along_m_or_n, bool is_too_large_in_place) {
    if (!is_adjacent_along_m_or_n) return type != float32;
    const bool converts_blocks = generation == product_back_end::vxa1 && type != packed_type;
    return !is_too_large_in_place || converts_blocks;
  };
  // `a_exceeds` and `b_exceeds` mean that the operand is too large to be read in place.
  const bool has_a_blocks = is_packed_in_blocks(problem.a, !problem.transpose_a, blocks.a_exceeds);
  const bool has_b_blocks = is_packed_in_blocks(problem.b, problem.transpose_b, blocks.b_exceeds);
  stripe_widths widths = tile;
  if (has_a_blocks && !problem.keep_a) widths.a = block_stripe_width(blocks.m, packed_type);
  if (has_b_blocks && !problem.keep_b) widths.b = block_stripe_width(blocks.n, packed_type);
  return widths;
}

// Return the stripe width of an operand for the second generation of the VXA. Stripes are as wide as a tile, unless the
// operand has 16-bit elements and is packed at run time. `has_small_operands` means that both packed operands together
// have at most `max_packed_bytes` bytes.
uint64_t choose_vxa2_a_stripe_width(const gemm_problem& problem, VELTDataType packed_type, bool has_small_operands,
                                    uint64_t tile_width) {
  if (!problem.transpose_a || problem.keep_a || problem.a == float32) return tile_width;
  if (has_small_operands || problem.transpose_b || problem.keep_b) return 128;
  return block_stripe_width(std::min(problem.m, max_block_m), packed_type);
}
uint64_t choose_vxa2_b_stripe_width(const gemm_problem& problem, VELTDataType packed_type, bool has_small_operands,
                                    uint64_t tile_width) {
  if (problem.transpose_b || problem.keep_b || problem.b == float32) return tile_width;
  if (!has_small_operands) return block_stripe_width(std::min(problem.n, max_block_n), packed_type);
  const bool is_a_packed = problem.transpose_a && !problem.keep_a;
  if (!is_a_packed) return block_stripe_width(min_block_size, packed_type);
  return get_data_size(packed_type) * align_up(half_rounded_up(problem.n), uint64_t{64});
}

stripe_widths choose_vxa2_stripe_widths(const gemm_problem& problem, VELTDataType packed_type, stripe_widths tile) {
  const bool has_small_operands = get_operand_bytes(problem, packed_type, packed_type).packed_total <= max_packed_bytes;
  return {.a = choose_vxa2_a_stripe_width(problem, packed_type, has_small_operands, tile.a),
          .b = choose_vxa2_b_stripe_width(problem, packed_type, has_small_operands, tile.b)};
}

gemm_problem make_problem(const gemm_arguments& args) {
  return {.m = args.m,
          .n = args.n,
          .k = args.k,
          .transpose_a = args.transpose_a,
          .transpose_b = args.transpose_b,
          .a = args.a.data_type,
          .b = args.b.data_type,
          .c = args.c_type};
}

// --- ARM kernels ------------------------------------------------------------------------------------

struct arm_workspace_rule {
  const char* name;
  uint64_t element_size, padding_bytes;              // in bytes
  uint64_t min_workspace_rows;                       // Products with fewer rows need no workspace, unless they are
                                                     // transposed, scaled or accumulated.
};
constexpr arm_workspace_rule float16_kernel{
    .name = "armv8.2", .element_size = 2, .padding_bytes = 48, .min_workspace_rows = 16};
constexpr arm_workspace_rule float32_kernel{
    .name = "ARM64", .element_size = 4, .padding_bytes = 96, .min_workspace_rows = 8};
constexpr arm_workspace_rule mixed_kernel{
    .name = "ARM64", .element_size = 4, .padding_bytes = 96, .min_workspace_rows = 0};

// Stores the size of a workspace with n + 64 rows of `depth` elements, or n + 256 rows if m is large.
int write_workspace_size(const arm_workspace_rule& kernel, const gemm_arguments& args, uint64_t depth) {
  constexpr uint64_t max_ignored_bytes = 65536;      // smaller workspaces count as 0
  if (!args.workspace_size) return reject_call(kernel.name);
  const bool is_unmodified_product = !args.transpose_a && !args.transpose_b && args.alpha == 1 && args.beta == 0;
  const bool reads_operands_in_place = is_unmodified_product && args.m < kernel.min_workspace_rows;
  const uint64_t additional_rows = args.m >= 512 ? 256 : 64;
  const uint64_t bytes = kernel.element_size * (args.n + additional_rows) * depth + kernel.padding_bytes;
  *args.workspace_size = reads_operands_in_place || bytes <= max_ignored_bytes ? 0 : bytes;
  return 0;
}

// Chooses the kernel for the types of a product, and stores the size of its workspace. The kernel packs its operands in
// blocks, whose depth (number of elements along k) depends on k.
int write_arm_workspace_size(const gemm_arguments& args) {
  const VELTDataType bias_type = args.bias_data.data ? args.bias_type : no_data_type;
  const auto are_all_of_type = [&](VELTDataType type) {
    return args.a.data_type == type && args.b.data_type == type && args.c_type == type &&
           (bias_type == no_data_type || bias_type == type);
  };
  // The depths are those of the device's kernels. Compiled graphs contain the sizes that result from them.
  constexpr uint64_t max_k_of_shallow_blocks = 512;
  const uint64_t depth = args.k > max_k_of_shallow_blocks ? 384 : 64;
  const bool has_fp16_arithmetic = get_target_hardware(args.target).features & target_hardware::half_arithmetic;
  if (are_all_of_type(float16) && args.allows_fp16_sums && has_fp16_arithmetic)
    return write_workspace_size(float16_kernel, args, depth);
  if (are_all_of_type(float32)) return write_workspace_size(float32_kernel, args, depth);
  const bool has_deep_blocks = args.c_type != float32 && args.k >= 2 * depth;
  return write_workspace_size(mixed_kernel, args, has_deep_blocks ? 512 : depth);
}

// Stores the workspace size of a matrix product if `dimension` (m or n) is larger than `max_size`, the leading
// dimension of its operand. The product is split into slices of `max_size` and a remainder, and the larger workspace
// serves for both.
int write_max_slice_workspace_size(gemm_arguments args, uint64_t gemm_arguments::*dimension, uint64_t max_size) {
  const uint64_t remainder = args.*dimension % max_size;
  args.*dimension = max_size;
  const int full_slice_status = arm64_gemm_launcher(args);
  if (full_slice_status != 0 || remainder == 0) return full_slice_status;
  const uint64_t full_slice_bytes = *args.workspace_size;
  args.*dimension = remainder;
  const int remainder_status = arm64_gemm_launcher(args);
  *args.workspace_size = std::max(full_slice_bytes, *args.workspace_size);
  return remainder_status;
}

// Returns the type in which the VXA sums products.
VELTDataType choose_accumulation_type(const gemm_arguments& args) {
  return args.c_type == float16 && args.allows_fp16_sums ? float16 : float32;
}

}  // namespace

// Stores the size of the workspace that an ARM processor needs for a product. Only this size is computed here, for
// models that are compiled for such a processor.
int arm64_gemm_launcher(const gemm_arguments& args) {
  const uint64_t a_bytes = get_data_size(args.a.data_type), b_bytes = get_data_size(args.b.data_type);
  if (args.a.interleave != 1 || args.b.interleave != 1 || a_bytes == 0 || b_bytes == 0) return -1;
  const uint64_t lda = args.a.row_bytes / a_bytes, ldb = args.b.row_bytes / b_bytes;
  if (lda == 0 || ldb == 0) return -1;

  // A leading dimension must be at least as long as a column, unless the matrix only has one. If columns along m or n
  // are longer, the processor computes ranges of rows or columns of the result one after another ("slices"). Columns
  // along k can't be split like this, since each result is a sum over all of k.
  if (args.transpose_a && args.m != 1 && lda < args.k) return -1;
  if (!args.transpose_a && args.k != 1 && lda < args.m)
    return write_max_slice_workspace_size(args, &gemm_arguments::m, lda);
  if (args.transpose_b && args.k != 1 && ldb < args.n)
    return write_max_slice_workspace_size(args, &gemm_arguments::n, ldb);
  if (!args.transpose_b && args.n != 1 && ldb < args.k) return -1;
  return write_arm_workspace_size(args);
}

// Returns the size of the blocks that the VXA, a matrix accelerator, splits a product into. In the result, `a_exceeds`
// and `b_exceeds` mean that the operand exceeds the size up to which it is read in place, so that it is packed block by
// block. They are also set for constants that are already packed: their layout has the same stripes.
gemm_blocking choose_vxa_gemm_blocking(product_back_end generation, const gemm_problem& problem,
                                       VELTDataType packed_type) {
  // The third generation reads constant operands in the packed layout, whatever their original layout was.
  const bool is_a_prepacked = generation == product_back_end::vxa3 && problem.keep_a;
  const bool is_b_prepacked = generation == product_back_end::vxa3 && problem.keep_b;
  gemm_problem packed_problem = problem;
  if (is_a_prepacked) packed_problem.transpose_a = false;
  if (is_b_prepacked) packed_problem.transpose_b = true;

  const operand_bytes bytes = get_operand_bytes(packed_problem, packed_type, packed_type);
  constexpr uint64_t k_alignment = 1;
  gemm_blocking blocks = choose_initial_blocks(packed_problem, bytes, k_alignment);
  const bool supports_narrow_blocks = generation != product_back_end::vxa1 || packed_type == float32;
  const bool has_narrow_result = packed_problem.n <= 16 && packed_problem.accumulation == float32;
  // Results with few columns are computed in blocks that are as large as a narrow fp32 tile.
  std::optional<block_size> narrow_block;
  if (has_narrow_result && supports_narrow_blocks) narrow_block = {.m = 64, .n = 16};
  adjust_blocks_to_layout(blocks, packed_problem, bytes, narrow_block);
  blocks.a_exceeds |= is_a_prepacked;
  blocks.b_exceeds |= is_b_prepacked;
  return blocks;
}

gemm_packing_layout vxa_gemm_packing(product_back_end generation, const gemm_problem& problem) {
  const VELTDataType packed_type = choose_packed_type(generation, problem.a, problem.b);
  const stripe_widths tile = tile_stripe_widths(generation, problem, packed_type);
  const stripe_widths widths = generation == product_back_end::vxa2
                                   ? choose_vxa2_stripe_widths(problem, packed_type, tile)
                                   : choose_stripe_widths(generation, problem, packed_type, tile);
  const uint32_t alignment = generation == product_back_end::vxa1 ? 64 : 128;
  return {.a = {.data_type = packed_type, .row_bytes = widths.a, .alignment = alignment},
          .b = {.data_type = packed_type, .row_bytes = widths.b, .alignment = alignment}};
}

static const char* vxa_message_name(product_back_end generation) {
  switch (generation) {
    case product_back_end::vxa1: return "ZEK1";
    case product_back_end::vxa2: return "ZEK2";
    default: return "ZEK3";
  }
}

// Returns the size in bytes of the buffers for a packed block of each operand. Operands that are read in place need
// none.
static uint64_t packed_operand_bytes(const gemm_problem& problem, const gemm_packing_layout& packed,
                                     const gemm_blocking& blocks) {
  const bool packs_a = blocks.a_exceeds || problem.a != packed.a.data_type || problem.transpose_a;
  const bool packs_b = blocks.b_exceeds || problem.b != packed.b.data_type || !problem.transpose_b;
  uint64_t bytes = 0;
  if (packs_a) bytes += packed_block_bytes(packed.a, blocks.m, blocks.k);
  if (packs_b) bytes += packed_block_bytes(packed.b, blocks.n, blocks.k);
  return bytes;
}

// Returns the size in bytes of the buffer for the sums of a block, or 0 if the result can hold them. In the first
// generation, it can't hold the partial sums of 16-bit products.
static uint64_t sum_buffer_bytes(product_back_end generation, const gemm_problem& problem, VELTDataType packed_type,
                                 const gemm_blocking& blocks, bool accumulates) {
  const bool has_partial_sums = accumulates || blocks.k < problem.k;
  const bool needs_vxa1_sums = generation == product_back_end::vxa1 && problem.c == float32 &&
                               packed_type != float32 && has_partial_sums;
  const bool needs_converted_sums = generation != product_back_end::vxa3 && problem.accumulation != problem.c;
  if (!needs_converted_sums && !needs_vxa1_sums) return 0;
  return align_up(blocks.m * sizeof(float), uint64_t{128}) * blocks.n;
}

// Returns the size in bytes of the buffer for a bias that must be converted. Only the first generation needs it.
static uint64_t bias_buffer_bytes(product_back_end generation, const gemm_arguments& args, VELTDataType packed_type) {
  const bool needs_converted_bias =
      generation == product_back_end::vxa1 && args.bias_type != no_data_type && args.bias_type != packed_type;
  if (!needs_converted_bias) return 0;
  const uint64_t alignment = args.bias_type == float32 ? 128 : 64;
  return align_up(args.m * sizeof(float), alignment);
}

// Stores the size of the workspace that the VXA, a matrix accelerator of some devices, needs for a product. Only this
// size is computed here, for models that are compiled for such a device. Its ARM processor computes products with short
// rows, which the VXA doesn't support.
int vxa_gemm(product_back_end generation, const gemm_arguments& args) {
  constexpr uint64_t min_row_bytes = 64;
  if (args.a.row_bytes < min_row_bytes || args.b.row_bytes < min_row_bytes) return arm64_gemm_launcher(args);
  if (!args.workspace_size) return reject_call(vxa_message_name(generation));

  gemm_problem problem = make_problem(args);
  problem.accumulation = choose_accumulation_type(args);
  const gemm_packing_layout packed = vxa_gemm_packing(generation, problem);
  const VELTDataType packed_type = packed.a.data_type;
  const gemm_blocking blocks = choose_vxa_gemm_blocking(generation, problem, packed_type);

  const bool accumulates = args.beta != 0;
  *args.workspace_size = packed_operand_bytes(problem, packed, blocks) +
                         sum_buffer_bytes(generation, problem, packed_type, blocks, accumulates) +
                         bias_buffer_bytes(generation, args, packed_type);
  return 0;
}

static bool has_narrow_sme2_result(uint64_t m, uint64_t n) { return m > 32 && n <= 16; }

gemm_packing_layout sme2_gemm_packing(VELTDataType a, VELTDataType b, uint64_t m, uint64_t n) {
  const auto make_storage_info = [](VELTDataType type, uint64_t stripe_elements) -> StorageInfo {
    if (type == float32) return {.data_type = type, .row_bytes = stripe_elements * 4, .alignment = 128};
    return {.data_type = type, .row_bytes = stripe_elements * 2, .alignment = 256, .interleave = 2};
  };
  const bool is_narrow = has_narrow_sme2_result(m, n);
  return {.a = make_storage_info(a, is_narrow ? 64 : 32), .b = make_storage_info(b, is_narrow ? 16 : 32)};
}

// Whether an operand has another layout than the packed one. Types aren't compared.
static bool needs_packing(const StorageInfo& operand, const StorageInfo& packed) {
  return operand.row_bytes != packed.row_bytes || operand.interleave != packed.interleave ||
         operand.alignment != packed.alignment;
}

// Stores the size of the workspace that a processor with SME2, a matrix extension, needs for a product. Only this size
// is computed here, for models that are compiled for such a processor. The workspace holds a packed block of each
// operand that can't be read in place: matrices are column-major, so this applies to a transposed a, to a b that isn't
// transposed, and to large operands in another layout than the packed one.
int sme2_gemm(const gemm_arguments& args) {
  if (!args.workspace_size) return reject_call("SME2");
  const gemm_problem problem = make_problem(args);
  const gemm_packing_layout packed = sme2_gemm_packing(problem.a, problem.b, problem.m, problem.n);
  const operand_bytes operand_sizes = get_operand_bytes(problem, problem.a, problem.b);
  constexpr uint64_t k_alignment = 2;                  // two rows of 16-bit operands are interleaved
  gemm_blocking blocks = choose_initial_blocks(problem, operand_sizes, k_alignment);
  std::optional<block_size> narrow_block;              // keeps the blocks as they are if both operands must be packed
  if (has_narrow_sme2_result(problem.m, problem.n)) narrow_block = {.m = blocks.m, .n = blocks.n};
  adjust_blocks_to_layout(blocks, problem, operand_sizes, narrow_block);

  const bool packs_a = problem.transpose_a || (blocks.a_exceeds && needs_packing(args.a, packed.a));
  const bool packs_b = !problem.transpose_b || (blocks.b_exceeds && needs_packing(args.b, packed.b));
  uint64_t bytes = 0;
  if (packs_a) bytes += packed_block_bytes(packed.a, blocks.m, blocks.k);
  if (packs_b) bytes += packed_block_bytes(packed.b, blocks.n, blocks.k);
  *args.workspace_size = bytes;
  return 0;
}

}  // namespace velt
