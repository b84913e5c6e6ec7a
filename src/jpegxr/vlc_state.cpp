// Sets up and adapts what the coders of JPEG XR coefficients learn: for every kind of symbol the code table that suited
// the last ones best, and an order of the coefficients in which the frequent ones come first.
#include "jpegxr/vlc_state.h"

namespace kro::KRO_VARIANT {

using namespace jpegxr;

namespace {

constexpr uint8_t kScanOrders[3][16] = {{0, 10, 2, 12, 5, 9, 4, 8, 1, 13, 6, 15, 14, 3, 11, 7},
                                        {0, 5, 10, 12, 1, 2, 8, 4, 6, 9, 3, 14, 13, 7, 11, 15},
                                        {0, 1, 4, 5, 2, 8, 6, 9, 3, 12, 10, 7, 13, 11, 14, 15}};

constexpr decltype(kIndexAlphabet) kAlphabets[8] = {kFirstIndexAlphabet, kIndexAlphabet, kIndexAlphabet,
                                                    kFirstIndexAlphabet, kIndexAlphabet, kIndexAlphabet,
                                                    kLevelAlphabet,      kLevelAlphabet};

// Indexes start with the second code of their alphabet, levels with the first.
constexpr int startCode(int table) { return kAlphabets[table].first + (table < kLevelTables ? 1 : 0); }

void AdaptVLCTable(AdaptiveVLCTable &table, int first, int last) {
    const auto clamp = [](int32_t v) { return v < -64 ? -64 : v > 64 ? 64 : v; };
    if (table.discriminantLow < -8 && table.codeTable > first)
        table = {table.codeTable - 1, 0, 0};
    else if (table.discriminantHigh > 8 && table.codeTable < last)
        table = {table.codeTable + 1, 0, 0};
    else
        table = {table.codeTable, clamp(table.discriminantLow), clamp(table.discriminantHigh)};
}

}  // namespace

KroStatus KRO_CALL kroiVLCGetStateSize_JPEGXR(int32_t *pSize) {
    if (!pSize) return kroStatusNullPointer;
    *pSize = kStateSize;
    return kroStatusOk;
}

KroStatus KRO_CALL kroiVLCInit_JPEGXR(VLCState *pState) {
    if (!pState) return kroStatusNullPointer;
    for (auto &group : pState->tables)
        for (int t = 0; t < 8; t++) group[t] = {startCode(t), 0, 0};
    for (int scan = 0; scan < 3; scan++)
        for (int k = 0; k < 16; k++) {
            ScanOrderEntry &entry = pState->scans[scan][k];  // the total stays
            entry.linearIndex = kScanOrders[scan][k];
            entry.column = kColumns[entry.linearIndex];
            entry.row = kRows[entry.linearIndex];
        }
    pState->currentScan = kLowPassScan;
    return kroStatusOk;
}

KroStatus KRO_CALL kroiVLCAdapt_JPEGXR(VLCState *pState, int32_t selector) {
    if (!pState) return kroStatusNullPointer;
    if (selector != kLowPass && selector != kHighPass) return kroStatusOutOfRange;
    for (int t = 0; t < 8; t++) AdaptVLCTable(pState->tables[selector][t], kAlphabets[t].first, kAlphabets[t].last);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiVLCScanSet_JPEGXR(VLCState *pState, int32_t selector) {
    if (!pState) return kroStatusNullPointer;
    if (selector < 0 || selector > 2) return kroStatusOutOfRange;
    pState->currentScan = selector;
    return kroStatusOk;
}

KroStatus KRO_CALL kroiVLCScanReset_JPEGXR(VLCState *pState, int32_t selector) {
    if (!pState) return kroStatusNullPointer;
    if (selector < 0 || selector > 2) return kroStatusOutOfRange;
    for (int k = 0; k < 16; k++) pState->scans[selector][k].total = k ? 34 - 2 * k : 32767;
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT
