/*
 * Turns a model's free-form answer into WorkNotes. ReplyReader goes through it line by line:
 * headings switch the section, and the section decides whether a line belongs to the earlier
 * summary, to an entry, or to a note on a turn or call. After the last line, notes are trimmed,
 * cut and freed of duplicates, and entries get IDs that don't clash with those of the session.
 * turns_left_out() and add_notes() serve a second question about what the first answer skipped.
 * read_notes_line() uses the same line parsers without any section, for answers that are still
 * streaming.
 */
#include "engine/agent/compaction/notes_reply.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/contains.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/text/take_start.h"
#include "base/text/utf8.h"
#include "engine/agent/context/runtime_events.h"

namespace zelk::agent {
namespace {

// Limits in bytes, applied at UTF-8 boundaries. An answer without headings gets the larger
// kWholeAnswer, since it stands as a single note.
constexpr size_t kTurnNote = 1200, kCallNote = 300, kWholeAnswer = 8192, kEarlier = 2400;
constexpr uint64_t kFarAhead = 1000;   // an entry number beyond the highest by more is a slip
constexpr size_t kMostEntries = 2000;  // of one answer: more are no notes

// Takes a prefix, not a whole word, and leaves `text` as it was on a miss. What may follow the
// word is for the caller to check.
bool take_word(std::string_view& text, std::string_view word) {
    if (!starts_ignoring_case(text, word)) return false;
    text.remove_prefix(word.size());
    return true;
}

bool take_dash(std::string_view& text) {
    for (std::string_view dash : {"–", "—", "-"})
        if (take_start(text, dash)) return true;
    return false;
}

bool is_none(std::string_view text) { return equal_ignoring_case(trim(text, " ."), "none"); }

// Without the marks of headings, lists and emphasis.
std::string plain_line(std::string_view line) {
    // A line of nothing but marks gives npos, which min() turns into the whole length, so it
    // becomes empty. "- **T5**: ran" becomes "T5: ran"; single stars within the text stay.
    line.remove_prefix(std::min(line.find_first_not_of("\t #*->"), line.size()));
    std::string plain(line);
    for (size_t at; (at = plain.find("**")) != plain.npos;) plain.erase(at, 2);
    return plain;
}

using About = NotesLine::Kind;
// `text` looks into the line that was passed in, so it is good only as long as that line is.
struct Heading {
    About kind{};
    std::string_view text;  // behind it: "Rules: keep tests green"
};
std::optional<Heading> heading(std::string_view line) {
    constexpr std::pair<std::string_view, About> kNames[] = {{"Rules of the session", About::rules},
                                                             {"Facts of the session", About::facts},
                                                             {"Status and open", About::status},
                                                             {"Earlier summary", About::earlier},
                                                             {"Rules", About::rules},
                                                             {"Facts", About::facts},
                                                             {"Decisions", About::decisions},
                                                             {"Status", About::status},
                                                             {"Open", About::open},
                                                             {"Earlier", About::earlier}};
    // A name counts if the line ends there or a colon follows: "Open: fix the build" is a heading,
    // "Open the file" isn't. For the same reason "Rules of the session" isn't mistaken for
    // "Rules", whatever the order of the table.
    for (auto [name, kind] : kNames) {
        std::string_view rest = line;
        if (!take_word(rest, name)) continue;
        if (rest.empty()) return Heading{kind, rest};
        if (rest[0] == ':') return Heading{kind, trim(rest.substr(1))};
    }
    return {};
}

// "Turn 3 (T4–T9)" or "[Turn in progress]": its number.
std::optional<uint64_t> turn_heading(std::string_view line) {
    line = trim(line, " :[]");
    if (!take_word(line, "turn ")) return {};
    line.remove_prefix(std::min(line.find_first_not_of("[ "), line.size()));
    const bool open = take_word(line, "in progress");
    // 0 stands for the turn in progress. A written "Turn 0" or a missing number also gives 0 but
    // is refused below, because `open` is false then.
    const uint64_t number = open ? 0 : take_number<uint64_t>(line).value_or(0);
    line = trim(line);
    // Tells headings from sentences: in "Turn 3 (T4–T9)" a bracket follows the number, while "Turn
    // 3 failed" goes on with a word and is no heading.
    const bool ends = line.empty() || std::string_view("(:]-").contains(line[0]) || line.starts_with("–") ||
                      line.starts_with("—");
    return ends && (open || number) ? std::optional(number) : std::nullopt;
}

struct CallNote {
    uint64_t first{}, last{};  // last: 0 for one call
    std::string_view text;
};
// "T5–T8 (setup): read the settings"
std::optional<CallNote> call_note(std::string_view line) {
    CallNote note;
    if (!line.starts_with('T') || line.size() < 2 || !is_digit(line[1])) return {};
    line.remove_prefix(1);
    note.first = take_number<uint64_t>(line).value_or(0);
    // A copy, so that a false start costs nothing. In "T5 - Tests ran" the dash and the T look
    // like a range, but no number follows; `line` still has its dash, and the text becomes "Tests
    // ran".
    std::string_view range = trim(line);
    if ((take_dash(range) || take_word(range, "to ")) && (range = trim(range)).starts_with('T')) {
        range.remove_prefix(1);
        if (const uint64_t last = take_number<uint64_t>(range).value_or(0); last > note.first) {
            note.last = last;
            line = range;
        }
    }
    line = trim(line);
    // Skips remarks such as "(setup)" between the number and the colon. A bracket that isn't
    // closed means this is no call note.
    while (line.starts_with('(') || line.starts_with('[')) {
        const size_t end = line.find(line[0] == '(' ? ')' : ']');
        if (end == line.npos) return {};
        line = trim(line.substr(end + 1));
    }
    if (line.starts_with(':'))
        line.remove_prefix(1);
    else if (!take_dash(line))
        return {};
    note.text = trim(line);
    return note;
}

// The ID that an entry's line begins with: "- **R3** (T5): text".
std::string_view entry_id(std::string_view line) {
    line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
    // Peels off list marks, bold marks and checkboxes in whatever order they are nested: "- [ ]
    // **O2**: text" takes three rounds to reach O2. The size test keeps the loop from running off
    // a short line.
    for (bool more = true; more && line.size() > 2;) {
        more = line.starts_with("- ") || line.starts_with("* ") || line.starts_with("**");
        if (more) line.remove_prefix(2);
        if (line.size() > 3 && line[0] == '[' && line[2] == ']') line = trim(line.substr(3)), more = true;
    }
    // number_entries() uses each letter's place in kEntryLetters as an index, so a letter may be
    // accepted here only if it is found there.
    if (line.size() < 2 || !std::string_view("DFORS").contains(line[0]) || !is_digit(line[1])) return {};
    size_t end = 1;
    while (end < line.size() && is_digit(line[end])) ++end;
    const std::string_view id = line.substr(0, end);
    line.remove_prefix(end);
    if (line.starts_with("**")) line.remove_prefix(2);
    line = trim(line);
    while (line.starts_with('(') || line.starts_with('[')) {
        const size_t close = line.find(line[0] == '(' ? ')' : ']');
        if (close == line.npos) return {};
        line = trim(line.substr(close + 1));
    }
    // Without a closing mark it is prose: "R3: text" has an ID, "R3 was kept" hasn't. The result
    // is a part of `line` itself, and take_entry() relies on that.
    return !line.empty() && std::string_view(":.)").contains(line[0]) ? id : std::string_view();
}

bool was_replaced(std::string_view body) {
    body = trim(body, " .");
    const size_t at = body.rfind(" (replaced by ");
    // 14 is the length of " (replaced by ". The closing bracket that was just tested guarantees a
    // character at that place. "use tabs (replaced by D7)." counts as replaced.
    return at != body.npos && body.ends_with(')') && kEntryLetters.contains(body[at + 14]);
}

// Good for one answer: read() moves the notes out, hence its &&. The turns and the state are
// referred to, not copied, and must outlive the reader.
class ReplyReader {
public:
    ReplyReader(std::span<const WorkTurn> turns, const CompactionState& state)
        : turns_(turns), state_(state) {}

