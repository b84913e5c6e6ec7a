// The exported services that do the same on every processor.
#include "core/dispatch.h"
#include "kro/kro.h"

using namespace kro;

// Runs the choice without waiting for a first call, and passes on its status, 0 or 20.
KroStatus KRO_CALL krodcInit() { return compressionDomain.DispatcherInit(); }
KroStatus KRO_CALL krojInit() { return jpegDomain.DispatcherInit(); }

// The requested count is ignored, and the status says so.
KroStatus KRO_CALL krodcSetNumThreads(int32_t) { return kroStatusNoOperation; }
KroStatus KRO_CALL krojSetNumThreads(int32_t) { return kroStatusNoOperation; }

// The count is stored although the status reports no operation.
KroStatus KRO_CALL krodcGetNumThreads(int32_t *pNumThreads) {
    if (!pNumThreads) return kroStatusNullPointer;
    *pNumThreads = 1;
    return kroStatusNoOperation;
}

KroStatus KRO_CALL krojGetNumThreads(int32_t *pNumThreads) { return krodcGetNumThreads(pNumThreads); }

#ifdef _WIN32
// Windows gives up loading the library if this returns 0.
extern "C" int32_t KRO_CALL DllMain(void *, uint32_t, void *) { return 1; }
#endif
