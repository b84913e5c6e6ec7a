/* Built by a compiler and a linker that know nothing of mingw. */
#include <kro/kro.h>

int start(void) {
    const uint8_t row[4] = {10, 20, 30, 40};
    const ImageSize size = {4, 1};
    int16_t shifted[4];
    return kroiSub128_JPEG_8u16s_C1R(row, 4, shifted, 8, size) != kroStatusOk || shifted[0] != -118;
}
