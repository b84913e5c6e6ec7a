// The 8x8 transforms for 12-bit samples, in single precision. Variants differ in the last bits: q0 to q4 factor the
// transform into rotations, q5 and q6 into tangents.
#pragma once

#include "core/arithmetic.h"

namespace kro::KRO_VARIANT::jpeg {

// Passes and scale tables both branch on this, since each factorisation leaves out factors of its
// own; one without the other gives wrong coefficients.
constexpr bool kTangents = kVariant >= 5;

constexpr double kCosines[8] = {1,
                                0.98078528040323044913,
                                0.92387953251128675613,
                                0.83146961230254523708,
                                0.70710678118654752440,
                                0.55557023301960222474,
                                0.38268343236508977173,
                                0.19509032201612826785};  // of k * pi / 16
constexpr double kRoot8 = 4 * kCosines[4];

constexpr float kHalfRoot = 0x1.6a09e6p-1f, kRoot2 = 0x1.6a09e6p+0f;
constexpr float kTangent1 = 0x1.975f5ep-3f, kTangent2 = 0x1.a8279ap-2f, kTangent3 = 0x1.561b82p-1f;  // of k * pi / 16
constexpr float kTwiceSine = 0x1.87de2ap-1f, kRootSine = 0x1.1517a8p-1f;  // 2 and sqrt(2) times sin(pi / 8)

// What the factorisations leave out of each coefficient.
struct Scales {
    float v[64];
};

// The transform is separable, so the factor at row r and column c is line[r] * line[c]. The
// product is formed in double and rounded to float once.
constexpr Scales scalesOf(const double (&line)[8]) {
    Scales s = {};
    for (int i = 0; i < 64; i++) s.v[i] = static_cast<float>(line[i / 8] * line[i % 8]);
    return s;
}

// A tangent rotation computes x + y * tan in place of x * cos + y * sin; the missing cosine,
// halved, is put back here.
constexpr Scales kTangentScales = scalesOf({1 / kRoot8, kCosines[1] / 2, kCosines[2] / 2, kCosines[3] / 2, 1 / kRoot8,
                                            kCosines[3] / 2, kCosines[2] / 2, kCosines[1] / 2});
constexpr Scales FwdDctPostScale =
    kTangents ? kTangentScales
              : scalesOf({1 / kRoot8, kCosines[1] / (2 * (1 + kRoot8 * kCosines[6])), 1 / (4 * kCosines[2]),
                          kCosines[5] / 2, 1 / kRoot8, kCosines[3] / 2, 1 / (4 * kCosines[6]),
                          kCosines[7] / (2 * (kRoot8 * kCosines[6] - 1))});
// Entries 0 and 4 of the line must be equal: DCT8x8Inv32f scales both values with the factor of
// the first.
constexpr Scales InvDctPreScale =
    kTangents ? kTangentScales
              : scalesOf({1 / kRoot8, kCosines[1] * kCosines[2], kCosines[2] / 2, kCosines[3] * kCosines[2], 1 / kRoot8,
                          kCosines[5] * kCosines[2], kCosines[6] / 2, kCosines[7] * kCosines[2]});

// Eight values, `stride` apart, to their frequencies, in place.
template <int stride>
inline void forwardPass(float *v) {
    // Mirrored values meet first: the sums lead to the even frequencies, the differences to the
    // odd ones. All eight inputs are read here, so the results may overwrite them at the end.
    float s[4], d[4], y[8];
    for (int i = 0; i < 4; i++) {
        s[i] = v[i * stride] + v[(7 - i) * stride];
        d[i] = v[i * stride] - v[(7 - i) * stride];
    }
    const float e0 = s[0] + s[3], e1 = s[1] + s[2], f0 = s[0] - s[3], f1 = s[1] - s[2];
    y[0] = e0 + e1;
    y[4] = e0 - e1;
    if constexpr (kTangents) {
        const float a = d[1] - d[2], b = d[1] + d[2];
        const float h1 = multiplyAdd(kHalfRoot, a, d[3]), h2 = multiplyAdd(-kHalfRoot, a, d[3]);
        const float m1 = multiplyAdd(kHalfRoot, b, d[0]), m2 = multiplyAdd(-kHalfRoot, b, d[0]);
        y[2] = multiplyAdd(f1, kTangent2, f0);
        y[6] = multiplyAdd(f0, kTangent2, -f1);
        y[1] = multiplyAdd(h1, kTangent1, m1);
        y[7] = multiplyAdd(m1, kTangent1, -h1);
        y[3] = multiplyAdd(-h2, kTangent3, m2);
        y[5] = multiplyAdd(m2, kTangent3, h2);
    } else {
        // Outputs share their terms here, at the price of more varied factors in FwdDctPostScale.
        // For example, y[2] is 1.707 * f0 + 0.707 * f1, and its factor of 0.2706 brings the weight
        // of f0 to 0.462, half the cosine of pi / 8.
        const float m = (f1 + f0) * kHalfRoot, p = d[2] + d[3], q = d[0] + d[1];
        const float a = p * kTangent2 + q, g = p - q * kTangent2;
        const float b = (d[1] + d[2]) * kTwiceSine, c = d[0] * (2 * kRootSine);
        y[2] = f0 + m;
        y[6] = f0 - m;
        y[1] = a + (b + c);
        y[7] = (b + c) - a;
        y[3] = (c - b) - g;
        y[5] = g + (c - b);
    }
    for (int i = 0; i < 8; i++) v[i * stride] = y[i];
}

// The way back. The sum and the difference of values 0 and 4 come apart, since rows scale them in another order.
template <int stride>
inline void inversePass(float *v, float s04, float d04) {
    float x[8], even[4], odd[4];
    // Values 0 and 4 take no part from here on; s04 and d04 carry them, already scaled.
    for (int i = 0; i < 8; i++) x[i] = v[i * stride];
    if constexpr (kTangents) {
        const float s26 = multiplyAdd(x[6], kTangent2, x[2]), d26 = multiplyAdd(x[2], kTangent2, -x[6]);
        const float s35 = multiplyAdd(x[5], kTangent3, x[3]), d35 = multiplyAdd(-x[3], kTangent3, x[5]);
        const float s17 = multiplyAdd(x[7], kTangent1, x[1]), d17 = multiplyAdd(x[1], kTangent1, -x[7]);
        const float h1 = d04 + d26, h2 = d04 - d26, a = s17 - s35, b = d17 - d35;
        v[1 * stride] = multiplyAdd(a + b, kHalfRoot, h1);
        v[6 * stride] = multiplyAdd(-(a + b), kHalfRoot, h1);
        v[2 * stride] = multiplyAdd(a - b, kHalfRoot, h2);
        v[5 * stride] = multiplyAdd(-(a - b), kHalfRoot, h2);
        even[0] = s04 + s26, even[3] = s04 - s26;
        odd[0] = s35 + s17, odd[3] = d35 + d17;
    } else {
        const float s26 = x[2] + x[6], t = (x[2] - x[6]) * kRoot2 - s26;
        const float s17 = x[1] + x[7], d17 = x[1] - x[7], s35 = x[3] + x[5], d53 = x[5] - x[3];
        // Each odd value after the first subtracts the one before it, so this order has to stay.
        odd[0] = (s35 + s17) * kRootSine;
        odd[1] = (d17 - d53 * kTangent2) - odd[0];
        odd[2] = (s17 - s35) * kTwiceSine - odd[1];
        odd[3] = (d53 + d17 * kTangent2) - odd[2];
        even[0] = s04 + s26, even[1] = d04 + t, even[2] = d04 - t, even[3] = s04 - s26;
    }
    // The tangent branch has already written outputs 1, 2, 5 and 6 and filled only entries 0 and 3
    // of even and odd, so i skips from 0 to 3 there.
    for (int i = 0; i < 4; i += kTangents ? 3 : 1) {
        v[i * stride] = even[i] + odd[i];
        v[(7 - i) * stride] = even[i] - odd[i];
    }
}

// A block of samples to its coefficients, in place.
inline void DCT8x8Fwd32f(float *b) {
    // Rows, then columns, then one multiplication for the factors of both. In a block of equal
    // values 100 the first coefficient grows to 800, then 6400, and its scale of 1 / 8 leaves 800.
    for (int i = 0; i < 8; i++) forwardPass<1>(b + 8 * i);
    for (int i = 0; i < 8; i++) forwardPass<8>(b + i);
    for (int i = 0; i < 64; i++) b[i] *= FwdDctPostScale.v[i];
}

// And back.
inline void DCT8x8Inv32f(float *b) {
    for (int i = 0; i < 64; i += 8) {
        // Taken before the loop below scales them, because the branches combine them in different
        // orders: tangents add d0 * scale to the scaled b[i + 4], rotations add first and scale
        // the sum.
        const float d0 = b[i], d4 = b[i + 4], scale = InvDctPreScale.v[i];
        for (int j = 0; j < 8; j++) b[i + j] *= InvDctPreScale.v[i + j];
        if constexpr (kTangents)
            inversePass<1>(b + i, multiplyAdd(d0, scale, b[i + 4]), multiplyAdd(d0, scale, -b[i + 4]));
        else
            inversePass<1>(b + i, (d0 + d4) * scale, (d0 - d4) * scale);
    }
    // The factors of both passes are already in, so columns add plainly. A lone first coefficient
    // of 800 is scaled to 100; the rows spread it over row 0, the columns over the block.
    for (int i = 0; i < 8; i++) inversePass<8>(b + i, b[i] + b[i + 32], b[i] - b[i + 32]);
}

}  // namespace kro::KRO_VARIANT::jpeg
