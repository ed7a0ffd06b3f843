/*
 * Turns streamed notes text into a percentage. Text is gathered into the current line, and once
 * the line's kind is clear its calls or heading go into sets, so repeats don't count twice.
 * expect() sets the totals, and begin() must come before each answer's text.
 */
#include "engine/agent/compaction/progress.h"

#include <algorithm>

#include "engine/agent/compaction/notes_reply.h"

namespace zelk::agent {

constexpr size_t kStartOfLine = 64;

void NotesProgress::expect(uint64_t calls, bool earlier) {
    calls_ = calls;
    headings_ = earlier ? 6 : 5;
}

void NotesProgress::begin(uint64_t first_call, uint64_t last_call, bool last_answer) {
    // The last answer may have ended without a newline, so its line is read while the old call
    // range still holds.
    read_line(true);
    line_.clear();
    known_ = false;
    first_ = first_call;
    last_ = last_call;
    counts_headings_ = last_answer;
}

void NotesProgress::read_line(bool whole) {
    if (known_ || line_.empty()) return;
    const NotesLine line = read_notes_line(line_);
    // At a colon an unrecognized line stays open for more text; at its end or at 64 bytes it is
    // settled.
    known_ = whole || line.kind != NotesLine::Kind::other;
    if (line.kind == NotesLine::Kind::calls) {
        for (uint64_t call = std::max(line.first, first_); first_ && call <= std::min(line.last, last_);
             ++call)
            noted_.insert(call);
    } else if (line.kind != NotesLine::Kind::other && counts_headings_ &&
               (line.kind != NotesLine::Kind::earlier || headings_ == 6)) {
        seen_.insert(static_cast<int>(line.kind));
    }
}

void NotesProgress::take(std::string_view text) {
    for (char c : text) {
        if (c == '\n') {
            read_line(true);
            line_.clear();
            known_ = false;
        } else if (!known_) {
            line_ += c;
            if (c == ':' || line_.size() == kStartOfLine) read_line(line_.size() == kStartOfLine);
        }
    }
    // A call weighs three, and all headings together as much as one call or one heading.
    const uint64_t headings = std::max(calls_, 3 * headings_);
    // With 10 calls and 5 headings, headings weigh 15 of 45, so noting all calls alone gives 66.
    const auto percent = static_cast<unsigned>((3 * noted_.size() + seen_.size() * headings / headings_) *
                                               100 / (3 * calls_ + headings));
    if (percent <= percent_) return;
    percent_ = percent;
    if (tell_) tell_(std::min(percent, 100u));
}

}  // namespace zelk::agent
