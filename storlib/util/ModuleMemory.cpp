// Allocation operators of one shared library. Each block carries the release routine of the library that made it, so it may
// be deleted in another library that has these operators too. Sanitizer builds keep the sanitizer's own.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <new>

// The build defines NAME_EXPORTS for the sources of the shared library NAME.
#if defined(qorRAIDProvider15_EXPORTS)
#define RELEASE_ROUTINE dllSafeDeleteRAIDMON
#elif defined(qorCLIProvider_EXPORTS)
#define RELEASE_ROUTINE dllSafeDeleteStorQor
#else
#define RELEASE_ROUTINE dllSafeDeleteStorLib
#endif

namespace {
struct alignas(std::max_align_t) Header {
    void (*release)(void* block);
};
static_assert(sizeof(Header) == 16);
} // namespace

void RELEASE_ROUTINE(void* block) { std::free(block); }

void* operator new(std::size_t size) {
    void* block = size <= SIZE_MAX - sizeof(Header) ? std::malloc(size + sizeof(Header)) : nullptr;
    if (!block) throw std::bad_alloc();
    return new (block) Header{RELEASE_ROUTINE} + 1;
}
void* operator new[](std::size_t size) { return operator new(size); }

void operator delete(void* pointer) noexcept {
    if (!pointer) return;
    Header* header = static_cast<Header*>(pointer) - 1;
    header->release(header);
}
void operator delete[](void* pointer) noexcept { operator delete(pointer); }
void operator delete(void* pointer, std::size_t) noexcept { operator delete(pointer); }
void operator delete[](void* pointer, std::size_t) noexcept { operator delete(pointer); }
#endif
