// Every exported function refuses a null pointer in place of any of its arguments, and survives null planes.
#include <map>
#include <string>

#include "core/memory.h"
#include "testing.h"

namespace {

// What the arguments point to: zeroed memory, or pointers to it.
alignas(64) uint8_t memory[1 << 16];
void *pointers[16][4];  // for each argument

// As before the first call, without the states that functions have allocated.
void reset() {
    std::memset(memory, 0, sizeof memory);
    for (auto &array : pointers)
        for (void *&p : array) {
            const bool isOurs = reinterpret_cast<uintptr_t>(p) - reinterpret_cast<uintptr_t>(memory) < sizeof memory;
            if (!isOurs) kro::FreeBuffer(p);
            p = memory;
        }
}

template <class T>
constexpr bool kPointsToPointers = std::is_pointer_v<std::remove_const_t<std::remove_pointer_t<T>>>;

template <class T>
T validArgument(size_t index) {
    if constexpr (std::is_same_v<T, ImageSize>)
        return {1, 1};
    else if constexpr (std::is_same_v<T, ImageRect>)
        return {0, 0, 1, 1};
    else if constexpr (!std::is_pointer_v<T>)
        return 1;
    else
        return (T)(kPointsToPointers<T> ? static_cast<void *>(pointers[index]) : memory);
}

// The arguments without which f does anything but return -8.
template <class... A>
std::string acceptedNulls(KroStatus(KRO_CALL *f)(A...)) {
    const auto callWithout = [=](size_t missing) {
        std::tuple<A...> arguments;
        size_t i = 0;
        std::apply([&](A &...a) { ((a = i == missing ? A{} : validArgument<A>(i), i++), ...); }, arguments);
        return std::apply(f, arguments);
    };
    constexpr bool isPointer[] = {std::is_pointer_v<A>...};
    constexpr bool arePlanes[] = {(kPointsToPointers<A> && std::is_const_v<std::remove_pointer_t<A>>)...};
    std::string accepted;
    for (size_t i = 0; i < sizeof...(A); i++) {
        reset();
        if (isPointer[i] && callWithout(i) != kroStatusNullPointer) accepted += " " + std::to_string(i);
        for (int plane = 0; plane < 4 && arePlanes[i]; plane++) {
            reset();
            pointers[i][plane] = nullptr;
            callWithout(sizeof...(A));
        }
    }
    reset();
    return accepted;
}
template <class F>
std::string acceptedNulls(F *) {  // returns no status
    return "";
}

}  // namespace

TEST(Exports, RefuseNullPointers) {
    // By number, the arguments that may be null: optional ones, those of a block where an encoder only ends its stream,
    // and what comes behind the check of a state's tag.
    const std::map<std::string, std::string> optional = {
        {"kroiDecodeCodeBlock_JPEG2K_1u32s_C1R", " 10"},
        {"kroiEncodeGetDist_JPEG2K", " 2"},
        {"kroiEncodeGetRate_JPEG2K", " 2"},
        {"kroiEncodeGetTermPassLen_JPEG2K", " 2"},
        {"kroiEncodeHuffman8x8_ACFirst_JPEG_16s1u_C1", " 0"},
        {"kroiEncodeHuffman8x8_ACRefine_JPEG_16s1u_C1", " 0"},
        {"kroiEncodeHuffman8x8_DCFirst_JPEG_16s1u_C1", " 0 4 6"},
        {"kroiEncodeHuffman8x8_DCRefine_JPEG_16s1u_C1", " 0"},
        {"kroiEncodeHuffman8x8_JPEG_16s1u_C1", " 0 4 5 6"},
        {"kroiEncodeHuffmanOne_JPEG_16s1u_C1", " 0 4"},
        {"kroiEncodeHuffmanRow_JPEG_16s1u_P4C1", " 0 6"},
        {"kroiEncodeLoadCodeBlock_JPEG2K_32s_C1R", " 0 9 10 11"},
        {"kroiEncodeStoreBits_JPEG2K_1u", " 0 1 3"},
        {"kroiGetHuffmanStatistics8x8_ACFirst_JPEG_16s_C1", " 0"},
        {"kroiGetHuffmanStatistics8x8_ACRefine_JPEG_16s_C1", " 0"},
        {"kroiHuffmanDecodeSegment_DV100_8u16s", " 1 2"},
        {"kroiHuffmanDecodeSegment_DV_8u16s", " 1 2"},
        {"krosHuffGetDstBuffSize_8u", " 2 3"},
    };
    forEachVariant([&](int variant) {
        std::map<std::string, std::string> accepted;
#define KRO_EXPORT(domain, name, arguments) \
    if (const std::string nulls = acceptedNulls(::name); !nulls.empty()) accepted[#name] = nulls;
#define KRO_EXPORT_COMMON KRO_EXPORT
#include "exports.inc"
        auto expected = optional;
        if (variant == 0)  // which decodes with the caller's tables
            expected.erase("kroiHuffmanDecodeSegment_DV100_8u16s"), expected.erase("kroiHuffmanDecodeSegment_DV_8u16s");
        EXPECT_EQ(accepted, expected);
    });
}
