/*
 * Turns notices and prompts into styled terminal rows, which are added to the end of the caller's
 * list. The text is first gathered into a Line of spans, with web addresses or image labels made
 * into links, and wrap then cuts that Line to the width. Notices go through linked_text, while
 * prompts go through append_prompt, whether they end up as a plain Line or as a card. The passes
 * after wrap start from the list's old size, so rows that the caller put there earlier stay as
 * they were.
 */
#include "engine/tui/render/notice_rows.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/net/url.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "engine/conversation/image.h"
#include "engine/tui/render/inline_markdown.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

// In bytes: an address of up to this size is shown whole even where long ones are shortened.
constexpr size_t kLongAddress = 40;

std::string_view host_of(std::string_view address) {
    std::string_view host = address.substr(address.find("://") + 3);
    host = host.substr(0, host.find_first_of("/?#"));
    return host.substr(host.find_last_of('@') + 1);
}

// Where a row that is too long goes on: under its last column, else under its first word.
size_t hang(std::string_view row, int most) {
    // The search for gaps begins after the row's own indent, which would otherwise count as one.
    // In "  git push  origin" the start is 2 and the last column 12. Spaces at the end of the row
    // open no column.
    const size_t start = std::min(row.find_first_not_of(' '), row.size());
    size_t column = start;
    for (size_t gap = start; (gap = row.find("  ", gap)) != row.npos;) {
        gap = std::min(row.find_first_not_of(' ', gap), row.size());
        if (gap < row.size()) column = gap;
    }
    // The last column is tried first, then the first word. With the row above, a limit of 40 gives
    // 12, a limit of 10 gives 2, and a limit of 2 leaves no hang at all.
    for (const size_t at : {column, start})
        if (const int width = display_width(row.substr(0, at)); width < most)
            return static_cast<size_t>(width);
    return 0;
}

}  // namespace

// "[Image #3]" becomes a link to the image.
void append_prompt(Line& line, std::string_view written, const std::vector<ImageAttachment>& images,
                   const Style& style) {
    const std::string text = printable(written, Keep::prose);
    size_t from = 0;
    for (size_t at = 0; !images.empty() && (at = text.find("[Image #", at)) != std::string::npos; ++at) {
        const auto [id, size] = conversation::read_image_label(std::string_view(text).substr(at));
        auto image = std::ranges::find(images, id, &ImageAttachment::id);
        // Something that only looks like a label, or names an image that isn't attached, is left
        // in place: from doesn't move, so the next append carries it along as ordinary text.
        if (size == 0 || image == images.end()) continue;
        append(line, std::string_view(text).substr(from, at - from), style);
        append(line, fmt::format("[Image {}]", id), style, file_url(image->path));
        from = at + size;
    }
    append(line, std::string_view(text).substr(from), style);
}

Line prompt_text(const UserContent& prompt, const Style& style) {
    Line line;
    append_prompt(line, trim(prompt.text, "\r\n"), prompt.images, style);
    return line;
}

// Gives an empty string for a relative path, or when the encoded address reaches 4094 bytes. The
// size is taken after encoding, where an escaped byte counts as three.
std::string file_url(std::string_view path) {
    const std::string url = "file://" + percent_encode(path, "-./_~");
    return url.size() < 4094 && path.starts_with('/') ? url : std::string();
}

Line linked_text(std::string_view text, const Style& style, bool full) {
    const std::string safe = printable(text, Keep::lines_and_tabs);
    Line line;
    size_t from = 0;
    for (size_t at = 0; (at = safe.find("http", at)) != std::string::npos; ++at) {
        const bool in_word =
            at > 0 && (std::isalnum(static_cast<unsigned char>(safe[at - 1])) || safe[at - 1] == '_');
        const size_t size = in_word ? 0 : web_address_size(safe, at);
        const std::string_view address = std::string_view(safe).substr(at, size);
        // An address with anything but visible ASCII in it, or with a backslash, stays plain text.
        // A refused match leaves from alone, so its characters are still written later.
        if (!size || !std::ranges::all_of(address, [](char c) { return c > ' ' && c <= '~' && c != '\\'; }))
            continue;
        append(line, std::string_view(safe).substr(from, at - from), style);
        // The span may show just the host, but its link is the whole address.
        append(line, full || size <= kLongAddress ? address : host_of(address), style, address);
        from = at + size;
    }
    append(line, std::string_view(safe).substr(from), style);
    return line;
}

