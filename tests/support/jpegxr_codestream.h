// JPEG XR codestreams (ITU-T T.832) made by libjxr, and a reader for them. It knows the parts between the coefficients;
// these it decodes with our functions, and encodes them again into a codestream of its own.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "kro/jpegxr.h"

// Encodes a picture with libjxr in memory, then takes the codestream apart in the constructor of
// Reader. Macroblocks are read in raster order, each as its DC, low-pass, coded-block and
// high-pass parts, and the results are kept in macroblocks. Coefficients go through the kroi
// decoders and are written to a second stream by the matching encoders, while bits read with get()
// are copied there directly. So both streams grow in step, and original() can be compared with
// encodedAgain(). Adaptive models and code tables carry over between macroblocks, so none can be
// read alone or out of order.
#define __ANSI__ 1
extern "C" {
#include <jxrlib/windowsmediaphoto.h>
}
#undef Failed
#undef Test

namespace jpegxr {

struct Picture {
    int width, height;    // multiples of 16
    COLORFORMAT format;   // Y_ONLY, or how RGB is coded: YUV_420, YUV_422, YUV_444
    int quantiser;        // an index; 1 is lossless
    int trimmedFlexbits;  // low bits left out
    std::vector<uint8_t> samples;
};

// Only the data of the one tile is kept.
inline std::vector<uint8_t> encode(const Picture &picture) {
    const int channels = picture.format == Y_ONLY ? 1 : 3;
    CWMImageInfo info{};
    info.cWidth = picture.width;
    info.cHeight = picture.height;
    info.cfColorFormat = channels == 1 ? Y_ONLY : CF_RGB;
    info.bdBitDepth = BD_8;
    info.cBitsPerUnit = 8 * channels;
    info.bRGB = 1;
    CWMIStrCodecParam parameters{};
    // The nine indices are single bytes, so quantiser has to fit into 8 bits.
    for (U8 *index : {&parameters.uiDefaultQPIndex, &parameters.uiDefaultQPIndexYLP, &parameters.uiDefaultQPIndexYHP,
                      &parameters.uiDefaultQPIndexU, &parameters.uiDefaultQPIndexULP, &parameters.uiDefaultQPIndexUHP,
                      &parameters.uiDefaultQPIndexV, &parameters.uiDefaultQPIndexVLP, &parameters.uiDefaultQPIndexVHP})
        *index = picture.quantiser;
    parameters.cfColorFormat = picture.format;
    parameters.bdBitDepth = BD_LONG;
    parameters.cChannel = channels;
    parameters.uiTrimFlexBits = picture.trimmedFlexbits;

    // The memory stream cannot enlarge this buffer. The constant leaves room for headers and for
    // small pictures that do not shrink: 16 x 16 grey samples get 256 * 3 + 10000 = 10768 bytes.
    std::vector<uint8_t> file(picture.samples.size() * 3 + 10000);
    CreateWS_Memory(&parameters.pWStream, file.data(), file.size());
    CTXSTRCODEC codec;
    if (ImageStrEncInit(&info, &parameters, &codec)) throw std::runtime_error("ImageStrEncInit");
    const size_t step = picture.width * channels;
    // libjxr takes one row of macroblocks, 16 lines, per call; a height that is no multiple of 16
    // would make the last call read past the samples.
    for (int y = 0; y < picture.height; y += 16) {
        CWMImageBufferInfo rows{};
        rows.pv = const_cast<uint8_t *>(&picture.samples[y * step]);
        rows.cLine = 16;
        rows.cbStride = step;
        if (ImageStrEncEncode(codec, &rows)) throw std::runtime_error("ImageStrEncEncode");
    }
    // Terminating writes out what the encoder still holds, so the position gives the full size
    // after this call and not before.
    ImageStrEncTerm(codec);
    size_t size;
    parameters.pWStream->GetPos(parameters.pWStream, &size);
    CloseWS_Memory(&parameters.pWStream);
    file.resize(size);
    return file;
}

// A code for what our functions leave to their callers. It changes with the symbols, like theirs.
class AdaptiveCode {
  public:
    using Words = std::vector<std::string>;
    AdaptiveCode(std::initializer_list<Words> words) : words(words) {}

