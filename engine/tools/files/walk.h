#pragma once
#include <optional>
#include <string>
#include <vector>

#include "base/files/fd.h"
#include "base/files/folder.h"

namespace zelk::tools {

// What stands at one place of a path: "/", a folder on the way, or the file itself.
struct Place {
    size_t prefix_length{};                // of the path
    std::optional<FileIdentity> identity;  // none: nothing is there
    bool operator==(const Place&) const = default;
};

// The way to a file as it is at this moment. A change of a file is approved for one way, and made only while
// the walk still finds the same.
struct Walk {
    std::vector<Place> places;  // from "/" to the file
    Fd folder;                  // holds the file; closed when it is missing
    const std::optional<FileIdentity>& target() const { return places.back().identity; }
};

// Takes the path folder by folder and follows no link: SymLinkLoop, NotDir. What is missing is no failure.
Result<Walk> walk_to(const std::string& path);

}  // namespace zelk::tools
