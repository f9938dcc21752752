// How fp16 weights are cut into slices of 32 outputs.
#include "kernels/sparse_weights/encodings/slices.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace velt {
namespace {

// Packs the fp16 weights of 32 outputs at a time into slots of 16 places. The number of nonzero
// weights that an input has in the slice decides its form: from 16 on it gets two slots of its
// own, 1 or 2 are stored singly with their output numbers, and 3 to 15 share a slot with other
// inputs through a map. encoder::add makes one pass for each form, in this order. The first two
// passes use area 0, and the third alternates between both areas, which carry over from slice to
// slice.
constexpr uint32_t id = 0x25CDCF10;
// The code relies on 16 places in a slot: a whole slice takes exactly two slots, and a map names a
// place with 4 bits.
constexpr size_t outputs = half_slices.outputs, in_slot = half_slices.slot_bytes / sizeof(uint16_t);
// A slice below `least_whole` has at most 15 weights, so it fits into an empty slot and still
// leaves a zero at place 15.
constexpr size_t least_whole = 16, least_shared = 3; // weights of a slice
constexpr size_t most_move = 255, most_step = 65535;

// The slots of an area, of which the last 128 may be filled up.
struct slot_area {
  size_t count = 1, current = 0;
  uint8_t used[129] = {};                            // of slot count - k at [k]; [0] stands for the next new one
  // An entry without weights may sit in a slot whose count is 0. Without this flag, append would
  // take that slot for unused and store weights where the entry needs zeros.
  bool is_last_taken = false;                        // by an input that has no weights there

  // Slots for weights that share none, from the newest one on if that is empty. Answers the first.
  size_t append(size_t n) {
    const size_t first = used[1] == 0 && !is_last_taken ? count - 1 : count;
    count = first + n;
    current = count - 1;
    const size_t kept = n < 128 ? 128 - n : 0;
    // The index counts back from `count`, so records move up by n: with n = 2, the one at [1] goes
    // to [3], and [1] and [2] become full.
    std::copy_backward(used + 1, used + 1 + kept, used + 129);
    std::fill(used + 1, used + 129 - kept, uint8_t{in_slot});
    is_last_taken = false;
    return first;
  }
  size_t append_new() {
    std::copy_backward(used, used + 128, used + 129);
    used[0] = 0;
    return count++;
  }
};

// The place in `used` of a slot with room for n weights, whose distance should take `width` bits; 0 for none.
size_t find_slot(const slot_area& area, unsigned width, size_t n) {
  // The search uses indices of `used`, where a smaller index is a newer slot. `distance` is the
  // index of the current slot.
  const size_t distance = area.count - area.current;
  // `width` must be from 1 to 8, so that doubling arrives at 128 exactly, where the loop ends.
  for (size_t reach = size_t{1} << (width - 1);; reach *= 2) {
    const size_t nearest = std::max<size_t>(distance - std::min(distance - 1, reach), 1);
    // The limit count - 1 leaves out slot 0, and 128 is the last record.
    const size_t farthest = std::min({distance - 1 + reach, area.count - 1, size_t{128}});
    size_t best = 0;
    // Runs from old to new slots, so the older one wins a tie. The index can't wrap around,
    // because `nearest` is at least 1.
    for (size_t k = farthest; k >= nearest; --k) {
      const size_t sum = n + area.used[k];
      // Even an entry without weights needs a zero to point to, and a full slot has none.
      if (n == 0 && sum == in_slot) continue;
      if (sum == in_slot - 1 || (sum == in_slot && n == in_slot)) return best;
      if (sum < in_slot - 1 && (best == 0 || area.used[k] < area.used[best])) best = k;
    }
    if (best != 0) return best;
    if (reach == 128 ||
        (distance - std::min(distance - 1, reach) == 1 && farthest == std::min<size_t>(area.count, 128)))
      return 0;
  }
}

class encoder : slice_encoder<uint16_t, half_slices> {
 public:
  explicit encoder(const dense_weights& w) : slice_encoder(w) {}

  bool add(range of_outputs) {
    read(of_outputs);
    slice_record record;
    if (!add_whole(record) || !add_singles(record)) return false;
    add_shared(record);
    out_.records.push_back(record);
    return true;
  }

  bool write(uint32_t id, const encode_request& request) {
    return write_slots(id, request, areas_[0].count, areas_[1].count);
  }

