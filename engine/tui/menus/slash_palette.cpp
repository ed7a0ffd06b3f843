#include "engine/tui/menus/slash_palette.h"

#include <algorithm>

#include "base/text/fuzzy_match.h"
#include "engine/tui/commands/command_table.h"
#include "engine/tui/composer/composer.h"

namespace zelk::tui {
namespace {

using std::string_view;

constexpr string_view kBlanks = " \t\r\n";
constexpr size_t kLongestLine = 4096;  // longer texts are no commands that someone types

struct Typed {
    string_view word, argument;
    bool has_argument{};
};
Typed split(string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
    size_t end = text.find_first_of(kBlanks);
    if (end == string_view::npos) return {text, {}, false};
    string_view rest = text.substr(end);
    rest.remove_prefix(std::min(rest.find_first_not_of(kBlanks), rest.size()));
    return {text.substr(0, end), rest.substr(0, rest.find_last_not_of(kBlanks) + 1), true};
}

bool starts_with_ignoring_case(string_view text, string_view start) {
    auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; };
    return text.size() >= start.size() &&
           std::ranges::equal(text.substr(0, start.size()), start, {}, lower, lower);
}

// The best matches first, each by the name that matched.
std::vector<ListView::Item> matching_commands(string_view word) {
    struct Found {
        int rank{};
        ListView::Item item;
    };
    std::vector<Found> found;
    for (const CommandEntry& command : commands()) {
        MatchField names[] = {{command.name}, {command.alias}};
        auto match = fuzzy_match(word, std::span(names, command.alias.empty() ? 1 : 2));
        if (!match) continue;
        string_view name = names[match->field].text;
        found.push_back({match->rank(), {std::string(name), std::string(command.description)}});
    }
    std::ranges::stable_sort(found, std::greater(), &Found::rank);
    std::vector<ListView::Item> items;
    for (Found& entry : found) items.push_back(std::move(entry.item));
    return items;
}

std::vector<ListView::Item> matching_words(string_view words, string_view typed) {
    std::vector<ListView::Item> items;
    while (!words.empty()) {
        size_t end = std::min(words.find(' '), words.size());
        if (starts_with_ignoring_case(words.substr(0, end), typed))
            items.push_back({std::string(words.substr(0, end)), {}});
        words.remove_prefix(std::min(end + 1, words.size()));
    }
    return items;
}

}  // namespace

void SlashPalette::set_arguments(string_view command, std::vector<ListView::Item> arguments) {
    auto old = std::ranges::find(arguments_, command, &Arguments::command);
    if (old == arguments_.end()) old = arguments_.insert(old, {std::string(command), {}});
    old->items = std::move(arguments);
    text_.clear();
}

void SlashPalette::update(const Composer& composer) {
    const std::string& text = composer.shown();
    if (text == text_) return;
    open_ = false;
    command_.clear();
    text_ = text.substr(0, kLongestLine);
    // Someone who walks through the history goes on with up and down.
    if (text.size() > kLongestLine || composer.recalling()) return;
    auto [word, argument, has_argument] = split(text);
    if (!word.starts_with('/')) return;
    if (!has_argument) {
        list_ = ListView(matching_commands(word), {});
        open_ = true;
        return;
    }
    const CommandEntry* command = find_command(word);
    if (!command || !command->takes_argument) return;
    auto known = std::ranges::find(arguments_, command->name, &Arguments::command);
    if (known != arguments_.end()) {
        list_ = ListView(known->items, {});
        list_.filter(argument);
    } else {
        list_ = ListView(matching_words(command->arguments, argument), {});
    }
    command_ = command->name;
    open_ = true;
}

bool SlashPalette::key(const Key& key, Composer& composer) {
    if (!open()) return false;
    if (key.kind == Key::Kind::escape) {
        open_ = false;
        return true;
    }
    if (key.kind == Key::Kind::tab && !key.shift) {
        std::string text =
            command_.empty() ? list_.selected()->name : command_ + " " + list_.selected()->name;
        const CommandEntry* command = command_.empty() ? find_command(text) : nullptr;
        if (command && command->takes_argument) text += ' ';
        composer.replace(0, composer.shown().size(), text);
        update(composer);
        return true;
    }
    return !key.shift && list_.key(key);
}

std::string SlashPalette::line(const Composer& composer) const {
    auto [word, argument, has_argument] = split(text_);
    if (open() && !has_argument && !find_command(word)) return list_.selected()->name;
    // Only what comes from a list of its own can be chosen so: the table's words change rights, and are
    // written out.
    bool listed = std::ranges::find(arguments_, command_, &Arguments::command) != arguments_.end();
    if (open() && has_argument && listed) return command_ + " " + list_.selected()->name;
    return composer.text();
}

std::vector<Line> SlashPalette::view(int columns, int rows, const Theme& theme) const {
    return open() ? list_.view(columns, rows, theme) : std::vector<Line>();
}

}  // namespace zelk::tui
