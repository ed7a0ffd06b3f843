#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace zelk::policy {

// What a reviewer quotes as its proof. White space, backslashes and the escapes of what it was shown don't
// count, and a long part of the quote does for all of it.
class Quote {
public:
    explicit Quote(std::string_view as_given);
    bool is_missing() const;  // nothing, or too little to prove anything

    struct Match {
        bool found{};
        std::vector<std::string> forms;  // what was found, as stands_in() wants it
    };
    Match find_in(std::span<const std::string> texts) const;
    static bool stands_in(std::span<const std::string> texts, const Match& match);

private:
    std::vector<std::string> forms_;  // with the escapes decoded, and as given
};

}  // namespace zelk::policy
