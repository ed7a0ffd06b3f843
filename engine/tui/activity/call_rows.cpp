/*
 * Draws the rows that tell of a run of tool calls. call_rows has group_calls sort the cards into
 * groups; a lone group gets one row worded by Summaries, several get a line of counts from Header
 * with a row for each group beneath. A Summary keeps its main part, its tail and the reason for a
 * failure apart until fit joins them for the width, and a reason that finds no room there is
 * wrapped below the row. Changed lines come after the groups, then the output of a command that
 * still runs. A collapsed look ends after the first row and its reason.
 */
#include "engine/tui/activity/call_rows.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <iterator>
#include <numeric>
#include <optional>
#include <set>

#include "base/files/path.h"
#include "base/text/code_language.h"
#include "base/text/counted.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/letters.h"
#include "engine/tools/wording/titles.h"
#include "engine/tui/activity/call_groups.h"
#include "engine/tui/activity/command_names.h"
#include "engine/tui/render/code_rows.h"
#include "engine/tui/render/diff_rows.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

using Stage = ToolCard::Stage;

// The most rows of live output below a call that still runs.
constexpr int kOutputRows = 5;
// How many command names one row lists; older ones shrink to a count such as "+2".
constexpr size_t kMostCommands = 3;

// A row in two parts: the second stays when room is short.
struct Summary {
    Line main, tail;
    std::string
        reason{};  // why it failed: before the tail, or in a row of its own where it has no room there
};

// Leaves the reason to who draws that row.
Line fit(Summary& row, int columns, const Style& look) {
    // The reason joins the tail if everything fits, or if the tail with it takes at most half the
    // width. At 40 columns, a main part of 35 and such a tail of 12 need 47, but twice 12 is
    // within 40: the reason goes in and the main part is then cut to 28. With a tail of 25 the
    // reason would stay in the row for the caller.
    if (!row.reason.empty()) {
        Line tail{{": " + row.reason, look, {}}};
        std::ranges::copy(row.tail, std::back_inserter(tail));
        const int both = line_width(tail);
        if (line_width(row.main) + both <= columns || columns >= 2 * both) {
            row.tail = std::move(tail);
            row.reason.clear();
        }
    }
    const int tail = line_width(row.tail);
    const bool fits = line_width(row.main) + tail <= columns;
    // A tail wider than half the row doesn't squeeze the main part: the joined line is cut at its
    // end instead.
    if (!fits && columns >= 2 * tail) row.main = shorten_line(row.main, columns - tail);
    for (const Span& span : row.tail) append(row.main, span.text, span.style, span.link);
    return fits ? std::move(row.main) : fit_line(std::move(row.main), columns);
}

std::vector<tools::ShownCall> shown_calls(const CallGroup& group) {
    std::vector<tools::ShownCall> calls;
    for (const ToolCard* card : group.calls) calls.push_back(card->shown());
    return calls;
}

// " (2 on remote, 1 on isolated)", unless all ran there.
std::string places_of(std::span<const tools::ShownCall> commands) {
    if (tools::placed_together(commands)) return {};
    std::string text;
    using Placement = policy::CommandAction::Placement;
    // Only these two places are counted. Calls elsewhere add nothing, and without a call at either
    // the text stays empty.
    for (const Placement placement : {Placement::remote, Placement::isolated})
        if (const auto count = std::ranges::count(commands, placement, &tools::ShownCall::placement))
            text += fmt::format("{}{} {}", text.empty() ? " (" : ", ", count, tools::place_words(placement));
    return text.empty() ? text : text + ")";
}

// Turns one group into a Summary. The look and the theme are held by reference and must outlive
// it; the text style is copied, so that a temporary may be passed for it.
class Summaries {
public:
    Summaries(const CallRowsLook& look, const Theme& theme, const Style& text)
        : look_(look), theme_(theme), text_(text) {}

