#pragma once
#include <string>
#include <string_view>
#include <utility>

namespace zelk {

inline void replace_all(std::string& text, std::string_view from, std::string_view to) {
    std::string changed;
    size_t done = 0;
    for (size_t at; (at = text.find(from, done)) != text.npos; done = at + from.size())
        changed.append(text, done, at - done).append(to);
    if (done > 0) text = std::move(changed.append(text, done));
}

}  // namespace zelk
