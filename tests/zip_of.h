#pragma once
#include <string>
#include <vector>

namespace zelk::test {

struct ZipMember {
    std::string name, content;
    bool deflated = false;
};
// `same`: all names of the directory lead to the first one's bytes.
std::string zip_of(const std::vector<ZipMember>& members, bool same = false);

}  // namespace zelk::test
