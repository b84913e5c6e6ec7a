// How an exported function reaches the variant for this processor.
#pragma once

#include <atomic>
#include <cstddef>
#include <tuple>

#include "core/cpu.h"

// F(variant, ...) for every variant, such as a list of addresses.
#define KRO_VARIANTS(F, ...) \
    F(q0, __VA_ARGS__)       \
    F(q1, __VA_ARGS__)       \
    F(q2, __VA_ARGS__)       \
    F(q3, __VA_ARGS__)       \
    F(q4, __VA_ARGS__)       \
    F(q5, __VA_ARGS__)       \
    F(q6, __VA_ARGS__)
#define KRO_ADDRESS_IN(variant, name) &kro::variant::name,

namespace kro {

#define KRO_ADD(variant, number) +number
constexpr int kVariantCount = KRO_VARIANTS(KRO_ADD, 1);
#undef KRO_ADD

struct VariantChoice {
    int variant;  // 0 .. 6: q0 .. q6
    CpuFeatureMask enabled;
};

VariantChoice chooseVariant(CpuFeatureMask features);

// -1 before the choice, then 0 .. 6.
using DispatchIndex = int32_t;

// A group of functions that choose their variant together, on the first call of any of them.
struct Domain {
    std::atomic<DispatchIndex> index{-1};

    // 0, or 20 for a processor that doesn't identify itself as expected; the choice stands in both cases.
    KroStatus DispatcherInit();
};

// exports.inc names the domain of each function: pixelDomain is for 16-bit pixels, imageDomain for filters, resizing
// and warps.
extern Domain interleaveDomain, pixelDomain, compressionDomain, imageDomain, jpegDomain, matrixDomain, splitJoinDomain,
    dvDomain;

// Of one exported function: the entry before the choice, then the variants.
template <class F>
using DispatchTable = F *const[1 + kVariantCount];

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
        domain.DispatcherInit();
        return table[domain.index.load(std::memory_order_relaxed) + 1](a...);
    }
};

}  // namespace kro

// Kernels that no export reaches stand in one constant table for each variant: `extern const Type table = {...};` in
// the variant's own namespace. Placed in a common source, outside all namespaces, this defines the function that hands
// the tables out, `const Type &accessor(int variant)` in the namespace kro.
#define KRO_TABLES(Type, table, accessor)                                                       \
    KRO_VARIANTS(KRO_DECLARE_TABLE, Type, table)                                                \
    namespace kro {                                                                             \
    const Type &accessor(int variant) {                                                         \
        static const Type *const tables[kVariantCount] = {KRO_VARIANTS(KRO_ADDRESS_IN, table)}; \
        return *tables[variant];                                                                \
    }                                                                                           \
    }
#define KRO_DECLARE_TABLE(variant, Type, table) \
    namespace kro::variant {                    \
    extern const Type table;                    \
    }
