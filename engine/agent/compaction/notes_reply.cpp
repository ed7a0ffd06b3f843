#include "engine/agent/compaction/notes_reply.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/contains.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"

namespace zelk::agent {
namespace {

constexpr size_t kTurnNote = 1200, kCallNote = 300, kWholeAnswer = 8192, kEarlier = 2400;
constexpr uint64_t kFarAhead = 1000;  // an entry number beyond the highest by more is a slip

bool take_word(std::string_view& text, std::string_view word) {
    if (text.size() < word.size() || !equal_ignoring_case(text.substr(0, word.size()), word)) return false;
    text.remove_prefix(word.size());
    return true;
}

bool take_dash(std::string_view& text) {
    for (std::string_view dash : {"–", "—", "-"})
        if (text.starts_with(dash)) return text.remove_prefix(dash.size()), true;
    return false;
}

bool is_none(std::string_view text) { return equal_ignoring_case(trim(text, " ."), "none"); }

// Without the marks of headings, lists and emphasis.
std::string plain_line(std::string_view line) {
    line.remove_prefix(std::min(line.find_first_not_of("\t #*->"), line.size()));
    std::string plain(line);
    for (size_t at; (at = plain.find("**")) != plain.npos;) plain.erase(at, 2);
    return plain;
}

// "Rules: keep tests green": the text behind the heading, or nothing.
std::optional<std::string_view> behind_heading(std::string_view line,
                                               std::span<const std::string_view> names) {
    for (std::string_view name : names) {
        std::string_view rest = line;
        if (!take_word(rest, name)) continue;
        if (rest.empty()) return rest;
        if (rest[0] == ':') return trim(rest.substr(1));
    }
    return {};
}
std::optional<std::string_view> entries_heading(std::string_view line) {
    constexpr std::string_view kNames[] = {"Rules of the session",
                                           "Facts of the session",
                                           "Status and open",
                                           "Rules",
                                           "Facts",
                                           "Decisions",
                                           "Status",
                                           "Open"};
    return behind_heading(line, kNames);
}
std::optional<std::string_view> earlier_heading(std::string_view line) {
    constexpr std::string_view kNames[] = {"Earlier summary", "Earlier"};
    return behind_heading(line, kNames);
}

// "Turn 3 (T4–T9)" or "[Turn in progress]": its number.
std::optional<uint64_t> turn_heading(std::string_view line) {
    line = trim(line, " :[]");
    if (!take_word(line, "turn ")) return {};
    line.remove_prefix(std::min(line.find_first_not_of("[ "), line.size()));
    const bool open = take_word(line, "in progress");
    const uint64_t number = open ? 0 : take_number<uint64_t>(line).value_or(0);
    line = trim(line);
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
    std::string_view range = trim(line);
    if ((take_dash(range) || take_word(range, "to ")) && (range = trim(range)).starts_with('T')) {
        range.remove_prefix(1);
        if (const uint64_t last = take_number<uint64_t>(range).value_or(0); last > note.first) {
            note.last = last;
            line = range;
        }
    }
    line = trim(line);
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
    for (bool more = true; more && line.size() > 2;) {
        more = line.starts_with("- ") || line.starts_with("* ") || line.starts_with("**");
        if (more) line.remove_prefix(2);
        if (line.size() > 3 && line[0] == '[' && line[2] == ']') line = trim(line.substr(3)), more = true;
    }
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
    return !line.empty() && std::string_view(":.)").contains(line[0]) ? id : std::string_view();
}

bool was_replaced(std::string_view body) {
    body = trim(body, " .");
    const size_t at = body.rfind(" (replaced by ");
    return at != body.npos && body.ends_with(')') && kEntryLetters.contains(body[at + 14]);
}

class ReplyReader {
public:
    ReplyReader(std::span<const WorkTurn> turns, const CompactionState& state)
        : turns_(turns), state_(state) {}

    WorkNotes read(std::string_view answer) && {
        for (std::string_view line : split(answer, '\n')) take(line);
        if (notes_.turns.empty() && notes_.calls.empty() && notes_.earlier.empty() && entries_.empty() &&
            unmatched_ == 0)
            notes_.turns.push_back({turns_.back().number, cut_end(trim(answer), kWholeAnswer, "")});
        finish(notes_.turns, kTurnNote);
        finish(notes_.calls, kCallNote);
        notes_.earlier = cut_end(trim(notes_.earlier), kEarlier, "");
        if (is_none(notes_.earlier)) notes_.earlier.clear();
        number_entries();
        return std::move(notes_);
    }

private:
    enum class Section { none, earlier, entries, turn };

