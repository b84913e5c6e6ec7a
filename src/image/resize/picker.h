// Fetches the samples that a destination row is made of from anywhere in a source row.
#pragma once

#include <cstring>
#include <numeric>

#include "image/resize/frame.h"
#include "simd/words.h"

namespace kro::KRO_VARIANT::resize {

#if KRO_WORDS

// Makes sixteen bytes by shuffling one, two or four windows of sixteen source bytes, each for an equal share. The table
// holds, vector by vector, each byte's place in its window, then where the windows begin.
class Windows {
  public:
    static constexpr int kBytes = sizeof(Vector);

    static constexpr size_t tableSize(size_t bytes, int loads) {
        return (bytes + kBytes - 1) / kBytes * (kBytes + kLanes * loads * sizeof(int32_t));
    }

    // Sets up one vector from the places of its bytes in a row of `size` bytes. False if they lie too far apart.
    template <int loads>
    [[gnu::noinline]] static bool find(const int32_t *__restrict place, int32_t size, uint8_t *__restrict entry) {
        constexpr int share = 16 / loads;
        int32_t apart = 0;
        for (int window = 0; window < kLanes * loads; window++, place += share) {
            int32_t low = size - 16;
            for (int k = 0; k < share; k++) low = least(low, place[k]);
            for (int k = 0; k < share; k++) {
                entry[window * share + k] = static_cast<uint8_t>(place[k] - low);
                apart |= place[k] - low;
            }
            store(entry + kBytes + window * sizeof low, low);
        }
        return apart < 16;
    }

    // Bytes begin .. end - 1 of the result; `begin` is a multiple of kBytes.
    template <int loads>
    [[gnu::noinline]] static void fetch(const uint8_t *table, const uint8_t *row, ptrdiff_t begin, ptrdiff_t end,
                                        uint8_t *out) {
        const uint8_t *entry = table + tableSize(begin, loads);
        const auto vector = [&] {
            const auto share = [&](int i) {
                const Vector windows = ofLanes([&](int lane) {
                    return load16Bytes(row + load<uint32_t>(entry + kBytes + (lane * loads + i) * sizeof(int32_t)));
                });
                return KRO_V(shuffle_epi8)(windows, loadVector(entry));
            };
            if constexpr (loads == 1) return share(0);
            if constexpr (loads == 2) return chooseParts<0xE4>(share(0), share(1));
            if constexpr (loads == 4)
                return chooseParts<0x88>(chooseParts<0x50>(share(0), share(1)), chooseParts<0xFA>(share(2), share(3)));
        };
        const size_t count = end - begin;
#pragma GCC unroll 2
        for (size_t n = count / kBytes; n; n--, entry += tableSize(kBytes, loads), out += kBytes)
            storeVector(out, vector());
        if (count % kBytes) {
            const Vector rest = vector();
            std::memcpy(out, &rest, count % kBytes);
        }
    }
};

#endif

// For samples of type T in layout L. Each destination sample has K taps: the source sample at its position and the
// next ones of its kind. They come out side by side.
template <class T, class L, int K>
class Picker {
    static constexpr int C = L::channels;
    static constexpr int kBytes = C * K * sizeof(T);                                // of one element
    static constexpr bool kTogether = K == 1 || std::is_same_v<L, Interleaved<1>>;  // in the source too

  public:
    // A range that begins at a multiple of this can be picked, and fits on the stack.
    static constexpr ptrdiff_t kChunk = kBytes < 4 ? 512 : 256;

    // Bytes for `count` elements.
    static constexpr uint64_t tableSize(uint64_t count) {
        const uint64_t positions = count * sizeof(int32_t), windows = 2 * roundedUp(count * kBytes, 32);
        return windows > positions ? windows : positions;
    }

