#include "app/files/code_lines.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/files/fd.h"
#include "base/text/characters.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "ui/text/code_colour.h"

namespace zelk::app {
namespace {

constexpr size_t kMostBytes = 512 << 10, kFirstBytes = 8000, kLongestLine = 400;

std::string shown_line(std::string_view line) {
    std::string text;
    for (char c : first_characters(line, kLongestLine)) c == '\t' ? text.append(4, ' ') : text.append(1, c);
    text = printable(first_characters(text, kLongestLine));
    return text.empty() ? " " : text;
}

}  // namespace

std::optional<TextPreview> read_text_preview(const std::string& path) {
    const Fd file(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    struct stat status{};
    if (!file || ::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode)) return std::nullopt;
    std::string bytes(kMostBytes + 1, '\0');
    size_t size = 0;
    while (size < bytes.size()) {
        const ssize_t got = ::read(file.get(), bytes.data() + size, bytes.size() - size);
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return std::nullopt;
        if (got == 0) break;
        size += static_cast<size_t>(got);
    }
    const std::string_view shown = std::string_view(bytes).substr(0, std::min(size, kMostBytes));
    if (shown.substr(0, kFirstBytes).contains('\0')) return std::nullopt;
    return TextPreview{to_valid_utf8(shown), size > kMostBytes};
}

std::vector<CodeLine> code_lines(const std::vector<std::string_view>& lines, std::string_view path,
                                 bool excerpt) {
    std::vector<CodeLine> all;
    std::string code;
    for (std::string_view line : lines) {
        all.push_back({shown_line(line), {}});
        code.append(all.back().text).append("\n");
    }
    const CodeLanguage* language = code_language_of(path);
    if (!language) return all;
    std::vector<CodeSpan> spans = code_spans(code, *language);
    while (excerpt && !spans.empty() && spans.back().kind == CodeKind::string &&
           spans.back().start + spans.back().size == code.size()) {
        const auto end = static_cast<uint32_t>(code.find('\n', spans.back().start));
        spans.back().size = end - spans.back().start;
        for (const CodeSpan& span : code_spans(std::string_view(code).substr(end + 1), *language))
            spans.push_back({span.start + end + 1, span.size, span.kind});
    }
    size_t at = 0, begin = 0;  // the line, and where it begins in the whole
    for (const CodeSpan& span : spans)
        for (size_t from = span.start, end = span.start + span.size; from < end;) {
            while (from > begin + all[at].text.size()) begin += all[at++].text.size() + 1;
            const size_t stop = std::min(end, begin + all[at].text.size());
            if (from < stop)
                all[at].spans.push_back(
                    {static_cast<uint32_t>(from - begin), static_cast<uint32_t>(stop - from), span.kind});
            from = stop + 1;  // behind the line feed
        }
    return all;
}

ui::Element code_line(const CodeLine& line, const ui::Theme& theme) {
    ui::Text text{.text = line.text, .wraps = false};
    for (const CodeSpan& span : line.spans)
        if (const ui::Colour colour = ui::code_colour(span.kind, theme); colour.visible())
            text.runs.push_back(
                {.begin = span.start, .end = span.start + span.size, .style = {.colour = colour}});
    return ui::text(std::move(text));
}

}  // namespace zelk::app
