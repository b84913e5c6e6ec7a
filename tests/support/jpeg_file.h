// JPEG files of quantised coefficients: what the library leaves to its callers, the headers and the order of the
// blocks. Tests and benchmarks read and write whole files with it.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <vector>

#include "kro/kro.h"

// One pass over the coefficients. `components` holds indices into JpegFile::components, not the
// ids of the file. Ss to Se is the band in zigzag order. Ah is 0 in a first pass, and a refining
// pass goes from bit Ah down to bit Al.
struct JpegScan {
    std::vector<int> components;
    int Ss, Se, Ah, Al;
};

// For three components, all of it or several parts.
inline const std::vector<JpegScan> kBaselineScans = {{{2}, 0, 63, 0, 0}, {{0, 1}, 0, 63, 0, 0}};
// The order matters: a band is sent once with Ah = 0 and then refined bit by bit, each Ah being
// the Al before it. The AC of component 0 goes 3, 2, 1, 0 and the DC 2, 1, 0. Scans of AC have one
// component each, as JPEG demands.
inline const std::vector<JpegScan> kProgressiveScans = {
    {{0, 1, 2}, 0, 0, 0, 2}, {{1}, 1, 63, 0, 1}, {{2}, 1, 63, 0, 0},      {{0}, 1, 9, 0, 3},
    {{0}, 10, 63, 0, 3},     {{0}, 1, 63, 3, 2}, {{0, 1, 2}, 0, 0, 2, 1}, {{0}, 1, 63, 2, 1},
    {{0}, 1, 63, 1, 0},      {{1}, 1, 63, 1, 0}, {{0, 1, 2}, 0, 0, 1, 0}};

// A table in the form of the file, bits[i] being the number of codes of length i + 1, along with
// the records made from it. It holds nothing usable until read() or countScan() has filled it.
struct HuffmanTable {
    uint8_t bits[16], vals[256];
    std::vector<int32_t> decode, encode;

    int count() const {
        int n = 0;
        for (const int i : bits) n += i;
        return n;
    }

    // The lists of a DHT segment; returns their end.
    const uint8_t *read(const uint8_t *p) {
        std::memcpy(bits, p, 16);
        // count() adds up the lengths just copied, so `bits` has to come first.
        std::memcpy(vals, p + 16, count());
        build();
        return p + 16 + count();
    }
    void write(std::vector<uint8_t> &segment) const {
        segment.insert(segment.end(), bits, bits + 16);
        segment.insert(segment.end(), vals, vals + count());
    }

    // The records that the coders read.
    void build() {
        // The sizes are in bytes, hence the division: 411 and 256 elements. Vectors of int32_t
        // give the records storage aligned to 4 bytes. decoder() and encoder() point into them, so
        // they are of use only after this.
        decode.resize(1644 / 4);
        encode.resize(1024 / 4);
        kroiDecodeHuffmanSpecInit_JPEG_8u(bits, vals, decoder());
        kroiEncodeHuffmanSpecInit_JPEG_8u(bits, vals, encoder());
    }
    DecodeHuffmanSpec *decoder() { return reinterpret_cast<DecodeHuffmanSpec *>(decode.data()); }
    EncodeHuffmanSpec *encoder() { return reinterpret_cast<EncodeHuffmanSpec *>(encode.data()); }
};

// read() fills the first four members by position, so their order must stay. h and v are the
// sampling factors.
struct JpegComponent {
    int id, h, v, quantTable;
    int dcTable = 0, acTable = 0;
    // The DC value the next block is predicted from. forEachBlock() resets it at the start of a
    // scan and at each restart.
    int16_t lastDc = 0;
    int width, height, stride;  // in blocks; the stride has those that fill up the MCUs
    // The memory comes from calloc, hence std::free as the deleter.
    std::unique_ptr<int16_t[], void (*)(void *)> coeffs{nullptr, std::free};
};

class JpegFile {
  public:
    int frame = 0xC0;  // the marker: baseline, or 0xC2 for progressive
    int width = 0, height = 0, restartInterval = 0;
    std::vector<uint8_t> quantTables;  // as in the file, with their ids
    std::vector<JpegComponent> components;
    HuffmanTable tables[2][4];  // DC, AC

