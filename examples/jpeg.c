/* Turns a picture into a JPEG file and back: jpeg PICTURE.ppm PICTURE.jpg BACK.ppm. Baseline coding, one chroma sample
   for four pixels, tables made for the picture. */
#include <errno.h>
#include <kro/jpeg.h>
#include <math.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

/* A unit of 16x16 pixels has four blocks of Y, one of Cb and one of Cr. */
enum { kUnit = 16, kBlocks = 6 };

/* Holds one picture both as pixels and as coefficients, in whole units. main reads a PPM into it,
   encode turns the pixels into quantised blocks and writes them with Huffman tables counted from
   these blocks, and decode fills a second Picture from the file, whose difference from the first
   gives the PSNR. makeRoom needs width and height and has to run before stepOf and unitAt are
   used. */
typedef struct {
    int width, height; /* of the picture */
    int columns, rows; /* of units, which cover it */
    uint8_t *pixels;   /* R, G, B of whole units */
    int16_t (*blocks)[64];
} Picture;

/* The standard's example tables, in zigzag order. */
static const uint8_t kQuantisation[2][64] = {
    {16, 11,  12, 14, 12, 10, 16,  14,  13,  14, 18, 17,  16,  19,  24,  40,  26, 24,  22,  22, 24, 49,
     35, 37,  29, 40, 58, 51, 61,  60,  57,  51, 56, 55,  64,  72,  92,  78,  64, 68,  87,  69, 55, 56,
     80, 109, 81, 87, 95, 98, 103, 104, 103, 62, 77, 113, 121, 112, 100, 120, 92, 101, 103, 99},
    {17, 18, 18, 24, 21, 24, 47, 26, 26, 47, 99, 66, 56, 66, 99, 99, 99, 99, 99, 99, 99, 99,
     99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99,
     99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99}};

static void fail(const char *name, const char *reason) {
    fprintf(stderr, "%s: %s\n", name, reason);
    exit(1);
}

static FILE *openFile(const char *name, const char *mode) {
    FILE *f = fopen(name, mode);
    if (!f) fail(name, strerror(errno));
    return f;
}

/* What was written is only safe once the file is closed. */
static void closeWritten(FILE *f, const char *name) {
    /* The error flag has to be read first, since the stream is gone after fclose, which may itself
       fail while writing the rest. */
    const int failed = ferror(f);
    if (fclose(f) || failed) fail(name, "can't write all of it");
}

static void makeRoom(Picture *p) {
    /* Rounds up to whole units: a width of 100 gives (100 + 15) / 16 = 7 columns, or 112 pixels. */
    p->columns = (p->width + kUnit - 1) / kUnit;
    p->rows = (p->height + kUnit - 1) / kUnit;
    p->pixels = calloc((size_t)p->columns * p->rows, kUnit * kUnit * 3);
    p->blocks = calloc((size_t)p->columns * p->rows, kBlocks * sizeof *p->blocks);
    if (!p->pixels || !p->blocks) fail("the picture", "too large for the memory");
}

static void freeRoom(Picture *p) {
    free(p->pixels);
    free(p->blocks);
}

static int stepOf(const Picture *p) { return p->columns * kUnit * 3; }
static uint8_t *unitAt(const Picture *p, int i) {
    /* Units count from left to right, then downwards. With 7 columns the step is 336 bytes, and
       unit 9 lies in row 1, column 2, at 1 * 16 * 336 + 2 * 48 = 5472. */
    return p->pixels + (size_t)(i / p->columns) * kUnit * stepOf(p) + i % p->columns * kUnit * 3;
}

/* The chroma table and codes serve the last two blocks of a unit; each component has a DC prediction of its own. */
static int tableOf(int block) { return block >= 4; }
static int componentOf(int block) { return block < 4 ? 0 : block - 3; }

/* ---- encoding */

static void putMarker(FILE *f, int marker, int length, const void *bytes) {
    /* The length field counts its own two bytes but not the marker, high byte first: 65 bytes of
       content give 67. */
    const uint8_t head[4] = {0xFF, (uint8_t)marker, (uint8_t)((length + 2) >> 8), (uint8_t)(length + 2)};
    fwrite(head, 1, 4, f);
    fwrite(bytes, 1, length, f);
}