void notice_rows(const Notice& notice, int columns, const Theme& theme, std::vector<Line>& rows) {
    using Tone = Notice::Tone;
    struct Look {
        std::string_view sign;
        Style Theme::* style;
    };
    static constexpr auto kLooks = enum_table<Tone, Look>({{Tone::info, {"i", &Theme::accent}},
                                                           {Tone::success, {"✓", &Theme::success}},
                                                           {Tone::warning, {"⚠", &Theme::warning}},
                                                           {Tone::error, {"✗", &Theme::error}},
                                                           {Tone::cancelled, {"⊘", &Theme::dim}},
                                                           {Tone::note, {"*", &Theme::notice_label}},
                                                           {Tone::stopped, {"▪", &Theme::warning}}});
    const Look& look = kLooks[notice.tone];
    const Style& head = theme.*look.style;
    Line line;
    append(line, look.sign, head);
    append(line, " ", head);
    if (!notice.title.empty()) append(line, printable(notice.title) + ":", head);
    const std::string_view text = trim(notice.text, "\r\n");
    if (!text.empty()) {
        if (!notice.title.empty()) append(line, " ", {});
        // Rows of their own list what will run: somebody decides by them, so nothing of an address is left
        // out.
        for (Span& span : linked_text(text, theme.notice_text, text.contains('\n')))
            append(line, span.text, span.style, span.link);
    }
    const Line indent{{"  ", {}, {}}};
    const size_t start = rows.size();
    // Below three columns the indent would leave no room for text, so it is dropped.
    wrap(line, {.columns = columns, .rest = columns >= 3 ? indent : Line{}}, rows);
    // The notice's first row holds the sign, so the search starts one row below it. The span
    // erased is the indent, which stands before the branch.
    for (size_t i = start + 1; i < rows.size(); ++i)  // the branches of a tree hang from the sign
        if (rows[i].size() > 1 && (rows[i][1].text.starts_with("├ ") || rows[i][1].text.starts_with("└ ")))
            rows[i].erase(rows[i].begin());
    if (const std::string_view extra = trim(notice.extra, "\r\n"); !extra.empty() && !notice.folds)
        for (std::string_view row : split(extra, '\n')) {
            Line rest = indent;
            // The hang comes on top of the two columns of indent and stays below half the width,
            // so that a row with a far last column still has room to go on.
            append(rest, std::string(hang(row, columns / 2), ' '), {});
            wrap(linked_text(row, theme.dim, true), {.columns = columns, .first = indent, .rest = rest},
                 rows);
        }
}

void prompt_rows(const UserContent& prompt, const std::vector<PromptMark>& marks, int columns,
                 const Theme& theme, std::vector<Line>& rows) {
    // The rail takes two columns, so a narrower terminal has no room for any text.
    if (columns < 3) return;
    // One column stays free: a row that fills the last one would wrap in some terminals.
    const int width = columns >= 4 ? columns - 1 : columns;
    Style text = theme.card;
    text.bold = true;
    const Line bar{{"┃", theme.card_marker, {}}, {" ", theme.card, {}}};
    const size_t start = rows.size();
    // The accent takes the card's background, so that a mark doesn't break the band.
    Style marked = theme.card_accent;
    marked.background = text.background;
    marked.bold = true;
    Line line;
    std::string_view rest = trim(prompt.text, "\r\n");
    // Marks count from the start of the untrimmed prompt, so at holds where rest begins in it. If
    // one line break was trimmed, at starts as 1, and a mark at 4 has three bytes of text before
    // it.
    size_t at = static_cast<size_t>(rest.data() - prompt.text.data());
    for (const PromptMark& mark : marks) {
        // A mark that reaches into trimmed text, or begins before the end of the last one used, is
        // skipped, and its text shows as written. The sum at + rest.size() stays the same
        // throughout, as both move together.
        if (mark.start < at || mark.end > at + rest.size()) continue;
        append_prompt(line, rest.substr(0, mark.start - at), prompt.images, text);
        append(line, mark.shown, marked);
        rest.remove_prefix(mark.end - at);
        at = mark.end;
    }
    append_prompt(line, rest, prompt.images, text);
    wrap(line, {.columns = width, .first = bar, .rest = bar}, rows);
    // Short rows are filled up with the card's style, so that the band has a straight right edge.
    for (size_t i = start; i < rows.size(); ++i) {
        const int free = width - line_width(rows[i]);
        if (free > 0) append(rows[i], std::string(static_cast<size_t>(free), ' '), theme.card);
    }
}

}  // namespace zelk::tui