    Summary of(const CallGroup& group, int columns) const {
        const ToolCard& card = speaker(group);
        const size_t count = group.calls.size();
        Summary row = about(group, card, columns);
        // tries includes the failures that group_calls left out before this call: two of them and
        // then a success make 3. With several calls in the group the number would be true of the
        // last one only, so it isn't told.
        if (group.tries > 1 && count == 1)
            note(row.tail, fmt::format(" · {} try", tools::ordinal(group.tries)));
        return row;
    }

private:
    // The call that says how the row stands: one that runs, else the last.
    static const ToolCard& speaker(const CallGroup& group) {
        // Goes from the newest back, so that of several calls still running the latest one speaks.
        for (auto card = group.calls.rbegin(); card != group.calls.rend(); ++card)
            if (!(*card)->ended()) return **card;
        return *group.calls.back();
    }

    void note(Line& line, std::string_view text) const { append(line, text, quiet(theme_.dim)); }

    // Picks the wording by kind, and what breaks out of the switch is told by single. A closed
    // group holds just the call it began with; reads, changes, searches and pages in such a group
    // go to single, whose headline can give a reason.
    Summary about(const CallGroup& group, const ToolCard& card, int columns) const {
        const size_t count = group.calls.size();
        const std::string& text = card.subject.text;
        switch (group.kind) {
            case CallKind::read:
                if (!group.closed && card.file) return files_read(group, card, columns);
                break;
            case CallKind::change:
                if (!group.closed && card.file) return change(group, card);
                break;
            case CallKind::search:
                if (!group.closed && !text.empty()) return searches(group, card, columns);
                break;
            case CallKind::command:
                // The same command run again goes on to single and gets a count such as " ×3";
                // commands that differ are listed by name.
                if (count > 1 && !same_command(group)) return commands(group, card, columns);
                break;
            case CallKind::terminal:
                if (!card.failed() && card.stage <= Stage::completed && !card.held && !text.empty()) {
                    Summary row{verb_and_code(tools::terminal_verb(card.shown()), text), {}};
                    if (count > 1) note(row.tail, repeated(group));
                    return row;
                }
                break;
            case CallKind::more_output:
                // When all of several calls ask for such records, only their number is told. One
                // alone, or a mixture with other sources, goes on to the wording below.
                if (count > 1 && std::ranges::all_of(group.calls, is_record_of_compaction))
                    return {
                        plain(card.ended()
                                  ? fmt::format("Re-read {} earlier results from before compaction", count)
                                  : fmt::format("Re-reading {} earlier results", count)),
                        {}};
                if (!card.failed() && card.stage <= Stage::completed && !card.subject.source.empty())
                    return more_output(group, card, columns);
                break;
            case CallKind::page:
                if (!group.closed && !text.empty()) return pages(group, card, columns);
                break;
            case CallKind::web_search:
                if (!card.failed() && card.stage <= Stage::completed)
                    return {plain(tools::web_search_words(card.shown())), {}};
                break;
            default: break;
        }
        Summary row = single(card);
        if (count > 1) note(row.tail, repeated(group));
        return row;
    }

    Line plain(std::string_view text) const { return {{std::string(text), text_, {}}}; }

    Line verb_and_code(std::string_view verb, std::string_view code) const {
        Line line = plain(std::string(verb) + " ");
        // Shell colours are for a row that stands alone, whose style is theme.text; under a header
        // the quiet style is passed without a language.
        const CodeLanguage* shell = text_ == theme_.text ? find_code_language("sh") : nullptr;
        for (const Span& span : coloured_code(one_line(code, 4096), shell, theme_, text_))
            append(line, span.text, span.style);
        return line;
    }

    Line file_link(const CardFile& file) const {
        return {{look_.names ? look_.names->of(file.path) : file.path, text_, file.link}};
    }

    // Goes by the headline: a command's subject is set as code, a file's as a link, a page's with
    // its host, and others as they are. The reason is kept aside, since only fit knows the width
    // and whether there is room for it in the row.
    Summary single(const ToolCard& card) const {
        const Headline head = headline(card);
        Summary row;
        if (card.subject.kind == CallKind::command) {
            row.main = head.subject.empty() ? plain(head.verb) : verb_and_code(head.verb, head.subject);
        } else {
            row.main = plain(head.verb);
            if (!head.subject.empty()) {
                append(row.main, " ", text_);
                if (card.file)
                    for (const Span& span : file_link(*card.file))
                        append(row.main, span.text, span.style, span.link);
                else
                    append(row.main, page_subject(card).value_or(head.subject), text_);
            }
        }
        row.reason = head.reason;
        if (is_held_command(card)) note(row.tail, " · safety caution");
        return row;
    }

