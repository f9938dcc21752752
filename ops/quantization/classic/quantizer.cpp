#include "ops/quantization/classic/quantizer.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/loop_nest.h"
#include "foundation/message.h"
#include "kernels/conversion/conversion.h"
#include "kernels/quantization/quantization_kernels.h"

#include <algorithm>
#include <bit>

namespace velt {
namespace {

constexpr size_t chunk = 512;                        // elements at a time

using narrow_types = type_list<int8_t, uint8_t, int16_t, uint16_t, int32_t, uint32_t>;
using wide_types = type_list<float, half, bf16, int32_t>;
using factor_types = type_list<float, half, bf16, int8_t, int16_t, int32_t, uint8_t, uint16_t, uint32_t>;
template <class Types> constexpr bool holds(Types, VELTDataType type) { return Types::index(type) < Types::size; }

// --- Checks ----------------------------------------------------------------------------------------------------------

constexpr const char* supported =
    "VELT Quantization: %s function supported for the following %s descriptor data types: %s";
constexpr const char *narrow_names = "VELTDataTypeInt8, VELTDataTypeUInt8, VELTDataTypeInt16, VELTDataTypeUInt16, "
                                     "VELTDataTypeInt32, VELTDataTypeUInt32",
                     *wide_names = "VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16, VELTDataTypeInt32";

bool has_listed_layout(VELTDataLayout layout) {
  const size_t rank = layout >> 16;
  return layout == 0x88000 || ((layout & 0xffff) == 0x8001 && rank >= 1 && rank <= max_rank);
}

bool check_types(const quantization_layer_parameters& layer) {
  const bool encodes = layer.function == VELTQuantize;
  const char* const function = encodes ? "VELTQuantize" : "VELTDeQuantize";
  const auto check = [&](const char* side, VELTDataType type, bool is_wide) {
    return (is_wide ? holds(wide_types{}, type) : holds(narrow_types{}, type)) ||
           complain(supported, function, side, is_wide ? wide_names : narrow_names);
  };
  return check("input", layer.i_desc.data_type, encodes) && check("output", layer.o_desc.data_type, !encodes);
}

bool check_view(const VELTNDArrayDescriptor& descriptor, const char* name, bool needs_data, view& result) {
  if (ndarray_to_canonical(descriptor, result) != 0) return complain("VELT Quantization: %s descriptor error", name);
  return !needs_data || descriptor.data || complain("VELT Quantization: %s descriptor data is NULL", name);
}

// `axis` becomes the dimension of the mask, or stays where none is set.
bool check_axis(const quantization_layer_parameters& layer, size_t rank, size_t& axis) {
  if (std::popcount(layer.axis_mask) > 1)
    return complain("VELT Quantization: invalid axis_mask, number of mask set bits must be lower or equal to 1");
  const uint32_t mask = swap_matrix_axis_bits(layer.i_desc.layout, layer.axis_mask);
  if (mask > 1u << rank) return complain("VELT Quantization: axis_mask bits are set beyond batch dimension");
  if (mask && (layer.scale.data || layer.bias.data)) axis = static_cast<size_t>(std::countr_zero(mask));
  return true;
}

bool check_layout(const VELTNDArrayDescriptor& vector, const char* name) {
  return !vector.data || vector.layout == VELTDataLayoutVector ||
         complain("VELT Quantization Filter: %s layout must be VELTDataLayoutVector", name);
}

bool check_vector(const VELTNDArrayDescriptor& vector, const char* name, size_t expected) {
  return !vector.data || vector.size[0] == expected ||
         complain("VELT Quantization: %s vector size does not match axis mask, %s size[0]=%zu, expected %zu", name,
                  name, size_t{vector.size[0]}, expected);
}

// --- Elements --------------------------------------------------------------------------------------------------------

// A vector's values as floats, for elements in a row that share one or have one each.
class factor {
 public:
  factor(const VELTNDArrayDescriptor& vector, float absent)
      : data_(static_cast<const std::byte*>(vector.data)), bytes_(element_bytes(vector.data_type)), absent_(absent),
        widen_(vector.data ? element_conversion(vector.data_type, VELTDataTypeFloat32) : element_conversion()) {}

  void read(size_t first, size_t n, bool one_each, float* values) const {
    if (data_) widen_.run(one_each ? n : 1, data_ + first * bytes_, values);
    else *values = absent_;
    if (!data_ || !one_each) std::fill_n(values + 1, n - 1, *values);
  }

