#pragma once
#include <span>
#include <string_view>

namespace zelk {

// How a kind of string begins and ends.
struct StringForm {
    std::string_view open, close;
    bool escapes = true;  // a backslash takes the next character along
    bool over_lines = false;
    bool one_character = false;  // with more, the quote opens nothing: Rust's 'a is a lifetime
    bool named = false;          // as C++'s R"name(…)name"
    bool begins_word = false;    // behind a letter it opens nothing: "don't"
};

// What code looks like in a language, as far as colouring it goes. Lists are words with blanks between.
struct CodeLanguage {
    std::string_view name;
    std::string_view aliases;  // what stands after ``` in Markdown
    std::string_view line_comments;
    std::string_view comment_start, comment_end;
    std::span<const StringForm> strings;  // the first one that fits counts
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
