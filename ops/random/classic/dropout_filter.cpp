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
#include <new>

namespace velt {
namespace {

constexpr size_t max_dropout_rank = 7;         // a view has at most 8 dimensions, and the batch needs one

bool check_dropout_parameters(const dropout_layer_parameters& layer) {
  if (!(layer.rate >= 0 && layer.rate <= 1)) return log_error("VELT Dropout: rate must be in the range [0.0, 1.0].");
  if (!is_floating(layer.i_desc.data_type)) return log_error("VELT Dropout: Unsupported input data type");
  return layer.o_desc.data_type == layer.i_desc.data_type ||
         log_error("VELT Dropout: Input and Output data types must be the same");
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
  return std::equal(input.size, input.size + input.rank, output.size) || log_error(shape_mismatch_message);
}

// Sorts the dimensions of a layer's input and output by ascending stride of the input. Random words are assigned to
// elements in this order. Input and output must have the same layout.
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
  dropout_pass(const dropout_filter& filter, const view& out, const view& in, bool accumulate)
      : out_(out),
        in_(in),
        accumulate_(accumulate),
        threads_(layer_thread_count(filter.parameters)),
        threshold_(static_cast<uint32_t>(static_cast<double>(filter.rate) * 4294967295.0)),
        drops_all_(filter.rate == 1),
        scale_(1 / (1 - filter.rate)),
        to_fp32_(in.data_type, VELTDataTypeFloat32),
        from_fp32_(VELTDataTypeFloat32, out.data_type) {
    loop_nest<2> mask_broadcast_nest;
    for (size_t k = 0; k < out.rank; ++k)
      (filter.mask_broadcast_dims >> k & 1 ? mask_broadcast_nest : random_word_nest_)
          .add_dimension(out.size[k], {out.stride[k], in.stride[k]});
    remove_unit_dimensions(random_word_nest_);
    remove_unit_dimensions(mask_broadcast_nest);
    merge_dimensions(random_word_nest_);
    merge_dimensions(mask_broadcast_nest);
    const auto innermost_stride = [](const loop_nest<2>& nest, size_t i) {
      return nest.rank == 0 ? 1 : nest.stride[i][0];
    };
    const loop_nest<2>& inner_nest = mask_broadcast_nest.rank == 0 ? random_word_nest_ : mask_broadcast_nest;
    rounds_products_ = from_fp32_.source_size() != from_fp32_.destination_size() &&
                       innermost_stride(inner_nest, 0) == 1 && innermost_stride(inner_nest, 1) == 1;
    if (rounds_products_) round_to_type(&scale_, 1);

    elements_per_word_ = mask_broadcast_nest.run_count();
    word_strides_ = {innermost_stride(random_word_nest_, 0), innermost_stride(random_word_nest_, 1)};
    has_word_per_element_ = mask_broadcast_nest.rank == 0 ||
                            (random_word_nest_.rank != 0 && word_strides_[0] < mask_broadcast_nest.stride[0][0]);
    if (has_word_per_element_) element_nest_.add_dimension(1, {word_strides_[0], word_strides_[1], 1});
    for (size_t k = 0; k < mask_broadcast_nest.rank; ++k)
      element_nest_.add_dimension(mask_broadcast_nest.size[k],
                                  {mask_broadcast_nest.stride[0][k], mask_broadcast_nest.stride[1][k], 0});
    if (!has_word_per_element_) element_nest_.add_dimension(1, {word_strides_[0], word_strides_[1], 1});
    run_strides_ = {element_nest_.stride[0][0], element_nest_.stride[1][0]};
    element_nest_.run_length = element_nest_.size[0];
    element_nest_.remove_dimension(0);
    if (has_word_per_element_ && random_word_nest_.rank != 0)
      random_word_nest_.run_length *= random_word_nest_.size[0], random_word_nest_.remove_dimension(0);
  }

  // Applies dropout to all elements. If the dropout rate is 0, no random words are drawn from `stream`. So forward
  // passes for validation, which no backward pass follows, don't change the random words of later passes.
  void apply_dropout(pcg32_stream& stream) const {
    const size_t run_count = random_word_nest_.run_count();
    if (run_count == 0 || elements_per_word_ == 0) return;
    const work_split split = split_groups(run_count, random_word_nest_.run_length, elements_per_word_, threads_ == 1);
    for_each_chunk(split, random_word_nest_.run_length, threads_,
                   [&](range runs, size_t first_word, size_t word_count) {
                     pcg32_stream chunk_stream = stream;
                     chunk_stream.skip_words(runs.begin * random_word_nest_.run_length + first_word);
                     if (has_word_per_element_)
                       for_each_run(random_word_nest_, runs, [&](const auto& offsets, size_t) {
                         draw_and_apply_words(chunk_stream, offsets, first_word, word_count);
                       });
                     else
                       for_each_inner_loop(random_word_nest_, runs, [&](const auto& offsets, size_t n) {
                         draw_and_apply_words(chunk_stream, offsets, 0, n);
                       });
                   });
    if (threshold_ != 0) stream.skip_words(run_count * random_word_nest_.run_length);
  }

