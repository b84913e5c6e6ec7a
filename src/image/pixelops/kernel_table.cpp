#include "image/pixelops/bitwise.h"
#include "image/pixelops/copy.h"
#include "image/pixelops/division.h"
#include "image/pixelops/pixel_kernels.h"

namespace kro::KRO_VARIANT {

using namespace pixelops;

namespace {

template <class Op, class T>
constexpr PixelKernels::ConstForms<T> kWithConst = {combineWithValue<Op, T>, combineWithValues<Op, C3, T>,
                                                    combineWithValues<Op, C4, T>, combineWithValues<Op, AC4, T>};

}  // namespace

extern const PixelKernels pixelKernelTable;
const PixelKernels pixelKernelTable = {
    kWithConst<And, uint8_t>,
    kWithConst<Or, uint8_t>,
    kWithConst<Xor, uint8_t>,
    kWithConst<And, uint16_t>,
    kWithConst<Or, uint16_t>,
    kWithConst<Xor, uint16_t>,
    kWithConst<And, int32_t>,
    kWithConst<Or, int32_t>,
    kWithConst<Xor, int32_t>,
    combineImages<And, C1, uint8_t>,
    combineImages<Or, C1, uint8_t>,
    combineImages<Xor, C1, uint8_t>,
    combineImages<And, AC4, uint8_t>,
    combineImages<Or, AC4, uint8_t>,
    combineImages<Xor, AC4, uint8_t>,
    combineImages<And, C1, uint16_t>,
    combineImages<Or, C1, uint16_t>,
    combineImages<Xor, C1, uint16_t>,
    combineImages<And, AC4, uint16_t>,
    combineImages<Or, AC4, uint16_t>,
    combineImages<Xor, AC4, uint16_t>,
    combineImages<And, C1, int32_t>,
    combineImages<Or, C1, int32_t>,
    combineImages<Xor, C1, int32_t>,
    combineImages<And, AC4, int32_t>,
    combineImages<Or, AC4, int32_t>,
    combineImages<Xor, AC4, int32_t>,

    DivKernel64f,
    DivKernel64fc,
    divideScaled<uint8_t>,
    divideScaled<int16_t>,
    divideScaled<int32_t>,
    divideComplexScaled,
    divideByConstant<uint8_t>,
    divideByConstant<int16_t>,
    divideComplexByConstant,

    // Masked copy, then masked set, then whole rows: pixels by their size in bytes.
    copyMasked<1, true>,
    copyMasked<3, true>,
    copyMasked<2, true>,
    copyMasked<6, true>,
    copyMasked<4, true>,
    copyMasked<12, true>,
    copyMasked<1, false>,
    copyMasked<3, false>,
    copyMasked<2, false>,
    copyMasked<6, false>,
    copyMasked<4, false>,
    copyMasked<12, false>,
    setPixels<1>,
    setPixels<3>,
    setPixels<4>,
    setPixels<2>,
    setPixels<6>,
    setPixels<8>,
    setPixels<12>,
    setPixels<16>,
    copySamples<4, 4, 3, uint8_t>,
    copySamples<1, 4, 1, uint8_t>,
    copySamples<4, 1, 1, uint8_t>,
    copySamples<4, 4, 3, uint16_t>,

    AndConst32sC1R,
    AndConst32sC1IR,
    CopyRect<int16_t>,
    CopyRect<int32_t>,
};

}  // namespace kro::KRO_VARIANT
