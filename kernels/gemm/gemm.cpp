#include "kernels/gemm/gemm.h"

#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/message.h"
#include "kernels/gemm/panels.h"
#include "platform/parallel.h"

#include <algorithm>
#include <memory>
#include <new>

namespace velt {

gemm_panels& thread_panels() {
  // Default initialised: pages that no product touches are never made.
  thread_local const std::unique_ptr<gemm_panels> panels(new gemm_panels);
  return *panels;
}

namespace {

constexpr size_t round_up(size_t x, size_t unit) { return (x + unit - 1) / unit * unit; }
constexpr size_t pieces_of(size_t n, size_t piece) { return (n + piece - 1) / piece; }

bool is_float(VELTDataType type) {
  return type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16 || type == VELTDataTypeBFloat16;
}

// A matrix (or the bias) at one position of the batch.
struct matrix {
  char* data;
  VELTDataType type;
  ptrdiff_t stride[2];

  explicit matrix(const view& v) : data(static_cast<char*>(v.data)), type(v.data_type), stride{v.stride[0], v.stride[1]} {}
  char* at(size_t i, size_t j) const {
    return moved(static_cast<ptrdiff_t>(i) * stride[0] + static_cast<ptrdiff_t>(j) * stride[1]).data;
  }
  matrix moved(ptrdiff_t elements) const {
    matrix other = *this;
    other.data += elements * static_cast<ptrdiff_t>(element_bytes(type));
    return other;
  }
};

struct product {
  matrix a, b, c, bias;
  size_t m, n, k;
  float alpha, beta;
};

// Computes a piece of C: its rows and columns begin at multiples of 8 and are at most gemm_rows x gemm_columns.
class piece {
 public:
  piece(const product& of, range rows, range columns) : of_(of), rows_(rows), columns_(columns) {
    block_.m = rows.end - rows.begin;
    block_.n = columns.end - columns.begin;
  }

  void compute() {
    const bool is_staged = of_.c.type != VELTDataTypeFloat32;
    if (is_staged) {
      block_.c = panels_.sums;
      block_.c_column = gemm_rows;
      if (of_.beta != 0) widen_c();
    } else {
      block_.c = reinterpret_cast<float*>(of_.c.at(rows_.begin, columns_.begin));
      block_.c_column = static_cast<size_t>(of_.c.stride[1]);
    }
    block_.keep = of_.beta != 0;
    block_.beta = of_.k == 0 ? 1 : of_.beta;
    size_t p = 0;
    do {                                             // once for k = 0 as well: C is cleared, the bias added
      block_.depth = std::min(gemm_depth, of_.k - p);
      take_a(p);
      take_b(p);
      p += block_.depth;
      if (p == of_.k) take_bias();
      kernels_.multiply(block_);
      block_.keep = true;
      block_.beta = 1;
    } while (p < of_.k);
    if (is_staged) narrow_c();
  }

 private:
  void pack(VELTDataType type, const gemm_packing& packing) const {
    switch (type) {
      case VELTDataTypeFloat16: return kernels_.pack_fp16(packing);
      case VELTDataTypeBFloat16: return kernels_.pack_bf16(packing);
      default: return kernels_.pack_fp32(packing);
    }
  }

  void take_a(size_t p) {
    const matrix& a = of_.a;
    const size_t whole = block_.m / 8 * 8;
    pack(a.type, {.in = a.at(rows_.begin, p), .u_step = a.stride[1], .v_step = a.stride[0], .u = block_.depth, .v = whole,
                  .out = panels_.a, .out_step = gemm_sliver, .out_group = gemm_panels::sliver_size});
    block_.a = panels_.a;
    block_.a_sliver = gemm_panels::sliver_size;
    block_.a_step = gemm_sliver;
    if (whole == block_.m) return;
    pack(a.type, {.in = a.at(rows_.begin + whole, p), .u_step = a.stride[0], .v_step = a.stride[1],
                  .u = block_.m - whole, .v = block_.depth, .out = panels_.a_rows, .out_step = gemm_depth});
    block_.a_rows = panels_.a_rows;
  }

  void take_b(size_t p) {
    const matrix& b = of_.b;
    pack(b.type, {.in = b.at(p, columns_.begin), .u_step = b.stride[1], .v_step = b.stride[0], .u = block_.n,
                  .v = block_.depth, .out = panels_.b, .out_step = gemm_depth, .scale = of_.alpha});
    block_.b = panels_.b;
    block_.b_column = gemm_depth;
  }

  void take_bias() {
    if (!of_.bias.data) return;
    pack(of_.bias.type, {.in = of_.bias.at(rows_.begin, 0), .u_step = 0, .v_step = of_.bias.stride[0], .u = 1,
                         .v = block_.m, .out = panels_.bias});
    block_.bias = panels_.bias;
  }

