/* A host program in C that knows only the public headers and the library file. With an argument, such as "q2", it
   expects that variant to be chosen: the native build runs it on emulated processors, where an instruction that the
   processor lacks ends the program. Each family of functions is called once. */
#include <kro/kro.h>
#include <stdio.h>
#include <string.h>

static int failures = 0;

static void check(int ok, const char *what) {
    /* The comma ties the count to the if: with a semicolon in its place, passing checks would be
       counted too. */
    if (!ok) printf("failed: %s\n", what), failures++;
}

static void jpegTransforms(void) {
    /* The samples sit at both ends of the range and around 128, where the sign changes: 0 becomes
       -128, 128 becomes 0, 255 becomes 127. Steps count bytes, hence 16 for eight int16_t. */
    const uint8_t src[8] = {0, 1, 127, 128, 129, 200, 254, 255};
    const ImageSize row = {8, 1};
    int16_t shifted[8];
    uint8_t back[8];
    check(kroiSub128_JPEG_8u16s_C1R(src, 8, shifted, 16, row) == kroStatusOk && shifted[0] == -128, "Sub128");
    check(kroiAdd128_JPEG_16s8u_C1R(shifted, 16, back, 8, row) == kroStatusOk && !memcmp(src, back, 8), "Add128");

    uint8_t samples[64], raw[64], decoded[64];
    uint16_t forward[64], inverse[64];
    int16_t block[64];
    /* A flat block has only a DC coefficient: (200 - 128) * 8 = 576, which the table of threes
       quantizes to 192. Back again, 192 * 3 / 8 + 128 = 200, so rounding costs nothing. */
    memset(samples, 200, sizeof samples);
    memset(raw, 3, sizeof raw);
    kroiQuantFwdTableInit_JPEG_8u16u(raw, forward);
    kroiQuantInvTableInit_JPEG_8u16u(raw, inverse);
    kroiDCTQuantFwd8x8LS_JPEG_8u16s_C1R(samples, 8, block, forward);
    kroiDCTQuantInv8x8LS_JPEG_16s8u_C1R(block, decoded, 8, inverse);
    check(block[0] == 192 && !memcmp(samples, decoded, 64), "an 8x8 block");
}

static void jpegEntropy(void) {
    /* 00 for DC size 0, 01 for 1, 10 for 2; AC: 0 for the end of a block, 10 before a 1 or -1. */
    const uint8_t bits[2][16] = {{0, 3}, {1, 1}}, vals[2][3] = {{0, 1, 2}, {0, 1}};
    /* -3 takes 2 bits, so DC becomes 10 and 00; the 1 behind it becomes 10 and 1; 0 ends the
       block. Together that is 10001010, a single byte. */
    const int16_t block[64] = {-3, 1};
    int16_t decoded[64], lastDc = 0, decodedDc = 0;
    int32_t size = 0, position = 0, marker = 0;
    uint8_t coded[8];
    EncodeHuffmanSpec *encoders[2];
    DecodeHuffmanSpec *decoders[2];
    EncodeHuffmanState *encodeState;
    DecodeHuffmanState *decodeState;
    int i;
    for (i = 0; i < 2; i++) {
        kroiEncodeHuffmanSpecInitAlloc_JPEG_8u(bits[i], vals[i], &encoders[i]);
        kroiDecodeHuffmanSpecInitAlloc_JPEG_8u(bits[i], vals[i], &decoders[i]);
    }
    kroiEncodeHuffmanStateInitAlloc_JPEG_8u(&encodeState);
    kroiDecodeHuffmanStateInitAlloc_JPEG_8u(&decodeState);
    /* The first round codes the block; the second, with 1 as its last argument, only ends the
       stream. size carries on from one to the other and is then the length for the decoder. */
    for (i = 0; i < 2; i++)
        check(kroiEncodeHuffman8x8_JPEG_16s1u_C1(block, coded, 8, &size, &lastDc, encoders[0], encoders[1], encodeState,
                                                 i) == kroStatusOk,
              "EncodeHuffman8x8");
    check(kroiDecodeHuffman8x8_JPEG_1u16s_C1(coded, size, &position, decoded, &decodedDc, &marker, decoders[0],
                                             decoders[1], decodeState) == kroStatusOk &&
              !memcmp(block, decoded, sizeof block),
          "DecodeHuffman8x8");
    for (i = 0; i < 2; i++) {
        kroiEncodeHuffmanSpecFree_JPEG_8u(encoders[i]);
        kroiDecodeHuffmanSpecFree_JPEG_8u(decoders[i]);
    }
    kroiEncodeHuffmanStateFree_JPEG_8u(encodeState);
    kroiDecodeHuffmanStateFree_JPEG_8u(decodeState);
}

