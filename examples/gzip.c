/* Compresses a file: gzip FILE FILE.gz. What it writes, gzip -d unpacks. */
#include <errno.h>
#include <kro/compression.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

/* Reads the whole source into memory, then alternates between two phases of one LZ77State: a
   search that turns source bytes into pairs, and a coding step that writes these pairs as a block.
   A gzip header goes out before the first block and a trailer after the last one, once the state
   is switched to closing. Errors end the program here, so callers go on without a check. */
static void fail(const char *name, const char *reason) {
    fprintf(stderr, "%s: %s\n", name, reason);
    exit(1);
}

static uint8_t *readFile(const char *name, int32_t *length) {
    FILE *file = fopen(name, "rb");
    uint8_t *bytes;
    long size;
    if (!file) fail(name, strerror(errno));
    fseek(file, 0, SEEK_END);
    size = ftell(file);
    rewind(file);
    /* Also catches the -1 that ftell gives on failure. Refusing INT32_MAX keeps size + 1 and the
       32-bit length in range. */
    if (size < 0 || size >= INT32_MAX) fail(name, "not a file of less than 2 GiB");
    /* One byte more, as malloc(0) may return NULL and an empty file would then look like a
       failure. */
    bytes = malloc(size + 1);
    if (!bytes || fread(bytes, 1, size, file) != (size_t)size) fail(name, "can't read all of it");
    fclose(file);
    *length = (int32_t)size;
    return bytes;
}

/* Codes pairs as a block and writes them. `bytes` is the source that they stand for, which stored blocks take. */
static int writeBlock(const LZ77Pair *pairs, int32_t count, const uint8_t *bytes, int32_t byteCount, LZ77State *state,
                      FILE *out) {
    const int32_t flush = kroFlushFinish; /* as in the search; no block but the last one ends the stream */
    KroHuffMode mode;
    KroStatus status;
    krosEncodeLZ77SetStatus_8u(kroLZ77Coding, state);
    krosEncodeLZ77SelectHuffMode_8u(pairs, count, &mode, state);
    /* The coder moves the pointers and counts it is given and reports a full buffer until the
       block is out. A block of 150000 coded bytes thus takes at least three turns. */
    do {
        uint8_t buffer[65536], *end = buffer;
        int32_t room = sizeof buffer;
        status = mode == kroHuffModeStored ? krosEncodeLZ77StoredBlock_8u(&bytes, &byteCount, &end, &room, flush, state)
                 : mode == kroHuffModeDynamic ? krosEncodeLZ77DynamicHuff_8u(&pairs, &count, &end, &room, flush, state)
                                              : krosEncodeLZ77FixedHuff_8u(&pairs, &count, &end, &room, flush, state);
        fwrite(buffer, 1, end - buffer, out);
    } while (status == kroStatusDestinationFull);
    return status >= 0;
}

int main(int argc, char **argv) {
    static const uint8_t header[10] = {0x1F, 0x8B, 8, 0, 0, 0, 0, 0, 0, 255};
    uint8_t trailer[8], *end = trailer;
    int32_t length = 0, room = sizeof trailer, ok = 1;
    uint8_t *bytes;
    const uint8_t *source;
    FILE *out;
    LZ77State *state;
    if (argc != 3) return fprintf(stderr, "usage: gzip FILE FILE.gz\n"), 2;
    source = bytes = readFile(argv[1], &length);
    out = fopen(argv[2], "wb");
    if (!out) fail(argv[2], strerror(errno));
    if (krosEncodeLZ77InitAlloc_8u(2, kroChecksumCrc32, &state) < 0) fail(argv[2], "out of memory");

    fwrite(header, 1, sizeof header, out);
    /* The test comes at the end, so that an empty file still gets a block. */
    do {
        const uint8_t *start = source;
        LZ77Pair *pairs, *next;
        int32_t position, count, left;
        krosEncodeLZ77SetStatus_8u(kroLZ77Searching, state);
        krosEncodeLZ77GetPairs_8u(&pairs, &position, &count, state);
        next = pairs;
        left = count;
        krosEncodeLZ77_8u(&source, &length, &next, &left, kroFlushFinish, state);
        /* The search has advanced source and lowered left, so it found count - left pairs, which
           stand for the bytes from start up to source. */
        ok = writeBlock(pairs, count - left, start, (int32_t)(source - start), state, out);
    } while (ok && length > 0);
    krosEncodeLZ77SetStatus_8u(kroLZ77Closing, state);
    krosEncodeLZ77Flush_8u(&end, &room, state);
    fwrite(trailer, 1, end - trailer, out);
    krosLZ77Free_8u(state);
    free(bytes);
    ok = ok && !ferror(out);
    /* fclose comes first, as it writes what is still buffered and has to run even when ok is
       already 0. */
    if (fclose(out) || !ok) fail(argv[2], "can't write all of it");
    return 0;
}
