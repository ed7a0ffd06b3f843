/*
 * Checks the notes that were written for a compaction, in two separate ways. mark_doubts compares
 * what each note says with the saved turns, calls and earlier state, and appends what it can't
 * confirm to the note's own text; it rejects nothing. For that, small scanners pull references,
 * values and quotations out of a note, Sources looks the values up in one lower-case text, and
 * Doubts collects the problems of one note until it marks it. wrong_shape looks at structure
 * instead: it compares the state before and after and returns the first broken rule, or an empty
 * text when all of them hold.
 */
#include "engine/agent/compaction/notes_check.h"

#include <fmt/format.h>
#include <string.h>

#include <algorithm>
#include <map>
#include <set>

#include "base/contains.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/text/take_start.h"
#include "engine/agent/compaction/block.h"
#include "engine/agent/compaction/records.h"
#include "engine/agent/context/runtime_events.h"

namespace zelk::agent {
namespace {

// One named turn (M) or tool call (T) has first equal to last. A range keeps both of its ends, and
// last is then greater than first.
struct Reference {
    char kind{};  // M or T
    uint64_t first{}, last{};
};

// Takes a number from the start of the text only if no word goes on behind it: "12," gives 12,
// "12ab" gives nothing. The caller's view moves on success alone, so after a failure it can still
// be read from the same place.
std::optional<uint64_t> whole_number(std::string_view& text) {
    std::string_view rest = text;
    const auto number = take_number<uint64_t>(rest);
    if (!number || (!rest.empty() && is_word_byte(rest[0]))) return {};
    text = rest;
    return number;
}

// The turns and calls that a note names: "turn 3", "T4", "T5–T8".
std::vector<Reference> references(std::string_view text) {
    std::vector<Reference> found;
    for (size_t i = 0; i < text.size();) {
        std::string_view rest = text.substr(i);
        ++i;
        // As i has already moved on, i - 2 is the byte before the one looked at. A letter within a
        // word must not begin a reference, as the T in "LIST4" would.
        if (i > 1 && is_word_byte(text[i - 2])) continue;
        if (rest.size() > 5 && equal_ignoring_case(rest.substr(0, 5), "turn ")) {
            rest.remove_prefix(5);
            if (const auto number = is_digit(rest[0]) ? whole_number(rest) : std::nullopt) {
                found.push_back({'M', *number, *number});
                // What is left is still the tail of the text, so the difference of the sizes is
                // the place behind the number. Going on from there keeps one mention from being
                // read twice.
                i = text.size() - rest.size();
            }
            continue;
        }
        if (rest.size() < 2 || (rest[0] != 'M' && rest[0] != 'T') || !is_digit(rest[1])) continue;
        const char kind = rest[0];
        rest.remove_prefix(1);
        // A number may be followed by "to", never by more of a word.
        const auto first = whole_number(rest);
        if (!first) continue;
        Reference reference{kind, *first, *first};
        // "T5–T8" gives 5 first, then the dash and the second T are dropped and 8 becomes last. In
        // "T5-3" the end isn't above the start, so the reference stays 5 to 5 and the scan goes on
        // at the hyphen. The end must be of the same kind: "T5-M8" is no range, but two
        // references.
        for (std::string_view between : {"–", "-", " to "}) {
            std::string_view behind = rest;
            if (!take_start(behind, between)) continue;
            if (behind.starts_with(kind)) behind.remove_prefix(1);
            const auto last = !behind.empty() && is_digit(behind[0]) ? whole_number(behind) : std::nullopt;
            if (last && *last > *first) {
                reference.last = *last;
                rest = behind;
            }
            break;
        }
        found.push_back(reference);
        i = text.size() - rest.size();
    }
    return found;
}

// Works on whole words, and a single failure word outweighs all success words: "12 passed, 1
// failed" is no success, "all tests passed" is one. Text with neither kind of word claims nothing
// and gives false.
bool calls_it_a_success(std::string_view text) {
    constexpr std::string_view kFailure[] = {
        "fail",    "failed", "fails", "failing", "failure",  "error",  "errors",  "broke", "broken", "crash",
        "crashed", "not",    "no",    "timeout", "rejected", "denied", "missing", "exit",  "nonzero"};
    constexpr std::string_view kSuccess[] = {"pass",      "passed",     "passes",      "passing",
                                             "works",     "worked",     "green",       "success",
                                             "succeeded", "successful", "successfully"};
    bool success = false;
    const std::string lower = lower_ascii(text);
    for (size_t from = 0; from < lower.size();) {
        constexpr std::string_view kBetween = "\t\n\r !\"'(),-.:;?[]`";
        const size_t start = lower.find_first_not_of(kBetween, from);
        if (start == lower.npos) break;
        from = std::min(lower.find_first_of(kBetween, start), lower.size());
        const std::string_view word = std::string_view(lower).substr(start, from - start);
        if (contains(kFailure, word)) return false;
        success |= contains(kSuccess, word);
    }
    return success;
}

// The values that a note cites: what it quotes, and words that look like paths, files or numbers.
class Claims {
public:
    // What is quoted is gathered first, so with many candidates the loose words are the ones that
    // fall to the limit. The results are views into the note, which must stay unchanged while they
    // are in use.
    static std::vector<std::string_view> in(std::string_view note) {
        Claims claims;
        constexpr std::string_view kAtEnd = " ,.;:!?";
        // Within backticks only blanks are cut from the end, as punctuation there may belong to
        // the value. In ordinary quotes a final comma or full stop is taken for part of the
        // sentence.
        claims.add_quoted(note, "`", "`", " ");
        claims.add_quoted(note, "\"", "\"", kAtEnd);
        claims.add_quoted(note, "“", "”", kAtEnd);
        for (size_t from = 0; from < note.size() && claims.found_.size() < kMost;) {
            const size_t start = note.find_first_not_of("\t\n\r ", from);
            if (start == note.npos) break;
            from = std::min(note.find_first_of("\t\n\r ", start), note.size());
            const std::string_view word = bare(note.substr(start, from - start));
            if (word.size() >= 3 && !lists_ids(word) && is_value(word)) claims.add(word);
        }
        return std::move(claims.found_);
    }

private:
    static constexpr size_t kMost = 16;

