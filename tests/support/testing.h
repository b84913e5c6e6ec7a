// What the tests share: every variant in turn, samples with guards around them, reproducible random numbers.
#pragma once

#include <gtest/gtest.h>
#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(p, size)
#define ASAN_UNPOISON_MEMORY_REGION(p, size)
#endif

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <random>
#include <vector>

#include "core/dispatch.h"
#include "kro/kro.h"

// Of the real processor: found before a test puts a made one in its place.
inline const int kBestVariant = kro::chooseVariant(kro::DetectCpuFeatures(kro::processor())).variant;

// Runs a test with each variant that this processor can run. The exported functions go where the index points.
template <class F>
void forEachVariant(F test) {
    using namespace kro;
    for (int variant = 0; variant <= kBestVariant; variant++) {
        SCOPED_TRACE("q" + std::to_string(variant));
        for (Domain *domain : {&interleaveDomain, &pixelDomain, &compressionDomain, &imageDomain, &jpegDomain,
                               &matrixDomain, &splitJoinDomain, &dvDomain})
            domain->index = variant;
        test(variant);
        if (testing::Test::HasFatalFailure()) return;
    }
}

// A routine that every variant has in its own namespace: makes nameOf[0 .. 6] from its declaration in kro::common.
#define ALL_VARIANTS_OF(name)      \
    KRO_VARIANTS(VARIANT_OF, name) \
    constexpr decltype(&kro::common::name) name##Of[] = {KRO_VARIANTS(KRO_ADDRESS_IN, name)};
#define VARIANT_OF(variant, name) \
    namespace kro::variant {      \
    decltype(common::name) name;  \
    }

inline std::mt19937 &randomSource() {
    static std::mt19937 generator(20151014);
    return generator;
}

template <class T>
T randomBetween(T low, T high) {
    if constexpr (std::is_floating_point_v<T>)
        return std::uniform_real_distribution<T>(low, high)(randomSource());
    else
        return static_cast<T>(std::uniform_int_distribution<int64_t>(low, high)(randomSource()));
}

// `count` samples at an address `offset` bytes past a multiple of 64 (odd ones included), with guard bytes on both
// sides: the destructor finds what was written there, the address sanitizer also what was read. Samples are read and
// written by value, since they may be misaligned.
template <class T>
class Guarded {
  public:
    explicit Guarded(size_t count, size_t offset = 0)
        : count(count), offset(offset), bytes(kGuard + 64 + offset + count * sizeof(T) + kGuard, kFill) {
        const size_t misalignment = reinterpret_cast<uintptr_t>(bytes.data() + kGuard) % 64;
        start = kGuard + (64 - misalignment) % 64 + offset;
        std::memset(bytes.data() + start, 0, count * sizeof(T));
        ASAN_POISON_MEMORY_REGION(bytes.data(), start);
        ASAN_POISON_MEMORY_REGION(bytes.data() + start + count * sizeof(T), bytes.size() - start - count * sizeof(T));
    }
    ~Guarded() {
        ASAN_UNPOISON_MEMORY_REGION(bytes.data(), bytes.size());
        size_t i = 0;
        while (i < bytes.size() && (bytes[i] == kFill || (i >= start && i < start + count * sizeof(T)))) i++;
        EXPECT_EQ(i, bytes.size()) << "written " << static_cast<ptrdiff_t>(i - start) << " bytes from the start of "
                                   << count << " samples";
    }
    Guarded(const Guarded &) = delete;
    Guarded &operator=(const Guarded &) = delete;

    T *data() { return reinterpret_cast<T *>(bytes.data() + start); }
    size_t size() const { return count; }

    T operator[](size_t i) const {
        T v;
        std::memcpy(&v, &bytes[start + i * sizeof(T)], sizeof v);
        return v;
    }
    void set(size_t i, T v) { std::memcpy(&bytes[start + i * sizeof(T)], &v, sizeof v); }

    void fillRandom(T low, T high) {
        for (size_t i = 0; i < count; i++) set(i, randomBetween(low, high));
    }

  private:
    static constexpr size_t kGuard = 256;
    static constexpr uint8_t kFill = 0xA5;

    size_t count, offset, start;
    std::vector<uint8_t> bytes;
};
