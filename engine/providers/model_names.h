#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace zelk::providers {

// Which model is meant by a name as people and models write it: "GPT-5", "sonnet", "claude opus".
struct ModelMatch {
    std::string found;               // empty: none, or several are as good
    std::vector<std::string> close;  // instead, four at most
    bool ambiguous{};                // each of them could be meant; else they are only near
};
ModelMatch match_model(const std::vector<std::string>& models, std::string_view name);

}  // namespace zelk::providers