    static bool is_record_of_compaction(const ToolCard* card) {  // "T12"
        const std::string& name = card->subject.text;
        // One of these letters and then digits only: "T" is too short, and "T12a" has something
        // after the digits.
        return name.size() > 1 && std::string_view("TMLPtmlp").contains(name[0]) &&
               name.find_first_not_of("0123456789", 1) == name.npos;
    }

    // "page.html · example.org"
    static std::optional<std::string> page_subject(const ToolCard& card) {
        if (card.subject.kind != CallKind::page || card.subject.text.empty()) return std::nullopt;
        std::string label = tools::page_label(card.subject.text);
        const std::string host = tools::page_host(card.subject.text);
        // A label that is the host already isn't followed by it again.
        return host.empty() || label == host ? label : label + " · " + host;
    }

    // The place counts too: the same text run at two places isn't a repeat and is worded by
    // commands.
    static bool same_command(const CallGroup& group) {
        return std::ranges::all_of(group.calls, [&](const ToolCard* card) {
            return card->subject.text == group.calls[0]->subject.text &&
                   card->placement == group.calls[0]->placement;
        });
    }

    // Tells how many calls there were and how they went. Three runs of which the first two failed
    // give " ×3" and that the third passed; while the last still runs, or if it failed as well,
    // the number of failures is told instead. The later assignments replace " ×3" for kinds that
    // have a word of their own.
    static std::string repeated(const CallGroup& group) {
        const size_t count = group.calls.size();
        const auto failed = static_cast<size_t>(std::ranges::count_if(group.calls, &ToolCard::failed));
        std::string text = fmt::format(" ×{}", count);
        if (group.kind == CallKind::terminal) text = fmt::format(" · {} calls", count);
        if (group.kind == CallKind::subagent)
            text = fmt::format(" · {} {}", count,
                               group.calls.back()->subject.action == "message" ? "messages" : "calls");
        if (group.kind == CallKind::more_output && group.calls.back()->subject.query.empty())
            text = fmt::format(" · {} parts", count);
        if (!failed) return text;
        const ToolCard& last = *group.calls.back();
        if (last.ended() && !last.failed())
            return text + fmt::format(" · passed on the {} run", tools::ordinal(count));
        return text + fmt::format(" · {} failed", failed);
    }

    // The newest stand last, and stay when room is short.
    Line list(Line line, const std::vector<Line>& items, int columns, size_t most = SIZE_MAX) const {
        // items must not be empty, as the index starts at the last one, which is listed whatever
        // its width. An older item is taken only if it fits together with the "+N, " for those
        // still hidden. With "Read ", four names of 4 columns each and a width of 20, the last two
        // take 15 and "+2, " another 4; a third name would make 21 even without a count, so the
        // row reads "Read +2, c.cc, d.cc".
        size_t from = items.size() - 1;
        int used = line_width(line) + line_width(items[from]);
        for (; from > 0 && items.size() - from < most; --from) {
            // Once the oldest item is taken nothing is left to hide, so at from == 1 no room is
            // kept for a count.
            const int hidden = from > 1 ? static_cast<int>(fmt::formatted_size("+{}, ", from - 1)) : 0;
            used += line_width(items[from - 1]) + 2;
            if (used + hidden > columns) break;
        }
        if (from > 0) note(line, fmt::format("+{}, ", from));
        for (size_t i = from; i < items.size(); ++i) {
            if (i > from) append(line, ", ", text_);
            for (const Span& span : items[i]) append(line, span.text, span.style, span.link);
        }
        return line;
    }

    // Each once, where it came last.
    template <typename Key, typename Item>
    static std::vector<Line> items(const CallGroup& group, const Key& key, const Item& item) {
        std::vector<Line> found;
        std::set<std::string> seen;
        // Seen from the back, the first call with a key is its latest, and the reversal brings
        // back the order: a, b, a gives b, a.
        for (auto card = group.calls.rbegin(); card != group.calls.rend(); ++card)
            if (seen.insert(key(**card)).second) found.push_back(item(**card));
        std::ranges::reverse(found);
        return found;
    }

