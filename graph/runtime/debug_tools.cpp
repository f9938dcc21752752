#include "graph/runtime/debug_tools.h"

#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/message.h"
#include "graph/ir/adler32.h"
#include "graph/ir/kernel_info.h"
#include "graph/runtime/context.h"
#include "graph/runtime/run_operations.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string>

namespace velt {
namespace {

using Coordinates = std::array<size_t, max_rank>;

Coordinates compute_coordinates(const view& tensor, uint64_t element_index) {
  Coordinates coordinates{};
  for (size_t k = tensor.rank; k-- > 0; element_index /= tensor.size[k])
    coordinates[k] = element_index % tensor.size[k];
  return coordinates;
}

// Returns the memory offset of an element, in elements. `element_index` counts the elements in row-major order.
ptrdiff_t compute_interleaved_offset(const TracedTensor& tensor, uint64_t element_index) {
  if (!tensor.interleave_factors) return compute_element_offset(tensor, element_index);
  const Coordinates coordinates = compute_coordinates(tensor, element_index);
  ptrdiff_t offset = 0;
  for (size_t k = 0; k < tensor.rank; ++k) {
    // Elements with the same `outer_coordinate` are adjacent.
    const size_t outer_coordinate = coordinates[k] / tensor.interleave_factors[k];
    const size_t inner_coordinate = coordinates[k] % tensor.interleave_factors[k];
    offset += static_cast<ptrdiff_t>(outer_coordinate) * tensor.stride[k] + static_cast<ptrdiff_t>(inner_coordinate);
  }
  return offset;
}

template <class T> constexpr bool is_comparable = std::is_same_v<T, half> || std::is_same_v<T, float> ||
                                                  std::is_same_v<T, int8_t> || std::is_same_v<T, int32_t> ||
                                                  std::is_same_v<T, uint8_t> || std::is_same_v<T, boolean>;

constexpr float nan = std::numeric_limits<float>::quiet_NaN();
constexpr Difference not_comparable = {.absolute = nan, .relative = nan};

void print_difference_position(const view& tensor, uint64_t element_index) {
  const Coordinates coordinates = compute_coordinates(tensor, element_index);
  std::printf("    first big diff at (");
  for (size_t k = 0; k < tensor.rank; ++k) std::printf(" %zu", coordinates[k]);
}

double decibels(double power_ratio) { return 10 * std::log10(power_ratio); }

// Accumulates the differences between expected and observed values.
struct DifferenceStatistics {
  float max_difference = 0;                                  // NaN if any difference is NaN
  float max_expected = 0;
  double signal = 0, noise = 0, max_signal = 0;              // sums and maximum of squares

  void add(float expected, float observed) {
    const float difference = std::fabs(expected - observed);
    const bool is_larger = !(difference <= max_difference);        // also true if the difference is NaN
    if (is_larger && !std::isnan(max_difference)) max_difference = difference;
    max_expected = std::max(max_expected, std::fabs(expected));
    signal += double(expected) * expected;
    noise += double(difference) * difference;
    max_signal = std::max(max_signal, double(expected) * expected);
  }

