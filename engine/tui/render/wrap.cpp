/*
 * Breaks styled lines into rows that fit a number of columns, and cuts single lines short. wrap
 * joins the spans into one flat text, lets Breaker choose byte ranges in it for each part between
 * line feeds, and slices styles and links back onto every range, so a word may run over several
 * spans. shorten_line uses the same flat text, but falls back on fit_line, which works span by
 * span, when too little would be left.
 */
#include "engine/tui/render/wrap.h"

#include <algorithm>
#include <utility>

#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/width.h"

namespace zelk::tui {
namespace {

struct Piece {
    size_t start{}, end{};
};

// One text and where its spans end.
struct Flat {
    // Keeps a reference to the line, which has to outlive the Flat. Tabs are widened here, so
    // offsets count in `text` and not in the spans: "a\tb" is six bytes long.
    explicit Flat(const Line& line) : spans(line) {
        for (const Span& span : line) {
            for (char c : span.text) c == '\t' ? text.append(4, ' ') : text.append(1, c);
            ends.push_back(text.size());
        }
    }
    void slice(Piece piece, Line& into) const {
        // The first span that ends behind the start: a piece that begins just where one span ends
        // takes the look of the next.
        size_t span = std::ranges::upper_bound(ends, piece.start) - ends.begin();
        for (size_t at = piece.start; at < piece.end; ++span) {
            const size_t end = std::min(piece.end, ends[span]);
            append(into, std::string_view(text).substr(at, end - at), spans[span].style, spans[span].link);
            at = end;
        }
    }
    const Line& spans;
    std::string text;
    std::vector<size_t> ends;
};

// No row starts with these: they belong to the character before them.
bool closes(std::string_view character) {
    constexpr std::string_view kClosing[] = {"、", "。", "，", "．", "）", "」", "』",
                                             "】", "！", "？", "：", "；", "ー"};
    return contains(kClosing, character);
}

// Words that a cut text doesn't end with.
bool leads_on(std::string_view word) {
    constexpr std::string_view kWords[] = {"a",  "an",   "the", "and",  "or", "for", "of", "to",  "in",
                                           "on", "with", "by",  "from", "at", "as",  "vs", "via", "behind"};
    return std::ranges::any_of(kWords,
                               [&](std::string_view each) { return equal_ignoring_case(word, each); });
}

class Breaker {
public:
    Breaker(std::string_view text, int first_room, int room)
        : text_(text), first_room_(std::max(1, first_room)), room_(std::max(1, room)) {}

    // `first`: nothing stands above this line.
    std::vector<Piece> pieces(Piece line, bool first, bool open) {
        std::vector<Piece> found;
        // An empty line still gives one empty piece, so blank lines keep their row. Blanks that
        // follow a break are skipped, while those at the start of the line stay as its
        // indentation.
        for (size_t at = line.start;;) {
            Piece piece = next(at, line.end, first && found.empty() ? first_room_ : room_);
            found.push_back(piece);
            at = piece.end;
            if (at < line.end) at = skip_blanks(at, line.end);
            if (at >= line.end) break;
        }
        if (!open) keep_company(found);
        return found;
    }

private:
    size_t skip_blanks(size_t at, size_t end) const {
        while (at < end && text_[at] == ' ') ++at;
        return at;
    }

    Piece next(size_t start, size_t end, int room) const {
        size_t last_break = 0, in_path = 0;
        int columns = 0;
        for (size_t at = start; at < end;) {
            WidthStep step = width_step(text_, at);
            const bool blank = text_[at] == ' ';
            // This break is noted before the room is checked, so a wide character that doesn't fit
            // can itself move down. Before a closing one the earlier break stands: with room for
            // 4, "ああ。" becomes "あ" and "あ。".
            if (step.columns == 2 && at > start && text_[at - 1] != ' ' &&
                !closes(text_.substr(at, step.size)))
                last_break = at;
            if (columns + step.columns > room) {
                if (blank) return {start, at};
                if (last_break > start) return {start, last_break};
                if (in_path > start) return {start, in_path};  // a long path breaks behind a folder
                // At least one character is taken even when it is wider than the room, else
                // pieces() would never get on.
                return {start, at > start ? at : at + step.size};
            }
            if (blank && columns > 0 && text_[at - 1] != ' ') last_break = at;
            columns += step.columns;
            at += step.size;
            if (text_[at - 1] == '/' && columns * 2 > room) in_path = at;
        }
        return {start, end};
    }

