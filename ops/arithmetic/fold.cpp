#include "ops/arithmetic/fold.h"

#include <velt/functions.h>

#include "foundation/element.h"
#include "ops/arithmetic/plan.h"

#include <cmath>
#include <cstring>

namespace velt::graph_compiler {
namespace {

// Calls f(offsets) for every element of the output, with the place of each input's element. Offsets count elements.
template <size_t N, class F>
void for_each_element(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs, F&& f) {
  std::array<operand_shape, N> operands{operand_shape{output.shape, output.strides}};
  for (size_t i = 1; i < N; ++i) operands[i] = {inputs[i - 1].shape, inputs[i - 1].strides};
  const loop_nest<N> nest = broadcast_nest(operands, PlanForm::stored);
  for_each_run(nest, all_rows(nest), [&](const auto& offset, size_t) { f(offset); });
}

double read_double(const ConstantDescriptor& from, ptrdiff_t i) {
  switch (from.data_type) {
    case VELTDataTypeFloat32: return reinterpret_cast<const float*>(from.data)[i];
    case VELTDataTypeFloat16: return to_float(reinterpret_cast<const half*>(from.data)[i]);
    case VELTDataTypeBFloat16: return to_float(reinterpret_cast<const bf16*>(from.data)[i]);
    default: return reinterpret_cast<const int32_t*>(from.data)[i];
  }
}

void write_double(const ConstantDescriptor& to, ptrdiff_t i, double x) {
  switch (to.data_type) {
    case VELTDataTypeFloat32: reinterpret_cast<float*>(to.data)[i] = static_cast<float>(x); return;
    case VELTDataTypeFloat16: reinterpret_cast<half*>(to.data)[i] = from_double<half>(x); return;
    case VELTDataTypeBFloat16: reinterpret_cast<bf16*>(to.data)[i] = to_bf16(static_cast<float>(x)); return;
    default:
      reinterpret_cast<int32_t*>(to.data)[i] = x >= 2147483647.0   ? 2147483647
                                               : x > -2147483648.0 ? static_cast<int32_t>(x)
                                                                   : -2147483647 - 1;
  }
}

double binary(uint32_t function, double a, double b) {
  switch (function) {
    case VELTArithmeticAdd: return a + b;
    case VELTArithmeticSub: return a - b;
    case VELTArithmeticMul: return a * b;
    case VELTArithmeticDiv: return a / b;
    case VELTArithmeticPow: return std::pow(a, b);
    case VELTArithmeticMin: return b < a ? b : a;
    case VELTArithmeticMax: return b > a ? b : a;
    case VELTArithmeticFloorDiv: return std::floor(a / b);
    default: return std::fmod(a, b);
  }
}

float sign(float x) { return x == 0 ? x : std::signbit(x) ? -1.0f : 1.0f; }

float unary(const elementwise_generator& f, float x) {
  switch (f.function) {
    case VELTArithmeticSqrt: return std::sqrt(x);
    case VELTArithmeticCeil: return std::ceil(x);
    case VELTArithmeticFloor: return std::floor(x);
    case VELTArithmeticRound: return std::nearbyint(x);
    case VELTArithmeticSin: return std::sin(x);
    case VELTArithmeticCos: return std::cos(x);
    case VELTArithmeticTan: return std::tan(x);
    case VELTArithmeticAsin: return std::asin(x);
    case VELTArithmeticAcos: return std::acos(x);
    case VELTArithmeticAtan: return std::atan(x);
    case VELTArithmeticSinh: return std::sinh(x);
    case VELTArithmeticCosh: return std::cosh(x);
    case VELTArithmeticTanh: return std::tanh(x);
    case VELTArithmeticAsinh: return std::asinh(x);
    case VELTArithmeticAcosh: return std::acosh(x);
    case VELTArithmeticAtanh: return std::atanh(x);
    case VELTArithmeticExp: return std::exp(x);
    case VELTArithmeticExp2: return std::exp2(x);
    case VELTArithmeticAbs: return std::fabs(x);
    case VELTArithmeticSign: return sign(x);
    case VELTArithmeticSquare: return x * x;
    case VELTArithmeticInverseWithEps: return 1 / (x + f.epsilon);
    case VELTArithmeticRsqrtWithEps: return 1 / std::sqrt(x + f.epsilon);
    case VELTArithmeticLogWithEps: return std::log(x + f.epsilon);
    case VELTArithmeticClip: {
      const float below = x < f.beta ? x : f.beta;
      return below > f.alpha ? below : f.alpha;
    }
    default: return x > f.alpha ? x : f.alpha;
  }
}

}  // namespace

bool elementwise_generator::equals(const GeneratorRecord& other) const {
  const auto& o = static_cast<const elementwise_generator&>(other);
  return function == o.function && epsilon == o.epsilon && alpha == o.alpha && beta == o.beta;
}

bool generate_binary(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                     const GeneratorRecord* record) {
  const uint32_t function = static_cast<const elementwise_generator*>(record)->function;
  for_each_element<3>(output, inputs, [&](const auto& at) {
    write_double(output, at[0], binary(function, read_double(inputs[0], at[1]), read_double(inputs[1], at[2])));
  });
  return true;
}

bool generate_unary(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                    const GeneratorRecord* record) {
  const auto& function = *static_cast<const elementwise_generator*>(record);
  for_each_element<2>(output, inputs, [&](const auto& at) {
    write_double(output, at[0], unary(function, static_cast<float>(read_double(inputs[0], at[1]))));
  });
  return true;
}

bool generate_select(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                     const GeneratorRecord*) {
  const size_t size = element_bytes(output.data_type);
  for_each_element<4>(output, inputs, [&](const auto& at) {
    const bool first = inputs[0].data[at[1]] != std::byte{0};
    const std::byte* chosen = first ? inputs[1].data + at[2] * size : inputs[2].data + at[3] * size;
    std::memcpy(output.data + at[0] * size, chosen, size);
  });
  return true;
}

}  // namespace velt::graph_compiler