    // Adds bits to a word until the current table contains it; no word is the start of another, so
    // the first match is right. Whichever table is in use, balance sums how many bits the first
    // table would spend beyond the last: a symbol coded "01" in the first and "1" in the last adds
    // 1. Damaged data ends in the exception after 8 bits.
    template <class GetBit>
    int get(GetBit getBit) {
        std::string word;
        while (word.size() < 8) {
            word += getBit() ? '1' : '0';
            const Words &code = words[choice];
            const size_t symbol = std::find(code.begin(), code.end(), word) - code.begin();
            if (symbol == code.size()) continue;
            balance += static_cast<int>(words.front()[symbol].size() - words.back()[symbol].size());
            return static_cast<int>(symbol);
        }
        throw std::runtime_error("no such code");
    }
    // Past 8 bits in favour of one end the table there is chosen. A change starts the balance
    // anew; otherwise it is limited to 64 either way, so that a long run of one kind can still be
    // outweighed. With a single table the choice stays 0.
    void adapt() {
        const size_t before = choice;
        if (balance < -8) choice = 0;
        if (balance > 8) choice = words.size() - 1;
        balance = choice != before ? 0 : std::clamp(balance, -64, 64);
    }

  private:
    std::vector<Words> words;
    size_t choice = 0;
    int balance = 0;
};

// How many low bits of luminance and chrominance coefficients go without a code.
struct FlexbitsModel {
    int bits[2], state[2] = {0, 0};

    // Many coded coefficients raise the number of low bits, few lower it. With a weight of 2, 200
    // coded ones give (200 - 70) >> 2 = 32, cut to 15, which passes 8 and adds a bit. None give
    // -70 >> 2 = -18, eased to -14, which takes one away. Changes from -7 to 7 are ignored.
    void update(const int *coded, int lumaWeight, int chromaWeight) {  // weights in halves
        for (int i = 0; i < 2; i++) {
            int change = ((coded[i] * (i ? chromaWeight : lumaWeight) >> 1) - 70) >> 2;
            if (change > -8 && change < 8) continue;
            change = change < 0 ? std::max(change + 4, -16) : std::min(change - 4, 15);
            state[i] += change;
            const int move = state[i] < -8 ? -1 : state[i] > 8 ? 1 : 0;
            if (move == 0) continue;
            const bool possible = move < 0 ? bits[i] > 0 : bits[i] < 15;
            if (possible) bits[i] += move;
            // At the limits of 0 and 15 bits the state rests at -8 or 8 instead of growing, so an
            // opposite trend takes effect soon.
            state[i] = possible ? 0 : 8 * move;
        }
    }
};

// A position in a stream, as our functions take it.
template <class Unit>
struct Position {
    Unit *next = nullptr;
    // When reading, the unread bits stand at the top of buffer and count tells how many are left.
    // When writing, the bits fill buffer from the top and count tells how many wait there.
    uint32_t buffer = 0, count = 0;
};

// For low-pass prediction kBoth averages the two DC coefficients and leaves the other coefficients
// unpredicted.
enum Neighbour { kLeft, kTop, kBoth, kNone };

struct Macroblock {
    // Prediction is already added here, since the macroblocks to the right and below predict from
    // these values. highPass, in contrast, stays as decoded.
    int32_t lowPass[3][16];  // by component, the DC coefficient first
    Neighbour highPassFrom;  // where the high-pass coefficients are predicted from
    int coded[3];            // the blocks with coded high-pass coefficients, a bit for each
    int flexbits[2];
    int32_t highPass[3][16][16];
    // These point into the data of the Reader, so they are valid only while it lives. A block can
    // start in the middle of a word, hence buffer and count are kept too.
    Position<const uint16_t> start[3][16];  // where their data starts
};

// The place of a low-pass coefficient in the block that the transform takes.
constexpr int kLowPassPlaces[16] = {0, 2, 1, 7, 8, 15, 12, 11, 4, 3, 5, 6, 13, 14, 9, 10};

// The number of a block of a macroblock: four after four.
inline int blockNumber(int x, int y) { return y / 2 * 8 + x / 2 * 4 + y % 2 * 2 + x % 2; }

class Reader {
  public:
    Reader(const std::vector<uint8_t> &file, const Picture &picture)
        : columns(picture.width / 16), format(picture.format), trim(picture.trimmedFlexbits) {
        const uint8_t startCode[] = {0, 0, 1, 0};
        // Everything up to and including the first 00 00 01 00 is dropped; what follows is taken
        // as the tile.
        data.assign(std::search(file.begin(), file.end(), startCode, startCode + 4) + 4, file.end());
        size = data.size();
        data.resize(size + 110);  // the decoders read ahead
        copy.resize(size + 110);
        // From here on data and copy must not be resized, because in and out point into them.
        in.next = reinterpret_cast<const uint16_t *>(data.data());
        out.next = copy.data();
        int32_t bytes;
        kroiVLCGetStateSize_JPEGXR(&bytes);
        // Decoder and encoder have separate states. Each reset, scan choice and adaptation has to
        // reach both, or the encoder would use other codes than the decoder and the copy would
        // differ.
        for (auto *state : {&decoder, &encoder}) {
            state->resize(bytes / 4);
            kroiVLCInit_JPEGXR(use(*state));
        }
        // With trimming, the tile starts with four bits for it. Their value is known from the
        // picture, but they must be consumed and copied.
        if (trim) get(4);
        for (int i = 0; i < columns * picture.height / 16; i++) readMacroblock(i % columns, i / columns);
    }