    // Works out the sizes in blocks and gives each component fresh coefficients, all zero,
    // dropping earlier ones. Call it once width, height and components are set, before
    // coefficients are filled in or scans are coded.
    void layOut() {
        hMax = vMax = 1;
        for (const JpegComponent &c : components) hMax = std::max(hMax, c.h), vMax = std::max(vMax, c.v);
        // Rounds up to whole MCUs: a width of 100 with hMax = 2 gives 115 / 16 = 7.
        mcusWide = (width + 8 * hMax - 1) / (8 * hMax);
        mcusHigh = (height + 8 * vMax - 1) / (8 * vMax);
        for (JpegComponent &c : components) {
            // The blocks that hold picture: for a width of 100 and hMax = 2, a component with h =
            // 2 has 215 / 16 = 13, while its stride is 7 * 2 = 14.
            c.width = (width * c.h + 8 * hMax - 1) / (8 * hMax);
            c.height = (height * c.v + 8 * vMax - 1) / (8 * vMax);
            c.stride = mcusWide * c.h;
            // 128 bytes are the 64 coefficients of a block. The zeros matter to progressive files,
            // whose scans each fill in only a part.
            c.coeffs.reset(static_cast<int16_t *>(std::calloc(c.stride * mcusHigh * c.v, 128)));
        }
    }

    // Calls code(component, coefficients) for the blocks of a scan and restart(n) between its intervals, until one
    // fails.
    template <class Code, class Restart>
    KroStatus forEachBlock(const JpegScan &scan, Code code, Restart restart) {
        // A scan of one component is not interleaved: its MCU is a single block, and the blocks
        // that only fill up the MCUs are left out, so 13 in a row and not 14 in the example of
        // layOut().
        const bool alone = scan.components.size() == 1;
        JpegComponent &first = components[scan.components[0]];
        const int wide = alone ? first.width : mcusWide, high = alone ? first.height : mcusHigh;
        for (JpegComponent &c : components) c.lastDc = 0;
        for (int mcu = 0, x = 0, y = 0; mcu < wide * high; mcu++) {
            KroStatus status = 0;
            // A restart comes before an MCU, never before the first nor after the last. The
            // intervals are numbered from 0.
            if (restartInterval && mcu && mcu % restartInterval == 0) {
                status = restart(mcu / restartInterval - 1);
                for (JpegComponent &c : components) c.lastDc = 0;
            }
            for (const int i : scan.components) {
                JpegComponent &c = components[i];
                const int h = alone ? 1 : c.h, v = alone ? 1 : c.v;
                for (int by = y * v; by < y * v + v; by++)
                    for (int bx = x * h; bx < x * h + h && status >= 0; bx++)
                        status = code(c, &c.coeffs[64 * (by * c.stride + bx)]);
            }
            // After a failure the loops above make no more calls to `code`. A positive status does
            // not stop the scan and is not passed on.
            if (status < 0) return status;
            if (++x == wide) x = 0, y++;
        }
        return 0;
    }

    // Decodes the coefficients of a scan, with *pos at its first coded byte. On success *pos is
    // left at the marker that follows, where read() goes on.
    KroStatus decodeScan(const JpegScan &s, const uint8_t *src, int32_t length, int32_t *pos) {
        // `marker` is shared by the block decoders and findMarker(): a decoder that runs into a
        // marker leaves it here.
        int32_t marker = 0, words[6] = {};
        auto *state = reinterpret_cast<DecodeHuffmanState *>(words);
        const auto code = [&](JpegComponent &c, int16_t *block) {
            DecodeHuffmanSpec *dc = tables[0][c.dcTable].decoder(), *ac = tables[1][c.acTable].decoder();
            // A sequential file has one decoder for whole blocks. A progressive one has four,
            // chosen by DC or AC and by first or refining pass.
            if (frame != 0xC2)
                return kroiDecodeHuffman8x8_JPEG_1u16s_C1(src, length, pos, block, &c.lastDc, &marker, dc, ac, state);
            if (s.Ss == 0 && s.Ah == 0)
                return kroiDecodeHuffman8x8_DCFirst_JPEG_1u16s_C1(src, length, pos, block, &c.lastDc, &marker, s.Al, dc,
                                                                  state);
            if (s.Ss == 0)
                return kroiDecodeHuffman8x8_DCRefine_JPEG_1u16s_C1(src, length, pos, block, &marker, s.Al, state);
            return (s.Ah ? kroiDecodeHuffman8x8_ACRefine_JPEG_1u16s_C1 : kroiDecodeHuffman8x8_ACFirst_JPEG_1u16s_C1)(
                src, length, pos, block, &marker, s.Ss, s.Se, s.Al, ac, state);
        };
        // A marker that no call has met stands at the position.
        const auto findMarker = [&] {
            // FF 00 is a coded byte FF and no marker: it sets `marker` to 0 and the search goes
            // on. Of several FF in a row only the last counts. The position ends up behind the
            // marker.
            while (!marker && *pos + 1 < length)
                if (src[(*pos)++] == 0xFF && src[*pos] != 0xFF) marker = src[*pos], ++*pos;
            return marker;
        };
        const KroStatus status = forEachBlock(s, code, [&](int n) {
            // The restart markers D0 to D7 take turns, so the interval numbered 8 ends with D0
            // again. Any other marker here is an error.
            if (findMarker() != 0xD0 + n % 8) return kroStatusError + 0;
            // Without this the decoder would still see the old marker. The new state also drops
            // bits left over from the interval before.
            marker = 0;
            return kroiDecodeHuffmanStateInit_JPEG_8u(state);
        });
        // Steps back over the two bytes of the marker, so that read() finds it as the start of the
        // next segment.
        if (status == 0 && findMarker()) *pos -= 2;
        return status;
    }

    // Reads a whole file. Its headers are taken as good.
    KroStatus read(const std::vector<uint8_t> &file) {
        quantTables.clear();
        components.clear();
        const uint8_t *src = file.data();
        const int32_t length = file.size();
        for (int32_t pos = 2; pos + 4 <= length;) {
            // A segment is FF, the marker and two bytes of length that count themselves but not
            // the marker. `p` is its content and `end` the byte after it.
            const uint8_t marker = src[pos + 1], *p = src + pos + 4,
                          *end = src + pos + 2 + (src[pos + 2] << 8 | src[pos + 3]);
            if (marker == 0xD9) break;
            // For a scan this is the first coded byte, and decodeScan() moves it on from there.
            pos = end - src;
            if (marker == 0xDB) quantTables.insert(quantTables.end(), p, end);
            if (marker == 0xDD) restartInterval = p[0] << 8 | p[1];
            if (marker == 0xC0 || marker == 0xC1 || marker == 0xC2) {
                frame = marker;
                height = p[1] << 8 | p[2];
                width = p[3] << 8 | p[4];
                // Skips the precision, the size and the number of components. In the second byte h
                // is the high half and v the low one: 0x21 is h = 2, v = 1.
                for (p += 6; p < end; p += 3) components.push_back({p[0], p[1] >> 4, p[1] & 15, p[2]});
                layOut();
            }
            while (marker == 0xC4 && p < end) p = tables[*p >> 4][*p & 3].read(p + 1);
            if (marker != 0xDA) continue;
            JpegScan scan{};
            for (int n = *p++; n > 0; n--, p += 2)
                for (size_t i = 0; i < components.size(); i++)
                    if (components[i].id == p[0]) {
                        components[i].dcTable = p[1] >> 4;
                        components[i].acTable = p[1] & 3;
                        // The file names components by id, while the rest of the class uses their
                        // index.
                        scan.components.push_back(i);
                    }
            scan.Ss = p[0], scan.Se = p[1], scan.Ah = p[2] >> 4, scan.Al = p[2] & 15;
            const KroStatus status = decodeScan(scan, src, length, &pos);
            if (status < 0) return status;
        }
        return 0;
    }

    // Makes the tables that fit the scan.
    KroStatus countScan(const JpegScan &s) {
        // By class (DC, AC), table number and symbol.
        uint32_t counts[2][4][256] = {};
        std::vector<int32_t> words(1048 / 4);
        auto *state = reinterpret_cast<EncodeHuffmanState *>(words.data());
        const auto count =
            s.Ah ? kroiGetHuffmanStatistics8x8_ACRefine_JPEG_16s_C1 : kroiGetHuffmanStatistics8x8_ACFirst_JPEG_16s_C1;
        // The final flush has no block and so no component to tell its table. AC scans have only
        // one component, so the table of the last block is the right one.
        uint32_t *lastCounts = nullptr;
        // A run of blocks without further coefficients can still be pending in the state. It must
        // be counted at each restart and at the end, just where encodeScan() writes it.
        const auto flush = [&](int) { return s.Ss ? count(nullptr, lastCounts, 0, 0, 0, state, 1) : 0; };
        const auto code = [&](JpegComponent &c, const int16_t *block) {
            uint32_t *dc = counts[0][c.dcTable], *ac = lastCounts = counts[1][c.acTable];
            if (frame != 0xC2) return kroiGetHuffmanStatistics8x8_JPEG_16s_C1(block, dc, ac, &c.lastDc);
            if (s.Ss) return count(block, ac, s.Ss, s.Se, s.Al, state, 0);
            // Refining DC sends plain bits without Huffman codes, so there is nothing to count.
            return s.Ah ? 0 : kroiGetHuffmanStatistics8x8_DCFirst_JPEG_16s_C1(block, dc, &c.lastDc, s.Al);
        };
        KroStatus status = forEachBlock(s, code, flush);
        if (status == 0) status = flush(0);
        // All eight tables are made anew, also those the scan does not use, whose counts are zero.
        // What an earlier scan had is lost, so a scan must be encoded before the next is counted.
        for (int i = 0; i < 8 && status == 0; i++) {
            HuffmanTable &t = tables[i / 4][i % 4];
            status = kroiEncodeHuffmanRawTableInit_JPEG_8u(counts[i / 4][i % 4], t.bits, t.vals);
            t.build();
        }
        return status;
    }

