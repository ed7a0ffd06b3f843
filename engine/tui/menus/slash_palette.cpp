/*
 * Works out from the composer's text which completions stand under it, and what tab and enter make
 * of them. update() drops the state of the former text and lists either commands and skills or the
 * words that can follow a command. before_ holds the settled part of the line, so a completed line
 * is before_ plus a name from the list. key() changes the composer and calls update() itself,
 * while line() only reads, so update() must have seen the current text before it.
 */
#include "engine/tui/menus/slash_palette.h"

#include <algorithm>

#include "base/text/fuzzy_match.h"
#include "engine/tui/commands/command_table.h"
#include "engine/tui/composer/composer.h"
#include "engine/tui/composer/mention.h"

namespace zelk::tui {
namespace {

using std::string_view;

constexpr size_t kLongestLine = 4096;  // longer texts are no commands that someone types

string_view without_blanks(string_view text) {
    // Text of nothing but blanks becomes empty here; below, npos + 1 is then 0, which gives an
    // empty result as well.
    text.remove_prefix(std::min(text.find_first_not_of(kPromptBlanks), text.size()));
    return text.substr(0, text.find_last_not_of(kPromptBlanks) + 1);
}

bool starts_with_ignoring_case(string_view text, string_view start) {
    // Only A to Z are folded; other bytes have to be equal.
    auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; };
    return text.size() >= start.size() &&
           std::ranges::equal(text.substr(0, start.size()), start, {}, lower, lower);
}

bool is_same_word(string_view a, string_view b) {
    return a.size() == b.size() && starts_with_ignoring_case(a, b);
}

// Of the words that follow a command, and of those that follow them.
string_view nothing_found(string_view line) {
    struct Row {
        string_view command, first, second;
    };
    constexpr Row kRows[] = {{"/model", "no matching models", "no matching effort"},
                             {"/effort", "no matching effort", ""},
                             {"/copy", "no matching copy targets", ""},
                             {"/login", "no matching providers", "no matching sign-in methods"},
                             {"/provider", "no matching providers", "no matching sign-in methods"}};
    // The line is before_, which ends in a blank, so the blanks tell which word is being typed:
    // "/model " has one and gets the first text, and a whole model behind it makes two and gets
    // the second. The texts are literals, so remark_ can keep a view of them.
    const size_t end = line.find(' ');
    const auto row = std::ranges::find(kRows, line.substr(0, end), &Row::command);
    if (row == std::end(kRows)) return {};
    const auto words = std::ranges::count(line, ' ');
    return words == 1 ? row->first : words == 2 ? row->second : string_view();
}

std::vector<ListView::Item> matching_words(string_view words, string_view typed) {
    std::vector<ListView::Item> items;
    while (!words.empty()) {
        size_t end = std::min(words.find(' '), words.size());
        if (starts_with_ignoring_case(words.substr(0, end), typed))
            items.push_back({.name = std::string(words.substr(0, end))});
        words.remove_prefix(std::min(end + 1, words.size()));
    }
    return items;
}

}  // namespace

