#include "ops/random/classic/dropout_filter.h"

#include "foundation/element.h"
#include "foundation/filter_text.h"
#include "foundation/input_packer.h"
#include "foundation/layout.h"
#include "foundation/work_split.h"
#include "kernels/conversion/conversion.h"
#include "kernels/random/random_kernels.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <limits>
#include <new>

namespace velt {
namespace {

constexpr size_t max_dropout_rank = 7;         // a view has at most 8 dimensions, and the batch needs one

bool check_dropout_parameters(const dropout_layer_parameters& layer) {
  if (!(layer.rate >= 0 && layer.rate <= 1)) return log_error("VELT Dropout: rate must be in the range [0.0, 1.0].");
  if (!is_floating(layer.i_desc.data_type)) return log_error("VELT Dropout: Unsupported input data type");
  if (layer.o_desc.data_type != layer.i_desc.data_type)
    return log_error("VELT Dropout: Input and Output data types must be the same");
  return true;
}

bool load_views(const dropout_layer_parameters& layer, view& input, view& output) {
  if (ndarray_to_canonical(layer.i_desc, input) != 0)
    return log_error("VELT Dropout: Error input descriptor is invalid");
  if (ndarray_to_canonical(layer.o_desc, output) != 0)
    return log_error("VELT Dropout: Error output descriptor is invalid");
  constexpr const char* shape_mismatch_message = "VELT Dropout: Input and output descriptors must have the same shape.";
  if (input.rank != output.rank) return log_error(shape_mismatch_message);
  if (input.rank > max_dropout_rank)
    return log_error("VELT Dropout: Tensors with dimension greater than %u are not supported.",
                     unsigned{max_dropout_rank});
  if (!have_same_sizes(input, output)) return log_error(shape_mismatch_message);
  return true;
}

// Sorts the dimensions of a layer's input and output by ascending stride of the input. Random words are assigned to
// elements in this order. Input and output must have the same layout. `mask_broadcast_dims` has a bit for each
// dimension whose elements are dropped together, so its bits are sorted in the same way.
void sort_dimensions_by_stride(dropout_filter& filter) {
  const size_t rank = filter.input.rank;
  size_t dims_by_stride[max_rank];
  for (size_t k = 0; k < rank; ++k) dims_by_stride[k] = k;
  std::stable_sort(dims_by_stride, dims_by_stride + rank,
                   [&](size_t a, size_t b) { return filter.input.stride[a] < filter.input.stride[b]; });
  const view input = filter.input, output = filter.output;
  const uint32_t mask_broadcast_dims = std::exchange(filter.mask_broadcast_dims, 0);
  for (size_t k = 0; k < rank; ++k) {
    const size_t source_dim = dims_by_stride[k];
    filter.input.size[k] = filter.output.size[k] = input.size[source_dim];
    filter.input.stride[k] = input.stride[source_dim];
    filter.output.stride[k] = output.stride[source_dim];
    filter.mask_broadcast_dims |= (mask_broadcast_dims >> source_dim & 1) << k;
  }
}

// --- Passes --------------------------------------------------------------------------------------------------

// Applies dropout to a tensor or to a gradient. Each random word decides whether an element is dropped, or a group of
// elements that are always dropped together.
class dropout_pass {
 public:
  // Prepares the loops over all elements. If `accumulate` is set, the results are added to the old values of `out`.
  //
  // A random word of 32 bits drops an element if it is less than `threshold_`. Elements along the dimensions in
  // `mask_broadcast_dims` share a word, so they are dropped together. `random_word_nest_` loops over the words, and
  // `group_nest` over the elements that share a word.
  dropout_pass(const dropout_filter& filter, const view& out, const view& in, bool accumulate)
      : out_(out),
        in_(in),
        accumulate_(accumulate),
        threads_(layer_thread_count(filter.parameters)),
        threshold_(static_cast<uint32_t>(static_cast<double>(filter.rate) * std::numeric_limits<uint32_t>::max())),
        drops_all_(filter.rate == 1),
        scale_(1 / (1 - filter.rate)),
        to_fp32_(in.data_type, VELTDataTypeFloat32),
        from_fp32_(VELTDataTypeFloat32, out.data_type) {
    loop_nest<2> group_nest;                     // loops over the elements that share a random word
    for (size_t k = 0; k < out.rank; ++k) {
      const bool shares_words = filter.mask_broadcast_dims >> k & 1;
      (shares_words ? group_nest : random_word_nest_).add_dimension(out.size[k], {out.stride[k], in.stride[k]});
    }
    remove_unit_dimensions(random_word_nest_);
    remove_unit_dimensions(group_nest);
    merge_dimensions(random_word_nest_);
    merge_dimensions(group_nest);
    elements_per_word_ = group_nest.run_count();
    word_strides_ = innermost_strides(random_word_nest_);

    const strides element_strides = group_nest.rank == 0 ? word_strides_ : innermost_strides(group_nest);
    const bool are_contiguous = element_strides[out_operand] == 1 && element_strides[in_operand] == 1;
    // If the output has a 16-bit type, whose size differs from that of fp32, the scale is rounded to this type, and so
    // are the products before `accumulate` adds them. With strided elements, only the final results are rounded.
    rounds_products_ = from_fp32_.source_size() != from_fp32_.destination_size() && are_contiguous;
    if (rounds_products_) round_to_type(&scale_, 1);
    plan_element_loops(group_nest);
  }