    // Element i begins at sample first[i] of a source row of `size` samples. The result has `height` rows.
    Picker(const int32_t *first, ptrdiff_t count, ptrdiff_t size, [[maybe_unused]] int height, uint8_t *table)
        : table(table), size(size) {
#if KRO_WORDS
        constexpr int fewRows = C * Windows::kBytes / (4 * K);  // measured: these are copied before windows are found
        const ptrdiff_t bytes = size * sizeof(T);
        constexpr int most = kBytes == 4 && kTogether ? 2 : 4;  // a window for each element is no better than copying
        for (int loads = 1; height > fewRows && loads <= most && bytes >= 16 && bytes <= INT32_MAX; loads *= 2)
            if (findWindows(loads, first, count)) return;
#endif
        std::memcpy(table, first, count * sizeof *first);
    }

    // The taps of the elements begin .. end - 1.
    void operator()(const T *row, ptrdiff_t begin, ptrdiff_t end, T *out) const {
        if (fetch)
            fetch(table, reinterpret_cast<const uint8_t *>(row), begin * kBytes, end * kBytes,
                  reinterpret_cast<uint8_t *>(out));
        else
            copy(row, begin, end, out);
    }

  private:
    [[gnu::noinline]] void copy(const T *row, ptrdiff_t i, ptrdiff_t end, T *__restrict out) const {
        const auto *first = reinterpret_cast<const int32_t *>(table);
        if constexpr (C > 1 && sizeof(T) == 1) {
            // Four samples at a time, also of three: the last elements and those at the end of the row go alone.
            ptrdiff_t wide = end - (C < 4);
            while (wide > i && first[wide - 1] + (K - 1) * C + 4 > size) wide--;
            if constexpr (K == 1 && C == 3)
                for (; i < wide; i++, out += C) std::memcpy(out, row + first[i], 4);
#if KRO_SIMD
            if constexpr (K == 2)
                for (; i < wide; i++, out += K * C)
                    store8Bytes(out, _mm_unpacklo_epi8(load4Bytes(row + first[i]), load4Bytes(row + first[i] + C)));
#endif
        }
#pragma GCC unroll 4
        for (; i < end; i++, out += K * C) {
            const T *from = row + first[i];
            if constexpr (kTogether)
                std::memcpy(out, from, kBytes);
            else
                for (int j = 0; j < K * C; j++) store(out + j, load<T>(from + j / K + j % K * L::distance(i)));
        }
    }

#if KRO_WORDS
    bool findWindows(int loads, const int32_t *first, ptrdiff_t count) {
        constexpr int run = Windows::kBytes / std::gcd(kBytes, Windows::kBytes);  // so many elements fill whole vectors
        const auto find = loads == 1 ? Windows::find<1> : loads == 2 ? Windows::find<2> : Windows::find<4>;
        uint8_t *entry = table;
        for (ptrdiff_t i = 0; i < count; i += run) {
            int32_t place[run * kBytes];
            for (int e = 0; e < run; e++) {
                const ptrdiff_t element = least(i + e, count - 1);
                for (int b = 0; b < kBytes; b++) {
                    const int j = b / sizeof(T), sample = first[element] + j / K + j % K * L::distance(element);
                    place[e * kBytes + b] = sample * sizeof(T) + b % sizeof(T);
                }
            }
            const ptrdiff_t bytes = least<ptrdiff_t>(run, count - i) * kBytes;
            for (int b = 0; b < bytes; b += Windows::kBytes, entry += Windows::tableSize(1, loads))
                if (!find(place + b, static_cast<int32_t>(size * sizeof(T)), entry)) return false;
        }
        fetch = loads == 1 ? Windows::fetch<1> : loads == 2 ? Windows::fetch<2> : Windows::fetch<4>;
        return true;
    }
#endif

    uint8_t *const table;  // of the windows, or the position of each element
    const ptrdiff_t size;
    void (*fetch)(const uint8_t *, const uint8_t *, ptrdiff_t, ptrdiff_t, uint8_t *) = nullptr;
};

}  // namespace kro::KRO_VARIANT::resize