    void take(std::string_view line) {
        const std::string plain = plain_line(trim(line));
        if (auto turn = turn_heading(plain)) return open(Section::turn, *turn);
        if (auto text = earlier_heading(plain)) {
            open(Section::earlier);
            notes_.earlier.append(*text).append("\n");
        } else if (auto rest = entries_heading(plain)) {
            open(Section::entries);
            take_entry(*rest);
        } else if (section_ == Section::earlier) {
            notes_.earlier.append(trim(line)).append("\n");
        } else if (section_ == Section::entries) {
            take_entry(line);
        } else if (section_ == Section::turn) {
            take_note(plain, trim(line));
        }
    }

    void open(Section section, uint64_t turn = 0) {
        section_ = section;
        turn_ = turn;
        current_ = nullptr;
    }

    void take_note(std::string_view plain, std::string_view line) {
        auto begin = [&](std::vector<WorkNotes::Note>& notes, uint64_t number, std::string text) {
            current_ = &notes.emplace_back(number, std::move(text)).text;
        };
        std::string_view rest = plain;
        if (take_word(rest, "in between:") || take_word(rest, "in-between:")) {
            current_ = nullptr;
            if (!contains(turns_, turn_, &WorkTurn::number))
                ++unmatched_;
            else
                begin(notes_.turns, turn_, std::string(trim(rest)));
        } else if (auto note = call_note(plain)) {
            current_ = nullptr;
            if (!knows_call(note->first) || (note->last && !knows_call(note->last)))
                ++unmatched_;
            else if (!is_none(note->text))
                begin(notes_.calls, note->first,
                      note->last ? fmt::format("T{}–T{}: {}", note->first, note->last, note->text)
                                 : std::string(note->text));
        } else if (line.empty() || take_word(rest, "t:") || take_word(rest, "tools:")) {
            current_ = nullptr;
        } else if (current_) {
            current_->append(" ").append(line);
        }
    }

    bool knows_call(uint64_t number) const {
        return std::ranges::any_of(
            turns_, [&](const WorkTurn& turn) { return contains(turn.calls, number, &WorkCall::number); });
    }

    void take_entry(std::string_view line) {
        if (const std::string_view id = entry_id(line); !id.empty()) {
            std::string_view body = line.substr(static_cast<size_t>(id.data() - line.data()) + id.size());
            if (body.starts_with("**")) body.remove_prefix(2);
            entries_.push_back({std::string(id), std::string(body)});
            in_entry_ = true;
        } else if (in_entry_ && !trim(line).empty() && (line[0] == ' ' || line[0] == '\t')) {
            entries_.back().text.append("\n").append(line);
        } else {
            in_entry_ = false;
        }
    }

    static void finish(std::vector<WorkNotes::Note>& notes, size_t most) {
        std::vector<WorkNotes::Note> kept;
        for (WorkNotes::Note& note : notes) {
            note.text = cut_end(trim(note.text),
                                std::max(most, note.text.size() == kWholeAnswer ? kWholeAnswer : 0), "");
            if (note.text.empty() || is_none(note.text)) continue;
            if (!contains(kept, note.number, &WorkNotes::Note::number)) kept.push_back(std::move(note));
        }
        notes = std::move(kept);
    }

    // An ID means one entry for all time: what takes one that is taken gets another.
    void number_entries() {
        const auto base = highest_numbers(state_);
        auto running = base;
        std::vector<bool> keeps;
        auto number_of = [](const NotesEntry& entry) {
            std::string_view digits = std::string_view(entry.id).substr(1);
            return take_number<uint64_t>(digits).value_or(0);
        };
        std::erase_if(entries_, [&](const NotesEntry& entry) {
            return was_replaced(entry.text) ||
                   std::ranges::any_of(state_.entries, [&](const NotesEntry& old) {
                       return old.id == entry.id &&
                              std::string_view(old.text).substr(old.id.size()) == entry.text;
                   });
        });
        for (size_t i = 0; i < entries_.size(); ++i) {
            const size_t kind = kEntryLetters.find(entries_[i].id[0]);
            const uint64_t number = number_of(entries_[i]);
            bool free = number > base[kind] && number - base[kind] <= kFarAhead;
            for (size_t k = 0; k < i; ++k) free &= !(keeps[k] && entries_[k].id == entries_[i].id);
            keeps.push_back(free);
            if (free) running[kind] = std::max(running[kind], number);
        }
        for (size_t i = 0; i < entries_.size(); ++i) {
            NotesEntry& entry = entries_[i];
            const size_t kind = kEntryLetters.find(entry.id[0]);
            if (!keeps[i]) entry.id = fmt::format("{}{}", kEntryLetters[kind], ++running[kind]);
            entry.text.insert(0, entry.id);
        }
        notes_.entries = std::move(entries_);
    }

