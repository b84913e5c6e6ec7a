// Apart from the encoder, which is compiled without floating point.
#include <cmath>

#include "jpeg2000/code_block_encoder.h"

namespace kro::KRO_VARIANT {

using namespace jpeg2000;

// Adds up the passes from the first to passIndex inclusive, so the result is what cutting the code
// after that pass gains in total.
KroStatus KRO_CALL kroiEncodeGetDist_JPEG2K(const EncodeCBState *pState, int32_t passIndex, double *pDist) {
    if (const KroStatus status = checkQuery(pState, pDist, passIndex, &EncodeCBState::passCount)) return status;
    double sum = 0;
    for (int32_t i = 0; i <= passIndex; i++) {
        const EncodeCBState::Pass &pass = pState->passes[i];
        // Gains are integers in 1/8192: 8192 with exponent -13 counts as 1.
        sum += std::ldexp(static_cast<double>(pass.gain), pass.exponent);
    }
    *pDist = sum;
    return kroStatusOk;
}

}  // namespace kro::KRO_VARIANT