void SlashPalette::update(const Composer& composer) {
    const std::string& text = composer.shown();
    if (text == text_ && !stale_) return;
    stale_ = false;
    // Closed until a list is made: each early return below leaves no list and no remark.
    open_ = chosen_by_enter_ = moved_ = false;
    meant_.clear();
    remark_ = {};
    before_.clear();
    going_on_.clear();
    text_ = text.substr(0, kLongestLine);
    // Someone who walks through the history goes on with up and down.
    if (text.size() > kLongestLine || composer.recalling()) return;
    // The list functions get views into text_, so it must not change while they run.
    string_view line = text_;
    line.remove_prefix(std::min(line.find_first_not_of(kPromptBlanks), line.size()));
    if (!line.starts_with('/')) return;
    size_t end = line.find_first_of(kPromptBlanks);
    // Without a blank the command's name is still being typed. From the first blank on, its words
    // are listed.
    if (end == string_view::npos) return list_commands(line);
    const CommandEntry* command = find_command(line.substr(0, end));
    if (!command || command->argument == CommandEntry::Argument::none) return;
    // The name comes from the table and not from the text, so completing a word also writes the
    // command by this name.
    before_ = std::string(command->name) + ' ';
    if (command->words) {
        list_words(source_.words ? source_.words(*command) : std::vector<PaletteWord>(), line.substr(end));
        chosen_by_enter_ = open_ && !command->written_out;
        return;
    }
    // chosen_by_enter_ stays false here, so enter runs the line as typed. All that follows the
    // command is compared with one word at a time: once a second word is typed, nothing matches
    // and the list is empty.
    list_ = ListView(matching_words(command->arguments, without_blanks(line.substr(end))), {}, {});
    open_ = true;
}

// The best matches first, each by the name that matched.
void SlashPalette::list_commands(string_view typed) {
    struct Found {
        int rank{};
        ListView::Item item;
    };
    std::vector<Found> found;
    for (const CommandEntry& command : commands()) {
        MatchField names[] = {{command.name}, {command.alias}};
        // An empty alias is left out of the span, so it can't take part in the match.
        auto match = fuzzy_match(typed, std::span(names, command.alias.empty() ? 1 : 2));
        if (!match || (source_.offered && !source_.offered(command))) continue;
        string_view name = names[match->field].text;
        found.push_back({match->rank(),
                         {.name = std::string(name), .cells = {{.text = std::string(command.description)}}}});
        if (sections_)
            found.back().item.cells.push_back({.text = std::string(command.section), .whole = true});
    }
    // Stable, so commands of equal rank keep the order of the table.
    std::ranges::stable_sort(found, std::greater(), &Found::rank);
    std::vector<ListView::Item> items;
    for (Found& entry : found) items.push_back(std::move(entry.item));
    // Skills follow the commands, whatever their rank, and one with a command's name is left out.
    // The substr drops the slash that update() has made sure of.
    if (source_.skills)
        for (ListView::Item& skill : source_.skills(typed.substr(1), sections_))
            if (!find_command(skill.name)) items.push_back(std::move(skill));
    list_ = ListView(std::move(items), {}, {});
    list_.select(std::string(typed));  // a whole name, before commands that are like it
    open_ = true;
    // A whole command runs as it was typed; for a part of one, enter takes the selected entry.
    chosen_by_enter_ = !find_command(typed);
}

// Goes on from word to word as far as they are whole.
void SlashPalette::list_words(const std::vector<PaletteWord>& words, string_view typed) {
    typed.remove_prefix(std::min(typed.find_first_not_of(kPromptBlanks), typed.size()));
    size_t end = typed.find_first_of(kPromptBlanks);
    // A blank behind a word settles it. With "/mods show ab", "show" is found, before_ grows from
    // "/mods " to "/mods show ", and the search goes on with " ab" in the words that follow
    // "show".
    if (end != string_view::npos) {
        for (const PaletteWord& word : words) {
            if (!is_same_word(word.name, typed.substr(0, end))) continue;
            before_ += word.name + ' ';
            return list_words(word.next, typed.substr(end));
        }
        // An unknown word leaves the list closed, so enter runs the text as typed.
        return;
    }
    std::vector<ListView::Item> items;
    string_view selected;
    for (const PaletteWord& word : words) {
        items.push_back({.name = word.name,
                         .cells = {{.text = word.detail, .searched = true}},
                         .aliases = word.aliases,
                         .kind = word.inert ? ListView::Item::Kind::disabled : ListView::Item::Kind::entry});
        if (word.goes_on) going_on_.push_back(word.name);
        if (typed.empty() ? word.current : is_same_word(word.name, typed)) selected = word.name;
    }
    list_ = ListView(std::move(items), {}, {});
    list_.filter(typed);
    list_.select(std::string(selected));
    open_ = true;
    // Set even when the filter has left entries, because remark() holds it back while the list is
    // open.
    if (!typed.empty() && !words.empty()) remark_ = nothing_found(before_);
    // What merely looks like the typed word isn't taken for it.
    meant_ = selected;
    // No whole word was typed. A beginning still counts when it fits exactly one entry, by its
    // name, an alias or the part behind the last slash: "fa" means "x/fast" beside "x/slow", but
    // with "y/fast" there too meant_ stays empty and enter leaves the line alone.
    if (!selected.empty() || typed.empty()) return;
    auto begins = [&](const PaletteWord& word) {
        const string_view name = word.name;
        auto does = [&](string_view part) { return starts_with_ignoring_case(part, typed); };
        // Without a slash rfind gives npos, and npos + 1 is 0, so the whole name is tried again.
        return does(name) || does(name.substr(name.rfind('/') + 1)) ||
               std::ranges::any_of(word.aliases, does);
    };
    if (std::ranges::count_if(words, begins) == 1) meant_ = std::ranges::find_if(words, begins)->name;
}

