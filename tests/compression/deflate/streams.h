// Runs the deflate coders over whole streams, in pieces of any size. Every call gets memory of its own, so that the
// sanitizers see each byte that is touched outside it.
#pragma once

#include <algorithm>
#include <memory>

#include "testing.h"

using Bytes = std::vector<uint8_t>;
using Pairs = std::vector<LZ77Pair>;

struct FreeState {
    void operator()(LZ77State *s) const { krosLZ77Free_8u(s); }
};
using State = std::unique_ptr<LZ77State, FreeState>;

inline State newDecoder() {
    LZ77State *s = nullptr;
    EXPECT_EQ(krosDecodeLZ77InitAlloc_8u(0, &s), kroStatusOk);
    return State(s);
}

inline State newEncoder(int level, int checksumKind = kroChecksumNone) {
    LZ77State *s = nullptr;
    EXPECT_EQ(krosEncodeLZ77InitAlloc_8u(level, checksumKind, &s), kroStatusOk);
    return State(s);
}

// The buffer of a call.
template <class T, class Pointer>
struct Buffer {
    std::unique_ptr<T[]> memory;
    Pointer p;
    int32_t size, left;

    explicit Buffer(int32_t n) : memory(new T[n]), p(memory.get()), size(n), left(n) {}

    // How much the call took or wrote: its pointer and its count must agree.
    int32_t used() const {
        EXPECT_TRUE(left >= 0 && left <= size && p == memory.get() + (size - left)) << left << " left of " << size;
        return size - left;
    }
};

template <class T>
struct Room : Buffer<T, T *> {
    explicit Room(int32_t n) : Buffer<T, T *>(n) {}
    void appendTo(std::vector<T> &out) const {
        out.insert(out.end(), this->memory.get(), this->memory.get() + this->used());
    }
};

template <class T>
struct Source : Buffer<T, const T *> {
    Source(const std::vector<T> &v, size_t start, size_t most)
        : Buffer<T, const T *>(std::min(v.size() - start, most)) {
        std::copy_n(v.begin() + start, this->size, this->memory.get());
    }
};

// Text-like data with repetitions at all distances, runs and noise.
inline Bytes makeData(size_t size) {
    Bytes data = {'.'};
    while (data.size() < size) {
        const int kind = randomBetween(0, 9), length = randomBetween(1, kind == 0 ? 2000 : 40);
        const size_t from = randomBetween<size_t>(0, data.size() - 1);
        for (int i = 0; i < length; i++)
            data.push_back(kind == 0  ? randomBetween(0, 255)
                           : kind < 4 ? "etaoin shrdlu"[randomBetween(0, 12)]
                           : kind < 6 ? data.back()
                                      : data[from + i]);
    }
    data.resize(size);
    return data;
}

// How much a call gets: of the source, of room for bytes, and for pairs.
struct Sizes {
    int32_t source, room, pairs;
};

struct Decoded {
    KroStatus status;
    size_t used;  // of the stream
    Bytes bytes;
};

// Decodes up to the end of the final block, the last byte of the stream or an error. With room for pairs the blocks
// become pairs first, and each decoder is tried in turn.
inline Decoded decode(const Bytes &stream, Sizes sizes, LZ77State *s) {
    Decoded d{};
    const auto withSource = [&](auto call) {
        Source<uint8_t> src(stream, d.used, sizes.source);
        d.status = call(&src.p, &src.left);
        d.used += src.used();
        // Nothing may wait for bytes or room that it has.
        EXPECT_TRUE(d.status != kroStatusNeedMoreInput || src.left == 0);
    };
    const auto expand = [&](const Pairs &pairs) {
        Source<LZ77Pair> src(pairs, 0, pairs.size());
        KroStatus status;
        do {
            Room<uint8_t> dst(sizes.room);
            status = krosDecodeLZ77_8u(&src.p, &src.left, &dst.p, &dst.left, 0, s);
            dst.appendTo(d.bytes);
            EXPECT_TRUE(status != kroStatusDestinationFull || dst.left == 0);
        } while (status == kroStatusDestinationFull);
        EXPECT_TRUE(status != kroStatusStreamEnd || d.status == kroStatusStreamEnd);  // no other pairs end the stream
        if (status < 0 || d.status == kroStatusStreamEnd) d.status = status;
    };
    do {
        if (sizes.pairs) {
            Room<LZ77Pair> dst(sizes.pairs);
            withSource([&](auto... src) { return krosDecodeLZ77FixedHuff_8u(src..., &dst.p, &dst.left, 0, s); });
            if (d.status == kroStatusError)
                withSource([&](auto... src) { return krosDecodeLZ77DynamicHuff_8u(src..., &dst.p, &dst.left, 0, s); });
            if (d.status == kroStatusError)
                withSource([&](auto... src) { return krosDecodeLZ77StoredHuff_8u(src..., &dst.p, &dst.left, s); });
            Pairs pairs;
            dst.appendTo(pairs);
            if (!pairs.empty()) expand(pairs);
        } else {
            KroHuffMode type = -1;
            withSource([&](auto... src) { return krosDecodeLZ77GetBlockType_8u(src..., &type, s); });
            if (d.status) continue;
            Room<uint8_t> dst(sizes.room);
            withSource([&](auto... src) {
                return type == kroHuffModeStored  ? krosDecodeLZ77StoredBlock_8u(src..., &dst.p, &dst.left, s)
                       : type == kroHuffModeFixed ? krosDecodeLZ77FixedHuffFull_8u(src..., &dst.p, &dst.left, 0, s)
                                                  : krosDecodeLZ77DynamicHuffFull_8u(src..., &dst.p, &dst.left, 0, s);
            });
            dst.appendTo(d.bytes);
            EXPECT_TRUE(d.status != kroStatusDestinationFull || dst.left == 0);
        }
        if (testing::Test::HasFailure()) return d;
    } while (d.status == kroStatusOk || d.status == kroStatusDestinationFull ||
             (d.status == kroStatusNeedMoreInput && d.used < stream.size()));
    return d;
}

