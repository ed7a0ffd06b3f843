/*
 * Opens a file for preview and turns it into an OfficeDocument, with the reader chosen by the
 * file's ending. load_office_document first makes sure that the path is a regular file, then
 * read_document hands the descriptor on: the zip formats take it over, while the PDF and table
 * readers only borrow it. PDFs are not parsed: their bytes are searched for page objects and plain
 * text. Errors from opening and reading pass through with_words, so that they carry a sentence to
 * show.
 */
#include "app/office/office_document.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "app/office/readers.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr size_t kMostTable = 64 << 20;        // of a csv file
constexpr uint64_t kMostCounted = 1ull << 30;  // of a PDF's bytes
constexpr size_t kSnippetBytes = 256 << 10, kMostSnippets = 12;

// Text that stands in a PDF as it is, like its title. Between compressed pages much looks like the begin of a
// text: what isn't nearly all letters is none.
std::vector<std::string> readable_snippets(std::string_view bytes) {
    std::vector<std::string> all;
    std::string text;
    size_t lost = 0;
    bool inside = false;
    for (size_t i = 0; i < bytes.size() && all.size() < kMostSnippets; ++i) {
        char c = bytes[i];
        const std::string_view before = bytes.substr(0, i);
        // A stream's data begins at the line break behind the word "stream". "endstream" ends with
        // the same word, so without the second test the skip would start again right behind each
        // stream and swallow the objects up to the next one.
        if (!inside && (c == '\n' || c == '\r') && before.ends_with("stream") &&
            !before.ends_with("endstream")) {
            i = std::min(bytes.find("endstream", i), bytes.size());  // packed pages: no text stands there
        } else if (!inside) {
            inside = c == '(';
        } else if (c == ')') {
            const std::string_view shown = trim(text);
            const auto letters =
                std::ranges::count_if(shown, [](char l) { return is_letter(static_cast<unsigned char>(l)); });
            // A UTF-16 mark written as the escapes \376\377 has lost its backslashes by now, as
            // the branch below keeps just what follows each one. So it stands here as plain
            // digits.
            const bool is_utf16 = shown.starts_with("376377");
            // One unreadable byte is allowed per 8 characters shown: "Annual Report" has 13
            // characters and 12 letters, and passes with 1 lost byte but not with 2.
            if (shown.size() >= 12 && letters >= 6 && lost <= shown.size() / 8 && !is_utf16 &&
                !shown.starts_with("http"))
                all.emplace_back(shown);
            text.clear();
            lost = 0;
            inside = false;
        } else {
            // An escaped bracket is taken here as a character and so doesn't end the text: "a\)b"
            // becomes "a)b".
            if (c == '\\' && ++i < bytes.size()) c = bytes[i];
            if (c >= ' ' && c <= '~')
                text += c;
            else
                ++lost;
        }
    }
    return all;
}

// Page objects. What could go on as "/Type /Pages" behind these bytes isn't counted yet.
constexpr std::string_view kPage = "/Type /Page";
size_t count_pages(std::string_view bytes) {
    size_t count = 0;
    while (const void* found = memmem(bytes.data(), bytes.size(), kPage.data(), kPage.size())) {
        bytes.remove_prefix(static_cast<size_t>(static_cast<const char*>(found) - bytes.data()) +
                            kPage.size());
        // The byte behind the name decides, since "/Type /Pages" is a node of the page tree and no
        // page. With no byte left the match stays uncounted, and load_pdf_document shows it again
        // at the start of its next piece.
        if (!bytes.empty() && bytes[0] != 's') ++count;
    }
    return count;
}

// The two size errors get the same sentence, even if they had a text. Others keep theirs, and just
// an empty one is filled from the error's name.
Error with_words(Error error) {
    if (error == "FileTooBig" || error == "StreamTooLong")
        error.text = translate("This file is too large to open here");
    else if (error.text.empty())
        error.text = error_reason(error.name);
    return error;
}

// "a.b.csv" gives "a.b". A name without a dot stays whole, and so does ".csv", which would
// otherwise leave nothing.
std::string sheet_name(std::string_view file) {
    const size_t dot = file.rfind('.');
    return std::string(dot == 0 ? file : file.substr(0, dot));
}

