#pragma once

namespace zelk {

// For a unique_ptr to what a C library made: std::unique_ptr<BIO, FreeWith<BIO_free>>.
template <auto kFree>
struct FreeWith {
    template <typename T>
    void operator()(T* it) const {
        kFree(it);
    }
};

}  // namespace zelk