    WorkNotes read(std::string_view answer) && {
        for (std::string_view line : split(answer, '\n')) take(line);
        // An answer that spoke solely of unknown turns or calls isn't plain: `unmatched` keeps it
        // from landing as a note on the last turn. Taking that last turn requires that `turns_`
        // isn't empty.
        const bool plain = notes_.turns.empty() && notes_.calls.empty() && notes_.earlier.empty() &&
                           !sees_entries_ && notes_.unmatched == 0;
        if (plain) note_turn(turns_.back().number, std::string(trim(answer)));
        finish(notes_.turns, plain ? kWholeAnswer : kTurnNote);
        finish(notes_.calls, kCallNote);
        // Looks into notes_.earlier, so the cut text is built as a new string before it replaces
        // the old one.
        const std::string_view earlier = trim(notes_.earlier);
        if (earlier.size() > kEarlier)
            note_event(
                {.detail = fmt::format("the summary of earlier compactions was cut to {} bytes bytes={}",
                                       utf8_prefix(earlier, kEarlier).size(), earlier.size())});
        notes_.earlier = std::string(utf8_prefix(earlier, kEarlier));
        if (is_none(notes_.earlier)) notes_.earlier.clear();
        number_entries();
        return std::move(notes_);
    }

private:
    enum class Section { none, earlier, entries, turn };

