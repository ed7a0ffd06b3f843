/*
 * Turns the words after "zelk hook" into a Words value, or into a Mistake with a code and a
 * sentence. read_words first sorts flags from plain words, then checks which flags and how many
 * plain words the verb takes. kind_of reads the same words on its own and can't fail, so an answer
 * has a kind even when read_words refuses them. Both find verbs in kVerbs and take "ls" for list.
 */
#include "engine/config/words.h"

#include <algorithm>

#include "base/contains.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "base/text/flags.h"
#include "base/text/fuzzy_match.h"
#include "engine/cli/hooks/command.h"

namespace zelk::cli::hooks {
namespace {

using Verb = Words::Verb;

// read_words names all of these but --limit, which is its last, unnamed case. A flag added here
// without a branch of its own there would be taken for the limit.
constexpr FlagSpec kFlags[] = {
    {"--json", "Emit machine-readable JSON instead of text"},
    {"--match <value>", "Tool name, trigger, or other value the hooks match on"},
    {"--input <json>", "JSON object whose keys become the event's fields"},
    {"--limit <n>", "Most recent runs to show, at least 1 (default 20)"},
};

// Serves for reading a verb, for naming it in verb_word and for the suggestions in unknown_word,
// where the order decides which verb is offered first.
constexpr auto kVerbs = enum_words<Verb>({{Verb::list, "list"},
                                          {Verb::show, "show"},
                                          {Verb::trust, "trust"},
                                          {Verb::untrust, "untrust"},
                                          {Verb::enable, "enable"},
                                          {Verb::disable, "disable"},
                                          {Verb::test, "test"},
                                          {Verb::log, "log"}});

// Mistake keeps code as a view, so it must outlive the call; the callers here pass literals.
std::unexpected<Mistake> mistake(std::string_view code, std::string text) {
    return std::unexpected(Mistake{code, std::move(text)});
}

std::unexpected<Mistake> unknown_word(const std::string& word) {
    std::string text = "unknown command " + printable(word);
    // Offers the first verb in the table's order that matches, which need not be the closest one.
    // An empty word gets no suggestion.
    const auto meant = std::ranges::find_if(kVerbs.words(), [&](std::string_view verb) {
        const MatchField field{.text = verb};
        return !word.empty() && fuzzy_match(word, {&field, 1});
    });
    if (meant != kVerbs.words().end()) text += " (did you mean " + std::string(*meant) + "?)";
    return mistake("UnknownHookCommand", std::move(text));
}

}  // namespace

std::string_view verb_word(Verb verb) { return kVerbs[verb]; }

std::expected<Words, Mistake> read_words(std::span<const std::string> words) {
    Words read;
    std::vector<std::string> plain;
    // Kept as text until the verb is known. Words has a default of 20, so its limit alone couldn't
    // tell whether the flag was given.
    std::optional<std::string> limit;
    FlagReader reader(kFlags, words);
    while (auto item = reader.next()) {
        if (item->flag.empty())
            plain.emplace_back(item->value);
        else if (item->flag == "--json")
            read.json = true;
        else
            (item->flag == "--match"   ? read.match
             : item->flag == "--input" ? read.input
                                       : limit) = std::string(item->value);
    }
    // Comes right after the loop, because the loop's end alone doesn't tell whether the reader met
    // a problem.
    if (reader.problem()) return mistake("InvalidHookFlag", problem_text(*reader.problem()));
    auto too_many = [] { return mistake("TooManyHookArgs", "got too many arguments"); };
    if (plain.size() > 2) return too_many();
    if (plain.empty())
        return mistake("HookNeedsCommand",
                       "needs a command: list, show, trust, untrust, enable, disable, test, or log");
    const std::string& word = plain[0];
    // --match and --input belong to test, --limit to log; only --json goes with every verb. This
    // comes before the verb is looked up, so "shw --limit 3" is told about the flag and gets no
    // suggestion.
    if (((read.match || read.input) && word != "test") || (limit && word != "log"))
        return mistake("InvalidHookFlag", "unknown flag");
    const auto verb = word == "ls" ? std::optional(Verb::list) : kVerbs.find(word);
    if (!verb) return unknown_word(word);
    read.verb = *verb;
    const bool has_subject = plain.size() > 1;
    switch (read.verb) {
        case Verb::test:
            if (!has_subject)
                return mistake("HookTestNeedsEvent", "test needs an event name, such as PreToolUse");
            break;
        case Verb::show:
        case Verb::enable:
        case Verb::disable:
            if (!has_subject) return mistake("HookNeedsId", word + " needs the hook ID");
            break;
        case Verb::trust:
            if (has_subject)
                return mistake("HookTrustTakesNoId",
                               "trust takes no hook ID: it trusts every hook in this folder");
            break;
        // list, untrust and log take nothing after the verb.
        default:
            if (has_subject) return too_many();
    }
    if (has_subject) read.subject = plain[1];
    // Zero is refused like text that isn't a number. Without the flag the limit stays at 20.
    if (limit) {
        const auto number = config::parse_count(*limit);
        if (!number || *number == 0)
            return mistake("InvalidHookLimit", "--limit must be a positive whole number");
        read.limit = *number;
    }
    return read;
}

// Takes the first word without a leading dash as the verb and checks nothing else: "show" without
// an id is a mistake for read_words, but still "hook_show" here. No verb or an unknown one gives
// "hook"; enable and disable share "hook_state".
std::string_view kind_of(std::span<const std::string> words) {
    const auto word =
        std::ranges::find_if(words, [](const std::string& one) { return !one.starts_with('-'); });
    const auto verb = word == words.end() ? std::nullopt : *word == "ls" ? Verb::list : kVerbs.find(*word);
    if (!verb) return "hook";
    switch (*verb) {
        case Verb::list: return "hook_list";
        case Verb::show: return "hook_show";
        case Verb::trust: return "hook_trust";
        case Verb::untrust: return "hook_untrust";
        case Verb::test: return "hook_test";
        case Verb::log: return "hook_log";
        default: return "hook_state";
    }
}

}  // namespace zelk::cli::hooks