 private:
  static constexpr size_t max_elements = input_packer::max_elements;

  // Rounds fp32 values to the 16-bit type of the output.
  void round_to_type(float* x, size_t n) const {
    uint16_t rounded[max_elements];
    from_fp32_.convert(n, x, rounded);
    to_fp32_.convert(n, rounded, x);
  }

  bool is_dropped(uint32_t word) const { return drops_all_ || word < threshold_; }

  // Draws `word_count` random words, and processes the elements that use them.
  void draw_and_apply_words(pcg32_stream& stream, const std::array<ptrdiff_t, 2>& offsets, size_t first_word,
                            size_t word_count) const {
    uint32_t random_words[max_elements];
    loop_nest<3> element_nest = element_nest_;
    for (size_t chunk_size; word_count != 0; first_word += chunk_size, word_count -= chunk_size) {
      chunk_size = std::min(max_elements, word_count);
      stream.draw_words(random_words, chunk_size);
      (has_word_per_element_ ? element_nest.run_length : element_nest.size[element_nest.rank - 1]) = chunk_size;
      const auto offset = static_cast<ptrdiff_t>(first_word);
      process_elements(element_nest, random_words,
                       {offsets[0] + offset * word_strides_[0], offsets[1] + offset * word_strides_[1]});
    }
  }

  // Processes all elements that use the given random words. The last operand of `element_nest` is the index of an
  // element's random word. Short innermost loops are merged into longer ones.
  void process_elements(const loop_nest<3>& element_nest, const uint32_t* random_words,
                        const std::array<ptrdiff_t, 2>& offsets) const {
    if (element_nest.rank == 0 && has_word_per_element_)
      return process_run(offsets, random_words, element_nest.run_length);
    constexpr size_t max_short_run = 128;
    if (run_strides_[0] == 1 && run_strides_[1] == 1 && element_nest.stride[0] == element_nest.stride[1] &&
        has_short_runs(element_nest, max_short_run)) {
      input_packer packed_random_words;
      packed_random_words.set_input(element_nest, 2, !has_word_per_element_, random_words, sizeof *random_words);
      for (size_t i = 0, n, total = element_nest.run_count() * element_nest.run_length; i < total; i += n) {
        n = std::min(max_elements, total - i);
        const auto offset = static_cast<ptrdiff_t>(i);
        process_run({offsets[0] + offset, offsets[1] + offset},
                    static_cast<const uint32_t*>(packed_random_words.get_packed_elements(i, n)), n);
      }
      return;
    }
    uint32_t repeated_random_words[max_elements];
    for_each_run(element_nest, all_runs(element_nest), [&](const auto& run_offsets, size_t run_length) {
      if (!has_word_per_element_) {
        if (accumulate_ && is_dropped(random_words[run_offsets[2]])) return;
        std::fill_n(repeated_random_words, std::min(max_elements, run_length), random_words[run_offsets[2]]);
      }
      for (size_t i = 0, n; i < run_length; i += n) {
        n = std::min(max_elements, run_length - i);
        const auto chunk_offset = static_cast<ptrdiff_t>(i);
        process_run({offsets[0] + run_offsets[0] + chunk_offset * run_strides_[0],
                     offsets[1] + run_offsets[1] + chunk_offset * run_strides_[1]},
                    has_word_per_element_ ? random_words + i : repeated_random_words, n);
      }
    });
  }

  // Applies dropout to n successive elements. random_words[i] is the random word of element i.
  void process_run(const std::array<ptrdiff_t, 2>& offsets, const uint32_t* random_words, size_t n) const {
    const auto load_as_fp32 = [&](const view& tensor, size_t i, float* x) {
      if (run_strides_[i] == 1) return to_fp32_.convert(n, element_ptr(tensor, offsets[i]), x);
      to_fp32_.convert_transposed(1, n, element_ptr(tensor, offsets[i]), static_cast<size_t>(run_strides_[i]), x, n);
    };
    float values[max_elements], output_values[max_elements];
    load_as_fp32(in_, 1, values);
    if (drops_all_) std::fill_n(values, n, 0.0f);
    else select_kernels_for_cpu(random_table).apply_dropout(random_words, n, threshold_, scale_, values);
    if (accumulate_) {
      load_as_fp32(out_, 0, output_values);
      if (rounds_products_) round_to_type(values, n);
      // Dropped elements add -0, which leaves the old output unchanged, even if it is -0.
      if (elements_per_word_ != 1)
        for (size_t i = 0; i < n; ++i) values[i] = is_dropped(random_words[i]) ? -0.0f : values[i];
      for (size_t i = 0; i < n; ++i) values[i] = output_values[i] + values[i];
    }
    if (run_strides_[0] == 1) from_fp32_.convert(n, values, element_ptr(out_, offsets[0]));
    else
      from_fp32_.convert_transposed(n, 1, values, n, element_ptr(out_, offsets[0]),
                                    static_cast<size_t>(run_strides_[0]));
  }

