// How weights are cut into slices.
#include "foundation/message.h"
#include "kernels/sparse_weights/encodings/slices.h"

#include <algorithm>
#include <array>
#include <bit>
#include <numeric>
#include <optional>
#include <utility>

namespace velt {
namespace {

constexpr size_t most_move = 255;                    // from one shared input to the next
constexpr uint64_t none = ~uint64_t{0};              // in the place of an input; a map without weights

// The slots of an area, of which the last 128 may be filled up. Some inputs share each of them.
template <size_t inputs> struct slot_area {
  using places = std::array<uint8_t, inputs>;
  size_t count = 1, current = 0;
  places used[129]{};                                // of slot count - k at [k]; [0] stands for the next new one
  bool is_last_taken = false;                        // perhaps by an entry without weights

  // Slots for weights that share none, from the newest one on if that is empty. Answers the first.
  size_t append(size_t n) {
    const size_t first = used[1] == places{} && !is_last_taken ? count - 1 : count;
    count = first + n;
    current = count - 1;
    const size_t kept = n < 128 ? 128 - n : 0;
    std::copy_backward(used + 1, used + 1 + kept, used + 129);
    for (places& slot : std::span(used + 1, 128 - kept)) slot.fill(shared_places);
    is_last_taken = false;
    return first;
  }
  size_t append_new() {
    std::copy_backward(used, used + 128, used + 129);
    used[0] = {};
    return count++;
  }

  // A slot for slices of so many weights, 0 for one that is missing, whose distance should take `width` bits. Nothing
  // where a new one has to be made.
  std::optional<size_t> find(const places& weights, unsigned width) const {
    const auto sum_of = [](const places& some) { return std::accumulate(some.begin(), some.end(), size_t{0}); };
    for (size_t reach = size_t{1} << (width - 1); reach <= 128; reach *= 2) {
      const size_t begin = std::max({current + 1 > reach ? current + 1 - reach : 0, size_t{1},
                                     count > 128 ? count - 128 : 0});
      const size_t end = std::min(current + reach + 1, count);
      std::optional<size_t> best;
      for (size_t slot = begin; slot < end; ++slot) {
        bool is_closed = false, is_filled = true, fits = true;
        for (size_t k = 0; k < inputs; ++k) {
          const size_t sum = size_t{weights[k]} + used[count - slot][k];
          const bool is_whole = weights[k] == shared_places && sum == shared_places;
          is_closed |= weights[k] == 0 && sum == shared_places;
          is_filled &= is_whole || sum == shared_places - 1;
          fits &= is_whole || sum < shared_places;
        }
        if (is_closed) continue;
        if (is_filled) return best;
        if (fits && (!best || sum_of(used[count - slot]) < sum_of(used[count - *best]))) best = slot;
      }
      if (best) return best;
    }
    return std::nullopt;
  }
};

// --- Forms ------------------------------------------------------------------------------------------

enum class form { whole, single, shared };
struct forms {
  form few = form::single, some = form::shared, many = form::whole;       // 1 and 2 weights; 3 and more; least_whole
  form of(size_t n, size_t least_whole) const { return n < 3 ? few : n < least_whole ? some : many; }
};

// For floats: a form that few slices would take is given up for another.
forms choose_forms(const std::vector<size_t>& counts, bool has_singles) {
  constexpr size_t few = 31;
  size_t single = 0, shared = 0, whole = 0;
  for (const size_t n : counts) {
    single += n < 3 ? n : 0;
    shared += n >= 3 && n < float_slices.least_whole;
    whole += n >= float_slices.least_whole;
  }
  if (!has_singles) return {form::shared, form::shared, whole > 0 ? form::whole : form::shared};
  form shared_goes_to = form::whole;
  const auto is_few = [](size_t n) { return n >= 1 && n <= few; };
  const auto join = [](size_t& to, size_t& from) { to += std::exchange(from, 0); };
  if (is_few(whole) && shared >= whole) join(shared, whole);
  else if (is_few(shared) && shared < whole) join(whole, shared);
  if (single > few) {
    if (is_few(whole)) join(single, whole);
    if (is_few(shared)) join(single, shared), shared_goes_to = form::single;
  } else if (single > 0 && shared > 0) {
    if (shared <= single) join(single, shared), shared_goes_to = form::single;
    else join(shared, single);
  } else if (single > 0 && single < whole) {
    join(whole, single);
  }
  const form some = shared > 0 ? form::shared : whole == 0 ? form::single : single == 0 ? form::whole : shared_goes_to;
  return {single > 0 ? form::single : shared > 0 ? form::shared : form::whole, some,
          whole > 0 ? form::whole : shared > 0 ? form::shared : form::single};
}

// --- The encoder ------------------------------------------------------------------------------------

// T is the type of weights in the block.
template <class T, const slice_format& f> class encoder {
  static constexpr size_t sharing = f.shared_inputs(), in_slot = f.slot_bytes / sizeof(T);

 public:
  encoder(const dense_weights& w, bool has_singles) : w_(w), counts_(w.inputs), has_singles_(has_singles) {}

  // False for inputs too far apart.
  bool add(range outputs) {
    read(outputs);
    const forms forms = sharing == 2 ? choose_forms(counts_, has_singles_) : velt::forms{};
    const auto take = [&](form wanted) {
      inputs_.clear();
      for (size_t input = 0; input < w_.inputs; ++input)
        if (counts_[input] > 0 && forms.of(counts_[input], f.least_whole) == wanted) inputs_.push_back(input);
      return !inputs_.empty();
    };
    slice_record record;
    if (take(form::whole) && !add_whole(record)) return false;
    if (take(form::single) && !add_singles(record)) return false;
    if (take(form::shared)) shared_part(*this).add(record);
    records_.push_back(record);
    return true;
  }

  // False, after a message, for a block that is no smaller than the dense weights.
  bool write(uint32_t id, const encode_request& request) {
    std::vector<uint32_t> fields = fields_.finish();
    if (bits_ % 32 != 0) fields.push_back(fields.back());
    for (size_t i = 0; i < 2; ++i) slots_[i].resize(areas_[i].count * in_slot);
    block_sections block(128);
    const uint64_t at_maps = block.add(maps_), at_first = block.add(slots_[0]), at_second = block.add(slots_[1], 128),
                   at_records = block.add(records_, 16384), at_fields = block.add(fields),
                   at_lanes = block.add(lanes_, 8);
    const uint64_t offsets[] = {at_records, at_fields, at_lanes, at_maps, at_first, at_second};
    block.set(8, offsets);
    if (!write_block(block, id, w_, request, w_.inputs * w_.outputs * sizeof(T))) return false;
    size_t singles = 0, shared = 0, whole = 0;
    for (const slice_record& r : records_) singles += r.singles, shared += r.shared, whole += r.whole;
    constexpr bool is_fp32 = sizeof(T) == sizeof(float);     // whose whole slices are not told
    log_when_dumping(
        text<256>("VELT Fully Connected Sparse Info: %s batch multi %zu * %zu * %zu, num nonzero %zu, "
                  "number of vxa vecfp %zu, number of vxa matfp+lut %zu, number of vxa matfp %zu, sparsify "
                  "size in bytes: %zu",
                  is_fp32 ? "fp32" : "fp16", request.batch_size, w_.inputs, w_.outputs, total_, singles, shared,
                  is_fp32 ? 0 : whole, request.out.stride[0])
            .c_str());
    return true;
  }

 private:
  T weight(size_t output, size_t input) const { return rows_[output * w_.inputs + input]; }

  void read(range outputs) {
    height_ = outputs.end - outputs.begin;
    rows_.assign(f.outputs * w_.inputs, T{});
    w_.read(outputs, rows_.data());
    for (size_t input = 0; input < w_.inputs; ++input) {
      counts_[input] = 0;
      for (size_t o = 0; o < height_; ++o) counts_[input] += is_nonzero(weight(o, input));
      total_ += counts_[input];
    }
  }

  void put(uint32_t value, unsigned width) {
    fields_.put(width < 32 ? value & ((1u << width) - 1) : value, width);
    bits_ += width;
  }

  // Values from some place of an area on.
  void store(size_t area, size_t place, std::span<const T> values) {
    std::vector<T>& to = slots_[area];
    to.resize(std::max(to.size(), place + values.size()));
    std::ranges::copy(values, &to[place]);
  }

  // Weights that share no slot, and the steps between their inputs. Answers the width of these and of the first slot's
  // distance; 0 for inputs too far apart.
  uint8_t add_apart(const std::vector<T>& values, const std::vector<uint32_t>& steps) {
    const size_t before = areas_[0].current, first = areas_[0].append((values.size() + in_slot - 1) / in_slot);
    store(0, first * in_slot, values);
    const uint32_t longest = *std::ranges::max_element(steps), distance = static_cast<uint32_t>(first - before);
    if (longest > f.most_step) return 0;
    const auto width = static_cast<unsigned>(std::bit_width(std::max({1u, distance, longest})));
    put(distance, width);
    for (const uint32_t step : steps) put(step, width);
    return static_cast<uint8_t>(width);
  }

  bool add_whole(slice_record& record) {
    std::vector<T> values;
    std::vector<uint32_t> steps;
    for (size_t last = 0; const size_t input : inputs_) {
      steps.push_back(static_cast<uint32_t>(input - std::exchange(last, input)));
      for (size_t o = 0; o < f.outputs; ++o) values.push_back(weight(o, input));
    }
    record.whole = static_cast<uint32_t>(inputs_.size());
    return (record.whole_width = add_apart(values, steps)) > 0;
  }

  bool add_singles(slice_record& record) {
    constexpr size_t in_word = 64 / f.lane_bits;
    std::vector<T> values;
    std::vector<uint32_t> steps;
    for (size_t last = 0; const size_t input : inputs_)
      for (size_t o = 0; o < height_; ++o) {
        if (!is_nonzero(weight(o, input))) continue;
        if (values.size() % in_word == 0) lanes_.push_back(0);
        lanes_.back() |= uint64_t{o} << values.size() % in_word * f.lane_bits;
        steps.push_back(static_cast<uint32_t>(input - std::exchange(last, input)));
        values.push_back(weight(o, input));
      }
    record.singles = static_cast<uint32_t>(values.size());
    record.single_width = add_apart(values, steps);
    // Two other inputs may share what is left of the last slot.
    if (const size_t in_last = (values.size() - 1) % in_slot + 1; sharing == 2 && in_last < shared_places)
      areas_[0].used[1] = {static_cast<uint8_t>(in_last)};
    return record.single_width > 0;
  }

  // Slices in shared slots: entry by entry, in turns in both areas.
  class shared_part {
   public:
    explicit shared_part(encoder& e) : e_(e) {}

    void add(slice_record& record) {
      const std::vector<size_t>& inputs = e_.inputs_;
      for (size_t i = 0; i < inputs.size();) i += put(inputs[i], i + 1 < inputs.size() ? inputs[i + 1] : none);
      for (const entry& e : entries_) {
        for (const size_t step : e.steps) e_.put(static_cast<uint32_t>(step), width_);
        e_.put(static_cast<uint32_t>(e.back), width_);
      }
      record.shared = static_cast<uint32_t>(entries_.size());
      record.shared_width = static_cast<uint8_t>(width_);
      // The maps of each group begin at a multiple of 128 bytes.
      e_.maps_.resize(align_up<size_t>(e_.maps_.size(), 16), none);
    }

   private:
    using list = std::array<size_t, sharing>;        // something of the inputs that share a slot
    struct entry { list steps; int32_t back; };

    // Answers how many of both have found a place. Two inputs go into each entry of floats, in the order in which they
    // come, unless they are too far apart.
    size_t put(size_t first, size_t second) {
      if constexpr (sharing == 1) {
        while (first > at_[0] + most_move) put_entry({none}, {most_move});
        put_entry({first}, {first - at_[0]});
        return 1;
      } else {
        while (first > at_[0] + most_move && first > at_[1] + most_move) {
          entries_.push_back({{most_move, most_move}, 0});
          e_.maps_.insert(e_.maps_.end(), 2, none);
          for (size_t& at : at_) at += most_move;
          width_ = 8;
        }
        if (first > at_[0] + most_move) {            // only the second place reaches so far
          put_entry({none, first}, {most_move, first - at_[1]});
          return 1;
        }
        const bool has_both = second != none && second <= at_[1] + most_move;
        const bool moves_on = second != none || at_[1] + most_move < e_.w_.inputs;
        put_entry({first, has_both ? second : none},
                  {first - at_[0], has_both ? second - at_[1] : moves_on ? most_move : 0});
        return has_both ? 2 : 1;
      }
    }

    void put_entry(const list& inputs, const list& steps) {
      const size_t number = entries_.size() % 2;
      slot_area<sharing>& area = e_.areas_[number];
      typename slot_area<sharing>::places weights{};
      for (size_t k = 0; k < sharing; ++k)
        if (inputs[k] != none) weights[k] = static_cast<uint8_t>(e_.counts_[inputs[k]]);
      const auto found = area.find(weights, width_);
      const size_t slot = found ? *found : area.append_new();
      const auto back = static_cast<int32_t>(area.current) - static_cast<int32_t>(slot);
      area.current = slot;
      if (slot + 1 == area.count) area.is_last_taken = true;
      while (back < -(1 << (width_ - 1)) || back >= 1 << (width_ - 1)) ++width_;
      for (size_t k = 0; k < sharing; ++k) {
        while (steps[k] >> width_ != 0) ++width_;
        at_[k] += steps[k];
        store(inputs[k], number, slot * in_slot + k * shared_places, area.used[area.count - slot][k]);
      }
      entries_.push_back({steps, back});
    }

    // Maps tell which place each output has; the last one holds zero for all that have none.
    void store(size_t input, size_t area, size_t first, uint8_t& used) {
      std::array<uint64_t, f.outputs / 16> maps;
      maps.fill(none);
      for (size_t o = 0; input != none && o < e_.height_; ++o) {
        const T weight = e_.weight(o, input);
        if (!is_nonzero(weight)) continue;
        maps[o / 16] ^= uint64_t{used ^ 15u} << o % 16 * 4;
        e_.store(area, first + used++, {&weight, 1});
      }
      e_.maps_.insert(e_.maps_.end(), maps.begin(), maps.end());
    }

    encoder& e_;
    std::vector<entry> entries_;
    list at_{};                                      // the last inputs
    unsigned width_ = 1;
  };

  const dense_weights& w_;
  std::vector<size_t> counts_;                       // of weights in the slices of the group
  std::vector<T> rows_;
  size_t height_ = 0, total_ = 0;                    // outputs that the group really has; weights of all groups
  std::vector<size_t> inputs_;                       // that one form takes
  const bool has_singles_;
  slot_area<sharing> areas_[2];

  // The sections of the block.
  std::vector<slice_record> records_;
  bit_writer fields_;
  uint64_t bits_ = 0;                                // of the fields
  std::vector<uint64_t> lanes_;                      // outputs of single weights, in words of their own for each group
  std::vector<uint64_t> maps_;                       // of shared slots: two for each entry
  std::vector<T> slots_[2];                          // of both areas
};

// Whether a block is made of these weights. A message tells of a workspace that is too small.
bool suits_slices(const slice_format& f, const dense_weights& w, const encode_request& request) {
  if (request.batch_size < 5 || w.outputs < f.outputs || w.inputs < 128) return false;
  const uint64_t slices = w.inputs * (w.outputs + f.outputs - 1) / f.outputs,
                 records = (w.outputs + f.outputs - 1) / f.outputs * sizeof(slice_record);
  uint64_t room = records + w.inputs;
  for (const uint64_t bytes : f.room) room += align_up<uint64_t>(bytes * slices, 128);
  if (request.workspace && request.workspace_size < std::max(room + 128, w.inputs + records + 255))
    return refuse<false>("VELT Fully Connected Sparsify: workspace size is too small");
  return true;
}

template <uint32_t id, class T, const slice_format& f, bool has_singles>
bool encode(const dense_weights& w, const encode_request& request) {
  if (!suits_slices(f, w, request)) return false;
  encoder<T, f> encoder(w, has_singles);
  for (size_t first = 0; first < w.outputs; first += f.outputs)
    if (!encoder.add({first, std::min(first + f.outputs, w.outputs)}))
      return refuse_when_dumping<false>("VELT Sparse Fully Connected: out of scratch memory to encode");
  return encoder.write(id, request);
}
template <uint32_t id, class T, const slice_format& f, bool has_singles>
constexpr sparse_encoding encoding(sum_order order) {
  return {id, order, 2, encode<id, T, f, has_singles>, read_slices<f>};
}

}  // namespace

const sparse_encoding unit_half_slices = encoding<0x25CDCF10, uint16_t, half_slices, true>(sum_order::halves_with_bias);
const sparse_encoding unit_float_slices = encoding<0xF28D7EEE, float, float_slices, false>(sum_order::single_floats);
const sparse_encoding unit_float_slices_and_singles =
    encoding<0xDD778FBE, float, float_slices, true>(sum_order::single_floats);

}  // namespace velt
