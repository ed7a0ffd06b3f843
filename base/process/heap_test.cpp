#include "base/process/heap.h"

#include <gtest/gtest.h>

#include <array>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "tests/process_memory.h"

namespace zelk {
namespace {

#ifndef __SANITIZE_ADDRESS__  // it brings a heap of its own

// What a thread keeps of 6 MiB in small blocks that it has freed.
double kept_mib() {
    double kept = 0;
    std::thread([&] {
        const double before = test::memory_mib("VmRSS");
        std::vector<std::unique_ptr<std::array<char, 1000>>> blocks(6'000);
        for (auto& block : blocks) block = std::make_unique<std::array<char, 1000>>();
        blocks.clear();
        kept = test::memory_mib("VmRSS") - before;
    }).join();
    return kept;
}

TEST(Heap, GivesBackWhatWasFreed) {
    give_back_what_is_freed();
    EXPECT_EQ(std::string(20 << 20, 'x').back(), 'x');  // a large block, freed again
    EXPECT_LT(kept_mib(), 2);
    { const HeapGrowth history(16 << 20); }
    EXPECT_LT(kept_mib(), 2);
}

#endif

}  // namespace
}  // namespace zelk
