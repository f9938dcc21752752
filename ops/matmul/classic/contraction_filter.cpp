#include "ops/matmul/classic/contraction_filter.h"

#include "foundation/layout.h"
#include "foundation/message.h"
#include "ops/data_movement/classic/copy_filter.h"

#include <cstring>
#include <new>
#include <string>

namespace velt {
namespace {

// --- The expression -----------------------------------------------------------------------------------

struct named_indices { std::string name, indices; };
struct expression {
  named_indices a, b, output;
  bool has_one_input = false;
};

// Reads "name_indices" up to one of the delimiters, which is read too; without them the indices end with the text.
bool read_operand(std::string_view& text, named_indices& operand, const char* delimiters) {
  const size_t underline = text.find('_');
  if (underline == text.npos) return false;
  operand.name = text.substr(0, underline);
  text.remove_prefix(underline + 1);
  const size_t end = delimiters ? text.find_first_of(delimiters) : text.size();
  if (end == text.npos) return false;
  operand.indices = text.substr(0, end);
  text.remove_prefix(std::min(end + 1, text.size()));
  return true;
}

bool read_expression(const char* operation, expression& e) {
  const auto skip = [](std::string_view& text, const char* characters) {
    text.remove_prefix(std::min(text.find_first_not_of(characters), text.size()));
  };
  std::string_view text = operation;
  const auto read = [&] {
    if (text.size() >= sizeof(tensor_contraction_filter::name) || !read_operand(text, e.a, " ,-")) return false;
    e.has_one_input = text.starts_with('-');
    if (!e.has_one_input) {
      if (text.starts_with(' ')) skip(text, " ");
      if (!read_operand(text, e.b, " -")) return false;
    }
    skip(text, "->");
    return read_operand(text, e.output, nullptr);
  };
  return read() || log_error("VELT Tensor Contraction: invalid op string \"%s\"", operation);
}

// --- Its indices and the tensors ------------------------------------------------------------------------

struct operands { indexed_tensor a, b, output; };

bool check_repetition(const named_indices& operand) {
  for (size_t i = 0; i < operand.indices.size(); ++i)
    if (operand.indices.find(operand.indices[i], i + 1) != std::string::npos)
      return log_error("VELT Tensor Contraction: repeated indices \"%s_%s\"", operand.name.c_str(),
                      operand.indices.c_str());
  return true;
}

bool check_wildcards(const char* name, const operands& o) {
  const indexed_tensor* const all[] = {&o.a, &o.b, &o.output};
  const auto any = [&](auto&& is) { return std::ranges::any_of(all, [&](const indexed_tensor* t) { return is(*t); }); };
  if (o.output.is_open() != (o.a.is_open() || o.b.is_open()))
    return log_error(
        "VELT Tensor Contraction: Wildcard index '*' must appear on both sides of operation or neither: \"%s\"", name);
  if (any([](const indexed_tensor& t) { return t.written == "*"; }))
    return log_error("VELT Tensor Contraction: Wildcard index '*' must appear at most once per index set: \"%s\"",
                     name);
  if (any([](const indexed_tensor& t) { return t.starts_open(); }) &&
      any([](const indexed_tensor& t) { return t.ends_open(); }))
    return log_error(
        "VELT Tensor Contraction: Wildcard index '*' must appear consistently only at start or end of index sets: "
        "\"%s\"",
        name);
  return true;
}

bool check_counts(const char* name, const operands& o) {
  return check_count(
             name, o.a,
             "VELT Tensor Contraction: number of indices from operation (%zu) does not match dimension of input A "
             "descriptor (%zu) \"%s\"",
             false) &&
         check_count(
             name, o.b,
             "VELT Tensor Contraction: number of indices from operation (%zu) does not match dimension of input B "
             "descriptor (%zu) \"%s\"",
             false) &&
         check_count(
             name, o.output,
             "VELT Tensor Contraction: number of indices from operation (%zu) does not match dimension of output "
             "descriptor (%zu) \"%s\"");
}

operand_step step_of(const indexed_tensor& t, size_t dimension) {
  return {t.tensor.size[dimension], t.tensor.stride[dimension], static_cast<int8_t>(dimension)};
}

using operand = operand_step contraction_index::*;

bool refuse_sizes(const char* input, const char* other, unsigned char symbol, size_t d, size_t size, size_t e,
                  size_t other_size) {
  return log_error(
      "VELT Tensor Contraction: '%c', index %zu of %s has size %zu and index %zu of %s has size %zu, but sizes are "
      "required to match",
      symbol, d, input, size, e, other, other_size);
}

// Dimension d of an input is an index of the output: the side of size 1 stands still.
bool match_output(const indexed_tensor& input, const char* name, size_t d, size_t at, operand x, operand y,
                  contraction& c) {
  contraction_index& index = c.kept[at];
  operand_step& step = index.*x;
  step = step_of(input, d);
  if (step.size != 1 && index.size != 1 && step.size != index.size)
    return refuse_sizes(name, "output", input.index[d], d, step.size, at, index.size);
  if (index.size == 1 && step.size != 1) index.size = step.size, index.out = 0;
  for (operand_step* each : {&step, &(index.*y)})
    if (each->dimension >= 0 && each->size != index.size) each->size = index.size, each->stride = 0;
  return true;
}

// Dimension d of a and dimension e of b are summed over.
bool match_inputs(const operands& o, size_t d, size_t e, contraction& c) {
  contraction_index index{o.a.tensor.size[d], 0, step_of(o.a, d), step_of(o.b, e)};
  if (index.size == 1) index.size = index.b.size;
  if (index.b.size != 1 && index.b.size != index.size)
    return refuse_sizes("inputA", "inputB", o.a.index[d], d, index.a.size, e, index.b.size);
  for (operand_step* each : {&index.a, &index.b})
    if (each->size != index.size) each->size = index.size, each->stride = 0;
  c.summed.push_back(index);
  return true;
}

bool list_indices(const char* name, const operands& o, contraction& c) {
  constexpr operand a = &contraction_index::a, b = &contraction_index::b;
  const auto refuse_index = [&](const char* who, const char* others, unsigned char symbol) {
    return log_error("VELT Tensor Contraction: index '%c' of %s does not match any index of %s \"%s\"", symbol, who,
                    others, name);
  };
  for (size_t d = 0; d < o.output.tensor.rank; ++d)
    c.kept.push_back({o.output.tensor.size[d], o.output.tensor.stride[d], {}, {}});
  for (size_t d = 0; d < o.a.tensor.rank; ++d) {
    const unsigned char symbol = o.a.index[d];
    const size_t at = o.output.find(symbol), in_b = o.b.find(symbol);
    const bool is_kept = at < o.output.tensor.rank;
    if (!is_kept && in_b == o.b.tensor.rank) return refuse_index("input A", "inputB or output", symbol);
    if (is_kept ? !match_output(o.a, "inputA", d, at, a, b, c) : !match_inputs(o, d, in_b, c)) return false;
  }
  for (size_t d = 0; d < o.b.tensor.rank; ++d) {
    const unsigned char symbol = o.b.index[d];
    const size_t at = o.output.find(symbol);
    const bool is_kept = at < o.output.tensor.rank;
    if (!is_kept && o.a.find(symbol) == o.a.tensor.rank) return refuse_index("input B", "inputA or output", symbol);
    if (is_kept && !match_output(o.b, "inputB", d, at, b, a, c)) return false;
  }
  for (size_t d = 0; d < c.kept.size(); ++d)
    if (c.kept[d].a.dimension < 0 && c.kept[d].b.dimension < 0)
      return refuse_index("output", "inputA or inputB", o.output.index[d]);
  return true;
}

bool fill_record(tensor_contraction_filter& filter, const expression& e, operands& o) {
  const char* const name = filter.name;
  for (const auto& [t, from] : {std::pair{&o.a, &e.a}, {&o.b, &e.b}, {&o.output, &e.output}}) {
    if (!check_wildcard_position(from->name.c_str(), from->indices) || !check_repetition(*from)) return false;
    t->written = from->indices;
  }
  if (!check_wildcards(name, o) || !check_counts(name, o)) return false;
  if (o.output.written.empty()) o.output.tensor.rank = 0;      // a single element
  const size_t open = std::max({o.a.open_count(), o.b.open_count(), o.output.open_count()});
  for (indexed_tensor* t : {&o.a, &o.b, &o.output}) expand_indices(*t, open);
  contraction& c = filter.terms;
  if (!list_indices(name, o, c)) return false;
  c.a_type = o.a.tensor.data_type;
  c.b_type = o.b.tensor.data_type;
  c.out_type = o.output.tensor.data_type;
  c.half_sums = keeps_narrow_sums(filter.parameters) && c.a_type == VELTDataTypeFloat16 &&
                c.b_type == c.a_type && c.out_type == c.a_type;
  filter.a_rank = o.a.tensor.rank;
  filter.b_rank = o.b.tensor.rank;
  filter.weights = o.b.tensor.data;
  return can_contract(c.a_type, c.b_type, c.out_type) || log_error("Data type combination not supported");
}

// --- A batch --------------------------------------------------------------------------------------------

bool add_batch(contraction& c, size_t size, size_t out, size_t a, size_t b, const char* first) {
  if (size < 2) return true;
  if (c.kept.size() >= max_rank)
    return log_error("VELT Tensor Contraction: After adding batch dimension, %s tensor has too many indices", first);
  const auto step = [&](size_t stride) { return operand_step{size, static_cast<ptrdiff_t>(stride), -1}; };
  c.kept.push_back({size, static_cast<ptrdiff_t>(out), step(a), step(b)});
  return true;
}

// --- Gradients ------------------------------------------------------------------------------------------

// The gradient of input x is a contraction of the output's gradient (as a) with the other input (as b).
struct gradient_of {
  const tensor_contraction_filter& forward;
  operand x, y;
  const char* name;                          // "inA_delta" or "inB_delta"

