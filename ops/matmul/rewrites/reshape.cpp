// Rewrites that give a product fewer dimensions, or more.
#include "foundation/target.h"
#include "graph/compiler/pattern.h"
#include "graph/compiler/rewrite.h"
#include "ops/data_movement/pad/pad_op.h"
#include "ops/data_movement/permute_op.h"
#include "ops/data_movement/reshape_op.h"
#include "ops/data_movement/static_copy.h"
#include "ops/matmul/rewrites/rewrites.h"

#include <algorithm>
#include <ranges>

namespace velt::graph_compiler::op {
namespace {

Tensor* add_reshaped(const matmul& op, const Tensor& like, size_list shape) {
  Tensor* result = add_clone(*op.owner, like,
                             "reshape(of:" + like.name() + ", for: matmul(" + op.output("output")->name() + "))");
  result->set_shape(std::move(shape));
  return result;
}

// With sizes that are not known, the reshape reads its target from a constant, where 0 stands for a size that stays,
// counted from the last one, and -1 for what is left.
void insert_reshape(const matmul& op, const char* type, Tensor* from, Tensor* to, const Tensor* named_after) {
  auto reshaping = std::make_unique<reshape>();
  reshaping->kind = "reshape";
  reshaping->type = type;
  reshaping->location = op.location;
  reshaping->attributes = op.attributes;
  reshaping->set_input("input", from);
  reshaping->set_output("output", to);
  if (from->has_dynamic_shape() || to->has_dynamic_shape()) {
    const auto changed = std::ranges::mismatch(std::views::reverse(to->shape), std::views::reverse(from->shape)).in1;
    std::vector<int32_t> sizes;
    for (auto size = to->shape.begin(); size != to->shape.end(); ++size)
      sizes.push_back(*size >= 0 ? static_cast<int32_t>(*size) : size < changed.base() ? -1 : 0);
    reshaping->set_input("shape", op.owner->add_tensor(
                                      TensorConstant::make_int32("shape of( " + named_after->name() + " )", sizes)));
  }
  op.owner->add(std::move(reshaping));
}

// Gives the left operand and the result other sizes.
void reshape_rows(matmul& op, const std::string& reason, size_list left, size_list result) {
  Tensor *x = op.input("input0"), *out = op.output("output");
  Tensor* reshaped = add_reshaped(op, *x, std::move(left));
  Tensor* product = add_reshaped(op, *out, std::move(result));
  insert_reshape(op, (reason + "_input.reshape").c_str(), x, reshaped, reshaped);
  op.set_input("input0", reshaped);
  op.set_output("output", product);
  insert_reshape(op, (reason + "_output.reshape").c_str(), product, out, product);
}

}  // namespace

// --- All batches as rows of one matrix -----------------------------------------------------------------------------

bool matmul_collapse_fusable(const matmul& op) {
  const Tensor &x = *op.input("input0"), &weights = *op.input("input1"), &out = *op.output("output");
  if (out.rank() < 3 || out.rank() != x.rank() || weights.rank() != 2 || op.transpose_x ||
      weights.has_dynamic_shape() || x.shape.back() < 0)
    return false;
  if (!out.has_dynamic_shape()) return true;
  // Only the outermost size may be open: reshaping others would copy them at every run, while the product itself takes
  // all rows together once it knows the sizes.
  const auto is_positive = [](int64_t size) { return size > 0; };
  return !storage_root(&out)->is_function_output && std::all_of(out.shape.begin() + 1, out.shape.end(), is_positive) &&
         std::all_of(x.shape.begin() + 1, x.shape.end(), is_positive);
}

bool do_collapse_matmul_batch(matmul& op) {
  Tensor *x = op.input("input0"), *out = op.output("output");
  const int64_t inner = x->shape.back(), columns = out->shape.back();
  const Tensor* known = out->has_dynamic_shape() ? x : out;
  int64_t rows = 1;
  for (size_t i = 0; i + 1 < known->rank(); ++i) rows = known->shape[i] < 0 || rows < 0 ? -1 : rows * known->shape[i];
  reshape_rows(op, "matmul_collapse", {rows, inner}, {rows, columns});
  return true;
}

// --- Matrices that several others share ----------------------------------------------------------------------------

namespace {

// Matrices that are repeated along a dimension of size 1, which has then been joined with the one before.
struct repeated_matrices {
  Tensor* once = nullptr;
  size_t axis = 0;
  int64_t times = 0;
  bool are_turned = false;                       // afterwards
};

repeated_matrices find_repeated(const matmul& op) {
  const Tensor* all = op.input("input1");
  if (all->is_constant() || all->rank() < 3) return {};
  const auto last = static_cast<int64_t>(all->rank()) - 1;
  const auto* turned = producer_of<permute>(all);
  if (turned && turned->perm[size_t(last)] == last - 1 && turned->perm[size_t(last) - 1] == last)
    all = turned->input("input");
  const auto* joined = producer_of<reshape>(all);
  const auto* repeated = joined ? producer_of<tile>(joined->input("input")) : nullptr;
  if (!repeated || repeated->find_input("reps")) return {};
  const auto is_repeated = [](int32_t times) { return times != 1; };
  const auto found = std::ranges::find_if(repeated->reps, is_repeated);
  Tensor* once = repeated->input("input");
  const auto axis = static_cast<size_t>(found - repeated->reps.begin());
  if (std::ranges::count_if(repeated->reps, is_repeated) != 1 || axis == 0 || axis + 2 >= once->rank() ||
      once->shape[axis] != 1 || once->shape[axis - 1] < 0)
    return {};
  size_list sizes = once->shape;
  sizes.erase(sizes.begin() + ptrdiff_t(axis));
  sizes[axis - 1] *= *found;
  const bool fits = sizes == all->shape && std::ranges::count(sizes, -1) < 2;
  return fits ? repeated_matrices{once, axis, *found, all != op.input("input1")} : repeated_matrices{};
}

}  // namespace

bool matmul_repeated_matrices_fusable(const matmul& op) {
  if (!get_target_hardware(target_of(op)).host || op.preset_kernel_id || op.large_n_repack) return false;
  const auto [once, axis, times, are_turned] = find_repeated(op);
  const Tensor &x = *op.input("input0"), &out = *op.output("output");
  return once && x.rank() + 1 == once->rank() && x.shape[axis - 1] == once->shape[axis - 1] * times &&
         std::count(out.shape.begin(), out.shape.begin() + ptrdiff_t(axis), -1) < 2 &&
         std::equal(out.shape.begin(), out.shape.begin() + ptrdiff_t(axis), x.shape.begin());
}

bool do_share_repeated_matrices(matmul& op) {
  const auto [once, axis, times, are_turned] = find_repeated(op);
  const auto apart = [&](size_list sizes) {
    sizes[axis - 1] = once->shape[axis - 1];
    sizes.insert(sizes.begin() + ptrdiff_t(axis), times);
    return sizes;
  };
  reshape_rows(op, "matmul_repeated", apart(op.input("input0")->shape), apart(op.output("output")->shape));
  op.set_input("input1", once);
  op.transpose_y ^= are_turned;
  return true;
}

// --- Wide weights in groups of columns -----------------------------------------------------------------------------

namespace {

// So many columns lie side by side.
int64_t group_width(const matmul& op) {
  const int64_t bytes = get_target_hardware(target_of(op)).vxa_generation < 2 ? 128 : 4096;
  return bytes / element_bytes(op.input("input1")->data_type);
}

}  // namespace

bool matmul_large_n_repack_fusable(const matmul& op) {
  const uint32_t wanted = op.owner->options()->get_predefined_optimizations();
  const Tensor& weights = *op.input("input1");
  if (wanted != PredefinedOptimization::KORV && wanted != PredefinedOptimization::KORV_noint4) return false;
  if (op.preset_kernel_id || op.large_n_repack || op.transpose_x || op.find_input("bias") ||
      op.output("output")->rank() != 2 ||
      weights.rank() != 2 || !weights.is_constant())
    return false;
  const int64_t columns = weights.shape[op.transpose_y ? 0 : 1], width = group_width(op);
  return columns > width && columns % width == 0;
}

bool do_large_n_repack(matmul& op) {
  const auto* weights = static_cast<const TensorConstant*>(op.input("input1"));
  const size_t n = op.transpose_y ? 0 : 1, k = 1 - n;
  const int64_t width = group_width(op), groups = weights->shape[n] / width, inner = weights->shape[k];
  auto grouped = std::make_unique<TensorConstant>(*weights);
  grouped->set_name("group(" + weights->name() + ", for=" + op.output("output")->name() + ")");
  grouped->set_shape({groups, inner, width});
  const axis axes[] = {{size_t(width), 1, weights->strides[n]},
                       {size_t(inner), width, weights->strides[k]},
                       {size_t(groups), inner * width, width * weights->strides[n]}};
  set_copies(*grouped, {{weights, plan_copy(axes)}});
  op.set_input("input1", op.owner->add_tensor(std::move(grouped)));
  op.transpose_y = false;
  op.large_n_repack = true;
  return true;
}

}  // namespace velt::graph_compiler::op