/* Returns the file's length. */
static long encode(const Picture *p, int quality, const char *name) {
    const int units = p->columns * p->rows;
    uint32_t counts[4][256] = {{0}}; /* DC and AC of luminance, DC and AC of chrominance */
    int16_t dc[3] = {0}, *block;
    int32_t position = 0, room, i, b;
    uint16_t forward[2][64];
    EncodeHuffmanSpec *codes[4];
    EncodeHuffmanState *state;
    uint8_t *scan;
    long length;
    FILE *f = openFile(name, "wb");

    fwrite("\xFF\xD8", 1, 2, f);
    putMarker(f, 0xE0, 14, "JFIF\0\1\1\0\0\1\0\1\0\0");
    for (i = 0; i < 2; i++) {
        uint8_t table[65] = {(uint8_t)i};
        /* A copy, because the quality scales the table in place. The file has to carry the scaled
           values, as the coefficients are quantised with them. */
        memcpy(table + 1, kQuantisation[i], 64);
        kroiQuantFwdRawTableInit_JPEG_8u(table + 1, quality);
        kroiQuantFwdTableInit_JPEG_8u16u(table + 1, forward[i]);
        putMarker(f, 0xDB, 65, table);
    }

    /* Pixels to coefficients, and how often each symbol will occur. */
    for (i = 0; i < units; i++) {
        int16_t(*unit)[64] = p->blocks + (size_t)i * kBlocks, *const planes[3] = {unit[0], unit[4], unit[5]};
        kroiRGBToYCbCr411LS_MCU_8u16s_C3P3R(unitAt(p, i), stepOf(p), planes);
        for (b = 0; b < kBlocks; b++) {
            kroiDCTQuantFwd8x8_JPEG_16s_C1I(unit[b], forward[tableOf(b)]);
            /* The blocks are counted in the order in which they are coded later, because a DC
               value is coded as the difference from the last one of its component. */
            kroiGetHuffmanStatistics8x8_JPEG_16s_C1(unit[b], counts[2 * tableOf(b)], counts[2 * tableOf(b) + 1],
                                                    &dc[componentOf(b)]);
        }
    }

    {
        /* Height comes before width, high byte first: 1080 is stored as 4 and 56. The conversion
           to a byte cuts off the upper bits. */
        const uint8_t frame[15] = {8, p->height >> 8, p->height, p->width >> 8, p->width, 3, 1, 0x22, 0, 2, 0x11, 1,
                                   3, 0x11,           1};
        putMarker(f, 0xC0, 15, frame);
    }
    for (i = 0; i < 4; i++) {
        /* The high half of the byte tells DC from AC, the low half names the table: i from 0 to 3
           gives 0x00, 0x10, 0x01 and 0x11. */
        uint8_t table[1 + 16 + 256] = {(uint8_t)(i % 2 << 4 | i / 2)};
        int symbols = 0;
        kroiEncodeHuffmanRawTableInit_JPEG_8u(counts[i], table + 1, table + 17);
        /* The 16 bytes count the codes of each length, so their sum is the number of symbols
           behind them, and no more than these are written. */
        for (b = 1; b <= 16; b++) symbols += table[b];
        putMarker(f, 0xC4, 17 + symbols, table);
        kroiEncodeHuffmanSpecInitAlloc_JPEG_8u(table + 1, table + 17, &codes[i]);
    }
    putMarker(f, 0xDA, 10, "\3\1\0\2\21\3\21\0\77\0");

    room = (p->columns + 1) * kBlocks * 512; /* for a row of units; no block takes more than 512 bytes */
    scan = malloc(room);
    if (!scan || kroiEncodeHuffmanStateInitAlloc_JPEG_8u(&state) < 0) fail(name, "out of memory");
    /* The predictions start from 0 as they did for the counting. Otherwise the first differences
       could need symbols that were not counted and have no code. */
    memset(dc, 0, sizeof dc);
    for (i = 0, block = p->blocks[0]; i < units; i++) {
        for (b = 0; b < kBlocks; b++, block += 64)
            kroiEncodeHuffman8x8_JPEG_16s1u_C1(block, scan, room, &position, &dc[componentOf(b)], codes[2 * tableOf(b)],
                                               codes[2 * tableOf(b) + 1], state, 0);
        /* The buffer is emptied after a row of units and filled again from its start, so its size
           doesn't depend on the picture's height. */
        if ((i + 1) % p->columns == 0) {
            fwrite(scan, 1, position, f);
            position = 0;
        }
    }
    /* A last call without a block, to bring out the bits that state still holds because they don't
       fill a byte. */
    kroiEncodeHuffman8x8_JPEG_16s1u_C1(NULL, scan, room, &position, NULL, NULL, NULL, state, 1);
    fwrite(scan, 1, position, f);
    fwrite("\xFF\xD9", 1, 2, f);
    kroiEncodeHuffmanStateFree_JPEG_8u(state);
    for (i = 0; i < 4; i++) kroiEncodeHuffmanSpecFree_JPEG_8u(codes[i]);
    free(scan);
    length = ftell(f);
    closeWritten(f, name);
    return length;
}

