#include "foundation/config.h"
#include "foundation/message.h"
#include "kernels/fully_connected/fully_connected.h"
#include "kernels/fully_connected/fully_connected_kernels.h"
#include "kernels/fully_connected/operand.h"
#include "platform/parallel.h"

#include <algorithm>
#include <new>

namespace velt {
namespace {

constexpr size_t strip_rows = 64, piece_rows = 256, piece_columns = 256;

struct gradient_panels {
  static constexpr size_t column = piece_rows + 16;  // no power of two, for the reason that slivers have

  alignas(64) float a[strip_rows / gemm_sliver * gemm_sliver_size];
  alignas(64) float b[piece_columns * gemm_depth];
  alignas(64) float sums[piece_columns * column];
  alignas(64) float old[piece_rows];
  alignas(64) float values[piece_columns * gemm_depth];
};

// result(i, j) = sum over p of a(i, p) * b(j, p): both factors have the rows of the batch as columns.
struct outer_products {
  operand a, b;
  matrix result;
  size_t rows, columns, depth;
  bool accumulate;
};

class gradient_piece {
 public:
  gradient_piece(const outer_products& of, const area& place) : of_(of), place_(place) {}

  void compute() {
    range p;
    do {
      p = {p.end, std::min(p.end + gemm_depth, of_.depth)};
      pack(of_.b, {place_.columns, p}, {.out = panels_.b, .out_step = gemm_depth}, false);
      for (size_t i = place_.rows.begin; i < place_.rows.end; i += strip_rows) {
        const range strip = {i, std::min(i + strip_rows, place_.rows.end)};
        pack(of_.a, {strip, p}, {.out = panels_.a, .out_step = gemm_sliver, .out_group = gemm_sliver_size}, true);
        gemm_.accumulate(
            {.m = round_up(strip.end - strip.begin, 8),
             .n = place_.width(),
             .depth = p.end - p.begin,
             .a = panels_.a,
             .b = panels_.b,
             .to = gemm_target::running(panels_.sums + (i - place_.rows.begin), gradient_panels::column, p.begin > 0)});
      }
    } while (p.end < of_.depth);
    for (size_t j = 0; j < place_.width(); ++j)
      store(panels_.sums + j * gradient_panels::column, place_.columns.begin + j);
  }

 private:
  // `by_columns`: the columns of the part become lines of the panel.
  void pack(const operand& from, const area& part, gemm_packing packing, bool by_columns) {
    const matrix in = from.is_float() ? from.part(part.rows.begin, part.columns.begin)
                                      : read_values(from, part, panels_.values);
    packing.u = by_columns ? part.width() : part.height();
    packing.v = by_columns ? part.height() : part.width();
    velt::pack(by_columns ? in : in.turned(), packing);
  }

  void store(float* line, size_t column) {
    if (of_.accumulate) {
      read_column(of_.result, place_.rows.begin, column, place_.height(), panels_.old);
      kernels_.scale_and_bias(line, 1, panels_.old, place_.height());
    }
    write_column(of_.result, place_.rows.begin, column, place_.height(), line);
  }

  const gemm_kernels& gemm_ = for_this_processor(gemm_table);
  const fully_connected_kernels& kernels_ = for_this_processor(fully_connected_table);
  gradient_panels& panels_ = thread_memory<gradient_panels>();
  const outer_products& of_;
  const area place_;
};

}  // namespace

int fully_connected_weight_gradient(const view& x, const view& dy, const view& dw, bool accumulate, size_t threads) {
  // Sums lie along the dimension of dw whose elements are neighbours.
  const bool by_neurons = dw.stride[1] == 1 && dw.stride[0] != 1;
  const operand inputs(x, x.stride[0], x.stride[1]), deltas(dy, dy.stride[0], dy.stride[1]);
  const outer_products of{.a = by_neurons ? deltas : inputs,
                          .b = by_neurons ? inputs : deltas,
                          .result = matrix(dw, dw.stride[by_neurons], dw.stride[!by_neurons]),
                          .rows = dw.size[by_neurons],
                          .columns = dw.size[!by_neurons],
                          .depth = x.size[1],
                          .accumulate = accumulate};
  if (!inputs.is_readable() || !deltas.is_float() || !is_gemm_float(of.result.type)) return -1;
  if (of.rows == 0 || of.columns == 0) return 0;

  // Below 64 Ki elements threads are not worth their start.
  if (threads == 0) threads = of.rows * of.columns <= 65536 ? 1 : get_global_config().default_thread_count;
  const size_t in_column = pieces_of(of.rows, piece_rows), pieces = in_column * pieces_of(of.columns, piece_columns);
  const auto compute = [&](size_t index, size_t) {
    const size_t i = index % in_column * piece_rows, j = index / in_column * piece_columns;
    const area place = {{i, std::min(i + piece_rows, of.rows)}, {j, std::min(j + piece_columns, of.columns)}};
    gradient_piece(of, place).compute();
  };
  try {
    parallel_apply(pieces, threads, compute);
  } catch (const std::bad_alloc&) {
    return refuse("VELT Fully Connected: no memory for panels");
  }
  return 0;
}

}  // namespace velt
