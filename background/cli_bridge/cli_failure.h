#pragma once
#include <string>
#include <string_view>

#include "background/cli_bridge/cli_kind.h"

namespace zelk::background {

// Why an agent program gave no answer: a sentence for people and a word for programs.
struct CliFailure {
    std::string message;
    std::string_view code;
};

// By what the program reported of itself, and by what else it wrote. Either may be empty.
CliFailure classify_cli_failure(CliKind kind, std::string_view model, std::string_view reported,
                                std::string_view diagnostic);

// With "…" behind the last of them where there was more.
std::string truncate_chars(std::string_view text, size_t most);

}  // namespace zelk::background
