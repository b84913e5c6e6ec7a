// The choice of the variant, and the exported functions: each is a stub that jumps to where its domain's index points
// in the function's table.
#include "core/dispatch.h"

#include <iterator>

#include "kro/kro.h"

namespace kro {

// Each domain has its own index, so a choice made for one leaves the others as they are. At -1 the
// stubs reach the first entry of their tables, which makes the choice.
Domain interleaveDomain, pixelDomain, compressionDomain, imageDomain, jpegDomain, matrixDomain, splitJoinDomain,
    dvDomain;

namespace {

// The features that each variant may use, of what the processor has.
constexpr CpuFeatureMask kQ0 = kroCpuMMX | kroCpuSSE, kQ1 = kQ0 | kroCpuSSE2, kQ2 = kQ1 | kroCpuSSE3 | kroCpuSSSE3,
                         kQ3 = kQ2 | kroCpuMOVBE,
                         kQ4 = kQ2 | kroCpuSSE41 | kroCpuSSE42 | kroCpuAES | kroCpuCLMUL | kroCpuSHA,
                         kQ5 = kQ4 | kroCpuAVX | kroCpuAvxOsEnabled | kroCpuRDRAND | kroCpuF16C,
                         kQ6 = kQ5 | kroCpuMOVBE | kroCpuAVX2Group | kroCpuADX | kroCpuRDSEED | kroCpuPREFETCHW;
// Indexed by the variant's number. The sets don't simply grow: kQ4 builds on kQ2, so MOVBE is in
// kQ3 and kQ6 but not in kQ4 and kQ5.
constexpr CpuFeatureMask kVariantLimits[] = {kQ0, kQ1, kQ2, kQ3, kQ4, kQ5, kQ6};
// Checks the number of entries, not their order.
static_assert(std::size(kVariantLimits) == kVariantCount);

}  // namespace

// Tries the most demanding variant first. With AVX but without kroCpuAvxOsEnabled, a processor
// that has SSE4.1 gets variant 4.
VariantChoice chooseVariant(CpuFeatureMask features) {
    const auto has = [=](CpuFeatureMask f) { return (features & f) == f; };
    const int variant = has(kroCpuAVX | kroCpuAvxOsEnabled) ? has(kroCpuAVX2Group) ? 6 : 5
                        : has(kroCpuSSE41)                  ? 4
                        : has(kroCpuSSSE3 | kroCpuMOVBE)    ? 3
                        : has(kroCpuSSSE3)                  ? 2
                        : has(kroCpuSSE2)                   ? 1
                                                            : 0;
    // Features above the variant's limit are dropped: in the case of variant 4, AVX is no longer
    // in the enabled set even though the processor has it.
    return {variant, features & kVariantLimits[variant]};
}

// Makes a choice in every case, even when it returns an error: without CPUID it is variant 0 with
// the features of kQ0. The mask must start at 0, because QueryCpuFeatures reads it for a request
// before it stores the features.
KroStatus Domain::DispatcherInit() {
    CpuFeatureMask features = 0;
    const bool isKnown = QueryCpuFeatures(&features, nullptr) == kroStatusOk;
    const VariantChoice choice = isKnown ? chooseVariant(features) : VariantChoice{0, kQ0};
    // In this order, so that no variant runs before its features are known.
    SetEnabledCpuFeatures(choice.enabled);
    index.store(choice.variant, std::memory_order_release);
    // An unexpected vendor changes only the status; the variant chosen by features stays. The
    // vendor is asked only if CPUID has answered.
    return isKnown && IsExpectedCpuVendor() ? kroStatusOk : kroStatusCpuNotRecognised;
}

}  // namespace kro

