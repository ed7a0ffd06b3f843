#pragma once
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace zelk::tui {

// Files by their names alone, or with as much of their paths as tells them from others of that name.
class FileNames {
public:
    void add(std::string_view path);
    std::string of(std::string_view path) const;

private:
    std::map<std::string, std::vector<std::string>, std::less<>> paths_;  // by name
};

}  // namespace zelk::tui