    // What the file holds, and what our encoders made of it.
    std::vector<uint8_t> original() const { return {data.begin(), data.begin() + size}; }
    // Adds the bits still waiting in the buffer to the bytes already written. With 12 bits
    // waiting, two bytes follow, the second filled up with zeros.
    std::vector<uint8_t> encodedAgain() const {
        std::vector<uint8_t> r(copy.data(), static_cast<const uint8_t *>(out.next));
        for (uint32_t i = 0; i < out.count; i += 8) r.push_back(out.buffer << i >> 24);
        return r;
    }

    static VLCState *use(std::vector<uint32_t> &state) { return reinterpret_cast<VLCState *>(state.data()); }

    const int columns;
    std::vector<Macroblock> macroblocks;

  private:
    // Bits that are no coefficients are copied.
    int get(int n) {
        int v = 0;
        for (; n > 0; n--) {
            // Putting the two bytes together by hand makes the first one the higher on any host,
            // although next points to 16-bit units.
            if (in.count == 0) {
                const auto *p = reinterpret_cast<const uint8_t *>(in.next++);
                in.buffer = p[0] << 24 | p[1] << 16;
                in.count = 16;
            }
            // A full buffer is written out when the next bit arrives, so count may stay at 32
            // between calls.
            if (out.count == 32) {
                for (int i = 24; i >= 0; i -= 8) *out.next++ = out.buffer >> i;
                out.buffer = out.count = 0;
            }
            const uint32_t bit = in.buffer >> 31;
            in.buffer <<= 1;
            in.count--;
            out.buffer |= bit << (31 - out.count++);
            v = 2 * v + bit;
        }
        return v;
    }
    int get(AdaptiveCode &code) {
        return code.get([&] { return get(1); });
    }