  // Applies dropout to all elements. If the dropout rate is 0, no random words are drawn from `stream`. So forward
  // passes for validation, which no backward pass follows, don't change the random words of later passes. Each chunk of
  // the work skips the words of the chunks before it, so the results don't depend on the number of threads.
  void apply_dropout(pcg32_stream& stream) const {
    const size_t run_count = random_word_nest_.run_count(), words_per_run = random_word_nest_.run_length;
    if (run_count == 0 || elements_per_word_ == 0) return;
    const work_split split = split_groups({.run_count = run_count,
                                           .run_length = words_per_run,
                                           .group_size = elements_per_word_,
                                           .single_thread = threads_ == 1});
    for_each_chunk(split, words_per_run, threads_, [&](range runs, size_t first_word, size_t word_count) {
      pcg32_stream chunk_stream = stream;
      chunk_stream.skip_words(runs.begin * words_per_run + first_word);
      process_runs_of_words(chunk_stream, runs, {first_word, first_word + word_count});
    });
    const bool draws_words = threshold_ != 0;            // the dropout rate isn't 0
    if (draws_words) stream.skip_words(run_count * words_per_run);
  }

 private:
  static constexpr size_t max_elements = input_packer::max_elements;
  // Indices of offsets and strides. The third operand of `element_nest_` is the array of random words.
  enum operand : size_t { out_operand, in_operand, word_operand };
  using strides = std::array<ptrdiff_t, 2>;      // in the output and in the input
  using offsets = std::array<ptrdiff_t, 2>;

  static strides innermost_strides(const loop_nest<2>& nest) {
    if (nest.rank == 0) return {1, 1};
    return {nest.stride[out_operand][0], nest.stride[in_operand][0]};
  }

  // Sets `element_nest_`, which has a loop over successive random words, and the loops of `group_nest`, which are those
  // over the elements that share a word. The innermost loop is the one with the smallest stride. For example, if all
  // pixels of a channel share a word, this is the loop over the pixels. But if the channels of each pixel are adjacent,
  // it is the loop over the words.
  //
  // The innermost loop becomes the runs. `has_word_per_element_` tells that it is the loop over the words, so that each
  // element of a run has a word of its own. Otherwise, all elements of a run share a word.
  void plan_element_loops(const loop_nest<2>& group_nest) {
    // `group_nest` has no loops if each element has its own word, and `random_word_nest_` if there is only one word.
    has_word_per_element_ = group_nest.rank == 0 || (random_word_nest_.rank != 0 &&
                                                     word_strides_[out_operand] < group_nest.stride[out_operand][0]);
    const auto add_word_loop = [&] {
      constexpr size_t any_size = 1;             // set later, for each call
      element_nest_.add_dimension(any_size, {word_strides_[out_operand], word_strides_[in_operand], 1});
    };
    if (has_word_per_element_) add_word_loop();
    for (size_t k = 0; k < group_nest.rank; ++k)
      element_nest_.add_dimension(group_nest.size[k],
                                  {group_nest.stride[out_operand][k], group_nest.stride[in_operand][k], 0});
    if (!has_word_per_element_) add_word_loop();

    // The innermost loops become runs, which don't need to be contiguous here. If there is a word for each element,
    // successive words also become runs of `random_word_nest_`, so that they can be split for threads.
    run_strides_ = {element_nest_.stride[out_operand][0], element_nest_.stride[in_operand][0]};
    element_nest_.run_length = element_nest_.size[0];
    element_nest_.remove_dimension(0);
    if (has_word_per_element_ && random_word_nest_.rank != 0) {
      random_word_nest_.run_length = random_word_nest_.size[0];
      random_word_nest_.remove_dimension(0);
    }
  }

