// Encodes the coefficients of JPEG XR blocks; vlc_decode.cpp tells of what a block consists.
#include "jpegxr/bit_stream.h"
#include "jpegxr/vlc_state.h"
#include "kro/jpegxr.h"

namespace kro::KRO_VARIANT {

using namespace jpegxr;

namespace {

// The codes of one coefficient, put into the stream at once.
struct VLCPendingCode {
    // The code added last has the lowest bits. One coefficient collects at most 24 bits: 8 for the
    // first index, 1 for the sign, 8 for the level and 7 for a run. The bits that spell out an
    // escaped level could exceed the 32 bits, so they bypass this buffer.
    uint32_t value = 0;
    int length = 0;

    void add(uint32_t v, int n) {
        // v must have no bits above its lowest n, or they would damage the codes before it. Adding
        // 10 and then 011 gives 2 << 3 | 3 = 19, with length 5.
        value = value << n | v;
        length += n;
    }
    void addSymbol(int codeTable, int symbol) {
        const Code code = kCodeTables.table[codeTable].code[symbol];
        add(code.value, code.length);
    }
    void addSymbol(AdaptiveVLCTable &table, int symbol) {
        // The symbol is coded with the table as it stands and counted afterwards. The decoder does
        // it in this order too, so both sides change tables at the same symbol.
        addSymbol(table.codeTable, symbol);
        AccumulateDiscriminants(table, symbol);
    }
    void addRun(int run, int place) {
        // A run of 0 has no code, as an index has already told that none follows. The place where
        // the run starts picks the table: a run of 3 from place 1 is symbol 2 of the longest one.
        // From place 14 the run can only be 1, and its code has no bits.
        if (run) addSymbol(kRunCodes + kRunCodeAt[place], run - 1);
    }
    void writeTo(VLCBitWriter &out) {
        // Leaves the buffer empty, so that it can be filled again for the same coefficient after
        // an escape.
        out.VLCPutBits(value, length);
        *this = {};
    }
};

void VLCEncodeLevelLength(VLCBitWriter &out, uint32_t level) {
    // Takes levels from 18 to kMaxLevel, so v has its highest bit n between 4 and 29; a level of 2
    // would give __builtin_clz a zero, for which it is undefined.
    const uint32_t v = level - 2;
    const int n = 31 - __builtin_clz(v);
    // Four bits hold n - 4 up to 14. The value 15 announces two more bits, and 3 in those
    // announces another three, which reach n = 29.
    if (n < 19)
        out.VLCPutBits(n - 4, 4);
    else if (n < 22)
        out.VLCPutBits(15 << 2 | (n - 19), 6);
    else
        out.VLCPutBits(63 << 3 | (n - 22), 9);
    // The highest bit follows from n and is left out. Level 100 gives v = 98 and n = 6: first 2 in
    // four bits, then 98 - 64 = 34 in six.
    out.VLCPutBits(v - (1u << n), n);
}

// Writes the coefficients of a block that starts at a place of its scan order: 1, 2 or 10, as for the decoders.
void VLCEncodeRunLevels(VLCBitWriter &out, AdaptiveVLCTable *tables, int set, int place, const RunLevelPair *pairs,
                        int count) {
    // A set has three index tables: one for the first coefficient and two chosen by context. The
    // level tables are shared by both sets. With a count of 0 nothing is written, although the
    // decoder reads at least one coefficient, so the caller has to convey an empty block by other
    // means.
    AdaptiveVLCTable *indexes = tables + 3 * set, *levels = tables + kLevelTables;
    int context = 0;
    for (int i = 0; i < count; i++) {
        // next is 0 at the end, 1 if a coefficient follows at once and 2 if a run comes first. A
        // level of 1 followed by a run thus has index 4, a higher level there 5.
        const int run = pairs[i].run, next = i + 1 == count ? 0 : pairs[i + 1].run ? 2 : 1;
        const uint32_t level = magnitude(pairs[i].level);
        const int index = 2 * next + (level > 1);
        VLCPendingCode codes;
        if (i == 0) {
            // The first symbol also says whether zeros precede the coefficient, but the length of
            // that run comes after the sign and level. For later coefficients the run precedes the
            // index.
            context = run == 0;
            codes.addSymbol(indexes[0], 2 * index + context);
        } else {
            codes.addRun(run, place);
            // Moves only after addRun, which needs the place where the run starts. From here on it
            // is the place of the coefficient itself.
            place += run;
            // Near the end fewer indexes are possible: at place 14 no run can follow, which leaves
            // 0 to 3, and at place 15 nothing can, which leaves 0 and 1.
            if (place < 14)
                codes.addSymbol(indexes[1 + context], index);
            else
                codes.addSymbol(place == 14 ? kLastButOneIndexCode : kLastIndexCode, index);
        }
        codes.add(pairs[i].level < 0, 1);
        // context stays 1 while coefficients follow each other without a gap from the start; a run
        // (1 & 2) or the end makes it 0 for good. The index was coded with the old context, the
        // level takes the new one, as in the decoder.
        context &= next;
        if (level > 1) {
            // Levels 2 to 17 are symbols 0 to 15, and from 18 on the escape is used.
            const bool escape = level >= 2 + kLevelEscape;
            codes.addSymbol(levels[context], escape ? kLevelEscape : level - 2);
            if (escape) {
                // VLCEncodeLevelLength writes to the stream directly, so the codes collected so
                // far have to go out before it.
                codes.writeTo(out);
                VLCEncodeLevelLength(out, level);
            }
        }
        if (i == 0) {
            codes.addRun(run, place);
            place += run;
        }
        place++;
        // After an escape this holds at most the run of the first coefficient, and otherwise 0
        // bits.
        codes.writeTo(out);
    }
}

// Makes pairs of what the coefficients are above their low `modelBits` bits, in scan order, and counts the coded ones.
// The low bits go to pFlexBits, if there is one, without the last `trimFlexBits`; load(entry) gives a coefficient.
template <class Load>
inline int scanBlock(ScanOrderEntry *scan, uint32_t modelBits, uint32_t trimFlexBits, uint32_t *pFlexBits,
                     RunLevelPair *pairs, Load load) {
    // Entry 0 stays unset and is never read, because the scan starts at place 1 and bit 0 of coded
    // is never set.
    int32_t levels[16];
    uint32_t coded = 0;
    for (int k = 1; k < 16; k++) {
        const int32_t v = load(scan[k]);
        const bool negative = v < 0;
        const uint32_t level = magnitude(v) >> modelBits;
        if (pFlexBits) {
            // The lowest bit of the stored word tells whether a sign is included, and the sign is
            // then the bit above it. With 3 model bits, -5 has level 0 and gives (5 << 1 | 1) << 1
            // | 1 = 23, while -13 has level -1 and gives 5 << 1 = 10.
            const uint32_t bits = (magnitude(v) & ((1u << modelBits) - 1)) >> trimFlexBits;
            const bool sign = !level && bits;  // otherwise it goes with the level
            anyAddress(pFlexBits)[scan[k].linearIndex].v = (bits << sign | (negative & sign)) << 1 | sign;
        }
        levels[k] = negateIf(negative, level);
        coded |= (level != 0) << k;
    }
    int count = 0;
    // Visits the set bits from the lowest up; with places 1 and 4 coded, the runs are 0 and 2.
    // Promotion waits for this second loop, so the scan order cannot change while coefficients are
    // being loaded.
    for (int last = 0; coded; coded &= coded - 1) {
        const int k = __builtin_ctz(coded);
        pairs[count++] = {k - last - 1, levels[k]};
        last = k;
        PromoteScanEntry(scan, k);
    }
    return count;
}

template <class T>
KroStatus encode4x4(const T *pSrc, int32_t srcStep, int32_t set, uint32_t modelBits, uint32_t trimFlexBits,
                    uint32_t *pFlexBits, Destination destination, int32_t *pNumNonzero, VLCState *pState) {
    if (anyNull(pSrc, pNumNonzero, pState) || destination.isNull()) return kroStatusNullPointer;
    if (*destination.count > 32 || modelBits > 15 || trimFlexBits > 15 || set < 0 || set > 1)
        return kroStatusOutOfRange;
    const auto load = [=](const ScanOrderEntry &entry) -> int32_t {
        return anyAddress(rowAt(pSrc, srcStep, entry.row))[entry.column].v;
    };
    ScanOrderEntry *scan = pState->scans[pState->currentScan];
    // No other case can exceed kMaxLevel: 16-bit magnitudes end at 32768, and one model bit
    // already brings 2^31 down to 2^30. The check comes before scanBlock, so a refused block
    // leaves the scan order and flex bits as they were.
    if (sizeof(T) == 4 && modelBits == 0)
        for (int k = 1; k < 16; k++)
            if (magnitude(load(scan[k])) > kMaxLevel) return kroStatusOutOfRange;
    RunLevelPair pairs[15];
    // Counts levels that are still nonzero without their model bits; a coefficient that lives on
    // in the flex bits alone is not included.
    const int count = scanBlock(scan, modelBits, trimFlexBits, pFlexBits, pairs, load);
    VLCBitWriter out(destination);
    VLCEncodeRunLevels(out, pState->tables[kHighPass], set, 1, pairs, count);
    out.close(destination);
    *pNumNonzero = count;
    return kroStatusOk;
}

// A low-pass block of 16 - start coefficients.
KroStatus encodeDC(int start, const RunLevelPair *pPairs, int32_t numPairs, int32_t set, Destination destination,
                   VLCState *pState) {
    if (anyNull(pPairs, pState) || destination.isNull()) return kroStatusNullPointer;
    uint32_t places = 16 - start;
    // The cast turns a negative count into a huge one, which fails as well.
    if (*destination.count > 32 || static_cast<uint32_t>(numPairs) > places || set < 0 || set > 1)
        return kroStatusOutOfRange;
    // Checks every pair before the first bit is written, so bad input leaves the tables unchanged.
    // places is what remains of the block: of 6, a run of 5 and its coefficient use up all, and
    // any further pair fails. A level of 0 has to be refused because it would be coded like a 1.
    for (int i = 0; i < numPairs; i++) {
        const auto [run, level] = pPairs[i];
        if (static_cast<uint32_t>(run) >= places || level == 0 || magnitude(level) > kMaxLevel)
            return kroStatusOutOfRange;
        places -= run + 1;
    }
    VLCBitWriter out(destination);
    VLCEncodeRunLevels(out, pState->tables[kLowPass], set, start, pPairs, numPairs);
    out.close(destination);
    return kroStatusOk;
}

}  // namespace

KroStatus KRO_CALL kroiVLCScan4x4DC_JPEGXR_32s(const int32_t *pSrc, uint32_t modelBits, uint32_t *pFlexBits,
                                               RunLevelPair *pRunLevel, int32_t *pNumPairs, VLCState *pState) {
    if (anyNull(pSrc, pFlexBits, pRunLevel, pNumPairs, pState)) return kroStatusNullPointer;
    if (modelBits > 15) return kroStatusOutOfRange;
    // This choice outlasts the call: encode4x4 reads the same field and uses the low-pass order
    // until it is set again.
    pState->currentScan = kLowPassScan;
    *pNumPairs = scanBlock(pState->scans[kLowPassScan], modelBits, 0, modelBits ? pFlexBits : nullptr, pRunLevel,
                           [=](const ScanOrderEntry &entry) { return anyAddress(pSrc)[entry.linearIndex].v; });
    return kroStatusOk;
}

KroStatus KRO_CALL kroiVLCEncode4x4_JPEGXR_16s1u_C1R(const int16_t *pSrc, int32_t srcStep, int32_t set,
                                                     uint32_t modelBits, uint8_t **ppBitStream, uint32_t *pBitBuf,
                                                     uint32_t *pNumBits, int32_t *pNumNonzero, VLCState *pState) {
    return encode4x4(pSrc, srcStep, set, modelBits, 0, nullptr, {ppBitStream, pBitBuf, pNumBits}, pNumNonzero, pState);
}

KroStatus KRO_CALL kroiVLCEncode4x4_JPEGXR_32s1u_C1R(const int32_t *pSrc, int32_t srcStep, int32_t set,
                                                     uint32_t modelBits, uint8_t **ppBitStream, uint32_t *pBitBuf,
                                                     uint32_t *pNumBits, int32_t *pNumNonzero, VLCState *pState) {
    return encode4x4(pSrc, srcStep, set, modelBits, 0, nullptr, {ppBitStream, pBitBuf, pNumBits}, pNumNonzero, pState);
}

KroStatus KRO_CALL kroiVLCEncode4x4Flex_JPEGXR_16s1u_C1R(const int16_t *pSrc, int32_t srcStep, int32_t set,
                                                         uint32_t modelBits, uint32_t trimFlexBits, uint32_t *pFlexBits,
                                                         uint8_t **ppBitStream, uint32_t *pBitBuf, uint32_t *pNumBits,
                                                         int32_t *pNumNonzero, VLCState *pState) {
    // Checked here because encode4x4 takes a null pointer to mean that no flex bits are wanted.
    if (!pFlexBits) return kroStatusNullPointer;
    return encode4x4(pSrc, srcStep, set, modelBits, trimFlexBits, pFlexBits, {ppBitStream, pBitBuf, pNumBits},
                     pNumNonzero, pState);
}

KroStatus KRO_CALL kroiVLCEncode4x4Flex_JPEGXR_32s1u_C1R(const int32_t *pSrc, int32_t srcStep, int32_t set,
                                                         uint32_t modelBits, uint32_t trimFlexBits, uint32_t *pFlexBits,
                                                         uint8_t **ppBitStream, uint32_t *pBitBuf, uint32_t *pNumBits,
                                                         int32_t *pNumNonzero, VLCState *pState) {
    if (!pFlexBits) return kroStatusNullPointer;
    return encode4x4(pSrc, srcStep, set, modelBits, trimFlexBits, pFlexBits, {ppBitStream, pBitBuf, pNumBits},
                     pNumNonzero, pState);
}

KroStatus KRO_CALL kroiVLCEncodeDC420_JPEGXR_32s1u(const RunLevelPair *pPairs, int32_t numPairs, uint8_t **ppBitStream,
                                                   uint32_t *pBitBuf, uint32_t *pNumBits, VLCState *pState) {
    // Starting at place 10 leaves 6 coefficients. The set is fixed at 1, as in the matching
    // decoder.
    return encodeDC(10, pPairs, numPairs, 1, {ppBitStream, pBitBuf, pNumBits}, pState);
}

KroStatus KRO_CALL kroiVLCEncodeDC422_JPEGXR_32s1u(const RunLevelPair *pPairs, int32_t numPairs, uint8_t **ppBitStream,
                                                   uint32_t *pBitBuf, uint32_t *pNumBits, VLCState *pState) {
    return encodeDC(2, pPairs, numPairs, 1, {ppBitStream, pBitBuf, pNumBits}, pState);
}

KroStatus KRO_CALL kroiVLCEncodeDC444_JPEGXR_32s1u(const RunLevelPair *pPairs, int32_t numPairs, int32_t set,
                                                   uint8_t **ppBitStream, uint32_t *pBitBuf, uint32_t *pNumBits,
                                                   VLCState *pState) {
    // The caller chooses the set and has to give the decoder the same one. The scan order is not
    // promoted here, since scanBlock does that when it makes the pairs.
    return encodeDC(1, pPairs, numPairs, set, {ppBitStream, pBitBuf, pNumBits}, pState);
}

}  // namespace kro::KRO_VARIANT