    void readMacroblock(int x, int y) {
        // The scan orders start anew at every 16th column, the first of each row included.
        if (x % 16 == 0)
            for (int scan = 0; scan < 3; scan++)
                for (auto *state : {&decoder, &encoder}) kroiVLCScanReset_JPEGXR(use(*state), scan);
        // Both pointers are used up before push_back below, which may move the macroblocks. At
        // this point the vector holds y * columns + x of them, so going back by columns finds the
        // one above.
        const Macroblock *left = x > 0 ? &macroblocks.back() : nullptr;
        const Macroblock *top = y > 0 ? &macroblocks[macroblocks.size() - columns] : nullptr;
        Macroblock m{};
        readDC(m);
        readLowPass(m);
        predict(m, left, top);
        readCodedBlocks(m, left, top);
        readHighPass(m);
        macroblocks.push_back(m);
        // Codes adapt after columns 0, 16, 32 and so on, and after the last of a row: with 20
        // columns, after 0, 16 and 19.
        if (x % 16 && x < columns - 1) return;
        for (auto *state : {&decoder, &encoder})
            for (int group = 0; group < 2; group++) kroiVLCAdapt_JPEGXR(use(*state), group);
        for (auto *code : {&dcLevels[0], &dcLevels[1], &groupCounts, &blockCounts}) code->adapt();
    }

    void readDC(Macroblock &m) {
        const int large = components == 1 ? get(1) << 2 : get(largeDC);
        int count[2] = {0, 0};
        for (int c = 0; c < components; c++) {
            int v = 0;
            // Bit 2 stands for the first component, bit 0 for the third. Symbol 5, binary 101,
            // means that the first and third have a part above the low bits.
            if (large >> (2 - c) & 1) {
                v = getDCLevel(dcLevels[c > 0]);
                count[c > 0]++;
            }
            const int bits = dcModel.bits[c > 0];
            // With 8 low bits, a level of 3 and low bits of 5 make 3 * 256 + 5 = 773. A sign
            // follows unless the value is zero.
            v = v << bits | get(bits);
            m.lowPass[c][0] = v && get(1) ? -v : v;
        }
        // These weights are so large that for luminance a single macroblock moves the number of
        // low bits by one, up if its DC had a level and down if not, within 0 to 15.
        dcModel.update(count, 480, 240);
    }

    // The ranges join without gaps: symbol 2 covers 3 and 4, symbol 3 covers 5 to 8, symbol 5
    // covers 13 to 16. Symbol 6 sends its own width n: n = 4 covers 17 to 32, n = 5 covers 33 to
    // 64.
    int getDCLevel(AdaptiveCode &code) {
        const int first[] = {1, 2, 3, 5, 9, 13}, bits[] = {0, 0, 1, 2, 2, 2}, symbol = get(code);
        if (symbol < 6) return first[symbol] + get(bits[symbol]);
        const int n = 4 + get(4);
        return (1 << n) + 1 + get(n);
    }

    void readLowPass(Macroblock &m) {
        const bool joint = format == YUV_420 || format == YUV_422;  // both chrominance components in one block
        const int parts = joint ? 2 : components, all = (1 << parts) - 1;
        int coded = 0;
        if (parts == 1 || (lowPassEmpty > 0 && lowPassFull >= 0)) {
            coded = get(parts);
        } else {
            // Here 0 takes one bit. With three parts, 1 takes three bits and 2 to 7 take four:
            // after "1", get(2) = 3 gives 4, and a last bit of 1 makes it 2 * 4 - 2 + 1 = 7. If
            // full masks have been the more frequent, the mask is mirrored so that the single bit
            // means all parts.
            if (get(1)) coded = 1 + get(parts - 1);
            if (coded > 1) coded = 2 * coded - 2 + get(1);
            if (lowPassFull < lowPassEmpty) coded = all - coded;
        }
        // The counter of a case falls by 3 when it occurs and rises by 1 when it does not, so the
        // lower one marks the more frequent case.
        lowPassFull = std::clamp(lowPassFull + (coded == all ? -3 : 1), -8, 7);
        lowPassEmpty = std::clamp(lowPassEmpty + (coded == 0 ? -3 : 1), -8, 7);

        int count[2] = {0, 0};
        for (int part = 0; part < parts; part++) {
            const int set = part > 0, bits = lowPassModel.bits[set];
            int32_t n = 0;
            if (set && joint)
                n = readJointLowPass(m, coded >> 1 & 1, bits);
            else
                n = readLowPass(m.lowPass[part], coded >> part & 1, set, bits);
            if (n < 0) throw std::runtime_error("damaged low-pass data");
            count[set] += n;
        }
        lowPassModel.update(count, 24, format == YUV_420 ? 74 : format == YUV_422 ? 36 : 12);
    }