    void add(std::string_view claim) {
        if (!contains(found_, claim)) found_.push_back(claim);
    }

    void add_quoted(std::string_view note, std::string_view open, std::string_view close,
                    std::string_view at_end) {
        for (size_t from = 0; found_.size() < kMost;) {
            const size_t start = note.find(open, from);
            if (start == note.npos) return;
            const size_t end = note.find(close, start + open.size());
            // An opening mark without its partner ends the search for this kind of quote, and the
            // rest is left to the search for loose words.
            if (end == note.npos) return;
            from = end + close.size();
            std::string_view span = note.substr(start + open.size(), end - start - open.size());
            span.remove_prefix(std::min(span.find_first_not_of(' '), span.size()));
            // For a span of nothing but such characters find_last_not_of gives npos, and adding 1
            // makes it 0, so the span becomes empty and fails the size test below.
            span = span.substr(0, span.find_last_not_of(at_end) + 1);
            if (span.size() >= 2 && span.size() <= 200) add(span);
        }
    }

    static std::string_view bare(std::string_view word) {
        constexpr std::string_view kMarks[] = {"“", "”", "‘", "’", "…"};
        // Repeats until a pass removes nothing, as marks can be nested in either order:
        // (“main.cpp”), first loses the brackets and comma, then the curly quotes. Those take
        // several bytes each, so they are matched as whole strings and not put into the set of
        // single characters.
        for (size_t before = 0; before != word.size();) {
            before = word.size();
            word = trim(word, ".,;:!?()[]{}<>\"'*`");
            for (std::string_view mark : kMarks) {
                if (word.size() > 2 && word.starts_with(mark)) word.remove_prefix(mark.size());
                if (word.size() > 2 && word.ends_with(mark)) word.remove_suffix(mark.size());
            }
        }
        return word;
    }

    // "T3/T4", "R2,F5", "T3–T9": no values, but names of records and entries.
    static bool lists_ids(std::string_view word) {
        bool any = false;
        while (!word.empty()) {
            std::string_view part = word.substr(0, word.find_first_of("/,"));
            word.remove_prefix(std::min(part.size() + 1, word.size()));
            if (part.empty()) continue;
            any = true;
            if (std::string_view("DFMORST").find(part[0]) == part.npos) return false;
            const char kind = part[0];
            part.remove_prefix(1);
            auto digits = [&] {
                const size_t count = std::min(part.find_first_not_of("0123456789"), part.size());
                part.remove_prefix(count);
                return count > 0;
            };
            if (!digits()) return false;
            if (part.empty()) continue;
            if (part.starts_with("–"))
                part.remove_prefix(3);
            else if (part[0] == '-')
                part.remove_prefix(1);
            else
                return false;
            if (part.starts_with(kind)) part.remove_prefix(1);
            if (!digits() || !part.empty()) return false;
        }
        return any;
    }