    // group_key has reads share a group only if they have a file, so file can be followed in all
    // of them here. One file read in pieces gets the number of parts, one read once gets its
    // lines; with several files neither is told.
    Summary files_read(const CallGroup& group, const ToolCard& card, int columns) const {
        const std::vector<Line> files = items(
            group, [](const ToolCard& each) { return each.file->path; },
            [&](const ToolCard& each) { return file_link(*each.file); });
        Summary row{list(plain(card.ended() ? "Read " : "Reading "), files, columns), {}};
        if (files.size() > 1) return row;
        if (group.calls.size() > 1)
            note(row.tail, fmt::format(" · {} parts", group.calls.size()));
        else
            note(row.main, card.file->lines);
        return row;
    }

    Summary change(const CallGroup& group, const ToolCard& card) const {
        Summary row = single(card);
        uint64_t additions = 0, deletions = 0;
        size_t writes = 0;
        for (const ToolCard* each : group.calls) {
            writes += each->call.name == "write_file";
            // A call without a committed file adds no lines, though it still counts as one of the
            // group's calls below.
            if (!each->result || !each->result->file) continue;
            additions += each->result->file->additions;
            deletions += each->result->file->deletions;
        }
        append_counts(row.tail, additions, deletions, theme_);
        // One write_file and two edits make "3 changes"; only writes or only edits keep their own
        // word.
        if (const size_t count = group.calls.size(); count > 1)
            note(row.tail, fmt::format(" · {} {}", count,
                                       writes == count ? "writes"
                                       : writes        ? "changes"
                                                       : "edits"));
        return row;
    }

    Summary searches(const CallGroup& group, const ToolCard& card, int columns) const {
        const std::vector<Line> patterns = items(
            group, [](const ToolCard& each) { return each.subject.text; },
            [&](const ToolCard& each) { return plain(one_line(each.subject.text, 200)); });
        // The speaker's tool holds for all, as searches share a group only under the same call
        // name.
        const bool names = card.call.name == "glob_files";
        const std::string_view verb = card.ended() ? names ? "Matched " : "Searched "
                                      : names      ? "Matching "
                                                   : "Searching ";
        Summary row{list(plain(verb), patterns, columns), {}};
        // One pattern searched again needs a count; several patterns show by themselves that there
        // was more than one call.
        if (patterns.size() == 1 && group.calls.size() > 1) note(row.tail, repeated(group));
        return row;
    }

    Summary commands(const CallGroup& group, const ToolCard& card, int columns) const {
        std::vector<std::string> names;
        for (const ToolCard* each : group.calls) {
            std::vector<std::string> its = command_names(each->subject.text);
            if (its.empty()) its.push_back(each->subject.text);
            for (std::string& name : its) {
                // Taking out an earlier mention first leaves the name once, at its latest place:
                // git, ls, git becomes ls, git. list depends on this order to keep the newest.
                std::erase(names, name);
                names.push_back(std::move(name));
            }
        }
        std::vector<Line> shown;
        for (const std::string& name : names) shown.push_back(plain(one_line(name, 60)));
        Summary row;
        note(row.tail, fmt::format(" · {} calls", group.calls.size()));
        std::string verb = card.ended() ? "Ran " : "Running ";
        // A place that all share goes into the verb. Where they differ, call_rows adds the places
        // for a lone group, and Header does so in a line that names the commands.
        if (tools::placed_together(shown_calls(group)))
            verb += std::string(tools::place_words(card.placement)) + " ";
        // The tail's width is taken off beforehand, so that list hides older names before fit has
        // to cut into the newer ones.
        row.main = list(plain(verb), shown, columns - line_width(row.tail), kMostCommands);
        return row;
    }

    static std::string source_name(const ToolCard& card) {
        const std::string& source = card.subject.source;
        std::string shown = join(command_names(source), ", ");
        // A path gives its file's name: "/tmp/out.txt" and "logs/out.txt" both become "out.txt".
        // Text with a space counts as a command line unless it starts with a slash, so "cat
        // logs/out.txt" keeps what command_names found.
        if (source.starts_with('/') || (!source.contains(' ') && source.contains('/')))
            shown = file_name(source);
        return one_line(shown.empty() ? source : shown, 200);
    }