  // Rounds fp32 values to the 16-bit type of the output.
  void round_to_type(float* x, size_t n) const {
    uint16_t rounded[max_elements];
    from_fp32_.convert(n, x, rounded);
    to_fp32_.convert(n, rounded, x);
  }

  bool is_dropped(uint32_t word) const { return drops_all_ || word < threshold_; }

  // Processes the elements that use the random words `words` of each run in `runs`.
  void process_runs_of_words(pcg32_stream& stream, range runs, range words) const {
    if (has_word_per_element_) {
      for_each_run(random_word_nest_, runs, [&](const offsets& run_offsets, size_t) {
        draw_and_apply_words(stream, run_offsets, words);
      });
    } else {
      // Each run has a single word. The words of the innermost loop are drawn together.
      for_each_inner_loop(random_word_nest_, runs, [&](const offsets& loop_offsets, size_t word_count) {
        draw_and_apply_words(stream, loop_offsets, {0, word_count});
      });
    }
  }

  // Draws random words, and processes the elements that use them. The elements of word 0 begin at `word_offsets`.
  void draw_and_apply_words(pcg32_stream& stream, const offsets& word_offsets, range words) const {
    uint32_t random_words[max_elements];
    loop_nest<3> element_nest = element_nest_;
    size_t& word_loop_size =
        has_word_per_element_ ? element_nest.run_length : element_nest.size[element_nest.rank - 1];
    for_each_subrange(words, max_elements, [&](range chunk) {
      word_loop_size = chunk.size();
      stream.draw_words(random_words, word_loop_size);
      process_elements(element_nest, random_words,
                       advance(word_offsets, static_cast<ptrdiff_t>(chunk.begin), word_strides_));
    });
  }

  static offsets advance(const offsets& start, ptrdiff_t steps, const strides& step_strides) {
    return {start[out_operand] + steps * step_strides[out_operand],
            start[in_operand] + steps * step_strides[in_operand]};
  }

  // Processes all elements that use the given random words. `start` has the offsets of the first element. If
  // `has_word_per_element_` is set, element i of a run uses word i. Otherwise, all elements of a run share a word.
  // Short runs get a copy of the word for each element, so they are processed in the same way in both cases.
  void process_elements(const loop_nest<3>& element_nest, const uint32_t* random_words, const offsets& start) const {
    constexpr size_t max_short_run = 128;
    const bool have_contiguous_runs = run_strides_[out_operand] == 1 && run_strides_[in_operand] == 1;
    const bool have_same_strides = element_nest.stride[out_operand] == element_nest.stride[in_operand];
    if (element_nest.rank == 0 && has_word_per_element_)
      process_run(start, random_words, element_nest.run_length);
    else if (have_contiguous_runs && have_same_strides && has_short_runs(element_nest, max_short_run))
      process_short_runs(element_nest, random_words, start);
    else if (has_word_per_element_)
      process_runs_with_own_words(element_nest, random_words, start);
    else
      process_runs_with_shared_words(element_nest, random_words, start);
  }