bool SlashPalette::key(const Key& key, Composer& composer) {
    if (key.kind == Key::Kind::escape && !remark().empty()) {
        remark_ = {};
        return true;
    }
    if (!open()) return false;
    // text_ stays as it is, so update() doesn't open the list again before the text changes or
    // renew() is called.
    if (key.kind == Key::Kind::escape) {
        open_ = false;
        remark_ = {};
        return true;
    }
    // Behind a whole word the cursor has nowhere better to go.
    if (key == Key{Key::Kind::left} && std::ranges::count(before_, ' ') > 1 && composer.shown() == before_ &&
        composer.cursor() == before_.size()) {
        // The search starts in front of the closing blank: in "/mods show " it finds the blank at
        // 5 and keeps "/mods ". More than one blank in before_ means that there is such an earlier
        // one.
        const size_t word = before_.find_last_of(' ', before_.size() - 2) + 1;
        composer.replace(0, before_.size(), before_.substr(0, word));
        update(composer);
        return true;
    }
    if (key.kind != Key::Kind::tab || key.shift) {
        // A move is remembered, because line() then takes the selected entry and no longer meant_.
        const bool moves = !key.shift && list_.key(key);
        moved_ |= moves;
        return moves;
    }
    if (list_.selected()->kind == ListView::Item::Kind::disabled) return true;
    const std::string& word = list_.selected()->name;
    // Must be complete before update() makes a new list, since word refers to an entry of the old
    // one.
    std::string line = before_ + word;
    const CommandEntry* command = find_command(line);
    const bool goes_on = std::ranges::find(going_on_, word) != going_on_.end();
    // A name in the first list that is no command is a skill and gets a blank. Behind a command, a
    // word gets one if it is in going_on_.
    const bool takes_words =
        command ? command->argument != CommandEntry::Argument::none : before_.empty();  // as skills do
    if (goes_on || takes_words) line += ' ';
    composer.replace(0, composer.shown().size(), line);
    update(composer);
    return true;
}

std::string SlashPalette::line(const Composer& composer) const {
    // The table's own words change rights: those are written out.
    if (!open() || !chosen_by_enter_) return composer.text();
    const ListView::Item& selected = *list_.selected();
    // Until someone moves, a word behind a command has to be meant by what was typed: the list can
    // have an entry selected that only resembles it. An empty meant_ gives the typed text back.
    const std::string& word = moved_ || before_.empty() ? selected.name : meant_;
    if (word.empty() || selected.kind == ListView::Item::Kind::disabled) return composer.text();
    return before_ + word;
}

std::vector<Line> SlashPalette::view(int columns, int rows, const Theme& theme) const {
    return open() ? list_.view(columns, rows, theme) : std::vector<Line>();
}

}  // namespace zelk::tui
