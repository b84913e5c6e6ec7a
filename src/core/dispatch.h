// How an exported function reaches the variant for this processor.
#pragma once

#include <atomic>
#include <cstddef>
#include <tuple>

#include "core/cpu.h"

namespace kro {

constexpr int kVariantCount = 7;

struct VariantChoice {
    int variant;  // 0 .. 6: q0 .. q6
    CpuFeatureMask enabled;
};

VariantChoice chooseVariant(CpuFeatureMask features);

// A group of functions that choose their variant together, on the first call of any of them.
struct Domain {
    std::atomic<int32_t> index{-1};

    // 0, or 20 for a processor that doesn't identify itself as expected; the choice stands in both cases.
    KroStatus init();
};

extern Domain interleaveDomain, pixelDomain, compressionDomain, imageDomain, jpegDomain, matrixDomain, splitJoinDomain,
    dvDomain;

// Whether the chosen variant may use all of these features, for instructions beyond those it is compiled with.
bool HasEnabledCpuFeatures(CpuFeatureMask features);

template <class F>
struct Signature;

template <class R, class... A>
struct Signature<R KRO_CALL(A...)> {
    using Result = R;
    template <size_t i>
    using Arg = std::tuple_element_t<i, std::tuple<A...>>;

    // The entry before the seven variants: index -1 leads here.
    template <Domain &domain, R(KRO_CALL *const *table)(A...)>
    static R KRO_CALL initAndRetry(A... a) {
        domain.init();
        return table[domain.index.load(std::memory_order_relaxed) + 1](a...);
    }
};

}  // namespace kro