  // Processes many short runs at once. Their elements are contiguous, and each gets a copy of its random word.
  void process_short_runs(const loop_nest<3>& element_nest, const uint32_t* random_words, const offsets& start) const {
    input_packer packed_words;
    packed_words.set_input(element_nest, word_operand, !has_word_per_element_, random_words, sizeof *random_words);
    const size_t element_count = element_nest.run_count() * element_nest.run_length;
    for_each_subrange({0, element_count}, max_elements, [&](range chunk) {
      const size_t n = chunk.size();
      const void* const words = packed_words.get_packed_elements(chunk.begin, n);
      process_run(advance(start, static_cast<ptrdiff_t>(chunk.begin), run_strides_),
                  static_cast<const uint32_t*>(words), n);
    });
  }

  // Element i of each run uses random_words[i]. There are at most `max_elements` words.
  void process_runs_with_own_words(const loop_nest<3>& element_nest, const uint32_t* random_words,
                                   const offsets& start) const {
    for_each_run(element_nest, all_runs(element_nest), [&](const auto& run_offsets, size_t run_length) {
      process_run({start[out_operand] + run_offsets[out_operand], start[in_operand] + run_offsets[in_operand]},
                  random_words, run_length);
    });
  }

  // Processes runs whose elements all use the same random word. A run is the innermost loop over elements.
  // `element_nest` has three operands: the output, the input, and the array of random words. So `run_offsets` has the
  // index of the run's word, besides the offsets of the run.
  void process_runs_with_shared_words(const loop_nest<3>& element_nest, const uint32_t* random_words,
                                      const offsets& start) const {
    uint32_t repeated_words[max_elements];
    for_each_run(element_nest, all_runs(element_nest), [&](const auto& run_offsets, size_t run_length) {
      const uint32_t word = random_words[run_offsets[word_operand]];
      if (accumulate_ && is_dropped(word)) return;       // dropped elements add nothing
      std::fill_n(repeated_words, std::min(max_elements, run_length), word);
      const offsets run_start = {start[out_operand] + run_offsets[out_operand],
                                 start[in_operand] + run_offsets[in_operand]};
      for_each_subrange({0, run_length}, max_elements, [&](range chunk) {
        process_run(advance(run_start, static_cast<ptrdiff_t>(chunk.begin), run_strides_), repeated_words,
                    chunk.size());
      });
    });
  }

  // Applies dropout to n successive elements, up to `max_elements`. random_words[i] is the random word of element i.
  void process_run(const offsets& start, const uint32_t* random_words, size_t n) const {
    float values[max_elements];
    load_as_fp32(in_, start[in_operand], run_strides_[in_operand], n, values);
    if (drops_all_) std::fill_n(values, n, 0.0f);
    else select_kernels_for_cpu(random_table).apply_dropout(random_words, n, threshold_, scale_, values);
    if (accumulate_) add_old_output(start[out_operand], random_words, n, values);

    std::byte* const out = element_ptr(out_, start[out_operand]);
    const ptrdiff_t out_stride = run_strides_[out_operand];
    if (out_stride == 1) from_fp32_.convert(n, values, out);
    else from_fp32_.convert_transposed({.width = n, .height = 1}, {values, n}, {out, static_cast<size_t>(out_stride)});
  }

  void load_as_fp32(const view& tensor, ptrdiff_t offset, ptrdiff_t stride, size_t n, float* x) const {
    const std::byte* const elements = element_ptr(tensor, offset);
    if (stride == 1) to_fp32_.convert(n, elements, x);
    else to_fp32_.convert_transposed({.width = 1, .height = n}, {elements, static_cast<size_t>(stride)}, {x, n});
  }

  // Adds the old values of the output to the results of dropout.
  void add_old_output(ptrdiff_t out_offset, const uint32_t* random_words, size_t n, float* values) const {
    float old_output[max_elements];
    load_as_fp32(out_, out_offset, run_strides_[out_operand], n, old_output);
    if (rounds_products_) round_to_type(values, n);
    // Dropped elements add -0, which leaves the old output unchanged, even if it is -0.
    if (elements_per_word_ != 1)
      for (size_t i = 0; i < n; ++i) values[i] = is_dropped(random_words[i]) ? -0.0f : values[i];
    for (size_t i = 0; i < n; ++i) values[i] = old_output[i] + values[i];
  }