  void print_noise_ratios(uint64_t count) const {
    // The added values avoid a division by 0, and the logarithm of 0.
    constexpr double min_signal = 1e-5, min_noise = 1e-10;
    const double mean_signal = signal / double(count) + min_signal;
    const double mean_noise = noise / double(count) + min_noise;
    std::printf("snr = %f, psnr = %f", decibels(mean_signal / mean_noise),
                decibels((max_signal + min_signal) / mean_noise));
  }
};

// Compares a tensor with its expected values. Prints the position of the first difference of at least 0.01, and the
// signal-to-noise ratio. Returns the largest absolute difference, and its ratio to the largest expected value.
// `expected` is contiguous, but the elements of the tensor may be strided or interleaved.
template <class T> Difference compare_elements(const TracedTensor& tensor, const T* expected) {
  constexpr float min_reported_difference = 0.01f;
  const uint64_t count = element_count(tensor);
  const T* observed = static_cast<const T*>(tensor.data);
  DifferenceStatistics statistics;
  bool has_reported = false;
  for (uint64_t i = 0; i < count; ++i) {
    const auto offset = static_cast<size_t>(compute_interleaved_offset(tensor, i));
    const auto expected_value = static_cast<float>(to_float(expected[i]));
    const auto observed_value = static_cast<float>(to_float(observed[offset]));
    statistics.add(expected_value, observed_value);
    const bool is_small = statistics.max_difference < min_reported_difference;       // false for NaN
    if (has_reported || is_small) continue;
    print_difference_position(tensor, i);
    std::printf(") observed = %e [offset=%zu] expected = %e [offset=%zu]\n", double(observed_value), offset,
                double(expected_value), size_t{i});
    has_reported = true;
  }
  statistics.print_noise_ratios(count);
  const float max_expected = statistics.max_expected;
  return {.absolute = statistics.max_difference,
          .relative = max_expected == 0 ? 0 : statistics.max_difference / max_expected};
}

// Compares booleans. The signal-to-noise ratio isn't defined for them, so NaN is printed in its place.
template <> Difference compare_elements(const TracedTensor& tensor, const boolean* expected) {
  const auto* observed = static_cast<const boolean*>(tensor.data);
  float max_difference = 0;
  for (uint64_t i = 0; i < element_count(tensor); ++i) {
    const auto offset = static_cast<size_t>(compute_interleaved_offset(tensor, i));
    // Any nonzero byte is true.
    const bool observed_value = observed[offset].value != 0;
    const bool expected_value = expected[i].value != 0;
    if (observed_value == expected_value) continue;
    print_difference_position(tensor, i);
    std::printf(") observed = %d [offset=%zu] expected = %d [offset=%zu]\n", int{observed_value}, offset,
                int{expected[i].value}, size_t{i});
    max_difference = 1;
    break;
  }
  std::printf("snr = %f, psnr = %f", double(nan), double(nan));
  return {.absolute = max_difference, .relative = 0};
}

void print_shape(const char* name, const auto& sizes) {
  std::printf("%s=[", name);
  const char* separator = "";
  for (const auto size : sizes) {
    std::printf("%s%llu", separator, static_cast<unsigned long long>(size));
    separator = ", ";
  }
  std::printf("]");
}

void log_if_verbose(const text<256>& message) {
  if (get_global_config().verbose) platform::log(message.c_str());
}

float read_element_as_float(const TracedTensor& tensor, uint64_t element_index) {
  float value = 0;
  const auto offset = compute_interleaved_offset(tensor, element_index);
  const bool is_known_type = dispatch_by_type(tensor.data_type, [&]<class T>(std::type_identity<T>) {
    if constexpr (std::is_same_v<T, bf16> || std::is_same_v<T, half> || std::is_same_v<T, float> ||
                  std::is_same_v<T, int32_t>)
      value = static_cast<float>(to_float(static_cast<const T*>(tensor.data)[offset]));
    else platform::log("VELT: Data type not supported, fail");
  });
  if (!is_known_type) platform::log("VELT: Data type not supported, fail");
  return value;
}

// --- Hooks of the execution loop ---------------------------------------------------------------------------

class TracingHooks {
 public:
  static constexpr bool wants_every_operation = true;

  TracingHooks(GraphInternal& context, uint32_t subgraph, std::string_view name)
      : context_(context),
        expected_values_(context.settings.debug_intermediates),
        finds_non_finite_values_(context.settings.nan_inf_checks),
        execution_name_(name) {
    last_writers_.resize(context.tensors.size());
    for (const IR::SerializedOperationV3& op : get_nested_operations(context_, subgraph))
      for (const IR::TensorId id : get_op_outputs(context_, op)) last_writers_[id.index()] = &op;
  }