static void jpegColor(void) {
    const ImageSize size = {64, 2};
    /* Each chroma plane has one row of 32 samples for two rows of 64 pixels: half the size in both
       directions. */
    uint8_t pixels[2 * 64 * 3], back[2 * 64 * 3], y[128], cb[32], cr[32];
    uint8_t *const planes[3] = {y, cb, cr};
    const uint8_t *const sources[3] = {y, cb, cr};
    const int32_t steps[3] = {64, 32, 32};
    int16_t blocks[6][64];
    int16_t *const unit[3] = {blocks[0], blocks[4], blocks[5]};
    memset(pixels, 200, sizeof pixels);
    check(kroiBGRToYCbCr411_JPEG_8u_C3P3R(pixels, 192, planes, steps, size) == kroStatusOk && y[127] == 200 &&
              kroiYCbCr411ToBGR_JPEG_8u_P3C3R(sources, steps, back, 192, size) == kroStatusOk &&
              !memcmp(pixels, back, sizeof back),
          "grey through YCbCr");
    /* A step of 0 bytes is refused, one of 1 lets the rows overlap. */
    check(kroiBGRToYCbCr411LS_MCU_8u16s_C3P3R(pixels, 0, unit) == kroStatusBadStep &&
              kroiBGRToYCbCr411LS_MCU_8u16s_C3P3R(pixels, 1, unit) == kroStatusOk && blocks[3][63] == 72,
          "grey to blocks");
}

static void jpeg2000Wavelets(void) {
    /* The row starts at the odd coordinate 1, so its first sample belongs to the high band. The
       low band 2, 4, 6 comes first in the result. Behind it stand 1 - (2 + 2) / 2 = -1, with the 2
       mirrored at the edge, and two zeros, as 3 and 5 are the means of their neighbours. */
    const ImageRect tile = {1, 0, 6, 1};
    int16_t row[6] = {1, 2, 3, 4, 5, 6};
    const int16_t bands[6] = {2, 4, 6, -1, 0, 0};
    uint8_t buffer[20];
    int32_t size = 0;
    check(kroiWTGetBufSize_B53_JPEG2K_16s_C1IR(&tile, &size) == kroStatusOk && size == sizeof buffer, "GetBufSize");
    check(kroiWTFwd_B53_JPEG2K_16s_C1IR(row, 12, &tile, buffer) == kroStatusOk && !memcmp(row, bands, 12), "WTFwd");
    check(kroiWTInv_B53_JPEG2K_16s_C1IR(row, 12, &tile, buffer) == kroStatusOk && row[0] == 1 && row[5] == 6, "WTInv");
}

static void genericCoders(void) {
    const uint8_t text[11] = {'a', 'b', 'r', 'a', 'c', 'a', 'd', 'a', 'b', 'r', 'a'};
    uint8_t sorted[11], back[11], codes[8] = {0}, work[4 * 11 + 2080];
    int32_t freqs[256] = {0}, lengths[256], index, i, written, rest, room = 11;
    HuffState *encoder, *decoder;
    GITState *git;
    static uint8_t stream[8192];

    /* sorted gets the last letters of the sorted rotations. index tells which rotation is the text
       itself, here the third, and the inverse needs it. */
    krosBWTFwd_SmallBlock_8u(text, sorted, 11, &index, work);
    check(index == 2 && !memcmp(sorted, "rdarcaaaabb", 11), "BWTFwd");
    krosBWTInv_SmallBlock_8u(sorted, back, 11, index, work);
    check(!memcmp(back, text, 11), "BWTInv");

    /* The letters occur 5, 2, 2, 1 and 1 times. An optimal code needs 23 bits for them, hence the
       3 bytes expected below. */
    for (i = 0; i < 11; i++) freqs[text[i]]++;
    krosEncodeHuffInitAlloc_8u(freqs, &encoder);
    /* The code lengths are enough to build the decoder, which gets no frequencies. */
    krosHuffGetLenCodeTable_8u(lengths, encoder);
    krosDecodeHuffInitAlloc_8u(lengths, &decoder);
    krosEncodeHuff_8u(text, 11, codes, &written, encoder);
    krosEncodeHuffFinal_8u(codes + written, &rest, encoder);
    krosDecodeHuff_8u(codes, written + rest, back, &room, decoder);
    check(written + rest == 3 && !memcmp(back, text, 11), "Huffman codes");
    krosHuffFree_8u(encoder);
    krosHuffFree_8u(decoder);

    krosEncodeGITInitAlloc_8u(4096, sizeof stream, &git);
    krosEncodeGIT_8u(text, 11, stream, &written, 1, git);
    /* Freed here because git takes the decoder's state next, and the encoder's would be lost. */
    krosGITFree_8u(git);
    krosDecodeGITInitAlloc_8u(4096, 11, &git);
    check(krosDecodeGIT_8u(stream, written, back, &room, 1, git) == kroStatusOk && !memcmp(back, text, 11), "GIT");
    krosGITFree_8u(git);
}

