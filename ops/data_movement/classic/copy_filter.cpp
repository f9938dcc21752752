#include "ops/data_movement/classic/copy_filter.h"

#include "foundation/config.h"
#include "foundation/layout.h"
#include "foundation/memory.h"
#include "foundation/message.h"
#include "foundation/precise_sums.h"
#include "ops/data_movement/classic/index_strings.h"
#include "ops/data_movement/classic/summed_copy.h"
#include "ops/data_movement/copy_plan.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <string_view>

namespace velt {
namespace {

// Which pairs of types the filter takes: C copies only, S copies and sums. Columns in the order of the rows.
constexpr const char* pairs[whole_byte_types::size] = {
    /* fp16   */ "SSC  C      ",
    /* fp32   */ "SSS  C     S",
    /* bf16   */ "CSS  C      ",
    /* int8   */ " S CCCC     ",
    /* int16  */ " S  CCC     ",
    /* int32  */ "CSC  CC     ",
    /* int64  */ " S    C     ",
    /* uint8  */ " S     CCCC ",
    /* uint16 */ " S      CCC ",
    /* uint32 */ " S       CC ",
    /* uint64 */ " S        C ",
    /* bool   */ " S         C",
};

bool copysum_pair_supported(VELTDataType input, VELTDataType output, bool copy_only) {
  const size_t from = whole_byte_types::index(input), to = whole_byte_types::index(output);
  if (from == whole_byte_types::size || to == whole_byte_types::size) return false;
  return pairs[from][to] == 'S' || (copy_only && pairs[from][to] == 'C');
}

// --- Index strings -------------------------------------------------------------------------------------------

using side = indexed_tensor;

bool check_wildcard_pair(const char* name, const side& input, const side& output) {
  bool first[] = {input.starts_open(), output.starts_open()}, last[] = {input.ends_open(), output.ends_open()};
  // A lone wildcard stands at the same end as the other side's.
  if (input.written == "*") first[0] = first[1], last[0] = !first[0];
  if (output.written == "*") first[1] = first[0], last[1] = !first[1];
  if ((first[0] || last[0]) != (first[1] || last[1]))
    return log_error(
        "VELT Tensor Contraction: Wildcard index '*' must appear on both sides of operation or neither: \"%s\"", name);
  if ((first[0] && last[0]) || (first[1] && last[1]))
    return log_error("VELT Tensor Contraction: Wildcard index '*' must appear at most once per index set: \"%s\"",
                     name);
  if ((first[0] || first[1]) && (last[0] || last[1]))
    return log_error(
        "VELT Tensor Contraction: Wildcard index '*' must appear consistently only at start or end of index sets: "
        "\"%s\"",
        name);
  return true;
}

// --- Dimensions ----------------------------------------------------------------------------------------------

struct dimension {
  unsigned char index;
  size_t size;
  ptrdiff_t to, from;
  bool summed = false;                             // into one output element of its own
};
using dimensions = dimension_list<dimension>;

// An index that is repeated moves along a diagonal; where the tensor has size 1 but the loop does not, it stands still.
ptrdiff_t repeated_stride(const view& tensor, size_t k, size_t loop_size) {
  return tensor.size[k] == loop_size ? tensor.stride[k] : 0;
}

// The dimensions of the loop, one for each index of the output.
bool list_loop(const side& input, const side& output, dimensions& loop) {
  for (size_t k = 0; k < output.tensor.rank; ++k) {
    const unsigned char symbol = output.index[k];
    const size_t size = output.tensor.size[k], first = output.find(symbol);
    if (first < k) {
      if (size != output.tensor.size[first])
        return log_error(
            "VELT Tensor Contraction: index '%c' appears multiple times on right-hand side, but with different sizes",
            symbol);
      const auto seen = std::ranges::find(loop, symbol, &dimension::index);
      seen->to += repeated_stride(output.tensor, k, seen->size);
      continue;
    }
    dimension next{symbol, size, output.tensor.stride[k], 0};
    if (const size_t t = input.find(symbol); t < input.tensor.rank) {
      const size_t other = input.tensor.size[t];
      if (other == size) next.from = input.tensor.stride[t];
      else if (size == 1) next = {symbol, other, 0, input.tensor.stride[t], true};
      else if (other != 1)
        return log_error(
            "VELT Tensor Contraction: '%c', index %zu of input has size %zu and index %d of output has size %zu, "
            "but sizes are required to match",
            symbol, t, other, static_cast<int>(k), size);
    }
    loop.push_back(next);
  }
  return true;
}

// The dimensions that only the input has, and the diagonals of the input.
bool list_summands(const side& input, dimensions& loop, dimensions& summands) {
  for (size_t t = 0; t < input.tensor.rank; ++t) {
    const unsigned char symbol = input.index[t];
    const size_t size = input.tensor.size[t], first = input.find(symbol);
    auto place = std::ranges::find(loop, symbol, &dimension::index);
    const bool in_loop = place != loop.end();
    if (first == t) {
      if (!in_loop) summands.push_back({symbol, size, 0, input.tensor.stride[t]});
      continue;
    }
    if (size != input.tensor.size[first])
      return log_error(
          "VELT Tensor Contraction: index '%c' appears multiple times on left-hand side, but with different sizes",
          symbol);
    if (!in_loop) place = std::ranges::find(summands, symbol, &dimension::index);
    place->from += repeated_stride(input.tensor, t, place->size);
  }
  return true;
}

// Sums into 16-bit elements are made in fp32 and rounded once, unless the caller wants them narrow.
bool sums_wide(VELTDataType output, const filter_parameters& parameters) {
  return is_fp16_or_bf16(output) && !keeps_narrow_sums(parameters);
}

// Dimensions along which an output element of its own size 1 collects the input become summands like those that the
// output lacks, at the input's place. (An empty one has to: its sum is 0.)
void move_summands(const side& input, bool wide, dimensions& loop, dimensions& summands) {
  const auto moves = [&](const dimension& d) { return d.summed && (wide || d.size == 0); };
  for (const dimension& each : loop)
    if (moves(each)) summands.push_back(each);
  loop.erase(std::ranges::remove_if(loop, moves).begin(), loop.end());
  std::ranges::stable_sort(summands, {}, [&](const dimension& d) { return input.find(d.index); });
}

copy_way choose_way(const dimensions& loop) {
  const auto packed = [&](ptrdiff_t dimension::*stride) {
    return std::ranges::find_if(loop, [&](const dimension& d) { return d.size > 1 && d.*stride == 1; });
  };
  if (std::ranges::any_of(loop, [](const dimension& d) { return d.size > 1 && d.to == 1 && d.from == 1; }))
    return copy_way::runs;
  const auto from = packed(&dimension::from), to = packed(&dimension::to);
  return from != loop.end() && to != loop.end() && from->to != 0 ? copy_way::tiles : copy_way::direct;
}

void store_dimensions(const dimensions& list, view& tensor, ptrdiff_t dimension::*stride) {
  tensor.rank = list.size();
  std::fill_n(tensor.size, max_rank + 1, 0);
  std::fill_n(tensor.stride, max_rank + 1, 0);
  size_t k = 0;
  for (const dimension& each : list) {
    tensor.size[k] = each.size;
    tensor.stride[k++] = each.*stride;
  }
}

// Everything that depends on the tensors and the index strings.
bool fill_record(copysum_filter& filter, const char* input_name, const char* output_name, side& input, side& output) {
  const char* const name = filter.name;
  if (!check_wildcard_position(input_name, input.written) || !check_wildcard_position(output_name, output.written) ||
      !check_wildcard_pair(name, input, output) ||
      !check_count(
          name, input,
          "VELT Tensor Contraction: number of indices from operation (%zu) does not match dimension of input A "
          "descriptor (%zu) \"%s\"") ||
      !check_count(name, output,
                   "VELT Tensor Contraction: number of indices from operation (%zu) does not match dimension of output "
                   "descriptor (%zu) \"%s\""))
    return false;
  for (side* each : {&input, &output})
    if (each->written.empty()) each->tensor.rank = 0;      // a single element
  const size_t most = std::max(input.open_count(), output.open_count());
  expand_indices(input, most);
  expand_indices(output, most);

  dimensions loop, summands;
  if (!list_loop(input, output, loop) || !list_summands(input, loop, summands)) return false;
  const bool copy_only = summands.size() == 0;
  const VELTDataType from = input.tensor.data_type, to = output.tensor.data_type;
  if (!copysum_pair_supported(from, to, copy_only))
    return log_error("VELT Tensor Contraction: Unsupported data type conversion %sfrom %s to %s",
                    copy_only ? "(in copy) " : "(in summation) ", element_name(from).data(), element_name(to).data());
  filter.zero_output = filter.beta == 0 && loop.size() != output.tensor.rank;
  move_summands(input, sums_wide(to, filter.parameters), loop, summands);
  filter.apply_fn_type = summands.size() == 0 ? choose_way(loop) : copy_way::direct;
  filter.output_tensor = filter.output = output.tensor;
  filter.input = input.tensor;
  store_dimensions(loop, filter.input, &dimension::from);
  store_dimensions(loop, filter.output, &dimension::to);
  store_dimensions(summands, filter.sum, &dimension::from);
  return true;
}

void clear(view tensor, size_t batch_size, size_t batch_stride, void* data) {
  if (batch_size > 1 && batch_stride != 0) tensor = with_batch(tensor, batch_size, batch_stride);
  canonical_zero_fill(tensor, data);
}

}  // namespace

copysum_filter* create_copysum_filter(const char* name, const char* input_name, const char* input_indices,
                                      const char* output_name, const char* output_indices,
                                      const VELTNDArrayDescriptor* input, float alpha, float beta,
                                      const VELTNDArrayDescriptor* output, const filter_parameters* parameters,
                                      void* memory) {
  if (!input) return refuse_with_errno<nullptr>("VELT Tensor Contraction: Input must not be NULL");
  if (!output) return refuse_with_errno<nullptr>("VELT Tensor Contraction: Output must not be NULL");
  void* const place = memory ? memory : filter_alloc(parameters, sizeof(copysum_filter));
  if (!place) return nullptr;
  auto* const filter = new (place) copysum_filter{};
  filter->type = filter_type::copysum;
  filter->alpha = alpha;
  filter->beta = beta;
  if (parameters) filter->parameters = *parameters;
  std::strncpy(filter->name, name, sizeof filter->name - 1);
  std::strncpy(filter->input_indices, input_indices, sizeof filter->input_indices - 1);
  std::strncpy(filter->output_indices, output_indices, sizeof filter->output_indices - 1);

  side from{input_indices, {}}, to{output_indices, {}};
  if (ndarray_to_canonical(*input, from.tensor) == 0 && ndarray_to_canonical(*output, to.tensor) == 0 &&
      fill_record(*filter, input_name, output_name, from, to))
    return filter;
  if (!memory) filter_free(parameters, place);
  return nullptr;
}

int apply_copysum_filter(const copysum_filter& filter, size_t batch_size, const void* in, size_t in_stride, void* out,
                         size_t out_stride) {
  if (batch_size == 0 || element_count(filter.output_tensor) == 0) return 0;
  if (!in || !out) return refuse_with_errno("VELT Copy Filter: in and out must not be NULL.\n");

  dimension_list<axis> loop;
  for (size_t k = 0; k < filter.output.rank; ++k)
    loop.push_back({filter.output.size[k], filter.output.stride[k], filter.input.stride[k]});
  loop_nest<1> summands;
  for (size_t k = 0; k < filter.sum.rank; ++k) summands.add(filter.sum.size[k], {filter.sum.stride[k]});
  copy_way way = filter.apply_fn_type;
  const VELTDataType from_type = filter.input.data_type, to_type = filter.output.data_type;
  if (batch_size > 1)
    loop.push_back({batch_size, static_cast<ptrdiff_t>(out_stride), static_cast<ptrdiff_t>(in_stride)});

  // Positions that share an output element add to it: it is cleared first unless it accumulates anyway. Where their sum
  // is wide, or so long that a running one would stop growing, they are summands. A single one may stand still, too.
  const auto stands = [](const axis& a) { return a.to == 0 && a.size > 1; };
  size_t together = 1;
  for (const axis& each : loop) together *= stands(each) ? each.size : 1;
  if (together > (to_type == VELTDataTypeFloat32 ? max_fp32_terms : 1) &&
      (to_type == VELTDataTypeFloat32 || sums_wide(to_type, filter.parameters))) {
    for (const axis& each : loop)
      if (stands(each)) summands.add(each.size, {each.from});
    loop.erase(std::ranges::remove_if(loop, stands).begin(), loop.end());
    way = copy_way::direct;
  }
  const bool shares = std::ranges::any_of(loop, stands);
  // Copied to fp16 and bf16, integers are plain numbers.
  const bool is_scaled = to_type == VELTDataTypeFloat32 || !is_floating(to_type);
  const copy_terms terms{is_scaled ? quantization{filter.input.data_scale, filter.input.data_bias} : quantization{},
                         filter.alpha,
                         filter.beta == 1 || shares,
                         way == copy_way::tiles};
  if (filter.zero_output || (shares && filter.beta != 1)) clear(filter.output_tensor, batch_size, out_stride, out);

  const size_t threads = get_global_config().default_thread_count == 1 ? 1 : filter.parameters.thread_count;
  if (way != copy_way::direct) {
    run_copy(plan_copy({loop.begin(), loop.end()}), threads, out, in, element_conversion(from_type, to_type, terms));
    return 0;
  }
  loop_nest<2> outputs;
  for (const axis& each : loop) outputs.add(each.size, {each.to, each.from});
  drop_units(outputs);
  merge(outputs);
  run_summed_copy(outputs, summands, threads, out, to_type, in, from_type, terms,
                  keeps_narrow_sums(filter.parameters));
  return 0;
}

int apply_copysum_backward(const copysum_filter& filter, size_t batch_size, const VELTNDArrayDescriptor* in_delta,
                           size_t in_delta_stride, const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride) {
  alignas(copysum_filter) std::byte memory[sizeof(copysum_filter)];
  const float beta = accumulates(in_delta) ? 1.0f : 0.0f;
  const copysum_filter* const gradient =
      create_copysum_filter("internal bwd copysum", "a", filter.output_indices, "c", filter.input_indices, out_delta,
                            filter.alpha, beta, in_delta, &filter.parameters, memory);
  if (!gradient) return 1;
  return apply_copysum_filter(*gradient, batch_size, out_delta->data, out_delta_stride, in_delta->data,
                              in_delta_stride);
}

void destroy_copysum_filter(copysum_filter* filter) { free_filter<copysum_filter>(filter); }

}  // namespace velt
