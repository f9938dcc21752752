#include "ops/random/classic/dropout_filter.h"

#include "foundation/element.h"
#include "foundation/filter_text.h"
#include "foundation/input_packer.h"
#include "foundation/layout.h"
#include "foundation/work_split.h"
#include "kernels/conversion/conversion.h"
#include "kernels/random/values.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <new>

namespace velt {
namespace {

constexpr size_t most_rank = 7;                // a batch takes one more dimension

bool check_layer(const dropout_layer_parameters& layer) {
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
  constexpr const char* other_shape = "VELT Dropout: Input and output descriptors must have the same shape.";
  if (input.rank != output.rank) return log_error(other_shape);
  if (input.rank > most_rank)
    return log_error("VELT Dropout: Tensors with dimension greater than %u are not supported.", unsigned{most_rank});
  return std::equal(input.size, input.size + input.rank, output.size) || log_error(other_shape);
}

// Elements in the order of their words: by ascending stride of the input where both layouts are alike.
void order(dropout_filter& filter) {
  const size_t rank = filter.input.rank;
  size_t by_stride[max_rank];
  for (size_t k = 0; k < rank; ++k) by_stride[k] = k;
  std::stable_sort(by_stride, by_stride + rank,
                   [&](size_t a, size_t b) { return filter.input.stride[a] < filter.input.stride[b]; });
  const view input = filter.input, output = filter.output;
  const uint32_t shared = std::exchange(filter.shared, 0);
  for (size_t k = 0; k < rank; ++k) {
    const size_t from = by_stride[k];
    filter.input.size[k] = filter.output.size[k] = input.size[from];
    filter.input.stride[k] = input.stride[from];
    filter.output.stride[k] = output.stride[from];
    filter.shared |= (shared >> from & 1) << k;
  }
}

// --- Passes --------------------------------------------------------------------------------------------------

// Elements of one type, from a tensor into another of the same sizes.
class dropout_pass {
 public:
  dropout_pass(const dropout_filter& filter, const view& to, const view& from, bool accumulate)
      : to_(to),
        from_(from),
        accumulate_(accumulate),
        threads_(thread_count_of(filter.parameters)),
        threshold_(static_cast<uint32_t>(static_cast<double>(filter.rate) * 4294967295.0)),
        drops_all_(filter.rate == 1),
        scale_(1 / (1 - filter.rate)),
        widen_(from.data_type, VELTDataTypeFloat32),
        narrow_(VELTDataTypeFloat32, to.data_type) {
    loop_nest<2> shared;
    for (size_t k = 0; k < to.rank; ++k)
      (filter.shared >> k & 1 ? shared : free_).add(to.size[k], {to.stride[k], from.stride[k]});
    drop_units(free_);
    drop_units(shared);
    merge(free_);
    merge(shared);
    const auto step = [](const loop_nest<2>& nest, size_t i) { return nest.rank == 0 ? 1 : nest.stride[i][0]; };
    const loop_nest<2>& first = shared.rank == 0 ? free_ : shared;
    rounds_each_ = narrow_.source_size() != narrow_.destination_size() && step(first, 0) == 1 && step(first, 1) == 1;
    if (rounds_each_) round(&scale_, 1);

    members_ = shared.run_count();
    step_ = {step(free_, 0), step(free_, 1)};
    words_lie_together_ = shared.rank == 0 || (free_.rank != 0 && step_[0] < shared.stride[0][0]);
    if (words_lie_together_) places_.add(1, {step_[0], step_[1], 1});
    for (size_t k = 0; k < shared.rank; ++k) places_.add(shared.size[k], {shared.stride[0][k], shared.stride[1][k], 0});
    if (!words_lie_together_) places_.add(1, {step_[0], step_[1], 1});
    line_ = {places_.stride[0][0], places_.stride[1][0]};
    places_.run_length = places_.size[0];
    places_.remove(0);
    if (words_lie_together_ && free_.rank != 0) free_.run_length *= free_.size[0], free_.remove(0);
  }

  // One word for each element, or for each position whose elements share it. Where nothing is ever dropped none is used
  // up: a validation, which has no gradients, leaves later ones their words.
  void run(pcg32_stream& stream) const {
    const size_t rows = free_.run_count();
    if (rows == 0 || members_ == 0) return;
    const work_split split = split_groups(rows, free_.run_length, members_, threads_ == 1);
    for_each_chunk(split, free_.run_length, threads_, [&](range some, size_t first, size_t count) {
      pcg32_stream own = stream;
      own.skip(some.begin * free_.run_length + first);
      if (words_lie_together_)
        for_each_run(free_, some, [&](const auto& at, size_t) { decide(own, at, first, count); });
      else
        for_each_inner_loop(free_, some, [&](const auto& at, size_t n) { decide(own, at, 0, n); });
    });
    if (threshold_ != 0) stream.skip(rows * free_.run_length);
  }