 private:
  bool add_whole(slice_record& record) {
    steps_.clear();
    const auto count = static_cast<size_t>(std::ranges::count_if(counts_, [](size_t n) { return n >= least_whole; }));
    if (count == 0) return true;
    const size_t before = areas_[0].current, first = areas_[0].append(2 * count);
    for (size_t input = 0, last = 0, slot = first; input < w_.inputs; ++input) {
      if (counts_[input] < least_whole) continue;
      steps_.push_back(static_cast<uint32_t>(input - last));
      last = input;
      // Output 20 goes to place 4 of the second slot. Zeros are stored too, as there is no map.
      for (size_t o = 0; o < outputs; ++o) store(0, slot + o / in_slot, o % in_slot, weight(o, input));
      slot += 2;
    }
    record.whole = static_cast<uint32_t>(count);
    record.whole_width = put_steps(first, before, most_step);
    return record.whole_width > 0;
  }

  bool add_singles(slice_record& record) {
    steps_.clear();
    size_t count = 0;
    for (const size_t n : counts_) count += n < least_shared ? n : 0;
    if (count == 0) return true;
    // The last slot stays marked as full even if it has free places, so shared slices don't use
    // it.
    const size_t before = areas_[0].current, first = areas_[0].append((count + in_slot - 1) / in_slot);
    for (size_t input = 0, last = 0; input < w_.inputs; ++input)
      for (size_t o = 0; counts_[input] < least_shared && o < height_; ++o) {
        if (!is_nonzero(weight(o, input))) continue;
        const size_t i = steps_.size();
        steps_.push_back(static_cast<uint32_t>(input - last));
        last = input;
        store(0, first + i / in_slot, i % in_slot, weight(o, input));
        // Output numbers go up to 31 and get 8 bits each. Weight 10 of a slice goes to bits 16 to
        // 23 of its second word.
        if (i % 8 == 0) out_.lanes.push_back(0);
        out_.lanes.back() |= uint64_t{o} << i % 8 * 8;
      }
    record.singles = static_cast<uint32_t>(count);
    record.single_width = put_steps(first, before, most_step);
    return record.single_width > 0;
  }

  void add_shared(slice_record& record) {
    struct entry { uint32_t step; int32_t back; };
    std::vector<entry> entries;
    unsigned width = 1;
    // Takes a slot for n weights. Answers how many it had.
    const auto take_slot = [&](size_t step, size_t n) {
      slot_area& area = areas_[entries.size() % 2];
      const size_t found = find_slot(area, width, n), before = area.current;
      // find_slot answers an index, and 0 can mean none because [0] belongs to a slot that doesn't
      // exist yet. append_new changes `count`, so `place` is computed after it.
      area.current = found != 0 ? area.count - found : area.append_new();
      const size_t place = area.count - area.current;
      if (place == 1) area.is_last_taken = true;
      // The count before adding n is also the first free place, where the caller starts to store.
      const size_t used = area.used[place];
      area.used[place] += static_cast<uint8_t>(n);
      const auto back = static_cast<int32_t>(before) - static_cast<int32_t>(area.current);
      while (step >> width != 0 || back < -(1 << (width - 1)) || back >= 1 << (width - 1)) ++width;
      entries.push_back({static_cast<uint32_t>(step), back});
      return used;
    };
    size_t last = 0;
    for (size_t input = 0; input < w_.inputs; ++input) {
      const size_t n = counts_[input];
      if (n < least_shared || n >= least_whole) continue;
      // A gap of 600 becomes two entries with step 255 and no weights, and then step 90 for the
      // input itself. Each of these entries takes a slot as well.
      for (; input - last > most_move; last += most_move) {
        take_slot(most_move, 0);
        width = 8;
        out_.maps.insert(out_.maps.end(), 2, ~uint64_t{0});
      }
      // Must be read before take_slot, which adds an entry and so switches to the other area.
      const size_t area = entries.size() % 2;
      size_t place = take_slot(input - last, n);
      last = input;
      uint64_t maps[2] = {~uint64_t{0}, ~uint64_t{0}};
      for (size_t o = 0; o < height_; ++o) {
        if (!is_nonzero(weight(o, input))) continue;
        // Replaces the initial 15 by the place: for output 18 and place 3, bits 8 to 11 of the
        // second word become 15 ^ 12 = 3.
        maps[o / 16] ^= (place ^ 15) << o % 16 * 4;
        store(area, areas_[area].current, place++, weight(o, input));
      }
      out_.maps.insert(out_.maps.end(), maps, maps + 2);
    }
    // Waits for the last entry, because all entries of the slice are written with the final width.
    for (const entry& e : entries) out_.put(e.step, width), out_.put(static_cast<uint32_t>(e.back), width);
    if (entries.empty()) return;
    record.shared = static_cast<uint32_t>(entries.size());
    record.shared_width = static_cast<uint8_t>(width);
    out_.end_maps();
  }

  slot_area areas_[2];
};

bool encode(const dense_weights& w, const encode_request& request) {
  return encode_slices<half_slices, encoder>(id, w, request);
}

}  // namespace

const sparse_encoding unit_half_slices = {id, sum_order::halves_with_bias, 2, encode, read_slices<half_slices>};

}  // namespace velt