    Summary more_output(const CallGroup& group, const ToolCard& card, int columns) const {
        Summary row;
        // group_key keeps different queries apart, so the speaker's query holds for the whole
        // group. A query with straight quotes in it is set in curly ones, or its ends would be
        // hard to tell.
        if (const std::string query = cut_end(one_line(card.subject.query, 200), 60); !query.empty()) {
            const bool quotes = query.contains('"');
            row.main = plain(fmt::format("{} {} output for {}{}{}", card.ended() ? "Searched" : "Searching",
                                         source_name(card), quotes ? "“" : "\"", query, quotes ? "”" : "\""));
        } else {
            const std::vector<Line> sources =
                items(group, source_name, [&](const ToolCard& each) { return plain(source_name(each)); });
            row.main = list(plain(card.ended() ? "Read more output from " : "Reading more output from "),
                            sources, columns);
            // A list of several sources stands without a number; only a single source gets the
            // count of its parts.
            if (sources.size() > 1) return row;
        }
        if (group.calls.size() > 1) note(row.tail, repeated(group));
        return row;
    }

    Summary pages(const CallGroup& group, const ToolCard& card, int columns) const {
        const std::vector<Line> labels = items(
            group, [](const ToolCard& each) { return each.subject.text; },
            [&](const ToolCard& each) { return plain(tools::page_label(each.subject.text)); });
        Summary row;
        // Pages share a group by host, so the speaker's host holds for all labels. It goes into
        // the tail, where it stays when the labels are shortened, unless the first label is the
        // host itself.
        if (std::string host = tools::page_host(card.subject.text);
            !host.empty() && labels[0][0].text != host)
            note(row.tail, " · " + host);
        row.main =
            list(plain(card.ended() ? "Fetched " : "Fetching "), labels, columns - line_width(row.tail));
        return row;
    }

    const CallRowsLook& look_;
    const Theme& theme_;
    const Style text_;
};

// What the calls did, counted by their kinds.
class Header {
public:
    Header(std::span<const CallGroup> groups, std::span<const ToolCard* const> cards, const Theme& theme)
        : theme_(theme), all_(cards.size()) {
        // Deeds are counted from the groups, which lack the failed tries that a later call put
        // right.
        for (const CallGroup& group : groups)
            for (const ToolCard* card : group.calls) add(*card);
        // Outcomes and sorts are counted from all the cards, so that a denied or cancelled call is
        // told of even where it adds no deed. The index is within outcomes_ only because
        // outcome_of returns no word that kOutcomes lacks.
        for (const ToolCard* card : cards) {
            held_ += card->held;
            deferred_ += card->stage == Stage::deferred;
            if (const std::string_view word = outcome_of(*card); !word.empty())
                ++outcomes_[static_cast<size_t>(std::ranges::find(kOutcomes, word) - kOutcomes.begin())];
            const std::string_view sort = sort_of(*card);
            if (sort.empty()) continue;
            auto known = std::ranges::find(sorts_, sort, &Sort::first);
            if (known == sorts_.end()) known = sorts_.insert(known, {sort, 0});
            ++known->second;
        }
        for (size_t kind = 0; kind < kCallKinds; ++kind)
            if (!calls_[kind].empty()) order_.push_back(kind);
        // Stable, so that kinds with equally many things keep the order of CallKind.
        std::ranges::stable_sort(order_, std::greater(), [&](size_t kind) { return things_[kind].size(); });
    }

