#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

#include "base/text/code_language.h"

namespace zelk {

enum class CodeKind : uint8_t {
    keyword,
    string,
    number,   // and the options of commands
    comment,  // and the headers of diffs
    command,
    variable,
    op,
    constant,
    type,
    punctuation,
    call,   // a name before an opening bracket
    added,  // whole lines of a diff
    removed,
    hunk,
};

struct CodeSpan {
    uint32_t start{}, size{};
    CodeKind kind{};
    bool operator==(const CodeSpan&) const = default;
};

// The parts of code that have a colour of their own, in order; what lies between has none.
std::vector<CodeSpan> code_spans(std::string_view code, const CodeLanguage& language);

}  // namespace zelk