 private:
  const std::byte* const data_;
  const size_t bytes_;
  const float absent_;
  const element_conversion widen_;
};

template <class To, class From> void saturate(To* out, const From* in, size_t n) {
  constexpr auto least = int64_t{std::numeric_limits<To>::min()}, most = int64_t{std::numeric_limits<To>::max()};
  for (size_t i = 0; i < n; ++i) out[i] = static_cast<To>(std::clamp(int64_t{in[i]}, least, most));
}

class quantizer {
 public:
  explicit quantizer(const quantization_layer_parameters& layer)
      : encodes_(layer.function == VELTQuantize), in_(layer.i_desc.data_type), out_(layer.o_desc.data_type),
        widen_(in_, VELTDataTypeFloat32), scale_(layer.scale, 1), bias_(layer.bias, 0) {
    const size_t from = scaled_types::index(in_);
    if (encodes_ && from < scaled_types::size && (out_ == VELTDataTypeInt8 || out_ == VELTDataTypeUInt8))
      to_bytes_ = for_this_processor(code_table).quantize[out_ == VELTDataTypeUInt8][from];
  }

  // n neighbours into neighbours; `place` is that of the first one along the axis of the factors.
  void run(std::byte* out, const std::byte* in, size_t n, size_t place, bool one_each) const {
    for (size_t i = 0, count; i < n; i += count) {
      count = std::min(chunk, n - i);
      convert(out + i * element_bytes(out_), in + i * element_bytes(in_), count, one_each ? place + i : place,
              one_each);
    }
  }

  // Short rows that follow each other: many at a time. They share their factors, or have one each.
  void run_rows(std::byte* out, const std::byte* in, size_t rows, size_t n, size_t place, bool one_each,
                bool row_has_own) const {
    float scale[chunk], bias[chunk], own[chunk];
    const size_t at_once = chunk / n;
    const auto fill = [&](const factor& of, size_t first, size_t count, float* to) {
      if (row_has_own) {
        of.read(place + first, count, true, own);
        for (size_t r = 0; r < count; ++r)
          for (size_t i = 0; i < n; ++i) to[r * n + i] = own[r];
      } else if (first == 0) {
        of.read(place, n, one_each, to);
        for (size_t i = n; i < count * n; ++i) to[i] = to[i - n];
      }
    };
    for (size_t r = 0, count; r < rows; r += count) {
      count = std::min(at_once, rows - r);
      fill(scale_, r, count, scale), fill(bias_, r, count, bias);
      convert(out + r * n * element_bytes(out_), in + r * n * element_bytes(in_), count * n, scale, bias);
    }
  }

 private:
  void convert(std::byte* out, const std::byte* in, size_t n, size_t place, bool one_each) const {
    float scale[chunk], bias[chunk];
    scale_.read(place, n, one_each, scale), bias_.read(place, n, one_each, bias);
    convert(out, in, n, scale, bias);
  }
  void convert(std::byte* out, const std::byte* in, size_t n, const float* scale, const float* bias) const {
    if (to_bytes_) return to_bytes_(out, in, n, {1, scale, bias});
    float values[chunk];
    // Between integers nothing passes through floats without need.
    const bool has_integers = (encodes_ ? in_ : out_) == VELTDataTypeInt32;
    if (has_integers && std::all_of(scale, scale + n, [](float x) { return x == 1; }) &&
        std::all_of(bias, bias + n, [](float x) { return x == 0; }))
      return convert_exactly(out, in, n);
    widen_.run(n, in, values);
    if (encodes_) for (size_t i = 0; i < n; ++i) values[i] = values[i] * scale[i] + bias[i];
    else for (size_t i = 0; i < n; ++i) values[i] = (values[i] - bias[i]) / scale[i];
    convert_values(n, VELTDataTypeFloat32, values, {}, out_, out, {});
  }

  void convert_exactly(std::byte* out, const std::byte* in, size_t n) const {
    const auto from = [&]<class From>(std::type_identity<From>) {
      with_type(out_, [&]<class To>(std::type_identity<To>) {
        if constexpr (std::is_integral_v<To> && std::is_integral_v<From> && sizeof(To) < 8 && sizeof(From) < 8)
          saturate(reinterpret_cast<To*>(out), reinterpret_cast<const From*>(in), n);
      });
    };
    with_type(in_, from);
  }