    int readLowPass(int32_t *v, bool coded, int set, int bits) {
        // A coded block starts with a count of -1, which the caller reports as damage if the
        // decoder leaves it so.
        int32_t levels[16] = {}, block[16], count = coded ? -1 : 0;
        if (coded) kroiVLCDecodeDC444_JPEGXR_1u32s(&in.next, &in.buffer, &in.count, levels, set, &count, use(decoder));
        for (int i = 0; i < 16; i++) block[kLowPassPlaces[i]] = levels[i] * (1 << bits);
        // Low bits are read even for a block without coded levels. They refine the scaled levels
        // in the transform's order, and the next loop brings them back to v, leaving out the DC
        // coefficient that readDC has set.
        kroiFLCDecode4x4_JPEGXR_1u32s_C1IR(&in.next, &in.buffer, &in.count, block, 16, bits, 1, 1);
        for (int i = 1; i < 16; i++) v[i] = block[kLowPassPlaces[i]];

        const int slots[] = {5, 1, 6, 10, 12, 8, 14, 2, 4, 3, 7, 9, 13, 11, 15};
        uint32_t flexbits[16] = {}, moved[16];
        RunLevelPair pairs[15];
        int32_t numPairs;
        kroiVLCScan4x4DC_JPEGXR_32s(v, bits, flexbits, pairs, &numPairs, use(encoder));
        // The scan delivers the low bits by coefficient, but they are packed in the order of
        // slots, so they are moved first.
        for (int i = 1; i < 16; i++) moved[slots[i - 1]] = flexbits[i];
        kroiVLCEncodeDC444_JPEGXR_32s1u(pairs, numPairs, set, &out.next, &out.buffer, &out.count, use(encoder));
        kroiFLCEncode4x4_JPEGXR_32s1u_C1R(v, 16, moved, &out.next, &out.buffer, &out.count, bits, 0, 1);
        return count;
    }

    int readJointLowPass(Macroblock &m, bool coded, int bits) {
        const bool is420 = format == YUV_420;
        // The levels of the two components alternate, three or seven for each, without DC. For
        // YUV_422 they come in an order of their own, which places422 undoes.
        const int size = is420 ? 6 : 14, places422[] = {4, 1, 2, 3, 5, 6, 7};
        int32_t levels[14] = {}, count = 0, numPairs = 0;
        if (coded) {
            count = -1;
            (is420 ? kroiVLCDecodeDC420_JPEGXR_1u32s : kroiVLCDecodeDC422_JPEGXR_1u32s)(&in.next, &in.buffer, &in.count,
                                                                                        levels, &count, use(decoder));
            RunLevelPair pairs[14];
            // The run becomes -1 after each pair and the loop step makes it 0. Levels 0, 0, 5, 0,
            // -1 give the pairs (2, 5) and (1, -1).
            for (int i = 0, run = 0; i < size; i++, run++)
                if (levels[i]) pairs[numPairs++] = {std::exchange(run, -1), levels[i]};
            (is420 ? kroiVLCEncodeDC420_JPEGXR_32s1u : kroiVLCEncodeDC422_JPEGXR_32s1u)(
                pairs, numPairs, &out.next, &out.buffer, &out.count, use(encoder));
        }
        for (int i = 0; i < size; i++) m.lowPass[1 + i % 2][is420 ? i / 2 + 1 : places422[i / 2]] = levels[i];
        for (int i = 2; i < size + 2; i++) {
            int32_t &v = m.lowPass[1 + i % 2][i / 2];
            const int low = get(bits);
            // Low bits enlarge the magnitude: -2 with four low bits of value 5 becomes -32 - 5 =
            // -37. A level of zero has no sign yet, so one is read if the low bits are not zero.
            v = v ? v * (1 << bits) + (v < 0 ? -low : low) : low && get(1) ? -low : low;
        }
        return count;
    }