  const view &out_, &in_;
  const bool accumulate_;
  const size_t threads_;
  const uint32_t threshold_;
  const bool drops_all_;
  float scale_;
  const element_conversion to_fp32_, from_fp32_;
  // Whether the results of dropout are rounded to the output's type before they are added to the output, as for
  // contiguous 16-bit elements.
  bool rounds_products_;
  loop_nest<2> random_word_nest_;              // loops over all random words
  std::array<ptrdiff_t, 2> word_strides_;      // distance from the elements that use one random word to those that use
                                               // the next one, in the output and the input
  size_t elements_per_word_;                   // number of elements that share a random word
  // Whether each element of the innermost loop has its own random word. Otherwise, all of them share one word.
  bool has_word_per_element_;
  // Loops over the elements that use several successive random words. The number of words is set for each call.
  loop_nest<3> element_nest_;
  std::array<ptrdiff_t, 2> run_strides_;       // stride of the innermost loop, in the output and in the input
};

view make_batch_view(view tensor, void* data, size_t batch_size, size_t batch_stride) {
  tensor.data = data;
  return batch_size < 2 ? tensor : add_batch_dimension(tensor, batch_size, batch_stride);
}

bool check_strides(size_t batch_size, size_t in_stride, size_t out_stride) {
  if (batch_size > 1 && in_stride == 0) return log_error("VELT Dropout: batch_size>1 and in_stride is 0");
  return batch_size < 2 || out_stride != 0 || log_error("VELT Dropout: batch_size>1 and out_stride is 0");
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
  VELTNDArrayDescriptor pointer{};
  if (target != VELTPointerTargetDropoutRate)
    return report_failure("Unsupported target %d", static_cast<int>(target)), pointer;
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
  const pcg32_stream initial_stream(layer->seed);
  auto* const filter = new (memory) dropout_filter{{filter_type::dropout},
                                                   layer->rate,
                                                   layer->shared_axes_mask & ((1u << input.rank) - 1),
                                                   input,
                                                   output,
                                                   input,
                                                   output,
                                                   {initial_stream, initial_stream},
                                                   copy_filter_parameters(parameters)};
  if (layer->i_desc.layout == layer->o_desc.layout) sort_dimensions_by_stride(*filter);
  return filter;
}

int dropout_filter_apply(dropout_filter& filter, const filter_call& call) {
  if (!call.in) return report_failure_with_errno("VELT Dropout: input pointer is NULL");
  if (!call.out) return report_failure_with_errno("VELT Dropout: output pointer is NULL");
  if (!check_strides(call.batch_size, call.in_stride, call.out_stride)) return -1;
  if (call.in == call.out && filter.rate == 0) return 0;
  const view out = make_batch_view(filter.output, call.out, call.batch_size, call.out_stride),
             in = make_batch_view(filter.input, const_cast<void*>(call.in), call.batch_size, call.in_stride);
  dropout_pass(filter, out, in, false).apply_dropout(filter.state.forward);
  return 0;
}

int dropout_filter_apply_backward(dropout_filter& filter, size_t batch_size, const filter_gradients& gradients) {
  if (!gradients.in_delta || !gradients.in_delta->data)
    return report_failure_with_errno("VELT Dropout: input pointer is NULL");
  if (!gradients.out_delta || !gradients.out_delta->data)
    return report_failure_with_errno("VELT Dropout: output pointer is NULL");
  if (!check_strides(batch_size, gradients.in_delta_stride, gradients.out_delta_stride)) return -1;
  if (filter.rate == 0 && gradients.in_delta->data == gradients.out_delta->data) return 0;
  if (!has_same_layout(*gradients.in_delta, filter.declared_input))
    return report_failure_with_errno(
        "VELT Dropout: input_delta layout, shape and stride must match layer_params->i_desc");
  if (!has_same_layout(*gradients.out_delta, filter.declared_output))
    return report_failure_with_errno(
        "VELT Dropout: output_delta layout, shape and stride must match layer_params->o_desc");
  if (!is_floating(gradients.in_delta->data_type) || gradients.in_delta->data_type != gradients.out_delta->data_type)
    return report_failure_with_errno("VELT Dropout: Input and Output data types must be the same");
  view in_delta_view = make_batch_view(filter.input, gradients.in_delta->data, batch_size, gradients.in_delta_stride),
       out_delta_view =
           make_batch_view(filter.output, gradients.out_delta->data, batch_size, gradients.out_delta_stride);
  in_delta_view.data_type = out_delta_view.data_type = gradients.in_delta->data_type;
  dropout_pass(filter, in_delta_view, out_delta_view, is_accumulated_gradient(gradients.in_delta))
      .apply_dropout(filter.state.backward);
  return 0;
}

void dropout_advance_state(dropout_filter& filter, uint64_t word_count) {
  filter.state.forward.skip_words(word_count);
  filter.state.backward.skip_words(word_count);
}

}  // namespace velt
