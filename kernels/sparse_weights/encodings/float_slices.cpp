// How weights are cut into slices of 16 outputs, as fp32 values. A slot has two halves, for two inputs.
#include "kernels/sparse_weights/encodings/slices.h"

#include <algorithm>
#include <array>
#include <bit>
#include <optional>
#include <utility>

namespace velt {
namespace {

// Packs the fp32 weights of 16 outputs at a time into slots of 32 places, in one of three forms
// for each input: all 16 places of a half, single weights with their output numbers, or a few
// weights that share a half with other inputs. For each slice, encoder::add has choose_forms
// assign the forms and then stores whole, single and shared weights in that order. The first two
// go to area 0, while shared entries alternate between both areas. Areas outlive a slice, so later
// slices can fill up slots of earlier ones, and encoder::write comes after all calls of add.
constexpr size_t outputs = float_slices.outputs, in_half = outputs, in_slot = 2 * in_half;
// A step in a shared entry has at most 8 bits, so a longer gap between inputs is split over
// several entries.
constexpr size_t most_move = 255, most_step = (1 << 24) - 1;
// Maps have 4 bits for each output, the lowest for output 0. All ones sends each output to place
// 15, and `in_order` sends output o to place o.
constexpr uint64_t no_slots = ~uint64_t{0}, in_order = 0xfedcba9876543210;

struct half_use {
  uint8_t first = 0, second = 0;
  bool is_empty() const { return first == 0 && second == 0; }
  size_t sum() const { return size_t{first} + second; }
};
// Closes a slot to shared entries, whatever it holds: find_slot rejects it for any pair of slices.
constexpr half_use all_used = {in_half, in_half};

// The slots of an area, of which the last 128 may be filled up.
struct slot_area {
  // Slot 0 exists from the start, still empty. `current` is the slot taken last, from which the
  // next shared entry measures its distance.
  size_t count = 1, current = 0;
  half_use used[129];                                // of slot count - k at [k]; [0] stands for the next new one