    // Adds the coefficients of a neighbour, and finds the one for the high-pass coefficients.
    void predict(Macroblock &m, const Macroblock *left, const Macroblock *top) {
        // One side wins if it is less than a quarter of the other: (2, 9) gives kTop as 8 < 9,
        // while (2, 8) gives kBoth.
        const auto choose = [](int changeAcross, int changeDown) {
            return 4 * changeAcross < changeDown ? kTop : 4 * changeDown < changeAcross ? kLeft : kBoth;
        };
        Neighbour from = left ? kLeft : top ? kTop : kNone;
        if (left && top) {
            const Macroblock &corner = top[-1];
            int across = 0, down = 0;
            for (int c = 0; c < components; c++) {
                const int weight = c || components == 1 ? 1 : format == YUV_420 ? 8 : format == YUV_422 ? 4 : 2;
                // The corner lies above left and beside top. If the column on the left changes far
                // less than the row above, values carry on downwards and top is the better source.
                across += weight * abs(corner.lowPass[c][0] - left->lowPass[c][0]);
                down += weight * abs(corner.lowPass[c][0] - top->lowPass[c][0]);
            }
            from = choose(across, down);
        }
        int across = 0, down = 0;
        for (int c = 0; c < components; c++) {
            int32_t *v = m.lowPass[c];
            // Luminance has the full layout of 16 coefficients in whatever format.
            const int kind = c ? format : YUV_444;
            // The average of 3 and 4 is 3 in the full layout, but 4 for subsampled chrominance,
            // which rounds up.
            if (from == kBoth) v[0] += (left->lowPass[c][0] + top->lowPass[c][0] + (kind != YUV_444)) >> 1;
            if (from == kLeft)
                for (int i : kind == YUV_444   ? std::vector{0, 1, 2, 3}
                             : kind == YUV_422 ? std::vector{0, 1, 4, 5}
                                               : std::vector{0, 1})
                    v[i] += left->lowPass[c][i];
            if (from == kTop)
                for (int i : kind == YUV_444   ? std::vector{0, 4, 8, 12}
                             : kind == YUV_422 ? std::vector{0, 4}
                                               : std::vector{0, 2})
                    v[i] += top->lowPass[c][i];
            // The order matters: v[6] builds on v[2] after its own prediction from above.
            if (from == kTop && kind == YUV_422) {
                v[2] += top->lowPass[c][6];
                v[6] += v[2];
            }
            // The sums use the predicted values, so they must come after the additions above. They
            // decide the direction for the high-pass coefficients.
            across += abs(v[1]);
            down += abs(v[kind == YUV_444 ? 4 : 2]);
            if (c == 0) {
                across += abs(v[2]) + abs(v[3]);
                down += abs(v[8]) + abs(v[12]);
            } else if (kind == YUV_422) {
                across += abs(v[5]);
                down += abs(v[6]);
            }
        }
        m.highPassFrom = choose(across, down);
    }

    // Returns a mask with count bits set. For two blocks, the first two masks take two bits and
    // the other four take three: i = 3 and then a 1 give index 5, mask 12. Counts of 0 and 4 need
    // no further bits.
    int getBlocks(int count) {  // which of four
        const int two[] = {3, 5, 6, 9, 10, 12};
        if (count == 2) {
            const int i = get(2);
            return two[i < 2 ? i : 2 * i - 2 + get(1)];
        }
        return count == 0 ? 0 : count == 1 ? 1 << get(2) : count == 3 ? 15 ^ 1 << get(2) : 15;
    }