  bool derive(const view& delta, const view& out_delta, float beta, contraction& c) const {
    const contraction& f = forward.terms;
    const size_t rank = x == &contraction_index::a ? forward.a_rank : forward.b_rank;
    if (delta.rank != rank || out_delta.rank != std::max<size_t>(f.kept.size(), 1))
      return log_error("VELT Tensor Contraction: %s has another number of dimensions than its tensor",
                      delta.rank != rank ? name : "out_delta");
    const auto fits = [&](const contraction_index& index, size_t position) {
      const operand_step& step = index.*x;
      const size_t wanted = step.own_size(), found = delta.size[step.dimension];
      return found == wanted ||
             log_error("VELT Tensor Contraction: %s shape does not match %s shape in dimension %ld (%zu vs %zu)", name,
                      x == &contraction_index::a ? "inputA" : "inputB", static_cast<long>(position), wanted, found);
    };
    const auto stride_in = [&](const operand_step& step) {
      return step.stride == 0 ? 0 : delta.stride[step.dimension];
    };
    for (size_t d = 0; d < f.kept.size(); ++d) {
      const contraction_index& index = f.kept[d];
      const size_t wanted = index.out == 0 ? 1 : index.size;
      if (out_delta.size[d] != wanted)
        return log_error(
            "VELT Tensor Contraction: out_delta shape does not match output shape in dimension %ld (%zu vs %zu)",
            static_cast<long>(d), out_delta.size[d], wanted);
      const operand_step from_output{index.size, index.out == 0 ? 0 : out_delta.stride[d], static_cast<int8_t>(d)};
      if ((index.*x).dimension < 0) {
        c.summed.push_back({index.size, 0, from_output, index.*y});
        continue;
      }
      if (!fits(index, d)) return false;
      c.kept.push_back({index.size, stride_in(index.*x), from_output, index.*y});
    }
    for (size_t k = 0; k < f.summed.size(); ++k) {
      if (!fits(f.summed[k], k)) return false;
      c.kept.push_back({f.summed[k].size, stride_in(f.summed[k].*x), {}, f.summed[k].*y});
    }
    c.a_type = out_delta.data_type;
    c.b_type = y == &contraction_index::a ? f.a_type : f.b_type;
    c.out_type = delta.data_type;
    c.alpha = f.alpha;
    c.accumulate = beta == 1;
    c.half_sums = f.half_sums && c.a_type == VELTDataTypeFloat16 && c.out_type == VELTDataTypeFloat16;
    return can_contract(c.a_type, c.b_type, c.out_type) || log_error("Data type combination not supported");
  }

