// The checksums of zlib and gzip streams.
#pragma once

#include "core/variant.h"

namespace kro::deflate {

// CRC-32 on any processor
uint32_t Crc32SliceBy8(uint32_t crc, const uint8_t *p, size_t n);

}  // namespace kro::deflate

namespace kro::KRO_VARIANT::deflate {

using namespace kro::deflate;

// These add bytes to the checksum of what came before. Streams begin with 1 for Adler-32, which a null source restores,
// and with 0 for CRC-32.
KroStatus Adler32Update(const uint8_t *pSrc, int32_t len, uint32_t *pValue);
KroStatus Crc32Update(const uint8_t *pSrc, int32_t len, uint32_t *pValue);

}  // namespace kro::KRO_VARIANT::deflate
