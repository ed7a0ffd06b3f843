#include "base/process/heap.h"

#include <malloc.h>
#include <sys/mman.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <vector>

namespace zelk {
namespace {

constexpr size_t kLeast = 8 << 20, kMost = 512 << 20;
constexpr size_t kPiece = 30 << 20;  // malloc takes no more than 32 MiB at once from the heap proper
constexpr uintptr_t kPage = 4096;

// Larger blocks come from the kernel each time; more free memory than that at the heap's end goes back.
void set_limits(size_t block, size_t free_at_end) {
    ::mallopt(M_MMAP_THRESHOLD, static_cast<int>(block));
    ::mallopt(M_TRIM_THRESHOLD, static_cast<int>(free_at_end));
}

}  // namespace

void give_back_what_is_freed() { set_limits(128 << 10, 128 << 10); }

HeapGrowth::HeapGrowth(size_t bytes) : large_(bytes >= kLeast) {
    if (!large_) return;
    bytes = std::min(bytes, kMost);
    set_limits(32 << 20, 2 * kMost);

    // Once free, the pieces stay the heap's end, with what the kernel was told about them.
    std::vector<void*> pieces;
    for (size_t got = 0; got < bytes; got += kPiece) {
        void* piece = std::malloc(kPiece);
        if (!piece) break;
        pieces.push_back(piece);
        uintptr_t begin = (reinterpret_cast<uintptr_t>(piece) + kPage - 1) & ~(kPage - 1);
        uintptr_t end = (reinterpret_cast<uintptr_t>(piece) + kPiece) & ~(kPage - 1);
        (void)::madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
    }
    for (; !pieces.empty(); pieces.pop_back()) std::free(pieces.back());
}

HeapGrowth::~HeapGrowth() {
    if (large_) give_back_what_is_freed();
}

void give_back_free_memory() { (void)::malloc_trim(0); }

}  // namespace zelk
