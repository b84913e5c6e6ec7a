// The table of the kernels that pixel_kernels.h describes.
#include "image/pixelops/bitwise.h"
#include "image/pixelops/copy.h"
#include "image/pixelops/division.h"
#include "image/pixelops/pixel_kernels.h"

namespace kro::KRO_VARIANT {

using namespace pixelops;

namespace {

// Aggregate initialization goes by position, so the order has to stay C1, C3, C4, AC4 as in
// ConstForms. The last three share one type, so swapping them would still compile. C1 takes its
// value directly, the others a pointer to one value per written channel.
template <class Op, class T>
constexpr PixelKernels::ConstForms<T> kWithConst = {combineWithValue<Op, T>, combineWithValues<Op, C3, T>,
                                                    combineWithValues<Op, C4, T>, combineWithValues<Op, AC4, T>};

constexpr PixelKernels table() {
    // Starts with null pointers: a member added to the struct but not assigned here still compiles
    // and stays null until it is called.
    PixelKernels k = {};

    k.AndConstKernel8u = kWithConst<And, uint8_t>;
    k.OrConstKernel8u = kWithConst<Or, uint8_t>;
    k.XorConstKernel8u = kWithConst<Xor, uint8_t>;
    k.AndConstKernel16u = kWithConst<And, uint16_t>;
    k.OrConstKernel16u = kWithConst<Or, uint16_t>;
    k.XorConstKernel16u = kWithConst<Xor, uint16_t>;
    k.AndConstKernel32s = kWithConst<And, int32_t>;
    k.OrConstKernel32s = kWithConst<Or, int32_t>;
    k.XorConstKernel32s = kWithConst<Xor, int32_t>;
    // One instance serves all layouts whose channels are all written, as the length counts
    // samples: 10 pixels of three channels have length 30. The AC4 forms count pixels instead.
    k.AndImageKernel8u = combineImages<And, C1, uint8_t>;
    k.OrImageKernel8u = combineImages<Or, C1, uint8_t>;
    k.XorImageKernel8u = combineImages<Xor, C1, uint8_t>;
    k.AndImageKernel8uAC4 = combineImages<And, AC4, uint8_t>;
    k.OrImageKernel8uAC4 = combineImages<Or, AC4, uint8_t>;
    k.XorImageKernel8uAC4 = combineImages<Xor, AC4, uint8_t>;
    k.AndImageKernel16u = combineImages<And, C1, uint16_t>;
    k.OrImageKernel16u = combineImages<Or, C1, uint16_t>;
    k.XorImageKernel16u = combineImages<Xor, C1, uint16_t>;
    k.AndImageKernel16uAC4 = combineImages<And, AC4, uint16_t>;
    k.OrImageKernel16uAC4 = combineImages<Or, AC4, uint16_t>;
    k.XorImageKernel16uAC4 = combineImages<Xor, AC4, uint16_t>;
    k.AndImageKernel32s = combineImages<And, C1, int32_t>;
    k.OrImageKernel32s = combineImages<Or, C1, int32_t>;
    k.XorImageKernel32s = combineImages<Xor, C1, int32_t>;
    k.AndImageKernel32sAC4 = combineImages<And, AC4, int32_t>;
    k.OrImageKernel32sAC4 = combineImages<Or, AC4, int32_t>;
    k.XorImageKernel32sAC4 = combineImages<Xor, AC4, int32_t>;

    k.DivKernel64f = DivKernel64f;
    k.DivKernel64fc = DivKernel64fc;
    k.DivScaledKernel8u = divideScaled<uint8_t>;
    k.DivScaledKernel16s = divideScaled<int16_t>;
    k.DivScaledKernel32s = divideScaled<int32_t>;
    k.DivScaledKernel16sc = divideComplexScaled;
    k.DivConstScaledKernel8u = divideByConstant<uint8_t>;
    k.DivConstScaledKernel16s = divideByConstant<int16_t>;
    k.DivConstScaledKernel16sc = divideComplexByConstant;

    // By the size of a pixel in bytes
    k.MaskedCopyKernel8uC1 = copyMasked<1, true>;
    k.MaskedCopyKernel8uC3 = copyMasked<3, true>;
    k.MaskedCopyKernel16uC1 = copyMasked<2, true>;
    // Three channels of two bytes make 6; a copy depends on the size, not on the sample type.
    k.MaskedCopyKernel16uC3 = copyMasked<6, true>;
    k.MaskedCopyKernel32sC1 = copyMasked<4, true>;
    k.MaskedCopyKernel32sC3 = copyMasked<12, true>;
    // With false, the first argument is one pixel to repeat, not a row.
    k.MaskedSetKernel8uC1 = copyMasked<1, false>;
    k.MaskedSetKernel8uC3 = copyMasked<3, false>;
    k.MaskedSetKernel16uC1 = copyMasked<2, false>;
    k.MaskedSetKernel16uC3 = copyMasked<6, false>;
    k.MaskedSetKernel32sC1 = copyMasked<4, false>;
    k.MaskedSetKernel32sC3 = copyMasked<12, false>;
    // Here len counts bytes, while the masked kernels count pixels: 10 pixels of 16uC3 are 60 here
    // and 10 there.
    k.SetKernel8uC1 = setPixels<1>;
    k.SetKernel8uC3 = setPixels<3>;
    k.SetKernel8uC4 = setPixels<4>;
    k.SetKernel16uC1 = setPixels<2>;
    k.SetKernel16uC3 = setPixels<6>;
    k.SetKernel16uC4 = setPixels<8>;
    k.SetKernel32sC3 = setPixels<12>;
    k.SetKernel32sC4 = setPixels<16>;
    // Samples per source pixel, per destination pixel, and copied from each: AC4 moves three and
    // leaves the destination's fourth as it was.
    k.CopyKernel8uAC4 = copySamples<4, 4, 3, uint8_t>;
    k.CopyChannelKernel8uC1C4 = copySamples<1, 4, 1, uint8_t>;
    k.CopyChannelKernel8uC4C1 = copySamples<4, 1, 1, uint8_t>;
    k.CopyKernel16uAC4 = copySamples<4, 4, 3, uint16_t>;

    k.AndConst32sC1R = AndConst32sC1R;
    k.AndConst32sC1IR = AndConst32sC1IR;
    k.CopyRect16s = CopyRect<int16_t>;
    k.CopyRect32s = CopyRect<int32_t>;
    return k;
}

}  // namespace

// A const at namespace scope has internal linkage unless it is declared extern, and other
// translation units have to link to this table. The variant's namespace keeps the tables apart.
extern const PixelKernels pixelKernelTable = table();

}  // namespace kro::KRO_VARIANT