    // Needs a word that isn't empty, which the size test in its caller sees to. Three digits in a
    // row count, so "404" is a value and "42" is not; so does a dot between digits, as in "1.5".
    // For "src/main.cpp:42" the directory and the line are cut off, and "main.cpp" passes by its
    // ending of 2 to 6 letters or digits.
    static bool is_value(std::string_view word) {
        int digits = 0;
        for (size_t i = 0; i < word.size(); ++i) {
            digits = is_digit(word[i]) ? digits + 1 : 0;
            if (digits == 3) return true;
            if (word[i] == '.' && i > 0 && i + 1 < word.size() && is_digit(word[i - 1]) &&
                is_digit(word[i + 1]))
                return true;
        }
        if (word[0] == '/' || word[0] == '~' || word.starts_with("./") || word.contains("://")) return true;
        std::string_view file = word.substr(word.rfind('/') + 1);
        file = file.substr(0, file.find(':'));
        const size_t dot = file.rfind('.');
        if (dot == file.npos || dot == 0 || !is_word_byte(file[0])) return false;
        const std::string_view ending = file.substr(dot + 1);
        return ending.size() >= 2 && ending.size() <= 6 && std::ranges::all_of(ending, is_letter_or_digit);
    }

    std::vector<std::string_view> found_;
};

// All that the answer could have its values from, in small letters. Long texts are searched a few times only.
class Sources {
public:
    // The earlier entries and the earlier summary count as sources too, since notes may carry on
    // what they say. The new notes are not added, or each would confirm itself.
    Sources(std::span<const WorkTurn> turns, const CompactionState& state) {
        auto add = [&](std::string_view text) { all_.append(lower_ascii(text)).append("\n"); };
        for (const WorkTurn& turn : turns) {
            add(turn.prompt);
            add(turn.final_reply);
            for (const WorkPiece& piece : turn.pieces) add(piece.text);
            for (const WorkCall& call : turn.calls) {
                // Places and sizes are kept instead of views, because all_ still grows here and
                // may move its bytes.
                const size_t from = all_.size();
                add(call.call->name);
                add(call.call->arguments_json);
                if (call.result) add(call.result->output);
                calls_[call.number] = {from, all_.size() - from};
            }
            if (turn.before) add(turn.before->work);
        }
        for (const NotesEntry& entry : state.entries) add(entry.text);
        add(state.earlier);
    }

    // Where a note names a call, or is about one, that is where its values are.
    void look_first_at(std::span<const uint64_t> calls) {
        // This changes where the search begins, not what it finds: these parts belong to all_, so
        // a value that stands in another call or turn is still accepted. Numbers without a saved
        // call are passed over.
        near_.clear();
        for (uint64_t number : calls)
            if (auto call = calls_.find(number); call != calls_.end())
                near_.push_back(std::string_view(all_).substr(call->second.first, call->second.second));
    }

    // Tries the claim as it stands, then looser forms of it. A path may be known by its file name
    // alone: "/a/b/main.cpp:12" is also looked for as "main.cpp". A number may be written
    // otherwise: "1,234ms" is looked for as "1234". Last, a claim in backticks, such as a
    // shortened command, passes if each of its longer words is found.
    bool have(std::string_view claim, std::string_view note) {
        if (holds(claim)) return true;
        if (claim.find(' ') == claim.npos && claim.contains('/')) {
            std::string_view file = claim.substr(claim.rfind('/') + 1);
            file = file.substr(0, file.find(':'));
            if (file.size() >= 4 && holds(file)) return true;
        }
        if (const std::string core = numeric_core(claim); core.size() >= 3 && core != claim && holds(core))
            return true;
        return note.contains("`" + std::string(claim) + "`") && holds_each_word(claim);
    }

private:
    // Looks in the named calls first, then among the answers already known, and only then through
    // the whole text. Misses are remembered as well as hits, which is valid because all_ doesn't
    // change after the constructor. A hit in the named calls isn't stored, as near_ differs from
    // note to note.
    bool holds(std::string_view text) {
        std::string lower = lower_ascii(text);
        if (std::ranges::any_of(near_, [&](std::string_view one) { return one.contains(lower); }))
            return true;
        const auto known = known_.find(lower);
        if (known != known_.end()) return known->second;
        // What JSON escaped stands there so.
        bool found = ::memmem(all_.data(), all_.size(), lower.data(), lower.size()) != nullptr;
        // A quote within a JSON string is saved with a backslash before it, so a claim such as say
        // "hi" is also looked for in that form.
        if (!found && lower.contains('"')) {
            std::string escaped;
            for (char c : lower) escaped.append(c == '"' ? "\\\"" : std::string(1, c));
            found = all_.contains(escaped);
        }
        known_.emplace(std::move(lower), found);
        return found;
    }