// Encodes in the order that callers follow; anyOrder adds all the others that the functions allow: selections that are
// never used, pairs of several searches in a block or of one search in several, blocks of any type, flushes anywhere.
// The trailer follows the final block.
inline Bytes encode(const Bytes &data, Sizes sizes, LZ77State *s, bool anyOrder = false) {
    Bytes stream;
    const auto chance = [=](int n) { return anyOrder && randomBetween(1, n) == 1; };
    const auto anyFlush = [=] { return anyOrder ? randomBetween<int32_t>(kroFlushNone, kroFlushFull) : kroFlushNone; };
    const auto withRoom = [&](auto call) {
        KroStatus status;
        do {
            Room<uint8_t> dst(sizes.room);
            status = call(&dst.p, &dst.left);
            dst.appendTo(stream);
        } while (status == kroStatusDestinationFull);
        return status;
    };

    Pairs pairs;                          // not yet coded
    pairs.reserve(1);                     // data() mustn't be null
    size_t searched = 0, codedBytes = 0;  // of the data
    KroStatus status = kroStatusOk;
    while (status != kroStatusStreamEnd && !testing::Test::HasFailure()) {
        Source<uint8_t> src(data, searched, sizes.source);
        const bool last = searched + src.size == data.size();
        Room<LZ77Pair> found(sizes.pairs);
        krosEncodeLZ77_8u(&src.p, &src.left, &found.p, &found.left, last ? kroFlushFinish : anyFlush(), s);
        searched += src.used();
        found.appendTo(pairs);

        KroHuffMode type = kroHuffModeStored;
        if (chance(3)) EXPECT_EQ(krosEncodeLZ77SelectHuffMode_8u(pairs.data(), pairs.size(), &type, s), kroStatusOk);
        if (searched < data.size() && chance(3)) continue;

        for (size_t coded = 0, blocks = chance(3) ? 2 : 1; blocks; blocks--) {
            const size_t count = blocks > 1 ? randomBetween<size_t>(0, pairs.size()) : pairs.size() - coded;
            Source<LZ77Pair> block(pairs, coded, count);
            krosEncodeLZ77SetStatus_8u(kroLZ77Coding, s);
            if (chance(2))
                type = randomBetween<KroHuffMode>(0, 2);
            else
                EXPECT_EQ(krosEncodeLZ77SelectHuffMode_8u(block.p, block.left, &type, s), kroStatusOk);
            size_t bytes = 0;
            for (size_t i = 0; i < count; i++)
                bytes += pairs[coded + i].distance ? pairs[coded + i].lengthOrLiteral : 1;
            Source<uint8_t> raw(data, codedBytes, bytes);
            const int32_t flush = last && blocks == 1 ? kroFlushFinish : anyFlush();
            status = withRoom([&](auto... dst) {
                return type == kroHuffModeStored ? krosEncodeLZ77StoredBlock_8u(&raw.p, &raw.left, dst..., flush, s)
                       : type == kroHuffModeFixed
                           ? krosEncodeLZ77FixedHuff_8u(&block.p, &block.left, dst..., flush, s)
                           : krosEncodeLZ77DynamicHuff_8u(&block.p, &block.left, dst..., flush, s);
            });
            EXPECT_TRUE(status == kroStatusOk || (status == kroStatusStreamEnd && flush == kroFlushFinish)) << status;
            coded += count;
            codedBytes += bytes;
        }
        pairs.clear();
    }
    krosEncodeLZ77SetStatus_8u(kroLZ77Closing, s);
    EXPECT_EQ(withRoom([&](auto... dst) { return krosEncodeLZ77Flush_8u(dst..., s); }), kroStatusOk);
    return stream;
}
