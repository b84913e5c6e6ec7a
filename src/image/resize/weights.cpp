// The weights of a position's taps by its fraction, the way from the tap before it: cubics have a formula, Lanczos a
// table.
#include "image/resize/weights.h"

#include "image/resize/curves.h"

namespace kro::KRO_VARIANT::resize {

namespace {

template <double (*curve)(double)>
void cubicWeights(const float *fractions, int32_t count, float *weights) {
    for (int32_t i = 0; i < count; i++) {
        const Sum first = -1 - static_cast<Sum>(fractions[i]);
        for (int k = 0; k < 4; k++) weights[4 * i + k] = static_cast<float>(curve(std::fabs(first + k)));
    }
}

// The Lanczos curve in steps of 1/100, with eight decimals.
struct LanczosTable {
    float value[302] = {1};

    constexpr LanczosTable() {
        for (int i = 1; i < 300; i++) {
            const double x = 3.14159265358979323846 * i / 100;
            const double v = i % 100 ? 3 * __builtin_sin(x) * __builtin_sin(x / 3) / (x * x) : 0;
            value[i] = static_cast<float>(static_cast<int>(v * 1e8 + (v < 0 ? -0.5 : 0.5)) / 1e8);
        }
    }
};
constexpr LanczosTable Lanczos3Table;

}  // namespace

void CubicWeightsLagrange(const float *fractions, int32_t count, float *weights) {
    cubicWeights<lagrangeCurve>(fractions, count, weights);
}
void CubicWeightsBSpline(const float *fractions, int32_t count, float *weights) {
    cubicWeights<bSplineCurve>(fractions, count, weights);
}
void CubicWeightsCatmullRom(const float *fractions, int32_t count, float *weights) {
    cubicWeights<catmullRomCurve>(fractions, count, weights);
}
void CubicWeightsB05C03(const float *fractions, int32_t count, float *weights) {
    cubicWeights<b05c03Curve>(fractions, count, weights);
}

// The table's values between its steps, divided by their sum.
void BuildLanczosWeights(const float *fractions, int32_t count, float *weights) {
    constexpr int taps = 6, order[taps] = {0, 1, kWide ? 2 : 3, kWide ? 3 : 2, 4, 5};  // in which they are added up
    for (int32_t i = 0; i < count; i++, weights += taps) {
        const float first = roundToType(-2 - fractions[i]);
        Sum raw[taps];
        for (int k = 0; k < taps; k++) {
            const float distance = std::fabs(first + k);
            const Sum steps = static_cast<Sum>(distance < 3 ? distance : 3) * 100;
            const int step = static_cast<int>(steps);
            const Sum value = Lanczos3Table.value[step], next = Lanczos3Table.value[step + 1];
            raw[k] = (next - value) * (static_cast<float>(steps) - step) + value;
        }
        float sum = 0;
        for (int k : order) sum = static_cast<float>(sum + raw[k]);
        for (int k = 0; k < taps; k++) weights[k] = static_cast<float>(raw[k]) / sum;
    }
}

}  // namespace kro::KRO_VARIANT::resize