    // The last word doesn't stand alone where the one before it can join it.
    void keep_company(std::vector<Piece>& pieces) const {
        if (pieces.size() < 2) return;
        Piece &before = pieces[pieces.size() - 2], &last = pieces.back();
        if (text_.substr(last.start, last.end - last.start).contains(' ')) return;
        const std::string_view row = text_.substr(before.start, before.end - before.start);
        const size_t blank = row.find_last_of(' ');
        // Where the only blanks are indentation, moving the one word down would leave an empty row
        // behind.
        if (blank == std::string_view::npos || row.find_first_not_of(' ') > blank) return;
        const size_t word = before.start + blank + 1;
        // Rows that touch were broken without a blank between them. The last row is never the
        // first one here, so room_ is its measure. In a room of 8, "aa bb cc dd" first gives "aa
        // bb cc" and "dd", then "aa bb" and "cc dd".
        if (before.end == last.start || display_width(text_.substr(word, last.end - word)) > room_) return;
        last.start = word;
        before.end = before.start + row.substr(0, blank).find_last_not_of(' ') + 1;
    }

    std::string_view text_;
    int first_room_, room_;
};

}  // namespace

void append(Line& line, std::string_view text, const Style& style, std::string_view link) {
    if (text.empty()) return;
    if (!line.empty() && line.back().style == style && line.back().link == link)
        line.back().text += text;
    else
        line.push_back({std::string(text), style, std::string(link)});
}

void indent_rows(std::vector<Line>& rows, size_t from, std::string_view blanks) {
    for (; from < rows.size(); ++from) {
        Line& row = rows[from];
        if (row.empty()) continue;
        // A styled or linked span gets a plain one before it, so that its background, underline or
        // link doesn't reach into the margin.
        if (row[0].style == Style{} && row[0].link.empty())
            row[0].text.insert(0, blanks);
        else
            row.insert(row.begin(), Span{std::string(blanks), {}, {}});
    }
}

int line_width(const Line& line) {
    int columns = 0;
    for (const Span& span : line) columns += display_width(span.text);
    return columns;
}

// A colour that `inner` leaves at its default comes from `outer`, while the switches add up:
// `inner` can't turn off bold that `outer` has.
Style over(const Style& outer, const Style& inner) {
    Style both = inner;
    if (inner.text == Colour{}) both.text = outer.text;
    if (inner.background == Colour{}) both.background = outer.background;
    both.bold |= outer.bold;
    both.dim |= outer.dim;
    both.italic |= outer.italic;
    both.underline |= outer.underline;
    both.strike |= outer.strike;
    both.inverse |= outer.inverse;
    return both;
}

Line fit_line(Line line, int columns) {
    if (line_width(line) <= columns) return line;
    Line cut;
    int room = columns - 1;
    for (const Span& span : line) {
        std::string_view fits = fit_columns(span.text, room);
        append(cut, fits, span.style, span.link);
        room -= display_width(fits);
        if (fits.size() == span.text.size()) continue;
        if (columns > 0) append(cut, "…", span.style);
        break;
    }
    return cut;
}

Line shorten_line(Line line, int columns) {
    if (line_width(line) <= columns) return line;
    const Flat flat(line);
    std::string_view kept = fit_columns(flat.text, columns - 1);
    // Drops the last word, which may be cut in half. Without a blank, npos + 1 is 0 and nothing is
    // kept.
    kept = kept.substr(0, kept.rfind(' ') + 1);
    // Each removal may lay open another, so this goes on until a pass changes nothing: "opened in
    // the" loses "the", then "in".
    for (size_t size = 0; size != kept.size();) {
        size = kept.size();
        while (!kept.empty() && std::string_view(" ,-:;").contains(kept.back())) kept.remove_suffix(1);
        if (const size_t open = kept.rfind('('); open != kept.npos && kept.find(')', open) == kept.npos)
            kept = kept.substr(0, open);
        if (const size_t blank = kept.rfind(' '); blank != kept.npos && leads_on(kept.substr(blank + 1)))
            kept = kept.substr(0, blank);
    }
    if (kept.empty() || display_width(kept) * 2 < columns) return fit_line(std::move(line), columns);
    Line cut;
    flat.slice({0, kept.size()}, cut);
    append(cut, "…", line[0].style);
    return cut;
}

void wrap(const Line& text, const Wrapping& how, std::vector<Line>& rows) {
    const Flat flat(text);
    Breaker breaker(flat.text, how.columns - line_width(how.first), how.columns - line_width(how.rest));
    bool first = true;
    // With `<=`, an empty text gets a row, and so does what follows a final line feed.
    for (size_t at = 0; at <= flat.text.size();) {
        const size_t end = std::min(flat.text.find('\n', at), flat.text.size());
        const bool open = how.open && end == flat.text.size();
        for (const Piece& piece : breaker.pieces({at, end}, first, open)) {
            const Line& before = std::exchange(first, false) ? how.first : how.rest;
            Line row;
            row.reserve(before.size() + 2);  // a text of one look, and a margin
            row.insert(row.end(), before.begin(), before.end());
            flat.slice(piece, row);
            rows.push_back(std::move(row));
        }
        at = end + 1;
    }
}

}  // namespace zelk::tui