    std::span<const WorkTurn> turns_;
    const CompactionState& state_;
    WorkNotes notes_;
    std::vector<NotesEntry> entries_;  // text: what follows the ID
    Section section_{};
    uint64_t turn_{};
    std::string* current_{};  // goes on with the next line
    bool in_entry_{};
    unsigned unmatched_{};
};

// The turns and calls that a note names: 'M' or 'T', and the number.
std::vector<std::pair<char, uint64_t>> references(std::string_view text) {
    auto in_word = [](char c) { return is_letter_or_digit(c) || c == '_'; };
    std::vector<std::pair<char, uint64_t>> found;
    for (size_t i = 0; i + 1 < text.size(); ++i) {
        if ((text[i] != 'M' && text[i] != 'T') || !is_digit(text[i + 1]) || (i > 0 && in_word(text[i - 1])))
            continue;
        std::string_view rest = text.substr(i + 1);
        const uint64_t number = take_number<uint64_t>(rest).value_or(0);
        if (rest.empty() || !in_word(rest[0])) found.push_back({text[i], number});
    }
    return found;
}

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

std::string plain_words(std::string_view text) { return collapse_white_space(lower_ascii(text)); }

}  // namespace

std::array<uint64_t, 5> highest_numbers(const CompactionState& state) {
    auto highest = state.highest;
    for (const NotesEntry& entry : state.entries) {
        const size_t kind = entry.id.empty() ? kEntryLetters.npos : kEntryLetters.find(entry.id[0]);
        if (kind == kEntryLetters.npos) continue;
        std::string_view digits = std::string_view(entry.id).substr(1);
        highest[kind] = std::max(highest[kind], take_number<uint64_t>(digits).value_or(0));
    }
    return highest;
}

WorkNotes read_notes(std::string_view answer, std::span<const WorkTurn> turns, const CompactionState& state) {
    return ReplyReader(turns, state).read(answer);
}

void mark_doubts(WorkNotes& notes, std::span<const WorkTurn> turns, const CompactionState& state) {
    uint64_t last_turn = state.turn_count, last_call = state.tool_count;
    std::string said;  // by the user, in all these turns
    std::vector<uint64_t> failed;
    for (const WorkTurn& turn : turns) {
        last_turn = std::max(last_turn, turn.number);
        said.append(turn.prompt).append("\n");
        for (const WorkPiece& piece : turn.pieces)
            if (piece.kind == WorkPiece::Kind::user) said.append(piece.text).append("\n");
        for (const WorkCall& call : turn.calls) {
            last_call = call.number;
            if (call.result && call.result->failed) failed.push_back(call.number);
        }
    }
    said = plain_words(said);

    auto doubts_of = [&](std::string_view text) {
        Texts doubts;
        for (auto [letter, number] : references(text))
            if (number == 0 || number > (letter == 'M' ? last_turn : last_call))
                doubts.push_back(fmt::format("{}{} does not exist", letter, number));
        return doubts;
    };
    auto mark = [](std::string& text, const Texts& doubts) {
        if (!doubts.empty()) text += " [check: " + join(doubts, "; ") + "]";
    };
    for (WorkNotes::Note& note : notes.turns) mark(note.text, doubts_of(note.text));
    for (WorkNotes::Note& note : notes.calls) {
        Texts doubts = doubts_of(note.text);
        if (contains(failed, note.number) && calls_it_a_success(note.text))
            doubts.push_back(fmt::format("T{} failed", note.number));
        mark(note.text, doubts);
    }
    for (NotesEntry& entry : notes.entries) {
        Texts doubts = doubts_of(entry.text);
        if (entry.id[0] == 'R') {
            const std::string_view text = entry.text;
            const size_t from = text.find('"'), to = from == text.npos ? from : text.find('"', from + 1);
            if (to == text.npos)
                doubts.push_back("no quote of the user's words");
            else if (!said.contains(trim(plain_words(text.substr(from + 1, to - from - 1)), " .,;:!?")))
                doubts.push_back("not the user's exact words");
        }
        mark(entry.text, doubts);
    }
}

}  // namespace zelk::agent