    void readCodedBlocks(Macroblock &m, const Macroblock *left, const Macroblock *top) {
        int *coded = m.coded;
        const int groups = getBlocks(get(groupCounts));
        for (int group = 0; group < 4; group++) {
            if (!(groups >> group & 1)) continue;
            // Symbols 0 to 4 are classes of luminance patterns without chrominance. Symbols from 5
            // on add chrominance, with luma counted from 0 again, since the group may then have no
            // luminance block. Class 3 stands for 3 to 5 there, told apart by up to two more bits.
            int luma = get(blockCounts) + 1, chroma = 0;
            if (luma > 5) {
                chroma = get(1) ? 1 : get(1) ? 2 : 3;
                luma -= 6;
                if (luma == 3) luma += get(1) ? 0 : get(1) ? 1 : 2;
            }
            // 1, 2 neighbours, 2 others, 3 or all of the blocks
            const int bits[] = {0, 2, 1, 2, 2, 0};
            const std::vector<int> patterns[] = {{0}, {1, 2, 4, 8}, {3, 12}, {5, 6, 9, 10}, {7, 11, 13, 14}, {15}};
            coded[0] |= patterns[luma][get(bits[luma])] << 4 * group;
            for (int c = 1; c < 3; c++) {
                if (!(chroma >> (c - 1) & 1)) continue;
                if (format == YUV_420) coded[c] |= 1 << group;
                // A group covers two chrominance blocks, one above the other, whose numbers differ
                // by 2. For group 3 the shift is 5, so 1, 4 and 5 mean block 5, block 7 or both.
                if (format == YUV_422) coded[c] |= (get(1) ? 1 : get(1) ? 4 : 5) << (group % 2 + group / 2 * 4);
                if (format == YUV_444) coded[c] |= getBlocks(get(chromaCounts) + 1) << 4 * group;
            }
        }
        for (int c = 0; c < components; c++) {
            const int kind = c ? format : YUV_444, blocks = kind == YUV_444 ? 16 : kind == YUV_422 ? 8 : 4;
            auto &model = codedModel[c > 0];
            int &v = coded[c];
            if (model.state == 0) {  // each tells whether it differs from the one before
                // Block 0 is compared with the block beside it at the top right of the left
                // macroblock, or else with the one above it at the bottom left of the top
                // macroblock. Without neighbours it is compared with 1, so a mask of 0 stands for
                // all blocks coded.
                v ^= left  ? left->coded[c] >> (blocks == 16 ? 5 : 1) & 1
                     : top ? top->coded[c] >> (blocks == 16 ? 10 : blocks - 2) & 1
                           : 1;
                v ^= (v & 1) << 1;
                if (blocks == 16) {
                    // The differences are undone along the top row, blocks 0, 1, 4, 5, and then
                    // row by row downwards. Each step needs the finished bits of the one before,
                    // so they cannot be swapped.
                    v ^= v << 3 & 0x10;
                    v ^= v << 1 & 0x20;
                    v ^= (v & 0x33) << 2;
                    v ^= (v & 0xCC) << 6;
                    v ^= (v & 0x3300) << 2;
                } else {
                    for (int i = 2; i < blocks; i++) v ^= (v >> (i - 2) & 1) << i;
                }
            } else if (model.state == 2) {
                v ^= (1 << blocks) - 1;
            }
            // Updated after use, so the state applies to the next macroblock. Counts are scaled to
            // 16 blocks: from the initial -4 and 4, an empty mask gives -7 and 15, so state 1,
            // masks as they are. Two full masks in a row lead to 15 and -2, so state 2, masks
            // inverted.
            const int ones = __builtin_popcount(v) * 16 / blocks;
            model.ones = std::clamp(model.ones + ones - 3, -16, 15);
            model.zeros = std::clamp(model.zeros + 13 - ones, -16, 15);
            model.state = model.ones < 0 && model.ones < model.zeros ? 1 : model.ones < 0 || model.zeros < 0 ? 2 : 0;
        }
    }

