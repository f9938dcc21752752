/* Codes of the element-wise functions that layers and graphs apply. */
#ifndef VELT_FUNCTIONS_H
#define VELT_FUNCTIONS_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Arithmetic on one, two or three inputs a, b, c. */
typedef uint32_t VELTArithmeticFunctionCode;
enum {
  VELTArithmeticAdd = 0,
  VELTArithmeticSub = 1,
  VELTArithmeticMul = 2,
  VELTArithmeticDiv = 3,
  VELTArithmeticSqrt = 4,
  VELTArithmeticRsqrt = 5,
  VELTArithmeticCeil = 6,
  VELTArithmeticFloor = 7,
  VELTArithmeticRound = 8,            /* ties to even */
  VELTArithmeticSin = 9,
  VELTArithmeticCos = 10,
  VELTArithmeticTan = 11,
  VELTArithmeticAsin = 12,
  VELTArithmeticAcos = 13,
  VELTArithmeticAtan = 14,
  VELTArithmeticSinh = 15,
  VELTArithmeticCosh = 16,
  VELTArithmeticTanh = 17,
  VELTArithmeticAsinh = 18,
  VELTArithmeticAcosh = 19,
  VELTArithmeticAtanh = 20,
  VELTArithmeticPow = 21,
  VELTArithmeticExp = 22,
  VELTArithmeticExp2 = 23,
  VELTArithmeticLog = 24,
  VELTArithmeticLog2 = 25,
  VELTArithmeticMulNoNaN = 26,        /* a * b, but 0 where b is 0 */
  VELTArithmeticDivNoNaN = 27,        /* a / b, but 0 where b is 0 */
  VELTArithmeticMultiplyAdd = 28,     /* a * b + c */
  VELTArithmeticMin = 29,
  VELTArithmeticMax = 30,
  VELTArithmeticSelect = 31,          /* b where a is true, else c */
  VELTArithmeticAbs = 32,
  VELTArithmeticSign = 33,
  VELTArithmeticNegate = 34,
  VELTArithmeticRecip = 35,
  VELTArithmeticSquare = 36,
  VELTArithmeticFloorDiv = 37,        /* FloorDiv, TruncDiv and TruncRemainder have no gradient */
  VELTArithmeticTruncDiv = 38,
  VELTArithmeticTruncRemainder = 39,  /* has the sign of the dividend a */
  VELTArithmeticErf = 40,
  /* Only for graphs, where epsilon and bounds are parameters of the operation. */
  VELTArithmeticInverseWithEps = 10000,
  VELTArithmeticRsqrtWithEps = 10001,
  VELTArithmeticLogWithEps = 10002,
  VELTArithmeticClip = 10003,
  VELTArithmeticThreshold = 10004
};

/* Comparisons and boolean logic; the result has one byte per element, 1 for true. */
typedef uint32_t VELTComparisonOperator;
enum {
  VELTComparisonEqual = 0,
  VELTComparisonLess = 1,
  VELTComparisonLessEqual = 2,
  VELTComparisonGreater = 3,
  VELTComparisonGreaterEqual = 4,
  VELTComparisonNotEqual = 5,
  VELTComparisonLogicalAnd = 6,       /* this and all following operators take only booleans */
  VELTComparisonLogicalOr = 7,
  VELTComparisonLogicalNot = 8,       /* of the first input; the second is ignored, but must be passed */
  VELTComparisonLogicalNand = 9,
  VELTComparisonLogicalNor = 10,
  VELTComparisonLogicalXor = 11
};

/* Activation functions of the input v. alpha and beta are fields of VELTActivation. "Gradient needs v" marks functions
   whose gradient can't be computed from the output alone. */
typedef int32_t VELTActivationFunction;
enum {
  VELTActivationFunctionIdentity = 0,
  VELTActivationFunctionReLU = 1,
  VELTActivationFunctionLeakyReLU = 2,              /* alpha * v for v < 0; gradient needs v if alpha < 0 */
  VELTActivationFunctionSigmoid = 3,
  VELTActivationFunctionTanh = 4,
  VELTActivationFunctionScaledTanh = 5,             /* alpha * tanh(beta * v) */
  VELTActivationFunctionAbs = 6,                    /* gradient needs v */
  VELTActivationFunctionLinear = 7,                 /* alpha * v */
  VELTActivationFunctionClamp = 8,                  /* v clamped to alpha .. beta */
  VELTActivationFunctionIntegerLinearSaturate = 9,  /* only in convolutions of 8-bit integers: (v * p[0] + p[1]) >>
                                                       p[2], saturated; p is integer_parameters */
  VELTActivationFunctionIntegerLinearSaturatePerChannel = 10,   /* not supported */
  VELTActivationFunctionSoftmax = 11,
  VELTActivationFunctionGELUApproxTanh = 12,  /* v / 2 * (1 + tanh(alpha * v * (1 + beta * v * v))); gradient needs v.
                                                 GELU has alpha 0.7978846 and beta 0.044715 */
  VELTActivationFunctionGumbel = 13,                /* random noise -log(beta - log(alpha * u + beta)) for uniform u;
                                                       standard Gumbel noise has alpha 1 and beta 1e-30 */
  VELTActivationFunctionGumbelMax = 14,             /* a random sample: index of the largest v + Gumbel noise */
  VELTActivationFunctionSigmoidHard = 15,           /* alpha * v + beta, clamped to 0 .. 1 */
  VELTActivationFunctionSoftplus = 16,              /* alpha * log(1 + exp(beta * v)) */
  VELTActivationFunctionSoftsign = 17,
  VELTActivationFunctionELU = 18,                   /* alpha * (exp(v) - 1) for v < 0; gradient needs v if alpha < 0 */
  VELTActivationFunctionClampedReLU = 19,           /* leaky ReLU, at most beta; gradient needs v if alpha < 0 */
  VELTActivationFunctionLinearWithBias = 20,        /* alpha * v + beta */
  VELTActivationFunctionLogSoftmax = 21,
  VELTActivationFunctionLogSigmoid = 22,
  VELTActivationFunctionSELU = 23,
  VELTActivationFunctionCELU = 24,                  /* alpha * (exp(v / alpha) - 1) for v < 0 */
  VELTActivationFunctionHardShrink = 25,            /* 0 where |v| <= |alpha| */
  VELTActivationFunctionSoftShrink = 26,            /* v moved by |alpha| toward 0 */
  VELTActivationFunctionTanhShrink = 27,            /* v - tanh(v); gradient needs v */
  VELTActivationFunctionThresholdedReLU = 28,       /* beta where v <= alpha; gradient needs v if beta > alpha */
  VELTActivationFunctionPReLUPerChannel = 29,       /* leaky ReLU with a slope per channel, alpha at first;
                                                       gradient needs v */
  VELTActivationFunctionHardSwish = 30,             /* gradient needs v */
  VELTActivationFunctionSiLU = 31,                  /* gradient needs v */
  VELTActivationFunctionReLU6 = 32,
  VELTActivationFunctionErf = 33,                   /* gradient needs v */
  VELTActivationFunctionGELU = 34,                  /* gradient needs v */
  VELTActivationFunctionGELUApproxSigmoid = 35      /* v * sigmoid(1.702 * v); gradient needs v */
};
typedef struct {
  VELTActivationFunction function;
  float alpha;                                      /* only read by functions that mention it above */
  float beta;
  int32_t integer_parameters[9];                    /* only read by VELTActivationFunctionIntegerLinearSaturate */
} VELTActivation;

#ifdef __cplusplus
}
#endif
#endif
