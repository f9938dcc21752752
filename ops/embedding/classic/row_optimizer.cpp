#include "ops/embedding/classic/row_optimizer.h"

#include "foundation/checked.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace velt {
namespace {

// Of a code that the embedding has accepted.
const optimizer_function& row_of(uint32_t function) { return *find_optimizer_function(function); }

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
  last_missed_.reset();
  steps_[changes_] = steps_before;
  std::memcpy(fields_ + changes_ * fields_size(), fields, fields_size());
  ++changes_;
}

// What is restored may be what is here.
void row_optimizer::restore(size_t changes, const uint64_t* steps, const void* fields) {
  last_missed_.reset();
  if (changes != 0) {
    std::memmove(steps_, steps, changes * sizeof(uint64_t));
    std::memmove(fields_, fields, changes * fields_size());
  }
  changes_ = changes;
}

row_optimizer::fields_in_effect row_optimizer::fields_at(uint64_t steps_before) const {
  size_t i = changes_;
  uint64_t until = ~uint64_t{0};
  for (; i > 0 && steps_[i - 1] > steps_before; --i) until = steps_[i - 1];
  return {i == 0 ? first_fields_ : fields_ + (i - 1) * fields_size(), until};
}

row_step row_optimizer::step_after(uint64_t steps_before, const void* fields) const {
  return row_step(function_, fields ? fields : fields_at(steps_before).fields, steps_before + 1, scales_epsilon_);
}

const row_step& row_optimizer::missed_step(uint64_t steps_before, const void* fields) const {
  if (!last_missed_ || before_last_missed_ != steps_before)
    last_missed_.emplace(function_, fields, steps_before + 1, scales_epsilon_);
  before_last_missed_ = steps_before;
  return *last_missed_;
}

void row_optimizer::catch_up(uint64_t from, uint64_t to, size_t n, float* row, float* accumulators, const float* zeros,
                             float* before) const {
  const size_t kept = accumulators_ * n;
  const auto has_settled = [&] {
    const bool is_same = std::equal(row, row + n, before) && std::equal(accumulators, accumulators + kept, before + n);
    return is_same &&
           (row_of(function_).family != optimizer_family::adam ||
            std::all_of(accumulators, accumulators + kept, [](float x) { return x == 0; }));
  };
  while (from < to) {
    const auto [fields, until] = fields_at(from);
    const uint64_t end = std::min(to, until);
    std::copy_n(row, n, before);
    std::copy_n(accumulators, kept, before + n);
    missed_step(from++, fields)(n, row, zeros, accumulators);
    // Most rows rest, or were never trained: what one step leaves as it is, all others do, too. Adam's steps differ by
    // their number, which counts only while it has a momentum.
    if (has_settled()) from = end;
    while (from < end) missed_step(from++, fields)(n, row, zeros, accumulators);
  }
}

}  // namespace velt
