// Encodes a code-block of JPEG 2000 (ITU-T T.800, annex D): its bit-planes from the highest one down, each in three
// passes whose bits go straight into the arithmetic coder. For every pass it notes what the samples gain and how long
// the code then is, so that a caller can cut the code where that pays best.
#include <cstdlib>

#include "core/memory.h"
#include "core/primitives.h"
#include "jpeg2000/code_block_encoder.h"
#include "jpeg2000/coding_passes.h"

namespace kro::KRO_VARIANT {

using namespace jpeg2000;

namespace {

// Behind the record lie the grid and the codeword, after a byte that isn't part of it. A column of four samples has 8
// bytes in the grid and takes 130 decisions at most; in the long run no sequence of them needs more than 5.7 bits each,
// with 7.5 bits to a byte: 99 bytes. The rest is for the ends of segments.
constexpr uint64_t codewordRoom(uint64_t gridRoom) { return 13 * gridRoom + 1024; }

uint64_t *gridOf(EncodeCBState &e) { return reinterpret_cast<uint64_t *>(&e + 1); }
uint8_t *codewordOf(EncodeCBState &e) { return reinterpret_cast<uint8_t *>(&e + 1) + e.gridRoom; }

// The samples that the passes read, and what coding them is worth: how much smaller the squared error gets. In units of
// the plane's weight, the decoder takes a sample for 0 until it becomes significant, then for the middle of what it may
// be.
struct SourceSamples {
    static constexpr int32_t kFraction = 64;  // v is known in 1/64
    static constexpr int32_t kGain = 8192;    // gains are in 1/8192

    int32_t plane;
    bool exact;  // the decoder will know the samples exactly after this plane
    int64_t gain;

    uint32_t bit(const char *sample) const { return load<uint32_t>(sample) << (31 - plane) >> 31; }
    uint32_t negative(const char *sample) const { return load<uint32_t>(sample) >> 31; }
    int firstOne(const char *samples, ptrdiff_t step) const {
        int row = 0;
        while (row < 4 && !bit(samples + row * step)) row++;
        return row;
    }
    // v^2 - (v - 1.5)^2 = 3 v - 9/4
    void becomeSignificant(const char *sample, uint32_t) {
        const int32_t v = magnitude(sample);
        gain += exact ? squared(v) : 3 * kGain / kFraction * v - 9 * kGain / 4;
    }
    // Before, the decoder had 1 for the rest of the sample; with d = |v - 1|, d^2 - (d - 0.5)^2 = d - 1/4.
    void refine(const char *sample, uint32_t) {
        const int32_t d = std::abs(magnitude(sample) - kFraction);
        gain += exact ? squared(d) : kGain / kFraction * d - kGain / 4;
    }

  private:
    // Without the planes above.
    int32_t magnitude(const char *sample) const { return load<uint32_t>(sample) << (31 - plane) >> 25; }
    static int32_t squared(int32_t v) { return kGain / (kFraction * kFraction) * v * v; }
};

// Codes the planes of a block from `planes` - 1 down to `lowest`.
class BlockEncoder {
  public:
    BlockEncoder(EncodeCBState &e, const CodeBlock &block, int32_t lowest, int32_t termination, int32_t options)
        : e(e),
          lowest(lowest),
          termination(termination),
          options(options),
          codeword(codewordOf(e)),
          finished(codeword),
          coded(block),
          raw(block) {
        *codeword = 0;
        coded.bits.contexts.MqResetContexts();
        startSegment();
    }

    void run(int32_t planes) {
        const int32_t bypassPlane = options & kroCbBypass && planes - 4 > lowest ? planes - 4 : lowest;
        for (PassPosition at{kCleanUp, planes - 1, bypassPlane}; at.plane >= lowest; at.advance()) {
            const bool ends = options & kroCbTermEachPass || at.endsSegment();
            if (at.isRaw()) {
                encode(raw, at);
                if (ends) raw.bits.RawTerminate();
                FinishPass(raw, at);
            } else {
                encode(coded, at);
                if (ends) coded.bits.MqTerminate(termination);
                FinishPass(coded, at);
            }
            if (options & kroCbResetContexts) coded.bits.contexts.MqResetContexts();
            if (!ends) continue;
            e.segmentCount++;
            startSegment();
        }
        e.length = static_cast<int32_t>(finished - codeword);
        FixTruncationLengths();
    }

  private:
    void startSegment() {
        coded.bits.start(finished);
        raw.bits.start(finished);
    }

    template <class Passes>
    void encode(Passes &passes, const PassPosition &at) {
        passes.samples = {at.plane, options & kroCbExactLastPlane && at.plane == lowest, 0};
        passes.run(at.kind, options & kroCbSegmentationSymbol);
    }

    // Notes what the pass brought and cost.
    template <class Passes>
    void FinishPass(const Passes &passes, const PassPosition &at) {
        const int32_t open = passes.bits.EstimateFlushBytes();
        uint8_t *const now = passes.bits.finished();
        EncodeCBState::Pass &pass = e.passes[e.passCount++];
        const int32_t exponent = 2 * (at.plane - lowest) - 13;  // the plane's weight squared, and the unit of gains
        pass = {passes.samples.gain, exponent, static_cast<int32_t>(now - codeword) + open,
                static_cast<int32_t>(now - finished), e.segmentCount};
        finished = now;
        // What is known for certain corrects the estimates before it.
        if (open) return;
        for (EncodeCBState::Pass *p = &pass; p > e.passes && p[-1].rate > p->rate; p--) p[-1].rate = p->rate;
    }

    // No pass needs a last byte 0xFF, which a decoder reads past the end anyway.
    void FixTruncationLengths() {
        for (int32_t i = 0; i < e.passCount; i++)
            if (codeword[e.passes[i].rate] == 0xFF) e.passes[i].rate--;
    }