    void take(std::string_view line) {
        const std::string plain = plain_line(trim(line));
        // Headings are tested before the section is, so they end any section.
        if (auto turn = turn_heading(plain)) return open(Section::turn, *turn);
        if (auto found = heading(plain)) {
            open(found->kind == About::earlier ? Section::earlier : Section::entries);
            if (found->kind == About::earlier) {
                notes_.earlier.append(found->text).append("\n");
            } else {
                sees_entries_ = true;
                // Called even with an empty text: that closes the entry before the heading, and an
                // indented line after it can't be added to that entry.
                take_entry(found->text);
            }
        } else if (section_ == Section::earlier) {
            notes_.earlier.append(trim(line)).append("\n");
        } else if (section_ == Section::entries) {
            // Passes the raw line, since take_entry() tells continuations by their indentation.
            take_entry(line);
        } else if (section_ == Section::turn) {
            take_note(plain, trim(line));
        }
    }

    void open(Section section, uint64_t turn = 0) {
        section_ = section;
        turn_ = turn;
        // Lines after a heading must not run on into the note before it.
        current_ = nullptr;
    }

    void take_note(std::string_view plain, std::string_view line) {
        std::string_view rest = plain;
        if (take_word(rest, "in between:") || take_word(rest, "in-between:")) {
            current_ = nullptr;
            if (!contains(turns_, turn_, &WorkTurn::number))
                ++notes_.unmatched;
            else
                note_turn(turn_, std::string(trim(rest)));
        } else if (auto note = call_note(plain)) {
            current_ = nullptr;
            // For a range, just both ends have to be known calls. A note that refers to an unknown
            // one is counted and dropped, and with current_ empty its further lines are dropped
            // too.
            if (!knows_call(note->first) || (note->last && !knows_call(note->last)))
                ++notes_.unmatched;
            else if (!is_none(note->text))
                current_ = &notes_.calls
                                .emplace_back(note->first,
                                              note->last ? fmt::format("T{}–T{}: {}", note->first, note->last,
                                                                       note->text)
                                                         : std::string(note->text),
                                              note->last)
                                .text;
        } else if (line.empty() || take_word(rest, "t:") || take_word(rest, "tools:")) {
            // A blank line or a list of tools ends the note; what follows isn't part of it.
            current_ = nullptr;
        } else if (current_) {
            current_->append(" ").append(line);
        }
    }

    void note_turn(uint64_t number, std::string text) {
        // Noted even if the text is "none", which finish() throws out later. Otherwise
        // turns_left_out() would list a turn that was answered.
        if (!contains(notes_.noted, number)) notes_.noted.push_back(number);
        // Growing the vector can move its notes, so current_ has to be set anew to the one just
        // added.
        current_ = &notes_.turns.emplace_back(number, std::move(text)).text;
    }

    bool knows_call(uint64_t number) const {
        return std::ranges::any_of(
            turns_, [&](const WorkTurn& turn) { return contains(turn.calls, number, &WorkCall::number); });
    }

    void take_entry(std::string_view line) {
        if (const std::string_view id = entry_id(line); !id.empty()) {
            // Works since the ID lies within `line`. In "- **R3** (T5): text" it starts at 4 and
            // is 2 long; the rest, without its bold marks, is " (T5): text".
            std::string_view body = line.substr(static_cast<size_t>(id.data() - line.data()) + id.size());
            if (body.starts_with("**")) body.remove_prefix(2);
            // Beyond the limit this turns false, so that the further lines of a dropped entry
            // don't end up in the last one kept.
            in_entry_ = entries_.size() < kMostEntries;
            if (in_entry_) entries_.push_back({std::string(id), std::string(body)});
        } else if (in_entry_ && !trim(line).empty() && (line[0] == ' ' || line[0] == '\t')) {
            entries_.back().text.append("\n").append(line);
        } else {
            in_entry_ = false;
        }
    }

    static void finish(std::vector<WorkNotes::Note>& notes, size_t most) {
        std::vector<WorkNotes::Note> kept;
        for (WorkNotes::Note& note : notes) {
            const std::string_view text = trim(note.text);
            // The first note with some content wins for each number. Empty ones and "none" are
            // skipped before they get into `kept`, so they don't shut out a later, real note.
            if (text.empty() || is_none(text) || contains(kept, note.number, &WorkNotes::Note::number))
                continue;
            if (text.size() > most)
                note_event({.detail = fmt::format("a compaction note was cut to {} bytes number={} bytes={}",
                                                  utf8_prefix(text, most).size(), note.number, text.size())});
            note.text = std::string(utf8_prefix(text, most));
            kept.push_back(std::move(note));
        }
        notes = std::move(kept);
    }

