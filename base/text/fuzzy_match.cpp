/*
 * Decides how well typed text fits the fields of a candidate. fuzzy_match() first looks for the
 * whole query in one field, and only if that fails takes it apart into words, each of which has to
 * fit some field. A word is tried as a run of letters and digits in every field before it is tried
 * as initials in any. Case is ignored through small_letter().
 */
#include "base/text/fuzzy_match.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/cut.h"

namespace zelk {
namespace {

// Bounds the work of matching word by word. A longer query can still match as a whole.
constexpr size_t kMostCharacters = 64;

// Every byte of a character beyond ASCII counts as a letter, so that no such character is taken apart.
bool is_alphanumeric(char c) {
    // The cast matters where char is signed: there a byte from 0x80 on would be negative.
    return static_cast<unsigned char>(c) >= 0x80 || is_digit(c) || is_letter(static_cast<unsigned char>(c));
}

bool contains(std::string_view text, std::string_view part) {
    auto same = [](char a, char b) { return small_letter(a) == small_letter(b); };
    return std::search(text.begin(), text.end(), part.begin(), part.end(), same) != text.end();
}

std::optional<FuzzyMatch> match_whole(std::string_view query, std::span<const MatchField> fields) {
    std::optional<FuzzyMatch> best;
    for (size_t i = 0; i < fields.size(); i++) {
        std::string_view text = fields[i].text;
        if (!fields[i].contains_only && starts_ignoring_case(text, query)) {
            if (text.size() == query.size()) return FuzzyMatch{i, MatchTier::exact};
            // A prefix replaces a substring found in an earlier field, but not an earlier prefix,
            // so the first field wins among equals.
            if (!best || best->tier < MatchTier::prefix) best = FuzzyMatch{i, MatchTier::prefix};
        } else if (!best && contains(text, query)) {
            best = FuzzyMatch{i, MatchTier::substring};
        }
    }
    return best;
}

size_t next_alphanumeric(std::string_view text, size_t at) {
    while (at < text.size() && !is_alphanumeric(text[at])) at++;
    return at;
}

// Whether the word's letters and digits follow each other in the field, with anything else between them.
bool runs_through(std::string_view field, std::string_view word) {
    // Tries every start, also inside a word: "ab" is found in "xa-b" from index 1. The word needs
    // a letter or digit, or it would fit any field that isn't empty; fuzzy_match() skips such
    // words.
    for (size_t start = 0; start < field.size(); start++) {
        size_t f = next_alphanumeric(field, start), w = next_alphanumeric(word, 0);
        while (w < word.size() && f < field.size() && small_letter(field[f]) == small_letter(word[w])) {
            f = next_alphanumeric(field, f + 1);
            w = next_alphanumeric(word, w + 1);
        }
        if (w == word.size()) return true;
    }
    return false;
}

bool starts_word(std::string_view field, size_t at) {
    if (at == 0) return true;
    if (!is_alphanumeric(field[at])) return false;
    // A change between digits and other letters starts a word too, so "m2" and "2" can both point
    // at "model2".
    return !is_alphanumeric(field[at - 1]) || is_digit(field[at]) != is_digit(field[at - 1]);
}

// Whether the word begins like a word of the field, and the rest of it follows
// somewhere after that, in order.
bool has_initials(std::string_view field, std::string_view word) {
    size_t w = next_alphanumeric(word, 0);
    bool started = false;
    for (size_t f = 0; f < field.size() && w < word.size(); f++) {
        // Only the first letter has to start a word. For "bz" in "cab-bxz" the b of "cab" is
        // passed over, the next one counts, and z follows later. Taking the earliest fit leaves
        // the most room for the rest.
        if (small_letter(field[f]) != small_letter(word[w]) || (!started && !starts_word(field, f))) continue;
        started = true;
        w = next_alphanumeric(word, w + 1);
    }
    return w == word.size();
}

std::optional<FuzzyMatch> match_word(std::string_view word, std::span<const MatchField> fields, bool is_all) {
    for (size_t i = 0; i < fields.size(); i++) {
        // When the word is the whole query, match_whole() has already searched these fields for it
        // in vain.
        bool found = fields[i].contains_only ? !is_all && contains(fields[i].text, word)
                                             : runs_through(fields[i].text, word);
        if (found) return FuzzyMatch{i, MatchTier::words};
    }
    for (size_t i = 0; i < fields.size(); i++) {
        if (!fields[i].contains_only && has_initials(fields[i].text, word))
            return FuzzyMatch{i, MatchTier::initials};
    }
    return {};
}

}  // namespace

std::optional<FuzzyMatch> fuzzy_match(std::string_view query, std::span<const MatchField> fields) {
    query = trim(query);
    // Nothing typed fits everything, even a candidate without fields.
    if (query.empty()) return FuzzyMatch{0, MatchTier::exact};
    if (std::optional<FuzzyMatch> whole = match_whole(query, fields)) return whole;

    auto continues = [](char c) { return (c & 0xc0) == 0x80; };
    // Continuation bytes of UTF-8 aren't counted, so the limit holds for characters and not for
    // bytes.
    if (query.size() - std::ranges::count_if(query, continues) > kMostCharacters) return {};
    std::optional<FuzzyMatch> all;
    for (std::string_view rest = query; !rest.empty();) {
        std::string_view word = rest.substr(0, rest.find_first_of(" \t\r\n"));
        rest = trim(rest.substr(word.size()));
        // A word of mere punctuation asks for nothing. If there is no other, `all` stays empty and
        // nothing matches.
        if (next_alphanumeric(word, 0) == word.size()) continue;
        std::optional<FuzzyMatch> one = match_word(word, fields, word.size() == query.size());
        if (!one) return {};
        if (!all) all = one;
        // The result takes the first field that any word fitted and the weakest tier among them:
        // "foo bar" over "Foo" and "bar baz" gives field 0 and words.
        all->field = std::min(all->field, one->field);
        all->tier = std::min(all->tier, one->tier);
    }
    return all;
}

}  // namespace zelk