 private:
  static constexpr size_t most = input_packer::max_elements;

  // To 16 bits and back.
  void round(float* x, size_t n) const {
    uint16_t rounded[most];
    narrow_.run(n, x, rounded);
    widen_.run(n, rounded, x);
  }

  bool drops(uint32_t word) const { return drops_all_ || word < threshold_; }

  // Some neighbouring positions.
  void decide(pcg32_stream& stream, const std::array<ptrdiff_t, 2>& at, size_t first, size_t count) const {
    uint32_t words[most];
    loop_nest<3> places = places_;
    for (size_t n; count != 0; first += n, count -= n) {
      n = std::min(most, count);
      stream.draw(words, n);
      (words_lie_together_ ? places.run_length : places.size[places.rank - 1]) = n;
      const auto offset = static_cast<ptrdiff_t>(first);
      write_places(places, words, {at[0] + offset * step_[0], at[1] + offset * step_[1]});
    }
  }

  // All elements behind some words, which are the last operand of the nest. Short runs are written as one.
  void write_places(const loop_nest<3>& places, const uint32_t* words, const std::array<ptrdiff_t, 2>& at) const {
    if (places.rank == 0 && words_lie_together_) return write(at, words, places.run_length);
    constexpr size_t longest = 128;
    if (line_[0] == 1 && line_[1] == 1 && places.stride[0] == places.stride[1] && has_short_runs(places, longest)) {
      input_packer each;
      each.load(places, 2, !words_lie_together_, words, sizeof *words);
      for (size_t i = 0, n, all = places.run_count() * places.run_length; i < all; i += n) {
        n = std::min(most, all - i);
        const auto offset = static_cast<ptrdiff_t>(i);
        write({at[0] + offset, at[1] + offset}, static_cast<const uint32_t*>(each.at(i, n)), n);
      }
      return;
    }
    uint32_t copies[most];
    for_each_run(places, all_runs(places), [&](const auto& offset, size_t run) {
      if (!words_lie_together_) {
        if (accumulate_ && drops(words[offset[2]])) return;
        std::fill_n(copies, std::min(most, run), words[offset[2]]);
      }
      for (size_t i = 0, n; i < run; i += n) {
        n = std::min(most, run - i);
        const auto step = static_cast<ptrdiff_t>(i);
        write({at[0] + offset[0] + step * line_[0], at[1] + offset[1] + step * line_[1]},
              words_lie_together_ ? words + i : copies, n);
      }
    });
  }

  // Some elements of a line, each with its word.
  void write(const std::array<ptrdiff_t, 2>& at, const uint32_t* words, size_t n) const {
    const auto read = [&](const view& v, size_t i, float* x) {
      if (line_[i] == 1) return widen_.run(n, element_ptr(v, at[i]), x);
      widen_.tile(1, n, element_ptr(v, at[i]), static_cast<size_t>(line_[i]), x, n);
    };
    float x[most], sum[most];
    read(from_, 1, x);
    if (drops_all_) std::fill_n(x, n, 0.0f);
    else for_this_processor(random_table).drop(words, n, threshold_, scale_, x);
    if (accumulate_) {
      read(to_, 0, sum);
      if (rounds_each_) round(x, n);
      if (members_ != 1)                         // what drops together leaves even a -0 as it is
        for (size_t i = 0; i < n; ++i) x[i] = drops(words[i]) ? -0.0f : x[i];
      for (size_t i = 0; i < n; ++i) x[i] = sum[i] + x[i];
    }
    if (line_[0] == 1) narrow_.run(n, x, element_ptr(to_, at[0]));
    else narrow_.tile(n, 1, x, n, element_ptr(to_, at[0]), static_cast<size_t>(line_[0]));
  }