    // An ID means one entry for all time: what takes one that is taken gets another.
    void number_entries() {
        const auto base = highest_numbers(state_);
        auto running = base;
        std::vector<bool> keeps;
        notes_.repeated = std::erase_if(entries_, [&](const NotesEntry& entry) {
            return was_replaced(entry.text) ||
                   std::ranges::any_of(state_.entries, [&](const NotesEntry& old) {
                       // Stored texts begin with their ID, so what follows it is compared. An
                       // entry with a known ID but other words isn't a repeat: it stays and gets a
                       // new number below.
                       return old.id == entry.id &&
                              std::string_view(old.text).substr(old.id.size()) == entry.text;
                   });
        });
        for (size_t i = 0; i < entries_.size(); ++i) {
            const size_t kind = kEntryLetters.find(entries_[i].id[0]);
            const uint64_t number = entries_[i].number();
            // The first test keeps the unsigned subtraction from wrapping. With a highest of 3, R4
            // to R1003 may stay; R3 and R1004 get other numbers.
            bool free = number > base[kind] && number - base[kind] <= kFarAhead;
            for (size_t k = 0; k < i; ++k) free &= !(keeps[k] && entries_[k].id == entries_[i].id);
            keeps.push_back(free);
            if (free) running[kind] = std::max(running[kind], number);
        }
        // A second pass, because new numbers must lie above every number that is kept. With a
        // highest of 3, R5, R2, R4 keep R5 and R4, and R2 becomes R6.
        uint64_t renumbered = 0;
        for (size_t i = 0; i < entries_.size(); ++i) {
            NotesEntry& entry = entries_[i];
            const size_t kind = kEntryLetters.find(entry.id[0]);
            if (!keeps[i]) {
                entry.id = fmt::format("{}{}", kEntryLetters[kind], ++running[kind]);
                ++renumbered;
            }
            // Only now is the ID final. Text that begins with its own ID is what the search for
            // repeats expects of stored entries.
            entry.text.insert(0, entry.id);
        }
        if (renumbered)
            note_event({.detail = fmt::format("compaction entries renumbered because their IDs were taken or "
                                              "far above the highest count={}",
                                              renumbered)});
        notes_.entries = std::move(entries_);
    }

    std::span<const WorkTurn> turns_;
    const CompactionState& state_;
    WorkNotes notes_;
    std::vector<NotesEntry> entries_;  // text: what follows the ID
    Section section_{};
    uint64_t turn_{};
    // Points into the newest note in notes_, or is null when a further line belongs to nothing.
    std::string* current_{};  // goes on with the next line
    bool in_entry_{}, sees_entries_{};
};

}  // namespace

WorkNotes read_notes(std::string_view answer, std::span<const WorkTurn> turns, const CompactionState& state) {
    return ReplyReader(turns, state).read(answer);
}

std::vector<uint64_t> turns_left_out(const WorkNotes& notes, std::span<const WorkTurn> turns) {
    std::vector<uint64_t> left_out;
    for (const WorkTurn& turn : turns) {
        // A turn counts as spoken of if a note names it or starts at one of its calls. For a range
        // that is the first call, not those after it.
        const bool spoken_of =
            contains(notes.noted, turn.number) || std::ranges::any_of(notes.calls, [&](const auto& note) {
                return contains(turn.calls, note.number, &WorkCall::number);
            });
        if (turn.has_work() && !spoken_of) left_out.push_back(turn.number);
    }
    return left_out;
}

void add_notes(WorkNotes& notes, WorkNotes more) {
    auto add = [](std::vector<WorkNotes::Note>& to, std::vector<WorkNotes::Note> from) {
        const size_t first = to.size();
        for (WorkNotes::Note& note : from)
            if (!contains(std::span(to).first(first), note.number, &WorkNotes::Note::number))
                to.push_back(std::move(note));
    };
    add(notes.turns, std::move(more.turns));
    add(notes.calls, std::move(more.calls));
    // Entries are appended with the IDs they have; nothing is renumbered here.
    std::ranges::move(more.entries, std::back_inserter(notes.entries));
    if (notes.earlier.empty()) notes.earlier = std::move(more.earlier);
    notes.unmatched += more.unmatched;
    notes.repeated += more.repeated;
}

NotesLine read_notes_line(std::string_view line) {
    const std::string plain = plain_line(trim(line));
    // A single call has `last` 0, and max() makes it a range of one: T5 gives 5 to 5. Whether the
    // call exists isn't checked, and a turn heading comes back as `other`.
    if (auto note = call_note(plain)) return {About::calls, note->first, std::max(note->first, note->last)};
    if (auto found = heading(plain)) return {found->kind};
    return {};
}

}  // namespace zelk::agent
