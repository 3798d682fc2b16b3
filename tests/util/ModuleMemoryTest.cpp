// This program carries the allocation operators of a shared library itself.
#include <gtest/gtest.h>

#include "storlib/util/ModuleMemory.cpp"

namespace {

#ifdef RELEASE_ROUTINE
// Called through these, so that the compiler does not hold the pairs of new and delete against the test.
void* (*volatile allocate)(std::size_t) = operator new[];
void (*volatile release)(void*) = operator delete;
void (*volatile releaseArray)(void*) = operator delete[];

void* released = nullptr;
void releaseOfAnotherLibrary(void* block) { released = block; }

TEST(ModuleMemory, EachBlockGoesBackToTheLibraryThatMadeIt) {
    alignas(16) Header block[2] = {{releaseOfAnotherLibrary}, {nullptr}};
    releaseArray(block + 1);
    EXPECT_EQ(released, block);

    void* own = allocate(0);
    EXPECT_EQ((static_cast<Header*>(own) - 1)->release, RELEASE_ROUTINE);
    release(own);
    release(nullptr);
}

TEST(ModuleMemory, ReportsExhaustion) { EXPECT_THROW(allocate(SIZE_MAX - 8), std::bad_alloc); }
#endif

} // namespace