  void widen_c() {
    const matrix& c = of_.c;
    pack(c.type, {.in = c.at(rows_.begin, columns_.begin), .u_step = c.stride[1], .v_step = 1, .u = block_.n,
                  .v = block_.m, .out = panels_.sums, .out_step = gemm_rows});
  }

  void narrow_c() const {
    const auto narrow = of_.c.type == VELTDataTypeFloat16 ? kernels_.narrow_to_fp16 : kernels_.narrow_to_bf16;
    for (size_t j = 0; j < block_.n; ++j)
      narrow(of_.c.at(rows_.begin, columns_.begin + j), panels_.sums + j * gemm_rows, block_.m);
  }

  const gemm_kernels& kernels_ = for_this_processor(sse::gemm_table, avx::gemm_table);
  gemm_panels& panels_ = thread_panels();
  const product& of_;
  const range rows_, columns_;
  gemm_block block_;
};

// What one thread takes at a time: several whole products, or a piece of one.
struct cutting {
  size_t items, rows, columns;

  cutting(size_t count, size_t m, size_t n, size_t k, size_t threads)
      : items(1), rows(std::min(round_up(m, 16), gemm_rows)), columns(std::min(round_up(n, 8), gemm_columns)) {
    if (threads == 1) {
      items = count;
      return;
    }
    constexpr size_t least_work = 1 << 19;           // about 10 microseconds
    const size_t wanted = 4 * threads;               // enough for the last ones to end together
    const auto work = [&] { return rows * columns * std::max<size_t>(k, 1); };
    while (count * pieces_of(m, rows) * pieces_of(n, columns) < wanted && work() >= 2 * least_work)
      if (rows >= columns) rows = round_up(rows / 2, 16);
      else columns = round_up(columns / 2, 8);
    if (rows >= m && columns >= n) items = std::clamp<size_t>(least_work / work(), 1, pieces_of(count, wanted));
  }
};

}  // namespace

int gemm(const view& a, const view& b, const view& c, const view& bias, float alpha, float beta) {
  return gemm_batch(a, b, c, bias, alpha, beta, {}, 1);
}

float strided_sdot(int32_t n, const float* x, int32_t x_increment, const float* y, int32_t y_increment) {
  if (n <= 0) return 0;
  ptrdiff_t x_step = x_increment, y_step = y_increment;
  if (y_step < 0) x_step = -x_step, y_step = -y_step;          // both the other way round: the same products
  if (x_step < 0) x -= (n - 1) * x_step;
  return for_this_processor(sse::gemm_table, avx::gemm_table).sdot(static_cast<size_t>(n), x, x_step, y, y_step);
}

int gemm_batch(const view& a, const view& b, const view& c, const view& bias, float alpha, float beta,
               const loop_nest<3>& batch, size_t threads) {
  const size_t m = c.size[0], n = c.size[1], k = a.size[1], count = batch.rows();
  if (m == 0 || n == 0 || count == 0) return 0;
  const bool is_sound = is_float(a.data_type) && is_float(b.data_type) && is_float(c.data_type) &&
                        (!bias.data || is_float(bias.data_type)) && c.stride[0] == 1;
  if (!is_sound) return -1;

  if (threads == 0) threads = get_global_config().default_thread_count;
  const cutting cut(count, m, n, k, threads);
  const size_t row_pieces = pieces_of(m, cut.rows), column_pieces = pieces_of(n, cut.columns);
  const auto compute = [&](size_t index, size_t) {
    const size_t i = index % row_pieces * cut.rows, j = index / row_pieces % column_pieces * cut.columns;
    const size_t first = index / (row_pieces * column_pieces) * cut.items;
    for_each_run(batch, {first, std::min(first + cut.items, count)}, [&](const auto& offset, size_t) {
      const product item{matrix(a).moved(offset[1]), matrix(b).moved(offset[2]), matrix(c).moved(offset[0]), matrix(bias),
                         m, n, k, alpha, beta};
      piece(item, {i, std::min(i + cut.rows, m)}, {j, std::min(j + cut.columns, n)}).compute();
    });
  };
  const size_t pieces = row_pieces * column_pieces * pieces_of(count, cut.items);
  try {
    if (threads == 1 || pieces == 1)
      for (size_t index = 0; index < pieces; ++index) compute(index, 0);
    else
      parallel_apply(pieces, threads, compute);
  } catch (const std::bad_alloc&) {
    return refuse("VELT gemm: no memory for panels");
  }
  return 0;
}

}  // namespace velt
