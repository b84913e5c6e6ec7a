// Rows in PackBits go through libtiff both ways.
#include <tiffio.h>

#include <algorithm>

#include "testing.h"

namespace {

constexpr int kWidth = 333, kHeight = 40;

// A file in memory for libtiff's client interface. The TIFF handle keeps a pointer to this object,
// so it must stay in place until TIFFClose. The bytes outlive the handle, which lets one object be
// written first and then opened again for reading.
struct File {
    std::vector<uint8_t> bytes;
    size_t position = 0;

    TIFF *open(const char *mode) {
        position = 0;
        return TIFFClientOpen(
            "row", mode, this,
            [](thandle_t h, void *p, tmsize_t n) {
                File &f = *static_cast<File *>(h);
                n = std::min<tmsize_t>(n, f.bytes.size() - f.position);
                std::memcpy(p, f.bytes.data() + f.position, n);
                f.position += n;
                return n;
            },
            [](thandle_t h, void *p, tmsize_t n) {
                File &f = *static_cast<File *>(h);
                // Writing in the middle keeps what lies behind it, and writing past the end grows
                // the file.
                f.bytes.resize(std::max(f.bytes.size(), f.position + n));
                std::memcpy(f.bytes.data() + f.position, p, n);
                f.position += n;
                return n;
            },
            [](thandle_t h, toff_t offset, int whence) {
                File &f = *static_cast<File *>(h);
                return toff_t{f.position = offset + (whence == SEEK_CUR   ? f.position
                                                     : whence == SEEK_END ? f.bytes.size()
                                                                          : 0)};
            },
            [](thandle_t) { return 0; }, [](thandle_t h) { return toff_t{static_cast<File *>(h)->bytes.size()}; },
            nullptr, nullptr);
    }
};

}  // namespace

// Each side reads what the other has written: with packed set, our packets are decoded by libtiff,
// otherwise libtiff's packets are decoded by ours.
TEST(TiffRowsPeer, PackBits) {
    std::vector<uint8_t> image(kWidth * kHeight);
    // Rows 0 to 7 are pure noise, as the draw is from 0 to 0. Every eight rows repeats become
    // likelier, up to about four in five in the last eight, so both literals and runs occur.
    for (int i = 0; i < kWidth * kHeight; i++)
        image[i] = i && randomBetween(0, i / kWidth / 8) ? image[i - 1] : randomBetween(0, 255);
    forEachVariant([&](int) {
        for (const bool packed : {false, true}) {
            File file;
            TIFF *tiff = file.open("w");
            TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, kWidth);
            TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, kHeight);
            TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 8);
            TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 1);
            TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK);
            TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_PACKBITS);
            // All rows share strip 0, so one call moves the whole image.
            TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, kHeight);
            if (packed) {
                std::vector<uint8_t> strip(2 * image.size());
                // The size runs on over the rows, which puts their packets end to end. Each row is
                // packed by itself because TIFF lets no packet cross the end of a row.
                int32_t size = 0;
                for (int y = 0; y < kHeight; y++)
                    ASSERT_EQ(kroiPackBitsRow_TIFF_8u_C1(&image[y * kWidth], kWidth, strip.data(), &size, strip.size()),
                              0);
                // The raw call stores the bytes as they are, without compressing them again.
                TIFFWriteRawStrip(tiff, 0, strip.data(), size);
            } else {
                TIFFWriteEncodedStrip(tiff, 0, image.data(), image.size());
            }
            // Closing writes out the directory, without which the file could not be opened again.
            TIFFClose(tiff);

            tiff = file.open("r");
            std::vector<uint8_t> back(image.size());
            if (packed) {
                ASSERT_EQ(TIFFReadEncodedStrip(tiff, 0, back.data(), back.size()), kWidth * kHeight);
            } else {
                std::vector<uint8_t> strip(TIFFRawStripSize(tiff, 0));
                TIFFReadRawStrip(tiff, 0, strip.data(), strip.size());
                // One position serves all rows, so a call that stopped a byte early or late would
                // spoil every row after it.
                int32_t position = 0;
                for (int y = 0; y < kHeight; y++)
                    ASSERT_EQ(
                        kroiUnpackBitsRow_TIFF_8u_C1(strip.data(), &position, strip.size(), &back[y * kWidth], kWidth),
                        0);
            }
            TIFFClose(tiff);
            ASSERT_EQ(back, image);
        }
    });
}
