/*
 * Shifts four samples by -128, prints the library's name, and exits with 0 only if 10 became -118.
 */
#include <kro/kro.h>
#include <stdio.h>

int main(void) {
    const uint8_t row[4] = {10, 20, 30, 40};
    const ImageSize size = {4, 1};
    int16_t shifted[4];
    const KroStatus status = kroiSub128_JPEG_8u16s_C1R(row, 4, shifted, 8, size);
    printf("%s: status %d, first sample %d\n", krojGetLibVersion()->name, status, shifted[0]);
    return status != kroStatusOk || shifted[0] != -118;
}