    // The first number in the claim, without thousands commas and without dots at its end:
    // "v1.2.3." gives "1.2.3", "1,234ms" gives "1234". Without a digit the result is empty, and
    // the caller's minimum of three characters then drops it.
    static std::string numeric_core(std::string_view claim) {
        std::string core;
        for (size_t i = std::min(claim.find_first_of("0123456789"), claim.size()); i < claim.size(); ++i) {
            if (claim[i] == ',') continue;
            if (!is_digit(claim[i]) && claim[i] != '.') break;
            core += claim[i];
        }
        return core.substr(0, core.find_last_not_of('.') + 1);
    }

    // Words of fewer than three bytes are neither searched nor counted: for "git commit -m fix"
    // the words git, commit and fix must be found. A claim without a longer word fails, as nothing
    // would have been compared.
    bool holds_each_word(std::string_view claim) {
        bool any = false;
        for (size_t from = 0; from < claim.size();) {
            size_t to = from;
            while (to < claim.size() && is_word_byte(claim[to])) ++to;
            if (to - from >= 3) {
                any = true;
                if (!holds(claim.substr(from, to - from))) return false;
            }
            from = to + 1;
        }
        return any;
    }

    std::string all_;
    std::map<uint64_t, std::pair<size_t, size_t>> calls_;  // where each begins, and its size
    // Views into all_, so all_ must not change once they are set.
    std::vector<std::string_view> near_;
    std::map<std::string, bool, std::less<>> known_;
};

// The user's texts and the quotations both go through this, so capitals and spacing don't decide
// whether a quotation is exact.
std::string plain_words(std::string_view text) { return collapse_white_space(lower_ascii(text)); }

// Between the first quotes, and, as a quotation may hold others, between the first and the last.
std::vector<std::string_view> quotations(std::string_view text) {
    std::vector<std::string_view> found;
    for (auto [open, close] : {std::pair<std::string_view, std::string_view>("\"", "\""), {"“", "”"}}) {
        const size_t from = text.find(open);
        if (from == text.npos) continue;
        const size_t start = from + open.size();
        // For "say "hi" now" the first end gives only the word say and a blank, the last one gives
        // the whole of say "hi" now. With a single pair both ends are the same and the span is
        // listed twice, which does no harm. A closing mark at or before start gives no quotation.
        for (size_t end : {text.find(close, start), text.rfind(close)})
            if (end != text.npos && end > start) found.push_back(text.substr(start, end - start));
    }
    return found;
}

// Holds the problems of one note at a time: the see_ methods add to problems_, then mark writes
// them out and empties it. So mark has to follow the checks of each note before the next one
// begins. Turns and state are referred to, not copied, and must outlive the object.
class Doubts {
public:
    Doubts(std::span<const WorkTurn> turns, const CompactionState& state, std::span<const std::string> said)
        : turns_(turns), state_(state), sources_(turns, state) {
        // Notes may name turns and calls that earlier compactions took in, so the limits start
        // from the state's counts and the new turns can only raise them.
        last_turn_ = state.turn_count;
        last_call_ = state.tool_count;
        for (const WorkTurn& turn : turns) {
            last_turn_ = std::max(last_turn_, turn.number);
            for (const WorkCall& call : turn.calls) last_call_ = std::max(last_call_, call.number);
        }
        for (const std::string& text : said) said_.append(plain_words(text)).append("\n");
    }