    void readHighPass(Macroblock &m) {
        for (auto *state : {&decoder, &encoder}) kroiVLCScanSet_JPEGXR(use(*state), m.highPassFrom == kTop ? 0 : 1);
        int count[2] = {0, 0};
        for (int c = 0; c < components; c++) {
            const int set = c > 0, blocks = !c || format == YUV_444 ? 16 : format == YUV_422 ? 8 : 4;
            // Of the low bits the model asks for, the trimmed ones are missing from the stream: 3
            // bits with a trim of 1 leave 2 to read.
            const int bits = m.flexbits[set] = highPassModel.bits[set], kept = std::max(bits - trim, 0);
            for (int b = 0; b < blocks; b++) {
                int32_t *block = m.highPass[c][b], n = 0;
                m.start[c][b] = in;
                if (m.coded[c] >> b & 1)
                    kroiVLCDecode4x4_JPEGXR_1u32s_C1R(&in.next, &in.buffer, &in.count, 1 << bits, block, 16, set, &n,
                                                      use(decoder));
                // A block has 15 high-pass coefficients, as its first belongs to the low-pass
                // part. The count is added before the encoder below gets n to write to.
                if (n > 15) throw std::runtime_error("damaged high-pass data");
                count[set] += n;
                kroiFLCDecode4x4_JPEGXR_1u32s_C1IR(&in.next, &in.buffer, &in.count, block, 16, kept, 1 << trim, 1);

                uint32_t flexbits[16];
                kroiVLCEncode4x4Flex_JPEGXR_32s1u_C1R(block, 16, set, bits, trim, flexbits, &out.next, &out.buffer,
                                                      &out.count, &n, use(encoder));
                kroiFLCEncode4x4_JPEGXR_32s1u_C1R(block, 16, flexbits, &out.next, &out.buffer, &out.count, kept, trim,
                                                  1);
            }
        }
        highPassModel.update(count, 2, format == YUV_420 ? 4 : format == YUV_422 ? 2 : 1);
    }

    const COLORFORMAT format;
    // Members are initialised in the order of declaration: components needs format, and the code
    // tables further down need components, levels and counts.
    const int trim, components = format == Y_ONLY ? 1 : 3;
    std::vector<uint8_t> data, copy;
    size_t size;
    Position<const uint16_t> in;
    Position<uint8_t> out;
    std::vector<uint32_t> decoder, encoder;

    FlexbitsModel dcModel{{8, 8}}, lowPassModel{{4, 4}}, highPassModel{{0, 0}};
    int lowPassEmpty = 1, lowPassFull = 1;
    struct {
        int ones = -4, zeros = 4, state = 0;
    } codedModel[2];

    const AdaptiveCode levels{{"01", "10", "11", "001", "0001", "00000", "00001"},
                              {"1", "01", "001", "0001", "00001", "000000", "000001"}};
    const AdaptiveCode counts{{"1", "01", "001", "0000", "0001"}, {"1", "000", "001", "010", "011"}};
    AdaptiveCode largeDC{{"10", "001", "00001", "0001", "11", "010", "00000", "011"}};
    AdaptiveCode dcLevels[2] = {levels, levels};
    AdaptiveCode groupCounts = counts;
    AdaptiveCode blockCounts =
        components == 1 ? counts
                        : AdaptiveCode{{"010", "00000", "0010", "00001", "00010", "1", "011", "00011", "0011"},
                                       {"1", "001", "010", "0001", "000001", "011", "00001", "0000000", "0000001"}};
    AdaptiveCode chromaCounts{{"1", "01", "000", "001"}};
};

}  // namespace jpegxr