  // Slots for weights that share none, from the newest one on if that is empty. Answers the first.
  size_t append(size_t n) {
    // The newest slot is only empty if nothing was stored in the area yet. Then slot 0 is taken
    // over: n = 3 gives slots 0 to 2, and `count` becomes 3.
    const size_t first = used[1].is_empty() ? count - 1 : count;
    count = first + n;
    current = count - 1;
    const size_t kept = n < 128 ? 128 - n : 0;
    // Records move up by n, because their index counts back from `count`. Those that pass index
    // 128 are dropped, and the new slots are marked as full.
    std::copy_backward(used + 1, used + 1 + kept, used + 129);
    std::fill(used + 1, used + 129 - kept, all_used);
    return first;
  }
  // Shifting the empty record at [0] to [1] makes it the record of the new slot. `current` stays
  // as it is, because put_entry still needs it for the distance.
  size_t append_new() {
    std::copy_backward(used, used + 128, used + 129);
    used[0] = {};
    return count++;
  }
};

// A slot for slices of so many weights, 0 for one that is missing, whose distance should take `width` bits. Nothing
// where a new one has to be made.
std::optional<size_t> find_slot(const slot_area& area, unsigned width, size_t first, size_t second) {
  // A signed distance of `width` bits reaches from reach - 1 slots back to reach slots ahead:
  // width 3 covers current - 3 to current + 4. If no slot there fits, the range doubles, and the
  // entries of the slice need a wider field.
  for (size_t reach = size_t{1} << (width - 1); reach <= 128; reach *= 2) {
    // Slots without a record are out of reach, and slot 0 is never offered.
    const size_t begin = std::max({area.current + 1 > reach ? area.current + 1 - reach : 0, size_t{1},
                                   area.count > 128 ? area.count - 128 : 0});
    const size_t end = std::min(area.current + reach + 1, area.count);
    std::optional<size_t> best;
    for (size_t slot = begin; slot < end; ++slot) {
      const half_use used = area.used[area.count - slot];
      // The map of a missing slice points to place 15 of its half, so that place has to be free.
      if ((first == 0 && used.first == in_half) || (second == 0 && used.second == in_half)) continue;
      const size_t r = first + used.first, s = second + used.second;
      // With 16 weights, no output needs a zero, so the slice may take all of an empty half. Other
      // slices must leave place 15 free.
      const bool first_is_whole = first == in_half && r == in_half, second_is_whole = second == in_half && s == in_half;
      // If this slot would have no room left afterwards, the search ends with the best slot before
      // it, or with nothing, and then put_entry makes a new slot.
      if ((first_is_whole && (s == in_half - 1 || second_is_whole)) || (second_is_whole && r == in_half - 1) ||
          (r == in_half - 1 && s == in_half - 1))
        return best;
      const bool fits = (first_is_whole || r < in_half) && (second_is_whole || s < in_half);
      // The least used slot wins. Among equals it is the one with the lowest number, because a
      // later one must be strictly emptier.
      if (fits && (!best || used.sum() < area.used[area.count - *best].sum())) best = slot;
    }
    if (best) return best;
  }
  return std::nullopt;
}

// In which form a slice of n weights is kept.
enum class form { whole, single, shared };
struct forms {
  form few, some, many;                              // 1 and 2 weights, 3 to 13, 14 and more
  form of(size_t n) const { return n < 3 ? few : n < 14 ? some : many; }
};

// A form that few slices would take is given up for another.
forms choose_forms(const std::vector<size_t>& counts, bool has_singles) {
  constexpr size_t few = 31;
  // `single` counts weights, as each takes a place of its own, but `shared` and `whole` count
  // slices. The rules below compare these numbers directly.
  size_t single = 0, shared = 0, whole = 0;
  for (const size_t n : counts) {
    single += n < 3 ? n : 0;
    shared += n >= 3 && n < 14;
    whole += n >= 14;
  }
  if (!has_singles) return {form::shared, form::shared, whole > 0 ? form::whole : form::shared};
  form shared_goes_to = form::whole;
  const auto is_few = [](size_t n) { return n >= 1 && n <= few; };
  // Sets the source to zero, so that the conditions after it treat that form as given up.
  const auto join = [](size_t& to, size_t& from) { to += std::exchange(from, 0); };
  // For example, single = 4, shared = 10 and whole = 40: the shared slices join the whole ones,
  // which makes 50. The 4 single weights are fewer than that and join too, so all slices become
  // whole.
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
  // With no shared slices left, 3 to 13 weights take the one form that remains. Only if single and
  // whole both remain does `shared_goes_to` decide.
  const form some = shared > 0 ? form::shared : whole == 0 ? form::single : single == 0 ? form::whole : shared_goes_to;
  return {single > 0 ? form::single : shared > 0 ? form::shared : form::whole, some,
          whole > 0 ? form::whole : shared > 0 ? form::shared : form::single};
}

class encoder : slice_encoder<float, float_slices> {
 public:
  encoder(const dense_weights& w, bool has_singles) : slice_encoder(w), has_singles_(has_singles) {}

  // Returns false if put_steps answers width 0 for whole or single weights. The areas have already
  // changed by then.
  bool add(range of_outputs) {
    read(of_outputs);
    const forms forms = choose_forms(counts_, has_singles_);
    // Inputs are collected in ascending order, so steps can't be negative. The list is overwritten
    // by the next call, so each form must be stored before the next one is taken.
    const auto take = [&](form wanted) {
      inputs_.clear();
      for (size_t input = 0; input < w_.inputs; ++input)
        if (counts_[input] > 0 && forms.of(counts_[input]) == wanted) inputs_.push_back(input);
    };
    slice_record record;
    take(form::whole);
    if (!add_whole(record)) return false;
    take(form::single);
    if (!add_singles(record)) return false;
    // Shared slices come last, so they can use the room that add_singles leaves in its last slot.
    take(form::shared);
    shared_part(*this).add(record);
    out_.records.push_back(record);
    return true;
  }

  bool write(uint32_t id, const encode_request& request) {
    return write_slots(id, request, areas_[0].count, areas_[1].count);
  }

