// Choices by their probabilities: a uniform number is compared with running sums.
#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "kernels/conversion/conversion.h"
#include "ops/random/generator.h"

#include <algorithm>
#include <cmath>

namespace velt {
namespace {

bool is_sized_array(VELTDataLayout layout) { return layout == VELTDataLayoutVector || (layout & 0xfffe) == 0x8000; }

// Rows lie along dimension 0.
bool load(const VELTNDArrayDescriptor& given, view& tensor) {
  return (is_sized_array(given.layout) && ndarray_to_last_major(given, tensor) == 0) ||
         complain("VELT Random: Invalid descriptor");
}

bool have_equal_rows(const view& a, const view& b) {
  return a.stride[0] == 1 && b.stride[0] == 1 && a.rank == b.rank &&
         std::equal(a.size + 1, a.size + std::max<size_t>(a.rank, 1), b.size + 1);
}

void normalize(float* weights, size_t count, bool are_logits) {
  if (are_logits) {
    float most = std::numeric_limits<float>::lowest();
    for (size_t i = 0; i < count; ++i) most = weights[i] > most ? weights[i] : most;
    for (size_t i = 0; i < count; ++i) weights[i] = std::exp(weights[i] - most);
  }
  float sum = 0;
  for (size_t i = 0; i < count; ++i) sum += weights[i];
  for (size_t i = 0; i < count; ++i) weights[i] *= 1 / sum;
}

// Sixteen at once, until all have found their place.
void choose(const float* probabilities, size_t count, const uint32_t* words, float* choices) {
  float rest[16];
  for (int i = 0; i < 16; ++i) rest[i] = static_cast<float>(words[i]) * 0x1p-32f, choices[i] = 0;
  for (size_t c = 0; c + 1 < count; ++c) {
    int waiting = 0;
    for (int i = 0; i < 16; ++i) {
      rest[i] -= probabilities[c];
      const int is_behind = rest[i] >= 0;
      choices[i] += static_cast<float>(is_behind);
      waiting += is_behind;
    }
    if (waiting == 0) return;
  }
}

}  // namespace

int fill_choices(random_stream& stream, const view& out, const view& probabilities, bool are_logits,
                 const filter_parameters& memory_functions) {
  const VELTDataType type = out.data_type;
  if (!is_floating(type) || probabilities.data_type != type)
    return refuse_with_errno("VELT Random Fill Categorical Float: Unsupported data type");
  const size_t samples = out.size[0], count = probabilities.size[0];
  const call_memory memory(memory_functions, std::max<size_t>(count, 1), sizeof(float));
  if (!memory.data) return -1;
  auto* const weights = static_cast<float*>(memory.data);
  const element_conversion widen(type, VELTDataTypeFloat32), narrow(VELTDataTypeFloat32, type);
  loop_nest<2> rows;
  for (size_t k = 1; k < out.rank; ++k) rows.add(out.size[k], {out.stride[k], probabilities.stride[k]});
  const auto bytes = static_cast<ptrdiff_t>(element_bytes(type));
  for_each_run(rows, all_rows(rows), [&](const auto& offset, size_t) {
    widen.run(count, static_cast<const std::byte*>(probabilities.data) + offset[1] * bytes, weights);
    normalize(weights, count, are_logits);
    auto* result = static_cast<std::byte*>(out.data) + offset[0] * bytes;
    for (size_t done = 0; done < samples; done += 16, result += 16 * bytes) {
      const size_t n = std::min<size_t>(16, samples - done);
      uint32_t words[16] = {};
      float choices[16];
      stream.draw(words, n);
      choose(weights, count, words, choices);
      narrow.run(n, choices, result);
    }
  });
  return 0;
}

int random_fill_categorical(random_generator& generator, const VELTNDArrayDescriptor& out,
                            const VELTNDArrayDescriptor& probabilities, bool are_logits) {
  view to, from;
  if (out.layout != probabilities.layout || !load(out, to) || !load(probabilities, from) || !have_equal_rows(to, from))
    return refuse_with_errno("VELT Random Fill Categorical Float: Invalid descriptor");
  const std::lock_guard held(generator.lock);
  return fill_choices(generator.stream, to, from, are_logits, generator.parameters);
}

}  // namespace velt
