#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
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

bool has_word(std::string_view list, std::string_view word, bool ignore_case);

// Words with blanks between. Every word of a code is looked for in them: most have another first letter, or
// another length.
class WordList {
public:
    constexpr WordList() = default;
    constexpr WordList(const char* words) : words_(words) {  // implicit: so they stand in tables
        for (size_t at = 0, end = 0; at < words_.size(); at = end + 1) {
            end = std::min(words_.find(' ', at), words_.size());
            sizes_[place_of(words_[at])] |= size_bit(end - at);
        }
    }
    constexpr bool empty() const { return words_.empty(); }
    bool has(std::string_view word, bool ignore_case) const {
        return !word.empty() && (sizes_[place_of(word[0])] & size_bit(word.size())) != 0 &&
               has_word(words_, word, ignore_case);
    }

private:
    static constexpr size_t place_of(char letter) { return letter & 31; }  // whatever its case
    static constexpr uint32_t size_bit(size_t size) { return 1U << std::min<size_t>(size, 31); }
    std::string_view words_;
    std::array<uint32_t, 32> sizes_{};
};

// What code looks like in a language, as far as colouring it goes. Lists are words with blanks between.
struct CodeLanguage {
    std::string_view name;
    std::string_view aliases;  // what stands after ``` in Markdown
    std::string_view line_comments;
    std::string_view comment_start, comment_end;
    std::span<const StringForm> strings;  // the first one that fits counts
    WordList keywords, constants;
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

}  // namespace zelk