    // Names the deeds and drops them from the end until the row fits; the first one stays and is
    // cut if need be. With five kinds it tries three and "and more", then three with " …", then
    // two, then one.
    Line line(int columns, bool with_line_counts) const {
        std::vector<std::string> deeds;
        for (size_t kind : order_)
            deeds.push_back(tools::deed(static_cast<CallKind>(kind), calls_[kind], things_[kind].size()));
        if (deeds.empty()) deeds.push_back(nothing_done());
        deeds[0] = capitalized(deeds[0]);
        if (deeds.size() > 3) {
            deeds.resize(3);
            deeds.emplace_back("and more");
        }
        const size_t all = deeds.size();
        for (;; deeds.pop_back()) {
            Line line{{join(deeds, ", "), theme_.text, {}}};
            // The counts of lines belong to the changes, so they show only if these lead and no
            // other deed is named beside them.
            if (with_line_counts && !order_.empty() && order_[0] == static_cast<size_t>(CallKind::change) &&
                deeds.size() == 1)
                append_counts(line, additions_, deletions_, theme_);
            if (deeds.size() < all) append(line, " …", quiet(theme_.dim));
            const auto command = std::ranges::find(order_, static_cast<size_t>(CallKind::command));
            // "and more" names no deed and is taken off the number: with four entries shown, a
            // command at index 3 isn't among the three named ones and gets neither places nor a
            // sign.
            const bool tells_commands =
                command - order_.begin() < std::ssize(deeds) - (all > 3 && deeds.size() == all);
            // Without any deeds order_ is empty and position 0 would pass for a named one, hence
            // the look at its end.
            add_outcome(line, tells_commands && command != order_.end());
            if (deeds.size() == 1 || line_width(line) <= columns) return fit_line(std::move(line), columns);
        }
    }

private:
    static constexpr std::array<std::string_view, 5> kOutcomes = {"unreported", "not executed", "timed out",
                                                                  "denied", "cancelled"};
    // The exact text of the card goes first, then a time-out, then the stage, so a card has one
    // outcome at most. An empty word means that there is none to count.
    static std::string_view outcome_of(const ToolCard& card) {
        if (card.text == "Tool completion was not reported:") return "unreported";
        if (card.text == "Tool was not executed:" || card.text == "Not executed") return "not executed";
        if (timed_out(card)) return "timed out";
        return card.stage == Stage::denied ? "denied" : card.stage == Stage::cancelled ? "cancelled" : "";
    }
    static bool timed_out(const ToolCard& card) {
        return card.subject.kind == CallKind::command && card.result && card.result->process &&
               card.result->process->kind == ActionEnd::Kind::timed_out;
    }

    // The words that nothing_done counts by; calls of kinds without one appear only in its total.
    static std::string_view sort_of(const ToolCard& card) {
        switch (card.subject.kind) {
            case CallKind::read: return "read";
            case CallKind::search: return "list";
            case CallKind::change: return card.call.name == "write_file" ? "write" : "edit";
            case CallKind::command:
            case CallKind::terminal: return "command";
            case CallKind::subagent: return "subagent call";
            case CallKind::mcp: return "MCP call";
            default: return {};
        }
    }

    // Of calls that all came to nothing.
    std::string nothing_done() const {
        // The first case that applies is the only one told, so a call that still waits comes
        // before those that were rejected or put off.
        if (held_) return "waiting for approval";
        if (rejected_) return counted(rejected_, "call") + " failed";
        if (deferred_) return "Reading project instructions before continuing";
        std::vector<Sort> sorts = sorts_;
        std::ranges::stable_sort(sorts, std::greater(), &Sort::second);
        std::string text = counted(all_, "tool call");
        for (const auto& [word, count] : sorts) {
            // Only "command" and the words that end in " call" take an s: two commands give " · 2
            // commands", two reads " · 2 read".
            const bool counts = word == "command" || word.ends_with(" call");
            text += fmt::format(" · {} {}{}", count, word, counts && count > 1 ? "s" : "");
        }
        return text;
    }

    void add(const ToolCard& card) {
        if (card.stage == Stage::denied || card.stage == Stage::cancelled || card.stage == Stage::deferred ||
            card.held)
            return;
        const CallKind kind = card.subject.kind;
        const auto at = static_cast<size_t>(kind);
        if (kind == CallKind::question) return;
        if (kind == CallKind::command) {
            // Such a command adds no deed and no failure. rejected_ is told only by nothing_done,
            // which speaks when there is no deed to name.
            if (card.failed() && !(card.result && card.result->process)) {  // it never ran
                ++rejected_;
                return;
            }
            running_ += !card.ended();
            if (card.ended() && !card.goes_on()) last_ = &card;
            // A time-out has a word of its own among the outcomes and would otherwise be counted
            // twice.
            failed_ += card.failed() && !timed_out(card);
        }
        calls_[at].push_back(card.shown());
        // For these kinds, calls on the same thing count once: two reads of one file are one
        // thing. For the others, or where the thing has no name, the call's id makes each call
        // count.
        const bool by_thing = kind == CallKind::change || kind == CallKind::read ||
                              kind == CallKind::search || kind == CallKind::terminal ||
                              kind == CallKind::subagent;
        const std::string& thing = card.file ? card.file->path : card.subject.text;
        things_[at].insert(by_thing && !thing.empty() ? thing : card.call.id);
        if (card.result && card.result->file) {
            additions_ += card.result->file->additions;
            deletions_ += card.result->file->deletions;
        }
    }

