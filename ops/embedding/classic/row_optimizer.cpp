#include "ops/embedding/classic/row_optimizer.h"

#include "foundation/checked.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

namespace velt {
namespace {

// Of a code that the embedding has accepted.
const optimizer_function& row_of(uint32_t function) { return *find_optimizer_function(function); }

// -0 is none: the next step may turn it.
bool are_zero(const float* x, size_t n) {
  return std::all_of(x, x + n, [](float each) { return std::bit_cast<uint32_t>(each) == 0; });
}
bool are_finite(const float* x, size_t n) {
  return std::all_of(x, x + n, [](float each) { return std::isfinite(each); });
}

// Moments of Adam through so many steps without gradients. `before` has room for n of them.
void decay(float* moments, size_t n, float beta, uint64_t steps, float* before) {
  for (uint64_t some; steps > 0; steps -= some) {
    some = std::min<uint64_t>(steps, 32);
    std::copy_n(moments, n, before);
    for (uint64_t k = 0; k < some; ++k)
      for (size_t i = 0; i < n; ++i) moments[i] *= beta;
    if (std::equal(moments, moments + n, before)) break;                   // all are 0, or too small to shrink
  }
  for (size_t i = 0; i < n; ++i) moments[i] += 0.0f;                       // -0 becomes 0, as in any step
}

}  // namespace

row_step::row_step(uint32_t function, const void* fields, uint64_t t, bool scales_epsilon)
    : rule_(row_of(function), fields), accumulators_(rule_.accumulators()) {
  if (row_of(function).family == optimizer_family::adam) {
    auto& f = rule_.fields<optimizer_adam_fields>();
    f.time_step = static_cast<float>(t);
    if (scales_epsilon) f.epsilon *= std::sqrt(1 - std::pow(f.beta2, f.time_step));
  }
  is_valid_ = rule_.prepare() == 0;
}

void row_step::operator()(size_t n, float* row, const float* gradient, float* accumulators) const {
  if (!is_valid_) return;
  float* state[4] = {row};
  for (size_t i = 0; i < accumulators_; ++i) state[1 + i] = accumulators + i * n;
  rule_(n, gradient, state);
}

// --- All steps -----------------------------------------------------------------------------------------------

row_optimizer::row_optimizer(uint32_t function, const void* fields, bool scales_epsilon,
                             const growing_filter_parameters& memory)
    : function_(function), scales_epsilon_(scales_epsilon), memory_(memory),
      accumulators_(count_accumulators(fields)) {
  std::memcpy(first_fields_, fields, fields_size());
  note_rest(0, fields);
}

row_optimizer::~row_optimizer() {
  filter_free(&memory_, steps_);
  filter_free(&memory_, fields_);
}

size_t row_optimizer::count_accumulators(const void* fields) const {
  return optimizer_rule(row_of(function_), fields).accumulators();
}

size_t row_optimizer::fields_size() const {
  return row_of(function_).family == optimizer_family::sgd ? sizeof(optimizer_sgd_fields)
                                                          : sizeof(optimizer_adam_fields);
}

bool row_optimizer::reserve(size_t changes) {
  if (changes <= capacity_) return true;
  const auto bytes = checked_mul(changes, fields_size());
  void* const steps = bytes ? filter_realloc(&memory_, steps_, changes * sizeof(uint64_t)) : nullptr;
  if (!steps) return false;
  steps_ = static_cast<uint64_t*>(steps);
  void* const fields = filter_realloc(&memory_, fields_, *bytes);
  if (!fields) return false;
  fields_ = static_cast<std::byte*>(fields);
  capacity_ = changes;
  return true;
}

void row_optimizer::change(uint64_t steps_before, const void* fields) {
  // What was to hold later never does.
  for (size_t i = changes_; i > 0 && steps_[i - 1] > steps_before; --i) steps_[i - 1] = steps_before;
  steps_[changes_] = steps_before;
  std::memmove(fields_ + changes_ * fields_size(), fields, fields_size());
  ++changes_;
  note_rest(steps_before, fields);
}

// What is restored may be what is here.
void row_optimizer::restore(size_t changes, const uint64_t* steps, const void* fields) {
  for (auto& known : missed_) known.reset();
  changes_ = 0;
  rests_from_ = never;
  note_rest(0, first_fields_);
  while (changes_ < changes) change(steps[changes_], static_cast<const std::byte*>(fields) + changes_ * fields_size());
}

// A step that moves none of these weights moves none at all: what it adds is 0, or grows with the weight.
void row_optimizer::note_rest(uint64_t steps_before, const void* fields) {
  using limits = std::numeric_limits<float>;
  constexpr float weights[] = {limits::denorm_min(), -limits::denorm_min(), 1, limits::max()}, zeros[4] = {};
  float row[4], accumulators[12] = {};
  std::copy_n(weights, 4, row);
  row_step(function_, fields, steps_before + 1, scales_epsilon_)(4, row, zeros, accumulators);
  rests_from_ = std::equal(row, row + 4, weights) && are_zero(accumulators, 12) ? std::min(rests_from_, steps_before)
                                                                               : never;
  if (row_of(function_).family != optimizer_family::adam) return;
  optimizer_adam_fields f;
  std::memcpy(&f, fields, sizeof f);
  const float rate = std::max(std::abs(f.learning_rate), std::abs(steady_.learning_rate));
  if (f.beta1 == steady_.beta1 && f.beta2 == steady_.beta2 && f.epsilon == steady_.epsilon) f.learning_rate = rate;
  else steady_from_ = steps_before;
  steady_ = f;
}

// Adam's steps shrink without gradients, from some number on. So a row that the greatest rate can't move stays.
bool row_optimizer::only_decays(uint64_t from, size_t n, const float* row, const float* accumulators,
                                const float* zeros, float* before) const {
  const float beta = steady_.beta1, growth = 1 + 1 / static_cast<float>(from);
  if (row_of(function_).family != optimizer_family::adam || from < std::max(rests_from_, steady_from_) ||
      !(beta * beta * growth < 0.99f * steady_.beta2))
    return false;
  std::copy_n(row, n, before);
  std::copy_n(accumulators, accumulators_ * n, before + n);
  row_step(function_, &steady_, from + 1, scales_epsilon_)(n, before, zeros, before + n);
  return std::equal(row, row + n, before);
}

row_optimizer::fields_in_effect row_optimizer::fields_at(uint64_t steps_before) const {
  const auto i = static_cast<size_t>(std::upper_bound(steps_, steps_ + changes_, steps_before) - steps_);
  return {i == 0 ? first_fields_ : fields_ + (i - 1) * fields_size(), i < changes_ ? steps_[i] : never};
}

row_step row_optimizer::step_after(uint64_t steps_before, const void* fields) const {
  return row_step(function_, fields ? fields : fields_at(steps_before).fields, steps_before + 1, scales_epsilon_);
}

const row_step& row_optimizer::missed_step(uint64_t steps_before) {
  std::optional<missed>& known = missed_[steps_before % missed_.size()];
  if (!known || known->steps_before != steps_before) known.emplace(missed{steps_before, step_after(steps_before)});
  return known->step;
}

void row_optimizer::catch_up(uint64_t from, uint64_t to, size_t n, float* row, float* accumulators, const float* zeros,
                             float* before) {
  constexpr uint64_t some = 32;                  // between two looks whether a row rests
  const size_t kept = accumulators_ * n;
  while (from < to) {
    const uint64_t until = fields_at(from).until;
    std::copy_n(row, n, before);
    std::copy_n(accumulators, kept, before + n);
    missed_step(from++)(n, row, zeros, accumulators);
    // Most rows were never trained, and nothing moves them. Others come to rest: what one step leaves as it is, those
    // with the same fields do, too, but for Adam's, which differ by their number.
    if (from >= rests_from_ && are_zero(accumulators, kept) && are_finite(row, n)) return;
    if (to - from > some && only_decays(from, n, row, accumulators, zeros, before)) {
      decay(accumulators, n, steady_.beta1, to - from, before);
      return decay(accumulators + n, n, steady_.beta2, to - from, before);
    }
    if (row_of(function_).family != optimizer_family::adam && std::equal(row, row + n, before) &&
        std::equal(accumulators, accumulators + kept, before + n))
      from = std::min(to, until);
    for (const uint64_t end = std::min(to, from + some); from < end;)
      missed_step(from++)(n, row, zeros, accumulators);
  }
}

}  // namespace velt