  const bool encodes_;
  const VELTDataType in_, out_;
  const element_conversion widen_;
  const factor scale_, bias_;
  void (*to_bytes_)(void* out, const void* in, size_t n, const block_factors&) = nullptr;   // from floats
};

// --- The walk --------------------------------------------------------------------------------------------------------

constexpr size_t no_axis = max_rank + 1;

void quantize_all(const quantization_layer_parameters& layer, const view& out, const view& in, size_t axis) {
  // Offsets of the result, of the input, and of the factors.
  loop_nest<3> nest;
  size_t order[max_rank + 1];
  uint64_t strides[max_rank + 1];
  std::copy_n(in.stride, in.rank, strides);
  argsort_ascending_small(in.rank, order, strides);
  for (size_t i = 0; i < in.rank; ++i) {
    const size_t k = order[i];
    nest.add(in.size[k], {out.stride[k], in.stride[k], k == axis});
  }
  drop_units(nest);
  merge(nest);
  const auto stands_still = take_run(nest);
  const quantizer convert(layer);
  const auto row = static_cast<ptrdiff_t>(nest.run);
  const bool are_neighbours = nest.rank > 0 && nest.stride[0][0] == row && nest.stride[1][0] == row;
  if (!stands_still[1] && are_neighbours && nest.run <= chunk / 4)
    return for_each_line(nest, all_rows(nest), [&](const auto& offset, size_t rows) {
      convert.run_rows(element_at(out, offset[0]), element_at(in, offset[1]), rows, nest.run,
                       static_cast<size_t>(offset[2]), !stands_still[2], nest.stride[2][0] != 0);
    });
  for_each_run(nest, all_rows(nest), [&](const auto& offset, size_t n) {
    const auto place = static_cast<size_t>(offset[2]);
    const bool one_each = !stands_still[2];
    if (!stands_still[1]) return convert.run(element_at(out, offset[0]), element_at(in, offset[1]), n, place, one_each);
    for (size_t i = 0; i < n; ++i)                     // an input without a stride, or single elements
      convert.run(element_at(out, offset[0] + static_cast<ptrdiff_t>(i)), element_at(in, offset[1]), 1,
                  one_each ? place + i : place, false);
  });
}

}  // namespace

int quantization_filter_apply(const quantization_layer_parameters* layer, size_t batch_size, size_t input_stride,
                              size_t output_stride, bool validate_only) {
  if (!layer) return complain("VELT Quantization Filter: layer_params is NULL"), -1;
  if (batch_size == 0) return 0;
  const VELTNDArrayDescriptor &from = layer->i_desc, &to = layer->o_desc;
  view in, out;
  size_t axis = no_axis;
  const bool is_sound =
      (from.layout == to.layout || complain("VELT Quantization: input layout and output layout must match")) &&
      (!has_listed_layout(from.layout) || complain("VELT Quantization: unsupported input/output layouts")) &&
      check_view(from, "input", !validate_only, in) && check_view(to, "output", !validate_only, out) &&
      (layer->function <= VELTDeQuantize || complain("VELT Quantization: invalid quantizer function")) &&
      check_types(*layer) && check_axis(*layer, in.rank, axis) &&
      (same_sizes(in, out) ||
       complain("VELT Quantization: Error shape of input tensor and output tensor must match")) &&
      check_layout(layer->scale, "scale") && check_layout(layer->bias, "bias");
  if (!is_sound) return -1;
  if (validate_only || element_count(in) == 0) return 0;
  in = with_batch(in, batch_size, input_stride), out = with_batch(out, batch_size, output_stride);
  const size_t expected = axis == no_axis ? 1 : in.size[axis];
  if (!check_vector(layer->bias, "bias", expected) || !check_vector(layer->scale, "scale", expected)) return -1;
  for (const VELTNDArrayDescriptor* vector : {&layer->bias, &layer->scale})
    if (vector->data && !holds(factor_types{}, vector->data_type))
      return refuse_with_errno("VELT Quantization: unsupported data type");
  quantize_all(*layer, out, in, axis);
  return 0;
}

details_text quantization_summary(const quantization_layer_parameters& layer) {
  details_text line("%s%s", describe("-I", layer.i_desc).c_str(), describe("-O", layer.o_desc).c_str());
  if (layer.scale.data) line.append(" -scale -SD %s", element_name(layer.scale.data_type).data());
  if (layer.bias.data) line.append(" -bias  -BD %s", element_name(layer.bias.data_type).data());
  if (layer.axis_mask == 0) line.append(" -axis 255 ");
  else line.append(" -axis %d", std::min(std::countr_zero(layer.axis_mask), 8));
  line.append(layer.function == VELTQuantize ? " -quantize " : " -dequantize ");
  return line;
}

}  // namespace velt
