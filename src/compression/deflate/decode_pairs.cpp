// From pairs to bytes. What a full destination leaves of a match waits in the record.
#include "compression/deflate/decoder.h"

namespace kro::KRO_VARIANT {

using namespace deflate;

// Finishes a match held over from an earlier call, then turns pairs into bytes until source or
// destination runs out, and moves the caller's pointers and lengths past what was used.
KroStatus KRO_CALL krosDecodeLZ77_8u(const LZ77Pair **ppSrc, int32_t *pSrcLen, uint8_t **ppDst, int32_t *pDstLen,
                                     int32_t, LZ77State *pState) {
    if (anyNull(ppSrc, pSrcLen, ppDst, pDstLen, pState)) return kroStatusNullPointer;
    if ((!*ppSrc && *pSrcLen > 0) || (!*ppDst && *pDstLen > 0)) return kroStatusNullPointer;
    if (*pSrcLen < 0 || *pDstLen < 0) return kroStatusBadSize;
    Decoder &s = *static_cast<Decoder *>(pState);
    // An empty source still has work to do while a held match is unfinished.
    if (*pSrcLen == 0 && !s.copyLength) return kroStatusOk;
    if (*pDstLen == 0) return kroStatusDestinationFull;

    ByteOutput out(s, *ppDst, *pDstLen);
    KroStatus status = out.finishMatch();
    uint8_t *o = out.p;
    int32_t used = 0;
    while (!status && used < *pSrcLen) {
        // Checked before the pair is read, so it stays in the source: five literals with room for
        // three leave two pairs.
        if (o == out.end) {
            status = kroStatusDestinationFull;
            break;
        }
        const LZ77Pair pair = load<LZ77Pair>(*ppSrc + used);
        if (!pair.distance) {
            o = ByteOutput::putLiteral(o, pair.lengthOrLiteral);
        } else {
            status = out.putMatch(o, pair.lengthOrLiteral, pair.distance);
            // Only this status leaves the pair unused. One that filled the destination counts as
            // used, or the next call would copy its start again.
            if (status == kroStatusError) break;
        }
        used++;
    }
    out.p = o;
    out.finish(ppDst, pDstLen);
    *ppSrc += used;
    *pSrcLen -= used;
    // The block decoders set streamEnded after the final block; a failure or full destination is
    // reported first.
    return !status && s.streamEnded ? kroStatusStreamEnd : status;
}

}  // namespace kro::KRO_VARIANT
