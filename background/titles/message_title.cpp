/*
 * Makes a conversation's title from its first line that says something, and falls back in steps
 * when that line gives none. Lines pass a filter for code, rules and markup, lose their image
 * labels, and are skipped if they are small talk or begin with an address. On the way Subjects
 * notes the first domain, file and skill, which serve if the words fail; after them comes a fixed
 * phrase in the language of the interface. Where the outcome is generic, the reply is searched
 * with the same filter for a better one.
 */
#include "background/titles/message_title.h"

#include <algorithm>

#include "background/titles/title_words.h"
#include "base/contains.h"
#include "base/text/ascii.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/line_diff.h"
#include "engine/conversation/context_blocks.h"
#include "engine/conversation/image.h"

namespace zelk::background {
namespace {

// compose_title keeps to a much shorter limit, but the titles that Subjects makes don't pass
// through it.
constexpr size_t kLongestTitle = 255;  // what only looks like an address or a file's name has no end
// Lower case and without end marks, as is_small_talk brings a line into that form before it
// compares. The whole line has to match: "hi there" is small talk, "hi there, fix it" isn't.
constexpr std::string_view kSmallTalk[] = {"hi",           "yo",
                                           "ok",           "gm",
                                           "hey",          "sup",
                                           "alr",          "okay",
                                           "hello",        "please",
                                           "thanks",       "alright",
                                           "hi zelk",      "hi there",
                                           "hey zelk",     "hey there",
                                           "thank you",    "hello zelk",
                                           "hello there",  "good morning",
                                           "good evening", "good afternoon"};
constexpr std::string_view kGenericTitles[] = {"help",       "test",        "testing",
                                               "question",   "fix this",    "quick chat",
                                               "check this", "code review", "look at this"};
constexpr std::string_view kPlaceholders[] = {"untitled",
                                              "new task",
                                              "new chat",
                                              "untitled chat",
                                              "untitled task",
                                              "untitled session",
                                              "untitled conversation"};
// Each ends with its blank, so "this " takes "This adds" but leaves "Thistle" alone.
constexpr std::string_view kReplyOpeners[] = {
    "sure! ",          "sure, ",      "sure. ",      "of course! ", "of course, ",
    "happy to help! ", "i'll ",       "i will ",     "i can ",      "i've ",
    "i have ",         "let me ",     "let's ",      "here is ",    "here's ",
    "heres ",          "below is ",   "this ",       "we can ",     "we'll ",
    "to do this, ",    "certainly! ", "certainly, ", "got it! ",    "got it, "};

// "Thanks!!" is looked up as "thanks". Of a line that is all marks nothing is left, since npos + 1
// is 0, and the empty text isn't in the list.
bool is_small_talk(std::string_view line) {
    return contains(kSmallTalk, lower_ascii(line.substr(0, line.find_last_not_of(",.!?") + 1)));
}

// The lines that say something, without code blocks and rules.
template <typename Use>
void for_each_meaningful_line(std::string_view text, Use use) {
    // A fence that is never closed hides all that follows it.
    bool in_code = false;
    for (std::string_view line : split_lines(text)) {
        line = trim(line);
        if (line.starts_with("```")) {
            in_code = !in_code;
            continue;
        }
        if (line.empty() || in_code || line[0] == '<' || line.find_first_not_of("#*-=_`") == line.npos)
            continue;
        // `use` returns true to see the next line and false to end the walk.
        if (!use(line)) return;
    }
}

template <typename Use>
void for_each_word(std::string_view line, Use use) {
    for (size_t at = 0; (at = line.find_first_not_of(" \t", at)) != line.npos;) {
        size_t end = std::min(line.find_first_of(" \t", at), line.size());
        use(line.substr(at, end - at));
        at = end;
    }
}

// What a message was about, for when its words make no title.
struct Subjects {
    // The first of each kind stays, over all lines that are collected.
    std::string domain, file, skill;

    void collect(std::string_view line) {
        for_each_word(line, [&](std::string_view word) {
            if (domain.empty()) domain = domain_of(word);
            // A file may be given as "@src/app/main.cpp"; without the "@" it is recognised as a
            // path and noted as "main.cpp".
            std::string_view path = word.starts_with('@') ? word.substr(1) : word;
            if (file.empty() && looks_like_path(path)) file = path_file_name(path);
            if (skill.empty() && word.size() > 1 && word[0] == '$') {
                skill = word.substr(1);
                for (char& c : skill)
                    if (c == '-' || c == '_') c = ' ';
            }
        });
    }

