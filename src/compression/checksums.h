// The checksums of zlib and gzip streams: of what came before and n more bytes. They begin with 1 and 0.
#pragma once

#include "core/variant.h"

namespace kro {

uint32_t crc32ByTables(uint32_t crc, const uint8_t *p, size_t n);

}  // namespace kro

namespace kro::KRO_VARIANT {

uint32_t updateAdler32(uint32_t adler, const uint8_t *p, size_t n);
uint32_t updateCrc32(uint32_t crc, const uint8_t *p, size_t n);

}  // namespace kro::KRO_VARIANT