static void filters(void) {
    uint8_t image[5 * 8] = {0}, smooth[8] = {0};
    const ImageSize pixel = {1, 1};
    /* The one bright pixel has zeros around it, which the filter reads although its region is a
       single pixel. The centre weighs 4/16, so 160 * 4 / 16 = 40 remains. */
    image[2 * 8 + 2] = 160;
    check(kroiFilterGauss_8u_C1R(image + 2 * 8 + 2, 8, smooth, 8, pixel, kroMask3x3) == kroStatusOk && smooth[0] == 40,
          "a filter");
    /* Works in place on row 1, column 1, whose 3x3 neighbourhood has the bright pixel at its
       corner. */
    check(kroiDilate3x3_8u_C1IR(image + 1 * 8 + 1, 8, pixel) == kroStatusOk && image[1 * 8 + 1] == 160, "dilation");
}

static void resize(void) {
    /* The whole image shrinks to one pixel, the mean: (0 + 100 + 100 + 200) / 4 = 100. */
    const uint8_t src[4] = {0, 100, 100, 200};
    const ImageSize size = {2, 2};
    const ImageRect from = {0, 0, 2, 2}, to = {0, 0, 1, 1};
    uint8_t mean = 0, buffer[1024];
    int32_t bytes = 0;
    check(kroiResizeGetBufSize(from, to, 1, kroInterSuper, &bytes) == kroStatusOk && bytes <= 1024, "a work buffer");
    check(kroiResizeSqrPixel_8u_C1R(src, size, 2, from, &mean, 1, to, 0.5, 0.5, 0, 0, kroInterSuper, buffer) ==
                  kroStatusOk &&
              mean == 100,
          "a resized image");
}

static void rotation(void) {
    const uint8_t image[] = {10, 20, 30, 40, 50, 60, 70, 80, 90};
    const ImageSize size = {3, 3};
    const ImageRect all = {0, 0, 3, 3};
    const double identity[] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
    uint8_t turned[9] = {0}, copy[9];
    /* Turned about (1, 1), the centre keeps its place at any angle, so turned[4] is still 50. */
    check(kroiRotateCenter_8u_C1R(image, size, 3, all, turned, 3, all, 45, 1, 1, kroInterLinear) == kroStatusOk &&
              turned[4] == 50,
          "rotation");
    check(kroiWarpPerspective_8u_C1R(image, size, 3, all, copy, 3, all, identity, kroInterLinear) == kroStatusOk &&
              !memcmp(image, copy, sizeof copy),
          "perspective");
}

static void jpeg2000CodeBlocks(void) {
    const ImageSize size = {8, 4}, pixel = {1, 1};
    int32_t src[32], dst[32], work[512], planes, passes, segments, length = 200, more;
    uint8_t code[200];
    double distortion;
    float red = 1, green = 1, blue = 1;
    float *const components[3] = {&red, &green, &blue};
    EncodeCBState *state;
    for (int i = 0; i < 32; i++) src[i] = i * i;
    check(kroiEncodeInitAlloc_JPEG2K(&state, size) == kroStatusOk, "a code-block encoder");
    kroiEncodeLoadCodeBlock_JPEG2K_32s_C1R(src, 32, size, state, 0, 31, 0, 0, 0, &planes, &passes, &segments);
    kroiEncodeStoreBits_JPEG2K_1u(code, &length, state, &more);
    check(kroiEncodeGetDist_JPEG2K(state, passes - 1, &distortion) == kroStatusOk && distortion > 0, "its distortion");
    kroiEncodeFree_JPEG2K(state);
    kroiDecodeCodeBlock_JPEG2K_1u32s_C1R(code, dst, 32, size, 0, planes, passes, &length, segments, 0, 0,
                                         (DecodeCBProgrState *)work);
    check(!memcmp(src, dst, sizeof src), "a decoded code-block");
    /* With equal components the luma weights add up to 1 and the chroma weights cancel out, so in
       place red becomes 1 and green about 0. */
    check(kroiICTFwd_JPEG2K_32f_P3IR(components, 4, pixel) == kroStatusOk && red == 1 && green < 1e-4, "ICTFwd");
}

