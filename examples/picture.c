/* Draws a picture to try the library with: picture PICTURE.ppm */
#include <math.h>
#include <stdio.h>

enum { kWidth = 640, kHeight = 427 };

/* Clamps before the cast, because converting a double outside the range of unsigned char is
   undefined. Fractions are cut: 254.9 gives 254. */
static unsigned char limited(double v) { return (unsigned char)(v < 0 ? 0 : v > 255 ? 255 : v); }

int main(int argc, char **argv) {
    /* Binary mode keeps Windows from turning sample bytes of 10 into two bytes. */
    FILE *f = argc == 2 ? fopen(argv[1], "wb") : NULL;
    int x, y;
    if (argc != 2) return fprintf(stderr, "usage: picture PICTURE.ppm\n"), 2;
    if (!f) return perror(argv[1]), 1;
    fprintf(f, "P6\n%d %d\n255\n", kWidth, kHeight);
    for (y = 0; y < kHeight; y++)
        for (x = 0; x < kWidth; x++) {
            /* Evening sky, the sun, and hills in the haze */
            const double sun = exp(-hypot(x - 430, y - 170) / 60) * 260, height = (double)y / kHeight;
            double r = 60 + 150 * height + sun, g = 80 + 70 * height + sun * 0.8, b = 150 - 40 * height + sun * 0.4;
            int hill;
            /* Goes from the highest ridge to the lowest: each later hill paints over those before
               it, so the order matters. */
            for (hill = 0; hill < 4; hill++) {
                const double edge =
                    210 + 55 * hill + 22 * sin(x / (70.0 - 9 * hill) + 2 * hill) + 6 * sin(x / 13.0 + hill);
                const double grain = 6 * sin(x * 0.9 + hill) * sin(y * 1.1 + x * 0.3), dark = 1 - 0.22 * hill;
                if (y > edge) r = (120 + grain) * dark, g = (105 + grain) * dark, b = (130 + grain) * dark;
            }
            fputc(limited(r), f), fputc(limited(g), f), fputc(limited(b), f);
        }
    /* Buffered bytes may go out only here, so a full disk can first show now. */
    if (fclose(f)) return fprintf(stderr, "%s: can't write all of it\n", argv[1]), 1;
    return 0;
}
