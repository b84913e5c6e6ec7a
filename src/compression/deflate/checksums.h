// The checksums of zlib and gzip streams.
#pragma once

#include "core/variant.h"

namespace kro::deflate {

// CRC-32 on any processor
uint32_t crc32ByTables(uint32_t crc, const uint8_t *p, size_t n);

}  // namespace kro::deflate

namespace kro::KRO_VARIANT::deflate {

using namespace kro::deflate;

// Each adds n bytes to the checksum of what came before. Streams begin with 1 for Adler-32 and 0 for CRC-32.
uint32_t updateAdler32(uint32_t adler, const uint8_t *p, size_t n);
uint32_t updateCrc32(uint32_t crc, const uint8_t *p, size_t n);

}  // namespace kro::KRO_VARIANT::deflate