/* ---- decoding: files like the one above, with headers in any order */

static int decode(const uint8_t *file, int32_t length, Picture *p) {
    DecodeHuffmanSpec *codes[4] = {NULL};
    DecodeHuffmanState *state;
    uint16_t inverse[2][64];
    int16_t dc[3] = {0}, *block;
    int32_t at = 2, marker = 0, i, b;
    KroStatus status = kroStatusOk;
    /* Goes from segment to segment up to the start of the scan. A length counts its own two bytes,
       so the marker's two are added: the first segment that encode writes has a length of 16 and
       leads from 2 to 20. */
    for (; at + 4 <= length && file[at + 1] != 0xDA; at += 2 + (file[at + 2] << 8 | file[at + 3])) {
        const uint8_t *data = file + at + 4;
        if (file[at + 1] == 0xDB) kroiQuantInvTableInit_JPEG_8u16u(data + 1, inverse[*data & 1]);
        /* The index follows the numbering of encode: 0x10 goes to codes[1] and 0x01 to codes[2]. */
        if (file[at + 1] == 0xC4)
            kroiDecodeHuffmanSpecInitAlloc_JPEG_8u(data + 1, data + 17, &codes[(*data & 1) * 2 + (*data >> 4 & 1)]);
        if (file[at + 1] == 0xC0) {
            p->height = data[1] << 8 | data[2];
            p->width = data[3] << 8 | data[4];
            makeRoom(p);
        }
    }
    at += 2 + (file[at + 2] << 8 | file[at + 3]);
    kroiDecodeHuffmanStateInitAlloc_JPEG_8u(&state);
    for (i = 0, block = p->blocks[0]; i < p->columns * p->rows && status >= 0; i++) {
        /* Taken before the inner loop, which moves block on to the next unit. */
        const int16_t *const planes[3] = {block, block + 4 * 64, block + 5 * 64};
        for (b = 0; b < kBlocks && status >= 0; b++, block += 64) {
            status = kroiDecodeHuffman8x8_JPEG_1u16s_C1(file, length, &at, block, &dc[componentOf(b)], &marker,
                                                        codes[2 * tableOf(b)], codes[2 * tableOf(b) + 1], state);
            kroiDCTQuantInv8x8_JPEG_16s_C1I(block, inverse[tableOf(b)]);
        }
        kroiYCbCr411ToRGBLS_MCU_16s8u_P3C3R(planes, unitAt(p, i), stepOf(p));
    }
    kroiDecodeHuffmanStateFree_JPEG_8u(state);
    for (i = 0; i < 4; i++) kroiDecodeHuffmanSpecFree_JPEG_8u(codes[i]);
    return status >= 0;
}

/* ---- pictures on the disk */