// The parameters of the entry stubs, by number: a stub passes on what it gets.
#define KRO_PARAMETERS_0(S)
// Each list extends the one before, with types taken from the function's signature S. The number
// is pasted onto the macro's name, so it must be a plain literal equal to the function's parameter
// count.
#define KRO_PARAMETERS_1(S) S::Arg<0> a0
#define KRO_PARAMETERS_2(S) KRO_PARAMETERS_1(S), S::Arg<1> a1
#define KRO_PARAMETERS_3(S) KRO_PARAMETERS_2(S), S::Arg<2> a2
#define KRO_PARAMETERS_4(S) KRO_PARAMETERS_3(S), S::Arg<3> a3
#define KRO_PARAMETERS_5(S) KRO_PARAMETERS_4(S), S::Arg<4> a4
#define KRO_PARAMETERS_6(S) KRO_PARAMETERS_5(S), S::Arg<5> a5
#define KRO_PARAMETERS_7(S) KRO_PARAMETERS_6(S), S::Arg<6> a6
#define KRO_PARAMETERS_8(S) KRO_PARAMETERS_7(S), S::Arg<7> a7
#define KRO_PARAMETERS_9(S) KRO_PARAMETERS_8(S), S::Arg<8> a8
#define KRO_PARAMETERS_10(S) KRO_PARAMETERS_9(S), S::Arg<9> a9
#define KRO_PARAMETERS_11(S) KRO_PARAMETERS_10(S), S::Arg<10> a10
#define KRO_PARAMETERS_12(S) KRO_PARAMETERS_11(S), S::Arg<11> a11
#define KRO_PARAMETERS_13(S) KRO_PARAMETERS_12(S), S::Arg<12> a12
#define KRO_PARAMETERS_14(S) KRO_PARAMETERS_13(S), S::Arg<13> a13
#define KRO_PARAMETERS_15(S) KRO_PARAMETERS_14(S), S::Arg<14> a14
#define KRO_PARAMETERS_16(S) KRO_PARAMETERS_15(S), S::Arg<15> a15
#define KRO_ARGUMENTS_0
// The names must be those of the parameter lists above. A longer function needs a new line in both
// groups.
#define KRO_ARGUMENTS_1 a0
#define KRO_ARGUMENTS_2 KRO_ARGUMENTS_1, a1
#define KRO_ARGUMENTS_3 KRO_ARGUMENTS_2, a2
#define KRO_ARGUMENTS_4 KRO_ARGUMENTS_3, a3
#define KRO_ARGUMENTS_5 KRO_ARGUMENTS_4, a4
#define KRO_ARGUMENTS_6 KRO_ARGUMENTS_5, a5
#define KRO_ARGUMENTS_7 KRO_ARGUMENTS_6, a6
#define KRO_ARGUMENTS_8 KRO_ARGUMENTS_7, a7
#define KRO_ARGUMENTS_9 KRO_ARGUMENTS_8, a8
#define KRO_ARGUMENTS_10 KRO_ARGUMENTS_9, a9
#define KRO_ARGUMENTS_11 KRO_ARGUMENTS_10, a10
#define KRO_ARGUMENTS_12 KRO_ARGUMENTS_11, a11
#define KRO_ARGUMENTS_13 KRO_ARGUMENTS_12, a12
#define KRO_ARGUMENTS_14 KRO_ARGUMENTS_13, a13
#define KRO_ARGUMENTS_15 KRO_ARGUMENTS_14, a14
#define KRO_ARGUMENTS_16 KRO_ARGUMENTS_15, a15

// The exported function and its table: the entry that makes the choice, then the variants. The relaxed load lets the
// compiler leave the arguments where they are: one load, one jump.
#define KRO_STUB(domain, name, arguments, ...)                                                                         \
    namespace kro {                                                                                                    \
    extern DispatchTable<decltype(::name)> name##Table;                                                                \
    DispatchTable<decltype(::name)> name##Table = {Signature<decltype(::name)>::initAndRetry<domain, name##Table>,     \
                                                   __VA_ARGS__};                                                       \
    }                                                                                                                  \
    kro::Signature<decltype(name)>::Result KRO_CALL name(KRO_PARAMETERS_##arguments(kro::Signature<decltype(name)>)) { \
        return kro::name##Table[kro::domain.index.load(std::memory_order_relaxed) + 1](KRO_ARGUMENTS_##arguments);     \
    }

// Declares the function again inside a variant's namespace. Its type comes from the public
// declaration, so the signature is written only once.
#define KRO_DECLARE(group, name) \
    namespace kro::group {       \
    decltype(::name) name;       \
    }

// Takes a variant only to have the form that KRO_VARIANTS calls, and ignores it: each place in the
// table gets the same address.
#define KRO_COMMON_ADDRESS(variant, name) KRO_ADDRESS_IN(common, name)

// The declarations come first, as the table in the stub takes the addresses of these functions.
#define KRO_EXPORT(domain, name, arguments) \
    KRO_VARIANTS(KRO_DECLARE, name)         \
    KRO_STUB(domain, name, arguments, KRO_VARIANTS(KRO_ADDRESS_IN, name))

// For functions with a single implementation. The table keeps its full length, so the domain's
// index fits it like any other, and a first call still makes the choice.
#define KRO_EXPORT_COMMON(domain, name, arguments) \
    KRO_DECLARE(common, name)                      \
    KRO_STUB(domain, name, arguments, KRO_VARIANTS(KRO_COMMON_ADDRESS, name))

#include "exports.inc"