    // The last command has a sign; earlier failures are counted.
    void add_outcome(Line& line, bool tells_commands) const {
        size_t failed = failed_;
        if (tells_commands)
            append(line, places_of(calls_[static_cast<size_t>(CallKind::command)]), quiet(theme_.dim));
        // The sign is for the last command that ended. If it passed after one failure, the row
        // ends in " ✓ · 1 failed"; if it is the one that failed, " ✗" alone says so; if it is one
        // of two failures, the row has " ✗ · 2 failed". There is no check mark while another
        // command runs.
        if (tells_commands && last_) {
            if (last_->failed()) append(line, " ✗", theme_.error);
            if (!last_->failed() && !running_) append(line, " ✓", theme_.success);
            if (last_->failed() && failed_ == 1) failed = 0;
        }
        auto count = [&](size_t number, std::string_view word) {
            if (number) append(line, fmt::format(" · {} {}", number, word), quiet(theme_.dim));
        };
        count(failed, "failed");
        for (size_t i = 0; i < kOutcomes.size(); ++i) count(outcomes_[i], kOutcomes[i]);
    }

    const Theme& theme_;
    // This and things_ are indexed by the number of the CallKind.
    std::array<std::vector<tools::ShownCall>, kCallKinds> calls_;
    std::array<std::set<std::string>, kCallKinds> things_;
    std::vector<size_t> order_;  // the kinds that there are, the most things first
    // Points to one of the caller's cards, which have to live as long as the Header is used.
    const ToolCard* last_ = nullptr;
    size_t running_ = 0, failed_ = 0, rejected_ = 0, held_ = 0, deferred_ = 0, all_;
    std::array<size_t, kOutcomes.size()> outcomes_{};
    using Sort = std::pair<std::string_view, size_t>;
    std::vector<Sort> sorts_;
    uint64_t additions_ = 0, deletions_ = 0;
};

// The row needs at least one span. Where it opens with such a verb, call_rows leaves out the
// cross, which would say the same again.
bool says_how_it_ended(const Line& row) {
    constexpr std::string_view kVerbs[] = {"Exited ",   "Failed", "Couldn't ", "Timed out",
                                           "Signaled ", "Denied", "Cancelled"};
    return std::ranges::any_of(kVerbs, [&](std::string_view verb) { return row[0].text.starts_with(verb); });
}

// What the edits changed, below their rows. All of it stands in the full view: more than this would push the
// header, which still counts, off the screen.
void changed_rows(std::span<const ToolCard* const> cards, const CallGroup& last_row, const CallRowsLook& look,
                  const Theme& theme, std::vector<Line>& rows) {
    constexpr size_t kMost = 14;
    std::vector<const CommittedFilePresentation*> files;
    for (const ToolCard* card : cards)
        if (card->stage == Stage::completed && card->result && card->result->file &&
            !card->result->file->lines.empty())
            files.push_back(&*card->result->file);
    // A single file gets no row for its path if the last group is a change, whose row names a path
    // already.
    const bool named = files.size() > 1 || last_row.calls.back()->subject.kind != CallKind::change;
    std::vector<Line> changes;
    for (const CommittedFilePresentation* file : files) {
        if (changes.size() >= kMost) break;
        if (named)
            changes.push_back(fit_line({{"  " + printable(file->path), quiet(theme.dim), {}}}, look.columns));
        diff_rows(file->lines, look.columns, theme, changes);
    }
    const bool cut = changes.size() > kMost;
    // The hint takes one of the 14 places: of 20 rows 13 stay, and the hint is the fourteenth.
    if (cut) changes.resize(kMost - 1);
    std::ranges::move(changes, std::back_inserter(rows));
    if (cut) rows.push_back(fit_line({{"  … ctrl+o shows all", quiet(theme.dim), {}}}, look.columns));
}

}  // namespace

