#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "engine/policy/action.h"

namespace zelk::policy {

// An action as the safety reviewer reads it.
struct ReviewSubject {
    enum class Kind { command, shell_input, file_mutation, tool } kind{};
    std::string shown;  // one element for each thing that is known of it; nothing in it opens or closes one
    Texts texts;        // the same as it is, where the model chose it
    Texts untrusted;    // and where others wrote it: a tool's description, a terminal's screen
    std::string line;   // for the log: the command, or the arguments
};
std::string_view subject_word(ReviewSubject::Kind kind);  // "file_mutation"

// Nothing when it can't be shown whole: what nobody has seen isn't judged. `tool` may be null.
std::optional<ReviewSubject> describe_subject(const Action& action, const ToolDefinition* tool);

// Text from outside between our own tags: it can neither close one nor open one, and hides nothing.
std::string escape_for_review(std::string_view text);

}  // namespace zelk::policy