static void jpegXr(void) {
    uint32_t encoder[445], decoder[445], buffer = 0, bits = 0;
    uint8_t stream[128] = {0}, *end = stream;
    const uint16_t *start = (const uint16_t *)stream;
    /* decoded holds the first coefficient in advance: the coder leaves it out, yet the comparison
       covers all 16. */
    int16_t block[16] = {100, 100, 100, 100}, decoded[16] = {100};
    const ImageSize size = {4, 4};
    int32_t scan, count;

    check(kroiPCTFwd_JPEGXR_16s_C1IR(block, 8, size) == kroStatusOk && block[0] == 100, "PCTFwd");
    kroiVLCInit_JPEGXR((VLCState *)encoder);
    for (scan = 0; scan < 3; scan++) kroiVLCScanReset_JPEGXR((VLCState *)encoder, scan);
    /* The tables adapt while they code, so the decoder must start from the state that the encoder
       had before its block. */
    memcpy(decoder, encoder, sizeof decoder);
    kroiVLCEncode4x4_JPEGXR_16s1u_C1R(block, 8, 0, 0, &end, &buffer, &bits, &count, (VLCState *)encoder);
    /* The encoder's last bits stand at the top of buffer and go out highest byte first. The
       decoder then starts with buffer and bits empty. */
    end[0] = (uint8_t)(buffer >> 24), end[1] = (uint8_t)(buffer >> 16);
    buffer = bits = 0;
    kroiVLCDecode4x4_JPEGXR_1u16s_C1R(&start, &buffer, &bits, 1, decoded, 8, 0, &count, (VLCState *)decoder);
    check(!memcmp(decoded, block, sizeof block), "VLCDecode4x4");
    check(kroiPCTInv_JPEGXR_16s_C1IR(block, 8, size) == kroStatusOk && block[3] == 100 && !block[4], "PCTInv");
}

static void dv(void) {
    uint8_t segment[400] = {0};
    int16_t blocks[30 * 64] = {0};
    uint32_t info[30], zeros;
    const int32_t codes[] = {9, 0, 0, 0, 0, 2, 0, 0, 1, 1, 0, -1, 0, 0, 0, 0, 0, 0}; /* 000 and 001 */
    uint32_t scans[128];
    DVHuffmanTable *table;
    for (int i = 0; i < 128; i++) scans[i] = i % 64;
    check(kroiInitAllocHuffmanTable_DV_32u(codes, codes, &table) == kroStatusOk, "a table of DV codes");
    /* The first block has 14 bytes. Behind 12 bits for DC, mode and class there is room for 33
       codes of 000, each for one coefficient other than zero, which leaves 64 - 33 = 31 zeros. */
    kroiHuffmanDecodeSegment_DV_8u16s(segment, scans, table, blocks, info);
    kroiFreeHuffmanTable_DV_32u(table);
    check(kroiCountZeros8x8_16s_C1(blocks, &zeros) == kroStatusOk && zeros == 31, "a DV segment");
    check(kroiDCT2x4x8Inv_16s_C1I(blocks) == kroStatusOk, "the 2-4-8 transform");
}

