#include "jpegxr/vlc_state.h"

namespace kro::KRO_VARIANT {

namespace {

constexpr uint8_t kScanOrders[3][16] = {{0, 10, 2, 12, 5, 9, 4, 8, 1, 13, 6, 15, 14, 3, 11, 7},
                                        {0, 5, 10, 12, 1, 2, 8, 4, 6, 9, 3, 14, 13, 7, 11, 15},
                                        {0, 1, 4, 5, 2, 8, 6, 9, 3, 12, 10, 7, 13, 11, 14, 15}};

// The books that each table of a group chooses from, and its first choice.
struct Choice {
    int first, last, start;
};
constexpr Choice kFirstIndexChoice{kFirstIndexBooks, kFirstIndexBooks + 4, kFirstIndexBooks + 1};
constexpr Choice kIndexChoice{kIndexBooks, kIndexBooks + 3, kIndexBooks + 1};
constexpr Choice kLevelChoice{kLevelBooks, kLevelBooks + 1, kLevelBooks};
constexpr Choice kChoices[8] = {kFirstIndexChoice, kIndexChoice, kIndexChoice, kFirstIndexChoice,
                                kIndexChoice,      kIndexChoice, kLevelChoice, kLevelChoice};

void adapt(VLCState::Table &table, const Choice &choice) {
    const int book = table.low < -8 && table.book > choice.first  ? table.book - 1
                     : table.high > 8 && table.book < choice.last ? table.book + 1
                                                                  : table.book;
    const auto clamp = [](int32_t v) { return v < -64 ? -64 : v > 64 ? 64 : v; };
    if (book == table.book)
        table = {book, clamp(table.low), clamp(table.high)};
    else
        table = {book, 0, 0};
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
        for (int t = 0; t < 8; t++) group[t] = {kChoices[t].start, 0, 0};
    for (int scan = 0; scan < 3; scan++)
        for (int k = 0; k < 16; k++) {
            VLCState::Place &place = pState->scans[scan][k];  // the total stays
            place.index = kScanOrders[scan][k];
            place.column = kColumns[place.index];
            place.row = kRows[place.index];
        }
    pState->scan = kLowPassScan;
    return kroStatusOk;
}

KroStatus KRO_CALL kroiVLCAdapt_JPEGXR(VLCState *pState, int32_t selector) {
    if (!pState) return kroStatusNullPointer;
    if (selector != kLowPass && selector != kHighPass) return kroStatusOutOfRange;
    for (int t = 0; t < 8; t++) adapt(pState->tables[selector][t], kChoices[t]);
    return kroStatusOk;
}

KroStatus KRO_CALL kroiVLCScanSet_JPEGXR(VLCState *pState, int32_t selector) {
    if (!pState) return kroStatusNullPointer;
    if (selector < 0 || selector > 2) return kroStatusOutOfRange;
    pState->scan = selector;
    return kroStatusOk;
}

KroStatus KRO_CALL kroiVLCScanReset_JPEGXR(VLCState *pState, int32_t selector) {
    if (!pState) return kroStatusNullPointer;
    if (selector < 0 || selector > 2) return kroStatusOutOfRange;
    for (int k = 0; k < 16; k++) pState->scans[selector][k].total = k ? 34 - 2 * k : 32767;
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT
