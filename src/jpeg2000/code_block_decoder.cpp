// Decodes code-blocks of JPEG 2000, segment by segment or at once. The passes are those of the encoder
// (coding_passes.h).
#include <cstring>

#include "core/memory.h"
#include "core/primitives.h"
#include "image/pixelops/bitwise.h"
#include "jpeg2000/coding_passes.h"

// At multiples of 4 only; behind it lies the grid.
struct __attribute__((packed, aligned(4))) DecodeCBProgrState {
    char tag[4];
    // Stays 0 from init until attach; a step before that is refused.
    int32_t isAttached;
    uint32_t room;  // the bytes of a state that this library allocated, else 0
    // The caller's image, which isn't copied: it must stay valid until the last step, since later
    // passes refine what earlier ones wrote.
    int32_t *dst;
    int32_t dstStep, width, height;
    int32_t subband, style;
    // Passes still to be decoded. The caller sets it after attaching, and each pass takes one off.
    int32_t passCounter;
    // The pass that comes next, and its plane.
    kro::KRO_VARIANT::jpeg2000::PassPosition position;
    // Carried from one arithmetically coded segment to the next; raw segments in between leave
    // them as they are.
    kro::KRO_VARIANT::jpeg2000::MqContexts contexts;
};

namespace kro::KRO_VARIANT {

using namespace jpeg2000;

namespace {

constexpr char kTag[4] = {'P', 'A', 'M', 'C'};

// What callers add to the grid's size: room for the record and for the grid's alignment.
constexpr uint32_t kRecordRoom = 388;
// Rounding the grid's address up to a multiple of 8 skips at most 7 bytes, so these 8 are enough.
static_assert(sizeof(DecodeCBProgrState) + alignof(uint64_t) <= kRecordRoom);

// In 64 bits, so that getSize can compare the sum with INT32_MAX before narrowing it.
uint64_t stateBytes(ImageSize blockSize) { return gridBytes(blockSize) + kRecordRoom; }

// Tells by the tag alone whether init has set up the record; the pointer must have been tested
// before.
KroStatus check(const DecodeCBProgrState *pState) {
    return std::memcmp(pState->tag, kTag, sizeof kTag) ? kroStatusContextMismatch : kroStatusOk;
}

KroStatus getSize(ImageSize blockSize, int32_t *pSize) {
    if (blockSize.width < 1 || blockSize.height < 1) return kroStatusBadSize;
    if (!pSize) return kroStatusNullPointer;
    const uint64_t size = stateBytes(blockSize);
    if (size > INT32_MAX) return kroStatusBadSize;
    *pSize = static_cast<int32_t>(size);
    return kroStatusOk;
}

// The samples that the passes write: sign and magnitude, with half of the last known plane's weight added.
struct DecodedSamples {
    // 1 << plane, set anew before each pass.
    uint32_t weight;  // of the plane