  const view& out_;
  const view& in_;
  const bool accumulate_;
  const size_t threads_;
  const uint32_t threshold_;                   // words below it drop their elements
  const bool drops_all_;
  float scale_;                                // not used if all elements are dropped; then it is infinite
  const element_conversion to_fp32_, from_fp32_;
  // Whether the results of dropout are rounded to the output's type before they are added to the output, as for
  // contiguous 16-bit elements.
  bool rounds_products_;
  loop_nest<2> random_word_nest_;              // loops over all random words
  // Distance from the elements that use a random word to those that use the next one.
  strides word_strides_;
  size_t elements_per_word_;                   // number of elements that share a random word
  // Whether each element of the innermost loop has its own random word. Otherwise, all of them share one word.
  bool has_word_per_element_;
  // Loops over the elements that use several successive random words. The number of words is set for each call. The
  // operands are the output, the input, and the array of random words.
  loop_nest<3> element_nest_;
  strides run_strides_;                        // strides of the innermost loop
};

view make_batch_view(view tensor, void* data, size_t batch_size, size_t batch_stride) {
  tensor.data = data;
  if (batch_size < 2) return tensor;
  return add_batch_dimension(tensor, batch_size, batch_stride);
}

bool check_strides(size_t batch_size, size_t in_stride, size_t out_stride) {
  if (batch_size < 2) return true;
  if (in_stride == 0) return log_error("VELT Dropout: batch_size>1 and in_stride is 0");
  if (out_stride == 0) return log_error("VELT Dropout: batch_size>1 and out_stride is 0");
  return true;
}

// Whether a gradient has the shape and strides of a tensor. The types may differ.
bool has_same_layout(const VELTNDArrayDescriptor& delta, const view& tensor) {
  view delta_view;
  if (ndarray_to_canonical(delta, delta_view) != 0) return false;
  delta_view.data_type = tensor.data_type;
  return views_equal(delta_view, tensor);
}

dropout_filter& as_dropout(const filter_record& base) {
  return const_cast<dropout_filter&>(static_cast<const dropout_filter&>(base));
}

details_text describe_dropout(const dropout_filter& filter) {
  const size_t* const size = filter.input.size;
  return details_text("{ .control = %d, .size { %zu, %zu, %zu, %zu }, .rate = %f, .gain = %f } ",
                      static_cast<int>(filter.mask_broadcast_dims), size[0], size[1], size[2], size[3],
                      static_cast<double>(filter.rate), 1 / (1 - static_cast<double>(filter.rate)));
}

VELTNDArrayDescriptor get_rate_pointer(filter_record& base, VELTPointerTarget target) {
  VELTNDArrayDescriptor pointer{};               // without data if the target isn't supported
  if (target != VELTPointerTargetDropoutRate) {
    report_failure("Unsupported target %d", static_cast<int>(target));
    return pointer;
  }
  pointer.layout = VELTDataLayoutVector;
  pointer.size[0] = 1;
  pointer.data = &as_dropout(base).rate;
  pointer.data_type = VELTDataTypeFloat32;
  return pointer;
}

}  // namespace

const filter_functions dropout_family = {
    .apply = [](const filter_record& f, const filter_call& call) { return dropout_filter_apply(as_dropout(f), call); },
    .backward =
        [](const filter_record& f, const filter_call& call, const filter_gradients& g) {
          return dropout_filter_apply_backward(as_dropout(f), call.batch_size, g);
        },
    .destroy = free_filter<dropout_filter>,
    .state_size = [](const filter_record&) { return sizeof(dropout_filter::streams); },
    .get_state =
        [](const filter_record& f, void* state) {
          std::memcpy(state, &as_dropout(f).state, sizeof(dropout_filter::streams));
          return 0;
        },
    .set_state =
        [](filter_record& f, const void* state) {
          std::memcpy(&as_dropout(f).state, state, sizeof(dropout_filter::streams));
          return 0;
        },
    .get_pointer = get_rate_pointer,
    .log_call =
        [](const filter_record& f, const filter_call&, const char* call_text) {
          log_dump_line("VELT DROPOUT ", describe_dropout(as_dropout(f)).c_str(), call_text, &as_dropout(f).parameters);
        },
};

dropout_filter* create_dropout_filter(const dropout_layer_parameters* layer, const filter_parameters* parameters) {
  if (!layer) return report_failure_with_errno<nullptr>("VELT Dropout: Error layer_params is NULL");
  view input, output;
  if (!check_dropout_parameters(*layer) || !load_views(*layer, input, output)) return nullptr;
  void* const memory = filter_alloc(parameters, sizeof(dropout_filter));
  if (!memory) return report_failure_with_errno<nullptr>("VELT Dropout: Error memory allocation failed");
  auto* const filter = new (memory) dropout_filter{{filter_type::dropout}};
  const uint32_t existing_dims = (1u << input.rank) - 1;
  filter->rate = layer->rate;
  filter->mask_broadcast_dims = layer->shared_axes_mask & existing_dims;
  filter->input = input;
  filter->output = output;
  // The dimensions may be sorted below. Gradients are compared with the layouts that the caller has declared.
  filter->declared_input = input;
  filter->declared_output = output;
  const pcg32_stream initial_stream(layer->seed);
  filter->state = {.forward = initial_stream, .backward = initial_stream};
  if (parameters) filter->parameters = *parameters;
  if (layer->i_desc.layout == layer->o_desc.layout) sort_dimensions_by_stride(*filter);
  return filter;
}

int dropout_filter_apply(dropout_filter& filter, const filter_call& call) {
  if (!call.in) return report_failure_with_errno("VELT Dropout: input pointer is NULL");
  if (!call.out) return report_failure_with_errno("VELT Dropout: output pointer is NULL");
  if (!check_strides(call.batch_size, call.in_stride, call.out_stride)) return -1;
  if (call.in == call.out && filter.rate == 0) return 0;
  const view out = make_batch_view(filter.output, call.out, call.batch_size, call.out_stride);
  const view in = make_batch_view(filter.input, const_cast<void*>(call.in), call.batch_size, call.in_stride);
  constexpr bool accumulate = false;
  dropout_pass(filter, out, in, accumulate).apply_dropout(filter.state.forward);
  return 0;
}

// Computes the gradient of the input: drops the same elements of the output's gradient as the forward pass has dropped,
// and scales the others. The layer doesn't store which elements these are, but draws the same random words again.
int dropout_filter_apply_backward(dropout_filter& filter, size_t batch_size, const filter_gradients& gradients) {
  const VELTNDArrayDescriptor* const in_delta = gradients.in_delta;
  const VELTNDArrayDescriptor* const out_delta = gradients.out_delta;
  if (!in_delta || !in_delta->data) return report_failure_with_errno("VELT Dropout: input pointer is NULL");
  if (!out_delta || !out_delta->data) return report_failure_with_errno("VELT Dropout: output pointer is NULL");
  if (!check_strides(batch_size, gradients.in_delta_stride, gradients.out_delta_stride)) return -1;
  if (filter.rate == 0 && in_delta->data == out_delta->data) return 0;
  if (!has_same_layout(*in_delta, filter.declared_input))
    return report_failure_with_errno(
        "VELT Dropout: input_delta layout, shape and stride must match layer_params->i_desc");
  if (!has_same_layout(*out_delta, filter.declared_output))
    return report_failure_with_errno(
        "VELT Dropout: output_delta layout, shape and stride must match layer_params->o_desc");
  if (!is_floating(in_delta->data_type) || in_delta->data_type != out_delta->data_type)
    return report_failure_with_errno("VELT Dropout: Input and Output data types must be the same");

  view in_delta_view = make_batch_view(filter.input, in_delta->data, batch_size, gradients.in_delta_stride);
  view out_delta_view = make_batch_view(filter.output, out_delta->data, batch_size, gradients.out_delta_stride);
  in_delta_view.data_type = in_delta->data_type;   // can differ from the type of the layer's input
  out_delta_view.data_type = out_delta->data_type;
  dropout_pass(filter, in_delta_view, out_delta_view, is_accumulated_gradient(in_delta))
      .apply_dropout(filter.state.backward);
  return 0;
}

void dropout_advance_state(dropout_filter& filter, uint64_t word_count) {
  filter.state.forward.skip_words(word_count);
  filter.state.backward.skip_words(word_count);
}

}  // namespace velt
