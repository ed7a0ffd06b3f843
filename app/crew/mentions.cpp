/*
 * Finds the mention that is being typed at the end of a text, lists the names that could complete
 * it and writes the chosen one in its place; with_mention() relies on mention_query() for where
 * the begun mention starts.
 */
#include "app/crew/mentions.h"

#include "base/text/characters.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "base/text/utf8.h"

namespace zelk::app {

std::optional<std::string_view> mention_query(std::string_view text) {
    constexpr size_t kMostCharacters = 23;
    const size_t at = text.rfind('@');
    if (at == text.npos) return std::nullopt;
    if (at > 0) {  // an address isn't a mention
        // Steps back over UTF-8 continuation bytes, so that a letter of several bytes before the
        // "@" is judged whole.
        size_t before = at - 1;
        while (before > 0 && (text[before] & 0xc0) == 0x80) --before;
        if (is_word_character(utf8_step(text, before).character)) return std::nullopt;
    }
    const std::string_view query = text.substr(at + 1);
    if (query.find_first_of(",.!?\n") != query.npos || count_characters(query) > kMostCharacters)
        return std::nullopt;
    return query;
}

std::vector<std::string> mention_candidates(std::string_view query,
                                            const std::vector<background::CrewTeammate>& teammates) {
    constexpr size_t kMost = 8;
    const std::string wanted = lower_letters(query);
    std::vector<std::string> found;
    auto consider = [&](const std::string& name) {
        const std::string lower = lower_letters(name);
        // A name that is already typed in full isn't offered: "ann" finds "Anna" but not "Ann".
        if (found.size() < kMost && lower.starts_with(wanted) && lower != wanted) found.push_back(name);
    };
    for (const background::CrewTeammate& teammate : teammates) consider(teammate.name);
    consider(translate("everyone"));
    return found;
}

std::string with_mention(std::string_view text, std::string_view name) {
    std::string result;
    // For "Hi @an" and "Anna" the query has 2 bytes and the "@" one more, so "Hi " stays and "Hi
    // @Anna " comes out.
    if (const auto query = mention_query(text))
        result = text.substr(0, text.size() - query->size() - 1);
    else if (result = text; !text.empty() && trim_white_space(text).end() == text.end())
        result += ' ';
    return result.append("@").append(name).append(" ");
}

}  // namespace zelk::app
