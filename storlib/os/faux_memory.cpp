#include "storlib/os/faux_memory.h"

#include <sys/mman.h>

#include <new>

#ifndef MAP_32BIT
#define MAP_32BIT 0 // then the address that is asked for has to do
#endif

namespace {

struct LowPages : std::pmr::memory_resource {
    void* do_allocate(std::size_t size, std::size_t) override {
        constexpr int access = PROT_READ | PROT_WRITE, kind = MAP_PRIVATE | MAP_ANONYMOUS;
        void* start = mmap(reinterpret_cast<void*>(0x40000000), size, access, kind | MAP_32BIT, -1, 0);
        if (start == MAP_FAILED) start = mmap(nullptr, size, access, kind, -1, 0);
        if (start == MAP_FAILED) throw std::bad_alloc();
        return start;
    }
    void do_deallocate(void* start, std::size_t size, std::size_t) override { munmap(start, size); }
    bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }
};

} // namespace

std::pmr::memory_resource& faux_LowMemory() {
    static LowPages pages;
    return pages;
}
