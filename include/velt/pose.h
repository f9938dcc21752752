/* A small recurrent network that follows a pose: from 12 values, and the state that the last step has left, to 48. */
#ifndef VELT_POSE_H
#define VELT_POSE_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* The network lives in memory of yours, the blob: so many bytes, aligned to 256. */
enum { VELTPose_C_allocation_size_bytes = 0x260000 };

/* Fill the blob from dense fp32 tensors, biases and matrices with a row for each output. 0 for success. The encoder has
   layers of 128 values and the cells 192 units; those of the second function have 64 and 96. `concat_0` to `concat_2`
   are the bias, the input weights and the recurrent weights of the first cell, the others those of the second, each for
   its input gate, forget gate, output gate and candidate. */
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

/* One step. The states h and c have the units of both cells, and the new ones may take the place of the old. A blob
   takes one step at a time. */
VELT_API int VELTPoseExecute(float* h_out, float* c_out, float* y_out, const float* h_in, const float* c_in,
                             const float* x_in, void* blob);

#ifdef __cplusplus
}
#endif
#endif