  const view &to_, &from_;
  const bool accumulate_;
  const size_t threads_;
  const uint32_t threshold_;
  const bool drops_all_;
  float scale_;
  const element_conversion widen_, narrow_;
  bool rounds_each_;                           // 16-bit elements side by side: products are rounded before sums
  loop_nest<2> free_;                          // positions with words of their own
  std::array<ptrdiff_t, 2> step_;              // from one to the next
  size_t members_;                             // elements behind each
  bool words_lie_together_;                    // neighbours in memory have different ones
  loop_nest<3> places_;                        // elements behind some positions, without their number
  std::array<ptrdiff_t, 2> line_;              // strides inside a run of them
};

view items_of(view tensor, void* data, size_t batch_size, size_t stride) {
  tensor.data = data;
  return batch_size < 2 ? tensor : with_batch(tensor, batch_size, stride);
}

bool check_strides(size_t batch_size, size_t in_stride, size_t out_stride) {
  if (batch_size > 1 && in_stride == 0) return log_error("VELT Dropout: batch_size>1 and in_stride is 0");
  return batch_size < 2 || out_stride != 0 || log_error("VELT Dropout: batch_size>1 and out_stride is 0");
}

// Whether a gradient lies as the layer's tensor does, of whatever type it is.
bool lies_as(const VELTNDArrayDescriptor& delta, const view& tensor) {
  view given;
  if (ndarray_to_canonical(delta, given) != 0) return false;
  given.data_type = tensor.data_type;
  return views_equal(given, tensor);
}

dropout_filter& as_dropout(const filter_record& record) {
  return const_cast<dropout_filter&>(static_cast<const dropout_filter&>(record));
}

details_text describe(const dropout_filter& filter) {
  const size_t* const size = filter.input.size;
  return details_text("{ .control = %d, .size { %zu, %zu, %zu, %zu }, .rate = %f, .gain = %f } ",
                      static_cast<int>(filter.shared), size[0], size[1], size[2], size[3],
                      static_cast<double>(filter.rate), 1 / (1 - static_cast<double>(filter.rate)));
}

VELTNDArrayDescriptor get_pointer(filter_record& record, VELTPointerTarget target) {
  VELTNDArrayDescriptor pointer{};
  if (target != VELTPointerTargetDropoutRate) return refuse("Unsupported target %d", static_cast<int>(target)), pointer;
  pointer.layout = VELTDataLayoutVector;
  pointer.size[0] = 1;
  pointer.data = &as_dropout(record).rate;
  pointer.data_type = VELTDataTypeFloat32;
  return pointer;
}

}  // namespace

const filter_family dropout_family = {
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
    .pointer = get_pointer,
    .dump =
        [](const filter_record& f, const filter_call&, const char* about) {
          dump_line("VELT DROPOUT ", describe(as_dropout(f)).c_str(), about, &as_dropout(f).parameters);
        },
};

dropout_filter* create_dropout_filter(const dropout_layer_parameters* layer, const filter_parameters* parameters) {
  if (!layer) return refuse_with_errno<nullptr>("VELT Dropout: Error layer_params is NULL");
  view input, output;
  if (!check_layer(*layer) || !load_views(*layer, input, output)) return nullptr;
  void* const memory = filter_alloc(parameters, sizeof(dropout_filter));
  if (!memory) return refuse_with_errno<nullptr>("VELT Dropout: Error memory allocation failed");
  const pcg32_stream seeded(layer->seed);
  auto* const filter = new (memory) dropout_filter{{filter_type::dropout}, layer->rate,
                                                   layer->shared_axes_mask & ((1u << input.rank) - 1), input, output,
                                                   input, output, {seeded, seeded}, copy_filter_parameters(parameters)};
  if (layer->i_desc.layout == layer->o_desc.layout) order(*filter);
  return filter;
}

int dropout_filter_apply(dropout_filter& filter, const filter_call& call) {
  if (!call.in) return refuse_with_errno("VELT Dropout: input pointer is NULL");
  if (!call.out) return refuse_with_errno("VELT Dropout: output pointer is NULL");
  if (!check_strides(call.batch_size, call.in_stride, call.out_stride)) return -1;
  if (call.in == call.out && filter.rate == 0) return 0;
  const view to = items_of(filter.output, call.out, call.batch_size, call.out_stride),
             from = items_of(filter.input, const_cast<void*>(call.in), call.batch_size, call.in_stride);
  dropout_pass(filter, to, from, false).run(filter.state.forward);
  return 0;
}

int dropout_filter_apply_backward(dropout_filter& filter, size_t batch_size, const filter_gradients& g) {
  if (!g.in_delta || !g.in_delta->data) return refuse_with_errno("VELT Dropout: input pointer is NULL");
  if (!g.out_delta || !g.out_delta->data) return refuse_with_errno("VELT Dropout: output pointer is NULL");
  if (!check_strides(batch_size, g.in_delta_stride, g.out_delta_stride)) return -1;
  if (filter.rate == 0 && g.in_delta->data == g.out_delta->data) return 0;
  if (!lies_as(*g.in_delta, filter.given_input))
    return refuse_with_errno("VELT Dropout: input_delta layout, shape and stride must match layer_params->i_desc");
  if (!lies_as(*g.out_delta, filter.given_output))
    return refuse_with_errno("VELT Dropout: output_delta layout, shape and stride must match layer_params->o_desc");
  if (!is_floating(g.in_delta->data_type) || g.in_delta->data_type != g.out_delta->data_type)
    return refuse_with_errno("VELT Dropout: Input and Output data types must be the same");
  view to = items_of(filter.input, g.in_delta->data, batch_size, g.in_delta_stride),
       from = items_of(filter.output, g.out_delta->data, batch_size, g.out_delta_stride);
  to.data_type = from.data_type = g.in_delta->data_type;
  dropout_pass(filter, to, from, accumulates(g.in_delta)).run(filter.state.backward);
  return 0;
}

void dropout_advance_state(dropout_filter& filter, uint64_t draws) {
  filter.state.forward.skip(draws);
  filter.state.backward.skip(draws);
}

}  // namespace velt