    // The encoder's counterparts read these from the source. Here the bits come out of the code,
    // so there is nothing to report.
    uint32_t bit(const char *) const { return 0; }
    uint32_t negative(const char *) const { return 0; }
    int firstOne(const char *, ptrdiff_t) const { return 0; }
    // On plane 3 the weight is 8 and the sample becomes 8 + 4 = 12, the middle of 8..15. The sign
    // goes to bit 31, so negative must be 0 or 1.
    void becomeSignificant(char *sample, uint32_t negative) { store(sample, negative << 31 | weight | weight >> 1); }
    void refine(char *sample, uint32_t bit) {
        // Keeps the sign and the planes above, and so drops the half added earlier. On plane 2, a
        // 12 is cut to 8 and becomes 8 + 4 + 2 = 14 for a 1, or 8 + 2 = 10 for a 0.
        const uint32_t known = load<uint32_t>(sample) & (0x80000000 | -2 * weight);
        store(sample, known | (bit ? weight : 0) | weight >> 1);
    }
};

CodeBlock blockOf(DecodeCBProgrState &s) {
    // A record that ends at address 1004 has its grid at 1008. The gap depends on the record's
    // address, so an attached state can't simply be copied elsewhere.
    const uintptr_t grid = (reinterpret_cast<uintptr_t>(&s + 1) + 7) & ~uintptr_t{7};
    return {reinterpret_cast<char *>(s.dst),
            s.dstStep,
            s.width,
            s.height,
            reinterpret_cast<uint64_t *>(grid),
            significanceContexts(s.subband),
            (s.style & kroCbVerticallyCausal) != 0};
}

// Decodes the passes of one segment; returns whether they found it damaged.
template <class Bits>
bool decodeSegment(DecodeCBProgrState &s, const uint8_t *src, int32_t length) {
    // The reader lasts for one segment. What has to outlive it, contexts and position, is taken
    // from the state and put back at the end.
    CodingPasses<DecodedSamples, Bits> passes(blockOf(s));
    if constexpr (Bits::kRaw) {
        passes.bits.RawInitReader(src, length);
    } else {
        passes.bits.MqInitDecoder(src, length);
        passes.bits.contexts = s.contexts;
    }
    PassPosition at = s.position;
    bool damaged = false, ends;
    do {
        // Asked before the position moves on, as it concerns the pass about to run.
        ends = s.style & kroCbTermEachPass || at.endsSegment();
        passes.samples.weight = 1u << at.plane;
        // Damage is noted but doesn't stop the segment; its remaining passes still run.
        damaged |= !passes.run(at.kind, s.style & kroCbSegmentationSymbol);
        if constexpr (Bits::kRaw) {
            // The end of a raw segment is checked in any case, that of an arithmetic one only if
            // the style asks for it.
            if (ends) damaged |= passes.bits.RawCheckTermination();
        } else {
            if (ends && s.style & kroCbCheckTermination) damaged |= passes.bits.MqCheckTermination();
            if (s.style & kroCbResetContexts) passes.bits.contexts.MqResetContexts();
        }
        s.passCounter--;
        // After the last pass the position stays on its plane, unless each pass ends a segment.
        // The caller can then learn how far decoding got, and the final mask is built from it.
        if (s.passCounter > 0 || s.style & kroCbTermEachPass)
            at.advance();
        else if (!Bits::kRaw || at.kind == kRefinement)
            at.kind = kCleanUp;  // a segment can't be continued: the block is done
    } while (!ends && s.passCounter > 0);
    if constexpr (!Bits::kRaw) s.contexts = passes.bits.contexts;
    s.position = at;
    return damaged;
}

KroStatus step(DecodeCBProgrState &s, const uint8_t *src, int32_t length) {
    // A plane of -1 means a block without planes. Returning here also keeps the shift by the plane
    // number valid.
    if (s.passCounter <= 0 || s.position.plane < 0) return kroStatusOk;
    // The first pass decides on the reader for the whole segment.
    const bool damaged =
        s.position.isRaw() ? decodeSegment<RawReader>(s, src, length) : decodeSegment<MqDecoder>(s, src, length);
    return damaged ? kroStatusSegmentEnd : kroStatusOk;
}

// Clears the record but not the grid behind it, which attach prepares.
void init(DecodeCBProgrState &s, uint32_t room) {
    ZeroBytes(&s, sizeof s);
    std::memcpy(s.tag, kTag, sizeof kTag);
    s.room = room;
}

void attach(DecodeCBProgrState &s, int32_t *dst, int32_t dstStep, ImageSize size, int32_t subband, int32_t planes,
            int32_t style) {
    s.isAttached = 1;
    s.dst = dst;
    s.dstStep = dstStep;
    s.width = size.width;
    s.height = size.height;
    s.subband = subband;
    s.style = style;
    // The number of passes must therefore be set after attaching, not before.
    s.passCounter = 0;
    // With 8 planes and kroCbBypass this is {kCleanUp, 7, 4}. Up to 4 planes leave no room for
    // bypass, and no planes give plane -1, on which step does nothing.
    s.position = {kCleanUp, (planes > 0 ? planes : 0) - 1, style & kroCbBypass && planes > 4 ? planes - 4 : 0};
    s.contexts.MqResetContexts();
    // Samples that don't become significant aren't written by the passes, so they must be 0
    // beforehand. Going row by row spares the bytes between the rows.
    if (!(style & kroCbKeepDestination))
        for (ptrdiff_t y = 0; y < size.height; y++)
            ZeroBytes(rowAt(dst, dstStep, y), sizeof *dst * static_cast<size_t>(size.width));
    // Comes last because blockOf reads the fields set above.
    blockOf(s).prepareGrid(!(style & kroCbKeepFlags));
}

// Nothing is known below the plane where the data broke off: samples go to the middle of what they may be.
void reconstruct(const DecodeCBProgrState &s, int32_t plane) {
    for (ptrdiff_t y = 0; y < s.height; y++) {
        auto *dst = anyAddress(rowAt(s.dst, s.dstStep, y));
        for (ptrdiff_t x = 0; x < s.width; x++) {
            const uint32_t v = static_cast<uint32_t>(dst[x].v) & ~0u << plane;
            // On plane 2, a 10 is cut to 8 and becomes 12, the middle of 8..15. Shifting out the
            // sign makes a sample without magnitude a plain 0, even if its sign bit was set.
            dst[x].v = static_cast<int32_t>(v << 1 ? v | 1u << plane : 0);
        }
    }
}

}  // namespace

KroStatus KRO_CALL kroiDecodeCBProgrGetStateSize_JPEG2K(ImageSize blockSize, int32_t *pSize) {
    return getSize(blockSize, pSize);
}

KroStatus KRO_CALL kroiDecodeGetBufSize_JPEG2K(ImageSize blockSize, int32_t *pSize) {
    return getSize(blockSize, pSize);
}

KroStatus KRO_CALL kroiDecodeCBProgrInit_JPEG2K(DecodeCBProgrState *pState) {
    if (!pState) return kroStatusNullPointer;
    // Room 0 marks memory of the caller, whose size isn't known and which attaching therefore
    // can't check.
    init(*pState, 0);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDecodeCBProgrInitAlloc_JPEG2K(DecodeCBProgrState **ppState, ImageSize blockSize) {
    if (!ppState) return kroStatusNullPointer;
    int32_t size;
    if (const KroStatus status = getSize(blockSize, &size)) return status;
    *ppState = static_cast<DecodeCBProgrState *>(AllocBuffer(size));
    if (!*ppState) return kroStatusNoMemory;
    // The size is kept so that attaching can refuse a block that needs more.
    init(**ppState, size);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDecodeCBProgrFree_JPEG2K(DecodeCBProgrState *pState) {
    if (!pState) return kroStatusNullPointer;
    if (const KroStatus status = check(pState)) return status;
    // Only states from kroiDecodeCBProgrInitAlloc_JPEG2K belong here; those in the caller's memory
    // carry the same tag.
    FreeBuffer(pState);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDecodeCBProgrAttach_JPEG2K_32s_C1R(int32_t *pDst, int32_t dstStep, ImageSize blockSize,
                                                          DecodeCBProgrState *pState, int32_t subband,
                                                          int32_t nBitPlanes, int32_t styleFlags) {
    if (anyNull(pState, pDst)) return kroStatusNullPointer;
    if (dstStep < 1) return kroStatusBadStep;
    if (blockSize.height < 1 || blockSize.width < 1) return kroStatusBadSize;
    if (const KroStatus status = check(pState)) return status;
    // Bytes count, not dimensions: a block of another shape is accepted if its grid fits.
    if (pState->room && stateBytes(blockSize) > pState->room) return kroStatusBadSize;
    // Bit 31 holds the sign, which leaves planes 0..30.
    if (nBitPlanes > 31) return kroStatusBadArgument;
    attach(*pState, pDst, dstStep, blockSize, subband, nBitPlanes, styleFlags);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDecodeCBProgrGetPassCounter_JPEG2K(const DecodeCBProgrState *pState, int32_t *pCounter) {
    if (anyNull(pState, pCounter)) return kroStatusNullPointer;
    if (const KroStatus status = check(pState)) return status;
    *pCounter = pState->passCounter;
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDecodeCBProgrSetPassCounter_JPEG2K(int32_t counter, DecodeCBProgrState *pState) {
    if (!pState) return kroStatusNullPointer;
    if (const KroStatus status = check(pState)) return status;
    // Values below 1 are accepted too; steps then do nothing and return kroStatusOk.
    pState->passCounter = counter;
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDecodeCBProgrGetCurBitPlaneNum_JPEG2K(const DecodeCBProgrState *pState, int32_t *pBitPlane) {
    if (anyNull(pState, pBitPlane)) return kroStatusNullPointer;
    if (const KroStatus status = check(pState)) return status;
    *pBitPlane = pState->position.plane;
    return kroStatusOk;
}

KroStatus KRO_CALL kroiDecodeCBProgrStep_JPEG2K(const uint8_t *pSrc, int32_t srcLen, DecodeCBProgrState *pState) {
    if (anyNull(pSrc, pState)) return kroStatusNullPointer;
    if (const KroStatus status = check(pState)) return status;
    return pState->isAttached ? step(*pState, pSrc, srcLen) : kroStatusNotAttached;
}

KroStatus KRO_CALL kroiDecodeCodeBlock_JPEG2K_1u32s_C1R(const uint8_t *pSrc, int32_t *pDst, int32_t dstStep,
                                                        ImageSize blockSize, int32_t subband, int32_t nBitPlanes,
                                                        int32_t nPasses, const int32_t *pSegLengths, int32_t nSegments,
                                                        int32_t styleFlags, int32_t *pErrorBitPlane,
                                                        DecodeCBProgrState *pState) {
    if (anyNull(pSrc, pState)) return kroStatusNullPointer;
    if (blockSize.height < 1 || blockSize.width < 1) return kroStatusBadSize;
    if (anyNull(pSegLengths, pDst)) return kroStatusNullPointer;
    if (dstStep < 1) return kroStatusBadStep;
    if (nBitPlanes > 31) return kroStatusBadArgument;

    // Sets up the record anew, so the state needs no earlier init.
    init(*pState, 0);
    attach(*pState, pDst, dstStep, blockSize, subband, nBitPlanes, styleFlags);
    // After attach, which sets the counter to 0.
    pState->passCounter = nPasses;
    KroStatus status = kroStatusOk;
    // Stops at the first damaged segment. Segments left over once the counter is 0 pass without
    // effect.
    for (int32_t i = 0; i < nSegments && !status; i++) {
        const int32_t length = pSegLengths[i] > 0 ? pSegLengths[i] : 0;
        status = step(*pState, pSrc, length);
        pSrc += length;
    }

    const int32_t plane = pState->position.plane;
    if (status && pErrorBitPlane) *pErrorBitPlane = plane;
    if (status && plane >= 0 && styleFlags & kroCbErrorReconstruct) reconstruct(*pState, plane);
    // Removes the half added below the last plane: with plane 2, a 14 becomes 12. The bit that
    // reconstruct sets is the plane's own and survives, as does the sign. Plane 0 has nothing
    // below it.
    if (plane >= 1 && !(styleFlags & kroCbNoFinalMask))
        pixelops::AndConst32sC1IR(~0u << plane, pState->dst, pState->dstStep, pState->width, pState->height);
    return status;
}

}  // namespace kro::KRO_VARIANT
