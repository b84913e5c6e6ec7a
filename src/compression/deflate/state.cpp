// The records of the deflate encoder and decoder: their life, and what callers read and write in them.
#include <algorithm>

#include "compression/deflate/decoder.h"
#include "compression/deflate/encoder.h"
#include "core/memory.h"

namespace kro::KRO_VARIANT {

using namespace deflate;

namespace {

// GetSize reports these sizes and InitAlloc allocates them. They may exceed the records but never
// fall short of them, so a new field has to fit within the assertion below or the sizes must grow.
constexpr int32_t kEncoderSize = kVariant == 0 ? 598508 : 598948, kDecoderSize = kVariant == 0 ? 105544 : 112896;
static_assert(sizeof(Encoder) <= kEncoderSize && sizeof(Decoder) <= kDecoderSize);

KroStatus getSize(int32_t size, int32_t *pSize) {
    if (!pSize) return kroStatusNullPointer;
    *pSize = size;
    return kroStatusOk;
}

KroStatus getPairs(LZ77Pair **ppPairs, int32_t *pPairsPos, int32_t *pPairsLen, const LZ77State *pState) {
    if (anyNull(ppPairs, pPairsPos, pPairsLen, pState)) return kroStatusNullPointer;
    *ppPairs = pState->pairs;
    *pPairsPos = pState->pairsPos;
    *pPairsLen = pState->pairsLen;
    return kroStatusOk;
}

KroStatus setPairs(LZ77Pair *pPairs, int32_t pairsPos, int32_t pairsLen, LZ77State *pState) {
    if (anyNull(pPairs, pState)) return kroStatusNullPointer;
    // The room grows with the lengths set for one array and starts anew with another. If an array
    // comes with 1000 and later with 200, its room stays 1000; a different array with 200 has room
    // for 200.
    if (pPairs != pState->pairs || pairsLen > pState->pairsRoom) pState->pairsRoom = pairsLen;
    pState->pairs = pPairs;
    pState->pairsPos = pairsPos;
    pState->pairsLen = pairsLen;
    return kroStatusOk;
}

KroStatus getStatus(int32_t *pStatus, const LZ77State *pState) {
    if (anyNull(pStatus, pState)) return kroStatusNullPointer;
    *pStatus = pState->statusWord;
    return kroStatusOk;
}

// Starts a new stream with the level, checksum kind and pair array that the record has. It reads
// the old position and checksum kind, so the record must have been initialised once.
void reset(Encoder &s) {
    // Moving the position on by a window puts old table entries out of reach, so a reset rarely
    // has to rewrite the 32768 hash heads.
    clearHistory(s);
    s.pairsPos = 0;
    s.pairsLen = kEncoderPairs;
    // Adler-32 starts at 1, CRC-32 at 0, and the comparison yields just that.
    s.checksum = s.checksumKind == kroChecksumAdler32;
    s.inputBytes = 0;
    s.pendingInput = 0;
    s.stage = kBetweenBlocks;
    s.blockType = kroHuffModeFixed;
    s.sourceLeft = s.bitsAtBlockEnd = 0;
    s.huffMode = kNoMode;
    s.queueStart = s.queueEnd = s.bitCount = 0;
    s.bits = 0;
}

void init(Encoder &s, int32_t level, int32_t checksumKind) {
    s.pairs = s.ownPairs;
    s.pairsRoom = kEncoderPairs;
    s.statusWord = kroLZ77Ready;
    // Levels 0 and 2 stay; all others, such as -1 or 9, become 1.
    s.level = level == 0 || level == 2 ? level : 1;
    s.checksumKind = checksumKind;
    s.isAnnounced = false;
    // This must precede the reset, which adds a window to the position set to 0 here. The first
    // byte then stands at 32768 and an unused head at 2^32 - 32768. The gap between them is 65535,
    // too wide for a match.
    clearHashHeads(s);
    reset(s);
}

// How many pairs the decoder uses of the array that the record points to, which may be the caller's.
int32_t pairRoom(const Decoder &s) {
    // The record's own array has a fixed size, whatever length was set for it. For a caller's
    // array, 100000 counts as 8192 and -5 as 0.
    return s.pairs == s.ownPairs ? kDecoderPairs : std::clamp(s.pairsRoom, 0, kDecoderPairs);
}

void reset(Decoder &s) {
    s.pairsPos = 0;
    s.pairsLen = pairRoom(s);
    s.statusWord = 0;
    s.bits = 0;
    s.bitCount = 0;
    s.decodeMode = kAtBlockHeader;
    s.finalBlock = s.streamEnded = s.copyLength = 0;
    // The window's old bytes stay but no longer count. A dictionary must therefore be set after a
    // reset, not before.
    s.windowFill = 0;
}

void init(Decoder &s) {
    // The array and its room come first, since the reset derives the length from them.
    s.pairs = s.ownPairs;
    s.pairsRoom = kDecoderPairs;
    reset(s);
}

}  // namespace

KroStatus KRO_CALL krosEncodeLZ77GetSize_8u(int32_t *pSize) { return getSize(kEncoderSize, pSize); }

KroStatus KRO_CALL krosEncodeLZ77Init_8u(int32_t level, int32_t checksumKind, LZ77State *pLZ77State) {
    if (!pLZ77State) return kroStatusNullPointer;
    init(*static_cast<Encoder *>(pLZ77State), level, checksumKind);
    return kroStatusOk;
}

KroStatus KRO_CALL krosEncodeLZ77InitAlloc_8u(int32_t level, int32_t checksumKind, LZ77State **ppLZ77State) {
    if (!ppLZ77State) return kroStatusNullPointer;
    auto *const s = static_cast<Encoder *>(AllocBuffer(kEncoderSize));
    // The caller's pointer is written only on success.
    if (!s) return kroStatusNoMemory;
    init(*s, level, checksumKind);
    *ppLZ77State = s;
    return kroStatusOk;
}

KroStatus KRO_CALL krosEncodeLZ77Reset_8u(LZ77State *pLZ77State) {
    if (!pLZ77State) return kroStatusNullPointer;
    reset(*static_cast<Encoder *>(pLZ77State));
    return kroStatusOk;
}

KroStatus KRO_CALL krosEncodeLZ77GetPairs_8u(LZ77Pair **ppPairs, int32_t *pPairsPos, int32_t *pPairsLen,
                                             const LZ77State *pLZ77State) {
    return getPairs(ppPairs, pPairsPos, pPairsLen, pLZ77State);
}

KroStatus KRO_CALL krosEncodeLZ77SetPairs_8u(LZ77Pair *pPairs, int32_t pairsPos, int32_t pairsLen,
                                             LZ77State *pLZ77State) {
    return setPairs(pPairs, pairsPos, pairsLen, pLZ77State);
}

KroStatus KRO_CALL krosEncodeLZ77GetStatus_8u(int32_t *pStatus, const LZ77State *pLZ77State) {
    return getStatus(pStatus, pLZ77State);
}

KroStatus KRO_CALL krosEncodeLZ77SetStatus_8u(int32_t status, LZ77State *pLZ77State) {
    if (!pLZ77State) return kroStatusNullPointer;
    Encoder &s = *static_cast<Encoder *>(pLZ77State);
    // Any value is stored, but only the two below also move the pair positions.
    s.statusWord = status;
    if (status == kroLZ77Searching) {
        s.pairsPos = 0;
        s.pairsLen = kEncoderPairs;
    } else if (status == kroLZ77Coding) {
        // The position up to which pairs were filled becomes the length to code: 1200 of 65280
        // turns into position 0, length 1200. In the opposite order the length would be 0, as it
        // would if this status were set again before the position moves.
        s.pairsLen = s.pairsPos;
        s.pairsPos = 0;
        s.isAnnounced = true;
    }
    return kroStatusOk;
}

KroStatus KRO_CALL krosDecodeLZ77GetSize_8u(int32_t *pSize) { return getSize(kDecoderSize, pSize); }

// The first argument has no effect; it only gives both Init functions the same shape.
KroStatus KRO_CALL krosDecodeLZ77Init_8u(int32_t, LZ77State *pState) {
    if (!pState) return kroStatusNullPointer;
    init(*static_cast<Decoder *>(pState));
    return kroStatusOk;
}

KroStatus KRO_CALL krosDecodeLZ77InitAlloc_8u(int32_t, LZ77State **ppState) {
    if (!ppState) return kroStatusNullPointer;
    auto *const s = static_cast<Decoder *>(AllocBuffer(kDecoderSize));
    if (!s) return kroStatusNoMemory;
    init(*s);
    *ppState = s;
    return kroStatusOk;
}

KroStatus KRO_CALL krosDecodeLZ77Reset_8u(LZ77State *pState) {
    if (!pState) return kroStatusNullPointer;
    reset(*static_cast<Decoder *>(pState));
    return kroStatusOk;
}

// Copies the decoding progress and the pairs, but the destination keeps its own array.
KroStatus KRO_CALL krosDecodeLZ77CopyState_8u(const LZ77State *pSrcState, LZ77State *pDstState) {
    if (anyNull(pSrcState, pDstState)) return kroStatusNullPointer;
    const Decoder &from = *static_cast<const Decoder *>(pSrcState);
    Decoder &to = *static_cast<Decoder *>(pDstState);
    LZ77Pair *const pairs = to.pairs;
    // Both rooms are taken before the assignment below, which replaces fields they depend on. From
    // 8192 pairs into a caller's array of 1000, only the first 1000 are copied.
    const int32_t room = pairRoom(to), count = std::min(pairRoom(from), room);
    // Both records may point to the same or overlapping arrays, which memmove allows.
    std::memmove(pairs, from.pairs, count * sizeof *pairs);
    static_cast<DecoderProgress &>(to) = from;
    // Without this the destination would go on using the source's array, whose lifetime it doesn't
    // control.
    to.pairs = pairs;
    to.pairsRoom = room;
    to.pairsLen = std::min(to.pairsLen, room);
    return kroStatusOk;
}

KroStatus KRO_CALL krosDecodeLZ77GetPairs_8u(LZ77Pair **ppPairs, int32_t *pPairsPos, int32_t *pPairsLen,
                                             const LZ77State *pState) {
    return getPairs(ppPairs, pPairsPos, pPairsLen, pState);
}

KroStatus KRO_CALL krosDecodeLZ77SetPairs_8u(LZ77Pair *pPairs, int32_t pairsPos, int32_t pairsLen, LZ77State *pState) {
    return setPairs(pPairs, pairsPos, pairsLen, pState);
}

KroStatus KRO_CALL krosDecodeLZ77GetStatus_8u(int32_t *pStatus, const LZ77State *pState) {
    return getStatus(pStatus, pState);
}

KroStatus KRO_CALL krosDecodeLZ77SetStatus_8u(int32_t status, LZ77State *pState) {
    if (!pState) return kroStatusNullPointer;
    // Unlike the encoder's counterpart, this leaves the pair positions alone.
    pState->statusWord = status;
    return kroStatusOk;
}

KroStatus KRO_CALL krosDecodeLZ77SetDictionary_8u(const uint8_t *pDictionary, int32_t dictLen, LZ77State *pState) {
    if (anyNull(pDictionary, pState)) return kroStatusNullPointer;
    if (dictLen < 1) return kroStatusBadSize;
    Decoder &s = *static_cast<Decoder *>(pState);
    // Filling from 0 replaces what the window held. Only the last 32768 bytes matter: of 40000,
    // the first 7232 are skipped.
    s.windowFill = addToWindow(s.window, kDecoderWindow, 0, pDictionary, dictLen);
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT
