// OpenJPEG judges whole pictures of three components, made and read with our functions alone. Each sub-band is a single
// code-block, which keeps the packets simple.
#include <algorithm>
#include <cmath>

#include "openjpeg.h"
#include "testing.h"

namespace {

// Signed samples of 9 bits, from -256 to 255.
constexpr int32_t kPrecision = 9, kHighest = (1 << (kPrecision - 1)) - 1, kLowest = -kHighest - 1;

// The style bits of the file format and ours.
constexpr int kFileStyles = 64;
int32_t styleOf(int fileStyle) {
    // The index in this table is the bit number in the file's style: 5, with bits 0 and 2, becomes
    // kroCbBypass | kroCbTermEachPass.
    const int32_t bits[] = {kroCbBypass,           kroCbResetContexts,    kroCbTermEachPass,
                            kroCbVerticallyCausal, kroCbCheckTermination, kroCbSegmentationSymbol};
    int32_t style = 0;
    for (int i = 0; i < 6; i++)
        if (fileStyle >> i & 1) style |= bits[i];
    return style;
}

// A sub-band and its place in the tile.
struct Band {
    int32_t code;  // 0: LL, 1: LH, 2: HL, 3: HH
    // In samples, within a plane that holds the sub-bands side by side, the low ones towards the
    // upper left.
    int32_t x, y;
    ImageSize size;
    // The most bit planes a coefficient can have; a packet header states how many of them are
    // zero.
    int32_t planes = 0;
    double weight = 0;  // of the lowest plane, for the irreversible wavelet
};

using Resolutions = std::vector<std::vector<Band>>;

// Halves the size level times, rounding up: a width of 13 at level 2 is (13 + 3) >> 2 = 4.
ImageSize atLevel(ImageSize size, int level) {
    const int round = (1 << level) - 1;
    return {(size.width + round) >> level, (size.height + round) >> level};
}

// From the lowest resolution on, as the packets come. quantisation: the body of the codestream's QCD segment.
Resolutions readBands(ImageSize size, int levels, const uint8_t *quantisation) {
    // The first byte has the guard bits in its upper three bits and the quantisation style in the
    // lower five, where 0 means reversible.
    const int guardBits = *quantisation >> 5;
    const bool irreversible = *quantisation++ & 31;
    Resolutions resolutions;
    for (int level = levels; level >= 0; level--) {
        const ImageSize whole = atLevel(size, level), low = atLevel(size, level + 1);
        const int32_t highWidth = whole.width - low.width, highHeight = whole.height - low.height;
        // The order HL, LH, HH is that of both the step sizes and the packets. Low parts round up,
        // so a high part can be one sample smaller.
        std::vector<Band> bands = {{2, low.width, 0, {highWidth, low.height}},
                                   {1, 0, low.height, {low.width, highHeight}},
                                   {3, low.width, low.height, {highWidth, highHeight}}};
        if (level == levels) bands = {{0, 0, 0, whole}};
        resolutions.emplace_back();
        for (Band &band : bands) {
            // A reversible step is one byte with the exponent in its upper five bits; an
            // irreversible one adds 11 bits of mantissa. Shifting the single byte by 8 puts the
            // exponent at bit 11 in both cases.
            int step = *quantisation++ << 8;
            if (irreversible) step |= *quantisation++;
            // With 2 guard bits, a reversible step byte of 0x48 has exponent 9 and gives 2 + 9 - 1
            // = 10 planes.
            band.planes = guardBits + (step >> 11) - 1;
            const int gain = band.code == 0 ? 0 : band.code == 3 ? 2 : 1;
            // The step size is relative to the sub-band's nominal range, which grows by one bit
            // for each high-pass direction. For LL with exponent 9 and mantissa 1024, the weight
            // is 1.5 * 2^(9 + 0 - 9) = 1.5.
            band.weight = std::ldexp(1 + (step & 0x7FF) / 2048.0, kPrecision + gain - (step >> 11));
            // An empty sub-band has no code-block, but its step has been read by now, which keeps
            // the pointer in place for the next one.
            if (band.size.width && band.size.height) resolutions.back().push_back(band);
        }
    }
    return resolutions;
}

// A block with no passes is absent from its packet. The segments are byte lengths, and code holds
// their bytes one after another.
struct Block {
    int32_t planes = 0, passes = 0;
    std::vector<int32_t> segments;
    std::vector<uint8_t> code;
};

// How many passes the segments of a block have.
std::vector<int> passesPerSegment(int passes, int32_t style) {
    std::vector<int> segments;
    for (int done = 0; done < passes; done += segments.back()) {
        int n = passes;
        if (style & kroCbTermEachPass)
            n = 1;
        else if (style & kroCbBypass)
            n = done == 0 ? 10 : done % 3 == 1 ? 2 : 1;
        segments.push_back(std::min(n, passes - done));
    }
    return segments;
}

// A packet has a component's code-blocks of one resolution.
class PacketReader {
  public:
    // Packets follow each other without an index, so read must be called once for each packet, in
    // codestream order.
    explicit PacketReader(const uint8_t *p) : p(p) {}

    // The headers of all blocks come first and their data after, in the same order. The result has
    // one block for each band.
    std::vector<Block> read(const std::vector<Band> &bands, int32_t style) {
        std::vector<Block> blocks(bands.size());
        // Every packet starts on a fresh byte. If its first bit is 0, the packet is empty and all
        // its blocks keep zero passes.
        free = previous = 0;
        if (bit())
            for (size_t i = 0; i < bands.size(); i++) readHeader(blocks[i], bands[i].planes, style);
        // A header may not end in 0xFF; a stuffed byte follows it, which has to be skipped to
        // reach the data.
        if (previous == 0xFF) p++;
        for (Block &block : blocks)
            for (const int32_t length : block.segments) {
                block.code.insert(block.code.end(), p, p + length);
                p += length;
            }
        return blocks;
    }

  private:
    void readHeader(Block &block, int32_t planes, int32_t style) {
        // With one code-block per sub-band and a single layer, the tag trees shrink to a node
        // each: one bit for inclusion, then a 0 for every missing bit plane and a closing 1.
        if (!bit()) return;
        while (!bit()) planes--;
        block.planes = planes;
        block.passes = 1 + bit();
        // Each step reads more bits only if the previous field was full. The bits 1111 00010 give
        // 2, then 3 + 3 = 6, then 6 + 2 = 8 passes.
        if (block.passes == 2 && bit() && (block.passes = 3 + bits(2)) == 6 && (block.passes = 6 + bits(5)) == 37)
            block.passes = 37 + bits(7);
        // The length field starts at 3 bits and grows by one for each 1 read. A segment of n
        // passes adds the whole part of log2(n), so 10 passes add 3 bits.
        int lengthBits = 3;
        while (bit()) lengthBits++;
        for (const int n : passesPerSegment(block.passes, style))
            block.segments.push_back(bits(lengthBits + static_cast<int>(std::log2(n))));
    }
    int bit() {
        if (free == 0) {
            // After 0xFF the top bit of the next byte is stuffing, so only seven bits are read
            // from it.
            free = previous == 0xFF ? 7 : 8;
            previous = *p++;
        }
        return previous >> --free & 1;
    }
    int bits(int count) {
        int v = 0;
        while (count-- > 0) v = 2 * v + bit();
        return v;
    }

    const uint8_t *p;
    // The number of unread bits in the current header byte, and that byte itself.
    int free = 0, previous = 0;
};

class PacketWriter {
  public:
    // Grows with every packet written, so the calls must come in codestream order.
    std::vector<uint8_t> bytes;

    void write(const std::vector<Band> &bands, const std::vector<Block> &blocks, int32_t style) {
        // A new byte, even if the previous packet ended in a partly filled one; free is reset
        // along with it.
        bytes.push_back(0);
        free = 8;
        // Marks the packet as not empty, even if none of its blocks has passes.
        bits(1, 1);
        for (size_t i = 0; i < bands.size(); i++) writeHeader(blocks[i], bands[i].planes, style);
        // The counterpart of the skip in PacketReader::read.
        if (bytes.back() == 0xFF) bytes.push_back(0);
        for (const Block &block : blocks) bytes.insert(bytes.end(), block.code.begin(), block.code.end());
    }

  private:
    void writeHeader(const Block &block, int32_t planes, int32_t style) {
        bits(block.passes > 0, 1);
        if (block.passes == 0) return;
        // As many zeros as there are empty planes, then a 1: with 10 planes in the sub-band and 7
        // in the block, 0001.
        bits(1, planes - block.planes + 1);
        const int n = block.passes;
        // The prefix codes that readHeader undoes. For 8 passes, 0x1E0 + 2 in 9 bits is 1111
        // 00010. The range of each form ends one short of its all-ones value, which leads to the
        // next form.
        n == 1   ? bits(0, 1)
        : n == 2 ? bits(2, 2)
        : n < 6  ? bits(0xC + n - 3, 4)
        : n < 37 ? bits(0x1E0 + n - 6, 9)
                 : bits(0xFF80 + n - 37, 16);
        constexpr int kLengthBits = 16;
        // Thirteen ones and a 0 raise the length field from 3 to 16 bits at once. This wastes a
        // few bits but spares a search for the smallest field.
        bits((2 << (kLengthBits - 3)) - 2, kLengthBits - 2);
        const std::vector<int> passes = passesPerSegment(n, style);
        for (size_t i = 0; i < passes.size(); i++)
            bits(block.segments[i], kLengthBits + static_cast<int>(std::log2(passes[i])));
    }
    void bits(uint32_t v, int count) {
        while (count-- > 0) {
            if (free == 0) {
                // Leaves the top bit of a byte after 0xFF at 0, as PacketReader::bit expects.
                free = bytes.back() == 0xFF ? 7 : 8;
                bytes.push_back(0);
            }
            bytes.back() |= (v >> count & 1) << --free;
        }
    }

    int free = 0;
};

using Plane = std::vector<int32_t>;
using Planes = std::vector<Plane>;

// No more than OpenJPEG allows.
int randomLevels(ImageSize size) {
    // Each level must still have at least two samples to split in either direction: a shorter side
    // of 5 allows up to 2 levels.
    return randomBetween(0, std::min(3, static_cast<int>(std::log2(std::min(size.width, size.height)))));
}

// Smooth and noisy, some of it at the ends of the range.
Planes randomPicture(ImageSize size) {
    Planes planes(3, Plane(size.width * size.height));
    const int noise = randomBetween(0, kHighest);
    for (Plane &plane : planes) {
        const int slope = randomBetween(-20, 20), base = randomBetween(kLowest, kHighest);
        for (int i = 0; i < size.width * size.height; i++)
            plane[i] = std::clamp(base + slope * (i % size.width) + randomBetween(-noise, noise), kLowest, kHighest);
    }
    return planes;
}

// Takes either the reversible or the irreversible functions, which share this signature. The
// planes lie without padding, so the step is four bytes a sample.
void transformComponents(Planes &planes, ImageSize size, decltype(kroiRCTFwd_JPEG2K_32s_P3IR) function) {
    int32_t *const pointers[] = {planes[0].data(), planes[1].data(), planes[2].data()};
    ASSERT_EQ(function(pointers, 4 * size.width, size), kroStatusOk);
}

// Does one level in place on the upper left part that the previous levels left as low-pass, while
// the step stays that of the whole plane. Forward calls must go from level 0 up, inverse calls
// from the highest level down.
void transformTile(Plane &plane, ImageSize size, int level, decltype(kroiWTFwd_B53_JPEG2K_32s_C1IR) function) {
    const ImageSize part = atLevel(size, level);
    const ImageRect rect = {0, 0, part.width, part.height};
    std::vector<uint8_t> buffer(16 * (size.width + size.height) + 256);
    ASSERT_EQ(function(plane.data(), 4 * size.width, &rect, buffer.data()), kroStatusOk);
}

// Decodes a sub-band into its place; samples become whole numbers.
void decode(const Band &band, Block block, int32_t style, Plane &plane, int32_t width) {
    int32_t bufferSize = 0;
    ASSERT_EQ(kroiDecodeGetBufSize_JPEG2K(band.size, &bufferSize), kroStatusOk);
    std::vector<int32_t> buffer(bufferSize / 4);
    // Counted before the padding below, which must not pass for a segment. The block is a copy, so
    // the caller's stays unpadded.
    const auto segments = static_cast<int32_t>(block.segments.size());
    block.segments.push_back(0);  // an empty block has no data otherwise
    block.code.push_back(0);
    int32_t *const dst = &plane[band.y * width + band.x];
    ASSERT_EQ(
        kroiDecodeCodeBlock_JPEG2K_1u32s_C1R(block.code.data(), dst, 4 * width, band.size, band.code, block.planes,
                                             block.passes, block.segments.data(), segments, style | kroCbNoFinalMask,
                                             nullptr, reinterpret_cast<DecodeCBProgrState *>(buffer.data())),
        kroStatusOk);
    for (int y = 0; y < band.size.height; y++)
        for (int x = 0; x < band.size.width; x++) {
            // The decoder returns a sign bit and a magnitude, but the wavelets need two's
            // complement: 0x80000005 becomes -5.
            int32_t &v = dst[y * width + x];
            if (v < 0) v = -(v & INT32_MAX);
        }
}

// cut: only some of the passes, and the bytes that they are said to need.
Block encode(const Band &band, int32_t style, const Plane &plane, int32_t width, bool cut) {
    Plane samples;
    for (int y = 0; y < band.size.height; y++)
        for (int x = 0; x < band.size.width; x++) {
            // The encoder takes sign and magnitude, with the sub-band's highest plane at bit 30.
            // With 10 planes, -3 becomes 3 << 21 with the sign bit set.
            const int32_t v = plane[(band.y + y) * width + band.x + x];
            samples.push_back(
                static_cast<int32_t>(static_cast<uint32_t>(std::abs(v)) << (31 - band.planes) | (v < 0) * 0x80000000));
        }
    EncodeCBState *state;
    EXPECT_EQ(kroiEncodeInitAlloc_JPEG2K(&state, band.size), kroStatusOk);
    Block block;
    block.code.resize(100000);
    // Goes in as the room in the buffer and afterwards serves as the number of bytes used.
    int32_t segments = 0, length = static_cast<int32_t>(block.code.size()), more;
    // Checking the termination in the decoder requires the predictable kind; other styles may end
    // either way.
    const int32_t termination = style & kroCbCheckTermination ? +kroCbTermPredictable : randomBetween(0, 1);
    EXPECT_EQ(kroiEncodeLoadCodeBlock_JPEG2K_32s_C1R(samples.data(), 4 * band.size.width, band.size, state, band.code,
                                                     band.planes, termination, 0, style, &block.planes, &block.passes,
                                                     &segments),
              kroStatusOk);
    // Takes back the shift of the samples. In the example above, the highest set bit is 22, so 23
    // planes less 21 leave 2.
    block.planes -= 31 - band.planes;
    EXPECT_EQ(kroiEncodeStoreBits_JPEG2K_1u(block.code.data(), &length, state, &more), kroStatusOk);
    for (int32_t i = 0; i < segments; i++) {
        uint32_t bytes = 0;
        EXPECT_EQ(kroiEncodeGetTermPassLen_JPEG2K(state, i, &bytes), kroStatusOk);
        block.segments.push_back(static_cast<int32_t>(bytes));
    }
    // One segment then stands for the whole block, so a cut is possible only with styles that do
    // not split the passes.
    if (cut && block.passes) {
        block.passes = randomBetween(1, block.passes);
        EXPECT_EQ(kroiEncodeGetRate_JPEG2K(state, block.passes - 1, &length), kroStatusOk);
        block.segments = {length};
    }
    block.code.resize(length);
    kroiEncodeFree_JPEG2K(state);
    return block;
}

// The places in a codestream that matter here.
struct Places {
    size_t quantisation = 0, tilePart = 0, packets = 0;

    // Walks from marker to marker until 0xFF93, where the data begins. It starts behind the two
    // bytes of the first marker, which has no length. A segment's length counts its own two bytes
    // but not the marker, hence the extra 2.
    explicit Places(const std::vector<uint8_t> &codestream) {
        const auto word = [&](size_t i) { return codestream[i] << 8 | codestream[i + 1]; };
        size_t i = 2;
        for (; word(i) != 0xFF93; i += 2 + word(i + 2)) {
            // The body starts after the marker and the length, two bytes each.
            if (word(i) == 0xFF5C) quantisation = i + 4;
            if (word(i) == 0xFF90) tilePart = i;
        }
        packets = i + 2;
    }
};

}  // namespace

TEST(PicturesPeer, DecodesItsPictures) {
    int unwritten = 0;
    // Each style runs twice, once with the reversible and once with the irreversible transforms.
    for (int i = 0; i < 2 * kFileStyles; i++) {
        const int fileStyle = i / 2;
        const bool irreversible = i % 2;
        const ImageSize size = {randomBetween(1, 64), randomBetween(1, 64)};
        const int levels = randomLevels(size);
        SCOPED_TRACE(testing::Message() << size.width << " x " << size.height << ", " << levels << " levels, style "
                                        << fileStyle << (irreversible ? ", irreversible" : ""));
        openjpeg::File file = openjpeg::encode({0, 0, size.width, size.height, randomPicture(size)}, kPrecision, levels,
                                               irreversible, fileStyle);
        if (file.bytes.empty()) {
            unwritten++;
            continue;
        }
        const Planes expected = openjpeg::decode(file).planes;
        // The comparisons below index three components.
        ASSERT_EQ(expected.size(), 3u);

        const Places places(file.bytes);
        PacketReader packets(&file.bytes[places.packets]);
        Planes planes(3, Plane(size.width * size.height));
        constexpr int kFraction = 10;  // bits, for the irreversible transforms
        // The packets are ordered by resolution and then by component, and the loops must follow
        // that order because the reader has no other guide.
        for (const auto &bands : readBands(size, levels, &file.bytes[places.quantisation]))
            for (Plane &plane : planes) {
                const std::vector<Block> blocks = packets.read(bands, styleOf(fileStyle));
                for (size_t k = 0; k < bands.size(); k++) {
                    const Band &band = bands[k];
                    decode(band, blocks[k], styleOf(fileStyle), plane, size.width);
                    if (!irreversible) continue;
                    for (int y = band.y; y < band.y + band.size.height; y++)
                        for (int x = band.x; x < band.x + band.size.width; x++) {
                            int32_t &v = plane[y * size.width + x];
                            // A quantised value stands for an interval, and its middle is the best
                            // guess; zero stays zero. With a weight of 1.5, 3 becomes 3.5 * 1.5 *
                            // 1024 = 5376.
                            const double middle = v > 0 ? v + 0.5 : v < 0 ? v - 0.5 : 0;
                            v = static_cast<int32_t>(std::lround(std::ldexp(middle * band.weight, kFraction)));
                        }
                }
            }
        // The wavelet must be undone in every plane before the components are mixed back.
        for (Plane &plane : planes)
            for (int level = levels - 1; level >= 0; level--)
                transformTile(plane, size, level,
                              irreversible ? kroiWTInv_D97_JPEG2K_32s_C1IR : kroiWTInv_B53_JPEG2K_32s_C1IR);
        transformComponents(planes, size, irreversible ? kroiICTInv_JPEG2K_32s_P3IR : kroiRCTInv_JPEG2K_32s_P3IR);
        // The reversible path loses nothing, so both decoders must agree to the bit.
        if (!irreversible) ASSERT_EQ(planes, expected);
        for (int k = 0; k < 3; k++)
            for (size_t j = 0; j < planes[k].size() && irreversible; j++)
                ASSERT_NEAR(std::clamp<double>(std::ldexp(planes[k][j], -kFraction), kLowest, kHighest), expected[k][j],
                            0.55);
    }
    // Skipped pictures prove nothing, so fewer than 16 of the 128 may be missing.
    EXPECT_LT(unwritten, kFileStyles / 4);
}

