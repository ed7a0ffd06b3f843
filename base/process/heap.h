#pragma once
#include <cstddef>

namespace zelk {

// For a process that stays open. Else the C library raises its own limits once a large block was freed, and
// each thread's heap may keep 64 MiB that nobody uses.
void give_back_what_is_freed();

// While it lives, many small values of about so many bytes in all are made. The heap takes them from large
// pages: the first touch of a page costs more than filling it. What isn't used costs no memory.
class HeapGrowth {
public:
    explicit HeapGrowth(size_t bytes);
    ~HeapGrowth();
    HeapGrowth(const HeapGrowth&) = delete;
    HeapGrowth& operator=(const HeapGrowth&) = delete;

private:
    bool large_;
};

// What was freed between other things goes back to the kernel, too. Takes milliseconds.
void give_back_free_memory();

}  // namespace zelk