 private:
  bool add_whole(slice_record& record) {
    if (inputs_.empty()) return true;
    steps_.clear();
    // `before` must be read first, because append moves `current`. Two inputs fill a slot, so 5
    // inputs take 3 slots, and the unused half of the third stays closed.
    const size_t before = areas_[0].current, first = areas_[0].append((inputs_.size() + 1) / 2);
    for (size_t i = 0, last = 0; i < inputs_.size(); last = inputs_[i++]) {
      steps_.push_back(static_cast<uint32_t>(inputs_[i] - last));
      // Zeros are stored as well, because the place alone tells the output. The position counts
      // from the start of slot `first` and runs on into the slots after it.
      for (size_t o = 0; o < outputs; ++o) store(0, first, i * outputs + o, weight(o, inputs_[i]));
    }
    record.whole = static_cast<uint32_t>(inputs_.size());
    record.whole_width = put_steps(first, before, most_step);
    return record.whole_width > 0;
  }

  bool add_singles(slice_record& record) {
    if (inputs_.empty()) return true;
    steps_.clear();
    size_t count = 0;
    for (const size_t input : inputs_) count += counts_[input];
    // 40 weights take 2 slots, the second with 8 weights. As these are fewer than 16, that slot is
    // opened again below, with 8 places used in its first half.
    const size_t before = areas_[0].current, slots = (count + in_slot - 1) / in_slot, first = areas_[0].append(slots);
    size_t last = 0;
    for (const size_t input : inputs_)
      for (size_t o = 0; o < height_; ++o) {
        if (!is_nonzero(weight(o, input))) continue;
        const size_t i = steps_.size();
        // Further weights of the same input get step 0.
        steps_.push_back(static_cast<uint32_t>(input - last));
        last = input;
        store(0, first, i, weight(o, input));
        // A word holds 16 output numbers of 4 bits, and each slice starts a new word. Weight 18 of
        // a slice goes to bits 8 to 11 of its second word.
        if (i % 16 == 0) out_.lanes.push_back(0);
        out_.lanes.back() |= uint64_t{o} << i % 16 * 4;
      }
    // Others may use what is left of the last slot.
    if (const size_t in_last = count - (slots - 1) * in_slot; in_last < in_half)
      areas_[0].used[1] = {static_cast<uint8_t>(in_last), 0};
    record.singles = static_cast<uint32_t>(count);
    record.single_width = put_steps(first, before, most_step);
    return record.single_width > 0;
  }

  // Slices in shared slots: two inputs go into each entry, in the order in which they come, unless they are too far
  // apart.
  class shared_part {
   public:
    explicit shared_part(encoder& e) : e_(e) {}

    void add(slice_record& record) {
      const std::vector<size_t>& inputs = e_.inputs_;
      for (size_t i = 0; i < inputs.size();) i += put(inputs[i], i + 1 < inputs.size() ? inputs[i + 1] : none);
      if (entries_.empty()) return;
      // Entries are written only now, because `width_` can grow until the last one, and all
      // entries of a slice use the same width.
      for (const entry& e : entries_) {
        for (const size_t step : e.step) e_.out_.put(static_cast<uint32_t>(step), width_);
        e_.out_.put(static_cast<uint32_t>(e.back), width_);
      }
      record.shared = static_cast<uint32_t>(entries_.size());
      record.shared_width = static_cast<uint8_t>(width_);
      e_.out_.end_maps();
    }

   private:
    static constexpr size_t none = ~size_t{0};
    struct entry { size_t step[2]; int32_t back; };

