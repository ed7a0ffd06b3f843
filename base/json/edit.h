#pragma once
#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "base/json/json.h"

namespace zelk::json {

// A member's name or an element's number.
struct Step {
    Step(std::string_view key_) : key(key_) {}
    Step(const char* key_) : key(key_) {}
    Step(const std::string& key_) : key(key_) {}
    Step(std::integral auto index_) : index(static_cast<size_t>(index_)) {}

    std::string_view key;
    size_t index = SIZE_MAX;  // SIZE_MAX: a name
};
using Path = std::span<const Step>;

// Changes single places of a text and leaves all else as its author wrote it: order, spacing, numbers,
// members that nobody here knows.
//     Editor settings = TRY(Editor::open(text));
//     TRY(settings.set({"workspaces", folder, "effort"}, json::quoted("high")));
class Editor {
public:
    static Result<Editor> open(std::string text, const ParseOptions& options = {});

    Value root() const { return document_.root(); }  // as it is now; values end with the next change
    std::string_view text() const { return document_.text(); }

    // Puts a finished value there; missing objects on the way are made, new members come last, and one more
    // element than there are is added. Whether anything changed: a value that means the same stays.
    // WrongKind when something on the way is there but no object (or array), and the text stays as it was.
    Result<bool> set(Path path, std::string_view json);
    Result<bool> set(std::initializer_list<Step> path, std::string_view json) {
        return set(Path(path.begin(), path.size()), json);
    }

    // Whether there was such a member or element.
    bool remove(Path path);
    bool remove(std::initializer_list<Step> path) { return remove(Path(path.begin(), path.size())); }

private:
    explicit Editor(Document document, const ParseOptions& options)
        : document_(std::move(document)), options_(options) {}
    Result<void> replace(size_t begin, size_t end, std::string_view with);
    Document document_;
    ParseOptions options_;
};

}  // namespace zelk::json