void call_rows(std::span<const ToolCard* const> cards, const CallRowsLook& look, const Theme& theme,
               std::vector<Line>& rows) {
    const std::vector<CallGroup> groups = group_calls(cards);
    // Beyond this line there is at least one group and so at least one card, on which the uses of
    // back() below depend.
    if (groups.empty() || look.columns <= 0) return;
    const bool runs = std::ranges::any_of(cards, [](auto* card) { return !card->ended(); });
    // Two columns go to the sign and the space after it. At least one is left for the words, and
    // fit_line cuts what is then too wide.
    const int room = std::max(look.columns - 2, 1);
    // A collapsed look has a lone group's calls counted by a header instead, unless there is just
    // one call.
    const bool single = groups.size() == 1 && !(look.collapsed && groups[0].calls.size() > 1);
    const Summaries words(look, theme, single ? theme.text : quiet(theme.statusline));

    Line first{
        {std::string(single ? sign_of(*groups[0].calls.back()) : "●"), runs ? theme.accent : theme.text, {}}};
    append(first, " ", {});
    Line header;
    // Under a header it stays empty here, so no reason follows the first row; for a lone group it
    // keeps the reason that fit couldn't place.
    Summary row;
    if (single) {
        row = words.of(groups[0], room);
        const ToolCard& last = *groups[0].calls.back();
        // Places and signs go on the tail before fit, so that they stay when the main part is
        // shortened. A command that completed but goes on gets no check mark yet.
        if (last.subject.kind == CallKind::command)
            append(row.tail, places_of(shown_calls(groups[0])), quiet(theme.dim));
        if (last.subject.kind == CallKind::command && last.stage == Stage::completed && !last.failed() &&
            !last.goes_on())
            append(row.tail, " ✓", theme.success);
        else if (last.failed() && !row.main.empty() && !says_how_it_ended(row.main))
            append(row.tail, " ✗", theme.error);
        header = fit(row, room, quiet(theme.dim));
    } else {
        // Only a collapsed header gives the counts of lines; expanded, the rows of the changes
        // give their own.
        header = Header(groups, cards, theme).line(room, look.collapsed);
    }
    for (const Span& span : header) append(first, span.text, span.style, span.link);
    rows.push_back(fit_line(std::move(first), look.columns));
    auto add_reason = [&](const std::string& reason, std::string_view before) {
        if (reason.empty()) return;
        // One column narrower than the row, which leaves the reason room beside the mark.
        const Line mark = fit_line({{std::string(before), quiet(theme.dim), {}}}, look.columns - 1);
        wrap({{reason, quiet(theme.dim), {}}}, {.columns = look.columns, .first = mark, .rest = mark}, rows);
    };
    add_reason(row.reason, "  ");
    // Everything below belongs to the expanded look: the groups, messages, changed lines and live
    // output.
    if (look.collapsed) return;

    // What a subagent was told.
    auto add_message = [&](const CallGroup& group, std::string_view before) {
        const std::string& message = group.calls.back()->subject.message;
        if (!message.empty())
            rows.push_back(fit_line(
                {{std::string(before) + "· " + one_line(message, 120), quiet(theme.dim), {}}}, look.columns));
    };
    for (size_t i = 0; !single && i < groups.size(); ++i) {
        const bool last = i + 1 == groups.size();
        Line line{{last ? "└ " : "├ ", quiet(theme.dim), {}}};
        row = words.of(groups[i], room);
        for (const Span& span : fit(row, room, quiet(theme.dim)))
            append(line, span.text, span.style, span.link);
        rows.push_back(fit_line(std::move(line), look.columns));
        // Has to follow fit, which empties the reason when it has put it into the row. The rail
        // beside wrapped lines leads on to the next group, so the last group has blanks there.
        add_reason(row.reason, last ? "  " : "│ ");
        add_message(groups[i], last ? "  " : "│ ");
    }
    if (single) add_message(groups[0], "  ");
    changed_rows(cards, groups.back(), look, theme, rows);
    // The latest command shows what it prints while it takes its time.
    const ToolCard& last = *cards.back();
    // Only the last card is asked, so an earlier call that still runs shows no output here.
    if (!last.ended() && last.shows_output) last.output.last_rows(look.columns, kOutputRows, theme, rows);
}

}  // namespace zelk::tui