    // The scheme has to go before the cut at "/", or "https:" would be all that is left. A dot
    // inside the word is enough to count, so "main.cpp" passes as well, while "etc." loses its dot
    // in the first trim and doesn't.
    static std::string_view domain_of(std::string_view word) {
        word = trim(word, "\"'(),.<>[]");
        for (std::string_view scheme : {"https://", "http://"})
            if (word.starts_with(scheme)) {
                word.remove_prefix(scheme.size());
                break;
            }
        word = trim(word.substr(0, word.find_first_of("#/?")));
        if (word.starts_with("www.")) word.remove_prefix(4);
        return word.contains('.') ? word : std::string_view();
    }

    std::string title() const {
        return !domain.empty() ? "Inspect " + domain : !file.empty() ? "Review " + file : std::string();
    }
};

// The marker goes first because a lead-in is only found at the very start: "- can you fix the
// build?" becomes "can you fix the build?", then "fix the build?", and at last "Fix the build".
std::string title_of_line(std::string_view line, std::string_view prefix = {}) {
    return compose_title(clean_title_words(strip_lead_in(strip_list_markers(line))), prefix);
}

// "/plan the work": a title with its mode; empty when the line is no command.
std::string command_title(std::string_view line) {
    if (!line.starts_with('/')) return {};
    const size_t end = std::min(line.find_first_of(" \t"), line.size());
    std::string_view command = line.substr(1, end - 1), rest = trim(line.substr(end));
    auto is_word = [](char c) { return is_letter_or_digit(c) || c == '-' || c == '_'; };
    // "/usr/bin" holds a second slash, so it is no command and the line is treated like any other.
    if (command.empty() || !std::ranges::all_of(command, is_word)) return {};
    // "/plan the work" gives "Plan: the work". A command without a mode has an empty prefix, so
    // its title is made of the remaining words alone.
    std::string title = rest.empty() ? std::string() : title_of_line(rest, mode_title_prefix(command));
    return title.empty() ? command_only_title(command) : title;
}

}  // namespace

std::string title_from_message(std::string_view message) {
    // Asked of the whole message, since the walk below skips the code and couldn't tell.
    const bool has_code = message.contains("```");
    Subjects subjects;
    std::string title;
    bool spoke = false;
    for_each_meaningful_line(conversation::strip_context_blocks(message), [&](std::string_view line) {
        // Several images may stand in front of the words; each round takes one label, and size 0
        // ends the loop.
        while (const size_t label = conversation::read_image_label(line).size)
            line = trim(line.substr(label));
        if (line.empty() || is_small_talk(line)) return true;
        // Has to come before the check for an address: a line that is skipped for it still leaves
        // its domain for "Inspect …".
        subjects.collect(line);
        if (looks_like_url(line)) return true;
        spoke = true;
        title = command_title(line);
        if (title.empty()) title = title_of_line(line);
        // The first line that speaks decides, also when its title is empty; later lines aren't
        // tried.
        return false;
    });
    if (title.empty()) title = subjects.title();
    // Reached when a skill stood behind an address that gave no domain, such as a host without a
    // dot.
    if (title.empty() && !spoke && !subjects.skill.empty()) title = title_of_line(subjects.skill);
    if (!title.empty()) return std::string(first_characters(title, kLongestTitle));
    return translate(has_code ? "Code review"_t : spoke ? "New task"_t : "Quick chat"_t);
}

std::string title_from_exchange(std::string_view message, std::string_view reply) {
    std::string title = title_from_message(message);
    if (!is_generic_title(title)) return title;
    for_each_meaningful_line(reply, [&](std::string_view line) {
        std::string_view sentence = strip_list_markers(line);
        if (size_t end = sentence.find(". "); end != sentence.npos && end >= 8)
            sentence = sentence.substr(0, end);
        for (int pass = 0; pass < 3; ++pass) {
            const std::string lower = lower_ascii(sentence);
            auto opener =
                std::ranges::find_if(kReplyOpeners, [&](std::string_view o) { return lower.starts_with(o); });
            if (opener == std::end(kReplyOpeners)) break;
            sentence = trim(sentence.substr(opener->size()));
        }
        std::string found = compose_title(clean_title_words(sentence));
        // Too little to be better than what there is, so the next line gets its turn. If none is
        // good enough, the message's own title is returned.
        if (is_generic_title(found) || count_characters(found) <= 5) return true;
        title = std::move(found);
        return false;
    });
    return title;
}

bool is_generic_title(std::string_view title) {
    title = trim(title);
    if (is_placeholder_title(title) || contains(kGenericTitles, lower_ascii(title))) return true;
    // title_from_message returns these three translated, so they are compared translated. Their
    // English forms are in the lists above and are found whatever the language is.
    return title == translate("New task") || title == translate("Quick chat") ||
           title == translate("Code review");
}

// Blanks alone count as empty, and that is asked first because title[0] needs a character.
bool is_placeholder_title(std::string_view title) {
    title = trim(title);
    return title.empty() || title[0] == '<' || contains(kPlaceholders, lower_ascii(title));
}

}  // namespace zelk::background