    void check(WorkNotes& notes) {
        for (WorkNotes::Note& note : notes.turns) {
            see_references(note.text);
            see_claims(note.text);
            mark(note.text);
        }
        for (WorkNotes::Note& note : notes.calls) {
            see_references(note.text);
            // A note on several calls can't be tied to the outcome of one of them, so only notes
            // without a last number are compared with a failure.
            if (note.last == 0) see_outcome(note.text, note.number);
            see_claims(note.text, note.number);
            mark(note.text);
        }
        for (size_t i = 0; i < notes.entries.size(); ++i) check(notes, notes.entries[i]);
        if (notes.unmatched || notes.repeated || marked_)
            note_event({.detail = fmt::format(
                            "compaction notes checked: unknown_notes={} repeated_entries={} marked={} "
                            "no_source={} missing_ids={} unfound_values={} bad_replaces={} unquoted_rules={} "
                            "failed_as_success={}",
                            notes.unmatched, notes.repeated, marked_, no_source_, missing_, unfound_,
                            bad_replaces_, unquoted_, wrong_success_)});
    }

private:
    void check(const WorkNotes& notes, NotesEntry& entry) {
        // The entry's own ID is left out, so that it isn't read as something the entry refers to.
        // The text must be at least as long as the ID, or substr throws. The body is a view into
        // the text that mark appends to, which is why mark comes last here.
        const std::string_view body = std::string_view(entry.text).substr(entry.id.size());
        if (entry.is("R")) see_quotation(body);
        // An entry may replace one from the earlier state, one from these same notes, or one whose
        // number was given out before. It may not replace itself.
        for (const std::string& id : replaced_ids(body))
            if (id == entry.id || (!contains(state_.entries, id, &NotesEntry::id) &&
                                   !contains(notes.entries, id, &NotesEntry::id) && !was_taken(id)))
                doubt(bad_replaces_, "replaces " + id + ", which does not exist");
        const auto named = references(body);
        if (named.empty() && !lower_ascii(body).contains("turn in progress")) doubt(no_source_, "no source");
        see_references(body);
        // Only an entry that names exactly one call is compared with that call's outcome. With
        // several references it isn't clear which one a word such as "passed" belongs to.
        if (named.size() == 1 && named[0].kind == 'T' && named[0].first == named[0].last)
            see_outcome(body, named[0].first);
        // Rules are judged by their quotation instead. An entry without a source already has that
        // doubt, and its values aren't looked up on top of it.
        if (!entry.is("R") && !named.empty()) see_claims(body);
        mark(entry.text);
    }

    // Of an entry that went with an earlier compaction only the number is left.
    bool was_taken(std::string_view id) const {
        // If the highest number for R is 7, then R5 was in use at some time and may be named
        // although no entry holds it now; R8 may not. The number is tested first, so the letter is
        // looked up only for an ID that has one.
        const NotesEntry old{std::string(id), {}};
        return old.number() && old.number() <= state_.highest[kEntryLetters.find(id[0])];
    }

    void doubt(uint64_t& counter, std::string problem) {
        ++counter;
        problems_.push_back(std::move(problem));
    }

    void see_references(std::string_view text) {
        // Number 0 is refused for both kinds. With 40 calls, "T38–T45" is reported by its end, as
        // "T45 does not exist"; a range that starts at 0 is reported as 0.
        for (const Reference& named : references(text))
            if (named.first == 0 || named.last > (named.kind == 'M' ? last_turn_ : last_call_))
                doubt(missing_, fmt::format("{}{} does not exist", named.kind, named.first ? named.last : 0));
    }

    void see_outcome(std::string_view text, uint64_t number) {
        for (const WorkTurn& turn : turns_)
            for (const WorkCall& call : turn.calls)
                if (call.number == number && call.failed() && calls_it_a_success(text))
                    doubt(wrong_success_, fmt::format("T{} failed", number));
    }

    void see_claims(std::string_view text, uint64_t call = 0) {
        // A call of 0 means that the note belongs to none. Of a range only the first call is
        // searched early; values from the others are still found in the whole text.
        std::vector<uint64_t> named{call};
        for (const Reference& one : references(text))
            if (one.kind == 'T') named.push_back(one.first);
        sources_.look_first_at(named);
        Texts unfound;
        for (std::string_view claim : Claims::in(text))
            if (!sources_.have(claim, text)) unfound.emplace_back(claim);
        if (unfound.empty()) return;
        // All values not found make one problem, and doubt counts it as 1. Adding the rest here
        // makes the counter one of values: for three of them, 2 here and 1 there.
        unfound_ += unfound.size() - 1;
        doubt(unfound_, "not in the saved turns or tool calls: " + join(unfound, ", "));
    }

    void see_quotation(std::string_view text) {
        const auto quoted = quotations(text);
        if (quoted.empty()) return doubt(unquoted_, "no quote of the user's words");
        // One quotation that stands in the user's texts is enough. quotations offers several
        // readings of the same marks, and most notes can fit only one of them.
        if (std::ranges::none_of(quoted, [&](std::string_view words) {
                return said_.contains(trim(plain_words(words), " .,;:!?"));
            }))
            doubt(unquoted_, "not the user's exact words");
    }