  // Prints the hash of each input. Returns false if an input has no data.
  bool print_input_hashes(const IR::SerializedFunction& function) const {
    std::printf("Input datahashes:\n");
    for (uint64_t i = 0; i < function.input_count; ++i) {
      const uint64_t index = function.first_tensor + function.output_count + i;
      const TracedTensor tensor = make_traced_tensor(context_.tensors[index]);
      if (!tensor.data) return false;
      print_hash(IR::TensorId::make(IR::Storage::user_input, index), tensor);
      if (i == 0 && function.output_count == 0) dump_tensor_text(tensor, stdout);
    }
    return true;
  }

  static constexpr bool allows_fusion(const KernelInfo&) { return false; }
  void before_operation(const IR::SerializedOperationV3&) {}
  void on_skipped(const IR::SerializedOperationV3& op) {
    if (expected_values_)
      std::printf("%sskipped op %llu of %llu (it was performed during shape pass)\n", execution_prefix().c_str(),
                  op_number(op), op_count());
    was_executed_ = false;
  }
  void before_execution(const IR::SerializedOperationV3& op) {
    if (expected_values_)
      std::printf("%sexec op %llu of %llu  %s\n", execution_prefix().c_str(), op_number(op), op_count(),
                  get_kernel_name(op.kernel_id));
    std::printf("Execute operation  %s\n", get_op_description(context_, get_op_index(context_, op)));
    was_executed_ = true;
  }
  // Checks the outputs of an operation after its execution, depending on the debug settings: prints a checksum,
  // compares the values with those that the caller expects, or searches for NaNs and infinities. Several operations may
  // write the same tensor, so only the result of the last one is compared and searched.
  void after_operation(const IR::SerializedOperationV3& op) {
    if (!was_executed_) return;
    for (const IR::TensorId id : get_op_outputs(context_, op)) {
      const IR::SerializedTensor& serialized_tensor = get_tensor(context_, id);
      if (has_unknown_size(context_, serialized_tensor)) continue;
      const TracedTensor tensor = make_traced_tensor(serialized_tensor);
      if (!tensor.data) continue;
      if (expected_values_) print_hash(id, tensor);
      if (last_writers_[id.index()] != &op) continue;
      if (expected_values_) print_comparison(id, tensor);
      if (finds_non_finite_values_) print_non_finite_element(id, tensor);
    }
  }

 private:
  using printf_integer = unsigned long long;

  std::string execution_prefix() const { return execution_name_.empty() ? execution_name_ : execution_name_ + ": "; }
  printf_integer op_number(const IR::SerializedOperationV3& op) const { return get_op_index(context_, op); }
  printf_integer op_count() const { return context_.operations.size(); }
  const char* tensor_name(IR::TensorId id) const { return get_tensor_debug_name(context_, id.index()); }

  TracedTensor make_traced_tensor(const IR::SerializedTensor& serialized_tensor) const {
    return {make_tensor_view(context_, serialized_tensor), get_tensor_interleave_factors(context_, serialized_tensor)};
  }

  void print_hash(IR::TensorId id, const TracedTensor& tensor) const {
    std::printf("   %s [id=0x%llx] datahash = 0x%x\n", tensor_name(id), printf_integer{id.word},
                tensor_data_hash(tensor));
  }

  // Compares a tensor with the values that the caller expects, and prints the largest difference. The caller has listed
  // the expected values by tensor name. In nested executions, the name begins with `execution_name_`.
  void print_comparison(IR::TensorId id, const TracedTensor& tensor) const {
    const std::string full_name = tensor_name(id);
    std::string name = full_name;
    auto expected = expected_values_->find(execution_name_ + name);
    if (expected == expected_values_->end()) {
      // If a tensor is a view of another one, the compiler has appended this text to the name that the caller knows.
      name = name.substr(0, name.find("{view_of: "));
      expected = expected_values_->find(execution_name_ + name);
    }
    if (expected == expected_values_->end()) {
      // The product of a matrix and a vector is written through a view of another rank. The caller only knows the name
      // of the view's target.
      const IR::SerializedTensor& target = get_storage_root(context_, id);
      const TracedTensor traced_target = make_traced_tensor(target);
      const bool covers_target =
          !last_writers_[target.id.index()] && element_count(tensor) == element_count(traced_target);
      if (covers_target && expected_values_->contains(execution_name_ + tensor_name(target.id)))
        return print_comparison(target.id, traced_target);
      std::printf("  final generator of %s [id=0x%llx] <not in expected_values map>\n", full_name.c_str(),
                  printf_integer{id.word});
      return;
    }
    const Difference difference = compare_with_expected(tensor, expected->second);
    std::printf("  final generator of %s [id=0x%llx] abs_diff=%.2e rel_diff=%.2e\n", name.c_str(),
                printf_integer{id.word}, double(difference.absolute), double(difference.relative));
  }

