// The library's one allocator.
#pragma once

#include <cstddef>
#include <cstdint>

namespace kro {

// What the blocks are made of.
struct AllocFunctions {
    void *(*allocate)(size_t size);
    void *(*allocateCleared)(size_t count, size_t size);
    void *(*resize)(void *block, size_t size);
    void (*release)(void *block);
};
extern const AllocFunctions AllocFunctionTable;

// A block at a multiple of 64, not cleared; null for no bytes, for more than 2^31 - 1 and when memory is short.
void *AllocAligned64(size_t size);
void FreeAligned64(void *block);  // null is allowed

// What the rest of the library calls.
void *AllocBuffer(size_t size);
void FreeBuffer(void *block);

}  // namespace kro

namespace kro::KRO_VARIANT {

template <class T>
T *AllocWords(uint64_t count) {
    return count > INT32_MAX / sizeof(T) ? nullptr : static_cast<T *>(AllocBuffer(count * sizeof(T)));
}

// A temporary array, released with its scope.
template <class T>
class Buffer {
  public:
    explicit Buffer(uint64_t count) : p(AllocWords<T>(count)) {}
    ~Buffer() { FreeBuffer(p); }
    Buffer(const Buffer &) = delete;
    Buffer &operator=(const Buffer &) = delete;

    operator T *() const { return p; }

  private:
    T *const p;
};

}  // namespace kro::KRO_VARIANT