    // Answers how many of both have found a place.
    size_t put(size_t first, size_t second) {
      while (first > at_[0] + most_move && first > at_[1] + most_move) {
        // Moves both places without taking a slot. The entry still counts for the alternation
        // between the areas.
        entries_.push_back({{most_move, most_move}, 0});
        e_.out_.maps.insert(e_.out_.maps.end(), 2, no_slots);
        for (size_t& at : at_) at += most_move;
        width_ = 8;
      }
      // Take inputs 10 and 300. The first entry has steps 10 and 255, because 300 is too far for
      // the second place. From 10 and 255, only the second place reaches 300, with step 45, and
      // the first moves on to 265.
      if (first > at_[0] + most_move) {              // only the second place reaches so far
        put_entry(none, first, {most_move, first - at_[1]});
        return 1;
      }
      const bool has_both = second != none && second <= at_[1] + most_move;
      // A place without an input moves on only if it stays below the number of inputs. If there is
      // a next input, it lies even farther ahead, so that is certain.
      const bool moves_on = second != none || at_[1] + most_move < e_.w_.inputs;
      put_entry(first, has_both ? second : none,
                {first - at_[0], has_both ? second - at_[1] : moves_on ? most_move : 0});
      return has_both ? 2 : 1;
    }

    void put_entry(size_t first, size_t second, std::array<size_t, 2> steps) {
      const size_t number = entries_.size() % 2, inputs[] = {first, second};
      slot_area& area = e_.areas_[number];
      const auto count = [&](size_t input) { return input == none ? 0 : e_.counts_[input]; };
      const auto found = find_slot(area, width_, count(first), count(second));
      const size_t slot = found ? *found : area.append_new();
      // Positive for a slot before the current one. Must be computed before `current` changes.
      const auto back = static_cast<int32_t>(area.current) - static_cast<int32_t>(slot);
      area.current = slot;
      half_use& used = area.used[area.count - slot];
      for (size_t k = 0; k < 2; ++k) {
        at_[k] += steps[k];
        e_.out_.maps.push_back(store(inputs[k], number, slot, k, k == 0 ? used.first : used.second));
      }
      // Steps are unsigned and `back` is signed, so back = -3 needs 3 bits. 8 bits are enough,
      // because steps end at 255 and slots are at most 128 away.
      while (steps[0] >> width_ != 0 || steps[1] >> width_ != 0 || back < -(1 << (width_ - 1)) ||
             back >= 1 << (width_ - 1))
        ++width_;
      entries_.push_back({{steps[0], steps[1]}, back});
    }

    // Answers which of the half's places each output has; the last one holds zero for all that have none.
    uint64_t store(size_t input, size_t area, size_t slot, size_t half, uint8_t& used) {
      if (input == none) return no_slots;
      const bool is_whole = e_.counts_[input] == in_half;
      uint64_t map = no_slots;
      for (size_t o = 0; o < e_.height_; ++o) {
        if (!is_nonzero(e_.weight(o, input))) continue;
        // The 4 bits start as 15, so this leaves the place itself: for place 5, 15 ^ 10 = 5.
        map ^= uint64_t{used ^ 15u} << o * 4;
        e_.store(area, slot, half * in_half + used++, e_.weight(o, input));
      }
      return is_whole ? in_order : map;
    }

    encoder& e_;
    std::vector<entry> entries_;
    size_t at_[2] = {};                              // the last inputs of both places
    // At least 1, because find_slot shifts by width - 1.
    unsigned width_ = 1;
  };

  std::vector<size_t> inputs_;                       // that one form takes
  const bool has_singles_;
  // `current` also carries over between slices, so the distances depend on the order of the calls
  // of add.
  slot_area areas_[2];
};

// The id and the choice of forms are template arguments, because sparse_encoding::encode is a
// plain function pointer and can't carry them.
template <uint32_t id, bool has_singles> bool encode(const dense_weights& w, const encode_request& request) {
  return encode_slices<float_slices, encoder>(id, w, request, has_singles);
}

}  // namespace

// Both occurrences of the id must be equal, as one identifies the encoding and the other is passed
// on by `encode`.
const sparse_encoding unit_float_slices = {
    0xF28D7EEE, sum_order::single_floats, 2, encode<0xF28D7EEE, false>, read_slices<float_slices>};
const sparse_encoding unit_float_slices_and_singles = {
    0xDD778FBE, sum_order::single_floats, 2, encode<0xDD778FBE, true>, read_slices<float_slices>};

}  // namespace velt
