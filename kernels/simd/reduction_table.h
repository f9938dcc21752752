// Table for the range reduction of sin, cos and tan. Each row is 1 / pi without the leading bits that only add whole
// periods for arguments of a given magnitude.
#pragma once

namespace velt {

// An entry of the table. The value is hi + lo. `hi` has at most 29 significant bits, so that its product with a float
// is exact in double precision.
//
// The first row is 1 / pi, for arguments below 2^25. Row i is for arguments from 2^(23 + 2i) to 2^(25 + 2i). It is 1 /
// pi minus the nearest multiple of 2^(1 - 2i), because the product of this multiple and such an argument is a whole
// number of periods.
struct inverse_pi { double hi, lo; };
inline constexpr inverse_pi inverse_pi_table[] = {
    {0x1.45f306e000000p-2, -0x1.b1bbead603d8bp-33},
    {-0x1.7419f24000000p-3, -0x1.b1bbead603d8bp-33},
    {-0x1.d067c92000000p-5, 0x1.391054a7f09d6p-35},
    {0x1.7cc1b72000000p-8, 0x1.c882a53f84eb0p-38},
    {-0x1.067c91b000000p-9, -0x1.bbead603d8a83p-41},
    {-0x1.9f246c7000000p-15, 0x1.054a7f09d5f48p-47},
    {-0x1.9f246c7000000p-15, 0x1.054a7f09d5f48p-47},
    {-0x1.9f246c7000000p-15, 0x1.054a7f09d5f48p-47},
    {0x1.836e4e4000000p-17, 0x1.054a7f09d5f48p-47},
    {-0x1.f246c6f000000p-19, 0x1.529fc2757d1f5p-53},
    {0x1.b727221000000p-24, -0x1.5ac07b1505c16p-54},
    {0x1.b727221000000p-24, -0x1.5ac07b1505c16p-54},
    {-0x1.236377d000000p-26, -0x1.6b01ec5417056p-56},
    {0x1.b939105000000p-27, 0x1.29fc2757d1f53p-57},
    {-0x1.1b1bbeb000000p-29, 0x1.4fe13abe8fa9ap-60},
    {-0x1.b1bbead000000p-33, -0x1.80f62a0b82b2dp-63},
    {-0x1.b1bbead000000p-33, -0x1.80f62a0b82b2dp-63},
    {0x1.391054a000000p-35, 0x1.fc2757d1f534ep-65},
    {0x1.c882a54000000p-38, -0x1.ec54170565912p-72},
    {-0x1.bbead60000000p-41, -0x1.ec54170565912p-72},
    {-0x1.bbead60000000p-41, -0x1.ec54170565912p-72},
    {0x1.1054a7f000000p-43, 0x1.3abe8fa9a6ee0p-76},
    {0x1.054a7f1000000p-47, -0x1.8a82e0acb223fp-77},
    {0x1.054a7f1000000p-47, -0x1.8a82e0acb223fp-77},
    {0x1.529fc27000000p-53, 0x1.5f47d4d377037p-83},
    {0x1.529fc27000000p-53, 0x1.5f47d4d377037p-83},
    {0x1.529fc27000000p-53, 0x1.5f47d4d377037p-83},
    {0x1.4a7f09d000000p-55, 0x1.7d1f534ddc0dbp-85},
    {0x1.29fc275000000p-57, 0x1.f47d4d377036ep-87},
    {0x1.4fe13ac000000p-60, -0x1.70565911f924fp-92},
    {-0x1.603d8a8000000p-61, -0x1.70565911f924fp-92},
    {-0x1.80f62a1000000p-63, 0x1.1f534ddc0db63p-93},
    {0x1.fc2757d000000p-65, 0x1.f534ddc0db629p-97},
    {-0x1.ec54170000000p-72, -0x1.596447e493ad5p-102},
    {-0x1.ec54170000000p-72, -0x1.596447e493ad5p-102},
    {-0x1.ec54170000000p-72, -0x1.596447e493ad5p-102},
    {0x1.3abe8fb000000p-76, -0x1.96447e493ad4dp-106},
    {0x1.3abe8fb000000p-76, -0x1.96447e493ad4dp-106},
    {-0x1.8a82e0b000000p-77, 0x1.a6ee06db14acdp-108},
    {0x1.d5f47d5000000p-79, -0x1.6447e493ad4cep-110},
    {-0x1.505c159000000p-82, -0x1.911f924eb5336p-112},
    {0x1.5f47d4d000000p-83, 0x1.bb81b6c52b328p-114},
    {0x1.7d1f535000000p-85, -0x1.11f924eb53362p-116},
    {0x1.f47d4d3000000p-87, 0x1.dc0db6295993cp-117},
    {-0x1.7056591000000p-92, -0x1.f924eb53361dep-124},
    {-0x1.7056591000000p-92, -0x1.f924eb53361dep-124},
    {0x1.1f534de000000p-93, -0x1.f924eb53361dep-124},
    {0x1.f534ddc000000p-97, 0x1.b6c52b3278872p-130},
    {0x1.f534ddc000000p-97, 0x1.b6c52b3278872p-130},
    {-0x1.596447e000000p-102, -0x1.24eb53361de38p-132},
    {-0x1.596447e000000p-102, -0x1.24eb53361de38p-132},
    {0x1.4d37703000000p-103, 0x1.b6295993c4390p-133},
    {0x1.34ddc0e000000p-105, -0x1.275a99b0ef1bfp-135},
};

}  // namespace velt
