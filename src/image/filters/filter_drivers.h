// The drivers that filter a whole image, for exports and tables.
#pragma once

#include <type_traits>

#include "image/filters/filter_kernels.h"

namespace kro::KRO_VARIANT::filters {

using Driver = std::remove_pointer_t<FilterKernels::Driver<>>;
Driver Gauss3x3Driver, HipassLaplace3x3Driver, Hipass5x5Driver, Lowpass3x3Driver, Lowpass5x5Driver;
std::remove_pointer_t<FilterKernels::Driver<FilterKindCode>> GaussLaplace5x5Driver;

}  // namespace kro::KRO_VARIANT::filters
