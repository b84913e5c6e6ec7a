/*
 * Hands out blocks at multiples of 64 on top of malloc. Each keeps its raw address in the word
 * below it, where FreeAligned64() finds it, so only blocks from here may be released here. The
 * exported Free functions end on the same path.
 */
#include "core/memory.h"

#include <cstdlib>

#include "core/variant.h"
#include "kro/compression.h"

namespace kro {

namespace {

constexpr uintptr_t kAlignment = 64;

}  // namespace

const AllocFunctions AllocFunctionTable = {std::malloc, std::calloc, std::realloc, std::free};

void *AllocAligned64(size_t size) {
    if (size < 1 || size > INT32_MAX) return nullptr;
    // The extra covers the stored word and the rounding: raw 0x1010 gives block 0x1040, with the
    // address at 0x1038 on 64 bits.
    void *raw = AllocFunctionTable.allocate(size + kAlignment + sizeof raw);
    if (!raw) return nullptr;
    // The word before the block keeps the address that release() wants.
    const uintptr_t block = (reinterpret_cast<uintptr_t>(raw) + sizeof raw + kAlignment - 1) & ~(kAlignment - 1);
    reinterpret_cast<void **>(block)[-1] = raw;
    return reinterpret_cast<void *>(block);
}

void FreeAligned64(void *block) {
    if (block) AllocFunctionTable.release(static_cast<void **>(block)[-1]);
}

void *AllocBuffer(size_t size) { return AllocAligned64(size); }
void FreeBuffer(void *block) { FreeAligned64(block); }

namespace common {

void KRO_CALL krosLZ77Free_8u(LZ77State *pState) { FreeBuffer(pState); }
void KRO_CALL krosHuffFree_8u(HuffState *pState) { FreeBuffer(pState); }
void KRO_CALL krosGITFree_8u(GITState *pState) { FreeBuffer(pState); }
void KRO_CALL krosMTFFree_8u(MTFState *pState) { FreeBuffer(pState); }

}  // namespace common

}  // namespace kro