    // The doubts become part of the note's text, so whoever reads the note sees them. A note
    // without problems stays exactly as it was.
    void mark(std::string& text) {
        if (problems_.empty()) return;
        text += " [check: " + join(problems_, "; ") + "]";
        problems_.clear();
        ++marked_;
    }

    std::span<const WorkTurn> turns_;
    const CompactionState& state_;
    Sources sources_;
    std::string said_;
    uint64_t last_turn_{}, last_call_{};
    Texts problems_;  // of the note that is looked at
    uint64_t marked_{}, no_source_{}, missing_{}, unfound_{}, bad_replaces_{}, unquoted_{}, wrong_success_{};
};

// Takes finished turns and the open one alike, and returns an empty text when nothing is wrong. It
// doesn't ask for a line for each call in the turn's range; wrong_shape settles that for the new
// calls by counting.
std::string_view wrong_calls(const auto& turn, uint64_t last_call) {
    if (turn.first_tool > turn.last_tool || turn.last_tool > last_call)
        return "a turn's tool calls are out of range";
    // Numbers must rise strictly, which rules out two lines for one call within a turn. Starting
    // from 0 also refuses a line with the number 0.
    uint64_t before = 0;
    for (const ToolNote& note : turn.tools) {
        if (note.number < turn.first_tool || note.number > turn.last_tool)
            return "a tool line is outside its turn";
        if (note.number <= before) return "the tool lines are out of order";
        if (note.line.empty()) return "a tool line is empty";
        before = note.number;
    }
    return {};
}

}  // namespace

// Changes the texts of the notes in place. Running it twice on the same notes would check the
// marks of the first run as if they were part of the notes.
void mark_doubts(WorkNotes& notes, std::span<const WorkTurn> turns, const CompactionState& state,
                 std::span<const std::string> said) {
    Doubts(turns, state, said).check(notes);
}

// A compaction may only add: the earlier turns and entries must stand unchanged at the front of
// the new ones. The sizes are compared first, as std::equal would otherwise read past the end of a
// shorter list.
std::string_view wrong_shape(const CompactionState& before, const CompactionState& now) {
    if (now.turns.size() < before.turns.size() ||
        !std::equal(before.turns.begin(), before.turns.end(), now.turns.begin()))
        return "an earlier turn changed";
    for (size_t kind = 0; kind < before.highest.size(); ++kind)
        if (now.highest[kind] < before.highest[kind]) return "the highest entry numbers went down";
    if (now.entries.size() < before.entries.size() ||
        !std::equal(before.entries.begin(), before.entries.end(), now.entries.begin()))
        return "an earlier entry changed";
    uint64_t turn = before.turn_count, lines = 0;
    auto count_lines = [&](const auto& one) {
        lines += static_cast<uint64_t>(std::ranges::count_if(
            one.tools, [&](const ToolNote& note) { return note.number > before.tool_count; }));
    };
    for (const CompactedTurn& one : std::span(now.turns).subspan(before.turns.size())) {
        // A turn numbered 0 has no place in the count and doesn't move it on. After 4 turns, new
        // ones numbered 5, 0 and 6 are in order and the count must then be 6.
        if (one.number && one.number != ++turn) return "the new turns are not numbered in order";
        if (one.users.empty()) return "a new turn has no user message";
        if (const std::string_view wrong = wrong_calls(one, now.tool_count); !wrong.empty()) return wrong;
        count_lines(one);
    }
    if (turn != now.turn_count) return "the turn count does not match the turns";
    if (now.open) {
        if (const std::string_view wrong = wrong_calls(*now.open, now.tool_count); !wrong.empty())
            return wrong;
        count_lines(*now.open);
    }
    // The open turn's lines have to be in the sum as well, so this can't be tested before it has
    // been counted.
    if (before.tool_count + lines != now.tool_count) return "a new tool call has no line";
    std::set<std::string_view> ids;
    for (const NotesEntry& entry : now.entries) {
        if (!ids.insert(entry.id).second) return "two entries share an ID";
        // Earlier entries were found unchanged above, so their form isn't judged again. Their IDs
        // still go into the set, so that a new entry can't take one of them.
        if (&entry < now.entries.data() + before.entries.size()) continue;
        if (!entry.number()) return "an entry has a malformed ID";
        if (!entry.text.starts_with(entry.id)) return "an entry does not start with its ID";
    }
    return {};
}

}  // namespace zelk::agent