  int run(size_t batch_size, const contraction_gradient& gradient, const view& out_delta, size_t out_delta_stride,
          float beta, const void* other, size_t other_stride) const {
    if (!gradient.delta->data) return refuse_with_errno("VELT Tensor Contraction: %s->data is NULL", name);
    view delta;
    if (ndarray_to_canonical(*gradient.delta, delta) != 0)
      return refuse_with_errno("VELT Tensor Contraction: %s descriptor is illegal", name);
    contraction c;
    if (!derive(delta, out_delta, beta, c)) return -1;
    if (!add_batch(c, batch_size, gradient.delta_stride, out_delta_stride, other_stride, "out_delta")) return 1;
    return run_contraction(c, forward.route ? find_matmul_route(c) : std::nullopt, delta.data, out_delta.data, other,
                           forward.parameters.thread_count);
  }
};

}  // namespace

filter_record* tensor_contraction_create(const char* operation, const VELTNDArrayDescriptor* a,
                                         const VELTNDArrayDescriptor* b, const VELTNDArrayDescriptor* output,
                                         void* memory, const filter_parameters* parameters, float alpha, float beta) {
  if (beta != 0 && beta != 1)
    return refuse_with_errno<nullptr>("VELT Tensor Contraction: beta must be 0.0 or 1.0 (beta=%.2f)",
                                      static_cast<double>(beta));
  expression e;
  if (!read_expression(operation, e)) return nullptr;
  if (e.has_one_input)
    return create_copysum_filter(operation, e.a.name.c_str(), e.a.indices.c_str(), e.output.name.c_str(),
                                 e.output.indices.c_str(), a, alpha, beta, output, parameters);
  if (e.a.name == "w" && e.b.name == "w")
    return refuse_with_errno<nullptr>("VELT Tensor Contraction: both inputA and inputB cannot be weights \"%s\"",
                                      operation);
  if (e.a.name == "w") {
    std::swap(e.a, e.b);
    std::swap(a, b);
  }
  void* const place = memory ? memory : filter_alloc(parameters, sizeof(tensor_contraction_filter));
  if (!place) return refuse_with_errno<nullptr>("VELT Tensor Contraction: Failed to allocate memory for filter");
  auto* const filter = new (place) tensor_contraction_filter{};
  filter->type = filter_type::contraction;
  std::strncpy(filter->name, operation, sizeof filter->name - 1);
  filter->terms.alpha = alpha;
  filter->terms.accumulate = beta == 1;
  filter->in_caller_memory = memory != nullptr;
  if (parameters) filter->parameters = *parameters;
  filter->b_is_weight = e.b.name == "w";
  filter->quadratic = e.a.name == e.b.name;

  operands o;
  const struct { const VELTNDArrayDescriptor* from; view& to; message_format<const char*> message; } tensors[] = {
      {a, o.a.tensor, "VELT Tensor Contraction: inputA descriptor is illegal \"%s\""},
      {b, o.b.tensor, "VELT Tensor Contraction: inputB descriptor is illegal \"%s\""},
      {output, o.output.tensor, "VELT Tensor Contraction: ouput descriptor is illegal \"%s\""}};
  const bool is_sound = std::ranges::all_of(tensors, [&](const auto& t) {
    return (t.from && ndarray_to_canonical(*t.from, t.to) == 0) || log_error(t.message, operation);
  });
  const bool is_one = !filter->quadratic || !is_sound || views_equal(o.a.tensor, o.b.tensor) ||
                      log_error("VELT Tensor Contraction: one tensor has two descriptions \"%s\"", operation);
  if (is_sound && is_one && fill_record(*filter, e, o)) {
    filter->route = find_matmul_route(filter->terms);
    return filter;
  }
  tensor_contraction_destroy(filter);
  return nullptr;
}

void tensor_contraction_destroy(tensor_contraction_filter* filter) {
  if (!filter || filter->in_caller_memory) return;
  const filter_parameters parameters = filter->parameters;
  filter_free(&parameters, filter);
}

size_t tensor_contraction_input_count(const tensor_contraction_filter& filter) {
  return filter.b_is_weight || filter.quadratic ? 1 : 2;
}

int tensor_contraction_apply(const tensor_contraction_filter& filter, size_t batch_size, const void* a, size_t a_stride,
                             const void* b, size_t b_stride, void* c, size_t c_stride, uint64_t* workspace_size) {
  if (!b && !workspace_size && tensor_contraction_input_count(filter) == 2)
    return refuse_with_errno<1>(
        "VELT Tensor Contraction: inputB pointer must not be NULL unless B is a weight or the operation is quadratic.");
  contraction terms = filter.terms;
  if (!add_batch(terms, batch_size, c_stride, a_stride,
                 filter.quadratic     ? a_stride
                 : filter.b_is_weight ? 0
                                      : b_stride,
                 "inputA"))
    return 1;
  const size_t threads = filter.parameters.thread_count;
  if (workspace_size) {
    *workspace_size = contraction_workspace(terms, filter.route, threads) + 128;
    return 0;
  }
  const void* const other = filter.quadratic ? a : filter.b_is_weight ? filter.weights : b;
  if (!a || !other || !c) return refuse_with_errno("VELT Tensor Contraction: inputs and output must not be NULL");
  return run_contraction(terms, filter.route, c, a, other, threads);
}

int tensor_contraction_apply_backward(const tensor_contraction_filter& filter, size_t batch_size,
                                      const contraction_gradient& a, const contraction_gradient& b,
                                      const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride) {
  if (filter.quadratic && b.delta)
    return refuse_with_errno(
        "VELT Tensor Contraction: inB_delta calculation is non-sensical for a contraction of a tensor with itself.");
  const auto check = [&](const char* name, const char* other_name, const void* other) {
    if (!other)
      return log_error("VELT Tensor Contraction: %s calculation requires %s to be non-NULL", name, other_name);
    if (!out_delta || !out_delta->data)
      return log_error(
          "VELT Tensor Contraction: %s calculation requires out_delta (and out_delta->data) to be non-NULL", name);
    return true;
  };
  const gradient_of of_a{filter, &contraction_index::a, &contraction_index::b, "inA_delta"};
  const gradient_of of_b{filter, &contraction_index::b, &contraction_index::a,
                         filter.quadratic ? "inA_delta" : "inB_delta"};
  const void* const second = filter.quadratic ? a.input : filter.b_is_weight ? filter.weights : b.input;
  const size_t second_stride = filter.quadratic ? a.input_stride : filter.b_is_weight ? 0 : b.input_stride;
  view delta;
  const auto read_delta = [&] {
    return ndarray_to_canonical(*out_delta, delta) == 0 ||
           log_error("VELT Tensor Contraction: out_delta descriptor is illegal");
  };
  if (a.delta) {
    if (!check("inA_delta", filter.quadratic ? "inA" : "inB", second) || !read_delta()) return -1;
    int status = of_a.run(batch_size, a, delta, out_delta_stride, a.beta, second, second_stride);
    // A tensor that is both inputs gets the second one's share, too.
    if (status == 0 && filter.quadratic)
      status = of_b.run(batch_size, a, delta, out_delta_stride, 1, a.input, a.input_stride);
    if (status != 0) return status;
  }
  if (!b.delta) return 0;
  if (!check("inB_delta", "inA", a.input) || !read_delta()) return -1;
  contraction_gradient wanted = b;
  if (filter.b_is_weight) wanted.delta_stride = 0;             // the sum over the batch
  return of_b.run(batch_size, wanted, delta, out_delta_stride, b.beta, a.input, a.input_stride);
}

}  // namespace velt
