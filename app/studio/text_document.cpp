/*
 * Turns a file into text with plain line feeds for the editor, and edited text back into bytes for
 * the file. Loading keeps the text as it was read when it holds carriage returns; saving compares
 * the edited lines with it to give untouched ones their old ends. A file over the limit is cut and
 * marked read-only, and gets no digest.
 */
#include "app/studio/text_document.h"

#include <algorithm>
#include <vector>

#include "app/studio/read_document.h"
#include "base/text/interface_language.h"
#include "base/text/line_diff.h"

namespace zelk::app {
namespace {

constexpr size_t kMostBytes = 2 << 20;

std::string without_carriage_returns(std::string_view text) {
    std::string plain;
    plain.reserve(text.size());
    // Drops a carriage return just where a line feed follows: "a\r\nb\rc" becomes "a\nb\rc".
    for (size_t i = 0; i < text.size(); ++i)
        if (text[i] != '\r' || i + 1 == text.size() || text[i + 1] != '\n') plain += text[i];
    return plain;
}

struct Line {
    std::string_view whole;  // with its end
    bool ended;
};

// In the order of split_lines(), which cuts at line feeds, too.
std::vector<Line> whole_lines(std::string_view text) {
    // "a\nb" gives "a\n", ended, and "b", not ended; an empty text gives no lines.
    std::vector<Line> lines;
    while (!text.empty()) {
        const size_t end = text.find('\n');
        const bool ended = end != text.npos;
        lines.push_back({text.substr(0, ended ? end + 1 : end), ended});
        text.remove_prefix(lines.back().whole.size());
    }
    return lines;
}

}  // namespace

Result<TextDocument> load_text_document(const std::string& path) {
    FilePrefix file = TRY(read_file_prefix(path, kMostBytes));
    TextDocument document;
    if (file.whole) {
        // Taken from the raw bytes, before decoding moves them away.
        document.digest = sha256(file.bytes);
    } else {
        // Cuts before the last line feed, so no half line shows. Without one it steps back over
        // UTF-8 continuation bytes: after "ab" and two bytes of a three-byte character, "ab"
        // remains.
        size_t end = file.bytes.rfind('\n');
        if (end == std::string::npos)  // one line alone: before its last character, which may be cut
            for (end = file.bytes.size() - 1; end > 0 && (file.bytes[end] & 0xc0) == 0x80;) --end;
        file.bytes.resize(end);
        document.read_only_reason =
            translate("This file is large, so only the first part is shown and it can't be edited here");
    }
    DecodedText decoded = TRY(decode_document_text(std::move(file.bytes)));
    document.had_bom = decoded.had_bom;
    document.crlf = decoded.crlf;
    if (decoded.text.contains('\r')) {
        document.text = without_carriage_returns(decoded.text);
        document.as_read = std::make_shared<const std::string>(std::move(decoded.text));
    } else {
        document.text = std::move(decoded.text);
    }
    return document;
}

std::string encode_text_for_save(std::string_view as_read, std::string_view edited, bool with_bom,
                                 bool crlf) {
    // Without carriage returns there are no mixed ends to keep. This also covers an empty
    // `as_read`.
    if (!as_read.contains('\r')) return encode_document_text(edited, with_bom);
    const std::vector<Line> old_lines = whole_lines(as_read), new_lines = whole_lines(edited);
    // Encoding an empty text puts the byte order mark at the start if there is one; the lines
    // follow it.
    std::string text = encode_document_text({}, with_bom);
    for (const LineEdit& edit : diff_lines(split_lines(as_read), split_lines(edited))) {
        if (edit.kind == LineEdit::deleted) continue;
        const Line& line = new_lines[edit.new_index];
        // A matching line may have gained or lost its end. When "a\r\nb" becomes "a\nb\n", the
        // first line is copied with its old end, but "b" is new in this respect and ends as `crlf`
        // says.
        if (edit.kind == LineEdit::same && old_lines[edit.old_index].ended == line.ended)
            text += old_lines[edit.old_index].whole;
        else if (line.ended && crlf)
            text.append(line.whole.substr(0, line.whole.size() - 1)).append("\r\n");
        else
            text += line.whole;
    }
    return text;
}

}  // namespace zelk::app