TEST(PicturesPeer, ItDecodesOurs) {
    int unwritten = 0;
    for (int i = 0; i < 2 * kFileStyles; i++) {
        const int fileStyle = i / 2;
        const int32_t style = styleOf(fileStyle);
        // Whole, or cut after some pass, which both decoders must see the same way.
        const bool cut = i % 2 && !(style & (kroCbBypass | kroCbTermEachPass | kroCbCheckTermination));
        const ImageSize size = {randomBetween(1, 64), randomBetween(1, 64)};
        const int levels = randomLevels(size);
        SCOPED_TRACE(testing::Message() << size.width << " x " << size.height << ", " << levels << " levels, style "
                                        << fileStyle << (cut ? ", cut" : ""));
        const Planes picture = randomPicture(size);
        // A codestream of OpenJPEG lends the header.
        openjpeg::File file =
            openjpeg::encode({0, 0, size.width, size.height, picture}, kPrecision, levels, false, fileStyle);
        std::vector<uint8_t> &codestream = file.bytes;
        if (codestream.empty()) {
            unwritten++;
            continue;
        }
        const Places places(codestream);

        Planes planes = picture;
        // Runs the encoding steps in order: components first, then the wavelet from the full size
        // down.
        transformComponents(planes, size, kroiRCTFwd_JPEG2K_32s_P3IR);
        for (Plane &plane : planes)
            for (int level = 0; level < levels; level++)
                transformTile(plane, size, level, kroiWTFwd_B53_JPEG2K_32s_C1IR);
        PacketWriter packets;
        for (const auto &bands : readBands(size, levels, &file.bytes[places.quantisation]))
            for (Plane &plane : planes) {
                std::vector<Block> blocks;
                for (const Band &band : bands) {
                    blocks.push_back(encode(band, style, plane, size.width, cut));
                    // Puts back what our decoder makes of the block, so that planes ends up as our
                    // reconstruction, including the loss from a cut. It must follow encode, which
                    // reads the same place.
                    decode(band, blocks.back(), style, plane, size.width);
                }
                packets.write(bands, blocks, style);
            }
        for (Plane &plane : planes)
            for (int level = levels - 1; level >= 0; level--)
                transformTile(plane, size, level, kroiWTInv_B53_JPEG2K_32s_C1IR);
        transformComponents(planes, size, kroiRCTInv_JPEG2K_32s_P3IR);
        // A cut can push samples beyond the 9-bit range, while a decoded picture stays within it.
        for (Plane &plane : planes)
            for (int32_t &v : plane) v = std::clamp(v, kLowest, kHighest);
        if (!cut) ASSERT_EQ(planes, picture);

        // Keeps the lent headers and drops the packets and the end marker behind them.
        codestream.resize(places.packets);
        codestream.insert(codestream.end(), packets.bytes.begin(), packets.bytes.end());
        // The tile-part's length runs from its marker to the end of the packets, so it is taken
        // before the end marker is added.
        const size_t length = codestream.size() - places.tilePart;
        // The length field lies behind the marker, the segment length and the tile index, two
        // bytes each, with its highest byte first: 300 is stored as 0, 0, 1, 44.
        for (int k = 0; k < 4; k++) codestream[places.tilePart + 6 + k] = static_cast<uint8_t>(length >> (24 - 8 * k));
        codestream.insert(codestream.end(), {0xFF, 0xD9});
        ASSERT_EQ(openjpeg::decode(file).planes, planes);
    }
    EXPECT_LT(unwritten, kFileStyles / 4);
}
