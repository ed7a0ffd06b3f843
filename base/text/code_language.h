#pragma once
#include <string_view>

namespace zelk {

// What code looks like in a language, as far as colouring it goes. Lists are words with blanks between.
struct CodeLanguage {
    std::string_view name;
    std::string_view aliases;  // what stands after ``` in Markdown
    std::string_view line_comments;
    std::string_view comment_start, comment_end;
    std::string_view quotes;  // single characters
    std::string_view keywords, constants;
    bool ignore_case = false;  // of keywords and constants
    bool numbers = true;
    bool variables = false;  // $name, also in strings, and ~
    bool shell = false;      // commands, options and operators in place of keywords
    bool diff = false;       // whole lines by how they begin
};

// The language with that alias, whatever the case of its letters; null when there is none.
const CodeLanguage* find_code_language(std::string_view alias);
// By the file's name alone; null for one that isn't known.
const CodeLanguage* code_language_of(std::string_view path);

// The language that the code gives away by its first lines, null when unsure.
const CodeLanguage* detect_code_language(std::string_view code);

bool has_word(std::string_view list, std::string_view word, bool ignore_case);

}  // namespace zelk
