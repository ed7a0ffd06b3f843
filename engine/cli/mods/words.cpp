#include <fmt/format.h>

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "base/text/flags.h"
#include "base/text/nearest_name.h"
#include "engine/cli/mods/command.h"

namespace zelk::cli::mods {
namespace {

using Verb = Words::Verb;

constexpr auto kVerbs = enum_words<Verb>({{Verb::list, "list"},
                                          {Verb::show, "show"},
                                          {Verb::add, "add"},
                                          {Verb::update, "update"},
                                          {Verb::enable, "enable"},
                                          {Verb::disable, "disable"},
                                          {Verb::remove, "remove"}});
constexpr std::pair<std::string_view, Verb> kAliases[]{
    {"ls", Verb::list}, {"rm", Verb::remove}, {"on", Verb::enable}, {"off", Verb::disable}};

constexpr FlagSpec kJson[] = {{"--json"}}, kYes[] = {{"--yes"}};

std::span<const FlagSpec> flags_of(Verb verb, bool in_session) {
    if (verb == Verb::list || verb == Verb::show) return in_session ? std::span<const FlagSpec>() : kJson;
    return verb == Verb::add || verb == Verb::update ? std::span<const FlagSpec>(kYes)
                                                     : std::span<const FlagSpec>();
}

std::string_view prefix_of(bool in_session) { return in_session ? "/mods" : "zelk mod"; }

std::optional<Verb> find_verb(std::string_view word) {
    const auto alias = std::ranges::find(kAliases, word, &std::pair<std::string_view, Verb>::first);
    return alias != std::end(kAliases) ? alias->second : kVerbs.find(word);
}

Usage unknown_word(const std::string& word, bool in_session) {
    const std::string_view meant = nearest_name(word, kVerbs.words());
    return {fmt::format("'{}' isn't {} command{}{}{}", printable(word), in_session ? "a /mods" : "a zelk mod",
                        meant.empty() ? "" : "; did you mean ", meant, meant.empty() ? "." : "?"),
            {}};
}

// What is wrong with so many plain words; empty when nothing is.
std::string_view count_complaint(Verb verb, size_t count) {
    switch (verb) {
        case Verb::list: return count == 0 ? "" : "takes no arguments.";
        case Verb::add: return count == 1 ? "" : "needs one folder or git URL.";
        case Verb::update: return count <= 1 ? "" : "takes at most one mod NAME.";
        default: return count == 1 ? "" : "needs one mod NAME.";
    }
}

}  // namespace

std::variant<Words, Usage> read_words(const std::vector<std::string>& words, bool in_session) {
    if (words.empty()) return Words{};
    if (is_one_of(words[0], {"-h", "--help", "help"})) return Usage{};
    const auto verb = find_verb(words[0]);
    if (!verb) return unknown_word(words[0], in_session);
    const std::vector<std::string> rest(words.begin() + 1, words.end());
    if (std::ranges::any_of(rest, [](const std::string& word) { return is_one_of(word, {"-h", "--help"}); }))
        return Usage{{}, verb};
    Words read{.verb = *verb, .name = {}};
    FlagReader reader(flags_of(*verb, in_session), rest);
    size_t count = 0;
    while (auto item = reader.next()) {
        read.json |= item->flag == "--json";
        read.yes |= item->flag == "--yes";
        if (!item->flag.empty()) continue;
        ++count;
        read.name = item->value;
    }
    const std::string start = fmt::format("{} {}", prefix_of(in_session), kVerbs[*verb]);
    if (reader.problem()) return Usage{start + ": " + problem_text(*reader.problem()), verb};
    const std::string_view complaint = count_complaint(*verb, count);
    if (!complaint.empty()) return Usage{fmt::format("{} {}", start, complaint), verb};
    return read;
}

std::string usage_text(std::optional<Verb> verb, bool in_session) {
    struct Row {
        std::string_view usage, entry, description;
    };
    static constexpr Row kRows[] = {
        {"list{}", "list{}", "list installed mods"},
        {"show NAME{}", "show NAME{}", "show details for an installed mod"},
        {"add [--yes] <folder|git URL[@ref]>", "add SOURCE [--yes]",
         "install from a folder or git URL[@ref]"},
        {"update [--yes] [NAME]", "update [NAME] [--yes]", "update one mod, or every installed mod"},
        {"enable NAME", "enable NAME", "enable an installed mod (alias: on)"},
        {"disable NAME", "disable NAME", "disable an installed mod (alias: off)"},
        {"remove NAME", "remove NAME", "remove an installed mod"}};
    const std::string_view prefix = prefix_of(in_session);
    auto filled = [&](std::string_view text) {
        std::string out(text);
        if (out.ends_with("{}")) out.replace(out.size() - 2, 2, in_session ? "" : " [--json]");
        return out;
    };
    if (verb) return fmt::format("usage: {} {}\n", prefix, filled(kRows[static_cast<size_t>(*verb)].usage));
    std::string text = fmt::format("usage: {} <command> ...\n\n", prefix);
    for (const Row& row : kRows) text += fmt::format("  {:<28}{}\n", filled(row.entry), row.description);
    return text;
}

}  // namespace zelk::cli::mods