  void print_non_finite_element(IR::TensorId id, const TracedTensor& tensor) const {
    const NonFiniteElement first_element = nan_inf_scan(tensor);
    if (first_element.kind == NonFiniteElement::none) return;
    const bool is_nan = first_element.kind == NonFiniteElement::nan;
    const std::string bottom_line(84, '_');
    const std::string top_line(is_nan ? 84 : 83, '_');
    std::printf("%s\nVELT Error, %s:\n Tensor [%s] with tensor_id [0x%llx] starting at index [%d] \n%s\n",
                top_line.c_str(), is_nan ? "NAN detected" : "INF detected ", tensor_name(id), printf_integer{id.word},
                static_cast<int>(first_element.index), bottom_line.c_str());
  }

  GraphInternal& context_;
  const VELTDebugIntermediateValueMap* expected_values_;
  bool finds_non_finite_values_;
  std::string execution_name_;
  // For each tensor, the last operation that writes it, in the subgraph or in those that are nested in it. The other
  // branch of a `cond` isn't among them: it writes the same tensors, but isn't executed.
  std::vector<const IR::SerializedOperationV3*> last_writers_;
  bool was_executed_ = false;
};

}  // namespace

int GraphExecuteDebug(GraphInternal& context, uint32_t subgraph, std::string_view name) {
  if (context.debug_operations.empty())
    return report_error(context, "these checks need a graph that was compiled with debug information");
  TracingHooks tracing(context, subgraph, name);
  if (!tracing.print_input_hashes(get_subgraph_function(context, subgraph))) return -1;
  return run_operations(context, subgraph, tracing);
}

template <class T> static NonFiniteElement find_non_finite_element(const TracedTensor& tensor) {
  const auto* data = static_cast<const T*>(tensor.data);
  for (uint64_t i = 0; i < element_count(tensor); ++i) {
    const float value = to_float(data[compute_interleaved_offset(tensor, i)]);
    if (std::isnan(value)) return {.kind = NonFiniteElement::nan, .index = i};
    if (std::isinf(value)) return {.kind = NonFiniteElement::infinity, .index = i};
  }
  return {};
}

NonFiniteElement nan_inf_scan(const TracedTensor& tensor) {
  switch (tensor.data_type) {
    case VELTDataTypeFloat32: return find_non_finite_element<float>(tensor);
    case VELTDataTypeFloat16: return find_non_finite_element<half>(tensor);
    case VELTDataTypeBFloat16: return find_non_finite_element<bf16>(tensor);
    default: return {};
  }
}

// Compares a tensor with the values that the caller expects, and prints the result. Returns the largest absolute
// difference, and its ratio to the largest expected value. Both are NaN if the types or shapes differ.
Difference compare_with_expected(const TracedTensor& tensor, const VELTDebugIntermediateValue& expected) {
  if (expected.data_type != tensor.data_type) {
    log_if_verbose(text<256>("VELT: DEBUG INTERMEDIATE TYPE %u DOES NOT MATCH TENSOR TYPE %u\n", expected.data_type,
                             tensor.data_type));
    return not_comparable;
  }
  if (expected.shape.size() != tensor.rank) {
    std::printf("    Tensor ranks do not match expected.rank=%zu vs observed.rank=%zu\n", expected.shape.size(),
                tensor.rank);
    return not_comparable;
  }
  if (!std::equal(expected.shape.begin(), expected.shape.end(), tensor.size)) {
    std::printf("    Tensor shapes do not match ");
    print_shape("expected.shape", expected.shape);
    print_shape(", observed.shape", std::span(tensor.size, tensor.rank));
    std::printf("\n");
    return not_comparable;
  }
  Difference result = not_comparable;
  bool is_compared = false;
  dispatch_by_type(tensor.data_type, [&]<class T>(std::type_identity<T>) {
    if constexpr (is_comparable<T>) {
      result = compare_elements(tensor, static_cast<const T*>(expected.data));
      is_compared = true;
    }
  });
  if (!is_compared) log_if_verbose(text<256>("VELT: FAILED TO COMPARE TENSOR OF TYPE %u\n", tensor.data_type));
  return result;
}

// A tensor as runs of elements that are contiguous in memory. `runs` has one element for each run.
struct ContiguousRuns {
  view runs;
  size_t run_length;
};

// Divides a tensor into runs of contiguous elements. In a dimension with interleave factor f, groups of f successive
// elements are contiguous. Without interleaving, each element counts as a group. In `runs`, each element stands for a
// whole run of `run_length` elements.
static ContiguousRuns find_contiguous_runs(const TracedTensor& tensor) {
  ContiguousRuns result = {.runs = tensor, .run_length = 1};
  view& runs = result.runs;
  if (tensor.interleave_factors) {
    for (size_t k = 0; k < runs.rank; ++k) {
      result.run_length *= tensor.interleave_factors[k];
      runs.size[k] /= tensor.interleave_factors[k];
    }
  }
  if (runs.rank == 0) return result;
  // Merge the groups along the innermost dimension if they are adjacent.
  const size_t innermost = runs.rank - 1;
  if (runs.stride[innermost] == static_cast<ptrdiff_t>(result.run_length)) {
    result.run_length *= runs.size[innermost];
    runs.size[innermost] = 1;
  }
  return result;
}

uint32_t tensor_data_hash(const TracedTensor& tensor) {
  uint32_t hash = 1;
  if (element_count(tensor) == 0) return hash;
  const auto [runs, run_length] = find_contiguous_runs(tensor);
  const size_t element_size = element_bytes(tensor.data_type);
  const auto* data = static_cast<const std::byte*>(tensor.data);
  for (uint64_t i = 0; i < element_count(runs); ++i) {
    const ptrdiff_t byte_offset = compute_element_offset(runs, i) * static_cast<ptrdiff_t>(element_size);
    hash = compute_adler32(hash, {data + byte_offset, run_length * element_size});
  }
  return hash;
}

// Prints the coordinates of a matrix in a tensor, without the two innermost dimensions.
static void print_slice_header(const view& tensor, uint64_t element_index, std::FILE* file) {
  std::fprintf(file, "-- slice ");
  const Coordinates coordinates = compute_coordinates(tensor, element_index);
  for (size_t k = 0; k + 2 < tensor.rank; ++k) std::fprintf(file, "%s%zu", k ? "," : "", coordinates[k]);
  std::fprintf(file, ",:,: --\n");
}

// Prints all elements of a tensor: one line for each row, and a header before each matrix if there are more than 3
// dimensions.
void dump_tensor_text(const TracedTensor& tensor, std::FILE* file) {
  if (tensor.rank == 0) {
    constexpr uint64_t only_element = 0;
    std::fprintf(file, "scalar %.6f\n", double(read_element_as_float(tensor, only_element)));
    return;
  }
  const size_t column_count = tensor.size[tensor.rank - 1];
  const size_t row_count = tensor.rank > 1 ? tensor.size[tensor.rank - 2] : 0;
  for (uint64_t i = 0; i < element_count(tensor); ++i) {
    const bool begins_slice = tensor.rank > 3 && i % (row_count * column_count) == 0;
    if (begins_slice) print_slice_header(tensor, i, file);
    std::fprintf(file, " %.6f", double(read_element_as_float(tensor, i)));
    const bool ends_row = tensor.rank > 1 && (i + 1) % column_count == 0;
    if (ends_row) std::fprintf(file, "\n");
  }
}

}  // namespace velt
