// The library's one allocator.
#pragma once

#include <cstddef>
#include <cstdint>

namespace kro {

// A block at a multiple of 64, not cleared; null for no bytes, for more than 2^31 - 1 and when memory is short.
void *AllocBuffer(size_t size);

// Releases a block of AllocBuffer; null is allowed.
void FreeBuffer(void *block);

}  // namespace kro

namespace kro::KRO_VARIANT {

template <class T>
T *AllocArray(uint64_t count) {
    return count > INT32_MAX / sizeof(T) ? nullptr : static_cast<T *>(AllocBuffer(count * sizeof(T)));
}

// A temporary array, released with its scope.
template <class T>
class Buffer {
  public:
    explicit Buffer(uint64_t count) : p(AllocArray<T>(count)) {}
    ~Buffer() { FreeBuffer(p); }
    Buffer(const Buffer &) = delete;
    Buffer &operator=(const Buffer &) = delete;

    operator T *() const { return p; }

  private:
    T *const p;
};

}  // namespace kro::KRO_VARIANT
