#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/files/fd.h"

namespace zelk::sessions {

// A JSON object that may be larger than memory: its members one after the other, and the elements
// of those that are arrays. Values come as text, for who parses them; what is passed over is only counted.
//
// SyntaxError, DuplicateMember, StreamTooLong (of a key or value), and what reading fails with.
class ObjectStream {
public:
    // Puts its next bytes there, in place of what it put there before; none at its end.
    using Source = std::function<Result<void>(std::string& piece)>;
    explicit ObjectStream(Source source) : source_(std::move(source)) {}
    explicit ObjectStream(Fd file);

    // The next member's key, whatever was taken of the one before; nothing once the object has ended, and the
    // source with it.
    Result<std::optional<std::string>> next();
    Result<std::string> value(size_t most);  // of that member
    // Of a member that is an array: the next element, good until the next call, or nothing at its end.
    Result<std::optional<std::string_view>> element(size_t most);

private:
    Result<char> look();  // at the next sign that is no blank; 0 at the end
    Result<void> expect(char sign);
    Result<void> take(std::string* value, size_t most);
    Result<bool> fill();

    Source source_;
    std::string buffer_, element_;
    size_t at_ = 0;
    std::set<std::string, std::less<>> keys_;
    enum class Place { start, value, in_array, between, end } place_{};
    bool first_ = false;  // the array's next element is its first
};

}  // namespace zelk::sessions
