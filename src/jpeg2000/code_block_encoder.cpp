#include <cstdlib>

#include "core/memory.h"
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

// The samples that the passes read, and what coding them is worth.
struct SourceSamples {
    int32_t plane;
    bool exact;    // the decoder will know them exactly after this plane
    int64_t gain;  // in 1/8192 of the plane's squared weight

    uint32_t bit(const char *sample) const { return load<uint32_t>(sample) << (31 - plane) >> 31; }
    uint32_t negative(const char *sample) const { return load<uint32_t>(sample) >> 31; }
    int firstOne(const char *samples, ptrdiff_t step) const {
        int row = 0;
        while (row < 4 && !bit(samples + row * step)) row++;
        return row;
    }
    void becomeSignificant(const char *sample, uint32_t) {
        const int32_t v = magnitude(sample);
        gain += exact ? 2 * v * v : 384 * v - 18432;
    }
    void refine(const char *sample, uint32_t) {
        const int32_t v = std::abs(magnitude(sample) - 64);
        gain += exact ? 2 * v * v : 128 * v - 2048;
    }

  private:
    // In 1/64 of the plane's weight, without the planes above.
    int32_t magnitude(const char *sample) const { return load<uint32_t>(sample) << (31 - plane) >> 25; }
};

// Codes the planes from `planes` - 1 down to `lowest`.
void encodeBlock(EncodeCBState &e, const CodeBlock &block, int32_t planes, int32_t lowest, int32_t termination,
                 int32_t options) {
    uint8_t *const codeword = codewordOf(e), *finished = codeword;
    *codeword = 0;
    CodingPasses<SourceSamples, MqEncoder> coded(block);
    CodingPasses<SourceSamples, RawWriter> raw(block);
    coded.bits.contexts.reset();
    coded.bits.start(codeword);
    raw.bits.start(codeword);

    const int32_t bypassPlane = options & kroCbBypass && planes - 4 > lowest ? planes - 4 : lowest;
    for (PassPosition at{kCleanUp, planes - 1, bypassPlane}; at.plane >= lowest; at.advance()) {
        const bool ends = options & kroCbTermEachPass || at.endsSegment();
        EncodeCBState::Pass &pass = e.passes[e.passCount++];
        const auto encode = [&](auto &passes) {
            passes.samples = {at.plane, options & kroCbExactLastPlane && at.plane == lowest, 0};
            passes.run(at.kind, options & kroCbSegmentationSymbol);
            if (ends) passes.bits.finish(termination);
            const int32_t open = passes.bits.openBytes();
            uint8_t *const now = passes.bits.finished();
            pass = {passes.samples.gain, 2 * (at.plane - lowest) - 13, static_cast<int32_t>(now - codeword) + open,
                    static_cast<int32_t>(now - finished), e.segmentCount};
            finished = now;
            // What is known for certain corrects the estimates before it.
            if (!open)
                for (EncodeCBState::Pass *p = &pass; p > e.passes && p[-1].rate > p->rate; p--) p[-1].rate = p->rate;
        };
        if (at.isRaw())
            encode(raw);
        else
            encode(coded);
        if (options & kroCbResetContexts) coded.bits.contexts.reset();
        if (ends) {
            e.segmentCount++;
            coded.bits.start(finished);
            raw.bits.start(finished);
        }
    }
    e.length = static_cast<int32_t>(finished - codeword);
    for (int32_t i = 0; i < e.passCount; i++)
        if (codeword[e.passes[i].rate] == 0xFF) e.passes[i].rate--;
}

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
    std::memset(state, 0, sizeof *state);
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
    encodeBlock(e, block, planes, 31 - (magBits < 0 ? 0 : magBits > 31 ? 31 : magBits), termMode, options);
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
    std::memcpy(pDst, codewordOf(e) + 1 + e.stored, length);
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
