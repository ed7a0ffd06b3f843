/*
 * Shows the conversation as a window of rows that slides over pages of the log and, behind them,
 * the transcript. at_ names the top row by page, part, piece and row; up() and down() step it
 * across the borders between these, and rows() fills a screen from it. What isn't there yet is
 * asked for through read_ or beside_, and the rows still to move wait in owed_ until add() or
 * add_part() brings the answer. Laid out parts are kept by number, so move(), to_start(), rows()
 * and add_part() begin with follow_transcript(), which puts the numbers right.
 */
#include "engine/tui/transcript/full_view.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/text/display.h"
#include "engine/tui/render/theme.h"

namespace zelk::tui {
namespace {

constexpr size_t kMostParts = 256;
constexpr uint64_t kLong = 256 << 10;  // bytes to read for a part

}  // namespace

size_t FullView::parts(uint64_t page) const {
    if (page == kTranscript) return transcript_.parts();
    const sessions::TurnPage& read = pages_.at(page);
    return read.entries.size() + read.damaged;
}

FullView::Part* FullView::part(uint64_t page, size_t index) {
    const uint64_t revision = page == kTranscript ? transcript_.revision(index) : 0;
    const std::pair key(page, index);
    const auto found = laid_out_.find(key);
    if (found != laid_out_.end() && found->second.revision == revision) return &found->second;
    const Transcript::Part wanted =
        page == kTranscript ? transcript_.part(index) : stored_part(pages_.at(page), index);
    // Long parts are read one at a time. Another one that is looked at meanwhile isn't queued; it
    // is asked for when part() runs for it again.
    if (beside_ && wanted.bytes > kLong) {
        if (!part_read_) {
            part_read_ = key;
            part_revision_ = revision;
            beside_(wanted.read);
        }
        return found != laid_out_.end() ? &found->second : nullptr;  // as it was until then
    }
    // Empties the whole map, so a Part* holds only until the next call of part().
    if (laid_out_.size() >= kMostParts) laid_out_.clear();
    Part& part = laid_out_[key] = {.pieces = wanted.read(), .rows = {}, .revision = revision};
    part.rows.resize(part.pieces.size());
    return &part;
}

void FullView::add_part(Pieces pieces) {
    // Goes first, since it forgets part_read_ when the numbers changed; else these pieces could be
    // filed under another part.
    follow_transcript();
    const auto key = std::exchange(part_read_, std::nullopt);
    if (!key) return;  // the parts have other numbers by now
    Part& part = laid_out_[*key] = {.pieces = std::move(pieces), .rows = {}, .revision = part_revision_};
    part.rows.resize(part.pieces.size());
    move(std::exchange(owed_, 0));
}

const std::vector<Line>& FullView::rows(Part& part, size_t piece) {
    static const std::vector<Line> kNone;
    if (piece >= part.pieces.size()) return kNone;
    if (part.rows[piece]) return *part.rows[piece];
    // The 257th piece drops the rows of all others, so a reference from here may end with the next
    // call.
    if (++pieces_made_ > kMostParts) {
        pieces_made_ = 1;
        for (auto& [key, other] : laid_out_)
            for (auto& rows : other.rows) rows.reset();
    }
    return part.rows[piece].emplace(part.pieces[piece](transcript_.columns(), transcript_.theme()));
}

// What can't be read is said above the rest.
Transcript::Part FullView::stored_part(const sessions::TurnPage& read, size_t index) const {
    // Taken before index is lowered below: with damage the notice is part 0, and part 3 is
    // entries[2].
    const bool apart = read.begin > 0 || index > 0;
    if (read.damaged && index-- == 0)
        return transcript_.notice_part({.tone = Notice::Tone::error,
                                        .title = {},
                                        .text = "The log is damaged: some of the turns here can't be read",
                                        .extra = {}},
                                       apart);
    return transcript_.stored_part(read.entries[index].entry, apart,
                                   index > 0 ? &read.entries[index - 1].entry : nullptr);
}

void FullView::ask(uint64_t begin, uint64_t end, Side side) {
    if (!read_ || reading_ || failed_ || begin >= end) return;
    // Set before the call, so that an answer from within read_ still clears it.
    reading_ = true;
    read_(begin, end, side);
}

std::optional<uint64_t> FullView::before(uint64_t page) {
    const uint64_t end = page == kTranscript ? transcript_.begin_in_log() : page;
    // The last page that begins below end. If it stops short, the gap is asked for: with a page
    // from 0 to 100 and a transcript from 500, that is 100 to 500, its end first.
    const auto here = pages_.lower_bound(end);
    const auto last = here == pages_.begin() ? pages_.end() : std::prev(here);
    if (last != pages_.end() && last->second.end == end) return last->first;
    ask(last == pages_.end() ? 0 : last->second.end, end, Side::end);
    return std::nullopt;
}

std::optional<uint64_t> FullView::behind(uint64_t page) {
    if (page == kTranscript) return std::nullopt;
    const uint64_t begin = pages_.at(page).end;
    const auto next = pages_.upper_bound(page);
    const uint64_t end = next == pages_.end() ? transcript_.begin_in_log() : next->first;
    if (begin >= end) return next == pages_.end() ? kTranscript : next->first;
    ask(begin, end, Side::start);
    return std::nullopt;
}

void FullView::add(Result<sessions::TurnPage> page) {
    reading_ = false;
    failed_ = !page;
    if (failed_) {
        start_wanted_ = false;
        return;
    }
    // By now the transcript may begin earlier and hold these turns itself.
    if (page->begin < transcript_.begin_in_log()) pages_[page->begin] = std::move(*page);
    if (std::exchange(start_wanted_, false)) return to_start();
    move(std::exchange(owed_, 0));
}

bool FullView::up() {
    // An empty piece or part leaves row at 0, so the loop goes on until there is a row above.
    while (at_.row == 0) {
        if (at_.piece > 0) {
            Part* here = part(at_.page, at_.part);
            if (!here) return false;
            at_.row = rows(*here, --at_.piece).size();
            continue;
        }
        if (at_.part == 0) {
            const auto page = before(at_.page);
            if (!page) return false;
            at_ = {.page = *page, .part = parts(*page)};
            continue;
        }
        Part* above = part(at_.page, at_.part - 1);
        if (!above) return false;
        // Only once the part above is there: while it is being read, at_ stays below it.
        --at_.part;
        // A part without pieces counts as piece 0 with no rows.
        at_.piece = std::max<size_t>(above->pieces.size(), 1) - 1;
        at_.row = rows(*above, at_.piece).size();
    }
    --at_.row;
    return true;
}

bool FullView::down() {
    // A copy, so that a wait on the way leaves at_ where it is.
    Place next = at_;
    if (next.part < parts(next.page))
        ++next.row;
    else if (next.page == kTranscript)
        return false;  // behind the last row
    for (;;) {
        if (next.part < parts(next.page)) {
            Part* here = part(next.page, next.part);
            if (!here) return false;
            // From row 2 of a last piece with 3 rows, row 3 isn't there, so it goes to row 0 of
            // the next part.
            if (next.row < rows(*here, next.piece).size()) break;
            next.row = 0;
            if (++next.piece < here->pieces.size()) continue;
            next.piece = 0;
            ++next.part;
        } else if (next.page == kTranscript) {
            // Behind the last row is a place too: down() gets there once, and fails from there.
            break;
        } else {
            const auto page = behind(next.page);
            if (!page) return false;
            next = {.page = *page};
        }
    }
    at_ = next;
    return true;
}

void FullView::move(int rows) {
    follow_transcript();
    for (; rows < 0 && up(); ++rows) continue;
    for (; rows > 0 && down(); --rows) continue;
    // A move(-20) that finds 5 rows and then a page to be read leaves -15 here, which add() makes
    // up for.
    owed_ = waits() ? rows : 0;
}

void FullView::to_start() {
    follow_transcript();
    const bool there = transcript_.begin_in_log() == 0 || pages_.contains(0);
    at_ = {.page = transcript_.begin_in_log() == 0 ? kTranscript : there ? 0 : at_.page};
    start_wanted_ = !there;
    owed_ = 0;
    if (there) return;
    const uint64_t end = pages_.empty() ? transcript_.begin_in_log() : pages_.begin()->first;
    // If another read is still out, this does nothing; start_wanted_ brings add() back here to ask
    // again.
    ask(0, end, Side::start);
}

void FullView::to_end() {
    at_ = {.part = transcript_.parts()};
    owed_ = 0;
    start_wanted_ = false;
}

bool FullView::key(const Key& key) {
    using Kind = Key::Kind;
    if (key.kind == Kind::page_up || key.kind == Kind::home) failed_ = false;  // once more
    switch (key.kind) {
        case Kind::up: move(-1); break;
        case Kind::down: move(1); break;
        case Kind::wheel_up: move(-3); break;
        case Kind::wheel_down: move(3); break;
        case Kind::page_up: move(-page_rows_); break;
        case Kind::page_down: move(page_rows_); break;
        case Kind::home: to_start(); break;
        case Kind::end: to_end(); break;
        case Kind::escape: closed = true; break;
        default: closed = key.is(Kind::control, 'o') || key.is(Kind::control, 'c'); break;
    }
    return true;
}

Layer::View FullView::view(const Room& room, const Theme& theme) {
    const int columns = room.terminal.columns;
    // Leaves a blank row and the hint: a terminal of 24 rows shows 22 of text.
    page_rows_ = std::max(1, room.terminal.rows - 2);
    // Goes before the hint, as it may start the reads that the hint tells of.
    std::vector<Line> lines = rows(page_rows_);
    lines.resize(static_cast<size_t>(page_rows_) + 1);
    const std::string_view about = part_read_                             ? "reading a long output…  "
                                   : reading_ && (owed_ || start_wanted_) ? "reading earlier turns…  "
                                                                          : "";
    const bool damaged = std::ranges::any_of(pages_, [](const auto& page) { return page.second.damaged; });
    const std::string hint = !about.empty() ? std::string(about) + "esc close · pgup/pgdn scroll"
                             : failed_      ? "couldn't load older history · pgup to retry · esc close"
                             : damaged
                                 ? "part of older history couldn't be read · zelk doctor sessions · esc close"
                                 : "esc close · pgup/pgdn scroll";
    if (columns > 2) lines.push_back({{"  " + one_line(hint, columns - 2), theme.dim, {}}});
    return {.rows = std::move(lines), .place = View::Place::screen};
}

// For another width. What stood at the top still does.
void FullView::lay_out_anew() {
    // Spaces don't count, since another width breaks the rows at other ones.
    auto text_in = [](const Line& row) {
        size_t size = 0;
        for (const Span& span : row) size += span.text.size() - std::ranges::count(span.text, ' ');
        return size;
    };
    size_t above = 0;
    const auto found = laid_out_.find({at_.page, at_.part});
    if (found != laid_out_.end() && at_.piece < found->second.rows.size() && found->second.rows[at_.piece]) {
        const std::vector<Line>& old = *found->second.rows[at_.piece];
        for (size_t i = 0; i < std::min(at_.row, old.size()); ++i) above += text_in(old[i]);
    }
    for (auto& [key, part] : laid_out_)
        for (auto& rows : part.rows) rows.reset();
    pieces_made_ = 0;
    if (at_.part >= parts(at_.page) || at_.row == 0) return;
    Part* here = part(at_.page, at_.part);
    if (!here) return;
    const std::vector<Line>& now = rows(*here, at_.piece);
    size_t passed = 0;
    // Rows "aaaa bb" and "cccc" with the second on top give above = 6; laid out as "aaaa", "bb",
    // "cccc", the sums 4, 6 and 10 stop at row 2, again "cccc".
    for (at_.row = 0; at_.row < now.size(); ++at_.row)
        if ((passed += text_in(now[at_.row])) > above) break;
}

// Its parts have other numbers when some have left, or come before the first one.
void FullView::follow_transcript() {
    const size_t now = transcript_.forgotten();
    if (now == forgotten_) return;
    const size_t gone = now - std::exchange(forgotten_, now);
    // When forgotten() falls, gone wraps round: from 5 to 3 it is 2 below zero, so came holds and
    // part 4 becomes 6. From 3 to 5, part 1 stops at 0.
    const bool came = gone > ~gone;
    if (at_.page == kTranscript) at_.part -= came ? gone : std::min(at_.part, gone);
    laid_out_.clear();
    part_read_.reset();
}

std::vector<Line> FullView::rows(int height) {
    follow_transcript();
    if (std::exchange(generation_, transcript_.generation()) != transcript_.generation()) lay_out_anew();
    at_.part = std::min(at_.part, parts(at_.page));
    if (at_.part < parts(at_.page))
        if (Part* here = part(at_.page, at_.part)) at_.row = std::min(at_.row, rows(*here, at_.piece).size());

    // The end of the conversation stays at the bottom of the screen.
    const Place top = at_;
    // With 5 rows from the top on and a height of 22, the top goes 17 rows up.
    int below = 0;
    while (below < height && down()) ++below;
    at_ = top;
    for (; below < height && up(); ++below) continue;

    std::vector<Line> shown;
    const Place first = at_;
    for (; shown.size() < static_cast<size_t>(height);) {
        if (Part* here = at_.part < parts(at_.page) ? part(at_.page, at_.part) : nullptr)
            if (const std::vector<Line>& its = rows(*here, at_.piece); at_.row < its.size())
                shown.push_back(its[at_.row]);
        if (!down()) break;
    }
    // down() moved at_ along while the rows were collected.
    at_ = first;
    return shown;
}

}  // namespace zelk::tui
