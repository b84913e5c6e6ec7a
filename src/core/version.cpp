/*
 * Reports the library version and the variant that runs. Each export picks a constant record by
 * domain, 0 for kroDC and 1 for kroJP, and by kVariant.
 */
#include "core/dispatch.h"
#include "core/variant.h"

namespace kro::KRO_VARIANT {

namespace {

constexpr const char *kNames[2][kVariantCount + 1] = {
    {"kroDC Q0 (q0)", "kroDC SSE2 (q1)", "kroDC SSSE3 (q2)", "kroDC Lumo (q3)", "kroDC SSE4.1/4.2 (q4)",
     "kroDC AVX (q5)", "kroDC AVX2 (q6)", "kroDC SSE4.1/4.2 (q4)+"},
    {"kroJP Q0 (q0)", "kroJP SSE2 (q1)", "kroJP SSSE3 (q2)", "kroJP Lumo (q3)", "kroJP SSE4.1/4.2 (q4)",
     "kroJP AVX (q5)", "kroJP AVX2 (q6)", "kroJP SSE4.1/4.2 (q4)+"},
};
// A forgotten name would leave the last pointer null.
static_assert(kNames[0][kVariantCount] && kNames[1][kVariantCount]);

template <int domain, int name>
const LibVersionRecord *versionRecord() {
    // One static record for each pair of arguments, so the returned pointer stays valid and nobody
    // frees it.
    static constexpr LibVersionRecord record = {
        9, 0, 0, -1, {'q', '0' + kVariant}, kNames[domain][name], "9.0 Classic (r48491) (-)", "Oct 14 2015"};
    return &record;
}

template <int domain>
const LibVersionRecord *versionRecord() {
    // Variant 4 takes the extra name at index 7 if SSE4.2 is enabled, which only shows at run
    // time.
    if (kVariant == 4 && HasEnabledCpuFeatures(kroCpuSSE42)) return versionRecord<domain, kVariantCount>();
    return versionRecord<domain, kVariant>();
}

}  // namespace

const LibVersionRecord *KRO_CALL krodcGetLibVersion() { return versionRecord<0>(); }
const LibVersionRecord *KRO_CALL krojGetLibVersion() { return versionRecord<1>(); }

}  // namespace kro::KRO_VARIANT