static void deflate(void) {
    /* Long enough for each way to compute the checksum */
    static const char text[] = "deflate deflate deflate deflate deflate deflate deflate deflate deflate";
    const uint8_t *src = (const uint8_t *)text;
    /* 50 slots are enough for 72 bytes, terminator included, because nearly all that follows the
       first eight repeats at a distance of 8. */
    int32_t left = sizeof text, slots = 50, count, room = 50, size, textRoom = sizeof text;
    LZ77Pair pairs[50], *end = pairs;
    const LZ77Pair *block = pairs;
    uint8_t stream[50], back[sizeof text], *dst = stream, *backEnd = back;
    LZ77State *encoder, *decoder;
    krosEncodeLZ77InitAlloc_8u(2, kroChecksumCrc32, &encoder);
    /* The call moves end on by the pairs it writes, so end - pairs counts them; dst later gives
       the length of the stream likewise. */
    krosEncodeLZ77_8u(&src, &left, &end, &slots, kroFlushFinish, encoder);
    krosEncodeLZ77SetStatus_8u(kroLZ77Coding, encoder);
    count = (int32_t)(end - pairs);
    check(krosEncodeLZ77FixedHuff_8u(&block, &count, &dst, &room, kroFlushFinish, encoder) == kroStatusStreamEnd,
          "deflate");
    krosLZ77Free_8u(encoder);

    krosDecodeLZ77InitAlloc_8u(0, &decoder);
    src = stream;
    size = (int32_t)(dst - stream);
    /* src has to arrive at dst: the decoder must use up all that the encoder wrote. */
    check(krosDecodeLZ77FixedHuffFull_8u(&src, &size, &backEnd, &textRoom, 0, decoder) == kroStatusStreamEnd &&
              src == dst && !memcmp(back, text, sizeof text),
          "inflate");
    krosLZ77Free_8u(decoder);
}

static void pixels16(void) {
    const uint16_t white[4] = {0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF};
    uint16_t back[4];
    uint8_t y[4], cb, cr;
    uint8_t *planes[3] = {y, &cb, &cr};
    const int32_t steps[3] = {2, 1, 1};
    const ImageSize size = {2, 2};
    /* White is 31, 63, 31, widened to 248, 252, 248 with the low bits left at 0, so luma is 231
       instead of 235. */
    check(kroiBGR565ToYCbCr420_16u8u_C3P3R(white, 4, planes, steps, size) == kroStatusOk && y[3] == 231 && cb == 126,
          "BGR565ToYCbCr420");
    /* The way back gives 30, 63, 30, which is 0xF7FE: white does not survive the round trip. */
    check(kroiYCbCr420ToBGR565_8u16u_P3C3R((const uint8_t *const *)planes, steps, back, 4, size) == kroStatusOk &&
              back[3] == 0xF7FE,
          "YCbCr420ToBGR565");
}

static void channels(void) {
    /* The extremes of int16_t: -32768 / 32768 is exactly -1 and 32767 / 32768 stays below 1, so
       both return unchanged. */
    const int16_t left[2] = {-32768, 1}, right[2] = {32767, 2};
    const int16_t *const planes[2] = {left, right};
    int16_t all[4], back[4];
    float scaled[2][2];
    float *const scaledPlanes[2] = {scaled[0], scaled[1]};
    check(krosInterleave_16s(planes, 2, 2, all) >= 0 && all[1] == 32767 && all[2] == 1, "Interleave");
    check(krosSplitScaled_16s32f_D2L(all, scaledPlanes, 2, 2) == kroStatusOk && scaled[0][0] == -1, "SplitScaled");
    check(krosJoinScaled_32f16s_D2L((const float *const *)scaledPlanes, 2, 2, back) == kroStatusOk &&
              !memcmp(all, back, sizeof all),
          "JoinScaled");
}

static void linearEquations(void) {
    /* The rows say x1 = 5 and 2 * x0 = 6. The 0 in the corner can't be a pivot, so row 1 comes
       first and index[0] is 1. */
    const double a[4] = {0, 1, 2, 0}, b[2] = {5, 6};
    double lu[4], x[2];
    int32_t index[2];
    check(kromLUDecomp_m_64f(a, 16, 8, index, lu, 16, 8, 2) == kroStatusOk && index[0] == 1, "LUDecomp");
    check(kromLUBackSubst_mv_64f(lu, 16, 8, index, b, 8, x, 8, 2) == kroStatusOk && x[0] == 3 && x[1] == 5,
          "LUBackSubst");
}

int main(int argc, char **argv) {
    const LibVersionRecord *version = krojGetLibVersion();
    printf("%s, %s\n", krodcGetLibVersion()->name, version->name);
    check(argc < 2 || !strcmp(version->targetCode, argv[1]), "the expected variant");

    jpegTransforms();
    jpegEntropy();
    jpegColor();
    jpeg2000Wavelets();
    jpeg2000CodeBlocks();
    jpegXr();
    genericCoders();
    pixels16();
    channels();
    linearEquations();
    filters();
    resize();
    rotation();
    dv();
    deflate();
    /* Not the count itself, of which many systems keep only the low 8 bits: 256 failures would
       look like success. */
    return failures != 0;
}
