// Rewrites that give a product fewer dimensions, or more.
#include "foundation/target.h"
#include "graph/compiler/pattern.h"
#include "graph/compiler/rewrite.h"
#include "ops/data_movement/concat_op.h"
#include "ops/data_movement/indexed/indexed_op.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/data_movement/pad/pad_op.h"
#include "ops/data_movement/permute_op.h"
#include "ops/data_movement/reshape_op.h"
#include "ops/data_movement/static_copy.h"
#include "ops/matmul/rewrites/rewrites.h"

#include <algorithm>
#include <numeric>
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

// What `once` has at place i of a dimension stands `times` times in a row, from place i * times on.
struct repetition {
  Tensor* once = nullptr;
  size_t axis = 0;
  int64_t times = 0;
};

// Whoever repeats it: a tile or a concatenation of what is there once, or a gather from known places.
repetition find_repetition(const Tensor* all) {
  const auto of_single = [](Tensor* once, size_t axis, size_t times) {
    return once->shape[axis] == 1 ? repetition{once, axis, int64_t(times)} : repetition{};
  };
  if (const auto* tiled = producer_of<tile>(all); tiled && !tiled->find_input("reps")) {
    const auto is_repeated = [](int32_t times) { return times != 1; };
    const auto found = std::ranges::find_if(tiled->reps, is_repeated);
    if (std::ranges::count_if(tiled->reps, is_repeated) == 1)
      return of_single(tiled->input("input"), size_t(found - tiled->reps.begin()), size_t(*found));
  } else if (const auto* joined = producer_of<concat>(all)) {
    const auto& parts = joined->inputs();
    const auto is_first = [&](const auto& part) { return part.second == parts.begin()->second; };
    if (std::ranges::all_of(parts, is_first))
      return of_single(parts.begin()->second, size_t(joined->axis), parts.size());
  } else if (const auto* picked = producer_of<gather>(all)) {
    Tensor* once = picked->input("input");
    const auto axis = size_t(picked->axis);
    const auto places = constant_ints(picked->input("indices"));
    if (!places || picked->form != index_form::slices || picked->batch_dims != 0 || once->rank() != all->rank() ||
        once->shape[axis] < 1 || int64_t(places->size()) % once->shape[axis] != 0)
      return {};
    const int64_t times = int64_t(places->size()) / once->shape[axis];
    for (size_t i = 0; i < places->size(); ++i)
      if ((*places)[i] != int64_t(i) / times) return {};
    return {once, axis, times};
  }
  return {};
}

// The right matrices are repeated for neighbours in a dimension of the batch. `once` may have a dimension of its own
// for that, of size 1, which a reshape has joined with the one before.
struct repeated_matrices : repetition {
  bool has_dimension = false, are_turned = false;      // afterwards
  size_t batch_axis() const { return axis - has_dimension; }
};

// Whether a reshape that joins two dimensions leaves the others as they are, also where only a run knows their sizes.
bool keeps_others(const reshape& joining, size_t joined) {
  const size_list& sizes = joining.output("output")->shape;
  const Tensor* target = joining.find_input("shape");
  const auto given = target ? constant_ints(target) : std::nullopt;
  size_t found = sizes.size();
  while (given && found > joined + 1 && (sizes[found - 1] >= 0 || (*given)[found - 1] == 0)) --found;
  return count_open(std::span(sizes).first(found)) < 2;
}

// The permutation that exchanges rows and columns of all matrices, if one made them.
const permute* turned_before(const Tensor& matrices) {
  const auto* turned = producer_of<permute>(&matrices);
  if (!turned) return nullptr;
  std::vector<int64_t> order(matrices.rank());
  std::iota(order.begin(), order.end(), 0);
  std::swap(order[order.size() - 2], order.back());
  return turned->perm == order ? turned : nullptr;
}

repeated_matrices find_repeated_matrices(const matmul& op) {
  const Tensor *all = op.input("input1"), &x = *op.input("input0");
  if (all->is_constant() || all->rank() < 3 || all->rank() == max_rank || x.rank() != all->rank()) return {};
  const permute* turned = turned_before(*all);
  if (turned) all = turned->input("input");
  const auto* joined = producer_of<reshape>(all);
  const Tensor* repeated = joined ? joined->input("input") : all;
  if (repeated->owner != op.owner) return {};          // a block around this one has repeated them for it
  const repeated_matrices found{find_repetition(repeated), joined != nullptr, turned != nullptr};
  const size_t axis = found.batch_axis();
  if (!found.once || found.times < 2 || found.axis < found.has_dimension || axis + 2 >= all->rank()) return {};
  size_list sizes = found.once->shape;
  if (joined && sizes[found.axis] != 1) return {};     // an open size has taken the others
  if (joined) sizes.erase(sizes.begin() + ptrdiff_t(found.axis));
  if (sizes[axis] < 0) return {};
  sizes[axis] *= found.times;
  const bool fits = sizes == all->shape && sizes[axis] == x.shape[axis] && (!joined || keeps_others(*joined, axis));
  return fits ? found : repeated_matrices{};
}

}  // namespace

bool matmul_repeated_matrices_fusable(const matmul& op) {
  if (!get_target_hardware(target_of(op)).host || op.preset_kernel_id || op.large_n_repack) return false;
  const repeated_matrices found = find_repeated_matrices(op);
  const Tensor &x = *op.input("input0"), &out = *op.output("output");
  const auto batch = std::span(out.shape).first(found.batch_axis() + 1);
  // A reshape takes a 0 for a size that stays.
  return found.once && count_open(batch) < 2 && std::ranges::count(batch, 0) == 0 &&
         std::ranges::equal(batch, std::span(x.shape).first(batch.size()));
}

// The rows get the dimension that tells which of them share a matrix. A single matrix serves all as it is.
bool do_share_repeated_matrices(matmul& op) {
  const repeated_matrices found = find_repeated_matrices(op);
  const size_t axis = found.batch_axis();
  const int64_t matrices = found.once->shape[axis];
  const auto apart = [&](size_list sizes, int64_t size, int64_t next) {
    sizes[axis] = size;
    sizes.insert(sizes.begin() + ptrdiff_t(axis) + 1, next);
    return sizes;
  };
  Tensor* shared = found.once;
  if (found.has_dimension || matrices > 1) {
    if (!found.has_dimension)
      shared = add_reshaped_copy(*op.owner, op, shared, apart(shared->shape, matrices, 1),
                                 "expand_dims(of:" + shared->name() + ")", false);
    reshape_rows(op, "matmul_repeated", apart(op.input("input0")->shape, matrices, found.times),
                 apart(op.output("output")->shape, matrices, found.times));
  }
  op.set_input("input1", shared);
  op.transpose_y ^= found.are_turned;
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
