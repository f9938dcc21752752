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

// Moments of Adam through so many steps without gradients.
void decay(float* moments, size_t n, float beta, uint64_t steps) {
  for (size_t done = 0, some; done < n; done += some) {
    some = std::min<size_t>(n - done, 16);
    float now[16] = {}, before[16];
    std::copy_n(moments + done, some, now);
    for (uint64_t left = steps, k; left > 0; left -= k) {
      k = std::min<uint64_t>(left, 32);
      std::copy_n(now, 16, before);
      for (uint64_t i = 0; i < k; ++i)
        for (float& each : now) each *= beta;
      if (std::equal(now, now + 16, before)) break;                        // all are 0, or too small to shrink
    }
    std::copy_n(now, some, moments + done);
  }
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
  rests_from_ = decay_.from = never;
  note_rest(0, first_fields_);
  while (changes_ < changes) change(steps[changes_], static_cast<const std::byte*>(fields) + changes_ * fields_size());
}

// A step that moves none of these weights moves none at all: what it adds is 0, or grows with the weight.
void row_optimizer::note_rest(uint64_t steps_before, const void* fields) {
  using limits = std::numeric_limits<float>;
  constexpr float weights[] = {limits::denorm_min(), -limits::denorm_min(), 1, limits::max()}, zeros[4] = {};
  float row[4], accumulators[12] = {};
  std::copy_n(weights, 4, row);
  const row_step step(function_, fields, steps_before + 1, scales_epsilon_);
  step(4, row, zeros, accumulators);
  rests_from_ = std::equal(row, row + 4, weights) && are_zero(accumulators, 12) ? std::min(rests_from_, steps_before)
                                                                               : never;
  if (row_of(function_).family == optimizer_family::adam)
    note_decay(steps_before, fields, step.is_valid() && rests_from_ != never);
}

void row_optimizer::note_decay(uint64_t steps_before, const void* fields, bool rests) {
  optimizer_adam_fields f;
  std::memcpy(&f, fields, sizeof f);
  const bool moves_weights = row_of(function_).decoupled && f.regularization_scale != 0;
  if (!rests || moves_weights || !(f.epsilon > 1e-18f))
    decay_.from = never;
  else if (decay_.from == never || f.beta1 != decay_.beta1 || f.beta2 != decay_.beta2 || f.epsilon != decay_.epsilon)
    decay_ = {steps_before, f.beta1, f.beta2, f.epsilon, std::abs(f.learning_rate)};
  else
    decay_.rate = std::max(decay_.rate, std::abs(f.learning_rate));
}

// Whether all steps up to `to` leave a row of Adam as it is. What they add is rate * m / (sqrt(v) + epsilon), where m
// shrinks, and the root by no more than beta2 in a step, however it is rounded. A 2^27th of a weight never moves it.
bool row_optimizer::only_decays(uint64_t from, uint64_t to, size_t n, const float* row, const float* moments) const {
  if (from < decay_.from || !are_finite(row, n)) return false;
  const double rate = 0x1p27 * decay_.rate / (1 - std::pow(double{decay_.beta1}, static_cast<double>(from + 1))),
               fall = std::pow(double{decay_.beta2}, static_cast<double>(to - from));
  for (size_t i = 0; i < n; ++i) {
    const double least = std::sqrt(moments[n + i]) * fall + decay_.epsilon;
    if (!(std::abs(moments[i]) * rate <= std::abs(row[i]) * least)) return false;
  }
  return true;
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
    if (to - from > some && only_decays(from, to, n, row, accumulators)) {
      decay(accumulators, n, decay_.beta1, to - from - 1);
      decay(accumulators + n, n, decay_.beta2, to - from - 1);
      from = to - 1;                             // the last step gives zeros their sign
    }
    if (row_of(function_).family != optimizer_family::adam && std::equal(row, row + n, before) &&
        std::equal(accumulators, accumulators + kept, before + n))
      from = std::min(to, until);
    for (const uint64_t end = std::min(to, from + some); from < end;)
      missed_step(from++)(n, row, zeros, accumulators);
  }
}

}  // namespace velt
