// The low bits of JPEG XR coefficients, which are as good as random and so are stored as they are, in a fixed order. A
// coefficient that is 0 without them has its sign here too.
#include "jpegxr/bit_stream.h"
#include "jpegxr/vlc_state.h"

namespace kro::KRO_VARIANT {

using namespace jpegxr;

namespace {

// Reads and writes the raw bit fields of fifteen coefficients of a block, skipping the first entry
// of the scan order. Both directions walk the same order, so a field needs no index in the stream.
// The exported functions bundle the caller's three stream pointers and pick the sample type; the
// templates check the arguments, run the loop over a local reader or writer, and hand the stream
// state back through close(), so a rejected call leaves it untouched.
template <class T>
inline auto *coefficient(T *block, int32_t step, int index) {
    return anyAddress(rowAt(block, step, kRows[index])) + kColumns[index];
}

template <class T>
KroStatus decodeFlexbits(Source source, T *pSrcDst, int32_t srcDstStep, uint32_t modelBits, T flexScale, bool refine) {
    if (!pSrcDst || source.isNull()) return kroStatusNullPointer;
    // A field and its possible sign are peeked together, so 15 model bits already need all 16 that
    // a refill guarantees.
    if (*source.count > 32 || modelBits > 15) return kroStatusOutOfRange;
    VLCBitReader in(source);
    for (int k = 1; k < 16; k++) {
        auto *c = coefficient(pSrcDst, srcDstStep, kFlexScanOrder[k]);
        const int32_t old = refine ? c->v : 0;
        const uint32_t field = in.VLCPeekBits(modelBits + 1), bits = field >> 1;
        // The lowest bit of `field` is a sign only for a new coefficient. With modelBits 2 and
        // field 101, `bits` is 2: an old 0 becomes -2 * flexScale and takes 3 bits, while an old 8
        // becomes 8 + 2 * flexScale and leaves the last bit for the next field.
        const bool isNew = old == 0, negative = (old < 0) | (isNew & field);
        // Without `refine`, a zero field leaves the destination as it was.
        if (refine || bits) c->v = static_cast<T>(old + negateIf(negative, bits * flexScale));
        in.skip(modelBits + (isNew & (bits != 0)));  // a new one has a sign
        in.VLCRefill();
    }
    in.close(source);
    return kroStatusOk;
}

template <class T>
KroStatus encodeFlexbits(const T *pSrc, int32_t srcStep, const uint32_t *pFlexBits, Destination destination,
                         uint32_t modelBits, uint32_t trimFlexBits, bool refine) {
    if (anyNull(pSrc, pFlexBits) || destination.isNull()) return kroStatusNullPointer;
    if (*destination.count > 32 || modelBits > 15 || trimFlexBits > 15) return kroStatusOutOfRange;
    VLCBitWriter out(destination);
    const uint32_t masks[] = {(1u << modelBits) - 1, (2u << modelBits) - 1};  // of a field, and of one with a sign
#pragma GCC unroll 15
    for (int k = 1; k < 16; k++) {
        const int index = kFlexScanOrder[k];
        uint32_t bits;
        bool sign;
        if (refine) {
            const uint32_t word = anyAddress(pFlexBits)[index].v;
            // Bit 0 of the word tells whether a sign ends the field above it: with modelBits 2,
            // word 1011 gives the three bits 101. The mask matters because VLCPutBits ORs in the
            // value unmasked, and stray high bits would spoil earlier output.
            bits = word >> 1 & masks[word & 1];
            sign = word & 1;
        } else {
            const int32_t v = coefficient(pSrc, srcStep, index)->v;
            const uint32_t m = (magnitude(v) - (v == INT32_MIN)) >> trimFlexBits;  // -2^31 counts as -(2^31 - 1)
            sign = m != 0;
            bits = m & masks[0];
            // For v = -13, trimFlexBits 2 and modelBits 2, m is 3 and 111 goes out.
            if (sign) bits = bits << 1 | (v < 0);
        }
        out.VLCPutBits(bits, modelBits + sign);
    }
    out.close(destination);
    return kroStatusOk;
}

}  // namespace

// Any non-zero `refine` counts as true.
KroStatus KRO_CALL kroiFLCDecode4x4_JPEGXR_1u16s_C1IR(const uint16_t **ppBitStream, uint32_t *pBitBuf,
                                                      uint32_t *pNumBits, int16_t *pSrcDst, int32_t srcDstStep,
                                                      uint32_t modelBits, int16_t flexScale, int32_t refine) {
    return decodeFlexbits({ppBitStream, pBitBuf, pNumBits}, pSrcDst, srcDstStep, modelBits, flexScale, refine);
}

KroStatus KRO_CALL kroiFLCDecode4x4_JPEGXR_1u32s_C1IR(const uint16_t **ppBitStream, uint32_t *pBitBuf,
                                                      uint32_t *pNumBits, int32_t *pSrcDst, int32_t srcDstStep,
                                                      uint32_t modelBits, int32_t flexScale, int32_t refine) {
    return decodeFlexbits({ppBitStream, pBitBuf, pNumBits}, pSrcDst, srcDstStep, modelBits, flexScale, refine);
}

KroStatus KRO_CALL kroiFLCEncode4x4_JPEGXR_16s1u_C1R(const int16_t *pSrc, int32_t srcStep, const uint32_t *pFlexBits,
                                                     uint8_t **ppBitStream, uint32_t *pBitBuf, uint32_t *pNumBits,
                                                     uint32_t modelBits, uint32_t trimFlexBits, int32_t refine) {
    return encodeFlexbits(pSrc, srcStep, pFlexBits, {ppBitStream, pBitBuf, pNumBits}, modelBits, trimFlexBits, refine);
}

KroStatus KRO_CALL kroiFLCEncode4x4_JPEGXR_32s1u_C1R(const int32_t *pSrc, int32_t srcStep, const uint32_t *pFlexBits,
                                                     uint8_t **ppBitStream, uint32_t *pBitBuf, uint32_t *pNumBits,
                                                     uint32_t modelBits, uint32_t trimFlexBits, int32_t refine) {
    return encodeFlexbits(pSrc, srcStep, pFlexBits, {ppBitStream, pBitBuf, pNumBits}, modelBits, trimFlexBits, refine);
}

}  // namespace kro::KRO_VARIANT
