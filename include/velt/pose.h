/* A small recurrent network for pose tracking. Each step computes 48 outputs from 12 inputs and the previous state. */
#ifndef VELT_POSE_H
#define VELT_POSE_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Size in bytes of `blob`, the memory of a network. The caller allocates it, aligned to 256 bytes. */
enum { VELTPose_C_allocation_size_bytes = 0x260000 };

/* Initialize `blob` from contiguous fp32 tensors: biases, and weight matrices with a row for each output. Return 0 on
   success. With VELTPoseInitFromPointers, the hidden layers of encoder and decoder have 128 units, and both LSTM cells
   192; with VELTPose384InitFromPointers 64 and 96. `concat_0` to `concat_2` are the bias, the input weights and the
   recurrent weights of the first cell, `concat_3` to `concat_5` those of the second. The rows of these six tensors are
   in the order input gate, forget gate, output gate, candidate. */
VELT_API int VELTPoseInitFromPointers(void* blob, const float* encoder_0_bias, const float* encoder_0_weight,
                                      const float* encoder_2_bias, const float* encoder_2_weight,
                                      const float* decoder_1_bias, const float* decoder_1_weight,
                                      const float* decoder_3_bias, const float* decoder_3_weight,
                                      const float* decoder_5_bias, const float* decoder_5_weight, const float* concat_0,
                                      const float* concat_1, const float* concat_2, const float* concat_3,
                                      const float* concat_4, const float* concat_5);
VELT_API int VELTPose384InitFromPointers(void* blob, const float* encoder_0_bias, const float* encoder_0_weight,
                                         const float* encoder_2_bias, const float* encoder_2_weight,
                                         const float* decoder_1_bias, const float* decoder_1_weight,
                                         const float* decoder_3_bias, const float* decoder_3_weight,
                                         const float* decoder_5_bias, const float* decoder_5_weight,
                                         const float* concat_0, const float* concat_1, const float* concat_2,
                                         const float* concat_3, const float* concat_4, const float* concat_5);

/* Runs one time step, and returns 0 on success. `h_in` and `c_in` are the hidden and cell states of both LSTM cells:
   384 floats each, or 192 after VELTPose384InitFromPointers, first cell first. The new states `h_out` and `c_out` may
   alias `h_in` and `c_in`. `x_in` has 12 floats, `y_out` 48. Calls with the same blob must not overlap. */
VELT_API int VELTPoseExecute(float* h_out, float* c_out, float* y_out, const float* h_in, const float* c_in,
                             const float* x_in, void* blob);

#ifdef __cplusplus
}
#endif
#endif