Result<OfficeWorkbook> read_table(int file, std::string_view name, char separator) {
    // Refuses a large file before any of it is read. The limit on read_all is still needed, as the
    // file may grow in between or fstat may fail.
    struct stat status{};
    if (::fstat(file, &status) == 0 && status.st_size > static_cast<off_t>(kMostTable))
        return fail("FileTooBig");
    const std::string bytes = TRY(read_all(file, kMostTable));
    std::string_view text = bytes;
    if (!is_utf8(text)) return fail("InvalidText", translate("This file is not UTF-8 text"));
    // The byte order mark would otherwise become part of the first cell.
    if (text.starts_with("\xef\xbb\xbf")) text.remove_prefix(3);
    return load_delimited_workbook(text, sheet_name(name), separator);
}

Result<OfficeDocument> read_document(Fd file, std::string name, std::string_view ending,
                                     const std::string& path, const SheetLimits& limits,
                                     const Cancel& cancel) {
    OfficeDocument document{std::move(name), {}};
    if (ending == "pdf") {
        PdfDocument pdf = load_pdf_document(file.get(), cancel);
        pdf.path = real_path(path).value_or(path);
        pdf.file_url = "file://" + percent_encode(pdf.path, "/-._~");
        document.holds = std::move(pdf);
    } else if (ending == "xlsx") {
        document.holds = TRY(load_xlsx_workbook(ZipArchive(std::move(file), cancel), limits));
    } else if (ending == "docx") {
        document.holds = TRY(load_word_document(ZipArchive(std::move(file), cancel)));
    } else if (ending == "pptx") {
        document.holds = TRY(load_slide_deck(ZipArchive(std::move(file), cancel)));
    } else {
        // Only csv and tsv come here, because load_office_document has refused other endings
        // before.
        document.holds = TRY(read_table(file.get(), document.file_name, ending == "csv" ? ',' : '\t'));
    }
    return document;
}

}  // namespace

// Reads in pieces of 1 MiB and never fails: above 1 GiB it gives just the size, and when cancelled
// or cut short it gives the pages counted so far.
PdfDocument load_pdf_document(int file, const Cancel& cancel) {
    PdfDocument pdf;
    struct stat status{};
    if (::fstat(file, &status) == 0) pdf.file_size = static_cast<uint64_t>(status.st_size);
    constexpr size_t kPiece = 1 << 20;
    std::string bytes(kPage.size() + kPiece, '\0');
    size_t held = 0;  // of the piece before: a name may lie across the border
    for (uint64_t at = 0; at < pdf.file_size && pdf.file_size <= kMostCounted && !cancel.requested();) {
        const size_t got = read_at(file, at, bytes.data() + held, kPiece);
        if (!got) break;  // it has become shorter
        const std::string_view piece(bytes.data(), held + got);
        if (at == 0) pdf.snippets = readable_snippets(piece.substr(0, kSnippetBytes));
        pdf.page_count += count_pages(piece);
        // Carries over the last 11 bytes, the length of kPage. A piece that ends in "/Type /Page"
        // is thus counted with the next one, while after "/Type /Page>" the tail lacks the first
        // slash and isn't counted twice. The ranges overlap when little was read, hence memmove.
        held = std::min(piece.size(), kPage.size());
        std::memmove(bytes.data(), piece.data() + piece.size() - held, held);
        at += got;
    }
    return pdf;
}

bool is_office_document_path(std::string_view path) {
    return is_one_of(lower_ascii(file_ending(path)), {"xlsx", "csv", "tsv", "docx", "pptx", "pdf"});
}

Result<OfficeDocument> load_office_document(const std::string& path, const SheetLimits& limits,
                                            const Cancel& cancel) {
    // A pipe or a device isn't even opened: that alone may have effects.
    struct stat status{};
    Fd file;
    if (::stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode)) {
        // The path may name something else since stat: O_NONBLOCK keeps the open from waiting for
        // a pipe's writer, and O_NOCTTY keeps a terminal from becoming the controlling one.
        file.reset(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
        if (!file) return std::unexpected(with_words(error_from_errno(errno)));
    }
    // Asks the open file itself, as the path could have changed after the first check. What was
    // never opened, like a folder, ends here as not found too.
    if (!file || ::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode))
        return fail("FileNotFound", "File not found: " + to_valid_utf8(path));
    const std::string ending = lower_ascii(file_ending(path));
    if (!is_office_document_path(path)) return fail("UnknownFormat", "Unsupported document type: ." + ending);
    std::string name = to_valid_utf8(file_name(path));
    if (is_one_of(name, {"", ".", ".."})) name = "Document";
    auto document = read_document(std::move(file), std::move(name), ending, path, limits, cancel);
    if (!document) return std::unexpected(with_words(std::move(document.error())));
    return document;
}

}  // namespace zelk::app