/* The next number of a header, behind white space and comments. */
static int readNumber(FILE *f) {
    int c = fgetc(f), number = -1;
    while (c == ' ' || (c >= '\t' && c <= '\r') || c == '#') {
        if (c == '#')
            while (c != '\n' && c != '\r' && c != EOF) c = fgetc(f);
        c = fgetc(f);
    }
    /* Takes no further digit from 100000000 on, so the result is 999999999 at most and can't
       overflow. Without a digit it stays -1, which the header check refuses. */
    for (; c >= '0' && c <= '9' && number < 100000000; c = fgetc(f)) number = (number < 0 ? 0 : number) * 10 + c - '0';
    return number; /* the character behind it is read, too */
}

static void readPicture(const char *name, Picture *p) {
    FILE *f = openFile(name, "rb");
    int x, y, largest;
    if (fgetc(f) != 'P' || fgetc(f) != '6') fail(name, "not a PPM file (P6)");
    p->width = readNumber(f);
    p->height = readNumber(f);
    /* Reading this number also takes the one white space behind it, so the samples start right
       after. */
    largest = readNumber(f);
    if (p->width < 1 || p->height < 1 || largest < 1 || largest > 65535) fail(name, "damaged header");
    if (p->width > 65535 || p->height > 65535) fail(name, "JPEG files have at most 65535 pixels a side");
    makeRoom(p);
    for (y = 0; y < p->rows * kUnit; y++) {
        uint8_t *row = p->pixels + (size_t)y * stepOf(p);
        for (x = 0; y < p->height && x < 3 * p->width; x++) {
            /* Samples above 255 have two bytes. */
            const int high = largest > 255 ? fgetc(f) : 0, low = fgetc(f);
            if (high == EOF || low == EOF) fail(name, "ends too early");
            /* Scales to 0 to 255 with rounding: 512 of 1023 gives (130560 + 511) / 1023 = 128.
               With a largest value of 255 the sample stays as it is. */
            row[x] = (uint8_t)(((high << 8 | low) * 255 + largest / 2) / largest);
        }
        if (y >= p->height) memcpy(row, row - stepOf(p), stepOf(p)); /* the last pixels repeat */
        /* Repeats the last pixel up to the edge of the unit. A black margin would put a hard edge
           into blocks that also hold visible pixels. */
        for (x = 3 * p->width; x < stepOf(p); x++) row[x] = row[x - 3];
    }
    fclose(f);
}

static void writePicture(const char *name, const Picture *p) {
    FILE *f = openFile(name, "wb");
    int y;
    fprintf(f, "P6\n%d %d\n255\n", p->width, p->height);
    for (y = 0; y < p->height; y++) fwrite(p->pixels + (size_t)y * stepOf(p), 3, p->width, f);
    closeWritten(f, name);
}

int main(int argc, char **argv) {
    Picture picture, back;
    uint8_t *file;
    double error = 0;
    int x, y;
    long length;
    FILE *f;
    if (argc != 4) return fprintf(stderr, "usage: jpeg PICTURE.ppm PICTURE.jpg BACK.ppm\n"), 2;
    readPicture(argv[1], &picture);
    length = encode(&picture, 75, argv[2]);
    f = openFile(argv[2], "rb");
    file = length <= INT32_MAX ? malloc(length) : NULL;
    if (!file || fread(file, 1, length, f) != (size_t)length || !decode(file, (int32_t)length, &back))
        fail(argv[2], "can't read it back");
    fclose(f);
    writePicture(argv[3], &back);

    for (y = 0; y < picture.height; y++)
        for (x = 0; x < 3 * picture.width; x++) {
            const int d = picture.pixels[(size_t)y * stepOf(&picture) + x] - back.pixels[(size_t)y * stepOf(&back) + x];
            error += d * d;
        }
    /* The small addend keeps the division defined when both pictures are equal. A mean squared
       error of 25 gives 10 * log10(65025 / 25), or 34.2 dB. */
    printf("%dx%d pixels, %ld bytes, PSNR %.1f dB\n", picture.width, picture.height, length,
           10 * log10(255.0 * 255 * 3 * picture.width * picture.height / (error + 1e-9)));
    free(file);
    freeRoom(&picture);
    freeRoom(&back);
    return 0;
}
