/*
 * Turns an array of literals and matches into bytes, call by call. Each call first writes what the
 * last one left of a match, then its pairs, quickly where ByteOutput allows it. The source and
 * destination arguments are moved on, and the window in the state lets later matches reach back.
 */
#include "compression/lz77_decoder.h"

namespace kro::KRO_VARIANT {

KroStatus KRO_CALL krosDecodeLZ77_8u(const LZ77Pair **ppSrc, int32_t *pSrcLen, uint8_t **ppDst, int32_t *pDstLen,
                                     int32_t, LZ77State *pState) {
    if (anyNull(ppSrc, pSrcLen, ppDst, pDstLen, pState)) return kroStatusNullPointer;
    if ((!*ppSrc && *pSrcLen > 0) || (!*ppDst && *pDstLen > 0)) return kroStatusNullPointer;
    if (*pSrcLen < 0 || *pDstLen < 0) return kroStatusBadSize;
    Decoder &s = *static_cast<Decoder *>(pState);
    if (*pSrcLen == 0 && !s.copyLength) return kroStatusOk;
    if (*pDstLen == 0) return kroStatusDestinationFull;

    const auto *pair = anyAddress(*ppSrc), *const end = pair + *pSrcLen;
    ByteOutput out(s, *ppDst, *pDstLen);
    KroStatus status = out.finishMatch();
    uint8_t *o = out.p;
    for (; !status && pair != end; pair++) {
        const LZ77Pair v = pair->v;
        if (o == out.end) {
            status = kroStatusDestinationFull;
            break;
        }
        if (!v.distance) {
            o = ByteOutput::putLiteral(o, v.lengthOrLiteral);
        } else if (!out.putMatch(o, v.lengthOrLiteral, v.distance)) {
            out.p = o;
            status = out.match(v.lengthOrLiteral, v.distance);
            o = out.p;
            // A bad distance leaves its pair in the source. A match that is only cut counts as
            // read, since the state holds its rest.
            if (status == kroStatusError) break;
        }
    }
    out.p = o;
    out.finish(ppDst, pDstLen);
    *pSrcLen = static_cast<int32_t>(end - pair);
    *ppSrc += pair - anyAddress(*ppSrc);
    return !status && s.streamEnded ? kroStatusStreamEnd : status;
}

}  // namespace kro::KRO_VARIANT
