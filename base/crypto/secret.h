#pragma once
#include <cstddef>
#include <string>
#include <string_view>

namespace zelk {

// Overwrites the bytes in a way that the compiler keeps.
void wipe(void* bytes, size_t size);
void wipe(std::string& text);  // and empties it

// A token, key or password: wiped when it goes, and never printed: reveal() is the only way in.
class Secret {
public:
    Secret() = default;
    explicit Secret(std::string_view text) : text_(text) {}
    static Secret take(std::string&& text);  // moves the text in and wipes what is left behind
    Secret(const Secret&) = default;
    Secret(Secret&& other) noexcept;
    Secret& operator=(const Secret& other);
    Secret& operator=(Secret&& other) noexcept;
    ~Secret() { wipe(text_); }

    bool empty() const { return text_.empty(); }
    std::string_view reveal() const { return text_; }
    bool operator==(const Secret& other) const;  // in constant time

private:
    std::string text_;
};

}  // namespace zelk
