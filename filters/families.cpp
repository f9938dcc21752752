/*
 * Maps the numeric value of a filter type to its printable name, its function table and, for some
 * types, the error message of the generic apply call. The data is one constant array indexed by
 * type, so a lookup is a bounds check and an array access. Both the lookup of functions and the
 * lookup of names go through `find_filter_type_info`, which sends values outside the array to row
 * 0. Nothing here changes at run time, and the returned references and strings refer to static
 * data.
 */
#include "filters/families.h"

#include "filters/composed_filters.h"
#include "filters/fused_filter.h"
#include "ops/activation/classic/activation_filter.h"
#include "ops/arithmetic/classic/arithmetic_filter.h"
#include "ops/attention/classic/attention_filter.h"
#include "ops/convolution/classic/convolution_filter.h"
#include "ops/data_movement/classic/copy_filter.h"
#include "ops/data_movement/classic/padding_filter.h"
#include "ops/embedding/classic/embedding_filter.h"
#include "ops/embedding/classic/sparse_embedding.h"
#include "ops/fully_connected/classic/fully_connected_filter.h"
#include "ops/matmul/classic/contraction_filter.h"
#include "ops/normalization/classic/normalization_filter.h"
#include "ops/pooling/classic/pooling_filter.h"
#include "ops/random/classic/dropout_filter.h"
#include "ops/reduction/classic/reduction_filter.h"
#include "ops/sampling/classic/resize_filter.h"
#include "ops/sparse_weights/classic/block_sparse_filter.h"
#include "ops/sparse_weights/classic/sparse_convolution_filter.h"
#include "ops/training/classic/loss_filter.h"

namespace velt {
namespace {

// Shared by rows 19, 33 and 35, the three fused types that have functions.
constexpr const char* fused_apply_error =
    "VELT Apply: Fused filter apply must be called with VELTFusedFilterApplyBatch";

// The position of a row is its key, and the numbers in comments only help readers, so rows must
// stay in the order of the enum values. Types may share a family: rows 15 to 18 differ only in
// name and message. A row with a name alone, such as 23, leaves `functions` null.
constexpr filter_type_info filter_type_infos[] = {
    {"Unknown"},
    /*  1 */ {"Convolution"},
    /*  2 */ {"FullyConnected", &fully_connected_family},
    /*  3 */ {"Pooling", &pooling_family},
    /*  4 */ {"Convolution"},
    /*  5 */ {"Convolution"},
    /*  6 */ {"Activation", &activation_family},
    /*  7 */ {"Convolution"},
    /*  8 */ {"Convolution", &convolution_family},
    /*  9 */ {"Convolution", &convolution_family},
    /* 10 */ {"Unknown", &wrapper_family},
    /* 11 */ {"SparseFullyConnected", &block_sparse_family},
    /* 12 */ {"Convolution"},
    /* 13 */ {"SparseConvolution", &sparse_convolution_family},
    /* 14 */ {"Loss", &loss_family, "VELT Apply: Loss filter apply must be called with VELTLossFilterApplyBatch"},
    /* 15 */ {"Batchnorm", &normalization_family,
               "VELT Apply: Batchnorm filter apply must be called with VELTNormalizationFilterApplyBatch"},
    /* 16 */ {"Instancenorm", &normalization_family,
               "VELT Apply: Instance Norm filter apply must be called with VELTNormalizationFilterApplyBatch"},
    /* 17 */ {"Layernorm", &normalization_family,
               "VELT Apply: Layer Norm filter apply must be called with VELTNormalizationFilterApplyBatch"},
    /* 18 */ {"Groupnorm", &normalization_family,
               "VELT Apply: Group Norm filter apply must be called with VELTNormalizationFilterApplyBatch"},
    /* 19 */ {"Fused{Compute,Normalization}", &fused_normalization_family, fused_apply_error},
    /* 20 */ {"Dropout", &dropout_family},
    /* 21 */ {"Contraction", &contraction_family},
    /* 22 */ {"Resize", &resize_family},
    /* 23 */ {"LSTM"},
    /* 24 */ {"Arithmetic", &arithmetic_family},
    /* 25 */ {"Copysum", &copysum_family},
    /* 26 */ {"MultiheadAttention", &multihead_attention_family},
    /* 27 */ {"Convolution", &depthwise_convolution_family},
    /* 28 */ {"Reduction", &reduction_family},
    /* 29 */ {"Padding", &padding_family},
    /* 30 */ {"Convolution", &padded_convolution_family},
    /* 31 */ {"FullyConnected", &fully_connected_family},
    /* 32 */ {"Embedding", &embedding_family},
    /* 33 */ {"Fused{Compute,Quantization}", &fused_quantization_family, fused_apply_error},
    /* 34 */ {"Embedding", &sparse_embedding_family},
    /* 35 */ {"Fused{Arithmetic,Normalization}", &fused_normalization_family, fused_apply_error},
    /* 36 */ {"Convolution"},
    /* 37 */ {"Convolution"},
    /* 38 */ {"Fused{Affine Grid, Grid Sample}"},
};
// With 39 rows, the last type must have the value 38. This catches a missing or extra row, but not
// two swapped ones. A type added after `affine_grid_sample` needs its own row and must replace
// that name here.
static_assert(std::size(filter_type_infos) == static_cast<size_t>(filter_type::affine_grid_sample) + 1);

// Stands in for a null `functions` pointer, so that `get_filter_functions` can return a reference
// for each type.
constexpr filter_functions empty_family;

}  // namespace

const filter_type_info& find_filter_type_info(filter_type type) {
  const auto index = static_cast<size_t>(type);
  // For example, 38 selects the last row, while 39 is out of range and selects row 0, which has no
  // functions.
  return filter_type_infos[index < std::size(filter_type_infos) ? index : 0];
}

// Doesn't look inside a wrapper: a `wrapper_filter` gets the functions of its own row, unlike in
// `filter_type_name`.
const filter_functions& get_filter_functions(const filter_record& filter) {
  const filter_functions* const functions = find_filter_type_info(filter.type).functions;
  return functions ? *functions : empty_family;
}

// `filter` must not be null. The loop also resolves wrappers nested in wrappers, and the cast is
// valid because the type is checked first.
const char* filter_type_name(const filter_record* filter) {
  while (filter->type == filter_type::wrapper) filter = static_cast<const wrapper_filter*>(filter)->inner;
  return find_filter_type_info(filter->type).name;
}

}  // namespace velt