    EncodeCBState &e;
    const int32_t lowest, termination, options;
    uint8_t *const codeword, *finished;  // the byte before the code, and the last one that won't change any more
    CodingPasses<SourceSamples, MqEncoder> coded;
    CodingPasses<SourceSamples, RawWriter> raw;
};

}  // namespace

KroStatus KRO_CALL kroiEncodeInitAlloc_JPEG2K(EncodeCBState **ppState, ImageSize codeBlockSize) {
    if (!ppState) return kroStatusNullPointer;
    if (codeBlockSize.height < 1 || codeBlockSize.width < 1) return kroStatusBadSize;
    *ppState = nullptr;
    const uint64_t room = gridBytes(codeBlockSize);
    if (room > INT32_MAX) return kroStatusNoMemory;
    const uint64_t size = sizeof(EncodeCBState) + room + codewordRoom(room);
    if (size > INT32_MAX) return kroStatusNoMemory;
    auto *const state = static_cast<EncodeCBState *>(AllocBuffer(static_cast<size_t>(size)));
    if (!state) return kroStatusNoMemory;
    ZeroBytes(state, sizeof *state);
    std::memcpy(state->tag, kEncoderTag, sizeof kEncoderTag);
    state->gridRoom = static_cast<int32_t>(room);
    state->segmentCount = 1;
    *ppState = state;
    return kroStatusOk;
}

KroStatus KRO_CALL kroiEncodeFree_JPEG2K(EncodeCBState *pState) {
    if (!pState) return kroStatusNullPointer;
    FreeBuffer(pState);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiEncodeLoadCodeBlock_JPEG2K_32s_C1R(const int32_t *pSrc, int32_t srcStep, ImageSize codeBlockSize,
                                                          EncodeCBState *pState, int32_t subband, int32_t magBits,
                                                          int32_t termMode, int32_t, int32_t options,
                                                          int32_t *pNumSigBits, int32_t *pNumPasses,
                                                          int32_t *pNumSegments) {
    if (const KroStatus status = checkEncoder(pState)) return status;
    if (anyNull(pNumSigBits, pNumPasses, pNumSegments)) return kroStatusNullPointer;
    if (codeBlockSize.height < 1 || codeBlockSize.width < 1) return kroStatusBadSize;
    if (!pSrc) return kroStatusNullPointer;
    if (srcStep < 1) return kroStatusBadStep;
    EncodeCBState &e = *pState;
    if (gridBytes(codeBlockSize) > static_cast<uint64_t>(e.gridRoom)) return kroStatusBadSize;

    // The passes only read the samples; the decoder's write them.
    CodeBlock block{reinterpret_cast<char *>(const_cast<int32_t *>(pSrc)),
                    srcStep,
                    codeBlockSize.width,
                    codeBlockSize.height,
                    gridOf(e),
                    significanceContexts(subband),
                    (options & kroCbVerticallyCausal) != 0};
    block.prepareGrid(true);
    uint32_t magnitudes = 0;
    for (ptrdiff_t y = 0; y < codeBlockSize.height; y++) {
        const auto *src = anyAddress(rowAt(pSrc, srcStep, y));
        for (ptrdiff_t x = 0; x < codeBlockSize.width; x++) magnitudes |= src[x].v;
    }
    magnitudes &= 0x7FFFFFFF;
    const int32_t planes = magnitudes ? 32 - __builtin_clz(magnitudes) : 0;

    e.passCount = e.segmentCount = e.length = e.stored = 0;
    const int32_t lowest = 31 - (magBits < 0 ? 0 : magBits > 31 ? 31 : magBits);
    BlockEncoder(e, block, lowest, termMode, options).run(planes);
    if (e.passCount == 0 && !(options & kroCbTermEachPass)) e.segmentCount = 1;
    *pNumSigBits = planes;
    *pNumPasses = e.passCount;
    *pNumSegments = e.segmentCount;
    return kroStatusOk;
}

KroStatus KRO_CALL kroiEncodeStoreBits_JPEG2K_1u(uint8_t *pDst, int32_t *pDstLen, EncodeCBState *pState,
                                                 int32_t *pMore) {
    if (const KroStatus status = checkEncoder(pState)) return status;
    if (anyNull(pDst, pDstLen, pMore)) return kroStatusNullPointer;
    if (*pDstLen < 1) return kroStatusBadSize;
    EncodeCBState &e = *pState;
    const int32_t rest = e.length - e.stored, length = rest < *pDstLen ? rest : *pDstLen;
    CopyBytes(codewordOf(e) + 1 + e.stored, pDst, length);
    e.stored += length;
    *pMore = length == *pDstLen;
    *pDstLen = length;
    return kroStatusOk;
}

KroStatus KRO_CALL kroiEncodeGetRate_JPEG2K(const EncodeCBState *pState, int32_t passIndex, int32_t *pRate) {
    if (const KroStatus status = checkQuery(pState, pRate, passIndex, &EncodeCBState::passCount)) return status;
    *pRate = pState->passes[passIndex].rate;
    return kroStatusOk;
}

KroStatus KRO_CALL kroiEncodeGetTermPassLen_JPEG2K(const EncodeCBState *pState, int32_t segIndex, uint32_t *pSegLen) {
    if (const KroStatus status = checkQuery(pState, pSegLen, segIndex, &EncodeCBState::segmentCount)) return status;
    uint32_t length = 0;
    for (int32_t i = 0; i < pState->passCount; i++)
        if (pState->passes[i].segment == segIndex) length += pState->passes[i].bytes;
    *pSegLen = length;
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT
