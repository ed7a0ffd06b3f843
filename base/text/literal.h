#pragma once
#include <cstddef>
#include <string>
#include <string_view>

namespace zelk {

// Looks for one text in many others, as fast as memory is read.
class Literal {
public:
    explicit Literal(std::string text, bool ignore_case = false);  // of ASCII letters

    // Where it begins, at or after `from`; npos when it isn't there. The empty text is found everywhere.
    size_t find_in(std::string_view text, size_t from = 0) const;
    const std::string& text() const { return text_; }  // in lower case when the case is ignored

private:
    // One byte of the text that is looked for first. Letters whose case is ignored get their case bit set.
    struct Probe {
        size_t offset = 0;
        char byte = 0, case_bit = 0;
    };
    Probe probe(size_t offset) const;
    bool is_at(const char* place) const;
    size_t find_by_bytes(std::string_view text, size_t from, size_t last) const;
    size_t find_by_vectors(std::string_view text, size_t from, size_t last) const;

    std::string text_;
    bool ignore_case_;
    Probe rarest_, next_;
};

}  // namespace zelk