    // Needs the tables that countScan() made for the same scan, as it visits the same blocks and
    // restarts in the same order.
    KroStatus encodeScan(const JpegScan &s, uint8_t *dst, int32_t length, int32_t *pos) {
        std::vector<int32_t> words(1048 / 4);
        auto *state = reinterpret_cast<EncodeHuffmanState *>(words.data());
        const auto encode =
            s.Ah ? kroiEncodeHuffman8x8_ACRefine_JPEG_16s1u_C1 : kroiEncodeHuffman8x8_ACFirst_JPEG_16s1u_C1;
        const EncodeHuffmanSpec *lastAc = nullptr;
        const auto code = [&](JpegComponent &c, const int16_t *block) {
            const EncodeHuffmanSpec *dc = tables[0][c.dcTable].encoder(), *ac = lastAc = tables[1][c.acTable].encoder();
            if (frame != 0xC2)
                return kroiEncodeHuffman8x8_JPEG_16s1u_C1(block, dst, length, pos, &c.lastDc, dc, ac, state, 0);
            if (s.Ss) return encode(block, dst, length, pos, s.Ss, s.Se, s.Al, ac, state, 0);
            return s.Ah ? kroiEncodeHuffman8x8_DCRefine_JPEG_16s1u_C1(block, dst, length, pos, s.Al, state, 0)
                        : kroiEncodeHuffman8x8_DCFirst_JPEG_16s1u_C1(block, dst, length, pos, &c.lastDc, s.Al, dc,
                                                                     state, 0);
        };
        const auto flush = [&] {
            // An AC scan may have a run pending, which needs the AC table. Otherwise only leftover
            // bits remain, and the function for refining DC writes them, in sequential files too.
            if (s.Ss) return encode(nullptr, dst, length, pos, 0, 0, 0, lastAc, state, 1);
            return kroiEncodeHuffman8x8_DCRefine_JPEG_16s1u_C1(nullptr, dst, length, pos, 0, state, 1);
        };
        const KroStatus status = forEachBlock(s, code, [&](int n) {
            // The bits of the interval must be out before the marker, which starts on a whole
            // byte.
            const KroStatus status = flush();
            dst[(*pos)++] = 0xFF;
            dst[(*pos)++] = 0xD0 + n % 8;
            return status;
        });
        return status ? status : flush();
    }

    // Writes a file of these scans, each with its best tables.
    KroStatus write(const std::vector<JpegScan> &scans, std::vector<uint8_t> &file) {
        const auto put = [&](int marker, const std::vector<uint8_t> &content) {
            // The length counts its own two bytes: a restart interval, with 2 bytes of content,
            // has length 4.
            const int size = content.size() + 2;
            file.insert(file.end(), {0xFF, uint8_t(marker), uint8_t(size >> 8), uint8_t(size)});
            file.insert(file.end(), content.begin(), content.end());
        };
        const auto byte = [](int v) { return static_cast<uint8_t>(v); };
        file = {0xFF, 0xD8};
        put(0xDB, quantTables);
        std::vector<uint8_t> header = {8,           byte(height >> 8),      byte(height), byte(width >> 8),
                                       byte(width), byte(components.size())};
        for (const JpegComponent &c : components)
            header.insert(header.end(), {byte(c.id), byte(c.h << 4 | c.v), byte(c.quantTable)});
        put(frame, header);
        if (restartInterval) put(0xDD, {byte(restartInterval >> 8), byte(restartInterval)});
        for (const JpegScan &scan : scans) {
            KroStatus status = countScan(scan);
            if (status) return status;
            header = {byte(scan.components.size())};
            for (const int i : scan.components)
                header.insert(header.end(),
                              {byte(components[i].id), byte(components[i].dcTable << 4 | components[i].acTable)});
            for (int i = 0; i < 8; i++) {
                std::vector<uint8_t> table = {byte(i / 4 << 4 | i % 4)};
                tables[i / 4][i % 4].write(table);
                // 17 bytes are the table's number and 16 zero counts, so a table without symbols
                // is not written.
                if (table.size() > 17) put(0xC4, table);
            }
            header.insert(header.end(), {byte(scan.Ss), byte(scan.Se), byte(scan.Ah << 4 | scan.Al)});
            put(0xDA, header);
            int32_t pos = file.size();
            // Makes room first, 10 being the most blocks JPEG allows in an interleaved MCU: 7 by 7
            // MCUs get 500 * 492 = 246000 bytes. The file is cut to what was used afterwards.
            file.resize(pos + 500 * (2 + mcusWide * mcusHigh * size_t{10}));
            status = encodeScan(scan, file.data(), file.size(), &pos);
            if (status) return status;
            file.resize(pos);
        }
        file.insert(file.end(), {0xFF, 0xD9});
        return 0;
    }

  private:
    // Set by layOut() alone and without a value before it. forEachBlock() and write() rely on
    // them.
    int hMax, vMax, mcusWide, mcusHigh;
};
